// What all filters share, and the operator that makes them.
#include "rip/kernel/filter.h"

#include "rip/kernel/context.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/sources.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <new>
#include <utility>

namespace rip {

// ----- decoders

file_step decode_filter::decode(rip_context* ctx, std::span<uint8_t>, size_t&) { return fail(ctx, "No data"); }

// Asks for at least n unread bytes in one piece.
static file_step bring(rip_context* ctx, ps_file* file, int64_t n) {
    // Some sources return `ready` once for what they brought while we were waiting.
    for (int idle = 0; file->body->avail < n;) {
        int64_t before = file->body->avail;
        if (file_step got = ps_file_fill(ctx, file); got != file_step::ready)
            return got;
        if (file->body->avail <= before && ++idle > 1)
            return file_step::end;
    }
    return file_step::ready;
}

file_step decode_filter::input(rip_context* ctx, int64_t n) { return bring(ctx, source_file(), n); }

file_step decode_filter::fill(rip_context* ctx) {
    if (failed_before) {
        error = true;
        return file_step::failed;
    }
    std::span<uint8_t> room = make_room();
    const int64_t before = avail;
    size_t total = 0;
    if (held >= 0 && !room.empty()) {
        room[0] = static_cast<uint8_t>(held);
        held = -1;
        total = 1;
    }
    file_step step = at_end ? file_step::end : file_step::ready;
    while (step == file_step::ready && total < room.size()) {
        size_t made = 0;
        step = decode(ctx, room.subspan(total), made);
        total += made;
        if (step == file_step::ready && (made == 0 || source()->avail <= 0 || one_step_at_a_time) &&
            total > (holds_last_byte ? 1 : 0))
            break; // readers get what there is before the source is asked for more
        if (step == file_step::ready && made == 0 && source()->avail > 0)
            break; // it needs more room
    }
    at_end = step == file_step::end;
    if (step == file_step::failed) {
        failed_before = true;
        error = total == 0; // what is good is read first
    } else if (holds_last_byte && !at_end && total > 0) {
        held = room[--total];
    }
    avail = before + static_cast<int64_t>(total);
    mem_count_work(ctx, total);
    if (step == file_step::wait)
        return step;
    if (total > 0 || (step == file_step::ready && avail > 0))
        return file_step::ready;
    return step;
}

// How many bytes a file has made of how many of the data beneath its filters.
struct unpacking {
    int unpackers = 0; // filters that can make many bytes of one
    int64_t made = 0, read = 0;

    explicit unpacking(const file_body& file) : read(file.position()) {
        for (const file_body* f = &file; f->kind == file_kind::decoder && ps_is_file(f->underlying);) {
            const file_body* const source = ps_as_file(f->underlying)->body;
            if (f->name == "FlateDecode"_n || f->name == "LZWDecode"_n || f->name == "RunLengthDecode"_n) {
                ++unpackers;
                made += f->position();
                read = source->position();
            }
            f = source;
        }
    }
    bool exceeds(int64_t room_at_first, int64_t room_per_byte) const {
        return made > room_at_first + std::min<int64_t>(read, INT32_MAX) * room_per_byte;
    }
};

// One filter makes no more than some thousand bytes of one. But where several are nested, five bytes can stand for more
// than can ever be read.
bool filter_unpacks_without_end(const file_body& file) {
    const unpacking data(file);
    return data.unpackers > 1 && data.exceeds(int64_t{1} << 30, 3000);
}

// Fonts, profiles and the like are nowhere near as repetitive as pictures.
bool filter_unpacks_too_much_to_keep(const file_body& file) { return unpacking(file).exceeds(int64_t{1} << 27, 100); }

file_step decode_filter::close(rip_context* ctx, bool) {
    if (took_program && avail > 0)
        rip_report_loss(ctx, loss_of_data);
    avail = 0;
    at_end = true;
    return file_step::ready;
}

// Tests a file and those that it is decoded from.
template<class Test> static bool any_source(const ps_file* file, Test test) {
    for (;; file = ps_as_file(file->body->underlying)) {
        const file_body& f = *file->body;
        if (test(f))
            return true;
        if (f.kind != file_kind::decoder || !ps_is_file(f.underlying))
            return false;
    }
}

bool filter_met_damage(const ps_file* file) {
    return any_source(file, [](const file_body& f) { return f.damaged || f.cut_short || f.error; });
}

bool filter_is_cut_short(const ps_file* file) {
    return any_source(file, [](const file_body& f) { return f.cut_short; });
}

void filter_report_lost_end(rip_context* ctx, const ps_file* file) {
    if (filter_is_cut_short(file))
        rip_report_loss(ctx, loss_of_data);
}

void decode_filter::go_on_to_end() {
    error = failed_before = false;
    faults_to_pass = 16;
}

// Compressed data are as good as random, so that none of these lines turns up in them by chance. They are the comments
// and operators that drivers write behind images, and the beginnings of another job.
static constexpr std::string_view program_lines[] = {"%%EndData", "%%EndBinary", "%%Page",     "%%Trailer", "%%EOF",
                                                     "grestore",  "showpage",    "%!PS-Adobe", "%-12345X"};

// Returns where the first of them begins, or may begin if the text goes on.
static size_t find_program_line(std::string_view text, bool is_all) {
    constexpr std::string_view before_lines = "\r\n\x04\x1b";
    for (size_t at = text.find_first_of(before_lines); at != text.npos; at = text.find_first_of(before_lines, at + 1)) {
        const std::string_view rest = text.substr(at + 1);
        for (const std::string_view line : program_lines)
            if (rest.starts_with(line) || (!is_all && line.starts_with(rest)))
                return at;
    }
    return text.size();
}

file_step filter_find_program_line(rip_context* ctx, ps_file* program, size_t& length) {
    constexpr int64_t longest_line = 16;
    const file_step got = bring(ctx, program, longest_line);
    if (got == file_step::wait || got == file_step::failed)
        return got;
    const file_body& f = *program->body;
    const auto unread = static_cast<size_t>(std::max<int64_t>(f.avail, 0));
    length = find_program_line({reinterpret_cast<const char*>(f.ptr), unread}, got == file_step::end);
    return length > 0 ? file_step::ready : file_step::end;
}

ps_file* filter_find_program(rip_context* ctx, ps_file* file) {
    const ps_value program = ps_current_file(ctx);
    while (!ps_is_file(program) || ps_as_file(program)->body != file->body) {
        if (file->body->kind != file_kind::decoder || !ps_is_file(file->body->underlying))
            return nullptr;
        file = ps_as_file(file->body->underlying);
    }
    return file;
}

bool decode_filter::reads_program(rip_context* ctx) const {
    return filter_find_program(ctx, source_file()) == source_file();
}

file_step decode_filter::look_for_program(rip_context* ctx) {
    constexpr size_t least_line = 6; // Five characters may turn up by chance in hundreds of megabytes of text.
    constexpr std::string_view beginnings = "%gs\r\n";
    const file_body& in = *source();
    if ((in.avail > 1 && beginnings.find(static_cast<char>(in.ptr[1])) == beginnings.npos) || !reads_program(ctx))
        return file_step::ready;
    const file_step got = input(ctx, 16);
    if (got == file_step::wait || got == file_step::failed)
        return got;
    std::string_view text(reinterpret_cast<const char*>(in.ptr), static_cast<size_t>(std::max<int64_t>(in.avail, 0)));
    text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
    const bool goes_on = std::ranges::any_of(
        program_lines, [&](std::string_view line) { return line.size() >= least_line && text.starts_with(line); });
    return goes_on ? end_at_program() : file_step::ready;
}

file_step decode_filter::end_at_program() {
    cut_short = took_program = true;
    return file_step::end;
}

// Finds the filter whose end marker tells where the program goes on, and makes it ready to be read up to there.
static ps_file* find_end_of_damaged(ps_file* file, const ps_file* program) {
    ps_file* found = nullptr;
    for (; file->body->kind == file_kind::decoder; file = ps_as_file(file->body->underlying)) {
        const file_body& f = *file->body;
        if (!ps_is_file(f.underlying) || file == program)
            break;
        // A JPEG image can be followed without being decoded, but only to its own end, not to that of a filter below
        // it.
        const bool is_jpeg = f.name == "DCTDecode"_n && ps_as_file(f.underlying)->body->kind != file_kind::decoder;
        // Damaged run lengths may have ended too early.
        const bool is_run_length = f.name == "RunLengthDecode"_n && !f.at_end;
        if (f.ends_itself == file_body::delimited::yes || f.name == "ASCII85Decode"_n || is_run_length || is_jpeg)
            found = file;
    }
    if (!found || file->body->kind == file_kind::proc_source)
        return nullptr;
    static_cast<decode_filter*>(found->body)->go_on_to_end();
    return found;
}

// Reads a filter's data to their end.
static file_step pass_data(rip_context* ctx, ps_file* file) {
    file_step filled = file_step::ready;
    while (filled == file_step::ready) {
        file->body->take(std::max<int64_t>(file->body->avail, 0));
        filled = ps_file_fill(ctx, file);
    }
    return filled;
}

ps_file* filter_on_program(rip_context* ctx, ps_file* file) {
    const ps_file* const program = filter_find_program(ctx, file);
    if (!program || file == program)
        return nullptr;
    while (ps_as_file(file->body->underlying)->body != program->body)
        file = ps_as_file(file->body->underlying);
    return file;
}

// Reads a program's file up to the next line that only a program has.
static file_step pass_to_program_line(rip_context* ctx, ps_file* program) {
    size_t length = 0;
    file_step found = file_step::ready;
    while (found == file_step::ready) {
        program->body->take(static_cast<int64_t>(length));
        found = filter_find_program_line(ctx, program, length);
    }
    return found == file_step::end && program->body->avail <= 0 ? file_step::failed : found;
}

// Says whether a filter's data have ended by themselves, and text follows them in the program. Then they were only
// fewer than their reader wanted. The rest of damaged data, where an end marker turned up by chance, doesn't look like
// text.
static bool goes_on_behind(const file_body& data, const file_body& program) {
    const std::span next(program.ptr, static_cast<size_t>(std::clamp<int64_t>(program.avail, 0, 16)));
    const auto is_text = [](uint8_t c) {
        return (c >= ' ' && c < 127) || c == '\n' || c == '\r' || c == '\t' || c == '\f';
    };
    return data.at_end && !data.error && !next.empty() && std::ranges::all_of(next, is_text);
}

file_step filter_pass_damaged(rip_context* ctx, ps_file* file, ps_file*& unended) {
    const bool has_spent_all = ctx->work.is_spent() || mem_was_excessive(ctx) || mem_was_short(ctx);
    ps_file* const program = filter_find_program(ctx, file);
    if (!unended && !has_spent_all)
        unended = find_end_of_damaged(file, program);
    file_step filled = file_step::failed;
    if (unended && unended != program)
        filled = pass_data(ctx, unended);
    ps_file* const last = filter_on_program(ctx, file);
    const bool has_no_marker =
        filled == file_step::failed || (filled == file_step::end && last && last->body->cut_short);
    if (last && has_no_marker && !has_spent_all) {
        const bool is_searched = std::exchange(unended, program) == program;
        last->body->cut_short = true;
        filled = !is_searched && goes_on_behind(*last->body, *program->body) ? file_step::end
                                                                             : pass_to_program_line(ctx, program);
    }
    if (filled == file_step::wait)
        return filled;
    unended = nullptr;
    if (filled == file_step::failed)
        return filled;
    static_cast<void>(ps_file_close(ctx, file, true)); // The program may flush it, or read on.
    file->body->error = false;
    if (ctx->error_state) // The next error isn't about these data.
        static_cast<void>(ps_dict_put(ctx, ctx->error_state, "errorinfo"_n, ps_null));
    return filled;
}

bool filter_meets_damage_in_rest(rip_context* ctx, ps_file* file, int64_t most) {
    for (ps_file* f = file; f->body->kind == file_kind::decoder && ps_is_file(f->body->underlying);
         f = ps_as_file(f->body->underlying)) {
        int64_t left = most;
        do {
            left -= f->body->avail;
            f->body->take(f->body->avail);
        } while (left > 0 && ps_file_fill(ctx, f) == file_step::ready);
    }
    return filter_met_damage(file);
}

// ----- encoders

file_step encode_filter::drain(rip_context* ctx) {
    if (written < out.size()) {
        const uint8_t* from = out.data() + written;
        int64_t left = static_cast<int64_t>(out.size() - written);
        rip_status status = ps_file_write_partial(ctx, ps_as_file(underlying), from, left);
        written = out.size() - static_cast<size_t>(left);
        if (status == rip_status::process_wait)
            return file_step::wait;
        if (status != rip_status::ok) {
            error = true;
            return file_step::failed;
        }
    }
    out.clear();
    written = 0;
    return file_step::ready;
}

file_step encode_filter::flush(rip_context* ctx) {
    if (error)
        return file_step::failed;
    if (file_step step = drain(ctx); step != file_step::ready)
        return step;
    if (ptr != base) {
        if (!encode(ctx, {base, static_cast<size_t>(ptr - base)}, out)) {
            error = true;
            return file_step::failed;
        }
        base_pos += ptr - base;
        ptr = base;
    }
    return drain(ctx);
}

file_step encode_filter::close(rip_context* ctx, bool abandon) {
    // Nobody waits for a procedure any more.
    if (abandon && ps_file_ends_in_procedure(ps_as_file(underlying)))
        return file_step::ready;
    file_step step = flush(ctx);
    if (step == file_step::ready && !finished) {
        finished = true;
        if (!finish(ctx, out)) {
            error = true;
            return file_step::failed;
        }
        step = drain(ctx);
    }
    return abandon && step == file_step::wait ? file_step::ready : step;
}

// ----- making filters

namespace {

bool asks_to_close(ps_value params, ps_value key) { return ps_dict_get(params, key).is_true(); }

// Each filter asks the one below it for data, so a longer chain could take more stack than there is.
bool is_chain_full(ps_value file) {
    constexpr int most_filters = 250;
    int filters = 0;
    for (; ps_is_file(file) && filters < most_filters; ++filters)
        file = ps_as_file(file)->body->underlying;
    return filters == most_filters;
}

// The filter is made in the VM of what it refers to.
ps_value finish_new(rip_context* ctx, std::unique_ptr<file_body> body, uint32_t mode, ps_value under) {
    if (is_chain_full(under))
        return rip_status::limitcheck;
    uint32_t vm_mode = ctx->vm_mode;
    ctx->vm_mode = under.object()->attributes & attr_global;
    body->underlying = under;
    ps_value file = ps_file_new(ctx, std::move(body), mode);
    ctx->vm_mode = vm_mode;
    return file;
}

// A file, or a string or procedure as a file. The result is the caller's reference or, of a wrapper, a new one that
// holds it.
ps_value as_file(rip_context* ctx, ps_value value, bool writing, bool* is_procedure) {
    uint32_t needed = writing ? attr_write : attr_read;
    if (!value.is_object())
        return rip_status::typecheck;
    if (ps_is_file(value) || ps_is_string(value)) {
        if (!(value.object()->attributes & needed))
            return rip_status::invalidaccess;
        if (ps_is_file(value))
            return value;
        return writing ? string_target_new(ctx, value) : file_from_data_source(ctx, value, false);
    }
    if (!ps_is_array(value))
        return rip_status::typecheck;
    if (!value.object()->executable())
        return rip_status::invalidaccess;
    *is_procedure = true;
    return writing ? proc_target_new(ctx, value) : proc_source_new(ctx, value);
}

// Releases a wrapper whose filter could not be made, and leaves what it wraps to its owner.
void drop_wrapper(rip_context* ctx, ps_value file, ps_value wrapped) {
    if (file == wrapped)
        return;
    ps_as_file(file)->body->underlying = rip_status::ok;
    ps_as_file(file)->body->closed = true;
    ps_unref(ctx, file);
}

} // namespace

ps_value filter_decode_new(rip_context* ctx, std::unique_ptr<decode_filter> filter, ps_value name, int64_t buffer_size,
                           ps_value source, ps_value params) {
    bool is_procedure = false;
    ps_value under = as_file(ctx, source, false, &is_procedure);
    if (!ps_is_file(under))
        return under;
    filter->name = name;
    filter->close_underlying = is_procedure || asks_to_close(params, "CloseSource"_n);
    filter->base_pos = ps_file_tell(ps_as_file(under));
    ps_value file = rip_status::VMerror;
    try {
        if (buffer_size > 0)
            filter->make_buffer(buffer_size);
        file = finish_new(ctx, std::move(filter), mode_read, under);
    } catch (const std::bad_alloc&) {
        mem_note_shortage(ctx);
    }
    if (!ps_is_file(file))
        drop_wrapper(ctx, under, source);
    return file;
}

ps_value filter_encode_new(rip_context* ctx, std::unique_ptr<encode_filter> filter, ps_value name, int64_t buffer_size,
                           ps_value target, ps_value params) {
    bool is_procedure = false;
    ps_value under = as_file(ctx, target, true, &is_procedure);
    if (!ps_is_file(under))
        return under;
    filter->name = name;
    filter->close_underlying = is_procedure || asks_to_close(params, "CloseTarget"_n);
    ps_value file = rip_status::VMerror;
    try {
        filter->make_buffer(buffer_size);
        file = finish_new(ctx, std::move(filter), mode_write, under);
    } catch (const std::bad_alloc&) {
        mem_note_shortage(ctx);
    }
    if (!ps_is_file(file))
        drop_wrapper(ctx, under, target);
    return file;
}

void filter_drop_new(rip_context* ctx, ps_value filter, ps_value source) {
    file_body* f = ps_as_file(filter)->body;
    f->closed = true;
    if (f->underlying != source)
        drop_wrapper(ctx, f->underlying, source);
    f->underlying = rip_status::ok;
    ps_unref(ctx, filter);
}

ps_value filter_create_by_name(rip_context* ctx, ps_value source_or_target, ps_value name, ps_value params) {
    if (!ps_is_dict(params))
        params = rip_status::ok;
    constexpr uint64_t per_filter = 300; // though nothing may be read from it
    static_cast<void>(rip_spend(ctx, per_filter));
    for (const filter_row& row : filter_registry)
        if (row.name == name.literal()) {
            try {
                return row.create(ctx, source_or_target, params);
            } catch (const std::bad_alloc&) {
                mem_note_refusal(ctx);
                return rip_status::VMerror;
            }
        }
    return rip_status::rangecheck;
}

rip_status filter_param(rip_context* ctx, ps_value params, ps_value key, int32_t& value, int32_t least, int32_t most) {
    ps_value given = ps_dict_get(params, key);
    if (given == ps_no_value || given.is_null())
        return rip_status::ok;
    if (given.is_int() && given.integer() >= least && given.integer() <= most) {
        value = static_cast<int32_t>(given.integer());
        return rip_status::ok;
    }
    ps_set_errorinfo(ctx, key, given);
    return given.is_int() ? rip_status::rangecheck : rip_status::typecheck;
}

rip_status filter_param(rip_context* ctx, ps_value params, ps_value key, bool& value) {
    ps_value given = ps_dict_get(params, key);
    if (given == ps_no_value || given.is_null())
        return rip_status::ok;
    if (!given.is_bool()) {
        ps_set_errorinfo(ctx, key, given);
        return rip_status::typecheck;
    }
    value = given.is_true();
    return rip_status::ok;
}

// ----- the operator

namespace {

rip_status temporary_params(rip_context* ctx, ps_owner<ps_dict*>& dict,
                            std::initializer_list<std::pair<ps_value, ps_value>> rows) {
    dict = {ctx, ps_dict_new(ctx, static_cast<uint32_t>(rows.size()), 0)};
    if (!dict)
        return rip_status::VMerror;
    for (const auto& [key, value] : rows) {
        ps_holder held = ps_share(ctx, value);
        RETURN_IF_FAILED(ps_dict_put_raw(ctx, dict, key, value));
        held.release();
    }
    return rip_status::ok;
}

// source [params] name filter -> file. SubFileDecode also takes a count and a string, RunLengthEncode a record size, as
// operands before the name.
rip_status op_filter(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    ps_value name = ps_to_name(ctx, *ctx->op);
    if (!name.is_name())
        return name.is_error() ? name.status() : rip_status::typecheck;
    int source_at = 1; // below the top
    ps_value params = rip_status::ok;
    ps_owner<ps_dict*> temporary;
    ps_value below = ctx->op[-1];
    rip_status status = rip_status::ok;
    if (ps_is_dict(below)) {
        params = below;
        source_at = 2;
    } else if (name == "SubFileDecode"_n) {
        if (!ps_has_operands(ctx, 3))
            return rip_status::stackunderflow;
        if (!ps_is_string(below) || !ctx->op[-2].is_int())
            return rip_status::typecheck;
        status = temporary_params(ctx, temporary, {{"EODString"_n, below}, {"EODCount"_n, ctx->op[-2]}});
        source_at = 3;
    } else if (below.is_int()) {
        if (name != "RunLengthEncode"_n)
            return rip_status::typecheck;
        if (!ps_has_operands(ctx, 3))
            return rip_status::stackunderflow;
        source_at = 2;
        if (ps_is_dict(ctx->op[-2])) {
            params = ctx->op[-2];
            status = ps_dict_put(ctx, params.as<ps_dict>(), "RecordSize"_n, below);
            source_at = 3;
        } else {
            status = temporary_params(ctx, temporary, {{"RecordSize"_n, below}});
        }
    }
    if (temporary)
        params = temporary.get();
    ps_value result = status;
    if (!failed(status)) {
        if (!ps_has_operands(ctx, source_at + 1))
            result = rip_status::stackunderflow;
        else
            result = filter_create_by_name(ctx, ctx->op[-source_at], name, params);
    }
    if (result.is_error())
        return result.status();
    ps_pop(ctx, source_at);
    if (result == rip_status::again) { // a frame makes the file and has taken over the source
        --ctx->op;
        return rip_status::again;
    }
    *ctx->op = result;
    return rip_status::ok;
}

} // namespace

const operator_row filter_operators[] = {{"filter", op_filter}, {"eexec", psop_eexec}, {}};

} // namespace rip

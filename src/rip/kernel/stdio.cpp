// The standard files: input comes from the host in pieces, output and errors go to the host's functions.
#include "rip/kernel/context.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <new>

namespace rip {

namespace {

constexpr int64_t stdio_buffer_size = 16384;

// One class serves standard output and the error stream; `errors` picks the host function. Text
// stays in the buffer until a flush, so print and echo flush after each write.
class standard_output final : public file_body {
public:
    explicit standard_output(bool errors) : errors(errors) {
        make_buffer(stdio_buffer_size);
        this->file_name = errors ? "%stderr" : "%stdout";
        // The qualifier reaches the base class's flag, which this class's own name hides. It is
        // false for the error stream, and open_output tells the two apart by it.
        file_body::standard_output = !errors;
    }

    file_step flush(rip_context* ctx) override {
        if (ptr != base)
            send(ctx, base, ptr - base);
        ptr = base;
        return file_step::ready;
    }
    int64_t write_through(rip_context* ctx, const uint8_t* from, int64_t n) override {
        send(ctx, from, n);
        return n;
    }
    file_step close(rip_context* ctx, bool) override {
        (void)flush(ctx);
        // Comes after the flush, so that the message without bytes is the last one the host gets
        // from this stream. flush itself sends none for an empty buffer.
        if (!errors)
            send(ctx, nullptr, 0);
        return file_step::ready;
    }

private:
    void send(rip_context* ctx, const uint8_t* bytes, int64_t n) const {
        const char* text = reinterpret_cast<const char*>(bytes);
        // Ordinary output is dropped while the result is not_started, and flush empties the buffer
        // all the same. Error text goes out at any time.
        if (errors)
            rip_host_error_output(ctx, text, static_cast<size_t>(n));
        else if (ctx->result != run_result::not_started)
            rip_host_message(ctx, text, static_cast<size_t>(n));
    }

    bool errors;
};

// The first chunk of the queue is the one being read, in place.
class standard_input final : public file_body {
public:
    standard_input() {
        file_name = "%stdin";
        // open_input casts to this class wherever the flag is set, so no other class may set it.
        file_body::standard_input = true;
    }

    // While `reading` is set, chunk 0 is the one ptr points into and chunk 1 comes next; otherwise
    // chunk 0 comes next. Empty chunks are stepped over, and an exhausted queue means waiting for
    // enqueue.
    file_step fill(rip_context* ctx) override {
        std::deque<input_chunk>& queue = ctx->files->input;
        if (error)
            return file_step::failed;
        while (!at_end) {
            size_t next = reading ? 1 : 0;
            if (queue.size() <= next) {
                ctx->input_waits = true;
                return file_step::wait;
            }
            // A negative count is a mark: -1 ends the input, another value makes it fail. The
            // current chunk stays in place when the mark goes, and chunks behind the mark stay
            // queued, to be read once ps_line_edit clears at_end or by a new standard input.
            if (queue[next].count < 0) {
                int64_t mark = queue[next].count;
                queue.erase(queue.begin() + static_cast<ptrdiff_t>(next));
                if (mark == -1) {
                    at_end = true;
                    break;
                }
                error = true;
                return file_step::failed;
            }
            base_pos = position();
            if (avail > 0) { // in one piece with what comes
                // Here queue[1] is the next chunk, as unread bytes mean that chunk 0 is being
                // read. With 3 bytes left and 5 in the next chunk, both give way to one of 8, and
                // ptr stands on the first of the 3.
                input_chunk joined;
                joined.own.assign(ptr, ptr + avail);
                joined.own.insert(joined.own.end(), queue[1].data, queue[1].data + queue[1].count);
                queue.pop_front();
                queue.front() = std::move(joined);
                queue.front().data = queue.front().own.data();
                queue.front().count = static_cast<int64_t>(queue.front().own.size());
            } else if (reading) {
                queue.pop_front();
            }
            reading = true;
            ptr = base = const_cast<uint8_t*>(queue.front().data);
            avail = buf_size = queue.front().count;
            if (avail > 0)
                return file_step::ready;
        }
        return file_step::end;
    }

    // The unread rest of the current chunk goes with it, while the chunks behind stay queued for
    // the next standard input.
    file_step close(rip_context* ctx, bool) override {
        if (!ctx->files)
            return file_step::ready;
        if (reading)
            ctx->files->input.pop_front();
        reading = false;
        avail = 0;
        // One that has been replaced, or goes with the context, changes nothing any more.
        if (!ps_is_file(ctx->std_in) || ps_as_file(ctx->std_in)->body != this)
            return file_step::ready;
        rip_set_job_state(ctx, job_state::input_closed);
        // Later output goes to the error stream. open_output does not take that one for standard
        // output, so a reopened input brings a new one.
        if (ctx->std_err && ctx->std_out != ctx->std_err) {
            ps_unref(ctx, ctx->std_out);
            ctx->std_out = ps_ref(ctx->std_err);
        }
        return file_step::ready;
    }

    // The chunks' bytes are the host's no more.
    void detach(file_globals& files) {
        for (size_t i = 0; i < files.input.size(); ++i) {
            input_chunk& chunk = files.input[i];
            bool current = i == 0 && reading;
            // Marks and empty chunks have no bytes to copy, and a filled `own` means that the copy
            // has been made.
            if (chunk.count <= 0 || !chunk.own.empty())
                continue;
            // Of the chunk being read, just the unread rest is kept: 10 bytes with 4 read become a
            // copy of 6, and ptr and base move to its start.
            if (current) {
                base_pos = position();
                chunk.own.assign(ptr, ptr + std::max<int64_t>(avail, 0));
            } else {
                chunk.own.assign(chunk.data, chunk.data + chunk.count);
            }
            chunk.data = chunk.own.data();
            chunk.count = static_cast<int64_t>(chunk.own.size());
            if (current) {
                ptr = base = chunk.own.data();
                buf_size = chunk.count;
            }
        }
    }

private:
    bool reading = false;
};

// Gives null if std_in is no file, another kind of file, or closed. No reference is added: std_in
// keeps the file alive.
standard_input* open_input(rip_context* ctx) {
    if (!ps_is_file(ctx->std_in))
        return nullptr;
    file_body* f = ps_as_file(ctx->std_in)->body;
    return f->standard_input && !f->closed ? static_cast<standard_input*>(f) : nullptr;
}

// ----- their devices

ps_value open_output(rip_context* ctx) {
    // std_out may hold the error stream after standard_input::close; its flag is false, so a new
    // output is made. The caller gets a reference besides the one in std_out.
    bool open = ps_is_file(ctx->std_out) && ps_as_file(ctx->std_out)->body->standard_output &&
                !ps_as_file(ctx->std_out)->body->closed;
    if (!open) {
        ps_value file = ps_file_new(ctx, std::make_unique<standard_output>(false), mode_write);
        if (!ps_is_file(file))
            return file;
        ps_unref(ctx, std::exchange(ctx->std_out, file));
    }
    return ps_ref(ctx->std_out);
}

// Each device with a stream hands out the context's own while that is open, and otherwise makes
// one and stores it in the context, so repeated opens share one stream.
class standard_volume final : public fs_volume {
public:
    enum kind { input, output, errors, both };
    explicit standard_volume(kind which) : which(which) {}

    ps_value open(rip_context* ctx, std::string_view, std::string_view, uint32_t mode) override {
        bool reads = mode & mode_read, writes = mode & mode_write;
        if (which == both)
            return rip_status::undefinedfilename;
        if (which == input ? !reads || writes : reads || !writes)
            return rip_status::invalidfileaccess;
        // They outlive every save.
        uint32_t vm_mode = std::exchange(ctx->vm_mode, attr_global);
        ps_value file = open_stream(ctx);
        ctx->vm_mode = vm_mode;
        return file;
    }
    rip_status status(rip_context*, std::string_view, fs_status&) override { return rip_status::undefinedfilename; }
    rip_status remove(rip_context*, std::string_view) override { return rip_status::invalidfileaccess; }
    // All instances share these devices: nothing is kept in them.
    rip_status get_params(rip_context* ctx, ps_value dict) override { return stdio_get_params(ctx, dict); }
    rip_status set_params(rip_context* ctx, ps_value dict) override { return stdio_set_params(ctx, dict); }

private:
    ps_value open_stream(rip_context* ctx) const {
        if (which == input)
            return open_stdin(ctx);
        return which == output ? open_output(ctx) : open_errors(ctx);
    }
    // An open std_err is used again, whatever kind of file it is. For a new one ps_ref adds the
    // reference std_err keeps, beside the caller's; a failed open leaves std_err alone.
    static ps_value open_errors(rip_context* ctx) {
        if (ps_is_file(ctx->std_err) && !ps_as_file(ctx->std_err)->body->closed)
            return ps_ref(ctx->std_err);
        ps_value file = ctx->config->error_file.empty()
                            ? ps_file_new(ctx, std::make_unique<standard_output>(true), mode_write)
                            : ps_file_open(ctx, ctx->config->error_file, mode_write | mode_append | mode_create);
        if (ps_is_file(file))
            ps_unref(ctx, std::exchange(ctx->std_err, ps_ref(file)));
        return file;
    }
    static ps_value open_stdin(rip_context* ctx) {
        if (!open_input(ctx)) {
            ps_value file = ps_file_new(ctx, std::make_unique<standard_input>(), mode_read);
            if (!ps_is_file(file))
                return file;
            // std_in is changed before the old input is released: if that closes it, it finds
            // itself replaced and leaves the job state alone.
            ps_unref(ctx, std::exchange(ctx->std_in, file));
            // Closing an input may have pointed std_out at the error stream, so a new input
            // restores standard output. The extra reference is given up, as std_out has its own.
            ps_value out = open_output(ctx);
            if (!ps_is_file(out))
                return out;
            ps_unref(ctx, out);
        }
        return ps_ref(ctx->std_in);
    }

    kind which;
};

} // namespace

// The four volumes are shared and must not be freed. Other names, or one without the closing
// percent sign, give null.
fs_volume* stdio_device(std::string_view name) {
    static standard_volume in(standard_volume::input), out(standard_volume::output), errors(standard_volume::errors),
        both(standard_volume::both);
    if (name == "%stdin%")
        return &in;
    if (name == "%stdout%")
        return &out;
    if (name == "%stderr%")
        return &errors;
    return name == "%stdio%" ? &both : nullptr;
}

rip_status stdio_get_params(rip_context* ctx, ps_value dict) {
    ps_dict* d = dict.as<ps_dict>();
    rip_status status = ps_dict_put(ctx, d, "Type"_n, "Communications"_n);
    return failed(status) ? status
                          : ps_dict_put(ctx, d, "Protocol"_n, ctx->files->binary_protocol ? "Binary"_n : "Normal"_n);
}

rip_status stdio_set_params(rip_context* ctx, ps_value dict) {
    ps_value protocol = ps_dict_get(dict.as<ps_dict>(), "Protocol"_n);
    if (protocol == ps_no_value)
        return rip_status::ok;
    if (!protocol.is_name())
        return rip_status::typecheck;
    if (protocol.literal() != "Binary"_n && protocol.literal() != "Normal"_n)
        return rip_status::rangecheck;
    // Reached after both checks, so a wrong value leaves the setting as it was.
    ctx->files->binary_protocol = protocol.literal() == "Binary"_n;
    return rip_status::ok;
}

// ----- what the host feeds

namespace {

// Queues the host's pointer, not a copy: the bytes must stay valid until they are read or
// detached. If memory runs out, nothing is queued and the job state stays.
bool enqueue(rip_context* ctx, const char* data, int64_t count) {
    try {
        input_chunk chunk;
        chunk.data = reinterpret_cast<const uint8_t*>(data);
        chunk.count = count;
        ctx->files->input.push_back(std::move(chunk));
    } catch (const std::bad_alloc&) {
        mem_note_shortage(ctx);
        return false;
    }
    ctx->input_waits = false;
    rip_set_job_state(ctx, job_state::input_queued);
    return true;
}

} // namespace

bool ps_stdin_queue_data(rip_context* ctx, const char* data, size_t length) {
    return enqueue(ctx, data, static_cast<int64_t>(length));
}

bool ps_stdin_queue_end(rip_context* ctx) { return enqueue(ctx, nullptr, -1); }

// After true the host may free its bytes; after false some chunks may still point to them.
bool ps_stdin_detach(rip_context* ctx) {
    try {
        // Without an open standard input no chunk counts as half read, so a temporary reader
        // copies each one whole.
        if (standard_input* in = open_input(ctx))
            in->detach(*ctx->files);
        else
            standard_input().detach(*ctx->files);
        return true;
    } catch (const std::bad_alloc&) {
        mem_note_shortage(ctx);
        return false;
    }
}

// ----- the line editor

namespace {

// Brackets of a statement that are still open, outside strings.
bool is_open(std::string_view text) {
    // A backslash hides the next character, in strings and outside. Strings nest, and brackets
    // inside them do not count: "{ (})" leaves braces at 1 and is open. In "<<" each character
    // counts, so it takes two '>' to close.
    int strings = 0, angles = 0, braces = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (c == '\\')
            ++i;
        else if (c == '(')
            ++strings;
        else if (c == ')')
            strings -= strings > 0;
        else if (strings == 0)
            angles += (c == '<') - (c == '>'), braces += (c == '{') - (c == '}');
    }
    return strings > 0 || angles > 0 || braces > 0;
}

void echo(rip_context* ctx, std::string_view text) {
    if (!ctx->files->echo || !ps_is_file(ctx->std_out))
        return;
    ps_file* out = ps_as_file(ctx->std_out);
    if (ps_file_write(ctx, out, text) == rip_status::ok)
        (void)ps_file_flush_once(ctx, out);
}

} // namespace

// The text gathers in ctx->files, because input_wait makes the caller leave and call again later;
// the editing then goes on where it stopped. With `statement`, a line end inside open brackets
// does not finish it.
ps_value ps_line_edit(rip_context* ctx, bool statement) {
    static constexpr std::string_view rub_out = "\b \b";
    if (!ps_is_file(ctx->std_in) || !ctx->std_in.object()->readable())
        return rip_status::ioerror;
    ps_file* in = ps_as_file(ctx->std_in);
    file_globals& files = *ctx->files;
    std::string& line = files.line;
    for (bool complete = false; !complete;) {
        if (in->body->avail <= 0) {
            file_step step = ps_file_fill(ctx, in);
            if (step == file_step::wait)
                return rip_status::input_wait;
            if (step == file_step::failed)
                return rip_status::ioerror;
            if (step == file_step::end) {
                // A last line without a line end still counts if its brackets are closed. at_end
                // stays set, so the next call arrives here with an empty line, reports
                // undefinedfilename and clears at_end for what is queued behind.
                if (!line.empty() && !is_open(line))
                    break;
                line.clear();
                in->body->at_end = false;
                return rip_status::undefinedfilename;
            }
        }
        char c = static_cast<char>(*in->body->ptr);
        in->body->take(1);
        // The flag holds for one character, and is kept in files to survive a wait between the
        // two.
        bool escaped = std::exchange(files.line_escaped, false);
        switch (c) {
        case 3:
            echo(ctx, "^C\r\n");
            line.clear();
            complete = true;
            break;
        case 8:
        case 127:
            if (!line.empty()) {
                line.pop_back();
                echo(ctx, rub_out);
            }
            break;
        case 18:
            echo(ctx, "^R\r\n");
            echo(ctx, line);
            break;
        case 21:
            for (; !line.empty(); line.pop_back())
                echo(ctx, rub_out);
            break;
        case '\r':
            // With CR as the last byte at hand, its LF may come in the next piece, so skip_lf is
            // set for it; otherwise the LF is looked for right here.
            in->body->skip_lf = in->body->avail <= 0;
            if (in->body->avail > 0 && *in->body->ptr == '\n')
                in->body->take(1);
            [[fallthrough]];
        case '\n':
            echo(ctx, "\r\n");
            if (escaped) // the line goes on
                break;
            if (statement && is_open(line))
                line += '\n';
            else
                complete = true;
            break;
        default:
            // Of two backslashes the second is escaped itself, so it does not escape what follows.
            files.line_escaped = c == '\\' && !escaped;
            line += c;
            echo(ctx, {&c, 1});
            break;
        }
    }
    ps_string* text = ps_string_from(ctx, line, ctx->vm_mode);
    line.clear();
    if (!text)
        return rip_status::VMerror;
    // On success the file takes over the string's reference; on failure it must be released here.
    ps_value file = file_from_data_source(ctx, text, false);
    if (!ps_is_file(file))
        ps_unref(ctx, text);
    else
        ps_as_file(file)->body->kind = file_kind::line_edit;
    return file;
}

// ----- operators

namespace {

rip_status print(rip_context* ctx, std::string_view text) {
    if (!ps_is_file(ctx->std_out) || ps_as_file(ctx->std_out)->body->closed)
        return rip_status::ioerror;
    ps_file* out = ps_as_file(ctx->std_out);
    if (rip_status status = ps_file_write(ctx, out, text); failed(status))
        return status;
    return ps_file_flush_once(ctx, out) == file_step::failed ? rip_status::ioerror : rip_status::ok;
}

rip_status op_print(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    if (!ctx->op->object()->readable())
        return rip_status::invalidaccess;
    // The host sees each text at once. A program that has spent its budget ends soon, but its last words may tell why.
    static_cast<void>(rip_spend(ctx, 10 * platform::work_budget::per_mark));
    if (rip_status status = print(ctx, ctx->op->as<ps_string>()->text()); failed(status))
        return status;
    ps_pop(ctx);
    return rip_status::ok;
}

// The operand is popped after the print, so it is still there on an error. An unreadable string
// comes out as --nostringval-- and the operator add as --add--.
rip_status op_equals(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    std::string text;
    char number[64];
    int64_t integer;
    if (v.is_real()) {
        if (rip_status status = rip_snprintf(number, sizeof number, "%g", static_cast<double>(v.real()));
            failed(status))
            return status;
        text = number;
    } else if (v.is_number()) {
        text = ps_get_int64_exact(v, &integer) ? std::to_string(integer) : "";
    } else if (v.is_bool()) {
        text = v.is_true() ? "true" : "false";
    } else if (v.is_name()) {
        text = ps_name_chars(ctx, v);
    } else if (ps_is_string(v) && v.object()->readable()) {
        text = v.as<ps_string>()->text();
    } else if (ps_is_operator(v)) {
        text = "--" + std::string(ps_name_chars(ctx, v.as<ps_operator>()->name)) + "--";
    } else {
        text = "--nostringval--";
    }
    text += '\n';
    if (rip_status status = print(ctx, text); failed(status))
        return status;
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status op_flush(rip_context* ctx, ps_object*) {
    if (ps_is_file(ctx->std_out) && !ps_as_file(ctx->std_out)->body->closed)
        return ps_file_flush_chain(ctx, ps_as_file(ctx->std_out));
    return rip_status::ok;
}

rip_status op_echo(rip_context* ctx, ps_object*) { return ps_pop_bool(ctx, ctx->files->echo); }

} // namespace

// Without extern the const array would be visible in this source file alone. The empty row ends
// the table.
extern const operator_row stdio_operators[];
const operator_row stdio_operators[] = {
    {"=", op_equals}, {"print", op_print}, {"flush", op_flush}, {"echo", op_echo}, {}};

} // namespace rip

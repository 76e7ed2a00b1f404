// A page's content may be cut into streams between any two tokens, even inside an array or a dictionary. So they are
// read through one file. Where damage has made a jumble of a stream, it is left.
#include "rip/kernel/context.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

namespace rip {
namespace {

// Its source is the stream that is being read. The document and the array belong to the page, which outlives the file.
class content_sequence final : public decode_filter {
public:
    content_sequence(pdf_document* document, const ps_array* list) : doc(document), streams(list) {
        one_step_at_a_time = true;
    }

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        ends_strings = false;
        const file_step step = input(ctx);
        if (step == file_step::wait)
            return step;
        if (step == file_step::ready) {
            made = std::min(room.size(), static_cast<size_t>(source()->avail));
            std::memcpy(room.data(), source()->ptr, made);
            source()->take(static_cast<int64_t>(made));
            return step;
        }
        // A part that is lost needn't take the others with it.
        if (step == file_step::failed && rip::failed(pdf_tolerate(ctx, rip_status::ioerror, loss_content)))
            return fail(ctx, "Damaged content stream");
        ends_strings = filter_met_damage(source_file());
        if (pdf_exec_state* state = pdf_current_exec(ctx)) {
            state->lost_part_end |= step == file_step::failed || source()->cut_short;
            if (!state->lost_part_end)
                pdf_note_part(ctx, *state);
        }
        if (std::exchange(source()->cut_short, false))
            rip_report_loss(ctx, loss_content);
        while (next < streams->length) {
            const ps_value file = open(ctx, streams->items[next++]);
            if (ps_is_file(file)) {
                ps_replace(ctx, underlying, file);
                room[made++] = '\n';
                return file_step::ready;
            }
            if (rip::failed(pdf_tolerate(ctx, file.status(), loss_content)))
                return fail(ctx, "Damaged content stream");
        }
        return file_step::end;
    }

    ps_file* part() const { return source_file(); }
    void replace_part(rip_context* ctx, ps_value file) { ps_replace(ctx, underlying, file); }

private:
    ps_value open(rip_context* ctx, ps_value item) const {
        const ps_holder stream(ctx, pdf_resolve(ctx, doc, item));
        if (!pdf_is_stream(stream.get()))
            return rip_status::typecheck;
        const ps_value file = pdf_content_stream_open(ctx, doc, stream.get().as<pdf_stream>());
        return ps_is_file(file) || file.is_error() ? file : ps_value(rip_status::ioerror);
    }

    pdf_document* doc;
    const ps_array* streams;
    uint32_t next = 0;
};

// ----- jumbles

constexpr size_t text_looked_at = 2000;

bool is_number(std::string_view word) {
    return word.find_first_not_of("0123456789.", word[0] == '-' || word[0] == '+') == word.npos &&
           std::ranges::count(word, '.') <= 1;
}

// A damaged bit of Flate data shifts what follows, and later copies bring pieces from the wrong places. In the jumble
// that comes out, every few commands one makes no sense. The oddities of a writer are rarer.
bool is_jumble(const rip_context* ctx, const ps_dict* operators, std::string_view text) {
    constexpr int least_wrong = 2, sound_for_each_wrong = 8, most_commands = 40;
    int commands = 0, wrong = 0;
    for (size_t at = 0; at < text.size() && commands < most_commands;) {
        const char c = text[at];
        if (c == '(') {
            at = ps_skip_string(text, at);
        } else if (c == '%') {
            at = std::min(text.find_first_of("\r\n", at), text.size());
        } else if (c == ')') {
            ++at;
            ++commands;
            ++wrong;
        } else if (static_cast<uint8_t>(c) <= ' ' || std::strchr("[]<>{}", c)) {
            ++at;
        } else {
            const size_t end =
                std::min(text.find_first_of(std::string_view("\0\t\n\f\r ()<>[]{}/%", 16), at + 1), text.size());
            const std::string_view word = text.substr(at, end - at);
            at = end;
            if (c == '/' || is_number(word))
                continue;
            if (word == "ID") // The image's data follow.
                break;
            const ps_value name = ps_name_find(ctx, word);
            ++commands;
            wrong += !name.is_name() || !ps_dict_find(operators, name);
        }
    }
    return wrong >= least_wrong && wrong * sound_for_each_wrong >= commands;
}

bool comes_from_flate(const ps_file* file) {
    while (file->body->name != "FlateDecode"_n && ps_is_file(file->body->underlying))
        file = ps_as_file(file->body->underlying);
    return file->body->name == "FlateDecode"_n;
}

} // namespace

bool pdf_leave_jumble(rip_context* ctx, const ps_dict* operators, ps_value& content) {
    constexpr size_t longest_rest = size_t{1} << 26;
    ps_file* file = ps_as_file(content);
    auto* sequence = dynamic_cast<content_sequence*>(file->body);
    ps_file* part = sequence ? sequence->part() : file;
    if (!ctx->params.repair_broken_pdf || !comes_from_flate(part))
        return false;
    std::string text;
    const auto add = [&text](const file_body& f) {
        const auto n = static_cast<size_t>(std::max<int64_t>(f.avail, 0));
        text.append(reinterpret_cast<const char*>(f.ptr), std::min(n, text_looked_at - text.size()));
    };
    if (sequence)
        add(*sequence);
    if (part->body->avail < static_cast<int64_t>(text_looked_at - text.size()))
        static_cast<void>(ps_file_fill(ctx, part));
    add(*part->body);
    if (!is_jumble(ctx, operators, text))
        return false;
    // Only the checksum at the end tells damage from nonsense that somebody has written.
    std::vector<uint8_t> rest;
    const bool is_damaged =
        ps_file_gather(ctx, part, rest, longest_rest) == file_step::failed || filter_met_damage(part);
    if (is_damaged) {
        rip_report_loss(ctx, loss_content);
        rest.clear();
        if (sequence)
            sequence->take(sequence->avail);
    }
    const ps_value read = ps_file_of_bytes(ctx, std::move(rest));
    if (!ps_is_file(read))
        return false;
    if (sequence)
        sequence->replace_part(ctx, read);
    else
        ps_replace(ctx, content, read);
    return is_damaged;
}

ps_value pdf_contents_open(rip_context* ctx, pdf_document* doc, ps_array* streams) {
    const ps_value nothing = ps_file_of_bytes(ctx, {});
    if (!ps_is_file(nothing))
        return nothing;
    const ps_value file = filter_decode_new(ctx, std::make_unique<content_sequence>(doc, streams), "Contents"_n, 16384,
                                            nothing, rip_status::ok);
    if (file.is_error())
        ps_unref(ctx, nothing);
    return file;
}

} // namespace rip

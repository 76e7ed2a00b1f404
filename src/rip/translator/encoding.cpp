/*
 * Encodes bytes for PostScript text by running the engine's own filters. An encoder puts a filter
 * on top of a file whose flush appends to the target text, so bytes pass through the filter and
 * the file's buffer, and the text lacks the last of them until the encoder is closed. The
 * functions that write strings and data sources wrap such output in the tokens that the options
 * call for. They return nothing, so errors are left in the text's status.
 */
#include "rip/translator/encoding.h"

#include "rip/kernel/file.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/names.h"
#include "rip/kernel/scanner.h"

#include <utility>

namespace rip {
namespace {

class text_file final : public file_body {
public:
    text_file(xlat_text& target, bool is_ascii) : text(target), guards_lines(is_ascii) { make_buffer(16384); }

    file_step flush(rip_context*) override {
        std::string_view bytes(reinterpret_cast<const char*>(base), static_cast<size_t>(ptr - base));
        // A spooler would take a line that begins with a per cent sign for a comment.
        while (guards_lines && !bytes.empty()) {
            // Without a newline `find` gives `npos`, and the minimum takes the whole rest.
            // "ab\ncd" is cut into pieces of 3 and 2 bytes.
            const size_t length = std::min(bytes.find('\n'), bytes.size() - 1) + 1;
            if (at_line_start && bytes.front() == '%')
                text << ' ';
            text << bytes.substr(0, length);
            // This outlasts the flush, since a buffer may end in the middle of a line.
            at_line_start = bytes[length - 1] == '\n';
            bytes.remove_prefix(length);
        }
        text << bytes;
        base_pos += ptr - base;
        ptr = base;
        dirty = false;
        return failed(text.status()) ? file_step::failed : file_step::ready;
    }

private:
    xlat_text& text;
    bool guards_lines, at_line_start = true;
};

ps_value scan_dictionary(rip_context* ctx, std::string_view entries) {
    // One scan then yields the whole dictionary, and without entries an empty one.
    const std::string text = "<<" + std::string(entries) + ">>";
    const ps_holder file(ctx, ps_file_of_bytes(ctx, {text.begin(), text.end()}));
    return ps_is_file(file.get()) ? ps_scan_token(ctx, ps_as_file(file.get()), scan_mode::pdf) : file.get();
}

void put_ascii85(rip_context* ctx, xlat_text& out, std::string_view bytes) {
    xlat_text data;
    xlat_put_ascii85(ctx, out, data << bytes);
}

} // namespace

rip_status xlat_encoder::open(std::string_view filter, std::string_view entries) {
    const ps_holder params(ctx, scan_dictionary(ctx, entries));
    ps_holder file(ctx, ps_file_new(ctx, std::make_unique<text_file>(target, filter == "ASCII85"), mode_write));
    for (const ps_value made : {params.get(), file.get()})
        if (made.is_error())
            return made.status();
    const ps_value name = ps_name_find(ctx, std::string(filter) + "Encode");
    const ps_value made = filter_create_by_name(ctx, file.get(), name, params.get());
    if (!ps_is_file(made))
        return made.status();
    // The holder keeps the text file until the filter exists, which covers the early returns
    // above.
    file.release();
    encoder = {ctx, ps_as_file(made)};
    return rip_status::ok;
}

rip_status xlat_encoder::write(std::string_view bytes) {
    return encoder ? ps_file_write(ctx, encoder, bytes) : (target << bytes).status();
}

rip_status xlat_encoder::close() {
    if (encoder)
        target.fail(ps_file_close(ctx, encoder, false));
    // From here on, `write` would go straight to the text, and another `close` only returns the
    // status.
    encoder = {};
    return target.status();
}

void xlat_put_ascii85(rip_context* ctx, xlat_text& out, const xlat_text& data) {
    xlat_encoder encoder(ctx, out);
    out.fail(encoder.open("ASCII85"));
    out.fail(data.read([&encoder](std::string_view piece) { return encoder.write(piece); }));
    out.fail(encoder.close());
}

void xlat_put_data_string(rip_context* ctx, const xlat_options& options, xlat_text& out, std::string_view bytes) {
    constexpr char short_string = '\x8E', long_string = '\x8F';
    if (bytes.size() > xlat_longest_string) {
        out.fail(rip_status::limitcheck);
    } else if (options.level == 1) { // It has neither of the other forms.
        out << '<' << xlat_hex{bytes} << '>';
    } else if (!options.binary) {
        // The filter's own end marker, `~>`, closes this string.
        put_ascii85(ctx, out << "<~", bytes);
    } else if (bytes.size() < 256) {
        out << short_string << static_cast<char>(bytes.size()) << bytes;
    } else {
        // The high byte of the length comes first: 300 bytes give 1 and 44. The limit of 65535 is
        // the most that two bytes hold.
        out << long_string << static_cast<char>(bytes.size() >> 8) << static_cast<char>(bytes.size()) << bytes;
    }
}

void xlat_put_data_source(rip_context* ctx, const xlat_options& options, xlat_text& out, std::string_view bytes) {
    if (bytes.size() <= xlat_longest_string) {
        xlat_put_data_string(ctx, options, out, bytes);
        return;
    }
    // The compressed data gets a text of its own, because the binary form states its size ahead of
    // it.
    xlat_text data;
    xlat_encoder encoder(ctx, data);
    out.fail(encoder.open("Flate"));
    out.fail(encoder.write(bytes));
    out.fail(encoder.close());
    // The outer filter may still hold its end marker when the inner one has read all, so it is flushed.
    constexpr std::string_view rest = " filter dup<</Intent 2/Filter/FlateDecode>>/ReusableStreamDecode filter exch "
                                      "flushfile}exec\n";
    // Raw data may hold any byte sequence, so its end is found by count. The scanner takes the
    // newline after `exec` along with that token, so `currentfile` then stands at the first byte
    // of data.
    if (options.binary)
        out << "{currentfile<</EODString()/EODCount " << data.size() << ">>/SubFileDecode" << rest << data;
    else
        xlat_put_ascii85(ctx, out << "{currentfile/ASCII85Decode" << rest, data);
    out << '\n';
}

} // namespace rip

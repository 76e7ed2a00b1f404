#include "rip/distiller/images/strictdata.h"

#include "rip/images/filters/jbig2.h"
#include "rip/images/filters/jpxreader.h"

namespace rip {
namespace {

using namespace std::string_view_literals;

std::span<const uint8_t> bytes_of(std::string_view data) {
    return {reinterpret_cast<const uint8_t*>(data.data()), data.size()};
}

constexpr uint8_t first_frame = 0xc0, last_frame = 0xc2, first_restart = 0xd0, last_without_segment = 0xd9,
                  filler = 0xff;
constexpr bool has_segment(uint8_t code) {
    return code >= first_frame && code != filler && (code < first_restart || code > last_without_segment);
}

// Some scanners write the height behind the scan, and 0 before it. Few readers can show such an image.
bool begins_with_height(std::string_view segments) {
    constexpr size_t height_at = 5;
    const auto byte = [&](size_t at) { return static_cast<uint8_t>(segments[at]); };
    while (segments.size() > height_at + 1 && byte(0) == filler) {
        const uint8_t code = byte(1);
        if (code >= first_frame && code <= last_frame)
            return byte(height_at) || byte(height_at + 1);
        const size_t length = has_segment(code) ? size_t{2} + (byte(2) << 8 | byte(3)) : code == filler ? 1 : 2;
        segments.remove_prefix(std::min(length, segments.size()));
    }
    return true;
}

// Readers want the marker that starts an image once, as the first bytes.
dist_strict_data strict_jpeg(std::string_view data) {
    constexpr std::string_view start = "\xff\xd8"sv;
    if (data.starts_with(start) && !data.substr(start.size()).starts_with(start))
        return {"", data, 0, begins_with_height(data.substr(start.size()))};
    for (size_t i = 0; i + 1 < data.size(); ++i)
        if (static_cast<uint8_t>(data[i]) == filler && has_segment(static_cast<uint8_t>(data[i + 1])))
            return {start, data.substr(i), 0, begins_with_height(data.substr(i))};
    return {"", data};
}

// Throws jpx_trouble if the codestream ends too early.
void pass_to_its_end(jpx_reader in) {
    in.take(2); // the marker that starts it
    for (;;) {
        jpx_reader segment = in;
        const uint32_t code = segment.number(2);
        if (code == jpx_eoc)
            return;
        const uint32_t length = segment.number(2);
        if (code != jpx_sot) {
            in.take(2 + length);
            continue;
        }
        segment.take(2); // the tile's number
        const uint32_t length_of_part = segment.number(4);
        if (length_of_part == 0) // The last part may reach to the end, wherever that is.
            return;
        in.take(length_of_part);
    }
}

// Many readers refuse an image of which a single byte is missing, and some the whole page.
dist_strict_data strict_jpx(std::string_view data) {
    constexpr std::string_view signature = "\0\0\0\x0cjP  \r\n\x87\n"sv;
    constexpr size_t depth_at = 42;
    const std::span<const uint8_t> bytes = bytes_of(data);
    std::span<const uint8_t> codestream;
    try {
        codestream = jpx_file(bytes).codestream;
    } catch (const jpx_trouble&) {
        return {"", data}; // Nobody can show it.
    }
    try {
        pass_to_its_end({codestream});
        if (codestream.data() != bytes.data())
            return {data.starts_with(signature) ? "" : signature, data};
        // Without the boxes of a file, some readers take the depth from the dictionary.
        jpx_reader depth{codestream};
        depth.take(depth_at);
        return {"", data, static_cast<int>(depth.number(1) & 127) + 1};
    } catch (const jpx_trouble&) {
        return {"", data, 0, false};
    }
}

// A PDF file has the segments alone, but some writers put the header of a file in front. Readers leave out what a
// segment claims to have beyond the end of the data.
dist_strict_data strict_jbig2(std::string_view data) {
    constexpr std::string_view start = "\x97JB2\r\n\x1a\n"sv;
    constexpr size_t short_header = 9, full_header = 13; // The full one has the number of pages.
    std::string_view segments = data;
    if (data.starts_with(start) && data.size() > full_header) {
        const int flags = data[start.size()];
        if (!(flags & 1))
            return {"", data}; // All headers stand in front, and nobody can show it.
        segments.remove_prefix(flags & 2 ? short_header : full_header);
    }
    return {"", segments, 0, jbig2_keeps_its_lengths(bytes_of(segments))};
}

} // namespace

dist_strict_data dist_make_strict(std::string_view filter, std::string_view data) {
    if (filter == "DCTDecode")
        return strict_jpeg(data);
    if (filter == "JPXDecode")
        return strict_jpx(data);
    return filter == "JBIG2Decode" ? strict_jbig2(data) : dist_strict_data{"", data};
}

} // namespace rip

#include "rip/distiller/images/strictdata.h"

#include "rip/images/filters/jbig2.h"
#include "rip/images/filters/jpxreader.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace rip {
namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;

std::span<const uint8_t> bytes_of(std::string_view data) {
    return {reinterpret_cast<const uint8_t*>(data.data()), data.size()};
}

constexpr uint8_t first_frame = 0xc0, last_frame = 0xc2, first_restart = 0xd0, last_without_segment = 0xd9,
                  filler = 0xff;
constexpr bool has_segment(uint8_t code) {
    return code >= first_frame && code != filler && (code < first_restart || code > last_without_segment);
}

// Some scanners write the height behind the scan, and 0 before it. Poppler 22.12 shows no such image.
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
            return {std::string(start), data.substr(i), 0, begins_with_height(data.substr(i))};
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

constexpr std::string_view jp2_signature = "\0\0\0\x0cjP  \r\n\x87\n"sv;

// The first fields of a codestream.
struct jpx_size {
    uint32_t width, height;
    std::vector<uint8_t> depths; // One for each component. The highest bit marks signed samples.

    explicit jpx_size(jpx_reader in) {
        in.take(8); // markers, length and capabilities
        const uint32_t right = in.number(4), bottom = in.number(4);
        width = right - in.number(4);
        height = bottom - in.number(4);
        in.take(16); // the tiles
        depths.resize(in.number(2));
        for (uint8_t& depth : depths) {
            depth = static_cast<uint8_t>(in.number(1));
            in.take(2);
        }
    }
};

constexpr bool is_usual_count(size_t colours) { return colours == 1 || colours == 3 || colours == 4; }

// PDF/A wants one, three or four colours, and a file that tells which ones they are.
bool may_be_archived(const jpx_file& file) {
    constexpr uint32_t ciejab_space = 19;
    size_t channels = jpx_size({file.codestream}).depths.size();
    if (file.palette_columns)
        channels = file.mappings.empty() ? static_cast<size_t>(file.palette_columns) : file.mappings.size();
    const auto opacities = std::ranges::count_if(
        file.channels, [](const jpx_file::channel& one) { return one.kind != jpx_channel_kind::colour; });
    return file.colour_method != jpx_colour_method::none && file.colour_space != ciejab_space &&
           is_usual_count(channels - static_cast<size_t>(opacities));
}

// Returns the boxes that make a file of a bare codestream, or nothing if its components differ too much. The PDF file
// tells the colours, so their number is all that counts.
std::string boxes_for(const jpx_size& size) {
    const std::vector<uint8_t>& depths = size.depths;
    if (!is_usual_count(depths.size()) || std::ranges::count(depths, depths[0]) != std::ssize(depths))
        return {};
    const auto number = [](uint32_t value) {
        std::string bytes;
        for (const int shift : {24, 16, 8, 0})
            bytes += static_cast<char>(value >> shift);
        return bytes;
    };
    const auto box = [&](const char* type, const std::string& content) {
        return number(static_cast<uint32_t>(content.size() + 8)) + type + content;
    };
    const uint32_t space = depths.size() == 1 ? jpx_gray_space : depths.size() == 3 ? jpx_srgb_space : jpx_cmyk_space;
    const std::string header = number(size.height) + number(size.width) + '\0' + static_cast<char>(depths.size()) +
                               static_cast<char>(depths[0]) + "\7\0\0"s;
    const std::string colours = "\1\0\0"s + number(space);
    return std::string(jp2_signature) + box("ftyp", "jpx \0\0\0\0jp2 jpx jpxb"s) +
           box("jp2h", box("ihdr", header) + box("colr", colours)) + number(0) + "jp2c"; // 0: it reaches to the end
}

// If a single byte of an image is missing, Poppler 22.12 and Ghostscript 10.0 leave it out, and MuPDF 1.21 the whole
// page.
dist_strict_data strict_jpx(std::string_view data, bool for_archive) {
    const std::span<const uint8_t> bytes = bytes_of(data);
    std::optional<jpx_file> file;
    try {
        file.emplace(bytes);
    } catch (const jpx_trouble&) {
        return {"", data}; // Nobody can show it.
    }
    try {
        pass_to_its_end({file->codestream});
        const bool is_bare = file->codestream.data() == bytes.data();
        const jpx_size size({file->codestream});
        if (for_archive && is_bare) {
            const std::string boxes = boxes_for(size);
            return {boxes, data, 0, !boxes.empty()};
        }
        if (!is_bare)
            return {data.starts_with(jp2_signature) ? "" : std::string(jp2_signature), data, 0,
                    !for_archive || may_be_archived(*file)};
        // Without the boxes of a file, Ghostscript 10.0 takes the depth from the dictionary.
        return {"", data, (size.depths.empty() ? 0 : size.depths[0] & 127) + 1};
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

dist_strict_data dist_make_strict(std::string_view filter, std::string_view data, bool for_archive) {
    if (filter == "DCTDecode")
        return strict_jpeg(data);
    if (filter == "JPXDecode")
        return strict_jpx(data, for_archive);
    return filter == "JBIG2Decode" ? strict_jbig2(data) : dist_strict_data{"", data};
}

} // namespace rip

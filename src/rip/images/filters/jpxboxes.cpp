// The boxes of a JP2 or JPX file (ITU-T T.800 annex I). Boxes that don't bear on the samples are passed over.
#include "rip/images/filters/jpxreader.h"

namespace rip {
namespace {

// Finds in a file's box structure its codestream and what is said of colours, channels and
// palette, and stores it in a jpx_file. The constructor takes data that begins with a codestream
// marker as it is; otherwise read_boxes walks the boxes and goes into those that hold others. Each
// reader gets a jpx_reader by value that is cut to its box, so what it consumes doesn't move the
// walk. The codestream and the profile are views into the caller's bytes, which have to outlive
// the jpx_file.
constexpr uint32_t box_type(const char (&name)[5]) {
    return static_cast<uint32_t>(name[0] << 24 | name[1] << 16 | name[2] << 8 | name[3]);
}

// The first enumerated colour space counts, or else the last profile.
void read_colour_box(jpx_reader in, jpx_file& file) {
    const auto method = static_cast<jpx_colour_method>(in.number(1));
    in.take(2); // precedence and approximation
    // A profile that is already stored stays there when an enumerated space follows, so
    // colour_method has to be looked at before profile, as colours() does.
    if (file.colour_method == jpx_colour_method::enumerated || method == jpx_colour_method::none ||
        method > jpx_colour_method::any_profile)
        return;
    file.colour_method = method;
    if (method == jpx_colour_method::enumerated)
        file.colour_space = in.number(4);
    else
        file.profile = in.data;
}

void read_channel_box(jpx_reader in, jpx_file& file) {
    if (!file.channels.empty())
        return;
    for (uint32_t count = in.number(2); count > 0; --count) {
        jpx_file::channel& channel = file.channels.emplace_back();
        channel.number = static_cast<int>(in.number(2));
        channel.kind = static_cast<jpx_channel_kind>(in.number(2));
        channel.place = static_cast<int>(in.number(2));
    }
}

void read_palette_box(jpx_reader in, jpx_file& file) {
    if (!file.palette.empty())
        return;
    const uint32_t entries = in.number(2);
    file.palette_columns = static_cast<int>(in.number(1));
    if (entries == 0 || file.palette_columns == 0)
        throw jpx_trouble{"Bad palette"};
    for (int i = 0; i < file.palette_columns; ++i) {
        // The top bit isn't part of the depth: 0x07 and 0x87 both give 8. Entries are kept in 16
        // bits, hence the limit below.
        const uint32_t depth = (in.number(1) & 127) + 1;
        if (depth > 16)
            throw jpx_trouble{"Bad palette"};
        file.palette_depths.push_back(static_cast<uint8_t>(depth));
    }
    // Stored entry by entry with all columns together, so column c of entry e is at e * columns +
    // c. A depth of 8 takes one byte, one of 9 takes (9 + 7) / 8 = 2.
    for (uint32_t i = 0; i < entries; ++i)
        for (const uint8_t depth : file.palette_depths)
            file.palette.push_back(static_cast<uint16_t>(in.number((depth + 7U) / 8)));
}

void read_mapping_box(jpx_reader in, jpx_file& file) {
    if (!file.mappings.empty())
        return;
    constexpr size_t entry_bytes = 4;
    // There is no count in the box: its size tells it, and a rest of fewer than four bytes is
    // ignored.
    while (in.data.size() >= entry_bytes) {
        jpx_file::mapping& mapping = file.mappings.emplace_back();
        mapping.component = static_cast<int>(in.number(2));
        mapping.uses_palette = in.number(1) == 1;
        mapping.column = static_cast<int>(in.number(1));
    }
}

// Files with several images or layers have headers for each. What comes first counts.
void read_boxes(std::span<const uint8_t> rest, jpx_file& file, int depth = 0) {
    while (rest.size() >= 8 && file.codestream.empty()) {
        jpx_reader in{rest};
        uint64_t size = in.number(4);
        const uint32_t type = in.number(4);
        if (size == 1) { // A size of 64 bits follows.
            size = uint64_t{in.number(4)} << 32;
            size |= in.number(4);
        }
        const size_t head = rest.size() - in.data.size();
        // Zero means up to the end. A size beyond the end is cut, so a file that breaks off still
        // gives the codestream it has.
        if (size == 0 || size > rest.size())
            size = rest.size();
        // The size includes the head of 8 or 16 bytes. A smaller one, such as 5, would wrap round
        // in the subtraction below.
        if (size < head)
            throw jpx_trouble{"Bad box"};
        in.data = in.data.first(static_cast<size_t>(size) - head);
        rest = rest.subspan(static_cast<size_t>(size));
        switch (type) {
        case box_type("jp2h"): // the header of the file
        case box_type("jpch"): // of a codestream
        case box_type("jplh"): // of a layer
        case box_type("cgrp"): // a layer's colour specifications
            // Allows a colour group within a layer's header, but no further box of boxes within
            // that group, which bounds the recursion.
            if (depth == 2)
                throw jpx_trouble{"Bad box"};
            read_boxes(in.data, file, depth + 1);
            break;
        case box_type("jp2c"):
            file.codestream = in.data;
            break;
        case box_type("colr"):
            read_colour_box(in, file);
            break;
        case box_type("cdef"):
            read_channel_box(in, file);
            break;
        case box_type("pclr"):
            read_palette_box(in, file);
            break;
        case box_type("cmap"):
            read_mapping_box(in, file);
            break;
        default:
            break;
        }
    }
}

} // namespace

jpx_file::jpx_file(std::span<const uint8_t> data) {
    if (data.size() >= 2 && jpx_reader{data}.number(2) == jpx_soc)
        codestream = data;
    else
        read_boxes(data, *this);
    if (codestream.empty())
        throw jpx_trouble{"No codestream"};
}

int jpx_file::colours() const {
    if (colour_method == jpx_colour_method::enumerated) {
        switch (colour_space) {
        case jpx_white_zero_space:
        case jpx_black_zero_space:
        case jpx_gray_space:
            return 1;
        case jpx_cmyk_space:
        case jpx_ycck_space:
            return 4;
        // Spaces that aren't listed count as three, Lab and sYCC among them.
        default:
            return 3;
        }
    }
    constexpr size_t signature_at = 16; // in an ICC profile
    if (profile.size() < signature_at + 4)
        return 0;
    switch (jpx_reader{profile.subspan(signature_at)}.number(4)) {
    case box_type("GRAY"):
        return 1;
    case box_type("RGB "):
    case box_type("Lab "):
        return 3;
    case box_type("CMYK"):
        return 4;
    default:
        return 0;
    }
}

} // namespace rip

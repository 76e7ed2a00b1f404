// The main header and the tile-part headers of a codestream (ITU-T T.800 annex A).
#include "rip/images/filters/jpx.h"

#include "rip/images/filters/jpxreader.h"
#include "rip/images/filters/jpxtile.h"

#include <algorithm>
#include <utility>

namespace rip {
namespace {

// One marker segment with packed packet headers. Their numbers tell the order in which they are joined.
struct packed_part {
    // It comes from a single byte. Parts with equal numbers stay in the order of the file, because
    // the sort is stable.
    uint32_t number;
    // This is a view of the codestream's bytes, which are copied only when the parts are joined.
    std::span<const uint8_t> data;
};

// Images with more than 256 components, whose numbers take two bytes, are refused with their size.
size_t read_component_number(jpx_reader& in, const jpx_settings& settings) {
    const uint32_t number = in.number(1);
    // The lists in the settings have one entry for each component, so this check covers all the
    // indexing that callers do with the number.
    if (number >= settings.coding.size())
        throw jpx_trouble{"Bad component"};
    return number;
}

jpx_coding read_coding(jpx_reader& in, bool has_precincts) {
    jpx_coding coding;
    coding.levels = static_cast<int>(in.number(1));
    // Block sides are kept as powers of two, and the file stores them less 2: a 4 there means 6,
    // or 64 samples. The check below allows at most 1024 samples for a side and 4096 for a block.
    coding.block_width = static_cast<int>(in.number(1) & 15) + 2;
    coding.block_height = static_cast<int>(in.number(1) & 15) + 2;
    coding.style = static_cast<uint8_t>(in.number(1));
    coding.reversible = in.number(1) == 1;
    if (coding.levels > 32 || coding.block_width > 10 || coding.block_height > 10 ||
        coding.block_width + coding.block_height > 12)
        throw jpx_trouble{"Bad coding style"};
    // There is one byte for each resolution, which is one more than there are levels. The levels
    // have been checked before they bound this loop. Without such bytes, 0xff stands for the
    // largest precincts, 2^15 in both directions.
    for (int i = 0; i <= coding.levels; ++i)
        coding.precincts[i] = has_precincts ? static_cast<uint8_t>(in.number(1)) : 0xff;
    return coding;
}

jpx_quantisation read_quantisation(jpx_reader& in) {
    constexpr uint32_t exponents_only = 0, derived_from_first = 1;
    jpx_quantisation result;
    const uint32_t first_byte = in.number(1), style = first_byte & 31;
    // The upper three bits count the guard bits, and the lower five are the style: 0x42 means two
    // guard bits and style 2.
    result.guard_bits = static_cast<int>(first_byte >> 5);
    uint16_t(&steps)[97] = result.steps;
    // A step has its exponent in the upper five bits and its mantissa in the other 11. A lone
    // exponent byte already has the exponent in its upper five bits, so a shift puts it in place:
    // 0x48 becomes 0x4800, which is exponent 9 and mantissa 0.
    for (size_t i = 0; i < std::size(steps) && !in.data.empty(); ++i)
        steps[i] = static_cast<uint16_t>(style == exponents_only ? in.number(1) << 8 : in.number(2));
    // Only the first step counts here. The three bands of a level share an exponent, which falls
    // by one from level to level but not below 0: from 10, steps 1 to 3 get 10 and steps 4 to 6
    // get 9. The mantissa stays the same.
    if (style == derived_from_first)
        for (int i = 1; i < std::ssize(steps); ++i)
            steps[i] = static_cast<uint16_t>(std::max((steps[0] >> 11) - (i - 1) / 3, 0) << 11 | (steps[0] & 0x7ff));
    return result;
}

void read_progression_changes(jpx_reader& in, std::vector<jpx_packet_run>& runs) {
    constexpr size_t entry_bytes = 7;
    // Entries are added behind those of earlier segments, and a rest too short for an entry is
    // ignored.
    while (in.data.size() >= entry_bytes) {
        jpx_packet_run& run = runs.emplace_back();
        run.first_resolution = static_cast<int>(in.number(1));
        run.first_component = static_cast<int>(in.number(1));
        run.layers = static_cast<int>(in.number(2));
        run.end_resolution = static_cast<int>(in.number(1));
        run.end_component = static_cast<int>(in.number(1));
        // One byte can't hold 256, so 0 stands for it.
        if (run.end_component == 0)
            run.end_component = 256;
        run.order = static_cast<jpx_progression>(in.number(1));
    }
}

// A tile's defaults replace even what the main header says of single components.
void read_setting(uint32_t marker, jpx_reader in, jpx_settings& to, bool in_tile) {
    constexpr uint32_t has_precincts = 1;
    switch (marker) {
    case jpx_cod: {
        const uint32_t style = in.number(1);
        to.progression = static_cast<jpx_progression>(in.number(1));
        to.layers = static_cast<int>(in.number(2));
        to.mixes_colours = in.number(1) & 1;
        const jpx_coding coding = read_coding(in, style & has_precincts);
        // In the main header, a component with settings of its own keeps them, whichever of the
        // two segments comes first.
        for (size_t i = 0; i < to.coding.size(); ++i)
            if (in_tile || !to.own_coding[i])
                to.coding[i] = coding;
        break;
    }
    case jpx_coc: {
        const size_t i = read_component_number(in, to);
        const uint32_t style = in.number(1);
        to.coding[i] = read_coding(in, style & has_precincts);
        to.own_coding[i] = true;
        break;
    }
    case jpx_qcd: {
        const jpx_quantisation quantisation = read_quantisation(in);
        for (size_t i = 0; i < to.quantisation.size(); ++i)
            if (in_tile || !to.own_quantisation[i])
                to.quantisation[i] = quantisation;
        break;
    }
    case jpx_qcc: {
        const size_t i = read_component_number(in, to);
        to.quantisation[i] = read_quantisation(in);
        to.own_quantisation[i] = true;
        break;
    }
    case jpx_rgn: {
        const size_t i = read_component_number(in, to);
        if (in.number(1) == 0) // The standard knows no other style than the maximum shift.
            to.region_shifts[i] = static_cast<uint8_t>(in.number(1));
        break;
    }
    case jpx_poc:
        read_progression_changes(in, to.runs);
        break;
    // Other segments, such as comments, are ignored. The caller's reader has already passed them.
    default:
        break;
    }
}

// Packets are coded so that this marker can't appear in them.
size_t distance_to_tile_part(std::span<const uint8_t> data) {
    constexpr uint8_t start[] = {jpx_sot >> 8, jpx_sot & 0xff, 0, 10}; // with the length of the segment
    // When nothing is found, the search gives the end, and so the distance is the size of the
    // data.
    return static_cast<size_t>(std::ranges::search(data, start).begin() - data.begin());
}

// The length that the tile-part's header claims is right if another one, or the end, follows there.
size_t length_of_packets(std::span<const uint8_t> data, size_t claimed) {
    if (claimed + 2 <= data.size()) {
        const uint32_t next = jpx_reader{data.subspan(claimed)}.number(2);
        if (next == jpx_sot || next == jpx_eoc)
            return claimed;
    }
    // The claim was wrong, so the packets end at the next tile-part. Without one, they go as far
    // as the claim or the data allows.
    const size_t found = distance_to_tile_part(data);
    return found < data.size() ? found : std::min(claimed, data.size());
}

} // namespace

jpx_codestream::jpx_codestream(std::span<const uint8_t> data) {
    jpx_reader in{data};
    if (in.number(2) != jpx_soc)
        throw jpx_trouble{"Not a codestream"};
    // It is set from the start of a tile-part's header to the start of its packets, and null
    // elsewhere. It points into `tiles`, which must not be resized meanwhile.
    jpx_tile* current = nullptr;
    std::span<const uint8_t> part; // the current tile-part, from its first marker on
    // Packet headers may be packed apart from their packets: for all tile-parts in the main header, or for one in its
    // own.
    std::vector<packed_part> packed;
    std::vector<uint8_t> all_packed;
    // This is a view of all_packed. Each tile-part takes its share from the front, so they must be
    // handled in the order of the file.
    jpx_reader packed_left{};
    const auto join = [&packed](std::vector<uint8_t>& to) {
        std::stable_sort(packed.begin(), packed.end(),
                         [](const packed_part& a, const packed_part& b) { return a.number < b.number; });
        for (const packed_part& one : packed)
            to.insert(to.end(), one.data.begin(), one.data.end());
        packed.clear();
    };
    // Returns false at the end of the codestream.
    const auto read_segment = [&] {
        // The length of a tile-part counts from the first byte of its marker, so that place is
        // kept.
        const std::span<const uint8_t> start = in.data;
        const uint32_t code = in.number(2);
        if (code == jpx_eoc) {
            has_end = true;
            return false;
        }
        // No length follows this marker, so it is handled before one is read.
        if (code == jpx_sod) { // the packets of a tile
            if (!current)
                throw jpx_trouble{"Bad marker"};
            if (!packed.empty()) {
                join(current->packed_headers);
                current->has_packed_headers = true;
            }
            // The claimed length includes the header. If it is 1000 and 30 bytes have been read,
            // 970 are left for packets; if the header is longer than the claim, 0 are left instead
            // of a wrapped number.
            const size_t used = static_cast<size_t>(in.data.data() - part.data());
            const auto packets = in.take(length_of_packets(in.data, part.size() > used ? part.size() - used : 0));
            current->packets.insert(current->packets.end(), packets.begin(), packets.end());
            current = nullptr;
            return true;
        }
        const uint32_t length = in.number(2);
        // The length counts its own two bytes, so a smaller one would wrap in the subtraction
        // below.
        if (code < 0xff00 || length < 2)
            throw jpx_trouble{"Bad marker"};
        jpx_reader segment{in.data.first(std::min<size_t>(length - 2, in.data.size()))};
        // Behind a damaged marker stands no length, but something that may reach into the next tiles.
        if (current && distance_to_tile_part(segment.data) < segment.data.size())
            throw jpx_trouble{"Bad marker"};
        // The reader moves on only after the check above. When that throws, the search for the
        // next tile-part still starts before the one inside this segment.
        in.take(segment.data.size());
        if (code == jpx_siz) {
            read_size(segment.data);
        } else if (components.empty()) {
            throw jpx_trouble{"Missing image size"};
        } else if (code == jpx_sot) {
            const uint32_t number = segment.number(2), size = segment.number(4);
            if (number >= tiles.size())
                throw jpx_trouble{"Bad tile"};
            current = &tiles[number];
            // Only a tile's first part copies the main settings, so that later parts keep what the
            // tile has changed. The runs are cleared because begin_tile takes any runs here for
            // the tile's own, and otherwise uses those of the main header.
            if (!current->seen) {
                current->settings = main;
                current->settings.runs.clear();
            }
            current->seen = true;
            current->cut_off |= size > start.size();
            // Parts from the main header are complete when a tile-part begins, so they are joined
            // now.
            if (!packed.empty()) {
                join(all_packed);
                packed_left.data = all_packed;
            }
            // The headers for each tile-part stand behind their length in four bytes.
            if (!all_packed.empty()) {
                const auto headers = packed_left.take(packed_left.number(4));
                current->packed_headers.insert(current->packed_headers.end(), headers.begin(), headers.end());
                current->has_packed_headers = true;
            }
            // A size of 0 means that the tile-part goes on to the end of the data.
            part = size ? start.first(std::min<size_t>(size, start.size())) : start;
        } else if (code == (current ? jpx_ppt : jpx_ppm)) {
            const uint32_t number = segment.number(1);
            packed.push_back({number, segment.data});
        } else {
            read_setting(code, segment, current ? current->settings : main, current != nullptr);
        }
        return true;
    };
    while (in.data.size() >= 2)
        try {
            if (!read_segment())
                break;
        } catch (const jpx_trouble&) {
            // Damage behind the main header costs only the tiles that it lies in.
            if (std::ranges::none_of(tiles, &jpx_tile::seen))
                throw;
            // Reading goes on outside of any tile, without the packed headers collected so far, at
            // the next tile-part. If there is none, the reader is empty and the loop ends.
            const bool is_in_tile = std::exchange(current, nullptr) != nullptr;
            packed.clear();
            in.take(distance_to_tile_part(in.data));
            is_damaged |= is_in_tile || !in.data.empty(); // What follows the last tile doesn't matter.
        }
    if (components.empty())
        throw jpx_trouble{"Missing image size"};
    check_memory(data.size());
}

// The code-blocks of a tile are laid out together, so a short file could take all memory for what it only claims to
// hold.
void jpx_codestream::check_memory(size_t bytes) const {
    constexpr int64_t always_affordable = int64_t{1} << 28;
    // Even a blank tile needs a byte for each of its lowest code-blocks, which cover this many samples or fewer.
    constexpr int64_t most_in_byte = 1 << 20;
    // A tile may claim to be larger than the image, but its part inside the image never is.
    const int64_t width = std::min(tile_width, area.width()), height = std::min(tile_height, area.height());
    int64_t all = 0;
    for (const jpx_component& c : components)
        all += jpx_divide_up(width, c.dx) * int64_t{jpx_divide_up(height, c.dy)};
    // The second limit passes the first when the file has more than 256 bytes, as 256 * 2^20 is
    // 2^28.
    if (all > std::max(always_affordable, static_cast<int64_t>(bytes) * most_in_byte))
        throw jpx_trouble{"Image is too large"};
}

void jpx_codestream::read_size(std::span<const uint8_t> segment) {
    jpx_reader in{segment};
    in.number(2);
    const auto coordinate = [&in] {
        const uint32_t value = in.number(4);
        // Coordinates are kept as signed 32-bit numbers, so larger ones are refused.
        if (value > INT32_MAX)
            throw jpx_trouble{"Bad image size"};
        return static_cast<int32_t>(value);
    };
    area.x1 = coordinate();
    area.y1 = coordinate();
    area.x0 = coordinate();
    area.y0 = coordinate();
    tile_width = coordinate();
    tile_height = coordinate();
    tile_x = coordinate();
    tile_y = coordinate();
    const uint32_t count = in.number(2);
    // A second size segment is refused here too, before it could resize the lists that are in use.
    if (area.empty() || tile_width == 0 || tile_height == 0 || tile_x > area.x0 || tile_y > area.y0 || count < 1 ||
        count > 64 || !components.empty())
        throw jpx_trouble{"Bad image size"};
    for (uint32_t i = 0; i < count; ++i) {
        // The top bit tells whether samples are signed and is dropped. The others hold the
        // precision less 1, so 7 means 8 bits.
        const uint32_t depth = in.number(1);
        jpx_component c{static_cast<int>(depth & 127) + 1, static_cast<int>(in.number(1)), 0};
        c.dy = static_cast<int>(in.number(1));
        if (c.dx == 0 || c.dy == 0 || c.precision > 31)
            throw jpx_trouble{"Bad image size"};
        components.push_back(c);
    }
    tiles_across = jpx_divide_up(int64_t{area.x1} - tile_x, tile_width);
    tiles_down = jpx_divide_up(int64_t{area.y1} - tile_y, tile_height);
    // Tile-parts name their tile in two bytes, which sets a limit to the number of tiles.
    if (int64_t{tiles_across} * tiles_down > 65535)
        throw jpx_trouble{"Too many tiles"};
    tiles.resize(static_cast<size_t>(tiles_across) * static_cast<size_t>(tiles_down));
    main.coding.resize(count);
    main.quantisation.resize(count);
    main.own_coding.resize(count);
    main.own_quantisation.resize(count);
    main.region_shifts.resize(count);
}

jpx_rect jpx_codestream::tile_area(int number) const {
    // Tiles are numbered row by row, and those at the edges are cut to the image. If tiles are 256
    // wide from 0 and the image goes from 100 to 600, the first covers 100 to 256 and the third
    // 512 to 600. The products need 64 bits.
    const int64_t x = tile_x + int64_t{number % tiles_across} * tile_width;
    const int64_t y = tile_y + int64_t{number / tiles_across} * tile_height;
    return {static_cast<int32_t>(std::max<int64_t>(x, area.x0)), static_cast<int32_t>(std::max<int64_t>(y, area.y0)),
            static_cast<int32_t>(std::min<int64_t>(x + tile_width, area.x1)),
            static_cast<int32_t>(std::min<int64_t>(y + tile_height, area.y1))};
}

jpx_tile_decoder jpx_codestream::begin_tile(int number) const {
    const jpx_tile& tile = tiles[static_cast<size_t>(number)];
    jpx_tile_layout layout = jpx_lay_out_tile(tile, tile_area(number), components);
    // A tile without any tile-part has no packets to read. It still gets its layout, but its
    // decoder is told that it isn't whole.
    const bool is_whole =
        tile.seen &&
        jpx_read_packets(tile, tile.settings.runs.empty() ? main.runs : tile.settings.runs, has_end, layout);
    return {tile, std::move(layout), components, !is_whole};
}

} // namespace rip

// The packets of a tile: their headers, and the orders in which they come (ITU-T T.800 annexes B.9 to B.12).
#include "rip/images/filters/jpxtile.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <tuple>

namespace rip {

// The bits of a packet header. The byte after an 0xff holds only seven, so that no marker can appear.
class jpx_packet_bits {
public:
    explicit jpx_packet_bits(std::span<const uint8_t> data) : data(data) {}
    uint32_t read(int count) {
        uint32_t value = 0;
        for (; count > 0; --count) {
            if (left == 0) {
                left = last == 0xff ? 7 : 8;
                next_byte();
            }
            value = value << 1 | (last >> --left & 1u);
        }
        return value;
    }
    std::span<const uint8_t> finish() {
        if (last == 0xff)
            next_byte();
        return data;
    }

private:
    void next_byte() {
        if (data.empty())
            throw jpx_trouble{"Data end too early"};
        last = data[0];
        data = data.subspan(1);
    }
    std::span<const uint8_t> data;
    uint8_t last = 0;
    int left = 0;
};

jpx_tag_tree::jpx_tag_tree(int width, int height) {
    for (;;) {
        levels.push_back({width, nodes.size()});
        nodes.resize(nodes.size() + static_cast<size_t>(width) * static_cast<size_t>(height));
        if (width <= 1 && height <= 1)
            break;
        width = (width + 1) / 2;
        height = (height + 1) / 2;
    }
}

bool jpx_tag_tree::is_below(jpx_packet_bits& in, int x, int y, int limit) {
    int least = 0;
    for (size_t i = levels.size(); i-- > 0;) {
        node& at = nodes[levels[i].first_node + static_cast<size_t>((y >> i) * levels[i].width + (x >> i))];
        at.least = std::max(at.least, least);
        while (!at.known && at.least < limit) {
            if (in.read(1))
                at.known = true;
            else
                ++at.least;
        }
        least = at.least;
        if (!at.known)
            return false;
    }
    return least < limit;
}

namespace {

// ----- packet headers

// The bytes that a packet's body holds for one codeword segment of one code-block.
struct packet_piece {
    jpx_block* block;
    size_t segment, length;
};

int read_pass_count(jpx_packet_bits& in) {
    if (!in.read(1))
        return 1;
    if (!in.read(1))
        return 2;
    if (const uint32_t more = in.read(2); more < 3)
        return 3 + static_cast<int>(more);
    if (const uint32_t more = in.read(5); more < 31)
        return 6 + static_cast<int>(more);
    return 37 + static_cast<int>(in.read(7));
}

// With the bypass, ten arithmetically coded passes are followed by two raw ones and a coded one, again and again.
int passes_of_next_segment(const jpx_block& block, uint8_t style) {
    if (style & jpx_terminate_each_pass)
        return 1;
    if (!(style & jpx_bypass))
        return 1 << 20;
    if (block.segments.empty())
        return 10;
    return block.segments.back().most == 2 ? 1 : 2;
}

void read_lengths(jpx_packet_bits& in, jpx_block& block, uint8_t style, std::vector<packet_piece>& pieces) {
    int passes = read_pass_count(in);
    while (in.read(1))
        if (++block.length_bits > 32)
            throw jpx_trouble{"Bad packet"};
    while (passes > 0) {
        if (block.segments.empty() || block.segments.back().passes == block.segments.back().most)
            block.segments.push_back({0, passes_of_next_segment(block, style), {}});
        jpx_block::segment& segment = block.segments.back();
        const int now = std::min(passes, segment.most - segment.passes);
        const int bits = block.length_bits + static_cast<int>(std::bit_width(static_cast<unsigned>(now))) - 1;
        pieces.push_back({&block, block.segments.size() - 1, in.read(std::min(bits, 32))});
        segment.passes += now;
        passes -= now;
    }
}

void read_band_header(jpx_packet_bits& in, jpx_precinct_band& part, int layer, uint8_t style,
                      std::vector<packet_piece>& pieces) {
    for (int i = 0; i < std::ssize(part.blocks); ++i) {
        jpx_block& block = part.blocks[static_cast<size_t>(i)];
        const int x = i % part.across, y = i / part.across;
        const bool is_in_packet = block.included ? in.read(1) != 0 : part.first_layers.is_below(in, x, y, layer + 1);
        if (!is_in_packet)
            continue;
        if (!block.included) {
            block.included = true;
            int empty = 0;
            while (!part.empty_planes.is_below(in, x, y, empty + 1))
                if (++empty > 80)
                    throw jpx_trouble{"Bad packet"};
            block.bit_planes = part.band.bit_planes - empty;
        }
        read_lengths(in, block, style, pieces);
    }
}

// ----- the order of packets

void sort_precincts(std::vector<jpx_precinct*>& precincts, jpx_progression order) {
    const auto by = [&precincts](auto key) {
        std::stable_sort(precincts.begin(), precincts.end(),
                         [&key](const jpx_precinct* a, const jpx_precinct* b) { return key(*a) < key(*b); });
    };
    switch (order) {
    case jpx_progression::layer_resolution_component:
    case jpx_progression::resolution_layer_component:
        return by([](const jpx_precinct& p) { return std::tie(p.resolution, p.component, p.number); });
    case jpx_progression::resolution_position_component:
        return by([](const jpx_precinct& p) { return std::tie(p.resolution, p.y, p.x, p.component, p.number); });
    case jpx_progression::position_component_resolution:
        return by([](const jpx_precinct& p) { return std::tie(p.y, p.x, p.component, p.resolution, p.number); });
    case jpx_progression::component_position_resolution:
        return by([](const jpx_precinct& p) { return std::tie(p.component, p.y, p.x, p.resolution, p.number); });
    }
    throw jpx_trouble{"Unsupported order of packets"};
}

// True when the two precincts take turns layer by layer; otherwise all layers of the first precede the second.
bool share_layers(const jpx_precinct& a, const jpx_precinct& b, jpx_progression order) {
    if (order == jpx_progression::layer_resolution_component)
        return true;
    return order == jpx_progression::resolution_layer_component ? a.resolution == b.resolution : &a == &b;
}

void skip_marker(std::span<const uint8_t>& data, jpx_marker marker, size_t length) {
    if (data.size() >= length && (data[0] << 8 | data[1]) == marker)
        data = data.subspan(length);
}

class packet_reader {
public:
    explicit packet_reader(const jpx_tile& tile)
        : settings(tile.settings), bodies(tile.packets), packed_headers(tile.packed_headers),
          headers(tile.has_packed_headers ? packed_headers : bodies) {}

    // Reads those layers of the run's precincts that no earlier run has brought. Encoders may leave out the last
    // packets of a tile, so the data may end between any two.
    void read_run(const jpx_packet_run& run, std::vector<jpx_precinct>& all) {
        std::vector<jpx_precinct*> chosen;
        for (jpx_precinct& p : all)
            if (p.resolution >= run.first_resolution && p.resolution < run.end_resolution &&
                p.component >= run.first_component && p.component < run.end_component)
                chosen.push_back(&p);
        sort_precincts(chosen, run.order);
        const int layers = std::min(run.layers, settings.layers);
        for (auto first = chosen.begin(); first != chosen.end() && !headers.empty();) {
            const auto last = std::find_if(
                first, chosen.end(), [&](const jpx_precinct* p) { return !share_layers(**first, *p, run.order); });
            for (int layer = 0; layer < layers && !headers.empty(); ++layer)
                for (auto p = first; p != last && !headers.empty(); ++p)
                    if ((*p)->layers_read == layer)
                        read_packet(**p);
            first = last;
        }
    }

    // What no packet has used.
    std::span<const uint8_t> unread() const { return bodies; }

private:
    void read_packet(jpx_precinct& precinct) {
        const int layer = precinct.layers_read++;
        skip_marker(bodies, jpx_sop, 6);
        jpx_packet_bits in(headers);
        pieces.clear();
        if (in.read(1)) // A packet may be empty.
            for (jpx_precinct_band& part : precinct.bands)
                read_band_header(in, part, layer, settings.coding[static_cast<size_t>(precinct.component)].style,
                                 pieces);
        headers = in.finish();
        skip_marker(headers, jpx_eph, 2);

        for (const packet_piece& piece : pieces) {
            std::vector<uint8_t>& to = piece.block->segments[piece.segment].data;
            const auto from = bodies.first(std::min(piece.length, bodies.size()));
            to.insert(to.end(), from.begin(), from.end());
            bodies = bodies.subspan(from.size());
            if (from.size() < piece.length)
                throw jpx_trouble{"Data end too early"};
        }
    }

    const jpx_settings& settings;
    std::span<const uint8_t> bodies, packed_headers; // what is still unread
    std::span<const uint8_t>& headers;               // one of the two
    std::vector<packet_piece> pieces;
};

} // namespace

// The packets of a sound tile fill it, unless somebody has filled up the rest. Damaged headers lose their step. Where
// an image is cut off and filled up, its end is missing: the filler then makes empty packets at first.
static bool is_filled(std::span<const uint8_t> unread, bool has_end) {
    constexpr uint8_t end[] = {jpx_eoc >> 8, jpx_eoc & 0xff};
    const auto found = std::ranges::search(unread, end); // if the tile-part doesn't tell its length
    const std::span<const uint8_t> rest(unread.begin(), found.begin());
    const bool is_filler = std::ranges::adjacent_find(rest, std::not_equal_to{}) == rest.end();
    constexpr size_t line_break = 2;
    return rest.size() <= line_break || (is_filler && (has_end || !found.empty()));
}

bool jpx_read_packets(const jpx_tile& tile, std::span<const jpx_packet_run> runs, bool has_end,
                      jpx_tile_layout& layout) {
    const jpx_packet_run everything{.first_resolution = 0,
                                    .first_component = 0,
                                    .layers = tile.settings.layers,
                                    .end_resolution = jpx_most_resolutions,
                                    .end_component = static_cast<int>(layout.areas.size()),
                                    .order = tile.settings.progression};
    packet_reader reader(tile);
    try {
        for (const jpx_packet_run& run : runs.empty() ? std::span(&everything, 1) : runs)
            reader.read_run(run, layout.precincts);
        if (!is_filled(reader.unread(), has_end))
            return false;
        // The file may end between two packets, too.
        return !tile.cut_off || std::ranges::all_of(layout.precincts, [&tile](const jpx_precinct& p) {
            return p.layers_read >= tile.settings.layers;
        });
    } catch (const jpx_trouble&) {
        return false;
    }
}

} // namespace rip

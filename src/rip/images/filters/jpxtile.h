// The three steps that decode a JPEG 2000 tile.
//
// The wavelet transform splits each component of a tile into resolutions. The lowest one is a single band (LL); every
// further one adds three bands of detail (HL, LH, HH). Each band is cut into code-blocks, which are coded on their own,
// and the code-blocks that cover the same part of a resolution form a precinct. A packet brings one quality layer of
// one precinct. So the layout is computed first, the packets are then dealt out to its code-blocks, and last the blocks
// are decoded and the transform is undone.
#pragma once

#include "rip/images/filters/jpx.h"

#include <algorithm>
#include <unordered_map>

namespace rip {

// A quadtree over the code-blocks of a precinct's band, in which each node holds the least value beneath it. Packet
// headers reveal the values bit by bit, so each node keeps the lower bound that is known so far.
class jpx_tag_tree {
public:
    jpx_tag_tree() = default;
    jpx_tag_tree(int width, int height);

    // Reads as many bits as it takes to tell whether the value of a leaf is below the limit.
    bool is_below(class jpx_packet_bits& in, int x, int y, int limit);

private:
    struct node {
        int least = 0;
        bool known = false;
    };
    struct level {
        int width;
        size_t first_node;
    };
    std::vector<node> nodes;
    std::vector<level> levels; // The leaves come first.
};

struct jpx_band {
    jpx_band_kind kind;
    jpx_rect area;
    int bit_planes; // A coefficient has at most this many bit planes.
    float step;     // This is the quantisation step.
    // In a component's array of coefficients, the bands of a resolution lie to the right of and below the resolution
    // beneath it. This is the band's top left corner there.
    int left, top;
};

// The code-blocks that one band has in one precinct, row by row.
struct jpx_precinct_band {
    jpx_band band;
    int across = 0;
    std::vector<jpx_block> blocks;
    jpx_tag_tree first_layers, empty_planes;
};

struct jpx_precinct {
    int component, resolution, number;
    int64_t x, y; // Its corner in the image decides the order of packets.
    int layers_read = 0;
    std::vector<jpx_precinct_band> bands; // Bands without a code-block here are left out.
};

struct jpx_tile_layout {
    std::vector<jpx_rect> areas;         // Each component has an area, in its own samples.
    std::vector<jpx_precinct> precincts; // They are ordered by component and resolution.
    int64_t block_count = 0;
};

// A tile that the codestream lacks gets its areas, but no precincts.
jpx_tile_layout jpx_lay_out_tile(const jpx_tile& tile, const jpx_rect& area, std::span<const jpx_component> components);

// Gives the code-blocks their data. Without `runs`, all packets come in the tile's own progression. Returns false when
// a packet is damaged or cut off; the blocks keep what came before it. `has_end` tells whether the codestream's last
// marker is there.
bool jpx_read_packets(const jpx_tile& tile, std::span<const jpx_packet_run> runs, bool has_end,
                      jpx_tile_layout& layout);

// Tells by the ends of their data whether some code-blocks of an image are damaged.
class jpx_block_ends {
public:
    // Takes what jpx_decode_block returns.
    void add(int64_t misfit) {
        worst = std::max(worst, misfit);
        usual += misfit <= 2;
        odd += misfit > 8;
    }
    void add(const jpx_block_ends& others) {
        worst = std::max(worst, others.worst);
        usual += others.usual;
        odd += others.odd;
    }
    // One encoder has made all blocks, and might have a habit of its own. So a small misfit counts only where nearly
    // all others have none.
    bool show_damage() const { return worst > 32 || (odd > 0 && usual >= 16 * odd); }

private:
    int64_t worst = 0, usual = 0, odd = 0;
};

// Turns the code-blocks of a tile into samples, from top to bottom and as many rows at a time as the caller has memory
// for.
class jpx_tile_decoder {
public:
    // The tile and the components have to outlive the decoder.
    jpx_tile_decoder(const jpx_tile& tile, jpx_tile_layout layout, std::span<const jpx_component> components,
                     bool is_damaged);

    const jpx_rect& area(size_t component) const { return layout.areas[component]; }
    // Even a blank tile has headers for its packets.
    bool is_missing() const { return tile.packets.empty() && tile.packed_headers.empty(); }
    // Decodes these rows of each component. The next call may not go back before their end. Components without rows are
    // left out; but when the first three hold a colour, they need the same rows.
    std::vector<jpx_samples> decode(std::span<const jpx_rows> rows);

    bool is_damaged;     // The samples show only what could be read.
    jpx_block_ends ends; // of the blocks that have been decoded

private:
    template<class T> class row_builder;

    const jpx_tile& tile;
    jpx_tile_layout layout;
    std::span<const jpx_component> components;
    // These are the coefficients of code-blocks that the next rows need, too.
    std::unordered_map<const jpx_block*, std::vector<int32_t>> kept;
};

} // namespace rip

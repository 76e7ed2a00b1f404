// JPEG 2000 images (ITU-T T.800) in memory. jpx.cpp reads boxes, headers and packets; jpxblocks.cpp makes samples.
#pragma once

#include "rip/images/filters/mqdecoder.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace rip {

// Thrown for data that make no sense.
struct jpx_trouble {
    const char* message;
};

struct jpx_rect {
    int32_t x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    int32_t width() const { return x1 > x0 ? x1 - x0 : 0; }
    int32_t height() const { return y1 > y0 ? y1 - y0 : 0; }
    bool empty() const { return x1 <= x0 || y1 <= y0; }
};

// How a component is coded: main header, or the tile's own.
struct jpx_coding {
    int levels = 0, block_width = 6, block_height = 6; // blocks: as powers of two
    uint8_t style = 0;
    bool reversible = false;
    uint8_t precincts[33] = {}; // of each resolution, two powers of two
};
struct jpx_quantisation {
    int style = 0, guard_bits = 0;
    uint16_t steps[97] = {};
};

struct jpx_component {
    int precision = 8;
    bool is_signed = false;
    int dx = 1, dy = 1; // pixels for each sample
};

// Samples of a part of one component, within its range and without sign.
struct jpx_samples {
    jpx_rect area;
    std::vector<int32_t> values;
};

class jpx_codestream {
public:
    // Headers, and where each tile's packets lie. The data must stay.
    explicit jpx_codestream(std::span<const uint8_t> data);

    jpx_rect area;
    std::vector<jpx_component> components;
    int32_t tile_width = 0, tile_height = 0, tiles_across = 0, tiles_down = 0;

    jpx_rect tile_area(int tile) const;
    std::vector<jpx_samples> decode_tile(int tile) const;

private:
    // Packets of some resolutions and components, in one order.
    struct packet_run {
        int first_resolution, first_component, layers, end_resolution, end_component, order;
    };
    struct header {
        int progression = 0, layers = 1;
        std::vector<packet_run> runs; // empty: one with everything
        bool mixes_colours = false, has_sop = false, has_eph = false;
        std::vector<jpx_coding> coding;
        std::vector<jpx_quantisation> quantisation;
        std::vector<bool> own_coding, own_quantisation; // which components don't follow the others
        std::vector<uint8_t> region_shifts;             // bits by which a component's region of interest stands out
    };
    struct tile {
        bool seen = false;
        header settings;
        std::vector<uint8_t> packets;
        bool has_packed_headers = false; // the packets' headers lie here, together
        std::vector<uint8_t> packed_headers;
    };
    struct packed_part {
        uint32_t number;
        std::span<const uint8_t> data;
    };
    void read_size(std::span<const uint8_t> segment);
    void read_setting(int code, std::span<const uint8_t> segment, header& to);

    int32_t tile_x = 0, tile_y = 0;
    header main;
    std::vector<tile> tiles;
};

// A block of coefficients, as its packets bring it.
struct jpx_block {
    jpx_rect area; // in its band
    int bit_planes = 0;
    int length_bits = 3, passes = 0;
    bool included = false;
    struct segment {
        int passes = 0, most = 0;
        std::vector<uint8_t> data;
    };
    std::vector<segment> segments;
};
// Twice the coefficients, half a step added where bits are missing. band: 0 LL, 1 HL, 2 LH, 3 HH.
void jpx_decode_block(const jpx_block& block, int band, uint8_t style, std::vector<int32_t>& values);

// One level of synthesis, in place: the low quarter on top left. area: of the result.
void jpx_synthesize(int32_t* samples, size_t stride, const jpx_rect& area);
void jpx_synthesize(float* samples, size_t stride, const jpx_rect& area);

// What the boxes around a codestream say.
struct jpx_file {
    std::span<const uint8_t> codestream;
    int colour_method = 0; // 0: none; 1: enumerated; 2, 3: a profile
    uint32_t colour_space = 0;
    std::span<const uint8_t> profile;
    struct channel {
        int number, kind, place;
    };
    std::vector<channel> channels;
    int palette_columns = 0;
    std::vector<uint16_t> palette; // entry after entry
    std::vector<uint8_t> palette_depths;

    explicit jpx_file(std::span<const uint8_t> data);
};

} // namespace rip

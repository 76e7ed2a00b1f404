// Decodes JPEG 2000 images (ITU-T T.800) that lie in memory. jpxboxes.cpp reads the file's boxes and jpx.cpp the
// headers of its codestream; jpxtile.h tells how a tile is decoded, and jpxblocks.cpp has the entropy decoder and the
// wavelets.
#pragma once

#include "rip/images/filters/mqdecoder.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace rip {

// This is thrown for data that make no sense.
struct jpx_trouble {
    const char* message;
};

enum jpx_marker : uint16_t {
    jpx_soc = 0xff4f, // start of the codestream
    jpx_siz = 0xff51, // image and tile size
    jpx_cod = 0xff52, // default coding style
    jpx_coc = 0xff53, // coding style of a component
    jpx_qcd = 0xff5c, // default quantisation
    jpx_qcc = 0xff5d, // quantisation of a component
    jpx_rgn = 0xff5e, // region of interest
    jpx_poc = 0xff5f, // progression order change
    jpx_ppm = 0xff60, // packed packet headers in the main header
    jpx_ppt = 0xff61, // packed packet headers in a tile-part header
    jpx_sot = 0xff90, // start of a tile-part
    jpx_sop = 0xff91, // start of a packet
    jpx_eph = 0xff92, // end of a packet header
    jpx_sod = 0xff93, // start of a tile-part's packets
    jpx_eoc = 0xffd9, // end of the codestream
};

// The right and bottom edges, x1 and y1, are not part of the rectangle.
struct jpx_rect {
    int32_t x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    int32_t width() const { return x1 > x0 ? x1 - x0 : 0; }
    int32_t height() const { return y1 > y0 ? y1 - y0 : 0; }
    bool empty() const { return x1 <= x0 || y1 <= y0; }
};

struct jpx_rows { // The last row is the one before `end`.
    int32_t first = 0, end = 0;
    int32_t count() const { return end > first ? end - first : 0; }
    bool empty() const { return end <= first; }
};

// ----- what the headers say

inline constexpr int jpx_most_resolutions = 33;

// These are the bits of jpx_coding::style.
enum jpx_block_style : uint8_t {
    jpx_bypass = 0x1, // Most passes of the lower bit-planes are raw bits.
    jpx_reset_contexts = 0x2,
    jpx_terminate_each_pass = 0x4,
    jpx_vertically_causal = 0x8,
    jpx_segmentation_symbols = 0x20,
};

struct jpx_coding {
    int levels = 0;                        // The wavelet transform has this many levels.
    int block_width = 6, block_height = 6; // The sizes of a block are given as powers of two.
    uint8_t style = 0;
    bool reversible = false; // True means the 5/3 wavelet, false the 9/7 one.
    // Each resolution has its precincts' width in the lower nibble and their height in the upper, as powers of two.
    uint8_t precincts[jpx_most_resolutions] = {};
};

struct jpx_quantisation {
    int guard_bits = 0;
    uint16_t steps[97] = {}; // Each band's step has 5 bits of exponent above 11 bits of mantissa.
};

// The loops that order the packets are named from the outermost one inwards.
enum class jpx_progression : uint8_t {
    layer_resolution_component,
    resolution_layer_component,
    resolution_position_component,
    position_component_resolution,
    component_position_resolution,
};

// The packets of a range of resolutions and components, which come in one order. The ends are not part of the ranges.
struct jpx_packet_run {
    int first_resolution, first_component, layers, end_resolution, end_component;
    jpx_progression order;
};

// The main header gives these settings for all tiles, and a tile's own headers may change them.
struct jpx_settings {
    jpx_progression progression = jpx_progression::layer_resolution_component;
    int layers = 1;
    std::vector<jpx_packet_run> runs; // They replace `progression` unless there are none.
    bool mixes_colours = false;       // The first three components have been through a colour transform.

    // Each of these has one entry for each component.
    std::vector<jpx_coding> coding;
    std::vector<jpx_quantisation> quantisation;
    std::vector<bool> own_coding, own_quantisation; // The component doesn't follow the default.
    std::vector<uint8_t> region_shifts;             // The region of interest stands out by this many bits.
};

struct jpx_component {
    int precision = 8;
    int dx = 1, dy = 1; // A sample covers this many pixels.
};

// All tile-parts of one tile, joined.
struct jpx_tile {
    bool seen = false;    // False means that the codestream has no part of this tile.
    bool cut_off = false; // True means that the codestream ends within a part of this tile.
    jpx_settings settings;
    std::vector<uint8_t> packets;
    bool has_packed_headers = false; // The packets' headers lie in `packed_headers`, not in front of their bodies.
    std::vector<uint8_t> packed_headers;
};

// ----- images

// The samples of one component of a tile, row by row. They run from 0 up, also where the component is signed.
struct jpx_samples {
    jpx_rect area;
    std::vector<int32_t> values;
};

class jpx_codestream {
public:
    // Reads all headers and gathers the packets of each tile.
    explicit jpx_codestream(std::span<const uint8_t> data);

    jpx_rect area;
    std::vector<jpx_component> components;
    int32_t tile_width = 0, tile_height = 0, tiles_across = 0, tiles_down = 0;
    bool is_damaged = false; // Something between the tiles makes no sense.

    // Tiles are numbered row by row.
    jpx_rect tile_area(int number) const;
    // Lays the tile out and reads its packets. The decoder refers to this codestream.
    class jpx_tile_decoder begin_tile(int number) const;

private:
    void read_size(std::span<const uint8_t> segment);
    void check_memory(size_t bytes) const;

    int32_t tile_x = 0, tile_y = 0; // The grid of tiles begins here.
    jpx_settings main;
    std::vector<jpx_tile> tiles;
    bool has_end = false; // Some encoders leave out the last marker.
};

enum class jpx_colour_method : uint8_t { none, enumerated, restricted_profile, any_profile };
enum class jpx_channel_kind : uint16_t { colour, opacity, premultiplied_opacity };
// These are enumerated colour spaces. Black and white is counted up from either of the two.
inline constexpr uint32_t jpx_white_zero_space = 0, jpx_cmyk_space = 12, jpx_ycck_space = 13, jpx_lab_space = 14,
                          jpx_black_zero_space = 15, jpx_srgb_space = 16, jpx_gray_space = 17, jpx_sycc_space = 18;

// What the boxes around a codestream say. A bare codestream is taken too. The spans point into the given data.
struct jpx_file {
    explicit jpx_file(std::span<const uint8_t> data);

    std::span<const uint8_t> codestream;
    jpx_colour_method colour_method = jpx_colour_method::none;
    uint32_t colour_space = 0; // This is the number of an enumerated space.
    std::span<const uint8_t> profile;
    struct channel {
        int number; // The channel's component has this number.
        jpx_channel_kind kind;
        int place; // This is the channel's place among the colour space's components, counted from 1.
    };
    std::vector<channel> channels;
    int palette_columns = 0;       // Without a palette this is 0.
    std::vector<uint16_t> palette; // The columns of one entry lie side by side.
    std::vector<uint8_t> palette_depths;
    struct mapping { // One for each channel: the samples of a component, or what a column of the palette has for them.
        int component;
        bool uses_palette;
        int column;
    };
    std::vector<mapping> mappings; // Without them, each column is a channel of the first component.

    // The number of components of the file's colour space, or 0 when it doesn't say.
    int colours() const;
};

// ----- code-blocks and wavelets

// The first letter tells whether the band has the low or the high frequencies across, the second one downwards.
enum jpx_band_kind : uint8_t { jpx_ll, jpx_hl, jpx_lh, jpx_hh };

// A code-block, as far as its packets have brought it.
struct jpx_block {
    jpx_rect area; // The area is measured in the block's band.
    int bit_planes = 0;
    int length_bits = 3;
    bool included = false; // Some packet has had data for it.
    // The entropy coder starts anew with each codeword segment, which holds up to `most` coding passes.
    struct segment {
        int passes = 0, most = 0;
        std::vector<uint8_t> data;
    };
    std::vector<segment> segments;
};
// Gives the coefficients doubled, so that half a step can be added to those whose lowest bits are missing. Returns by
// how many bytes the block's data miss the end of its passes, which is next to nothing unless they are damaged.
int64_t jpx_decode_block(const jpx_block& block, jpx_band_kind band, uint8_t style, std::vector<int32_t>& values);

// Undoes one level of the wavelet transform in place. The low band lies at the top left; `area` is that of the result.
void jpx_synthesize(int32_t* samples, size_t stride, const jpx_rect& area);
void jpx_synthesize(float* samples, size_t stride, const jpx_rect& area);

} // namespace rip

// Band writers: each paints into the pixels of one band (or whole page) of one plane, in one raster format.
//
// Device y grows upward and the top row comes first in memory: row y starts (y1 - 1 - y) * stride bytes in. Pixels are
// packed least significant bit first; rows are written as 64-bit words, so a stride is a multiple of 8.
#pragma once

#include "rip/graphics/glyph.h"
#include "rip/graphics/image.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/region.h"
#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace rip {

// A hairline is one pixel wide. Its ends are given in pixels with 12 fraction bits.
struct hairline {
    int64_t x0, y0, x1, y1;
};

// This is one row of an image mask, which is painted in the current colour.
struct mask_row {
    image_row_place place;
    int32_t count;       // samples
    const uint8_t* bits; // most significant first, 1 paints
};

struct band_writer;

// Each raster format has such a table. Every format paints regions, hairlines, glyphs, image rows and mask rows; the
// other operations may be null.
struct bw_ops {
    rip_status (*fill_region)(rip_context*, band_writer*, region* clip, region* shape);
    rip_status (*draw_hairlines)(rip_context*, band_writer*, region* clip, std::span<const hairline>, region* bounds);
    rip_status (*fill_glyphs)(rip_context*, band_writer*, region* clip, glyph_run, region* bounds);
    rip_status (*begin_image)(rip_context*, band_writer*, image_record*, region* clip);
    // The row lies along the axes.
    rip_status (*image_row)(rip_context*, band_writer*, region* clip, const image_row_place&, const uint8_t* samples,
                            int32_t count);
    // Where this is null, the caller keeps the high bytes and calls image_row.
    rip_status (*image_row16)(rip_context*, band_writer*, region* clip, const image_row_place&, const uint16_t* samples,
                              int32_t count);
    rip_status (*imagemask_row)(rip_context*, band_writer*, region* clip, const mask_row&);
    void (*release)(rip_context*, band_writer*); // frees the caches
    void (*close)(rip_context*, band_writer*);   // frees the caches and the private state
};

struct band_writer {
    const bw_ops* ops;
    uint32_t format;      // bw_format
    ps_value colorant;    // "Gray", "All", or the plane's name
    int8_t comp_index[4]; // per channel: place in colour_record::derived; -1: found by name
    uint8_t chan_pos[4];  // per channel: its byte in a packed 32-bit colour
    // Bytes 0 to 3 say which channels of a composite plane an image row paints. The caller sets them.
    uint64_t image_lanes;
    uint64_t invert[2]; // XORed into every colour word: all zeros or all ones
    uint8_t model;      // a process_model
    uint8_t bpp;        // 1, 4, 8, 16, 24, 32, 48 or 64
    bool halftoned;     // planes of 1 and 4 bits are screened
    bool owns_buffer;
    uint8_t log2_bpp; // a pixel takes 2 ^ log2_bpp bits in memory
    uint8_t* buffer;
    int64_t stride, size;    // bytes
    int32_t x0, x1, y0, y1;  // of the band, in device pixels
    int32_t x_bias;          // -x0
    int32_t row_bias;        // 1 - y1
    ps_object* shared_table; // counted: tables that writers of a kind share
    void* priv;              // the module's own

    uint8_t* row(int32_t y) const { return buffer + static_cast<int64_t>(y1 - 1 - y) * stride; }
};

struct bw_depth {
    uint32_t key;
    rip_status (*open)(rip_context*, band_writer*);
};
extern const bw_depth bw_depth_table[]; // ended by key 0

struct bw_create_args {
    uint32_t format;
    ps_value colorant;            // 0 if it follows from the format
    uint8_t* buffer = nullptr;    // with bw_alloc the writer makes its own
    int64_t stride = 0, size = 0; // 0 for what the format needs
    int32_t x0, x1, y0, y1;
};
// Returns configurationerror when no module has the format.
rip_status bw_create(rip_context* ctx, const bw_create_args& args, band_writer*& writer);
void bw_destroy(rip_context* ctx, band_writer* writer);

} // namespace rip

// What the modules of band writers share. Each module ends in its table of operations and an open function, which
// bw_depth_table (band_writer.cpp) names.
#pragma once

#include "rip/raster/band_writer.h"

namespace rip {

rip_status bw1_open(rip_context* ctx, band_writer* writer);
rip_status bw4_open(rip_context* ctx, band_writer* writer);
rip_status bw8_open(rip_context* ctx, band_writer* writer);
rip_status bw16_open(rip_context* ctx, band_writer* writer);
rip_status bw16_index_open(rip_context* ctx, band_writer* writer);
rip_status bw32_open(rip_context* ctx, band_writer* writer);
rip_status bw64_open(rip_context* ctx, band_writer* writer);

// Sets up a writer whose pixels of `bpp` bits each hold the level of one colorant.
rip_status bw_open_separation(band_writer* writer, const bw_ops& ops, int bpp);

// Fills a shape in several planes of 8 bits, which belong to one band. What they hold there is replaced.
rip_status bw8_fill_region_in_all(rip_context* ctx, std::span<band_writer* const> planes, region* shape);
// Paints the same row of an image into several planes of 8 bits, which belong to one band and store light alike.
rip_status bw8_image_row_to_all(rip_context* ctx, std::span<band_writer* const> planes, region* clip,
                                const image_row_place& place, const uint8_t* samples, int32_t count);

// Returns the bits that a pixel takes in memory, where three channels have the room of four.
constexpr int bw_stored_bits(int bpp) { return bpp % 24 == 0 ? bpp / 3 * 4 : bpp; }

// Colour levels end at 65534, channels of 16 bits at 65535.
inline uint16_t deep_channel(uint16_t level) {
    return static_cast<uint16_t>(static_cast<float>(level) / 65534.0F * 65535.0F);
}

// Returns the part of `shape` that lies inside the clip and the band. It is borrowed, or null when memory is short.
region* bw_clipped(rip_context* ctx, const band_writer* writer, region* clip, region* shape);

} // namespace rip

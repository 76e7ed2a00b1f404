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

// The part of `shape` that may be painted: inside the clip and the band. Borrowed; null: out of memory.
region* bw_clipped(rip_context* ctx, const band_writer* writer, region* clip, region* shape);

} // namespace rip

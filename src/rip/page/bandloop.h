// Recorded pages, as output devices see them: the list that a page is kept in, and the loop that draws it band by band.
#pragma once

#include "rip/raster/pageoutput.h"

#include <cstdint>

namespace rip {

// This says where a page's list is spooled, and how much memory the list and the bands may take.
struct dl_store_config {
    const char* spool_prefix = "%temp%drun";
    // The list and the bands share this many bytes. With 0 each has a budget of its own.
    uint64_t total_budget = 0;
    uint64_t band_size = 0;
    uint64_t buffer_size = 0; // The list goes to its file in pieces of this size. 0 stands for the usual one.
};
// Pushes the whole chain of a banded output: "@disclist", the filters (a list that ends with null) and "@page". `job`
// is freed through callbacks.close, also after an error: see pd_output_install.
rip_status dl_page_output_install(rip_context* ctx, const output_callbacks& callbacks, void* job,
                                  const dl_store_config& store, const char* const* filters);
// Pushes the loop over the bands of a page that is to be rendered. The loop calls `next_band` for each step. With
// `columns` 0 all columns are rendered.
rip_status dl_render_prepare(rip_context* ctx, page_output* output, int32_t copies, bool erase, int32_t page,
                             dl_band_callback* next_band, int32_t first_column, int32_t columns);
rip_status dl_replay_begin(rip_context* ctx);              // Replays the page into the current band.
rip_status dl_band_next(rip_context* ctx, int32_t height); // Moves on after a band was written.
rip_status dl_band_end(rip_context* ctx);                  // Ends a copy after its last band.
rip_status dl_page_discard(rip_context* ctx, bool keep);

} // namespace rip

// Display lists: marks kept to be drawn again. A page is one, and so are the cached marks of forms and pattern cells.
#pragma once

#include "rip/graphics/gstate.h"
#include "rip/graphics/page.h"
#include "rip/graphics/path.h"
#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

struct band_frame;
struct dl_store; // displaylist/store.h

enum dl_flags : uint32_t {
    dl_has_glyphs = 0x1,
    dl_has_stroke = 0x2,
    dl_has_image = 0x4,
    dl_halftone_changed = 0x10,
    dl_has_transfer = 0x20,
    dl_has_overprint = 0x40,
    dl_font_changed = 0x80,
    dl_has_transparency = 0x200,
    dl_has_controls = 0x400,
    dl_has_matte = 0x800,
};

struct display_list : ps_object { // type_display_list
    display_list *newer, *older;  // all lists of the context
    int32_t id;                   // of a form
    bool is_pattern_cell;
    bool marks_inside_clip; // all of a form's or cell's marks lie inside its box
    int64_t bytes;          // that it keeps, samples included
    device_box box;         // of the marks; minimum above maximum: none yet
    rip_path* clip;         // of a form or cell: its box; counted
    bool clips_by_region;   // replay installs the clip as a region
    uint32_t flags;         // dl_flags
    line_state recorded;    // when recording began
    line_state replayed;    // of a form or cell: the state under which it is to be drawn, set by whoever draws it

    // Draws the list. again: a frame was pushed; handled: nothing to draw; ok: the list doesn't fit `current`, draw the
    // content in another way.
    rip_status (*play)(rip_context*, display_list*, const line_state* recorded, line_state* current,
                       decltype(dev_class::paint_object) fallback, dev_node* node);

    dl_store* store; // owned

    // Of lists that a host's device made in place of a recorder: what they stand for.
    void* host;
    void (*host_release)(void* host);
};

// What the lists of all contexts' forms, cells and pages keep.
int64_t dl_total_bytes(const rip_context* ctx);
// Marks the glyphs that forms and pattern cells name as used, before the glyph cache ages.
void dl_mark_glyphs(rip_context* ctx);
bool display_list_release(rip_context* ctx, ps_object* object);

// ----- pages, as the page device sees them

// What "@page" records into; the filters stand in front of it, ended by null. Pushes the whole chain and frees `job`
// through callbacks.close, also after an error: see pd_output_install.
struct dl_store_config {
    const char* spool_prefix = "%temp%drun";
    uint64_t total_budget = 0; // shared by the list and the bands; 0: separate ones
    uint64_t arena_size = 0, band_size = 0, buffer_size = 0;
    bool deferred_spool = true; // files are opened at the first spill
};
rip_status dl_page_output_install(rip_context* ctx, const output_callbacks& callbacks, void* job,
                                  const dl_store_config& store, const char* const* filters);
// Called when the page is to be rendered: pushes the loop over its bands. `next_band` is called for each.
using dl_band_callback = rip_status(rip_context*, band_frame*);
rip_status dl_render_prepare(rip_context* ctx, page_output* output, int32_t copies, bool erase, int32_t page,
                             dl_band_callback* next_band);
rip_status dl_replay_begin(rip_context* ctx);              // replays the page into the current band
rip_status dl_band_next(rip_context* ctx, int32_t height); // after a band was written
rip_status dl_band_end(rip_context* ctx);                  // after the last one
rip_status dl_page_discard(rip_context* ctx, bool keep);

// The loop over a page's bands.
struct band_frame {
    page_output* output;
    int32_t copies;
    bool erase, another_pass;
    int32_t page;
    display_list* list;  // counted
    int32_t band_height; // set by "@page"
    int32_t y0, y1, x0, shift_x;
    int32_t band_index, separation;
    uint64_t memory; // for the bands' rasters
    pixel_box area;  // that is rendered
    dl_band_callback* next_band;
};

} // namespace rip

// Display lists: marks kept to be drawn again. Page lists and large forms are streams of records in a store; small
// forms and pattern cells are arrays of entries.
#pragma once

#include "rip/graphics/gstate.h"
#include "rip/graphics/page.h"
#include "rip/graphics/path.h"
#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

struct band_frame;
struct dl_store;   // displaylist/store.h
struct entry_list; // displaylist/entries.h

// Kinds of records in a stream: the low byte of a record's first word.
enum class dl_record : uint8_t {
    empty = 0,
    colour = 1,
    overprint = 2,
    halftone = 3,
    transfer = 4,
    path = 5,
    same_path = 6,
    region = 7,
    same_region = 8,
    fill = 9, // this, stroke, clip and clip_reset: only as paint codes of paths and regions
    flatness = 10,
    line_state = 11,
    stroke = 12,
    dot = 13,
    line = 14,
    clip = 15, // as a record of its own: undo clips
    clip_reset = 16,
    glyphs = 17,
    gstate_tables = 18,
    image = 19,
    pattern_cell = 20,
    blend = 21,
    marker = 24,
    control = 25,
    page_break = 26,
    second_colour = 27,
};

// Kinds of entries in an array: numbers of their own.
enum class dl_entry : int32_t {
    colour = 1,
    halftone = 2,
    transfer = 3,
    path = 4,
    region = 5,
    fill = 6,
    fill_state = 7,
    stroke_state = 8,
    stroke = 9,
    clip_path = 10,
    clip_path_level = 11, // opens a clip level
    clip_undo = 12,
    clip_to_path = 13,
    clip_region = 14,
    clip_region_level = 15,
    glyphs = 16,
    image = 17,
    marker = 18,
    control = 19,
    overprint = 21,
    second_colour = 22,
};

enum dl_flags : uint32_t {
    dl_has_glyphs = 0x1,
    dl_has_stroke = 0x2,
    dl_has_image = 0x4,
    dl_halftone_changed = 0x10,
    dl_has_transfer = 0x20,
    dl_has_overprint = 0x40,
    dl_font_changed = 0x80,
    dl_has_transparency = 0x200,
};

// A save depth at which the list recorded a clip.
struct clip_level {
    clip_level* next;
    uint32_t depth;
};

struct display_list : ps_object { // type_display_list
    display_list* next;           // all lists of the context, newest first
    bool is_pattern_cell;
    int64_t bytes;        // that count against the context's total
    device_box box;       // of the marks; minimum above maximum: none yet
    rip_path* clip;       // in force when it was opened; counted
    bool clips_by_region; // replay installs the clip as a region
    line_state recorded;  // when recording began
    line_state replayed;  // as last written into the list
    int32_t mode;         // arrays: 0 recording, 2 being converted, 1 converted; streams: 1
    uint32_t flags;       // dl_flags
    clip_level* clip_levels;

    // Draws the list. again: a frame was pushed; handled: nothing to draw.
    rip_status (*play)(rip_context*, display_list*, const line_state* recorded, line_state* current,
                       decltype(dev_class::paint_object) fallback, dev_node* node);
    void (*release)(rip_context*, display_list*); // what it owns
    void (*mark)(rip_context*, display_list*);    // its glyphs are in use

    dl_store* store;     // a stream
    entry_list* entries; // or an array

    bool is_array() const { return entries != nullptr; }
};

// ctx->lists' counters that others read.
int64_t dl_total_bytes(const rip_context* ctx);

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
    rip_path* clip;  // the current band
    uint64_t memory; // for the bands' rasters
    pixel_box area;  // that is rendered
    dl_band_callback* next_band;
};

} // namespace rip

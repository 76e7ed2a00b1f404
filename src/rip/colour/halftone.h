// Halftones: the screens of a halftone dictionary, and the threshold tiles made from them.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

#include <cstdint>
#include <memory>
#include <span>

namespace rip {

struct gstate;

enum class screen_kind : uint8_t {
    spot_function = 1,
    threshold_string = 3,
    threshold_file = 6,
    two_squares = 10,
    threshold_16 = 16,
    stochastic = 99,
};

// One screen of a halftone.
struct halftone_entry {
    int32_t id; // key of its tile in the cache; negative: from a UniqueID
    screen_kind kind;
    uint8_t accurate;       // 0 rational cells; else the angle class: 1 at 0 degrees, 2 at 45, 3 others
    bool fits;              // the tile fits within MaxScreenItem
    uint8_t quadrant;       // quarter turns of the angle
    int32_t multiplier;     // oversampling, 2 for a doubled cell, else 0
    ps_value colorant;      // a name, or 0 for all
    ps_value transfer;      // a procedure, or ps_no_value
    float frequency, angle; // as fitted to the device's pixels
    float requested_frequency, requested_angle;
    ps_value spot;                          // the spot procedure, or the dictionary whose Thresholds is a file; counted
    int32_t width, height, width2, height2; // of the cell or the threshold arrays
    ps_value source;                        // a file with the thresholds; counted
    bool flush;                             // FlushTile of stochastic screens
};

// Never changed once it is built.
struct halftone_set : ps_object {
    int32_t type; // HalftoneType, 1 to 99
    int32_t count;
    halftone_entry* entries; // behind the header

    std::span<halftone_entry> all() const { return {entries, static_cast<size_t>(count)}; }
};

enum tile_flags : uint32_t {
    tile_angle_class = 0x3, // 0: integer lattice; else as halftone_entry::accurate
    tile_equal_45 = 0x4,    // accurate at 45 degrees, equal vectors of at most 64 pixels, tile wider than 64
    tile_stochastic = 0x10,
    tile_flush = 0x20,
    tile_one_block = 0x40,
    tile_periodic = 0x80, // the pattern repeats within the limits
    tile_doubled = 0x100,
    tile_pinned = 0x200,          // a file reads the thresholds back
    tile_from_thresholds = 0x400, // can't be built again: never evicted
};

// How to go on at the end of a threshold row.
struct tile_row_step {
    const tile_row_step* next;
    int32_t columns;    // that this row still gives
    int32_t last_bits;  // of them in the last word
    int32_t row_bytes;  // to the next row, in a level bitmap
    int32_t word_bytes; // from the last word to the next row's first
    int32_t thresholds; // to the next row's first threshold
};
struct tile_column_step {
    const tile_column_step* column;
    const tile_row_step* row;
};

// A rectangle of 8-bit thresholds that repeats over the page along the screen's lattice. At grey level L a pixel shows
// the paper when L >= its threshold.
struct halftone_tile {
    halftone_tile* next; // in the cache, most recently used first
    int32_t id;
    uint32_t flags;
    ps_value colorant;
    int32_t use_count; // installed sets that use it
    int32_t width, height;
    int32_t repeat_width, repeat_height; // period of the pattern
    int32_t stride;                      // bytes of a threshold row, a multiple of 64
    int64_t size;                        // bytes of all rows
    int32_t dot_code;                    // stochastic: 4 for DotSize 1, 5 for 2

    // The two vectors of the cell. Integer lattices: p and -q in pixels. Accurate ones: 20 fraction bits, y in quarter
    // rows.
    int64_t px, py, qx, qy;
    float lattice[4];        // accurate: the same as floats
    int64_t row_steps[2];    // width times py and qy
    rip_matrix phase_matrix; // device point to cell coordinates
    double inverse[4];
    int64_t phase_steps[2];
    int32_t origin_x, origin_y;
    std::unique_ptr<int32_t[]> row_phases; // accurate: four for each row

    uint8_t* thresholds; // row 0; guard rows lie before it
    std::unique_ptr<tile_row_step[]> row_table;
    std::unique_ptr<tile_column_step[]> column_table;
    std::unique_ptr<int32_t[]> random_offsets; // stochastic

    const uint64_t* current_level; // the bitmap last selected
    uint64_t* level_bitmaps[256];  // first row after the guard rows; null until it is needed
    bool all_levels_built;
};

// The screen used for a colorant, null when the halftone has none.
const halftone_entry* halftone_find_entry(const halftone_set* set, ps_value colorant);
// The transfer procedure for a process colorant or a colorant's name, ps_no_value for none.
ps_value halftone_transfer_for_process(const gstate& gs, int process_index);
ps_value halftone_transfer_for_colorant(const gstate& gs, ps_value colorant);

// Makes sure that the current halftone's tiles exist (`again` when spot functions have to run), then tells the chain.
rip_status halftone_refresh_device(rip_context* ctx, int reason, struct dev_node* node);
// The resolution changed: the tiles of the states that share the page device go.
void tile_cache_drop_gstates(rip_context* ctx);

} // namespace rip

// Halftones: the screens of a halftone dictionary, and the threshold tiles made from them.
#pragma once

#include "rip/kernel/value.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace rip {

enum dev_reason : int32_t;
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
    int32_t id; // The cache has the screen's tile under this key.
    screen_kind kind;
    bool accurate;          // AccurateScreens was asked for.
    bool has_effects;       // The spot function does more than compute.
    int32_t cells;          // A tile's side has this many cells. More of them fit the request better.
    ps_value colorant;      // This is a name, or 0 for all colorants.
    ps_value transfer;      // This is a procedure or ps_no_value.
    float frequency, angle; // These are fitted to the device's pixels.
    float requested_frequency, requested_angle;
    int32_t quarter_turns;                  // The rest of the angle, below 90 degrees, is that of the tile's vectors.
    ps_value spot;                          // The spot function is counted.
    int32_t px, py, qx, qy;                 // The tile of a spot function repeats by these two vectors.
    int32_t width, height, width2, height2; // These are the sizes of the one or two threshold arrays.
    ps_value source;                        // The string with the thresholds is counted.
};

// The screens of one halftone dictionary. Only their cells change later, when the resolution does.
struct halftone_set : ps_object {
    int32_t type; // HalftoneType, 1 to 99
    int32_t count;
    halftone_entry* entries; // They lie in the same block, after this record.

    std::span<halftone_entry> all() const { return {entries, static_cast<size_t>(count)}; }
};

// The thresholds of a screen, 1 to 255: at level L a pixel shows the paper when L >= its threshold. The page is laid
// with copies of one brick: side by side, and each course `shift` columns further to the right than the one beneath it.
struct halftone_tile {
    int32_t id;
    int32_t width, height, shift;
    std::vector<uint8_t> thresholds; // The rows come from the bottom up.

    // Each level's bitmap has one bit for each threshold, the least significant first, with 1 for paper. Its rows go on
    // for 64 columns beyond the width, so that 64 pixels can be taken from any column.
    std::unique_ptr<uint64_t[]> levels[256]; // They are made when they are needed.
    int32_t row_words;

    // Finds the place of a device pixel in its brick.
    void locate(int32_t x, int32_t y, int32_t& column, int32_t& row) const {
        const int32_t course = y >= 0 ? y / height : -1 - (-1 - y) / height;
        row = y - course * height;
        const int64_t along = (x - int64_t{course} * shift) % width;
        column = static_cast<int32_t>(along < 0 ? along + width : along);
    }
    const uint64_t* level_row(int level, int32_t row) {
        if (!levels[level])
            make_level(level);
        return levels[level].get() + int64_t{row} * row_words;
    }

private:
    void make_level(int level);
};

// Finds the tile of a colorant's screen. Returns null when none was made, as for pages that aren't screened.
halftone_tile* halftone_find_tile(rip_context* ctx, const halftone_set* set, ps_value colorant);

// Finds the screen for a colorant. Returns null when the halftone has none.
const halftone_entry* halftone_find_entry(const halftone_set* set, ps_value colorant);
// These find a colorant's transfer function, or return ps_no_value. The halftone's own has priority over the state's.
ps_value halftone_transfer_for_process(const gstate& gs, int process_index);
ps_value halftone_transfer_for_colorant(const gstate& gs, ps_value colorant);
// Returns those for red, green, blue and gray. A halftone for printers names the inks in place of the lights.
std::array<ps_value, 4> halftone_transfers_in_force(const gstate& gs);

// Makes the current halftone's tiles if the page is screened, and then tells the device chain. It returns `again` when
// it has pushed a frame for that work.
rip_status halftone_refresh_device(rip_context* ctx, dev_reason reason, struct dev_node* node);
// True when the page is screened and the current halftone has no thresholds for it yet.
bool halftone_lacks_tiles(const rip_context* ctx);
// Call this when the resolution has changed. It drops the tiles of all states that share the page device.
void tile_cache_drop_gstates(rip_context* ctx);

} // namespace rip

// The threshold tiles that are made from the screens of a halftone.
#pragma once

#include "rip/graphics/halftone.h"
#include "rip/kernel/value.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace rip {

enum dev_reason : int32_t;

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

// Makes the current halftone's tiles if the page is screened, and then tells the device chain. It returns `again` when
// it has pushed a frame for that work.
rip_status halftone_refresh_device(rip_context* ctx, dev_reason reason, struct dev_node* node);
// True when the page is screened and the current halftone has no thresholds for it yet.
bool halftone_lacks_tiles(const rip_context* ctx);
// Call this when the resolution has changed. It drops the tiles of all states that share the page device.
void tile_cache_drop_gstates(rip_context* ctx);

} // namespace rip

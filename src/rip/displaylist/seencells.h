// Cells that lie over each other by the hundred, where some of their marks are translucent, blended or images. A
// picture can't stand for such a cell (cellpicture.h). But what a later cell covers with opaque marks can't be seen. So
// of each cell only the box is drawn that holds the pixels that can be.
#pragma once

#include "rip/displaylist/tiles.h"
#include "rip/graphics/pagerecord.h"

#include <cstdint>
#include <vector>

namespace rip {

struct pattern_record;

class dl_seen_cells {
public:
    // Finds the cells that can be seen in the current clip.
    rip_status find(rip_context* ctx, const pattern_record& pattern, const dl_tiles& tiles, dev_node* node);
    // Cells are asked for in the order in which they are painted. Returns false if the cell is hidden.
    bool next(int32_t i, int32_t j, pixel_box& shown) {
        if (!is_known)
            return true;
        if (cells.empty() || cells.back().i != i || cells.back().j != j)
            return false;
        if (narrows)
            shown = cells.back().shown;
        cells.pop_back();
        return true;
    }

private:
    struct seen_cell {
        int32_t i, j;
        pixel_box shown;
    };
    std::vector<seen_cell> cells; // The one that is painted last comes first.
    bool is_known = false;        // Otherwise all cells are drawn.
    bool narrows = false;         // A recorded box wouldn't move as exactly as the cells do.
};

} // namespace rip

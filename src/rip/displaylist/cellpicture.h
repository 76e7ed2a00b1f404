// Patterns whose cells hold very many marks, or lie over each other by the hundred. Both come easily from patterns that
// are painted with patterns. One cell is drawn into a picture, and each pixel of the page then shows the uppermost cell
// that paints it. So the time depends on the number of pixels, and not on that of the marks in all cells.
#pragma once

#include "rip/displaylist/layers.h"
#include "rip/displaylist/tiles.h"
#include "rip/graphics/pagerecord.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace rip {

struct pattern_record;

// What can be seen of a cell. A layer is what consecutive marks of one colour paint.
struct cell_picture {
    pixel_box box{};              // of the cell at (0, 0)
    std::vector<int32_t> seen;    // the numbers of the layers that can be seen, in rising order
    std::vector<uint32_t> pixels; // 0 where the cell paints nothing, and otherwise 1 + the layer's place in `seen`
    int64_t painted = 0;          // So many pixels aren't 0.

    uint32_t at(int32_t x, int32_t y) const {
        return pixels[static_cast<size_t>(y - box.y0) * static_cast<size_t>(box.x1 - box.x0) +
                      static_cast<size_t>(x - box.x0)];
    }
};

class dl_pictured_cells : public dl_layer_painter {
public:
    dl_pictured_cells(const pattern_record& painted, const dl_tiles& painted_tiles)
        : pattern(painted), tiles(painted_tiles) {}

    // True if the cell has only marks that hide what lies below them, and few enough pixels.
    static bool is_possible(rip_context* ctx, const pattern_record& pattern, const dl_tiles& tiles);
    // Draws the picture, unless that has been done.
    rip_status find_picture(rip_context* ctx, dev_node* node);
    // False if it would take less time to draw the marks of all cells: the pixels of very few marks would be looked for
    // in very many cells.
    bool saves_time() const;
    // Finds the pixels of each layer.
    rip_status find_runs(rip_context* ctx);
    rip_status paint(rip_context* ctx, int32_t number, dev_node* node) override;

private:
    struct run {
        int32_t y, x0, x1;
        uint32_t next; // The layer's next run is here, counted from 1.
    };
    struct run_list {
        uint32_t first = 0, last = 0, count = 0;
    };

    const pattern_record& pattern;
    const dl_tiles& tiles;
    std::shared_ptr<const cell_picture> picture;
    std::vector<run> runs;
    std::vector<run_list> lists; // one for each layer that can be seen
};

} // namespace rip

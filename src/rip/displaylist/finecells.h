// Pattern cells of a few pixels. Their marks are often finer than the pixels, and marks that got each pixel that they
// touch would darken or fill the cell. So the cell is recorded far larger than it is shown. Its marks become the dots
// of masks, and these are painted as those of images are.
#pragma once

#include "rip/displaylist/finedots.h"
#include "rip/displaylist/tiles.h"
#include "rip/raster/region.h"

#include <cstdint>
#include <vector>

namespace rip {

struct dl_store;
struct pattern_record;

// What consecutive marks of one colour paint, with all marks above them. A pixel that shows a mask also shows those
// below it. So each colour keeps the share of pixels that can be seen of it.
struct fine_layer {
    static constexpr int32_t side = 64; // dots in each row and column of a cell

    std::vector<uint8_t> dots = std::vector<uint8_t>(size_t{side} * side); // Each is a byte with 0 or 1.
    dot_style style;
    std::vector<float> shares;   // See fine_dots::known_shares.
    std::vector<int32_t> counts; // See fine_dots::known_counts.

    void add(const region& pixels);
    bool is_full() const;
};

class dl_fine_cells {
public:
    dl_fine_cells(const pattern_record& pattern, const device_box& painted_area);

    // Finds the layers of the cell, unless that has been done.
    rip_status find_layers(rip_context* ctx, dev_node* node);
    rip_status paint(rip_context* ctx, size_t layer, dev_node* node);

private:
    fine_dots dots_of(const fine_layer& layer) const;

    const pattern_record& pattern;
    const device_box area; // of whole pixels
};

} // namespace rip

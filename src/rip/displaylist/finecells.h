// Pattern cells of a few pixels. Their marks are often finer than the pixels, and marks that got each pixel that they
// touch would darken or fill the cell. So the cell is recorded far larger than it is shown. Its marks become the dots
// of masks, and these are painted as those of images are.
#pragma once

#include "rip/displaylist/finedots.h"
#include "rip/displaylist/layers.h"
#include "rip/displaylist/tiles.h"
#include "rip/graphics/region.h"

#include <cstdint>
#include <vector>

namespace rip {

struct dl_store;
struct pattern_record;

// What consecutive marks of one colour paint, with all marks above them. A pixel that shows a mask also shows those
// below it. So each colour keeps the share of pixels that can be seen of it.
struct fine_layer {
    static constexpr int32_t side = 64; // dots in each row and column of a cell

    int32_t number;            // The marks of the cell have this many colours before it.
    std::vector<uint8_t> dots; // Each is a byte with 0 or 1.
    dot_style style;
    std::vector<uint8_t> shares; // See fine_dots::known_shares.

    bool is_full() const;
};

// The number of the layer that can be seen at each dot, or -1. A cell may have any number of layers, but few are seen.
struct fine_view : dl_layer_view {
    std::vector<int32_t> layers = std::vector<int32_t>(size_t{fine_layer::side} * fine_layer::side, -1);

    rip_status paint(rip_context* ctx, const region& pixels, int32_t layer) override;
    // Tells whether many marks, or the gaps between them, follow each other at shorter distances. These are parts of
    // the cell's width and height.
    bool has_marks_closer_than(double across, double up) const;
};

class dl_fine_cells : public dl_layer_painter {
public:
    dl_fine_cells(const pattern_record& pattern, const device_box& painted_area);

    // Finds what can be seen of the cell's marks.
    rip_status find_view(rip_context* ctx, dev_node* node, fine_view& view) const;
    // Finds the layers of the cell, unless that has been done.
    rip_status find_layers(rip_context* ctx, dev_node* node);
    rip_status paint(rip_context* ctx, int32_t number, dev_node* node) override;

private:
    // A dither doesn't know which pixels the cells repeat, so colours that mix the two would hide too much or too
    // little of each other. Returns false if they do.
    bool find_styles(std::vector<fine_layer>& layers, bool is_smoothed, bool may_repeat) const;
    // With shares, upright cells are drawn as slanted ones are.
    fine_dots dots_of(const fine_layer& layer, bool has_shares) const;

    const pattern_record& pattern;
    const device_box area; // of whole pixels
};

} // namespace rip

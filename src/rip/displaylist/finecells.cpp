/*
 * Draws one pattern cell onto a small square grid of dots and paints the pattern from masks of
 * those dots. find_layers plays the cell into a view that holds the topmost layer at each dot,
 * makes a mask for each layer seen, and chooses their styles from the uppermost down. The masks
 * stay with the cell's list, where paint needs them: it looks up one layer, turns its dots into
 * rows of page pixels and sends these on as regions.
 */
#include "rip/displaylist/finecells.h"

#include "rip/displaylist/player.h"
#include "rip/graphics/bitrows.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/regionbuilder.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <set>

namespace rip {

rip_status fine_view::paint(rip_context*, const region& pixels, int32_t layer) {
    constexpr int32_t side = fine_layer::side;
    for (int32_t i = 0; i < pixels.band_count(); ++i) {
        const std::span<const int32_t> xs = pixels.band(i);
        // The masks wrap coordinates round the grid, negative ones too: x = -1 goes to dot side -
        // 1, and x = side to dot 0. This needs a side that is a power of two.
        for (int32_t y = pixels.rows[i].y; y < pixels.rows[i + 1].y; ++y)
            for (size_t k = 0; k < xs.size(); k += 2)
                for (int32_t x = xs[k]; x < xs[k + 1]; ++x) // Marks beyond the cell lie in its neighbours.
                    layers[static_cast<size_t>((y & (side - 1)) * side + (x & (side - 1)))] = layer;
    }
    return rip_status::ok;
}

bool fine_view::has_marks_closer_than(double across, double up) const {
    constexpr size_t side = fine_layer::side, many = side / 4; // rows or columns of dots
    const auto has_many = [&](size_t along, size_t to_next, double distance) {
        // The distance is a part of the cell's width or height. Marks 0.25 apart make 4 marks and
        // 4 gaps in a line, thus 8 edges, and only a line with more than 8.08 counts.
        const double most_edges = 2 / distance * 1.01; // Marks and gaps of equal width may just fit the pixels.
        size_t lines = 0;
        for (size_t line = 0; line < side; ++line) {
            int32_t edges = 0;
            // The last dot is compared with the first, as the next cell follows there.
            for (size_t i = 0; i < side; ++i)
                edges += layers[line * to_next + i * along] != layers[line * to_next + (i + 1) % side * along];
            lines += edges > most_edges;
        }
        return lines >= many;
    };
    return has_many(1, side, across) || has_many(side, 1, up);
}

bool fine_layer::is_full() const {
    return std::ranges::all_of(dots, [](uint8_t dot) { return dot != 0; });
}

dl_fine_cells::dl_fine_cells(const pattern_record& painted, const device_box& painted_area)
    : pattern(painted), area(painted_area) {}

rip_status dl_fine_cells::find_view(rip_context* ctx, dev_node* node, fine_view& view) const {
    return dl_view_cell(ctx, pattern.tiling->cell, fine_layer::side, nullptr, node, view);
}

rip_status dl_fine_cells::find_layers(rip_context* ctx, dev_node* node) {
    display_list* const cell = pattern.tiling->cell;
    if (cell->store->layers)
        return rip_status::ok;
    constexpr size_t most_layers = 2048; // Each takes 4 KB or more, and a page may have thousands of patterns.
    size_t& kept = ctx->lists->fine_layers;
    // Checked before the new layers are added, so the total may pass the limit by the layers of
    // one cell.
    if (kept >= most_layers) {
        for (display_list* list = ctx->lists->newest; list; list = list->older)
            list->store->layers.reset();
        kept = 0;
    }
    fine_view view;
    RETURN_IF_FAILED(find_view(ctx, node, view));
    std::set<int32_t> seen;
    // The set also sorts the numbers, on which find_styles and the binary search in paint rely.
    std::ranges::unique_copy(view.layers, std::inserter(seen, seen.end())); // Neighbours are mostly alike.
    std::vector<fine_layer>& layers = cell->store->layers.emplace();
    for (const int32_t number : seen)
        if (number >= 0) {
            fine_layer& layer =
                layers.emplace_back(fine_layer{.number = number, .dots = {}, .style = {}, .shares = {}});
            // A layer's mask takes in the dots of the layers above, which cover it there. Where
            // the view has -1 0 2, layer 0 gets 0 1 1 and layer 2 gets 0 0 1.
            std::ranges::transform(view.layers, std::back_inserter(layer.dots), [&](int32_t n) { return n >= number; });
        }
    const bool is_smoothed = ctx->gs->page_device && ctx->gs->page_device->samples_per_pixel > 1;
    kept += layers.size();
    // If a layer is repeated and its neighbour isn't, the first attempt fails, and all styles are
    // chosen anew without repeating.
    if (!find_styles(layers, is_smoothed, true))
        find_styles(layers, is_smoothed, false);
    return rip_status::ok;
}

// Notes which of the first pixels of the page the dots paint.
static void add_first_pixels(fine_dots dots, std::vector<uint8_t>& painted) {
    constexpr int32_t side = fine_dots::first_pixels;
    for (int32_t y = 0; y < side; ++y) {
        const uint8_t* const row = dots.mask_row(0, side, y);
        for (int32_t x = 0; x < side; ++x)
            painted[static_cast<size_t>(y * side + x)] |= bitrow_get(row, x);
    }
}

bool dl_fine_cells::find_styles(std::vector<fine_layer>& layers, bool is_smoothed, bool may_repeat) const {
    std::vector<uint8_t> painted(size_t{fine_dots::first_pixels} * fine_dots::first_pixels);
    // Goes from the uppermost layer down, as each depends on the style of the one above and on the
    // first pixels that those above paint.
    for (size_t i = layers.size(); i-- > 0;) {
        fine_layer& layer = layers[i];
        const fine_layer* const above = i + 1 < layers.size() ? &layers[i + 1] : nullptr;
        // Masks take in the layers above, so whatever lies below a full layer is full too. Past
        // this line, `above` is never full.
        if (layer.is_full())
            continue;
        layer.style = {};
        layer.shares.clear();
        fine_dots dots = dots_of(layer, false);
        // A smoothed page shows the tone of several pixels, whether their shapes are alike or not.
        dots.most_off = is_smoothed ? 0.01 : 0.08;
        dots.most_darkening = is_smoothed ? 0.01 : 0.2;
        dots.first_painted_above = painted;
        if (dots.slant) {
            layer.shares = dots.find_slanted_shares();
            dots.known_shares = &layer.shares;
        }
        const bool is_above_repeated = above && above->style.as == dot_style::kind::repeated;
        if (is_above_repeated) {
            fine_dots seen = dots;
            seen.painted_above = above->style.repeated;
            // std::greater leaves 1 only where this layer has a dot and the one above has none,
            // which is the part that can be seen.
            std::ranges::transform(layer.dots, above->dots, seen.mask.begin(), std::greater());
            layer.style = seen.find_style_of_marks(may_repeat);
        }
        if (layer.style.as != dot_style::kind::repeated)
            layer.style = dots.find_style_of_marks(may_repeat);
        if (above && is_above_repeated != (layer.style.as == dot_style::kind::repeated))
            return false;
        if (!dots.slant && layer.style.as == dot_style::kind::shapes) {
            // The shares are still empty here, so they are computed afresh. The dots are then made
            // again to use them.
            layer.shares = dots_of(layer, true).find_slanted_shares();
            dots = dots_of(layer, true);
            dots.first_painted_above = painted;
            layer.style.level = dots.find_middle(); // The shares are rounded.
        }
        // Chooses by the shares just as paint does, so the pixels noted are those that paint will
        // set.
        add_first_pixels(dots_of(layer, !layer.shares.empty()), painted);
    }
    return true;
}

fine_dots dl_fine_cells::dots_of(const fine_layer& layer, bool has_shares) const {
    constexpr int32_t side = fine_layer::side;
    const tiling_data& t = *pattern.tiling;
    const rip_matrix& m = t.cell_state.ctm;
    const double across[2] = {double{m.a} * t.x_step, double{m.b} * t.x_step};
    const double up[2] = {double{m.c} * t.y_step, double{m.d} * t.y_step};
    const double x = double{m.a} * pattern.bbox[0] + double{m.c} * pattern.bbox[1] + m.tx,
                 y = double{m.b} * pattern.bbox[0] + double{m.d} * pattern.bbox[1] + m.ty;
    // Gives the dots per pixel and the dot at which pixel 0 of the page lies. With a side of 64, a
    // step of 32 and an origin of 10, these are 2 and -20, so pixel 10 falls on dot 0.
    const auto axis = [](double step, double origin) {
        return dot_axis{side / step, std::fmod(-origin * side / step, side), side};
    };
    fine_dots dots;
    dots.mask = layer.dots;
    dots.style = layer.style;
    dots.comps = 0;
    dots.smallest_picture = 9;
    if (has_shares) {
        dots.across.count = dots.up.count = side;
        dots.slant.emplace(x, y, across, up, side, side);
        dots.known_shares = layer.shares.empty() ? nullptr : &layer.shares;
    } else if (across[1] == 0 && up[0] == 0) {
        dots.across = axis(across[0], x);
        dots.up = axis(up[1], y);
    } else if (across[0] == 0 && up[1] == 0) {
        // After a quarter turn the page's x follows the cell's y step, so the axes swap steps.
        dots.turned = true;
        dots.across = axis(up[0], x);
        dots.up = axis(across[1], y);
    } else {
        // The inner call takes the first branch, so this goes just one level deep.
        return dots_of(layer, true);
    }
    return dots;
}

rip_status dl_fine_cells::paint(rip_context* ctx, int32_t number, dev_node* node) {
    const std::vector<fine_layer>& layers = *pattern.tiling->cell->store->layers;
    const auto found = std::ranges::lower_bound(layers, number, {}, &fine_layer::number);
    if (found == layers.end() || found->number != number)
        return rip_status::ok;
    const fine_layer& layer = *found;
    const auto x0 = static_cast<int32_t>(area.x0), x1 = static_cast<int32_t>(area.x1);
    const auto y0 = static_cast<int32_t>(area.y0), y1 = static_cast<int32_t>(area.y1);
    if (layer.is_full()) {
        region* const all = region_new_rect(ctx, x0, y0, x1, y1);
        const ps_holder held(ctx, all);
        return all ? send_filled_region(ctx, all, node) : rip_status::VMerror;
    }
    fine_dots dots = dots_of(layer, !layer.shares.empty());
    constexpr int32_t most_pixels = 1 << 19; // More are painted in several parts.
    // A width of 5000 pixels gives parts of 104 rows. An area wider than the limit is painted row
    // by row.
    const int32_t part_rows = std::max(most_pixels / std::max(x1 - x0, 1), 1);
    for (int32_t first = y0; first < y1; first += part_rows) {
        const int32_t end = std::min(first + part_rows, y1);
        const uint64_t work_of_row =
            dots.work_of_row(x1 - x0, true) + platform::work_budget::per_pixel * static_cast<uint64_t>(x1 - x0);
        RETURN_IF_FAILED(rip_spend(ctx, work_of_row * static_cast<uint64_t>(end - first)));
        // A pixel adds at most one x, and one more may close the row, so width + 2 for each row is
        // enough.
        region_scratch* const scratch = region_scratch_begin(ctx, static_cast<uint32_t>(end - first) + 2,
                                                             static_cast<uint32_t>((x1 - x0 + 2) * (end - first)));
        if (!scratch)
            return rip_status::VMerror;
        region_builder builder(ctx, *scratch);
        for (int32_t y = first; y < end; ++y) {
            const uint8_t* const row = dots.mask_row(x0, x1, y);
            int32_t* const start = builder.next_xs();
            int32_t* next = start;
            // An odd number of xs means that a run is open, and an x is written where the bit
            // differs from that. With x0 = 10, the bits 0 1 1 0 1 give 11 13 14, and x1 = 15 then
            // closes the last run.
            for (int32_t x = 0; x < x1 - x0; ++x)
                if (bitrow_get(row, x) != ((next - start) % 2 != 0))
                    *next++ = x0 + x;
            if ((next - start) % 2)
                *next++ = x1;
            builder.add_row(y, next);
        }
        region* const part = builder.finish(end, fill_rule::any);
        const ps_holder held(ctx, part);
        if (!part)
            return rip_status::VMerror;
        if (!part->empty())
            if (const rip_status status = send_filled_region(ctx, part, node); status != rip_status::ok)
                return status;
    }
    return rip_status::ok;
}

} // namespace rip

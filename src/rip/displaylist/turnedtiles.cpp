// Paths in the cells of a turned pattern.
//
// Cells are placed on whole pixels, as a rule. But the edges of turned cells lie across the pixels, and neighbours that
// are moved by rounded distances would leave some pixels between them out. So each cell gets its paths in their exact
// place.
#include "rip/displaylist/tiles.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Converts paths to pixels and fills them.
struct path_filler {
    // The members are borrowed: a filler lives on the stack of one fill_turned call, which holds
    // `limit` for as long.
    rip_context* ctx;
    fill_rule rule;
    region* limit; // what can be seen
    dev_node* node;
    const dl_tiles& tiles;
    dl_turned_clip& clip;

    // Leaves the clip out, so the path must lie within it in each cell. Pixels outside `limit`
    // aren't wanted, and an empty result counts as success.
    rip_status fill(rip_path* path) const {
        ps_owner<region*> pixels;
        const rip_status status = path_to_region(ctx, path, rule, limit, limit, pixels);
        return status == rip_status::ok && !pixels->empty() ? tiles.fill_placed(ctx, pixels, node) : status;
    }
    rip_status fill_in_cell(rip_path* path, int32_t column, int32_t row) const {
        ps_owner<region*> pixels;
        RETURN_IF_FAILED(path_to_region(ctx, path, rule, limit, limit, pixels));
        return fill_in_cell(pixels, column, row);
    }
    rip_status fill_in_cell(region* pixels, int32_t column, int32_t row) const {
        // This comes before the clip is looked up, so that a mark without pixels doesn't cause a
        // path to be converted for its cell.
        if (pixels->empty())
            return rip_status::ok;
        ps_owner<region*> inner;
        RETURN_IF_FAILED(clip.in_cell(ctx, tiles, column, row, limit, inner));
        region* common = region_intersect(ctx, pixels, inner, region_result::owned);
        const ps_holder held_common(ctx, common);
        if (!common)
            return rip_status::VMerror;
        return common->empty() ? rip_status::ok : tiles.fill_placed(ctx, common, node);
    }
};

// A mark and the part of the page on which its copies can be seen.
struct seen_cells {
    const dl_tiles& tiles;
    device_box mark, page;

    // Calls paint(at, column, row) for each cell, with the exact way from the cell at (0, 0).
    template<class Paint> rip_status each(Paint&& paint) const {
        for (int32_t row = tiles.j1; row >= tiles.j0; --row)
            for (int32_t column = tiles.i0; column <= tiles.i1; ++column) {
                const device_point at = tiles.exact_place(column, row);
                // The comparisons are strict, so a copy that only touches the edge is left out: a
                // mark from 0 to 10 moved by 100 ends at 110 and isn't painted on a page that
                // starts there.
                if (mark.x0 + at.x < page.x1 && mark.x1 + at.x > page.x0 && mark.y0 + at.y < page.y1 &&
                    mark.y1 + at.y > page.y0)
                    if (const rip_status status = paint(at, column, row); status != rip_status::ok)
                        return status;
            }
        return rip_status::ok;
    }
};

// The result is null when there is no memory for the copy, which the callers report as VMerror.
ps_owner<rip_path*> moved_copy(rip_context* ctx, const rip_path* path, device_point by) {
    ps_owner copy = path_copy(ctx, path, false);
    if (copy)
        static_cast<void>(path_bbox_add(ctx, copy, by.x, by.y)); // It can only fail for a region.
    return copy;
}

// Marks that stay within their cells don't meet, so many of them are converted together.
rip_status fill_together(const path_filler& filler, const seen_cells& cells, const rip_path& path) {
    constexpr uint32_t usual_slots = 1 << 14;
    // The slot more is for the move that follows a copy whose last operation isn't a close.
    const uint32_t needed = path.count + 1;
    // At least one copy fits, however long the path is. With 16384 slots, a path of 100 that needs
    // the additional move is joined 162 times before a flush, as 162 * 101 = 16362.
    const ps_owner all = path_new(filler.ctx, std::max(needed, usual_slots));
    if (!all)
        return rip_status::VMerror;
    const auto flush = [&]() -> rip_status {
        if (all->empty())
            return rip_status::ok;
        // The slots below are written directly, which doesn't keep the box up to date, so one that
        // was found for an earlier batch must not be used again.
        all->flags &= static_cast<uint16_t>(~path_box_valid);
        const rip_status status = filler.fill(all);
        all->count = 0;
        return status;
    };
    const rip_status status = cells.each([&](device_point by, int32_t, int32_t) -> rip_status {
        // This is tested before anything is written. After a flush the count is 0, and the
        // capacity is never less than `needed`, so the copy fits.
        if (all->count + needed > all->capacity)
            if (const rip_status flushed = flush(); flushed != rip_status::ok)
                return flushed;
        for (uint32_t i = 0; i < path.count; ++i) {
            const path_slot& s = path.slots[i];
            all->slots[all->count] = {s.x0 + by.x, s.y0 + by.y, s.x1 + by.x, s.y1 + by.y};
            all->ops[all->count++] = path.ops[i];
        }
        if (path.last_op() != path_op::close)
            all->ops[all->count++] = path_op::move;
        return rip_status::ok;
    });
    // The last batch is still waiting here, unless a cell has failed.
    return status == rip_status::ok ? flush() : status;
}

constexpr float margin = 2; // Rounding and the rules for thin shapes may add this many pixels.

// Makes a region around the current clip.
region* visible_pixels(rip_context* ctx) {
    rip_path* const clip = ctx->gs->clip;
    path_stroke_outline(ctx, clip);
    // A float beyond the range of int32_t must not be converted, so 1e12 becomes 1000000000. The
    // box is rounded outwards: 10.3 to 20.2 gives the pixels from 10 to 21.
    const auto edge = [](float v) { return static_cast<int32_t>(std::clamp(v, -1e9F, 1e9F)); };
    return region_new_rect(ctx, edge(std::floor(clip->box.x0)), edge(std::floor(clip->box.y0)),
                           edge(std::ceil(clip->box.x1)), edge(std::ceil(clip->box.y1)));
}

} // namespace

void dl_turned_clip::set(rip_context* ctx, rip_path* clip, fill_rule clip_rule) {
    ps_unref(ctx, std::exchange(path, clip));
    rule = clip_rule;
    // The pixels kept so far belong to the former path and rule.
    forget_pixels(ctx);
}

// Leaves `cells` empty, by which in_cell knows that it has to make the table anew.
void dl_turned_clip::forget_pixels(rip_context* ctx) {
    for (region* const cell : std::exchange(cells, {}))
        ps_unref(ctx, cell);
}

// The column and row must be among those of `tiles`, and the path must be set. The table gets its
// size from the first call, so later calls need tiles with the same columns and rows until the
// pixels are forgotten.
rip_status dl_turned_clip::in_cell(rip_context* ctx, const dl_tiles& tiles, int32_t column, int32_t row, region* limit,
                                   ps_owner<region*>& pixels) {
    constexpr int64_t most_cells = 4096; // The memory for the pixels of more could be large.
    const int64_t columns = int64_t{tiles.i1} - tiles.i0 + 1, rows = int64_t{tiles.j1} - tiles.j0 + 1;
    // Both counts are tested before they are multiplied, so the product can't overflow. 64 by 64
    // cells are kept, 65 by 64 are not.
    const bool keeps = columns <= most_cells && rows <= most_cells && columns * rows <= most_cells;
    if (keeps && (cells.empty() || limit->y0 != y0 || limit->y1 != y1)) {
        forget_pixels(ctx);
        cells.resize(static_cast<size_t>(columns * rows));
        y0 = limit->y0;
        y1 = limit->y1;
    }
    // The table goes row by row. With columns -2 to 3 and rows from 1, the cell in column 0 and
    // row 2 has the index 1 * 6 + 0 + 2 = 8.
    region** const known =
        keeps ? &cells[static_cast<size_t>((row - tiles.j0) * columns + column - tiles.i0)] : nullptr;
    if (!known || !*known) {
        const ps_owner moved = moved_copy(ctx, path, tiles.exact_place(column, row));
        if (!moved)
            return rip_status::VMerror;
        // Without a table the caller gets the only reference. A failure leaves the entry null, so
        // a later call tries again.
        if (const rip_status status = path_to_region(ctx, moved, rule, limit, limit, pixels);
            status != rip_status::ok || !known)
            return status;
        *known = pixels.release();
    }
    // The table keeps its own reference, and the caller gets another.
    pixels = ps_share(ctx, *known);
    return rip_status::ok;
}

rip_status dl_tiles::fill_turned(rip_context* ctx, rip_path* path, fill_rule rule, dl_turned_clip& clip,
                                 dev_node* node) const {
    const gstate* gs = ctx->gs;
    region* const limit = visible_pixels(ctx);
    if (!limit)
        return rip_status::VMerror;
    const ps_holder held(ctx, limit);
    path_stroke_outline(ctx, path);
    const bool stroke = rule == fill_rule::stroke;
    // A pen reaches beyond the points of the path, so the box has to grow by that too, or cells at
    // the edge of the page would be missed.
    const float pen_x = margin + (stroke ? gs->stroke_margin_x : 0),
                pen_y = margin + (stroke ? gs->stroke_margin_y : 0);
    const device_box& box = path->box;
    const path_filler filler{ctx, rule, limit, node, *this, clip};
    const seen_cells cells{*this, {box.x0 - pen_x, box.x1 + pen_x, box.y0 - pen_y, box.y1 + pen_y}, gs->clip->box};
    // A path that the clip encloses isn't cut by it, so the clip can be left out. This doesn't
    // hold for strokes, whose pen may cross the clip though the points lie inside.
    if (!stroke && !(path->flags & path_glyph_outline) && !path->glyph_count && quad_encloses(*clip.path, *path))
        return fill_together(filler, cells, *path);
    return cells.each([&](device_point by, int32_t column, int32_t row) {
        const ps_owner shape = moved_copy(ctx, path, by);
        return shape ? filler.fill_in_cell(shape, column, row) : rip_status::VMerror;
    });
}

rip_status dl_tiles::fill_turned(rip_context* ctx, const region* pixels, dl_turned_clip& clip, dev_node* node) const {
    if (pixels->empty())
        return rip_status::ok;
    region* const limit = visible_pixels(ctx);
    if (!limit)
        return rip_status::VMerror;
    const ps_holder held(ctx, limit);
    // The rule isn't used here, as the mark has its pixels already and the clip brings its own
    // rule.
    const path_filler filler{ctx, fill_rule::nonzero, limit, node, *this, clip};
    // Cells are chosen by their exact place but the pixels move by whole ones. The margin makes up
    // for the difference.
    const device_box box{static_cast<float>(pixels->x0) - margin, static_cast<float>(pixels->x1) + margin,
                         static_cast<float>(pixels->y0) - margin, static_cast<float>(pixels->y1) + margin};
    const seen_cells cells{*this, box, ctx->gs->clip->box};
    return cells.each([&](device_point, int32_t column, int32_t row) {
        // The pixels are needed again for the next cell, so a copy is moved.
        region* const copy = region_copy(ctx, pixels);
        region* const moved = copy ? region_translate(ctx, copy, dx(column, row), dy(column, row)) : nullptr;
        const ps_holder held_pixels(ctx, moved ? moved : copy);
        return moved ? filler.fill_in_cell(moved, column, row) : rip_status::VMerror;
    });
}

} // namespace rip

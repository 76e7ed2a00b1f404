// Painting the cells of a tiling pattern.
//
// Most cells hold fills, strokes and text, and don't overlap. Their list is read once: each mark becomes a region, and
// that region, repeated along a row of cells, is filled at once. Other cells are drawn one by one.
#include "rip/displaylist/tiles.h"

#include "rip/displaylist/player.h"
#include "rip/graphics/pagedevice.h"
#include "rip/kernel/vm.h"
#include "rip/shading/shading.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

int32_t whole(double v) { return static_cast<int32_t>(std::clamp(std::round(v), -1e9, 1e9)); }

struct tile_frame {
    pattern_record* pattern; // kept by whoever paints
    dev_node* node;
    dl_player* player; // owned; null: cell by cell
    dl_tiles tiles;
    int32_t i, j;
    bool began, ended;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (!std::exchange(began, true)) {
            int32_t group[3] = {-1, 0, 0};
            const rip_status status = dev_control_next(ctx, control::group_begin, group, sizeof group, node);
            if (status == rip_status::again || failed(status))
                return status;
        }
        const rip_status status = player ? player->run() : next_cells(ctx);
        if (status != rip_status::ok || std::exchange(ended, true))
            return status;
        return dev_control_next(ctx, control::group_end, nullptr, 0, node);
    }

    rip_status next_cells(rip_context* ctx) {
        const tiling_data& t = *pattern->tiling;
        display_list* cell = t.cell;
        while (j >= tiles.j0) {
            const int32_t dx = tiles.dx(i, j), dy = tiles.dy(i, j);
            if (++i > tiles.i1) {
                i = tiles.i0;
                --j;
            }
            if (dl_box_misses_clip(ctx, cell->clip, dx, dy))
                continue;
            cell->replayed = cell->recorded;
            cell->replayed.ctm.tx += static_cast<float>(dx);
            cell->replayed.ctm.ty += static_cast<float>(dy);
            const rip_status status = dev_fwd_slot18(ctx, cell, &cell->recorded, &cell->replayed, node);
            if (status != rip_status::ok && status != rip_status::handled)
                return status;
        }
        return rip_status::ok;
    }

    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        delete std::exchange(player, nullptr);
        ps_unref(frame.ctx, tiles.cell);
        return true;
    }
};

// Can the list be read once for all cells?
bool marks_are_shapes(const pattern_record* pattern) {
    const tiling_data& t = *pattern->tiling;
    constexpr uint32_t others = dl_has_image | dl_has_controls | dl_has_transparency | dl_has_matte | dl_has_overprint;
    return !(t.cell->flags & others) && pattern->bbox[2] - pattern->bbox[0] <= t.x_step &&
           pattern->bbox[3] - pattern->bbox[1] <= t.y_step;
}

} // namespace

bool dl_box_misses_clip(rip_context* ctx, rip_path* box, int32_t dx, int32_t dy) {
    rip_path* clip = ctx->gs->clip;
    path_stroke_outline(ctx, clip);
    path_stroke_outline(ctx, box);
    const auto fx = static_cast<float>(dx), fy = static_cast<float>(dy);
    const device_box &outer = clip->box, &inner = box->box;
    return inner.x0 + fx > outer.x1 + 1 || inner.x1 + fx < outer.x0 - 1 || inner.y0 + fy > outer.y1 + 1 ||
           inner.y1 + fy < outer.y0 - 1;
}

int32_t dl_tiles::dx(int32_t i, int32_t j) const {
    return whole(static_cast<double>(a) * i + static_cast<double>(c) * j);
}
int32_t dl_tiles::dy(int32_t i, int32_t j) const {
    return whole(static_cast<double>(b) * i + static_cast<double>(d) * j);
}

rip_status dl_tiles::fill(rip_context* ctx, region* shape, dev_node* node) const {
    if (shape->empty())
        return rip_status::ok;
    // The cells of a row lie side by side when one of the steps is horizontal.
    const bool by_i = dy(i0, 0) == dy(i1, 0), by_j = !by_i && dx(0, 0) != dx(0, 1) && dy(0, j0) == dy(0, j1);
    const int32_t from = by_j ? j0 : i0, to = by_j ? j1 : i1, rows_from = by_j ? i0 : j0, rows_to = by_j ? i1 : j1;
    const auto at_x = [&](int32_t along, int32_t row) { return by_j ? dx(row, along) : dx(along, row); };
    const auto at_y = [&](int32_t along, int32_t row) { return by_j ? dy(row, along) : dy(along, row); };
    const int64_t values = int64_t{shape->x_count} * (int64_t{to} - from + 1);
    for (int32_t row = rows_to; row >= rows_from; --row) {
        if ((!by_i && !by_j) || values > INT32_MAX / 8) {
            for (int32_t along = from; along <= to; ++along) {
                region* moved = region_copy(ctx, shape);
                moved = moved ? region_translate(ctx, moved, at_x(along, row), at_y(along, row)) : nullptr;
                if (!moved)
                    return rip_status::VMerror;
                ps_holder held(ctx, moved);
                const rip_status status = dev_fwd_content(ctx, moved, node);
                if (status != rip_status::ok)
                    return status;
            }
            continue;
        }
        region* strip = region_alloc(ctx, shape->row_count, static_cast<int32_t>(values));
        if (!strip)
            return rip_status::VMerror;
        ps_holder held(ctx, strip);
        const bool rising = at_x(from, row) <= at_x(to, row);
        const int32_t y = at_y(from, row);
        int32_t* next = strip->xs;
        for (int32_t band = 0; band < shape->row_count; ++band) {
            strip->rows[band] = {shape->rows[band].y + y, static_cast<uint32_t>(next - strip->xs)};
            if (band == shape->band_count())
                break;
            const int32_t* const first = next;
            for (int32_t n = 0; n <= to - from; ++n) {
                const int32_t x = at_x(rising ? from + n : to - n, row);
                const std::span<const int32_t> xs = shape->band(band);
                for (size_t k = 0; k < xs.size(); k += 2) {
                    const int32_t x0 = xs[k] + x, x1 = xs[k + 1] + x;
                    if (next > first && x0 <= next[-1]) { // rounding may let cells touch
                        next[-1] = std::max(next[-1], x1);
                    } else {
                        *next++ = x0;
                        *next++ = x1;
                    }
                }
            }
        }
        strip->x_count = static_cast<int32_t>(next - strip->xs);
        strip->rule = fill_rule::any;
        region_update_bbox(strip);
        const rip_status status = dev_fwd_content(ctx, strip, node);
        if (status != rip_status::ok)
            return status;
    }
    return rip_status::ok;
}

rip_status pattern_tiles_begin(rip_context* ctx, pattern_record* pattern, dev_node* node) {
    const tiling_data& t = *pattern->tiling;
    gstate* gs = ctx->gs;
    if (!t.cell)
        return rip_status::handled;
    rip_path* clip = gs->clip;
    path_stroke_outline(ctx, clip);
    int32_t box[4] = {whole(std::floor(clip->box.x0)), whole(std::floor(clip->box.y0)), whole(std::ceil(clip->box.x1)),
                      whole(std::ceil(clip->box.y1))};
    if (const rip_status status = dev_control_next(ctx, control::pattern_shrink_box, box, sizeof box, node);
        failed(status))
        return status;
    if (box[0] >= box[2] || box[1] >= box[3])
        return rip_status::handled;

    // In steps: a cell (i, j) covers the box of the pattern, moved by so many steps.
    const rip_matrix& m = t.cell_state.ctm;
    const rip_matrix steps{m.a * t.x_step, m.b * t.x_step, m.c * t.y_step, m.d * t.y_step, m.tx, m.ty};
    if (steps.a * steps.d - steps.b * steps.c == 0)
        return rip_status::handled;
    rip_matrix inverse;
    mtx_invert(inverse, steps);
    auto x0 = static_cast<float>(box[0] - 1), y0 = static_cast<float>(box[1] - 1), x1 = static_cast<float>(box[2] + 1),
         y1 = static_cast<float>(box[3] + 1);
    if (!mtx_transform_rect(inverse, x0, y0, x1, y1))
        return rip_status::handled;
    dl_tiles tiles{steps.a,
                   steps.b,
                   steps.c,
                   steps.d,
                   whole(std::ceil(x0 - pattern->bbox[2] / t.x_step)),
                   whole(std::floor(x1 - pattern->bbox[0] / t.x_step)),
                   whole(std::ceil(y0 - pattern->bbox[3] / t.y_step)),
                   whole(std::floor(y1 - pattern->bbox[1] / t.y_step)),
                   nullptr};
    if (tiles.i0 > tiles.i1 || tiles.j0 > tiles.j1)
        return rip_status::handled;

    auto* frame = ps_push_frame<tile_frame>(ctx, 0, "@displaypattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->pattern = pattern;
    frame->node = node;
    frame->tiles = tiles;
    frame->i = tiles.i0;
    frame->j = tiles.j1;
    if (!marks_are_shapes(pattern) || !(gs->device_flags & dev_takes_regions))
        return rip_status::again;

    const auto prepare = [&]() -> rip_status {
        RETURN_IF_FAILED(path_to_region(ctx, t.cell->clip, fill_rule::nonzero, nullptr, nullptr, frame->tiles.cell));
        frame->player = new dl_player(ctx, t.cell, node);
        frame->player->tiles = &frame->tiles;
        font_instance* font = gs->scaled_font;
        const int32_t params_serial = gs->params_serial;
        static_cast<line_state&>(*gs) = t.cell->recorded;
        gs->scaled_font = font;
        gs->params_serial = params_serial;
        gs_stroke_margin(gs);
        return rip_status::ok;
    };
    const rip_status status = prepare();
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    return rip_status::again;
}

} // namespace rip

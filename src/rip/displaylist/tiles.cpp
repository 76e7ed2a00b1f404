// Painting the cells of a tiling pattern.
//
// Most cells hold fills, strokes and text, and don't overlap. Their list is read once: each mark becomes a region, and
// that region, repeated along a row of cells, is filled at once. An image that fills the cell becomes one large image,
// or one sample for each pixel where the cells are turned.
// Of upright cells with transparent marks one column is drawn, and its pixels are repeated. Other cells are drawn one
// by one. Where that would take very many translucent marks, one cell is drawn into a picture with an alpha channel,
// which the compositor paints in place of each: see choose_picture.
//
// Patterns may lie within the cells of patterns, and their marks are recorded there. If each of them were recorded for
// each inner cell, every level would multiply their number. Where they become many, the pixels that can be seen take
// their place (cellpicture.h). Where these can't, as in a cell with translucent marks, a mark is recorded once for all
// cells, whatever else the cell holds. Of very many marks only the pattern itself is recorded, and its cells are
// painted wherever the outer cell is, as far as they can be seen there (seencells.h).
#include "rip/displaylist/tiles.h"

#include "rip/displaylist/cellpicture.h"
#include "rip/displaylist/devices.h"
#include "rip/displaylist/finecells.h"
#include "rip/displaylist/imageplayer.h"
#include "rip/displaylist/player.h"
#include "rip/displaylist/seencells.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/transparency.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <utility>

namespace rip {
namespace {

// Halves go up on either side of 0. Otherwise the cells next to 0 would be a pixel too far apart. Steps such as 2.075
// pixels often lead to a half, and what their last digit has lost to rounding mustn't decide where the cell lies.
int32_t whole(double v) {
    constexpr double half = 0.5 + 1.0 / 1024;
    return static_cast<int32_t>(std::clamp(std::floor(v + half), -1e9, 1e9));
}

// The pixels that a box reaches into, at least one each way. Edges this close to the end of a pixel don't count.
struct pixel_extent {
    explicit pixel_extent(const device_box& box)
        : x0(first(box.x0)), x1(end(box.x0, box.x1)), y0(first(box.y0)), y1(end(box.y0, box.y1)) {}

    int32_t x0, x1, y0, y1;

private:
    static constexpr float tolerance = 1.0F / 256;
    static int32_t first(float low) { return whole(std::floor(low + tolerance)); }
    static int32_t end(float low, float high) { return std::max(first(low) + 1, whole(std::ceil(high - tolerance))); }
};

// One column of upright cells is drawn, which lies in the same place in every band, and its pixels serve all columns.
struct repeated_column {
    enum class step : uint8_t { none, clip, begin, draw, unclip, end };
    step at;
    int32_t number;          // It counts along dl_tiles::i or, on a page that lies on its side, along j.
    int32_t x0, x1;          // its pixels
    rip_path* mark_clip;     // counted
    uint32_t mark_clip_rule; // a state flag
};

// One cell with translucent marks is drawn into a picture, and that is composited in place of each cell.
struct pictured_cell {
    enum class step : uint8_t { none, begin, draw, end, paint };
    step at;
    pixel_box box;           // its pixels
    pixel_box shown;         // those of them that the band shows
    bool only_nested;        // See tr_cell_picture.
    rip_path* mark_clip;     // counted
    uint32_t mark_clip_rule; // a state flag
};

// Rounding and the rules for thin shapes let a mark reach this many pixels beyond its box.
constexpr float mark_margin = 2;

struct tile_frame {
    pattern_record* pattern; // kept by whoever paints
    dev_node* node;
    pixel_box paper;   // See paper_of.
    dl_player* player; // owned; null: cell by cell
    dl_tiles tiles;
    dl_tiles image_tiles; // See dl_player::image_tiles.
    int32_t i, j;
    int32_t part;   // Of the cell i, j, this part is painted next: see missing_pixels.
    bool is_stroke; // The cells fill a stroke.
    bool is_group;  // The cells are composited as one mark.
    bool began, ended;
    bool shares_pixels;       // False if each pixel is to show one cell only.
    bool may_miss_pixels;     // False if missing_pixels needn't look.
    dl_joined_pixels* joined; // owned; null unless each mark is filled once for all cells
    dl_layer_painter* layers; // owned; null unless the cell's layers are drawn in place of its marks
    dl_seen_cells* seen;      // owned; null if all cells are drawn
    repeated_column repeated;
    pictured_cell picture;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        while (repeated.at != repeated_column::step::none)
            if (const rip_status status = draw_column(ctx); status != rip_status::ok)
                return status;
        if (ended)
            return rip_status::ok;
        if (!std::exchange(began, true) && is_group) {
            tr_group_params group{-1, 0, is_stroke ? tr_group_stroke : 0};
            if (pattern->tiling->paint_type == 2) // Other cells may paint other channels in each band.
                group.flags |= tr_group_of_pattern;
            const rip_status status = dev_ask<control::group_begin>(ctx, group, node);
            if (status == rip_status::again || failed(status))
                return status;
            if (joined)
                RETURN_IF_FAILED(begin_plainly(ctx));
        }
        while (picture.at != pictured_cell::step::none && picture.at != pictured_cell::step::paint)
            if (const rip_status status = draw_picture(ctx); status != rip_status::ok)
                return status;
        const rip_status status = player ? player->run() : next_cells(ctx);
        if (status != rip_status::ok || std::exchange(ended, true) || !is_group)
            return status;
        return dev_ask<control::group_end>(ctx, no_mask, node);
    }

    // `ok`: go on with the next step.
    rip_status draw_column(rip_context* ctx) {
        using enum repeated_column::step;
        switch (repeated.at) {
        case clip: {
            repeated.at = begin;
            gstate* gs = ctx->gs;
            path_stroke_outline(ctx, gs->clip);
            region* const pixels = region_new_rect(ctx, repeated.x0, whole(std::floor(gs->clip->box.y0)), repeated.x1,
                                                   whole(std::ceil(gs->clip->box.y1)));
            if (!pixels)
                return rip_status::VMerror;
            if (!pixels->empty()) // The empty region is everybody's.
                pixels->rule = fill_rule::any;
            const ps_owner strip = path_of_region(ctx, pixels);
            if (!strip)
                return rip_status::VMerror;
            ps_ref(gs->clip);
            repeated.mark_clip = gs->clip;
            repeated.mark_clip_rule = gs->state_flags & state_clip_evenodd;
            return dl_use_clip(ctx, strip, 0, node);
        }
        case begin: {
            const rip_status status = dev_ask<control::cells_begin>(ctx, node);
            repeated.at = status == rip_status::handled ? draw : unclip;
            if (status != rip_status::handled)
                return status;
            if (tiles.lies_on_side())
                j = tiles.j0 = tiles.j1 = repeated.number;
            else
                i = tiles.i0 = tiles.i1 = repeated.number;
            return rip_status::ok;
        }
        case draw: {
            const rip_status status = next_cells(ctx);
            if (status == rip_status::ok)
                repeated.at = end;
            return status;
        }
        case end: {
            // The mark's clip is in force again.
            repeated.at = none;
            ended = true;
            RETURN_IF_FAILED(dl_use_clip(ctx, repeated.mark_clip, repeated.mark_clip_rule, node));
            return repeat_column(ctx);
        }
        case unclip: // Nobody repeats pixels here.
            repeated.at = none;
            return dl_use_clip(ctx, repeated.mark_clip, repeated.mark_clip_rule, node);
        case none:
            break;
        }
        return rip_status::ok;
    }

    rip_status repeat_column(rip_context* ctx) const {
        path_stroke_outline(ctx, ctx->gs->clip);
        const device_box& box = ctx->gs->clip->box;
        const int32_t x0 = std::max(whole(std::floor(box.x0)) - 1, paper.x0),
                      x1 = std::min(whole(std::ceil(box.x1)) + 1, paper.x1);
        const float step = tiles.column_step();
        const int32_t own = tiles.column_dx(repeated.number), direction = step > 0 ? 1 : -1;
        // Finds the cells from left to right. Each has the pixels up to where the next one begins.
        std::vector<int32_t> columns(static_cast<size_t>(std::max(x1 - x0, 0)));
        const int32_t moved = tiles.moved_x;
        auto cell = static_cast<int32_t>(std::floor((x0 - moved - repeated.x0 + own) / static_cast<double>(step))) -
                    2 * direction;
        for (int32_t x = x0; x < x1; ++x) {
            while (repeated.x0 - own + tiles.column_dx(cell + direction) <= x)
                cell += direction;
            columns[static_cast<size_t>(x - x0)] = std::min(x + own - tiles.column_dx(cell), repeated.x1 - 1);
        }
        tr_repeated_cells cells{is_stroke, x0, columns};
        const rip_status status = dev_ask<control::cells_end>(ctx, cells, node);
        return accepted(status);
    }

    // `ok`: go on with the next step.
    rip_status draw_picture(rip_context* ctx) {
        using enum pictured_cell::step;
        display_list* const cell = pattern->tiling->cell;
        switch (picture.at) {
        case begin: {
            tr_cell_picture wanted{cell, picture.box, picture.shown, picture.only_nested};
            RETURN_IF_FAILED(dev_ask<control::cell_picture_begin>(ctx, wanted, node));
            picture.at = wanted.is_known ? paint : draw;
            if (wanted.is_known)
                return rip_status::ok;
            const pixel_box& drawn = wanted.shown;
            const ps_owner clip = path_of_region(ctx, region_new_rect(ctx, drawn.x0, drawn.y0, drawn.x1, drawn.y1));
            if (!clip)
                return rip_status::VMerror;
            ps_ref(ctx->gs->clip);
            picture.mark_clip = ctx->gs->clip;
            picture.mark_clip_rule = ctx->gs->state_flags & state_clip_evenodd;
            return dl_use_clip(ctx, clip, 0, node);
        }
        case draw: {
            picture.at = end;
            cell->seen = {};
            cell->fraction = {};
            cell->replayed = cell->recorded;
            return accepted(play(ctx));
        }
        case end:
            picture.at = paint;
            RETURN_IF_FAILED(dev_ask<control::cell_picture_end>(ctx, node));
            return dl_use_clip(ctx, picture.mark_clip, picture.mark_clip_rule, node);
        case none:
        case paint:
            break;
        }
        return rip_status::ok;
    }

    // Composites the picture where the cell is to be replayed. The clip lies where the cell was recorded.
    rip_status paint_picture(rip_context* ctx, rip_path* clip) const {
        const display_list& cell = *pattern->tiling->cell;
        ps_owner<region*> within;
        if (clip)
            RETURN_IF_FAILED(path_to_region(ctx, clip, fill_rule::nonzero, nullptr, nullptr, within));
        const rip_matrix &from = cell.recorded.ctm, &to = cell.replayed.ctm;
        const tr_placed_cell place{whole(std::round(to.tx - from.tx)), whole(std::round(to.ty - from.ty)), within};
        return dev_ask<control::cell_picture_paint>(ctx, place, node);
    }

    rip_status next_cells(rip_context* ctx) {
        const tiling_data& t = *pattern->tiling;
        display_list* cell = t.cell;
        path_stroke_outline(ctx, cell->clip);
        while (j >= tiles.j0) {
            const int32_t dx = tiles.dx(i, j), dy = tiles.dy(i, j);
            const int32_t column = i, row = j, missing = missing_pixels(i, j), now = part;
            do
                ++part;
            while (part < 4 && (part & missing) != part);
            if (part == 4) {
                part = 0;
                if (++i > tiles.i1) {
                    i = tiles.i0;
                    --j;
                }
            }
            cell->seen = {}; // The cell before may have missed the clip.
            if ((seen && !seen->next(column, row, cell->seen)) || dl_box_misses_clip(ctx, cell->clip->box, dx, dy))
                continue;
            cell->replayed = cell->recorded;
            cell->replayed.ctm.tx += static_cast<float>(now & last_column ? dx + 1 : dx);
            cell->replayed.ctm.ty += static_cast<float>(now & last_row ? dy + 1 : dy);
            const device_point exact = tiles.exact_place(column, row);
            cell->fraction = tiles.is_upright()
                                 ? device_point{}
                                 : device_point{exact.x - static_cast<float>(dx), exact.y - static_cast<float>(dy)};
            const rip_status status = missing         ? play_part(ctx, column, row, missing, now)
                                      : shares_pixels ? play(ctx)
                                                      : play_apart(ctx, column, row);
            if (status != rip_status::ok && status != rip_status::handled)
                return status;
        }
        return rip_status::ok;
    }

    // The cell before it may have left an opacity, a blend mode or a mask.
    rip_status begin_plainly(rip_context* ctx) const {
        if (!(pattern->tiling->cell->flags & dl_has_controls))
            return rip_status::ok;
        tr_params plain;
        return accepted(dev_ask<control::transparency_params>(ctx, plain, node));
    }

    rip_status play(rip_context* ctx) const {
        if (picture.at == pictured_cell::step::paint)
            return paint_picture(ctx, nullptr);
        display_list* cell = pattern->tiling->cell;
        RETURN_IF_FAILED(begin_plainly(ctx));
        return send_paint_object(ctx, cell, &cell->recorded, &cell->replayed, node);
    }

    // An image covers the pixels whose centres lie within it. When it fills a cell of, say, 15.4 pixels, that makes 15,
    // but some of its neighbours begin 16 pixels further. The missing column or row of pixels is then taken from the
    // same cell, moved by one pixel.
    static constexpr int32_t last_column = 1, last_row = 2;

    int32_t missing_pixels(int32_t column, int32_t row) const {
        if (!may_miss_pixels)
            return 0;
        const auto misses = [](float low, float high, float step, int32_t distance) {
            return high - low > step - 1.0F / 256 && distance > 1 &&
                   first_centre(high) - first_centre(low) == distance - 1;
        };
        const device_box& box = pattern->tiling->cell->box;
        const float width = std::abs(tiles.a) + std::abs(tiles.c), height = std::abs(tiles.b) + std::abs(tiles.d);
        return (misses(box.x0, box.x1, width, tiles.distance_right(column, row)) ? last_column : 0) |
               (misses(box.y0, box.y1, height, tiles.distance_up(column, row)) ? last_row : 0);
    }
    // The first pixel whose centre lies behind an edge.
    static int32_t first_centre(float edge) { return whole(std::ceil(edge - 0.5F)); }

    rip_status play_part(rip_context* ctx, int32_t column, int32_t row, int32_t missing, int32_t part_shown) const {
        const display_list& cell = *pattern->tiling->cell;
        path_stroke_outline(ctx, cell.clip);
        pixel_extent shown(cell.clip->box);
        if (missing & last_column) {
            const int32_t last = first_centre(cell.box.x0) + tiles.distance_right(column, row) - 2;
            shown.x0 = part_shown & last_column ? last : shown.x0;
            shown.x1 = last + 1;
        }
        if (missing & last_row) {
            const int32_t last = first_centre(cell.box.y0) + tiles.distance_up(column, row) - 2;
            shown.y0 = part_shown & last_row ? last : shown.y0;
            shown.y1 = last + 1;
        }
        const ps_owner clip = make_clip(ctx, shown);
        return clip ? play_within(ctx, clip) : rip_status::VMerror;
    }

    // Draws a cell only up to where the marks of its neighbours begin. Where two cells touch the same pixels,
    // translucent marks would show a line.
    rip_status play_apart(rip_context* ctx, int32_t column, int32_t row) const {
        ps_owner<rip_path*> clip;
        RETURN_IF_FAILED(tiles.is_upright() ? make_upright_clip(ctx, column, row, clip)
                                            : make_turned_clip(ctx, column, row, clip));
        return clip ? play_within(ctx, clip) : play(ctx);
    }

    // The clip moves with the cell.
    rip_status play_within(rip_context* ctx, rip_path* clip) const {
        if (picture.at == pictured_cell::step::paint)
            return paint_picture(ctx, clip);
        display_list* cell = pattern->tiling->cell;
        rip_path* const whole_clip = std::exchange(cell->clip, clip);
        const bool inside = std::exchange(cell->marks_inside_clip, false);
        const rip_status status = play(ctx);
        cell->marks_inside_clip = inside;
        cell->clip = whole_clip;
        return status;
    }

    static ps_owner<rip_path*> make_clip(rip_context* ctx, const pixel_extent& shown) {
        return path_make_device_rect(ctx, identity_matrix, shown.x0, shown.y0, shown.x1 - shown.x0,
                                     shown.y1 - shown.y0);
    }
    // These clips lie where the cell at (0, 0) does. The first one is null if the marks of neighbours don't meet.
    rip_status make_upright_clip(rip_context* ctx, int32_t column, int32_t row, ps_owner<rip_path*>& clip) const {
        const display_list& cell = *pattern->tiling->cell;
        const bool repeats = repeated.at == repeated_column::step::draw; // Then the copies are cut instead.
        const int32_t width = repeats ? INT32_MAX : tiles.distance_right(column, row);
        const int32_t height = tiles.distance_up(column, row);
        path_stroke_outline(ctx, cell.clip);
        const pixel_extent marks(cell.box);
        pixel_extent shown(cell.clip->box);
        const bool meets_right = marks.x1 - marks.x0 > width, meets_above = marks.y1 - marks.y0 > height;
        if (!meets_right && !meets_above)
            return rip_status::ok;
        if (meets_right)
            shown.x1 = std::min(shown.x1, marks.x0 + width);
        if (meets_above)
            shown.y1 = std::min(shown.y1, marks.y0 + height);
        clip = make_clip(ctx, shown);
        return clip ? rip_status::ok : rip_status::VMerror;
    }
    // The pixels whose centres lie inside the cell: none of them lies in a neighbour, too.
    rip_status make_turned_clip(rip_context* ctx, int32_t column, int32_t row, ps_owner<rip_path*>& clip) const {
        const ps_owner outline = path_copy(ctx, pattern->tiling->cell->clip, false);
        ps_owner made = path_new(ctx, 0);
        if (!outline || !made)
            return rip_status::VMerror;
        const device_point exact = tiles.exact_place(column, row);
        RETURN_IF_FAILED(path_bbox_add(ctx, outline, exact.x, exact.y));
        RETURN_IF_FAILED(path_make_region(ctx, outline));
        made->region = std::exchange(outline->region, nullptr);
        RETURN_IF_FAILED(path_bbox_add(ctx, made, static_cast<float>(-tiles.dx(column, row)),
                                       static_cast<float>(-tiles.dy(column, row))));
        clip = std::move(made);
        return rip_status::ok;
    }

    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        delete std::exchange(player, nullptr);
        if (joined)
            joined->clear(frame.ctx);
        delete std::exchange(joined, nullptr);
        delete std::exchange(layers, nullptr);
        delete std::exchange(seen, nullptr);
        ps_unref(frame.ctx, tiles.cell);
        ps_unref(frame.ctx, repeated.mark_clip);
        ps_unref(frame.ctx, picture.mark_clip);
        const bool draws = picture.at == pictured_cell::step::draw || picture.at == pictured_cell::step::end;
        if (draws && reason == cleanup_reason::popped) // An error ended it.
            static_cast<void>(dev_ask<control::cell_picture_end>(frame.ctx, node));
        return true;
    }
};

display_list* recording_list(dev_node* node) {
    while (node && !(node->dev.flags & dev_recorder))
        node = node->next;
    return node ? list_of(node) : nullptr;
}

// Marks that hide what lies below them need no group in the cell of another pattern. Without any group, that one can be
// repeated quickly.
bool is_plain_in_cell(const display_list& cell, dev_node* node) {
    constexpr uint32_t special = dl_has_controls | dl_has_transparency | dl_has_overprint;
    const display_list* const outer = recording_list(node);
    return outer && outer->is_pattern_cell && !((cell.flags | outer->flags) & special);
}

tile_frame* push_tile_frame(rip_context* ctx, pattern_record* pattern, bool is_stroke, dev_node* node) {
    auto* const frame = ps_push_frame<tile_frame>(ctx, 0, "@displaypattern"_n);
    if (!frame)
        return nullptr;
    frame->pattern = pattern;
    frame->node = node;
    frame->is_stroke = is_stroke;
    frame->is_group = !is_plain_in_cell(*pattern->tiling->cell, node);
    return frame;
}

// The cells of a pattern are a mark of a list.
struct recorded_cells_frame {
    enum class step : uint8_t { paint, restore, finished };
    pattern_record* pattern; // The list keeps it.
    dev_node* node;
    device_point moved;
    bool is_stroke;
    step at;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (at == step::paint) {
            at = step::restore;
            const rip_status status = pattern_tiles_begin(ctx, pattern, is_stroke, node, moved);
            if (status != rip_status::handled)
                return status;
        }
        if (at == step::finished)
            return rip_status::ok;
        at = step::finished;
        return gs_restore_to(ctx, node, saved_kind::pattern);
    }
    void leave(rip_context* ctx) const {
        if (at != step::finished)
            static_cast<void>(gs_restore_to(ctx, node, saved_kind::pattern));
    }
};

// ----- which cells are painted

// One of the two directions in which the cell is repeated.
struct tile_axis {
    double x, y;           // The step, in pixels.
    double low, high;      // How far the marks of a cell reach from its origin, in steps.
    bool is_dense = false; // True if the pattern's own step is less than half a pixel.

    void lengthen_step(double factor) {
        x *= factor;
        y *= factor;
        low /= factor;
        high /= factor;
    }
};

struct tile_grid {
    tile_axis across, up;
    double origin_x, origin_y;

    double determinant() const { return across.x * up.y - across.y * up.x; }
    // The distance in pixels between neighbouring columns or rows.
    double spacing(const tile_axis& axis) const {
        const tile_axis& other = &axis == &across ? up : across;
        return std::abs(determinant()) / std::hypot(other.x, other.y);
    }
    // The least and the greatest coordinate, in steps along the axis, that a box of device space has.
    std::pair<double, double> span(const tile_axis& axis, const device_box& box, double margin) const {
        const double per_x = (&axis == &across ? up.y : -across.y) / determinant();
        const double per_y = (&axis == &across ? -up.x : across.x) / determinant();
        const double left = (box.x0 - margin - origin_x) * per_x, right = (box.x1 + margin - origin_x) * per_x;
        const double bottom = (box.y0 - margin - origin_y) * per_y, top = (box.y1 + margin - origin_y) * per_y;
        return {std::min(left, right) + std::min(bottom, top), std::max(left, right) + std::max(bottom, top)};
    }
    // Narrows the reach of a cell to the box of its marks.
    void narrow_to(const device_box& marks) {
        for (tile_axis* axis : {&across, &up}) {
            const auto [low, high] = span(*axis, marks, mark_margin);
            axis->low = std::max(axis->low, low);
            axis->high = std::min(axis->high, high);
        }
    }
    bool cells_overlap(const device_box& marks) const {
        return std::ranges::any_of(std::array{&across, &up}, [&](const tile_axis* axis) {
            const auto [low, high] = span(*axis, marks, 0);
            return !axis->is_dense && std::min(axis->high - axis->low, high - low) > 1 + 1e-6;
        });
    }
    // True if neighbouring cells meet without a gap.
    bool cells_abut() const {
        return std::ranges::all_of(std::array{&across, &up}, [](const tile_axis* axis) {
            return !axis->is_dense && std::abs(axis->high - axis->low - 1) < 1e-4;
        });
    }
};

tile_grid grid_of(const pattern_record& pattern) {
    const tiling_data& t = *pattern.tiling;
    const rip_matrix& m = t.cell_state.ctm;
    const auto [x0, y0, x1, y1] = pattern.bbox;
    return {{m.a * t.x_step, m.b * t.x_step, double{x0} / t.x_step, double{x1} / t.x_step},
            {m.c * t.y_step, m.d * t.y_step, double{y0} / t.y_step, double{y1} / t.y_step},
            m.tx,
            m.ty};
}

// Keeps the number of cells in proportion to the number of pixels, whatever the pattern's numbers are.
//
// Some writers give a boundless box to a small drawing, so only the box of the marks counts. Cells are placed on whole
// pixels, so steps far below a pixel would paint the same pixels again and again: they become one pixel long. And where
// an absurd number of cells would still cover each point, only every nth one is painted. None of this depends on the
// clip, so all bands agree.
void limit_cells(tile_grid& grid, const device_box& marks) {
    constexpr double least_spacing = 0.5, boundless = 50000;                // pixels
    constexpr double most_overlap = 1000, if_dense = 64, if_boundless = 16; // cells over a point, along one axis
    for (tile_axis* axis : {&grid.across, &grid.up})
        axis->is_dense = grid.spacing(*axis) < least_spacing;
    if (grid.across.is_dense && grid.up.is_dense) {
        grid.across = {1, 0, -HUGE_VAL, HUGE_VAL, true};
        grid.up = {0, 1, -HUGE_VAL, HUGE_VAL, true};
    }
    grid.narrow_to(marks);
    for (tile_axis* axis : {&grid.across, &grid.up}) {
        double most = most_overlap;
        if (axis->is_dense) {
            axis->lengthen_step(1 / grid.spacing(*axis));
            most = if_dense;
        }
        const double overlap = axis->high - axis->low;
        if (overlap * grid.spacing(*axis) > boundless)
            most = if_boundless;
        if (overlap > most)
            axis->lengthen_step(std::ceil(overlap / most));
    }
}

// The cells that reach into a box of device space.
dl_tiles tiles_within(const tile_grid& grid, const device_box& box) {
    const auto [left, right] = grid.span(grid.across, box, 1);
    const auto [bottom, top] = grid.span(grid.up, box, 1);
    return {.a = static_cast<float>(grid.across.x),
            .b = static_cast<float>(grid.across.y),
            .c = static_cast<float>(grid.up.x),
            .d = static_cast<float>(grid.up.y),
            .i0 = whole(std::ceil(left - grid.across.high)),
            .i1 = whole(std::floor(right - grid.across.low)),
            .j0 = whole(std::ceil(bottom - grid.up.high)),
            .j1 = whole(std::floor(top - grid.up.low)),
            .area = box,
            .cell = nullptr};
}

// Returns the pixels that marks can reach, whatever the band: those of the page, or of a cell while its picture is
// being drawn.
pixel_box paper_of(rip_context* ctx, dev_node* node) {
    pixel_box paper = ctx->gs->page_device ? ctx->gs->page_device->device_box : pixel_box{};
    static_cast<void>(dev_ask<control::cell_picture_box>(ctx, paper, node));
    return paper;
}

// Chooses the column of cells to repeat: the first that lies wholly on the page. There is none (the step is `none`) if
// the pixels of cells depend on what lies beneath them or on their place, or if the page has few columns.
repeated_column choose_column(const rip_context* ctx, const tiling_data& pattern, const dl_tiles& tiles,
                              const pixel_box& paper) {
    constexpr uint32_t unfit = dl_has_blending | dl_has_overprint | dl_has_stencil;
    repeated_column column{};
    const display_list& cell = *pattern.cell;
    const float step = tiles.column_step(), pitch = std::abs(step);
    const bool fits_pixels = step == std::round(step);
    const bool overprints = pattern.paint_type == 2 && ctx->gs->overprint(); // as its mark does
    // Simulated overprint has to know each place where a spot ink is.
    if (ctx->gs->device_flags & dev_recorder || ctx->params.simulate_overprint || cell.flags & unfit ||
        cell.store->lacks_pixels || overprints || !tiles.is_upright() || pitch < 1 ||
        (cell.flags & dl_has_image && !fits_pixels))
        return column;
    const pixel_extent marks(cell.box);
    const auto narrowest = static_cast<int32_t>(std::floor(pitch)), widest = static_cast<int32_t>(std::ceil(pitch));
    constexpr uint32_t many_marks = 32;
    const float fewest = cell.store->marks < many_marks ? 8 : 2; // Repeating pixels takes its time, too.
    if (pitch * fewest > static_cast<float>(paper.x1 - paper.x0))
        return column;
    // The gap between two cells belongs to both: thin marks may reach into it.
    const int32_t gap = std::clamp((narrowest - (marks.x1 - marks.x0)) / 2, 0, static_cast<int32_t>(mark_margin));
    column.number =
        static_cast<int32_t>(std::ceil((paper.x0 - tiles.moved_x + gap - marks.x0) / static_cast<double>(step))) +
        (step > 0 ? 1 : -1);
    column.x0 = marks.x0 - gap + tiles.column_dx(column.number);
    column.x1 = column.x0 + widest;
    if (column.x0 >= paper.x0 && column.x1 <= paper.x1)
        column.at = repeated_column::step::clip;
    return column;
}

// True if the cell's list can be read once for all cells.
bool may_play_once(rip_context* ctx, const display_list& cell, const dl_tiles& image_tiles) {
    if (cell.flags & (dl_has_controls | dl_has_transparency | dl_has_overprint))
        return false;
    return !(cell.flags & dl_has_image) || dl_images_fill_cells(ctx, cell, image_tiles);
}

// Patterns that lie in one another may each fill a list, and every thread has its own lists. So these lists share
// the limit of one.
void note_cells_in_list(rip_context* ctx, dev_node* node) {
    display_list* const list = recording_list(node);
    if (!list || list->flags & dl_has_cells)
        return;
    list->flags |= dl_has_cells;
    dl_budget &own = list->store->budget, &shared = ctx->lists->with_cells;
    shared.limit = std::max(shared.limit, own.limit);
    own.move_to(shared);
}

// A cell that is only seen in part may lack pixels because those of the patterns in it do. It is painted as if it had
// them, too.
void note_missing_pixels(rip_context* ctx, const display_list& cell, const dl_tiles& tiles, dev_node* node) {
    display_list* const list = recording_list(node);
    if (!cell.store->lacks_pixels || !list || !list->store->seen)
        return;
    list->store->lacks_pixels = true;
    for (const int32_t i : {tiles.i0, tiles.i1})
        for (const int32_t j : {tiles.j0, tiles.j1}) {
            const auto dx = static_cast<float>(tiles.dx(i, j)), dy = static_cast<float>(tiles.dy(i, j));
            dl_note_image(ctx, list, {cell.box.x0 + dx, cell.box.x1 + dx, cell.box.y0 + dy, cell.box.y1 + dy});
        }
}

// Returns how many marks all cells of a page have, or of the cell in which they are recorded. All bands agree.
double marks_in_cells(const rip_context* ctx, const tile_frame& frame, const tile_grid& grid) {
    const bool is_recorded = ctx->gs->device_flags & dev_recorder;
    const display_list& cell = *frame.pattern->tiling->cell;
    const pixel_box& paper = frame.paper;
    const auto moved_x = static_cast<float>(frame.tiles.moved_x), moved_y = static_cast<float>(frame.tiles.moved_y);
    const device_box page_area{static_cast<float>(paper.x0) - moved_x, static_cast<float>(paper.x1) - moved_x,
                               static_cast<float>(paper.y0) - moved_y, static_cast<float>(paper.y1) - moved_y};
    const dl_tiles tiles = is_recorded ? frame.tiles : tiles_within(grid, page_area);
    const bool repeats = frame.repeated.at != repeated_column::step::none;
    const double columns = 1.0 + tiles.i1 - tiles.i0, rows = 1.0 + tiles.j1 - tiles.j0;
    const double cells = !repeats ? columns * rows : tiles.lies_on_side() ? columns : rows;
    return cells * cell.store->work_in_marks();
}

// Patterns in patterns can make any number of marks out of a few bytes. Where there are many, they aren't drawn cell by
// cell. The edges of turned cells may then share pixels, so usual patterns are left as they are.
double many_marks(const rip_context* ctx, const display_list& cell) {
    if (!(ctx->gs->device_flags & dev_recorder))
        return 2e6;
    return cell.flags & dl_has_cells ? 2e3 : 2e4;
}

// Returns the rows of a cell that the band shows. Large cells would take longer if each band drew them whole.
pixel_box shown_in_band(const rip_context* ctx, const dl_tiles& tiles, const pixel_box& cell) {
    constexpr double most_cells = 1000; // A band shows all rows of cells that are so small.
    constexpr int32_t margin = 2;       // Parts of cells may be moved by a pixel.
    const render_extent& band = ctx->graphics->extent;
    if (!band.active || (1.0 + tiles.i1 - tiles.i0) * (1.0 + tiles.j1 - tiles.j0) > most_cells)
        return cell;
    int32_t y0 = cell.y1, y1 = cell.y0;
    for (int32_t j = tiles.j0; j <= tiles.j1; ++j)
        for (int32_t i = tiles.i0; i <= tiles.i1; ++i) {
            const int32_t dy = tiles.dy(i, j);
            const int32_t from = std::max(band.y0 - dy - margin, cell.y0),
                          to = std::min(band.y1 - dy + margin, cell.y1);
            if (from < to) {
                y0 = std::min(y0, from);
                y1 = std::max(y1, to);
            }
        }
    return y0 < y1 ? pixel_box{cell.x0, cell.x1, y0, y1} : cell;
}

// Chooses the pixels of a picture to composite in place of the cells. There is none (the step is `none`) if the marks
// of all cells take little time.
//
// Some cells look a little different in a picture. There, marks blend only with those of the same cell, not with what
// lies beneath the pattern, and the pixels of small turned cells no longer differ from cell to cell. So a picture of
// these has to save much more time, unless it is a part of another cell's picture.
pictured_cell choose_picture(const rip_context* ctx, const pattern_record& pattern, const dl_tiles& tiles,
                             double marks_in_all) {
    constexpr double most_pixels = 1 << 22, fewest_cells = 4, very_many_marks = 3e7, small_cell = 256;
    const display_list& cell = *pattern.tiling->cell;
    const gstate* const gs = ctx->gs;
    // Where nothing is translucent, the band has no compositor yet, and beginning one takes its time, too.
    const bool is_worthwhile = cell.flags & dl_has_transparency || marks_in_all >= very_many_marks;
    if (gs->device_flags & dev_recorder || ctx->params.simulate_overprint || !is_worthwhile ||
        cell.store->lacks_pixels || marks_in_all < fewest_cells * cell.store->work_in_marks())
        return {};
    const bool overprints = cell.flags & dl_has_overprint || (pattern.tiling->paint_type == 2 && gs->overprint());
    const bool sees_backdrop = cell.flags & dl_has_blending || (overprints && gs->process_models & model_cmyk);
    const double area = std::abs(double{tiles.a} * tiles.d - double{tiles.b} * tiles.c);
    const bool is_small = !tiles.is_upright() && area < small_cell;
    const bool only_nested = (sees_backdrop || is_small) && marks_in_all < very_many_marks;
    const device_box &marks = cell.box, &clip = cell.clip->box;
    const device_box box{
        std::floor(std::max(marks.x0, clip.x0) - mark_margin), std::ceil(std::min(marks.x1, clip.x1) + mark_margin),
        std::floor(std::max(marks.y0, clip.y0) - mark_margin), std::ceil(std::min(marks.y1, clip.y1) + mark_margin)};
    if (!(box.x0 < box.x1 && box.y0 < box.y1 && (double{box.x1} - box.x0) * (double{box.y1} - box.y0) <= most_pixels))
        return {};
    const pixel_box pixels{whole(box.x0), whole(box.x1), whole(box.y0), whole(box.y1)};
    return {pictured_cell::step::begin, pixels, shown_in_band(ctx, tiles, pixels), only_nested, nullptr, 0};
}

// Sets the frame up to read the cell's list once for all cells.
rip_status play_once(rip_context* ctx, tile_frame& frame) {
    display_list* cell = frame.pattern->tiling->cell;
    const device_box& marks = cell->box;
    region* marked = region_new_rect(ctx, whole(marks.x0 - mark_margin), whole(marks.y0 - mark_margin),
                                     whole(marks.x1 + mark_margin), whole(marks.y1 + mark_margin));
    if (!marked)
        return rip_status::VMerror;
    const ps_holder held(ctx, marked);
    ps_owner<region*> pixels;
    RETURN_IF_FAILED(path_to_region(ctx, cell->clip, fill_rule::nonzero, marked, marked, pixels));
    frame.tiles.cell = pixels.release();
    frame.player = new dl_player(ctx, cell, frame.node);
    frame.player->tiles = &frame.tiles;
    frame.player->image_tiles = &frame.image_tiles;
    dl_set_line_state(ctx->gs, cell->recorded, 0, 0);
    return rip_status::ok;
}

// Sets the frame up to draw the cell's layers.
void play_layers(rip_context* ctx, tile_frame& frame) {
    display_list* const cell = frame.pattern->tiling->cell;
    frame.player = new dl_player(ctx, cell, frame.node);
    frame.player->shown_layers = frame.layers;
    dl_set_line_state(ctx->gs, cell->recorded, 0, 0);
}

rip_status paint_fine_cells(rip_context* ctx, pattern_record* pattern, const device_box& area, bool is_stroke,
                            dev_node* node) {
    tile_frame* const frame = push_tile_frame(ctx, pattern, is_stroke, node);
    if (!frame)
        return rip_status::execstackoverflow;
    auto* const fine = new dl_fine_cells(*pattern, area);
    frame->layers = fine;
    if (const rip_status status = fine->find_layers(ctx, node); status != rip_status::ok) {
        ps_pop_frame(ctx);
        return status;
    }
    note_cells_in_list(ctx, node);
    play_layers(ctx, *frame);
    return rip_status::again;
}

// Finds out whether it saves time to paint the pixels of one cell in place of the marks of all, and prepares it.
rip_status prepare_picture(rip_context* ctx, tile_frame& frame) {
    auto pictured = std::make_unique<dl_pictured_cells>(*frame.pattern, frame.tiles);
    RETURN_IF_FAILED(pictured->find_picture(ctx, frame.node));
    if (!pictured->saves_time())
        return rip_status::ok;
    RETURN_IF_FAILED(pictured->find_runs(ctx));
    frame.repeated.at = repeated_column::step::none;
    frame.layers = pictured.release();
    play_layers(ctx, frame);
    return rip_status::ok;
}

// Joins the copies of a shape that lie at these places, which go from left to right.
region* join_copies(rip_context* ctx, const region& shape, const std::vector<int32_t>& places) {
    region* const joined = region_alloc(ctx, shape.row_count, static_cast<int32_t>(places.size()) * shape.x_count);
    if (!joined)
        return nullptr;
    int32_t* next = joined->xs;
    for (int32_t band = 0; band < shape.band_count(); ++band) {
        joined->rows[band] = {shape.rows[band].y, static_cast<uint32_t>(next - joined->xs)};
        const int32_t* const first = next;
        const std::span<const int32_t> xs = shape.band(band);
        for (const int32_t x : places)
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
    joined->x_count = static_cast<int32_t>(next - joined->xs);
    joined->rows[shape.band_count()] = {shape.y1, static_cast<uint32_t>(joined->x_count)};
    joined->rule = fill_rule::any;
    region_update_bbox(joined);
    return joined;
}

} // namespace

bool dl_box_misses_clip(rip_context* ctx, const device_box& box, int32_t dx, int32_t dy) {
    rip_path* clip = ctx->gs->clip;
    path_stroke_outline(ctx, clip);
    const pixel_extent outer(clip->box), inner(box);
    // A mark may paint one more pixel, where the box ends just behind the edge of one.
    return inner.x0 + dx > outer.x1 || inner.x1 + dx < outer.x0 || inner.y0 + dy > outer.y1 || inner.y1 + dy < outer.y0;
}

void dl_joined_pixels::clear(rip_context* ctx) {
    for (const part& p : std::exchange(parts, {}))
        ps_unref(ctx, p.pixels);
}

rip_status dl_joined_pixels::add(rip_context* ctx, region* pixels) {
    region* const kept = region_share(ctx, pixels);
    if (!kept)
        return rip_status::VMerror;
    parts.push_back({kept, 0});
    while (parts.size() > 1 && parts.end()[-2].height == parts.back().height)
        RETURN_IF_FAILED(join_last_two(ctx));
    return rip_status::ok;
}

rip_status dl_joined_pixels::join_last_two(rip_context* ctx) {
    const part last = parts.back();
    parts.pop_back();
    part& before = parts.back();
    region* const both = region_union(ctx, before.pixels, last.pixels, region_result::owned);
    ps_unref(ctx, last.pixels);
    if (!both)
        return rip_status::VMerror;
    ps_unref(ctx, std::exchange(before.pixels, both));
    ++before.height;
    return rip_status::ok;
}

rip_status dl_joined_pixels::take(rip_context* ctx, ps_owner<region*>& all) {
    while (parts.size() > 1)
        RETURN_IF_FAILED(join_last_two(ctx));
    all = {};
    if (!parts.empty())
        all = {ctx, std::exchange(parts, {}).front().pixels};
    return rip_status::ok;
}

rip_status dl_joined_pixels::fill(rip_context* ctx, dev_node* node) {
    ps_owner<region*> all;
    RETURN_IF_FAILED(take(ctx, all));
    return all ? send_filled_region(ctx, all, node) : rip_status::ok;
}

int32_t dl_tiles::dx(int32_t i, int32_t j) const {
    return whole(static_cast<double>(a) * i + static_cast<double>(c) * j + fraction.x) + moved_x;
}
int32_t dl_tiles::dy(int32_t i, int32_t j) const {
    return whole(static_cast<double>(b) * i + static_cast<double>(d) * j + fraction.y) + moved_y;
}
device_point dl_tiles::exact_place(int32_t i, int32_t j) const {
    return {static_cast<float>(static_cast<double>(a) * i + static_cast<double>(c) * j + fraction.x + moved_x),
            static_cast<float>(static_cast<double>(b) * i + static_cast<double>(d) * j + fraction.y + moved_y)};
}
void dl_tiles::move(device_point by) {
    moved_x = whole(by.x);
    moved_y = whole(by.y);
    fraction = {by.x - static_cast<float>(moved_x), by.y - static_cast<float>(moved_y)};
}

int32_t dl_tiles::distance_right(int32_t i, int32_t j) const {
    return std::abs((a != 0 ? dx(i + (a > 0 ? 1 : -1), j) : dx(i, j + (c > 0 ? 1 : -1))) - dx(i, j));
}
int32_t dl_tiles::distance_up(int32_t i, int32_t j) const {
    return std::abs((d != 0 ? dy(i, j + (d > 0 ? 1 : -1)) : dy(i + (b > 0 ? 1 : -1), j)) - dy(i, j));
}

rip_status dl_tiles::fill_placed(rip_context* ctx, region* pixels, dev_node* node) const {
    // Regions that are joined are copied again and again.
    const uint64_t edges = static_cast<uint64_t>(pixels->x_count), per_edge = joined ? 10 : 1;
    RETURN_IF_FAILED(rip_spend(ctx, platform::work_budget::per_mark + edges * per_edge));
    return joined ? joined->add(ctx, pixels) : send_filled_region(ctx, pixels, node);
}

// Where the cells of a row lie side by side, their copies of the shape are joined to one region, so that a device gets
// one fill for each row of cells.
rip_status dl_tiles::fill(rip_context* ctx, region* shape, dev_node* node) const {
    if (shape->empty())
        return rip_status::ok;
    // The cells of a row lie side by side when one of the steps is horizontal.
    const bool by_i = dy(i0, 0) == dy(i1, 0), by_j = !by_i && dx(0, 0) != dx(0, 1) && dy(0, j0) == dy(0, j1);
    const int32_t from = by_j ? j0 : i0, to = by_j ? j1 : i1, rows_from = by_j ? i0 : j0, rows_to = by_j ? i1 : j1;
    const auto at_x = [&](int32_t along, int32_t row) { return by_j ? dx(row, along) : dx(along, row); };
    const auto at_y = [&](int32_t along, int32_t row) { return by_j ? dy(row, along) : dy(along, row); };
    const int64_t columns = int64_t{to} - from + 1;
    if ((!by_i && !by_j) || columns * shape->x_count > INT32_MAX / 8) {
        for (int32_t row = rows_to; row >= rows_from; --row)
            for (int32_t along = from; along <= to; ++along) {
                region* moved = region_copy(ctx, shape);
                moved = moved ? region_translate(ctx, moved, at_x(along, row), at_y(along, row)) : nullptr;
                if (!moved)
                    return rip_status::VMerror;
                ps_holder held(ctx, moved);
                const rip_status status = fill_placed(ctx, moved, node);
                if (status != rip_status::ok)
                    return status;
            }
        return rip_status::ok;
    }

    // All rows show the same pixels, unless each begins at another place.
    const bool rows_differ = (by_j ? a : c) != 0;
    std::vector<int32_t> places(static_cast<size_t>(columns));
    region* strip = nullptr;
    int32_t strip_y = 0;
    rip_status status = rip_status::ok;
    for (int32_t row = rows_to; row >= rows_from && status == rip_status::ok; --row) {
        if (!strip || rows_differ) {
            for (int32_t along = from; along <= to; ++along)
                places[static_cast<size_t>(along - from)] = at_x(along, row);
            if (places.front() > places.back())
                std::ranges::reverse(places);
            ps_unref(ctx, std::exchange(strip, join_copies(ctx, *shape, places)));
            strip_y = 0;
        }
        const int32_t y = at_y(from, row);
        region* const moved = strip ? region_translate(ctx, strip, 0, y - strip_y) : nullptr;
        if (moved) {
            strip = moved;
            strip_y = y;
        }
        status = moved ? fill_placed(ctx, strip, node) : rip_status::VMerror;
    }
    ps_unref(ctx, strip);
    return status;
}

rip_status dl_find_seen_pixels(rip_context* ctx, const pattern_record& pattern, ps_owner<region*>& pixels) {
    constexpr double most_cells = 16;
    constexpr float margin = 4; // Cells are moved by whole pixels, and marks may reach some pixels beyond their box.
    const std::optional<device_box>& seen = pattern.tiling->seen;
    const tile_grid grid = grid_of(pattern);
    if (!seen || !std::isnormal(grid.determinant()))
        return rip_status::ok;
    const device_box box{seen->x0 - margin, seen->x1 + margin, seen->y0 - margin, seen->y1 + margin};
    const dl_tiles tiles = tiles_within(grid, box);
    if ((1.0 + tiles.i1 - tiles.i0) * (1.0 + tiles.j1 - tiles.j0) > most_cells)
        return rip_status::ok;
    ps_owner all(ctx, region_empty(ctx));
    for (int32_t j = tiles.j0; all && j <= tiles.j1; ++j)
        for (int32_t i = tiles.i0; all && i <= tiles.i1; ++i) {
            const int32_t dx = tiles.dx(i, j), dy = tiles.dy(i, j);
            const ps_owner shown(ctx, region_new_rect(ctx, whole(box.x0) - dx, whole(box.y0) - dy, whole(box.x1) - dx,
                                                      whole(box.y1) - dy));
            all = {ctx, shown ? region_union(ctx, all, shown, region_result::owned) : nullptr};
        }
    pixels = std::move(all);
    return pixels ? rip_status::ok : rip_status::VMerror;
}

std::vector<pixel_box> dl_find_seen_parts(rip_context* ctx, dev_node* node, const pixel_box& box) {
    display_list* const list = recording_list(node);
    const region* const seen = list ? list->store->seen.get() : nullptr;
    if (!seen)
        return {box};
    std::vector<pixel_box> parts;
    int64_t left_out = (int64_t{box.x1} - box.x0) * (int64_t{box.y1} - box.y0);
    for (int32_t band = 0; band < seen->band_count(); ++band) {
        const std::span<const int32_t> xs = seen->band(band);
        for (size_t k = 0; k < xs.size(); k += 2) {
            const pixel_box part{std::max(xs[k], box.x0), std::min(xs[k + 1], box.x1),
                                 std::max(seen->rows[band].y, box.y0), std::min(seen->rows[band + 1].y, box.y1)};
            if (part.x0 >= part.x1 || part.y0 >= part.y1)
                continue;
            parts.push_back(part);
            left_out -= (int64_t{part.x1} - part.x0) * (int64_t{part.y1} - part.y0);
        }
    }
    if (left_out) { // The cell is painted as if it had all pixels.
        list->store->lacks_pixels = true;
        dl_note_image(ctx, list, {float(box.x0), float(box.x1), float(box.y0), float(box.y1)});
    }
    return parts;
}

void dl_narrow_to_seen(dev_node* node, device_box& box) {
    const display_list* const list = recording_list(node);
    if (const region* const seen = list ? list->store->seen.get() : nullptr)
        box = {std::max(box.x0, static_cast<float>(seen->x0)), std::min(box.x1, static_cast<float>(seen->x1)),
               std::max(box.y0, static_cast<float>(seen->y0)), std::min(box.y1, static_cast<float>(seen->y1))};
}

rip_status pattern_tiles_play(rip_context* ctx, pattern_record* pattern, bool is_stroke, device_point moved,
                              dev_node* node) {
    RETURN_IF_FAILED(gs_push(ctx));
    ctx->gs->saved->kind = saved_kind::pattern;
    ctx->gs->mark_context = 0;
    auto* const frame = ps_push_frame<recorded_cells_frame>(ctx, 0, "@displaypattern"_n);
    if (!frame) {
        static_cast<void>(gs_restore_to(ctx, node, saved_kind::pattern));
        return rip_status::execstackoverflow;
    }
    frame->pattern = pattern;
    frame->node = node;
    frame->moved = moved;
    frame->is_stroke = is_stroke;
    return rip_status::again;
}

rip_status pattern_tiles_begin(rip_context* ctx, pattern_record* pattern, bool is_stroke, dev_node* node,
                               device_point moved) {
    constexpr uint32_t overprint_flags = paint_overprint | paint_overprint_mode;
    const tiling_data& t = *pattern->tiling;
    gstate* gs = ctx->gs;
    if (!t.cell)
        return rip_status::handled;
    rip_path* clip = gs->clip;
    path_stroke_outline(ctx, clip);
    const int32_t box[4] = {whole(std::floor(clip->box.x0)), whole(std::floor(clip->box.y0)),
                            whole(std::ceil(clip->box.x1)), whole(std::ceil(clip->box.y1))};
    if (box[0] >= box[2] || box[1] >= box[3])
        return rip_status::handled;

    tile_grid grid = grid_of(*pattern);
    const device_box& marks = t.cell->box;
    if (!std::isnormal(grid.determinant()) || marks.x0 > marks.x1)
        return rip_status::handled;
    const device_box area{static_cast<float>(box[0]), static_cast<float>(box[2]), static_cast<float>(box[1]),
                          static_cast<float>(box[3])};
    if (t.cell->takes_overprint)
        t.cell->recorded.paint_flags =
            (t.cell->recorded.paint_flags & ~overprint_flags) | (gs->paint_flags & overprint_flags);
    if (t.cell->is_fine)
        return paint_fine_cells(ctx, pattern, area, is_stroke, node);
    // Here the cells would lie if they weren't moved.
    const device_box unmoved{area.x0 - moved.x, area.x1 - moved.x, area.y0 - moved.y, area.y1 - moved.y};
    dl_tiles image_tiles = tiles_within(grid, unmoved);
    limit_cells(grid, marks);
    dl_tiles tiles = tiles_within(grid, unmoved);
    for (dl_tiles* const t : {&image_tiles, &tiles}) {
        t->area = area;
        t->move(moved);
    }
    if (tiles.i0 > tiles.i1 || tiles.j0 > tiles.j1)
        return rip_status::handled;

    tile_frame* const frame = push_tile_frame(ctx, pattern, is_stroke, node);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->paper = paper_of(ctx, node);
    frame->tiles = tiles;
    frame->image_tiles = image_tiles;
    frame->i = tiles.i0;
    frame->j = tiles.j1;
    const bool overlap = grid.cells_overlap(marks);
    frame->may_miss_pixels = t.cell->flags & dl_has_image && !overlap && tiles.is_upright();
    // A thin stroke along the edge of a turned cell would lose pixels.
    frame->shares_pixels = !(t.cell->flags & dl_has_transparency) || overlap ||
                           (!tiles.is_upright() && (t.cell->flags & dl_has_stroke || !grid.cells_abut()));
    if (!frame->shares_pixels)
        frame->repeated = choose_column(ctx, t, tiles, frame->paper);
    const bool may_fill = !overlap && gs->device_flags & dev_takes_regions;
    const bool plays_once = may_fill && may_play_once(ctx, *t.cell, image_tiles);
    const bool may_join = may_fill && !(t.cell->flags & (dl_has_image | dl_has_patterns));
    note_cells_in_list(ctx, node);
    note_missing_pixels(ctx, *t.cell, tiles, node);
    const double mark_count = marks_in_cells(ctx, *frame, grid);
    const bool has_many = mark_count > many_marks(ctx, *t.cell);
    // On the page, upright cells that don't overlap are filled in whole rows, which is the fastest way.
    const bool fills_rows = may_join && tiles.is_upright() && !(gs->device_flags & dev_recorder);
    if (has_many && !fills_rows && dl_pictured_cells::is_possible(ctx, *pattern, tiles)) {
        const rip_status status = prepare_picture(ctx, *frame);
        if (failed(status))
            ps_pop_frame(ctx);
        if (failed(status) || frame->layers)
            return failed(status) ? status : rip_status::again;
    }
    if (has_many) {
        path_stroke_outline(ctx, t.cell->clip);
        const pictured_cell picture = choose_picture(ctx, *pattern, tiles, mark_count);
        const tr_cell_picture wanted{t.cell, picture.box, picture.shown, picture.only_nested};
        if (picture.at != pictured_cell::step::none &&
            dev_ask<control::cell_picture_query>(ctx, wanted, node) == rip_status::handled) {
            frame->picture = picture;
            frame->repeated.at = repeated_column::step::none;
            return rip_status::again;
        }
    }
    // A cell of another pattern often shows a small part of very many marks. So they are painted where it is. An image
    // that fills its cells is a single mark.
    constexpr double most_recorded = 2e5;
    const bool is_one_image = plays_once && t.cell->flags & dl_has_image;
    if (display_list* const list = recording_list(node);
        mark_count > most_recorded && !is_one_image && list && list->is_pattern_cell) {
        ps_pop_frame(ctx);
        const rip_status status = dl_record_cells(ctx, list, pattern, is_stroke, moved, mark_count);
        return failed(status) ? status : rip_status::handled;
    }
    if (may_join && has_many) {
        frame->joined = frame->tiles.joined = new dl_joined_pixels;
        frame->repeated.at = repeated_column::step::none;
    } else if (!plays_once) {
        const bool takes_long = has_many || t.cell->flags & dl_has_patterns;
        if (!overlap || !takes_long)
            return rip_status::again;
        frame->seen = new dl_seen_cells;
        const rip_status status = frame->seen->find(ctx, *pattern, frame->tiles, node);
        if (!failed(status))
            return rip_status::again;
        ps_pop_frame(ctx);
        return status;
    }

    const rip_status status = play_once(ctx, *frame);
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    return rip_status::again;
}

} // namespace rip

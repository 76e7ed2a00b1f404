// Where the page lies on the medium, and the medium in the raster.
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/page/page.h"
#include "rip/page/pagedevice.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Turns the sizes, offsets and flags of the page record into matrices and pixel boxes.
// pd_default_matrix comes first: it settles the turn and writes the two matrices from which
// pd_device_box and pd_placement work. pd_clip_to_cell in turn needs the placement matrix, and the
// clip it leaves in the record is what pd_initclip hands to the current state. Lengths are in
// points until they are multiplied by resolution / 72. Conversion to pixels clamps to 2e9 either
// way, so the result fits an int32_t.
int32_t pixels(float v) { return static_cast<int32_t>(std::lround(std::clamp(v, -2e9F, 2e9F))); }

// Removes the noise of float products from an offset: 5099.9995 becomes 5100, while 5099.9 stays.
float snapped(float v) { return std::fabs(v - std::round(v)) < 0.001F ? std::round(v) : v; }

// A square counts as upright, so by itself it never calls for a turn against an upright medium.
bool landscape(const float (&size)[2]) { return size[0] > size[1]; }

// The sum is in points and in the page's own directions, before any turn.
device_point shift_of(const page_params* page) {
    return {page->margins[0] + page->page_offset[0], page->margins[1] + page->page_offset[1]};
}

} // namespace

// Needs page_size to be settled, as it places requested_size on it. It also replaces the current
// state's CTM.
rip_status pd_default_matrix(rip_context* ctx, page_params* page) {
    const rip_matrix scale{page->resolution[0] / 72, 0, 0, page->resolution[1] / 72, 0, 0};
    // A signature's sheet is the medium itself; its cells place the pages.
    const float(&asked)[2] = page->pd_flags & PD_SIGNATURE ? page->page_size : page->requested_size;
    const float w = page->page_size[0], h = page->page_size[1];

    int turn;
    // A roll adds its bias to the stored orientation, and a requested leading edge is the turn
    // itself. Otherwise the page turns once if its shape differs from the medium's, and bit 2 of
    // the bias adds half a turn: 842 by 595 on a sheet of 595 by 842 gives 1, or 3 with that bit.
    if (page->pd_flags & PD_ROLL_FED)
        turn = page->orientation + page->orientation_bias;
    else if (page->leading_edge != 255)
        turn = page->leading_edge;
    else
        turn = (landscape(asked) != landscape(page->page_size)) + (page->orientation_bias & 2);
    // Quarter turns wrap around, so the value can index the tables of four matrices below.
    turn &= 3;
    page->orientation = static_cast<uint8_t>(turn);

    float x = w / 2, y = h / 2; // where the page's centre goes
    // A hand-fed sheet may be larger than the page, so the page goes to a corner, left and bottom
    // by default. Odd turns swap its sides: a page of 400 by 600 with turn 1 has half_w 300 and
    // half_h 200.
    if (page->pd_flags & PD_MANUAL_FEED) {
        const float half_w = asked[turn & 1] / 2, half_h = asked[!(turn & 1)] / 2;
        x = page->pd_flags & PD_ALIGN_RIGHT ? w - half_w : half_w;
        y = page->pd_flags & PD_ALIGN_TOP ? h - half_h : half_h;
    }
    rip_matrix& m = page->orientation_matrix;
    // These two policies shrink the page to fit but never enlarge it, because of the 1.0 in the
    // minimum. A page of 800 by 1000 on 400 by 600 gets the smaller of 0.5 and 0.6, and from the
    // centre (200, 300) its offset becomes (0, 50).
    if (page->size_policy == 3 || page->size_policy == 4) {
        const float s = std::min({1.0F, (turn & 1 ? h : w) / asked[0], (turn & 1 ? w : h) / asked[1]});
        const float sw = s * asked[0] / 2, sh = s * asked[1] / 2;
        const rip_matrix turned[] = {{s, 0, 0, s, x - sw, y - sh},
                                     {0, s, -s, 0, x + sh, y - sw},
                                     {-s, 0, 0, -s, x + sw, y + sh},
                                     {0, -s, s, 0, x - sh, y + sw}};
        m = turned[turn];
    } else {
        // Unscaled turns. For turn 1 on a sheet 600 wide with the page centred, a point (x, y)
        // goes to (600 - y, x), so the page's origin lands at (600, 0).
        const rip_matrix turned[] = {
            {}, {0, 1, -1, 0, 2 * x, 0}, {-1, 0, 0, -1, 2 * x, 2 * y}, {0, -1, 1, 0, 0, 2 * y}};
        m = turned[turn];
    }
    // The turn is not lost here: orientation_matrix keeps it, and pd_placement applies it after
    // the cell's matrix.
    if (page->pd_flags & PD_SIGNATURE) {
        page->default_matrix = scale; // the cells place the page
    } else {
        // The turn acts first, in points, and the scale then takes the result to pixels.
        mtx_concat(page->default_matrix, m, scale);
        page->default_matrix.tx = snapped(page->default_matrix.tx);
        page->default_matrix.ty = snapped(page->default_matrix.ty);
    }
    gs_set_ctm_of(ctx, ctx->gs, page->default_matrix);
    return rip_status::ok;
}

// Computes the raster's extent, then the part of it that marks can reach. It reads default_matrix,
// so pd_default_matrix has to come before it.
rip_status pd_device_box(rip_context* ctx, page_params* page) {
    const media_source* medium = nullptr;
    if (page->pd_flags & PD_MANUAL_FEED)
        medium = &page->manual_source;
    else
        for (const media_source& source : page->sources)
            if (source.position == page->media_position)
                medium = &source;

    // The margin shift either enlarges the raster here or moves the marks in pd_placement, never
    // both. The two functions test the same pair of flags and must stay in agreement.
    const bool at_least = page->pd_flags & PD_MEDIA_AT_LEAST, shifts = !(page->pd_flags & PD_NO_MARGIN_SHIFT);
    float bbox[4] = {0, 0, page->requested_size[0], page->requested_size[1]};
    bool has_bbox = false;
    if (!(page->pd_flags & PD_NO_IMAGING_BBOX))
        if (const ps_dict* dict = ctx->gs->page_dict)
            has_bbox = ps_get_float_array(ps_dict_get(dict, "ImagingBBox"_n), bbox, 4);
    // Takes corners in the order x0, y0, x1, y1, but a pixel_box is filled as x0, x1, y0, y1.
    // Fails with rangecheck if the box can't be transformed.
    const auto in_pixels = [page](const float(&box)[4], float dx, float dy, pixel_box& result) {
        float x0 = box[0] + dx, y0 = box[1] + dy, x1 = box[2] + dx, y1 = box[3] + dy;
        if (!mtx_transform_rect(page->default_matrix, x0, y0, x1, y1))
            return rip_status::rangecheck;
        result = {pixels(x0), pixels(x1), pixels(y0), pixels(y1)};
        if (page->pd_flags & PD_MIRROR) { // pd_placement mirrors the marks in the same way.
            const int32_t width = pixels(page->resolution[0] * page->page_size[0] / 72);
            // Mirroring exchanges the ends so that x0 stays the smaller: in a width of 1000, 100
            // to 300 becomes 700 to 900.
            result = {width - result.x1, width - result.x0, result.y0, result.y1};
        }
        return rip_status::ok;
    };

    pixel_box& box = page->device_box;
    const device_point shift = shift_of(page);
    // The medium's own box wins if it isn't empty. Next comes the imaging box, where larger media
    // are accepted, and last the whole page_size.
    if (medium && medium->device_box.x0 < medium->device_box.x1) {
        box = medium->device_box;
    } else if (at_least && has_bbox) {
        if (rip_status status = in_pixels(bbox, 0, 0, box); status != rip_status::ok)
            return status;
    } else {
        float w = page->resolution[0] * page->page_size[0] / 72, h = page->resolution[1] * page->page_size[1] / 72;
        // On a roll the extent follows the scaled and turned page instead of page_size.
        // mtx_dtransform overwrites w and h, and a turn can make them negative, hence the abs
        // below.
        if (page->pd_flags & PD_ROLL_FED && (page->size_policy == 3 || page->size_policy == 4) &&
            !mtx_dtransform(page->default_matrix, page->requested_size[0], page->requested_size[1], w, h))
            return rip_status::rangecheck;
        box = {0, std::abs(pixels(w)), 0, std::abs(pixels(h))};
    }
    if (at_least && shifts) { // The medium grows on the side where the page moves away from its edge.
        // A shift of 36 points at 600 dpi gives dx = 300 and moves x0 from 0 to -300. With -36
        // points x1 grows by 300 instead, so the raster gets wider in both cases.
        const int32_t dx = pixels(shift.x * page->resolution[0] / 72), dy = pixels(shift.y * page->resolution[1] / 72);
        (dx > 0 ? box.x0 : box.x1) -= dx;
        (dy > 0 ? box.y0 : box.y1) -= dy;
    }
    // Only the far edge moves: with a granule of 8, a width of 4961 becomes 4968. This follows the
    // growth above, so the final size is the one that is a multiple.
    box.x1 = box.x0 + static_cast<int32_t>(round_up_to_multiple(box.x1 - box.x0, page->width_granule));
    box.y1 = box.y0 + static_cast<int32_t>(round_up_to_multiple(box.y1 - box.y0, page->height_granule));
    // Catches boxes that are empty or reversed, before anything is clamped to them.
    if (box.x1 <= box.x0 || box.y1 <= box.y0)
        return rip_status::rangecheck;

    pixel_box& image = page->imageable_box;
    const bool moved = has_bbox && !(at_least && shifts); // Without a box, marks may come from anywhere.
    // The shift is added only where pd_placement will move the marks by it, and only to a box that
    // the dictionary gave.
    if (rip_status status = in_pixels(bbox, moved ? shift.x : 0, moved ? shift.y : 0, image); status != rip_status::ok)
        return status;
    // The medium's clip box is the tighter limit if it has one. An imaging box wholly outside the
    // limit collapses to an empty one at its edge.
    const pixel_box& limit = medium && medium->clip_box.x0 < medium->clip_box.x1 ? medium->clip_box : box;
    image = {std::clamp(image.x0, limit.x0, limit.x1), std::clamp(image.x1, limit.x0, limit.x1),
             std::clamp(image.y0, limit.y0, limit.y1), std::clamp(image.y1, limit.y0, limit.y1)};
    return rip_status::ok;
}

// Builds the step that follows default_matrix: mirror, shift, side of the sheet and signature
// cell. Each part works on the result of those before it, so their order matters.
rip_status pd_placement(rip_context* ctx, page_params* page) {
    rip_matrix m;
    const float w = page->page_size[0], h = page->page_size[1];
    if (page->pd_flags & PD_MIRROR) {
        m.a = -1;
        m.tx = w;
    }
    if (!(page->pd_flags & PD_MEDIA_AT_LEAST) || page->pd_flags & PD_NO_MARGIN_SHIFT) {
        const device_point shift = shift_of(page);
        float dx, dy;
        // Only the direction is transformed, without the offset: with turn 1, a shift of (10, 0)
        // on the page becomes (0, 10) on the medium.
        if (!mtx_dtransform(page->orientation_matrix, shift.x, shift.y, dx, dy))
            return rip_status::rangecheck;
        m.tx += dx;
        m.ty += dy;
    }
    // The back is shifted against the front, so that the two images stay in register through the
    // sheet.
    if (page->pd_flags & PD_DUPLEX) {
        const float sx = page->image_shift[0], sy = page->image_shift[1];
        if (page->pd_flags & PD_FIRST_SIDE) {
            m.tx += sx;
            m.ty += sy;
        } else if (((page->pd_flags & PD_TUMBLE) != 0) != ((page->pd_flags & PD_BACK_TURNED) != 0)) {
            // Half a turn of the back, with the opposite shift included: for w = 600, sx = 10 and
            // tx = 0 the new tx is 610, so x goes to 610 - x.
            m.a = -m.a;
            m.d = -m.d;
            m.tx = w + sx - m.tx;
            m.ty = sy + h - m.ty;
        } else {
            m.tx -= sx;
            m.ty -= sy;
        }
    }
    if (page->pd_flags & PD_SIGNATURE) {
        rip_matrix cell;
        mtx_concat(cell, page->signature_matrices[static_cast<size_t>(page->signature_cell)], page->orientation_matrix);
        // The cell acts before the mirror, shift and side gathered in m, so these apply to the
        // sheet as a whole.
        mtx_concat(m, cell, m);
    }
    // The matrix will act on pixels, so its offsets are converted at the very end, when all of
    // them have been added in points.
    m.tx *= page->resolution[0] / 72;
    m.ty *= page->resolution[1] / 72;
    page->placement_matrix = m;
    // Cleared first, as the flag may be left from an earlier placement.
    page->pd_flags &= ~PD_PLACEMENT_IDENTITY;
    if (mtx_is_identity(m))
        page->pd_flags |= PD_PLACEMENT_IDENTITY;
    // Saved states on this page have to take up the new placement too, or a later restore would
    // bring back the old one. A copy of user_ctm is passed, so the call does not read from the
    // state it is changing.
    for (gstate* gs = ctx->gs; gs; gs = gs->saved)
        if (gs->kind != saved_kind::clipsave && gs->page_device == page)
            gs_set_ctm_of(ctx, gs, rip_matrix(gs->user_ctm));
    return rip_status::ok;
}

// Needs the placement matrix of the current cell, so pd_placement has to run first. The current
// state's own clip is not changed here.
rip_status pd_clip_to_cell(rip_context* ctx, page_params* page) {
    const rip_matrix points{page->resolution[0] / 72, 0, 0, page->resolution[1] / 72, 0, 0};
    rip_matrix m;
    mtx_concat(m, points, page->placement_matrix);
    ps_owner<rip_path*> cell;
    RETURN_IF_FAILED(path_make_rect(ctx, m, 0, 0, page->requested_size[0], page->requested_size[1], cell));
    path_stroke_outline(ctx, cell);
    if (ctx->gs->device_flags & dev_keeps_geometry) { // Such devices find clips by their history.
        cell->clip_shape = path_copy(ctx, cell, false).release();
        cell->clip_outer = path_copy(ctx, page->device_rect, true).release();
        // The region is rounded outwards, so pixels that the cell only partly covers stay in it:
        // 10.2 to 99.5 becomes 10 to 100.
        cell->region = region_new_rect(ctx, pixels(std::floor(cell->box.x0)), pixels(std::floor(cell->box.y0)),
                                       pixels(std::ceil(cell->box.x1)), pixels(std::ceil(cell->box.y1)));
        // The parts made so far already belong to `cell`, so one check after all three is enough,
        // and the owner of `cell` disposes of them.
        if (!cell->clip_shape || !cell->clip_outer || !cell->region)
            return rip_status::VMerror;
    }
    // `old` holds the previous clip until the function returns, so the comparisons below are made
    // with an object that still exists.
    const ps_owner old(ctx, std::exchange(page->imaging_clip, cell.release()));
    for (gstate* gs = ctx->gs->saved; gs; gs = gs->saved)
        if (gs->clip == old.get())
            ps_replace(ctx, gs->clip, ps_share(ctx, page->imaging_clip));
    return rip_status::ok;
}

// Replaces the current clip only when the new one has been obtained. A signature shares the
// record's clip object, because pd_clip_to_cell compares by pointer and would not recognise a
// copy.
rip_status pd_initclip(rip_context* ctx) {
    gstate* gs = ctx->gs;
    const page_params* page = gs->page_device;
    ps_owner<rip_path*> clip;
    if (!page || !page->imaging_clip)
        clip = path_seg_alloc(ctx, 0, 0, 0, 0);
    else if (page->pd_flags & PD_SIGNATURE)
        clip = ps_share(ctx, page->imaging_clip); // pd_clip_to_cell knows saved states by it.
    else
        clip = path_copy(ctx, page->imaging_clip, true);
    if (!clip)
        return rip_status::VMerror;
    ps_replace(ctx, gs->clip, std::move(clip));
    gs->state_flags &= ~state_clip_evenodd;
    return rip_status::ok;
}

// True only if ImagingBBox leaves some of the medium out. At 72 dpi on 612 by 792, the box 0 0 612
// 792 gives false and 10 10 602 782 gives true. `box` is left alone if there is no page, no such
// array or no valid transform.
bool pd_imaging_box(const rip_context& ctx, device_box& box) {
    const page_params* page = ctx.gs->page_device;
    float given[4];
    if (!page || !ps_get_float_array(ps_dict_get(ctx.gs->page_dict, "ImagingBBox"_n), given, 4) ||
        !mtx_transform_rect(page->default_matrix, given[0], given[1], given[2], given[3]))
        return false;
    // The array is ordered x0, y0, x1, y1, while the box takes both x values first.
    box = {given[0], given[2], given[1], given[3]};
    const float width = page->page_size[0] * page->resolution[0] / 72,
                height = page->page_size[1] * page->resolution[1] / 72;
    if (page->pd_flags & PD_MIRROR)
        box = {width - box.x1, width - box.x0, box.y0, box.y1};
    return box.x0 > 0 || box.y0 > 0 || box.x1 < width || box.y1 < height;
}

} // namespace rip

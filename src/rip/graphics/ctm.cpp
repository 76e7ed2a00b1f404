// The current transformation, told twice: as programs see it, and down to device pixels.
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// The page's placement in pixels (mirrored, moved, imposed), or null when it changes nothing.
const rip_matrix* placement(const gstate* gs) {
    // The result points into the page device, so it is valid only as long as that is. Without a
    // page device it is null as well.
    const page_params* page = gs->page_device;
    return page && !(page->pd_flags & PD_PLACEMENT_IDENTITY) ? &page->placement_matrix : nullptr;
}

// This and user_from_ctm are opposite directions of one relation. Whoever changes one matrix must
// call the matching function, then gs_ctm_changed.
void ctm_from_user(gstate* gs) {
    if (const rip_matrix* place = placement(gs))
        mtx_concat(gs->ctm, gs->user_ctm, *place);
    else
        gs->ctm = gs->user_ctm;
}

void user_from_ctm(gstate* gs) {
    if (const rip_matrix* place = placement(gs))
        mtx_concat_inverse(gs->user_ctm, *place, gs->ctm);
    else
        gs->user_ctm = gs->ctm;
}

void drop_scaled_font(rip_context* ctx, gstate* gs) {
    if (gs->scaled_font)
        ps_unref(ctx, reinterpret_cast<ps_object*>(gs->scaled_font));
    gs->scaled_font = nullptr;
}

// Rotations and scales leave elements a hair off whole pixels: put them right when all six are. A matrix with a small
// element, as all unrotated ones have, stays as it is.
void snap(rip_matrix& m) {
    float* const element[] = {&m.a, &m.b, &m.c, &m.d, &m.tx, &m.ty};
    int64_t farthest = 0;
    for (const float* v : element) {
        // Besides sparing unrotated matrices, this ensures that the rounding below never turns an
        // element into 0.
        if (*v > -0.5F && *v < 0.5F)
            return;
        // A pixel has 4096 steps, and the distance is taken to the nearer whole pixel: 2.9998 has
        // fraction 4095, which is 1 step away.
        const int64_t fraction = float_to_fixed12(*v) & 4095;
        farthest = std::max(farthest, fraction <= 2048 ? fraction : 4096 - fraction);
    }
    if (farthest >= 2)
        return;
    for (float* v : element)
        *v = static_cast<float>(std::trunc(*v < 0 ? *v - 0.5 : *v + 0.5));
}

} // namespace

// Refreshes what is derived from ctm: the inverse determinant, the conformal flag and the stroke
// margins. It must run after each change to ctm, or these describe the old matrix.
void gs_ctm_changed(gstate* gs) {
    const rip_matrix& m = gs->ctm;
    const auto det = static_cast<float>(double(m.a) * m.d - double(m.b) * m.c);
    // An inverse determinant of 0 marks a singular matrix, and avoids a division by zero.
    gs->ctm_inv_det = det == 0 ? 0 : static_cast<float>(1.0 / det);
    gs->paint_flags &= ~paint_ctm_conformal;
    if (mtx_is_conformal(m))
        gs->paint_flags |= paint_ctm_conformal;
    gs_stroke_margin(gs);
}

rip_matrix gs_default_matrix(const gstate* gs) {
    return gs->page_device ? gs->page_device->default_matrix : identity_matrix;
}

float gs_units_in_point(const gstate* gs) {
    const rip_matrix page = gs_default_matrix(gs);
    // The ratio of the two determinants compares areas, so its root compares lengths. With a page
    // scale of 2 and a ctm scale of 1, a point has 2 units. A singular ctm gives 0, which the next
    // line turns into 1.
    const float units = std::sqrt(std::fabs((page.a * page.d - page.b * page.c) * gs->ctm_inv_det));
    return std::isnormal(units) ? units : 1;
}

void gs_set_ctm_of(rip_context* ctx, gstate* gs, const rip_matrix& user_ctm) {
    drop_scaled_font(ctx, gs);
    gs->user_ctm = user_ctm;
    ctm_from_user(gs);
    gs_ctm_changed(gs);
}

void gs_set_ctm(rip_context* ctx, const rip_matrix& device_ctm) {
    gstate* gs = ctx->gs;
    gs->ctm = device_ctm;
    user_from_ctm(gs);
    gs_ctm_changed(gs);
}

void gs_user_ctm_edited(rip_context* ctx) {
    gstate* gs = ctx->gs;
    drop_scaled_font(ctx, gs);
    ctm_from_user(gs);
    // Only the device matrix is snapped; user_ctm keeps the exact values that the program set.
    snap(gs->ctm);
    gs_ctm_changed(gs);
}

void gs_scale_ctm(rip_context* ctx, float sx, float sy) {
    rip_matrix& m = ctx->gs->user_ctm;
    // The scale acts before the existing matrix, so tx and ty stay and the origin does not move.
    m.a *= sx;
    m.b *= sx;
    m.c *= sy;
    m.d *= sy;
    gs_user_ctm_edited(ctx);
}

void gs_translate_device(rip_context* ctx, float dx, float dy) {
    gstate* gs = ctx->gs;
    gs->ctm.tx += dx;
    gs->ctm.ty += dy;
    user_from_ctm(gs);
    gs_ctm_changed(gs);
    // The current point is held in pixels, so it must move along to keep its user coordinates.
    if (gs->has_current_point()) {
        gs->current_point.x += dx;
        gs->current_point.y += dy;
    }
}

void gs_stroke_margin(gstate* gs) {
    // A square cap's corner lies about 1.414 half widths from the line's end, which 1.5 covers. A
    // miter's tip reaches up to miter_limit half widths.
    const float cap = gs->cap() == line_cap::square ? 1.5F : 1.0F;
    const float join = gs->join() == line_join::miter ? gs->miter_limit : 1.0F;
    const float reach = std::max(cap, join) * gs->half_line_width;
    // The sum of the absolute elements bounds the shift in any direction. With a scale of 2, half
    // width 1 and miter limit 10, the margin is 2 * 10 + 2 = 22 pixels.
    gs->stroke_margin_x = (std::fabs(gs->ctm.a) + std::fabs(gs->ctm.c)) * reach + 2;
    gs->stroke_margin_y = (std::fabs(gs->ctm.b) + std::fabs(gs->ctm.d)) * reach + 2;
}

} // namespace rip

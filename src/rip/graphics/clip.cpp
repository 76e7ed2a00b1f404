// Clipping. The clip is a path, or a region standing for one; most clips are rectangles inside rectangles and never
// need a scan conversion.
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/subpixel.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Paths that reach this far beyond the clip are converted only near it.
constexpr float far_away = 1e4F;

bool fits(const region* r, fill_rule rule) { return r && (r->rule == rule || r->rule == fill_rule::any); }

bool is_rect(const rip_path* path, const region* shape) { return shape ? shape->single_rect : path_is_rect(path); }

void set_clip_rule(gstate* gs, fill_rule rule) {
    gs->state_flags &= ~state_clip_evenodd;
    if (rule == fill_rule::evenodd)
        gs->state_flags |= state_clip_evenodd;
}

// ----- clips that keep their history

bool inside(const device_box& inner, const device_box& outer) {
    return inner.x0 >= outer.x0 && inner.x1 <= outer.x1 && inner.y0 >= outer.y0 && inner.y1 <= outer.y1;
}

// path_is_rect is content with edges that fall on the same pixels.
bool is_exact_rect(const rip_path* path) {
    if (path->empty())
        return path->region && path->region->single_rect;
    return path_is_rect(path) &&
           std::ranges::all_of(path->all_slots(), [](const path_slot& s) { return s.x0 == s.x1 || s.y0 == s.y1; });
}

rip_status clip_with_history(rip_context* ctx, rip_path* path, fill_rule rule) {
    gstate* gs = ctx->gs;
    rip_path* outer = gs->clip;
    if (!path->empty())
        path_stroke_outline(ctx, path);
    else
        path->box = path->region ? box_of(path->region) : device_box{};
    if ((outer->region && outer->region->empty()) || (is_exact_rect(path) && inside(outer->box, path->box)))
        return rip_status::handled;

    ps_owner clip = path_new(ctx, 0);
    if (!clip)
        return rip_status::VMerror;
    const device_box box{std::max(path->box.x0, outer->box.x0), std::min(path->box.x1, outer->box.x1),
                         std::max(path->box.y0, outer->box.y0), std::min(path->box.y1, outer->box.y1)};
    if (box.x0 > box.x1 || box.y0 > box.y1 || (path->empty() && (!path->region || path->region->empty()))) {
        clip->region = region_empty(ctx);
    } else {
        const auto pixel = [](float v) { return static_cast<int32_t>(std::clamp(std::floor(v), -1e9F, 1e9F)); };
        clip->box = box;
        clip->region = region_new_rect(ctx, pixel(box.x0), pixel(box.y0), pixel(box.x1) + 1, pixel(box.y1) + 1);
        if (clip->region)
            clip->region->rule = fill_rule::any;
    }
    clip->flags |= path_box_valid;
    clip->clip_shape = path_copy(ctx, path, path->empty()).release();
    if (!clip->region || !clip->clip_shape)
        return rip_status::VMerror;
    clip->clip_shape_rule = rule;
    clip->clip_outer = outer; // with the state's reference
    gs->clip = clip.release();
    set_clip_rule(gs, fill_rule::nonzero);
    return rip_status::ok;
}

// The pixels that all shapes of the history have in common, as a path without segments. Null: out of memory.
ps_owner<rip_path*> history_as_region(rip_context* ctx, const rip_path* clip) {
    ps_owner result = path_copy(ctx, clip, true);
    for (; result && clip && !result->region->empty(); clip = clip->clip_outer) {
        const ps_owner shape = path_copy(ctx, clip->clip_shape ? clip->clip_shape : clip, true);
        ps_owner<region*> pixels;
        if (!shape ||
            path_to_region(ctx, shape, clip->clip_shape_rule, result->region, result->region, pixels) != rip_status::ok)
            return {};
        const region* const common = region_intersect(ctx, pixels, result->region, region_result::borrowed);
        if (!common)
            return {};
        ps_owner own(ctx, common->empty() ? region_empty(ctx) : region_copy(ctx, common));
        if (!own)
            return {};
        if (!own->empty())
            own->rule = fill_rule::any;
        result->box = box_of(own);
        ps_replace(ctx, result->region, std::move(own));
    }
    return result;
}

// Tells whether the nonzero rule fills the same pixels of the shape as its own rule does.
bool fills_by_winding(rip_context* ctx, rip_path* shape, fill_rule rule) {
    if (rule != fill_rule::evenodd)
        return rule == fill_rule::nonzero;
    ps_owner<region*> odd, wound;
    return path_to_region(ctx, shape, rule, nullptr, nullptr, odd) == rip_status::ok &&
           path_to_region(ctx, shape, fill_rule::nonzero, nullptr, nullptr, wound) == rip_status::ok &&
           region_equal(odd, wound);
}

// A rectangle, or the one shape that all rectangles leave whole, is exact; only the rest needs pixels.
ps_owner<rip_path*> history_as_path(rip_context* ctx, const rip_path* clip) {
    if (clip->region->empty())
        return path_copy(ctx, clip, true);
    const rip_path* only = nullptr;
    for (const rip_path* step = clip; step; step = step->clip_outer) {
        const rip_path* shape = step->clip_shape ? step->clip_shape : step;
        if (is_exact_rect(shape))
            continue;
        if (only || !inside(shape->box, clip->box) || !fills_by_winding(ctx, step->clip_shape, step->clip_shape_rule))
            return history_as_region(ctx, clip);
        only = shape;
    }
    return only ? path_copy(ctx, only, true)
                : path_seg_alloc(ctx, clip->box.x0, clip->box.y0, clip->box.x1, clip->box.y1);
}

// The pixels are those of the whole path, if they are known already.
rip_status clip_to_path(rip_context* ctx, rip_path* given, fill_rule rule, region* pixels) {
    gstate* gs = ctx->gs;
    ps_owner clip = given->flags & path_user_cached ? path_copy(ctx, given, false) : ps_share(ctx, given);
    if (!clip)
        return rip_status::VMerror;
    ps_replace(ctx, gs->clip, std::move(clip));
    set_clip_rule(gs, rule);
    rip_path* const path = gs->clip;
    if ((path->empty() && path->region) || fits(path->region, rule))
        return rip_status::ok;
    ps_unref(ctx, std::exchange(path->region, nullptr));
    // A list that is being recorded may never ask for the pixels.
    if (gs->device_flags & dev_interprets && !path_is_rect(path))
        return rip_status::ok;
    ps_owner made = ps_share(ctx, pixels);
    if (!made)
        RETURN_IF_FAILED(path_to_region_plain(ctx, path, rule, nullptr, nullptr, made));
    path->region = made.release();
    return rip_status::ok;
}

// True if no shape within the box has pixels outside the rectangle. The pixels of a slanted rectangle are fewer than
// its box has, and a shape that ends next to the edge of a pixel may paint the one behind it.
bool holds_pixels_within(const region& rect, const device_box& box) {
    constexpr float margin = static_cast<float>(settling_distance + 1) / whole_pixel;
    const device_box outer = box_of(&rect);
    return inside({box.x0 - margin, box.x1 + margin, box.y0 - margin, box.y1 + margin}, outer);
}

// Blanks leave no more than their markers in a path.
bool outlines_blanks(const rip_path& path) {
    const auto is_marker = [](path_op op) { return op == path_op::glyph || op == path_op::move; };
    return !path.empty() && std::all_of(path.ops, path.ops + path.count, is_marker);
}

} // namespace

rip_status gs_clip_set_path(rip_context* ctx, rip_path* path, fill_rule rule) {
    return clip_to_path(ctx, path, rule, nullptr);
}

rip_status gs_clip_with_path(rip_context* ctx, rip_path* path, fill_rule rule) {
    gstate* gs = ctx->gs;
    if (gs->device_flags & dev_keeps_geometry)
        return clip_with_history(ctx, path, rule);
    rip_path* clip = gs->clip;
    region* shape = fits(path->region, rule) ? path->region : nullptr;
    if ((clip->region && clip->region->empty()) || (shape && shape == clip->region))
        return rip_status::handled;

    if (!path->empty())
        path_stroke_outline(ctx, path);
    else if (shape)
        path->box = box_of(shape);
    const device_box &inner = path->box, &outer = clip->box;
    const fill_rule old_rule = gs->clip_rule();
    if (is_rect(clip, clip->region) && !is_rect(path, shape) && inside(inner, outer) &&
        (!clip->region || holds_pixels_within(*clip->region, inner)))
        return gs_clip_set_path(ctx, path, rule);

    // A cell, a form or an image is often clipped to its own box once more. As pixels, such a clip would no longer move
    // with a turned cell.
    if (!clip->empty() && !is_rect(clip, clip->region) && quad_encloses(*path, *clip))
        return rip_status::handled;

    ps_owner<region*> converted;
    const bool reaches_far = inner.x1 > outer.x1 + far_away || inner.x0 < outer.x0 - far_away ||
                             inner.y1 > outer.y1 + far_away || inner.y0 < outer.y0 - far_away;
    if (!shape) {
        ps_owner<region*> limit;
        if (reaches_far) {
            limit = {ctx, region_new_rect(ctx, static_cast<int32_t>(std::floor(outer.x0)) - 1,
                                          static_cast<int32_t>(std::floor(outer.y0)) - 1,
                                          static_cast<int32_t>(std::ceil(outer.x1)) + 1,
                                          static_cast<int32_t>(std::ceil(outer.y1)) + 1)};
            if (!limit)
                return rip_status::VMerror;
        }
        if (rip_status status = path_to_region_plain(ctx, path, rule, limit, limit, converted);
            status != rip_status::ok)
            return status;
        shape = converted;
    }
    if (!clip->region) {
        ps_owner<region*> pixels;
        RETURN_IF_FAILED(path_to_region_plain(ctx, clip, old_rule, nullptr, nullptr, pixels));
        clip->region = pixels.release();
    }

    region* common = region_intersect(ctx, shape, clip->region, region_result::borrowed);
    if (!common)
        return rip_status::VMerror;
    constexpr uint64_t per_row = 7;
    RETURN_IF_FAILED(rip_spend(ctx, per_row * static_cast<uint64_t>(shape->row_count + clip->region->row_count)));
    if (region_equal(common, clip->region))
        return rip_status::handled;
    if (region_equal(common, shape) && !path->empty() && !reaches_far && inner.y0 >= outer.y0 && inner.y1 <= outer.y1)
        return clip_to_path(ctx, path, rule, converted);

    ps_owner result = path_new(ctx, 0);
    if (!result)
        return rip_status::VMerror;
    result->region = common == shape ? region_copy(ctx, common) : region_share(ctx, common);
    if (!result->region)
        return rip_status::VMerror;
    if (!result->region->empty()) // the empty one is everybody's
        result->region->rule = fill_rule::any;
    result->box = box_of(result->region);
    result->flags |= path_box_valid;
    ps_replace(ctx, gs->clip, std::move(result));
    set_clip_rule(gs, fill_rule::nonzero);
    return rip_status::ok;
}

rip_status gs_clip(rip_context* ctx, fill_rule rule) {
    ps_owner path = ps_share(ctx, ctx->gs->path);
    if (outlines_blanks(*path)) {
        // Nothing shows through them. Yet as text they would clip nothing away in a written PDF, as ISO 32000 has it.
        path = path_new(ctx, 0);
        if (!path)
            return rip_status::VMerror;
    } else if (path->flags & path_box_fixed) {
        // The clip is no longer bound to the box that setbbox gave the path.
        path = path_copy(ctx, path, true);
        if (!path)
            return rip_status::VMerror;
        path->flags &= ~path_box_fixed;
    }
    if (path->empty() && !path->region) {
        path->region = region_empty(ctx);
        if (!path->region)
            return rip_status::VMerror;
        rule = fill_rule::nonzero;
    }
    const rip_status clipped = gs_clip_with_path(ctx, path, rule);
    if (clipped == rip_status::handled)
        return rip_status::ok;
    if (failed(clipped))
        return clipped;
    return send_clip_path(ctx, path, rule);
}

rip_status gs_initclip(rip_context* ctx) {
    gstate* gs = ctx->gs;
    ps_owner<rip_path*> clip;
    RETURN_IF_FAILED(dev_ask<control::initial_clip>(ctx, clip));
    if (!clip && gs->page_device)
        clip = ps_share(ctx, gs->page_device->imaging_clip);
    if (!clip)
        clip = path_seg_alloc(ctx, 0, 0, 0, 0);
    if (!clip)
        return rip_status::VMerror;
    ps_replace(ctx, gs->clip, std::move(clip));
    set_clip_rule(gs, fill_rule::nonzero);
    return send_clip(ctx, reason_initclip);
}

rip_status gs_clippath(rip_context* ctx) {
    gstate* gs = ctx->gs;
    ps_owner made = gs->clip->clip_shape ? history_as_path(ctx, gs->clip) : path_copy(ctx, gs->clip, true);
    if (!made)
        return rip_status::VMerror;
    if (made->empty() && gs->clip->clip_shape && !made->region->empty())
        made->clip_outer = ps_share(ctx, gs->clip).release(); // Whoever fills the path under this clip needs no pixels.
    ps_replace(ctx, gs->path, std::move(made));
    const rip_path* const path = gs->path;
    gs->state_flags &= ~state_current_point;
    for (uint32_t i = path->count; i-- > 0;)
        if (path->ops[i] != path_op::move && path->ops[i] != path_op::glyph) {
            gs->current_point = gs->subpath_start = {path->slots[i].x1, path->slots[i].y1};
            gs->state_flags |= state_current_point;
            break;
        }
    return rip_status::ok;
}

rip_status gs_newpath(rip_context* ctx) {
    gstate* gs = ctx->gs;
    gs->state_flags &= ~state_current_point;
    ps_owner path = path_new(ctx, 0);
    if (!path)
        return rip_status::VMerror;
    ps_replace(ctx, gs->path, std::move(path));
    return rip_status::ok;
}

} // namespace rip

// Clipping. The clip is a path, or a region standing for one; most clips are rectangles inside rectangles and never
// need a scan conversion.
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Paths that reach this far beyond the clip are converted only near it.
constexpr float far_away = 1e6F;

bool fits(const region* r, fill_rule rule) { return r && (r->rule == rule || r->rule == fill_rule::any); }

bool is_rect(const rip_path* path, const region* shape) { return shape ? shape->single_rect : path_is_rect(path); }

void set_clip(rip_context* ctx, rip_path* path) { // takes over the reference
    gstate* gs = ctx->gs;
    rip_path* old = gs->clip;
    gs->clip = path;
    ps_unref(ctx, old);
}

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

    rip_path* clip = path_new(ctx, 0);
    if (!clip)
        return rip_status::VMerror;
    ps_holder held(ctx, clip);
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
    clip->clip_shape = path_copy(ctx, path, path->empty());
    if (!clip->region || !clip->clip_shape)
        return rip_status::VMerror;
    clip->clip_shape_rule = rule;
    clip->clip_outer = outer; // with the state's reference
    gs->clip = held.release().as<rip_path>();
    set_clip_rule(gs, fill_rule::nonzero);
    return rip_status::ok;
}

// The pixels that all shapes of the history have in common, as a path without segments. Null: out of memory.
rip_path* history_as_region(rip_context* ctx, const rip_path* clip) {
    rip_path* result = path_copy(ctx, clip, true);
    for (; result && clip && !result->region->empty(); clip = clip->clip_outer) {
        rip_path* shape = path_copy(ctx, clip->clip_shape ? clip->clip_shape : clip, true);
        ps_holder held_shape(ctx, shape);
        region *pixels = nullptr, *common = nullptr;
        if (shape &&
            path_to_region(ctx, shape, clip->clip_shape_rule, result->region, result->region, pixels) == rip_status::ok)
            common = region_intersect(ctx, pixels, result->region, region_result::borrowed);
        if (common)
            common = common->empty() ? region_empty(ctx) : region_copy(ctx, common);
        ps_unref(ctx, pixels);
        if (!common) {
            ps_unref(ctx, result);
            return nullptr;
        }
        if (!common->empty())
            common->rule = fill_rule::any;
        ps_unref(ctx, std::exchange(result->region, common));
        result->box = box_of(common);
    }
    return result;
}

// Tells whether the nonzero rule fills the same pixels of the shape as its own rule does.
bool fills_by_winding(rip_context* ctx, rip_path* shape, fill_rule rule) {
    if (rule != fill_rule::evenodd)
        return rule == fill_rule::nonzero;
    region *odd = nullptr, *wound = nullptr;
    const bool same = path_to_region(ctx, shape, rule, nullptr, nullptr, odd) == rip_status::ok &&
                      path_to_region(ctx, shape, fill_rule::nonzero, nullptr, nullptr, wound) == rip_status::ok &&
                      region_equal(odd, wound);
    ps_unref(ctx, odd);
    ps_unref(ctx, wound);
    return same;
}

// A rectangle, or the one shape that all rectangles leave whole, is exact; only the rest needs pixels.
rip_path* history_as_path(rip_context* ctx, const rip_path* clip) {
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
rip_status clip_to_path(rip_context* ctx, rip_path* path, fill_rule rule, region* pixels) {
    gstate* gs = ctx->gs;
    if (path->flags & path_user_cached) {
        path = path_copy(ctx, path, false);
        if (!path)
            return rip_status::VMerror;
    } else {
        ps_ref(path);
    }
    set_clip(ctx, path);
    set_clip_rule(gs, rule);
    if ((path->empty() && path->region) || fits(path->region, rule))
        return rip_status::ok;
    ps_unref(ctx, path->region);
    path->region = nullptr;
    // A list that is being recorded may never ask for the pixels.
    if (gs->device_flags & dev_interprets && !path_is_rect(path))
        return rip_status::ok;
    if (pixels) {
        ps_ref(pixels);
        path->region = pixels;
        return rip_status::ok;
    }
    return path_to_region_plain(ctx, path, rule, nullptr, nullptr, path->region);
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
    if (is_rect(clip, clip->region) && !is_rect(path, shape) && inner.x0 >= outer.x0 && inner.x1 <= outer.x1 &&
        inner.y0 >= outer.y0 && inner.y1 <= outer.y1)
        return gs_clip_set_path(ctx, path, rule);

    // A cell, a form or an image is often clipped to its own box once more. As pixels, such a clip would no longer move
    // with a turned cell.
    if (!clip->empty() && !is_rect(clip, clip->region) && quad_encloses(*path, *clip))
        return rip_status::handled;

    region* converted = nullptr;
    const bool reaches_far = inner.x1 > outer.x1 + far_away || inner.x0 < outer.x0 - far_away ||
                             inner.y1 > outer.y1 + far_away || inner.y0 < outer.y0 - far_away;
    if (!shape) {
        region* limit = nullptr;
        if (reaches_far) {
            limit = region_new_rect(
                ctx, static_cast<int32_t>(std::floor(outer.x0)) - 1, static_cast<int32_t>(std::floor(outer.y0)) - 1,
                static_cast<int32_t>(std::ceil(outer.x1)) + 1, static_cast<int32_t>(std::ceil(outer.y1)) + 1);
            if (!limit)
                return rip_status::VMerror;
        }
        ps_holder held_limit(ctx, limit);
        if (rip_status status = path_to_region_plain(ctx, path, rule, limit, limit, converted);
            status != rip_status::ok)
            return status;
        shape = converted;
    }
    ps_holder held(ctx, converted);
    if (!clip->region)
        if (rip_status status = path_to_region_plain(ctx, clip, old_rule, nullptr, nullptr, clip->region);
            status != rip_status::ok)
            return status;

    region* common = region_intersect(ctx, shape, clip->region, region_result::borrowed);
    if (!common)
        return rip_status::VMerror;
    constexpr uint64_t per_row = 20;
    RETURN_IF_FAILED(rip_spend(ctx, per_row * static_cast<uint64_t>(shape->row_count + clip->region->row_count)));
    if (region_equal(common, clip->region))
        return rip_status::handled;
    if (region_equal(common, shape) && !path->empty() && !reaches_far && inner.y0 >= outer.y0 && inner.y1 <= outer.y1)
        return clip_to_path(ctx, path, rule, converted);

    rip_path* result = path_new(ctx, 0);
    if (!result)
        return rip_status::VMerror;
    result->region = common == shape ? region_copy(ctx, common) : region_share(ctx, common);
    if (!result->region) {
        ps_unref(ctx, result);
        return rip_status::VMerror;
    }
    if (!result->region->empty()) // the empty one is everybody's
        result->region->rule = fill_rule::any;
    result->box = box_of(result->region);
    result->flags |= path_box_valid;
    set_clip(ctx, result);
    set_clip_rule(gs, fill_rule::nonzero);
    return rip_status::ok;
}

rip_status gs_clip(rip_context* ctx, fill_rule rule) {
    gstate* gs = ctx->gs;
    rip_path* path = gs->path;
    if (outlines_blanks(*path)) {
        // Nothing shows through them, but readers of a written document may leave such text out of the clip.
        path = path_new(ctx, 0);
        if (!path)
            return rip_status::VMerror;
    } else if (path->flags & path_box_fixed) {
        // The clip is no longer bound to the box that setbbox gave the path.
        path = path_copy(ctx, path, true);
        if (!path)
            return rip_status::VMerror;
        path->flags &= ~path_box_fixed;
    } else {
        ps_ref(path);
    }
    ps_holder held(ctx, path);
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
    rip_path* clip = nullptr;
    if (rip_status status = dev_ask<control::initial_clip>(ctx, clip); failed(status))
        return status;
    if (!clip && gs->page_device && gs->page_device->imaging_clip) {
        clip = gs->page_device->imaging_clip;
        ps_ref(clip);
    }
    if (!clip)
        clip = path_seg_alloc(ctx, 0, 0, 0, 0);
    if (!clip)
        return rip_status::VMerror;
    set_clip(ctx, clip);
    set_clip_rule(gs, fill_rule::nonzero);
    return send_clip(ctx, reason_initclip);
}

rip_status gs_clippath(rip_context* ctx) {
    gstate* gs = ctx->gs;
    rip_path* path = gs->clip->clip_shape ? history_as_path(ctx, gs->clip) : path_copy(ctx, gs->clip, true);
    if (!path)
        return rip_status::VMerror;
    if (path->empty() && gs->clip->clip_shape && !path->region->empty()) {
        ps_ref(gs->clip); // Whoever fills the path under this clip needs no pixels.
        path->clip_outer = gs->clip;
    }
    ps_unref(ctx, gs->path);
    gs->path = path;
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
    rip_path* path = path_new(ctx, 0);
    if (!path)
        return rip_status::VMerror;
    ps_unref(ctx, gs->path);
    gs->path = path;
    return rip_status::ok;
}

} // namespace rip

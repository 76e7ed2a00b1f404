// How calls travel along the device chain: each `send_` function finds the device that takes the call.
#include "rip/graphics/device.h"

#include "rip/graphics/displaylist.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// The first node from here on that has the operation and none of the state bits in `passed`.
template<class Slot> dev_node* find(dev_node* node, Slot dev_class::*slot, uint32_t passed = dev_disabled) {
    // A node is skipped when it lacks the operation or has even one of the passed bits. With
    // passed as 0 the state doesn't count, and disabled nodes are found as well.
    while (node && (!(node->dev.*slot) || node->dev.state & passed))
        node = node->next;
    return node;
}

// An operation that no node takes counts as done, so callers needn't know what the chain can do.
// The device gets its own node as the last argument and thus knows its place in the chain.
template<class Slot, class... Args>
rip_status call(rip_context* ctx, dev_node* node, Slot dev_class::*slot, uint32_t passed, Args... args) {
    node = find(node, slot, passed);
    return node ? (node->dev.*slot)(ctx, args..., node) : rip_status::ok;
}

dev_node* chain(const rip_context* ctx) { return ctx->gs->device_chain; }

} // namespace

// Plain colours go past devices that skip colours as well as disabled ones. Patterns take the way
// of send_pattern(), except for the case below.
rip_status send_colour(rip_context* ctx, dev_reason reason, dev_node* node) {
    const colour_record& colour = ctx->gs->colour;
    if (!colour.is_pattern())
        return call(ctx, node, &dev_class::colour, dev_disabled | dev_skips_colour, reason);
    // "@pattern" goes when it is told of no pattern, and the marks would be black. Before a pattern has been chosen, it
    // has to stay and to paint nothing.
    dev_node* taker = colour.pattern ? nullptr : find(node, &dev_class::pattern, 0);
    // Only the first node with a pattern operation is asked, disabled or not. If it isn't flagged
    // dev_pattern, the missing pattern is announced through send_pattern() like a real one.
    if (taker && taker->dev.flags & dev_pattern)
        return dev_ask<control::pattern_colour>(ctx, taker);
    return send_pattern(ctx, reason, colour.pattern, node);
}

// Disabled devices hear of the next ones too: they keep up with the state.
rip_status send_overprint(rip_context* ctx, dev_reason reason, dev_node* node) {
    return call(ctx, node, &dev_class::overprint, 0, reason);
}
rip_status send_halftone(rip_context* ctx, dev_reason reason, dev_node* node) {
    return call(ctx, node, &dev_class::halftone, 0, reason);
}
rip_status send_transfer(rip_context* ctx, dev_reason reason, dev_node* node) {
    return call(ctx, node, &dev_class::transfer, 0, reason);
}
rip_status send_clip(rip_context* ctx, dev_reason reason, dev_node* node) {
    return call(ctx, node, &dev_class::clip, 0, reason);
}
rip_status send_render_page(rip_context* ctx, dev_node* node) { return call(ctx, node, &dev_class::render_page, 0); }
rip_status send_font(rip_context* ctx, dev_reason reason, dev_node* node) {
    return call(ctx, node, &dev_class::font, 0, reason);
}
rip_status send_gstate_event(rip_context* ctx, int32_t event, dev_node* node) {
    return call(ctx, node, &dev_class::gstate_event, 0, event);
}

// From here on the operations paint or prepare painting, so disabled devices are passed over,
// unlike with the state notices above.
rip_status send_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    return call(ctx, node, &dev_class::set_path, dev_disabled, path, rule);
}
rip_status send_region(rip_context* ctx, region* shape, dev_node* node) {
    return call(ctx, node, &dev_class::set_region, dev_disabled, shape);
}
rip_status send_fill(rip_context* ctx, dev_node* node) { return call(ctx, node, &dev_class::fill, dev_disabled); }
rip_status send_stroke(rip_context* ctx, dev_node* node) { return call(ctx, node, &dev_class::stroke, dev_disabled); }
rip_status send_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    return call(ctx, node, &dev_class::glyphs, dev_disabled, run);
}
rip_status send_image_end(rip_context* ctx, dev_node* node) {
    return call(ctx, node, &dev_class::image_end, dev_disabled);
}

// This doesn't go through call(), which takes its arguments by value and would copy the frame.
rip_status send_text(rip_context* ctx, const text_frame& text, dev_node* node) {
    node = find(node, &dev_class::text);
    return node ? node->dev.text(ctx, text, node) : rip_status::ok;
}

// The taker is looked up first, so that no stages are inserted where nobody wants the image. If
// inserting them fails, no device is told that the image begins.
rip_status send_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    node = find(node, &dev_class::image_begin);
    if (!node)
        return rip_status::ok;
    if (rip_status status = upcalls.insert_image_stages(ctx, image, node); failed(status))
        return status;
    // The filters took the node's place.
    return call(ctx, node, &dev_class::image_begin, dev_disabled, image);
}

// The state is ignored here: the first node with the operation gets the data even if it is
// disabled, whereas the begin and the end of an image pass such nodes over.
rip_status send_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    node = find(node, &dev_class::image_data, 0);
    return node ? node->dev.image_data(ctx, image, node) : rip_status::ok;
}

// An object goes whole to a device that has paint_object, or else it is played from the first
// node. The search ends at the latest at a base or null device.
rip_status send_paint_object(rip_context* ctx, display_list* object, const line_state* recorded, line_state* current,
                             dev_node* node) {
    dev_node* const start = node;
    // Only the state of the first node counts. If it skips objects, the loop passes every device
    // before the next base or null one, even those that have paint_object.
    const bool skips = start && start->dev.state & dev_skips_objects;
    while (node && !(node->dev.paint_object && !skips) && !(node->flags & (dev_base | dev_null)))
        node = node->next;
    // This must come before the next test, so that a null device ends the matter even if it has
    // paint_object. The object isn't played at all, and the caller can tell that from the status.
    if (node && node->flags & dev_null)
        return rip_status::handled;
    if (node && node->dev.paint_object)
        return object->play(ctx, object, recorded, current, node->dev.paint_object, node);
    // Nobody takes the object whole, so it is played without a paint_object function, and from the
    // node where the search began, not from the one where it ended.
    return object->play(ctx, object, recorded, current, nullptr, start);
}

// The state of the first node decides whether a taker is sought at all. If that node is disabled
// or skips objects, or if no node has the operation, dev_push_pattern() gets the pattern along
// with the starting node.
rip_status send_pattern(rip_context* ctx, dev_reason reason, pattern_record* pattern, dev_node* node) {
    const bool passed_over = node && node->dev.state & (dev_disabled | dev_skips_objects);
    dev_node* device = passed_over ? nullptr : find(node, &dev_class::pattern, 0);
    if (device)
        return device->dev.pattern(ctx, reason, pattern, device);
    return dev_push_pattern(ctx, pattern, false, node);
}

rip_status send_colour(rip_context* ctx, dev_reason reason) { return send_colour(ctx, reason, chain(ctx)); }
rip_status send_overprint(rip_context* ctx, dev_reason reason) { return send_overprint(ctx, reason, chain(ctx)); }
rip_status send_transfer(rip_context* ctx, dev_reason reason) { return send_transfer(ctx, reason, chain(ctx)); }
rip_status send_fill(rip_context* ctx) { return send_fill(ctx, chain(ctx)); }
rip_status send_stroke(rip_context* ctx) { return send_stroke(ctx, chain(ctx)); }
rip_status send_clip(rip_context* ctx, dev_reason reason) { return send_clip(ctx, reason, chain(ctx)); }
rip_status send_glyphs(rip_context* ctx, glyph_run run) { return send_glyphs(ctx, run, chain(ctx)); }
rip_status send_image_begin(rip_context* ctx, image_record* image) { return send_image_begin(ctx, image, chain(ctx)); }
rip_status send_image_end(rip_context* ctx) { return send_image_end(ctx, chain(ctx)); }
rip_status send_image_data(rip_context* ctx, image_record* image) { return send_image_data(ctx, image, chain(ctx)); }
rip_status send_font(rip_context* ctx, dev_reason reason) { return send_font(ctx, reason, chain(ctx)); }
rip_status send_pattern(rip_context* ctx, dev_reason reason, pattern_record* pattern) {
    return send_pattern(ctx, reason, pattern, chain(ctx));
}
rip_status send_gstate_event(rip_context* ctx, int32_t event) { return send_gstate_event(ctx, event, chain(ctx)); }
rip_status send_text(rip_context* ctx, const text_frame& text) { return send_text(ctx, text, chain(ctx)); }
// Devices that only hand text on don't count, although send_text() would stop at them. So this is
// true only if some other enabled device in the chain takes text.
bool dev_text_possible(const rip_context* ctx) {
    return find(chain(ctx), &dev_class::text, dev_disabled | dev_hands_text_on) != nullptr;
}

// The object brings both line states itself: the one it was recorded with, and the one that
// changes during replay.
rip_status send_paint_object(rip_context* ctx, display_list* object) {
    return send_paint_object(ctx, object, &object->recorded, &object->replayed, chain(ctx));
}

// ----- path and paint in one

namespace {

// A path without segments may still carry its shape as a region, and that has to be painted.
bool paints_nothing(const rip_path* path) { return path->empty() && !path->region; }

// All three are needed: the devices must allow culling, the path's box must be up to date, and
// there must be a clip to compare it with.
bool may_cull(const gstate* gs, const rip_path* path) {
    return gs->device_flags & dev_culls && path->flags & path_box_valid && gs->clip;
}

// Boxes that don't meet may still share the pixel between them.
bool share_no_pixel(const device_box& a, const device_box& b, float margin_x, float margin_y) {
    // It isn't enough for v to be greater, it must also lie in a later pixel. With an end of 10.2,
    // a v of 10.7 is still in pixel 10 and doesn't count, but 11.0 does.
    const auto beyond = [](float v, float end) { return v > end && std::floor(v) > std::floor(end); };
    // One axis with a gap is enough. The margins widen a, which leaves the same gap as widening b
    // would.
    return beyond(a.x0 - margin_x, b.x1) || beyond(b.x0, a.x1 + margin_x) || beyond(a.y0 - margin_y, b.y1) ||
           beyond(b.y0, a.y1 + margin_y);
}

// Rounding may take a shape into the next pixel: devices that paint pixels look at those.
rip_status outside_clip(rip_context* ctx, rip_path* path, fill_rule rule, bool& outside) {
    const gstate* gs = ctx->gs;
    // The result is set on every way out, so callers may read it whatever the status. Nothing is
    // culled while erasing.
    outside = may_cull(gs, path) && !gs->erasing() && share_no_pixel(gs->clip->box, path->box, 0, 0);
    if (!outside || !(gs->device_flags & dev_base))
        return rip_status::ok;
    // The boxes lie apart here, so the regions can only take that verdict back. Shapes whose boxes
    // meet the clip never pay for the conversion.
    ps_owner<region*> clip, shape;
    // What can't be converted can't be painted either.
    if (path_to_region(ctx, gs->clip, gs->clip_rule(), nullptr, nullptr, clip) == rip_status::ok &&
        path_to_region(ctx, path, rule, nullptr, nullptr, shape) == rip_status::ok)
        outside = region_bbox_disjoint(clip, shape);
    return rip_status::ok;
}

bool stroke_paints(const gstate* gs, const rip_path* path) {
    if (paints_nothing(path))
        return false;
    // Without round caps, a path of one entry shows only if that is a line with two different
    // ends. A line from 10 5 to 10 5 gives the other caps no direction, while round ones make a
    // dot of it.
    if (path->count == 1 && gs->cap() != line_cap::round) {
        const path_slot& s = path->slots[0];
        if (path->ops[0] != path_op::line || (s.x0 == s.x1 && s.y0 == s.y1))
            return false;
    }
    // A stroke reaches beyond its path, hence the margins. With a clip that ends at x = 100 and a
    // margin of 3, a path that begins at 102.5 is kept, and one that begins at 104.2 is dropped.
    return !may_cull(gs, path) || !share_no_pixel(gs->clip->box, path->box, gs->stroke_margin_x, gs->stroke_margin_y);
}

rip_status send_marked_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    // The guard lasts only while the path is sent. It is gone before the fill or stroke that
    // follows.
    mark_context_guard guard(ctx->gs);
    return send_path(ctx, path, rule, node);
}

} // namespace

// The path and the fill start from the same node, one after the other. Any status but ok from the
// path, even one that is no error, keeps the fill from being sent and goes back to the caller.
rip_status send_filled_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    if (paints_nothing(path))
        return rip_status::ok;
    bool outside;
    // A shape outside the clip ends here with ok: it is painted, but nothing of it shows.
    if (rip_status status = outside_clip(ctx, path, rule, outside); status != rip_status::ok || outside)
        return status;
    const rip_status status = send_marked_path(ctx, path, rule, node);
    return status == rip_status::ok ? send_fill(ctx, node) : status;
}

rip_status send_stroked_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    if (!stroke_paints(ctx->gs, path))
        return rip_status::ok;
    const rip_status status = send_marked_path(ctx, path, rule, node);
    return status == rip_status::ok ? send_stroke(ctx, node) : status;
}

// Nothing is culled here, not even an empty path. Clipping to that leaves nothing to paint on, so
// the device has to hear of it.
rip_status send_clip_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    rip_status status;
    {
        // The block ends the guard before the clip is announced.
        mark_context_guard guard(ctx->gs);
        status = send_path_or_region(ctx, path, rule, node);
    }
    return status == rip_status::ok ? send_clip(ctx, reason_setup, node) : status;
}

// The shape is not compared with the clip. It may be null only if there is no node.
rip_status send_filled_region(rip_context* ctx, region* shape, dev_node* node) {
    if (!node || shape->empty())
        return rip_status::ok;
    const rip_status status = send_region(ctx, shape, node);
    return status == rip_status::ok ? send_fill(ctx, node) : status;
}

rip_status send_filled_path(rip_context* ctx, rip_path* path, fill_rule rule) {
    return send_filled_path(ctx, path, rule, chain(ctx));
}
rip_status send_stroked_path(rip_context* ctx, rip_path* path, fill_rule rule) {
    return send_stroked_path(ctx, path, rule, chain(ctx));
}
rip_status send_clip_path(rip_context* ctx, rip_path* path, fill_rule rule) {
    return send_clip_path(ctx, path, rule, chain(ctx));
}

// A region is sent only if the first node takes regions and the path has no segments. Otherwise
// the path itself goes out.
rip_status send_path_or_region(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    if (!node || !(node->flags & dev_takes_regions) || !path->empty())
        return send_path(ctx, path, rule, node);
    region* shape = path->region;
    const auto by_winding = [](fill_rule r) { return r == fill_rule::nonzero || r == fill_rule::evenodd; };
    // A region with content fits as it is. An empty one must suit every rule, or be a single
    // rectangle with both rules among nonzero and evenodd, which agree on a rectangle.
    const bool fits = shape && (!shape->empty() || shape->rule == fill_rule::any ||
                                (shape->single_rect && by_winding(rule) && by_winding(shape->rule)));
    if (!fits) {
        // The new region is made before the old one is let go, so the path keeps what it had if
        // memory is short. Afterwards the path owns the new one.
        shape = region_empty(ctx);
        if (!shape)
            return rip_status::VMerror;
        ps_unref(ctx, std::exchange(path->region, shape));
    }
    return send_region(ctx, shape, node);
}

// ----- control requests

rip_status send_control(rip_context* ctx, const control_request& request) {
    // Requests may come before there is a graphics state, and then there is no chain to ask.
    return ctx->gs ? send_control(ctx, request, chain(ctx)) : rip_status::ok;
}

// A request that no enabled device takes still gives ok, so that status alone doesn't prove that
// anybody answered.
rip_status send_control(rip_context* ctx, const control_request& request, dev_node* node) {
    node = find(node, &dev_class::control);
    return node ? node->dev.control(ctx, request, node) : rip_status::ok;
}

} // namespace rip

// "@pattern": stands in front of the devices that mark while the colour is a pattern. It clips to the shape of each
// mark and paints the pattern there.
#include "rip/colour/planes.h"
#include "rip/displaylist/tiles.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/stroke.h"
#include "rip/graphics/transparency.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/shading.h"
#include "rip/raster/marks.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace rip {

namespace {

// Holds back the shape of a mark until the device hears how to mark it, then queues a frame that
// clips to the shape and paints the pattern through it. The handlers for paths, regions and
// stencil rows fill this state. Fill, stroke, clip and the end of an image take the shape out
// again, so that it serves one mark. The work itself is done later, step by step, in paint_frame,
// which holds its own references to pattern and path. What it paints goes to the device below,
// past this one.
struct pattern_state {
    pattern_record* pattern;  // counted
    ps_owner<rip_path*> path; // of the next mark
    ps_owner<region*> shape;  // or this
    fill_rule rule;
    bool image_passes;
};

pattern_state& state_of(const dev_node* node) { return *static_cast<pattern_state*>(node->data); }
dev_node* below(const dev_node* node) { return node->next; }

// The new reference is taken before the old one is dropped, so setting the same pattern again
// can't free it. Null leaves the device without a pattern.
void set_pattern(rip_context* ctx, pattern_state& s, pattern_record* pattern) {
    pattern_ref(pattern);
    pattern_unref(ctx, std::exchange(s.pattern, pattern));
}

void forget_shape(pattern_state& s) {
    s.path = {};
    s.shape = {};
}

// Rounds outwards, so that pixels touched only in part are counted: 2.3 to 5.1 becomes 2 to 6. The
// clamp comes before the cast, because converting a float beyond the range of int32_t is
// undefined. Mind the order of the members: pixel_box has both x values first.
pixel_box box_around(const device_box& b) {
    const auto whole = [](float v) { return static_cast<int32_t>(std::clamp(v, -device_limit, device_limit)); };
    return {whole(std::floor(b.x0)), whole(std::ceil(b.x1)), whole(std::floor(b.y0)), whole(std::ceil(b.y1))};
}

pixel_box box_of_clip(rip_context* ctx) {
    rip_path* clip = ctx->gs->clip;
    if (const region* r = clip->region)
        return {r->x0, r->x1, r->y0, r->y1};
    // Without a region the path's own box has to do. This call comes before the box is read, as it
    // does for the bounds in find_parts.
    path_stroke_outline(ctx, clip);
    return box_around(clip->box);
}

// The colour beneath the pattern becomes the current one.
void leave_pattern_space(rip_context* ctx, colour_record& c) {
    if (!c.is_pattern())
        return;
    c.flags &= ~uint32_t{cspace_pattern};
    pattern_unref(ctx, std::exchange(c.pattern, nullptr));
    // The second item of the array is the space beneath: [/Pattern /DeviceRGB] leaves /DeviceRGB.
    // A plain name or an array of one item has none, and the space stays as it is. The item gets
    // its own reference before the array that holds it is given up.
    if (ps_is_array(c.space) && c.space.as<ps_array>()->length > 1) {
        ps_replace(ctx, c.space, ps_ref(c.space.as<ps_array>()->items[1]));
    }
}

// The graphics state is clipped first, and the device at `node` hears of it only if that gave ok.
rip_status clip_with(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    const rip_status status = gs_clip_with_path(ctx, path, rule);
    if (status != rip_status::ok)
        return accepted(status);
    return send_clip_path(ctx, path, rule, node);
}

// True while transfer functions, black generation or undercolour removal are in force.
bool has_sampled_functions(const gstate& gs) {
    if (!gs.params)
        return false;
    const auto* const tables = gs.params->entries;
    // Tests the whole run of slots from the first to the last inclusive, hence the + 1. The
    // parameters between these two have to stay next to each other in the numbering.
    return std::any_of(tables + param_transfer_red, tables + param_undercolor_removal + 1,
                       [](const slot_table* table) { return table != nullptr; });
}

// They belong to the marks of a coloured cell, not to the shape that the cells fill.
rip_status drop_sampled_functions(rip_context* ctx) {
    return has_sampled_functions(*ctx->gs) ? gs_params_invalidate(ctx, ctx->gs, sampled_param_bits) : rip_status::ok;
}

// ----- one mark painted with the pattern

struct paint_frame {
    // A shading goes through the steps in this order; a tiling jumps from box to restore. The
    // first one must be save, since paint() leaves `at` unset and relies on zero meaning save.
    enum class step : uint8_t { save, clip, box, background, find_parts, shade, end_group, restore, finished };
    ps_owner<ps_dict*> dictionary;
    ps_owner<pattern_record*> pattern;
    // The device below the pattern device. Clips, colours and marks of this frame go there.
    dev_node* node;
    ps_owner<rip_path*> path;   // the shape
    ps_owner<rip_path*> bounds; // of what a shading has to cover, or null: the clip
    fill_rule rule;
    step at;
    bool is_stroke; // The path is the outline of a stroke.
    bool saved, in_group;
    // Taken from the back, one box for each call of shade().
    std::vector<pixel_box> unshaded; // The shading has still to be painted here.
    rip_status result;

    // Goes on until a step fails or answers `again`, which lets other frames run first. The next
    // call continues from `at`. That is why the clip step moves `at` on, and shade() takes its box
    // off the list, before the call that may answer so: otherwise the work would be done twice.
    ps_value run(cont_frame& frame) {
        while (at != step::finished) {
            const rip_status status = next(frame.ctx);
            if (status == rip_status::again)
                return status;
            if (failed(status))
                return status;
        }
        return result;
    }

    // handled: there is nothing to paint.
    rip_status next(rip_context* ctx) {
        const rip_status status = step_now(ctx);
        if (status != rip_status::handled)
            return status;
        // A group that has been opened must be ended before the graphics state is restored. Before
        // that point, restoring is all there is to do.
        at = in_group ? step::end_group : step::restore;
        return rip_status::ok;
    }

    rip_status step_now(rip_context* ctx) {
        gstate* gs = ctx->gs;
        switch (at) {
        case step::save:
            at = step::clip;
            RETURN_IF_FAILED(gs_push(ctx));
            // Set only after the push has succeeded, so that leave() never restores a level that
            // this frame didn't save.
            saved = true;
            // The restore step and leave() look for this kind, and so get back to this level.
            gs->saved->kind = saved_kind::pattern;
            gs->mark_context = 0;
            return rip_status::ok;
        case step::clip:
            at = step::box;
            return clip_with(ctx, path, rule, node);
        case step::box: {
            if (gs->clip->region && gs->clip->region->empty())
                return rip_status::handled;
            if (pattern->pattern_type == 1) {
                // The cells are painted by what pattern_tiles_begin sets up. When this frame runs
                // again, only the restore is left.
                at = step::restore;
                leave_pattern_space(ctx, gs->colour);
                // The cells of paint type 2 have no colours of their own and are marked in the one
                // beneath the pattern, so the device has to be told of it.
                if (pattern->tiling->paint_type == 2)
                    RETURN_IF_FAILED(send_colour(ctx, reason_setup, node));
                else
                    RETURN_IF_FAILED(drop_sampled_functions(ctx));
                return pattern_tiles_begin(ctx, pattern, is_stroke, node);
            }
            const shading_record& s = *pattern->shading;
            // A mesh without any patches still shows its background, if it has one.
            if (is_empty_mesh(s) && !s.has_background)
                return rip_status::handled;
            at = step::background;
            // The pattern's box narrows the clip further, and so limits the background as well as
            // the shading.
            return pattern->box_path ? clip_with(ctx, pattern->box_path, fill_rule::nonzero, node) : rip_status::ok;
        }
        case step::background:
            return paint_background(ctx);
        case step::find_parts:
            at = step::shade;
            return find_parts(ctx);
        // `at` stays here until the list is empty, so this step runs once for each box and once
        // more to move on.
        case step::shade:
            if (!unshaded.empty())
                return accepted(shade(ctx));
            at = step::end_group;
            return rip_status::ok;
        case step::end_group:
            at = step::restore;
            // Cleared before the device is asked: if the answer is `handled`, next() then goes to
            // restore and not back to this step.
            in_group = false;
            return dev_ask<control::group_end>(ctx, no_mask, node);
        case step::restore:
            at = step::finished;
            // Cleared first, so that leave() doesn't restore a second time if this fails.
            saved = false;
            return gs_restore_to(ctx, node, saved_kind::pattern);
        case step::finished:
            break;
        }
        return rip_status::ok;
    }

    rip_status paint_background(rip_context* ctx) {
        gstate* gs = ctx->gs;
        // The pattern's box may have left nothing of the mark. No group is open yet, so next()
        // goes straight to restore.
        if (gs->clip->region && gs->clip->region->empty())
            return rip_status::handled;
        leave_pattern_space(ctx, gs->colour);
        const shading_record& s = *pattern->shading;
        const bool rgb = (s.colour.flags & cspace_code) == cspace_rgb;
        tr_group_params group{rgb ? 3 : -1, -1,
                              tr_group_isolated | tr_group_opaque | tr_group_of_pattern |
                                  (is_stroke ? tr_group_stroke : 0)};
        RETURN_IF_FAILED(dev_ask<control::group_begin>(ctx, group, node));
        // From here on the group is open. Both values are set before the background is painted, so
        // that `handled` from there still ends the group.
        in_group = true;
        at = step::find_parts;
        if (!s.has_background)
            return rip_status::ok;
        // The background's colour holds only within this inner gsave. The steps that follow find
        // the colour as it was.
        gsave_guard guard(ctx);
        RETURN_IF_FAILED(guard.status());
        RETURN_IF_FAILED(colour_copy(ctx, gs->colour, true, s.colour));
        if (has_sampled_functions(*gs) || s.background_transferred) // The pattern may have been made under others.
            colour_derive_from_tables(ctx, gs->colour);
        RETURN_IF_FAILED(send_colour(ctx, reason_setup, node));
        rip_path* clip = gs->clip;
        // The clip is by now the mark within the pattern's box, so filling it paints just the
        // background that shows. A clip that consists only of a region is sent as one, any other
        // as a path with its own rule.
        RETURN_IF_FAILED(clip->empty() && clip->region ? send_filled_region(ctx, clip->region, node)
                                                       : send_filled_path(ctx, clip, gs->clip_rule(), node));
        return guard.finish();
    }

    rip_status find_parts(rip_context* ctx) {
        pixel_box visible = box_of_clip(ctx);
        if (bounds) {
            path_stroke_outline(ctx, bounds);
            const pixel_box mark = box_around(bounds->box);
            // The part common to both boxes: a clip from 0 to 100 and a mark from 40 to 160 leave
            // 40 to 100.
            visible = {std::max(visible.x0, mark.x0), std::min(visible.x1, mark.x1), std::max(visible.y0, mark.y0),
                       std::min(visible.y1, mark.y1)};
        }
        // The upper edges are exclusive, so equal edges mean an empty box. The group is open here,
        // and next() ends it.
        if (visible.x0 >= visible.x1 || visible.y0 >= visible.y1)
            return rip_status::handled;
        unshaded = dl_find_seen_parts(ctx, node, visible);
        return rip_status::ok;
    }

    rip_status shade(rip_context* ctx) {
        const pixel_box part = unshaded.back();
        unshaded.pop_back();
        // Shadings are computed with at least 8 bits, even where the devices have fewer.
        const int bits = std::max(dev_chain_precision(ctx, ctx->gs->device_chain), 8);
        // The shading's type is the index into the table of painters, whose order has to follow
        // the types.
        return shading_tolerate(ctx, shading_painters[pattern->shading->type](ctx, pattern, part, node, bits));
    }

    // Undoes the gsave when the frame ends early, for example after an error. The status of this
    // restore is dropped.
    void leave(rip_context* ctx) const {
        if (saved)
            static_cast<void>(gs_restore_to(ctx, node, saved_kind::pattern));
    }
};

rip_status paint(rip_context* ctx, const pattern_state& s, dev_node* node, const ps_owner<rip_path*>& path,
                 fill_rule rule, const ps_owner<rip_path*>& bounds, bool is_stroke = false) {
    // Without a pattern the mark is dropped, and that is no error.
    if (!s.pattern)
        return rip_status::ok;
    auto* frame = ps_push_frame<paint_frame>(ctx, 0, "@paintpattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    // The device may be given another pattern before the frame runs, so the frame keeps this one
    // and its dictionary alive.
    frame->pattern = ps_share(ctx, s.pattern);
    frame->dictionary = ps_share(ctx, s.pattern->dictionary);
    frame->node = node;
    frame->path = path;
    frame->rule = rule;
    frame->bounds = bounds;
    frame->is_stroke = is_stroke;
    // Nothing has been painted yet. Callers must hand this status on, so that the frame gets its
    // turn.
    return rip_status::again;
}

// ----- the device

rip_status pattern_open(rip_context* ctx, dev_node* node) {
    node->data = mem_new<pattern_state>(ctx);
    return node->data ? rip_status::ok : rip_status::VMerror;
}

rip_status pattern_close(rip_context* ctx, dev_node* node) {
    pattern_state& s = state_of(node);
    forget_shape(s);
    set_pattern(ctx, s, nullptr);
    return rip_status::ok;
}

rip_status pattern_set_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    pattern_state& s = state_of(node);
    s.path = ps_share(ctx, path);
    s.shape = {};
    s.rule = rule;
    return rip_status::ok;
}

rip_status pattern_set_region(rip_context* ctx, region* shape, dev_node* node) {
    pattern_state& s = state_of(node);
    // Shared before the old shape is dropped: if this fails, the state is unchanged. `rule` isn't
    // touched, and so belongs to an earlier path; pattern_fill doesn't use it for regions.
    region* kept = region_share(ctx, shape);
    if (!kept)
        return rip_status::VMerror;
    s.path = {};
    s.shape = {ctx, kept};
    return rip_status::ok;
}

// The shape goes on to the devices behind.
rip_status pass_shape(rip_context* ctx, pattern_state& s, dev_node* node) {
    rip_status status = rip_status::ok;
    if (s.path)
        status = send_path(ctx, s.path, s.rule, below(node));
    else if (s.shape)
        status = send_region(ctx, s.shape, below(node));
    // The shape is used up even when the device behind has refused it. Without a shape, nothing is
    // sent and the result is ok.
    forget_shape(s);
    return status;
}

rip_status pattern_fill(rip_context* ctx, dev_node* node) {
    pattern_state& s = state_of(node);
    // While erasing, the mark goes on as a plain fill and the pattern isn't used.
    if (ctx->gs->erasing()) {
        const rip_status status = pass_shape(ctx, s, node);
        return status == rip_status::ok ? send_fill(ctx, below(node)) : status;
    }
    ps_owner path = std::exchange(s.path, {});
    fill_rule rule = s.rule;
    if (!path && s.shape) {
        path = path_of_region(ctx, s.shape.release());
        rule = fill_rule::nonzero;
        if (!path)
            return rip_status::VMerror;
    }
    // The path serves as clip and as bounds, so a shading is computed only for the box around the
    // mark.
    return path ? paint(ctx, s, below(node), path, rule, path) : rip_status::ok;
}

// Finds the shape that a stroke clips the pattern to. The outline of the thinnest lines has no area, and would be lost
// between two rows of pixels. So they clip to the pixels that they paint in a plain colour.
rip_status shape_of_stroke(rip_context* ctx, rip_path* path, ps_owner<rip_path*>& shape) {
    if (!stroke_is_thin(ctx) || ctx->gs->device_flags & dev_keeps_geometry) {
        shape = stroke_to_path(ctx, path);
    } else {
        ps_owner<region*> pixels; // They may belong to a cache, and keep their rule there.
        RETURN_IF_FAILED(path_to_region(ctx, path, fill_rule::stroke, ctx->gs->clip->region, nullptr, pixels));
        // The rule is changed on a copy, since the region found may be shared with a cache.
        region* const own = region_copy(ctx, pixels);
        if (own)
            own->rule = fill_rule::any;
        shape = path_of_region(ctx, own);
    }
    return shape ? rip_status::ok : rip_status::VMerror;
}

rip_status pattern_stroke(rip_context* ctx, dev_node* node) {
    pattern_state& s = state_of(node);
    ps_owner<rip_path*> outline;
    if (const ps_owner path = std::exchange(s.path, {})) {
        RETURN_IF_FAILED(shape_of_stroke(ctx, path, outline));
    } else if (s.shape) {
        outline = path_of_region(ctx, s.shape.release());
    } else {
        return rip_status::ok;
    }
    // No bounds are given, so a shading covers the box of the clip, which has been narrowed to the
    // outline by then. Nonzero keeps the places where parts of the outline overlap in the same
    // direction.
    return outline ? paint(ctx, s, below(node), outline, fill_rule::nonzero, {}, true) : rip_status::VMerror;
}

// A clip is not painted.
rip_status pattern_clip(rip_context* ctx, dev_reason reason, dev_node* node) {
    const rip_status status = pass_shape(ctx, state_of(node), node);
    return status == rip_status::ok ? send_clip(ctx, reason, below(node)) : status;
}

// All glyphs of a run show the pattern through one clip.
rip_status pattern_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    region* all = nullptr;
    RETURN_IF_FAILED(region_of_glyphs(ctx, run, all));
    const ps_owner path = path_of_region(ctx, all);
    if (!path)
        return rip_status::VMerror;
    return paint(ctx, state_of(node), below(node), path, fill_rule::nonzero, path);
}

// ----- images: stencils are marks, others have colours of their own

rip_status pattern_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    pattern_state& s = state_of(node);
    // Remembered for the data and the end of this image, which must go the same way as its
    // beginning.
    s.image_passes = image->kind != image_kind::stencil;
    if (s.image_passes)
        return send_image_begin(ctx, image, below(node));
    // An empty path, to which pattern_image_data adds the runs of each row. Nothing is painted
    // before the end of the image.
    s.path = path_new(ctx, 64);
    s.shape = {};
    return s.path ? rip_status::ok : rip_status::VMerror;
}

rip_status pattern_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    pattern_state& s = state_of(node);
    if (s.image_passes)
        return send_image_data(ctx, image, below(node));
    if (!s.path || !image->has_mask_row)
        return rip_status::ok;
    // The row's runs are added to what is, for a moment, the current path.
    gstate* gs = ctx->gs;
    // Adding to the path moves the current point and may change the flags. They are kept here and
    // put back below, whether or not the row could be added, so the job's own path isn't
    // disturbed.
    const device_point point = gs->current_point, start = gs->subpath_start;
    const uint32_t flags = gs->state_flags;
    rip_path* const current = std::exchange(gs->path, s.path.release());
    const rip_status status = path_add_mask_row(ctx, {image->row_place(), image->mask_width, image->mask_row_data});
    // Takes back whatever path the graphics state holds after the row, and returns the job's path
    // to its place.
    s.path = {ctx, std::exchange(gs->path, current)};
    gs->current_point = point;
    gs->subpath_start = start;
    gs->state_flags = flags;
    return status;
}

rip_status pattern_image_end(rip_context* ctx, dev_node* node) {
    pattern_state& s = state_of(node);
    // Reset for the next image while it is read.
    if (std::exchange(s.image_passes, false))
        return send_image_end(ctx, below(node));
    const ps_owner path = std::exchange(s.path, {});
    if (!path || path->empty())
        return rip_status::ok;
    // The runs show the pixels whose centres they hold, as in a plain colour. All that they touch would be too bold.
    RETURN_IF_FAILED(path_make_region(ctx, path, true));
    return paint(ctx, s, below(node), path, fill_rule::nonzero, path);
}

rip_status pattern_changed(rip_context* ctx, dev_reason, pattern_record* pattern, dev_node* node) {
    set_pattern(ctx, state_of(node), pattern);
    const rip_status status = send_control(ctx, {control::pattern_colour, pattern, 0}, below(node));
    // Only a null pattern that the devices below didn't refuse goes on to dev_push_pattern.
    if (failed(status) || pattern)
        return accepted(status);
    return dev_push_pattern(ctx, nullptr, true, node);
}

rip_status pattern_control(rip_context* ctx, const control_request& request, dev_node* node) {
    // A new pattern colour from a device above ends here and isn't sent on. Every other request
    // passes through.
    if (request.code != control::pattern_colour)
        return send_control(ctx, request, below(node));
    set_pattern(ctx, state_of(node), request.as<control::pattern_colour>());
    return rip_status::ok;
}

} // namespace

const dev_class pattern_device = {
    .name = "@pattern",
    .flags = dev_filter | dev_compares_all | dev_pattern,
    .state = 0,
    .set_path = pattern_set_path,
    .set_region = pattern_set_region,
    .fill = pattern_fill,
    .stroke = pattern_stroke,
    .clip = pattern_clip,
    .glyphs = pattern_glyphs,
    .image_begin = pattern_image_begin,
    .image_end = pattern_image_end,
    .image_data = pattern_image_data,
    .open = pattern_open,
    .close = pattern_close,
    .pattern = pattern_changed,
    .control = pattern_control,
};

} // namespace rip

// "@formdisplaylist" and "@patterndisplaylist": record what a form's or a pattern cell's procedure marks. And the way
// back: such a list drawn at another place.
#include "rip/colour/blend.h"
#include "rip/colour/colour.h"
#include "rip/displaylist/devices.h"
#include "rip/displaylist/list.h"
#include "rip/displaylist/player.h"
#include "rip/graphics/pattern.h"
#include "rip/images/merge.h"
#include "rip/kernel/vm.h"
#include "rip/transparency/compositor.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// The cell takes the colour in force where it is painted.
bool uncoloured(const dev_node* node) { return node->flags & dev_no_transfer; }

// How many bytes a new list may keep in memory before it spills to a file.
uint64_t memory_for_new_list(rip_context* ctx) {
    // A setting of -1 gives a limit of 0, a positive one is the limit itself, and any other stands
    // for a quarter of mem_reserved. A total above 0 cuts this to what is left of it: with 1000 in
    // all and 900 in use at most 100 remain, and with 1200 in use 0, not a negative number that
    // would wrap around as unsigned.
    const int64_t each = ctx->params.disp_list_spill_bytes, all = ctx->params.disp_list_total_spill_bytes;
    if (each == -1)
        return 0;
    const uint64_t limit = each > 0 ? static_cast<uint64_t>(each) : mem_reserved(ctx) / 4;
    if (all <= 0)
        return limit;
    return std::min(limit, static_cast<uint64_t>(std::max<int64_t>(all - dl_total_bytes(ctx), 0)));
}

rip_status form_open(rip_context* ctx, dev_node* node) {
    rip_status error = rip_status::ok;
    display_list* list = dl_form_list_new(ctx, &error);
    if (!list)
        return error;
    node->data = list;
    list->play = dl_list_play;
    dl_store& s = *list->store;
    s.budget.limit = memory_for_new_list(ctx);
    s.share_pictures(std::string(ctx->params.disp_list_spill_file.as<ps_string>()->text()), s.budget.limit);
    s.open_spaces = tr_open_spaces::within_page();

    // The state in which the procedure starts is that of whoever draws the list.
    gstate* gs = ctx->gs;
    s.line = *gs;
    s.halftone = gs->halftone;
    s.transfer = gs->transfer_samples;
    s.keep(s.halftone);
    s.keep(s.transfer);
    s.clips[0] = {ps_share(ctx, gs->clip), gs->state_flags & state_clip_evenodd, {}};
    s.next_clip = 1;
    list->clip = gs->clip;
    ps_ref(list->clip);
    return rip_status::ok;
}

// The colour isn't recorded here. colour_due just notes that it has changed, so several changes in
// a row cost no more than one.
rip_status form_colour(rip_context*, dev_reason, dev_node* node) {
    if (!uncoloured(node) && list_of(node))
        list_of(node)->store->colour_due = true;
    return rip_status::ok;
}

rip_status form_overprint(rip_context*, dev_reason, dev_node* node) {
    if (list_of(node))
        list_of(node)->flags |= dl_has_overprint;
    return rip_status::ok;
}

// The state is compared when a mark needs it.
rip_status form_screen(rip_context*, dev_reason, dev_node* node) {
    return uncoloured(node) ? rip_status::undefined : rip_status::ok;
}

rip_status form_clip(rip_context*, dev_reason, dev_node*) { return rip_status::ok; }

// Notes that the procedure chose a font of its own before it showed any text.
rip_status form_font(rip_context*, dev_reason reason, dev_node* node) {
    if (list_of(node) && reason == reason_setup && !(list_of(node)->flags & dl_has_glyphs))
        list_of(node)->flags |= dl_font_changed;
    return rip_status::ok;
}

rip_status form_set_path(rip_context*, rip_path* path, fill_rule rule, dev_node* node) {
    if (list_of(node))
        dl_set_path(list_of(node), path, rule);
    return rip_status::ok;
}

rip_status form_set_region(rip_context*, region* shape, dev_node* node) {
    return list_of(node) ? dl_set_region(list_of(node), shape) : rip_status::ok;
}

rip_status form_fill(rip_context* ctx, dev_node* node) {
    return list_of(node) ? dl_record_paint(ctx, list_of(node), paint_fill) : rip_status::ok;
}

rip_status form_stroke(rip_context* ctx, dev_node* node) {
    return list_of(node) ? dl_record_paint(ctx, list_of(node), paint_stroke) : rip_status::ok;
}

rip_status form_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    return list_of(node) ? dl_record_glyphs(ctx, list_of(node), run) : rip_status::ok;
}

rip_status form_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    if (!list_of(node))
        return rip_status::ok;
    // An image brings colours of its own, which an uncoloured cell can't take. A stencil gives a
    // shape alone, so it is let through.
    if (uncoloured(node) && image->kind != image_kind::stencil)
        return rip_status::undefined;
    return dl_record_image_begin(ctx, list_of(node), image, false);
}

rip_status form_image_end(rip_context* ctx, dev_node* node) {
    return list_of(node) ? dl_record_image_end(ctx, list_of(node)) : rip_status::ok;
}

rip_status form_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    return list_of(node) ? dl_record_image_data(ctx, list_of(node), image) : rip_status::ok;
}

// Patterns are painted into the list: their matrix belongs to this form. An uncoloured cell takes the shape of shadings
// alone.
rip_status form_pattern(rip_context* ctx, dev_reason, pattern_record* pattern, dev_node* node) {
    const bool is_used = pattern && (!uncoloured(node) || pattern->shading);
    return is_used ? dev_push_pattern(ctx, pattern, false, node) : rip_status::ok;
}

rip_status form_blend(rip_context* ctx, const blend_params& params, dev_node* node) {
    return blend_render(ctx, params, node);
}

rip_status form_blend_shaped(rip_context* ctx, const blend_params& params, dev_node* node) {
    return blend_render_shaped(ctx, params, 1.0F, node);
}

rip_status form_event(rip_context* ctx, int32_t event, dev_node* node) {
    return list_of(node) ? dl_record_marker(ctx, list_of(node), event) : rip_status::ok;
}

// A pattern draws its cells one by one if any request is recorded with them.
list_use use_in_cell(control request) {
    // Each row of the included table becomes a case that returns the row's last column. There is
    // no default, so that compilers can warn of a request without a row. A number outside the
    // table is passed on.
    switch (request) {
#define ROW(name, number, record, page, cell)                                                                          \
    case control::name:                                                                                                \
        return list_use::cell;
#include "rip/graphics/control.inc"
#undef ROW
    }
    return list_use::pass;
}

bool is_usual(const tr_params& params) { return tr_is_plain(params) && !params.alpha_is_shape && params.text_knockout; }

// Passes a request to the next node, drops it, or deals with it here. Cases that return from the
// switch are settled at once in the list or its store. Those that leave it by a break are
// recorded, to be repeated when the list is drawn.
rip_status form_control(rip_context* ctx, const control_request& request, dev_node* node) {
    display_list* list = list_of(node);
    if (const auto* query = request.as<control::colorant_query>(); query && list) // The groups around it count, too.
        RETURN_IF_FAILED(list->store->open_spaces.answer(ctx, *query));
    const list_use use = use_in_cell(request.code);
    if (use == list_use::pass)
        return send_control(ctx, request, node->next);
    if (use == list_use::drop || !list)
        return rip_status::ok;
    dl_store& s = *list->store;
    dl_follow_groups(ctx, list, request);
    switch (request.code) {
    case control::initial_clip:
        *request.as<control::initial_clip>() = ps_share(ctx, list->clip);
        return rip_status::ok;
    case control::list_clip: {
        auto* clip = request.as<control::list_clip>();
        // The new clip gets its reference before the old one is released, so that nothing is lost
        // if both are the same object.
        ps_ref(clip);
        ps_unref(ctx, std::exchange(list->clip, clip));
        // With this set, dl_list_play doesn't clip to the list's clip again.
        list->marks_inside_clip = true;
        return rip_status::ok;
    }
    case control::list_is_pattern:
        list->is_pattern_cell = true;
        return rip_status::ok;
    case control::pattern_list_begin: {
        const tiling_data& t = *request.as<control::pattern_list_begin>()->tiling;
        const rip_matrix& m = t.cell_state.ctm;
        // Steps along device x and y exist only for cells that lie upright or are turned by 90
        // degrees. One term of each sum is then 0: with a = 2, d = -3, b = c = 0, x_step = 10 and
        // y_step = 5 the steps are 20 and 15.
        if ((m.b == 0 && m.c == 0) || (m.a == 0 && m.d == 0))
            s.cell_steps = {std::fabs(m.a * t.x_step) + std::fabs(m.c * t.y_step),
                            std::fabs(m.b * t.x_step) + std::fabs(m.d * t.y_step)};
        return dl_find_seen_pixels(ctx, *request.as<control::pattern_list_begin>(), s.seen);
    }
    case control::list_identity:
        list->id = *request.as<control::list_identity>();
        return rip_status::ok;
    case control::form_list_end:
    case control::pattern_list_end:
        *request.as<control::form_list_end, control::pattern_list_end>() = list; // with the node's reference
        // Whoever asked owns the list now. The node forgets it without giving up a reference, and
        // `list` and `s` stay valid for the steps below.
        node->data = nullptr;
        for (dl_stream* stream : {&s.records, &s.pictures->samples, &s.mask_samples})
            stream->end_writing(ctx);
        s.end_recording();
        list->bytes = static_cast<int64_t>(sizeof(display_list) + sizeof(dl_store)) + s.bytes();
        return rip_status::ok;
    case control::pattern_colour:
        s.colour_due |= !uncoloured(node);
        return rip_status::ok;
    case control::transparency_params: {
        const auto& params = *request.as<control::transparency_params>();
        // Cells begin with plain marks, and can be repeated quickly if nothing else is said.
        if (list->is_pattern_cell && !(list->flags & dl_has_controls) && is_usual(params))
            return rip_status::ok;
        if (params.mode != blend_mode::normal)
            list->flags |= dl_has_blending;
        break;
    }
    default:
        break;
    }
    return dl_record_control(ctx, list, request);
}

// Both list devices share these methods and differ in their names alone. What tells a pattern's
// cell from a form is the request list_is_pattern, which dev_push_display_list sends after it has
// pushed the device.
constexpr dev_class recorder(const char* name) {
    return {
        .name = name,
        .flags = dev_recorder | dev_data_object | dev_base | dev_filter,
        .state = 0,
        .colour = form_colour,
        .overprint = form_overprint,
        .halftone = form_screen,
        .transfer = form_screen,
        .set_path = form_set_path,
        .set_region = form_set_region,
        .fill = form_fill,
        .stroke = form_stroke,
        .clip = form_clip,
        .glyphs = form_glyphs,
        .image_begin = form_image_begin,
        .image_end = form_image_end,
        .image_data = form_image_data,
        .open = form_open,
        .font = form_font,

        .pattern = form_pattern,
        .blend = form_blend,
        .blend_shaped = form_blend_shaped,
        .control = form_control,
        .gstate_event = form_event,
    };
}

// ----- drawing a list

struct list_frame {
    // The stage is the step that run takes next. It moves on before a step that must not be done
    // twice, so a run that is called again after an early return goes on behind that step.
    enum class stage : uint8_t { draw, unset_pattern, restore, restored };
    std::unique_ptr<dl_player> player;
    dev_node* node;
    stage at;
    rip_status result;

    // Plays the list, then takes back the state that dl_list_play saved. While the player returns
    // `again`, the stage stays at draw. Once it is done, even with an error, the steps that
    // restore still follow, and its result is handed on at the end.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        rip_status status;
        switch (at) {
        case stage::draw:
            result = player->run();
            if (result == rip_status::again)
                return result;
            at = stage::unset_pattern;
            [[fallthrough]];
        case stage::unset_pattern:
            at = stage::restore;
            status = dev_ask<control::replay_grestore_begin>(ctx, node);
            if (failed(status))
                return status;
            [[fallthrough]];
        case stage::restore:
            at = stage::restored;
            status = gs_restore_to(ctx, node, saved_kind::replay);
            if (status != rip_status::ok)
                return status;
            [[fallthrough]];
        case stage::restored:
            status = dev_ask<control::replay_grestore_end>(ctx, node);
            return failed(status) ? status : result;
        }
        return rip_status::ok;
    }

    // Restores the saved state if run hasn't come to that, for example after replay_grestore_begin
    // failed. From stage `restored` on it was already tried, and a second time could reach the
    // state that an outer list has saved.
    void leave(rip_context* ctx) const {
        if (at < stage::restored)
            static_cast<void>(gs_restore_to(ctx, node, saved_kind::replay));
    }
};

// Rounds a move to whole pixels: from 10.2 to 15.9 it is 6. The clamp is needed because converting
// a float beyond the range of int32_t is undefined.
int32_t offset_of(float to, float from) {
    const float by = std::round(to - from);
    return static_cast<int32_t>(std::clamp(by, -1e9F, 1e9F));
}

} // namespace

const dev_class form_list_device = recorder("@formdisplaylist");
const dev_class pattern_list_device = recorder("@patterndisplaylist");

// Copies the line state of `gs` and puts `m` before its matrix. The conformal flag and the inverse
// determinant depend on the matrix, so they are worked out anew; the copied ones belong to
// gs->ctm.
void dl_place(const gstate* gs, const rip_matrix& m, line_state& placement) {
    placement = *gs;
    placement.scaled_font = nullptr;
    mtx_concat(placement.ctm, m, gs->ctm);
    const rip_matrix& ctm = placement.ctm;
    placement.paint_flags &= ~paint_ctm_conformal;
    if (mtx_is_conformal(ctm))
        placement.paint_flags |= paint_ctm_conformal;
    // As doubles the products of two floats are exact, so nearly equal ones still leave a true
    // difference. A matrix that flattens the plane gets 0 instead of an infinite inverse.
    const double det = static_cast<double>(ctm.a) * ctm.d - static_cast<double>(ctm.b) * ctm.c;
    placement.ctm_inv_det = det != 0 ? static_cast<float>(1 / det) : 0;
}

// Draws a list where `current` stands, moved by whole pixels. Returns ok without drawing if the
// two states differ in something that matters to the marks, handled if the list lies outside the
// clip of a node that culls, and `again` once a frame that plays the list is on the stack.
rip_status dl_list_play(rip_context* ctx, display_list* list, const line_state* recorded, line_state* current,
                        decltype(dev_class::paint_object) fallback, dev_node* node) {
    // The box is taken out of the list at once, so it counts for this call alone, even if that
    // returns early.
    const pixel_box seen = std::exchange(list->seen, {});
    constexpr uint32_t for_all = diff_overprint | diff_overprint_mode | diff_flatness | diff_ctm_size;
    constexpr uint32_t for_strokes =
        diff_stroke_adjust | diff_cap | diff_join | diff_miter_limit | diff_line_width | diff_dash | diff_ctm_shape;
    // Line width, dashes and the like count only if the list has strokes; otherwise smoothness is
    // compared in their place. So a list of fills can still be used after the line width has
    // changed.
    const uint32_t compared = for_all | (list->flags & dl_has_stroke ? for_strokes : uint32_t{diff_smoothness});
    if (gs_param_diff(*current, *recorded, compared))
        return rip_status::ok;
    const int32_t dx = offset_of(current->ctm.tx, recorded->ctm.tx), dy = offset_of(current->ctm.ty, recorded->ctm.ty);
    const auto fx = static_cast<float>(dx), fy = static_cast<float>(dy);
    gstate* gs = ctx->gs;
    const bool culls = node && node->flags & dev_culls;
    path_stroke_outline(ctx, gs->clip);
    path_stroke_outline(ctx, list->clip);
    // Up to a pixel of the clip may lie beyond its box, and the list may lie a fraction of one from where it seems to.
    constexpr float margin = 2;
    device_box outer = gs->clip->box;
    const device_box inner = list->clip->box;
    const bool is_narrowed = seen.x0 < seen.x1;
    if (is_narrowed)
        outer = {std::max(outer.x0, static_cast<float>(seen.x0)), std::min(outer.x1, static_cast<float>(seen.x1)),
                 std::max(outer.y0, static_cast<float>(seen.y0)), std::min(outer.y1, static_cast<float>(seen.y1))};
    // For example, a list from x = 0 to 10 that moves by 95 begins at 95. A clip that ends at 92
    // leaves it out, since 95 is more than 92 + 2, but one that ends at 93 doesn't.
    if (culls && (inner.x0 + fx > outer.x1 + margin || inner.x1 + fx < outer.x0 - margin ||
                  inner.y0 + fy > outer.y1 + margin || inner.y1 + fy < outer.y0 - margin))
        return rip_status::handled;
    // With ok the fallback leaves the list to the player. Any other status, also an error, is the
    // answer, and nothing has been saved yet that would have to be restored.
    if (fallback)
        if (const rip_status status = fallback(ctx, list, recorded, current, node); status != rip_status::ok)
            return status;

    if (const rip_status status = gs_push(ctx); failed(status))
        return status;
    // gs_restore_to is given this kind when the frame ends, so it must be set before any later
    // step can fail.
    gs->saved->kind = saved_kind::replay;
    auto* frame = ps_push_frame<list_frame>(ctx, 0, "@displaylist"_n);
    if (!frame) {
        static_cast<void>(gs_restore_to(ctx, node, saved_kind::replay));
        return rip_status::execstackoverflow;
    }
    frame->node = node;
    const auto prepare = [&]() -> rip_status {
        frame->player = std::make_unique<dl_player>(ctx, list, node);
        dl_player* const player = frame->player.get();
        player->dx = dx;
        player->dy = dy;
        player->fraction = list->fraction;
        player->culls = culls;
        // A mark on the edge of a small cell may show at the opposite one.
        const int32_t margin_of_marks = 1 + list->small_cell.y1 - list->small_cell.y0;
        // A small cell from y0 = 0 to y1 = 8 widens the rows to play by 9 on both sides, and an
        // empty one by 1.
        player->y0 = static_cast<int32_t>(std::clamp(std::floor(outer.y0), -1e9F, 1e9F)) - margin_of_marks;
        player->y1 = static_cast<int32_t>(std::clamp(std::ceil(outer.y1), -1e9F, 1e9F)) + margin_of_marks;
        dl_set_line_state(gs, *recorded, dx, dy);
        if (is_narrowed) {
            const ps_owner pixels = path_of_region(ctx, region_new_rect(ctx, seen.x0, seen.y0, seen.x1, seen.y1));
            if (!pixels)
                return rip_status::VMerror;
            RETURN_IF_FAILED(gs_clip_with_path(ctx, pixels, fill_rule::nonzero));
            RETURN_IF_FAILED(send_clip_path(ctx, pixels, fill_rule::nonzero, node));
        }
        if (list->marks_inside_clip)
            return rip_status::ok;
        ps_owner clip = ps_share(ctx, list->clip);
        const device_point exact = player->exact_move();
        // The clip moves by whole pixels if it is empty or if the player's exact move is whole
        // too, otherwise by the exact one. With dx = 3, dy = 0 and an exact move of (3.25, 0) it
        // moves by 3.25.
        const bool by_pixels = clip->empty() || (exact.x == fx && exact.y == fy);
        const device_point by = by_pixels ? device_point{fx, fy} : exact;
        const bool moves = by.x != 0 || by.y != 0;
        // The list needs its clip unmoved for the next time, so a copy is moved.
        if (moves)
            clip = path_copy(ctx, clip, by_pixels);
        if (!clip)
            return rip_status::VMerror;
        rip_status status = moves ? path_bbox_add(ctx, clip, by.x, by.y) : rip_status::ok;
        if (status == rip_status::ok)
            status = gs_clip_with_path(ctx, clip, fill_rule::nonzero);
        return status == rip_status::ok ? send_clip_path(ctx, clip, fill_rule::nonzero, node) : status;
    };
    const rip_status status = prepare();
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    return rip_status::again;
}

// ----- starting a recording

rip_status dev_push_display_list(rip_context* ctx, const char* device, ps_owner<rip_path*> given, bool uncoloured,
                                 const rip_matrix& m) {
    // This must come before the recorder is pushed, or images that still wait to be merged would
    // end up in the new list.
    RETURN_IF_FAILED(imgmrg_flush(ctx));
    RETURN_IF_FAILED(gs_push(ctx));
    gstate* gs = ctx->gs;
    // The steps after the first gs_push stand in here, so that a single gs_pop below undoes them
    // wherever one fails. On success two states stay saved: the one from before the recording, and
    // one of kind `recording` with which the procedure starts.
    const auto record = [&]() -> rip_status {
        rip_path* const clip = given;
        if (clip) {
            // `clip` can still be used after the move, since gs->clip now holds the reference.
            // Without a given path the clip in force stays, and no list_clip is sent.
            ps_replace(ctx, gs->clip, std::move(given));
            if (clip->flags & path_keeps_area) // So does what is painted in it or narrows it.
                gs->state_flags |= state_keeps_area;
        }
        if (gs->scaled_font)
            ps_unref(ctx, reinterpret_cast<ps_object*>(gs->scaled_font));
        gs->scaled_font = nullptr;
        // An uncoloured cell takes the shape of its own shadings, but knows nothing of a pattern outside.
        if (uncoloured && gs->colour.is_pattern())
            RETURN_IF_FAILED(gs_set_colour_space(ctx, "DeviceGray"_n, cspace_gray));
        gs_set_ctm(ctx, m);
        if (rip_status status = gs_newpath(ctx); status != rip_status::ok)
            return status;
        // These flags are read before the push, which brings a new node, and are then set in both
        // the state and the node. dev_no_transfer is what uncoloured() tests later. dev_culls is
        // cleared, as marks that wouldn't show here may show where the list is drawn.
        const uint32_t keep = (gs->device_flags & dev_takes_regions) | (uncoloured ? uint32_t{dev_no_transfer} : 0);
        if (rip_status status = dev_push(ctx, dev_find_class(ctx, device)); failed(status))
            return status;
        gs->device_flags = (gs->device_flags | keep) & ~dev_culls;
        gs->device_chain->flags = (gs->device_chain->flags | keep) & ~dev_culls;
        if (dev_name_equals(gs->device_chain->dev, "@patterndisplaylist"))
            if (rip_status status = dev_ask<control::list_is_pattern>(ctx); failed(status))
                return status;
        if (clip) {
            if (!clip->region)
                if (rip_status status = path_make_region(ctx, clip); status != rip_status::ok)
                    return status;
            if (rip_status status = dev_ask<control::list_clip>(ctx, *clip); failed(status))
                return status;
        }
        if (rip_status status = gs_push(ctx); failed(status))
            return status;
        gs->saved->kind = saved_kind::recording;
        return rip_status::ok;
    };
    const rip_status status = record();
    if (status != rip_status::ok)
        static_cast<void>(gs_pop(ctx));
    return status;
}

} // namespace rip

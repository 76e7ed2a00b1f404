// Operators that end a path: S, f, B ... n; W and W*; and sh.
//
// A path-painting operator runs as a frame, since installing a colour may need tint transforms.
#include "rip/colour/colour.h"
#include "rip/colour/overprint.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/patterns.h"
#include "rip/pdf/fonts.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <utility>

namespace rip {

// Sends colours to the device, and paints, clips and ends the current path in steps that can be
// interrupted and resumed. op_paint pushes a paint_op_frame, which fills, strokes, clips and
// clears the path in that order, while op_shading has a shading_frame fill the clip area with a
// pattern. op_clip paints nothing: it leaves a request in the exec state's pending_clip, which is
// met when a later operator ends a path. Where a call may answer something other than ok, the
// frames mostly name their next step first, so a resumed frame goes on behind that call. A mark
// group, tracked by in_group, encloses both paints of one path and closes before the clip changes.
rip_status pdf_mark_colour(rip_context* ctx, pdf_exec_state& state, pdf_side side) {
    const bool in_mask = state.gs->transparency.mark_flags & transparent_in_softmask; // it has colours of its own
    if (ctx->gs->device_flags & dev_no_transfer && !in_mask)
        return rip_status::ok;
    const rip_status status = pdf_mark_transfer(ctx, state, pdf_is_translucent(*state.gs, side), side);
    return status == rip_status::ok ? pdf_colour_install(ctx, state, side) : status;
}

// A written document can say that a filled and stroked path is one object, or that strings are. It can't say so of
// drawn glyphs, nor of text that is filled and stroked as a whole.
static bool is_written_as_object(const pdf_exec_state& state, pdf_paints paints) {
    // Outside text the font doesn't matter. Within text, a string qualifies only if it is filled
    // or stroked but not both, and its font is a PDF font other than Type 3.
    const ps_value font = state.gs->text.font;
    return !state.in_text() ||
           (paints != pdf_paints::both && font.is_object(type_pdf_font) && !font.as<pdf_font>()->data->type3);
}

rip_status pdf_begin_mark_group(rip_context* ctx, pdf_exec_state& state, bool& in_group, pdf_paints paints,
                                bool knocks_out) {
    // Two cases can need a group: the document is composited here, or it isn't and a distiller is
    // to write its transparency. In the first, knocks_out only selects the group's flags. In the
    // second, no group is begun without it.
    const bool is_written = !state.document->composited && state.transparent() && ctx->distiller;
    // A mark with plain parameters looks the same without a group. The early returns leave
    // in_group as it was, so the matching end call sends nothing for them.
    if (!(state.document->composited || is_written) || tr_is_plain(pdf_params_of_mark(state, paints)))
        return rip_status::ok;
    if (is_written && !knocks_out)
        return rip_status::ok;
    if (is_written && is_written_as_object(state, paints)) {
        tr_group_params object{.flags = tr_group_of_object};
        in_group = true;
        return accepted(dev_ask<control::group_begin>(ctx, object));
    }
    // The device gets default parameters before the group begins, so that the mark's own apply to
    // what is painted inside and not a second time to the group as a whole.
    tr_params opaque;
    tr_group_params group{.flags = knocks_out ? tr_group_knockout : 0};
    RETURN_IF_FAILED(dev_ask<control::transparency_params>(ctx, opaque));
    RETURN_IF_FAILED(dev_ask<control::group_begin>(ctx, group));
    in_group = true;
    // The device no longer has the parameters that the state last sent, so the record of them is
    // dropped before the flush inside the group.
    state.sent_any = false;
    return pdf_transparency_state_flush(ctx, state, paints, true);
}

// May be called more than once for a group. The flag is cleared before the device is asked, so a
// cleanup that follows the clip step, or a failed end, doesn't end the group again.
rip_status pdf_end_mark_group(rip_context* ctx, pdf_exec_state& state, bool& in_group) {
    if (!std::exchange(in_group, false))
        return rip_status::ok;
    state.sent_any = false;
    return accepted(dev_ask<control::group_end>(ctx, no_mask));
}

namespace {

// Bits that the operator table combines. For b* they are 2 + 4 + 8 = 14: the path is closed,
// filled by the even-odd rule and stroked. Either fill bit means filling, and fills_evenodd also
// selects the rule.
enum paint_variant { fills = 1, fills_evenodd = 2, strokes = 4, closes = 8 };

// A path that is filled and stroked is one object. Where overprint is simulated, its black part must not knock out the
// process inks that stand for its overprinting spot colour. The colour of the pass is the current one.
rip_status reconcile_overprint(rip_context* ctx, const pdf_gstate& own, bool stroke) {
    // With a process black fill and a spot stroke that both overprint, the fill pass has black as
    // its own colour and turns the overprint mode on. In the stroke pass the roles are swapped,
    // and the spot colour fails the test for process black.
    const pdf_colour &mine = stroke ? own.stroke : own.fill, &other = stroke ? own.fill : own.stroke;
    gstate* gs = ctx->gs;
    if (!ctx->params.simulate_overprint || gs->overprint_mode() || gs->device_flags & dev_no_transfer ||
        !mine.overprint || !other.overprint || !sep_is_process_black(mine.colour) || !sep_has_spots(ctx, other.colour))
        return rip_status::ok;
    return accepted(gs_set_overprint(ctx, true, true));
}

// Steps run in the order of the enum, and those that don't apply fall through with ok. op_paint
// sets neither next nor in_group: a new frame counts on starting at begin, which is 0, with no
// group open.
struct paint_op_frame {
    enum step : uint8_t { begin, fill_colour, fill_inks, fill, stroke_colour, stroke_inks, stroke, clip, end };
    pdf_exec_state* state;
    step next;
    bool filling, stroking, in_group;
    fill_rule rule;

    // Steps are taken until one answers something other than ok. Only finished is turned into ok,
    // which ends the operator. Other answers go to the caller, and next then tells where a later
    // run continues.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        for (;;)
            if (rip_status status = advance(ctx); status != rip_status::ok)
                return status == rip_status::finished ? rip_status::ok : status;
    }
    // A frame that is dropped between the two paints would leave its group open on the device, so
    // the group is ended here, except when the reason is a restore. The answer is ignored, as
    // nobody is left to act on it.
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason != cleanup_reason::restore)
            static_cast<void>(pdf_end_mark_group(frame.ctx, *state, in_group));
        return true;
    }

private:
    rip_status advance(rip_context* ctx) {
        const pdf_paints paints = pdf_paints_of(filling, stroking);
        switch (next) {
        case begin:
            // Paint that can't be seen is skipped, but the path must still clip and be cleared, so
            // the frame jumps to clip and not to end.
            if (pdf_is_clear(*state, paints)) {
                next = clip;
                return rip_status::ok;
            }
            // Here next is still begin, so after any answer but ok a resumed frame asks for the
            // flush again before it goes on.
            if (rip_status status = pdf_transparency_state_flush(ctx, *state, paints); status != rip_status::ok)
                return status;
            next = fill_colour;
            // Only a path that is both filled and stroked needs the group, as its two paints could
            // otherwise show through each other where they overlap.
            return paints == pdf_paints::both ? pdf_begin_mark_group(ctx, *state, in_group, paints) : rip_status::ok;
        case fill_colour:
            next = fill_inks;
            return filling ? pdf_mark_colour(ctx, *state, pdf_side::fill) : rip_status::ok;
        // This is a step of its own because installing the colour may run tint transforms first,
        // and the overprint test applies to the installed colour.
        case fill_inks:
            next = fill;
            return paints == pdf_paints::both ? reconcile_overprint(ctx, *state->gs, false) : rip_status::ok;
        case fill:
            next = stroke_colour;
            return filling ? mark(ctx, false) : rip_status::ok;
        case stroke_colour:
            next = stroke_inks;
            return stroking ? pdf_mark_colour(ctx, *state, pdf_side::stroke) : rip_status::ok;
        case stroke_inks:
            next = stroke;
            return paints == pdf_paints::both ? reconcile_overprint(ctx, *state->gs, true) : rip_status::ok;
        case stroke:
            next = clip;
            return stroking ? mark(ctx, true) : rip_status::ok;
        case clip:
            next = end;
            // The group ends before the clip is changed, so both paints and the group's end see
            // the clip that was in force when the operator began.
            RETURN_IF_FAILED(pdf_end_mark_group(ctx, *state, in_group));
            // The request is cleared before the clip is made, so it serves one path only, even if
            // clipping fails.
            if (!std::exchange(state->pending_clip, false))
                return rip_status::ok;
            return accepted(gs_clip(ctx, state->pending_clip_rule));
        case end:
            break;
        }
        // The path is cleared last because gs_clip and both paints read it from the graphics
        // state.
        const rip_status status = gs_newpath(ctx);
        return status == rip_status::ok ? rip_status::finished : status;
    }

    rip_status mark(rip_context* ctx, bool stroked) const {
        gstate* gs = ctx->gs;
        // A path can be held as a region without any segments, so it counts as empty only if it
        // has neither.
        if (gs->path->empty() && !gs->path->region)
            return rip_status::ok;
        // The extra reference keeps the path alive while it is sent, even if the graphics state
        // lets go of it meanwhile. The holder releases it on return.
        ps_ref(gs->path);
        const ps_holder path(ctx, gs->path);
        return accepted(stroked ? send_stroked_path(ctx, gs->path, fill_rule::stroke)
                                : send_filled_path(ctx, gs->path, rule));
    }
};

rip_status op_paint(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    RETURN_IF_FAILED(pdf_refuse_in_text(ctx, *state, "fill or stroke"));
    // A path that a device has taken over is not painted, but it ends here, and it may still clip.
    const rip_status answer = pdf_op_notify(ctx, *state, static_cast<ps_operator*>(self)->name.literal());
    RETURN_IF_FAILED(answer);
    // handled is not a failure, so it passes the check above. With variant 0 nothing is closed,
    // filled or stroked, and the frame goes on to the pending clip and the clearing of the path.
    const int variant = answer == rip_status::handled ? 0 : operator_variant(self);
    // Closing comes before the frame is pushed, so that the fill, the stroke and the clip all see
    // the closed path.
    if (variant & closes)
        RETURN_IF_FAILED(path_close(ctx));
    auto* frame = ps_push_frame<paint_op_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = state;
    frame->filling = variant & (fills | fills_evenodd);
    frame->rule = variant & fills_evenodd ? fill_rule::evenodd : fill_rule::nonzero;
    frame->stroking = variant & strokes;
    return rip_status::again;
}

// ----- n

struct end_path_frame {
    pdf_exec_state* state;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        // The clip has to be made before gs_newpath, which discards the path it is made from.
        if (std::exchange(state->pending_clip, false))
            if (rip_status status = accepted(gs_clip(ctx, state->pending_clip_rule)); status != rip_status::ok)
                return status;
        return gs_newpath(ctx);
    }
};

rip_status op_end_path(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    if (const rip_status answer = pdf_op_notify(ctx, *state, "n"_n); answer != rip_status::ok) {
        RETURN_IF_FAILED(answer);
        state->pending_clip = false;
        return gs_newpath(ctx);
    }
    if (ctx->gs->path->empty() && !ctx->gs->has_current_point()) // A pending clip waits for a path.
        return rip_status::ok;
    // Without a clip to make, the path is cleared at once and no frame is needed.
    if (!state->pending_clip)
        return gs_newpath(ctx);
    auto* frame = ps_push_frame<end_path_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = state;
    return rip_status::again;
}

rip_status op_clip(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    // Only a request is recorded, because in PDF the new clip takes effect after the path has been
    // painted. In "W f" the fill is still limited by the old clip. A second W or W* before the
    // path ends replaces the rule of the first.
    state->pending_clip = true;
    state->pending_clip_rule = operator_variant(self) & fills_evenodd ? fill_rule::evenodd : fill_rule::nonzero;
    return rip_status::ok;
}

// ----- sh: the clip, filled with a pattern made for it

struct shading_frame {
    enum step : uint8_t { begin, made, set, paint, end, done };
    pdf_exec_state* state;
    ps_owner<ps_dict*> pattern; // the description
    ps_holder instance;         // the pattern that was made of it
    ps_owner<rip_path*> area;   // to fill
    step next;
    bool saved;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        rip_status status;
        // The loop also stops at an answer such as again, with the pushed state left in place for
        // the next run. Only a failure undoes the push here, and clearing saved first makes sure
        // that it is popped once.
        do
            status = advance(ctx);
        while (status == rip_status::ok && next != done);
        if (failed(status) && saved) {
            saved = false;
            static_cast<void>(gs_pop(ctx));
        }
        return status;
    }

private:
    rip_status advance(rip_context* ctx) {
        switch (next) {
        case begin: {
            if (rip_status status = pdf_mark_transfer(ctx, *state, pdf_is_translucent(*state->gs, pdf_side::fill));
                status != rip_status::ok)
                return status;
            if (rip_status status = gs_push(ctx); status != rip_status::ok)
                return status;
            // Set only after gs_push has succeeded, since a failure before that leaves nothing to
            // pop.
            saved = true;
            next = made;
            RETURN_IF_FAILED(gs_set_colour_space(ctx, "Pattern"_n, cspace_pattern));
            return pattern_make(ctx, pattern, ps_no_value, instance);
        }
        case made: {
            next = set;
            // colour_push_setcolor gets the pattern as an operand, as if a program had set it, so
            // it is pushed just before.
            RETURN_IF_FAILED(ps_push_ref(ctx, instance));
            return colour_push_setcolor(ctx, ctx->gs->colour, false, false);
        }
        case set: {
            next = paint;
            gstate* gs = ctx->gs;
            const pdf_gstate& own = *state->gs;
            // The pushed state may carry overprint settings other than those of the PDF fill, so
            // they are matched before painting. The device is told only if something differs.
            if (gs->overprint() != own.fill.overprint || gs->overprint_mode() != own.overprint_mode) {
                gs->set_overprint(own.fill.overprint, own.overprint_mode);
                RETURN_IF_FAILED(send_overprint(ctx, reason_setup));
            }
            return pdf_transparency_state_flush(ctx, *state, pdf_paints::fill);
        }
        case paint: {
            next = end;
            rip_path* clip = ctx->gs->clip;
            // A page model may be drawn with much larger pixels. Those that a clip touches reach beyond its box.
            constexpr float largest_pixel = 1.0F / 36; // inches
            const page_params* page = ctx->capture ? ctx->gs->page_device : nullptr;
            // A clip may have segments, a region, or neither. With neither, nothing can show, and
            // no box is made for it.
            const bool hides_all = clip->empty() && (!clip->region || clip->region->empty());
            if (!clip->empty() || (page && !hides_all)) {
                // At 600 pixels per inch the margin is 600 / 36, about 16.7 pixels. At 30 it would
                // be 0.83 and is raised to 1, which is also the margin when no page is captured.
                const float margin = page ? std::max(page->resolution[0] * largest_pixel, 1.0F) : 1;
                path_stroke_outline(ctx, clip);
                const device_box& box = clip->box;
                // A rectangle around the clip is enough, because the clip itself still cuts the
                // fill to its shape.
                area = path_seg_alloc(ctx, box.x0 - margin, box.y0 - margin, box.x1 + margin, box.y1 + margin);
                if (!area)
                    return rip_status::VMerror;
            } else {
                // This is a clip held as a region alone, or one that hides everything. It is
                // filled as it stands, with a new reference for the frame.
                area = ps_share(ctx, clip);
            }
            return accepted(send_filled_path(ctx, area, fill_rule::nonzero));
        }
        case end:
            next = done;
            saved = false;
            return gs_pop(ctx);
        case done:
            break;
        }
        return rip_status::ok;
    }
};

rip_status push_shading(rip_context* ctx, pdf_exec_state& state, ps_value shading) {
    ps_owner pattern(ctx, ps_dict_new(ctx, 2, 0));
    if (!pattern)
        return rip_status::VMerror;
    RETURN_IF_FAILED(ps_dict_put(ctx, pattern, "PatternType"_n, ps_value::of_int(2)));
    // The dictionary gets its own reference, as op_shading's holders let go of the shading when it
    // returns, before the frame has run.
    RETURN_IF_FAILED(ps_dict_give(ctx, pattern, "Shading"_n, ps_ref(shading)));
    auto* frame = ps_push_frame<shading_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = &state;
    frame->pattern = std::move(pattern);
    // The operand goes only after the last call that can fail here, so an error finds the operand
    // stack as it was.
    ps_pop(ctx);
    return rip_status::again;
}

rip_status op_shading(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    RETURN_IF_FAILED(pdf_refuse_in_text(ctx, *state, "shading fill"));
    ps_value found;
    RETURN_IF_FAILED(pdf_named_resource(ctx, *state, resource_category::shading, found));
    if (!ps_is_dict(found))
        return rip_status::typecheck;
    if (const rip_status answer = pdf_op_notify(ctx, *state, "sh"_n, found); answer != rip_status::ok) {
        RETURN_IF_FAILED(answer);
        ps_pop(ctx);
        return rip_status::ok;
    }
    // A shading is nothing but colour, and a d1 glyph has none of its own.
    if (state->flags & exec_captures_glyph || pdf_is_clear(*state, pdf_paints::fill)) {
        ps_pop(ctx);
        return rip_status::ok;
    }
    const ps_holder shading(ctx, pdf_shading_in_content(ctx, *state, found.as<ps_dict>()));
    if (shading.get().is_error())
        return shading.get().status();
    auto* source = shading.get().as<ps_dict>();
    // Without a background the shading is used directly, and the copy below is saved.
    if (!ps_dict_find(source, "Background"_n))
        return push_shading(ctx, *state, source);
    // The background is for patterns alone.
    ps_dict* copy = ps_dict_new(ctx, source->capacity, source->attributes & attr_global);
    if (!copy)
        return rip_status::VMerror;
    const ps_holder held(ctx, copy);
    RETURN_IF_FAILED(ps_dict_copy_into(ctx, source, copy));
    // The entry is removed from a copy because the source may also serve a pattern, which does
    // need its background.
    ps_dict_remove(ctx, copy, "Background"_n);
    return push_shading(ctx, *state, copy);
}

} // namespace

// W and W* borrow the fill bits just to tell their rule. The empty row ends the table.
const operator_row pdf_paint_operators[] = {
    {"n", op_end_path},
    {"S", op_paint, strokes},
    {"s", op_paint, strokes | closes},
    {"f", op_paint, fills},
    {"F", op_paint, fills},
    {"f*", op_paint, fills_evenodd},
    {"F*", op_paint, fills_evenodd},
    {"B", op_paint, fills | strokes},
    {"b", op_paint, fills | strokes | closes},
    {"B*", op_paint, fills_evenodd | strokes},
    {"b*", op_paint, fills_evenodd | strokes | closes},
    {"W", op_clip, fills},
    {"W*", op_clip, fills_evenodd},
    {"sh", op_shading},
    {},
};

} // namespace rip

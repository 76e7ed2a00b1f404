// Transparency as the devices are told of it: opacities, blend modes and soft masks before each mark that they change,
// and groups around the marks of pages, forms and masks.
#include "rip/colour/cie.h"
#include "rip/colour/colour.h"
#include "rip/functions/function.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"
#include "rip/transparency/compositor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>

namespace rip {

// ----- the state

// A separation colour that has to be composited to be seen.
static bool is_special_separation(const colour_record& colour) {
    return colour.flags & cspace_pattern && (colour.flags & cspace_ncomps) == 1 && colour.flags & cspace_separation;
}

// Works out `mark_flags` afresh from the state, so a bit disappears again when its cause does.
// `pdf_transparency_state_flush` calls this before it builds the parameters that it sends.
void pdf_transparency_flags_update(rip_context* ctx, pdf_exec_state& state) {
    pdf_gstate& gs = *state.gs;
    tr_params& params = gs.transparency;
    // The state to inherit from is the one saved beneath this one. At the bottom of an execution's
    // own stack it is the state of the parent execution, and without a parent there is none and
    // the flags start at 0.
    const pdf_gstate* before = gs.saved || !state.parent ? gs.saved : state.parent->gs;
    uint8_t flags = before ? before->transparency.mark_flags : uint8_t{0};
    // A parent's state need not know of the group that was entered here. So at the bottom of the
    // stack the group bit is taken over from the old flags, or it would be lost by the
    // recalculation.
    if (!gs.saved && state.parent)
        flags |= params.mark_flags & transparent_in_group;
    // With the normal mode, filling and stroking are judged apart. With another mode both count as
    // transparent, even at an opacity of 1.
    if (params.mode == blend_mode::normal) {
        if (params.fill_alpha < 1 || gs.fill.overprint || is_special_separation(gs.fill.colour))
            flags |= transparent_fill;
        if (params.stroke_alpha < 1 || gs.stroke.overprint || is_special_separation(gs.stroke.colour))
            flags |= transparent_stroke;
    } else {
        flags |= transparent_fill | transparent_stroke;
        // This relies on the order of the enumeration: the modes from `luminosity` on are those
        // that can't be worked out one component at a time.
        if (params.mode >= blend_mode::luminosity)
            flags |= transparent_nonseparable;
    }
    // The bit that `enter_group` sets for a soft mask has to outlive the recalculation too, and it
    // makes both kinds of marks transparent.
    if (params.mark_flags & transparent_in_softmask)
        flags |= transparent_in_softmask | transparent_fill | transparent_stroke;
    static constexpr uint8_t models[cspace_ncomps + 1] = {0, model_gray, 0, model_rgb, model_cmyk}; // by components
    // Marks need compositing if the group blends in another model than the device prints in. With
    // 3 components on a device that has just `model_cmyk`, `model_rgb` differs from it and both
    // bits are set. A device with several of these models never equals the single entry, so it
    // gets both bits as well.
    if (models[gs.group_components] != (ctx->gs->process_models & (model_rgb | model_gray | model_cmyk)))
        flags |= transparent_fill | transparent_stroke;
    params.mark_flags = flags;
}

// The text group may belong to an outer execution, so the search climbs through the parents.
static bool is_in_text_group(const pdf_exec_state& state) {
    for (const pdf_exec_state* s = &state; s; s = s->parent)
        if (s->flags & exec_text_group)
            return true;
    return false;
}

// Gives a copy of the parameters in which whatever can't affect this kind of mark has a fixed
// value. The state itself stays as it is.
tr_params pdf_params_of_mark(const pdf_exec_state& state, pdf_paints paints) {
    tr_params params = state.gs->transparency;
    // Glyphs take away all that lies beneath them in the group of their text. By an opacity that counts as shape they
    // would take away only a part. That shape matters to a knockout group around the text.
    if (params.alpha_is_shape && state.document->composited && !state.gs->in_knockout_group && is_in_text_group(state))
        params.alpha_is_shape = 0;
    // For a composited document the opacity that isn't used becomes 1. With a fill opacity of 0.5
    // and a stroke opacity of 0.3, a fill is sent 0.5 and 1, so a later change of the stroke
    // opacity alone doesn't cause the fill parameters to be sent again.
    if (state.document->composited && paints == pdf_paints::fill)
        params.stroke_alpha = 1;
    if (state.document->composited && paints == pdf_paints::stroke)
        params.fill_alpha = 1;
    return params;
}

// Tells whether a mark can be left out altogether. For `both` and `nothing` the answer is false,
// since one opacity doesn't decide for them.
bool pdf_is_clear(const pdf_exec_state& state, pdf_paints paints) {
    const tr_params& params = state.gs->transparency;
    const bool shows_nothing = (paints == pdf_paints::fill && params.fill_alpha <= 0) ||
                               (paints == pdf_paints::stroke && params.stroke_alpha <= 0);
    // An invisible mark still counts within a knockout group, because its shape removes what
    // earlier marks of the group left there. Such marks must go to the device.
    if (!shows_nothing || !state.document->composited || state.gs->in_knockout_group || state.gs->in_cell)
        return false;
    // The same holds for glyphs in a text group, which take away what lies beneath them.
    return !is_in_text_group(state);
}

// Sends the parameters to the device if they differ from those sent last. Call it before each
// mark, and set `sent_any` to false wherever the device may hold other parameters than `sent`
// says.
rip_status pdf_transparency_state_flush(rip_context* ctx, pdf_exec_state& state, pdf_paints paints, bool force) {
    // For composited documents `nothing` ends here even with `force`. Other documents go on and
    // are sent the parameters as they stand.
    if (!state.transparent() || (state.document->composited && paints == pdf_paints::nothing))
        return rip_status::ok;
    pdf_transparency_flags_update(ctx, state);
    const tr_params params = pdf_params_of_mark(state, paints);
    // The comparison is by bytes. A difference that means nothing, such as one in padding, costs
    // one more message and does no harm.
    if (!force && state.sent_any && memcmp(&state.sent, &params, sizeof params) == 0)
        return rip_status::ok;
    state.sent = params;
    state.sent_any = true;
    return accepted(dev_ask<control::transparency_params>(ctx, state.sent));
}

// Sets the blend mode from a name, a string or an array of names. Null or a missing value keeps
// the mode in force, and another type is refused before the mode has been touched.
rip_status pdf_blend_mode_from_object(rip_context* ctx, pdf_exec_state& state, ps_value value) {
    if (value.is_null() || value == ps_no_value)
        return rip_status::ok;
    if (ps_is_string(value))
        value = ps_to_name(ctx, value);
    if (!value.is_name() && !ps_is_array(value))
        return rip_status::typecheck;
    // Normal comes first, so that an unknown name, or an array without any known one, ends as
    // normal and not as the former mode.
    state.gs->transparency.mode = blend_mode::normal;
    const auto take = [ctx, &state](ps_value item) {
        const ps_holder name(ctx, pdf_resolve(ctx, state.document, item));
        const auto* found = name.get().is_name() ? std::ranges::find(blend_mode_names, ps_name_chars(ctx, name.get()))
                                                 : std::end(blend_mode_names);
        if (found == std::end(blend_mode_names))
            return false;
        // The position in `blend_mode_names` is the value of the enumerator, so the table and the
        // enumeration must keep the same order.
        state.gs->transparency.mode = static_cast<blend_mode>(found - blend_mode_names);
        return true;
    };
    // In an array the first known name wins: if the first of three is unknown and the other two
    // are Multiply and Screen, `take` fails once, sets Multiply and the search stops.
    if (value.is_name())
        static_cast<void>(take(value));
    else
        static_cast<void>(std::any_of(value.as<ps_array>()->begin(), value.as<ps_array>()->end(), take));
    return rip_status::ok;
}

// ----- transfer functions

bool pdf_is_translucent(const pdf_gstate& gs, pdf_side side) {
    // The side matters to the opacity alone. An enclosing translucent group, a soft mask or a mode
    // other than normal makes fills and strokes translucent alike.
    const tr_params& params = gs.transparency;
    return gs.in_translucent_group || params.mark_flags & transparent_in_softmask ||
           params.mode != blend_mode::normal || params.soft_mask ||
           (side == pdf_side::stroke ? params.stroke_alpha : params.fill_alpha) < 1;
}

// Gives up the references that the `exchange` step took. Each slot is emptied as its reference
// goes, so that none is given up twice.
void pdf_drop_waiting_transfer(rip_context* ctx, pdf_gstate& gs) {
    gs.transfer_waits = false;
    for (ps_value& v : gs.waiting_transfer)
        ps_unref(ctx, std::exchange(v, ps_no_value));
}

namespace {

// A soft mask is no mark on the page, and is drawn without any.
std::array<ps_value, 4> functions_of_page(const pdf_exec_state& state) {
    // The functions in force at the start of the page, or four empty values within a soft mask.
    // The array borrows them, and takes no references.
    std::array<ps_value, 4> functions;
    functions.fill(ps_no_value);
    if (!(state.gs->transparency.mark_flags & transparent_in_softmask))
        std::copy_n(state.initial_rendering.begin(), functions.size(), functions.begin());
    return functions;
}

// Exchanges the transfer functions. Both colours have gone through the old ones already.
struct mark_transfer_frame {
    enum step : uint8_t { exchange, fill_colour, stroke_colour, install, done };
    pdf_exec_state* state;
    bool installs_colour;
    pdf_side side;
    step next;

    ps_value run(cont_frame& frame) { return pdf_run_steps(frame.ctx, *this); }

    rip_status advance(rip_context* ctx) {
        pdf_gstate& own = *state->gs;
        switch (next) {
        case exchange: {
            // Each step names its successor before it does its work, because the work may put
            // other things on the execution stack and `advance` is called again after them.
            next = fill_colour;
            // The same step serves both directions. Functions that wait are put back for an opaque
            // mark, and otherwise those in force are set aside for a translucent one.
            if (own.transfer_waits) {
                const rip_status status = gs_put_transfers(ctx, own.waiting_transfer);
                // The waiting functions are dropped before the status is returned, so a failure
                // doesn't leave the flag set with functions that have been used already.
                pdf_drop_waiting_transfer(ctx, own);
                return status;
            }
            // The references must be taken before `gs_put_transfers` replaces the functions, or
            // nothing here would keep them for the way back.
            own.transfer_waits = true;
            for (size_t i = 0; i < own.waiting_transfer.size(); ++i)
                own.waiting_transfer[i] = ps_ref(ctx->gs->transfer[i]);
            return gs_put_transfers(ctx, functions_of_page(*state));
        }
        // Both colours are derived again whichever side is about to paint, since the next mark may
        // use the other one without another exchange.
        case fill_colour:
            next = stroke_colour;
            return pdf_colour_derive_again(ctx, own, own.fill);
        case stroke_colour:
            next = install;
            return pdf_colour_derive_again(ctx, own, own.stroke);
        case install:
            next = done;
            return installs_colour ? pdf_colour_install(ctx, *state, side) : rip_status::ok;
        case done:
            break;
        }
        return rip_status::ok;
    }
};

} // namespace

// Has the page's transfer functions in force for translucent marks and the current ones for
// others. It returns `ok` if nothing has to change, and `again` if a frame was pushed that must
// run before the mark is made.
rip_status pdf_mark_transfer(rip_context* ctx, pdf_exec_state& state, bool translucent,
                             std::optional<pdf_side> colour_to_install) {
    const pdf_gstate& own = *state.gs;
    const gstate* gs = ctx->gs;
    // If functions wait already, a translucent mark needs no change. If none wait, neither does an
    // opaque mark, nor a translucent one under functions that equal the page's.
    if (!state.document->composited || gs->device_flags & dev_no_transfer ||
        (own.transfer_waits ? translucent : !translucent || gs->transfer == functions_of_page(state)))
        return rip_status::ok;
    auto* frame = ps_push_frame<mark_transfer_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = &state;
    frame->installs_colour = colour_to_install.has_value();
    // The side is a mere filler if there is no colour to install, as `installs_colour` is looked
    // at first.
    frame->side = colour_to_install.value_or(pdf_side::fill);
    return rip_status::again;
}

// ----- groups

namespace {

// Begins a group or a soft mask in steps. Two graphics states are saved: one in `save`, around the
// whole group, and one in `enter_group`, for its content. `group_end_frame` takes them back in
// reverse, with the device's end of the group between the two.
struct group_begin_frame {
    enum step : uint8_t { save, read, introduce_space, begin, enter, transfer, backdrop, backdrop_set, done };
    pdf_exec_state* state;
    // The frame owns references to all of these.
    ps_value dict;      // This is the group, or the soft mask.
    ps_value group;     // These are the group's attributes.
    ps_value colours;   // A soft mask has its backdrop here.
    ps_value space;     // This is the blending space.
    ps_value function;  // A soft mask has its transfer function here.
    int32_t space_code; // It is 0 without a blending space.
    step next;
    // `by_alpha` implies `soft_mask`. A soft mask without it is taken by its luminosity.
    bool soft_mask, by_alpha;
    tr_group_params params;

    ps_value run(cont_frame& frame) { return pdf_run_steps(frame.ctx, *this); }
    // The references are given up for every reason except `restore`. Each slot is left with a
    // plain status, so a second call would find no object in it.
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason != cleanup_reason::restore)
            for (ps_value* v : {&dict, &group, &colours, &space, &function})
                ps_unref(frame.ctx, std::exchange(*v, rip_status::ok));
        return true;
    }

    rip_status advance(rip_context* ctx) {
        switch (next) {
        case save:
            next = read;
            RETURN_IF_FAILED(gs_push(ctx));
            // Without transparency the saved state is all there is to the group, which is why
            // `pdf_group_end_push` just pops one state in that case.
            if (!state->transparent())
                next = done;
            return rip_status::ok;
        case read:
            next = introduce_space;
            return read_group(ctx);
        case introduce_space: {
            const rip_status status = register_space(ctx);
            // With `again`, something has to run first and this step is then entered once more, so
            // `next` must not move on.
            if (status != rip_status::again)
                next = begin;
            return pdf_tolerate(ctx, status, loss_setting);
        }
        case begin:
            next = enter;
            // A group that is left out still gets its saved state in `enter`. The flag tells
            // `group_end_frame` not to end on the device what was never begun there.
            if (changes_nothing()) {
                state->flags |= exec_group_untold;
                return rip_status::ok;
            }
            if (soft_mask && state->document->composited) // what is in force is for the marks that it masks
                state->gs->transparency = tr_made_plain(state->gs->transparency);
            // The parameters in force now apply to the group as a whole, so the device must have
            // them before the group begins. They are those of a fill.
            RETURN_IF_FAILED(pdf_transparency_state_flush(ctx, *state, pdf_paints::fill));
            // Forgetting what was sent makes the first mark inside send its own parameters, even
            // if they equal those sent for the group.
            state->sent_any = false;
            return accepted(dev_ask<control::group_begin>(ctx, params));
        case enter:
            next = transfer;
            return enter_group(ctx);
        case transfer:
            next = soft_mask ? backdrop : done;
            if (!soft_mask)
                return rip_status::ok;
            return pdf_tolerate(ctx, send_mask_function(ctx), loss_setting);
        case backdrop:
            // A backdrop needs a colour and a space to read it in, and makes no difference to a
            // mask taken from opacity.
            if (!ps_is_array(colours) || by_alpha || !space_code) {
                next = done;
                return rip_status::ok;
            }
            // `next` is still `backdrop` here. If the exchange has to run first, this step is
            // repeated, and the second call finds the functions waiting and returns `ok`.
            if (const rip_status status = pdf_mark_transfer(ctx, *state, true); status != rip_status::ok)
                return status;
            // The device is told in a step of its own, because `set_backdrop` merely pushes the
            // work that sets the colour.
            next = backdrop_set;
            return set_backdrop(ctx);
        case backdrop_set: {
            next = done;
            const rip_status status = dev_ask<control::group_backdrop_done>(ctx);
            state->has_backdrop = status != rip_status::handled;
            return accepted(status);
        }
        case done:
            break;
        }
        return rip_status::ok;
    }

    // The marks of such a group look the same without it. Cells of patterns are drawn faster without groups.
    bool changes_nothing() const {
        constexpr int32_t decisive = tr_group_isolated | tr_group_knockout | tr_group_of_page | tr_group_softmask;
        return state->document->composited && !(params.flags & decisive) && !state->gs->in_knockout_group &&
               tr_is_plain(pdf_params_of_mark(*state, pdf_paints::fill));
    }

    // A flag that must be true or false.
    rip_status flag(rip_context* ctx, ps_value key, int32_t bit) {
        const ps_holder value(ctx, pdf_dict_get_resolved(ctx, state->document, group.as<ps_dict>(), key));
        if (value.get().is_true())
            params.flags |= bit;
        if (value.get().is_bool() || value.get() == ps_no_value || value.get().is_null())
            return rip_status::ok;
        return pdf_tolerate(ctx, rip_status::rangecheck, loss_setting);
    }

    // Fills in `params`, `group`, `colours` and the blending space from the dictionary. A soft
    // mask keeps its group attributes with the form in G, but its backdrop colour in the mask's
    // own dictionary.
    rip_status read_group(rip_context* ctx) {
        pdf_document* doc = state->document;
        params = {};
        if (!ps_is_dict(dict)) {
            params.flags = tr_group_undeclared;
        } else {
            if (dict == state->page_group)
                params.flags |= tr_group_of_page;
            const ps_holder kind(ctx, pdf_dict_get_resolved(ctx, doc, dict.as<ps_dict>(), "S"_n));
            by_alpha = kind.get() == "Alpha"_n;
            soft_mask = by_alpha || kind.get() == "Luminosity"_n;
            if (!soft_mask && !(kind.get() == "Transparency"_n)) {
                if (!ctx->params.repair_broken_pdf)
                    return rip_status::rangecheck;
                // Only a soft mask names its form, and most take the luminosity.
                soft_mask = pdf_is_stream(pdf_dict_resolve_in_place(ctx, doc, dict.as<ps_dict>(), "G"_n));
            }
            if (soft_mask) {
                const ps_value form = pdf_dict_resolve_in_place(ctx, doc, dict.as<ps_dict>(), "G"_n);
                if (!pdf_is_stream(form))
                    return rip_status::typecheck;
                group = pdf_dict_get_resolved(ctx, doc, form.as<pdf_stream>()->dictionary, "Group"_n);
                params.flags = tr_group_softmask;
                state->flags |= exec_softmask_setup;
                state->flags &= ~uint32_t{exec_captures_glyph}; // a mask has colours of its own
                colours = pdf_dict_get_resolved(ctx, doc, dict.as<ps_dict>(), "BC"_n);
            } else
                group = ps_ref(dict);
        }
        if (soft_mask || !ps_is_dict(group))
            params.flags |= tr_group_isolated;
        else {
            RETURN_IF_FAILED(flag(ctx, "I"_n, tr_group_isolated));
            RETURN_IF_FAILED(flag(ctx, "K"_n, tr_group_knockout));
        }
        const rip_status status = pdf_tolerate(ctx, read_space(ctx), loss_setting);
        // A page's group is isolated whatever it says. Devices that write documents get what it says.
        if (state->document->composited && params.flags & tr_group_of_page)
            params.flags |= tr_group_isolated;
        return status;
    }

    rip_status read_space(rip_context* ctx) {
        if (by_alpha) {
            // A mask taken from opacity has no colours. The 0 makes `enter_group` set the number
            // of components to 0.
            params.space = 0;
            return rip_status::ok;
        }
        // A group that isn't isolated blends in the space of what surrounds it, so a CS of its own
        // has no effect.
        if (!(params.flags & (tr_group_isolated | tr_group_of_page)))
            return rip_status::ok;
        const ps_holder given(ctx, ps_is_dict(group)
                                       ? pdf_dict_get_resolved(ctx, state->document, group.as<ps_dict>(), "CS"_n)
                                       : ps_no_value);
        const bool is_given = given.get() != ps_no_value && !given.get().is_null();
        // Some writers give a mask's group no space. Then the number of its backdrop's components tells it.
        const ps_value wanted =
            is_given ? given.get() : pdf_device_space_of(ps_is_array(colours) ? colours.as<ps_array>()->length : 0);
        // Without a space `space_code` stays 0, and the `backdrop` step then does nothing.
        if (wanted == ps_no_value)
            return rip_status::ok;
        space = pdf_colour_space_for(ctx, *state, wanted);
        // The error is moved out of the field, so that `cleanup` finds a plain status there and no
        // error.
        if (space.is_error())
            return std::exchange(space, rip_status::ok).status();
        // `plain` is a working copy that the unwrapping may change. `space` keeps the reference
        // that the frame owns.
        ps_value plain = space;
        const int32_t profile = pdf_icc_unwrap(plain);
        space_code = cspace_classify(ctx, plain);
        if (space_code < 0) {
            space_code = 0;
            return rip_status::typecheck;
        }
        params.space = space_code & cspace_final;
        params.profile = profile > 0 ? profile : -1;
        const bool is_inner = !(params.flags & tr_group_of_page) && params.flags & tr_group_isolated;
        // This is for groups in one component that are isolated and aren't the page's, soft masks
        // included. The next condition leaves out soft masks and spaces of four components.
        if (state->document->composited && (space_code & cspace_ncomps) == 1 && is_inner)
            params.flags |= tr_group_converts;
        if (state->document->composited && !soft_mask && (space_code & cspace_ncomps) != 4 &&
            tr_has_foreign_colours(ctx, params))
            params.flags |= tr_group_converts | tr_group_exact_space;
        return rip_status::ok;
    }

    // The colours of a calibrated space are blended in that space, as those of one with a profile are.
    rip_status register_space(rip_context* ctx) {
        ps_value plain = space;
        static_cast<void>(pdf_icc_unwrap(plain));
        if (!state->document->composited || !(state->flags & exec_device_takes_icc) || params.profile > 0 ||
            !(space_code & cspace_cie))
            return rip_status::ok;
        return cie_register_profile(ctx, plain, space_code, params.profile);
    }

    rip_status enter_group(rip_context* ctx) {
        // The colour space travels in a colour record that borrows it. The frame holds the
        // reference while the device is asked.
        if ((ctx->capture || ctx->distiller) && params.space > 0 && params.profile <= 0 && params.space & cspace_cie) {
            colour_record colour{};
            colour.space = space;
            colour.flags = static_cast<uint32_t>(space_code);
            RETURN_IF_FAILED(accepted(dev_ask<control::group_colour>(ctx, colour)));
        }
        RETURN_IF_FAILED(gs_push(ctx));
        // The kind marks how far `group_end_frame` has to go back, even if the content saved
        // states that it never restored.
        ctx->gs->saved->kind = saved_kind::replay;
        tr_params& own = state->gs->transparency;
        // This has to be read before the parameters are made plain in the lines below. Both flags
        // are added to those of the outer groups, so a group nested in a translucent or knockout
        // one keeps them.
        state->gs->in_translucent_group |= !tr_is_plain(pdf_params_of_mark(*state, pdf_paints::fill));
        state->gs->in_knockout_group |= (params.flags & tr_group_knockout) != 0;
        own = tr_made_plain(own);
        own.mark_flags |= soft_mask ? transparent_in_group | transparent_in_softmask : transparent_in_group;
        // A negative value means that the group named no space, and the components of the
        // surrounding group stay in force.
        if (params.space >= 0)
            state->gs->group_components = params.space & cspace_ncomps;
        return rip_status::ok;
    }

    rip_status send_mask_function(rip_context* ctx) {
        const ps_holder given(ctx, pdf_dict_get_resolved(ctx, state->document, dict.as<ps_dict>(), "TR"_n));
        // TR may be missing or be a name such as Identity. Then no function is sent.
        if (!pdf_dict_of(given.get()))
            return rip_status::ok;
        function = pdf_function_resolve(ctx, state->document, given.get());
        if (function.is_error())
            return std::exchange(function, rip_status::ok).status();
        std::shared_ptr<const rip::function> compiled;
        RETURN_IF_FAILED(function_create(ctx, function, compiled));
        if (compiled->inputs() != 1 || compiled->outputs != 1)
            return rip_status::rangecheck;
        // The 257 entries cover 0 to 1 in steps of 1/256, so that both ends are met exactly.
        // Results are clamped and scaled to 32768: 0.5 becomes 16384, and 1 becomes 32768, which
        // still fits 16 bits.
        uint16_t table[257];
        for (size_t i = 0; i < std::size(table); ++i) {
            const float in = static_cast<float>(i) / 256;
            float out = 0;
            RETURN_IF_FAILED((*compiled)(&in, &out));
            table[i] = static_cast<uint16_t>(std::round(std::clamp(out, 0.0F, 1.0F) * 32768));
        }
        RETURN_IF_FAILED(accepted(dev_ask<control::softmask_transfer>(ctx, table)));
        return accepted(dev_ask<control::softmask_transfer_function>(
            ctx, *static_cast<const function_record*>(pdf_dict_of(function)->represents)));
    }

    // The current colour, which is painted over the whole mask.
    rip_status set_backdrop(rip_context* ctx) {
        ps_value plain = space;
        static_cast<void>(pdf_icc_unwrap(plain));
        RETURN_IF_FAILED(gs_set_colour_space(ctx, plain, static_cast<uint32_t>(space_code)));
        gstate* gs = ctx->gs;
        std::fill_n(gs->colour.levels, 4, level_unpainted);
        // Some writers give a colour of another space. What it lacks is 0, so that the mask isn't lost.
        const auto* values = colours.as<ps_array>();
        const auto components = static_cast<size_t>(space_code & cspace_ncomps);
        // Room for all operands is made first, since the loop writes to the stack without checks.
        RETURN_IF_FAILED(ps_ostack_reserve(ctx, static_cast<int>(components)));
        // With three components and a backdrop of the single number 0.5, the operands become 0.5,
        // 0 and 0. Numbers beyond the components are ignored.
        for (size_t i = 0; i < components; ++i)
            *++ctx->op =
                i < values->length ? pdf_resolve(ctx, state->document, values->items[i]) : ps_value::of_real(0);
        return colour_push_setcolor(ctx, gs->colour, false, false);
    }
};

// Ends what `group_begin_frame` began. A finished soft mask gets a number, by which the parent's
// later marks refer to it.
struct group_end_frame {
    enum step : uint8_t { leave, end, restore, announce, done };
    pdf_exec_state* state;
    step next;
    int32_t mask;

    ps_value run(cont_frame& frame) { return pdf_run_steps(frame.ctx, *this); }

    rip_status advance(rip_context* ctx) {
        switch (next) {
        case leave:
            next = end;
            // If 4 masks were made before, this one is number 5. The document's count rises in
            // `announce`, after the device has ended the group. An ordinary group has 0.
            mask = state->flags & exec_softmask_setup ? ctx->pdf->soft_masks + 1 : 0;
            return gs_restore_to(ctx, nullptr, saved_kind::replay);
        case end:
            next = restore;
            if (state->flags & exec_group_untold)
                return rip_status::ok;
            state->sent_any = false; // devices go back to what was in force before the group
            return accepted(dev_ask<control::group_end>(ctx, mask));
        case restore:
            next = announce;
            return gs_pop(ctx);
        case announce:
            next = done;
            if (!mask)
                return rip_status::ok;
            ctx->pdf->soft_masks = mask;
            // The mask was drawn by an execution of its own, but applies to the marks of the one
            // that asked for it.
            if (state->parent)
                state->parent->gs->transparency.soft_mask = mask;
            state->flags &= ~exec_softmask_setup;
            return pdf_transparency_state_flush(ctx, *state, pdf_paints::nothing, true);
        case done:
            break;
        }
        return rip_status::ok;
    }
};

} // namespace

rip_status pdf_group_begin_push(rip_context* ctx, pdf_exec_state& state, ps_value group) {
    auto* frame = ps_push_frame<group_begin_frame>(ctx, 0, "@PDFfileexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = &state;
    // The frame takes its own reference to the group, which `cleanup` gives up.
    frame->dict = ps_ref(group);
    return rip_status::again;
}

rip_status pdf_group_end_push(rip_context* ctx, pdf_exec_state& state) {
    if (!state.transparent())
        return gs_pop(ctx);
    auto* frame = ps_push_frame<group_end_frame>(ctx, 0, "@PDFfileexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = &state;
    return rip_status::again;
}

} // namespace rip

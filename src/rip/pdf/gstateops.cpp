// q, Q, i and gs.
#include "rip/functions/function.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace rip {
namespace {

// The path is no part of what Q restores.
struct grestore_frame {
    // This is a reference of the frame's own, so the path outlives the state that gs_pop discards.
    ps_owner<rip_path*> path;
    device_point point, start;
    rip_matrix ctm; // maps the path's user space
    // `has_point` keeps the state_current_point flag across the pop. `restored` turns true on the
    // first run, so that a later one doesn't pop a second level.
    bool has_point, restored;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        // The flag is set before gs_pop is called. If that returns something other than ok, the
        // frame can be run again and goes on with the path instead of popping twice.
        if (!std::exchange(restored, true))
            if (rip_status status = gs_pop(ctx); status != rip_status::ok)
                return status;
        gstate* gs = ctx->gs;
        // The frame's reference moves into the graphics state, and the path that gs_pop brought
        // back is dropped.
        ps_unref(ctx, std::exchange(gs->path, path.release()));
        gs->current_point = point;
        gs->subpath_start = start;
        gs->state_flags = has_point ? gs->state_flags | state_current_point : gs->state_flags & ~state_current_point;
        // The CTM is now the restored one, but the path was built under the one that the frame
        // noted. The path is told of the change here, just as after `cm`.
        return path_follow_ctm(ctx, ctm);
    }
};

// These two messages have doubled signs, unlike the others. Hosts know them in this form.
void warn_in_text(rip_context* ctx, const std::string& command) {
    const std::string text = "%%%%[ Warning: Job contains a " + command + " inside a text object. Continuing. ]%%%%\n";
    rip_host_message(ctx, text.data(), text.size());
}

} // namespace

// Two stacks must stay in step: the list of pdf_gstate records linked by `saved`, and the graphics
// states of gs_push. The copy goes onto the list, while the current record keeps its address.
rip_status pdf_gsave_ext(rip_context* ctx, pdf_exec_state& state) {
    auto* saved = mem_new<pdf_gstate>(ctx);
    if (!saved)
        return rip_status::VMerror;
    if (rip_status status = pdf_gstate_copy(ctx, *state.gs, *saved); failed(status)) {
        mem_delete(ctx, saved);
        return status;
    }
    // The new record goes to the head of the list, with the older levels behind it.
    saved->saved = state.gs->saved;
    state.gs->saved = saved;
    if (state.in_text())
        warn_in_text(ctx, "gsave");
    const rip_status status = gs_push(ctx);
    if (failed(status)) { // They are nested too deeply.
        // The list is put back as it was. Otherwise a later `Q` would find a record here for which
        // there is no graphics state to pop.
        state.gs->saved = saved->saved;
        pdf_gstate_release(ctx, *saved);
        mem_delete(ctx, saved);
    }
    return status;
}

// Restores the PDF record at once, but leaves gs_pop to a frame, because the path has to be
// carried across it. A `Q` without a `q` finds an empty list and does nothing.
rip_status pdf_grestore_ext(rip_context* ctx, pdf_exec_state& state) {
    pdf_gstate& gs = *state.gs;
    pdf_gstate* saved = gs.saved;
    if (!saved)
        return rip_status::ok;
    // This step can fail, so it comes before anything is released: after an error the current
    // record and the list still hold all that they own.
    RETURN_IF_FAILED(pdf_black_point_set(ctx, gs, saved->black_point_compensation));
    // The record stays where it is: frames may refer to its colours.
    pdf_gstate_release(ctx, gs);
    // The assignment takes over the references that the saved record holds, and its link to the
    // next older level, which unlinks it. So only its memory is freed afterwards; a
    // pdf_gstate_release would drop references that `gs` now owns.
    gs = *saved;
    mem_delete(ctx, saved);
    if (state.in_text())
        warn_in_text(ctx, "grestore");
    auto* frame = ps_push_frame<grestore_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    gstate* graphics = ctx->gs;
    // All of this is read before the frame runs, while the graphics state is still the inner one.
    // The path is shared and not just pointed to, since gs_pop gives up the inner state's
    // reference.
    frame->path = ps_share(ctx, graphics->path);
    frame->point = graphics->current_point;
    frame->start = graphics->subpath_start;
    frame->ctm = graphics->ctm;
    frame->has_point = graphics->has_current_point();
    return rip_status::again;
}

namespace {

// Outside of page content there is no exec state, and the operator fails with invalidcontext. The
// same holds for `Q` and `gs`.
rip_status op_q(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    return state ? pdf_gsave_ext(ctx, *state) : rip_status::invalidcontext;
}

rip_status op_Q(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    return state ? pdf_grestore_ext(ctx, *state) : rip_status::invalidcontext;
}

// Drawings move the origin tens of thousands of times without a `Q`, and in single precision it would drift by whole
// pixels. So what each step loses is added up, and is made good as soon as it amounts to something.
void make_good(float& translation, double exact, double& lost) {
    constexpr double tolerated = 1.0 / 256; // This is in pixels.
    // For example, near 20000 floats are 1/512 apart, so a step of 0.0008 is rounded away. After
    // five such steps `lost` is 0.004, which exceeds 1/256; the translation becomes
    // 20000.00390625, and about 0.00009 stays in `lost`.
    lost += exact - translation;
    // An infinity or a NaN would stay in the sum for good and spoil each later step, so the count
    // starts anew.
    if (!std::isfinite(lost)) {
        lost = 0;
    } else if (std::fabs(lost) > tolerated) {
        const double wanted = translation + lost;
        translation = static_cast<float>(wanted);
        // The corrected value is rounded to a float again. What that loses is carried over to the
        // next step.
        lost = wanted - translation;
    }
}

rip_status op_cm(rip_context* ctx, ps_object*) {
    float v[6];
    if (!ps_has_operands(ctx, 6))
        return rip_status::stackunderflow;
    RETURN_IF_FAILED(ps_pop_floats(ctx, ctx->op - 5, v, 6));
    // This refers to the state itself, so all that is computed from it stands before
    // gs_set_ctm_of.
    const rip_matrix& old = ctx->gs->user_ctm;
    rip_matrix product;
    // The operands' matrix applies first and the old one after it. With an old matrix that scales
    // by 2 and has a tx of 10, `1 0 0 1 3 0 cm` gives a tx of 3 * 2 + 10 = 16.
    mtx_concat(product, {v[0], v[1], v[2], v[3], v[4], v[5]}, old);
    if (const pdf_exec_state* state = pdf_current_exec(ctx); state && state->gs) {
        // The translation is computed a second time in double precision, to find what the float
        // product has lost. The losses are kept in the PDF state's record, beside the matrix that
        // they belong to.
        const double x = v[4], y = v[5];
        make_good(product.tx, x * old.a + y * old.c + old.tx, state->gs->lost_x);
        make_good(product.ty, x * old.b + y * old.d + old.ty, state->gs->lost_y);
    }
    // This is a copy, since path_follow_ctm needs the old matrix after the state has the new one.
    const rip_matrix before = ctx->gs->ctm;
    gs_set_ctm_of(ctx, ctx->gs, product);
    ps_pop(ctx, 6);
    return path_follow_ctm(ctx, before);
}

rip_status op_i(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    float value;
    if (!ps_get_float(*ctx->op, &value))
        return rip_status::typecheck;
    ps_pop(ctx);
    // Zero asks for the default. Other values are forced into the range from 0.01 to 1, so `50 i`
    // sets 1 and `0.001 i` sets 0.01.
    ctx->gs->flatness = value == 0 ? default_flatness : std::clamp(value, 0.01F, 1.0F);
    return rip_status::ok;
}

// ----- gs

struct extgstate_frame {
    // `entries` goes through the dictionary and alternates with `after_procedure` whenever an
    // entry needs a PostScript operator. The colours and then the mask follow when no entry is
    // left, because they depend on all of the settings together.
    enum step : uint8_t { entries, after_procedure, fill_colour, stroke_colour, soft_mask, done };
    pdf_exec_state* state;
    ps_owner<ps_dict*> dict;
    ps_holder program; // The exec loop runs it.
    ps_holder mask;    // the soft mask's dictionary
    // This is the next slot of the dictionary's table to look at. It is kept in the frame so that
    // the walk goes on in the right place after an operator has run.
    uint32_t slot;
    step next;
    // This is set when a setting changes that the derived colours depend on. Without it both
    // colour steps do nothing.
    bool colours_changed;

    ps_value run(cont_frame& frame) { return pdf_run_steps(frame.ctx, *this); }

    // Does one step. Each case sets `next` before it starts its work, so that the frame goes on
    // with the following step if the work has to be finished by the exec loop.
    ps_value advance(rip_context* ctx) {
        switch (next) {
        case entries:
            // `mask` is itself the index of the last slot, hence the `<=`. The slot is advanced
            // before the entry is applied, so an entry that fails or runs an operator isn't met
            // twice.
            while (slot <= dict->mask) {
                const dict_entry entry = dict->entries[slot++];
                if (!entry.used() || !entry.key.is_name())
                    continue;
                const ps_holder value(ctx, pdf_resolve(ctx, state->document, entry.value));
                // A reference that leads nowhere is reported as a loss, and is then treated like
                // any other null.
                if (pdf_is_dangling(state->document, entry.value, value.get()))
                    rip_report_loss(ctx, loss_setting);
                // Null is the same as no entry, but it ends a soft mask.
                if (value.get() == ps_no_value || (value.get().is_null() && !(entry.key == "SMask"_n)))
                    continue;
                // The value is also passed as the dictionary holds it, because set_halftone needs
                // the object number of a reference.
                ps_value result = apply(ctx, entry.key, value.get(), entry.value);
                if (result.is_error()) // The other entries still hold.
                    result = pdf_tolerate(ctx, result.status(), loss_setting);
                // This may be an operator for the exec loop to run. run_with has then set `next`
                // to `after_procedure`, which leads back to this loop.
                if (result != rip_status::ok)
                    return result;
            }
            next = fill_colour;
            // The alpha values, blend mode and flags of all entries are complete now and are
            // passed on together. A new mask isn't among them yet; run_soft_mask comes last.
            return pdf_transparency_state_flush(ctx, *state, pdf_paints::nothing);
        case after_procedure:
            next = entries;
            return rip_status::ok;
        case fill_colour:
            next = stroke_colour;
            return colours_changed ? derive_again(ctx, state->gs->fill) : rip_status::ok;
        case stroke_colour:
            next = soft_mask;
            return colours_changed ? derive_again(ctx, state->gs->stroke) : rip_status::ok;
        case soft_mask:
            next = done;
            return ps_is_dict(mask) ? run_soft_mask(ctx) : ps_value(rip_status::ok);
        case done:
            break;
        }
        return rip_status::ok;
    }

    rip_status derive_again(rip_context* ctx, pdf_colour& paint) const {
        return pdf_colour_derive_again(ctx, *state->gs, paint);
    }

    // ----- entries that set a value

    bool has(ps_value key) const {
        const ps_value value = ps_dict_get(dict, key);
        // Null counts as absent, as it does in `advance`. So `/BG2 null` doesn't keep /BG from
        // taking effect.
        return value != ps_no_value && !value.is_null();
    }

    ps_value apply(rip_context* ctx, ps_value key, ps_value value, ps_value given) {
        switch (key.literal()) {
        case "LW"_n:
        case "ML"_n:
        case "FL"_n:
        case "SM"_n:
        case "CA"_n:
        case "ca"_n:
            return set_number(ctx, key.literal(), value);
        case "SA"_n:
        case "OP"_n:
        case "op"_n:
        case "AIS"_n:
        case "TK"_n:
            return value.is_bool() ? set_flag(ctx, key.literal(), value.is_true()) : rip_status::typecheck;
        case "LC"_n:
            return set_line_style(ctx->gs, paint_line_cap, value);
        case "LJ"_n:
            return set_line_style(ctx->gs, paint_line_join, value);
        case "D"_n:
            return set_dash(ctx, value);
        case "RI"_n:
            return run_operator(ctx, value, "ri"_n);
        case "OPM"_n:
            return set_overprint_mode(value);
        case "BG"_n:
            // The entries come in the order of the hash table, so the older key can't rely on
            // being overwritten. It gives way whenever the newer one is there, whichever is met
            // first. /UCR and /TR do the same.
            return has("BG2"_n) ? ps_value(rip_status::ok) : apply(ctx, "BG2"_n, value, given);
        case "BG2"_n:
            return run_setter(ctx, value, initial_black_generation, "setblackgeneration"_xn);
        case "UCR"_n:
            return has("UCR2"_n) ? ps_value(rip_status::ok) : apply(ctx, "UCR2"_n, value, given);
        case "UCR2"_n:
            return run_setter(ctx, value, initial_undercolour_removal, "setundercolorremoval"_xn);
        case "TR"_n:
            return has("TR2"_n) ? ps_value(rip_status::ok) : set_transfer(ctx, value);
        case "TR2"_n:
            return set_transfer(ctx, value);
        case "HT"_n:
            return set_halftone(ctx, value, given);
        case "Font"_n:
            return set_font(ctx, value);
        case "BM"_n:
            return pdf_blend_mode_from_object(ctx, *state, value);
        case "SMask"_n:
            return set_soft_mask(ctx, value);
        case "UseBlackPtComp"_n:
            return value.is_name() ? pdf_black_point_set(ctx, *state->gs, value) : rip_status::typecheck;
        // Other keys, such as /Type, are ignored without an error.
        default:
            return rip_status::ok;
        }
    }

    rip_status set_number(rip_context* ctx, ps_value key, ps_value value) const {
        gstate* gs = ctx->gs;
        float number;
        if (!ps_get_float(value, &number))
            return rip_status::typecheck;
        switch (key) {
        case "LW"_n:
            // Half the width is stored, and the sign is dropped: `/LW -3` gives 1.5.
            gs->half_line_width = std::fabs(number) / 2;
            // The margin depends on the line's width, miter limit, cap and join, so it is computed
            // again after a change to any of them.
            gs_stroke_margin(gs);
            break;
        case "ML"_n:
            gs->miter_limit = std::max(number, 1.0F);
            gs_stroke_margin(gs);
            break;
        case "FL"_n:
            // A value of 1 or more leaves the flatness in force, whereas `i` would reduce it to 1.
            if (number < 1)
                gs->flatness = number;
            break;
        case "SM"_n:
            gs->smoothness = number;
            break;
        case "CA"_n:
            state->gs->transparency.stroke_alpha = std::clamp(number, 0.0F, 1.0F);
            break;
        // `apply` sends six keys here, so what is left is /ca.
        default:
            state->gs->transparency.fill_alpha = std::clamp(number, 0.0F, 1.0F);
            break;
        }
        return rip_status::ok;
    }

    rip_status set_flag(rip_context* ctx, ps_value key, bool on) {
        pdf_gstate& own = *state->gs;
        switch (key) {
        case "OP"_n:
            // /OP speaks for filling too unless there is an /op. `/OP true` alone sets both, while
            // `/OP true /op false` overprints strokes only, in whichever order the entries are
            // met.
            if (!has("op"_n))
                change(own.fill.overprint, on);
            change(own.stroke.overprint, on);
            break;
        case "op"_n:
            change(own.fill.overprint, on);
            break;
        case "SA"_n:
            ctx->gs->paint_flags &= ~uint32_t{paint_stroke_adjust};
            if (on)
                ctx->gs->paint_flags |= paint_stroke_adjust;
            break;
        case "TK"_n:
            own.transparency.text_knockout = on;
            break;
        // Only /AIS is left of the keys that `apply` sends here.
        default:
            own.transparency.alpha_is_shape = on;
            break;
        }
        return rip_status::ok;
    }

    static rip_status set_line_style(gstate* gs, uint32_t field, ps_value value) {
        if (!value.is_int())
            return rip_status::typecheck;
        // Caps and joins both have just the styles 0, 1 and 2. A larger number could spill into
        // the neighbouring bits of paint_flags.
        if (value.integer() < 0 || value.integer() > 2)
            return rip_status::rangecheck;
        // `field` is the mask of the bits that hold the style, and its trailing zeros tell how far
        // to shift. With a mask of binary 1100 the style 2 is shifted by 2 and becomes 1000.
        gs->paint_flags = (gs->paint_flags & ~field) | static_cast<uint32_t>(value.integer())
                                                           << std::countr_zero(field);
        gs_stroke_margin(gs);
        return rip_status::ok;
    }

    rip_status set_font(rip_context* ctx, ps_value value) const {
        const auto* pair = ps_is_array(value) ? value.as<ps_array>() : nullptr;
        if (!pair || pair->length != 2)
            return rip_status::typecheck;
        // Only the size is resolved here. The font is passed on as the array holds it, which may
        // be an indirect reference.
        const ps_holder given(ctx, pdf_resolve(ctx, state->document, pair->items[1]));
        float size;
        if (!ps_get_float(given.get(), &size))
            return rip_status::typecheck;
        return pdf_font_choose(ctx, *state, pair->items[0], size);
    }

    // A mask is drawn when all other entries are in force.
    rip_status set_soft_mask(rip_context* ctx, ps_value value) {
        // Where the content has no transparency, the entry is ignored whatever its value is.
        if (!state->transparent())
            return rip_status::ok;
        // Ending a mask takes effect at once, with 0 for no mask. A dictionary is only noted in
        // `mask`, and the `soft_mask` step draws it.
        if (value.is_null() || value == "None"_n)
            state->gs->transparency.soft_mask = 0;
        else if (ps_is_dict(value))
            mask = ps_share(ctx, value);
        else
            return rip_status::typecheck;
        return rip_status::ok;
    }

    rip_status set_overprint_mode(ps_value value) {
        if (!value.is_int())
            return rip_status::typecheck;
        if (value.integer() != 0 && value.integer() != 1)
            return rip_status::rangecheck;
        change(state->gs->overprint_mode, value.integer() == 1);
        return rip_status::ok;
    }

    // Both colours depend on these settings. They are derived when all entries are in force.
    void change(bool& setting, bool on) { colours_changed |= std::exchange(setting, on) != on; }

    rip_status set_dash(rip_context* ctx, ps_value value) const {
        if (!ps_is_array(value))
            return rip_status::typecheck;
        const auto* array = value.as<ps_array>();
        if (array->length != 2)
            return rip_status::rangecheck;
        // The lengths within the dash array may be references too, so everything below the value
        // is resolved. `whole` keeps the result alive until gs_setdash has returned.
        const ps_holder whole(ctx, pdf_object_deep_resolve(ctx, state->document, value));
        if (whole.get().is_error())
            return whole.get().status();
        const ps_value* items = whole.get().as<ps_array>()->items;
        float phase;
        if (!ps_get_float(items[1], &phase))
            return rip_status::typecheck;
        return gs_setdash(ctx, items[0], phase);
    }

    // ----- entries that run a PostScript operator: the values go onto the stack

    // Takes over the reference.
    ps_value run_with(rip_context* ctx, ps_value operand, ps_value operation) {
        // An error in place of an operand is passed through, so callers can hand over the result
        // of a conversion without checking it.
        if (operand.is_error())
            return operand;
        if (rip_status status = ps_push(ctx, operand); failed(status)) {
            ps_unref(ctx, operand);
            return status;
        }
        // This is set only once the operand is on the stack. If the push fails, the walk through
        // the entries simply goes on from the next slot.
        next = after_procedure;
        return operation;
    }

    ps_value run_operator(rip_context* ctx, ps_value operand, ps_value name) {
        const ps_value operators = ps_dict_get(ctx->systemdict, "PDFDict"_n);
        const ps_value found = ps_dict_get(operators, name);
        // run_with takes over a reference, but the operand here is borrowed from the holder in
        // `advance`, so it gets one of its own.
        return found == ps_no_value ? ps_value(rip_status::undefined) : run_with(ctx, ps_ref(operand), found);
    }

    // Glyphs and uncoloured cells leave all this to who paints with them.
    static bool is_locked(const rip_context* ctx) { return ctx->gs->device_flags & dev_no_transfer; }

    ps_value procedure_for(rip_context* ctx, ps_value value, ps_value identity) {
        return value == "Identity"_n ? ps_ref(identity) : working_procedure(ctx, value);
    }

    // Each colour that is set later runs these functions. One that always fails, or takes more values than the one that
    // it is given, would cost all of them, so it is refused.
    ps_value working_procedure(rip_context* ctx, ps_value value) {
        ps_holder procedure(ctx, pdf_function_procedure(ctx, state->document, value));
        const std::shared_ptr<const function> made = function_of_procedure(ctx, procedure.get());
        // What has no function of the engine behind it is returned as it is, without a trial.
        if (!made)
            return procedure.release();
        if (made->inputs() != 1)
            return rip_status::rangecheck;
        std::vector<float> results(static_cast<size_t>(made->outputs));
        const auto [low, high] = made->domain[0];
        rip_status status = rip_status::ok;
        // The function is tried at 30% and 80% of its domain, which is at 0.3 and 0.8 for a domain
        // from 0 to 1. One success is enough; if both fail, the status of the second is returned.
        for (const float share : {0.3F, 0.8F}) {
            const float input = low + share * (high - low);
            status = (*made)(&input, results.data());
            if (!failed(status))
                return procedure.release();
        }
        return status;
    }

    ps_value run_setter(rip_context* ctx, ps_value value, size_t initial, ps_value operation) {
        if (is_locked(ctx))
            return rip_status::ok;
        colours_changed = true;
        // `initial` is the index in state->initial_rendering of the value that was in force at the
        // start. /Identity becomes null for these operators, and so does a value that is missing.
        ps_value operand =
            value == "Default"_n ? ps_ref(state->initial_rendering[initial]) : procedure_for(ctx, value, ps_null);
        if (!operand || operand == ps_no_value)
            operand = ps_null;
        return run_with(ctx, operand, operation);
    }

    ps_value empty_procedure(rip_context* ctx) const {
        ps_array* none = ps_array_new(ctx, 0, 0);
        if (!none)
            return rip_status::VMerror;
        // These attributes make the empty array a procedure. Run on a colour value it leaves that
        // value on the stack unchanged, which is the identity.
        none->attributes |= attr_exec | attr_procedure;
        return none;
    }

    ps_value set_transfer(rip_context* ctx, ps_value value) {
        if (is_locked(ctx))
            return rip_status::ok;
        colours_changed = true;
        pdf_drop_waiting_transfer(ctx, *state->gs);
        const bool initial = value == "Default"_n;
        // One function for all colorants goes to settransfer. /Default takes the other way,
        // because the initial functions are kept as four separate values.
        if (!initial && !ps_is_array(value))
            return run_with(ctx, procedure_for(ctx, value, ps_null), "settransfer"_xn);
        if (!initial && value.as<ps_array>()->length != 4)
            return rip_status::rangecheck;
        // The number of operands is noted so that a failure can take back what was pushed. If the
        // third function is refused, the two before it are popped again.
        const int operands = ps_operand_count(ctx);
        for (size_t i = 0; i < 4; ++i) {
            ps_holder one;
            if (initial) {
                one = ps_share(ctx, state->initial_rendering[i]);
            } else {
                const ps_holder part(ctx, pdf_resolve(ctx, state->document, value.as<ps_array>()->items[i]));
                // Within an array the identity has to be a real procedure, unlike the null that
                // settransfer gets.
                one = {ctx, part.get() == "Identity"_n ? empty_procedure(ctx) : working_procedure(ctx, part.get())};
            }
            // A function that is missing or null counts as the identity too, so that
            // setcolortransfer finds its four operands.
            if (!one || one.get() == ps_no_value || one.get().is_null())
                one = {ctx, empty_procedure(ctx)};
            const rip_status status = one.get().is_error() ? one.get().status() : ps_push_ref(ctx, one);
            if (failed(status)) {
                ps_pop(ctx, ps_operand_count(ctx) - operands);
                return status;
            }
        }
        next = after_procedure;
        return "setcolortransfer"_xn;
    }

    // ----- halftones

    ps_value set_halftone(rip_context* ctx, ps_value value, ps_value given) {
        if (ctx->params.lock_screens)
            return rip_status::ok;
        if (value == "Default"_n) {
            colours_changed = true;
            const ps_value initial = state->initial_rendering[initial_halftone];
            // If no halftone was noted at the start, the one in force stays.
            return ps_is_dict(initial) ? run_with(ctx, ps_ref(initial), "sethalftone"_xn) : ps_value(rip_status::ok);
        }
        ps_dict* halftone = pdf_dict_of(value);
        if (!halftone)
            return rip_status::typecheck;
        // The number of the indirect object identifies the halftone, and convert_halftone stores
        // it as /UniqueID. A halftone that is given directly has -1 and is converted each time.
        const int64_t number = pdf_is_ref(given) ? pdf_ref_number(given) : -1;
        const gstate* gs = ctx->gs;
        // The same halftone is in force already. If `12 0 R` was set before, the dictionary in
        // force has the /UniqueID 12, and neither the conversion nor the colours need to be done
        // again.
        if (number >= 0 && gs->halftone_dict &&
            ps_dict_get(gs->halftone_dict, "UniqueID"_n) == ps_value::of_int(number))
            return rip_status::ok;
        colours_changed = true;
        const rip_status status = convert_halftone(ctx, value, number, 0);
        if (status == rip_status::handled)
            return rip_status::ok;
        return failed(status) ? status : run_with(ctx, ps_ref(ps_value(halftone)), "sethalftone"_xn);
    }

    // handled: the halftone makes no sense and the one in force stays.
    rip_status convert_halftone(rip_context* ctx, ps_value value, int64_t number, int depth) {
        pdf_document* doc = state->document;
        ps_dict* halftone = pdf_dict_of(value);
        if (!halftone)
            return rip_status::typecheck;
        // set_halftone starts at 0 and each level of type 5 adds 1, so levels 0 to 2 are accepted.
        // This also ends the recursion when a type 5 halftone contains itself.
        if (depth > 2)
            return rip_status::rangecheck;
        if (number >= 0)
            RETURN_IF_FAILED(ps_dict_give(ctx, halftone, "UniqueID"_n, ps_value::of_int(number)));
        // The code below and the convert functions read these four entries with a plain
        // ps_dict_get, so they have to be completed first.
        pdf_dict_complete(ctx, doc, halftone, {"Frequency"_n, "Angle"_n, "SpotFunction"_n, "TransferFunction"_n});
        const ps_value type = pdf_dict_resolve_in_place(ctx, doc, halftone, "HalftoneType"_n);
        if (!type.is_int())
            return rip_status::typecheck;
        switch (type.integer()) {
        case 1:
            // This also passes on `handled` for a useless frequency, so that set_halftone keeps
            // the screen in force.
            if (rip_status status = convert_screen(ctx, halftone); status != rip_status::ok)
                return status;
            break;
        case 5:
            // Type 5 only collects halftones for single colorants. Their transfer functions are
            // converted in the recursive calls.
            return convert_colorants(ctx, halftone, depth);
        case 6:
        case 10:
        case 16:
            if (!pdf_is_stream(value))
                return rip_status::typecheck;
            RETURN_IF_FAILED(
                ps_dict_give(ctx, halftone, "Thresholds"_n, pdf_stream_open_decoded(ctx, doc, value.as<pdf_stream>())));
            break;
        default:
            return rip_status::rangecheck;
        }
        const ps_value transfer = ps_dict_get(halftone, "TransferFunction"_n);
        // An array is left alone. The empty procedure that an earlier conversion has stored for
        // /Identity is one, and the same dictionary may come here again.
        if (transfer == ps_no_value || ps_is_array(transfer))
            return rip_status::ok;
        return ps_dict_give(ctx, halftone, "TransferFunction"_n,
                            transfer == "Identity"_n ? empty_procedure(ctx) : working_procedure(ctx, transfer));
    }

    rip_status convert_screen(rip_context* ctx, ps_dict* halftone) {
        const ps_value given = ps_dict_get(halftone, "Frequency"_n);
        float frequency = 1;
        if (given != ps_no_value && !ps_get_float(given, &frequency))
            return rip_status::typecheck;
        // Written this way, the test catches a NaN as well as zero and negative numbers. An absent
        // frequency counts as 1 and passes.
        if (!(frequency > 0))
            return rip_status::handled;
        return convert_spot_function(ctx, halftone);
    }

    rip_status convert_colorants(rip_context* ctx, ps_dict* halftone, int depth) {
        for (const dict_entry& entry : *halftone) {
            const ps_value key = entry.key;
            // All other keys are taken for names of colorants.
            if (!entry.used() || key == "HalftoneType"_n || key == "Type"_n || key == "UniqueID"_n ||
                key == "HalftoneName"_n)
                continue;
            // The part needs a reference of its own, because its entry may be replaced below while
            // its dictionary is still in use.
            const ps_holder part(ctx, ps_ref(pdf_dict_resolve_in_place(ctx, state->document, halftone, key)));
            ps_dict* dictionary = pdf_dict_of(part.get());
            if (!dictionary)
                continue;
            RETURN_IF_FAILED(convert_halftone(ctx, part.get(), -1, depth + 1));
            // sethalftone expects dictionaries, so a threshold stream gives way to its dictionary,
            // which has the opened data in /Thresholds by now.
            if (pdf_is_stream(part.get()))
                RETURN_IF_FAILED(ps_dict_give(ctx, halftone, key, ps_ref(ps_value(dictionary))));
        }
        RETURN_IF_FAILED(vm_dict_prepare_write(ctx, halftone));
        // In this type of halftone the keys name colorants, so /Type has no place in what
        // PostScript gets. It is removed only after the loop, which walks through the same table.
        ps_dict_remove(ctx, halftone, "Type"_n);
        return rip_status::ok;
    }

    rip_status convert_spot_function(rip_context* ctx, ps_dict* halftone) {
        pdf_document* doc = state->document;
        const ps_value given = ps_dict_get(halftone, "SpotFunction"_n);
        if (given == ps_no_value)
            return rip_status::ok;
        // This is a procedure already, for example from an earlier conversion of the same
        // dictionary.
        if (ps_is_array(given) && given.object()->executable())
            return rip_status::ok;
        if (given.is_name() || ps_is_array(given)) { // Of several names the first known one counts.
            const std::span names =
                given.is_name() ? std::span<const ps_value>(&given, 1)
                                : std::span<const ps_value>(given.as<ps_array>()->items, given.as<ps_array>()->length);
            // With `[/Foo /Round]` and only /Round known, /Foo is passed over and /Round's
            // procedure is stored. Items that aren't names are skipped, and if no name is known
            // the result is `undefined`.
            for (ps_value name : names)
                if (name.is_name() && ps_is_dict(doc->spot_functions))
                    if (const ps_value* known = ps_dict_find(doc->spot_functions.as<ps_dict>(), name))
                        return ps_dict_give(ctx, halftone, "SpotFunction"_n, ps_ref(*known));
            return rip_status::undefined;
        }
        // This doesn't go through working_procedure, which refuses all functions that don't have
        // exactly one input: a spot function takes x and y.
        return ps_dict_give(ctx, halftone, "SpotFunction"_n, pdf_function_procedure(ctx, doc, given));
    }

    // ----- soft masks: the group is drawn like a form, with the mask's dictionary as its group

    ps_value run_soft_mask(rip_context* ctx) {
        pdf_document* doc = state->document;
        auto* own = mask.get().as<ps_dict>();
        const ps_value group = pdf_dict_resolve_in_place(ctx, doc, own, "G"_n);
        if (group.is_null() || group == ps_no_value)
            return rip_status::ok;
        if (!pdf_is_stream(group))
            return rip_status::typecheck;
        auto* stream = group.as<pdf_stream>();
        // A group that would draw itself again is left out, which prevents an endless recursion.
        if (pdf_runs_itself(ctx, *state, *stream))
            return rip_status::ok;
        // Content may choose the same mask again for each of its marks.
        drawn_soft_mask earlier{own, stream, 0};
        // The device is asked whether it has drawn this mask dictionary with this group before. If
        // so, its `id` is used and nothing is drawn.
        const rip_status known = dev_ask<control::soft_mask_drawn>(ctx, earlier);
        if (known == rip_status::handled) {
            state->gs->transparency.soft_mask = earlier.id;
            // The state was flushed at the end of the entries, before the mask was known, so it
            // has to be flushed again.
            return pdf_transparency_state_flush(ctx, *state, pdf_paints::nothing);
        }
        RETURN_IF_FAILED(known);
        const ps_value resources = pdf_dict_resolve_in_place(ctx, doc, stream->dictionary, "Resources"_n);
        const ps_value procedure = pdf_form_paintproc_new(ctx, doc, stream, resources, mask, false);
        if (procedure.is_error())
            return procedure;
        // The frame holds the procedure while the exec loop runs it. `next` is `done` already, so
        // nothing more is left to do afterwards.
        program = {ctx, procedure};
        state->flags |= exec_takes_matrix;
        return program;
    }
};

rip_status op_gs(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    ps_value found;
    RETURN_IF_FAILED(pdf_named_resource(ctx, *state, resource_category::ext_gstate, found));
    // A resource that resolves to null is no error: the name is popped and the state stays as it
    // is.
    if (found.is_null()) {
        ps_pop(ctx);
        return rip_status::ok;
    }
    if (!ps_is_dict(found))
        return rip_status::typecheck;
    // The device hears of the dictionary before any entry is applied, and while the name that it
    // is told is still on the stack. An answer that isn't accepted ends the operator.
    if (state->reports.settings) {
        content_setting report{*ctx->op, found};
        RETURN_IF_FAILED(accepted(dev_ask<control::content_setting>(ctx, report)));
    }
    auto* frame = ps_push_frame<extgstate_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    // The other members are left as they start out, and the walk relies on zeros there: slot 0, no
    // changed colours, and the step `entries`, which must therefore stay the first in its
    // enumeration.
    frame->state = state;
    frame->dict = ps_share(ctx, found.as<ps_dict>());
    ps_pop(ctx);
    return rip_status::again;
}

} // namespace

// The empty row marks the end of the table.
const operator_row pdf_state_operators[] = {{"q", op_q}, {"Q", op_Q}, {"cm", op_cm}, {"i", op_i, 1}, {"gs", op_gs}, {}};

} // namespace rip

// g, rg, k, sc, cs and their kin; and the colours on their way into the graphics state.
//
// Content keeps a fill and a stroke colour of its own. Only when something is painted does one of them become the
// current colour, so that the device chain hears of colours that are used.
#include "rip/colour/colour.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {

// ----- into the graphics state

bool pdf_colours_differ(const colour_record& a, const colour_record& b) {
    // Differences in these bits alone don't make another colour. pdf_colour_install tests
    // colour_marked by itself.
    constexpr uint32_t passing = colour_transient | colour_force_update | colour_marked;
    // The arrays are compared byte by byte. A difference that means nothing costs no more than a
    // needless installation, whereas an overlooked one would paint in the old colour.
    if ((a.flags ^ b.flags) & ~passing || !(a.space == b.space) || a.pattern != b.pattern ||
        a.icc_index != b.icc_index || !(a.colorant == b.colorant) || a.tint_level != b.tint_level ||
        a.index != b.index || a.sep_level != b.sep_level || memcmp(a.levels, b.levels, sizeof a.levels) != 0 ||
        memcmp(a.derived, b.derived, sizeof a.derived) != 0 || memcmp(a.values, b.values, sizeof a.values) != 0)
        return true;
    // The flags have been found equal, so both are DeviceN here. The counts are compared first,
    // and only as many tints and names as are in use.
    return a.flags & cspace_devicen &&
           (a.dn_count != b.dn_count || !std::equal(a.dn_tints, a.dn_tints + a.dn_count, b.dn_tints) ||
            !std::equal(a.dn_names, a.dn_names + a.dn_count, b.dn_names));
}

rip_status pdf_colour_derive_again(rip_context* ctx, const pdf_gstate& gs, pdf_colour& paint) {
    // An uncoloured pattern has a colour beneath it, and any other none.
    if (paint.colour.is_pattern() && !(paint.colour.flags & cspace_ncomps))
        return rip_status::ok;
    // The overprint flag belongs to the fill or the stroke, but the overprint mode is common to
    // both and comes from the graphics state.
    return colour_derive_again(ctx, paint.colour, paint.overprint, gs.overprint_mode);
}

static bool same_overprint(const gstate& gs, const pdf_gstate& own, const pdf_colour& paint) {
    return gs.overprint() == paint.overprint && gs.overprint_mode() == own.overprint_mode;
}

namespace {

// Makes one of the content's colours current, in steps that the device may interrupt. Each step
// sets `next` before it calls out, so that a later run goes on behind the call instead of
// repeating it.
struct install_frame {
    enum step : uint8_t { set_space, copy, announce, done };
    pdf_exec_state* state;
    pdf_side side;
    step next;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        gstate* gs = ctx->gs;
        const pdf_colour& paint = state->gs->paint(side);
        switch (next) {
        case set_space:
            next = copy;
            // An equal space is left alone, which spares the device chain. If a pattern is
            // current, the space is set again even when the two compare equal.
            if (!(gs->colour.space == paint.colour.space) || gs->colour.is_pattern())
                if (rip_status status =
                        gs_set_colour_space(ctx, paint.colour.space, paint.colour.flags & uint32_t{cspace_code});
                    status != rip_status::ok)
                    return status;
            [[fallthrough]];
        case copy: {
            next = announce;
            RETURN_IF_FAILED(colour_copy(ctx, gs->colour, true, paint.colour));
            // The device hears of overprinting before it hears of the colour that is to be painted
            // with it.
            if (!same_overprint(*gs, *state->gs, paint)) {
                gs->set_overprint(paint.overprint, state->gs->overprint_mode);
                if (rip_status status = accepted(send_overprint(ctx, reason_setup)); status != rip_status::ok)
                    return status;
            }
            [[fallthrough]];
        }
        case announce: {
            next = done;
            // After the copy this is the new colour's pattern, and it is announced ahead of the
            // colour.
            if (pattern_record* pattern = gs->colour.pattern) {
                if (rip_status status = accepted(send_pattern(ctx, reason_setup, pattern)); status != rip_status::ok)
                    return status;
            }
            return accepted(send_colour(ctx, reason_setup));
        }
        case done:
            break;
        }
        return rip_status::ok;
    }
};

} // namespace

rip_status pdf_colour_install(rip_context* ctx, pdf_exec_state& state, pdf_side side) {
    const pdf_colour& paint = state.gs->paint(side);
    const colour_record& current = ctx->gs->colour;
    // A marked colour is installed even if nothing differs. Otherwise, text that is shown twice in
    // the same fill colour causes one installation, and the second call returns ok without a
    // frame.
    if (!(paint.colour.flags & colour_marked) && same_overprint(*ctx->gs, *state.gs, paint) &&
        !pdf_colours_differ(paint.colour, current))
        return rip_status::ok;
    auto* frame = ps_push_frame<install_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = &state;
    frame->side = side;
    // The colour isn't in force yet: the caller has to hand `again` on to the interpreter and
    // paint after the frame has run.
    return rip_status::again;
}

// ----- into the content's own colours

ps_value pdf_intent_program_new(rip_context* ctx) {
    // findcolorrendering replaces the intent's name with that of a rendering dictionary and a
    // boolean. The boolean is popped, since the name can be used even if it is only a substitute.
    ps_string* text = ps_string_from(ctx, "findcolorrendering pop /ColorRendering findresource setcolorrendering", 0);
    if (!text)
        return rip_status::VMerror;
    // Without this attribute the interpreter would push the string as data instead of running it.
    text->attributes |= attr_exec;
    return text;
}

rip_status pdf_colour_space_install(rip_context* ctx, ps_value space, colour_record& colour) {
    const int32_t profile = pdf_icc_unwrap(space);
    // With the same space the colour keeps its values and just takes the new profile number.
    // Patterns go the long way, which also releases the pattern.
    if (space == colour.space && !(colour.flags & cspace_pattern)) {
        colour.icc_index = profile;
        return rip_status::ok;
    }
    const int code = cspace_classify(ctx, space);
    if (code < 0)
        return rip_status::typecheck;
    // Everything that can refuse the space comes before the old colour is released, so a bad space
    // leaves the colour as it was.
    RETURN_IF_FAILED(cspace_validate(ctx, space, code));
    // The reference is taken before the release, because the old colour might hold the last one to
    // this very space.
    ps_ref(space);
    colour_release(ctx, colour);
    colour = {};
    colour.space = space;
    colour.flags = static_cast<uint32_t>(code);
    colour.icc_index = profile;
    // The first values and the first index are to count as new.
    std::fill_n(colour.levels, 4, level_unpainted);
    colour.index = UINT16_MAX;
    RETURN_IF_FAILED(colour_separation_setup(ctx, colour));
    return colour_devicen_setup(ctx, colour);
}

namespace {

// A profile's colour may lie anywhere, so the first one is set by its components.
rip_status set_first_colour(rip_context* ctx, pdf_exec_state& state, pdf_colour& paint) {
    colour_record& colour = paint.colour;
    gstate* gs = ctx->gs;
    const int32_t profile = colour.icc_index;
    if (profile > 0 && !colour.is_pattern()) {
        const int n = colour_ncomps(colour);
        // The loop below pushes without looking at the stack's limit.
        RETURN_IF_FAILED(ps_ostack_reserve(ctx, n));
        // Tints start at 1, which is full ink, and other components at 0. A profile with three
        // components gets 0 0 0, and a Separation gets 1.
        const float first = colour.flags & (cspace_separation | cspace_devicen) ? 1 : 0;
        for (int i = 0; i < n; ++i)
            *++ctx->op = colour.flags & cspace_indexed ? ps_value::of_int(0) : ps_value::of_real(first);
        return colour_push_setcolor(ctx, colour, paint.overprint, state.gs->overprint_mode);
    }
    const uint32_t before = gs->paint_flags;
    // colour_set_initial isn't given the overprint mode, so the flag in the graphics state is set
    // to the content's mode for this one call and restored afterwards, also on failure.
    gs->paint_flags = state.gs->overprint_mode ? before | paint_overprint_mode : before & ~paint_overprint_mode;
    const rip_status status =
        colour_set_initial(ctx, colour, static_cast<int>(colour.flags & cspace_code), paint.overprint);
    gs->paint_flags = before;
    return status;
}

// True in a glyph that takes the colour of its text. The operands of the colour operator are dropped then.
bool colours_are_ignored(rip_context* ctx, const pdf_exec_state& state) {
    if (!(state.flags & exec_captures_glyph))
        return false;
    // The stored count is of what lay beneath the operator's own operands: with 5 on the stack and
    // 2 beneath, 3 are popped. The maximum guards against a stack that has become shorter.
    ps_pop(ctx, std::max(ps_operand_count(ctx) - state.at_operator.operands, 0));
    return true;
}

// The lowest bit of an operator's variant is set for strokes.
pdf_side side_of(const ps_object* self) { return operator_variant(self) & 1 ? pdf_side::stroke : pdf_side::fill; }

rip_status install_named_space(rip_context* ctx, pdf_exec_state& state, pdf_colour& paint) {
    const ps_holder space(ctx, pdf_colour_space_resolve(ctx, state, *ctx->op));
    // The holder drops its reference on return. pdf_colour_space_install has taken one of its own
    // by then.
    return space.get().is_error() ? space.get().status() : pdf_colour_space_install(ctx, space.get(), paint.colour);
}

// A file that was cut off often lacks its profiles, or the arrays that refer to them.
bool may_be_profile(const pdf_exec_state& state, ps_value name) {
    const ps_value space = pdf_resource_lookup(state.resources, resource_category::color_space, name, false);
    // A name that the resources lack counts as a possible profile, and so does anything but an
    // array. An empty array doesn't.
    return !ps_is_array(space) || (space.as<ps_array>()->length && space.as<ps_array>()->items[0] == "ICCBased"_n);
}

rip_status op_set_space(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    if (colours_are_ignored(ctx, *state))
        return rip_status::ok;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    pdf_colour& paint = state->gs->paint(side_of(self));
    paint.colour.flags &= ~uint32_t{colour_marked};
    const rip_status status = install_named_space(ctx, *state, paint);
    // This is noted before the error is returned, because the sc that follows has to know of it.
    // The name is still on the stack, as it is popped only on success.
    paint.lacks_profile = pdf_is_tolerated(ctx, status) && may_be_profile(*state, *ctx->op);
    RETURN_IF_FAILED(status);
    ps_pop(ctx);
    return set_first_colour(ctx, *state, paint);
}

// The other bits of the variant tell the space: gray, RGB or CMYK.
rip_status op_set_device_colour(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    if (colours_are_ignored(ctx, *state))
        return rip_status::ok;
    // For K, the variant 5 gives 5 >> 1 = 2, which is CMYK, and its lowest bit chooses the stroke.
    const int space = operator_variant(self) >> 1;
    pdf_colour& paint = state->gs->paint(side_of(self));
    paint.colour.flags &= ~uint32_t{colour_marked};
    paint.lacks_profile = false;
    static constexpr int counts[] = {1, 3, 4};
    const int count = counts[space];
    if (!ps_has_operands(ctx, count))
        return rip_status::stackunderflow;
    // A damaged colour leaves the last one in force, and so its space.
    float components[4];
    // The components are read just to find out whether they are numbers. colour_push_setcolor
    // takes them from the operand stack, as it does in set_first_colour.
    RETURN_IF_FAILED(ps_pop_floats(ctx, ctx->op - count + 1, components, count));
    // The content's default space is used here rather than the plain device space, so that a
    // DefaultGray also applies to g.
    RETURN_IF_FAILED(pdf_colour_space_install(ctx, state->default_spaces[static_cast<size_t>(space)], paint.colour));
    return colour_push_setcolor(ctx, paint.colour, paint.overprint, state->gs->overprint_mode);
}

// scn and SCN with a pattern's name, which may have to be made first.
struct set_pattern_frame {
    enum step : uint8_t { find, set, done };
    pdf_exec_state* state;
    pdf_side side;
    step next;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (next == find) {
            next = set;
            // Making the pattern may take further runs of the interpreter. When it is done, a
            // dictionary lies on the stack where the name was.
            if (rip_status status = pdf_pattern_find(ctx, *state); status != rip_status::ok)
                return status;
        }
        // The first visit sets the colour and the next one merely ends the frame.
        if (std::exchange(next, done) == done)
            return rip_status::ok;
        pdf_colour& paint = state->gs->paint(side);
        // Both values are read while the dictionary is still on the stack, from which
        // colour_push_setcolor takes it.
        const ps_value shading = ps_dict_get(ctx->op->as<ps_dict>(), "Shading"_n);
        const ps_value profile = ps_dict_get(shading, "ICCBased"_n);
        const rip_status status = colour_push_setcolor(ctx, paint.colour, paint.overprint, state->gs->overprint_mode);
        if (!failed(status) && profile.is_int())
            paint.colour.icc_index = static_cast<int32_t>(profile.integer());
        return status;
    }
};

rip_status op_set_colour(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    if (colours_are_ignored(ctx, *state))
        return rip_status::ok;
    pdf_colour& paint = state->gs->paint(side_of(self));
    colour_record& colour = paint.colour;
    colour.flags &= ~uint32_t{colour_marked};
    if (paint.lacks_profile) { // The colours themselves tell how many components the profile had.
        const int count = ps_operand_count(ctx) - state->at_operator.operands;
        // Halving the count gives the index of the default space: 1 becomes 0 for gray, 3 becomes
        // 1 for RGB and 4 becomes 2 for CMYK. A pattern's name on top is no number and changes
        // nothing.
        if ((count == 1 || count == 3 || count == 4) && ctx->op->is_number())
            RETURN_IF_FAILED(
                pdf_colour_space_install(ctx, state->default_spaces[static_cast<size_t>(count / 2)], colour));
    }
    if (!colour.is_pattern()) {
        int32_t index;
        // An index that is written as 3.0 is passed on as the integer 3, the type that
        // set_first_colour uses for indexes too.
        if (colour.flags & cspace_indexed && ps_has_operands(ctx, 1) && ctx->op->is_real() &&
            ps_get_int(*ctx->op, &index))
            *ctx->op = ps_value::of_int(index);
        return colour_push_setcolor(ctx, colour, paint.overprint, state->gs->overprint_mode);
    }

    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // For an uncoloured pattern, the components of the colour beneath it lie under the name and
    // stay there for the frame.
    if (!ctx->op->is_name())
        return rip_status::typecheck;
    auto* frame = ps_push_frame<set_pattern_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = state;
    frame->side = side_of(self);
    return rip_status::again;
}

// ----- ri

struct intent_frame {
    pdf_exec_state* state;
    ps_holder program;
    ps_value intent;
    bool ran;

    ps_value run(cont_frame& frame) {
        // The first run hands the program to the interpreter. The second comes after it has
        // finished, so a program that fails leaves the intent of the graphics state unchanged.
        if (!std::exchange(ran, true))
            return program;
        frame.ctx->gs->rendering_intent = intent;
        return rip_status::ok;
    }
};

rip_status op_intent(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1) || !ctx->op->is_name())
        return rip_status::typecheck;
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    const ps_value intent = *ctx->op;
    // The program is skipped only if both the content and the graphics state have this intent,
    // since either can differ from the other.
    if (intent == state->gs->rendering_intent && intent == ctx->gs->rendering_intent) {
        ps_pop(ctx);
        return rip_status::ok;
    }
    ps_holder program(ctx, pdf_intent_program_new(ctx));
    if (program.get().is_error())
        return program.get().status();
    auto* frame = ps_push_frame<intent_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = state;
    frame->program = std::move(program);
    frame->intent = intent;
    state->gs->rendering_intent = intent; // The program takes the name from the stack.
    return rip_status::again;
}

} // namespace

// A device colour's variant is twice the index of its space, plus 1 for strokes: RG is 2 * 1 + 1 =
// 3. The operators sc, cs and their kin need just the stroke bit. The empty row ends the table.
const operator_row pdf_colour_operators[] = {
    {"g", op_set_device_colour, 0},
    {"G", op_set_device_colour, 1},
    {"rg", op_set_device_colour, 2},
    {"RG", op_set_device_colour, 3},
    {"k", op_set_device_colour, 4},
    {"K", op_set_device_colour, 5},
    {"sc", op_set_colour, 0},
    {"scn", op_set_colour, 0},
    {"SC", op_set_colour, 1},
    {"SCN", op_set_colour, 1},
    {"cs", op_set_space, 0},
    {"CS", op_set_space, 1},
    {"ri", op_intent},
    {},
};

} // namespace rip

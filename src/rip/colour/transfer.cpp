// From the levels that a colour was given to those that devices read: conversion between the process models, black
// generation, undercolour removal and transfer functions.
#include "rip/colour/colour.h"
#include "rip/colour/colourinternal.h"
#include "rip/colour/overprint.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/halftone.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Levels measure light for inks too: full_light in cyan means no cyan. It is a signed int, so that
// sums and differences can leave the range before level() clamps them.
constexpr int full_light = level_full_light;
constexpr uint16_t level(int v) { return static_cast<uint16_t>(std::clamp(v, 0, full_light)); }
float light_of(int v) { return static_cast<float>(v) / full_light; }

// Hands a number to a procedure.
ps_value call(rip_context* ctx, ps_value procedure, float argument) {
    // The argument must be on the stack before the procedure is returned, because the interpreter
    // runs the procedure only after the frame has handed it back. A failed push is returned in its
    // place.
    if (rip_status status = ps_push(ctx, ps_value::of_real(argument)); failed(status))
        return status;
    return procedure;
}

// A result of 0 to 1 as a level.
rip_status pop_level(rip_context* ctx, int& value) {
    float v;
    const rip_status status = pop_number(ctx, v);
    // On failure `value` stays as it was. Otherwise results outside 0 to 1 are clamped, not
    // refused.
    if (status == rip_status::ok)
        value = static_cast<int>(std::lround(std::clamp(v, 0.0F, 1.0F) * full_light));
    return status;
}

// Levels in all process colorants at once. Returns the black amount that undercolour removal starts from.
int derive(const gstate* gs, colour_record& c, uint32_t family, bool procedures) {
    uint16_t* d = c.derived;
    const uint16_t* v = c.levels;
    // The weights add up to 256, so equal components come out unchanged, and 128 rounds to the
    // nearest level.
    const auto luminance = [](int r, int g, int b) { return (77 * r + 150 * g + 29 * b + 128) >> 8; };
    switch (family) {
    case cspace_gray:
        std::fill_n(d, process_colorant_count, v[0]);
        // Gray is painted with black ink alone, so the other three inks go back to no ink. The
        // colorant "All" keeps the level in all of them.
        if (!(c.colorant == "All"_n))
            std::fill_n(d + colorant_cyan, 3, level_full_light);
        return 0;
    case cspace_rgb: {
        const int r = v[0], g = v[1], b = v[2], top = std::max({r, g, b});
        // Without procedures, all the black that the three inks share is taken out of them. For
        // RGB 0.2, 0.5, 0.8 the black amount is 0.2, so the inks become 0.4, 0.7, 1.0 and black
        // gets level 0.8. With procedures, the four ink levels set here are provisional:
        // take_black overwrites them.
        const int removed = procedures ? 0 : full_light - top;
        std::copy_n(v, 3, d);
        d[colorant_gray] = level(luminance(r, g, b));
        for (int i = 0; i < 3; ++i)
            d[colorant_cyan + i] = level(v[i] + removed);
        d[colorant_black] = level(procedures ? full_light - top : top);
        return full_light - top;
    }
    default: {
        const int c0 = v[0], m = v[1], y = v[2], k = v[3], light = luminance(c0, m, y);
        std::copy_n(v, 4, d + colorant_cyan);
        // Inks add up on displays; on paper each lets light through.
        const bool adds = gs->process_models & model_rgb;
        // For an ink level of 0.7 and a black level of 0.6, adding the inks leaves 0.3 of the
        // light, while multiplying leaves 0.42. The product caps both factors, so a level above
        // full light counts as no ink.
        const auto mix = [adds, k](int ink) {
            return level(adds ? ink + k - full_light
                              : static_cast<int>(
                                    (int64_t{std::min(ink, full_light)} * std::min(k, full_light) + full_light / 2) /
                                    full_light));
        };
        d[colorant_red] = mix(c0);
        d[colorant_green] = mix(m);
        d[colorant_blue] = mix(y);
        d[colorant_gray] = mix(light);
        return 0;
    }
    }
}

// The process models of the pages that have this colorant.
int models_with(int colorant) {
    if (colorant <= colorant_blue)
        return model_rgb;
    // The inks are also needed for model_rgb_as_cmyk, since transfer_separation computes red,
    // green and blue from them after their functions have run.
    return colorant == colorant_gray ? int{model_gray} : model_cmyk | model_rgb_as_cmyk | model_devicen;
}

// Runs the procedures that a colour passes on its way to the devices: undercolour removal and black generation (for RGB
// colours only), the transfer function of each component, and that of a Separation's colorant. Every step either
// returns a procedure, whose result the next stage takes from the stack, or `ok` to go straight on.
struct transfer_frame {
    enum stage_t : int32_t {
        remove_undercolour,
        undercolour_removed,
        generate_black,
        black_generated,
        begin_transfer,
        next_component,
        component_done,
        separation,
        separation_done,
        announce,
        finished,
    } stage;
    int32_t component;
    int32_t black;    // the amount of black ink
    uint16_t inks[4]; // The levels of an RGB colour as CMYK wait here until black has been generated.
    // Not owned: it may be the current colour or a caller's record, and has to outlive the frame.
    colour_record* colour;
    bool overprint, overprint_mode;
    bool skips_inks;   // A gray colour paints no cyan, magenta or yellow, whatever their functions make of white.
    bool results;      // The frame only leaves cyan, magenta, yellow and black on the stack.
    bool needs_tables; // Profiles or groups convert the colours later, and need the functions as tables.
    bool called;       // The last step has answered a procedure.

    ps_value run(cont_frame& frame) {
        // Steps that answer `ok` follow each other at once. Anything else leaves the loop, be it a
        // procedure to execute, an error or another frame's `again`, and the next call goes on
        // from the stage that was stored.
        while (stage != finished)
            if (const ps_value next = step(frame.ctx); next != rip_status::ok)
                return next;
        return rip_status::ok;
    }

private:
    // A procedure can set another colour, so these are asked anew after each call.
    bool is_devicen() const { return colour->flags & cspace_devicen && !colour->dn_not_rendered; }
    int components() const { return is_devicen() ? int{colour->dn_count} : int{process_colorant_count}; }
    // Tints of red, green and blue are amounts of light already, but are kept like amounts of ink.
    int devicen_light(int value) const {
        const int colorant = colorant_process_index(colour->dn_names[component]);
        // The mirroring is its own inverse, so the same function serves for the argument and for
        // the result: red kept as 0.7 is handed over as 0.3. A colorant that isn't red, green or
        // blue passes unchanged.
        return colorant >= colorant_red && colorant <= colorant_blue ? full_light - value : value;
    }

    ps_value call_if_set(rip_context* ctx, ps_value procedure, int argument, stage_t then) {
        // The stage must move on before the procedure is returned, or the next call would start
        // the same procedure again. `called` tells that next stage whether there is a result to
        // pop; without it, an operand of the program would be taken.
        stage = then;
        called = ps_is_procedure(procedure);
        return called ? call(ctx, procedure, light_of(argument)) : ps_value(rip_status::ok);
    }

    ps_value step(rip_context* ctx) {
        switch (stage) {
        case remove_undercolour:
            return call_if_set(ctx, ctx->gs->undercolor_removal, black, undercolour_removed);
        case undercolour_removed:
            return take_removal(ctx);
        case generate_black:
            return call_if_set(ctx, ctx->gs->black_generation, black, black_generated);
        case black_generated:
            return take_black(ctx);
        case begin_transfer:
            // Process colours need this before their functions, because transfer_component passes
            // over components at level_unpainted. DeviceN colours get it after their last
            // component instead.
            if (!is_devicen())
                gs_overprint_setup(ctx, *colour, overprint, overprint_mode);
            // transfer_component increments before it looks, so the first one is 0.
            component = -1;
            stage = next_component;
            break;
        case next_component:
            return transfer_component(ctx);
        case component_done:
            return take_component(ctx);
        case separation:
            return transfer_separation(ctx);
        case separation_done:
            return take_separation(ctx);
        case announce:
            return tell_devices(ctx);
        case finished:
            break;
        }
        return rip_status::ok;
    }

    rip_status take_removal(rip_context* ctx) {
        stage = generate_black;
        // With no procedure the full black amount is removed, as derive does by itself.
        int removed = black;
        if (called) {
            float amount;
            RETURN_IF_FAILED(pop_number(ctx, amount));
            // A negative amount adds ink. With a removal of 0.2, a level of 0.5 rises to 0.7, so
            // the ink falls from 0.5 to 0.3; with -0.2 it grows to 0.7.
            removed = static_cast<int>(std::lround(std::clamp(amount, -1.0F, 1.0F) * full_light));
        }
        for (int i = 0; i < 3; ++i)
            inks[i] = level(colour->levels[i] + removed);
        return rip_status::ok;
    }

    rip_status take_black(rip_context* ctx) {
        stage = results ? finished : begin_transfer;
        // With no black generation procedure, `black` keeps the amount that the frame started
        // with.
        if (called)
            RETURN_IF_FAILED(pop_level(ctx, black));
        inks[3] = level(full_light - black);
        if (!results) {
            std::copy_n(inks, 4, colour->derived + colorant_cyan);
            return rip_status::ok;
        }
        // Room for all four is made first, because the loop writes above the stack pointer without
        // checks. The numbers are amounts of ink, not light, and black ends on top.
        RETURN_IF_FAILED(ps_ostack_reserve(ctx, 4));
        for (const uint16_t ink : inks)
            *++ctx->op = ps_value::of_real(1 - light_of(ink));
        return rip_status::ok;
    }

    ps_value transfer_component(rip_context* ctx) {
        const gstate& gs = *ctx->gs;
        // The count is asked again each time, so that a colour changed by a procedure ends the
        // loop at its own length.
        if (++component >= components()) {
            if (is_devicen())
                gs_overprint_setup(ctx, *colour, overprint, overprint_mode);
            stage = is_devicen() ? announce : separation;
            return rip_status::ok;
        }
        if (is_devicen())
            return call_if_set(ctx, halftone_transfer_for_colorant(gs, colour->dn_names[component]),
                               devicen_light(colour->dn_levels_out[component]), component_done);
        const uint16_t value = colour->derived[component];
        const bool is_skipped = skips_inks && component >= colorant_cyan && component <= colorant_yellow;
        // Returning `ok` with the stage unchanged makes run() come straight back for the next
        // component. Functions of colorants that no current process model uses are not run at all.
        if (!(gs.process_models & models_with(component)) || value == level_unpainted || is_skipped)
            return rip_status::ok;
        return call_if_set(ctx, halftone_transfer_for_process(gs, component), value, component_done);
    }

    rip_status take_component(rip_context* ctx) {
        stage = next_component;
        if (!called)
            return rip_status::ok;
        int value;
        RETURN_IF_FAILED(pop_level(ctx, value));
        // The procedure may have left the colour with fewer components. This test follows the pop,
        // so the result is off the stack even when it is no longer wanted.
        if (component >= components())
            return rip_status::ok;
        if (is_devicen())
            colour->dn_levels_out[component] = level(devicen_light(value));
        // A DeviceN component that names a process colorant also updates the derived level, here
        // as light and without the mirroring. Other names have a negative index and change only
        // dn_levels_out.
        const int index = is_devicen() ? int{colorant_process_index(colour->dn_names[component])} : component;
        if (index >= 0)
            colour->derived[index] = level(value);
        return rip_status::ok;
    }

    ps_value transfer_separation(rip_context* ctx) {
        uint16_t* d = colour->derived;
        // This must wait until the inks have passed their functions, as it replaces red, green and
        // blue by ink times black: cyan at 0.7 and black at 0.8 give red 0.56.
        if (ctx->gs->process_models & model_rgb_as_cmyk)
            for (int i = 0; i < 3; ++i)
                d[i] = level(static_cast<int>((int64_t{d[colorant_cyan + i]} * d[colorant_black] + full_light / 2) /
                                              full_light));
        stage = announce;
        if (!(colour->flags & cspace_separation) || colour->colorant.is_null())
            return rip_status::ok;
        return call_if_set(ctx, halftone_transfer_for_colorant(*ctx->gs, colour->colorant), colour->sep_level,
                           separation_done);
    }

    rip_status take_separation(rip_context* ctx) {
        stage = announce;
        if (!called)
            return rip_status::ok;
        int value;
        RETURN_IF_FAILED(pop_level(ctx, value));
        colour->sep_level = level(value);
        return rip_status::ok;
    }

    rip_status tell_devices(rip_context* ctx) {
        constexpr uint32_t process_tables = param_bits(param_transfer_red, param_transfer_black);
        const bool lacks_tables = (ctx->gs->params->valid & process_tables) != process_tables;
        // The flag is cleared before the call, because the stage is still `announce`: if the
        // installation answers `again`, this step runs once more and must then go on to the
        // devices rather than install twice.
        if (std::exchange(needs_tables, false) && lacks_tables)
            if (const rip_status status = image_colour_install(ctx, *colour); status != rip_status::ok)
                return status;
        // Set before the announcement, whose answer may also be `again`. The frame then has
        // nothing left to do when it is resumed.
        stage = finished;
        return colour_announce(ctx, *colour);
    }
};

rip_status push_transfer(rip_context* ctx, colour_record& c, transfer_frame::stage_t stage, int black, bool overprint,
                         bool overprint_mode) {
    int32_t managed = 0;
    // The devices are asked before the frame is pushed, so that a failure leaves no frame behind.
    if (rip_status status = dev_ask<control::colour_managed>(ctx, managed); failed(status))
        return status;
    auto* frame = ps_push_frame<transfer_frame>(ctx, 0, "@transfer"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->stage = stage;
    frame->black = black;
    frame->colour = &c;
    frame->overprint = overprint;
    frame->overprint_mode = overprint_mode;
    // Groups of a document may blend in other colorants than the output's. What they hold goes through tables later.
    frame->needs_tables = managed || ctx->gs->state_flags & state_document_content;
    // `again` means that the frame is on top of the execution stack but hasn't run yet. Callers
    // rely on this to set skips_inks or results in it.
    return rip_status::again;
}

} // namespace

rip_status pop_number(rip_context* ctx, float& value) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // A value that isn't a number stays on the stack. The range is not checked here, so callers
    // clamp for themselves.
    if (!ps_get_float(*ctx->op, &value))
        return rip_status::typecheck;
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status colour_announce(rip_context* ctx, const colour_record& colour) {
    // Devices hear only of the graphics state's current colour; for another record the levels are
    // derived and nothing is sent.
    return &colour == &ctx->gs->colour ? send_colour(ctx, reason_setup) : rip_status::ok;
}

rip_status colour_derive_levels(rip_context* ctx, colour_record& c, uint32_t kind, bool overprint,
                                bool overprint_mode) {
    const gstate* gs = ctx->gs;
    const uint32_t family = kind & cspace_ncomps;
    c.family = static_cast<uint8_t>(family);
    if (!gs->process_models)
        return rip_status::ok;
    const bool trivial = gs->state_flags & state_default_transfer;
    // `kind` holds the family and may also carry colour_derive_only. That flag gives the built-in
    // conversion even when procedures are set, then returns with no transfer functions run and
    // nothing announced.
    const int black = derive(gs, c, family, !trivial && !(kind & colour_derive_only));
    if (kind & colour_derive_only)
        return rip_status::ok;
    c.flags &= ~(uint32_t{colour_transient} | uint32_t{colour_force_update});
    // Transfer functions start from the tints, also when they have changed since these were set.
    c.sep_level = c.tint_level;
    // The functions overwrite dn_levels_out, so it is filled from the untouched tints each time;
    // otherwise a second derivation would apply them twice. Both pointers may name the same array,
    // which needs no copy.
    if (c.flags & cspace_devicen && c.dn_levels != c.dn_levels_out)
        std::copy_n(c.dn_levels, c.dn_count, c.dn_levels_out);
    if (trivial) {
        gs_overprint_setup(ctx, c, overprint, overprint_mode);
        return colour_announce(ctx, c);
    }
    const rip_status status = push_transfer(
        ctx, c, family == cspace_rgb ? transfer_frame::remove_undercolour : transfer_frame::begin_transfer, black,
        overprint, overprint_mode);
    if (status == rip_status::again) {
        const uint16_t* ink = c.derived + colorant_cyan;
        const bool only_black = gs->process_models == model_gray && family == cspace_cmyk &&
                                std::all_of(ink, ink + 3, [](uint16_t v) { return v >= full_light; }) &&
                                c.derived[colorant_black] < full_light;
        ctx->exec_top->as<transfer_frame>().skips_inks =
            only_black || (family == cspace_gray && !(c.colorant == "All"_n));
    }
    return status;
}

rip_status colour_derive_again(rip_context* ctx, colour_record& c, bool overprint, bool overprint_mode) {
    // c.family has only the family bits, so colour_derive_only is never passed on and the transfer
    // functions run again.
    return colour_derive_levels(ctx, c, c.family, overprint, overprint_mode);
}

rip_status colour_push_separated(rip_context* ctx, colour_record& c) {
    // The first three levels are taken as red, green and blue. With `results` set, the frame ends
    // once four ink amounts are on the operand stack, before any transfer function or
    // announcement, so the overprint arguments don't matter.
    const int black = full_light - std::max({c.levels[0], c.levels[1], c.levels[2]});
    const rip_status status = push_transfer(ctx, c, transfer_frame::remove_undercolour, black, false, false);
    if (status == rip_status::again)
        ctx->exec_top->as<transfer_frame>().results = true;
    return status;
}

rip_status colour_finish_devicen(rip_context* ctx, colour_record& c, bool overprint) {
    if (ctx->gs->state_flags & state_default_transfer) {
        gs_overprint_setup(ctx, c, overprint, ctx->gs->overprint_mode());
        return colour_announce(ctx, c);
    }
    // The frame reads its arguments from dn_levels_out, so these must be filled in beforehand. It
    // starts past the undercolour stages, which is why the black amount is 0.
    return push_transfer(ctx, c, transfer_frame::begin_transfer, 0, overprint, ctx->gs->overprint_mode());
}

// ----- what white becomes

namespace {

// Runs each colorant's transfer function for 1.
struct white_frame {
    int32_t index;
    bool waits;
    colorant_levels* list; // counted by the graphics state

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        gstate* gs = ctx->gs;
        if (gs->transfer_samples != list)
            return rip_status::ok; // another one has replaced it
        if (std::exchange(waits, false)) {
            int value;
            if (rip_status status = pop_level(ctx, value); failed(status))
                return status;
            // The index moves on only when the result has been taken, so that after the call it
            // still names the row whose function ran.
            list->rows[index++].level = level(value);
        }
        // Rows without a function keep the full light that colour_chain_setup gave them.
        for (; index < list->count; ++index) {
            const ps_value procedure = halftone_transfer_for_colorant(*gs, list->rows[index].name);
            if (procedure != ps_no_value) {
                waits = true;
                return call(ctx, procedure, 1);
            }
        }
        // The function was looked up as "Gray", so the single row can be renamed only after the
        // loop.
        if (gs->process_models == model_gray)
            list->rows[0].name = "All"_n;
        // The list is kept only if some function changes white. One that inverts turns 1 into 0
        // and keeps it; a gamma curve leaves 1 at 1, so the list is dropped and a null pointer
        // stands for plain white.
        if (std::all_of(list->rows, list->rows + list->count, [](const auto& row) { return row.level == full_light; }))
            ps_unref(ctx, std::exchange(gs->transfer_samples, nullptr));
        return send_transfer(ctx, reason_setup);
    }
};

// Colorants of the halftone have functions of their own. "Default" stands for all that aren't named.
std::vector<ps_value> white_names(const gstate* gs) {
    if (gs->process_models == model_gray)
        return {"Gray"_n};
    std::vector<ps_value> names;
    if (gs->halftone && gs->halftone->type == 5)
        for (const halftone_entry& entry : gs->halftone->all())
            names.push_back(entry.colorant);
    // Names that the halftone has listed already are left out, so that their functions don't run
    // twice.
    for (const ps_value name : {"Red"_n, "Green"_n, "Blue"_n, "Gray"_n, "Default"_n})
        if (std::ranges::find(names, name) == names.end())
            names.push_back(name);
    return names;
}

} // namespace

rip_status colour_chain_setup(rip_context* ctx) {
    gstate* gs = ctx->gs;
    // Clearing the pointer also stops a white_frame that still works on the old list: it compares
    // the two and ends.
    ps_unref(ctx, std::exchange(gs->transfer_samples, nullptr));
    const std::vector<ps_value> names = white_names(gs);
    const bool moves = std::any_of(names.begin(), names.end(), [gs](ps_value name) {
        return halftone_transfer_for_colorant(*gs, name) != ps_no_value;
    });
    const auto derive_again = [ctx, gs] {
        return colour_derive_again(ctx, gs->colour, gs->overprint(), gs->overprint_mode());
    };
    if (!moves) {
        const rip_status status = derive_again(), told = send_transfer(ctx, reason_setup);
        // Two answers become one. A failed send wins, and so does its `again` unless the colour
        // failed; in the other cases the colour's status is returned.
        return failed(told) || (told == rip_status::again && !failed(status)) ? told : status;
    }
    auto* list = static_cast<colorant_levels*>(
        vm_alloc(ctx, type_transfer, sizeof(colorant_levels) + names.size() * sizeof(colorant_levels::row), 0));
    if (!list)
        return rip_status::VMerror;
    list->count = static_cast<int32_t>(names.size());
    for (size_t i = 0; i < names.size(); ++i)
        list->rows[i] = {names[i], level_full_light};
    // From here the list belongs to the graphics state, so the failed push below needs no release.
    // The frame holds a bare pointer, which it compares before use.
    gs->transfer_samples = list;
    auto* frame = ps_push_frame<white_frame>(ctx, 0, "@transfer"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->list = list;
    // This comes after the push, so that a frame for the current colour lies above the white one
    // and finishes first.
    const rip_status status = derive_again();
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    // Even when the colour was done at once, the white frame is still waiting to run.
    return rip_status::again;
}

} // namespace rip

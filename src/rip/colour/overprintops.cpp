// The overprint operators, and the plates that a colour leaves alone under overprint.
#include "rip/colour/cms.h"
#include "rip/colour/colour.h"
#include "rip/colour/operators.h"
#include "rip/colour/overprint.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {

bool gs_colorant_count_matches(rip_context* ctx, int32_t profile) {
    if (profile <= 0)
        return true;
    profile_query query{0, 0, -1};
    static_cast<void>(dev_ask<control::output_profile_cmyk>(ctx, query));
    return query.index == profile;
}

namespace {

constexpr uint16_t no_ink = level_full_light, untouched = level_unpainted;

bool paints_nothing(const colour_record& colour) {
    const auto none = [](const uint16_t* level, int n) {
        return std::all_of(level, level + n, [](uint16_t v) { return v >= no_ink; });
    };
    if (colour.flags & cspace_devicen)
        return none(colour.dn_levels, colour.dn_count);
    if (colour.flags & cspace_separation)
        return colour.tint() == 0;
    const uint32_t family = colour.flags & cspace_final;
    return (family == cspace_cmyk || family == cspace_rgb || family == cspace_gray) &&
           none(colour.levels, static_cast<int>(family));
}

// A DeviceN colour paints the plates of its own inks.
void set_up_inks(colour_record& colour, bool overprint) {
    const bool is_gray = (colour.flags & cspace_ncomps) == cspace_gray;
    std::fill_n(colour.derived, process_colorant_count, overprint ? untouched : no_ink);
    for (int i = 0; i < colour.dn_count; ++i) {
        const process_colorant colorant = colorant_process_index(colour.dn_names[i]);
        if (colorant < 0)
            continue;
        colour.derived[colorant] = colour.dn_levels_out[i];
        if (colorant == colorant_black && (is_gray || colour.dn_count == 1))
            colour.derived[colorant_gray] = colour.dn_levels_out[i];
    }
}

// A colour that has been converted to process inks from its alternate or base space.
void set_up_converted(rip_context* ctx, colour_record& colour, bool overprint, bool mode) {
    uint16_t* const code = colour.derived + colorant_cyan; // of cyan, magenta, yellow, black
    const uint16_t* const value = colour.levels;
    if ((colour.flags & cspace_ncomps) != cspace_cmyk || (overprint && !mode))
        return;
    if (overprint) {
        if (colour.flags & cspace_devicen) {
            for (int i = 0; i < colour.dn_count; ++i)
                if (colorant_process_index(colour.dn_names[i]) >= 0)
                    return;
        } else if (!gs_colorant_count_matches(ctx, colour.icc_index)) {
            return;
        }
        for (int i = 0; i < 4; ++i)
            if (value[i] == no_ink)
                code[i] = untouched;
    } else {
        for (int i = 0; i < 4; ++i)
            if (value[i] >= no_ink)
                code[i] = no_ink;
    }
}

void set_up_process_colour(rip_context* ctx, colour_record& colour, bool overprint, bool mode) {
    uint16_t* const code = colour.derived + colorant_cyan;
    const uint16_t* const value = colour.levels;
    const uint32_t family = colour.flags & cspace_ncomps;
    const bool is_cmyk = family == cspace_cmyk, separating = ctx->params.simulate_overprint;
    const bool separation = colour.flags & cspace_separation;
    if (!is_cmyk && !(family == cspace_gray && separating && !separation))
        return;
    const process_colorant own = separation ? colorant_process_index(colour.colorant) : colorant_other;
    const bool own_ink =
        own >= colorant_cyan && own <= colorant_yellow && colour_colorant_renderable(ctx, colour.colorant);
    if ((mode && gs_colorant_count_matches(ctx, colour.icc_index)) || own_ink) {
        if (overprint) {
            for (int i = 0; i < 4; ++i)
                if (code[i] == no_ink && colorant_cyan + i != own)
                    code[i] = untouched;
            return;
        }
        if (!separating) {
            for (int i = 0; i < 4; ++i)
                if (value[i] == no_ink)
                    code[i] = no_ink;
            return;
        }
    }
    for (int i = 0; i < 4; ++i)
        if (code[i] == untouched)
            code[i] = no_ink;
}

} // namespace

// `derived` has a level for each process plate, where `untouched` leaves the plate as it is and `no_ink` erases it.
// Under overprint, a DeviceN colour or the separation of a process ink leaves the plates alone that it doesn't name.
// Overprint mode 1 also leaves those alone of which a CMYK colour has no ink. Without overprint every plate is painted,
// so what an earlier call has left alone becomes `no_ink` again.
void gs_overprint_setup(rip_context* ctx, colour_record& colour, bool overprint, bool mode) {
    if (ctx->params.simulate_overprint && !ctx->overprint_simulated)
        return;
    mode = mode && ctx->gs->process_models & model_cmyk;
    if (overprint && ctx->params.white_knockout && paints_nothing(colour))
        overprint = false;

    if (colour.flags & cspace_devicen && !colour.dn_not_rendered)
        set_up_inks(colour, overprint);
    else if (colour.flags & (cspace_devicen | cspace_indexed))
        set_up_converted(ctx, colour, overprint, mode);
    else
        set_up_process_colour(ctx, colour, overprint, mode);
}

rip_status gs_set_overprint(rip_context* ctx, bool overprint, bool mode) {
    gstate* gs = ctx->gs;
    gs->set_overprint(overprint, mode);
    if (gs->colour.is_pattern() || gs->device_flags & dev_no_transfer) {
        gs_overprint_setup(ctx, gs->colour, overprint, mode);
        return send_overprint(ctx, reason_setup);
    }
    // The levels of the inks that were left alone have to be found again, through their transfer functions.
    RETURN_IF_FAILED(send_overprint(ctx, reason_setup));
    return colour_derive_again(ctx, gs->colour, overprint, mode);
}

namespace {

rip_status set_overprint(rip_context* ctx, uint32_t bit, bool on) {
    gstate* gs = ctx->gs;
    if (((gs->paint_flags & bit) != 0) == on)
        return rip_status::ok;
    const bool overprint = bit == paint_overprint ? on : gs->overprint();
    return gs_set_overprint(ctx, overprint, bit == paint_overprint_mode ? on : gs->overprint_mode());
}

rip_status op_set_overprint(rip_context* ctx, ps_object* self) {
    bool on;
    RETURN_IF_FAILED(ps_pop_bool(ctx, on));
    gstate* gs = ctx->gs;
    const auto bit = static_cast<uint32_t>(operator_variant(self));
    if (bit == paint_overprint && gs->runs_procedure)
        gs->sets_overprint = true;
    return set_overprint(ctx, bit, on);
}

rip_status op_current_overprint(rip_context* ctx, ps_object* self) {
    return ps_push(ctx, ps_value::of_bool(ctx->gs->paint_flags & static_cast<uint32_t>(operator_variant(self))));
}

} // namespace

const operator_row overprint_operators[] = {
    {"setoverprint", op_set_overprint, paint_overprint},
    {"setoverprintmode", op_set_overprint, paint_overprint_mode},
    {"currentoverprint", op_current_overprint, paint_overprint},
    {"currentoverprintmode", op_current_overprint, paint_overprint_mode},
    {},
};

} // namespace rip

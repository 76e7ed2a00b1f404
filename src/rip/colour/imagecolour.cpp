// Gets the device chain ready for an image's colours: transfer functions, black generation and undercolour removal are
// procedures, so they are sampled into the tables that images are converted with.
#include "rip/colour/colour.h"
#include "rip/functions/function.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/halftone.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

namespace rip {
namespace {

constexpr int entries = 256;

// Calls each procedure for 0 to 1 and keeps what it returns.
struct table_frame {
    colour_record* colour;
    int32_t position; // the table in work
    int32_t end;
    int32_t entry; // that the procedure was called for; -1: none
    ps_value procedure;

    // The procedure for the table in work, or ps_no_value when there is none or the page has no use for it.
    ps_value find_procedure(const gstate& gs) const {
        const auto asked = [](bool used, ps_value v) { return used && ps_is_procedure(v) ? v : ps_no_value; };
        const uint8_t models = gs.process_models;
        const bool inks = models & (model_cmyk | model_rgb_as_cmyk);
        if (position < int{param_transfer_red} + colorant_cyan) {
            const int index = position - param_transfer_red;
            return asked(models & (index == colorant_gray ? model_gray : model_rgb),
                         halftone_transfer_for_process(gs, index));
        }
        if (position <= param_transfer_black)
            return asked(inks, halftone_transfer_for_process(gs, position - param_transfer_red));
        if (position == param_black_generation)
            return asked(inks, gs.black_generation);
        if (position == param_undercolor_removal)
            return asked(inks, gs.undercolor_removal);
        if (position == param_other_colorant)
            return asked(colour->flags & cspace_separation, halftone_transfer_for_colorant(gs, colour->colorant));
        const int colorant = position - param_first_devicen;
        if (!(colour->flags & cspace_devicen) || colorant >= colour->dn_count)
            return ps_no_value;
        return asked(true, halftone_transfer_for_colorant(gs, colour->dn_names[colorant]));
    }

    // A procedure may itself set another transfer function or restore another state, which takes its table away.
    bool is_outdated(const gstate& gs) const {
        return end > param_fixed_count + gs.params->extra || !gs.params->entries[position] ||
               find_procedure(gs) != procedure;
    }

    static float argument(int32_t at) { return static_cast<float>(at) / (entries - 1); }

    ps_value call(rip_context* ctx) const {
        if (rip_status status = ps_push(ctx, ps_value::of_real(argument(entry))); failed(status))
            return status;
        return procedure;
    }

    void keep(const gstate& gs, int32_t at, float y) const {
        const float value = position == param_undercolor_removal ? y * 127.5F + 128 : y * 255;
        gs.params->entries[position]->bytes()[at] = static_cast<uint8_t>(std::lround(std::clamp(value, 0.0F, 255.0F)));
    }

    // Documents may set their functions for each mark, and to call one that often would take longer than the mark.
    // Returns false if the procedure is no mere function, or fails.
    bool evaluate_at_once(rip_context* ctx) const {
        const std::shared_ptr<const function> f = function_of_procedure(ctx, procedure);
        if (!f || f->inputs() != 1 || f->outputs != 1)
            return false;
        std::array<float, entries> x, y;
        for (int32_t i = 0; i < entries; ++i)
            x[static_cast<size_t>(i)] = argument(i);
        if (failed(f->evaluate_all(x.size(), x.data(), y.data())))
            return false;
        for (int32_t i = 0; i < entries; ++i)
            keep(*ctx->gs, i, y[static_cast<size_t>(i)]);
        return true;
    }

    void finish_table(rip_context* ctx) {
        gs_params_identity(ctx, ctx->gs, position, false);
        if (position < param_fixed_count)
            ctx->gs->params->valid |= 1U << position;
        ++position;
        entry = -1;
    }

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        gstate* gs = ctx->gs;
        if (entry >= 0) {
            if (!ps_has_operands(ctx, 1))
                return rip_status::stackunderflow;
            float y;
            if (!ps_get_float(*ctx->op, &y))
                return rip_status::typecheck;
            ps_pop(ctx);
            if (is_outdated(*gs))
                return rip_status::ok;
            keep(*gs, entry, y);
            if (++entry < entries)
                return call(ctx);
            finish_table(ctx);
        }
        while (position < end) {
            if (position < param_fixed_count && gs->params->valid & 1U << position &&
                position != param_other_colorant) {
                ++position;
                continue;
            }
            procedure = find_procedure(*gs);
            if (!gs_params_set(ctx, position, procedure == ps_no_value ? 0 : entries, true))
                return rip_status::VMerror;
            if (procedure == ps_no_value) {
                ++position;
            } else if (evaluate_at_once(ctx)) {
                finish_table(ctx);
            } else {
                entry = 0;
                return call(ctx);
            }
        }
        return rip_status::ok;
    }
};

} // namespace

rip_status image_colour_install(rip_context* ctx, colour_record& colour) {
    gstate* gs = ctx->gs;
    const bool devicen = colour.flags & cspace_devicen, named = colour.flags & cspace_separation;
    if (gs->state_flags & state_default_transfer || gs->device_flags & dev_takes_any_samples ||
        ((gs->params->valid & sampled_param_bits) == sampled_param_bits && !devicen && !named))
        return rip_status::ok;

    const int32_t extra = devicen ? colour.dn_count : 0;
    if (gs->params->refs > 1 || gs->params->extra < extra) {
        param_cache* own = gs_clone(ctx, gs->params, extra);
        if (!own)
            return rip_status::VMerror;
        gs_free(ctx, gs->params);
        gs->params = own;
    } else {
        gs_params_new_serial(ctx, gs->params);
    }
    gs->params_serial = gs->params->serial;
    auto* frame = ps_push_frame<table_frame>(ctx, 0, "@imagetransfer"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->colour = &colour;
    frame->position = param_transfer_red;
    frame->end = param_fixed_count + extra;
    frame->entry = -1;

    return rip_status::again;
}

} // namespace rip

// Devices that are put in front of a node when an image, blend or pattern needs them, and that go when it has ended.
#include "rip/graphics/device.h"

#include "rip/colour/sampleconverter.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/images/merge.h"
#include "rip/images/resamplestage.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/page/pagedevice.h"

namespace rip {
namespace {

template<class Slot> dev_node* first_enabled(dev_node* node, Slot dev_class::*slot) {
    while (node && !(node->dev.*slot && node->dev.enabled()))
        node = node->next;
    return node;
}

bool any_flag(const dev_node* node, uint32_t flags) {
    for (; node; node = node->next)
        if (node->flags & flags)
            return true;
    return false;
}

rip_status insert(rip_context* ctx, const char* name, dev_node* node) {
    const dev_class& device = dev_find_class(ctx, name);
    return device.flags & dev_null ? rip_status::ok : dev_push_colour_chain(ctx, device, node);
}

} // namespace

rip_status dev_colour_converters(rip_context* ctx, const image_record* operation, dev_node* node) {
    const colour_record* colour = operation->colour;
    if (!colour || node->flags & dev_takes_any_samples || operation->kind == image_kind::stencil ||
        (!operation->decode && !samples_need_conversion(ctx, *colour)))
        return rip_status::ok;
    return insert(ctx, "@samples", node);
}

bool dev_needs_no_reduction(const rip_context*, const dev_node* node) {
    while (node->next && node->dev.is("@mask")) // It hands the samples on as they are.
        node = node->next;
    if (node->flags & dev_takes_any_samples)
        return true;
    if (!(node->dev.flags & dev_filter))
        return false;
    const dev_node* taker = node;
    while (taker && !taker->dev.image_data)
        taker = taker->next;
    if (taker && taker->dev.flags & dev_base)
        return true;
    for (; node; node = node->next)
        if (node->dev.state & dev_converts_colour)
            return true;
    return false;
}

rip_status dev_insert_image_filters(rip_context* ctx, image_record* image, dev_node* node) {
    // Each goes in front of those before it.
    if (node == first_enabled(ctx->gs->device_chain, &dev_class::image_begin))
        RETURN_IF_FAILED(imgmrg_insert(ctx, *image, node));
    // Devices that write documents take no regions, and need all samples.
    image->in_cell = node->dev.is("@patterndisplaylist") && node->flags & dev_takes_regions;
    // Averaging saves work where images are stored, drawn again or composited. Pieces are merged first.
    if ((image->composited || any_flag(node, dev_recorder | dev_interprets | dev_list_boundary | dev_pattern)) &&
        !node->dev.is("@imgmrg"))
        RETURN_IF_FAILED(downsample_insert(ctx, *image, node));
    if (image->kind != image_kind::stencil || !ctx->params.fast_imagemasks)
        RETURN_IF_FAILED(dev_colour_converters(ctx, image, node));

    // A converter wants neither of these: they come behind it when it hands the image on.
    const bool needs_unmasking = image->kind == image_kind::masked && node->flags & dev_wants_masks;
    if ((node->flags & dev_wants_interpolation || needs_unmasking) && interp_wanted(ctx, *image)) {
        RETURN_IF_FAILED(interp_insert(ctx, node));
    } else if (needs_unmasking) {
        RETURN_IF_FAILED(insert(ctx, "@mask", node));
    }
    if (image->bits > 8 && !image->colour_converted && !dev_needs_no_reduction(ctx, node))
        return insert(ctx, "@reducecolourto8", node);
    return rip_status::ok;
}

// ----- blends

namespace {

rip_status blend(rip_context* ctx, const blend_params& params, dev_node* node, bool shaped) {
    const auto slot = shaped ? &dev_class::blend_shaped : &dev_class::blend;
    if (dev_node* taker = first_enabled(node, slot)) {
        image_record operation{};
        operation.kind = image_kind::image;
        operation.colour = params.colour;
        operation.bits = params.bits;
        if (rip_status status = dev_colour_converters(ctx, &operation, taker); failed(status))
            return status;
        taker = first_enabled(taker, slot); // perhaps a converter now
        if (taker)
            return (taker->dev.*slot)(ctx, params, taker);
    }
    return shaped ? blend_render_shaped(ctx, params, 1.0F, node) : blend_render(ctx, params, node);
}

} // namespace

rip_status dev_fwd_slot20(rip_context* ctx, const blend_params& params, dev_node* node) {
    return blend(ctx, params, node, false);
}
rip_status dev_fwd_slot21(rip_context* ctx, const blend_params& params, dev_node* node) {
    return blend(ctx, params, node, true);
}

// ----- patterns

rip_status dev_push_pattern(rip_context* ctx, pattern_record* pattern, bool remove, dev_node* node) {
    gstate* gs = ctx->gs;
    if (remove) {
        dev_node* device = gs->device_chain;
        while (device && device->next && !(device->dev.flags & dev_pattern)) {
            if (device->flags & dev_base)
                return rip_status::ok;
            device = device->next;
        }
        if (!device || !device->next || !(device->dev.flags & dev_pattern))
            return rip_status::ok;
        const rip_status status = dev_node_free(ctx, device);
        if (device == gs->device_chain && gs->saved && gs->saved->device_chain == device)
            gs->device_flags |= dev_compares_all;
        return status;
    }

    dev_node* start = nullptr;
    for (dev_node* device = gs->device_chain; device; device = device->next) {
        if (device->dev.flags & dev_pattern) {
            start = device;
            break;
        }
        // A "@pattern" behind a recorder has the colour from outside, for marks that the list doesn't colour itself.
        if (device->dev.flags & dev_recorder)
            break;
        if (!device->next && device->flags & dev_base && !(device->flags & dev_glyph_cache))
            break;
    }
    if (!start && node) {
        if (rip_status status = insert(ctx, "@pattern", node); failed(status))
            return status;
        start = node;
    }
    return dev_control_next(ctx, control::pattern_colour, pattern, 0, start);
}

namespace {

void release_pattern_of(rip_context* ctx, colour_record& colour) {
    pattern_unref(ctx, colour.pattern);
    colour.pattern = nullptr;
}

bool same_space(ps_value a, ps_value b) { return a == b || (a.is_name() && b.is_name()); }

} // namespace

rip_status gs_set_colour_space(rip_context* ctx, ps_value space, uint32_t code) {
    gstate* gs = ctx->gs;
    colour_record& colour = gs->colour;
    ps_holder held(ctx, ps_ref(space));
    if (!same_space(space, colour.space))
        if (rip_status status = gs_params_invalidate(ctx, gs, 0x400FFF); status != rip_status::ok)
            return status;

    if (colour.is_pattern()) {
        const dev_node* head = gs->device_chain;
        dev_node* taker = gs->device_chain;
        while (taker && !taker->dev.pattern)
            taker = taker->next;
        if (taker && !(head->dev.state & (dev_disabled | dev_skips_objects)))
            static_cast<void>(taker->dev.pattern(ctx, reason_setup, nullptr, taker));
        else
            static_cast<void>(dev_push_pattern(ctx, nullptr, true, gs->device_chain));
        release_pattern_of(ctx, colour);
    }
    if (colour.flags & cspace_devicen && !colour.dn_borrowed && colour.dn_names) {
        mem_free(ctx, colour.dn_names);
        colour.dn_names = nullptr;
        colour.dn_tints = nullptr;
        colour.dn_levels = colour.dn_levels_out = nullptr;
        colour.dn_count = 0;
    }
    if (code & cspace_pattern)
        if (rip_status status = dev_fwd_slot19_current(ctx, reason_setup, nullptr); failed(status))
            return status;

    if (!(space == colour.space))
        colour.icc_index = -1;
    constexpr uint32_t cached = cspace_cie | cspace_separation | cspace_indexed | cspace_devicen;
    if ((colour.flags | code) & cached)
        gs->params->valid &= 0xFFBFF000;
    const ps_value old = colour.space;
    colour.space = held.release();
    colour.colorant = ps_null;
    colour.flags = code;
    ps_unref(ctx, old);
    return rip_status::ok;
}

// ----- recordings

rip_status dev_push_display_list(rip_context* ctx, const char* device, rip_path* clip, bool uncoloured,
                                 const rip_matrix& m) {
    const rip_status flushed = imgmrg_flush(ctx);
    if (rip_status status = failed(flushed) ? flushed : gs_push(ctx); failed(status)) {
        ps_unref(ctx, clip);
        return status;
    }
    gstate* gs = ctx->gs;
    const auto record = [&]() -> rip_status {
        if (clip) { // The state owns it from here on, whatever fails.
            ps_unref(ctx, gs->clip);
            gs->clip = clip;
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
        const uint32_t keep = (gs->device_flags & dev_takes_regions) | (uncoloured ? uint32_t{dev_no_transfer} : 0);
        if (rip_status status = dev_push(ctx, dev_find_class(ctx, device)); failed(status))
            return status;
        gs->device_flags = (gs->device_flags | keep) & ~dev_culls;
        gs->device_chain->flags = (gs->device_chain->flags | keep) & ~dev_culls;
        if (dev_name_equals(gs->device_chain->dev, "@patterndisplaylist"))
            if (rip_status status = dev_control(ctx, control::list_is_pattern); failed(status))
                return status;
        if (clip) {
            if (!clip->region)
                if (rip_status status = path_make_region(ctx, clip); status != rip_status::ok)
                    return status;
            if (rip_status status = dev_control(ctx, control::list_clip, clip); failed(status))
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

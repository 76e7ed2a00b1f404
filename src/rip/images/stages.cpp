#include "rip/images/stages.h"

#include "rip/colour/sampleconverter.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/images/merge.h"
#include "rip/images/resamplestage.h"

namespace rip {

static bool any_flag(const dev_node* node, uint32_t flags) {
    for (; node; node = node->next)
        if (node->flags & flags)
            return true;
    return false;
}

rip_status dev_insert_image_filters(rip_context* ctx, image_record* image, dev_node* node) {
    // Each goes in front of those before it.
    if (node == dev_find_taker(ctx->gs->device_chain, &dev_class::image_begin))
        RETURN_IF_FAILED(imgmrg_insert(ctx, *image, node));
    // Devices that write documents take no regions, and need all samples. An image that waits to be averaged may meet a
    // converter first, and stays what it is.
    if (!image->downsampled)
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
        RETURN_IF_FAILED(dev_insert(ctx, "@mask", node));
    }
    if (image->bits > 8 && !image->colour_converted && !dev_needs_no_reduction(ctx, node))
        return dev_insert(ctx, "@reducecolourto8", node);
    return rip_status::ok;
}

} // namespace rip

// "@interp" and "@downsample": devices that stand in the chain for one image and hand it on in another resolution.
#pragma once

#include "rip/graphics/device.h"
#include "rip/graphics/image.h"

namespace rip {

// True when the image asks for interpolation and its pixels are large enough to show as blocks.
bool interp_wanted(const rip_context* ctx, const image_record& image);
rip_status interp_insert(rip_context* ctx, dev_node* node);

// Puts its device in front of `node` if the image has several samples for each device pixel and the user parameters ask
// for averaging, if it is composited and finer than MaxTransparencyImageResolution allows, or if it is too large for a
// pattern's cell. Subsampling needs no device: it is what the band writers do anyway.
rip_status downsample_insert(rip_context* ctx, image_record& image, dev_node* node);

} // namespace rip

// The resolution in a JPEG file's application markers.
#pragma once

#include "controller/values/edlbuffer.h"

#include <span>

namespace DIZ {

// False when the marker holds none that can be used; the values then stay. "VEXA_JPEG_RELAXED_EXIF_VALIDATION" in the
// environment lets markers pass that break the format's rules.
bool parseExifResolution(std::span<const uint8_t> marker, double& x, double& y);
bool parsePhotoshopResolution(std::span<const uint8_t> marker, double& x, double& y);

// An EXIF marker with the resolutions as exact fractions.
CEDLBuffer writeExifResolution(double x, double y);

} // namespace DIZ

// The resolution in a JPEG file's application markers.
#pragma once

#include "controller/values/edlbuffer.h"

#include <span>

namespace DIZ {

// These return false and leave the values unchanged when the marker holds no usable resolution. With
// VEXA_JPEG_RELAXED_EXIF_VALIDATION in the environment, markers that break the format's rules are accepted.
bool parseExifResolution(std::span<const uint8_t> marker, double& x, double& y);
bool parsePhotoshopResolution(std::span<const uint8_t> marker, double& x, double& y);

// Returns an EXIF marker that holds the resolutions as exact fractions.
CEDLBuffer writeExifResolution(double x, double y);

} // namespace DIZ

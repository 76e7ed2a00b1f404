// Brings an image to a lower resolution row by row, for the devices that write images into documents.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/images/resampler.h"

#include <memory>

namespace rip {

enum class downsample_method : uint8_t {
    none,        // Rows pass as they are.
    subsample,   // the nearest source pixel
    cover,       // Bits are set if one of those covered is. Other samples are averaged.
    average,     // the mean of the source pixels covered; of bits, the majority
    bicubic,     // a cubic B-spline through 4 x 4 source pixels; rows of bits are averaged
    catmull_rom, // a Catmull-Rom cubic through 4 x 4 means of half an output pixel each; rows of bits are averaged
};

// `width` and `height` are at least 1, and at most the source's. After the last source row all output rows are ready.
std::unique_ptr<row_resampler> downsampler_new(downsample_method method, const sample_grid& source, int32_t width,
                                               int32_t height);

// Returns the size that a mask of bits needs. It is smaller than the given one only where it saves much: office
// programs draw formulas as a few coloured samples through a mask of many millions. `cover` reduces such a mask, which
// then shows each pixel that it touches, as a clip does: else the thinnest lines would vanish. The matrix counts the
// samples of `placed`, the image on the same area.
sample_grid needed_mask_size(const rip_matrix& matrix, const sample_grid& placed, const sample_grid& mask);

} // namespace rip

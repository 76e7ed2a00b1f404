// Brings an image to a finer grid, so that its pixels don't show as blocks.
#pragma once

#include "rip/images/resampler.h"

#include <cstdint>
#include <memory>

namespace rip {

struct column_range {
    int32_t first = 0, end = INT32_MAX;
};

// Each source pixel becomes `across` x `down` pixels. Samples are blended between the centres of the source pixels; the
// runs of a mask get slanted ends. The factors are whole numbers so that a part of an image, such as a band shows of
// it, gets the pixels that it has in the whole. The height of `source` counts from the first row that will be taken.
// A mask may leave out what lies outside the needed columns of the source.
std::unique_ptr<row_resampler> interpolator_new(const sample_grid& source, int32_t across, int32_t down,
                                                column_range needed = {});

} // namespace rip

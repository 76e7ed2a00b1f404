// Images that are finer than the device's pixels, such as a scan for print on a screen. Each pixel shows one sample,
// and the others needn't be kept.
#pragma once

#include "rip/graphics/image.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace rip {

class fine_samples {
public:
    // Returns nothing for an image that isn't much finer than the pixels, that has a mask or colour key, or that will
    // be smoothed. Otherwise `image` becomes one with a sample for each pixel, which paints the same. It must be
    // painted where it stands.
    static std::optional<fine_samples> reduce(image_record& image);

    // Takes a row of the finer image. Returns the row of the other one, or null if no pixel shows the row. Rows that
    // none shows needn't come.
    const uint8_t* take(const image_row_place& place, const uint8_t* samples);

private:
    fine_samples() = default;

    size_t pixel_bytes = 0;
    std::vector<int32_t> shown; // Each pixel of a row shows this sample.
    std::vector<uint8_t> row;
};

} // namespace rip

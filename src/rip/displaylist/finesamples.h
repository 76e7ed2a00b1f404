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

    // Takes the next row of the finer image. Returns the row of the other one, or null if no pixel shows the row.
    const uint8_t* take(const uint8_t* samples);

private:
    fine_samples() = default;

    float step = 0, origin = 0; // Row i of the finer image begins at origin + i * step in the device.
    int32_t next_row = 0;
    size_t pixel_bytes = 0;
    std::vector<int32_t> shown; // Each pixel of a row shows this sample.
    std::vector<uint8_t> row;
};

} // namespace rip

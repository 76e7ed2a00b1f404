// Tells which samples of an image show through a mask of another size.
//
// The rows of both come in turns, so the samples of a row wait until all rows of the mask have come that lie on it.
#pragma once

#include "rip/graphics/image.h"

#include <deque>
#include <functional>
#include <vector>

namespace rip {

class mask_pairing {
public:
    // Takes a row of samples, and the bits that tell which of them are seen.
    using row_function = std::function<rip_status(const uint8_t* samples, const uint8_t* painted)>;

    mask_pairing(const image_record& image, row_function take);

    // Call this for each data call.
    rip_status add(const image_record& image);
    // Passes on the rows that still wait. Rows of the mask that never came paint nothing.
    rip_status finish();

private:
    const int32_t width, height, mask_width, mask_height;
    const size_t row_bytes;
    const row_function take;
    std::deque<std::vector<uint8_t>> samples; // the rows that wait, from number `next_row` on
    std::deque<std::vector<uint8_t>> masks;   // as wide as the image, from number `first_mask` on
    std::vector<uint8_t> painted;
    int32_t next_row = 0, first_mask = 0;

    void add_mask(const uint8_t* bits);
    rip_status pass_row();
};

} // namespace rip

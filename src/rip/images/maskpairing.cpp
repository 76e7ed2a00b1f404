/*
 * Pairs each row of image samples with a row of bits, as wide as the image, that tells which
 * samples the mask shows. Samples wait in one queue, and mask rows, brought to the image's width
 * as they come, in another. A row goes to the receiver once the last mask row that lies on it is
 * there; finish() sends the rest.
 */
#include "rip/images/maskpairing.h"

#include "rip/graphics/bitrows.h"

#include <algorithm>
#include <utility>

namespace rip {
namespace {

// The rows or columns of one grid that a row or column of the other touches.
int32_t first_touched(int32_t at, int32_t others, int32_t own) {
    return static_cast<int32_t>(int64_t{at} * others / own);
}
// Rounds up where first_touched rounds down, so partly touched rows count: with 5 image rows on 2
// mask rows, image row 2 gets 4/5 = 0 and 10/5 = 2, thus mask rows 0 and 1.
int32_t touched_end(int32_t at, int32_t others, int32_t own) {
    return static_cast<int32_t>(((int64_t{at} + 1) * others + own - 1) / own);
}

} // namespace

mask_pairing::mask_pairing(const image_record& image, row_function receiver)
    : width(image.width), height(image.height), mask_width(image.mask_width), mask_height(image.mask_height),
      row_bytes(static_cast<size_t>(image.width) * static_cast<size_t>(image.ncomps * image.bits / 8)),
      take(std::move(receiver)), painted((static_cast<size_t>(image.width) + 7) / 8) {}

rip_status mask_pairing::add(const image_record& image) {
    if (image.has_row)
        samples.emplace_back(image.row_data, image.row_data + row_bytes);
    if (image.has_mask_row)
        add_mask(image.mask_row_data);
    while (!samples.empty() && first_mask + std::ssize(masks) >= touched_end(next_row, mask_height, height))
        RETURN_IF_FAILED(pass_row());
    return rip_status::ok;
}

rip_status mask_pairing::finish() {
    while (!samples.empty())
        RETURN_IF_FAILED(pass_row());
    return rip_status::ok;
}

void mask_pairing::add_mask(const uint8_t* bits) {
    std::vector<uint8_t>& row = masks.emplace_back(painted.size());
    for (int32_t x = 0; x < mask_width; ++x)
        if (bitrow_get(bits, x))
            bitrow_fill(row.data(), first_touched(x, width, mask_width), touched_end(x, width, mask_width));
}

rip_status mask_pairing::pass_row() {
    // One mask row may lie on several image rows, so it is dropped only when the next image row
    // begins below it.
    for (const int32_t first = first_touched(next_row, mask_height, height); first_mask < first && !masks.empty();
         ++first_mask)
        masks.pop_front();
    const auto count = std::min<ptrdiff_t>(std::ssize(masks), touched_end(next_row, mask_height, height) - first_mask);
    std::ranges::fill(painted, 0);
    for (ptrdiff_t i = 0; i < count; ++i)
        std::ranges::transform(masks[static_cast<size_t>(i)], painted, painted.begin(), std::bit_or<uint8_t>());
    const std::vector<uint8_t> row = std::move(samples.front());
    samples.pop_front();
    ++next_row;
    return take(row.data(), painted.data());
}

} // namespace rip

/*
 * Thins an image to one sample for each device pixel. reduce works out once which sample each
 * pixel of a row shows, and rewrites the image record to the size and place of those pixels. take
 * then copies just these samples out of each row that comes. The row that it returns is a buffer
 * of the object, so it holds until the next call.
 */
#include "rip/displaylist/finesamples.h"

#include "rip/raster/image_rows.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace rip {

std::optional<fine_samples> fine_samples::reduce(image_record& image) {
    constexpr float largest_step = 0.5F;  // pixels for each sample; a quarter of the samples is kept at most
    constexpr int32_t farthest = 1 << 23; // pixels that a float can count
    const rip_matrix m = image.matrix;
    const bool lies = image.orientation == image_orientation::rows;
    // A sample is as long as `along` in the direction of its row, and rows lie `across` from each other.
    const float along = lies ? m.a : m.b, across = lies ? m.d : m.c;
    const float along_origin = lies ? m.tx : m.ty, across_origin = lies ? m.ty : m.tx;
    // The steps are tested with !(... <= ...), so that a matrix with NaN is turned down as well.
    if (image.kind != image_kind::image || image.orientation == image_orientation::general || image.interpolate ||
        image.key_low || !(std::fabs(along) <= largest_step && std::fabs(across) <= largest_step) || along == 0 ||
        across == 0 || !std::isfinite(m.tx + m.ty))
        return std::nullopt;

    const int32_t first = image.origin.column, count = image.width0;
    const auto [low, high] = std::minmax(
        {image_sample_edge(first, along, along_origin), image_sample_edge(first + count, along, along_origin)});
    const int32_t start = image_row_edge(image.origin.row, across, across_origin);
    const int32_t end = image_row_edge(image.origin.row + image.height, across, across_origin);
    if (low >= high || start == end ||
        std::max({std::abs(low), std::abs(high), std::abs(start), std::abs(end)}) > farthest)
        return std::nullopt;

    fine_samples samples;
    samples.pixel_bytes = static_cast<size_t>(image.ncomps) * (image.bits == 16 ? 2 : 1);
    const sample_walk walk = walk_upright_samples(along, along_origin, first, count);
    samples.shown.reserve(static_cast<size_t>(high - low));
    for (int32_t pixel = low; pixel < high; ++pixel)
        samples.shown.push_back(walk(pixel));
    samples.row.resize(samples.shown.size() * samples.pixel_bytes);

    // Rows keep the order in which they come. If across is negative, each shown row lies at a
    // smaller coordinate than the last, so the new matrix steps by -1 from the same start. Along a
    // row `shown` already follows the pixels upward, so that step is 1 even for a mirrored image.
    const float direction = across > 0 ? 1.0F : -1.0F;
    image.matrix = lies ? rip_matrix{1, 0, 0, direction, static_cast<float>(low), static_cast<float>(start)}
                        : rip_matrix{0, 1, direction, 0, static_cast<float>(start), static_cast<float>(low)};
    // The new matrix starts at the first pixel, so the old column and row must not count again.
    image.origin = {};
    image.width = image.width0 = high - low;
    image.height = image.height0 = std::abs(end - start);
    return samples;
}

const uint8_t* fine_samples::take(const image_row_place& place, const uint8_t* samples) {
    if (!image_row_is_shown(place))
        return nullptr;
    with_pixel_size(pixel_bytes, [&](auto bytes) {
        uint8_t* to = row.data();
        for (const int32_t sample : shown) {
            std::memcpy(to, samples + static_cast<size_t>(sample) * bytes, bytes);
            to += bytes;
        }
    });
    return row.data();
}

} // namespace rip

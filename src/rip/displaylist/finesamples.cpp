#include "rip/displaylist/finesamples.h"

#include "rip/raster/image_rows.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace rip {

fine_samples::fine_samples(const image_record& image)
    : step(image.matrix.d), origin(image.matrix.ty), next_row(image.origin.row),
      pixel_bytes(static_cast<size_t>(image.ncomps) * (image.bits == 16 ? 2 : 1)) {}

std::optional<fine_samples> fine_samples::reduce(image_record& image) {
    constexpr float largest_step = 0.5F;  // pixels for each sample; a quarter of the samples is kept at most
    constexpr int32_t farthest = 1 << 23; // pixels that a float can count
    const rip_matrix& m = image.matrix;
    if (image.kind != image_kind::image || image.orientation != image_orientation::rows || image.interpolate ||
        image.key_low || !(std::fabs(m.a) <= largest_step && std::fabs(m.d) <= largest_step) || m.a == 0 || m.d == 0 ||
        !std::isfinite(m.tx + m.ty))
        return std::nullopt;

    const int32_t first = image.origin.column, count = image.width0;
    const auto [x0, x1] =
        std::minmax({image_sample_edge(first, m.a, m.tx), image_sample_edge(first + count, m.a, m.tx)});
    const int32_t start = image_row_edge(image.origin.row, m.d, m.ty);
    const int32_t end = image_row_edge(image.origin.row + image.height, m.d, m.ty);
    if (x0 >= x1 || start == end || std::max({std::abs(x0), std::abs(x1), std::abs(start), std::abs(end)}) > farthest)
        return std::nullopt;

    fine_samples samples(image);
    const sample_walk walk = walk_upright_samples(m.a, m.tx, first, count);
    samples.shown.reserve(static_cast<size_t>(x1 - x0));
    for (int32_t x = x0; x < x1; ++x)
        samples.shown.push_back(walk(x));
    samples.row.resize(samples.shown.size() * samples.pixel_bytes);

    image.matrix = {1, 0, 0, m.d > 0 ? 1.0F : -1.0F, static_cast<float>(x0), static_cast<float>(start)};
    image.origin = {};
    image.width = image.width0 = x1 - x0;
    image.height = image.height0 = std::abs(end - start);
    return samples;
}

const uint8_t* fine_samples::take(const uint8_t* samples) {
    const int32_t at = next_row++;
    if (image_row_edge(at, step, origin) == image_row_edge(at + 1, step, origin))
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

/*
 * Reduces 8-bit samples to a few evenly spaced levels and carries each rounding error on to pixels
 * that are still to come. begin checks the parameters and clears the error buffer, and screen then
 * works through a band in place, one component after another. The row counter `position` picks the
 * ring row, the noise seed and the direction, so it may move on only when all planes of a band are
 * done. Independent of that state, pack_levels squeezes the resulting bytes into fewer bits.
 */
#include "rip/page/errordiffusion.h"

#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cstring>

namespace rip {
namespace {

// Clamping before the range test keeps a large 64-bit integer from wrapping into range: 4294967297
// would turn into 1, but here becomes INT32_MAX and fails. The value is stored even when the
// result is rangecheck.
rip_status read(const ps_dict* dict, ps_value key, int32_t low, int32_t high, int32_t& value) {
    const ps_value v = ps_dict_get(dict, key);
    if (!v.is_int())
        return rip_status::typecheck;
    value = static_cast<int32_t>(std::clamp<int64_t>(v.integer(), INT32_MIN, INT32_MAX));
    return value >= low && value <= high ? rip_status::ok : rip_status::rangecheck;
}

} // namespace

rip_status error_diffusion::begin(rip_context* ctx, int32_t width, int32_t planes) {
    if (!ps_is_dict(ctx->params.eds_params))
        return rip_status::configurationerror;
    const auto* dict = ctx->params.eds_params.as<ps_dict>();
    int32_t denominator, turning;
    rip_status status = read(dict, "WeightRows"_n, 1, 4, rows);
    // Does nothing once a read has failed, so the first error survives and the calls can follow
    // one another without tests. A limit taken from an earlier value, such as columns - 1, is then
    // not used.
    const auto next = [&](ps_value key, int32_t low, int32_t high, int32_t& value) {
        if (status == rip_status::ok)
            status = read(dict, key, low, high, value);
    };
    next("WeightColumns"_n, 1, 5, columns);
    next("PixelColumn"_n, 0, columns - 1, pixel_column);
    next("Denominator"_n, 1, 128, denominator);
    if (status != rip_status::ok)
        return status;
    const ps_value matrix = ps_dict_get(dict, "Weights"_n);
    if (!ps_is_array(matrix))
        return rip_status::typecheck;
    const auto* list = matrix.as<ps_array>();
    // The array has four rows of five whatever WeightRows and WeightColumns say; screen uses just
    // the first `rows` by `columns` of them. Item 7 lands in weights[1][2].
    if (list->length != 20)
        return rip_status::rangecheck;
    for (int i = 0; i < 20; ++i) {
        if (!list->items[i].is_int())
            return rip_status::typecheck;
        weights[i / 5][i % 5] = static_cast<double>(list->items[i].integer()) / denominator;
    }
    next("UseSerpentine"_n, INT32_MIN, INT32_MAX, turning);
    if (status != rip_status::ok)
        return status;
    serpentine = turning != 0;
    const ps_value noise = ps_dict_get(dict, "Perturbation"_n);
    if (!noise.is_real())
        return rip_status::typecheck;
    perturbation = noise.real();
    // Written as a negation so that NaN, which fails both comparisons, is refused too.
    if (!(perturbation >= 0 && perturbation <= 100))
        return rip_status::rangecheck;
    next("DropSizes"_n, 1, 8, drop_sizes);
    // The extra columns take errors pushed past the right edge. The furthest target is width - 1 +
    // columns - 1, which still lies inside the row.
    row_length = width + columns;
    position = 0;
    errors.assign(static_cast<size_t>(row_length) * static_cast<size_t>(rows) * static_cast<size_t>(planes), 0);
    return status;
}

void error_diffusion::screen(const samples& band, int32_t first_plane) {
    uint32_t seed;
    const auto noise = [&seed] {
        // Unsigned arithmetic wraps by design. Fifteen bits of the seed are mapped to -1 through
        // 1: 0 gives -1 and 32767 gives 1.
        seed = seed * 214013 + 2531011;
        return static_cast<double>(seed >> 16 & 0x7FFF) * 2 / 32767 - 1;
    };
    uint8_t level[9];
    // Three drop sizes give 0, 85, 170 and 255. begin allows at most 8, hence the nine entries.
    for (int k = 0; k <= drop_sizes; ++k)
        level[k] = static_cast<uint8_t>(k * 255.0 / drop_sizes);

    for (int32_t c = 0; c < band.components; ++c) {
        double* plane = errors.data() + static_cast<size_t>(first_plane + c) * static_cast<size_t>(rows) *
                                            static_cast<size_t>(row_length);
        for (int32_t j = 0; j < band.rows; ++j) {
            // Noise and direction follow from the page's row, so that bands of any height give the same picture.
            const auto line = static_cast<uint32_t>(position + j);
            seed = line * 2654435761U;
            double* ring[4];
            // ring[0] holds the errors for the current row, and the others those for the rows
            // after it. With 3 rows and position + j = 4 the order is 1, 2, 0.
            for (int k = 0; k < rows; ++k)
                ring[k] = plane + static_cast<size_t>((position + j + k) % rows) * static_cast<size_t>(row_length);
            // This slot served the row just finished, so its old errors must go before new ones
            // are added. With a single row it is also ring[0], and errors then travel only within
            // a row.
            std::fill_n(ring[rows - 1], row_length, 0.0);
            uint8_t* row = band.data + j * band.row_stride + c;
            const bool backward = serpentine && line & 1;
            const int32_t step = backward ? -1 : 1;
            for (int32_t x = backward ? band.width - 1 : 0; x >= 0 && x < band.width; x += step) {
                uint8_t& sample = row[int64_t{x} * band.pixel_stride];
                const double wanted = std::clamp(sample + ring[0][x], 0.0, 255.0);
                // With three drop sizes a wanted 100 gives 400 / 255, so q is 1, the level 85 and
                // the error 15. The minimum is needed for 255, which would otherwise give 4.
                const int q = std::min(static_cast<int>(wanted * (drop_sizes + 1) / 255.0), drop_sizes);
                sample = level[q];
                double error = wanted - level[q];
                if (error == 0)
                    continue;
                if (perturbation != 0)
                    error *= 1 + perturbation * noise();
                // Multiplying by step mirrors the weights in backward rows: at x = 10 with
                // pixel_column 2, l = 3 reaches column 11 going forward but 9 going backward.
                for (int k = 0; k < rows; ++k)
                    for (int l = 0; l < columns; ++l)
                        if (const int32_t t = x + step * (l - pixel_column); t >= 1 && t < row_length)
                            ring[k][t] += error * weights[k][l];
            }
        }
    }
}

void pack_levels(const uint8_t* in, int64_t in_stride, uint8_t* out, int64_t out_stride, int32_t width, int32_t rows,
                 int bits) {
    for (; rows > 0; --rows, in += in_stride, out += out_stride) {
        // Starting from ones means that pixels beyond the width stay ones, and that the 1-bit case
        // only has to clear bits.
        std::memset(out, 0xFF, static_cast<size_t>(out_stride));
        // The even pixel takes the low half of a byte and the odd one the high half, so 0x55 and
        // 0xAA become 0xA5. Single bits also start at the lowest. Any depth other than 4 is packed
        // as one bit.
        for (int32_t x = 0; x < width; ++x)
            if (bits == 4)
                out[x / 2] = static_cast<uint8_t>(x & 1 ? (out[x / 2] & 0x0F) | (in[x] & 0xF0)
                                                        : (out[x / 2] & 0xF0) | in[x] >> 4);
            else if (in[x] & 0x80) // dark pixels are ones
                out[x / 8] = static_cast<uint8_t>(out[x / 8] & ~(1 << (x & 7)));
    }
}

int contone_bits(int bits) {
    switch (bits) {
    case 1:
    case 2:
    case 4:
        // screen works on bytes, so shallow outputs are painted with 8 bits first.
        return 8;
    case 8:
    case 24:
    case 32:
        return bits;
    default:
        return 0;
    }
}

} // namespace rip

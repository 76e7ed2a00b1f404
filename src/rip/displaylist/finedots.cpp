// Printer drivers shade areas with patterns of a few dots. Where a page is drawn at a lower resolution than the
// printer's, one dot for each pixel would make a 50% gray solid black, solid white or a coarse moire. So the dots are
// averaged. The pixels of a stencil can only be painted or not: those are chosen by a dither, which keeps the tone of
// an area.
#include "rip/displaylist/finedots.h"

#include "rip/raster/image_rows.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace rip {
namespace {

// The fractions of whole multiples of an irrational number are spread evenly, also those of each second or third
// multiple. So thresholds made of them give every pattern its right tone, whatever its period is. They go by device
// space, so that all bands agree.
double spread(double across, double up, int32_t x, int32_t y) {
    const double v = across * x + up * y;
    return v - std::floor(v);
}
// These are 1/g and 1/g^2 with g^3 = g + 1: neighbours in all directions then get thresholds that lie far apart.
double threshold_at(int32_t x, int32_t y) { return spread(0.7548776662466927, 0.5698402909980532, x, y); }

constexpr double threshold_play = 0.25;

struct dot_span {
    double from, to;
};

// The samples that a pixel covers, or the one at its centre where samples are larger than pixels.
dot_span covered(const dot_axis& axis, int32_t pixel) {
    if (!axis.is_fine()) {
        const double at = std::floor(axis.origin + (pixel + image_row_outline::centre_x) * axis.per_pixel);
        return {at, at + 1};
    }
    const double a = axis.origin + pixel * axis.per_pixel, b = a + axis.per_pixel;
    return {std::min(a, b), std::max(a, b)};
}

int64_t wrap(int64_t i, int32_t count) {
    const int64_t rest = i % count;
    return rest < 0 ? rest + count : rest;
}

} // namespace

// Cells are fitted to whole pixels, so dots of the page's own resolution may come out a little smaller than a pixel.
bool dot_axis::is_fine() const { return std::abs(per_pixel) > 1.0 + 1.0 / 16; }

size_t fine_dots::index_of(int64_t column, int64_t line) const {
    const auto x = static_cast<size_t>(wrap(column, across.count)), y = static_cast<size_t>(wrap(line, up.count));
    return turned ? x * static_cast<size_t>(up.count) + y : y * static_cast<size_t>(across.count) + x;
}

uint32_t fine_dots::sample(size_t index) const {
    if (bits == 8)
        return samples[index];
    uint16_t value;
    std::memcpy(&value, &samples[2 * index], sizeof value);
    return value;
}

double fine_dots::mean_of(int32_t x, size_t comp) const {
    const auto n = static_cast<size_t>(comps);
    const auto sum_to = [&](double end) {
        const double cells = std::floor(end / across.count), rest = end - cells * across.count;
        const auto column = std::min(static_cast<size_t>(rest), static_cast<size_t>(across.count) - 1);
        const double before = sums[column * n + comp], after = sums[(column + 1) * n + comp];
        return cells * sums[static_cast<size_t>(across.count) * n + comp] + before +
               (after - before) * (rest - static_cast<double>(column));
    };
    const dot_span columns = covered(across, x);
    return (sum_to(columns.to) - sum_to(columns.from)) / (columns.to - columns.from);
}

// Lines and dots that the pixels can show stay crisp when the thresholds move only a little. Their middle is chosen so
// that as much is painted as the dots cover.
double fine_dots::find_middle() {
    constexpr int32_t side = 32; // pixels, enough for the ways in which small cells lie on them
    std::vector<double> means;
    double tone = 0;
    for (int32_t y = 0; y < side; ++y) {
        add_up_lines(y);
        for (int32_t x = 0; x < side; ++x)
            tone += means.emplace_back(mean_of(x, 0));
    }
    double low = -threshold_play, high = 1 + threshold_play;
    for (int step = 0; step < 36; ++step) {
        const double middle = (low + high) / 2;
        double painted = 0;
        for (const double mean : means)
            painted += std::clamp((mean - middle) / threshold_play + 0.5, 0.0, 1.0);
        (painted > tone ? low : high) = middle;
    }
    return (low + high) / 2;
}

void fine_dots::add_up_lines(int32_t y) {
    const auto n = static_cast<size_t>(comps);
    sums.assign((static_cast<size_t>(across.count) + 1) * n, 0);
    const dot_span lines = covered(up, y);
    for (auto line = static_cast<int64_t>(std::floor(lines.from)); static_cast<double>(line) < lines.to; ++line) {
        const auto start = static_cast<double>(line);
        const double share = (std::min(start + 1, lines.to) - std::max(start, lines.from)) / (lines.to - lines.from);
        for (int32_t x = 0; x < across.count; ++x)
            for (size_t c = 0; c < n; ++c)
                sums[(static_cast<size_t>(x) + 1) * n + c] += share * sample(index_of(x, line) * n + c);
    }
    for (size_t i = n; i < sums.size(); ++i)
        sums[i] += sums[i - n];
}

// Indices of colours have no average, so each pixel takes one of its dots. Neighbours take theirs from other places.
void fine_dots::pick_row(int32_t x0, int32_t x1, int32_t y) {
    const auto bytes = static_cast<size_t>(comps * bits / 8);
    for (int32_t x = x0; x < x1; ++x) {
        const auto pick = [](dot_span s, double part) {
            return static_cast<int64_t>(std::floor(s.from + (s.to - s.from) * part));
        };
        const double other = spread(std::numbers::sqrt2, std::numbers::sqrt3, x, y);
        const size_t from = index_of(pick(covered(across, x), threshold_at(x, y)), pick(covered(up, y), other));
        std::memcpy(&pixels[static_cast<size_t>(x - x0) * bytes], &samples[from * bytes], bytes);
    }
}

const uint8_t* fine_dots::row(int32_t x0, int32_t x1, int32_t y) {
    const auto width = static_cast<size_t>(x1 - x0), n = static_cast<size_t>(comps);
    pixels.assign((stencil ? (width + 7) / 8 : width * n * static_cast<size_t>(bits / 8)) + 8, 0);
    if (indexed) {
        pick_row(x0, x1, y);
        return pixels.data();
    }
    add_up_lines(y);
    for (size_t i = 0; i < width; ++i) {
        const int32_t x = x0 + static_cast<int32_t>(i);
        for (size_t c = 0; c < n; ++c) {
            const double mean = mean_of(x, c);
            if (stencil) {
                if (mean > middle + (threshold_at(x, y) - 0.5) * threshold_play)
                    pixels[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
            } else if (bits == 8) {
                pixels[i * n + c] = static_cast<uint8_t>(mean + 0.5);
            } else {
                const auto value = static_cast<uint16_t>(mean + 0.5);
                std::memcpy(&pixels[(i * n + c) * 2], &value, sizeof value);
            }
        }
    }
    return pixels.data();
}

} // namespace rip

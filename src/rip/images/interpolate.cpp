#include "rip/images/interpolate.h"

#include "platform/vectorclones.h"
#include "rip/graphics/bitrows.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <vector>

namespace rip {
namespace {

// The two source pixels between whose centres the centre of an output pixel lies. Beyond the edges the outermost pixel
// is repeated.
struct neighbours {
    int32_t before, after;
    int64_t share, whole; // `after` has this share of the whole.

    neighbours(int32_t position, int32_t factor, int32_t size) {
        whole = 2 * int64_t{factor};
        const int64_t centre = 2 * int64_t{position} + 1 + factor;
        const auto upper = static_cast<int32_t>(centre / whole);
        before = std::max(upper - 1, 0);
        after = std::min(upper, size - 1);
        share = centre % whole;
    }
};

// Keeps the source rows that output rows still need, each as `Kept`.
template<class Kept> class interpolator : public row_resampler {
public:
    interpolator(const sample_grid& from, int32_t across_factor, int32_t down_factor)
        : source(from), target(from.resized(from.width * across_factor, from.height * down_factor)),
          across(across_factor), down(down_factor), out(target.row_bytes()) {}

    void take(const uint8_t* row, const uint8_t* painted) final { kept.push_back(keep(row, painted)); }
    bool ready() const final {
        return rows_made < target.height &&
               neighbours(rows_made, down, source.height).after < first_kept + static_cast<int32_t>(kept.size());
    }
    const uint8_t* next() final {
        const neighbours rows(rows_made++, down, source.height);
        for (; first_kept < rows.before; ++first_kept)
            kept.pop_front();
        blend(kept.front(), kept[static_cast<size_t>(rows.after - first_kept)], rows);
        return out.data();
    }

protected:
    const sample_grid source, target;
    const int32_t across, down;
    std::vector<uint8_t> out;

    virtual Kept keep(const uint8_t* row, const uint8_t* painted) const = 0;
    virtual void blend(const Kept& before, const Kept& after, const neighbours& rows) = 0;

private:
    std::deque<Kept> kept;
    int32_t first_kept = 0, rows_made = 0;
};

struct widened_row {
    std::vector<uint32_t> samples;
    std::vector<uint32_t> weights; // how much of each pixel the mask lets through; empty where there is no mask
};

// Rows are kept at their new width, in parts of interpolated_whole. An odd number of parts has no halves, which would
// all be rounded up. So amounts of ink, which are what pages with opacity have here, come out as the complements of
// amounts of light.
constexpr uint32_t interpolated_whole = 1023;

// The source pixels of an output column, and the parts that `after` has.
struct column_source {
    int32_t before, after;
    uint32_t share;
};

// `Sum` holds a sample times the square of interpolated_whole.
template<class Sample, class Sum>
[[gnu::always_inline]] inline void mix_rows(const uint32_t* __restrict before, const uint32_t* __restrict after,
                                            size_t count, uint32_t share, Sample* __restrict out) {
    constexpr Sum weight = interpolated_whole * interpolated_whole;
    for (size_t i = 0; i < count; ++i)
        out[i] = static_cast<Sample>(
            (Sum{before[i]} * (interpolated_whole - share) + Sum{after[i]} * share + weight / 2) / weight);
}
VEXA_VECTOR_CLONES void mix_interpolated(const uint32_t* before, const uint32_t* after, size_t count, uint32_t share,
                                         uint8_t* out) {
    mix_rows<uint8_t, uint32_t>(before, after, count, share, out);
}
void mix_interpolated(const uint32_t* before, const uint32_t* after, size_t count, uint32_t share, uint16_t* out) {
    mix_rows<uint16_t, uint64_t>(before, after, count, share, out);
}

template<class Sample, class Sum> class sample_interpolator final : public interpolator<widened_row> {
public:
    sample_interpolator(const sample_grid& from, int32_t across_factor, int32_t down_factor)
        : interpolator(from, across_factor, down_factor) {
        for (int32_t x = 0; x < target.width; ++x) {
            const neighbours n(x, across, source.width);
            columns.push_back({n.before, n.after, share_of_after(n)});
        }
    }

private:
    static constexpr uint32_t whole = interpolated_whole;
    static uint32_t share_of_after(const neighbours& n) {
        return static_cast<uint32_t>((n.share * whole + n.whole / 2) / n.whole);
    }

    static uint32_t sample_at(const uint8_t* row, int32_t index) {
        Sample value;
        std::memcpy(&value, row + static_cast<size_t>(index) * sizeof value, sizeof value);
        return value;
    }
    // The usual numbers of components are known to the compiler; 0 stands for any.
    template<int32_t Components> void widen(const uint8_t* row, uint32_t* to) const {
        const int32_t components = Components ? Components : source.ncomps;
        for (const auto& [before, after, share] : columns)
            for (int32_t c = 0; c < components; ++c)
                *to++ = sample_at(row, before * components + c) * (whole - share) +
                        sample_at(row, after * components + c) * share;
    }

    widened_row keep(const uint8_t* row, const uint8_t* painted) const override {
        widened_row wide;
        wide.samples.resize(target.row_samples());
        if (!painted) {
            if (source.ncomps == 1)
                widen<1>(row, wide.samples.data());
            else if (source.ncomps == 3)
                widen<3>(row, wide.samples.data());
            else
                widen<0>(row, wide.samples.data());
            return wide;
        }
        wide.weights.reserve(static_cast<size_t>(target.width));
        uint32_t* to = wide.samples.data();
        for (const auto& [before, after, share] : columns) {
            const uint32_t of_before = bitrow_get(painted, before) ? whole - share : 0;
            const uint32_t of_after = bitrow_get(painted, after) ? share : 0;
            for (int32_t c = 0; c < source.ncomps; ++c)
                *to++ = sample_at(row, before * source.ncomps + c) * of_before +
                        sample_at(row, after * source.ncomps + c) * of_after;
            wide.weights.push_back(of_before + of_after);
        }
        return wide;
    }
    void blend(const widened_row& before, const widened_row& after, const neighbours& rows) override {
        const uint32_t share = share_of_after(rows);
        auto* const to = reinterpret_cast<Sample*>(out.data());
        if (before.weights.empty() && after.weights.empty()) {
            mix_interpolated(before.samples.data(), after.samples.data(), before.samples.size(), share, to);
            return;
        }
        const auto painted = [](const widened_row& row, size_t x) {
            return row.weights.empty() ? whole : row.weights[x];
        };
        const auto ncomps = static_cast<size_t>(source.ncomps);
        for (size_t x = 0; x < static_cast<size_t>(target.width); ++x) {
            const uint32_t weight = painted(before, x) * (whole - share) + painted(after, x) * share;
            for (size_t i = x * ncomps; i < (x + 1) * ncomps; ++i) {
                const Sum sum = Sum{before.samples[i]} * (whole - share) + Sum{after.samples[i]} * share;
                to[i] = static_cast<Sample>(weight > 0 ? (sum + weight / 2) / weight : 0);
            }
        }
    }

    std::vector<column_source> columns;
};

// The runs are those of the nearer row. Their ends move towards where the other row has them.
class mask_interpolator final : public interpolator<std::vector<uint8_t>> {
public:
    mask_interpolator(const sample_grid& from, int32_t across_factor, int32_t down_factor, column_range needed)
        : interpolator(from, across_factor, down_factor), first(std::max(needed.first, 0)),
          last(std::min(needed.end, from.width)) {}

private:
    std::vector<uint8_t> keep(const uint8_t* row, const uint8_t*) const override {
        return {row, row + source.row_bytes()};
    }

    void blend(const std::vector<uint8_t>& before, const std::vector<uint8_t>& after, const neighbours& rows) override {
        const bool after_is_nearer = 2 * rows.share >= rows.whole;
        const uint8_t* nearer = (after_is_nearer ? after : before).data();
        const uint8_t* other = (after_is_nearer ? before : after).data();
        const int64_t distance = std::min(rows.share, rows.whole - rows.share);
        // How far an end moves outwards, by the other row's pixels on its two sides.
        const auto growth = [&](int32_t outside, int32_t inside) {
            if (outside < 0 || outside >= source.width)
                return int64_t{0};
            if (bitrow_get(other, outside))
                return distance;
            return bitrow_get(other, inside) ? int64_t{0} : -distance;
        };
        // Halves are always rounded to the right, so that the ends of all rows move evenly.
        const auto place = [&](int32_t column, int64_t shift) {
            return static_cast<int32_t>((2 * (column * rows.whole + shift) * across + rows.whole) / (2 * rows.whole));
        };
        std::ranges::fill(out, uint8_t{0});
        int32_t start, end = first;
        while (bitrow_find_run(nearer, end, last, start, end))
            bitrow_fill(out.data(), place(start, -growth(start - 1, start)), place(end, growth(end, end - 1)));
    }

    int32_t first, last; // Only the runs between these columns are needed.
};

} // namespace

std::unique_ptr<row_resampler> interpolator_new(const sample_grid& source, int32_t across, int32_t down,
                                                column_range needed) {
    if (source.bits == 1)
        return std::make_unique<mask_interpolator>(source, across, down, needed);
    if (source.bits == 8)
        return std::make_unique<sample_interpolator<uint8_t, uint32_t>>(source, across, down);
    return std::make_unique<sample_interpolator<uint16_t, uint64_t>>(source, across, down);
}

} // namespace rip

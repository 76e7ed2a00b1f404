#include "rip/images/downsample.h"

#include "platform/vectorclones.h"
#include "rip/graphics/bitrows.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <deque>
#include <functional>
#include <vector>

namespace rip {
namespace {

// Keeps the finished rows until they are asked for, and reads and writes samples of any depth.
class downsampler : public row_resampler {
public:
    downsampler(const sample_grid& from, int32_t width, int32_t height)
        : source(from), target(from.resized(width, height)), ncomps(static_cast<size_t>(from.ncomps)),
          hstep(static_cast<double>(from.width) / width), vstep(static_cast<double>(from.height) / height) {}

    void take(const uint8_t* row, const uint8_t* painted) final {
        if (rows_made < target.height && rows_taken < source.height)
            add(row, painted);
        ++rows_taken;
    }
    bool ready() const final { return !finished.empty(); }
    const uint8_t* next() final {
        current = std::move(finished.front());
        finished.pop_front();
        return current.data();
    }

protected:
    const sample_grid source, target;
    const size_t ncomps;
    const double hstep, vstep; // source pixels for each output pixel
    int32_t rows_taken = 0, rows_made = 0;

    // Source row number `rows_taken`.
    virtual void add(const uint8_t* row, const uint8_t* painted) = 0;

    // An output row of zeros, to be filled at once.
    uint8_t* new_row() {
        ++rows_made;
        return finished.emplace_back(target.row_bytes()).data();
    }
    // A set bit counts as 255.
    uint32_t sample(const uint8_t* row, size_t i) const {
        if (source.bits == 8)
            return row[i];
        if (source.bits == 1)
            return row[i / 8] & 0x80 >> i % 8 ? 255 : 0;
        uint16_t wide;
        std::memcpy(&wide, row + 2 * i, 2);
        return wide;
    }
    void put(uint8_t* row, size_t i, uint32_t value) const {
        if (source.bits == 8) {
            row[i] = static_cast<uint8_t>(value);
        } else if (source.bits == 16) {
            const auto wide = static_cast<uint16_t>(value);
            std::memcpy(row + 2 * i, &wide, 2);
        } else if (value > 127) {
            row[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
        }
    }
    // The source column at which an output column begins.
    size_t edge(int32_t column) const { return static_cast<size_t>(std::lround(column * hstep)); }
    // Tells whether the row being added is the last one that the next output row covers.
    bool is_last_row() const { return rows_taken + 1 >= std::lround((rows_made + 1) * vstep); }

private:
    std::deque<std::vector<uint8_t>> finished;
    std::vector<uint8_t> current;
};

class copier final : public downsampler {
public:
    explicit copier(const sample_grid& from) : downsampler(from, from.width, from.height) {}

private:
    void add(const uint8_t* row, const uint8_t*) override { std::memcpy(new_row(), row, source.row_bytes()); }
};

// Sets a bit if any of the bits that it covers is set, so that the thinnest lines of a mask stay.
class coverer final : public downsampler {
public:
    using downsampler::downsampler;

private:
    std::vector<uint8_t> joined = std::vector<uint8_t>(source.row_bytes());

    int32_t column_of(int32_t bit) const { return static_cast<int32_t>(int64_t{bit} * target.width / source.width); }
    void add(const uint8_t* row, const uint8_t*) override {
        for (size_t i = 0; i < joined.size(); ++i)
            joined[i] |= row[i];
        if (rows_taken + 1 < (rows_made + int64_t{1}) * source.height / target.height)
            return;
        uint8_t* out = new_row();
        int32_t from, to = 0;
        while (bitrow_find_run(joined.data(), to, source.width, from, to))
            bitrow_fill(out, column_of(from), column_of(to - 1) + 1);
        std::ranges::fill(joined, uint8_t{0});
    }
};

// Takes one pixel of each block: the first one of the middle row or, where the mask hides that, another one that shows.
class subsampler final : public downsampler {
public:
    using downsampler::downsampler;
    bool looks_at_next() const override { return is_in_middle(); }

private:
    enum class choice : uint8_t { none, hidden, other, wanted }; // The later ones are better.
    std::vector<choice> choices = std::vector<choice>(static_cast<size_t>(target.width));
    std::vector<uint32_t> chosen = std::vector<uint32_t>(target.row_samples());

    bool is_in_middle() const {
        return rows_taken == std::max(std::lround((rows_made + 0.5) * vstep) - 1, std::lround(rows_made * vstep));
    }
    void add(const uint8_t* row, const uint8_t* painted) override {
        const bool in_middle = is_in_middle();
        if (in_middle || painted)
            choose(row, painted, in_middle);
        if (!is_last_row())
            return;
        uint8_t* out = new_row();
        for (size_t i = 0; i < chosen.size(); ++i)
            put(out, i, chosen[i]);
        std::ranges::fill(choices, choice::none);
    }

    void choose(const uint8_t* row, const uint8_t* painted, bool in_middle) {
        const auto shows = [painted](size_t column) {
            return !painted || bitrow_get(painted, static_cast<int32_t>(column));
        };
        for (int32_t x = 0; x < target.width; ++x) {
            size_t column = edge(x);
            choice found = choice::wanted;
            if (!in_middle || !shows(column)) {
                const size_t end = edge(x + 1);
                while (column < end && !shows(column))
                    ++column;
                found = column < end ? choice::other : choice::hidden;
                column = column < end ? column : edge(x);
            }
            choice& best = choices[static_cast<size_t>(x)];
            if (found <= best)
                continue;
            best = found;
            for (size_t c = 0; c < ncomps; ++c)
                chosen[static_cast<size_t>(x) * ncomps + c] = sample(row, column * ncomps + c);
        }
    }
};

class averager final : public downsampler {
public:
    using downsampler::downsampler;

private:
    std::vector<uint64_t> sums = std::vector<uint64_t>(source.row_samples()); // of the rows of this band
    // These are the part of the sums that the mask hides, and how many pixels of each column it hides. They are empty
    // as long as there is no mask.
    std::vector<uint64_t> hidden_sums, hidden;
    uint64_t rows_in_band = 0;

    void add(const uint8_t* row, const uint8_t* painted) override {
        for (size_t i = 0; i < sums.size(); ++i)
            sums[i] += sample(row, i);
        if (painted)
            add_hidden(row, painted);
        ++rows_in_band;
        if (!is_last_row())
            return;
        uint8_t* out = new_row();
        for (int32_t x = 0; x < target.width; ++x) {
            const size_t first = edge(x), end = edge(x + 1);
            uint64_t count = (end - first) * rows_in_band, hidden_count = 0;
            for (size_t column = first; column < end && !hidden.empty(); ++column)
                hidden_count += hidden[column];
            // A block that is hidden as a whole gets its mean all the same: readers may blend it into its neighbours.
            const bool leaves_out = hidden_count > 0 && hidden_count < count;
            if (leaves_out)
                count -= hidden_count;
            for (size_t c = 0; c < ncomps; ++c) {
                uint64_t total = 0;
                for (size_t column = first; column < end; ++column)
                    total += sums[column * ncomps + c] - (leaves_out ? hidden_sums[column * ncomps + c] : 0);
                put(out, static_cast<size_t>(x) * ncomps + c, static_cast<uint32_t>(total / count));
            }
        }
        std::ranges::fill(sums, 0);
        std::ranges::fill(hidden, 0);
        std::ranges::fill(hidden_sums, 0);
        rows_in_band = 0;
    }

    void add_hidden(const uint8_t* row, const uint8_t* painted) {
        hidden.resize(static_cast<size_t>(source.width));
        hidden_sums.resize(sums.size());
        for (int32_t x = 0; x < source.width; ++x) {
            if (bitrow_get(painted, x))
                continue;
            const auto column = static_cast<size_t>(x);
            ++hidden[column];
            for (size_t i = column * ncomps; i < (column + 1) * ncomps; ++i)
                hidden_sums[i] += sample(row, i);
        }
    }
};

// Does the same for bits, whose mean is what most of them are. A mask may have billions of them, so they are counted by
// the byte.
class bit_averager final : public downsampler {
public:
    bit_averager(const sample_grid& from, int32_t width, int32_t height)
        : downsampler(from, width, height), set(static_cast<size_t>(width)) {
        for (int32_t x = 1; x <= width; ++x)
            block_ends.push_back(edge(x));
    }

private:
    std::vector<size_t> block_ends;
    // These count the bits of each block of this band: those that are set, those that the mask hides, and those that
    // are both. The last two are empty as long as there is no mask.
    std::vector<uint64_t> set, hidden, hidden_set;
    std::vector<uint8_t> hidden_bits;
    uint64_t rows_in_band = 0;

    void add(const uint8_t* row, const uint8_t* painted) override {
        count_bits(row, set);
        if (painted)
            count_hidden(row, painted);
        ++rows_in_band;
        if (!is_last_row())
            return;
        uint8_t* out = new_row();
        size_t start = 0;
        for (size_t x = 0; x < set.size(); start = block_ends[x++]) {
            uint64_t count = (block_ends[x] - start) * rows_in_band, count_set = set[x];
            if (!hidden.empty() && hidden[x] < count) {
                count -= hidden[x];
                count_set -= hidden_set[x];
            }
            put(out, x, static_cast<uint32_t>(255 * count_set / count));
        }
        std::ranges::fill(set, 0);
        std::ranges::fill(hidden, 0);
        std::ranges::fill(hidden_set, 0);
        rows_in_band = 0;
    }

    void count_hidden(const uint8_t* row, const uint8_t* painted) {
        hidden.resize(set.size());
        hidden_set.resize(set.size());
        hidden_bits.resize(source.row_bytes());
        std::transform(painted, painted + hidden_bits.size(), hidden_bits.begin(),
                       [](uint8_t byte) { return static_cast<uint8_t>(~byte); });
        count_bits(hidden_bits.data(), hidden);
        std::transform(row, row + hidden_bits.size(), hidden_bits.begin(), hidden_bits.begin(),
                       std::bit_and<uint8_t>());
        count_bits(hidden_bits.data(), hidden_set);
    }

    // Adds the number of set bits in each block.
    VEXA_VECTOR_CLONES void count_bits(const uint8_t* bits, std::vector<uint64_t>& counts) const {
        uint64_t before_byte = 0, before_block = 0;
        size_t byte = 0;
        for (size_t x = 0; x < counts.size(); ++x) {
            const size_t end = block_ends[x];
            for (; byte < end / 8; ++byte)
                before_byte += static_cast<unsigned>(std::popcount(bits[byte]));
            uint64_t before_end = before_byte;
            if (end % 8)
                before_end += static_cast<unsigned>(std::popcount(static_cast<uint8_t>(bits[byte] >> (8 - end % 8))));
            counts[x] += before_end - before_block;
            before_block = before_end;
        }
    }
};

// The four source rows or columns of an output row or column, with their weights. In strong reductions they lie
// further apart, so that they still span the pixel.
struct spline_taps {
    std::array<int32_t, 4> index;
    std::array<float, 4> weight;

    spline_taps(int32_t position, double step, int32_t size) {
        const double at = position * step, spread = step > 2 ? step / 2 : 1;
        const auto whole = static_cast<int32_t>(at);
        for (size_t tap = 0; tap < 4; ++tap) {
            const double offset = static_cast<double>(tap) - 1;
            index[tap] = std::clamp(whole + 1 + static_cast<int32_t>(offset * spread), 0, size - 1);
            weight[tap] = static_cast<float>(b_spline(offset - (at - whole)));
        }
    }
    static double b_spline(double x) {
        const auto cube = [](double u) { return u > 0 ? u * u * u : 0; };
        return (cube(x + 2) - 4 * cube(x + 1) + 6 * cube(x) - 4 * cube(x - 1)) / 6;
    }
};

// Each source row is filtered along its length once, and added to the few output rows that are open.
class spline_downsampler final : public downsampler {
public:
    spline_downsampler(const sample_grid& from, int32_t width, int32_t height)
        : downsampler(from, width, height), narrowed(target.row_samples()) {
        for (int32_t x = 0; x < width; ++x)
            columns.emplace_back(x, hstep, from.width);
    }

private:
    struct open_row {
        spline_taps taps;
        std::vector<float> sums;
    };
    std::vector<spline_taps> columns;
    std::vector<float> narrowed;
    std::deque<open_row> open; // output rows from number `rows_made` on

    void add(const uint8_t* row, const uint8_t*) override {
        for (int32_t y = rows_made + static_cast<int32_t>(open.size()); y < target.height; ++y) {
            const spline_taps taps(y, vstep, source.height);
            if (taps.index.front() > rows_taken)
                break;
            open.push_back({taps, std::vector<float>(narrowed.size())});
        }
        bool is_narrowed = false;
        for (open_row& out : open)
            for (size_t tap = 0; tap < 4; ++tap) {
                if (out.taps.index[tap] != rows_taken)
                    continue;
                if (!is_narrowed)
                    narrow(row);
                is_narrowed = true;
                for (size_t i = 0; i < narrowed.size(); ++i)
                    out.sums[i] += out.taps.weight[tap] * narrowed[i];
            }
        for (; !open.empty() && open.front().taps.index.back() <= rows_taken; open.pop_front()) {
            uint8_t* out = new_row();
            for (size_t i = 0; i < narrowed.size(); ++i)
                put(out, i, static_cast<uint32_t>(open.front().sums[i] + 0.5F));
        }
    }

    void narrow(const uint8_t* row) {
        float* out = narrowed.data();
        for (const spline_taps& taps : columns)
            for (size_t c = 0; c < ncomps; ++c) {
                float sum = 0;
                for (size_t tap = 0; tap < 4; ++tap)
                    sum += taps.weight[tap] *
                           static_cast<float>(sample(row, static_cast<size_t>(taps.index[tap]) * ncomps + c));
                *out++ = sum;
            }
    }
};

// Averages to twice the output's resolution. An output pixel's centre then lies midway between two of those means in
// each direction, where the cubic has the weights -1 9 9 -1, in sixteenths.
class catmull_rom_downsampler final : public downsampler {
public:
    catmull_rom_downsampler(const sample_grid& from, int32_t width, int32_t height)
        : downsampler(from, width, height), fine(from.resized(2 * width, 2 * height)),
          means(from, fine.width, fine.height) {}

private:
    const sample_grid fine;
    averager means;
    std::deque<std::vector<int32_t>> window; // the last four rows of means, filtered along their length
    int32_t fine_rows = 0;

    static int32_t midway(int32_t a, int32_t b, int32_t c, int32_t d) { return 9 * (b + c) - a - d; }

    void add(const uint8_t* row, const uint8_t*) override {
        for (means.take(row, nullptr); means.ready();) {
            narrow(means.next());
            if (++fine_rows == 1) // The rows beyond the edges repeat those at the edges.
                window.push_back(window.back());
            if (fine_rows == fine.height)
                window.push_back(window.back());
            if (window.size() == 4)
                make_row();
        }
    }

    void narrow(const uint8_t* row) {
        std::vector<int32_t>& out = window.emplace_back(target.row_samples());
        for (size_t i = 0; i < out.size(); ++i) {
            const auto at = [&](int32_t offset) {
                const int32_t x = std::clamp(2 * static_cast<int32_t>(i / ncomps) + offset, 0, fine.width - 1);
                return static_cast<int32_t>(sample(row, static_cast<size_t>(x) * ncomps + i % ncomps));
            };
            out[i] = midway(at(-1), at(0), at(1), at(2));
        }
    }

    void make_row() {
        uint8_t* out = new_row();
        for (size_t i = 0; i < target.row_samples(); ++i) {
            const int32_t value = (midway(window[0][i], window[1][i], window[2][i], window[3][i]) + 128) / 256;
            put(out, i, static_cast<uint32_t>(std::clamp(value, 0, (1 << source.bits) - 1)));
        }
        window.erase(window.begin(), window.begin() + 2);
    }
};

} // namespace

std::unique_ptr<row_resampler> downsampler_new(downsample_method method, const sample_grid& source, int32_t width,
                                               int32_t height) {
    if (method == downsample_method::none)
        return std::make_unique<copier>(source);
    if (method == downsample_method::subsample)
        return std::make_unique<subsampler>(source, width, height);
    if (method == downsample_method::cover && source.bits == 1)
        return std::make_unique<coverer>(source, width, height);
    if (source.bits == 1)
        return std::make_unique<bit_averager>(source, width, height);
    const bool sharpens = method == downsample_method::catmull_rom;
    const bool has_halves = source.width >= 2 * int64_t{width} && source.height >= 2 * int64_t{height};
    if (method == downsample_method::average || method == downsample_method::cover || (sharpens && !has_halves))
        return std::make_unique<averager>(source, width, height);
    if (sharpens)
        return std::make_unique<catmull_rom_downsampler>(source, width, height);
    return std::make_unique<spline_downsampler>(source, width, height);
}

sample_grid needed_mask_size(const rip_matrix& matrix, const sample_grid& placed, const sample_grid& mask) {
    constexpr double samples_per_pixel = 2, fewest = 1e6, worthwhile = 4;
    const auto needed = [](double x, double y, int32_t placed_samples, int32_t samples) {
        return static_cast<int32_t>(
            std::clamp<double>(std::ceil(std::hypot(x, y) * placed_samples * samples_per_pixel), 1, samples));
    };
    const int32_t width = needed(matrix.a, matrix.b, placed.width, mask.width);
    const int32_t height = needed(matrix.c, matrix.d, placed.height, mask.height);
    const double samples = static_cast<double>(mask.width) * mask.height;
    return samples < fewest || samples < worthwhile * width * height ? mask : mask.resized(width, height);
}

} // namespace rip

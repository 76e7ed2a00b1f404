#include "rip/colour/colourgrid.h"

#include "platform/memory.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <new>
#include <utility>

namespace rip {
namespace {

constexpr int known_bits = 16, known_words_bits = 17;
constexpr size_t group_size = 4; // A known colour is in one of so many entries.
constexpr uint64_t mixer = 0x9E3779B97F4A7C15;

template<class T> T* allocate_zeroed(size_t count) {
    void* block = platform::allocate_untouched_zeros(count * sizeof(T));
    if (!block)
        throw std::bad_alloc();
    return static_cast<T*>(block);
}

uint8_t to_byte(uint16_t value) { return static_cast<uint8_t>((value * 255U + 32895) >> 16); }

uint64_t point_of(const colour_grid::samples& values) {
    uint64_t point = 0;
    for (size_t i = 0; i < values.size(); ++i)
        point |= uint64_t{(values[i] * 65280U + 32767) / 65535 + 128} << 16 * i;
    return point;
}
int channel_of(uint64_t point, size_t i) { return static_cast<int>(point >> 16 * i & 0xFFFF); }

} // namespace

colour_grid::colour_grid(int32_t inputs, int32_t outputs, exact_transform exact)
    : m_inputs(static_cast<size_t>(inputs)), m_outputs(static_cast<size_t>(outputs)), m_exact(std::move(exact)) {
    const size_t points = inputs == 3 ? stride<3>(0) * (cells<3> + 1) : stride<4>(0) * (cells<4> + 1);
    m_points.reset(allocate_zeroed<point>(points));
    m_kinds.reset(allocate_zeroed<cell>(points));
    m_known.reset(allocate_zeroed<uint64_t>(group_size << known_bits));
    m_known_words.reset(allocate_zeroed<known_words>(size_t{1} << known_words_bits));
    m_known_words[0].check = 1; // The colour 0 isn't known yet. It is the only one that zeros could stand for.
    for (size_t byte = 0; byte < m_positions.size(); ++byte) {
        const auto value = static_cast<uint16_t>(byte * 257);
        m_positions[byte] = inputs == 3 ? position_of<3>(value) : position_of<4>(value);
    }
}

template<size_t N> colour_grid::position colour_grid::position_of(uint16_t value) {
    uint32_t place = value * cells<N>;
    place += (place + 0x8000) >> 16; // The highest value lies at the very end.
    const uint32_t index = std::min(place >> 16, cells<N> - 1);
    return {index, place - (index << 16)};
}

template<size_t N> colour_grid::point colour_grid::point_at(size_t index) const {
    const std::atomic_ref kept(m_points[index]);
    if (const point known = kept.load(std::memory_order_relaxed))
        return known;
    samples from{};
    for (size_t i = 0; i < N; ++i)
        from[i] = static_cast<uint16_t>((index / stride<N>(i) % (cells<N> + 1) * 65535 + cells<N> / 2) / cells<N>);
    const point made = point_of(m_exact(from));
    kept.store(made, std::memory_order_relaxed);
    return made;
}

// The cell is cut into simplices: the way from its first corner to its last goes along the channels, those with the
// largest fractions first, and the colour lies between the corners on that way. Two results are summed up in each word.
template<size_t N>
inline colour_grid::sums colour_grid::interpolate(const std::array<position, N>& at, size_t base) const {
    std::array<uint64_t, N> steps;
    for (size_t i = 0; i < N; ++i)
        steps[i] = uint64_t{at[i].fraction} << 32 | stride<N>(i);
    const auto order = [&steps](size_t a, size_t b) {
        const uint64_t first = steps[a], second = steps[b];
        steps[a] = std::max(first, second);
        steps[b] = std::min(first, second);
    };
    order(0, 1);
    if constexpr (N == 4) {
        order(2, 3);
        order(0, 2);
        order(1, 3);
        order(1, 2);
    } else {
        order(1, 2);
        order(0, 1);
    }
    constexpr uint64_t lanes = 0x0000FFFF0000FFFF;
    // Another thread may be about to write the same result once more.
    const auto read = [](point& at) { return std::atomic_ref(at).load(std::memory_order_relaxed); };
    point* corner = &m_points[base];
    point found = read(*corner);
    uint64_t rest = steps[0] >> 32, weight = 65536 - rest;
    sums sum{(found & lanes) * weight, (found >> 16 & lanes) * weight};
    for (size_t i = 0; i < N; ++i) {
        corner += steps[i] & 0xFFFFFFFF;
        found = read(*corner);
        const uint64_t next = i + 1 < N ? steps[i + 1] >> 32 : 0;
        weight = rest - next;
        sum.even += (found & lanes) * weight;
        sum.odd += (found >> 16 & lanes) * weight;
        rest = next;
    }
    return sum;
}

// Where results reach the end of their range they stop changing, so there is a bend within the cell. Shortly before the
// dark end, the curves of most RGB spaces are steep. Other bends show in the middles of the diagonals, which are then
// far from each other. The large cells of four channels are seldom as even as that, so their own middle decides.
template<size_t N> colour_grid::cell colour_grid::look_into(size_t base) const {
    constexpr int lowest = 128, highest = 65408, visible = (N == 3 ? 5 : 1) * 256, tolerance = 192;
    constexpr int dark = 16 * 256, steep = 24 * 256;
    constexpr size_t corners = size_t{1} << N;
    std::array<point, corners> found;
    for (size_t corner = 0; corner < corners; ++corner) {
        size_t index = base;
        for (size_t i = 0; i < N; ++i)
            index += corner >> i & 1 ? stride<N>(i) : 0;
        found[corner] = point_at<N>(index);
    }
    bool may_bend = false;
    for (size_t i = 0; i < m_outputs; ++i) {
        int low = highest, high = lowest, low_middle = highest, high_middle = lowest;
        for (size_t corner = 0; corner < corners / 2; ++corner) {
            const int one = channel_of(found[corner], i), other = channel_of(found[corners - 1 - corner], i);
            low = std::min({low, one, other});
            high = std::max({high, one, other});
            low_middle = std::min(low_middle, (one + other) / 2);
            high_middle = std::max(high_middle, (one + other) / 2);
        }
        const bool ends = low == lowest || high == highest;
        if (high - low > (ends ? visible : steep) && (ends || low < dark))
            return cell::rough;
        may_bend |= high_middle - low_middle > tolerance;
    }
    if (!may_bend)
        return cell::smooth;
    if (N == 3)
        return cell::rough;
    std::array<position, N> middle;
    samples from{};
    for (size_t i = 0; i < N; ++i) {
        const size_t index = base / stride<N>(i) % (cells<N> + 1);
        from[i] = static_cast<uint16_t>((2 * index + 1) * 65535 / (2 * cells<N>));
        middle[i] = {static_cast<uint32_t>(index), 32768};
    }
    const point exact = point_of(m_exact(from));
    const sums sum = interpolate<N>(middle, base);
    for (size_t i = 0; i < m_outputs; ++i) {
        const auto lane = static_cast<int>((i % 2 ? sum.odd : sum.even) >> (i / 2 * 32 + 16) & 0xFFFF);
        if (std::abs(lane - channel_of(exact, i)) > tolerance)
            return cell::rough;
    }
    return cell::smooth;
}

// A photograph can have more than a hundred thousand such colours, and meets most of them again and again.
uint32_t colour_grid::exact_bytes(const uint8_t* from, uint32_t colour) const {
    uint64_t* const group = &m_known[(colour * 0x9E3779B1U >> (32 - known_bits)) * group_size];
    size_t unused = colour % group_size; // If all entries are in use, this one makes room.
    for (size_t i = 0; i < group_size; ++i) {
        const uint64_t known = ~std::atomic_ref(group[i]).load(std::memory_order_relaxed);
        if (!~known) {
            unused = i;
            break;
        }
        if (known >> 32 == colour)
            return static_cast<uint32_t>(known);
    }
    samples wide{};
    for (size_t i = 0; i < m_inputs; ++i)
        wide[i] = static_cast<uint16_t>(from[i] * 257);
    wide = m_exact(wide);
    uint32_t result = 0;
    for (size_t i = 0; i < m_outputs; ++i)
        result |= uint32_t{to_byte(wide[i])} << 8 * i;
    std::atomic_ref(group[unused]).store(~(uint64_t{colour} << 32 | result), std::memory_order_relaxed);
    return result;
}

// Gradients are painted row by row, and have the same colours in each. Another thread may be half through writing the
// entry, so a colour counts as known only if both words belong together.
uint64_t colour_grid::exact_words(const uint16_t* from) const {
    samples wide{};
    std::copy_n(from, m_inputs, wide.begin());
    const auto colour = std::bit_cast<uint64_t>(wide);
    // The channels of grays are alike, and would share few entries if they weren't mixed.
    known_words& entry = m_known_words[(colour ^ colour >> 29) * mixer >> (64 - known_words_bits)];
    const std::atomic_ref check(entry.check), kept(entry.result);
    const uint64_t known = kept.load(std::memory_order_relaxed);
    if ((check.load(std::memory_order_relaxed) ^ known * mixer) == colour)
        return known;
    const auto result = std::bit_cast<uint64_t>(m_exact(wide));
    check.store(colour ^ result * mixer, std::memory_order_relaxed);
    kept.store(result, std::memory_order_relaxed);
    return result;
}

template<size_t N, class Sample> void colour_grid::run_pixels(const Sample* from, Sample* to, size_t pixels) const {
    constexpr bool is_byte = sizeof(Sample) == 1;
    for (size_t pixel = 0; pixel < pixels; ++pixel, from += N, to += m_outputs) {
        if (pixel > 0 && std::equal(from, from + N, from - N)) {
            std::copy_n(to - m_outputs, m_outputs, to);
            continue;
        }
        std::array<position, N> at;
        size_t base = 0;
        for (size_t i = 0; i < N; ++i) {
            if constexpr (is_byte)
                at[i] = m_positions[from[i]];
            else
                at[i] = position_of<N>(from[i]);
            base += at[i].index * stride<N>(i);
        }
        // Whoever sees that a cell is known also sees its corners.
        const std::atomic_ref kept(m_kinds[base]);
        cell kind = kept.load(std::memory_order_acquire);
        if (kind == cell::unknown) {
            kind = look_into<N>(base);
            kept.store(kind, std::memory_order_release);
        }
        if constexpr (is_byte) {
            uint32_t result;
            if (kind == cell::rough) {
                uint32_t colour = 0;
                std::memcpy(&colour, from, N);
                result = exact_bytes(from, colour);
            } else {
                const sums sum = interpolate<N>(at, base);
                const uint64_t bytes = (sum.even >> 24 & 0x000000FF000000FF) | (sum.odd >> 16 & 0x0000FF000000FF00);
                result = static_cast<uint32_t>(bytes | bytes >> 16);
            }
            for (size_t i = 0; i < m_outputs; ++i)
                to[i] = static_cast<uint8_t>(result >> 8 * i);
        } else if (kind == cell::rough) {
            const auto exact = std::bit_cast<samples>(exact_words(from));
            std::copy_n(exact.begin(), m_outputs, to);
        } else {
            const sums sum = interpolate<N>(at, base);
            for (size_t i = 0; i < m_outputs; ++i) {
                const uint64_t lane = (i % 2 ? sum.odd : sum.even) >> i / 2 * 32 & 0xFFFFFFFF;
                to[i] = static_cast<uint16_t>((lane - (128U << 16)) / 65280 * 65535 >> 16);
            }
        }
    }
}

void colour_grid::run(const uint8_t* from, uint8_t* to, size_t pixels) const {
    m_inputs == 3 ? run_pixels<3>(from, to, pixels) : run_pixels<4>(from, to, pixels);
}
void colour_grid::run(const uint16_t* from, uint16_t* to, size_t pixels) const {
    m_inputs == 3 ? run_pixels<3>(from, to, pixels) : run_pixels<4>(from, to, pixels);
}

} // namespace rip

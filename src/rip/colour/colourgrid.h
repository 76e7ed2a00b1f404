// Converts the pixels of images through a colour transform that is exact, but takes too long for each pixel.
//
// Between the points of a grid over the source's colours, results are interpolated. A point is worked out when the
// first colour beside it is seen: a photograph meets few of them, so the grid can be much finer than one that is filled
// beforehand. Where a cell shows that results aren't smooth within it, such as at the edge of the destination's gamut,
// each of its colours is converted exactly. A colour thus always has the same result, whatever was seen before it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <memory>
#include <span>

namespace rip {

class colour_grid {
public:
    using samples = std::array<uint16_t, 4>;
    using exact_transform = std::function<samples(const samples&)>;

    static bool fits(int32_t inputs, int32_t outputs) { return (inputs == 3 || inputs == 4) && outputs <= 4; }
    colour_grid(int32_t inputs, int32_t outputs, exact_transform exact);

    // Many threads may call these at once.
    void run(const uint8_t* from, uint8_t* to, size_t pixels) const;
    void run(const uint16_t* from, uint16_t* to, size_t pixels) const;

private:
    // Four results of 16 bits: 256 times the byte, and a half to round it. No point is 0, which stands for one that
    // hasn't been worked out.
    using point = uint64_t;
    enum class cell : uint8_t { unknown, smooth, rough };
    struct sums {
        uint64_t even, odd;
    };
    struct position {
        uint32_t index, fraction; // the cell, and how far into it, of 65536
    };
    // Along a channel. A finer grid is more exact, but noisy images then need more points than they have colours.
    template<size_t N> static constexpr uint32_t cells = N == 3 ? 51 : 16;
    template<size_t N> static constexpr size_t stride(size_t channel) {
        return channel + 1 == N ? 1 : (cells<N> + 1) * stride<N>(channel + 1);
    }
    struct freed {
        void operator()(void* block) const { std::free(block); }
    };
    struct known_words {
        uint64_t check, result; // check: the source's samples, mixed with the result
    };
    template<class T> using zeroed = std::unique_ptr<T[], freed>; // takes memory only where it is used

    template<size_t N, class Sample> void run_pixels(const Sample* from, Sample* to, size_t pixels) const;
    template<size_t N> static position position_of(uint16_t value);
    template<size_t N> sums interpolate(const std::array<position, N>& at, size_t base) const;
    template<size_t N> cell look_into(size_t base) const;
    template<size_t N> point point_at(size_t index) const;
    uint32_t exact_bytes(const uint8_t* from, uint32_t colour) const;
    uint64_t exact_words(const uint16_t* from) const;

    const size_t m_inputs, m_outputs;
    const exact_transform m_exact;
    std::array<position, 256> m_positions;
    // All threads fill these.
    zeroed<point> m_points;
    zeroed<cell> m_kinds;
    zeroed<uint64_t> m_known;          // colours of rough cells: the complement of the source's bytes and the result's
    zeroed<known_words> m_known_words; // the same for 16-bit samples
};

} // namespace rip

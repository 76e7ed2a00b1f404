// Rows of samples in, rows of another size out: what downsamplers and interpolators have in common.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip {

// The samples of an image or a mask. Rows start at a byte.
struct sample_grid {
    int32_t width = 0, height = 0;
    int32_t ncomps = 1;
    int32_t bits = 8; // 1 (one component, highest bit first), 8, or 16 (as the machine stores them)

    size_t row_samples() const { return static_cast<size_t>(width) * static_cast<size_t>(ncomps); }
    size_t row_bytes() const { return (row_samples() * static_cast<size_t>(bits) + 7) / 8; }
    sample_grid resized(int32_t new_width, int32_t new_height) const { return {new_width, new_height, ncomps, bits}; }
};

class row_resampler {
public:
    virtual ~row_resampler() = default;

    // Takes the next source row. The bytes are not needed after the call. Pixels whose bit in `painted` is clear are
    // hidden by the image's mask: averages and interpolation leave their colours out. A null `painted` hides none.
    virtual void take(const uint8_t* row, const uint8_t* painted) = 0;
    // False if the next source row only counts, unless a mask hides some of its pixels.
    virtual bool looks_at_next() const { return true; }
    // True while the rows taken so far make another output row.
    virtual bool ready() const = 0;
    // Gives that row. Its bytes stay valid until the next call.
    virtual const uint8_t* next() = 0;
};

} // namespace rip

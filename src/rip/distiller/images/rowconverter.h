// The engine's rows as rows of 8 bits in the colour space that the image is written in.
#pragma once

#include "rip/distiller/colour/rendering.h"
#include "rip/graphics/image.h"

namespace rip {

class dist_row_converter {
public:
    // A soft mask is no colour: it is written as plain gray, and goes through no transfer function.
    rip_status begin(dist_state& state, const image_record& image, const dist_space& given, bool is_soft_mask);
    // Returns the converted row, whose bytes stay valid until the next call.
    const uint8_t* convert(const uint8_t* row);
    // True if the converted rows are the given ones.
    bool keeps_samples() const { return how == method::none; }

    const dist_space* space = nullptr; // The converted rows are in this space.
    bool was_cmyk = false;             // If true, ConvertCMYKImagesToRGB has made them RGB.

private:
    enum class method : uint8_t { none, upper_bytes, table, each_pixel };

    method how = method::none;
    const dist_space* source = nullptr;
    size_t width = 0, in_bytes = 0; // A row has `width` pixels, each of which comes as `in_bytes` bytes.
    bool deep = false;              // If true, the samples come with 16 bits.
    std::vector<float_scale> decode;
    std::optional<dist_applied_transfer> transfer;
    bool expands_index = false;
    std::vector<uint8_t> table, out;

    // Even the colours of a photo come back soon. Each is kept at a place that its samples choose, until another one
    // takes that place.
    static constexpr int place_bits = 16;
    std::vector<uint64_t> known_samples; // These are empty for small images, and where a pixel has more than 8 bytes.
    std::vector<uint8_t> known_pixels;
    static size_t place_of(uint64_t samples) { return samples * 0x9E3779B97F4A7C15 >> (64 - place_bits); }

    void convert_pixel(const uint8_t* in, uint8_t* pixel) const;
    void convert_or_recall(const uint8_t* in, uint8_t* pixel);
    void make_table(bool direct_indices);
};

} // namespace rip

// The engine's rows as rows of 8 bits in the colour space that the image is written in.
#pragma once

#include "rip/distiller/colour/rendering.h"
#include "rip/images/image.h"

namespace rip {

class dist_row_converter {
public:
    // A soft mask is no colour: it is written as plain gray, and goes through no transfer function.
    rip_status begin(dist_state& state, const image_record& image, const dist_space& given, bool is_soft_mask);
    // Returns the converted row, whose bytes stay valid until the next call.
    const uint8_t* convert(const uint8_t* row);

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

    void convert_pixel(const uint8_t* in, uint8_t* pixel) const;
    void make_table(bool direct_indices);
};

} // namespace rip

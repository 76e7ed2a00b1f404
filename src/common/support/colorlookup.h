// Rows of pixels whose colours stand in a table.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace DIZ {

// Writes the table's entry for each pixel's first sample. An entry has `components` bytes. The strides count samples,
// and what lies between two colours stays as it is.
template<class Sample>
void lookUpColors(const uint8_t* table, uint32_t components, const Sample* pixel, uint32_t pixelStride, uint8_t* color,
                  uint32_t colorStride, uint32_t count) {
    // Copying a constant number of bytes takes an instruction or two, any other number a call.
    const auto copyAll = [&](auto size) {
        for (uint32_t i = 0; i < count; ++i, pixel += pixelStride, color += colorStride)
            std::copy_n(table + size_t(*pixel) * size, size_t(size), color);
    };
    switch (components) {
    case 1:
        return copyAll(std::integral_constant<size_t, 1>());
    case 3:
        return copyAll(std::integral_constant<size_t, 3>());
    case 4:
        return copyAll(std::integral_constant<size_t, 4>());
    default:
        return copyAll(size_t(components));
    }
}

} // namespace DIZ

/*
 * Turns samples that lie in separate planes into pixels, for a caller's buffer or as one
 * uncompressed piece. CPlanarRows::interleave finds the row in the first plane, and interleaveRow
 * reaches the other planes in steps of the plane size. packRowsPlainly does this for each row, and
 * leaves the checksum and the strips at their defaults.
 */
#include "common/libpack/packedrows.h"

#include "platform/vectorclones.h"

#include <cstring>

namespace DIZ {

namespace {

// With the number of planes known at compile time, the inner loop can be unrolled.
template<size_t planes>
[[gnu::always_inline]] inline void interleavePlanes(const uint8_t* __restrict first, size_t planeSize, size_t width,
                                                    uint8_t* __restrict pixels) {
    for (size_t x = 0; x < width; ++x) {
        for (size_t plane = 0; plane < planes; ++plane)
            pixels[x * planes + plane] = first[plane * planeSize + x];
    }
}

VEXA_VECTOR_CLONES void interleaveRow(const uint8_t* first, size_t planeSize, size_t planes, size_t width,
                                      uint8_t* pixels) {
    switch (planes) {
    case 1:
        std::memcpy(pixels, first, width);
        return;
    case 2:
        return interleavePlanes<2>(first, planeSize, width, pixels);
    case 3:
        return interleavePlanes<3>(first, planeSize, width, pixels);
    case 4:
        return interleavePlanes<4>(first, planeSize, width, pixels);
    default:
        for (size_t plane = 0; plane < planes; ++plane) {
            for (size_t x = 0; x < width; ++x)
                pixels[x * planes + plane] = first[plane * planeSize + x];
        }
    }
}

} // namespace

void CPlanarRows::interleave(uint32_t row, uint8_t* pixels) const {
    // With a width of 10 and 4 rows, row 2 begins at sample 20, and its second plane at 60.
    interleaveRow(samples + size_t(row) * width, size_t(rows) * width, planes, width, pixels);
}

CPackedRows packRowsPlainly(const CPlanarRows& rows) {
    CPackedRows packed;
    packed.rows = rows.rows;
    packed.bytes.resize(rows.getRowBytes() * rows.rows);
    for (uint32_t row = 0; row < rows.rows; ++row)
        rows.interleave(row, packed.bytes.data() + rows.getRowBytes() * row);
    return packed;
}

} // namespace DIZ

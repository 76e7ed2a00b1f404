// JPEG samples from coefficients, to the last bit as libjpeg makes them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip {

// `last` is the zigzag place of the last coefficient that isn't zero.
void jpeg_inverse_dct(const int16_t* block, int last, const uint16_t* quantisation, uint8_t* to, size_t stride);

// Makes a smaller block, whose samples are means of those above. Its sides are 1, 2, 4 or 8.
void jpeg_reduced_dct(const int16_t* block, int last, const uint16_t* quantisation, int width, int height, uint8_t* to,
                      size_t stride);

// Converts YCbCr to RGB, or YCCK to CMYK when there is a row of black.
void jpeg_colours(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, const uint8_t* black, size_t pixels,
                  uint8_t* to);

} // namespace rip

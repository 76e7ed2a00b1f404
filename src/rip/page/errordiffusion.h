// Error diffusion: samples of 8 bits become one of a few levels, and what they lose is spread over their neighbours.
// The user parameter EDSParams gives the weights.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <vector>

namespace rip {

class error_diffusion {
public:
    // Reads EDSParams and prepares for rows of this width. Each of the planes has errors of its own.
    rip_status begin(rip_context* ctx, int32_t width, int32_t planes);
    struct samples {
        uint8_t* data; // changed in place
        int32_t width, rows;
        int64_t row_stride;
        int32_t components, pixel_stride; // interleaved components belong to consecutive planes
    };
    // Screens the rows that follow those before the last `advance`. Call it for every plane, and then advance.
    void screen(const samples& band, int32_t first_plane);
    void advance(int32_t rows) { position += rows; }
    // Returns the number of levels beside the one without any ink.
    int32_t levels() const { return drop_sizes; }

private:
    int32_t rows = 0, columns = 0, pixel_column = 0, drop_sizes = 1;
    double weights[4][5] = {};
    bool serpentine = false;
    double perturbation = 0;
    int32_t row_length = 0, position = 0;
    std::vector<double> errors; // a ring of `rows` rows for each plane
};

// Packs screened samples into 1 or 4 bits a pixel, in a band writer's order.
void pack_levels(const uint8_t* in, int64_t in_stride, uint8_t* out, int64_t out_stride, int32_t width, int32_t rows,
                 int bits);
// Returns the depth that is painted for a screened output of this depth, or 0 when it can't be screened.
int contone_bits(int bits);

} // namespace rip

// Images on their way into a list. Their rows are kept in groups beside the records; the image's own record is written
// when all rows are there and tells where the groups lie.
//
// Rows of an image that runs up or down the page would all meet every band. They are stored as tiles turned by 90
// degrees, so that a reader gets the columns as rows and reads only those that it needs.
#pragma once

#include "rip/colour/colour.h"
#include "rip/displaylist/stream.h"
#include "rip/images/image.h"

#include <cstdint>
#include <vector>

namespace rip {

inline constexpr int32_t tile_side = 128;

// One of an image's two sets of rows.
struct row_groups {
    size_t row_bytes = 0;
    int32_t rows = 0, written = 0;
    uint32_t group_rows = 1; // in each but the last one
    std::vector<dl_position> groups;
    uint8_t* group = nullptr; // being filled

    void start(size_t bytes, int32_t count);
};

struct image_recording {
    image_record image;
    colour_record* colour; // of `image`, when it has one: a copy
    colour_record colour_copy;
    std::vector<ps_value> dn_block;
    std::vector<float> decode;
    std::vector<uint32_t> keys; // lows, then ranges
    std::vector<uint8_t> outline;
    int32_t y0, y1; // rows of the page
    bool tiled = false;
    uint32_t sample_bytes = 1;      // of a pixel
    std::vector<uint8_t> tile_rows; // rows of the group that is being filled
    row_groups samples, mask;
};

} // namespace rip

// An image recording is an image on its way into a list. Its rows are kept in groups beside the records. The image's
// own record is written when all rows are there, and tells where the groups lie.
//
// Every row of an image that runs up or down the page would meet every band. Such an image is stored as tiles that are
// turned by 90 degrees, so that a reader gets the columns as rows and reads only those that it needs. Smaller ones than
// a tile stay as they are.
#pragma once

#include "rip/displaylist/finesamples.h"
#include "rip/displaylist/store.h"
#include "rip/graphics/colour.h"
#include "rip/graphics/image.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace rip {

inline constexpr int32_t tile_side = 128;

// An image has two sets of rows: its samples and its mask.
struct row_groups {
    size_t row_bytes = 0;
    int32_t rows = 0, written = 0;
    uint32_t group_rows = 1; // Each group but the last one has this many rows.
    std::vector<dl_position> groups;
    std::vector<uint8_t> group; // The rows of a group wait here until it is full.

    // An image that is stored as tiles has a group for each row of them.
    void start(size_t bytes, int32_t count, bool tiled = false);
    uint32_t waiting() const { return static_cast<uint32_t>(written) % group_rows; }
};

struct image_recording {
    image_record image;
    colour_record* colour; // The image's own colour record doesn't last, so `colour_copy` stands in for it.
    colour_record colour_copy;
    std::vector<ps_value> dn_block;
    std::vector<float> decode;
    std::vector<uint32_t> keys; // The colour keys' lower limits come first, then their ranges.
    std::vector<uint8_t> outline;
    pixel_box reached; // of the page
    bool tiled = false;
    uint32_t sample_bytes = 1;         // One pixel takes this many bytes.
    std::optional<fine_samples> finer; // Only some samples of the image are kept.
    row_groups samples, mask;
    std::vector<uint8_t> bits;    // These are the samples of the current piece, if it has only two.
    dl_pictures::image_key key{}; // It is complete when the first piece of the samples has been kept.
    // An earlier image with that key has its pieces here. Those that are equal aren't kept again.
    std::vector<dl_position> twin;
};

} // namespace rip

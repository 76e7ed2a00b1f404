// The image player sends a recorded image to a device. It reads only the rows that reach the part of the page that is
// being drawn.
#pragma once

#include "rip/displaylist/player.h"

#include <vector>

namespace rip {

class image_player {
public:
    image_player(dl_player& list_player, const dl_image* record);
    ~image_player();
    image_player(const image_player&) = delete;
    image_player& operator=(const image_player&) = delete;

    rip_status run(); // It answers as dl_player::run does.

private:
    enum class stage : uint8_t { begin, rows, end, finished };

    rip_status begin();
    void choose_rows();
    void turn();
    rip_status next_row();
    const uint8_t* sample_row(int32_t row, rip_status* error);
    const uint8_t* turned_row(int32_t row, rip_status* error);
    const uint8_t* mask_row(int32_t row, rip_status* error);

    dl_player& player;
    stage at = stage::begin;
    image_record image;
    dl_image record;
    std::vector<uint64_t> bytes; // This copy of what follows the record backs the pointers below.
    const dl_position *groups, *mask_groups;
    std::vector<uint64_t> colour_bytes;
    colour_record colour{};
    rip_path* outline = nullptr; // The outline is counted.

    size_t pixel_bytes = 0, row_bytes = 0, mask_bytes = 0;
    int32_t rows = 0, mask_rows = 0; // So many rows are to be delivered.
    // These rows were delivered last. `ahead` is the error term that keeps an image and a mask of different heights in
    // step, as in Bresenham's line algorithm.
    int32_t row = -1, mask_at = -1, ahead = 0;
    int32_t first = 0, last = INT32_MAX; // Only the rows from `first` up to `last` can be seen.

    // `strip` holds 128 rows of a turned image and `turned` one of them. `blank` stands in for rows that can't be seen.
    std::vector<uint8_t> strip, turned, blank;
    int32_t strip_index = -1;
};

} // namespace rip

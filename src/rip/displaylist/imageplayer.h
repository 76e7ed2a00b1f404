// Sends a recorded image to a device: only the rows that reach the part of the page being drawn.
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

    rip_status run(); // as dl_player::run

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
    std::vector<uint64_t> bytes; // what follows the record: the vectors below point into it
    const dl_position *groups, *mask_groups;
    std::vector<uint64_t> colour_bytes;
    colour_record colour{};
    rip_path* outline = nullptr; // counted

    size_t pixel_bytes = 0, row_bytes = 0, mask_bytes = 0;
    int32_t rows = 0, mask_rows = 0;           // to deliver
    int32_t row = -1, mask_at = -1, ahead = 0; // the last ones delivered; how the two keep step
    int32_t first = 0, last = INT32_MAX;       // that are needed

    std::vector<uint8_t> strip, turned, blank; // of turned images
    int32_t strip_index = -1;
};

} // namespace rip

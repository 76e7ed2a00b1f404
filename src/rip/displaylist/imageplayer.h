// The image player sends a recorded image to a device. It reads only the rows that reach the part of the page that is
// being drawn.
#pragma once

#include "rip/displaylist/finedots.h"
#include "rip/displaylist/player.h"
#include "rip/graphics/displaylist.h"

#include <memory>
#include <vector>

namespace rip {

// True if each image in the small cell of a pattern fills it. The copies of all cells are then drawn as one large
// image: one by one, the millions of cells that a page may have would take many seconds.
bool dl_images_fill_cells(rip_context* ctx, const display_list& cell, const dl_tiles& tiles);

// False if that can't be so of this image, whatever else the cell holds. Cells lie `steps` pixels apart.
bool dl_may_fill_cell(const image_record& image, device_point steps);

class image_player {
public:
    image_player(dl_player& list_player, const dl_image* record);
    ~image_player();
    image_player(const image_player&) = delete;
    image_player& operator=(const image_player&) = delete;

    rip_status run(); // Returns what dl_player::run does.

private:
    enum class stage : uint8_t { begin, rows, end, finished };

    rip_status begin();
    void choose_rows();
    void leave_out_unseen_rows();
    void turn();
    device_point repeat(const dl_tiles& cells);
    void show_tone_of(const dl_tiles& cells, device_point own_place);
    void show_slanted(const dl_tiles& cells);
    void show_one_sample_per_pixel(const dl_tiles& cells);
    rip_status read_dots();
    const uint8_t* row_of_dots(int32_t row, bool of_mask, rip_status* error);
    const uint8_t* copies_of(const uint8_t* row, size_t bits, std::vector<uint8_t>& repeated) const;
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
    colour_record colour{};
    rip_path* outline = nullptr; // The outline is counted.

    size_t pixel_bytes = 0, row_bytes = 0, mask_bytes = 0;
    int32_t rows = 0, mask_rows = 0; // This many rows are to be delivered.
    // An image that is repeated in all cells of a pattern has this many rows of its own, and this many copies in each
    // row.
    int32_t own_rows = 0, own_mask_rows = 0, copies = 1;
    // These rows were delivered last. `ahead` is the error term that keeps an image and a mask of different heights in
    // step, as in Bresenham's line algorithm.
    int32_t row = -1, mask_at = -1, ahead = 0;
    struct row_range {
        int32_t first = 0, last = INT32_MAX; // from `first` up to, but without, `last`
        bool contains(int32_t number) const { return number >= first && number < last; }
    };
    row_range visible, visible_of_mask; // Only these rows can be seen, or are needed for those that can.
    bool shows_nothing = false;
    bool all_rows = false; // This is set where only visible rows were made in the first place.

    // `strip` has the tiles of 128 rows of a turned image, as far as they come from the file, and `turned` is one of
    // the rows. `blank` stands in for rows that can't be seen. The last two hold a row with all its copies.
    std::vector<std::vector<uint8_t>> strip;
    std::vector<uint8_t> turned, blank, repeated, repeated_mask;
    std::vector<uint8_t> unpacked; // This is a row whose samples are kept as bits.
    int32_t strip_index = -1;
    std::unique_ptr<fine_dots> dots; // They take the place of the repeated image where they are finer than the pixels.
};

} // namespace rip

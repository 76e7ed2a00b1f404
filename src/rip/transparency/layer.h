// A layer holds the pixels of an open group, in tiles of one row and blend_run columns.
//
// A tile is made when the first mark reaches it; before that it is transparent. Tiles take their memory in the order in
// which they are made, so time and memory follow what a page has in a band, not the band's size. All layers cut their
// rows at the same columns, and so a run of pixels that lies in one tile of a layer does so in every other.
//
// Large shapes leave many tiles whose pixels are all alike. Such a tile is even: its first pixel stands for all of
// them, and the next large shape is composited with that one. Whoever asks for single pixels makes the tile an ordinary
// one. Even tiles take no more memory than their pixel: that of one tile serves for many of them.
#pragma once

#include "rip/graphics/pagerecord.h"
#include "rip/transparency/blend.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace rip {

// This memory is used again and again, and is never initialised.
struct level_buffer {
    std::unique_ptr<uint16_t[]> values;
    size_t size = 0;

    void need(size_t count);
};

// Takes the smallest spare buffer that is large enough, else the largest, which then grows.
level_buffer take_best_buffer(std::vector<level_buffer>& spare, size_t needed);

// This points to a pixel of a layer, and so to those to its right in the same tile. The tile's planes follow each
// other: the colours, alpha, and then those that only some layers have.
class layer_pixels {
public:
    layer_pixels() = default;
    layer_pixels(uint16_t* in_first_plane, int colour_count) : first(in_first_plane), colours(colour_count) {}

    explicit operator bool() const { return first != nullptr; }
    uint16_t* colour(int channel) const { return first + channel * blend_run; }
    uint16_t* alpha() const { return colour(colours); }
    uint16_t* extra(int index) const { return colour(colours + 1 + index); }

private:
    uint16_t* first = nullptr;
    int colours = 0;
};

// Calls run(x, count) for the parts of [x0, x1) that lie in one tile each.
template<class Run> void each_tile_run(int32_t x0, int32_t x1, Run&& run) {
    while (x0 < x1) {
        const int32_t count = std::min(blend_run - (x0 & (blend_run - 1)), x1 - x0);
        run(x0, count);
        x0 += count;
    }
}

class tiled_layer {
public:
    // This is the part of a tile that lies in the layer's box.
    struct tile {
        int32_t x, y, count;
    };

    // `beneath` is the group's backdrop, or null for an isolated group. The layer takes the buffer of `spare` that fits
    // best.
    tiled_layer(const pixel_box& area, int colour_count, tiled_layer* beneath, bool with_shape,
                std::vector<level_buffer>& spare);

    const pixel_box box;
    tiled_layer* const start; // This is the group's backdrop, or null.
    const bool has_shape;
    level_buffer memory;

    std::span<const tile> tiles() const { return made; }
    size_t used_bytes() const { return parts * tile_size * sizeof(uint16_t) + made.size() * sizeof(tile); }
    static int32_t column_of(int32_t x) { return x >> std::countr_zero(unsigned{blend_run}); }
    size_t columns() const { return column_count; } // of tiles
    size_t column_at(int32_t x) const { return static_cast<size_t>(column_of(x) - column_of(box.x0)); }
    // The pixel must lie in the box. `find` answers none where no tile was made.
    layer_pixels find(int32_t x, int32_t y) {
        uint32_t& entry = entries[place_of(x, y)];
        if (entry & is_even)
            spread(entry, x, y);
        return pixels_at(entry, x);
    }
    layer_pixels make(int32_t x, int32_t y) {
        const layer_pixels found = find(x, y);
        return found ? found : add_tile(x, y, true);
    }
    // Makes a run opaque, for a caller who then sets all its colours.
    layer_pixels make_opaque(int32_t x, int32_t y, int32_t count);
    void set_opaque(layer_pixels at, int32_t y, int32_t count) const;

    // Returns the pixel that stands for all of an even tile, or none if the tile isn't even.
    layer_pixels find_even(int32_t x, int32_t y) const {
        const uint32_t entry = entries[place_of(x, y)];
        return entry & is_even ? even_pixel(entry) : layer_pixels{};
    }
    // The same for a run in one colour that is about to be painted. The tile stays or becomes even if the run covers
    // all of it and its pixels are alike, or if the run hides them: then the caller sets all planes of the pixel.
    layer_pixels make_even(int32_t x, int32_t y, int32_t count, bool hides);

    // These return null when the layer has no such plane.
    uint16_t* shape(layer_pixels at) const { return has_shape ? at.extra(0) : nullptr; }
    uint16_t* group_alpha(layer_pixels at, int32_t y) const { return sees_backdrop(y) ? at.extra(has_shape) : nullptr; }

    // Marks that just cover each other need not know the group's backdrop, so a row's planes are like those of an
    // isolated group until this is called. From then on the backdrop is part of its colours and alpha. This rounds them
    // once more, and so each row has to decide for itself: others may lie in another band.
    void see_backdrop(int32_t y);
    bool sees_backdrop(int32_t y) const { return start && seeing_rows[static_cast<size_t>(y - box.y0)]; }
    // Returns the group's backdrop at a pixel, if there is any.
    layer_pixels backdrop(int32_t x, int32_t y);

private:
    size_t place_of(int32_t x, int32_t y) const {
        return static_cast<size_t>(y - box.y0) * column_count + column_at(x);
    }
    tile tile_at(int32_t x, int32_t y) const {
        const int32_t left = column_of(x) * blend_run, first = std::max(left, box.x0);
        return {first, y, std::min(left + blend_run, box.x1) - first};
    }
    layer_pixels pixels_at(uint32_t entry, int32_t x) const {
        if (!entry)
            return {};
        return {memory.values.get() + (entry - 1) * tile_size + (x & (blend_run - 1)), colours};
    }
    layer_pixels even_pixel(uint32_t entry) const {
        const size_t pixel = entry & ~(is_even | is_guest);
        return {memory.values.get() + pixel / blend_run * tile_size + pixel % blend_run, colours};
    }
    layer_pixels add_tile(int32_t x, int32_t y, bool initialise);
    void spread(uint32_t& entry, int32_t x, int32_t y); // Gives each pixel of an even tile its own values.

    const int colours;
    const size_t column_count, tile_size;
    std::vector<uint8_t> seeing_rows; // Each is 1 for a row that sees the backdrop. It is empty for an isolated group.
    // The memory has parts of the size of a tile. Each place has an entry: 0 if there is no tile, else the number of
    // its part, counted from 1. That of an even tile tells which pixel of all parts stands for it, and whether the part
    // is shared with other such tiles.
    static constexpr uint32_t is_even = uint32_t{1} << 31, is_guest = uint32_t{1} << 30;
    std::vector<uint32_t> entries;
    uint32_t parts = 0;      // So many are in use.
    uint32_t next_guest = 0; // This is the next pixel of a shared part. With a multiple of blend_run, there is none.
    std::vector<tile> made;
};

} // namespace rip

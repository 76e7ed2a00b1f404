// The tiles are those cells of a tiling pattern that are to be painted.
#pragma once

#include "rip/graphics/device.h"
#include "rip/graphics/path.h"
#include "rip/graphics/pattern.h"

#include <cstdint>
#include <vector>

namespace rip {

struct dl_tiles;

// A clip in the cells of a turned pattern. It covers other pixels in each cell, which are found once for all marks.
class dl_turned_clip {
public:
    rip_path* path = nullptr; // This path is counted, and lies in the cell at (0, 0).

    // Takes over the caller's reference to the path, which may be null.
    void set(rip_context* ctx, rip_path* clip, fill_rule clip_rule);
    // Finds the pixels in a cell, which are right within the rows of `limit`.
    rip_status in_cell(rip_context* ctx, const dl_tiles& tiles, int32_t column, int32_t row, region* limit,
                       ps_owner<region*>& pixels);

private:
    void forget_pixels(rip_context* ctx);

    fill_rule rule = fill_rule::nonzero;
    std::vector<region*> cells; // These are counted, and null where no mark was painted yet.
    int32_t y0 = 0, y1 = 0;     // The pixels were found within these rows.
};

// The pixels of one mark in many cells, joined so that they are filled at once.
class dl_joined_pixels {
public:
    void clear(rip_context* ctx);
    // Keeps a region that may be borrowed.
    rip_status add(rip_context* ctx, region* pixels);
    // Hands over the pixels of all, or null if there are none, and forgets them.
    rip_status take(rip_context* ctx, ps_owner<region*>& all);
    // Fills what was added, and forgets it.
    rip_status fill(rip_context* ctx, dev_node* node);

private:
    rip_status join_last_two(rip_context* ctx);

    struct part {
        region* pixels; // counted
        int32_t height; // It was joined of at most 2 to the power of `height` regions.
    };
    std::vector<part> parts; // Their heights fall, so each pixel is copied few times.
};

struct dl_tiles {
    float a, b, c, d;       // The step between columns is (a, b) and that between rows (c, d), in pixels.
    int32_t i0, i1, j0, j1; // These columns and rows are painted, the ends included.
    device_box area;        // The cells reach into this box of whole pixels.
    region* cell;           // The cell at (0, 0) may show this counted region.
    // If there is one, it takes the pixels in place of the device.
    dl_joined_pixels* joined = nullptr;
    // The cells lie so far from where the pattern has them, as they are marks in a cell of another pattern: first by
    // whole pixels, then by less than one.
    int32_t moved_x = 0, moved_y = 0;
    device_point fraction{};

    int32_t dx(int32_t i, int32_t j) const;
    int32_t dy(int32_t i, int32_t j) const;
    device_point exact_place(int32_t i, int32_t j) const;
    bool is_upright() const { return (b == 0 && c == 0) || (a == 0 && d == 0); }
    // Upright cells lie in columns, which are the pattern's rows on a page that lies on its side.
    bool lies_on_side() const { return a == 0; }
    float column_step() const { return lies_on_side() ? c : a; }
    int32_t column_dx(int32_t number) const { return lies_on_side() ? dx(0, number) : dx(number, 0); }
    void move(device_point by);
    // The pixels from an upright cell to its neighbour in each direction of device space.
    int32_t distance_right(int32_t i, int32_t j) const;
    int32_t distance_up(int32_t i, int32_t j) const;
    // Fills pixels that lie in their place, or adds them to `joined`.
    rip_status fill_placed(rip_context* ctx, region* pixels, dev_node* node) const;
    // Fills the shape in all cells.
    rip_status fill(rip_context* ctx, region* shape, dev_node* node) const;
    // Paints the path of a turned cell in all cells, within the clip of each.
    rip_status fill_turned(rip_context* ctx, rip_path* path, fill_rule rule, dl_turned_clip& clip,
                           dev_node* node) const;
    // Does so with pixels, which move by whole pixels though the clip doesn't.
    rip_status fill_turned(rip_context* ctx, const region* pixels, dl_turned_clip& clip, dev_node* node) const;
};

// Finds the pixels of a pattern's cell, where it is recorded, that show in the box `seen` of the pattern. The region is
// null if they may be any.
rip_status dl_find_seen_pixels(rip_context* ctx, const pattern_record& pattern, ps_owner<region*>& pixels);
// A shading is about to fill this box. Returns the parts of it that will be seen, if it is recorded in a cell.
std::vector<pixel_box> dl_find_seen_parts(rip_context* ctx, dev_node* node, const pixel_box& box);

// Paints the cells of a tiling pattern that meet the current clip. After `again` it has pushed frames.
rip_status pattern_tiles_begin(rip_context* ctx, pattern_record* pattern, bool is_stroke, dev_node* node,
                               device_point moved = {});
// Does so for a mark of a list, and then brings back the state before it.
rip_status pattern_tiles_play(rip_context* ctx, pattern_record* pattern, bool is_stroke, device_point moved,
                              dev_node* node);

// Makes a counted region of the pixels that a run of glyphs covers.
rip_status region_of_glyphs(rip_context* ctx, glyph_run run, region*& all);
// True if no mark within the box, moved by whole pixels, can reach into the current clip.
bool dl_box_misses_clip(rip_context* ctx, const device_box& box, int32_t dx, int32_t dy);

} // namespace rip

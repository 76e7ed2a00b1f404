// From outlines to pixels: lines become edges, filed by the row in which they begin; then the rows are swept in order
// and the spans between edges are written as a region.
//
// Two rules say which pixels a shape paints:
//   centre  those whose centre lies inside
//   cover   those of which it touches the horizontal or the vertical line through the centre, and those that hold one
//           of its tips. Nothing vanishes, thin lines stay connected and one pixel wide, and a rectangle paints all
//           that it touches.
//
// Coordinates have 12 fraction bits. A line's place in a row follows from its ends and the row alone: however a page is
// cut into bands, the pixels are the same.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/graphics/region.h"

#include <cstdint>

namespace rip {

enum class pixel_rule : uint8_t { centre, cover };

struct scan_edge {
    // The edge has this x at the middle of the current row, and dx more at each further one. Both have 28 fraction
    // bits.
    int64_t x, dx;
    int64_t width;     // On a row, the pixels from x to x + width belong to the edge.
    int32_t low, high; // Those pixels are limited to these columns.
    int32_t rows;      // The edge has still to cross this many rows.
    int32_t next;      // This is the next edge that begins in the same row, or -1.
    uint32_t contour;  // This marks the edge's contour. All of a stroke have the same mark.
    int8_t winding;    // This is 1 or -1. With 0 only the edge's own pixels count.
    // An upright line lay so far from the edge between two columns before it was settled there, at its one end and at
    // the other. Lines that lean have far values, alike on both sides, so that they stay where they are.
    int8_t least_beside, most_beside;
};

// Where a level line on the edge between two rows begins (sides is 1) or ends (-1), from left to right.
struct level_side_end {
    int64_t x;
    int32_t row;     // the one above that edge
    int32_t beside;  // how far from that edge the line lay before it was settled there
    int32_t winding; // that of the line, with the sign of `sides`
    int32_t sides;
};

void scan_workspace_release(rip_context* ctx);

class scan_converter {
public:
    // Rows [first, end) are converted.
    scan_converter(rip_context* context, pixel_rule pixels, fill_rule filled, int32_t first, int32_t end);
    scan_converter(const scan_converter&) = delete;
    scan_converter& operator=(const scan_converter&) = delete;
    ~scan_converter();

    // A part may end here: no contour to come cuts a hole into those so far.
    void make_room();
    // These take the contours. When memory runs out they go on in silence, and finish() returns null.
    void begin(device_point start);
    void line_to(device_point to);
    // Closes the contour with a line back to its start.
    void close();

    region* finish();

    // Set for the outline of a stroke with next to no width. Both its level sides can fall on the edge between two
    // rows; they then paint the upper one.
    bool is_hairline = false;
    // Set for strokes. Very long ones are converted in parts, because their edges could fill the memory. The thinnest
    // show also where both their sides fall on the edge between two columns.
    bool is_stroke = false;

private:
    // Points travel by reference: the processor would wait to copy one that was written a moment ago.
    struct point {
        int64_t x, y;
        int64_t beside_column = 0, beside_row = 0; // what settling took from x and y
    };
    struct plateau { // Here a contour goes neither up nor down.
        int64_t low, high, y;
    };

    point place_of(device_point p) const;
    void clear_edges();
    region* convert_edges();
    void finish_part();
    scan_edge* new_edge(int32_t row);
    void add_pixels(int64_t row, int64_t low, int64_t high);
    void add_edge(const point& a, const point& b);
    void add_cover_ends(const point& bottom, const point& top, double slope, int64_t first_row, int64_t end_row);
    void turn(int before, int after, const plateau& at);
    void keep_level_side(const point& from, const point& to);
    void add_slivers();
    void advance(const point& to);

    rip_context* ctx;
    scan_workspace& work;
    const pixel_rule pixels;
    const fill_rule rule;
    const int32_t first_row, end_row;
    uint32_t edge_count = 0, side_end_count = 0;
    bool has_moved_sides = false; // Some level side lay beside the edge between two rows.
    region* finished_parts = nullptr;
    bool failed = false;

    // These describe the contour being read. Directions are 1 for rising y, -1 for falling, 0 before the first line
    // that does either.
    point start{}, at{};
    uint32_t contour_mark = 0;
    int first_direction = 0, direction = 0;
    plateau first_plateau{}, flat{};
};

} // namespace rip

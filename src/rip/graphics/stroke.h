// Strokes as outlines to be filled with the nonzero rule.
//
// The pen is a disc in user space, so that a CTM that scales unevenly gives an elliptical pen. All other parameters
// come from the graphics state: joins, caps, miter limit, dashes.
#pragma once

#include "rip/graphics/curve.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/path.h"

#include <cmath>

namespace rip {

// A sink takes the outline as closed contours, which have the stroke on the same side. It ends the stroke by returning
// false when memory is short.
class outline_sink {
public:
    virtual bool begin(device_point start) = 0;
    // Begins the second contour of a closed line: one of the two is a hole in the other.
    virtual bool begin_other_side(device_point start) { return begin(start); }
    virtual bool line(device_point to) = 0;
    virtual bool curve(device_point c1, device_point c2, device_point to) = 0;
    virtual bool close() = 0; // a line back to the start

protected:
    ~outline_sink() = default;
};

// Stroke adjustment snaps a line on the border between two pixels to the same side, however its place was rounded.
inline constexpr float stroke_snap_tolerance = 1.0F / 256;

struct stroke_options {
    float half_width;             // in user space; 0 is replaced by the thinnest line
    float flatness;               // of the lines that follow a curve, in pixels
    bool adjust = false;          // ends snap to half pixels, so that equal lines get equal widths
    bool equal_phase = false;     // both edges of a thin slanting line cut the pixels alike: for outlines that are
                                  // converted at once
    bool may_cut = false;         // very long lines may come as several outlines, which meet without a gap
    bool has_whole_width = false; // the width is that of whole pixels, and snapped lines keep all of it
    float nudge_y = 0;            // it is added to every y in the outlines of glyphs
    // Subpaths and dashes whose middle line lies wholly below or above these heights may be left out.
    float lowest_wanted = -INFINITY, highest_wanted = INFINITY;
    // Far lines may lose the dashes outside.
    device_box seen = {-INFINITY, INFINITY, -INFINITY, INFINITY};
};

// Returns options with the width and the stroke adjustment of the graphics state.
stroke_options stroke_options_of(const rip_context* ctx);
bool stroke_outline(rip_context* ctx, const rip_path* path, const stroke_options& options, outline_sink& sink);

// Returns the outline as a new path, or null when memory is short.
ps_owner<rip_path*> stroke_to_path(rip_context* ctx, const rip_path* path);

// Returns how far the pen reaches from a line, in pixels.
device_point stroke_pen_extent(const rip_context* ctx);

struct device_rect {
    float x0, y0, x1, y1;
};
// The stroke of a single line along an axis is a rectangle, which needs no scan conversion. This finds it, or returns
// false for any other stroke.
bool stroke_line_rect(const rip_context* ctx, const rip_path* path, bool hairline, device_rect& rect);

} // namespace rip

// Hinting of Type 2 charstrings, which treats each axis on its own.
//
// Every stem gets a width and a place in whole pixels. First come the outermost stems, and horizontal ones that an
// alignment zone captures. The stems between them are then spaced so that equal counters, the gaps between stems, stay
// equal. The edges of all stems make a table from charstring coordinates to device coordinates, and the points of the
// outline are interpolated in it. Each hintmask builds the table anew, but a stem keeps the place that it has once got.
#pragma once

#include "rip/fonts/cff/reader.h"

#include <vector>

namespace rip {

// Returns the width of a stem in whole pixels. `scale` is the number of pixels for each 16.16 unit.
double t2_stem_pixels(double scale, int32_t width, const short_list<int32_t, 12>& snaps, int32_t standard,
                      int32_t fallback, bool bold, bool ideographic);

class t2_hints {
public:
    // The matrix leads from charstring units to device pixels.
    void set_size(const rip_matrix& m);
    // Sets the size unless the matrix is that of the last call, and returns this object.
    t2_hints* at_size(const rip_matrix& m) {
        if (!sized || !(m == matrix))
            set_size(m);
        sized = true;
        return this;
    }
    // If no alignment zone holds the lowest or the highest stem, its middle is rounded to whole pixels. With this, its
    // outer edge is.
    bool rounds_outer_edges = false;
    bool hinting() const { return axes != other; }
    bool upright() const { return axes != exchanged; } // True when x of the charstring runs along device x.

    // The charstring machine calls these as it meets the operators.
    void begin_glyph(const cff_private& values);
    void add_stems(bool vertical, std::span<const int32_t> operands);
    void replace() { replacement = changed = true; } // From now on only the stems of a hintmask are in force.
    void mask(bool counter, font_bytes bits);
    void prepare(); // Call this before each segment.

    device_point map_point(int32_t x, int32_t y) const;
    device_point displacement(int32_t dx, int32_t dy) const;

private:
    enum axis : uint8_t { y_axis, x_axis }; // Horizontal stems lie along y.
    enum captured : uint8_t { none, high_edge, low_edge };
    struct stem {
        int32_t low, high; // The edges are 16.16 numbers.
        bool ghost_low = false, ghost_high = false, active = false, positioned = false, distribute = false;
        captured by = none; // An alignment zone holds this edge.
        uint16_t groups = 0;
        double at_low = 0, at_high = 0, width = 0; // These are in device pixels.
    };
    struct zone_edge {
        double capture; // A stem edge at this 16.16 height goes to `row`.
        double row;
        bool top;
        int zone;
    };
    struct edge {
        double place, device, slope;
    };
    struct counter {
        double size, pixels, left; // `left` is what rounding took away.
    };
    struct axis_state {
        double scale = 0, offset = 0; // The scale is in device pixels for each 16.16 unit.
        bool flip = false;
        std::vector<stem> stems;
        std::vector<edge> edges;
        int32_t fallback = 0; // The median width stands in where the font names no standard one.
    };

    void build_zones();
    captured align(const stem& s, double width, int extreme, double& position) const;
    double pixels(axis which, const stem& s) const;
    bool place(stem& s, int extreme) const;
    void place_extremes();
    void find_lean();
    void build_edges(axis which);
    void distribute(axis which, std::vector<stem*>& run) const;
    void place_run_ends(axis which, stem& first, stem& last) const;
    std::vector<counter> counters_of(axis which, std::span<stem* const> run) const;
    bool absorb_in_stems(axis which, std::span<stem* const> run, std::span<const counter> counters,
                         double excess) const;
    static void absorb_in_counters(std::span<counter> counters, double excess);
    double device(axis which, int32_t place) const;

    enum { other, upright_axes, exchanged } axes = other; // Glyphs that are turned by other angles aren't hinted.
    rip_matrix matrix;
    double slant = 0; // The outline leans by this many pixels for each 16.16 unit of y.
    // At `row` the glyph is shifted by `offset`, and for each further row by `per_row`.
    struct {
        double row, offset, per_row;
    } lean{};
    const cff_private* priv = nullptr;
    const cff_private* zones_of = nullptr;
    std::vector<zone_edge> zones;
    axis_state axis_of[2];
    int groups = 0, current_group = -1;
    bool sized = false, replacement = false, changed = true, prepared = false;
};

} // namespace rip

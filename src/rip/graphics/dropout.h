// Scan conversion with dropout control, for glyphs and for the shapes of tiny pattern cells.
//
// A pixel is painted when its centre lies inside. That alone would lose stems and serifs that pass between two centres.
// So the outline is cut with the middle line of every row and of every column, and each run inside the glyph that holds
// no centre gets the pixel of its own middle.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/region.h"

#include <cstdint>
#include <cstdlib>

namespace rip {

// It is used like scan_converter: give it the contours, then call finish().
class dropout_converter {
public:
    dropout_converter(rip_context* context, fill_rule filled, bool keeps_hairlines, int32_t first, int32_t end)
        : ctx(context), rule(filled), least_height(keeps_hairlines ? 128 : 512), first_row(first), end_row(end) {}
    ~dropout_converter();
    dropout_converter(const dropout_converter&) = delete;
    dropout_converter& operator=(const dropout_converter&) = delete;

    void begin(device_point p);
    void line_to(device_point to);
    void close();

    region* finish();

    // True if the outline goes to and fro so often that its crossings would fill the memory. The result is then of no
    // use. The whole outline counts, not only its part in the rows, so that all bands agree.
    bool is_tangled() const { return way > longest_way; }

    // Keeps horizontal bars that are longer than a pixel, however thin they are. Shorter ones are the tips of bows, and
    // would show as dents.
    bool keeps_flat_bars = false;
    // A contour of about a pixel paints just the one in its middle.
    bool keeps_specks = false;
    // Under CJKBadHints a stroke that only grazes a row's centre counts as missing it.
    bool badly_hinted = false;
    // Large glyphs keep their thin stems, but their columns are not searched for thin bars.
    bool rows_only = false;
    // A thin run on the edge of this pattern cell may get a pixel of the neighbour, where nobody would see it. It gets
    // the one at the opposite edge instead: that is where the neighbour shows it, and where the cell shows it if it
    // draws it there, too.
    const pixel_box* cell = nullptr;
    // Areas that reach into the cell from beyond its edge, but to no pixel's centre, are shown there, too.
    bool joins_edges = false;

private:
    // The outline crosses the middle line of a row (or column) here. Coordinates have 12 fraction bits.
    struct crossing {
        int32_t line;
        int32_t contour; // This is its number, which is negative where the contour runs against the axis.
        int64_t at;

        int32_t winding() const { return contour > 0 ? 1 : -1; }
        // Where a contour touches a line, both crossings lie in one place. Their order is the same in every band.
        bool operator<(const crossing& other) const {
            if (line != other.line)
                return line < other.line;
            if (at != other.at)
                return at < other.at;
            const int32_t number = std::abs(contour), other_number = std::abs(other.contour);
            return number != other_number ? number < other_number : contour > other.contour;
        }
    };
    struct crossing_list {
        crossing* items = nullptr;
        uint32_t count = 0, capacity = 0;
    };
    struct point {
        int64_t x, y;
    };

    // This is a length in pixels. The outline of an ornament on a large poster is shorter.
    static constexpr int64_t longest_way = 1 << 22;

    void advance(point to);
    void cross(crossing_list& list, int64_t a, int64_t b, int64_t across_a, int64_t across_b);
    bool reserve(crossing_list& list, uint64_t more);
    void append(crossing_list& list, const crossing& item);
    void sort(crossing_list& list);
    void mark_columns();
    bool rows_paint(int32_t column, int32_t row) const; // The rows must have been sorted.

    rip_context* ctx;
    const fill_rule rule;
    const int64_t least_height; // shorter runs along columns are dropped
    const int32_t first_row, end_row;
    bool failed = false;
    int64_t way = 0; // the length of the outline so far, in rows and columns
    point start{}, last{};
    int32_t contour = 0; // the number of the current one
    // These are the corners of the current contour's box, and the numbers of crossings before it.
    point least{}, most{};
    uint32_t rows_before = 0, columns_before = 0;
    double twice_area = 0; // of the current contour, and negative if it runs the other way round
    crossing_list rows, columns;
    crossing_list marks; // single pixels that are painted as well
    crossing_list spare; // sort() writes its result here, and swaps the two
};

} // namespace rip

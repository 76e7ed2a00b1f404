// Small glyphs as pixels: those whose centre lies inside, and one for each run, along a row or a column, that would
// otherwise vanish: thin stems and serifs stay.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/raster/region.h"

#include <cstdint>

namespace rip {

// Used like scan_converter.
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

    // CJKBadHints: a stroke that only grazes a row's centre counts as missing it, and no long stroke is too thin.
    bool badly_hinted = false;

private:
    // Where the outline crosses the middle line of a row (or column). Coordinates have 12 fraction bits.
    struct crossing {
        int32_t line, winding;
        int64_t at;

        bool operator<(const crossing& other) const { return line != other.line ? line < other.line : at < other.at; }
    };
    struct crossing_list {
        crossing* items = nullptr;
        uint32_t count = 0, capacity = 0;
    };
    struct point {
        int64_t x, y;
    };

    void advance(point to);
    void cross(crossing_list& list, int64_t a, int64_t b, int64_t across_a, int64_t across_b);
    void append(crossing_list& list, const crossing& item);
    void mark_columns(crossing_list& marks);

    rip_context* ctx;
    const fill_rule rule;
    const int64_t least_height; // of runs that are kept along columns
    const int32_t first_row, end_row;
    bool failed = false;
    point start{}, last{};
    crossing_list rows, columns;
};

} // namespace rip

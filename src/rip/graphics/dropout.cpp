// Glyphs, and the shapes of tiny pattern cells, as pixels.
#include "rip/graphics/dropout.h"

#include "rip/graphics/pagerecord.h"
#include "rip/graphics/regionbuilder.h"
#include "rip/graphics/subpixel.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>
#include <vector>

namespace rip {
namespace {

constexpr int64_t rounding = 4;         // Crossings may be so far from their exact places.
constexpr int64_t hairline_width = 512; // thinner runs have no middle worth speaking of
// Narrower gaps lie where the bow of an n or u leaves its stem, and a pixel of paper would cut the letter in two.
constexpr int64_t least_gap = half_pixel;

bool is_inside(int32_t winding, fill_rule rule) { return rule == fill_rule::evenodd ? winding & 1 : winding; }

// Calls run(from, to) for each part of a line that lies inside, in order.
template<class Crossing, class Run>
void inside_runs(const Crossing* c, const Crossing* end, fill_rule rule, Run&& run) {
    int32_t winding = 0, contour = 0;
    int64_t from = 0;
    for (; c != end; ++c) {
        const bool before = is_inside(winding, rule);
        winding += c->winding();
        const bool after = is_inside(winding, rule);
        if (!before && after) {
            from = c->at;
            contour = c->contour;
        } else if (before && !after && (c->at != from || c->contour == -contour)) {
            // A contour without width shows, but not the common edge of a shape and its hole.
            run(from, c->at);
        }
    }
}

// Returns the pixel that a cell from `low` to `high` shows for a shape from `from` to `to`. Its own pixel may lie
// outside.
int32_t pixel_in_cell(int32_t own, int32_t low, int32_t high, int64_t from, int64_t to) {
    if (to <= low * whole_pixel + settling_distance || from >= high * whole_pixel - settling_distance)
        return own; // Nothing of the shape reaches into the cell.
    return own < low ? high - 1 : own >= high ? low : own;
}

bool has_centre(int64_t from, int64_t to) { return first_centre(from) < first_centre(to); }
// Such a run has one pixel.
bool is_thin(int64_t from, int64_t to) { return to - from <= whole_pixel; }

// Finds how far wide runs reach into a row or column of a pattern cell from beyond its edges. If they paint neither its
// first pixel nor its last, what is seen of them there and in the neighbouring cell is a line, which gets one pixel.
struct edge_runs {
    const int32_t first, last; // the cell's pixels
    int64_t at_first = 0, at_last = 0;
    bool are_painted = false;

    void add(int64_t from, int64_t to) {
        if (is_thin(from, to))
            return;
        const auto paints = [&](int32_t pixel) { return first_centre(from) <= pixel && pixel < first_centre(to); };
        are_painted |= paints(first) || paints(last);
        if (const int64_t edge = first * whole_pixel; from < edge)
            at_first = std::max(at_first, to - edge);
        if (const int64_t edge = (last + 1) * whole_pixel; to > edge)
            at_last = std::max(at_last, edge - from);
    }
    std::optional<int32_t> pixel() const {
        if (are_painted || at_first + at_last <= hairline_width)
            return std::nullopt;
        return at_first >= at_last ? first : last;
    }
};

// The spans of one row, written in place.
struct row_spans {
    int32_t* const first;
    int32_t* end = first;
    int64_t last_x = 0; // where the last run ends exactly

    // Runs come from left to right, and each gets at least one pixel.
    void add_run(int64_t from, int64_t to) {
        auto left = static_cast<int32_t>(first_centre(from)), right = static_cast<int32_t>(first_centre(to));
        if (left >= right) {
            if (to - from > hairline_width)
                left = static_cast<int32_t>(((from + to) / 2 - 1) >> 12);
            right = left + 1;
        }
        const int64_t gap_from = std::exchange(last_x, to);
        if (end != first && left <= end[-1]) {
            // Two stems side by side keep a pixel of paper between them, as long as something is left of both.
            const bool apart = left == end[-1] && from - gap_from >= least_gap;
            const int64_t middle = (gap_from + from) / 2 >> 12;
            if (apart && middle < left && end[-1] - end[-2] > 1) {
                --end[-1];
            } else if (apart && middle >= left && right - left > 1) {
                ++left;
            } else {
                end[-1] = std::max(end[-1], right);
                return;
            }
        }
        *end++ = left;
        *end++ = right;
    }

    // The pixel joins the spans that it touches.
    void add_pixel(int32_t column) {
        int32_t* at = first;
        while (at != end && at[1] < column)
            at += 2;
        if (at == end || at[0] > column + 1) {
            std::copy_backward(at, end, end + 2);
            end += 2;
            at[0] = column;
            at[1] = column + 1;
            return;
        }
        at[0] = std::min(at[0], column);
        at[1] = std::max(at[1], column + 1);
        if (at + 2 != end && at[2] <= at[1]) {
            at[1] = at[3];
            std::copy(at + 4, end, at + 2);
            end -= 2;
        }
    }

    void remove_pixel(int32_t column) {
        int32_t* at = first;
        while (at != end && at[1] <= column)
            at += 2;
        if (at == end || at[0] > column)
            return;
        // The span is cut in two, of which nothing may be left.
        std::copy_backward(at, end, end + 2);
        end += 2;
        at[1] = column;
        at[2] = column + 1;
        for (int32_t* part : {at + 2, at})
            if (part[0] == part[1]) {
                std::copy(part + 2, end, part);
                end -= 2;
            }
    }
};

} // namespace

dropout_converter::~dropout_converter() {
    mem_free(ctx, rows.items);
    mem_free(ctx, columns.items);
    mem_free(ctx, marks.items);
    mem_free(ctx, spare.items);
}

void dropout_converter::begin(device_point p) {
    start = last = least = most = {float_to_fixed12(p.x), float_to_fixed12(p.y)};
    rows_before = rows.count;
    columns_before = columns.count;
    twice_area = 0;
    ++contour;
}
void dropout_converter::line_to(device_point to) { advance({float_to_fixed12(to.x), float_to_fixed12(to.y)}); }
void dropout_converter::close() {
    advance(start);
    constexpr int64_t speck = whole_pixel * 3 / 2;
    if (!keeps_specks || most.x - least.x >= speck || most.y - least.y >= speck)
        return;
    rows.count = rows_before;
    columns.count = columns_before;
    // Within a larger shape it may be a hole, which shows unless it is far smaller than a pixel.
    int32_t hole = 0;
    if (std::abs(twice_area) >= 2.0 * least_gap * least_gap)
        hole = twice_area > 0 ? contour : -contour;
    // Specks that are larger than a pixel may lie side by side, and mustn't leave gaps. So each gets the pixels whose
    // centres it holds in both directions, or else the one in its middle.
    struct pixels {
        int32_t first, end;
    };
    const auto find_pixels = [this](int64_t from, int64_t to, int32_t low, int32_t high) -> pixels {
        const auto first = static_cast<int32_t>(first_centre(from)), end = static_cast<int32_t>(first_centre(to));
        if (end - first > 1)
            return {first, end};
        const auto middle = static_cast<int32_t>((from + to) / 2 >> 12), own = first < end ? first : middle;
        const int32_t shown = cell ? pixel_in_cell(own, low, high, from, to) : own;
        return {shown, shown + 1};
    };
    const pixel_box box = cell ? *cell : pixel_box{};
    const pixels across = find_pixels(least.x, most.x, box.x0, box.x1),
                 up = find_pixels(least.y, most.y, box.y0, box.y1);
    for (int32_t row = up.first; row < up.end; ++row)
        for (int32_t column = across.first; column < across.end; ++column)
            append(marks, {row, hole, column});
}

void dropout_converter::advance(point to) {
    way += std::abs(to.y - last.y) / whole_pixel + (rows_only ? 0 : std::abs(to.x - last.x) / whole_pixel);
    if (is_tangled())
        return;
    cross(rows, last.y, to.y, last.x, to.x);
    if (!rows_only)
        cross(columns, last.x, to.x, last.y, to.y);
    twice_area += static_cast<double>(last.y + to.y - 2 * start.y) * static_cast<double>(to.x - last.x);
    last = to;
    least = {std::min(least.x, to.x), std::min(least.y, to.y)};
    most = {std::max(most.x, to.x), std::max(most.y, to.y)};
}

bool dropout_converter::reserve(crossing_list& list, uint64_t more) {
    const uint64_t wanted = list.count + more;
    if (wanted <= list.capacity)
        return true;
    const uint64_t capacity = std::max<uint64_t>(wanted, list.capacity * uint64_t{2}) + 256;
    if (capacity > uint32_t{1} << 30 || !mem_resize(ctx, list.items, capacity)) {
        failed = true;
        return false;
    }
    list.capacity = static_cast<uint32_t>(capacity);
    return true;
}

void dropout_converter::append(crossing_list& list, const crossing& item) {
    if (reserve(list, 1))
        list.items[list.count++] = item;
}

// An outline crosses up to thousands of lines, but each of them only a few times. So the crossings are dealt out to
// their lines first, and then each line is sorted by itself.
void dropout_converter::sort(crossing_list& list) {
    crossing *const items = list.items, *const end = items + list.count;
    int32_t first = INT32_MAX, last = INT32_MIN;
    for (const crossing* c = items; c != end; ++c) {
        first = std::min(first, c->line);
        last = std::max(last, c->line);
    }
    const int64_t lines = int64_t{last} - first + 1;
    constexpr uint32_t few = 16;
    if (list.count <= few || lines > list.count) {
        std::sort(items, end);
        return;
    }
    // For each line this is the number of its crossings, then the place of its next one.
    const mem_holder places(ctx, mem_new_array<uint32_t>(ctx, static_cast<size_t>(lines)));
    spare.count = 0;
    if (!places || !reserve(spare, list.count)) {
        failed = true;
        return;
    }
    uint32_t* const place = places.get();
    for (const crossing* c = items; c != end; ++c)
        ++place[c->line - first];
    uint32_t begin = 0;
    for (int64_t line = 0; line < lines; ++line) {
        const uint32_t count = place[line];
        place[line] = begin;
        begin += count;
    }
    for (const crossing* c = items; c != end; ++c)
        spare.items[place[c->line - first]++] = *c;
    begin = 0;
    for (int64_t line = 0; line < lines; ++line) {
        std::sort(spare.items + begin, spare.items + place[line]);
        begin = place[line];
    }
    spare.count = list.count;
    std::swap(list, spare);
}

void dropout_converter::cross(crossing_list& list, int64_t a, int64_t b, int64_t across_a, int64_t across_b) {
    const bool rises = a < b;
    if (!rises) {
        std::swap(a, b);
        std::swap(across_a, across_b);
    }
    const double slope = a == b ? 0 : static_cast<double>(across_b - across_a) / static_cast<double>(b - a);
    int64_t line = first_centre(a), end = first_centre(b);
    if (&list == &rows) {
        line = std::max<int64_t>(line, first_row - 1); // mark_columns asks for the rows beside them.
        end = std::min<int64_t>(end, end_row + 1);
    }
    if (line >= end || !reserve(list, static_cast<uint64_t>(end - line)))
        return;
    crossing* next = list.items + list.count;
    list.count += static_cast<uint32_t>(end - line);
    for (; line < end; ++line)
        *next++ = {static_cast<int32_t>(line), rises ? contour : -contour,
                   across_a + static_cast<int64_t>(static_cast<double>(line * whole_pixel + half_pixel - a) * slope)};
}

bool dropout_converter::rows_paint(int32_t column, int32_t row) const {
    const auto [from_row, to_row] =
        std::equal_range(rows.items, rows.items + rows.count, crossing{row, 0, 0},
                         [](const crossing& l, const crossing& r) { return l.line < r.line; });
    bool paints = false;
    inside_runs<crossing>(from_row, to_row, rule, [&](int64_t from, int64_t to) {
        paints |= first_centre(from) <= column && column < first_centre(to);
    });
    return paints;
}

// Runs along columns that no row's middle meets get the pixel of their own middle.
void dropout_converter::mark_columns() {
    sort(columns);
    const int64_t graze = badly_hinted ? 10 : 0;
    std::vector<crossing> thinnest;
    for (uint32_t i = 0; i < columns.count;) {
        uint32_t end = i;
        while (end < columns.count && columns.items[end].line == columns.items[i].line)
            ++end;
        const int32_t column = columns.items[i].line;
        if (cell && joins_edges) {
            edge_runs edges{cell->y0, cell->y1 - 1};
            inside_runs(columns.items + i, columns.items + end, rule,
                        [&edges](int64_t from, int64_t to) { edges.add(from, to); });
            if (const std::optional<int32_t> row = edges.pixel())
                append(marks, {*row, 0, column});
        }
        inside_runs(columns.items + i, columns.items + end, rule, [&](int64_t from, int64_t to) {
            const bool is_painted = has_centre(from + graze, to - graze);
            const auto own = static_cast<int32_t>(is_painted ? first_centre(from) : (from + to) / 2 >> 12);
            const int32_t row = cell && is_thin(from, to) ? pixel_in_cell(own, cell->y0, cell->y1, from, to) : own;
            // Both edges of a slanted line may pass through the centres of pixels. Rounding can then make the rows take
            // neither of them.
            const bool is_lost = is_painted && keeps_specks && !cell && !has_centre(from + rounding, to - rounding) &&
                                 !rows_paint(column, own - 1) && !rows_paint(column, own) &&
                                 !rows_paint(column, own + 1);
            if (is_painted && row == own && !is_lost)
                return;
            const crossing mark{row, 0, column};
            if (to - from >= least_height)
                append(marks, mark);
            else if (keeps_flat_bars)
                thinnest.push_back(mark);
        });
        i = end;
    }
    std::sort(thinnest.begin(), thinnest.end());
    const auto has = [&](int32_t row, int64_t column) {
        return std::binary_search(thinnest.begin(), thinnest.end(), crossing{row, 0, column});
    };
    for (const crossing& mark : thinnest)
        if (has(mark.line, mark.at - 1) || has(mark.line, mark.at + 1))
            append(marks, mark);
    sort(marks);
}

region* dropout_converter::finish() {
    if (is_tangled())
        return region_empty(ctx);
    sort(rows);
    mark_columns();
    if (failed)
        return nullptr;
    const uint32_t in_runs = cell ? rows.count * 2 : rows.count; // In a cell, each run may get a second pixel.
    region_scratch* scratch = region_scratch_begin(ctx, static_cast<uint32_t>(std::max(end_row - first_row, 0)) + 2,
                                                   in_runs + marks.count * 2 + 2);
    if (!scratch)
        return nullptr;

    region_builder builder(ctx, *scratch);
    const crossing *c = rows.items, *c_end = c + rows.count, *m = marks.items, *m_end = m + marks.count;
    for (int32_t row = first_row; row < end_row; ++row) {
        while (c != c_end && c->line < row)
            ++c;
        while (m != m_end && m->line < row)
            ++m;
        const crossing* row_end = c;
        while (row_end != c_end && row_end->line == row)
            ++row_end;
        row_spans spans{builder.next_xs()};
        inside_runs(c, row_end, rule, [&spans](int64_t from, int64_t to) { spans.add_run(from, to); });
        if (cell)
            inside_runs(c, row_end, rule, [&](int64_t from, int64_t to) {
                const auto own =
                    static_cast<int32_t>(has_centre(from, to) ? first_centre(from) : ((from + to) / 2 - 1) >> 12);
                const int32_t column = pixel_in_cell(own, cell->x0, cell->x1, from, to);
                if (column != own && is_thin(from, to))
                    spans.add_pixel(column);
            });
        if (cell && joins_edges) {
            edge_runs edges{cell->x0, cell->x1 - 1};
            inside_runs(c, row_end, rule, [&edges](int64_t from, int64_t to) { edges.add(from, to); });
            if (const std::optional<int32_t> column = edges.pixel())
                spans.add_pixel(*column);
        }
        int32_t winding = 0; // at the middle of the marked pixel
        for (; m != m_end && m->line == row; ++m) {
            for (; c != row_end && c->at <= m->at * whole_pixel + half_pixel; ++c)
                winding += c->winding();
            if (m->contour && is_inside(winding, rule) && !is_inside(winding + m->winding(), rule))
                spans.remove_pixel(static_cast<int32_t>(m->at));
            else
                spans.add_pixel(static_cast<int32_t>(m->at));
        }
        c = row_end;
        builder.add_row(row, spans.end);
    }
    return builder.finish(end_row, rule);
}

} // namespace rip

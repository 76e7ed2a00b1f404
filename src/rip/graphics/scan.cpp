// From outlines to pixels.
#include "rip/graphics/scan.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/regionbuilder.h"
#include "rip/graphics/subpixel.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <utility>

namespace rip {

struct active_edge {
    int32_t left, right; // its pixels in the current row
    int32_t edge;
    int32_t winding;

    bool operator<(const active_edge& other) const { return left < other.left; }
};

// Floats leave coordinates of one place so far apart, the more the larger the page is.
static int64_t noise_at(int64_t pixel) { return 2 + std::abs(pixel) / 512; }

// Tells what lies between lines that meet on the edge between two columns.
struct meeting_lines {
    uint32_t contours = 0; // the marks of their contours, combined: 0 when each of these goes there and back
    int8_t least_beside = INT8_MAX, most_beside = INT8_MIN;

    void add(const scan_edge& edge) {
        contours ^= edge.contour;
        least_beside = std::min(least_beside, edge.least_beside);
        most_beside = std::max(most_beside, edge.most_beside);
    }
    // A contour without width shows, but not the common side of a shape and its hole.
    bool show(int32_t column) const { return contours == 0 || most_beside - least_beside > noise_at(column); }
    bool lie_left() const { return contours != 0 && least_beside + most_beside < 0; }
};

// The active edges that begin in one column.
struct active_column {
    int32_t left, right, winding;
    meeting_lines thin; // those without a pixel of their own
};

namespace {

constexpr int fraction_bits = 28, more_bits = fraction_bits - 12;
constexpr int64_t pixel = int64_t{1} << fraction_bits;

int64_t to_fixed(float v) {
    // Beyond any page, the edges would outgrow their numbers. What isn't a number lies there, too.
    constexpr double limit = int64_t{1} << 45;
    const double wanted = double{v} * whole_pixel;
    const double scaled = wanted > -limit ? std::min(wanted, limit) : -limit;
    return static_cast<int64_t>(scaled < 0 ? scaled - 0.5 : scaled + 0.5);
}
int64_t floor_pixel(int64_t v) { return v >> 12; }
int64_t ceil_pixel(int64_t v) { return (v + whole_pixel - 1) >> 12; }

int32_t column(int64_t v) { return static_cast<int32_t>(std::clamp<int64_t>(v, INT32_MIN, INT32_MAX)); }

template<class T> bool reserve(rip_context* ctx, T*& block, uint32_t& capacity, size_t wanted) {
    if (wanted <= capacity)
        return true;
    const size_t size = std::max<size_t>(wanted, capacity * size_t{2}) + 64;
    if (size > INT32_MAX || !mem_resize(ctx, block, size))
        return false;
    capacity = static_cast<uint32_t>(size);
    return true;
}

scan_workspace* workspace_of(rip_context* ctx) { return &ctx->graphics->regions.scan; }

} // namespace

void scan_workspace_release(rip_context* ctx) {
    scan_workspace* work = workspace_of(ctx);
    mem_free(ctx, work->edges);
    mem_free(ctx, work->buckets);
    mem_free(ctx, work->active);
    mem_free(ctx, work->merged);
    mem_free(ctx, work->side_ends);
    *work = {};
}

scan_converter::scan_converter(rip_context* context, pixel_rule pixel_choice, fill_rule filled, int32_t first,
                               int32_t end)
    : ctx(context), work(*workspace_of(context)), pixels(pixel_choice), rule(filled), first_row(first),
      end_row(std::max(first, end)) {
    if (reserve(ctx, work.buckets, work.buckets_capacity, static_cast<size_t>(int64_t{end_row} - first_row)))
        clear_edges();
    else
        failed = true;
}

scan_converter::~scan_converter() { ps_unref(ctx, finished_parts); }

// ----- edges

void scan_converter::clear_edges() {
    std::fill_n(work.buckets, static_cast<size_t>(int64_t{end_row} - first_row), -1);
    edge_count = side_end_count = 0;
    has_moved_sides = false;
}

scan_edge* scan_converter::new_edge(int32_t row) {
    if (failed || !reserve(ctx, work.edges, work.edges_capacity, edge_count + size_t{1})) {
        failed = true;
        return nullptr;
    }
    scan_edge& edge = work.edges[edge_count];
    int32_t& bucket = work.buckets[row - first_row];
    edge.next = bucket;
    bucket = static_cast<int32_t>(edge_count++);
    return &edge;
}

void scan_converter::add_pixels(int64_t row, int64_t low, int64_t high) {
    if (low >= high || row < first_row || row >= end_row)
        return;
    if (scan_edge* edge = new_edge(static_cast<int32_t>(row))) {
        edge->x = low * pixel;
        edge->dx = 0;
        edge->width = (high - low) * pixel;
        edge->low = column(low);
        edge->high = column(high);
        edge->rows = 1;
        edge->contour = 0;
        edge->winding = 0;
        edge->least_beside = edge->most_beside = 0;
    }
}

void scan_converter::add_edge(const point& a, const point& b) {
    const bool rising = a.y < b.y;
    const point &bottom = rising ? a : b, &top = rising ? b : a; // of lower and of higher y
    if (floor_pixel(bottom.y) >= end_row || ceil_pixel(top.y) <= first_row)
        return;
    const int64_t height = top.y - bottom.y, run = top.x - bottom.x;
    const double slope = static_cast<double>(run) / static_cast<double>(height);
    // The rows whose middle it crosses
    const int64_t from = first_centre(bottom.y), to = first_centre(top.y);
    if (pixels == pixel_rule::cover && run != 0)
        add_cover_ends(bottom, top, slope, from, to);
    const int64_t begin = std::max<int64_t>(from, first_row), end = std::min<int64_t>(to, end_row);
    if (begin >= end)
        return;
    scan_edge* edge = new_edge(static_cast<int32_t>(begin));
    if (!edge)
        return;

    const int64_t offset = from * whole_pixel + half_pixel - bottom.y; // from the lower end to the first middle
    const int64_t x =
        (bottom.x << more_bits) + static_cast<int64_t>(static_cast<double>(offset) * slope * (1 << more_bits));
    const int64_t dx = to - from > 1 ? static_cast<int64_t>(slope * static_cast<double>(pixel)) : 0;
    const int64_t last_x = x + (to - from - 1) * dx;
    edge->x = x + (begin - from) * dx;
    edge->dx = dx;
    edge->rows = static_cast<int32_t>(end - begin);
    edge->contour = contour_mark;
    edge->winding = rising ? 1 : -1;
    const auto [least, most] = std::minmax(a.beside_column, b.beside_column);
    edge->least_beside = run == 0 ? static_cast<int8_t>(least) : -INT8_MAX;
    edge->most_beside = run == 0 ? static_cast<int8_t>(most) : INT8_MAX;
    edge->low = INT32_MIN;
    edge->high = INT32_MAX;
    if (pixels == pixel_rule::centre) { // the pixels from the first centre at or beyond x on
        edge->x += pixel / 2 - 1;
        edge->width = 0;
    } else if (std::abs(run) <= height) { // steep: the pixel that it meets in the middle of the row
        edge->width = pixel - 1;
    } else { // flat: the pixels whose middle column it crosses on its way through the row
        const int64_t reach =
            static_cast<int64_t>(std::min(std::fabs(slope), 4294967296.0) * static_cast<double>(pixel));
        edge->x += pixel / 2 - 1 - reach / 2;
        edge->width = reach;
        const auto [left, right] = std::minmax({bottom.x, top.x});
        const auto [x_left, x_right] = std::minmax({x, last_x});
        edge->low = column(std::min(first_centre(left), x_left >> fraction_bits));
        edge->high = column(std::max(first_centre(right), (x_right + pixel - 1) >> fraction_bits));
    }
}

// The rows that a line enters at its ends without reaching their middle: pixels whose middle column it crosses there.
void scan_converter::add_cover_ends(const point& bottom, const point& top, double slope, int64_t from, int64_t to) {
    const auto x_at = [&](int64_t y) {
        return bottom.x + static_cast<int64_t>(static_cast<double>(y - bottom.y) * slope);
    };
    const auto add = [&](int64_t row, int64_t x0, int64_t x1) {
        add_pixels(row, first_centre(std::min(x0, x1)), first_centre(std::max(x0, x1)));
    };
    const int64_t low_row = floor_pixel(bottom.y), high_row = ceil_pixel(top.y) - 1;
    if (low_row == high_row) {
        if (from == to)
            add(low_row, bottom.x, top.x);
        return;
    }
    if (low_row < from)
        add(low_row, bottom.x, x_at((low_row + 1) * whole_pixel));
    if (high_row >= to)
        add(high_row, x_at(high_row * whole_pixel), top.x);
}

// ----- contours

void scan_converter::make_room() {
    constexpr uint32_t most_edges = 250'000; // 12 MB
    if (is_stroke && edge_count >= most_edges)
        finish_part();
}

scan_converter::point scan_converter::place_of(device_point p) const {
    const point exact{to_fixed(p.x), to_fixed(p.y)};
    if (pixels != pixel_rule::cover)
        return exact;
    const int64_t x = settled_on_edge(exact.x), y = settled_on_edge(exact.y);
    return {x, y, exact.x - x, exact.y - y};
}

void scan_converter::begin(device_point p) {
    start = at = place_of(p);
    if (!is_stroke)
        contour_mark += 0x9E3779B9; // The marks of a few contours don't combine to 0.
    first_direction = direction = 0;
    flat = {at.x, at.x, at.y};
}

void scan_converter::line_to(device_point to) { advance(place_of(to)); }

void scan_converter::advance(const point& to) {
    if (to.y == at.y) {
        flat.low = std::min(flat.low, to.x);
        flat.high = std::max(flat.high, to.x);
        if (pixels == pixel_rule::cover && to.y % whole_pixel == 0 && to.x != at.x)
            keep_level_side(at, to);
    } else {
        const int way = to.y > at.y ? 1 : -1;
        if (pixels == pixel_rule::cover) {
            if (direction) {
                if (way != direction || flat.low != flat.high)
                    turn(direction, way, flat);
            } else {
                first_direction = way;
                first_plateau = flat;
            }
            direction = way;
            flat = {to.x, to.x, to.y};
        }
        add_edge(at, to);
    }
    at = to;
}

void scan_converter::close() {
    advance(start);
    if (pixels == pixel_rule::centre)
        return;
    if (!direction) { // without height: the pixels that it touches
        add_pixels(floor_pixel(flat.y), floor_pixel(flat.low),
                   std::max(ceil_pixel(flat.high), floor_pixel(flat.low) + 1));
        return;
    }
    turn(direction, first_direction,
         {std::min(flat.low, first_plateau.low), std::max(flat.high, first_plateau.high), flat.y});
}

// Between two lines that rise or fall: a tip, or a step in a side. What it touches of a row whose middle the shape
// doesn't reach there is painted too. A flat tip may be the edge of a hole, with the shape on its other side, so it is
// painted always.
void scan_converter::turn(int before, int after, const plateau& place) {
    const int64_t row = floor_pixel(place.y), into = place.y - row * whole_pixel;
    const bool is_point = place.low == place.high;
    if ((into == 0 && (is_point || !is_hairline)) || (before == after && is_point))
        return;
    const bool reaches_middle = before < after ? into <= half_pixel : before > after && into > half_pixel;
    if (!is_point || !reaches_middle)
        add_pixels(row, floor_pixel(place.low), std::max(ceil_pixel(place.high), floor_pixel(place.low) + 1));
}

// ----- slivers

void scan_converter::keep_level_side(const point& from, const point& to) {
    const int64_t row = to.y / whole_pixel;
    if (row < first_row || row > end_row)
        return;
    if (failed || !reserve(ctx, work.side_ends, work.side_ends_capacity, side_end_count + size_t{2})) {
        failed = true;
        return;
    }
    const int32_t winding = from.x < to.x ? 1 : -1;
    const auto [left, right] = std::minmax(from.x, to.x);
    const auto beside = static_cast<int32_t>(from.beside_row + to.beside_row);
    has_moved_sides |= beside != 0;
    work.side_ends[side_end_count++] = {left, static_cast<int32_t>(row), beside, winding, 1};
    work.side_ends[side_end_count++] = {right, static_cast<int32_t>(row), beside, -winding, -1};
}

// A part of a shape that is thinner than a hair can have both its sides settled on the same edge between two rows, and
// would be lost between them. The shape is then alike above and below the edge: the sides there cancel each other. A
// row of pixels is painted for them. Where it is a gap that has closed in this way, they are painted anyhow.
void scan_converter::add_slivers() {
    if (!has_moved_sides)
        return;
    std::sort(work.side_ends, work.side_ends + side_end_count, [](const level_side_end& a, const level_side_end& b) {
        return a.row != b.row ? a.row < b.row : a.x < b.x;
    });
    // Of the sides that run below the current place:
    int64_t sides = 0, winding = 0, beside = 0, squares = 0;
    for (uint32_t i = 0; i < side_end_count; ++i) {
        const level_side_end end = work.side_ends[i];
        sides += end.sides;
        winding += end.winding;
        beside += int64_t{end.sides} * end.beside;
        squares += int64_t{end.sides} * end.beside * end.beside;
        const bool cancel = rule == fill_rule::evenodd ? sides % 2 == 0 : winding == 0;
        // Without thickness there was nothing to lose. The places of both ends are added up.
        const int64_t noise = 2 * noise_at(end.row);
        const bool differ = sides * squares - beside * beside > noise * noise;
        if (!cancel || !differ)
            continue;
        const int64_t next = work.side_ends[i + 1].x; // There is one, as some sides haven't ended yet.
        if (next > end.x)
            add_pixels(beside < 0 ? end.row - 1 : end.row, floor_pixel(end.x), ceil_pixel(next));
    }
}

// ----- rows

namespace {

constexpr int32_t few_edges = 16; // This many are sorted in no time.

// Edges keep their order from row to row, but for a few that cross. Returns how many places they moved in all.
int64_t sort_active(active_edge* edges, int32_t count, int32_t sorted) {
    const int64_t most_moves = int64_t{count} * 8 + 64;
    if (count - sorted > few_edges) {
        std::sort(edges, edges + count);
        return most_moves;
    }
    int64_t moves_left = most_moves;
    for (int32_t i = 1; i < count; ++i) {
        const active_edge edge = edges[i];
        int32_t k = i;
        for (; k > 0 && edge.left < edges[k - 1].left; --k)
            edges[k] = edges[k - 1];
        edges[k] = edge;
        moves_left -= i - k;
        if (moves_left < 0) {
            std::sort(edges, edges + count);
            return most_moves;
        }
    }
    return most_moves - moves_left;
}

// Writes the edges in order, those that begin in the same column as one, and returns their number. This takes one look
// at each edge and each of the `columns` from `first` on, where sorting takes many.
int32_t merge_by_column(const active_edge* edges, int32_t count, const scan_edge* all, int32_t first, int32_t columns,
                        active_column* merged) {
    for (int32_t i = 0; i < columns; ++i)
        merged[i] = {first + i, INT32_MIN, 0, {}};
    for (int32_t i = 0; i < count; ++i) {
        active_column& column = merged[edges[i].left - first];
        column.right = std::max(column.right, edges[i].right);
        column.winding += edges[i].winding;
        if (edges[i].right <= edges[i].left)
            column.thin.add(all[edges[i].edge]);
    }
    const auto is_free = [](const active_column& column) { return column.right == INT32_MIN; };
    return static_cast<int32_t>(std::remove_if(merged, merged + columns, is_free) - merged);
}

meeting_lines lines_between(const active_edge* edge, const active_edge* end, const scan_edge* all) {
    meeting_lines lines;
    for (; edge != end; ++edge)
        lines.add(all[edge->edge]);
    return lines;
}
meeting_lines lines_between(const active_column* column, const active_column*, const scan_edge*) {
    return column->thin; // Lines that meet begin in one column.
}

// The spans of a row. `keep_thin`: where edges meet, one pixel is left.
template<class Edge>
int32_t* write_spans(const Edge* edges, int32_t count, const scan_edge* all, int32_t inside_mask, bool keep_thin,
                     int32_t* const out) {
    int32_t start = edges[0].left, end = edges[0].right, winding = edges[0].winding;
    int32_t* xs = out;
    const Edge* first = edges; // that of the current span
    const auto write = [&](const Edge* next) {
        if (keep_thin && end <= start) {
            const meeting_lines lines = lines_between(first, next, all);
            const bool show = lines.show(start);
            if (show)
                end = start + 1;
            if (show && lines.lie_left()) {
                end = start--;
                if (xs != out && xs[-1] >= start)
                    start = *(xs -= 2);
            }
        }
        if (start < end) {
            *xs++ = start;
            *xs++ = end;
        }
    };
    for (int32_t i = 1; i < count; ++i) {
        const Edge& edge = edges[i];
        if (end < edge.left && !(winding & inside_mask)) {
            write(&edge);
            first = &edge;
            start = edge.left;
            end = edge.right;
        } else {
            end = std::max(end, edge.right);
        }
        winding += edge.winding;
    }
    write(edges + count);
    return xs;
}

int32_t left_of(const scan_edge& edge) {
    return static_cast<int32_t>(std::max<int64_t>(edge.x >> fraction_bits, edge.low));
}
int32_t right_of(const scan_edge& edge) {
    return static_cast<int32_t>(std::min<int64_t>((edge.x + edge.width) >> fraction_bits, edge.high));
}

// Goes through the rows in order, with a list of the edges that cross the current one.
class row_sweep {
public:
    row_sweep(rip_context* context, scan_workspace& workspace, region_builder& builder, int32_t first, int32_t end)
        : ctx(context), work(workspace), out(builder), first_row(first), end_row(end), row(first) {}

    // The result is false when memory is short, or the page has spent its budget.
    bool run(fill_rule rule, bool keep_thin) {
        constexpr uint64_t per_row = 40, per_crossing = 8, per_move = 5;
        while (row < end_row) {
            const int32_t sorted = active_count;
            if (!activate_new_edges() ||
                failed(rip_spend(ctx, per_row + static_cast<uint64_t>(active_count) * per_crossing)))
                return false;
            const auto [rows_left, upright, first_column, last_column] = place_edges();
            const active_edge* active = work.active;
            if (!upright && active_count == 2 && active[0].winding && active[1].winding) {
                if (!follow_two_edges(undisturbed_rows(rows_left), keep_thin))
                    return false;
                continue;
            }
            if (!out.reserve(1, static_cast<uint32_t>(active_count) * 2 + 2))
                return false;
            int32_t* end = out.next_xs();
            const int32_t inside_mask = rule == fill_rule::evenodd ? 1 : -1;
            const int64_t columns = int64_t{last_column} - first_column + 1;
            if (active_count > few_edges && columns < active_count) {
                if (!reserve(ctx, work.merged, work.merged_capacity, static_cast<size_t>(columns)))
                    return false;
                const int32_t merged = merge_by_column(active, active_count, work.edges, first_column,
                                                       static_cast<int32_t>(columns), work.merged);
                end = write_spans(work.merged, merged, work.edges, inside_mask, keep_thin, end);
            } else if (active_count) {
                const int64_t moves = sort_active(work.active, active_count, sorted);
                if (failed(rip_spend(ctx, static_cast<uint64_t>(moves) * per_move)))
                    return false;
                end = write_spans(active, active_count, work.edges, inside_mask, keep_thin, end);
            }
            out.add_row(row, end);
            pass_rows(upright ? undisturbed_rows(rows_left) : 1);
        }
        return true;
    }

private:
    struct outlook {
        int32_t rows_left; // until the first active edge ends, or the rows do
        bool upright;      // no active edge moves from row to row
        // The active edges begin in these columns.
        int32_t first_column = INT32_MAX, last_column = INT32_MIN;
    };

    scan_edge& edge_at(int32_t i) const { return work.edges[work.active[i].edge]; }

    bool activate_new_edges() {
        for (int32_t i = work.buckets[row - first_row]; i >= 0; i = work.edges[i].next) {
            if (!reserve(ctx, work.active, work.active_capacity, static_cast<size_t>(active_count) + 1))
                return false;
            work.active[active_count++] = {0, 0, i, work.edges[i].winding};
        }
        return true;
    }

    outlook place_edges() const {
        outlook ahead{end_row - row, true};
        for (int32_t i = 0; i < active_count; ++i) {
            const scan_edge& edge = edge_at(i);
            work.active[i].left = left_of(edge);
            work.active[i].right = right_of(edge);
            ahead.rows_left = std::min(ahead.rows_left, edge.rows);
            ahead.upright &= edge.dx == 0;
            ahead.first_column = std::min(ahead.first_column, work.active[i].left);
            ahead.last_column = std::max(ahead.last_column, work.active[i].left);
        }
        return ahead;
    }

    // Counts the rows from the current one up to the next in which an edge begins.
    int32_t undisturbed_rows(int32_t most) const {
        int32_t n = 1;
        while (n < most && work.buckets[row + n - first_row] < 0)
            ++n;
        return n;
    }

    // Most shapes, most of the time, are one span between two lines.
    bool follow_two_edges(int32_t rows, bool keep_thin) {
        if (!out.reserve(static_cast<uint32_t>(rows), static_cast<uint32_t>(rows) * 2))
            return false;
        scan_edge a = edge_at(0), b = edge_at(1);
        for (int32_t k = 0; k < rows; ++k) {
            int32_t* xs = out.next_xs();
            xs[0] = std::min(left_of(a), left_of(b));
            xs[1] = std::max({right_of(a), right_of(b), xs[0] + keep_thin});
            out.add_row(row + k, xs[0] < xs[1] ? xs + 2 : xs);
            a.x += a.dx;
            b.x += b.dx;
        }
        pass_rows(rows);
        return true;
    }

    void pass_rows(int32_t rows) {
        int32_t kept = 0;
        for (int32_t i = 0; i < active_count; ++i) {
            scan_edge& edge = edge_at(i);
            edge.x += rows * edge.dx;
            edge.rows -= rows;
            if (edge.rows > 0)
                work.active[kept++] = work.active[i];
        }
        active_count = kept;
        row += rows;
    }

    rip_context* ctx;
    scan_workspace& work;
    region_builder& out;
    const int32_t first_row, end_row;
    int32_t row;
    int32_t active_count = 0;
};

} // namespace

void scan_converter::finish_part() {
    region* const part = failed ? nullptr : convert_edges();
    region* const all = part && finished_parts ? region_union(ctx, finished_parts, part, region_result::owned) : part;
    if (part != all)
        ps_unref(ctx, part);
    ps_unref(ctx, finished_parts);
    finished_parts = all;
    failed |= !all;
    clear_edges();
}

region* scan_converter::finish() {
    if (finished_parts)
        finish_part();
    if (failed)
        return nullptr;
    return finished_parts ? std::exchange(finished_parts, nullptr) : convert_edges();
}

region* scan_converter::convert_edges() {
    add_slivers();
    if (failed)
        return nullptr;
    if (!edge_count)
        return region_empty(ctx);
    // Clips leave no mark that would be counted.
    constexpr uint64_t per_edge = 60;
    if (::rip::failed(rip_spend(ctx, edge_count * per_edge)))
        return nullptr;
    region_scratch* scratch = region_scratch_begin(ctx, 64, 256);
    if (!scratch)
        return nullptr;
    region_builder builder(ctx, *scratch);
    if (!row_sweep(ctx, work, builder, first_row, end_row).run(rule, pixels == pixel_rule::cover))
        return nullptr;
    return builder.finish(end_row, rule);
}

} // namespace rip

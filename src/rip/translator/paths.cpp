/*
 * Writes a path as text in short construction operators. Points come in device space from
 * path_walk or region_walk, which call begin, line, curve, close and end of the segment_writer.
 * Each point is mapped into the space in force and rounded to a grid of integers, and then the
 * shortest fitting operator is chosen. Lines wait in `held` so that a closed subpath of four
 * corners can become one `rea`; a curve, a full buffer or the end of the subpath writes them out.
 */
#include "rip/translator/paths.h"

#include "rip/graphics/path.h"
#include "rip/graphics/walk.h"
#include "rip/translator/canvas.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// In units of the last decimal. Offsets between such points are exact, so relative operators don't drift.
struct grid_point {
    int64_t x = 0, y = 0;

    bool operator==(const grid_point&) const = default;
    grid_point operator-(const grid_point& other) const { return {x - other.x, y - other.y}; }
};

// Holds the lines of a subpath back until it is known whether they make a rectangle, and the last one until it is known
// whether closing the subpath draws it.
class segment_writer {
public:
    segment_writer(const xlat_canvas& canvas, const rip_matrix& space, bool is_dashed, xlat_text& text)
        : out(text), origin{canvas.to_device.tx, canvas.to_device.ty}, dashed(is_dashed) {
        rip_matrix inverse;
        mtx_invert(inverse, space);
        // Leads from device space to the canvas and from there into `space`.
        mtx_concat(from_device, canvas.from_device, inverse);
        // A space that enlarges its numbers would enlarge the rounding as well, so it gets more
        // decimals. A stretch of 10 adds one, 250 adds two, and the limit of 1000 allows three at
        // most. With 2 digits `one` is 100.
        const float stretch =
            std::max({std::fabs(space.a), std::fabs(space.b), std::fabs(space.c), std::fabs(space.d)});
        digits = canvas.digits + static_cast<int>(std::log10(std::clamp(stretch, 1.0F, 1e3F)));
        one = std::llround(std::pow(10.0, digits));
    }

    void write(const rip_path* path) {
        // The region counts only if the path itself has no segments.
        if (path->empty() && path->region)
            region_walk(*path->region, *this);
        else
            path_walk(path, open_subpaths::stay_open, *this);
        // Puts in an empty rectangle so that the text is never without a path. The test looks at
        // the whole text, so it works only if the caller hands over an empty one.
        if (out.size() == 0)
            out << "0 0 0 0 rea\n";
    }

    bool begin(device_point point) {
        held[0] = start = snap(point);
        held_count = 1;
        has_moved = false;
        return true;
    }
    bool line(device_point, device_point to) {
        // A sixth point rules out a rectangle, so the held ones are written, and has_moved then
        // keeps this subpath from being tried as one.
        if (held_count == std::size(held))
            write_held();
        held[held_count++] = snap(to);
        return true;
    }
    bool curve(device_point, device_point first, device_point second, device_point to) {
        // Has to come first, since write_curve measures its offsets from `at`, which the last held
        // point sets.
        write_held();
        write_curve(snap(first), snap(second), snap(to));
        return true;
    }
    bool close(device_point, device_point) {
        // A last line back to the start is dropped, because closing draws it. Start, three corners
        // and the start again thus go from five points to four. While the first point is still
        // held it is the start itself, which must not be dropped, hence the higher count.
        if (held_count > (has_moved ? 0 : 2) && held[held_count - 1] == start)
            --held_count;
        if (!write_held_as_rectangle()) {
            write_held();
            out << "C\n";
        }
        return true;
    }
    bool end() {
        // An open subpath keeps its last line and never becomes a rectangle.
        write_held();
        return true;
    }

private:
    grid_point snap(device_point point) const {
        // Taking the origin off first makes the translation of the matrix unnecessary. The clamp
        // keeps far points within what can be rounded to an integer.
        const double x = double{point.x} - origin.x, y = double{point.y} - origin.y;
        const auto on_grid = [this](double value) {
            constexpr double farthest = 1e7;
            return std::llround(std::clamp(value, -farthest, farthest) * static_cast<double>(one));
        };
        return {on_grid(x * from_device.a + y * from_device.c), on_grid(x * from_device.b + y * from_device.d)};
    }
    bool is_whole(grid_point offset) const { return offset.x % one == 0 && offset.y % one == 0; }

    void put(std::initializer_list<int64_t> numbers, std::string_view name) {
        for (const int64_t number : numbers)
            out.scaled(number, digits) << ' ';
        out << name;
    }

    void write_line(grid_point to) {
        const grid_point d = to - at;
        // A line of no length is written too, as "0 v". With `one` at 100, an offset of (300,
        // -200) becomes "3 -2 rl", while (350, -200) is written with its absolute end point.
        if (d.x == 0)
            put({d.y}, "v\n");
        else if (d.y == 0)
            put({d.x}, "h\n");
        else if (is_whole(d))
            put({d.x, d.y}, "rl\n");
        else
            put({to.x, to.y}, "l\n");
    }

    void write_curve(grid_point first, grid_point second, grid_point to) {
        const grid_point d1 = first - at, d2 = second - at, d3 = to - at;
        // Two equal points save a pair of numbers. A curve that leaves along one axis and arrives
        // along the other needs only four: offsets (5, 0), (8, 3) and (8, 9) become "5 8 3 9 hv".
        // All offsets count from the start of the curve, not from the point before.
        if (first == at)
            put({second.x, second.y, to.x, to.y}, "x\n");
        else if (second == to)
            put({first.x, first.y, to.x, to.y}, "y\n");
        else if (d1.y == 0 && d2.x == d3.x)
            put({d1.x, d2.x, d2.y, d3.y}, "hv\n");
        else if (d1.x == 0 && d2.y == d3.y)
            put({d1.y, d2.x, d2.y, d3.x}, "vh\n");
        else if (is_whole(d3))
            put({d1.x, d1.y, d2.x, d2.y, d3.x, d3.y}, "rc\n");
        else
            put({first.x, first.y, second.x, second.y, to.x, to.y}, "c\n");
        at = to;
    }

    void write_held() {
        // The count is reset before the loop, so the buffer is free afterwards. The first point of
        // a subpath becomes the move, and later ones become lines.
        for (const grid_point point : std::span(held, std::exchange(held_count, 0))) {
            if (std::exchange(has_moved, true))
                write_line(point);
            else
                put({point.x, point.y}, "m\n");
            at = point;
        }
    }

    // `rea` goes from the first corner along the x axis.
    bool write_held_as_rectangle() {
        if (held_count != 4 || has_moved)
            return false;
        const auto& [a, b, c, d, unused] = held;
        // The corners (0, 0), (4, 0), (4, 3), (0, 3) become "0 0 4 3 rea". If the first side is
        // vertical, as in (0, 0), (0, 3), (4, 3), (4, 0), the outline is begun at the second
        // corner and gives "0 3 4 0 rea". That moves the start, where a dash pattern begins, so
        // dashed strokes keep their lines.
        if (a.y == b.y && b.x == c.x && c.y == d.y && d.x == a.x)
            put({a.x, a.y, c.x, c.y}, "rea\n");
        else if (!dashed && a.x == b.x && b.y == c.y && c.x == d.x && d.y == a.y)
            put({b.x, b.y, d.x, d.y}, "rea\n");
        else
            return false;
        held_count = 0;
        return true;
    }

    xlat_text& out;
    const device_point origin;
    const bool dashed;
    rip_matrix from_device; // Its translation is not used.
    int digits;
    int64_t one;

    grid_point start, at;
    // Room for four corners and a line that returns to the first.
    grid_point held[5];
    size_t held_count = 0;
    bool has_moved = false; // The subpath's first point has been written.
};

} // namespace

void xlat_put_path(xlat_canvas& canvas, const rip_path* path, const rip_matrix& space, path_use use, xlat_text& out,
                   xlat_uses& uses) {
    // If the glyphs can't be written as such, the path goes on as outlines.
    if (path->glyph_count > 0 && mtx_is_identity(space) && xlat_put_glyph_path(canvas, path, out, uses))
        return;
    ps_owner<rip_path*> near;
    // `near` stays empty if the path needs no cutting, and the original is written then. Otherwise
    // it owns the cut path until the writer is done. A failure is noted in the text instead of
    // being returned.
    out.fail(path_cut_if_far(canvas.ctx, path, canvas.to_device,
                             use == path_use::fill ? open_subpaths::close : open_subpaths::stay_open, near));
    segment_writer(canvas, space, use == path_use::dashed_stroke, out).write(near ? near.get() : path);
}

} // namespace rip

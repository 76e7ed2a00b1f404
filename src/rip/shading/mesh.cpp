// Shadings made of triangles and patches.
//
// A strip of rows at a time, the mesh is read through and everything that meets the strip is painted into it, in order.
// So a mesh of any size needs no memory but its data. A triangle paints every pixel that it touches: neighbours leave
// no gaps, also where they follow a common curve in different steps.
#include "rip/colour/sampleconverter.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagedevice.h"
#include "rip/kernel/vm.h"
#include "rip/shading/rows.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace rip {
namespace {

// Arrays of this size stand in each vertex and on the stack of draw. prepare refuses meshes and
// output spaces with more values by a limitcheck before any vertex is read, so the loops over `v`
// don't check again.
constexpr int max_values = 32; // of a vertex

// An edge that lies on the border of two pixels may be off by this much of a pixel, as points of curves are rounded.
constexpr float rounding = 1.0F / 64;

// Finds the pixels along one axis that something from `low` to `high` touches: from `first` to before `end`.
struct touched {
    // `end` is at least one past `first`, so even a point or a level line takes a pixel. From 2.0
    // to 3.0 gives floor(2.016) = 2 and ceil(2.984) = 3: pixel 2 alone. From 2.99 to 4.5 gives
    // pixels 3 and 4. The limits of 1e8 keep the casts within 32 bits.
    int32_t first, end;

    touched(float low, float high)
        : first(static_cast<int32_t>(std::floor(std::max(low, -1e8F) + rounding))),
          end(std::max(first + 1, static_cast<int32_t>(std::ceil(std::min(high, 1e8F) - rounding)))) {}
};

// Position and colour change their meaning on the way: a reader fills them with values as decoded,
// then place turns x and y into pixels and settle turns `v` into what is interpolated. Each may
// happen only once to a vertex.
struct vertex {
    float x, y;
    std::array<float, max_values> v; // components, or the function's parameter
};

// The data, one value after the other.
class mesh_reader {
public:
    // Keeps a reference to the data, so the shading must outlive the reader. If there are plain
    // numbers, they are used and the bytes, bit widths and decode pairs play no part.
    mesh_reader(const shading_record& s) : d(*s.data), in_numbers(!s.data->numbers.empty()) {}

    bool at_end() const { return in_numbers ? at >= d.numbers.size() : at >= d.bytes.size() * 8; }
    // A flag cut short isn't reported here. It clears `sound`, which the next call of point or
    // colour returns.
    int flag() { return static_cast<int>(in_numbers ? number() : take(d.bits_per_flag)); }
    // Returns false when the data ends within the vertex.
    bool point(vertex& p) {
        p.x = coordinate(0);
        p.y = coordinate(1);
        return sound;
    }
    // The decode pairs 0 and 1 belong to x and y, so component i takes pair i + 2.
    bool colour(vertex& p) {
        for (int i = 0; i < d.values; ++i)
            p.v[static_cast<size_t>(i)] =
                in_numbers ? number()
                           : decoded(take(d.bits_per_component), d.bits_per_component, static_cast<size_t>(i) + 2);
        return sound;
    }
    // Skips the padding up to the next whole byte: bit 13 becomes 16, and 16 stays 16. Without it,
    // at_end would take leftover bits for another record. Plain numbers have no padding.
    void next_record() { at = in_numbers ? at : (at + 7) & ~size_t{7}; }

private:
    // `sound` never becomes true again, so after the first value beyond the end all later ones are
    // 0 and nothing more is indexed.
    float number() {
        sound &= at < d.numbers.size();
        return sound ? d.numbers[at++] : 0;
    }
    // Takes up to 32 bits, highest first. When fewer are left, none is consumed and `sound` is
    // cleared.
    uint32_t take(int bits) {
        uint64_t value = 0;
        if (at + static_cast<size_t>(bits) > d.bytes.size() * 8) {
            sound = false;
            return 0;
        }
        for (int left = bits; left > 0;) {
            // Each turn takes what is left of the current byte or of the value, whichever is less.
            // For 12 bits from bit 4 of the bytes AB CD, the first turn takes 4 bits (B), the
            // second 8 (CD), which makes BCD.
            const int in_byte = 8 - static_cast<int>(at & 7), n = std::min(in_byte, left);
            value = value << n | (d.bytes[at >> 3] >> (in_byte - n) & ((1U << n) - 1));
            at += static_cast<size_t>(n);
            left -= n;
        }
        return static_cast<uint32_t>(value);
    }
    float decoded(uint32_t value, int bits, size_t pair) const {
        // The highest value of a width lands on the upper end of its range: with 8 bits, 51 / 255
        // = 0.2 of the way. For 32 bits the divisor is 2^32, so the highest value stays a tiny bit
        // below it.
        const double top = bits == 32 ? 4294967296.0 : static_cast<double>((uint64_t{1} << bits) - 1);
        return static_cast<float>(d.decode[pair].offset + d.decode[pair].scale * (value / top));
    }
    float coordinate(size_t axis) {
        return in_numbers ? number() : decoded(take(d.bits_per_coordinate), d.bits_per_coordinate, axis);
    }

    const shading_data& d;
    bool in_numbers, sound = true;
    size_t at = 0; // value or bit
};

// Keeps one strip of finished rows. prepare settles the visible part and the height of strips,
// fill_row hands out rows and draws the next strip when one lies beyond the current. Rows must be
// asked for from top to bottom of the numbering, as a row before strip_start would index before
// the buffers.
class mesh_rows final : public shading_rows {
public:
    using shading_rows::shading_rows;

private:
    rip_status prepare() override {
        by_function = !shading.functions.empty();
        if (shading.data->values > max_values || maker.comps > max_values)
            return rip_status::limitcheck;
        // This pass runs before the ramp, the lookup and the parameter's range are set. That does
        // no harm, as it uses only positions, but it must come after the check of the limits,
        // since it reads vertices.
        leave_out_empty_margins();
        if (visible.x0 >= visible.x1 || visible.y0 >= visible.y1)
            return rip_status::handled;
        // With functions, the parameter alone is interpolated and becomes a colour for each pixel.
        // Otherwise all components of the colour are interpolated.
        values = by_function ? 1 : maker.comps;
        if (by_function) {
            const float_range parameters = shading_inputs(shading)[0];
            low = parameters.lo;
            high = parameters.hi;
            RETURN_IF_FAILED(shading_ramp(ctx, maker, low, high, 4096, ramp));
        } else if (shading.colour.flags & cspace_indexed) {
            if (const rip_status status = indexed_lookup_read(ctx, shading.colour, lookup); status != rip_status::ok)
                return status;
        }
        const size_t row = static_cast<size_t>(visible.x1 - visible.x0) * maker.size() + mask_bytes();
        // A strip takes about 8 MB, but at least one row. With 2000 pixels of 4 bytes, a row and
        // its mask take 8000 + 251 bytes, which gives 1016 rows.
        strip_rows = static_cast<int32_t>(std::clamp<size_t>((size_t{8} << 20) / std::max<size_t>(row, 1), 1, 4096));
        return rip_status::ok;
    }

    // Drawings are made of many meshes that each cover a small part of the page. But to read a large one once more
    // takes longer than to leave its margins empty.
    void leave_out_empty_margins() {
        const int64_t pixels = int64_t{visible.x1 - visible.x0} * (visible.y1 - visible.y0);
        if (std::ssize(shading.data->bytes) + std::ssize(shading.data->numbers) > pixels)
            return;
        // The box starts inside out, so that the first minimum and maximum replace its bounds.
        device_box marks{1e9F, -1e9F, 1e9F, -1e9F};
        measured = &marks;
        const rip_status status = draw_mesh();
        // `marks` is local, and while `measured` is set nothing is painted. So it must be reset
        // before any strip is drawn.
        measured = nullptr;
        if (!failed(status)) // The strips tell of it again.
            visible = shading_reach(visible, marks);
    }

    // Whole bytes for a row of bits: 17 pixels take 3, and 16 take 3 as well. Whoever steps
    // through `masks` must use this same size.
    size_t mask_bytes() const { return static_cast<size_t>(visible.x1 - visible.x0) / 8 + 1; }

    // Errors in the data come to light here, when the strip that holds the row is drawn.
    rip_status fill_row(int32_t y, uint8_t* to, uint8_t* mask) override {
        if (y >= strip_end)
            RETURN_IF_FAILED(draw_strip(y));
        const auto row = static_cast<size_t>(y - strip_start), width = static_cast<size_t>(visible.x1 - visible.x0);
        std::memcpy(to, samples.data() + row * width * maker.size(), width * maker.size());
        std::memcpy(mask, masks.data() + row * mask_bytes(), mask_bytes());
        return rip_status::ok;
    }

    rip_status draw_strip(int32_t y) {
        strip_start = y;
        strip_end = std::min(visible.y1, y + strip_rows);
        const auto rows = static_cast<size_t>(strip_end - strip_start);
        // The samples are not cleared and may still hold colours of the strip before. Only the
        // masks, which start at zero, tell which pixels are painted.
        samples.resize(rows * static_cast<size_t>(visible.x1 - visible.x0) * maker.size());
        masks.assign(rows * mask_bytes(), 0);
        return draw_mesh();
    }

    // Each pass makes a new reader and so starts at the beginning of the data, be it for measuring
    // or for a strip.
    rip_status draw_mesh() {
        mesh_reader reader(shading);
        switch (shading.type) {
        case 4:
            return draw_free(reader);
        case 5:
            return draw_lattice(reader);
        default:
            return draw_patches(reader);
        }
    }

    // ----- reading

    bool place(vertex& p) const {   // in pixels
        constexpr float far = 1e8F; // Beyond it pixels can't be counted.
        // NaN has to be refused here, because clamping would let it through.
        if (!mtx_transform(shading.matrix, p.x, p.y, p.x, p.y) || std::isnan(p.x) || std::isnan(p.y))
            return false;
        p.x = std::clamp(p.x, -far, far);
        p.y = std::clamp(p.y, -far, far);
        return true;
    }

    void settle(vertex& p) const { // its colour
        if (by_function) {
            // Turns the parameter into its share of the ramp: with a range from 2 to 6, 3 becomes
            // 0.25. An empty range gives 0 instead of a division by zero.
            p.v[0] = high > low ? (p.v[0] - low) / (high - low) : 0;
        } else if (!lookup.empty()) {
            const auto n = static_cast<size_t>(maker.comps);
            const auto last = static_cast<float>(lookup.size() / n - 1);
            // Indexes are looked up at the vertices, so that colours of the base space are blended
            // and not indexes. With 768 entries of 3 components, the last index is 255, and 300
            // becomes 255. Negative values and NaN become 0. The index is computed first, as the
            // loop overwrites v[0].
            const auto index = static_cast<size_t>(p.v[0] > 0 ? std::min(std::round(p.v[0]), last) : 0);
            for (size_t i = 0; i < n; ++i)
                p.v[i] = lookup[index * n + i];
        }
    }

    rip_status read(mesh_reader& reader, vertex& p) const {
        if (!reader.point(p) || !reader.colour(p) || !place(p))
            return rip_status::ioerror;
        // Here each vertex is a record of its own. In patches, only the whole patch is one.
        reader.next_record();
        settle(p);
        return rip_status::ok;
    }

    // `known` counts the corners of the triangle being started. Until it has three, flags are read
    // but ignored. Afterwards each vertex either starts a new triangle (flag 0) or adds one to an
    // edge of the last.
    rip_status draw_free(mesh_reader& reader) {
        std::array<vertex, 3> corners{};
        auto& [a, b, c] = corners;
        size_t known = 0;
        while (!reader.at_end()) {
            const int flag = reader.flag();
            vertex p{};
            RETURN_IF_FAILED(read(reader, p));
            if (known < 3 || flag == 0) {
                if (known == 3)
                    known = 0;
                corners[known] = p;
                if (++known < 3)
                    continue;
            } else {
                // With flag 1 the new triangle is b, c, p; with flag 2, a stays and it is a, c, p.
                // The order of these assignments matters, since each takes a value before the next
                // overwrites it.
                if (flag == 1)
                    a = b;
                b = c;
                c = p;
            }
            draw(a, b, c);
        }
        // One or two corners left over mean that the data ended within a triangle. The complete
        // ones before it are already painted by then.
        return known == 3 || known == 0 ? rip_status::ok : rip_status::ioerror;
    }

    // `above` holds the row before and is turned into the current one in place, so that one row of
    // vertices is enough for any number of rows.
    rip_status draw_lattice(mesh_reader& reader) {
        const auto n = static_cast<size_t>(shading.data->vertices_per_row);
        std::vector<vertex> above;
        while (!reader.at_end()) {
            vertex left{};
            for (size_t k = 0; k < n; ++k) {
                // Data may end within a later row, whose triangles so far remain. But without one
                // full row there is no lattice, which is an error.
                if (reader.at_end())
                    return above.size() < n ? rip_status::ioerror : rip_status::ok;
                vertex p{};
                RETURN_IF_FAILED(read(reader, p));
                if (above.size() < n) {
                    above.push_back(p);
                    continue;
                }
                if (k > 0) {
                    // The cell has the corners above[k - 1], above[k], left and p, and is split
                    // along the diagonal from left to above[k]. above[k - 1] is replaced only now,
                    // as this cell was the last to need the old one.
                    draw(above[k - 1], left, above[k]);
                    draw(left, above[k], p);
                    above[k - 1] = left;
                }
                left = p;
                if (k == n - 1)
                    above[k] = p;
            }
        }
        return rip_status::ok;
    }

    rip_status draw_patches(mesh_reader& reader) {
        const bool tensor = shading.type == 7;
        const size_t count = tensor ? 16 : 12;
        std::array<vertex, 16> p{}; // in the data's order: around the edge, then inside
        std::array<vertex, 4> c{};
        while (!reader.at_end()) {
            const int flag = reader.flag();
            size_t points = 0, colours = 0;
            if (flag) {
                // The patch continues from an edge of the last one. Flag 1 takes points 3 to 6 and
                // colours 1 and 2; flag 3 takes points 9, 10, 11 and 0 and colours 3 and 0, hence
                // the remainders. Copies are made first because source and target may overlap.
                const auto from = static_cast<size_t>(flag) * 3;
                const std::array<vertex, 4> edge{p[from], p[from + 1], p[from + 2], p[(from + 3) % 12]};
                std::copy(edge.begin(), edge.end(), p.begin());
                const std::array<vertex, 2> ends{c[static_cast<size_t>(flag)], c[static_cast<size_t>(flag + 1) % 4]};
                std::copy(ends.begin(), ends.end(), c.begin());
                points = 4;
                colours = 2;
            }
            // Points and colours taken over from the last patch are already placed and settled, so
            // only the new ones go through place and settle.
            for (; points < count; ++points)
                if (!reader.point(p[points]) || !place(p[points]))
                    return rip_status::ioerror;
            for (; colours < 4; ++colours) {
                if (!reader.colour(c[colours]))
                    return rip_status::ioerror;
                settle(c[colours]);
            }
            reader.next_record();
            draw_patch(p, c, tensor);
        }
        return rip_status::ok;
    }

    // ----- patches

    using grid = std::array<std::array<device_point, 4>, 4>; // [u][v]

    // The twelve points of the edge run from g[0][0] along v to g[0][3], on to g[3][3], then
    // g[3][0] and back. So the colours c[0] to c[3] belong to these four corners in this order.
    static grid grid_of(const std::array<vertex, 16>& p, bool tensor) {
        const auto at = [&p](size_t i) { return device_point{p[i].x, p[i].y}; };
        grid g{{{at(0), at(1), at(2), at(3)},
                {at(11), {}, {}, at(4)},
                {at(10), {}, {}, at(5)},
                {at(9), at(8), at(7), at(6)}}};
        if (tensor) {
            // The inner points go around too, so the last two are g[2][2] and then g[2][1].
            g[1][1] = at(12);
            g[1][2] = at(13);
            g[2][2] = at(14);
            g[2][1] = at(15);
            return g;
        }
        // The inner points that make the surface follow its edges alone. near: the corner that is closest.
        const auto inner = [&g](size_t u, size_t v) {
            const size_t nu = u == 1 ? 0 : 3, nv = v == 1 ? 0 : 3, fu = 3 - nu, fv = 3 - nv;
            const auto mix = [&](float device_point::*m) {
                // The weights add up to 9, so the inner points move along with the patch. With
                // edge points evenly spaced at 0, 1, 2 and 3 along an axis, g[1][1] gets (6 - 6 +
                // 12 - 3) / 9 = 1 there, as expected of a flat grid.
                return (-4 * g[nu][nv].*m + 6 * (g[nu][v].*m + g[u][nv].*m) - 2 * (g[nu][fv].*m + g[fu][nv].*m) +
                        3 * (g[fu][v].*m + g[u][fv].*m) - g[fu][fv].*m) /
                       9;
            };
            return device_point{mix(&device_point::x), mix(&device_point::y)};
        };
        for (size_t u : {1U, 2U})
            for (size_t v : {1U, 2U})
                g[u][v] = inner(u, v);
        return g;
    }

    // Steps after which the curves lie within a quarter of a pixel of their chords.
    static int steps_for(const grid& g, bool along_v) {
        float bend = 0;
        for (size_t i = 0; i < 4; ++i)
            for (size_t k = 0; k < 2; ++k) {
                const auto at = [&](size_t j) { return along_v ? g[i][j] : g[j][i]; };
                const device_point a = at(k), b = at(k + 1), c = at(k + 2);
                bend = std::max(bend, std::hypot(a.x - 2 * b.x + c.x, a.y - 2 * b.y + c.y));
            }
        // `bend` is the largest second difference of the control points. A chord over 1/n of a
        // curve is off by at most 0.75 * bend / n², which is a quarter for n² = 3 * bend: a bend
        // of 12 needs 6 steps. Beyond a bend of about 3333 the limit of 100 steps allows larger
        // errors.
        return std::clamp(static_cast<int>(std::ceil(std::sqrt(bend * 3))), 1, 100);
    }

    // The weights of a cubic Bézier curve. For t from 0 to 1 none is negative and their sum is 1,
    // so the curve stays within the box of its points.
    static void weights(float t, std::array<float, 4>& w) {
        const float s = 1 - t;
        w = {s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t};
    }

    void draw_patch(const std::array<vertex, 16>& p, const std::array<vertex, 4>& c, bool tensor) {
        const grid g = grid_of(p, tensor);
        // The box of all 16 control points holds the surface, so a patch outside the strip is
        // dropped before it is divided. When measuring, this box is what counts, though the
        // surface may be smaller.
        float x0 = g[0][0].x, x1 = x0, y0 = g[0][0].y, y1 = y0;
        for (const auto& row : g)
            for (const device_point& q : row) {
                x0 = std::min(x0, q.x);
                x1 = std::max(x1, q.x);
                y0 = std::min(y0, q.y);
                y1 = std::max(y1, q.y);
            }
        if (misses(x0, x1, y0, y1))
            return;
        int nu = steps_for(g, false), nv = steps_for(g, true);
        // Triangles can't follow colours that are twisted between the corners.
        float twist = 0;
        for (int i = 0; i < values; ++i) {
            const auto k = static_cast<size_t>(i);
            // This sum is 0 when the colours lie on a plane over the patch, and then colour asks
            // for no steps of its own.
            twist = std::max(twist, std::fabs(c[0].v[k] + c[2].v[k] - c[1].v[k] - c[3].v[k]));
        }
        // A twist of 0.64 with a smoothness of 0.02 gives the root of 16, 4 steps. More than one
        // step for two pixels of the longer side would be wasted, which the second value prevents.
        // The lower bound of the smoothness avoids dividing by zero.
        const int for_colour =
            std::min(static_cast<int>(std::ceil(std::sqrt(twist / 2 / std::max(ctx->gs->smoothness, 0.004F)))),
                     static_cast<int>(std::max(x1 - x0, y1 - y0) / 2) + 1);
        nu = std::max(nu, for_colour);
        nv = std::max(nv, for_colour);

        // u runs from the edge c0-c1 to c3-c2, v along it. Later points lie on top where the patch folds.
        const auto vertex_at = [&](int iu, int iv) {
            const float u = static_cast<float>(iu) / static_cast<float>(nu),
                        v = static_cast<float>(iv) / static_cast<float>(nv);
            std::array<float, 4> wu, wv;
            weights(u, wu);
            weights(v, wv);
            vertex q{};
            for (size_t i = 0; i < 4; ++i)
                for (size_t j = 0; j < 4; ++j) {
                    q.x += wu[i] * wv[j] * g[i][j].x;
                    q.y += wu[i] * wv[j] * g[i][j].y;
                }
            for (int i = 0; i < values; ++i) {
                const auto k = static_cast<size_t>(i);
                q.v[k] = (1 - u) * ((1 - v) * c[0].v[k] + v * c[1].v[k]) + u * ((1 - v) * c[3].v[k] + v * c[2].v[k]);
            }
            return q;
        };
        // Holds the points of the step of v before, and is overwritten from left to right as in
        // draw_lattice. Neighbouring cells thus share the very same vertices.
        std::vector<vertex> below(static_cast<size_t>(nu) + 1);
        for (int iu = 0; iu <= nu; ++iu)
            below[static_cast<size_t>(iu)] = vertex_at(iu, 0);
        for (int iv = 1; iv <= nv; ++iv) {
            vertex left = vertex_at(0, iv);
            for (int iu = 1; iu <= nu; ++iu) {
                const vertex right = vertex_at(iu, iv);
                const auto k = static_cast<size_t>(iu);
                draw(below[k - 1], below[k], left);
                draw(below[k], left, right);
                below[k - 1] = left;
                left = right;
            }
            below[static_cast<size_t>(nu)] = left;
        }
    }

    // ----- triangles

    bool misses(float x0, float x1, float y0, float y1) const {
        // While measuring, everything counts as a miss. So draw and draw_patch return before they
        // touch the buffers, the ramp or the strip, which aren't set up yet.
        if (measured) {
            *measured = {std::min(measured->x0, x0), std::max(measured->x1, x1), std::min(measured->y0, y0),
                         std::max(measured->y1, y1)};
            return true;
        }
        return x1 < static_cast<float>(visible.x0) || x0 > static_cast<float>(visible.x1) ||
               y1 < static_cast<float>(strip_start) || y0 > static_cast<float>(strip_end);
    }

    // Goes through the rows, finds the run of pixels that the triangle touches in each, and takes
    // the colours from a plane through the three corners. What was painted there before is
    // replaced.
    void draw(const vertex& a, const vertex& b, const vertex& c) {
        const float top = std::max({a.y, b.y, c.y}), bottom = std::min({a.y, b.y, c.y});
        if (misses(std::min({a.x, b.x, c.x}), std::max({a.x, b.x, c.x}), bottom, top))
            return;
        const touched rows(bottom, top);
        const int32_t y0 = std::max(strip_start, rows.first), y1 = std::min(strip_end, rows.end);
        // Twice the area, with a sign that depends on the direction of the corners. It cancels out
        // in the slopes below, so both directions work.
        const double area = static_cast<double>(b.x - a.x) * (c.y - a.y) - static_cast<double>(c.x - a.x) * (b.y - a.y);
        const auto n = static_cast<size_t>(values);
        std::array<float, max_values> by_x, by_y, low_v, high_v, in_row;
        for (size_t i = 0; i < n; ++i) {
            const double db = b.v[i] - a.v[i], dc = c.v[i] - a.v[i];
            // The change of a value per pixel in x, and below in y. For corners (0,0), (10,0) and
            // (0,10) with values 0, 1 and 0 the area is 100, by_x 0.1 and by_y 0. A triangle
            // without area still paints, all in the colour of `a`.
            by_x[i] = area == 0 ? 0 : static_cast<float>((db * (c.y - a.y) - dc * (b.y - a.y)) / area);
            by_y[i] = area == 0 ? 0 : static_cast<float>((dc * (b.x - a.x) - db * (c.x - a.x)) / area);
            // Pixels that are merely touched can have their centres outside the triangle, where
            // the plane goes beyond the corners' values. These bounds hold them back.
            low_v[i] = std::min({a.v[i], b.v[i], c.v[i]});
            high_v[i] = std::max({a.v[i], b.v[i], c.v[i]});
        }
        const size_t size = maker.size(), width = static_cast<size_t>(visible.x1 - visible.x0);
        for (int32_t y = y0; y < y1; ++y) {
            // A triangle is convex, so its part within a row is a single run, whose ends lie on
            // the edges. Cutting the three edges to the row is enough to find it.
            float x0 = 1e9F, x1 = -1e9F; // of the part between y and y + 1
            const auto low_y = static_cast<float>(y), high_y = low_y + 1;
            const auto edge = [&](const vertex& p, const vertex& q) {
                const float from = std::max(low_y, std::min(p.y, q.y)), to = std::min(high_y, std::max(p.y, q.y));
                if (from > to)
                    return;
                const auto reach = [&](float x) {
                    x0 = std::min(x0, x);
                    x1 = std::max(x1, x);
                };
                // A level edge has no slope to divide by, so both of its ends count.
                if (p.y == q.y) {
                    reach(p.x);
                    reach(q.x);
                    return;
                }
                const float slope = (q.x - p.x) / (q.y - p.y);
                reach(p.x + (from - p.y) * slope);
                reach(p.x + (to - p.y) * slope);
            };
            edge(a, b);
            edge(b, c);
            edge(c, a);
            // No edge met this row, and the bounds are still as they started.
            if (x0 > x1)
                continue;
            const touched columns(x0, x1);
            const int32_t from = std::max(visible.x0, columns.first), to = std::min(visible.x1, columns.end);
            if (from >= to)
                continue;
            const auto row = static_cast<size_t>(y - strip_start);
            paint_run(masks.data() + row * mask_bytes(), from - visible.x0, to - visible.x0);
            uint8_t* out = samples.data() + (row * width + static_cast<size_t>(from - visible.x0)) * size;
            for (size_t i = 0; i < n; ++i)
                in_row[i] = a.v[i] + (low_y + 0.5F - a.y) * by_y[i];
            // Summing up steps would make a pixel's colour depend on where the clip begins.
            const auto value_at = [&](int32_t x, size_t i) {
                const float px = static_cast<float>(x) + 0.5F - a.x;
                return std::clamp(in_row[i] + px * by_x[i], low_v[i], high_v[i]);
            };
            if (by_function) {
                // A member, so that its memory is used again from row to row. The values lie
                // between 0 and 1, because settle scaled the parameter, and the whole run is then
                // copied from the ramp at once.
                steps.clear();
                for (int32_t x = from; x < to; ++x)
                    steps.push_back(colour_ramp::step_at(value_at(x, 0), ramp->last_step()));
                ramp->copy(steps.data(), to - from, out);
                continue;
            }
            std::array<float, max_values> shown;
            for (int32_t x = from; x < to; ++x, out += size) {
                for (size_t i = 0; i < n; ++i)
                    shown[i] = value_at(x, i);
                maker.put(shown.data(), out);
            }
        }
    }

    device_box* measured = nullptr; // Unless it is null, the mesh isn't drawn, but this box grows to hold it.
    bool by_function = false;
    int values = 0;
    // The range of the parameter. The pass that measures still uses these first values, and high
    // above low is all that it needs.
    float low = 0, high = 1;
    std::shared_ptr<colour_ramp> ramp;
    std::vector<int32_t> steps;
    std::vector<float> lookup; // An Indexed space has the components of its base here.

    // The first row asked for is never below this strip_end, so it always causes a strip to be
    // drawn.
    int32_t strip_rows = 1, strip_start = 0, strip_end = INT32_MIN;
    std::vector<uint8_t> samples, masks;
};

} // namespace

// The pattern must have its shading, as it is dereferenced here. The rows object is handed over to
// shading_start, which owns it from then on.
rip_status paint_mesh(rip_context* ctx, pattern_record* pattern, const pixel_box& visible, dev_node* node, int bits) {
    return shading_start(ctx, std::make_unique<mesh_rows>(ctx, *pattern->shading, visible, node, bits, false));
}

} // namespace rip

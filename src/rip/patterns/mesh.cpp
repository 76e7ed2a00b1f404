// Shadings made of triangles and patches.
//
// A strip of rows at a time, the mesh is read through and everything that meets the strip is painted into it, in order.
// So a mesh of any size needs no memory but its data. A triangle paints every pixel that it touches: neighbours leave
// no gaps, also where they follow a common curve in different steps.
//
// Where much lies on top of each other, most of that would be painted in vain. So once a strip has been painted several
// times over, it is begun again from the last shape to the first, and each pixel keeps its first colour.
#include "platform/vectorclones.h"
#include "rip/colour/sampleconverter.h"
#include "rip/graphics/bitrows.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/rows.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>
#include <optional>
#include <span>
#include <utility>

namespace rip {
namespace {

constexpr int max_values = 32; // of a vertex

// An edge that lies on the border of two pixels may be off by this much of a pixel, as points of curves are rounded.
constexpr float rounding = 1.0F / 64;

// Finds the pixels along one axis that something from `low` to `high` touches: from `first` to before `end`.
struct touched {
    int32_t first, end;

    touched(float low, float high)
        : first(static_cast<int32_t>(std::floor(std::max(low, -1e8F) + rounding))),
          end(std::max(first + 1, static_cast<int32_t>(std::ceil(std::min(high, 1e8F) - rounding)))) {}
};

struct vertex {
    float x, y;
    std::array<float, max_values> v; // components, or the function's parameter
};

// The data, one value after the other.
class mesh_reader {
public:
    mesh_reader(const shading_record& s) : d(*s.data), in_numbers(!s.data->numbers.empty()) {}

    bool at_end() const { return in_numbers ? at >= d.numbers.size() : at >= d.bytes.size() * 8; }
    int flag() { return static_cast<int>(in_numbers ? number() : take(d.bits_per_flag)); }
    // Returns false when the data ends within the vertex.
    template<class Point> bool point(Point& p) {
        p.x = coordinate(0);
        p.y = coordinate(1);
        return sound;
    }
    bool colour(vertex& p) {
        for (int i = 0; i < d.values; ++i)
            p.v[static_cast<size_t>(i)] =
                in_numbers ? number()
                           : decoded(take(d.bits_per_component), d.bits_per_component, static_cast<size_t>(i) + 2);
        return sound;
    }
    void next_record() { at = in_numbers ? at : (at + 7) & ~size_t{7}; }
    size_t offset() const { return at; }
    void go_to(size_t offset) { at = offset; }

private:
    float number() {
        sound &= at < d.numbers.size();
        return sound ? d.numbers[at++] : 0;
    }
    uint32_t take(int bits) {
        uint64_t value = 0;
        if (at + static_cast<size_t>(bits) > d.bytes.size() * 8) {
            sound = false;
            return 0;
        }
        if (at / 8 + sizeof value <= d.bytes.size()) {
            std::memcpy(&value, &d.bytes[at / 8], sizeof value);
            value = __builtin_bswap64(value) << at % 8 >> (64 - bits);
            at += static_cast<size_t>(bits);
            return static_cast<uint32_t>(value);
        }
        for (int left = bits; left > 0;) { // the last bytes
            const int in_byte = 8 - static_cast<int>(at & 7), n = std::min(in_byte, left);
            value = value << n | (d.bytes[at >> 3] >> (in_byte - n) & ((1U << n) - 1));
            at += static_cast<size_t>(n);
            left -= n;
        }
        return static_cast<uint32_t>(value);
    }
    float decoded(uint32_t value, int bits, size_t pair) const {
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

// A triangle has three corners. A patch has points of its own, and only the colours of its corners count.
struct mesh_shape {
    std::array<vertex, 4> corners{};
    std::array<device_point, 16> points{}; // in the data's order: around the edge, then inside
};

// A place in the mesh, and what the shapes behind it need of those before.
struct mesh_position {
    explicit mesh_position(const shading_record& s) : reader(s) {}

    mesh_reader reader;
    mesh_shape shape; // the last one that was read
    size_t known = 0; // corners of the first triangle
    // A reader that begins here comes to the last shape first. It is empty if that shape needs the one before.
    std::optional<size_t> start;

    // of a lattice
    std::vector<vertex> above;
    vertex left{}, right{};
    size_t column = 0, row_start = 0;
    bool has_second = false; // Of a cell's two triangles the second comes next.
};

// One component of a triangle's colours in a row of pixels, as a function of x.
struct component_line {
    float in_row, by_x, low, high;

    // `offset` is how far the pixel's middle lies from the corner that in_row belongs to.
    float at(float offset) const { return std::clamp(unlimited(offset), low, high); }
    float unlimited(float offset) const { return in_row + offset * by_x; }
};

// The colours of a triangle. They change evenly from its first corner on.
struct triangle_colours {
    float x, y; // that corner
    std::array<float, max_values> corner, by_y;
    std::array<component_line, max_values> lines; // in the current row

    triangle_colours(const vertex& a, const vertex& b, const vertex& c, size_t components) : x(a.x), y(a.y) {
        const double area = static_cast<double>(b.x - a.x) * (c.y - a.y) - static_cast<double>(c.x - a.x) * (b.y - a.y);
        for (size_t i = 0; i < components; ++i) {
            const double db = b.v[i] - a.v[i], dc = c.v[i] - a.v[i];
            corner[i] = a.v[i];
            lines[i].by_x = area == 0 ? 0 : static_cast<float>((db * (c.y - a.y) - dc * (b.y - a.y)) / area);
            by_y[i] = area == 0 ? 0 : static_cast<float>((dc * (b.x - a.x) - db * (c.x - a.x)) / area);
            lines[i].low = std::min({a.v[i], b.v[i], c.v[i]});
            lines[i].high = std::max({a.v[i], b.v[i], c.v[i]});
        }
    }
    void begin_row(int32_t row, size_t components) {
        for (size_t i = 0; i < components; ++i)
            lines[i].in_row = corner[i] + (static_cast<float>(row) + 0.5F - y) * by_y[i];
    }
    // Summing up steps would make a pixel's colour depend on where the clip begins.
    float offset_of(int32_t column) const { return static_cast<float>(column) + 0.5F - x; }
    float at(int32_t column, size_t component) const { return lines[component].at(offset_of(column)); }
};

// Returns the columns that the triangle touches between `row` and `row + 1`.
touched columns_in_row(const vertex& a, const vertex& b, const vertex& c, int32_t row) {
    float x0 = 1e9F, x1 = -1e9F;
    const auto reach = [&](float x) {
        x0 = std::min(x0, x);
        x1 = std::max(x1, x);
    };
    const auto low_y = static_cast<float>(row), high_y = low_y + 1;
    const auto edge = [&](const vertex& p, const vertex& q) {
        const float from = std::max(low_y, std::min(p.y, q.y)), to = std::min(high_y, std::max(p.y, q.y));
        if (from > to)
            return;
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
    return {x0, x1};
}

constexpr int32_t long_run = 64; // pixels

// Writes the samples of a run of pixels, with three components between 0 and 1. It does for many pixels at once what
// sample_maker does for each. The limits are those of the samples: the compiler has vector instructions for them.
template<class Sample>
[[gnu::always_inline]] inline void fill_run(const component_line* lines, int32_t x, float corner, int32_t count,
                                            uint8_t* out) {
    constexpr auto top = static_cast<float>(std::numeric_limits<Sample>::max());
    const auto sample = [](float share) { return static_cast<int32_t>(share * top + 0.5F); };
    Sample planes[3][long_run], pixels[3 * long_run];
    for (; count > 0; count -= long_run, x += long_run, out += sizeof pixels) {
        for (int c = 0; c < 3; ++c) {
            const component_line line = lines[c];
            const int32_t least = sample(std::clamp(line.low, 0.0F, 1.0F)),
                          most = sample(std::clamp(line.high, 0.0F, 1.0F));
            for (int32_t i = 0; i < long_run; ++i)
                planes[c][i] = static_cast<Sample>(
                    std::max(least, std::min(most, sample(line.unlimited(static_cast<float>(x + i) + 0.5F - corner)))));
        }
        for (int32_t i = 0; i < long_run; ++i)
            for (int c = 0; c < 3; ++c)
                pixels[3 * i + c] = planes[c][i];
        std::memcpy(out, pixels, static_cast<size_t>(std::min(count, long_run)) * 3 * sizeof(Sample));
    }
}
VEXA_VECTOR_CLONES void fill_run_of_bytes(const component_line* lines, int32_t x, float corner, int32_t count,
                                          uint8_t* out) {
    fill_run<uint8_t>(lines, x, corner, count, out);
}
VEXA_VECTOR_CLONES void fill_run_of_words(const component_line* lines, int32_t x, float corner, int32_t count,
                                          uint8_t* out) {
    fill_run<uint16_t>(lines, x, corner, count, out);
}

class mesh_rows final : public shading_rows {
public:
    using shading_rows::shading_rows;

private:
    rip_status prepare() override {
        by_function = !shading.functions.empty();
        if (shading.data->values > max_values || maker.comps > max_values)
            return rip_status::limitcheck;
        leave_out_empty_margins();
        if (visible.x0 >= visible.x1 || visible.y0 >= visible.y1)
            return rip_status::handled;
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
        const page_params* page = ctx->gs->page_device;
        if (page && page->band_granule > 1 && samples_need_conversion(ctx, shading.colour)) {
            side = page->band_granule;
            align_to_cells(side);
        }
        const size_t row = static_cast<size_t>(visible.x1 - visible.x0) * maker.size() + mask_bytes();
        strip_rows = static_cast<int32_t>(std::clamp<size_t>((size_t{8} << 20) / std::max<size_t>(row, 1), 1, 4096));
        strip_rows = (strip_rows + side - 1) / side * side;
        return rip_status::ok;
    }

    // Drawings are made of many meshes that each cover a small part of the page. A page is drawn in many bands, so the
    // mesh's bounds stay with the shading.
    void leave_out_empty_margins() {
        if (!shading.data->bounds) {
            constexpr size_t least_in_run = 16, many_runs = 1024; // The runs of large meshes are longer.
            constexpr device_box nothing{1e9F, -1e9F, 1e9F, -1e9F};
            device_box marks = nothing;
            std::vector<mesh_run> runs;
            mesh_position at(shading);
            for (bool found = true;;) {
                if (failed(next(at, found))) // The strips tell of it again.
                    return;
                if (!found)
                    break;
                const device_box box = bounds_of(at.shape);
                marks = joined(marks, box);
                if (runs.empty() || (at.start && runs.back().shapes >= least_in_run + runs.size() / many_runs))
                    runs.push_back({at.start.value_or(0), 0, nothing});
                ++runs.back().shapes;
                runs.back().bounds = joined(runs.back().bounds, box);
            }
            shading.data->bounds = marks;
            shading.data->runs = std::move(runs);
        }
        visible = shading_reach(visible, *shading.data->bounds);
    }

    static device_box joined(const device_box& a, const device_box& b) {
        return {std::min(a.x0, b.x0), std::max(a.x1, b.x1), std::min(a.y0, b.y0), std::max(a.y1, b.y1)};
    }

    size_t mask_bytes() const { return static_cast<size_t>(visible.x1 - visible.x0) / 8 + 1; }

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
        const auto rows = static_cast<size_t>(strip_end - strip_start), width = static_cast<size_t>(columns());
        samples.resize(rows * width * maker.size());
        masks.assign(rows * mask_bytes(), 0);
        constexpr size_t most_layers = 8;
        work = 0;
        bool too_many = false;
        const rip_status status = each_near_shape([&](const mesh_shape& shape) {
            draw(shape);
            too_many = work > most_layers * rows * width;
            return !too_many && !ctx->work.is_spent();
        });
        const rip_status drawn = too_many ? draw_backwards() : status;
        if (ctx->work.is_spent())
            return rip_status::timeout;
        if (side > 1 && maker.bytes == 2)
            even_out_cells<uint16_t>();
        else if (side > 1)
            even_out_cells<uint8_t>();
        return drawn;
    }

    // An output pixel of an anti-aliased page is the average of a square cell. Where the colours of a cell hardly
    // differ, they become their average already here: the conversions to come take long for each new colour.
    template<class Sample> void even_out_cells() {
        constexpr int most_difference = sizeof(Sample) == 2 ? 4 * 257 : 4;
        const auto n = static_cast<size_t>(maker.comps), cell = static_cast<size_t>(side);
        const auto width = static_cast<size_t>(columns()), rows = static_cast<size_t>(strip_end - strip_start);
        auto* const all = reinterpret_cast<Sample*>(samples.data());
        std::array<Sample, max_values> average;
        const auto is_even = [&](size_t row, size_t x) {
            const auto first = static_cast<int32_t>(x), end = static_cast<int32_t>(x + cell);
            for (size_t i = 0; i < cell; ++i)
                if (find_free(static_cast<int32_t>(row + i), first, end) < end)
                    return false;
            for (size_t c = 0; c < n; ++c) {
                int least = std::numeric_limits<Sample>::max(), most = 0;
                size_t sum = 0;
                for (size_t i = 0; i < cell; ++i)
                    for (size_t k = 0; k < cell; ++k) {
                        const int value = all[((row + i) * width + x + k) * n + c];
                        least = std::min(least, value);
                        most = std::max(most, value);
                        sum += static_cast<size_t>(value);
                    }
                if (most - least > most_difference)
                    return false;
                average[c] = static_cast<Sample>((sum + cell * cell / 2) / (cell * cell));
            }
            return true;
        };
        for (size_t row = 0; row + cell <= rows; row += cell)
            for (size_t x = 0; x + cell <= width; x += cell)
                if (is_even(row, x)) {
                    Sample* const top = all + (row * width + x) * n;
                    for (size_t k = 0; k < cell; ++k)
                        std::copy_n(average.data(), n, top + k * n);
                    for (size_t i = 1; i < cell; ++i)
                        std::copy_n(top, cell * n, top + i * width * n);
                }
    }

    rip_status draw_backwards() {
        const auto rows = static_cast<size_t>(strip_end - strip_start);
        masks.assign(rows * mask_bytes(), 0);
        free_in_row.assign(rows, columns());
        free_pixels = static_cast<int64_t>(rows) * columns();
        backwards = true;
        const rip_status status = shading.type == 5 ? draw_lattice_backwards() : draw_parts_backwards();
        backwards = false;
        return status;
    }

    rip_status draw_parts_backwards() {
        constexpr size_t in_part = 1024;
        if (parts.empty()) {
            mesh_position at(shading);
            bool found = true;
            for (size_t n = 0; found && !failed(mesh_status); ++n) {
                if (n % in_part == 0)
                    parts.push_back(at);
                mesh_status = next(at, found);
            }
        }
        std::vector<mesh_shape> shapes;
        for (size_t part = parts.size(); part > 0 && free_pixels > 0 && !ctx->work.is_spent(); --part) {
            mesh_position at = parts[part - 1];
            shapes.clear();
            for (bool found = true; shapes.size() < in_part && !failed(next(at, found)) && found;)
                shapes.push_back(at.shape);
            for (size_t i = shapes.size(); i > 0 && free_pixels > 0; --i)
                draw(shapes[i - 1]);
        }
        return mesh_status;
    }

    // The vertices of a lattice take equal room, so each row can be read by itself.
    rip_status draw_lattice_backwards() {
        if (cells == 0)
            mesh_status = each_shape([this, triangles = 0](const mesh_shape&) mutable {
                cells += ++triangles % 2;
                return true;
            });
        const auto in_row = static_cast<size_t>(shading.data->vertices_per_row);
        mesh_reader reader(shading);
        vertex first{};
        RETURN_IF_FAILED(read(reader, first));
        const auto read_row = [&, size = reader.offset()](size_t row, std::span<vertex> to) {
            reader.go_to(row * in_row * size);
            for (vertex& p : to)
                RETURN_IF_FAILED(read(reader, p));
            return rip_status::ok;
        };

        size_t row = (cells + in_row - 2) / (in_row - 1); // The last one may be cut off.
        std::vector<vertex> above(in_row), below(cells - (row - 1) * (in_row - 1) + 1);
        RETURN_IF_FAILED(read_row(row, below));
        for (; row > 0 && free_pixels > 0 && !ctx->work.is_spent(); --row) {
            RETURN_IF_FAILED(read_row(row - 1, above));
            for (size_t i = below.size() - 1; i > 0 && free_pixels > 0; --i) {
                draw(below[i - 1], above[i], below[i]);
                draw(above[i - 1], below[i - 1], above[i]);
            }
            below.resize(in_row);
            std::swap(above, below);
        }
        return mesh_status;
    }

    // ----- reading

    template<class Point> bool place(Point& p) const { // in pixels
        constexpr float far = 1e8F;                    // Beyond it pixels can't be counted.
        if (!mtx_transform(shading.matrix, p.x, p.y, p.x, p.y) || std::isnan(p.x) || std::isnan(p.y))
            return false;
        p.x = std::clamp(p.x, -far, far);
        p.y = std::clamp(p.y, -far, far);
        return true;
    }

    void settle(vertex& p) const { // its colour
        if (by_function) {
            p.v[0] = high > low ? (p.v[0] - low) / (high - low) : 0;
        } else if (!lookup.empty()) {
            const auto n = static_cast<size_t>(maker.comps);
            const auto last = static_cast<float>(lookup.size() / n - 1);
            const auto index = static_cast<size_t>(p.v[0] > 0 ? std::min(std::round(p.v[0]), last) : 0);
            for (size_t i = 0; i < n; ++i)
                p.v[i] = lookup[index * n + i];
        }
    }

    rip_status read(mesh_reader& reader, vertex& p) const {
        if (!reader.point(p) || !reader.colour(p) || !place(p))
            return rip_status::ioerror;
        reader.next_record();
        settle(p);
        return rip_status::ok;
    }

    // Calls `use` for each shape until it returns false.
    template<class Use> rip_status each_shape(Use&& use) const {
        mesh_position at(shading);
        for (bool found = true;;) {
            RETURN_IF_FAILED(next(at, found));
            if (!found || !use(at.shape))
                return rip_status::ok;
        }
    }

    // Leaves out runs that lie beside the strip.
    template<class Use> rip_status each_near_shape(Use&& use) const {
        const std::vector<mesh_run>& runs = shading.data->runs;
        if (runs.empty())
            return each_shape(use);
        std::optional<mesh_position> at; // It is empty behind runs that were left out.
        for (const mesh_run& run : runs) {
            const device_box& box = run.bounds;
            if (misses(box.x0, box.x1, box.y0, box.y1)) {
                at.reset();
                continue;
            }
            if (!at)
                at.emplace(shading).reader.go_to(run.start);
            bool found = true;
            for (size_t i = 0; i < run.shapes; ++i) {
                RETURN_IF_FAILED(next(*at, found));
                if (!found || !use(at->shape))
                    return rip_status::ok;
            }
        }
        return rip_status::ok;
    }

    // Reads the next shape. `found` is false at the end.
    rip_status next(mesh_position& at, bool& found) const {
        switch (shading.type) {
        case 4:
            return next_free(at, found);
        case 5:
            return next_of_lattice(at, found);
        default:
            return next_patch(at, found);
        }
    }

    rip_status next_free(mesh_position& at, bool& found) const {
        auto& [a, b, c, unused] = at.shape.corners;
        found = false;
        while (!found && !at.reader.at_end()) {
            const size_t offset = at.reader.offset();
            const int flag = at.reader.flag();
            vertex p{};
            RETURN_IF_FAILED(read(at.reader, p));
            if (at.known < 3 || flag == 0) {
                at.known %= 3;
                if (at.known == 0)
                    at.start = offset;
                at.shape.corners[at.known] = p;
                found = ++at.known == 3;
            } else {
                if (flag == 1)
                    a = b;
                b = c;
                c = p;
                at.start.reset();
                found = true;
            }
        }
        return found || at.known == 3 || at.known == 0 ? rip_status::ok : rip_status::ioerror;
    }

    rip_status next_of_lattice(mesh_position& at, bool& found) const {
        const auto n = static_cast<size_t>(shading.data->vertices_per_row);
        auto& [a, b, c, unused] = at.shape.corners;
        at.start.reset();
        found = std::exchange(at.has_second, false);
        if (found) {
            a = at.left;
            b = at.above[at.column];
            c = at.right;
            at.above[at.column - 1] = at.left;
            at.left = at.right;
            if (++at.column == n) {
                at.above[n - 1] = at.right;
                at.column = 0;
            }
            return rip_status::ok;
        }
        while (!at.reader.at_end()) {
            const size_t offset = at.reader.offset();
            vertex p{};
            RETURN_IF_FAILED(read(at.reader, p));
            if (at.above.size() < n) {
                at.above.push_back(p);
            } else if (at.column == 0) {
                at.left = p;
                at.column = 1;
                at.start = std::exchange(at.row_start, offset);
            } else {
                a = at.above[at.column - 1];
                b = at.left;
                c = at.above[at.column];
                at.right = p;
                at.has_second = found = true;
                return rip_status::ok;
            }
        }
        return at.above.empty() || at.above.size() == n ? rip_status::ok : rip_status::ioerror;
    }

    rip_status next_patch(mesh_position& at, bool& found) const {
        mesh_reader& reader = at.reader;
        auto& p = at.shape.points;
        auto& c = at.shape.corners;
        found = !reader.at_end();
        if (!found)
            return rip_status::ok;
        const size_t offset = reader.offset();
        const int flag = reader.flag();
        at.start.reset();
        if (flag == 0)
            at.start = offset;
        size_t points = 0, colours = 0;
        if (flag) {
            const auto from = static_cast<size_t>(flag) * 3;
            const std::array<device_point, 4> edge{p[from], p[from + 1], p[from + 2], p[(from + 3) % 12]};
            std::copy(edge.begin(), edge.end(), p.begin());
            const std::array<vertex, 2> ends{c[static_cast<size_t>(flag)], c[static_cast<size_t>(flag + 1) % 4]};
            std::copy(ends.begin(), ends.end(), c.begin());
            points = 4;
            colours = 2;
        }
        for (const size_t count = shading.type == 7 ? 16 : 12; points < count; ++points)
            if (!reader.point(p[points]) || !place(p[points]))
                return rip_status::ioerror;
        for (; colours < 4; ++colours) {
            if (!reader.colour(c[colours]))
                return rip_status::ioerror;
            settle(c[colours]);
        }
        reader.next_record();
        return rip_status::ok;
    }

    // ----- shapes

    bool has_patches() const { return shading.type >= 6; }

    device_box bounds_of(const mesh_shape& shape) const {
        if (has_patches())
            return bounds_of(grid_of(shape));
        const auto& [a, b, c, unused] = shape.corners;
        return {std::min({a.x, b.x, c.x}), std::max({a.x, b.x, c.x}), std::min({a.y, b.y, c.y}),
                std::max({a.y, b.y, c.y})};
    }

    // draw_strip finds the budget spent.
    void draw(const mesh_shape& shape) {
        constexpr uint64_t per_shape = 1000;
        static_cast<void>(rip_spend(ctx, per_shape));
        if (has_patches())
            draw_patch(grid_of(shape), shape.corners);
        else
            draw(shape.corners[0], shape.corners[1], shape.corners[2]);
    }

    // ----- patches

    using grid = std::array<std::array<device_point, 4>, 4>; // [u][v]

    grid grid_of(const mesh_shape& shape) const {
        const auto at = [&shape](size_t i) { return shape.points[i]; };
        grid g{{{at(0), at(1), at(2), at(3)},
                {at(11), {}, {}, at(4)},
                {at(10), {}, {}, at(5)},
                {at(9), at(8), at(7), at(6)}}};
        if (shading.type == 7) {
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
        return std::clamp(static_cast<int>(std::ceil(std::sqrt(bend * 3))), 1, 100);
    }

    static void weights(float t, std::array<float, 4>& w) {
        const float s = 1 - t;
        w = {s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t};
    }

    static device_box bounds_of(const grid& g) {
        device_box box{g[0][0].x, g[0][0].x, g[0][0].y, g[0][0].y};
        for (const auto& row : g)
            for (const device_point& q : row)
                box = {std::min(box.x0, q.x), std::max(box.x1, q.x), std::min(box.y0, q.y), std::max(box.y1, q.y)};
        return box;
    }

    // The control points of a curve's part from a to b are mixed of the whole curve's in these shares.
    static std::array<std::array<float, 4>, 4> shares_of_part(double a, double b) {
        const auto shares = [](double r, double s, double t) -> std::array<float, 4> {
            return {static_cast<float>((1 - r) * (1 - s) * (1 - t)),
                    static_cast<float>(r * (1 - s) * (1 - t) + s * (1 - r) * (1 - t) + t * (1 - r) * (1 - s)),
                    static_cast<float>(r * s * (1 - t) + r * t * (1 - s) + s * t * (1 - r)),
                    static_cast<float>(r * s * t)};
        };
        return {shares(a, a, a), shares(a, a, b), shares(a, b, b), shares(b, b, b)};
    }
    // Returns the part of the patch from a to b, along one of its sides.
    static grid part_of(const grid& g, bool along_v, double a, double b) {
        const auto shares = shares_of_part(a, b);
        grid part{};
        for (size_t i = 0; i < 4; ++i)
            for (size_t k = 0; k < 4; ++k) {
                device_point& to = along_v ? part[i][k] : part[k][i];
                for (size_t j = 0; j < 4; ++j) {
                    const device_point& from = along_v ? g[i][j] : g[j][i];
                    to.x += shares[k][j] * from.x;
                    to.y += shares[k][j] * from.y;
                }
            }
        return part;
    }

    // A patch is drawn in blocks of this many steps a side. Those that can't be seen are left out.
    static constexpr int block = 8;

    void find_visible_blocks(const grid& g, const device_box& box, int nu, int nv) {
        const int across = (nu + block - 1) / block, down = (nv + block - 1) / block;
        shown.assign(static_cast<size_t>(across * down), 1);
        if (across * down == 1)
            return;
        const float margin = 1 + 1e-5F * std::max({std::fabs(box.x0), std::fabs(box.x1), std::fabs(box.y0),
                                                   std::fabs(box.y1)}); // for rounding
        const auto is_hidden = [&](const grid& part) {
            const device_box b = bounds_of(part);
            return misses(b.x0 - margin, b.x1 + margin, b.y0 - margin, b.y1 + margin);
        };
        const auto end_of = [](int i, int steps) {
            return std::min(1.0, static_cast<double>((i + 1) * block) / steps);
        };
        for (int bu = 0; bu < across; ++bu) {
            const grid strip = part_of(g, false, static_cast<double>(bu * block) / nu, end_of(bu, nu));
            const bool hides_all = is_hidden(strip);
            for (int bv = 0; bv < down; ++bv)
                shown[static_cast<size_t>(bv * across + bu)] =
                    !hides_all &&
                    !is_hidden(part_of(strip, true, static_cast<double>(bv * block) / nv, end_of(bv, nv)));
        }
    }

    void draw_patch(const grid& g, const std::array<vertex, 4>& c) {
        const device_box box = bounds_of(g);
        if (misses(box.x0, box.x1, box.y0, box.y1))
            return;
        int nu = steps_for(g, false), nv = steps_for(g, true);
        // Triangles can't follow colours that are twisted between the corners.
        float twist = 0;
        for (int i = 0; i < values; ++i) {
            const auto k = static_cast<size_t>(i);
            twist = std::max(twist, std::fabs(c[0].v[k] + c[2].v[k] - c[1].v[k] - c[3].v[k]));
        }
        const int for_colour =
            std::min(static_cast<int>(std::ceil(std::sqrt(twist / 2 / std::max(ctx->gs->smoothness, 0.004F)))),
                     static_cast<int>(std::max(box.x1 - box.x0, box.y1 - box.y0) / 2) + 1);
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
        find_visible_blocks(g, box, nu, nv);
        const int across = (nu + block - 1) / block, down = (nv + block - 1) / block;
        // Calls `use` for the numbers from `first` to before `end`, in the order of painting.
        const auto in_order = [this](int first, int end, auto&& use) {
            for (int i = first; i < end; ++i)
                use(backwards ? first + end - 1 - i : i);
        };
        near_row.resize(static_cast<size_t>(nu) + 1);
        far_row.resize(static_cast<size_t>(nu) + 1);
        in_order(0, down, [&](int bv) {
            const uint8_t* const is_shown = &shown[static_cast<size_t>(bv * across)];
            const auto each_column = [&](auto&& use) {
                in_order(0, across, [&](int bu) {
                    if (is_shown[bu])
                        use(bu * block, std::min(nu, (bu + 1) * block));
                });
            };
            const auto fill = [&](std::vector<vertex>& row, int iv) {
                each_column([&](int first, int end) {
                    constexpr uint64_t per_vertex = 1000; // with the triangles beside it, which may lie hidden
                    static_cast<void>(rip_spend(ctx, per_vertex * static_cast<uint64_t>(end - first + 1)));
                    for (int iu = first; iu <= end; ++iu)
                        row[static_cast<size_t>(iu)] = vertex_at(iu, iv);
                });
            };
            const int first = bv * block, end = std::min(nv, first + block);
            fill(near_row, backwards ? end : first);
            in_order(first, end, [&](int iv) {
                fill(far_row, backwards ? iv : iv + 1);
                const std::vector<vertex>&below = backwards ? far_row : near_row,
                      &above = backwards ? near_row : far_row;
                each_column([&](int from, int to) {
                    in_order(from, to, [&](int iu) {
                        const auto k = static_cast<size_t>(iu);
                        in_order(0, 2, [&](int half) {
                            if (half == 0)
                                draw(below[k], below[k + 1], above[k]);
                            else
                                draw(below[k + 1], above[k], above[k + 1]);
                        });
                    });
                });
                near_row.swap(far_row);
            });
        });
    }

    // ----- triangles

    // Tells whether nothing within these bounds could be seen.
    bool misses(float x0, float x1, float y0, float y1) const {
        if (x1 < static_cast<float>(visible.x0) || x0 > static_cast<float>(visible.x1) ||
            y1 < static_cast<float>(strip_start) || y0 > static_cast<float>(strip_end))
            return true;
        return backwards && is_covered(touched(x0, x1), touched(y0, y1));
    }

    bool is_covered(const touched& x, const touched& y) const {
        const int32_t from = std::max(visible.x0, x.first) - visible.x0, to = std::min(visible.x1, x.end) - visible.x0;
        const int32_t end = std::min(strip_end, y.end) - strip_start,
                      first = std::max(strip_start, y.first) - strip_start;
        int32_t row = first;
        while (row < end && (!free_in_row[static_cast<size_t>(row)] || find_free(row, from, to) >= to))
            ++row;
        constexpr uint64_t per_row = 50;
        static_cast<void>(rip_spend(ctx, per_row * static_cast<uint64_t>(std::max(row - first, 0))));
        return row >= end;
    }

    // Returns the first pixel of the row's part that has no colour yet, or the end of that part.
    int32_t find_free(int32_t row, int32_t from, int32_t to) const {
        const uint8_t* const mask = masks.data() + static_cast<size_t>(row) * mask_bytes();
        while (from < to) {
            uint64_t word;
            if (from % 8 == 0 && from + 64 <= to) {
                std::memcpy(&word, mask + from / 8, sizeof word);
                if (word == ~uint64_t{0}) {
                    from += 64;
                    continue;
                }
            }
            const int taken = mask[from / 8] << from % 8 & 0xFF; // the rest of the byte, from its highest bit
            if (taken != (0xFF << from % 8 & 0xFF))
                return std::min(to, from + std::countl_one(static_cast<uint8_t>(taken)));
            from += 8 - from % 8;
        }
        return to;
    }

    void draw(const vertex& a, const vertex& b, const vertex& c) {
        const float top = std::max({a.y, b.y, c.y}), bottom = std::min({a.y, b.y, c.y});
        if (misses(std::min({a.x, b.x, c.x}), std::max({a.x, b.x, c.x}), bottom, top))
            return;
        const touched rows(bottom, top);
        const int32_t y0 = std::max(strip_start, rows.first), y1 = std::min(strip_end, rows.end);
        constexpr uint64_t per_row = 200;
        static_cast<void>(rip_spend(ctx, per_row * static_cast<uint64_t>(std::max(y1 - y0, 0))));
        const auto components = static_cast<size_t>(values);
        triangle_colours colours(a, b, c, components);
        for (int32_t y = y0; y < y1; ++y) {
            const touched columns = columns_in_row(a, b, c, y);
            const int32_t from = std::max(visible.x0, columns.first), to = std::min(visible.x1, columns.end);
            if (from >= to)
                continue;
            colours.begin_row(y, components);
            if (backwards) {
                paint_free(y - strip_start, from, to,
                           [&](int32_t first, int32_t end) { paint(colours, y, first, end); });
            } else {
                paint(colours, y, from, to);
                work += static_cast<size_t>(to - from);
            }
        }
    }

    void paint(const triangle_colours& colours, int32_t y, int32_t first, int32_t end) {
        static_cast<void>(rip_spend(ctx, static_cast<uint64_t>(end - first) * 10 * platform::work_budget::per_pixel));
        const size_t size = maker.size(), width = static_cast<size_t>(visible.x1 - visible.x0);
        const auto row = static_cast<size_t>(y - strip_start);
        paint_run(masks.data() + row * mask_bytes(), first - visible.x0, end - visible.x0);
        uint8_t* out = samples.data() + (row * width + static_cast<size_t>(first - visible.x0)) * size;
        if (by_function) {
            steps.clear();
            for (int32_t x = first; x < end; ++x)
                steps.push_back(colour_ramp::step_at(colours.at(x, 0), ramp->last_step()));
            ramp->copy(steps.data(), end - first, out);
            return;
        }
        const auto is_gentle = [&](const component_line& line) {
            constexpr float steep = 1 << 14; // A sample beside the limits must still be an integer.
            return std::fabs(line.unlimited(colours.offset_of(first))) < steep &&
                   std::fabs(line.unlimited(colours.offset_of(end + long_run))) < steep;
        };
        if (maker.comps == 3 && maker.has_unit_ranges && end - first >= long_run &&
            std::all_of(colours.lines.begin(), colours.lines.begin() + 3, is_gentle)) {
            const auto fill = maker.bytes == 1 ? fill_run_of_bytes : fill_run_of_words;
            return fill(colours.lines.data(), first, colours.x, end - first, out);
        }
        std::array<float, max_values> colour;
        for (int32_t x = first; x < end; ++x, out += size) {
            for (size_t i = 0; i < static_cast<size_t>(values); ++i)
                colour[i] = colours.at(x, i);
            maker.put(colour.data(), out);
        }
    }

    // Calls `paint` for each run of pixels that have no colour yet.
    template<class Paint> void paint_free(int32_t row, int32_t from, int32_t to, Paint&& paint) {
        int32_t& free = free_in_row[static_cast<size_t>(row)];
        const uint8_t* const mask = masks.data() + static_cast<size_t>(row) * mask_bytes();
        const int32_t end = to - visible.x0;
        for (int32_t x = from - visible.x0; free && (x = find_free(row, x, end)) < end;) {
            int32_t next = x + 1;
            while (next < end && !(mask[next / 8] & 0x80 >> next % 8))
                ++next;
            paint(x + visible.x0, next + visible.x0);
            free -= next - x;
            free_pixels -= next - x;
            x = next;
        }
    }

    bool by_function = false;
    int values = 0;
    float low = 0, high = 1;
    std::shared_ptr<colour_ramp> ramp;
    std::vector<int32_t> steps;
    std::vector<float> lookup; // An Indexed space has the components of its base here.

    int32_t side = 1; // An output pixel covers this many pixels in both directions.
    int32_t strip_rows = 1, strip_start = 0, strip_end = INT32_MIN;
    std::vector<uint8_t> samples, masks;
    size_t work = 0; // This many pixels of the strip were painted, each as often as a shape covered it.

    std::vector<vertex> near_row, far_row; // of a patch
    std::vector<uint8_t> shown;            // It tells which blocks of a patch can be seen.

    bool backwards = false;
    std::vector<mesh_position> parts; // The mesh is read backwards in these, or as a lattice of this many cells.
    size_t cells = 0;
    rip_status mesh_status = rip_status::ok; // This is what reading all of it gave.
    std::vector<int32_t> free_in_row;
    int64_t free_pixels = 0;
};

} // namespace

rip_status paint_mesh(rip_context* ctx, pattern_record* pattern, const pixel_box& visible, dev_node* node, int bits) {
    return shading_start(ctx, std::make_unique<mesh_rows>(ctx, *pattern->shading, visible, node, bits, false));
}

} // namespace rip

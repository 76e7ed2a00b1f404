#include "rip/fonts/dots.h"

#include "rip/fonts/program.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

constexpr size_t most_corners = 1 << 14;

// A bitmap with a blank border of one dot around it.
class dot_grid {
public:
    dot_grid(std::span<const uint8_t> rows, int32_t columns, int32_t lines) : width(columns), height(lines) {
        dots.resize(static_cast<size_t>(width + 2) * static_cast<size_t>(height + 2));
        const size_t stride = (static_cast<size_t>(width) + 7) / 8;
        for (int32_t y = 0; y < height; ++y) {
            const std::span<const uint8_t> row = rows.subspan(static_cast<size_t>(y) * stride, stride);
            for (int32_t x = 0; x < width; ++x)
                at(x, y) = row[static_cast<size_t>(x) / 8] & 0x80 >> x % 8 ? ink : blank;
        }
    }

    // Calls `corner(x, y, starts)` for each corner. Every contour has an upper edge of an inked dot in it. Returns
    // false as soon as `corner` does, after a whole contour.
    template<class Corner> bool trace(const Corner& corner) {
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                if (at(x, y) == ink && at(x, y - 1) == blank && !trace_contour(x, y, corner))
                    return false;
        return true;
    }

private:
    enum dot : uint8_t { blank, ink, ink_with_traced_top };

    dot& at(int32_t x, int32_t y) {
        return dots[static_cast<size_t>(y + 1) * static_cast<size_t>(width + 2) + static_cast<size_t>(x + 1)];
    }

    // Walks along the edges between dots with the ink on its right, from a dot's top left corner until it is back
    // there.
    template<class Corner> bool trace_contour(int32_t start_x, int32_t start_y, const Corner& corner) {
        enum : int { east, south, west, north, directions };
        // For each direction: the step, and which of the four dots around a corner lies ahead on the right.
        constexpr int32_t step_x[] = {1, 0, -1, 0}, step_y[] = {0, 1, 0, -1};
        constexpr int32_t right_x[] = {0, -1, -1, 0}, right_y[] = {0, 0, -1, -1};
        int32_t x = start_x, y = start_y;
        int direction = east;
        bool goes_on = corner(x, y, true);
        while (true) {
            if (direction == east)
                at(x, y) = ink_with_traced_top;
            x += step_x[direction];
            y += step_y[direction];
            const int before = direction, left = (direction + directions - 1) % directions;
            if (at(x + right_x[direction], y + right_y[direction]) == blank)
                direction = (direction + 1) % directions;
            else if (at(x + right_x[left], y + right_y[left]) != blank)
                direction = left;
            if (x == start_x && y == start_y && direction == east)
                return goes_on;
            if (direction != before)
                goes_on = corner(x, y, false);
        }
    }

    const int32_t width, height;
    std::vector<dot> dots;
};

} // namespace

std::optional<dot_outline> dot_outline::trace(std::span<const uint8_t> rows, int32_t width, int32_t height,
                                              const rip_matrix& to_glyph) {
    dot_outline outline;
    const bool traced = dot_grid(rows, width, height).trace([&](int32_t x, int32_t y, bool starts) {
        outline.corners.push_back({mtx_point(to_glyph, {static_cast<float>(x), static_cast<float>(y)}), starts});
        return outline.corners.size() <= most_corners;
    });
    return traced ? std::optional(std::move(outline)) : std::nullopt;
}

struct dot_outline::extent {
    device_point low{INFINITY, INFINITY}, high{-INFINITY, -INFINITY};

    device_point size() const { return {high.x - low.x, high.y - low.y}; }
};

dot_outline::extent dot_outline::find_extent(const rip_matrix& matrix) const {
    extent result;
    for (const corner& c : corners) {
        const device_point p = mtx_point(matrix, c.at);
        result.low = {std::min(result.low.x, p.x), std::min(result.low.y, p.y)};
        result.high = {std::max(result.high.x, p.x), std::max(result.high.y, p.y)};
    }
    return result;
}

// True if a bitmap looks like the cell of a pattern, and not like a letter: it is a solid block, or has many parts and
// paint along each of its sides.
bool dot_outline::is_pattern_cell() const {
    constexpr int most_parts_of_letter = 7;
    constexpr float least_paint = 0.25F; // of a side
    const extent whole = find_extent(identity_matrix);
    const auto [low, high] = whole;
    const device_point size = whole.size();
    float left = 0, right = 0, bottom = 0, top = 0;
    int parts = 0;
    device_point first;
    for (size_t i = 0; i < corners.size(); ++i) {
        if (corners[i].starts) {
            first = corners[i].at;
            ++parts;
        }
        const device_point from = corners[i].at;
        const device_point to = i + 1 < corners.size() && !corners[i + 1].starts ? corners[i + 1].at : first;
        const float width = std::abs(to.x - from.x), height = std::abs(to.y - from.y);
        left += to.x == low.x && from.x == low.x ? height : 0;
        right += to.x == high.x && from.x == high.x ? height : 0;
        bottom += to.y == low.y && from.y == low.y ? width : 0;
        top += to.y == high.y && from.y == high.y ? width : 0;
    }
    const float paint = std::min(std::min(left, right) / size.y, std::min(bottom, top) / size.x);
    const bool is_bar = std::max(size.x, size.y) > 2 * std::min(size.x, size.y); // like an I or a dash
    return parts > most_parts_of_letter ? paint >= least_paint : parts == 1 && paint == 1 && !is_bar;
}

// Some drivers send the cells of a pattern as glyphs. Glyphs are placed by whole pixels, so cells that aren't as large
// as the longest step to the next one would leave gaps. Letters of the larger size don't mind the fraction of a pixel.
void dot_outline::cover_whole_pixels(outline_builder& out) const {
    constexpr float smallest_cell = 8, largest_letter = 64, tolerance = 1.0F / 64; // pixels
    const rip_matrix to_device = out.to_device();
    const extent covered = find_extent(to_device);
    const device_point low = covered.low, size = covered.size();
    const float least = std::min(size.x, size.y);
    if (!(least >= largest_letter || (least >= smallest_cell && is_pattern_cell())))
        return;
    struct side {
        float first, scale;
    };
    // Writers of bitmap fonts place each dot a little beside its pixel. A bitmap that fits the pixels is only moved.
    const auto whole_pixels = [](float from, float length) {
        const float pixels = std::ceil(length - tolerance), first = std::floor(from + tolerance);
        const bool covers = first + pixels >= from + length - tolerance;
        return side{covers ? first : std::round(from), pixels / length};
    };
    const side x = whole_pixels(low.x, size.x), y = whole_pixels(low.y, size.y);
    rip_matrix widened;
    mtx_concat(widened, to_device, {x.scale, 0, 0, y.scale, x.first - low.x * x.scale, y.first - low.y * y.scale});
    out.in_device_space();
    out.enter(widened);
}

void dot_outline::draw(outline_builder& out) const {
    if (out.for_pixels)
        cover_whole_pixels(out);
    for (const corner& c : corners)
        if (c.starts)
            out.move(c.at.x, c.at.y);
        else
            out.line(c.at.x, c.at.y);
    out.close();
}

} // namespace rip

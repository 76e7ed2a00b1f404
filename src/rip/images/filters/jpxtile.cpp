// The layout of a tile (ITU-T T.800 annex B), and the way from its code-blocks to its samples (annexes E to G).
#include "rip/images/filters/jpxtile.h"

#include "rip/images/filters/jpxreader.h"

#include <algorithm>
#include <cmath>

namespace rip {

// ----- layout

namespace {

constexpr int64_t most_precincts = 1 << 22;

// The area after it has been halved so many times.
jpx_rect halved(const jpx_rect& area, int times) {
    return {jpx_shift_up(area.x0, times), jpx_shift_up(area.y0, times), jpx_shift_up(area.x1, times),
            jpx_shift_up(area.y1, times)};
}

// What the area has of one cell of a grid. The cells' width and height are given as powers of two.
jpx_rect cell_within(const jpx_rect& area, int64_t column, int64_t row, int width_bits, int height_bits) {
    return {static_cast<int32_t>(std::max<int64_t>(column << width_bits, area.x0)),
            static_cast<int32_t>(std::max<int64_t>(row << height_bits, area.y0)),
            static_cast<int32_t>(std::min<int64_t>((column + 1) << width_bits, area.x1)),
            static_cast<int32_t>(std::min<int64_t>((row + 1) << height_bits, area.y1))};
}

// The columns and rows of such a grid that the area touches.
jpx_rect cells_over(const jpx_rect& area, int width_bits, int height_bits) {
    return {area.x0 >> width_bits, area.y0 >> height_bits, jpx_shift_up(area.x1, width_bits),
            jpx_shift_up(area.y1, height_bits)};
}

// Lays out the resolutions of one component of a tile.
struct component_layout {
    const jpx_settings& settings;
    const size_t index;
    const jpx_component& component;
    const jpx_rect& tile_area; // in pixels of the image
    const jpx_rect& area;      // in samples of the component
    const jpx_coding& coding = settings.coding[index];

    jpx_band band(int resolution, jpx_band_kind kind) const {
        const bool right = kind == jpx_hl || kind == jpx_hh, below = kind == jpx_lh || kind == jpx_hh;
        const int halvings = resolution == 0 ? coding.levels : coding.levels - resolution + 1;
        const int64_t x_offset = right ? int64_t{1} << (halvings - 1) : 0;
        const int64_t y_offset = below ? int64_t{1} << (halvings - 1) : 0;
        const jpx_quantisation& quantisation = settings.quantisation[index];
        const uint16_t step = quantisation.steps[resolution == 0 ? 0 : 3 * (resolution - 1) + kind];
        const int exponent = step >> 11, mantissa = step & 0x7ff;
        const int gain = coding.reversible ? right + below : 0;
        const jpx_rect lower = halved(area, halvings);
        return {.kind = kind,
                .area = {jpx_shift_up(area.x0 - x_offset, halvings), jpx_shift_up(area.y0 - y_offset, halvings),
                         jpx_shift_up(area.x1 - x_offset, halvings), jpx_shift_up(area.y1 - y_offset, halvings)},
                .bit_planes = exponent + quantisation.guard_bits - 1 + settings.region_shifts[index],
                .step = static_cast<float>(std::ldexp(1 + mantissa / 2048.0, component.precision + gain - exponent)),
                .left = right ? lower.width() : 0,
                .top = below ? lower.height() : 0};
    }

    // Adds the code-blocks of a band that lie in the precinct at this column and row.
    void add_blocks(jpx_precinct& precinct, const jpx_band& of, int column, int row, int width_bits,
                    int height_bits) const {
        const jpx_rect part = cell_within(of.area, column, row, width_bits, height_bits);
        if (part.empty())
            return;
        const int block_width = std::min(coding.block_width, width_bits);
        const int block_height = std::min(coding.block_height, height_bits);
        const jpx_rect cells = cells_over(part, block_width, block_height);
        jpx_precinct_band& added = precinct.bands.emplace_back();
        added.band = of;
        added.across = cells.width();
        added.first_layers = added.empty_planes = jpx_tag_tree(cells.width(), cells.height());
        added.blocks.reserve(static_cast<size_t>(cells.width()) * static_cast<size_t>(cells.height()));
        for (int y = cells.y0; y < cells.y1; ++y)
            for (int x = cells.x0; x < cells.x1; ++x)
                added.blocks.emplace_back().area = cell_within(part, x, y, block_width, block_height);
    }

    void add_precincts(int resolution, std::vector<jpx_precinct>& precincts) const {
        const int halvings = coding.levels - resolution;
        const jpx_rect level = halved(area, halvings);
        if (level.empty())
            return;
        const int width_bits = coding.precincts[resolution] & 15, height_bits = coding.precincts[resolution] >> 4;
        // The bands of detail are half as large as their resolution, and so are their parts of a precinct.
        const int smaller = resolution > 0 ? 1 : 0;
        if (width_bits < smaller || height_bits < smaller)
            throw jpx_trouble{"Bad precinct size"};
        const jpx_rect cells = cells_over(level, width_bits, height_bits);
        if (int64_t{cells.width()} * cells.height() + std::ssize(precincts) > most_precincts)
            throw jpx_trouble{"Too many precincts"};
        const std::vector<jpx_band> bands =
            resolution == 0 ? std::vector{band(0, jpx_ll)}
                            : std::vector{band(resolution, jpx_hl), band(resolution, jpx_lh), band(resolution, jpx_hh)};
        int number = 0;
        for (int row = cells.y0; row < cells.y1; ++row)
            for (int column = cells.x0; column < cells.x1; ++column) {
                jpx_precinct& precinct = precincts.emplace_back();
                precinct.component = static_cast<int>(index);
                precinct.resolution = resolution;
                precinct.number = number++;
                precinct.x =
                    std::max<int64_t>(tile_area.x0, (int64_t{column} << width_bits << halvings) * component.dx);
                precinct.y = std::max<int64_t>(tile_area.y0, (int64_t{row} << height_bits << halvings) * component.dy);
                for (const jpx_band& one : bands)
                    add_blocks(precinct, one, column, row, width_bits - smaller, height_bits - smaller);
            }
    }
};

} // namespace

jpx_tile_layout jpx_lay_out_tile(const jpx_tile& tile, const jpx_rect& area,
                                 std::span<const jpx_component> components) {
    jpx_tile_layout layout;
    for (size_t c = 0; c < components.size(); ++c) {
        const jpx_component& component = components[c];
        const jpx_rect own{jpx_divide_up(area.x0, component.dx), jpx_divide_up(area.y0, component.dy),
                           jpx_divide_up(area.x1, component.dx), jpx_divide_up(area.y1, component.dy)};
        layout.areas.push_back(own);
        if (!tile.seen)
            continue;
        const component_layout planner{tile.settings, c, component, area, own};
        for (int resolution = 0; resolution <= planner.coding.levels; ++resolution)
            planner.add_precincts(resolution, layout.precincts);
    }
    return layout;
}

// ----- samples
//
// The loops over samples go through plain pointers, so that the compiler can take several samples at a time.

namespace {

// One component of a tile, first as coefficients and then as samples. The reversible transform works on whole numbers
// and the irreversible one on fractions; the other vector is empty.
struct tile_plane {
    jpx_rect area;
    std::vector<int32_t> whole;
    std::vector<float> fractions;

    size_t stride() const { return static_cast<size_t>(area.width()); }
};

// The encoder has shifted the coefficients of the region of interest above all others.
void lower_region(std::vector<int32_t>& values, int shift) {
    if (shift == 0 || shift > 29)
        return;
    for (int32_t& value : values)
        if (std::abs(value) >= 2 << shift)
            value = value < 0 ? -(-value >> shift) : value >> shift;
}

// Dequantises the doubled coefficients of a code-block into their place.
void place_block(const int32_t* doubled, const jpx_rect& block, const jpx_band& band, tile_plane& plane) {
    const int width = block.width();
    for (int y = 0; y < block.height(); ++y, doubled += width) {
        const size_t at = static_cast<size_t>(band.top + block.y0 - band.area.y0 + y) * plane.stride() +
                          static_cast<size_t>(band.left + block.x0 - band.area.x0);
        if (plane.fractions.empty()) {
            int32_t* to = plane.whole.data() + at;
#pragma GCC ivdep
            for (int x = 0; x < width; ++x)
                to[x] = doubled[x] / 2;
        } else {
            float* to = plane.fractions.data() + at;
            const float half_step = band.step * 0.5f;
            for (int x = 0; x < width; ++x)
                to[x] = static_cast<float>(doubled[x]) * half_step;
        }
    }
}

void decode_blocks(const jpx_settings& settings, const jpx_tile_layout& layout, std::vector<tile_plane>& planes) {
    std::vector<int32_t> values;
    for (const jpx_precinct& precinct : layout.precincts) {
        const auto c = static_cast<size_t>(precinct.component);
        for (const jpx_precinct_band& part : precinct.bands)
            for (const jpx_block& block : part.blocks) {
                if (!block.included || block.bit_planes <= 0 || block.bit_planes > 30)
                    continue;
                jpx_decode_block(block, part.band.kind, settings.coding[c].style, values);
                lower_region(values, settings.region_shifts[c]);
                place_block(values.data(), block.area, part.band, planes[c]);
            }
    }
}

void undo_wavelets(tile_plane& plane, int levels) {
    for (int halvings = levels - 1; halvings >= 0; --halvings) {
        const jpx_rect level = halved(plane.area, halvings);
        if (level.empty())
            continue;
        if (plane.fractions.empty())
            jpx_synthesize(plane.whole.data(), plane.stride(), level);
        else
            jpx_synthesize(plane.fractions.data(), plane.stride(), level);
    }
}

// Turns luminance and two differences back into red, green and blue. Planes that differ in size or kind stay as they
// are.
void undo_colour_transform(tile_plane& red, tile_plane& green, tile_plane& blue) {
    if (const size_t count = red.whole.size(); green.whole.size() == count && blue.whole.size() == count) {
        int32_t *r = red.whole.data(), *g = green.whole.data(), *b = blue.whole.data();
#pragma GCC ivdep
        for (size_t i = 0; i < count; ++i) {
            const int32_t y = r[i], u = g[i], v = b[i], middle = y - ((u + v) >> 2);
            r[i] = v + middle;
            g[i] = middle;
            b[i] = u + middle;
        }
    }
    if (const size_t count = red.fractions.size(); green.fractions.size() == count && blue.fractions.size() == count) {
        float *r = red.fractions.data(), *g = green.fractions.data(), *b = blue.fractions.data();
#pragma GCC ivdep
        for (size_t i = 0; i < count; ++i) {
            const float y = r[i], u = g[i], v = b[i];
            r[i] = y + v * 1.402f;
            g[i] = y - u * 0.344136f - v * 0.714136f;
            b[i] = y + u * 1.772f;
        }
    }
}

// Rounds the samples, limits them to their range and moves that range up to begin at 0, even for signed components.
jpx_samples finish_samples(tile_plane plane, int precision) {
    const int32_t half = 1 << (precision - 1), most = half - 1;
    if (plane.fractions.empty()) {
        for (int32_t& value : plane.whole)
            value = std::clamp(value, -half, most) + half;
        return {plane.area, std::move(plane.whole)};
    }
    const size_t count = plane.fractions.size();
    plane.whole.resize(count);
    int32_t* to = plane.whole.data();
    const float* from = plane.fractions.data();
    // Beyond 24 bits, the nearest float would lie above the range.
    const auto low = static_cast<float>(-half), high = static_cast<float>(most - (most >> 23));
#pragma GCC ivdep
    for (size_t i = 0; i < count; ++i) {
        const float value = std::min(std::max(low, from[i]), high); // NaN becomes the lowest value.
        to[i] = static_cast<int32_t>(value + (value < 0 ? -0.5f : 0.5f)) + half;
    }
    return {plane.area, std::move(plane.whole)};
}

} // namespace

std::vector<jpx_samples> jpx_reconstruct_tile(const jpx_tile& tile, const jpx_tile_layout& layout,
                                              std::span<const jpx_component> components) {
    const jpx_settings& settings = tile.settings;
    std::vector<tile_plane> planes(components.size());
    for (size_t c = 0; c < planes.size(); ++c) {
        tile_plane& plane = planes[c];
        plane.area = layout.areas[c];
        const size_t size = plane.stride() * static_cast<size_t>(plane.area.height());
        if (tile.seen && !settings.coding[c].reversible)
            plane.fractions.resize(size);
        else
            plane.whole.resize(size);
    }
    if (tile.seen) {
        decode_blocks(settings, layout, planes);
        for (size_t c = 0; c < planes.size(); ++c)
            undo_wavelets(planes[c], settings.coding[c].levels);
        if (settings.mixes_colours && planes.size() >= 3)
            undo_colour_transform(planes[0], planes[1], planes[2]);
    }
    std::vector<jpx_samples> samples;
    for (size_t c = 0; c < planes.size(); ++c)
        samples.push_back(finish_samples(std::move(planes[c]), components[c].precision));
    return samples;
}

} // namespace rip

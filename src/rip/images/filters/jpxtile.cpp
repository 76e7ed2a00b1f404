// The layout of a tile (ITU-T T.800 annex B), and the way from its code-blocks to its samples (annexes E to G).
#include "rip/images/filters/jpxtile.h"

#include "rip/images/filters/jpxreader.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

// ----- layout

namespace {

constexpr int64_t most_precincts = 1 << 22, most_blocks = 1 << 23;

// The area after it has been halved this many times.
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
    jpx_tile_layout& layout;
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
    void add_blocks(jpx_precinct& precinct, const jpx_band& of, int column, int row, int width_bits, int height_bits) {
        const jpx_rect part = cell_within(of.area, column, row, width_bits, height_bits);
        if (part.empty())
            return;
        const int block_width = std::min(coding.block_width, width_bits);
        const int block_height = std::min(coding.block_height, height_bits);
        const jpx_rect cells = cells_over(part, block_width, block_height);
        layout.block_count += int64_t{cells.width()} * cells.height();
        if (layout.block_count > most_blocks)
            throw jpx_trouble{"Too many code-blocks"};
        jpx_precinct_band& added = precinct.bands.emplace_back();
        added.band = of;
        added.across = cells.width();
        added.first_layers = added.empty_planes = jpx_tag_tree(cells.width(), cells.height());
        added.blocks.reserve(static_cast<size_t>(cells.width()) * static_cast<size_t>(cells.height()));
        for (int y = cells.y0; y < cells.y1; ++y)
            for (int x = cells.x0; x < cells.x1; ++x)
                added.blocks.emplace_back().area = cell_within(part, x, y, block_width, block_height);
    }

    void add_precincts(int resolution) {
        std::vector<jpx_precinct>& precincts = layout.precincts;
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
        component_layout planner{tile.settings, c, component, area, own, layout};
        for (int resolution = 0; resolution <= planner.coding.levels; ++resolution)
            planner.add_precincts(resolution);
    }
    return layout;
}

// ----- samples
//
// The loops over samples go through plain pointers, so that the compiler can take several samples at a time.

namespace {

// Rows of one component of a tile. The reversible transform works on whole numbers and the irreversible one on
// fractions; the other vector is empty.
struct tile_plane {
    jpx_rect area;
    std::vector<int32_t> whole;
    std::vector<float> fractions;
};

// The encoder has shifted the coefficients of the region of interest above all others.
void lower_region(std::vector<int32_t>& values, int shift) {
    if (shift == 0 || shift > 29)
        return;
    for (int32_t& value : values)
        if (std::abs(value) >= 2 << shift)
            value = value < 0 ? -(-value >> shift) : value >> shift;
}

void dequantise(const int32_t* doubled, int count, float, int32_t* to) {
#pragma GCC ivdep
    for (int x = 0; x < count; ++x)
        to[x] = doubled[x] / 2;
}
void dequantise(const int32_t* doubled, int count, float step, float* to) {
    const float half_step = step * 0.5f;
#pragma GCC ivdep
    for (int x = 0; x < count; ++x)
        to[x] = static_cast<float>(doubled[x]) * half_step;
}

// What some rows of a component need from each of its resolutions. The entries are ordered by how often the resolution
// is halved, so the first one is the component itself.
struct level_rows {
    jpx_rows wanted; // These have to be right.
    jpx_rows made;   // These are synthesised. The outermost ones are wrong unless the resolution ends there.
    jpx_rows high;   // These rows of the LH and HH bands are read for them.
};

std::vector<level_rows> rows_of_levels(const jpx_rect& area, int levels, jpx_rows wanted) {
    constexpr int32_t reach = 4; // The longer wavelet has four steps, and each looks at the next row.
    std::vector<level_rows> all(static_cast<size_t>(levels) + 1);
    for (int i = 0; i <= levels; ++i) {
        level_rows& level = all[static_cast<size_t>(i)];
        level.wanted = level.made = wanted;
        if (i == levels || wanted.empty())
            continue;
        const jpx_rect whole = halved(area, i);
        level.made = {std::max(wanted.first - reach, whole.y0), std::min(wanted.end + reach, whole.y1)};
        level.high = {level.made.first >> 1, level.made.end >> 1};
        wanted = {jpx_shift_up(level.made.first, 1), jpx_shift_up(level.made.end, 1)};
    }
    return all;
}

// The precincts of a resolution lie side by side.
std::span<const jpx_precinct> precincts_of(const jpx_tile_layout& layout, size_t component, int resolution) {
    const std::pair wanted(static_cast<int>(component), resolution);
    const auto place = [](const jpx_precinct& p) { return std::pair(p.component, p.resolution); };
    const auto found = std::ranges::equal_range(layout.precincts, wanted, {}, place);
    return {found.begin(), found.end()};
}

} // namespace

// Synthesises rows of one component.
template<class T> class jpx_tile_decoder::row_builder {
public:
    row_builder(jpx_tile_decoder& decoder, size_t component, jpx_rows rows)
        : decoder(decoder), component(component), area(decoder.layout.areas[component]),
          levels(decoder.tile.settings.coding[component].levels), now(rows_of_levels(area, levels, rows)) {
        if (rows.end < area.y1)
            later = rows_of_levels(area, levels, {rows.end, rows.end + 1});
    }

    std::vector<T> build() {
        std::vector<T> samples;
        for (int resolution = 0; resolution <= levels; ++resolution) {
            const auto i = static_cast<size_t>(levels - resolution);
            const level_rows& rows = now[i];
            const jpx_rect whole = halved(area, levels - resolution);
            const auto stride = static_cast<size_t>(whole.width());
            std::vector<T> level(stride * static_cast<size_t>(rows.made.count()));
            if (resolution > 0)
                copy_rows(samples, static_cast<size_t>(halved(area, levels - resolution + 1).width()), now[i + 1],
                          level.data(), stride);
            place_blocks(resolution, level.data(), stride);
            if (resolution > 0 && !level.empty())
                jpx_synthesize(level.data(), stride, {whole.x0, rows.made.first, whole.x1, rows.made.end});
            samples = std::move(level);
        }
        const auto width = static_cast<size_t>(area.width());
        copy_rows(samples, width, now[0], samples.data(), width);
        samples.resize(width * static_cast<size_t>(now[0].wanted.count()));
        return samples;
    }

private:
    static void copy_rows(const std::vector<T>& from, size_t width, const level_rows& rows, T* to, size_t stride) {
        const auto above = static_cast<size_t>(rows.wanted.first - rows.made.first);
        for (size_t y = 0; y < static_cast<size_t>(rows.wanted.count()); ++y)
            if (const T* const row = from.data() + (above + y) * width; row != to + y * stride)
                std::copy_n(row, width, to + y * stride);
    }

    // The rows of a band that `rows` needs.
    static jpx_rows rows_of_band(const std::vector<level_rows>& rows, size_t halvings, jpx_band_kind kind) {
        if (kind == jpx_lh || kind == jpx_hh)
            return rows[halvings].high;
        return kind == jpx_ll ? rows[halvings].made : rows[halvings + 1].wanted;
    }

    void place_blocks(int resolution, T* samples, size_t stride) {
        const jpx_settings& settings = decoder.tile.settings;
        const auto halvings = static_cast<size_t>(levels - resolution);
        for (const jpx_precinct& precinct : precincts_of(decoder.layout, component, resolution))
            for (const jpx_precinct_band& part : precinct.bands) {
                const jpx_rows rows = rows_of_band(now, halvings, part.band.kind);
                const int32_t next = later.empty() ? INT32_MAX : rows_of_band(later, halvings, part.band.kind).first;
                const bool below = part.band.kind == jpx_lh || part.band.kind == jpx_hh;
                const auto top = static_cast<size_t>(below ? now[halvings + 1].wanted.count() : 0);
                if (part.blocks.front().area.y0 >= rows.end || part.blocks.back().area.y1 <= rows.first)
                    continue;
                for (const jpx_block& block : part.blocks) {
                    const jpx_rows shown{std::max(block.area.y0, rows.first), std::min(block.area.y1, rows.end)};
                    if (!block.included || block.bit_planes <= 0 || block.bit_planes > 30 || shown.empty())
                        continue;
                    std::vector<int32_t> values;
                    if (auto known = decoder.kept.extract(&block)) {
                        values = std::move(known.mapped());
                    } else {
                        decoder.ends.add(
                            jpx_decode_block(block, part.band.kind, settings.coding[component].style, values));
                        lower_region(values, settings.region_shifts[component]);
                    }
                    const int width = block.area.width();
                    const int32_t* from = values.data() + ptrdiff_t{shown.first - block.area.y0} * width;
                    T* to = samples + (top + static_cast<size_t>(shown.first - rows.first)) * stride +
                            static_cast<size_t>(part.band.left + block.area.x0 - part.band.area.x0);
                    for (int32_t y = shown.first; y < shown.end; ++y, from += width, to += stride)
                        dequantise(from, width, part.band.step, to);
                    if (block.area.y1 > next)
                        decoder.kept.emplace(&block, std::move(values));
                }
            }
    }

    jpx_tile_decoder& decoder;
    const size_t component;
    const jpx_rect& area;
    const int levels;
    const std::vector<level_rows> now;
    std::vector<level_rows> later; // These rows come next. It is empty if there are none.
};

namespace {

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

jpx_tile_decoder::jpx_tile_decoder(const jpx_tile& tile, jpx_tile_layout laid_out,
                                   std::span<const jpx_component> components, bool is_damaged)
    : is_damaged(is_damaged), tile(tile), layout(std::move(laid_out)), components(components) {}

std::vector<jpx_samples> jpx_tile_decoder::decode(std::span<const jpx_rows> rows) {
    std::vector<tile_plane> planes(components.size());
    for (size_t c = 0; c < planes.size(); ++c) {
        tile_plane& plane = planes[c];
        plane.area = layout.areas[c];
        plane.area.y0 = rows[c].first;
        plane.area.y1 = rows[c].end;
        if (!tile.seen)
            plane.whole.resize(static_cast<size_t>(plane.area.width()) * static_cast<size_t>(plane.area.height()));
        else if (plane.area.empty())
            continue;
        else if (tile.settings.coding[c].reversible)
            plane.whole = row_builder<int32_t>(*this, c, rows[c]).build();
        else
            plane.fractions = row_builder<float>(*this, c, rows[c]).build();
    }
    if (tile.seen && tile.settings.mixes_colours && planes.size() >= 3)
        undo_colour_transform(planes[0], planes[1], planes[2]);
    std::vector<jpx_samples> samples;
    for (size_t c = 0; c < planes.size(); ++c)
        samples.push_back(finish_samples(std::move(planes[c]), components[c].precision));
    return samples;
}

} // namespace rip

// Printer drivers shade areas with patterns of a few dots. Where a page is drawn at a lower resolution than the
// printer's, one dot for each pixel would make a 50% gray solid black, solid white or a coarse moire. So the dots are
// averaged. The pixels of a mask can only be painted or not. There an area keeps its tone by a dither, and the lines of
// a hatch stay whole.
#include "rip/displaylist/finedots.h"

#include "rip/graphics/bitrows.h"
#include "rip/raster/image_rows.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <iterator>
#include <numbers>
#include <numeric>
#include <utility>

namespace rip {
namespace {

// An ordered dither: each tone is a regular grid of dots. The thresholds go by device space, so that all bands agree.
constexpr int32_t dither_side = 16;
constexpr std::array<std::array<float, dither_side>, dither_side> thresholds = [] {
    std::array<std::array<float, dither_side>, dither_side> table{};
    for (int32_t y = 0; y < dither_side; ++y)
        for (int32_t x = 0; x < dither_side; ++x) {
            int32_t rank = 0;
            for (int32_t bit = 1; bit < dither_side; bit *= 2)
                rank = 4 * rank + (((x ^ y) & bit ? 2 : 0) | (y & bit ? 1 : 0));
            table[static_cast<size_t>(y)][static_cast<size_t>(x)] =
                (static_cast<float>(rank) + 0.5F) / (dither_side * dither_side);
        }
    return table;
}();
double threshold_at(int32_t x, int32_t y) {
    return thresholds[static_cast<size_t>(y & (dither_side - 1))][static_cast<size_t>(x & (dither_side - 1))];
}

// Means are rounded with this. They often lie halfway between two samples, but for errors that differ from band to
// band.
constexpr double half = 0.5 + 1.0 / 64;

struct dot_span {
    double from, to;
};

double centre_of(const dot_axis& axis, int32_t pixel) {
    return axis.origin + (pixel + image_row_outline::centre_x) * axis.per_pixel;
}

// The samples that a pixel covers, or the one at its centre where samples are larger than pixels.
dot_span covered(const dot_axis& axis, int32_t pixel) {
    if (!axis.is_fine()) {
        const double at = std::floor(centre_of(axis, pixel));
        return {at, at + 1};
    }
    if (std::abs(axis.per_pixel) >= axis.count) // Parts of cells would beat with the pixels.
        return {0, static_cast<double>(axis.count)};
    const double a = axis.origin + pixel * axis.per_pixel, b = a + axis.per_pixel;
    return {std::min(a, b), std::max(a, b)};
}

// std::floor is a call where the processor may lack an instruction for it.
int64_t floor_of(double value) {
    const auto whole = static_cast<double>(static_cast<int64_t>(value));
    return static_cast<int64_t>(whole > value ? whole - 1 : whole);
}

int64_t wrap(int64_t i, int32_t count) {
    if (i >= 0 && i < count) // mostly; a division takes long
        return i;
    if ((count & (count - 1)) == 0)
        return i & (count - 1);
    const int64_t rest = i % count;
    return rest < 0 ? rest + count : rest;
}

// How many samples make a line of this width as wide as a whole number of pixels.
double growth_of(int32_t width, double per_pixel) {
    const double pixel = std::abs(per_pixel);
    return width ? std::max(1.0, std::round(width / pixel)) * pixel - width : 0;
}

// The dots that tell whether a place lies on a line whose width has changed. If the line has grown, one of them must be
// painted; if it has shrunk, all must be.
struct dots_near {
    int64_t first, last;
    bool grows;

    dots_near(double place, double growth, int32_t count)
        : first(floor_of(place - std::abs(growth) / 2)),
          last(std::min(floor_of(place + std::abs(growth) / 2), first + count - 1)), // Then the cell repeats.
          grows(growth > 0) {}
};

// Returns the value that so many others exceed. Counting by steps leaves few values to be sorted.
double find_largest(const std::vector<double>& values, int32_t larger) {
    constexpr int32_t steps = 1024;
    const auto step_of = [](double value) { // Most values lie between -0.5 and 1.5.
        return static_cast<size_t>(std::clamp(static_cast<int32_t>((value + 0.5) * (steps / 2)), 0, steps - 1));
    };
    std::array<int32_t, steps> counts{};
    for (const double value : values)
        ++counts[step_of(value)];
    size_t step = steps - 1;
    for (; larger >= counts[step]; --step)
        larger -= counts[step];
    std::vector<double> near;
    std::ranges::copy_if(values, std::back_inserter(near), [&](double value) { return step_of(value) == step; });
    std::ranges::nth_element(near, near.begin() + larger, std::greater());
    return near[static_cast<size_t>(larger)];
}

} // namespace

// Cells are fitted to whole pixels, so dots of the page's own resolution may come out a little smaller than a pixel, or
// a little larger.
constexpr double nearly_one = 1.0 / 16, fine_from = 1 + nearly_one; // samples in a pixel

bool dot_axis::is_fine() const {
    // With one sample for each pixel, some dots of one to two pixels would be twice as wide as others.
    constexpr double two_pixels = 0.5 + 1.0 / 64;
    const double samples = std::abs(per_pixel);
    return samples > fine_from || (is_smoothed && samples > two_pixels && samples < 1 - nearly_one);
}

size_t fine_dots::index_of(int64_t column, int64_t line) const {
    const auto x = static_cast<size_t>(wrap(column, across.count)), y = static_cast<size_t>(wrap(line, up.count));
    return turned ? x * static_cast<size_t>(up.count) + y : y * static_cast<size_t>(across.count) + x;
}

fine_dots::dot_line fine_dots::line_of(bool upward, int64_t place) const {
    const size_t first = upward ? index_of(place, 0) : index_of(0, place);
    return {&mask[first], upward == turned ? size_t{1} : static_cast<size_t>(turned ? up.count : across.count)};
}

uint32_t fine_dots::sample(size_t index) const {
    if (bits == 8)
        return samples[index];
    uint16_t value;
    std::memcpy(&value, &samples[2 * index], sizeof value);
    return value;
}

uint64_t fine_dots::work_of_row(int32_t width, bool of_mask) {
    constexpr uint64_t per_mean = 10, per_slanted = 30, per_sample = 6;
    const auto pixels = static_cast<uint64_t>(width), values = of_mask ? 1 : static_cast<uint64_t>(comps + 1);
    if (slant && known_shares)
        return pixels * per_mean;
    if (slant)
        return pixels * values * (slant->is_uniform() ? per_slanted : slant->samples_of_pixel() * per_sample);
    const bool repeats = of_mask && find_mask_period();
    const bool adds_up = !of_mask || style.as == dot_style::kind::shapes || style.as == dot_style::kind::lines;
    const double lines = std::min(std::abs(up.per_pixel) + 1, static_cast<double>(up.count));
    const uint64_t samples = adds_up ? static_cast<uint64_t>(across.count * lines) : 0;
    return samples * values + (repeats ? pixels / 8 : pixels * values * per_mean);
}

// ----- means

// Calls value(index of a dot, which value).
template<class F> void fine_dots::add_up_lines(int32_t y, size_t values, F&& value) {
    const size_t size = (static_cast<size_t>(across.count) + 1) * values;
    if (std::abs(up.per_pixel) >= up.count && sums.size() == size) // Each row of pixels shows the whole cell.
        return;
    sums.assign(size, 0);
    const dot_span lines = covered(up, y);
    for (auto line = static_cast<int64_t>(std::floor(lines.from)); static_cast<double>(line) < lines.to; ++line) {
        const auto start = static_cast<double>(line);
        const double share = (std::min(start + 1, lines.to) - std::max(start, lines.from)) / (lines.to - lines.from);
        const size_t first = index_of(0, line);
        const auto add_dots = [&](size_t step) {
            double* sum = &sums[values];
            for (size_t x = 0; x < static_cast<size_t>(across.count); ++x)
                for (size_t c = 0; c < values; ++c)
                    *sum++ += share * value(first + x * step, c);
        };
        if (turned)
            add_dots(static_cast<size_t>(up.count));
        else
            add_dots(1); // Neighbours are added up by vector instructions.
    }
    for (size_t i = values; i < sums.size(); ++i)
        sums[i] += sums[i - values];
}

void fine_dots::add_up_mask(int32_t y) {
    add_up_lines(y, 1, [dots = mask.data()](size_t dot, size_t) { return dots[dot]; });
}

fine_dots::covered_columns fine_dots::columns_of(int32_t x) const {
    const auto edge_at = [&](double place) {
        const double cells = std::floor(place / across.count), rest = place - cells * across.count;
        const auto column = std::min(static_cast<size_t>(rest), static_cast<size_t>(across.count) - 1);
        return column_edge{cells, rest - static_cast<double>(column), column};
    };
    const dot_span columns = covered(across, x);
    return {edge_at(columns.from), edge_at(columns.to), columns.to - columns.from};
}

double fine_dots::mean_of(const covered_columns& columns, size_t value, size_t values) const {
    const auto sum_to = [&](const column_edge& edge) {
        const double before = sums[edge.column * values + value], after = sums[(edge.column + 1) * values + value];
        return edge.cells * sums[static_cast<size_t>(across.count) * values + value] + before +
               (after - before) * edge.part;
    };
    return (sum_to(columns.to) - sum_to(columns.from)) / columns.width;
}

// ----- pictures

// Finds the mean colour of the dots that the mask paints.
void fine_dots::find_cell_colour() {
    const auto n = static_cast<size_t>(comps);
    cell_colour.assign(n, 0);
    const double painted = std::accumulate(mask.begin(), mask.end(), 0.0);
    for (size_t dot = 0; dot < mask.size() && painted > 0; ++dot)
        for (size_t c = 0; mask[dot] && c < n; ++c)
            cell_colour[c] += sample(dot * n + c) / painted;
}

void fine_dots::put_mean(size_t index, double mean) {
    if (bits == 8) {
        pixels[index] = static_cast<uint8_t>(mean + half);
        return;
    }
    const auto value = static_cast<uint16_t>(mean + half);
    std::memcpy(&pixels[index * 2], &value, sizeof value);
}

const uint8_t* fine_dots::row(int32_t x0, int32_t x1, int32_t y) {
    const auto width = static_cast<size_t>(x1 - x0), n = static_cast<size_t>(comps);
    pixels.assign(width * n * static_cast<size_t>(bits / 8) + 8, 0);
    if (slant) {
        draw_slanted_row(x0, x1, y);
        return pixels.data();
    }
    // With a mask only the dots that it paints give a pixel its colour. How many they are is summed up behind the
    // components.
    const size_t values = mask.empty() ? n : n + 1;
    // The pixels of a tone may lie between the dots.
    const bool shows_cell = !mask.empty() && style.as == dot_style::kind::tone;
    if (!shows_cell)
        add_up_lines(y, values, [&](size_t dot, size_t c) -> double {
            if (mask.empty())
                return sample(dot * n + c);
            return !mask[dot] ? 0 : c == n ? 1 : sample(dot * n + c);
        });
    if (!mask.empty() && cell_colour.empty())
        find_cell_colour();
    const double most = bits == 8 ? 255 : 65535;
    for (size_t i = 0; i < width; ++i) {
        const int32_t x = x0 + static_cast<int32_t>(i);
        const covered_columns columns = columns_of(x);
        const double painted = mask.empty() ? 1 : shows_cell ? 0 : mean_of(columns, n, values);
        for (size_t c = 0; c < n; ++c) {
            // Where the mask paints nothing, both means may be rounding errors.
            const double mean = painted > 0 ? mean_of(columns, c, values) / painted : cell_colour[c];
            put_mean(i * n + c, std::clamp(mean, 0.0, most));
        }
    }
    return pixels.data();
}

// ----- masks

// Returns the shortest run of dots that are painted, or of those that aren't, or 0 if none ends within the cell.
int32_t fine_dots::find_thinnest_run(bool upward, bool painted_ones) const {
    const int32_t length = upward ? up.count : across.count, lines = upward ? across.count : up.count;
    int32_t thinnest = 0;
    for (int32_t line = 0; line < lines; ++line) {
        const dot_line dots = line_of(upward, line);
        int32_t gap = 0;
        while (gap < length && dots.is_painted(gap) == painted_ones)
            ++gap;
        if (gap == length)
            continue;
        // The last run goes on at the start of the line, up to the gap.
        for (int32_t i = gap, run = 0; i <= gap + length; ++i) {
            if (dots.is_painted(i < length ? i : i - length) == painted_ones) {
                ++run;
                continue;
            }
            if (run && (!thinnest || run < thinnest))
                thinnest = run;
            run = 0;
        }
    }
    return thinnest;
}

// Returns how many lines of dots run through all cells in a direction.
int32_t fine_dots::count_lines(int32_t dx, int32_t dy) const {
    const int32_t starts = dy ? across.count : up.count;
    const int32_t length = dx && dy ? std::lcm(across.count, up.count) : dx ? across.count : up.count;
    int32_t through = 0;
    for (int32_t start = 0; start < starts; ++start) {
        const int32_t column = dy ? start : 0, line = dy ? 0 : start;
        int32_t i = 0;
        while (i < length && is_painted(column + int64_t{i} * dx, line + int64_t{i} * dy))
            ++i;
        through += i == length;
    }
    return through;
}

// Fails if the cell has no thin lines, or if they lie too close together for whole pixels.
bool fine_dots::find_lines(dot_style& found) const {
    constexpr size_t most_dots = 128 * 128;
    constexpr double least_distance = 3; // pixels
    if (mask.size() > most_dots)
        return false;
    const int32_t level_lines = count_lines(1, 0), upright_lines = count_lines(0, 1), rising_lines = count_lines(1, 1),
                  falling_lines = count_lines(1, -1);
    if (!(level_lines || upright_lines || rising_lines || falling_lines))
        return false;
    const int32_t thin_across = find_thinnest_run(false, true), thin_up = find_thinnest_run(true, true);
    const double width = thin_across / std::abs(across.per_pixel), height = thin_up / std::abs(up.per_pixel);
    const double slanted = width / std::numbers::sqrt2;
    const auto distance = [](double thickness, int32_t all, int32_t lines) {
        return lines ? thickness * all / lines : 0; // pixels
    };
    const double level = distance(height, up.count, level_lines),
                 upright = distance(width, across.count, upright_lines);
    const double distances[] = {level, upright, distance(slanted, across.count, rising_lines),
                                distance(slanted, across.count, falling_lines)};
    if (std::ranges::all_of(distances, [](double d) { return d == 0; }) ||
        std::ranges::any_of(distances, [](double d) { return d > 0 && d < least_distance; }))
        return false;
    found.as = dot_style::kind::lines;
    found.grow_across = growth_of(thin_across, across.per_pixel);
    found.grow_up = level || upright ? growth_of(thin_up, up.per_pixel) : 0; // Slanted lines grow in one direction.
    return true;
}

// Returns how much of the page the lines cover in the current style.
double fine_dots::find_share_of_lines() {
    // A part of a cell may be much darker than the rest.
    const auto length_of_whole_cells = [](const dot_axis& axis) {
        constexpr double least = 32; // pixels, enough for the ways in which small cells lie on them
        constexpr double most = 256; // where dots are drawn larger than pixels in this direction
        const double cell = axis.count / std::abs(axis.per_pixel);
        return static_cast<int32_t>(std::lround(std::min(std::ceil(least / cell) * cell, most)));
    };
    const int32_t width = length_of_whole_cells(across), height = length_of_whole_cells(up);
    int32_t painted = 0;
    for (int32_t y = 0; y < height; ++y) {
        clear_mask_row(width);
        draw_lines(0, width, y);
        for (const uint8_t byte : mask_pixels)
            painted += std::popcount(byte);
    }
    return painted / (static_cast<double>(width) * height);
}

// Lines and dots that the pixels can show stay crisp when the thresholds move only a little. Their middle is chosen so
// that as much is painted as the dots cover.
double fine_dots::find_middle() {
    constexpr int32_t side = first_pixels;
    constexpr double play = dot_style{}.play, rounding_error = 1e-6, painted = 2; // more than any mean
    std::vector<covered_columns> columns;
    for (int32_t x = 0; x < side && !slant; ++x)
        columns.push_back(columns_of(x));
    std::vector<double> means;
    means.reserve(side * side);
    double tone = 0;
    for (int32_t y = 0; y < side; ++y) {
        if (!slant)
            add_up_mask(y);
        for (int32_t x = 0; x < side; ++x) {
            const double mean = slant ? share_of_slanted(x, y) : mean_of(columns[static_cast<size_t>(x)], 0, 1);
            tone += mean;
            const bool is_painted = !first_painted_above.empty() && first_painted_above[means.size()];
            means.push_back(is_painted ? painted : mean - (threshold_at(x, y) - 0.5) * play);
        }
    }
    // Many pixels may be alike.
    const double middle = find_largest(means, std::min(static_cast<int32_t>(tone), side * side - 1));
    const auto without = std::ranges::count_if(means, [&](double m) { return m > middle + rounding_error; }),
               with = std::ranges::count_if(means, [&](double m) { return m > middle - rounding_error; });
    const bool takes_them = static_cast<double>(with) - tone < tone - static_cast<double>(without);
    return takes_them ? middle - rounding_error : middle + rounding_error;
}

// Where all cells lie alike on the pixels, each can show the same ones: those of lines that have been found, or chosen
// ones.
bool fine_dots::find_repeated(dot_style& found) {
    const auto pixels_of = [](const dot_axis& axis) { return axis.count / std::abs(axis.per_pixel); };
    const auto is_whole = [](double pixels) { return pixels > 0.5 && std::abs(pixels - std::round(pixels)) < 1e-3; };
    if (!is_whole(pixels_of(across)) || !is_whole(pixels_of(up)))
        return false;
    const auto width = static_cast<int32_t>(std::lround(pixels_of(across))),
               height = static_cast<int32_t>(std::lround(pixels_of(up)));
    std::vector<uint8_t> painted = painted_above;
    painted.resize(static_cast<size_t>(width * height));
    if (found.as == dot_style::kind::lines) {
        for (int32_t y = 0; y < height; ++y) {
            clear_mask_row(width);
            draw_lines(0, width, y);
            for (int32_t x = 0; x < width; ++x)
                painted[static_cast<size_t>(y * width + x)] |= bitrow_get(mask_pixels.data(), x);
        }
    } else if (!choose_pixels(painted, width, height)) {
        return false;
    }
    found = {.as = dot_style::kind::repeated, .repeated = std::move(painted), .repeated_width = width};
    return true;
}

// Paints those pixels of a cell that the dots cover most, and about as many as they cover. Fails if no number comes
// close to that.
bool fine_dots::choose_pixels(std::vector<uint8_t>& painted, int32_t width, int32_t height) {
    // Cells look alike wherever they begin.
    const auto first_of = [](const dot_axis& axis) {
        return static_cast<int32_t>(std::lround(axis.origin / axis.per_pixel));
    };
    const int32_t first_x = first_of(across), first_y = first_of(up);
    const bool is_level = has_stripes(false), is_upright = has_stripes(true);
    const bool are_stripes = is_level != is_upright && width * height >= smallest_picture;
    struct pixel {
        double covered, rank;
        size_t index;
        bool is_like(const pixel& other) const { return covered == other.covered && rank == other.rank; }
    };
    std::vector<pixel> pixels;
    double tone = 0;
    for (int32_t y = 0; y < height; ++y) {
        add_up_mask(y);
        for (int32_t x = 0; x < width; ++x) {
            const double covered = mean_of(columns_of(x), 0, 1);
            tone += covered;
            const auto column = static_cast<int32_t>(wrap(x + first_x, width)),
                       line = static_cast<int32_t>(wrap(y + first_y, height));
            const double rank = !are_stripes ? threshold_at(column, line) : threshold_at(is_level ? line : column, 0);
            const auto index = static_cast<size_t>(y * width + x);
            if (!painted[index])
                pixels.push_back({std::round(covered * 64), rank, index});
        }
    }
    if (tone == 0)
        return true;
    if (pixels.empty())
        return false;
    std::ranges::sort(pixels, [](const pixel& l, const pixel& r) {
        return l.covered != r.covered ? l.covered > r.covered : l.rank < r.rank;
    });
    // Shapes keep their symmetry if pixels that are covered alike are painted alike. Ragged stripes look worst.
    const double cost_of_parting = are_stripes ? most_darkening : 0.1;
    const double most_off_whole = are_stripes ? most_darkening : most_off;
    // Of two widths that are as good, a stripe has the smaller one, though its edge may touch a dot more.
    const double clearly = are_stripes ? 2.0 / 64 : 0;
    size_t chosen = 0;
    double least = 1;
    const pixel none{};
    const size_t most = painted_above.empty() ? pixels.size() - 1 : pixels.size(); // Holes stay, too.
    for (size_t n = 1; n <= most; ++n) {
        const pixel &last = pixels[n - 1], &next = n < pixels.size() ? pixels[n] : none;
        if (last.covered == 0 || next.covered == 64)
            continue;
        const double off = std::abs(static_cast<double>(n) - tone) / (width * height);
        const bool parts =
            are_stripes ? last.is_like(next) : n > 1 && n + 1 < pixels.size() && last.covered == next.covered;
        const double cost = off + (parts ? cost_of_parting : 0);
        if (off <= (parts ? most_off : most_off_whole) && cost < least - clearly) {
            least = cost;
            chosen = n;
        }
    }
    for (size_t i = 0; i < chosen; ++i)
        painted[pixels[i].index] = 1;
    return chosen > 0;
}

// Returns true if all columns of dots are alike, or all lines for upright stripes.
bool fine_dots::has_stripes(bool upright) const {
    for (int32_t line = 0; line < up.count; ++line)
        for (int32_t column = 0; column < across.count; ++column)
            if (is_painted(column, line) != (upright ? is_painted(column, 0) : is_painted(0, line)))
                return false;
    return true;
}

double fine_dots::find_tone() const {
    return std::accumulate(mask.begin(), mask.end(), 0) / static_cast<double>(mask.size());
}

// Fails where a light hatch would become mostly black: there its tone counts for more than its lines.
bool fine_dots::find_light_lines(dot_style& found) {
    const double tone = find_tone();
    if (tone > 0.5 || !find_lines(found))
        return false;
    style = found;
    if (find_share_of_lines() < std::min(0.5, tone + most_darkening))
        return true;
    found = {};
    return false;
}

dot_style fine_dots::find_style_of_marks(bool may_repeat) {
    if (slant && slant->pixels_in_cell() < smallest_picture / 2)
        return {.as = dot_style::kind::tone, .level = find_tone()};
    if (slant)
        return {.level = find_middle()};
    dot_style found;
    const bool has_lines = find_light_lines(found);
    return (may_repeat && find_repeated(found)) || has_lines ? found : find_style_of_shapes();
}

dot_style fine_dots::find_style() {
    dot_style found;
    return find_light_lines(found) ? found : find_style_of_shapes();
}

dot_style fine_dots::find_style_of_shapes() {
    constexpr double visible = 2; // pixels
    const auto is_visible = [&](bool upward, bool painted_ones) {
        const int32_t thinnest = find_thinnest_run(upward, painted_ones); // Stripes end in one direction only.
        return thinnest == 0 || thinnest >= visible * std::abs((upward ? up : across).per_pixel);
    };
    const bool is_small =
        across.count / std::abs(across.per_pixel) * up.count / std::abs(up.per_pixel) < smallest_picture;
    if (is_small &&
        !(is_visible(false, true) && is_visible(false, false) && is_visible(true, true) && is_visible(true, false)))
        return {.as = dot_style::kind::tone, .level = find_tone()};
    return {.level = find_middle()};
}

void fine_dots::draw_lines(int32_t x0, int32_t x1, int32_t y) {
    const double place = centre_of(up, y);
    const dots_near lines(place, style.grow_up, up.count);
    near_line.assign(static_cast<size_t>(across.count), !lines.grows);
    for (int64_t i = lines.first; i <= lines.last; ++i) {
        const dot_line line = line_of(false, i);
        for (int32_t x = 0; x < across.count; ++x)
            if (line.is_painted(x) == lines.grows)
                near_line[static_cast<size_t>(x)] = lines.grows;
    }
    const dot_line line = line_of(false, floor_of(place));
    const bool grows = style.grow_across > 0 || style.grow_up > 0;
    for (int32_t x = x0; x < x1; ++x) {
        const double column = centre_of(across, x);
        const auto is_beside = [&] {
            const dots_near dots(column, style.grow_across, across.count);
            for (int64_t i = dots.first; i <= dots.last; ++i)
                if (line.is_painted(static_cast<int32_t>(wrap(i, across.count))) == dots.grows)
                    return dots.grows;
            return !dots.grows;
        };
        const bool is_near = near_line[static_cast<size_t>(wrap(floor_of(column), across.count))];
        if (grows ? is_near || is_beside() : is_near && is_beside())
            bitrow_set(mask_pixels.data(), x - x0);
    }
}

// ----- cells that are turned by any angle

dot_slant::dot_slant(double x, double y, const double (&across)[2], const double (&up)[2], int32_t width,
                     int32_t height)
    : columns(width), rows(height) {
    const double determinant = across[0] * up[1] - across[1] * up[0];
    a = up[1] * columns / determinant;
    b = -across[1] * rows / determinant;
    c = -up[0] * columns / determinant;
    d = across[0] * rows / determinant;
    tx = -(a * x + c * y);
    ty = -(b * x + d * y);
    const double columns_in_pixel = std::hypot(a, c), rows_in_pixel = std::hypot(b, d);
    const double finest = std::max(columns_in_pixel, rows_in_pixel);
    points = finest > fine_from ? static_cast<int32_t>(std::min(std::ceil(2 * finest), double{most_points})) : 1;
    if (columns_in_pixel >= columns && rows_in_pixel >= rows)
        points = 0;
}

std::pair<int64_t, int64_t> dot_slant::centre_of(int32_t x, int32_t y) const {
    return {floor_of(a * (x + 0.5) + c * (y + 0.5) + tx), floor_of(b * (x + 0.5) + d * (y + 0.5) + ty)};
}

std::vector<std::pair<int64_t, int64_t>> dot_slant::find_samples_around() const {
    constexpr int32_t side = side_around;
    std::vector<std::pair<int64_t, int64_t>> around;
    for (int32_t i = 0; i < side * side; ++i) {
        const double px = (i % side + 0.5) / side - 0.5, py = (i / side + 0.5) / side - 0.5;
        around.emplace_back(static_cast<int64_t>(std::floor(0.5 + a * px + c * py)),
                            static_cast<int64_t>(std::floor(0.5 + b * px + d * py)));
    }
    return around;
}

template<class F> int32_t dot_slant::each_sample(int32_t x, int32_t y, F&& take) const {
    if (points == 0) {
        for (int32_t row = 0; row < rows; ++row)
            for (int32_t column = 0; column < columns; ++column)
                take(column, row);
        return rows * columns;
    }
    struct {
        double columns, rows; // so far across the samples
    } along_x[most_points];
    for (int32_t i = 0; i < points; ++i) {
        const double px = x + (i + 0.5) / points;
        along_x[i] = {a * px, b * px};
    }
    for (int32_t j = 0; j < points; ++j) {
        const double py = y + (j + 0.5) / points;
        const double more_columns = c * py, more_rows = d * py;
        for (int32_t i = 0; i < points; ++i)
            take(floor_of(along_x[i].columns + more_columns + tx), floor_of(along_x[i].rows + more_rows + ty));
    }
    return points * points;
}

std::vector<uint8_t> fine_dots::find_slanted_shares() const {
    // The cell is copied to the right and upward, so that the samples around each one stand at the same distances from
    // it.
    using sixteen [[gnu::vector_size(16)]] = uint8_t;
    using columns = std::array<sixteen, 4>;
    const auto width = static_cast<size_t>(across.count), height = static_cast<size_t>(up.count);
    std::vector<uint8_t> cells;
    cells.reserve(4 * mask.size() + sizeof(columns));
    for (size_t line = 0; line < 2 * height; ++line)
        for (int copy = 0; copy < 2; ++copy) {
            const uint8_t* const from = &mask[line % height * width];
            cells.insert(cells.end(), from, from + width);
        }
    cells.resize(cells.size() + sizeof(columns));
    std::vector<size_t> distances;
    for (const auto& [x, y] : slant->find_samples_around())
        distances.push_back(static_cast<size_t>(wrap(y, up.count)) * 2 * width +
                            static_cast<size_t>(wrap(x, across.count)));
    std::vector<uint8_t> painted(mask.size());
    for (size_t line = 0; line < height; ++line)
        for (size_t column = 0; column < width; column += sizeof(columns)) {
            const uint8_t* const from = &cells[line * 2 * width + column];
            columns sum{};
            for (const size_t distance : distances)
                for (size_t i = 0; i < sum.size(); ++i) {
                    sixteen next;
                    std::memcpy(&next, from + distance + i * sizeof next, sizeof next);
                    sum[i] += next;
                }
            std::memcpy(&painted[line * width + column], &sum, std::min(sizeof sum, width - column));
        }
    return painted;
}

double fine_dots::share_of_slanted(int32_t x, int32_t y) {
    if (!known_shares)
        return find_slanted_pixel(x, y);
    const auto [column, line] = slant->centre_of(x, y);
    return (*known_shares)[index_of(column, line)] / double{dot_slant::side_around * dot_slant::side_around};
}

// Finds the pixel's colour, and returns how much of it is painted.
double fine_dots::find_slanted_pixel(int32_t x, int32_t y) {
    if (slant->is_uniform() && slanted_share)
        return *slanted_share;
    const auto n = static_cast<size_t>(comps);
    slanted_colour.assign(n, 0);
    int32_t painted = 0;
    const int32_t all = slant->each_sample(x, y, [&](int64_t column, int64_t line) {
        const size_t dot = index_of(column, line);
        if (!mask.empty() && !mask[dot])
            return;
        ++painted;
        for (size_t c = 0; c < n; ++c)
            slanted_colour[c] += sample(dot * n + c);
    });
    for (double& value : slanted_colour)
        value /= std::max(painted, 1);
    slanted_share = static_cast<double>(painted) / all;
    return *slanted_share;
}

// The share of a pixel comes with its colour, so the row of the mask is drawn, too.
void fine_dots::draw_slanted_row(int32_t x0, int32_t x1, int32_t y) {
    const auto n = static_cast<size_t>(comps);
    clear_mask_row(x1 - x0);
    for (int32_t x = x0; x < x1; ++x) {
        if (find_slanted_pixel(x, y) > threshold_at(x, y))
            bitrow_set(mask_pixels.data(), x - x0);
        for (size_t c = 0; c < n; ++c)
            put_mean(static_cast<size_t>(x - x0) * n + c, slanted_colour[c]);
    }
    slanted_mask_row = {x0, x1, y};
}

// ----- rows of masks

void fine_dots::clear_mask_row(int32_t width) { mask_pixels.assign((static_cast<size_t>(width) + 7) / 8 + 8, 0); }

const uint8_t* fine_dots::mask_row(int32_t x0, int32_t x1, int32_t y) {
    if (std::exchange(slanted_mask_row, std::nullopt) == std::array{x0, x1, y})
        return mask_pixels.data();
    clear_mask_row(x1 - x0);
    const int32_t period = find_mask_period();
    if (period == 0 || x1 - x0 <= 8 * period) {
        draw_mask_row(x0, x1, y);
        return mask_pixels.data();
    }
    // Eight periods fill whole bytes, which are then repeated.
    draw_mask_row(x0, x0 + 8 * period, y);
    for (size_t i = static_cast<size_t>(period); 8 * i < static_cast<size_t>(x1 - x0); ++i)
        mask_pixels[i] = mask_pixels[i - static_cast<size_t>(period)];
    return mask_pixels.data();
}

// Returns after how many pixels the rows of the mask repeat, or 0 if they don't do so exactly.
int32_t fine_dots::find_mask_period() {
    if (slant)
        return 0;
    if (style.as == dot_style::kind::tone)
        return dither_side;
    if (style.as == dot_style::kind::repeated)
        return style.repeated_width;
    if (!dots_period) {
        constexpr int32_t longest = 8 * dither_side;
        dots_period = dither_side;
        while (*dots_period <= longest && std::fmod(*dots_period * across.per_pixel, across.count) != 0)
            *dots_period += dither_side;
        if (*dots_period > longest)
            dots_period = 0;
    }
    return *dots_period;
}

void fine_dots::draw_mask_row(int32_t x0, int32_t x1, int32_t y) {
    if (slant && style.as == dot_style::kind::shapes) {
        for (int32_t x = x0; x < x1; ++x)
            if (share_of_slanted(x, y) > style.level + (threshold_at(x, y) - 0.5) * style.play)
                bitrow_set(mask_pixels.data(), x - x0);
        return;
    }
    if (style.as == dot_style::kind::lines)
        return draw_lines(x0, x1, y);
    if (style.as == dot_style::kind::repeated) {
        const int32_t width = style.repeated_width;
        const auto height = static_cast<int32_t>(style.repeated.size()) / width;
        const uint8_t* const line = &style.repeated[static_cast<size_t>(wrap(y, height) * width)];
        int64_t column = wrap(x0, width);
        for (int32_t x = 0; x < x1 - x0; ++x) {
            if (line[column])
                bitrow_set(mask_pixels.data(), x);
            column = column + 1 < width ? column + 1 : 0;
        }
        return;
    }
    const bool shapes = style.as == dot_style::kind::shapes;
    if (shapes) {
        add_up_mask(y);
        if (x0 != first_of_row || row_columns.size() != static_cast<size_t>(x1 - x0)) {
            first_of_row = x0;
            row_columns.clear();
            for (int32_t x = x0; x < x1; ++x)
                row_columns.push_back(columns_of(x));
        }
    }
    for (int32_t x = x0; x < x1; ++x) {
        const double threshold = threshold_at(x, y);
        if (shapes
                ? mean_of(row_columns[static_cast<size_t>(x - x0)], 0, 1) > style.level + (threshold - 0.5) * style.play
                : style.level > threshold)
            bitrow_set(mask_pixels.data(), x - x0);
    }
}

} // namespace rip

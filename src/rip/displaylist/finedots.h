// The dots of a pattern that are finer than the pixels. Each pixel shows the tone of all dots that it covers.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

namespace rip {

// How the samples of a repeated cell lie along one axis of device space.
struct dot_axis {
    double per_pixel = 0; // This many samples lie in a pixel. The number is negative when they run against the axis.
    double origin = 0;    // This is the sample position at device coordinate 0.
    int32_t count = 0;    // A cell has this many samples.
    // The page is painted larger than it is written. So tones count for more than the shapes of single pixels.
    bool is_smoothed = false;

    bool is_fine() const;
};

// How the samples of a cell lie that is turned by another angle than 90 degrees.
class dot_slant {
public:
    // The first sample of the cell at (0, 0) begins at (x, y). The edges of a cell are its rows' and its columns'
    // length.
    dot_slant(double x, double y, const double (&across)[2], const double (&up)[2], int32_t columns, int32_t rows);

    // Calls take(column, row) for samples that the pixel covers. They lie evenly spread; the number of all is returned.
    template<class F> int32_t each_sample(int32_t x, int32_t y, F&& take) const;
    static constexpr int32_t side_around = 8;
    // Returns how far side_around * side_around of them lie, in columns and rows, from the sample at the pixel's
    // centre.
    std::vector<std::pair<int64_t, int64_t>> find_samples_around() const;
    std::pair<int64_t, int64_t> centre_of(int32_t x, int32_t y) const; // Returns the column and row of a sample.
    double pixels_in_cell() const { return columns * rows / std::abs(a * d - b * c); }
    bool is_uniform() const { return points == 0; } // All pixels are alike.
    uint64_t samples_of_pixel() const { return static_cast<uint64_t>(points) * static_cast<uint64_t>(points); }

private:
    double a, b, c, d, tx, ty; // They lead from device space to samples.
    int32_t columns, rows;
    // This many samples are taken in each row and column of a pixel. With 0 a pixel is as large as a cell, and shows
    // all of it.
    int32_t points;
    static constexpr int32_t most_points = 8;
};

// How a stencil's dots become pixels, which can only be painted or not.
struct dot_style {
    enum class kind : uint8_t {
        tone,     // The pixels show the tone of the whole cell.
        lines,    // Each line is as many whole pixels wide as comes closest to its own width, but at least one.
        shapes,   // Pixels are painted if the dots cover more of them than a threshold near `level`.
        repeated, // All cells paint the same pixels.
    };
    kind as = kind::shapes;
    double level = 0.5;                  // For a tone, the covered part of the cell.
    double play = 0.25;                  // The thresholds of shapes differ by this much from pixel to pixel.
    double grow_across = 0, grow_up = 0; // This many samples are added to the width of lines.
    // The cell at device pixel (0, 0) as repeated: each pixel is a byte with 0 or 1.
    std::vector<uint8_t> repeated = {};
    int32_t repeated_width = 0;
};

// A cell has a picture, a mask, or both. The samples stand in the order of the cell's rows, which lie along device x
// unless the cell is turned by 90 degrees.
class fine_dots {
public:
    std::vector<uint8_t> samples; // The picture has these samples.
    std::vector<uint8_t> mask;    // Each sample of the mask is a byte with 0 or 1.
    int32_t comps = 1, bits = 8;
    bool turned = false;
    dot_axis across, up;
    dot_style style; // This says how the mask becomes pixels.
    // A cell of fewer pixels is a shade, unless its dots can be told apart.
    double smallest_picture = 64;
    // Lines become whole pixels if these paint at most this much more of the area.
    double most_darkening = 1;
    // Dots that were made of marks show the same pixels in all cells if that is no further from their tone. It is 0 for
    // images.
    double most_off = 0;
    // Repeated pixels are added to these, which marks above paint. So each colour can be seen.
    std::vector<uint8_t> painted_above;
    // Marks above paint these pixels in the first ones of the page, which show the ways in which small cells lie on
    // them. Shapes leave as many out.
    static constexpr int32_t first_pixels = 48; // in each row and column
    std::vector<uint8_t> first_painted_above;
    std::optional<dot_slant> slant; // It takes the place of the axes.

    // For each sample of a slanted mask, this tells how much is painted of a pixel that has its centre there: so many
    // of the samples around it. It saves the time to find that for each pixel.
    const std::vector<uint8_t>* known_shares = nullptr;
    std::vector<uint8_t> find_slanted_shares() const;

    // This takes longer than the pixels of a small mark.
    dot_style find_style();
    // Does so for dots that were made of marks. Their shapes are kept where that costs little of the tone.
    // With `may_repeat`, all cells may paint the same pixels.
    dot_style find_style_of_marks(bool may_repeat);
    // Returns the level at which shapes paint as much as the dots cover, together with the marks above.
    double find_middle();
    // Return the pixels from (x0, y) up to (x1, y) as the row of an image, which holds until the next call.
    const uint8_t* row(int32_t x0, int32_t x1, int32_t y);
    const uint8_t* mask_row(int32_t x0, int32_t x1, int32_t y);
    // Returns how much work such a row is, in units of the page's budget.
    uint64_t work_of_row(int32_t width, bool of_mask);

private:
    size_t index_of(int64_t column, int64_t line) const;
    bool is_painted(int64_t column, int64_t line) const { return mask[index_of(column, line)] != 0; }
    struct dot_line { // of the mask, across or upward
        const uint8_t* first;
        size_t step;
        bool is_painted(int32_t i) const { return first[static_cast<size_t>(i) * step] != 0; }
    };
    dot_line line_of(bool upward, int64_t place) const;
    uint32_t sample(size_t index) const;
    template<class F> void add_up_lines(int32_t y, size_t values, F&& value);
    void add_up_mask(int32_t y);
    struct column_edge {
        double cells, part; // So many whole cells lie before it, and this part of its column.
        size_t column;
    };
    struct covered_columns {
        column_edge from, to;
        double width;
    };
    covered_columns columns_of(int32_t x) const; // Returns those that a pixel covers.
    double mean_of(const covered_columns& columns, size_t value, size_t values) const;
    // All rows of a mask have the same pixels, which begin here.
    std::vector<covered_columns> row_columns;
    int32_t first_of_row = 0;
    void find_cell_colour();
    void put_mean(size_t index, double mean);

    int32_t find_thinnest_run(bool upward, bool painted_ones) const;
    int32_t count_lines(int32_t dx, int32_t dy) const;
    bool find_lines(dot_style& found) const;
    double find_tone() const;
    double find_share_of_lines();
    bool find_light_lines(dot_style& found);
    bool find_repeated(dot_style& found);
    bool choose_pixels(std::vector<uint8_t>& painted, int32_t width, int32_t height);
    bool has_stripes(bool upright) const;
    dot_style find_style_of_shapes();
    void draw_lines(int32_t x0, int32_t x1, int32_t y);

    double find_slanted_pixel(int32_t x, int32_t y);
    double share_of_slanted(int32_t x, int32_t y);
    void draw_slanted_row(int32_t x0, int32_t x1, int32_t y);
    void clear_mask_row(int32_t width);
    int32_t find_mask_period();
    void draw_mask_row(int32_t x0, int32_t x1, int32_t y);

    // For each column edge and value, this adds up what the pixels' rows of dots hold left of it.
    std::vector<double> sums;
    std::vector<double> cell_colour;
    std::vector<double> slanted_colour;  // The last slanted pixel has this colour.
    std::optional<double> slanted_share; // This much of it is painted.
    std::vector<uint8_t> pixels, mask_pixels;
    // `mask_pixels` already holds the mask for x0, x1 and y.
    std::optional<std::array<int32_t, 3>> slanted_mask_row;
    std::optional<int32_t> dots_period; // See find_mask_period. It is known when lines or shapes have been drawn.
    // This tells for each column whether a line above or below is wide enough to reach the row.
    std::vector<uint8_t> near_line;
};

} // namespace rip

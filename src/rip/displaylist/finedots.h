// The dots of a pattern that are finer than the pixels. Each pixel shows the tone of all dots that it covers.
#pragma once

#include <cstdint>
#include <vector>

namespace rip {

// How the samples of a repeated cell lie along one axis of device space.
struct dot_axis {
    double per_pixel = 0; // samples; negative when they run against the axis
    double origin = 0;    // the sample position at device coordinate 0
    int32_t count = 0;    // samples in a cell

    bool is_fine() const;
};

class fine_dots {
public:
    // The samples of one cell, in the order of its rows, which lie along device x unless the cell is turned by 90
    // degrees. A stencil's samples are 0 or 1, one byte each.
    std::vector<uint8_t> samples;
    int32_t comps = 1, bits = 8;
    bool stencil = false, indexed = false, turned = false;
    dot_axis across, up;
    double middle = 0.5; // The thresholds that decide which pixels a stencil paints lie around this tone.

    // Finds the middle with which a stencil keeps its tone. This takes longer than the pixels of a small mark.
    double find_middle();
    // Returns the pixels from (x0, y) up to (x1, y) as the row of an image, which holds until the next call.
    const uint8_t* row(int32_t x0, int32_t x1, int32_t y);

private:
    size_t index_of(int64_t column, int64_t line) const;
    uint32_t sample(size_t index) const;
    void add_up_lines(int32_t y);
    double mean_of(int32_t x, size_t comp) const;
    void pick_row(int32_t x0, int32_t x1, int32_t y);

    std::vector<double> sums; // `comps` for each column edge: what the pixels' rows of dots hold left of it
    std::vector<uint8_t> pixels;
};

} // namespace rip

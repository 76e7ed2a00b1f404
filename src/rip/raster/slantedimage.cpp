/*
 * Gathers sample rows of a turned or skewed image in a buffer and resamples them into device rows.
 * begin() sets the limits of an image, and the first keep() after it, or after a paint(), sizes
 * the buffer through begin_rows(). paint() then has take_row() fetch the samples under one device
 * row, find_run() split them at holes, and upright_run() wrap each run as an image of one row. A
 * caller must ask has_room_for() before keep(), which doesn't check the row against the buffer
 * itself.
 */
#include "rip/raster/slantedimage.h"

#include "rip/graphics/path.h"

#include <algorithm>
#include <cstring>

namespace rip {

void slanted_image::begin(const image_record& image) {
    begin_column = image.origin.column;
    end_column = begin_column + image.width0;
    end_row = image.origin.row + image.height0;
    // Samples of up to 8 bits take a byte for each component here, so three components of 16 bits
    // make 6 bytes.
    pixel_bytes = static_cast<size_t>(image.ncomps) * (image.bits == 16 ? 2 : 1);
    rows = 0;
}

// Chooses how many rows to collect at a time, and which columns of them the clip can show.
void slanted_image::begin_rows(const image_record& image, const region& clip) {
    constexpr double most_bytes = 1 << 20; // They should stay in the processor's cache.
    source = image;
    first.row = image.row_place().first.row;
    shown.clear();
    const device_box seen_box{static_cast<float>(clip.x0), static_cast<float>(clip.x1), static_cast<float>(clip.y0),
                              static_cast<float>(clip.y1)};
    // Halves the rows until they fit. With 2000 columns of 3 bytes, 1000 rows go down to 500, 250
    // and then 125, which take 750000 bytes. The columns are found anew each time, as fewer rows
    // may show fewer of them. A single row is taken however long it is.
    for (most_rows = std::max(end_row - first.row, 1);; most_rows /= 2) {
        const auto [from, end] =
            image_seen_columns(seen_box, {image.orientation, image.matrix, {begin_column, first.row}},
                               end_column - begin_column, most_rows);
        first.column = begin_column + from;
        columns = end - from;
        if (most_rows == 1 || static_cast<double>(most_rows) * columns * static_cast<double>(pixel_bytes) <= most_bytes)
            break;
    }
    const size_t count = static_cast<size_t>(most_rows) * static_cast<size_t>(columns);
    // Pixels are copied as whole words, where that is faster.
    samples.resize(std::max(samples.size(), count * pixel_bytes + sizeof(uint64_t)));
}

void slanted_image::keep(const image_record& image, const region& clip) {
    if (is_empty())
        begin_rows(image, clip);
    const int32_t row = place_of(image), start = image.origin.column;
    const int32_t from = std::max(first.column, start), end = std::min(first.column + columns, start + image.width);
    // A skipped row or a row that doesn't fill the columns makes the first hole. Until then there
    // was no map, so the rows already kept are marked as present now. If rows 0 and 1 are there
    // and row 3 comes next, row 2 stays 0.
    if (shown.empty() && (row > rows || end - from < columns)) {
        shown.assign(static_cast<size_t>(most_rows) * static_cast<size_t>(columns), 0);
        std::fill_n(shown.begin(), int64_t{rows} * columns, uint8_t{1});
    }
    // The row counts even if none of its columns are kept, so this comes before the return.
    rows = row + 1;
    if (from >= end)
        return;
    const size_t at =
        static_cast<size_t>(row) * static_cast<size_t>(columns) + static_cast<size_t>(from - first.column);
    const auto count = static_cast<size_t>(end - from);
    std::memcpy(samples.data() + at * pixel_bytes, image.row_data + static_cast<size_t>(from - start) * pixel_bytes,
                count * pixel_bytes);
    if (!shown.empty())
        std::memset(shown.data() + at, 1, count);
}

namespace {

// Calls use(sample) for each pixel from x0 up to x1, with the number of its sample in rows of `columns`.
template<class Use>
void each_sample(const sample_walk& across, const sample_walk& down, int32_t columns, int32_t x0, int32_t x1,
                 Use&& use) {
    const auto sample = [columns](uint64_t row, uint64_t column) {
        return row * static_cast<uint32_t>(columns) + column;
    };
    // Positions change linearly, so pixels that need limits can only lie at the two ends. The
    // middle is stepped through without any checks.
    const auto needs_limits = [&](int32_t x) { return across.needs_limits(x) || down.needs_limits(x); };
    const auto use_limited = [&](int32_t x) {
        use(sample(static_cast<uint64_t>(down(x)), static_cast<uint64_t>(across(x))));
    };
    int32_t x = x0, end = x1;
    for (; x < end && needs_limits(x); ++x)
        use_limited(x);
    while (end > x && needs_limits(end - 1))
        --end;
    // Positions have 32 bits of fraction. Negative steps work too, since unsigned sums wrap
    // around.
    uint64_t u = across.position(x), v = down.position(x);
    for (; x < end; ++x, u += static_cast<uint64_t>(across.step), v += static_cast<uint64_t>(down.step))
        use(sample(v >> 32, u >> 32));
    for (; x < x1; ++x)
        use_limited(x);
}

} // namespace

// Finds the pixels of a device row that lie in the kept rows, and copies the samples that they show.
void slanted_image::take_row(const image_row_outline& outline, int32_t y, const region& clip) {
    int32_t x0, x1;
    // find_run() finds nothing in a row of width 0, so an early return paints nothing.
    width = 0;
    if (!outline.columns(y, clip, x0, x1))
        return;
    const sample_walk across(y * outline.u_y + outline.u_0, outline.u_x, first.column, columns);
    const sample_walk down(y * outline.v_y + outline.v_0, outline.v_x, first.row, rows);
    // A pixel at the edge goes to the rows that its centre lies in. Outside the image there are none.
    const auto lies_in_other_rows = [&](int32_t x) {
        // With rows 125 to 249 kept of 1000, a pixel at -1 belongs to the rows painted before and
        // one at 125 to the next ones. Taking them here would paint them twice.
        const int32_t row = down.without_limits(x);
        return (row < 0 && first.row > 0) || (row >= rows && first.row + rows < end_row);
    };
    while (x0 < x1 && lies_in_other_rows(x0))
        ++x0;
    while (x0 < x1 && lies_in_other_rows(x1 - 1))
        --x1;
    left = x0;
    width = x1 - x0;
    // Whole words are copied where that is faster, and reach beyond the last pixel.
    line.resize(std::max(line.size(), static_cast<size_t>(width) * pixel_bytes + sizeof(uint64_t)));
    with_pixel_size(pixel_bytes, [&](auto bytes) {
        // Pixels of 3 bytes are copied as 4. The next pixel overwrites the extra byte, and the
        // last one spills into the spare bytes.
        const size_t copied = bytes == 3 ? 4 : bytes;
        uint8_t* to = line.data();
        const uint8_t* const from = samples.data();
        each_sample(across, down, columns, x0, x1, [&](size_t at) {
            std::memcpy(to, from + at * bytes, copied);
            to += bytes;
        });
    });
    if (!has_holes())
        return;
    line_shown.resize(std::max(line_shown.size(), static_cast<size_t>(width)));
    uint8_t* to = line_shown.data();
    // The same walk as for the samples, so both lines agree pixel by pixel.
    each_sample(across, down, columns, x0, x1, [&](size_t at) { *to++ = shown[at]; });
}

// Finds the next run of pixels from `end` on that are shown.
bool slanted_image::find_run(int32_t& from, int32_t& end) const {
    from = end;
    // Without holes the first call gives the whole row and the second one ends the loop. With the
    // marks 0 1 1 0 1, the runs are 1 to 3 and 4 to 5, with the end excluded.
    if (!has_holes() || end == width) {
        end = width;
        return from < end;
    }
    const auto begin = line_shown.begin(), last = begin + width;
    const auto found = std::find(begin + end, last, 1);
    from = static_cast<int32_t>(found - begin);
    end = static_cast<int32_t>(std::find(found, last, 0) - begin);
    return from < end;
}

// The copy keeps the other properties of the source. With the identity matrix, the origin is
// simply the device position of the first pixel. row_data points into `line`, so the record is
// good only until the next take_row().
image_record slanted_image::upright_run(int32_t y, int32_t from, int32_t end) {
    image_record run = source;
    run.orientation = image_orientation::rows;
    run.matrix = {1, 0, 0, 1, 0, 0};
    run.origin = {left + from, y};
    run.width = run.width0 = end - from;
    run.height = run.height0 = 1;
    run.row = run.row_count = 0;
    run.row_data = line.data() + static_cast<size_t>(from) * pixel_bytes;
    return run;
}

} // namespace rip

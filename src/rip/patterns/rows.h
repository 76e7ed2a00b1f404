// A shading goes to the devices as an image with one sample for each device pixel, which is made row by row. Where
// neighbours have the same colour, one sample covers them all.
//
// Colours depend on the pixel alone, never on the band or the mark that shows it, so bands fit together.
#pragma once

#include "rip/graphics/image.h"
#include "rip/patterns/shading.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <vector>

namespace rip {

// A sample maker turns colours into samples of 8 or 16 bits.
class sample_maker {
public:
    sample_maker(const shading_record& shading, int bits);

    size_t size() const { return static_cast<size_t>(comps * bytes); }
    // Writes the sample for one colour's components.
    void put(const float* values, uint8_t* to) const {
        if (!has_unit_ranges)
            return put_scaled(values, to);
        for (int i = 0; i < comps; ++i)
            put_value(values[i], i, to);
    }

    // Reads the component with this number in a row of samples.
    int32_t value(const uint8_t* samples, size_t number) const {
        uint16_t wide;
        if (bytes == 1)
            return samples[number];
        std::memcpy(&wide, samples + 2 * number, 2);
        return wide;
    }

    const shading_record& shading;
    int comps, bytes;
    bool has_unit_ranges; // Each component goes from 0 to 1.

private:
    void put_scaled(const float* values, uint8_t* to) const;
    void put_value(float share, int component, uint8_t* to) const {
        const float top = bytes == 2 ? 65535.0F : 255.0F;
        const auto sample =
            static_cast<int32_t>((share > 0 ? std::min(share, 1.0F) : 0) * top + 0.5F); // A NaN gives 0.
        if (bytes == 2) {
            const auto wide = static_cast<uint16_t>(sample);
            std::memcpy(to + 2 * component, &wide, 2);
        } else {
            to[component] = static_cast<uint8_t>(sample);
        }
    }
};

// A ramp holds the colours of a shading in equal steps of its parameter, from t0 to t1. A gradient across a poster may
// be longer than 30,000 pixels, and some programs let one repeat thousands of times, far beyond the page. The ramp of
// such a one has too many steps to keep. It works out those that pixels show, and remembers about a row of them.
class colour_ramp {
public:
    colour_ramp(const sample_maker& maker, int count);

    // Makes the steps between `from` and `to`, which are parts of the ramp, unless they are there already.
    rip_status make(const sample_maker& maker, float t0, float t1, double from, double to);
    bool has(const sample_maker& maker, int count) const { return size == maker.size() && last == last_of(count); }
    bool runs(float t0, float t1) const { return start == t0 && length == t1 - t0; }
    size_t bytes() const { return samples.size(); }

    // Returns the step for a part of the ramp, which runs from 0 to 1.
    static int32_t step_at(float part, int32_t last_step) {
        const auto end = static_cast<float>(last_step);
        const float place = std::min(part * end + 0.5F, end);
        return place > 0 ? static_cast<int32_t>(place) : 0;
    }
    int32_t last_step() const { return last; }
    // Writes the samples of this many steps, one after the other.
    rip_status put(const sample_maker& maker, const int32_t* steps, int32_t count, uint8_t* to);

    // Does the same for a ramp that keeps its steps: one that has no more than these.
    void copy(const int32_t* steps, int32_t count, uint8_t* to) const;
    // Tells whether the colours of steps that lie so far apart always differ by a few levels of 8 bits at most. All
    // steps must have been made.
    bool is_smooth(const sample_maker& maker, int distance);
    static constexpr int most_kept = 8192;
    bool is_kept() const { return last < most_kept; }

private:
    static int last_of(int count) { return std::max(count, 2) - 1; }
    // Writes the samples of the steps that are remembered together. If they hardly differ, they share one colour: so
    // the colours of a page stay few enough for the caches of those who convert them.
    rip_status make_stretch(const sample_maker& maker, int32_t stretch, uint8_t* to) const;
    // Writes the sample of one step. The values are room for its colour.
    rip_status evaluate(const sample_maker& maker, int step, std::vector<float>& values, uint8_t* to) const;

    size_t size = 0;
    int last = 0;
    float start = 0, length = 0;
    int made_from = 0, made_to = -1; // These steps have been made, the ends included.
    std::vector<uint8_t> samples;
    int smooth_distance = 0; // is_smooth was last asked about this distance, and found this. Many marks share a ramp.
    bool smooth = false;

    // Unless all are kept, the samples belong to these stretches of this many steps; -1 stands for none.
    static constexpr int stretch_steps = 8;
    std::vector<int32_t> remembered;
};

// Returns the ramp of a shading, in which the colours between `from` and `to` are right. A page is drawn in many bands,
// so the ramp stays with the shading. Its other parameters must be the same each time.
rip_status shading_ramp(rip_context* ctx, const sample_maker& maker, float t0, float t1, int count,
                        std::shared_ptr<colour_ramp>& ramp, double from = 0, double to = 1);

class shading_rows {
public:
    shading_rows(rip_context* ctx, const shading_record& shading, const pixel_box& visible, dev_node* node, int bits,
                 bool whole);
    virtual ~shading_rows();
    shading_rows(const shading_rows&) = delete;
    shading_rows& operator=(const shading_rows&) = delete;

    rip_status run(); // After `again` a device has pushed a frame, and this is called once more after it.

protected:
    // This comes before the first row. It is called once more after `again`, and answers `handled` if there is nothing
    // to paint.
    virtual rip_status prepare() { return rip_status::ok; }
    // Fills the samples of the row that begins at device row y, and sets the bits of those that are painted in `mask`,
    // which comes clear.
    virtual rip_status fill_row(int32_t y, uint8_t* samples, uint8_t* mask) = 0;

    // Sets the bits of the painted pixels in device row y. It is called only where `masks_pixels` is set.
    virtual void mask_pixels(int32_t /*y*/, uint8_t* /*mask*/) {}

    static void paint_run(uint8_t* mask, int32_t from, int32_t to); // It sets a run of bits.
    // Moves the edges outwards, so that squares of this many pixels a side lie alike and whole in all bands, and
    // coincide with output pixels that average as many.
    void align_to_cells(int32_t side);
    // Lets each sample cover such a square.
    void use_cells(int32_t side);

    // These tell how many samples are in a row, and how many rows there are.
    int32_t columns() const { return (visible.x1 - visible.x0 + cell_width - 1) / cell_width; }
    int32_t rows() const { return (visible.y1 - visible.y0 + cell_height - 1) / cell_height; }

    rip_context* ctx;
    const shading_record& shading;
    pixel_box visible;
    int32_t cell_width = 1, cell_height = 1; // Each sample covers this many pixels.
    sample_maker maker;
    bool covers_all;           // The shading covers every pixel, so it needs no mask.
    bool masks_pixels = false; // The mask has a bit for each pixel, even where a sample covers several.

private:
    enum class stage : uint8_t { begin, rows, finished };

    int32_t mask_rows_in_row() const { return masks_pixels && !covers_all ? cell_height : 1; }
    rip_status begin_image();
    rip_status send_row();

    dev_node* node;
    stage at = stage::begin;
    image_record image{};
    colour_record colour{};
    std::vector<float> decode;
    std::vector<uint8_t> samples, mask;
    int32_t next = 0; // the next mask row
};

// Returns the part of the box that marks within these bounds can reach. It may be empty.
pixel_box shading_reach(const pixel_box& box, const device_box& marks);

// Sends the rows from a frame of their own.
rip_status shading_start(rip_context* ctx, std::unique_ptr<shading_rows> rows);

shading_painter paint_mesh; // It paints the types 4 to 7.

} // namespace rip

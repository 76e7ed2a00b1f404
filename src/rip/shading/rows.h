// A shading goes to the devices as an image with one sample for each device pixel, which is made row by row.
//
// Colours depend on the pixel alone, never on the band or the mark that shows it, so bands fit together.
#pragma once

#include "rip/images/image.h"
#include "rip/shading/shading.h"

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
    void put(const float* values, uint8_t* to) const;

    const shading_record& shading;
    int comps, bytes;
};

// A ramp holds the colours of a shading in equal steps of its parameter, from t0 to t1.
class colour_ramp {
public:
    // The steps between `from` and `to` are kept, unless they are too many.
    rip_status make(const sample_maker& maker, float t0, float t1, int count, double from = 0, double to = 1);
    // Writes the sample for a part of the way, which runs from 0 to 1. What isn't kept is worked out once more.
    rip_status put(double part, uint8_t* to) const {
        const int step = step_at(part);
        if (step < first || step >= end)
            return evaluate(step, to);
        std::memcpy(to, samples.data() + static_cast<size_t>(step - first) * size, size);
        return rip_status::ok;
    }
    // Does the same without a copy, for a ramp that was made in one piece and isn't long.
    const uint8_t* at(double part) const { return samples.data() + static_cast<size_t>(step_at(part)) * size; }

private:
    int step_at(double part) const {
        const double place = part * last + 0.5;
        return place > 0 ? static_cast<int>(std::min<double>(place, last)) : 0;
    }
    rip_status evaluate(int step, uint8_t* to) const;

    const sample_maker* maker = nullptr;
    size_t size = 0;
    float start = 0, length = 0;
    int last = 0;
    int first = 0, end = 0; // of the steps that are kept
    std::vector<uint8_t> samples;
    mutable std::vector<float> values;
};

// Evaluates the shading's functions at one point.
rip_status shading_colour(const shading_record& shading, const float* in, float* out);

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
    // Fills the pixels of device row y from visible.x0 to visible.x1, and sets their bits in `mask`, which comes clear.
    virtual rip_status fill_row(int32_t y, uint8_t* samples, uint8_t* mask) = 0;

    static void paint_run(uint8_t* mask, int32_t from, int32_t to); // It sets a run of bits.
    void repeat(uint8_t* to, const uint8_t* sample, int32_t count) const;

    rip_context* ctx;
    const shading_record& shading;
    pixel_box visible;
    sample_maker maker;
    bool covers_all; // The shading covers every pixel, so it needs no mask.

private:
    enum class stage : uint8_t { begin, rows, finished };

    rip_status begin_image();
    rip_status send_row();

    dev_node* node;
    stage at = stage::begin;
    image_record image{};
    colour_record colour{};
    std::vector<float> decode;
    std::vector<uint8_t> samples, mask;
    int32_t next = 0;
};

// Returns the part of the box that marks within these bounds can reach. It may be empty.
pixel_box shading_reach(const pixel_box& box, const device_box& marks);

// Sends the rows from a frame of their own.
rip_status shading_start(rip_context* ctx, std::unique_ptr<shading_rows> rows);

shading_painter paint_mesh; // It paints the types 4 to 7.

} // namespace rip

// A shading goes to the devices as an image with one sample for each device pixel, which is made row by row.
//
// Colours depend on the pixel alone, never on the band or the mark that shows it, so bands fit together.
#pragma once

#include "rip/images/image.h"
#include "rip/shading/shading.h"

#include <cmath>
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
    // Only the part of it between `from` and `to` has to be right.
    rip_status make(const sample_maker& maker, float t0, float t1, int count, double from = 0, double to = 1);
    const uint8_t* at(float part) const { // The part runs from 0 to 1.
        const float place = std::min(part * static_cast<float>(last) + 0.5F, static_cast<float>(last));
        return samples.data() + (place > 0 ? static_cast<size_t>(place) : 0) * size;
    }
    size_t size = 0;

private:
    int last = 0;
    std::vector<uint8_t> samples;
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

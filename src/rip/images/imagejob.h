// An image on its way from its data sources to the device chain.
#pragma once

#include "rip/graphics/colour.h"
#include "rip/graphics/image.h"
#include "rip/kernel/task.h"

#include <cstddef>
#include <memory>
#include <vector>

namespace rip {

struct ps_file;

// This tells how an image and its mask share the data sources.
enum class image_interleave : uint8_t {
    separate, // There is only one of them, or each has its own sources, the mask's first.
    samples,  // The first sample of each pixel is the mask's.
    rows,     // One source has the rows of both in turn.
};

// This tells what one component's samples become when Decode has been applied.
struct image_component {
    std::vector<uint8_t> table; // Samples of up to 8 bits are looked up here.
    float lo = 0, hi = 1;       // Deeper samples are mapped to this range.
    bool plain = true;          // The samples are only scaled to 8 or 16 bits.
};

struct image_source {
    ps_holder file;
    std::vector<uint8_t> data;
    size_t wanted = 0;
};

// image_setup makes the job and pushes the frame "@image", which runs it. The job plans a block of rows, reads it from
// the sources and delivers it row by row.
class image_job {
public:
    explicit image_job(rip_context* context) : ctx(context) {}
    ~image_job();
    image_job(const image_job&) = delete;
    image_job& operator=(const image_job&) = delete;

    ps_task run();
    bool survives_restore() const;

    rip_context* ctx;
    image_record record{};
    colour_record colour{}; // record.colour points here.

    image_params image{}, mask{}; // These describe the source. A missing part has the size 0.
    image_interleave interleave = image_interleave::separate;
    bool mask_paints_zeros = false;
    std::vector<image_source> sources;
    std::vector<image_component> components;
    std::vector<float> decode;               // record.decode
    std::vector<int32_t> key_low, key_high;  // the colour key in source samples, if there is one
    std::vector<uint32_t> scaled_key;        // record.key_low and key_range
    int32_t first_column = 0, first_row = 0; // The visible part begins here.
    int32_t mask_first_column = 0, mask_first_row = 0;
    bool from_document = false; // The data of a PDF image may be left unread.
    bool mends_rows = false;    // A last row without its end is completed.
    bool is_of_program = false; // PostScript draws it. Devices for documents tell themselves which rows are missing.

private:
    bool has_image() const { return image.height > 0 && image.width > 0; }
    bool has_mask() const { return mask.height > 0 && mask.width > 0; }
    size_t image_row_bytes() const;
    size_t mask_row_bytes() const { return (static_cast<size_t>(mask.width) + 7) / 8; }

    rip_status begin();
    bool plan_rows(); // Returns false when no rows are left.
    bool shows_no_more() const;
    // These two are called until they answer neither `again` nor input_wait. `handled` tells that the data have ended.
    rip_status read();
    rip_status end_damaged(const image_source& s);
    rip_status read_whole_mask();
    bool mend_row(image_source& s) const;
    void report_lost_rows() const;
    bool mask_precedes_image() const;
    size_t whole_mask_bytes() const { return mask_row_bytes() * static_cast<size_t>(mask.height); }
    rip_status wait(const cont_frame* top) const;
    rip_status deliver();
    ps_task drain(const image_source& s);
    void take_image_row(const uint8_t* data);
    void take_mask_row(const uint8_t* data);
    void take_mask_samples(const uint8_t* data);
    void make_key_mask(const uint8_t* data);
    void unpack(const uint8_t* data, size_t component, size_t step, size_t first_sample, size_t count, uint8_t* out,
                size_t out_step) const;

    bool begun = false, drops = false, lacks_rows = false;
    size_t source = 0;                     // the source that is read next
    ps_file* unended = nullptr;            // This filter still has to find the end of damaged data.
    int32_t image_rows = 0, mask_rows = 0; // the rows taken so far
    int32_t balance = 0;                   // This keeps an image and a mask of different heights in step.
    // The block that was read last has this many rows of each kind, and this many steps have been delivered.
    int32_t block_images = 0, block_masks = 0, delivered = 0;
    std::vector<uint8_t> samples, mask_bits;
};

} // namespace rip

// "@samples", the device that is put in front of another one when an image or blend comes in a space that devices don't
// take: Indexed, CIE-based, colorants without a plate, or samples with a Decode array. It hands on plain samples.
#pragma once

#include "rip/colour/cie.h"
#include "rip/functions/function.h"
#include "rip/graphics/colour.h"
#include "rip/graphics/device.h"

#include <memory>
#include <utility>
#include <vector>

namespace rip {

class sample_converter {
public:
    // `decode` is as in image_record. With `reduces`, 16-bit samples become 8-bit ones even if nothing else changes.
    // Returns `again` when procedures have to run first; the caller then begins once more.
    rip_status begin(rip_context* ctx, const colour_record& source, const float* decode, int bits, bool takes16,
                     bool reduces);
    void convert(const uint8_t* samples, int64_t count, uint8_t* out);
    // Returns what tint transforms took of the page's budget since this was last asked.
    uint64_t take_work() { return std::exchange(work, 0); }

    // After `begin`, these tell whether the samples change and what they become.
    bool converts = false;
    colour_record colour{};
    int32_t ncomps = 0, bits = 8;

private:
    int32_t inputs = 0, input_bits = 8, base_ncomps = 0;
    std::vector<float> scale;  // each input's minimum, and its step from one sample value to the next
    std::vector<float> lookup; // the base's components for each entry of an Indexed space
    int32_t last_entry = -1;
    std::shared_ptr<const function> tint;
    uint64_t work = 0;
    bool uses_cie = false;
    bool keeps_high_bytes = false; // Nothing else happens to the samples.
    cie_converter cie;
    std::vector<uint8_t> table; // For a single input of 8 bits, all 256 results are computed at the start.

    // Wider pixels go through a hash table of recent results, since images repeat their colours.
    struct remembered {
        uint64_t key;
        uint8_t out[8];
    };
    std::vector<remembered> recent;

    // Those that aren't remembered wait here, since a tint transform takes many together in less time than one by one.
    struct {
        struct run {
            size_t place, count;
        };
        std::vector<run> runs; // These pixels of the row are alike.
        std::vector<uint8_t> samples, results;
        std::vector<float> given, mixed; // what the tint transform takes and gives
    } waiting;

    size_t in_bytes() const { return static_cast<size_t>(inputs * input_bits / 8); }
    size_t out_bytes() const { return static_cast<size_t>(ncomps * bits / 8); }
    void convert_pixels(size_t count, const uint8_t* in, uint8_t* out);
    void mix_inks(size_t count, const uint8_t* in);
    void read_pixel(const uint8_t* in, float* values) const;
    void convert_waiting(uint8_t* row);
};

// Gives the base's components for each entry of an Indexed space. After `again`, the lookup procedure runs first, and
// the caller asks once more.
rip_status indexed_lookup_read(rip_context* ctx, const colour_record& source, std::vector<float>& lookup);

// True when samples in this colour need a converter in front of a device that paints.
bool samples_need_conversion(rip_context* ctx, const colour_record& colour);

// Tells whether the devices from this node on take samples of more than 8 bits.
bool dev_needs_no_reduction(const rip_context* ctx, const dev_node* node);
// Puts "@samples" in front of the node if the image or blend needs it there.
rip_status dev_colour_converters(rip_context* ctx, const image_record* operation, dev_node* node);

extern const dev_class sample_converter_device, sample_reducer_device;

} // namespace rip

// "@colourc" is the device in front of "@page" that converts every colour to the output's colorants by ICC profiles.
// While a mark passes, it replaces the current colour with the converted one; images and blends get converted samples.
#pragma once

#include "rip/colour/cms.h"
#include "rip/graphics/colour.h"
#include "rip/graphics/device.h"
#include "rip/graphics/path.h"
#include "rip/graphics/transparency.h"

#include <span>
#include <vector>

namespace rip {

// The map tells how the colours of one space reach the output.
struct colorant_map {
    enum way_t : uint8_t {
        as_is,      // The next devices paint them without a conversion.
        to_process, // They become colours of the output's process model.
        to_plates,  // They become DeviceN colours with the colorants in `plates`.
    } way = as_is;
    // This many components go through the profiles: 1, 3 or 4, or 0 when none do.
    int32_t family = 0;
    // Each colorant of a Separation or DeviceN colour has its channel in the family here, or the complement of its
    // place in `plates`, or `nowhere`.
    std::vector<int> place;
    std::vector<ps_value> plates; // The output's colorants, if anything is converted, precede the spots.
    static constexpr int nowhere = INT32_MAX;
};

class colour_manager {
public:
    cms_profile_table table;

    // These describe the output. It `separates` when an OutputFinal profile gives it colorants in place of a process
    // model.
    bool separates = false;
    bool takes16 = false, is8 = false; // Its samples have 16 bits, or 8.
    tr_blend_space blend{0, -1};       // A group's blending space replaces the output, unless its family is 0.
    int32_t output_family(const rip_context* ctx) const;
    std::span<const ps_value> output_colorants(const rip_context* ctx) const;
    int32_t output_profile() const; // Below 1 means the default.
    rip_status check_output(rip_context* ctx);

    // The converted current colour is kept. A mark converts it again when it isn't up to date.
    bool up_to_date = false;
    ps_value intent;        // It was converted with this rendering intent.
    bool converted = false; // `colour` replaces the current one.
    colour_record colour{};
    rip_status convert_current(rip_context* ctx);

    // This is the state of the image or blend that is passing.
    struct {
        bool open = false; // Its samples are being converted.
        colorant_map map;
        cms_route route;
        colour_record colour{}; // the colour space of the converted samples
        int bits = 8, ncomps = 0;
        std::span<const uint8_t> grays; // If there are any, samples of gray become these and not colours.
        bool keeps_samples = false;     // Each gray becomes itself.
        device_box seen{};              // The clip when it began. A device that masks it clips each of its rows anew.
        std::vector<uint8_t> row, gathered, process;
    } image;
    // Prepares for samples in this colour.
    rip_status begin_samples(rip_context* ctx, const colour_record& c, ps_value intent, int bits, int64_t pixels);
    // Lets gray samples stay gray on their way to red, green and blue planes, which then all get the same.
    void keep_gray(const rip_context* ctx);
    // Converts `count` pixels into image.row, where they begin at pixel `first`.
    void convert_samples(rip_context* ctx, const uint8_t* samples, int bits, int64_t count, size_t first = 0);

private:
    colorant_map map;
    std::vector<uint16_t> levels;
    std::vector<float> tints;

    void find_map(rip_context* ctx, const colour_record& c, colorant_map& found) const;
    void map_colorants(rip_context* ctx, std::span<const ps_value> names, colorant_map& found) const;
    bool is_rendered(const colour_record& c) const;
    // The profile that a colour of this family is expressed in. Below 1 means the default.
    int32_t source_profile(const colour_record& c, int32_t family) const;
};

extern const dev_class colour_manager_device;

} // namespace rip

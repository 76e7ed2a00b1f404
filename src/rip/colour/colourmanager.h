// "@colourc", the device in front of "@page" that brings every colour to the output's own colorants, and how the
// colorants of a colour map to them.
#pragma once

#include "rip/colour/cms.h"
#include "rip/graphics/device.h"
#include "rip/transparency/marks.h"

#include <span>
#include <vector>

namespace rip {

// How the colours of one space reach the output.
struct colorant_map {
    enum way_t : uint8_t {
        as_is,      // the next devices paint them without a conversion
        to_process, // as a colour of the output's process model
        to_plates,  // as a DeviceN colour over `plates`
    } way = as_is;
    int32_t family = 0;           // of what goes through the profiles: 1, 3, 4; 0: nothing does
    std::vector<int> place;       // Separation and DeviceN: each colorant's channel in the family, ~plate, or nowhere
    std::vector<ps_value> plates; // the output's colorants if anything is converted, then spots
    static constexpr int nowhere = INT32_MAX;
};

class colour_manager {
public:
    cms_profile_table table;
    bool is_managed() const { return table.valid || hook; }

    // The output. It may have colorants of its own, by an OutputFinal profile, in place of a process model.
    bool separates = false;
    bool takes16 = false, is8 = false;     // bits of its samples
    const cms_colour_hook* hook = nullptr; // not owned
    tr_blend_space blend{0, -1};           // of the group being painted, in place of the output; family 0: none
    int32_t output_family(const rip_context* ctx) const;
    std::span<const ps_value> output_colorants(const rip_context* ctx) const;
    int32_t output_profile() const; // below 1: the default
    rip_status check_output(rip_context* ctx);

    // The current colour. Marks convert it again when it isn't up to date.
    bool up_to_date = false;
    bool converted = false; // `colour` replaces the current one
    colour_record colour{};
    rip_status convert_current(rip_context* ctx);

    // An image or blend that is passing
    struct {
        bool open = false; // its samples are converted
        colorant_map map;
        cms_route route;
        colour_record colour{}; // of the converted samples
        int bits = 8, ncomps = 0;
        std::vector<uint8_t> row, gathered, process;
    } image;
    // Prepares for samples in this colour.
    rip_status begin_samples(rip_context* ctx, const colour_record& c, ps_value intent, int bits);
    // Into image.row.
    rip_status convert_samples(rip_context* ctx, const colour_record& c, const uint8_t* samples, int bits,
                               int64_t count);

private:
    colorant_map map;
    std::vector<uint16_t> levels;
    std::vector<float> tints;

    void find_map(rip_context* ctx, const colour_record& c, colorant_map& found) const;
    void map_colorants(rip_context* ctx, std::span<const ps_value> names, colorant_map& found) const;
    void add_hook_plates(colorant_map& found) const;
};

extern const dev_class colour_manager_device;

} // namespace rip

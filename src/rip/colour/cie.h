// CIE-based colours: the spaces, and the rendering dictionaries that lead from them to devices without profiles. `code`
// is always the space's code, such as cspace_cie_abc.
#pragma once

#include "rip/kernel/value.h"

#include <array>
#include <memory>
#include <span>

namespace rip {

struct colour_record;
struct ps_dict;

// Checks the dictionary of a CIE-based space and attaches its compiled form to it.
rip_status cie_check_space(rip_context* ctx, ps_value space, int code);
// Sets the levels of a colour: to XYZ when the page has a profile for that, and otherwise by way of the current colour
// rendering dictionary. Without values, it sets the space's initial colour. It returns `again` when procedures have to
// run first.
rip_status cie_colour_render(rip_context* ctx, colour_record& colour, std::span<const float> values, int code,
                             ps_value space, bool overprint, bool overprint_mode);
// Fills `ranges` with the minimum and the maximum of each component that the colour has, after an Indexed space's
// lookup. They are 0 and 1 but for CIE-based spaces.
void colour_component_ranges(rip_context* ctx, const colour_record& colour, std::span<float> ranges);

// Finds the CIE-based array beneath Indexed, Separation, DeviceN and Pattern spaces, or returns ps_no_value.
ps_value cie_find_space(ps_value space);

// Introduces the space to the page's colour management as a profile, so that colours can be blended in it. `profile`
// stays as it is when the page has none, or when the space isn't made of one curve for gray, or of one each for red,
// green and blue. It returns `again` when procedures have to run first, and is then called once more.
rip_status cie_register_profile(rip_context* ctx, ps_value space, int code, int32_t& profile);

// Converts many colours of one CIE-based space for the devices of the current graphics state.
class cie_converter {
public:
    // It returns `again` when procedures have to run first, and is then called once more. From then on the space and
    // the colour rendering dictionary may change or be freed.
    rip_status prepare(rip_context* ctx, ps_value space, int code);
    // Writes `components` results between 0 and 1. They are halved XYZ values, RGB light, or CMYK inks.
    void operator()(const float* values, float* out) const;
    // Writes the space's components within their ranges. Those that `values` lacks count as 0.
    void clamp(std::span<const float> values, float* clamped) const;
    int32_t components = 3;
    // This is the page's profile for XYZ or sRGB. Below 1 the results are the device's own colours.
    int32_t profile = -1;

private:
    std::shared_ptr<const struct cie_space_data> space;
    std::shared_ptr<const struct cie_rendering_data> rendering; // null when the results are XYZ values
    std::shared_ptr<const struct cie_stage> adapting;           // between white points, or null when they are the same
    std::array<float, 9> adaptation;
};

// Checks a colour rendering dictionary and attaches its compiled form to it.
rip_status cie_check_rendering(rip_context* ctx, ps_dict* rendering);
// The VM calls these when it frees the compiled forms.
bool cie_space_release(rip_context* ctx, ps_object* object);
bool cie_rendering_release(rip_context* ctx, ps_object* object);

} // namespace rip

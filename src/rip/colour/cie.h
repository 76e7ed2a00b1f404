// CIE-based colours: the spaces, and the rendering dictionaries that lead from them to devices without profiles.
#pragma once

#include "rip/kernel/value.h"

#include <array>
#include <span>

namespace rip {

struct colour_record;
struct ps_dict;

// The dictionary of a CIE-based space is sound; what follows from it is kept with it.
rip_status cie_check_space(rip_context* ctx, ps_value space, int code);
// The levels of a colour: as XYZ when the page has a profile for that, else by way of the current colour rendering
// dictionary. No values: the space's initial colour. `again` when procedures have to run first.
rip_status cie_colour_render(rip_context* ctx, colour_record& colour, std::span<const float> values, int code,
                             ps_value space, bool overprint, bool overprint_mode);
// (minimum, maximum) of each component.
void cie_component_ranges(rip_context* ctx, ps_value space, int code, float* ranges);

// The [ /CIEBased... dictionary ] inside a space, beneath Indexed, Separation, DeviceN and Pattern; null: none.
ps_value cie_find_space(ps_value space);

// Colours of one CIE-based space for the devices of the current state, many at a time.
class cie_converter {
public:
    // `again` when procedures have to run first: call it once more then. The space must outlive the converter.
    rip_status prepare(rip_context* ctx, ps_value space, int code);
    // Values of the space to 3 or 4 components of 0 to 1: XYZ (halved), light of RGB, or inks.
    void operator()(const float* values, float* out) const;
    int32_t components = 3;
    int32_t profile = -1; // the page's XYZ profile; else below 1

private:
    const struct cie_space_data* space = nullptr;
    const struct cie_rendering_data* rendering = nullptr;
    std::array<float, 9> adaptation;
};

// setcolorrendering's operand is sound.
rip_status cie_check_rendering(rip_context* ctx, ps_dict* rendering);
// Release routines.
bool cie_space_release(rip_context* ctx, ps_object* object);
bool cie_rendering_release(rip_context* ctx, ps_object* object);

} // namespace rip

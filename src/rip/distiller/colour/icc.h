// ICC profiles: those made from CIE-based spaces, and those that the job's parameters name.
#pragma once

#include "rip/kernel/value.h"

#include <string>

namespace rip {

struct cie_space_data;

// Makes a profile that gives the colours of the space; its inputs of 0 to 1 stand for the ranges of the space's
// components. `family` is a name such as "CIEBasedA", and goes into the profile's description.
std::string dist_icc_write(const cie_space_data& space, std::string_view family);

// Returns the bytes of the first profile for this many components that has the description, or none. It searches
// "%profiles%", "%ram%/icc_profiles" and the system's folders, in this order.
std::string dist_icc_find_profile(rip_context* ctx, std::u16string_view description, size_t components);

// Returns the signature of the data colour space in the header of such a profile.
inline std::string_view dist_icc_space_signature(size_t components) {
    if (components == 1)
        return "GRAY";
    return components == 3 ? "RGB " : "CMYK";
}

} // namespace rip

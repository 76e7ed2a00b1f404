// The duotones of image programs, which announce them by names in the dictionary stack.
#pragma once

#include "rip/kernel/value.h"

#include <optional>
#include <string>

namespace rip {

struct ps_array;

// Tells whether these colorants of a DeviceN space are those of the announced duotone.
bool duotone_has_inks(rip_context* ctx, ps_value colorants);

struct duotone {
    ps_value shown_space; // In this space the program gives the colours that the inks make. It is borrowed.
    std::string table;    // Each entry of the Indexed space is followed by that colour.
};
// Returns nothing when the Indexed space is not the announced one.
std::optional<duotone> duotone_of(rip_context* ctx, const ps_array& indexed);

} // namespace rip

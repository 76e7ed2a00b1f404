// The name under which a job keeps a font or a macro.
#pragma once

#include "drunvexa/pcl5in/basics.h"

#include <compare>

namespace DrunVexa::pcl5 {

// An ID is a number, or a string of any bytes.
struct ResourceId {
    static ResourceId fromNumber(int32_t number) { return {uint16_t(number), {}}; }
    static ResourceId fromString(CEDLString string) { return {0, std::move(string)}; }
    bool isString() const { return !string.empty(); }
    std::strong_ordering operator<=>(const ResourceId&) const = default;

    uint16_t number = 0;
    CEDLString string;
};
using FontKey = ResourceId;

} // namespace DrunVexa::pcl5

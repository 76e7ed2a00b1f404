// Control requests: what devices, the interpreter and the PDF reader ask of the device chain beyond its painting
// operations. A request travels down the chain until a device answers it. control.inc lists them.
//
// An answer is a status: ok, `handled` (which also means "yes" or "skip it"), or an error. A request that nobody
// answers ends with ok.
#pragma once

#include <cstdint>

namespace rip {

enum class control : int32_t {
#define ROW(name, number, page, cell) name = number,
#include "rip/graphics/control.inc"
#undef ROW
};

// What a display list does with a request while it records.
enum class list_use : uint8_t {
    pass,          // The devices behind it are asked at once.
    drop,          // Nobody wants to hear it when the list is played.
    record,        // It is sent when the list is played.
    record_colour, // So it is, and the colour is sent anew before the next mark.
    own,           // It concerns the list itself: see list_control (pagelist.cpp) and form_control (formlist.cpp).
};

} // namespace rip

// The records of the control requests by which the page model's adapter talks to the devices that write documents.
//
// An "SDK object" is the address of a counted object of the SDK (its IRCObject part). The engine only hands it back to
// its host, and the adapter keeps it alive until the request returns.
#pragma once

#include <cstdint>

namespace rip {

struct image_record;

// Around the content of a group that is a layer's or has a tag. A group that has both sends two brackets.
struct adapter_marks {
    bool begins;
    const void* details; // SDK object: of optional content, or of marked content
};

struct adapter_alternate {
    int32_t image; // its number
    bool default_for_printing;
    const void* layers; // SDK object, or null
};

// An image that was written before, and is painted again. A PostScript job first offers each image that will come
// again, under the number 0, just before it begins; after its end adapter_last_image tells the number that it was kept
// under.
struct adapter_image_repeat {
    int32_t number;
    const image_record* image; // its kind, sizes and matrix
};

} // namespace rip

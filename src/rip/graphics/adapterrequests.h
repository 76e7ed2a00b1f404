// The records of the control requests by which the page model's adapter talks to the devices that write documents.
//
// An "SDK object" is the address of a counted object of the SDK (its IRCObject part). The engine only hands it back to
// its host, and the adapter keeps it alive until the request returns.
#pragma once

#include <cstdint>

namespace rip {

struct image_record;

// This request is sent before and after the content of a group that belongs to a layer or has a tag.
struct adapter_marks {
    bool begins;
    // The SDK object that describes the optional content or the marked content.
    const void* details;
};

struct adapter_alternate {
    // The number of the image.
    int32_t image;
    bool default_for_printing;
    // The SDK object of the image's optional content, or null.
    const void* layers;
};

// This request paints an image again that was written before. A PostScript job first offers each image that will come
// again, under the number 0, just before it begins; after its end adapter_last_image tells the number that it was kept
// under.
struct adapter_image_repeat {
    int32_t number;
    // Only the kind, the sizes and the matrix of this record count.
    const image_record* image;
};

} // namespace rip

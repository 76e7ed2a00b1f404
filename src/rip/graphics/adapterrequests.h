// The records of the control requests by which the page model's adapter talks to the devices that write documents.
#pragma once

#include <cstdint>

namespace rip {

struct image_record;

// Stands for a counted object of the SDK (its IRCObject part). The engine only hands the pointer back to its host, and
// the adapter keeps the object alive until the request returns.
struct sdk_object;

// This request is sent before and after the content of a group that belongs to a layer or has a tag.
struct adapter_marks {
    bool begins;
    sdk_object* details; // It describes the optional content or the marked content.
};

struct adapter_alternate {
    // The number of the image.
    int32_t image;
    bool default_for_printing;
    sdk_object* layers; // the image's optional content, or null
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

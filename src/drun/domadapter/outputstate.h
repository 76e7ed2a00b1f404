// The output state holds what a job that writes PDF or PostScript tells the adapter beyond the page context, and what
// the adapter keeps from one page of such a job to the next. Pages die between calls, so nothing here is known by the
// address of a node.
#pragma once

#include "dom/domtypes.h"
#include "rip/graphics/matrix.h"

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace rip {
struct dist_form;
}

namespace DIZ {

namespace domadapter {
struct COutputFonts;
}

struct COutputState {
    // ----- set by the bridge
    bool unicodeRequired = false; // True if every glyph must get its Unicode.
    bool dilateMaskedImages = false;
    // The masks that the adapter makes are in this space. Null stands for DeviceGray.
    shared_ptr<IDOMColorSpace> graySpace;
    // A PostScript job counts how often it paints each image, by domHashImageBrush. Those that come again are kept.
    std::unordered_map<uint64_t, uint32_t> imageOccurrences;

    // ----- the adapter's own
    uint64_t pagesBegun = 0;
    std::unordered_map<uint64_t, int32_t> imageNumbers; // This has the device's number for each image key.
    // A picture of which a PDF job writes parts.
    struct CWrittenParts {
        std::unordered_set<uint64_t> keys; // These tell the parts from each other.
        uint64_t samples = 0;              // The parts have so many together.
    };
    std::unordered_map<uint64_t, CWrittenParts> imageParts;
    std::unordered_map<uint64_t, rip::dist_form*> capturedForms; // The keys are made of the forms' ids.
    // Paths that are resources are known by the hash of their look.
    std::unordered_map<uint64_t, rip::dist_form*> geometryForms;
    std::shared_ptr<domadapter::COutputFonts> fonts; // They are made when the first text is written.

    // ----- of one page
    struct CCapture {
        rip::dist_form* form;
        rip::rip_matrix toDevice;
    };
    std::vector<CCapture> captures; // These captures are open; the innermost is the last.
    struct CSoftMask {
        int32_t id;
        shared_ptr<IRCObject> source; // It keeps the objects alive whose addresses are in the key.
    };
    std::unordered_map<std::string, CSoftMask> softMasks;
};

// Returns a key that tells the image of a brush from others, wherever it is placed. It is 0 for a stencil, and for an
// image that can't be hashed.
uint64_t domHashImageBrush(const IDOMImageBrush& brush);

} // namespace DIZ

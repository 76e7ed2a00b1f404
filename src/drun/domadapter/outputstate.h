// What a job that writes PDF or PostScript tells the adapter beyond the page context, and what the adapter keeps from
// one page of such a job to the next. Pages die between calls, so nothing here is known by the address of a node.
#pragma once

#include "dom/domtypes.h"
#include "rip/graphics/matrix.h"

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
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
    bool unicodeRequired = false; // every glyph must get its Unicode
    bool dilateMaskedImages = false;
    shared_ptr<IDOMColorSpace> graySpace; // of the masks that the adapter makes; null: DeviceGray
    // PostScript: how often the job paints each image, by domHashImageBrush. Those that come again are kept.
    std::unordered_map<uint64_t, uint32_t> imageOccurrences;

    // ----- the adapter's own
    uint64_t pagesBegun = 0;
    std::unordered_map<uint64_t, int32_t> imageNumbers;          // the device's, by the images' keys
    std::unordered_map<uint64_t, rip::dist_form*> capturedForms; // by the forms' ids
    std::unordered_map<uint64_t, rip::dist_form*> geometryForms; // of paths that are resources, by their looks
    std::shared_ptr<domadapter::COutputFonts> fonts;             // made when the first text is written

    // ----- of one page
    struct CCapture {
        rip::dist_form* form;
        rip::rip_matrix toDevice;
    };
    std::vector<CCapture> captures; // that are open, the innermost last
    struct CSoftMask {
        int32_t id;
        shared_ptr<IRCObject> source; // keeps what the key has the addresses of
    };
    std::unordered_map<std::string, CSoftMask> softMasks;
};

// Tells the image of a brush from others, wherever it is placed; 0: it can't be told, or is a stencil.
uint64_t domHashImageBrush(const IDOMImageBrush& brush);

} // namespace DIZ

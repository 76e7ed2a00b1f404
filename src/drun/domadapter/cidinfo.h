// This finds the character collection of a font, so that a written file has CIDs that mean something to its readers.
#pragma once

#include "dom/resources/domfontopentype.h"

#include <optional>
#include <unordered_map>

namespace rip {
struct rip_context;
}

namespace DIZ::domadapter {

struct CCIDInfo {
    CEDLString registry = "Adobe", ordering = "Identity";
    uint32_t supplement = 0;
    std::unordered_map<uint16_t, uint16_t> cids; // The keys are glyph indices.
};

// The font's own CID map decides. A TrueType font without one that is made for one East Asian code page gets the CIDs
// of its characters. Any other font has no collection.
std::optional<CCIDInfo> domMakeCIDInfoForFont(rip::rip_context* ctx, IDOMFontOpenType& font, uint32_t faceIndex);

} // namespace DIZ::domadapter

// The character collection of a font, so that a written file has CIDs that mean something to its readers.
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
    std::unordered_map<uint16_t, uint16_t> cids; // by glyph
};

// By the font's own CID map; else, for a TrueType font that is made for one East Asian code page, by its characters.
std::optional<CCIDInfo> domMakeCIDInfoForFont(rip::rip_context* ctx, IDOMFontOpenType& font, uint32_t faceIndex);

} // namespace DIZ::domadapter

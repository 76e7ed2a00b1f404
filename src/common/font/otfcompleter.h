// Makes a complete OpenType file of a font program as documents embed it. The glyphs keep their numbers.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>
#include <map>
#include <span>
#include <vector>

namespace DIZ {

// Lengths are in font units.
struct CGlyphExtent {
    uint16_t advance = 0;
    int16_t leftBearing = 0;
    int16_t xMin = 0, yMin = 0, xMax = 0, yMax = 0; // all 0 for a blank or damaged glyph

    bool hasOutline() const { return xMin != xMax || yMin != yMax; }
};

struct CFontParts {
    // The program's own tables by their tags: those of an sfnt file, or 'CFF ' alone.
    std::map<uint32_t, std::span<const uint8_t>> tables;
    uint16_t unitsPerEm = 1000;
    std::vector<CGlyphExtent> glyphs;
    std::vector<std::span<const uint8_t>> outlines; // TrueType: each glyph's part of 'glyf'

    CEDLString name;
    bool bold = false, italic = false, fixedPitch = false;
    std::map<uint32_t, uint16_t> characters; // the glyph of each
    // TrueType outlines: a name for each glyph, which may be empty where the glyph's character shall name it. Without
    // any, the font has no glyph names.
    std::vector<CEDLString> glyphNames;
    bool isWhole = false; // it is no subset, so its own character map and layout tables hold
};

// Throws errFontProcessing when the tables of the outlines are missing or damaged.
CEDLString completeOpenTypeFont(const CFontParts& parts);

} // namespace DIZ

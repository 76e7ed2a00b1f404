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
    int16_t xMin = 0, yMin = 0, xMax = 0, yMax = 0; // The box is all 0 for a blank or damaged glyph.

    bool hasOutline() const { return xMin != xMax || yMin != yMax; }
};

struct CFontParts {
    // These are the program's own tables by their tags: those of an sfnt file, or 'CFF ' alone.
    std::map<uint32_t, std::span<const uint8_t>> tables;
    uint16_t unitsPerEm = 1000;
    std::vector<CGlyphExtent> glyphs;
    // A TrueType font has each glyph's part of 'glyf' here. That of a damaged glyph is empty.
    std::vector<std::span<const uint8_t>> outlines;

    CEDLString name;
    CEDLString postScript; // A CFF font carries this program along for PostScript interpreters.
    bool bold = false, italic = false, fixedPitch = false;
    std::map<uint32_t, uint16_t> characters; // This gives the glyph of each character.
    // A TrueType font may have a name for each glyph; an empty one is replaced by the name of the glyph's character. If
    // the list is empty, the font gets no glyph names.
    std::vector<CEDLString> glyphNames;
    bool isWhole = false; // True when the font is no subset, so its own character map and layout tables hold.
};

// Throws errFontProcessing when the tables of the outlines are missing or damaged.
CEDLString completeOpenTypeFont(const CFontParts& parts);
// Makes a font whose glyphs are all blank.
CEDLString makeBlankFont(uint16_t glyphCount);

} // namespace DIZ

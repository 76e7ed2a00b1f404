// The 80 scalable fonts that a printer has without any download.
#pragma once

#include "drunvexa/pclfonts/symbolsets.h"

#include "controller/streams/edlstream.h"

#include <map>
#include <span>

namespace DIZ {
class IDOMFontOpenType;
class IFontLibrary;
} // namespace DIZ

namespace DrunVexa {

// A row holds what font selection knows of a font.
struct CBuiltInFontRow {
    std::string_view name;
    std::string_view faceName; // The font has this second name.
    std::string_view file;     // This is one of our own faces, or else one of the installed base fonts.
    bool proportional;
    double width; // This is the width of the space in ems, and with a fixed pitch that of every character.
    uint16_t style;
    uint16_t typeface;
    int8_t strokeWeight;
    uint16_t symbolSet;  // A font with an encoding of its own has a symbol set, and text fonts have 0.
    uint64_t complement; // It has a bit for each collection of characters that the font lacks.
};

// Selection prefers the earlier row among equals.
std::span<const CBuiltInFontRow> getBuiltInFontTable();
// Finds a font by any of its names, which must match exactly. Returns null if there is none.
const CBuiltInFontRow* findBuiltInFontRow(std::string_view name);

// Returns the font file, which has TrueType or CFF outlines. Throws errFontNotFound for an unknown name.
shared_ptr<DIZ::IInputStream> findBuiltInPclFontByName(DIZ::IEDLClassFactory* factory, std::string_view name);

// Tells the loss of a character that the job has asked for by its Unicode value. Control codes and spaces are no loss.
void reportMissingCharacter(uint16_t character);

// This is the opened font of a row. It isn't thread-safe.
class CBuiltInFace {
public:
    // Throws errFontNotFound when the base fonts aren't installed.
    CBuiltInFace(DIZ::IEDLClassFactory* factory, const CBuiltInFontRow& row);
    ~CBuiltInFace();

    const CBuiltInFontRow& getRow() const { return m_row; }
    const shared_ptr<DIZ::IDOMFontOpenType>& getDOMFont() const { return m_font; }

    struct CGlyph {
        uint16_t index = 0;       // With 0 the font lacks the character. Its glyph 0 must not be drawn.
        char32_t character = ' '; // The text of a run has this character.
        double advance = 0;       // The advance is in ems.
    };
    // Finds a glyph by its Unicode value. A font with its own encoding also takes its codes, which are those below 256.
    const CGlyph& findGlyph(uint16_t character);

private:
    CGlyph lookUp(uint16_t character) const;

    const CBuiltInFontRow& m_row;
    shared_ptr<DIZ::IDOMFontOpenType> m_font;
    shared_ptr<DIZ::IFontLibrary> m_library;
    shared_ptr<IBuiltInSymbolSet> m_encoding; // Text fonts have none.
    std::map<uint16_t, CGlyph> m_glyphs;
};

} // namespace DrunVexa

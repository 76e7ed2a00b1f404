// Type 3 glyphs that are one bitmap, as most text from printer drivers is. Their outlines follow the edges of their
// dots, so the engine can draw and keep them like the glyphs of any other font.
#pragma once

#include "dom/geometry/domcompactgeometry.h"

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace DIZ {
class IDOMGlyph;
class IDOMType3Font;
} // namespace DIZ

namespace DIZ::domadapter {

// The bitmap glyphs of all fonts, numbered by what they look like: drivers download the same letters again and again,
// under other codes and into other fonts. Nothing of the page model is kept alive.
class CMaskGlyphs {
public:
    explicit CMaskGlyphs(IEDLClassFactory* factory) : m_factory(factory), m_outlines(1) {}

    // No number for a glyph that is missing, has colours or other content, or whose bitmap is damaged or very large.
    std::optional<uint32_t> findNumber(const IDOMType3Font& font, uint16_t glyph);
    // Moves, lines and closes in glyph space, to be filled by the non-zero rule; none for a blank glyph.
    const CDOMPointsList& getOutline(uint32_t number) const { return m_outlines[number]; }
    // About how much memory it all takes.
    size_t getByteCount() const { return m_byteCount; }

private:
    std::optional<uint32_t> numberByContent(const IDOMGlyph& glyph);

    IEDLClassFactory* const m_factory;
    std::vector<CDOMPointsList> m_outlines; // the first is that of blank glyphs
    std::unordered_map<std::string, std::optional<uint32_t>> m_byContent;
    std::unordered_map<uint64_t, std::optional<uint32_t>> m_byPlace; // by the font's identity and the glyph's index
    size_t m_byteCount = 0;
};

} // namespace DIZ::domadapter

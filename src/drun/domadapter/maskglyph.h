// Most text from printer drivers consists of Type 3 glyphs that are one bitmap each. They get outlines that follow the
// edges of their dots, so that the engine can draw and cache them like the glyphs of any other font.
#pragma once

#include "rip/fonts/dots.h"

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace DIZ {
class IDOMGlyph;
class IDOMType3Font;
class IEDLClassFactory;
} // namespace DIZ

namespace DIZ::domadapter {

// This numbers the bitmap glyphs of all fonts by what they look like, because drivers download the same letters again
// and again, under other codes and into other fonts. It keeps nothing of the page model alive.
class CMaskGlyphs {
public:
    explicit CMaskGlyphs(IEDLClassFactory* factory) : m_factory(factory), m_outlines(1) {}

    // A glyph has no number if it is missing, has colours or other content, or if its bitmap is damaged or very large.
    std::optional<uint32_t> findNumber(const IDOMType3Font& font, uint16_t glyph);
    // The outline lies in glyph space. A blank glyph's is empty.
    const rip::dot_outline& getOutline(uint32_t number) const { return m_outlines[number]; }
    // Returns about how much memory all glyphs take.
    size_t getByteCount() const { return m_byteCount; }

private:
    std::optional<uint32_t> numberByContent(const IDOMGlyph& glyph);

    IEDLClassFactory* const m_factory;
    std::vector<rip::dot_outline> m_outlines; // The first one is that of blank glyphs.
    std::unordered_map<std::string, std::optional<uint32_t>> m_byContent;
    // The keys are made of the font's identity and the glyph's index.
    std::unordered_map<uint64_t, std::optional<uint32_t>> m_byPlace;
    size_t m_byteCount = 0;
};

} // namespace DIZ::domadapter

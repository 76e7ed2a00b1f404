/*
 * Turns a Type 3 glyph into the number of an outline, by way of two maps. The first goes by font
 * and glyph index and saves looking at a known glyph again. Behind it, the second goes by the
 * bitmap's content, so that equal bitmaps share one number. Numbers index a vector that only
 * grows, so they stay valid.
 */
#include "drun/domadapter/maskglyph.h"

#include "dom/nodes/domglyph.h"
#include "dom/resources/domfonttype3.h"
#include "drun/engineterms.h"
#include "drun/glyphmask.h"

#include <span>
#include <utility>

namespace DIZ::domadapter {

static std::string makeKey(const CGlyphMask& mask) {
    const Matrix& m = mask.toGlyph;
    // The matrix counts too: the same dots at another scale need another outline.
    const double head[] = {double(mask.width), m.a, m.b, m.c, m.d, m.e, m.f};
    return std::string(reinterpret_cast<const char*>(head), sizeof head) + mask.rows;
}

std::optional<uint32_t> CMaskGlyphs::findNumber(const IDOMType3Font& font, uint16_t glyph) {
    constexpr size_t mostPlaces = 1 << 14;
    const uint64_t place = font.getIdentity() << 16 | glyph;
    if (const auto known = m_byPlace.find(place); known != m_byPlace.end())
        return known->second;
    if (!font.hasGlyphForID(glyph))
        return std::nullopt;
    // Only places are forgotten, after 16384 of them. Content still leads to the same numbers.
    if (m_byPlace.size() == mostPlaces)
        m_byPlace.clear();
    return m_byPlace[place] = numberByContent(*font.getGlyphForID(glyph));
}

std::optional<uint32_t> CMaskGlyphs::numberByContent(const IDOMGlyph& glyph) {
    if (!glyph.hasChildren())
        return 0;
    const std::optional<CGlyphMask> mask = findGlyphMask(m_factory, glyph);
    if (!mask)
        return std::nullopt;
    const auto [entry, isNew] = m_byContent.try_emplace(makeKey(*mask));
    if (!isNew)
        return entry->second;
    m_byteCount += entry->first.size();
    const std::span rows(reinterpret_cast<const uint8_t*>(mask->rows.data()), mask->rows.size());
    if (auto outline = rip::dot_outline::trace(rows, mask->width, mask->height, engineMatrix(mask->toGlyph))) {
        m_byteCount += outline->byte_count();
        entry->second = uint32_t(m_outlines.size());
        m_outlines.push_back(std::move(*outline));
    }
    return entry->second;
}

} // namespace DIZ::domadapter

#include "drunvexa/pclxlin/pxlboldfont.h"

#include "common/libfont/fontlibrary.h"
#include "common/libfont/glyphnames.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// A bitmap has a pixel for each user unit, unless an emboldened em would then be larger than this.
constexpr double mostPixelsPerEm = 1024;
// A glyph that is larger than this, in ems, is damaged.
constexpr double largestGlyph = 8;

} // namespace

CPxlEmboldenedFont::CPxlEmboldenedFont(const shared_ptr<IDrunVexa>& root, IPxlFont& font, double charSize,
                                       double boldValue)
    : m_root(root), m_font(font), m_outlines(font.getDOMFont()), m_charSize(charSize), m_boldValue(boldValue),
      m_glyphs(root) {
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(root.get());
    int32_t ascender, descender;
    library->getAscenderDescender(m_outlines, 0, ascender, descender);
    const double scale = charSize / library->getUnitsPerEm(m_outlines, 0);
    m_ascent = ascender * scale;
    m_descent = descender * scale;
}

bool CPxlEmboldenedFont::isMadeFrom(IPxlFont& font, double charSize, double boldValue) const {
    return &font == &m_font && font.getDOMFont() == m_outlines && charSize == m_charSize && boldValue == m_boldValue;
}

shared_ptr<IDOMGlyph> CPxlEmboldenedFont::makeGlyph(const CPxlGlyph& plain) const {
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(m_root.get());
    CGlyphIdentity identity{plain.index, plain.character, ".notdef"};
    if (plain.index != 0 && !getGlyphNameForUnicode(plain.character, identity.name, false))
        identity.name.clear();
    const Rect box = library->getGlyphMetrics(m_outlines, 0, plain.index).bounds;
    if (box.width <= 0 || std::max(box.width, box.height) > largestGlyph)
        return createDrawnGlyph(m_root.get(), identity, 0, nullptr);

    const double pixels = std::floor(std::clamp(m_charSize, 1.0, mostPixelsPerEm / (1 + 2 * m_boldValue)));
    const CGlyphBitmap bold = library->getGlyphBitmap(m_outlines, 0, plain.index, pixels, pixels, m_boldValue);
    CCharacterBitmap bitmap{bold.left, bold.top, uint16_t(bold.width), uint16_t(bold.rows), {}};
    std::vector<uint8_t> rows;
    for (const uint8_t* row = bold.bytes.begin(); row != bold.bytes.end(); row += bold.pitch)
        rows.insert(rows.end(), row, row + bitmap.getRowBytes());
    bitmap.rows = rows;
    const double dot = m_charSize / pixels;
    return createBitmapGlyph(m_root.get(), identity, bitmap.width * dot, bitmap, 0, {dot, dot});
}

std::optional<CPxlGlyph> CPxlEmboldenedFont::mapCharacter(uint16_t code, bool verticalSubstitution) {
    std::optional<CPxlGlyph> glyph = m_font.mapCharacter(code, verticalSubstitution);
    if (!glyph)
        return glyph;
    if (!m_glyphs.findGlyph(glyph->index))
        m_glyphs.setGlyph(makeGlyph(*glyph));
    // A turned Type 3 glyph hangs one em behind its origin and is centred by its advance. These offsets put it where
    // the plain glyph would be.
    if (glyph->verticalOffset)
        glyph->verticalOffset =
            Point{(m_ascent - 1) * 100, (m_glyphs.findGlyph(glyph->index)->getAdvance() / 2 + m_descent) * 100};
    return glyph;
}

} // namespace DrunVexa

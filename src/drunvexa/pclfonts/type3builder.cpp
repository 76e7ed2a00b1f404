/*
 * Turns character bitmaps and other drawings into glyphs of the page model and gathers them into a
 * Type 3 font. A bitmap becomes a rectangle filled through a one-bit mask, and createDrawnGlyph
 * wraps that or other content with its index, name, text and advance. CType3Builder keeps the
 * glyphs in m_glyphs and builds m_font from them on demand. While m_font exists and isn't frozen,
 * a glyph with a new index goes into both. A change that m_font can't take in drops it, and the
 * next getDOMFont builds another from the map.
 */
#include "drunvexa/pclfonts/type3builder.h"

#include "drunvexa/pclfonts/symbolsets.h"

#include "common/libfont/fontlibrary.h"
#include "common/pdfobjects/pdfobject.h"
#include "controller/streams/tempstore.h"
#include "dom/nodes/contentdetails.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

shared_ptr<IPDFArray> makeRealArray(std::initializer_list<double> numbers) {
    CEDLVector<shared_ptr<IPDFObject>> items;
    for (const double number : numbers)
        items.push_back(IPDFReal::create(number));
    return IPDFArray::create(items);
}

// Leads from the bitmap's columns and rows to glyph space. The bitmaps of a font that isn't portrait come turned.
Matrix placeBitmap(const CCharacterBitmap& bitmap, uint8_t orientation, Point dotSize) {
    // Each turn also mirrors, because rows run down while glyph space runs up. With left 2, top 10
    // and dots of size 1, the bitmap's first corner goes to (2, -10), and from there to (2, 10)
    // for orientation 0 or to (10, -2) for orientation 1.
    constexpr Matrix turns[] = {{1, 0, 0, -1}, {0, -1, -1, 0}, {-1, 0, 0, 1}, {0, 1, 1, 0}};
    const Matrix fromOrigin{dotSize.x, 0, 0, dotSize.y, bitmap.left * dotSize.x, -bitmap.top * dotSize.y};
    return concat(fromOrigin, turns[orientation < std::size(turns) ? orientation : 0]);
}

shared_ptr<IDOMBrush> createMaskBrush(IEDLClassFactory* factory, const CCharacterBitmap& bitmap, const Rect& area) {
    IDOMTrivialImage::Data data;
    data.space = IDOMColorSpaceDeviceGray::create(factory);
    data.width = bitmap.width;
    data.height = bitmap.height;
    data.bitsPerComponent = 1;
    data.rowBytes = uint32_t(bitmap.getRowBytes());
    data.samples = CEDLVector<uint8_t>(bitmap.rows.data(), uint32_t(bitmap.getByteCount()));
    const auto mask = createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data);
    return IDOMMaskedBrush::create(factory, mask, IDOMNullBrush::create(factory), emptyRect, area);
}

} // namespace

shared_ptr<IDOMGlyph> createDrawnGlyph(IEDLClassFactory* factory, const CGlyphIdentity& identity, double advance,
                                       const shared_ptr<IDOMNode>& content) {
    IDOMGlyph::Data data;
    data.glyphIndex = identity.index;
    data.characters = CEDLU32String(1, toTextCharacter(identity.character));
    data.glyphName = IFontLibrary::create(factory)->getGlyphName(
        identity.name.empty() ? "id" + std::to_string(identity.index) : identity.name);
    data.advance = advance;
    if (content)
        data.bounds = content->getBounds(true, true);
    const shared_ptr<IDOMGlyph> glyph = IDOMGlyph::create(factory, data);
    if (content)
        glyph->appendChild(content);
    return glyph;
}

shared_ptr<IDOMGlyph> createBitmapGlyph(IEDLClassFactory* factory, const CGlyphIdentity& identity, double advance,
                                        const CCharacterBitmap& bitmap, uint8_t orientation, Point dotSize) {
    // This must precede createMaskBrush, which takes getByteCount() bytes from the rows. A bitmap
    // 10 dots wide and 12 high needs 2 * 12 = 24.
    if (bitmap.rows.size() < bitmap.getByteCount())
        throwError(errFontProcessing);
    // With no width or no height there is nothing to draw, but the glyph keeps its advance.
    if (bitmap.getByteCount() == 0)
        return createDrawnGlyph(factory, identity, advance, nullptr);
    // The path and its brush are both laid out in dots, and one matrix then places them together.
    const Rect area{0, 0, double(bitmap.width), double(bitmap.height)};
    return createDrawnGlyph(factory, identity, advance,
                            IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, area),
                                                 createMaskBrush(factory, bitmap, area),
                                                 placeBitmap(bitmap, orientation, dotSize)));
}

void CType3Builder::setGlyph(const shared_ptr<IDOMGlyph>& glyph) {
    const uint16_t index = glyph->getGlyphIndex();
    const bool isNew = m_glyphs.insert_or_assign(index, glyph).second;
    uniteRect(m_box, glyph->getGlyphBounds());
    // An existing m_font has a glyph 0 already, if only the empty one from getDOMFont, so even the
    // first glyph 0 that is set needs another font.
    if (!isNew || index == 0 || m_frozen)
        m_font.reset();
    if (!m_font)
        return;
    addToDOMFont(glyph);
    writeBox();
}

void CType3Builder::removeGlyph(uint16_t index) {
    if (m_glyphs.erase(index))
        m_font.reset();
}

IDOMGlyph* CType3Builder::findGlyph(uint16_t index) const {
    const auto found = m_glyphs.find(index);
    return found == m_glyphs.end() ? nullptr : found->second.get();
}

// The result refers to m_font itself, so a caller that keeps the font across setGlyph or
// removeGlyph must copy the pointer.
const shared_ptr<IDOMType3Font>& CType3Builder::getDOMFont() {
    if (m_font)
        return m_font;
    IDOMType3Font::Data data;
    data.dictionary = IPDFDictionary::create(m_root.get(), 2);
    // The identity fits because the glyphs are drawn in ems.
    data.dictionary->put("FontMatrix", makeRealArray({1, 0, 0, 1, 0, 0}));
    data.factory = m_root.get();
    m_font = createFromRecord<IDOMType3Font>(m_root.get(), classid::CDOMType3Font, data, errUndefined);
    m_frozen = false;
    // The counts belong to the old font. If they stayed, its "A" would make the first "A" of this
    // one "A.1".
    m_nameCounts.clear();
    // This glyph isn't put into m_glyphs, so findGlyph(0) still returns null.
    if (!m_glyphs.contains(0))
        addToDOMFont(createDrawnGlyph(m_root.get(), {0, ' ', ".notdef"}, 0, nullptr));
    for (const auto& [index, glyph] : m_glyphs)
        addToDOMFont(glyph);
    writeBox();
    return m_font;
}

// Writers tell a font's glyphs apart by name, so a second "A" becomes "A.1".
void CType3Builder::addToDOMFont(shared_ptr<IDOMGlyph> glyph) {
    CEDLString name;
    glyph->getGlyphNameText(name);
    // The first glyph of a name gets 0 here and is added unchanged; a third "A" gets 2 and becomes
    // "A.2".
    if (const uint32_t namesakes = m_nameCounts[name]++) {
        IDOMGlyph::Data data = glyph->getData();
        data.glyphName = IFontLibrary::create(m_root.get())->getGlyphName(name + "." + std::to_string(namesakes));
        const shared_ptr<IDOMGlyph> renamed = IDOMGlyph::create(m_root.get(), data);
        // The children are cloned rather than moved, so that the glyph in m_glyphs keeps its
        // content for the next font.
        for (IDOMNode* child = glyph->firstChild(); child; child = child->nextSibling())
            renamed->appendChild(child->cloneTree(m_root.get()));
        glyph = renamed;
    }
    m_font->addGlyph(glyph);
}

void CType3Builder::writeBox() {
    // The entry holds two corners, not a size: a box at (1, -2), 10 wide and 12 high, is written
    // as 1, -2, 11, 10.
    const Rect box = m_box.isEmpty() ? Rect{} : m_box;
    m_font->getDictionary()->put("FontBBox", makeRealArray({box.x, box.y, box.x + box.width, box.y + box.height}));
}

} // namespace DrunVexa

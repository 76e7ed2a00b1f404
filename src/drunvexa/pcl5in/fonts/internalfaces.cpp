// The faces that a printer has without any download.
#include "drunvexa/pcl5in/fonts/faces.h"

#include "drunvexa/pcl5in/fonts/type3face.h"
#include "drunvexa/pclfonts/builtinfonts.h"
#include "drunvexa/pclfonts/lineprinter.h"

#include "common/libfont/fontlibrary.h"
#include "dom/resources/domfontopentype.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

constexpr double internalUnderlineDistance = 0.2;
// The printer's Courier is wider. Without its width, the lines of box drawing characters would have gaps.
constexpr double installedCourierWidth = 0.6;

// Only the two typefaces with a symbol set of their own are bound and numbered by its codes. If
// that set isn't found, the type falls back to eight bits. Courier's em grows with its column: a
// width of 0.603 gives a scale of 0.603 / 0.6 = 1.005. The dark Courier gets heavy strokes only at
// weight 0, so its bolder rows stay as they are.
Pcl5FaceInfo describeRow(const CBuiltInFontRow& row, eCourier courier) {
    constexpr uint16_t courierTypeface = 4099, symbolTypeface = 16686, boundDingbatsTypeface = 45358;
    const bool isBound = row.typeface == symbolTypeface || row.typeface == boundDingbatsTypeface;
    const SymbolSetPtr ownSet = isBound ? IPcl5SymbolSet::findBuiltIn(row.symbolSet) : nullptr;
    return {.kind = Pcl5FaceInfo::eKind::builtIn,
            .indexing = isBound ? eIndexing::code : eIndexing::unicode,
            .symbolSet = row.symbolSet,
            .symbolSetType = ownSet ? ownSet->getType() : eSymbolSetType::eightBit,
            .complement = row.complement,
            .typeface = row.typeface,
            .style = row.style,
            .strokeWeight = row.strokeWeight,
            .fixedPitch = !row.proportional,
            .width = row.width,
            .emScale = row.typeface == courierTypeface ? row.width / installedCourierWidth : 1,
            .underlineDistance = internalUnderlineDistance,
            .hasHeavyStrokes = courier == eCourier::dark && row.typeface == courierTypeface && row.strokeWeight == 0};
}

// The printer sizes its oldest faces in points of 0.01383 inch, so their text is a little narrower than their ems say.
// Jobs count on that: over a line it makes two points.
double getAdvanceScale(const CBuiltInFontRow& row) {
    constexpr uint16_t oldestVendor = 1; // in the top four bits of the typeface
    // The typeface 4099 has 1 in its top four bits, and 16686 has 4. The factor is about 0.9958,
    // which makes a line of 468 points about 466 points wide. Faces of fixed pitch keep their
    // advance, so that their columns stay in step.
    return row.proportional && row.typeface >> 12 == oldestVendor ? 0.01383 * 72 : 1;
}

class CPcl5BuiltInFont : public IPcl5UnderlyingFont {
public:
    CPcl5BuiltInFont(const shared_ptr<IDrunVexa>& root, const CBuiltInFontRow& row, const Pcl5FaceInfo& info)
        : IPcl5UnderlyingFont(info), m_root(root), m_row(row) {}

    // The clone gets the current m_info, but it loads its own face at its first use.
    FacePtr clone() const override { return std::make_shared<CPcl5BuiltInFont>(m_root, m_row, m_info); }

    // A space is no glyph here, so that it is as wide as a column, whatever the job has made that.
    Pcl5Character mapCharacter(uint16_t character, eTextPath) override {
        // This answers from the row alone, so a text of spaces doesn't load the face.
        if (character == 0 || character == ' ')
            return {.advance = m_row.width};
        const CBuiltInFace::CGlyph& glyph = getFace().findGlyph(character);
        // Only unbound faces report a character that they lack. In both cases the result has no
        // glyph to draw, but it still carries the advance of the glyph that was found.
        if (glyph.index == 0 && !m_info.isBound())
            reportMissingCharacter(character);
        return {glyph.index != 0, glyph.index, glyph.character, glyph.advance * getAdvanceScale(m_row)};
    }
    Rect getGlyphBounds(uint16_t glyph) override {
        // The matrix turns y around: bounds from 0 to 0.7 become -0.7 to 0.
        Rect bounds = IFontLibrary::create(m_root.get())->getGlyphMetrics(getDOMFont(), 0, glyph).bounds;
        transformRectBounds(Matrix{1, 0, 0, -1}, bounds);
        return bounds;
    }
    shared_ptr<IDOMFont> getDOMFont() override { return getFace().getDOMFont(); }
    void completeDOMFont() override {}

private:
    // The face is made at the first request and kept. Creating the whole list of internal faces
    // therefore loads none of them.
    CBuiltInFace& getFace() {
        if (!m_face)
            m_face.emplace(m_root.get(), m_row);
        return *m_face;
    }

    const shared_ptr<IDrunVexa> m_root;
    // This is a reference into the table of built-in fonts, so the table must outlive the face and
    // all of its clones.
    const CBuiltInFontRow& m_row;
    std::optional<CBuiltInFace> m_face;
};

// A bitmap face whose glyphs are added at the first mapped character. All its measures derive from
// the size of a dot in ems.
class CPcl5LinePrinterFont : public CPcl5Type3Face {
public:
    explicit CPcl5LinePrinterFont(const shared_ptr<IDrunVexa>& root)
        : CPcl5Type3Face(root, {.kind = Pcl5FaceInfo::eKind::linePrinter,
                                .indexing = eIndexing::unicode,
                                .symbolSet = symbolSetRoman8,
                                .fixedPitch = true,
                                .width = linePrinterCellWidth * dotSize,
                                .underlineDistance = internalUnderlineDistance,
                                .resolution = linePrinterResolution,
                                .bitmapHeight = linePrinterPointSize}) {}

    FacePtr clone() const override { return std::make_shared<CPcl5LinePrinterFont>(*this); }
    Pcl5Character mapCharacter(uint16_t character, eTextPath path) override {
        // The exchange returns the earlier value and sets the flag in one step, so the glyphs are
        // added once. This has to come before the lookup, or every character would be reported as
        // missing at first.
        if (!std::exchange(m_hasGlyphs, true))
            addLinePrinterGlyphs(m_root.get(), m_glyphs, dotSize);
        if (!m_glyphs.findGlyph(character))
            reportMissingCharacter(character);
        // The base class answers for a missing character, too, after the report.
        return CPcl5Type3Face::mapCharacter(character, path);
    }

private:
    // 72 / resolution is a dot in points, and dividing by the point size turns it into ems. A
    // resolution of 300 and a size of 8 points, for example, would give 0.24 / 8 = 0.03.
    static constexpr double dotSize = 72.0 / linePrinterResolution / linePrinterPointSize; // ems

    bool m_hasGlyphs = false;
};

} // namespace

// The faces come in the order of the table, with the line printer last. The choice of Courier only
// affects how describeRow fills in the rows.
std::vector<FacePtr> createInternalFaces(const shared_ptr<IDrunVexa>& root, eCourier courier) {
    std::vector<FacePtr> faces;
    for (const CBuiltInFontRow& row : getBuiltInFontTable())
        faces.push_back(std::make_shared<CPcl5BuiltInFont>(root, row, describeRow(row, courier)));
    faces.push_back(std::make_shared<CPcl5LinePrinterFont>(root));
    return faces;
}

} // namespace DrunVexa::pcl5

// The operators that choose a font, set its attributes, and draw text or add its outlines to the path.
#include "drunvexa/pclxlin/pxlparser.h"
#include "drunvexa/pclxlin/pxlsoftfont.h"

#include "drunvexa/pclfonts/softfontlosses.h"

#include "common/support/glyphsclusters.h"
#include "controller/losses.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

constexpr CLossKind lossFontReplaced{"font is missing and was replaced by Courier",
                                     "fonts are missing and were replaced by Courier"};
constexpr CLossKind lossBitmapOutline{"text in a bitmap font has no outline and was left out",
                                      "texts in bitmap fonts have no outlines and were left out"};

// ----- the font and its attributes

void useFont(CPxlParser& parser, IPxlFont* font, double charSize, int32_t symbolSet) {
    CPxlGraphicsState& state = parser.state();
    state.font = font;
    // A font keyed by Unicode needs the codes mapped through the set that the job asks for. Any
    // other font brings its own set, so the job's set is ignored and the codes go through the
    // Unicode one.
    state.symbolSet =
        parser.fonts.getSymbolSet(font->getSymbolSet() == symbolSetUnicode ? symbolSet : symbolSetUnicode);
    state.charSize = charSize;
    // A bitmap font has a fixed size, so the job's size gives way to the user units per dot: at
    // 600 units an inch and 300 dots an inch that is 2. A resolution of 0 can't be divided by and
    // gives 1.
    if (const std::optional<double> resolution = font->getResolution())
        state.charSize = *resolution == 0 ? 1 : parser.session.unitsPerInch.y / *resolution;
}

// Looks among the downloads visible at this point of the stream, then among the built-in fonts,
// and falls back to Courier. A damaged download is reported even if a built-in font takes its
// place. Trailing blanks are cut just for the messages, not for the lookups.
IPxlFont* findFont(CPxlParser& parser, const CEDLString& name) {
    if (IPxlFont* font = parser.fonts.findDownloadedFont(name, parser.session.fontSequence))
        return font;
    IPxlFont* const builtIn = parser.fonts.findBuiltInFont(name);
    const CEDLString shownName = name.substr(0, name.find_last_not_of(' ') + 1);
    if (parser.fonts.isDamaged(name))
        reportLoss(lostSoftFont, shownName);
    else if (!builtIn)
        reportLoss(lossFontReplaced, shownName);
    if (builtIn)
        return builtIn;
    return parser.fonts.findBuiltInFont("Courier");
}

// The size is 12 points.
void useAsDefaultFont(CPxlParser& parser, IPxlFont* font) {
    constexpr double inches = 12 / 72.0;
    useFont(parser, font, inches * parser.session.unitsPerInch.y, symbolSetRoman8);
}

void setFont(CPxlParser& parser) {
    CPxlAttributes& attributes = parser.attributes;
    if (attributes.has(PCLSelectFont)) {
        attributes.drop(PCLSelectFont);
        return useAsDefaultFont(parser, findFont(parser, "Courier"));
    }
    const CEDLString name = attributes.takeString(FontName);
    const double charSize = attributes.takeReal(CharSize), symbolSet = attributes.takeReal(SymbolSet);
    if (charSize < 0)
        parser.fail("SetFont: IllegalAttributeValue");
    if (symbolSet < 0)
        parser.fail("SetFont:: IllegalAttributeValue");
    // The cap comes before the cast, since a double too large for int32_t has no defined
    // conversion. So 70000 becomes 65535.
    useFont(parser, findFont(parser, name), charSize, int32_t(std::min<double>(symbolSet, UINT16_MAX)));
}

void setCharAngle(CPxlParser& parser) {
    const double angle = parser.attributes.takeReal(CharAngle);
    if (std::abs(angle) > 360)
        parser.fail("SetCharAngle: IllegalAttributeValue(CharAngle)");
    parser.state().charAngle = angle;
}

void setCharScale(CPxlParser& parser) { parser.state().charScale = parser.attributes.takeXY(CharScale); }
void setCharShear(CPxlParser& parser) { parser.state().charShear = parser.attributes.takeXY(CharShear); }

void setCharBoldValue(CPxlParser& parser) {
    const double value = parser.attributes.takeReal(CharBold);
    if (value < 0 || value > 1)
        parser.fail("SetCharBoldValue: IllegalAttributeValue(CharBoldValue)");
    parser.state().charBoldValue = value;
}

void setCharAttributes(CPxlParser& parser) {
    const uint32_t mode = parser.attributes.takeUInt(WritingMode);
    if (mode > 1)
        parser.fail("SetCharAttributes: IllegalAttributeValue");
    parser.state().verticalWriting = mode == 1;
}

// A single 1 anywhere in the array turns vertical substitution on, so {0, 1} does; an empty array
// turns it off.
void setCharSubMode(CPxlParser& parser) {
    const CPxlArray modes = parser.attributes.takeUIntArray(CharSubModeArray);
    double highest = 0;
    for (size_t i = 0; i < modes.size(); ++i)
        highest = std::max(highest, modes[i]);
    if (highest > 1)
        parser.fail("SetCharSubMode: IllegalAttributeValue");
    parser.state().verticalSubstitution = highest == 1;
}

// ----- text

enum class eTextUse { paint, outline };

// Collects characters into glyph runs. A run goes on as long as its glyphs follow each other from left to right.
class CTextWriter final : public IPxlOpenText {
public:
    // Copies the font, size and scale but refers to the rest of the state. moveTo must run here,
    // before a code is mapped, so that the glyphs are those for this point of the stream.
    CTextWriter(CPxlParser& parser, eTextUse use)
        : m_parser(parser), m_state(parser.state()), m_use(use), m_font(m_state.font), m_size(m_state.charSize),
          m_scale(m_state.charScale) {
        m_font->moveTo(parser.session.fontSequence);
        if (use == eTextUse::paint && m_font->getResolution()) {
            m_scale = {1, 1};
        } else if (use == eTextUse::paint && m_state.charBoldValue != 0) {
            // The emboldened font is asked for at the wanted size, so the size must not count
            // again in the run.
            m_font = &parser.fonts.getEmboldenedFont(*m_font, m_size, m_state.charBoldValue);
            m_size = 1;
        }
        m_baselineIsLevel = m_state.charAngle == 0 && m_state.charShear.y == 0 && !m_state.verticalWriting;
    }

    // The cursor moves by the spacing, which is in user units; the font's own advances play no part.
    void addCharacter(uint16_t code, const Point& spacing) override {
        const std::optional<CPxlGlyph> glyph =
            m_font->mapCharacter(m_state.symbolSet->mapToUnicode(code), m_state.verticalSubstitution);
        if (glyph)
            addGlyph(*glyph, spacing.x);
        // addGlyph reads the cursor, so the move comes after it. A code without a glyph moves the
        // cursor too, and ends the run.
        m_state.path.moveBy(spacing, m_state.ctm);
        if (!glyph || !m_baselineIsLevel || spacing.y != 0)
            finishRun();
    }

    // Under other raster operations it matters whether glyphs that overlap are painted at once.
    void followCursor() override {
        if (m_clusters->getCount() == 0)
            return;
        const Point cursor = m_state.path.getUserCurrentPoint(m_state.ctm);
        const bool isPlain = m_state.rop.code == ropCopyPaint || m_state.rop.code == ropSourceOrPaint;
        const bool slantMovesGlyph = m_state.charShear.x != 0 && cursor.y != m_origin.y;
        // A run can't step back to the left of its last glyph, and under a slant a glyph at
        // another height would shift sideways. Otherwise the last advance is fitted to the cursor:
        // with the origin at 100, the last glyph 30 from it and the cursor at 150, it becomes 20.
        if (!isPlain || slantMovesGlyph || cursor.x < m_origin.x + m_lastGlyphOffset)
            return finishRun();
        setLastAdvance(cursor.x - m_origin.x - m_lastGlyphOffset);
    }

    void finishRun() override {
        if (m_clusters->getCount() == 0)
            return;
        // Scale comes first, then shear, then rotation. The origin goes in after them so that it
        // isn't scaled or turned itself, and the ctm comes last.
        const Matrix shear{1, -m_state.charShear.y, -m_state.charShear.x, 1, 0, 0};
        Matrix transform =
            concat(concat(Matrix{m_scale.x, 0, 0, m_scale.y, 0, 0}, shear), makeRotation(m_state.charAngle));
        transform.e = m_origin.x;
        transform.f = m_origin.y;
        transform = concat(transform, m_state.ctm);
        // A transform without an inverse, as with a scale of 0, draws nothing; emitRun needs the
        // inverse for the brush. The clusters are cleared either way, so the next glyph sets a new
        // origin.
        if (Matrix inverse; invertMatrix(transform, inverse))
            emitRun(transform);
        m_clusters->clear();
    }

private:
    // Converts from user units. The page model takes such lengths as floats in text.
    float toHundredthsOfEm(double length, double scale) const {
        constexpr double largest = 1e9;
        // The run's transform applies the scale again, so it is divided out here: a length of 5 at
        // size 10 gives 50, or 25 with a scale of 2. The function text returns early for a size of
        // 0, which keeps it out of this division.
        return float(std::clamp(length / m_size * 100 / (scale == 0 ? 1 : scale), -largest, largest));
    }

    void setLastAdvance(double advance) {
        m_clusters->getCluster(m_clusters->getCount() - 1).glyphs[0].advance = toHundredthsOfEm(advance, m_scale.x);
    }

    void addGlyph(const CPxlGlyph& glyph, double advance) {
        const Point cursor = m_state.path.getUserCurrentPoint(m_state.ctm);
        if (m_clusters->getCount() == 0)
            m_origin = cursor;
        m_lastGlyphOffset = cursor.x - m_origin.x;
        CGlyphsCluster& cluster = m_clusters->appendNewCluster();
        cluster.codePoints.assign(1, glyph.character);
        CIndicesGlyph& entry = cluster.glyphs.emplace_back();
        entry.index = glyph.index;
        setLastAdvance(advance);
        // A later Text may go on at another height; the glyph then keeps its distance from the
        // run's origin. With the origin at y 200, the cursor at 190, size 20 and scale 1 that is
        // 50.
        if (cursor.y != m_origin.y)
            entry.vOffset = toHundredthsOfEm(m_origin.y - cursor.y, m_scale.y);
        // The flag covers the whole run, which works because a run in vertical writing ends after
        // one glyph. Its cursor is the origin, so the offsets below overwrite nothing.
        m_sideways = m_state.verticalWriting && glyph.verticalOffset;
        if (m_sideways) {
            entry.uOffset = float(glyph.verticalOffset->x);
            entry.vOffset = float(glyph.verticalOffset->y);
        }
    }

    void emitRun(const Matrix& transform) {
        IEDLClassFactory* factory = m_parser.getFactory();
        // The run's transform applies to the brush as well, so the brush gets the inverse to stay
        // put on the page.
        const auto fill = m_state.brush ? m_state.brush->getInverseTransformedBrush(factory, transform) : nullptr;
        const shared_ptr<IDOMGlyphs> run = IDOMGlyphs::create(factory, {}, m_size, {}, fill, m_font->getDOMFont(), 0,
                                                              IDOMGlyphs::eStyleNone, transform);
        run->setFromClusters(m_clusters);
        run->setSideways(m_sideways);
        if (m_use == eTextUse::paint) {
            m_parser.target.addGlyphs(m_state, run);
        } else if (m_font->getResolution()) {
            reportLoss(lossBitmapOutline);
        } else {
            m_font->complete();
            m_state.path.addGlyphs(*run->toPathNode()->getGeometry(), transform);
        }
    }

    CPxlParser& m_parser;
    CPxlGraphicsState& m_state;
    const eTextUse m_use;
    IPxlFont* m_font;
    double m_size;
    Point m_scale;
    bool m_baselineIsLevel;

    // The run that is being collected.
    const shared_ptr<IGlyphsClusters> m_clusters = IGlyphsClusters::create();
    Point m_origin;               // in user units
    double m_lastGlyphOffset = 0; // from there
    bool m_sideways = false;
};

CPxlArray takeSpacing(CPxlParser& parser, ePxlAttribute id, size_t characterCount) {
    // No array means a spacing of 0 for each code. A longer array is accepted and its tail
    // ignored; 3 values for 5 codes fail.
    const CPxlArray spacing = parser.attributes.has(id) ? parser.attributes.takeArray(id) : CPxlArray();
    if (spacing.size() != 0 && spacing.size() < characterCount)
        parser.fail("Text: IllegalArraySize");
    return spacing;
}

template<eTextUse use> void text(CPxlParser& parser) {
    const CPxlArray codes = parser.attributes.takeUIntArray(TextData);
    const CPxlArray xSpacing = takeSpacing(parser, XSpacingData, codes.size());
    const CPxlArray ySpacing = takeSpacing(parser, YSpacingData, codes.size());
    if (!parser.state().font)
        useAsDefaultFont(parser, parser.fonts.findBuiltInFont("Courier"));
    if (codes.size() == 0 || parser.state().charSize == 0)
        return;
    // When painting, the writer outlives the operator, so that a following Text can extend its
    // run.
    if (!parser.openText)
        parser.openText = std::make_unique<CTextWriter>(parser, use);
    IPxlOpenText& writer = *parser.openText;
    writer.followCursor();
    for (size_t i = 0; i < codes.size(); ++i) {
        if (codes[i] > UINT16_MAX)
            parser.fail("Text: Out of Range code");
        writer.addCharacter(uint16_t(codes[i]), {xSpacing.size() ? xSpacing[i] : 0, ySpacing.size() ? ySpacing[i] : 0});
    }
    // TextPath must have its outlines in the path when it ends. openText is emptied before the run
    // is finished, and the writer goes with this statement.
    if (use == eTextUse::outline)
        std::exchange(parser.openText, nullptr)->finishRun();
}

} // namespace

CPxlOperators getTextOperators() {
    constexpr int flags = ePxlInPage | ePxlChecked;
    // A writer that stayed open across a setter would go on with the font, size and scale it had
    // copied, so the setters go without ePxlKeepsText.
    static constexpr CPxlOperatorInfo rows[] = {
        {ePOSetFont, "SetFont", flags, setFont},
        {ePOSetCharAngle, "SetCharAngle", flags, setCharAngle},
        {ePOSetCharScale, "SetCharScale", flags, setCharScale},
        {ePOSetCharShear, "SetCharShear", flags, setCharShear},
        {ePOSetCharBoldValue, "SetCharBoldValue", flags, setCharBoldValue},
        {ePOSetCharAttributes, "SetCharAttributes", flags, setCharAttributes},
        {ePOSetCharSubMode, "SetCharSubMode", flags, setCharSubMode},
        {ePOText, "Text", flags | ePxlKeepsText, text<eTextUse::paint>},
        {ePOTextPath, "TextPath", flags, text<eTextUse::outline>, "Text"},
    };
    return rows;
}

} // namespace DrunVexa

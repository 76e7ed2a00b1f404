#include "transforms/fonts/hiddentext.h"

#include "transforms/formunpacker.h"
#include "transforms/framework/transformstate.h"

#include "common/font/otfcompleter.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/tttables.h"
#include "common/support/glyphsclusters.h"
#include "controller/attempt.h"
#include "controller/streams/edlstream.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domsfnt.h"
#include "drun/domadapter/transparencycheck.h"
#include "drunvexa/optionalcontent.h"

#include <array>
#include <cmath>
#include <map>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The pictures that take the text's place leave out the same layers.
bool isShown(const IOptionalContentDetails& layers) { return layers.isVisible(eOptionalContentNone, nullptr); }

// The em of a font with drawn glyphs may be a pixel, or the whole page. Readers tell words apart by the size of the
// letters, so the em becomes as high as those are.
double getEmOfDrawnGlyphs(const CEDLVector<IDOMGlyph::Data>& glyphs) {
    constexpr double lowest = 0.2, highest = 2, usualHeight = 0.7;
    double height = 0;
    for (const IDOMGlyph::Data& glyph : glyphs)
        height = std::max(height, glyph.bounds.height);
    return height == 0 || (height >= lowest && height <= highest) ? 1 : height / usualHeight;
}

// Readers look for the gaps between words by the own widths of the glyphs, so the font has blanks of all widths.
constexpr double widthStep = 0.02; // in ems
constexpr uint16_t mostSteps = 100;

uint16_t findBlank(double width) { return uint16_t(1 + std::min(std::round(width / widthStep), double(mostSteps))); }

CEDLString makeFontOfBlanks() {
    CFontParts parts;
    parts.name = "Blank";
    for (uint16_t glyph = 0; glyph <= findBlank(widthStep * mostSteps); ++glyph) {
        const auto width = uint16_t(std::lround(parts.unitsPerEm * widthStep * std::max(glyph - 1, 0)));
        parts.glyphs.push_back(
            {.advance = width, .leftBearing = 0, .xMin = 0, .yMin = -200, .xMax = int16_t(width), .yMax = 800});
    }
    parts.outlines.resize(parts.glyphs.size());
    Font::TTHeadTable head;
    parts.tables = {{Font::tagOf("head"), {head.pack(dizBigEndian), size_t(head.getPackedSize())}},
                    {Font::tagOf("glyf"), {}}};
    return completeOpenTypeFont(parts);
}

// One blank stands for all glyphs that show one text. The text begins `start` ems after the origin of the run.
shared_ptr<IGlyphsClusters> makeBlankClusters(const IDOMGlyphs& run, double em, double& start) {
    constexpr double perEm = 100; // of the units of advances
    // The glyphs of a Type 3 font are numbered by their codes, at which readers of PDF guess, too.
    const bool isDrawn = run.getFont()->getFontType() == eFontType3;
    const CEDLVector<IDOMGlyph::Data> glyphs = run.getGlyphData();
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters(), blanks = IGlyphsClusters::create();
    uint32_t next = 0;
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        const CGlyphsCluster& cluster = clusters->getCluster(i);
        const char32_t code = next < glyphs.size() ? glyphs[next].glyphIndex : 0;
        double width = 0, advance = 0;
        bool shows = false;
        for (uint32_t n = std::max(cluster.glyphs.size(), 1U); n > 0 && next < glyphs.size(); --n, ++next) {
            width += std::abs(glyphs[next].nominalAdvance) / em;
            advance += std::abs(glyphs[next].advance) / em * perEm;
            shows |= glyphs[next].bounds.width > 0 && glyphs[next].bounds.height > 0;
        }
        // A run has a space wherever it knows no character.
        CEDLU32String text = shows && cluster.codePoints == U" " ? CEDLU32String() : cluster.codePoints;
        if (text.empty() && shows && isDrawn && code > ' ' && code <= '~')
            text = code;
        if (!text.empty())
            blanks->appendCluster(
                {text, {{.index = findBlank(width), .advance = float(advance), .uOffset = {}, .vOffset = {}}}});
        else if (blanks->getCount())
            *blanks->getCluster(blanks->getCount() - 1).glyphs[0].advance += float(advance);
        else
            start += advance / perEm;
    }
    return blanks;
}

} // namespace

// ----- text that occurs several times

namespace {

// Runs of other lengths add up their advances differently, so places within one unit count as the same.
constexpr double placesPerPoint = 20;

// Calls `visit` with each letter and its place on the page, until that returns false.
template<class F> void forEachLetter(const IDOMGlyphs& run, const Matrix& matrix, F&& visit) {
    const CEDLVector<IDOMGlyph::Data> glyphs = run.getGlyphData();
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    double x = run.getOriginX();
    uint32_t next = 0;
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        const CGlyphsCluster& cluster = clusters->getCluster(i);
        if (const size_t letter = cluster.codePoints.find_first_not_of(U' '); letter != CEDLU32String::npos) {
            const Point place = matrix.map(x, run.getOriginY());
            const double column = std::round(placesPerPoint * place.x), row = std::round(placesPerPoint * place.y);
            if (!std::isfinite(column + row) || !visit(column, row, cluster.codePoints[letter]))
                return;
        }
        for (uint32_t n = std::max(cluster.glyphs.size(), 1U); n > 0 && next < glyphs.size(); --n, ++next)
            x += glyphs[next].advance * run.getFontRenderingEmSize();
    }
}

} // namespace

CPlacedTexts::CPlacedTexts() = default;
CPlacedTexts::~CPlacedTexts() = default;

void CPlacedTexts::add(const IDOMGlyphs& run, const Matrix& matrix) {
    m_newRuns.emplace_back(&const_cast<IDOMGlyphs&>(run), matrix);
}

bool CPlacedTexts::contains(const IDOMGlyphs& run, const Matrix& matrix) {
    for (const auto& [newRun, itsMatrix] : m_newRuns)
        attempt([&] { // Nobody can tell where the letters of a damaged font stand.
            forEachLetter(*newRun, itsMatrix, [this](double column, double row, char32_t letter) {
                m_letters.emplace(column, row, letter);
                return true;
            });
        });
    m_newRuns.clear();

    bool isKnown = false;
    const bool isSound = attempt([&] {
        forEachLetter(run, matrix, [&](double column, double row, char32_t letter) {
            isKnown = false;
            for (const int right : {0, -1, 1}) // Most letters stand right at their place.
                for (const int down : {0, -1, 1})
                    isKnown = isKnown || m_letters.contains({column + right, row + down, letter});
            return isKnown;
        });
    });
    return isSound && isKnown;
}

// ----- invisible text

struct CHiddenText::CCollector {
    explicit CCollector(CHiddenText& text) : maker(text), found(IDOMGroup::create(text.m_factory)) {}

    CHiddenText& maker;
    const shared_ptr<IDOMGroup> found;

    void collect(IDOMNode& node, const CTransformState& state) {
        if (isInHiddenLayer(node, isShown))
            return;
        if (node.getNodeType() == eNodeGlyphs) {
            const shared_ptr<IDOMGlyphs> run = maker.copyRun(static_cast<IDOMGlyphs&>(node), state.matrix);
            if (run && !m_texts.contains(*run, run->getRenderTransform())) {
                m_texts.add(*run, run->getRenderTransform());
                found->appendChild(run);
            }
            return;
        }
        if (node.getNodeType() == eNodeFormInstance) {
            auto& instance = static_cast<IDOMFormInstance&>(node);
            if (hasText(instance.getForm()))
                collect(*unpackFormInstance(maker.m_factory, instance), state);
            return;
        }
        const CTransformState within = state.forNode(node, {.linearPart = true, .translation = true});
        for (IDOMNode* child = node.firstChild(); child; child = child->nextSibling())
            collect(*child, within);
        if (node.getNodeType() == eNodeCharPathGroup)
            if (const shared_ptr<IDOMNode> content = static_cast<IDOMCharPathGroup&>(node).getClippedContent())
                collect(*content, within);
    }

private:
    // Forms within forms can stand for millions of marks, and mostly hold no text at all.
    bool hasText(const shared_ptr<IDOMForm>& form) {
        const auto [known, isNew] = m_formsWithText.try_emplace(form);
        if (isNew)
            known->second =
                form && containsNode(*form, [](IDOMNode& node) { return node.getNodeType() == eNodeGlyphs; });
        return known->second;
    }

    CPlacedTexts m_texts;
    std::map<shared_ptr<IDOMForm>, bool> m_formsWithText;
};

CHiddenText::CHiddenText(IEDLClassFactory* factory) : m_factory(factory) {}

CHiddenText::~CHiddenText() = default;

shared_ptr<IDOMFont> CHiddenText::getFont() {
    const std::lock_guard lock(m_lock);
    if (!m_font) {
        const CEDLString file = makeFontOfBlanks();
        m_font = IDOMFontOpenType::create(
            m_factory, IInputStream::createFromMemory(m_factory, file.data(), int64_t(file.size()), true, false));
    }
    return m_font;
}

// Returns null for a run without text.
shared_ptr<IDOMGlyphs> CHiddenText::copyRun(const IDOMGlyphs& run, const Matrix& matrix) {
    const shared_ptr<IDOMFont> font = run.getFont();
    const double em = font->getFontType() == eFontType3 ? getEmOfDrawnGlyphs(run.getGlyphData()) : 1;
    double start = 0;
    const shared_ptr<IGlyphsClusters> clusters = attempt([&] { return makeBlankClusters(run, em, start); });
    if (!clusters || clusters->getCount() == 0)
        return nullptr;
    const float black = 0;
    const double size = run.getFontRenderingEmSize() * em, along = run.getBidiLevel() % 2 ? -start : start;
    const shared_ptr<IDOMGlyphs> copy = IDOMGlyphs::create(
        m_factory, {}, size, {run.getOriginX() + size * along, run.getOriginY()},
        IDOMSolidColorBrush::createFromValues(m_factory, IDOMColorSpaceDeviceGray::create(m_factory), 1, &black),
        getFont(), 0, IDOMGlyphs::eStyleNone, concat(run.getRenderTransform(), matrix));
    copy->setFromClusters(clusters);
    copy->setInvisible(true);
    copy->setSideways(run.isSideways());
    copy->setBidiLevel(run.getBidiLevel());
    if (!run.getLanguage().empty())
        copy->setLanguage(run.getLanguage());
    return copy;
}

shared_ptr<IDOMNode> CHiddenText::copyFrom(IDOMNode& content) {
    CCollector collector(*this);
    collector.collect(content, {});
    if (!collector.found->hasChildren())
        return nullptr;
    return collector.found;
}

} // namespace DrunVexa

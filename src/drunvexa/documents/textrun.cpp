/*
 * Collects the text of a page's node tree as runs, each with its glyphs, its transform to the page
 * and measures of its font. extractTextRuns() starts a CTextExtractor at the root, which goes down
 * through children, brushes, masks and forms and carries the transform along. Each run it meets
 * becomes a CTextRun, which works out its bounds when first asked. The extractor's caches and work
 * budget last for one extraction.
 */
#include "drunvexa/textrun.h"

#include "drunvexa/stringconversion.h"

#include "common/libfont/fontlibrary.h"
#include "common/pdfobjects/pdfobject.h"
#include "controller/edlerror.h"
#include "controller/edllock.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/paint/domcolor.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domform.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domvisualbrush.h"
#include "platform/workbudget.h"
#include "transforms/fonts/hiddentext.h"
#include "transforms/framework/transformstate.h"

#include <limits>
#include <map>
#include <optional>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The measures are in ems.
struct CFontMeasures {
    double spaceWidth = 0;
    bool hasLineBox = false;
    double ascent = 0, descent = 0; // up from the baseline
};

// Estimates the width of a space and, except for Type 3 fonts, the line box. The space is a
// quarter of the font's height, or the advance of its space glyph if that is larger and
// believable. With an ascender of 800, a descender of -200 and 1000 units per em, the height is 1
// and the space at least 0.25. An advance of 0.278 replaces it, but one of 1 is not below the
// limit of 0.75 and is ignored.
CFontMeasures measureFont(IFontLibrary& library, const shared_ptr<IDOMFont>& font, uint32_t face) {
    CFontMeasures measures;
    double height = 0;
    if (const auto drawn = dynamicCast<IDOMType3Font>(font)) {
        const auto matrix = dynamicCast<IPDFArray>(drawn->getDictionary()->get("FontMatrix"));
        CEDLVector<double> m;
        // Type 3 fonts define their own glyph space. The length of the matrix's second row turns a
        // height into ems, and 0.001 stands in if the matrix is missing or malformed.
        const double scale = matrix && matrix->getNumbers(m) && m.size() == 6 ? std::hypot(m[2], m[3]) : 0.001;
        height = drawn->getBBox().height * scale;
        if (height <= 0) { // Many fonts have a box of zeros, which says nothing.
            Rect ink = emptyRect;
            for (const shared_ptr<IDOMGlyph>& glyph : drawn->getGlyphs())
                uniteRect(ink, glyph->getGlyphBounds());
            height = std::max(ink.height, 0.0);
        }
    } else {
        const double unitsPerEm = library.getUnitsPerEm(font, face);
        int32_t ascender = 0, descender = 0;
        library.getAscenderDescender(font, face, ascender, descender);
        measures = {0, true, ascender / unitsPerEm, descender / unitsPerEm};
        height = measures.ascent - measures.descent;
    }
    measures.spaceWidth = height / 4;
    // Some producers embed fonts whose glyphs are all one em wide, and rely on the document's widths.
    const double widest = measures.hasLineBox ? 0.75 * height : std::numeric_limits<double>::max();
    // Glyph 0 means that the font has no glyph for the space, and the estimate then stands.
    if (const uint16_t space = library.getGlyphForUnicode(font, face, U' '))
        if (const double advance = library.getGlyphMetrics(font, face, space).advance; advance < widest)
            measures.spaceWidth = std::max(measures.spaceWidth, advance);
    return measures;
}

class CTextRun : public ITextRun {
public:
    CTextRun(const shared_ptr<IDOMGlyphs>& glyphs, const Matrix& transform, const CFontMeasures& font)
        : m_glyphs(glyphs), m_transform(transform), m_font(font) {}

    CEDLWString getText() override { return m_glyphs->getUnicodeString(); }
    CEDLString getTextUtf8() override { return U16StringToU8String(getText()); }
    Matrix getTransform() const override { return m_transform; }
    Point getOrigin() override { return {m_glyphs->getOriginX(), m_glyphs->getOriginY()}; }

    Rect getBounds(bool ink) override {
        const Rect box = getInkBounds();
        if (ink || !m_font.hasLineBox)
            return box;
        // In the run's own space y grows downwards, so the ascent is subtracted from the baseline.
        // With a baseline at 100, a size of 10, an ascent of 0.8 and a descent of -0.2, the box
        // starts at 92 and is 10 high.
        return {box.x, getOrigin().y - m_font.ascent * getSize(), box.width,
                (m_font.ascent - m_font.descent) * getSize()};
    }
    // The corners go round from the top left by way of the top right, as seen in the run's own
    // space. Each is mapped by itself, so turned or skewed text keeps its true outline.
    std::array<Point, 4> getCorners(bool ink) override {
        const Rect box = getBounds(ink);
        const double right = box.x + box.width, bottom = box.y + box.height;
        return {m_transform.map(box.x, box.y), m_transform.map(right, box.y), m_transform.map(right, bottom),
                m_transform.map(box.x, bottom)};
    }

    std::vector<shared_ptr<ITextRun>> split() override {
        const shared_ptr<IDOMNode> pieces = m_glyphs->split();
        // Getting the same node back means that there was nothing to split, and the run returns
        // itself.
        if (pieces.get() == m_glyphs.get())
            return {shared_ptr<ITextRun>(this)};
        std::vector<shared_ptr<ITextRun>> runs;
        for (shared_ptr<IDOMNode> piece = pieces->getFirstChild(); piece; piece = piece->getNextSibling()) {
            const auto glyphs = dynamicCast<IDOMGlyphs>(piece);
            if (!glyphs)
                throwError(errUndefined);
            // The pieces lie in the same space and use the same font, so transform and measures
            // carry over.
            runs.push_back(new CRCObjectSingle<CTextRun>(glyphs, m_transform, m_font));
        }
        if (runs.empty())
            throwError(errUndefined);
        return runs;
    }

    double getSpaceWidth() const override { return m_font.spaceWidth; }
    double getSpaceWidthOnPage() override {
        // The length of the mapped x axis gives the scale along the line, whatever the rotation:
        // with a = 0 and b = 2 it is 2. The font size below uses the y axis in the same way.
        return getSize() * m_font.spaceWidth * std::hypot(m_transform.a, m_transform.b);
    }
    double getFontSizeOnPage() override { return getSize() * std::hypot(m_transform.c, m_transform.d); }
    shared_ptr<IDOMGlyphs> getGlyphs() const override { return m_glyphs; }

private:
    double getSize() const { return m_glyphs->getFontRenderingEmSize(); }

    Rect getInkBounds() {
        CEDLLock lock(m_lock);
        if (!m_inkBounds) {
            Rect box = m_glyphs->getBounds(false, false);
            // Text without ink still has a place, so it gets a box of no size at its origin.
            if (box.isEmpty())
                box = {getOrigin().x, getOrigin().y, 0, 0};
            // A lone space would otherwise have no width. The height stays as it is.
            if (box.width == 0 && getText() == u" ")
                box.width = m_font.spaceWidth * getSize();
            m_inkBounds = box;
        }
        return *m_inkBounds;
    }

    const shared_ptr<IDOMGlyphs> m_glyphs;
    const Matrix m_transform;
    const CFontMeasures m_font;
    CEDLCriticalSection m_lock; // guards what follows
    std::optional<Rect> m_inkBounds;
};

class CTextExtractor {
public:
    explicit CTextExtractor(IEDLClassFactory* factory) : m_library(IFontLibrary::create(factory)) {}

    // The state passed in is that of the parent. The node's own transform is added here, and its
    // parts and children all start from the result.
    void walk(IDOMNode* node, const CTransformState& around) {
        if (!node)
            return;
        // Each visit of a node is paid for, also when a form is shown again. That bounds content
        // whose forms multiply each other.
        if (!m_budget.spend(platform::work_budget::per_mark))
            throwError(errTooMuchWork, "text repeats without end");
        const CTransformState state = around.forNode(*node, {.linearPart = true, .translation = true});
        walkParts(*node, state);
        for (IDOMNode* child = node->firstChild(); child; child = child->nextSibling())
            walk(child, state);
    }

    std::vector<shared_ptr<ITextRun>> runs;

private:
    // Text that is filled and also stroked, or also clips, has a node for each. It counts once.
    void addRun(IDOMGlyphs& glyphs, const Matrix& m) {
        // Repeated text counts as well. Otherwise a form whose text had all been seen would be
        // taken for one without text.
        ++m_textsMet;
        // Only glyphs with a char path mode can be dropped as repeats. Plain text drawn twice at
        // one place gives two runs.
        const bool repeats = glyphs.getCharPathMode() && m_seen.contains(glyphs, m);
        // Every text is remembered, whatever its mode, so that a later node for its stroke or clip
        // is recognised.
        m_seen.add(glyphs, m);
        if (!repeats)
            runs.push_back(new CRCObjectSingle<CTextRun>(&glyphs, m, getMeasures(glyphs)));
    }

    // What a node has beside its children.
    void walkParts(IDOMNode& node, const CTransformState& state) {
        if (auto* glyphs = dynamic_cast<IDOMGlyphs*>(&node)) {
            addRun(*glyphs, state.matrix);
            walk(glyphs->getFill(), state);
            walk(glyphs->getOpacityMask(), state);
        } else if (const auto* path = dynamic_cast<IDOMPathNode*>(&node)) {
            // Brushes are followed because a visual brush or a soft mask can itself contain text.
            for (const shared_ptr<IDOMBrush>& brush : {path->getFill(), path->getStroke(), path->getOpacityMask()})
                walk(brush, state);
        } else if (const auto* group = dynamic_cast<IDOMTransparencyGroup*>(&node)) {
            walk(group->getOpacityMask(), state);
        } else if (const auto* outlines = dynamic_cast<IDOMCharPathGroup*>(&node)) {
            // Clipping outlines lead on to the content they clip. For the other kinds only the
            // brush of the stroke is followed, not the stroke path itself.
            if (outlines->getKind() == IDOMCharPathGroup::eClipping)
                walk(outlines->getClippedContent().get(), state);
            else if (const shared_ptr<IDOMPathNode> stroke = outlines->getStrokePath())
                walk(stroke->getStroke(), state);
        } else if (const auto* instance = dynamic_cast<IDOMFormInstance*>(&node)) {
            walk(instance->getOpacityMask(), state);
            walkForm(instance->getForm().get(), state);
        }
    }

    // Plans place their symbols by the thousand, and forms that show each other twice have no end.
    void walkForm(IDOMForm* form, const CTransformState& state) {
        // Whether a form has text does not depend on where it is placed, so one fruitless walk
        // settles it for all later instances.
        if (m_formsWithoutText.contains(form))
            return;
        const uint64_t textsBefore = m_textsMet;
        walk(form, state);
        // An unchanged count means that nothing below the form, nested forms included, had text.
        if (m_textsMet == textsBefore)
            m_formsWithoutText.insert(form);
    }

    void walk(const shared_ptr<IDOMBrush>& brush, const CTransformState& state) {
        if (const auto masked = dynamicCast<IDOMMaskedBrush>(brush)) {
            walk(masked->getSubBrush(), state);
        } else if (const auto visual = dynamicCast<IDOMVisualBrush>(brush)) {
            const Rect viewbox = visual->getViewbox(), viewport = visual->getViewport();
            // The brush maps its viewbox onto its viewport, and with an empty side in either there
            // is no usable scale.
            if (viewbox.width > 0 && viewbox.height > 0 && viewport.width > 0 && viewport.height > 0)
                walk(visual->getVisual().get(), state.forBrush(*brush, eBrushUseFill));
        } else if (const auto mask = dynamicCast<IDOMSoftMaskBrush>(brush)) {
            walk(mask->getTransparencyGroup().get(), state.forBrush(*brush, eBrushUseOpacityMask));
        }
    }

    // Each pair of font and face is measured once, as a Type 3 font may need all its glyphs
    // examined. The reference stays valid while other fonts are added, because a std::map does not
    // move its elements.
    const CFontMeasures& getMeasures(const IDOMGlyphs& glyphs) {
        const shared_ptr<IDOMFont> font = glyphs.getFont();
        const std::pair key{font.get(), glyphs.getFontFaceIndex()};
        if (!m_measures.contains(key))
            m_measures[key] = measureFont(*m_library, font, key.second);
        return m_measures[key];
    }

    const shared_ptr<IFontLibrary> m_library;
    std::map<std::pair<IDOMFont*, uint32_t>, CFontMeasures> m_measures; // the content keeps the fonts alive
    CPlacedTexts m_seen;
    uint64_t m_textsMet = 0;
    std::set<const IDOMForm*> m_formsWithoutText;
    platform::work_budget m_budget;
};

} // namespace

std::vector<shared_ptr<ITextRun>> extractTextRuns(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& content) {
    if (!factory || !content)
        throwError(errBadArguments);
    CTextExtractor extractor(factory);
    extractor.walk(content.get(), {});
    // The runs are a member of the extractor, so without std::move they would be copied.
    return std::move(extractor.runs);
}

} // namespace DrunVexa

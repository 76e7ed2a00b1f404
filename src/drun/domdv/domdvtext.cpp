#include "drun/domdv/domdvtext.h"

#include "drun/domdv/domdvinstance.h"

#include "common/libfont/fontlibrary.h"
#include "controller/edlerror.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclassid.h"
#include "dom/domproperties.h"
#include "rip/graphics/gstate.h"
#include "rip/pdf/fonts.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace DrunVexa {

using namespace DIZ;

namespace {

constexpr double perEm = 100; // of the units of advances

// A sideways run hangs its glyphs from the middle of their tops. The offsets move one to the document's origin.
void placeSideways(IEDLClassFactory* factory, const shared_ptr<IDOMFont>& font, const CDomDvFont::Character& character,
                   CIndicesGlyph& glyph) {
    const IDOMGlyph::Data usual = IFontLibrary::create(factory)->getSidewaysMetrics(font, 0, *glyph.index);
    constexpr double negligible = 1e-6;
    if (const double along = character.origin.y - usual.uOffset; std::abs(along) > negligible)
        glyph.uOffset = float(along * perEm);
    if (const double across = -character.origin.x / character.glyph.stretch - usual.vOffset;
        std::abs(across) > negligible)
        glyph.vOffset = float(across * perEm);
}

} // namespace

bool CTextRun::extend(const CTextRun& run) {
    const Matrix &m = matrix, &n = run.matrix;
    if (run.font != font || run.face != face || run.brush != brush || run.invisible != invisible ||
        run.sideways != sideways || run.alsoPainted != alsoPainted || run.overprint != overprint ||
        run.overprintMode != overprintMode || !(run.intent == intent) || run.deviceFunctions != deviceFunctions ||
        n.a != m.a || n.b != m.b || n.c != m.c || n.d != m.d)
        return false;
    Matrix inverse;
    if (!invertMatrix(m, inverse))
        return false;
    const Point start = inverse.map(n.e, n.f);
    constexpr double onBaseline = 1e-3, longest = 20;
    const double gap = start.x - end;
    if (std::abs(start.y) > onBaseline || gap > longest)
        return false;
    CGlyphsCluster& last = glyphs->getCluster(glyphs->getCount() - 1);
    float& advance = *last.glyphs[last.glyphs.size() - 1].advance;
    if (advance + gap * perEm < 0) // advances are never negative
        return false;
    advance += float(gap * perEm);
    for (uint32_t i = 0; i < run.glyphs->getCount(); ++i)
        glyphs->appendCluster(run.glyphs->getCluster(i));
    end = start.x + run.end;
    return true;
}

// ----- text objects

bool CDomDvTextState::keepsGroup() const {
    const CDomDevice& device = *m_instance.getDevice();
    return !m_closed && device.hasTransparency() && device.getTextKnockout();
}

IDOMNode* CDomDvTextState::findNode() {
    if (!keepsGroup())
        return nullptr;
    if (m_group && m_group->nextSibling()) // an opaque mark has come since, and the next one must lie over it
        interrupt();
    return m_group.get();
}

IDOMNode& CDomDvTextState::makeNode(IDOMNode& below) {
    if (!keepsGroup() || isInKnockoutGroup(below))
        return below;
    m_group = m_instance.createPlainGroup(true);
    below.appendChild(m_group);
    return *m_group;
}

void CDomDvTextState::close() {
    m_closed = true;
    interrupt();
}

// In the group of their text, glyphs take away all that lies beneath them. By an opacity that counts as shape they
// would take away only a part, and those of one string would show through each other. What such text itself leaves of
// the marks of a knockout group around it does depend on that shape.
static void knockOutWholly(IDOMNode& textGroup) {
    for (const IDOMNode* around = textGroup.parentNode(); around; around = around->parentNode())
        if (around->getNodeType() == eNodeTransparencyGroup &&
            static_cast<const IDOMTransparencyGroup*>(around)->getKnockout())
            return;
    const auto knockOut = [](const shared_ptr<IDOMNode>& mark) {
        if (isPropertySet(*mark, "AlphaIsShape", false))
            mark->setProperty("AlphaIsShape", PValue(false));
        return true;
    };
    textGroup.walkTree(knockOut, false, false); // A glyph that is drawn by a procedure may be a group of marks.
}

// A single mark has nothing to knock out, and pdftocairo 22.12 forgets the blend modes of marks in groups. Returns true
// if the mark has taken the group's place.
static bool replaceBySingleMark(const shared_ptr<IDOMNode>& group) {
    const IDOMNode* only = group.get();
    while (only && only->firstChild() == only->lastChild() &&
           (only == group.get() || only->getNodeType() == eNodeGroup))
        only = only->firstChild();
    if (!only || only == group.get() || only->getNodeType() == eNodeGroup)
        return false;
    IDOMNode& below = *group->parentNode();
    below.insertChild(group, group->extractChild(group->getFirstChild()), false);
    below.extractChild(group);
    return true;
}

void CDomDvTextState::interrupt() {
    if (m_group && !replaceBySingleMark(m_group))
        knockOutWholly(*m_group);
    m_group = nullptr;
}

void CDomDvInstance::beginText() { m_states.push_back(std::make_unique<CDomDvTextState>(*this)); }

void CDomDvInstance::endText() {
    flushText();
    for (size_t i = m_states.size(); i-- > 0;) {
        if (m_states[i]->getStateKind() != eStateText)
            continue;
        auto& text = static_cast<CDomDvTextState&>(*m_states[i]);
        if (text.isClosed())
            continue;
        text.close();
        if (i + 1 == m_states.size())
            m_states.pop_back();
        return;
    }
}

// ----- glyphs that are drawn where they stand

IDOMNode& CDomDvBuildcharType3GlyphState::makeNode(IDOMNode& below) {
    const CDomDevice& device = *m_instance.getDevice();
    if (!device.hasTransparency() || !(device.getTextKnockout() || m_isShapeOnly))
        return below;
    constexpr uint64_t bytesPerGroup = 300;
    keepForPage(device.getEngineContext(), bytesPerGroup);
    m_group = m_instance.createPlainGroup(m_isShapeOnly);
    below.appendChild(m_group);
    return *m_group;
}

void CDomDvBuildcharType3GlyphState::popState() {
    if (m_group)
        replaceBySingleMark(m_group);
    m_group = nullptr;
}

void CDomDvInstance::beginType3Glyph() { m_states.push_back(std::make_unique<CDomDvBuildcharType3GlyphState>(*this)); }

void CDomDvInstance::setGlyphMetrics(std::span<const float> numbers) {
    const auto isGlyph = [](const auto& state) { return state->getStateKind() == eStateType3Glyph; };
    if (const auto glyph = std::find_if(m_states.rbegin(), m_states.rend(), isGlyph);
        glyph != m_states.rend() && numbers.size() == numbersOfShape)
        static_cast<CDomDvBuildcharType3GlyphState&>(**glyph).setShapeOnly();
}

void CDomDvInstance::endType3Glyph() {
    if (!m_states.empty() && m_states.back()->getStateKind() == eStateType3Glyph)
        popState();
}

// ----- strings

void CDomDvInstance::flushText() {
    if (!m_text)
        return;
    const std::unique_ptr<CTextRun> run = std::move(m_text);
    constexpr uint64_t bytesPerRun = 500, bytesPerGlyph = 180; // those of a run that was measured and awaits its band
    keepForPage(m_context, bytesPerRun + run->glyphs->getCount() * bytesPerGlyph);
    run->node->setFromClusters(run->glyphs);
    m_marks.noteRun(run->node, run->glyphs);
    getTarget().appendChild(run->node);
}

// A field may hold thousands of lines of which its box shows a few.
bool CDomDvInstance::isClippedAway(const CTextRun& run) const {
    const rip::rip_path* const clip = m_context->gs->clip;
    if (!clip || !(clip->flags & rip::path_box_valid) || run.face->getFontType() == eFontType3)
        return false;
    const Matrix toDevice = concat(run.matrix, m_defaultMatrix);
    const auto isOutside = [&](double margin) { // in ems, around the baseline
        Rect bounds{-margin, -margin, run.end + 2 * margin, 2 * margin};
        transformRectBounds(toDevice, bounds);
        const rip::device_box& box = clip->box;
        return bounds.x > box.x1 || bounds.y > box.y1 || bounds.x + bounds.width < box.x0 ||
               bounds.y + bounds.height < box.y0;
    };
    double reach = 1; // Nearly all text is kept for this, so its glyphs needn't be measured.
    if (!isOutside(reach))
        return false;
    for (uint32_t i = 0; i < run.glyphs->getCount(); ++i)
        for (const CIndicesGlyph& glyph : run.glyphs->getCluster(i).glyphs)
            reach = std::max(reach, run.font->getReach(run.face, glyph.index.value_or(0)));
    constexpr double marginOfStyles = 1; // for emboldening, and for offsets of vertical text
    return isOutside(reach + marginOfStyles);
}

void CDomDvInstance::addRun(CTextRun& run) {
    if (m_device->getHost().onlyDraws && isClippedAway(run))
        return;
    if (m_text && m_text->extend(run))
        return;
    flushText();
    run.node = createGlyphRun(run);
    m_text = std::make_unique<CTextRun>(std::move(run));
}

// Calls add(run) for each stretch of glyphs that one run can hold.
template<class F>
void CDomDvInstance::layOutText(const rip::pdf_text_run& run, const shared_ptr<CDomDvFont>& font, F&& add) {
    const rip::pdf_font_data& data = *run.font;
    const Matrix matrix = concat(toMatrix(run.matrix), m_inverseDefaultMatrix);
    if (!(matrix.determinant() != 0))
        return;
    const bool vertical = data.codes && data.codes->vertical;
    const rip::gstate& gs = *m_context->gs;
    CTextRun next;
    float stretch = 1;
    const auto start = [&](double at, const shared_ptr<IDOMFont>& face) {
        next = {.font = font,
                .face = face,
                .brush = run.outlines ? m_device->getBlack() : m_brush,
                .invisible = run.invisible,
                .sideways = vertical,
                .alsoPainted = run.also_painted,
                .overprint = gs.overprint(),
                .overprintMode = gs.overprint_mode(),
                .intent = gs.rendering_intent,
                .deviceFunctions = m_device->getDeviceFunctions().getVersion(*m_device),
                .matrix =
                    concat(vertical ? Matrix{0, -1, stretch, 0, 0, -at} : Matrix{stretch, 0, 0, 1, at, 0}, matrix),
                .glyphs = IGlyphsClusters::create(),
                .node = nullptr};
    };
    const auto finish = [&] {
        if (next.glyphs && next.glyphs->getCount())
            add(next);
        next.glyphs = nullptr;
    };
    double at = 0; // where the next glyph starts, in ems along the line
    for (std::span<const uint8_t> rest = run.text; !rest.empty();) {
        const CDomDvFont::Character c = data.next(rest);
        rest = rest.subspan(std::max<size_t>(c.nbytes, 1));
        const shared_ptr<IDOMFont>& face = font->getFaceOf(*m_device, data, c);
        if (!next.glyphs || stretch != c.glyph.stretch || next.face != face) {
            finish();
            stretch = c.glyph.stretch;
            start(at, face);
        }
        const double spacing = run.character_spacing + (c.nbytes == 1 && c.code == 32 ? run.word_spacing : 0);
        const double advance = vertical ? -(c.advance.y + spacing) : c.advance.x + spacing;
        at += advance;

        CIndicesGlyph glyph;
        glyph.index = next.face ? font->useGlyph(data, c) : std::nullopt;
        if (glyph.index) {
            const double length = std::max(advance, 0.0) / (vertical ? 1 : stretch);
            glyph.advance = float(length * perEm);
            if (vertical)
                placeSideways(m_factory, next.face, c, glyph);
            CEDLU32String text = font->getUnicode(c.code, c.cid, c.nbytes);
            CGlyphsCluster* cluster = nullptr;
            if (text.empty() && !m_device->getHost().onlyDraws) {
                text = font->getPlaceholder(data, c);
                const uint32_t count = next.glyphs->getCount();
                if (text == CDomDvFont::zeroWidthSpace) {
                    // A letter that adds nothing to the text belongs to the one before it, if that has any.
                    CGlyphsCluster* const before = count ? &next.glyphs->getCluster(count - 1) : nullptr;
                    if (before && !before->codePoints.empty() && before->codePoints != U" ")
                        cluster = before;
                }
            }
            if (!cluster) {
                cluster = &next.glyphs->appendNewCluster();
                cluster->codePoints = text;
            }
            cluster->glyphs.push_back(glyph);
            next.end += length;
        }
        // A run has no gaps, and never goes backwards.
        if (!glyph.index || advance < 0)
            finish();
    }
    finish();
}

bool CDomDvInstance::showText(const rip::pdf_text_run& run) {
    if (m_states.empty())
        throwError(errUndefined);
    const rip::pdf_font_data& data = *run.font;
    if (m_paintsNothing && !run.invisible && !run.outlines && !data.type3)
        return true;
    const shared_ptr<CDomDvFont> font = m_device->getFont(data);
    if (run.outlines) {
        noteOutlineText(run, font);
        return true;
    }
    if (!font->getDOMFont())
        return false;
    rip::pdf_text_run shown = run;
    for (size_t i = 0; data.type3 && i < run.text.size(); ++i) {
        if (!font->hasGlyph(data, run.text[i]))
            return false;
        // An invisible run keeps the characters of what the engine draws. Glyphs may have colours of their own also
        // where the text has none.
        shown.invisible |= m_paintsNothing || font->isDrawnInPlace(run.text[i]);
    }
    const bool isComplete = shown.invisible == run.invisible;
    layOutText(shown, font, [this](CTextRun& next) { addRun(next); });
    return isComplete;
}

// ----- text that is stroked, or clips

void CDomDvInstance::noteOutlineText(const rip::pdf_text_run& run, const shared_ptr<CDomDvFont>& font) {
    std::unique_ptr<COutlineText>& text = run.clips ? m_clippingText : m_strokedText;
    if (!text || !text->isOf(run.outlines))
        text = std::make_unique<COutlineText>(m_context, run.outlines);
    text->complete &= bool(font->getDOMFont());
    layOutText(run, font, [&runs = text->runs](CTextRun& next) {
        if (runs.empty() || !runs.back().extend(next))
            runs.push_back(std::move(next));
    });
}

shared_ptr<IDOMCharPathGroup> CDomDvInstance::takeCharPathGroup(bool clips) {
    std::unique_ptr<COutlineText>& noted = clips ? m_clippingText : m_strokedText;
    if (!noted || !noted->isOf(&m_path.getEnginePath()))
        return nullptr;
    const std::unique_ptr<COutlineText> text = std::move(noted);
    if (!text->complete || text->runs.empty())
        return nullptr;
    IDOMCharPathGroup::Data data;
    data.kind = clips ? IDOMCharPathGroup::eClipping : IDOMCharPathGroup::eStroked;
    const auto group = createFromRecord<IDOMCharPathGroup>(m_factory, classid::CDOMCharPathGroup, data);
    for (const CTextRun& run : text->runs) {
        const shared_ptr<IDOMGlyphs> node = createBareGlyphRun(run, run.brush);
        node->setCharPathMode(true);
        node->setFromClusters(run.glyphs);
        group->appendChild(node);
    }
    return group;
}

void CDomDvInstance::placeStrokedText(const shared_ptr<IDOMCharPathGroup>& text) {
    IDOMNode* target = &getTarget();
    if (!m_device->hasTransparency()) {
        target->appendChild(text);
        return;
    }
    // Fill and stroke of one string are composited together, unless the whole text object is.
    const auto* filled = dynamic_cast<const IDOMGlyphs*>(target->lastChild());
    const auto& stroked = static_cast<const IDOMGlyphs&>(*text->firstChild());
    if (filled && !m_device->getTextKnockout() && !isInKnockoutGroup(*target) &&
        filled->getRenderTransform() == stroked.getRenderTransform() && filled->getIndices() == stroked.getIndices()) {
        const shared_ptr<IDOMNode> both = createPlainGroup(true);
        both->appendChild(target->extractChild(target->getLastChild()));
        target->appendChild(both);
        target = both.get();
    }
    const shared_ptr<IDOMTransparencyGroup> group = createPlainGroup(false);
    applyGroupTransparency(*group, false);
    if (!m_device->getTextKnockout())
        group->setProperty("TextKnockout", PValue(false));
    group->appendChild(text);
    target->appendChild(group);
}

// ----- nodes

shared_ptr<IDOMGlyphs> CDomDvInstance::createBareGlyphRun(const CTextRun& run, const shared_ptr<IDOMBrush>& brush) {
    // Glyph runs have their y axis downward.
    const Matrix matrix = concat(Matrix{1, 0, 0, -1, 0, 0}, run.matrix);
    shared_ptr<IDOMGlyphs> node =
        IDOMGlyphs::create(m_factory, CEDLWString(), 1, {0, 0}, brush->getInverseTransformedBrush(m_factory, matrix),
                           run.face, 0, IDOMGlyphs::eStyleNone, matrix);
    if (run.sideways)
        node->setSideways(true);
    return node;
}

shared_ptr<IDOMGlyphs> CDomDvInstance::createGlyphRun(const CTextRun& run) {
    const CDomDevice& device = *m_device;
    shared_ptr<IDOMGlyphs> node = createBareGlyphRun(run, run.invisible ? m_device->getBlack() : run.brush);
    if (run.invisible) {
        node->setInvisible(true);
        return node;
    }
    if (device.hasTransparency()) {
        node->setFill(withOpacity(node->getFill(), device.getFillAlpha()));
        node->setBlendMode(device.getBlendMode());
        node->setOpacityMask(getAdjustedSoftMask(node->getRenderTransform()));
    }
    if (device.getAlphaIsShape())
        node->setProperty("AlphaIsShape", PValue(true));
    // The glyphs of this run are composited with each other where they overlap.
    if (device.hasTransparency() && !device.getTextKnockout())
        node->setProperty("TextKnockout", PValue(false));
    if (run.overprint) {
        node->setOverprint(true);
        node->setOverprintMode(run.overprintMode);
    }
    applyGraphicsStateParameters(*node);
    return node;
}

} // namespace DrunVexa

#include "drun/domdv/domdvtext.h"

#include "drun/domdv/domdvinstance.h"

#include "controller/edlerror.h"
#include "dom/dombrush.h"
#include "dom/domproperties.h"
#include "rip/graphics/gstate.h"
#include "rip/pdf/fonts.h"

#include <cmath>

namespace DrunVexa {

using namespace DIZ;

namespace {

constexpr double perEm = 100; // of the units of advances

Matrix toMatrix(const rip::rip_matrix& m) { return {m.a, m.b, m.c, m.d, m.tx, m.ty}; }

} // namespace

bool CTextRun::extend(const CTextRun& run) {
    const Matrix &m = matrix, &n = run.matrix;
    if (run.font != font || run.face != face || run.brush != brush || run.invisible != invisible ||
        run.overprint != overprint || run.overprintMode != overprintMode || !(run.intent == intent) || n.a != m.a ||
        n.b != m.b || n.c != m.c || n.d != m.d)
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

IDOMNode& CDomDvTextState::getTarget() {
    const CDomDevice& device = *m_instance.getDevice();
    if (m_closed || !device.hasTransparency() || !device.getTextKnockout())
        return getTargetBelow();
    if (!m_group) {
        m_group = IDOMTransparencyGroup::create(device.getClassFactory(), Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                nullptr, false, true);
        getTargetBelow().appendChild(m_group);
    }
    return *m_group;
}

void CDomDvTextState::close() {
    m_closed = true;
    interrupt();
}

void CDomDvTextState::interrupt() {
    const IDOMNode* only = m_group.get();
    while (only && only->firstChild() == only->lastChild() &&
           (only == m_group.get() || only->getNodeType() == eNodeGroup))
        only = only->firstChild();
    // A single mark has nothing to knock out.
    if (only && only != m_group.get() && only->getNodeType() != eNodeGroup) {
        IDOMNode& below = *m_group->parentNode();
        below.insertChild(m_group, m_group->extractChild(m_group->getFirstChild()), false);
        below.extractChild(m_group);
    }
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

// ----- strings

void CDomDvInstance::flushText() {
    if (!m_text)
        return;
    const std::unique_ptr<CTextRun> run = std::move(m_text);
    run->node->setFromClusters(run->glyphs);
    getTarget().appendChild(run->node);
}

void CDomDvInstance::addRun(CTextRun& run) {
    if (m_text && m_text->extend(run))
        return;
    flushText();
    run.node = createGlyphRun(run);
    m_text = std::make_unique<CTextRun>(std::move(run));
}

bool CDomDvInstance::showText(const rip::pdf_text_run& run) {
    if (m_states.empty())
        throwError(errUndefined);
    const rip::pdf_font_data& data = *run.font;
    if (m_paintsNothing && !run.invisible)
        return true;
    const shared_ptr<CDomDvFont> font = m_device->getFont(data, run.font_dict);
    if (!font->getDOMFont())
        return false;
    if (data.type3)
        for (const uint8_t code : run.text)
            if (!font->hasGlyph(data, code))
                return false;
    const Matrix matrix = concat(toMatrix(run.matrix), m_inverseDefaultMatrix);
    if (!(matrix.determinant() != 0))
        return true;

    const bool vertical = data.codes && data.codes->vertical;
    const rip::gstate& gs = *m_context->gs;
    CTextRun next;
    float stretch = 1;
    bool fallback = false;
    const auto start = [&](double x, double y) {
        next = {.font = font,
                .face = fallback ? font->getFallbackFont(*m_device, data) : font->getDOMFont(),
                .brush = m_brush,
                .invisible = run.invisible,
                .overprint = gs.overprint(),
                .overprintMode = gs.overprint_mode(),
                .intent = gs.rendering_intent,
                .matrix = concat(Matrix{stretch, 0, 0, 1, x, y}, matrix),
                .glyphs = IGlyphsClusters::create(),
                .node = nullptr};
    };
    const auto finish = [&] {
        if (next.glyphs && next.glyphs->getCount())
            addRun(next);
        next.glyphs = nullptr;
    };
    double x = 0, y = 0; // of the next glyph, in ems
    for (std::span<const uint8_t> rest = run.text; !rest.empty();) {
        const rip::pdf_font_data::character c = data.next(rest);
        rest = rest.subspan(std::max<size_t>(c.nbytes, 1));
        if (!next.glyphs || stretch != c.glyph.stretch || fallback != c.glyph.from_fallback || vertical) {
            finish();
            stretch = c.glyph.stretch;
            fallback = c.glyph.from_fallback;
            start(x - c.origin.x, y - c.origin.y);
        }
        const double spacing = run.character_spacing + (c.nbytes == 1 && c.code == 32 ? run.word_spacing : 0);
        // Glyphs in vertical text stand alone, and so does what comes after a glyph that goes backwards.
        const double advance = vertical ? c.advance.x : c.advance.x + spacing;
        x += vertical ? 0 : advance;
        y += vertical ? c.advance.y + spacing : 0;

        CGlyphsCluster& cluster = next.glyphs->appendNewCluster();
        cluster.codePoints = font->getUnicode(c.code);
        CIndicesGlyph glyph;
        glyph.index = uint16_t(c.glyph.glyph);
        glyph.advance = float(std::max(advance, 0.0) / stretch * perEm);
        cluster.glyphs.push_back(glyph);
        next.end += std::max(advance, 0.0) / stretch;
        if (advance < 0)
            finish();
    }
    finish();
    return true;
}

shared_ptr<IDOMGlyphs> CDomDvInstance::createGlyphRun(const CTextRun& run) {
    // Glyph runs have their y axis downward.
    const Matrix matrix = concat(Matrix{1, 0, 0, -1, 0, 0}, run.matrix);
    const CDomDevice& device = *m_device;
    const shared_ptr<IDOMBrush> fill =
        run.invisible ? m_device->getBlack() : run.brush->getInverseTransformedBrush(m_factory, matrix);
    shared_ptr<IDOMGlyphs> node =
        IDOMGlyphs::create(m_factory, CEDLWString(), 1, {0, 0}, fill, run.face, 0, IDOMGlyphs::eStyleNone, matrix);
    if (run.invisible) {
        node->setInvisible(true);
        return node;
    }
    if (device.hasTransparency()) {
        node->setFill(withOpacity(fill, device.getFillAlpha()));
        node->setBlendMode(device.getBlendMode());
        node->setOpacityMask(getAdjustedSoftMask(matrix));
    }
    if (device.getAlphaIsShape())
        node->setProperty("AlphaIsShape", PValue(true));
    if (run.overprint) {
        node->setOverprint(true);
        node->setOverprintMode(run.overprintMode);
    }
    applyGraphicsStateParameters(*node);
    return node;
}

} // namespace DrunVexa

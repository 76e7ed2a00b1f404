// Text in jobs that write documents: runs are shown in the engine's fonts, so that the devices keep them as text.
#include "drun/domadapter/text.h"

#include "common/support/glyphsclusters.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/dombrush.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/glyphplaces.h"
#include "drun/domadapter/outputfonts.h"
#include "drun/domadapter/outputstate.h"
#include "drun/engineterms.h"
#include "rip/fonts/operators.h"

#include <algorithm>
#include <utility>

namespace DIZ::domadapter {
namespace {

enum eRenderMode { eFilled = 0, eFilledAndStroked = 2, eInvisible = 3 };

void domSetTextRenderMode(rip_context* ctx, eRenderMode mode) {
    ps_value request = engineName(ctx, "dist_settextrendermode");
    check(ps_push(ctx, ps_value::of_int(mode)));
    const rip_status answer = dev_ask<control::operator_override>(ctx, request);
    if (answer != rip_status::handled)
        throw CEngineFailure{failed(answer) ? answer : rip_status::undefinedresult};
}

// The engine writes it as an empty text.
const CEDLU32String silentText(1, U'\0');

// Where several glyphs stand for one text, the font library gives it to none of them. Here the first one gets it, and
// PDF tells that the others add nothing, since readers would guess at their text.
void restoreClusterTexts(const IDOMGlyphs& run, std::vector<IDOMGlyph::Data>& glyphs, const CPageContext& page) {
    if (std::ranges::none_of(glyphs, [](const IDOMGlyph::Data& glyph) { return glyph.characters.empty(); }))
        return;
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    size_t first = 0;
    for (uint32_t i = 0; i < clusters->getCount() && first < glyphs.size(); ++i) {
        const CGlyphsCluster& cluster = clusters->getCluster(i);
        if (cluster.glyphs.size() > 1)
            glyphs[first].characters = cluster.codePoints;
        for (size_t next = 1; page.writesPDF() && next < cluster.glyphs.size() && first + next < glyphs.size(); ++next)
            glyphs[first + next].characters = page.output->unicodeRequired ? CEDLU32String(U"\u200b") : silentText;
        first += cluster.glyphs.empty() ? cluster.codePoints.size() == 1 : cluster.glyphs.size();
    }
}

// In a font without a blank, the first glyph of a word may also stand for the space before it. Readers of the written
// document find that in the gap, and would have it twice. Without a gap, the space belongs to the glyph's own text, as
// that of an accent that stands alone.
void removeSpacesInGaps(std::vector<IDOMGlyph::Data>& glyphs) {
    constexpr double narrowestGap = 0.1; // in ems
    for (size_t i = 1; i < glyphs.size(); ++i) {
        CEDLU32String& text = glyphs[i].characters;
        if (text.size() > 1 && text[0] == U' ' && glyphs[i - 1].advance - glyphs[i - 1].nominalAdvance > narrowestGap)
            text.erase(0, 1);
    }
}

// These are the glyphs that one call shows.
struct CStretchOfText {
    ps_dict* font;
    rip_matrix matrix; // from ems to device space, without a translation
    std::vector<chosen_glyph> glyphs;
};

std::vector<CStretchOfText> encodeRun(rip_context* ctx, const IDOMGlyphs& run, const CPageContext& page) {
    std::vector<IDOMGlyph::Data> glyphs;
    std::vector<Matrix> places;
    placeGlyphs(run, ctx->gs->ctm, [&](const IDOMGlyph::Data& glyph, const Matrix& m) {
        glyphs.push_back(glyph);
        places.push_back(m);
    });
    restoreClusterTexts(run, glyphs, page);
    removeSpacesInGaps(glyphs);

    COutputFonts& fonts = getOutputFonts(ctx);
    const shared_ptr<IDOMFont> font = run.getFont();
    const uint32_t face = run.getFontFaceIndex();
    // Recognised text is often laid over its picture in a font that has no glyph but notdef.
    const bool blank =
        run.isInvisible() && (font->getFontType() == eFontType3 ||
                              std::ranges::any_of(glyphs, [](const auto& g) { return g.glyphIndex == 0; }));
    COutputFont& written = blank ? fonts.findBlank(font, face) : fonts.find(font, face);
    const std::vector<CEncodedGlyph> encoded = written.encode(*font, glyphs, run.isSideways());

    std::vector<CStretchOfText> stretches;
    for (size_t i = 0; i < glyphs.size(); ++i) {
        const CEncodedGlyph& glyph = encoded[i];
        if (!glyph.font)
            continue;
        const Matrix m = concat(Matrix{1.0 / glyph.stretch, 0, 0, 1, 0, 0}, places[i]);
        const rip_matrix linear = engineMatrix({m.a, m.b, m.c, m.d, 0, 0});
        if (stretches.empty() || stretches.back().font != glyph.font || stretches.back().matrix != linear)
            stretches.push_back({glyph.font, linear, {}});
        const Point pen = m.map(glyph.origin.x, glyph.origin.y);
        stretches.back().glyphs.push_back({glyph.selector, {float(pen.x), float(pen.y)}});
    }
    return stretches;
}

} // namespace

// Shows the run in the current colour, or adds its outlines to the current path.
CPaintTask CText::domShowText(const IDOMGlyphs& run, show_purpose purpose) {
    const rip_matrix before = state().user_ctm;
    for (const CStretchOfText& stretch : encodeRun(m_ctx, run, m_page)) {
        check(font_set_current(m_ctx, stretch.font));
        gs_set_ctm(m_ctx, stretch.matrix);
        // A glyph's content is kept for all its showings, so the clip of the first one must take nothing away.
        const bool retains =
            std::exchange(m_page.retain_clipped_content,
                          m_page.retain_clipped_content || font_of_dict(stretch.font)->record->by_procedure());
        co_await engine(text_show_glyphs(m_ctx, stretch.glyphs, purpose));
        m_page.retain_clipped_content = retains;
    }
    m_space.setTransform(before);
}

CPaintTask CText::writeGlyphs(IDOMGlyphs& run) {
    const bool drawn = run.getFont()->getFontType() == eFontType3;
    const bool bold = run.getStyleSimulations() & IDOMGlyphs::eStyleBold && !drawn;
    // Glyphs in a pattern are drawn one by one, each with the transparency of its own content.
    const bool drawnInPlace = drawn && state().colour.is_pattern();
    if (drawnInPlace && m_page.writesPDF()) { // They would no longer be found as text.
        const shared_ptr<IDOMGlyphs> text = dynamicCast<IDOMGlyphs>(run.cloneNode(m_page.factory));
        text->setInvisible(true);
        co_await showInvisibly(*text);
    }
    // Simulated bold paints the edge of each letter twice, which must not show through.
    const bool grouped =
        ((drawnInPlace || bold) && isComposited()) || m_compositing.isWrittenAsGroup(*run.getFill(), false);
    if (grouped)
        m_compositing.beginGroup({}, run.getBounds(false, true));
    // pdftoppm 22.12 draws the edges of letters black when they are stroked with a pattern as text.
    const bool strokesText = bold && m_page.writesPDF() && !state().colour.is_pattern();
    if (strokesText) {
        m_space.setBoldPen(1);
        domSetTextRenderMode(m_ctx, eFilledAndStroked);
    }
    co_await domShowText(run, show_purpose::paint);
    if (strokesText) {
        domSetTextRenderMode(m_ctx, eFilled);
    } else if (bold) {
        const ps_owner outline = outlineOf(run);
        m_space.setBoldPen(run.getFontRenderingEmSize());
        co_await engine(send_stroked_path(m_ctx, outline, fill_rule::nonzero));
    }
    // The glyphs of one text object would knock out those of the next run. In a knockout group they are meant to.
    if (m_page.writesPDF() && ((isComposited() && !m_around.knockout) || state().colour.is_pattern()))
        check(dev_ask<control::adapter_text_end>(m_ctx));
    if (grouped)
        co_await m_compositing.endGroup();
    check(gs_newpath(m_ctx));
}

CPaintTask CText::writeInvisibleGlyphs(IDOMGlyphs& run) {
    if (run.getFontRenderingEmSize() == 0 || !boundsOf(run))
        co_return;
    const CPlace place = m_space.enter(run.getRenderTransform(), run.getClip());
    if (state().ctm_inv_det != 0)
        co_await showInvisibly(run);
    co_await m_space.leave(place);
}

CPaintTask CText::showInvisibly(const IDOMGlyphs& run) {
    domSetTextRenderMode(m_ctx, eInvisible);
    co_await domShowText(run, show_purpose::paint);
    domSetTextRenderMode(m_ctx, eFilled);
    check(gs_newpath(m_ctx));
}

// The markers between the outlines let a device write them as text again.
CPaintTask CText::appendWrittenOutlines(const IDOMGlyphs& run, rip_path* path) {
    if (run.getFont()->getFontType() == eFontType3 || run.getFontRenderingEmSize() == 0 || state().ctm_inv_det == 0)
        co_return;
    check(gs_newpath(m_ctx));
    co_await domShowText(run, show_purpose::outline);
    check(path_append(m_ctx, path, state().path));
    check(gs_newpath(m_ctx));
}

} // namespace DIZ::domadapter

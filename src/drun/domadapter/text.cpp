/*
 * Turns runs of glyphs into engine text, and the outlines of letters into strokes and clips.
 * findFont keeps an engine font for each face in the page context; its program fetches an outline
 * when the engine asks for a glyph. paintGlyphs sets up transform, transparency, overprint and
 * brush in this order, then leaves the run to showGlyphs, showDrawnGlyphs or writeGlyphs.
 * paintCharPathGroup gathers the outlines of its runs in one path in device space, which then
 * clips content or is stroked. What is entered, pushed or begun on the way is undone in reverse
 * order. releaseFonts and releaseIdleFonts empty or trim the table of fonts.
 */
#include "drun/domadapter/text.h"

#include "common/libfont/fontlibrary.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domglyphsutil.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/glyphplaces.h"
#include "drun/domadapter/maskglyph.h"
#include "drun/domadapter/printerpixels.h"
#include "drun/domadapter/sharedfaces.h"
#include "drun/domdv/domdvpath.h"
#include "drun/engineterms.h"
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"
#include "rip/graphics/transparency.h"

#include <algorithm>
#include <utility>

namespace DIZ::domadapter {
namespace {

void drawElements(const CDOMPointsList& elements, outline_builder& out) {
    const auto x = [&](uint32_t i) { return static_cast<float>(elements.point(i).x); };
    const auto y = [&](uint32_t i) { return static_cast<float>(elements.point(i).y); };
    for (uint32_t i = 0; i < elements.size(); ++i)
        switch (elements.kind(i)) {
        case eMoveTo:
            out.move(x(i), y(i));
            break;
        case eLineTo:
            out.line(x(i), y(i));
            break;
        case eCurveTo:
            out.curve(x(i), y(i), x(i + 1), y(i + 1), x(i + 2), y(i + 2));
            // A curve takes three points. With one at index 4, points 4 to 6 are used, and the
            // loop's own step goes on to 7.
            i += 2;
            break;
        default:
            out.close();
            break;
        }
}

// This program draws one face of a font, in ems.
class CDOMGlyphProgram final : public glyph_program {
public:
    CDOMGlyphProgram(CPageContext& page, shared_ptr<IDOMFont> font, uint32_t face)
        : m_page(page), m_library(IFontLibrary::create(page.factory)), m_font(std::move(font)), m_face(face) {}

    bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) override {
        const bool isFine = drawOutline(ctx, glyph, out, advance);
        if (!isFine)
            reportDamagedGlyphs(*m_font);
        return isFine;
    }

private:
    // Takes the hinted face first if fitting is worthwhile at this size, otherwise the font
    // library's outline. Only an error that isn't fatal leads to the second attempt with the
    // hinted face; a missing outline fails at once.
    bool drawOutline(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) {
        if (out.worth_fitting(1) && getHintedFace(ctx))
            return drawHinted(ctx, glyph, out, advance);
        try {
            const auto index = static_cast<uint16_t>(glyph);
            advance = {static_cast<float>(m_library->getGlyphMetrics(m_font, m_face, index).nominalAdvance), 0};
            const shared_ptr<IDOMPathGeometry> outline = m_library->getGlyphOutline(m_font, m_face, index);
            if (!outline)
                return false;
            drawElements(getSimpleElements(*outline, true), out);
            return true;
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
        }
        // The engine makes something of more damaged glyphs.
        return getHintedFace(ctx) && drawHinted(ctx, glyph, out, advance);
    }
    // Callers must have seen that getHintedFace isn't null. The face counts in its own units while
    // this program promises ems: with 2048 units per em, an advance of 1024 becomes 0.5, and the
    // outline is scaled by the same 1/2048.
    bool drawHinted(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) {
        face_program* hinted = getHintedFace(ctx);
        const float unit = 1 / hinted->units_per_em();
        out.enter({unit, 0, 0, unit, 0, 0});
        const bool isFine = hinted->draw(nullptr, glyph, out, advance);
        advance = {advance.x * unit, 0};
        return isFine;
    }
    // Returns null where hints are not wanted.
    face_program* getHintedFace(rip_context* ctx) {
        // The flag is set before the attempt, so the face is looked for once and a null result is
        // remembered, too.
        if (!std::exchange(m_hintedOpened, true)) {
            m_hinted = m_page.faces.openForHints(m_font, m_face);
            // Dropping the face here also takes away the second attempt that drawOutline makes for
            // damaged glyphs.
            if (m_hinted && m_hinted->truetype() && ctx->params.disable_type42_hints)
                m_hinted.reset();
        }
        return m_hinted.get();
    }

    CPageContext& m_page;
    const shared_ptr<IFontLibrary> m_library;
    const shared_ptr<IDOMFont> m_font;
    const uint32_t m_face;
    std::shared_ptr<face_program> m_hinted;
    bool m_hintedOpened = false;
};

// This program has the bitmap glyphs of all Type 3 fonts.
class CMaskGlyphProgram final : public glyph_program, public CMaskGlyphs {
public:
    using CMaskGlyphs::CMaskGlyphs;

    // The glyph is a number that findNumber gave out, not an index in one of the fonts. The
    // advance is left as it is, since the runs place their glyphs themselves.
    bool draw(rip_context*, uint32_t glyph, outline_builder& out, device_point&) override {
        getOutline(glyph).draw(out);
        return true;
    }
};

// Only for the record that findFont returns without a font: the cast isn't checked, and the
// programs of other records are of another class.
CMaskGlyphs& masksOf(font_record* record) { return *static_cast<CMaskGlyphProgram*>(record->program); }

bool isTrueType(const shared_ptr<IDOMFont>& font) {
    const auto openType = dynamicCast<IDOMFontOpenType>(font);
    const auto kind = openType ? openType->getFileKind() : IDOMFontOpenType::eFileOther;
    return kind == IDOMFontOpenType::eFileTrueType || kind == IDOMFontOpenType::eFileCollection;
}

// Ten glyphs use up about as much of the budget as one mark, so a run of 1000 counts like 100
// marks.
constexpr uint64_t perPlacedGlyph = platform::work_budget::per_mark / 10;

// The matrix gives the size and slant of the scaled font, and its e and f give the glyph's place.
// Glyphs that differ only in e and f can therefore share one scaled font.
shown_glyph scaleGlyph(rip_context* ctx, font_record* font, uint32_t glyph, const Matrix& toDevice) {
    font_instance* scaled = font_scaled(ctx, font, engineMatrix(toDevice));
    if (!scaled)
        throw CEngineFailure{rip_status::VMerror};
    return {scaled, glyph, {static_cast<float>(toDevice.e), static_cast<float>(toDevice.f)}};
}

} // namespace

// Returns the engine's font for a face, or without a face the one for all bitmap glyphs. It is kept for what is drawn
// next.
font_record* CText::findFont(const shared_ptr<IDOMFont>& font, uint32_t face) {
    constexpr size_t mostFonts = 1000, mostMaskBytes = 8 << 20;
    auto& fonts = m_page.fonts;
    const auto known = fonts.find({font.get(), face});
    const bool isKnown = known != fonts.end();
    // A font's own record is always good to use again. The one for bitmaps serves only until its
    // glyphs take up 8 MB, as it gathers those of all Type 3 fonts.
    if (isKnown && (font || masksOf(known->second.record).getByteCount() < mostMaskBytes)) {
        known->second.lastDrawing = m_page.drawingsBegun;
        return known->second.record;
    }
    // Here a known record can only be the full one for bitmaps. All fonts go, not just that one,
    // so records returned by earlier calls lose their programs: fetch the record anew for each
    // run, and don't keep it while other content is painted.
    if (isKnown || fonts.size() > mostFonts)
        releaseFonts(m_ctx);
    font_record* record = font_record_new(m_ctx, font_type::truetype);
    if (!record)
        throw CEngineFailure{rip_status::VMerror};
    fonts.emplace(std::pair{static_cast<const IDOMFont*>(font.get()), face},
                  CEngineFont{font, record, m_page.drawingsBegun});
    if (font)
        record->program = new CDOMGlyphProgram(m_page, font, face);
    else
        record->program = new CMaskGlyphProgram(m_page.factory);
    return record;
}

// Returns nothing for a run that can't be drawn.
std::optional<Rect> CText::boundsOf(const IDOMGlyphs& run) {
    try {
        return run.getBounds(true, true);
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        reportLoss(lossOfLook, error.getErrorCode() == errInvalidGlyphs ? "text with faulty glyph indices"
                                                                        : "text without a usable font");
    }
    return std::nullopt;
}

CPaintTask CText::paintGlyphs(IDOMGlyphs& run) {
    const float opacity = run.getOpacity();
    shared_ptr<IDOMBrush> brush = run.getFill();
    // A written PDF keeps text that can't be seen, as invisible text. This must come before the
    // next test, which drops such runs. Clear runs stay ordinary marks where they matter, as in
    // knockout groups.
    if (m_page.writesPDF() && !run.getCharPathMode() &&
        (run.isInvisible() || (m_around.dropsClearMarks() && isClear(run)))) {
        co_await writeInvisibleGlyphs(run);
        co_return;
    }
    if (run.isInvisible() || run.getCharPathMode() || !brush || (opacity == 0 && m_around.dropsClearMarks()) ||
        m_brushes.leavesOut(*brush) || run.getFontRenderingEmSize() == 0 || m_space.clipIsEmpty())
        co_return;
    // Blanks have no bounds, but they part the words of a written page.
    const std::optional<Rect> placed = boundsOf(run);
    if (!placed || (!(m_page.output && placed->isEmpty()) && m_space.isOutsideClip(*placed)))
        co_return;
    const CPlace place = m_space.enter(run.getRenderTransform(), run.getClip());
    // There is no early return from here on: the place must be left again, and the transparency
    // restored, even if nothing is painted.
    if (!m_space.clipIsEmpty() && state().ctm_inv_det != 0) {
        if (!m_page.output && hasPrinterPixels(run))
            brush = averagePrinterPixels(m_page.factory, brush, toMatrix(state().ctm), m_space.clipBounds());
        const Rect bounds = run.getBounds(false, true);
        // setNodeTransparency and the groups change the surroundings, so the state before them is
        // kept for the end of the run.
        const tr_params outside = m_around.transparency;
        co_await m_compositing.setNodeTransparency(opacity, run.getBlendMode(), run.getOpacityMask(), bounds, &run);
        // A mark has one mask: that of the run goes to a group when the brush brings another.
        const bool masked =
            m_around.transparency.soft_mask &&
            (brushNeedsMask(m_page.factory, *brush) || m_compositing.masksGroup(run.getOpacityMask(), nullptr));
        if (masked)
            m_compositing.beginGroup({}, bounds);
        const bool bold = run.getStyleSimulations() & IDOMGlyphs::eStyleBold;
        co_await m_compositing.splitBrush(brush, bounds, bold);
        brush = m_brushes.fitToMark(brush, bounds);
        eBrushUse use = eBrushUse::paint;
        const CColorManagement management{run.getRenderingIntent(), run.getBlackPointCompensation(), true};
        // Patterns and shadings are made with the overprint setting.
        co_await m_colors.setOverprint(run.getOverprint(), run.getOverprintMode());
        co_await m_brushes.setBrush(*brush, management, use);
        // setBrush may find that there is nothing to paint. The group for the mask was begun
        // before that, so it is ended below in either case.
        if (use == eBrushUse::paint) {
            sendTransparency();
            // Simulated bold paints the edge of each letter twice, and drawn glyphs set their own transparency.
            const bool drawn = run.getFont()->getFontType() == eFontType3;
            const bool composited = !m_page.output && isComposited();
            // Without text knockout, overlapping drawn glyphs must show through each other, so
            // each gets a group of its own instead of one for the run.
            const bool eachGrouped = composited && drawn && !m_around.transparency.text_knockout;
            // What the brush itself shows may be translucent, too.
            const bool knocksOut = bold && !drawn && m_page.pageHasTransparency && m_brushes.hasTranslucentCell(*brush);
            // Fill and edge of bold letters overlap. At opacity 0.5 the overlap would cover 1 -
            // 0.5 * 0.5 = 0.75 if they were painted one by one; within a group they are composited
            // once. If the brush itself is translucent, the group must also knock out, so that the
            // edge replaces the fill instead of adding to it.
            const bool grouped = knocksOut || (composited && !eachGrouped && (drawn || bold));
            if (grouped)
                m_compositing.beginGroup({.flags = knocksOut ? tr_group_knockout : 0});
            if (m_page.output)
                co_await writeGlyphs(run);
            else if (drawn)
                co_await showDrawnGlyphs(run, eachGrouped);
            else
                co_await showGlyphs(run);
            if (grouped)
                co_await m_compositing.endGroup();
        }
        if (masked)
            co_await m_compositing.endGroup();
        restoreTransparency(outside);
    }
    co_await m_space.leave(place);
}

CPaintTask CText::showGlyphs(IDOMGlyphs& run) {
    font_record* font = findFont(run.getFont(), run.getFontFaceIndex());
    // Room is made before the first glyph is scaled, as the list below holds plain pointers to
    // scaled fonts until they are shown.
    font_make_room(m_ctx);
    std::vector<shown_glyph> glyphs;
    const bool hidesNotDef = !m_ctx->params.truetype_notdef && isTrueType(run.getFont());
    Matrix last; // Most glyphs have the size of the one before.
    placeGlyphs(run, state().ctm, [&](const IDOMGlyph::Data& glyph, const Matrix& m) {
        if (glyph.glyphIndex == 0 && hidesNotDef)
            return;
        // Only the first four numbers matter for the scaled font, and they are compared exactly.
        // Ten letters in one size ask the engine for it once. The test for an empty list comes
        // first, as there is no glyph before to borrow the font from.
        if (glyphs.empty() || m.a != last.a || m.b != last.b || m.c != last.c || m.d != last.d)
            glyphs.push_back(scaleGlyph(m_ctx, font, glyph.glyphIndex, m));
        else
            glyphs.push_back(
                {glyphs.back().font, glyph.glyphIndex, {static_cast<float>(m.e), static_cast<float>(m.f)}});
        last = m;
    });
    // A form of a few bytes may hold a million glyphs, and be shown thousands of times.
    co_await engine(rip_spend(m_ctx, glyphs.size() * perPlacedGlyph));
    co_await engine(text_fill(m_ctx, glyphs, !m_around.transparency.text_knockout));
    // Bold is simulated by stroking the outlines over the filled glyphs, with a pen whose width
    // follows from the em size.
    if (!(run.getStyleSimulations() & IDOMGlyphs::eStyleBold))
        co_return;
    const ps_owner outline = outlineOf(run);
    m_space.setBoldPen(run.getFontRenderingEmSize());
    co_await engine(send_stroked_path(m_ctx, outline, fill_rule::nonzero));
}

// A glyph without colours takes the text's.
CPaintTask CText::paintGlyphContent(IDOMGlyph& glyph) {
    const CSurroundingsGuard around(m_around);
    // The flag is only ever added: a coloured glyph within an uncoloured one still takes the
    // text's colour. The guard takes it back afterwards.
    m_around.keepsColor |= !glyph.isColored();
    co_await m_nodes.paintNodes(glyph.firstChild());
}

// Shows glyphs that are content of their own. With `eachGrouped`, overlapping glyphs are composited with each other.
CPaintTask CText::showDrawnGlyphs(IDOMGlyphs& run, bool eachGrouped) {
    const shared_ptr<IDOMType3Font> font = dynamicCast<IDOMType3Font>(run.getFont());
    font_record* masks = findFont(nullptr, 0);
    font_make_room(m_ctx);
    struct CPlaced {
        shared_ptr<IDOMGlyph> glyph;
        rip_matrix toDevice;
    };
    std::vector<CPlaced> glyphs;
    std::vector<shown_glyph> cached;
    // Bitmaps are shown together before all other glyphs, so they are taken only up to the first
    // glyph that needs its content painted. If A and C have bitmaps and B has none, A is cached,
    // while B and C are painted as content. Glyphs that the font doesn't have are left out.
    placeGlyphs(run, state().ctm, [&](const IDOMGlyph::Data& glyph, const Matrix& m) {
        // Glyphs stay in their order where they might differ in colour.
        if (const auto number = glyphs.empty() ? masksOf(masks).findNumber(*font, glyph.glyphIndex) : std::nullopt)
            cached.push_back(scaleGlyph(m_ctx, masks, *number, m));
        else if (font->hasGlyphForID(glyph.glyphIndex))
            glyphs.push_back({font->getGlyphForID(glyph.glyphIndex), engineMatrix(m)});
    });
    for (auto& [glyph, toDevice] : glyphs)
        if (!glyph->isColored()) { // At whole pixels, equal letters look alike.
            const device_point pixel = text_pixel({toDevice.tx, toDevice.ty});
            toDevice.tx = pixel.x;
            toDevice.ty = pixel.y;
        }
    co_await engine(text_fill(m_ctx, cached));
    if (glyphs.empty())
        co_return;
    // The loop sets a matrix to device space for each glyph, so the run's own transform is kept
    // here and handed back after the last one.
    const rip_matrix before = state().user_ctm;
    const tr_params ofText = m_around.transparency;
    for (const CPlaced& placed : glyphs) {
        countNode();
        if (eachGrouped)
            m_compositing.beginGroup({});
        check(gs_push(m_ctx));
        gs_set_ctm(m_ctx, placed.toDevice);
        co_await paintGlyphContent(*placed.glyph);
        co_await engine(gs_pop(m_ctx));
        if (eachGrouped) {
            // The group leaves other settings behind than the text had, and the next glyph must
            // begin with those of the text.
            co_await m_compositing.endGroup();
            restoreTransparency(ofText);
        }
    }
    m_space.setTransform(before);
}

ps_owner<rip_path*> CText::outlineOf(const IDOMGlyphs& run) {
    ps_owner path = path_new(m_ctx, 64);
    if (!path)
        throw CEngineFailure{rip_status::VMerror};
    // Drawn glyphs have content instead of an outline, so they add nothing to a stroke or clip.
    if (run.getFont()->getFontType() == eFontType3)
        return path;
    font_record* font = findFont(run.getFont(), run.getFontFaceIndex());
    placeGlyphs(run, state().ctm, [&](const IDOMGlyph::Data& glyph, const Matrix& m) {
        check(text_outline(m_ctx, scaleGlyph(m_ctx, font, glyph.glyphIndex, m), path));
    });
    return path;
}

// Paints text whose outlines are stroked, or clip other content.
CPaintTask CText::paintCharPathGroup(IDOMCharPathGroup& group, IDOMTransparencyGroup* replaced) {
    if (!group.hasChildren() || m_space.clipIsEmpty())
        co_return;
    // Only the path of a pen tells how far its line reaches.
    const shared_ptr<IDOMPathNode> pen =
        group.getKind() == IDOMCharPathGroup::eStroked ? group.getStrokePath() : nullptr;
    // Clips and pens with a path can be skipped early. A pen without one goes on, as its line
    // might reach into the clip from letters outside.
    if ((!pen || pen->getGeometry()) && m_space.isOutsideClip(group.getBounds(true, true)))
        co_return;
    const CPlace place = m_space.enter(group.getRenderTransform(), group.getClip());
    const ps_owner outline = path_new(m_ctx, 64);
    if (!outline)
        throw CEngineFailure{rip_status::VMerror};
    for (IDOMNode* node = group.firstChild(); node; node = node->nextSibling())
        if (node->getNodeType() == eNodeGlyphs) {
            auto& run = static_cast<IDOMGlyphs&>(*node);
            // The run's transform is needed only while its outlines are taken. They are stored in
            // device space, so leaving the place doesn't move them.
            const CPlace inner = m_space.enter(run.getRenderTransform(), nullptr);
            if (m_page.output)
                co_await appendWrittenOutlines(run, outline);
            else
                check(path_append(m_ctx, outline, outlineOf(run).get()));
            co_await m_space.leave(inner);
        }
    const tr_params outside = m_around.transparency;
    if (group.getKind() == IDOMCharPathGroup::eClipping) {
        // The push confines the clip to this content. The pop must follow even if the clip leaves
        // nothing to paint.
        check(gs_push(m_ctx));
        m_space.clip(outline, eFillNonZero);
        if (const shared_ptr<IDOMNode> content = group.getClippedContent(); content && !m_space.clipIsEmpty())
            co_await m_nodes.paintNodes(content.get());
        co_await engine(gs_pop(m_ctx));
    } else if (pen && pen->getStroke()) {
        m_space.setTolerances(*pen);
        const bool hasFunctions = m_colors.hasDeviceFunctions(*pen);
        // Device functions belong to the graphics state, so a push and a pop keep them to this
        // stroke. Pens without any save both.
        if (hasFunctions) {
            check(gs_push(m_ctx));
            co_await m_colors.setDeviceFunctions(*pen);
        }
        co_await strokeCharPath(*pen, outline, replaced);
        if (hasFunctions)
            co_await engine(gs_pop(m_ctx));
    }
    restoreTransparency(outside);
    co_await m_space.leave(place);
}

shared_ptr<IDOMPathNode> CText::evenOutAlong(IDOMPathNode& pen, rip_path* outline) {
    Matrix toPen;
    // Only pens of thickness 0 are evened out, and only if the way from device space back to the
    // pen's space exists. In other cases null tells strokeCharPath to stroke the outline as it is.
    if (!m_page.pixelsToUnits || pen.getStrokeThickness() != 0 ||
        !invertMatrix(concat(pen.getRenderTransform(), toMatrix(state().ctm)), toPen))
        return nullptr;
    DrunVexa::CPathConverter converter;
    converter.set(m_ctx, outline, fill_rule::nonzero);
    const shared_ptr<IDOMPathNode> line = dynamicCast<IDOMPathNode>(pen.cloneNode(m_page.factory));
    // The outline is in device space, but a path node needs it in the pen's own space, hence the
    // inverse matrix. The work is done on a clone, so the page's pen stays unchanged.
    line->setGeometry(converter.convert(m_page.factory, toPen).geometry);
    line->setFill(nullptr);
    return dynamicCast<IDOMPathNode>(m_paths.evenOut(*line));
}

CPaintTask CText::strokeCharPath(IDOMPathNode& pen, rip_path* outline, IDOMTransparencyGroup* replaced) {
    // The evened pen goes through this method again. As evenOutAlong returns null for a thickness
    // other than 0, that call strokes as soon as the pen has one.
    if (const shared_ptr<IDOMPathNode> even = evenOutAlong(pen, outline)) {
        const shared_ptr<IDOMPathGeometry> geometry = even->getGeometry();
        // The pen's transform isn't entered until further below, but the outline must already be
        // in device space. It is therefore put into the geometry before the path is made.
        geometry->setTransform(concat(geometry->getTransform(), even->getRenderTransform()));
        if (const ps_owner moved = m_space.makePath(*geometry, false))
            co_await strokeCharPath(*even, moved, replaced);
        co_return;
    }
    if (pen.getStrokeStartLineCap() != pen.getStrokeEndLineCap())
        reportLoss({"Can't handle start and end line caps being different!", nullptr});
    if (pen.getStrokeStartLineCap() == eCapTriangle)
        reportLoss({"Unsupported line cap!", nullptr});
    // With a group to replace, its opacity, blend mode and mask count, and those of the pen aren't
    // read. The caller restores the transparency.
    if (replaced)
        co_await m_compositing.setNodeTransparency(replaced->getOpacity(), replaced->getBlendMode(),
                                                   replaced->getOpacityMask(), m_space.strokedArea(pen, *outline),
                                                   replaced);
    else
        co_await m_compositing.setNodeTransparency(pen.getOpacity(), pen.getBlendMode(), nullptr, Rect{});
    const CPlace place = m_space.enter(pen.getRenderTransform(), nullptr);
    shared_ptr<IDOMBrush> brush = pen.getStroke();
    // The area is measured anew, because the pen's transform has been entered since.
    const Rect area = m_space.strokedArea(pen, *outline);
    co_await m_compositing.splitBrush(brush, area);
    brush = m_brushes.fitToMark(brush, area);
    co_await m_paths.strokeOutline(pen, *brush, outline);
    co_await m_space.leave(place);
}

} // namespace DIZ::domadapter

static void releaseFont(rip::rip_context* ctx, const DIZ::CEngineFont& font) {
    // Sizes of it may be cached for longer; they must not keep the page model alive.
    program_release(std::exchange(font.record->program, nullptr));
    ps_unref(ctx, font.record);
}

void DIZ::releaseFonts(rip::rip_context* ctx) {
    // The table is emptied before the first font is released, so nothing can find a half-released
    // record in it. Without a page context there is nothing to do.
    if (CPageContext* page = getPageContext(ctx))
        for (const auto& [key, font] : std::exchange(page->fonts, {}))
            releaseFont(ctx, font);
}

// Keeps about the 16 fonts drawn last and releases the others. Unlike releaseFonts, it needs a
// page context.
void DIZ::releaseIdleFonts(rip::rip_context* ctx) {
    constexpr size_t mostIdleFonts = 16;
    CPageContext& page = *getPageContext(ctx);
    if (page.fonts.size() <= mostIdleFonts)
        return;
    std::vector<uint64_t> drawings;
    for (const auto& [key, font] : page.fonts)
        drawings.push_back(font.lastDrawing);
    // This puts the 17th latest drawing at index 16, which exists because of the test above. For
    // 20 fonts last used in drawings 1 to 20, that is 4: fonts 1 to 4 go and 16 stay. Fonts that
    // tie with the limit go as well, so fewer than 16 may remain.
    std::ranges::nth_element(drawings, drawings.begin() + mostIdleFonts, std::greater());
    // The second bound spares the fonts of the current drawing, however many it uses. It counts on
    // at least one drawing having begun, as the subtraction is unsigned.
    const uint64_t tooOld = std::min(drawings[mostIdleFonts], page.drawingsBegun - 1);
    std::erase_if(page.fonts, [&](const auto& entry) {
        const bool idle = entry.second.lastDrawing <= tooOld;
        if (idle)
            releaseFont(ctx, entry.second);
        return idle;
    });
}

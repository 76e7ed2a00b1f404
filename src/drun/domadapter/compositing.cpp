#include "drun/domadapter/compositing.h"

#include "dom/domproperties.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domnode.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/images.h"
#include "drun/domadapter/transparencycheck.h"
#include "drun/engineterms.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/transparency.h"
#include "rip/transparency/compositor.h"

#include <cmath>
#include <utility>

namespace DIZ::domadapter {

blend_mode engineBlendMode(eBlendMode mode) {
    static constexpr blend_mode modes[] = {
        blend_mode::normal,     blend_mode::normal,     blend_mode::multiply,   blend_mode::screen,
        blend_mode::overlay,    blend_mode::soft_light, blend_mode::hard_light, blend_mode::color_dodge,
        blend_mode::color_burn, blend_mode::darken,     blend_mode::lighten,    blend_mode::difference,
        blend_mode::exclusion,  blend_mode::hue,        blend_mode::saturation, blend_mode::color,
        blend_mode::luminosity,
    };
    return mode >= 0 && mode <= eBlendLuminosity ? modes[mode] : blend_mode::normal;
}

CPaintTask CCompositing::setNodeTransparency(float opacity, eBlendMode blendMode, shared_ptr<IDOMBrush> mask, Rect area,
                                             const IDOMNode* node) {
    m_around.transparency = {};
    m_around.transparency.fill_alpha = m_around.transparency.stroke_alpha = opacity;
    if (mask && m_page.pageHasTransparency)
        co_await setOpacityMask(fitAlphaToPixels(m_ctx, m_page, mask), area);
    m_around.transparency.mode = engineBlendMode(blendMode);
    m_around.transparency.alpha_is_shape = node && isPropertySet(*node, "AlphaIsShape", false);
    m_around.transparency.text_knockout = !node || isPropertySet(*node, "TextKnockout", true);
    sendTransparency();
}

// MuPDF 1.21 paints nothing of a shading whose matrix stretches it far more in one direction than in the other.
static bool isStretched(const Matrix& m) {
    constexpr double most = 100;
    return !(m.a * m.a + m.b * m.b + m.c * m.c + m.d * m.d < most * std::abs(m.determinant()));
}

CPaintTask CCompositing::splitBrush(shared_ptr<IDOMBrush>& brush, Rect area, bool paintsTwice) {
    if (brush->getBrushType() == eLinearGradientBrush || brush->getBrushType() == eRadialGradientBrush) {
        constexpr uint64_t perStop = 200; // Each mark has a shading of its own.
        co_await engine(rip_spend(m_ctx, static_cast<IDOMGradientBrush&>(*brush).getStops().size() * perStop));
    }
    if (m_page.pageHasTransparency && !(m_page.output && !paintsTwice && keepsItsAlpha(m_page.factory, *brush)) &&
        brushNeedsMask(m_page.factory, *brush)) {
        brush = fitAlphaToPixels(m_ctx, m_page, brush);
        if (!isWhollyOpaque(m_ctx, m_page, *brush))
            co_await setOpacityMask(brush, area);
        brush = makeOpaque(m_page.factory, brush, m_page.findings.lastGradient);
    }
    // Seams show between the tiles of a pattern, and a tile is often much larger than the mark. But of a written
    // shading with twenty stripes pdftocairo 22.12 loses some, and so does MuPDF 1.21 when there are four hundred.
    if (brush->getBrushType() == eLinearGradientBrush) {
        auto& gradient = static_cast<IDOMLinearGradientBrush&>(*brush);
        uint32_t mostStripes = 10'000; // Nobody could tell more apart.
        if (m_page.output)
            mostStripes = isStretched(concat(gradient.getTransform(), toMatrix(state().ctm))) ? 0 : 3;
        if (const shared_ptr<IDOMBrush> stripes =
                gradient.getRepeatedShadingBrush(m_page.factory, area, mostStripes, m_page.output != nullptr))
            brush = stripes;
    }
    // The rings are counted for the whole mark: counted for the clip, they would differ from band to band.
    if (brush->getBrushType() == eRadialGradientBrush && !area.isEmpty() && !isDegenerate(*brush))
        if (const shared_ptr<IDOMBrush> rings = static_cast<IDOMRadialGradientBrush&>(*brush).getAsShadingPatternBrush(
                m_page.factory, area, m_page.output != nullptr))
            brush = rings;
}

bool CCompositing::isWrittenAsGroup(IDOMBrush& brush, bool fillsPath) const {
    if (!m_page.writesPDF() || !state().colour.is_pattern() || !isComposited())
        return false;
    // In a knockout group, pdftocairo 22.12 lets a group for the line hide the fill.
    if (const pattern_record* pattern = state().colour.pattern;
        pattern && pattern->shading && pattern->shading->has_background)
        return fillsPath || !m_around.knockout;
    switch (brush.getBrushType()) {
    case eImageBrush:
    case eMaskedBrush:
        return !fillsPath || isMaskedImage(m_page.factory, brush);
    case eLinearGradientBrush: { // Repeated ones are tiles, whose stripes overlap.
        const auto spread = static_cast<IDOMLinearGradientBrush&>(brush).getSpreadMethod();
        return spread == IDOMGradientBrush::eReflect || spread == IDOMGradientBrush::eRepeat;
    }
    case eVisualBrush: // Its marks may overlap, and would show through each other.
        return true;
    case eTilingPatternBrush: // pdftocairo 22.12 paints the masked images of a cell without the pattern's opacity.
        return !fillsPath || m_brushes.hasTranslucentCell(brush) ||
               m_brushes.hasMaskedImage(static_cast<IDOMTilingPatternBrush&>(brush).getVisual());
    default:
        return false;
    }
}

bool CCompositing::masksGroup(const shared_ptr<IDOMBrush>& mask, const IDOMBrush* onlyFill) const {
    if (!m_page.writesPDF() || !mask || mask->getBrushType() == eSoftMaskBrush)
        return false;
    const eBrushType type = onlyFill ? onlyFill->getBrushType() : eNullBrush;
    const bool isPlain = type == eSolidColorBrush || type == eLinearGradientBrush || type == eRadialGradientBrush;
    return !isPlain || onlyFill->getOpacity() * getColorAlpha(*onlyFill) < 1;
}

void CCompositing::beginGroup(const tr_group_params& params, const Rect& bounds) {
    if (m_page.output) {
        beginWrittenGroup(params, bounds);
        return;
    }
    tr_group_params sent = params;
    check(dev_ask<control::group_begin>(m_ctx, sent));
    m_openGroups.push_back({state().saved, (params.flags & tr_group_softmask) != 0});

    m_around.transparency = {};
    sendTransparency(true);
}

// True if anything in the group may be painted with inks that are not those of the group's space.
bool CCompositing::showsOtherInks(IDOMNode& group, IDOMColorSpace& space) {
    const auto [known, isNew] = m_page.findings.groupsWithOtherInks.try_emplace(&group);
    if (!isNew)
        return known->second;
    const uint64_t own = space.hashOrThrow();
    const auto hasOther = [own](const shared_ptr<IDOMBrush>& brush) {
        if (!brush || brush->getBrushType() == eNullBrush)
            return false;
        if (brush->getBrushType() != eSolidColorBrush)
            return true;
        const shared_ptr<IDOMColorSpace> used =
            static_cast<const IDOMSolidColorBrush&>(*brush).getColor()->getColorSpace();
        return used->getNumComponents() != 3 && used->hashOrThrow() != own;
    };
    return known->second = containsNode(group, [&](IDOMNode& node) {
               if (node.getNodeType() == eNodeGlyphs)
                   return hasOther(static_cast<IDOMGlyphs&>(node).getFill());
               if (node.getNodeType() != eNodePath)
                   return false;
               const auto& path = static_cast<IDOMPathNode&>(node);
               return hasOther(path.getFill()) || hasOther(path.getStroke());
           });
}

// The group blends in the current colour space. On a page with transparency all of its marks pass through that space.
// The engine must be told: a band that meets only opaque ones would paint them directly, in other colours than the next
// band.
CPaintTask CCompositing::blendIn(const shared_ptr<IDOMColorSpace>& space, tr_group_params& group, IDOMNode& content) {
    co_await m_colors.setColorSpace(space);
    group.space = static_cast<int32_t>(state().colour.flags & cspace_final);
    group.profile = state().colour.icc_index;
    if (!m_page.pageHasTransparency || m_page.output || !m_page.targetSpace)
        co_return;
    if ((group.space & cspace_ncomps) != m_page.targetSpace->getNumComponents())
        group.flags |= tr_group_converts;
    else if (tr_has_foreign_colours(m_ctx, group) &&
             (space->getNumComponents() != 4 || !showsOtherInks(content, *space)))
        group.flags |= tr_group_converts | tr_group_exact_space;
}

CPaintTask CCompositing::endGroup(bool softMask) {
    return m_page.output ? m_captures.endCapture(true) : endDrawnGroup(softMask);
}

void CCompositing::beginWrittenGroup(const tr_group_params& params, const Rect& bounds) {
    CDictBuilder entries(m_ctx, 0);
    entries.put("Group"_n, m_captures.makeGroupAttributes(params.space > 0, params.flags & tr_group_isolated,
                                                          params.flags & tr_group_knockout));
    sendTransparency();
    m_captures.beginCaptureInPlace(entries.dict, m_space.visibleArea(bounds));
}

CPaintTask CCompositing::endDrawnGroup(bool softMask) {
    int32_t mask = softMask ? ++m_page.lastSoftMask : 0;
    m_openGroups.pop_back();
    co_await engine(dev_ask<control::group_end>(m_ctx, mask));

    m_page.sentTransparency.reset(); // The engine has gone back to what was in force before the group.
}

CPaintTask CCompositing::abandonGroups(size_t left) {
    while (m_openGroups.size() > left) {
        const COpenGroup group = m_openGroups.back();
        while (state().saved != group.saved)
            co_await engine(gs_pop(m_ctx));
        co_await endDrawnGroup(group.isSoftMask);
    }
}

// Overprinting marks see only what an isolated or knockout group shows them, also in bands that meet nothing
// translucent. The outermost such group is composited for all within it.
bool CCompositing::confinesOverprint(IDOMNode& group) {
    if (m_around.overprintIsSearched || !m_page.hasInks)
        return false;
    m_around.overprintIsSearched = true;
    return containsNode(group, overprints);
}

} // namespace DIZ::domadapter

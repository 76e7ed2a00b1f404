/*
 * Searches a tree of nodes for the first thing that the settings don't let through as it is. A
 * node is judged by its opacity, blend mode, mask, brushes and font, then by its content. Brushes
 * and Type 3 fonts have content of their own, which leads back into the same search, so one depth
 * counter runs through all of it. Verdicts on shared objects are kept in a map, so a form used a
 * thousand times is searched once for each state of knockout.
 */
#include "transforms/renderer/decisions.h"

#include "common/libcmm/colormanager.h"
#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/messages/progressmonitor.h"
#include "controller/messages/workscope.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/paint/domcolor.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/domgradient.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "drun/domadapter/transparencycheck.h"
#include "platform/workbudget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Bits of a font's embedding rights.
constexpr uint16_t restrictedLicence = 0x2, previewAndPrint = 0x4, editable = 0x8, noSubsetting = 0x100;

// The mask counts by its presence alone, even if it would let everything through.
template<class Node> bool isComposited(const Node& node) {
    return node.getOpacity() != 1 || node.getBlendMode() != eBlendNormal || node.getOpacityMask();
}

// Scales the ellipse to a unit circle and measures the origin's distance from the centre. With the
// centre at 50, a radius of 20 and the origin at 80 on the same height, x is 1.5 and its square
// 2.25, so it lies outside. An origin on the edge gives 1 and counts as inside. A radius of zero
// is sorted out first, as it can't be divided by.
bool hasFocusOutside(const IDOMRadialGradientBrush& gradient) {
    if (gradient.getRadiusX() == 0 || gradient.getRadiusY() == 0)
        return false;
    const double x = (gradient.getGradientOrigin().x - gradient.getCenter().x) / gradient.getRadiusX();
    const double y = (gradient.getGradientOrigin().y - gradient.getCenter().y) / gradient.getRadiusY();
    return x * x + y * y > 1;
}

} // namespace

bool isPlainContainer(IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodeGroup:
        return true;
    case eNodeTransparencyGroup: {
        // Isolation isn't looked at, so an isolated group without other attributes still counts as
        // plain.
        const auto& group = static_cast<IDOMTransparencyGroup&>(node);
        return !isComposited(group) && !group.getKnockout();
    }
    case eNodeCanvas:
        return !isComposited(static_cast<IDOMTransparencyGroup&>(node));
    case eNodeFormInstance:
        return !isComposited(static_cast<IDOMFormInstance&>(node));
    default:
        return false;
    }
}

// A page and a group set the state afresh, and other nodes pass on what they got. So the content
// of an ordinary group within a knockout group doesn't knock out by this answer. A page without a
// page group doesn't knock out, whatever was passed in.
bool isKnockoutWithin(const IDOMNode& node, bool outside) {
    if (node.getNodeType() == eNodeFixedPage) {
        const shared_ptr<IDOMTransparencyGroup> group = static_cast<const IDOMFixedPage&>(node).getPageGroup();
        return group && group->getKnockout();
    }
    if (node.getNodeType() == eNodeTransparencyGroup || node.getNodeType() == eNodeCanvas)
        return static_cast<const IDOMTransparencyGroup&>(node).getKnockout();
    return outside;
}

// The key holds a reference to the object, so its address can't be reused by another one while the
// map lives. The variant is whatever else the verdict depends on: the state of knockout, or the
// face of a font. The verdict is written after the decision and replaces a provisional one that
// the decision may have stored.
template<class F> bool CRenderDecisions::remember(const shared_ptr<IRCObject>& object, uint32_t variant, F&& decide) {
    if (const auto known = m_verdicts.find({object, variant}); known != m_verdicts.end())
        return known->second;
    const bool verdict = decide();
    m_verdicts[{object, variant}] = verdict;
    return verdict;
}

// ----- nodes

bool CRenderDecisions::shouldRenderShared(const shared_ptr<IDOMNode>& content, bool knockout) {
    return content && remember(content, knockout, [&] { return shouldRenderTree(*content, knockout); });
}

// The state of knockout is worked out once for the node and handed to its form, its subject and
// its children. The search ends at the first hit.
bool CRenderDecisions::shouldRenderContentOf(IDOMNode& node, bool outerKnockout) {
    if (++m_depth > CTransformState::deepestNesting)
        throwError(errNode, "The content is nested too deeply");
    const bool knockout = isKnockoutWithin(node, outerKnockout);
    bool verdict = false;
    if (node.getNodeType() == eNodeFormInstance) {
        verdict = shouldRenderShared(static_cast<IDOMFormInstance&>(node).getForm(), knockout);
    } else if (node.getNodeType() == eNodeCharPathGroup) {
        const auto& group = static_cast<IDOMCharPathGroup&>(node);
        const bool clips = group.getKind() == IDOMCharPathGroup::eClipping;
        if (!clips && group.getKind() != IDOMCharPathGroup::eStroked)
            throwError(errUndefined);
        // A missing clipped content or stroke path has nothing to render, and the children are
        // still searched.
        const shared_ptr<IDOMNode> subject = clips ? group.getClippedContent() : group.getStrokePath();
        verdict = subject && shouldRenderTree(*subject, knockout);
    }
    for (IDOMNode* child = node.firstChild(); child && !verdict; child = child->nextSibling())
        verdict = shouldRenderTree(*child, knockout);
    --m_depth;
    return verdict;
}

// Abort and work budget are checked here because the search passes through this method for nearly
// every node it meets, also for those within brushes.
bool CRenderDecisions::shouldRenderNode(IDOMNode& node, bool knockout) {
    if (m_abort && m_abort->isAborted())
        throwError(errAborted);
    constexpr uint64_t perNode = 120; // Each of its attributes is asked for.
    platform::work_scope::count(perNode);
    throwIfWorkIsSpent();
    const bool flagged = node.getFlags()->getFlag(nodeFlagRender);
    // Text that doesn't show needs no rendering whatever its paint, and the callback isn't asked
    // about it. The flag takes precedence, so a flagged run is judged further.
    if (!flagged && node.getNodeType() == eNodeGlyphs && static_cast<IDOMGlyphs&>(node).isInvisible())
        return false;
    // The content of a brush is judged from here, so it counts as nested.
    if (++m_depth > CTransformState::deepestNesting)
        throwError(errNode, "The content is nested too deeply");
    const bool verdict = (flagged && m_settings.renderFlaggedNodes) || shouldRenderByType(node, knockout);
    --m_depth;
    // The callback can only add nodes to those to be rendered. It isn't asked once the settings
    // have decided.
    return verdict ||
           (m_settings.renderNodeCallback && m_settings.renderNodeCallback(m_settings.renderNodeCallbackData, &node));
}

bool CRenderDecisions::shouldRenderByType(IDOMNode& node, bool knockout) {
    switch (node.getNodeType()) {
    case eNodePath: {
        const auto& path = static_cast<IDOMPathNode&>(node);
        return shouldRenderCompositing(path, knockout) || shouldRenderBrush(path.getFill(), knockout) ||
               shouldRenderBrush(path.getStroke(), knockout);
    }
    case eNodeGlyphs: {
        const auto& run = static_cast<IDOMGlyphs&>(node);
        return shouldRenderCompositing(run, knockout) || shouldRenderBrush(run.getFill(), knockout) ||
               (m_settings.renderSimulatedStyles && run.getStyleSimulations()) || shouldRenderFont(run, knockout);
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas: {
        const auto& group = static_cast<IDOMTransparencyGroup&>(node);
        return shouldRenderCompositing(group, knockout) || shouldRenderGroup(group);
    }
    case eNodeFormInstance:
        return shouldRenderCompositing(static_cast<IDOMFormInstance&>(node), knockout);
    // Plain groups and other kinds have nothing of their own to judge here; their content is
    // searched separately.
    default:
        return false;
    }
}

// An opacity of 0.5 needs rendering as soon as transparency is flattened. One of 0 paints nothing
// and can stay, except in a knockout group, where an unseen object still removes what the group
// has painted beneath it.
bool CRenderDecisions::shouldRenderOpacity(float opacity, bool knockout) const {
    return m_settings.flattenTransparency && opacity != 1 && (opacity != 0 || knockout);
}

template<class Node> bool CRenderDecisions::shouldRenderCompositing(const Node& node, bool knockout) {
    if (shouldRenderOpacity(node.getOpacity(), knockout))
        return true;
    if (node.getBlendMode() != eBlendNormal && (m_settings.flattenBlendModes || m_settings.flattenTransparency))
        return true;
    // If masks may stay, the mask's own brush can still be one that has to be rendered.
    const shared_ptr<IDOMBrush> mask = node.getOpacityMask();
    return mask &&
           (m_settings.flattenOpacityMasks || m_settings.flattenTransparency || shouldRenderBrush(mask, knockout));
}

bool CRenderDecisions::shouldRenderGroup(const IDOMTransparencyGroup& group) const {
    const shared_ptr<IDOMColorSpace> space = group.getColorSpace();
    // Even opaque colours turn gray in a group that is composited in gray.
    if (m_settings.flattenTransparency && space && group.getIsolated() && space->getNumComponents() == 1)
        return true;
    // From here on canvases are exempt, as the setting concerns transparency groups alone.
    if (!m_settings.flattenTransparencyGroups || group.getNodeType() != eNodeTransparencyGroup)
        return false;
    // Isolation matters only together with an opacity, a blend mode or a mask. Knockout is enough
    // by itself.
    if (group.getKnockout() || (group.getIsolated() && isComposited(group)))
        return true;
    return space &&
           IColorManager::create(m_factory)->getEffectiveColorSpace(space)->getColorSpaceType() != eColorSpacesRGB;
}

bool CRenderDecisions::shouldRenderFont(const IDOMGlyphs& run, bool knockout) {
    const shared_ptr<IDOMFont> font = run.getFont();
    if (font->getFontType() == eFontType3) {
        if (m_settings.renderType3Text)
            return true;
        // The provisional verdict has to be stored before the glyphs are searched. A glyph with
        // text in this font then finds it and stops, where the search would otherwise go round
        // until the depth limit throws. A hit elsewhere in the glyphs still makes the final
        // verdict true.
        return remember(font, knockout, [&] {
            // A glyph may show text in its own font.
            m_verdicts[{font, knockout}] = false;
            return std::ranges::any_of(static_cast<IDOMType3Font&>(*font).getGlyphs(),
                                       [&](const auto& glyph) { return shouldRenderContentOf(*glyph, knockout); });
        });
    }
    if (!m_settings.renderRestrictedFonts && !m_settings.renderNoSubsetFonts && !m_settings.renderNonEditableFonts)
        return false;
    const uint32_t face = run.getFontFaceIndex();
    // Rights of 0x104 forbid subsetting and allow preview but not editing, so two of the settings
    // would catch them. With 0xC the editable bit outweighs the preview bit, and the font counts
    // as editable. Rights of 0 pass both of these tests.
    const auto isForbidden = [&] {
        auto& openType = static_cast<IDOMFontOpenType&>(*font);
        const uint16_t rights = openType.getFsType(face);
        return (m_settings.renderNoSubsetFonts && rights & noSubsetting) ||
               (m_settings.renderRestrictedFonts && openType.isEmbeddingRestricted(face)) ||
               (m_settings.renderNonEditableFonts && rights & (restrictedLicence | previewAndPrint) &&
                !(rights & editable));
    };
    // Faces of one file can differ in their rights, so the face is part of the key.
    return remember(font, face, [&] { return attempt(isForbidden); });
}

// ----- brushes

bool CRenderDecisions::shouldRenderImage(IDOMImageBrush& brush) const {
    // Without these settings the answer is no in any case, and the image needn't be opened.
    if (!m_settings.flattenTransparency && !m_settings.renderMaskedImages)
        return false;
    return attempt([&] {
        const shared_ptr<IImageFrame> frame = brush.getImageSource()->getImageFrame(m_factory);
        // A mask of one bit either shows or hides a sample, so it isn't transparency. Deeper masks
        // and alpha are, and for them the setting for extra channels isn't consulted.
        if (frame->hasAlpha() || (brush.getBrushType() == eMaskedBrush && frame->getBitsPerComponent() != 1))
            return m_settings.flattenTransparency;
        return frame->hasExtraChannel() && m_settings.renderMaskedImages;
    });
}

bool CRenderDecisions::shouldRenderBrush(const shared_ptr<IDOMBrush>& brush, bool knockout) {
    if (!brush)
        return false;
    const eBrushType type = brush->getBrushType();
    // Settings for a type of brush come before its opacity and content. If a type is set both
    // ways, it is rendered.
    if (m_settings.alwaysRenderBrushType[type] || m_settings.neverRenderBrushType[type])
        return m_settings.alwaysRenderBrushType[type];
    if (shouldRenderOpacity(brush->getOpacity(), knockout) || shouldRenderOpacity(getColorAlpha(*brush), knockout))
        return true;
    switch (type) {
    case eLinearGradientBrush:
    case eRadialGradientBrush:
        return (m_settings.flattenTransparency && hasTransparentStops(static_cast<IDOMGradientBrush&>(*brush))) ||
               (m_settings.renderRadialFocusOutside && type == eRadialGradientBrush &&
                hasFocusOutside(static_cast<IDOMRadialGradientBrush&>(*brush)));
    case eImageBrush:
        return shouldRenderImage(static_cast<IDOMImageBrush&>(*brush));
    case eMaskedBrush: {
        auto& masked = static_cast<IDOMMaskedBrush&>(*brush);
        return shouldRenderImage(masked) || shouldRenderBrush(masked.getSubBrush(), knockout);
    }
    case eVisualBrush: {
        const auto& visual = static_cast<IDOMVisualBrush&>(*brush);
        // The longer side counts, and a limit of 0 means none. With a limit of 1000, a tiled brush
        // of 200 by 1200 is rendered and one of 1000 by 1000 isn't. Brushes that don't repeat are
        // exempt.
        const double size = std::max(visual.getViewport().width, visual.getViewport().height);
        const bool isTiled = visual.getTileMode() != eTileNone;
        return (isTiled && m_settings.maxVisualBrushSize > 0 && size > m_settings.maxVisualBrushSize) ||
               shouldRenderShared(visual.getVisual(), knockout);
    }
    case eSoftMaskBrush:
        return shouldRenderShared(static_cast<IDOMSoftMaskBrush&>(*brush).getTransparencyGroup(), knockout);
    // Whether a visual brush can replace the pattern doesn't depend on knockout, so one variant is
    // enough. The verdict on its cell does, and is remembered under the cell.
    case eTilingPatternBrush: {
        auto& pattern = static_cast<IDOMTilingPatternBrush&>(*brush);
        return (m_settings.renderUnconvertibleTilingPatterns &&
                remember(brush, 0, [&] { return !pattern.getEquivalentVisualBrush(m_factory); })) ||
               shouldRenderShared(pattern.getVisual(), knockout);
    }
    case eShadingPatternType2Brush:
        return m_settings.renderUnconvertibleRadialShadings &&
               !static_cast<IDOMShadingPatternType2Brush&>(*brush).looksLikeGradient(m_factory, 255);
    case eShadingPatternType3Brush:
        return m_settings.renderUnconvertibleRadialShadings &&
               !static_cast<IDOMShadingPatternType3Brush&>(*brush).looksLikeGradient(m_factory, 255);
    default:
        return false;
    }
}

} // namespace DrunVexa

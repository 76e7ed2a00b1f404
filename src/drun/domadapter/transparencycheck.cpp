/*
 * Decides whether a node, a brush or a whole tree has to be composited. The tests build on each
 * other, from opacity, blend mode and mask to brushes to single nodes, and leave a node's children
 * to the walks. There are two of these: one uses containsNode and starts again at knockout groups,
 * where an opacity of 0 counts; the other uses CTreeWalk, skips hidden layers and counts an
 * opacity of 0 everywhere. No answer is kept here, so a caller that asks about one cell thousands
 * of times has to remember it, as CPainter does.
 */
#include "drun/domadapter/transparencycheck.h"

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/nodes/treewalk.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/dommaskedbrush.h"
#include "drun/domadapter/brushmasks.h"

#include <algorithm>

namespace DIZ {
namespace {

// What is fully transparent paints nothing, but in a knockout group it erases.
bool isTranslucent(float opacity, bool knockout) { return opacity != 1 && (opacity != 0 || knockout); }

// With normal blending and no mask, an opacity of 0.5 gives true, and 0 does so only with
// knockout. A mask counts by being there, whatever it holds.
bool isComposited(float opacity, eBlendMode blendMode, const shared_ptr<IDOMBrush>& opacityMask, bool knockout) {
    return isTranslucent(opacity, knockout) || blendMode != eBlendNormal || opacityMask;
}

// The content of brushes is left to the walk over the nodes.
bool paintsThrough(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush, bool knockout) {
    if (!brush)
        return false;
    // Opacity and the colour's alpha are tested separately, not multiplied: 1 and 0.5 give true
    // through the second test. A masked brush is also judged by the brush inside it.
    return isTranslucent(brush->getOpacity(), knockout) || isTranslucent(getColorAlpha(*brush), knockout) ||
           domadapter::brushNeedsMask(factory, *brush) ||
           (brush->getBrushType() == eMaskedBrush &&
            paintsThrough(factory, static_cast<IDOMMaskedBrush&>(*brush).getSubBrush(), knockout));
}

} // namespace

// True for a group that is composited in gray.
static bool turnsGray(IDOMNode& node) {
    if (node.getNodeType() != eNodeTransparencyGroup && node.getNodeType() != eNodeCanvas)
        return false;
    const auto& group = static_cast<const IDOMTransparencyGroup&>(node);
    const shared_ptr<IDOMColorSpace> space = group.getColorSpace();
    // In PDF, a group's own colour space takes effect only if the group is isolated; otherwise it
    // blends in that of its parent.
    return space && group.getIsolated() && space->getNumComponents() == 1;
}

bool overprints(IDOMNode& node) {
    if (node.getNodeType() == eNodeGlyphs)
        return static_cast<IDOMGlyphs&>(node).getOverprint();
    if (node.getNodeType() != eNodePath)
        return false;
    const auto& path = static_cast<IDOMPathNode&>(node);
    // The flags alone decide, even if the path has no brush for the flagged part.
    return path.getFillOverprint() || path.getStrokeOverprint();
}

bool isCompositedNode(IEDLClassFactory* factory, IDOMNode& node, bool knockout) {
    return turnsGray(node) || isTranslucentNode(factory, node, knockout);
}

bool isTranslucentNode(IEDLClassFactory* factory, IDOMNode& node, bool knockout) {
    switch (node.getNodeType()) {
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(node);
        return isComposited(path.getOpacity(), path.getBlendMode(), path.getOpacityMask(), knockout) ||
               paintsThrough(factory, path.getFill(), knockout) || paintsThrough(factory, path.getStroke(), knockout);
    }
    case eNodeGlyphs: {
        auto& glyphs = static_cast<IDOMGlyphs&>(node);
        return !glyphs.isInvisible() &&
               (isComposited(glyphs.getOpacity(), glyphs.getBlendMode(), glyphs.getOpacityMask(), knockout) ||
                paintsThrough(factory, glyphs.getFill(), knockout));
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas: {
        auto& group = static_cast<IDOMTransparencyGroup&>(node);
        // An opaque group around a half-transparent path gives false here; a walk finds the path
        // itself.
        return isComposited(group.getOpacity(), group.getBlendMode(), group.getOpacityMask(), knockout);
    }
    case eNodeFormInstance: {
        auto& instance = static_cast<IDOMFormInstance&>(node);
        return isComposited(instance.getOpacity(), instance.getBlendMode(), instance.getOpacityMask(), knockout);
    }
    default:
        return false;
    }
}

bool checkNodeForTransparency(IEDLClassFactory* factory, IDOMNode& root, bool knockout) {
    return containsNode(root, [&](IDOMNode& node) {
        // Within a knockout group, a path of opacity 0 erases, so the group is searched again with
        // knockout set. The inner search begins at the same group, and `!knockout` keeps it from
        // starting another.
        if (node.getNodeType() == eNodeTransparencyGroup && !knockout &&
            static_cast<IDOMTransparencyGroup&>(node).getKnockout() && checkNodeForTransparency(factory, node, true))
            return true;
        return isCompositedNode(factory, node, knockout);
    });
}

bool checkBrushForTransparency(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) {
    // As the fill of a path, its content is walked, too.
    const shared_ptr<IDOMPathGeometry> square = IDOMPathGeometry::createFromRect(factory, {0, 0, 1, 1});
    // The square adds no translucency of its own, so the brush decides. Without knockout, a brush
    // of opacity 0 doesn't count.
    return brush && checkNodeForTransparency(factory, *IDOMPathNode::create(factory, square, brush));
}

bool hasTransparentStops(const IDOMGradientBrush& brush) {
    const IDOMGradientBrush::Stops stops = brush.getStops();
    return std::any_of(stops.begin(), stops.end(), [](const shared_ptr<IDOMGradientStop>& stop) {
        return stop && stop->getColor() && stop->getColor()->getAlpha() != 1;
    });
}

// Returns the layers that decide whether the node and all below it is drawn, or null.
static shared_ptr<DrunVexa::IOptionalContentDetails> getLayersOf(IDOMNode& node) {
    const eDOMNodeType type = node.getNodeType();
    // The cast relies on the order of the enum: each type from eNodeGroup to eNodeCanvas must be
    // an IDOMGroup.
    if (type >= eNodeGroup && type <= eNodeCanvas)
        return static_cast<IDOMGroup&>(node).getOptionalContentDetails();
    if (type != eNodePath)
        return nullptr;
    const auto& path = static_cast<IDOMPathNode&>(node);
    // A stroke is drawn whatever the layers of the image, so these can't hide a path that has one.
    const auto image = path.getStroke() ? nullptr : dynamicCast<IDOMImageBrush>(path.getFill());
    return image ? image->getOptionalContent() : nullptr;
}

bool isInHiddenLayer(IDOMNode& node, const std::function<bool(const DrunVexa::IOptionalContentDetails&)>& isVisible) {
    // Without a callback, or without layers, nothing counts as hidden.
    const auto layers = isVisible ? getLayersOf(node) : nullptr;
    return layers && !isVisible(*layers);
}

bool hasTransparency(IEDLClassFactory* factory, IDOMNode& node,
                     const std::function<bool(const DrunVexa::IOptionalContentDetails&)>& isVisible) {
    CTreeWalk walk(true, true);
    for (shared_ptr<IDOMNode> visited = &node; visited; visited = walk.next()) {
        if (isInHiddenLayer(*visited, isVisible))
            continue;
        if (isCompositedNode(factory, *visited, true))
            return true;
        // Contents are added only here, so the `continue` above leaves out all that lies below a
        // hidden node.
        walk.addContents(visited);
    }
    return false;
}

} // namespace DIZ

#include "drun/domadapter/transparencycheck.h"

#include "common/libpack/imagecodec.h"
#include "dom/domcanvas.h"
#include "dom/domcolor.h"
#include "dom/domform.h"
#include "dom/domglyphs.h"
#include "dom/domgradient.h"
#include "dom/domimage.h"
#include "dom/dommaskedbrush.h"
#include "dom/dompath.h"
#include "dom/domtilingbrush.h"
#include "dom/domvisualbrush.h"
#include "drun/domadapter/painter.h"
#include "dom/domcolorspace.h"

#include <algorithm>

namespace DIZ {
namespace {

bool isComposited(float opacity, int32_t blendMode, const shared_ptr<IDOMBrush>& opacityMask) {
    return opacity != 1 || blendMode != eBlendNormal || opacityMask;
}

bool paintsThrough(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) {
    if (!brush)
        return false;
    if (brush->getOpacity() != 1 || domadapter::brushNeedsMask(factory, *brush))
        return true;
    switch (brush->getBrushType()) {
    case eSolidColorBrush: {
        const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(*brush).getColor();
        return color && color->getAlpha() != 1;
    }
    case eMaskedBrush:
        return paintsThrough(factory, static_cast<IDOMMaskedBrush&>(*brush).getSubBrush());
    case eVisualBrush: {
        const shared_ptr<IDOMNode> visual = static_cast<IDOMVisualBrush&>(*brush).getVisual();
        return visual && hasTransparency(factory, *visual);
    }
    case eTilingPatternBrush: {
        const shared_ptr<IDOMNode> visual = static_cast<IDOMTilingPatternBrush&>(*brush).getVisual();
        return visual && hasTransparency(factory, *visual);
    }
    default:
        return false;
    }
}

bool nodeIsComposited(IEDLClassFactory* factory, IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(node);
        return isComposited(path.getOpacity(), path.getBlendMode(), path.getOpacityMask()) ||
               paintsThrough(factory, path.getFill()) || paintsThrough(factory, path.getStroke());
    }
    case eNodeGlyphs: {
        auto& glyphs = static_cast<IDOMGlyphs&>(node);
        return isComposited(glyphs.getOpacity(), glyphs.getBlendMode(), glyphs.getOpacityMask()) ||
               paintsThrough(factory, glyphs.getFill());
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas: {
        auto& group = static_cast<IDOMTransparencyGroup&>(node);
        // A group that is composited in gray turns even opaque colours gray.
        if (const auto space = group.getColorSpace(); space && group.getIsolated() && space->getNumComponents() == 1)
            return true;
        return isComposited(group.getOpacity(), group.getBlendMode(), group.getOpacityMask());
    }
    case eNodeFormInstance: {
        auto& instance = static_cast<IDOMFormInstance&>(node);
        return isComposited(instance.getOpacity(), instance.getBlendMode(), instance.getOpacityMask());
    }
    default:
        return false;
    }
}

} // namespace

bool checkBrushForTransparency(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) {
    return paintsThrough(factory, brush);
}

bool hasTransparentStops(const IDOMGradientBrush& brush) {
    const IDOMGradientBrush::Stops stops = brush.getStops();
    return std::any_of(stops.begin(), stops.end(), [](const shared_ptr<IDOMGradientStop>& stop) {
        return stop && stop->getColor() && stop->getColor()->getAlpha() != 1;
    });
}

bool hasTransparency(IEDLClassFactory* factory, IDOMNode& node) {
    bool found = false;
    node.walkTree(
        [&](const shared_ptr<IDOMNode>& visited) {
            found = found || nodeIsComposited(factory, *visited);
            return !found;
        },
        true, true);
    return found;
}

} // namespace DIZ

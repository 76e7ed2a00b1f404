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

#include <algorithm>

namespace DIZ {
namespace {

bool isComposited(float opacity, int32_t blendMode, const shared_ptr<IDOMBrush>& opacityMask) {
    return opacity != 1 || blendMode != eBlendNormal || opacityMask;
}
bool paintsThrough(const shared_ptr<IDOMBrush>& brush) { return brush && hasTransparency(*brush); }

bool nodeIsComposited(IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(node);
        return isComposited(path.getOpacity(), path.getBlendMode(), path.getOpacityMask()) ||
               paintsThrough(path.getFill()) || paintsThrough(path.getStroke());
    }
    case eNodeGlyphs: {
        auto& glyphs = static_cast<IDOMGlyphs&>(node);
        return isComposited(glyphs.getOpacity(), glyphs.getBlendMode(), glyphs.getOpacityMask()) ||
               paintsThrough(glyphs.getFill());
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas: {
        auto& group = static_cast<IDOMTransparencyGroup&>(node);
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

bool hasTransparency(IDOMBrush& brush) {
    if (brush.getOpacity() != 1)
        return true;
    switch (brush.getBrushType()) {
    case eSolidColorBrush: {
        const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(brush).getColor();
        return color && color->getAlpha() != 1;
    }
    case eLinearGradientBrush:
    case eRadialGradientBrush: {
        const IDOMGradientBrush::Stops stops = static_cast<IDOMGradientBrush&>(brush).getStops();
        return std::any_of(stops.begin(), stops.end(), [](const shared_ptr<IDOMGradientStop>& stop) {
            return stop && stop->getColor() && stop->getColor()->getAlpha() != 1;
        });
    }
    case eMaskedBrush:
    case eSoftMaskBrush:
        return true;
    default:
        return false;
    }
}

bool hasTransparency(IDOMNode& node) {
    bool found = false;
    node.walkTree(
        [&found](const shared_ptr<IDOMNode>& visited) {
            found = found || nodeIsComposited(*visited);
            return !found;
        },
        true, true);
    return found;
}

} // namespace DIZ

/*
 * Enlarges a thin strip of a gradient so that it lies beneath the like strips painted right after
 * it, which keeps the colour below from showing at their edges. findStrip picks out opaque
 * rectangles, and areAlike and shareWholeSide decide whether two belong together. The path itself
 * isn't changed: the caller gets a new geometry, or null if the old one will do.
 */
#include "drun/domadapter/thinstrips.h"

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace DIZ::domadapter {
namespace {

// A rectangle in one colour, which hides all that lies beneath.
struct CStrip {
    Rect area;
    shared_ptr<IDOMColor> color;
};

std::optional<CStrip> findStrip(const IDOMNode& node) {
    if (node.getNodeType() != eNodePath)
        return std::nullopt;
    const auto& path = static_cast<const IDOMPathNode&>(node);
    const shared_ptr<IDOMBrush> fill = path.getFill();
    // Whatever lets the background through rules a strip out, since the later strips must hide the
    // added area completely.
    if (!fill || fill->getBrushType() != eSolidColorBrush || fill->getOpacity() != 1 || path.getStroke() ||
        path.getClip() || path.getOpacityMask() || path.getOpacity() != 1 || path.getBlendMode() != eBlendNormal ||
        path.getFillOverprint())
        return std::nullopt;
    CStrip strip{{}, static_cast<const IDOMSolidColorBrush&>(*fill).getColor()};
    const shared_ptr<IDOMPathGeometry> geometry = path.getGeometry();
    if (strip.color->getAlpha() != 1 || strip.color->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceN ||
        !geometry || !geometry->getRect(strip.area) || strip.area.isEmpty())
        return std::nullopt;
    return strip;
}

// Neighbours in a gradient are alike. Between others, such as the bars of a bar code, a trace of the colour beneath
// would show at the edges.
bool areAlike(const IDOMColor& a, const IDOMColor& b) {
    constexpr float largestStep = 0.2F;
    const shared_ptr<IDOMColorSpace> space = a.getColorSpace();
    if (!colorSpacesEqual(space, b.getColorSpace()))
        return false;
    // Every component must be close: grey 0.4 and 0.5 are alike, but 0 and 1, as in a bar code,
    // are not.
    for (uint32_t i = 0; i < space->getNumComponents(); ++i)
        if (std::abs(a.getComponentValue(i) - b.getComponentValue(i)) > largestStep)
            return false;
    return true;
}

bool shareWholeSide(const Rect& a, const Rect& b) {
    // For two strips of 2 by 100, side by side, the tolerance is 0.001 * min(4, 200) = 0.004, so a
    // wider gap parts them.
    const double tolerance = 1e-3 * std::min(a.width + b.width, a.height + b.height);
    const auto equal = [tolerance](double one, double other) { return std::abs(one - other) <= tolerance; };
    if (equal(a.x, b.x) && equal(a.width, b.width))
        return equal(a.y + a.height, b.y) || equal(b.y + b.height, a.y);
    return equal(a.y, b.y) && equal(a.height, b.height) && (equal(a.x + a.width, b.x) || equal(b.x + b.width, a.x));
}

} // namespace

shared_ptr<IDOMPathGeometry> reachBeneathNextStrips(IEDLClassFactory* factory, const IDOMPathNode& path,
                                                    const Matrix& toPaper, const Rect& paper) {
    // On a screen that shows the whole page, these are a few pixels.
    const double thin = std::max(paper.width, paper.height) / 200, farEnough = thin / 2;
    // These are the lengths on paper of one unit along each axis, also under rotation. On paper of
    // 800 by 600, thin is 4 and farEnough is 2, so a strip 1.5 units wide at scale 2 measures 3
    // and is thin.
    const double across = std::hypot(toPaper.a, toPaper.b), down = std::hypot(toPaper.c, toPaper.d);
    const auto isThin = [&](const Rect& strip) { return std::min(strip.width * across, strip.height * down) < thin; };
    const std::optional<CStrip> own = findStrip(path);
    if (!own || !isThin(own->area))
        return nullptr;
    Rect area = own->area;
    const auto getReach = [&] {
        return (area.width - own->area.width) * across + (area.height - own->area.height) * down;
    };
    // The first sibling that doesn't fit ends the search. Each strip is compared with the area
    // united so far, so the union stays a rectangle that the later strips cover. In the example
    // above, one neighbour adds 3, which is enough.
    for (const IDOMNode* node = path.nextSibling(); node && getReach() < farEnough; node = node->nextSibling()) {
        const std::optional<CStrip> next = findStrip(*node);
        if (!next || !isThin(next->area) || !shareWholeSide(area, next->area) || !areAlike(*own->color, *next->color) ||
            static_cast<const IDOMPathNode&>(*node).getRenderTransform() != path.getRenderTransform())
            break;
        uniteRect(area, next->area);
    }
    return area == own->area ? nullptr : IDOMPathGeometry::createFromRect(factory, area);
}

} // namespace DIZ::domadapter

#include "transforms/renderer/longpaths.h"

#include "transforms/framework/transformstate.h"

#include "common/libstroker/stroker.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Shorter ones aren't worth the work.
constexpr uint32_t manyElements = 10'000;

bool isPlain(const shared_ptr<IDOMBrush>& brush) { return !brush || brush->getBrushType() == eSolidColorBrush; }

// Tells on which sides of the rectangle a point lies. Points that have a side in common can't have the rectangle
// between them.
uint32_t findSides(const Rect& rect, const Point& point) {
    return uint32_t(point.x < rect.x) | uint32_t(point.x > rect.x + rect.width) << 1 | uint32_t(point.y < rect.y) << 2 |
           uint32_t(point.y > rect.y + rect.height) << 3;
}

// Where segments follow each other on one side of the rectangle, a line from the first point to the last takes their
// place. It stays on that side, so the path goes around each point of the rectangle as often as before.
CDOMPointsList shorten(const CDOMPointsList& elements, const Rect& seen) {
    CDOMPointsList result;
    uint32_t sides = 0; // The path has been on all of these since its last point in the result.
    bool skips = false;
    Point end;
    const auto finishLine = [&] {
        if (!std::exchange(skips, false))
            return;
        result.append(eLineTo, true, end);
        sides = findSides(seen, end);
    };
    for (uint32_t i = 0; i < elements.size(); ++i) {
        const eElementKind kind = elements.kind(i);
        if (kind != eLineTo && kind != eCurveTo) {
            finishLine();
            result.append(elements[i]);
            end = elements.point(i);
            sides = kind == eMoveTo ? findSides(seen, end) : 0; // The path goes on where the closed figure began.
            continue;
        }
        const uint32_t last = i + (kind == eCurveTo ? 2 : 0);
        uint32_t common = elements.flag(i) ? ~0U : 0; // A line can't take the place of segments without a stroke.
        for (uint32_t j = i; j <= last; ++j)
            common &= findSides(seen, elements.point(j));
        if (!(sides & common))
            finishLine();
        skips = sides & common;
        end = elements.point(last);
        if (skips) {
            sides &= common;
        } else {
            for (uint32_t j = i; j <= last; ++j)
                result.append(elements[j]);
            sides = findSides(seen, end);
        }
        i = last;
    }
    finishLine();
    return result;
}

void shortenPath(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& toPage, Rect seen) {
    const shared_ptr<IDOMPathGeometry> geometry = path.getGeometry();
    const auto list = geometry ? getPointsList(*geometry) : std::nullopt;
    if (!list || list->elements.size() < manyElements || !isPlain(path.getFill()) || !isPlain(path.getStroke()))
        return;
    Matrix toPath, toGeometry;
    if (!invertMatrix(toPage, toPath) || !invertMatrix(geometry->getTransform(), toGeometry))
        return;
    transformRectBounds(toPath, seen);
    if (path.getStroke()) {
        const CStrokeStyle style = getStrokeStyle(path);
        if (!style.dashes.empty()) // Their places depend on all that comes before them.
            return;
        const double reach = style.thickness * std::max(style.miterLimit, 1.0);
        seen = {seen.x - reach, seen.y - reach, seen.width + 2 * reach, seen.height + 2 * reach};
    }
    transformRectBounds(toGeometry, seen);
    CDOMPointsListPathGeometryData data;
    data.factory = factory;
    data.elements = shorten(getSimpleElements(*geometry, false), seen);
    data.transform = geometry->getTransform();
    data.fillRule = geometry->getFillRule();
    data.dropEmptyFigures = list->dropEmptyFigures;
    path.setGeometry(createPointsListGeometry(data));
}

void shortenPathsIn(IEDLClassFactory* factory, IDOMNode& parent, const CTransformState& state, const Rect& seen) {
    for (IDOMNode* child = parent.firstChild(); child; child = child->nextSibling()) {
        const CTransformState inside = state.forNode(*child, {.linearPart = true, .translation = true});
        if (child->getNodeType() == eNodePath)
            shortenPath(factory, static_cast<IDOMPathNode&>(*child), inside.matrix, seen);
        else
            shortenPathsIn(factory, *child, inside, seen);
    }
}

} // namespace

void shortenLongPaths(IEDLClassFactory* factory, IDOMFixedPage& page, const Rect& shown) {
    constexpr double margin = 4; // A hairline can be drawn a unit wide, and coarse pixels reach beyond the rectangle.
    shortenPathsIn(factory, page, {},
                   {shown.x - margin, shown.y - margin, shown.width + 2 * margin, shown.height + 2 * margin});
}

} // namespace DrunVexa

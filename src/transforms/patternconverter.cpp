#include "transforms/patternconverter.h"

#include "dom/geometry/domgeometry.h"
#include "dom/domclone.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/paint/domtilingbrush.h"
#include "transforms/framework/transformcommon.h"

#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

bool staysInFirstTile(IDOMPathGeometry& geometry, IDOMVisualBrush& brush) {
    Matrix toBrush;
    if (!invertMatrix(brush.getTransform(), toBrush))
        return false;
    Rect area = geometry.getBounds(true);
    transformRectBounds(toBrush, area);
    const Rect tile = brush.getViewport();
    // A tile far larger than what is painted isn't meant to repeat, even if rounding leaves a sliver outside.
    const double slack = tile.width * tile.height > 30 * area.width * area.height ? 0.001 : 0;
    return area.x >= tile.x - slack && area.y >= tile.y - slack && area.x + area.width <= tile.x + tile.width + slack &&
           area.y + area.height <= tile.y + tile.height + slack;
}

// Tells whether rectangles stay upright rectangles.
bool isUpright(const Matrix& matrix) { return (matrix.b == 0 && matrix.c == 0) || (matrix.a == 0 && matrix.d == 0); }

// Rounding errors let a rectangle reach into the tiles beside its own, and MuPDF 1.21 shows a line of pixels of those.
// Returns the rectangle without them, given that a tile lies at the origin.
Rect alignWithTiles(const Rect& area, double tileWidth, double tileHeight) {
    const auto align = [](double place, double step) {
        const double edge = std::round(place / step) * step;
        return std::abs(place - edge) < 1e-4 * step ? edge : place;
    };
    const Point corner{align(area.x, tileWidth), align(area.y, tileHeight)};
    return {corner.x, corner.y, align(area.x + area.width, tileWidth) - corner.x,
            align(area.y + area.height, tileHeight) - corner.y};
}

// libgxps 0.3 draws the tile at the origin before it repeats it, and so loses what a clip around the path hides there.
// Moving the path brings a tile from the middle of what is seen of it to the origin. Paths with the same pattern then
// also share their brush.
void bringTileToOrigin(IEDLClassFactory* factory, IDOMPathNode& path, IDOMVisualBrush& brush,
                       const CTransformState& state) {
    const auto stroke = path.getStroke();
    const Rect tile = brush.getViewport();
    const Matrix place = brush.getTransform();
    Matrix toTiles;
    if (path.getOpacityMask() || (stroke && stroke->getBrushType() != eSolidColorBrush) || tile.isEmpty() ||
        brush.getTileMode() > eTileTile || !invertMatrix(place, toTiles))
        return;
    Rect area = path.getGeometry()->getBounds(true);
    if (Matrix fromPage; state.hasBounds && invertMatrix(state.matrix, fromPage)) {
        Rect seen = state.bounds;
        transformRectBounds(fromPage, seen);
        intersectRect(seen, area);
        if (!seen.isEmpty())
            area = seen;
    }
    const Point middle = toTiles.map({area.x + area.width / 2, area.y + area.height / 2});
    const Point origin = place.map({tile.x + std::floor((middle.x - tile.x) / tile.width) * tile.width,
                                    tile.y + std::floor((middle.y - tile.y) / tile.height) * tile.height});
    const auto move = [&](const shared_ptr<IDOMPathGeometry>& geometry) {
        const shared_ptr<IDOMPathGeometry> moved = cloneObject(*geometry, factory);
        moved->setTransform(concat(geometry->getTransform(), Matrix{1, 0, 0, 1, -origin.x, -origin.y}));
        return moved;
    };
    const Matrix turn{place.a, place.b, place.c, place.d, 0, 0};
    const Point corner = turn.map({tile.x, tile.y});
    brush.setTransform(concat(turn, Matrix{1, 0, 0, 1, -corner.x, -corner.y}));
    path.setGeometry(move(path.getGeometry()));
    if (Rect rect; !stroke && isUpright(turn) && path.getGeometry()->getRect(rect)) {
        rect = alignWithTiles(rect, std::abs(turn.a * tile.width + turn.c * tile.height),
                              std::abs(turn.b * tile.width + turn.d * tile.height));
        if (!rect.isEmpty())
            path.setGeometry(IDOMPathGeometry::createFromRect(factory, rect));
    }
    if (path.getClip())
        path.setClip(move(path.getClip()));
    path.setRenderTransform(concat(Matrix{1, 0, 0, 1, origin.x, origin.y}, path.getRenderTransform()));
}

bool covers(const shared_ptr<IDOMPathGeometry>& geometry, const Matrix& matrix, const Rect& tile) {
    Rect area;
    if (!geometry || !geometry->getRect(area) || !isUpright(matrix))
        return !geometry;
    transformRectBounds(matrix, area);
    const double slack = 1e-5 * (tile.width + tile.height);
    return area.x <= tile.x + slack && area.y <= tile.y + slack && area.x + area.width >= tile.x + tile.width - slack &&
           area.y + area.height >= tile.y + tile.height - slack;
}

// Some programs clip to a shape and fill a rectangle around it. libgxps 0.3 then loses what the clip hides of the tile,
// which is all of it in the hole of a ring. So the shape itself is filled. A pattern may have a plain ground; more
// marks go on sharing the clip, which can be large.
bool fillClip(IEDLClassFactory* factory, IDOMGroup& group) {
    const shared_ptr<IDOMPathGeometry> clip = group.getClip();
    IDOMNode* const first = group.firstChild();
    if (!clip || !first || (first->nextSibling() && first->nextSibling()->nextSibling()))
        return false;
    const Rect area = clip->getBounds(true);
    bool hasPattern = false;
    for (const IDOMNode* node = first; node; node = node->nextSibling()) {
        const auto* const path = dynamic_cast<const IDOMPathNode*>(node);
        if (!path || !path->getFill() || path->getStroke() || path->getClip() || !path->getGeometry() ||
            !covers(path->getGeometry(), path->getRenderTransform(), area))
            return false;
        hasPattern |= path->getFill()->getBrushType() == eTilingPatternBrush;
    }
    if (!hasPattern)
        return false;
    Rect rect;
    const bool isRect = clip->getRect(rect);
    for (IDOMNode* node = first; node; node = node->nextSibling()) {
        auto& path = static_cast<IDOMPathNode&>(*node);
        const shared_ptr<IDOMPathGeometry> shape = cloneObject(*clip, factory);
        path.setGeometry(shape);
        if (Matrix toPath; invertMatrix(path.getRenderTransform(), toPath))
            shape->setTransform(concat(clip->getTransform(), toPath));
        if (!isRect)
            path.setEdgeMode(eEdgeNormal);
    }
    group.setClip(nullptr);
    return true;
}

// Returns the brush that repeats an image where a single image fills the tile, or null. It is shorter in a file.
shared_ptr<IDOMBrush> findTiledImage(IEDLClassFactory* factory, const IDOMVisualBrush& brush) {
    const Rect tile = brush.getViewport();
    Matrix toTile;
    shared_ptr<IDOMNode> node = brush.getVisual();
    for (; node && node->getNodeType() != eNodePath; node = node->getFirstChild()) {
        if (!node->hasChildren() || node->getFirstChild()->nextSibling())
            return nullptr;
        if (node->getNodeType() == eNodeVisualRoot)
            continue;
        const auto group = node->getNodeType() == eNodeGroup ? dynamicCast<IDOMGroup>(node) : nullptr;
        if (!group)
            return nullptr;
        toTile = concat(group->getRenderTransform(), toTile);
        if (!covers(group->getClip(), toTile, tile))
            return nullptr;
    }
    const auto path = dynamicCast<IDOMPathNode>(node);
    const auto image = path ? dynamicCast<IDOMImageBrush>(path->getFill()) : nullptr;
    if (!image || image->getBrushType() != eImageBrush || image->getTileMode() != eTileNone || path->getStroke() ||
        path->getOpacity() != 1 || path->getBlendMode() != eBlendNormal || path->getOpacityMask())
        return nullptr;
    toTile = concat(path->getRenderTransform(), toTile);
    const Matrix place = concat(image->getTransform(), toTile);
    Rect area = image->getViewport();
    transformRectBounds(place, area);
    const double slack = 1e-5 * (tile.width + tile.height);
    const auto isNear = [slack](double a, double b) { return std::abs(a - b) <= slack; };
    if (!isUpright(place) || !(brush.getViewbox() == tile) || !covers(path->getGeometry(), toTile, tile) ||
        !covers(path->getClip(), toTile, tile) || !isNear(area.x, tile.x) || !isNear(area.y, tile.y) ||
        !isNear(area.width, tile.width) || !isNear(area.height, tile.height))
        return nullptr;
    const shared_ptr<IDOMImageBrush> tiled = cloneObject(*image, factory);
    tiled->setTransform(concat(place, brush.getTransform()));
    tiled->setOpacity(image->getOpacity() * brush.getOpacity());
    tiled->setTileMode(brush.getTileMode());
    return tiled;
}

class CPatternConverterTransform : public CTransform<IPatternConverterTransform> {
public:
    CPatternConverterTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.shadings = true, .tracking = {.clipBounds = true}}) {}

    void setConvertAxialShadings(bool convert) override { change(m_axial, convert); }
    void setAxialShadingStops(uint32_t count) override { change(m_axialStops, count); }
    void setConvertRadialShadings(bool convert) override { change(m_radial, convert); }
    void setRadialShadingStops(uint32_t count) override { change(m_radialStops, count); }

    Brush transformTilingPatternBrush(Ref<IDOMTilingPatternBrush> brush, const State& state) override {
        const Brush result = CTransformCommon::transformTilingPatternBrush(brush, state);
        auto pattern = dynamicCast<IDOMTilingPatternBrush>(result);
        // Otherwise the cell would become a mask for the colour, and lose its sharp edges.
        if (pattern && pattern->getPatternColor()) {
            pattern = pattern->getColoredTilingBrush(getFactory());
            countCopy(*pattern->getVisual(), state);
        }
        const auto visual = pattern ? pattern->getEquivalentVisualBrush(getFactory()) : nullptr;
        const Brush image = visual ? findTiledImage(getFactory(), *visual) : nullptr;
        if (image)
            return image;
        return visual ? Brush(visual) : result;
    }

    Brush transformShadingPatternBrush(Ref<IDOMShadingPatternBrush> brush, const State&) override {
        Brush gradient;
        const auto convert = [&](auto& shading, uint32_t stops) {
            if (shading.looksLikeGradient(getFactory(), stops))
                gradient = shading.getEquivalentGradientBrush(getFactory(), stops);
        };
        if (const auto axial = dynamicCast<IDOMShadingPatternType2Brush>(brush); axial && m_axial)
            convert(*axial, m_axialStops);
        else if (const auto radial = dynamicCast<IDOMShadingPatternType3Brush>(brush); radial && m_radial)
            convert(*radial, m_radialStops);
        return gradient ? gradient : Brush(brush);
    }

    Node transformGroup(Ref<IDOMGroup> group, bool& changed, bool descend, const State& state) override {
        changed |= descend && fillClip(getFactory(), *group);
        return CTransformCommon::transformGroup(group, changed, descend, state);
    }

    // A reader may draw a tiled brush through a bitmap of the tile, and an untiled one as it is. MuPDF 1.21 and libgxps
    // 0.3 draw both alike.
    Node transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        const Node result = CTransformCommon::transformPathNode(path, changed, state);
        const auto fill = changed ? dynamicCast<IDOMVisualBrush>(path->getFill()) : nullptr;
        if (!fill || fill->getTileMode() == eTileNone || !path->getGeometry())
            return result;
        const shared_ptr<IDOMVisualBrush> brush = cloneObject(*fill, getFactory());
        if (staysInFirstTile(*path->getGeometry(), *fill))
            brush->setTileMode(eTileNone);
        bringTileToOrigin(getFactory(), *path, *brush, state);
        path->setFill(brush);
        return result;
    }

private:
    template<class T> void change(T& setting, T value) {
        setting = value;
        settingsChanged();
    }

    bool m_axial = true, m_radial = true;
    uint32_t m_axialStops = 255, m_radialStops = 255;
};

} // namespace

shared_ptr<IPatternConverterTransform> IPatternConverterTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                          const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CPatternConverterTransform>(root, abort);
}

} // namespace DrunVexa

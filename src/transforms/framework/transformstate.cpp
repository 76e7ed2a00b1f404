/*
 * Works out what a node or a brush passes on to its content during a walk: the matrix to the page,
 * the visible bounds, the innermost clip, colour settings, edge mode and brush use. Going one step
 * down copies the state and changes the copy, so siblings start from the same values and nothing
 * has to be undone on the way up. The tracking flags choose which parts a node updates and which
 * parts enter a cache key, so a walk should use the same flags for both.
 */
#include "transforms/framework/transformstate.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/nodes/domcanvas.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/domhashing.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The matrix is extended first because the clip lies in the node's own space, and limitBounds maps
// it through the matrix.
template<class Node>
void applyTransformAndClip(CTransformState& state, const Node& node, const CTransformTracking& tracking) {
    multiplyMatrix(state.matrix, node.getRenderTransform());
    if (!tracking.clipBounds && !tracking.clip)
        return;
    if (const shared_ptr<IDOMPathGeometry> clip = node.getClip()) {
        // An inner clip replaces the outer one here, whereas the bounds keep the intersection of
        // both. The pointer is not counted, so the node has to keep the geometry.
        state.clip = clip.get();
        state.limitBounds(clip->getBounds(true));
    }
}

void applyPlacement(CTransformState& state, const IDOMNode& node, const CTransformTracking& tracking) {
    switch (node.getNodeType()) {
    case eNodeFixedPage: {
        const auto& page = static_cast<const IDOMFixedPage&>(node);
        if (tracking.clipBounds)
            state.limitBounds({0, 0, page.getWidth(), page.getHeight()});
        break;
    }
    case eNodeGroup:
    case eNodeCharPathGroup:
    case eNodeTransparencyGroup:
    case eNodeCanvas:
        applyTransformAndClip(state, static_cast<const IDOMGroup&>(node), tracking);
        break;
    case eNodePath:
        applyTransformAndClip(state, static_cast<const IDOMPathNode&>(node), tracking);
        break;
    case eNodeGlyphs:
        applyTransformAndClip(state, static_cast<const IDOMGlyphs&>(node), tracking);
        break;
    case eNodeFormInstance:
        multiplyMatrix(state.matrix, static_cast<const IDOMFormInstance&>(node).getRenderTransform());
        break;
    case eNodeForm:
        multiplyMatrix(state.matrix, static_cast<const IDOMForm&>(node).getMatrix());
        // The form's matrix is already multiplied in, so limitBounds maps the box through it.
        if (tracking.clipBounds)
            state.limitBounds(node.getBounds(false, true));
        break;
    default:
        break;
    }
}

void applyColorSettings(CTransformState& state, const IDOMNode& node) {
    // A node without an intent leaves the inherited one alone, so the nearest setting wins. The
    // compensation below works the same way.
    if (const eRenderingIntent intent = getRenderingIntent(node); intent != eIntentNone) {
        state.hasRenderingIntent = true;
        state.renderingIntent = intent;
    }
    if (const eBlackPointCompensation compensation = getBlackPointCompensation(node); compensation != eBPCNone)
        state.blackPointCompensation = compensation;
}

// What an aliased canvas holds is aliased, too.
bool isAliased(const IDOMNode& node) {
    if (node.getNodeType() == eNodeCanvas)
        return static_cast<const IDOMCanvas&>(node).getEdgeMode() == eEdgeAliased;
    return node.getNodeType() == eNodePath && static_cast<const IDOMPathNode&>(node).getEdgeMode() == eEdgeAliased;
}

} // namespace

CTransformState CTransformState::initRoot(const IDOMNode& node) { return CTransformState().forNode(node); }

CTransformState CTransformState::forNode(const IDOMNode& node, const CTransformTracking& tracking) const {
    // A state of depth 999 still yields one of depth 1000; the next step down throws.
    if (depth >= deepestNesting)
        throwError(errNode, "The content is nested too deeply");
    CTransformState inside = *this;
    ++inside.depth;
    // The matrix is kept as a whole even if one part is tracked, since bounds and clips can't be
    // placed without it.
    if (tracking.needsMatrix())
        applyPlacement(inside, node, tracking);
    if (tracking.renderingIntent && node.hasProperties())
        applyColorSettings(inside, node);
    // The mode is set but not reset, so it reaches whatever lies below.
    if (tracking.edgeMode && isAliased(node))
        inside.edgeMode = eEdgeAliased;
    return inside;
}

CTransformState CTransformState::forBrush(const IDOMBrush& brush, eBrushUse use) const {
    CTransformState inside = *this;
    inside.brushUse = use;
    const eBrushType type = brush.getBrushType();
    // These types have to leave before the cast below, which expects a brush with a transform.
    if (type == eSolidColorBrush || type == eNullBrush || type == eMaskedBrush)
        return inside;
    multiplyMatrix(inside.matrix, static_cast<const IDOMTransformableBrush&>(brush).getTransform());
    bool tiled = false;
    if (type == eVisualBrush) {
        const auto& visual = static_cast<const IDOMVisualBrush&>(brush);
        // Content goes from the viewbox to the viewport first, then through the brush's transform,
        // then through the outer matrix.
        multiplyMatrix(inside.matrix, mapViewboxToViewport(visual.getViewbox(), visual.getViewport()));
        tiled = visual.getTileMode() != eTileNone;
    } else if (type == eTilingPatternBrush) {
        tiled = true;
        if (static_cast<const IDOMTilingPatternBrush&>(brush).getPaintType() == IDOMTilingPatternBrush::eUncolored)
            inside.uncoloredPattern = true;
    }
    // The matrix describes a single tile. Bounds and a clip that fit this one would cut content
    // that shows in another.
    if (tiled) {
        inside.hasBounds = false;
        inside.bounds = emptyRect;
        inside.clip = nullptr;
    }
    return inside;
}

void CTransformState::limitBounds(Rect area) {
    transformRectBounds(matrix, area);
    // Without this test, the first area would be intersected with the empty rectangle and nothing
    // would be left. With a matrix that doubles, the area {0, 0, 100, 50} becomes {0, 0, 200,
    // 100}.
    if (hasBounds)
        intersectRect(bounds, area);
    else
        bounds = area;
    hasBounds = true;
}

eRenderingIntent CTransformState::getRenderingIntent(const IDOMColorSpace& space) const {
    return hasRenderingIntent ? renderingIntent : space.getRenderingIntent();
}

// Objects are compared by address, from the innermost outwards.
bool CTransformState::isWithin(const void* formOrFont) const {
    for (const CEnclosing* outer = enclosing; outer; outer = outer->next)
        if (outer->object == formOrFont)
            return true;
    return false;
}

void CTransformState::hash(const CTransformTracking& tracking, uint64_t& key) const {
    // Both halves of the matrix are hashed apart, so a walk that tracks just the linear part gets
    // equal keys for equal sizes at different places.
    if (tracking.linearPart)
        hashMatrix({matrix.a, matrix.b, matrix.c, matrix.d, 0, 0}, key);
    if (tracking.translation)
        hashMatrix({1, 0, 0, 1, matrix.e, matrix.f}, key);
    if (tracking.clipBounds && hasBounds)
        hashRect(bounds, key);
    if (tracking.clip && clip)
        hashHashable(const_cast<IDOMPathGeometry&>(*clip), key);
    if (tracking.renderingIntent) {
        // An intent that no node has set counts as none. The member's default would look the same
        // as a perceptual intent that was set.
        hashValue(hasRenderingIntent ? renderingIntent : int32_t(eIntentNone), key);
        hashValue(blackPointCompensation, key);
    }
    if (tracking.edgeMode)
        hashValue(edgeMode, key);
    if (tracking.brushUse)
        hashValue(brushUse, key);
    if (tracking.uncoloredPattern)
        hashValue(uncoloredPattern, key);
}

Matrix mapViewboxToViewport(const Rect& viewbox, const Rect& viewport) {
    const double xScale = viewbox.width > 0 ? viewport.width / viewbox.width : 1;
    const double yScale = viewbox.height > 0 ? viewport.height / viewbox.height : 1;
    // For a viewbox {10, 0, 100, 50} and a viewport {20, 0, 200, 100}, both scales are 2 and the
    // horizontal offset is 20 - 10 * 2 = 0, so 10 maps to 20 and 110 to 220.
    return {xScale, 0, 0, yScale, viewport.x - viewbox.x * xScale, viewport.y - viewbox.y * yScale};
}

Matrix mapPixelsToViewport(const IDOMImageBrush& brush, IImageFrame& frame) {
    // The viewbox is measured in units of 1/96 inch, so pixels are scaled to these first: 300
    // pixels at 300 per inch become 96 units.
    return concat(Matrix{96 / frame.getXResolution(), 0, 0, 96 / frame.getYResolution(), 0, 0},
                  mapViewboxToViewport(brush.getViewbox(), brush.getViewport()));
}

} // namespace DrunVexa

// The nodes. Brushes are painted in brushpainting.cpp.
#include "transforms/rop/roprenderer.h"

#include "transforms/type3unpacker.h"

#include "common/libstroker/stroker.h"
#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/resources/domfont.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The test has a pixel to spare for the thinnest lines, whose bounds have no width.
bool isOutsideClip(const IDOMNode& node, const Matrix& matrix, const DrunShape& clip) {
    // The matrix is the parent's, without the node's own render transform, so the bounds have to
    // include that transform.
    Rect bounds = node.getBounds(true, true);
    transformRectBounds(matrix, bounds);
    // A clip from 10 to 20 is tested as 9 to 21. The margin would also turn an empty clip into a
    // rectangle two pixels wide, which is why the return line asks about the clip itself.
    intersectRect(bounds, {clip.x0 - 1.0, clip.y0 - 1.0, clip.x1 - clip.x0 + 2.0, clip.y1 - clip.y0 + 2.0});
    return clip.isEmpty() || bounds.isEmpty();
}

bool paintsNothing(const IDOMGlyphs& glyphs) {
    return glyphs.getFontRenderingEmSize() == 0 || !glyphs.getFill() || glyphs.isInvisible() ||
           glyphs.getOpacity() == 0;
}

// The outline stays in the path's own space, though the stroker is told the matrix. Callers must
// still apply the same matrix to it. The path must have a geometry, which both callers check
// first.
shared_ptr<IDOMPathGeometry> getStrokeOutline(IEDLClassFactory* factory, const IDOMPathNode& path,
                                              const Matrix& matrix) {
    shared_ptr<IDOMPathGeometry> outline = strokeGeometry(factory, *path.getGeometry(), matrix, getStrokeStyle(path));
    if (!outline)
        throwError(errGeneral, "Internal Error: Unable to generate stroked geometry for a path");
    return outline;
}

} // namespace

void CRopPaintContext::spendOnPixels(uint64_t count, ePixelWork work) {
    using platform::work_budget;
    // With four components a copied pixel costs twice the base price, a drawn one three times and
    // a flat one an eighth. The divisions come last, so that fractions are lost once per call and
    // not once per pixel: three components cost one and a half times the price. What is spent adds
    // up in the context across calls.
    uint64_t units = count * work_budget::per_pixel;
    switch (work) {
    case ePixelWork::flat:
        units /= 8;
        break;
    case ePixelWork::copied:
        units = units * space->getNumComponents() / 2;
        break;
    case ePixelWork::drawn:
        units *= 3;
        break;
    }
    if (!budget.spend(units))
        throwError(errTooMuchWork, "raster operations repeat without end");
}

CRopRenderer::CRopRenderer(CRopPaintContext& context, CRopBuffer& buffer, int32_t imageMargin)
    : m_context(context), m_root(context.root), m_factory(&m_root), m_space(context.space), m_buffer(buffer),
      m_imageMargin(imageMargin) {
    if (!m_space || m_space->getNumComponents() != buffer.getNumComponents())
        throwError(errGeneral,
                   "Internal Error: Mismatch of number of colour components between colour space and frame buffer");
}

// Clips and shapes both come through here. A missing clip rightly restricts nothing, but a missing
// shape would fill the whole clip, so callers that paint a geometry must rule out null beforehand.
CRopRenderer::Shape CRopRenderer::createDeviceShape(const shared_ptr<IDOMPathGeometry>& geometry, const Matrix& matrix,
                                                    const Shape& clip) {
    if (!geometry || clip->isEmpty())
        return clip;
    // Scaling and mirroring (b and c are 0) and quarter turns (a and d are 0) keep a rectangle
    // parallel to the axes. With a = 0, b = 1, c = -1, d = 0, one of 30 by 10 becomes 10 by 30 and
    // needs no general path conversion. Rotated or skewed ones do.
    const bool keepsAxes = (matrix.a == 0 && matrix.d == 0) || (matrix.b == 0 && matrix.c == 0);
    if (Rect rect; keepsAxes && geometry->getRect(rect))
        return dizShapeIntersect(deviceBoundsOfRect(rect, matrix), clip);
    return makeClippedShape(*geometry, matrix, clip);
}

CRopRenderer::Shape CRopRenderer::createShapeOfMark(IDrunVexa& root, IDOMNode& mark, const Matrix& outer,
                                                    const Shape& outerClip) {
    if (const auto* path = dynamic_cast<IDOMPathNode*>(&mark)) {
        if (!path->getGeometry())
            return dizShapeEmpty();
        const Matrix matrix = concat(path->getRenderTransform(), outer);
        // A path with a stroke counts as its stroke alone, even if it also has a fill. Its clip
        // lies in the same space as its geometry, so one matrix serves both.
        return createDeviceShape(path->getStroke() ? getStrokeOutline(&root, *path, matrix) : path->getGeometry(),
                                 matrix, createDeviceShape(path->getClip(), matrix, outerClip));
    }
    // Any node other than a path or a glyph run fails this cast with std::bad_cast.
    auto& glyphs = dynamic_cast<IDOMGlyphs&>(mark);
    if (paintsNothing(glyphs) || outerClip->isEmpty())
        return dizShapeEmpty();
    // This recurses just once, since the converted node is a path and takes the branch above.
    if (glyphs.getFont()->getFontType() != eFontType3)
        return createShapeOfMark(root, *glyphs.toPathNode(), outer, outerClip);

    // Bitmap glyphs have no outline, so they are painted in black to see where they leave marks.
    const auto black = dynamicCast<IDOMGlyphs>(glyphs.cloneNode(&root));
    black->setFill(IDOMSolidColorBrush::create(&root, createDeviceGrayColor(&root, 0)));
    CRopBuffer marks(getBounds(*outerClip), 1);
    // The separate context brings a gray space, whose single component matches the buffer. The
    // constructor would throw for the page's own space if that had more.
    CRopPaintContext context{root, IDOMColorSpaceDeviceGray::create(&root)};
    CRopRenderer(context, marks).renderNode(*black, outer, outerClip);
    return marks.findMarks();
}

void CRopRenderer::renderNode(IDOMNode& node, const Matrix& matrix, const Shape& clip) {
    // Groups, char path groups and unpacked glyphs all descend through this method, so one counter
    // bounds the recursion.
    if (++m_depth > CTransformState::deepestNesting)
        throwError(errNode, "The content is nested too deeply");
    switch (node.getNodeType()) {
    case eNodeFixedPage:
    case eNodeVisualRoot:
        renderChildren(node, matrix, clip);
        break;
    case eNodeGroup:
        renderGroup(static_cast<IDOMGroup&>(node), matrix, clip);
        break;
    case eNodeCharPathGroup:
        renderCharPathGroup(static_cast<IDOMCharPathGroup&>(node), matrix, clip);
        break;
    case eNodeGlyphs:
        renderGlyphs(static_cast<IDOMGlyphs&>(node), matrix, clip);
        break;
    case eNodePath:
        renderPathNode(static_cast<IDOMPathNode&>(node), matrix, clip);
        break;
    default:
        throwError(errGeneral, "Internal Error: Unexpected node type in rop renderer");
    }
    --m_depth;
    // The check follows the painting, so the marked node and its children are in the buffer, and
    // nothing that comes after them is. The exception also ends the loops of the enclosing groups.
    if (PValue value; node.hasProperties() && node.getProperty("RopRenderStop", value))
        throwError(errAborted);
}

void CRopRenderer::renderChildren(IDOMNode& node, const Matrix& matrix, const Shape& clip) {
    // Marks are opaque, so sibling order decides what stays visible: later children cover earlier
    // ones.
    for (IDOMNode* child = node.firstChild(); child; child = child->nextSibling())
        renderNode(*child, matrix, clip);
}

void CRopRenderer::renderGroup(IDOMGroup& group, const Matrix& outer, const Shape& clip) {
    const Matrix matrix = concat(group.getRenderTransform(), outer);
    // The clip is given in the group's own space and therefore needs the combined matrix. Children
    // are visited even if the clip becomes empty, so a "RopRenderStop" among them still takes
    // effect.
    renderChildren(group, matrix, createDeviceShape(group.getClip(), matrix, clip));
}

void CRopRenderer::renderCharPathGroup(IDOMCharPathGroup& group, const Matrix& outer, const Shape& outerClip) {
    const Matrix matrix = concat(group.getRenderTransform(), outer);
    const Shape clip = createDeviceShape(group.getClip(), matrix, outerClip);
    if (group.getKind() == IDOMCharPathGroup::eStroked) {
        if (const shared_ptr<IDOMPathNode> letters = getStrokedOutlines(m_factory, group))
            renderPathNode(*letters, matrix, clip);
        return;
    }
    if (group.getKind() != IDOMCharPathGroup::eClipping)
        throwError(errGeneral, "Internal Error: Invalid char path group type");

    // The letters act as a further clip for the content. They are fetched with the identity matrix
    // because createDeviceShape applies the group's matrix, which would otherwise count twice.
    if (const shared_ptr<IDOMNode> content = group.getClippedContent())
        renderNode(*content, matrix, createDeviceShape(getOutlines(m_factory, group, Matrix()), matrix, clip));
}

void CRopRenderer::renderPathNode(IDOMPathNode& path, const Matrix& outer, const Shape& outerClip) {
    const shared_ptr<IDOMPathGeometry> geometry = path.getGeometry();
    // Without this check a null geometry would paint the whole clip.
    if (!geometry || isOutsideClip(path, outer, *outerClip))
        return;
    const Matrix matrix = concat(path.getRenderTransform(), outer);
    const Shape clip = createDeviceShape(path.getClip(), matrix, outerClip);
    // The fill goes first, so that the stroke covers the inner half of its line width. Both are
    // limited by the path's own clip.
    if (const shared_ptr<IDOMBrush> fill = path.getFill())
        renderBrush(createDeviceShape(geometry, matrix, clip), *fill, path.getRenderingIntent(), matrix);
    if (const shared_ptr<IDOMBrush> stroke = path.getStroke())
        renderBrush(createDeviceShape(getStrokeOutline(m_factory, path, matrix), matrix, clip), *stroke,
                    path.getRenderingIntent(), matrix);
}

void CRopRenderer::renderGlyphs(IDOMGlyphs& glyphs, const Matrix& matrix, const Shape& clip) {
    if (paintsNothing(glyphs) || isOutsideClip(glyphs, matrix, *clip))
        return;
    // The matrix is passed on without the run's render transform, because renderPathNode adds the
    // transform of the node it gets.
    if (glyphs.getFont()->getFontType() != eFontType3)
        return renderPathNode(*glyphs.toPathNode(), matrix, clip);
    bool changed = false;
    // The transform works on a clone, which keeps the page's own node out of its hands. Its result
    // is judged by the node type below, not by the flag.
    const shared_ptr<IDOMNode> content =
        IType3UnpackerTransform::create(&m_root)->transform(glyphs.cloneNode(m_factory), changed);
    if (!content)
        throwError(errGeneral, "Internal Error: Unexpected result from IType3UnpackerTransform - content droppped");
    // A result that is still a glyph run would lead straight back here and repeat until the
    // nesting limit throws, so it paints nothing. For createShapeOfMark such a run leaves no
    // marks.
    if (content->getNodeType() != eNodeGlyphs)
        renderNode(*content, matrix, clip);
}

} // namespace DrunVexa

/*
 * Keeps a running copy of the page's pixels, limited to where they will be read or shown, and
 * turns merged operations into a single image node. Painting touches the pixels only, while
 * merging also marks them in a mask and widens the merged bounds, so that later painting there is
 * followed too. Taking the picture writes out those bounds with their mask and empties both, but
 * leaves the pixels. Separately, a coarse grid finds earlier results that a new shape covers
 * completely.
 */
#include "transforms/rop/backdrop.h"

#include "transforms/rop/imagewriter.h"

#include "controller/values/pvalue.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr int32_t cellSize = 100; // pixels

} // namespace

CRopBackdrop::CRopBackdrop(CRopPaintContext& context, const CDOMIntRect& area, const DrunShapePtr& readArea)
    : m_context(context), m_pixels(area, context.space->getNumComponents()), m_pictureMask(area, 1),
      m_readArea(readArea), m_mergedArea(dizShapeEmpty()) {}

// From here on, getNeededPart() keeps only what lies in the merged area, so other painting is
// skipped.
void CRopBackdrop::endReading() { m_readArea = dizShapeEmpty(); }

DrunShapePtr CRopBackdrop::getNeededPart(const DrunShapePtr& shape) const {
    return dizShapeIntersect(shape, dizShapeUnion(m_readArea, m_mergedArea));
}

void CRopBackdrop::paint(IDOMNode& node, const Matrix& toDevice, const DrunShapePtr& clip) {
    if (const DrunShapePtr needed = getNeededPart(clip); !needed->isEmpty())
        CRopRenderer(m_context, m_pixels).renderNode(node, toDevice, needed);
}

void CRopBackdrop::paint(CRopOperation& operation) {
    // No mask is passed, as the operation's own node shows these pixels.
    operation.applyTo(m_pixels, *getNeededPart(operation.getShape()), nullptr);
}

void CRopBackdrop::merge(CRopOperation& operation, const DrunShape& shape) {
    operation.applyTo(m_pixels, shape, &m_pictureMask);
    m_mergedArea = uniteBounds(*m_mergedArea, shape);
}

void CRopBackdrop::mergeReadArea() {
    m_pictureMask.fill(*m_readArea, {opaquePixel, 0, 0});
    m_mergedArea = uniteBounds(*m_mergedArea, *m_readArea);
}

shared_ptr<IDOMPathNode> CRopBackdrop::takePicture(const Matrix& toDevice) {
    const CDOMIntRect area = getBounds(*m_mergedArea);
    CRopImageWriter writer(m_context.root, m_context.space, area, true);
    std::vector<uint8_t> row(m_pixels.countBytes(area.width)), mask(size_t(area.width));
    for (int32_t y = area.y; y < area.y + area.height; ++y) {
        m_pixels.readRun(y, area.x, area.x + area.width, row.data());
        m_pictureMask.readRun(y, area.x, area.x + area.width, mask.data());
        writer.writeRow(row.data(), mask.data());
    }
    m_pictureMask = CRopBuffer(m_pixels.getArea(), 1);
    m_mergedArea = dizShapeEmpty();

    Matrix fromDevice;
    // The rectangle is in device pixels, so the node's matrix has to undo that of its parent.
    invertMatrix(toDevice, fromDevice);
    const Rect rect{double(area.x), double(area.y), double(area.width), double(area.height)};
    IEDLClassFactory* const factory = &m_context.root;
    const shared_ptr<IDOMPathNode> picture = IDOMPathNode::create(
        factory, IDOMPathGeometry::createFromRect(factory, rect), writer.finish(Matrix()), fromDevice);
    picture->setProperty("RopResult", PValue(true));
    picture->setProperty(printerPixelsKey, PValue(true));
    return picture;
}

void CRopResults::add(const shared_ptr<IDOMNode>& node, const DrunShapePtr& shape) {
    m_results.emplace(std::pair{shape->y0 / cellSize, shape->x0 / cellSize}, CResult{node, shape});
}

std::vector<shared_ptr<IDOMNode>> CRopResults::takeHiddenNodes(const DrunShape& shape) {
    std::vector<shared_ptr<IDOMNode>> hidden;
    // A result inside the shape has its top left corner within the shape's bounds, so other cells
    // needn't be searched. A shape from (150, 20) to (420, 130) looks at rows 0 and 1, columns 1
    // to 4.
    for (int32_t row = shape.y0 / cellSize; row <= shape.y1 / cellSize; ++row) {
        const auto end = m_results.upper_bound({row, shape.x1 / cellSize});
        for (auto entry = m_results.lower_bound({row, shape.x0 / cellSize}); entry != end;) {
            if (dizShapeContains(shape, *entry->second.shape)) {
                hidden.push_back(entry->second.node);
                // Erasing from a multimap leaves other iterators valid, so `end` still holds.
                entry = m_results.erase(entry);
            } else {
                ++entry;
            }
        }
    }
    return hidden;
}

} // namespace DrunVexa

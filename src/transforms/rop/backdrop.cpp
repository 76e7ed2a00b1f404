#include "transforms/rop/backdrop.h"

#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/dompath.h"
#include "drun/storedimage.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr int32_t cellSize = 100; // pixels

} // namespace

CRopBackdrop::CRopBackdrop(IDrunVexa& root, const shared_ptr<IDOMColorSpace>& space, const CDOMIntRect& area)
    : m_root(root), m_space(space), m_pixels(area, space->getNumComponents()), m_shape(m_pixels.getShape()),
      m_renderer(root, space, m_pixels) {}

void CRopBackdrop::paint(IDOMNode& node, const Matrix& toDevice, const DrunShapePtr& clip) {
    if (const DrunShapePtr visible = dizShapeIntersect(clip, m_shape); !visible->isEmpty())
        m_renderer.renderNode(node, toDevice, visible);
}

CRopBuffer& CRopBackdrop::getPixels(const DrunShape& shape) {
    if (!dizShapeContains(*m_shape, shape))
        throwError(errGeneral, "Requesting from the backdrop an area which is not present");
    return m_pixels;
}

shared_ptr<IDOMNode> CRopBackdrop::createPicture(const Matrix& toDevice) {
    const CDOMIntRect& area = m_pixels.getArea();
    CStoredImageWriter writer(m_root, m_space, uint32_t(area.width), uint32_t(area.height), 8);
    for (int32_t y = area.y; y < area.y + area.height; ++y)
        writer.writeRow(m_pixels.pixelAt(area.x, y));
    Matrix fromDevice;
    invertMatrix(toDevice, fromDevice);
    const shared_ptr<IDOMNode> picture = IDOMPathNode::createImageRectangle(
        &m_root, writer.finish(), {double(area.x), double(area.y), double(area.width), double(area.height)},
        fromDevice);
    picture->setProperty("RopResult", PValue(true));
    return picture;
}

void CRopResults::add(const shared_ptr<IDOMNode>& node, const DrunShapePtr& shape) {
    m_results.emplace(std::pair{shape->y0 / cellSize, shape->x0 / cellSize}, CResult{node, shape});
}

std::vector<shared_ptr<IDOMNode>> CRopResults::takeHiddenNodes(const DrunShape& shape) {
    std::vector<shared_ptr<IDOMNode>> hidden;
    for (int32_t row = shape.y0 / cellSize; row <= shape.y1 / cellSize; ++row) {
        const auto end = m_results.upper_bound({row, shape.x1 / cellSize});
        for (auto entry = m_results.lower_bound({row, shape.x0 / cellSize}); entry != end;) {
            if (dizShapeContains(shape, *entry->second.shape)) {
                hidden.push_back(entry->second.node);
                entry = m_results.erase(entry);
            } else {
                ++entry;
            }
        }
    }
    return hidden;
}

} // namespace DrunVexa

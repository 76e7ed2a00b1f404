/*
 * Combines the paint and the source of a group with the pixels beneath by a raster operation. A
 * CRopOperand delivers its operand run by run, from a solid colour, a tile or strips rendered on
 * demand, and CRopOperation feeds the runs to m_rop. The outcome is a repainted node, of one
 * colour or with an image, or a change made straight to a buffer. The runs lie in scratch memory,
 * so a result must be used before the next run is asked for. Going from the top down paints each
 * strip once.
 */
#include "transforms/rop/operation.h"

#include "transforms/rop/imagewriter.h"

#include "common/roprender/rop.h"
#include "controller/edlerror.h"
#include "dom/domproperties.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/dompath.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// A coarser device paints a little beyond the pixels of our shape, and must find the image there.
constexpr int32_t imageMargin = 16;

shared_ptr<IDOMBrush> getBrushUnlessGroup(const shared_ptr<IDOMNode>& operand) {
    if (!operand)
        throwError(errUndefined);
    return operand->getNodeType() == eNodeGroup ? nullptr : getOperandBrush(*operand);
}

template<size_t numComponents> bool isWhite(const uint8_t* row, size_t x) {
    return (numComponents == 1 ? row[x] : row[3 * x] & row[3 * x + 1] & row[3 * x + 2]) == 255;
}

// The pattern is read only if it can be transparent.
template<size_t numComponents>
void findTransparentPixels(const CRopGroup& group, const uint8_t* pattern, const uint8_t* source, size_t count,
                           uint8_t* mask) {
    const uint8_t forWhiteSource = group.sourceTransparent ? transparentPixel : opaquePixel;
    const bool paintTransparent = group.paintTransparent;
    for (size_t x = 0; x < count; ++x) {
        const uint8_t forPaint =
            paintTransparent && isWhite<numComponents>(pattern, x) ? transparentPixel : opaquePixel;
        // A white source pixel is decided by sourceTransparent alone. The paint has a say only
        // where the source isn't white, so white paint on an opaque white source stays opaque.
        mask[x] = isWhite<numComponents>(source, x) ? forWhiteSource : forPaint;
    }
}

// The mask selects the bits of each byte, so that the compiler can use vector instructions.
template<size_t numComponents>
[[gnu::optimize("tree-vectorize", "vect-cost-model=dynamic")]] void copyOpaque(const uint8_t* mask, const uint8_t* from,
                                                                               size_t count, uint8_t* to) {
    // Each mask byte must be all zeros or all ones: 0 passes the byte of `from`, and 255 keeps the
    // byte of `to`. A value between would mix the bits of both.
    static_assert(opaquePixel == 0 && transparentPixel == UINT8_MAX);
    for (size_t x = 0; x < count; ++x)
        for (size_t i = x * numComponents; i < (x + 1) * numComponents; ++i)
            to[i] = uint8_t((from[i] & ~mask[x]) | (to[i] & mask[x]));
}

void copyWhereOpaque(const uint8_t* mask, const uint8_t* from, uint32_t numComponents, int32_t count, uint8_t* to) {
    (numComponents == 1 ? copyOpaque<1> : copyOpaque<3>)(mask, from, size_t(count), to);
}

} // namespace

// The strip starts without rows, so the first getRun that needs one paints it. A solid operand
// fills m_run once, for the full width of the area. A group, or a brush for which no tile is
// found, goes through the strips.
CRopOperand::CRopOperand(CRopPaintContext& context, const shared_ptr<IDOMNode>& node, const Matrix& toDevice,
                         const CDOMIntRect& area)
    : m_node(node), m_brush(getBrushUnlessGroup(node)),
      m_isSolid(m_brush && m_brush->getBrushType() == eSolidColorBrush),
      m_toDevice(concat(getOperandTransform(*node), toDevice)), m_area(area),
      m_strip({0, 0, 0, 0}, context.space->getNumComponents()), m_renderer(context, m_strip, imageMargin),
      m_run(m_strip.countBytes(area.width)) {
    if (m_isSolid)
        repeatPixel(m_renderer.getPixel(static_cast<IDOMSolidColorBrush&>(*m_brush), getRenderingIntent(*node)),
                    m_strip.getNumComponents(), area.width, m_run.data());
    else if (m_brush)
        m_tile = m_renderer.findTile(*m_brush, m_toDevice);
}

// The first pixel returned is that of x0, and the run mustn't be wider than the area. A solid
// operand ignores the position, as its row is the same everywhere.
const uint8_t* CRopOperand::getRun(int32_t y, int32_t x0, int32_t x1) {
    if (m_tile) {
        std::fill_n(m_run.data(), m_strip.countBytes(x1 - x0), uint8_t(UINT8_MAX));
        m_tile->paintRun(y, x0, x1, m_run.data());
    } else if (!m_isSolid) {
        if (const CDOMIntRect& rows = m_strip.getArea(); y < rows.y || y >= rows.y + rows.height)
            paintStrip(y);
        m_strip.readRun(y, x0, x1, m_run.data());
    }
    return m_run.data();
}

// The strip starts at the row asked for and stops at the bottom of the area. With a width of 2000
// and 3000 rows from 0, strips start at 0, 1048 and 2096, and the last has 904 rows.
void CRopOperand::paintStrip(int32_t top) {
    const int32_t height = std::min(getStripHeight(m_area.width), m_area.y + m_area.height - top);
    m_strip = CRopBuffer({m_area.x, top, m_area.width, height}, m_strip.getNumComponents());
    DrunShapePtr within = shapeOfRect(m_strip.getArea());
    if (m_brush)
        return m_renderer.renderBrush(within, *m_brush, getRenderingIntent(*m_node), m_toDevice);
    if (const shared_ptr<IDOMPathGeometry> clip = static_cast<IDOMGroup&>(*m_node).getClip())
        within = dizShapeIntersect(deviceBoundsOfRect(clip->getBounds(true), m_toDevice), within);
    m_renderer.renderChildren(*m_node, m_toDevice, within);
}

// The scratch rows are as wide as the clip, so no run may be wider. An operand that neither the
// operation nor the mask needs isn't created, and getOperands gives null for it.
CRopOperation::CRopOperation(CRopPaintContext& context, const CRopGroup& group, const Matrix& toDevice,
                             const DrunShapePtr& clip)
    : m_context(context), m_root(context.root), m_group(group), m_rop(*getRop(group.code)), m_space(context.space),
      m_numComponents(m_space->getNumComponents()), m_toDevice(toDevice), m_clip(clip),
      m_destination(size_t(clip->x1 - clip->x0) * m_numComponents), m_result(m_destination.size()),
      m_mask(size_t(clip->x1 - clip->x0)) {
    if (m_rop.usesPattern() || group.paintTransparent)
        m_pattern.emplace(context, group.paint, toDevice, getBounds(*clip));
    // Whether white paint is transparent depends on the source, too.
    if (m_rop.usesSource() || group.isMasked())
        m_source.emplace(context, group.source, toDevice, getBounds(*clip));
}

// ---- Where it paints

const DrunShapePtr& CRopOperation::getShape() {
    if (m_shape)
        return m_shape;
    if (const auto group = dynamicCast<IDOMGroup>(m_group.source))
        m_shape =
            CRopRenderer::createDeviceShape(group->getClip(), concat(group->getRenderTransform(), m_toDevice), m_clip);
    else
        m_shape = CRopRenderer::createShapeOfMark(m_root, *m_group.source, m_toDevice, m_clip);
    return m_shape;
}

DrunShapePtr CRopOperation::getSeamlessShape() {
    const auto path = dynamicCast<IDOMPathNode>(m_group.source);
    // Only a filled path without stroke, clip or mask is cut anew, by ePixelCentres. The result
    // isn't kept in m_shape, so getShape still returns its own shape.
    if (!path || !path->getGeometry() || path->getStroke() || path->getClip() || m_group.isMasked())
        return getShape();
    return makeClippedShape(*path->getGeometry(), concat(path->getRenderTransform(), m_toDevice), m_clip,
                            ePixelCentres);
}

DrunShapePtr CRopOperation::getImageArea() {
    // The margin stops at the clip, because the operands and scratch rows reach no further. A
    // shape from x 100 to 200 in a clip from 90 to 400 gives 90 to 216.
    const DrunShape& shape = *getShape();
    return dizShapeFromRect(std::max(shape.x0 - imageMargin, m_clip->x0), std::max(shape.y0 - imageMargin, m_clip->y0),
                            std::min(shape.x1 + imageMargin, m_clip->x1), std::min(shape.y1 + imageMargin, m_clip->y1));
}

// ---- Its pixels

CRopOperation::CRun CRopOperation::getOperands(int32_t y, int32_t x0, int32_t x1) {
    return {m_pattern ? m_pattern->getRun(y, x0, x1) : nullptr, m_source ? m_source->getRun(y, x0, x1) : nullptr};
}

void CRopOperation::makeMask(const CRun& run, int32_t count) {
    const auto find = m_numComponents == 1 ? findTransparentPixels<1> : findTransparentPixels<3>;
    find(m_group, run.pattern, run.source, size_t(count), m_mask.data());
}

// Leaves the result in m_result and, for a masked group, the mask in m_mask, both from index 0.
// m_destination is loaded only if the operation reads it; otherwise it holds old bytes.
void CRopOperation::combineRun(const CRopBuffer& destination, int32_t y, int32_t x0, int32_t x1) {
    const CRun run = getOperands(y, x0, x1);
    if (m_rop.usesDestination())
        destination.readRun(y, x0, x1, m_destination.data());
    m_rop.apply(uint32_t(x1 - x0) * m_numComponents, m_result.data(), run.pattern, run.source, m_destination.data());
    if (m_group.isMasked())
        makeMask(run, x1 - x0);
}

// ---- Solid operands

bool CRopOperation::hasSolidOperands() const {
    return (!m_pattern || m_pattern->isSolid()) && (!m_source || m_source->isSolid());
}

CRopOperation::CRun CRopOperation::getSolidOperands() { return getOperands(m_clip->y0, m_clip->x0, m_clip->x1); }

// In gray the other two components stay 0, so that results can be compared as whole pixels.
CRopBuffer::Pixel CRopOperation::getSolidResult(const CRopBuffer::Pixel& destination) {
    const CRun run = getSolidOperands();
    CRopBuffer::Pixel result{};
    m_rop.apply(m_numComponents, result.data(), run.pattern, run.source, destination.data());
    return result;
}

// Each bit is computed alone, so black and white try all that a destination can hold.
bool CRopOperation::changesNothing() {
    if (!hasSolidOperands())
        return false;
    if (m_group.isMasked()) {
        // Solid operands make all pixels alike, so the mask of one pixel speaks for the whole.
        makeMask(getSolidOperands(), 1);
        if (m_mask[0] == transparentPixel)
            return true;
    }
    const CRopBuffer::Pixel black{}, white = CRopBuffer::getWhite(m_numComponents);
    // If 0 stays 0 and 1 stays 1 in each bit, any value stays. An XOR with black passes; an XOR
    // with white fails, as it turns black into white.
    return getSolidResult(black) == black && getSolidResult(white) == white;
}

shared_ptr<IDOMNode> CRopOperation::findSolidResult(const CRopBuffer& destination) {
    if (!hasSolidOperands())
        return nullptr;
    CRopBuffer::Pixel result = getSolidResult({});
    // If black and white give the same result, the destination doesn't matter. Otherwise it must
    // have one colour under the shape: an XOR with 255 over 48 gives 207. The mask isn't looked
    // at, so a wholly transparent operation has to be ruled out first, with changesNothing.
    if (result != getSolidResult(CRopBuffer::getWhite(m_numComponents))) {
        const std::optional<CRopBuffer::Pixel> beneath = destination.findCommonColor(*getShape());
        if (!beneath)
            return nullptr;
        result = getSolidResult(*beneath);
    }
    const float values[] = {result[0] / 255.0f, result[1] / 255.0f, result[2] / 255.0f};
    return repaintSource(&m_root, *m_group.source, IDOMSolidColorBrush::createFromValues(&m_root, m_space, 1, values));
}

// ---- Any operands

shared_ptr<IDOMNode> CRopOperation::createImageResult(const CRopBuffer& destination) {
    Matrix fromDevice;
    // Without an inverse, the image can't be placed in the space of the node, and the result is an
    // empty group.
    if (!invertMatrix(concat(getOperandTransform(*m_group.source), m_toDevice), fromDevice))
        return IDOMGroup::create(&m_root);

    const CDOMIntRect area = getBounds(*getImageArea());
    // Where the destination is known, its pixels fill the gaps: only a whole picture has the right tone on a coarser
    // page.
    const bool fillsGaps = m_group.isMasked() && m_rop.usesDestination();
    CRopImageWriter writer(m_root, m_space, area, m_group.isMasked() && !fillsGaps);
    for (int32_t y = area.y; y < area.y + area.height; ++y) {
        combineRun(destination, y, area.x, area.x + area.width);
        // fillsGaps implies that combineRun has just read the destination into m_destination. So
        // the gaps already hold the right pixels, and the opaque results go on top.
        if (fillsGaps)
            copyWhereOpaque(m_mask.data(), m_result.data(), m_numComponents, area.width, m_destination.data());
        writer.writeRow(fillsGaps ? m_destination.data() : m_result.data(), m_mask.data());
    }
    shared_ptr<IDOMNode> result = repaintSource(&m_root, *m_group.source, writer.finish(fromDevice));
    result->setProperty(printerPixelsKey, PValue(true));
    return result;
}

void CRopOperation::applyTo(CRopBuffer& destination, const DrunShape& shape, CRopBuffer* painted) {
    m_context.spendOnPixels(countPixels(shape), hasSolidOperands() ? ePixelWork::flat : ePixelWork::copied);
    const CRopBuffer::Pixel opaque{opaquePixel, 0, 0};
    if (hasSolidOperands()) {
        const CRun run = getSolidOperands();
        // Solid rows fit a piece at any x, and a cell of one colour costs one pixel. The mask
        // isn't read on this path either.
        destination.mapColors(shape, [&](uint8_t* to, const uint8_t* from, size_t size) {
            m_rop.apply(uint32_t(size), to, run.pattern, run.source, from);
        });
        if (painted)
            painted->fill(shape, opaque);
        return;
    }
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        combineRun(destination, y, x0, x1);
        if (!m_group.isMasked()) {
            destination.writeRun(y, x0, x1, m_result.data());
            if (painted)
                painted->fillRun(y, x0, x1, opaque);
            return;
        }
        // Transparent pixels must keep what the destination has, so its run is read and
        // overwritten only where the mask is opaque.
        destination.editRun(y, x0, x1, [&](uint8_t* to) {
            copyWhereOpaque(m_mask.data(), m_result.data(), m_numComponents, x1 - x0, to);
        });
        // The mask is both selector and source here: opaque pixels write their 0, and the others
        // leave older marks alone. So marks add up over several operations. `painted` must have
        // one component.
        if (painted)
            painted->editRun(y, x0, x1,
                             [&](uint8_t* marks) { copyWhereOpaque(m_mask.data(), m_mask.data(), 1, x1 - x0, marks); });
    });
}

} // namespace DrunVexa

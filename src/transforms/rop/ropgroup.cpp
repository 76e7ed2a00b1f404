#include "transforms/rop/ropgroup.h"

#include "transforms/rop/roprenderer.h"

#include "common/pdfobjects/pdfobject.h"
#include "common/roprender/rop.h"
#include "dom/nodes/contentdetails.h"
#include "dom/domclone.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "drun/storedimage.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

bool hasProperty(const IDOMNode& node, std::string_view key) {
    PValue value;
    return node.hasProperties() && node.getProperty(key, value);
}

shared_ptr<IDOMNode> findMarkedChild(IDOMNode& group, std::string_view key) {
    IDOMNode* child = group.firstChild();
    while (child && !hasProperty(*child, key))
        child = child->nextSibling();
    return child;
}

Matrix getOperandTransform(IDOMNode& operand) {
    switch (operand.getNodeType()) {
    case eNodePath:
        return static_cast<IDOMPathNode&>(operand).getRenderTransform();
    case eNodeGlyphs:
        return static_cast<IDOMGlyphs&>(operand).getRenderTransform();
    case eNodeGroup:
        return static_cast<IDOMGroup&>(operand).getRenderTransform();
    default:
        throwError(errUnsupported);
    }
}

// An operand's paint over all of the result's area, whatever its own shape. Where it paints nothing it is white.
class COperandRaster {
public:
    COperandRaster(IDrunVexa& root, const shared_ptr<IDOMNode>& operand, const CRopRaster& raster)
        : m_brush(getBrush(operand)),
          m_pixels({raster.area.x, raster.area.y, raster.area.width, isSolid() ? 1 : raster.area.height},
                   raster.space->getNumComponents()) {
        CRopRenderer renderer(root, raster.space, m_pixels);
        const Matrix matrix = concat(getOperandTransform(*operand), raster.toDevice);
        if (m_brush)
            renderer.renderBrush(m_pixels.getShape(), *m_brush, getRenderingIntent(*operand), matrix);
        else
            renderer.renderChildren(*operand, matrix, m_pixels.getShape());
    }

    const uint8_t* getRow(int32_t y) {
        return m_pixels.pixelAt(m_pixels.getArea().x, isSolid() ? m_pixels.getArea().y : y);
    }

private:
    static shared_ptr<IDOMBrush> getBrush(const shared_ptr<IDOMNode>& operand) {
        if (!operand)
            throwError(errUndefined);
        return operand->getNodeType() == eNodeGroup ? nullptr : getOperandBrush(*operand);
    }
    // One row serves for all.
    bool isSolid() const { return m_brush && m_brush->getBrushType() == eSolidColorBrush; }

    const shared_ptr<IDOMBrush> m_brush; // null for a group
    CRopBuffer m_pixels;
};

// Sets a bit for each pixel that is painted. False: all of them are.
bool writeMaskRow(const CRopGroup& group, const uint8_t* pattern, const uint8_t* source, uint32_t width,
                  uint32_t components, std::vector<uint8_t>& bits) {
    const auto isWhite = [components](const uint8_t* row, size_t x) {
        return components == 1 ? row[x] == 255 : (row[3 * x] & row[3 * x + 1] & row[3 * x + 2]) == 255;
    };
    bits.assign((width + 7) / 8, 0xFF);
    bool anyTransparent = false;
    for (uint32_t x = 0; source && x < width; ++x) {
        if (isWhite(source, x) ? group.sourceTransparent : group.paintTransparent && isWhite(pattern, x)) {
            bits[x / 8] &= uint8_t(~(0x80 >> x % 8));
            anyTransparent = true;
        }
    }
    return anyTransparent;
}

struct CRopImages {
    shared_ptr<IDOMImage> result;
    shared_ptr<IDOMImage> mask; // null when no pixel is transparent
};

CRopImages combineOperands(IDrunVexa& root, const CRopGroup& group, const CRopRaster& raster) {
    const IRop& rop = *getRop(group.code);
    std::optional<COperandRaster> pattern, source;
    if (rop.usesPattern() || group.paintTransparent)
        pattern.emplace(root, group.paint, raster);
    // Whether white paint is transparent depends on the source, too.
    if (rop.usesSource() || group.isMasked())
        source.emplace(root, group.source, raster);

    const auto width = uint32_t(raster.area.width), height = uint32_t(raster.area.height);
    const uint32_t components = raster.space->getNumComponents();
    CStoredImageWriter result(root, raster.space, width, height, 8);
    std::optional<CStoredImageWriter> mask;
    if (group.isMasked())
        mask.emplace(root, IDOMColorSpaceDeviceGray::create(&root), width, height, 1);
    std::vector<uint8_t> row(size_t(width) * components), bits;
    bool needsMask = false;
    for (int32_t y = raster.area.y; y < raster.area.y + raster.area.height; ++y) {
        const uint8_t* const patternRow = pattern ? pattern->getRow(y) : nullptr;
        const uint8_t* const sourceRow = source ? source->getRow(y) : nullptr;
        rop.apply(uint32_t(row.size()), row.data(), patternRow, sourceRow,
                  rop.usesDestination() ? raster.backdrop->pixelAt(raster.area.x, y) : nullptr);
        result.writeRow(row.data());
        if (mask) {
            needsMask |= writeMaskRow(group, patternRow, sourceRow, width, components, bits);
            mask->writeRow(bits.data());
        }
    }
    return {result.finish(), needsMask ? mask->finish() : nullptr};
}

} // namespace

std::optional<CRopGroup> CRopGroup::read(IDOMNode& node) {
    PValue code;
    if (node.getNodeType() != eNodeGroup || !node.hasProperties() || !node.getProperty(nodekey::ropGroup, code))
        return std::nullopt;
    return CRopGroup{uint8_t(code.getInt()), hasProperty(node, nodekey::sourceTransparent),
                     hasProperty(node, nodekey::paintTransparent), findMarkedChild(node, nodekey::ropSource),
                     findMarkedChild(node, nodekey::ropPaint)};
}

shared_ptr<IDOMBrush> getOperandBrush(IDOMNode& operand) {
    shared_ptr<IDOMBrush> fill, stroke;
    if (operand.getNodeType() == eNodeGlyphs) {
        fill = static_cast<IDOMGlyphs&>(operand).getFill();
    } else if (operand.getNodeType() == eNodePath) {
        fill = static_cast<IDOMPathNode&>(operand).getFill();
        stroke = static_cast<IDOMPathNode&>(operand).getStroke();
    }
    if (bool(fill) == bool(stroke))
        throwError(errUndefined);
    return fill ? fill : stroke;
}

shared_ptr<IDOMNode> repaintSource(IEDLClassFactory* factory, IDOMNode& source, const shared_ptr<IDOMBrush>& brush) {
    shared_ptr<IDOMNode> result;
    if (source.getNodeType() == eNodeGroup) {
        const auto& group = static_cast<IDOMGroup&>(source);
        if (!group.getClip())
            throwError(errUndefined);
        result = IDOMPathNode::create(factory, group.getClip(), brush, group.getRenderTransform());
    } else {
        result = source.cloneNode(factory);
        result->removeProperty(nodekey::ropSource);
        if (const auto run = dynamicCast<IDOMGlyphs>(result))
            run->setFill(brush);
        else if (const auto path = staticCast<IDOMPathNode>(result); path->getStroke())
            path->setStroke(brush);
        else
            path->setFill(brush);
    }
    result->setProperty("RopResult", PValue(true));
    return result;
}

DrunShapePtr getSourcePixels(const CRopGroup& group, const Matrix& toDevice) {
    if (!group.source)
        throwError(errUndefined);
    Rect bounds = group.source->getBounds(true, true);
    transformRectBounds(toDevice, bounds);
    // The thinnest lines are a pixel wide, whatever their bounds say.
    const auto* path = dynamic_cast<const IDOMPathNode*>(group.source.get());
    if (path && path->getStroke() && !bounds.isEmpty())
        bounds = {bounds.x - 1, bounds.y - 1, bounds.width + 2, bounds.height + 2};
    return bounds.width > 0 && bounds.height > 0 ? deviceBoundsOfRect(bounds, Matrix()) : dizShapeEmpty();
}

shared_ptr<IDOMNode> computeRopResult(IDrunVexa& root, const CRopGroup& group, const CRopRaster& raster) {
    Matrix fromDevice;
    if (!invertMatrix(concat(getOperandTransform(*group.source), raster.toDevice), fromDevice))
        return nullptr;
    const CRopImages images = combineOperands(root, group, raster);
    const Rect viewport{double(raster.area.x), double(raster.area.y), double(raster.area.width),
                        double(raster.area.height)};
    shared_ptr<IDOMBrush> brush = IDOMImageBrush::create(&root, images.result, emptyRect, viewport, fromDevice);
    if (images.mask)
        brush = IDOMMaskedBrush::create(&root, images.mask, brush, emptyRect, viewport, fromDevice);
    return repaintSource(&root, *group.source, brush);
}

bool applyRopToBackdrop(IDrunVexa& root, const CRopGroup& group, const CRopRaster& raster, const DrunShapePtr& clip) {
    const auto path = dynamicCast<IDOMPathNode>(group.source);
    if (!path || !path->getGeometry() || path->getStroke() || path->getClip() || group.isMasked())
        return false;
    const IRop& rop = *getRop(group.code);
    std::optional<COperandRaster> pattern, source;
    if (rop.usesPattern())
        pattern.emplace(root, group.paint, raster);
    if (rop.usesSource())
        source.emplace(root, group.source, raster);
    const uint32_t components = raster.space->getNumComponents();
    // The bands of a gradient abut. A pixel that two of them inverted would show as a seam.
    const DrunShapePtr shape = makeShapeFromGeometry(
        *path->getGeometry(), concat(path->getRenderTransform(), raster.toDevice), 96, ePixelCentres);
    if (!shape)
        return true;
    forEachRun(*dizShapeIntersect(shape, clip), [&](int32_t y, int32_t x0, int32_t x1) {
        const size_t start = size_t(x0 - raster.area.x) * components;
        uint8_t* const pixels = raster.backdrop->pixelAt(x0, y);
        rop.apply(uint32_t(x1 - x0) * components, pixels, pattern ? pattern->getRow(y) + start : nullptr,
                  source ? source->getRow(y) + start : nullptr, pixels);
    });
    return true;
}

} // namespace DrunVexa

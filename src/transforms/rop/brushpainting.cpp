// How the ROP renderer fills a shape with each kind of brush.
#include "transforms/rop/roprenderer.h"

#include "transforms/pooledrender.h"
#include "transforms/transformstate.h"

#include "common/libpack/imagecodec.h"
#include "controller/progressmonitor.h"
#include "dom/domclone.h"
#include "dom/domcolor.h"
#include "dom/domgeometry.h"
#include "dom/domimage.h"
#include "dom/domimagefilter.h"
#include "dom/dommaskedbrush.h"
#include "dom/dompage.h"
#include "dom/dompath.h"
#include "dom/domvisualbrush.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

void CRopRenderer::renderBrush(const Shape& shape, IDOMBrush& brush, int32_t intent, const Matrix& matrix) {
    if (shape->isEmpty())
        return;
    if (intent == eIntentNone)
        intent = m_space->getRenderingIntent();
    switch (brush.getBrushType()) {
    case eSolidColorBrush:
        return m_buffer.fill(*shape, getPixel(static_cast<IDOMSolidColorBrush&>(brush), intent));
    case eImageBrush:
        return renderImageBrush(shape, static_cast<IDOMImageBrush&>(brush), intent, matrix);
    case eMaskedBrush:
        return renderMaskedBrush(shape, static_cast<IDOMMaskedBrush&>(brush), intent, matrix);
    case eVisualBrush:
        return renderVisualBrush(shape, static_cast<IDOMVisualBrush&>(brush), matrix);
    case eTilingPatternBrush:
        return renderTiles(shape, static_cast<IDOMTransformableBrush&>(brush), matrix);
    default:
        throwError(errGeneral, "Internal Error: Unexpected brush type while rendering for ROP processing");
    }
}

CRopBuffer::Pixel CRopRenderer::getPixel(const IDOMSolidColorBrush& brush, int32_t intent) const {
    shared_ptr<IDOMColor> color = brush.getColor();
    if (!m_space->isEquivalent(color->getColorSpace(), false)) {
        color = cloneObject(*color, m_factory);
        color->convertToColorSpace(m_space, intent, eBPCDefault, m_factory);
    }
    CRopBuffer::Pixel pixel{};
    for (uint32_t i = 0; i < m_buffer.getNumComponents(); ++i) {
        const float value = color->getComponentValue(i);
        pixel[i] = value > 0 ? uint8_t(std::min(value, 1.0f) * 255 + 0.5f) : 0;
    }
    return pixel;
}

void CRopRenderer::renderImageBrush(const Shape& shape, IDOMImageBrush& brush, int32_t intent,
                                    const Matrix& nodeMatrix) {
    if (brush.getTileMode() != eTileNone)
        return renderTiles(shape, brush, nodeMatrix);
    const Matrix matrix = concat(brush.getTransform(), nodeMatrix);
    const Shape area =
        createDeviceShape(IDOMPathGeometry::createFromRect(m_factory, brush.getViewport()), matrix, shape);
    if (area->isEmpty())
        return;
    shared_ptr<IImageFrame> frame = brush.getImageSource()->getImageFrame(m_factory);
    if (!m_space->isEquivalent(frame->getColorSpace(), false))
        frame = IDOMImageColorConverterFilter::create(m_factory, m_space, intent, eBPCDefault)
                    ->createFilteredFrame(m_factory, frame);
    const CUnpackedImage image(m_factory, frame);
    if (Matrix toImage; invertMatrix(concat(mapPixelsToViewport(brush, *frame), matrix), toImage))
        image.blit(*area, toImage, m_buffer);
}

void CRopRenderer::renderMaskedBrush(const Shape& shape, IDOMMaskedBrush& brush, int32_t intent,
                                     const Matrix& nodeMatrix) {
    const Matrix matrix = concat(brush.getTransform(), nodeMatrix);
    const Shape area =
        createDeviceShape(IDOMPathGeometry::createFromRect(m_factory, brush.getViewport()), matrix, shape);
    if (area->isEmpty())
        return;
    const shared_ptr<IImageFrame> frame = brush.getImageSource()->getImageFrame(m_factory);
    const CUnpackedImage mask(m_factory, frame);
    Matrix toMask;
    if (!invertMatrix(concat(mapPixelsToViewport(brush, *frame), matrix), toMask))
        return;

    // The sub-brush paints over a copy of the area, from which the mask takes its pixels.
    CRopBuffer painted(getBounds(*area), m_buffer.getNumComponents());
    forEachRun(*area, [&](int32_t y, int32_t x0, int32_t x1) {
        std::copy_n(m_buffer.pixelAt(x0, y), size_t(x1 - x0) * m_buffer.getNumComponents(), painted.pixelAt(x0, y));
    });
    CRopRenderer inner(m_root, m_space, painted);
    inner.m_depth = m_depth;
    inner.renderBrush(area, *brush.getSubBrush(), intent, nodeMatrix);
    forEachRun(*area, [&](int32_t y, int32_t x0, int32_t x1) {
        for (int32_t x = x0; x < x1; ++x)
            if (const uint8_t* sample = mask.sample(toMask.map(x + 0.5, y + 0.5)); sample && *sample)
                m_buffer.put(m_buffer.pixelAt(x, y), painted.pixelAt(x, y));
    });
}

void CRopRenderer::renderVisualBrush(const Shape& shape, IDOMVisualBrush& brush, const Matrix& nodeMatrix) {
    if (brush.getTileMode() != eTileNone)
        return renderTiles(shape, brush, nodeMatrix);
    const Rect viewbox = brush.getViewbox();
    const Matrix matrix =
        concat(mapViewboxToViewport(viewbox, brush.getViewport()), concat(brush.getTransform(), nodeMatrix));
    if (const shared_ptr<IDOMNode> visual = brush.getVisual())
        renderNode(*visual, matrix,
                   createDeviceShape(IDOMPathGeometry::createFromRect(m_factory, viewbox), matrix, shape));
}

// The engine tiles the shape's bounds. Its alpha tells where the cells leave gaps.
void CRopRenderer::renderTiles(const Shape& shape, IDOMTransformableBrush& brush, const Matrix& nodeMatrix) {
    const CDOMIntRect bounds = getBounds(*shape);
    const shared_ptr<IDOMTransformableBrush> placed = cloneObject(brush, m_factory);
    placed->setTransform(
        concat(concat(brush.getTransform(), nodeMatrix), Matrix{1, 0, 0, 1, double(-bounds.x), double(-bounds.y)}));
    const Rect whole{0, 0, double(bounds.width), double(bounds.height)};
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_factory, whole.width, whole.height);
    page->appendChild(IDOMPathNode::create(m_factory, IDOMPathGeometry::createFromRect(m_factory, whole), placed));

    CRenderParameters parameters;
    parameters.colorSpace = m_space;
    parameters.width = uint32_t(bounds.width);
    parameters.height = uint32_t(bounds.height);
    parameters.antiAliasing = 0;
    parameters.alpha = true;
    const size_t channels = m_buffer.getNumComponents() + 1, bytesPerRow = parameters.width * channels;
    std::vector<uint8_t> pixels(bytesPerRow * parameters.height);
    withRenderJob(m_root, [&](CRenderJob& job) {
        job.renderPageToBuffer(nullptr, page, {pixels.data(), 0, int32_t(bytesPerRow), int32_t(channels)}, false,
                               parameters);
    });
    forEachRun(*shape, [&](int32_t y, int32_t x0, int32_t x1) {
        const uint8_t* from = &pixels[size_t(y - bounds.y) * bytesPerRow + size_t(x0 - bounds.x) * channels];
        for (int32_t x = x0; x < x1; ++x, from += channels)
            if (from[channels - 1])
                m_buffer.put(m_buffer.pixelAt(x, y), from);
    });
}

} // namespace DrunVexa

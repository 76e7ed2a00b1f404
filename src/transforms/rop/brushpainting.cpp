// How the ROP renderer fills a shape with each kind of brush.
#include "transforms/rop/roprenderer.h"

#include "transforms/framework/pooledrender.h"
#include "transforms/framework/transformstate.h"

#include "common/libpack/imagecodec.h"
#include "controller/messages/progressmonitor.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The top left part of the bounds that the rest repeats. It is smaller than they are where a pattern's steps run along
// the axes and are whole pixels, as those of printers do.
CDOMIntRect getFirstPeriod(const IDOMTransformableBrush& brush, const Matrix& toDevice, CDOMIntRect bounds) {
    if (brush.getBrushType() != eTilingPatternBrush)
        return bounds;
    float xStep = 0, yStep = 0;
    static_cast<const IDOMTilingPatternBrush&>(brush).getStep(xStep, yStep);
    constexpr double tolerance = 1e-6;
    const auto shorten = [](int32_t& length, double along, double across) {
        const double whole = std::round(std::abs(along));
        if (std::abs(across) < tolerance && std::abs(std::abs(along) - whole) < tolerance && whole >= 1)
            length = int32_t(std::min<double>(length, whole));
    };
    for (const Point& step :
         {Point{toDevice.a * xStep, toDevice.b * xStep}, {toDevice.c * yStep, toDevice.d * yStep}}) {
        shorten(bounds.width, step.x, step.y);
        shorten(bounds.height, step.y, step.x);
    }
    return bounds;
}

// Paints `count` pixels from a row with alpha, which is read from its pixel `first` on and round again.
void repeatRow(std::span<const uint8_t> row, size_t first, const CRopBuffer& buffer, uint8_t* to, size_t count) {
    const size_t components = buffer.getNumComponents(), channels = components + 1, period = row.size() / channels;
    bool isOpaque = true;
    size_t done = 0;
    for (size_t x = first; done < count && (done < period || !isOpaque); ++done) {
        if (row[x * channels + components])
            buffer.put(to + done * components, &row[x * channels]);
        else
            isOpaque = false;
        x = x + 1 == period ? 0 : x + 1;
    }
    // Whole periods without gaps are copied, twice as many each time.
    for (; done < count; done *= 2)
        std::copy_n(to, std::min(done, count - done) * components, to + done * components);
}

} // namespace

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

// The engine tiles the shape's bounds or, where the pixels repeat, their first period. Its alpha tells where the cells
// leave gaps.
void CRopRenderer::renderTiles(const Shape& shape, IDOMTransformableBrush& brush, const Matrix& nodeMatrix) {
    const Matrix toDevice = concat(brush.getTransform(), nodeMatrix);
    const CDOMIntRect period = getFirstPeriod(brush, toDevice, getBounds(*shape));
    const shared_ptr<IDOMTransformableBrush> placed = cloneObject(brush, m_factory);
    placed->setTransform(concat(toDevice, Matrix{1, 0, 0, 1, double(-period.x), double(-period.y)}));
    const Rect whole{0, 0, double(period.width), double(period.height)};
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_factory, whole.width, whole.height);
    page->appendChild(IDOMPathNode::create(m_factory, IDOMPathGeometry::createFromRect(m_factory, whole), placed));

    CRenderParameters parameters;
    parameters.colorSpace = m_space;
    parameters.width = uint32_t(period.width);
    parameters.height = uint32_t(period.height);
    parameters.antiAliasing = 0;
    parameters.alpha = true;
    const size_t channels = m_buffer.getNumComponents() + 1, bytesPerRow = parameters.width * channels;
    std::vector<uint8_t> pixels(bytesPerRow * parameters.height);
    withRenderJob(m_root, [&](CRenderJob& job) {
        job.renderPageToBuffer(nullptr, page, {pixels.data(), 0, int32_t(bytesPerRow), int32_t(channels)}, false,
                               parameters);
    });
    forEachRun(*shape, [&](int32_t y, int32_t x0, int32_t x1) {
        const std::span row(&pixels[size_t((y - period.y) % period.height) * bytesPerRow], bytesPerRow);
        repeatRow(row, size_t((x0 - period.x) % period.width), m_buffer, m_buffer.pixelAt(x0, y), size_t(x1 - x0));
    });
}

} // namespace DrunVexa

// How the ROP renderer fills a shape with each kind of brush.
#include "transforms/rop/roprenderer.h"

#include "transforms/framework/pooledrender.h"
#include "transforms/framework/transformstate.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/messages/progressmonitor.h"
#include "controller/values/edlhash.h"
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

// The distances at which a brush's tiles repeat; they are 0 if that isn't known.
Point getTileSteps(const IDOMTransformableBrush& brush) {
    if (brush.getBrushType() == eTilingPatternBrush) {
        float xStep = 0, yStep = 0;
        static_cast<const IDOMTilingPatternBrush&>(brush).getStep(xStep, yStep);
        return {xStep, yStep};
    }
    const auto* image = dynamic_cast<const IDOMImageBrush*>(&brush);
    // Only plain tiling is known to repeat with the viewport; for other modes the step counts as
    // unknown.
    if (image && image->getTileMode() == eTileTile)
        return {image->getViewport().width, image->getViewport().height};
    return {0, 0};
}

// A brush repeats at these distances, in pixels along the axes of the device. A distance is 0 where it isn't whole, or
// isn't known. Those of printers' patterns are whole.
struct CTilePeriod {
    int32_t width = 0, height = 0;
};

// Maps both steps to the device and keeps those that run along an axis. With a scale of 2, steps
// of 10 and 5 give a period of 20 by 10 pixels.
CTilePeriod getPeriod(const IDOMTransformableBrush& brush, const Matrix& toDevice) {
    const auto [xStep, yStep] = getTileSteps(brush);
    constexpr double tolerance = 1e-6, longest = 1 << 20;
    CTilePeriod period;
    const auto setLength = [](int32_t& length, double along, double across) {
        const double whole = std::round(std::abs(along));
        // The length stays 0 if the step is slanted, fractional, shorter than a pixel or too long.
        // The upper limit also keeps the cast in range.
        if (std::abs(across) < tolerance && std::abs(std::abs(along) - whole) < tolerance && whole >= 1 &&
            whole <= longest)
            length = int32_t(whole);
    };
    for (const Point& step :
         {Point{toDevice.a * xStep, toDevice.b * xStep}, {toDevice.c * yStep, toDevice.d * yStep}}) {
        // Each step is tried on both axes, because a quarter turn swaps them: with a = 0 and b =
        // 2, an x step of 10 becomes (0, 20) and sets the height.
        setLength(period.width, step.x, step.y);
        setLength(period.height, step.y, step.x);
    }
    return period;
}

// Returns the top left part of the bounds, which the rest repeats.
CDOMIntRect getFirstPeriod(const CTilePeriod& period, CDOMIntRect bounds) {
    // A period of 0 leaves the full extent, so that direction is drawn as a whole and not
    // repeated.
    if (period.width > 0)
        bounds.width = std::min(bounds.width, period.width);
    if (period.height > 0)
        bounds.height = std::min(bounds.height, period.height);
    return bounds;
}

// Brushes that lie whole periods apart have the same tile.
uint64_t hashTile(const IDOMTilingPatternBrush& brush, const Matrix& toDevice, const CTilePeriod& period) {
    // Rounding lets matrices share a tile if they differ only by the noise of floating point
    // arithmetic.
    constexpr double precision = 1 << 14; // parts of a pixel
    const auto toParts = [](double value) { return int64_t(std::llround(value * precision)); };
    const auto getPhase = [&](double offset, int32_t length) {
        const int64_t parts = toParts(length);
        // Folds the offset into one period, also when it is negative: with a length of 20, offsets
        // of -5, 15 and 35 all have the phase 15. The last remainder also turns an offset that
        // rounds up to the full length into 0. The length must not be 0, which findTile() ensures.
        return (toParts(std::fmod(offset, length)) + parts) % parts;
    };
    const CDOMBox box = brush.getBBox();
    uint64_t key = 0;
    hashValue(brush.getVisual().get(), key);
    hashValue(std::array{toParts(toDevice.a), toParts(toDevice.b), toParts(toDevice.c), toParts(toDevice.d),
                         getPhase(toDevice.e, period.width), getPhase(toDevice.f, period.height)},
              key);
    hashValue(std::array{period.width, period.height}, key);
    for (const double edge : {box.llx, box.lly, box.urx, box.ury})
        hashValue(edge, key);
    hashValue(brush.getOpacity(), key);
    return key;
}

// Paints `count` pixels from a row with alpha, which is read from its pixel `first` on and round again.
void repeatRow(std::span<const uint8_t> row, size_t first, uint32_t components, uint8_t* to, size_t count) {
    // The row holds whole pixels with the alpha after the components, while the target has no
    // alpha.
    const size_t channels = components + 1, period = row.size() / channels;
    bool isOpaque = true;
    size_t done = 0;
    // The first period is always painted pixel by pixel, which also finds out whether it has gaps.
    // If it does, the loop goes on to the end, because the pixels behind a gap differ from place
    // to place and mustn't be copied along.
    for (size_t x = first; done < count && (done < period || !isOpaque); ++done) {
        if (row[x * channels + components])
            copyPixel(&row[x * channels], components, to + done * components);
        else
            isOpaque = false;
        x = x + 1 == period ? 0 : x + 1;
    }
    // Whole periods without gaps are copied, twice as many each time.
    for (; done < count; done *= 2)
        std::copy_n(to, std::min(done, count - done) * components, to + done * components);
}

eRenderingIntent resolveIntent(eRenderingIntent intent, const IDOMColorSpace& space) {
    return intent == eIntentNone ? space.getRenderingIntent() : intent;
}

void reportDamage(const CUnpackedImage& pixels, const IDOMImageBrush& brush) {
    if (pixels.isDamaged())
        reportLossOf(lossImageInPart, brush.getImageSource().get());
}

} // namespace

// The shape is in pixels of the device and the matrix leads there from the node. Brushes that tile
// all end up in renderTiles(), some by way of the method for their type.
void CRopRenderer::renderBrush(const Shape& shape, IDOMBrush& brush, eRenderingIntent intent, const Matrix& matrix) {
    if (shape->isEmpty())
        return;
    switch (brush.getBrushType()) {
    case eSolidColorBrush:
        // Work is charged before it is done; the other kinds of brush do this in their own
        // methods.
        m_context.spendOnPixels(countPixels(*shape), ePixelWork::flat);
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

CRopBuffer::Pixel CRopRenderer::getPixel(const IDOMSolidColorBrush& brush, eRenderingIntent intent) const {
    shared_ptr<IDOMColor> color = brush.getColor();
    if (!m_space->isEquivalent(color->getColorSpace(), false)) {
        // The brush keeps its own color, so a copy is converted.
        color = cloneObject(*color, m_factory);
        color->convertToColorSpace(m_space, resolveIntent(intent, *m_space), eBPCDefault, m_factory);
    }
    CRopBuffer::Pixel pixel{};
    for (uint32_t i = 0; i < m_buffer.getNumComponents(); ++i) {
        const float value = color->getComponentValue(i);
        // Values are clamped to 0..1 and rounded, so 0.5 becomes 128. The comparison also turns a
        // NaN into 0, which would otherwise be cast to an integer.
        pixel[i] = value > 0 ? uint8_t(std::min(value, 1.0f) * 255 + 0.5f) : 0;
    }
    return pixel;
}

CRopRenderer::Shape CRopRenderer::createImageShape(const Shape& shape, const IDOMImageBrush& brush,
                                                   const Matrix& matrix) const {
    if (m_imageMargin > 0) // The image itself tells where its margin ends.
        return shape;
    return createDeviceShape(IDOMPathGeometry::createFromRect(m_factory, brush.getViewport()), matrix, shape);
}

CRopRenderer::CKeptImage* CRopRenderer::unpack(IDOMImageBrush& brush, eRenderingIntent intent) {
    // Image and mask have separate places, so unpacking one doesn't drop the other. Each keeps its
    // latest brush, which helps when the same brush fills many shapes in a row.
    const bool isMask = brush.getBrushType() == eMaskedBrush;
    CKeptImage& kept = isMask ? m_mask : m_image;
    if (kept.pixels && kept.brush.get() == &brush && kept.intent == intent)
        return &kept;
    const auto openFrame = [this, isMask, intent, image = brush.getImageSource()] {
        const shared_ptr<IImageFrame> frame = image->getImageFrame(m_factory);
        // The samples of a mask say where to paint and are no colors, so they are never converted.
        if (isMask || m_space->isEquivalent(frame->getColorSpace(), false))
            return frame;
        return IDOMImageColorConverterFilter::create(m_factory, m_space, resolveIntent(intent, *m_space), eBPCDefault)
            ->createFilteredFrame(m_factory, frame);
    };
    // Emptied first, so that after a failure the place doesn't pass for a match in the next call.
    // The failure is reported as a loss, and callers then paint nothing for this brush.
    kept.pixels.reset();
    if (!attempt([&] { kept.pixels.emplace(m_factory, openFrame, m_imageMargin); })) {
        reportLossOf(lossImageLeftOut, brush.getImageSource().get());
        return nullptr;
    }
    kept.brush = &brush;
    kept.intent = intent;
    kept.toViewport = mapPixelsToViewport(brush, kept.pixels->getFrame());
    return &kept;
}

void CRopRenderer::renderImageBrush(const Shape& shape, IDOMImageBrush& brush, eRenderingIntent intent,
                                    const Matrix& nodeMatrix) {
    if (brush.getTileMode() != eTileNone)
        return renderTiles(shape, brush, nodeMatrix);
    m_context.spendOnPixels(countPixels(*shape), ePixelWork::drawn);
    // The brush's transform applies first, then the node's.
    const Matrix matrix = concat(brush.getTransform(), nodeMatrix);
    const Shape area = createImageShape(shape, brush, matrix);
    if (area->isEmpty())
        return;
    CKeptImage* const image = unpack(brush, intent);
    // The image is painted by looking up each pixel of the device, which takes the inverse matrix.
    // If the matrix can't be inverted, as when it flattens the image to a line, nothing is
    // painted.
    if (Matrix toImage; image && invertMatrix(concat(image->toViewport, matrix), toImage)) {
        image->pixels->blit(*area, toImage, m_buffer);
        reportDamage(*image->pixels, brush);
    }
}

void CRopRenderer::renderMaskedBrush(const Shape& shape, IDOMMaskedBrush& brush, eRenderingIntent intent,
                                     const Matrix& nodeMatrix) {
    m_context.spendOnPixels(countPixels(*shape), ePixelWork::drawn);
    const Matrix matrix = concat(brush.getTransform(), nodeMatrix);
    const Shape area = createImageShape(shape, brush, matrix);
    if (area->isEmpty())
        return;
    CKeptImage* const mask = unpack(brush, intent);
    Matrix toMask;
    if (!mask || !invertMatrix(concat(mask->toViewport, matrix), toMask))
        return;

    // The sub-brush paints over a copy of the area, from which the mask takes its pixels.
    CRopBuffer painted(getBounds(*area), m_buffer.getNumComponents());
    std::vector<uint8_t> run(m_buffer.countBytes(painted.getArea().width));
    // Where the sub-brush leaves gaps, the copy must hold what was there before, since the mask
    // may take those pixels too.
    forEachRun(*area, [&](int32_t y, int32_t x0, int32_t x1) {
        m_buffer.readRun(y, x0, x1, run.data());
        painted.writeRun(y, x0, x1, run.data());
    });
    CRopRenderer inner(m_context, painted, m_imageMargin);
    inner.m_depth = m_depth;
    // The sub-brush gets the node's matrix, not the combined one: the transform of the masked
    // brush moves only the mask.
    inner.renderBrush(area, *brush.getSubBrush(), intent, nodeMatrix);
    forEachRun(*area, [&](int32_t y, int32_t x0, int32_t x1) {
        painted.readRun(y, x0, x1, run.data());
        m_buffer.editRun(y, x0, x1, [&](uint8_t* to) {
            // Pixels are taken whole or not at all. Any sample but 0 takes the painted one; a 0,
            // or no sample at this place, keeps what the buffer has.
            for (int32_t x = x0; x < x1; ++x)
                if (const uint8_t* sample = mask->pixels->sample(toMask, x, y); sample && *sample)
                    copyPixel(&run[m_buffer.countBytes(x - x0)], m_buffer.getNumComponents(),
                              to + m_buffer.countBytes(x - x0));
        });
    });
    reportDamage(*mask->pixels, brush);
}

void CRopRenderer::renderVisualBrush(const Shape& shape, IDOMVisualBrush& brush, const Matrix& nodeMatrix) {
    if (brush.getTileMode() != eTileNone)
        return renderTiles(shape, brush, nodeMatrix);
    m_context.spendOnPixels(countPixels(*shape), ePixelWork::flat); // What it shows counts by itself.
    const Rect viewbox = brush.getViewbox();
    // Coordinates go from the viewbox to the viewport, then through the brush's transform and at
    // last the node's. The viewbox, mapped the same way, clips what is shown.
    const Matrix matrix =
        concat(mapViewboxToViewport(viewbox, brush.getViewport()), concat(brush.getTransform(), nodeMatrix));
    if (const shared_ptr<IDOMNode> visual = brush.getVisual())
        renderNode(*visual, matrix,
                   createDeviceShape(IDOMPathGeometry::createFromRect(m_factory, viewbox), matrix, shape));
}

void CRopRenderer::renderTiles(const Shape& shape, IDOMTransformableBrush& brush, const Matrix& nodeMatrix) {
    m_context.spendOnPixels(countPixels(*shape), ePixelWork::copied);
    // A kept tile is the quick way. Without one, the shape is filled in strips, and each of them
    // is drawn anew by the engine.
    if (const CRopTilePtr tile = findTile(brush, nodeMatrix)) {
        forEachRun(*shape, [&](int32_t y, int32_t x0, int32_t x1) {
            m_buffer.editRun(y, x0, x1, [&](uint8_t* to) { tile->paintRun(y, x0, x1, to); });
        });
        return;
    }
    const Matrix toDevice = concat(brush.getTransform(), nodeMatrix);
    // The strip's height depends on the width that will really be drawn, which is one period if
    // there is one. This bounds the buffer for the pixels, even if the shape is large and the
    // brush doesn't repeat.
    const int32_t rows = getStripHeight(getFirstPeriod(getPeriod(brush, toDevice), getBounds(*shape)).width);
    for (int32_t y = shape->y0; y < shape->y1; y += rows)
        if (const Shape strip = dizShapeIntersect(shape, dizShapeFromRect(shape->x0, y, shape->x1, y + rows));
            !strip->isEmpty())
            renderTilesInStrip(*strip, brush, toDevice);
}

void CRopRenderer::renderTilesInStrip(const DrunShape& shape, IDOMTransformableBrush& brush, const Matrix& toDevice) {
    // Taken from the strip's own bounds, so the drawn part starts at its top left corner and not
    // at a border between tiles. That is fine, because any stretch of one period holds the whole
    // pattern.
    const CDOMIntRect area = getFirstPeriod(getPeriod(brush, toDevice), getBounds(shape));
    const std::vector<uint8_t> pixels = drawTiles(brush, toDevice, area);
    const size_t bytesPerRow = size_t(area.width) * (m_buffer.getNumComponents() + 1);
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        // With an area from y = 100 and 20 high, row 147 is taken from row 7. Without a period,
        // the area is as high as the strip and the remainder changes nothing.
        const std::span row(&pixels[size_t((y - area.y) % area.height) * bytesPerRow], bytesPerRow);
        m_buffer.editRun(y, x0, x1, [&](uint8_t* to) {
            repeatRow(row, size_t((x0 - area.x) % area.width), m_buffer.getNumComponents(), to, size_t(x1 - x0));
        });
    });
}

// The tile is drawn from the device's origin, so runs find their place in it by their coordinates
// alone. These may be negative, where a plain remainder would be too: for a length of 20, position
// -3 wraps to 17.
void CRopTile::paintRun(int32_t y, int32_t x0, int32_t x1, uint8_t* to) const {
    const auto wrap = [](int32_t position, int32_t length) { return size_t((position % length + length) % length); };
    const size_t bytesPerRow = size_t(width) * (numComponents + 1);
    repeatRow({&pixels[wrap(y, height) * bytesPerRow], bytesPerRow}, wrap(x0, width), numComponents, to,
              size_t(x1 - x0));
}

CRopTilePtr CRopRenderer::findTile(IDOMBrush& brush, const Matrix& matrix) {
    constexpr int64_t largestTile = 1 << 16; // pixels
    auto* pattern = dynamic_cast<IDOMTilingPatternBrush*>(&brush);
    // The color that an uncolored pattern is painted with isn't part of the key, so such patterns
    // don't get a tile. Neither do image and visual brushes.
    if (!pattern || pattern->getPaintType() != IDOMTilingPatternBrush::eColored)
        return nullptr;
    const Matrix toDevice = concat(pattern->getTransform(), matrix);
    const CTilePeriod period = getPeriod(*pattern, toDevice);
    // Both directions need a whole period, or the copies wouldn't fit together. Two periods may
    // multiply to 2^40, hence the wider type; the limit admits 256 by 256 pixels.
    if (period.width == 0 || period.height == 0 || int64_t{period.width} * period.height > largestTile)
        return nullptr;
    const uint64_t key = hashTile(*pattern, toDevice, period);
    // Tiles live in the context, so renderers that share it, such as the one inside a masked
    // brush, find them as well.
    CRopTilePtr tile = m_context.tiles.get(key);
    if (!tile) {
        // The key has the visual's address, so the tile keeps the visual alive.
        tile = std::make_shared<const CRopTile>(
            CRopTile{period.width, period.height, m_buffer.getNumComponents(),
                     drawTiles(*pattern, toDevice, {0, 0, period.width, period.height}), pattern->getVisual()});
        m_context.tiles.insert(key, tile, tile->pixels.size());
    }
    return tile;
}

// The engine fills the area with the brush. The alpha tells where the cells leave gaps.
std::vector<uint8_t> CRopRenderer::drawTiles(IDOMTransformableBrush& brush, const Matrix& toDevice,
                                             const CDOMIntRect& area) {
    m_context.spendOnPixels(uint64_t(area.width) * uint64_t(area.height), ePixelWork::drawn);
    const shared_ptr<IDOMTransformableBrush> placed = cloneObject(brush, m_factory);
    // The brush is cloned because its transform is replaced by one that includes the node's
    // matrix. It also moves the area's corner to the origin, where the small page begins.
    placed->setTransform(concat(toDevice, Matrix{1, 0, 0, 1, double(-area.x), double(-area.y)}));
    const Rect whole{0, 0, double(area.width), double(area.height)};
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_factory, whole.width, whole.height);
    page->appendChild(IDOMPathNode::create(m_factory, IDOMPathGeometry::createFromRect(m_factory, whole), placed));

    CRenderParameters parameters;
    parameters.colorSpace = m_space;
    parameters.width = uint32_t(area.width);
    parameters.height = uint32_t(area.height);
    // Without smoothing, no pixel mixes the brush with the empty page. repeatRow() relies on this,
    // as it copies every pixel whose alpha isn't 0 without blending.
    parameters.antiAliasing = 0;
    parameters.alpha = true;
    // The alpha adds one channel after the components, the layout that repeatRow() expects.
    const size_t channels = m_buffer.getNumComponents() + 1, bytesPerRow = parameters.width * channels;
    std::vector<uint8_t> pixels(bytesPerRow * parameters.height);
    withRenderJob(m_root, [&](CRenderJob& job) {
        job.renderPageToBuffer(nullptr, page, {pixels.data(), 0, int32_t(bytesPerRow), int32_t(channels)}, false,
                               parameters);
    });
    return pixels;
}

} // namespace DrunVexa

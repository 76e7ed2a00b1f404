#include "transforms/rop/buffer.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "dom/resources/domimagefilter.h"

#include <cstring>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint64_t largestBuffer = uint64_t(2) << 30;
constexpr double farthestPixel = 1 << 29; // so that the distance of any two fits 32 bits
constexpr int64_t outside = -1;

std::vector<uint8_t> allocate(uint64_t bytesPerRow, uint64_t rows, uint8_t value) {
    if (bytesPerRow * rows > largestBuffer)
        throwError(errOutOfMemory);
    return std::vector<uint8_t>(bytesPerRow * rows, value);
}

// Takes the errors of rounding out of coordinates that are meant to be whole.
double snapToInteger(double value) {
    const double whole = std::floor(value + 0.5);
    return std::abs(value - whole) < 1e-6 ? whole : value;
}

// The shape of an image covers each pixel that it touches, whose centre may lie just beside the image.
int64_t indexWithEdgeClamp(double position, uint32_t size) {
    position = snapToInteger(position);
    if (!(position > -2 && position < size + 1.0))
        return outside;
    return std::clamp<int64_t>(int64_t(position), 0, size - 1);
}

} // namespace

CRopBuffer::CRopBuffer(const CDOMIntRect& area, uint32_t numComponents)
    : m_area(area), m_numComponents(numComponents),
      m_pixels(allocate(uint64_t(area.width) * numComponents, uint64_t(area.height), 255)) {
    if (numComponents != 1 && numComponents != 3)
        throwError(errGeneral, "Unexpected number of components in rop renderer");
}

DrunShapePtr CRopBuffer::getShape() const {
    return dizShapeFromRect(m_area.x, m_area.y, m_area.x + m_area.width, m_area.y + m_area.height);
}

void CRopBuffer::fill(const DrunShape& shape, const Pixel& pixel) {
    const bool isGray = m_numComponents == 1 || (pixel[0] == pixel[1] && pixel[0] == pixel[2]);
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        uint8_t* to = pixelAt(x0, y);
        if (isGray)
            std::memset(to, pixel[0], size_t(x1 - x0) * m_numComponents);
        else
            for (int32_t x = x0; x < x1; ++x, to += 3)
                std::memcpy(to, pixel.data(), 3);
    });
}

DrunShapePtr deviceBoundsOfRect(Rect rect, const Matrix& matrix) {
    transformRectBounds(matrix, rect);
    if (rect.isEmpty() || std::isnan(rect.x + rect.y + rect.width + rect.height))
        return dizShapeEmpty();
    const auto limit = [](double value) { return int32_t(std::clamp(value, -farthestPixel, farthestPixel)); };
    return dizShapeFromRect(limit(std::floor(snapToInteger(rect.x))), limit(std::floor(snapToInteger(rect.y))),
                            limit(std::ceil(snapToInteger(rect.x + rect.width))),
                            limit(std::ceil(snapToInteger(rect.y + rect.height))));
}

// ----- images

CUnpackedImage::CUnpackedImage(IEDLClassFactory* factory, shared_ptr<IImageFrame> frame) {
    if (frame->getBitsPerComponent() != 8)
        frame = IDOMImageBitScalerFilter::create(factory, 8)->createFilteredFrame(factory, frame);
    m_width = frame->getWidth();
    m_height = frame->getHeight();
    m_numChannels = frame->getNumChannels();
    m_bytesPerRow = frame->getRowBytes();
    m_hasMask = frame->hasExtraChannel() && !frame->hasAlpha();
    if (m_bytesPerRow < uint64_t(m_numChannels) * m_width)
        throwError(errGeneral, "Unexpected raw bytes per row in image");
    m_pixels = allocate(m_bytesPerRow, m_height, 0);
    for (size_t y = 0; y < m_height; ++y)
        frame->readScanLine(&m_pixels[y * m_bytesPerRow], m_bytesPerRow);
}

const uint8_t* CUnpackedImage::sample(const Point& point) const {
    if (!(point.x > -1 && point.x < m_width && point.y > -1 && point.y < m_height))
        return nullptr;
    return &m_pixels[size_t(std::max(point.y, 0.0)) * m_bytesPerRow + size_t(std::max(point.x, 0.0)) * m_numChannels];
}

// The offset of a device pixel's sample is the sum of one that depends on x and one that depends on y.
void CUnpackedImage::blitAlongAxes(const DrunShape& shape, const Matrix& toImage, CRopBuffer& buffer) const {
    const auto columnOffset = [this](double position) {
        const int64_t index = indexWithEdgeClamp(position, m_width);
        return index == outside ? outside : index * m_numChannels;
    };
    const auto rowOffset = [this](double position) {
        const int64_t index = indexWithEdgeClamp(position, m_height);
        return index == outside ? outside : index * m_bytesPerRow;
    };
    const bool turned = toImage.a == 0;
    std::vector<int64_t> offsetsOfX;
    for (int32_t x = shape.x0; x < shape.x1; ++x) {
        const Point point = toImage.map(x + 0.5, 0);
        offsetsOfX.push_back(turned ? rowOffset(point.y) : columnOffset(point.x));
    }
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        const Point point = toImage.map(0, y + 0.5);
        const int64_t offsetOfY = turned ? columnOffset(point.x) : rowOffset(point.y);
        if (offsetOfY == outside)
            return;
        const uint8_t* const line = m_pixels.data() + offsetOfY;
        uint8_t* to = buffer.pixelAt(x0, y);
        for (int32_t x = x0; x < x1; ++x, to += buffer.getNumComponents())
            if (const int64_t offset = offsetsOfX[size_t(x - shape.x0)]; offset != outside && !isHole(line + offset))
                buffer.put(to, line + offset);
    });
}

void CUnpackedImage::blit(const DrunShape& shape, const Matrix& toImage, CRopBuffer& buffer) const {
    if (m_numChannels < buffer.getNumComponents())
        throwError(errGeneral, "Internal Error: Unexpected number of components when blitting a ROP image");
    if ((toImage.b == 0 && toImage.c == 0) || (toImage.a == 0 && toImage.d == 0))
        return blitAlongAxes(shape, toImage, buffer);
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        for (int32_t x = x0; x < x1; ++x) {
            const Point point = toImage.map(x + 0.5, y + 0.5);
            if (const uint8_t* from = sample({snapToInteger(point.x), snapToInteger(point.y)}); from && !isHole(from))
                buffer.put(buffer.pixelAt(x, y), from);
        }
    });
}

} // namespace DrunVexa

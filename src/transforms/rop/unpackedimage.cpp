#include "transforms/rop/unpackedimage.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "dom/resources/domimagefilter.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint64_t largestUnpackedImage = 1 << 30;
constexpr int64_t outside = -1;

// The shape of an image covers each pixel that it touches, whose centre may lie just beside the image.
int64_t indexWithEdgeClamp(double position, uint32_t size) {
    position = snapToInteger(position);
    if (!(position > -2 && position < size + 1.0))
        return outside;
    return std::clamp<int64_t>(int64_t(position), 0, size - 1);
}

} // namespace

CUnpackedImage::CUnpackedImage(IEDLClassFactory* factory, shared_ptr<IImageFrame> frame) {
    if (frame->getBitsPerComponent() != 8)
        frame = IDOMImageBitScalerFilter::create(factory, 8)->createFilteredFrame(factory, frame);
    m_width = frame->getWidth();
    m_height = frame->getHeight();
    m_numChannels = frame->getNumChannels();
    const size_t bytesPerRow = frame->getRowBytes();
    m_hasMask = frame->hasExtraChannel() && !frame->hasAlpha();
    if (bytesPerRow < uint64_t(m_numChannels) * m_width)
        throwError(errGeneral, "Unexpected raw bytes per row in image");
    // Pages that are reserved but never written cost nothing.
    m_pixels.reserve(std::min<uint64_t>(bytesPerRow * m_height, largestUnpackedImage));
    std::vector<uint8_t> row(bytesPerRow);
    for (uint32_t y = 0; y < m_height; ++y) {
        frame->readScanLine(row.data(), bytesPerRow);
        if (y == 0 || !std::equal(row.begin(), row.end(), m_pixels.end() - ptrdiff_t(bytesPerRow))) {
            if (m_pixels.size() + bytesPerRow > largestUnpackedImage)
                throwError(errOutOfMemory);
            m_pixels.insert(m_pixels.end(), row.begin(), row.end());
        }
        m_rowOffsets.push_back(uint32_t(m_pixels.size() - bytesPerRow));
    }
}

const uint8_t* CUnpackedImage::sample(const Point& point) const {
    if (!(point.x > -1 && point.x < m_width && point.y > -1 && point.y < m_height))
        return nullptr;
    return &m_pixels[m_rowOffsets[size_t(std::max(point.y, 0.0))] + size_t(std::max(point.x, 0.0)) * m_numChannels];
}

// The offset of a device pixel's sample is the sum of one that depends on x and one that depends on y.
void CUnpackedImage::blitAlongAxes(const DrunShape& shape, const Matrix& toImage, CRopBuffer& buffer) const {
    const auto columnOffset = [this](double position) {
        const int64_t index = indexWithEdgeClamp(position, m_width);
        return index == outside ? outside : index * m_numChannels;
    };
    const auto rowOffset = [this](double position) {
        const int64_t index = indexWithEdgeClamp(position, m_height);
        return index == outside ? outside : int64_t(m_rowOffsets[size_t(index)]);
    };
    const uint32_t components = buffer.getNumComponents();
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
        buffer.editRun(y, x0, x1, [&](uint8_t* to) {
            for (int32_t x = x0; x < x1; ++x, to += components)
                if (const int64_t offset = offsetsOfX[size_t(x - shape.x0)];
                    offset != outside && !isHole(line + offset))
                    copyPixel(line + offset, components, to);
        });
    });
}

void CUnpackedImage::blit(const DrunShape& shape, const Matrix& toImage, CRopBuffer& buffer) const {
    if (m_numChannels < buffer.getNumComponents())
        throwError(errGeneral, "Internal Error: Unexpected number of components when blitting a ROP image");
    if ((toImage.b == 0 && toImage.c == 0) || (toImage.a == 0 && toImage.d == 0))
        return blitAlongAxes(shape, toImage, buffer);
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        buffer.editRun(y, x0, x1, [&](uint8_t* to) {
            for (int32_t x = x0; x < x1; ++x, to += buffer.getNumComponents()) {
                const Point point = toImage.map(x + 0.5, y + 0.5);
                if (const uint8_t* from = sample({snapToInteger(point.x), snapToInteger(point.y)});
                    from && !isHole(from))
                    copyPixel(from, buffer.getNumComponents(), to);
            }
        });
    });
}

} // namespace DrunVexa

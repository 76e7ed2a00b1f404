// Pixels in plain memory, and the ways in which shapes and images get into them.
#pragma once

#include "common/support/drunshapes.h"
#include "dom/domtypes.h"

#include <array>
#include <vector>

namespace DrunVexa {

// The pixels of a rectangle of the device, with 1 or 3 components of a byte each. White at first.
class CRopBuffer {
public:
    using Pixel = std::array<uint8_t, 3>;

    // Throws errOutOfMemory for more than 2 GiB.
    CRopBuffer(const DIZ::CDOMIntRect& area, uint32_t numComponents);

    const DIZ::CDOMIntRect& getArea() const { return m_area; }
    DIZ::DrunShapePtr getShape() const;
    uint32_t getNumComponents() const { return m_numComponents; }
    // In device coordinates, which must lie in the area.
    uint8_t* pixelAt(int32_t x, int32_t y) {
        return m_pixels.data() + (size_t(y - m_area.y) * size_t(m_area.width) + size_t(x - m_area.x)) * m_numComponents;
    }
    void put(uint8_t* to, const uint8_t* from) const {
        to[0] = from[0];
        if (m_numComponents == 3) {
            to[1] = from[1];
            to[2] = from[2];
        }
    }
    // The shape must lie in the area, here and below.
    void fill(const DIZ::DrunShape& shape, const Pixel& pixel);

private:
    DIZ::CDOMIntRect m_area;
    uint32_t m_numComponents;
    std::vector<uint8_t> m_pixels;
};

// Calls visit(y, first x, end x) for each run of pixels.
template<class F> void forEachRun(const DIZ::DrunShape& shape, F&& visit) {
    for (size_t band = 0; band + 1 < shape.bands.size(); ++band) {
        const std::span<const int32_t> xs = shape.spans(band);
        for (int32_t y = shape.bands[band].y; y < shape.bands[band + 1].y; ++y)
            for (size_t i = 0; i + 1 < xs.size(); i += 2)
                visit(y, xs[i], xs[i + 1]);
    }
}

inline DIZ::CDOMIntRect getBounds(const DIZ::DrunShape& shape) {
    return {shape.x0, shape.y0, shape.x1 - shape.x0, shape.y1 - shape.y0};
}

// The whole pixels that a rectangle touches under a matrix; edges that are all but whole count as whole. Empty for an
// empty rectangle, and for one that is no number.
DIZ::DrunShapePtr deviceBoundsOfRect(DIZ::Rect rect, const DIZ::Matrix& matrix);

// An image decoded to 8 bits for each channel.
class CUnpackedImage {
public:
    CUnpackedImage(DIZ::IEDLClassFactory* factory, DIZ::shared_ptr<DIZ::IImageFrame> frame);

    // Null outside.
    const uint8_t* sample(const DIZ::Point& point) const;
    // Copies the image's pixels into the shape. The matrix leads from the device to the image.
    void blit(const DIZ::DrunShape& shape, const DIZ::Matrix& toImage, CRopBuffer& buffer) const;

private:
    void blitAlongAxes(const DIZ::DrunShape& shape, const DIZ::Matrix& toImage, CRopBuffer& buffer) const;
    bool isHole(const uint8_t* pixel) const { return m_hasMask && !pixel[m_numChannels - 1]; }

    uint32_t m_width, m_height, m_numChannels, m_bytesPerRow;
    bool m_hasMask; // as its last channel
    std::vector<uint8_t> m_pixels;
};

} // namespace DrunVexa

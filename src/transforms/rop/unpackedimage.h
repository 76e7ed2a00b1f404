// Images as the ROP renderer reads them.
#pragma once

#include "transforms/rop/buffer.h"

namespace DIZ {
class IImageFrame;
}

namespace DrunVexa {

// Holds an image that is decoded to 8 bits for each channel. A row that repeats the one above it takes no memory.
class CUnpackedImage {
public:
    // Throws errOutOfMemory if the rows need more than 1 GiB.
    CUnpackedImage(DIZ::IEDLClassFactory* factory, DIZ::shared_ptr<DIZ::IImageFrame> frame);

    // Returns the channels of the pixel at a point of the image, or null if the point lies outside.
    const uint8_t* sample(const DIZ::Point& point) const;
    // Copies the image's pixels into the shape. The matrix leads from the device to the image.
    void blit(const DIZ::DrunShape& shape, const DIZ::Matrix& toImage, CRopBuffer& buffer) const;

private:
    void blitAlongAxes(const DIZ::DrunShape& shape, const DIZ::Matrix& toImage, CRopBuffer& buffer) const;
    bool isHole(const uint8_t* pixel) const { return m_hasMask && !pixel[m_numChannels - 1]; }

    uint32_t m_width, m_height, m_numChannels;
    bool m_hasMask; // If there is a mask, it is the last channel.
    std::vector<uint8_t> m_pixels;
    std::vector<uint32_t> m_rowOffsets; // Each row begins at this place in the pixels.
};

} // namespace DrunVexa

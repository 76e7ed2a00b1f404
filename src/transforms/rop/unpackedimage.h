// Images as the ROP renderer reads them.
#pragma once

#include "common/libpack/imagecodec.h"
#include "transforms/rop/buffer.h"

#include <functional>

namespace DrunVexa {

// Reads the pixels of an image with 8 bits for each channel. A row is decoded when it is first asked for, and rows that
// nobody needs are passed over: the pictures of scanners often have many more than the device. A row that repeats the
// one before it takes no memory. Damage ends the image, and the rows from there on have no pixels.
class CUnpackedImage {
public:
    using FrameSource = std::function<DIZ::shared_ptr<DIZ::IImageFrame>()>;

    // The source opens the image at its first row. It is called again if rows are asked for that were passed over.
    // The outermost samples reach `margin` pixels of the device beyond the image.
    CUnpackedImage(DIZ::IEDLClassFactory* factory, FrameSource openSource, int32_t margin);

    // The frame serves for its size and resolution only, because some of its rows have been read.
    DIZ::IImageFrame& getFrame() const { return *m_frame; }
    // True once a row was damaged.
    bool isDamaged() const { return m_isDamaged; }
    // Returns the channels that the image has at a pixel of the device, or null if there are none. The pointer
    // is valid until the next call. Throws errOutOfMemory if the rows need more than 1 GiB, as does `blit`. The matrix
    // leads from the device to the image.
    const uint8_t* sample(const DIZ::Matrix& toImage, int32_t x, int32_t y);
    // Copies the image's pixels into the shape.
    void blit(const DIZ::DrunShape& shape, const DIZ::Matrix& toImage, CRopBuffer& buffer);

private:
    static constexpr uint32_t notDecoded = UINT32_MAX, damaged = notDecoded - 1;

    DIZ::shared_ptr<DIZ::IImageFrame> openFrame() const;
    // Returns where a row begins in the pixels, or `damaged`.
    uint32_t getRow(uint32_t row);
    void decodeRow(uint32_t row);
    void decodeNextRow();
    void blitAlongAxes(const DIZ::DrunShape& shape, const DIZ::Matrix& toImage, CRopBuffer& buffer);
    bool isHole(const uint8_t* pixel) const { return m_hasMask && !pixel[m_numChannels - 1]; }

    DIZ::IEDLClassFactory* const m_factory;
    const FrameSource m_openFrame;
    const int32_t m_margin;
    DIZ::shared_ptr<DIZ::IImageFrame> m_frame;
    uint32_t m_nextRow = 0;       // The frame reads this row next.
    bool m_passesOverRows = true; // This ends when somebody comes back for one of them.
    uint32_t m_width, m_height, m_numChannels;
    bool m_hasMask; // The mask is the last channel.
    std::vector<uint8_t> m_row, m_pixels;
    std::vector<uint32_t> m_rowOffsets; // These tell where each row begins, or are notDecoded or damaged.
    bool m_isDamaged = false;
};

} // namespace DrunVexa

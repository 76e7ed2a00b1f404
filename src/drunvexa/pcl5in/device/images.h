// Gathers the rows of raster areas into images. Areas that continue one another make one image.
#pragma once

#include "drunvexa/pcl5in/device/canvas.h"

#include "controller/values/edlvector.h"

namespace DIZ {
class IEDLTempStore;
class IEDLTempStoreObject;
class IRAOutputStream;
} // namespace DIZ

namespace DrunVexa::pcl5 {

// Describes how the rows of a raster area are read. Pixels are packed, with the first in the highest bits of a byte.
struct CPCL5Image {
    enum class eSamples : uint8_t {
        ink,     // Each pixel is a bit: 1 is black, and 0 is white.
        indexed, // Pixels are indices into the palette.
        direct,  // Pixels have three components in the palette's space.
    };

    uint32_t getBitsPerPixel() const { return samples == eSamples::direct ? 3 * bitsPerComponent : bitsPerComponent; }
    size_t getRowBytes() const { return (size_t(width) * getBitsPerPixel() + 7) / 8; }
    bool operator==(const CPCL5Image&) const = default;

    eSamples samples = eSamples::ink;
    uint32_t bitsPerComponent = 1; // 1, 2, 4 or 8
    uint32_t width = 0;
    Pcl5ColorTable palette;
};

class CImageAccumulator {
public:
    CImageAccumulator(CPcl5Canvas& canvas, const shared_ptr<DIZ::IEDLTempStore>& tempStore);
    ~CImageAccumulator();

    // The matrix maps the area's pixels. The pending image is drawn first, unless the area continues it.
    void begin(const CPCL5Image& image, const Matrix& imageToDevice, const Pcl5Paint& paint);
    // The image is drawn as wide as the largest used width of its rows.
    void addRows(ByteSpan row, uint32_t usedWidth, uint32_t count);
    // Draws the pending image, if there is one.
    void flush();

private:
    struct CPendingImage {
        CPCL5Image format;
        Matrix toDevice;
        Pcl5Paint paint;
        shared_ptr<DIZ::IDOMColorSpace> space;
        uint32_t usedWidth = 0;
        uint32_t height = 0;
        DIZ::CEDLVector<shared_ptr<DIZ::IDOMImage>> strips{};
    };

    bool continuesPending(const CPCL5Image& image, const Matrix& imageToDevice, const Pcl5Paint& paint) const;
    bool isTrivial() const;
    void appendRow(ByteSpan row);
    void storeStrip();
    shared_ptr<DIZ::IInputStream> storeImageData(ByteSpan bytes);

    CPcl5Canvas& m_canvas;
    const shared_ptr<DIZ::IEDLTempStore> m_tempStore;
    const uint64_t m_trivialImageLimit; // pixels
    std::optional<CPendingImage> m_pending;
    Bytes m_rows; // The rows of the pending image that lie below its strips wait here.
};

} // namespace DrunVexa::pcl5

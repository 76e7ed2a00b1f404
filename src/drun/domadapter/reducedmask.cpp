#include "drun/domadapter/reducedmask.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"
#include "rip/images/downsample.h"

#include <algorithm>
#include <vector>

namespace DIZ::domadapter {

namespace {

// False when the row is missing or damaged; that is told as a loss.
bool readMaskRow(IImageFrame& mask, const IDOMImage& source, std::vector<uint64_t>& row) {
    const uint64_t before = countReportedLosses(lossImageInPart);
    try {
        mask.readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size() * sizeof(uint64_t));
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        reportLossOf(lossImageInPart, &source);
    }
    return countReportedLosses(lossImageInPart) == before;
}

shared_ptr<IDOMImage> makeMask(IEDLClassFactory* factory, const std::vector<uint8_t>& bits, uint32_t width,
                               uint32_t height) {
    return IDOMPDFImage::create(
        factory, IInputStream::createFromMemory(factory, bits.data(), int64_t(bits.size()), true, false), {}, {},
        IDOMColorSpaceDeviceGray::create(factory), int32_t(width), int32_t(height), 1, {}, {}, 0, false, 0);
}

} // namespace

shared_ptr<IDOMImage> reduceMask(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source, uint32_t width,
                                 uint32_t height) {
    const rip::sample_grid grid{int32_t(mask.getWidth()), int32_t(mask.getHeight()), 1, 1};
    const auto reducer = downsampler_new(rip::downsample_method::cover, grid, int32_t(width), int32_t(height));
    const size_t rowBytes = (size_t{width} + 7) / 8;
    std::vector<uint8_t> reduced(rowBytes * height);
    std::vector<uint64_t> row(mask.getRowBytes() / 8 + 2);
    auto to = reduced.begin();
    bool isWhole = true, isBegun = false; // The latter tells of the reduced row at hand.
    for (int32_t y = 0; y < grid.height; ++y) {
        if (isWhole && !readMaskRow(mask, source, row)) {
            isWhole = false;
            std::ranges::fill(row, 0);
        }
        if (!isWhole && !isBegun)
            break; // Only empty rows follow, and a damaged mask may claim billions.
        reducer->take(reinterpret_cast<const uint8_t*>(row.data()), nullptr);
        isBegun = !reducer->ready();
        if (!isBegun)
            to = std::copy_n(reducer->next(), rowBytes, to);
    }
    return makeMask(factory, reduced, width, height);
}

shared_ptr<IDOMImage> stretchMask(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source,
                                  uint32_t height) {
    const uint64_t givenHeight = mask.getHeight();
    const size_t rowBytes = (size_t{mask.getWidth()} + 7) / 8;
    std::vector<uint8_t> stretched(rowBytes * height);
    std::vector<uint64_t> row(mask.getRowBytes() / 8 + 2);
    auto to = stretched.begin();
    for (uint64_t y = 0, given = 0; y < height; ++y) {
        for (; given * height <= y * givenHeight; ++given)
            if (!readMaskRow(mask, source, row))
                return makeMask(factory, stretched, mask.getWidth(), height);
        to = std::copy_n(reinterpret_cast<const uint8_t*>(row.data()), rowBytes, to);
    }
    return makeMask(factory, stretched, mask.getWidth(), height);
}

} // namespace DIZ::domadapter

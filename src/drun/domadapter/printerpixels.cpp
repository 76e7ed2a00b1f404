#include "drun/domadapter/printerpixels.h"

#include "common/libpack/imagecodec.h"
#include "controller/streams/edlstream.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domnode.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domimage.h"
#include "drun/domadapter/imagearea.h"
#include "drun/storedimage.h"
#include "platform/memory.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <new>
#include <utility>
#include <vector>

namespace DIZ::domadapter {

namespace {

// Shares out samples among fewer pixels. A sample lies in one pixel, or in it and the next.
struct CShare {
    uint32_t pixel;
    float part; // of the sample; the rest belongs to the next pixel
};

CShare findShare(uint32_t sample, uint32_t samples, uint32_t pixels) {
    const uint64_t start = uint64_t{sample} * pixels, edge = (start / samples + 1) * samples;
    return {uint32_t(start / samples), std::min(float(edge - start) / float(pixels), 1.0f)};
}

// The thresholds of neighbours lie far apart, as the fractions of whole multiples of an irrational number do. So do
// those of each second or third pixel, and no pattern can beat with them.
double findThreshold(uint32_t x, uint32_t y) {
    const double v = 0.7548776662466927 * x + 0.5698402909980532 * y;
    return v - std::floor(v);
}

struct CFree {
    void operator()(uint8_t* bytes) const { std::free(bytes); }
};

// A picture, and its mask if it has one, reduced to the page's pixels. A pixel has the mean colour of the samples that
// the mask shows. It can only be painted or not, which is chosen by a dither, so that an area keeps its tone. Bands ask
// for the pixels that they show; the memory of all others is never touched.
class CReducedPicture {
public:
    CReducedPicture(uint32_t width, uint32_t height, uint32_t channels, bool isMasked)
        : m_width(width), m_height(height), m_channels(channels), m_samples(allocate(getSampleBytes())),
          m_bits(isMasked ? allocate(getMaskBytes()) : nullptr) {}

    // Reads the pixels from (x0, y0) up to (x1, y1). The mask is null if there is none.
    void read(IImageFrame& picture, IImageFrame* mask, uint32_t x0, uint32_t y0, uint32_t x1, uint32_t y1) {
        const uint32_t columns = picture.getWidth(), rows = picture.getHeight();
        const auto first = [](uint32_t pixel, uint32_t samples, uint32_t pixels) {
            return uint32_t(uint64_t{pixel} * samples / pixels);
        };
        const uint32_t firstColumn = first(x0, columns, m_width), firstRow = first(y0, rows, m_height);
        // The first sample may begin in the pixel before x0.
        const uint32_t firstPixel = findShare(firstColumn, columns, m_width).pixel;
        std::vector<CShare> shares;
        for (uint32_t x = firstColumn; x < columns && findShare(x, columns, m_width).pixel < x1; ++x)
            shares.push_back(findShare(x, columns, m_width));
        std::vector<uint8_t> samples(picture.getRowBytes()), bits(mask ? mask->getRowBytes() : 0);
        if (firstRow) {
            picture.skipScanLines(firstRow);
            if (mask)
                mask->skipScanLines(firstRow);
        }
        // For each pixel from the first one on, these hold the sums of the components and how many samples are painted.
        // The last sample may reach into the pixel x1.
        const size_t values = m_channels + 1;
        std::vector<float> line((x1 - firstPixel + 1) * values), sums(line.size());
        const float samplesPerPixel = float(columns) / float(m_width) * float(rows) / float(m_height);
        for (uint32_t row = firstRow; row < rows; ++row) {
            const CShare share = findShare(row, rows, m_height);
            if (share.pixel >= y1)
                break;
            picture.readScanLine(samples.data(), samples.size());
            if (mask)
                mask->readScanLine(bits.data(), bits.size());
            std::fill(line.begin(), line.end(), 0.0f);
            for (size_t i = 0; i < shares.size(); ++i) {
                const size_t x = firstColumn + i;
                if (mask && !(bits[x / 8] & 0x80 >> x % 8))
                    continue;
                const uint8_t* from = &samples[x * m_channels];
                float* to = &line[(shares[i].pixel - firstPixel) * values];
                const float part = shares[i].part, rest = 1 - part;
                for (size_t c = 0; c < m_channels; ++c) {
                    to[c] += part * from[c];
                    to[values + c] += rest * from[c];
                }
                to[m_channels] += part;
                to[values + m_channels] += rest;
            }
            for (size_t i = 0; i < line.size(); ++i)
                sums[i] += share.part * line[i];
            if (row + 1 < rows && findShare(row + 1, rows, m_height).pixel == share.pixel)
                continue;
            if (share.pixel >= y0)
                writeRow(share.pixel, x0, x1, &sums[(x0 - firstPixel) * values], samplesPerPixel);
            for (size_t i = 0; i < line.size(); ++i)
                sums[i] = (1 - share.part) * line[i];
        }
    }

    // Each may be called once.
    shared_ptr<IDOMImage> createPicture(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space) {
        return createImage(factory, m_samples.release(), getSampleBytes(), space, 8);
    }
    shared_ptr<IDOMImage> createMask(IEDLClassFactory* factory) {
        return createImage(factory, m_bits.release(), getMaskBytes(), IDOMColorSpaceDeviceGray::create(factory), 1);
    }

private:
    using CPixels = std::unique_ptr<uint8_t, CFree>;

    static CPixels allocate(size_t size) {
        CPixels pixels(static_cast<uint8_t*>(platform::allocate_untouched_zeros(size)));
        if (!pixels)
            throw std::bad_alloc();
        return pixels;
    }
    size_t getSampleBytes() const { return size_t{m_width} * m_height * m_channels; }
    size_t getMaskRowBytes() const { return (size_t{m_width} + 7) / 8; }
    size_t getMaskBytes() const { return getMaskRowBytes() * m_height; }

    // `sum` begins with the pixel x0.
    void writeRow(uint32_t y, uint32_t x0, uint32_t x1, const float* sum, float samplesPerPixel) {
        for (uint32_t x = x0; x < x1; ++x, sum += m_channels + 1) {
            const float painted = sum[m_channels];
            if (m_bits) {
                if (painted <= samplesPerPixel * findThreshold(x, y))
                    continue;
                m_bits.get()[y * getMaskRowBytes() + x / 8] |= uint8_t(0x80 >> x % 8);
            }
            for (size_t c = 0; c < m_channels; ++c)
                m_samples.get()[(size_t{y} * m_width + x) * m_channels + c] =
                    uint8_t(std::min(sum[c] / painted + 0.5f, 255.0f));
        }
    }

    // Takes the pixels over.
    shared_ptr<IDOMImage> createImage(IEDLClassFactory* factory, uint8_t* pixels, size_t size,
                                      const shared_ptr<IDOMColorSpace>& space, int32_t bits) const {
        return IDOMPDFImage::create(factory,
                                    IInputStream::createFromMemory(factory, pixels, int64_t(size), false, true), {}, {},
                                    space, int32_t(m_width), int32_t(m_height), bits);
    }

    const uint32_t m_width, m_height, m_channels;
    CPixels m_samples, m_bits;
};

// Tells whether the samples are laid out as the operation has left them, which alone can be averaged. Callers may have
// replaced the picture since, and transforms may have rewritten it.
bool isAsComputed(const IDOMImageBrush& brush, IImageFrame& frame, uint8_t bits) {
    return brush.getTileMode() == eTileNone && showsAllOf(brush.getViewbox(), CSampleGrid::of(frame)) &&
           frame.getBitsPerComponent() == bits && !frame.hasExtraChannel() &&
           frame.getColorSpace()->getColorSpaceType() != eColorSpaceIndexed;
}

} // namespace

bool hasPrinterPixels(const IDOMNode& mark) {
    PValue value;
    return mark.hasProperties() && mark.getProperty(printerPixelsKey, value);
}

shared_ptr<IDOMBrush> averagePrinterPixels(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush,
                                           const Matrix& toDevice, const Rect& seen) {
    constexpr double nearlyOne = 0.95; // device pixels
    const auto masked = dynamicCast<IDOMMaskedBrush>(brush);
    const auto placed = dynamicCast<IDOMImageBrush>(masked ? masked->getSubBrush() : brush);
    if (!placed || placed->getBrushType() != eImageBrush)
        return brush;
    const shared_ptr<IImageFrame> frame = placed->getImageSource()->getImageFrame(factory);
    const shared_ptr<IImageFrame> mask = masked ? masked->getImageSource()->getImageFrame(factory) : nullptr;
    if (!isAsComputed(*placed, *frame, 8))
        return brush;
    if (mask && !(isAsComputed(*masked, *mask, 1) && mask->getNumChannels() == 1 && landsOnSameArea(*masked, *placed) &&
                  mask->getWidth() == frame->getWidth() && mask->getHeight() == frame->getHeight()))
        return brush;
    const Matrix brushToDevice = concat(placed->getTransform(), toDevice);
    const Rect port = placed->getViewport();
    const double across = std::hypot(brushToDevice.a, brushToDevice.b) * port.width / frame->getWidth();
    const double down = std::hypot(brushToDevice.c, brushToDevice.d) * port.height / frame->getHeight();
    if (std::max(across, down) > nearlyOne)
        return brush;

    const auto reduce = [](uint32_t samples, double scale) {
        return std::max(uint32_t(std::lround(samples * scale)), uint32_t{1});
    };
    const uint32_t width = reduce(frame->getWidth(), across), height = reduce(frame->getHeight(), down);
    // Finds the pixels of the picture that are seen.
    Rect area = seen;
    Matrix toBrush;
    if (!invertMatrix(placed->getTransform(), toBrush))
        return brush;
    transformRectBounds(toBrush, area);
    const auto range = [](double from, double length, double start, double extent, uint32_t pixels) {
        constexpr double margin = 2;
        const double scale = pixels / extent, at = (from - start) * scale;
        return std::pair{uint32_t(std::clamp(std::floor(at) - margin, 0.0, double(pixels))),
                         uint32_t(std::clamp(std::ceil(at + length * scale) + margin, 0.0, double(pixels)))};
    };
    const auto [x0, x1] = range(area.x, area.width, port.x, port.width, width);
    const auto [y0, y1] = range(area.y, area.height, port.y, port.height, height);
    CReducedPicture reduced(width, height, frame->getNumChannels(), bool(masked));
    reduced.read(*frame, mask.get(), x0, y0, x1, y1);
    const shared_ptr<IDOMBrush> picture =
        IDOMImageBrush::create(factory, reduced.createPicture(factory, frame->getColorSpace()), emptyRect, port,
                               placed->getTransform(), placed->getOpacity());
    if (!masked)
        return picture;
    return IDOMMaskedBrush::create(factory, reduced.createMask(factory), picture, emptyRect, port,
                                   placed->getTransform(), masked->getOpacity());
}

} // namespace DIZ::domadapter

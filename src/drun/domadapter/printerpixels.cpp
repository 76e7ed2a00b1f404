#include "drun/domadapter/printerpixels.h"

#include "common/libpack/imagecodec.h"
#include "controller/streams/edlstream.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domnode.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "drun/storedimage.h"

#include <algorithm>
#include <cmath>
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

// The thresholds of neighbours lie far apart, as the fractions of whole multiples of an irrational number do. With one
// threshold for all, small areas of a light shade would stay clear.
double findThreshold(uint32_t x, uint32_t y) {
    const double v = 0.7548776662466927 * x + 0.5698402909980532 * y;
    return v - std::floor(v);
}

// A picture and its mask, reduced to the page's pixels. A pixel has the mean colour of the samples that the mask shows.
// It can only be painted or not, so its error is spread among its neighbours: then an area keeps its tone.
class CReducedPicture {
public:
    CReducedPicture(uint32_t width, uint32_t height, uint32_t channels)
        : m_width(width), m_height(height), m_channels(channels), m_samples(size_t{width} * height * channels),
          m_bits(getMaskRowBytes() * height), m_errors(width + 2) {}

    void read(IImageFrame& picture, IImageFrame& mask) {
        const uint32_t columns = picture.getWidth(), rows = picture.getHeight();
        std::vector<CShare> shares;
        for (uint32_t x = 0; x < columns; ++x)
            shares.push_back(findShare(x, columns, m_width));
        std::vector<uint8_t> samples(picture.getRowBytes()), bits(mask.getRowBytes());
        // For each pixel, the sums of the components and how many samples are painted. There is one more than the row
        // has, for the parts of 0 that belong to the next.
        const size_t values = m_channels + 1;
        std::vector<float> line((m_width + 1) * values), sums(line.size());
        for (uint32_t row = 0; row < rows; ++row) {
            picture.readScanLine(samples.data(), samples.size());
            mask.readScanLine(bits.data(), bits.size());
            std::fill(line.begin(), line.end(), 0.0f);
            for (uint32_t x = 0; x < columns; ++x) {
                if (!(bits[x / 8] & 0x80 >> x % 8))
                    continue;
                const uint8_t* from = &samples[size_t{x} * m_channels];
                float* to = &line[shares[x].pixel * values];
                const float part = shares[x].part, rest = 1 - part;
                for (size_t c = 0; c < m_channels; ++c) {
                    to[c] += part * from[c];
                    to[values + c] += rest * from[c];
                }
                to[m_channels] += part;
                to[values + m_channels] += rest;
            }
            const CShare share = findShare(row, rows, m_height);
            for (size_t i = 0; i < line.size(); ++i)
                sums[i] += share.part * line[i];
            if (row + 1 < rows && findShare(row + 1, rows, m_height).pixel == share.pixel)
                continue;
            writeRow(share.pixel, sums, float(columns) / float(m_width) * float(rows) / float(m_height));
            for (size_t i = 0; i < line.size(); ++i)
                sums[i] = (1 - share.part) * line[i];
        }
    }

    shared_ptr<IDOMImage> createPicture(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space) const {
        return createImage(factory, m_samples, space, 8);
    }
    shared_ptr<IDOMImage> createMask(IEDLClassFactory* factory) const {
        return createImage(factory, m_bits, IDOMColorSpaceDeviceGray::create(factory), 1);
    }

private:
    size_t getMaskRowBytes() const { return (size_t{m_width} + 7) / 8; }

    // A pixel without painted samples has no colour and stays clear, but passes its error on. One that is covered is
    // painted whatever its neighbours did, so that solid areas have no holes.
    void writeRow(uint32_t y, const std::vector<float>& sums, float samplesPerPixel) {
        constexpr float nearlyWhole = 0.999f;
        const std::vector<float> errors = std::exchange(m_errors, std::vector<float>(m_width + 2));
        float fromLeft = 0;
        for (uint32_t x = 0; x < m_width; ++x) {
            const float* sum = &sums[x * (m_channels + 1)];
            const float painted = sum[m_channels];
            float error = painted / samplesPerPixel + errors[x + 1] + fromLeft;
            if (painted > 0) {
                for (size_t c = 0; c < m_channels; ++c)
                    m_samples[(size_t{y} * m_width + x) * m_channels + c] =
                        uint8_t(std::min(sum[c] / painted + 0.5f, 255.0f));
                if (painted >= samplesPerPixel * nearlyWhole || error > findThreshold(x, y)) {
                    m_bits[y * getMaskRowBytes() + x / 8] |= uint8_t(0x80 >> x % 8);
                    error -= 1;
                }
            }
            fromLeft = error * 7 / 16;
            m_errors[x] += error * 3 / 16;
            m_errors[x + 1] += error * 5 / 16;
            m_errors[x + 2] += error / 16;
        }
    }

    shared_ptr<IDOMImage> createImage(IEDLClassFactory* factory, const std::vector<uint8_t>& rows,
                                      const shared_ptr<IDOMColorSpace>& space, int32_t bits) const {
        return IDOMPDFImage::create(
            factory, IInputStream::createFromMemory(factory, rows.data(), int64_t(rows.size()), true, false), {}, {},
            space, int32_t(m_width), int32_t(m_height), bits);
    }

    const uint32_t m_width, m_height, m_channels;
    std::vector<uint8_t> m_samples, m_bits;
    std::vector<float> m_errors; // for the next row, which begins at 1
};

} // namespace

shared_ptr<IDOMBrush> averagePrinterPixels(IEDLClassFactory* factory, const IDOMNode& mark,
                                           const shared_ptr<IDOMBrush>& brush, const Matrix& toDevice) {
    constexpr double nearlyOne = 0.95; // device pixels
    PValue value;
    if (!mark.hasProperties() || !mark.getProperty(printerPixelsKey, value))
        return brush;
    const auto masked = dynamicCast<IDOMMaskedBrush>(brush);
    const auto placed = dynamicCast<IDOMImageBrush>(masked ? masked->getSubBrush() : brush);
    if (!placed)
        return brush;
    const shared_ptr<IDOMImage> image = placed->getImageSource();
    const shared_ptr<IImageFrame> frame = image->getImageFrame(factory);
    const Matrix brushToDevice = concat(placed->getTransform(), toDevice);
    const Rect port = placed->getViewport();
    const double across = std::hypot(brushToDevice.a, brushToDevice.b) * port.width / frame->getWidth();
    const double down = std::hypot(brushToDevice.c, brushToDevice.d) * port.height / frame->getHeight();
    if (std::max(across, down) > nearlyOne)
        return brush;

    if (!masked) {
        const shared_ptr<IDOMImageFilter> filter =
            IDOMImageDownsamplerFilter::create(factory, frame->getXResolution() * across,
                                               frame->getYResolution() * down, IDOMImageDownsamplerFilter::eAverage);
        return IDOMImageBrush::create(factory, IDOMFilteredImage::create(factory, image, filter), emptyRect, port,
                                      placed->getTransform());
    }
    const auto reduce = [](uint32_t samples, double scale) {
        return std::max(uint32_t(std::lround(samples * scale)), uint32_t{1});
    };
    const uint32_t width = reduce(frame->getWidth(), across), height = reduce(frame->getHeight(), down);
    CReducedPicture reduced(width, height, frame->getNumChannels());
    reduced.read(*frame, *masked->getImageSource()->getImageFrame(factory));
    const shared_ptr<IDOMBrush> picture = IDOMImageBrush::create(
        factory, reduced.createPicture(factory, frame->getColorSpace()), emptyRect, port, placed->getTransform());
    return IDOMMaskedBrush::create(factory, reduced.createMask(factory), picture, emptyRect, port,
                                   placed->getTransform());
}

} // namespace DIZ::domadapter

#include "common/libpack/pdfimage.h"

#include "common/libpack/imageframe.h"
#include "controller/values/edlbuffer.h"
#include "dom/resources/domimagefilter.h"
#include "controller/losses.h"

#include <algorithm>

namespace DIZ {

namespace {

// Missing rows are made up only as far as this. A damaged height would otherwise keep a writer busy for hours with an
// image of a few bytes. Even the shortest row takes some time to pass on, so it counts as leastRowCost bytes.
constexpr uint64_t mostMissingBytes = 1 << 28;
constexpr uint32_t leastRowCost = 1024;
// Readers make room for a whole row before they know whether there is data. This is 44 metres at 2400 dpi.
constexpr int32_t widestImage = 1 << 22;

constexpr CLossKind lossOfData{"Compressed data is damaged; parts of it are wrong or missing", nullptr};
constexpr CLossKind lossOfRowEnd{"image lacks some samples at its end", "images lack some samples at their end"};

class CPDFImageFrame : public CImageFrameReader {
public:
    CPDFImageFrame(const shared_ptr<IPDFImageDecompressor>& decompressor, const IDOMPDFImage::Data& image)
        : m_decompressor(decompressor), m_data(image.stream.get()) {
        static constexpr eExtraChannelType alphaKinds[] = {eECNone, eECAlpha, eECPremultipliedAlpha};
        if (image.width <= 0 || image.height <= 0 || image.sMaskInData < 0 || image.sMaskInData > 2 ||
            (!image.space && image.imageType != eImageJPX))
            throwError(errImageDecode, "The image's description isn't complete");
        if (image.width > widestImage)
            throwError(errImageDecode, "The image is too wide");
        const int32_t width = decompressor->getWidth(), height = decompressor->getHeight();
        if (width <= 0 || height <= 0 || width > widestImage)
            throwError(errImageDecode, "The image's size makes no sense");
        // Whatever its true size, the image is as large as its description says.
        m_info = {uint32_t(width),
                  uint32_t(height),
                  decompressor->getBitsPerComponent(),
                  alphaKinds[image.sMaskInData],
                  96.0 * width / image.width,
                  96.0 * height / image.height,
                  decompressor->getColorSpace()};
        const uint8_t bits = m_info.bits;
        if ((bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 12 && bits != 16) ||
            (hasExtra() && bits != 8 && bits != 16))
            throwError(errImageDecode, "Images of so many bits aren't supported");
    }
    ~CPDFImageFrame() override {
        if (m_stream)
            m_stream->close();
    }
    bool isRandomAccess() override {
        openStreams();
        return dynamicCast<IRAInputStream>(m_stream) && (!m_alpha || dynamicCast<IRAInputStream>(m_alpha));
    }

    uint64_t getWork() override { return m_decompressor->getWork(); }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_nextRow);
        openStreams();
        if (!hasExtra()) {
            readRow(*m_stream, buffer, getRowBytes(), m_info.space->getNumComponents());
        } else {
            m_colorRow.resize(colorRowBytes());
            m_alphaRow.resize(m_info.rowBytes(1));
            readRow(*m_stream, m_colorRow.data(), m_colorRow.length(), m_info.space->getNumComponents());
            if (m_alpha)
                readRow(*m_alpha, m_alphaRow.data(), m_alphaRow.length(), 1);
            else
                std::fill_n(m_alphaRow.data(), m_alphaRow.length(), uint8_t(255));
            const uint32_t sample = m_info.bits / 8u, color = sample * m_info.space->getNumComponents();
            const uint8_t *in = m_colorRow.data(), *alpha = m_alphaRow.data();
            for (uint32_t x = 0; x < m_info.width; ++x, in += color, alpha += sample)
                buffer = std::copy_n(alpha, sample, std::copy_n(in, color, buffer));
        }
        if (++m_nextRow == m_info.height)
            readRest();
    }
    void skipScanLines(uint32_t count) override {
        if (count > m_info.height - m_nextRow)
            throwError(errImageDecode, "Attempted to skip beyond the end of an image");
        openStreams();
        skip(*m_stream, int64_t(count) * colorRowBytes());
        if (m_alpha)
            skip(*m_alpha, int64_t(count) * m_info.rowBytes(1));
        m_nextRow += count;
    }

private:
    uint32_t colorRowBytes() const { return m_info.rowBytes(m_info.space->getNumComponents()); }

    void openStreams() {
        if (m_stream)
            return;
        if (const auto alpha = hasExtra() ? m_decompressor->getSMaskInDataStream() : nullptr)
            m_alpha = opened(alpha);
        m_stream = opened(m_decompressor->getDecompressedStream());
    }
    static shared_ptr<IInputStream> opened(const shared_ptr<IInputStream>& stream) {
        if (!stream || !stream->tryOpen())
            throwError(errIO);
        return stream;
    }

    // Damaged files show what they have. A row that lacks only its end goes on with its last sample, and each row that
    // is missing is told as a loss.
    void readRow(IInputStream& stream, uint8_t* row, uint32_t size, uint32_t components) const {
        uint32_t given = 0;
        try {
            while (given < size) {
                const int32_t count = stream.read(row + given, int32_t(size - given));
                if (count <= 0)
                    break;
                given += uint32_t(count);
            }
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errDeflate)
                throw;
        }
        if (given == size)
            return;
        const uint32_t pixel = std::max(1U, components * m_info.bits / 8);
        if (given >= std::max(size / 2, pixel)) {
            for (; given < size; ++given)
                row[given] = row[given - pixel];
            return reportLossOf(lossOfRowEnd, m_data);
        }
        if (uint64_t{m_info.height - m_nextRow} * std::max(size, leastRowCost) > mostMissingBytes)
            throwError(errImageDecode, "The image is far larger than its data");
        std::fill_n(row, size, uint8_t(0));
        reportLossOf(lossImageInPart, m_data);
    }
    // Only the end of compressed data tells whether they are sound. They may have gone on behind the rows, since damage
    // has moved them, but some writers merely leave out the end. No writer adds as much as `most`: that is what the
    // zeros of lost sectors unpack to.
    void readRest() const {
        constexpr int32_t most = 1 << 26;
        uint8_t rest[4096];
        int32_t total = 0;
        try {
            // What a read has got before it throws isn't counted, so the first byte is read by itself.
            for (int32_t count = 1; count > 0 && total < most; total += std::max(count, 0))
                count = m_stream->read(rest, total ? int32_t(sizeof rest) : 1);
            if (total >= most)
                reportLoss(lossOfData);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errDeflate)
                throw;
            if (total > 0)
                reportLoss(lossOfData);
        }
    }
    static void skip(IInputStream& stream, int64_t count) {
        try {
            stream.skip(count);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errDeflate)
                throw;
        }
    }

    const shared_ptr<IPDFImageDecompressor> m_decompressor;
    const IInputStream* const m_data;           // It is only compared, being the same for all frames of the image.
    shared_ptr<IInputStream> m_stream, m_alpha; // They are opened when first needed. An opaque image has no alpha.
    CEDLBuffer m_colorRow, m_alphaRow;
    uint32_t m_nextRow = 0;
};

} // namespace

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMPDFImage::Data& image) {
    auto* cache = dynamic_cast<IPDFImageCache*>(factory);
    if (!cache)
        throwError(errBadArguments, "PDF images need the SDK's root object as factory");
    const shared_ptr<IPDFImageDecompressor> decompressor = cache->getImageDecompressor(image);
    shared_ptr<IImageFrame> frame(new CRCObjectSingle<CPDFImageFrame>(decompressor, image));
    // Without a colour space in its dictionary, only the data tell how many keys an image needs. Too few tell nothing.
    const bool hasKeys = !image.colorKeys.empty();
    if (hasKeys && (image.space || image.colorKeys.size() >= 2U * frame->getColorSpace()->getNumComponents())) {
        IDOMPDFImage::ColorKeys keys = image.colorKeys;
        const uint32_t from = (1U << decompressor->getBitsOfColorKeys()) - 1,
                       to = (1U << decompressor->getBitsPerComponent()) - 1;
        if (from != to)
            for (uint16_t& key : keys)
                key = uint16_t(std::min<uint64_t>((uint64_t{key} * to + from / 2) / from, UINT16_MAX));
        frame = IDOMImageColorKeyFilter::create(factory, keys)->createFilteredFrame(factory, frame);
    }
    if (!image.decode.empty())
        frame = IDOMImageDecodeFilter::create(factory, image.decode)->createFilteredFrame(factory, frame);
    return frame;
}

} // namespace DIZ

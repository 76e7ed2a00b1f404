/*
 * Opens images that are built from something else: samples in memory, a recorded description of
 * another image, a chain of filters, parts stacked on each other, or separate channels. The
 * openImageFrame overloads fetch the frames of the source images and, except for filters, wrap
 * them in a reader of their own. Its constructor fills m_info and refuses sources that don't fit
 * together, so that reading rows can rely on matching sizes and depths. Readers keep a position
 * that moves downwards as rows are read or skipped, and a caller has to follow that order.
 * Failures are thrown as exceptions, mostly through refuse().
 */
#include "common/libpack/derivedimages.h"

#include "common/libpack/filterframe.h"

#include <algorithm>
#include <vector>

namespace DIZ {

namespace {

[[noreturn]] void refuse(const char* text) { throwError(errImageDecode, text); }

// Serves rows straight from a block of samples that is held in memory.
class CTrivialFrame : public CImageFrameReader {
public:
    explicit CTrivialFrame(const IDOMTrivialImage::Data& image) : m_rowBytes(image.rowBytes), m_samples(image.samples) {
        // The record has no resolution, so 96 is given for both directions.
        m_info = {image.width, image.height, image.bitsPerComponent, eExtraChannelType(image.extraChannelType), 96,
                  96,          image.space};
        // Rows may have padding, but the samples must fill all rows exactly. For 10 RGB pixels of
        // 8 bits a row needs 30 bytes; with 32 bytes a row and 4 rows, 128 samples are accepted
        // and 127 are not. The product is taken in 64 bits so that it can't wrap.
        if (!m_info.width || !m_info.height || !m_info.space || !IBitScaler::createSampleReader(m_info.bits) ||
            m_rowBytes < m_info.rowBytes(m_info.channels()) || m_samples.size() != uint64_t(m_info.height) * m_rowBytes)
            refuse("The image's samples don't fit its size");
    }
    uint32_t getRowBytes() override { return m_rowBytes; }
    bool isRandomAccess() override { return true; }
    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_nextRow);
        // The cast comes before the multiplication, so where size_t has 64 bits, offsets beyond 4
        // GB don't wrap. The row is copied with its padding.
        std::copy_n(m_samples.data() + size_t(m_nextRow++) * m_rowBytes, m_rowBytes, buffer);
    }
    void skipScanLines(uint32_t count) override {
        // Comparing with the rows that are left avoids a sum that could overflow. Skipping exactly
        // to the end is allowed.
        if (count > m_info.height - m_nextRow)
            refuse("Attempted to skip beyond the end of an image");
        m_nextRow += count;
    }

private:
    const uint32_t m_rowBytes;
    const CEDLVector<uint8_t> m_samples;
    uint32_t m_nextRow = 0;
};

// Answers from the record, and opens the source for the first row.
class CCachedFrame : public CImageFrameReader {
public:
    CCachedFrame(IEDLClassFactory* factory, const IDOMCachedImage::Data& image)
        : m_factory(factory), m_image(image.sourceImage), m_rowBytes(image.rowBytes), m_key(image.key),
          m_immediate(image.immediate) {
        // These values come from the record, so size, depth and space are known without opening
        // the source. open() checks later that they are true.
        m_info = {image.width,
                  image.height,
                  image.bitsPerComponent,
                  eExtraChannelType(image.extraChannelType),
                  image.xResolution,
                  image.yResolution,
                  image.space};
        if (!m_image)
            refuse("Source image not present");
    }
    uint32_t getRowBytes() override { return m_rowBytes; }
    bool isRandomAccess() override {
        // The answer depends on whether there is a cache, so this question opens the source as
        // well. With a cache the rows are asked for by number and the source's own ability doesn't
        // matter.
        open();
        return m_cache || m_source->isRandomAccess();
    }
    uint64_t getSourceBytes() override {
        open();
        return m_source->getSourceBytes();
    }
    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_nextRow);
        open();
        // The cache is told the row's number and how many rows were passed over since the last
        // read. After reading row 0 and skipping 3, the next call asks for row 4 with 3 passed
        // over.
        if (m_cache)
            m_cache->readScanLine(m_nextRow, m_passedOver, buffer);
        else
            m_source->readScanLine(buffer, size);
        // The position moves on only after the read has succeeded, so a failed read leaves these
        // counters as they were.
        ++m_nextRow;
        m_passedOver = 0;
        m_hasBegun = true;
    }
    void skipScanLines(uint32_t count) override {
        if (count > m_info.height - m_nextRow)
            refuse("Attempted to skip beyond the end of an image");
        open();
        // With a cache the source isn't moved here, since m_nextRow tells the cache which row is
        // wanted.
        if (!m_cache)
            m_source->skipScanLines(count);
        m_nextRow += count;
        // Rows skipped before the first read don't count: skipping 5 rows and then reading asks
        // for row 5 with 0 passed over.
        if (m_hasBegun)
            m_passedOver += count;
    }

private:
    // Opens the source once, at the first call that needs it. Later calls return at once.
    void open() {
        if (m_source)
            return;
        auto source = m_image->getImageFrame(m_factory);
        // Callers may have sized their buffers by the recorded values, so a source that differs in
        // any of these is refused. That includes the bytes of a row.
        if (source->getWidth() != m_info.width || source->getHeight() != m_info.height ||
            source->getBitsPerComponent() != m_info.bits ||
            !m_info.space->isEquivalent(source->getColorSpace(), false) ||
            source->getXResolution() != m_info.xResolution || source->getYResolution() != m_info.yResolution ||
            source->getRowBytes() != m_rowBytes)
            refuse("Source image details do not match cached details");
        // The factory itself may offer the cache as a second interface. If it doesn't, or if the
        // key is 0, rows are read from the source directly.
        auto* cache = dynamic_cast<IImageRowCache*>(m_factory);
        if (m_key && cache)
            m_cache = cache->getCachedImage(m_key, m_image, source, m_immediate);
        // This is set last because it marks the frame as open: after an exception above, the next
        // call tries again with all checks.
        m_source = source;
    }

    // No reference is held, and open() may use it long after construction, so the factory must
    // outlive that first use.
    IEDLClassFactory* m_factory;
    const shared_ptr<IDOMImage> m_image;
    const uint32_t m_rowBytes;
    const uint64_t m_key;
    const bool m_immediate;
    shared_ptr<IImageFrame> m_source;
    shared_ptr<ICachedImageRows> m_cache; // null: rows come from the source
    uint32_t m_nextRow = 0;
    uint32_t m_passedOver = 0; // These rows were skipped since the last one that was read.
    bool m_hasBegun = false;   // A row was read.
};

// Stacks its parts from top to bottom. Parts of 100 and 50 rows make an image of 150 rows, read
// from one frame after the other.
class CCompositeFrame : public CImageFrameReader {
public:
    CCompositeFrame(IEDLClassFactory* factory, const IDOMCompositeImage::Data& image) {
        for (const auto& part : image.images) {
            if (!part)
                refuse("A part of the image is missing");
            auto frame = part->getImageFrame(factory);
            if (m_parts.empty()) {
                // The first part sets what the others must match. The height starts at 0 because
                // each part, including this one, adds its own below.
                m_info = {frame->getWidth(),     0, frame->getBitsPerComponent(), frame->getExtraChannelType(), 96, 96,
                          frame->getColorSpace()};
            } else if (frame->getWidth() != m_info.width || frame->getBitsPerComponent() != m_info.bits ||
                       frame->getExtraChannelType() != m_info.extraChannel ||
                       !m_info.space->isEquivalent(frame->getColorSpace(), false)) {
                refuse("The parts of the image don't match");
            }
            m_continues = m_continues || dynamic_cast<IContinuedFrame*>(frame.get());
            // Parts may pad their rows differently, so the frame asks for a buffer that is large
            // enough for the widest row.
            m_rowBytes = std::max(m_rowBytes, frame->getRowBytes());
            m_parts.push_back({frame, frame->getHeight()});
            m_info.height += m_parts.back().rowsLeft;
        }
        if (m_parts.empty())
            refuse("The image has no parts");
    }
    uint32_t getRowBytes() override { return m_rowBytes; }
    // A continued part depends on the row above it, so the rows then have to be read in order.
    bool isRandomAccess() override { return !m_continues; }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        if (m_current == m_parts.size())
            refuse("Attempted to read a scanline beyond the end of an image");
        Part& part = m_parts[m_current];
        part.frame->readScanLine(buffer, size);
        // The second condition runs only when the part is used up, so m_current moves on exactly
        // once for each part. If the next part continues this one, it gets a copy of the row just
        // read before its own first row is asked for.
        if (--part.rowsLeft == 0 && ++m_current < m_parts.size())
            if (auto* next = dynamic_cast<IContinuedFrame*>(m_parts[m_current].frame.get())) {
                CEDLVector<uint8_t> row(m_rowBytes);
                std::copy_n(buffer, m_rowBytes, row.begin());
                next->setRowAbove(row);
            }
    }
    void skipScanLines(uint32_t count) override {
        // The shortcut below would leave parts without passing their last row on, which a
        // continued part needs. The qualified name calls the base class's version and not this
        // override again.
        if (m_continues)
            return IImageFrame::skipScanLines(count);
        while (count) {
            if (m_current == m_parts.size())
                throwError(errGeneral, "Attempt made to skip past the last scanline of an image");
            Part& part = m_parts[m_current];
            // With parts of 100 and 50 rows, skipping 120 takes 100 from the first and moves on,
            // then 20 from the second, which has 30 left. A part that is passed to its end isn't
            // told, since no more rows are read from it.
            const uint32_t here = std::min(count, part.rowsLeft);
            count -= here;
            part.rowsLeft -= here;
            if (part.rowsLeft == 0)
                ++m_current;
            else
                part.frame->skipScanLines(here);
        }
    }

private:
    struct Part {
        shared_ptr<IImageFrame> frame;
        uint32_t rowsLeft;
    };
    std::vector<Part> m_parts;
    size_t m_current = 0;
    uint32_t m_rowBytes = 0;
    bool m_continues = false;
};

// Puts the pixels of several frames together: those of the first with further channels from the others.
class CRecombineFrame : public CImageFrameReader {
public:
    // `frames` must not be empty, as the first one supplies the size, depth and resolution. The
    // order of the frames is the order of the channels in a pixel.
    CRecombineFrame(const CEDLVector<shared_ptr<IImageFrame>>& frames, const shared_ptr<IDOMColorSpace>& space,
                    eExtraChannelType extraChannel) {
        const auto& first = frames.front();
        m_info = {first->getWidth(),
                  first->getHeight(),
                  first->getBitsPerComponent(),
                  extraChannel,
                  first->getXResolution(),
                  first->getYResolution(),
                  space};
        uint32_t channels = 0;
        for (const auto& frame : frames) {
            if (frame->getWidth() != m_info.width || frame->getHeight() != m_info.height ||
                frame->getBitsPerComponent() != m_info.bits || frame->getXResolution() != m_info.xResolution ||
                frame->getYResolution() != m_info.yResolution)
                refuse("The channels of the image don't match");
            // `rows` reads from the same frame that `frame` keeps for skipping and for questions.
            m_parts.push_back({frame, CRowReader(frame), frame->getNumChannels()});
            channels += frame->getNumChannels();
        }
        // For RGB with alpha the frames must have 4 channels together. merge() relies on this sum
        // to fill each pixel completely and not to write past it.
        if (channels != m_info.channels())
            refuse("The image has another number of channels than its color space");
    }
    bool isRandomAccess() override {
        return std::ranges::all_of(m_parts, [](const Part& part) { return part.frame->isRandomAccess(); });
    }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_nextRow);
        if (m_info.bits == 8) {
            mergeBytes(buffer);
        } else {
            // Other depths can't be interleaved in place, so the samples are unpacked to 16-bit
            // cells, merged there and packed again.
            m_cells.resize(samplesPerRow(m_info.width, m_info.channels()));
            merge(m_cells.data(), [](CRowReader& rows) { return rows.readCells(); });
            packCells(m_cells.data(), m_cells.size(), m_info.bits, buffer);
        }
        ++m_nextRow;
    }
    void skipScanLines(uint32_t count) override {
        if (count > m_info.height - m_nextRow)
            refuse("Attempted to skip beyond the end of an image");
        // All parts move by the same count, as their rows must stay level with each other.
        for (Part& part : m_parts)
            part.frame->skipScanLines(count);
        m_nextRow += count;
    }

private:
    struct Part {
        shared_ptr<IImageFrame> frame;
        CRowReader rows;
        uint32_t channels;
    };

    // The planes of a rendered page are merged pixel by pixel, which takes a fraction of the time.
    void mergeBytes(uint8_t* out) {
        // As many parts as channels means that each part has one channel, which mergePlanes takes
        // for granted. An RGB frame with an alpha frame is 2 parts for 4 channels, so it gives 0
        // here and goes to merge().
        switch (m_parts.size() == m_info.channels() ? m_parts.size() : 0) {
        case 2:
            return mergePlanes<2>(out);
        case 3:
            return mergePlanes<3>(out);
        case 4:
            return mergePlanes<4>(out);
        case 5:
            return mergePlanes<5>(out);
        default:
            return merge(out, [](CRowReader& rows) { return rows.readBytes(); });
        }
    }
    // The count is a template argument, so the compiler knows the length of the inner loop.
    // __restrict promises that `out` doesn't overlap the planes.
    template<size_t count> void mergePlanes(uint8_t* __restrict out) {
        const uint8_t* planes[count];
        for (size_t i = 0; i < count; ++i)
            planes[i] = m_parts[i].rows.readBytes();
        const size_t width = m_info.width;
        for (size_t x = 0; x < width; ++x)
            for (size_t i = 0; i < count; ++i)
                out[x * count + i] = planes[i][x];
    }

    // Writes one channel at a time: `out` moves on by one sample for each channel, and x *
    // channels steps from pixel to pixel. For RGB and alpha, the first part fills samples 0, 1 and
    // 2 of each pixel with a step of 3, and the second part fills sample 3.
    template<class T, class F> void merge(T* out, F&& read) {
        const uint32_t channels = m_info.channels();
        for (Part& part : m_parts) {
            // This must run once per part and row, as each call fetches the next row.
            const T* in = read(part.rows);
            const size_t width = m_info.width, step = part.channels;
            for (size_t channel = 0; channel < step; ++channel, ++out)
                for (size_t x = 0; x < width; ++x)
                    out[x * channels] = in[x * step + channel];
        }
    }

    std::vector<Part> m_parts;
    CEDLVector<uint16_t> m_cells;
    uint32_t m_nextRow = 0;
};

} // namespace

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory*, const IDOMTrivialImage::Data& image) {
    return new CRCObjectSingle<CTrivialFrame>(image);
}

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMCachedImage::Data& image) {
    return new CRCObjectSingle<CCachedFrame>(factory, image);
}

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMFilteredImage::Data& image) {
    auto frame = image.sourceImage->getImageFrame(factory);
    // Each filter wraps the frame that the one before it returned, so their order counts. Without
    // filters the source's own frame is returned.
    for (const auto& filter : image.filters)
        frame = filter->createFilteredFrame(factory, frame);
    return frame;
}

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMCompositeImage::Data& image) {
    return new CRCObjectSingle<CCompositeFrame>(factory, image);
}

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMRecombineImage::Data& image) {
    CEDLVector<shared_ptr<IImageFrame>> frames;
    auto add = [&](const shared_ptr<IDOMImage>& plane) {
        if (!plane)
            refuse("A channel of the image is missing");
        frames.push_back(plane->getImageFrame(factory));
        if (frames.back()->getNumChannels() != 1)
            refuse("A channel of the image has several channels");
    };
    for (const auto& plane : image.planes)
        add(plane);
    // The alpha is added last because the extra channel comes after the colours in a pixel.
    if (image.alphaImage)
        add(image.alphaImage);
    // CRecombineFrame takes the first frame without a check, so an empty list has to stop here.
    // Whether there are as many planes as the space needs is checked there.
    if (frames.empty() || !image.space)
        refuse("The image has no channels");
    const eExtraChannelType alpha = image.alphaIsMask ? eECMask : eECAlpha;
    return new CRCObjectSingle<CRecombineFrame>(frames, image.space, image.alphaImage ? alpha : eECNone);
}

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMRecombineAlphaImage::Data& image) {
    if (!image.colorImage || !image.alphaImage)
        refuse("A channel of the image is missing");
    // A palette has to be resolved first, since indexes would lose their meaning when they are
    // scaled to another depth.
    auto color = createFilterFrame(factory, image.colorImage->getImageFrame(factory), IDOMImageDeindexerFilter::Data());
    auto alpha = image.alphaImage->getImageFrame(factory);
    if (color->hasExtraChannel() || alpha->getNumChannels() != 1)
        refuse("An image with alpha can't have another alpha");
    IDOMImageBitScalerFilter::Data bits;
    // The deeper of the two is used so that neither loses precision: an 8-bit image with a 1-bit
    // mask gets its mask scaled to 8 bits. CRecombineFrame refuses parts of different depths.
    bits.bitsPerComponent = std::max(color->getBitsPerComponent(), alpha->getBitsPerComponent());
    return new CRCObjectSingle<CRecombineFrame>(
        CEDLVector<shared_ptr<IImageFrame>>{createFilterFrame(factory, color, bits),
                                            createFilterFrame(factory, alpha, bits)},
        color->getColorSpace(), image.alphaIsMask ? eECMask : eECAlpha);
}

} // namespace DIZ

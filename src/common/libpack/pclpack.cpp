// The rows of PCL images: plain, as runs of bytes, or as changes to the row above.
#include "common/libpack/derivedimages.h"
#include "common/libpack/imageframe.h"

#include "controller/values/edlbuffer.h"

#include <algorithm>

namespace DIZ {

namespace {

constexpr uint32_t mostRowsOfStrip = 256;

// Checks the image and counts the rows. The derived classes decode one row at a time from where
// the stream stands, so rows have to be read in order.
class CPCLFrame : public CImageFrameReader {
public:
    CPCLFrame(const shared_ptr<IInputStream>& stream, const IDOMPCLImage::Data& image) : m_stream(stream) {
        m_info.width = uint32_t(std::max(image.width, 0));
        m_info.height = uint32_t(std::max(image.height, 0));
        m_info.bits = image.bitsPerComponent;
        m_info.space = image.space;
        const bool depth = m_info.bits == 1 || m_info.bits == 2 || m_info.bits == 4 || m_info.bits == 8;
        // tryOpen stands last, so the stream isn't opened for an image that is refused for another
        // reason.
        if (!m_info.width || !m_info.height || !depth || !m_info.space || image.rowAlignment < 1 ||
            image.rowAlignment > 4 || !stream || !stream->tryOpen())
            throwError(errImageDecode);
        // Rounds up to the alignment: 10 bytes at an alignment of 4 make 13, less 13 % 4, so 12.
        m_rowBytes = m_info.rowBytes(m_info.channels()) + image.rowAlignment - 1u;
        m_rowBytes -= m_rowBytes % image.rowAlignment;
    }
    ~CPCLFrame() override { m_stream->close(); }
    uint32_t getRowBytes() override { return m_rowBytes; }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_nextRow);
        if (!decodeRow(buffer))
            throwError(errImageDecode, "The image's data end too early or make no sense");
        ++m_nextRow;
    }

protected:
    virtual bool decodeRow(uint8_t* row) = 0;

    const shared_ptr<IInputStream> m_stream;
    uint32_t m_rowBytes;
    uint32_t m_nextRow = 0;
};

class CPCLPlainFrame : public CPCLFrame {
public:
    using CPCLFrame::CPCLFrame;
    bool isRandomAccess() override { return true; }
    // Comparing with the rows that are left can't overflow, as adding to m_nextRow could. A stream
    // that ends early skips fewer bytes than asked, which counts as an error.
    void skipScanLines(uint32_t count) override {
        const int64_t bytes = int64_t(count) * m_rowBytes;
        if (count > m_info.height - m_nextRow || m_stream->skip(bytes) != bytes)
            throwError(errImageDecode);
        m_nextRow += count;
    }

private:
    bool decodeRow(uint8_t* row) override { return m_stream->completeRead(row, int32_t(m_rowBytes)); }
};

// Runs may go on in the next row.
class CPCLRunLengthFrame : public CPCLFrame {
public:
    using CPCLFrame::CPCLFrame;
    // Jobs send large images in strips, and a strip is soon decoded as far as a row.
    bool isRandomAccess() override { return m_info.height <= mostRowsOfStrip; }

private:
    // A run that is longer than the rest of the row waits in m_run, with m_position at its first
    // unused byte. With rows of 10 bytes, a run of 16 gives 10 to this row and 6 to the next.
    bool decodeRow(uint8_t* row) override {
        for (uint32_t done = 0; done < m_rowBytes;) {
            if (m_position == m_run.length() && !readRun())
                return false;
            const uint32_t count = std::min(m_rowBytes - done, m_run.length() - m_position);
            std::copy_n(m_run.data() + m_position, count, row + done);
            m_position += count;
            done += count;
        }
        return true;
    }
    bool readRun() {
        int8_t control;
        // A control byte of -128 stands for nothing and is passed over.
        do {
            if (!m_stream->completeRead(&control, 1))
                return false;
        } while (control == -128);
        m_position = 0;
        // Control 3 is followed by 4 bytes to be taken as they are, and control -3 by one byte
        // that is repeated 4 times.
        m_run.resize(uint32_t(control < 0 ? 1 - control : control + 1));
        if (control >= 0)
            return m_stream->completeRead(m_run.data(), control + 1);
        uint8_t value;
        if (!m_stream->completeRead(&value, 1))
            return false;
        std::fill(m_run.begin(), m_run.end(), value);
        return true;
    }

    CEDLBuffer m_run;
    uint32_t m_position = 0;
};

// m_seed holds the row above. The commands change it in place and the result is copied out, so
// bytes that no command names stay as they were above.
class CPCLDeltaRowFrame : public CPCLFrame, public IContinuedFrame {
public:
    CPCLDeltaRowFrame(const shared_ptr<IInputStream>& stream, const IDOMPCLImage::Data& image)
        : CPCLFrame(stream, image), m_seed(m_rowBytes, true) {}
    void setRowAbove(const CEDLVector<uint8_t>& row) override {
        std::copy_n(row.data(), std::min(row.size(), m_rowBytes), m_seed.data());
    }

private:
    // Each command: how many bytes change, how far on, and the new bytes.
    bool decodeRow(uint8_t* row) override {
        // The low byte comes first: 5 and 1 make 261 bytes of commands. A length of 0 repeats the
        // row above.
        uint8_t length[2];
        if (!m_stream->completeRead(length, 2))
            return false;
        m_commands.resize(length[0] + 256u * length[1]);
        if (!m_commands.empty() && !m_stream->completeRead(m_commands.data(), int32_t(m_commands.length())))
            return false;
        uint32_t place = 0;
        const uint8_t *next = m_commands.begin(), *end = m_commands.end();
        while (next != end) {
            // The upper three bits hold the count less one, the lower five the offset: 0x43
            // changes 3 bytes, 3 places on.
            const uint32_t count = (*next >> 5) + 1u;
            uint32_t offset = *next++ & 31u;
            // An offset of 31 goes on in the next byte, and each byte of 255 brings another: 31,
            // 255 and 4 make 290. An offset of just 31 needs a 0 behind it.
            for (bool more = offset == 31; more; offset += *next++) {
                if (next == end)
                    return false;
                more = *next == 255;
            }
            place += offset;
            if (place >= m_rowBytes || end - next < count)
                return false;
            // Bytes beyond the end of the row are dropped.
            std::copy_n(next, std::min(count, m_rowBytes - place), m_seed.data() + place);
            // The whole count is passed, even where bytes were dropped. `place` then lies beyond
            // the row's end, so another command is refused.
            next += count;
            place += count;
        }
        std::copy(m_seed.begin(), m_seed.end(), row);
        return true;
    }

    CEDLBuffer m_seed, m_commands;
};

} // namespace

shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMPCLImage::Data& image) {
    const auto stream = cloneInputStream(image.stream, factory);
    if (!stream)
        throwError(errImageDecode, "The image can't be read");
    // The compression only decides how rows are decoded; size, depth and alignment are checked in
    // the constructor of CPCLFrame.
    switch (image.compression) {
    case IDOMPCLImage::eUncompressed:
        return new CRCObjectSingle<CPCLPlainFrame>(stream, image);
    case IDOMPCLImage::eRunLength:
        return new CRCObjectSingle<CPCLRunLengthFrame>(stream, image);
    case IDOMPCLImage::eDeltaRow:
        return new CRCObjectSingle<CPCLDeltaRowFrame>(stream, image);
    default:
        throwError(errImageDecode);
    }
}

} // namespace DIZ

// Our own format, for images between two steps of the program: a header of 48 bytes, then the rows as they are.
// The colour space isn't in it; the image that holds the stream knows it.
#include "common/libpack/imageframe.h"
#include "controller/values/byteorder.h"

#include <bit>

namespace DIZ {

namespace {

// All numbers with the low byte first.
constexpr uint32_t headerSize = 48;
// Stands at offset 20, behind the resolutions, and appears in the file as D1 0E D1 0E.
constexpr uint32_t signature = 0x0ED10ED1;
// Byte offsets into the header. The two resolutions are doubles of 8 bytes, the other fields take
// 4.
enum headerField {
    xResolutionAt = 0,
    yResolutionAt = 8,
    firstComponentCountAt = 16, // as below
    signatureAt = 20,
    widthAt = 24,
    heightAt = 28,
    componentCountAt = 32,
    bitsAt = 36,
    extraChannelAt = 40,
    reservedAt = 44, // 0
};

// Reads the header while being constructed, which leaves the stream at the first row. From then on
// m_row and the stream's position must move together, as rows are found only by their order.
class CRAWImageFrameReader : public CImageFrameReader {
public:
    CRAWImageFrameReader(const shared_ptr<IInputStream>& stream, const shared_ptr<IDOMColorSpace>& space)
        : m_stream(stream) {
        uint8_t header[headerSize];
        // Without a space the number of channels, and so the length of a row, would be unknown.
        if (!space || !stream->completeRead(header, headerSize))
            throwError(errImageDecode);
        auto number = [&](headerField at) { return dizReadUInt32(header + at, dizLittleEndian); };
        auto real = [&](headerField at) { return std::bit_cast<double>(dizReadUInt64(header + at, dizLittleEndian)); };
        // The checks come before the casts below: 264 bits would otherwise turn into 8 in a
        // uint8_t. A space with another number of components is refused, since each row would then
        // be cut at the wrong place.
        if (number(signatureAt) != signature || number(reservedAt) || number(extraChannelAt) > eECFragmentedMask ||
            number(bitsAt) > 16 || number(componentCountAt) != space->getNumComponents())
            throwError(errImageDecode);
        m_info.xResolution = real(xResolutionAt);
        m_info.yResolution = real(yResolutionAt);
        m_info.width = number(widthAt);
        m_info.height = number(heightAt);
        m_info.bits = uint8_t(number(bitsAt));
        m_info.extraChannel = eExtraChannelType(number(extraChannelAt));
        m_info.space = space;
        // Comes last, because it depends on the width, bits, extra channel and space set above.
        m_rowBytes = m_info.rowBytes(m_info.channels());
    }

    uint32_t getRowBytes() override { return m_rowBytes; }
    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_row);
        // Counted before reading, so a row that fails is used up too.
        ++m_row;
        if (!m_stream->completeRead(buffer, int32_t(m_rowBytes)))
            throwError(errImageDecode, "The image ends too early");
    }
    void skipScanLines(uint32_t count) override {
        // Compares with the rows left instead of adding: at row 4 of 10, a count of 2^32 - 1 would
        // make the sum wrap to 3 and pass. This relies on m_row never exceeding the height.
        if (count > m_info.height - m_row)
            throwError(errImageDecode, "Attempted to skip beyond the end of an image");
        m_row += count;
        // In 64 bits, since 70000 rows of 70000 bytes are already 4.9 billion.
        int64_t bytes = int64_t(count) * m_rowBytes;
        if (m_stream->skip(bytes) != bytes)
            throwError(errImageDecode, "The image ends too early");
    }
    // Depends on the stream alone, as rows of equal length follow one another.
    bool isRandomAccess() override { return bool(dynamicCast<IRAInputStream>(m_stream)); }

private:
    shared_ptr<IInputStream> m_stream;
    uint32_t m_rowBytes;
    uint32_t m_row = 0; // the next
};

// Writes what CRAWImageFrameReader expects. begin has to run before the first row, because it
// writes the header and sets m_rowBytes, which is 0 until then.
class CRAWImageFrameWriter : public CImageFrameWriter {
public:
    using CImageFrameWriter::CImageFrameWriter;

    void begin() override {
        checkBegin();
        m_output->open();
        // Starts as zeros, so the reserved field, which isn't set below, has the 0 that the reader
        // demands.
        uint8_t header[headerSize] = {};
        auto number = [&](headerField at, uint32_t value) { dizWriteUInt32(header + at, value, dizLittleEndian); };
        auto real = [&](headerField at, double value) {
            dizWriteUInt64(header + at, std::bit_cast<uint64_t>(value), dizLittleEndian);
        };
        real(xResolutionAt, m_info.xResolution);
        real(yResolutionAt, m_info.yResolution);
        // The count is written twice, here and at componentCountAt; the reader compares the second
        // with its space.
        number(firstComponentCountAt, m_info.space->getNumComponents());
        number(signatureAt, signature);
        number(widthAt, m_info.width);
        number(heightAt, m_info.height);
        number(componentCountAt, m_info.space->getNumComponents());
        number(bitsAt, m_info.bits);
        number(extraChannelAt, uint32_t(m_info.extraChannel));
        if (!m_output->completeWrite(header, headerSize))
            throwError(errWrite);
        m_rowBytes = getRowBytes();
    }
    // The size passed in is ignored: buffer must hold m_rowBytes bytes. The row is counted only
    // once it is written.
    void writeScanLine(const uint8_t* buffer, uint64_t) override {
        checkWrite(buffer);
        if (!m_output->completeWrite(buffer, int32_t(m_rowBytes)))
            throwError(errImageEncode, "The image can't be written");
        ++m_row;
    }
    void flush() override {
        if (!m_output->flush())
            throwError(errWrite);
    }

private:
    uint32_t m_rowBytes = 0;
};

} // namespace

shared_ptr<IImageDecoder> createRAWImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                const shared_ptr<IDOMColorSpace>& space) {
    // The lambda keeps the space, which the file lacks, until a reader is made. A null space or a
    // bad header is therefore reported when the frame is created, with errImageDecode.
    return new CRCObjectSingle<CStreamImageDecoder>(factory, stream, [space](const shared_ptr<IInputStream>& source) {
        return shared_ptr<IImageFrame>(new CRCObjectSingle<CRAWImageFrameReader>(source, space));
    });
}

shared_ptr<IImageEncoder> createRAWImageEncoder(const shared_ptr<IOutputStream>& stream) {
    return new CRCObjectSingle<CStreamImageEncoder>(
        [stream] { return shared_ptr<IImageFrameWriter>(new CRCObjectSingle<CRAWImageFrameWriter>(stream)); });
}

} // namespace DIZ

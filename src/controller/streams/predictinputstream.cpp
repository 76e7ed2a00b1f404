// Undoes the PNG and TIFF predictors that PDF allows behind its Flate and LZW filters.
#include "controller/streams/sourcestream.h"
#include "platform/memory.h"

#include <cstdlib>
#include <cstring>
#include <memory>

namespace DIZ {

namespace {

// The estimate is left + up - upperLeft, and the distances to it are computed with the common
// terms cancelled. Ties go to left, then to up, and this order must stay. With left 10, up 20 and
// upperLeft 12, the estimate is 18, the distances are 8, 2 and 6, and up wins.
uint8_t paeth(int left, int up, int upperLeft) {
    int toLeft = std::abs(up - upperLeft);
    int toUp = std::abs(left - upperLeft);
    int toUpperLeft = std::abs(left + up - 2 * upperLeft);
    if (toLeft <= toUp && toLeft <= toUpperLeft)
        return uint8_t(left);
    return uint8_t(toUp <= toUpperLeft ? up : upperLeft);
}

// Restores size bytes of a row in place; prior is the row above. Returns false for a filter that doesn't exist.
bool undoPNGFilter(uint8_t filter, uint8_t* __restrict row, const uint8_t* __restrict prior, size_t size,
                   size_t bytesPerPixel) {
    // The first pixel has no left neighbour, which then counts as 0. The minimum keeps the loops
    // inside a last row that is shorter than one pixel.
    size_t first = std::min(bytesPerPixel, size);
    switch (filter) {
    case 0:
        return true;
    case 1: // the byte to the left
        // This must run from left to right, because each byte builds on the restored one before
        // it, not on a stored difference.
        for (size_t i = first; i < size; ++i)
            row[i] = uint8_t(row[i] + row[i - bytesPerPixel]);
        return true;
    case 2: // the byte above
        for (size_t i = 0; i < size; ++i)
            row[i] = uint8_t(row[i] + prior[i]);
        return true;
    case 3: // their average
        for (size_t i = 0; i < first; ++i)
            row[i] = uint8_t(row[i] + prior[i] / 2);
        // The sum is an int and doesn't wrap before it is halved: 200 and 100 give 150.
        for (size_t i = first; i < size; ++i)
            row[i] = uint8_t(row[i] + (row[i - bytesPerPixel] + prior[i]) / 2);
        return true;
    case 4: // the nearest to left + up - upper left
        // With nothing to the left, paeth(0, up, 0) is equal to up, so a plain addition does.
        for (size_t i = 0; i < first; ++i)
            row[i] = uint8_t(row[i] + prior[i]);
        for (size_t i = first; i < size; ++i)
            row[i] = uint8_t(row[i] + paeth(row[i - bytesPerPixel], prior[i], prior[i - bytesPerPixel]));
        return true;
    }
    return false;
}

// Each sample is the difference to the same colour of the pixel before.
void undoTIFFPredictor(uint8_t* row, size_t size, size_t colors, size_t bits, size_t samples) {
    if (bits == 8) {
        for (size_t i = colors; i < size; ++i)
            row[i] = uint8_t(row[i] + row[i - colors]);
    } else if (bits == 16) {
        // Samples are big-endian, and a carry must pass between the bytes: 0x01FF plus a
        // difference of 0x0002 gives 0x0201. An odd byte at the end of a short row stays as it is.
        for (size_t i = 2 * colors; i + 1 < size; i += 2) {
            const uint8_t* before = row + i - 2 * colors;
            int sum = (row[i] << 8 | row[i + 1]) + (before[0] << 8 | before[1]);
            row[i] = uint8_t(sum >> 8);
            row[i + 1] = uint8_t(sum);
        }
    } else {
        int mask = (1 << bits) - 1;
        samples = std::min(samples, size * 8 / bits);
        for (size_t i = colors; i < samples; ++i) {
            size_t bit = i * bits, beforeBit = (i - colors) * bits;
            int shift = int(8 - bits - bit % 8), beforeShift = int(8 - bits - beforeBit % 8);
            // Samples are packed from the high bits down, and the mask removes higher neighbours
            // that the shift leaves in. With 4 bits and one colour, 0x35 holds 3 and 5: the sum
            // 0x35 + 3 is 0x38, its low half is 8, and the byte becomes 0x38.
            int sum = (row[bit / 8] >> shift) + (row[beforeBit / 8] >> beforeShift);
            row[bit / 8] = uint8_t((row[bit / 8] & ~(mask << shift)) | (sum & mask) << shift);
        }
    }
}

// A row of the largest size that a file may claim costs memory only where data arrives: calloc's pages come when used.
struct FreeRow {
    void operator()(uint8_t* row) const { std::free(row); }
};
using Row = std::unique_ptr<uint8_t, FreeRow>;

// read() empties the part of m_row between m_next and m_end and calls readRow() for more. open()
// must come first, as it opens the source and allocates the rows.
class CPredictInputStream : public CSourceInputStream {
public:
    CPredictInputStream(const CPredictInputStreamParams& params, IEDLClassFactory* factory) : m_params(params) {
        if (!factory)
            throwError(errUndefined);
        if (!params.source)
            throwError(errGeneral, "Invalid input stream");
        if (params.predictor != 2 && (params.predictor < 10 || params.predictor > 15))
            throwError(errGeneral, "Invalid Predictor");
        if (params.colors == 0)
            throwError(errGeneral, "Invalid Colors");
        int bits = params.bitsPerComponent;
        if (bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 16)
            throwError(errGeneral, "Invalid BitsPerComponent");
        // The 7 rounds up to whole bytes: 10 columns of 3 colours at 1 bit are 30 bits, and 37 / 8
        // gives 4.
        int64_t rowBytes = (int64_t(params.columns) * params.colors * bits + 7) / 8;
        // The limit leaves room for one more byte, since readRow() computes m_rowBytes + 1 as
        // int32_t.
        if (params.columns < 1 || rowBytes >= INT32_MAX)
            throwError(errGeneral, "Invalid Columns");
        m_rowBytes = int32_t(rowBytes);
        m_png = params.predictor >= 10;
        m_params.source.reset();
        m_source = cloneInputStream(params.source, factory);
    }

    const CClassID& getClassID() const override { return CPredictInputStreamParams::classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CPredictInputStreamParams params = m_params;
        params.source = m_source;
        return cloneFromRecord(copy, factory, params);
    }

    void open() override {
        if (!m_source)
            throwError(errIO, "Predict input stream has no source stream");
        if (m_open)
            throwError(errOpenForRead, "Stream already open");
        m_source->open();
        // This is set before the rows are allocated, so that close() still closes the source if
        // makeRow() throws.
        m_open = true;
        m_atEnd = false;
        m_delivered = 0;
        m_next = m_end = 0;
        // PNG's first row is decoded against zeros. The first swap in readRow() turns this buffer
        // into that prior row, so it must be zeroed anew at each open.
        m_row = makeRow();
        if (m_png)
            m_prior = makeRow();
    }
    void close() override {
        if (!m_open)
            return;
        // The stream's own state is cleared first, so it counts as closed even if the source
        // throws.
        m_open = false;
        m_next = m_end = 0;
        m_row.reset();
        m_prior.reset();
        m_source->close();
    }
    int64_t tell() override { return m_open ? m_delivered : -1; }

    uint8_t getByte() override {
        if (m_next < m_end) {
            ++m_delivered;
            return m_row.get()[m_next++];
        }
        return IInputStream::getByte();
    }
    int32_t read(void* buffer, int32_t count) override {
        if (!buffer)
            throwError(errBadArguments);
        if (!m_open)
            throwError(errIO, "Unopened stream");
        if (count < 0)
            return -1;
        auto* out = static_cast<uint8_t*>(buffer);
        int32_t delivered = 0;
        // Each pass copies what is left of the row, at first nothing. The test for the end follows
        // the copy, so a short last row is still delivered after readRow() has set m_atEnd. A
        // first read of 8 from rows of 5 bytes copies 0, 5 and 3.
        while (true) {
            int32_t n = std::min(count - delivered, m_end - m_next);
            std::memcpy(out + delivered, m_row.get() + m_next, size_t(n));
            m_next += n;
            delivered += n;
            if (delivered == count || m_atEnd)
                break;
            if (!readRow())
                return -1;
        }
        m_delivered += delivered;
        return delivered;
    }
    // m_atEnd needs a source read that brings nothing. After a read of exactly the remaining full
    // rows this is still false; the next read gives 0 and makes it true.
    bool isAtEnd() override { return m_atEnd && m_next == m_end; }

private:
    // Rows start at byte 1, behind the place of PNG's filter byte.
    Row makeRow() const {
        Row row(static_cast<uint8_t*>(std::calloc(size_t(m_rowBytes) + 1, 1)));
        if (!row) // Damaged data can claim rows of any length.
            throwError(platform::refused_for_shortage() ? errOutOfMemory : errDeflate);
        return row;
    }

    // Reads and decodes the next row, of which the last may be short. Returns false when the source fails.
    bool readRow() {
        if (m_png)
            m_row.swap(m_prior);
        uint8_t* row = m_row.get();
        // For rows of 4 bytes, PNG fills bytes 0 to 4 with the filter first, and TIFF fills 1 to
        // 4, so the samples start at byte 1 either way.
        int32_t start = m_png ? 0 : 1;
        int32_t end = start;
        while (end <= m_rowBytes) {
            int32_t n = m_source->read(row + end, m_rowBytes + 1 - end);
            if (n < 0)
                return false;
            if (n == 0) {
                m_atEnd = true;
                break;
            }
            end += n;
        }
        // The row counts as empty until it is decoded, so an unknown filter that throws leaves no
        // raw bytes to deliver.
        m_next = m_end = 1;
        if (end == start)
            return true;
        const size_t size = size_t(end - 1);
        // PNG filters work on whole bytes, at least one per pixel: 1 colour of 1 bit gives 1, and
        // 3 colours of 16 bits give 6.
        size_t colors = m_params.colors, bits = m_params.bitsPerComponent;
        if (!m_png)
            undoTIFFPredictor(row + 1, size, colors, bits, size_t(m_params.columns) * colors);
        else if (!undoPNGFilter(row[0], row + 1, m_prior.get() + 1, size, (colors * bits + 7) / 8) &&
                 !m_params.ignoreUnknownFilters)
            throwError(errGeneral, "Invalid predictor tag");
        m_end = int32_t(size) + 1;
        return true;
    }

    CPredictInputStreamParams m_params;
    int32_t m_rowBytes;
    bool m_png;
    bool m_open = false;
    bool m_atEnd = false; // The source has no further row.
    int64_t m_delivered = 0;
    Row m_row, m_prior;
    int32_t m_next = 0, m_end = 0; // These bytes of m_row are left.
};

} // namespace

// A missing or foreign record is refused here, while the pushback and shared streams fall back on
// an empty one.
shared_ptr<IEDLObject> CPredictInputStreamParams::create(CClassParams* params, IEDLClassFactory* factory) {
    const auto* record = dynamic_cast<const CPredictInputStreamParams*>(params);
    if (!record)
        throwError(errUndefined);
    return new CRCObjectSingle<CPredictInputStream>(*record, factory);
}

shared_ptr<IInputStream> IInputStream::createPredictor(IEDLClassFactory* factory,
                                                       const shared_ptr<IInputStream>& source, uint8_t predictor,
                                                       uint8_t colors, uint8_t bitsPerComponent, int32_t columns) {
    CPredictInputStreamParams params;
    params.source = source;
    params.predictor = predictor;
    params.colors = colors;
    params.bitsPerComponent = bitsPerComponent;
    params.columns = columns;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate input stream");
}

} // namespace DIZ

// Pieces of a PNG file's image data. Rows are filtered and deflated a few at a time, while they are in the cache.
#include "common/libpack/packedrows.h"

#include "controller/edlerror.h"
#include "platform/vectorclones.h"

#include <isa-l/igzip_lib.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace DIZ {

namespace {

enum eFilter : uint8_t { eFilterNone = 0, eFilterSub = 1, eFilterUp = 2, eFilterPaeth = 4 };

// This many rows share their filter. Changing it more often would break the matches between rows.
constexpr uint32_t groupRows = 32;
// The filters are tried on this many of them.
constexpr uint32_t trialRows = 3;
// Smooth rows that shrink by this factor are taken for a drawing.
constexpr uint32_t drawingRatio = 12;
// Of fewer bytes than these, isal_deflate keeps no history when it flushes them.
constexpr size_t leastHistory = 4;

// Both rows have one pixel of zeros in front of them.
VEXA_VECTOR_CLONES void filterRow(eFilter filter, const uint8_t* __restrict row, const uint8_t* __restrict above,
                                  size_t length, size_t pixel, uint8_t* __restrict out) {
    *out++ = filter;
    const uint8_t *left = row - pixel, *corner = above - pixel;
    switch (filter) {
    case eFilterNone:
        std::memcpy(out, row, length);
        break;
    case eFilterSub:
        for (size_t i = 0; i < length; ++i)
            out[i] = uint8_t(row[i] - left[i]);
        break;
    case eFilterUp:
        for (size_t i = 0; i < length; ++i)
            out[i] = uint8_t(row[i] - above[i]);
        break;
    case eFilterPaeth:
        for (size_t i = 0; i < length; ++i) {
            const int16_t a = left[i], b = above[i], c = corner[i];
            const auto distance = [](int16_t difference) { return std::max(difference, int16_t(-difference)); };
            const int16_t toA = distance(int16_t(b - c)), toB = distance(int16_t(a - c));
            const int16_t toC = distance(int16_t(a + b - 2 * c));
            const int16_t other = toB <= toC ? b : c;
            out[i] = uint8_t(row[i] - (toA <= std::min(toB, toC) ? a : other));
        }
        break;
    }
}

// True when neighbours differ by a little about as often as by much: a photograph or a gradient, but no text.
VEXA_VECTOR_CLONES bool isSmooth(const uint8_t* row, size_t length, size_t pixel) {
    uint32_t slight = 0, strong = 0;
    const uint8_t* left = row - pixel;
    for (size_t i = 0; i < length; ++i) {
        const uint8_t difference = uint8_t(std::max(row[i], left[i]) - std::min(row[i], left[i]));
        slight += uint8_t(difference - 1) < 7;
        strong += difference > 7;
    }
    return slight * 2 > strong;
}

class CDeflater {
public:
    void restart() {
        isal_deflate_init(&m_stream);
        m_stream.level = 2;
        m_stream.level_buf = m_tables;
        m_stream.level_buf_size = sizeof m_tables;
    }

    // With `ends`, the output stops at a byte behind all that was given.
    void add(const uint8_t* data, size_t length, bool ends, std::vector<uint8_t>& output) {
        // The fast loop of isal_deflate begins a stream by hashing the address of m_stream in place of the third byte
        // and its successors, so that equal rows would give different bytes now and then. Another loop compresses the
        // last bytes before a flush, and the fast one then finds a history.
        if (!m_stream.total_in && length > leastHistory) {
            feed(data, leastHistory, SYNC_FLUSH, output);
            data += leastHistory;
            length -= leastHistory;
        }
        feed(data, length, ends ? SYNC_FLUSH : NO_FLUSH, output);
    }

private:
    void feed(const uint8_t* data, size_t length, uint16_t flush, std::vector<uint8_t>& output) {
        m_stream.next_in = const_cast<uint8_t*>(data);
        m_stream.avail_in = uint32_t(length);
        m_stream.flush = flush;
        do {
            m_stream.next_out = m_room;
            m_stream.avail_out = sizeof m_room;
            if (isal_deflate(&m_stream) != COMP_OK)
                throwError(errImageEncode, "Error compressing PNG rows");
            output.insert(output.end(), m_room, m_stream.next_out);
        } while (m_stream.avail_in || !m_stream.avail_out);
    }

    isal_zstream m_stream;
    alignas(64) uint8_t m_tables[ISAL_DEF_LVL2_MEDIUM];
    uint8_t m_room[1 << 16];
};

// Fifteen times slower, but it looks for the longest match where the quick one takes the first.
class CThoroughDeflater {
public:
    CThoroughDeflater() {
        if (deflateInit2(&m_stream, 4, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK)
            throwError(errOutOfMemory);
    }
    ~CThoroughDeflater() { deflateEnd(&m_stream); }

    void add(const uint8_t* data, size_t length, bool ends, std::vector<uint8_t>& output) {
        m_stream.next_in = const_cast<uint8_t*>(data);
        m_stream.avail_in = uInt(length);
        do {
            m_stream.next_out = m_room;
            m_stream.avail_out = sizeof m_room;
            deflate(&m_stream, ends ? Z_SYNC_FLUSH : Z_NO_FLUSH);
            output.insert(output.end(), m_room, m_stream.next_out);
        } while (!m_stream.avail_out);
    }

private:
    z_stream m_stream{};
    uint8_t m_room[1 << 14];
};

class CPNGPacker {
public:
    // Shaded drawings are smooth and yet shrink as no photograph does. The quick deflater leaves them a quarter too
    // large.
    CPackedRows pack(const CPlanarRows& rows) {
        begin(rows);
        uint32_t filteredRows = 0;
        CPackedRows quick = packWith(m_deflater, [&](uint32_t count) {
            const eFilter filter = chooseFilter(count);
            filteredRows += filter == eFilterNone ? 0 : count;
            return filter;
        });
        if (filteredRows * 4 < m_rows.rows || quick.bytes.size() * drawingRatio > quick.plainLength)
            return quick;
        CThoroughDeflater deflater;
        CPackedRows thorough = packWith(deflater, [](uint32_t) { return eFilterPaeth; });
        return std::move(thorough.bytes.size() < quick.bytes.size() ? thorough : quick);
    }

private:
    void begin(const CPlanarRows& rows) {
        m_rows = rows;
        m_length = rows.getRowBytes();
        m_stride = rows.planes + m_length;
        m_groupRows = std::min(groupRows, rows.rows);
        m_pixels.assign(m_stride * (m_groupRows + 1), 0);
        m_filtered.resize((m_length + 1) * m_groupRows);
        m_deflater.restart();
    }

    template<class Deflater, class F> CPackedRows packWith(Deflater& deflater, F&& filterOfGroup) {
        CPackedRows packed;
        packed.rows = m_rows.rows;
        for (uint32_t first = 0; first < m_rows.rows; first += m_groupRows) {
            const uint32_t count = std::min(m_groupRows, m_rows.rows - first);
            std::memcpy(pixels(-1), pixels(m_groupRows - 1), m_length);
            for (uint32_t row = 0; row < count; ++row)
                m_rows.interleave(first + row, pixels(row));
            const eFilter filter = filterOfGroup(count);
            const size_t length = filterRows(filter, 0, count);
            // The row above the piece belongs to another thread.
            if (first == 0 && filter != eFilterNone)
                filterRows(eFilterSub, 0, 1);
            packed.checksum = isal_adler32(packed.checksum, m_filtered.data(), length);
            packed.plainLength += length;
            deflater.add(m_filtered.data(), length, first + count == m_rows.rows, packed.bytes);
        }
        return packed;
    }

    // A row of the group; -1 is the one above it.
    uint8_t* pixels(int64_t row) { return m_pixels.data() + m_stride * size_t(row + 1) + m_rows.planes; }

    size_t filterRows(eFilter filter, uint32_t first, uint32_t count) {
        for (int64_t row = 0; row < count; ++row)
            filterRow(filter, pixels(first + row), pixels(first + row - 1), m_length, m_rows.planes,
                      m_filtered.data() + (m_length + 1) * size_t(row));
        return (m_length + 1) * count;
    }

    // Text and line art are smallest without a filter. For all else, the filters are tried on a few rows.
    eFilter chooseFilter(uint32_t count) {
        if (count <= trialRows)
            return eFilterNone;
        const uint32_t first = (count - trialRows + 1) / 2;
        if (!isSmooth(pixels(first), m_length, m_rows.planes))
            return eFilterNone;
        eFilter best = eFilterNone;
        size_t smallest = SIZE_MAX;
        for (const eFilter filter : {eFilterNone, eFilterUp, eFilterPaeth}) {
            m_trialOutput.clear();
            m_trial.restart();
            m_trial.add(m_filtered.data(), filterRows(filter, first, trialRows), true, m_trialOutput);
            if (m_trialOutput.size() < smallest) {
                smallest = m_trialOutput.size();
                best = filter;
            }
        }
        return best;
    }

    CPlanarRows m_rows;
    uint32_t m_groupRows = 0;          // Fewer than usual in the low bands of enormously wide pages.
    size_t m_length = 0, m_stride = 0; // of a row in m_pixels: without and with the zeros in front of it
    std::vector<uint8_t> m_pixels, m_filtered, m_trialOutput;
    CDeflater m_deflater, m_trial;
};

} // namespace

CPackedRows packRowsForPNG(const CPlanarRows& rows) {
    // Tables of this size that come and go with each band would leave the thread's heap full of holes.
    thread_local const auto packer = std::make_unique<CPNGPacker>();
    return packer->pack(rows);
}

void CZlibJoiner::add(const CPackedRows& piece) {
    m_checksum = uint32_t(adler32_combine(m_checksum, piece.checksum, z_off_t(piece.plainLength)));
}

// An empty last block, and the checksum.
std::vector<uint8_t> CZlibJoiner::getTail() const {
    return {3, 0, uint8_t(m_checksum >> 24), uint8_t(m_checksum >> 16), uint8_t(m_checksum >> 8), uint8_t(m_checksum)};
}

} // namespace DIZ

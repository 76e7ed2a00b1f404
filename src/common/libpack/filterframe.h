// What the image filters have in common. Only this folder's sources include this header.
#pragma once

#include "common/libpack/imagefilters.h"
#include "common/libpack/imageframe.h"
#include "common/support/bitscaler.h"
#include "controller/values/edlbuffer.h"
#include "controller/values/edlvector.h"
#include "dom/paint/componentrange.h"

#include <algorithm>
#include <utility>

namespace DIZ {

inline uint32_t maxSample(uint8_t bits) { return (1u << bits) - 1; }
inline uint8_t byteOrWord(uint8_t bits) { return bits <= 8 ? 8 : 16; }
uint32_t samplesPerRow(uint32_t width, uint32_t channels);

struct ComponentRange {
    float min = 0, max = 1;

    static ComponentRange of(const IDOMColorSpace& space, uint32_t component) {
        const auto [low, high] = componentRangeOf(space, component);
        return {low, high};
    }
    // Maps the value's place in the range to a byte, rounding down.
    uint8_t toByte(float value) const {
        constexpr float roundingError = 0.001f; // A whole number that arithmetic just missed must not drop by one.
        return uint8_t(std::clamp((value - min) * (255 / (max - min)) + roundingError, 0.0f, 255.0f));
    }
};

// This class reads the rows of a frame as they are, or unpacked into one 16-bit cell for each sample.
class CRowReader {
public:
    // The cells are scaled to `bits`. With 0 they keep the frame's depth.
    explicit CRowReader(const shared_ptr<IImageFrame>& frame, uint8_t bits = 0);
    // The caller may use and change the returned row until the next one is read.
    uint8_t* readBytes();
    uint16_t* readCells();

private:
    shared_ptr<IImageFrame> m_frame;
    CEDLBuffer m_bytes;
    CEDLVector<uint16_t> m_cells;
    shared_ptr<IBitSampleReader> m_reader;
    shared_ptr<IBitScaler> m_scaler; // It is null when there is nothing to scale.
};

void packCells(const uint16_t* cells, uint32_t count, uint8_t bits, uint8_t* row);

// A filter's frame starts with the source's properties, which its constructor changes, and makes rows of its own.
class CFilterFrame : public CImageFrameReader {
public:
    explicit CFilterFrame(const shared_ptr<IImageFrame>& source);

    void readScanLine(uint8_t* buffer, uint64_t size) final {
        checkBuffer(buffer, size);
        checkRowsLeft(1, "Attempted to read a scanline beyond the end of an image");
        makeRow(buffer);
        ++m_nextRow;
    }
    // Skips as many rows of the source, unless skipRows does otherwise.
    void skipScanLines(uint32_t count) override;
    bool isRandomAccess() override { return m_source->isRandomAccess(); }
    uint64_t getWork() override { return m_source->getWork(); }
    uint64_t getSourceBytes() override {
        return std::max(CImageFrameReader::getSourceBytes(), m_source->getSourceBytes());
    }

protected:
    virtual void makeRow(uint8_t* buffer) = 0;
    virtual void skipRows(uint32_t count) { m_source->skipScanLines(count); }

    shared_ptr<IImageFrame> m_source;
    uint32_t m_nextRow = 0;

private:
    void checkRowsLeft(uint32_t count, const char* complaint) const {
        if (count > m_info.height - m_nextRow)
            throwError(errGeneral, complaint);
    }
};

// This is the base of filters whose pixels depend on those around them.
template<class Row> class CNeighbourFrame : public CFilterFrame {
public:
    using CFilterFrame::CFilterFrame;
    // The rows that are skipped are read all the same.
    void skipScanLines(uint32_t count) override { IImageFrame::skipScanLines(count); }

protected:
    // makeRow begins with this.
    void moveDown() {
        if (m_nextRow == 0)
            readRow(m_rows[2]);
        std::swap(m_rows[0], m_rows[1]);
        std::swap(m_rows[1], m_rows[2]);
        if (m_nextRow + 1 < m_info.height)
            readRow(m_rows[2]);
        else
            hideRow(m_rows[2]);
    }
    virtual void readRow(Row& row) = 0;
    virtual void hideRow(Row& row) = 0;

    Row m_rows[3]; // the row above, the current one, and the row below
};

// This is the base of filters that change rows in place, or not at all. Their rows are as long as the source's.
class CInPlaceFilterFrame : public CFilterFrame {
public:
    using CFilterFrame::CFilterFrame;
    uint32_t getRowBytes() override { return m_source->getRowBytes(); }

protected:
    void makeRow(uint8_t* buffer) override { m_source->readScanLine(buffer, getRowBytes()); }
};

// This is the base of filters that keep the depth of the samples. Filter::convert(const T* in, T* out) is given a row
// of them: bytes when they have 8 bits, and otherwise 16-bit cells.
template<class Filter> class CSampleFilterFrame : public CFilterFrame {
public:
    explicit CSampleFilterFrame(const shared_ptr<IImageFrame>& source) : CFilterFrame(source), m_rows(source) {}

protected:
    // Tells whether this row comes from the same row of the source as the one before.
    virtual bool repeatsRow() const { return false; }

    void makeRow(uint8_t* buffer) override {
        auto& filter = static_cast<Filter&>(*this);
        if (m_info.bits == 8) {
            if (!repeatsRow())
                m_bytes = m_rows.readBytes();
            filter.convert(m_bytes, buffer);
            return;
        }
        if (!repeatsRow())
            m_cells = m_rows.readCells();
        uint32_t count = samplesPerRow(m_info.width, m_info.channels());
        m_result.resize(count);
        filter.convert(m_cells, m_result.data());
        packCells(m_result.data(), count, m_info.bits, buffer);
    }

private:
    CRowReader m_rows;
    const uint8_t* m_bytes = nullptr;
    const uint16_t* m_cells = nullptr;
    CEDLVector<uint16_t> m_result;
};

} // namespace DIZ

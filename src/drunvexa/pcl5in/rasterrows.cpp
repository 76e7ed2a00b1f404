/*
 * Decodes each transfer straight into the buffer of the next plane; finishRow then merges the
 * planes, if there are several, and starts again at the first. The buffers aren't erased between
 * rows, as a delta row changes only part of what they hold. Each plane's extent marks where its
 * zeros begin, which limits the work of clearing and merging and gives the width of the data.
 */
#include "drunvexa/pcl5in/rasterrows.h"

#include <cstring>

namespace DrunVexa::pcl5 {

namespace {

using Row = std::span<uint8_t>;

// The decoders give the position behind the last byte that they wrote.

size_t copyBytes(Row row, size_t position, ByteSpan bytes) {
    // The position must not lie beyond the row's end, or the unsigned difference wraps round.
    const size_t count = std::min(bytes.size(), row.size() - position);
    std::copy_n(bytes.data(), count, row.data() + position);
    return position + count;
}

size_t repeatByte(Row row, size_t position, uint8_t byte, size_t count) {
    count = std::min(count, row.size() - position);
    std::fill_n(row.data() + position, count, byte);
    return position + count;
}

struct RowData {
    ByteSpan rest;
    bool endsWithinRun = false;

    ByteSpan takeBytes(size_t count) {
        endsWithinRun |= count > rest.size();
        const ByteSpan taken = rest.first(std::min(count, rest.size()));
        rest = rest.subspan(taken.size());
        return taken;
    }
    uint8_t takeByte() { return takeBytes(1)[0]; }
};

size_t decodeRunLength(Row row, ByteSpan data) {
    size_t position = 0;
    // Each pair is a count less one and a byte: 0 stands for one copy and 255 for 256. An odd last
    // byte is left out.
    for (size_t i = 0; i + 1 < data.size(); i += 2)
        position = repeatByte(row, position, data[i + 1], data[i] + 1u);
    return position;
}

size_t decodePackBits(Row row, RowData& data) {
    constexpr uint8_t noOperation = 128;
    size_t position = 0;
    // With two bytes left, the control byte and the one that a repeat needs are both there. A
    // control of 2 copies three bytes; 254 repeats one byte three times.
    while (data.rest.size() > 1) {
        const uint8_t control = data.takeByte();
        if (control < noOperation)
            position = copyBytes(row, position, data.takeBytes(control + 1u));
        else if (control > noOperation)
            position = repeatByte(row, position, data.takeByte(), 257u - control);
    }
    return position;
}

// Each command has three bits for the number of bytes that change and five for how far on they lie. The largest
// offset goes on in the following bytes, up to the first that isn't 255.
size_t expand_delta(Row row, RowData& data) {
    size_t end = 0;
    while (!data.rest.empty()) {
        const uint8_t command = data.takeByte();
        // Offsets count from the end of the last change: 0x45 skips five bytes and replaces three.
        // For 0x1F, 255, 4 the offset is 31 + 255 + 4 = 290.
        size_t position = end + (command & 31u);
        for (bool goesOn = (command & 31) == 31; goesOn && !data.rest.empty();) {
            const uint8_t more = data.takeByte();
            position += more;
            goesOn = more == 255;
        }
        if (position >= row.size() || data.rest.empty())
            break;
        end = copyBytes(row, position, data.takeBytes((command >> 5) + 1u));
    }
    return end;
}

size_t decode(eCompression compression, Row row, RowData& data) {
    switch (compression) {
    case eCompression::runLength:
        return decodeRunLength(row, data.rest);
    case eCompression::packBits:
        return decodePackBits(row, data);
    case eCompression::deltaRow:
        return expand_delta(row, data);
    default:
        return copyBytes(row, 0, data.rest);
    }
}

} // namespace

CRasterRowDecoder::CRasterRowDecoder(uint32_t width, uint32_t planes, uint32_t bitsPerPixel)
    : m_width(width), m_bitsPerPixel(bitsPerPixel) {
    const size_t rowBytes = (size_t{width} * bitsPerPixel + 7) / 8;
    m_planes.assign(planes, {Bytes(planes == 1 ? rowBytes : (width + 7) / 8)});
    m_merged.resize(planes == 1 ? 0 : rowBytes);
}

bool CRasterRowDecoder::addPlane(eCompression compression, ByteSpan bytes) {
    if (m_planesReceived == m_planes.size())
        return true;
    RowData data{bytes};
    // finishRow then keeps the merged row. Otherwise it would merge this plane alone and lose the
    // others. A further plane resets the flag.
    m_repeatsRow = m_planesReceived == 0 && compression == eCompression::deltaRow && bytes.empty();
    Plane& plane = m_planes[m_planesReceived++];
    const size_t end = decode(compression, plane.bytes, data);
    // After a row of ten bytes, one of four clears only bytes 4 to 9, as zeros follow already. A
    // delta row keeps its seed there, so its extent can't shrink.
    if (compression != eCompression::deltaRow && end < plane.extent) {
        std::fill_n(plane.bytes.data() + end, plane.extent - end, 0);
        plane.extent = end;
    }
    plane.extent = std::max(plane.extent, end);
    return !data.endsWithinRun;
}

void CRasterRowDecoder::addEmptyPlanes(eCompression compression) {
    while (m_planesReceived < m_planes.size())
        addPlane(compression, {});
}

void CRasterRowDecoder::mergePlane(size_t index) {
    const Plane& plane = m_planes[index];
    const bool isDirect = m_bitsPerPixel == 3;
    const size_t bitInPixel = isDirect ? index : m_bitsPerPixel - 1 - index; // from the left
    for (size_t byte = 0; byte < plane.extent; ++byte) {
        if (plane.bytes[byte] == 0)
            continue;
        for (size_t x = 8 * byte; x < std::min<size_t>(8 * byte + 8, m_width); ++x) {
            // With four bits per pixel, plane 1 has bit 2 from the left. Its pixel 5 lands on bit
            // 5 * 4 + 2 = 22, which is 0x02 in byte 2.
            const size_t bit = x * m_bitsPerPixel + bitInPixel;
            m_merged[bit / 8] |= uint8_t((plane.bytes[byte] << x % 8 & 0x80) >> bit % 8);
        }
    }
}

void CRasterRowDecoder::finishRow() {
    if (m_planes.size() > 1 && !m_repeatsRow) {
        std::ranges::fill(m_merged, 0);
        // A plane that didn't come still holds its seed, which must not show in this row.
        for (size_t i = 0; i < m_planesReceived; ++i)
            mergePlane(i);
    }
    m_planesReceived = 0;
    m_repeatsRow = false;
}

void CRasterRowDecoder::clear() {
    // Dropping a partial row first lets the empty planes reach every buffer.
    m_planesReceived = 0;
    addEmptyPlanes(eCompression::unencoded);
    finishRow();
}

uint32_t CRasterRowDecoder::getDataWidth() const {
    const size_t bits = 8 * std::ranges::max_element(m_planes, {}, &Plane::extent)->extent;
    const size_t bitsPerPixel = m_planes.size() == 1 ? m_bitsPerPixel : 1;
    // A pixel that the data reaches only in part counts too: four bytes at 24 bits give two
    // pixels.
    return uint32_t(std::min<size_t>((bits + bitsPerPixel - 1) / bitsPerPixel, m_width));
}

} // namespace DrunVexa::pcl5

// LZW strips for TIFF files, quick on blank paper.
#include "common/libpack/packedrows.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>

namespace DIZ {

namespace {

// How many bytes from `at` on have this value, up to `most`.
size_t countRun(const uint8_t* at, size_t most, uint8_t value) {
    const uint64_t pattern = 0x0101010101010101u * value;
    size_t count = 0;
    for (uint64_t words[4]; count + sizeof words <= most; count += sizeof words) {
        std::memcpy(words, at + count, sizeof words);
        if ((words[0] ^ pattern) | (words[1] ^ pattern) | (words[2] ^ pattern) | (words[3] ^ pattern))
            break;
    }
    while (count < most && at[count] == value)
        ++count;
    return count;
}

// A string of the table is known by the code of its beginning and its last byte. Strings of nothing but paper are also
// kept by their length: a blank stretch then takes one step for each code, and not one for each byte.
class CLZWEncoder {
public:
    explicit CLZWEncoder(uint8_t paper) : m_paper(paper) { m_runCodes[1] = paper; }

    void encodeStrip(const uint8_t* at, size_t length, std::vector<uint8_t>& output) {
        m_room.resize(std::max(m_room.size(), length * 3 / 2 + length / 1024 + 16));
        m_out = m_room.data();
        m_width = shortestCode;
        clear();
        for (const uint8_t* end = at + length; at < end;) {
            const size_t run = *at == m_paper ? countRun(at, std::min(m_longestRun, size_t(end - at)), m_paper) : 0;
            uint32_t code = run ? m_runCodes[run] : *at;
            at += run ? run : 1;
            uint32_t* slot = nullptr;
            for (; at < end; ++at) {
                slot = find(code << 8 | *at);
                if (!*slot)
                    break;
                code = *slot & codeMask;
            }
            put(code);
            if (at < end) {
                *slot = (code << 8 | *at) << longestCode | m_next;
                if (*at == m_paper && code == m_runCodes[m_longestRun])
                    m_runCodes[++m_longestRun] = uint16_t(m_next);
            }
            advance();
        }
        put(endCode);
        if (m_bitCount)
            *m_out++ = uint8_t(m_bits << (8 - m_bitCount));
        m_bitCount = 0;
        output.insert(output.end(), m_room.data(), m_out);
    }

private:
    static constexpr uint32_t clearCode = 256, endCode = 257, firstCode = 258, lastCode = 4094;
    static constexpr uint32_t shortestCode = 9, longestCode = 12, codeMask = (1 << longestCode) - 1;
    static constexpr uint32_t slotBits = 13;

    // The slot that has the string, or the empty one where it belongs.
    uint32_t* find(uint32_t key) {
        uint32_t place = key * 0x9E3779B1 >> (32 - slotBits);
        while (m_slots[place] && m_slots[place] >> longestCode != key)
            place = (place + 1) % m_slots.size();
        return &m_slots[place];
    }

    void advance() {
        if (++m_next == lastCode)
            clear();
        else
            m_width = uint32_t(std::bit_width(m_next));
    }

    void clear() {
        put(clearCode);
        m_slots.fill(0);
        m_next = firstCode;
        m_width = shortestCode;
        m_longestRun = 1;
    }

    // A code ends one byte or two; both are written without asking.
    void put(uint32_t code) {
        m_bits = m_bits << m_width | code;
        m_bitCount += m_width;
        const uint32_t top = m_bits << (32 - m_bitCount);
        m_out[0] = uint8_t(top >> 24);
        m_out[1] = uint8_t(top >> 16);
        m_out += m_bitCount / 8;
        m_bitCount %= 8;
    }

    const uint8_t m_paper;
    std::array<uint32_t, 1 << slotBits> m_slots; // the string's key above its code; 0: empty
    std::array<uint16_t, lastCode> m_runCodes;   // by length
    size_t m_longestRun = 1;
    uint32_t m_next = firstCode, m_width = shortestCode;

    std::vector<uint8_t> m_room;
    uint8_t* m_out = nullptr;
    uint32_t m_bits = 0, m_bitCount = 0; // that wait for their byte to fill, at the low end
};

} // namespace

CPackedRows packRowsForTIFF(const CPlanarRows& rows, uint32_t rowsPerStrip, uint8_t paper) {
    CPackedRows packed;
    packed.rows = rows.rows;
    packed.rowsPerStrip = rowsPerStrip;
    const size_t rowBytes = rows.getRowBytes();
    const auto strip = std::make_unique_for_overwrite<uint8_t[]>(rowBytes * std::min(rowsPerStrip, rows.rows));
    const auto encoder = std::make_unique<CLZWEncoder>(paper);
    for (uint32_t first = 0; first < rows.rows; first += rowsPerStrip) {
        const uint32_t count = std::min(rowsPerStrip, rows.rows - first);
        for (uint32_t row = 0; row < count; ++row)
            rows.interleave(first + row, strip.get() + rowBytes * row);
        encoder->encodeStrip(strip.get(), rowBytes * count, packed.bytes);
        packed.stripEnds.push_back(packed.bytes.size());
    }
    return packed;
}

} // namespace DIZ

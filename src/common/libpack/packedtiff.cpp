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

// Shorter runs are quicker taken as any other bytes.
bool beginsRun(const uint8_t* at, const uint8_t* end, uint8_t value) {
    uint32_t four;
    if (size_t(end - at) < sizeof four)
        return false;
    std::memcpy(&four, at, sizeof four);
    return four == 0x01010101u * value;
}

// Codes of 9 to 12 bits, highest bit first.
class CCodeWriter {
public:
    explicit CCodeWriter(uint8_t* room) : m_out(room) {}

    // A code ends one byte or two; both are written without asking.
    void put(uint32_t code, uint32_t width) {
        m_bits = m_bits << width | code;
        m_bitCount += width;
        const uint32_t top = m_bits << (32 - m_bitCount);
        m_out[0] = uint8_t(top >> 24);
        m_out[1] = uint8_t(top >> 16);
        m_out += m_bitCount / 8;
        m_bitCount %= 8;
    }

    // Fills the last byte, and answers the place behind it.
    uint8_t* finish() {
        if (m_bitCount)
            *m_out++ = uint8_t(m_bits << (8 - m_bitCount));
        return m_out;
    }

private:
    uint8_t* m_out;
    uint32_t m_bits = 0, m_bitCount = 0; // that wait for their byte to fill, at the low end
};

// A string of the table is known by the code of its beginning and its last byte. Strings of nothing but paper are also
// kept by their length: a blank stretch then takes one step for each code, and not one for each byte.
class CLZWEncoder {
public:
    explicit CLZWEncoder(uint8_t paper) : m_paper(paper) { m_runs[1] = {paper, extendHash(0, paper)}; }

    void encodeStrip(const uint8_t* at, size_t length, std::vector<uint8_t>& output) {
        m_room.resize(std::max(m_room.size(), length * 3 / 2 + length / 1024 + 16));
        CCodeWriter writer(m_room.data());
        writer.put(clearCode, shortestCode);
        uint32_t next = firstCode;
        for (const uint8_t* end = at + length; at < end;) {
            next = fillTable(at, end, writer);
            if (next == lastCode) {
                writer.put(clearCode, longestCode);
                next = firstCode;
            }
        }
        writer.put(endCode, uint32_t(std::bit_width(next)));
        output.insert(output.end(), m_room.data(), writer.finish());
    }

private:
    static constexpr uint32_t clearCode = 256, endCode = 257, firstCode = 258, lastCode = 4094;
    static constexpr uint32_t shortestCode = 9, longestCode = 12, codeMask = (1 << longestCode) - 1;
    // Eight slots for each string: a lookup that has to try a second one costs as much as several that don't.
    static constexpr uint32_t slotBits = 15;

    // The place of a string follows from its bytes and not from codes, so one lookup needn't wait for the one before.
    struct CString {
        uint32_t code, hash;
    };
    static uint32_t extendHash(uint32_t hash, uint8_t byte) { return (hash + byte + 1) * 0x9E3779B1; }

    // The slot that has the key, or the empty one where it belongs.
    uint32_t& find(uint32_t hash, uint32_t key) {
        uint32_t place = hash >> (32 - slotBits);
        while (m_slots[place] >> longestCode != key && m_slots[place])
            place = (place + 1) % m_slots.size();
        return m_slots[place];
    }

    // Writes codes, beginning with an empty table, until it is full or the data end. Answers the next free code.
    uint32_t fillTable(const uint8_t*& data, const uint8_t* end, CCodeWriter& output) {
        m_slots.fill(0);
        // Stores of bytes could change any member, for all that the compiler knows; local copies stay in registers.
        const uint8_t paper = m_paper;
        const uint8_t* at = data;
        CCodeWriter writer = output;
        size_t longestRun = 1;
        uint32_t next = firstCode;
        for (; next < lastCode && at < end; ++next) {
            CString string{*at, extendHash(0, *at)};
            size_t known = 1;
            if (beginsRun(at, end, paper)) {
                known = countRun(at, std::min(longestRun, size_t(end - at)), paper);
                string = m_runs[known];
            }
            for (at += known; at < end; ++at) {
                const uint32_t key = string.code << 8 | *at;
                string.hash = extendHash(string.hash, *at);
                uint32_t& slot = find(string.hash, key);
                if (!slot) {
                    slot = key << longestCode | next;
                    if (key == (m_runs[longestRun].code << 8 | paper))
                        m_runs[++longestRun] = {next, string.hash};
                    break;
                }
                string.code = slot & codeMask;
            }
            writer.put(string.code, uint32_t(std::bit_width(next)));
        }
        data = at;
        output = writer;
        return next;
    }

    const uint8_t m_paper;
    std::array<uint32_t, 1 << slotBits> m_slots; // the string's key above its code; 0: empty
    std::array<CString, lastCode> m_runs;        // by length
    std::vector<uint8_t> m_room;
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
        // A vector that grows step by step copies megabytes, and leaves as many behind.
        if (first == 0)
            packed.bytes.reserve(packed.bytes.size() * (rows.rows / count + 1) * 5 / 4);
        packed.stripEnds.push_back(packed.bytes.size());
    }
    return packed;
}

} // namespace DIZ

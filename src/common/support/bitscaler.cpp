/*
 * Reads and writes packed samples with separate code for each depth: withDepth turns the depth
 * stored at run time into a compile-time constant, and getSamples or putSamples then handles whole
 * bytes where it can and single samples elsewhere. Reader and writer each keep a running sample
 * index, so a row may be processed in several calls of any length. A buffer has to be set or
 * allocated before the first access, and doing so puts the index back to 0, as rewind does. The
 * scaler keeps no position; it picks one formula from its pair of depths and applies it to a run
 * of cells.
 */
#include "common/support/bitscaler.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace DIZ {

namespace {

// These are exactly the cases of withDepth, which does nothing for other depths, so a new depth
// has to be added in both places.
bool isSupported(int32_t bits) { return (bits >= 1 && bits <= 8) || bits == 12 || bits == 16; }

// Returns a sample by its place in the line. The depth is a constant, so that each has code of its own.
template<int bits> uint16_t getSample(const uint8_t* data, uint64_t index) {
    if constexpr (bits == 16) {
        return uint16_t(data[2 * index] << 8 | data[2 * index + 1]);
    } else if constexpr (bits == 12) {
        // Samples 2k and 2k + 1 share the three bytes from 3k on. The bytes ab c1 23 give 0xabc at
        // index 0 and 0x123 at index 1.
        const uint8_t* pair = data + index / 2 * 3;
        return uint16_t(index % 2 ? (pair[1] & 15) << 8 | pair[2] : pair[0] << 4 | pair[1] >> 4);
    } else {
        constexpr int perByte = 8 / bits;
        // At 3 bits a byte holds two samples, which are shifted down by 5 and by 2; the lowest two
        // bits are unused.
        return uint16_t(data[index / perByte] >> (8 - bits * (1 + index % perByte)) & ((1 << bits) - 1));
    }
}

// A later sample of a byte or pair is merged with what the earlier one left there, so samples have
// to be written in rising order.
template<int bits> void putSample(uint8_t* data, uint64_t index, uint16_t cell) {
    if constexpr (bits == 16) {
        data[2 * index] = uint8_t(cell >> 8);
        data[2 * index + 1] = uint8_t(cell);
    } else if constexpr (bits == 12) {
        uint8_t* pair = data + index / 2 * 3;
        if (index % 2) {
            // The upper four bits belong to the sample before and must survive.
            pair[1] = uint8_t((pair[1] & 0xf0) | (cell >> 8 & 15));
            pair[2] = uint8_t(cell);
        } else {
            pair[0] = uint8_t(cell >> 4);
            pair[1] = uint8_t(cell << 4);
        }
    } else {
        constexpr int perByte = 8 / bits;
        const int place = int(index % perByte);
        uint8_t& byte = data[index / perByte];
        // The first sample of a byte discards the old contents, so the buffer needn't be cleared
        // beforehand; the others are ORed in. The mask keeps a cell that is too large from
        // spilling into its neighbours.
        byte = uint8_t((place ? byte : 0) | (cell & ((1 << bits) - 1)) << (8 - bits * (1 + place)));
    }
}

// These work on a run of samples, a whole byte at a time where the run begins with one.
template<int bits> void getSamples(const uint8_t* data, uint64_t index, uint16_t* cells, uint32_t count) {
    uint32_t done = 0;
    if constexpr (bits < 8) {
        constexpr uint32_t perByte = 8 / bits;
        // A run that begins inside a byte goes through the loop at the end for its whole length,
        // even beyond the next byte boundary.
        if (index % perByte == 0) {
            const uint8_t* next = data + index / perByte;
            for (; done + perByte <= count; done += perByte, ++next)
                for (uint32_t i = 0; i < perByte; ++i)
                    cells[done + i] = uint16_t(*next >> (8 - bits * (1 + i)) & ((1 << bits) - 1));
        }
    }
    // What remains is the last, incomplete byte, or the whole run for depths of 8 and more.
    for (; done < count; ++done)
        cells[done] = getSample<bits>(data, index + done);
}

template<int bits> void putSamples(uint8_t* data, uint64_t index, const uint16_t* cells, uint32_t count) {
    uint32_t done = 0;
    if constexpr (bits < 8) {
        constexpr uint32_t perByte = 8 / bits;
        if (index % perByte == 0) {
            uint8_t* next = data + index / perByte;
            // Only bytes that the run fills completely are overwritten here; a partial one is left
            // to putSample.
            for (; done + perByte <= count; done += perByte, ++next) {
                int byte = 0;
                for (uint32_t i = 0; i < perByte; ++i)
                    byte |= (cells[done + i] & ((1 << bits) - 1)) << (8 - bits * (1 + i));
                *next = uint8_t(byte);
            }
        }
    }
    for (; done < count; ++done)
        putSample<bits>(data, index + done, cells[done]);
}

// Calls the function with the depth as a constant.
template<class Function> void withDepth(int32_t bits, Function&& function) {
    switch (bits) {
    case 1:
        return function(std::integral_constant<int, 1>());
    case 2:
        return function(std::integral_constant<int, 2>());
    case 3:
        return function(std::integral_constant<int, 3>());
    case 4:
        return function(std::integral_constant<int, 4>());
    case 5:
        return function(std::integral_constant<int, 5>());
    case 6:
        return function(std::integral_constant<int, 6>());
    case 7:
        return function(std::integral_constant<int, 7>());
    case 8:
        return function(std::integral_constant<int, 8>());
    case 12:
        return function(std::integral_constant<int, 12>());
    case 16:
        return function(std::integral_constant<int, 16>());
    }
}

} // namespace

// Drops a copy made earlier, so that m_own is empty whenever the bytes are borrowed.
void IBitSampleReader::setBuffer(const uint8_t* data) {
    m_own.resize(0);
    m_data = data;
    rewind();
}

void IBitSampleReader::setBufferCopy(const uint8_t* data, uint32_t size) {
    if (size == 0)
        return setBuffer(data);
    m_own = CEDLBuffer(data, size);
    m_data = m_own.data();
    rewind();
}

void IBitSampleReader::rewind() { m_next = 0; }

uint16_t IBitSampleReader::readSample() {
    uint16_t cell = 0;
    readSamples(&cell, 1);
    return cell;
}

// The index moves on by count, so the next call continues where this one ended, even in the middle
// of a byte.
void IBitSampleReader::readSamples(uint16_t* cells, uint32_t count) {
    withDepth(m_bits, [&](auto bits) { getSamples<bits>(m_data, m_next, cells, count); });
    m_next += count;
}

void IBitSampleReader::skipSamples(uint32_t count) { m_next += count; }

void IBitSampleWriter::setBuffer(uint8_t* data) {
    m_own.resize(0);
    m_data = data;
    rewind();
}

void IBitSampleWriter::allocateBuffer(uint32_t size) {
    m_own.resize(size);
    // The pointer leads into m_own, so it has to be fetched again after each resize.
    m_data = m_own.data();
    rewind();
}

void IBitSampleWriter::writeSample(uint16_t cell) { writeSamples(&cell, 1); }

void IBitSampleWriter::writeSamples(const uint16_t* cells, uint32_t count) {
    withDepth(m_bits, [&](auto bits) { putSamples<bits>(m_data, m_next, cells, count); });
    m_next += count;
}

uint32_t IBitSampleWriter::copyData(uint8_t* to, uint32_t length) const {
    // The size is known only for an allocated buffer. For a borrowed one, the caller's length is
    // taken as it is and must not exceed that buffer.
    if (!m_own.empty())
        length = std::min(length, m_own.length());
    if (length)
        std::memcpy(to, m_data, length);
    return length;
}

shared_ptr<IBitSampleReader> IBitScaler::createSampleReader(int32_t bits) {
    if (!isSupported(bits))
        return nullptr;
    return new CRCObjectSingle<IBitSampleReader>(bits);
}

shared_ptr<IBitSampleWriter> IBitScaler::createSampleWriter(int32_t bits) {
    if (!isSupported(bits))
        return nullptr;
    return new CRCObjectSingle<IBitSampleWriter>(bits);
}

shared_ptr<IBitScaler> IBitScaler::create(int32_t fromBits, int32_t toBits) {
    if (!isSupported(fromBits) || !isSupported(toBits) || (fromBits == 1 && toBits == 1))
        return nullptr;
    return new CRCObjectSingle<IBitScaler>(fromBits, toBits);
}

// The factor maps the largest cell of one depth to the largest of the other, for example 255 / 15
// = 17 from 4 to 8 bits. Only the last branch of scaleSamples uses it.
IBitScaler::IBitScaler(int32_t fromBits, int32_t toBits)
    : m_fromBits(fromBits), m_toBits(toBits), m_factor(float(double((1 << toBits) - 1) / ((1 << fromBits) - 1))) {}

uint16_t IBitScaler::scaleSample(uint16_t cell) const {
    scaleSamples(&cell, &cell, 1);
    return cell;
}

// Narrowing drops the low bits, so 0x01ff becomes 1 from 16 to 8 bits, and equal depths shift by
// 0. Widening multiplies and rounds: from 2 to 8 bits, 2 becomes 2 * 85 = 170. From 8 to 16 bits,
// v * 257 repeats the byte exactly, as in 0x80 to 0x8080.
void IBitScaler::scaleSamples(const uint16_t* in, uint16_t* out, uint32_t count) const {
    const auto scale = [=](auto map) { std::transform(in, in + count, out, map); };
    // Both tests for 1 bit must precede the shift. Any cell but 0 counts as set, whereas shifting
    // an 8-bit 1 down by 7 would give 0.
    if (m_fromBits == 1)
        scale([most = uint16_t((1 << m_toBits) - 1)](uint16_t v) { return v ? most : uint16_t(0); });
    else if (m_toBits == 1)
        scale([](uint16_t v) { return uint16_t(v != 0); });
    else if (m_fromBits == 8 && m_toBits == 16)
        scale([](uint16_t v) { return uint16_t(v * 257); });
    else if (m_fromBits >= m_toBits)
        scale([shift = m_fromBits - m_toBits](uint16_t v) { return uint16_t(v >> shift); });
    else
        scale([factor = m_factor](uint16_t v) { return uint16_t(float(v) * factor + 0.5f); });
}

void expandBitsToBytes(const uint8_t* source, uint32_t sourceBytes, uint8_t* to, uint32_t count) {
    // The table is built at compile time and holds the eight output bytes for each source byte,
    // highest bit first. 0xb0 gives 255, 0, 255, 255 and four zeros.
    static constexpr auto table = [] {
        std::array<std::array<uint8_t, 8>, 256> bytes{};
        for (int b = 0; b < 256; ++b)
            for (int i = 0; i < 8; ++i)
                bytes[b][i] = b >> (7 - i) & 1 ? 255 : 0;
        return bytes;
    }();
    // The product is formed in 64 bits because sourceBytes * 8 can exceed 32.
    uint64_t left = std::min<uint64_t>(count, uint64_t(sourceBytes) * 8);
    for (; left >= 8; left -= 8, to += 8)
        std::memcpy(to, table[*source++].data(), 8);
    // Another source byte is read only if some of its bits are wanted, so the source isn't read
    // past its end.
    if (left)
        std::memcpy(to, table[*source].data(), left);
}

} // namespace DIZ

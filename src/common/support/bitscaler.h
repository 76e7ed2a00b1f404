// Conversion of image samples between bit depths, a row at a time: a reader unpacks them into 16-bit cells, a scaler
// maps the cells, and a writer packs them. The three are made once for an image. None of them checks bounds.
#pragma once

#include "controller/values/edlbuffer.h"
#include "controller/ircobject.h"

namespace DIZ {

// Depths are 1 to 8, 12 and 16. Below 8, each byte holds as many whole samples as fit, the first in the highest bits.
// Pairs of 12-bit samples take three bytes, and 16-bit samples have the high byte first. Each row starts at a new byte.

class IBitSampleReader : public IRCObject {
public:
    explicit IBitSampleReader(int32_t bits) : m_bits(bits) {}

    // The caller keeps owning the bytes.
    void setBuffer(const uint8_t* data);
    void setBufferCopy(const uint8_t* data, uint32_t size);
    void rewind();

    uint16_t readSample();
    void readSamples(uint16_t* cells, uint32_t count);
    void skipSamples(uint32_t count);

private:
    const int32_t m_bits;
    CEDLBuffer m_own;
    const uint8_t* m_data = nullptr;
    uint64_t m_next = 0; // This is the index of the next sample.
};

class IBitSampleWriter : public IRCObject {
public:
    explicit IBitSampleWriter(int32_t bits) : m_bits(bits) {}

    void setBuffer(uint8_t* data);
    void allocateBuffer(uint32_t size);
    void rewind() { m_next = 0; }

    // A byte, or a 12-bit pair, is written with its first sample. The rest of it is zero until further samples follow.
    void writeSample(uint16_t cell);
    void writeSamples(const uint16_t* cells, uint32_t count);

    // Copies from the start and returns the number of bytes, which is at most the size of an allocated buffer.
    uint32_t copyData(uint8_t* to, uint32_t length) const;

private:
    const int32_t m_bits;
    CEDLBuffer m_own;
    uint8_t* m_data = nullptr;
    uint64_t m_next = 0; // This is the index of the next sample.
};

class IBitScaler : public IRCObject {
public:
    // These return null for depths that aren't supported.
    static shared_ptr<IBitSampleReader> createSampleReader(int32_t bits);
    static shared_ptr<IBitSampleWriter> createSampleWriter(int32_t bits);
    // Returns null for depths that aren't supported, and from 1 bit to 1 bit.
    static shared_ptr<IBitScaler> create(int32_t fromBits, int32_t toBits);

    IBitScaler(int32_t fromBits, int32_t toBits);

    uint16_t scaleSample(uint16_t cell) const;
    // `in` and `out` may be the same.
    void scaleSamples(const uint16_t* in, uint16_t* out, uint32_t count) const;

private:
    const int32_t m_fromBits, m_toBits;
    const float m_factor;
};

// Turns each bit into a byte of 0 or 255. It writes count bytes, but no more than 8 * sourceBytes.
void expandBitsToBytes(const uint8_t* source, uint32_t sourceBytes, uint8_t* to, uint32_t count);

} // namespace DIZ

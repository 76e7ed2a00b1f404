// Image samples of one bit depth to another, a line at a time: a reader unpacks them into 16-bit cells, a scaler maps
// the cells, a writer packs them. Made once for an image; nothing checks bounds.
#pragma once

#include "controller/values/edlbuffer.h"
#include "controller/ircobject.h"

namespace DIZ {

// Depths are 1 to 8, 12 and 16. Below 8 each byte holds as many whole samples as fit, the first on top; 12-bit samples
// lie in pairs in three bytes, 16-bit ones with the high byte first. Each line begins with a byte of its own.

class IBitSampleReader : public IRCObject {
public:
    explicit IBitSampleReader(int32_t bits) : m_bits(bits) {}

    // The bytes stay the caller's.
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
    uint64_t m_next = 0; // sample
};

class IBitSampleWriter : public IRCObject {
public:
    explicit IBitSampleWriter(int32_t bits) : m_bits(bits) {}

    void setBuffer(uint8_t* data);
    void allocateBuffer(uint32_t size);
    void rewind() { m_next = 0; }

    // A byte or pair is there with its first sample, the rest of it zero.
    void writeSample(uint16_t cell);
    void writeSamples(const uint16_t* cells, uint32_t count);

    // From the start; the number of bytes copied, no more than an allocated buffer has.
    uint32_t copyData(uint8_t* to, uint32_t length) const;

private:
    const int32_t m_bits;
    CEDLBuffer m_own;
    uint8_t* m_data = nullptr;
    uint64_t m_next = 0; // sample
};

class IBitScaler : public IRCObject {
public:
    // Null for depths that aren't supported.
    static shared_ptr<IBitSampleReader> createSampleReader(int32_t bits);
    static shared_ptr<IBitSampleWriter> createSampleWriter(int32_t bits);
    // Null from 1 to 1, too.
    static shared_ptr<IBitScaler> create(int32_t fromBits, int32_t toBits);

    IBitScaler(int32_t fromBits, int32_t toBits);

    uint16_t scaleSample(uint16_t cell) const;
    // In place, too.
    void scaleSamples(const uint16_t* in, uint16_t* out, uint32_t count) const;

private:
    const int32_t m_fromBits, m_toBits;
    const float m_factor;
};

// Bits straight to bytes of 0 and 255: the smaller of count and 8 * sourceBytes bytes are written.
void expandBitsToBytes(const uint8_t* source, uint32_t sourceBytes, uint8_t* to, uint32_t count);

} // namespace DIZ

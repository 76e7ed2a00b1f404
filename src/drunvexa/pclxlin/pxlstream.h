// The bytes of a PCL XL stream: its header, numbers in its byte order, and the blocks of data behind operators.
#pragma once

#include "drunvexa/printjob/jobreader.h"

namespace DrunVexa {

// Every read throws errPCLXL where the stream ends too early.
class CPxlStream {
public:
    explicit CPxlStream(CJobReader reader, bool littleEndian = false)
        : m_reader(std::move(reader)), m_littleEndian(littleEndian) {}

    // Throws errPCLXL with the text and the position.
    [[noreturn, gnu::cold]] void fail(std::string_view text) const;

    CJobReader& getReader() { return m_reader; }
    int64_t position() const { return m_reader.tell(); }
    bool isLittleEndian() const { return m_littleEndian; }
    void setLittleEndian(bool littleEndian) { m_littleEndian = littleEndian; }

    static bool isWhitespace(int byte) { return byte == 0 || byte == ' ' || (byte >= '\t' && byte <= '\r'); }
    void skipWhitespace();
    bool atHeader() { return m_reader.peek() == highByteFirst || m_reader.peek() == lowByteFirst; }
    // Reads the header's line, and takes the byte order from it.
    void readHeader();

    uint8_t readByte() {
        const int byte = m_reader.get();
        if (byte == CJobReader::endOfData)
            fail("Unexpected EOF");
        return uint8_t(byte);
    }
    uint16_t readUInt16(bool littleEndian) {
        const uint8_t first = readByte(), second = readByte();
        return uint16_t(littleEndian ? second << 8 | first : first << 8 | second);
    }
    uint16_t readUInt16() { return readUInt16(m_littleEndian); }
    uint32_t readUInt32() {
        const uint32_t first = readUInt16(), second = readUInt16();
        return m_littleEndian ? second << 16 | first : first << 16 | second;
    }
    void append(std::vector<uint8_t>& bytes, uint64_t count);
    void skip(int64_t count);

    static bool isEmbeddedDataTag(int tag) { return tag == longDataTag || tag == shortDataTag; }
    bool atEmbeddedData() { return isEmbeddedDataTag(m_reader.peek()); }
    // Reads the tag and the length in front of a block of data.
    uint32_t readEmbeddedLength();

private:
    static constexpr int highByteFirst = '(', lowByteFirst = ')';
    static constexpr int longDataTag = 0xFA, shortDataTag = 0xFB;

    CJobReader m_reader;
    bool m_littleEndian;
};

} // namespace DrunVexa

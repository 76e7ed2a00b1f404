/*
 * Takes the byte order from a PCL XL stream's header and moves through its blocks of data, failing
 * with the current position where bytes run out or a tag is wrong.
 */
#include "drunvexa/pclxlin/pxlstream.h"

#include "controller/edlerror.h"

using namespace DIZ;

namespace DrunVexa {

void CPxlStream::fail(std::string_view text) const { throwError(errPCLXL, text, position()); }

void CPxlStream::skipWhitespace() {
    while (isWhitespace(m_reader.peek()))
        m_reader.get();
}

void CPxlStream::readHeader() {
    const uint8_t binding = readByte();
    if (binding == '\'')
        fail("Unsupported ascii binding mode");
    if (binding != highByteFirst && binding != lowByteFirst)
        fail("Unexpected binding mode");
    m_littleEndian = binding == lowByteFirst;
    readByte();
    while (readByte() != '\n')
        continue;
}

void CPxlStream::append(std::vector<uint8_t>& bytes, uint64_t count) {
    if (m_reader.append(bytes, count) != count)
        fail("Unexpected EOF");
}

void CPxlStream::skip(int64_t count) {
    if (m_reader.skip(count) != count)
        fail("Unexpected EOF");
}

uint32_t CPxlStream::readEmbeddedLength() {
    const uint8_t tag = readByte();
    if (!isEmbeddedDataTag(tag))
        fail("IllegalDataLength");
    // The short tag has one byte of length, so at most 255. The long tag has four in the stream's
    // order: 04 00 00 00 is 4 when little-endian.
    return tag == shortDataTag ? readByte() : readUInt32();
}

} // namespace DrunVexa

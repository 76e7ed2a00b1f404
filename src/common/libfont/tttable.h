// One table of an sfnt font file: parsed fields, and the bytes they are packed to.
#pragma once

#include "controller/edlobject.h"
#include "controller/values/byteorder.h"

#include <memory>

namespace DIZ {

class IOutputStream;

namespace Font {

// Not counted: whoever holds it owns it. Font files use the order dizBigEndian.
class TTTable {
public:
    virtual ~TTTable() = default;

    // The packed bytes, good until the next change; null on failure.
    virtual const uint8_t* pack(DizByteOrder order) = 0;
    // Reads no further than length. Null data: the bytes put into getStorage before.
    virtual bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) = 0;
    virtual bool isValid() const = 0;
    virtual uint8_t* getStorage() = 0;
    virtual int32_t getPackedSize() const = 0; // -1 when unknown
    virtual bool getTag(uint32_t& tag) const = 0;
    virtual std::unique_ptr<TTTable> clone() const = 0;
    // Sizes the storage, for raw bytes to be copied in.
    virtual void resize(int32_t /*size*/) {}

    uint32_t calcChecksum();
    int32_t getPaddingSize() const { return -getPackedSize() & 3; }
    // Packed and padded to a multiple of four bytes.
    bool write(const shared_ptr<IOutputStream>& output);
};

} // namespace Font
} // namespace DIZ

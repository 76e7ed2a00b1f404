// One table of an sfnt font file: parsed fields, and the bytes they are packed to.
#pragma once

#include "controller/edlobject.h"
#include "controller/values/byteorder.h"

#include <memory>

namespace DIZ {

class IOutputStream;

namespace Font {

// Tables are not reference-counted: whoever holds one owns it. Font files use the order dizBigEndian.
class TTTable {
public:
    virtual ~TTTable() = default;

    // Returns the packed bytes, which are good until the next change, or null on failure.
    virtual const uint8_t* pack(DizByteOrder order) = 0;
    // Reads no further than `length`. With null data it parses the bytes that were put into getStorage.
    virtual bool unpack(DizByteOrder order, const uint8_t* data, uint32_t length) = 0;
    virtual bool isValid() const = 0;
    virtual uint8_t* getStorage() = 0;
    virtual int32_t getPackedSize() const = 0; // Returns -1 while the size is unknown.
    virtual bool getTag(uint32_t& tag) const = 0;
    virtual std::unique_ptr<TTTable> clone() const = 0;
    // Sizes the storage, for raw bytes to be copied in.
    virtual void resize(int32_t /*size*/) {}

    uint32_t calcChecksum();
    int32_t getPaddingSize() const { return -getPackedSize() & 3; }
    // Writes the packed table, padded to a multiple of four bytes.
    bool write(const shared_ptr<IOutputStream>& output);
};

} // namespace Font
} // namespace DIZ

/*
 * Decodes the little-endian records of a zip archive and the names of its entries. The record
 * functions read through ZipFieldReader, whose take() checks every length, so a record that is too
 * short ends in errInvalidZip. Names become keys through zipKey, and parseZipPiece expects such a
 * key.
 */
#include "common/zip/ziprecords.h"

#include "controller/values/byteorder.h"
#include "controller/edlerror.h"
#include "controller/text/numbertext.h"

#include <charconv>

namespace DIZ {

// The result is a view into the caller's bytes, which must outlive it.
std::string_view ZipFieldReader::take(size_t count) {
    if (count > m_bytes.size())
        throwError(errInvalidZip);
    const std::string_view taken = m_bytes.substr(0, count);
    m_bytes.remove_prefix(count);
    return taken;
}

uint16_t ZipFieldReader::u16() { return dizReadUInt16(take(2).data(), dizLittleEndian); }
uint32_t ZipFieldReader::u32() { return dizReadUInt32(take(4).data(), dizLittleEndian); }
uint64_t ZipFieldReader::u64() { return dizReadUInt64(take(8).data(), dizLittleEndian); }

// The caller must stand right behind the version field. The sizes may still be zip64Marker
// afterwards, until applyZip64Field replaces them.
void readZipEntryFields(ZipFieldReader& fields, ZipEntryInfo& entry) {
    entry.flags = fields.u16();
    entry.method = fields.u16();
    entry.time = fields.u16();
    entry.date = fields.u16();
    entry.crc = fields.u32();
    entry.storedSize = fields.u32();
    entry.size = fields.u32();
}

ZipLocalHeader readZipLocalHeader(std::string_view bytes) {
    ZipFieldReader fields(bytes);
    if (fields.u32() != zipLocalHeader)
        throwError(errInvalidZip);
    ZipLocalHeader header;
    header.versionNeeded = fields.u16();
    readZipEntryFields(fields, header.entry);
    header.nameLength = fields.u16();
    header.extraLength = fields.u16();
    return header;
}

bool applyZip64Field(std::string_view extraField, ZipEntryInfo& entry) {
    ZipFieldReader blocks(extraField);
    while (blocks.remaining() >= 4) {
        const uint16_t id = blocks.u16();
        const uint16_t length = blocks.u16();
        if (length > blocks.remaining())
            break;
        ZipFieldReader values(blocks.take(length));
        if (id != zip64FieldId)
            continue;
        // The block holds values just for the fields that show the marker, in this order. If only
        // the offset shows it, the first eight bytes are the offset. A block with too few values
        // throws.
        for (uint64_t* value : {&entry.size, &entry.storedSize, &entry.headerOffset})
            if (*value == zip64Marker)
                *value = values.u64();
        return true;
    }
    return false;
}

bool readZipDescriptor(std::string_view bytes, bool zip64, uint64_t length, ZipEntryInfo& entry) {
    ZipFieldReader fields(bytes);
    if (fields.u32() != zipDataDescriptor)
        return false;
    const uint32_t crc = fields.u32();
    const uint64_t storedSize = zip64 ? fields.u64() : fields.u32();
    // A signature can also occur within the data, so the stated size must equal the number of
    // bytes in front. Until then `entry` is unchanged.
    if (storedSize != length)
        return false;
    entry.crc = crc;
    entry.storedSize = storedSize;
    const uint64_t size = zip64 ? fields.u64() : fields.u32();
    // If a long descriptor for 7 stored bytes is read as a short one, the second size is the upper
    // half of the first, 0. The first is right in both forms.
    entry.size = entry.method == zipStored ? storedSize : size; // Some descriptors have the other form.
    return true;
}

// "/X.last/A" and "x.last/a" both give "x.last/a". One leading slash is dropped, not more.
CEDLString zipKey(std::string_view name) {
    if (name.starts_with('/'))
        name.remove_prefix(1);
    CEDLString key(name);
    stringToLower(key);
    return key;
}

// "x/a/[2].last.piece" gives the part "x/a", number 2 and last. A number that is absent or too
// large for the field makes the name an ordinary one. The endings are compared in lower case, so
// the key must come from zipKey.
std::optional<ZipPiece> parseZipPiece(std::string_view key) {
    const size_t start = key.rfind("/[");
    if (start == key.npos)
        return std::nullopt;
    ZipPiece piece;
    piece.partKey = key.substr(0, start);
    const char* const end = key.data() + key.size();
    const auto [next, error] = std::from_chars(key.data() + start + 2, end, piece.number);
    const std::string_view ending(next, end);
    piece.last = ending == "].last.piece";
    if (error != std::errc() || !(piece.last || ending == "].piece"))
        return std::nullopt;
    return piece;
}

} // namespace DIZ

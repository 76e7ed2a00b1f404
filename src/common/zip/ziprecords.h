// The records of a ZIP file, and the names of entries. All numbers in the file are little-endian.
#pragma once

#include "controller/text/edlstring.h"

#include <optional>

namespace DIZ {

enum ZipSignature : uint32_t {
    zipLocalHeader = 0x04034b50,
    zipDataDescriptor = 0x08074b50,
    zipCentralHeader = 0x02014b50,
    zipEndRecord = 0x06054b50,
    zip64EndRecord = 0x06064b50,
    zip64Locator = 0x07064b50,
};
enum ZipMethod : uint16_t { zipStored = 0, zipDeflated = 8 };
enum ZipFlag : uint16_t { zipEncrypted = 0x0001, zipHasDescriptor = 0x0008, zipUtf8Name = 0x0800 };

// The sizes of the records without their names, extra fields and comments.
constexpr int32_t zipLocalHeaderSize = 30;
constexpr int32_t zipCentralHeaderSize = 46;
constexpr int32_t zipEndRecordSize = 22;
constexpr int32_t zip64EndRecordSize = 56;
constexpr int32_t zip64LocatorSize = 20;
constexpr int32_t zipDescriptorSize = 16, zip64DescriptorSize = 24;

// A short field with all bits set says that its value stands in a ZIP64 record.
constexpr uint32_t zip64Marker = 0xffffffff;
constexpr uint16_t zip64CountMarker = 0xffff;
constexpr uint16_t zip64FieldId = 1;
constexpr uint16_t zipVersion = 20, zip64Version = 45;

// What the headers say of an entry.
struct ZipEntryInfo {
    CEDLString name;
    uint16_t flags = zipUtf8Name;
    uint16_t method = zipStored;
    uint16_t time = 0, date = 0; // They are in the format of MS-DOS.
    uint32_t crc = 0;
    uint64_t storedSize = 0;
    uint64_t size = 0;
    uint64_t headerOffset = 0;
};

// Takes the fields of a record from the front. Reading past its end throws errInvalidZip.
class ZipFieldReader {
public:
    explicit ZipFieldReader(std::string_view bytes) : m_bytes(bytes) {}
    std::string_view take(size_t count);
    uint16_t u16();
    uint32_t u32();
    uint64_t u64();
    size_t remaining() const { return m_bytes.size(); }

private:
    std::string_view m_bytes;
};

struct ZipLocalHeader {
    ZipEntryInfo entry; // The name is not filled in.
    uint16_t versionNeeded = 0;
    uint16_t nameLength = 0;
    uint16_t extraLength = 0;
};
// Reads the fields from the flags to the sizes, which local and central headers share.
void readZipEntryFields(ZipFieldReader& fields, ZipEntryInfo& entry);
// Throws errInvalidZip if the bytes are no local header.
ZipLocalHeader readZipLocalHeader(std::string_view bytes);
// Replaces the entry's markers by the values of the ZIP64 field. Returns false if the extra field has none.
bool applyZip64Field(std::string_view extraField, ZipEntryInfo& entry);
// Takes the checksum and the sizes from the descriptor behind an entry's data, if it repeats their length. Its
// signature may also occur within them.
bool readZipDescriptor(std::string_view bytes, bool zip64, uint64_t length, ZipEntryInfo& entry);

// Returns the form in which names are compared: without a leading "/", and with ASCII letters in lower case.
CEDLString zipKey(std::string_view name);

struct ZipPiece {
    std::string_view partKey;
    uint32_t number = 0;
    bool last = false;
};
// Takes apart a key that ends in "/[n].piece" or "/[n].last.piece". Returns nothing for any other.
std::optional<ZipPiece> parseZipPiece(std::string_view key);

} // namespace DIZ

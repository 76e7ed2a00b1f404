/*
 * Finds the resolution in EXIF and Photoshop markers and builds an EXIF marker from one. Both
 * parsers read through a MarkerReader, whose failure flag stays set, so they can follow offsets
 * taken from the file and test the flag afterwards. The EXIF parser collects offsets in a first
 * pass over the directory and reads the fractions behind them later. The writer lays out the same
 * structure with fixed offsets, and its tags and types pass the parser's strict checks.
 */
#include "common/libpack/jpegmarkers.h"

#include "controller/values/byteorder.h"
#include "platform/environment.h"

#include <cstring>
#include <cmath>
#include <string_view>

namespace DIZ {

namespace {

constexpr std::string_view exifStart("Exif\0\0", 6); // before the TIFF header, from where offsets count
// The 14 bytes take in the zero that ends the literal, as it is part of the signature.
constexpr std::string_view photoshopStart("Photoshop 3.0", 14);
constexpr uint16_t xResolutionTag = 282, yResolutionTag = 283, resolutionUnitTag = 296;
constexpr uint16_t shortType = 3, rationalType = 5;

// Reads within the marker; a read beyond it gives 0 and leaves ok false.
struct MarkerReader {
    std::span<const uint8_t> data;
    DizByteOrder order = dizBigEndian;
    bool ok = true;

    bool has(uint64_t offset, uint64_t count) {
        // Comparing with the remainder avoids the sum of offset and count, which could wrap. Once
        // ok is false, reads within the data give 0 too.
        if (offset > data.size() || count > data.size() - offset)
            ok = false;
        return ok;
    }
    uint16_t u16(uint64_t offset) { return has(offset, 2) ? dizReadUInt16(&data[offset], order) : 0; }
    uint32_t u32(uint64_t offset) { return has(offset, 4) ? dizReadUInt32(&data[offset], order) : 0; }
};

bool startsWith(std::span<const uint8_t> data, std::string_view text) {
    return data.size() >= text.size() && !std::memcmp(data.data(), text.data(), text.size());
}

} // namespace

bool parseExifResolution(std::span<const uint8_t> marker, double& x, double& y) {
    bool strict = platform::environment("VEXA_JPEG_RELAXED_EXIF_VALIDATION").value_or("").empty();
    // 14 bytes are the 6 of the prefix and the 8 of the TIFF header, so the byte order mark can be
    // indexed directly below.
    if (marker.size() < 14 || (strict && !startsWith(marker, exifStart.substr(0, 5))))
        return false;
    MarkerReader tiff{marker.subspan(exifStart.size())};
    bool little = tiff.data[0] == 'I';
    tiff.order = little ? dizLittleEndian : dizBigEndian;
    if (strict && (tiff.data[1] != tiff.data[0] || (!little && tiff.data[0] != 'M') || tiff.u16(2) != 42))
        return false;

    uint64_t directory = tiff.u32(4), xOffset = 0, yOffset = 0;
    uint16_t unit = 2;
    uint32_t count = tiff.u16(directory);
    for (uint32_t i = 0; i < count && tiff.ok; ++i) {
        // Entries of 12 bytes follow the 2-byte count: with the directory at 8, the second entry
        // is at 22. In 64 bits, no offset from the file can make this wrap.
        uint64_t entry = directory + 2 + 12 * uint64_t(i);
        uint16_t tag = tiff.u16(entry), type = tiff.u16(entry + 2);
        if (tag == xResolutionTag || tag == yResolutionTag) {
            if (strict && type != rationalType)
                return false;
            (tag == xResolutionTag ? xOffset : yOffset) = tiff.u32(entry + 8);
        } else if (tag == resolutionUnitTag) {
            if (strict && type != shortType)
                return false;
            unit = tiff.u16(entry + 8);
        }
    }
    if ((!xOffset && !yOffset) || (unit != 2 && unit != 3))
        return false;
    // A missing direction counts as 72 and a value below 1 as 96, both without conversion. In unit
    // 3, centimetres, 11811/100 gives 118.11 * 2.54, about 300 per inch.
    auto resolution = [&](uint64_t offset) -> double {
        if (!offset)
            return 72;
        double numerator = tiff.u32(offset), denominator = tiff.u32(offset + 4);
        // A zero denominator rejects the whole marker, not just this direction.
        if (denominator == 0)
            tiff.ok = false;
        double value = numerator / std::max(denominator, 1.0);
        if (value < 1)
            return 96;
        return unit == 3 ? value * 2.54 : value;
    };
    double newX = resolution(xOffset), newY = resolution(yOffset);
    if (!tiff.ok)
        return false;
    x = newX;
    y = newY;
    return true;
}

bool parsePhotoshopResolution(std::span<const uint8_t> marker, double& x, double& y) {
    if (!startsWith(marker, photoshopStart))
        return false;
    // Blocks: "8BIM", a number, a name and the data with its length.
    constexpr uint16_t resolutionInfo = 0x03ED;
    MarkerReader reader{marker};
    uint64_t block = photoshopStart.size();
    while (reader.has(block, 9) && startsWith(marker.subspan(block), "8BIM")) {
        // The name's length byte and the name together are padded to an even size: length 0 takes
        // 2 bytes, length 3 takes 4 and length 4 takes 6.
        uint64_t sizeAt = block + 6 + ((marker[block + 6] + 2u) & ~1u);
        uint64_t dataAt = sizeAt + 4, size = reader.u32(sizeAt);
        if (!reader.has(dataAt, size))
            return false;
        if (reader.u16(block + 4) == resolutionInfo) {
            if (size != 16)
                return false;
            auto resolution = [&](uint64_t at) {
                // Fixed point with 16 fraction bits: 0x00480000 is 72.
                double value = reader.u32(at) / 65536.0;
                return value < 0.5 ? 96 : value;
            };
            x = resolution(dataAt);
            y = resolution(dataAt + 8);
            return true;
        }
        // Data of odd size is followed by a padding byte, so 5 bytes take up 6.
        block = dataAt + size + size % 2;
    }
    return false;
}

CEDLBuffer writeExifResolution(double x, double y) {
    constexpr uint32_t size = 74, start = 6;
    CEDLBuffer exif(size, true);
    auto u16 = [&](uint32_t at, uint32_t value) { dizWriteUInt16(exif.at(start + at), uint16_t(value), dizBigEndian); };
    auto u32 = [&](uint32_t at, uint32_t value) { dizWriteUInt32(exif.at(start + at), value, dizBigEndian); };
    auto entry = [&](uint32_t at, uint32_t tag, uint32_t type) {
        u16(at, tag);
        u16(at + 2, type);
        u32(at + 4, 1);
    };
    auto fraction = [&](uint32_t at, double value) {
        uint32_t denominator = 1;
        // Shifts decimals into the whole part: 72.5 becomes 725/10. An endless fraction stops at
        // the limits of 32 bits or of the denominator, and the cast drops the rest.
        while (value != std::floor(value) && value * 10 <= UINT32_MAX && denominator < 1'000'000'000) {
            value *= 10;
            denominator *= 10;
        }
        u32(at, uint32_t(value));
        u32(at + 4, denominator);
    };
    std::memcpy(exif.data(), "Exif\0\0MM", 8);
    u16(2, 42);
    u32(4, 8);
    u16(8, 3);
    entry(10, xResolutionTag, rationalType);
    u32(18, 52);
    entry(22, yResolutionTag, rationalType);
    u32(30, 60);
    entry(34, resolutionUnitTag, shortType);
    // A short sits in the first two bytes of the four-byte value field, where the parser looks for
    // it too.
    u16(42, 2);
    fraction(52, x);
    fraction(60, y);
    return exif;
}

} // namespace DIZ

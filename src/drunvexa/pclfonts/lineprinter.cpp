/*
 * Turns an embedded binary of bitmap records into a map from character to bitmap, which is read
 * once and then shared by all calls, and gives each bitmap to the font builder as a glyph, with
 * the cell width and dots scaled by the caller's dot size.
 */
#include "drunvexa/pclfonts/lineprinter.h"

#include "controller/values/byteorder.h"
#include "platform/embed.h"

EMBED_FILE(linePrinter, "lineprinter.bin")

using namespace DIZ;

namespace DrunVexa {

namespace {

// The file's format is described in tools/pcl/makelineprinter.py.
std::map<uint16_t, CCharacterBitmap> readLinePrinterBitmaps() {
    constexpr size_t headerSize = 6;
    std::map<uint16_t, CCharacterBitmap> bitmaps;
    for (std::span<const uint8_t> rest = embedded_linePrinter(); !rest.empty();) {
        // The row length follows from the header fields, so they must be in the bitmap before
        // getByteCount is called.
        CCharacterBitmap bitmap{int8_t(rest[2]), int8_t(rest[3]), rest[4], rest[5], {}};
        bitmap.rows = rest.subspan(headerSize, bitmap.getByteCount());
        bitmaps[dizReadUInt16(rest.data(), dizBigEndian)] = bitmap;
        // The next record starts right after the rows, without padding.
        rest = rest.subspan(headerSize + bitmap.rows.size());
    }
    return bitmaps;
}

const std::map<uint16_t, CCharacterBitmap>& getLinePrinterBitmaps() {
    static const std::map<uint16_t, CCharacterBitmap> bitmaps = readLinePrinterBitmaps();
    return bitmaps;
}

} // namespace

void addLinePrinterGlyphs(IEDLClassFactory* factory, CType3Builder& builder, double dotSize) {
    for (const auto& [character, bitmap] : getLinePrinterBitmaps())
        builder.setGlyph(createBitmapGlyph(factory, {character, character}, linePrinterCellWidth * dotSize, bitmap, 0,
                                           {dotSize, dotSize}));
}

} // namespace DrunVexa

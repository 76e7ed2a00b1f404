// What the headers of all downloaded fonts have in common.
#include "drunvexa/pcl5in/fonts/faces.h"

#include "drunvexa/pclfonts/softtruetype.h"

namespace DrunVexa::pcl5 {

// The style and the typeface are each split over two bytes that aren't neighbours, with the high
// byte first in these expressions: 16 at 26 and 3 at 25 make the typeface 16 * 256 + 3 = 4099. A
// spacing byte of 0 means a fixed pitch.
SoftFontHeader::SoftFontHeader(const CDownload& header)
    : bytes(header), format(eFormat(header.u8(2))), fontType(header.u8(3)), pitch(header.u16(16)) {
    constexpr size_t commonSize = 64;
    if (header.size() < commonSize)
        refuseDownload();
    info.symbolSetType = eSymbolSetType(fontType);
    info.style = header.u8(4) << 8 | header.u8(23);
    info.fixedPitch = header.u8(13) == 0;
    info.symbolSet = header.u16(14);
    info.strokeWeight = header.s8(24);
    info.typeface = header.u8(26) << 8 | header.u8(25);
}

// The technology is a single byte, and the one after it must be 0. Only headers of the universal
// and TrueType formats are asked for it here.
uint8_t SoftFontHeader::getScalingTechnology() const {
    if (bytes.u8(71) != 0)
        refuseDownload();
    return bytes.u8(70);
}

void SoftFontHeader::forEachSegment(const std::function<void(uint16_t, const CDownload&)>& visit) const {
    const bool hasLongSizes = format == universal;
    // The word at 0 is the header's size, and the segments follow from there until the closing id.
    // For a segment at 72 with 10 bytes, the data starts at 76 and the next segment at 86. With
    // long sizes these are 78 and 88.
    for (size_t offset = bytes.u16(0); bytes.u16(offset) != lastFontSegmentId;) {
        const size_t start = offset + (hasLongSizes ? 6 : 4);
        const size_t size = hasLongSizes ? bytes.u32(offset + 2) : bytes.u16(offset + 2);
        visit(bytes.u16(offset), bytes.bytes(start, size));
        offset = start + size;
    }
}

// The header is read here only to choose the face, and the faces read it again for themselves. A
// universal font that isn't a bitmap goes on to the TrueType face, which refuses any other
// technology.
FacePtr createSoftFace(const shared_ptr<IDrunVexa>& root, const CDownload& header) {
    const SoftFontHeader common(header);
    switch (common.format) {
    case SoftFontHeader::bitmap:
    case SoftFontHeader::bitmapWithResolution:
        return createBitmapFace(root, header);
    case SoftFontHeader::intellifontBound:
    case SoftFontHeader::intellifontUnbound:
        return createIntellifontFace(root, header);
    case SoftFontHeader::universal:
        if (common.getScalingTechnology() == SoftFontHeader::bitmapScaling)
            return createBitmapFace(root, header);
        [[fallthrough]];
    case SoftFontHeader::trueType:
        return createTrueTypeFace(root, header);
    default:
        refuseDownload();
    }
}

char32_t getTextOfCode(int32_t symbolSet, uint16_t code) {
    const shared_ptr<IBuiltInSymbolSet> set = IBuiltInSymbolSet::find(symbolSet);
    // Without a built-in set, the code itself is taken as the text.
    return toTextCharacter(set ? set->mapToUnicode(code) : code);
}

} // namespace DrunVexa::pcl5

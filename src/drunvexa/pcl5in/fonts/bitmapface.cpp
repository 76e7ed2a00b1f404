// Downloaded bitmap fonts.
#include "drunvexa/pcl5in/fonts/faces.h"

#include "drunvexa/pcl5in/fonts/type3face.h"
#include "drunvexa/pclfonts/softtruetype.h"

namespace DrunVexa::pcl5 {

namespace {

// A few hundred compressed bytes can describe megabytes. A character may fill an A4 sheet at 1200 dots an inch, and a
// font a printer's memory.
constexpr size_t maxCharacterBytes = 18 << 20;
constexpr size_t maxFontBytes = 256 << 20;

// The defaults hold for formats without a resolution, and for fields that are 0 in the format that
// has one.
struct Resolution {
    int32_t x = 300;
    int32_t y = 300;
};

Resolution readResolution(const SoftFontHeader& header) {
    Resolution resolution;
    if (header.format == SoftFontHeader::bitmapWithResolution) {
        resolution.x = header.bytes.u16(64) ? header.bytes.u16(64) : resolution.x;
        resolution.y = header.bytes.u16(66) ? header.bytes.u16(66) : resolution.y;
    } else if (header.format == SoftFontHeader::universal) {
        // A universal header serves scalable fonts as well. Values here would contradict the
        // bitmap scaling, so the download is refused.
        if (header.bytes.u16(64) != 0 || header.bytes.u32(66) != 0) // the fields of scalable fonts
            refuseDownload();
        // Without such a segment the default stays. If there are several, the last one counts.
        header.forEachSegment([&](uint16_t id, const CDownload& data) {
            if (id == fontSegmentId("BR"))
                resolution = {data.u16(0), data.u16(2)};
        });
        // The constructor divides by the resolution, so 0 can't be let through. Unequal values are
        // accepted only in the format bitmapWithResolution.
        if (resolution.x != resolution.y || resolution.x == 0)
            refuseDownload();
    }
    return resolution;
}

// Each row has a count of repetitions, then the lengths of its runs, white first.
Bytes expandRuns(const CDownload& data, const CCharacterBitmap& bitmap) {
    // For a width of 10 the bytes 1, 3, 4, 3 give two equal rows: three white dots, four of ink
    // and three white, which makes the first byte 0x1E. Data that ends early is refused by u8.
    Bytes rows;
    size_t offset = 0;
    while (rows.size() < bitmap.getByteCount()) {
        const uint32_t count = data.u8(offset++) + 1u;
        Bytes row(bitmap.getRowBytes());
        bool isInk = false;
        // A run of length 0 changes the colour without moving on. A row that starts with ink
        // begins with one, and runs longer than 255 are joined by one.
        for (uint32_t x = 0; x < bitmap.width; isInk = !isInk) {
            const uint32_t end = x + data.u8(offset++);
            if (end > bitmap.width)
                refuseDownload();
            for (; isInk && x < end; ++x)
                row[x / 8] |= uint8_t(0x80 >> x % 8);
            x = end;
        }
        for (uint32_t i = 0; i < count; ++i)
            rows.insert(rows.end(), row.begin(), row.end());
    }
    return rows;
}

// Keeps all measures in ems, so dots are converted with m_dotSize. At 300 dots an inch a height of
// 200 quarter dots is 50 dots or 12 points; a dot is then 0.02 ems, and a pitch of 120 quarter
// dots gives columns of 0.6 ems.
class CPcl5BitmapFont : public CPcl5Type3Face {
public:
    CPcl5BitmapFont(const shared_ptr<IDrunVexa>& root, const SoftFontHeader& header)
        : CPcl5Type3Face(root, header.info), m_orientation(header.bytes.u8(12)) {
        // Height and pitch are quarter dots, with a further byte for 1/1024 dots.
        const double heightInDots = (header.bytes.u16(18) * 256 + header.bytes.u8(41)) / 1024.0;
        const double pitchInDots = (header.pitch * 256 + header.bytes.u8(40)) / 1024.0;
        const Resolution resolution = readResolution(header);
        m_info.resolution = resolution.y;
        // The minimum keeps a header with height 0 from causing a division by zero in the next
        // line.
        m_info.bitmapHeight = std::max(heightInDots * 72 / resolution.y, 0.25);
        m_dotSize = {72 / m_info.bitmapHeight / resolution.x, 72 / m_info.bitmapHeight / resolution.y};
        setColumnWidth(pitchInDots * m_dotSize.x);
        m_info.underlineDistance = std::abs(header.bytes.s8(30)) * m_dotSize.y;
    }

    FacePtr clone() const override { return std::make_shared<CPcl5BitmapFont>(*this); }

    void downloadCharacter(uint16_t code, ByteSpan bytes) override {
        constexpr uint8_t bitmapFormat = 4, descriptorSize = 14, plainClass = 1, compressedClass = 2;
        const CDownload character(bytes);
        const uint8_t dataClass = character.u8(3);
        if (character.u8(0) != bitmapFormat || character.u8(1) != 0 || character.u8(2) != descriptorSize ||
            (dataClass != plainClass && dataClass != compressedClass))
            refuseDownload();
        CCharacterBitmap bitmap{character.s16(6), character.s16(8), character.u16(10), character.u16(12),
                                character.from(16)};
        if (dataClass == plainClass && bitmap.rows.size() < bitmap.getByteCount())
            bitmap.height = uint16_t(bitmap.rows.size() / bitmap.getRowBytes()); // the missing rows are clear
        // A new character replaces the one with the same code, whose bytes therefore don't count.
        // With 1000 bytes in total and 200 under this code, 300 new ones make 1100.
        const size_t bytesOfOthers = m_totalBytes - m_characterBytes[code];
        // This comes before the expansion, which allocates memory by the width and height that the
        // character claims.
        if (bitmap.getByteCount() > maxCharacterBytes || bytesOfOthers + bitmap.getByteCount() > maxFontBytes)
            refuseDownload();
        // bitmap.rows only refers to these bytes, so they have to live until the glyph is created.
        Bytes expanded;
        if (dataClass == compressedClass) {
            expanded = expandRuns(bitmap.rows, bitmap);
            bitmap.rows = expanded;
        }
        const double advance = character.s16(14) / 4.0 * m_dotSize.x;
        m_glyphs.setGlyph(createBitmapGlyph(m_root.get(), {code, getTextOfCode(m_info.symbolSet, code)}, advance,
                                            bitmap, m_orientation, m_dotSize));
        // The sums change only once the glyph exists. If an earlier step throws, they still fit
        // the characters that the face has.
        m_characterBytes[code] = bitmap.getByteCount();
        m_totalBytes = bytesOfOthers + bitmap.getByteCount();
    }
    void deleteCharacter(uint16_t code) override {
        m_glyphs.removeGlyph(code);
        // For a code without a character this subtracts 0.
        m_totalBytes -= std::exchange(m_characterBytes[code], 0);
    }
    size_t getBitmapBytes() const override { return m_totalBytes; }

private:
    uint8_t m_orientation;
    Point m_dotSize; // ems
    // Bytes of each character's expanded bitmap by code, 0 after a deletion. m_totalBytes is their
    // sum.
    std::map<uint16_t, size_t> m_characterBytes;
    size_t m_totalBytes = 0;
};

} // namespace

FacePtr createBitmapFace(const shared_ptr<IDrunVexa>& root, const CDownload& header) {
    return std::make_shared<CPcl5BitmapFont>(root, SoftFontHeader(header));
}

} // namespace DrunVexa::pcl5

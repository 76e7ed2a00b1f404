/*
 * Turns the bytes of a downloaded font into glyphs for the page being drawn. CPxlSoftFont::create
 * reads the fixed header fields, picks the bitmap or the TrueType class, and hands it a reader
 * that stands at the first segment. Characters are checked when they are added but kept as bytes;
 * moveTo makes glyphs of those up to a sequence number. So moveTo has to run before mapCharacter,
 * which sees just the glyphs made so far.
 */
#include "drunvexa/pclxlin/pxlsoftfont.h"

#include "drunvexa/pclfonts/softfontlosses.h"
#include "drunvexa/pclfonts/softtruetype.h"
#include "drunvexa/pclfonts/type3builder.h"

#include "controller/values/byteorder.h"
#include "controller/edlerror.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Reads the fields of a header or character, which are big-endian whatever the stream is.
class CFontFields {
public:
    explicit CFontFields(std::span<const uint8_t> data) : m_rest(data) {}

    // Cuts count bytes off the front and returns a view, which lives no longer than the data under
    // the reader. The size is compared first, because subspan past the end is undefined.
    std::span<const uint8_t> readBytes(size_t count) {
        if (count > m_rest.size())
            throwError(errFontProcessing);
        return std::exchange(m_rest, m_rest.subspan(count)).first(count);
    }
    uint8_t readByte() { return readBytes(1)[0]; }
    uint16_t readWord() { return dizReadUInt16(readBytes(2).data(), dizBigEndian); }
    uint32_t readLong() { return dizReadUInt32(readBytes(4).data(), dizBigEndian); }
    void expectByte(uint8_t value) {
        if (readByte() != value)
            throwError(errFontProcessing);
    }

    // Calls visit(id, data) for the segments of a header.
    template<class F> void readSegments(F&& visit) {
        // A segment is a two-byte id, a four-byte length and the data, so 4 bytes of data take 10
        // in all. The closing id ends the loop before a length is read; a header without it runs
        // out and throws.
        for (uint16_t id = readWord(); id != lastFontSegmentId; id = readWord())
            visit(id, readBytes(readLong()));
    }

private:
    std::span<const uint8_t> m_rest;
};

struct CFontHeader {
    uint8_t orientation;
    uint16_t symbolSet;
    CFontFields segments;
};

class CPxlBitmapFont : public CPxlSoftFont {
public:
    CPxlBitmapFont(const shared_ptr<IDrunVexa>& root, CFontHeader header, int64_t sequence)
        : CPxlSoftFont(header.symbolSet, sequence), m_root(root), m_orientation(header.orientation),
          m_glyphs(std::in_place, root) {
        header.segments.readSegments([this](uint16_t id, std::span<const uint8_t> data) {
            if (id != fontSegmentId("BR"))
                return;
            // Both words must be equal, because one resolution is kept for the font. Without this
            // segment it stays 300.
            CFontFields fields(data);
            m_resolution = fields.readWord();
            if (fields.readWord() != m_resolution)
                throwError(errFontProcessing);
        });
    }

    std::optional<double> getResolution() const override { return m_resolution; }
    // A code without a glyph gets glyph 0 but keeps its own character for the text.
    std::optional<CPxlGlyph> mapCharacter(uint16_t code, bool) override {
        reportDamage(code);
        return CPxlGlyph{m_glyphs->findGlyph(code) ? code : uint16_t{0}, getCharacter(code)};
    }
    shared_ptr<IDOMFont> getDOMFont() override { return m_glyphs->getDOMFont(); }
    void complete() override { m_glyphs->complete(); }

private:
    static CCharacterBitmap readBitmap(std::span<const uint8_t> data) {
        CFontFields fields(data);
        fields.expectByte(0); // the format
        fields.expectByte(0); // the class
        CCharacterBitmap bitmap;
        bitmap.left = int16_t(fields.readWord());
        bitmap.top = int16_t(fields.readWord());
        bitmap.width = fields.readWord();
        bitmap.height = fields.readWord();
        bitmap.rows = fields.readBytes(bitmap.getByteCount());
        return bitmap;
    }

    void checkCharacter(std::span<const uint8_t> data) const override { readBitmap(data); }
    void makeGlyph(int64_t code, std::span<const uint8_t> data) override {
        const CCharacterBitmap bitmap = readBitmap(data);
        // An odd orientation turns the glyph by a quarter, so its height lies along the line: a
        // bitmap 20 wide and 30 high advances by 30.
        const double advance = m_orientation % 2 ? bitmap.height : bitmap.width;
        m_glyphs->setGlyph(createBitmapGlyph(m_root.get(), {uint16_t(code), getCharacter(uint16_t(code))}, advance,
                                             bitmap, m_orientation));
    }
    void dropGlyphs() override { m_glyphs.emplace(m_root); }

    const shared_ptr<IDrunVexa> m_root;
    const uint8_t m_orientation;
    uint16_t m_resolution = 300;
    std::optional<CType3Builder> m_glyphs; // always there
};

// m_header holds the font without characters, and m_font is a copy of it that takes them. Dropping
// the copy is enough to go back to the start.
class CPxlTrueTypeFont : public CPxlSoftFont {
public:
    CPxlTrueTypeFont(const shared_ptr<IDrunVexa>& root, const CEDLString& name, CFontHeader header, int64_t sequence)
        : CPxlSoftFont(header.symbolSet, sequence), m_header(root, CSoftTrueTypeFont::eLanguage::pclxl, name) {
        header.segments.readSegments(
            [this](uint16_t id, std::span<const uint8_t> data) { m_header.readSegment(id, data); });
        if (!m_header.hasTables())
            throwError(errFontProcessing);
    }

    // Tries the code's own glyph, in its vertical form if asked, then the galley glyph for the
    // code, then glyph 0. Where it returns nothing, the text writer still moves the cursor.
    std::optional<CPxlGlyph> mapCharacter(uint16_t code, bool verticalSubstitution) override {
        reportDamage(code);
        const CSoftTrueTypeFont& font = getFont();
        std::optional<uint16_t> glyph = font.findGlyph(code);
        if (glyph && verticalSubstitution)
            glyph = font.findVerticalGlyph(*glyph).value_or(*glyph);
        if (!glyph || !font.isDefined(*glyph))
            glyph = font.findGalleyGlyph(code);
        if (!glyph) {
            // Glyph 0 stands in where it is blank, or where the font says what stands in for what.
            const bool drawsGlyphZero = font.hasGalleyTable() || font.getBounds(0).isEmpty();
            return drawsGlyphZero ? std::optional(CPxlGlyph{}) : std::nullopt;
        }
        // The offset is in hundredths of an em, and its presence marks the glyph as one to turn in
        // vertical writing. With 1000 units per em and a descender of -200 it is (500 - 200) * 100
        // / 1000 = 30.
        CPxlGlyph mapped{*glyph, getCharacter(code)};
        // Only glyphs that are a full em wide are turned.
        if (const double em = font.getUnitsPerEm(); font.getAdvance(*glyph) == em)
            mapped.verticalOffset = Point{0, (em / 2 + font.getTypoDescender()) * 100 / em};
        return mapped;
    }
    shared_ptr<IDOMFont> getDOMFont() override { return getFont().getDOMFont(); }
    void complete() override {
        if (m_font)
            m_font->complete();
    }

private:
    struct CTrueTypeCharacter {
        uint16_t glyph;
        std::optional<Font::TTMetric> metric;
        std::span<const uint8_t> outline;
    };

    CTrueTypeCharacter readCharacter(std::span<const uint8_t> data) const {
        enum : uint8_t { withoutMetrics, withHorizontalMetrics, withVerticalMetrics };
        // The size field and the glyph number take 4 bytes, two metric words 4 more, and a third
        // word 2 more. A character of class 1 with size 108 therefore has 100 bytes of outline.
        constexpr size_t sizesBeforeOutline[] = {4, 8, 10}; // by class; the size field counts itself
        CFontFields fields(data);
        fields.expectByte(1); // the format
        const uint8_t characterClass = fields.readByte();
        const size_t size = fields.readWord();
        // The class is tested first because it indexes the table, and the size next so that the
        // subtraction below can't wrap around.
        if (characterClass > withVerticalMetrics || size < sizesBeforeOutline[characterClass])
            throwError(errFontProcessing);
        CTrueTypeCharacter character{};
        if (characterClass != withoutMetrics) {
            const auto sideBearing = int16_t(fields.readWord());
            character.metric = {fields.readWord(), sideBearing};
        }
        if (characterClass == withVerticalMetrics)
            fields.readWord();
        character.glyph = fields.readWord();
        character.outline = fields.readBytes(size - sizesBeforeOutline[characterClass]);
        if (character.glyph >= m_header.getGlyphCount())
            throwError(errFontProcessing);
        return character;
    }

    CSoftTrueTypeFont& getFont() { return m_font ? *m_font : m_font.emplace(m_header); }

    void checkCharacter(std::span<const uint8_t> data) const override { readCharacter(data); }
    void makeGlyph(int64_t code, std::span<const uint8_t> data) override {
        const CTrueTypeCharacter character = readCharacter(data);
        const bool hasCode = code >= 0 && code < undefinedCharacter;
        getFont().setGlyph(character.glyph, character.outline, hasCode ? std::optional(uint16_t(code)) : std::nullopt,
                           character.metric);
    }
    void dropGlyphs() override { m_font.reset(); }

    CSoftTrueTypeFont m_header; // without any character
    std::optional<CSoftTrueTypeFont> m_font;
};

} // namespace

std::unique_ptr<CPxlSoftFont> CPxlSoftFont::create(const shared_ptr<IDrunVexa>& root, const CEDLString& name,
                                                   std::span<const uint8_t> header, int64_t sequence) {
    constexpr uint8_t trueType = 1, bitmap = 254;
    CFontFields fields(header);
    const uint8_t format = fields.readByte(), orientation = fields.readByte();
    const uint16_t symbolSet = fields.readWord();
    const uint8_t technology = fields.readByte();
    if (technology != trueType && technology != bitmap)
        return nullptr;
    if (format != 0)
        throwError(errFontProcessing);
    fields.expectByte(0); // the variety
    fields.readWord();    // the number of characters
    if (technology == bitmap)
        return std::make_unique<CPxlBitmapFont>(root, CFontHeader{orientation, symbolSet, fields}, sequence);
    return std::make_unique<CPxlTrueTypeFont>(root, name, CFontHeader{orientation, symbolSet, fields}, sequence);
}

CPxlSoftFont::CPxlSoftFont(int32_t symbolSet, int64_t sequence)
    : m_symbolSet(symbolSet), m_encoding(IBuiltInSymbolSet::find(symbolSet)), m_firstSequence(sequence) {}

char32_t CPxlSoftFont::getCharacter(uint16_t code) const {
    return toTextCharacter(m_encoding ? m_encoding->mapToUnicode(code) : code);
}

// Sequence numbers must not fall from call to call, because moveTo stops at the first one that
// lies ahead. A character that fails the check leaves the list as it was. Empty data fails too,
// which leaves emptiness free to mark damage.
void CPxlSoftFont::addCharacter(int64_t sequence, int64_t code, std::vector<uint8_t> data) {
    checkCharacter(data);
    m_characters.push_back({sequence, code, std::move(data)});
}

void CPxlSoftFont::addDamagedCharacter(int64_t sequence, int64_t code) { m_characters.push_back({sequence, code, {}}); }

void CPxlSoftFont::reportDamage(uint16_t code) const {
    if (const auto damaged = m_damagedCodes.find(code); damaged != m_damagedCodes.end())
        reportLossOf(lostSoftCharacter, &*damaged);
}

// Going forward just adds glyphs; going back rebuilds from the start, since a glyph may have
// replaced an earlier one. With characters at 3, 5 and 9, moveTo(6) makes two; moveTo(4) after
// that rewinds and makes one.
void CPxlSoftFont::moveTo(int64_t sequence) {
    if (m_madeCount && m_characters[m_madeCount - 1].sequence > sequence)
        rewind();
    for (; m_madeCount < m_characters.size() && m_characters[m_madeCount].sequence <= sequence; ++m_madeCount) {
        const auto& [number, code, data] = m_characters[m_madeCount];
        // The latest arrival decides: damage marks the code but drops no earlier glyph, and a good
        // character clears the mark.
        if (data.empty()) {
            m_damagedCodes.insert(code);
        } else {
            m_damagedCodes.erase(code);
            makeGlyph(code, data);
        }
    }
}

void CPxlSoftFont::rewind() {
    // The count, the marks and the glyphs have to go together, or moveTo would skip characters
    // whose glyphs are gone. The bytes stay.
    m_madeCount = 0;
    m_damagedCodes.clear();
    dropGlyphs();
}

} // namespace DrunVexa

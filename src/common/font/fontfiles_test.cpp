/*
 * Tests reading, editing and writing of fonts, against an installed font and a tiny CID-keyed one
 * built by hand. The fixture opens the installed font anew for each test, and the tests pull raw
 * tables out of it, change or rewrite them and read the result back. To show that a rewritten CFF
 * table still draws the same, it is packed with the other tables into a whole font file, which is
 * opened again and compared glyph by glyph. Some tests patch or compare exact bytes, so a change
 * to the writer's layout can break them even where the fonts stay right.
 */
#include "common/font/cfffont.h"
#include "common/font/otfpackager.h"
#include "common/font/testcff.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "common/libfont/tttables.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/streamclasses.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/resources/domfontopentype.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domsfnt.h"
#include "dom/domtest.h"

#include <random>

namespace DIZ {

using Font::tagOf;

namespace {

class FontFiles : public DOMTest {
protected:
    shared_ptr<IDOMFontOpenType> open(const char* file) {
        return IDOMFontOpenType::create(factory, IInputStream::createFromFile(factory, CEDLString(file)));
    }
    // An absent table comes back as an empty string.
    static CEDLString tableOf(const shared_ptr<IDOMFontOpenType>& font, uint32_t tag) {
        auto blob = readTableBlob(font->getFontOpenTypeTableAccessor(0), tag);
        return blob ? CEDLString(reinterpret_cast<const char*>(blob->getStorage()), size_t(blob->getPackedSize()))
                    : CEDLString();
    }
    static std::unique_ptr<Font::TTTable> blob(uint32_t tag, const CEDLString& bytes) {
        auto table = std::make_unique<Font::TTBlobTable>(tag, uint32_t(bytes.size()));
        std::memcpy(table->getStorage(), bytes.data(), bytes.size());
        return table;
    }
    template<class T> static bool unpack(T& table, const CEDLString& bytes) {
        return table.unpack(dizBigEndian, reinterpret_cast<const uint8_t*>(bytes.data()), uint32_t(bytes.size()));
    }
    // The font with another 'CFF ' table.
    shared_ptr<IDOMFontOpenType> withCFF(const shared_ptr<IDOMFontOpenType>& font, const CEDLString& cff) {
        COTFPackager packager;
        for (uint32_t tag :
             {tagOf("hmtx"), tagOf("OS/2"), tagOf("cmap"), tagOf("hhea"), tagOf("maxp"), tagOf("name"), tagOf("post")})
            packager.addTable(blob(tag, tableOf(font, tag)));
        packager.addTable(blob(tagOf("CFF "), cff));
        // The head goes in as a parsed table, unlike the blobs around it. The sum checked below
        // only comes out if its checksum field fits the new file.
        auto head = std::make_unique<Font::TTHeadTable>();
        EXPECT_TRUE(unpack(*head, tableOf(font, tagOf("head"))));
        packager.addTable(std::move(head));
        // A cmap went in above, so a second one must be refused.
        EXPECT_EQ(errorOf([&] { packager.addTable(blob(tagOf("cmap"), "x")); }), 2);
        CIORAMemoryStreamClassParams params;
        auto stream = makeStream<IRAInputOutputStream>(factory, params);
        packager.write(stream);

        CEDLString file;
        EXPECT_TRUE(IInputStream::readAllToString(stream, file));
        // Taken as big-endian 32-bit numbers, a whole font file adds up to this constant modulo
        // 2^32, because the checksum adjustment in the head makes up the difference.
        uint32_t sum = 0;
        for (size_t i = 0; i + 4 <= file.size(); i += 4)
            sum += dizReadUInt32(&file[i], dizBigEndian);
        EXPECT_EQ(sum, 0xb1b0afba);
        return IDOMFontOpenType::create(
            factory, IInputStream::createFromMemory(factory, file.data(), int64_t(file.size()), true, false));
    }
    // The counts are compared first, so that each index is good for both fonts. A failed ASSERT
    // leaves this helper, but the calling test goes on.
    void expectSameGlyphs(const shared_ptr<IDOMFontOpenType>& a, const shared_ptr<IDOMFontOpenType>& b) {
        auto library = IFontLibrary::create(factory);
        ASSERT_EQ(library->getNumGlyphs(a, 0), library->getNumGlyphs(b, 0));
        for (uint32_t i = 0; i < library->getNumGlyphs(a, 0); ++i)
            ASSERT_EQ(library->getGlyphOutline(a, 0, uint16_t(i))->hashOrThrow(),
                      library->getGlyphOutline(b, 0, uint16_t(i))->hashOrThrow())
                << "glyph " << i;
    }
    shared_ptr<IDOMFontOpenType> sans = open("/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf");
};

} // namespace

TEST_F(FontFiles, tablesComeBackAsTheyWere) {
    // Unpacks a table of the font, packs it again and expects the very same bytes, so no field may
    // be lost, reordered or rounded on the way.
    auto check = [&](auto& table, uint32_t tag) {
        CEDLString bytes = tableOf(sans, tag);
        ASSERT_TRUE(unpack(table, bytes));
        const uint8_t* packed = table.pack(dizBigEndian);
        EXPECT_EQ(CEDLString(reinterpret_cast<const char*>(packed), size_t(table.getPackedSize())), bytes) << tag;
        uint32_t own;
        EXPECT_TRUE(table.getTag(own) && own == tag);
    };
    Font::TTHheaTable hhea;
    check(hhea, tagOf("hhea"));
    // The shape of hmtx isn't stored in hmtx itself, so hhea must be unpacked first. Glyphs past
    // numberOfMetrics have only a side bearing there.
    Font::TTHmtxTable hmtx(hhea.numberOfMetrics, sans->getGlyphCount(0) - hhea.numberOfMetrics);
    check(hmtx, tagOf("hmtx"));
    Font::TTOS2Table os2;
    check(os2, tagOf("OS/2"));

    Font::TTNameTable names;
    // The records are given out of order, and packing must sort them by platform. The header takes
    // 6 bytes and each record 12, so byte 7 is the low byte of the first platform, and the strings
    // start at 6 + 2 * 12 = 30.
    names.records = {{3, 1, 0x409, 4, "b"}, {1, 0, 0, 1, "a"}};
    const uint8_t* packed = names.pack(dizBigEndian);
    EXPECT_EQ(packed[6 + 1], 1);
    EXPECT_EQ(packed[30], 'a');

    // Standard names are written out, and every glyph keeps its place.
    Font::TTPostTable post, read;
    post.version = 0x20000;
    // The size below is 34 bytes up to and including the glyph count, 4 indices of 2 bytes, then a
    // length byte with each name: 1 + 1 for "A", 1 + 5 for "space" and 1 + 255 for the long name,
    // which is cut because its length must fit that byte. The name .notdef takes no string.
    post.glyphNames = {".notdef", "A", "space", CEDLString(300, 'x')};
    post.pack(dizBigEndian);
    EXPECT_EQ(post.getPackedSize(), 34 + 8 + 2 + 6 + 256);
    ASSERT_TRUE(read.unpack(dizBigEndian, post.getStorage(), uint32_t(post.getPackedSize())));
    EXPECT_EQ(read.glyphNames[2], "space");
    EXPECT_EQ(read.glyphNames[3].size(), 255u);

    Font::TTLocaTable loca(2, false);
    // The short format stores half of each offset, so 10 becomes 5 and 24 becomes 12. This is why
    // offsets must be even there.
    loca.offsets = {0, 10, 24};
    EXPECT_EQ(std::memcmp(loca.pack(dizBigEndian), "\0\0\0\5\0\x0c", 6), 0);
}

TEST_F(FontFiles, rangesOfCharacters) {
    uint32_t unicode[4], pages[2];
    // The first three characters set bits 0, 1 and 2, which makes 7. The bits 38, for U+27C1, and
    // 59, for U+4E00, fall into the second word, which starts at bit 32.
    Font::getUnicodeRanges({{0x41, 1}, {0xe9, 2}, {0x100, 3}, {0x27c1, 4}, {0x4e00, 5}}, unicode);
    EXPECT_EQ(unicode[0], 7u);
    EXPECT_EQ(unicode[1], 1u << (59 - 32) | 1u << (38 - 32));
    Font::getCodePageRanges({{0x41, 1}}, pages);
    EXPECT_EQ(pages[0], 1u);
    EXPECT_EQ(pages[1], 0u);
    // A Cyrillic letter sets bit 2 and also bit 49, which is bit 17 of the second word. A Thai one
    // sets bit 16. Bit 3 is for Greek and must stay clear.
    Font::getCodePageRanges({{0x411, 1}, {0xe01, 2}}, pages);
    EXPECT_TRUE(pages[0] & 1 << 2 && pages[0] & 1 << 16 && !(pages[0] & 1 << 3) && pages[1] & 1 << 17);
    Font::getCodePageRanges({{0xac00, 1}}, pages);
    EXPECT_EQ(pages[0], 1u << 19 | 1u << 21) << "a Hangul syllable is in both Korean code pages";
}

TEST_F(FontFiles, compactFontsAreWrittenAnew) {
    CCFFFont font;
    EXPECT_EQ(errorOf([&] { font.getNumGlyphs(); }), 2);
    font.initFromData(tableOf(sans, tagOf("CFF ")));
    EXPECT_EQ(font.getNumGlyphs(), sans->getGlyphCount(0));
    EXPECT_EQ(font.getFontName(), "NimbusSans-Regular");
    EXPECT_EQ(font.getGlyphName(1), "space");
    expectSameGlyphs(sans, withCFF(sans, font.write()));
    CIORAMemoryStreamClassParams inMemory;
    // Writing to a stream must give the same bytes as writing to a string.
    const auto file = makeStream<IRAInputOutputStream>(factory, inMemory);
    font.write(file);
    CEDLString bytes;
    ASSERT_TRUE(IInputStream::readAllToString(file, bytes));
    EXPECT_EQ(bytes, font.write());

    // Edited: a further glyph, a name of its own, a matrix.
    CEDLString charString = font.getCharString(5);
    font.addGlyph(charString, "mine");
    font.setFontMatrix({0.0005, 0, 0, 0.0005, 0, 0});
    font.setString(eCFFNotice, "A notice");
    CCFFFont again;
    again.initFromData(font.write());
    EXPECT_EQ(again.getGlyphName(uint16_t(again.getNumGlyphs() - 1)), "mine");
    EXPECT_DOUBLE_EQ(again.getFontMatrix().a, 0.0005);
    EXPECT_EQ(again.getString(eCFFNotice), "A notice");
    EXPECT_EQ(again.getNumLocalSubrs(0), font.getNumLocalSubrs(0));
    EXPECT_EQ(again.getPrivateNumber(eCFFnominalWidthX, 0), font.getPrivateNumber(eCFFnominalWidthX, 0));

    again.clearGlyphs();
    // The byte 0x0e is endchar, which makes the shortest complete glyph.
    again.addGlyph("\x0e", ".notdef");
    // With n subroutines before, the new one gets the number n + 2 and the count becomes n + 3.
    // Number n + 1, which is the count less 2, then lies in the gap and must be a lone return,
    // 0x0b. The added one has two returns, so the two can't be mistaken for each other.
    again.addLocalSubr(again.getNumLocalSubrs(0) + 2, "\x0b\x0b", 0);
    EXPECT_EQ(again.getLocalSubr(again.getNumLocalSubrs(0) - 2, 0), "\x0b");
    // This font was loaded before, so loading must also clear out all its old glyphs.
    font.initFromData(again.write());
    EXPECT_EQ(font.getNumGlyphs(), 1);
}

TEST_F(FontFiles, glyphsWithoutNamesGetSome) {
    CCFFFont font;
    font.initFromData(tableOf(sans, tagOf("CFF ")));
    CEDLString data = font.write();
    // The font gets another charset at its end, which names only the first glyph after .notdef, and gives the next a
    // name that the font lacks.
    constexpr char longInteger = 29, charset = 15;
    // Finds the charset entry of the Top DICT: a long integer is the byte 29 and four more, and
    // the operator 15 follows. This relies on the writer using that long form for the offset.
    size_t entry = 0;
    while (data[entry] != longInteger || data[entry + 5] != charset)
        ++entry;
    // The old size is the offset at which the appended charset will start.
    dizWriteInteger(&data[entry + 1], uint32_t(data.size()), dizBigEndian);
    // This is a charset of format 1: a range with string 1, "space", and nothing more, then a
    // range with string 0xfff0. The length is given because the text contains zeros. From glyph 3
    // on, no range is left.
    data += CEDLString("\1\0\1\0\xff\xf0\0", 7);

    CCFFFont damaged;
    damaged.initFromData(data);
    EXPECT_EQ(damaged.getNumGlyphs(), font.getNumGlyphs());
    EXPECT_EQ(damaged.getGlyphName(1), "space");
    EXPECT_NE(damaged.getGlyphName(2), damaged.getGlyphName(3));
    expectSameGlyphs(sans, withCFF(sans, damaged.write()));
}

TEST_F(FontFiles, predefinedCharsetsNameTheGlyphs) {
    CCFFFont font;
    font.initFromData(tableOf(sans, tagOf("CFF ")));
    font.clearGlyphs();
    for (const char* name : {".notdef", "one", "two"})
        font.addGlyph("\x0e", name);
    CEDLString data = font.write();
    constexpr char longInteger = 29, charset = 15;
    size_t entry = 0;
    while (data[entry] != longInteger || data[entry + 5] != charset)
        ++entry;
    // The charset offsets 0, 1 and 2 stand for predefined charsets instead of places in the file.
    // All three start with "space" and first differ at glyph 2, so the names "one" and "two" from
    // above must not show.
    const char* const names[] = {"exclam", "exclamsmall", "dollaroldstyle"};
    for (uint32_t number = 0; number < std::size(names); ++number) {
        dizWriteInteger(&data[entry + 1], number, dizBigEndian);
        CCFFFont read;
        read.initFromData(data);
        EXPECT_EQ(read.getGlyphName(1), "space");
        EXPECT_EQ(read.getGlyphName(2), names[number]);
    }
}

// A font with CIDs, written out by hand as small as it can be.
TEST_F(FontFiles, cidFonts) {
    // Each number takes five bytes whatever its value, as long as it is below 65536, so the size
    // of a DICT doesn't depend on the offsets in it.
    auto number = [](size_t value) { return CEDLString{29, 0, 0, char(value >> 8), char(value)}; };
    CEDLString charStrings = makeCFFIndex({"\x0e", "a", "b", "c", "d"});
    // Takes the offset at which the part after the indexes begins, and works out from it where the
    // charset, the FDSelect, the charstrings, the Private DICT and the Font DICTs lie. The order
    // and sizes here must match the bytes put together below.
    auto build = [&](size_t body) {
        size_t charset = body, select = charset + 7, glyphs = select + 6, privates = glyphs + charStrings.size(),
               fonts = privates + 2;
        // String numbers below 391 are standard, so 391 and 392 are the font's own first two
        // strings, "Adobe" and "Mine".
        CEDLString top = number(391) + number(392) + number(0) + "\x0c\x1e" + number(charset) + "\x0f" +
                         number(select) + "\x0c\x25" + number(glyphs) + "\x11" + number(fonts) + "\x0c\x24";
        CEDLString font = number(2) + number(privates) + "\x12";
        // The charset is one range that starts at CID 100 with 3 more after it, so glyphs 1 to 4
        // get 100 to 103. The FDSelect lists an fd for each glyph: 0, 0, 1, 1, 0.
        return CEDLString("\1\0\4\1", 4) + makeCFFIndex({"Tiny"}) + makeCFFIndex({top}) +
               makeCFFIndex({"Adobe", "Mine"}) + makeCFFIndex({}) + CEDLString("\2\0\x64\0\3", 5) + CEDLString(2, 0) +
               CEDLString("\0\0\0\1\1\0", 6) + charStrings + CEDLString("\x8b\x14", 2) + makeCFFIndex({font, font});
    };
    // A first build with offset 0 has the right size already, so taking off all that follows the
    // indexes gives the true offset. Each Font DICT is 5 + 5 + 1 = 11 bytes.
    size_t body = build(0).size() -
                  (7 + 6 + charStrings.size() + 2 + makeCFFIndex({CEDLString(11, 0), CEDLString(11, 0)}).size());
    CCFFFont font;
    font.initFromData(build(body));
    ASSERT_TRUE(font.isCIDFont());
    EXPECT_EQ(font.getOrdering(), "Mine");
    EXPECT_EQ(font.getCID(4), 103);
    EXPECT_EQ(font.getFD(3), 1);

    CEDLString damaged = build(body);
    // Overwrites the registry's number in the Top DICT with bytes that can't begin a number there.
    // The font must still load, with a registry and ordering put in their place.
    damaged.replace(damaged.find(number(391)), 5, 5, '\xff');
    CCFFFont mended;
    mended.initFromData(damaged);
    EXPECT_EQ(mended.getRegistry() + mended.getOrdering(), "AdobeIdentity");

    font.addCIDGlyph("e", 500, 1);
    font.addLocalSubr(0, "\x0b", 1);
    font.setFontMatrix({0.001, 0, 0, 0.001, 0, 0});
    // Pushing multiplies the two matrices, so Font DICT 1 must end up with 2 * 0.001 = 0.002.
    font.setFontMatrix({2, 0, 0, 2, 0, 0}, 1);
    EXPECT_TRUE(font.pushFontMatrixToFDs());

    CCFFFont again;
    again.initFromData(font.write());
    EXPECT_EQ(again.getCIDs(), (std::vector<uint16_t>{0, 100, 101, 102, 103, 500}));
    EXPECT_EQ(again.getCharString(5), "e");
    EXPECT_EQ(again.getNumLocalSubrs(1), 1u);
    EXPECT_DOUBLE_EQ(again.getFontMatrix(1).a, 0.002);
    EXPECT_EQ(again.write(), font.write());
    // Glyph 1 belongs to Font DICT 0 and is emptied, while glyph 5 was added to 1 and stays. The
    // one Font DICT left is then number 0, hence the argument of convertToNameKeyed.
    again.keepOnlyFD(1);
    EXPECT_EQ(again.getCharString(1), "\x0e");
    EXPECT_EQ(again.getCharString(5), "e");
    again.convertToNameKeyed(0);
    font.initFromData(again.write());
    EXPECT_FALSE(font.isCIDFont());
    EXPECT_EQ(font.getGlyphName(2), "gid2");
}

TEST_F(FontFiles, damagedCompactFontsAreRefused) {
    CEDLString good = tableOf(sans, tagOf("CFF "));
    // The fixed seed makes each run damage the same bytes.
    std::mt19937 random(9);
    int refused = 0;
    for (int round = 0; round < 400; ++round) {
        CEDLString damaged = good;
        for (int i = 0; i < 3; ++i)
            damaged[random() % (round % 2 ? 2000 : damaged.size())] = char(random());
        CCFFFont font;
        // Damage may be found on loading or only on writing, but in both cases it must be reported
        // as a font error. Odd rounds aim at the first 2000 bytes, even ones at the whole table.
        int32_t error = errorOf([&] { font.initFromData(damaged); });
        if (error == 0)
            error = errorOf([&] { font.write(); });
        EXPECT_TRUE(error == 0 || error == errFontProcessing) << error;
        refused += error != 0;
    }
    EXPECT_GT(refused, 100); // Much of the damage only changes the look of a glyph.
}

} // namespace DIZ

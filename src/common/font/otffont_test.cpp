// Fonts taken apart, changed and built anew: what is left of them must look as before, to us and to others.
#include "common/font/otffont.h"

#include "common/font/otfcompleter.h"
#include "common/font/otfpackager.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "common/libfont/glyphnames.h"
#include "common/libfont/gsubtable.h"
#include "controller/values/edlbuffer.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"
#include "dom/domclassid.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domsfnt.h"
#include "dom/domtest.h"
#include "drunvexa/idrunvexa.h"

#include <array>
#include <cstring>
#include <deque>
#include <filesystem>
#include <random>

namespace DIZ {

namespace {

// Most tests follow one path: openBytes makes a font from a file, load takes it apart into a
// COTFFont, the test changes the model, and build finalises it and has the result checked. The
// finished font is then compared with its source glyph by glyph, by outline and advance, because
// the bytes may differ after a rebuild. Tests of merging load the built subsets again, so they
// judge what was really written and not what the model still remembered.
class FontModel : public testing::Test {
protected:
    using Font = shared_ptr<IDOMFontOpenType>;

    // Within the fixture, Font means the alias above and hides the namespace of that name. Table
    // types are therefore written DIZ::Font:: in these tests.
    Font openBytes(const CEDLString& bytes) {
        return IDOMFontOpenType::create(
            root.get(), IInputStream::createFromMemory(root.get(), bytes.data(), int64_t(bytes.size()), true, false));
    }
    // Copies the font's record and replaces only its source, by one that reads the same stream
    // with noHinting set. The font passed in stays as it was, so a test can use both.
    Font withoutHinting(const Font& font) {
        IDOMFontSourceFromStream::Data source;
        source.stream = font->getStream();
        source.noHinting = true;
        IDOMFontOpenType::Data data = font->getData();
        data.fontSource = createFromRecord<IDOMFontSource>(root.get(), classid::CDOMFontSourceFromStream, source);
        return IDOMFontOpenType::createFromData(root.get(), data);
    }
    static CEDLString readFile(const CEDLString& path) {
        CEDLBuffer content;
        dizReadWholeFile(path, content);
        return CEDLString(content.begin(), content.end());
    }
    shared_ptr<COTFFont> load(const Font& font) { return COTFFont::create(root, font); }

    // Another reader's opinion.
    static void expectSound(const Font& font) {
        // A failed ASSERT leaves only this function. build still returns its font, so the test
        // goes on with the failure noted.
        ASSERT_TRUE(std::filesystem::exists("/usr/bin/ots-sanitize")) << "run scripts/setup test";
        CEDLString bytes, path = testing::TempDir() + "font" + std::to_string(dizRandom()) + ".otf";
        ASSERT_TRUE(IInputStream::readAllToString(font->getStream(), bytes));
        dizWriteWholeFile(path, CEDLBuffer(bytes.data(), uint32_t(bytes.size())));
        // This is an EXPECT, so that the temporary file is removed after a failure too. The
        // checker's output is thrown away, and its exit status alone decides.
        EXPECT_EQ(std::system(("ots-sanitize " + path + " /dev/null >/dev/null 2>&1").c_str()), 0) << path;
        std::filesystem::remove(path);
    }
    // The model stays usable afterwards. Tests go on asking it which glyph a code has, since its
    // numbers are those of the font just built.
    Font build(COTFFont& model) {
        model.finalise();
        expectSound(model.getFontStream());
        return model.getFontStream();
    }
    // Takes a glyph number for each font, because renumbering and merging move glyphs. Outlines
    // are compared by their hash, so a failure tells which glyphs differ but not where. Of the
    // metrics only the advance is compared.
    void expectSameGlyph(const Font& a, uint16_t glyphOfA, const Font& b, uint16_t glyphOfB) {
        auto library = IFontLibrary::create(root.get());
        EXPECT_EQ(library->getGlyphOutline(a, 0, glyphOfA)->hashOrThrow(),
                  library->getGlyphOutline(b, 0, glyphOfB)->hashOrThrow())
            << "glyphs " << glyphOfA << " and " << glyphOfB;
        EXPECT_EQ(library->getGlyphMetrics(a, 0, glyphOfA).advance, library->getGlyphMetrics(b, 0, glyphOfB).advance);
    }
    // The set covers the whole font, so each glyph number is a valid index. A code without a glyph
    // marks glyph 0, which subsets keep in any case. That is why a test may pass the 0 that stands
    // in the font list for a missing vertical character.
    static COTFFont::CGlyphSet glyphsOf(const COTFFont& font, std::initializer_list<uint32_t> codes) {
        COTFFont::CGlyphSet glyphs(font.getNumGlyphs());
        for (uint32_t code : codes)
            glyphs[font.getGlyphForCode(code)] = true;
        return glyphs;
    }

    // Adds the tables that an OpenType font with PostScript outlines must have. Its font program may be another.
    static void addTables(COTFPackager& packager, const Font& font, const CEDLString& program = {}) {
        using DIZ::Font::tagOf;
        const auto tables = font->getFontOpenTypeTableAccessor(0);
        for (const uint32_t tag :
             {tagOf("OS/2"), tagOf("cmap"), tagOf("hhea"), tagOf("hmtx"), tagOf("maxp"), tagOf("name"), tagOf("post")})
            packager.addTable(readTableBlob(tables, tag)->clone());
        // The outlines are the font's own unless the caller passes a program. Such a program must
        // keep the glyph count and order, because cmap and hmtx are copied unchanged and refer to
        // glyphs by number.
        auto outlines = readTableBlob(tables, tagOf("CFF "));
        if (!program.empty()) {
            outlines = std::make_unique<DIZ::Font::TTBlobTable>(tagOf("CFF "), uint32_t(program.size()));
            std::memcpy(outlines->getStorage(), program.data(), program.size());
        }
        packager.addTable(std::move(outlines));
        // The other tables go over as raw bytes, but head is parsed into its own type. It holds a
        // checksum adjustment computed over the whole file, and the old value doesn't fit a font
        // with other tables.
        const auto bytes = readTableBlob(tables, tagOf("head"));
        auto head = std::make_unique<DIZ::Font::TTHeadTable>();
        ASSERT_TRUE(head->unpack(dizBigEndian, bytes->getStorage(), uint32_t(bytes->getPackedSize())));
        packager.addTable(std::move(head));
    }

    // Static, because the initialiser of root calls it while the fixture is being made. Creating a
    // folder that already exists is no error, so all tests can share this one.
    static CEDLString cacheFolder() {
        CEDLString folder = testing::TempDir() + "vexa-font-test";
        std::filesystem::create_directories(folder);
        return folder;
    }
    // The test framework makes a new fixture for each test, so no test sees the root of another.
    // Only the folder on disk is shared.
    shared_ptr<DrunVexa::IDrunVexa> root = DrunVexa::IDrunVexa::create({}, cacheFolder());
};

// Tests also pick entries by index, so their order matters. The first is a TrueType font with
// glyph names, the second has CFF outlines, and the third is a TrueType font without names. A
// vertical character of 0 means that the font has none to test.
constexpr struct {
    const char* file;
    uint32_t first, second, third, accented, vertical; // characters
} fonts[] = {
    {"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", 'A', 'B', 'C', 0xc4, 0},
    {"/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf", 'A', 'B', 'C', 0xc4, 0},
    {"/usr/share/fonts/truetype/droid/DroidSansFallbackFull.ttf", 0x4e00, 0x4e01, 0x4e03, 0x30ac, 0x3001},
};

} // namespace

TEST_F(FontModel, renamedFontsLookAsBefore) {
    for (const auto& [file, first, second, third, accented, vertical] : fonts) {
        SCOPED_TRACE(file);
        Font font = openBytes(readFile(file)), renamed = font->createRenamed(root.get(), "Mine", 0);
        EXPECT_EQ(renamed->getPostScriptName(root.get(), 0), "Mine");
        expectSound(renamed);
        // Old files have names in the Macintosh's encoding. They are kept for it, and written as UTF-16 as well.
        CEDLString bytes;
        IInputStream::readAllToString(font->createRenamed(root.get(), "S\x9f\xa7", 0)->getStream(), bytes);
        EXPECT_NE(bytes.find("S\x9f\xa7"), bytes.npos);
        // The length is given because the text starts with a zero byte, at which a plain literal
        // would end. The six bytes are three UTF-16 units, high byte first, for the same letters
        // that take one byte each in the Macintosh's encoding.
        EXPECT_NE(bytes.find(CEDLString("\0S\0\xfc\0\xdf", 6)), bytes.npos);
        ASSERT_EQ(renamed->getGlyphCount(0), font->getGlyphCount(0));
        EXPECT_TRUE(renamed->getCodeMap(0) == font->getCodeMap(0));
        // Every 37th glyph is enough of a sample. The counter has 32 bits because a 16-bit one
        // might never reach the end: with 65535 glyphs it would go from 65527 to 65564, which
        // wraps to 28.
        for (uint32_t i = 0; i < font->getGlyphCount(0); i += 37)
            expectSameGlyph(font, uint16_t(i), renamed, uint16_t(i));
        Font plain = font->stripInstructions(root.get(), 0, true);
        expectSound(plain);
        EXPECT_TRUE(plain->validateInstructions(root.get(), 0));
        // Instructions can move points, and the stripped font has none left. Both fonts are
        // therefore read without hinting, or the outlines could differ although nothing was lost.
        font = withoutHinting(font);
        plain = withoutHinting(plain);
        for (uint32_t i = 0; i < font->getGlyphCount(0); i += 37)
            expectSameGlyph(font, uint16_t(i), plain, uint16_t(i));
    }
}

TEST_F(FontModel, subsetsKeepWhatTheyNeed) {
    for (const auto& [file, first, second, third, accented, vertical] : fonts) {
        SCOPED_TRACE(file);
        Font font = openBytes(readFile(file));
        shared_ptr<COTFFont> model = load(font);
        uint16_t all = model->countNonEmptyGlyphs();
        // This kind of subset leaves the numbers alone, so below one number serves for both fonts.
        // The accented letter is wanted because it may be composed of other glyphs, which must be
        // kept though nobody asked for them.
        model->subsetGlyphs(glyphsOf(*model, {first, accented}));
        Font subset = build(*model);
        for (uint32_t code : {first, accented})
            expectSameGlyph(font, model->getGlyphForCode(code), subset, model->getGlyphForCode(code));
        EXPECT_LT(model->countNonEmptyGlyphs(), all / 2);
        // The character was not asked for, so its code must be gone from the character map as
        // well. Otherwise it would lead to an emptied glyph.
        EXPECT_EQ(model->getGlyphForCode(0x11f), 0);

        // The first model has already lost most of its glyphs, so the second kind of subset starts
        // from a fresh one.
        model = load(font);
        COTFFont::CGlyphMap map;
        model->subsetAndRenumberGlyphs(glyphsOf(*model, {first, accented}), map);
        Font dense = build(*model);
        // The map has an entry for each glyph kept, including glyph 0 and parts of composed
        // glyphs. Equal counts mean that renumbering left no gaps and added nothing.
        EXPECT_EQ(dense->getGlyphCount(0), map.size());
        for (auto [old, glyph] : map)
            expectSameGlyph(font, old, dense, glyph);
    }
}

TEST_F(FontModel, subsetsKeepTheirVerticalOrigins) {
    const Font upright = openBytes(readFile(fonts[1].file));
    const auto count = uint16_t(upright->getGlyphCount(0));
    const uint16_t a = load(upright)->getGlyphForCode('A');
    COTFPackager packager;
    addTables(packager, upright);
    auto vhea = std::make_unique<DIZ::Font::TTVheaTable>();
    // All glyphs get a full metric in vmtx, so this count has to be the number of glyphs. A reader
    // relies on it to find its way in vmtx.
    vhea->numberOfMetrics = count;
    packager.addTable(std::move(vhea));
    auto vmtx = std::make_unique<DIZ::Font::TTVmtxTable>(count, 0);
    for (DIZ::Font::TTMetric& metric : vmtx->metrics)
        metric.advance = 1000;
    packager.addTable(std::move(vmtx));
    auto origins = std::make_unique<DIZ::Font::TTVORGTable>();
    // Only A departs from the default of 880. B has no entry of its own and must go on getting its
    // origin from the default.
    origins->defaultVertOriginY = 880;
    origins->vertOriginY[a] = 700;
    packager.addTable(std::move(origins));

    const shared_ptr<COTFFont> model = load(openBytes(packager.write()));
    COTFFont::CGlyphMap map;
    model->subsetAndRenumberGlyphs(glyphsOf(*model, {'A', 'B'}), map);
    const auto written = readTableBlob(build(*model)->getFontOpenTypeTableAccessor(0), DIZ::Font::tagOf("VORG"));
    ASSERT_TRUE(written);
    DIZ::Font::TTVORGTable kept;
    ASSERT_TRUE(kept.unpack(dizBigEndian, written->getStorage(), uint32_t(written->getPackedSize())));
    EXPECT_EQ(kept.defaultVertOriginY, 880);
    // The table is keyed by glyph number, so the entry must have moved to the new number of A.
    // Glyphs at the default, such as B, must not gain entries.
    EXPECT_EQ(kept.vertOriginY, (std::map<uint16_t, int16_t>{{map.at(a), 700}}));
}

TEST_F(FontModel, subsetsBecomeOneFontAgain) {
    for (const auto& [file, first, second, third, accented, vertical] : fonts) {
        SCOPED_TRACE(file);
        Font font = openBytes(readFile(file));
        auto subset = [&](std::initializer_list<uint32_t> codes) {
            shared_ptr<COTFFont> model = load(font);
            COTFFont::CGlyphMap map;
            model->subsetAndRenumberGlyphs(glyphsOf(*model, codes), map);
            return load(build(*model));
        };
        // The two subsets share glyph 0 and the second character, and renumbering gives that
        // character's glyph a number of its own in each. Merging must find it by what it is, not
        // by its number.
        shared_ptr<COTFFont> whole = load(font), one = subset({first, second}),
                             other = subset({second, third, accented, vertical});
        ASSERT_TRUE(one->fontsAreCompatible(*other));
        uint16_t before = one->getNumGlyphs();
        COTFFont::CGlyphMap merged;
        one->mergeFont(*other, merged);
        EXPECT_EQ(merged.at(other->getGlyphForCode(second)), one->getGlyphForCode(second));
        // Without sharing, the sum would be before plus all of the other's glyphs. Being less than
        // that sum minus one means that at least two glyphs were recognised: glyph 0 and that of
        // the second character.
        EXPECT_LT(one->getNumGlyphs(), before + other->getNumGlyphs() - 1);
        Font both = build(*one);
        for (uint32_t code : {first, second, third, accented})
            expectSameGlyph(font, whole->getGlyphForCode(code), both, one->getGlyphForCode(code));
    }
    shared_ptr<COTFFont> sans = load(openBytes(readFile(fonts[1].file)));
    // One font has CFF outlines and the other TrueType outlines, so there can be no common source.
    EXPECT_FALSE(sans->fontsAreCompatible(*load(openBytes(readFile(fonts[0].file)))));
}

// A font in a document has names only for its characters. The parts of an accented letter may have none.
TEST_F(FontModel, subsetsWithUnnamedComponentsBecomeOneFontAgain) {
    using DIZ::Font::tagOf;
    const Font font = openBytes(readFile(fonts[0].file));
    const auto embedded = [&](std::initializer_list<uint32_t> codes) {
        const shared_ptr<COTFFont> model = load(font);
        COTFFont::CGlyphMap map;
        model->subsetAndRenumberGlyphs(glyphsOf(*model, codes), map);
        const auto tables = build(*model)->getFontOpenTypeTableAccessor(0);
        CFontParts parts;
        // The parts only point to the table bytes. This vector owns the blobs and must live until
        // completeOpenTypeFont has run. When it grows, the pointers move but the blobs stay where
        // they are.
        std::vector<std::unique_ptr<DIZ::Font::TTBlobTable>> kept;
        for (const uint32_t tag :
             {tagOf("head"), tagOf("maxp"), tagOf("glyf"), tagOf("cvt "), tagOf("fpgm"), tagOf("prep")}) {
            DIZ::Font::TTTable& table = *kept.emplace_back(readTableBlob(tables, tag));
            parts.tables[tag] = {table.getStorage(), size_t(table.getPackedSize())};
        }
        parts.unitsPerEm = 2048;
        // Resizing gives each glyph an empty name. Names can then come only from the characters
        // below, and those are set just for the codes asked for, not for parts.
        parts.glyphNames.resize(model->getNumGlyphs());
        // A deque doesn't move its elements when one is appended. In a vector the strings would
        // move as it grows, and the spans into short strings, which are stored inside the string
        // object, would point to freed memory.
        std::deque<CEDLString> outlines;
        for (uint16_t i = 0; i < model->getNumGlyphs(); ++i) {
            const CEDLString& data = outlines.emplace_back(model->getGlyph(i).getGlyphData());
            parts.outlines.emplace_back(reinterpret_cast<const uint8_t*>(data.data()), data.size());
            const DIZ::Font::TTMetric& metric = model->getGlyph(i).horizontal;
            parts.glyphs.push_back({metric.advance, metric.sideBearing, 0, 0, 1000, 1000});
        }
        for (const uint32_t code : codes)
            parts.characters[code] = model->getGlyphForCode(code);
        return load(openBytes(completeOpenTypeFont(parts)));
    };
    // Both have 0xc4, but only the first has a code for A. In the other, A is a nameless part, so
    // it can't be taken for the named glyph and comes over as well. That makes four new glyphs: B,
    // the accented O, and the bare A and O.
    const shared_ptr<COTFFont> one = embedded({'A', 0xc4}), other = embedded({'B', 0xc4, 0xd6});
    ASSERT_TRUE(one->fontsAreCompatible(*other));
    const uint16_t before = one->getNumGlyphs();
    COTFFont::CGlyphMap merged;
    one->mergeFont(*other, merged);
    EXPECT_EQ(merged.at(other->getGlyphForCode(0xc4)), one->getGlyphForCode(0xc4));
    EXPECT_EQ(one->getNumGlyphs(), before + 4) << "B, O with its accent, and both as parts, but no second accent";
    const Font both = build(*one);
    for (const uint32_t code : {0xc4, 0xd6})
        expectSameGlyph(font, load(font)->getGlyphForCode(code), both, one->getGlyphForCode(code));
}

TEST_F(FontModel, pointsThatShowNothingAreKept) {
    using DIZ::Font::tagOf;
    const std::array<uint8_t, 18> point{0, 1, 0, 9, 0, 9, 0, 9, 0, 9, 0, 0, 0, 0, 0x37, 9, 9, 0}; // at 9 9
    // The blank font lends a head and a maxp for two glyphs, which is the number of glyphs set
    // below.
    const auto blank = openBytes(makeBlankFont(2))->getFontOpenTypeTableAccessor(0);
    const auto head = readTableBlob(blank, tagOf("head")), maxp = readTableBlob(blank, tagOf("maxp"));
    CFontParts parts;
    parts.tables = {{tagOf("head"), {head->getStorage(), size_t(head->getPackedSize())}},
                    {tagOf("maxp"), {maxp->getStorage(), size_t(maxp->getPackedSize())}},
                    {tagOf("glyf"), point}};
    parts.glyphs.resize(2);
    parts.outlines = {{}, point};
    // A single point paints nothing, but the glyph has data all the same. The loader must not
    // treat it like glyph 0 here, which has no bytes at all.
    EXPECT_FALSE(load(openBytes(completeOpenTypeFont(parts)))->getGlyph(1).getGlyphData().empty());
}

// The accented letter of a CFF font may name its parts by their codes. A subset that doesn't need a part has an
// empty glyph of that name.
TEST_F(FontModel, accentedLettersKeepTheirPartsWhenMerged) {
    using DIZ::Font::tagOf;
    const Font plain = openBytes(readFile(fonts[1].file));
    const auto table = readTableBlob(plain->getFontOpenTypeTableAccessor(0), tagOf("CFF "));
    const CEDLString program(reinterpret_cast<const char*>(table->getStorage()), size_t(table->getPackedSize()));
    // Both copies are read from one program. The first stays whole to be read from, while the
    // second is emptied and filled again, which keeps everything in it but the glyphs.
    CCFFFont source, accented;
    source.initFromData(program);
    accented.initFromData(program);
    accented.clearGlyphs();
    // A small number is stored as its value plus 139, so cc, which is 204, means 65. The pair f7
    // 5c means 0 * 256 + 92 + 108 = 200. With these four operands endchar places two glyphs by
    // their codes in the standard encoding, here A and the dieresis.
    const CEDLString dieresisOnA = "\x8b\x8b\xcc\xf7\x5c\x0e";  // 0 0 65 200 endchar
    const CEDLString triangle = "\xef\x16\xef\x06\xef\x07\x0e"; // 100 hmoveto 100 hlineto 100 vlineto endchar
    const std::map<CEDLString, CEDLString> own = {{"Adieresis", dieresisOnA}, {"z", triangle}, {".notdef", triangle}};
    // The glyphs are added in their old order, changed ones included, because the tables copied
    // from the plain font find them by number.
    for (uint16_t i = 0; i < source.getNumGlyphs(); ++i) {
        const CEDLString& name = source.getGlyphName(i);
        accented.addGlyph(own.contains(name) ? own.at(name) : source.getCharString(i), name);
    }
    COTFPackager packager;
    addTables(packager, plain, accented.write());
    const Font font = openBytes(packager.write());

    const auto subset = [&](uint32_t code) {
        const shared_ptr<COTFFont> model = load(font);
        model->subsetGlyphs(glyphsOf(*model, {code}));
        return load(build(*model));
    };
    const shared_ptr<COTFFont> one = subset('z'), other = subset(0xc4);
    ASSERT_TRUE(one->fontsAreCompatible(*other));
    // The two glyphs with ink are z and .notdef, which both have the triangle. So A is there by
    // name only, and this is the case to be tested: the merge must not take the empty A for the
    // one that the accented letter needs.
    ASSERT_TRUE(one->hasGlyphNamed("A") && one->countNonEmptyGlyphs() == 2);
    COTFFont::CGlyphMap merged;
    one->mergeFont(*other, merged);
    const uint16_t letter = other->getGlyphForCode(0xc4);
    // The subsets were not renumbered, so the letter has the same number in the other subset and
    // in the whole font. If A had stayed empty, the outline would lack its base letter.
    expectSameGlyph(font, letter, build(*one), merged.at(letter));
}

// Glyph A takes the number of its second call from its first, and B's call follows a hint mask of two bytes, the second
// of which looks like a call.
TEST_F(FontModel, subsetsKeepOnlyTheSubroutinesThatTheyCall) {
    using DIZ::Font::tagOf;
    const Font plain = openBytes(readFile(fonts[1].file));
    const auto readProgram = [](const Font& font) {
        const auto table = readTableBlob(font->getFontOpenTypeTableAccessor(0), tagOf("CFF "));
        CCFFFont program;
        program.initFromData({reinterpret_cast<const char*>(table->getStorage()), size_t(table->getPackedSize())});
        return program;
    };
    const CCFFFont source = readProgram(plain);
    CCFFFont program = source;
    program.clearGlyphs();
    enum : uint8_t { leavesNumber, drawsTriangle, drawsWide, isUnused, count }; // of the global subroutines
    // A call adds a bias to its operand, which is 107 while there are fewer than 1240 subroutines,
    // and small operands are stored with 139 added. For drawsTriangle the byte is 139 + 1 - 107 =
    // 33. It is read as -106, and -106 + 107 is 1 again.
    const auto callOperand = [](int subr) { return char(139 + subr - 107); };
    const CEDLString triangle = "\xef\x06\xef\x07\x0b",
                     wide = "\xf3\x06\xef\x07\x0b"; // 100 (or 104) hlineto 100 vlineto
    // This subroutine only pushes an operand and returns. The next call in the glyph takes its
    // number from there, so the callee can't be found without following what is on the stack.
    program.addGlobalSubr(leavesNumber, {callOperand(drawsTriangle), '\x0b'});
    program.addGlobalSubr(drawsTriangle, triangle);
    program.addGlobalSubr(drawsWide, wide);
    program.addGlobalSubr(isUnused, triangle);
    const CEDLString start = "\xef\x16", call = "\x1d", end = "\xef\x06\x0e"; // 100 hmoveto, 100 hlineto endchar
    CEDLString nineStems;
    // Eighteen operands make nine stem hints. A hint mask has a bit for each stem, so nine stems
    // need two bytes where eight would need one. Whoever miscounts reads the second byte as an
    // operator.
    for (int i = 0; i < 18; ++i)
        nineStems += "\x8c";
    const std::map<CEDLString, CEDLString> own = {
        {"A", start + callOperand(leavesNumber) + call + call + end},
        {"B", nineStems + "\x12\x13\x80" + call + start + callOperand(drawsWide) + call + end}};
    for (uint16_t i = 0; i < source.getNumGlyphs(); ++i) {
        const CEDLString& name = source.getGlyphName(i);
        // All other glyphs, .notdef among them, end at once. They call nothing, so the subroutines
        // left in a subset are due to A or B alone.
        program.addGlyph(own.contains(name) ? own.at(name) : "\x0e", name);
    }
    COTFPackager packager;
    addTables(packager, plain, program.write());
    const Font font = openBytes(packager.write());

    const auto subset = [&](uint32_t code) {
        const shared_ptr<COTFFont> model = load(font);
        model->subsetGlyphs(glyphsOf(*model, {code}));
        return build(*model);
    };
    const auto getSubrs = [&](const Font& written) {
        const CCFFFont kept = readProgram(written);
        std::vector<CEDLString> subrs;
        // Subroutines are called by number, so one that isn't needed must leave an entry behind.
        // Reading all of them shows both what was kept and what was blanked.
        for (uint32_t i = 0; i < count; ++i)
            subrs.push_back(kept.getGlobalSubr(i));
        return subrs;
    };
    const CEDLString blank = "\x0b", number = program.getGlobalSubr(leavesNumber);
    const Font first = subset('A'), second = subset('B');
    // A calls leavesNumber and, through the number that this leaves, drawsTriangle. Both must
    // stay, and the other two shrink to a bare return.
    EXPECT_EQ(getSubrs(first), (std::vector{number, triangle, blank, blank}));
    EXPECT_EQ(getSubrs(second), (std::vector{blank, blank, wide, blank}));

    const shared_ptr<COTFFont> one = load(first), other = load(second);
    ASSERT_TRUE(one->fontsAreCompatible(*other));
    COTFFont::CGlyphMap merged;
    one->mergeFont(*other, merged);
    const Font both = build(*one);
    // Where one font has a blank and the other a body, the merged font must have the body. The
    // subroutine that neither of them calls stays blank.
    EXPECT_EQ(getSubrs(both), (std::vector{number, triangle, wide, blank}));
    for (const uint32_t code : {'A', 'B'})
        expectSameGlyph(font, load(font)->getGlyphForCode(code), both, one->getGlyphForCode(code));
}

// The font has K where it is written downwards instead of A, and W instead of B.
TEST_F(FontModel, mergedFontsKeepTheirVerticalForms) {
    using DIZ::Font::tagOf;
    const Font upright = openBytes(readFile(fonts[1].file));
    const auto glyphOf = [](COTFFont& model, char letter) { return model.getGlyphForCode(uint32_t(letter)); };
    const shared_ptr<COTFFont> source = load(upright);
    auto substitutions = std::make_unique<DIZ::Font::TTGSUBTable>();
    // A reader goes from the script to its feature, and from there to the lookup. The default
    // language system names feature 0, which is vert, and that names lookup 0 with the two pairs.
    // The value 0xFFFF means that no feature is required.
    substitutions->scripts = {{tagOf("DFLT"), true, {0xFFFF, {0}}, {}}};
    substitutions->features = {{tagOf("vert"), {0}}};
    substitutions->lookups.resize(1);
    substitutions->lookups[0].subTables = {
        {{glyphOf(*source, 'A'), glyphOf(*source, 'K')}, {glyphOf(*source, 'B'), glyphOf(*source, 'W')}}};
    COTFPackager packager;
    addTables(packager, upright);
    packager.addTable(std::move(substitutions));
    const Font font = openBytes(packager.write());

    const auto subset = [&](std::initializer_list<uint32_t> codes) {
        shared_ptr<COTFFont> model = load(font);
        COTFFont::CGlyphMap map;
        model->subsetAndRenumberGlyphs(glyphsOf(*model, codes), map);
        return load(build(*model));
    };
    // Each subset has one whole pair, and x is in both. Since they were renumbered, the other's
    // pair is right only after its two glyph numbers have been translated to those of the merged
    // font.
    const shared_ptr<COTFFont> one = subset({'A', 'K', 'x'}), other = subset({'x', 'B', 'W'});
    COTFFont::CGlyphMap merged;
    one->mergeFont(*other, merged);
    const shared_ptr<COTFFont> both = load(build(*one));
    EXPECT_EQ(both->getVerticalSubstitutions(), (COTFFont::CGlyphMap{{glyphOf(*both, 'A'), glyphOf(*both, 'K')},
                                                                     {glyphOf(*both, 'B'), glyphOf(*both, 'W')}}));
}

TEST_F(FontModel, glyphsAreAdded) {
    for (const char* file : {fonts[0].file, fonts[1].file}) {
        Font font = openBytes(readFile(file));
        shared_ptr<COTFFont> model = load(font);
        uint16_t a = model->getGlyphForCode('A'), count = model->getNumGlyphs();
        // New glyphs go to the end, so the first gets the old count as its number and the next one
        // the count plus one.
        EXPECT_EQ(model->duplicateNamedGlyph("A", "A.mine"), count);
        EXPECT_EQ(model->addEmptyNamedGlyph("nothing"), count + 1);
        EXPECT_EQ(errorOf([&] { model->duplicateNamedGlyph("A", "A"); }), errGeneral);
        EXPECT_EQ(errorOf([&] { model->duplicateNamedGlyph("none", "B.mine"); }), errGeneral);
        // These fonts have glyph names, and a glyph added without one is refused.
        EXPECT_EQ(errorOf([&] { model->addEmptyGlyph(); }), errFontProcessing);
        uint16_t notdef = model->duplicateNotdefGlyph();
        model->makeCmapGlyphsUnique();
        Font built = build(*model);
        expectSameGlyph(font, a, built, count);
        expectSameGlyph(font, 0, built, notdef);
        EXPECT_TRUE(model->getGlyph(0).isEmpty());
        // The map goes from glyph to code, the reverse of the character map. Inserting fails at
        // the second code that leads to the same glyph, which shows that makeCmapGlyphsUnique
        // missed one.
        std::map<uint16_t, uint32_t> codes;
        for (auto [code, glyph] : built->getCodeMap(0))
            EXPECT_TRUE(codes.emplace(glyph, code).second) << code;
    }
    const shared_ptr<COTFFont> nameless = load(openBytes(readFile(fonts[2].file)));
    const uint16_t count = nameless->getNumGlyphs();
    EXPECT_EQ(nameless->addEmptyGlyph(), count);
    // Building and loading again shows that the glyph at the very end is written too, though it
    // has no outline.
    EXPECT_TRUE(load(build(*nameless))->getGlyph(count).isEmpty());
}

// Fonts of one name may come from different files, and have different glyphs of one name.
TEST_F(FontModel, glyphsOfOneNameAreBothKept) {
    const Font font = openBytes(readFile(fonts[1].file));
    const auto makeFont = [&](const char* copied) {
        const shared_ptr<COTFFont> model = load(font);
        model->duplicateNamedGlyph(copied, "own");
        model->addEmptyNamedGlyph(CEDLString("blank") + copied);
        return model;
    };
    const shared_ptr<COTFFont> one = makeFont("A"), bees = makeFont("B"), cees = makeFont("C");
    // makeFont appends two glyphs, first the copy and then the blank, so the copy is the last but
    // one. All three models come from the same font, and the number holds for each of them.
    const uint16_t own = uint16_t(one->getNumGlyphs() - 2);
    COTFFont::CGlyphMap merged, again, third;
    one->mergeFont(*bees, merged);
    one->mergeFont(*bees, again);
    one->mergeFont(*cees, third);
    EXPECT_NE(merged.at(own), own);
    // Merging the same font again must find the glyphs added the first time, under their new names
    // too, and not add them once more.
    EXPECT_EQ(again, merged);
    // C meets two glyphs of its name, that of A and the renamed one of B, and equals neither. It
    // therefore gets the next free name.
    EXPECT_NE(third.at(own), merged.at(own));
    EXPECT_EQ(merged.at(uint16_t(own + 1)), own + 1) << "a glyph without ink serves for all";
    EXPECT_TRUE(one->hasGlyphNamed("own.alt0") && one->hasGlyphNamed("own.alt1"));
    const Font built = build(*one);
    const std::pair<uint16_t, char> cases[] = {{own, 'A'}, {merged.at(own), 'B'}, {third.at(own), 'C'}};
    for (const auto& [glyph, letter] : cases)
        expectSameGlyph(built, glyph, font, load(font)->getGlyphForCode(uint32_t(letter)));
}

TEST_F(FontModel, cidsGetGlyphsOfTheirOwn) {
    IDOMFontOpenType::Data data = openBytes(readFile(fonts[0].file))->getData();
    // The index is the CID, so CIDs 1 and 2 share glyph 36. The later one is to get a copy, which
    // is appended and so has the old glyph count as its number.
    CEDLVector<uint16_t> glyphs{0, 36, 36};
    data.cidMap = new CRCObjectSingle<IDOMFontOpenType::CCIDMap>("Adobe", "Japan1", 2, glyphs);
    const Font font = IDOMFontOpenType::createFromData(root.get(), data);
    auto model = load(font);
    const uint16_t copy = model->getNumGlyphs();
    EXPECT_TRUE(model->makeCIDsUnique(glyphs));
    const Font built = build(*model);
    EXPECT_EQ(built->getData().cidMap->glyphs[2], copy);
    expectSameGlyph(font, 36, built, copy);
}

TEST_F(FontModel, legacyCharacterMapsFindGlyphs) {
    // The Unicode map is declared to be one of Shift-JIS, and all others to be of an unknown platform.
    CEDLString bytes = readFile(fonts[0].file);
    const Font plain = openBytes(bytes);
    // The tag first occurs in the table directory. An entry there holds the tag, a checksum, the
    // offset and the length, four bytes each, so the offset is 8 bytes after the start of the tag.
    const size_t cmap = dizReadUInt32(&bytes[bytes.find("cmap") + 8], dizBigEndian);
    for (size_t i = 0; i < dizReadUInt16(&bytes[cmap + 2], dizBigEndian); ++i) {
        // The records follow a header of four bytes and are eight bytes long. Each starts with the
        // platform and the encoding, two bytes each with the high byte first, so bytes 1 and 3
        // hold their small values.
        char* record = &bytes[cmap + 4 + 8 * i];
        if (record[1] == 3 && record[3] == 1)
            record[3] = 2;
        else
            record[1] = 9;
    }
    const auto library = IFontLibrary::create(root.get());
    const Font japanese = openBytes(bytes);
    // The map still holds Unicode values, so a lookup by Shift-JIS code lands on the glyph that
    // the plain font has for that number. Half-width katakana A has the code 0xb1 and must give
    // the glyph of U+00B1. The backslash and the tilde must keep their ASCII codes, though
    // Shift-JIS often shows a yen sign and an overline there.
    constexpr struct { uint32_t character, code; } cases[] = {{0xff71, 0xb1}, {'A', 'A'}, {'\\', '\\'}, {'~', '~'}};
    for (const auto& c : cases)
        EXPECT_EQ(library->getGlyphForUnicode(japanese, 0, c.character), library->getGlyphForUnicode(plain, 0, c.code))
            << c.character;
}

TEST_F(FontModel, installedFontsAreFound) {
    // Starts at a value that is no right answer, so the 0 expected below must have been set by the
    // call.
    uint32_t face = 7;
    for (const char* name : {"NimbusSans-Regular", "Nimbus Sans", "DejaVuSans", "DejaVu Sans"}) {
        EXPECT_TRUE(root->hasFont(name)) << name;
        EXPECT_GT(root->getFontStream(name, face)->getGlyphCount(0), 800u);
        EXPECT_EQ(face, 0u);
    }
    EXPECT_FALSE(root->hasFont("dejavu sans"));
    EXPECT_EQ(errorOf([&] { root->getFontStream("No such font", face); }), errFontNotFound);
}

// Damage costs a font, never the run.
TEST_F(FontModel, damagedFontsAreRefused) {
    // The seed is fixed, so each run does the same damage and a failure can be repeated.
    std::mt19937 random(3);
    const char* fromOutside = std::getenv("VEXA_DAMAGED_FONTS"); // rounds, for a longer run
    // Text that isn't a number counts as 0 rounds. Nothing is loaded then, and the check at the
    // end fails.
    int rounds = fromOutside ? std::atoi(fromOutside) : 12, loaded = 0;
    for (const char* file : {fonts[0].file, fonts[1].file}) {
        // Small enough for the damage to hit what counts.
        shared_ptr<COTFFont> model = load(openBytes(readFile(file)));
        COTFFont::CGlyphMap map;
        model->subsetAndRenumberGlyphs(glyphsOf(*model, {'A', 'B', 0xc4, 0xd6, 0x1d5}), map);
        model->finalise();
        CEDLString good;
        ASSERT_TRUE(IInputStream::readAllToString(model->getFontStream()->getStream(), good));
        for (int round = 0; round < rounds; ++round) {
            CEDLString bytes = good;
            // The first 12 bytes, with the font's type and its number of tables, are spared, or
            // most fonts would be refused at once. In every third round the four hits fall on
            // bytes 12 to 311, where the table directory is, and in the others anywhere after the
            // header.
            for (int i = 0; i < 4; ++i)
                bytes[12 + random() % (round % 3 ? bytes.size() - 12 : 300)] = char(random());
            // The error itself doesn't matter here. A damaged font may be refused at any step, but
            // it must not crash the process or hang it.
            errorOf([&] {
                shared_ptr<COTFFont> damaged = load(openBytes(bytes));
                ++loaded;
                if (damaged->fontsAreCompatible(*model))
                    damaged->mergeFont(*model, map);
                damaged->removeHinting();
                damaged->subsetAndRenumberGlyphs(COTFFont::CGlyphSet(damaged->getNumGlyphs(), true), map);
                damaged->finalise();
                auto library = IFontLibrary::create(root.get());
                // Each glyph has its own errorOf, so that one bad outline doesn't keep the others
                // from being tried.
                for (uint16_t i = 0; i < damaged->getNumGlyphs(); ++i)
                    errorOf([&] { library->getGlyphOutline(damaged->getFontStream(), 0, i); });
            });
        }
    }
    // If all damaged fonts were refused on loading, the steps after it would never have run, and
    // the test would show nothing about them.
    EXPECT_GT(loaded, 0);
}

TEST(GlyphNames, meanCharacters) {
    // These are bits, so a case can combine them. Names listed twice show that the option makes
    // the difference: A.sc means nothing by itself, and A once suffixes are allowed.
    enum { none = 0, range = 1, digits = 2, suffix = 4, dingbats = 8 };
    struct {
        const char* name;
        int options;
        uint32_t value; // 0: none
    } cases[] = {
        {"A", none, 0x41},
        {"uni0041", none, 0x41},
        {"u0041", none, 0x41},
        {"u1F600", none, 0},
        {"A.sc", none, 0},
        {"A.sc", suffix, 0x41},
        {"a1", none, 0},
        {"a1", dingbats, 0x2701},
        {"7", none, 0},
        {"7", digits, 0x37},
        {"controlACK", none, 6},
        {"controlACK", range, 0},
        {"unicorn", none, 0},
        {"zukatakana", none, 12474},
        {"a206", dingbats, 0x2770},
        {"dalethatafpatah", none, 1491},
    };
    for (const auto& c : cases) {
        uint32_t value = 0;
        bool found = getUnicodeForGlyphName(c.name, value, c.options & range, c.options & digits, c.options & suffix,
                                            c.options & dingbats);
        // A name without a meaning counts as 0, whatever the call left in value.
        EXPECT_EQ(found ? value : 0, c.value) << c.name << " " << c.options;
    }
    CEDLString name;
    EXPECT_TRUE(getGlyphNameForUnicode(0x2126, name, true) && name == "Ohm");
    // With false as the last argument, a name may be made up from the character's number. With
    // true only known names count, so the same character has none in the last check.
    EXPECT_TRUE(getGlyphNameForUnicode(0x1f600, name, false) && name == "uni1F600");
    EXPECT_TRUE(getGlyphNameForUnicode(0x27e8, name, false) && name == "uni27E8") << "few readers know TeX's name";
    EXPECT_FALSE(getGlyphNameForUnicode(0x1f600, name, true));
}

TEST(GlyphSubstitution, comesBackAsWritten) {
    Font::TTGSUBTable table, read;
    auto& script = table.scripts.emplace_back();
    script.tag = 1;
    script.hasDefaultLangSys = true;
    script.defaultLangSys.featureIndices = {0, 1};
    // The required feature 3 doesn't exist, as there are only two. Here it is just a number that
    // must come back unchanged, which is checked after reading.
    script.langSysRecords.push_back({7, {3, {1}}});
    table.features = {{0x76657274, {0}}, {0x68776964, {1}}}; // 'vert', 'hwid'
    table.lookups.resize(3);
    table.lookups[0].subTables = {{{5, 6}, {9, 1}}};
    table.lookups[1].subTables = {{{1, 2}}, {{4, 5}}};
    table.lookups[2].lookupType = 4;
    ASSERT_TRUE(table.pack(dizBigEndian));
    CEDLString bytes(reinterpret_cast<const char*>(table.getStorage()), size_t(table.getPackedSize()));
    auto unpack = [&](size_t length) {
        return read.unpack(dizBigEndian, reinterpret_cast<const uint8_t*>(bytes.data()), uint32_t(length));
    };
    // A table cut short at any length must be refused, and reading it must not go past the given
    // end.
    for (size_t length = 0; length < bytes.size(); ++length)
        EXPECT_FALSE(unpack(length)) << length;
    ASSERT_TRUE(unpack(bytes.size()));
    EXPECT_EQ(read.lookups[1].subTables, table.lookups[1].subTables);
    EXPECT_EQ(read.scripts[0].langSysRecords[0].langSys.requiredFeatureIndex, 3);

    // Glyph 4 has no vertical form, but lookup 1 makes it 5 for half width. For both, half width
    // has to come first: 4 becomes 5, and lookup 0 then turns 5 into 6. The other way round it
    // would stop at 5. All forms start as wanted, so the false below was set by the call.
    Font::CGlyphForm vertical{true}, narrow{true}, both{true};
    applyVerticalAndHalfWidthSubstitutions(4, vertical, narrow, both, read);
    EXPECT_FALSE(vertical.wanted);
    EXPECT_TRUE(narrow.wanted && narrow.glyph == 5);
    EXPECT_TRUE(both.wanted && both.glyph == 6);
    table.lookups[0].subTables[0].clear();
    // The substitutes alone take 40000 * 2 = 80000 bytes, and the table's offsets have 16 bits and
    // reach only 65535. pack must report failure and not write offsets that have wrapped.
    for (int i = 0; i < 40000; ++i)
        table.lookups[0].subTables[0][uint16_t(i)] = 1;
    EXPECT_FALSE(table.pack(dizBigEndian));
}

} // namespace DIZ

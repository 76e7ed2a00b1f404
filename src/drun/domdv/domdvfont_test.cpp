/*
 * Draws one-page PDF documents whose fonts are embedded, drawn by procedures or missing, and
 * checks which fonts, glyphs, names and texts arrive in the page model. A test puts a font
 * dictionary and a program together, often after altering some bytes of an installed font, and
 * hands them to drawPdf. It then collects the glyph runs of the page with runsOf and looks at
 * their fonts and characters. Some tests open the font's stream again as a file of its own, so
 * that what was written is compared with what the run claims. Two tests of character maps need no
 * page.
 */
#include "drun/domdv/domdvtest.h"
#include "drun/domdv/domdvtounicode.h"

#include "common/font/cfffont.h"
#include "common/font/otfcompleter.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/resources/domsfnt.h"
#include "rip/fonts/bytes.h"
#include "rip/fonts/cff/testfont.h"
#include "platform/testhost.h"

#include <fstream>

namespace DrunVexa {
namespace {

using namespace DIZ;

// Hides tables of a TrueType font without moving a byte: the last letter of the tag is
// overwritten, so that "cmap" becomes "cma_" and readers no longer find it, while lengths and
// offsets stay right. The first match is taken to be the entry in the table directory, which
// stands at the start of the file. A tag has to occur in the font, as the result of find is used
// unchecked. With an empty list the font comes back as it is.
std::string trueTypeWithout(std::initializer_list<const char*> tags) {
    std::string font = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    for (const char* tag : tags)
        font[font.find(tag) + 3] = '_';
    return font;
}

bool passesSanitiser(const shared_ptr<IDOMFont>& font) {
    CEDLString bytes;
    IInputStream::readAllToString(font->getStream(), bytes);
    const std::string path = testing::TempDir() + "domdvfont" + std::to_string(getpid());
    // The stream is a temporary object, so the file is flushed and closed at the end of this
    // statement, before the command reads it.
    std::ofstream(path, std::ios::binary) << bytes;
    // The status is kept in s because that of rm would take its place. If the tool isn't
    // installed, the shell's status isn't 0 either, and the font counts as failed.
    return std::system(("ots-sanitize " + path + " >/dev/null; s=$?; rm " + path + "; exit $s").c_str()) == 0;
}

// The runs come in the order of the walk, on which tests rely that ask for runs by their index or
// compare a list of texts.
std::vector<shared_ptr<IDOMGlyphs>> runsOf(IDOMNode& page) {
    std::vector<shared_ptr<IDOMGlyphs>> runs;
    page.walkTree(
        [&](const shared_ptr<IDOMNode>& node) {
            if (const auto run = dynamicCast<IDOMGlyphs>(node))
                runs.push_back(run);
            return true;
        },
        false, false);
    return runs;
}

using DOMDeviceFontTest = CDOMDeviceTest;

TEST_F(DOMDeviceFontTest, programsBecomeCompleteFontsWithTheSameGlyphs) {
    // Both are insides of a dictionary; draw puts the brackets around them. They share the
    // descriptor, which is object 7. The composite one has no ToUnicode, so that its text has to
    // come from the Japan1 collection.
    const std::string
        simple = "/Encoding/WinAnsiEncoding/BaseFont/ABCDEF+Some/FontDescriptor 7 0 R",
        composite = "/Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</DW 602/BaseFont/ABCDEF+Some/CIDSystemInfo"
                    "<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor 7 0 R>>]";
    const std::string type1 = platform::read_bytes("/usr/share/fonts/type1/urw-base35/C059-Bold.t1");
    // Gives a Type 1 program another font matrix: 0.002 makes an em of 1 / 0.002 = 500 units. Only
    // the readable part before eexec is changed. The new scale must be five characters long, which
    // keeps the position of eexec, and must differ from 0.001, as the search goes on from the same
    // place and would find it again without end. Once nothing is left, find returns npos, which
    // isn't less than that position.
    const auto withScale = [&type1](const char* scale) {
        std::string changed = type1;
        for (size_t at = 0; (at = changed.find("0.001", at)) < changed.find("eexec");)
            changed.replace(at, 5, scale);
        return changed;
    };
    // The last three fields tell what the written font should have: glyph names, a CID map, and a
    // descriptor in the PostScript part. In Japan1 the space has CID 1, so the CID 0x33 = 51
    // stands for 0x20 + 50 = 0x52, an R, whatever the glyph of that number looks like. The other
    // CID, 0x2bc, is the 700 for which the triangle is made.
    const struct {
        const char* name;
        std::string dictionary, program;
        const char* text;
        char32_t character;
        bool hasNames, hasCIDMap, hasDescriptor;
    } cases[] = {
        {"Type 1", simple, type1, "(R)", 'R', true, false, true},
        {"Type 1 with an em of 500 units", simple, withScale("0.002"), "(R)", 'R', true, false, true},
        {"Type 1 with an em of one unit", simple, withScale("1.000"), "(R)", 'R', true, false, true},
        {"OpenType", simple, platform::read_bytes("/usr/share/fonts/opentype/urw-base35/C059-Bold.otf"), "(R)", 'R',
         true, false, true},
        {"TrueType", simple, platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf"), "(R)", 'R',
         true, false, false},
        {"TrueType without widths", simple, trueTypeWithout({"hhea"}), "(R)", 'R', true, false, false},
        {"TrueType by CID", composite, trueTypeWithout({"cmap", "name", "post", "OS/2"}), "<0033>", 'R', false, true,
         false},
        {"CFF by CID", composite, rip::cid_keyed_triangle("Japan1", 700), "<02bc>", U'\uff1e', false, false, false},
    };
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(m_root.get());
    // The first string holds the page's resources and the next ones become objects 6, 7 and 8,
    // which is what the references in the dictionaries count on.
    const auto draw = [this](const auto& c) {
        return drawPdf(std::string("BT /F 10 Tf ") + c.text + " Tj ET",
                       {"<</Font<</F 6 0 R>>>>", "<<" + c.dictionary + ">>",
                        "<</Flags 34/ItalicAngle -12.5/FontFile3 8 0 R>>", "stream \n" + c.program});
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const shared_ptr<IDOMFixedPage> page = draw(c);
        ASSERT_TRUE(page) << m_messages;
        const auto runs = runsOf(*page);
        ASSERT_EQ(runs.size(), 1U);
        const auto font = dynamicCast<IDOMFontOpenType>(runs[0]->getFont());
        EXPECT_TRUE(font->isEmbedded() && font->isSubset());
        // 34 is 2 + 32, the bits for serifs and for a nonsymbolic font, taken over from the
        // descriptor.
        EXPECT_EQ(font->getDescriptorFlags(), 34);
        EXPECT_EQ(bool(font->getCIDMap()), c.hasCIDMap);
        EXPECT_TRUE(passesSanitiser(font));
        CEDLString bytes; // What the descriptor says is there for PostScript interpreters, too.
        IInputStream::readAllToString(font->getStream(), bytes);
        EXPECT_EQ(bytes.find("/FontDescriptor << /Flags 34 /ItalicAngle -12.500000        >> def") != CEDLString::npos,
                  c.hasDescriptor);

        // From here on the written bytes are read as a font of their own. A glyph number that held
        // only for the program in the PDF would fail the lookup by character below.
        const shared_ptr<IDOMFontOpenType> file = IDOMFontOpenType::create(m_root.get(), font->getStream());
        EXPECT_EQ(font->getFsType(0), file->getFsType(0));
        const IDOMGlyph::Data shown = runs[0]->getGlyphData()[0];
        EXPECT_EQ(shown.characters, CEDLU32String(1, c.character));
        EXPECT_EQ(library->getGlyphForUnicode(file, 0, c.character), shown.glyphIndex);
        EXPECT_EQ(library->hasGlyphNames(file, 0), c.hasNames);
        // The subset prefix of six letters and a plus sign doesn't belong to the name.
        EXPECT_EQ(file->getPostScriptName(m_root.get(), 0), "Some");
        const IDOMGlyph::Data written = library->getGlyphMetrics(file, 0, shown.glyphIndex);
        // This rules out that the next check passes for two empty rectangles.
        EXPECT_GT(shown.bounds.height, 0.5);
        EXPECT_EQ(written.bounds, shown.bounds);
        EXPECT_NEAR(written.nominalAdvance, shown.nominalAdvance, 1e-3);
        // Bounds are in ems. A capital of roughly 0.7 em becomes 1.4 high with the scale of 0.002
        // and about 700 with 1.000. The first two stay below 10 and are expected in an em of 1000
        // units; the last is expected in one of 16, the least that OpenType allows. Fonts with
        // TrueType outlines have no such table and are passed over.
        if (file->getFontOpenTypeTableAccessor(0)->hasTable(Font::tagOf("CFF ")))
            EXPECT_EQ(library->getUnitsPerEm(file, 0), shown.bounds.height < 10 ? 1000U : 16U);

        // The variable holds until the end of this round, so this has to come after the checks
        // that expect a map. The page is drawn anew because the first one has its font already.
        const platform::scoped_environment setting("VEXA_DONT_GENERATE_OTF_CIDMAP", "1");
        EXPECT_FALSE(dynamicCast<IDOMFontOpenType>(runsOf(*draw(c))[0]->getFont())->getCIDMap());
    }
}

// Some writers leave out the matrix of 0.001, although the font's other one is 1.
TEST_F(DOMDeviceFontTest, glyphsWithoutTheUsualMatrixHaveTheirSize) {
    // The identity goes to one of the two places in turn, and zeros to the other. Neither round
    // mentions 0.001, yet the triangle must come out 0.7 em high; with a unit taken for an em it
    // would be a thousand times as high.
    const rip::rip_matrix none{0, 0, 0, 0, 0, 0}, one = rip::identity_matrix;
    for (const auto& [top, part] : {std::pair{one, none}, {none, one}}) {
        const shared_ptr<IDOMFixedPage> page =
            drawPdf("BT /F 10 Tf <02bc> Tj ET",
                    {"<</Font<</F 6 0 R>>>>",
                     "<</Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</CIDSystemInfo<</Registry(Adobe)"
                     "/Ordering(Japan1)/Supplement 2>>/FontDescriptor 7 0 R>>]>>",
                     "<</Flags 34/FontFile3 8 0 R>>", "stream \n" + rip::cid_keyed_triangle("Japan1", 700, top, part)});
        ASSERT_TRUE(page) << m_messages;
        EXPECT_NEAR(runsOf(*page).at(0)->getGlyphData()[0].bounds.height, 0.7, 0.01);
    }
}

TEST_F(DOMDeviceFontTest, mastersAreBlendedForThoseWhoCannot) {
    constexpr uint8_t program[] = {
        1,   0,   4,   1,   0,   1,   1,   1,   2,  'M',     // the header and a name
        0,   1,   1,   1,   16,                              // the dictionary:
        141, 189, 12,  24,  139, 139, 239, 140, 12, 25,      // 2 masters, at 50 on an axis from 0 to 100
        173, 17,  139, 173, 18,                              // the places of the glyphs and of no private values
        0,   0,   0,   0,   0,   2,   1,   1,   2,  15,  14, // no strings or subroutines; .notdef
        139, 139, 21,  239, 247, 192, 140, 16,  6,  249, 80, 7, 14}; // a triangle 100 wide, and 400 at the axis's end
    const shared_ptr<IDOMFixedPage> page =
        drawPdf("BT /F 10 Tf ( ) Tj ET",
                {"<</Font<</F 6 0 R>>>>", "<</Subtype/MMType1/Encoding/WinAnsiEncoding/FontDescriptor 7 0 R>>",
                 "<</Flags 32/FontFile3 8 0 R>>", "stream \n" + std::string(std::begin(program), std::end(program))});
    ASSERT_TRUE(page) << m_messages;
    const shared_ptr<IDOMGlyphs> run = runsOf(*page).at(0);
    // The outline is taken from the font that the run refers to, as that one must hold the blended
    // shape itself: whoever reads it later may know nothing of masters.
    const Rect bounds =
        IFontLibrary::create(m_root.get())
            ->getGlyphOutline(run->getFont(), run->getFontFaceIndex(), run->getGlyphData()[0].glyphIndex)
            ->getBounds(true);
    // Halfway along the axis the width is (100 + 400) / 2 = 250 units, which is 0.25 em. The first
    // master alone would give 0.1.
    EXPECT_NEAR(bounds.width, 0.25, 1e-3);
    EXPECT_NEAR(bounds.height, 0.7, 1e-3);
}

TEST_F(DOMDeviceFontTest, codesOfFourBytesHaveTheirText) {
    // The range is written with three bytes but asked for with four, so a code must be found by
    // its value even if its length differs. It starts at 0x42 with 0x61, an a; 0x43 is one further
    // and gives b.
    const shared_ptr<CDomDvToUnicode> map = new CRCObjectSingle<CDomDvToUnicode>(
        "1 beginbfchar <00000041> <0058> endbfchar 1 beginbfrange <000042> <ffffff> <0061> endbfrange", false);
    EXPECT_EQ(map->lookupUnicode(0x41, 4), U"X");
    EXPECT_EQ(map->lookupUnicode(0x43, 4), U"b");
}

TEST_F(DOMDeviceFontTest, codesOfOneValueAreToldApartByTheirLength) {
    // 0x20 is listed with both lengths, and the length decides between the space and the X. 0x41
    // is listed with one byte alone, and a question with two bytes still gets that entry.
    const shared_ptr<CDomDvToUnicode> map =
        new CRCObjectSingle<CDomDvToUnicode>("3 beginbfchar <0020> <0058> <20> <0020> <41> <0041> endbfchar", false);
    EXPECT_EQ(map->lookupUnicode(0x20, 1), U" ");
    EXPECT_EQ(map->lookupUnicode(0x20, 2), U"X");
    EXPECT_EQ(map->lookupUnicode(0x41, 2), U"A");
}

// The character table of the font still tells where the letter was before others were left out.
TEST_F(DOMDeviceFontTest, postScriptOutlinesAreFoundByName) {
    const shared_ptr<IDOMFontOpenType> whole = IDOMFontOpenType::create(
        m_root.get(), IInputStream::createFromFile(m_root.get(), "/usr/share/fonts/opentype/urw-base35/C059-Bold.otf"));
    constexpr uint32_t tag = Font::tagOf("CFF ");
    const auto table = readTableBlob(whole->getFontOpenTypeTableAccessor(0), tag);
    CCFFFont program;
    program.initFromData({reinterpret_cast<const char*>(table->getStorage()), size_t(table->getPackedSize())});
    program.clearGlyphs();
    // The order of adding gives the numbers: .notdef is 0, A is 1 and B is 2. The glyphs share one
    // program, so nothing but the names and the character table can tell them apart.
    for (const char* name : {".notdef", "A", "B"})
        program.addGlyph("\x0e", name);
    const CEDLString written = program.write();
    CFontParts parts;
    parts.tables[tag] = {reinterpret_cast<const uint8_t*>(written.data()), written.size()};
    parts.glyphs.resize(3, {500, 0, 0, 0, 500, 500});
    // This contradicts the names on purpose: the table sends A to glyph 2, where B is. Whoever
    // trusts it gets 2, and whoever goes by the name gets 1.
    parts.characters = {{'A', 2}, {'B', 1}};
    const CEDLString file = completeOpenTypeFont(parts);
    // The name has to win both when the document gives an encoding and when it leaves that to the
    // font.
    for (const char* encoding : {"/Encoding/WinAnsiEncoding", ""}) {
        const shared_ptr<IDOMFixedPage> page =
            drawPdf("BT /F 10 Tf (A) Tj ET",
                    {"<</Font<</F 6 0 R>>>>", std::string("<</FontDescriptor 7 0 R") + encoding + ">>",
                     "<</Flags 32/FontFile3 8 0 R>>", "stream \n" + std::string(file.begin(), file.end())});
        ASSERT_TRUE(page) << m_messages;
        EXPECT_EQ(runsOf(*page).at(0)->getGlyphData()[0].glyphIndex, 1) << encoding;
    }
}

TEST_F(DOMDeviceFontTest, namesThatTellNothingLeaveTheProgramsOwn) {
    // The codes 65 to 67 get these names in turn. foo is no known name, g37 repeats neither 66 nor
    // its hexadecimal 42, and D835 is half of a surrogate pair, which is no character. The text
    // therefore has to come from the program's own table.
    const shared_ptr<IDOMFixedPage> page =
        drawPdf("BT /F 10 Tf (ABC) Tj ET",
                {"<</Font<</F 6 0 R>>>>",
                 "<</Subtype/TrueType/BaseFont/ABCDEF+Dingbats/FontDescriptor 7 0 R"
                 "/Encoding<</Differences[65/foo/g37/uniD835]>>>>",
                 "<</Flags 4/FontFile2 8 0 R>>",
                 "stream \n" + platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf")});
    ASSERT_TRUE(page) << m_messages;
    std::u32string text;
    for (const auto& run : runsOf(*page))
        for (const IDOMGlyph::Data& glyph : run->getGlyphData())
            text.append(glyph.characters.begin(), glyph.characters.end());
    EXPECT_EQ(text, U"ABC");
}

TEST_F(DOMDeviceFontTest, namesThatRepeatTheCodeTellTheCharacter) {
    // G41 is the code 65 in hexadecimal, while g0066 and G67 are the codes 66 and 67 in decimal.
    // G99 belongs to the code 68 and matches it in neither way. a130 does repeat its code, octal
    // 202, but U+0082 is a control character. These last two show up as blanks.
    const shared_ptr<IDOMFixedPage> page = drawPdf(
        "BT /F 10 Tf (ABCD\\202) Tj ET",
        {"<</Font<</F 6 0 R>>>>",
         "<</Type/Font/Subtype/Type3/FontBBox[0 0 8 8]/FontMatrix[0.1 0 0 0.1 0 0]/FirstChar 65/Widths[10 10 10 10]"
         "/Encoding<</Differences[65/G41/g0066/G67/G99 130/a130]>>"
         "/CharProcs<</G41 7 0 R/g0066 7 0 R/G67 7 0 R/G99 7 0 R/a130 7 0 R>>/Resources<<>>>>",
         "stream \n10 0 0 0 8 8 d1 0 0 8 8 re f"});
    ASSERT_TRUE(page) << m_messages;
    CEDLU32String text;
    for (const auto& run : runsOf(*page))
        for (const IDOMGlyph::Data& glyph : run->getGlyphData())
            text += glyph.characters;
    EXPECT_EQ(text, U"ABC  ");
}

// It would be a blank among the others. Where all are unknown, there is no text that it could part. A line of blanks
// alone has a text, too: PDF/A asks for one.
TEST_F(DOMDeviceFontTest, unknownLettersAreMarkedAmongKnownOnes) {
    // The Identity collection tells nothing of characters, so ToUnicode is the one source of text
    // for this font.
    const std::string composite =
        "/Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)"
        "/Supplement 0>>/FontDescriptor 7 0 R>>]";
    const std::string simple = "/Subtype/Type1/Encoding<</Differences[65/A 98/Zqxyvw]>>/FontDescriptor 7 0 R";
    // The new name is as long as the old one, so the offsets in the font stay valid.
    std::string oddName = platform::read_bytes("/usr/share/fonts/opentype/urw-base35/C059-Roman.otf");
    oddName.replace(oddName.find("Abreve"), 6, "Zqxyvw");
    // The map gives A for 24 and leaves out 25. U+0000 for 26 and the noncharacter U+FFFE for 27
    // count as no text, and of the two characters for 28 only the B remains. Without a map no
    // letter is known, and none is marked. Glyph 3 is blank and stands alone, so it gives a space.
    // In the simple font, the name for b tells nothing although the program has a glyph of that
    // name.
    const struct {
        std::string dictionary, program, shown;
        CEDLU32String text;
    } cases[] = {{composite + "/ToUnicode 9 0 R", trueTypeWithout({}), "<00240025>", U"A\ufffd"},
                 {composite, trueTypeWithout({}), "<00240025>", U""},
                 {composite + "/ToUnicode 9 0 R", trueTypeWithout({}), "<0003>", U" "},
                 {composite + "/ToUnicode 9 0 R", trueTypeWithout({}), "<00240026>", U"A\ufffd"},
                 {composite + "/ToUnicode 9 0 R", trueTypeWithout({}), "<00270028>", U"\ufffdB"},
                 {simple, oddName, "(Ab)", U"A\ufffd"}};
    for (const auto& [dictionary, program, shown, text] : cases) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(
            "BT /F 10 Tf " + shown + " Tj ET",
            {"<</Font<</F 6 0 R>>>>", "<<" + dictionary + ">>", "<</Flags 4/FontFile2 8 0 R>>", "stream \n" + program,
             "stream \n4 beginbfchar <24> <0041> <26> <0000> <27> <FFFE> <28> <00420000> endbfchar"});
        ASSERT_TRUE(page) << m_messages;
        CEDLU32String found;
        for (const IDOMGlyph::Data& glyph : runsOf(*page).at(0)->getGlyphData())
            found += glyph.characters;
        EXPECT_EQ(found, text);
    }
}

// A letter keeps its text in a font of its own, also beside an empty .notdef, which written PDF leaves out. The gap
// tells of a space, which must not part the line.
TEST_F(DOMDeviceFontTest, lettersThatAnEmbeddedFontLacksKeepTheirText) {
    const std::string font = trueTypeWithout({});
    std::string withEmptyNotdef = font;
    const std::span bytes(reinterpret_cast<const uint8_t*>(font.data()), font.size());
    // An entry of the table directory has the tag, a checksum and then the offset, so the offset
    // is 8 bytes after the tag's start.
    const size_t loca = rip::be32_at(bytes, font.find("loca") + 8);
    // Glyph 0 extends from the first entry to the second. With the second copied over the first,
    // its length is 0. Entries of four bytes are assumed, as this font has them.
    withEmptyNotdef.replace(loca, 4, font, loca + 4, 4);
    // The map has two bytes for each CID, and 0x1e002 = 2 * (0xf000 + 1) is just enough to reach
    // CID 0xf000. That one stays 0, the .notdef.
    std::string glyphZero(0x1e002, '\0'); // This map gives it to the letter.
    // Numbers in the map are big-endian, so the low byte is the second one. CID 0x24 keeps its
    // glyph 0x24.
    glyphZero[2 * 0x24 + 1] = 0x24;
    // The field glyphs follows directly on the key CIDToGIDMap, hence the space before the
    // reference. With Identity, CID 0xf000 asks for a glyph number that the font doesn't have;
    // with the map, it asks for the empty .notdef. The letter y gets a run between the two others,
    // but a space leaves both in one run.
    const struct {
        std::string program, character, glyphs;
        std::vector<CEDLU32String> texts;
    } cases[] = {{font, "0079", "/Identity", {U"A", U"y", U"A"}},
                 {withEmptyNotdef, "0079", "/Identity", {U"A", U"y", U"A"}},
                 {withEmptyNotdef, "0079", " 10 0 R", {U"A", U"y", U"A"}},
                 {font, "0020", "/Identity", {U"AA"}}};
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(m_root.get());
    for (const auto& [program, character, glyphs, texts] : cases) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(
            "BT /F 10 Tf <0024f0000024> Tj ET",
            {"<</Font<</F 6 0 R>>>>",
             "<</Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</CIDSystemInfo<</Registry(Adobe)/Ordering"
             "(Identity)/Supplement 0>>/FontDescriptor 7 0 R/DW 600/CIDToGIDMap" +
                 glyphs + ">>]/ToUnicode 9 0 R>>",
             "<</Flags 4/FontFile2 8 0 R>>", "stream \n" + program,
             "stream \n2 beginbfchar <24> <0041> <f000> <" + character + "> endbfchar", "stream \n" + glyphZero});
        ASSERT_TRUE(page) << m_messages;
        std::vector<CEDLU32String> found;
        for (const auto& run : runsOf(*page)) {
            // There is an entry for each run, so the comparison at the end also tells where the
            // line was parted.
            found.emplace_back();
            const shared_ptr<IDOMFontOpenType> file =
                IDOMFontOpenType::create(m_root.get(), dynamicCast<IDOMFontOpenType>(run->getFont())->getStream());
            for (const IDOMGlyph::Data& glyph : run->getGlyphData()) {
                found.back() += glyph.characters;
                // A reader would take what its width lacks for a space.
                EXPECT_NEAR(library->getGlyphMetrics(file, 0, glyph.glyphIndex).nominalAdvance, 0.6, 0.01);
            }
        }
        EXPECT_EQ(found, texts);
    }
}

// The same holds for a simple font, whose program may call the letter by another name.
TEST_F(DOMDeviceFontTest, lettersThatASimpleFontLacksKeepTheirText) {
    // In Adobe's glyph list, afii57664 is the Hebrew alef, U+05D0. The Latin program can't show
    // it, so the line goes to another font for one letter and back again.
    const shared_ptr<IDOMFixedPage> page =
        drawPdf("BT /F 10 Tf (ABA) Tj ET",
                {"<</Font<</F 6 0 R>>>>",
                 "<</Type/Font/Subtype/Type1/Encoding<</Differences[66/afii57664]>>/FontDescriptor 7 0 R>>",
                 "<</Flags 32/FontFile 8 0 R>>",
                 "stream \n" + platform::read_bytes("/usr/share/fonts/type1/urw-base35/P052-Roman.t1")});
    ASSERT_TRUE(page) << m_messages;
    const auto runs = runsOf(*page); // One for each font.
    ASSERT_EQ(runs.size(), 3U);
    EXPECT_EQ(runs[1]->getUnicodeString(), u"א");
}

// Drawing programs leave out the usual fonts of Windows, and name a collection of characters that nobody else knows.
TEST_F(DOMDeviceFontTest, missingFontsOfWindowsTellTheirTextByTheNumbersOfTheirGlyphs) {
    // The usual Windows fonts have their ASCII glyphs in the order of the codes, 29 lower: glyph
    // 0x24 = 36 is character 65, an A. That holds for a known name like Arial; for an unknown one,
    // the numbers tell nothing and the text stays empty.
    for (const auto& [name, text] : {std::pair{"Arial", u"ABC"}, {"Unheard", u""}}) {
        const std::string font = std::string("/BaseFont/") + name;
        const shared_ptr<IDOMFixedPage> page = drawPdf(
            "BT /F 10 Tf <002400250026> Tj ET",
            {"<</Font<</F 6 0 R>>>>",
             "<</Type/Font/Subtype/Type0" + font + "/Encoding/Identity-H/DescendantFonts[7 0 R]>>",
             "<</Type/Font/Subtype/CIDFontType2" + font +
                 "/CIDSystemInfo<</Registry(ACME)/Ordering(Plots)/Supplement 0>>/FontDescriptor<</Flags 32>>>>"});
        ASSERT_TRUE(page) << m_messages;
        const auto runs = runsOf(*page);
        ASSERT_EQ(runs.size(), 1U);
        EXPECT_EQ(runs[0]->getUnicodeString(), text);
    }
}

// Readers find the text again by the names of drawn glyphs, so names that tell no character are replaced.
TEST_F(DOMDeviceFontTest, drawnGlyphsGetNamesThatTellTheirCharacters) {
    // In the first case neither name tells a character, so the codes 65 and 66 give the names A
    // and B, while qux stays, as code 1 is no letter. In the second case eacute tells one, and
    // that is enough to keep all names, even foo.
    const std::pair<const char*, const char*> cases[] = {{"/foo/baz", "A B qux"}, {"/foo/eacute", "foo eacute qux"}};
    for (const auto& [given, expected] : cases) {
        const shared_ptr<IDOMFixedPage> page =
            drawPdf("BT /F 10 Tf (AB\\001) Tj ET", {"<</Font<</F 6 0 R>>>>",
                                                    "<</Type/Font/Subtype/Type3/FontBBox[0 0 8 8]/FontMatrix[0.1 0 0 "
                                                    "0.1 0 0]/Encoding<</Differences[1/qux 65" +
                                                        std::string(given) +
                                                        "]>>/CharProcs<</foo 7 0 R/baz 7 0 R/eacute 7 0 R/qux 7 0 "
                                                        "R>>/FirstChar 65/Widths[10 10]/Resources<<>>>>",
                                                    "stream \n10 0 0 0 8 8 d1 0 0 8 8 re f"});
        ASSERT_TRUE(page) << m_messages;
        const auto runs = runsOf(*page);
        ASSERT_EQ(runs.size(), 1U);
        const auto font = dynamicCast<IDOMType3Font>(runs[0]->getFont());
        CEDLString names;
        for (const uint16_t code : {'A', 'B', '\1'}) {
            CEDLString name;
            font->getGlyphForID(code)->getGlyphNameText(name);
            names += (names.empty() ? "" : " ") + name;
        }
        EXPECT_EQ(names, expected);
    }
}

TEST_F(DOMDeviceFontTest, textInTurnedDrawnGlyphsStaysOnItsBaseline) {
    // This matrix is a quarter turn: the width of 10 along x becomes (0, 1), straight up. The
    // advance must not follow it, or the second letter would leave the line.
    const shared_ptr<IDOMFixedPage> page =
        drawPdf("BT /F 10 Tf (AA) Tj ET",
                {"<</Font<</F 6 0 R>>>>",
                 "<</Type/Font/Subtype/Type3/FontBBox[0 0 8 8]/FontMatrix[0 0.1 -0.1 0 0 0]/Encoding<</Differences"
                 "[65/foo]>>/CharProcs<</foo 7 0 R>>/FirstChar 65/Widths[10]/Resources<<>>>>",
                 "stream \n10 0 0 0 8 8 d1 0 0 8 8 re f"});
    ASSERT_TRUE(page) << m_messages;
    const auto runs = runsOf(*page);
    ASSERT_EQ(runs.size(), 1U);
    for (const IDOMGlyph::Data& glyph : runs[0]->getGlyphData())
        EXPECT_EQ(glyph.yAdvance, 0);
}

TEST_F(DOMDeviceFontTest, drawnGlyphsKeepTheirShapeWhateverSizeComesFirst) {
    // A glyph is captured when its code is first shown, and later sizes reuse it. What a tiny
    // first size lost to rounding would therefore stay lost for the text of size 10.
    for (const std::string size : {"10", "0.001", "0.000001"}) {
        const shared_ptr<IDOMFixedPage> page =
            drawPdf("BT /F " + size + " Tf 50 50 Td (A) Tj /F 10 Tf (A) Tj ET",
                    {"<</Font<</F 6 0 R>>>>",
                     "<</Type/Font/Subtype/Type3/FontBBox[0 0 8 8]/FontMatrix[0.1 0 0 0.1 0 0]/Encoding<</Differences"
                     "[65/foo]>>/CharProcs<</foo 7 0 R>>/FirstChar 65/Widths[10]/Resources<<>>>>",
                     "stream \n10 0 0 0 8 8 d1 1 2 3 4 re f"});
        ASSERT_TRUE(page) << m_messages;
        const auto font = dynamicCast<IDOMType3Font>(runsOf(*page).at(0)->getFont());
        const Rect bounds = font->getGlyphForID('A')->getBounds(true, true);
        // The rectangle 1 2 3 4 times the matrix's 0.1 gives these four numbers, whatever the size
        // of the text was.
        EXPECT_NEAR(bounds.x, 0.1, 1e-6) << size;
        EXPECT_NEAR(bounds.y, 0.2, 1e-6) << size;
        EXPECT_NEAR(bounds.width, 0.3, 1e-6) << size;
        EXPECT_NEAR(bounds.height, 0.4, 1e-6) << size;
    }
}

TEST_F(DOMDeviceFontTest, missingFontsKeepTheirNames) {
    // Fonts A and C differ in their encoding alone, and B in its name.
    const shared_ptr<IDOMFixedPage> page =
        drawPdf("BT /A 10 Tf (a) Tj /B 10 Tf (a) Tj /C 10 Tf (a) Tj ET",
                {"<</Font<</A<</BaseFont/One>>/B<</BaseFont/Other>>/C<</BaseFont/One/Encoding/WinAnsiEncoding>>>>>>"});
    ASSERT_TRUE(page) << m_messages;
    const auto runs = runsOf(*page);
    ASSERT_EQ(runs.size(), 3U);
    const auto other = dynamicCast<IDOMFontOpenType>(runs[1]->getFont());
    EXPECT_EQ(other->getFontName(), "Other");
    EXPECT_FALSE(other->isEmbedded());
    EXPECT_TRUE(passesSanitiser(other));
    // The same object is expected, not just an equal one: one missing font gets one substitute,
    // however many dictionaries name it.
    EXPECT_EQ(runs[0]->getFont(), runs[2]->getFont());
}

TEST_F(DOMDeviceFontTest, missingSmallCapitalsAndOldFiguresAreMadeOfOrdinaryOnes) {
    // Returns an empty rectangle if there was no page or no run. Its height of 0 then fails the
    // checks below instead of crashing the test.
    const auto inkOf = [&](const CEDLString& name) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(
            "BT /A 100 Tf (a) Tj ET", {"<</Font<</A<</BaseFont/Minion/FirstChar 97/LastChar 97/Widths[600]/Encoding<<"
                                       "/Differences[97/" +
                                       name + "]>>>>>>>>"});
        const auto runs = page ? runsOf(*page) : std::vector<shared_ptr<IDOMGlyphs>>();
        return runs.empty() ? Rect() : runs[0]->getBounds(false, false);
    };
    // The small capital is the ordinary A at about 78 percent of its height, compared at the same
    // text size.
    EXPECT_NEAR(inkOf("Asmall").height / inkOf("A").height, 0.78, 0.03);
    // Without this, the next line would also hold if neither figure were drawn, as 0 equals 0.
    EXPECT_GT(inkOf("one").height, 0);
    EXPECT_EQ(inkOf("oneoldstyle").height, inkOf("one").height);
    EXPECT_EQ(m_messages, "");
}

} // namespace
} // namespace DrunVexa

/*
 * Checks the font library through its public calls, from glyph metrics and outlines over runs and
 * type 3 fonts to the packing of SFNT tables. A shared fixture opens the fonts and builds the
 * runs, and failures are compared by the code that errorOf gives for them. Several tests damage
 * the bytes of a real font and load the copy from memory, so that what the library answers can be
 * held against the sound original. The expected numbers belong to the fonts at the given paths,
 * which have to be installed.
 */
#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "common/libfont/tttables.h"

#include "controller/streams/edlstream.h"
#include "dom/paint/dombrush.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/dompath.h"
#include "dom/resources/domsfnt.h"
#include "dom/documents/domtarget.h"
#include "dom/domtest.h"
#include "common/pdfobjects/pdfobject.h"

#include <random>
#include <thread>

namespace DIZ {

namespace {

// GoogleTest builds a new fixture for each test, so each starts with its own library object and
// its own opened font. Both initializers need the factory, which comes from the base class and
// therefore exists before them.
class FontTest : public DOMTest {
protected:
    shared_ptr<IDOMFontOpenType> open(const char* file) {
        return IDOMFontOpenType::create(factory, IInputStream::createFromFile(factory, CEDLString(file)));
    }
    // `indices` has entries divided by semicolons: an optional "(characters:glyphs)", then glyph
    // index, advance and two offsets, the last three in hundredths of an em. The size of 10
    // doesn't enter the flattened glyphs, whose numbers are in ems.
    IDOMGlyphs::Data makeRun(const char16_t* text, const char* indices = "") {
        IDOMGlyphs::Data run;
        run.font = sans;
        run.unicodeString = text;
        run.indices = indices;
        run.fontRenderingEmSize = 10;
        return run;
    }
    shared_ptr<IFontLibrary> library = IFontLibrary::create(factory);
    shared_ptr<IDOMFontOpenType> sans = open("/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf");
};

} // namespace

TEST_F(FontTest, metricsNamesAndOutlines) {
    EXPECT_EQ(library->getUnitsPerEm(sans, 0), 1000u);
    EXPECT_EQ(sans->getPostScriptName(factory, 0), "NimbusSans-Regular");
    EXPECT_EQ(sans->getFileKind(), 2);
    EXPECT_EQ(sans->getFullName(factory, 0), "Nimbus Sans");
    EXPECT_EQ(library->getLineHeight(sans, 0), 1200);
    EXPECT_EQ(sans->getSourceKind(), eFontSourceFont);
    EXPECT_EQ(sans->getFontSource()->getSourceKind(), eFontSourceStream);
    uint16_t a = library->getGlyphForUnicode(sans, 0, 'A');
    IDOMGlyph::Data glyph = library->getGlyphMetrics(sans, 0, a);
    // Metrics are in ems: 0.667 is 667 of the font's 1000 units.
    EXPECT_DOUBLE_EQ(glyph.advance, 0.667);
    EXPECT_EQ(glyph.glyphName->getName(), "A");
    // This compares pointers, not text, since a name has one object in the library.
    EXPECT_EQ(glyph.glyphName, library->getGlyphName("A"));
    // The outline fills the box, y up where that is down.
    Rect outline = library->getGlyphOutline(sans, 0, a)->getBounds(true);
    // The tolerance is two of the font's 1000 units per em.
    EXPECT_NEAR(outline.height, glyph.bounds.height, 2e-3);
    EXPECT_NEAR(outline.y + outline.height, -glyph.bounds.y, 2e-3);
    // Here too pointers are compared: a font object opened a second time has to lead to the very
    // same outline.
    EXPECT_EQ(library->getGlyphOutline(sans, 0, a),
              library->getGlyphOutline(open("/usr/share/fonts/opentype/urw-base35/"
                                            "NimbusSans-Regular.otf"),
                                       0, a)); // equal data, one face
    // The two calls differ only in the last argument, so the two pixels gained in width and at the
    // top come from the emboldening.
    CGlyphBitmap plain = library->getGlyphBitmap(sans, 0, a, 50, 50, 0),
                 bold = library->getGlyphBitmap(sans, 0, a, 50, 50, 0.02);
    EXPECT_EQ(bold.width, plain.width + 2);
    EXPECT_EQ(bold.top, plain.top + 2);

    auto codes = sans->getCodeMap(0);
    // Glyph 0 is the smallest partner 'A' can have, so lower_bound stops at the first entry for
    // 'A'. This relies on the code map being sorted by character.
    auto found = std::lower_bound(codes.begin(), codes.end(), std::pair<uint32_t, uint16_t>('A', 0));
    EXPECT_EQ(found->second, a);
    EXPECT_EQ(sans->getGlyphCount(0), library->getNumGlyphs(sans, 0));
    // The file holds a single face, so 0 is the only index that it has.
    EXPECT_EQ(errorOf([&] { library->getUnitsPerEm(sans, 1); }), 2402);
    EXPECT_EQ(errorOf([&] { sans->getFontOpenTypeTableAccessor(1); }), 511);
}

// What the engine makes of a damaged glyph may lie anywhere in the font's box, and mustn't be cut off.
TEST_F(FontTest, damagedGlyphsTakeTheBoxOfTheFont) {
    const auto sound = open("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    CEDLString bytes;
    ASSERT_TRUE(IInputStream::readAllToString(sound->getStream(), bytes));
    // SFNT files are big-endian whatever the machine is, so the order is given explicitly.
    const auto word = [&](size_t at) { return dizReadUInt32(bytes.data() + at, dizBigEndian); };
    const auto table = [&](std::string_view tag) {
        // The table directory begins behind a header of 12 bytes and has entries of 16: tag,
        // checksum, offset, length. The offset is thus 8 bytes into the entry. The search ends
        // only at a match, so ask only for tables that the font has.
        size_t entry = 12;
        while (std::string_view(bytes.data() + entry, 4) != tag)
            entry += 16;
        return word(entry + 8);
    };
    const uint16_t glyph = library->getGlyphForUnicode(sound, 0, 'A');
    // The step of 4 fits the long format of "loca", with 32-bit offsets into "glyf". A glyph
    // begins with its number of contours as a big-endian 16-bit word, so 100 in the high byte
    // makes at least 100 * 256 = 25600 of them.
    bytes[table("glyf") + word(table("loca") + 4 * glyph)] = 100; // thousands of contours
    const auto font = IDOMFontOpenType::create(
        factory, IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.size()), true, false));
    const IDOMGlyph::Data metrics = library->getGlyphMetrics(font, 0, glyph);
    const CDOMIntRect box = library->getFontBBox(font, 0);
    // The advance is stored in "hmtx", which the damage didn't touch, so it has to stay right.
    EXPECT_DOUBLE_EQ(metrics.advance, library->getGlyphMetrics(sound, 0, glyph).advance);
    // The font has 2048 units per em, which turns ems back into the units of the font's box. The
    // top edge changes its sign, as y goes down in glyph metrics and up in the box.
    EXPECT_DOUBLE_EQ(metrics.bounds.width * 2048, box.width);
    EXPECT_DOUBLE_EQ(metrics.bounds.y * -2048, box.y + box.height);
}

// FreeType takes the glyphs of a font that is cut off for blank, and their text would be missing without a word.
TEST_F(FontTest, cutFontsHaveNoBlankOutlines) {
    CEDLString bytes;
    ASSERT_TRUE(
        IInputStream::readAllToString(open("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf")->getStream(), bytes));
    // The directory stands at the front of the file, so the first "glyf" found is its entry and
    // not a chance match in the data.
    const size_t entry = bytes.find("glyf");
    // Moves the table's offset to 1000 bytes before the end of the file, so that glyphs stored
    // further into the table lie behind the end.
    dizWriteUInt32(bytes.data() + entry + 8, uint32_t(bytes.size() - 1000), dizBigEndian);
    const auto font = IDOMFontOpenType::create(
        factory, IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.size()), true, false));
    const uint16_t glyph = library->getGlyphForUnicode(font, 0, 'A');
    // Only the outline fails. The metrics of the same glyph still answer, with a box that isn't
    // empty.
    EXPECT_EQ(errorOf([&] { library->getGlyphOutline(font, 0, glyph); }), errFontProcessing);
    EXPECT_GT(library->getGlyphMetrics(font, 0, glyph).bounds.width, 0);
}

// The second and the third are made of others, which have vertical metrics of their own.
TEST_F(FontTest, sidewaysGlyphsStandInLine) {
    const auto font = open("/usr/share/fonts/truetype/droid/DroidSansFallbackFull.ttf");
    for (const uint32_t character : {0x672c, 0x5b57, 0x6f22}) {
        const uint16_t glyph = library->getGlyphForUnicode(font, 0, character);
        const IDOMGlyph::Data metrics = library->getSidewaysMetrics(font, 0, glyph);
        // All three characters have to get the same offset, 220 of the font's 256 units per em,
        // and advance by a full em. Otherwise they would stand out of line with each other in a
        // column.
        EXPECT_DOUBLE_EQ(metrics.uOffset, 220.0 / 256) << character;
        EXPECT_DOUBLE_EQ(metrics.advance, 1) << character;
    }
}

TEST_F(FontTest, runsBecomeGlyphs) {
    // Without indices each character gets its glyph and its advance from the font, so no advance
    // counts as adjusted.
    auto glyphs = library->makeFlattenedGlyphs(makeRun(u"AB"));
    ASSERT_EQ(glyphs.size(), 2u);
    EXPECT_EQ(glyphs[1].characters, U"B");
    EXPECT_FALSE(glyphs[1].advanceAdjusted);

    // "(2:1)" joins two characters into one glyph: "fi" becomes glyph 36 with an advance of 50 /
    // 100 = 0.5 em and offsets of 0.1 and 0.2. No entry is left for the "A", which is looked up in
    // the font.
    glyphs = library->makeFlattenedGlyphs(makeRun(u"fiA", "(2:1)36,50,10,20"));
    ASSERT_EQ(glyphs.size(), 2u);
    EXPECT_EQ(glyphs[0].characters, U"fi");
    EXPECT_EQ(glyphs[0].glyphIndex, 36);
    EXPECT_DOUBLE_EQ(glyphs[0].advance, 0.5);
    EXPECT_FLOAT_EQ(float(glyphs[0].vOffset), 0.2f);
    EXPECT_EQ(glyphs[1].characters, U"A");

    // One character becomes two glyphs, and the second entry belongs to the same cluster. The
    // first glyph carries no character, so the text isn't counted twice.
    glyphs = library->makeFlattenedGlyphs(makeRun(u"a", "(1:2)5;6"));
    ASSERT_EQ(glyphs.size(), 2u);
    EXPECT_TRUE(glyphs[0].characters.empty());

    // From right to left the pen goes back by the advance.
    IDOMGlyphs::Data run = makeRun(u"A");
    // Odd levels run from right to left, even ones from left to right.
    run.bidiLevel = 1;
    glyphs = library->makeFlattenedGlyphs(run);
    EXPECT_DOUBLE_EQ(glyphs[0].advance, -0.667);
    // The glyph is also shifted left by its advance, so that it ends where the pen stood before.
    EXPECT_DOUBLE_EQ(glyphs[0].uOffset, -0.667);
    run.bidiLevel = 0;
    run.styleSimulations = IDOMGlyphs::eStyleBold;
    // Simulated bold widens the advance by 0.02 em: 0.667 + 0.02 = 0.687.
    EXPECT_DOUBLE_EQ(library->makeFlattenedGlyphs(run)[0].advance, 0.687);

    EXPECT_EQ(errorOf([&] { library->makeFlattenedGlyphs(makeRun(u"", "1;;2")); }), 508); // no character to ask for
    // Three entries ask for more characters than the text has. The next run fails on its syntax,
    // and the one after it is well formed but names a glyph beyond the end of the font. A result
    // of 0 means that nothing was thrown.
    EXPECT_EQ(errorOf([&] { library->validateGlyphs(makeRun(u"A", "1;2;3")); }), 508);
    EXPECT_EQ(errorOf([&] { library->validateGlyphs(makeRun(u"AB", "(x)1")); }), 508);
    EXPECT_EQ(errorOf([&] { library->validateGlyphs(makeRun(u"AB", "1;60000")); }), 2402);
    EXPECT_EQ(errorOf([&] { library->validateGlyphs(makeRun(u"AB", "1;2")); }), 0);
}

TEST_F(FontTest, glyphNodes) {
    auto black = IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0), 0.5f);
    auto run = IDOMGlyphs::create(factory, u"AVA", 10, {100, 50}, black, sans);
    Rect bounds = run->getBounds(true, true);
    EXPECT_GT(bounds.x, 99.9);
    // The baseline is at y = 50 and y goes down, so capitals about 7.3 high reach up to 42.7.
    // Three letters of about 0.667 em at size 10 make the width of 20.
    EXPECT_NEAR(bounds.y, 42.7, 0.1);
    EXPECT_NEAR(bounds.width, 20, 0.3);

    // The path has the same place; so have the parts.
    const shared_ptr<IDOMPathGeometry> outlines = run->toPathNode()->getGeometry();
    Rect path = outlines->getBounds(true);
    EXPECT_NEAR(path.x, bounds.x, 0.02);
    EXPECT_NEAR(path.y, bounds.y, 0.02);
    EXPECT_NEAR(path.width, bounds.width, 0.04);
    // TrueType outlines keep their quadratic curves, and can be edited.
    const shared_ptr<IDOMPathFigure> first = outlines->getFigures()[0];
    EXPECT_TRUE(first->isClosed() && first->isFilled());
    first->clearSegments();
    outlines->clearFigures();
    EXPECT_EQ(outlines->getNumFigures(), 0u);
    const auto trueType = open("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    const auto round = IDOMGlyphs::create(factory, u"o", 10, {0, 0}, black, trueType)->toPathNode()->getGeometry();
    EXPECT_EQ(round->getFigures()[0]->getSegments()[0]->getSegmentType(), eSegmentPolyQuadraticBezier);
    auto parts = run->split();
    EXPECT_EQ(parts->getNodeType(), eNodeCanvas); // takes over the fill's opacity
    Rect together = parts->getBounds(true, true);
    EXPECT_NEAR(together.width, bounds.width, 1e-6);
    EXPECT_EQ(static_cast<IDOMGlyphs*>(parts->lastChild())->getUnicodeString(), u"A");
    // The brush's opacity of 0.5 has gone to the canvas and the parts are opaque. If each part
    // kept it, places where letters overlap would come out darker than in the unsplit run.
    EXPECT_EQ(static_cast<IDOMGlyphs*>(parts->lastChild())->getFill()->getOpacity(), 1);

    auto single = IDOMGlyphs::create(factory, u"A", 10, {0, 0}, black, sans);
    // A run of one cluster can't be split by characters and comes back as the same object. That
    // holds for one character with two glyphs too, which only splitGlyphs takes apart.
    EXPECT_EQ(single->split(), single);
    single->setIndices("(1:2)5;6");
    EXPECT_EQ(single->split(), single);
    EXPECT_NE(single->splitGlyphs(), single);

    run->setOriginX(0);
    // The bounds were asked for before the move, so this also shows that they follow a changed
    // origin: from 100 to 0 they shift by exactly 100.
    EXPECT_NEAR(run->getBounds(true, true).x, bounds.x - 100, 1e-9);
    run->setInvisible(true);
    EXPECT_EQ(run->getOpacity(), 0);
    // Both setters refuse values out of range, and the run has to be valid after the refusals.
    EXPECT_EQ(errorOf([&] { run->setStyleSimulations(IDOMGlyphs::eStyleSimulation(4)); }), 16);
    EXPECT_EQ(errorOf([&] { run->setFontRenderingEmSize(-1); }), 16);
    EXPECT_TRUE(run->hasValidGlyphs());
}

TEST_F(FontTest, type3FontsAnswerFromTheirGlyphs) {
    IDOMType3Font::Data data;
    data.factory = factory;
    data.dictionary = DrunVexa::IPDFDictionary::create(factory);
    auto box = DrunVexa::IPDFArray::create(0);
    for (double value : {0.0, -200.5, 900.0, 700.0})
        box->append(DrunVexa::IPDFObject::createNumber(value));
    data.dictionary->put("FontBBox", box);
    auto font = createFromRecord<IDOMType3Font>(factory, classid::CDOMType3Font, data);
    IDOMGlyph::Data glyph;
    glyph.glyphIndex = 7;
    glyph.characters = U"x";
    glyph.advance = 0.5;
    // Here y goes up and the box stands on the baseline. In the library's metrics y goes down, so
    // the same box has its top at -0.6.
    glyph.bounds = {0, 0, 0.4, 0.6};
    font->addGlyph(IDOMGlyph::create(factory, glyph));

    EXPECT_EQ(library->getGlyphForUnicode(font, 0, 'x'), 7);
    EXPECT_DOUBLE_EQ(library->getGlyphMetrics(font, 0, 7).bounds.y, -0.6);
    // Font boxes have whole numbers, and -200.5 is rounded outward to -201 so that nothing is cut
    // off.
    EXPECT_EQ(library->getFontBBox(font, 0).y, -201);
    // Only glyph 7 was added, so glyph 8 is unknown.
    EXPECT_EQ(errorOf([&] { library->getGlyphMetrics(font, 0, 8); }), 507);
    EXPECT_EQ(errorOf([&] { library->getGlyphOutline(font, 0, 7); }), 2);
    EXPECT_EQ(errorOf([&] { library->getUnitsPerEm(font, 1); }), 16);
    EXPECT_TRUE(library->hasGlyphNames(font, 0));
    int32_t ascender, descender;
    CEDLString names[2];
    // What a type 3 font has no answer for has to fail with the same error in each of these calls.
    // On a failure the place in this array is printed, so the order tells which call it was.
    const std::function<void()> unanswered[] = {
        [&] { library->getLineHeight(font, 0); },
        [&] { library->getAscenderDescender(font, 0, ascender, descender); },
        [&] { library->getGlyphBitmap(font, 0, 7, 50, 50, 0); },
        [&] { library->getFontNames(font, 0, names[0], names[1]); },
        [&] { library->isGlyphHintable(font, 0, 7); },
    };
    for (const auto& ask : unanswered)
        EXPECT_EQ(errorOf(ask), errUndefined) << &ask - unanswered;
    EXPECT_EQ(font->getSourceKind(), eFontSourceFont);
    EXPECT_EQ(errorOf([&] { font->getFontSource(); }), errBadFont);
    EXPECT_EQ(errorOf([&] { font->setFontSource(nullptr); }), errUnsupported);

    // Engines know it by its identity while it lives.
    uint64_t identity = font->getIdentity();
    EXPECT_EQ(IDOMType3Font::find(identity)->getGlyphs().size(), 1u);
    CEDLString program;
    ASSERT_TRUE(IInputStream::readAllToString(font->getStream(), program));
    // The program keeps the box as it was given, with -200.5 and not the rounded value.
    EXPECT_NE(program.find("/FontBBox [0 -200.5 900 700]"), CEDLString::npos) << program;
    // The cache is emptied first so that nothing in it keeps the font alive. Then `font` gives up
    // its reference, and the identity has to lead nowhere.
    library->clearFaceCache();
    font.reset();
    EXPECT_FALSE(IDOMType3Font::find(identity));
}

// A table is packed, its bytes are put into the storage of an empty one, and that is parsed and packed again.
template<class Table> void expectToComeBack(const char* tag, Table table, Table empty) {
    SCOPED_TRACE(tag);
    const uint8_t* const packed = table.pack(dizBigEndian);
    ASSERT_TRUE(packed);
    // The bytes are copied with their length, as packed tables contain zeros.
    const std::string bytes(reinterpret_cast<const char*>(packed), size_t(table.getPackedSize()));
    EXPECT_FALSE(empty.isValid());
    empty.resize(int32_t(bytes.size()));
    std::memcpy(empty.getStorage(), bytes.data(), bytes.size());
    // No data and a length of 0 ask the table to parse its own storage, which was filled just
    // before.
    ASSERT_TRUE(empty.unpack(dizBigEndian, nullptr, 0));
    const uint8_t* const again = empty.pack(dizBigEndian);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(again), size_t(empty.getPackedSize())), bytes);
    EXPECT_TRUE(empty.isValid());
}

TEST_F(FontTest, tablesComeBackAsTheyWerePacked) {
    using namespace Font;
    TTHeadTable head;
    head.magicNumber = 0x5f0f3cf5;
    head.unitsPerEm = 1000;
    head.yMin = -200;
    // Needs more than 32 bits, so a date cut to half its size would show.
    head.modified = 0x123456789a;
    expectToComeBack("head", head, TTHeadTable());
    TTMaxpTable maxp;
    maxp.version = 0x10000;
    maxp.numGlyphs = 3;
    maxp.maxComponentDepth = 2;
    expectToComeBack("maxp", maxp, TTMaxpTable());
    // Two full metrics and one lone side bearing. The table doesn't store these counts itself, so
    // the empty one has to be told them too.
    TTHmtxTable hmtx(2, 1);
    hmtx.metrics = {{500, -7}, {600, 8}};
    hmtx.extraSideBearings = {9};
    expectToComeBack("hmtx", hmtx, TTHmtxTable(2, 1));
    TTNameTable name;
    // The length is given because the UTF-16 text begins with a zero byte, which would otherwise
    // end the string.
    name.records = {{3, 1, 0x409, 4, CEDLString("\0F", 2)}, {1, 0, 0, 1, "Family"}};
    expectToComeBack("name", name, TTNameTable());
    TTPostTable post;
    post.version = 0x20000;
    // The first two names are in the standard Macintosh set and are stored as numbers; "own" isn't
    // and has to be stored as text.
    post.glyphNames = {".notdef", "A", "own"};
    expectToComeBack("post", post, TTPostTable());
    TTVORGTable vorg;
    vorg.defaultVertOriginY = 880;
    vorg.vertOriginY = {{1, -3}, {700, 12}};
    expectToComeBack("VORG", vorg, TTVORGTable());
    TTBlobTable blob(tagOf("cvt "), 0);
    EXPECT_FALSE(blob.isValid());
    blob.resize(2);
    EXPECT_FALSE(blob.unpack(dizBigEndian, nullptr, 2));
    // The size set by resize decides how much is taken: of the three bytes offered, the first two
    // are kept.
    EXPECT_TRUE(blob.unpack(dizBigEndian, reinterpret_cast<const uint8_t*>("abc"), 3) && blob.isValid());
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(blob.pack(dizBigEndian)), 2), "ab");
    TTCmapTable cmap;
    // The second character lies beyond 16 bits, so a subtable of format 4 alone couldn't hold it.
    cmap.glyphs = {{'A', 1}, {0x1f600, 2}};
    expectToComeBack("cmap", cmap, TTCmapTable());
}

TEST_F(FontTest, cmapTables) {
    Font::TTCmapTable table, read;
    for (uint16_t i = 0; i < 26; ++i)
        table.glyphs[0x41u + i] = uint16_t(36 + i);
    table.glyphs[0x1f600] = 99;
    // A character mapped to glyph 0 has to survive as an entry of its own and not be dropped as
    // missing.
    table.glyphs[0x100] = 0;
    const uint8_t* bytes = table.pack(dizBigEndian);
    ASSERT_TRUE(read.unpack(dizBigEndian, bytes, uint32_t(table.getPackedSize())));
    EXPECT_EQ(read.glyphs, table.glyphs);

    CEDLBuffer buffer;
    bool flag;
    Font::TTCmapTable::buildFormat4Subtable({}, buffer, dizBigEndian, flag);
    // Even an empty map has the closing segment: 14 bytes of header, 2 of padding and four words
    // for the segment make 24.
    EXPECT_EQ(buffer.length(), 24u);
    std::map<uint32_t, uint16_t> scattered;
    // No two of these characters are neighbours, so each needs a segment of 8 bytes. With the
    // closing one that is 8200 * 8 + 16 = 65616 bytes, more than the 16-bit length field can say.
    // The flag has to be set and the result still has to fit.
    for (uint16_t i = 1; i < 8200; ++i)
        scattered[i * 2u] = 5;
    EXPECT_TRUE(Font::TTCmapTable::buildFormat4Subtable(scattered, buffer, dizBigEndian, flag));
    EXPECT_TRUE(flag && buffer.length() <= 0xffff);

    // Damaged tables are read within their bounds, and in no time.
    std::mt19937 random(5);
    CEDLString good(reinterpret_cast<const char*>(bytes), size_t(table.getPackedSize()));
    for (int round = 0; round < 1000; ++round) {
        CEDLString damaged = good.substr(0, random() % (good.size() + 1));
        for (int i = 0; i < 4 && !damaged.empty(); ++i)
            damaged[random() % damaged.size()] = char(random());
        auto copy = std::make_unique<uint8_t[]>(damaged.size()); // for the sanitizer to watch its end
        std::memcpy(copy.get(), damaged.data(), damaged.size());
        // The result isn't checked, since some damaged tables can still be parsed. What counts is
        // that the reading stays in bounds and ends.
        read.unpack(dizBigEndian, copy.get(), uint32_t(damaged.size()));
    }
}

TEST_F(FontTest, obfuscationUndoesItself) {
    uint8_t header[32] = {1, 2, 3}, plain[32];
    std::memcpy(plain, header, 32);
    const char* name = "/Resources/00112233-4455-6677-8899-aabbccddeeff.odttf";
    obfuscateXPSFontHeader(header, name);
    // The key is the GUID in the name, applied by XOR from its last byte to its first. So byte 0
    // meets ff and byte 31 meets 00, and byte 16 meets ff again because the 16 bytes are used
    // twice.
    EXPECT_EQ(header[0], 1 ^ 0xff);
    EXPECT_EQ(header[31], 0);
    EXPECT_EQ(header[16], 0xff);
    obfuscateXPSFontHeader(header, name);
    EXPECT_EQ(std::memcmp(header, plain, 32), 0);
    // A name without a GUID gives no key, and the header stays as it is.
    obfuscateXPSFontHeader(header, "/Resources/font.odttf");
    EXPECT_EQ(std::memcmp(header, plain, 32), 0);

    obfuscateXPSFontHeader(header, name);
    const auto stream = IInputStream::createFromMemory(factory, header, 32, true, false);
    IDOMFontSourceStreamFilter::Data data;
    // The filter finds its key in the name given here, so it has to be the one that the header was
    // scrambled with.
    data.source = IDOMFontSourceFromStream::create(factory, stream, name);
    const auto source = createFromRecord<IDOMFontSource>(factory, classid::CDOMFontSourceObfuscationConverter, data);
    EXPECT_EQ(source->getSourceKind(), eFontSourceFilter);
    CEDLString bytes;
    ASSERT_TRUE(IInputStream::readAllToString(source->getStream(), bytes));
    EXPECT_EQ(bytes, CEDLString(reinterpret_cast<const char*>(plain), 32));
}

// Threads ask for all glyphs of the installed fonts; damaged fonts cost an error, not the process.
TEST_F(FontTest, manyThreadsManyFonts) {
    CEDLString bytes;
    ASSERT_TRUE(IInputStream::readAllToString(sans->getStream(), bytes));
    std::vector<std::thread> threads;
    for (unsigned seed = 0; seed < 4; ++seed)
        threads.emplace_back([&, seed] {
            // Each thread has its own generator, as one can't be shared without a lock, and its
            // own seed, so that the damage differs between threads.
            std::mt19937 random(seed);
            for (int round = 0; round < 8; ++round) {
                CEDLString damaged = bytes;
                // Round 0 leaves the font whole, so the threads ask for the same data at the same
                // time. Later rounds overwrite 20 bytes each.
                for (int i = 0; round && i < 20; ++i)
                    damaged[random() % damaged.size()] = char(random());
                auto font = IDOMFontOpenType::create(
                    factory,
                    IInputStream::createFromMemory(factory, damaged.data(), int64_t(damaged.size()), true, false));
                for (uint16_t glyph = 0; glyph < 300; ++glyph)
                    errorOf([&] {
                        library->getGlyphMetrics(font, 0, glyph);
                        library->getGlyphOutline(font, 0, glyph);
                    });
            }
        });
    for (std::thread& thread : threads)
        thread.join();
}

} // namespace DIZ

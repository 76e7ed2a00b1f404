// Text must look the same after each transform of fonts, and its fonts must be what the transform promises.
#include "transforms/fonts/cffsanitiser.h"
#include "transforms/fonts/cidsplitter.h"
#include "transforms/fonts/fontprocessor.h"
#include "transforms/fonts/fontrenamer.h"
#include "transforms/fonts/fontsupport.h"
#include "transforms/fonts/glyphnamer.h"
#include "transforms/fonts/glyphrepeater.h"
#include "transforms/fonts/hintprocessor.h"
#include "transforms/fonts/notdefprocessor.h"
#include "transforms/fonts/originzeroer.h"
#include "transforms/transformtest.h"

#include "common/font/otfpackager.h"
#include "common/font/testcff.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"
#include "controller/streams/tempstore.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/paint/domgradient.h"

#include <filesystem>
#include <functional>

using namespace DIZ;
using DIZ::Font::tagOf;

namespace DrunVexa {

namespace {

// Builds fonts and runs for the tests. Fonts come from installed files and are cut down with
// subsetOf or changed byte by byte with withTables. The usual path is then run or dressedRun,
// perhaps asClip, and transformed, which compares the pictures before and after; runsOf and fontOf
// look into the page that it returns.
class FontTransforms : public TransformTest {
protected:
    using Font = shared_ptr<IDOMFontOpenType>;
    using Page = shared_ptr<IDOMFixedPage>;
    using Tables = std::map<uint32_t, CEDLString>;

    Font fromBytes(const CEDLString& bytes) {
        return IDOMFontOpenType::create(
            factory, IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.size()), true, false));
    }
    Font open(const char* path) {
        CEDLBuffer content;
        dizReadWholeFile(path, content);
        return fromBytes(CEDLString(content.begin(), content.end()));
    }
    Font trueType() { return open("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"); }
    Font compact() { return open("/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf"); }

    // With the glyphs of the text only, numbered anew.
    Font subsetOf(const Font& font, std::u16string_view text) {
        const shared_ptr<COTFFont> model = COTFFont::create(root, font);
        COTFFont::CGlyphSet wanted(model->getNumGlyphs());
        // The set is indexed by the font's old glyph numbers. Glyph zero and the components of
        // accented letters stay as well, as glyphsGetNames shows.
        for (char16_t character : text)
            wanted[model->getGlyphForCode(character)] = true;
        COTFFont::CGlyphMap map;
        model->subsetAndRenumberGlyphs(wanted, map);
        model->finalise();
        return model->getFontStream();
    }

    // Takes the font apart, lets the callback change the raw tables, and packs them again. Tables
    // outside the list are dropped, and one that the font lacks has no entry, so that indexing the
    // map with its tag would add an empty table.
    Font withTables(const Font& font, const std::function<void(Tables&)>& edit) {
        Tables tables;
        for (uint32_t tag :
             {tagOf("head"), tagOf("maxp"), tagOf("cmap"), tagOf("hhea"), tagOf("hmtx"), tagOf("name"), tagOf("glyf"),
              tagOf("loca"), tagOf("OS/2"), tagOf("post"), tagOf("CFF "), tagOf("cvt "), tagOf("fpgm"), tagOf("prep")})
            if (const auto blob = readTableBlob(font->getFontOpenTypeTableAccessor(0), tag))
                tables[tag].assign(reinterpret_cast<const char*>(blob->getStorage()), size_t(blob->getPackedSize()));
        edit(tables);
        COTFPackager packager;
        for (const auto& [tag, bytes] : tables) {
            std::unique_ptr<DIZ::Font::TTTable> table = std::make_unique<DIZ::Font::TTBlobTable>(tag, bytes.size());
            std::copy(bytes.begin(), bytes.end(), table->getStorage());
            // The head table holds a checksum over the whole font, which an edit makes stale, so
            // it goes in as a typed table and not as raw bytes.
            if (tag == tagOf("head")) {
                table = std::make_unique<DIZ::Font::TTHeadTable>();
                table->unpack(dizBigEndian, reinterpret_cast<const uint8_t*>(bytes.data()), uint32_t(bytes.size()));
            }
            packager.addTable(std::move(table));
        }
        shared_ptr<IRAInputStream> reader;
        shared_ptr<IRAOutputStream> writer;
        root->getTempStore()->createReaderAndWriter(reader, writer);
        packager.write(writer);
        return IDOMFontOpenType::create(factory, reader);
    }

    Font withRights(uint16_t fsType) {
        return withTables(compact(), [&](Tables& tables) {
            // The field fsType lies behind four fields of two bytes each, hence offset 8, and is
            // big-endian like all numbers in the file.
            tables[tagOf("OS/2")].replace(8, 2, {char(fsType >> 8), char(fsType)});
        });
    }

    static void dropGlyphNames(Tables& tables) {
        // Version 3 of the table is a header of 32 bytes without names. The second byte is the low
        // half of the major version, so 2.0 becomes 3.0.
        tables[tagOf("post")].resize(32);
        tables[tagOf("post")][1] = 3;
    }

    // The matrix and the em are set apart from each other, so that a test can make them disagree.
    // They agree when their product is 1, as with 0.002 and 500.
    Font withMatrix(const Font& font, const Matrix& matrix, uint16_t unitsPerEm) {
        return withTables(font, [&](Tables& tables) {
            CCFFFont cff;
            cff.initFromData(tables[tagOf("CFF ")]);
            cff.setFontMatrix(matrix);
            tables[tagOf("CFF ")] = cff.write();
            // In the head table, the units per em follow 18 bytes of version, revision, checksum,
            // magic number and flags.
            tables[tagOf("head")].replace(18, 2, {char(unitsPerEm >> 8), char(unitsPerEm)});
        });
    }

    // A, B and C are a square, a triangle and a bar; B is in the second of two Font DICTs.
    Font cidKeyed() {
        // Byte 28 announces a number of two bytes, big-endian: 391 becomes 28, 1, 135. Small
        // numbers are written in this long form too, so each takes three bytes whatever its value.
        const auto number = [](size_t value) { return CEDLString{28, char(value >> 8), char(value)}; };
        // Moves 50 to the right, then draws right, up and left in turn, and ends the glyph, which
        // closes the outline. A top of 0 draws nothing to the left, so the closing line makes a
        // triangle. The negated top wraps around, but its low 16 bits are the right two's
        // complement.
        const auto shape = [&](size_t width, size_t height, size_t top) {
            return number(50) + "\x16" + number(width) + number(height) + number(-top) + "\x06\x0e";
        };
        const CEDLString outlines =
            makeCFFIndex({"\x0e", shape(500, 500, 500), shape(500, 700, 0), shape(150, 700, 150)});
        // Lays the parts out one behind another and returns the header apart from the rest. The
        // charset and the table that assigns glyphs to Font DICTs take 5 bytes each, and the
        // Private DICT that both Font DICTs share takes 2; the offsets follow from these sizes.
        const auto build = [&](size_t charset) {
            const size_t select = charset + 5, glyphs = select + 5, hints = glyphs + outlines.size(), fonts = hints + 2;
            // 391 and 392 are the first numbers after the standard strings, so they name the two
            // strings of the font itself, "Adobe" and "Identity".
            const CEDLString top = number(391) + number(392) + number(0) + "\x0c\x1e" + number(charset) + "\x0f" +
                                   number(select) + "\x0c\x25" + number(glyphs) + "\x11" + number(fonts) + "\x0c\x24";
            const CEDLString font = number(2) + number(hints) + "\x12";
            const CEDLString start = CEDLString("\1\0\4\1", 4) + makeCFFIndex({"Tiny"}) + makeCFFIndex({top}) +
                                     makeCFFIndex({"Adobe", "Identity"}) + makeCFFIndex({});
            // The first five bytes number the three letters 1 to 3. The next five hold a format
            // byte and the Font DICT of each glyph: 0, 0, 1, 0, so only glyph 2, the B, is in the
            // second.
            return std::pair(start, CEDLString("\2\0\1\0\2\0\0\0\1\0", 10) + outlines + "\x8b\x14" +
                                        makeCFFIndex({font, font}));
        };
        // The charset begins where the header ends, but the header contains that offset. Its
        // length doesn't depend on the value, so a first build with 0 measures it and the second
        // one is right.
        const auto [start, rest] = build(build(0).first.size());
        return withTables(subsetOf(trueType(), u"ABC"), [&](Tables& tables) {
            for (uint32_t tag : {tagOf("glyf"), tagOf("loca"), tagOf("cvt "), tagOf("fpgm"), tagOf("prep")})
                tables.erase(tag);
            tables[tagOf("CFF ")] = start + rest;
            // Version 0.5 is the short form for CFF fonts, and the count is 4: glyph zero and
            // three letters. It has to match the hmtx and cmap tables kept from the TrueType
            // subset.
            tables[tagOf("maxp")].assign("\0\0\x50\0\0\4", 6);
            dropGlyphNames(tables);
        });
    }

    shared_ptr<IDOMGlyphs> run(const Font& font, const CEDLWString& text, const CEDLString& indices = "") {
        const auto glyphs = IDOMGlyphs::create(factory, text, 24, {6, 30}, solid(0, 0, 1), font);
        glyphs->setIndices(indices);
        return glyphs;
    }
    // With all that a transform could displace.
    shared_ptr<IDOMGlyphs> dressedRun(const Font& font, const char16_t* text = u"ABCA",
                                      const char* indices = ",90;,,10,20;,60") {
        const auto stop = [&](float gray) {
            return IDOMGradientStop::create(factory, createDeviceGrayColor(factory, gray), gray);
        };
        const auto glyphs = run(font, text, indices);
        IDOMLinearGradientBrush::Data gradient;
        gradient.startPoint = {0, 10};
        gradient.endPoint = {0, 40};
        gradient.stops = {stop(0), stop(1)};
        glyphs->setFill(createFromRecord<IDOMBrush>(factory, classid::CDOMLinearGradientBrush, gradient));
        glyphs->setClip(IDOMPathGeometry::createFromRect(factory, {10, 16, 60, 11}));
        // Stretching and moving don't commute, so a matrix applied in the wrong order shows: y =
        // 40 goes to 40 * 1.5 + 2 = 62, but the other way round to 63.
        glyphs->setRenderTransform({1, 0, 0, 1.5, 3, 2});
        return glyphs;
    }
    // Makes the text a clip for a red rectangle as large as the page, so that only the outlines of
    // the runs count. The run itself is changed and joins the group, so each call needs a run of
    // its own.
    shared_ptr<IDOMNode> asClip(const shared_ptr<IDOMGlyphs>& glyphs) {
        IDOMCharPathGroup::Data data;
        data.kind = IDOMCharPathGroup::eClipping;
        data.clippedContent = IDOMGroup::create(factory);
        data.clippedContent->appendChild(rectangle({0, 0, 120, 60}, solid(1, 0, 0)));
        const auto group = createFromRecord<IDOMCharPathGroup>(factory, classid::CDOMCharPathGroup, data);
        glyphs->setCharPathMode(true);
        group->appendChild(glyphs);
        return group;
    }
    Page pageOf(const shared_ptr<IDOMNode>& node) {
        const Page page = IDOMFixedPage::create(factory, 120, 60);
        page->appendChild(node);
        return page;
    }

    static std::vector<shared_ptr<IDOMGlyphs>> runsOf(const Page& page) {
        CEDLVector<shared_ptr<IDOMNode>> nodes;
        page->findNodesOfType(eNodeGlyphs, nodes, true);
        std::vector<shared_ptr<IDOMGlyphs>> runs;
        for (const shared_ptr<IDOMNode>& node : nodes)
            runs.push_back(staticCast<IDOMGlyphs>(node));
        return runs;
    }
    // A page with too few runs makes at() throw, so the test fails here and not with a stray font.
    static Font fontOf(const Page& page, size_t run = 0) { return CFontFace::of(*runsOf(page).at(run)).font; }

    // Passes the font to the ots-sanitize tool, which has to be installed: if the shell can't find
    // it, the status isn't zero and the check fails. The random file name keeps tests that run
    // side by side apart.
    static void expectSound(const Font& font) {
        CEDLString bytes, path = testing::TempDir() + "font" + std::to_string(dizRandom()) + ".otf";
        ASSERT_TRUE(IInputStream::readAllToString(font->getStream(), bytes));
        dizWriteWholeFile(path, CEDLBuffer(bytes.data(), uint32_t(bytes.size())));
        EXPECT_EQ(std::system(("ots-sanitize " + path + " /dev/null >/dev/null").c_str()), 0);
        std::filesystem::remove(path);
    }

    // Gives a transformed copy, which has to look the same but for a number of pixels at the edges.
    Page transformed(const shared_ptr<ITransform>& transform, const shared_ptr<IDOMNode>& node, uint32_t edges = 0) {
        // The clone leaves the caller's node as it was, so a test can send the same one through
        // several transforms.
        const Page page = pageOf(node->cloneTree(factory));
        const CPicture before = render(page, 3);
        bool changed = false;
        transform->transform(page, changed);
        EXPECT_LE(render(page, 3).countDifferences(before, 4), edges);
        return page;
    }
};

} // namespace

// The deferred processor may add glyphs to a font until finaliseFonts; the immediate one finishes
// its fonts after each call, so later text either finds its glyphs there or gets another font.
TEST_F(FontTransforms, subsetsGrowUntilTheyAreFinalised) {
    for (const bool isCompact : {false, true}) {
        const Font font = isCompact ? compact() : trueType();
        const auto deferred = IFontProcessorDeferredTransform::create(root);
        const Page first = pageOf(run(font, u"AB")), second = pageOf(run(font, u"BC"));
        // Drawn before the transform, because between that and finaliseFonts the new fonts have no
        // data to draw.
        const CPicture before = render(second);
        bool changed = false;
        deferred->transform(first, changed);
        deferred->transform(second, changed);
        deferred->finaliseFonts();
        // The first page needs A and B, the second adds C to the same open subset, so both hold
        // one font.
        EXPECT_EQ(fontOf(first), fontOf(second));
        EXPECT_EQ(render(second).countDifferences(before), 0u);
        EXPECT_LT(fontOf(first)->getGlyphCount(0), font->getGlyphCount(0) / 2);
        expectSound(fontOf(first));

        const auto immediate = IFontProcessorTransform::create(root);
        // This subset is closed with A and B in it, and the checks below compare with it.
        const Font frozen = fontOf(transformed(immediate, run(font, u"AB")));
        // The order of the letters doesn't matter, only whether the finished font has them.
        EXPECT_EQ(fontOf(transformed(immediate, run(font, u"BA"))), frozen);
        // The ideograph cuts the phrase, but it shows glyph zero, which the finished font has. All
        // three parts get the same font, and so the run isn't split.
        EXPECT_EQ(runsOf(transformed(immediate, run(font, u"A\u4e00B"))).size(), 1u) << "a missing character";
        if (isCompact) { // Its letters may be made of others, so the subset has all that they could need.
            EXPECT_EQ(runsOf(transformed(immediate, run(font, u"ABC"))).size(), 1u);
            continue;
        }
        // Readers find a phrase where it stays in one piece. Between ideographs, as the letter E is here, there is
        // none.
        const Page whole = transformed(immediate, run(font, u"A CB"));
        // Only C and the space are new, yet A and B move along into the new font, because the four
        // characters form one phrase.
        ASSERT_EQ(runsOf(whole).size(), 1u);
        EXPECT_NE(fontOf(whole), frozen);
        // The third entry names glyph 40 for the ideograph, which stands alone. So the phrases are
        // AB, the glyph and A, and only the middle one needs a new font.
        const Page split = transformed(immediate, dressedRun(font, u"AB\u4e00A", ",90;,,10,20;40,60"));
        ASSERT_EQ(runsOf(split).size(), 3u);
        EXPECT_EQ(fontOf(split, 0), frozen);
        EXPECT_NE(fontOf(split, 1), frozen);
        // In a char path group the container of the pieces has to be dissolved again, since only
        // runs may be children there.
        EXPECT_EQ(runsOf(transformed(immediate, asClip(run(font, u"A\u4e00B", ";41")))).size(), 3u);
    }
}

// A subset that would save too little has all glyphs, also those that no run has needed yet.
TEST_F(FontTransforms, wholeFontsShowLaterTextInOneRun) {
    const CEDLWString most = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxy";
    // The font has 52 letters and the first run shows 51 of them, so a subset would save next to
    // nothing.
    const Font font = subsetOf(trueType(), most + u"z");
    const auto processor = IFontProcessorTransform::create(root);
    transformed(processor, run(font, most));
    EXPECT_EQ(runsOf(transformed(processor, run(font, u"lazy"))).size(), 1u);
}

// Merging has to give glyphs new numbers without changing what a run shows, be it by character, by
// glyph number or as a missing character.
TEST_F(FontTransforms, subsetsOfOneFontAreMerged) {
    for (const Font& font : {trueType(), compact()}) {
        const shared_ptr<IDOMNode> both = IDOMGroup::create(factory);
        // The first font lacks the last letter, and goes on lacking it.
        both->appendChild(run(subsetOf(font, u"\u0416B"), u"\u0416B\u042f"));
        const Font other = subsetOf(font, u"B\u042f\u0424");
        // The first character gets the font's last glyph by its number. If a merge moves that
        // glyph, the number in the run has to follow.
        const auto lower = run(other, u"\u042f\u0424B", std::to_string(other->getGlyphCount(0) - 1));
        lower->setOriginY(56);
        both->appendChild(lower);

        const auto processor = IFontProcessorTransform::create(root);
        const Page merged = transformed(processor, both);
        EXPECT_EQ(fontOf(merged, 0), fontOf(merged, 1));
        // Both fonts have glyph zero and the B, and the first adds only one letter to those of the
        // other.
        EXPECT_EQ(fontOf(merged)->getGlyphCount(0), other->getGlyphCount(0) + 1);
        expectSound(fontOf(merged));
        // The change of a setting makes the processor forget its fonts, so the same one can start
        // afresh.
        processor->setMergeFonts(false);
        const Page apart = transformed(processor, both);
        EXPECT_NE(fontOf(apart, 0), fontOf(apart, 1));
    }
}

// Restricted and unrestricted fonts are otherwise alike here, but the restriction is part of the
// hash by which the processor looks for fonts to merge.
TEST_F(FontTransforms, fontsThatMustNotBeEmbeddedStayApart) {
    const auto processor = IFontProcessorTransform::create(root);
    std::vector<Font> fonts;
    // The rights 0 and 4 allow embedding, so the second and third font share a result. The first
    // and the last, with 2, share another, although the others came between them.
    for (const uint16_t rights : {2, 0, 4, 2})
        fonts.push_back(fontOf(transformed(processor, run(subsetOf(withRights(rights), u"AB"), u"AB"))));
    EXPECT_NE(fonts[0], fonts[1]);
    EXPECT_EQ(fonts[1], fonts[2]);
    EXPECT_EQ(fonts[0], fonts[3]);
}

// Printers' jobs bring thousands of fonts of which nobody knows whether they show again.
TEST_F(FontTransforms, aFontThatRestedBehindManyOthersShowsFurtherText) {
    const Font font = subsetOf(trueType(), u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789");
    // The counts exceed the limits of the processor: 80 is more than the 64 fonts that it compares
    // within one kind, and 300 more than the 256 that it keeps in all.
    const struct {
        uint32_t table;
        size_t offset;
        int fonts;
    } cases[] = {
        {tagOf("hmtx"), 8, 80},  // Their third glyphs differ, so that none can be merged.
        {tagOf("head"), 4, 300}, // They are different revisions, so that they aren't even compared.
    };
    for (const auto& [table, offset, fonts] : cases) {
        const auto processor = IFontProcessorTransform::create(root);
        const Font first = fontOf(transformed(processor, run(font, u"AB")));
        for (int number = 1; number < fonts; ++number) {
            const Font other = withTables(font, [&](Tables& tables) {
                // Each number is written into two bytes, so that 300 fonts all differ. Offset 8 in
                // hmtx is the width of the third glyph, at four bytes a glyph, and the A shown
                // below isn't that glyph.
                tables[table][offset] = char(number);
                tables[table][offset + 1] = char(number >> 8);
            });
            bool changed = false;
            processor->transform(pageOf(run(other, u"A")), changed);
        }
        // The font was retired from merging, but the processor still knows which result belongs to
        // it, so text that needs no new glyph goes on using it.
        EXPECT_EQ(fontOf(transformed(processor, run(font, u"BA"))), first);
        // None of these letters are in the finished subset, so the retired font has to give rise
        // to a second one, which later text then shares.
        const Font second = fontOf(transformed(processor, run(font, u"xyz")));
        EXPECT_NE(second, first);
        EXPECT_EQ(fontOf(transformed(processor, run(font, u"zx"))), second);
    }
}

// The second character is missing in the font, so that the run gets numbers.
TEST_F(FontTransforms, charactersOfTwoUnitsStandBesideNumberedGlyphs) {
    const Font font = trueType();
    // A result keeps the glyph numbers of the font that it began with, so the number in the
    // original is the one to expect.
    const uint16_t glyph = IFontLibrary::create(factory)->getGlyphForUnicode(font, 0, U'\U0001f600');
    const Page page = transformed(IFontProcessorTransform::create(root), run(font, u"\U0001f600\u65e5"));
    // "(2:1)" says that two units of UTF-16 make one glyph. The missing character is pinned to 0,
    // so that it stays missing after a merge.
    EXPECT_EQ(runsOf(page).at(0)->getIndices(), "(2:1)" + std::to_string(glyph) + ";0");
}

TEST_F(FontTransforms, theProcessorIgnoresWhatItIsTold) {
    using Setup = std::function<void(IFontProcessorSettings&)>;
    const Setup restricted = [](auto& p) { p.setIgnoreRestrictedFonts(true); };
    // The right 0x100 forbids subsetting, so with merging off nothing is left to do for that font.
    // Fonts opened from a file count as not embedded. Names are compared whole, so "NimbusSans"
    // doesn't match "NimbusSans-Regular".
    const struct {
        Font font;
        Setup setup;
        bool ignored;
    } cases[] = {
        {withRights(2), restricted, true},
        {withRights(0x200), restricted, true},
        {withRights(4), restricted, false},
        {withRights(0x100), [](auto& p) { p.setMergeFonts(false); }, true},
        {compact(), [](auto& p) { p.setIgnoreNonEmbeddableFonts(true); }, true},
        {compact(), [](auto& p) { p.setIgnoredFonts({"NimbusSans-Regular"}); }, true},
        {compact(), [](auto& p) { p.setIgnoredFonts({"NimbusSans"}); }, false},
    };
    for (const auto& c : cases) {
        const auto processor = IFontProcessorTransform::create(root);
        c.setup(*processor);
        // An ignored font has to come back as the same object. The difference of the pointers is
        // the number of the case, for the message.
        EXPECT_EQ(fontOf(transformed(processor, run(c.font, u"A"))) == c.font, c.ignored) << &c - cases;
    }
}

// A font that can't be read must not stop a job: the transforms hand back the same node and report
// no change. The second font can be opened but lacks its glyph widths.
TEST_F(FontTransforms, unreadableFontsPass) {
    const shared_ptr<ITransform> transforms[] = {
        IFontProcessorTransform::create(root),
        ITrueTypeGlyphNamerTransform::create(root),
        IInvisibleTextUnicodeGlyphRepeater::create(root),
        ITrueTypeHintProcessorTransform::create(root, ITrueTypeHintProcessorTransform::eStripAllGlyphs),
        CNotdefProcessor::create(root),
        ICFFCIDSplitterTransform::create(root),
        ICFFSanitizerTransform::create(root),
        IFontRenamerTransform::create(root),
    };
    for (const Font& font :
         {fromBytes("not a font"), withTables(trueType(), [](Tables& t) { t.erase(tagOf("hmtx")); })})
        for (const shared_ptr<ITransform>& transform : transforms) {
            const auto glyphs = run(font, u"A\u0e01");
            // The glyph repeater works on invisible text only, so without this it would pass
            // without trying the font.
            glyphs->setInvisible(true);
            bool changed = false;
            EXPECT_EQ(transform->transform(glyphs, changed).get(), glyphs.get());
            EXPECT_FALSE(changed) << &transform - transforms;
        }
}

TEST_F(FontTransforms, glyphsGetNames) {
    const auto namer = ITrueTypeGlyphNamerTransform::create(root);
    // The accent is in the font as a component only.
    const Font named = subsetOf(trueType(), u"AB\u00c4");
    // A font that has names already stays the same object.
    EXPECT_EQ(fontOf(transformed(namer, run(named, u"A"))), named);
    const Font nameless = withTables(named, dropGlyphNames);
    const Font result = fontOf(transformed(namer, run(nameless, u"AB\u00c4")));
    expectSound(result);
    const shared_ptr<COTFFont> model = COTFFont::create(root, result);
    std::string names;
    for (uint16_t i = 0; i < model->getNumGlyphs(); ++i)
        names += model->getGlyph(i).name + " ";
    // A, B and the accented letter are named after their characters. No character leads to the
    // accent, which is glyph 4, so it gets a made-up name with its number.
    EXPECT_EQ(names, ".notdef A B Adieresis tscg4 ");
}

TEST_F(FontTransforms, invisibleTextGetsAGlyphForEachCharacter) {
    const Font shared = withTables(subsetOf(trueType(), u"A"), [](Tables& tables) {
        DIZ::Font::TTCmapTable cmap;
        // Both letters lead to glyph 1, so from the glyph alone a reader couldn't tell which
        // character was meant.
        cmap.glyphs = {{'A', 1}, {'B', 1}};
        const uint8_t* bytes = cmap.pack(dizBigEndian);
        tables[tagOf("cmap")].assign(bytes, bytes + cmap.getPackedSize());
    });
    const auto repeater = IInvisibleTextUnicodeGlyphRepeater::create(root);
    const auto glyphs = run(shared, u"AB");
    // Visible text is left alone; only the invisible run below gets another font.
    EXPECT_EQ(fontOf(transformed(repeater, glyphs)), shared);
    glyphs->setInvisible(true);
    const Font result = fontOf(transformed(repeater, glyphs));
    // The second entry is the B, which now has glyph 2 for itself, while the picture stays the
    // same.
    EXPECT_EQ(result->getCodeMap(0)[1].second, 2);
    EXPECT_EQ(fontOf(transformed(repeater, glyphs)), result);
    expectSound(result);
}

TEST_F(FontTransforms, hintsAreCheckedOrStripped) {
    using Hints = ITrueTypeHintProcessorTransform;
    const Font sound = subsetOf(trueType(), u"AB");
    // The glyphs call functions that are gone.
    const Font unsound =
        withTables(sound, [](Tables& tables) { tables[tagOf("fpgm")].assign(tables[tagOf("fpgm")].size(), 0); });
    const auto result = [&](Hints::eMode mode, const Font& font) {
        // Hints shift the edges of letters a little, so up to 600 pixels may differ once they are
        // gone.
        return fontOf(transformed(Hints::create(root, mode), run(font, u"AB"), 600));
    };
    EXPECT_EQ(result(Hints::eValidate, sound), sound);
    // Of the three modes only validation makes an unsound font an error that ends the transform;
    // stripping repairs the font and goes on.
    EXPECT_EQ(errorOf([&] { result(Hints::eValidate, unsound); }), errTrueTypeInstructions);
    EXPECT_EQ(result(Hints::eStripBadGlyphs, sound), sound);
    EXPECT_TRUE(result(Hints::eStripBadGlyphs, unsound)->validateInstructions(factory, 0));
    EXPECT_FALSE(result(Hints::eStripAllGlyphs, sound)->getFontOpenTypeTableAccessor(0)->hasTable(tagOf("fpgm")));
    const Font cff = compact();
    // CFF outlines have no TrueType instructions, so there is nothing to strip and the font stays
    // the same object.
    EXPECT_EQ(result(Hints::eStripAllGlyphs, cff), cff);
}

// Glyph zero may come from a missing character or from an explicit index. Either way another glyph
// that looks the same has to take its place, in each kind of font and also without the name and
// OS/2 tables.
TEST_F(FontTransforms, noRunShowsGlyphZero) {
    const Font bare = withTables(subsetOf(trueType(), u"A"), [](Tables& tables) {
        tables.erase(tagOf("name"));
        tables.erase(tagOf("OS/2"));
    });
    for (const Font& font : {subsetOf(trueType(), u"A"), subsetOf(compact(), u"A"), cidKeyed(), bare}) {
        const auto processor = CNotdefProcessor::create(root);
        // A run that doesn't show glyph zero keeps its font.
        EXPECT_EQ(fontOf(transformed(processor, run(font, u"A"))), font);
        // The second character is missing in the font; the third is there, but its entry asks for
        // glyph 0.
        const Page page = transformed(processor, run(font, u"A\u0416A", ";;0"));
        for (const IDOMGlyph::Data& glyph : runsOf(page)[0]->getGlyphData())
            EXPECT_NE(glyph.glyphIndex, 0);
        // A later run with the same font gets the replacement that was made for the first.
        EXPECT_EQ(fontOf(transformed(processor, run(font, u"\u0416"))), fontOf(page));
        expectSound(fontOf(page));
    }
}

TEST_F(FontTransforms, fullFontsLeaveGlyphZeroToAnother) {
    const shared_ptr<COTFFont> model =
        COTFFont::create(root, open("/usr/share/fonts/truetype/droid/DroidSansFallbackFull.ttf"));
    // Glyph counts have 16 bits, so at 65535 there is no room for a copy of glyph zero, and it has
    // to go into a font of its own.
    while (model->getNumGlyphs() < UINT16_MAX)
        model->addEmptyGlyph();
    model->finalise();
    const Font full = model->getFontStream();
    const Page page = transformed(CNotdefProcessor::create(root), run(full, u"\u4e00\u0e01\u4e01"));
    // The Thai letter is missing and needs the other font, so the run falls into three; the
    // ideographs on both sides keep the full one.
    ASSERT_EQ(runsOf(page).size(), 3u);
    EXPECT_EQ(fontOf(page, 0), full);
    EXPECT_EQ(fontOf(page, 2), full);
    EXPECT_EQ(runsOf(page)[1]->getGlyphData()[0].glyphIndex, 1);
    expectSound(fontOf(page, 1));
}

TEST_F(FontTransforms, cidFontsAreSplitByFontDict) {
    const auto splitter = ICFFCIDSplitterTransform::create(root);
    const Font font = cidKeyed();
    const Page page = transformed(splitter, dressedRun(font));
    // The text is ABCA and only B is in the second Font DICT, so the pieces are A, B and CA.
    ASSERT_EQ(runsOf(page).size(), 3u);
    EXPECT_EQ(fontOf(page, 0), fontOf(page, 2));
    for (size_t i : {0, 1}) {
        EXPECT_EQ(COTFFont::create(root, fontOf(page, i))->getNumFDs(), 1u);
        expectSound(fontOf(page, i));
    }
    // Some readers measure a font by its em alone, so that has to follow the matrix of the Font DICT.
    const Font mixed = withTables(font, [](Tables& tables) {
        CCFFFont cff;
        cff.initFromData(tables[tagOf("CFF ")]);
        // Only the second Font DICT gets the matrix, so B is drawn at half the size of the others.
        // The em in the head table stays 1000, the bytes 03 E8.
        cff.setFontMatrix({0.0005, 0, 0, 0.0005, 0, 0}, 1);
        tables[tagOf("CFF ")] = cff.write();
        tables[tagOf("head")].replace(18, 2, "\x03\xe8");
    });
    const Font small = fontOf(transformed(splitter, dressedRun(mixed)), 1);
    // Piece 1 is the B. Its matrix has 0.0005, and 1 / 0.0005 = 2000 units make an em.
    EXPECT_EQ(IFontLibrary::create(factory)->getUnitsPerEm(small, 0), 2000U);
    expectSound(small);
    // One character shows glyphs 1 and 2, which belong to different Font DICTs, so the split has
    // to go through the middle of a cluster. With a fill that is half transparent, a glyph drawn
    // twice would show.
    const auto ligature = run(font, u"x", "(1:2)1;2");
    ligature->setFill(solid(0, 0, 1, 0.5f));
    EXPECT_EQ(runsOf(transformed(splitter, ligature)).size(), 2u);
    EXPECT_EQ(runsOf(transformed(splitter, asClip(dressedRun(font)))).size(), 3u);
    const auto backwards = run(font, u"ABC");
    // An odd bidi level runs to the left, so the text starts near the right edge of the page,
    // which is 120 wide.
    backwards->setOriginX(100);
    backwards->setBidiLevel(1);
    transformed(splitter, backwards);
}

TEST_F(FontTransforms, fontMatricesMoveIntoTheRuns) {
    const Font plain = subsetOf(compact(), u"ABC");
    // A matrix that scales or slants can move into the transform of the run. In the fourth, 0.0003
    // in second place makes the height depend on the advance, which tilts the baseline, so no run
    // is left on the page.
    const struct {
        Font font;
        bool staysText;
    } cases[] = {
        {withMatrix(plain, {0.002, 0, 0, 0.002, 0, 0}, 500), true},
        {withMatrix(plain, {0.002, 0, 0, 0.002, 0, 0}, 1000), true},
        {withMatrix(plain, {0.0008, 0, 0.0003, 0.001, 0, 0}, 1000), true},
        {withMatrix(plain, {0.001, 0.0003, 0, 0.001, 0, 0}, 1000), false},
        {withMatrix(cidKeyed(), {0.0005, 0, 0, 0.0005, 0, 0}, 2000), true},
    };
    const auto sanitiser = ICFFSanitizerTransform::create(root);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Page page = transformed(sanitiser, dressedRun(c.font), 400);
        EXPECT_EQ(runsOf(page).size(), c.staysText ? 1u : 0u);
        // As a clip the text must stay text even in the fourth case: without a run, fontOf would
        // throw.
        const Font result = fontOf(transformed(sanitiser, asClip(dressedRun(c.font)), 400));
        CCFFFont cff;
        // Used only to read the tables; the font that it packs again is dropped.
        withTables(result, [&](Tables& tables) { cff.initFromData(tables[tagOf("CFF ")]); });
        EXPECT_FALSE(cff.hasFontMatrix());
    }
}

TEST_F(FontTransforms, originsMoveIntoTheTransform) {
    const Page page = transformed(IGlyphOriginZeroerTransform::create(root), dressedRun(trueType()));
    // The run starts at (6, 30). Only the height moves into the transform, where it still has to
    // end at 30 * 1.5 + 2 = 47 on the page.
    EXPECT_EQ(runsOf(page)[0]->getOriginY(), 0);
    EXPECT_EQ(runsOf(page)[0]->getOriginX(), 6);
}

TEST_F(FontTransforms, fontsGetNamesOfTheirOwn) {
    const auto renamer = IFontRenamerTransform::create(root);
    const Font font = subsetOf(compact(), u"AB");
    // Gives the font the wanted name first, sends it through the transform, and returns the name
    // that came out.
    const auto rename = [&](const CEDLString& name) {
        const Font result = fontOf(transformed(renamer, run(font->createRenamed(factory, name, 0), u"AB")));
        expectSound(result);
        return result->getPostScriptName(factory, 0);
    };
    // The first six characters are random, so the checks look only at what follows. A prefix of
    // six capitals is replaced, one of five counts as part of the name.
    EXPECT_EQ(rename("ABCDEF+Foo").substr(6), "+Foo");
    EXPECT_EQ(rename("ABCDE+Foo").substr(6), "+ABCDE+Foo");
    // 60 letters and the prefix of 7 make 67 characters, which are cut to 63.
    EXPECT_EQ(rename(CEDLString(60, 'x')).size(), 63u);
    // Without their old prefixes both are called "Bar", so only the random letters keep them
    // apart.
    EXPECT_NE(rename("AAAAAA+Bar"), rename("BBBBBB+Bar"));
    // The renamer draws a new name whenever it is asked, so this holds only if the font is renamed
    // once and the result remembered.
    EXPECT_EQ(fontOf(transformed(renamer, run(font, u"A"))), fontOf(transformed(renamer, run(font, u"B"))));
}

} // namespace DrunVexa

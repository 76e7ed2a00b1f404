// Text that goes from a page of the model into a written PDF, as Poppler reads and draws it.
#include "distilled.h"
#include "pdftext.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/tempstore.h"
#include "dom/domclassid.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/domimagebrush.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domimage.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompage.h"
#include "drunvexa/assembly.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/output.h"
#include "drunvexa/pdfin/pdfinput.h"
#include "platform/testhost.h"
#include "rip/fonts/cff/testfont.h"

#include <bitset>
#include <gtest/gtest.h>
#include <regex>

using namespace DIZ;
using namespace DrunVexa;
using testing::IsNotSubstring;
using testing::IsSubstring;

namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

// Read once before the tests run, and the default font of the helpers below. Tests that need a
// damaged or altered font patch a copy, so a change in one test never reaches another.
const std::string trueType = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");

// Reads four bytes as a big-endian number, the order in which TrueType stores its numbers: 00 00
// 01 2C gives 300. The cast to uint8_t matters, because a plain char of 0x80 or more may be
// negative and would spoil the bits gathered so far.
size_t numberInTrueType(size_t place, const std::string& font = trueType) {
    size_t number = 0;
    for (size_t i = 0; i < 4; ++i)
        number = number << 8 | uint8_t(font[place + i]);
    return number;
}
// A record of the font's directory is a tag, a checksum, an offset and a length of four bytes
// each, so the offset stands 8 bytes after the start of the tag. The first match is taken, as the
// directory precedes the tables. The tag must be there, for the result of find() isn't checked.
size_t placeOfTable(const char* tag, const std::string& font = trueType) {
    return numberInTrueType(font.find(tag) + 8, font);
}

// With other bytes at this place of a table.
std::string trueTypeWith(const char* tag, size_t place, std::string_view bytes, const std::string& font = trueType) {
    // As many bytes go as come, so the other tables keep their places and the directory still
    // fits. The place counts from the start of the table, not of the file.
    return std::string(font).replace(placeOfTable(tag, font) + place, bytes.size(), bytes);
}

// Fonts: T is a Type 1 font, S a simple TrueType font and C the same by CIDs, whose CIDs 1 and 2 are one glyph; M and V
// are missing; D has a plain glyph a, a coloured glyph b and a plain glyph c that paints a form; U is another subset of
// T's font.
std::string documentOf(const std::vector<std::string>& contents, const std::string& program = trueType) {
    // The dictionary is left open on purpose: each CID font adds its own ordering and the closing
    // brackets.
    const std::string collection = "/CIDSystemInfo << /Registry (Adobe) /Supplement 2 /Ordering ";
    // Object n of the PDF is the element n - 1 here, and the references in the strings are fixed
    // numbers. There are 20 shared objects, so an object that is added before the end shifts those
    // after it and their references must follow. The /TR function of /N inverts: 0.2 becomes 1 -
    // 0.2 = 0.8. In the /ToUnicode table CID 2 stands twice, and tests overwrite its first entry,
    // "<0002> <0000>", to bring in a mapping of their own.
    std::vector<std::string> objects = {
        "<< /Type /Catalog /Pages 2 0 R >>",
        "",
        "<< /ExtGState << /G << /ca 0.5 >> /Z << /ca 0 >> /B << /BM /Multiply >> /O << /ca 0.5 /CA 0.25 >> "
        "/N << /TR << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1] /C1 [0] >> >> "
        "/M << /SMask << /S /Luminosity /G 19 0 R >> >> >> /Font << "
        "/T 4 0 R /S 6 0 R /C 8 0 "
        "R /M 11 0 R /V 12 0 R "
        "/D 13 0 R /U 20 0 R >> /Pattern << /P 18 0 R >> >>",
        "<< /Type /Font /Subtype /Type1 /BaseFont /ABCDEF+Century /FirstChar 97 /LastChar 99 /Widths [400 400 400] "
        "/FontDescriptor << /Flags 34 /FontFile 5 0 R >> >>",
        stream("", platform::read_bytes("/usr/share/fonts/type1/urw-base35/C059-Roman.t1")),
        "<< /Type /Font /Subtype /TrueType /BaseFont /Mono /Encoding /WinAnsiEncoding /FirstChar 97 /LastChar 99 "
        "/Widths [602 602 602] /FontDescriptor << /Flags 33 /FontFile2 7 0 R >> >>",
        stream("", program),
        "<< /Type /Font /Subtype /Type0 /BaseFont /Mono /Encoding /Identity-H /ToUnicode 9 0 R /DescendantFonts [<< "
        "/Type /Font /Subtype /CIDFontType2 /BaseFont /Mono /DW 602 /CIDToGIDMap 10 0 R " +
            collection + "(Identity) >> /FontDescriptor << /Flags 4 /FontFile2 7 0 R >> >>] >>",
        stream("",
               "1 begincodespacerange <0000> <ffff> endcodespacerange 3 beginbfchar <0001> <0078> <0002> <0000> <0002> "
               "<00790079> endbfchar"),
        stream("", std::string("\0\0\0\x44\0\x44\0\x45", 8)),
        "<< /Type /Font /Subtype /TrueType /BaseFont /Odd#20Face /Encoding /WinAnsiEncoding /FirstChar 97 /LastChar 99 "
        "/Widths [450 500 650] /FontDescriptor << /FontName /Odd#20Face /Flags 34 /StemV 77 >> >>",
        "<< /Type /Font /Subtype /Type0 /BaseFont /Mincho /Encoding /Identity-V /DescendantFonts [<< /Type /Font "
        "/Subtype /CIDFontType0 /BaseFont /Mincho " +
            collection + "(Japan1) >> /FontDescriptor << /Flags 6 >> >>] >>",
        "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 0 0] /FontMatrix [0.1 0 0 0.1 0 0] /Resources << /XObject << /F "
        "17 0 R >> >> /FirstChar 97 /LastChar 99 /Widths [10 10 10] /Encoding << /Differences [97 /a /b /c] >> "
        "/CharProcs << /a 14 0 R /b 15 0 R /c 16 0 R >> >>",
        stream("", "5 0 0 0 10 10 d1 0 0 5 10 re f 5 0 5 5 re f"), // The font's own widths hold.
        stream("", "10 0 d0 1 0 0 rg 0 0 10 10 re f"),
        stream("", "10 0 0 0 10 10 d1 /F Do"),
        stream("/Type /XObject /Subtype /Form /BBox [0 0 10 10]", "0 0 10 10 re f"),
        stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 4] /XStep 4 /YStep 4 /Resources << >>",
               "1 0 0 rg 0 0 4 4 re f"),
        stream("/Type /XObject /Subtype /Form /BBox [0 0 100 60] /Group << /S /Transparency /CS /DeviceGray >>",
               "0.5 g 0 0 100 60 re f"),
        "<< /Type /Font /Subtype /Type1 /BaseFont /GHIJKL+Century /FirstChar 97 /LastChar 99 /Widths [400 400 400] "
        "/FontDescriptor << /Flags 34 /FontFile 5 0 R >> >>"};
    // Each page adds two objects after the shared ones, first its content and then the page
    // itself.
    std::string kids;
    for (const std::string& content : contents) {
        objects.push_back(stream("", content));
        // The size is taken before the page is added, so it is the number of the content: the
        // first page is object 22 and refers to object 21. After the call the size is the number
        // of the page, which goes into the list of kids.
        objects.push_back("<< /Type /Page /Parent 2 0 R /MediaBox [0 0 100 60] /Resources 3 0 R /Contents " +
                          std::to_string(objects.size()) + " 0 R >>");
        kids += std::to_string(objects.size()) + " 0 R ";
    }
    // Object 2 was only a placeholder until now, because the numbers of the pages weren't known
    // before the loop.
    objects[1] = "<< /Type /Pages /Count " + std::to_string(contents.size()) + " /Kids [" + kids + "] >>";
    return PdfText(objects).withTable();
}

// "name type embedded" for each font, without subset tags.
std::string fontsOf(const PDFFile& file) {
    // The two lines of the heading are cut off, then the subset tag, the three usual encodings,
    // the columns about subsets and Unicode, and the object number. Another encoding stays in the
    // line, which is why the font V is expected with "UniJIS-UTF16-V" before its "no". A file
    // without fonts gives an empty string.
    return file.run("pdffonts $F | tail -n +3 | sed -E 's/^[A-Z]{6}[+]//; s/ +(Custom|WinAnsi|Identity-[HV]) / /; "
                    "s/( +(yes|no)){2} +[0-9]+ +0$//; s/ +/ /g' | tr '\\n' ';'");
}

// Line ends and form feeds become spaces, and runs of spaces shrink to one. So a page with one
// word gives "abc " with a space at its end, and two lines are parted just like two words.
std::string wordsOf(const PDFFile& file) { return file.run("pdftotext -q $F - | tr -s '\\n\\f' '  '"); }

// Compares two pictures place by place. A '?' in either of them matches anything: "R?." and "RG/"
// differ in one place. Pictures of different length give -1, so that a check for 0 fails instead
// of comparing only what they share.
int countDifferences(const std::string& a, const std::string& b) {
    int count = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        count += a[i] != b[i] && a[i] != '?' && b[i] != '?';
    return a.size() == b.size() ? count : -1;
}

// The tests share these steps: open() reads a file into an assembly, write() turns an assembly
// into a file again, and the functions above let Poppler's tools judge the result. GoogleTest
// makes a new fixture for each test, so each has its own root and what is set on its objects ends
// with it.
class PDFOutputText : public testing::Test {
protected:
    // The length is given explicitly because PDF files and fonts contain zero bytes.
    shared_ptr<IRAInputStream> streamOf(const std::string& bytes) const {
        return IInputStream::createFromMemory(root.get(), bytes.data(), std::ssize(bytes), true, false);
    }
    shared_ptr<IDocumentAssembly> open(const std::string& file) const {
        return IInput::create(root, eFormatPDF)->open(streamOf(file));
    }
    // The result comes back as a PDFFile for other formats, too. For those the tests take just its
    // bytes, or hand the file to a command by run().
    PDFFile write(const shared_ptr<IDocumentAssembly>& assembly, const Settings& settings = {},
                  eFormat format = eFormatPDF) const {
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        const shared_ptr<IOutput> output = IOutput::create(root, format);
        // The key "preset" isn't a parameter but chooses a whole group of settings. The pairs are
        // applied in the order of the list, and before the assembly is written, since they steer
        // the writing.
        for (const auto& [key, value] : settings)
            key == "preset" ? output->setPreset(value) : output->setParameter(key, value);
        output->writeAssembly(assembly, file->createWriter());
        CEDLString bytes;
        IInputStream::readAllToString(file->createReader(false), bytes);
        return PDFFile(bytes);
    }
    // Empty when the document is written.
    std::string failureOf(const std::string& file, const Settings& settings) const {
        // Only errors of the library become text; another exception ends the test. As the empty
        // string contains none of the expected messages, a document that is written against
        // expectation fails the check of its caller.
        try {
            write(open(file), settings);
            return {};
        } catch (const IEDLError& error) {
            return error.what();
        }
    }
    // A page with one run in a font that came as a file.
    PDFFile writeRun(const std::string& program, const std::function<void(IDOMGlyphs&)>& edit,
                     eFormat format = eFormatPDF) const {
        // The font goes into the model straight from its bytes, without a PDF around it, so that a
        // test can give fonts, styles and brushes that a PDF source wouldn't bring.
        IDOMFontOpenType::Data font;
        font.fontSource = IDOMFontSourceFromStream::create(root.get(), streamOf(program));
        font.embedded = true;
        const float black = 0;
        const auto brush =
            IDOMSolidColorBrush::createFromValues(root.get(), IDOMColorSpaceDeviceGray::create(root.get()), 1, &black);
        const auto run = IDOMGlyphs::create(root.get(), u"ab", 0.25, {1, 20}, brush,
                                            IDOMFontOpenType::createFromData(root.get(), font));
        // The caller changes the run before it joins the page. The run starts out small, so tests
        // that look at its picture enlarge it here first.
        edit(*run);
        // The page comes from a PDF with empty content, so whatever the result shows stems from
        // the run.
        const shared_ptr<IDocumentAssembly> assembly = open(documentOf({""}));
        const shared_ptr<IPage> page = assembly->getDocument(0)->getPage(0);
        page->editContent()->appendChild(run);
        return write(assembly, {}, format);
    }

    // The factory for the streams, inputs, outputs and model objects of a test. The helpers are
    // const, as they use it but never exchange it.
    const shared_ptr<IDrunVexa> root = IDrunVexa::create();
};

// One table for the usual ways of showing text. Each case is checked for complaints, words, fonts,
// a telling piece of the written content and its looks, so a change that keeps the picture but
// loses the text is noticed, and the other way round.
TEST_F(PDFOutputText, keepsWordsFontsAndLooks) {
    // The content is put between "BT 10 30 Td" and "ET". Cases that need something outside of the
    // text therefore end the text object themselves and begin another. With the font M the
    // expected matrix is "20 0 0 20 10 30": the size 20 and the place 10, 30 have become one
    // matrix. Text under /Z has no opacity and is expected in mode 3, which is invisible.
    const struct {
        const char *content, *words, *fonts, *written;
    } cases[] = {
        {"/T 20 Tf (abc) Tj", "abc ", "Century Type 1C yes;", "(abc)Tj"},
        {"/S 20 Tf (abc) Tj", "abc ", "Mono TrueType yes;", "(abc)Tj"},
        {"/C 20 Tf <000100020001> Tj", "xyyx ", "Mono CID TrueType yes;", "Tj"},
        {"/M 20 Tf (abc) Tj", "abc ", "Odd Face Type 1 no;", "20 0 0 20 10 30 Tm (abc)Tj"},
        {"/V 10 Tf <034b034d> Tj", "あい ", "Mincho-UniJIS-UTF16-V CID Type 0 UniJIS-UTF16-V no;",
         "10 0 0 10 10 30 Tm"},
        {"/D 10 Tf (aa) Tj", "aa ", "[none] Type 3 yes;", "(aa)Tj"},
        {"/D 10 Tf (ab) Tj", "ab ", "[none] Type 3 yes;[none] Type 3 yes;", "3 Tr"},
        {"/D 10 Tf 3 Tr (ab) Tj", "ab ", "[none] Type 3 yes;", "3 Tr"},
        {"/T 20 Tf 3 Tr (abc) Tj", "abc ", "Century Type 1C yes;", "3 Tr"},
        {"/Z gs /T 20 Tf (abc) Tj", "abc ", "Century Type 1C yes;", "3 Tr"},
        {"/T 20 Tf 1 0 0 RG 1 Tr (abc) Tj", "abc ", "Century Type 1C yes;", "1 Tr"},
        {"/T 40 Tf 7 Tr (abc) Tj ET 0 1 0 rg 0 0 100 40 re f BT", "abc ", "Century Type 1C yes;", "7 Tr"},
        // Some of the letters that clip are painted, too, and stand in the file before.
        {"/T 40 Tf 4 Tr (a) Tj 7 Tr (bc) Tj ET 0 1 0 rg 0 0 100 40 re f BT", "abc ", "Century Type 1C yes;",
         "3 Tr (bc)Tj ET"},
        {"/O gs /T 40 Tf (a) Tj 5 Tr (bc) Tj ET 0 1 0 rg 0 0 100 40 re f BT", "abc ", "Century Type 1C yes;", "W n"},
        // The first showing of a glyph is cut by the clip.
        {"ET q 0 0 12 60 re W n BT /D 10 Tf 10 10 Td (a) Tj ET Q BT /D 10 Tf 40 30 Td (a) Tj", "a a ",
         "[none] Type 3 yes;", "Tj"},
    };
    for (const auto& c : cases) {
        // Adds the content of the case to each failure within this round, as the checks don't name
        // it.
        SCOPED_TRACE(c.content);
        const std::string source = documentOf({std::string("BT 10 30 Td ") + c.content + " ET"});
        const PDFFile file = write(open(source));
        EXPECT_EQ(file.complaints(), "");
        EXPECT_EQ(wordsOf(file), c.words);
        EXPECT_EQ(fontsOf(file), c.fonts);
        EXPECT_PRED_FORMAT2(IsSubstring, c.written, file.content());
        // The yardstick is the source as the same reader draws it, so no reference pictures have
        // to be kept.
        EXPECT_EQ(countDifferences(file.picture(), PDFFile(source).picture()), 0);
    }
}

// Poppler blends the fill and the stroke of two marks with each other, though they knock each other out.
TEST_F(PDFOutputText, blendedTextIsFilledAndStrokedAtOnce) {
    // /B multiplies colours, while /O gives fill and stroke different opacities, 0.5 and 0.25.
    for (const std::string state : {"/B", "/O"}) {
        // The green area ends at 50, in the midst of the text: three letters of 0.4 * 40 = 16 each
        // reach from 10 to 58. Red multiplied with green is black and with the white page stays
        // red, so a lost blend mode would show.
        const std::string source = documentOf(
            {"0 1 0 rg 0 0 50 60 re f " + state + " gs 1 0 0 rg 0 0 1 RG BT /T 40 Tf 2 Tr 10 20 Td (abc) Tj ET"});
        const PDFFile file = write(open(source));
        EXPECT_PRED_FORMAT2(IsSubstring, "2 Tr (abc)Tj ET", file.text());
        EXPECT_EQ(countDifferences(file.picture(), PDFFile(source).picture()), 0) << state;
    }
}

// In two strings a search would find them twice.
TEST_F(PDFOutputText, glyphsThatAreMarkedOneByOneAreFilledAndStrokedAtOnce) {
    // The pattern or the mask makes plain fill and stroke in one string difficult, in four
    // mixtures: a pattern for the fill, a pattern for the stroke, a mask with plain colours, and a
    // mask with a pattern for the stroke.
    for (const std::string colours : {"/Pattern cs /P scn 0 0 1 RG", "1 0 0 rg /Pattern CS /P SCN",
                                      "/M gs 1 0 0 rg 0 0 1 RG", "/M gs 1 0 0 rg /Pattern CS /P SCN"}) {
        const std::string source = documentOf({colours + " BT /T 40 Tf 2 Tr 10 20 Td (abc) Tj ET"});
        const PDFFile file = write(open(source));
        // The comparison is exact, so a second copy of the word for the stroke would fail it.
        EXPECT_EQ(wordsOf(file), "abc ") << colours;
        EXPECT_EQ(countDifferences(file.picture(), PDFFile(source).picture()), 0) << colours;
    }
}

// Shows the same glyph twice, first in blue and then in a pattern, so that a form kept from the
// first showing can't pass for the second.
TEST_F(PDFOutputText, formsInGlyphsTakeThePatternOfTheText) {
    // The first glyph and the choice of the pattern are the same in both documents. They differ
    // just in the mark that follows.
    const auto pageWith = [](const std::string& mark) {
        return documentOf({"/B gs 0 0 1 rg BT /D 20 Tf 10 20 Td (c) Tj ET /Pattern cs /P scn " + mark});
    };
    const PDFFile file = write(open(pageWith("BT /D 20 Tf 50 20 Td (c) Tj ET")));
    // The form of the glyph c is 10 wide and high. The font matrix of 0.1 and the size 20 make
    // that 10 * 0.1 * 20 = 20, so the glyph at 50, 20 must look like a square of 20 at the same
    // place.
    EXPECT_EQ(countDifferences(file.picture(), PDFFile(pageWith("50 20 20 20 re f")).picture()), 0);
}

// The Cyrillic letter makes the font tell its characters by a table.
TEST_F(PDFOutputText, ligaturesAreFoundByTheirLetters) {
    std::string file = documentOf({"BT 10 30 Td /T 20 Tf (abc) Tj ET"});
    const std::string place = "/FirstChar 97 /LastChar 99 /Widths [400 400 400] /FontDescriptor << /Flags 34 /FontFile";
    // The fonts T and U both contain this piece, and find() gives the first, which is T. The codes
    // 97, 98 and 99 then mean the Cyrillic letter, the ligature and n, so the four characters
    // "Аfin" come from three glyphs.
    file.insert(file.find(place), "/Encoding << /Differences [97 /afii10017 /fi /n] >> ");
    EXPECT_EQ(wordsOf(write(open(file))), "Аfin ");
}

// Readers have no small capitals for a font that the document lacks.
TEST_F(PDFOutputText, smallCapitalsAreEmbedded) {
    // Turns the font M, which has no font file, into a standard one whose encoding asks for small
    // capitals.
    std::string file = documentOf({"BT 10 30 Td /M 20 Tf (abc) Tj ET"});
    const std::string name = "/Odd#20Face", encoding = "/WinAnsiEncoding";
    file.replace(file.find(name), name.size(), "/Helvetica");
    // The search begins at the new name, because the font S has the same encoding further up and
    // must keep it.
    file.replace(file.find(encoding, file.find("/Helvetica")), encoding.size(),
                 "<< /Differences [97 /Asmall /Bsmall /Csmall] >>");
    const PDFFile written = write(open(file));
    // The small capitals still count as lower-case letters in the text, although they look like
    // capitals.
    EXPECT_EQ(fontsOf(written) + wordsOf(written), "Helvetica Type 1C yes;abc ");
}

TEST_F(PDFOutputText, charactersThatShareAGlyphKeepTheirTextsInPostScript) {
    // CIDs 1 and 2 are both glyph 68, but their texts are "x" and "yy". If the glyph alone decided
    // about the text, both would read the same after the way through PostScript.
    const PDFFile file = write(open(documentOf({"BT 10 30 Td /C 20 Tf <000100020001> Tj ET"})), {}, eFormatPostScript);
    // Poppler can't read PostScript, so the file is made a PDF again first. The first line is
    // enough, as the rest is the end of the page.
    EXPECT_EQ(file.run("ps2pdf $F - | pdftotext - - | head -1"), "xyyx\n");
}

// Readers place it by the state in force at the end of its sequence.
TEST_F(PDFOutputText, textInPlaceOfGlyphsStaysAmongItsNeighbours) {
    const PDFFile file =
        write(open(documentOf({"0 0 90 50 re W n BT /T 20 Tf 10 30 Td (a) Tj /Span << /ActualText (xy) >> "
                               "BDC (b) Tj EMC (c) Tj ET"})));
    // The b must be gone from the text and its replacement must stand between a and c, not before
    // or after the word.
    EXPECT_EQ(wordsOf(file), "axyc ");
}

// Readers disagree about such glyphs, so they are drawn. Under them is invisible text.
TEST_F(PDFOutputText, glyphsInAPatternAreFoundAsText) {
    // The second string lies 20 higher than the first. The reader goes from top to bottom, hence
    // "ca" comes before "aa". It is invisible in the source and must be found all the same.
    const PDFFile file =
        write(open(documentOf({"/Pattern cs /P scn BT /D 10 Tf 10 20 Td (aa) Tj 3 Tr 0 20 Td (ca) Tj ET"})));
    EXPECT_EQ(wordsOf(file), "ca aa ");
}

// Adds invisible text to the procedure of the glyph a. The page must look like the one without it,
// since mode 3 within a glyph paints nothing either.
TEST_F(PDFOutputText, invisibleTextWithinGlyphsStaysInvisible) {
    const std::string plain = documentOf({"BT /D 20 Tf 10 20 Td (a) Tj ET"});
    std::string file = plain;
    const std::string glyph = "5 0 5 5 re f", forms = "/Resources << /XObject << /F ";
    file.insert(file.find(glyph) + glyph.size(), " BT /T 9 Tf 3 Tr 2 2 Td (abc) Tj ET");
    // The glyph procedures use the resources of their own font, not those of the page, so T has to
    // be named there. "/Resources << " has 14 characters, which puts the new entry right before
    // /XObject.
    file.insert(file.find(forms) + 14, "/Font << /T 4 0 R >> ");
    EXPECT_EQ(countDifferences(write(open(file)).picture(), PDFFile(plain).picture()), 0);
}

// One name tells its character. Readers take the code of the other for its character, which needs no table.
TEST_F(PDFOutputText, glyphsWithoutTextKeepTheirCodes) {
    std::string file = documentOf({"BT /D 10 Tf 9 9 Td (ac) Tj ET"});
    // Renames the glyph c to zz in the encoding and in the list of procedures, which must agree
    // for the glyph to be found. Both replacements keep the length of what they replace.
    file.replace(file.find("/b /c]"), 6, "/b/zz]").replace(file.find(" /c 16"), 6, "/zz 16");
    EXPECT_EQ(wordsOf(write(open(file))), "ac ");
}

// Where no name tells the character, Poppler takes the code of an outline, too.
TEST_F(PDFOutputText, lettersWithoutTextKeepTheirCodes) {
    // The names of the glyphs stand in the outline font itself, so the test exchanges one there
    // and not just in the PDF.
    const std::string font = platform::read_bytes("/usr/share/fonts/opentype/urw-base35/C059-Roman.otf");
    for (const char* name : {"Zqxyvw", "a00065"}) {
        std::string program = font;
        // Each name has six letters like "Abreve", so nothing in the font moves. "a00065" looks as
        // if it held a number, but the text must come from the code 98, which is b.
        program.replace(program.find("Abreve"), 6, name);
        std::string file = documentOf({"BT /S 20 Tf 9 9 Td (abca) Tj ET"}, program);
        const std::string encoding = "/WinAnsiEncoding";
        file.replace(file.find(encoding), encoding.size(), "<</Differences [97 /a /" + std::string(name) + " /c]>>");
        EXPECT_EQ(wordsOf(write(open(file))), "abca ");
    }
}

// Without them, the brackets of most manuals would be control characters, as would Thai text.
TEST_F(PDFOutputText, unpublishedGlyphNamesTellCharacters) {
    const std::pair<const char*, const char*> cases[] = {{"/angbracketleft", "⟨c⟨ "},
                                                         {"/ThaiCharacterKoKai", "กcก "},
                                                         {"/ThaiCharacterMaiHan_akatLeft", "ัcั "},
                                                         {"/harpoonleftright", "⇌c⇌ "},
                                                         {"/arrowhookleft", "↪c↪ "}};
    for (const auto& [name, words] : cases) {
        std::string file = documentOf({"BT /D 10 Tf 9 9 Td (aca) Tj ET"});
        // The name must change twice: the encoding leads from the code to the name, and /CharProcs
        // from the name to the drawing. The glyph c keeps its known name and shows that its
        // neighbours aren't disturbed.
        file.replace(file.find("/a /b /c]"), 2, name).replace(file.find("/a 14 0 R"), 2, name);
        EXPECT_EQ(wordsOf(write(open(file))), words);
    }
}

// The source tells that the character is unknown. Without that, readers would take the CID for one.
TEST_F(PDFOutputText, unknownCharactersStayUnknown) {
    std::string file = documentOf({"BT /C 9 Tf 9 9 Td <00010003> Tj ET"});
    // Now the source itself maps CID 3 to U+FFFD, the character that stands for an unknown one.
    file.replace(file.find("<0002> <0000>"), 13, "<0003> <fffd>");
    EXPECT_EQ(wordsOf(write(open(file))), "x\ufffd ");
}

// Nothing is drawn for CID 5000, as the embedded font has fewer glyphs.
TEST_F(PDFOutputText, charactersWithoutGlyphsKeepTheirText) {
    // 0x1388 is 5000, far beyond the four CIDs of the font's glyph map. The /ToUnicode table still
    // says that it is a y.
    std::string file = documentOf({"BT /C 9 Tf 9 9 Td <000113880001> Tj ET"});
    file.replace(file.find("<0002> <0000>"), 13, "<1388> <0079>");
    const PDFFile result = write(open(file));
    EXPECT_EQ(wordsOf(result), "xyx ");
    // Compared without any tolerance: the character adds text but no mark.
    EXPECT_EQ(result.picture(), PDFFile(file).picture());

    // A simple font without a "cmap" and with the "post" table of version 3 knows no letter.
    std::string nameless = trueTypeWith("post", 0, {"\0\3\0\0", 4});
    // Only the tag in the directory changes, so the table is still in the file but can't be found
    // under its name. The letters can then be told just by the encoding of the PDF.
    nameless.replace(nameless.find("cmap"), 4, "none");
    EXPECT_EQ(wordsOf(write(open(documentOf({"BT /S 9 Tf 9 9 Td (bac) Tj ET"}, nameless)))), "bac ");
}

// They are blanks of the same number, and the fonts have the same name.
TEST_F(PDFOutputText, charactersWithoutGlyphsAreToldApartByFont) {
    // The fonts C and Q both show CID 5000, on two lines. For C it is a y, for Q the character
    // U+1388.
    std::string file = documentOf({"BT /C 9 Tf 9 30 Td <00011388> Tj /Q 9 Tf 0 -20 Td <13881388> Tj ET"});
    file.replace(file.find("<0002> <0000>"), 13, "<1388> <0079>");
    // Copies the whole dictionary of the font C, from its type to the end of the object, with the
    // closing brackets. It becomes an entry of the page's fonts in its own right under the name
    // /Q.
    const size_t font = file.find("/Type /Font /Subtype /Type0"), end = file.find("endobj", font);
    std::string other = "/Q << " + file.substr(font, end - font);
    // The first reference "9 0 R" in the copy is its /ToUnicode table. With /Identity-H instead,
    // each CID is its own character.
    other.replace(other.find("9 0 R"), 5, "/Identity-H");
    file.insert(file.find("/C 8 0 R"), other);
    EXPECT_EQ(wordsOf(write(open(file))), "xy \u1388\u1388 ");
}

// Its letter would be a blank among those that the source tells.
TEST_F(PDFOutputText, anUnknownLetterPartsNoWord) {
    // CID 3 has a glyph, but the usual /ToUnicode table doesn't mention it.
    EXPECT_EQ(wordsOf(write(open(documentOf({"BT /C 9 Tf 9 9 Td <000100030001> Tj ET"})))), "x\ufffdx ");
}

// Its text belongs to the letter before it, as with the parts of many Indic and Arabic letters. Poppler takes the
// letter for a gap.
TEST_F(PDFOutputText, aLetterMayAddNothingToTheText) {
    std::string file = documentOf({"BT /C 9 Tf 9 9 Td <000100030001> Tj ET"});
    // Maps CID 3 to an empty text, which is something else than no entry. The spaces fill the
    // entry up to the old 13 characters.
    file.replace(file.find("<0002> <0000>"), 13, "<0003> <>    ");
    EXPECT_EQ(wordsOf(write(open(file))), "x x ");
    // PDF/A-2u demands a character for each glyph, so an empty text can't be written there. A
    // space of no width takes its place.
    EXPECT_EQ(wordsOf(write(open(file), {{"preset", "PDF/A-2u"}})), "x\u200bx ");
    // A package is opened again and written as a PDF, since the words are read by Poppler, which
    // doesn't know XPS.
    const std::string package = write(open(file), {}, eFormatXPS).bytes;
    EXPECT_EQ(wordsOf(write(IInput::create(root, eFormatXPS)->open(streamOf(package)))), "x x ");
}

// Browsers write joined letters so: some stand before those that they follow in the text, and the font may not know
// them. Each part of the text stays near its letters.
TEST_F(PDFOutputText, lettersHaveTheTextOfTheirMark) {
    // The letters are shown within a mark whose /ActualText is the given text. Between them they
    // cover more text than letters, fewer, another order and letters that the font doesn't know.
    const struct {
        const char *letters, *text;
    } cases[] = {
        {"/C 9 Tf <0001000300030001> Tj", "yz"}, // unknown letters between known ones
        {"/C 9 Tf <0003> Tj 5 1 Td <0001> Tj", "yx"},
        {"(b) Tj 5 1 Td (a) Tj", "ab"},
        {"(b) Tj 5 1 Td (a) Tj 5 -1 Td (c) Tj", "ab"},
        {"(abcbabc) Tj", "aacbabbbc"},
        {"(b) Tj", "B"}, // a capital by its style alone
    };
    for (const auto& [letters, text] : cases) {
        // A plain c goes before the mark. Its width of 602 at size 9 is about 5.4, so the marked
        // letters follow without a gap and belong to the same word.
        const std::string file = documentOf({std::string("BT /S 9 Tf 9 9 Td (c) Tj 5.4 0 Td /Span << /ActualText (") +
                                             text + ") >> BDC " + letters + " EMC ET"});
        const std::string package = write(open(file), {}, eFormatXPS).bytes;
        std::string found = wordsOf(write(IInput::create(root, eFormatXPS)->open(streamOf(package))));
        // The way through a package may leave spaces and spaces of no width between the letters.
        // They are taken out, because the order and the completeness of the text are what counts
        // here.
        for (const std::string_view invisible : {" ", "\u200b"})
            for (size_t at; (at = found.find(invisible)) != found.npos;)
                found.erase(at, invisible.size());
        EXPECT_EQ(found, std::string("c") + text) << letters;
        // In the archive the text must be whole, so nothing is removed before this comparison.
        EXPECT_EQ(wordsOf(write(open(file), {{"preset", "PDF/A-2u"}})), std::string("c") + text + ' ') << letters;
    }
}

// A run has a space wherever its source knew no character. Here the font knows it.
TEST_F(PDFOutputText, aLetterIsNoSpace) {
    // Glyphs 68, 69 and 68 are a, b and a, while the text of the run claims a space in the middle.
    const PDFFile file = writeRun(trueType, [](IDOMGlyphs& run) {
        run.setUnicodeString(u"a a");
        run.setIndices("68;69;68");
    });
    EXPECT_EQ(wordsOf(file), "aba ");
}

// Fonts of emoji can have pictures in place of outlines.
TEST_F(PDFOutputText, lettersWithoutOutlinesAreTold) {
    // The lengths are given where a literal holds zero bytes, as it would otherwise end at the
    // first one.
    const std::string sizes = std::string("\0\3\0\0\0\0\0\1", 8) + std::string(44, '\0') + "\x20\x20\x20\1";
    // The bytes go in while the table still has its old tag, since it is looked up by that. The
    // loop below then renames the tables of the outlines to those of the pictures, in the
    // directory alone.
    std::string pictures = trueTypeWith("loca", 0, sizes);
    for (const auto& [outlines, images] : {std::pair{"glyf", "CBDT"}, {"loca", "CBLC"}})
        pictures.replace(pictures.find(outlines), 4, images);
    // Losses are gathered here as long as the scope lives, so both must stand before the writing.
    CLossReport losses;
    const CLossScope scope(&losses);
    writeRun(pictures, [](IDOMGlyphs&) {});
    // Both letters of the run lack an outline, but the font is reported once and not per letter.
    EXPECT_EQ(losses.describe(),
              std::vector<std::string>{"1 font is damaged; some of its characters could not be drawn"});
}

// Its text is a space with a combining mark, which would go to the letter before it.
TEST_F(PDFOutputText, anAccentThatStandsAloneKeepsItsSpace) {
    std::string file = documentOf({"BT /C 9 Tf 9 9 Td <00010003> Tj ET"});
    // The text of CID 3 is now two characters, a space and the combining diaeresis.
    file.replace(file.find("<0002> <0000>"), 13, "<0003> <00200308>");
    EXPECT_EQ(wordsOf(write(open(file))), "x \u0308 ");
}

// Asks the output for formats that can't hold the text as it is painted: PDF 1.3 has no blend
// modes. The look may then end in a picture, but a search must still find the word.
TEST_F(PDFOutputText, textInPicturesIsFound) {
    const std::pair<std::string, std::string> cases[] = {
        {"/B gs", "PDF1.3"}, {"/N gs /Pattern cs /P scn", "PDF/A-2b"}, // The standards allow no transfer functions.
    };
    for (const auto& [state, preset] : cases) {
        const std::string source = documentOf({"BT " + state + " /T 20 Tf 10 30 Td (abc) Tj ET"});
        EXPECT_EQ(wordsOf(write(open(source), {{"preset", preset}})), "abc ") << preset;
    }
}

// PDF/A-1 has no transparency. Text of no opacity leaves nothing to paint when that is resolved,
// and could easily be dropped with it.
TEST_F(PDFOutputText, clearTextOutlastsFlattening) {
    const std::string source = documentOf({"BT /Z gs /T 20 Tf 10 30 Td (abc) Tj ET"});
    EXPECT_EQ(wordsOf(write(open(source), {{"preset", "PDF/A-1b"}})), "abc ");
}

// Each of the 150 pages uses both fonts, so they must be carried from page to page instead of
// being written anew.
TEST_F(PDFOutputText, aFontOfManyPagesStandsOnce) {
    const PDFFile file = write(open(documentOf(std::vector<std::string>(150, "BT /T 9 Tf (a) Tj /D 9 Tf (a) Tj ET"))));
    EXPECT_EQ(fontsOf(file), "Century Type 1C yes;[none] Type 3 yes;");
}

// T and U have different subset tags but the same name and the same font file. One string uses
// each, and the result must be one font with the glyphs of both.
TEST_F(PDFOutputText, theSubsetsOfAFontAreJoined) {
    const PDFFile file = write(open(documentOf({"BT 10 30 Td /T 20 Tf (ab) Tj /U 20 Tf (c) Tj ET"})));
    EXPECT_EQ(fontsOf(file), "Century Type 1C yes;");
    EXPECT_EQ(wordsOf(file), "abc ");
}

// The widths 450, 500 and 650 are unlike those of a usual font, so they can come just from the
// document.
TEST_F(PDFOutputText, aSubstituteHasTheDocumentsWidths) {
    const std::string source = documentOf({"BT /M 20 Tf 10 30 Td (ac) Tj ET"});
    const std::string named = write(open(source)).text(); // Readers fit their font by letters that aren't shown, too.
    for (const char* part : {"/Widths [ 450 500 650 ]", "/StemV 77", "/Flags 34"})
        EXPECT_PRED_FORMAT2(IsSubstring, part, named);
    EXPECT_PRED_FORMAT2(IsNotSubstring, "/StemH", named); // the document doesn't tell it
    // An embedded font needs the widths of the letters that it holds. As b isn't shown, its width
    // of 500 is expected as 0, whereas the font that is merely named keeps it.
    const PDFFile embedded = write(open(source), {{"embedfonts", "true"}});
    EXPECT_EQ(fontsOf(embedded), "Odd-Face Type 1C yes;");
    EXPECT_PRED_FORMAT2(IsSubstring, "/Widths [ 450 0 650 ]", embedded.text());
}

TEST_F(PDFOutputText, aMissingIdentityFontIsRemappedUnlessToldOtherwise) {
    std::string source = documentOf({"BT /C 40 Tf 10 20 Td <0001> Tj ET"});
    // The last match is the descriptor of C, while S names the same font file further up. With '_'
    // for the F the key means nothing to a reader, so C is a missing font and the file keeps its
    // length.
    source[source.rfind("/FontFile2 7") + 1] = '_';
    const shared_ptr<IPDFInput> input = IPDFInput::create(getRoot(root), nullptr);
    const PDFFile remapped = write(input->open(streamOf(source)));
    EXPECT_EQ(wordsOf(remapped), "x ");
    input->setRemapIdentityFonts(false);
    const std::string unmapped = write(input->open(streamOf(source))).picture();
    // Shows that the setting has an effect at all. Otherwise the comparison below would prove
    // nothing.
    EXPECT_NE(unmapped, remapped.picture());
    const platform::scoped_environment setting("VEXA_DONT_REMAP_IDENTITY_TYPE11", "1");
    // Here open() makes an input of its own, which gets no setting by a call. The environment
    // alone must lead to the same picture.
    EXPECT_EQ(write(open(source)).picture(), unmapped);
}

TEST_F(PDFOutputText, theCallersFontForAStandardOneIsEmbedded) {
    // The first font asks for a Cyrillic letter by its glyph name, the second for a plain a. Both
    // are the same standard font without a file.
    const std::string source =
        PdfText(
            onePage("BT 10 30 Td /F 9 Tf (a) Tj /G 9 Tf (a) Tj ET", "/Font << /F 5 0 R /G 6 0 R >>", "",
                    {"<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding << /Differences [97 /afii10017] "
                     ">> >>",
                     "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>"}))
            .withTable();
    const shared_ptr<IPDFInput> input = IPDFInput::create(getRoot(root), nullptr);
    input->setBase35FontReplacement("Helvetica", "DejaVuSerif");
    // The replacement is in force while this document is opened. It is written after the
    // replacement has been taken back, and must still have it.
    const shared_ptr<IDocumentAssembly> opened = input->open(streamOf(source));
    input->setBase35FontReplacement("Helvetica", ""); // concerns only what is opened from now on
    EXPECT_EQ(fontsOf(write(opened)), "Helvetica Type 1C yes;Helvetica Type 1 no;");
    EXPECT_EQ(fontsOf(write(input->open(streamOf(source)))), "Helvetica Type 1 no;");
}

// Compares the list of fonts without and with each variable, for the same source.
TEST_F(PDFOutputText, theEnvironmentChangesHowFontsAreWritten) {
    const struct {
        const char *variable, *value;
        // The last case needs several pages: two empty ones lie between the uses of the font S.
        // With a threshold of 1 the font is given up in that gap and written a second time for the
        // last page, so it is listed twice.
        std::vector<std::string> pages;
        const char *without, *with; // what pdffonts lists
    } cases[] = {
        {"VEXA_DONT_USE_RAW_REQUESTED_FONT_NAME",
         "1",
         {"BT /M 9 Tf 9 9 Td (a) Tj ET"},
         "Odd Face Type 1 no;",
         "Odd-Face Type 1 no;"},
        {"VEXA_EMBED_ALL_CIDFONT",
         "1",
         {"BT /V 9 Tf 9 9 Td <0022> Tj ET"},
         "Mincho-UniJIS-UTF16-V CID Type 0 UniJIS-UTF16-V no;",
         "Mincho-Identity-V CID Type 0C yes;"},
        {"D_STALE_FONT_DISCARD_THRESH",
         "1",
         {"BT /S 9 Tf (a) Tj ET", "", "", "BT /S 9 Tf (a) Tj ET"},
         "Mono TrueType yes;",
         "Mono TrueType yes;Mono TrueType yes;"},
    };
    for (const auto& c : cases) {
        const std::string source = documentOf(c.pages);
        // Comes before the variable is set, and the setting ends with each round, so no case sees
        // the variable of another.
        EXPECT_EQ(fontsOf(write(open(source))), c.without);
        const platform::scoped_environment setting(c.variable, c.value);
        EXPECT_EQ(fontsOf(write(open(source))), c.with) << c.variable;
    }
}

// Each of the two subsets has a triangle for one CID.
TEST_F(PDFOutputText, subsetsOfACIDFontBecomeOneUnlessToldOtherwise) {
    // Builds two fonts of the same name with different tags, "AAAAAA+Triangle" and
    // "BBBBBB+Triangle", and one character from each.
    std::vector<std::string> objects;
    std::string fonts, text;
    for (const int cid : {1, 2}) {
        const std::string name = std::string(6, char('@' + cid)) + "+Triangle", number = std::to_string(cid);
        // Gives the number that a coming object will have, as the objects of this list begin at 5.
        // It must be called before the object is added: for CID 1 the font is 5 and its file 6,
        // for CID 2 they are 7 and 8.
        const auto reference = [&objects](int after) {
            return std::to_string(5 + std::ssize(objects) + after) + " 0 R";
        };
        fonts += "/F" + number + " " + reference(0);
        text += "/F" + number + " 30 Tf <000" + number + "> Tj ";
        objects.push_back("<< /Type /Font /Subtype /Type0 /BaseFont /" + name +
                          " /Encoding /Identity-H /DescendantFonts "
                          "[<< /Type /Font /Subtype /CIDFontType0 /DW 600 /BaseFont /" +
                          name +
                          " /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> /FontDescriptor "
                          "<< /Type /FontDescriptor /FontName /" +
                          name + " /Flags 4 /FontFile3 " + reference(1) + " >> >>] >>");
        objects.push_back(stream("/Subtype /CIDFontType0C", rip::cid_keyed_triangle("Identity", uint16_t(cid))));
    }
    const std::string source =
        PdfText(onePage("BT " + text + "ET", "/Font << " + fonts + " >>", "", objects)).withTable();
    const std::string one = "Triangle-Identity-H CID Type 0C yes;";
    EXPECT_EQ(fontsOf(write(open(source))), one);
    const platform::scoped_environment setting("VEXA_DONT_MERGE_CIDCFF", "1");
    // The same document without merging proves that the source has two fonts and that one was no
    // accident.
    EXPECT_EQ(fontsOf(write(open(source))), one + one);
}

// A TrueType subset has any advance for a blank that it left out, here the no-break space. /MissingWidth may give it
// another one.
TEST_F(PDFOutputText, trueTypeSubsetsNeedNotAgreeOnBlanksThatTheyLeftOut) {
    // Numbers of glyphs in this font, not character codes.
    constexpr size_t noBreakSpace = 98, space = 3;
    const std::string whole = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    const std::string spaceWidth = "/FirstChar 32 /LastChar 32 /Widths [318]";
    // Writes a page with two fonts, one from the whole program and one from a program in which a
    // single glyph has another advance, and returns the fonts of the result. One font means that
    // they could be joined.
    const auto fontsWithOther = [&](size_t glyph, const std::string& widths) {
        std::vector<std::string> objects;
        // An entry of "hmtx" has four bytes and begins with the advance, so 4 * glyph is the high
        // byte of that advance. Setting it to 4 makes the advance 1024 or a little more.
        for (const auto& [program, given] :
             {std::pair{whole, spaceWidth}, {trueTypeWith("hmtx", 4 * glyph, "\x04", whole), widths}}) {
            // A font is followed by its program, so the program is one number further: 5 and 6,
            // then 7 and 8.
            objects.push_back("<< /Type /Font /Subtype /TrueType /BaseFont /ABCDEF+Sans /Encoding /WinAnsiEncoding " +
                              given + " /FontDescriptor << /Flags 32 /MissingWidth 600 /FontFile2 " +
                              std::to_string(6 + objects.size()) + " 0 R >> >>");
            objects.push_back(stream("", program));
        }
        return fontsOf(write(open(
            PdfText(onePage("BT /F 9 Tf (a b) Tj /G 9 Tf (bc) Tj ET", "/Font << /F 5 0 R /G 7 0 R >>", "", objects))
                .withTable())));
    };
    const std::string one = "Sans TrueType yes;";
    // Neither string shows the no-break space, so its odd advance mustn't keep the fonts apart.
    EXPECT_EQ(fontsWithOther(noBreakSpace, spaceWidth), one);
    // Here the second font gives the space a width in /Widths, so it counts and the disagreement
    // is real.
    EXPECT_EQ(fontsWithOther(space, spaceWidth), one + one);
    // The second font now has widths for b and c alone. The space isn't among them, so its
    // different advance is that of a blank which was left out, and the fonts become one.
    EXPECT_EQ(fontsWithOther(space, "/FirstChar 98 /LastChar 99 /Widths [635 550]"), one);
}

// Images that have to be decoded get Flate, whatever their source had.
TEST_F(PDFOutputText, theEnvironmentKeepsTheFilterOfAnImage) {
    // Packs the same image twice, 64 * 64 = 4096 bytes of '@', once by run lengths and once by
    // LZW.
    std::string runs, codes = "100000000"; // LZW codes of nine bits: clear the table, then ever longer runs
    // The length byte 0x81 is 129 and means 257 - 129 = 128 copies of the next byte. 32 such runs
    // are 4096.
    for (int i = 0; i < 32; ++i)
        runs += "\x81@";
    const auto add = [&codes](unsigned code) { codes += std::bitset<9>(code).to_string(); };
    add('@');
    // Each code is used just when it comes to be defined and stands for a run one longer than the
    // one before: 258 for two bytes, 346 for 90. Together these are 4094, and the single bytes
    // before and after make 4096. The codes stay below 511, so nine bits are enough throughout.
    for (unsigned run = 258; run < 347; ++run)
        add(run);
    add('@');
    add(257); // the end
    // Fills the last byte with zero bits. The 93 codes have 837 bits, which become 840 or 105
    // bytes.
    codes.resize((codes.size() + 7) / 8 * 8, '0');
    std::string packed;
    for (size_t i = 0; i < codes.size(); i += 8)
        packed += char(std::bitset<8>(codes, i, 8).to_ulong());
    const struct {
        const char* variable;
        std::string filter, data;
    } cases[] = {{"VEXA_ALLOW_RLE_PREFERRED", "/RunLengthDecode", runs},
                 {"VEXA_ALLOW_LZW_PREFERRED", "/LZWDecode", packed}};
    for (const auto& [variable, filter, data] : cases) {
        const std::string image = stream("/Subtype /Image /Width 64 /Height 64 /BitsPerComponent 8 /ColorSpace "
                                         "/DeviceGray /Filter " +
                                             filter,
                                         data);
        const std::string source = PdfText(onePage("/I Do", "/XObject << /I 5 0 R >>", "", {image})).withTable();
        // The filter is looked for in the raw bytes of the file, so the objects mustn't be
        // compressed.
        const Settings settings = {{"reencodeimages", "true"}, {"compressobjects", "false"}};
        // Without the variable the filter of the source must be gone, which also shows that a
        // later match isn't found by chance.
        EXPECT_PRED_FORMAT2(IsNotSubstring, filter, write(open(source), settings).bytes);
        const platform::scoped_environment setting(variable, "1");
        EXPECT_PRED_FORMAT2(IsSubstring, filter, write(open(source), settings).bytes);
    }
}

// Nothing here knows these characters, but the reader of the written file may have their font.
TEST_F(PDFOutputText, unknownCharactersOfAMissingFontKeepTheirCIDs) {
    std::string source = documentOf({"BT /C 20 Tf 10 20 Td <13880001138913881388> Tj ET"});
    // Takes the font file from C alone, by the same exchange of a letter in its key.
    source[source.rfind("/FontFile2 7") + 1] = '_';
    const Settings settings{{"embedidentitycidfonts", "false"}};
    const PDFFile file = write(open(source), settings);
    EXPECT_EQ(file.complaints(), "");
    // The string holds the CIDs 5000, 1, 5001, 5000 and 5000. The known CID 1 is written
    // differently and parts it, which leaves <1388> before it and <138913881388> after it.
    for (const char* text : {"<1388>", "<138913881388>"})
        EXPECT_PRED_FORMAT2(IsSubstring, text, file.content());
    const platform::scoped_environment setting("VEXA_DONT_EXPAND_IDENTITY_SUBSTITUTE", "1");
    const std::string without = write(open(source), settings).content();
    EXPECT_PRED_FORMAT2(IsNotSubstring, "1389", without);
}

TEST_F(PDFOutputText, aSubstituteLosesTheAccentButNotTheLetter) {
    // Both pieces have 53 characters, so the file keeps its length. Room for the new encoding is
    // gained by dropping /LastChar.
    const std::string usual = "/Encoding /WinAnsiEncoding /FirstChar 97 /LastChar 99",
                      accented = "/Encoding <</Differences[97/etilde]>> /FirstChar 97  ";
    std::string source = documentOf({"BT /M 40 Tf 10 20 Td (a) Tj ET"});
    // The font S has the same piece further up, so the last match is taken, which is M.
    source.replace(source.rfind(usual), usual.size(), accented);
    const PDFFile file = write(open(source));
    EXPECT_EQ(wordsOf(file), "ẽ ");
    EXPECT_PRED_FORMAT2(IsSubstring, "/etilde", file.text());
    // It isn't said how the letter looks, but the page mustn't be empty: the substitute may lack
    // the accented glyph and then has to show the plain one.
    EXPECT_NE(write(open(source), {{"embedfonts", "true"}}).picture(), PDFFile(documentOf({""})).picture());
}

TEST_F(PDFOutputText, glyphsOfAMissingFontMayStandForSeveralTexts) {
    // Left open, so that B can add its /ToUnicode table before the brackets close.
    const std::string font = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica";
    const std::string source =
        PdfText({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Pages /Count 1 /Kids [3 0 R] >>",
                 "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 100 60] /Contents 4 0 R /Resources << /Font << /A " +
                     font + " >> /B " + font + " /ToUnicode 5 0 R >> >> >> >>",
                 stream("", "BT /A 20 Tf 10 20 Td (ab) Tj /B 20 Tf (ab) Tj ET"),
                 stream("", "1 beginbfchar <61> <0078> endbfchar")})
            .withTable();
    const PDFFile file = write(open(source));
    // If the fonts were joined by name alone, one of the two texts of the first letter would be
    // lost.
    EXPECT_EQ(wordsOf(file), "abxb ");
    EXPECT_EQ(countDifferences(file.picture(), PDFFile(source).picture()), 0);
}

// Uses a Type 1 font, a CID font, a TrueType font and a missing one on a single page. An archive
// must embed them all, so the missing one needs a substitute.
TEST_F(PDFOutputText, archivesHaveWhatTheirFontsNeed) {
    const std::string source = documentOf({"BT /T 9 Tf (ab) Tj /C 9 Tf <0001> Tj /S 9 Tf (a) Tj /M 9 Tf (a) Tj ET"});
    const PDFFile file = write(open(source), {{"preset", "PDF/A-1b"}});
    EXPECT_PRED_FORMAT2(IsNotSubstring, " no;", fontsOf(file));
    // /CharSet names the glyphs of the Type 1 subset, here a and b, which are those that the font
    // T shows. /CIDSet does the same for CID fonts.
    for (const char* part : {"/CharSet (/a/b)", "/CIDSet", "xmpRights:Marked"})
        EXPECT_PRED_FORMAT2(IsSubstring, part, file.text());
}

TEST_F(PDFOutputText, whatMayNotBeWrittenIsRefused) {
    // The number at byte 8 of "OS/2" holds the embedding rights, and 2 means that the font mustn't
    // be embedded.
    const std::string restricted = trueTypeWith("OS/2", 8, std::string("\0\2", 2));
    const Settings blocking{{"blocknotdefglyphs", "true"}};
    // The cases are about glyphs that stand for a missing one, characters without Unicode, fonts
    // without the right to be embedded, and hints that can't be run. Each is refused because of
    // its setting or preset.
    const struct {
        std::string content, program;
        Settings settings;
        const char* failure;
    } cases[] = {
        {"/C 9 Tf <0000> Tj", trueType, blocking, "CID text references marking Glyph ID 0"},
        {"/S 9 Tf <01> Tj", trueType, blocking, "Regular text references marking notdef glyph"},
        {"/C 9 Tf <0003> Tj", trueType, {{"preset", "PDF/A-2u"}}, "Unable to generate Unicode information"},
        {"/C 9 Tf <0001> Tj", restricted, {{"preset", "PDF/A-2b"}}, "PDF/A: Restricted font"},
        {"/S 9 Tf (a) Tj", restricted, {{"preset", "PDF/A-1b"}}, "PDF/A: Restricted font"},
        {"/S 9 Tf (a) Tj",
         trueTypeWith("fpgm", 0, "\x28"), // no such instruction
         {{"ttfinvalidhints", "error"}},
         "transforms/fonts/hintprocessor"},
    };
    for (const auto& c : cases)
        EXPECT_PRED_FORMAT2(IsSubstring, c.failure,
                            failureOf(documentOf({"BT " + c.content + " ET"}, c.program), c.settings));
    std::string unheardOf = documentOf({"BT /C 9 Tf <0003> Tj ET"});
    // The first match is the collection of C. The new name is filled up to ten characters so that
    // nothing after it moves.
    unheardOf.replace(unheardOf.find("(Identity)"), 10,
                      "(Plots)   "); // No reader knows the characters of this collection.
    EXPECT_PRED_FORMAT2(IsSubstring, "Unable to generate Unicode", failureOf(unheardOf, {{"preset", "PDF/A-2u"}}));
    // A glyph that nobody sees is left out instead.
    EXPECT_EQ(fontsOf(write(open(documentOf({"0 0 1 1 re W n BT /S 9 Tf 50 50 Td <01> Tj ET"})), blocking)), "");
    const std::string simple = documentOf({"BT /S 9 Tf (a) Tj ET"}, restricted);
    const PDFFile drawn = write(open(simple)); // The text has become shapes, but can be found.
    EXPECT_EQ(wordsOf(drawn), "a ");
    // The letters are drawn as shapes, and the text for searching stands in a font of its own that
    // isn't made from the restricted one.
    EXPECT_EQ(fontsOf(drawn), "Blank CID TrueType yes;");
    // With the permission of the caller the same document keeps its real font.
    EXPECT_EQ(fontsOf(write(open(simple), {{"allowrestrictedfonts", "true"}})), "Mono TrueType yes;");
}

// Goes from bytes that are no font at all to tables that are empty, too short or wrong. Writing
// must never fail for them, and a loss is reported where something is missing from the page.
TEST_F(PDFOutputText, aDamagedFontCostsNoMoreThanItsText) {
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript})
        for (const bool invisible : {false, true}) {
            // A new report for each of the six rounds, so that the expected single line can't stem
            // from a round before.
            CLossReport losses;
            const CLossScope scope(&losses);
            writeRun(
                "no font", [&](IDOMGlyphs& run) { run.setInvisible(invisible); }, format);
            if (!invisible)
                EXPECT_EQ(losses.describe(), std::vector<std::string>{"Something could not be drawn as it should be "
                                                                      "(text without a usable font)"})
                    << format;
        }

    // The length of a table stands 12 bytes after the start of its tag. Set to 0, it leaves the
    // table empty while its bytes and those of the others stay where they are.
    const auto emptyTables = [](std::initializer_list<const char*> tags) {
        std::string font = trueType;
        for (const char* tag : tags)
            font.replace(font.find(tag) + 12, 4, 4, '\0');
        return font;
    };
    // This report is shared by the writings that follow. It must still be empty after those that
    // can do without the damaged part, which is checked before the font without "maxp" adds its
    // loss.
    CLossReport losses;
    const CLossScope scope(&losses);
    // A font may do without its rights and names, but not without the number of its glyphs.
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript})
        writeRun(
            emptyTables({"OS/2", "post"}), [](IDOMGlyphs&) {}, format);
    // The engine refuses a font with too short a table, which can still be drawn.
    std::string cut = trueType;
    // The length 4 covers just the version at the start of "maxp", so the number of glyphs lies
    // outside of the table.
    cut.replace(cut.find("maxp") + 12, 4, std::string("\0\0\0\4", 4));
    const auto enlarge = [](IDOMGlyphs& run) { run.setFontRenderingEmSize(40); };
    const PDFFile drawn = writeRun(cut, enlarge);
    EXPECT_EQ(wordsOf(drawn), "ab ");
    EXPECT_LT(countDifferences(drawn.picture(), writeRun(trueType, enlarge).picture()), 30) << "Only edges differ.";
    EXPECT_TRUE(losses.isEmpty());
    writeRun(emptyTables({"maxp"}), [](IDOMGlyphs&) {});
    EXPECT_FALSE(losses.isEmpty());

    // The limits of a TrueType font can be made anew.
    const std::string source = documentOf({"BT /S 20 Tf 9 9 Td (a) Tj ET"}, trueTypeWith("maxp", 0, "\7"));
    const std::string package = write(open(source), {}, eFormatXPS).bytes;
    const shared_ptr<IDocumentAssembly> written = IInput::create(root, eFormatXPS)->open(streamOf(package));
    EXPECT_EQ(wordsOf(write(written)), "a ");
}

TEST_F(PDFOutputText, aDamagedLetterLeavesItsNeighboursText) {
    constexpr size_t letter = 0x44;
    // "loca" has four bytes for each glyph of this font and gives its place within "glyf". For the
    // letter a, glyph 68, the entry is at 68 * 4 = 272.
    const size_t outline = numberInTrueType(placeOfTable("loca") + letter * 4);
    const PDFFile written =
        write(open(documentOf({"BT /S 9 Tf 9 9 Td (bac) Tj ET"}, trueTypeWith("glyf", outline, "\x7f"))));
    EXPECT_EQ(wordsOf(written), "bac ");
}

TEST_F(PDFOutputText, wordsOfWideSetFontsStayWholeInPackages) {
    for (const char* text : {"/S 9 Tf 9 9 Td (bac)", "/C 9 Tf 9 9 Td <000300010003>"}) {
        std::string source = documentOf({"BT " + std::string(text) + " Tj ET"});
        // Changes the widths of S and C in the PDF from 602 to 900, while the font program keeps
        // its own. The letters then stand apart by much more than their glyphs need.
        for (const std::string usual : {"[602 602 602]", "/DW 602"})
            source.replace(source.find(usual), usual.size(), std::regex_replace(usual, std::regex("602"), "900"));
        const std::string package = write(open(source), {}, eFormatXPS).bytes;
        const shared_ptr<IDocumentAssembly> written = IInput::create(root, eFormatXPS)->open(streamOf(package));
        // Looks at the start of the text alone. A space there means that the gaps between the
        // letters were taken for the ends of words.
        EXPECT_PRED_FORMAT2(IsNotSubstring, " ", wordsOf(write(written)).substr(0, 3)) << text;
    }
}

// Fonts that are made of the document's have the widths that it gives, and vertical glyphs hang from their middles.
TEST_F(PDFOutputText, verticalTextOfWideSetFontsKeepsItsPlace) {
    std::string source = documentOf({"BT /C 20 Tf 50 55 Td <00010000> Tj ET"}); // The second is missing.
    source.replace(source.find("Identity-H"), 10, "Identity-V");
    // The middle of a width of 900 is 450, which at size 20 puts the glyph 9 to the left of its
    // place. With the 602 of the font program it would be about 6, so a glyph hung by the wrong
    // width is off by 3.
    source.replace(source.find("/DW 602"), 7, "/DW 900");
    const std::string picture = PDFFile(source).picture(), package = write(open(source), {}, eFormatXPS).bytes;
    const PDFFile written = write(IInput::create(root, eFormatXPS)->open(streamOf(package)));
    EXPECT_EQ(countDifferences(written.picture(), picture), 0);
    // The direct way into an archive must give the same picture as the way through a package.
    EXPECT_EQ(countDifferences(write(open(source), {{"preset", "PDF/A-2b"}}).picture(), picture), 0);
}

// Some readers forget a soft mask over text, unless a group has it.
TEST_F(PDFOutputText, maskedTextIsLightInAllReaders) {
    const PDFFile written = writeRun(trueType, [&](IDOMGlyphs& run) {
        run.setFontRenderingEmSize(40);
        // The mask lets half of the black text through, so its darkest spot should be half of 255,
        // about 127. At size 40 and 300 dots per inch there are spots that a letter covers
        // entirely, so soft edges don't decide the minimum.
        run.setOpacityMask(IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0), 0.5));
    });
    EXPECT_EQ(wordsOf(written), "ab ");
    // The two commands draw by different engines, Splash and Cairo. Both must arrive at the same
    // gray.
    for (const char* reader : {"pdftoppm -r 300 -gray $F", "pdftocairo -r 300 -gray -png -singlefile $F - | pngtopnm"})
        EXPECT_NEAR(std::stod(written.run(reader + std::string(" 2>/dev/null | pamsumm -min -brief"))), 127, 3)
            << reader;
}

TEST_F(PDFOutputText, runsOfOtherSources) {
    // More glyphs than one font has codes for
    CEDLWString text;
    // From 0x100 up to 0x24f there are 336 characters, more than the 256 codes of a simple font,
    // so two fonts are expected.
    for (char16_t character = 0x100; character < 0x250; ++character)
        text += character;
    const PDFFile many = writeRun(trueType, [&](IDOMGlyphs& run) { run.setUnicodeString(text); });
    EXPECT_EQ(fontsOf(many), "DejaVuSansMono TrueType yes;DejaVuSansMono TrueType yes;");
    EXPECT_PRED_FORMAT2(IsSubstring, "ȆȇȈȉ", wordsOf(many));
    // Takes the length of the first or the last font program in the file. The number begins 9
    // characters after the start of "/Length1 ", and stoi() stops where its digits end.
    const auto lengthAt = [text = many.text()](bool last) {
        return std::stoi(text.substr((last ? text.rfind("/Length1 ") : text.find("/Length1 ")) + 9, 9));
    };
    EXPECT_NE(lengthAt(false), lengthAt(true)) << "Each holds its own glyphs.";

    const PDFFile bold = writeRun(trueType, [](IDOMGlyphs& run) {
        run.setFontRenderingEmSize(20);
        run.setStyleSimulations(IDOMGlyphs::eStyleBold);
    });
    // Mode 2 fills and strokes, which makes the letters bolder. The -20 widens the step to the
    // next letter by 20 thousandths of the size, here 0.4.
    EXPECT_PRED_FORMAT2(IsSubstring, " 2 Tr [(a)-20(b)]TJ", bold.content());
    // Many readers stroke text with a pattern in black, and show where translucent strokes and fills overlap.
    const PDFFile patterned = writeRun(trueType, [&](IDOMGlyphs& run) {
        run.setFontRenderingEmSize(40);
        run.setStyleSimulations(IDOMGlyphs::eStyleBold);
        IDOMLinearGradientBrush::Data gradient;
        gradient.endPoint = {50, 0};
        const auto red =
            IDOMColor::createThreeComponent(root.get(), IDOMColorSpaceDeviceRGB::create(root.get()), 1, 1, 0, 0);
        // Both stops are the same red, so the letters look plain, but the brush is still a
        // gradient and has to be written as one.
        gradient.stops = {IDOMGradientStop::create(root.get(), red, 0), IDOMGradientStop::create(root.get(), red, 1)};
        run.setFill(createFromRecord<IDOMBrush>(root.get(), classid::CDOMLinearGradientBrush, gradient));
    });
    // The letters must be red throughout, with no '#' of a black stroke anywhere.
    EXPECT_PRED_FORMAT2(IsSubstring, "RR", patterned.picture());
    EXPECT_EQ(patterned.picture().find('#'), std::string::npos);
    const PDFFile translucent = writeRun(trueType, [](IDOMGlyphs& run) {
        run.setFontRenderingEmSize(40);
        run.setStyleSimulations(IDOMGlyphs::eStyleBold);
        // Where stroke and fill overlapped, 0.76 of the light would pass twice, which leaves 0.76
        // * 0.76 = 0.58. That is visibly darker than the 0.76 of a single layer.
        run.setOpacity(0.24F);
    });
    EXPECT_EQ(translucent.picture().find_first_not_of("./"), std::string::npos) << "Light gray counts as white.";
    EXPECT_EQ(wordsOf(translucent), "ab ");
    const PDFFile translucentPicture = writeRun(trueType, [&](IDOMGlyphs& run) {
        run.setFontRenderingEmSize(40);
        run.setStyleSimulations(IDOMGlyphs::eStyleBold);
        shared_ptr<IImageFrameWriter> writer;
        const auto image = IDOMRawImage::create(root.get(), writer, IDOMColorSpaceDeviceGray::create(root.get()), 1, 1,
                                                8, 96, 96, eECAlpha);
        // One pixel of black with the alpha 61, which is 61 / 255 = 0.24. It is the same opacity
        // as above, but it comes from the picture and not from the run.
        const uint8_t pixel[] = {0, 61};
        writer->writeScanLine(pixel, sizeof pixel);
        // The image is made together with its writer, and its only line must be complete before
        // the brush is used.
        writer->flush();
        run.setFill(IDOMImageBrush::create(root.get(), image, emptyRect, {0, 0, 200, 200}));
    });
    EXPECT_EQ(translucentPicture.picture().find_first_not_of("./"), std::string::npos);

    // A font for Japanese without glyph names
    constexpr size_t codePagesAt = 78;
    // Sets the bit for Japanese in the code pages that the font claims to cover.
    std::string japanese = trueTypeWith("OS/2", codePagesAt, std::string("\0\2\0\0", 4));
    // Renames "post", the table of the glyph names, so that it isn't found.
    japanese[japanese.find("post") + 3] = '_';
    const PDFFile cids = writeRun(japanese, [](IDOMGlyphs& run) { run.setUnicodeString(u"aփ"); });
    EXPECT_PRED_FORMAT2(IsSubstring, "/Ordering (Japan1)", cids.text());
    // The letter a belongs to the Japanese collection and has the CID 66 there. The Armenian
    // letter doesn't belong to it and goes by identity, so both orderings are expected in one
    // file.
    EXPECT_PRED_FORMAT2(IsSubstring, "/W [ 66 [ 602.1 ] ]", cids.text());
    EXPECT_PRED_FORMAT2(IsSubstring, "/Ordering (Identity)", cids.text());

    // A font that brings its own CIDs: glyph 68 is the letter a, and the other has none.
    const PDFFile mapped = writeRun(japanese, [](IDOMGlyphs& run) {
        // The index is the CID and the value the glyph, so CID 5 leads to glyph 68. Six entries
        // are the least that make room for it.
        CEDLVector<uint16_t> glyphs(6);
        glyphs[5] = 68;
        dynamicCast<IDOMFontOpenType>(run.getFont())
            ->setCIDMap(new CRCObjectSingle<IDOMFontOpenType::CCIDMap>("Adobe", "GB1", 2, glyphs));
    });
    EXPECT_PRED_FORMAT2(IsSubstring, "/Ordering (GB1)", mapped.text());
    EXPECT_PRED_FORMAT2(IsSubstring, "/W [ 5 [ 602.1 ] ]", mapped.text());
    // The b is in no entry of the map and must still keep its text.
    EXPECT_EQ(wordsOf(mapped), "ab ");
}

} // namespace

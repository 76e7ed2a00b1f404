// PDF/A and PDF/X: what is mended, and what is refused. The script `pdfstandard` judges the files.
#include "pdftext.h"
#include "writtenpdf.h"

#include "common/libcmm/colormanager.h"
#include "common/libcmm/printerprofile.h"
#include "common/libfont/fontlibrary.h"
#include "controller/losses.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompage.h"
#include "dom/resources/domiccprofile.h"
#include "drunvexa/annotationprinter.h"
#include "platform/testhost.h"
#include "rip/fonts/cff/testfont.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Tests describe a small document as a Source and send it through write with a preset. They then
// judge the result with the script, by its text or by a picture of its page. Many first show that
// the untreated bytes have the fault or the entry in question, since a check that finds nothing
// would otherwise prove nothing.
class PDFStandards : public WrittenPDF {
protected:
    // Without a level, the file must hold what it claims.
    static std::string faultsOf(const PDFFile& file, const std::string& level = {}) {
        // The messages of the writer come before the words of the script, so an empty result means
        // that neither had anything to say. A file that couldn't be written therefore doesn't pass
        // for a good one.
        return file.messages + file.run(TESTS "/pdfstandard " + level + " $F");
    }
    // The profile may be null, which intentDecidesWhichColoursGetProfiles uses to provoke a
    // refusal. The identifier is fixed, so that tests can count it in the written file.
    shared_ptr<IOutputIntent> makeIntent(const char* subtype, const shared_ptr<IDOMICCProfile>& profile) const {
        IOutputIntent::Data data;
        data.subtype = subtype;
        data.outputConditionIdentifier = "Our press";
        data.destOutputProfile = profile;
        return IOutputIntent::create(root, data);
    }

    // The base class is built before this member, so root must be ready when its constructor ends.
    const shared_ptr<IColorManager> colors = IColorManager::create(root.get());
};

// Makes a spot colour whose tint runs in a straight line from no ink to the given CMYK colour.
// With "0 .2 1 0", a tint of .5 stands for 0 .1 .5 0.
std::string separation(const std::string& name, const std::string& color) {
    return "[/Separation /" + name + " /DeviceCMYK << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0 0] /C1 [" + color +
           "] >>]";
}

// One RGB pixel of 8 bits a channel, so pixel must hold three bytes. The colour space is already
// given here, so more must not bring another.
std::string image(const std::string& more, const std::string& pixel) {
    return stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB " + more, pixel);
}

// Both inks are used at full tint on one page, in squares that don't touch. That makes the writer
// compare two colour spaces that belong to the same file.
Source withInks(const std::string& first, const std::string& second) {
    return {"/A cs 1 scn 0 0 2 2 re f /B cs 1 scn 2 2 2 2 re f",
            "/ColorSpace << /A " + first + " /B " + second + " >>"};
}

// The first entry of objects has the number 6 and the others follow, while 3 is the page. Here 6
// is a red image one pixel wide and 7 its alternate, two pixels wide, so the width tells which one
// was taken. The length given for the red pixel is needed because its bytes include zeros, at
// which a plain literal would end.
const Source withAlternate{
    .content = "4 0 0 4 0 0 cm /I Do",
    .resources = "/XObject << /I 6 0 R >>",
    .objects = {image("/Alternates [<< /Image 7 0 R /DefaultForPrinting true >>]", std::string("\xff\0\0", 3)),
                stream("/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray", "ab")},
};

// C0 and C1 are left out and default to 0 and 1, so the function squares its input: .5 becomes
// .25.
const Source withTransfer{"/G gs 0 0 2 2 re f",
                          "/ExtGState << /G << /TR << /FunctionType 2 /Domain [0 1] /N 2 >> >> >>"};

// One document with three things to mend: the second group is missing from the default Order, two
// configurations share the name A, and one of these has an automatic state. Each of the three
// masks in rulesMendOrRefuse asks for another one of them.
const Source withLayers{
    .catalog = "/OCProperties << /OCGs [6 0 R 7 0 R] /D << /Order [6 0 R] >> /Configs [<< /Name (A) >> << /Name (A) "
               "/Order [] /AS [<< /Event /Print /OCGs [6 0 R] /Category [/Print] >>] >>] >>",
    .objects = {"<< /Type /OCG /Name (One) >>", "<< /Type /OCG /Name (Two) >>"},
};

// Something against nearly every rule.
const Source unruly{
    .content = "q /G gs 1 0 0 rg 0 0 20 20 re f Q 0 1 0 0 k 20 0 20 20 re f /S cs 1 scn 40 0 20 20 re f "
               "/N cs 1 1 scn 60 0 20 20 re f /OC /L BDC 0 g BT /F 9 Tf 0 50 Td (Hello) Tj ET EMC "
               "q /T gs .5 g 0 70 9 9 re f Q 20 0 0 20 0 25 cm /I Do",
    .resources = "/ExtGState << /G << /ca .5 /BM /Multiply >> /T << /TR << /FunctionType 2 /Domain [0 1] /N 2 >> >> >> "
                 "/Properties << /L 6 0 R >> /XObject << /I 7 0 R >> /ColorSpace << /S " +
                 separation("Gold", "0 .2 1 0") + " /N [/DeviceN [/Gold /Moss] /DeviceCMYK 8 0 R] >>",
    .page =
        "/MediaBox [0 0 100 100] /ArtBox [5 5 200 90] /AA << /O 9 0 R >> /Annots [10 0 R 11 0 R 12 0 R 13 0 R 16 0 R]",
    .catalog = "/OCProperties << /OCGs [6 0 R] /D << >> >> /OpenAction 9 0 R /AA << /WC 9 0 R >> "
               "/AcroForm << /Fields [13 0 R] /NeedAppearances true >> /Names << /JavaScript << /Names [(a) 9 0 R] >> "
               "/EmbeddedFiles << /Names [(a) << /Type /Filespec /F (a) /EF << /F 15 0 R >> >>] >> >>",
    .objects = {"<< /Type /OCG /Name (Layer) >>", image("/Interpolate true /OPI << /2.0 << /F (a) >> >>", "abc"),
                stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1 0 1]", "{ 0 0 }"),
                "<< /S /JavaScript /JS (1) >>",
                "<< /Subtype /Link /Rect [0 0 9 9] /A << /S /URI /URI (a) /Next [9 0 R] >> >>",
                "<< /Subtype /Square /Rect [50 50 70 70] /C [1 0 0] /CA .5 >>",
                "<< /Subtype /Sound /Rect [80 80 90 90] /AP << /N 14 0 R >> >>",
                "<< /Subtype /Widget /FT /Tx /T (a) /Rect [0 90 9 99] /A 9 0 R /AP << /N 14 0 R /D 14 0 R >> >>",
                stream("/Subtype /Form /BBox [0 0 9 9] /Resources << /Font << /F 5 0 R >> >>",
                       "0 1 0 0 k BT /F 9 Tf (x) Tj ET"),
                stream("", "attached"),
                "<< /Subtype /Highlight /Rect [0 0 9 9] /QuadPoints [0 9999999999 9 9999999999 0 0 9 0] /AP << /N 14 0 "
                "R >> >>"},
};

// The first loop tests the script itself: on the untreated file it must find at least ten faults.
// If it had gone silent, the loop below would pass whatever the writer did.
TEST_F(PDFStandards, everyLevelIsMet) {
    for (const char* level : {"PDF/A-2b", "PDF/X-1a"})
        EXPECT_GE(countOf(faultsOf(PDFFile(unruly.bytes()), level), "\n"), 10) << level;
    for (const char* level : {"PDF/A-1b", "PDF/A-2b", "PDF/A-2u", "PDF/A-3b", "PDF/UA", "PDF/X-1a", "PDF/X-4"}) {
        // At 72 pixels an inch, parts that have to become pictures get one pixel for each unit of
        // the page, which keeps them small.
        const PDFFile file = write(unruly, {{"preset", level}, {"renderresolution", "72"}});
        const bool isClaimed = std::string(level) != "PDF/UA"; // The document has no tags.
        // For PDF/UA the file is measured by PDF/A-2u instead, since a document without tags can't
        // claim the former.
        EXPECT_EQ(faultsOf(file, isClaimed ? level : "PDF/A-2u") + file.complaints(), "") << level;
        // The word must still be found as text. Turning the whole page into a picture would
        // satisfy the rules as well, but not this line.
        EXPECT_HAS(file.run("pdftotext $F -"), "Hello");
    }
}

TEST_F(PDFStandards, whatProducersLeaveUnfinishedIsMended) {
    // Each source has one fault and the words by which the script reports it. In the case with the
    // name, #fc is a single byte that can't stand in UTF-8, and it occurs both in the element's
    // type and as a key of the RoleMap, so both have to change together.
    const struct {
        const char* fault;
        Source source;
    } cases[] = {
        {"the form needs appearances", {.catalog = "/AcroForm << /NeedAppearances true >>"}},
        {"a transfer function",
         {.catalog = "/AcroForm << /Fields [] /DR << /ExtGState << /G << /TR /Identity >> >> >> >>"}},
        {"a signature without data",
         {.page = "/Annots [6 0 R]",
          .catalog = "/AcroForm << /Fields [6 0 R] >>",
          .objects = {"<< /Subtype /Widget /FT /Sig /F 4 /T (a) /Rect [0 0 0 0] /V 7 0 R /DV 7 0 R >>",
                      "<< /Type /Sig /Reference [] >>"}}},
        {"a name isn't UTF-8",
         {.content = "/P << /MCID 0 >> BDC 0 0 1 1 re f EMC",
          .page = "/StructParents 0",
          .catalog = "/MarkInfo << /Marked true >> /StructTreeRoot 6 0 R",
          .objects = {"<< /K 7 0 R /RoleMap << /S#fctze /P >> /ParentTree << /Nums [0 [7 0 R]] >> >>",
                      "<< /S /S#fctze /P 6 0 R /Pg 3 0 R /K 0 >>"}}},
        {"an XMP property is neither predefined nor described",
         {.page = "/Metadata 6 0 R",
          .objects = {stream("/Type /Metadata /Subtype /XML",
                             "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description "
                             "xmlns:p='http://ns.adobe.com/pdfx/1.3/' p:Company='Any'/></r:RDF>")}}},
    };
    for (const auto& c : cases) {
        // The bytes go to the script as they are here, and through the writer in the next line.
        // The pair shows that the fault was there and that writing removed it.
        EXPECT_HAS(faultsOf(PDFFile(c.source.bytes()), "PDF/A-2b"), c.fault);
        EXPECT_EQ(faultsOf(write(c.source, {{"preset", "PDF/A-2b"}}), "PDF/A-2b"), "") << c.fault;
    }
}

TEST_F(PDFStandards, archivesShowNoGlyphThatStandsForMissingOnes) {
    const Source source{
        .content = "BT /T 2 Tf <01> Tj ET",
        .page = "/Resources << /Font << /T 6 0 R >> >>",
        .objects = {"<< /Type /Font /Subtype /TrueType /BaseFont /Mono /FirstChar 1 /LastChar 1 /Widths [602] "
                    "/FontDescriptor << /Flags 4 /FontFile2 7 0 R >> >>",
                    stream("", platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf"))},
    };
    const char* const fault = "a character draws the .notdef glyph\n";
    EXPECT_HAS(faultsOf(PDFFile(source.bytes()), "PDF/A-1b"), fault);
    for (const char* level : {"PDF/A-1b", "PDF/A-2b"}) {
        const PDFFile file = write(source, {{"preset", level}});
        EXPECT_EQ(faultsOf(file, level), "");
        // The rule could also be met by dropping the character, but then the page would look
        // different. The shape has to stay although it may no longer be drawn as .notdef.
        EXPECT_EQ(file.picture(), PDFFile(source.bytes()).picture());
    }
}

// Validators compare the name in a font's metadata with that in its dictionary.
TEST_F(PDFStandards, fontMetadataHasNamesInAnyScript) {
    // The three escaped bytes E6 98 8E are the UTF-8 form of the character expected in the title
    // below. It must arrive there as that character and not as the escapes of a PDF name.
    const Source source{
        .content = "BT /T 2 Tf (a) Tj ET",
        .page = "/Resources << /Font << /T 6 0 R >> >>",
        .objects = {"<< /Type /Font /Subtype /TrueType /BaseFont /#E6#98#8E /FirstChar 97 /LastChar 97 /Widths [602] "
                    "/Encoding /WinAnsiEncoding /FontDescriptor << /Flags 32 /FontFile2 7 0 R >> >>",
                    stream("", platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf"))},
    };
    EXPECT_HAS(write(source, {{"preset", "PDF/A-1b"}}).bytes, "明</rdf:li></rdf:Alt></dc:title>");
}

// The document has two names for the font's glyph, so it is written twice.
TEST_F(PDFStandards, widthsOfArchivesAreThoseOfTheirFonts) {
    // The program gives its glyph a width of 600, while the dictionary claims 650 for both codes.
    // Both codes lead to the glyph named a, but ToUnicode reads them as a and b, so merging them
    // would lose a letter.
    rip::cff_build font;
    font.name = "Wide";
    font.glyphs = {{".notdef", 0, 0, rip::t2_writer().finish(0, {})}, {"a", 0, 0, rip::t2_writer().finish(600, {})}};
    const rip::byte_buffer program = cff_assemble(font);
    const Source source{
        .content = "BT /T 2 Tf (ab) Tj ET",
        .page = "/Resources << /Font << /T 6 0 R >> >>",
        .objects = {"<< /Type /Font /Subtype /Type1 /BaseFont /Wide /FirstChar 97 /LastChar 98 /Widths [650 650] "
                    "/Encoding << /Type /Encoding /Differences [97 /a /a] >> /ToUnicode 8 0 R "
                    "/FontDescriptor << /Flags 32 /FontFile3 7 0 R >> >>",
                    stream("/Subtype /Type1C", {program.begin(), program.end()}),
                    stream("", "2 beginbfchar <61> <0061> <62> <0062> endbfchar")},
    };
    // The same disagreement in a font that is drawn by page operators: the glyph sets a width of 1
    // and the dictionary says 3. The font matrix changes nothing, so the two numbers have the same
    // unit.
    const Source drawn{
        .content = "BT /T 2 Tf (a) Tj ET",
        .page = "/Resources << /Font << /T 6 0 R >> >>",
        .objects =
            {"<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar 97 "
             "/Widths [3] /Encoding << /Differences [97 /a] >> /CharProcs << /a 7 0 R >> >>",
             stream("", "1 0 d0 0 0 1 1 re f")},
    };
    for (const Source& one : {source, drawn}) {
        // Checked for both fonts before writing, so that the empty result afterwards is due to the
        // writer.
        EXPECT_HAS(faultsOf(PDFFile(one.bytes()), "PDF/A-2b"), "widths differ from those of the font program");
        for (const char* level : {"PDF/A-1b", "PDF/A-2u"})
            EXPECT_EQ(faultsOf(write(one, {{"preset", level}}), level), "");
    }
}

// A bare codestream gets the boxes of a file around it. Where a file doesn't tell its colours, the image is compressed
// anew.
TEST_F(PDFStandards, jpeg2000ImagesOfArchivesTellTheirColours) {
    const std::string red =
        "FF4FFF51002F00000000000800000001000000000000000000000008000000010000000000000000000307010107"
        "0101070101FF52000C00000001000004040001FF5C00044040FF90000A0000000000200001FF93CFB40C02923FDF"
        "801809667FDF801809667FFFD9";
    // These bytes come before the codestream, so the second case is the same image inside a file.
    const std::string boxes = "0000000C6A5020200D0A870A00000014667479706A703220000000006A7032200000001E6A703268"
                              "00000016696864720000000100000008000307070000000000006A703263";
    // The last value tells how many streams in the written file still use JPXDecode: the bare
    // codestream is kept and wrapped, the other image leaves that format. Naming the tuple in the
    // first entry settles the type of the second.
    for (const auto& [data, fault, copies] :
         {std::tuple{red, "without boxes", 1}, {boxes + red, "without their colours", 0}}) {
        std::string bytes;
        // Two digits make one byte, so the text must have an even length: "FF4F" becomes the bytes
        // 255 and 79.
        for (size_t i = 0; i < data.size(); i += 2)
            bytes += char(std::stoi(data.substr(i, 2), nullptr, 16));
        const Source source{
            .content = "4 0 0 4 0 0 cm /I Do",
            .resources = "/XObject << /I 6 0 R >>",
            .objects = {stream("/Subtype /Image /Width 8 /Height 1 /ColorSpace /DeviceRGB /Filter /JPXDecode", bytes)},
        };
        EXPECT_HAS(faultsOf(PDFFile(source.bytes()), "PDF/A-2b"), fault);
        const PDFFile file = write(source, {{"preset", "PDF/A-2b"}});
        EXPECT_EQ(faultsOf(file, "PDF/A-2b"), "");
        // Both ways must end in the same picture, red on all 16 pixels, whether the data was kept
        // or compressed again.
        EXPECT_EQ(file.picture(), "RRRR/RRRR/RRRR/RRRR");
        EXPECT_EQ(countOf(file.text(), "/JPXDecode"), copies);
    }
}

TEST_F(PDFStandards, onlyTaggedDocumentsClaimTheirTags) {
    const std::string text = "/P << /MCID 0 >> BDC 0 0 1 1 re f EMC";
    const std::string title = "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description "
                              "xmlns:d='http://purl.org/dc/elements/1.1/'><d:title><r:Alt><r:li xml:lang='x-default'>"
                              "Book</r:li></r:Alt></d:title></r:Description></r:RDF>";
    // Builds a tagged page in which 6 is the root of the structure, 7 its one element, 8 the
    // metadata with the title and 9 an annotation. The element holds the marked content 0 and the
    // annotation. The parent tree leads back from both: key 0 serves the page and key 1 the
    // annotation, so the numbers in StructParents and StructParent must match it.
    const auto tagged = [&](const std::string& content, const std::string& element,
                            const std::string& link = "/Subtype /Link /Contents (a)") {
        return Source{.content = content,
                      .page = "/StructParents 0 /Annots [9 0 R]",
                      .catalog = "/MarkInfo << /Marked true >> /StructTreeRoot 6 0 R /Metadata 8 0 R",
                      .objects = {"<< /K 7 0 R /RoleMap << /P /P >> /ParentTree << /Nums [0 [7 0 R] 1 7 0 R] >> >>",
                                  "<< /P 6 0 R /Pg 3 0 R /K [0 << /Type /OBJR /Obj 9 0 R >>] " + element + ">>",
                                  stream("/Type /Metadata /Subtype /XML", title),
                                  "<< /F 4 /Rect [0 0 1 1] /StructParent 1 " + link + " >>"}};
    };
    // The writer is asked for PDF/UA each time. Claim is the level that the file must still reach,
    // and loss a word from the report on why it fell short, or null where nothing is lost. A
    // missing language costs the step to PDF/A-2a, while an unknown element or unmarked content
    // leads down to PDF/A-2u. Content marked as an artifact doesn't count as unmarked.
    const struct {
        Source source;
        const char *claim, *loss;
    } cases[] = {
        {tagged(text, "/S /P /Lang (en)"), "PDF/UA", nullptr},
        {tagged(text + " /Artifact BMC 1 1 1 1 re f EMC", "/S /Figure /Alt (a) /Lang (en)"), "PDF/UA", nullptr},
        {tagged(text, "/S /P /Lang (en)", "/Subtype /Link"), "PDF/A-2a", "link"},
        {tagged(text, "/S /P"), "PDF/A-2a", "language"},
        {tagged(text, "/S /Figure /Lang (en)"), "PDF/A-2a", "figure"},
        {tagged(text, "/S /H2 /Lang (en)"), "PDF/A-2a", "headings"},
        {tagged(text, "/S /TH /Lang (en)"), "PDF/A-2a", "scope"},
        {tagged(text, "/S /LI /Lang (en)"), "PDF/A-2a", "list"},
        {tagged(text, "/S /Emphasis /Lang (en)"), "PDF/A-2u", "unknown"},
        {tagged(text + " 1 1 1 1 re f", "/S /P /Lang (en)"), "PDF/A-2u", "no tags"},
        {{.content = "0 0 1 1 re f"}, "PDF/A-2u", "no tags"},
    };
    for (const auto& c : cases) {
        CLossReport losses;
        // The losses of a write are collected while this object lives. Both are made anew for each
        // case, so no report carries over.
        const CLossScope scope(&losses);
        const PDFFile file = write(c.source, {{"preset", "PDF/UA"}});
        // The first call lets the file be judged by the level it claims itself, the second by the
        // one expected here. Claiming too much fails the former, and delivering too little fails
        // the latter.
        EXPECT_EQ(faultsOf(file) + faultsOf(file, c.claim), "") << c.source.content;
        // This must stop the test on failure, because the first entry is read right after it.
        ASSERT_EQ(losses.describe().size(), c.loss ? 1u : 0u) << c.source.content;
        if (c.loss)
            EXPECT_HAS(losses.describe()[0], c.loss);
    }
}

// The number is beyond 2147483647, the largest of 32 bits with a sign. It is legal as a real
// number, so the annotation must stay in the file and not be dropped for its rectangle.
TEST_F(PDFStandards, realNumbersMayBeLarge) {
    const PDFFile file =
        write({.page = "/Annots [<< /Subtype /Square /C [0] /Rect [0 0 9999999999 9] >>]"}, {{"preset", "PDF/A-2b"}});
    EXPECT_EQ(faultsOf(file, "PDF/A-2b"), "");
    EXPECT_HAS(file.text(), "Square");
}

// Many producers write the ends of lines and tabs as text, for which the usual encodings have no glyph.
TEST_F(PDFStandards, linesWithoutLettersNeedNoText) {
    // The doubled backslashes leave the escapes to the PDF file, whose strings then hold a tab and
    // a line end. PDF/A-2u wants a Unicode value for the characters shown, which these codes don't
    // get from the encoding.
    const PDFFile file = write({"BT /F 9 Tf (\\t) Tj 0 9 Td (\\r\\n) Tj (a) Tj ET"}, {{"preset", "PDF/A-2u"}});
    EXPECT_EQ(faultsOf(file, "PDF/A-2u"), "");
}

// Each case is written three times. By default the writer mends the file, and the text must show
// how. With the option set to the mask, PDF/A-2b and PDF/X-4 must refuse the same source and name
// the reason.
TEST_F(PDFStandards, rulesMendOrRefuse) {
    // Two inks of one name with different colours can't share a plate as they are, since a reader
    // couldn't tell which description holds.
    const Source twoGolds = withInks(separation("Gold", "0 0 1 0"), separation("Gold", "1 0 0 0"));
    // Both names spell the same word, once with the Latin-1 byte fc and once with the UTF-8 bytes
    // c3 bc. Mending the first would yield the second, which is a different ink. It therefore gets
    // a 1 at its end, as the expected text shows.
    const Source latinInk = withInks(separation("Gr#fcn", "1 0 1 0"), separation("Gr#c3#bcn", "1 0 0 0"));
    // Within one space, the name that is legal as it is stays.
    const Source bothInks{
        .content = "/C cs 1 1 scn 0 0 2 2 re f",
        .resources = "/ColorSpace << /C [/DeviceN [/Gr#fcn /Gr#c3#bcn] /DeviceCMYK 6 0 R] >>",
        .objects = {stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1 0 1]", "{ 0 0 }")},
    };
    // Red is a process colour of the output intent, which needs no description.
    const Source undescribed{
        .content = "/C cs 1 1 1 scn 0 0 2 2 re f",
        .resources =
            "/ColorSpace << /C [/DeviceN [/Red /Gold /None] /DeviceCMYK 6 0 R << /Subtype /NChannel /Colorants << "
            "/Gold " +
            separation("Gold", "0 0 1 0") + " >> >>] >>",
        .objects = {stream("/FunctionType 4 /Domain [0 1 0 1 0 1] /Range [0 1 0 1 0 1 0 1]", "{ pop 0 0 }")},
    };
    // The sources are held by reference, so they must be named objects that live as long as the
    // table. The masks are powers of two, and each picks a single rule of its option.
    const struct {
        const Source& source;
        const char *option, *mask, *mended, *refusal;
    } cases[] = {
        {withLayers, "optionalcontenterrorhandling", "1", "(A Clash 2)", "Configuration found with empty name"},
        {withLayers, "optionalcontenterrorhandling", "2", "(Additional Layers)", "has groups missing from its Order"},
        {withLayers, "optionalcontenterrorhandling", "4", "/Configs", "Configuration A Clash 2 has Auto State(s)"},
        {twoGolds, "devicenerrorhandling", "2", "/Gold", "Inconsistent tint transform found for colorant Gold"},
        {undescribed, "devicenerrorhandling", "1", "/C1 [ 1 0 0 ]", "information for NChannel component Red not found"},
        {latinInk, "devicenerrorhandling", "32", "/Gr#c3#bcn1", "Colorant names must be UTF8"},
        {bothInks, "devicenerrorhandling", "32", "[ /Gr#c3#bcn1 /Gr#c3#bcn ]", "Colorant names must be UTF8"},
        {withTransfer, "extendedgraphicsstateerrorhandling", "1", " re", "Transfer function found"},
        {withAlternate, "alternateimageerrorhandling", "1", "/Image", "Alternate images encountered"},
        {withAlternate, "alternateimageerrorhandling", "2", "/Image", "Alternate image with DefaultForPrinting found"},
    };
    for (const auto& c : cases) {
        // The inks of waiting pages are gathered beforehand, and those of a single one as well.
        const PDFFile file = write(c.source, {{"preset", "PDF/A-2b"}, {"maxaccumulatedpages", "0"}});
        EXPECT_EQ(faultsOf(file, "PDF/A-2b"), "") << c.refusal;
        EXPECT_HAS(file.text(), c.mended);
        // The error number depends on the family of the preset: 2403 for PDF/A and 2404 for PDF/X.
        // The reason stays the same.
        for (const auto& [level, code] : {std::pair{"PDF/A-2b", "2403 "}, {"PDF/X-4", "2404 "}}) {
            const std::string error = write(c.source, {{"preset", level}, {c.option, c.mask}}).messages;
            EXPECT_TRUE(error.starts_with(code)) << error;
            EXPECT_HAS(error, c.refusal);
        }
    }
}

// The values lie just past their limits: 2.9 where 3 units are needed, 14401 units for a side, and
// names of 128 bytes. The first page is both too low and too wide, and the low side is what gets
// reported. These cases are refused without any option, as there is no way to mend them in the
// table.
TEST_F(PDFStandards, limitsOfArchivesAreKept) {
    const std::pair<Source, const char*> cases[] = {
        {{.page = "/MediaBox [0 0 20000 2.9]"}, "Page size too small"},
        {{.page = "/MediaBox [0 0 14401 3]"}, "Page size too large"},
        {{.page = "/TrimBox [0 0 2 4]"}, "Page boundaries cannot be less than 3 units"},
        {{.catalog = "/" + std::string(128, 'a') + " 1"}, "name object would be too long"},
        {withInks(separation(std::string(128, 'a'), "0 0 0 1"), "/DeviceGray"), "colorant name would be too long"},
    };
    for (const auto& [source, refusal] : cases) {
        const std::string error = write(source, {{"preset", "PDF/A-2b"}}).messages;
        EXPECT_TRUE(error.starts_with("2403 ")) << error;
        EXPECT_HAS(error, refusal);
    }
}

TEST_F(PDFStandards, printersTakeTheAlternateForPrinting) {
    // The awk command skips the two heading lines of pdfimages and prints the fourth column, the
    // width. A 2 means that the alternate took the place of the image. The archive below shows the
    // red image instead.
    EXPECT_EQ(write(withAlternate, {{"preset", "PDF/X-4"}}).run("pdfimages -list $F | awk 'NR > 2 { print $4 }'"),
              "2\n");
    EXPECT_HAS(write(withAlternate, {{"preset", "PDF/A-2b"}}).picture(), "RRRR");

    // The alternate is drawn under the same graphics state as the image it replaces, so the
    // opacity set before must still be written.
    Source translucent = withAlternate;
    translucent.content = "/G gs " + translucent.content;
    translucent.resources += "/ExtGState << /G << /ca .25 >> >>";
    EXPECT_HAS(write(translucent, {{"preset", "PDF/X-4"}}).text(), "/ca 0.25");
}

TEST_F(PDFStandards, annotationsOfArchivesLookAsBefore) {
    // The annotations share one red form of 1 by 1 units, which readers stretch to the rectangle,
    // so the red area in the picture is that of the rectangle.
    const auto annotation = [](const std::string& entries, const std::string& rect) {
        return "<< " + entries + " /Rect [" + rect + "] /AP << /N 6 0 R >> >> ";
    };
    const PDFFile file =
        write({.page = "/Annots [" + annotation("/Subtype /Sound", "0 0 2 2") +
                       annotation("/Subtype /Square /F 2", "2 0 4 2") + annotation("/Subtype /Stamp", "2 2 4 4") +
                       annotation("/Subtype /Link /A 7 0 R", "0 3 1 4") + "]",
               .objects = {stream("/Subtype /Form /BBox [0 0 1 1]", "1 0 0 rg 0 0 1 1 re f"),
                           "<< /S /Named /N /NextPage >>"}},
              {{"preset", "PDF/A-1b"}});
    // Rows are separated by slashes and begin at the top of the page. The sound fills the lower
    // left quarter, the stamp the upper right one and the link the pixel in the top left corner.
    // The square has the flag 2, which hides it, so the lower right stays empty.
    EXPECT_EQ(file.picture(), "R.RR/..RR/RR../RR..");
    // A sound isn't allowed in an archive, but its look is: the picture above still has it, drawn
    // by the page. The hidden square goes entirely.
    EXPECT_LACKS(file.text(), "/Sound");
    EXPECT_LACKS(file.text(), "/Square");
    EXPECT_HAS(file.text(), "/NextPage");

    // The action names itself as the next one. Whoever follows the chain must notice that it has
    // been there, or this write wouldn't end.
    const Source endless{.catalog = "/OpenAction 6 0 R", .objects = {"<< /S /URI /URI (a) /Next [6 0 R] >>"}};
    EXPECT_HAS(write(endless).text(), "/OpenAction");
}

// Viewers that pass over the appearance would lay a black bar over the text.
TEST_F(PDFStandards, highlightsOfArchivesHaveAColour) {
    // The appearance gives yellow once directly and once as entry 0 of a palette, FFFF00. Both
    // must lead to the same colour entry of the annotation, so the colour space has to be resolved
    // and not just the operands copied.
    for (const std::string colour : {"1 1 0 rg", "/I cs 0 sc"}) {
        const Source source{
            .page = "/Annots [<< /Subtype /Highlight /F 4 /Rect [0 0 4 4] /QuadPoints [0 4 4 4 0 0 4 0] "
                    "/AP << /N 6 0 R >> >>]",
            .objects = {stream("/Subtype /Form /BBox [0 0 4 4] /Resources << /ExtGState << /G << /BM /Multiply >> >> "
                               "/ColorSpace << /I [/Indexed /DeviceRGB 0 <FFFF00>] >> >>",
                               "/G gs " + colour + " 0 0 4 4 re f")},
        };
        const PDFFile file = write(source, {{"preset", "PDF/A-1b"}});
        EXPECT_EQ(faultsOf(file, "PDF/A-1b"), "") << colour;
        EXPECT_HAS(file.text(), "/C [ 1 1 0 ]");
        // Only archives in RGB may have such colours.
        EXPECT_LACKS(write(source, {{"preset", "PDF/A-1b"}, {"targetcolorspace", "DeviceCMYK"}}).text(), "/Highlight");
    }
}

TEST_F(PDFStandards, linksWithoutAFrameNeedNoColour) {
    // The empty C means no colour, and no Border is given, for which readers assume a frame one
    // unit wide. Writing a width of 0 settles that nothing is drawn, so no RGB colour is needed in
    // a file made for CMYK.
    const Source source{.page = "/Annots [<< /Subtype /Link /F 4 /C [] /Rect [0 0 4 4] >>]"};
    const PDFFile file = write(source, {{"preset", "PDF/A-1b"}, {"targetcolorspace", "DeviceCMYK"}});
    EXPECT_EQ(faultsOf(file, "PDF/A-1b"), "");
    EXPECT_HAS(file.text(), "/Border [ 0 0 0 ]");
}

// The trim box comes from what the page offers. Without any box it is the whole page, and an
// ArtBox is taken over. A TrimBox is cut to the BleedBox: [0 0 3 3] within [1 1 9 9] gives [1 1 3
// 3]. One that lies outside the CropBox gives way to it. In the last case the annotations don't
// overlap the trimmed area, and touching its corner is no reason to remove them.
TEST_F(PDFStandards, pagesForPrintersTellWhereTheyAreCut) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "/TrimBox [ 0 0 4 4 ]"},
        {"/ArtBox [1 1 3 3]", "/TrimBox [ 1 1 3 3 ]"},
        {"/BleedBox [1 1 9 9] /TrimBox [0 0 3 3]", "/TrimBox [ 1 1 3 3 ]"},
        {"/CropBox [0 0 2 2] /TrimBox [3 3 4 4]", "/TrimBox [ 0 0 2 2 ]"},
        {"/TrimBox [0 0 2 2] /Annots [<< /Subtype /Text /Rect [3 3 4 4] >> << /Subtype /Link /Rect [2 2 4 4] >>]",
         "/Subtype /Text"},
    };
    for (const auto& [page, expected] : cases) {
        const PDFFile file = write(Source{.page = page}, {{"preset", "PDF/X-1a"}});
        EXPECT_EQ(faultsOf(file, "PDF/X-1a"), "") << page;
        EXPECT_HAS(file.text(), expected);
    }
}

TEST_F(PDFStandards, intentDecidesWhichColoursGetProfiles) {
    // One mark in CMYK and one in RGB, both under overprint and half transparent, so the target
    // decides which of them has to be converted.
    const Source source{"/G gs 0 1 0 0 k 0 0 2 2 re f 0 0 1 rg 2 2 2 2 re f",
                        "/ExtGState << /G << /op true /OP true /OPM 1 /ca .5 >> >>"};
    // No intent has been set yet. The archive gets sRGB, and the CMYK mark is turned into RGB,
    // which the missing k operator shows.
    const PDFFile screen = write(source, {{"preset", "PDF/A-2b"}});
    EXPECT_HAS(screen.text(), "(sRGB IEC61966-2.1)");
    EXPECT_HAS(screen.content(), " rg");
    EXPECT_LACKS(screen.content(), " k ");
    // Here the page has the CMYK mark alone. The overprint mode that belongs to CMYK must go as
    // well.
    EXPECT_LACKS(write({"/G gs 0 1 0 0 k 0 0 2 2 re f", source.resources}).text(), "/OPM 1");

    // What is set on output stays for the writes that follow, so the order of the blocks in this
    // test matters.
    output->setOutputIntents({makeIntent("GTS_PDFX", colors->getDefaultCMYKProfile()),
                              makeIntent("GTS_PDFA1", colors->getDefaultCMYKProfile())});
    for (const char* level : {"PDF/A-2b", "PDF/X-1a", "PDF/X-4"}) {
        const PDFFile press = write(source, {{"preset", level}, {"renderresolution", "72"}});
        EXPECT_EQ(faultsOf(press, level), "");
        // Two intents are written, but the profile with its four channels is there once. Both
        // refer to the same stream, as they must name the same profile.
        EXPECT_EQ(countOf(press.text(), "(Our press)"), 2);
        EXPECT_EQ(countOf(press.text(), "/N 4"), 1);
    }

    // A null intent asks for a file without any, which differs from not having set one. The
    // transparent page then has to say in its own group in which space it blends.
    output->setOutputIntent(nullptr);
    const PDFFile without = write(source, {{"preset", "PDF/A-2b"}});
    EXPECT_EQ(faultsOf(without, "PDF/A-2b"), "");
    EXPECT_LACKS(without.text(), "/OutputIntents");
    EXPECT_HAS(without.text(), "/Group << /CS");

    // An intent alone isn't enough where its profile is missing, and two intents with different
    // profiles contradict each other. Both are refused with a message.
    output->setOutputIntent(makeIntent("GTS_PDFA1", nullptr));
    EXPECT_HAS(write(source).messages, "Provided Output Intent does not specify a profile");
    output->setOutputIntents(
        {makeIntent("GTS_PDFA1", colors->getSRGBProfile()), makeIntent("GTS_PDFX", colors->getDefaultCMYKProfile())});
    EXPECT_HAS(write(source).messages, "all output intents must specify the same profile");
}

// Browsers print their pictures with these.
TEST_F(PDFStandards, profilesOfLaterVersionsKeepTheirColours) {
    std::string profile = platform::read_bytes(TESTS "/../data/profiles/srgb.icc");
    // Bytes 8 and 9 of an ICC header hold the version, here made into 4.3. Two bytes replace two,
    // so the size in the header and the offsets of the tags still hold.
    profile.replace(8, 2, "\x04\x30");
    const Source source{
        .content = "/C cs 1 0 0 sc 0 0 4 4 re f",
        .resources = "/ColorSpace << /C [/ICCBased 6 0 R] >>",
        .objects = {stream("/N 3", profile)},
    };
    EXPECT_HAS(faultsOf(PDFFile(source.bytes()), "PDF/A-2b"), "an ICC profile is too new");
    for (const char* level : {"PDF/A-2b", "PDF/X-4"}) {
        const PDFFile file = write(source, {{"preset", level}});
        EXPECT_EQ(faultsOf(file, level), "");
        // The colours stay tied to a profile. Falling back to a plain device space would also end
        // the complaint, but lose what the profile said.
        EXPECT_HAS(file.text(), "/ICCBased");
    }

    // Now the same profile is the target of the whole file. The mark's colours are then already
    // those of the intent, so the page needs no colour space of its own.
    output->setPreset("PDF/A-2b");
    output->setTargetProfile(IDOMICCProfile::create(
        root.get(), IInputStream::createFromMemory(root.get(), profile.data(), int64_t(profile.size()), true, false)));
    const PDFFile intended = write(source);
    EXPECT_EQ(faultsOf(intended, "PDF/A-2b"), "");
    EXPECT_LACKS(intended.text(), "/ICCBased");
}

// The pages are empty, so the refusals can come from nothing but the intent. Settings on output
// carry over, and each step changes what it needs for the next message.
TEST_F(PDFStandards, intentThatCannotConformIsRefused) {
    output->setPreset("PDF/A-1b");
    output->setTargetProfile(colors->getScRGBProfile());
    EXPECT_HAS(write(Source{}).messages, "newer than version 2");
    output->setPreset("PDF/X-1a");
    output->setOutputIntent(makeIntent("GTS_PDFX", colors->getSRGBProfile()));
    EXPECT_HAS(write(Source{}).messages, "is not a printer's");
    // createPrinterProfile makes a printer's profile of the gray one. It thereby passes the check
    // that stopped sRGB above and reaches the next, which compares the colour space.
    output->setOutputIntent(makeIntent("GTS_PDFX", createPrinterProfile(root.get(), colors->getSGrayProfile())));
    EXPECT_HAS(write(Source{}).messages, "doesn't fit the target colour space");
}

// In the test above a monitor's profile is refused as the caller's intent for PDF/X. Here the
// caller just names a target space, and the writer has to come up with a printer's profile itself.
TEST_F(PDFStandards, aPrinterIsMadeForTargetsThatAreMonitors) {
    const Source source{"0 0 1 rg 0 0 2 2 re f 0.5 g 2 2 2 2 re f"};
    for (const char* space : {"DeviceRGB", "sRGB", "DeviceGray"}) {
        const PDFFile file = write(source, {{"preset", "PDF/X-4"}, {"targetcolorspace", space}});
        EXPECT_EQ(file.messages + faultsOf(file, "PDF/X-4"), "") << space;
    }
    // Of the three spaces, gray is the one tried with PDF/X-1a, which has no room for RGB.
    const PDFFile gray = write(source, {{"preset", "PDF/X-1a"}, {"targetcolorspace", "DeviceGray"}});
    EXPECT_EQ(gray.messages + faultsOf(gray, "PDF/X-1a"), "");
}

TEST_F(PDFStandards, appearancesLoseTheirPostScript) {
    const Source source{
        .page = "/Annots [<< /Subtype /Stamp /F 4 /Rect [0 0 4 4] /AP << /N 6 0 R >> >>]",
        .objects = {stream("/Subtype /Form /Subtype2 /PS /BBox [0 0 4 4]", "0 0 1 1 re f")},
    };
    // Without a preset the entry survives. That shows it reaches the writer, and that its absence
    // below is the work of the archive's rules.
    EXPECT_HAS(write(source).text(), "/Subtype2");
    const std::string text = write(source, {{"preset", "PDF/A-1b"}}).text();
    EXPECT_HAS(text, "/Form");
    EXPECT_LACKS(text, "/Subtype2");
}

// Nobody draws them, but their colours, fonts and transparency would break the rules.
TEST_F(PDFStandards, popUpsLoseTheirAppearances) {
    const Source source{
        .page = "/Annots [<< /Subtype /Popup /F 4 /Rect [0 0 4 4] /AP << /N 6 0 R >> >>]",
        .objects = {stream("/Subtype /Form /BBox [0 0 4 4] /Group << /S /Transparency >>", "0 0 1 1 re f")},
    };
    EXPECT_HAS(write(source).text(), "/AP");
    // The annotation itself stays and just its appearance goes, together with the transparency
    // group that came with it.
    const std::string text = write(source, {{"preset", "PDF/A-1b"}}).text();
    EXPECT_HAS(text, "/Popup");
    EXPECT_LACKS(text, "/AP");
    EXPECT_LACKS(text, "/Transparency");
}

// Readers draw such fields themselves, also those that the form doesn't list. They must not do so with archives.
TEST_F(PDFStandards, fieldsOfArchivesShowTheirValues) {
    // Objects 6 to 11 and 14 are fields or their widgets, 12 and 13 appearances. The flag 131072
    // makes 7 a combo box, whose value 2 must be shown as "chosen", its text in Opt. The flag
    // 65536 makes 9 a push button, which shows its caption. Fields e and f share the appearance 13
    // with "1,000", but just e has a script that could have formatted 1000 that way.
    Source fields{
        .page = "/MediaBox [0 0 200 60] /Annots [6 0 R 8 0 R 9 0 R 10 0 R 11 0 R 14 0 R]",
        .objects = {"<< /Subtype /Widget /F 4 /Rect [0 0 90 20] /FT /Tx /T (a) /V (typed) >>",
                    "<< /FT /Ch /Ff 131072 /T (b) /V (2) /Opt [[(1) (one)] [(2) (chosen)]] /Kids [8 0 R] >>",
                    "<< /Subtype /Widget /F 4 /Rect [100 0 190 20] /Parent 7 0 R >>",
                    "<< /Subtype /Widget /F 4 /Rect [0 20 90 40] /FT /Btn /Ff 65536 /T (c) /MK << /CA (pressed) >> >>",
                    // An appearance without the value is older than that, unless a script has made its text.
                    "<< /Subtype /Widget /F 4 /Rect [0 40 90 60] /FT /Tx /T (d) /V (filled) /AP << /N 12 0 R >> >>",
                    "<< /Subtype /Widget /F 4 /Rect [100 40 190 60] /FT /Tx /T (e) /V (1000) /AP << /N 13 0 R >> "
                    "/AA << /F << /S /JavaScript /JS () >> >> >>",
                    stream("/Subtype /Form /BBox [0 0 90 20]", "1 g 0 0 90 20 re f /Tx BMC EMC"),
                    stream("/Subtype /Form /BBox [0 0 90 20] /Resources << /Font << /F << /Type /Font /Subtype /Type1 "
                           "/BaseFont /Courier-Bold >> >> >>",
                           "BT /F 9 Tf 2 5 Td (1,000) Tj ET"),
                    "<< /Subtype /Widget /F 4 /Rect [100 20 190 40] /FT /Tx /T (f) /V (2) /AP << /N 13 0 R >> >>"},
    };
    // The same page is tried with the fields listed in the form and with an empty list. The result
    // must not depend on it.
    for (const std::string listed : {"6 0 R 7 0 R 9 0 R 10 0 R 11 0 R 14 0 R", ""}) {
        fields.catalog = "/AcroForm << /Fields [" + listed +
                         "] /NeedAppearances true /DA (/F 0 Tf 0 g) /DR << /Font << /F << /Type /Font /Subtype /Type1 "
                         "/BaseFont /Courier-Bold >> >> >> >>";
        for (const char* level : {"PDF/A-1b", "PDF/A-2b"}) {
            const PDFFile file = write(fields, {{"preset", level}});
            // The text comes row by row from the top: "filled" and "1,000", then "pressed" and
            // "2", then "typed" and "chosen". The "2" shows that field f was drawn anew, while
            // "1,000" shows that the formatted text of e was kept. The tr command reduces spaces
            // and line ends to single blanks.
            EXPECT_EQ(faultsOf(file, level) + file.run("pdftotext -layout $F - | tr -s ' \\n\\f' '   '"),
                      "filled 1,000 pressed 2 typed chosen ")
                << listed;
            // The sed command cuts off the prefix of an embedded subset and the other columns, and
            // skips the two heading lines. One name must remain, so the new appearances use the
            // form's font and no substitute.
            EXPECT_EQ(file.run("pdffonts $F | sed -n 's/.*+//; s/ .*//; 3,$p' | sort -u"), "Courier-Bold\n");
            EXPECT_LACKS(file.text(), "Tf /F"); // The fields' own entries stay as they were.
        }
    }
}

TEST_F(PDFStandards, fieldsMayShareTheirChoices) {
    // The type and the choices are references to the objects 9 and 8, so both fields must look
    // through them.
    const auto list = [](const std::string& name, const std::string& rect) {
        return "<< /Subtype /Widget /F 4 /FT 9 0 R /Opt 8 0 R /T (" + name + ") /Rect [" + rect + "] >>";
    };
    std::string longList = "[(one) (two)";
    for (int i = 0; i < 1500; ++i)
        longList += " ()";
    // The choices come in two shapes: an array with 1500 empty entries after the two real ones,
    // and a short array whose items are references themselves. In the second, one item is a pair
    // whose second text is the one to show.
    for (const std::string& choices : {longList + "]", std::string("[10 0 R 11 0 R]")}) {
        const Source fields{
            .page = "/MediaBox [0 0 90 80] /Annots [6 0 R 7 0 R]",
            .catalog = "/AcroForm << /Fields [6 0 R 7 0 R] /DA (/F 9 Tf 0 g) /DR << /Font << /F << /Type /Font "
                       "/Subtype /Type1 /BaseFont /Courier >> >> >> >>",
            .objects = {list("a", "0 0 90 30"), list("b", "0 40 90 70"), choices, "/Ch", "(one)", "[(2) (two)]"},
        };
        const PDFFile file = write(fields, {{"preset", "PDF/A-2b"}});
        EXPECT_EQ(file.run("pdftotext -layout $F - | tr -s ' \\n\\f' '   '"), "one two one two ");
        // The two fields must still refer to one object. The command counts the different
        // references after Opt: two copies would give 2, and lists written out in the fields would
        // give 0.
        EXPECT_EQ(file.run("qpdf --json $F | grep '\"/Opt\"' | sort -u | grep -c ' R\"'"), "1\n") << "one for both";
    }
}

// Typesetting programs leave it to viewers to draw the states of a button, and perhaps even to find out the current
// one.
TEST_F(PDFStandards, buttonsOfArchivesStayInTheirStates) {
    // The missing brackets are left to the entries added below. The flags 49152 are 32768 for a
    // radio button and 16384 for a group in which one button stays pressed. The group's value is
    // b.
    const std::string common = "<< /Subtype /Widget /F 4 /Rect [0 0 9 9] /MK << /BC [0] >> /FT /Btn /T ";
    const std::string radio = common + "(r) /Ff 49152 /V /b ";
    const Source source{
        .page = "/Annots [6 0 R 7 0 R 8 0 R 9 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R 9 0 R] /NeedAppearances true >>",
        .objects = {radio + "/AP << /N << /a 10 0 R >> >> >>", radio + "/AP << /N << /b 10 0 R >> >> >>",
                    radio + "/AP << /N << /b /null >> >> >>",
                    common + "(c) /V /Off /AS /Off /AP << /N << /Yes << >> >> >> >>",
                    stream("/Subtype /Form /BBox [0 0 0 0]", "")},
    };
    const PDFFile file = write(source, {{"preset", "PDF/A-2b"}});
    EXPECT_EQ(faultsOf(file, "PDF/A-2b"), "");
    std::string states;
    // The written file is opened again and its buttons are asked, so the test sees what a reader
    // would find and not how the writer spelled it.
    for (const shared_ptr<IAnnotation>& button : open(file.bytes)->getDocument(0)->getPage(0)->getAnnotations()) {
        for (const shared_ptr<IAnnotationAppearance>& appearance : button->getAppearances())
            states += appearance->getStateName() + " ";
        states += "-> " + button->getAppearanceState() + "\n";
    }
    // A line lists the states that have an appearance, and after the arrow the current one. The
    // button with a is off because the value is b. The two buttons with b are on, even the third,
    // whose appearance was null and had to be made. An appearance for Off has been added
    // throughout.
    EXPECT_EQ(states, "Off a -> Off\nOff b -> b\nOff b -> b\nOff Yes -> Off\n");
}

TEST_F(PDFStandards, fieldsShowTheirValuesInTheirEmbeddedFonts) {
    // The flag 16777216 spreads the text over MaxLen equal cells, here three of 30 units in a box
    // of 90.
    const Source source{
        .page = "/MediaBox [0 0 99 20] /Annots [6 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R] /DA (/F 9 Tf 0 g) /DR << /Font << /F 7 0 R >> >> >>",
        .objects = {"<< /Subtype /Widget /F 4 /Rect [0 0 90 20] /FT /Tx /T (a) /V (abc) /Ff 16777216 /MaxLen 3 >>",
                    "<< /Type /Font /Subtype /TrueType /BaseFont /Mono /Encoding /WinAnsiEncoding /FirstChar 97 "
                    "/LastChar 99 /Widths [602 602 602] /FontDescriptor << /Flags 33 /FontFile2 8 0 R >> >>",
                    stream("", platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf"))},
    };
    EXPECT_HAS(write(source, {{"preset", "PDF/A-2b"}}).run("pdffonts $F"), "Mono");

    // This part opens the source itself and not the archive, so the appearance is made by the
    // annotation printer. All letters must end up in a single run.
    const shared_ptr<IDocument> document = open(source.bytes())->getDocument(0);
    const shared_ptr<IDOMFixedPage> printed = CAnnotationPrinter(root).takeContent(*document, *document->getPage(0));
    CEDLVector<shared_ptr<IDOMNode>> runs;
    printed->findNodesOfType(eNodeGlyphs, runs, true);
    ASSERT_EQ(runs.size(), 1u);
    const auto& run = static_cast<IDOMGlyphs&>(*runs[0]);
    CEDLString name, fullName;
    IFontLibrary::create(root.get())->getFontNames(run.getFont(), 0, name, fullName);
    EXPECT_EQ(name, "Mono");
    // Each letter stands in the middle of its third of the box.
    EXPECT_NEAR(run.getOriginX(), 15 - 0.602 * 9 / 2, 0.01);
    // From the middle of the first cell to that of the third are 60 units. The tolerance leaves
    // room for the shapes of the letters.
    EXPECT_NEAR(run.getBounds(false, false).width, 60, 6);

    // The first of these letters takes two units of UTF-16.
    Source beyond = source;
    beyond.objects[0].replace(beyond.objects[0].find("(abc)"), 5, "<FEFFD835DE700061>");
    EXPECT_HAS(write(beyond, {{"preset", "PDF/A-2b"}}).run("pdftotext $F -"), "a");

    // The page keeps the font in a document whose form has another one of that name.
    const Source form{.catalog = "/AcroForm << /Fields [] /DR << /Font << /F << /BaseFont /Courier >> >> >> >>"};
    // The form of the receiving document calls Courier /F, and the page calls its own font the
    // same. The field must be drawn with the font it came with.
    const shared_ptr<IDocumentAssembly> assembly = open(form.bytes());
    assembly->getDocument(0)->appendPage(document->getPage(0), document);
    EXPECT_HAS(write(assembly).run("pdffonts $F"), "Mono");
}

// The letters of a Hebrew value may be drawn from its end to its beginning.
TEST_F(PDFStandards, fieldsKeepTheirHebrewText) {
    // Returns the text of the first run that is printed, or an empty string if there is none. The
    // codes a, b and c stand for the first three letters of the Hebrew alphabet, and the field's
    // value holds these in reading order.
    const auto printedText = [&](const std::string& drawn) {
        const Source source{
            .page = "/MediaBox [0 0 99 20] /Annots [6 0 R]",
            .catalog =
                "/AcroForm << /Fields [6 0 R] /NeedAppearances true /DA (/F 9 Tf) /DR << /Font << /F 7 0 R >> >> >>",
            .objects =
                {"<< /Subtype /Widget /F 4 /Rect [0 0 90 20] /FT /Tx /T (a) /V <FEFF05D005D105D2> /AP << /N 9 0 R "
                 ">> >>",
                 "<< /Type /Font /Subtype /TrueType /BaseFont /Sans /Encoding << /Differences [97 /afii57664 "
                 "/afii57665 /afii57666] >> /FirstChar 97 /LastChar 99 /Widths [602 602 602] /FontDescriptor << "
                 "/Flags 32 /FontFile2 8 0 R >> >>",
                 stream("", platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf")),
                 stream("/Subtype /Form /BBox [0 0 90 20] /Resources << /Font << /F 7 0 R >> >>",
                        "BT /F 9 Tf 2 5 Td (" + drawn + ") Tj ET")},
        };
        const shared_ptr<IDocument> document = open(source.bytes())->getDocument(0);
        const shared_ptr<IDOMFixedPage> printed =
            CAnnotationPrinter(root).takeContent(*document, *document->getPage(0));
        CEDLVector<shared_ptr<IDOMNode>> runs;
        printed->findNodesOfType(eNodeGlyphs, runs, true);
        return runs.empty() ? CEDLWString() : static_cast<IDOMGlyphs&>(*runs[0]).getUnicodeString();
    };
    // Drawn from left to right, "cba" is the value backwards, which is how Hebrew looks on a page.
    // The appearance is therefore current and stays. "ba" lacks a letter, so it is drawn anew from
    // the value.
    EXPECT_EQ(printedText("cba"), u"\u05D2\u05D1\u05D0");
    EXPECT_EQ(printedText("ba"), u"\u05D0\u05D1\u05D2") << "This is an older value.";
}

TEST_F(PDFStandards, formsOfLaterDocumentsFollowTheRules) {
    const Source form{
        .page = "/Annots [6 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R] /NeedAppearances true /XFA (a) >>",
        .objects = {"<< /Subtype /Widget /F 4 /Rect [0 0 2 2] /FT /Tx /T (a) >>"},
    };
    EXPECT_LACKS(write(form, {{"preset", "PDF/X-4"}}).text(), "/AcroForm") << "Its fields are annotations on the page.";
    // The form comes with a second document that is appended to an empty one, so the rules must
    // also reach forms other than that of the first.
    const shared_ptr<IDocumentAssembly> assembly = open(Source{}.bytes());
    assembly->appendDocument(open(form.bytes())->getDocument(0));
    // An earlier write in this test had a preset. The reset lets the next one run without a level,
    // where the form keeps its entries.
    resetOutput();
    EXPECT_HAS(write(assembly).text(), "/NeedAppearances true");
    output->setPreset("PDF/A-2b");
    const PDFFile file = write(assembly);
    EXPECT_EQ(faultsOf(file, "PDF/A-2b"), "");
    EXPECT_HAS(file.text(), "/AcroForm");
    EXPECT_LACKS(file.text(), "/XFA");
}

// The lists and the usage contradict each other: A is on by default but off when viewed, and B the
// other way round. The automatic state for viewing decides, so B is seen and A is not.
TEST_F(PDFStandards, layersOfArchivesStayAsTheyWereSeen) {
    const std::string layer = "<< /Type /OCG /Name (a) /Usage << /View << /ViewState ";
    const Source layers{
        .content = "/OC /A BDC 1 0 0 rg 0 0 1 1 re f EMC /OC /B BDC 0 g 1 0 1 1 re f EMC",
        .resources = "/Properties << /A 6 0 R /B 7 0 R >>",
        .page = "/MediaBox [0 0 3 3]",
        .catalog = "/OCProperties << /OCGs [6 0 R 7 0 R] /D << /OFF [7 0 R] /AS [<< /Event /View /Category [/View] "
                   "/OCGs [6 0 R 7 0 R] >>] >> >>",
        .objects = {layer + "/OFF >> >> >>", layer + "/ON >> >> >>"},
    };
    for (const char* level : {"PDF/A-1b", "PDF/A-2b", "PDF/X-4"}) {
        const PDFFile file = write(layers, {{"preset", level}});
        // The black pixel in the middle of the lowest row is B. A red one to its left would mean
        // that A had been shown.
        EXPECT_EQ(faultsOf(file, level) + file.picture(), ".../.../.#.") << level;
    }
}

TEST_F(PDFStandards, fieldsThatNoFormListsLoseTheirActions) {
    // The script sits on the parent, which is reached just through the widget on the page, as
    // there is no form. The name must survive and the action go, so the parent has to be cleaned
    // and not dropped.
    const Source source{
        .page = "/MediaBox [0 0 9 9] /Annots [6 0 R]",
        .objects = {"<< /Subtype /Widget /F 4 /Rect [0 0 9 9] /Parent 7 0 R /AP << /N 9 0 R >> >>",
                    "<< /FT /Tx /T (above) /Kids [6 0 R] /AA << /K 8 0 R >> >>", "<< /S /JavaScript /JS (1) >>",
                    stream("/Subtype /Form /BBox [0 0 9 9]", "0 0 1 rg 0 0 9 9 re f")},
    };
    EXPECT_HAS(write(source).text(), "/AA");
    for (const char* level : {"PDF/A-1b", "PDF/A-2b"}) {
        const PDFFile file = write(source, {{"preset", level}});
        EXPECT_EQ(faultsOf(file, level), "");
        EXPECT_HAS(file.text(), "(above)");
        EXPECT_LACKS(file.text(), "/AA");
        EXPECT_LACKS(file.text(), "/JavaScript");
    }
}

TEST_F(PDFStandards, linksLeadToTheirPlacesWithoutForbiddenActions) {
    // Both links lie outside the trim box, so PDF/X has no reason to remove them. The first goes
    // to its place and then runs a script. The second begins with a script, and its place comes
    // last in a list, behind another script and a destination without a page.
    const std::string link = "<< /Subtype /Link /F 4 /Rect [5 5 8 8] /A << /S ", script = "/JavaScript /JS (1) ";
    const Source source{.page = "/MediaBox [0 0 9 9] /TrimBox [0 0 3 3] /Annots [" + link +
                                "/GoTo /D [3 0 R /FitH 3] /Next << /S " + script + ">> >> >> " + link + script +
                                "/Next [<< /S " + script +
                                ">> << /S /GoTo /D [null /Fit] >> << /S /GoTo /D [3 0 R /FitH 4] >>] >> >>]"};
    for (const char* level : {"PDF/A-1b", "PDF/A-2b", "PDF/X-1a", "PDF/X-4"}) {
        const PDFFile file = write(source, {{"preset", level}});
        EXPECT_EQ(faultsOf(file, level), "");
        // The heights 3 and 4 tell the two links apart. In the second, the usable action has to
        // move up to the front when the scripts before it go.
        EXPECT_HAS(file.text(), "/FitH 3 ]");
        EXPECT_HAS(file.text(), "/FitH 4 ]");
        EXPECT_LACKS(file.text(), "/JavaScript");
    }
}

TEST_F(PDFStandards, archivesOpenAtTheirPlaceWithoutForbiddenActions) {
    // Closes both the following action and the one it belongs to, so the cases leave theirs open.
    const std::string script = "/Next << /S /JavaScript /JS (1) >> >>";
    // A place may be given as an array or by name, and both forms must stay. The third action
    // leads to no place in the document, so it is enough that a file without faults is written.
    const std::pair<std::string, const char*> cases[] = {
        {"<< /S /GoTo /D [3 0 R /FitH 3] " + script, "/FitH 3 ]"},
        {"<< /S /GoTo /D (place) " + script, "/D (place)"},
        {"<< /S /URI /URI (a) " + script, "/Catalog"},
    };
    for (const auto& [action, expected] : cases) {
        const PDFFile file = write(Source{.catalog = "/OpenAction " + action}, {{"preset", "PDF/A-2b"}});
        EXPECT_EQ(faultsOf(file, "PDF/A-2b"), "");
        EXPECT_HAS(file.text(), expected);
    }
}

TEST_F(PDFStandards, buttonsOfArchivesKeepTheirStates) {
    // The appearance dictionary is left open at the end of looks, so that a case can add a look
    // for the pressed button before closing it.
    const std::string box = "<< /Subtype /Widget /FT /Btn /F 4 /Rect ",
                      looks = " /AP << /N << /On 9 0 R /Off 10 0 R >> ";
    const Source source{
        .page = "/MediaBox [0 0 9 3] /Annots [6 0 R 7 0 R 8 0 R 11 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R 7 0 R 8 0 R 11 0 R] >>",
        .objects = {box + "[0 0 2 3] /T (checked) /V /On /AS /On" + looks + "/D << /On 10 0 R >> >> >>",
                    box + "[2 0 4 3] /T (open)" + looks + ">> >>",
                    // With one appearance it can't be switched, and becomes content.
                    box + "[4 0 6 3] /T (fixed) /V /On /AS /On /AP << /N << /On 9 0 R >> >> >>",
                    stream("/Subtype /Form /BBox [0 0 10 10]", "0 0 1 rg 0 0 10 10 re f"),
                    stream("/Subtype /Form /BBox [0 0 10 10]", "1 0 0 rg 0 0 10 10 re f"),
                    box + "[7 0 9 3] /T (told by its value) /V /On" + looks + ">> >>"},
    };
    const PDFFile file = write(source, {{"preset", "PDF/A-2b"}});
    EXPECT_EQ(faultsOf(file, "PDF/A-2b"), "");
    // Two boxes are on: the one that said so, and the one that had just a value and no state. The
    // box with neither gets the state Off.
    EXPECT_EQ(countOf(file.text(), "/AS /On"), 2);
    EXPECT_HAS(file.text(), "/AS /Off");
    EXPECT_LACKS(file.text(), "/D <<");
    EXPECT_LACKS(file.text(), "(fixed)");
    // Blue is the look for On and red that for Off. From the left come the checked box, the open
    // one, the fixed one that is now part of the page, a gap of one unit, and the box told by its
    // value.
    EXPECT_EQ(file.picture(), "BBRRBB.BB/BBRRBB.BB/BBRRBB.BB");
}

// The annotations overlap neither each other nor any content, so a pixel in the picture belongs to
// exactly one of them.
TEST_F(PDFStandards, refusedAnnotationsBecomeContentThatLooksTheSame) {
    // Each is red on the left and blue on the right. The first and the last share a hidden layer; the second doesn't
    // turn.
    const Source redactions{
        .page = "/Rotate 90 /Annots [<< /Subtype /Redact /F 4 /Rect [0 0 2 1] /AP << /N 6 0 R >> /OC 8 0 R >> "
                "<< /Subtype /Redact /F 20 /Rect [2 0 4 1] /AP << /N 6 0 R >> >> "
                "<< /Subtype /Redact /F 4 /Rect [0 3 2 4] /AP << /N 6 0 R >> >> "
                "<< /Subtype /Redact /F 4 /Rect [2 3 4 4] /AP << /N 6 0 R >> /OC 8 0 R >>]",
        .catalog = "/OCProperties << /OCGs [7 0 R] /D << /OFF [7 0 R] >> >>",
        .objects = {stream("/Subtype /Form /BBox [0 0 2 1]", "1 0 0 rg 0 0 1 1 re f 0 0 1 rg 1 0 1 1 re f"),
                    "<< /Type /OCG /Name (Hidden) >>", "<< /Type /OCMD /OCGs 7 0 R >>"},
    };
    for (const char* level : {"PDF/A-1b", "PDF/A-2b"}) {
        const PDFFile file = write(redactions, {{"preset", level}});
        // The page is turned clockwise, so a point's x counts down the rows and its y across the
        // columns. The third annotation, at the top left, thus lies in the right column with red
        // above blue. The second keeps its upper left corner (2, 1), which is row 2 and column 1,
        // and runs to the right from there. The two on the hidden layer leave no trace.
        EXPECT_EQ(file.picture(), "...R/...B/.RB./....") << level;
        EXPECT_LACKS(file.text(), "/Redact");
    }
}

TEST_F(PDFStandards, hiddenLayersAreLeftOutWithAWord) {
    // The hidden layer is used for two marks, yet the report must count it once and name it.
    const Source layered{.content =
                             "/OC /A BDC 0 0 1 1 re f EMC /OC /B BDC 1 0 1 1 re f EMC /OC /A BDC 2 0 1 1 re f EMC",
                         .resources = "/Properties << /A 6 0 R /B 7 0 R >>",
                         .catalog = "/OCProperties << /OCGs [6 0 R 7 0 R] /D << /OFF [6 0 R] >> >>",
                         .objects = {"<< /Type /OCG /Name (Notes) >>", "<< /Type /OCG /Name (Map) >>"}};
    // PDF/A-1b knows no layers, so what is hidden can't be kept. In PDF/A-2b the layer stays in
    // the file, still hidden, and there is nothing to report.
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"PDF/A-1b", {"1 hidden layer was left out (Notes)"}}, {"PDF/A-2b", {}}};
    for (const auto& [level, told] : cases) {
        CLossReport losses;
        const CLossScope scope(&losses);
        EXPECT_EQ(write(layered, {{"preset", level}}).messages, "");
        EXPECT_EQ(losses.describe(), told) << level;
    }
}

// The stamp doesn't turn with its page, so it covers the cyan part beside its rectangle and not the magenta one in it.
TEST_F(PDFStandards, flattenedAppearancesShowWhatTheyCover) {
    const Source stamped{
        .content = "1 0 1 rg 2 0 2 1 re f 0 1 1 rg 2 1 1 2 re f",
        .page = "/Rotate 90 /Annots [<< /Subtype /Stamp /F 20 /Rect [2 0 4 1] /AP << /N 6 0 R >> >>]",
        .objects = {stream("/Subtype /Form /BBox [0 0 2 1] /Resources << /ExtGState << /G << /BM /Multiply >> >> >>",
                           "/G gs 1 1 0 rg 0 0 2 1 re f")},
    };
    // The turned page has magenta in the first column of the two lower rows, and cyan in the
    // second and third of the row above the last. The stamp keeps its corner (2, 1) and covers
    // just the cyan. Yellow multiplied with cyan gives green.
    EXPECT_EQ(write(stamped, {{"preset", "PDF/A-1b"}}).picture(), "..../..../MGG./M...");
}

TEST_F(PDFStandards, coloursMadeIntoInksCoverThoseBeneath) {
    const Source overprinted{.content = "0 1 0 0 k 0 0 4 4 re f /G gs 1 1 1 rg 0 0 1 4 re f 0 0 0 0 k 1 0 1 4 re f",
                             .resources = "/ExtGState << /G << /op true /OPM 1 >> >>"};
    // The bytes are the four inks of the first two pixels. White given in RGB becomes 0 0 0 0 and
    // must cover the magenta, so the first pixel is empty. White given in CMYK under this
    // overprint mode leaves the ink below, so the second keeps its ff for magenta.
    EXPECT_EQ(write(overprinted, {{"preset", "PDF/X-1a"}})
                  .run("gs -q -r72 -sDEVICE=bitcmyk -dGrayValues=256 -o - $F | od -An -tx1 -N8"),
              " 00 00 00 00 00 ff 00 00\n");
}

// Mixed anew, black text would take four inks, and a spot ink would lose its plate.
TEST_F(PDFStandards, transferFunctionsActOnEachInkOfAPress) {
    const Source source{
        .content = "/T gs 0 0 0 .5 k 0 0 1 4 re f .5 g 1 0 1 4 re f /S cs .5 scn 2 0 1 4 re f 1 0 0 4 3 0 cm /I Do",
        .resources = "/ExtGState << /T << /TR << /FunctionType 2 /Domain [0 1] /N 2 >> >> >> /ColorSpace << /S " +
                     separation("Gold", "0 .2 1 0") + " >> /XObject << /I 6 0 R >>",
        .objects = {stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace " +
                               separation("Gold", "0 .2 1 0"),
                           "\x80")},
    };
    for (const char* level : {"PDF/X-1a", "PDF/X-4"}) {
        const PDFFile file = write(source, {{"preset", level}});
        EXPECT_EQ(faultsOf(file, level), "");
        // The function squares the light and not the ink: 1 - (1 - .5)² gives .75 for black and
        // for the spot ink, while gray .5, being light, becomes .25. The image's sample 80 is 128
        // of 255. The rest, 127, becomes about 63, which leaves 192 or c0.
        for (const char* part : {"0 0 0 0.75 k", "0.25 g", "0.75 scn", "stream \xc0 endstream"})
            EXPECT_HAS(file.text(), part) << level;
        EXPECT_EQ(countOf(file.text(), "/DeviceN"), 0) << level;
    }
}

// The image gets a profile that asks for another intent.
TEST_F(PDFStandards, pressesShowPicturesInTheColoursOfTheMarksBesideThem) {
    // The transfer function has to be worked into the pixel, so the image can't simply be copied.
    const Source source{
        .content = "/T gs 8 0 0 8 0 0 cm /I Do",
        .resources = "/ExtGState << /T << /TR << /FunctionType 2 /Domain [0 1] /N 2 >> >> >> /XObject << /I 6 0 R >>",
        .objects = {stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB", "abc")}};
    // With that intent in the file, a press would convert the image in another way than the marks
    // next to it, and equal colours would come out different.
    EXPECT_EQ(countOf(write(source, {{"preset", "PDF/X-4"}}).text(), "/Perceptual"), 0);
}

// The function gives a little ink where there was none. It would cover what the black lies on.
TEST_F(PDFStandards, overprintedBlackStaysAloneUnderTransferFunctions) {
    // The function is .9x, so full light comes out as .9. For black that means 1 - .9 * .5 = .55.
    // An ink of 0 would become .1, but under this overprint mode a 0 stands for leaving the ink
    // below alone, so the other three must stay 0.
    const Source source{
        .content = "/G gs 0 0 0 .5 k 0 0 4 4 re f",
        .resources = "/ExtGState << /G << /op true /OPM 1 /TR << /FunctionType 2 /Domain [0 1] /N 1 /C1 [.9] >> >> >>"};
    for (const char* level : {"PDF/X-1a", "PDF/X-4"})
        EXPECT_HAS(write(source, {{"preset", level}}).text(), "0 0 0 0.55 k") << level;
}

// The white mark, which multiplies, makes a picture of the lower half.
TEST_F(PDFStandards, picturesOfArchivesHaveTheirImagesUnsmoothed) {
    // The image has two pixels, red and blue, stretched over 8 units. Smoothing would blend them
    // over several columns at the middle, which shows as question marks side by side.
    const Source halfCovered{
        .content = "q 8 0 0 8 0 0 cm /I Do Q /G gs 1 g 0 0 8 4 re f",
        .resources = "/XObject << /I 6 0 R >> /ExtGState << /G << /BM /Multiply >> >>",
        .page = "/MediaBox [0 0 8 8]",
        .objects = {stream("/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB "
                           "/Interpolate true /Filter /ASCIIHexDecode",
                           "FF0000 0000FF>")},
    };
    // Where the pixels of the picture don't meet those of the page, one column is mixed.
    EXPECT_LACKS(write(halfCovered, {{"preset", "PDF/A-1b"}}).picture(), "??");
}

TEST_F(PDFStandards, whatAnnotationsLoseIsTold) {
    // The link has no appearance either, but isn't counted, because the reports expected below
    // speak of one annotation.
    const Source bareStamp{
        .page = "/Annots [<< /Subtype /Stamp /F 4 /Rect [0 0 2 2] >> "
                "<< /Subtype /Link /F 4 /Rect [0 0 2 2] >>]",
    };
    const Source attachment{
        .page = "/Annots [<< /Subtype /FileAttachment /F 4 /Rect [0 0 2 2] /FS << /F (a.txt) /EF << /F 6 0 R >> >> "
                "/AP << /N 7 0 R >> >>]",
        .objects = {stream("", "attached"), stream("/Subtype /Form /BBox [0 0 2 2]", "0 0 1 1 re f")},
    };
    // Without FT it isn't known what kind of field this is, so its value can't be drawn for it.
    const Source fieldWithoutType{
        .page = "/Annots [6 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R] >>",
        .objects = {"<< /Subtype /Widget /F 4 /Rect [0 0 4 4] /T (a) /V (typed) >>"},
    };
    const Source sound{
        .page = "/Annots [<< /Subtype /Sound /F 4 /Rect [0 0 2 2] /AP << /N 6 0 R >> >>]",
        .objects = {stream("/Subtype /Form /BBox [0 0 2 2]", "0 0 1 1 re f")},
    };
    // The box is off and has a look just for Yes. Nothing of it can be seen, so its loss must be
    // reported although the page stays the same.
    const Source emptyCheckBox{
        .page = "/Annots [6 0 R]",
        .catalog = "/AcroForm << /Fields [6 0 R] >>",
        .objects =
            {"<< /Subtype /Widget /FT /Btn /F 4 /Rect [0 0 4 4] /T (a) /AS /Off /AP << /N << /Yes 7 0 R >> >> >>",
             stream("/Subtype /Form /BBox [0 0 4 4]", "0 0 1 1 re f")},
    };
    const Source script{
        .page = "/Annots [<< /Subtype /Link /F 4 /Rect [0 0 2 2] /A << /S /JavaScript /JS (a) >> >>]",
    };
    // The flags 30 include 2, which hides the reply. The last annotation is hidden too but has no
    // text, so one comment is counted and not two.
    const Source reply{
        .page = "/Annots [6 0 R << /Subtype /Text /F 30 /Rect [0 0 2 2] /Contents (no) /IRT 6 0 R >> "
                "<< /Subtype /Text /F 2 /Rect [0 0 2 2] >>]",
        .objects = {"<< /Subtype /Text /F 4 /Rect [0 0 2 2] /Contents (yes?) >>"},
    };
    const struct {
        const Source& source;
        const char *level, *loss;
    } cases[] = {
        {reply, "PDF/A-2b", "1 comment is hidden"},
        {sound, "PDF/A-2b", "1 annotation breaks the rules of PDF/A"},
        {emptyCheckBox, "PDF/A-2b", "1 annotation breaks the rules of PDF/A"},
        {script, "PDF/A-2b", "Scripts and other actions"},
        {bareStamp, "PDF/A-2b", "1 annotation has no appearance and can't be seen in the file"},
        {bareStamp, "PDF/X-4", "1 annotation lies on the printed page"},
        {fieldWithoutType, "PDF/A-2b", "1 annotation has no appearance and can't be seen in the file"},
        {attachment, "PDF/A-1b", "1 attached file was left out (a.txt)"},
        {attachment, "PDF/A-2b", "1 attached file was left out (a.txt)"},
    };
    for (const auto& c : cases) {
        CLossReport losses;
        const CLossScope scope(&losses);
        write(c.source, {{"preset", c.level}});
        // One entry is expected for each case. A loss that was reported twice, or under two
        // headings, would fail here.
        ASSERT_EQ(losses.describe().size(), 1u) << c.loss;
        EXPECT_HAS(losses.describe()[0], c.loss);
    }
}

TEST_F(PDFStandards, privateDataOfArchivesHasADate) {
    // The date inside belongs to the program's data. The rule tested here is about the one beside
    // PieceInfo, in the page or form that holds it.
    const std::string data = " /PieceInfo << /Maker << /LastModified (D:2001) >> >>";
    const auto inForm = [&data](const std::string& more) {
        return Source{
            .content = "/F Do",
            .resources = "/XObject << /F 6 0 R >>",
            .objects = {stream("/Subtype /Form /BBox [0 0 4 4]" + data + more, "0 0 4 4 re f")},
        };
    };
    const auto inPage = [&data](const std::string& more) { return Source{.page = data + more}; };
    const std::string date = "/LastModified (D:2001)";
    // Both holders are tried with and without their date. In an archive the data stays just where
    // the date is there.
    for (const auto& [dated, undated] : {std::pair(inForm(date), inForm("")), std::pair(inPage(date), inPage(""))}) {
        // The round before ended with a preset, and the next write must go without one.
        resetOutput();
        EXPECT_HAS(write(undated).text(), "/PieceInfo");
        EXPECT_HAS(write(dated, {{"preset", "PDF/A-1b"}}).text(), "/PieceInfo");
        EXPECT_LACKS(write(undated, {{"preset", "PDF/A-1b"}}).text(), "/PieceInfo");
    }
    Source bare = inForm(date);
    // The inner date goes along with the data, so the one that is left is the form's own. With no
    // data to date, the archive doesn't keep it.
    bare.objects[0].erase(bare.objects[0].find(data), data.size());
    EXPECT_LACKS(write(bare, {{"preset", "PDF/A-1b"}}).text(), "/LastModified");
}

TEST_F(PDFStandards, associatedFilesFollowTheEmbeddedOnes) {
    // File a is named in three places: by the page, by marked content and by a form. File b is in
    // the list of embedded files but nothing refers to it. Both have the same data.
    const Source source{
        .content = "/AF /Files BDC /X Do EMC",
        .resources = "/XObject << /X 9 0 R >> /Properties << /Files [6 0 R] >>",
        .page = "/AF [6 0 R]",
        .catalog = "/Names << /EmbeddedFiles << /Names [(a) 6 0 R (b) 7 0 R] >> >> /Collection << /D (a) >>",
        .objects = {"<< /Type /Filespec /F (a) /EF << /F 8 0 R >> >>",
                    "<< /Type /Filespec /F (b) /EF << /F 8 0 R >> >>", stream("", "attached"),
                    stream("/Subtype /Form /BBox [0 0 4 4] /AF [6 0 R]", "0 0 1 1 re f")},
    };
    CLossReport losses;
    const CLossScope scope(&losses);
    // PDF/A-2b has to leave out both files. Then the references to them and the Collection that
    // names one must go too, or they would lead nowhere.
    const std::string stripped = write(source, {{"preset", "PDF/A-2b"}}).text();
    EXPECT_EQ(losses.describe(), (std::vector<std::string>{"2 attached files were left out (a, b)"}));
    EXPECT_LACKS(stripped, "/AF");
    EXPECT_LACKS(stripped, "attached");
    EXPECT_LACKS(stripped, "/Collection");
    // Only the page names these files.
    Source unlisted = source;
    unlisted.catalog.clear();
    for (const char* preset : {"PDF/A-2b", "PDF/X-4"})
        EXPECT_LACKS(write(unlisted, {{"preset", preset}}).text(), "attached");
    // PDF/A-3b may keep the file, but wants entries that the source lacks. The writer adds the
    // Unicode name and a type for the data.
    const PDFFile archive = write(unlisted, {{"preset", "PDF/A-3b"}});
    EXPECT_EQ(faultsOf(archive, "PDF/A-3b"), "");
    const std::string completed = archive.text();
    EXPECT_HAS(completed, "/UF (a)");
    EXPECT_HAS(completed, "octet-stream");

    // The file that nothing names becomes the document's.
    Source direct = source;
    direct.catalog = "/Names << /EmbeddedFiles << /Names [(a) 6 0 R (b) << /F (b) /EF << /F 8 0 R >> >>] >> >>";
    for (const Source& each : {source, direct}) {
        const PDFFile kept = write(each, {{"preset", "PDF/A-3b"}});
        // The three are the page, the form and, for file b, the document. The blank in the search
        // text leaves out AFRelationship and the operand of the marked content, which is checked
        // in the next line.
        EXPECT_EQ(countOf(kept.text(), "/AF "), 3);
        EXPECT_HAS(kept.text(), "/AF/MC0 BDC");
        EXPECT_EQ(countOf(kept.text(), "/AFRelationship /Unspecified"), 2);
        EXPECT_EQ(kept.run("qpdf --show-attachment=b $F") + faultsOf(kept, "PDF/A-3b"), "attached");
    }
}

TEST_F(PDFStandards, filesOfAnnotationsBelongToThem) {
    const std::string file = "<< /F (a.txt) /EF << /F 6 0 R >> >>";
    // The file is given once within the annotation and once as a reference to object 8. Both must
    // end with the data in the archive.
    for (const std::string& given : {file, std::string("8 0 R")}) {
        const Source source{
            .page =
                "/Annots [<< /Subtype /FileAttachment /F 4 /Rect [0 0 2 2] /AP << /N 7 0 R >> /FS " + given + " >>]",
            .objects = {stream("", "attached"), stream("/Subtype /Form /BBox [0 0 2 2]", "0 0 1 1 re f"), file},
        };
        const PDFFile archive = write(source, {{"preset", "PDF/A-3b"}});
        EXPECT_EQ(faultsOf(archive, "PDF/A-3b"), "");
        EXPECT_HAS(archive.text(), "attached");
    }
}

// What a form names first is checked like any other file.
TEST_F(PDFStandards, filesThatAFieldNamesAreEmbeddedOnesToo) {
    // The stream 7 is both a part of the form's XFA and the data of the attached file. Even when
    // it is met through the form first, it needs the entries of an embedded file.
    const Source source{
        .catalog = "/AcroForm << /Fields [8 0 R] /XFA [(datasets) 7 0 R] >> "
                   "/Names << /EmbeddedFiles << /Names [(a) 6 0 R] >> >>",
        .objects = {"<< /Type /Filespec /F (a) /EF << /F 7 0 R >> >>", stream("", "attached"),
                    "<< /FT /Tx /T (field) /AF [6 0 R] >>"},
    };
    const PDFFile file = write(source, {{"preset", "PDF/A-3b"}});
    EXPECT_EQ(file.run("qpdf --show-attachment=a $F") + faultsOf(file, "PDF/A-3b"), "attached");
    EXPECT_HAS(file.text(), "/AFRelationship /Unspecified");
    EXPECT_HAS(file.text(), "octet-stream");
}

TEST_F(PDFStandards, articlesStay) {
    // The only bead names itself as the next and the previous one, so whoever copies the chain
    // must stop when it closes.
    const Source source{
        .page = "/B [7 0 R]",
        .catalog = "/Threads [6 0 R]",
        .objects = {"<< /Type /Thread /F 7 0 R /I << /Title (Story) >> >>",
                    "<< /Type /Bead /T 6 0 R /N 7 0 R /V 7 0 R /R [0 0 4 4] >>"},
    };
    for (const char* preset : {"Preserve", "PDF/A-2b", "PDF/X-4"}) {
        const PDFFile file = write(source, {{"preset", preset}});
        EXPECT_HAS(file.text(), "(Story)");
        EXPECT_HAS(file.text(), "/B [ ");
        // The page and the thread both lead to the bead. They must still share one object, as two
        // copies would cut the page off from its article.
        EXPECT_EQ(countOf(file.text(), "/Type /Bead"), 1) << preset;
    }
}

// The title is there in two languages, with the default one first. The sed command takes the value
// from the line that pdfinfo prints, which must hold that one alone.
TEST_F(PDFStandards, printersGetTheFirstOfSeveralTitles) {
    const Source source{
        .catalog = "/Metadata 6 0 R",
        .objects = {stream("/Type /Metadata /Subtype /XML",
                           "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description "
                           "xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:title><r:Alt><r:li "
                           "xml:lang='x-default'>Book</r:li><r:li xml:lang='de'>Buch</r:li></r:Alt></dc:title>"
                           "</r:Description></r:RDF>")},
    };
    for (const char* preset : {"PDF/X-1a", "PDF/X-4"})
        EXPECT_EQ(write(source, {{"preset", preset}}).run("pdfinfo $F | sed -n 's/^Title: *//p'"), "Book\n") << preset;
}

TEST_F(PDFStandards, contentLosesWhatArchivesForbidInXmp) {
    // The packets differ in their keywords alone, so the text of the written file tells which of
    // them is still there. Trapped is the property that must go.
    const auto packet = [](const std::string& keywords) {
        return stream("/Type /Metadata /Subtype /XML", R"(<x:xmpmeta xmlns:x="adobe:ns:meta/">
        <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about=""
        xmlns:pdf="http://ns.adobe.com/pdf/1.3/" pdf:Trapped="True" pdf:Keywords=")" +
                                                           keywords + R"("/></rdf:RDF></x:xmpmeta>)");
    };
    const Source source{
        .content = "/Span /P BDC /I Do EMC /F Do",
        .resources = "/Properties << /P << /Metadata 6 0 R >> >> /XObject << /I 7 0 R /F 9 0 R >>",
        .page = "/MediaBox [0 0 100 100] /Metadata 11 0 R "
                "/Annots [<< /Subtype /Stamp /F 4 /Rect [0 0 9 9] /AP << /N 12 0 R >> >>]",
        .objects = {packet("ofTheMark"), image("/Metadata 8 0 R", "abc"), packet("ofTheImage"),
                    stream("/Subtype /Form /BBox [0 0 9 9] /Metadata 10 0 R", "0 0 9 9 re f"), packet("ofTheForm"),
                    packet("ofThePage"),
                    stream("/Subtype /Form /BBox [0 0 9 9] /Resources << /Properties << /P << /Metadata 6 0 R >> >> >>",
                           "/Span /P BDC 0 0 9 9 re f EMC")}, // The page and its annotation share a packet.
    };
    // The property reaches a file without a level, so its absence below is due to the archive's
    // rules.
    EXPECT_HAS(write(source).text(), "Trapped");
    for (const char* level : {"PDF/A-1b", "PDF/A-2b"}) {
        const std::string text = write(source, {{"preset", level}}).text();
        EXPECT_LACKS(text, "Trapped");
        // Removing whole packets would satisfy the check above. The keywords show that each holder
        // keeps its metadata and loses just the one property.
        for (const char* holder : {"ofTheMark", "ofTheImage", "ofTheForm", "ofThePage"})
            EXPECT_HAS(text, holder);
    }
}

TEST_F(PDFStandards, drawnGlyphsForPrintersHaveReadableNames) {
    const Source source{
        .content = "BT /T 2 Tf (ab) Tj ET",
        .page = "/Resources << /Font << /T 6 0 R >> >>",
        .objects = {"<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 "
                    "/LastChar 98 /Widths [1 1] /Encoding << /Differences [97 /a /x#fc] >> "
                    "/CharProcs << /a 7 0 R /x#fc 8 0 R >> >>",
                    stream("", "1 0 0 0 1 1 d1 0 0 1 1 re f"), stream("", "1 0 0 0 1 1 d1 0 0 1 .5 re f")},
    };
    const PDFFile file = write(source, {{"preset", "PDF/X-4"}});
    // The name a can stay. The other has a byte outside ASCII and is replaced by one made from the
    // code 98. It must change in the Encoding and in CharProcs alike.
    for (const char* name : {"/a ", "/g98 "})
        EXPECT_HAS(file.text(), name);
    EXPECT_LACKS(file.text(), "/x#");
    // The first glyph fills two rows and the second just the lowest one. A new name that led to
    // the wrong drawing would change this picture.
    EXPECT_EQ(file.picture(), "..../..../##../####");
}

} // namespace

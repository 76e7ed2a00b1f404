/*
 * Tests the PPML input from the archive to the drawn page. Small functions put together PPML
 * elements, PDF and TIFF files as strings; the fixture zips them, opens the archive and draws its
 * pages so small that a picture is a short string with one letter for each pixel. Tests compare
 * these strings, the error codes and the lines of a CLossReport, which gathers losses while a
 * CLossScope for it is alive. The later tests deal with damage, limits on work and memory, and the
 * content that is opened ahead on other threads.
 */
#include "drunvexa/ppmlin/ppmlinput.h"

#include "drunvexa/printjob/printjobtest.h"

#include "common/zip/zip.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/messages/threadpool.h"
#include "controller/streams/tempstore.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domsearch.h"
#include "platform/testhost.h"

#include <chrono>
#include <malloc.h>
#include <thread>

using namespace DIZ;

namespace DrunVexa {
namespace {

using Entries = std::map<std::string, std::string>;

// A space follows the name even without attributes, so a page begins with "<PAGE >". Tests that
// search the text for "<PAGE " rely on it. Attributes are passed with their own single quotes.
std::string element(const std::string& name, const std::string& attributes, const std::string& children = "") {
    return "<" + name + " " + attributes + ">" + children + "</" + name + ">";
}
std::string external(const std::string& name) { return element("EXTERNAL_DATA", "Src='" + name + "'"); }
// The index counts from 1: with 2, the second page or frame is meant.
std::string arrayItem(const std::string& name, int index) {
    return element("EXTERNAL_DATA_ARRAY", "Src='" + name + "' Index='" + std::to_string(index) + "'");
}
// The source is 6 points square, like the usual PDF page here, so content is neither stretched nor
// cut unless a test asks for it. Further source attributes go into SOURCE, while the view stands
// behind it in OBJECT.
std::string object(const std::string& format, const std::string& data, const std::string& sourceAttributes = "",
                   const std::string& view = "", const std::string& position = "0 0") {
    return element("OBJECT", "Position='" + position + "'",
                   element("SOURCE", "Format='" + format + "' Dimensions='6 6' " + sourceAttributes, data) + view);
}
std::string pdfObject(const std::string& name) { return object("application/pdf", external(name)); }
// The program goes into the XML as it is, so a test must write "&lt;&lt;" for a dictionary's
// opening brackets or use a CDATA section.
std::string psObject(const std::string& program) {
    return object("application/postscript", element("INTERNAL_DATA", "", program));
}
std::string mark(const std::string& children, const std::string& position = "0 0") {
    return element("MARK", "Position='" + position + "'", children);
}
std::string use(const std::string& name, const std::string& position = "0 0") {
    return mark(element("OCCURRENCE_REF", "Ref='" + name + "'"), position);
}
// An empty argument leaves its element out, so that a view can have a matrix, a clip, both or
// neither.
std::string view(const std::string& matrix, const std::string& clip = "") {
    return element("VIEW", "",
                   (matrix.empty() ? "" : element("TRANSFORM", "Matrix='" + matrix + "'")) +
                       (clip.empty() ? "" : element("CLIP_RECT", "Rectangle='" + clip + "'")));
}
// Without a scope the attribute is still there, but empty, and the place of the definition decides
// how far it holds.
std::string occurrence(const std::string& name, const std::string& scope = "", const std::string& itsView = "") {
    return element("OCCURRENCE", "Name='" + name + "' Scope='" + scope + "'", itsView);
}
std::string reusable(const std::string& children, const std::string& occurrences) {
    return element("REUSABLE_OBJECT", "", children + element("OCCURRENCE_LIST", "", occurrences));
}
std::string page(const std::string& children) { return element("PAGE", "", children); }
std::string document(const std::string& children, const std::string& attributes = "") {
    return element("DOCUMENT", attributes, children);
}
std::string job(const std::string& children) { return element("DOCUMENT_SET", "", children); }
// Pages are 12 points square, and are drawn with 3 points to a pixel.
std::string ppml(const std::string& children) {
    return element("PPML", "", element("PAGE_DESIGN", "TrimBox='0 0 12 12'") + children);
}
std::string onePage(const std::string& children) { return ppml(job(document(page(children)))); }

// Unless they get another size, its pages are 6 points square.
std::string pdfFile(const std::vector<std::string>& contents, const std::string& pageEntries = "",
                    const std::string& catalogEntries = "", const std::string& size = "6 6") {
    std::string kids, objects;
    for (size_t i = 0; i < contents.size(); ++i) {
        const std::string number = std::to_string(10 + 2 * i), next = std::to_string(11 + 2 * i);
        kids += number + " 0 R ";
        objects += number + " 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 " + size + "]/Contents " + next + " 0 R" +
                   pageEntries + ">> endobj\n" + next + " 0 obj <</Length " + std::to_string(contents[i].size()) +
                   ">> stream\n" + contents[i] + "\nendstream endobj\n";
    }
    return "%PDF-1.5\n1 0 obj <</Type/Catalog/Pages 2 0 R" + catalogEntries +
           ">> endobj\n2 0 obj <</Type/Pages/Count " + std::to_string(contents.size()) + "/Kids[" + kids +
           "]>> endobj\n3 0 obj <</Type/OCG/Name(a)>> endobj\n" + objects + "trailer <</Root 1 0 R>>\n%%EOF\n";
}
std::string filled(const std::string& colour) { return colour + " rg 0 0 6 6 re f"; }

// Uncompressed RGB frames of one pixel each.
std::string tiffFile(const std::vector<std::string>& pixels) {
    // The length is given because the header contains zeros, at which a plain string would end.
    // The first directory follows at offset 8.
    std::string file("II*\0\10\0\0\0", 8);
    const auto put = [&](size_t value, int size) {
        for (int i = 0; i < size; ++i)
            file += char(value >> 8 * i);
    };
    for (size_t i = 0; i < pixels.size(); ++i) {
        // The pixel lies right behind its directory, which takes 2 bytes for the count, 7 entries
        // of 12 bytes and 4 for the offset of the next one. For the first frame that is 8 + 2 + 84
        // + 4 = 98.
        const size_t data = file.size() + 2 + 7 * 12 + 4;
        put(7, 2);
        const std::pair<size_t, size_t> tags[] = {{256, 1},    {257, 1}, {258, 8}, {262, 2},
                                                  {273, data}, {277, 3}, {279, 3}};
        for (const auto& [tag, value] : tags) {
            put(tag, 2);
            put(3, 2);
            put(1, 4);
            put(value, 4);
        }
        // Three samples and a zero take 4 bytes, so the second directory starts at 98 + 4 = 102,
        // an even offset. A zero marks the last frame.
        put(i + 1 < pixels.size() ? data + 4 : 0, 4);
        file += pixels[i] + '\0';
    }
    return file;
}

// Packs entries into archives and turns opened pages into strings. It relies on PrintJobTest for
// the session, for opening an archive and for drawing.
class PPMLInput : public PrintJobTest {
protected:
    PPMLInput() : PrintJobTest(eFormatPPML) {}

    std::string zipOf(const Entries& entries) {
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        const shared_ptr<IOutputStream> output = file->createWriter();
        output->open();
        const shared_ptr<IZip> zip = IZip::create(root, output);
        // The map hands out its entries sorted by name, so in a usual package "job.ppml" stands
        // directly before "red.pdf". The test of damaged documents relies on this order when it
        // cuts an archive.
        for (const auto& [name, data] : entries) {
            const shared_ptr<IInputStream> stream =
                data.empty() ? root->getTempStore()->createTempObject()->createReader(false)
                             : IInputStream::createFromMemory(factory, data.data(), int64_t(data.size()), true, false);
            // These two names are stored without compression, so their bytes stand in the archive
            // as they are, and a test can find a sample there and change it.
            zip->addStream(name, stream, false, name != "red.pdf" && name != "stored.tif");
        }
        zip->commit();
        std::string archive;
        IInputStream::readAllToString(file->createReader(false), archive);
        return archive;
    }
    std::string package(const std::string& xml, Entries entries = {}) {
        // Inserting does not replace a name that is already there, so a test may bring its own
        // "red.pdf" or "job.ppml". The flag is red with a blue quarter at the bottom right, which
        // shows how it was turned or clipped.
        entries.insert({{"job.ppml", xml},
                        {"red.pdf", pdfFile({filled("1 0 0")})},
                        {"blue.pdf", pdfFile({filled("0 0 1")})},
                        {"flag.pdf", pdfFile({filled("1 0 0") + " 0 0 1 rg 3 0 3 3 re f"})}});
        return zipOf(entries);
    }
    // Without the place in the sources that it names first.
    std::string errorOf(const std::string& archive) {
        const std::string message = errorMessageOf(archive);
        // Without a space find returns npos, and npos + 1 is 0, so the message stays whole. An
        // empty one, for an archive that opens without an error, stays empty.
        return message.substr(message.find(' ') + 1);
    }
    // A page of 12 points is 16 units wide, which at a scale of 0.25 makes 4 pixels. The picture
    // has four rows from top to bottom, parted by slashes.
    std::string pictureOf(const shared_ptr<IDOMFixedPage>& content) { return describe(render(content, 0.25), 4, 4); }
    // The bottom left pixel of each page.
    std::string cornersOf(const std::string& archive) {
        std::string corners;
        for (const shared_ptr<IDOMFixedPage>& content : pagesOf(archive))
            corners += pictureOf(content)[15];
        return corners;
    }
};

TEST_F(PPMLInput, positionsViewsAndClipsApplyFromTheObjectOutward) {
    const std::string flag = external("flag.pdf"), pdf = "application/pdf";
    // In the second case the mark's 3 and the object's "+3" add up to x = 6, and the number that
    // the object lacks counts as 0. In the fourth the matrix first widens the flag to 12 points,
    // then the clip cuts it at 9. In the fifth the flag moves right by 3, loses its upper half,
    // moves up by 3 and is stretched by the mark's view to the heights from 6 to 12. In the last,
    // the mirrored flag lies left of 0 until the outer view moves it by 6; in the other order it
    // would leave the page.
    const struct {
        std::string marks, picture;
    } cases[] = {
        {mark(object(pdf, flag)), "..../..../rr../rb.."},
        {mark(object(pdf, flag, "", "", "+3"), "3 6"), "..rr/..rb/..../...."},
        {mark(view("0 1 -1 0 6 0") + object(pdf, flag)), "..../..../rb../rr.."},
        {mark(view("2 0 0 1 0 0", "9 6 0 0") + object(pdf, flag)), "..../..../rrr./rrb."},
        {mark(view("1 0 0 2 0 0") + object(pdf, flag, "", view("1 0 0 1 3 0", "0 0 9 3"), "0 3")),
         ".rb./.rb./..../...."},
        {mark(object(pdf, flag, "ClippingBox='3 0 90 90'")), "..../..../.r../.b.."},
        {mark(object(pdf, flag, "ClippingBox='7 7 9 9'")), "..../..../..../...."},
        {mark(pdfObject("red.pdf") + object(pdf, external("blue.pdf"), "", "", "3 3")), "..../.bb./rbb./rr.."},
        // Each occurrence has its own view, which lies inside the view of the reusable object.
        {reusable(view("1 0 0 1 6 0") + pdfObject("flag.pdf"),
                  occurrence("a", "", view("-1 0 0 1 0 0")) + occurrence("b", "", view("", "0 0 6 3"))) +
             use("a") + use("b", "0 6"),
         "..../..rb/rr../br.."},
    };
    for (const auto& c : cases)
        EXPECT_EQ(pictureOf(pagesOf(package(onePage(c.marks))).at(0)), c.picture) << c.marks;
}

TEST_F(PPMLInput, pagesAreTurnedAsViewersShowThemUnlessTheirPlaceHasOnlyRoomForThemAsTheyLie) {
    // The page is 9 by 3 points, with its blue end on the right. A turn by 90 degrees puts that
    // end at the bottom, and a place of 3 by 9 takes it so. A place of 8.6 by 3.4 nearly fits the
    // page as it lies but not the turned one, so it stays unturned. Dimensions of 0 say nothing
    // about the room, and the page is turned.
    const struct {
        const char *rotate, *dimensions, *picture;
    } cases[] = {
        {"0", "9 3", "..../..../..../rrb."},      {"90", "3 9", "..../r.../r.../b..."},
        {"180", "9 3", "..../..../..../brr."},    {"270", "3 9", "..../b.../r.../r..."},
        {"90", "8.6 3.4", "..../..../..../rrb."}, {"90", "0 0", "..../r.../r.../b..."},
    };
    for (const auto& c : cases) {
        const std::string flag =
            pdfFile({"1 0 0 rg 0 0 9 3 re f 0 0 1 rg 6 0 3 3 re f"}, std::string("/Rotate ") + c.rotate, "", "9 3");
        const std::string source =
            element("SOURCE", std::string("Format='application/pdf' Dimensions='") + c.dimensions + "'",
                    external("turned.pdf"));
        const std::string content = onePage(mark(element("OBJECT", "", source)));
        EXPECT_EQ(pictureOf(pagesOf(package(content, {{"turned.pdf", flag}})).at(0)), c.picture)
            << c.rotate << ", " << c.dimensions;
    }
}

// Two jobs of two documents of two pages. The insertions stand before the first job, document, page and mark.
std::string eightPages(const std::array<std::string, 4>& definitions, const std::string& content) {
    // The second to fourth documents are alike, so a definition that reaches them shows in their
    // letters. In a string of eight, letters 1 and 2 are the first document, 1 to 4 the first job.
    const std::string plainDocument = document(page(content) + page(content));
    const std::string firstDocument = document(definitions[2] + page(definitions[3] + content) + page(content));
    return ppml(definitions[0] + job(definitions[1] + firstDocument + plainDocument) +
                job(plainDocument + plainDocument));
}

TEST_F(PPMLInput, occurrencesAndResourcesHoldWithinTheirScope) {
    // The level tells where the definition stands, from 0 for the whole file to 3 for the first
    // page. With an empty scope it holds for the element around it: at level 1 for the job, hence
    // "rrrr....". A named scope reaches further out than the place of the definition, so "Job" on
    // the first page also colours the first job's other three pages. The lower case of "document"
    // makes no difference.
    const struct {
        size_t level;
        const char *scope, *corners;
    } cases[] = {
        {0, "", "rrrrrrrr"},         {1, "", "rrrr...."},    {2, "", "rr......"},     {3, "Page", "r......."},
        {3, "document", "rr......"}, {3, "Job", "rrrr...."}, {2, "PPML", "rrrrrrrr"}, {1, "Global", "rrrrrrrr"},
    };
    const std::string required = element("REQUIRED_RESOURCES", "", element("SUPPLIED_RESOURCE_REF", "Name='a'"));
    for (const auto& c : cases) {
        std::array<std::string, 4> definitions;
        definitions[c.level] = reusable(pdfObject("red.pdf"), occurrence("a", c.scope));
        EXPECT_EQ(cornersOf(package(eightPages(definitions, use("a")))), c.corners) << c.level << c.scope;

        // The same table must hold for resources, which come into play through the page's
        // reference instead of a mark.
        definitions[c.level] =
            element("SUPPLIED_RESOURCES", "",
                    element("SUPPLIED_RESOURCE", "Name='a' Format='application/postscript' Src='a.ps' Scope='" +
                                                     std::string(c.scope) + "'"));
        const std::string content = required + mark(object("application/postscript", external("use.ps")));
        // The resource ends inside a comment, so "box" is reached only if a line end is put behind
        // it. The program asks with "where" first, so a page without the resource stays empty
        // instead of failing.
        const Entries entries = {{"a.ps", "/box { 1 0 0 setrgbcolor 0 0 6 6 rectfill } def % no line end"},
                                 {"use.ps", "/box where { pop box } if"}};
        EXPECT_EQ(cornersOf(package(eightPages(definitions, content), entries)), c.corners) << c.level << c.scope;
    }
}

TEST_F(PPMLInput, laterAndInnerDefinitionsHideOthersAndAMissingOneIsTold) {
    const std::string red = reusable(pdfObject("red.pdf"), occurrence("a"));
    const std::string blue = reusable(pdfObject("blue.pdf"), occurrence("a"));
    CLossReport losses;
    const CLossScope scope(&losses);
    // The first page comes before any definition and stays empty. The second sees the red one, and
    // the third its own blue one, which ends with that page, so the fourth is red again. The fifth
    // follows a new blue definition in the document, which replaces the red one.
    EXPECT_EQ(cornersOf(package(ppml(job(document(page(use("a")) + red + page(use("a")) + page(blue + use("a")) +
                                                  page(use("a")) + blue + page(use("a"))))))),
              ".rbrb");
    EXPECT_EQ(losses.describe().at(0), "1 reusable object is not defined and was left out (a)");
}

TEST_F(PPMLInput, aDamagedPictureCostsOnlyItself) {
    CLossReport losses;
    const CLossScope scope(&losses);
    const std::string noPicture = element("INTERNAL_DATA", "", "no picture");
    // The text is no JPEG picture, but the mark before it must still be drawn, and the loss is
    // told instead of thrown.
    EXPECT_EQ(cornersOf(package(onePage(mark(pdfObject("red.pdf")) + mark(object("image/jpeg", noPicture))))), "r");
    EXPECT_EQ(losses.describe().back(), "1 image is damaged and was left out");
}

// Only the first frame is read to draw the page.
TEST_F(PPMLInput, damageInPicturesWithoutCompressionIsTold) {
    std::string file = package(onePage(mark(object("image/tiff", external("stored.tif")))),
                               {{"stored.tif", tiffFile({"abc", "def"})}});
    // The sample can be changed in the archive itself because this entry is not compressed.
    // Writing 'a' leaves the file as it was and must tell nothing; 'x' no longer fits the entry's
    // checksum.
    char& sample = file[file.find("abc")];
    for (const char value : {'a', 'x'}) {
        sample = value;
        CLossReport losses;
        const CLossScope scope(&losses);
        pagesOf(file);
        EXPECT_EQ(losses.isEmpty(), value == 'a');
    }
}

// The file is unpacked and checked for the first of them.
TEST_F(PPMLInput, eachFrameOfADamagedFileIsTold) {
    for (const std::string name : {"two.tif", "stored.tif"}) {
        const auto frame = [&](int index) { return page(mark(object("image/tiff", arrayItem(name, index)))); };
        std::string file = package(ppml(job(document(frame(1) + frame(2)))), {{name, tiffFile({"abc", "def"})}});
        constexpr size_t nameInRecord = 46, checksumInRecord = 16;
        // The last place where the name occurs is its record in the zip directory, in which the
        // name starts at byte 46 and the checksum at 16. Flipping one bit there makes sound data
        // look damaged, for a compressed entry as well as for a stored one.
        file[file.rfind(name) - nameInRecord + checksumInRecord] ^= 1;
        const shared_ptr<IDocument> pages = open(file)->getDocument(0);
        for (const uint32_t index : {0, 1}) {
            // Each page has a report of its own, so the second must tell the loss itself, though
            // the check was made for the first.
            CLossReport losses;
            const CLossScope scope(&losses);
            pages->getPage(index)->getContent();
            EXPECT_FALSE(losses.isEmpty()) << name << index;
        }
    }
}

TEST_F(PPMLInput, anImageWithoutDimensionsIsTold) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // This source is written out because object() would add the dimensions.
    const std::string source = element("SOURCE", "Format='image/tiff'", external("a.tif"));
    pagesOf(package(onePage(mark(element("OBJECT", "", source))), {{"a.tif", tiffFile({"abc"})}}));
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 image has no dimensions and was left out"});
}

TEST_F(PPMLInput, aPackageWithoutItsDirectoryShowsWhatItHas) {
    const CEDLString whole = package(onePage(mark(pdfObject("red.pdf"))));
    CLossReport losses;
    const CLossScope scope(&losses);
    // The signature begins the first record of the zip directory. Cutting there keeps the entries
    // with their own headers, from which the archive can be repaired.
    EXPECT_EQ(cornersOf(whole.substr(0, whole.find("PK\1\2"))), "r");
    EXPECT_EQ(losses.describe().at(0), "The file is damaged; it was repaired, but parts of it may be missing");
}

TEST_F(PPMLInput, copiesRepeatTheirPagesAndCostNothing) {
    const std::string pages = page(mark(pdfObject("red.pdf"))) + page(mark(pdfObject("blue.pdf")));
    // "0x3" counts as 3 copies and "0" as none, so with the plain document there are 3 + 0 + 1 = 4
    // pairs of pages.
    EXPECT_EQ(cornersOf(package(ppml(job(document(pages, "DocumentCopies='0x3'") +
                                         document(pages, "DocumentCopies='0'") + document(pages))))),
              "rbrbrbrb");

    // 500000 copies of two pages make one document of 1000000 pages. The last index, 999999, is
    // odd and so falls on the blue page. A page asked for again is the same object, while pages of
    // different copies have different ids.
    const std::string many = document(pages, "DocumentCopies='500000'");
    const shared_ptr<IDocument> copies = open(package(ppml(job(many))))->getDocument(0);
    ASSERT_EQ(copies->getNumPages(), 1'000'000u);
    const shared_ptr<IPage> last = copies->getPage(999'999);
    EXPECT_EQ(pictureOf(last->getContent())[15], 'b');
    EXPECT_EQ(copies->getPage(999'999), last);
    EXPECT_NE(copies->getPage(1)->getDOMid(), last->getDOMid());
    // A few bytes don't fill the disk with pages.
    EXPECT_NE(errorOf(package(ppml(job(many + many)))).find("too many pages"), std::string::npos);
    // The same 2000000 pages are accepted once the input is told that it needs few of them. The
    // setting must come before the package is opened.
    getInput<IInput>()->setLastPage(2); // But whoever wants a proof gets it.
    EXPECT_EQ(open(package(ppml(job(many + many))))->getNumDocuments(), 2u);
}

TEST_F(PPMLInput, aDocumentNeedsLittleMemory) {
    constexpr size_t count = 20'000;
    std::string documents;
    for (size_t i = 0; i < count; ++i)
        documents += document(page(use("none")));
    const std::string archive = package(ppml(job(documents)));
    // The archive is built before the first measurement, so the difference is what the opened
    // assembly holds. With 20000 documents of one page, the limit comes to 6 million bytes in all.
    const size_t before = mallinfo2().uordblks;
    const shared_ptr<IDocumentAssembly> assembly = open(archive);
    EXPECT_LT((mallinfo2().uordblks - before) / count, 300u);
}

TEST_F(PPMLInput, pageSizesAreInherited) {
    // The expected sizes are points times 4/3: 12 gives 16, and 30 by 60 gives 40 by 80. A page
    // without a design takes the one from outside, and its own design replaces that. Of the two
    // documents with Dimensions='6 9', the one whose design has just a trim box takes the
    // dimensions, 8 by 12 units; the one whose design also has a bleed box takes its trim box.
    const std::string design = element("PAGE_DESIGN", "TrimBox='3 3 30 60'");
    const std::string fullDesign = element("PAGE_DESIGN", "TrimBox='0 0 30 60' BleedBox='0 0 33 63'");
    std::string sizes;
    for (const auto& content :
         pagesOf(package(ppml(job(document(page("") + page(design)) + document(design + page(""), "Dimensions='6 9'") +
                                  document(fullDesign + page(""), "Dimensions='6 9'"))))))
        sizes += std::to_string(int(content->getWidth())) + "x" + std::to_string(int(content->getHeight())) + " ";
    EXPECT_EQ(sizes, "16x16 40x80 8x12 40x80 ");
}

TEST_F(PPMLInput, contentOfEveryKindIsPlaced) {
    const std::string hidden = "/Resources<</Properties<</L 3 0 R>>>>";
    // Several files show the wrong colour if something is left out. The layer's red must stay
    // hidden, or it covers the green. The blue that multiplies lies in an isolated group; without
    // the isolation it would turn black on the red below it. The annotation is green on a red
    // page.
    const Entries entries = {
        {"two.pdf", pdfFile({filled("1 0 0"), filled("0 1 0")})},
        {"layer.pdf", pdfFile({filled("0 1 0") + " /OC /L BDC " + filled("1 0 0") + " EMC"}, hidden,
                              "/OCProperties<</OCGs[3 0 R]/D<</OFF[3 0 R]>>>>")},
        {"isolated.pdf", pdfFile({"/M gs " + filled("0 0 1")},
                                 "/Group<</S/Transparency/I true>>/Resources<</ExtGState<</M<</BM/Multiply>>>>>>")},
        {"noted.pdf", pdfFile({filled("1 0 0")}, "/Annots[<</Subtype/Square/F 4/Rect[0 0 6 6]/C[0 1 0]/IC[0 1 0]>>]")},
        {"two.tif", tiffFile({bytes({255, 255, 0}), bytes({0, 255, 255})})},
        {"two.ps", "0 0 6 6 rectfill showpage 1 0 1 setrgbcolor 0 0 6 6 rectfill"},
        {"black.pcl", "\033E\033&l0E\033&l-180U\033*p0x3000Y\033*c300a600b0P\033E"},
        {"a b.pdf", pdfFile({filled("0 1 1")})},
    };
    const std::string png =
        "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGNg+M8AAAICAQB7CYF4AAAAAElFTkSuQmCC";
    // A picture without ink is still opaque: it lies over a red page, and the corner must come out
    // white.
    const std::string jpegWithoutInk = // in CMYK
        "/9j/7gAOQWRvYmUAZAAAAAAA/9sAQwAQCwwODAoQDg0OEhEQExgoGhgWFhgxIyUdKDozPTw5Mzg3QEhcTkBEV0U3OFBtUVdfYmdoZz5NcXlw"
        "ZHhcZWdj/8AAFAgAAQABBEMRAE0RAFkRAEsRAP/EABQAAQAAAAAAAAAAAAAAAAAAAAf/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/9oADgRDAE0A"
        "WQBLAAA/AEAgEAgP/9k=";
    const std::string red = "1 0 0 setrgbcolor 0 0 6 6 rectfill";
    // A PDF file without an index shows the green of its second page, a TIFF file without one its
    // first frame. The text of an element inside a program is left out, but that of a CDATA
    // section is kept. The Base64 program has a line break and no padding; its 23 symbols make 17
    // bytes. The transfer function turns cyan into red. The large object paints at 2000 and is
    // moved back by as much. A GIF without data paints nothing, though the type fails as soon as
    // it has data.
    const struct {
        std::string objects;
        char corner;
    } cases[] = {
        {pdfObject("two.pdf"), 'g'},
        {object("application/pdf", arrayItem("two.pdf", 1)), 'r'},
        {pdfObject("layer.pdf"), 'g'},
        {pdfObject("noted.pdf"), 'g'},
        {pdfObject("red.pdf") + pdfObject("isolated.pdf"), 'b'},
        {pdfObject("./a%20b.pdf"), 'c'},
        {object("image/tiff", element("EXTERNAL_DATA_ARRAY", "Src='two.tif'")), 'y'},
        {object("image/tiff", arrayItem("two.tif", 2)), 'c'},
        {object("image/png", element("INTERNAL_DATA", "Encoding='Base64'", png)), 'g'},
        {pdfObject("red.pdf") + object("image/jpeg", element("INTERNAL_DATA", "Encoding='base64'", jpegWithoutInk)),
         '.'},
        {psObject("0 0 <![CDATA[6 6]]> <a>junk</a> rectfill"), '#'},
        {psObject("% paints nothing"), '.'},
        {psObject("quit"), '.'},
        {psObject("{ 1 exch sub } settransfer 0 1 1 setrgbcolor 0 0 6 6 rectfill showpage"), 'r'},
        {psObject("&lt;&lt; /BeginPage { pop 0 0 6 6 rectfill } >> setpagedevice " + red + " showpage"), 'r'},
        {psObject("showpage " + red), 'r'},
        {object("application/postscript", element("INTERNAL_DATA", "Encoding='base64'", "MCAwIDYg\nNiByZWN0ZmlsbAo")),
         '#'},
        {object("application/postscript", arrayItem("two.ps", 2)), 'm'},
        {element("OBJECT", "Position='-2000 -2000'",
                 element("SOURCE", "Format='application/postscript' Dimensions='2006 2006'",
                         element("INTERNAL_DATA", "", "2000 2000 6 6 rectfill"))),
         '#'},
        {object("application/vnd.hp-PCL", external("black.pcl"), "", "", "-30 -80"), '#'},
        {object("image/gif", ""), '.'},
    };
    for (const auto& c : cases)
        EXPECT_EQ(cornersOf(package(onePage(mark(c.objects)), entries)), std::string(1, c.corner)) << c.objects;
}

TEST_F(PPMLInput, piecesOfPostScriptLeaveNoSettingsBehind) {
    // The asking program paints red if either setting is on and blue if both are off.
    const std::string setting = "&lt;&lt; /CJKBadHints true /DisableType42Hints true >> setuserparams",
                      asking = "currentuserparams /CJKBadHints get currentuserparams /DisableType42Hints get or "
                               "{ 1 0 0 } { 0 0 1 } ifelse setrgbcolor 0 0 6 6 rectfill";
    EXPECT_EQ(cornersOf(package(onePage(mark(psObject(setting) + psObject(asking))))), "b");
    // Within one piece the setting must still be seen. Without this check the blue above could
    // also mean that the settings have no effect at all.
    EXPECT_EQ(cornersOf(package(onePage(mark(psObject(setting + " " + asking))))), "r");
}

TEST_F(PPMLInput, resourcesGoInFrontOfTheirOwnLanguageOnly) {
    const std::string resource = element("SUPPLIED_RESOURCE", "Name='a' Format='application/postscript'",
                                         element("INTERNAL_DATA", "", "/box { 0 0 3 3 rectfill } def"));
    // A resource without data adds nothing, and a reference to it must not fail.
    const std::string withoutData = element("SUPPLIED_RESOURCE", "Name='b' Format='application/postscript'");
    const std::string xml =
        onePage(element("SUPPLIED_RESOURCES", "", resource + withoutData) +
                element("REQUIRED_RESOURCES", "",
                        element("SUPPLIED_RESOURCE_REF", "Name='a'") + element("SUPPLIED_RESOURCE_REF", "Name='b'")) +
                mark(pdfObject("red.pdf")) + mark(psObject("box")));
    // The black square of 3 points comes from the resource's procedure. The red around it shows
    // that the PDF file was read without the PostScript in front of it.
    EXPECT_EQ(pictureOf(pagesOf(package(xml)).at(0)), "..../..../rr../#r..");
}

TEST_F(PPMLInput, sourcesAreRelativeToADocumentInAFolder) {
    // The source is named as seen from the document's folder: "art/red.pdf" is found as
    // "job/art/red.pdf".
    EXPECT_EQ(cornersOf(zipOf({{"job/job.ppml", onePage(mark(pdfObject("art/red.pdf")))},
                               {"job/art/red.pdf", pdfFile({filled("1 0 0")})}})),
              "r");
}

TEST_F(PPMLInput, pagesShareWhatIsReusedButNotTheirTrees) {
    const std::string one = document(page(mark(pdfObject("red.pdf"))));
    const Pages pages = pagesOf(package(ppml(job(one + one))));
    std::vector<shared_ptr<IDOMForm>> forms;
    for (const shared_ptr<IDOMFixedPage>& content : pages) {
        containsNode(*content, [&](IDOMNode& node) {
            if (const auto* instance = dynamic_cast<IDOMFormInstance*>(&node))
                forms.push_back(instance->getForm());
            // Returning false lets the search go on, so that it visits the whole tree and the
            // forms of both pages are gathered.
            return false;
        });
    }
    ASSERT_EQ(forms.size(), 2u);
    EXPECT_EQ(forms[0], forms[1]);
    // Only the form is shared. Each page has nodes of its own, so a change to one page's tree does
    // not show in the other.
    EXPECT_NE(pages[0]->firstChild(), pages[1]->firstChild());
}

TEST_F(PPMLInput, aBadMarkFailsItsOwnPageAlone) {
    const std::string imageResource =
        element("SUPPLIED_RESOURCES", "", element("SUPPLIED_RESOURCE", "Name='a' Format='image/png' Src='red.pdf'")) +
        element("REQUIRED_RESOURCES", "", element("SUPPLIED_RESOURCE_REF", "Name='a'"));
    // A path that leads out of the package is taken as the name of an entry and not found, even if
    // "red.pdf" without the dots exists. Index 65537 would become 1 if it were cut to 16 bits, and
    // the first frame would then be taken. The last program finishes a page before its error and
    // must fail all the same.
    const struct {
        std::string content;
        int32_t code;
        std::u16string text;
    } cases[] = {
        {mark(pdfObject("/etc/passwd")), errZipEntryNotFound, u""},
        {mark(pdfObject("../red.pdf")), errZipEntryNotFound, u""},
        {mark(pdfObject("file:///etc/passwd")), errZipEntryNotFound, u""},
        {mark(pdfObject("empty")), errUndefined, u""},
        {mark(object("application/pdf", arrayItem("red.pdf", 2))), errPageNotFound, u""},
        {mark(object("application/postscript", arrayItem("one.ps", 2))), errPageNotFound, u""},
        {mark(object("image/tiff", arrayItem("red.pdf", 65537))), errIndex, u""},
        {mark(object("image/gif", external("red.pdf"))), errGeneral, u"unsupported PPML Mark mime type"},
        {mark(element("SEGMENT_REF", "Ref='a'")), errGeneral, u"Unexpected SEGMENT_REF"},
        {imageResource, errGeneral, u"unsupported PPML Resource type"},
        {mark(psObject("(/etc/passwd) (r) file")), errRIP, u"file"},
        {mark(psObject("showpage nonsense")), errGeneral, u"nonsense"},
    };
    for (const auto& c : cases) {
        const std::string xml = ppml(job(document(page(c.content) + page(mark(pdfObject("red.pdf"))))));
        // Opening must succeed in all cases, because the error belongs to the page and is thrown
        // when its content is asked for.
        const auto pages = open(package(xml, {{"empty", ""}, {"one.ps", "showpage"}}))->getDocument(0);
        try {
            pages->getPage(0)->getContent();
            ADD_FAILURE() << c.content;
        } catch (const IEDLError& error) {
            EXPECT_EQ(error.getErrorCode(), c.code) << c.content;
            // An empty text is found in any message, so those cases check only the code.
            EXPECT_NE(error.getFormattedMessage(getDIZErrorMessage(c.code)).find(c.text), c.text.npos) << c.content;
        }
        EXPECT_EQ(pictureOf(pages->getPage(1)->getContent())[15], 'r');
    }
}

// Pages are found in the text before it is parsed.
TEST_F(PPMLInput, textThatLooksLikeTagsHidesNoPage) {
    const std::string red = mark(pdfObject("red.pdf")), program = "1 0 0 setrgbcolor 0 0 6 6 rectfill";
    // The four pages hold an end tag in a quoted attribute, nothing at all, a comment that begins
    // with "->", and an end tag in a CDATA section. Taking one of them for a real tag would shift
    // or lose a page. The second one has no content, hence the dot.
    const std::string xml = ppml("<!-- <PAGE> it's \" > --><?note </PPML> ?><![CDATA[</PPML>]]>" +
                                 job(document(element("PAGE", "Label='</PAGE>' Other=\"a'>\"", red) + "<PAGE/>" +
                                              page("<!--->--><a b='/'></a>" + red) +
                                              page(mark(psObject("<![CDATA[(</PAGE>) pop " + program + "]]>"))))));
    EXPECT_EQ(cornersOf(package(xml)), "r.rr");
    // The same text in UTF-16 with its byte order mark must give the same pages. A zero behind
    // each character is enough because the text is plain ASCII.
    std::string wide = "\xFF\xFE";
    for (const char c : xml)
        wide.append({c, '\0'});
    EXPECT_EQ(cornersOf(package(wide)), "r.rr");
    // The name in the document is one byte in Latin-1, while the archive has it in UTF-8. The
    // entry is found only if the text is converted by its declared encoding.
    const std::string latin = "<?xml version='1.0' encoding='ISO-8859-1'?>";
    EXPECT_EQ(cornersOf(package(latin + onePage(mark(pdfObject("\xE4.pdf"))),
                                {{"\xC3\xA4.pdf", pdfFile({filled("0 0 1")})}})),
              "b");
}

TEST_F(PPMLInput, badPackagesAreRefused) {
    const std::string xml = onePage(""), badFile = "A general error occurred: invalid PPML file";
    EXPECT_EQ(errorOf("no archive at all, though long enough"), "A general error occurred: invalid PPML stream");
    EXPECT_EQ(errorOf(zipOf({{"JOB.PPML", xml}})), badFile);
    EXPECT_EQ(errorOf(zipOf({{"job.ppml", xml}, {"old.ppml.bak", xml}})), badFile);
    // The cut leaves "<PAG", so no page stands before the damage, and there is nothing to show. A
    // whole document without PPML elements is no error and merely has no documents.
    EXPECT_EQ(errorOf(package(xml.substr(0, xml.find("<PAGE ") + 4))), badFile);
    EXPECT_EQ(open(package("<other/>"))->getNumDocuments(), 0u);
    EXPECT_EQ(errorOf(zipOf({{"job.ppml", xml}, {"__MACOSX/._job.ppml", "attributes"}})), "");
}

TEST_F(PPMLInput, damagedDocumentsShowWhatStandsBeforeTheDamage) {
    const std::string lostPages = "The PPML document is damaged, so pages may be missing\n",
                      inPart = "1 page is damaged and was drawn in part\n";
    const std::string blue = mark(psObject("0 0 1 setrgbcolor 0 0 6 6 rectfill")),
                      red = mark(psObject("1 0 0 setrgbcolor 0 0 6 6 rectfill"), "6 6");
    // The second page has a blue mark at the bottom left and a red one at the top right, so its
    // picture tells how far it was read. The comment holds a character of two bytes in UTF-8,
    // which puts byte and character positions apart.
    const std::string xml = ppml(job(document(page(blue) + page("<!-- \xC3\xA4 -->" + blue + red) + page(blue))));
    const size_t second = xml.find("<PAGE ", xml.find("<PAGE ") + 1), third = xml.find("<PAGE ", second + 1);
    const size_t lastMark = xml.rfind("<MARK", third), markEnd = xml.find("</MARK", lastMark);
    // Replaces one byte without moving the others, so positions found in the sound text still fit.
    const auto damaged = [&](size_t at) { return package(std::string(xml).replace(at, 1, "=")); };
    // The declaration moves all positions by its own length, which the cut in this text has to
    // add.
    const std::string latin = "<?xml version='1.0' encoding='ISO-8859-1'?>" + xml;
    const std::string whole = package(xml), part = "/..../..../bb../bb..", both = "/..rr/..rr/bb../bb..";
    // A cut between pages loses those behind it. A cut inside the last mark keeps the page up to
    // the mark before. A broken start tag of a mark costs that mark, but a broken end tag costs
    // nothing, as the content was read by then. The third page is found behind either. A broken
    // start tag of a page hides the page, and the next one takes its place. In the last case the
    // name "red.pdf" has a header of 30 bytes before it, so 60 bytes back lies in the end of the
    // compressed document.
    const struct {
        std::string archive, pages, losses;
    } cases[] = {
        {package(xml.substr(0, third)), part + both, lostPages},
        {package(xml.substr(0, third + 20)), part + both + "/error", lostPages},
        {package(xml.substr(0, markEnd - 20)), part + part, lostPages + inPart},
        {package(latin.substr(0, latin.size() - xml.size() + markEnd - 20)), part + part, lostPages + inPart},
        {damaged(lastMark + 1), part + part + part, inPart},
        {damaged(markEnd + 2), part + both + part, inPart}, // All that is in the mark is whole.
        {damaged(second), part + part, lostPages},
        // The file was cut off before the end of the compressed text.
        {whole.substr(0, whole.find("red.pdf") - 60), part + part,
         "The file is damaged; it was repaired, but parts of it may be missing\n" + lostPages + inPart},
    };
    for (const auto& c : cases) {
        CLossReport losses;
        const CLossScope scope(&losses);
        std::string pages, lines;
        const auto content = open(c.archive)->getDocument(0);
        // The picture is added only if the page could be built, since an exception comes before
        // the string is extended. Damage to one page must not keep the loop from the others.
        for (uint32_t i = 0; i < content->getNumPages(); ++i)
            if (DIZ::errorOf([&] { pages += "/" + pictureOf(content->getPage(i)->getContent()); }) != 0)
                pages += "/error";
        for (const std::string& line : losses.describe())
            lines += line + '\n';
        EXPECT_EQ(pages, c.pages) << &c - cases;
        EXPECT_EQ(lines, c.losses) << &c - cases;
    }
}

TEST_F(PPMLInput, aFileThatCannotBeReadIsNoBadPackage) {
    // Linux lets a process open this file, but nothing can be read at its beginning. The read
    // below makes sure of that before the input is tried.
    const shared_ptr<IInputStream> file = IInputStream::createFromFile(root.get(), "/proc/self/mem");
    file->open();
    char byte;
    EXPECT_EQ(file->read(&byte, 1), -1);
    // The failed read must be told as such and not as an invalid archive.
    EXPECT_EQ(DIZ::errorOf([&] { IInput::create(root, eFormatPPML)->open(file); }), errRead);
}

TEST_F(PPMLInput, hostileDocumentsEndQuickly) {
    // The reference names an entity that would bring in a file. The page must open and stay empty.
    const std::string doctype = "<!DOCTYPE PPML [<!ENTITY a SYSTEM 'file:///etc/passwd'><!ENTITY b '&a;&a;&a;'>]>";
    EXPECT_EQ(cornersOf(package(doctype + onePage(use("&b;")))), ".");

    std::string objects, nested;
    // The definitions test how the lookup grows with their number. The 200000 nested elements
    // would exhaust the stack of a parser that calls itself for each level. The object that is
    // used has no content, so the corner is empty.
    for (int i = 0; i < 200'000; ++i) {
        objects += reusable("", occurrence(std::to_string(i), "PPML"));
        nested += "<a>";
    }
    for (int i = 0; i < 200'000; ++i)
        nested += "</a>";
    EXPECT_EQ(cornersOf(package(onePage(objects + nested + use("0")))), ".");

    // 65 MiB of blanks in one attribute value make a tiny archive, so the size of the package says
    // little about the text. The value must be refused and not kept.
    const std::string value(size_t{65} << 20, ' '); // It compresses to nothing.
    EXPECT_NE(errorOf(package("<PPML a='" + value + "'/>")).find("too long"), std::string::npos);
}

TEST_F(PPMLInput, aPageThatWouldFillTheMemoryCostsNoOther) {
    // These end tags lie in a comment and in a CDATA section behind the long content, so the true
    // end of the page has to be found even there. Otherwise the count of three pages would be
    // wrong.
    const std::string red = page(mark(pdfObject("red.pdf"))), end = "<!-- </PAGE> --><![CDATA[</PAGE>]]>";
    std::string xml = ppml(job(document(red + page(end) + red))), marks;
    // 34 million bytes at 4 bytes for each element make 8.5 million elements on the middle page.
    while (marks.size() < 34'000'000)
        marks += "<a/>";
    xml.insert(xml.find(end), marks);
    const auto pages = open(package(xml))->getDocument(0);
    ASSERT_EQ(pages->getNumPages(), 3u);
    EXPECT_EQ(DIZ::errorOf([&] { pages->getPage(1)->getContent(); }), errTooMuchWork);
    for (const uint32_t sound : {0, 2})
        EXPECT_EQ(pictureOf(pages->getPage(sound)->getContent())[15], 'r');
}

TEST_F(PPMLInput, programsThatFillTheMemoryTogetherCostTheirPage) {
    // The smaller budget holds until the test ends.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000000");
    const std::string shared = reusable(psObject("20000 {0 0 6 6 rectfill} repeat"), occurrence("all", "PPML"));
    std::string own, reused;
    // Each of the six own programs has another width, so none can stand in for another. The reused
    // one is named six times but has to be kept only once.
    for (int i = 0; i < 6; ++i) {
        own += mark(psObject("20000 {0 0 " + std::to_string(i + 1) + " 6 rectfill} repeat"));
        reused += use("all");
    }
    const auto pages =
        open(package(ppml(shared + job(document(page(reused) + page(own) + page(reused))))))->getDocument(0);
    std::string seen;
    for (const uint32_t index : {0, 1, 2})
        seen += DIZ::errorOf([&] { pages->getPage(index)->getContent(); }) == errTooMuchWork ? 'e' : '.';
    // The page that exceeds the budget fails alone. The same reused object is drawn before and
    // after it, so the failure must leave the shared content usable.
    EXPECT_EQ(seen, ".e.");
}

TEST_F(PPMLInput, anObjectThatWouldFillTheDiskCostsItsPage) {
    // One entry of 16 MiB is named 200 times, which would join 3200 MiB, while the archive that
    // pays for it stays small because blanks compress well.
    std::string items;
    for (int i = 0; i < 200; ++i)
        items += external("blank.ps");
    const std::string red = page(mark(pdfObject("red.pdf")));
    const std::string xml = ppml(job(document(red + page(mark(object("application/postscript", items))) + red)));
    const auto pages = open(package(xml, {{"blank.ps", std::string(16 << 20, ' ')}}))->getDocument(0);
    EXPECT_EQ(DIZ::errorOf([&] { pages->getPage(1)->getContent(); }), errTooMuchWork);
    for (const uint32_t sound : {0, 2})
        EXPECT_EQ(pictureOf(pages->getPage(sound)->getContent())[15], 'r');
}

TEST_F(PPMLInput, pagesThatAreOpenedAheadKeepTheirFaults) {
    const std::string good = page(mark(psObject("1 0 0 setrgbcolor 0 0 6 6 rectfill"))),
                      cut = "%PDF-1.5 " + pdfFile({""});
    const std::string lossy = page(mark(object("application/pdf", external("cut.pdf"))));
    const auto pages = open(package(ppml(job(document(good + good + page(mark(psObject("nonsense"))) + lossy + good))),
                                    {{"cut.pdf", cut}}))
                           ->getDocument(0);
    std::string seen;
    // Pages 0 to 4 are taken in order, so the later ones are opened ahead; then the order starts
    // again and finally jumps. The error of page 2 and the loss of page 3 must show on these pages
    // at each visit, and on no other, whichever thread met them first.
    for (const uint32_t index : {0, 1, 2, 3, 4, 0, 1, 2, 4, 3}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const int32_t code = DIZ::errorOf([&] {
            pages->getPage(index)->getContent();
            // The content is released so that the second visit has to build the page again.
            pages->getPage(index)->releaseContent();
        });
        seen += code ? 'e' : losses.isEmpty() ? '.' : 'l';
    }
    EXPECT_EQ(seen, "..el...e.l");
}

TEST_F(PPMLInput, contentThatIsOpenedAheadDoesNotFillTheMemory) {
    constexpr size_t count = 100;
    // The index changes the width of the rectangle, so that no two programs are equal and none can
    // be shared.
    const auto marks = [](size_t i) {
        return mark(psObject("20000 {0 0 " + std::to_string(i + 1) + " 6 rectfill} repeat"));
    };
    std::string heavy;
    for (size_t i = 0; i < count; ++i)
        heavy += marks(i);
    // The first page has one heavy piece, the second is empty, and the third has 100 pieces.
    // Asking for the first two in order has the third opened ahead, though nobody asks for it.
    const auto pages = open(package(ppml(job(document(page(marks(count)) + page("") + page(heavy))))))->getDocument(0);
    const auto memory = [] { return mallinfo2().uordblks; };
    const size_t before = memory();
    const shared_ptr<IDOMFixedPage> one = pages->getPage(0)->getContent();
    const size_t ofOne = memory() - before;
    pages->getPage(1)->getContent();
    // Waits until the memory in use is the same at five looks in a row, 20 milliseconds apart, so
    // that the measurement comes after the work in the background.
    for (size_t seen = 0, steady = 0; steady < 5; steady = memory() == seen ? steady + 1 : 0) {
        seen = memory();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    const size_t atWork = size_t(CThreadPool::getInstance()->getThreadLimit());
    // At most a third of the 100 pieces may be kept, and one more for each thread that may still
    // have been at work: with 4 threads, 33 + 4 = 37 times the memory of one.
    EXPECT_LE(memory() - before, (count / 3 + atWork) * ofOne);
}

TEST_F(PPMLInput, contentIsOpenedAheadOnOtherThreadsAndDroppedWithItsJob) {
    // Notes whether a thread other than the one that made it asks about an abort. It always
    // answers no, so the loop has to be stopped by other means. The flag is atomic because the
    // pool's threads set it.
    struct CWatch : IAbort {
        bool isAborted() override {
            isAskedElsewhere = isAskedElsewhere || std::this_thread::get_id() != m_reader;
            return false;
        }
        std::atomic<bool> isAskedElsewhere = false;
        const std::thread::id m_reader = std::this_thread::get_id();
    };
    const shared_ptr<CWatch> watch(new CRCObjectSingle<CWatch>);
    const std::string archive = package(ppml(job(document(page("") + page("") + page(mark(psObject("{} loop")))))));
    shared_ptr<IDocumentAssembly> assembly =
        IInput::create(root, eFormatPPML, IProgressMonitor::create(shared_ptr<IAbort>(watch)))
            ->open(shared_ptr<IInputStream>(
                IInputStream::createFromMemory(factory, archive.data(), int64_t(archive.size()), true, false)));
    // Two pages in a row start the reading ahead, which reaches the endless program on the third.
    // The test never asks for that page itself.
    for (const uint32_t index : {0, 1})
        assembly->getDocument(0)->getPage(index)->getContent();
    const auto start = std::chrono::steady_clock::now();
    const auto waited = [&] { return std::chrono::steady_clock::now() - start; };
    // The wait has a limit, so that the test fails instead of hanging if no other thread ever
    // asks.
    while (!watch->isAskedElsewhere && waited() < std::chrono::seconds(30))
        std::this_thread::yield();
    EXPECT_TRUE(watch->isAskedElsewhere);
    // Releasing the assembly has to end the work that is still going on.
    assembly = nullptr;
    EXPECT_LT(waited(), std::chrono::seconds(30)); // The loop alone would take minutes.
}

TEST_F(PPMLInput, endlessContentCanBeAborted) {
    // Answers no 20 times and yes from then on, so the program is surely running before it is told
    // to stop. The counter is atomic because questions may come from several threads.
    struct CImpatience : IAbort {
        bool isAborted() override { return ++questions > 20; }
        std::atomic<int> questions = 0;
    };
    const std::string archive = package(onePage(mark(psObject("{} loop"))));
    const auto monitor = IProgressMonitor::create(shared_ptr<IAbort>(new CRCObjectSingle<CImpatience>));
    const auto assembly = IInput::create(root, eFormatPPML, monitor)
                              ->open(shared_ptr<IInputStream>(IInputStream::createFromMemory(
                                  factory, archive.data(), int64_t(archive.size()), true, false)));
    try {
        assembly->getDocument(0)->getPage(0)->getContent();
        // Reached only if the endless program came to an end without an error.
        ADD_FAILURE();
    } catch (const IEDLError& error) {
        EXPECT_EQ(error.getErrorCode(), errAborted);
    }
}

} // namespace
} // namespace DrunVexa

// PDF files through the engine: what documents and pages say of themselves, and files that lie about themselves.
#include "drunvexa/annotationprinter.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/drunrender.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/optionalcontent.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfin/pdftest.h"
#include "drunvexa/textrun.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/testerrors.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/flateinputstream.h"
#include "controller/values/edltime.h"
#include "controller/values/filespec.h"
#include "controller/values/pvalue.h"
#include "dom/domclassid.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domimage.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/documents/domtarget.h"
#include "drun/pdfjob.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>

#include <clocale>
#include <filesystem>
#include <fstream>
#include <map>

using namespace DIZ;
using namespace DrunVexa;
using namespace DrunVexa::pdftest;

namespace {

// Adds a count of layered content to the shared fixture, whose engine, input and last opened
// assembly every test below works with. The helper is static, as it needs nothing but the page
// content it is given.
class PDFSource : public PDFFileTest {
protected:
    // How many nodes of the page are in layers that are seen, and in hidden ones.
    static std::pair<int, int> countLayers(const shared_ptr<IDOMNode>& page) {
        // Value-initialised, so both counts start at zero.
        std::pair<int, int> counts;
        page->walkTree(
            [&](const shared_ptr<IDOMNode>& node) {
                // A node that isn't a group gives null here, and a group without layer details
                // adds to neither count. What is counted is groups, not layers: a layer whose
                // content is spread over two groups would count twice.
                const auto group = dynamicCast<IDOMGroup>(node);
                if (const auto layers = group ? group->getOptionalContentDetails() : nullptr)
                    ++(layers->isVisible(eOptionalContentView, nullptr) ? counts.first : counts.second);
                return true;
            },
            false, false);
        return counts;
    }
};

} // namespace

TEST_F(PDFSource, theEngineDecodesFlateOnRequest) {
    // The length is given because the data has zero bytes, at which a C string would end. The
    // literal is split before "ab" because a and b are hex digits, which the escape \xff would
    // otherwise swallow.
    const CEDLString packed("\x78\x01\x01\x02\0\xfd\xff"
                            "ab\x01\x26\0\xc4",
                            13);
    for (const bool byEngine : {false, true}) {
        // The setting lives for one pass of the loop, and must be in place before the file is
        // opened and its stream is read.
        const platform::scoped_environment setting("DV_USE_INTERPRETER_FOR_FLATE", byEngine ? "1" : "");
        open(with(onePage,
                  {{1, "<< /Type /Catalog /Pages 2 0 R /Data 8 0 R >>"}, {8, stream(packed, "/Filter /FlateDecode")}}));
        const shared_ptr<IPDFObjectStore> store = m_assembly->getDocument(0)->getObjectStore();
        // The stream hangs on the catalog under a key of its own, so it is reached through the
        // object store and not as page content.
        const auto object = dynamicCast<IPDFStream>(store->resolve(asDictionary(store->getRoot())->get("Data")));
        ASSERT_TRUE(object);
        // This tells the two ways apart: with "1" the stream offers no zlib source, in the other
        // pass it does. The text read below has to be the same for both, so without this check a
        // setting without effect would go unnoticed.
        EXPECT_EQ(bool(getZlibSource(object->getInputStream(), root.get())), !byEngine);
        CEDLString data;
        IInputStream::readAllToString(object->getInputStream(), data);
        EXPECT_EQ(data, "ab");
    }
}

// The files number their objects alike, and each gives the same number another form.
TEST_F(PDFSource, anEngineReadsOneFileAfterAnother) {
    CPDFInputJobs& jobs = getRoot(root)->getPDFInputJobs();
    // Counted up for each file, so that no two of them share an object store id.
    int64_t files = 0;
    const auto begin = [&](const CEDLString& file) {
        CPDFJobSettings settings;
        settings.stream = dynamicCast<IRAInputStream>(streamOf(file));
        settings.objectStoreId = ++files;
        return jobs.begin(nullptr, settings);
    };
    // The rectangle is in form 5, which the page reaches through the resources it inherits from
    // object 2. All files use these numbers, so an object kept from the file before would show up
    // as a wrong width.
    const auto beginWithForm = [&](const CEDLString& form) {
        return begin(makePDF(with(onePage, {{2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 72 144] "
                                                "/Resources << /XObject << /F 5 0 R >> >> >>"},
                                            {4, stream("/F Do")},
                                            {5, stream(form, "/Type /XObject /Subtype /Form /BBox [0 0 72 144]")}})));
    };
    shared_ptr<CPDFInputJob> first; // It stays alive, or another job could get its address.
    for (const int width : {10, 20, 30}) {
        const shared_ptr<CPDFInputJob> job = beginWithForm("0 0 " + std::to_string(width) + " 5 re f");
        // The first pass sets the job, and the later ones must get the same one back from begin.
        first = first ? first : job;
        EXPECT_EQ(job, first);
        CEDLVector<shared_ptr<IDOMNode>> paths;
        job->getPage(0)->findNodesOfType(eNodePath, paths, true);
        // Stops the test here if there isn't exactly one path, since the next line reads the
        // first.
        ASSERT_EQ(paths.size(), 1u);
        // The width names the file: 10, 20 and 30 in turn. A form left over from the first file
        // would still measure 10 in the second pass.
        EXPECT_NEAR(paths[0]->getBounds(false, false).width, width, 0.01);
        // Hands the job back, so that the next begin can return it. The job is still referred to
        // by first, which is why the addresses can be compared.
        jobs.end(job);
    }
    // An engine that has met an error isn't used again.
    EXPECT_EQ(errorOf([&] { begin("%PDF-1.7 and nothing else"); }), errOpenPDF);
    // After the failure a file must still open as usual, whichever job reads it.
    const shared_ptr<CPDFInputJob> next = beginWithForm("0 0 40 5 re f");
    EXPECT_EQ(next->getNumPages(), 1u);
}

TEST_F(PDFSource, damagedFilesCostOnlyThemselves) {
    // A file specification whose data is the stream with the given object number. The shown name
    // comes from /UF, not from the key in the name tree, so (a) is listed as "whole".
    const auto file = [](const std::string& name, int data) {
        return "<< /UF (" + name + ") /EF << /F " + std::to_string(data) + " 0 R >> >>";
    };
    CLossReport losses;
    // Set up before the file is opened, so that what is lost while opening and while reading the
    // data lands in the same report.
    const CLossScope scope(&losses);
    const shared_ptr<IDocument> document =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AF [11 0 R 5 0 R] "
                                "/Names << /EmbeddedFiles << /Names [(a) 5 0 R (b) 6 0 R (c) 7 0 R] >> >> >>"},
                            {5, file("whole", 8)},
                            {6, file("unknown", 9)},
                            {7, file("broken", 10)},
                            {8, stream("data")},
                            {9, stream("data", "/Filter /Unheard")},
                            {10, stream("4142}43>", "/Filter /ASCIIHexDecode")},
                            {11, file("unlisted", 9)}}));
    // The string is used again for each file. The expected text shows that a read replaces what it
    // held, or the second entry would be "dataAB".
    CEDLString files, data;
    for (const shared_ptr<IFileSpecAsEmbeddedData>& each : document->getEmbeddedFiles()) {
        IInputStream::readAllToString(dynamicCast<IInputStream>(each->getStream()), data);
        files += each->getFileName() + ":" + data + " ";
    }
    // The file with the unheard filter isn't listed at all. The broken one keeps what comes before
    // the bad character: of "4142}43>" the pairs 41 and 42 are read as A and B, and 43 after the
    // brace is lost.
    EXPECT_EQ(files, "whole:data broken:AB ");
    const shared_ptr<IPDFObjectStore> store = document->getObjectStore();
    const auto named = dynamicCast<IPDFArray>(resolveIn(*store, asDictionary(store->getRoot())->get("AF")));
    ASSERT_TRUE(named);
    // The array keeps its length although one of its files can't be read: the entry stays, and
    // only its data goes.
    ASSERT_EQ(named->getLength(), 2u);
    // Entry 0 is object 11, which only /AF names. It keeps its name but loses /EF, so nothing
    // refers to the unreadable stream any more.
    const shared_ptr<IPDFDictionary> unlisted = asDictionary(resolveIn(*store, named->get(0)));
    EXPECT_TRUE(unlisted->get("UF"));
    EXPECT_FALSE(unlisted->get("EF"));
    // The two with the unheard filter are told together, though one is in the name tree and the
    // other only in /AF. The broken file is told apart from them, since part of it was kept.
    EXPECT_EQ(losses.describe(), (std::vector<std::string>{"2 attached files were left out (unknown, unlisted)",
                                                           "1 attached file is damaged and was cut short (broken)"}));
}

TEST_F(PDFSource, documentsAndPagesKeepTheirObjects) {
    const shared_ptr<IDocument> document =
        open(with(onePage,
                  {{1, "<< /Type /Catalog /Pages 2 0 R /Lang (en) /Outlines 5 0 R /PageMode /UseOutlines "
                       "/PageLabels << /Nums [0 << /S /R /St 4 >>] >> /Names << /Dests << /Names [(d) [3 0 R /Fit]] "
                       ">> >> /OutputIntents [<< /S /GTS_PDFX /Info (Print) /DestOutputProfileRef << >> >>] >>"},
                   {3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /PieceInfo 8 0 R >>"},
                   {5, "<< /First 6 0 R >>"},
                   {6, "<< /Title <feff0041d83d> /Dest (d) >>"},
                   {7, "<< /Title (Info) /CreationDate (D:20240229123000+05'30) >>"},
                   {8, stream("8A", "/Filter /ASCIIHexDecode")}}),
             "/Info 7 0 R /ID [(a) (\xff)]");
    EXPECT_EQ(document->getOutputIntents().at(0)->getInfo(), "Print");
    // The catalog has no /OCProperties, which gives null and not an empty object.
    EXPECT_FALSE(document->getOptionalContent());
    const auto entry = document->getOutline()->getTree()->getRoot()->getChild(0)->getValue();
    // The title is UTF-16 and ends in d83d, the first half of a surrogate pair without its second.
    // That half becomes U+FFFD, and the A before it stays.
    EXPECT_EQ(entry->getTitle(), u"A\xfffd");
    const shared_ptr<IPage> page = document->getPage(0);
    // The bookmark names its destination only as (d). The name is looked up under /Dests, which
    // leads to page object 3, so the target must carry the id of the first page.
    EXPECT_EQ(dynamicCast<IDOMPageRectTarget>(entry->getTarget())->getPageID(), page->getDOMid());
    EXPECT_EQ(document->getNamedDestinations().size(), 1u);
    // The label range starts at page 0 with /St 4, so the first page has the number 4.
    EXPECT_EQ(page->getPageLabel()->getStartValue(), 4);

    // The store of a page has the page dictionary as its root, while that of the document, used
    // further down, has the catalog.
    const shared_ptr<IPDFObjectStore> store = page->getObjectStore();
    const shared_ptr<IPDFObject> piece = store->resolve(asDictionary(store->getRoot())->get("PieceInfo"));
    CEDLString data;
    IInputStream::readAllToString(dynamicCast<IPDFStream>(piece)->getInputStream(), data);
    // The stream comes out decoded: the two characters 8A are one byte.
    EXPECT_EQ(data, "\x8a");
    // The two strings are different objects, so they are compared by hash.
    EXPECT_EQ(asDictionary(document->getObjectStore()->getRoot())->get("Lang")->hash(),
              IPDFString::create("en")->hash());
    const auto catalog = asDictionary(document->getPDFObject(nullptr));
    // The catalog is handed out as it stands in the file: /Pages is still a reference and hasn't
    // been replaced by the dictionary it leads to.
    EXPECT_EQ(catalog->get("Pages")->getType(), ePDFReference);

    const shared_ptr<IDOMMetadata> metadata = m_assembly->getCoreProperties();
    PValue value;
    EXPECT_TRUE(metadata->getValue(IDOMMetadata::ePDFInformation, "Title", value));
    EXPECT_EQ(value.getWideString(), u"Info");
    EXPECT_TRUE(metadata->getValue(IDOMMetadata::ePDFInformation, "CreationDate", value));
    // The file leaves out the apostrophe after the minutes of the time zone. The date is read all
    // the same, keeps its offset of +05'30, and is written with the apostrophe.
    EXPECT_EQ(getDateOf(value)->toPDFString(true), "D:20240229123000+05'30'");
    EXPECT_TRUE(metadata->getValue(IDOMMetadata::ePDFVersion, "FileIdentifier2", value));
    // The second of the two strings in /ID. Its single byte ff isn't valid UTF-8, and comes out as
    // the character U+00FF.
    EXPECT_EQ(value.getWideString(), u"\xff");
}

TEST_F(PDFSource, contentKnowsItsLayers) {
    const shared_ptr<IDocument> document = open(
        with(onePage,
             {{1, "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [5 0 R 6 0 R] /D << /OFF [6 0 R] >> >> >>"},
              {3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /XObject << /F 8 0 R >> /Properties << "
                  "/On 5 0 R /Off 6 0 R /Not 7 0 R /Foreign 9 0 R /Deleted 10 0 R >> >> >>"},
              // A layer ends within a graphics state or lasts beyond it.
              {4, stream("/OC /On BDC 0 0 9 9 re f 9 0 9 9 re f q 0 0 5 5 re W n 0 0 9 9 re f EMC 0 0 9 9 re f Q "
                         "q /OC /Off BDC Q /P BMC 0 0 9 9 re f EMC EMC /OC /Not BDC 0 0 9 9 re f EMC /F Do "
                         "/OC /Foreign BDC 0 0 9 9 re f EMC /OC /Off BDC EMC 0 0 9 9 re f EMC "
                         "/OC /Deleted BDC 0 0 9 9 re f EMC")},
              {5, "<< /Type /OCG /Name (on) >>"},
              {6, "<< /Type /OCG /Name (off) >>"},
              {7, "<< /Type /OCMD /VE [/And 5 0 R [/Not 6 0 R]] >>"},
              {8, stream("0 0 9 9 re f", "/Type /XObject /Subtype /Form /BBox [0 0 9 9] /OC 6 0 R")},
              {9, "<< /Type /OCG /Name (unlisted) >>"},
              // One of its layers is gone, so that the other decides.
              {10, "<< /Type /OCMD /OCGs [99 0 R 6 0 R] >>"}}));
    // The two seen are /On and /Not, whose expression holds because 5 is on and 6 is off. The
    // three hidden are /Off, which lasts beyond the Q after it, the form with its own /OC, and
    // /Deleted, where only the hidden layer 6 is left to decide. Nothing is counted for /Foreign,
    // which /OCGs doesn't list, nor for the /Off that ends before anything is drawn.
    EXPECT_EQ(countLayers(document->getPage(0)->getContent()), std::pair(2, 3));
}

TEST_F(PDFSource, damagedLayersDoNotCostTheDocument) {
    // First an array where a dictionary belongs, then a dictionary whose /D is a number. Either
    // way the page must open with its content.
    for (const CEDLString properties : {"[]", "<< /OCGs [] /D 7 >>"}) {
        const auto document = open(with(onePage, {{1, "<< /Pages 2 0 R /OCProperties " + properties + " >>"}}));
        EXPECT_TRUE(document->getPage(0)->getContent()->hasChildren()) << properties;
    }
}

TEST_F(PDFSource, theCallerChoosesWhatTheFileLeavesOpen) {
    // One run for each font: plain Helvetica, Helvetica with a Cyrillic glyph put at code 97,
    // which is the a of the text, and a font that isn't one of the standard ones.
    const Objects objects = with(
        onePage,
        {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /Font << /L 5 0 R /C 6 0 R /N 7 0 R >> >> >>"},
         {4, stream("BT /L 9 Tf 0 9 Td (a) Tj /C 9 Tf 0 9 Td (a) Tj /N 9 Tf 0 9 Td (a) Tj ET")},
         {5, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>"},
         {6, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding << /Differences [97 /afii10017] >> >>"},
         {7, "<< /Type /Font /Subtype /Type1 /BaseFont /Nowhere >>"}});
    // How many glyphs the fonts of the runs have: DejaVu has far more than the standard fonts.
    const auto countGlyphs = [&](eRenderingIntent intent) {
        CEDLVector<shared_ptr<IDOMNode>> runs;
        open(objects)->getPage(0)->getContent()->findNodesOfType(eNodeGlyphs, runs, false);
        std::vector<uint32_t> counts;
        for (const auto& run : runs) {
            // Checked for each run on the way, so every call of this helper tests the rendering
            // intent along with the glyph counts.
            EXPECT_EQ(dynamicCast<IDOMGlyphs>(run)->getRenderingIntent(), intent);
            counts.push_back(dynamicCast<IDOMFontOpenType>(dynamicCast<IDOMGlyphs>(run)->getFont())->getGlyphCount(0));
        }
        return counts;
    };
    const std::vector<uint32_t> usual = countGlyphs(eIntentRelativeColorimetric);
    // The comparisons below index these counts, so there must be one for each of the three runs.
    ASSERT_EQ(usual.size(), 3u);
    // Both settings belong to the input, so they hold for each file it opens from here on, until
    // they are changed.
    input->setBase35FontReplacement("Helvetica", "DejaVuSans");
    input->setRenderingIntent(eIntentSaturation);
    const std::vector<uint32_t> chosen = countGlyphs(eIntentSaturation);
    // The middle count is compared with itself, so this line only demands that the first and the
    // last are as before. The replacement thus reaches neither the plain Helvetica nor the unknown
    // font.
    EXPECT_EQ(chosen, (std::vector{usual[0], chosen.at(1), usual[2]}));
    // The run with the Cyrillic glyph did get the other font.
    EXPECT_GT(chosen[1], 2 * usual[1]);
    input->setBase35FontReplacement("Helvetica", "");
    // The replacement is gone again and the counts are those of the start, while the intent chosen
    // above still holds.
    EXPECT_EQ(countGlyphs(eIntentSaturation), usual);
    input->setBlockFontFallback(true);
    // Any error will do here, as long as the file isn't read with a substitute font.
    EXPECT_NE(errorOf([&] { countGlyphs(eIntentSaturation); }), 0);
    // The two names fail differently: the first must be one of the standard fonts, the second a
    // font that can be found.
    EXPECT_EQ(errorOf([&] { input->setBase35FontReplacement("Nowhere", "DejaVuSans"); }), errBadFont);
    EXPECT_EQ(errorOf([&] { input->setBase35FontReplacement("Helvetica", "Nowhere"); }), errFontNotFound);
}

TEST_F(PDFSource, anAbortIsHeardWhereverItComes) {
    // Lets a set number of polls pass and then says stop. With left at 2 the answers are no, no,
    // yes, and left is -1 after the last. A negative value therefore tells that an abort was asked
    // for.
    struct CStop : IAbort {
        bool isAborted() override { return left-- <= 0; }
        int left = 0;
    };
    const shared_ptr<CStop> stop = new CRCObjectSingle<CStop>;
    const auto monitored = IInput::create(root, eFormatPDF, IProgressMonitor::create(stop));
    const CEDLString file = makePDF(onePage);
    // Starts as aborted only to enter the loop, which runs for as long as the last attempt was
    // stopped.
    int code = errAborted;
    int polls = 0;
    // Each round lets one more poll pass than the one before, so the abort comes once at every
    // place that polls, until a round gets through to the end.
    for (; code == errAborted; ++polls) {
        stop->left = polls;
        shared_ptr<IDocumentAssembly> assembly;
        // Stays 0 if nothing is thrown, which ends the loop.
        code = 0;
        try {
            assembly = monitored->open(streamOf(file));
            assembly->getDocument(0)->getPage(0)->getContent();
        } catch (const IEDLError& error) {
            code = error.getErrorCode();
        }
        // If the abort was asked for, left is negative, and the error must have come through. This
        // fails where an abort is swallowed and the work goes on or ends half done.
        EXPECT_TRUE(code == errAborted || stop->left >= 0) << "after " << polls;
        // From here on no poll stops anything.
        stop->left = INT32_MAX;
        // The assembly is there if the abort came after the opening, or not at all. Its page must
        // then still give its whole content: an aborted attempt may not leave a half-read page
        // behind.
        if (assembly) // The caller may have thought better of it.
            EXPECT_TRUE(assembly->getDocument(0)->getPage(0)->getContent()->hasChildren());
    }
    // The loop ended because a round went through, not because of some other error.
    EXPECT_EQ(code, 0);
    // The last round counts too, so more than one means that at least one was aborted.
    EXPECT_GT(polls, 1);
}

TEST_F(PDFSource, aFileThatCannotBeReadIsNotCalledDamaged) {
    const std::string path = testing::TempDir() + "pdfsource_gone.pdf";
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // it is opened below.
    std::ofstream(path, std::ios::binary) << makePDF(onePage);
    const shared_ptr<IInputStream> stream = IInputStream::createFromFile(root.get(), CEDLString(path));
    // Opened while the file is still there, so this stream itself has no error. Only the second
    // opening, by name, can fail.
    stream->open();
    std::filesystem::remove(path); // The engine opens the file once more.
    // The error must be about opening the file, and not errOpenPDF, which a file gets that isn't a
    // proper PDF.
    EXPECT_EQ(errorOf([&] { input->open(stream); }), errOpenForRead);
}

// A host program may have set its user's locale, where a comma divides whole numbers from fractions.
TEST_F(PDFSource, numbersDoNotFollowTheLocale) {
    // glibc's file for a locale that differs from "C" in the comma alone.
    constexpr uint32_t commaForPoint[] = {0x20031114, 6, 0x20, 0x22, 0x23, 0x24, 0x28, 0x2c, ',', ',', 0, 0x00465455};
    const std::string folder = testing::TempDir() + "pdfsource_locales";
    std::filesystem::create_directories(folder + "/comma");
    std::ofstream(folder + "/comma/LC_NUMERIC", std::ios::binary)
        .write(reinterpret_cast<const char*>(commaForPoint), sizeof commaForPoint);
    // glibc looks for locales in this folder first, so the name "comma" leads to the file just
    // written. It must be set before setlocale is called.
    const platform::scoped_environment locales("LOCPATH", folder);
    ASSERT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
    // Without a comma in force the rest would pass and prove nothing.
    ASSERT_STREQ(std::localeconv()->decimal_point, ",");

    const auto document = open(with(
        onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /ColorSpace << /Spot "
                      "[/Separation /Spot /DeviceRGB 5 0 R] >> >> >>"},
                  {4, stream("/Spot cs 1 scn 0 0 72 144 re f")},
                  {5, stream("{0.2 mul dup 2.0 mul 0.6}", "/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]")}}));
    CRenderParameters parameters;
    // One pixel is enough, since the rectangle fills the whole page with a single colour.
    parameters.width = parameters.height = 1;
    uint8_t pixel[3] = {};
    IDrunRenderer::create(root)->renderToBuffer(document->getPage(0)->getContent(), parameters, pixel, 3);
    PValue version;
    // Fetched before the next file is opened, as open replaces m_assembly.
    const shared_ptr<IDOMMetadata> properties = m_assembly->getCoreProperties();
    EXPECT_TRUE(properties->getValue(IDOMMetadata::ePDFVersion, "Version", version));

    // The field has no appearance, and its text has the size that fits.
    const auto form =
        open(with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R] >> >>"},
                            {3, "<< /Type /Page /Parent 2 0 R /Annots [5 0 R] >>"},
                            {5, "<< /Subtype /Widget /FT /Tx /V (text) /DA (/F 0 Tf) /F 4 /Rect [0 0 99 9] >>"}}));
    // The width depends on the font size, which is 0 in /DA and so has to be worked out and
    // written as a fraction. A number cut off at its point would change the width.
    const auto measure = [&] {
        const auto content = CAnnotationPrinter(root).takeContent(*form, *form->getPage(0));
        return extractTextRuns(root.get(), content).at(0)->getBounds(false).width;
    };
    const double width = measure();
    // The locale belongs to the whole process, so it is put back for the tests that follow as well
    // as for the second measurement.
    std::setlocale(LC_NUMERIC, "C");
    std::filesystem::remove_all(folder);
    // Compared exactly: the same field must be set in the same size under either locale.
    EXPECT_EQ(width, measure());

    // The function turns the tint 1 into 0.2, 0.4 and 0.6, which times 255 are 51, 102 and 153. If
    // reading stopped at the point, 0.2 and 0.6 would both become 0.
    EXPECT_EQ(std::vector(pixel, pixel + 3), (std::vector<uint8_t>{51, 102, 153}));
    EXPECT_EQ(version.getWideString(), u"1.7");
}

TEST_F(PDFSource, whatPagesShareHasTheDefaultColoursOfEach) {
    const CEDLString page = "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /XObject << /F 5 0 R >> "
                            "/Shading << /S 8 0 R >> ";
    // Both pages use the same content, form, picture and shading. Only the second has a
    // /DefaultRGB, and the form's own resources don't mention it, so the colours must be worked
    // out for each page anew.
    const shared_ptr<IDocument> document = open(
        with(onePage, {{2, "<< /Type /Pages /Kids [3 0 R 7 0 R] /Count 2 /MediaBox [0 0 9 9] >>"},
                       {3, page + ">> >>"},
                       {4, stream("/F Do 5 0 4 9 re W n /S sh")},
                       {5, stream("4 0 0 9 0 0 cm /I Do", "/Subtype /Form /BBox [0 0 9 9] "
                                                          "/Resources << /XObject << /I 6 0 R >> >>")},
                       {6, stream("333", "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 "
                                         "/ColorSpace /DeviceRGB")},
                       {7, page + "/ColorSpace << /DefaultRGB [/CalRGB << /WhitePoint [1 1 1] /Gamma [9 9 9] >>] >> "
                                  ">> >>"},
                       {8, "<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 9 0] "
                           "/Function << /FunctionType 2 /Domain [0 1] /C0 [.2 .2 .2] /C1 [.2 .2 .2] /N 1 >> >>"}}));
    CRenderParameters parameters;
    // Two pixels side by side: the picture covers the left part of the page, from 0 to 4, and the
    // shading the right, from 5 to 9.
    parameters.width = 2;
    parameters.height = 1;
    uint8_t pixels[2][6] = {};
    for (uint32_t i = 0; i < 2; ++i)
        IDrunRenderer::create(root)->renderToBuffer(document->getPage(i)->getContent(), parameters, pixels[i], 6);
    for (const size_t mark : {0, 3}) { // the picture in the form, and the shading
        // The picture's bytes are the character 3, which is 51, and the shading's .2 times 255 is
        // 51 too. Without a default colour space both come out unchanged.
        EXPECT_EQ(pixels[0][mark], '3') << mark;
        // With a gamma of 9, 0.2 becomes about 0.0000005, which rounds to 0. A 51 here would be
        // the colour of the first page used again.
        EXPECT_EQ(pixels[1][mark], 0) << mark;
    }
}

TEST_F(PDFSource, filesThatLieAreBounded) {
    // In turn: a page count far beyond the pages there are, a page tree that contains itself, one
    // object that is its own child and successor as name tree, outline and number tree, and arrays
    // nested 20000 deep.
    struct {
        Objects changes;
        uint32_t pages;
    } cases[] = {
        {{{2, "<< /Type /Pages /Kids [3 0 R] /Count 2000000000 >>"}}, 1},
        {{{2, "<< /Type /Pages /Kids [3 0 R 2 0 R 2 0 R] /Count 2000000000 >>"}}, 2},
        {{{1,
           "<< /Type /Catalog /Pages 2 0 R /Names << /Dests 5 0 R >> /Outlines 5 0 R /PageLabels 5 0 R /Me 1 0 R >>"},
          {5, "<< /Kids [5 0 R 5 0 R] /First 5 0 R /Next 5 0 R /Names [(a) 5 0 R] /Nums [0 5 0 R] >>"}},
         1},
        {{{1, "<< /Type /Catalog /Pages 2 0 R /Deep " + CEDLString(20000, '[') + CEDLString(20000, ']') + " >>"}}, 1},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDocument> document = open(with(onePage, c.changes));
        // The number comes from the pages that are found, not from /Count.
        EXPECT_EQ(document->getNumPages(), c.pages);
        // The results don't matter here. The calls walk the outline and the page labels, and must
        // come back even where object 5 leads to itself.
        document->getOutline();
        document->getPage(0)->getPageLabel();
        EXPECT_TRUE(document->getPage(0)->getContent());
    }
}

// Each holder has texts or points of its own in the page model, though the file has them once.
TEST_F(PDFSource, whatManyObjectsShareHasABudget) {
    // 300 holders of a text of 10000 characters make 3 million characters in the page model, from
    // a file that has the text once. The points grow likewise: 300 annotations with 300
    // quadrilaterals each.
    constexpr int holders = 300;
    const CEDLString text = "(" + CEDLString(10000, 'a') + ")";
    CEDLString names, annotations, points = "[";
    Objects bookmarks{{1, "<< /Type /Catalog /Pages 2 0 R /Outlines 5 0 R >>"}, {5, "<< /First 10 0 R >>"}, {6, text}};
    for (int i = 0; i < holders; ++i) {
        names += "6 0 R [3 0 R /Fit] ";
        annotations += "5 0 R ";
        points += "0 0 9 0 9 9 0 9 ";
        // Each bookmark leads to the next, from 10 to 309. The last names object 310, which the
        // file doesn't have, and so ends the chain.
        bookmarks[10 + i] = "<< /Title 6 0 R /Next " + std::to_string(11 + i) + " 0 R >>";
    }
    const CEDLString page = "<< /Type /Page /Parent 2 0 R /Annots [" + annotations + "] >>";
    const CEDLString annotation = "<< /Type /Annot /F 4 /Rect [0 0 9 9] ";
    const struct {
        const char* what;
        Objects changes;
    } cases[] = {
        {"bookmarks", bookmarks},
        {"names",
         {{1, "<< /Type /Catalog /Pages 2 0 R /Names << /Dests << /Names [" + names + "] >> >> >>"}, {6, text}}},
        {"notes", {{3, page}, {5, annotation + "/Subtype /Text /Contents " + text + " >>"}}},
        {"highlights", {{3, page}, {5, annotation + "/Subtype /Highlight /QuadPoints 6 0 R >>"}, {6, points + "]"}}},
        {"inks", {{3, page}, {5, annotation + "/Subtype /Ink /InkList [6 0 R] >>"}, {6, points + "]"}}},
    };
    // Reads both outline and annotations, so that one function serves every case.
    const auto readAll = [this](const Objects& changes) {
        const shared_ptr<IDocument> document = open(with(onePage, changes));
        document->getOutline();
        document->getPage(0)->getAnnotations();
    };
    for (const auto& [what, changes] : cases) {
        SCOPED_TRACE(what);
        // The usual budget is enough for each of them.
        EXPECT_NO_THROW(readAll(changes));
        // Lasts until the end of this pass, so the next case begins with the usual budget.
        const platform::scoped_environment small("VEXA_WORK_BUDGET", "1000000");
        // The plain page must fit into the small budget. The error below is then due to the shared
        // objects and not to a budget too small for any file.
        EXPECT_NO_THROW(readAll({}));
        EXPECT_EQ(errorOf([&] { readAll(changes); }), errTooMuchWork);
    }
}

TEST_F(PDFSource, revisionsOpenAsTheyWere) {
    const CEDLString first = "mail\n" + makePDF(onePage);
    // The search includes "0 1" because startxref ends in the same letters. The 5 taken off is the
    // length of "mail\n".
    const size_t table = first.rfind("xref\n0 1") - 5;
    // Offsets count from the header, which the text in front of it moves.
    const CEDLString second = "mail\n" + makePDF({{3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 36 36] >>"}}, {},
                                                 first.substr(5), int64_t(table));
    EXPECT_EQ(input->getNumRevisions(streamOf(first)), 1u);
    EXPECT_EQ(input->getNumRevisions(streamOf(second)), 2u);
    // Data that isn't a PDF file has no revisions, which is an answer and not an error.
    EXPECT_EQ(input->getNumRevisions(streamOf("no such file")), 0u);
    // The model measures in 96ths of an inch and the file in 72nds: 72 becomes 96, and 36 becomes
    // 48. Revision 0 is the oldest.
    const double widths[] = {96, 48};
    for (uint32_t i = 0; i < 2; ++i)
        EXPECT_EQ(input->openRevision(streamOf(second), i)->getDocument(0)->getPage(0)->getWidth(), widths[i]) << i;
    EXPECT_THROW(input->openRevision(streamOf(second), 2), IEDLError);
    // This file can be opened, but reading at its start fails, since nothing is mapped at address
    // 0. The read below makes sure of that first.
    const shared_ptr<IInputStream> unreadable = IInputStream::createFromFile(root.get(), "/proc/self/mem");
    unreadable->open();
    char byte;
    EXPECT_EQ(unreadable->read(&byte, 1), -1);
    // A failure to read must be told as such, and not as a damaged file or a revision that doesn't
    // exist.
    EXPECT_EQ(errorOf([&] { input->openRevision(unreadable, 0); }), errRead);
}

// The file has a hole, which takes no room on the disk.
TEST_F(PDFSource, revisionsMayEndBeyondTwoGigabytes) {
    const std::string path = testing::TempDir() + "pdfsource_large.pdf";
    const CEDLString first = makePDF(onePage);
    std::ofstream file(path, std::ios::binary);
    file << first;
    // 3 GiB is 3221225472, more than a signed 32-bit offset can hold. The constant is 64 bits
    // wide, as the shift would overflow an int.
    file.seekp(int64_t{3} << 30);
    auto previous = int64_t(first.rfind("xref\n0 1"));
    // Each pass appends an update with a new page object 3 and a table that points back to the one
    // before.
    for (const char* side : {"36", "18"}) {
        const int64_t page = file.tellp();
        file << "3 0 obj\n<< /Type /Page /Parent 2 0 R /MediaBox [0 0 " << side << " 9] >>\nendobj\n";
        const int64_t table = file.tellp();
        // An entry needs an offset of ten digits. Positions beyond 3 GiB have ten already, so no
        // zeros are put in front.
        file << "xref\n3 1\n"
             << page << " 00000 n \ntrailer\n<< /Size 100 /Root 1 0 R /Prev " << previous << " >>\nstartxref\n"
             << table << "\n%%EOF\n";
        previous = table;
    }
    // Writes out what is still buffered, since the file is read by its name below.
    file.close();
    std::vector<double> widths;
    for (uint32_t i = 0; i < input->getNumRevisions(CEDLString(path)); ++i)
        widths.push_back(input->openRevision(CEDLString(path), i)->getDocument(0)->getPage(0)->getWidth());
    std::filesystem::remove(path);
    // Widths of 72, 36 and 18 points, from the oldest revision to the newest. The first ends near
    // the start of the file, the others beyond the hole.
    EXPECT_EQ(widths, (std::vector<double>{96, 48, 24}));
}

TEST_F(PDFSource, pagesBeyondAllMeasureAreToldAsSuch) {
    // The first side is 2^31, one more than a signed 32-bit number holds, and the second is beyond
    // 32 bits altogether. In the third each side fits, but their product of 10^10 doesn't.
    for (const char* box : {"[0 0 2147483648 9]", "[0 0 9 9000000000]", "[0 0 1000000000 10]"}) {
        const auto page =
            open(with(onePage, {{3, CEDLString("<< /Type /Page /Parent 2 0 R /MediaBox ") + box + " >>"}}))->getPage(0);
        // The page itself can be had, and the error comes only when its content is asked for.
        EXPECT_EQ(errorOf([&] { page->getContent(); }), errPageTooLarge) << box;
    }
}

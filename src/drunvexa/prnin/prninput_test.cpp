// Print files of jobs in several languages, with their headers.
#include "drunvexa/prnin/prninput.h"

#include "drunvexa/pclxlin/pxltest.h"
#include "drunvexa/pdfin/pdftest.h"
#include "drunvexa/printjob/jobreader.h"
#include "drunvexa/printjob/pjlparser.h"
#include "drunvexa/printjob/printjobtest.h"
#include "drunvexa/textrun.h"

#include "controller/losses.h"
#include "controller/streams/teststreams.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/domglyphs.h"
#include "platform/testhost.h"

using namespace DIZ;

namespace DrunVexa::pxl {
namespace {

// Opens whole print files and compares one letter for each page, so that a single string shows
// which jobs came through, in what order and with how many pages.
class PrnInput : public PrintJobTest {
protected:
    PrnInput() : PrintJobTest(eFormatPRN) {}

    // The colour a little way into each page; a bar between the documents.
    std::string coloursOf(const shared_ptr<IDocumentAssembly>& assembly) {
        // At a quarter of the size, pixel 12 is 48/96 inch into the page, inside the one-inch
        // squares that the sample jobs fill. The letters are r, g and b, with "." for white and
        // "#" for black. Two bars in a row mean a document without pages. Each document is drawn
        // before the next is asked for, as a printing caller would do it.
        std::string colours;
        for (uint32_t i = 0; assembly->documentExists(i); ++i) {
            const shared_ptr<IDocument> document = assembly->getDocument(i);
            colours += i ? "|" : "";
            for (uint32_t index = 0; document->pageExists(index); ++index)
                colours += describe(render(document->getPage(index)->getContent(), 0.25), 12, 12).back();
        }
        return colours;
    }

    // Colour 1 of the palette that this selects is red. The reset at the end ejects the page, so
    // the job needs no form feed, and one that follows it directly starts a new page.
    const std::string redPCL5 = "\033E\033&l0E\033*r3U\033*v1S\033*p0x0Y\033*c300a300b0P\033E";
    // Its comment holds a UEL, which doesn't end the job.
    const std::string greenXL =
        session(page(op(ePOComment, array(TextData, std::string(universalExit))) +
                     op(ePOSetBrushSource, array(RGBColor, bytes({0, 255, 0}))) + op(ePORectangle, box(0, 0, 96, 96))));
    // Two pages, so that a job whose pages are lost or counted wrongly shows.
    const std::string bluePostScript = "%!PS\n2 {0 0 1 setrgbcolor clippath fill showpage} repeat\n";
};

TEST_F(PrnInput, jobsOfAllLanguagesComeInOrder) {
    // The empty name in JOB must not become the title. The one from SET JOBNAME does.
    const std::string titles = "@PJL JOB NAME=\"\"\r\n@PJL SET JOBNAME=\"Two words\"\r\n";
    // Six jobs make five documents, for the PostScript job without pages gives none. The HP-GL/2
    // job leaves the tested spot white, and the last PCL5 job has no header of its own.
    const std::string file = pjlJob(titles, "PCL", redPCL5) + pjlJob("", "PCLXL", greenXL) +
                             pjlJob("", "PostScript", "%!PS\n(a job without pages) pop") +
                             pjlJob("@PJL SET DUPLEX=ON\n", "PostScript", bluePostScript) +
                             pjlJob("", "HPGL2", "IN;SP1;PA0,0;RA20000,20000;") + redPCL5 + "\033%-12345X@PJL EOJ";
    // The second stream can be read only once, so the jobs must be found without going back in it.
    for (const auto& assembly : {open(file), getInput<IInput>()->open(sequential(file))}) {
        EXPECT_EQ(coloursOf(assembly), "r|g|bb|.|r");
        EXPECT_NO_THROW(assembly->throwInputError());
        PValue title;
        ASSERT_TRUE(assembly->getCoreProperties()->getValue(IDOMMetadata::eCoreProperties, "title", title));
        EXPECT_TRUE(title.getWideString() == u"Two words");
        EXPECT_EQ(describeTicket(assembly->getDocument(1)->getJobTicket()), "");
        // The job without pages takes no number, so document 2 is the blue one. Its DUPLEX setting
        // must reach its ticket, while the PCL XL job before it has none.
        EXPECT_EQ(describeTicket(assembly->getDocument(2)->getJobTicket()), "DocumentDuplex=TwoSidedLongEdge ");
    }
}

TEST_F(PrnInput, nothingIsReadBehindTheLastPageThatIsWanted) {
    // This job never ends by itself. The test returns only if the limit gets through to the
    // PostScript input.
    const std::string endless = "%!PS\n{0 0 1 setrgbcolor clippath fill showpage} loop";
    const std::string file = pjlJob("", "PCL", redPCL5 + redPCL5) + pjlJob("", "PCLXL", greenXL) +
                             pjlJob("", "POSTSCRIPT", endless) + pjlJob("", "ZJS", "x");
    // The limit counts over all jobs: of 6 pages the PCL job takes 2 and the PCL XL job 1, which
    // leaves 3 for the endless one. The ZJS header at the end would be an error, so a search that
    // goes on behind the last page would show in throwInputError().
    for (const auto& [lastPage, colours] : {std::pair{1, "r"}, {2, "rr"}, {3, "rr|g"}, {6, "rr|g|bbb"}}) {
        getInput<IInput>()->setLastPage(uint32_t(lastPage));
        const shared_ptr<IDocumentAssembly> assembly = open(file);
        EXPECT_EQ(coloursOf(assembly), colours);
        EXPECT_NO_THROW(assembly->throwInputError()) << lastPage;
    }
}

TEST_F(PrnInput, filesWithoutAHeaderAreKnownByTheirFirstBytes) {
    EXPECT_EQ(coloursOf(open(redPCL5)), "r");
    EXPECT_EQ(coloursOf(open(greenXL)), "g");
    EXPECT_EQ(coloursOf(open(bluePostScript)), "bb");
    // The byte 4 is an end-of-file mark that many programs send behind PostScript. It must not
    // hide the header that follows.
    EXPECT_EQ(coloursOf(open(bluePostScript + "\4" + pjlJob("", "PCL", redPCL5))), "bb|r");
    // The failed job at the start gives no document, and the open doesn't throw because another
    // job follows.
    EXPECT_EQ(coloursOf(open("%!PS\nfail" + pjlJob("", "PCL", redPCL5))), "r");
}

TEST_F(PrnInput, takesPDFAndPostScriptWithQuotedControlCodes) {
    // TBCP sends a control code as the byte 1 and the code XOR 0x40, so 0x01 0x44 stands for 4.
    // The page is red only if that was decoded. Otherwise the string would start with 1 and the
    // page would be black.
    const std::string quoted = "\x01M%!PS\n(\x01\x44) 0 get 4 eq {1 0 0 setrgbcolor} if clippath fill showpage\n";
    // The content stream of the sample PDF is replaced by a black rectangle that covers the tested
    // spot.
    const std::string pdf =
        pdftest::makePDF(pdftest::with(pdftest::onePage, {{4, pdftest::stream("0 0 72 144 re f")}}));
    EXPECT_EQ(coloursOf(open(pjlJob("", "POSTSCRIPT", quoted) + pjlJob("", "PDF", pdf) + pjlJob("", "PCLXL", greenXL))),
              "r|#|g");
}

TEST_F(PrnInput, onlyTheLatestJobsKeepTheirEngines) {
    const std::string page = "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /Font << /F "
                             "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >> >>";
    // Each job has a text in one font, so that a font object can stand for the engine that made
    // it.
    const std::string job = pjlJob(
        "", "PDF",
        pdftest::makePDF(pdftest::with(pdftest::onePage, {{3, page}, {4, pdftest::stream("BT /F 9 Tf (a) Tj ET")}})));
    std::string file;
    for (int i = 0; i < 20; ++i)
        file += job;
    const shared_ptr<IDocumentAssembly> assembly = open(file);
    // An engine makes each font once.
    const auto fontOf = [&](uint32_t document) {
        return assembly->getDocument(document)->getPage(0)->getTextRuns().at(0)->getGlyphs()->getFont();
    };
    // Holding the font keeps its address from being used again, so a different pointer later does
    // mean a new font.
    const auto first = fontOf(0);
    EXPECT_EQ(fontOf(0), first);
    // Reaching document 19 opens all the jobs between, which is more than the list of recent jobs
    // holds, and job 0 loses its engine.
    fontOf(19);
    // The document must still work after that: it gets a new engine, which makes the font anew.
    EXPECT_NE(fontOf(0), first);
}

TEST_F(PrnInput, permanentResourcesOutliveAJobInAnotherLanguage) {
    // Defines macro 1 with a black square and makes it permanent. Defining draws nothing, so this
    // job's own page stays white.
    const std::string define = "\033E\033&f1y0X\033&l0E\033*p0x0Y\033*c300a300b0P\033&f1x10X\f";
    // The reset at the start deletes temporary macros, so the square can only come from one that
    // is permanent.
    const std::string use = pjlJob("", "PCL", "\033E\033&f1y2X\f");
    EXPECT_EQ(coloursOf(open(pjlJob("", "PCL", define) + pjlJob("", "PCLXL", greenXL) + use)), ".|g|#");
    // Each open starts without permanent resources, so the same job alone finds no macro to run
    // and its page is white.
    EXPECT_EQ(coloursOf(open(use)), ".");
}

TEST_F(PrnInput, aMissingFileIsNamedInEveryFormat) {
    for (const eFormat format :
         {eFormatPDF, eFormatXPS, eFormatPostScript, eFormatEPS, eFormatPCL5, eFormatPCLXL, eFormatPRN, eFormatPPML}) {
        try {
            // The file can't be opened in any format, so reaching the next line is a failure.
            IInput::create(root, format)->open(CEDLString("/no/such.file"));
            ADD_FAILURE() << format;
        } catch (const IEDLError& error) {
            EXPECT_NE(error.getFormattedMessage(u"%1").find(u"/no/such.file"), CEDLWString::npos) << format;
        }
    }
}

TEST_F(PrnInput, anErrorCostsNoOtherJob) {
    CLossReport losses;
    // Covers both rounds of the loop below, so the losses of the two assemblies add up.
    const CLossScope scope(&losses);
    // A PCL5 job goes on behind a wrong command, download or header.
    const std::string wrongCommand = redPCL5 + "\033*c7F\f";
    const std::string wrongSymbolSet =
        redPCL5 + "\033*c3210R\033(f20W" + words({18, 3210, 0x309, 65, 65, 0, 0, 0, 1, 'A'}) + "\033(100JA\f";
    // Seven of the nine jobs are wrong in some way. Only the ZJS job and the PostScript job that
    // fails at once give no document. The blue one keeps the two pages it made before its error,
    // and the broken PCL XL job has a document without pages.
    const std::string file = pjlJob("", "PCLXL", greenXL) + pjlJob("", "ZJS", "x") + pjlJob("", "PCL", wrongCommand) +
                             pjlJob("", "PCL", wrongSymbolSet) + pjlJob("@PJL SET COPIES=two\n", "PCL", redPCL5) +
                             pjlJob("", "POSTSCRIPT", "%!PS\nfail") +
                             pjlJob("", "POSTSCRIPT", bluePostScript + "fail\n") + pjlJob("", "PCLXL", ")x\n\1") +
                             pjlJob("", "PCLXL", greenXL);
    for (const auto& assembly : {open(file), getInput<IInput>()->open(sequential(file))}) {
        EXPECT_EQ(coloursOf(assembly), "g|r.|r.|r|bb||g");
        // The first error of the file is the one thrown, and that is the unknown language of the
        // second job.
        EXPECT_EQ(errorOf([&] { assembly->throwInputError(); }), errPJL);
    }
    // Of seven errors in each round one is thrown and six are counted as further ones, which makes
    // 12 for the two rounds.
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"12 further jobs have errors"});
}

// A file on a drive that goes away after so many reads.
class CDyingFile : public IRAInputStream {
public:
    // The count is shared with the caller and with each clone, so a read through any of them
    // brings the failure nearer.
    CDyingFile(std::string data, const std::shared_ptr<int>& readsLeft) : m_data(std::move(data)), m_left(readsLeft) {}
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy = new CRCObjectSingle<CDyingFile>(m_data, m_left);
        return true;
    }
    bool isOpen() override { return true; }
    void open() override { m_position = 0; }
    void close() override {}
    int64_t tell() override { return m_position; }
    int64_t getLength() override { return int64_t(m_data.size()); }
    bool seek(int64_t position) override {
        m_position = position;
        return true;
    }
    bool isAtEnd() override { return m_position == getLength(); }
    int32_t read(void* buffer, int32_t count) override {
        // With n reads left, n succeed and each one after that fails. The result -1 is an error,
        // where 0 would look like the end of the file.
        if (--*m_left < 0)
            return -1;
        const size_t got = m_data.copy(static_cast<char*>(buffer), size_t(count), size_t(m_position));
        m_position += int64_t(got);
        return int32_t(got);
    }

private:
    const std::string m_data;
    const std::shared_ptr<int> m_left;
    int64_t m_position = 0;
};

TEST_F(PrnInput, aSourceThatFailsEndsTheSearchForJobs) {
    const std::string file = pjlJob("", "PCLXL", greenXL) + pjlJob("", "PCL", redPCL5);
    const auto left = std::make_shared<int>(1000);
    const auto readAll = [&] {
        // open() alone can succeed before the drive goes away, so the errors that come while the
        // later jobs are searched are asked for too.
        getInput<IInput>()->open(new CRCObjectSingle<CDyingFile>(file, left))->throwInputError();
    };
    readAll();
    // The first run has plenty of reads and tells how many a good run needs. With any smaller
    // number, wherever the failure falls, the result must be errIO and not a shorter file that
    // seems complete.
    const int needed = 1000 - *left;
    for (int reads = 0; reads < needed; ++reads) {
        *left = reads;
        EXPECT_EQ(errorOf(readAll), errIO) << reads;
    }
}

TEST_F(PrnInput, aJobThatIsCutOffInItsDataTakesNoneOfTheNext) {
    // Without its final reset the job goes on to raster data that announces 9999 bytes and brings
    // one.
    const std::string cutPCL5 = redPCL5.substr(0, redPCL5.size() - 2) + "\033*p600y600X\033*r1A\033*b9999Wx";
    // The session loses its end and breaks off within the length of embedded data.
    const std::string cutXL = greenXL.substr(0, greenXL.size() - 2) + "\xFA\xFF\xFF";
    // Each job's stream ends at the next header, so the bytes that are lacking aren't taken from
    // the jobs behind.
    EXPECT_EQ(coloursOf(open(pjlJob("", "PCL", cutPCL5) + pjlJob("", "PCLXL", cutXL) + pjlJob("", "PCL", redPCL5))),
              "r|g|r");
}

TEST_F(PrnInput, theCallersSettingsApply) {
    const auto input = getInput<IPRNInput>();
    input->setMode(true);
    // The page must stay usable although the assembly it came from was only a temporary.
    const shared_ptr<IPage> page = open(pjlJob("", "PCLXL", greenXL))->getDocument(0)->getPage(0);
    page->getContent();
    page->releaseContent();
    // Releasing the content makes the page ask its document again, which refuses a second fetch in
    // this mode.
    EXPECT_EQ(errorOf([&] { page->getContent(); }), errGeneral);

    const std::string prescribe = pjlJob("", "PCL", "!R! FONT 1; EXIT;\f");
    // Opens the file anew each time, so that a changed option applies and the content is fetched
    // only once for each assembly.
    const auto inkOf = [&] { return countInk(render(open(prescribe)->getDocument(0)->getPage(0)->getContent())); };
    EXPECT_GT(inkOf(), 0u);
    input->setPCL5Option(true);
    // The whole text is a PRESCRIBE block, so leaving it out leaves a blank page.
    EXPECT_EQ(inkOf(), 0u);
}

TEST_F(PrnInput, theEnvironmentCanForceQuotedControlCodes) {
    constexpr const char* variable = "VEXA_PRNIN_FORCE_TBCP";
    // The data doesn't start with the mark of TBCP, so by default the string has two characters
    // and the page is black. Decoded, it has one and the page is red.
    const std::string job =
        pjlJob("", "POSTSCRIPT", "%!PS\n(\x01\x44) length 1 eq {1 0 0 setrgbcolor} if clippath fill showpage\n");
    EXPECT_EQ(coloursOf(open(job)), "#");
    const platform::scoped_environment forced(variable, "true");
    // The variable is read when an input is made, so the fixture's own input won't do here.
    EXPECT_EQ(coloursOf(IInput::create(root, eFormatPRN)->open(sequential(job))), "r");
    const platform::scoped_environment wrong(variable, "yes");
    // The wrong value must show at once, without a file being opened.
    EXPECT_EQ(errorOf([&] { IInput::create(root, eFormatPRN); }), errGeneralConfiguration);
}

TEST_F(PrnInput, headersGiveTheirLanguageAndStatements) {
    const struct {
        // The headers include blocks of other commands before the UEL, quotes within a value and
        // data that breaks off. In "5\" disk\"" the value ends at the second quote, and the rest
        // counts as a further name without a value.
        std::string header;
        std::optional<ePjlLanguage> language; // none: an error
        std::string settings = "";
    } cases[] = {
        {"@PJL\r\n@PJL set Paper = a4\n@PJL ENTER LANGUAGE = pclxl\n", ePjlPCLXL, "PAPER=a4;"},
        {"@PJL SET LPARM : pcl SYMSET=PC8\n\033E", ePjlPCL5, "LPARM:PCL SYMSET=PC8;"},
        {"@PJL SET A=\"x = y\" B=\"\"\n%PDF", ePjlPDF, "A=x = y;B=;"},
        {"!R! RES; EXIT;\033%-12345X%!PS", ePjlPostScript},
        {"\033%-12345X\001M%!PS", ePjlPostScript},
        {"\033%-12345X%!\nshowpage", ePjlPostScript},
        {"\033%-12345X) HP-PCL XL;2;0\n", ePjlPCLXL},
        {"\033%-12345X( HP-PCL XL;2;0\n", ePjlPCLXL},
        {"@PJL EOJ\033%-12345X", ePjlEndOfData},
        {"@PJL EOJ ", ePjlEndOfData},
        {"@PJL EOJ NAME=\"Letter\"", ePjlEndOfData},
        {"@PJL EOJ NAME=\"Letter\"\033%-12345X", ePjlEndOfData},
        {std::string(9, '\0') + "\4\033%-12345X@PJL comment 5\" disk\n@PJL SET A=1\n%!PS", ePjlPostScript, "A=1;"},
        {"@PJL JOB NAME=\"5\" disk\"\n@PJL SET JOBNAME=\"5\" disk\"\n%!PS", ePjlPostScript, "JOBNAME=5;disk=;"},
        {"@PJL SET A=\"open\n", std::nullopt},
        {"@PJL SET A=1", std::nullopt},
        {"@PCL\n", std::nullopt},
        {"plain text", std::nullopt},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.header));
        CJobReader reader({reinterpret_cast<const uint8_t*>(c.header.data()), c.header.size()});
        const shared_ptr<CPjlParser> parser(new CRCObjectSingle<CPjlParser>(root));
        // A header that is wrong throws before the inner comparison, so only the error code counts
        // there. For a good one errorOf() gives 0.
        EXPECT_EQ(errorOf([&] { EXPECT_EQ(parser->parse(reader), c.language); }), c.language ? 0 : errPJL);
        // Also checked after an error: a SET line that breaks off must leave no setting behind.
        std::string settings;
        for (const auto& [modifier, name, value] : parser->getAttributes("SET", ""))
            settings += modifier + (modifier.empty() ? "" : " ") + name + "=" + value + ";";
        EXPECT_EQ(settings, c.settings);
    }
}

TEST_F(PrnInput, aCallerCanReadHeadersFromItsOwnStream) {
    const std::string jobs =
        "\033%-12345X@PJL SET COPIES=3\n@PJL ENTER LANGUAGE=PCLXL\n)\033%-12345X@PJL ENTER LANGUAGE=PCL\n\033E";
    const auto inMemory = IInputStream::createFromMemory(factory, jobs.data(), int64_t(jobs.size()), false, false);
    // The parser must work on a stream that can be read only once, so it has to push back what it
    // has read too far.
    for (const shared_ptr<IInputStream>& source : {shared_ptr<IInputStream>(inMemory), sequential(jobs)}) {
        const shared_ptr<IInputPushbackStream> stream = IInputStream::createPushback(factory, source, false);
        stream->open();
        const shared_ptr<IPJLParser> parser = IPJLParser::create(root);
        parser->setCopies(1);
        EXPECT_EQ(parser->parse(stream), ePjlPCLXL);
        // The first byte behind the header must still be there, for it belongs to the job. Reading
        // it here plays the part of the job's input, and leaves the stream at the next UEL.
        EXPECT_EQ(stream->getByte(), ')');
        EXPECT_EQ(parser->parse(stream), ePjlPCL5);
        EXPECT_EQ(stream->getByte(), '\033');
        EXPECT_EQ(stream->getByte(), 'E');
        EXPECT_EQ(parser->parse(stream), ePjlEndOfData);

        // A clone has its own attributes, so removing COPIES there must not change the parser's.
        parser->clone()->removeAttributes("SET", "COPIES");
        // The value from setCopies() stays in front and the one from the job's header comes behind
        // it. The second header sets no copies and removes neither.
        const std::vector<IPJLParser::CPjlAttributeValue> copies{{"", "COPIES", "1"}, {"", "COPIES", "3"}};
        EXPECT_EQ(parser->getAttributes("SET", "COPIES"), copies);
    }
}

} // namespace
} // namespace DrunVexa::pxl

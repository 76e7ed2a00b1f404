// Streams as documents: jobs and their headers, page sizes and tickets, errors, and the order in which pages are
// fetched.
#include "drunvexa/pcl5in/pcl5test.h"

#include "controller/losses.h"
#include "controller/streams/teststreams.h"

#include <random>

using namespace DIZ;

namespace DrunVexa::pcl5 {
namespace {

class Pcl5Input : public Pcl5Test {
protected:
    static std::string job(const std::string& settings, const std::string& body) {
        return pjlJob(settings, "PCL", body);
    }
};

TEST_F(Pcl5Input, commandsAndHeadersChooseTheSheet) {
    // Sizes are in the units of getWidth, 96 to the inch: 396 by 912 are the 297 by 684 points
    // expected for medium 81 below. For any other medium the arguments are left as they came.
    struct CEnvelopes : IMediaSizeResolver {
        void resolve(const PValue& media, double& width, double& height) override {
            if (media.getInt() == 81) {
                width = 396;
                height = 912;
            }
        }
    } envelopes;
    input->setMediaSizeResolver(&envelopes);
    const struct {
        std::string job;
        int width, height, rotate; // points and degrees
    } cases[] = {
        {"", 595, 842, 0},
        {"\033&l2a1O", 612, 792, 90},
        {"\033&l80P", 612, 1008, 0},
        {"\033&l66P\033&l1O", 612, 792, 90},
        {"\033&l1d99P", 792, 1224, 0},
        {"\033&l3a77A", 612, 1008, 0},
        {"\033&l81A", 297, 684, 0},
        {"\033&l81a57P", 297, 684, 0},
        {"\033&l3a1o51P", 612, 1008, 90},
        {"\033&l90a52P", 312, 624, 0},
        {"\033&f8000i0j2000J\033&l101A", 800, 200, 0},
        {"@PJL SET PAPERWIDTH=11910\n@PJL SET PAPERLENGTH=16840\n@PJL ENTER LANGUAGE=HPGL2\n\033%0A", 1191, 1684, 0},
        {"@PJL SET PAPERWIDTH=25920\n@PJL SET PAPERLENGTH=864000\n@PJL ENTER LANGUAGE=HPGL2\n\033%0A", 2592, 86400, 0},
        {"@PJL SET PAPER=Legal\n@PJL SET ORIENTATION=LANDSCAPE\n\033&l25a0O\033E", 612, 1008, 90},
    };
    for (const auto& c : cases) {
        // The x gives each case something to print, as a page without any mark wouldn't exist. The
        // factor 0.75 turns 96ths of an inch into points.
        const shared_ptr<IPage> page = open(c.job + "x")->getDocument(0)->getPage(0);
        EXPECT_EQ(
            std::tuple(std::lround(page->getWidth() * 0.75), std::lround(page->getHeight() * 0.75), page->getRotate()),
            std::tuple(c.width, c.height, c.rotate))
            << testing::PrintToString(c.job);
    }
    // Without a resolver the envelopes get their usual size. The widths here aren't scaled: 372 is
    // 279 points, or 3.875 inches. This also drops the pointer to envelopes before that object
    // goes out of scope.
    input->setMediaSizeResolver(nullptr);
    for (const char* envelope : {"\033&l80Ax", "@PJL SET PAPER=MONARCH\n\033Ex"})
        EXPECT_EQ(open(envelope)->getDocument(0)->getPage(0)->getWidth(), 372) << envelope;
    EXPECT_EQ(open("\033&l15a51Px")->getDocument(0)->getPage(0)->getWidth(), 528);
}

TEST_F(Pcl5Input, ticketsTellHowEachPageIsPrinted) {
    // The job has no form feed; the changes of paper source, sides and media type alone split it
    // into pages a, b, c and d. Page a has the values of the header. Page c keeps the source,
    // copies and medium that were set before b and adds single-sided printing, and d changes only
    // the medium. The copies of -2 count as 2.
    const shared_ptr<IDocument> document =
        open(job("@PJL SET DUPLEX=ON\n@PJL SET BINDING=SHORTEDGE\n@PJL SET COPIES=3\n",
                 "\033Ea\033&l4h0g-2X" + withData("&n", "dGlossy") + "b\033&l0Sc" + withData("&n", "d5") + "d"))
            ->getDocument(0);
    ASSERT_EQ(document->getNumPages(), 4u);
    EXPECT_EQ(describeTicket(document->getJobTicket()), "DocumentDuplex=TwoSidedShortEdge ");
    EXPECT_EQ(
        describeTicket(document->getPage(0)->getJobTicket()),
        "PageCopies=3 PageDuplex=TwoSidedShortEdge PageInputBin=AutoSelect PageOutputBin=Bin1 PagePCLMediaType=plain ");
    EXPECT_EQ(describeTicket(document->getPage(2)->getJobTicket()),
              "PageCopies=2 PageDuplex=OneSided PageInputBin=Tray4 PagePCLMediaType=Glossy ");
    EXPECT_EQ(describeTicket(document->getPage(3)->getJobTicket()),
              "PageCopies=2 PageDuplex=OneSided PageInputBin=Tray4 PagePCLMediaType=recycled ");
}

TEST_F(Pcl5Input, settingsOfAHeaderHoldToTheJobsEnd) {
    // Positions are in 7200ths of an inch. A pitch of 5 characters per inch puts b at 7200 / 5 =
    // 1440, and the usual pitch of 10 puts it at 720.
    const std::string wide = "a@0,900 b@1440,900", usual = "a@0,900 b@720,900", next = " | ";
    const std::string set = "@PJL SET PITCH=5\n";
    EXPECT_EQ(textOf(job(set, "ab") + job("", "ab")), wide + next + usual);
    // Text without a header behind a job doesn't inherit the settings of that job.
    EXPECT_EQ(textOf(job(set, "ab") + "ab"), wide + next + usual);
    // Between the PJL commands JOB and EOJ the settings outlive a single job, so the second is
    // wide too. The third has EOJ in its own header and is back at the usual pitch.
    EXPECT_EQ(textOf(job("@PJL JOB\n" + set, "ab") + job("", "ab") + job("@PJL EOJ\n", "ab")),
              wide + next + wide + next + usual);
}

TEST_F(Pcl5Input, permanentMacrosReachLaterJobs) {
    // Macro 1 prints P and is made permanent by 10x; macro 2 prints T and stays temporary. The
    // second job calls both, but only P comes out. It then deletes all macros with 6X, so a third
    // job prints b alone.
    const std::string define = job("", "\033&f1y0XP\033&f1x10x2y0XT\033&f1Xa");
    const std::string use = job("", "\033&f1y2x2y2Xb\033&f6X");
    EXPECT_EQ(open(define + use)->getNumDocuments(), 2u);
    // The second job is drawn when the macro is gone again.
    EXPECT_EQ(textOf(define + use + use), "a@0,900 | P@0,900 b@720,900 | b@0,900");
    // Without a store nothing passes from one opened stream to the next, so the macro defined here
    // is unknown to the stream after it.
    pagesOf(define);
    EXPECT_EQ(textOf(use), "b@0,900");

    // The null pointer asks for a new store. With it the same two streams as above now share macro
    // 1.
    shared_ptr<IRCObject> store;
    input->setPermanentResourceStore(store);
    pagesOf(define);
    EXPECT_EQ(textOf(use), "P@0,900 b@720,900");
    // A definition without an end doesn't swallow the next job.
    EXPECT_EQ(textOf(job("", "\033&f0Xa") + job("", "b")), "b@0,900");
}

TEST_F(Pcl5Input, pagesAreTheSameInAnyOrderAndFromAPipe) {
    // The macro holds pages 1 to 3 and runs after page 0. A form feed keeps the column, so each
    // digit stands one character, 720 units, further right than the one before: page 0 at 3 * 720
    // = 2160, page 4 at 5040. A page drawn without the state left by those before it would have
    // its digit in the wrong place.
    const std::string text = "\033&f0X1\f2\f3\f\033&f1X\033&a3L0\f\033&f2X4";
    const shared_ptr<IInputStream> pipe = new CRCObjectSingle<SequentialStream>(text);
    const shared_ptr<IDocument> document = input->open(pipe)->getDocument(0);
    // Going from 4 to 2, from 2 to 2 and from 3 to 0 makes the document start a new interpreter.
    // Going from 2 to 3 and from 0 to 1 goes on with the one it has.
    for (const uint32_t index : {4, 2, 2, 3, 0, 1}) {
        const shared_ptr<IPage> page = document->getPage(index);
        EXPECT_EQ(textOf(page->getContent()),
                  std::to_string(index) + "@" + std::to_string(2160 + 720 * index) + ",900");
        page->releaseContent();
    }

    input->setMode(true);
    const shared_ptr<IPage> page = open(text)->getDocument(0)->getPage(1);
    page->getContent();
    // Releasing the content makes the next getContent ask the document again, which then refuses
    // because the page was already fetched.
    page->releaseContent();
    EXPECT_EQ(errorOf([&] { page->getContent(); }), errPCL5);
}

TEST_F(Pcl5Input, anErrorIsToldAfterAllPages) {
    // The wrong command is inside the macro, between page b and page c. Page c is still printed,
    // at 1440 because a and b have moved the column by 720 each.
    const shared_ptr<IDocumentAssembly> assembly = open("\033&f0Xa\fb\f\033*c7F\033&f1X\033&f2Xc");
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    ASSERT_EQ(document->getNumPages(), 3u);
    EXPECT_EQ(textOf(document->getPage(2)->getContent()), "c@1440,900");
    try {
        assembly->throwInputError();
        ADD_FAILURE();
    } catch (const IEDLError& error) {
        // The position is that behind the call of the macro, not that of the command in its
        // definition: the call takes bytes 19 to 23, so the message says 24.
        EXPECT_TRUE(error.getFormattedMessage(getDIZErrorMessage(error.getErrorCode()))
                        .ends_with(u"PCL5 Processing Error: Invalid font control command at stream position 24"));
    }
    EXPECT_EQ(errorOf([&] { pagesOf("@PJL ENTER LANGUAGE=POSTSCRIPT\n%!"); }), errPCL5);
    // A paper source or a media type that doesn't exist still ends the page.
    for (const std::string& command : {std::string("\033&l-1H"), withData("&n", "d-1")})
        EXPECT_EQ(open("a" + command + "b\f")->getDocument(0)->getNumPages(), 2u) << command;
    // The page on which the data ends within a command is printed as far as it goes.
    for (const char* job : {"a\033&b9Wb", "a\033&n9Wb", "a\033)s90Wb", "\033&p9Xa"}) {
        // Each command announces more bytes than follow. In the last job the only byte is itself
        // text, so a is printed from data that was cut short.
        const shared_ptr<IDocumentAssembly> cut = open(job);
        ASSERT_EQ(cut->getDocument(0)->getNumPages(), 1u) << job;
        CLossReport losses;
        const CLossScope scope(&losses);
        EXPECT_EQ(textOf(cut->getDocument(0)->getPage(0)->getContent()), "a@0,900");
        EXPECT_FALSE(losses.isEmpty()) << job;
        EXPECT_EQ(errorOf([&] { cut->throwInputError(); }), errPCL5);
    }
    // The second value says whether the job should be reported as cut off. An unfinished command
    // counts, and so does a job that opens with a reset but has nothing at its end to close it. A
    // form feed, a line end, a second reset or the end of raster graphics is enough for that.
    for (const auto& [job, isCut] : {std::pair{"a\033", true},
                                     {"a\033*p9", true},
                                     {"a\033*r1A\033*b1W+\033*b", true},
                                     {"a\f\033%-1", false},
                                     {"a\033*rB", false},
                                     {"\033Ea", true}, // Its driver resets the printer at the end, too.
                                     {"\033Ea\033E", false},
                                     {"\033Ea\f", false},
                                     {"\033Ea\r\n", false}, // a text file behind a few commands
                                     {"\033Ea\033%-12345X@PJL EOJ\n\033%-12345X", false},
                                     {"\033Ea\x1A", false}, // DOS has joined files
                                     {"\033Ea\033*rB", false},
                                     {"\033Ea\033*r0C", false}, // as converters for old inkjets write it
                                     {"\033Ea\033%0BSP0;", false},
                                     {"a\033%0BBP;", true},
                                     {"\033Ea\033%0BBP;PG;", false},
                                     {"\033Ea\033%0BPD9,9;", false},
                                     {"\033Ea\033%0BPD9,9;PU0,0", false},
                                     {"\033Ea\033%0BPD9,9;\033%0A", false},
                                     {"\033Ea\033%0BPD9,9;PW1;", true}, // The new width is for another line.
                                     {"a\033%0BPD9,9", true},
                                     {"a\033%0BPD9,9;P", true},
                                     {"a\033%0BPD9,9;LBto", true}}) {
        // The printed text is the same in all cases, so only the report tells them apart.
        CLossReport losses;
        const CLossScope scope(&losses);
        EXPECT_EQ(textOf(open(job)->getDocument(0)->getPage(0)->getContent()), "a@0,900");
        EXPECT_EQ(losses.isEmpty(), !isCut) << job;
    }
    // What a header says of the copies and the paper costs no page, either.
    const shared_ptr<IDocumentAssembly> wrongHeader = open(job("@PJL SET MEDIATYPE=-1\n@PJL SET COPIES=two\n", "a"));
    ASSERT_EQ(wrongHeader->getDocument(0)->getNumPages(), 1u);
    EXPECT_EQ(textOf(wrongHeader->getDocument(0)->getPage(0)->getContent()), "a@0,900");
    EXPECT_EQ(errorOf([&] { wrongHeader->throwInputError(); }), errPCL5);
    // A plot goes on, too.
    EXPECT_EQ(textOf(open("\033%0BMC1,300;PW-1;PA0,0;PD900,0;\033%0Aa\f")->getDocument(0)->getPage(0)->getContent()),
              "a@0,900");
}

// Such a page isn't there to tell it, and without it a file may have no pages for no visible reason.
TEST_F(Pcl5Input, whatTheLastPageLacksIsToldEvenIfItHasNothingElse) {
    using namespace std::string_literals;
    // The suffix s keeps the zero bytes; as a plain literal the string would end at the first of
    // them.
    const std::string characters = "\0\x12\0\x3A\3\3\0A\0B"s + std::string(8, '\0') + "\0A\x4E\0"s;
    const std::string job = "\033*c58R" + withData("(f", characters) + "\033(1Z";
    CLossReport losses;
    const CLossScope scope(&losses);
    // Counting the pages doesn't draw them. In the second job B has no character in the font, but
    // it shares its page with A, so that loss waits until the page is drawn.
    EXPECT_EQ(open(job + "A\f")->getDocument(0)->getNumPages(), 1u);
    EXPECT_EQ(open(job + "AB\f")->getDocument(0)->getNumPages(), 1u);
    EXPECT_TRUE(losses.isEmpty());
    // Here B stands alone behind the form feed. It leaves no mark, so there is no second page that
    // could tell its loss later, and the scan has to report it when it reaches the end of the job.
    EXPECT_EQ(open(job + "A\fB")->getDocument(0)->getNumPages(), 1u);
    EXPECT_EQ(losses.describe(), std::vector<std::string>{
                                     "1 character is missing from the built-in font that was chosen for it (U+4E00)"});
}

TEST_F(Pcl5Input, textInUtf8IsToldByItsName) {
    const auto lossesOf = [&](const std::string& text) {
        CLossReport losses;
        const CLossScope scope(&losses);
        pagesOf("\033&t83P" + text);
        return losses.describe();
    };
    EXPECT_EQ(lossesOf("Grusse"), std::vector<std::string>{});
    // Three characters lie outside ASCII, but the whole text gives a single message. The same
    // parsing method with plain ASCII above gives none.
    EXPECT_EQ(lossesOf("\033(18NGr\u00FC\u00DFe \u20AC"),
              std::vector<std::string>{"Text in UTF-8 is unknown in PCL5; characters other than ASCII are wrong"});
}

TEST_F(Pcl5Input, prescribeBlocksAreSkippedBeforeJobsAndOnRequest) {
    const std::string block = "!R! FONT 1; EXIT;";
    // A block ahead of a job is skipped even without the option. The exclamation mark inside the
    // job is ordinary text.
    EXPECT_EQ(textOf("\r\n" + block + job("", "a!")), "a@0,900 !@720,900");
    // An opening without its EXIT; is no block, so its characters are printed.
    EXPECT_EQ(textOf("!R!"), "!@0,900 R@720,900 !@1440,900");
    input->setSkipPrescribe(true);
    // The text goes on at 720, right behind a, so the block doesn't move the cursor either.
    EXPECT_EQ(textOf("a" + block + "!"), "a@0,900 !@720,900");
}

TEST_F(Pcl5Input, aJobThatIsCutOffInItsDataTakesNoneOfTheNext) {
    // The row announces 9999 bytes but has one. Reading stops where the job ends, so the next
    // header is still found and b gets a page of its own.
    EXPECT_EQ(textOf(job("", "a\033*r1A\033*b9999Wx") + job("", "b")), "a@0,900 | b@0,900");
}

TEST_F(Pcl5Input, bytesBetweenJobsPrintNothing) {
    using namespace std::string_literals;
    for (const std::string& end : {"\x04"s, "\x1a"s, "\x1a\0\0"s})
        EXPECT_EQ(textOf("\x04" + job("", "a") + end), "a@0,900");
    EXPECT_EQ(textOf("a\f\x1a"), "a@0,900");
    // With no job around them the same two bytes are text. Characters beyond ASCII are written as
    // U with their decimal code: 8594 is U+2192.
    EXPECT_EQ(textOf("\x1a\x04"), "U8594@0,900 U9830@720,900"); // PC-8 has characters for both
}

// The middle of an image, of which the first rows are lost with a block of the file, isn't printed as text.
TEST_F(Pcl5Input, whatALostBlockLeavesIsToldAndSpoilsNoPage) {
    const std::string zeros(512, '\0'), row = withData("*b", "\xAA"), restOfRow = "\1\f\2\033zG \xC0\3text";
    const std::string glyph = "\033*c5E" + withData("(s", "\1\2");
    const std::string text = "a@0,900", plot = "a\033%0BPD9,9;";
    // Each case gives the text that must survive and whether a loss must be told. Behind the first
    // image b stands at column 9, 9 * 720 = 6480, and 192 units lower, which is two rows of 1/75
    // inch, 96 units each. The rest of the lost row moves nothing. Zeros within a page count as
    // damage, but those before the first reset or behind the form feed don't.
    const struct {
        std::string job, text;
        bool isDamaged;
    } cases[] = {
        {"a\033*r1A" + row + restOfRow + row + "\033*rB\033&a9Cb", text + " b@6480,1092", true},
        {"a\033*r1A" + row + "\xB4\xB2\f\xB5 text" + row + "\033*rB", text, true},
        {"a\033*r1A" + row + "\f", text, false},
        {"a\033*r1A" + row + zeros.substr(99) + restOfRow + row + "\033*rB", text, true},
        {"a" + glyph + "\6" + restOfRow + glyph + "\033&a9Cb", text + " b@6480,900", true},
        {"a" + zeros + "\r\n", text, true},
        {zeros + "\033Ea\f" + zeros + "\033E", text, false},
        {"a\033&a\r\n", text, true},
        {plot + zeros + "PD5,5;SP0;", text, true},
    };
    for (const auto& c : cases) {
        CLossReport losses;
        const CLossScope scope(&losses);
        EXPECT_EQ(textOf(c.job), c.text) << testing::PrintToString(c.job);
        EXPECT_EQ(!losses.isEmpty(), c.isDamaged) << testing::PrintToString(c.job);
    }
}

// Old drivers pad with zeros, and fonts have characters for control codes.
TEST_F(Pcl5Input, textRightBehindDataIsPrintedAndNotCalledDamaged) {
    const std::string image = "\033*r1A" + withData("*b", "\xAA"), configuration = withData("&b", "x");
    const std::string pattern = withData("*c", std::string("\0\0\1\0\0\1\0\1\x80", 9)), plot = "\033%0BPD9,9;";
    for (const std::string& data : {image, configuration, pattern, image + "\033*rB", plot, std::string("a")}) {
        // The plot has to return from HP-GL/2 before the line, or its characters would be read as
        // plotter commands.
        const std::string end = data == plot ? "SP0;\033%0A" : "";
        for (const size_t padding : {0, 2, 20, 700, 1000}) {
            for (const char* const line : {"\r\x10\x11 \x18\x19\x1E\x1F\r\n", "\xDA\xC4\xC4\xBF\r\n"}) {
                CLossReport losses;
                const CLossScope scope(&losses);
                // The b behind the line shows whether the cursor has moved as it should.
                const std::string next = end + line + "\033&a0Cb\f\033E";
                // The expected text comes from the same job with a move by zero columns in place
                // of the padding. That command changes no position but parts the data from the
                // text. Both jobs run within the scope, so neither may report a loss.
                EXPECT_EQ(textOf(data + std::string(padding, '\0') + next), textOf(data + "\033&a+0C" + next))
                    << testing::PrintToString(data) << padding;
                EXPECT_TRUE(losses.isEmpty()) << testing::PrintToString(data) << padding;
            }
        }
    }
}

// Any command with any value, in any order, ends in pages or in an error of the job.
TEST_F(Pcl5Input, randomJobsDoNoHarm) {
    // Groups listed twice, those of raster data, fonts and patterns, and raster graphics, are
    // chosen twice as often as the others.
    const char* const groups[] = {"&a", "&b", "&d", "&f", "&k", "&l", "&n", "&p", "&s", "&t", "&u", "(", "(s",
                                  ")s", "*b", "*b", "*c", "*c", "*l", "*p", "*r", "*r", "*t", "*v", "%"};
    const char* const values[] = {"",   "1",    "2",  "3",   "4",   "5",     "6",
                                  "-1", "+9.5", "90", "101", "600", "32767", "2147483647"};
    // The fixed seed gives the same numbers each time, so a run that fails can be repeated.
    std::mt19937 random(7);
    input->setFlattenRops(false);
    for (int run = 0; run < 200; ++run) {
        std::string text;
        for (int i = 0; i < 300; ++i) {
            text += std::string("\033") + groups[random() % std::size(groups)] + values[random() % std::size(values)];
            // This is a character from @ to Z. An upper-case letter ends the sequence, so what
            // follows is read as text or data.
            text += char('@' + random() % 27);
            // Up to three bytes follow, about half of them control codes below 16 and the others
            // of any value.
            for (auto count = random() % 4; count > 0; --count)
                text += char(random() % 2 ? random() % 16 : random());
        }
        const int32_t error = errorOf([&] { pagesOf(text); });
        // Zero means that nothing was thrown. Any error other than errPCL5 fails the run, whose
        // number is then shown.
        EXPECT_TRUE(error == 0 || error == errPCL5) << "run " << run << ": " << error;
    }
}

} // namespace
} // namespace DrunVexa::pcl5

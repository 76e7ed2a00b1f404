// The distiller and the PostScript input, as callers of the SDK use them.
#include "distilled.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/tempstore.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "drunvexa/distiller/distiller.h"
#include "drunvexa/document.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/page.h"
#include "drunvexa/pdfin/pdfinput.h"
#include "drunvexa/psin/psinput.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <unistd.h>

using namespace DIZ;
using namespace DrunVexa;
using testing::IsSubstring;

namespace {

constexpr const char* fontFile = "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf";

// Writes a collection whose second face is the font. All letters of the first one are equally wide.
void writeCollection(const std::string& path) {
    // The order decides the face numbers: the monospaced font becomes face 0 and the serif one
    // face 1. A reader that took the first face for DejaVuSerif would find "i" and "m" equally
    // wide, and the job that measures them would fail.
    const std::string fonts[] = {platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf"),
                                 platform::read_bytes(fontFile)};
    // The length is given because the literal has zeros in it, at the first of which the string
    // would end otherwise. These 12 bytes are the tag of the collection, its version and the
    // number of faces, two.
    std::string file("ttcf\0\1\0\0\0\0\0\2", 12);
    // Appends a number as four bytes with the highest first, as font files store them: 20 becomes
    // 00 00 00 14 in hex. Higher bits than the lowest 32 are dropped.
    const auto add = [&file](size_t number) {
        for (int shift = 24; shift >= 0; shift -= 8)
            file += char(number >> shift);
    };
    // The first font lies behind the 12 bytes of the header and two offsets of four bytes: 12 + 2
    // * 4 = 20. Another face would need four bytes more.
    constexpr size_t start = 20;
    add(start);
    // This holds because the loop below changes numbers within a font but not its length, so the
    // second font begins right behind the size of the first one.
    add(start + fonts[0].size());
    for (const std::string& font : fonts) {
        // The size so far is the place of this font, 20 for the first one, which agrees with the
        // offset written above. Only the low byte of the number of tables is read, so a font may
        // have at most 255 of them.
        const size_t shift = file.size(), tables = uint8_t(font[5]);
        file += font.substr(0, 12);
        // The directory follows the 12 bytes of the font's own header, with 16 bytes for a table:
        // tag, checksum, offset and length, four bytes each.
        for (size_t entry = 12; entry < 12 + 16 * tables; entry += 16) {
            size_t place = 0; // It counts from the start of the file.
            for (size_t i = 8; i < 12; ++i)
                place = place << 8 | uint8_t(font[entry + i]);
            file += font.substr(entry, 8);
            // Offsets in a collection count from the start of the whole file, not of the face. A
            // table at 300 of the first font is therefore entered at 320. Tag, checksum and length
            // are copied as they were.
            add(place + shift);
            file += font.substr(entry + 12, 4);
        }
        file += font.substr(12 + 16 * tables);
    }
    // The stream is a temporary, so the file is flushed and closed at the end of this statement
    // and complete when a test hands its path to the distiller.
    std::ofstream(path, std::ios::binary) << file;
}

// GoogleTest makes a new object of this class for each test, so a test starts with its own
// session, distiller and empty folder, and may change or replace them freely. Tests mostly set up
// the distiller, pass a job as text to convert, and look at the PDF through the command line tools
// that PDFFile runs.
class DistillerSDK : public testing::Test {
protected:
    DistillerSDK() { std::filesystem::create_directories(folder); }
    // The body of the destructor runs before the members are destroyed, so the folder goes while
    // the distiller and the session still exist.
    ~DistillerSDK() override { std::filesystem::remove_all(folder); }

    // The size is passed along, so jobs may contain zero bytes, which several tests need for lost
    // blocks and binary image data.
    shared_ptr<IInputStream> streamOf(const std::string& text) const {
        return IInputStream::createFromMemory(root.get(), text.data(), std::ssize(text), true, false);
    }

    // The file's messages are the text of the error, if one was thrown.
    PDFFile convert(const std::string& job, const shared_ptr<IProgressMonitor>& monitor = nullptr) {
        // Runs a job from text to PDF. The output goes to a temporary object of the session's
        // store instead of a named file, and is read back whether or not the job failed. That lets
        // tests check both the error and the pages that were finished before it.
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        std::string error;
        try {
            // The writer is a temporary of this statement, so the fixture has let go of it, also
            // after an exception, before a reader is made below.
            distiller->distill(streamOf(job), file->createWriter(), monitor);
        } catch (const IEDLError& thrown) {
            // Other exceptions are not caught and fail the test. Whatever a job, a monitor or a
            // comment handler does must therefore reach the caller as an IEDLError.
            error = thrown.what();
        }
        CEDLString bytes;
        IInputStream::readAllToString(file->createReader(false), bytes);
        return PDFFile(bytes, error);
    }

    // The process number keeps test programs that run at the same time out of each other's
    // folders. Tests of one process follow each other and use the same path again, which is why
    // the destructor empties it.
    const std::string folder = std::filesystem::temp_directory_path() / ("distillersdk" + std::to_string(getpid()));
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    // Members are initialised in the order of their declaration, so the session has to stand
    // before the distiller that is made from it. They are destroyed the other way round, the
    // distiller first.
    shared_ptr<IDistiller> distiller = IDistiller::create(root);
};

// Temporary files share the session's store, so that a job can't fill the disk.
TEST_F(DistillerSDK, endlessDataEndsWithTheSpaceForTemporaryFiles) {
    distiller.reset();
    root.reset(); // There is only one at a time.
    // The session gets 1 MiB of memory and 16 MiB of disk. The procedure of the job hands out the
    // same 65000 bytes whenever it is asked and never an empty string, which would end the data.
    // Some 259 calls exceed the 16 MiB, so the filter, which has to keep what it reads, must run
    // into the limit.
    root = IDrunVexa::create({}, {}, {.memoryBytes = 1 << 20, .diskBytes = 16 << 20});
    distiller = IDistiller::create(root);
    EXPECT_PRED_FORMAT2(IsSubstring, "There is no room left for temporary files",
                        convert("/data 65000 string def { data } << >> /ReusableStreamDecode filter").messages);
}

TEST_F(DistillerSDK, optionsReachTheFile) {
    // In the cases with a page filter from 2 to 3 the text behind the third page is wrong on
    // purpose, an unknown name or an open brace. The empty messages checked below prove that the
    // program isn't run that far. The first page in the file is then the A5 one, 421 x 595, as the
    // A4 page before it is left out.
    const struct {
        // The options are set as text, in this order, before the job runs. Permissions of 4 show
        // up as -60, which is -64 + 4: the six lowest bits are clear but for the one asked for,
        // and the bits above them are set.
        std::vector<std::pair<const char*, const char*>> options;
        // The expected text is a piece of the command's output. Where a box reaches beyond the
        // sheet, the sheet grows and its origin moves: the box -9 -8 9 900 on 612 x 792 gives 612
        // + 9 = 621 by 900 + 8 = 908, its crop box becomes 0 0 18 908, and a rectangle at -9 -8
        // lands at 0 0. In the same way a page offset of -300 -50 takes a mark from 320 70 to 20
        // 20.
        const char *job, *command, *expected;
    } cases[] = {
        {{{"PDFVersion", "1.6"}, {"linearize", "true"}},
         "showpage",
         "qpdf --check $F",
         "1.6\nFile is not encrypted\nFile is linearized"},
        {{{"userpassword", "é"}, {"permissions", "4"}},
         "showpage",
         "qpdf --password=é --show-encryption $F",
         "P = -60"},
        {{{"prologcommand", "/p { a4 } def"}, {"epilogcommand", "showpage"}}, "p", "pdfinfo $F", "595 x 842"},
        {{{"pagefilterlow", "2"}, {"pagefilterhigh", "3"}},
         "a4 showpage a5 showpage showpage showpage oops",
         "pdfinfo $F",
         "421 x 595"},
        {{{"pagefilterlow", "2"}, {"pagefilterhigh", "3"}}, "5 { showpage } repeat { 1 ", "qpdf --show-npages $F", "2"},
        {{{"trimtobbox", "true"}, {"hiresbbox", "true"}},
         "%%BoundingBox: 0 0 9 9\n%%HiResBoundingBox: 0 0 8.5 8.25\n",
         "pdfinfo $F",
         "8.5 x 8.25"},
        {{{"trimtobbox", "true"}, {"hiresbbox", "true"}},
         "%%HiResBoundingBox: (atend)\n%%BoundingBox: 0 0 9 9\nshowpage\n%%Trailer\n%%HiResBoundingBox: 0 0 8.5 8.25\n",
         "pdfinfo $F",
         "8.5 x 8.25"},
        {{{"trimtobbox", "true"}}, // Some programs write the box before the trailer.
         "%%BoundingBox: (atend)\nshowpage\n%%BoundingBox: 0 0 9 7\n%%Trailer\n",
         "pdfinfo $F",
         "9 x 7"},
        {{{"trimtobbox", "true"}},
         "%%EndComments\n%%BeginDocument: x\n%%BoundingBox: (atend)\n%%Trailer\n%%BoundingBox: 0 0 9 9\n"
         "%%EndDocument\nshowpage",
         "pdfinfo $F",
         "612 x 792"},
        {{},
         "\x1b%-12345X@PJL JOB\r\n@PJL ENTER LANGUAGE=POSTSCRIPT\n\x04 /sheet { tabloid showpage } def "
         "sheet\x1b%-12345X\n\x04\x1b%-12345X",
         "pdfinfo $F",
         "792 x 1224"},
        {{}, "showpage quit oops", "qpdf --show-npages $F", "1"},
        {{{"autorotatepages", "true"}, {"croptobbox", "true"}},
         "%%BoundingBox: 0 0 99 9\n/Courier 9 selectfont 9 9 moveto 90 rotate (upwards) show showpage",
         "pdfinfo -box $F | grep 'rot\\|Crop' | tr -s ' \n' ' '",
         "Page rot: 90 CropBox: 0.00 0.00 99.00 9.00"},
        {{{"croptobbox", "true"}}, // The box reaches beyond the sheet.
         "%%BoundingBox: 9 0 999 9\n998 0 1 1 rectfill showpage",
         "pdfinfo -box $F | grep 'Media\\|Crop' | tr -s ' \n' ' '; qpdf --qdf $F - | grep -o '998 0 1 1'",
         "MediaBox: 0.00 0.00 999.00 792.00 CropBox: 9.00 0.00 999.00 9.00 998 0 1 1"},
        {{},
         "%%DocumentMedia: A3 842 1190 0 () ()\n0 0 7 7 rectfill grestoreall 800 0 7 7 rectfill showpage",
         "qpdf --qdf $F - | grep -A3 ' re$' | tr '\n' ' '",
         "0 0 7 7 re f 800 0 7 7 re f"},
        {{}, // Some programs name the paper only in the set-up of the document.
         "%%EndComments\n%%BeginSetup\n%%PaperSize: A4\n%%EndSetup\n0 800 7 7 rectfill showpage",
         "pdfinfo $F",
         "595 x 842"},
        {{}, // Others give the whole sheet as the bounding box.
         "%%BoundingBox: 0 0 595 842\n%%EndComments\n0 800 7 7 rectfill showpage",
         "pdfinfo $F",
         "595 x 842"},
        {{}, // The document has begun, although its first page still waits for another on the sheet.
         "<< /EndPage { 2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse } >> setpagedevice showpage\n"
         "%%BoundingBox: 0 0 595 842\nshowpage",
         "qpdf --show-npages $F",
         "1"},
        {{},
         "%%BoundingBox: 0 0 300 842\n%%DocumentPaperSizes: a4\n%%EndComments\nshowpage",
         "pdfinfo $F",
         "595 x 842"},
        {{{"croptobbox", "true"}}, // It may reach beyond the other edges, too.
         "%%BoundingBox: -9 -8 9 900\n-9 -8 1 1 rectfill showpage",
         "pdfinfo -box $F | grep 'Media\\|Crop' | tr -s ' \n' ' '; qpdf --qdf $F - | grep ' re$'",
         "MediaBox: 0.00 0.00 621.00 908.00 CropBox: 0.00 0.00 18.00 908.00 0 0 1 1 re"},
        {{{"trimtobbox", "true"}}, // No page can be as wide.
         "%%BoundingBox: -1000000 0 9 9\n1 1 1 1 rectfill showpage",
         "pdfinfo $F",
         "612 x 792"},
        {{{"croptobbox", "true"}}, // The job's own sheet doesn't reach to the box.
         "%%BoundingBox: 500 700 600 800\na5 1 1 1 1 rectfill showpage",
         "pdfinfo -box $F | grep Crop | tr -s ' '",
         "CropBox: 0.00 0.00 421.00 595.00"},
        {{}, // The sheet holds for what follows the server's loop, too.
         "%%DocumentMedia: A3 842 1190 0 () ()\nserverdict begin 0 exitserver /s save def 800 0 7 7 rectfill "
         "grestoreall 0 0 7 7 rectfill showpage",
         "qpdf --qdf $F - | grep ' re$' | tr '\n' ' '; pdfinfo $F | grep -o 842.*1190",
         "800 0 7 7 re 0 0 7 7 re 842 x 1190"},
        {{{"trimtobbox", "true"}},
         "%%BoundingBox: 2 2 11 11\nserverdict begin 0 exitserver a4 2 2 7 7 rectfill showpage",
         "qpdf --qdf $F - | grep ' re$' | tr '\n' ' '; pdfinfo $F | grep -o '9 x 9'",
         "0 0 7 7 re 9 x 9"},
        {{}, // Moves the marks on the sheet, also those from outside of it, and the crop box with them.
         "<< /PageSize [200 100] /PageOffset [-300 -50] >> setpagedevice [ /CropBox [310 60 400 90] /PAGE pdfmark "
         "320 70 7 7 rectfill showpage",
         "qpdf --qdf $F - | grep ' re$' | tr '\n' ' '; pdfinfo -box $F | grep Crop | tr -s ' '",
         "20 20 7 7 re CropBox: 10.00 10.00 100.00 40.00"},
        {{{"resolution", "600"}},
         "currentpagedevice /HWResolution get 0 get 600 eq { 0 0 7 7 rectfill } if grestoreall showpage",
         "qpdf --qdf $F -",
         "\n0 0 7 7 re\n"},
        {{{"grayimagecompression", "dct"}, {"grayjpegquality", "medium"}},
         "99 99 scale 32 32 8 [32 0 0 32 0 0] {1024 string 0 1 255 {1 index exch dup put} for} image showpage",
         "pdfimages -list $F",
         "jpeg"},
        {{},
         "(%temp%a) (w) file dup (a5) writestring closefile (%temp%a) (%temp%b) renamefile (%temp%b) run showpage",
         "pdfinfo $F",
         "421 x 595"},
        {{},
         "(%temp%a) (w) file closefile (%temp%a) (r) file dup 9 setfileposition read not { a5 } if showpage",
         "pdfinfo $F",
         "421 x 595"},
    };
    for (const auto& c : cases) {
        // Options stay with a distiller, so each case needs a new one. Otherwise a crop or page
        // filter of one case would change the pages of the next.
        distiller = IDistiller::create(root);
        for (const auto& [key, value] : c.options)
            distiller->setParameter(key, value);
        const PDFFile file = convert(c.job);
        // The job is part of the failure text, since the table gives its cases no other name.
        EXPECT_EQ(file.messages, "") << c.job;
        EXPECT_PRED_FORMAT2(IsSubstring, c.expected, file.run(c.command)) << c.job;
    }
    // Unsuitable values must be refused by the setter itself, before a job runs. Among them are
    // numbers below zero, a number with a letter behind it, a style that is too short and a key
    // that doesn't exist.
    for (const auto& [key, value] : {std::pair{"pdfversion", "2.0"},
                                     {"compresspages", "TRUE"},
                                     {"pagefilterlow", "-1"},
                                     {"resolution", "-5"},
                                     {"resolution", "5x"},
                                     {"defaultpanosestyle", "12"},
                                     {"other", "1"}})
        EXPECT_THROW(distiller->setParameter(key, value), IEDLError) << key;
}

// They share an engine, whose number `currentcontext` tells, as long as that is as good as new.
TEST_F(DistillerSDK, documentsThatFollowEachOtherSeeNothingOfEachOther) {
    // The first program changes something in the engine, and the sign is a program that leaves
    // true if the change can still be seen. The first one runs as a document of its own, the sign
    // as the next document.
    const struct {
        const char *before, *sign;
        // The last cases are false: a job that steps out of the server's loop with startjob,
        // leaves files on %ram% or %temp%, changes a device, or ends in an error. The next
        // document must get another engine after these, not a cleaned one.
        bool shares = true;
    } cases[] = {
        {"userdict /x 1 put", "userdict /x known"},
        {"true setglobal globaldict /x 1 put", "globaldict /x known"},
        {"/x 256 array /Encoding defineresource pop", "/x /Encoding resourcestatus dup { exch pop exch pop } if"},
        {"<< /MaxPatternItem 7 >> setuserparams", "currentuserparams /MaxPatternItem get 7 eq"},
        {"mark 0 7 7 setcacheparams", "currentsystemparams /MaxFontCache get 65536 eq"},
        {"<< /ColorImageResolution 77 >> setdistillerparams", "currentdistillerparams /ColorImageResolution get 77 eq"},
        {"=string 0 (leak) putinterval", "=string 0 4 getinterval (leak) eq"},
        {"7 srand", "rrand 7 eq"},
        {"/Courier findfont dup length dict copy /Courier exch definefont pop", "/Courier findfont /FID known not"},
        {"{ 1 0 div } stopped clear", "$error /newerror get"},
        {"<< /EndPage { pop pop true } /x 1 >> setpagedevice", "currentpagedevice /x known"},
        {"showpage showpage", "<< /BeginPage { userdict exch /pages exch put } >> setpagedevice pages 0 ne"},
        {"", "distillerstuff /dist_request known not"}, // Operators keep their names.
        {"true 0 startjob pop userdict /x 1 put", "userdict /x known", false},
        {"(%ram%x) (w) file closefile", "(%ram%x) status", false},
        {"(%temp%x) (w) file closefile", "(%temp%x) status", false},
        {"(%ram%) << /Searchable false >> setdevparams", "(%ram%) currentdevparams /Searchable get not", false},
        {"userdict /x 1 put showpage 1 0 div", "userdict /x known", false},
    };
    // Draws a rectangle that lies at 1 when the operand is true, and is as wide as the engine's number.
    const auto draw = [this](const std::string& program) {
        // The operand chooses x, the constant 0 is y, and the engine's number and 7 are width and
        // height. A program that leaves false in engine 5 thus draws "0 0 5 7 re".
        const std::string text = convert(program + " { 1 } { 0 } ifelse 0 currentcontext 7 rectfill showpage").text();
        const size_t end = text.find(" 7 re"), start = text.rfind("gs ", end);
        // Cuts the piece from "gs " to before " 7 re", such as "gs 0 0 5", so one comparison
        // covers both the place and the engine. Without a rectangle the whole text is returned,
        // which makes the failure readable.
        return end == text.npos ? text : text.substr(start, end - start);
    };
    for (const auto& c : cases) {
        // What the case before left in the session's caches must not play a part in this one.
        root->clearCaches();
        // The two declarations are carried out from left to right, so the change is made before
        // the sign looks for it. The word false is the operand that draw needs, as the first
        // program leaves none.
        const std::string before = draw(c.before + std::string(" false")), after = draw(c.sign);
        // The case whose program ends in an error never gets to its rectangle, so the first result
        // is checked only where the engine is shared.
        EXPECT_TRUE(before.starts_with("gs 0 0 ") || !c.shares) << c.before << ": " << before;
        EXPECT_TRUE(after.starts_with("gs 0 0 ")) << c.before << ": " << after;
        // As both results lie at 0, they can differ only in the number: equal texts mean that the
        // same engine served both documents, different ones that a new engine was made.
        EXPECT_EQ(before == after, c.shares) << c.before;
    }
}

TEST_F(DistillerSDK, typedOptionsReachTheFile) {
    distiller->setDocumentInfo(eInfoTitle, "Tiles");
    distiller->setDocumentInfo(eInfoAuthor, "Ann");
    distiller->setSecurity("owner", "", 4);
    // The font is only named in the file, not embedded. The job uses it through Identity-H and
    // thus as a CID font, whose description can carry the style that the next stream assigns.
    distiller->setEmbedFonts(false);
    distiller->addFont(fontFile);
    // The reader has to cope with a comment, an empty line, a tab as separator and line ends of
    // two characters. The style is 24 hex digits, that is 12 bytes, and the name must be that of
    // the font.
    distiller->setPanoseStream(streamOf("# styles\r\n\r\nDejaVuSerif\t000102030405060708090a0b\r\n"));
    // The page has an image of each kind, with 64 samples on an inch.
    distiller->setColorImageCompression(eCompressionFlate);
    distiller->setGrayImageCompression(eCompressionFlate);
    distiller->setColorImageDownsampling(eDownsampleAverage);
    distiller->setGrayImageDownsampling(eDownsampleSubsample);
    distiller->setMonoImageDownsampling(eDownsampleSubsample);
    // The three kinds get different resolutions, so a setter that reached the wrong kind would
    // show. From 64 samples on an inch they leave a half, a quarter and an eighth: widths of 32,
    // 16 and 8.
    distiller->setColorImageResolution(32);
    distiller->setGrayImageResolution(16);
    distiller->setMonoImageResolution(8);
    // The strings hold one row each: 64 * 3 = 192 bytes of colour, 64 bytes of gray, and 64 / 8 =
    // 8 bytes at one bit a sample. The scale of 72 makes the images one inch wide.
    const PDFFile file =
        convert("/C /Identity-H [/DejaVuSerif] composefont 9 scalefont setfont 9 99 moveto <0044> show 72 72 scale "
                "64 64 8 [64 0 0 64 0 0] {192 string} false 3 colorimage "
                "64 64 8 [64 0 0 64 0 0] {64 string} image "
                "64 64 1 [64 0 0 64 0 0] {8 string} image showpage");
    EXPECT_EQ(file.messages, "");
    EXPECT_EQ(file.run("pdfinfo $F | sed -n 's/^\\(Title\\|Author\\): *//p'"), "Tiles\nAnn\n");
    EXPECT_PRED_FORMAT2(IsSubstring, "P = -60", file.run("qpdf --show-encryption $F"));
    // The first two lines of the list are its heading, and the fourth column is the width of the
    // image.
    EXPECT_EQ(file.run("pdfimages -list $F | awk 'NR > 2 { print $4 }'"), "32\n16\n8\n");
    // Blanks are removed first, so the digits are found however the writer has grouped them.
    EXPECT_PRED_FORMAT2(IsSubstring, "000102030405060708090a0b", file.run("qpdf --decrypt --qdf $F - | tr -d ' '"));
    // A style of one byte instead of twelve is refused when the stream is set, not when a job
    // first uses the font.
    EXPECT_THROW(distiller->setPanoseStream(streamOf("DejaVuSerif 00")), IEDLError);
}

TEST_F(DistillerSDK, aJobKeepsThePasswordOfItsCaller) {
    // The same job runs twice. At first its own password counts and nothing limits the reader: -4
    // has all bits but the two lowest. Once the caller has set a password, neither the job's
    // password nor its permissions replace the caller's.
    const std::string job = "<< /Security << /UserPassword (job) >> >> setdistillerparams 0 0 9 9 rectfill showpage";
    EXPECT_PRED_FORMAT2(IsSubstring, "P = -4", convert(job).run("qpdf --password=job --show-encryption $F"));
    distiller->setSecurity("", "caller", 4);
    EXPECT_PRED_FORMAT2(IsSubstring, "P = -60", convert(job).run("qpdf --password=caller --show-encryption $F"));
}

TEST_F(DistillerSDK, securitySettingsThatProtectNothingAreTold) {
    // The job sets a key that the security settings don't have, so the file would stay open to all
    // although its author asked for a password. That is told as one loss, while the right key
    // gives none.
    for (const auto& [key, expected] : {std::pair{"Password", 1}, {"UserPassword", 0}}) {
        CLossReport losses;
        // The scope directs losses to the report for as long as it lives. It is declared after the
        // report and so ends before it, an order that the other tests with reports keep, too.
        const CLossScope scope(&losses);
        convert(std::string("<< /Security << /") + key + " (x) >> >> setdistillerparams showpage");
        EXPECT_EQ(losses.describe().size(), expected) << key;
    }
}

// An empty string ends an image on purpose.
TEST_F(DistillerSDK, imagesWhoseDataWereCutOffAreTold) {
    // The image is one sample wide and four high, so it needs four bytes. Two hex bytes, 0080,
    // leave it half empty, while 0080FF00 fills it. The procedure that replaces its own string by
    // an empty one gives a single row and then ends the image, which isn't told.
    const std::string image = "/row 1 string def 1 4 8 [1 0 0 4 0 0] ",
                      hexDigits = image + "{ currentfile row readhexstring pop } image\n",
                      filtered = image + "currentfile /ASCIIHexDecode filter image\n",
                      photograph = "currentfile /ASCIIHexDecode filter /DCTDecode filter image\nFFD8FFDB004300" +
                                   std::string(128, '1') + "FFC0000B080018000801011100FFDA0008010100003F00";
    // What counts is what the image needs, not what the data promise: the same photograph is told
    // as cut off when 24 rows are asked of it, and passes when the image has eight.
    for (const auto& [job, expected] : {std::pair{hexDigits + "0080", 1},
                                        {hexDigits + "0080FF00 showpage", 0},
                                        {filtered + "0080", 1},
                                        {filtered + "0080FF00> showpage", 0},
                                        {filtered + "0080> showpage", 1},
                                        {image + "{ row /row () def } image showpage", 0},
                                        {"8 24 8 [8 0 0 24 0 0] " + photograph + "2B> showpage", 1},
                                        {"8 8 8 [8 0 0 8 0 0] " + photograph + "2B> showpage", 0}}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        // The missing data are a loss but no error. The job ends as usual and its page is in the
        // file.
        EXPECT_EQ(convert(job).messages, "");
        EXPECT_EQ(losses.describe().size(), expected) << job;
    }
}

// A disk's lost block reads as zeros, which are white space to the language.
TEST_F(DistillerSDK, blocksOfZerosWithinAProgramAreTold) {
    // A run of 512 zeros stands for the lost block, and one of 600 for zeros that a program was
    // filled up with. The two lengths lie on both sides of the rule under test, so changing either
    // one changes what the cases prove.
    const std::string zeros(512, '\0'), filling(600, '\0'), page = "9 9 9 9 rectfill showpage ";
    std::string darkRows; // of a picture
    for (int i = 0; i < 100; ++i)
        darkRows += "456";
    // Zeros count as damage between tokens and within strings of text or hex digits. They don't at
    // the end of the file, in a string of nothing else, among the samples of a picture, in data
    // that the program itself reads, or before a new header or behind the end mark of a document.
    for (const auto& [job, isDamaged] : {std::pair{page + zeros + page, true},
                                         {"9 9 9 9 rectfill showpage" + zeros + page, true},
                                         {"(a" + zeros + "b) pop " + page, true},
                                         {"<00" + zeros + "00> pop " + page, true},
                                         {page + zeros, false},
                                         {page + filling + page, false},
                                         {"(" + zeros + ") pop " + page, false},
                                         {"(\xFF\xFF" + zeros + "\xFF) pop " + page, false},
                                         {"(@@" + zeros + "@) pop " + page, false},
                                         {"(" + darkRows + zeros + darkRows + ") pop " + page, false},
                                         {"currentfile read\nx" + zeros + " pop pop " + page, false},
                                         {page + zeros + "%!PS\n" + page, false},
                                         {page + "\n%%EOF\n" + zeros + page, false}}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        // The language skips zeros as white space, so even the damaged programs run without an
        // error. The report is the only sign.
        EXPECT_EQ(convert(job).messages, "");
        EXPECT_EQ(!losses.isEmpty(), isDamaged) << testing::PrintToString(job);
    }
}

// Programs of pictures keep pieces of PostScript in their JPEG files.
TEST_F(DistillerSDK, jpegImagesMayHoldLinesOfPrograms) {
    const std::string comment = "\n%%EOF\ngrestore\n";
    std::string jpeg = "\xFF\xD8\xFF\xFE";
    // The length of a JPEG segment includes its own two bytes: the comment has 16 characters, so
    // 18 is written. The high byte is a fixed zero, so the comment must stay shorter than 254
    // characters.
    jpeg.append({'\0', char(comment.size() + 2)}).append(comment);
    // The lengths, 5 here and 26 below, are needed because the literals contain zeros. They have
    // to be counted again when a byte is added or taken away.
    jpeg.append("\xFF\xDB\0\x43\0", 5).append(64, '\x11');
    jpeg.append("\xFF\xC0\0\x0B\x08\0\x08\0\x08\1\1\x11\0\xFF\xDA\0\x08\1\1\0\0\x3F\0\x2B\xFF\xD9", 26);
    CLossReport losses;
    const CLossScope scope(&losses);
    const PDFFile file = convert("8 8 8 [8 0 0 8 0 0] currentfile /DCTDecode filter image\n" + jpeg + "\nshowpage");
    EXPECT_EQ(file.messages, "");
    // Elsewhere a line such as %%EOF or grestore tells that image data have broken off and the
    // program goes on. Inside a comment of the JPEG file it must not, or a whole image would be
    // told as damaged.
    EXPECT_TRUE(losses.isEmpty()) << testing::PrintToString(losses.describe());
}

// Programs take the end of broken data for that of all. These data are a stored block of eight bytes.
TEST_F(DistillerSDK, compressedDataThatBreakOffAreToldWhoeverReadsThem) {
    // The text and the rows are half of the block, four bytes in hex digits. Written twice they
    // fill the eight bytes that the beginning promises, written once they break off in the middle.
    const std::string filter = "currentfile /ASCIIHexDecode filter", flate = " /FlateDecode filter ",
                      begin = "\n78010108 00F7FF", rows = "00AA00AA", text = "31203220";
    // The data are read in each of the ways a program has: run as a program, byte by byte, by
    // tokens, as one string, and by an image. The string has room for nine bytes, so that reading
    // runs into the end even when all eight are there. With the predictor a row takes two bytes,
    // one for the row's filter and one sample, so eight bytes make the four rows.
    const struct {
        std::string program, half;
    } cases[] = {{filter + flate + "cvx exec", text},
                 {filter + flate + "/f exch def { f read { pop } { exit } ifelse } loop", text},
                 {filter + flate + "/f exch def { f token { pop } { exit } ifelse } loop", text},
                 {filter + flate + "9 string readstring", text},
                 {"1 4 8 [1 0 0 4 0 0] " + filter + " << /Predictor 12 >>" + flate + "image", rows}};
    for (const auto& [program, half] : cases) {
        for (const bool isWhole : {true, false}) {
            CLossReport losses;
            const CLossScope scope(&losses);
            // The closing > ends the hex digits in both versions, so only the compressed data
            // inside them are incomplete and the showpage behind them is still found.
            const std::string job = program + begin + half + (isWhole ? half : "") + ">\nshowpage";
            EXPECT_EQ(convert(job).messages, "") << job;
            // One break is told once, no matter how often the program asks the filter again.
            EXPECT_EQ(losses.describe().size(), isWhole ? 0 : 1) << job;
        }
    }
}

// The images have sixteen samples.
TEST_F(DistillerSDK, programsGoOnBehindDamagedImagesWhoseEndIsMarked) {
    // The two pages at the end are the proof that the program went on at the right place: if the
    // reader stopped too early or too late, an error would follow or a page would be missing.
    const std::string image = "4 4 8 [4 0 0 4 0 0] currentfile ", base85 = "/ASCII85Decode filter ",
                      rest = " showpage showpage";
    const std::string digits(9999, '0'); // more than is read at once
    const std::string twoRows = "\xFF\xD8\xFF\xDB" + std::string("\0\x43\0", 3) + std::string(64, '\x11') +
                                std::string("\xFF\xC0\0\x0B\x08\0\2\0\4\1\1\x11\0\xFF\xDA\0\x08\1\1\0\0\x3F\0\x2B", 24);
    // The end of the data can be marked by the outer filter, such as ~> or > or the word of a
    // SubFileDecode filter, by the format itself, or by a line such as %%Page. With "oops" and
    // nothing but showpage behind it there is no such mark, and the job has to end in an ioerror.
    const struct {
        std::string job;
        // In the last case ~> does appear, but within a string of the program and behind two
        // pages. Skipping to it would silently lose these pages, so the error is wanted instead.
        bool goesOn;
        // This text holds for images that lack samples. Cases whose image is complete, or whose
        // data a procedure reads, expect the other text, since there the damage is known but not
        // what it did to a picture.
        const char* loss = "1 image is damaged and was drawn in part";
    } cases[] = {
        {base85 + "image\n!!!!!!!!\x7f!!!!!z!!!!!~>" + rest, true},
        {base85 + "image\n!!!!!!~>" + rest, true},
        {base85 + "/FlateDecode filter dup /f exch def image\nzzzzz~> f flushfile" + rest, true},
        {"/ASCIIHexDecode filter /DCTDecode filter image\nFFD8 FFC3 0002 FFD9>" + rest, true},
        {"/ASCIIHexDecode filter image\n00 80 FF x0 80>" + rest, true},
        {base85 + "/RunLengthDecode filter image\nJ,fQL" + digits + "~>" + rest, true},
        {"0 (END) /SubFileDecode filter /FlateDecode filter image\noopsEND" + rest, true},
        // These have all samples.
        {"/ASCIIHexDecode filter /FlateDecode filter image\n7801 00 1000EFFF" + digits.substr(0, 32) + "07" + digits +
             ">" + rest,
         true, "Compressed data is damaged; parts of it are wrong or missing"},
        {"/ASCIIHexDecode filter image\n" + std::string("00\0", 3) + digits + ">" + rest, true,
         "Compressed data is damaged; parts of it are wrong or missing"},
        {"/DCTDecode filter image\n\xFF\xD8\xFF\xC3" + std::string("\0\4\xFF\xD9 oops \xFF\0\xFF\xD9", 14) + rest,
         true},
        {"/DCTDecode filter image\n\xFF\xD8\xFF\xC3" + std::string("\0\4\xFF\xD9", 4) + rest, false},
        // A procedure reads these.
        {base85 + "/f exch def { f 4 string readstring pop } image\n!!!!!!!!\x7f!!!!!~>" + rest, true,
         "Compressed data is damaged; parts of it are wrong or missing"},
        {base85 + "/FlateDecode filter /f exch def { f 4 string readstring pop } image\nzzzzz~> f flushfile" + rest,
         true, "Compressed data is damaged; parts of it are wrong or missing"},
        {"/FlateDecode filter /f exch def { f 4 string readstring pop } image\noops" + rest, false},
        {"/FlateDecode filter image\noops" + rest, false},
        // Nothing marks the end of these data, but a line that only programs have follows.
        {"/FlateDecode filter image\noops" + digits + "\n%%Page: 1 1\n" + rest, true},
        {"/DCTDecode filter image\n" + twoRows + " oops \ngrestore" + rest, true},
        {base85 + "image\n!!!!!!!!!!\n%%Page: 1 1\n" + rest, true},
        {"/ASCIIHexDecode filter image\n00 80" + rest, true},
        {"/ASCIIHexDecode filter image\n00 80 \xE1\xE2\n%%Page: 1 1\n" + rest, true},
        {"/RunLengthDecode filter image\n\xF9z\n%%Page: 1 1\n" + rest, true},
        // These have fewer samples than the image, and the program goes on right behind them.
        {"/RunLengthDecode filter image\n\xF9z\x80 showpage\nshowpage", true},
        {base85 + "image\n!!!!!!!!\x7f!!!!!" + rest + " 1 2 3 4 5 6 7 8 9 10 11 12 13 14 (~>)" + rest, false},
    };
    for (const auto& [job, goesOn, loss] : cases) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const PDFFile file = convert(image + job);
        // Both sides are truth values: the job must go on exactly where the table says so, and
        // must otherwise name ioerror in its message.
        EXPECT_EQ(file.messages.find("ioerror") == file.messages.npos, goesOn) << job << file.messages;
        if (!goesOn)
            continue;
        EXPECT_EQ(file.run("qpdf --show-npages $F"), "2\n") << job;
        // The whole list is compared, so the damage must be told once and in these words, not
        // again for each filter in the chain.
        EXPECT_EQ(losses.describe(), std::vector<std::string>{loss}) << job;
    }
}

// Nobody can tell the program's text from the data there, except for lines that only programs have.
TEST_F(DistillerSDK, programsGoOnBehindWholeImagesWhoseEndIsNotMarked) {
    // The image needs 16 samples. In ASCII85 a z stands for four zero bytes, so zzzz fills it. In
    // run-length data a byte above 128 repeats the next one 257 minus its value times: F1 is 241,
    // which gives 257 - 241 = 16.
    const std::string base85 = "/ASCII85Decode filter ", runs = "/RunLengthDecode filter ", digits(9999, '0');
    // For the run-length case with many digits, the digit 0 is byte 48 and announces 49 bytes, so
    // a packet takes 50. The 49 * 200 = 9800 digits are 196 whole packets, and the end mark 80
    // stands where the next length is expected. With another count it could fall inside a packet
    // and be taken for data.
    const struct {
        std::string data;
        // True where the reader takes rectfill for data before it finds the end. The job still
        // succeeds, so the missing marks have to be told.
        bool isTold = false;
    } cases[] = {
        {base85 + "image\nzzzz"},
        {runs + "image\n\xF1z"},
        // These take a part of the program.
        {base85 + "image\nzzzz\n9 9 9 9 rectfill", true},
        {base85 + "/f exch def { f 4 string readstring pop } image\nzzzz\n9 9 9 9 rectfill f closefile", true},
        {runs + "image\n\xF1z" + digits + "\n9 9 9 9 rectfill", true},
        // The ends of these are marked, but the image shows only the first rows.
        {base85 + "image\n" + digits + "~>"},
        {runs + "image\n" + digits.substr(0, 49 * 200) + "\x80"},
    };
    for (const auto& [data, isTold] : cases) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const PDFFile file = convert("4 4 8 [4 0 0 4 0 0] currentfile " + data + "\nshowpage showpage");
        // Joining the messages and the count makes one check of two: an error text before the 2
        // would fail it as well as a wrong number.
        EXPECT_EQ(file.messages + file.run("qpdf --show-npages $F"), "2\n") << data;
        EXPECT_EQ(!losses.isEmpty(), isTold) << data;
    }
}

TEST_F(DistillerSDK, thumbnailsShowTheirPagesAsViewersTurnThem) {
    // The left half of the page is red and the right one white. A thumbnail of 2 x 1 shows each
    // half as one pixel, ff0000 and ffffff, so turned or mirrored pages can be told apart.
    const std::string page = "<< /PageSize [16 8] >> setpagedevice 1 0 0 setrgbcolor 0 0 8 8 rectfill showpage\n";
    // With a rotation of 270 degrees the page stands upright, 1 x 2, and white comes first. The
    // mono kind has one byte for a pixel instead of three. The kind none is overruled by a job
    // that asks for thumbnails itself.
    const struct {
        const char *kind, *setUp, *expected;
        bool isReadOnce = false;
    } cases[] = {
        {"color", "", "2x1 ff0000ffffff"},
        {"color", "[ {ThisPage} << /Rotate 270 >> /PUT pdfmark ", "1x2 ffffffff0000"},
        {"mono", "", "2x1 82ff"},
        {"none", "<< /DoThumbnails true >> setdistillerparams ", "2x1 ff0000ffffff"},
        {"none", "<< /DoThumbnails true >> setdistillerparams ", "2x1 ff0000ffffff", true},
    };
    distiller->setResolution(72);
    distiller->setOptimize(true);
    for (const auto& c : cases) {
        // One distiller serves all cases, so both settings are written anew for each of them.
        distiller->setParameter("thumbnails", c.kind);
        distiller->setStopAtUEL(c.isReadOnce); // The stream that looks for the sequence can't go back.
        // An empty page comes first, so the thumbnail looked at is that of page 2, and the
        // rotation for ThisPage, set behind the first showpage, goes to that page. The parentheses
        // matter, because two plain literals can't be added.
        const PDFFile file = convert("showpage " + (c.setUp + page));
        EXPECT_EQ(file.complaints(), "");
        // The first command prints width and height as 2x1, the second one the samples as hex
        // digits without blanks. Together they form the expected text.
        EXPECT_EQ(file.run("mutool show -g $F pages/2/Thumb/Width pages/2/Thumb/Height | xargs printf '%sx%s '; "
                           "mutool show -b $F pages/2/Thumb | od -An -tx1 | tr -d ' \\n'"),
                  c.expected);
    }
}

TEST_F(DistillerSDK, aJobThatEncryptsItsFileGetsThumbnails) {
    // The thumbnail must be readable with the password that the job itself sets. The tool can only
    // tell the 8 bits if the picture was written as part of the encrypted file.
    const PDFFile file = convert("<< /DoThumbnails true /Security << /UserPassword (x) >> >> setdistillerparams "
                                 "<< /PageSize [16 8] >> setpagedevice showpage");
    EXPECT_EQ(file.run("mutool show -p x -g $F pages/1/Thumb/BitsPerComponent"), "8\n");
}

TEST_F(DistillerSDK, aMonitorSeesTheWorkEndAsForetold) {
    struct CWatcher : IProgressTick {
        void tick() override { ++ticks; }
        // A later announcement replaces the earlier one, so the comparison uses the last number
        // foretold.
        void setPageCount(uint32_t count) override { foretold = count; }
        uint32_t ticks = 0, foretold = 0;
    };
    const shared_ptr<CWatcher> watcher(new CRCObjectSingle<CWatcher>);
    // The comment of 1 MiB gives the distiller something to read before the single page, so more
    // than two ticks are expected from this short job.
    convert("%" + std::string(1 << 20, 'x') + "\nshowpage", IProgressMonitor::create(watcher, nullptr));
    EXPECT_GT(watcher->foretold, 2U);
    // A caller that draws a bar from these numbers depends on their being equal: fewer ticks would
    // leave it unfinished, more would run past its end.
    EXPECT_EQ(watcher->ticks, watcher->foretold);
}

TEST_F(DistillerSDK, anEPSFileIsOnePageOfItsBox) {
    // The box is 4 wide and 2 high. The marks are a column at the left edge, two high, and a
    // square right of the middle in the upper row, which gives "#.#." above "#...". The box of the
    // embedded document, 0 0 9 9, must not count, and initgraphics must not undo the shift to the
    // box.
    const std::string body =
        "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: -2 -1 2 1\n%%BeginDocument: x\n%%BoundingBox: 0 0 9 9\n"
        "%%EndDocument\ngrestoreall initgraphics -2 -1 1 2 rectfill 0 0 1 1 rectfill\n";
    std::string header("\xC5\xD0\xD3\xC6", 4);
    // Six numbers of four bytes follow, lowest byte first: place and length of the PostScript, two
    // zeros for the second part, then place and length of the preview, whose word has 7 letters.
    // The program starts at 30 = 4 + 6 * 4 + 2. Only two bytes of a number are filled in, so the
    // body must stay below 65536 bytes.
    for (const size_t field : {size_t{30}, body.size(), size_t{0}, size_t{0}, 30 + body.size(), size_t{7}})
        header += {char(field), char(field >> 8), 0, 0};
    distiller->setTrimToBBox(true);
    // The three forms must look the same: without a showpage, with another paper, a showpage and a
    // second box in the trailer, and wrapped between a binary header and a preview.
    for (const std::string& job :
         {body, body + "a4 showpage\n%%Trailer\n%%BoundingBox: 0 0 5 5\n", header + "\xFF\xFF" + body + "preview"}) {
        const PDFFile file = convert(job);
        EXPECT_EQ(file.messages + file.picture() + file.run("qpdf --show-npages $F"), "#.#./#...1\n");
    }
    distiller->setPageFilterLow(2); // The page is left out, and no empty one takes its place.
    EXPECT_PRED_FORMAT2(IsSubstring, "] " + std::to_string(errNoPages), convert(body + "showpage\n").messages);
}

TEST_F(DistillerSDK, pagesThatAreLeftOutTakeAlongWhatTheJobSaysOfThem) {
    distiller->setPageFilter(2, 3);
    // Pages two and three of the job become pages one and two of the file. The bookmark to page 3
    // must then lead to page 2, the labels must begin at ii, and the article must start with its
    // box on the second page. The note and the crop box of page one must not slip onto the next
    // page.
    const PDFFile file = convert(R"(
        /about { [ /Rect [0 0 1 1] /Contents 5 -1 roll /ANN pdfmark } def
        [ /Title (second) /Page 3 /View [/Fit] /OUT pdfmark
        [ /Title (story) /Rect [0 0 1 1] /ARTICLE pdfmark
        (one) about [ /CropBox [0 0 1 1] /PAGE pdfmark [ /Label (i) /PAGELABEL pdfmark showpage
        (two) about [ /Title (story) /Rect [0 0 2 2] /ARTICLE pdfmark showpage
        (three) about [ /Label (iii) /PAGELABEL pdfmark showpage
        (four) about showpage)");
    EXPECT_EQ(file.run("mutool show -g $F pages/1/Annots/1/Contents pages/1/Annots/2 pages/1/CropBox "
                       "pages/2/Annots/1/Contents trailer/Root/PageLabels trailer/Root/Threads/1/F/N/R; "
                       "mutool show $F outline | grep -o 'page=.'"),
              "(two)\nnull\nnull\n(three)\n3 0 obj <</Nums[0<</S/r/St 2>>]>>\n[0 0 2 2]\npage=2\n");
}

TEST_F(DistillerSDK, pagesThatAreLeftOutLeaveNoImagesBehind) {
    distiller->setPageFilter(2, 2);
    // The photo is drawn on the first and third page, which are both left out, so no image of
    // width 99 may be in the file. The stamp is first drawn on a page that is left out and then on
    // the wanted one. It must appear there, even though the first use has no place in the file.
    const PDFFile file = convert(R"(
        << /PageSize [2 1] >> setpagedevice
        /photo { 99 99 8 [99 0 0 99 0 0] { 99 string dup 0 (photo) putinterval } image } def
        /stamp << /FormType 1 /BBox [0 0 1 1] /Matrix matrix /PaintProc { pop 0 0 1 1 rectfill } >> def
        photo stamp execform showpage stamp execform showpage photo showpage showpage)");
    EXPECT_EQ(file.picture() + file.run("grep -ac '/Width 99' $F"), "#.0\n");
}

// What a program says of its pages until it draws the next one still counts.
TEST_F(DistillerSDK, aProgramEndsBehindTheLastWantedPageWhateverItCatches) {
    distiller->setPageFilter(2, 3);
    const std::string page = "0 0 9 9 rectfill showpage ";
    // The programs do what they can to go on behind page three: they fail, loop without end, catch
    // errors with stopped, replace the handler for interrupts, or fail while the fourth page
    // begins. The job has to end there all the same, with two pages and nothing told.
    for (const std::string& job :
         {page + page + page + "oops", "{ { " + page + "} stopped pop } loop",
          "errordict /interrupt { pop } put { " + page + "} loop",
          "/f { " + page + "(  ) } /ASCIIHexDecode filter def { { f read } stopped clear } loop",
          "<< /BeginPage { 3 eq { oops } if } >> setpagedevice 9 { " + page + "} repeat",
          page + page + page + "{} loop",
          page + page + page +
              "[ /SrcPg 3 /Rect [0 0 1 1] /Contents (late) /ANN pdfmark { oops } stopped handleerror"}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const PDFFile file = convert(job);
        EXPECT_EQ(file.messages + file.run("qpdf --show-npages $F"), "2\n") << job;
        EXPECT_TRUE(losses.isEmpty()) << job;
        // Only the last program has the note. It is written behind the third page but names it by
        // SrcPg, so it still belongs to a wanted page and must be in the file once.
        EXPECT_EQ(file.run("grep -ac '(late)' $F") == "1\n", job.find("late") != job.npos);
    }
}

TEST_F(DistillerSDK, quitEndsTheJobWhereverItStands) {
    // In the first job quit stands inside stopped, which must not catch it. In the second it is
    // fetched from systemdict and run as an object, and in the third it comes after the job has
    // left the server's loop.
    for (const char* job : {"showpage { quit } stopped showpage", "showpage systemdict /quit get exec showpage",
                            "serverdict begin 0 exitserver showpage quit showpage"}) {
        const PDFFile file = convert(job);
        EXPECT_EQ(file.messages + file.run("qpdf --show-npages $F"), "1\n") << job;
    }
}

TEST_F(DistillerSDK, aJobThatEndsEarlyLeavesTheNextOneInItsStreamAlone) {
    // The byte 04 ends a job. The long rest of 200000 line ends lies between a failed job and this
    // byte, so the reader has to skip far more than a short remainder to find the next job.
    const std::string next = "\x04%!PS\nshowpage", longRest(200'000, '\n');
    // Marks without a showpage count differently by how the job ends: behind them quit still makes
    // a page, while an error drops them. Both streams give 2, the first from marks and the next
    // job, the second from a finished page and the next job. Where a document was begun with
    // %%BeginDocument in a failed job, an EPS header behind the byte belongs to it and is skipped.
    const struct {
        std::string stream;
        const char* pages;
    } cases[] = {
        {"showpage 0 0 9 9 rectfill oops" + next, "2\n"},
        {"/showpage { oops } def showpage" + longRest + next + " showpage", "2\n"},
        {"<< /EndPage { pop pop false } >> setpagedevice showpage oops" + next, "1\n"},
        {"showpage oops %%BeginDocument: picture.eps\n\x04%!PS-Adobe-3.0 EPSF-3.0\n0 0 9 9 rectfill", "1\n"},
        {"/showpage { systemdict /showpage get exec } def showpage" + next, "2\n"}, // They share what they define.
        {"showpage oops\n\x04\r\n%!PS\nshowpage", "2\n"},
        {"showpage quit\n\x04\x1b%-12345X@PJL JOB\r\n@PJL COMMENT " + std::string(9'000, 'x') +
             "\r\n@PJL ENTER LANGUAGE=POSTSCRIPT\r\n%!PS\nshowpage \x04\x1b%-12345X",
         "2\n"},
        // Marks without a showpage are a page, and don't cost the finished ones on their sheet.
        {"0 0 9 9 rectfill quit" + next, "2\n"},
        {"<< /EndPage { exch pop 2 eq } >> setpagedevice showpage 0 0 9 9 rectfill stop" + next, "2\n"},
        // Nothing but the pages is left of a job that has ended well, nor does it need an end of line.
        {"/showpage { } def systemdict /showpage get exec %%EOF" + next, "2\n"},
        {"true 0 startjob pop /showpage { } def systemdict /showpage get exec" + next, "1\n"},
        {"showpage %%BeginDocument: picture.ps" + next + "\n%%EndDocument\n", "2\n"},
        // Each finds a font, even if it has set none.
        {"currentfont setfont showpage quit\x04%!PS\ncurrentfont setfont showpage", "2\n"},
    };
    for (const auto& c : cases) {
        const PDFFile file = convert(c.stream);
        // Errors of an ended job must still reach the caller although the next job ran, so the
        // word is looked for in the message exactly where the stream has it.
        EXPECT_EQ(file.messages.find("oops") != std::string::npos, c.stream.find("oops") != c.stream.npos) << c.stream;
        EXPECT_EQ(file.messages.empty(), c.stream.find("oops") == c.stream.npos) << file.messages;
        EXPECT_EQ(file.run("qpdf --show-npages $F"), c.pages) << c.stream;
    }
}

TEST_F(DistillerSDK, whatAProgramSaysOfItsSheetsHoldsForNoOtherInItsStream) {
    // The jobs built with the second string fail after their page, so what they said must be
    // forgotten even when they don't come to a regular end.
    const std::string a5 = "%!PS-Adobe-3.0\n%%DocumentMedia: a5 421 595 0 () ()\n", next = "\nshowpage oops\n\x04";
    // The last case is the exception: startjob with true makes the changes lasting, so the page
    // size of 50 x 60 holds for the job behind it as well.
    const struct {
        std::string stream;
        const char* boxes;
    } cases[] = {
        {"[/CropBox [10 10 50 50] /PAGES pdfmark" + next + "%!PS\nshowpage", "10 10 50 50, 0 0 612 792, "},
        {a5 + next + a5 + next + "%!PS\nshowpage", "0 0 421 595, 0 0 421 595, 0 0 612 792, "},
        {"%!PS\n%%BeginDocument: cut.eps" + next + a5 + "\nshowpage", "0 0 612 792, 0 0 421 595, "},
        // The first job doesn't fail here.
        {a5 + "<< /PageSize [50 60] >> setpagedevice showpage\n\x04" + a5 + "showpage", "0 0 50 60, 0 0 421 595, "},
        {"true 0 startjob pop << /PageSize [50 60] >> setpagedevice\n\x04%!PS\nshowpage", "0 0 50 60, "},
    };
    // The command prints the crop box of each page as four whole numbers and a comma. The count
    // and the order of the pages are thus checked together with their sizes.
    for (const auto& c : cases)
        EXPECT_EQ(convert(c.stream).run(
                      "pdfinfo -l 9 -box $F | awk '/CropBox/ { printf \"%d %d %d %d, \", $4, $5, $6, $7 }'"),
                  c.boxes)
            << c.stream;
}

TEST_F(DistillerSDK, bookmarksLeadToThePagesOfTheirOwnProgram) {
    // One bookmark leads to its page by number and the other by a name that is defined later. The
    // second copy of the program means its own second page, which is 2 + 2 = 4 in the file, and
    // its /end must not be mixed up with that of the first.
    const std::string program = "%!PS\n[ /Page 2 /View [ /Fit ] /Title (By number) /OUT pdfmark "
                                "[ /Dest /end /Title (By name) /OUT pdfmark "
                                "showpage [ /Dest /end /View [ /Fit ] /DEST pdfmark showpage\n";
    const PDFFile file = convert(program + "\x04" + program);
    EXPECT_EQ(file.run("mutool show $F outline | grep -o 'page=[0-9]*' | tr '\\n' ' '"),
              "page=2 page=2 page=4 page=4 ");
}

TEST_F(DistillerSDK, errorsThatAProgramHasReportedAreTold) {
    // Both programs catch the error, so the job itself succeeds. What counts is whether the
    // program reports it: handleerror does, and the page behind "oops" is then known to be
    // missing, while clear means that the program expected the failure.
    for (const auto& [handler, expected] : {std::pair{"handleerror", 1}, {"clear", 0}}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        convert(std::string("showpage { oops showpage } stopped ") + handler);
        EXPECT_EQ(losses.describe().size(), expected) << handler;
    }
}

TEST_F(DistillerSDK, theErrorsOfAllJobsInAStreamAreTold) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // Only one error can be thrown, and it is the first one. That of the second job goes to the
    // report instead, and the third job, which is in order, adds nothing.
    const PDFFile file = convert("showpage first\x04%!PS\nshowpage second\x04%!PS\nshowpage");
    EXPECT_PRED_FORMAT2(IsSubstring, "OffendingCommand: first", file.messages);
    EXPECT_EQ(file.messages.find("second"), file.messages.npos);
    EXPECT_EQ(losses.describe(),
              std::vector<std::string>{"1 PostScript error may have cost something (undefined in second)"});
    // Pages that are missing before the last wanted one may have made another page of it.
    distiller->setPageFilter(2, 2);
    EXPECT_PRED_FORMAT2(IsSubstring, "OffendingCommand: oops",
                        convert("showpage oops\x04%!PS\nshowpage showpage").messages);
}

TEST_F(DistillerSDK, pagesAreCountedThroughAllJobsOfAStream) {
    // The first job has one page and the second one two before it fails, so the error falls on
    // page 4 of the stream and not on page 3 of its job.
    const std::string jobs = "showpage quit\x04%!PS\n<< /PageSize [50 50] >> setpagedevice showpage "
                             "<< /PageSize [60 60] >> setpagedevice showpage oops";
    EXPECT_PRED_FORMAT2(IsSubstring, "%%[ Page: 4", convert(jobs).messages);
    // Page 2 of the stream is the first page of the second job, 50 x 50. Counting anew in each job
    // would pick the page of 60 x 60.
    distiller->setPageFilter(2, 2);
    EXPECT_PRED_FORMAT2(IsSubstring, "50 x 50", convert(jobs).run("pdfinfo $F"));
}

TEST_F(DistillerSDK, aJobWithoutEndStillFinishesItsSheets) {
    // The variable sets how much work a job may do. A low value ends the endless loop soon, so the
    // test needn't wait for the usual limit.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "100000000");
    // EndPage gets a page count and a reason, drops the count and lets the sheet out only for
    // reason 2, when the device is given up. The showpage thus leaves its page waiting on the
    // sheet. When the loop has used up the budget, EndPage must still be able to run its 9999
    // steps, or the sheet would be lost.
    const PDFFile file = convert("<< /EndPage { exch pop 2 eq dup { 9999 { 1 pop } repeat } if } >> setpagedevice "
                                 "0 0 9 9 rectfill showpage {} loop");
    EXPECT_EQ(file.run("qpdf --show-npages $F"), "1\n");
}

TEST_F(DistillerSDK, onlyPagesThatAProgramRepeatsAreLimited) {
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "100000000");
    const PDFFile endless = convert("{ showpage } loop");
    EXPECT_PRED_FORMAT2(IsSubstring, "] " + std::to_string(errTooMuchWork), endless.messages);
    const int count = std::stoi(endless.run("qpdf --show-npages $F"));
    // The limit is checked as a range, since the exact number depends on how much work a page is
    // counted for.
    EXPECT_TRUE(count >= 100 && count < 250) << count;
    // Here the pages stand in the program one by one. There are 300, more than the range above
    // allows for a loop, so the count shows that this limit doesn't apply to them.
    std::string pages;
    for (int i = 0; i < 300; ++i)
        pages += "showpage ";
    EXPECT_EQ(convert(pages).run("qpdf --show-npages $F"), "300\n");
}

TEST_F(DistillerSDK, coloursAndShadingsWithoutEndAreRefused) {
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "500000000");
    // The first two settings make new procedures from the loop's number k, so no result can be
    // used again. The third builds its mesh of 2000 corners in the first round only and then draws
    // the same one over and over, which has to count as work each time.
    for (const std::string setting :
         {"/k exch def { k 1000 div exp } settransfer",
          "/k exch def [ /CIEBasedABC << /WhitePoint [ 0.95 1 1.08 ] /DecodeABC [ { k add k sub } bind dup dup ] "
          "/K k >> ] setcolorspace",
          "1 eq { /mesh [ 2000 { rand 99 mod dup dup 2 mod } repeat ] def } if << /ShadingType 5 /VerticesPerRow 2 "
          "/ColorSpace /DeviceGray /DataSource mesh >> shfill"}) {
        // The loop pushes its number for the setting to take. Five rounds must fit into the budget
        // and 5000 must not, which bounds the cost of a round from both sides.
        const auto repeated = [&](int count) {
            return convert("1 1 " + std::to_string(count) + " { " + setting + " 0 0 9 9 rectfill } for showpage");
        };
        EXPECT_EQ(repeated(5).messages.find("] " + std::to_string(errTooMuchWork)), std::string::npos) << setting;
        EXPECT_PRED_FORMAT2(IsSubstring, "] " + std::to_string(errTooMuchWork), repeated(5000).messages) << setting;
    }
}

TEST_F(DistillerSDK, failuresAreThrownAndFinishedPagesStay) {
    const PDFFile file = convert("showpage showpage 0 0 9 9 rectfill 1 0 idiv");
    // The error names the third page, the one being drawn, but that page isn't in the file: two
    // pages were finished before it.
    EXPECT_PRED_FORMAT2(IsSubstring, "undefinedresult; OffendingCommand: idiv ]%%\n%%[ Page: 3", file.messages);
    EXPECT_EQ(file.complaints() + file.run("qpdf --show-npages $F"), "2\n");
    EXPECT_PRED_FORMAT2(IsSubstring, "] " + std::to_string(errNoPages), convert("% nothing").messages);
    EXPECT_PRED_FORMAT2(IsSubstring, "stackoverflow", convert("6000000 { 1 } repeat").messages);
    // The program has removed or broken the handlers that should report its error, in the last
    // case all of them, with handlers that fail themselves. The error must be told nevertheless,
    // and the finished page must stay.
    for (const char* handlers : {"errordict /undefined undef", "errordict /undefined { foo } put",
                                 "errordict { pop errordict exch { foo pop } put } forall"}) {
        const PDFFile broken = convert(std::string("showpage ") + handlers + " foo");
        EXPECT_PRED_FORMAT2(IsSubstring, "%%[ Error: ", broken.messages);
        EXPECT_EQ(broken.run("qpdf --show-npages $F"), "1\n") << handlers;
    }
    // A path can't lead out of the places a job may read, be it written plainly, with the device
    // of the system, or with .. behind the device for fonts. The operator `file` itself has to
    // refuse it.
    for (const char* name : {"/etc/passwd", "%os%/etc/passwd", "%font%../../etc/passwd"})
        EXPECT_PRED_FORMAT2(IsSubstring, "OffendingCommand: file",
                            convert(std::string("(") + name + ") (r) file").messages);

    struct CAbortSoon : IAbort {
        int asked = 0;
        // Answers no 50 times and yes from then on, so the job is well under way when it is
        // aborted.
        bool isAborted() override { return ++asked > 50; }
    };
    const auto monitor = IProgressMonitor::create(shared_ptr<IAbort>(new CRCObjectSingle<CAbortSoon>));
    EXPECT_PRED_FORMAT2(IsSubstring, "interrupt", convert("{ 1 pop } loop", monitor).messages);
    // The inner loop is interrupted within stopped, and the outer loop would start it again. The
    // abort must end the job in spite of that.
    EXPECT_PRED_FORMAT2(IsSubstring, "interrupt", convert("{ { { 1 pop } loop } stopped pop } loop", monitor).messages);

    // Writing to this device of Linux fails because there is no space. The job itself is right, so
    // the exception can only come from the output, and must not be lost when the file is finished.
    const auto fullDisk = IOutputStream::createToFile(root.get(), CEDLString("/dev/full"), false);
    EXPECT_THROW(distiller->distill(streamOf("showpage"), fullDisk), IEDLError);
}

TEST_F(DistillerSDK, aCommentHandlerSeesCommentsBeforeTheDistillerDoes) {
    // The distiller gets the address of a local object and can't own it, so the handler has to
    // live as long as jobs may call it. The keys are written with one of the two percent signs,
    // and the comments arrive with none.
    struct CHandler : IDistillerCommentHandler {
        std::string seen;
        std::vector<CEDLString> getCommentKeys() override { return {"%BoundingBox", "%For", "%"}; }
        void handleComment(const CEDLString& comment) override {
            seen += comment + ";";
            // This is no IEDLError, yet convert catches nothing else. The distiller therefore has
            // to turn the failure of a handler into an error of its own that keeps the text.
            if (comment == "For: nobody")
                throw std::runtime_error("no reader");
        }
    } handler;
    distiller->setCommentHandler(&handler);
    distiller->setTrimToBBox(true);
    const PDFFile file = convert("%%For: me\n%%Other: x\n%%BoundingBox: 0 0 2 1\nshowpage");
    // The comment %%Other is not passed on, so the lone percent sign among the keys doesn't stand
    // for all comments.
    EXPECT_EQ(file.messages + handler.seen, "For: me;BoundingBox: 0 0 2 1;");
    // The page is 2 x 1 and empty: the box still trims the page although a handler has seen its
    // comment.
    EXPECT_EQ(file.picture(), "..");

    distiller->setCommentHandler(nullptr);
    // Without a handler the name must be unknown to the job. Only then does stopped leave true and
    // the job print its page, so one page proves that nothing of the handler is left.
    EXPECT_EQ(convert("{ VexaBeginCommentDict } stopped { showpage } if").run("qpdf --show-npages $F"), "1\n");
    distiller->setCommentHandler(&handler);

    // Its failure ends the job after the finished pages.
    const PDFFile cut = convert("showpage\n%%For: nobody\nshowpage");
    EXPECT_PRED_FORMAT2(IsSubstring, "no reader", cut.messages);
    EXPECT_EQ(cut.run("qpdf --show-npages $F"), "1\n");
}

TEST_F(DistillerSDK, addedFontsAreFoundByNameAndFoldersKeepThem) {
    // In Courier, which stands in for missing fonts, both letters are equally wide.
    const std::string job =
        "/DejaVuSerif findfont setfont (i) stringwidth pop (m) stringwidth pop eq { missing } if showpage";
    EXPECT_NE(convert(job).messages, "");
    // These names are no fonts of the distiller's own, but spellings in use for common ones. Each
    // must lead to a proportional font. The text from the first blank on is the job without its
    // font name.
    for (const std::string name :
         {"/Arial-BoldMT", "/Arial", "(Arial,Bold) cvn", "/TimesNewRomanPSMT", "/TimesNewRoman-Italic",
          "/NimbusSanL-Regu", "/Times", "/Helvetica-Italic", "(Times:Bold:Italic) cvn", "/SymbolMT",
          "/BookAntiqua-Bold", "/NimbusSans", "/HelveticaBold"})
        EXPECT_EQ(convert(name + job.substr(job.find(' '))).messages, "") << name;
    distiller->addFont(fontFile);
    std::vector<CEDLString> names;
    distiller->getFontNames("", names);
    // The font is listed under its family name and under its PostScript name, and the list is
    // sorted: the blank comes before the S.
    EXPECT_EQ(names, (std::vector<CEDLString>{"DejaVu Serif", "DejaVuSerif"}));
    EXPECT_EQ(convert(job).messages, "");
    // Under both names it is one font, also with CFF outlines.
    const std::string cffFile = folder + "/cff.otf";
    // The font gets a name that no installed font has, so it can be found only if it was added.
    // The pattern allows a byte between the characters, as names are also stored with two bytes
    // for each, and it works on bytes because of LC_ALL=C. The new name is as long as the old one,
    // so the offsets in the file stay right.
    runCommand(R"(LC_ALL=C sed 's/P\(.\?\)0\(.\?\)5/Q\10\25/g' )"
               "/usr/share/fonts/opentype/urw-base35/P052-Italic.otf > " +
               cffFile);
    distiller->addFont(cffFile);
    const std::string bothNames = "9 9 moveto [/DejaVuSerif (DejaVu Serif) cvn /Q052-Italic (Q052 Italic) cvn] "
                                  "{ 9 selectfont (a) show } forall showpage";
    // Four names are used for two fonts, and the file must list two. Two entries for one font
    // would mean that it was embedded once for each name.
    EXPECT_EQ(convert(bothNames).run("pdffonts $F | grep -c 'DejaVu\\|Q052'"), "2\n");
    EXPECT_THROW(distiller->addFont("/etc/passwd"), IEDLError);

    // From here on added fonts are kept in the folder. The new distiller below adds none and knows
    // only the folder, so what it finds must have been stored there.
    distiller->setFontDevice(folder);
    distiller->addFont(fontFile);
    distiller->addFont(cffFile);
    distiller = IDistiller::create(root);
    distiller->setFontDevice(folder);
    EXPECT_EQ(convert(job).messages, "");
    EXPECT_EQ(convert(bothNames).run("pdffonts $F | grep -c 'DejaVu\\|Q052'"), "2\n");
    EXPECT_PRED_FORMAT2(IsSubstring, "undefinedfilename", convert("(%os%/etc/passwd) (r) file").messages);
    // Neither the font that belongs to the distiller nor a path out of the folder can be removed.
    // Both are refused with an error.
    EXPECT_THROW(distiller->removeFont("Courier"), IEDLError);
    EXPECT_THROW(distiller->removeFont("../x"), IEDLError);
    distiller->removeFont("DejaVuSerif");
    // The check also prepares for the collection below: DejaVuSerif must be gone here, or finding
    // it there would prove nothing.
    EXPECT_NE(convert(job).messages, "");

    const std::string type1 = "/Q052-Roman" + job.substr(job.find(' '));
    EXPECT_NE(convert(type1).messages, "");
    // Again the name keeps its length, because the parts of a PFB file state how long they are.
    runCommand("sed s/P052-Roman/Q052-Roman/ /usr/share/fonts/X11/Type1/P052-Roman.pfb > " + folder + "/own.pfb");
    distiller->addFont(folder + "/own.pfb");
    distiller = IDistiller::create(root);
    distiller->setFontDevice(folder);
    EXPECT_EQ(convert(type1).messages, "");

    writeCollection(folder + "/two.ttc");
    distiller->addFont(folder + "/two.ttc");
    distiller = IDistiller::create(root);
    distiller->setFontDevice(folder);
    // Finding the font isn't enough here: with the first face of the collection both letters would
    // be equally wide and the job would fail.
    EXPECT_EQ(convert(job).messages, "");
    // An error is told with all that was printed before it, such as a complaint about the font file.
    EXPECT_PRED_FORMAT2(testing::IsNotSubstring, "corrupt", convert(job + " oops").messages);
}

// One font stands in for both, but a reader may have them.
TEST_F(DistillerSDK, missingFontsKeepTheirNames) {
    // The command prints the names of the fonts in the file. Both fonts are missing, so the names
    // have to come from the job, without the -H of the writing direction.
    EXPECT_EQ(convert("9 9 moveto [/Ryumin-Light-H /GothicBBB-Medium-H] { 9 selectfont <467c> show } forall showpage")
                  .run("pdffonts $F | grep -o '^[RG][^ ]*'"),
              "Ryumin-Light\nGothicBBB-Medium\n");
}

// The CMap tells the character collection. The same font shows other text by its name alone.
TEST_F(DistillerSDK, addedFontsShowEastAsianText) {
    // This name hides the constant of the same name, so the test adds its own renamed copy. The
    // new name keeps an installed font from being found in its place.
    const std::string fontFile = folder + "/own.ttf";
    runCommand(R"(LC_ALL=C sed 's/N\(.\?\)i\(.\?\)m\(.\?\)b\(.\?\)u\(.\?\)s/Q\1i\2m\3b\4u\5s/g' )" FONTS
               "/fallback.ttf > " +
               fontFile);
    // In the encoding 90ms-RKSJ the codes 93fa and 967b are the two characters of 日本, and 41 is A.
    // The second line sets the font by its name alone and shows plain letters.
    const std::string job = "/QimbusSansFallback-90ms-RKSJ-H 9 selectfont 9 50 moveto <93fa967b41> show "
                            "/QimbusSansFallback 9 selectfont 9 9 moveto (Abc) show showpage";
    distiller->setEmbedDiskBasedCIDFonts(true);
    distiller->addFont(fontFile);
    const PDFFile file = convert(job);
    EXPECT_EQ(file.messages, "");
    EXPECT_EQ(file.run("pdftotext $F - | head -3 | tr -s '\\n' ' '"), "日本A Abc ");
    // The font is used in two ways and appears twice in the file, as a composite font and as a
    // simple one.
    EXPECT_EQ(file.run("pdffonts $F | grep -c QimbusSans"), "2\n");

    // Such fonts are installed among the CIDFonts.
    const std::string composite = job.substr(0, job.find("/QimbusSansFallback 9")) + "showpage";
    distiller->setResourceDevice(folder);
    distiller->addFont(fontFile);
    distiller = IDistiller::create(root);
    distiller->setResourceDevice(folder);
    EXPECT_EQ(convert(composite).run("pdftotext $F - | head -1"), "日本A\n");
}

// All engines of the process share the list of glyph names, unless one has a list of its own.
TEST_F(DistillerSDK, glyphNamesOfAResourceFolderCountForItsJobsOnly) {
    const std::string job = "/Times-Roman findfont dup length dict copy dup /Encoding 256 array dup 49 /Abreve put put "
                            "/Own exch definefont 9 scalefont setfont 9 9 moveto (1) show showpage";
    // The job gives the digit 1, code 49, the glyph name Abreve. The extracted text therefore
    // shows which character the list assigns to that name.
    const char* const readText = "pdftotext $F - | head -1";
    EXPECT_EQ(convert(job).run(readText), "Ă\n");
    distiller->setResourceDevice(folder);
    // A job writes the list into the folder and maps the name to 84, the code of T. The next job
    // of this distiller must read the new list, so one that was read earlier may not be kept.
    convert("(%resource%CharSet/AdobeGlyphList) (w) file dup (/Abreve 84) writestring closefile showpage");
    EXPECT_EQ(convert(job).run(readText), "T\n");
    distiller = IDistiller::create(root);
    // This distiller runs in the same process and session but has no resource folder, so the
    // shared list must be unchanged.
    EXPECT_EQ(convert(job).run(readText), "Ă\n");
}

TEST_F(DistillerSDK, aFileForACertificateOpensWithItsKey) {
    // Makes a key with its certificate, packs both into a file for the reader, and returns the
    // certificate as hex digits. With -v, od writes out repeated lines instead of a star. Blanks
    // and line ends don't matter, since the text goes into a hex string of the job.
    const std::string certificate =
        runCommand("cd " + folder +
                   " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=t -keyout key -out crt 2>/dev/null && "
                   "openssl pkcs12 -export -inkey key -in crt -passout pass: -out pfx && openssl x509 -in crt -outform "
                   "DER | od -An -v -tx1");
    const PDFFile file = convert("<< /CompatibilityLevel 1.6 /Security << /Recipients [[-1 [<" + certificate +
                                 ">]]] >> >> setdistillerparams 0 0 9 9 rectfill");
    const shared_ptr<IPDFInput> input = IPDFInput::create(getRoot(root), nullptr);
    // Without the key the file must not open. The same input opens it once it has the certificate,
    // so the failure comes from the missing key.
    EXPECT_THROW(input->open(streamOf(file.bytes)), IEDLError);
    input->setCertificateStream(IInputStream::createFromFile(root.get(), folder + "/pfx"));
    // The first child is the rectangle of the job. It exists only if the content of the page was
    // decrypted, not merely the structure of the file.
    EXPECT_TRUE(input->open(streamOf(file.bytes))->getDocument(0)->getPage(0)->getContent()->getFirstChild());
}

TEST_F(DistillerSDK, theInputOpensTheFinishedPagesAndTellsTheErrorAfterwards) {
    const shared_ptr<IPSInput> input = IPSInput::create(getRoot(root), false, nullptr);
    // The prolog is set once and must serve each of the jobs opened below, although they use the
    // same input object one after the other.
    input->setPrologStream(streamOf("/two { showpage showpage } def"));
    const shared_ptr<IDocumentAssembly> broken = input->open(streamOf("two oops"));
    EXPECT_EQ(broken->getDocument(0)->getNumPages(), 2U);
    // Opening succeeds when there are pages to show, and the error waits until the caller asks for
    // it. In the next job the error comes before the first page, so opening itself has to throw.
    EXPECT_THROW(broken->throwInputError(), IEDLError);
    EXPECT_THROW(input->open(streamOf("oops two")), IEDLError);
    EXPECT_NO_THROW(input->open(streamOf("\x1b%-12345X@PJL JOB\r\n@PJL ENTER LANGUAGE=POSTSCRIPT\r\ntwo")));

    input->setUELHandling(true);
    const shared_ptr<IInputStream> jobs = streamOf("two\x1b%-12345Xnext");
    // The caller opens the stream itself and goes on reading after the job. The input must stop
    // right behind the sequence that ends the job, so the next byte is the n of "next".
    jobs->open();
    EXPECT_NO_THROW(input->open(jobs)->throwInputError());
    EXPECT_EQ(jobs->getByte(), 'n');
}

TEST_F(DistillerSDK, theInputKeepsLinesThatProgramsRoundToPixels) {
    // The program cuts the line width to whole pixels. At 600 pixels an inch 0.4 points are 3.33
    // pixels, and the 3 that remain are only 0.36 points, outside the tolerance below. The input
    // therefore has to offer the job a much finer grid.
    const shared_ptr<IDocumentAssembly> job =
        IPSInput::create(getRoot(root), false, nullptr)
            ->open(streamOf(
                "0 0.4 dtransform truncate idtransform setlinewidth pop 9 9 moveto 99 9 lineto stroke showpage"));
    const shared_ptr<IDOMFixedPage> page = job->getDocument(0)->getPage(0)->getContent();
    double thickness = 0;
    // The search ends at the first node for which the function returns true, so the thickness is
    // that of the first path on the page.
    containsNode(*page, [&thickness](IDOMNode& node) {
        const auto* path = dynamic_cast<IDOMPathNode*>(&node);
        if (path)
            thickness = path->getStrokeThickness();
        return path != nullptr;
    });
    EXPECT_NEAR(thickness, 0.4, 0.02);
}

TEST_F(DistillerSDK, theInputTellsOfAJobThatIsCutOff) {
    // The number of pages in the header is compared with the pages that came. A total given as
    // (atend) tells nothing by itself, so there an unfinished page behind a %%Page comment is the
    // sign.
    const std::string header = "%!PS-Adobe-3.0\n%%Pages: ", comments = "\n%%EndComments\n",
                      box = "%!PS-Adobe-2.0 EPSF-2.0\n%%BoundingBox: 0 0 9 9";
    // A trailer or an end mark shows that the file is whole, even if pages seem to be missing.
    // Without them an EPS file counts as cut off when it stops in its prolog or leaves a gsave
    // open, but not when its page is restored properly.
    const struct {
        std::string job;
        bool isCutOff;
    } cases[] = {{header + "3" + comments + "showpage showpage", true},
                 {header + "2" + comments + "showpage showpage", false},
                 {header + "3" + comments + "showpage showpage\n%%EOF\n", false}, // two pages share a sheet
                 {header + "(atend)" + comments + "showpage", false},
                 {header + "(atend)" + comments + "%%Page: (i) 1\nshowpage", false},
                 {header + "(atend)" + comments + "%%Page: (i) 1\nshowpage\n%%Page: (i i) 2\n/Mark", true},
                 {header + "1" + comments + "%%Page: 1 1\n0 0 9 9 rectfill", true},
                 {header + "1" + comments + "%%Page: 1 1\n0 0 9 9 rectfill\n%%Trailer\n", false},
                 {header + "1" + comments + "0 0 9 9 rectfill", false}, // an EPS file may do without all this
                 {box + comments + "%%Page: 1 1\nsave 0 0 9 9 rectfill restore", false},
                 {box + comments + "%%Page: 1 1\ngsave 0 0 9 9 rectfill", true},
                 {box + comments + "/Mark {} def\n", true}, // ends in its prolog
                 {box + comments + "%%EOF\n", false},
                 {"showpage\n", false}};
    for (const auto& c : cases) {
        CLossReport losses;
        const CLossScope scope(&losses);
        // The files with the EPS header are opened as such, the others as common jobs. A cut is no
        // error: open must not throw, and the loss alone tells of it.
        IPSInput::create(getRoot(root), c.job.starts_with(box), nullptr)->open(streamOf(c.job));
        EXPECT_EQ(!losses.isEmpty(), c.isCutOff) << c.job;
    }
}

TEST_F(DistillerSDK, theInputShowsWhatAPageHasBeforeAnError) {
    // Marks before the error make a page of their own, whereas a mere moveto does not: "showpage 9
    // 9 moveto foo" has one page. In the last case three pages are finished and a fourth is begun,
    // and with two pages on a sheet this makes two sheets.
    for (const auto& [job, pages] :
         {std::pair{"showpage 0 0 9 9 rectfill save gsave foo showpage", 2},
          {"0 0 9 9 rectfill 1 9 8 [1 0 0 9 0 0] currentfile /FlateDecode filter image oops showpage", 1},
          {"showpage 9 9 moveto foo", 1},
          {"0 0 9 9 rectfill foo\n\004%!\nshowpage", 2},
          {"0 0 9 9 rectfill foo\n\004%!\n0 0 9 9 rectfill foo", 2},
          {"0 0 9 9 rectfill save nulldevice foo", 1},
          // Each sheet holds two pages.
          {"/n 0 def << /EndPage { 2 ne { pop /n n 1 add def n 2 mod 0 eq } { pop false } ifelse } >> setpagedevice "
           "3 { 0 0 9 9 rectfill showpage } repeat 0 0 9 9 rectfill foo",
           2}}) {
        const std::string program = std::string("<< /PageSize [99 99] >> setpagedevice ") + job;
        const auto file = IPSInput::create(getRoot(root), false, nullptr)->open(streamOf(program));
        // This has to stop the test on failure, since the next line takes the first page.
        ASSERT_EQ(file->getDocument(0)->getNumPages(), pages) << job;
        // The page is 99 points wide and the content counts 96 units on an inch: 99 * 96 / 72 =
        // 132. An unfinished page must have the size that the job has set, too.
        EXPECT_EQ(file->getDocument(0)->getPage(0)->getContent()->getWidth(), 132) << job;
        EXPECT_THROW(file->throwInputError(), IEDLError) << job;
    }
}

TEST_F(DistillerSDK, theInputTellsOfCharactersThatCannotBeDrawn) {
    for (const auto& [charstring, isDamaged] :
         {std::pair{"8BFA7C0D8B16FA7C06FA7C07FE7C06090E", false}, {"8BFA", true}}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        // With a lenIV of -1 the glyph programs aren't encrypted, so the hex digits of the case
        // are used as they stand. The job shows the letter twice, but the font must be told once,
        // by its name.
        IPSInput::create(getRoot(root), false, nullptr)
            ->open(streamOf(std::string("%!\n/Box << /FontName /Box /FontType 1 /PaintType 0 /FontMatrix "
                                        "[0.001 0 0 0.001 0 0] /FontBBox [0 0 0 0] /Encoding StandardEncoding /Private "
                                        "<< /lenIV -1 >> /CharStrings << /.notdef <8B8B0D0E> /a <") +
                            charstring + "> >> >> definefont 9 scalefont setfont 9 9 moveto (aa) show showpage"));
        const std::vector<std::string> line{"1 font is damaged; some of its characters could not be drawn (Box)"};
        EXPECT_EQ(losses.describe(), isDamaged ? line : std::vector<std::string>()) << charstring;
    }
    // The glyphs of a CID font lie in one run of bytes, behind their offsets.
    for (const auto& [glyphs, expected] : {std::pair{"0303088BF8880D0E", 0}, {"0303088BF8", 1}, {"03", 1}}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        // The dictionary asks for offsets of one byte and two glyphs, so three offsets come first:
        // 03 03 08. Glyph 0 is empty, from 3 to 3, and glyph 1 takes the five bytes from 3 to 8,
        // which fills the 8 bytes announced. The second case has two of the five bytes, and the
        // third one lacks even the offsets.
        IPSInput::create(getRoot(root), false, nullptr)
            ->open(
                streamOf(std::string("%!\n/CIDInit /ProcSet findresource begin 20 dict begin /CIDFontName /Boxes def "
                                     "/CIDFontType 0 def /FontBBox [0 0 0 0] def /CIDSystemInfo << /Registry (Adobe) "
                                     "/Ordering (Identity) /Supplement 0 >> def /CIDMapOffset 0 def /FDBytes 0 def "
                                     "/GDBytes 1 def /CIDCount 2 def /FDArray [ << /FontType 1 /FontMatrix "
                                     "[.001 0 0 .001 0 0] /Private << /lenIV -1 >> >> ] def (Hex) 8 StartData ") +
                         glyphs + "> /Boxes-Identity-H 9 selectfont 9 9 moveto <00010001> show showpage"));
        EXPECT_EQ(losses.describe().size(), expected) << glyphs;
    }
}

TEST_F(DistillerSDK, quickCompressionKeepsTheSamples) {
    // The samples rise along the row and have noise in their two lowest bits, so the effort of the
    // compressor shows in the size. Both conversions must start from the same random numbers, or
    // the pictures would differ.
    const std::string job =
        "9 9 scale 300 300 8 [300 0 0 300 0 0] { 300 string 0 1 299 { 1 index exch dup 7 mul 3 idiv "
        "255 and rand 3 and or put } for } image showpage";
    distiller->setGrayImageCompression(eCompressionFlate);
    const PDFFile small = convert(job);
    distiller->setCompressesQuickly(true);
    const PDFFile quick = convert(job);
    // The larger file proves that the setting did something. Otherwise equal pictures would also
    // come from a setting that is ignored.
    EXPECT_GT(quick.bytes.size(), small.bytes.size());
    const char* const picture = "pdftoppm -r 72 $F | cksum";
    EXPECT_EQ(quick.run(picture), small.run(picture));
}

// Plots make their symbols translucent so wherever they find pdfmark, without asking whether the file may have it.
TEST_F(DistillerSDK, translucentMarksOfAJobThatIsOnlyReadStaySo) {
    const std::string job = "[/BM /Normal /CA 0.5 /ca 0.5 /SetTransparency pdfmark 0 0 9 9 rectfill showpage";
    distiller->setPDFVersion(0x16);
    // Without the setting the job ends in an error, so a caller that only reads pages would lose
    // all that follows the pdfmark. The same job is used below, and the setting alone makes the
    // difference.
    EXPECT_PRED_FORMAT2(IsSubstring, "OffendingCommand: pdfmark", convert(job).messages);
    distiller->setKeepPDFTransparency(true);
    const PDFFile file = convert(job);
    EXPECT_EQ(file.messages, "");
    EXPECT_PRED_FORMAT2(IsSubstring, "/ca 0.5", file.text());
}

TEST_F(DistillerSDK, whatAJobAsksOfAWrittenFileDoesNotChangeItsPages) {
    const shared_ptr<IPSInput> input = IPSInput::create(getRoot(root), false, nullptr);
    // The first job quits without a page. The second one has a document entry without a value, a
    // number as title entry of the wrong type, and a note with half a rectangle, none of which may
    // end a job that is only read.
    const shared_ptr<IDocumentAssembly> pages = input->open(streamOf("%!\nquit\n\004"
                                                                     R"(%!
        [ /Title /DOCINFO pdfmark [ /Title (Map) /Pages 1 /DOCINFO pdfmark [ /Rect [ 1 2 ] /ANN pdfmark
        << /AutoRotatePages /All /TransferFunctionInfo /Remove /AllowTransparency true >> setdistillerparams
        currentdistillerparams dup /TransferFunctionInfo get /Preserve eq exch /AllowTransparency get and
        { showpage } if)"));
    EXPECT_NO_THROW(pages->throwInputError());
    // The job prints its page only if the transfer functions are still preserved and transparency
    // is allowed. One page thus proves that the first request had no effect and the second one was
    // kept.
    EXPECT_EQ(pages->getDocument(0)->getNumPages(), 1U);
    PValue title;
    EXPECT_TRUE(pages->getCoreProperties()->getValue(IDOMMetadata::ePDFInformation, "Title", title));
    EXPECT_EQ(title.getWideString(), u"Map"); // Only the entry of a wrong type is missing.
}

} // namespace

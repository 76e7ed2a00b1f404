/*
 * Checks the command line, the test of a file's content against its name, output patterns and page
 * ranges, mostly with tables of inputs and expected results. Parsed runs the parser while the
 * error stream is captured, and parseOptions supplies the two paths so that a test lists just its
 * options. Page ranges are compared as the page numbers they yield for a document of a given
 * length, not in their parsed form. The file tests write small files into the temporary directory
 * and remove them.
 */
#include "app/renderoptions.h"

#include "app/filekind.h"
#include "platform/file.h"
#include "platform/thread.h"

#include <gtest/gtest.h>
#include <stdexcept>

using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

namespace {

// The options, and what was written to the error stream when they were refused.
struct Parsed : CRenderOptions {
    explicit Parsed(std::vector<std::string> arguments) {
        // The name has to be set before parsing, because the usage line prints it and the refusal
        // test looks for it.
        programName = "vexa";
        // GoogleTest allows one capture of this stream at a time. Fetching the text below ends it,
        // so the next Parsed can start its own.
        CaptureStderr();
        accepted = parse(arguments);
        message = GetCapturedStderr();
    }
    bool accepted;
    std::string message;
};

Parsed parseOptions(std::vector<std::string> options) {
    // The paths go in front because parse takes options from the third argument on. With "none" as
    // the output, no pattern is involved.
    options.insert(options.begin(), {"a.pdf", "none"});
    return Parsed(options);
}

} // namespace

std::vector<uint32_t> listPages(const std::vector<CPageRange>& ranges, uint32_t pageCount) {
    const CPageList list = buildPageList(ranges, pageCount);
    std::vector<uint32_t> pages;
    for (const uint32_t page : list.numbers())
        pages.push_back(page);
    // The list's own count must agree with the pages that iterating over it gives.
    EXPECT_EQ(pages.size(), list.size());
    return pages;
}

TEST(RenderOptions, defaults) {
    // The extensions are in capitals to show that case doesn't matter for the type, while the name
    // made from the pattern keeps its case.
    const Parsed options({"Folder/DOC.PDF", "Out%03u.TIF"});
    ASSERT_TRUE(options.accepted);
    EXPECT_EQ(options.inputFormat, DrunVexa::eFormatPDF);
    EXPECT_EQ(options.outputType, OutputType::tiff);
    EXPECT_EQ(options.outputPattern.getFileName(7), "Out007.TIF");
    EXPECT_EQ(options.xres, 150u);
    EXPECT_EQ(options.targetSpace, TargetSpace::cmyk);
    EXPECT_EQ(listPages(options.pageRanges, 3), (std::vector<uint32_t>{1, 2, 3}));
    // The expected value depends on the machine, so it is computed in the same way as the default.
    EXPECT_EQ(options.threads, uint32_t(std::min(platform::processor_count(), 8)));
}

TEST(RenderOptions, laterOptionsWinAndNamesKeepTheirCase) {
    // Keys and values come in mixed case. The profile's path must come through with its capitals
    // and its space.
    const Parsed options = parseOptions({"RES=300", "xres=600", "Alpha=TRUE", "TargetProfile=/Icc/My Profile.icc",
                                         "threads=0", "bandheight=2048", "optionalcontentevent=Export"});
    ASSERT_TRUE(options.accepted) << options.message;
    EXPECT_EQ(options.xres, 600u);
    EXPECT_EQ(options.yres, 300u);
    EXPECT_TRUE(options.alpha);
    EXPECT_EQ(options.targetSpace, TargetSpace::profile);
    EXPECT_EQ(options.targetProfile, "/Icc/My Profile.icc");
    EXPECT_EQ(options.threads, uint32_t(platform::processor_count()));
    EXPECT_EQ(options.optionalContentEvent, DrunVexa::eOptionalContentExport);
    // Here res comes last and sets both axes, so it undoes the earlier xres.
    EXPECT_EQ(parseOptions({"xres=600", "res=72"}).xres, 72u);
    // The preview's need for four colorants beats rgb, even though targetspace is the later
    // option.
    EXPECT_EQ(parseOptions({"overprintpreview=true", "targetspace=rgb"}).targetSpace, TargetSpace::cmyk);
}

// The first line and the last one name what was wrong. The usage text stands between them.
TEST(RenderOptions, refusalsNameTheirReason) {
    // The values lie just outside the limits, aren't whole numbers or words from the lists, or
    // lack the equals sign. 257 would turn into a valid 1 if it were cut to eight bits, and the
    // row of nines doesn't fit into a long.
    for (const char* option : {"res=72dpi",
                               "res=",
                               "res=0",
                               "xres=-150",
                               "yres=100001",
                               "res=99999999999999999999",
                               "aafactor=0",
                               "aafactor=5",
                               "aafactor=257",
                               "alpha=yes",
                               "bigtiff=",
                               "targetspace=lab",
                               "optionalcontentevent=x",
                               "bandheight=127",
                               "bandheight=2049",
                               "threads=129",
                               "threads=-1",
                               "colour=red",
                               "pages",
                               ""}) {
        const Parsed options = parseOptions({option});
        EXPECT_FALSE(options.accepted) << option;
        const std::string line = options.message.substr(0, options.message.find('\n'));
        // Without an equals sign, find gives npos and substr keeps the whole option, so "pages" is
        // looked for as it stands.
        const std::string key = std::string(option).substr(0, std::string(option).find('='));
        EXPECT_NE(line.find(key), std::string::npos) << options.message;
        // The usage text must start right after the line break that ends the first line.
        EXPECT_EQ(options.message.find("Usage: vexa <source file>"), line.size() + 1) << option;
        EXPECT_TRUE(options.message.ends_with("\n" + line + "\n")) << option;
    }
    const std::string message = Parsed({"a.pdf"}).message;
    EXPECT_EQ(message.find("Usage: "), 0u);
    // The usage text ends with a line break and the message begins with one, so the last empty
    // line marks where the message starts.
    EXPECT_NE(message.find("The output is missing", message.rfind("\n\n")), std::string::npos);
}

TEST(RenderOptions, fileTypes) {
    // The folder's name has a dot too, and the last dot must win.
    EXPECT_EQ(inputFormatForPath("a/b.c/x.OXPS"), DrunVexa::eFormatOpenXPS);
    EXPECT_EQ(outputTypeForPath("x.jpg"), OutputType::jpeg);
    EXPECT_THROW(inputFormatForPath("ab"), std::length_error);
    // In turn these have an unknown extension, no dot, the dot in a folder's name, and a last dot
    // with nothing after it.
    for (const char* path : {"a.b", "pdf", "a.pdf/b", "a.pdf."})
        EXPECT_THROW(inputFormatForPath(path), std::invalid_argument) << path;
    // The first has no extension, the next two are longer spellings that aren't in the list, and
    // ".ps" is accepted for input but not for output.
    for (const char* path : {"NONE", "x.tiff", "x.jpeg", "x.ps"})
        EXPECT_THROW(outputTypeForPath(path), std::invalid_argument) << path;
}

TEST(FileKind, isToldWhereTheNameIsWrong) {
    // An empty message means that the content suits the name. The PDF header may come after other
    // bytes, as in the "junk" case, but a PDF header inside a ZIP file doesn't make it a PDF, nor
    // does a PJL command inside PostScript make it a print job.
    const struct {
        const char *name, *content, *message; // The message follows the name.
    } cases[] = {
        {"a.pdf", "%!PS\n", " begins like a PostScript file: its name should end in .ps or .eps"},
        {"a.pdf", "Dear reader", " doesn't begin like a PDF file"},
        {"a.PDF", "junk\n%PDF-1.4", ""},
        {"a.ps", "%PDF-1.4", " begins like a PDF file: its name should end in .pdf"},
        {"a.ps", "showpage", ""},
        {"a.eps", "\xC5\xD0\xD3\xC6", ""},
        {"a.oxps", "PK\3\4", ""},
        {"a.zip", "PK\3\4 a.pdf %PDF-1.4", ""},
        {"a.xps", "\n <html>", " begins like a web page or XML file, which can't be read"},
        {"a.pxl", "\x1b%-12345X@PJL", ""},
        {"a.pxl", "\x1b%-12345X@PJL ENTER LANGUAGE=PCLXL\n", ""},
        {"a.pcl", "\x1b%-12345X@PJL enter language = PCLXL\n",
         " begins like a print job in PCL XL: its name should end in .prn or .pxl"},
        {"a.pdf", "%!PS\n(@PJL ENTER LANGUAGE=PCL)",
         " begins like a PostScript file: its name should end in .ps or .eps"},
        {"a.zip", "", " is empty"},
    };
    for (const auto& c : cases) {
        // The case's name goes last, so that the path keeps the extension under test, as in
        // "filekinda.pdf".
        const std::string path = testing::TempDir() + "filekind" + c.name;
        platform::file file;
        ASSERT_TRUE(file.open(path, platform::open_write | platform::open_create | platform::open_truncate));
        // strlen stops at a zero byte, so the contents in the table can't hold one. The file is
        // closed before it is examined, so that its content is there to be read.
        ASSERT_TRUE(file.write(c.content, std::strlen(c.content)) && file.close());
        EXPECT_EQ(describeWrongContent(path), *c.message ? path + c.message : "") << c.content;
        platform::remove_file(path);
    }
    // A file that doesn't exist gives no complaint about its content.
    EXPECT_EQ(describeWrongContent("/nowhere.pdf"), "");
}

TEST(OutputPattern, oneNumberAndNothingElse) {
    // The names are those for page 12. "%%" stands for a percent sign, so "100%%%u.png" gives
    // "100%12.png". A minus flag, a width of 100, a length modifier, a second number and a lone
    // percent sign are refused.
    const struct {
        const char *pattern, *name; // null: refused
    } cases[] = {
        {"out%u.png", "out12.png"},    {"%04u.png", "0012.png"}, {"%4u.png", "  12.png"}, {"out.png", "out.png"},
        {"100%%%u.png", "100%12.png"}, {"%%u.png", "%u.png"},    {"%d.png", nullptr},     {"%s%u.png", nullptr},
        {"%u%u.png", nullptr},         {"%100u.png", nullptr},   {"%-5u.png", nullptr},   {"%lu.png", nullptr},
        {"x.png%", nullptr},
    };
    for (const auto& c : cases) {
        if (c.name)
            EXPECT_EQ(COutputPattern(c.pattern).getFileName(12), c.name) << c.pattern;
        else
            EXPECT_THROW(COutputPattern{c.pattern}, std::invalid_argument) << c.pattern;
    }
    // After "%%" the "u" is an ordinary letter, so the pattern has no place for a number.
    EXPECT_FALSE(COutputPattern("out%%u.png").hasPageNumber());
}

TEST(PageRanges, asPeopleWriteThem) {
    using Pages = std::vector<uint32_t>;
    // Pages come out once each and in rising order, whatever the order of the text. A missing
    // start means page 1, a missing end means the last page, and numbers outside the document are
    // dropped.
    const struct {
        const char* text;
        Pages pages; // of a document of 10
    } cases[] = {
        {"1-3,5,9-", {1, 2, 3, 5, 9, 10}},
        {"5-3", {3, 4, 5}},
        {"3,1,3,2", {1, 2, 3}},
        {"-2", {1, 2}},
        {"-", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
        {" 2\t, 4 ", {2, 4}},
        {"2x", {2}},
        {"0,500", {}},
        {"12-", {}},
        {"", {}},
        {"1,", {1}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(listPages(parsePageRanges(c.text), 10), c.pages) << c.text;
    // The text of the exception matters here, so it is caught by hand. ADD_FAILURE reports the
    // case in which nothing is thrown.
    try {
        parsePageRanges("3,x2");
        ADD_FAILURE();
    } catch (const std::invalid_argument& error) {
        EXPECT_EQ(std::string(error.what()).find("invalid stoi argument: \"x2\" is no page number."), 0u);
    }
    // An empty part between two commas is refused, although the table above accepts a comma at the
    // end.
    for (const char* text : {"1,,2", "1-x"})
        EXPECT_THROW(parsePageRanges(text), std::invalid_argument) << text;
    EXPECT_THROW(parsePageRanges("99999999999"), std::out_of_range);
    // The end is the largest 32-bit int. It must be cut to the page count without overflowing.
    EXPECT_EQ(listPages(parsePageRanges("1-2147483647"), 2), (Pages{1, 2}));
}

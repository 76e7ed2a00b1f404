// The engine's PDF reader: small files written here, their pages drawn pixel by pixel.
#include "pdftext.h"
#include "psinstance.h"

#include "rip/colour/cms.h"
#include "rip/graphics/device.h"
#include "rip/kernel/context.h"
#include "rip/kernel/exec.h"
#include "rip/kernel/file.h"
#include "rip/pdf/exec_state.h"
#include "platform/testhost.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <regex>
#include <string>
#include <utility>
#include <vector>

using namespace rip;

namespace {

// The two lines that the reader writes before it rebuilds a file's structure. `draw` puts what the
// job wrote in front of the picture, so a test that expects the bare picture also checks that no
// such repair was announced.
const std::string repaired = "%%[ Damaged/invalid PDF file detected ]%%\n%%[ Attempting repair... ]%%\n";
// Twelve characters long. The tests of wrong lengths look for "/Length 12" in the finished file,
// so another text here would need other numbers there.
const std::string square = "2 1 3 2 re f";
// Three rows, not four: a test adds the bottom row itself, where the text of its small fonts
// stands.
const std::string blankRows = "........\n........\n........\n";
// Rows run from the top of the page down. The rectangle covers x from 2 to 5 and y from 1 to 3 on
// a page of 8 by 4, which leaves the first and the last row blank and fills columns 2 to 4 of the
// two between them.
const std::string squarePicture = "........\n..###...\n..###...\n........\n";

// Gives each test an interpreter of its own and the way from a file's text to a result: `store`
// writes the file, `run` opens it in a job and returns what that job wrote, and `draw` adds the
// page's pixels. Calls within one test share the interpreter, so later ones also show that earlier
// files did no lasting harm.
struct PdfReader : testing::Test {
    PsInstance instance{""};
    // Taken from `instance`, which must therefore be declared first, as members are initialized in
    // the order of their declaration.
    rip_context* ctx = instance.context;
    // `run` puts this directly in front of `PDFfile`, so a value has to end with a blank, as in
    // "/user ". Without it the two words would join into one name. It stays set for later calls in
    // the same test.
    std::string password; // a name, or nothing

    void SetUp() override {
        // `put` uses up one of the two references to the dictionary and `pop` removes the other,
        // so the job leaves an empty stack.
        ASSERT_TRUE(instance.runJob("serverdict /params get dup /RepairBrokenPDF true put pop"));
        // Drops whatever the start has written, or it would stand in front of the first result
        // that a test compares.
        instance.takeOutput();
    }

    // Replaces the one file in memory that the programs open. A failed ASSERT here leaves `store`
    // alone; the caller goes on and its job then meets whatever file is there.
    void store(const std::string& pdf) {
        // Truncating matters because tests store texts of different lengths under the same name.
        // The end of a longer one would otherwise remain behind a shorter one, and a reader looks
        // for the cross-references at the end.
        ps_value file = ps_file_open(ctx, "%ram%test.pdf", mode_write | mode_create | mode_truncate);
        ASSERT_TRUE(ps_is_file(file));
        EXPECT_FALSE(failed(ps_file_write(ctx, ps_as_file(file), pdf)));
        EXPECT_FALSE(failed(ps_file_close(ctx, ps_as_file(file), false)));
        // Gives back the reference that opening the file returned; closing the file does not do
        // that.
        ps_unref(ctx, file);
    }

    // What the program writes. `pdf` is the open document in it.
    std::string run(const std::string& pdf, const std::string& program, const std::string& params = "") {
        store(pdf);
        // `params` stands before the switch for repairs. Tests that pass "/RepairBrokenPDF false"
        // so have the key twice in the dictionary, and rely on the earlier entry to hold. If
        // `PDFfile` fails, `def` isn't reached and the job's output is the error message.
        instance.runJob("<< " + params + " /RepairBrokenPDF true >> setuserparams /pdf (%ram%test.pdf) " + password +
                        "PDFfile def " + program + "\n");
        return instance.takeOutput();
    }

    // Dark pixels as '#', or what went wrong.
    std::string draw(const std::string& pdf, const std::string& page = "1", const std::string& params = "") {
        // The page goes to a raw file in memory at 72 dpi, so that a unit of the page is a pixel.
        // `page` is pasted between `pdf` and `PDFpage` and may be more than a number: "1 PDFpage
        // pdf 1" draws the page twice, a dictionary gives further settings, and a program may run
        // first if it leaves its stack as it was. `cleartomark` removes what is left over.
        std::string said = run(pdf,
                               "<< /OutputDevice (filepage;dpi=72;width=8p;height=4p;bits=8;format=vexaraw;"
                               "filename=%%ram%%page) /PageSize [8 4] >> setpagedevice mark pdf " +
                                   page + " PDFpage cleartomark showpage",
                               params);
        ps_value file = ps_file_open(ctx, "%ram%page", mode_read);
        // Without a page file the job has failed before `showpage` had its effect, and the
        // messages are the whole result.
        if (!ps_is_file(file))
            return said;
        // A header of 48 bytes, then 8 * 4 = 32 bytes of grey. The zeros count as dark, so a file
        // that is too short shows up as '#' and can't pass for a blank page.
        uint8_t data[48 + 32] = {};
        ps_file_read_some(ctx, ps_as_file(file), data, sizeof data);
        ps_unref(ctx, file);
        // A later call whose job produces no page would otherwise find this file and return the
        // old picture.
        static_cast<void>(ps_file_delete(ctx, "%ram%page"));
        for (int y = 0; y < 4; ++y) {
            // Bytes below 128 are dark. That is how colours are told apart too: pure red comes out
            // as '#', yellow and white as '.'.
            for (int x = 0; x < 8; ++x)
                said += data[48 + 8 * y + x] < 128 ? '#' : '.';
            said += '\n';
        }
        return said;
    }
};

} // namespace

TEST_F(PdfReader, findsObjectsThroughTablesAndStreams) {
    // The plain case first: a whole file with an ordinary table must draw without a message.
    EXPECT_EQ(draw(PdfText(onePage(square)).withTable()), squarePicture);

    // The page tree within an object stream.
    std::vector<std::string> objects = onePage(square);
    // The page tree and the page are copied before their places are overwritten, since they go
    // into the object stream below.
    const std::string pages = objects[1], page = objects[2];
    // Objects 2 and 3 are null as ordinary objects, so the square can appear only if the reader
    // takes the two from the stream.
    objects[1] = objects[2] = "null";
    // Pairs of object number and offset. The second object starts behind the first and a line end,
    // hence the 1: a page tree of 60 characters would give "2 0 3 61 ". The index's own size then
    // serves as /First.
    const std::string index = "2 0 3 " + std::to_string(pages.size() + 1) + " ";
    // Zero bytes are white space in PDF, so the second round must read like the first. In the
    // third, /N promises three pairs where the index holds two.
    for (const auto& [count, blank] : {std::pair{"2", ' '}, {"2", '\0'}, {"3", ' '}}) { // The last one is wrong.
        std::string written = index;
        std::replace(written.begin(), written.end(), ' ', blank);
        std::vector<std::string> all = objects;
        all.push_back(stream(std::string("/Type /ObjStm /N ") + count + " /First " + std::to_string(index.size()),
                             written + pages + "\n" + page));
        // Tells that objects 2 and 3 lie in object 5, the stream just added.
        EXPECT_EQ(draw(PdfText(all).withStream(5, {2, 3})), squarePicture) << count;
    }
}

// Updates at the end of a file replace objects; the older ones stay in the file.
TEST_F(PdfReader, newerObjectsWin) {
    // The first revision fills the whole page and the update draws the square, so the picture
    // tells which version of object 4 was used.
    PdfText pdf(onePage("0 0 8 4 re f"));
    const std::string first = pdf.withTable();
    // The "0 " behind the line end makes this find the table itself and not the end of the word
    // `startxref`, which a number of another form follows.
    const size_t previous = first.rfind("xref\n0 ");
    // The second argument is the text to start from, here the complete first revision, so the
    // update is appended to it byte by byte.
    PdfText update({}, first);
    update.add(4, stream("", square));
    // One section with one entry, for object 4. That object starts where the first revision ended,
    // so its offset is `first.size()`.
    const std::string table = "xref\n4 1\n" + digits(first.size(), 10) + " 00000 n \ntrailer\n<< /Root 1 0 R /Size 5 ";
    // The new table follows directly behind the update's object, so the size of the text up to
    // there is the offset for `startxref`.
    const std::string end = " >>\nstartxref\n" + std::to_string(update.text.size()) + "\n%%EOF\n";
    EXPECT_EQ(draw(update.text + table + "/Prev " + std::to_string(previous) + end), squarePicture);
    // Some tools leave out the update's objects when they count.
    const std::string miscounted = std::regex_replace(table, std::regex("/Size 5"), "/Size 4");
    // /Size 4 covers the numbers 0 to 3, so the entry for object 4 lies beyond it. It has to count
    // all the same, or the full page of the first revision would appear.
    EXPECT_EQ(draw(update.text + miscounted + "/Prev " + std::to_string(previous) + end), squarePicture);
    // Where the first revision ended.
    store(update.text + table + "/Prev " + std::to_string(previous) + end);
    // The operator gives the lengths of the earlier revisions. The newest one isn't listed, so
    // this file of two revisions yields one number.
    instance.runJob("(%ram%test.pdf) PDFincrementaloffsets ==\n");
    EXPECT_EQ(instance.takeOutput(), "[ " + std::to_string(first.size()) + " ] \n");
    // The same question for a first revision whose cross-references are a stream and whose update
    // is an empty table. Its answer must again be the length of the first revision.
    const std::string streamed = PdfText(onePage(square)).withStream(5, {});
    // The 10 skips "startxref" and its line end. What remains starts with the offset that becomes
    // /Prev below.
    const std::string start = streamed.substr(streamed.rfind("startxref\n") + 10);
    store(streamed + "xref\n0 0\ntrailer\n<< /Root 1 0 R /Size 6 /Prev " + start.substr(0, start.find('\n')) +
          " >>\nstartxref\n" + std::to_string(streamed.size()) + "\n%%EOF\n");
    instance.runJob("(%ram%test.pdf) PDFincrementaloffsets ==\n");
    EXPECT_EQ(instance.takeOutput(), "[ " + std::to_string(streamed.size()) + " ] \n");
    // A chain that leads back to itself ends, and what it doesn't tell is found otherwise.
    EXPECT_EQ(draw(update.text + table + "/Prev " + std::to_string(update.text.size()) + end),
              repaired + squarePicture);
}

TEST_F(PdfReader, dictionariesDoWithoutWhatIsWrongInThem) {
    // Values that are absent, surplus, malformed or not closed, and closing signs that nothing
    // opened. In each case the page's own entries must survive, without a message.
    for (const char* wrong : {"/A", "/A 1 2", "/A /B c", "/A --5", "/A [1.#INF -nan]", "/A ]", "/A }", "/A { 1", "/A )",
                              "/A <4z>", "/A R", "/A << /B >>", "/A (b) /C [ 1 2"}) {
        std::vector<std::string> objects = onePage(square);
        // The damage goes in front of the last ">>", behind the entries that the page needs. The
        // blank keeps it from joining the closing signs.
        objects[2].insert(objects[2].rfind(">>"), std::string(wrong) + " ");
        EXPECT_EQ(draw(PdfText(objects).withTable()), squarePicture) << wrong;
    }
}

TEST_F(PdfReader, aStreamWithoutItsEndDoesNotTakeInTheNextOne) {
    // Object 5 isn't named by the page; it is the bait. If the content's stream went on to the
    // next `endstream`, it would take in the operators that fill the whole page.
    const std::string good = PdfText(onePage(square, "", "", {stream("", "0 0 8 4 re f")})).withTable();
    // The first two have nine characters like the word they replace, so the table's offsets stay
    // right. The empty one moves object 5 and the table by nine bytes, so messages may precede the
    // picture there.
    for (const char* end : {"         ", "endstreXm", ""}) { // The last one moves what follows.
        std::string text = good;
        text.replace(text.find("endstream"), 9, end);
        EXPECT_TRUE(draw(text).ends_with(squarePicture)) << end;
    }
}

TEST_F(PdfReader, theWordThatEndsObjectsMayStandWithinThem) {
    for (const char* entry : {"/A (an endobj 4 endobj)", "/endobj 1", "% endobj\n"}) {
        std::vector<std::string> objects = onePage(square);
        // Position 2 is just behind the opening "<<", so the word stands in front of every entry
        // of the page. Ending the object there would lose them all.
        objects[2].insert(2, std::string(entry) + " ");
        EXPECT_EQ(draw(PdfText(objects).withTable()), squarePicture) << entry;
    }
    std::vector<std::string> commented = onePage(square);
    // Here the word stands between the dictionary and its `stream`, where a search for the
    // object's end would cut off the data.
    commented[3].insert(commented[3].find("stream"), "% no endobj yet\n");
    EXPECT_EQ(draw(PdfText(commented).withTable()), squarePicture);
    // A string without its end doesn't take in the next object.
    std::vector<std::string> objects = onePage(square);
    // The string opens in the page's dictionary and has no end there. The next closing parenthesis
    // is the one in object 4.
    objects[2].insert(objects[2].rfind(">>"), "/A (a ");
    // If the string ran on to that parenthesis, the page would take this box of one unit for its
    // own and the picture would change.
    objects[3] = stream("/A b) /MediaBox [0 0 1 1]", square);
    EXPECT_EQ(draw(PdfText(objects).withTable()), squarePicture);
}

// Readers that know no object streams take the page for free, and others find it.
TEST_F(PdfReader, aTableMayHideWhatAStreamTells) {
    std::vector<std::string> objects = onePage(square);
    // `exchange` hands over the page and leaves null in its place, so the page itself is found
    // through the object stream alone.
    const std::string page = std::exchange(objects[2], "null");
    // The index "3 0 " is four characters long, which is what /First says.
    objects.push_back(stream("/Type /ObjStm /N 1 /First 4", "3 0 " + page));
    std::string text = PdfText(objects).withStream(5, {3});
    // Still holds all the text behind `startxref`. `stoul` below reads the digits at its start and
    // stops at the line end.
    const std::string streamed = text.substr(text.rfind("startxref\n") + 10);
    std::string table = "xref\n0 6\n0000000000 65535 f \n";
    for (int number = 1; number <= 5; ++number) {
        // The line end in the pattern keeps "1 0 obj" from matching within a longer number. The 1
        // then steps over it, so the offset leads to the first digit.
        const size_t offset = text.find("\n" + std::to_string(number) + " 0 obj") + 1;
        // Object 3 is called free in the table, while the cross-reference stream that /XRefStm
        // names places it in object 5. The stream has to be asked before the table's word is
        // final.
        table += number == 3 ? "0000000000 65535 f \n" : digits(offset, 10) + " 00000 n \n";
    }
    const size_t start = text.size();
    // The table becomes the newest cross-references, as `startxref` now leads to it. The stream is
    // reached through /XRefStm only.
    text += table + "trailer\n<< /Root 1 0 R /Size 7 /XRefStm " + std::to_string(std::stoul(streamed)) +
            " >>\nstartxref\n" + std::to_string(start) + "\n%%EOF\n";
    EXPECT_EQ(draw(text), squarePicture);
}

// The first part of a linearized file names the last one's cross-references, and the last one names the first.
TEST_F(PdfReader, aLinearizedFileIsOneRevision) {
    // The two files have the same layout but for one key in the first object. With it, the /Prev
    // that points forward is part of the format; without it, the same chain is an error.
    for (const bool linearized : {true, false}) {
        const std::string trailer = "trailer\n<< /Root 1 0 R /Size 5 ", table = "xref\n";
        // The twenty bytes of an entry in use: ten digits, five for the generation, the letter,
        // blanks and the line end.
        const auto entry = [](size_t offset) { return digits(offset, 10) + " 00000 n \n"; };
        std::string text =
            "%PDF-1.7\n4 0 obj\n<< " + std::string(linearized ? "/Linearized 1" : "/Other 1") + " >>\nendobj\n";
        // Where the first table starts. Its entry for object 4 says 9, the length of the header
        // line "%PDF-1.7" with its line end.
        const size_t first = text.size();
        constexpr int width = 10;
        // The position of the digits behind /Prev, found by measuring the text that will stand
        // before them. It has to change together with the line that writes that text.
        const size_t prev = text.size() + (table + "4 1\n" + entry(9) + trailer + "/Prev ").size();
        // The place of the other table isn't known yet, so ten zeros hold its room. Filling them
        // in later moves nothing.
        text += table + "4 1\n" + entry(9) + trailer + "/Prev " + digits(0, width) + " >>\nstartxref\n0\n%%EOF\n";
        const auto objects = onePage(square);
        std::string rest = "0 4\n0000000000 65535 f \n";
        // Three of the four objects are written, as number 4 belongs to the dictionary at the
        // front. The page isn't drawn here, so its missing content does no harm.
        for (size_t i = 0; i < 3; ++i) {
            rest += entry(text.size());
            text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
        }
        // At this point the text ends where the second table will begin, which is the value that
        // the first one needs.
        text.replace(prev, width, digits(text.size(), width));
        text += table + rest + trailer + ">>\nstartxref\n" + std::to_string(first) + "\n%%EOF\n";
        // The first revision is complete here, with both of its tables. The update behind it must
        // make the answer this one number, not one for each table.
        const size_t end = text.size();
        // An empty update, whose /Prev leads to the first table, as a reader would start from the
        // front of a linearized file.
        text += table + "0 0\n" + trailer + "/Prev " + std::to_string(first) + " >>\nstartxref\n" +
                std::to_string(end) + "\n%%EOF\n";
        store(text);
        instance.runJob("{ (%ram%test.pdf) PDFincrementaloffsets == } stopped { (error) = } if\n");
        EXPECT_EQ(instance.takeOutput(), linearized ? "[ " + std::to_string(end) + " ] \n" : "error\n");
    }
}

TEST_F(PdfReader, repairsDamagedFiles) {
    const std::string good = PdfText(onePage(square)).withTable();
    // Replaces the first occurrence in a fresh copy of the good file, so the cases don't add up.
    // The text to replace has to occur.
    const auto replace = [&good](const std::string& what, const std::string& by) {
        std::string text = good;
        return text.replace(text.find(what), what.size(), by);
    };
    // The twenty bytes in front of the trailer are the table's last entry, that of object 4, the
    // page's content.
    const std::string last = good.substr(good.find("trailer") - 20, 20);
    auto withFile = onePage(square);
    // A complete file as the data of object 5, with a blank page. Once the outer table is cut off,
    // a search that took the inner objects for the file's own would lose the square.
    withFile.push_back(stream("", PdfText(onePage("")).withTable()));
    const std::string enclosing = PdfText(withFile).withTable();
    // Object 5 isn't a stream, but its text starts with operators that would fill the page if the
    // content's data reached so far.
    std::string running = PdfText(onePage(square, "", "", {"0 0 8 4 re f /Other>>"})).withTable();
    // The 51 is made up of 12 for the data, 10 for the line end and `endstream`, 8 for `endobj`
    // with its line ends, 8 for the next header and 13 for the operators up to "/Other".
    running.replace(running.find("/Length 12"), 10, "/Length 51"); // up to the name
    const std::string spread = good.substr(0, good.find("xref\n"));
    // Each case must draw the square; `said` tells what may precede it. An empty one means that
    // the reader copes without a word, while `repaired` stands for a rebuilt file. Replacements of
    // equal length, such as "/Length 02" for "/Length 12", leave the offsets in the table right,
    // so that the named damage is tested alone.
    struct {
        const char* damage;
        std::string text, said;
    } cases[] = {
        {"no table", good.substr(0, good.find("xref\n")), repaired},
        {"offset of the table", replace("startxref\n", "startxref\n9"), repaired},
        {"bytes before the header", "junk\n" + good, repaired},
        {"no header", good.substr(good.find('\n') + 1), repaired},
        {"length too small", replace("/Length 12", "/Length 02"), ""},
        {"length too small, and no table", replace("/Length 12", "/Length 02").substr(0, good.find("xref\n")),
         repaired},
        {"length too small, and no line end behind the data",
         std::regex_replace(replace("/Length 12", "/Length 11"), std::regex("\nendstream"), "endstream\n"), ""},
        {"length too large", replace("/Length 12", "/Length 99"), ""},
        {"length up to the object's end", replace("/Length 12", "/Length 22"), ""},
        {"length up to another object's end", running, ""},
        {"offset of an object", replace(last, digits(std::stoul(last) + 3, 10) + last.substr(10)), ""},
        {"an object elsewhere", replace("%PDF-1.7\n", "%PDF-1.7\n%%%%\n"), repaired},
        {"a lost line end", replace("%PDF-1.7\n", "%PDF-1.7 ").substr(0, good.find("xref\n")), repaired},
        {"no table around another file", enclosing.substr(0, enclosing.rfind("xref\n0")), repaired},
        {"comments about objects", replace("xref\n", "% not 4 0 obj null endobj\n%4 0 obj null endobj\nxref\n"),
         repaired},
        {"objects that are called free", std::regex_replace(good, std::regex("00000 n"), "00000 f"), ""},
        {"references with a wrong generation", replace("[3 0 R]", "[3 9 R]"), ""},
        {"an object at offset 0", replace(last, "0000000000" + last.substr(10)), ""},
        {"no end of a dictionary", std::regex_replace(good, std::regex(">>\nendobj"), "  \nendobj"), ""},
        {"a bracket too many", replace("/Count 1 ", "/Count 1]"), ""},
        {"no end of a stream", replace("endstream", "         "), ""},
        {"entry of an object", replace(last, "x" + last.substr(1)),
         "%%[ Warning: Could not load xref object 4 ]%%\n%%[ Attempting recovery... ]%%\n"},
        {"Size too small", replace("/Size 5", "/Size 2"), ""},
        {"a table without blanks at its line ends", std::regex_replace(good, std::regex(" \n"), "\n"), ""},
        {"a table with a shorter line", replace("65535 f \n", "65535 f\n"), ""},
        {"a table with a shorter last line", replace(" \ntrailer", "\ntrailer"), ""},
        {"a table with longer lines", std::regex_replace(good, std::regex("00000 n \n"), "00000 n \r\n"), ""},
        {"headers over several lines, and no table", std::regex_replace(spread, std::regex(" 0 obj"), "\r\n0\nobj"),
         repaired},
        {"the catalogue's number", replace("1 0 obj", "3 0 obj").substr(0, good.find("xref\n")), repaired},
        {"the catalogue's way to the pages", replace("/Pages 2", "/Pxges 2"), repaired},
        {"the catalogue, and no trailer", replace("/Catalog", "/Cxtalog").substr(0, good.find("xref\n")), repaired},
        {"an object's number", replace("trailer", "-1 0 obj\n<< >>\nendobj\ntrailer"), repaired},
        {"the end of an update",
         PdfText(onePage("")).withTable() + "4 0 obj\n" + stream("", square) + "\nendobj\nxref\n4 1\n", repaired},
        {"no damage, but comments after the end", good + "%%#PDF-BANNER\n%%Show job-id\n", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(draw(c.text), c.said + squarePicture) << c.damage;
    // The catalogue and the nodes of the page tree are known by their entries, the content only by the table.
    for (const std::string number : {"1", "2", "3", "4"}) {
        // Number 9 belongs to no object here. The other wrong number belongs to a different object
        // that exists, so two headers then claim it.
        const std::string unknown = "9 0 obj", another = number == "4" ? "3 0 obj" : "4 0 obj";
        // All of these have the seven characters of a good header, so the table still leads to the
        // right places. What stands there is a broken number, generation or keyword, or a number
        // that contradicts the table.
        for (const std::string& header : {std::string("x 0 obj"), number + " x obj", number + " 0 oxj",
                                          number + " 0 " + '\0' + "bj", unknown, another}) {
            // The line end in front anchors the search at the start of a line.
            const std::string text = replace("\n" + number + " 0 obj", "\n" + header);
            // The table is whole, and its word counts for more than the header's, so no repair is
            // announced.
            EXPECT_EQ(draw(text), squarePicture) << number << header;
            std::string shifted = text; // Its table leads to the line ends before the objects.
            // Lowers each offset in use by one, for instance 0000000009 to 0000000008. Positions
            // are looked up in `text` and changed in `shifted`, which works because ten digits
            // replace ten. The entry of object 0 ends in 'f' and is left alone.
            for (size_t at = 0; (at = text.find(" 00000 n", at + 1)) != std::string::npos;)
                shifted.replace(at - 10, 10, digits(std::stoul(text.substr(at - 10, 10)) - 1, 10));
            EXPECT_EQ(draw(shifted), squarePicture) << number << header;
            // Without the table, a content stream with a broken header can't be told from others,
            // and a header with a wrong number misleads. The remaining cases can be solved by what
            // the dictionaries hold.
            if (number != "4" && header != unknown && header != another) {
                EXPECT_EQ(draw(text.substr(0, text.find("xref\n"))), repaired + squarePicture) << number << header;
            }
        }
    }
    // Another object's header got the number of the catalogue, the page tree or the page.
    std::vector<std::string> objects = onePage(square);
    // Again the page moves into an object stream, so that both kinds of file are tried: one with
    // the page as an ordinary object and one where it is compressed.
    const std::string page = std::exchange(objects[2], "null");
    objects.push_back(stream("/Type /ObjStm /N 1 /First 4", "3 0 " + page));
    const std::string compressed = PdfText(objects).withStream(5, {3});
    for (const char* number : {"1", "2", "3"}) {
        // The false object gets a type that doesn't fit its number: a page where the catalogue or
        // the tree is due, and a font where the page is due.
        const char* type = number == std::string("3") ? "/Font" : "/Page";
        // It stands behind the real one, where an update would stand. Its position alone would
        // make it win, so the type has to decide.
        const std::string wrong = std::string("\n") + number + " 0 obj\n<< /Type " + type + " >>\nendobj\n";
        EXPECT_EQ(draw(good.substr(0, good.find("xref\n")) + wrong), repaired + squarePicture) << number;
        // Here the cut is made in front of `startxref`, so the cross-reference stream remains in
        // the file, though nothing leads to it.
        EXPECT_EQ(draw(compressed.substr(0, compressed.rfind("startxref")) + wrong), repaired + squarePicture)
            << number;
    }
    // Four characters replace "%PDF", so the offsets in the table stay right.
    EXPECT_EQ(draw("%!PS" + good.substr(4)), squarePicture); // Some old files begin so, and need no repair.
    // The program is empty, as the job ends at `PDFfile`. The whole text is compared, so the order
    // of the messages counts too.
    EXPECT_EQ(run("no such thing", ""), repaired + "%%[ Repair failed, aborting file. ]%%\n"
                                                   "%%[ Error: ioerror; OffendingCommand: PDFfile ]%%\n"
                                                   "%%[ File: %ram%test.pdf; Reason: Not a PDF file ]%%\n"
                                                   "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n");
}

// Zeros in compressed data may begin a block that goes on through the file behind it, without any sign of damage.
TEST_F(PdfReader, repairsCrossReferencesThatDamageHasMadeLonger) {
    std::string text = PdfText(onePage(square)).text;
    const size_t start = text.size();
    // With /W [1 2 1] an entry takes four bytes: the type, two for the offset and one for the
    // generation. Four zeros make the entry of object 0, which is free.
    std::string entries(4, '\0'); // The last one, of the page's content, is lost.
    // The high byte of the offset is written as 0, so these three objects have to start within the
    // first 256 bytes of the file.
    for (const char* object : {"1 0 obj", "2 0 obj", "3 0 obj"})
        entries += {1, 0, static_cast<char>(text.find(object)), 0};
    // The data begins with a stored block that claims 65535 bytes, although the entries take 16.
    // The zeros behind them read as a free entry for object 4, which loses the content. The
    // 140,000 blanks give the block enough file to run through, so its length raises no error by
    // itself.
    text += "5 0 obj\n" +
            stream("/Type /XRef /W [1 2 1] /Root 1 0 R /Size 5 /Filter /FlateDecode",
                   std::string("\x78\1\0\xff\xff\0\0", 7) + entries + std::string(9, '\0')) +
            "\nendobj\n" + std::string(140'000, ' ') + "\nstartxref\n" + std::to_string(start) + "\n%%EOF\n";
    EXPECT_EQ(draw(text), repaired + squarePicture);
}

// Some programs flush the cross-references of a form that they save, but never end the compressed data.
TEST_F(PdfReader, crossReferencesMayLackTheLastBlock) {
    std::string text = PdfText(onePage(square)).text;
    const size_t start = text.size();
    // The first entry is again four zeros, for object 0.
    std::string entries(4, '\0');
    // Unlike the test above, this one writes both bytes of the offset, since the fourth object may
    // lie beyond 255.
    for (const char* object : {"1 0 obj", "2 0 obj", "3 0 obj", "4 0 obj"})
        entries += {1, static_cast<char>(text.find(object) >> 8), static_cast<char>(text.find(object)), 0};
    // The stored block has a length of 20, written as \x14, which is exactly five entries of four
    // bytes. An empty block follows that isn't marked as the last one, and the data ends there.
    // The entries are complete, so no repair may be announced.
    text += "5 0 obj\n" +
            stream("/Type /XRef /W [1 2 1] /Root 1 0 R /Size 5 /Filter /FlateDecode",
                   std::string("\x78\1\0\x14\0\xeb\xff", 7) + entries + std::string("\0\0\0\xff\xff", 5)) +
            "\nendobj\nstartxref\n" + std::to_string(start) + "\n%%EOF\n";
    EXPECT_EQ(draw(text), squarePicture);
}

// Without a table, the objects' places in the file and in the page tree tell their numbers.
TEST_F(PdfReader, findsManyObjectsWithoutTheirHeaders) {
    // Each node has ten pages, and a content stream follows each page. That makes 2 + 40 + 800 =
    // 842 objects.
    constexpr int pages = 400, perNode = 10;
    // The empty text keeps number 2 for the root of the page tree, which can be written only when
    // its kids are known.
    std::vector<std::string> objects{"<< /Type /Catalog /Pages 2 0 R >>", ""};
    // Names an object that is still to be added: `further` counts from the last one present. With
    // two objects, `reference(1)` is "3 0 R ".
    const auto reference = [&objects](size_t further) { return std::to_string(objects.size() + further) + " 0 R "; };
    std::string nodes;
    for (int i = 0; i < pages; ++i) {
        if (i % perNode == 0) {
            const std::string node = reference(1);
            nodes += node;
            std::string kids;
            // Pages and their contents alternate behind the node, so the kids are two apart. The
            // first node is object 3 and its kids are 4, 6 and so on to 22.
            for (size_t kid = 0; kid < perNode; ++kid)
                kids += reference(2 + 2 * kid);
            objects.push_back("<< /Type /Pages /Parent 2 0 R /Count 10 /Kids [" + kids + "] >>");
        }
        // Counts back from the objects present to the current node. For the first page of a node
        // that is the last object; for the second, page and content lie between, so with 5 objects
        // the node is 5 - 2 = 3.
        const size_t node = objects.size() - 2 * static_cast<size_t>(i % perNode);
        objects.push_back("<< /Type /Page /Parent " + std::to_string(node) + " 0 R /Contents " + reference(2) + ">>");
        // A single pixel in the third row, in the column that the page's index gives modulo 8. It
        // shows which page was drawn.
        objects.push_back(stream("", std::to_string(i % 8) + " 1 1 1 re f"));
    }
    objects[1] = "<< /Type /Pages /Count 400 /MediaBox [0 0 8 4] /Kids [" + nodes + "] >>";
    // Breaks the header of each object that contains `damaged`, and can write the objects in
    // falling order. An empty `damaged` is found in all of them.
    const auto write = [&](bool reversed, const char* damaged) {
        std::string text = "%PDF-1.7\n";
        for (size_t i = 0; i < objects.size(); ++i) {
            // With 842 objects, the reversed file starts with number 842 and ends with 1.
            const size_t number = reversed ? objects.size() - i : i + 1;
            const std::string& object = objects[number - 1];
            text += std::to_string(number) + (object.find(damaged) == std::string::npos ? " 0 obj\n" : " 0 oxj\n") +
                    object + "\nendobj\n";
        }
        return text;
    };
    // The blank in the first entry matters: "/Type /Page " hits the pages alone, "/Type /Pages"
    // the nodes, and "/Type /Page" without the blank both. "/Length" hits the content streams.
    for (const char* damaged : {"/Type /Page ", "/Type /Pages", "/Type /Page", "/Length", ""}) {
        for (const bool reversed : {false, true}) {
            if (reversed && !*damaged)
                continue; // Nothing tells the order then.
            const std::string text = write(reversed, damaged);
            EXPECT_EQ(run(text, "pdf PDFpagecount =="), repaired + "400 \n") << damaged << reversed;
            // The first page, one from the middle and one near the end. Their pixels are in the
            // columns 0, 250 % 8 = 2 and 398 % 8 = 6, so a mix-up between them is seen.
            for (const int page : {0, 250, 398}) {
                std::string row = "........\n";
                row[static_cast<size_t>(page % 8)] = '#';
                EXPECT_EQ(draw(text, std::to_string(page + 1)), repaired + "........\n........\n" + row + "........\n")
                    << damaged << reversed << page;
            }
        }
    }
}

TEST_F(PdfReader, nodesWithoutTheirHeadersMayNameImpossibleNumbers) {
    const struct {
        const char *header, *reference, *damaged;
    } cases[] = {
        {"\n3 0 obj", "/Parent 2 0 R", "/Parent 2147483647 0 R"},
        {"\n2 0 obj", "/Kids [3 0 R", "/Kids [2147483647 0 R 3 0 R"},
    };
    for (const auto& c : cases) {
        std::string text = PdfText(onePage(square)).text;
        // First the header is broken, so the object's number has to be worked out from its
        // neighbours; then a reference gets the largest value of a 32-bit int. In the second case
        // the real kid still follows the impossible one.
        for (const auto& [from, to] : {std::pair(c.header, "\n9 0 oxj"), {c.reference, c.damaged}}) {
            const size_t at = text.find(from);
            // A pattern that isn't in the text would make `replace` throw, so the test stops here
            // with the text in its message.
            ASSERT_NE(at, text.npos) << from << text;
            text.replace(at, std::strlen(from), to);
        }
        EXPECT_EQ(draw(text), repaired + squarePicture) << c.damaged;
    }
}

// Writers often add the page tree last, where the end of a download that was cut off would have been.
TEST_F(PdfReader, showsThePagesOfAFileWithoutAPageTree) {
    const std::string box = "/MediaBox [0 0 8 4] ";
    // The parent 99 isn't in the file, which is the point of the test. The page therefore has its
    // own box, as there is nothing to inherit from.
    const std::string first = "<< /Type /Page /Parent 99 0 R /Contents 3 0 R " + box + ">>";
    const std::string second = "<< /Type /Page /Parent 99 0 R /Contents 4 0 R " + box + ">>";
    const std::string fill = stream("", "0 0 8 4 re f"), one = stream("", square);
    const std::string all = "########\n########\n########\n########\n";
    // Index of an object stream that holds both pages as objects 7 and 8. One blank parts them,
    // hence the 1 in the second offset.
    const std::string pair = "7 0 8 " + std::to_string(first.size() + 1) + " ";
    const std::string packed =
        stream("/Type /ObjStm /N 2 /First " + std::to_string(pair.size()), pair + first + " " + second);
    const std::string catalog = "<< /Type /Catalog /Pages 99 0 R >>";
    // In each file the contents are objects 3 and 4, whatever the numbers of the pages. The second
    // one has a catalogue and writes `first` last; the third has its pages in an object stream and
    // keeps object 2 only to leave the numbers as they are.
    const std::vector<std::string> files[] = {
        {first, second, fill, one}, {catalog, second, fill, one, first}, {packed, "null", fill, one}};
    for (const auto& objects : files) {
        const std::string text = PdfText(objects).text;
        // Without a tree, the pages come in the order of the file, so in the file with the
        // catalogue the second page is the first to be found.
        const bool isReversed = objects[0] == catalog;
        EXPECT_EQ(run(text, "pdf PDFpagecount =="), repaired + "2 \n") << text;
        EXPECT_EQ(draw(text, isReversed ? "2" : "1"), repaired + all) << text;
        EXPECT_EQ(draw(text, isReversed ? "1" : "2"), repaired + squarePicture) << text;
    }
}

// The pages have the order of the tree then, not that of the file.
TEST_F(PdfReader, findsACompressedCatalogWithoutATrailer) {
    const std::string catalog = "<< /Type /Catalog /Pages 9 0 R >> ";
    // The kids are listed as 2 and then 1, against their order in the file. The first page is
    // therefore object 2, whose content is the square.
    const std::string tree = "<< /Type /Pages /Count 2 /MediaBox [0 0 8 4] /Kids [2 0 R 1 0 R] >>";
    // `catalog` ends with a blank of its own, so its size is the tree's offset and no 1 is added.
    const std::string places = "8 0 9 " + std::to_string(catalog.size()) + " ";
    const std::string packed =
        stream("/Type /ObjStm /N 2 /First " + std::to_string(places.size()), places + catalog + tree);
    const std::string page = "<< /Type /Page /Parent 9 0 R /Contents ";
    const std::string text =
        PdfText({page + "3 0 R >>", page + "4 0 R >>", stream("", "0 0 8 4 re f"), stream("", square), packed}).text;
    EXPECT_EQ(draw(text), repaired + squarePicture);
}

// Each object here goes on to the end of its stream. To read them all would take an hour.
TEST_F(PdfReader, theSearchForPagesEnds) {
    constexpr int objects = 20'000;
    std::string places;
    // Object 100 starts at offset 20000 and each later one a character earlier, so each begins at
    // another bracket of the long row.
    for (int i = 0; i < objects; ++i)
        places += std::to_string(100 + i) + ' ' + std::to_string(objects - i) + ' ';
    // One bracket more than there are objects. None of them is closed, so each array goes on to
    // the end of the data.
    std::string data = places + std::string(objects + 1, '[');
    // Two million characters behind the brackets. Reading them for each of the 20,000 objects
    // would mean 40 thousand million characters.
    for (int i = 0; i < 1'000'000; ++i)
        data += "1 ";
    const std::string keys = "/Type /ObjStm /N " + std::to_string(objects) + " /First " + std::to_string(places.size());
    // The file has no page. What counts is that the job comes to its end with an error in
    // reasonable time.
    EXPECT_NE(run(PdfText({stream(keys, data)}).text, "pdf PDFpagecount ==").find("Error"), std::string::npos);
}

// A document whose objects are gone would only bewilder the program.
TEST_F(PdfReader, documentsDoNotOutliveTheirMemory) {
    // `exch` puts the save object on top, with the new document below it on the stack. PostScript
    // refuses a `restore` while the stack holds something made since the `save`, and that must
    // apply to documents as well.
    EXPECT_EQ(run(PdfText(onePage(square)).withTable(),
                  "{ save (%ram%test.pdf) PDFfile exch restore } stopped = $error /errorname get ="),
              "true\ninvalidrestore\n");
}

TEST_F(PdfReader, patternsLeaveNothingBehind) {
    // A tiled cell that the page uses, so the reader has to prepare a pattern on top of the page
    // itself.
    const std::string cell =
        stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 1 1] /XStep 2 /YStep 2", "0 0 1 1 re f");
    const std::string pdf =
        PdfText(onePage("/Pattern cs /P scn " + square, "/Pattern << /P 5 0 R >>", "", {cell})).withTable();
    // `used` draws the page between `save` and `restore` and leaves the amount of memory in use,
    // the second of the three numbers from `vmstatus`. The first run may fill caches that stay, so
    // its number is dropped; the next two must be equal.
    EXPECT_EQ(run(pdf, "<< /OutputDevice (filepage;dpi=72;bits=8;width=8p;height=4p;format=discard) >> setpagedevice "
                       "/used { save mark pdf 1 PDFpage cleartomark showpage restore vmstatus pop exch pop } def "
                       "used pop used used eq ="),
              "true\n");
}

// Made with qpdf, but for the one without the file identifier: the square, with the passwords "user" and "owner".
TEST_F(PdfReader, opensEncryptedFiles) {
    for (const char* name : {"rc4-40", "no-id", "rc4-128", "aes-128", "aes-256"}) {
        const std::string text = platform::read_bytes(std::string("tests/pdf/") + name + ".pdf");
        // Both passwords have to open each file. The loop leaves the second one set, and the
        // checks of the key lengths below go on with it.
        for (const char* given : {"/user ", "/owner "}) {
            password = given;
            EXPECT_EQ(draw(text), squarePicture) << name << given;
        }
        // Eleven blanks or a wrong number take the place of an entry such as "/Length 128". All
        // have eleven characters, so nothing in the file moves.
        for (const char* length : {"           ", "/Length 135"}) // The lengths of these keys go without saying.
            if (std::string other = text; std::string_view(name).starts_with("aes")) {
                // The name without its first four characters is the key's length: "aes-128" gives
                // "128".
                const size_t at = text.find("/Length " + std::string(name + 4));
                ASSERT_NE(at, text.npos) << name;
                EXPECT_EQ(draw(other.replace(at, 11, length)), squarePicture) << name << length;
            }
        password = "/wrong ";
        // Fifty characters are enough to see the kind of error and the operator, and leave the
        // rest of the messages open.
        EXPECT_EQ(draw(text).substr(0, 50), "%%[ Error: invalidaccess; OffendingCommand: PDFfil") << name;
    }
}

// There is nothing to decrypt in a stream without data. With this object's key, the line end behind `stream` would open
// a string, which hides all that follows.
TEST_F(PdfReader, emptyStreamsOfEncryptedFilesStayEmpty) {
    password = "/user ";
    std::string text = platform::read_bytes("tests/pdf/rc4-128.pdf");
    // Another digit in front of the offset makes it lead elsewhere, so the file is rebuilt and the
    // objects added below are found without a table.
    text.replace(text.rfind("startxref\n"), 10, "startxref\n9");
    // The second object replaces the page by one whose contents are the empty stream followed by
    // the old content. If the empty one yielded any text, that would come before the square's
    // operators.
    text += "84 0 obj\n" + stream("", "") +
            "\nendobj\n3 0 obj\n<< /Type /Page /Parent 2 0 R /Contents [84 0 R 4 0 R]"
            " >>\nendobj\n";
    EXPECT_EQ(draw(text), repaired + squarePicture);
}

TEST_F(PdfReader, damageDoesNotHideThatAFileIsEncrypted) {
    password = "/user ";
    const struct {
        const char *name, *found, *damaged;
    } cases[] = {
        {"aes-128", "trailer <<", "trXiler <<"},           {"aes-128", "trailer <<", "trXiler x["},
        {"aes-128", "5 0 obj\n<< /CF", "5 0 oXj\n<< /CF"}, {"aes-256", "/Type /XRef", "/Txpe /XRef"},
        {"aes-256", "<< /Type /XRef", "X< /Type /XRef"},
    };
    for (const auto& c : cases) {
        std::string text = platform::read_bytes(std::string("tests/pdf/") + c.name + ".pdf");
        const size_t at = text.find(c.found);
        ASSERT_NE(at, text.npos) << c.found;
        text.replace(at, strlen(c.found), c.damaged);
        // The damage above alone might not matter while the offset is good. This sends the reader
        // on a search, in which it still has to find the way to the key.
        text.replace(text.rfind("startxref\n"), 10, "startxref\n9");
        EXPECT_EQ(draw(text), repaired + squarePicture) << c.damaged;
    }
    // Here all else is whole: the key itself is damaged, or leads nowhere.
    for (const char* name : {"aes-128", "aes-256"}) {
        std::string text = platform::read_bytes(std::string("tests/pdf/") + name + ".pdf");
        // One letter changes, so the offsets hold. The reader gets to the file through its
        // cross-references, finds no key there, and has to recognize it elsewhere without a
        // repair.
        text.replace(text.find("/Encrypt "), 9, "/Encrzpt ");
        EXPECT_EQ(draw(text), squarePicture) << name;
        // Ten characters are replaced where the name and its blank have nine. The tenth is the
        // first digit of the object's number, which becomes a 9 and leads to no such object.
        text.replace(text.find("/Encrzpt "), 10, "/Encrypt 9");
        EXPECT_EQ(draw(text), repaired + squarePicture) << name;
    }
}

TEST_F(PdfReader, coloursDoWithoutTheirProfile) {
    // Yellow counts as light and the square is black, so the expected picture appears only if both
    // colours come out about right.
    const std::string yellowThenBlack = "/C cs 1 1 0 sc 0 0 8 4 re f 0 0 0 sc " + square;
    // When the entry isn't usable, `cs` is reported, and the operators behind it still have to
    // draw the same picture.
    const std::string told = "%%[ Warning: PDF operator cs ignored: typecheck ]%%\n";
    const struct {
        const char *space, *profile;
        std::string said;
    } cases[] = {
        {"[/ICCBased 5 0 R]", "<< /N 3 >>", ""},
        {"[/ICCBased 5 0 R]", "null", told},
        {"5 0 R", "null", told},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            draw(PdfText(onePage(yellowThenBlack, "/ColorSpace << /C " + std::string(c.space) + " >>", "", {c.profile}))
                     .withTable()),
            c.said + squarePicture)
            << c.space << c.profile;
}

// The amount of data, or of entries in the palette, tells how many components the colours have.
TEST_F(PdfReader, imagesDoWithoutTheirProfile) {
    // Two pixels, white and then black, with one, three or four bytes each. The image has two
    // pixels, so 2, 6 and 8 bytes of data tell the number of components.
    const std::string gray("\xFF\0", 2), rgb("\xFF\xFF\xFF\0\0\0", 6), cmyk("\0\0\0\0\0\0\0\xFF", 8);
    const std::string indices("\0\1", 2), blank = blankRows + "........\n";
    // Object 9 doesn't exist in these files. 14 bytes for two pixels would mean seven components,
    // which fits no colour space, so that image stays away. A palette with the highest index 1 has
    // two entries: 2, 6 or 8 bytes give one, three or four components for each.
    const struct {
        const char* space;
        std::string data;
        bool isDrawn;
    } cases[] = {
        {"[/ICCBased 9 0 R]", gray, true},
        {"[/ICCBased 9 0 R]", rgb, true},
        {"[/ICCBased 9 0 R]", cmyk, true},
        {"9 0 R", rgb, true},
        {"[/ICCBased 9 0 R]", cmyk + rgb, false},
        {"[/Indexed [/ICCBased 9 0 R] 1 <FF00>]", indices, true},
        {"[/Indexed [/ICCBased 9 0 R] 1 <FFFFFF000000>]", indices, true},
        {"[/Indexed 9 0 R 1 <0000000000000099>]", indices, true},
    };
    for (const auto& c : cases) {
        const std::string image = stream(
            "/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace " + std::string(c.space), c.data);
        // The matrix stretches the image over the whole page, so each pixel is four columns wide.
        const std::string drawn =
            draw(PdfText(onePage("8 0 0 4 0 0 cm /X Do", "/XObject << /X 5 0 R >>", "", {image})).withTable());
        // The last 36 characters are the picture: four rows of eight pixels and a line end.
        // Messages in front of it are allowed.
        EXPECT_EQ(drawn.substr(drawn.size() - 36), c.isDrawn ? "....####\n....####\n....####\n....####\n" : blank)
            << c.space << c.data.size() << drawn;
    }
}

TEST_F(PdfReader, contentGoesOnBehindStrayDelimiters) {
    // The damage precedes the operators of the square. Messages may come first, but the square
    // must follow, so what is open or surplus mustn't swallow the numbers behind it.
    for (const std::string damage : {"} { ", "/P << /MCID 0 BDC ", "[(a) 1 (b) TJ ", "<1x> "})
        EXPECT_TRUE(draw(PdfText(onePage(damage + square)).withTable()).ends_with(squarePicture)) << damage;
}

TEST_F(PdfReader, numbersMayHaveExponents) {
    // The numbers amount to 2 1 3 2. With a hundred line ends behind them, they no longer lie
    // close to the end of the data, so both ways of reading are tried.
    const std::string content = "2.0e0 1 3 20E-1 re f", more(100, '\n'); // The end of a stream is read with more care.
    for (const std::string& text : {content, content + more})
        EXPECT_EQ(draw(PdfText(onePage(text)).withTable()), squarePicture);
    // The matrix moves the form by 2e0 = 2 and 10e-1 = 1, which puts its rectangle of 3 by 2 where
    // the square belongs.
    const std::string form = stream("/Subtype /Form /BBox [0 0 8 4] /Matrix [1 0 0 1 2e0 10e-1]", "0 0 3 2 re f");
    EXPECT_EQ(draw(PdfText(onePage("/A Do", "/XObject << /A 5 0 R >>", "", {form})).withTable()), squarePicture);
}

TEST_F(PdfReader, lineStylesMayHaveDecimals) {
    // Cap style 2 lengthens a line by half its width at both ends. The line from x 3 to 4, 2 wide,
    // so covers x from 2 to 5 and y from 1 to 3. With another cap it would be one column wide.
    EXPECT_EQ(draw(PdfText(onePage("2.0 J 2 w 3 2 m 4 2 l S")).withTable()), squarePicture);
}

TEST_F(PdfReader, findsTheResourcesOfAKindThatIsGivenTwice) {
    const auto form = [](const std::string& content) { return stream("/Subtype /Form /BBox [0 0 8 4]", content); };
    // Object 5 draws the square and object 6 fills the page. Object 7 is a dictionary whose A is
    // the wrong form, and object 8 one whose A is the right one. The picture thus tells which
    // entry was used.
    for (const char* resources : {
             "/XObject << /B 6 0 R >> /XObject << /A 5 0 R >>",
             "/XObject << /A 5 0 R >> /XObject << /B 6 0 R >>",
             "/XObject << /A 6 0 R >> /XObject << /B 6 0 R >> /XObject << /A 5 0 R >>", // the last one counts
             // Object 7 has another A.
             "/XObject 7 0 R /XObject << /A 5 0 R >>",
             "/XObject << /B 6 0 R >> /XObject 8 0 R",
             "/XObject 8 0 R /XObject << /B 6 0 R >>",
             "/XObject 7 0 R /XObject 8 0 R",
         })
        EXPECT_EQ(draw(PdfText(onePage("/A Do", resources, "",
                                       {form(square), form("0 0 8 4 re f"), "<< /A 6 0 R >>", "<< /A 5 0 R >>"}))
                           .withTable()),
                  squarePicture)
            << resources;
}

// To copy what was joined for each further dictionary would take minutes.
TEST_F(PdfReader, resourcesMayBeGivenThousandsOfTimes) {
    std::string resources;
    // The name that the page uses is A0, from the very first dictionary, so it has to survive all
    // that are joined to it later.
    for (int i = 0; i < 50'000; ++i)
        resources += "/XObject << /A" + std::to_string(i) + " 5 0 R >> ";
    const std::string form = stream("/Subtype /Form /BBox [0 0 8 4]", square);
    EXPECT_EQ(draw(PdfText(onePage("/A0 Do", resources, "", {form})).withTable()), squarePicture);
}

TEST_F(PdfReader, streamsMayHaveTheShortKeysOfInlineImages) {
    auto objects = onePage("");
    // The data is the text of `square` in hexadecimal. If the short names for the filter weren't
    // known, the digits would be read as operators.
    objects[3] = stream("/F /AHx", "322031203320322072652066>");
    EXPECT_EQ(draw(PdfText(objects).withTable()), squarePicture);
}

TEST_F(PdfReader, pagesInheritFromTheTree) {
    // The pages in the order of the tree are objects 5, 6 and 4. Object 5 has its own box with
    // corners in unusual order, object 6 has nothing of its own, and object 4 has an empty crop
    // box and a unit of 2.
    const std::string pdf =
        PdfText({"<< /Pages 2 0 R >>",
                 "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 3 /MediaBox [0 0 20 10] /Rotate 450 >>",
                 "<< /Type /Pages /Kids [5 0 R 6 0 R] /Count 2 /Parent 2 0 R /CropBox [1 2 3 4] >>",
                 "<< /Type /Page /Parent 2 0 R /CropBox [5 5 5 5] /UserUnit 2 /Rotate 90 >>",
                 "<< /Type /Page /Parent 3 0 R /MediaBox [9 8 -7 -6.5] >>", "<< /Type /Page /Parent 3 0 R >>"})
            .withTable();
    // With floating point switched off, -6.5 comes out as -7, and the corners keep their order.
    // The rotation of 450 is passed on as it is. For the third page, the unit doubles the box to
    // 40 by 20, and the empty crop box gives way to the page's box.
    EXPECT_EQ(run(pdf,
                  "pdf PDFpagecount = "
                  "1 1 3 { dup pdf exch PDFpagebbox 4 array astore == dup pdf exch PDFpagecropbox 4 array astore "
                  "== pdf exch PDFpagerotation = } for",
                  "/FloatingPointPDFBBoxes false"),
              "3\n[ 9 8 -7 -7 ] \n[ 1 2 3 4 ] \n450\n[ 0 0 20 10 ] \n[ 1 2 3 4 ] \n450\n"
              "[ 0 0 40 20 ] \n[ 0 0 40 20 ] \n90\n");
    // There are three pages, so the fourth is out of range.
    EXPECT_EQ(run(pdf, "{ pdf 4 PDFpagebbox } stopped = $error /errorname get ="), "true\nrangecheck\n");
}

// Content is drawn with prepared copies, so the page tree and images keep their entries.
TEST_F(PdfReader, resourcesMayNameWhatHasAnotherUse) {
    // An image of one black pixel, stretched to 3 by 2 and moved to (2, 1), gives the square.
    const std::string image = "q 3 0 0 2 2 1 cm /I Do Q",
                      dot = stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray",
                                   std::string(1, '\0'));
    // Object 2 is the page tree and object 5 the image. Each is also named as a colour space, a
    // shading or both, for which the reader would prepare something else. The page is drawn twice,
    // so the second time shows whether the first one changed them.
    for (const std::string resources :
         {"/ColorSpace 2 0 R /XObject << /I 5 0 R >>", "/Shading 2 0 R /XObject << /I 5 0 R >>",
          "/Shading << /S 5 0 R >> /XObject << /I 5 0 R >>"})
        EXPECT_EQ(draw(PdfText(onePage(image, resources, "", {dot})).withTable(), "1 PDFpage pdf 1"), squarePicture)
            << resources;
    EXPECT_EQ(draw(PdfText(onePage(square, "/XObject 2 0 R")).withTable(), "1 PDFpage pdf 1"), squarePicture);
}

TEST_F(PdfReader, findsThePagesBehindADamagedOne) {
    // Two trees with the same three pages, flat in one and with a node in the other. The first
    // page is not a dictionary, but it keeps its place in the count.
    for (const std::string kids : {"3 0 R 4 0 R 4 0 R", "3 0 R 5 0 R"}) {
        const std::string pdf =
            PdfText({"<< /Pages 2 0 R >>", "<< /Type /Pages /Kids [" + kids + "] /Count 3 >>", "] /Page",
                     "<< /Type /Page /MediaBox [0 0 8 4] >>", "<< /Type /Pages /Kids [4 0 R 4 0 R] /Count 2 >>"})
                .withTable();
        // The third page is asked for first, so the search has to pass the damaged one. Asking for
        // that one itself is an error, which the job catches.
        EXPECT_EQ(run(pdf, "pdf 3 PDFpagebbox 4 array astore == { pdf 1 PDFpagebbox } stopped { (lost) = } if"),
                  "[ 0 0 8 4 ] \nlost\n")
            << kids;
    }
}

TEST_F(PdfReader, pagesAreFoundAfterARestore) {
    // Two nodes with two pages each. The pages have heights from 1 to 4, so the last number of a
    // page's box is also its number.
    std::vector<std::string> objects{"<< /Pages 2 0 R >>", "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 4 >>",
                                     "<< /Type /Pages /Kids [5 0 R 6 0 R] /Count 2 >>",
                                     "<< /Type /Pages /Kids [7 0 R 8 0 R] /Count 2 >>"};
    for (const char* height : {"1", "2", "3", "4"})
        objects.push_back(std::string("<< /Type /Page /MediaBox [0 0 8 ") + height + "] >>");
    // The lookups between `save` and `restore` may make the reader remember nodes of the tree in
    // memory that is then given back. The hundred dictionaries are there to reuse that memory, so
    // a stale reference would show in the two lookups behind them.
    EXPECT_EQ(run(PdfText(objects).withTable(), "/height { pdf exch PDFpagebbox = pop pop pop } def "
                                                "save 1 height 3 height restore 100 { 10 dict pop } repeat "
                                                "4 height 2 height"),
              "1\n3\n4\n2\n");
}

TEST_F(PdfReader, countsThePagesOfATreeThatDoesNotTell) {
    auto objects = onePage(square);
    // The root has no /Count. Its kids are a node, object 5, and the pages 6 and 3.
    objects[1] = "<< /Type /Pages /Kids [5 0 R 6 0 R 3 0 R] /MediaBox [0 0 8 4] >>";
    objects.push_back("<< /Type /Pages /Parent 2 0 R /Kids [7 0 R 7 0 R 8 0 R] >>");
    objects.insert(objects.end(), 3, "<< /Type /Page /Parent 2 0 R >>");
    // Object 8 gets a box of its own to mark it. The node lists page 7 twice and then page 8, so
    // page 8 is the third of five.
    objects[7] = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] >>";
    const std::string pdf = PdfText(objects).withTable();
    // A page that is listed twice comes twice.
    EXPECT_EQ(run(pdf, "pdf PDFpagecount = pdf 3 PDFpagebbox 4 array astore =="), "5\n[ 0 0 9 9 ] \n");
}

// In long files not every page is read to be counted.
TEST_F(PdfReader, aNodeOfALongFileThatCountsItsKidsHidesNoPages) {
    // Together with the second node's five pages, these make 1003, enough for the reader to trust
    // counts instead of reading each page.
    std::string many;
    for (int i = 0; i < 998; ++i)
        many += "4 0 R ";
    // Object 5 says 3, which is the number of its kids. One of these is a node with three pages,
    // so the true number is 1 + 3 + 1 = 5. The root's 1003 is right: 998 and 5.
    const std::string pdf =
        PdfText({"<< /Pages 2 0 R >>", "<< /Type /Pages /Kids [3 0 R 5 0 R] /Count 1003 >>",
                 "<< /Type /Pages /Kids [" + many + "] /Count 998 >>", "<< /Type /Page /MediaBox [0 0 8 1] >>",
                 "<< /Type /Pages /Kids [4 0 R 6 0 R 7 0 R] /Count 3 >>",
                 "<< /Type /Pages /Kids [4 0 R 4 0 R 4 0 R] /Count 3 >>", "<< /Type /Page /MediaBox [0 0 8 2] >>"})
            .withTable();
    // The last page is object 7, with the height 2. It would be out of reach if the wrong count of
    // object 5 were believed.
    EXPECT_EQ(run(pdf, "pdf PDFpagecount = pdf 1003 PDFpagebbox = pop pop pop"), "1003\n2\n");
}

TEST_F(PdfReader, aNodeThatHoldsItselfHidesNoPages) {
    // Object 3 lists itself and its parent between two pages. Skipping both leaves the pages 4 and
    // 6, then 5 from the root, with the heights 1, 2 and 3.
    const std::string pdf =
        PdfText({"<< /Pages 2 0 R >>", "<< /Type /Pages /Kids [3 0 R 5 0 R] /Count 3 >>",
                 "<< /Type /Pages /Kids [4 0 R 3 0 R 2 0 R 6 0 R] /Count 2 >>", "<< /Type /Page /MediaBox [0 0 8 1] >>",
                 "<< /Type /Page /MediaBox [0 0 8 3] >>", "<< /Type /Page /MediaBox [0 0 8 2] >>"})
            .withTable();
    EXPECT_EQ(run(pdf, "pdf PDFpagecount = 1 1 3 { pdf exch PDFpagebbox = pop pop pop } for"), "3\n1\n2\n3\n");
}

// The number 0 stands for no object, so a loop through one that has it went unnoticed.
TEST_F(PdfReader, noObjectHasTheNumberZero) {
    // Object 0 is a node whose only kid is itself, and the real page comes after it. The text has
    // no table, so the objects are found by a search and the repair is announced.
    const std::string pdf = "%PDF-1.4\n"
                            "1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj\n"
                            "2 0 obj << /Type /Pages /Kids [0 0 R 3 0 R] >> endobj\n"
                            "0 0 obj << /Type /Pages /Kids [0 0 R] >> endobj\n"
                            "3 0 obj << /Type /Page /MediaBox [0 0 8 4] >> endobj\n"
                            "trailer << /Root 1 0 R /Size 4 >>\n";
    EXPECT_EQ(run(pdf, "pdf PDFpagecount = pdf 1 PDFpagebbox = pop pop pop"), repaired + "1\n4\n");
}

TEST_F(PdfReader, findsAllPagesOfADeepTree) {
    // Each node has a page and the node with all that follow.
    constexpr int pages = 400;
    // With and without counts: with them, the reader can pass over branches; without them, it has
    // to go down through all 400 levels to know how many pages there are.
    for (const bool tells : {true, false}) {
        std::vector<std::string> objects{"<< /Type /Catalog /Pages 2 0 R >>"};
        for (int i = 0; i < pages; ++i) {
            // Nodes have the even numbers from 2, and a node's page has the next number. The last
            // node has no successor, so its second kid is left out.
            const int node = 2 + 2 * i;
            objects.push_back("<< /Type /Pages /Kids [" + std::to_string(node + 1) + " 0 R" +
                              (i + 1 < pages ? " " + std::to_string(node + 2) + " 0 R" : "") + "]" +
                              (tells ? " /Count " + std::to_string(pages - i) : "") + " >>");
            objects.push_back("<< /Type /Page /MediaBox [0 0 8 " + std::to_string(i + 1) + "] >>");
        }
        // The order jumps from the first page to the last ones and back to the middle, so a
        // position remembered from one lookup can't serve the next unchanged. A page's height is
        // its number.
        EXPECT_EQ(run(PdfText(objects).withTable(), "pdf PDFpagecount = [ 1 399 400 200 ] "
                                                    "{ pdf exch PDFpagebbox = pop pop pop } forall"),
                  "400\n1\n399\n400\n200\n");
    }
}

TEST_F(PdfReader, drawsContent) {
    // Each content runs on a page of its own. Some pairs belong together: a surplus `Q` must be
    // harmless, a path survives `q` and `Q`, and the inner EMC in the optional content may close
    // only /X, so that the second fill stays hidden too.
    const struct {
        const char *content, *picture;
    } cases[] = {
        // paths and clips
        {"0 0 8 4 re 2 1 4 2 re f*", "########\n##....##\n##....##\n########\n"},
        {"0 0 4 4 re W n 0 0 8 2 re f", "........\n........\n####....\n####....\n"},
        {"1 0 3 4 re W f 0 0 8 2 re f", ".###....\n.###....\n.###....\n.###....\n"},
        {"0 w 1 1 m 7 1 l 7 3 l b", "......##\n...#####\n.#######\n........\n"},
        // q and Q keep colours and matrices, and leave the path alone
        {"q 1 g 1 0 0 1 4 0 cm Q 0 0 2 2 re f", "........\n........\n##......\n##......\n"},
        {"q 0 0 2 2 re Q f", "........\n........\n##......\n##......\n"},
        {"Q 2 0 0 2 2 0 cm 0 0 1 1 re f", "........\n........\n..##....\n..##....\n"},
        // colours
        {"1 0 0 rg 0 0 2 4 re f 0 0 0 0 k 2 0 2 4 re f 0 0 0 1 k 4 0 1 4 re f",
         "##..#...\n##..#...\n##..#...\n##..#...\n"},
        // unknown operators within BX and EX
        {"BX 1 2 foo (x) bar EX 0 0 2 2 re f", "........\n........\n##......\n##......\n"},
        // forms, by way of their box and matrix
        {"/F Do", "........\n........\n..##....\n..##....\n"},
        {"/G gs /F Do", "........\n........\n..##....\n..##....\n"},
        // optional content that is switched off
        {"/OC /Off BDC /X BMC 0 0 8 4 re f EMC 0 0 8 4 re f EMC 0 0 1 1 re f",
         "........\n........\n........\n#.......\n"},
        {"/OC /On BDC 0 0 1 1 re f EMC", "........\n........\n........\n#.......\n"},
        {"/OpenEnd Do 0 0 1 1 re f", "........\n........\n........\n#.......\n"},
    };
    for (const auto& c : cases) {
        // /G holds a key that no reader knows beside a line width and an opacity. /Off and /On are
        // the layers, of which the catalogue below switches the first off.
        auto objects = onePage(c.content, "/XObject << /F 5 0 R /OpenEnd 8 0 R >> "
                                          "/ExtGState << /G << /LW 3 /ca 0.5 /Foo 1 >> >> "
                                          "/Properties << /Off 6 0 R /On 7 0 R >>");
        objects[0] = "<< /Pages 2 0 R /OCProperties << /OCGs [6 0 R 7 0 R] /D << /OFF [6 0 R] >> >> >>";
        // The box of one unit is doubled and moved to x 2, so the form covers 2 by 2 pixels. Its
        // rectangle is far larger and has to be clipped.
        objects.push_back(
            stream("/Type /XObject /Subtype /Form /BBox [0 0 1 1] /Matrix [2 0 0 2 2 0]", "0 0 9 9 re f"));
        objects.push_back("<< /Type /OCG /Name (a) >>");
        objects.push_back("<< /Type /OCG /Name (b) >>");
        // This form opens hidden content and never closes it. The hiding has to end with the form,
        // or what the page draws behind it would be lost.
        objects.push_back(stream("/Type /XObject /Subtype /Form /BBox [0 0 8 4]", "/OC /Off BDC 0 0 8 4 re f"));
        EXPECT_EQ(draw(PdfText(objects).withTable()), c.picture) << c.content;
    }
}

TEST_F(PdfReader, inksWhoseFunctionFailsArePaintedInTheFirstColourOfTheirAlternate) {
    // The function takes one value and tries to remove two, so it fails. White is set first, so
    // the black of the square can't be left over from an earlier colour; it is the first colour of
    // the grey space.
    EXPECT_EQ(draw(PdfText(onePage("1 g /Ink cs 0.5 scn " + square,
                                   "/ColorSpace << /Ink [/Separation /Blue /DeviceGray 5 0 R] >>", "",
                                   {stream("/FunctionType 4 /Domain [0 1] /Range [0 1]", "{ pop pop }")}))
                       .withTable()),
              squarePicture);
}

TEST_F(PdfReader, operatorsOfAFormTakeNoOperandFromItsCaller) {
    // Each name needs an operand, and the form gives it none. The caller's /F must be gone by
    // then: with it, `Do` would call the form again, and the other two would pass without the
    // warning.
    for (const std::string name : {"BMC", "ri", "Do"})
        EXPECT_EQ(draw(PdfText(onePage("/F Do", "/XObject << /F 5 0 R >>", "",
                                       {stream("/Subtype /Form /BBox [0 0 8 4]", name + " " + square)}))
                           .withTable()),
                  "%%[ Warning: PDF operator " + name + " ignored: typecheck ]%%\n" + squarePicture);
}

// Read as content, the samples of a photograph are millions of unknown names. Those of this one would fill the page.
TEST_F(PdfReader, imagesAreNoContent) {
    // The stream doesn't call itself an image; only its filter gives that away. It is used in two
    // ways, first as a form and then as a piece of the page's content, and must be passed over
    // without a word.
    const std::string image =
        stream("/Filter [/CCITTFaxDecode] /DecodeParms [<< /K -1 /Columns 96 /Rows 1 /BlackIs1 true >>]",
               std::string("\x2f\x9e\x47\xf3\xc8\xfc\x71\x1f\xc8\xe8\xda\x3d"
                           "\x17\x45\xf2\xe8\x8e\x8b\xa3\xd8\x25\x00\x10\x01",
                           24));
    auto page = onePage("/F Do " + square, "/XObject << /F 5 0 R >>", "", {image});
    EXPECT_EQ(draw(PdfText(page).withTable()), squarePicture);
    // The image becomes the first part of the contents, so its data would come before the
    // operators of the square.
    page[2].replace(page[2].find("4 0 R"), 5, "[5 0 R 4 0 R]");
    EXPECT_EQ(draw(PdfText(page).withTable()), squarePicture);
}

// Fonts: /T draws a square of one unit for `a` and moves by two; /D is a font of the machine whose `n` is a square.
TEST_F(PdfReader, showsText) {
    // 2000 arrays with an operator in each make the content long enough to be read in several
    // pieces. Where a piece ends, an array is cut at an arbitrary place, and the zero spacing and
    // later `Tm` make the outcome independent of it.
    std::string strays;
    for (int i = 0; i < 2000; ++i)
        strays += "[0 Tc 1 2 3 4 5 6 7 8 9 8 7 6 5 4 3 2 1] TJ ";
    // The glyph is one unit wide and its advance is two, so "aa" at size 1 fills the columns 0 and
    // 2. A character spacing of 1 puts the second one at 3, and so does -1000 in an array, which
    // moves by a thousandth of the size for each unit. Word spacing acts on the blank, which has
    // no width of its own here.
    const struct {
        std::string content;
        const char* picture;
    } cases[] = {
        {"/T 1 Tf (aa) Tj", "........\n........\n........\n#.#.....\n"},
        {"/T 2 Tf 1 1 Td (a) Tj", "........\n.##.....\n.##.....\n........\n"},
        {"/G gs (a) Tj", "........\n........\n##......\n##......\n"},
        {"/T 1 Tf 1 Tc (aa) Tj", "........\n........\n........\n#..#....\n"},
        // An operator that has strayed into an array
        {"/T 1 Tf [(a) 0 Tc -1000 (a)] TJ", "........\n........\n........\n#..#....\n"},
        // The same in arrays of which some are cut where a piece of the data ends
        {"/T 1 Tf " + strays + "1 0 0 1 0 0 Tm (a) Tj", "........\n........\n........\n#.......\n"},
        // The first text in a font may have no characters.
        {"/T 1 Tf [-2000] TJ (a) Tj", "........\n........\n........\n..#.....\n"},
        {"/T 1 Tf 2 Tw (a a) Tj", "........\n........\n........\n#...#...\n"},
        {"/T 1 Tf 200 Tz (aa) Tj", "........\n........\n........\n##..##..\n"},
        {"/T 1 Tf [(a) -1000 (a) 1000 (a)] TJ", "........\n........\n........\n#..##...\n"},
        {"/T 1 Tf 1 TL 0 2 Td (a) ' 1 0 (aa) \"", "........\n........\n#.......\n#.#.....\n"},
        {"/T 1 Tf 0 2 Td 1 Ts (a) Tj 0 Ts (a) Tj", "#.......\n..#.....\n........\n........\n"},
        {"/T 1 Tf 3 Tr (a) Tj 0 Tr (a) Tj", "........\n........\n........\n..#.....\n"},
        {"/T 1 Tf 1 Tr (a) Tj 7 Tr (a) Tj", "........\n........\n........\n#.#.....\n"},
        {"/D 6 Tf (n) Tj", "####....\n####....\n####....\n####....\n"},
        {"/D 6 Tf 7 Tr (n) Tj ET 2 0 6 2 re f BT",
         "........\n........\n..###...\n..###...\n"}, // every pixel it touches
    };
    for (const auto& c : cases) {
        // Objects 5 to 7 follow in this order: the font /T, its glyph, and the font /D. The state
        // /G sets /T at size 2 without a `Tf`.
        auto objects = onePage("BT " + c.content + " ET",
                               "/Font << /T 5 0 R /D 7 0 R >> /ExtGState << /G << /Font [5 0 R 2] >> >>");
        objects.push_back(
            "<< /Type /Font /Subtype /Type3 /FontMatrix [0.1 0 0 0.1 0 0] /FontBBox [0 0 10 10] "
            "/FirstChar 97 /Widths [20] /Encoding << /Differences [97 /a] >> /CharProcs << /a 6 0 R >> >>");
        // `d1` declares a glyph that takes the colour of the text, so the white set behind it has
        // to be ignored. If it counted, none of the squares would show.
        objects.push_back(stream("", "20 0 0 0 10 10 d1 1 g 0 0 10 10 re f"));
        objects.push_back("<< /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats >>");
        EXPECT_EQ(draw(PdfText(objects).withTable()), c.picture) << c.content.substr(0, 80);
        // The prefix picks the case that strokes one glyph and then clips with another. Under the
        // header of PDF 2.0 the second glyph leaves no mark, so one square remains.
        if (c.content.starts_with("/T 1 Tf 1 Tr")) // PDF 2.0 draws no glyph that merely clips
            EXPECT_EQ(draw(PdfText(objects, "%PDF-2.0\n").withTable()), blankRows + std::string("#.......\n"));
    }
}

TEST_F(PdfReader, type3GlyphsAreFoundByTheirUsualCodesWithoutAnEncoding) {
    const std::string font = "<< /Type /Font /Subtype /Type3 /FontMatrix [0.1 0 0 0.1 0 0] /FontBBox [0 0 10 10] "
                             "/FirstChar 97 /Widths [20] /CharProcs << /a 6 0 R >> >>";
    // Hides the constant of the same name: here it is a glyph's procedure with the advance of 20,
    // not the content of a page.
    const std::string square = stream("", "20 0 d0 0 0 10 10 re f");
    // The font has no /Encoding, so code 97 has to lead to the glyph `a` by the usual assignment
    // of codes.
    EXPECT_EQ(draw(PdfText(onePage("BT /T 1 Tf (aa) Tj ET", "/Font << /T 5 0 R >>", "", {font, square})).withTable()),
              "........\n........\n........\n#.#.....\n");
}

// A job may make light of errors. What stands behind the operator that has failed is drawn then, however deep that was.
TEST_F(PdfReader, contentGoesOnBehindErrorsThatTheJobIgnores) {
    // Goes in where `draw` expects the page's number. The 1 stays on the stack for `PDFpage` while
    // the rest switches repairs off for the job and replaces the handler for undefined names by
    // one that drops the name and goes on.
    const std::string ignoring = "1 << /RepairBrokenPDF false >> setuserparams errordict /undefined { pop } put";
    // The same unknown operator at four places: in the page, in a form with a transparency group,
    // in a glyph's procedure, and as a shading that the resources lack.
    for (const char* wrong : {"oops", "/F Do", "BT /T 1 Tf (a) Tj ET", "/P sh"}) {
        const std::string
            font = "<< /Type /Font /Subtype /Type3 /FontMatrix [1 0 0 1 0 0] /FontBBox [0 0 1 1] "
                   "/FirstChar 97 /Widths [1] /Encoding << /Differences [97 /a] >> /CharProcs << /a 6 0 R >> "
                   ">>",
            glyph = stream("", "1 0 d0 oops"),
            form = stream("/Subtype /Form /BBox [0 0 8 4] /Group << /S /Transparency >>", "oops");
        // The square follows behind the failing operator. It must appear at its usual place, so
        // the states that the form or the glyph had opened have to be closed.
        const auto objects =
            onePage(wrong + (" " + square), "/Font << /T 5 0 R >> /XObject << /F 7 0 R >>", "", {font, glyph, form});
        EXPECT_EQ(draw(PdfText(objects).withTable(), ignoring), squarePicture) << wrong;
    }
}

// Stripes that start with the content that names them, not with the page.
TEST_F(PdfReader, patternsLieInTheirContentsSpace) {
    // Paints the lower two rows with a cell of one unit that repeats every two columns.
    const std::string stripes = "/Pattern cs /P scn 0 0 8 2 re f ";
    for (const char* group : {"", "/Group << /S /Transparency >>"}) {
        auto objects = onePage(stripes + "/F Do", "/Pattern << /P 5 0 R >> /XObject << /F 6 0 R >>");
        objects.push_back(stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 1 1] /XStep 2 /YStep 1 "
                                 "/Resources << >>",
                                 "0 0 1 1 re f"));
        // The form is moved by 1 and 2, so its stripes lie in the upper rows and start at column
        // 1. Measured from the page, they would stand in the same columns as those below.
        objects.push_back(stream("/Subtype /Form /BBox [0 0 8 4] /Matrix [1 0 0 1 1 2] "
                                 "/Resources << /Pattern << /P 5 0 R >> >> " +
                                     std::string(group),
                                 stripes));
        EXPECT_EQ(draw(PdfText(objects).withTable()), ".#.#.#.#\n.#.#.#.#\n#.#.#.#.\n#.#.#.#.\n") << group;
    }
}

TEST_F(PdfReader, anUncolouredCellTakesTheShapeOfAShading) {
    // The colours run from white to yellow, both light. The expected dark columns can come only
    // from the colour that the pattern is painted with, here the grey 0.
    const std::string shading =
        "<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 2 0] /Function << /FunctionType 2 "
        "/Domain [0 1] /C0 [1 1 1] /C1 [1 1 0] /N 1 >> >>";
    // The shading covers x from 0 to 2 and isn't extended, so within the clip of 4 by 2 it marks
    // two columns. The small rectangle at (3, 3) shows that painting goes on behind it.
    const std::string cell = stream("/PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 4 4] /XStep 4 /YStep 4 "
                                    "/Resources << /Shading << /S 5 0 R >> >>",
                                    "q 0 0 4 2 re W n /S sh Q 3 3 1 1 re f");
    const std::string resources = "/ColorSpace << /U [/Pattern /DeviceGray] >> /Pattern << /P 6 0 R >>";
    EXPECT_EQ(draw(PdfText(onePage("/U cs 0 /P scn 0 0 8 4 re f", resources, "", {shading, cell})).withTable()),
              "...#...#\n........\n##..##..\n##..##..\n");
}

// Shadings are painted when the page comes out, long after their operator.
TEST_F(PdfReader, aShadingThatFailsCostsNeitherThePageNorWhatFollows) {
    // Removes two values where there is one, so each call of this function fails.
    const std::string failing = stream("/FunctionType 4 /Domain [0 8] /Range [0 1]", "{ pop pop }");
    const std::string mesh = "/ShadingType 4 /BitsPerCoordinate 8 /BitsPerComponent 8 /BitsPerFlag 8 ";
    // Three corners of four bytes each: the flag, x, y and the colour, in line with the eight bits
    // that `mesh` gives for each.
    const std::string triangle("\0\0\0\x80\0\xFF\0\xFF\0\0\xFF\x80", 12);
    const std::string full = "########\n########\n########\n########\n";
    // In the first two cases the shading fails and the square remains. In the others it covers the
    // page: /Decode turns the colour 128 into an index of about 129, far above the highest one, so
    // the last entry, black, counts; and coordinates of thousands of millions must still give a
    // dark triangle.
    const struct {
        std::string shading, picture;
    } cases[] = {
        {"<< /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 8 0] /Function 6 0 R >>", squarePicture},
        {stream(mesh + "/ColorSpace /DeviceGray /Decode [-9 9 -9 99 0 1] /Function 6 0 R", triangle), squarePicture},
        // Indices beyond the table count as its last one.
        {stream(mesh + "/ColorSpace [/Indexed /DeviceGray 1 <FF00>] /Decode [-9 20 -9 99 2 255]", triangle), full},
        {stream(mesh + "/ColorSpace /DeviceGray /Decode [-9e9 9e9 -9 99 0 0.1]", triangle), full},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            draw(PdfText(onePage("/S sh " + square, "/Shading << /S 5 0 R >>", "", {c.shading, failing})).withTable()),
            c.picture)
            << c.shading;
}

TEST_F(PdfReader, anImageBeyondAllNumbersCostsOnlyItself) {
    // 1 with 38 zeros still fits into a float, but the second matrix multiplies it by 99, which
    // doesn't. The image is then given up, while the content behind EI, with its `Q` and the
    // square, goes on.
    const std::string huge = "1" + std::string(38, '0');
    EXPECT_EQ(draw(PdfText(onePage("q " + huge + " 0 0 1 0 0 cm 99 0 0 1 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q " +
                                   square))
                       .withTable()),
              "%%[ Warning: PDF operator ID ignored: rangecheck ]%%\n" + squarePicture);
}

TEST_F(PdfReader, aTransferFunctionThatFailsIsIgnored) {
    // The function can stand in three places: as /TR, once for each ink in /TR2, and inside a
    // halftone.
    for (const char* entry : {"/TR 5 0 R", "/TR2 [5 0 R 5 0 R 5 0 R 5 0 R]",
                              "/HT << /HalftoneType 1 /Frequency 60 /Angle 0 /SpotFunction /Round "
                              "/TransferFunction 5 0 R >>"}) {
        // The grey values 0.9 and 0.1 lie on either side of the limit that `draw` uses. If the
        // failed function left one value for all, background and square could not be told apart.
        const std::string pdf = PdfText(onePage("/G gs 0.9 g 0 0 8 4 re f 0.1 g " + square,
                                                "/ExtGState << /G << " + std::string(entry) + " >> >>", "",
                                                {stream("/FunctionType 4 /Domain [0 1] /Range [0 1]", "{ pop pop }")}))
                                    .withTable();
        EXPECT_EQ(draw(pdf), squarePicture) << entry;
    }
}

TEST_F(PdfReader, drawsAnnotationsThatPrint) {
    // Flag 4 means that the annotation prints. In 6, the flag for hidden is added, and 0 has
    // neither, so the first alone may show something.
    for (const char* flags : {"4", "6", "0"}) {
        auto objects = onePage("n", "", "/Annots [5 0 R]");
        // The appearance has named states, and /AS picks the one to draw.
        objects.push_back(std::string("<< /Subtype /Stamp /F ") + flags +
                          " /Rect [2 0 6 4] /AP << /N << /On 6 0 R >> >> /AS /On >>");
        // The box of 2 by 2 is scaled to the rectangle of 4 by 4. The content reaches from 9 to
        // 11, of which the box keeps 10 to 11, so a quarter of the rectangle is painted: x from 2
        // to 4 and y from 0 to 2.
        objects.push_back(stream("/Subtype /Form /BBox [10 10 12 12]", "9 9 2 2 re f"));
        EXPECT_EQ(draw(PdfText(objects).withTable(), "<< /PageNumber 1 >>"),
                  flags[0] == '4' ? "........\n........\n..##....\n..##....\n"
                                  : "........\n........\n........\n........\n")
            << flags;
    }
    // With the unit 2, the rectangle from (1, 0) to (2, 1) becomes pixels 2 to 4 and 0 to 2. The
    // annotation itself stands in the page's array, not in an object of its own.
    auto objects = onePage("n", "", "/UserUnit 2 /Annots [<< /F 4 /Rect [1 0 2 1] /AP << /N 5 0 R >> >>]");
    objects.push_back(stream("/Subtype /Form /BBox [0 0 1 1]", "0 0 1 1 re f"));
    EXPECT_EQ(draw(PdfText(objects).withTable(), "<< /PageNumber 1 >>"), "........\n........\n..##....\n..##....\n");

    // One that isn't to turn with its page lies on its side until the page is turned.
    objects[2].replace(objects[2].find("/UserUnit 2"), 11, "/Rotate 90");
    // 20 is 4 for printing and 16 for not turning with the page. The upper left corner (2, 2)
    // stays where it is and the strip of 4 by 1 turns about it. It then reaches up from y 2 to 6,
    // of which the page shows two rows.
    objects[2].replace(objects[2].find("/F 4 /Rect [1 0 2 1]"), 20, "/F 20 /Rect [2 1 6 2]");
    EXPECT_EQ(draw(PdfText(objects).withTable(), "<< /PageNumber 1 >>"), "..#.....\n..#.....\n........\n........\n");
}

TEST_F(PdfReader, operatorsKnowThatContentRuns) {
    // A miter limit below 1 isn't valid in PostScript; the form prints that 1 has been set
    // instead.
    auto objects = onePage("0.5 M /X Do", "/XObject << /X 5 0 R >>");
    objects.push_back(stream("/Subtype /PS", "inPDFjob = currentmiterlimit = << /File (%ttfont%n019002g_V8_1.ttf) "
                                             "/BaseFont /Mine >> PDFdefinesfntfontset FontDirectory /Mine known ="));
    // The form's PostScript prints three answers while the content runs. The last one comes from
    // the job after the page, where `inPDFjob` has to be false again.
    EXPECT_EQ(run(PdfText(objects).withTable(), "mark pdf 1 PDFpage cleartomark inPDFjob ="), "true\n1\ntrue\nfalse\n");
}

// A Type 1 program whose glyph a fills the em. With its charstrings in hexadecimal, only an interpreter can read it.
std::string boxProgram(bool hexadecimal, const std::string& before = "") {
    // The glyph's charstring, 17 bytes long, a number that the readable variant repeats in front
    // of RD. It contains no zero byte, so a plain literal can build the string.
    const std::string box("\x8B\xFA\x7C\x0D\x8B\x16\xFA\x7C\x06\xFA\x7C\x07\xFE\x7C\x06\x09\x0E");
    // /lenIV -1 says that the charstrings aren't encrypted. In the hexadecimal variant the program
    // is complete PostScript and ends with `definefont`. The other has the usual layout with RD
    // and ND, which it doesn't define, so it is meant for reading and not for running. `before`
    // lets a test put other code in front.
    return "%!\n" + before +
           " /Box << /FontName /Box /FontType 1 /PaintType 0 /FontMatrix [0.001 0 0 0.001 0 0] /FontBBox [0 0 0 0]"
           " /Encoding StandardEncoding /Private << /lenIV -1 >> /CharStrings " +
           (hexadecimal ? "<< /.notdef <8B8B0D0E> /a <8BFA7C0D8B16FA7C06FA7C07FE7C06090E> >> >> definefont pop"
                        : "1 dict dup begin /a 17 RD " + box + " ND end");
}

// The font is object 5, its program object 6.
std::string pageWithFont(const std::string& content, const std::string& font, const std::string& program) {
    // The font is set at size 1, so a thousand units of a glyph are one pixel. `content` may set
    // another size afterwards.
    auto objects = onePage("BT /F 1 Tf " + content + " ET", "/Font << /F 5 0 R >>");
    objects.insert(objects.end(), {"<< /BaseFont /Box " + font + " >>", program});
    return PdfText(objects).withTable();
}
// The width of 2000 is twice that of the box. The gap between two boxes so shows that the file's
// widths are used and not the program's.
const std::string boxFont = "/Subtype /Type1 /FirstChar 97 /Widths [2000] /FontDescriptor << /FontFile 6 0 R >>";

TEST_F(PdfReader, runsFontProgramsThatCannotBeRead) {
    const auto show = [this](const std::string& program) {
        return draw(pageWithFont("(aa) Tj", boxFont, stream("", program)));
    };
    // The program defines a font once it is run, and the result must look like that of one that
    // can be read.
    EXPECT_EQ(show(boxProgram(true)), blankRows + "#.#.....\n");
    // Programs that do something else before they define the font: a loop that catches its own
    // interruptions, access to a file, and an attempt to end the job. `draw` has to return with
    // the message about the font each time, so the loop must come to an end as well.
    for (const char* mischief : {"errordict /interrupt {} put { { {} loop } stopped pop } loop",
                                 "(%os%/etc/passwd) (r) file pop", "serverdict begin 0 exitserver quit"})
        EXPECT_TRUE(show(boxProgram(true, mischief)).starts_with("%%[ Warning, font has invalid")) << mischief;
}

// Subsets leave characters out on purpose.
TEST_F(PdfReader, anotherFontShowsCharactersThatDamageHasTaken) {
    const auto show = [this](const std::string& program) {
        // The program has no glyph for "I". At size 40 a stem is several pixels wide, so a
        // substitute leaves neighbouring dark pixels, wherever exactly it stands.
        return draw(pageWithFont("/F 40 Tf 0 -10 Td (I) Tj", boxFont + " /Encoding /WinAnsiEncoding", program));
    };
    // Cutting at the last `end` removes the close of the charstrings, as in a file that breaks
    // off.
    const std::string whole = boxProgram(false), cutOff = whole.substr(0, whole.rfind("end"));
    const std::string compressed = "/Filter /FlateDecode";
    // In a whole program the missing character counts as left out by intention, and the page stays
    // blank.
    EXPECT_EQ(show(stream(compressed, flate(whole))), blankRows + "........\n");
    // Here and in the next check the program shows damage, so the same missing character is taken
    // from another font.
    EXPECT_NE(show(stream(compressed, flate(whole, false))).find("##"), std::string::npos);
    EXPECT_NE(show(stream("", cutOff)).find("##"), std::string::npos);
}

// The width of the box, 1000, is twice the number that the charstring gives to the font's own procedure.
TEST_F(PdfReader, runsTheProceduresThatCharstringsCall) {
    // The charstring pushes 500 and calls the procedure with the index 4, the fifth in
    // /OtherSubrs, which doubles it. The result serves as the box's width.
    const std::string box(
        "\x8B\xFA\x7C\x0D\x8B\x16\xF8\x88\x8C\x8F\x0C\x10\x0C\x11\x06\xFA\x7C\x07\xFE\x7C\x06\x09\x0E");
    const std::string program =
        "%!\n/RD { string currentfile exch readstring pop } def /ND { def } def /Box << /FontName /Box /FontType 1 "
        "/PaintType 0 /FontMatrix [0.001 0 0 0.001 0 0] /FontBBox [0 0 0 0] /Encoding StandardEncoding "
        "/Private << /lenIV -1 /OtherSubrs [ { } { } { } { } { 2 mul } ] >> /CharStrings 2 dict dup begin "
        "/.notdef 4 RD \x8B\x8B\x0D\x0E ND /a " +
        std::to_string(box.size()) + " RD " + box + " ND end >> definefont pop";
    // At size 2 the full box is 2 by 2 pixels. With the undoubled number it would be one column
    // wide.
    EXPECT_EQ(draw(pageWithFont("/F 2 Tf (a) Tj", boxFont, stream("", program))),
              "........\n........\n##......\n##......\n");
}

TEST_F(PdfReader, aFontThatTheJobHasDefinedIsFoundByName) {
    const std::string file = pageWithFont("/F 3 Tf (a) Tj", "/Subtype /Type1", "null");
    const std::string box = "........\n###.....\n###.....\n###.....\n";
    // The job's own program defines the font before `PDFpage` runs; the 1 behind it is the page's
    // number. At size 3 the box fills 3 by 3 pixels.
    EXPECT_EQ(draw(file, boxProgram(true) + " 1"), box);
    // The second job doesn't define the font, so the box mustn't appear: a definition ends with
    // its job.
    EXPECT_NE(draw(file), box);
}

// A job can bring fonts that only its own procedures draw, and choose which of them stands for another.
TEST_F(PdfReader, postScriptMayKnowAFontThatTheFileLacks) {
    const std::string matrix = " /FontMatrix matrix /FontBBox [0 0 1 1] ";
    // The procedure first drops the font and the character, then draws a square of one unit with
    // an advance of 1. The pictures show an advance of 2, so the widths still come from the file.
    const std::string square = " { pop pop 1 0 0 0 1 1 setcachedevice 0 0 1 1 rectfill } ";
    const std::string type3 = "<< /FontType 3 /Encoding StandardEncoding" + matrix + "/BuildChar" + square + ">> ";
    const std::string drawn = "/Drawn " + type3 + "definefont pop ";
    // Wraps entries as a named resource of the kind in which the reader looks for a job's
    // procedures and substitutes. The `pop` leaves the stack as it was, which `draw` needs.
    const auto set = [](const std::string& name, const std::string& entries) {
        return "/" + name + " << " + entries + " >> /ProcSet defineresource pop ";
    };
    const std::string simple = "/Subtype /Type1 /FirstChar 97 /Widths [2000] /FontDescriptor << /Flags 32 >>",
                      composite = "/Subtype /Type0 /Encoding /Identity-H /DescendantFonts [<< /Subtype /CIDFontType0 "
                                  "/BaseFont /Box /DW 2000 >>]",
                      squares = blankRows + "#.#.....\n",
                      japanese =
                          "/FontDescriptor << /Flags 3 >> /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) "
                          "/Supplement 2 >> ";
    // Each case is another way to supply the missing font: under its own name, through a table of
    // fixed substitutes, through a procedure that chooses, as a dictionary, through a procedure in
    // `$error`, and two ways for composite fonts. `told` is what the job or the reader writes on
    // the way, and is empty where the job's choice counts as the font itself.
    const struct {
        std::string font, text, job, told;
    } cases[] = {
        {simple, "(aa)", "/Box " + type3 + "definefont pop ", ""},
        {simple, "(aa)", drawn + set("FauxFontInit", "/FixedSubstitutions << /Box /Drawn >>"), ""},
        {simple, "(aa)",
         drawn +
             set("FauxFontInit", "/SubstituteFont { exch pop /Widths get 0 get 2000 eq { /Drawn } { false } ifelse }"),
         ""},
        {simple, "(aa)", set("FauxFontInit", "/FontDictionary " + type3),
         "%%[ Box not found, using faux font substitution ]%%\n"},
        {simple, "(aa)", drawn + "$error /SubstituteFont { pop /Drawn } put ", ""},
        {simple, "(aa)", drawn + "$error /SubstituteFont { pop KVBEmulateFont = /Drawn } put ", "NimbusSans-Regular\n"},
        {composite, "<00010001>",
         set("PDFCIDFontSubst", "/FindFont { pop /FontName get << /CIDFontType 1 /CIDSystemInfo << /Registry (Adobe) "
                                "/Ordering (Identity) /Supplement 0 >>" +
                                    matrix + "/BuildGlyph" + square + ">> /CIDFont defineresource }"),
         ""},
        {std::string(composite).insert(composite.find("/BaseFont"), japanese), "<00010001>",
         "/MS-Mincho << /CIDFontType 1 " + japanese + matrix + "/BuildGlyph" + square +
             ">> /CIDFont defineresource pop ",
         "%%[ Box CIDFont resource not found, using MS-Mincho ]%%\n"},
    };
    // The job's text comes before the page's number, and the program is null in each case, so the
    // font can't come from the file.
    for (const auto& c : cases)
        EXPECT_EQ(draw(pageWithFont(c.text + " Tj", c.font, "null"), c.job + "1"), c.told + squares) << c.job;
}

TEST_F(PdfReader, aBadDescriptionOfAMissingFontIsNoError) {
    const std::string font = "/Subtype /Type0 /Encoding /Identity-H /DescendantFonts [<< /Subtype /CIDFontType0 "
                             "/BaseFont /Box /FontDescriptor (bad) >>]";
    // The descriptor is a string instead of a dictionary. The font has to be replaced as if the
    // entry weren't there, without a message at the start.
    EXPECT_FALSE(draw(pageWithFont("<0001> Tj", font, "null")).starts_with("%%["));
}

TEST_F(PdfReader, substitutesOfAJobArePaintedLikeOtherFonts) {
    const std::string job = "/FauxFontInit << /FontDictionary << /FontType 3 /Encoding StandardEncoding /FontMatrix "
                            "matrix /FontBBox [0 0 1 1] /BuildChar { pop pop 1 0 0 0 1 1 setcachedevice 0 0 1 1 "
                            "rectfill } >> >> /ProcSet defineresource pop 1";
    const std::string told = "%%[ Box not found, using faux font substitution ]%%\n";
    const std::string filled = "........\n###.....\n###.....\n###.....\n", blank = blankRows + "........\n";
    // The outcome depends on the version in the header. Before 2.0 the rendering mode applies to
    // such a font, so mode 1 draws an outline and mode 7 clips. Since 2.0 both are without effect
    // here: the glyph is filled, or the row behind it isn't clipped. Mode 3 hides the glyph in
    // either.
    const struct {
        std::string text, before2, since2;
    } cases[] = {
        {"0 Tr", filled, filled},
        {"1 Tr 0 w", "####....\n#..#....\n#..#....\n####....\n", filled},
        {"3 Tr", blank, blank},
        {"7 Tr", "........\n........\n###.....\n........\n", "........\n........\n########\n........\n"},
    };
    for (const auto& c : cases) {
        // In the clipping case the row from y 1 to 2 is filled after the text, so it shows what
        // the glyph has left open. Elsewhere the same path ends unpainted.
        std::string file =
            pageWithFont("/F 3 Tf " + c.text + " (a) Tj ET 0 1 8 1 re " + (c.text.starts_with("7") ? "f" : "n") + " BT",
                         "/Subtype /Type1 /FontDescriptor << /Flags 32 >>", "null");
        EXPECT_EQ(draw(file, job), told + c.before2) << c.text;
        // Three characters replace three, so the table of the file stays right.
        file.replace(file.find("%PDF-") + 5, 3, "2.0");
        EXPECT_EQ(draw(file, job), told + c.since2) << c.text;
    }
}

TEST_F(PdfReader, faultsOfFontsAreToldOrRefused) {
    const std::string inconsistent = "%%[ Warning: PDF Font dictionary Subtype is not consistent with FontFile ]%%\n";
    const std::string type1 = boxProgram(false);
    // `told` is the exact output while repairs are on. `refusal` is the error that the same file
    // leads to when they are off; an empty one sets no condition, since each text ends with it.
    const struct {
        std::string font, program, told, refusal;
    } cases[] = {
        {"/Subtype /TrueType /FontDescriptor << /FontFile 6 0 R >>", stream("", type1),
         inconsistent + "%%[ Warning: PDF font type is TrueType, but font data is Type1 ]%%\n", "invalidfont"},
        {"/Subtype /Type1 /FontDescriptor << /FontFile3 6 0 R >>", stream("/Subtype /Type1C", type1),
         "%%[ Warning: PDF font defines FontFile3, but font data is Type1 ]%%\n", ""},
        {"/Subtype /Type1 /FontDescriptor << /FontFile 5 /FontFile2 null >>", "null",
         "%%[ Warning: FontFile has invalid type ]%%\n", "typecheck"},
        {boxFont + " /Encoding [/a]", stream("", type1),
         "%%[ Encoding is an array, not a dictionary or name.  Attempting repair ]%%\n", "typecheck"},
        {boxFont, stream("/Length3 0", type1 + "\n0000 cleartomark"),
         "%%[ Warning, font executes invalid cleartomark.  Attempting repair... ]%%\n", ""},
        {boxFont, stream("", "nonsense"),
         "%%[ Warning, font has invalid /FontFile stream.  Attempting to load font by name... ]%%\n", "invalidfont"},
    };
    for (const auto& c : cases) {
        const std::string file = pageWithFont("", c.font, c.program);
        // The content only selects the font and shows no text, so that alone has to load it and
        // raise the error. The name of the error is printed without a line end, which lets the
        // second check look at the end of the output.
        const char* page = "mark { pdf 1 PDFpage } stopped { $error /errorname get =print } if cleartomark";
        // Faux fonts are switched off, so messages about a substitute don't mix with those under
        // test.
        EXPECT_EQ(run(file, page, "/UseFauxFonts false"), c.told) << c.font;
        EXPECT_TRUE(run(file, page, "/RepairBrokenPDF false").ends_with(c.refusal)) << c.font;
    }
}

// Unlike others, these messages have doubled signs.
TEST_F(PdfReader, savedStatesInTextObjectsAreTold) {
    const auto told = [](const std::string& command) {
        return "%%%%[ Warning: Job contains a " + command + " inside a text object. Continuing. ]%%%%\n";
    };
    // Both operators are carried out in spite of the messages, and each is reported once.
    EXPECT_EQ(draw(PdfText(onePage("BT q Q ET " + square)).withTable()),
              told("gsave") + told("grestore") + squarePicture);
}

TEST_F(PdfReader, widthsComeFromTheFileOrFromTheProgram) {
    const std::string program = stream("", boxProgram(false));
    EXPECT_EQ(draw(pageWithFont("(aa) Tj QQ", boxFont, program)), blankRows + "#.#.....\n");
    // The array has a second width for code 97, but /LastChar ends the range at 96. The missing
    // width of 3000 therefore applies, and the second box stands at column 3.
    EXPECT_EQ(draw(pageWithFont("(aa) Tj",
                                "/Subtype /Type1 /FirstChar 96 /LastChar 96 /Widths [0 2000] "
                                "/FontDescriptor << /FontFile 6 0 R /MissingWidth 3000 >>",
                                program)),
              blankRows + "#..#....\n");
    // Without the file's widths, the program's own 1000 counts, and the boxes touch.
    EXPECT_EQ(draw(pageWithFont("(aa) Tj", boxFont, program), "1", "/UsePDFWidths false"), blankRows + "##......\n");
    // CID 1 is the box, and the others are blank. The first width that is given for a CID holds.
    const std::string composite = "/Subtype /Type0 /Encoding /Identity-H /DescendantFonts [<< /Subtype /CIDFontType0 "
                                  "/DW 0 /W [2 [0] 1 9 2000 3 [1000]] /FontDescriptor << /FontFile 6 0 R >> >>]";
    // CID 1 moves by 2, CID 2 by 0, CIDs 3 and 5 by 2 each, which puts the second box at column 6.
    // If the later entry for CID 3 counted, it would stand at 5.
    EXPECT_TRUE(draw(pageWithFont("<0001 0002 0003 0005 0001> Tj", composite, program)).ends_with("#.....#.\n"));
}

TEST_F(PdfReader, embeddedCMapsBuildOnOthers) {
    const std::string font = "/Subtype /Type0 /Encoding 7 0 R /DescendantFonts [<< /Subtype /CIDFontType0 "
                             "/DW 2000 /FontDescriptor << /FontFile 6 0 R >> >>]";
    // The string mixes lengths: 41 is one byte, 8001 two, and 41 one again. The first CMap knows
    // the short codes and the second the long ones, so both are needed to split it.
    auto objects = onePage("BT /F 1 Tf <41 8001 41> Tj ET", "/Font << /F 5 0 R >>");
    objects.insert(objects.end(), {"<< /BaseFont /Box " + font + " >>", stream("", boxProgram(false))});
    const std::string own = "1 begincodespacerange <00> <7f> endcodespacerange 1 begincidchar <41> 1 endcidchar";
    const std::string base = "1 begincodespacerange <8000> <80ff> endcodespacerange 1 begincidchar <8001> 1 endcidchar";
    objects.push_back(stream("/UseCMap 8 0 R", "/Base usecmap " + own));
    // The loop between the two mustn't keep the reader from using what each of them defines. Three
    // boxes with an advance of 2 show that every code was found.
    objects.push_back(stream("/UseCMap 7 0 R", base)); // The two name each other.
    EXPECT_TRUE(draw(PdfText(objects).withTable()).ends_with("\n#.#.#...\n"));
}

TEST_F(PdfReader, fauxFontsHaveTheHeightsOfTheirDescriptors) {
    // The stem of the "I" is one pixel wide, so the number of dark pixels is the number of rows it
    // covers. The message in front contains no '#', so it doesn't disturb the count.
    const auto rows = [this](const std::string& heights) {
        const std::string font = "/Subtype /Type1 /FontDescriptor << /StemV 140 /Ascent 900 " + heights + " >>";
        const std::string said = draw(pageWithFont("/F 4.4 Tf (I) Tj", font, "null"), "1", "/UseFauxFonts true");
        EXPECT_TRUE(said.starts_with("%%[ Box not found, using faux font substitution ]%%\n")) << said;
        return std::ranges::count(said, '#');
    };
    EXPECT_EQ(rows(""), 3);
    // 900 thousandths of 4.4 are 3.96, which reaches the fourth row. In the next check the
    // capitals would be higher than the ascent of 900, and the result is that of a descriptor
    // without the entry.
    EXPECT_EQ(rows("/CapHeight 900"), 4);
    EXPECT_EQ(rows("/CapHeight 901"), 3);
}

// Loading a large embedded font at each Tf would take seconds for a page.
TEST_F(PdfReader, aFontInsideTheResourcesIsLoadedOncePerPage) {
    // The font is written directly into the resources and has no object number by which it could
    // be recognized at the second `Tf`.
    const std::string font = "/Font << /F << /Subtype /Type1 /BaseFont /Box /FontDescriptor << /StemV 80 >> >> >>";
    const std::string said = draw(PdfText(onePage("BT /F 4 Tf (H) Tj /F 3 Tf (H) Tj ET", font)).withTable());
    const std::string warning = "%%[ Box not found, using faux font substitution ]%%\n";
    EXPECT_EQ(said.find(warning), 0U) << said;
    // Searched from both ends, the message is found at the start. It so occurs exactly once, and
    // the second size used the font already loaded.
    EXPECT_EQ(said.rfind(warning), 0U) << said;
}

TEST_F(PdfReader, aMissingFontResourceMayBeTakenForAName) {
    const std::string file = PdfText(onePage("BT /Courier 4 Tf (H) Tj ET")).withTable();
    EXPECT_NE(draw(file, "1", "/RepairBrokenPDF false").find("undefined"), std::string::npos);
    // Holds until the end of the test, so the call above ran without it and the one below runs
    // with it.
    const platform::scoped_environment setting("D_ATTEMPT_TF_WITH_MISSING_FONT_RESOURCE", "1");
    const std::string picture = draw(file, "1", "/RepairBrokenPDF false");
    EXPECT_TRUE(picture.starts_with("........") && picture.find('#') != picture.npos) << picture;
}

TEST_F(PdfReader, textObjectsMayHoldWhatTheStandardForbids) {
    // For each setting, a piece of the output without it and one with it. In the second case the
    // inner BT resets the position if it is honoured, so the letter starts at the left edge and
    // not at column 4.
    const struct {
        const char *variable, *content, *without, *with;
    } cases[] = {
        {"D_ALLOWGRAPHICSINTEXTOBJECTS", "BT 0 0 8 4 re f ET", "invalidcontext", "########"},
        {"D_HONOUR_NESTED_BT_ET", "BT 4 0 Td BT /F 4 Tf (H) Tj ET", "\n....##", "\n##"},
    };
    const std::string font = "/Font << /F << /Subtype /Type1 /BaseFont /Courier >> >>";
    for (const auto& c : cases) {
        const std::string file = PdfText(onePage(c.content, font)).withTable();
        // Runs before the setting exists. The setting is made anew in each round and ends with it,
        // so the cases don't affect each other.
        EXPECT_PRED_FORMAT2(testing::IsSubstring, c.without, draw(file, "1", "/RepairBrokenPDF false"));
        const platform::scoped_environment setting(c.variable, "1");
        EXPECT_PRED_FORMAT2(testing::IsSubstring, c.with, draw(file, "1", "/RepairBrokenPDF false"));
    }
}

// Field values may come with the subtypes of the annotations that are drawn beside the fields.
TEST_F(PdfReader, fieldValuesNameTheOtherAnnotationsToDraw) {
    auto objects = onePage("n", "", "/Annots [5 0 R]");
    objects.push_back("<< /Subtype /Stamp /F 4 /Rect [2 1 5 3] /AP << /N 6 0 R >> >>");
    objects.push_back(stream("/Subtype /Form /BBox [0 0 3 2]", "0 0 3 2 re f"));
    const std::string pdf = PdfText(objects).withTable();
    // The first element of /FDF lists subtypes. The stamp is among them here and missing in the
    // next call, where the page stays blank although the annotation is marked for printing.
    EXPECT_EQ(draw(pdf, "<< /PageNumber 1 /FDF [[/Stamp /Ink]] >>"), squarePicture);
    EXPECT_EQ(draw(pdf, "<< /PageNumber 1 /FDF [[/Ink]] >>"), blankRows + std::string("........\n"));
}

TEST_F(PdfReader, aFieldShowsTheValueThatTheJobGives) {
    // The old text of three characters starts at column 2 and is 6 wide. The new one is 2 wide and
    // is aligned within that span: at 2, at 2 + (6 - 2) / 2 = 4, or at 8 - 2 = 6.
    const char* rows[] = {"..#.....\n", "....#...\n", "......#.\n"};
    for (int quadding = 0; quadding < 3; ++quadding) {
        auto objects = onePage("n", "", "/Annots [5 0 R]");
        objects.insert(
            objects.end(),
            {"<< /Subtype /Widget /FT /Tx /T (name) /F 4 /Rect [0 0 8 4] /AP << /N 6 0 R >> /Q " +
                 std::to_string(quadding) + " >>",
             stream("/BBox [0 0 8 4] /Resources << /Font << /F 7 0 R >> >>", "BT /F 1 Tf 2 0 Td (aaa) Tj ET"),
             "<< /Subtype /Type1 /FirstChar 97 /Widths [2000] /FontDescriptor << /FontFile 8 0 R >> >>",
             stream("", boxProgram(false))});
        // The first element of /FDF, the list of subtypes, is empty; the fields and their values
        // follow it. The old text must be gone, or there would be further boxes.
        EXPECT_EQ(draw(PdfText(objects).withTable(), "<< /PageNumber 1 /FDF [ [] << /T (name) /V (a) >> ] >>"),
                  blankRows + rows[quadding]);
    }
}

// ----- devices and hosts that follow the content

namespace {

// Stands in front of the page's device. It writes down what it is told, and takes one operator over.
struct {
    // Kept outside the device because its handler is a plain function without state of its own. A
    // name in `takes` stands for an operator that the device claims to have dealt with.
    std::string told, takes;
    int32_t passes; // The page's content is to run so often.
} listener;

// Answers the requests about content and profiles itself and hands on the others. What it notes in
// `told` is the order in which the reader announces things, and the tests compare that text as a
// whole.
rip_status hearContent(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    // Switches on the kinds of reports, without which the cases below would not be reached for
    // them.
    case control::content_reports:
        *request.as<control::content_reports>() = {.page_begin = true,
                                                   .page_end = true,
                                                   .settings = true,
                                                   .text_objects = true,
                                                   .xobjects = true,
                                                   .inline_images = true,
                                                   .shadings = true,
                                                   .paths = true};
        return rip_status::ok;
    case control::content_page_begin:
        listener.told += "begin ";
        return rip_status::ok;
    case control::content_page_end:
        listener.told += "end ";
        return rip_status::ok;
    case control::content_setting: {
        const auto& setting = *request.as<control::content_setting>();
        listener.told += "gs " + std::string(ps_name_chars(ctx, setting.name)) + " ";
        return rip_status::ok;
    }
    case control::content_operator: {
        const auto& report = *request.as<control::content_operator>();
        const std::string name(ps_name_chars(ctx, report.name));
        // The object number of the content stream, the operator's place in it, and its name, such
        // as "4.1 f". The place counts the reported operators alone.
        listener.told += std::to_string(report.stream) + "." + std::to_string(report.place_in_row) + " " + name + " ";
        // `handled` tells the reader to leave the operator out, so its marks are missing from the
        // picture. With `ok` it is drawn as usual.
        return name == listener.takes ? rip_status::handled : rip_status::ok;
    }
    case control::another_page_pass:
        *request.as<control::another_page_pass>() = --listener.passes > 0;
        return rip_status::ok;
    case control::icc_register:
        request.as<control::icc_register>()->index = 1;
        listener.told += "profile ";
        return rip_status::ok;
    case control::icc_make_default:
        listener.told += "default ";
        return rip_status::ok;
    // Says yes to both questions, which makes the reader offer its profiles to this device.
    case control::colour_capability:
    case control::icc_for_cie:
        *static_cast<int32_t*>(request.data) = 1;
        return rip_status::ok;
    default:
        // Drawing has to reach the page's device further on; a request that ended here would be
        // missing from the picture.
        return send_control(ctx, request, node->next);
    }
}

constexpr dev_class listeningDevice = {.name = "@listener", .flags = 0, .state = 0, .control = hearContent};

struct PdfListener : PdfReader {
    PdfListener() {
        // The listener is shared by the whole program, so the notes of the test before have to be
        // removed first.
        listener = {};
        // Makes `listen` an operator that jobs can call. It puts the device in front of the
        // current one, so it belongs behind `setpagedevice`, where `draw` pastes its second
        // argument.
        EXPECT_EQ(ps_def_internal_op(
                      ctx, "listen", [](rip_context* c, ps_object*) { return dev_push(c, listeningDevice); }, -1),
                  rip_status::ok);
    }
};

} // namespace

TEST_F(PdfListener, devicesHearOfTheOperatorsThatTheyAskFor) {
    // Only painting, text, images and forms have a place: `re`, `q` and `cm` don't count, so the
    // first fill is 4.1 and the `n` of the clip 4.2. The form counts on its own as 5.1, and the
    // page goes on with 4.9. The graphics state is reported by its name.
    const std::string all = "begin gs G 4.1 f 4.2 n 4.3 sh 4.4 BT 4.5 ET 4.6 ID 4.7 EI 4.8 Do 5.1 f 4.9 b* end ";
    const struct {
        const char *taken, *picture;
    } cases[] = {
        {"", "####....\n######..\n######..\n######..\n"},
        {"f", ".##.....\n.#####..\n.#####..\n.#####..\n"},
    };
    // The notes have to be the same in both rounds; only the picture changes. With `f` taken over,
    // the two filled columns are missing, while the shading, the image and the last rectangle with
    // its wide outline remain.
    for (const auto& c : cases) {
        auto objects =
            onePage("/G gs 0 0 1 4 re f q 1 0 1 4 re W n /S sh Q BT ET q 1 0 0 4 2 0 cm "
                    "BI /W 1 /H 1 /BPC 8 /CS /G ID 0 EI Q /F Do 4 0 1 2 re b*",
                    "/ExtGState << /G << /LW 2 >> >> /XObject << /F 5 0 R >> /Shading << /S << /ShadingType 2 "
                    "/ColorSpace /DeviceGray /Coords [0 0 2 0] /Function << /FunctionType 2 /Domain [0 1] "
                    "/C1 [0] /N 1 >> >> >>");
        objects.push_back(stream("/Subtype /Form /BBox [0 0 9 9]", "3 0 1 4 re f"));
        listener.takes = c.taken;
        listener.told.clear();
        EXPECT_EQ(draw(PdfText(objects).withTable(), "listen 1"), c.picture) << c.taken;
        EXPECT_EQ(listener.told, all) << c.taken;
    }
}

// A compositor of the host's own may want the page several times.
TEST_F(PdfListener, aCompositorMayAskForFurtherPasses) {
    // The listener takes the names under which the engine looks for its compositor, so the job
    // needs no `listen` of its own.
    for (const char* name : {"@transparencyfront", "@transparencyfront2", "@transparency"})
        ASSERT_EQ(dev_register(ctx, name, listeningDevice), rip_status::ok);
    listener.passes = 3;
    auto objects = onePage("/OC /Off BDC 0 0 8 4 re f EMC " + square, "/Properties << /Off 5 0 R >>");
    objects[0] = "<< /Pages 2 0 R /OCProperties << /OCGs [5 0 R] /D << /OFF [5 0 R] >> >> >>";
    objects.push_back("<< /Type /OCG /Name (a) >>");
    EXPECT_EQ(draw(PdfText(objects).withTable()), squarePicture);
    EXPECT_EQ(listener.passes, 0);
    // The page begins and ends once, with the passes in between. The hidden fill is reported as
    // 4.1 in each pass, although it leaves no mark in the picture.
    EXPECT_EQ(listener.told, "begin 4.1 f 4.2 f 4.1 f 4.2 f 4.1 f 4.2 f end ");
}

TEST_F(PdfListener, theOutputIntentBecomesTheDefaultProfile) {
    auto objects = onePage("n");
    objects[0] = "<< /Pages 2 0 R /OutputIntents [<< /S /GTS_PDFX /DestOutputProfile 5 0 R >>] >>";
    objects.push_back(stream("/N 4", "a profile"));
    objects.push_back("<< /GTS_PDFXVersion (PDF/X-4) >>");
    for (const char* wanted : {"false", "true"}) {
        listener.told.clear();
        // The document gets its information dictionary, object 6, through the trailer. The picture
        // is of no interest here and is dropped.
        draw(PdfText(objects).withTable(" /Info 6 0 R"), "listen 1",
             std::string("/InstallPDFXDestOutputProfile ") + wanted);
        // The two sides agree if the profile is registered and made the default before anything
        // else when it is wanted, and isn't at the start when it isn't wanted.
        EXPECT_EQ(listener.told.find("profile default ") == 0, wanted[0] == 't') << listener.told;
    }
}

// The devices behind the cell are asked whether they take profiles, although its marks are only recorded.
TEST_F(PdfListener, aPageInAPatternsCellHasItsProfiles) {
    auto objects = onePage("/C cs 0 sc 0 0 8 4 re f", "/ColorSpace << /C [/ICCBased 5 0 R] >>");
    objects.push_back(stream("/N 1", "a profile"));
    // The cell's procedure drops the pattern and runs the page. The job never paints with the
    // pattern, so the report has to come while `makepattern` records the cell.
    run(PdfText(objects).withTable(), "listen << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 100 100] /XStep "
                                      "100 /YStep 100 /PaintProc { pop pdf 1 PDFpage } >> matrix makepattern pop");
    EXPECT_EQ(listener.told, "profile ");
}

// ----- bad files

// Loops in files lead to errors or to pages that lack something.
TEST_F(PdfReader, survivesLoops) {
    auto tree = onePage(square);
    // The root is its own only kid and its own parent. It promises one page, but none can be
    // found.
    tree[1] = "<< /Type /Pages /Kids [2 0 R] /Count 1 /Parent 2 0 R >>";
    EXPECT_EQ(run(PdfText(tree).withTable(), "{ pdf 1 PDFpagebbox } stopped = $error /errorname get ="),
              "true\nrangecheck\n");
    auto parents = onePage(square);
    // Page and node name each other as parents, and neither has a box. The search upwards has to
    // end, and the default size of 612 by 792 is used.
    parents[1] = "<< /Type /Pages /Kids [3 0 R] /Count 1 /Parent 3 0 R >>";
    EXPECT_EQ(run(PdfText(parents).withTable(), "pdf 1 PDFpagebbox 4 array astore =="), "[ 0 0 612 792 ] \n");
    auto form = onePage("/F Do", "/XObject << /F 5 0 R >>");
    form.push_back(stream("/Subtype /Form /BBox [0 0 8 4] /Resources << /XObject << /F 5 0 R >> >>", "/F Do"));
    EXPECT_NE(draw(PdfText(form).withTable()), "");
    auto length = onePage(square);
    // The length refers to the very stream that it belongs to, so reading it would need the stream
    // first. The end has to be found by the data.
    length[3].replace(length[3].find("/Length 12"), 10, "/Length 4 0 R");
    EXPECT_EQ(draw(PdfText(length).withTable()), squarePicture);
    // Each array names the next one twice, so that they stand for an enormous one.
    std::vector<std::string> doubling;
    // Forty arrays, objects 5 to 44, with object 45 as the last link. Fully resolved, they would
    // hold two to the power of 40 elements, so the entry must not be unfolded.
    for (size_t next = 6; next < 46; ++next)
        doubling.push_back("[" + std::to_string(next) + " 0 R " + std::to_string(next) + " 0 R]");
    doubling.emplace_back("[1]");
    EXPECT_EQ(draw(PdfText(onePage("/G gs " + square, "/ExtGState << /G << /D 5 0 R >> >>", "", doubling)).withTable()),
              squarePicture);
    // An object stream that holds itself.
    std::vector<std::string> objects = onePage(square);
    // Object 5 is the stream, and its index says that it contains object 5. The cross-references
    // below place it there too, together with object 2.
    objects.push_back(stream("/Type /ObjStm /N 1 /First 4", "5 0 << >>"));
    EXPECT_NE(draw(PdfText(objects).withStream(5, {2, 5})), "");
}

// Whatever a file holds, the engine goes on.
TEST_F(PdfReader, survivesRandomDamage) {
    // A page that touches many parts of the reader at once: a form, clipping, graphics states, an
    // indexed colour space and an annotation, so damage can strike in different places.
    auto objects = onePage("q 1 0 0 rg /F Do 0 0 3 3 re W n /G gs 1 1 m 3 3 l S Q /CS cs 0.5 sc 0 0 4 4 re f",
                           "/XObject << /F 5 0 R >> /ExtGState << /G << /LW 3 /D [[1 2] 0] /BM /Multiply >> >> "
                           "/ColorSpace << /CS [/Indexed /DeviceRGB 1 <000000FFFFFF>] >>",
                           "/Annots [6 0 R]");
    objects.push_back(stream("/Subtype /Form /BBox [0 0 1 1] /Matrix [2 0 0 2 2 0]", "0 0 9 9 re f"));
    objects.push_back("<< /F 4 /Rect [2 0 6 4] /AP << /N 5 0 R >> >>");
    const std::string good = PdfText(objects).withTable();
    // The seed is fixed, so a round that fails can be run again and gives the same file.
    std::mt19937 random(7);
    for (int round = 0; round < 300; ++round) {
        std::string text = good;
        // One to six changes for each file. An erasure takes at most 19 characters, so six of them
        // leave most of the file, and the remainders by its size have a divisor above 0.
        for (unsigned n = random() % 6 + 1; n; --n) {
            const size_t at = random() % text.size();
            switch (random() % 4) {
            case 0:
                text[at] = static_cast<char>(random());
                break;
            case 1:
                // Digits and delimiters, the characters that change structure and numbers. There
                // are 18 of them, which the remainder has to match.
                text[at] = "0123456789<>[]()/ "[random() % 18];
                break;
            case 2:
                text.erase(at, random() % 20);
                break;
            default:
                text.insert(at, text.substr(random() % text.size(), random() % 40));
            }
        }
        // The result is ignored, as damage may lead to any picture or message. The next line asks
        // only whether the interpreter still runs.
        draw(text, "<< /PageNumber 1 >>");
        ASSERT_TRUE(instance.isAlive()) << round;
    }
    // After 300 damaged files, the same interpreter has to draw a good one without a message.
    EXPECT_EQ(draw(PdfText(onePage(square)).withTable()), squarePicture);
}

// The page device and the output types that write planes, under the real start-up library.
#include "pdftext.h"
#include "psinstance.h"

#include "drun/edlfs.h"
#include "drunvexa/idrunvexa.h"
#include "platform/testhost.h"
#include "rip/displaylist/list.h"
#include "rip/displaylist/store.h"
#include "rip/graphics/device.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

using namespace std::string_literals;

namespace {

// Runs PostScript and PDF jobs in an interpreter and compares what they leave behind: the text
// they print and the bytes of the page files on the RAM disk. A typical test joins a request from
// device() with some marks, hands both to run(), and expects an empty string, since an uncaught
// error would show up in the output. It then reads a plate with picture(), file() or
// firstPixels(). Pages written later under the same name replace earlier ones, so a plate has to
// be read before the next job writes it. PDF pages come from document(), whose text simply follows
// the device request in the same job.
struct PageDevice : testing::Test {
    // The pixels of a vexaraw file begin after this many bytes. Size checks add it to the number
    // of pixel bytes, and pixel checks skip it.
    static constexpr size_t rawHeader = 48;
    PsInstance instance{""};

    // Pages have 8 by 4 pixels of one point each. Each plane goes to a file that is named after its plate.
    static std::string device(const std::string& type, const std::string& keys = "") {
        // In the file name %% yields a single percent sign and %s the plate, so the Gray plane
        // goes to %ram%Gray, which is the name that file() builds. The keys land in the same
        // dictionary, so they're settled in one request together with the device.
        return "<< /OutputDevice (" + type + ";dpi=72;width=8p;height=4p;filename=%%ram%%%s) " + keys +
               " >> setpagedevice\n";
    }

    std::string run(const std::string& program) {
        // The line break keeps the last token of the program apart from flush, and flush pushes
        // out buffered text before it is taken.
        instance.runJob(program + "\nflush\n");
        return instance.takeOutput();
    }

    // Draws a PDF page of the device's size. The objects are numbered from 5.
    static std::string document(const std::string& resources, const std::string& content,
                                const std::vector<std::string>& objects = {}) {
        return jobOfPDF(PdfText(onePage(content, resources, "", objects)).withTable());
    }

    // The plate is the name that %s gave the file: Gray, Black or a spot colour for separate
    // planes, and All where the pixels hold their components together.
    std::string file(const std::string& plate) { return instance.readFile(("%ram%" + plate).c_str()); }

    // Rows of a raw plane of 8 bits from the top down: the ink in tenths, '.' for none and '#' for all.
    std::string picture(const std::string& plate) {
        const std::string bytes = file(plate);
        std::string text;
        for (size_t i = rawHeader; i < bytes.size(); ++i) {
            // The slash comes after 8 bytes, so the rows only come out right for planes that are 8
            // pixels wide with one byte for each.
            if (i > rawHeader && (i - rawHeader) % 8 == 0)
                text += '/';
            // The bytes hold light, so they're subtracted from 255, and adding 127 rounds to the
            // nearest tenth. A gray of 0.8 is byte 204: (51 * 10 + 127) / 255 is 2. Byte 255 gives
            // index 0 and byte 0 gives index 10, the two ends of the string.
            text += ".123456789#"[((255 - static_cast<uint8_t>(bytes[i])) * 10 + 127) / 255];
        }
        return text;
    }

    // The first three pixels of a TIFF file with 32 bits for each. The samples are the last bytes of the file.
    std::string firstPixels() {
        const std::string tiff = file("All");
        constexpr size_t pixels = 8 * 4 * 4;
        // A file that is too short gives an empty string, so the comparison fails instead of
        // substr throwing. The 12 bytes are three pixels of the top row.
        return tiff.size() > pixels ? tiff.substr(tiff.size() - pixels, 12) : "";
    }
};

// Four pages of 4 by 2 points share a sheet. The fills reach far outside their page, so a cell
// that didn't clip would spill into its neighbours, and the erasepage of the second page must
// leave the gray of the first. The fourth matrix turns its page by half a turn about the sheet:
// the square at its origin lands in the top right corner. It is black because showpage has reset
// the colour.
TEST_F(PageDevice, SignatureCellsClipAndEraseTheirOwnPage) {
    EXPECT_EQ(run(device("fileband;bits=8;format=vexaraw",
                         "/PageSize [4 2] /Signature true /SignatureDetails << /Type 99 /MediaSize [8 4] "
                         "/Matrices [[1 0 0 1 0 0] [1 0 0 1 4 0] [1 0 0 1 0 2] [-1 0 0 -1 8 4]] >>") +
                  "0.5 setgray -9 -9 99 99 rectfill showpage "
                  "save 0 0 4 2 rectfill erasepage 0 0 1 1 rectfill showpage restore "
                  "0.8 setgray -9 -9 99 99 rectfill showpage "
                  "0 0 1 1 rectfill showpage"),
              "");
    // The upper rows show the third and fourth page, the lower ones the first and second.
    EXPECT_EQ(picture("Gray"), "2222...#/2222..../5555..../5555#...");
}

// The sheet is the page plus its margins: 6 + 2 by 3 + 1 pixels. The origin moves by the margins
// too, so the mark at 0 0 appears in column 2 of the second row from below, and the one at 5 2 in
// the top right corner.
TEST_F(PageDevice, marginsLieBesideThePageOnARoll) {
    EXPECT_EQ(run(device("fileband;roll;bits=8;format=vexaraw", "/PageSize [6 3] /Margins [2 1]") +
                  "0 0 1 1 rectfill 5 2 1 1 rectfill showpage"),
              "");
    EXPECT_EQ(picture("Gray"), ".......#/......../..#...../........");
}

TEST_F(PageDevice, tiffFilesAreCompressedAsTheirFormatSays) {
    // Each format is paired with the number that its compression tag must have and with the
    // PostScript filter that must be able to unpack its strip.
    const struct {
        const char* format;
        size_t scheme;
        const char* decoder;
    } cases[] = {{"tiffg3", 3, "<< /K 0 /Columns 8 /EndOfLine true /BlackIs1 true >> /CCITTFaxDecode"},
                 {"tiffg4", 4, "<< /K -1 /Columns 8 /BlackIs1 true >> /CCITTFaxDecode"},
                 {"tifflzw", 5, "/LZWDecode"},
                 {"tiffpackbits", 32773, "/RunLengthDecode"}};
    for (const auto& c : cases) {
        // The rectangle covers columns 1 to 3 of the two middle rows. With one bit for each pixel
        // that is 01110000, or hexadecimal 70, between two empty rows.
        EXPECT_EQ(run(device("filepage;bits=1;format=" + std::string(c.format)) + "1 1 3 2 rectfill showpage"), "");
        const std::string tiff = file("Gray");
        // Reads 16 bits with the low byte first. Past the end it returns 0, so a truncated file
        // leads to failed expectations and not to reads outside the string.
        const auto wordAt = [&tiff](size_t at) {
            return at + 1 < tiff.size() ? static_cast<uint8_t>(tiff[at]) + 256U * static_cast<uint8_t>(tiff[at + 1])
                                        : 0;
        };
        std::map<size_t, size_t> values;
        // The word at 4 is the offset of the directory, which starts with its number of entries.
        // The order of the declarations matters, as left is read just before the place that at has
        // been set to. Entries take 12 bytes, with the tag at 0 and the value at 8. The low 16
        // bits suffice for a file this small.
        for (size_t at = wordAt(4) + 2, left = wordAt(at - 2); left > 0; --left, at += 12)
            values[wordAt(at)] = wordAt(at + 8);
        constexpr size_t compression = 259, stripOffsets = 273;
        EXPECT_EQ(values[compression], c.scheme) << c.format;
        // The interpreter decodes the strip itself: it opens the file, moves to the strip's
        // offset, puts the filter on top and prints the four rows in base 16.
        EXPECT_EQ(run("(%ram%Gray) (r) file dup " + std::to_string(values[stripOffsets]) + " setfileposition " +
                      c.decoder + " filter 4 string readstring pop { 16 3 string cvrs print ( ) print } forall"),
                  "0 70 70 0 ")
            << c.format;
    }
}

// Two pages of two copies make four files, as %d differs for each copy. The type is part of the
// name, so the second round doesn't count the files of the first.
TEST_F(PageDevice, eachCopyHasANumberAndAFileOfItsOwn) {
    for (const std::string type : {"fileband", "filepage"})
        EXPECT_EQ(run("<< /OutputDevice (" + type + ";dpi=72;width=8p;height=4p;format=vexaraw;filename=%%ram%%" +
                      type + "%d) /NumCopies 2 >> setpagedevice showpage showpage 0 (%ram%" + type +
                      "*) { pop 1 add } 99 string filenameforall ="),
                  "4\n");
}

TEST_F(PageDevice, PoliciesDecideOnWhatTheDeviceLacks) {
    // Without a policy of its own an unknown output type is ignored and the key stays null, while
    // policy 0 turns it into an error. A value of the wrong type fails whatever the policy says.
    // The last case shows that a strict policy does no harm when the device already has what is
    // asked for.
    const struct {
        const char *request, *key, *answer;
    } cases[] = {
        {"/OutputType (Sorter)", "/OutputType", "null"},
        {"/OutputType (Sorter) /OutputAttributes << 1 << /OutputType (Sorter) >> >>", "/OutputType", "(Sorter)"},
        {"/OutputType (Sorter) /Policies << /OutputType 0 >>", "/OutputType", "configurationerror"},
        {"/OutputType 3", "/OutputType", "typecheck"},
        {"/HWResolution [600 600]", "/HWResolution", "72"},
        {"/HWResolution [600 600] /Policies << /HWResolution 0 >>", "/HWResolution", "configurationerror"},
        {"/HWResolution [72 72] /Policies << /HWResolution 0 >>", "/HWResolution", "72"},
    };
    for (const auto& c : cases) {
        // The program prints one thing in either case: the name of the error if the request was
        // refused, or else the value that the device now has for the key.
        const std::string answer = run(device("fileband;format=discard") + "{ << " + c.request +
                                       " >> setpagedevice } stopped { $error /errorname get } { currentpagedevice " +
                                       c.key + " get } ifelse ==");
        // A search is enough and needed, since the resolution is printed as an array and an error
        // name with a slash.
        EXPECT_NE(answer.find(c.answer), std::string::npos) << c.request << ": " << answer;
    }
}

TEST_F(PageDevice, ASheetIsTurnedForALargerPageOfTheOtherOrientation) {
    // The page is upright and the sheet lies on its side, so the sheet is turned to 4 by 8. The
    // matrix stays the identity: the page is neither scaled nor rotated to fit.
    EXPECT_EQ(run(device("fileband;format=discard", "/PageSize [50 100] /Policies << /PageSize 5 >>") +
                  "matrix currentmatrix == clippath pathbbox 4 array astore =="),
              "[ 1 0 0 1 0 0 ] \n[ 0 0 4 8 ] \n"); // The device has sheets of 8 by 4 points.
}

// Policy 2 asks the host, for media, trays, and the keys that only the device knows.
TEST_F(PageDevice, TheHostSettlesPolicyTwo) {
    // The callback is a plain function pointer and can't carry captures, so its answer and its
    // record of questions are static.
    static int32_t answer;
    static std::string asked;
    const auto ask = [](rip::rip_context* ctx, const rip::ps_dict*, rip::ps_value key, rip::ps_value) {
        // The space after each key makes the record show how many questions there were and in
        // which order.
        asked += std::string(rip::ps_name_chars(ctx, key)) + ' ';
        return answer;
    };
    // An answer means different things for different keys: 1 settles a tray, an output type or a
    // resolution, whereas a page size is settled by 3 and refused by 2. Where nobody can be asked,
    // the request fails as if the host had refused it.
    const struct {
        const char *request, *keys;
        int32_t answer; // -1: there is nobody to ask
        const char* result;
    } cases[] = {
        {"/MediaColor (blue)", "MediaColor ", 1, "ok"},
        {"/MediaColor (blue)", "MediaColor ", 0, "configurationerror"},
        {"/MediaColor (blue)", "", -1, "configurationerror"},
        {"/PageSize [70 50]", "PageSize ", 3, "ok"},
        {"/PageSize [70 50]", "PageSize ", 2, "configurationerror"},
        {"/OutputType (Sorter)", "OutputType ", 1, "ok"},
        {"/HWResolution [600 600]", "HWResolution ", 1, "ok"},
    };
    for (const auto& c : cases) {
        asked.clear();
        answer = c.answer;
        // The plus turns the lambda into a function pointer, which gives both branches of the
        // conditional a common type.
        instance.context->config->page_device_policy = c.answer < 0 ? nullptr : +ask;
        // PolicyNotFound covers the keys that Policies doesn't list. PageSize gets its own entry
        // beside it. The word ok is only reached if setpagedevice returns, otherwise the error's
        // name is printed in its place.
        EXPECT_EQ(run(device("fileband;format=discard") + "{ << " + c.request +
                      " /Policies << /PolicyNotFound 2 /PageSize 2 >> >> setpagedevice (ok) } stopped "
                      "{ $error /errorname get } if = clear"),
                  std::string(c.result) + "\n")
            << c.request;
        EXPECT_EQ(asked, c.keys) << c.request;
    }
}

TEST_F(PageDevice, TheHostHasAStepBeforeAPageGoesOut) {
    static int steps;
    // Static data outlives the fixture, so the count starts afresh in case the test is repeated in
    // one process.
    steps = 0;
    instance.context->config->page_output_step = [](rip::rip_context*) {
        ++steps;
        return rip::ps_value(rip::rip_status::ok);
    };
    // EndPage gets the page count and a reason, and 2 is the reason when the device is given up.
    // This procedure lets a page out for showpage but not for the change of device, so there is
    // one step.
    run(device("filepage;format=discard", "/EndPage { exch pop 2 ne }") + "showpage");
    EXPECT_EQ(steps, 1);
    // Now it's the other way round. Giving up the first of these two devices puts out its page,
    // which is the second step. The device before them still refuses at that moment, and the last
    // one refuses for any reason.
    run(device("filepage;format=discard", "/EndPage { exch pop 2 eq }") +
        device("filepage;format=discard", "/EndPage { pop pop false }"));
    EXPECT_EQ(steps, 2); // the page that the device is left with
}

// None of the engine's own devices has trays or a second side, but a host's may.
TEST_F(PageDevice, ADeviceWithTraysAndDuplex) {
    // The program is fed in parts because the flags have to be changed on the device that is
    // current, after it was set and before the request that depends on them.
    instance.feed(device("fileband;bits=8;format=vexaraw"));
    instance.context->gs->page_device->pd_flags |= rip::PD_SOURCES_MERGE | rip::PD_DUPLEX_CAPABLE;
    // Tray 1 matches both the size and the colour, and tray 2 neither, although Priority names it
    // first. The sheet therefore gets two rows.
    instance.feed("<< /InputAttributes << 0 null 1 << /PageSize [8 2] /MediaColor (blue) >> 2 << /PageSize [8 3] >> "
                  "/Priority [2] >> /PageSize [8 2] /MediaColor (blue) /Duplex true /Tumble true >> setpagedevice "
                  "0 0 1 1 rectfill showpage 0 0 2 1 rectfill showpage flush\n");
    EXPECT_EQ(instance.takeOutput(), "");
    // The file holds the second page, which replaced the first. It is the back of a tumbled sheet
    // and so turned by half a turn: the mark at the lower left appears at the upper right.
    EXPECT_EQ(picture("Gray"), "......##/........");
}

TEST_F(PageDevice, DevicesThatAskHearOfGsaveAndGrestoreBeforeAndAfter) {
    // The callback has no captures, so it collects the events in a static string.
    static std::string events;
    rip::dev_class listener{.name = "@listener", .flags = rip::dev_gstate_events, .state = 0};
    // The event is passed on to the next node. A node that kept it would hide gsave and grestore
    // from the devices beneath.
    listener.gstate_event = [](rip::rip_context* ctx, int32_t event, rip::dev_node* node) {
        events += std::to_string(event);
        return rip::send_gstate_event(ctx, event, node->next);
    };
    instance.feed(device("fileband;bits=8;format=vexaraw"));
    ASSERT_EQ(rip::dev_push(instance.context, listener), rip::rip_status::ok);
    instance.feed("gsave 0 0 1 1 rectfill grestore\n");
    // gsave and grestore report two events each. Taking the string empties it for a later
    // repetition.
    EXPECT_EQ(std::exchange(events, {}), "5173");
    instance.feed("2 0 1 1 rectfill showpage flush\n");
    // Both squares are there, the one from within gsave and the one after grestore, so marks pass
    // through the listener to the device.
    EXPECT_EQ(instance.takeOutput() + picture("Gray"), "......../......../......../#.#.....");
}

TEST_F(PageDevice, LightInksTakeFaintCyanAndMagenta) {
    // The order has both light inks and a spot colour, Gold, but no Tin. That decides which of the
    // marks below fall back to their alternate colour.
    const std::string plates = "/SeparationColorNames [/Black /Cyan /Magenta /Yellow /LightCyan /LightMagenta /Gold]";
    // The marks fill one column each. Column 0 has faint cyan, 1 a gray, 2 Cyan with Gold. Column
    // 3 names Tin, which has no plate, so the whole colour goes through its procedure to gray 0.3.
    // Column 7 mixes three equal lights with Gold. The image covers columns 4 and 5 with a faint
    // cyan pixel and a magenta one.
    const std::string marks =
        "0.1 0.6 0 0 setcmykcolor 0 0 1 4 rectfill 0.3 setgray 1 0 1 4 rectfill "
        "[/DeviceN [/Cyan /Gold] /DeviceCMYK {0 0}] setcolorspace 0.9 0.4 setcolor 2 0 1 4 rectfill "
        "[/DeviceN [/Gold /Tin] /DeviceGray {pop}] setcolorspace 0.3 0.4 setcolor 3 0 1 4 rectfill "
        "[/DeviceN [/Red /Green /Blue /Gold] /DeviceRGB {pop}] setcolorspace 0.8 0.8 0.8 0.5 setcolor "
        "7.5 0 moveto 0 4 rlineto stroke "
        "4 0 translate 2 4 scale 2 1 8 [2 0 0 1 0 0] <e6ffff ff00ff> false 3 colorimage showpage";
    // The marks run from the bottom to the top of the page, so one row tells enough.
    const auto topRow = [this](const char* plate) { return picture(plate).substr(0, 8); };
    EXPECT_EQ(run(device("newfiledn;bits=8;format=vexaraw", plates) + marks), "");
    // Gray 0.3 is 0.7 of black in columns 1 and 3, and the three equal tints of 0.8 in column 7
    // become 0.8 of black.
    EXPECT_EQ(topRow("Black"), ".7.7...8");
    EXPECT_EQ(topRow("Cyan"), "..9.....");
    // The 0.1 of cyan in the fill and the image's E6, which also lacks about 0.1 of red light,
    // both go to the light ink, at 0.4. The plate for full cyan stays empty there, while 0.9 in
    // column 2 goes to it alone.
    EXPECT_EQ(topRow("LightCyan"), "4...4...");
    EXPECT_EQ(topRow("Magenta"), "6....#..");
    EXPECT_EQ(topRow("Gold"), "..4....5");

    // The glyph is a solid square that is larger than the page, so text is checked as well: its
    // magenta must reach the magenta plate without any black.
    EXPECT_EQ(run(device("newfiledn;bits=8;format=vexaraw", plates) +
                  "0 1 0 0 setcmykcolor /ZapfDingbats findfont 20 scalefont setfont -2 -2 moveto (n) show showpage"),
              "");
    EXPECT_EQ(topRow("Magenta") + topRow("Black"), "########........");

    // The upper threshold is for colours, the lower one for images.
    EXPECT_EQ(run(device("newfiledn;bits=8;format=vexaraw;color_thresh_hi=65000", plates) + marks), "");
    // With the other threshold the fill in column 0 no longer uses light cyan, but the image in
    // column 4 still does.
    EXPECT_EQ(topRow("LightCyan"), "....4...");
    // Black and Cyan alone aren't enough for this device, and the request is refused.
    EXPECT_NE(run(device("newfiledn", "/SeparationColorNames [/Black /Cyan]")).find("configurationerror"),
              std::string::npos);

    // Gray has to arrive on the black plate at the same strength when colours pass through CIE
    // spaces: 0.2 of light is 0.8 of ink.
    EXPECT_EQ(run(device("newfiledn;bits=8;format=vexaraw", plates + " /UseCIEColor true") +
                  "0.2 setgray 0 0 8 4 rectfill showpage"),
              "");
    EXPECT_EQ(topRow("Black"), "88888888");
}

// Marks of such a group come to the plates together, when it ends.
TEST_F(PageDevice, GroupsOfAnotherColourSpaceReachLightInksToo) {
    // Five columns: red, blue, a faint cyan, then green and Gold at half opacity. Red is magenta
    // with yellow, blue is cyan with magenta, and half of green is 0.5 of cyan and of yellow.
    const std::string marks = "1 0 0 rg 0 0 1 4 re f 0 0 1 rg 1 0 1 4 re f 0.9 1 1 rg 2 0 1 4 re f "
                              "/A gs 0 1 0 rg 3 0 1 4 re f /Gold cs 1 scn 4 0 1 4 re f";
    const std::string resources = "/ExtGState <</A <</ca 0.5>>>> /ColorSpace <</Gold [/Separation /Gold /DeviceGray "
                                  "<</FunctionType 2 /Domain [0 1] /C0 [1] /C1 [0] /N 1>>]>>";
    // The expected rows are the same for both spaces, so neither the light ink nor the spot colour
    // may be lost when the group is blended in a space that has no such colorants.
    for (const char* space : {"DeviceRGB", "DeviceCMYK"}) {
        const std::string group = "/Subtype /Form /BBox [0 0 8 4] /Group <</S /Transparency /I true /CS /" +
                                  std::string(space) + ">> /Resources <<" + resources + ">>";
        EXPECT_EQ(run(device("newfiledn;bits=8;format=vexaraw",
                             "/SeparationColorNames [/Black /Cyan /Magenta /Yellow /LightCyan /LightMagenta /Gold]") +
                      document("/XObject <</X 5 0 R>>", "/X Do", {stream(group, marks)})),
                  "");
        std::string rows;
        // The order of the plates here is that of the expected string, five columns for each.
        for (const char* plate : {"Black", "Cyan", "Magenta", "Yellow", "LightCyan", "LightMagenta", "Gold"})
            rows += picture(plate).substr(0, 5) + ' ';
        EXPECT_EQ(rows, "..... .#.5. ##... #..5. ..4.. ..... ....5 ") << space;
    }
}

// The ink may be chosen before overprint is turned on or off, and the line's width in the cell changes nothing.
TEST_F(PageDevice, PatternsInOneInkOverprintAsTheirMarkDoes) {
    // The cell is one point square, and its line is 1.5 wide, so it fills the cell completely and
    // the pattern looks like a solid fill. It has no colour of its own: the ink comes from the
    // colour space.
    const std::string cell = "/PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 1 1] /XStep 1 /YStep 1 "
                             "/Resources << >>";
    // The ink is chosen once, before the first gs. Columns 0 and 1 and columns 4 and 5 overprint,
    // columns 2 and 3 don't.
    EXPECT_EQ(run(device("filebandseparation;bits=8;format=vexaraw", "/SeparationColorNames [/Gold]") +
                  document("/Pattern <</Cell 5 0 R>> /ExtGState <</On <</OP true>> /Off <</OP false>>>> /ColorSpace "
                           "<</Ink [/Pattern [/Separation /Gold /DeviceGray <</FunctionType 2 /Domain [0 1] /C0 [1] "
                           "/C1 [0] /N 1>>]]>>",
                           "1 0 0 0 k 0 0 8 4 re f /Ink cs 1 /Cell scn /On gs 0 0 2 4 re f /Off gs 2 0 2 4 re f "
                           "/On gs 4 0 2 4 re f",
                           {stream(cell, "1.5 w 0 .5 m 1 .5 l S")})),
              "");
    // Cyan is missing only under the pattern that was painted with overprint off, and Gold is
    // there under all three.
    EXPECT_EQ(picture("Cyan").substr(0, 8) + " " + picture("Gold").substr(0, 8), "##..#### ######..");
}

TEST_F(PageDevice, NewColorantsGetPlatesUnlessAnOrderLeavesThemOut) {
    // The columns are the device type, the keys set along with it, the colorants of a second
    // request, and the separation order that must result. An explicit order survives new names, as
    // with Black or Tin. Without one the order follows the names: they are added to the process
    // colours, or for the dn type they replace the earlier names.
    const struct {
        const char *type, *before, *names, *order;
    } cases[] = {
        {"filebandseparation", "", "[/Gold]", "Cyan Magenta Yellow Black Gold"},
        {"filebandseparation", "/SeparationOrder [/Black]", "[/Gold]", "Black"},
        {"filebandseparation;dn", "/SeparationColorNames [/Tin /Cyan]", "[/Gold]", "Gold"},
        {"filebandseparation;dn", "/SeparationColorNames [/Tin /Cyan] /SeparationOrder [/Tin]", "[/Tin /Cyan]", "Tin"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            run(device(c.type + ";bits=8;format=discard"s, c.before) + "<< /SeparationColorNames " + c.names +
                " >> setpagedevice currentpagedevice /SeparationOrder get { =string cvs print ( ) print } forall"),
            c.order + " "s);
}

// The first colour counts as much as later ones: what it has no ink for stays.
TEST_F(PageDevice, DocumentsOverprintInksWithoutPlates) {
    // Tin has no plate, so its function turns it into magenta: 0.5 in columns 0 and 1 and full
    // strength in 4 and 5. Both marks must leave the cyan beneath them, including the first, whose
    // colour was set just after the graphics state.
    run(device("filebandseparation;bits=8;format=vexaraw") +
        document("/ExtGState <</G <</op true/OPM 1>>>>/ColorSpace <</D [/DeviceN[/Tin]/DeviceCMYK<</FunctionType 2/N 1"
                 "/Domain[0 1]/C0[0 0 0 0]/C1[0 1 0 0]>>]>>",
                 "1 0 0 0 k 0 0 8 4 re f /G gs /D cs .5 scn 0 0 2 4 re f 1 scn 4 0 2 4 re f"));
    EXPECT_EQ(picture("Cyan").substr(0, 8), "########");
    EXPECT_EQ(picture("Magenta").substr(0, 8), "55..##..");
}

// Where colours pass through transfer functions, new settings still hold for those that were chosen before.
TEST_F(PageDevice, OverprintHoldsForBothColoursOfADocument) {
    // In the first pair OP alone also turns on overprint for fills, which op had turned off. In
    // the second, the overprint mode arrives after overprint itself.
    for (const auto& [first, second] :
         {std::pair{"/OP true/op false/OPM 1", "/OP true"}, std::pair{"/OP true", "/OPM 1"}}) {
        // The transfer function squares its input, so 0 and 1 stay as they are and the expected
        // values are simple. Both the fill and the stroke colour are chosen before the overprint
        // settings.
        run(device("filebandseparation;bits=8;format=vexaraw") +
            document("/ExtGState <</T <</TR <</FunctionType 2/Domain[0 1]/N 2>>>>/A <<"s + first + ">>/B <<" + second +
                         ">>>>",
                     "0 1 0 0 k 0 0 8 4 re f /T gs 1 0 0 0 k 1 0 0 0 K /A gs /B gs 0 0 2 4 re f 2 w 5 0 m 5 4 l S"));
        // The fill covers columns 0 and 1, the stroke of width 2 around x = 5 columns 4 and 5.
        // Magenta survives beneath both.
        EXPECT_EQ(picture("Cyan").substr(0, 8), "##..##..") << second;
        EXPECT_EQ(picture("Magenta").substr(0, 8), "########") << second;
    }
}

// The colours of a group depend on colorants whose plates aren't written, too.
TEST_F(PageDevice, GroupsLookAlikeWhateverPlatesAreWritten) {
    // Red covers columns 0 to 3, and gray 0.2 at half opacity columns 2 to 5. The gray has no
    // magenta, so it halves that of the red. Its 0.8 of black becomes 0.4 wherever it lies.
    const std::string page =
        document("/XObject <</X 5 0 R>>", "/X Do",
                 {stream("/Subtype/Form/BBox[0 0 8 4]/Group <</S/Transparency/I true/CS/DeviceRGB>>/Resources "
                         "<</ExtGState <</G <</ca .5>>>>>>",
                         "1 0 0 rg 0 0 4 4 re f /G gs .2 g 2 0 4 4 re f")});
    // The second and third order leave out process plates that the group's colours need. Magenta
    // and black must come out as they do with all four.
    for (const char* plates : {"/Cyan /Magenta /Yellow /Black", "/Magenta /Black", "/Gold /Black /Magenta"}) {
        run(device("filebandseparation;bits=8;format=vexaraw",
                   std::string("/SeparationColorNames [/Gold] /SeparationOrder [") + plates + "]") +
            page);
        EXPECT_EQ(picture("Magenta").substr(0, 8), "##55....") << plates;
        EXPECT_EQ(picture("Black").substr(0, 8), "..4444..") << plates;
    }
}

TEST_F(PageDevice, FormsShowTheirContentWhereNoProgramMayRun) {
    // Object 5 is the form and object 6 the PostScript that may take its place. They mark
    // different columns, so the picture tells which one ran.
    const std::string page = document(
        "/XObject <</X 5 0 R>>", "/X Do",
        {stream("/Subtype/Form/BBox[0 0 8 4]/Subtype2/PS/PS 6 0 R", "0 0 2 4 re f"), stream("", "4 0 2 4 rectfill")});
    for (const bool disabled : {false, true}) {
        // The user parameter is set ahead of the page in the same job, so it is in force when the
        // form is drawn.
        run(std::string("<< /DisablePSXObjects ") + (disabled ? "true" : "false") + " >> setuserparams " +
            device("fileband;bits=8;format=vexaraw") + page);
        EXPECT_EQ(picture("Gray").substr(0, 8), disabled ? "##......" : "....##..");
    }
}

TEST_F(PageDevice, PagesMayBeAsLargeAsTheirMarks) {
    const std::string type = device("fileband;autobbox;bits=8;format=vexaraw");
    EXPECT_EQ(run(type + "2 1 3 2 rectfill showpage"), "");
    // The page shrinks to the rectangle of 3 by 2 pixels. Only the size is compared, as picture()
    // expects rows of 8.
    EXPECT_EQ(file("Gray").size(), rawHeader + 6);
    EXPECT_EQ(run(type + "showpage"), "");
    // A page without marks still has one pixel, so the file isn't left without any.
    EXPECT_EQ(file("Gray").size(), rawHeader + 1);

    EXPECT_EQ(run(device("fileband;autobbox;bits=8;format=libtiff") + "2 1 3 2 rectfill showpage"), "");
    // The pixels follow directly on the 8 bytes of the TIFF header, and six zeros are the six
    // black pixels.
    EXPECT_EQ(file("Gray").substr(8, 6), std::string(6, '\0'));
}

TEST_F(PageDevice, RefusedOpacityPlatesLeaveTheOldDevice) {
    // The request fails inside stopped, so the program goes on and draws. The mark has to reach
    // the Black plate of the device that was there before, which shows that the refusal changed
    // nothing.
    EXPECT_EQ(run(device("filepageseparation;bits=8;format=vexaraw") +
                  "{ << /SeparationColorNames [/VEXAAlphaAsSpot] /SeparationOrder [/Black /VEXAAlphaAsSpot] >> "
                  "setpagedevice } stopped { $error /errorname get = clear } if 0 0 1 4 rectfill showpage"),
              "configurationerror\n");
    EXPECT_EQ(picture("Black").substr(0, 8), "#.......");
}

TEST_F(PageDevice, ASheetThatCannotBeWrittenGoesOutOnce) {
    const std::string next = device("fileband;format=discard");
    // One showpage fills only the first of two cells, so the sheet is still waiting when the next
    // device is set. Writing it then fails, because the file name ends in %x. The second request
    // for the same device, outside stopped, must not try the sheet again: a further error would
    // show in the output.
    EXPECT_EQ(run("<< /OutputDevice (fileband;bits=8;dpi=72;width=8p;height=4p;filename=%%ram%%%x) /Signature true "
                  "/SignatureDetails << /Type 99 /MediaSize [8 4] /Matrices [[1 0 0 1 0 0] [1 0 0 1 4 0]] >> >> "
                  "setpagedevice showpage { " +
                  next + "} stopped { $error /errorname get = clear } if " + next),
              "rangecheck\n");
}

// A shading is drawn after its job has restored the VM, so it reads copies of the streams that its procedures name.
TEST_F(PageDevice, ShadingsReadTheirOwnCopyOfAStream) {
    // The double slash puts the stream object itself into the procedure. The restore before
    // showpage discards the stream while the page is still only recorded. The fourth byte, 4C, is
    // 76 of 255, a light of 0.3 and thus 0.7 of ink on the whole page.
    EXPECT_EQ(run(device("fileband;bits=8;format=vexaraw") +
                  "save /table <ff00ff4c> /ReusableStreamDecode filter def << /ShadingType 2 /Coords [0 0 8 0] "
                  "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0] /C1 [1] >> /ColorSpace "
                  "[/Separation /Gold /DeviceGray { pop //table 3 setfileposition //table read pop 255 div }] "
                  ">> shfill restore showpage"),
              "");
    EXPECT_EQ(picture("Gray"), "77777777/77777777/77777777/77777777");
}

TEST_F(PageDevice, AveragedPixelsMayHaveAnOpacity) {
    // The rectangle is 1.5 pixels wide in the top row, so the first pixel is covered and the
    // second half covered. With two samples to a side, that is exact.
    EXPECT_EQ(run(device("antialiased;bits=32;filter=box;supersample=2", "/ProcessColorModel /DeviceRGB") +
                  "1 0 0 setrgbcolor 0 3 1.5 1 rectfill showpage"),
              "");
    // The colours are multiplied by the opacity.
    EXPECT_EQ(firstPixels(), std::string("\xFF\0\0\xFF\x7F\x3F\x3F\x7F\0\0\0\0", 12));
}

// With a palette, the pixels of other devices are numbers of colours; those have no average.
TEST_F(PageDevice, AveragedPixelsOfAPaletteAreColours) {
    // Although 16 bits are asked for, the file has four bytes for each pixel, in the order cyan,
    // magenta, yellow, black. Half coverage gives half of the magenta.
    EXPECT_EQ(run(device("antialiased;bits=16;palette;filter=box;supersample=2") +
                  "0 1 0 0 setcmykcolor 0 3 1.5 1 rectfill showpage"),
              "");
    EXPECT_EQ(firstPixels(), std::string("\0\xFF\0\0\0\x7F\0\0\0\0\0\0", 12));
}

TEST_F(PageDevice, AveragedPixelsKeepTheirSizeOnARoll) {
    EXPECT_EQ(run(device("antialiased;roll;bits=8;format=vexaraw", "/HWResolution [72 72]") + "showpage"), "");
    // The file has the pixels of the page, not the four times as many samples that they are
    // averaged from.
    EXPECT_EQ(file("Gray").size(), rawHeader + 8 * 4);
}

TEST_F(PageDevice, DitherDiffusesImagesAndKeepsLineArt) {
    // The black bar fills three pixels of the bottom row and the image the two upper rows. The
    // device writes one bit for each pixel, so a row is one byte, with ones for ink.
    EXPECT_EQ(run(device("dither;format=vexaraw", "/Separations false /ProcessColorModel /DeviceGray") +
                  "0 0 3 1 rectfill 0 2 translate 8 2 scale 1 1 8 [1 0 0 1 0 0] <80> image showpage"),
              "");
    const std::string rows = file("Gray").substr(rawHeader);
    ASSERT_EQ(rows.size(), 4U);
    // The image is a medium gray, so about 8 of its 16 pixels get a dot. Which ones is left to the
    // diffusion, hence the tolerance.
    EXPECT_NEAR(std::popcount(uint8_t(rows[0])) + std::popcount(uint8_t(rows[1])), 8, 2);
    // The bar comes out solid as 11100000, and no error from the image above has leaked into the
    // empty row or into the bar.
    EXPECT_EQ(rows.substr(2), std::string("\x00\xE0", 2));

    // A mask shows what lies beneath it.
    EXPECT_EQ(run(device("dither;format=vexaraw", "/Separations false /ProcessColorModel /DeviceGray") +
                  "0 0 8 4 rectfill 8 4 scale << /ImageType 4 /MaskColor [0] /Width 2 "
                  "/Height 1 /BitsPerComponent 8 /Decode [0 1] /ImageMatrix [2 0 0 1 0 0] /DataSource <4000> >> image "
                  "showpage"),
              "");
    int dots = 0;
    for (const char row : file("Gray").substr(rawHeader)) {
        // The left half has 16 pixels with 0.75 of ink, which makes about 12 dots. The right half
        // must be solid black in each row, since it shows the page beneath the mask.
        dots += std::popcount(uint8_t(row & 0xF0));
        EXPECT_EQ(row & 0x0F, 0x0F);
    }
    EXPECT_NEAR(dots, 12, 1);
}

// Errors go on from band to band, and from one image's part to its next.
TEST_F(PageDevice, DiffusionIsTheSameInBandsOfAnyHeight) {
    const std::string page =
        "/strip { gsave translate 40 9 scale 40 1 8 [40 0 0 1 0 0] { ramp } image grestore } def "
        "/ramp 40 string def 0 1 39 { ramp exch dup 5 mul 30 add put } for "
        "0 31 strip 20 11 strip 3 1 strip << /ShadingType 2 /ColorSpace /DeviceGray /BBox [44 1 62 39] "
        "/Coords [44 0 62 20] /Function << /FunctionType 2 /N 1 /Domain [0 1] >> >> shfill showpage";
    // Serpentine rows and a perturbation make the result depend on the row's number and on earlier
    // state, which is just what could go wrong when a band starts in the middle of the page.
    const std::string screen = "<< /EDSParams << /WeightRows 2 /WeightColumns 3 /PixelColumn 1 /Denominator 16 "
                               "/Weights [0 0 7 0 0 3 5 1 0 0 0 0 0 0 0 0 0 0 0 0] /UseSerpentine 1 "
                               "/Perturbation 0.3 /DropSizes 1 >> >> setuserparams ";
    // Paints the page with bands of the given number of rows and returns the pixels. The band is
    // counted as 64 bytes a row, one for each pixel of the width.
    const auto paint = [&](const std::string& type, int bandRows) {
        run(screen + "<< /OutputDevice (" + type + ";dpi=72;width=64p;height=40p;format=vexaraw;filename=%%ram%%page;" +
            "bandsize=" + std::to_string(bandRows * 64) +
            ") /Separations false /ProcessColorModel /DeviceGray >> setpagedevice " + page);
        return file("page").substr(rawHeader);
    };
    for (const char* type : {"fileband;eds;bits=8", "dither"}) {
        // A band of 1000 rows holds the entire page of 40 and serves as the reference.
        const std::string whole = paint(type, 1000);
        // 64 pixels a row in 8 bytes: both types write single bits, also the one that is asked for
        // 8.
        EXPECT_EQ(whole.size(), 8U * 40) << type;
        // 10 divides the height evenly and 7 doesn't, so the last band is also tried at a smaller
        // height.
        for (int rows : {7, 10})
            EXPECT_EQ(paint(type, rows), whole) << type << ' ' << rows;
    }
}

TEST_F(PageDevice, TurnedStencilsAndDeepImagesOnWholePages) {
    // Only the first of the mask's two pixels is painted. The matrix makes it a slanted shape
    // between y = 1 and 3. At the middle of its lower row it runs from x = 0.25 to 2.25, at that
    // of the upper row from 0.75 to 2.75, so it moves right by one pixel.
    EXPECT_EQ(run(device("filepageseparation;bits=8;format=vexaraw") +
                  "[2 0 1 2 0 1] concat 2 1 true [1 0 0 1 0 0] <80> imagemask showpage"),
              "");
    EXPECT_EQ(picture("Black"), "......../.##...../##....../........");
    EXPECT_EQ(run(device("filepage;bits=16;format=vexaraw") + "8 4 scale 1 1 12 [1 0 0 1 0 0] <1230> image showpage"),
              "");
    // The sample 123 of 12 bits is stretched to 16 bits and not just shifted: 291 * 65535 / 4095
    // is hexadecimal 1231.
    EXPECT_EQ(file("Gray").substr(rawHeader, 2), "\x12\x31");
}

TEST_F(PageDevice, LibtiffWritesLargeAndCompressedFiles) {
    EXPECT_EQ(run(device("fileband;bits=8;format=libtiff=8cp") + "0 3 8 1 rectfill showpage"), "");
    const std::string tiff = file("Gray");
    // The plus sign is 43, the version number of TIFF files with 64-bit offsets.
    EXPECT_EQ(tiff.substr(0, 3), "II+");
    // The header takes 16 bytes. F9 means that the next byte is repeated 257 - 249 = 8 times: a
    // row of zeros for the black bar at the top, then a white row.
    EXPECT_EQ(tiff.substr(16, 4), std::string("\xF9\x00\xF9\xFF", 4)); // the first two rows as runs
}

TEST_F(PageDevice, FilesGetTheColoursOfNumberedPixels) {
    // The left half has half of black, which is 80, and the right half an image with a different
    // value for each ink.
    const std::string page = "0 0 0 0.5 setcmykcolor 0 0 4 4 rectfill 4 0 translate 4 4 scale "
                             "1 1 8 [1 0 0 1 0 0] <10FF4000> false 4 colorimage showpage";
    for (const std::string type :
         {"filepage;bits=16;palette", "filebandseparation;bits=16;palette", "fileband;bits=32"}) {
        EXPECT_EQ(run(device(type + ";format=tiff") + page), "") << type;
        // The last 20 bytes are the last five pixels of the bottom row: one of the fill and four
        // of the image. They're the colours themselves, in the order cyan, magenta, yellow, black,
        // also where the device's pixels are palette numbers.
        EXPECT_EQ(file("All").substr(file("All").size() - 20),
                  std::string("\0\0\0\x80\x10\xFF\x40\0\x10\xFF\x40\0\x10\xFF\x40\0\x10\xFF\x40\0", 20))
            << type;
    }
}

TEST_F(PageDevice, TiffRefusesAStripOfMoreThanFourGigabytes) {
    // 66000 * 66000 bytes are 4,356,000,000, more than the 4,294,967,296 that 32 bits can count.
    // The error's information must be a pair of strings, and the program prints the type of both.
    EXPECT_EQ(run("{ << /OutputDevice (fileband;dpi=72;bits=8;width=66000p;height=66000p;format=tiff;"
                  "filename=%%ram%%large) /PageSize [66000 66000] >> setpagedevice showpage } stopped "
                  "{ $error /errorname get = $error /errorinfo get { type = } forall } if"),
              "limitcheck\nstringtype\nstringtype\n");
}

// A ramp runs from the middle of the page outwards.
TEST_F(PageDevice, shapedBlendsGetAsManySamplesAsTheEnvironmentSays) {
    const auto draw = [this](const char* samplesPerInch) {
        // The variable is set only while this object lives, so the next call starts from the
        // environment as it was.
        const platform::scoped_environment setting("D_AA_LPICONTROL", samplesPerInch);
        EXPECT_EQ(run(device("filebandseparationaa;bits=8;aafactor=8;format=vexaraw",
                             "/ProcessColorModel /DeviceGray /Separations true") +
                      "<00204060 80A0C0FF> 8 /custom 1 0 [8 0 0 8 0 -2] /radial ##_drunblend_## showpage"),
                  "");
        return picture("Gray");
    };
    // The ramp is centred on the page, so the picture is the same from left to right and from top
    // to bottom.
    EXPECT_EQ(draw("300"), "#864468#/97422479/97422479/#864468#");
    // 18 samples an inch at 72 dots an inch is one for every 4 pixels, too coarse for a page of 8
    // by 4 to show the ramp.
    EXPECT_EQ(draw("18"), "77777777/77777777/77777777/77777777");
    // An empty value, text, a negative number and one that is far too large fall back to the
    // default instead of being used in part.
    for (const char* ignored : {"", "abc", "-18", "99999999999"}) // That leaves half the resolution.
        EXPECT_EQ(draw(ignored), "#865568#/97522579/97522579/#865568#") << ignored;
}

TEST_F(PageDevice, BlackOverprintSparesOnlyTheProcessColours) {
    // The colour All puts 0.5 on the five plates. Then pure black is painted on two pixels of the
    // bottom row.
    EXPECT_EQ(run(device("filepageseparation;bits=8;format=vexaraw",
                         "/SeparationColorNames [/Gold] /SeparationOrder [/Cyan /Magenta /Yellow /Black /Gold]") +
                  "<< /BlackOverprint true >> setuserparams "
                  "[/Separation /All /DeviceGray {}] setcolorspace 0.5 setcolor 0 0 8 4 rectfill "
                  "0 0 0 1 setcmykcolor 0 0 2 1 rectfill showpage"),
              "");
    EXPECT_EQ(picture("Cyan"), "55555555/55555555/55555555/55555555");
    EXPECT_EQ(picture("Black"), "55555555/55555555/55555555/##555555");
    // The black overprints cyan, so that plate is unchanged, but it knocks the spot colour out,
    // leaving two empty pixels.
    EXPECT_EQ(picture("Gold"), "55555555/55555555/55555555/..555555");
}

TEST_F(PageDevice, AnInkThatIsNamedLikeALightHasItsPlate) {
    const std::string output =
        device("filebandseparation;bits=8;format=vexaraw",
               "/SeparationColorNames [/Green] /SeparationOrder [/Cyan /Magenta /Yellow /Black /Green]");
    // The same marks come once from PostScript and once from PDF: a fill with the full tint on the
    // left and an image with half of it on the right.
    for (const std::string& page :
         {"[/Separation /Green /DeviceCMYK { 0 1 index 0 }] setcolorspace 1 setcolor 0 0 4 4 rectfill "
          "4 0 translate 4 4 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [0 1] "
          "/ImageMatrix [1 0 0 1 0 0] /DataSource <80> >> image showpage"s,
          document("/ColorSpace<</Ink[/Separation/Green/DeviceGray 5 0 R]>>",
                   "/Ink cs 1 scn 0 0 4 4 re f 4 0 0 4 4 0 cm BI/W 1/H 1/BPC 8/CS/Ink/F/AHx ID 80> EI",
                   {"<</FunctionType 2/N 1/Domain[0 1]/C0[1]/C1[0]>>"})}) {
        run(output + page);
        EXPECT_EQ(picture("Green"), "####5555/####5555/####5555/####5555") << page;
        // In the PDF the alternate space is gray. If the ink were replaced by its alternate
        // colour, black would show up here.
        EXPECT_EQ(picture("Black"), "......../......../......../........") << page;
    }
}

TEST_F(PageDevice, ColoursOfNothingButNoneLeaveNoMarks) {
    // The ink None is tried as a separation and as the only colorant of a DeviceN space, on
    // devices with packed pixels and on one with plates.
    for (const std::string space : {"[/Separation /None /DeviceGray {}]", "[/DeviceN [/None] /DeviceGray {}]"})
        for (const auto& [type, plane] : {std::pair{"filepage;bits=24", "All"},
                                          {"fileband;bits=32", "All"},
                                          {"filepage;bits=8", "Gray"},
                                          {"filebandseparation;bits=8", "Cyan"}}) {
            const std::string output =
                device(std::string(type) + ";format=vexaraw") + "1 0 0 0 setcmykcolor 0 0 8 4 rectfill ";
            EXPECT_EQ(run(output + "showpage"), "");
            // The page with cyan alone is the reference. Each run sets the device anew, so the two
            // files differ only if the second mark left something.
            const std::string before = file(plane);
            EXPECT_EQ(run(output + space + " setcolorspace 0.5 setcolor 0 0 4 4 rectfill showpage"), "");
            EXPECT_EQ(file(plane), before) << space << type;
        }
}

TEST_F(PageDevice, FillsAndImagesTreatLightWithoutATintAlike) {
    // The samples 33, 66 and 00 are the tints 0.2, 0.4 and 0 of the fill, so both marks ask for
    // the same colour.
    const std::string image = "8 4 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /ImageMatrix "
                              "[1 0 0 1 0 0] /Decode [0 1 0 1 0 1] /DataSource <336600> >> image ";
    // Red gets 66 and blue 33, in the order of the device rather than that of the names. Green
    // isn't named: without overprint it becomes 0, with overprint it keeps the CC of the gray
    // beneath. None adds nothing in either case.
    for (const auto& [overprint, pixel] : {std::pair{"false", "\x66\0\x33"s}, {"true", "\x66\xCC\x33"s}})
        for (const std::string& mark : {"0.2 0.4 0 setcolor 0 0 8 4 rectfill "s, image}) {
            EXPECT_EQ(run(device("fileband;bits=24;format=vexaraw") + "0.8 setgray 0 0 8 4 rectfill " + overprint +
                          " setoverprint [/DeviceN [/Blue /Red /None] /DeviceRGB {}] setcolorspace " + mark +
                          "showpage"),
                      "");
            EXPECT_EQ(file("All").substr(rawHeader, 3), pixel) << overprint << ' ' << mark;
        }
}

TEST_F(PageDevice, InksOutOfRangeMayStayAsTheyAre) {
    const std::string page =
        device("fileband;bits=32;format=vexaraw") + "true setoverprintmode 0.4 1 0 0 setcmykcolor 0 0 8 4 rectfill ";
    // The page beneath has 0.4 of cyan, which is 66, and full magenta. A cyan of -1 either counts
    // as 0, or it means that the plate stays as it is. Magenta is 0 in each case. The lengths are
    // given because the strings contain zeros.
    const std::pair<std::string, std::string> cases[] = {
        {"-1 0 0 0 setcmykcolor", {"\0\0\0", 3}},
        {"-1 0 0 0 setcmykoverprint", {"\0\x66\0", 3}},
        {"<< /CMYKPlaneMask true >> setuserparams -1 0 0 0 setcmykcolor", {"\0\x66\0", 3}},
    };
    for (const auto& [colour, pixel] : cases) {
        EXPECT_EQ(run(page + colour + " 0 0 8 4 rectfill showpage"), "") << colour;
        EXPECT_EQ(file("All").substr(rawHeader, 3), pixel) << colour; // black, cyan, magenta
    }
}

// The process plates stand in for a spot colour, but its ink is printed once.
TEST_F(PageDevice, SimulatedSpotColoursReplaceTheirOwnInkAndMixWithOthers) {
    // ink takes a tint and a name from the stack and makes a separation that looks like magenta.
    // The full Rose lies under a lighter Rose, and Pink lies over that in the two lower rows of
    // the right half.
    EXPECT_EQ(
        run(device("fileband;bits=32;format=vexaraw") +
            "<< /SimulateOverprint true >> setuserparams true setoverprint /ink { [/Separation 3 -1 roll "
            "/DeviceCMYK { 0 exch 0 0 }] setcolorspace setcolor } def "
            "1 /Rose ink 0 0 6 4 rectfill 0.4 /Rose ink 2 0 6 4 rectfill 0.4 /Pink ink 4 0 4 2 rectfill showpage"),
        "");
    const std::string pixels = file("All").substr(rawHeader);
    // The planes lie in the order black, cyan, magenta, yellow.
    const auto magenta = [&](size_t x, size_t y) { return static_cast<uint8_t>(pixels[4 * (y * 8 + x) + 2]); };
    // Column 0 has only the first Rose. Where the second covers it, 0.4 * 255 = 102 remains, as if
    // the first had not been there.
    EXPECT_EQ(magenta(0, 0), 255);
    for (size_t x : {2, 5, 7})
        EXPECT_EQ(magenta(x, 0), 102) << x;
    // Two different inks each let 0.6 of the light through, so 0.64 of magenta results, or 163.
    EXPECT_EQ(magenta(5, 3), 163); // 1 - 0.6 * 0.6
}

// Plates that a mark paints hold its own ink afterwards, and the others keep theirs. A new page is white.
TEST_F(PageDevice, SimulatedOverprintLeavesOtherPlatesAlone) {
    // The page beneath has 0.4 of every process ink, which is 66. In the second case the zeros for
    // magenta and black leave 66 in place, while cyan and yellow become FF and 33. A separation
    // named Magenta is different: even its tint of 0 is painted, and clears that plate.
    const std::pair<const char*, std::string> cases[] = {
        // black, cyan, magenta, yellow
        {"showpage ", {"\0\0\0\0", 4}},
        {"1 0 0.2 0 setcmykcolor 0 0 8 4 rectfill ", "\x66\xFF\x66\x33"},
        {"0.2 0.2 0.2 0.2 setcmykcolor 0 0 8 4 rectfill ", "\x33\x33\x33\x33"},
        {"[/Separation /Magenta /DeviceCMYK { 0 exch 0 0 }] setcolorspace 0 setcolor 0 0 8 4 rectfill ",
         {"\x66\x66\0\x66", 4}},
    };
    for (const char* type : {"fileband", "filepage"})
        for (const auto& [mark, pixel] : cases) {
            EXPECT_EQ(run(device(type + ";bits=32;format=vexaraw"s) +
                          "<< /SimulateOverprint true >> setuserparams true setoverprint true setoverprintmode "
                          "0.4 0.4 0.4 0.4 setcmykcolor 0 0 8 4 rectfill " +
                          mark + "showpage"),
                      "");
            EXPECT_EQ(file("All").substr(rawHeader, 4), pixel) << type << ' ' << mark;
        }
    // The same cases with a file for each plate, at both depths.
    for (const char* bits : {"8", "16"})
        for (const auto& [mark, pixel] : cases) {
            run(device("filebandseparation;format=vexaraw;bits="s + bits) +
                "<< /SimulateOverprint true >> setuserparams true setoverprint true setoverprintmode "
                "0.4 0.4 0.4 0.4 setcmykcolor 0 0 8 4 rectfill " +
                mark + "showpage");
            std::string plates; // They hold light.
            for (const char* plate : {"Black", "Cyan", "Magenta", "Yellow"})
                plates += static_cast<char>(~file(plate)[rawHeader]);
            EXPECT_EQ(plates, pixel) << bits << ' ' << mark;
        }
}

// Some drivers write negative pictures under an inverting transfer function. Gray ones need no ink but black, as on
// other pages, and so do gray fills.
TEST_F(PageDevice, GrayMarksPaintOnlyBlackUnderInvertingTransferFunctions) {
    // The function turns the light of 0.8 into 0.2, so 0.8 of ink, or CC, must be printed. The
    // image has the same value as its only sample.
    const std::string inverted = "{ 1 exch sub } settransfer 0.8 setgray ";
    for (const char* mark : {"0 0 8 4 rectfill ", "8 4 scale 1 1 8 matrix { <CC> } image "}) {
        EXPECT_EQ(run(device("fileband;bits=32;format=vexaraw") + inverted + mark + "showpage"), "");
        EXPECT_EQ(file("All").substr(rawHeader, 4), "\xCC\0\0\0"s) << mark;
        EXPECT_EQ(run(device("filebandseparation;bits=8;format=vexaraw", "/SeparationColorNames [/Rose]") + inverted +
                      mark + "showpage"),
                  "");
        // If the inversion were applied to cyan, magenta and yellow as well, their missing ink
        // would turn into full ink. Here they stay empty.
        EXPECT_EQ(picture("Cyan").substr(0, 8) + picture("Black").substr(0, 8), "........88888888") << mark;
        EXPECT_EQ(picture("Rose").substr(0, 8), "########") << mark; // It inverts white there, as behind the mark.
    }
}

TEST_F(PageDevice, PaperErasedUnderAnInvertingTransferFunctionLooksAsIfFilledWithWhite) {
    const std::string inverted = "{ 1 exch sub } settransfer ";
    // Erasing and filling with white must give the same page: full black, because white is
    // inverted, and no other process ink.
    for (const char* white : {"erasepage ", "1 setgray 0 0 8 4 rectfill "}) {
        EXPECT_EQ(run(device("fileband;bits=32;format=vexaraw") + inverted + white + "showpage"), "");
        EXPECT_EQ(file("All").substr(rawHeader, 4), "\xFF\0\0\0"s) << white;
        EXPECT_EQ(run(device("filebandseparation;bits=8;format=vexaraw") + inverted + white + "showpage"), "");
        EXPECT_EQ(picture("Cyan").substr(0, 8) + picture("Black").substr(0, 8), "........########") << white;
        const std::string listed = "/ProcessColorModel /DeviceN /SeparationColorNames [/Cyan /Black]";
        EXPECT_EQ(run(device("filebandseparation;bits=8;format=vexaraw", listed) + inverted + white + "showpage"), "");
        // Where Cyan and Black are listed as colorants of a DeviceN device, cyan is inverted on
        // its own, so both plates are full.
        EXPECT_EQ(picture("Cyan").substr(0, 8) + picture("Black").substr(0, 8), "################") << white;
    }
}

// An ink that is called like a light is a colour like others, unless the page lists it.
TEST_F(PageDevice, InksCalledLikeLightsHavePlatesWhereTheyAreListed) {
    for (const char* mark : {"0.6 setcolor 0 0 8 4 rectfill ",
                             "8 4 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /ImageMatrix matrix "
                             "/Decode [0 1] /DataSource <99> >> image "})
        for (const bool listed : {false, true}) {
            run(device("filebandseparation;bits=8;format=vexaraw",
                       std::string("/ProcessColorModel /DeviceRGB ") + (listed ? "/SeparationColorNames [/Red]" : "")) +
                "[/Separation /Red /DeviceRGB { 1 exch sub 1 exch dup }] setcolorspace " + mark + "showpage");
            // The procedure keeps red at full light and lowers green and blue by the tint. So
            // without a Red plate in the list, 0.6 of ink appears on the Green plate, and with it
            // on Red alone. The image's sample 99 is 0.6 as well.
            EXPECT_EQ(picture("Red").substr(0, 8) + picture("Green").substr(0, 8),
                      listed ? "66666666........" : "........66666666")
                << mark;
        }
}

// Images, masks and shadings do as fills do.
TEST_F(PageDevice, SimulatedSpotImagesReplaceTheirOwnInkAndMixWithOthers) {
    // Marks are painted over 0.5 of Rose in the left half and over pure cyan in the right half.
    // 0.4 of Rose replaces its own ink: 102. 0.4 of Pink mixes with it: 1 - 0.5 * 0.6 is 0.7, or
    // 178. The white gray image clears both, and the CMYK image clears cyan although the overprint
    // mode is on.
    const struct {
        const char* mark;
        int overRose, overCyan; // magenta where the mark lies over its own ink, and cyan where it lies over cyan
    } cases[] = {
        {"<66> /Rose space picture", 102, 255},
        {"<66> /Pink space picture", 178, 255},
        {"0.4 /Rose ink 8 4 scale 8 1 true [8 0 0 1 0 0] {<55>} imagemask", 102, 255},
        {"<< /ShadingType 2 /Coords [0 0 8 0] /ColorSpace [/DeviceN [/Rose /Teal] /DeviceCMYK {pop 0 exch 0 0}] "
         "/Function << /FunctionType 2 /Domain [0 1] /C0 [0.4 0] /C1 [0.4 0] /N 1 >> /Extend [true true] >> shfill",
         102, 255},
        {"<ff> /DeviceGray setcolorspace picture", 0, 0},
        {"/decode [0 1 0 1 0 1 0 1] def true setoverprintmode <00660000> /DeviceCMYK setcolorspace picture", 178, 0},
    };
    for (const auto& c : cases) {
        // The mark comes after the definitions, so a case can define decode anew before picture
        // uses it, as the image with four components does.
        EXPECT_EQ(run(device("fileband;bits=32;format=vexaraw") +
                      "<< /SimulateOverprint true >> setuserparams true setoverprint /space { [/Separation 3 -1 roll "
                      "/DeviceCMYK { 0 exch 0 0 }] setcolorspace } def /ink { space setcolor } def "
                      "/decode [0 1] def /picture { /data exch def 8 4 scale << /ImageType 1 /Width 1 /Height 1 "
                      "/BitsPerComponent 8 "
                      "/ImageMatrix [1 0 0 1 0 0] /Decode decode /DataSource data >> image } def "
                      "0.5 /Rose ink 0 0 4 4 rectfill 1 0 0 0 setcmykcolor 4 0 4 4 rectfill " +
                      c.mark + " showpage"),
                  "")
            << c.mark;
        const std::string pixels = file("All").substr(rawHeader);
        // Pixel 1 of the top row lies in the Rose half and pixel 5 in the cyan half. Both have odd
        // numbers, where the stencil 01010101 paints.
        EXPECT_EQ(static_cast<uint8_t>(pixels[4 * 1 + 2]), c.overRose) << c.mark;
        EXPECT_EQ(static_cast<uint8_t>(pixels[4 * 5 + 1]), c.overCyan) << c.mark;
    }
}

// A later page, or another band, may show the same glyph under another flatness.
TEST_F(PageDevice, CachedGlyphsLookTheSameWhateverTheFlatness) {
    const auto letter = [](const std::string& flatness) {
        // A fresh interpreter for each letter starts without glyphs from the previous one, so the
        // flatness really is in force when the glyph is first made.
        PsInstance fresh{""};
        fresh.runJob("<< /OutputDevice (fileband;bits=8;format=vexaraw;dpi=72;width=64p;height=64p;filename=%%ram%%a) "
                     ">> setpagedevice " +
                     flatness + " setflat /Helvetica 90 selectfont 5 8 moveto (o) show showpage\n");
        return fresh.readFile("%ram%a");
    };
    const std::string fine = letter("0.2");
    // Two blank pages would be equal too, so there has to be at least one black pixel.
    EXPECT_NE(fine.find('\0', rawHeader), std::string::npos) << "the letter is there";
    EXPECT_EQ(letter("50"), fine);
}

TEST_F(PageDevice, aRequestEndsTheNullDeviceUnlessItFails) {
    // The first request ends the null device, even one that was set twice, and the square at 1 1
    // is drawn. The second request is malformed and fails, so the null device stays and swallows
    // the mark at 5 0. The grestore then brings back the page device for showpage.
    EXPECT_EQ(run(device("fileband;bits=8;format=vexaraw", "/ProcessColorModel /DeviceGray") +
                  "nulldevice nulldevice << /NumCopies 1 >> setpagedevice 1 1 2 2 rectfill gsave nulldevice "
                  "{ << /PageSize 0 >> setpagedevice } stopped clear initclip 5 0 2 2 rectfill grestore showpage"),
              "");
    EXPECT_EQ(picture("Gray"), "......../.##...../.##...../........");
}

// A server that runs for days sets a device for each of its jobs.
TEST_F(PageDevice, AProgramMaySetAnyNumberOfDevicesInTurn) {
    // startjob makes the job a permanent one, whose effects aren't undone at its end. The 65536
    // requests exceed what a 16-bit count could hold. The marks after them show that the device
    // still draws and that gsave and grestore still work.
    EXPECT_EQ(run("true 0 startjob pop " + device("fileband;bits=8;format=vexaraw", "/ProcessColorModel /DeviceGray") +
                  "65536 { << >> setpagedevice } repeat 1 1 2 2 rectfill gsave 5 0 2 2 rectfill grestore showpage"),
              "");
    EXPECT_EQ(picture("Gray"), "......../.##...../.##..##./.....##.");
}

TEST_F(PageDevice, LaterErrorsDontTellOfARefusedRequest) {
    // info runs a procedure, drops what it leaves on the stack and prints the error information.
    // The second error is an ordinary typecheck, and its information must be null instead of the
    // key left by the first.
    EXPECT_EQ(run("/info { stopped clear $error /errorinfo get == } def "
                  "{ << /OutputDevice (nosuch) >> setpagedevice } info { 1 (a) add } info"),
              "[ /OutputDevice (nosuch) ] \n-null- \n");
}

// A host may ask for the pixels in its own memory. They are those that other pages of this depth have in their files,
// except that single bits count light there, and ink in files.
TEST_F(PageDevice, PixelsInMemoryOfTheHostAreThoseOfFiles) {
    constexpr size_t width = 40, height = 300;
    const std::string size = ";dpi=72;width=40p;height=300p;bits=";
    // The art has process and RGB colours, a slanted edge, a gray and a single pixel in the top
    // left corner, which would reveal a shift or a mirrored page.
    const std::string art =
        " 0 0.3 1 setrgbcolor 3 3 30 290 rectfill 0 1 0.2 0 setcmykcolor 20 100 moveto 40 300 lineto 40 0 lineto fill "
        "0.5 setgray 0 150 9 60 rectfill 0 setgray 0 299 1 1 rectfill showpage";
    const struct {
        size_t bits, pixelStride;
        bool reversed;
    } cases[] = {{1, 1, false}, {8, 1, false},  {8, 3, false}, {24, 3, false}, {24, 3, true},
                 {24, 4, true}, {32, 4, false}, {32, 4, true}, {32, 5, false}};
    // The cases vary the depth, the distance between pixels and the order of the components. A
    // distance that is larger than the pixel leaves gaps between pixels, which the comparison
    // skips.
    for (const auto& c : cases) {
        const size_t components = std::max<size_t>(c.bits / 8, 1), row = width * c.bits / 8;
        // Seven bytes more than the pixels need, so a row that is written too long or at the wrong
        // distance is noticed.
        const size_t stride = width * c.pixelStride + 7;
        std::vector<uint8_t> memory(stride * height, 0x5A);
        instance.buffers = {memory.data()};
        // One job draws the art twice: into buffer 0, the vector above, and then into a file of
        // the same size and depth.
        EXPECT_EQ(run("<< /OutputDevice (filebanddirect" + size + std::to_string(c.bits) +
                      ";buffer=0;stride=" + std::to_string(stride) + ";pixelstride=" + std::to_string(c.pixelStride) +
                      (c.reversed ? ";reversecomponents=1" : "") + ") >> setpagedevice" + art +
                      " << /OutputDevice (fileband;format=vexaraw;filename=%%ram%%page" + size +
                      std::to_string(c.bits) + ") >> setpagedevice" + art),
                  "");
        const std::string wanted = instance.readFile("%ram%page");
        ASSERT_EQ(wanted.size(), rawHeader + row * height) << c.bits;
        // Mismatches are counted, so a failure gives one line and not up to 48,000.
        size_t wrong = 0;
        for (size_t y = 0; y < height; ++y)
            for (size_t i = 0; i < row; ++i) {
                const size_t component = i % components;
                // Translates a byte of the file to its place in memory. With 24 bits, a distance
                // of 4 and reversed components, byte 3 is the first component of pixel 1 and lies
                // at 1 * 4 + 2 = 6.
                const size_t at =
                    i / components * c.pixelStride + (c.reversed ? components - 1 - component : component);
                const uint8_t flip = c.bits == 1 ? 0xFF : 0;
                wrong += (memory[y * stride + at] ^ flip) != static_cast<uint8_t>(wanted[rawHeader + y * row + i]);
            }
        EXPECT_EQ(wrong, 0U) << c.bits << ' ' << c.pixelStride << ' ' << c.reversed;
        // The last of the spare bytes after the first row must still have the value that the
        // vector was filled with.
        EXPECT_EQ(memory[stride - 1], 0x5A) << "what follows a row is the host's";
    }
}

// The device names a buffer by its index in the host's list, which has one entry here. Refused are
// indices outside the list, a list where just one of two is valid, and numbers that look like
// addresses. 4294967296 is 2 to the 32nd and would become the valid index 0 if it were cut to 32
// bits.
TEST_F(PageDevice, ProgramsReachNoMemoryButTheHostsBuffers) {
    uint8_t pixel = 0;
    instance.buffers = {&pixel};
    for (const char* type :
         {"filebanddirect;buffer=1;stride=8", "filebanddirect;buffer=-1;stride=8",
          "filebanddirect;buffer=0x7f0012345678;stride=8", "filebanddirect;buffer=7f0012345678;stride=8",
          "filebandseparation;format=mem;buffers=0,1;strides=8,8",
          "filebandseparation;format=mem;buffers=0x7f0012345678;strides=8",
          "filebandseparation;format=mem;buffers=7f0012345678;strides=8",
          "filebandseparation;format=mem;buffers=4294967296;strides=8"})
        EXPECT_NE(
            run(std::string("<< /OutputDevice (") + type + ") >> setpagedevice showpage").find("configurationerror"),
            std::string::npos)
            << type;
}

TEST_F(PageDevice, CachedUserPathsAreKeptOnceAndPaintedAnywhere) {
    // The path is painted once between save and restore and once elsewhere. One entry in the cache
    // means that it survived the restore and that its position isn't part of the key. The size in
    // the status must also equal the system parameter and be more than 0.
    EXPECT_EQ(run(device("filepage;bits=8;format=vexaraw") +
                  "/u {ucache 0 0 3 3 setbbox 0 0 moveto 3 0 lineto 0 3 lineto closepath} def "
                  "save /u load ufill restore 4 1 translate /u load ufill ucachestatus pop pop = pop "
                  "currentsystemparams /CurUPathCache get 2 copy eq = 0 gt = pop pop showpage"),
              "1\ntrue\ntrue\n");
    EXPECT_EQ(picture("Gray"), "....#.../#...##../##..###./###.....");
}

TEST_F(PageDevice, DashesOfCachedUserPathsBelongToTheKey) {
    // entries prints the number of cached paths and removes the rest of the status from the stack.
    // The same dashes at another place add no entry, and a different dash array adds one.
    EXPECT_EQ(run(device("filepage;bits=8;format=vexaraw") +
                  "/u {ucache 0 0 4 1 setbbox 0 0.5 moveto 4 0.5 lineto} def /entries { ucachestatus pop pop = pop pop "
                  "pop } def 1 setmiterlimit [2] 0 setdash /u load ustroke 4 1 translate /u load ustroke entries "
                  "[2 1] 0 setdash 0 1 translate /u load ustroke entries showpage"),
              "1\n2\n");
    // With dashes of 2 and gaps of 2, column 3 stays empty. With a gap of 1 the next dash begins
    // there, so a wrongly reused entry would show.
    EXPECT_EQ(picture("Gray"), "......../....####/....###./###.....");
}

TEST_F(PageDevice, FarNegativeDashOffsetsFallIntoThePattern) {
    // An offset this large can't be reduced by adding one period after another in reasonable time.
    // What currentdash returns must lie between 0 and 4.3, the length of the longer pattern, 3.3 +
    // 1.
    EXPECT_EQ(run("[[1e-10] [3.3 1]] { -1e35 setdash currentdash exch pop dup 0 ge exch 4.3 le and = } forall"),
              "true\ntrue\n");
}

// A job may hold many large patterns, and needs memory for itself.
TEST(DisplayLists, togetherTakeHalfOfTheMemory) {
    const DrunVexa::shared_ptr<DrunVexa::IDrunVexa> root = DrunVexa::IDrunVexa::create();
    // The instance is given a file system of its own, so records that don't fit in memory have
    // somewhere to go.
    const DIZ::CEDLFS files(root);
    PsInstance instance("", nullptr, &files);
    instance.runJob("");
    rip::rip_context* ctx = instance.context;
    // The limit for all display lists together is half of the reserved memory.
    const uint64_t most = rip::mem_reserved(ctx) / 2;
    constexpr size_t piece = 200'000;
    std::vector<rip::display_list*> lists;
    rip::rip_status error = rip::rip_status::ok;
    for (uint8_t number = 1; number <= 3; ++number) {
        lists.push_back(rip::dl_form_list_new(ctx, &error));
        ASSERT_NE(lists.back(), nullptr);
        // Each of the three lists grows to half of the limit, so together they need one and a half
        // times as much as they may keep in memory.
        for (uint64_t size = 0; size < most / 2; size += piece) {
            rip::dl_position at;
            // The first byte of each piece gets the list's number, which identifies the records
            // when they are read back.
            uint8_t* bytes = lists.back()->store->records.append(ctx, piece, at, &error);
            ASSERT_NE(bytes, nullptr) << static_cast<int>(error);
            *bytes = number;
        }
    }
    // The total may exceed the limit by at most two pieces for each list, which allows for blocks
    // that are still in use.
    EXPECT_LE(rip::dl_total_bytes(ctx), static_cast<int64_t>(most + lists.size() * 2 * piece));
    for (size_t i = 0; i < lists.size(); ++i) {
        // Reading the first block must work wherever it is by now, and it must belong to the right
        // list.
        const uint8_t* first = lists[i]->store->records.block(ctx, 0, &error);
        ASSERT_NE(first, nullptr);
        EXPECT_EQ(*first, i + 1);
        rip::ps_unref(ctx, lists[i]);
    }
    // Once the lists are released, nothing may remain in the count, or later jobs would have less
    // room.
    EXPECT_EQ(rip::dl_total_bytes(ctx), 0);
}

} // namespace

// Whole sessions go through the input and the renderer. In the pictures a pixel is one of the job's units.
#include "drunvexa/pclxlin/pxlinput.h"
#include "drunvexa/pclfonts/builtinfonts.h"
#include "drunvexa/pclxlin/pxltest.h"
#include "drunvexa/printjob/printjobtest.h"

#include "controller/losses.h"
#include "controller/streams/teststreams.h"
#include "dom/nodes/dompage.h"
#include "platform/testhost.h"

using namespace DIZ;

namespace DrunVexa::pxl {
namespace {

// The helpers below return operators as byte strings, which are joined into sessions, drawn and
// compared with pictures in text: a letter for each pixel, a slash between rows.
class PxlInput : public PrintJobTest {
protected:
    // Members are initialised before this body runs, so input exists here although it is declared
    // last.
    PxlInput() : PrintJobTest(eFormatPCLXL) { input->setResolution(96); }

    struct CPictureCase {
        const char* name;
        std::string marks;
        std::string picture;
    };
    // The size comes from the text: there is one row more than slashes, and one more character
    // makes the rows equally long. So ".rr./...." with 9 characters has 2 rows of (9 + 1) / 2 - 1
    // = 4 pixels. Rows of unequal length would give a wrong width.
    void expectPictures(std::initializer_list<CPictureCase> cases) {
        for (const CPictureCase& c : cases) {
            const auto height = uint32_t(std::ranges::count(c.picture, '/')) + 1;
            const CPicture picture = render(pagesOf(session(page(noPen + c.marks))).at(0));
            EXPECT_EQ(describe(picture, uint32_t(c.picture.size() + 1) / height - 1, height), c.picture) << c.name;
        }
    }

    // Bit 0 is red, bit 1 green and bit 2 blue, so 6 gives the bytes 0, 255, 255, and red | blue
    // is magenta.
    static std::string rgb(int colours) {
        return bytes({colours & 1 ? 255 : 0, colours & 2 ? 255 : 0, colours & 4 ? 255 : 0});
    }
    static std::string brush(int colours) { return op(ePOSetBrushSource, array(RGBColor, rgb(colours))); }
    static std::string at(int x, int y) { return op(ePOSetCursor, xy(Cursor, x, y)); }
    static std::string lineTo(int x, int y) { return op(ePOLinePath, xy(EndPoint, x, y)); }
    static std::string fill(int left, int top, int right, int bottom) {
        return op(ePORectangle, box(left, top, right, bottom));
    }
    static std::string rectangles(std::initializer_list<std::string> boxes) {
        std::string path = op(ePONewPath);
        for (const std::string& each : boxes)
            path += op(ePORectanglePath, each);
        return path;
    }
    // A pixel of the raster is one unit. The depth is 0, 1 or 2 for 1, 4 or 8 bits.
    static std::string raster(int width, int height, bool indexed = false, int depth = 2) {
        return u8(ColorMapping, indexed) + u8(ColorDepth, depth) + s16(SourceWidth, width) + s16(SourceHeight, height) +
               xy(DestinationSize, width, height);
    }
    static std::string rows(int start, int count, int compression) {
        return s16(StartLine, start) + s16(BlockHeight, count) + u8(CompressMode, compression) +
               u8(PadBytesMultiple, 1);
    }
    static std::string image(const std::string& format, const std::string& blocks) {
        return at(0, 0) + op(ePOBeginImage, format) + blocks + op(ePOEndImage);
    }
    // One row.
    static std::string pattern(int id, int persistence, const std::string& pixels) {
        return op(ePOBeginRastPattern,
                  raster(int(pixels.size() / 3), 1) + s16(PatternDefineID, id) + u8(PatternPersistence, persistence)) +
               op(ePOReadRastPattern, rows(0, 1, 0), pixels) + op(ePOEndRastPattern);
    }
    static std::string userStream(const std::string& name, const std::string& operators) {
        // A user stream needs a stream header of its own. Its length has to fit s16, so the data
        // can't exceed 32,767 bytes.
        const std::string data = streamHeader + operators;
        return op(ePOBeginStream, array(StreamName, name)) +
               op(ePOReadStream, s16(StreamDataLength, int(data.size())), data) + op(ePOEndStream);
    }
    static std::string execute(const std::string& name) { return op(ePOExecStream, array(StreamName, name)); }

    static std::string fontHeader(int technology, const std::string& segment, const std::string& data) {
        // Behind the first four words come segments: two letters, a length of two words with the
        // high one first, and the data. The high word is fixed at 0 here. The words 0xFFFF, 0, 0
        // are a last segment without data.
        const std::string header =
            words({0, 14, technology << 8, 0}) + segment + words({0, int(data.size())}) + data + words({0xFFFF, 0, 0});
        return op(ePOBeginFontHeader, array(FontName, "soft") + u8(FontFormat, 0)) +
               op(ePOReadFontHeader, s16(FontHeaderLength, int(header.size())), header) + op(ePOEndFontHeader);
    }
    static std::string character(int code, const std::string& data) {
        return op(ePOBeginChar, array(FontName, "soft")) +
               op(ePOReadChar, s16(CharCode, code) + s16(CharDataSize, int(data.size())), data) + op(ePOEndChar);
    }
    // Four pixels wide, one high, and just above the baseline.
    static std::string bitmapCharacter(int code, int bits) {
        // The pixels are the high half of the row's only byte: 0b1010 becomes 0xA0, black at
        // pixels 0 and 2.
        return character(code, words({0, 0, 1, 4, 1}) + bytes({bits << 4}));
    }
    static std::string font(const std::string& name, int size, int symbolSet = 14) {
        return op(ePOSetFont, array(FontName, name) + s16(CharSize, size) + s16(SymbolSet, symbolSet));
    }
    static std::string text(const std::string& codes, int spacing) {
        return op(ePOText, array(TextData, codes) + array(XSpacingData, std::string(codes.size(), char(spacing))));
    }

    static constexpr int black = 0, red = 1, green = 2, blue = 4, white = 7;
    // Painting strokes as well as fills, so without this the pen would blacken pixels around the
    // shapes.
    const std::string noPen = op(ePOSetPenSource, u8(NullPen, 0));
    const std::string bitmapFont = fontHeader(254, "BR", words({96, 96}));
    const shared_ptr<IPCLXLInput> input = getInput<IPCLXLInput>();
};

TEST_F(PxlInput, pathsAreFilledAndClipped) {
    // Both rectangles run the same way round, so pixel (2, 1) has a winding number of 2: the
    // non-zero rule fills it, and the even-odd rule leaves it open.
    const std::string all = fill(0, 0, 9, 9), nested = rectangles({box(0, 0, 5, 3), box(2, 1, 3, 2)});
    const std::string interior = u8(ClipRegion, 0), evenOddClip = op(ePOSetClipMode, u8(ClipMode, 1));
    // The clips share x from 2 to 4 and y from 0 to 1, so only pixels 2 and 3 of the top row can
    // be drawn on.
    const std::string twoClips = op(ePOSetClipRectangle, interior + box(1, 0, 4, 1)) + rectangles({box(2, 0, 9, 9)}) +
                                 op(ePOSetClipIntersect, interior);
    // Groups can't be nested as deeply as this.
    std::string thousandClips;
    // Each rectangle contains all that twoClips leaves, so the thousand intersections must not
    // change the result.
    for (int i = 0; i < 1000; ++i)
        thousandClips += rectangles({box(0, 0, 9, 9)}) + op(ePOSetClipIntersect, interior);
    // In the user streams case "a" marks its origin and moves it by 2, and the move outlasts the
    // stream: "b" marks pixels 0 and 2, and the last "a" marks 4. In the pattern case the origin
    // is 1, so pixel 0 gets the last colour, blue. The curve reaches 3/4 of the height of its
    // control points, 3 of 4, so the fourth row stays empty. The saved state case pops once more
    // than it pushed, which must do no harm.
    expectPictures({
        {"brush", brush(red) + fill(1, 0, 3, 1), ".rr./...."},
        {"no brush", op(ePOSetBrushSource, u8(NullBrush, 0)) + all, ".."},
        {"non-zero", nested + op(ePOPaintPath), "#####./#####./#####."},
        {"even-odd", op(ePOSetFillMode, u8(FillMode, 1)) + nested + op(ePOPaintPath), "#####./##.##./#####."},
        {"scan lines",
         op(ePOBeginScan) +
             op(ePOScanLineRel, u8(NumberOfScanLines, 2),
                bytes({3, 0, 0, 0, 0, 2, 0, 0, 0, 1, 1, 2}) + bytes({1, 0, 1, 0, 1, 0, 2, 1, 0, 3, 0})) +
             op(ePOEndScan),
         "#.##../..###."},
        {"embedded points",
         at(1, 0) + op(ePOLineRelPath, u8(NumberOfPoints, 3) + u8(PointType, 1), bytes({2, 0, 0, 1, -2, 0})) +
             op(ePOPaintPath),
         ".##./...."},
        {"curve",
         at(1, 0) + op(ePOBezierPath, xy(ControlPoint1, 1, 4) + xy(ControlPoint2, 7, 4) + xy(EndPoint, 7, 0)) +
             op(ePOPaintPath),
         ".######./.######./..####../........"},
        {"embedded curves",
         at(1, 0) +
             op(ePOBezierRelPath, u8(NumberOfPoints, 6) + u8(PointType, 1),
                bytes({0, 4, 6, 4, 6, 0, 0, 0, -6, 0, -6, 0})) +
             op(ePOPaintPath),
         ".######./.######./..####../........"},
        {"origin and scale",
         op(ePOSetPageOrigin, xy(PageOrigin, 1, 0)) + op(ePOSetPageScale, xy(PageScale, 3, 1)) + fill(0, 0, 1, 1),
         ".###."},
        {"rotation",
         op(ePOSetPageOrigin, xy(PageOrigin, 0, 2)) + op(ePOSetPageRotation, s16(PageAngle, 90)) + fill(0, 0, 2, 1),
         "#./#./.."},
        {"two clips", twoClips + all, "..##./....."},
        {"a thousand clips", twoClips + thousandClips + all, "..##./....."},
        {"a thousand clips that leave nothing",
         twoClips + rectangles({box(5, 5, 9, 9)}) + op(ePOSetClipIntersect, interior) + thousandClips + all, ".."},
        {"an empty path encloses nothing",
         op(ePONewPath) + op(ePOSetClipReplace, interior) + all + op(ePOSetClipToPage) + fill(1, 0, 2, 1), ".#./..."},
        {"all lies outside an empty path",
         evenOddClip + op(ePONewPath) + op(ePOSetClipReplace, u8(ClipRegion, 1)) + fill(1, 0, 2, 1), ".#./..."},
        {"path of the clip", twoClips + op(ePOSetPathToClip) + op(ePOPaintPath), "..##./....."},
        {"exterior", evenOddClip + op(ePOSetClipRectangle, u8(ClipRegion, 1) + box(1, 0, 2, 1)) + all, "#.#/###"},
        {"saved state", op(ePOPushGS) + brush(green) + twoClips + all + op(ePOPopGS) + op(ePOPopGS) + fill(0, 0, 1, 1),
         "#.gg."},
        {"pattern",
         pattern(3, 0, rgb(red) + rgb(green) + rgb(blue)) +
             op(ePOSetBrushSource, s16(PatternSelectID, 3) + xy(PatternOrigin, 1, 0)) + all,
         "brgbr/brgbr"},
        {"a pattern moves with the user space of scan lines, and not of paths",
         pattern(3, 0, rgb(red) + rgb(green) + rgb(blue)) + op(ePOSetBrushSource, s16(PatternSelectID, 3)) +
             op(ePOSetPageOrigin, xy(PageOrigin, 1, 0)) + op(ePOBeginScan) +
             op(ePOScanLineRel, "", bytes({3, 0, 0, 0, 0, 1, 0, 0, 0, 3})) + op(ePOEndScan) + fill(0, 1, 3, 2),
         ".rgb./.gbr."},
        {"user streams",
         userStream("a", fill(0, 0, 1, 1) + op(ePOSetPageOrigin, xy(PageOrigin, 2, 0))) +
             userStream("b", execute("a") + execute("a")) + execute("b") + execute("a"),
         "#.#.#.."},
    });
}

TEST_F(PxlInput, longGroupsOfScanLinesAreDrawnInFull) {
    constexpr int repeats = 33000;
    // The coordinate type, 3, stands only once. Then each line has its start x and y, the number
    // of its pairs, their type, and the pairs of skipped and drawn pixels. This one draws pixel 2
    // of row 1.
    std::string data = bytes({3, 2, 0, 1, 0, 1, 0, 0, 0, 1});
    // These lines start at (0, 0) again, as starts aren't relative to the line before. The pairs
    // 0, 1 and 1, 1 draw pixels 0 and 2, the same "#.#." 33,000 times.
    for (int i = 0; i < repeats; ++i)
        data += bytes({0, 0, 0, 0, 2, 0, 0, 0, 1, 1, 1});
    // This last line draws pixel 1 of row 1, which becomes ".##." only if both ends of the group
    // are drawn.
    data += bytes({1, 0, 1, 0, 1, 0, 0, 0, 1});
    // The count is 33,002, too large for a signed 16-bit value, so it is written by hand with the
    // tag of an unsigned one.
    const std::string lineCount = '\xC1' + word(repeats + 2) + named(NumberOfScanLines);
    expectPictures({{"", op(ePOBeginScan) + op(ePOScanLineRel, lineCount, data) + op(ePOEndScan), "#.#./.##."}});
}

// Drivers write gradients and photographs like this. A page of a million marks would take gigabytes. What has one
// colour for a while is one long rectangle.
TEST_F(PxlInput, thousandsOfTinyRectanglesBecomeAPicture) {
    constexpr int side = 90, longRun = 70, scale = 4;
    constexpr std::string_view colours = "#rgybmc.";
    // 384 units to the inch, drawn at 4 times 96 pixels, keep a unit at one pixel.
    std::string marks = op(ePOSetPageScale, u8(Measure, 0) + xy(UnitsPerMeasure, scale * 96, scale * 96)), expected;
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            // Modulo 8, the colour differs by 1 from the pixel on the left and by 3 from the one
            // above, so no tiny rectangle can merge with such a neighbour.
            const int colour = (x + 3 * y) % 8;
            marks += brush(colour) + fill(x, y, x + 1, y + 1);
            expected += x > 1 || y > 0 ? colours[size_t(colour)] : 'm';
        }
        marks += brush(y % 8) + fill(side, y, side + longRun, y + 1);
        expected += std::string(longRun, colours[size_t(y % 8)]);
        expected += y + 1 < side ? "/" : "";
    }
    // This covers the first two pixels, black and red until now, so it shows as "mm" only if the
    // order of the marks is kept.
    marks += brush(red | blue) + fill(0, 0, 2, 1);
    const shared_ptr<IDOMFixedPage> content = pagesOf(session(page(noPen + marks))).at(0);
    EXPECT_EQ(describe(render(content, scale), side + longRun, side), expected);
    uint32_t count = 0;
    for (const IDOMNode* node = content->firstChild(); node; node = node->nextSibling())
        ++count;
    // 8,191 rectangles went in: 8,100 tiny ones, 90 long ones and the last.
    EXPECT_LT(count, 10u);
}

TEST_F(PxlInput, strokesAndArcsCoverTheirAreas) {
    constexpr double pi = std::numbers::pi;
    const std::string pen = op(ePOSetPenSource, array(RGBColor, rgb(black))) + op(ePOSetPenWidth, u8(PenWidth, 10));
    // The line is 60 long and 10 wide, 600 square units. Round caps add a disc of radius 5, square
    // ones 5 units at each end, and triangular ones two triangles of 25.
    const std::string line = at(20, 50) + lineTo(80, 50) + op(ePOPaintPath);
    // A quarter of a circle of radius 40, from its right to its top: the pie has 400 pi, and the
    // chord cuts a triangle of 800 off that.
    const std::string quarter = box(10, 10, 90, 90) + xy(StartPoint, 90, 50) + xy(EndPoint, 50, 10);
    // Dashes of 20 and gaps of 5 that begin 10 into the pattern cover 10 + 20 + 20 = 50 of the
    // line's 60. With 30 and 60, a leftover offset of 30 would put the whole line into the gap, so
    // 300 shows that it was reset. On the ellipse with half axes 40 and 10, the line to (90, 90)
    // crosses where the tangent of the parameter is 4, which gives a sector of 40 * 10 / 2 *
    // atan(4). The arc path goes the long way round: three quarters of the disc and the triangle
    // inside its chord.
    const struct {
        std::string marks;
        double area;
    } cases[] = {
        {pen + line, 600},
        {pen + op(ePOSetLineCap, u8(LineCapStyle, 1)) + line, 600 + 25 * pi},
        {pen + op(ePOSetLineCap, u8(LineCapStyle, 2)) + line, 700},
        {pen + op(ePOSetLineCap, u8(LineCapStyle, 3)) + line, 650},
        {pen + op(ePOSetLineDash, array(LineDashStyle, bytes({20, 5})) + u8(DashOffset, 10)) + line, 500},
        // The offset doesn't outlive its dashes.
        {pen + op(ePOSetLineDash, array(LineDashStyle, bytes({30, 60})) + u8(DashOffset, 30)) +
             op(ePOSetLineDash, array(LineDashStyle, bytes({30, 60}))) + line,
         300},
        {pen + op(ePOSetLineCap, u8(LineCapStyle, 1)) + at(50, 50) + op(ePOCloseSubPath) + op(ePOPaintPath), 25 * pi},
        {op(ePOEllipse, box(10, 30, 90, 70)), 800 * pi},
        {op(ePOPie, quarter), 400 * pi},
        {op(ePOChord, quarter), 400 * pi - 800},
        // An arc begins where the line from the centre to its start point crosses the ellipse.
        {op(ePOPie, box(10, 40, 90, 60) + xy(StartPoint, 90, 90) + xy(EndPoint, 90, 50)), 200 * std::atan(4.0)},
        // The outline of a pie has a corner where it began, not two ends.
        {op(ePOSetClipRectangle, box(90, 50, 95, 60) + u8(ClipRegion, 0)) + pen + op(ePOSetPenWidth, u8(PenWidth, 20)) +
             op(ePOPie, quarter),
         50},
        {op(ePOArcPath, quarter + u8(ArcDirection, 0)) + op(ePOPaintPath), 1200 * pi + 800},
        {op(ePORoundRectangle, box(10, 10, 90, 50) + xy(EllipseDimension, 40, 40)), 1600 + 400 * pi},
    };
    for (const auto& c : cases) {
        // At scale 10 a square unit has 100 pixels, hence the division below.
        const uint32_t ink = countInk(render(pagesOf(session(page(noPen + c.marks))).at(0), 10));
        EXPECT_NEAR(ink / 100.0, c.area, c.area * 0.03) << "case " << &c - cases;
    }
}

TEST_F(PxlInput, imagesComeBackPixelForPixel) {
    // Index 0 is blue and 1 is red. In the indexed case a byte is a row: 0xA0 begins with the bits
    // 101, red, blue, red, and 0x40 with 010.
    const std::string palette =
        op(ePOSetColorSpace, u8(ColorSpace, 2) + u8(PaletteDepth, 2) + array(PaletteData, rgb(blue) + rgb(red)));
    const std::string grey = op(ePOSetColorSpace, u8(ColorSpace, 1));
    const auto block = [](int start, int count, int compression, const std::string& data) {
        return op(ePOReadImage, rows(start, count, compression), data);
    };
    // In run lengths, -1, 0 repeats the 0 twice, and 1, 255, 0 copies two bytes. A delta row has
    // its byte count, 2, 0, and then changes to the row above: 1, 255 makes pixel 1 white, and an
    // empty row repeats all. The second block changes only pixel 0, so the last row is white
    // throughout only if pixel 1 came over from the block before; after a black row it would be
    // ".#.".
    expectPictures({
        {"direct", image(raster(2, 1), block(0, 1, 0, rgb(red) + rgb(green))), "rg./..."},
        {"indexed", palette + image(raster(3, 2, true, 0), block(0, 2, 0, "\xA0\x40")), "rbr./brb."},
        {"a block for each row",
         grey + image(raster(2, 2), block(0, 1, 1, bytes({-1, 0})) + block(1, 1, 1, bytes({1, 255, 0}))), "##./.#."},
        {"delta rows go on from the block before",
         grey +
             image(raster(2, 3), block(0, 2, 3, bytes({2, 0, 1, 255, 0, 0})) + block(2, 1, 3, bytes({2, 0, 0, 255}))),
         "#../#../..."},
        {"mixed blocks", grey + image(raster(2, 2), block(0, 1, 0, bytes({0, 255})) + block(1, 1, 1, bytes({-1, 0}))),
         "#../##."},
    });
}

// Large blocks stay in the job until the page is drawn, behind the last of them and from a pipe, too.
TEST_F(PxlInput, patternsOfWrittenFilesHaveLargeCells) {
    std::string pixels;
    for (int i = 0; i < 8; ++i)
        pixels += rgb(i);
    const std::string brush = op(ePOSetBrushSource, s16(PatternSelectID, 1));
    expectWrittenCells(session(page(noPen + pattern(1, 0, pixels) + brush + fill(0, 0, 90, 90))), 128, 96);
}

TEST_F(PxlInput, imagesOfLargeBlocksAreDrawnInFull) {
    // Each third of the image has 80 rows of 900 bytes, 72,000 bytes unpacked, and shrinks to one
    // row of two pixels, so a third that is lost changes a whole row of the picture.
    constexpr int width = 300, height = 80, smallerHeight = 8;
    const auto format = u8(ColorMapping, 0) + u8(ColorDepth, 2) + s16(SourceWidth, width) +
                        s16(SourceHeight, 3 * height) + xy(DestinationSize, 2, 3);
    std::string redRows, greenRows, blueRows; // the green ones in runs of two bytes
    for (int i = 0; i < width * height; ++i) {
        redRows += rgb(red);
        // A control byte of 0 announces one literal byte, so a green pixel takes six bytes, and
        // the compressed block is twice as long as its rows.
        greenRows += bytes({0, 0, 0, 255, 0, 0});
        blueRows += rgb(blue);
    }
    std::string blocks =
        op(ePOReadImage, rows(0, height, 0), redRows) + op(ePOReadImage, rows(height, height, 1), greenRows);
    // The blue third comes in ten blocks of 7,200 bytes, so large and small blocks meet in one
    // image. Its rows are alike, so the same bytes serve for each block.
    for (int row = 0; row < height; row += smallerHeight)
        blocks += op(ePOReadImage, rows(2 * height + row, smallerHeight, 0),
                     blueRows.substr(0, size_t(smallerHeight) * width * 3));
    const std::string job = session(page(noPen + image(format, blocks)));
    EXPECT_EQ(describe(render(pagesOf(job).at(0)), 2, 3), "rr/gg/bb");
    const shared_ptr<IPage> piped = input->open(sequential(job))->getDocument(0)->getPage(0);
    EXPECT_EQ(describe(render(piped->getContent()), 2, 3), "rr/gg/bb");
}

// An image with a white and a black half, through a pattern of white and green, over a red ground.
TEST_F(PxlInput, rasterOperationsEqualAModelOfEachPixel) {
    // The ground is painted before the operation is set, so it is plain red. The pattern is white
    // at even x and green at odd x.
    const std::string ground = brush(red) + fill(0, 0, 9, 9) + pattern(1, 0, rgb(white) + rgb(green)) +
                               op(ePOSetBrushSource, s16(PatternSelectID, 1));
    const std::string halves =
        image(raster(4, 1), op(ePOReadImage, rows(0, 1, 0), rgb(white) + rgb(white) + rgb(black) + rgb(black)));
    for (const int code : {252, 204, 240, 102, 184, 85, 136, 90})
        for (const int modes : {0, 1, 2, 3})
            for (const bool isImage : {false, true}) {
                const bool sourceTransparent = modes & 1, paintTransparent = modes & 2;
                std::string expected;
                for (int x = 0; x < 4; ++x) {
                    // For a path the model takes a black source everywhere. The image has two
                    // white pixels and two black ones, and as the paint alternates, each of them
                    // meets both white and green.
                    const int source = isImage && x < 2 ? white : black, paint = x % 2 ? green : white;
                    int result = 0;
                    // The code is a truth table, indexed by paint * 4 + source * 2 + destination
                    // for each colour bit. Take code 252, a path and x = 3, with green paint and
                    // black source: red has index 1 and gives 0, green has index 4 and gives 1,
                    // blue has index 0 and gives 0, so the pixel is green.
                    for (int bit = 0; bit < 3; ++bit)
                        result |= (code >> ((paint >> bit & 1) * 4 + (source >> bit & 1) * 2 + (red >> bit & 1)) & 1)
                                  << bit;
                    // For a white source pixel the source's mode alone decides: if it is opaque,
                    // the operation applies even where a transparent paint is white.
                    const bool isLeftAlone = source == white ? sourceTransparent : paint == white && paintTransparent;
                    expected += "#rgybmc."[isLeftAlone ? red : result];
                }
                SCOPED_TRACE("code " + std::to_string(code) + ", modes " + std::to_string(modes));
                const std::string settings = op(ePOSetROP, u8(ROP3, code)) +
                                             op(ePOSetSourceTxMode, u8(TxMode, sourceTransparent)) +
                                             op(ePOSetPaintTxMode, u8(TxMode, paintTransparent));
                expectPictures({{isImage ? "image" : "path", ground + settings + (isImage ? halves : fill(0, 0, 4, 1)),
                                 expected + "r"}});
            }
}

TEST_F(PxlInput, damagedImagesTakePartInRasterOperationsAsFarAsTheyGo) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // The raster needs 12 bytes and the block has 6. The absent row must leave the ground red;
    // filled up with black, which a transparent source doesn't leave out, it would show as "##".
    expectPictures(
        {{"a row is missing",
          brush(red) + fill(0, 0, 9, 9) + op(ePOSetROP, u8(ROP3, 204)) + op(ePOSetSourceTxMode, u8(TxMode, 1)) +
              image(raster(2, 2), op(ePOReadImage, rows(0, 2, 0), rgb(blue) + rgb(green))),
          "bgr/rrr"}});
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 image is damaged and was drawn in part"});
}

TEST_F(PxlInput, imagesThatCannotBeOpenedCostOnlyThemselves) {
    constexpr int jpeg = 2;
    CLossReport losses;
    const CLossScope scope(&losses);
    const std::string damagedPattern =
        op(ePOBeginRastPattern, raster(1, 1) + s16(PatternDefineID, 1) + u8(PatternPersistence, 0)) +
        op(ePOReadRastPattern, rows(0, 1, jpeg), "no JPEG") + op(ePOEndRastPattern);
    // A damaged image paints nothing, and its ground stays red. A damaged pattern remains a brush
    // that leaves white, so pixel 0 loses its red.
    expectPictures({
        {"image", brush(red) + fill(0, 0, 3, 1) + image(raster(2, 1), op(ePOReadImage, rows(0, 1, jpeg), "no JPEG")),
         "rrr."},
        {"pattern",
         brush(red) + fill(0, 0, 3, 1) + damagedPattern + op(ePOSetBrushSource, s16(PatternSelectID, 1)) +
             fill(0, 0, 1, 1),
         ".rr."},
    });
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"2 images are damaged and were left out"});
}

// Lines take part only in operations that need no source.
TEST_F(PxlInput, fewRasterOperationsApplyToLines) {
    const std::string pen = op(ePOSetPenSource, array(RGBColor, rgb(green))) + op(ePOSetPenWidth, u8(PenWidth, 2));
    const auto draw = [&](int code) {
        return brush(red) + fill(0, 0, 9, 9) + op(ePOSetBrushSource, u8(NullBrush, 0)) + pen +
               op(ePOSetROP, u8(ROP3, code)) + at(1, 1) + lineTo(4, 1) + op(ePOPaintPath);
    };
    // The line is 2 wide around y = 1, so it covers the top row from x = 1 to 4. Code 136 needs a
    // source, so it is passed over and the line is plain green. The other codes take effect: 250
    // joins green and red to yellow, and 170 keeps the destination.
    expectPictures({
        {"source and destination", draw(136), "rgggr"},
        {"black", draw(0), "r###r"},
        {"pattern or destination", draw(250), "ryyyr"},
        {"destination", draw(170), "rrrrr"},
    });
}

TEST_F(PxlInput, aTrueTypeDownloadDrawsLikeItsFile) {
    const CCutFont cut = cutFont("Arial", "Rg");
    const auto send = [&](char letter) {
        const CCutFont::CGlyph& glyph = cut.glyphs.at(letter);
        // The second word counts itself, the glyph's number and the outline, hence the 4.
        return character(letter, words({0x100, int(glyph.outline.size()) + 4, glyph.index}) + glyph.outline);
    };
    const std::string header = fontHeader(1, "GT", cut.tables), download = header + send('R') + send('g');
    const std::string styles[] = {"", op(ePOSetCharAngle, s16(CharAngle, 30)),
                                  op(ePOSetCharScale, xy(CharScale, 1, 2))};
    for (const std::string& style : styles) {
        const auto draw = [&](const std::string& name) {
            return render(pagesOf(session(download + page(font(name, 30) + style + at(20, 60) + text("Rg", 25)))).at(0),
                          3);
        };
        const CPicture picture = draw("soft");
        // Two empty pictures would be equal, too.
        EXPECT_GT(countInk(picture), 1000u);
        EXPECT_EQ(picture.countDifferences(draw("Arial           ")), 0u);
    }

    // The first page hasn't got the "g" yet, whenever it is read.
    const std::string marks = font("soft", 30) + at(20, 60) + text("Rg", 25);
    const std::string job = session(header + send('R') + page(marks) + send('g') + page(marks));
    const shared_ptr<IDocument> document = input->open(sequential(job))->getDocument(0);
    std::vector<uint32_t> ink;
    // Page 1 takes the reader past the second download, so the third round shows whether page 0
    // returns to the characters known at its own place.
    for (const uint32_t index : {0, 1, 0}) {
        const shared_ptr<IPage> fetched = document->getPage(index);
        ink.push_back(countInk(render(fetched->getContent())));
        fetched->releaseContent();
    }
    EXPECT_GT(ink[1], ink[0]);
    EXPECT_EQ(ink[2], ink[0]);

    // A header may have all outlines of the file, and then no character has to follow.
    std::string file;
    ASSERT_TRUE(IInputStream::readAllToString(findBuiltInPclFontByName(factory, "Arial"), file));
    const int size = int(file.size());
    // A whole file may exceed 65,535 bytes, so here the high word of the length is filled, too.
    const std::string all = words({0, 14, 0x100, 0}) + "GT" + words({size >> 16, size}) + file + words({0xFFFF, 0, 0});
    std::string whole = op(ePOBeginFontHeader, array(FontName, "whole") + u8(FontFormat, 0));
    // The length of a part has to fit 16 signed bits: 70,000 bytes would go out as 32,767, 32,767
    // and 4,466.
    for (size_t at = 0; at < all.size(); at += INT16_MAX) {
        const std::string part = all.substr(at, INT16_MAX);
        whole += op(ePOReadFontHeader, s16(FontHeaderLength, int(part.size())), part);
    }
    whole += op(ePOEndFontHeader);
    const auto draw = [&](const std::string& name) {
        return render(pagesOf(session(whole + page(font(name, 30) + at(20, 60) + text("Rg", 25)))).at(0), 3);
    };
    EXPECT_EQ(draw("whole").countDifferences(draw("Arial           ")), 0u);
}

TEST_F(PxlInput, textGetsBolderAndFullWidthGlyphsTurn) {
    const CCutFont cut = cutFont("Arial", "l");
    const auto& [letter, glyph] = *cut.glyphs.begin();
    const auto draw = [&](int advance, const std::string& style) {
        // This kind of character has metrics of its own, a left side bearing of 100 and the
        // advance, so the second word counts 8 bytes besides the outline.
        const std::string metrics = words({0x101, int(glyph.outline.size()) + 8, 100, advance, glyph.index});
        return render(pagesOf(session(fontHeader(1, "GT", cut.tables) + character(letter, metrics + glyph.outline) +
                                      page(font("soft", 40) + style + at(30, 50) + text("l", 0))))
                          .at(0),
                      3);
    };
    // Arial has 2048 units to the em, so this advance makes a glyph full-width, and half of it
    // doesn't.
    constexpr int em = 2048;
    const CPicture plain = draw(em, "");
    // The four bytes are 0.05 as a little-endian float, 0x3D4CCCCD.
    const std::string twentieth = std::string{'\xC5'} + bytes({0xCD, 0xCC, 0x4C, 0x3D}) + named(CharBold);
    const uint32_t bold = countInk(draw(em, op(ePOSetCharBoldValue, twentieth)));
    EXPECT_GT(bold, countInk(plain) * 3 / 2);
    const std::string another = at(60, 50) + text("l", 0);
    // The second "l" stands 30 units away and doesn't touch the first. Exactly twice the ink means
    // that the boldness lasts beyond one text operator.
    EXPECT_EQ(countInk(draw(em, op(ePOSetCharBoldValue, twentieth) + another)), 2 * bold);
    const std::string vertical = op(ePOSetCharAttributes, u8(WritingMode, 1));
    EXPECT_EQ(draw(em / 2, vertical).countDifferences(plain), 0u);
    const CPicture turned = draw(em, vertical);
    EXPECT_NEAR(countInk(turned), countInk(plain), countInk(plain) / 5.0);
    // A turned "l" has about the same ink but shares few pixels with the upright one, so more
    // pixels differ than one of them has.
    EXPECT_GT(turned.countDifferences(plain), countInk(plain));
}

TEST_F(PxlInput, verticalAndGalleyGlyphsStandInForOthers) {
    const CCutFont cut = cutFont("Arial", "Rg");
    // One pair that replaces "R" by "g", and a pair of 0xFFFF as the end, make the 8 bytes that
    // the segment's length tells.
    const std::string vertical = words({cut.glyphs.at('R').index, cut.glyphs.at('g').index, 0xFFFF, 0xFFFF});
    const std::string header = words({0, 14, 0x100, 0}) + "GT" + words({0, int(cut.tables.size())}) + cut.tables +
                               "VT" + words({0, 8}) + vertical + "GC" + words({0, 6, 0, 'g', 0}) +
                               words({0xFFFF, 0, 0});
    std::string download = op(ePOBeginFontHeader, array(FontName, "soft") + u8(FontFormat, 0)) +
                           op(ePOReadFontHeader, s16(FontHeaderLength, int(header.size())), header) +
                           op(ePOEndFontHeader);
    for (const auto& [letter, glyph] : cut.glyphs)
        download += character(letter, words({0x100, int(glyph.outline.size()) + 4, glyph.index}) + glyph.outline);
    const auto draw = [&](const std::string& marks) {
        return render(pagesOf(session(download + page(font("soft", 30) + at(20, 60) + marks))).at(0));
    };
    const CPicture g = draw(text("g", 0));
    EXPECT_GT(draw(text("R", 0)).countDifferences(g), 50u);
    EXPECT_EQ(draw(op(ePOSetCharSubMode, array(CharSubModeArray, "\1")) + text("R", 0)).countDifferences(g), 0u);
    // No "x" was downloaded, so the character that the GC segment names, "g", stands in.
    EXPECT_EQ(draw(text("x", 0)).countDifferences(g), 0u);
}

TEST_F(PxlInput, charactersSentOneByOneKeepTheirPlacesAndColours) {
    // Only the first pixel of the bitmap is black, so a character is one dot at the cursor, and
    // with a spacing of 0 the cursor stays there.
    const std::string dot = bitmapFont + bitmapCharacter('a', 0b1000) + font("soft", 1), a = text("a", 0);
    // In the first case "aa" marks pixels 4 and 6 and leaves the cursor at 8 for the next "a". In
    // the last, two inversions cancel at pixel 0 and one stays at pixel 2, so characters on the
    // same spot can't be drawn as one shape. The unseen character mustn't leave a dot either, as
    // the inversion would turn it white.
    expectPictures({
        {"forwards and back", dot + at(1, 1) + a + at(4, 1) + text("aa", 2) + a + at(0, 1) + a, "##..#.#.#."},
        {"a relative move", dot + at(0, 1) + a + op(ePOSetCursorRel, xy(Cursor, 3, 0)) + a, "#..#."},
        {"another baseline", dot + at(0, 1) + a + at(2, 2) + a, "#.../..#."},
        {"a new brush", dot + at(0, 1) + a + brush(red) + at(2, 1) + a, "#.r."},
        {"unseen under an inversion",
         dot + op(ePOSetBrushSource, u8(NullBrush, 0)) + at(0, 1) + a + brush(black) + op(ePOSetROP, u8(ROP3, 85)) +
             fill(0, 0, 2, 1),
         "##."},
        {"inverted twice", dot + op(ePOSetROP, u8(ROP3, 85)) + at(0, 1) + a + a + at(2, 1) + a, "..#."},
    });
}

// Some resident faces draw their contours clockwise, and others counterclockwise.
TEST_F(PxlInput, textPathsOfSeveralFontsDontCancelEachOther) {
    // The letters lie on top of each other in one path. If their contours ran in opposite
    // directions, windings of 1 and -1 would add up to 0 and the common area would stay white.
    const auto countInkOf = [&](std::initializer_list<const char*> fonts) {
        std::string marks = noPen + brush(black) + op(ePONewPath);
        for (const char* name : fonts)
            marks += at(10, 60) + font(name, 60, name[0] == 'S' ? 621 : 14) +
                     op(ePOTextPath, array(TextData, "H") + array(XSpacingData, "\1"));
        return countInk(render(pagesOf(session(page(marks + op(ePOPaintPath)))).at(0), 3));
    };
    for (const char* name :
         {"CG Times        ", "TimesNewRmn     ", "Times Roman", "Symbol          ", "StandardSymbolsPS"}) {
        const uint32_t alone = countInkOf({name});
        EXPECT_GT(alone, 1000u) << name;
        EXPECT_GE(countInkOf({name, "CG Times        "}), alone) << name;
        EXPECT_GE(countInkOf({"Times Roman", name}), alone) << name;
    }
}

TEST_F(PxlInput, residentFontsMapTheirSymbolSets) {
    const auto draw = [&](int symbolSet, const std::string& codes) {
        return render(
            pagesOf(session(page(font("CG Times        ", 40, symbolSet) + at(9, 60) + text(codes, 25)))).at(0));
    };
    constexpr int latin1 = 14, roman8 = 277, pc8 = 341;
    // An e with an acute accent and a U with a diaeresis: 0xE9 and 0xDC in Latin 1, 0xC5 and 0xDB
    // in Roman-8, 0x82 and 0x9A in PC-8.
    const CPicture accents = draw(latin1, "\xE9\xDC");
    EXPECT_GT(accents.countDifferences(draw(latin1, "eU")), 10u);
    EXPECT_EQ(accents.countDifferences(draw(roman8, "\xC5\xDB")), 0u);
    EXPECT_EQ(accents.countDifferences(draw(pc8, "\x82\x9A")), 0u);
    constexpr int unknown = 9999; // Such a set counts as Unicode, which begins like Latin 1.
    EXPECT_EQ(accents.countDifferences(draw(unknown, "\xE9\xDC")), 0u);

    // The line printer's font is a bitmap font of one size, whatever symbol set its name tells of.
    const auto print = [&](const std::string& name, int symbolSet, const std::string& codes) {
        return render(pagesOf(session(page(font(name, 12, symbolSet) + at(9, 60) + text(codes, 12)))).at(0), 3);
    };
    const CPicture printed = print("Line Printer  0N", latin1, "\xE9\xDC");

    EXPECT_GT(countInk(printed), 100u);
    EXPECT_EQ(printed.countDifferences(print("Line Printer  8U", roman8, "\xC5\xDB")), 0u);
}

// Each page redefines what the page before has used.
TEST_F(PxlInput, pagesAreTheSameInAnyOrderAndFromAPipe) {
    const std::string marks = noPen + font("soft", 1) + at(0, 1) + text("a", 4) + execute("s") + fill(0, 1, 4, 2);
    const std::string usePattern = userStream("s", op(ePOSetBrushSource, s16(PatternSelectID, 1)));
    // The second page redefines "a" before its marks but the pattern only after them, so its lower
    // row is still red. Then the stream is redefined to select that pattern, which has to outlast
    // its page, and the font is removed and sent again, so the third page differs in both rows.
    const std::string job = session(
        bitmapFont + bitmapCharacter('a', 0b1010) + userStream("s", brush(red)) + page(marks) +
        page(bitmapCharacter('a', 0b0110) + marks + pattern(1, 2, rgb(green) + rgb(blue)), "") + usePattern +
        op(ePORemoveFont, array(FontName, "soft")) + bitmapFont + bitmapCharacter('a', 0b0001) + page(marks, ""));
    const char* const expected[] = {"#.#./rrrr", ".##./rrrr", "...#/gbgb"};
    const shared_ptr<IDocument> document = input->open(sequential(job))->getDocument(0);
    // The order jumps back and forth and repeats a page, so no page can rely on the state that the
    // last fetch left.
    for (const uint32_t index : {2, 0, 1, 1, 0, 2}) {
        const shared_ptr<IPage> fetched = document->getPage(index);
        EXPECT_EQ(describe(render(fetched->getContent()), 4, 2), expected[index]) << index;
        fetched->releaseContent();
    }
}

// The glyphs of a session are let go when a page of another one is fetched.
TEST_F(PxlInput, fontsReturnWithTheirSession) {
    // Both sessions use the same font name and code for other pixels, so a glyph from the wrong
    // session shows.
    const auto job = [&](int bits) {
        return session(bitmapFont + bitmapCharacter('a', bits) + page(font("soft", 1) + at(0, 1) + text("a", 4)));
    };
    const shared_ptr<IDocumentAssembly> sessions = input->open(sequential(job(0b1010) + job(0b0110)));
    const auto fetch = [&](uint32_t document) {
        const shared_ptr<IPage> fetched = sessions->getDocument(document)->getPage(0);
        const shared_ptr<IDOMFixedPage> content = fetched->getContent();
        fetched->releaseContent();
        return content;
    };
    // Drawing waits until the last fetch, so a content also has to outlast the fetches after it.
    const shared_ptr<IDOMFixedPage> first = fetch(0), second = fetch(1), again = fetch(0);
    EXPECT_EQ(describe(render(first), 4, 1), "#.#.");
    EXPECT_EQ(describe(render(second), 4, 1), ".##.");
    EXPECT_EQ(describe(render(again), 4, 1), "#.#.");
}

TEST_F(PxlInput, sheetsAndTicketsFollowTheHeaderAndThePagesBefore) {
    // The first page names no sheet and takes the legal paper of the PJL header. The second asks
    // for letter, landscape and duplex. The third names only a size and simplex, so landscape goes
    // on, and A5 comes out 595 wide and 420 high.
    const std::string pages = page("", "") + page("", u8(MediaSize, 0) + u8(Orientation, 1) + u8(DuplexPageMode, 1)) +
                              page("", array(MediaSize, "A5") + u8(SimplexPageMode, 0));
    const shared_ptr<IDocumentAssembly> assembly =
        open(pjlJob("@PJL SET PAPER=LEGAL\n@PJL SET COPIES=2\n", "PCLXL", session(pages)) +
             pjlJob("", "PCLXL", session(page(""))));
    ASSERT_EQ(assembly->getNumDocuments(), 2u);
    // The sizes are in points: legal paper is 816 units of 1/96 inch wide, and 816 * 0.75 = 612.
    const std::string expected[] = {
        "612x1008 PageCopies=2 PageDuplex=OneSided ",
        "792x612 PageCopies=2 PageDuplex=TwoSidedShortEdge ",
        "595x420 PageCopies=2 PageDuplex=OneSided ",
    };
    for (uint32_t i = 0; i < std::size(expected); ++i) {
        const shared_ptr<IPage> sheet = assembly->getDocument(0)->getPage(i);
        const std::string found = std::to_string(std::lround(sheet->getWidth() * 0.75)) + "x" +
                                  std::to_string(std::lround(sheet->getHeight() * 0.75)) + " " +
                                  describeTicket(sheet->getJobTicket());
        EXPECT_EQ(found.substr(0, expected[i].size()), expected[i]);
    }
}

TEST_F(PxlInput, theCallersDefaultsAndFilterApply) {
    // Being declared before all that is opened with it, the filter is also destroyed after that.
    struct CTolerant : IPxlAttributeFilter {
        bool tolerate(const CEDLString& name, uint16_t) override { return name == "BeginPage"; }
    } filter;
    // The job writes "Banner" and the resolver expects "banner"; another form of the name would
    // give a height of 1.
    struct CBanners : IMediaSizeResolver {
        void resolve(const PValue& media, double& width, double& height) override {
            height = media.getWideString() == u"banner" ? 5 * width : 1;
        }
    } banners;
    const std::string job = session(page("", u8(MediaDestination, 2) + u8(CharAngle, 0)));
    EXPECT_NE(errorMessageOf(job), "");
    input->setAttributeFilter(&filter);
    input->setPjlPaper("");
    input->setPjlPaper("LEGAL");
    input->setPjlLandscape(true);
    input->setPjlCopies(3);
    input->setPjlDuplex(true);
    input->setPjlShortEdgeBinding(true);
    input->setPjlManualFeed(true);
    const shared_ptr<IPage> sheet = open(job)->getDocument(0)->getPage(0);
    EXPECT_EQ(std::lround(sheet->getWidth()), 14 * 96);
    EXPECT_EQ(describeTicket(sheet->getJobTicket()),
              "PageCopies=3 PageDuplex=TwoSidedShortEdge PageInputBin=Manual PageOutputBin=FaceUpBin ");
    input->setMediaSizeResolver(&banners);
    const std::string banner = session(page("", array(MediaSize, "Banner")));
    // The resolver gets a width of 8.5 inches and makes the sheet 42.5 inches high, and the
    // landscape set above turns that into the width, 4,080.
    EXPECT_EQ(std::lround(open(banner)->getDocument(0)->getPage(0)->getWidth()), 5 * 8.5 * 96);
}

TEST_F(PxlInput, errorsNameTheirCause) {
    // Each stream runs the one before it twice, so the stream n places behind "0" runs "0" 2^n
    // times. "M" is 29 places on, which makes 536,870,912 runs, and "z" is 74 places on.
    std::string doubling = userStream("0", std::string(1000, ' '));
    for (char name = '1'; name <= 'z'; ++name)
        doubling += userStream({name}, execute({char(name - 1)}) + execute({char(name - 1)}));
    std::string largePath = op(ePONewPath);
    for (int i = 0; i < 1000; ++i)
        largePath += op(ePORectanglePath, box(0, 0, i, i));
    // "z" nests 75 streams and must end for want of memory, whereas "M" nests only 30 and must end
    // because it runs streams too often. The last two cases repeat one operator: 300 paintings of
    // a path of 1,000 rectangles, and 5,000 saved states.
    const struct {
        std::string marks;
        const char* message;
    } cases[] = {
        {op(ePOSetLineCap, u8(LineCapStyle, 9)), "SetLineCap"},
        {op(ePOSetPageOrigin, xy(PageOrigin, 1, 1) + u8(ROP3, 0)), "IllegalAttribute"},
        {image(raster(1, 1, true), op(ePOReadImage, rows(0, 1, 0), "x")), "MissingPalette"},
        {userStream("a", execute("a")) + execute("a"), "Cannot reinvoke"},
        {doubling + execute("z"), "InsufficientMemory"},
        {doubling + execute("M"), "too often"},
        {largePath + std::string(300, char(ePOPaintPath)), "a large path is painted too often"},
        {std::string(5000, char(ePOPushGS)), "InsufficientMemory"},
    };
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    for (const auto& c : cases) {
        const std::string message = errorMessageOf(session(page(c.marks)));
        EXPECT_NE(message.find(c.message), std::string::npos) << message;
    }
}

// A sheet of labels runs the stream of its picture for each of them.
TEST_F(PxlInput, userStreamsMayBeLongAndRunManyTimes) {
    // The stream is nearly as long as its 16-bit length allows, and 3,000 runs of it make up more
    // than 96 million bytes.
    std::string job = userStream("label", op(ePONewPath, "", std::string(32'000, 'x')) + fill(0, 0, 1, 1));
    for (int i = 0; i < 3000; ++i)
        job += execute("label");
    expectPictures({{"labels", job, "#."}});
}

TEST_F(PxlInput, aPageThatIsCutOffShowsWhatHasArrived) {
    const std::string twoRows = rgb(red) + rgb(red) + rgb(green) + rgb(green), lastRow = rgb(blue) + rgb(blue);
    const std::string picture = image(raster(2, 3), op(ePOReadImage, rows(0, 3, 0), twoRows + lastRow));
    const std::string job = session(page("") + page(noPen + fill(2, 0, 3, 1) + picture + fill(3, 0, 4, 1)));
    // The cut falls behind the second of three image rows, so the image lacks a row, and the page
    // lacks its last rectangle and its end.
    const std::string cut = job.substr(0, job.find(twoRows) + twoRows.size());
    for (const auto& assembly : {open(cut), input->open(sequential(cut))}) {
        const shared_ptr<IDocument> document = assembly->getDocument(0);
        EXPECT_EQ(document->getNumPages(), 2u);
        CLossReport losses;
        const CLossScope scope(&losses);
        // The black pixel was drawn before the image and is kept. Pixel 3 stays white, since its
        // rectangle lay behind the cut.
        EXPECT_EQ(describe(render(document->getPage(1)->getContent()), 4, 3), "rr#./gg../....");
        EXPECT_EQ(losses.describe()[0], "The file ends within a page, which was drawn in part");
        EXPECT_EQ(errorOf([&] { assembly->throwInputError(); }), errPCLXL);
    }
    // The next job is none of its data.
    const std::string header = "\033%-12345X@PJL ENTER LANGUAGE=PCLXL\n";
    const shared_ptr<IDocumentAssembly> jobs = open(header + cut + header + job);
    EXPECT_EQ(jobs->getDocument(0)->getNumPages(), 2u);
    EXPECT_EQ(jobs->getDocument(1)->getNumPages(), 2u);
}

TEST_F(PxlInput, aSpoolersHeaderMayStandBeforeTheDrivers) {
    const std::string header = "\033%-12345X@PJL ENTER LANGUAGE=PCLXL\n";
    // findSession reads the first header, and its loop the second, before it looks for the
    // session.
    EXPECT_EQ(pagesOf(header + header + session(page(""))).size(), 1u);
    EXPECT_EQ(pagesOf(header + "\033%-12345X").size(), 0u);
}

TEST_F(PxlInput, missingCharactersAreToldAsALoss) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // The text helper writes codes of one byte, so this array of two 16-bit codes is put together
    // by hand. The font has the "A", so the loss counts one character.
    const std::string kanji = "\xC9\xC1" + word(2) + word('A') + word(0x4E00) + named(TextData);
    constexpr int unicode = 590;
    pagesOf(session(page(font("Arial", 9, unicode) + at(0, 9) + op(ePOText, kanji))));
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 character is missing from the built-in font that was "
                                                          "chosen for it (U+4E00)"});
}

TEST_F(PxlInput, damagedDownloadsCostOnlyThemselves) {
    // The first font has two resolutions that differ, and the second has a word of text where its
    // tables should be.
    const std::string badHeader = fontHeader(254, "BR", words({96, 300})), badTrueType = fontHeader(1, "GT", "tables");
    // Nine rows of four pixels need nine bytes, and one is sent.
    const std::string badCharacter = character('b', words({0, 0, 1, 4, 9}) + bytes({0xF0}));
    const std::string draw = font("soft", 1) + at(0, 1);
    // A damaged "b" costs its dots but not its advance, so "a" still begins at pixel 4. It is
    // reported only if text uses it, and a good "b" sent later replaces it without a loss. The
    // damaged fonts print a space, so the picture doesn't depend on the face that stands in.
    const struct {
        std::string download, text;
        const char* picture;
        std::vector<std::string> losses;
    } cases[] = {
        {bitmapFont + bitmapCharacter('a', 0b1010) + badCharacter,
         "ba",
         "....#.#.",
         {"1 downloaded character is damaged and was left out"}},
        {bitmapFont + bitmapCharacter('a', 0b1010) + badCharacter, "a", "#.#.....", {}},
        {bitmapFont + badCharacter + bitmapCharacter('b', 0b1010), "b", "#.#.....", {}},
        {badHeader + bitmapCharacter('a', 15),
         " ",
         "........",
         {"1 downloaded font is damaged; another is used in its place (soft)"}},
        {badTrueType, " ", "........", {"1 downloaded font is damaged; another is used in its place (soft)"}},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDocumentAssembly> assembly =
            open(session(page("") + c.download + page(draw + text(c.text, 4)) + page("")));
        ASSERT_EQ(assembly->getDocument(0)->getNumPages(), 3U);
        CLossReport losses;
        const CLossScope scope(&losses);
        const CPicture picture = render(assembly->getDocument(0)->getPage(1)->getContent());
        std::string row;
        for (uint32_t x = 0; x < 8; ++x)
            row += picture.at(x, 0)[0] == 0 ? '#' : '.';
        EXPECT_EQ(row, c.picture);
        EXPECT_EQ(losses.describe(), c.losses);
    }
}

TEST_F(PxlInput, commandsForAnotherLanguageAreToldAsALoss) {
    CLossReport losses;
    const CLossScope scope(&losses);
    pagesOf(session(page(op(ePOPassthrough, "", "\033*c9a9b0P") + fill(0, 0, 9, 9))));
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 block of PCL5 commands in a PCL XL page was left out"});
}

TEST_F(PxlInput, damagedJobsEndInPagesOrAnError) {
    const std::string job =
        session(bitmapFont + bitmapCharacter('a', 5) + userStream("s", op(ePOEllipse, box(1, 1, 50, 9))) +
                page(font("soft", 1) + at(3, 3) + text("aa", 4) + pattern(1, 2, rgb(red)) +
                     op(ePOSetBrushSource, s16(PatternSelectID, 1)) + execute("s") + rectangles({box(0, 0, 9, 9)}) +
                     op(ePOSetClipIntersect, u8(ClipRegion, 0)) +
                     image(raster(1, 1), op(ePOReadImage, rows(0, 1, 1), bytes({-2, 9})))));
    input->setFlattenRops(false);
    // Each length from one byte to the whole job is tried, and each byte is changed in its lowest
    // bit, its highest bit and all bits: 0x41 becomes 0x40, 0xC1 and 0xBE. What errorOf returns
    // isn't looked at, since pages and an error are equally good; the test is there for crashes
    // and hangs.
    for (size_t i = 0; i < job.size(); ++i) {
        errorOf([&] { pagesOf(job.substr(0, i + 1)); });
        for (const int change : {1, 0x80, 0xFF}) {
            std::string changed = job;
            changed[i] = char(changed[i] ^ change);
            errorOf([&] { pagesOf(changed); });
        }
    }
}

} // namespace
} // namespace DrunVexa::pxl

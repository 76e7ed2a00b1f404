// What colours and images in all kinds of colour spaces become on a page of red, green and blue planes.
#include "psinstance.h"

#include <gtest/gtest.h>
#include <lcms2.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <string>
#include <vector>

namespace {

using Rgb = std::array<int, 3>;

// A job runs on a small page whose planes are plain memory. planes() runs it and gives back the
// lower row of each plane, while corner() and row() cut that down to one pixel or to eight RGB
// triples. Tests mostly paint one colour in two ways and compare the bytes, so few of them need to
// know how a conversion is done.
struct ColourPages : testing::Test {
    // At the 72 dpi that planes() asks for, a point is a pixel, so a rectangle from 4 to 8 in a
    // program is columns 4 to 7 of the result.
    static constexpr int width = 8, height = 2;
    PsInstance instance{""}; // with the whole library: it has the rendering dictionary

    // The start-up text has to be taken away here, since planes() treats whatever output it finds
    // after a job as a failure.
    void SetUp() override {
        instance.runJob("");
        instance.takeOutput(); // what it says when it starts
    }

    // The lower row of each plane after the program has painted. The colorants are those of RGB or CMYK, and any
    // others.
    static std::vector<std::vector<uint8_t>> planes(PsInstance& instance, const std::string& colorants,
                                                    const std::string& program, const std::string& profiles = "") {
        // The slashes are counted to get the number of planes, so a colorant must be written as a
        // name with one slash. The vectors get their full size now because the device keeps
        // pointers into them. The fill of 77 is neither full nor empty, so a plane that is not
        // painted stands out.
        std::vector<std::vector<uint8_t>> rows(size_t(std::ranges::count(colorants, '/')),
                                               std::vector<uint8_t>(size_t{width} * height, 77));
        std::ostringstream buffers, strides, inverts;
        // The device string names the buffers by their index in this list. Pointers from an
        // earlier call have to go first, both to start again at index 0 and because their vectors
        // may be gone.
        instance.buffers.clear();
        for (std::vector<uint8_t>& plane : rows) {
            // The first plane is recognised by its address and gets no comma, so three planes give
            // the lists 0,1,2 and 8,8,8 and 0,0,0.
            const char* const separator = &plane == &rows[0] ? "" : ",";
            buffers << separator << instance.buffers.size();
            instance.buffers.push_back(plane.data());
            strides << separator << width;
            inverts << separator << 0;
        }
        // Only the first colorant decides the model. Names beyond those of the model, such as
        // /Gold, are further plates and don't change it.
        const std::string model = colorants.starts_with("/Red") ? "/DeviceRGB" : "/DeviceCMYK";
        // Colour management is asked for in two places that belong together: the cc in the device
        // string and /ProfileSetup. Both are there when a list of profiles is given and both are
        // missing otherwise.
        instance.runJob("<< /OutputDevice (filebandseparation;bits=8;parallel;format=mem;buffers=" + buffers.str() +
                        ";strides=" + strides.str() + ";inverts=" + inverts.str() +
                        ";dpi=72;width=" + std::to_string(width) + "p;height=" + std::to_string(height) + "p" +
                        (profiles.empty() ? "" : ";cc") + ") /SeparationColorNames [" + colorants +
                        "] /SeparationOrder [" + colorants + "] /ProcessColorModel " + model + " /Separations true " +
                        (profiles.empty() ? "" : "/ProfileSetup (" + profiles + ")") + " >> setpagedevice\n" + program +
                        "\nshowpage\n");
        // Programs print nothing when they go well, so an error message or a deliberate = in a
        // program fails the test here, with the program as the explanation.
        EXPECT_EQ(instance.takeOutput(), "") << program;
        // The rows lie in memory from the top down, so the row at y = 0 is the last one: of 16
        // bytes the first 8 are dropped.
        for (std::vector<uint8_t>& plane : rows)
            plane.erase(plane.begin(), plane.end() - width);
        return rows;
    }
    // What the program paints in the lower left corner.
    static std::vector<int> corner(PsInstance& instance, const std::string& colorants, const std::string& program,
                                   const std::string& profiles = "") {
        std::vector<int> pixel;
        // The fill is added here, so a program that sets a colour is enough. One that paints the
        // corner itself has to end with something like "9 9 translate", which moves this fill off
        // the page of 8 by 2 points.
        for (const std::vector<uint8_t>& plane : planes(instance, colorants, program + " 0 0 1 1 rectfill", profiles))
            pixel.push_back(plane[0]);
        return pixel;
    }
    // The pixels of the lower row on a page in RGB.
    std::vector<Rgb> row(const std::string& program) {
        // Without profiles the planes hold the device's own values. The program has to do its own
        // painting, as nothing is added to it.
        const auto found = planes(instance, "/Red /Green /Blue", program);
        std::vector<Rgb> pixels;
        for (size_t x = 0; x < width; ++x)
            pixels.push_back({found[0][x], found[1][x], found[2][x]});
        return pixels;
    }
    // Rounding may differ by one step between two ways to the same colour, hence the usual
    // allowance of 1. A pixel is reported once with all three values, even when several of them
    // are off.
    static void expectNear(const Rgb& found, const Rgb& expected, const std::string& what, int allowed = 1) {
        for (size_t i = 0; i < 3; ++i)
            if (std::abs(found[i] - expected[i]) > allowed) {
                ADD_FAILURE() << what << ": " << found[0] << " " << found[1] << " " << found[2] << " in place of "
                              << expected[0] << " " << expected[1] << " " << expected[2];
                return;
            }
    }
};

// The matrix turns 1 1 1 into the white point (0.4124 + 0.3576 + 0.1805 = 0.9505, and so on), so
// full values are white. The decoding undoes the sRGB curve, and 0.5 in this space therefore comes
// out as 128 on the page.
const std::string srgb =
    "[/CIEBasedABC << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
    "0.0722 0.9505] /DecodeABC [{dup 0.04045 le {12.92 div} {0.055 add 1.055 div 2.4 exp} ifelse} bind dup dup] >>]";
// The same, in a way that only the interpreter can follow.
const std::string interpreted =
    "[/CIEBasedABC << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
    "0.0722 0.9505] /DecodeABC [{1 dict begin /x exch def x 0.04045 le {x 12.92 div} {x 0.055 add 1.055 div 2.4 exp} "
    "ifelse end} bind dup dup] >>]";
// Without /DecodeABC the values are amounts of light, so 0.5 comes out as 1.055 * 0.5^(1/2.4) -
// 0.055 = 0.735, or 188, and not as 128.
const std::string linear = "[/CIEBasedABC << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 "
                           "0.7152 0.1192 0.1805 0.0722 0.9505] >>]";
// The white here is 0.9642 1 0.8249, another one than in the spaces above. L = 100 must still come
// out as 255 255 255, so these cases also test the change from one white to another.
const std::string lab = "-100 100 -100 100 0.9642 1 0.8249 0 0 0 dommakelabcsa";

TEST_F(ColourPages, ColoursOfEverySpace) {
    // Some results worked out: in /CIEBasedA, 0.5 squared is 0.25 of the light, which the sRGB
    // curve makes 0.537, or 137. Gold at 0.4 gives 1 - 0.2 = 0.8 and 1 - 0.4 = 0.6, so 204 153 0.
    // In the /DeviceN space, 0.2 0.4 is turned into 0.2 0.2 0.4, so 51 51 102. The values 1 0 1
    // pick the second string of the /CIEBasedDEF table and its second entry, FF00FF.
    const struct {
        std::string space, values;
        Rgb expected;
    } cases[] = {
        {srgb, "0.5 0.2 0.8", {128, 51, 204}},
        {srgb, "1 1 1", {255, 255, 255}},
        {srgb, "0.01 0 1", {3, 0, 255}},
        {interpreted, "0.5 0.2 0.8", {128, 51, 204}},
        {interpreted, "0.01 0 1", {3, 0, 255}},
        {lab, "100 0 0", {255, 255, 255}},
        {lab, "53.59 0 0", {128, 128, 128}},
        {lab, "54.29 80.8 69.89", {255, 0, 0}},
        {"[/CIEBasedA << /WhitePoint [0.9505 1 1.0890] /MatrixA [0.9505 1 1.0890] /DecodeA {2 exp} >>]",
         "0.5",
         {137, 137, 137}},
        // A table over hue and the like: here the corners of the cube in another order
        {"[/CIEBasedDEF << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
         "0.0722 0.9505] /Table [2 2 2 [<000000 0000FF 00FF00 00FFFF> <FF0000 FF00FF FFFF00 FFFFFF>]] >>]",
         "1 0 1",
         {255, 0, 255}},
        {"[/CIEBasedDEFG << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
         "0.0722 0.9505] /Table [2 2 2 2 [2 {[2 {<FFFF00 000000 FFFF00 000000>} repeat]} repeat]] >>]",
         "0 0 0 0",
         {255, 255, 0}},
        {"[/Indexed " + srgb + " 1 <0000008033CC>]", "1", {128, 51, 204}},
        {"[/Separation (Gold) /DeviceRGB {dup 0.5 mul 1 exch sub exch 1 exch sub 0}]", "0.4", {204, 153, 0}},
        {"[/Separation (Gold) " + srgb + " {1 exch sub 0.2 0.8}]", "0.5", {128, 51, 204}},
        {"[/DeviceN [(Gold) (Silver)] /DeviceRGB {1 index 3 1 roll}]", "0.2 0.4", {51, 51, 102}},
    };
    for (const auto& c : cases) {
        // The left half is painted as usual. For the right half only the overprint setting
        // changes, with no new setcolor, so the current colour must survive that change.
        const auto pixels = row(c.space + " setcolorspace " + c.values +
                                " setcolor 0 0 4 2 rectfill true setoverprint 4 0 4 2 rectfill");
        expectNear(pixels[0], c.expected, c.space + " " + c.values);
        expectNear(pixels[4], c.expected, c.space + " " + c.values + " after setoverprint");
    }
}

// The procedures for colours of another white take arrays beneath the value. A loop needs the interpreter.
TEST_F(ColourPages, AnotherWhiteThroughTheRenderingDictionary) {
    // Beneath the value lie four arrays: source white, source black, target white, target black.
    // The first procedure drops them and keeps the value. The second multiplies by entry 4 of the
    // target white and divides by that of the source white, here 1 / 1. The third halves the
    // value. So 0.4 0.2 0.8 becomes 0.4 0.2 0.4, which is 102 51 102. A wrong order or number of
    // arrays would upset the second one.
    const std::string space = "<< /ColorRenderingType 1 /WhitePoint [1 1 1] /TransformPQR [{4 {exch pop} repeat} "
                              "{exch pop exch 4 get mul exch pop exch 4 get div} {4 {exch pop} repeat 2 div}] >> "
                              "setcolorrendering [/CIEBasedABC << /WhitePoint [0.9 1 0.8] >>] setcolorspace ";
    expectNear(row(space + "0.4 0.2 0.8 setcolor 0 0 8 2 rectfill")[0], {102, 51, 102}, "mark");
    // The sample 6633CC is the same 0.4 0.2 0.8 as in the mark, so images must call the procedures
    // with the same arrays.
    expectNear(row(space + "8 2 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [0 1 0 1 0 1] "
                           "/ImageMatrix [1 0 0 1 0 0] /DataSource <6633CC> >> image")[0],
               {102, 51, 102}, "image");
}

TEST_F(ColourPages, FormsMayUseTheirDictionaryForAColourSpace) {
    // execform leaves the form's dictionary on the stack for /PaintProc. "3 -1 roll" brings it
    // above the mark and the name, so the array becomes /CIEBasedABC with the form itself as its
    // dictionary, which is why that holds a /WhitePoint. No colour is set afterwards, and the
    // first colour of the new space, 0 0 0, gives black.
    expectNear(row("<< /FormType 1 /BBox [0 0 8 2] /Matrix matrix /WhitePoint [0.9505 1 1.0890] /PaintProc { "
                   "[/CIEBasedABC 3 -1 roll] setcolorspace 0 0 8 2 rectfill } >> execform")[0],
               {0, 0, 0}, "form");
}

// The key is one of tints, not of the colours that these become.
TEST_F(ColourPages, ColourKeysHideConvertedSamples) {
    // 51 is the sample 33. As a colour it would be 0.8 0.8 0, or 204 204 0, where no 51 is left to
    // compare with. The hidden half shows the white page, and the full tint FF gives 0 0 0.
    const auto pixels =
        row("[/Separation (Gold) /DeviceRGB {dup 1 exch sub exch 1 exch sub 0}] setcolorspace 8 2 scale "
            "<< /ImageType 4 /Width 2 /Height 1 /BitsPerComponent 8 /Decode [0 1] /ImageMatrix "
            "[2 0 0 1 0 0] /MaskColor [51] /DataSource <33FF> >> image");
    expectNear(pixels[0], {255, 255, 255}, "hidden");
    expectNear(pixels[7], {0, 0, 0}, "shown");
}

// A data source may set colours and change dictionaries that the image's own colours come from.
TEST_F(ColourPages, ImagesKeepTheirColoursWhenADataSourceSetsOthers) {
    // The procedure called scaled multiplies a value by the X of the source white, here 0.5. The
    // pixel FF8000 thus becomes 128 64 0. With the white of 0.25 that one of the data sources
    // sets, red would be 64 instead, so a change that gets through to the image is seen.
    const std::string begin = "/scaled {5 1 roll pop pop pop 0 get mul} def /rendering << /ColorRenderingType 1 "
                              "/WhitePoint [1 1 1] /TransformPQR [/scaled load dup dup] >> def rendering "
                              "setcolorrendering /space << /WhitePoint [0.5 1 1] >> def [/CIEBasedABC space] "
                              "setcolorspace 8 2 scale << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode "
                              "[0 1 0 1 0 1] /ImageMatrix [1 0 0 1 0 0] /DataSource { ";
    // Each piece runs within the data source, before its string is handed over: at that time the
    // image operator has begun but has no samples yet.
    for (const std::string meddling :
         {"", "[/CIEBasedABC << /WhitePoint [0.25 1 1] >>] setcolorspace", "[/CIEBasedA space] setcolorspace",
          "rendering /WhitePoint [0.5 1 1] put rendering setcolorrendering"})
        expectNear(row(begin + meddling + " <FF8000> } >> image")[0], {128, 64, 0}, meddling);
}

// An image's pixels look like marks in the same colours.
TEST_F(ColourPages, ImagesOfEverySpace) {
    const std::string unit = "[0 1]", tint = "{dup 0.5 mul 1 exch sub exch 1 exch sub 0}";
    // The range is given twice: decode is the text for the image's /Decode, low and high are the
    // same numbers for working out the operands of setcolor. They have to agree in each case, or
    // marks and images would be given different colours.
    const struct {
        std::string space;
        int components;
        std::string decode; // of each component
        float low, high;
    } cases[] = {
        {"/DeviceGray", 1, "0 1", 0, 1},
        {"/DeviceGray", 1, "1 0", 1, 0},
        {"/DeviceRGB", 3, "0 1", 0, 1},
        {"/DeviceRGB", 3, "0.2 0.6", 0.2F, 0.6F},
        {"/DeviceCMYK", 4, "0 1", 0, 1},
        {srgb, 3, "0 1", 0, 1},
        {interpreted, 3, "0 1", 0, 1},
        {"[/Indexed /DeviceRGB 255 {dup 255 div exch 510 div dup 0.5 add}]", 1, "0 255", 0, 255},
        {"[/Indexed " + srgb + " 3 <102030 405060 708090 A0B0C0>]", 1, "0 255", 0, 255},
        {"[/Separation (Gold) /DeviceRGB " + tint + "]", 1, "0 1", 0, 1},
        {"[/Separation (Gold) /DeviceRGB {1 dict begin /x exch def x x mul 1 x sub 0.5 end}]", 1, "1 0", 1, 0},
        {"[/Separation (Gold) " + srgb + " " + tint + "]", 1, "0 1", 0, 1},
        {"[/DeviceN [(Gold) (Silver)] /DeviceRGB {1 index mul 1 exch sub exch dup 0.3 mul}]", 2, "0 1", 0, 1},
    };
    // One row of this table is one pixel, from which a space takes as many numbers as it has
    // components. For the Indexed space with four colours, samples such as 200 lie beyond the last
    // index, 3, so marks and images must also agree on what becomes of those.
    const int samples[width][4] = {{0, 0, 0, 0},   {255, 255, 255, 255}, {1, 2, 3, 0},     {200, 30, 99, 10},
                                   {3, 255, 0, 0}, {128, 127, 126, 64},  {64, 0, 200, 40}, {2, 90, 250, 90}};
    for (const auto& c : cases)
        for (const int bits : {8, 16}) {
            // With 8 bits and the range 0 to 255 a sample is itself the index, so the Indexed
            // spaces are run in that depth alone.
            if (bits == 16 && c.space.find("Indexed") != std::string::npos)
                continue;
            std::string data, marks = c.space + " setcolorspace ", decode;
            for (int x = 0; x < width; ++x) {
                for (int i = 0; i < c.components; ++i) {
                    char text[40];
                    snprintf(text, sizeof text, "%02X", samples[x][i]);
                    // For 16 bits the two digits are written twice, which keeps the value exactly:
                    // 200 is C8, and C8C8 is 51400, where 51400 / 65535 equals 200 / 255.
                    data += std::string(text) + (bits == 16 ? text : "");
                    // This is what /Decode does to a sample. With the range 0.2 to 0.6, 200 gives
                    // 0.2 + 0.784 * 0.4 = 0.514. With 0 to 255 it gives 200 again, as an index
                    // needs.
                    snprintf(text, sizeof text, "%g ",
                             c.low + static_cast<float>(samples[x][i]) / 255 * (c.high - c.low));
                    marks += text;
                }
                marks += "setcolor " + std::to_string(x) + " 0 1 2 rectfill ";
            }
            for (int i = 0; i < c.components; ++i)
                decode += c.decode + " ";
            // Scale and image matrix cancel out so that sample x fills column x, just where the
            // mark of the same colour stands on the other page.
            const std::string image = c.space + " setcolorspace 8 2 scale << /ImageType 1 /Width 8 /Height 1 " +
                                      "/BitsPerComponent " + std::to_string(bits) + " /Decode [" + decode +
                                      "] /ImageMatrix [8 0 0 1 0 0] /DataSource <" + data + "> >> image";
            // The expected pixels come from the marks and not from fixed numbers. This shows that
            // the two ways agree, while ColoursOfEverySpace checks the colours as such.
            const std::vector<Rgb> expected = row(marks), found = row(image);
            for (size_t x = 0; x < width; ++x)
                expectNear(found[x], expected[x], std::to_string(x) + " " + image);
        }
}

// A tint transform that only the interpreter can follow is sampled for each mixture of full and empty inks.
TEST_F(ColourPages, ImagesOfManyColorants) {
    // The procedure keeps the last ink as n, drops the eleven in the middle and gives 1 - A, 1 - B
    // and 1 - N. With 14 inks there are 2^14 = 16384 mixtures of full and empty ones. The result
    // is linear in each ink, so values between the samples come out right as well: the first pixel
    // has A = 1, B = 0.2 and N = 0.4, hence 0 204 153.
    const std::string image = "[/DeviceN [/A /B /C /D /E /F /G /H /I /J /K /L /M /N] /DeviceRGB { 1 dict begin /n exch "
                              "def 11 { pop } repeat 1 exch sub exch 1 exch sub exch 1 n sub end }] setcolorspace "
                              "8 2 scale << /ImageType 1 /Width 2 /Height 1 /BitsPerComponent 8 /Decode [14 {0 1} "
                              "repeat] /ImageMatrix [2 0 0 1 0 0] /DataSource "
                              "<FF33 00000000 00000000 000000 66 00FF 00000000 00000000 000000 00> >> image";
    const std::vector<Rgb> found = row(image);
    expectNear(found[0], {0, 204, 153}, "first pixel");
    expectNear(found[7], {255, 0, 255}, "last pixel");

    // With more inks, each is run alone, and how they mix is found out: here as a sum, as filters, and one ink by
    // itself. The marks at the left run the procedure itself.
    const std::vector<Rgb> mixed = row(
        "[/DeviceN [/A /B /C /D /E /F /G /H /I /J /K /L /M /N /O /P /Q /R] /DeviceRGB { 18 array astore 2 dict begin "
        "/v exch def 0 v { 0.4 mul add } forall dup 1 gt { pop 1 } if 1 exch sub "
        "1 v { 0.7 mul 1 exch sub mul } forall v 3 get end }] setcolorspace "
        "/colours [<C000000000FF0000000000000000000000FF> <000000FF0000000000000000000000000000> "
        "<102030405060708000000000000000000000> <404040404040404040404040404040404040>] def /next 0 def "
        "0 1 3 { dup colours exch get { 255 div } forall setcolor 0 1 2 rectfill } for 4 0 translate 4 2 scale "
        "<< /ImageType 1 /Width 4 /Height 1 /BitsPerComponent 8 /Decode [18 {0 1} repeat] /ImageMatrix [4 0 0 1 0 0] "
        "/DataSource { colours next get /next next 1 add def } >> image");
    // Columns 0 to 3 are the marks and columns 4 to 7 the image. Both read the same four strings
    // of 18 bytes, one for each pixel, so column x belongs to column x + 4.
    for (size_t x = 0; x < 4; ++x)
        expectNear(mixed[x + 4], mixed[x], std::to_string(x));
    // Here the fourth ink alone is full. Red is the sum, 1 - 0.4 = 0.6, green is the filter, 1 -
    // 0.7 = 0.3, and blue is the fourth ink itself. Without this line, marks and image could be
    // wrong in the same way.
    expectNear(mixed[1], {153, 77, 255}, "one ink");
}

// Device colours may stand for a space of the page's.
TEST_F(ColourPages, DeviceColoursThroughTheDefaultSpace) {
    // Within this test the name hides the string of the same name at the top. This one is a piece
    // of program: it defines the default space for RGB and then switches on its use with
    // /UseCIEColor.
    const std::string linear = "/DefaultRGB [/CIEBasedABC << /WhitePoint [0.9505 1 1.0890] /MatrixABC [0.4124 0.2126 "
                               "0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 0.9505] >>] /ColorSpace defineresource pop "
                               "<< /UseCIEColor true >> setpagedevice ";
    // If the default space were passed over, 0.5 would stay 128. Taken as light it becomes 188.
    const Rgb expected = {188, 255, 0}; // half the light
    expectNear(row(linear + "0.5 1 0 setrgbcolor 0 0 8 2 rectfill")[0], expected, "mark");
    expectNear(row(linear + "/DeviceRGB setcolorspace 8 2 scale 1 1 8 [1 0 0 1 0 0] {<80FF00>} false 3 colorimage")[0],
               expected, "image");
}

// Transfer functions hold for the colour that is painted, whenever they were set, and once.
TEST_F(ColourPages, TransferFunctions) {
    // The page has a plate for Gold, so the tint goes there and the other inks stay empty. The
    // tint transform would put it on magenta, which would show in the second number.
    const std::string gold = "[/Separation /Gold /DeviceCMYK {0 exch 0 0}] setcolorspace 0.6 setcolor ";
    const std::string both = "[/DeviceN [/Cyan /Gold] /DeviceCMYK {0 0}] setcolorspace 0.6 0.4 setcolor ";
    // A transfer function works on lightness, not on ink. A tint of 0.6 is 0.4, squared 0.16,
    // which leaves 0.84 of ink, or 214. If the function were applied twice, it would be 248.
    const std::string square = "{dup mul} settransfer ", none = "{} settransfer ";
    const std::string halftone =
        "<< /HalftoneType 1 /Frequency 60 /Angle 45 /SpotFunction {pop} /TransferFunction {1 exch sub} >> sethalftone ";
    // The inks are counted from white, as 255 less the byte in the plane. With the halftone's
    // function {1 exch sub}, cyan at 0.2 becomes 0.8, or 204, and the empty plates become full.
    // The setscreen after it takes that function away again, and the plain 51 102 153 come back
    // although the colour was set before both.
    const struct {
        std::string program;
        std::vector<int> inks;
    } cases[] = {
        {gold + square, {0, 0, 0, 0, 214}},
        {gold + square + square, {0, 0, 0, 0, 214}},
        {gold + square + none, {0, 0, 0, 0, 153}},
        {both + square + square, {214, 0, 0, 0, 163}},
        {both + square + none, {153, 0, 0, 0, 102}},
        // A colour that says nothing about a plate leaves it white, through the plate's own function.
        {"{} {1 exch sub} {} {} setcolortransfer " + gold, {0, 255, 0, 0, 153}},
        {"0.2 0.4 0.6 0 setcmykcolor " + halftone, {204, 153, 102, 255, 255}},
        {"0.2 0.4 0.6 0 setcmykcolor " + halftone + "60 45 {pop} setscreen", {51, 102, 153, 0, 0}},
    };
    for (const auto& c : cases) {
        const std::vector<int> found = corner(instance, "/Cyan /Magenta /Yellow /Black /Gold", c.program);
        for (size_t i = 0; i < found.size(); ++i)
            EXPECT_NEAR(255 - found[i], c.inks[i], 1) << c.program << "on plate " << i;
    }
    // Plates that an image's colorants don't name are white through their functions, too.
    const std::string colorants = "/Cyan /Magenta /Yellow /Black /Gold",
                      image = "<< /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [0 1 0 1] /ImageMatrix "
                              "[1 0 0 1 0 0] /DataSource <9966> >> image";
    // The samples 99 and 66 are the tints 0.6 and 0.4 that the fill has. {0.5 mul} turns even
    // white into half, so a plate that the image left out would differ clearly from the fill's.
    const auto plates = planes(instance, colorants, "{0.5 mul} settransfer " + both + image);
    const std::vector<int> filled = corner(instance, colorants, "{0.5 mul} settransfer " + both);
    for (size_t i = 0; i < filled.size(); ++i)
        EXPECT_NEAR(plates[i][0], filled[i], 1) << "image on plate " << i;
    // The current colour is another than the shading's.
    const auto shaded = planes(
        instance, colorants,
        "<< /HalftoneType 5 /Default << /HalftoneType 1 /Frequency 60 /Angle 0 /SpotFunction {pop} >> /Gold << "
        "/HalftoneType 1 /Frequency 60 /Angle 0 /SpotFunction {pop} /TransferFunction {dup mul} >> >> sethalftone "
        "<< /ShadingType 2 /ColorSpace [/Separation /Gold /DeviceCMYK {0 exch 0 0}] /Coords [0 0 1 0] /Extend "
        "[true true] /Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0.4] /C1 [0.4] >> >> shfill");
    // The shading has the tint 0.4 from end to end. Gold's own function makes 0.6 * 0.6 = 0.36 of
    // its lightness, so 0.64 of ink, or 163. The default halftone has no function, and with it the
    // ink would be 102.
    EXPECT_NEAR(shaded[4][0], 255 - 163, 1);
}

// A job can write to the arrays of the current space, and its procedures can change the state that they are called for.
TEST_F(ColourPages, JobsThatPullTheGroundAwayEndWell) {
    const std::string image = " << /ImageType 1 /Width 2 /Height 1 /BitsPerComponent 8 /Decode [0 1] "
                              "/ImageMatrix [1 0 0 1 0 0] /DataSource (ab) >> image";
    // The dup leaves the array of the space on the stack, so that a case can write to it after
    // setcolorspace. Entry 2 is the highest index: with 4000 there, index 3999 would be looked up
    // far beyond the six bytes of the table.
    const std::string indexed = "[/Indexed /DeviceRGB 1 <000000ffffff>] dup setcolorspace ";
    // This text ends within an open procedure. A case adds what happens in the 20th call and
    // closes it, so the state changes while the function is in the middle of being called, not at
    // its start.
    const std::string twentieth = "/n 0 def gsave { /n n 1 add def n 20 eq ";
    const struct {
        std::string program, error;
    } cases[] = {
        {indexed + "2 4000 put 3999 setcolor", "typecheck"},
        {indexed + "2 4000 put" + image, "typecheck"},
        {"[/Indexed [/Separation /A /DeviceGray {}] 1 <00ff>] dup setcolorspace 1 5 put 1 setcolor", "typecheck"},
        {"[/Separation /A /DeviceCMYK {1 0 0 0 stdtinttransform}] dup setcolorspace 3 5 put 0.5 setcolor", "typecheck"},
        {"[/Indexed [/DeviceN [] /DeviceGray {0}] 1 <00ff>] setcolorspace" + image, "rangecheck"},
        {twentieth + "{ {} settransfer } if } settransfer" + image, "none"},
        {twentieth + "{ grestore } if } settransfer" + image, "none"},
        {"2147483647 1 16 [1 0 0 1 0 0] (abcd) false 4 colorimage", "limitcheck"},
        {"4 2147483647 8 [4 0 0 4 0 0] (abcd) image", "limitcheck"},
        {"1e-30 1e30 {pop} setscreen", "none"},
    };
    // The name of the error, or none, is printed only if it isn't the expected one, and planes()
    // then reports the output. The pixels don't matter here. All cases share one instance, so each
    // also shows that the interpreter still works after the one before.
    for (const auto& c : cases)
        row("{ " + c.program + " } stopped { $error /errorname get } { /none } ifelse dup /" + c.error +
            " ne { = } if clear");
}

// The profiles of a page device: what is wrong with their list is an error before anything is painted.
TEST_F(ColourPages, ProfileLists) {
    PsInstance files{PS_LIBRARY}; // this one may read files
    const std::string profiles = std::string(PS_LIBRARY) + "/../../../data/profiles/";
    // The lists name the profiles without a directory, so copies are put where the test runs. They
    // are removed at the end, once the last job has read them.
    for (const char* name : {"srgb.icc", "cmyk.icc", "gray.icc"})
        std::filesystem::copy_file(profiles + name, name, std::filesystem::copy_options::overwrite_existing);
    const struct {
        const char* list;
        // This says whether setpagedevice has to accept the list. An empty entry is allowed at the
        // front but not in the middle or at the end, and a profile must be of the kind that its
        // key asks for: cmyk.icc can't be the input for RGB.
        bool sound;
    } cases[] = {
        {"InputRGB=%os%srgb.icc;OutputRGB=%os%srgb.icc;InputCMYK=%os%cmyk.icc", true},
        {";InputGrey=%os%gray.icc;OutputRGB=%os%srgb.icc", true},
        {"InputRGB=%os%srgb.icc;;OutputRGB=%os%srgb.icc", false},
        {"InputRGB=%os%srgb.icc;", false},
        {"InputRGB=", false},
        {"Input RGB=%os%srgb.icc", false},
        {"InputRGB=%os%cmyk.icc", false},
        {"InputRGB=%os%missing.icc", false},
        {"", false},
    };
    for (const auto& c : cases) {
        // The word stopped gives false when setpagedevice went through and true when it raised an
        // error, so a sound list prints false.
        files.runJob(std::string("{ << /OutputDevice (filebandseparation;cc;bits=8;parallel;format=discard;width=9p;"
                                 "height=9p) /ProcessColorModel /DeviceRGB /Separations true /ProfileSetup (") +
                     c.list + ") >> setpagedevice } stopped =");
        EXPECT_EQ(files.takeOutput(), c.sound ? "false\n" : "true\n") << c.list;
    }
    for (const char* name : {"srgb.icc", "cmyk.icc", "gray.icc"})
        std::filesystem::remove(name);
}

// A page with red, green, blue and golden plates, whose RGB is not the document's.
TEST_F(ColourPages, NamedColorants) {
    PsInstance files{PS_LIBRARY};
    const std::string profiles = std::string(PS_LIBRARY) + "/../../../data/profiles/";
    for (const char* name : {"srgb.icc", "scrgb.icc"})
        std::filesystem::copy_file(profiles + name, name, std::filesystem::copy_options::overwrite_existing);
    // The profiles are set up by corner(). The user parameter then decides whether the separated
    // red, green and blue are converted, and keys go into a second setpagedevice ahead of the
    // program.
    const auto paint = [&files](bool managed, const std::string& program, const std::string& keys = "") {
        const std::string setup = "<< /ColorCorrectProcessSeparations " + std::string(managed ? "true" : "false") +
                                  " >> setuserparams << " + keys + " >> setpagedevice ";
        return corner(files, "/Red /Green /Blue /Gold", setup + program,
                      "InputRGB=%os%srgb.icc;OutputRGB=%os%scrgb.icc");
    };
    // Tints are ink and RGB is light, so Red at 0.6 is the same as 0.4 1 1 in RGB. Gold at 0.2
    // leaves 0.8 * 255 = 204 on its plate.
    const std::string both = "[/DeviceN [/Red /Gold] /DeviceRGB {pop dup dup}] setcolorspace 0.6 0.2 setcolor";
    // This result is the measure for most of what follows. Unconverted, red would be 0.4 * 255 =
    // 102.
    const std::vector<int> converted = paint(true, "0.4 1 1 setrgbcolor");
    EXPECT_NE(converted[0], 102); // the profiles differ
    EXPECT_EQ(converted[3], 255);
    EXPECT_EQ(paint(true, "[0.4 1 1 0 0 0] 20 /linear 3 0 [1 0 0 1 0 0] /linear ##_drunblend_## 9 9 translate"),
              converted);

    // A rendering dictionary that gives sRGB is known as such; others give the device's own colours.
    const auto rendering = [](const std::string& encode) {
        return "<< /ColorRenderingType 1 /WhitePoint [0.9505 1 1.089] /RangeLMN [0 2 0 2 0 2] /MatrixABC [3.2406 "
               "-0.9689 0.0557 -1.5372 1.8758 -0.2040 -0.4986 0.0415 1.0570] /TransformPQR [{4 {exch pop} repeat} "
               "bind dup dup] /EncodeABC [{" +
               encode + "} bind dup dup] >> setcolorrendering ";
    };
    // This is the inverse of the decoding in srgb: 0.0031308 * 12.92 is 0.04045, where the two
    // parts of the curve meet, and 0.416667 is 1 / 2.4. A colour from srgb thus comes back with
    // the values it had, and the result must match setrgbcolor.
    const std::string encode = "dup 0.0031308 le {12.92 mul} {0.416667 exp 1.055 mul 0.055 sub} ifelse";
    EXPECT_EQ(paint(true, rendering(encode) + srgb + " setcolorspace 0.4 1 1 setcolor"), converted);
    // With no encoding the dictionary doesn't give sRGB. The linear 0.4 then goes straight to the
    // plate as 102, without the profiles.
    EXPECT_EQ(paint(true, rendering("") + linear + " setcolorspace 0.4 1 1 setcolor")[0], 102);

    // A device link takes the place of the two profiles. This one changes nothing.
    cmsToneCurve* straight = cmsBuildGamma(nullptr, 1);
    // The same curve serves all three channels. The link gets copies, so the curve still belongs
    // to the test and is freed once.
    cmsToneCurve* const curves[] = {straight, straight, straight};
    const cmsHPROFILE link = cmsCreateLinearizationDeviceLink(cmsSigRgbData, curves);
    cmsSaveProfileToFile(link, "link.icc");
    cmsCloseProfile(link);
    cmsFreeToneCurve(straight);
    // 102 shows both that the link was used and that the two profiles were not, since these would
    // give converted[0].
    EXPECT_EQ(paint(true, "0.4 1 1 setrgbcolor", "/DeviceLinkProfileSetup (srgb,scrgb=%os%link.icc)")[0], 102);
    std::filesystem::remove("link.icc");
    // Gold is no part of RGB, so it passes the conversion untouched: 0.2 * 255 = 51. The three
    // other plates stay white.
    EXPECT_EQ(paint(true, "[/Separation /Gold /DeviceRGB {dup dup}] setcolorspace 0.8 setcolor"),
              (std::vector<int>{255, 255, 255, 51}));
    EXPECT_EQ(paint(false, both), (std::vector<int>{102, 255, 255, 204}));
    // Red is converted as if green and blue were full, which changes those plates as well, while
    // Gold keeps the 204 it has without conversion.
    EXPECT_EQ(paint(true, both), (std::vector<int>{converted[0], converted[1], converted[2], 204}));
    EXPECT_EQ(paint(false, "[/Separation /Red /DeviceRGB {dup dup}] setcolorspace 0.6 setcolor")[0], 102);
    EXPECT_EQ(paint(true, "[/Separation /Red /DeviceRGB {dup dup}] setcolorspace 0.6 setcolor")[0], converted[0]);

    // An image passes through the page's default space once, and only then through the profiles.
    const std::string useDefault =
        "/UseCIEColor userdict /Resources << /ColorSpace << /DefaultRGB " + linear + " >> >> put true";
    // The put within the keys leaves nothing behind, so /UseCIEColor still gets the value true
    // that follows it. The image below has the same colour: 66cc99 is 0.4 0.8 0.6.
    const std::vector<int> filled = paint(true, "0.4 0.8 0.6 setrgbcolor", useDefault);
    EXPECT_EQ(paint(true, "1 1 8 matrix {<66cc99>} false 3 colorimage 9 9 translate", useDefault), filled);
    for (const char* name : {"srgb.icc", "scrgb.icc"})
        std::filesystem::remove(name);
}

// Between RGB and inks, profiles bend too much for a coarse table. Large images take another way than small ones.
TEST_F(ColourPages, ImagesHaveTheColoursOfFillsOnAPageOfInks) {
    PsInstance files{PS_LIBRARY};
    const std::string profiles = std::string(PS_LIBRARY) + "/../../../data/profiles/";
    for (const char* name : {"srgb.icc", "cmyk.icc"})
        std::filesystem::copy_file(profiles + name, name, std::filesystem::copy_options::overwrite_existing);
    const auto paint = [&files](const std::string& program) {
        return corner(files, "/Cyan /Magenta /Yellow /Black", program, "InputRGB=%os%srgb.icc;OutputCMYK=%os%cmyk.icc");
    };
    // Four nearly black colours of different hues and white. The same digits serve the fill,
    // divided by 255, and the samples of the image.
    for (const char* colour : {"331721", "001126", "300015", "00162A", "FFFFFF"}) {
        const std::string data = "<" + std::string(colour) + ">";
        const std::vector<int> filled = paint(data + " {255 div} forall setrgbcolor");
        for (const char* size : {"1", "99"}) {
            // The matrix fits the whole image into one point, whatever its size, so 1 sample or 99
            // * 99 = 9801 equal ones end in the same corner pixel. The procedure hands out one
            // sample at a time.
            const std::vector<int> found = paint(std::string(size) + " dup 8 [" + size + " 0 0 " + size + " 0 0] {" +
                                                 data + "} false 3 colorimage 9 9 translate");
            ASSERT_EQ(found.size(), filled.size());
            for (size_t i = 0; i < filled.size(); ++i)
                EXPECT_NEAR(found[i], filled[i], 1) << colour << " " << size << " " << i;
        }
    }
    for (const char* name : {"srgb.icc", "cmyk.icc"})
        std::filesystem::remove(name);
}

// As in spaces of brightness and two colour differences, full values give a colour here, not white.
TEST_F(ColourPages, ImagesHaveTheColoursOfFillsWhereFullValuesAreNotWhite) {
    // Two grid points for each input are enough because toLab is linear in each of them. The table
    // starts without contents and is filled by the sampling below.
    cmsStage* const table = cmsStageAllocCLut16bit(nullptr, 2, 3, 3, nullptr);
    const auto toLab = [](const cmsUInt16Number* rgb, cmsUInt16Number* lab, void*) -> cmsInt32Number {
        lab[0] = rgb[0];
        // The two colour differences run from 0x6000 to 0x6000 + 0x3FFF = 0x9FFF, around a neutral
        // middle near 0x8000. Full red, green and blue therefore give the greatest brightness with
        // both differences about 32 above neutral, which is a colour and not white.
        lab[1] = uint16_t(0x6000 + rgb[1] / 4);
        lab[2] = uint16_t(0x6000 + rgb[2] / 4);
        // A zero here would stop the sampling and make the assertion below fail.
        return 1;
    };
    ASSERT_TRUE(cmsStageSampleCLut16bit(table, toLab, nullptr, 0));
    cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, 3, 3);
    // From here on the table belongs to the pipeline and goes with it in cmsPipelineFree, so it
    // must not be freed by itself.
    cmsPipelineInsertStage(pipeline, cmsAT_END, table);
    const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    cmsSetDeviceClass(profile, cmsSigInputClass);
    cmsSetColorSpace(profile, cmsSigRgbData);
    cmsSetPCS(profile, cmsSigLabData);
    // Writing the tag makes a copy of the pipeline, which is why the test frees its own
    // afterwards. The file has to be saved before the profile is closed.
    ASSERT_TRUE(cmsWriteTag(profile, cmsSigAToB0Tag, pipeline) && cmsSaveProfileToFile(profile, "differences.icc"));
    cmsCloseProfile(profile);
    cmsPipelineFree(pipeline);

    PsInstance files{PS_LIBRARY};
    std::filesystem::copy_file(std::string(PS_LIBRARY) + "/../../../data/profiles/srgb.icc", "srgb.icc",
                               std::filesystem::copy_options::overwrite_existing);
    // The fill covers column 0. The -1 in the image matrix moves the image to column 1, so the
    // lower row holds both side by side.
    const auto found = planes(files, "/Red /Green /Blue",
                              "1 1 1 setrgbcolor 0 0 1 1 rectfill 1 1 8 [1 0 0 1 -1 0] {<ffffff>} false 3 colorimage",
                              "InputRGB=%os%differences.icc;OutputRGB=%os%srgb.icc");
    // Were full values taken for white, blue would be near 255. The comparison below would not
    // notice that if it happened to fill and image alike.
    EXPECT_LT(found[2][0], 200); // a yellow
    for (const std::vector<uint8_t>& plane : found)
        EXPECT_NEAR(plane[0], plane[1], 2);
    for (const char* name : {"srgb.icc", "differences.icc"})
        std::filesystem::remove(name);
}

// Samples of gray reach red, green and blue planes together, unless these have functions of their own.
TEST_F(ColourPages, GrayImagesHaveTheColoursOfFillsOnManagedPages) {
    PsInstance files{PS_LIBRARY};
    for (const char* name : {"srgb.icc", "scrgb.icc", "gray.icc"})
        std::filesystem::copy_file(std::string(PS_LIBRARY) + "/../../../data/profiles/" + name, name,
                                   std::filesystem::copy_options::overwrite_existing);
    // The fills of 0, 0.2, 0.6 and 1 stand in columns 0 to 3. The samples 00, 33, 99 and ff are
    // the same grays, moved by the matrix to columns 4 to 7.
    const std::string marks = "0 setgray 0 0 1 1 rectfill 0.2 setgray 1 0 1 1 rectfill 0.6 setgray 2 0 1 1 rectfill 1 "
                              "setgray 3 0 1 1 rectfill 4 1 8 [1 0 0 1 -4 0] {<003399ff>} image";
    // The functions square red, leave green and invert blue, so the three planes of a gray no
    // longer hold what they would without them. A Gold plate adds one that the RGB profile doesn't
    // cover.
    for (const char* output : {"srgb", "scrgb"})
        for (const char* functions : {"", "{dup mul} {} {1 exch sub} {} setcolortransfer "})
            for (const char* colorants : {"/Red /Green /Blue", "/Red /Green /Blue /Gold"}) {
                const auto found = planes(files, colorants, functions + marks,
                                          "InputGrey=%os%gray.icc;OutputRGB=%os%" + std::string(output) + ".icc");
                for (size_t plane = 0; plane < found.size(); ++plane)
                    for (size_t x = 0; x < 4; ++x)
                        EXPECT_NEAR(found[plane][x], found[plane][x + 4], 1)
                            << output << " " << functions << colorants << " " << plane << " " << x;
                // A page left blank would pass the comparison above, so black and white must also
                // lie far apart.
                EXPECT_GT(std::abs(found[0][3] - found[0][0]), 200);
            }
    for (const char* name : {"srgb.icc", "scrgb.icc", "gray.icc"})
        std::filesystem::remove(name);
}

// Pixels that hold all colorants are converted from the samples of an image, which name only some of them.
TEST_F(ColourPages, ImagesInNamedColorantsOnManagedPages) {
    PsInstance files{PS_LIBRARY};
    for (const char* name : {"srgb.icc", "cmyk.icc"})
        std::filesystem::copy_file(std::string(PS_LIBRARY) + "/../../../data/profiles/" + name, name,
                                   std::filesystem::copy_options::overwrite_existing);
    const struct {
        std::string bits, space;
        // The tint 0.4 is a lightness of 0.6, squared 0.36: as ink that is 163, as light 92. The
        // Red case comes out as the colour of its tint transform, 1 0.6 0.6, with the function
        // applied, so 255 92 92.
        std::vector<int> pixel;
    } cases[] = {
        {"32", "[/Separation /Cyan /DeviceCMYK {0 0 0}]", {0, 163, 0, 0}}, // black comes first
        {"32", "[/DeviceN [/Yellow] /DeviceCMYK {0 0 3 -1 roll 0}]", {0, 0, 0, 163}},
        {"24", "[/Separation /Red /DeviceRGB {1 exch sub dup 1 3 1 roll}]", {255, 92, 92}},
    };
    for (const auto& c : cases) {
        // The page goes to a file in the interpreter's own memory, which the job then reads back.
        // It drops the first 48 bytes and prints the next 8 as numbers: two pixels of four bytes.
        // At 24 bits the pixels take six, and the last two numbers aren't looked at.
        files.runJob(
            "<< /OutputDevice (fileband;cc;dpi=72;width=2p;height=1p;format=vexaraw;filename=%%ram%%page;bits=" +
            c.bits +
            ") /ProfileSetup (InputRGB=%os%srgb.icc;OutputRGB=%os%srgb.icc;InputCMYK=%os%cmyk.icc;"
            "OutputCMYK=%os%cmyk.icc) >> setpagedevice {dup mul} settransfer " +
            c.space +
            " setcolorspace 0.4 setcolor 0 0 1 1 rectfill << /ImageType 1 /Width 1 /Height 1 "
            "/BitsPerComponent 8 /Decode [0 1] /ImageMatrix [1 0 0 1 -1 0] /DataSource <66> >> image showpage "
            "(%ram%page) (r) file dup 48 string readstring pop pop 8 string readstring pop {=} forall");
        std::istringstream found(files.takeOutput());
        // The fill is the first pixel and the image the second. The remainder compares both with
        // the same expected values.
        for (size_t i = 0; i < 2 * c.pixel.size(); ++i) {
            int value = -1;
            found >> value;
            EXPECT_NEAR(value, c.pixel[i % c.pixel.size()], 1) << c.space << " " << i;
        }
    }
    const auto plates = planes(files, "/Cyan /Magenta /Yellow /Black /Gold",
                               "{dup mul} settransfer [/DeviceN [/Gold /Cyan] /DeviceCMYK {0 exch 0}] setcolorspace "
                               "<< /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [0 1 0 1] /ImageMatrix "
                               "[1 0 0 1 0 0] /DataSource <66cc> >> image",
                               "InputCMYK=%os%cmyk.icc;OutputCMYK=%os%cmyk.icc");
    // The space names Gold before Cyan, against the order of the plates, so the samples must go by
    // name. Cyan is cc, or 0.8: 0.2 squared is 0.04, which leaves 0.96 of ink, or 245. Gold is 66,
    // or 0.4, and gives 163.
    EXPECT_NEAR(plates[0][0], 255 - 245, 1);
    EXPECT_NEAR(plates[4][0], 255 - 163, 1);
    for (const char* name : {"srgb.icc", "cmyk.icc"})
        std::filesystem::remove(name);
}

} // namespace

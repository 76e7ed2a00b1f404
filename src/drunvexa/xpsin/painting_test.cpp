// Pages of XPS through the renderer: brushes, opacities and masks, above all where two of them meet.
#include "drunvexa/xpsin/xpstest.h"

#include "common/libcmm/builtinprofiles.h"
#include "common/libcmm/testprofiles.h"
#include "controller/testerrors.h"
#include "dom/jobs/domjobtk.h"
#include "drunvexa/output.h"
#include "platform/testhost.h"

#include <png.h>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A square of pixels, from the top left.
CEDLString makePng(png_uint_32 format, const std::vector<uint8_t>& samples, uint32_t side = 2) {
    // The braces zero the whole struct, which libpng's simplified interface relies on: its opaque
    // pointer has to be null before the first call.
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = image.height = side;
    image.format = format;
    // libpng takes size as the room there is and puts the number of bytes written into it, so the
    // surplus can be cut off at the end. The extra 1000 bytes leave room for signature, chunks and
    // compression overhead, which outweigh the samples of a 2 by 2 image: 12 bytes as RGB, 16 as
    // RGBA.
    CEDLString bytes(1000 + samples.size(), '\0');
    png_alloc_size_t size = bytes.size();
    // A row stride of 0 means that rows follow one another without padding, so samples has to hold
    // side * side * channels bytes.
    png_image_write_to_memory(&image, bytes.data(), &size, 0, samples.data(), 0, nullptr);
    return bytes.substr(0, size);
}

// The spaces around the attributes matter: fill() and gradient() put what they get right behind a
// closing quote, and another attribute may follow directly, as in half + "SpreadMethod='Repeat'".
const CEDLString half = " Opacity='0.5' ", tiled = " TileMode='Tile' ", black = "<SolidColorBrush Color='#000000'/>";
const CEDLString units = " ViewboxUnits='Absolute' ViewportUnits='Absolute' ";

// Red and green above blue and gray. The image with alpha has a translucent green and no gray.
CEDLString image(const CEDLString& more = "", const CEDLString& source = "/opaque.png",
                 const CEDLString& viewport = "0,0,40,40", const CEDLString& viewbox = "0,0,2,2") {
    // With the default boxes, 2 by 2 image pixels are stretched to 40 by 40, so each covers 20 by
    // 20 of the page: 5,5 falls on red, 35,5 on green, 5,35 on blue and 25,25 on gray.
    return "<ImageBrush ImageSource='" + source + "' Viewbox='" + viewbox + "' Viewport='" + viewport + "'" + units +
           more + "/>";
}

// A blue square that overlaps a red one in the middle.
CEDLString visual(const CEDLString& more = "", const CEDLString& viewport = "0,0,40,40") {
    // The viewbox of 4 is enlarged ten times by default, so red covers 0 to 30 and blue 10 to 40
    // in both directions. Blue is painted later and wins at 25,25, while 35,5 and 5,35 lie in
    // neither. An opacity applies to the finished visual, so the red must not shine through the
    // blue there.
    return "<VisualBrush Viewbox='0,0,4,4' Viewport='" + viewport + "'" + units + more +
           "><VisualBrush.Visual><Canvas><Path Data='M0,0 H3 V3 H0' Fill='#FF0000'/>"
           "<Path Data='M1,1 H4 V4 H1' Fill='#0000FF'/></Canvas></VisualBrush.Visual></VisualBrush>";
}

// Makes a gradient of one colour.
CEDLString gradient(const CEDLString& more, const CEDLString& color = "#000000") {
    // With equal stops the position doesn't change the colour, so any deviation in a picture comes
    // from opacity, blending or a gap. The axis runs from 10 to 20, which leaves parts of a page
    // 40 wide on both sides of it for the spread method to fill.
    const CEDLString stop = "<GradientStop Color='" + color + "' Offset=";
    return "<LinearGradientBrush MappingMode='Absolute' StartPoint='10,0' EndPoint='20,0'" + more +
           "><LinearGradientBrush.GradientStops>" + stop + "'0'/>" + stop +
           "'1'/></LinearGradientBrush.GradientStops></LinearGradientBrush>";
}

CEDLString element(const CEDLString& name, const CEDLString& attributes, const CEDLString& mask,
                   const CEDLString& property, const CEDLString& brush) {
    // Empty content gives no property element at all instead of an empty one, so a caller leaves
    // out the mask by passing "".
    const auto wrap = [&](const CEDLString& tag, const CEDLString& content) {
        return content.empty() ? "" : "<" + name + "." + tag + ">" + content + "</" + name + "." + tag + ">";
    };
    return "<" + name + " " + attributes + ">" + wrap("OpacityMask", mask) + wrap(property, brush) + "</" + name + ">";
}

// Each of these covers the whole page.
CEDLString fill(const CEDLString& brush, const CEDLString& more = "", const CEDLString& mask = "") {
    return element("Path", "Data='M0,0 H40 V40 H0 Z'" + more, mask, "Fill", brush);
}
CEDLString stroke(const CEDLString& brush) {
    // The line runs along y = 20 and reaches half its thickness to each side, thus from 0 to 40.
    return element("Path", "Data='M0,20 H40' StrokeThickness='40'", "", "Stroke", brush);
}
CEDLString text(const CEDLString& brush, const CEDLString& more = "", const CEDLString& mask = "") {
    return element("Glyphs",
                   "FontUri='/bold.otf' FontRenderingEmSize='400' OriginX='-33' OriginY='150' UnicodeString='I'" + more,
                   mask, "Fill", brush);
}

// Supplies pages whose markup can refer to a fixed set of images, profiles and fonts, some of them
// damaged or declared with a type that doesn't fit their bytes.
class XPSPainting : public XPSTest {
protected:
    TestPackage packageWith(const CEDLString& content) {
        TestPackage package = TestPackage::ofPage(content);
        package.parts["/opaque.png"] = makePng(PNG_FORMAT_RGB, {255, 0, 0, 0, 255, 0, 0, 0, 255, 128, 128, 128});
        package.parts["/opaque.jpg"] = package.parts["/opaque.png"];
        CEDLString& types = package.parts[xpsContentTypesPartName];
        types.insert(types.find("</Types>"), "<Default Extension='jpg' ContentType='Image/JPG'/>"
                                             "<Default Extension='ttf' ContentType='application/octet-stream'/>"
                                             "<Default Extension='odttf' ContentType='" +
                                                 CEDLString(xpscontenttype::obfuscatedFont) + "'/>");
        package.parts["/alpha.png"] =
            makePng(PNG_FORMAT_RGBA, {255, 0, 0, 255, 0, 255, 0, 128, 0, 0, 255, 255, 0, 0, 0, 0});
        package.parts["/damaged.png"] = "no picture";
        package.parts["/cut.png"] = package.parts["/alpha.png"].substr(0, 50);
        // scRGB is linear, and half of the light is about 0xbc in sRGB. That is why 0x80 read
        // through this profile is expected as 0xbcbcbc.
        const std::span<const uint8_t> linear = dizGetBuiltInScRgbProfile();
        // The second name puts the same profile under the octet-stream default, for the case where
        // its type doesn't tell what it is.
        for (const char* name : {"/linear.icc", "/linear.ttf"})
            package.parts[name].assign(linear.begin(), linear.end());
        IInputStream::readAllToString(createWhiteInkProfile(root.get(), cmsSigAToB0Tag)->getStream(),
                                      package.parts["/white.icc"]);
        for (const char* name : {"/bold.otf", "/bold.ttf", "/bold.odttf"})
            package.parts[name] = m_font;
        return package;
    }

    // Channels are compared one by one, as a difference of 1 in red would be 65536 in the whole
    // number. Up to 3 is allowed: 0x7f matches 0x82 but not 0x83. The casts to int keep a negative
    // difference from wrapping around.
    static bool isNear(uint32_t a, uint32_t b) {
        const auto differs = [&](int shift) { return std::abs(int(a >> shift & 255) - int(b >> shift & 255)) > 3; };
        return !differs(0) && !differs(8) && !differs(16);
    }

private:
    // GoogleTest makes a new fixture for each test, so the font is read anew each time. It has to
    // be installed at this path.
    const CEDLString m_font = platform::read_bytes("/usr/share/fonts/opentype/urw-base35/NimbusSans-Bold.otf");
};

} // namespace

TEST_F(XPSPainting, brushesOpacitiesAndMasksCombine) {
    constexpr uint32_t white = 0xffffff, red = 0xff0000, green = 0x00ff00, blue = 0x0000ff, gray = 0x808080;
    // At half opacity over white, a full channel stays 255 and an empty one becomes about 128.
    constexpr uint32_t paleRed = 0xff8080, paleBlue = 0x8080ff;
    const CEDLString corner = "0,0,20,20", converted = "{ColorConvertedBitmap /opaque.png /linear.icc}";
    // Replaces the 8 characters of the file name and leaves the slash before them.
    const auto textIn = [](const CEDLString& font) {
        CEDLString run = text(image());
        return run.replace(run.find("bold.otf"), 8, font);
    };
    // Opacities multiply. In "alpha and opacity", green has alpha 128 and the brush 0.5, which
    // leaves a quarter: 255 - 64 is 0xbf, hence 0xbfffbf. As a mask the same image counts by its
    // alpha alone, so black under it gives gray where the image is red or blue, and 0xbfbfbf where
    // it is green. An opaque mask hides what lies outside its viewport.
    const struct {
        const char* what;
        // Where a mask can't be read, the element must vanish instead of being painted unmasked.
        // The image beneath the black path shows this: it has to come out unchanged.
        CEDLString content;
        // Tiles of 20 with 2 by 2 pixels have 10 for each pixel. Repeated, 35,5 corresponds to
        // 15,5 and is green, and 25,25 to 5,5 and is red. Mirrored, the second tile runs
        // backwards: 35,5 corresponds to 5,5 and is red, while 25,25 becomes 15,15 and is gray.
        uint32_t colors[4]; // at 5,5  35,5  5,35  25,25
    } cases[] = {
        {"image", fill(image()), {red, green, blue, gray}},
        {"image with a false type", fill(image("", "/opaque.jpg")), {red, green, blue, gray}},
        {"image on a stroke", stroke(image("", "/opaque.png", corner)), {red, white, white, white}},
        {"visual on a stroke", stroke(visual(half)), {paleRed, white, white, paleBlue}},
        {"image on text", text(image()), {red, green, blue, gray}},
        {"in a font without a type", textIn("bold.ttf"), {red, green, blue, gray}},
        {"in one that isn't obfuscated", textIn("bold.odttf"), {red, green, blue, gray}},
        {"visual on text", text(visual()), {red, white, white, blue}},
        {"text with more entries than characters", text(black, " Indices=';; '"), {0, 0, 0, 0}},
        {"visual with opacity", fill(visual(half)), {paleRed, white, white, paleBlue}},
        {"visual on a path with opacity", fill(visual(), half), {paleRed, white, white, paleBlue}},
        {"visual under a mask", fill(visual(), "", gradient("", "#80000000")), {paleRed, white, white, paleBlue}},
        {"alpha and opacity", fill(image(half, "/alpha.png")), {paleRed, 0xbfffbf, paleBlue, white}},
        {"the same as mask", fill(black, "", image(half, "/alpha.png")), {gray, 0xbfbfbf, gray, white}},
        {"alpha on text under a mask",
         text(image("", "/alpha.png"), "", gradient("", "#80000000")),
         {paleRed, 0xbfffbf, paleBlue, white}},
        {"opaque image as mask", fill(black, "", image("", "/opaque.png", corner)), {0, white, white, white}},
        {"damaged image as mask", fill(image()) + fill(black, "", image("", "/damaged.png")), {red, green, blue, gray}},
        {"one that has only a head", fill(image()) + fill(black, "", image("", "/cut.png")), {red, green, blue, gray}},
        {"padded gradient with opacity", fill(gradient(half)), {gray, gray, gray, gray}},
        {"repeated one", fill(gradient(half + "SpreadMethod='Repeat'")), {gray, gray, gray, gray}},
        {"repeated one that begins far away",
         fill(gradient(" SpreadMethod='Repeat' Transform='1,0,0,1,1e30,0'")),
         {0, 0, 0, 0}},
        {"tiles with opacity",
         fill(image(half + tiled, "/opaque.png", corner)),
         {paleRed, 0x80ff80, paleBlue, paleRed}},
        {"mirrored tiles", fill(image("TileMode='FlipXY'", "/opaque.png", corner)), {red, red, red, gray}},
        {"mirrored tiles of a visual that reaches beyond them",
         fill("<VisualBrush TileMode='FlipXY' Viewbox='0,0,10,10' Viewport='0,0,10,10'" + units +
              "><VisualBrush.Visual><Canvas><Path Data='M0,0 H10 V10 H0' Fill='#FF0000'/>"
              "<Path Data='M10,0 H20 V20 H0 V10 H10' Fill='#0000FF'/></Canvas></VisualBrush.Visual></VisualBrush>"),
         {red, red, red, red}},
        {"tiles far below a pixel",
         fill(image(tiled, "/opaque.png", "0,0,1e-4,1e-4", "0,0,1,1")),
         {red, red, red, red}},
        {"viewbox within pixels",
         fill(image("", "/opaque.png", "10,10,20,20", "0.5,0.5,1,1")),
         {white, white, white, gray}},
        {"empty viewport", fill(visual(tiled, "0,0,0,0")), {white, white, white, white}},
        {"image with a profile", fill(image("", converted)), {red, green, blue, 0xbcbcbc}},
        {"with one without a type",
         fill(image("", "{ColorConvertedBitmap /opaque.png /linear.ttf}")),
         {red, green, blue, 0xbcbcbc}},
        {"sRGB after scRGB",
         fill("<SolidColorBrush Color='sc#0.5,0.5,0.5,'/>") + "<Path Data='M0,0 H20 V20 H0' Fill='#808080'/>",
         {gray, 0xbcbcbc, 0xbcbcbc, 0xbcbcbc}},
        {"ContextColor",
         fill("<SolidColorBrush Color='ContextColor /linear.icc 1,0.5,0.5,0.5'/>"),
         {0xbcbcbc, 0xbcbcbc, 0xbcbcbc, 0xbcbcbc}},
        {"gradient from a space that no colour can be converted to",
         fill("<LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' EndPoint='40,0'>"
              "<LinearGradientBrush.GradientStops><GradientStop Color='ContextColor /white.icc 1,0,0,0,1' Offset='0'/>"
              "<GradientStop Color='#000000' Offset='1'/></LinearGradientBrush.GradientStops></LinearGradientBrush>"),
         {0xdcdcdc, 0x1d1d1d, 0xdcdcdc, 0x5c5c5c}},
    };
    // The gradient from /white.icc is expected to run from white to black in sRGB, measured at
    // pixel centres: at x = 5 it is 1 - 5.5 / 40 = 0.8625, times 255 about 0xdc, and at x = 25 it
    // is 0.3625, about 0x5c.
    for (const auto& [what, content, colors] : cases) {
        const Picture picture = draw(firstPage(packageWith(content)));
        // The order has to be that of colors in the table.
        const uint32_t seen[] = {picture.at(5, 5), picture.at(35, 5), picture.at(5, 35), picture.at(25, 25)};
        for (int i = 0; i < 4; ++i)
            EXPECT_TRUE(isNear(seen[i], colors[i])) << what << ", place " << i << ": " << std::hex << seen[i];
    }
}

// The matrix turns the gradient by 30 degrees, so the seams between repetitions, 10 apart, cross
// the pixel grid at an angle.
TEST_F(XPSPainting, slantedGradientsRepeatWithoutGaps) {
    for (const char* spread : {"Reflect", "Repeat"}) {
        const CEDLString slanted = CEDLString(" Transform='0.866,0.5,-0.5,0.866,0,0' SpreadMethod='") + spread + "'";
        const Picture picture = draw(firstPage(packageWith(fill(gradient(slanted)))));
        // Both stops are black, so a single sample above 0 means that the white page shows through
        // a seam.
        EXPECT_EQ(*std::ranges::max_element(picture.samples), 0) << spread;
    }
}

// The edges of these tiles run through the centres of pixels.
TEST_F(XPSPainting, slantedImagesTileWithoutGaps) {
    // The first matrix slants the level edges and leaves the upright ones at x = 0.5, 5.5, 10.5
    // and so on; the second leaves the level ones at y = 0.5, 4.5, 8.5 and slants the upright
    // ones.
    for (const char* transform : {"1,0.1,0,1,0,0", "1,0,0.1,1,0,0"}) {
        const CEDLString slanted = CEDLString(" TileMode='FlipXY' Transform='") + transform + "'";
        const Picture picture =
            draw(firstPage(packageWith(fill(image(slanted, "/opaque.png", "0.5,0.5,5,4", "0,0,1,1")))));
        uint32_t gaps = 0;
        // Starting at 1 in steps of 3 visits the green samples. Red has none and white is full, so
        // green tells a gap from a tile, which the red channel couldn't.
        for (size_t i = 1; i < picture.samples.size(); i += 3)
            gaps += picture.samples[i] != 0;
        EXPECT_EQ(gaps, 0u) << transform;
    }
}

TEST_F(XPSPainting, translucentTilesMeetWithoutLines) {
    const auto tiles = [](const CEDLString& mode, const CEDLString& viewport, const CEDLString& content) {
        return "<VisualBrush TileMode='" + mode + "' Viewbox='0,0,4,4' Viewport='" + viewport + "'" + units +
               "><VisualBrush.Visual><Canvas>" + content + "</Canvas></VisualBrush.Visual></VisualBrush>";
    };
    // One layer of this over white gives about 0x80. Where two tiles overlapped it would be about
    // 0x40, and a gap would be lighter.
    const CEDLString veil = "<Path Data='M0,0 H4 V4 H0' Fill='#80000000'/>";
    // The brushes have edges at fractions of a pixel, tiles smaller than a pixel, and such tiles
    // within one another. The innermost measure 0.3 * 0.8 / 4 = 0.06, yet the veil may count just
    // once.
    for (const char* mode : {"Tile", "FlipX", "FlipXY"})
        for (const CEDLString& brush : {tiles(mode, "1.3,2.6,5.7,6.2", veil), tiles(mode, "0,0,0.8,0.8", veil),
                                        tiles(mode, "0,0,0.8,0.8", fill(tiles(mode, "0,0,0.3,0.3", veil)))}) {
            const Picture picture = draw(firstPage(packageWith(fill(brush))));
            const auto [darkest, lightest] = std::ranges::minmax(picture.samples);
            EXPECT_TRUE(darkest > 0x7c && lightest < 0x84) << brush << int(darkest) << " " << int(lightest);
        }
    CEDLString turned = tiles("Tile", "1.3,2.6,5.7,6.2", veil);
    // The first space is the one behind the tag name, so the transformation becomes the brush's
    // first attribute.
    turned.insert(turned.find(' '), " Transform='0.9,0.3,-0.3,0.9,0,0'");
    const Picture picture = draw(firstPage(packageWith(fill(turned))));
    const auto isLine = [](uint8_t sample) { return sample < 0x7c || sample > 0x84; };
    // Turned tiles may leave a few traces at their seams: of the 4800 samples in 40 by 40 pixels,
    // fewer than 48.
    EXPECT_LT(size_t(std::ranges::count_if(picture.samples, isLine)), picture.samples.size() / 100);
}

// Each level shows the one within it four times, and every place needs a display list.
TEST_F(XPSPainting, mirroredTilesWithinOneAnotherHaveALimit) {
    // Eight levels of four tiles each would show this triangle 4^8 = 65536 times.
    CEDLString content = "<Path Data='M0,0 H60 V60' Fill='#000000'/>";
    for (int level = 0; level < 8; ++level)
        content = "<Path Data='M0,0 H100 V100 H0'><Path.Fill><VisualBrush TileMode='FlipXY' Viewbox='0,0,100,100' "
                  "Viewport='0,0,50,50'" +
                  units + "><VisualBrush.Visual><Canvas>" + content +
                  "</Canvas></VisualBrush.Visual></VisualBrush></Path.Fill></Path>";
    // The package is made with an empty page, which is then replaced because the nested squares
    // need a larger one than usual.
    TestPackage package = TestPackage::ofPage("");
    package.parts["/1/1.fpage"] = package.page(content, "Width='200' Height='200'");
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    EXPECT_EQ(errorOf([&] { draw(firstPage(package)); }), errTooMuchWork);
}

TEST_F(XPSPainting, alphaGoesEvenlyFromStopToStop) {
    for (const char* mode : {"SRgbLinearInterpolation", "ScRgbLinearInterpolation"}) {
        const CEDLString fading =
            CEDLString("<LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' EndPoint='40,0' "
                       "ColorInterpolationMode='") +
            mode +
            "'><LinearGradientBrush.GradientStops><GradientStop Color='#FF000000' Offset='0'/><GradientStop "
            "Color='#00000000' Offset='1'/></LinearGradientBrush.GradientStops></LinearGradientBrush>";
        // The centre of pixel 20 lies at 20.5 / 40 = 0.5125, where alpha has fallen to 0.4875.
        // Black over white then gives 0.5125 * 255, about 0x82. Both modes must agree, since they
        // concern colours and here just alpha changes.
        const uint32_t middle = draw(firstPage(packageWith(fill(fading)))).at(20, 20);
        EXPECT_TRUE(isNear(middle, 0x828282)) << mode << std::hex << " " << middle;
    }
}

TEST_F(XPSPainting, translucentBoldTextHasNoDarkRim) {
    const Picture picture = draw(firstPage(packageWith(
        "<Glyphs FontUri='/bold.otf' FontRenderingEmSize='200' OriginX='-5' OriginY='100' UnicodeString='I' "
        "Fill='#80000000' StyleSimulations='BoldSimulation'/>")));
    EXPECT_TRUE(isNear(picture.at(20, 20), 0x808080));
    // If the letter and its thickening were painted one over the other, their overlap would be
    // about 0x40. Lighter samples are fine, as they occur at smoothed edges and beside the letter.
    EXPECT_GE(*std::ranges::min_element(picture.samples), 0x7d);
}

// A mask reaches as far as what it is for.
TEST_F(XPSPainting, masksCoverSlantedTextInFull) {
    for (const char* style :
         {"StyleSimulations='ItalicSimulation'", "StyleSimulations='ItalicSimulation' IsSideways='true'",
          "StyleSimulations='BoldItalicSimulation' BidiLevel='1'"}) {
        // The tag is left open so that it can end at once or go on with a mask.
        const CEDLString text =
            CEDLString("<Glyphs FontUri='/bold.otf' FontRenderingEmSize='20' OriginX='20' OriginY='30' "
                       "UnicodeString='H' Fill='#000000' ") +
            style;
        const Picture plain = draw(firstPage(packageWith(text + "/>")));
        const Picture masked =
            draw(firstPage(packageWith(text + "><Glyphs.OpacityMask>" + black + "</Glyphs.OpacityMask></Glyphs>")));
        // An opaque mask changes nothing, so the pictures must be identical. A mask measured by
        // the upright letter would cut off what leans out of it.
        EXPECT_EQ(masked.samples, plain.samples) << style;
        // Two blank pages would be equal too, so there has to be some black: over 100 samples are
        // at least 34 pixels.
        EXPECT_EQ(std::ranges::count(plain.samples, 0) > 100, true) << style;
    }
}

TEST_F(XPSPainting, aPageThatEndsWithAGradientKeepsItsFirstMarkInEveryStrip) {
    const auto page = firstPage(packageWith("<Path Data='M50,0 H60 V3000 H50' Fill='#FF0000'/>" + fill(gradient(""))));
    // The size is changed after reading, so that the red bar, the page's first mark, can be
    // followed down to 3000 while the gradient covers just the top left corner.
    page->setWidth(2000);
    page->setHeight(3000);
    const Picture picture = draw(page);
    // Stops at the first row where the bar is lost instead of reporting each of the 30.
    for (uint32_t y = 0; y < 3000; y += 100)
        ASSERT_EQ(picture.at(55, y), 0xff0000U) << y;
}

// A run of visible pixels is painted by itself, which is slow where each has but one or two.
TEST_F(XPSPainting, writtenPostScriptHasNoRunsOfFragmentedMasks) {
    constexpr uint32_t side = 16;
    for (const uint32_t run : {1u, side / 2}) {
        std::vector<uint8_t> samples;
        // Both runs divide the side evenly, so all rows are alike. A run of 1 gives alternating
        // columns, a run of 8 a transparent left half and an opaque right one.
        for (uint32_t i = 0; i < side * side; ++i)
            samples.insert(samples.end(), {255, 0, 0, uint8_t(i / run % 2 ? 255 : 0)});
        TestPackage package = packageWith(fill(image("", "/masked.png", "0,0,40,40", "0,0,16,16")));
        package.parts["/masked.png"] = makePng(PNG_FORMAT_RGBA, samples, side);
        CIORAMemoryStreamClassParams params;
        const auto written = makeStream<IRAInputOutputStream>(root.get(), params);
        written->open();
        IOutput::create(root, eFormatPostScript)->writeAssembly(open(package), written);
        // The stream stands at its end after writing and has to go back before it is read.
        written->seek(0);
        const CEDLString text = readOn(*written, 1 << 20);
        // The line breaks in the pattern make it match just a line that consists of this name. The
        // two checks together demand one way of painting for single pixels and the other for long
        // runs.
        EXPECT_EQ(text.find("\nmskimg2\n") != CEDLString::npos, run == 1) << run;
        EXPECT_EQ(text.find("\nbmask\n") != CEDLString::npos, run != 1) << run;
    }
}

TEST_F(XPSPainting, theTicketChoosesTheSpaceInWhichThePageBlends) {
    TestPackage package = packageWith(fill("<SolidColorBrush Color='#FFFFFF'/>") + fill(black, half));
    // This has to be drawn before the ticket is added below, as the same package is used for both
    // pictures. Half black over white is 0x80 when blended in sRGB.
    EXPECT_TRUE(isNear(draw(firstPage(package)).at(5, 5), 0x808080));
    package.relate("/1/1.fpage", package.flavour.printTicket->text, "page.ticket");
    package.parts["/1/page.ticket"] = CEDLString("<PrintTicket xmlns='") + printSchemaFramework + "' xmlns:psk='" +
                                      printSchemaKeywords +
                                      "'><Feature name='psk:PageBlendColorSpace'><Option name='psk:scRGB'/></Feature>"
                                      "</PrintTicket>";
    // Blended in linear light, half of white is about 0xbc, so the difference from the first
    // picture comes from the ticket alone.
    const uint32_t linear = draw(firstPage(package)).at(5, 5);
    EXPECT_TRUE(isNear(linear, 0xbcbcbc)) << std::hex << linear;
}

} // namespace DrunVexa

// The transforms that fit images, strokes and patterns to an output.
#include "transforms/transformtest.h"

#include "common/libpack/imagecodec.h"
#include "controller/losses.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domgradient.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domvisualbrush.h"
#include "drun/storedimage.h"
#include "transforms/framework/customtransform.h"
#include "transforms/images/imagedownsampler.h"
#include "transforms/images/imageencoder.h"
#include "transforms/images/imagemerger.h"
#include "transforms/patternconverter.h"
#include "transforms/strokertransform.h"

#include <functional>
#include <numbers>
#include <set>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Pages are built from PDF source through openPDF, or node by node, then handed to image, pattern
// or stroke transforms and judged by their look and their structure. The run helper renders a page
// before and after a transform and bounds how many pixels may differ, while describeImages and
// walks with containsNode read the resulting tree. A transform changes the page that it is given,
// so a test that needs the untouched page again opens it anew or keeps the former content. The
// streams passed to openPDF become objects 10, 11 and so on, and resources and masks refer to them
// by these numbers. The base fixture supplies root and factory.
class OutputTransforms : public TransformTest {
protected:
    // Each image as its format and size, in the order of the walk.
    std::string describeImages(const shared_ptr<IPage>& page) {
        // A transform that changes nothing: it notes each image that the walk hands over and
        // returns the same one, so the page can be described without being altered.
        struct CSpy : ICustomTransform::IImplementation {
            shared_ptr<IDOMImage> transformImage(IImplementation*, Ref<IDOMImage> image, const State&) override {
                images.push_back(image);
                return image;
            }
            std::vector<shared_ptr<IDOMImage>> images;
        } spy;
        // The spy is passed by address and lives on the stack, so the walk has to be finished
        // before this function returns.
        ICustomTransform::create(root, &spy)->transformPage(page);
        std::string text;
        for (const shared_ptr<IDOMImage>& image : spy.images) {
            const shared_ptr<IImageFrame> frame = image->getImageFrame(factory);
            // An image of another class adds no prefix. A PNG file of 8 by 8 pixels reads "png8x8
            // ", while a merged or downsampled picture held as plain samples reads "8x16 " or
            // "25x50 ".
            text += dynamicCast<IDOMPNGImage>(image)    ? "png"
                    : dynamicCast<IDOMJPEGImage>(image) ? "jpeg"
                    : dynamicCast<IDOMTIFFImage>(image) ? "tiff"
                                                        : "";
            text += std::to_string(frame->getWidth()) + "x" + std::to_string(frame->getHeight()) + " ";
        }
        return text;
    }

    // An inline image of one colour.
    static std::string image(const std::string& matrix, int width, int height, const std::string& entries,
                             const std::string& pixel) {
        // The q and Q around the image keep its matrix from the one that follows, so several
        // results can be strung together in one content stream.
        std::string text = "q " + matrix + " cm BI/F/AHx/W " + std::to_string(width) + "/H " + std::to_string(height) +
                           entries + " ID ";
        // The pixel is hexadecimal text and has to suit the entries: six digits for 8-bit RGB, two
        // for gray. With one bit per pixel a single repetition already fills a row of 8 pixels, so
        // the data is then longer than the image needs.
        for (int i = 0; i < width * height; ++i)
            text += pixel;
        return text + "> EI Q ";
    }

    // Transforms the page, which has to look the same afterwards.
    void run(ITransform& transform, const shared_ptr<IPage>& page, int tolerance = 0, uint32_t differences = 0) {
        // The first picture has to be taken before the transform, which replaces or changes the
        // content that is rendered here. With both defaults not one pixel may differ.
        const CPicture before = render(page->getContent());
        transform.transformPage(page);
        EXPECT_LE(render(page->getContent()).countDifferences(before, tolerance), differences);
    }
};

} // namespace

TEST_F(OutputTransforms, imagesShrinkByKindAndDirection) {
    // 18 points are a quarter of an inch, so 75 by 50 pixels mean 300 by 200 pixels per inch. The
    // second image is the same but turned by 90 degrees, the third has 200 both ways, and the gray
    // one has 320.
    const shared_ptr<IPage> page = openPDF({image("18 0 0 18 0 0", 75, 50, "/CS/RGB/BPC 8", "c04080") +
                                            image("0 18 -18 0 36 0", 75, 50, "/CS/RGB/BPC 8", "4080c0") +
                                            image("18 0 0 18 36 0", 50, 50, "/CS/RGB/BPC 8", "004080") +
                                            image("18 0 0 18 54 0", 80, 80, "/CS/G/BPC 8", "80")})
                                       ->getPage(0);
    const auto downsampler = IImageDownsamplerTransform::create(root);
    // Only a direction above the threshold of 200 shrinks to 100: 75 columns at 300 become 25,
    // while 50 rows at exactly 200 stay. This gives 25x50 for the turned image too, because the
    // axes are those of the image and not of the page. The gray image keeps its 80x80, as just the
    // colour settings are changed.
    downsampler->setColorImageDownsamplingResolution(100);
    downsampler->setColorImageDownsamplingThreshold(200);
    run(*downsampler, page, 1);
    EXPECT_EQ(describeImages(page), "25x50 25x50 50x50 80x80 ");
    // A number cast to the method type that the setter doesn't accept must raise errBadArguments.
    EXPECT_EQ(errorOf([&] {
                  downsampler->setDownsamplingMethod(downsampler->eGray, IImageDownsamplerTransform::eMethod(3));
              }),
              errBadArguments);
}

// Only the two columns in the middle show, and they are brown. The mask has half as many columns and one row.
TEST_F(OutputTransforms, smallerImagesTakeNoColourFromWhatTheirMaskHides) {
    // Each row holds two green pixels, two brown ones (c86432) and two green ones again. The green
    // is there to betray itself if it leaks into the result.
    std::string samples;
    for (int i = 0; i < 6; ++i)
        samples += "00ff0000ff00c86432c8643200ff0000ff00";
    const std::string entries = "/Subtype/Image/Filter/AHx", mask = "/Width 3/Height 1/BitsPerComponent ";
    // Both masks show just the middle one of three columns. The stencil's byte 40 starts with the
    // bits 0 1 0, and Decode[1 0] turns the meaning round so that 1 shows; the soft mask says the
    // same with 00 ff 00.
    for (const std::string& kind : {stream(entries + mask + "1/ImageMask true/Decode[1 0]", "40>"),
                                    stream(entries + mask + "8/ColorSpace/DeviceGray", "00ff00>")}) {
        // The kind of mask decides which entry of the image refers to it, /SMask or /Mask.
        const bool isSoft = kind.find("ImageMask") == std::string::npos;
        const shared_ptr<IPage> page =
            openPDF({"36 0 0 36 0 0 cm /I Do"}, "/XObject<</I 10 0 R>>",
                    {stream(entries + "/Width 6/Height 6/BitsPerComponent 8/ColorSpace/DeviceRGB" +
                                (isSoft ? "/SMask" : "/Mask") + " 11 0 R",
                            samples + ">"),
                     kind})
                ->getPage(0);
        const auto downsampler = IImageDownsamplerTransform::create(root);
        // The image is half an inch wide, so a resolution of 4 leaves 2 of its 6 columns. Each new
        // column covers two green pixels and one brown one, and a plain average would turn
        // greenish. As run tolerates no difference, just the brown may count.
        downsampler->setColorImageDownsamplingResolution(4);
        run(*downsampler, page);
        // The mask is met before its image. It keeps its 3x1 while the image shrinks from 6x6 to
        // 2x2.
        EXPECT_EQ(describeImages(page), "3x1 2x2 ");
    }
}

TEST_F(OutputTransforms, smallerImagesUnderOneMaskStayDifferent) {
    // Both pictures refer to the same mask, object 12, and differ in nothing but their colour, red
    // or blue.
    const std::string entries = "/Subtype/Image/Filter/AHx/Width 4/Height 1/BitsPerComponent 8/ColorSpace",
                      picture = entries + "/DeviceRGB/SMask 12 0 R";
    const shared_ptr<IPage> page =
        openPDF({"q 36 0 0 36 0 0 cm /A Do Q 36 0 0 36 36 0 cm /B Do"}, "/XObject<</A 10 0 R/B 11 0 R>>",
                {stream(picture, "c00000c00000c00000c00000>"), stream(picture, "0000c00000c00000c00000c0>"),
                 stream(entries + "/DeviceGray", "ffffffff>")})
            ->getPage(0);
    const auto downsampler = IImageDownsamplerTransform::create(root);
    downsampler->setColorImageDownsamplingResolution(4);
    // Both images shrink from 8 to 4 pixels per inch. If the result for the first were found again
    // by its mask and used for the second, the blue square would turn red and this comparison
    // would fail.
    run(*downsampler, page);
}

TEST_F(OutputTransforms, masksStayAsFineAsTheirImages) {
    const std::string entries = "/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray";
    // The samples of the mask start with a zero byte, so the string is built with its length of 8.
    // Without it the literal would end at its first character.
    const shared_ptr<IPage> page =
        openPDF({"36 0 0 36 0 0 cm /I Do"}, "/XObject<</I 10 0 R>>",
                {stream("/Subtype/Image/Width 4/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/SMask 11 0 R",
                        "aaabbbcccddd"),
                 stream(entries + "/Width 8/Height 1", std::string("\0\0\xff\xff\0\0\xff\xff", 8))})
            ->getPage(0);
    const auto downsampler = IImageDownsamplerTransform::create(root);
    // At 3 pixels per inch the gray mask would shrink from 8 columns to about 2 on this half inch.
    // It must stop at the 4 columns of its RGB image, which the gray setting leaves alone. Halving
    // 00 00 ff ff 00 00 ff ff gives 00 ff 00 ff, so the look stays exactly the same.
    downsampler->setDownsamplingResolution(downsampler->eGray, 3);
    run(*downsampler, page);
    EXPECT_EQ(describeImages(page), "4x1 4x1 ");
}

TEST_F(OutputTransforms, everyImageFindsAFormatThatHoldsIt) {
    // The images have widths from 2 to 8, no two alike, so the description tells which kind went
    // into which format. The last one is packed by run length: fa stands for 257 - 250 = 7 copies
    // of the byte 01, and 80 ends the data. The page is opened again for each encoding that has to
    // start from unencoded images.
    const auto open = [&] {
        return openPDF(
                   {image("9 0 0 9 0 0", 8, 8, "/CS/RGB/BPC 8", "c04080") +
                    image("9 0 0 9 9 0", 2, 1, "/CS/CMYK/BPC 8", "c0408000") +
                    image("9 0 0 9 18 0", 3, 1, "/CS[/I/RGB 1<ff000000ff00>]/BPC 8", "01") +
                    image("9 0 0 9 27 0", 4, 1, "/CS/Spot/BPC 8", "80") +
                    image("9 0 0 9 36 0", 5, 1, "/CS/Lab/BPC 8", "80a070") + "1 0 0 rg " +
                    image("9 0 0 9 45 0", 6, 1, "/IM true", "30") +
                    "9 0 0 9 54 0 cm BI/F[/AHx/RL]/W 7/H 1/CS/Palette/BPC 8 ID fa0180> EI"},
                   "/ColorSpace<</Lab[/Lab<</WhitePoint[0.96 1 0.82]>>]"
                   "/Palette[/Indexed[/Lab<</WhitePoint[0.96 1 0.82]>>]1<80808080a070>]/Spot[/Separation/Red/DeviceRGB"
                   "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>]>>")
            ->getPage(0);
    };
    const auto encoder = IImageEncoderTransform::create(root);
    shared_ptr<IPage> page = open();
    // With the default settings the CMYK image is the one that goes into a TIFF file; the rest fit
    // into PNG.
    run(*encoder, page, 4);
    EXPECT_EQ(describeImages(page), "png8x8 tiff2x1 png3x1 png4x1 png5x1 png6x1 png7x1 ");
    // The page now holds finished PNG and TIFF files. Asking for JPEG leaves them as they are
    // until setAlwaysEncode demands new ones.
    const auto other = IImageEncoderTransform::create(root);
    other->setImageFormat(other->eJPEG);
    run(*other, page, 8);
    EXPECT_EQ(describeImages(page), "png8x8 tiff2x1 png3x1 png4x1 png5x1 png6x1 png7x1 ");
    other->setAlwaysEncode(true);
    run(*other, page, 8);
    // Eight characters are just the entry of the first image, "jpeg8x8 ".
    EXPECT_EQ(describeImages(page).substr(0, 8), "jpeg8x8 ");
    encoder->setReservedFlag(false);
    encoder->setImageFormat(encoder->eJPEG);
    // Without TIFF the CMYK image has to go into a PNG file. The stencil stays a PNG file as well,
    // though JPEG is asked for.
    encoder->setAllowTIFF(false);
    // The new page is assigned within the call, so that describeImages looks at the page that was
    // just encoded.
    run(*encoder, page = open(), 8);
    EXPECT_EQ(describeImages(page), "jpeg8x8 png2x1 jpeg3x1 jpeg4x1 jpeg5x1 png6x1 jpeg7x1 ");
    // While TIFF is not allowed, it can't be chosen as the format either. This is why setAllowTIFF
    // comes first when the test turns to TIFF below.
    EXPECT_EQ(errorOf([&] { encoder->setImageFormat(encoder->eTIFF); }), errEncoderParameter);

    encoder->setAllowTIFF(true);
    encoder->setImageFormat(encoder->eTIFF);
    run(*encoder, openVariedPDF()->getPage(0), 2);
    // Fax schemes are for stencils alone; other images keep LZW then.
    using TIFF = IDOMTIFFImage;
    for (const TIFF::eCompression compression :
         {TIFF::eCompressionNone, TIFF::eCompressionRLE, TIFF::eCompressionGroup3, TIFF::eCompressionPackBits}) {
        encoder->setTIFFCompression(compression);
        // A fresh page for each scheme, as files that are already encoded could be kept. Only the
        // look is compared here, not which scheme was used.
        run(*encoder, open(), 8);
    }
    // A fax scheme is refused outright as the compression of colour images.
    EXPECT_EQ(errorOf([&] { encoder->setColorTIFFCompression(TIFF::eCompressionGroup4); }), errEncoderParameter);
    // The ink None leaves no marks in PDF. Its alternate colour for the sample ff is black, so an
    // encoder that went by the alternate space would paint a black square on a page that has to
    // stay blank.
    run(*encoder, openPDF({image("9 0 0 9 0 0", 1, 1, "/CS/Unseen/BPC 8", "ff")},
                          "/ColorSpace<</Unseen[/Separation/None/DeviceGray<</FunctionType 2/Domain[0 1]/N 1/C0[1]"
                          "/C1[0]>>]>>")
                      ->getPage(0));
    const std::string gray = "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
    // The opacity of the soft mask and that of the graphics state have to multiply. The first
    // pixel has the mask value z, which is 122, and so shows with 122 / 255 * 0.2, about 0.1.
    run(*encoder,
        openPDF({"/Faint gs 72 0 0 72 0 0 cm /I Do"}, "/ExtGState<</Faint<</ca 0.2>>>>/XObject<</I 10 0 R>>",
                {stream(gray + "/SMask 11 0 R", "0A"), stream(gray, "zA")})
            ->getPage(0),
        2);
}

TEST_F(OutputTransforms, inksOfAPhotographAreKeptAsXPSReadsThem) {
    for (const bool isInverted : {false, true}) {
        // The writer puts the JPEG data into one end of the pair and the image reads it from the
        // other.
        const CStoredStreams streams(*root, false);
        shared_ptr<IImageFrameWriter> writer;
        const auto photograph =
            IDOMJPEGImage::createWriterAndImage(factory, writer, IDOMColorSpaceDeviceCMYK::create(factory), 8, 8, 8, 96,
                                                96, 5, streams.input, streams.output);
        // A row of 8 CMYK pixels takes 32 bytes, and all four inks are 40.
        for (int row = 0; row < 8; ++row)
            writer->writeScanLine(std::vector<uint8_t>(32, 40).data(), 32);
        // The data has to be complete before the encoder reads it through the input stream.
        writer->flush();
        // This property alone decides the outcome. Where it is set, the JPEG file is kept;
        // otherwise the picture becomes a TIFF file, as other CMYK images do. In both cases the
        // look has to survive.
        photograph->getImageProperties()->setBool(u"XpsJpeg", isInverted);
        const shared_ptr<IDOMFixedPage> content = IDOMFixedPage::create(factory, 8, 8);
        content->appendChild(IDOMPathNode::createImageRectangle(factory, photograph, {0, 0, 8, 8}));
        const shared_ptr<IPage> page = IPage::create(root);
        page->setContent(content);
        run(*IImageEncoderTransform::create(root), page, 2);
        EXPECT_EQ(describeImages(page), isInverted ? "jpeg8x8 " : "tiff8x8 ");
    }
}

// Images that are to lose nothing can still keep the JPEG data that they have.
TEST_F(OutputTransforms, narrowPhotographsBecomePNG) {
    // The cases are the width, the type given to the PDF image, and the result. Seven columns lead
    // to PNG and eight keep the JPEG data, even with the type eImageFlate.
    for (const auto& [width, type, expected] :
         {std::tuple{7, eImageJPEG, "png7x8 "}, {8, eImageJPEG, "jpeg8x8 "}, {8, eImageFlate, "jpeg8x8 "}}) {
        const CStoredStreams streams(*root, false);
        const auto gray = IDOMColorSpaceDeviceGray::create(factory);
        shared_ptr<IImageFrameWriter> writer;
        IDOMJPEGImage::createWriterAndImage(factory, writer, gray, width, 8, 8, 96, 96, 5, streams.input,
                                            streams.output);
        // Eight bytes are passed for each row, which is one more than the picture of 7 columns
        // takes.
        for (int row = 0; row < 8; ++row)
            writer->writeScanLine(std::vector<uint8_t>(8, 40).data(), 8);
        writer->flush();
        // The finished JPEG data is wrapped in a PDF image with the JPEG filter. The encoder
        // therefore meets a PDF image that carries such data, not a JPEG file.
        const auto photograph = IDOMPDFImage::create(factory, streams.input, {eImageJPEG}, {nullptr}, gray, width, 8, 8,
                                                     {}, {}, 0, false, 0, type);
        const shared_ptr<IDOMFixedPage> content = IDOMFixedPage::create(factory, 8, 8);
        content->appendChild(IDOMPathNode::createImageRectangle(factory, photograph, {0, 0, 8, 8}));
        const shared_ptr<IPage> page = IPage::create(root);
        page->setContent(content);
        run(*IImageEncoderTransform::create(root), page, 2);
        EXPECT_EQ(describeImages(page), expected) << type;
    }
}

TEST_F(OutputTransforms, encodingSparesSharedStencilsAndThoseOfUncoloredPatterns) {
    const std::string stencil = image("8 0 0 8 0 0", 8, 2, "/IM true", "0f");
    // The content shows the stencil twice: in a form that sets its own green, and in the tile of a
    // pattern of PaintType 2, which takes its blue from the place where it is used. Two pages have
    // this content, so the form and the pattern are shared between them.
    const std::string content = "1 0 0 rg /Form Do /Stencils cs 0 0 1 /Tiles scn 18 18 36 36 re f";
    const shared_ptr<IDocument> document = openPDF(
        {content, content},
        "/XObject<</Form 10 0 R>>/Pattern<</Tiles 11 0 R>>/ColorSpace<</Stencils[/Pattern/DeviceRGB]>>",
        {stream("/Subtype/Form/BBox[0 0 72 72]", "0 1 0 rg " + stencil),
         stream("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<<>>", stencil)});
    // Counts the paths filled with a masked brush, also those within forms and tiles. The callback
    // returns false throughout because true would end the walk at the first hit.
    const auto countStencils = [](const shared_ptr<IDOMNode>& page) {
        int count = 0;
        containsNode(*page, [&](IDOMNode& node) {
            const auto* path = dynamic_cast<IDOMPathNode*>(&node);
            count += path && path->getFill() && path->getFill()->getBrushType() == eMaskedBrush;
            return false;
        });
        return count;
    };
    const shared_ptr<IPage> page = document->getPage(0);
    // The former content is held here, since the page gets a new one. Counting it again afterwards
    // shows that the encoder worked on copies and left the shared nodes alone.
    const shared_ptr<IDOMNode> source = page->getContent();
    ASSERT_EQ(countStencils(source), 2);
    run(*IImageEncoderTransform::create(root), page);
    EXPECT_EQ(countStencils(source), 2);
    // One stencil is left in the new content. A tile of PaintType 2 has no colour of its own that
    // could go into an image, whereas the one in the form can be encoded with its green.
    EXPECT_EQ(countStencils(page->getContent()), 1);
}

TEST_F(OutputTransforms, shadingsBecomeGradientsWithAsManyStopsAsAsked) {
    const auto converter = IPatternConverterTransform::create(root);
    converter->setConvertAxialShadings(true);
    converter->setConvertRadialShadings(true);
    // The two kinds get different numbers of stops, so a mix-up of the settings would show.
    converter->setAxialShadingStops(9);
    converter->setRadialShadingStops(5);
    const struct {
        const char* shading;
        size_t stops;
    } cases[] = {{"/ShadingType 2/Coords[0 0 72 0]", 9}, {"/ShadingType 3/Coords[36 36 0 36 36 36]", 5}};
    for (const auto& c : cases) {
        // The function has the exponent 3. Straight pieces between a few stops merely come near to
        // such a curve, so the test counts the stops and doesn't compare the look.
        const shared_ptr<IPage> page =
            openPDF({"/Pattern cs /P scn 0 0 72 72 re f"},
                    "/Pattern<</P<</PatternType 2/Shading<<" + std::string(c.shading) +
                        "/Extend[true true]/ColorSpace/DeviceGray/Function<</FunctionType 2/Domain[0 1]/N 3>>>>>>>>")
                ->getPage(0);
        converter->transformPage(page);
        size_t stops = 0;
        containsNode(*page->getContent(), [&](IDOMNode& node) {
            const auto* path = dynamic_cast<IDOMPathNode*>(&node);
            const auto gradient = path ? dynamicCast<IDOMGradientBrush>(path->getFill()) : nullptr;
            // The count is set back to zero at nodes without a gradient. It survives because the
            // walk ends at the first gradient that has stops.
            stops = gradient ? gradient->getStops().size() : 0;
            return stops > 0;
        });
        EXPECT_EQ(stops, c.stops) << c.shading;
    }
}

// MuPDF 1.21 shows a line of pixels of a tile that rounding errors let the rectangle reach into.
TEST_F(OutputTransforms, rectanglesOfWholeTilesReachNoFurther) {
    // The rectangle starts at a corner of the grid and measures 35.5 by 42.6, which is 5 by 6
    // tiles of 7.1. None of these numbers is exact in binary, so the quotients can easily end up a
    // little above the whole number.
    const shared_ptr<IPage> page =
        openPDF({"/Pattern cs /P scn 7.1 14.2 35.5 42.6 re f"}, "/Pattern<</P 10 0 R>>",
                {stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 7.1 7.1]/XStep 7.1/YStep 7.1/Resources<<>>",
                        "1 0 0 rg 0 0 3 3 re f")})
            ->getPage(0);
    IPatternConverterTransform::create(root)->transformPage(page);
    uint32_t patterns = 0;
    containsNode(*page->getContent(), [&](IDOMNode& node) {
        const auto* const path = dynamic_cast<IDOMPathNode*>(&node);
        const auto brush = path ? dynamicCast<IDOMVisualBrush>(path->getFill()) : nullptr;
        Rect area, tile;
        // A pattern fill whose geometry is no rectangle is passed over here, and the count at the
        // end would then give it away.
        if (!brush || !path->getGeometry()->getRect(area))
            return false;
        ++patterns;
        tile = brush->getViewport();
        // The limit is tight on purpose: the area may exceed whole tiles by no more than the last
        // digits of a double.
        EXPECT_NEAR(area.width / tile.width, 5, 1e-12);
        EXPECT_NEAR(area.height / tile.height, 6, 1e-12);
        return false;
    });
    // Without this the test would pass even if no pattern were found and nothing had been
    // compared.
    EXPECT_EQ(patterns, 1u);
}

TEST_F(OutputTransforms, missingRowsOfAnImageStayUnpainted) {
    const auto encoder = IImageEncoderTransform::create(root);
    // The data is enough for two rows in each case. RGB takes three bytes a row, the others one,
    // since a row of a single bit is still padded to a whole byte.
    for (const auto& [kind, rows] : {std::pair{"/BitsPerComponent 8/ColorSpace/DeviceRGB", "z00z00"},
                                     {"/BitsPerComponent 8/ColorSpace/DeviceGray", "zz"},
                                     {"/BitsPerComponent 1/ColorSpace/DeviceGray", "zz"},
                                     {"/ImageMask true", "zz"}}) {
        // The left half of the page is green beneath the image and the right half stays white. A
        // filler of any single colour in the missing rows would therefore be seen on at least one
        // side.
        const auto twoRowsOf = [&](const std::string& height, const std::string& matrix) {
            return openPDF({"0 1 0 rg 0 0 36 72 re f 1 0 0 rg " + matrix + " cm /I Do"}, "/XObject<</I 10 0 R>>",
                           {stream("/Subtype/Image/Width 1/Height " + height + kind, rows)})
                ->getPage(0);
        };
        // An image that has just these two rows, placed on the upper half, shows how the image of
        // four rows should look: its two missing rows would cover the lower half, where the
        // background has to show.
        const CPicture expected = render(twoRowsOf("2", "72 0 0 36 0 36")->getContent());
        for (const auto format : {encoder->ePNG, encoder->eJPEG, encoder->eTIFF}) {
            encoder->setImageFormat(format);
            const shared_ptr<IPage> page = twoRowsOf("4", "72 0 0 72 0 0");
            encoder->transformPage(page);
            EXPECT_EQ(render(page->getContent()).countDifferences(expected, 2), 0u) << kind << format;
        }
    }
}

// A small file may claim them. The writer tells that the image is left out, so nothing else is to be told of it.
TEST_F(OutputTransforms, imagesThatMissMillionsOfRowsAreNotEncoded) {
    // Only two rows of three bytes are there for the hundred million that the dictionary claims.
    const shared_ptr<IPage> page =
        openPDF({"/I Do"}, "/XObject<</I 10 0 R>>",
                {stream("/Subtype/Image/Width 1/Height 100000000/BitsPerComponent 8/ColorSpace"
                        "/DeviceRGB",
                        "z00z00")})
            ->getPage(0);
    CLossReport losses;
    // Losses are gathered while this object lives. It is made after the file was opened, so the
    // report covers only the encoding and the walk that follows.
    const CLossScope scope(&losses);
    IImageEncoderTransform::create(root)->transformPage(page);
    // There is no format before the size, so the image is still the one from the file.
    EXPECT_EQ(describeImages(page), "1x100000000 ");
    EXPECT_TRUE(losses.isEmpty());
}

TEST_F(OutputTransforms, damageOfFilesThatStayAsTheyAreIsTold) {
    IDOMTrivialImage::Data data;
    data.space = IDOMColorSpaceDeviceGray::create(factory);
    // One column of 8-bit gray takes one byte a row, so both fields get the same value.
    data.width = data.rowBytes = 1;
    data.height = 256;
    data.bitsPerComponent = 8;
    // The squares are cut to a byte, so 15 gives 225 and 16 gives 0 again. Such varied samples
    // keep the file from shrinking to almost nothing, which matters for the cut of 100 bytes
    // further down.
    for (int i = 0; i < 256; ++i)
        data.samples.push_back(uint8_t(i * i));
    const auto picture = createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data);
    const auto encoder = IImageEncoderTransform::create(root);
    for (const auto format : {encoder->ePNG, encoder->eTIFF}) {
        encoder->setImageFormat(format);
        std::string bytes;
        ASSERT_TRUE(IInputStream::readAllToString(encoder->transform(picture)->getStream(), bytes));
        // Wraps the bytes in an image of the format that the encoder is set to and encodes it
        // again. The very same object has to come back, damaged or not, and only the report tells
        // the two apart.
        const auto linesOf = [&](const std::string& file) {
            const auto stream = IInputStream::createFromMemory(factory, file.data(), std::ssize(file), true, false);
            const shared_ptr<IDOMImage> image = format == encoder->ePNG
                                                    ? shared_ptr<IDOMImage>(IDOMPNGImage::create(factory, stream))
                                                    : IDOMTIFFImage::create(factory, stream);
            CLossReport losses;
            const CLossScope scope(&losses);
            EXPECT_EQ(encoder->transform(image), image);
            return losses.describe();
        };
        EXPECT_EQ(linesOf(bytes), std::vector<std::string>{}) << format;
        // The end of the file is cut off, so the header is still there but some of the data is
        // gone. The subtraction needs a file of more than 100 bytes: with fewer it would wrap
        // round, and substr would return the whole file.
        EXPECT_EQ(linesOf(bytes.substr(0, bytes.size() - 100)),
                  std::vector<std::string>{"1 image is damaged and was copied as it is"})
            << format;
    }
}

TEST_F(OutputTransforms, stripsOnOneGridBecomeOneImage) {
    // Six pixels on 36 by 6 points make every pixel 6 points wide and high. Strips therefore share
    // a grid where their y values differ by multiples of 6: the one at 24 leaves row 18 to 24
    // empty, and 33 lies half a pixel off.
    const auto strip = [](const std::string& y, const std::string& pixel) {
        return image("36 0 0 6 0 " + y, 6, 1, "/CS/RGB/BPC 8", pixel);
    };
    // Three that touch, one after a gap of a pixel, and one off the grid.
    const std::string strips = strip("0", "ff0000") + strip("6", "00ff00") + strip("12", "0000ff") +
                               strip("24", "808000") + strip("33", "008080");
    const auto merger = IImageMergerTransform::create(root);
    shared_ptr<IPage> page = openPDF({strips})->getPage(0);
    run(*merger, page);
    // The strips from 0 to 30 make five rows, one of them the gap, which has to stay transparent
    // for the page to look the same. The strip at 33 stays alone.
    EXPECT_EQ(describeImages(page), "6x5 6x1 ");
    run(*merger,
        page = openPDF({image("48 0 0 6 0 0", 8, 1, "/IM true", "0f") + image("48 0 0 6 0 6", 8, 1, "/IM true", "f0")})
                   ->getPage(0));
    // Stencils with the same colour are joined as well: two rows of 8 pixels become 8x2.
    EXPECT_EQ(describeImages(page), "8x2 ");
    // Where no gap has to be masked, the image fits a format without a mask.
    run(*merger, page = openPDF({strip("0", "ff0000") + strip("6", "00ff00")})->getPage(0));
    const auto encoder = IImageEncoderTransform::create(root);
    encoder->setImageFormat(encoder->eJPEG);
    encoder->transformPage(page);
    EXPECT_EQ(describeImages(page), "jpeg6x2 ");
    // Without masks a gap can't be bridged. Just the three strips that touch are joined, and the
    // other two stay as they are.
    merger->setMaskedMerge(false);
    run(*merger, page = openPDF({strips})->getPage(0));
    EXPECT_EQ(describeImages(page), "6x3 6x1 6x1 ");
}

// Two images of 8 by 8 pixels, the lower one in the corner.
TEST_F(OutputTransforms, onlyPiecesOfOnePictureAreJoined) {
    // A pixel is 4 points here. The place is where the upper image is moved to, as x and y: 32
    // puts it right beside or above the other, and 40 leaves a gap of two pixels. In the last case
    // a shift of 4 points makes the result one column wider, 9x16.
    const struct {
        const char *entries, *lower, *upper, *place, *images;
    } cases[] = {
        {"/CS/RGB/BPC 8", "c04080", "c24482", "0 32", "8 bits 8x16 "},
        {"/CS/RGB/BPC 8", "c04080", "4080c0", "0 32", "8x8 8x8 "}, // unlike each other
        {"/CS/RGB/BPC 8", "c04080", "c24482", "0 40", "8x8 8x8 "}, // not next to each other
        {"/CS/RGB/BPC 8", "c04080", "c24482", "32 0", "8 bits 16x8 "},
        {"/CS/G/BPC 1", "0f", "f0", "0 32", "1 bits 8x16 "},
        {"/CS[/I/RGB 1<102030405060>]/BPC 1", "0f", "f0", "0 32", "1 bits 8x16 "},
        {"/IM true", "0f", "f0", "0 32", "1 bits 8x16 "},
        {"/IM true", "0f", "f0", "4 32", "1 bits 9x16 "},
    };
    for (const auto& c : cases) {
        const shared_ptr<IPage> page = openPDF({image("32 0 0 32 0 0", 8, 8, c.entries, c.lower) +
                                                image(std::string("32 0 0 32 ") + c.place, 8, 8, c.entries, c.upper)})
                                           ->getPage(0);
        run(*IImageMergerTransform::create(root), page);
        std::string images;
        containsNode(*page->getContent(), [&](IDOMNode& node) {
            const auto* path = dynamic_cast<IDOMPathNode*>(&node);
            const auto brush = path ? dynamicCast<IDOMImageBrush>(path->getFill()) : nullptr;
            const auto frame = brush ? brush->getImageSource()->getImageFrame(factory) : nullptr;
            // Only pictures larger than the 64 pixels of a single piece are marked with their
            // depth. Pieces of one bit must stay at one bit when they are joined, also with a
            // palette, and not grow to eight.
            if (frame && frame->getHeight() * frame->getWidth() > 64)
                images += std::to_string(frame->getBitsPerComponent()) + " bits ";
            return false;
        });
        EXPECT_EQ(images + describeImages(page), c.images) << c.entries << " " << c.upper << " " << c.place;
    }
}

TEST_F(OutputTransforms, stripsOfJPEGDataAreJoinedAsTheyAre) {
    const auto encoder = IImageEncoderTransform::create(root);
    encoder->setImageFormat(encoder->eJPEG);
    // The encoder first makes two JPEG files of one colour each. Their raw bytes then go into a
    // PDF file of their own, where they are images with the DCTDecode filter.
    std::vector<std::string> strips;
    for (const char* pixel : {"c04080", "c24482"}) {
        shared_ptr<IPage> page = openPDF({image("32 0 0 32 0 0", 16, 16, "/CS/RGB/BPC 8", pixel)})->getPage(0);
        encoder->transformPage(page);
        containsNode(*page->getContent(), [&](IDOMNode& node) {
            const auto* path = dynamic_cast<IDOMPathNode*>(&node);
            const auto brush = path ? dynamicCast<IDOMImageBrush>(path->getFill()) : nullptr;
            CEDLString bytes;
            if (brush && IInputStream::readAllToString(brush->getImageSource()->getStream(), bytes))
                strips.push_back(stream("/Subtype/Image/Filter/DCTDecode/Width 16/Height 16/BitsPerComponent 8"
                                        "/ColorSpace/DeviceRGB",
                                        bytes));
            return false;
        });
    }
    // After the first matrix one unit is the height of an image, so the shift by 1 puts B directly
    // on top of A. With 16 rows in each strip the seam falls on a border of JPEG's blocks, which
    // are 8 pixels high, or 16 with halved colour.
    const shared_ptr<IPage> page =
        openPDF({"32 0 0 32 0 0 cm /A Do 1 0 0 1 0 1 cm /B Do"}, "/XObject<</A 10 0 R/B 11 0 R>>", strips)->getPage(0);
    run(*IImageMergerTransform::create(root), page, 8); // The colours beside the cut are smoothed across it.
    // No encoder has run on this page, so the prefix shows that the merger itself produced the
    // JPEG file.
    EXPECT_EQ(describeImages(page), "jpeg16x32 ");
}

TEST_F(OutputTransforms, stripsOfAPhotographStayAPhotograph) {
    const shared_ptr<IPage> page = openPDF({image("36 0 0 36 0 0", 8, 8, "/CS/RGB/BPC 8", "c04080") +
                                            image("36 0 0 36 0 36", 8, 8, "/CS/RGB/BPC 8", "c24482")})
                                       ->getPage(0);
    const auto encoder = IImageEncoderTransform::create(root);
    encoder->setImageFormat(encoder->eJPEG);
    encoder->transformPage(page);
    IImageMergerTransform::create(root)->transformPage(page);
    // These strips are joined as plain samples, so the description has no format before the size.
    EXPECT_EQ(describeImages(page), "8x16 ");
    // A new encoder has its default settings, with which a plain RGB image becomes a PNG file in
    // the tests above. That the result is JPEG shows that the merged picture still counts as a
    // photograph.
    IImageEncoderTransform::create(root)->transformPage(page);
    EXPECT_EQ(describeImages(page), "jpeg8x16 ");
}

TEST_F(OutputTransforms, mergingKeepsInterpolationAndMissingRows) {
    // The entries for the two images are given apart, so they can agree or differ. Each image
    // fills a rectangle of 72 by 36 points, and the shift by one unit sets the upper one right on
    // the lower one.
    const auto open = [&](const std::string& upperEntries, const std::string& lowerEntries) {
        const std::string gray = "/Subtype/Image/Width 1/BitsPerComponent 8/ColorSpace/DeviceGray/Height 2";
        return openPDF({"72 0 0 36 0 0 cm /Lower Do 1 0 0 1 0 1 cm /Upper Do"},
                       "/XObject<</Upper 10 0 R/Lower 11 0 R>>",
                       {stream(gray + upperEntries, "zz"), stream(gray + lowerEntries, "xx")})
            ->getPage(0);
    };
    const auto merger = IImageMergerTransform::create(root);
    const std::string smooth = "/Interpolate true";
    shared_ptr<IPage> page = open(smooth, "");
    merger->transformPage(page);
    // One image is to be smoothed and the other isn't, which a single image can't express, so they
    // stay apart.
    EXPECT_EQ(describeImages(page), "1x2 1x2 ");
    merger->transformPage(page = open(smooth, smooth));
    EXPECT_EQ(describeImages(page), "1x4 ");
    EXPECT_TRUE(containsNode(*page->getContent(), [](IDOMNode& node) {
        const auto* path = dynamic_cast<IDOMPathNode*>(&node);
        // The setting has to survive the merge and not fall back to plain pixels.
        return path && dynamicCast<IDOMImageBrush>(path->getFill())->getInterpolate();
    }));

    // The upper image has data for one of its two rows.
    const std::string twoBytesARow = "/Subtype/Image/Width 2/BitsPerComponent 8/ColorSpace/DeviceGray/Height 2";
    run(*merger,
        openPDF({"72 0 0 36 0 0 cm /Lower Do 1 0 0 1 0 1 cm /Upper Do"}, "/XObject<</Upper 10 0 R/Lower 11 0 R>>",
                {stream(twoBytesARow, "zz"), stream(twoBytesARow, "AAAA")})
            ->getPage(0));
}

// Not all formats tell of missing rows as a loss.
TEST_F(OutputTransforms, imagesThatEndTooEarlyAreNotMerged) {
    for (const std::string_view upper : {"abcd", "ab"}) {
        const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 10, 10);
        // An image of 2 by 2 gray pixels takes 4 bytes, so "ab" lacks its second row. The other
        // strip is complete and touches the first one at y 2.
        for (const auto& [data, y] : {std::pair(upper, 0), {"efgh", 2}}) {
            const auto stream = IInputStream::createFromMemory(factory, data.data(), std::ssize(data), true, false);
            const auto strip = IDOMPCLImage::create(factory, stream, IDOMColorSpaceDeviceGray::create(factory), 8, 2, 2,
                                                    1, IDOMPCLImage::eUncompressed);
            page->appendChild(IDOMPathNode::createImageRectangle(factory, strip, {0, double(y), 2, 2}));
        }
        bool changed = false;
        // The transform is applied to the tree directly, because it then reports through the flag
        // whether it merged anything.
        IImageMergerTransform::create(root)->transform(page, changed);
        EXPECT_EQ(changed, upper.size() == 4) << upper;
    }
}

TEST_F(OutputTransforms, cellsOfOneImageBecomeImageTiles) {
    // The cell is 12 points wide and high. A cell can become an image tile if one image covers it
    // fully, also when turned, and the step equals its size. A step of 15 leaves gaps of 3 points,
    // an image 6 wide leaves half the cell empty, and a second image disqualifies the cell as
    // well.
    const struct {
        const char *content, *step;
        bool isImage;
    } cases[] = {
        {"12 0 0 12 0 0 cm /I Do", "12", true},  {"0 12 -12 0 12 0 cm /I Do", "12", true},
        {"12 0 0 12 0 0 cm /I Do", "15", false}, // leaves gaps
        {"6 0 0 12 0 0 cm /I Do", "12", false},  {"12 0 0 12 0 0 cm /I Do /I Do", "12", false},
    };
    for (const auto& c : cases) {
        // The matrix moves the grid by 5 and 3 points, so the origin of the tiles has to be
        // carried over too. The four samples all differ, which would expose a flipped or turned
        // tile.
        const shared_ptr<IPage> page =
            openPDF({"/Pattern cs /P scn 0 0 72 72 re f"}, "/Pattern<</P 10 0 R>>",
                    {stream(std::string("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 12 12]/XStep ") + c.step +
                                "/YStep " + c.step + "/Matrix[1 0 0 1 5 3]/Resources<</XObject<</I 11 0 R>>>>",
                            c.content),
                     stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray", "0Zz~")})
                ->getPage(0);
        run(*IPatternConverterTransform::create(root), page, 8, 150);
        const bool isImage = containsNode(*page->getContent(), [](IDOMNode& node) {
            const auto* path = dynamic_cast<IDOMPathNode*>(&node);
            const auto brush = path ? dynamicCast<IDOMImageBrush>(path->getFill()) : nullptr;
            // An image brush alone is not enough. It has to repeat, or it would be an image in the
            // page and not a tile.
            return brush && brush->getTileMode() == eTileTile;
        });
        EXPECT_EQ(isImage, c.isImage) << c.content << " " << c.step;
    }
}

TEST_F(OutputTransforms, strokesAreOutlinedWhereTheMiterStyleShows) {
    // The corner at 36 15 has an angle of about 25 degrees, so its miter would be 1 / sin(12.5°),
    // about 4.6 line widths long. That exceeds the limit of 2, and the miter style shows. The
    // right angles of the rectangle need just 1.41 and look alike in either style.
    const shared_ptr<IPage> page = openPDF({"1 0 0 rg 4 w 2 M 9 9 m 36 15 l 9 21 l B 9 36 18 18 re S"})->getPage(0);
    const auto countStrokes = [&] {
        int count = 0;
        containsNode(*page->getContent(), [&](IDOMNode& node) {
            count += node.getNodeType() == eNodePath && static_cast<IDOMPathNode&>(node).getStroke();
            return false;
        });
        return count;
    };
    const auto stroker = IStrokerTransform::create(root);
    stroker->setXPSPreset();
    run(*stroker, page, 0, 100);
    // The rectangle is still a stroke. Only the second call, with setStrokeAll, outlines it too.
    EXPECT_EQ(countStrokes(), 1);
    stroker->setStrokeAll(true);
    run(*stroker, page, 0, 200);
    EXPECT_EQ(countStrokes(), 0);
}

// A map can have all its contour lines in one path.
TEST_F(OutputTransforms, onlyFiguresWithSharpCornersAreOutlined) {
    // The sharp corner exceeds the miter limit of 2. The point is a figure without length, and the
    // others are a line and a rectangle that can stay strokes, which makes the 2 expected below.
    const std::string sharp = "9 9 m 36 15 l 9 21 l ", point = "54 12 m 54 12 l ",
                      others = "18 60 m 18 12 l 45 33 18 18 re ";
    const struct {
        std::string drawing;
        uint32_t strokedFigures;
    } cases[] = {
        {others + sharp + "S", 2},
        {"[9 3] 0 d " + sharp + others + "S", 2},
        {"2 J " + point + others + "S", 2},
        {"1 0 0 rg " + sharp + others + "B", 2},
        {"/Half gs " + sharp + others + "S", 0}, // Two parts would show through each other.
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.drawing);
        const shared_ptr<IPage> page = openPDF({"8 w 2 M " + c.drawing}, "/ExtGState<</Half<</CA 0.5>>>>")->getPage(0);
        const auto stroker = IStrokerTransform::create(root);
        stroker->setXPSPreset();
        run(*stroker, page, 2, 20);
        uint32_t figures = 0;
        containsNode(*page->getContent(), [&](IDOMNode& node) {
            if (node.getNodeType() == eNodePath && static_cast<IDOMPathNode&>(node).getStroke())
                figures += static_cast<IDOMPathNode&>(node).getGeometry()->getNumFigures();
            return false;
        });
        EXPECT_EQ(figures, c.strokedFigures);
    }
}

// The pens of XPS would draw a square there.
TEST_F(OutputTransforms, pointsThatPDFDoesNotShowAreNotStrokedInXPS) {
    const shared_ptr<IPage> page = openPDF({"40 w 2 J 50 50 m 50 50 l S"})->getPage(0);
    const auto stroker = IStrokerTransform::create(root);
    stroker->setXPSPreset();
    run(*stroker, page);
    EXPECT_FALSE(containsNode(*page->getContent(), [](IDOMNode& node) {
        return node.getNodeType() == eNodePath && static_cast<IDOMPathNode&>(node).getStroke();
    }));
}

// Every page has the same corner twice, first with the default style and then moved and with the
// style of the case. The rule that is switched on may touch the second one only.
TEST_F(OutputTransforms, eachRuleOutlinesOnlyItsOwnStrokes) {
    const struct {
        const char* style;
        void (*enable)(IStrokerTransform& stroker);
    } cases[] = {
        {"[6 3] 0 d", [](IStrokerTransform& s) { s.setStrokeDashed(true); }},
        {"1 J", [](IStrokerTransform& s) { s.setStrokeLineCap(eCapRound, true); }},
        {"1 J [6 9] 0 d", [](IStrokerTransform& s) { s.setStrokeDashCap(eCapRound, true); }},
        {"1 j", [](IStrokerTransform& s) { s.setStrokeLineJoin(eJoinRound, true); }},
        {"1.2 M", [](IStrokerTransform& s) { s.setStrokeMiterStyle(eMiterBeveled, true); }},
    };
    for (const auto& c : cases) {
        const std::string corner = " 9 9 m 54 9 l 54 54 l S ";
        const shared_ptr<IPage> page = openPDF({"4 w" + corner + "1 0 0 1 -4 9 cm " + c.style + corner})->getPage(0);
        const auto stroker = IStrokerTransform::create(root);
        // The preset and the resolution are set before the rule of the case, and the first corner
        // shows that these two leave an ordinary stroke alone.
        stroker->setPCLPreset();
        stroker->setResolution(600);
        c.enable(*stroker);
        run(*stroker, page, 0, 200);
        std::string marks;
        containsNode(*page->getContent(), [&](IDOMNode& node) {
            if (const auto* path = dynamic_cast<IDOMPathNode*>(&node))
                marks += path->getStroke() ? "stroke " : "outline ";
            return false;
        });
        EXPECT_EQ(marks, "stroke outline ") << c.style;
    }
}

// PDF has neither strokes whose ends differ nor ones that are painted with a picture.
TEST_F(OutputTransforms, strokesThatPDFLacksAreOutlinedOnRequest) {
    const struct {
        // These changes are kept as std::function because some capture the fixture to reach its
        // factory, which a plain function pointer can't do.
        std::function<void(IDOMPathNode& path)> change;
        void (IStrokerTransform::*enable)(bool outline);
    } cases[] = {
        {[&](IDOMPathNode& path) {
             path.setStroke(IDOMVisualBrush::create(factory, rectangle({0, 0, 9, 9}, solid(0, 1, 0)), {0, 0, 9, 9},
                                                    {0, 0, 72, 72}));
         },
         &IStrokerTransform::setStrokeUntiledBrushes},
        {[](IDOMPathNode& path) { path.setStrokeEndLineCap(eCapRound); }, &IStrokerTransform::setStrokeMismatchedCaps},
        {[](IDOMPathNode& path) {
             path.setStrokeDashArray({6, 9});
             path.setStrokeDashCap(eCapRound);
         },
         &IStrokerTransform::setStrokeMismatchedDashCaps},
        {[&](IDOMPathNode& path) {
             // The figure starts with a segment that isn't to be stroked, from 9 9 to 36 9, and
             // goes on with one that is.
             const auto unseen = IDOMPolyLineSegment::create(factory, false, {{36, 9}});
             const auto seen = IDOMPolyLineSegment::create(factory, true, {{36, 36}});
             path.setGeometry(IDOMPathGeometry::create(
                 factory, {IDOMPathFigure::create(factory, {9, 9}, false, false, {unseen, seen})}));
         },
         &IStrokerTransform::setStrokeUnstrokedSegments},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDOMPathNode> path = rectangle({9, 9, 36, 36}, solid(1, 0, 0));
        // The red of the rectangle moves to its stroke, and without a fill a later one can only
        // come from outlining.
        path->setStroke(path->getFill());
        path->setFill(nullptr);
        c.change(*path);
        const auto stroker = IStrokerTransform::create(root);
        // All general outlining is off at first, and the path must be left alone although it has
        // the feature. Only the setter of the case makes the difference in the second call.
        stroker->setStrokeAll(false);
        bool changed = false;
        stroker->transform(path, changed);
        EXPECT_FALSE(changed);
        (*stroker.*c.enable)(true);
        stroker->transform(path, changed);
        // The outline takes the place of the stroke in the same node: its paint is now a fill, and
        // no stroke is left.
        EXPECT_TRUE(changed && path->getFill() && !path->getStroke());
    }
}

// A line has dashes far beyond the page. A form is outlined once for all its places, so the place that comes first must
// not decide which dashes are left.
TEST_F(OutputTransforms, dashesOutsideThePageAreLeftOut) {
    // A dash and its gap take 14 points, so this line has some 7 million dashes. The hidden one
    // has about 71,000, all outside its clip at 80 80.
    const std::string line = "1 0 0 RG 4 w [9 5] 0 d 10 M 9 20 m 100000000 20 l S ",
                      hidden = "q 80 80 9 9 re W n 4 w [9 5] 0 d 9 20 m 1000000 20 l S Q ";
    // The first place of the form is moved by -40 and shows it from x 40 on. The dashes from 9 to
    // 18 and from 23 to 32 are invisible there, but the second place, which isn't moved sideways,
    // needs them.
    const shared_ptr<IPage> page =
        openPDF({hidden + line +
                 "q 1 0 0 1 -40 20 cm /F Do Q q 1 0 0 1 0 30 cm /F Do Q /Pattern cs /P scn 0 60 72 12 re f"},
                "/XObject<</F 10 0 R>>/Pattern<</P 11 0 R>>",
                {stream("/Subtype/Form/BBox[0 0 72 30]", line),
                 stream("/PatternType 1/PaintType 1/TilingType 1/XStep 36/YStep 30/Resources<<>>/BBox[0 0 36 30]",
                        "1 0 0 1 0 -10 cm " + line)})
            ->getPage(0);
    run(*IStrokerTransform::create(root), page, 99, 20);
    std::set<shared_ptr<IDOMForm>> forms;
    containsNode(*page->getContent(), [&](IDOMNode& node) {
        // The number of elements is bounded for every path, also for those within the form and the
        // tile.
        if (node.getNodeType() == eNodePath)
            EXPECT_LT(getSimpleElements(*static_cast<IDOMPathNode&>(node).getGeometry(), true).size(), 999u);
        if (node.getNodeType() == eNodeFormInstance)
            forms.insert(static_cast<IDOMFormInstance&>(node).getForm());
        return false;
    });
    // Both places must still refer to one form. Outlining it per place would give two.
    EXPECT_EQ(forms.size(), 1u);
}

TEST_F(OutputTransforms, strokedTextIsOutlinedToo) {
    // The rendering mode 1 strokes the letter without filling it.
    const shared_ptr<IPage> page = openPDF({"BT /Sans 60 Tf 1 Tr 4 w 1 0 0 RG 9 12 Td (H) Tj ET"},
                                           "/Font<</Sans<</Subtype/Type1/BaseFont/Helvetica>>>>")
                                       ->getPage(0);
    run(*IStrokerTransform::create(root), page, 0, 400);
    // The letters have become plain paths, so no group of characters is left.
    EXPECT_FALSE(contains(page->getContent(), eNodeCharPathGroup));
}

// A line meets a curve near the miter limit. The curve bends towards the line or away from it.
TEST_F(OutputTransforms, outlinesHaveTheEnginesMiters) {
    const std::string line = "9 36 ", corner = "45 36 ";
    // The sign of the bend decides whether the curve swings towards the line, by 0.3 radians, or
    // away from it, by 0.1. The ratio 1 / sin(angle / 2) reaches the default limit of 10 at about
    // 11.5 degrees, so the angles from 9 to 17 lie on both sides of it.
    for (const double bend : {-0.3, 0.1})
        for (int angle = 9; angle < 18; ++angle) {
            // Gives a point at a distance from the corner, seen at the angle plus a further turn.
            // The first control point has no turn, so the curve leaves the corner at exactly the
            // angle that is tested.
            const auto onCurve = [&](double distance, double turn) {
                const double way = angle * std::numbers::pi / 180 + turn;
                return std::to_string(45 - distance * std::cos(way)) + " " +
                       std::to_string(36 + distance * std::sin(way)) + " ";
            };
            const std::string c1 = onCurve(15, 0), c2 = onCurve(30, bend), end = onCurve(40, 2 * bend);
            // The corner is met from the line and from the curve, then as the point where a closed
            // figure ends. In the last path the dash of 99 is longer than the whole figure, so the
            // ends must still be joined there.
            for (const std::string& path : {line + "m " + corner + "l " + c1 + c2 + end + "c S",
                                            end + "m " + c2 + c1 + corner + "c " + line + "l S",
                                            corner + "m " + c1 + c2 + end + "c " + line + "l s",
                                            "[99 1] 0 d " + corner + "m " + c1 + c2 + end + "c " + line + "l s"}) {
                SCOPED_TRACE(path);
                const auto stroker = IStrokerTransform::create(root);
                stroker->setResolution(96);
                run(*stroker, openPDF({"4 w " + path})->getPage(0), 99, 50);
            }
        }
}

// The engine strokes the letters with any pen, whether or not it has their outlines as its geometry.
TEST_F(OutputTransforms, aPenWithoutSegmentsStrokesTheLetters) {
    for (const char* geometry : {"M 0,0", ""}) {
        const shared_ptr<IPage> page = openPDF({"BT /Sans 60 Tf 1 Tr 4 w 1 0 0 RG 2 0 0 1 9 12 Tm (H) Tj ET"},
                                               "/Font<</Sans<</Subtype/Type1/BaseFont/Helvetica>>>>")
                                           ->getPage(0);
        // The pen is changed in a copy of the content, which is then given back to the page.
        const auto content = staticCast<IDOMFixedPage>(page->getContent()->cloneTree(factory));
        containsNode(*content, [&](IDOMNode& node) {
            if (node.getNodeType() != eNodeCharPathGroup)
                return false;
            const shared_ptr<IDOMPathNode> pen = static_cast<IDOMCharPathGroup&>(node).getStrokePath();
            // The pen either gets a geometry that only moves to a point, or loses its geometry and
            // gets a green fill that must not appear.
            if (*geometry) {
                pen->setGeometry(IDOMPathGeometry::createFromAbbreviatedString(factory, geometry));
            } else {
                pen->setGeometry(nullptr);
                pen->setFill(solid(0, 1, 0)); // Nothing fills the letters.
            }
            return true;
        });
        page->setContent(content);
        const auto stroker = IStrokerTransform::create(root);
        stroker->setPCLPreset();
        // With this preset the letters can stay a stroked group; outlining starts with
        // setStrokeAll below.
        run(*stroker, page);
        EXPECT_TRUE(contains(page->getContent(), eNodeCharPathGroup)) << geometry;
        stroker->setStrokeAll(true);
        run(*stroker, page, 0, 400);
        EXPECT_FALSE(contains(page->getContent(), eNodeCharPathGroup)) << geometry;
        // A point on the edge of the letter has to have the red of its stroke. Green would mean
        // that the fill of the pen was used, and white that the outline is lost.
        EXPECT_EQ(render(page->getContent()).at(22, 50), (std::vector{255, 0, 0})) << geometry;
    }
}

TEST_F(OutputTransforms, anOutlinedStrokeKeepsTheFillInAKnockoutGroup) {
    // The stroke is 16 thick, half transparent and centred on the edge at 16, so it covers 8 to
    // 24. Its inner half lies over the red fill and mixes with it.
    const auto path = rectangle({16, 16, 64, 64}, solid(1, 0, 0));
    path->setStroke(solid(0, 0, 1, 0.5F));
    path->setStrokeThickness(16);
    const auto form = IDOMForm::create(factory, Matrix(), Rect{0, 0, 96, 96});
    form->appendChild(path);
    // In each pass just one of the two knocks out, the page or the inner group.
    for (const bool pageKnocksOut : {false, true}) {
        const shared_ptr<IPage> page =
            openPDF({""}, "", {}, pageKnocksOut ? "/Group<</S/Transparency/K true>>" : "")->getPage(0);
        const auto content = staticCast<IDOMFixedPage>(page->getContent()->cloneTree(factory));
        // The form is met outside the knockout group first, and its result there doesn't serve inside.
        content->appendChild(IDOMFormInstance::create(factory, form));
        const auto group = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, nullptr,
                                                         true, !pageKnocksOut);
        group->appendChild(IDOMFormInstance::create(factory, form));
        content->appendChild(group);
        page->setContent(content);
        run(*IStrokerTransform::create(root), page, 1);
        const std::vector<int> inner = render(page->getContent()).at(20, 48);
        // At x 20 half of the red fill shows through the stroke, which gives 128 and no green. An
        // outline that knocked out its own fill would mix with what lies below the group instead:
        // over the form drawn before, the red would fall to 64.
        EXPECT_NEAR(inner[0], 128, 1) << pageKnocksOut;
        EXPECT_EQ(inner[1], 0) << pageKnocksOut;
    }
}

TEST_F(OutputTransforms, patternsBecomeBrushesThatRepeatOnlyWhereNeeded) {
    // The cell is 18 points wide. The first rectangle, from 3 to 15, lies within one cell, while
    // the second covers three by two of them. The last fill is an axial shading.
    const shared_ptr<IPage> page =
        openPDF({"/Pattern cs /T scn 3 3 12 12 re f 18 0 54 36 re f /S scn 0 36 72 36 re f"},
                "/Pattern<</T 10 0 R/S<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 72 0]"
                "/Extend[true true]/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 0]/C1[0 0 1]>>>>>>>>",
                {stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 18 18]/XStep 18/YStep 18/Resources<<>>",
                        "0 1 0 rg 0 0 9 9 re f")})
            ->getPage(0);
    run(*IPatternConverterTransform::create(root), page, 8, 150);
    std::string fills;
    containsNode(*page->getContent(), [&](IDOMNode& node) {
        const shared_ptr<IDOMBrush> fill =
            node.getNodeType() == eNodePath ? static_cast<IDOMPathNode&>(node).getFill() : nullptr;
        // The tile mode tells whether the brush repeats. One cell is enough for the first
        // rectangle, so its brush must not.
        if (const auto visual = dynamicCast<IDOMVisualBrush>(fill))
            fills += visual->getTileMode() == eTileNone ? "single " : "tiled ";
        else if (dynamicCast<IDOMLinearGradientBrush>(fill))
            fills += "gradient ";
        return false;
    });
    EXPECT_EQ(fills, "single tiled gradient ");
}

TEST_F(OutputTransforms, anUncoloredPatternShowsNothingOfTheOneBefore) {
    // Both patterns share these entries and differ in the paint type and the drawing. The coloured
    // one comes first, so a green square among the red stripes would betray a leftover of it.
    const std::string tile = "/PatternType 1/TilingType 2/BBox[0 0 18 18]/XStep 18/YStep 18/Resources<<>>";
    const shared_ptr<IPage> page =
        openPDF(
            {"/Pattern cs /Dots scn 0 0 72 36 re f /Stencils cs 1 0 0 /Stripes scn 0 36 72 36 re f"},
            "/Pattern<</Dots 10 0 R/Stripes 11 0 R>>/ColorSpace<</Stencils[/Pattern/DeviceRGB]>>",
            {stream(tile + "/PaintType 1", "0 1 0 rg 3 3 6 6 re f"), stream(tile + "/PaintType 2", "0 0 9 18 re f")})
            ->getPage(0);
    run(*IPatternConverterTransform::create(root), page, 8, 150);
}

TEST_F(OutputTransforms, anUncoloredHatchKeepsItsToneAndTheFillBeneath) {
    // Only the stroke is half transparent and hatched. It is 20 wide, so its inner 10 points lie
    // over the blue fill, which has to show both between the stripes and through them.
    const shared_ptr<IPage> page =
        openPDF({"/Half gs 0 0 1 rg /Stencils CS 1 0 0 /Hatch SCN 20 w 12 12 48 48 re B"},
                "/Pattern<</Hatch 10 0 R>>/ColorSpace<</Stencils[/Pattern/DeviceRGB]>>/ExtGState<</Half<</CA 0.5>>>>",
                {stream("/PatternType 1/PaintType 2/TilingType 2/BBox[0 0 10 10]/XStep 10/YStep 10/Resources<<>>"
                        "/Matrix[0.3 0.1 -0.1 0.3 2 3]",
                        "0 0 6 10 re f")})
            ->getPage(0);
    // Stripes of 6 in a cell of 10 cover 60 percent. The matrix shrinks them to about a third and
    // turns them by some 18 degrees, to less than 2 points in width, so the tone depends on how
    // such fine stripes are drawn.
    run(*IPatternConverterTransform::create(root), page, 8, 100); // single pixels beside slanted stripes
}

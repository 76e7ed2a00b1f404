// The renderer's operations against its plain one, and the pool that transforms render with.
#include "transforms/framework/pooledrender.h"
#include "transforms/transformtest.h"

#include "common/libpack/imagecodec.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/domimagebrush.h"
#include "dom/domclassid.h"
#include "dom/domhooks.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagewriter.h"
#include "drunvexa/optionalcontent.h"

#include <thread>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Pictures are compared as bytes, whatever the depth of the image, so every operation can be held
// against render(), the plain renderer. Each test gets a fresh fixture and with it a fresh
// renderer, so a setting changed in one test can't leak into the next.
class RenderOperations : public TransformTest {
protected:
    // The channels of the images side by side, as bytes.
    CPicture read(const IDrunRenderer::Images& images) {
        std::vector<shared_ptr<IImageFrame>> frames;
        CPicture picture;
        // There must be at least one image, and all must have the size of the first. Four
        // separations of one channel each add up to a picture of four components, just like a
        // single CMYK image.
        for (const shared_ptr<IDOMImage>& image : images) {
            frames.push_back(image->getImageFrame(factory));
            picture.components += frames.back()->getNumChannels();
        }
        picture.width = frames[0]->getWidth();
        picture.height = frames[0]->getHeight();
        // Sixteen bytes per pixel leave room for eight channels of 16 bits in each frame.
        std::vector<std::vector<uint8_t>> rows(frames.size(), std::vector<uint8_t>(picture.width * 16));
        // Each frame hands out its rows one after the other, so all of them are read once per row
        // and stay in step.
        for (uint32_t y = 0; y < picture.height; ++y) {
            for (size_t i = 0; i < frames.size(); ++i)
                frames[i]->readScanLine(rows[i].data(), rows[i].size());
            // Samples are ordered by pixel, then by image, then by channel. This is what turns
            // separate planes into the interleaved order of the plain picture.
            for (uint32_t x = 0; x < picture.width; ++x)
                for (size_t i = 0; i < frames.size(); ++i)
                    for (uint32_t c = 0, n = frames[i]->getNumChannels(); c < n; ++c)
                        picture.samples.push_back(getByte(rows[i], x * n + c, frames[i]->getBitsPerComponent()));
        }
        return picture;
    }
    static uint8_t getByte(const std::vector<uint8_t>& row, uint32_t index, uint32_t bits) {
        // Of a 16-bit sample, only the first of its two bytes counts: sample 3 is read from byte
        // 6.
        if (bits >= 8)
            return row[index * bits / 8];
        const uint32_t most = (1 << bits) - 1;
        // Samples are packed from the high bit down and stretched to 0..255. With 2 bits, sample 3
        // lies in byte 0 at shift 8 - 2 - 6 = 0, and a value of 2 becomes 2 * 255 / 3 = 170. A
        // single bit becomes 0 or 255.
        return uint8_t((row[index * bits / 8] >> (8 - bits - index * bits % 8) & most) * 255 / most);
    }
    // The mean of one channel from 0 to 1, found by stepping through the interleaved samples from
    // that channel on.
    static double getMean(const CPicture& picture, uint32_t channel = 0) {
        double sum = 0;
        for (size_t i = channel; i < picture.samples.size(); i += picture.components)
            sum += picture.samples[i];
        return sum / 255 / picture.width / picture.height;
    }

    const shared_ptr<IDrunRenderer> renderer = IDrunRenderer::create(root);
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
};

} // namespace

TEST_F(RenderOperations, allDrawTheSamePicture) {
    const shared_ptr<IDOMFixedPage> page = openVariedPDF()->getPage(0)->getContent();
    // The null space leaves the choice to the renderer; the second round asks for four components,
    // so strides and channel orders are tried with both.
    for (const shared_ptr<IDOMColorSpace>& space : {shared_ptr<IDOMColorSpace>(), cmyk}) {
        const CPicture plain = render(page, 2, space);
        CRenderParameters parameters;
        parameters.colorSpace = space;
        const shared_ptr<IDOMImage> image = renderer->render(page, parameters, 192);
        EXPECT_TRUE(image->isRenderedImage());
        EXPECT_EQ(image->getImageFrame(factory)->getXResolution(), 192);
        EXPECT_EQ(read({image}).countDifferences(plain, 1), 0u);

        // The operations below take no resolution, so the size has to be in the parameters. It is
        // the same 192 pixels that the call above got from its resolution.
        parameters.width = parameters.height = 192;
        EXPECT_EQ(read(renderer->renderSeparations(page, parameters)).countDifferences(plain), 0u);
        // The copy only provides a buffer of the right size. The last argument of the call asks
        // for the channels in reverse, which the loop undoes before the comparison.
        CPicture buffer = plain;
        renderer->renderToBuffer(page, parameters, buffer.samples.data(), 192 * plain.components, 0, true);
        for (auto pixel = buffer.samples.begin(); pixel != buffer.samples.end(); pixel += plain.components)
            std::reverse(pixel, pixel + plain.components);
        EXPECT_EQ(buffer.countDifferences(plain), 0u);

        renderer->setCompressBandFiles(false);
        parameters.depth = 16;
        // Samples of 16 bits are cut to their first byte by read(), so they need not match the
        // plain bytes exactly.
        EXPECT_LT(read(renderer->renderSeparations(page, parameters)).countDifferences(plain, 4), 100u);
        // Smoothing has to change something, hence the lower bound, but only along edges, hence
        // the upper one.
        const uint32_t edges = read({renderer->renderAntiAliased(page, 192, 3)}).countDifferences(render(page, 2), 4);
        EXPECT_GT(edges, 100u);
        EXPECT_LT(edges, 6000u);
    }
}

TEST_F(RenderOperations, theMaskShowsWhereFlaggedNodesPaintedLast) {
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 5, 1);
    // From left to right, the pixels are red, white, blue on white, half transparent blue on
    // white, and empty page.
    page->appendChild(rectangle({0, 0, 1, 1}, solid(1, 0, 0)));
    page->appendChild(rectangle({1, 0, 3, 1}, solid(1, 1, 1)));
    page->appendChild(rectangle({2, 0, 1, 1}, solid(0, 0, 1)));
    page->appendChild(rectangle({3, 0, 1, 1}, solid(0, 0, 1, 0.5f)));
    // At 96 dpi, a unit of the page is one pixel. The mask is the fourth channel, after the three
    // of the color.
    const auto getMask = [&] {
        CRenderParameters parameters;
        parameters.alpha = true;
        const CPicture picture = read({renderer->render(page, parameters, 96)});
        std::string text;
        for (uint32_t x = 0; x < 5; ++x)
            text += picture.at(x, 0).at(3) ? '#' : '.';
        return text;
    };
    // As long as no node is flagged, the mask shows all that was painted, also by translucent
    // nodes.
    EXPECT_EQ(getMask(), "####.");
    // Now the white rectangle over pixels 1 to 3 is flagged, and the mask shows only what belongs
    // to it. Pixel 2 drops out because opaque blue hides the flagged node there. Pixel 3 stays,
    // since the half transparent blue lets it show through.
    page->firstChild()->nextSibling()->getFlags()->setFlag(nodeFlagMasked, true);
    EXPECT_EQ(getMask(), ".#.#.");
}

TEST_F(RenderOperations, theMaskEndsWhereShadingsDo) {
    // The first shading runs from x = 24 to 48 and has no Extend entry, so it paints nothing
    // beyond its ends. The mesh has to give the same mask.
    const std::string shadings[] = {
        "<</ShadingType 2/ColorSpace/DeviceGray/Coords[24 0 48 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>",
        stream("/ShadingType 5/ColorSpace/DeviceGray/VerticesPerRow 2/BitsPerCoordinate 8/BitsPerComponent 8"
               "/Decode[0 255 0 255 0 1]/Filter/ASCIIHexDecode",
               "180080 300080 184880 304880"),
    };
    for (const std::string& shading : shadings) {
        CRenderParameters parameters;
        parameters.alpha = true;
        const shared_ptr<IDOMFixedPage> page =
            openPDF({"/S sh"}, "/Shading<</S 10 0 R>>", {shading})->getPage(0)->getContent();
        // At 3 dpi, a pixel is 24 points wide, so the shading fills just the middle one of three.
        // The sh operator itself would paint the whole clip, so a mask made from the clip would
        // fail here.
        const CPicture picture = read({renderer->render(page, parameters, 3)});
        for (uint32_t x = 0; x < 3; ++x)
            EXPECT_EQ(picture.at(x, 1).at(3), x == 1 ? 255 : 0) << shading;
    }
}

TEST_F(RenderOperations, theMaskEndsWhereImagesDo) {
    // The rectangle covers pixels 1 to 6 of 8, more than the images do. A '?' stands for a mask
    // value between none and full; no expected text has one, as the mask is either on or off.
    const auto getMask = [&](const shared_ptr<IDOMBrush>& brush, bool flagged) {
        const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 8, 1);
        page->appendChild(rectangle({1, 0, 6, 1}, brush));
        page->firstChild()->getFlags()->setFlag(nodeFlagMasked, flagged);
        CRenderParameters parameters;
        parameters.alpha = true;
        const CPicture picture = read({renderer->render(page, parameters, 96)});
        std::string text;
        for (uint32_t x = 0; x < 8; ++x)
            text += picture.at(x, 0).at(3) == 255 ? '#' : picture.at(x, 0).at(3) ? '?' : '.';
        return text;
    };
    IDOMTrivialImage::Data data;
    data.space = IDOMColorSpaceDeviceGray::create(factory);
    data.width = 2;
    data.height = 1;
    data.bitsPerComponent = 8;
    data.rowBytes = 2;
    data.samples = {0, 200};
    const auto opaque = createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data);
    // With a second channel, each pixel takes two bytes, gray and then alpha, so the row grows
    // from 2 to 4 bytes. The left pixel has alpha 0 and the right one 60.
    data.extraChannelType = eECAlpha;
    data.rowBytes = 4;
    data.samples = {0, 0, 200, 60};
    const auto translucent = createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data);
    // The layout stays the same, but the second channel now is a mask that hides the left pixel
    // and shows the right one.
    data.extraChannelType = eECMask;
    data.samples = {0, 0, 200, 255};
    const auto halfHidden = createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data);

    const Rect twoPixels{2, 0, 2, 1}, fourPixels{2, 0, 4, 1};
    const auto once = IDOMImageBrush::create(factory, opaque, emptyRect, twoPixels);
    EXPECT_EQ(getMask(once, false), "..##....");
    EXPECT_EQ(getMask(once, true), "..##....");
    // The viewbox is twice as wide as the image, so each tile of 4 pixels is half empty. Tiles
    // start at 2 and 6 and paint pixels 2, 3, 6 and 7, of which the last lies outside the
    // rectangle.
    const auto withGaps = IDOMImageBrush::create(factory, opaque, {0, 0, 4, 1}, fourPixels, Matrix(), 1, eTileTile);
    EXPECT_EQ(getMask(withGaps, false), "..##..#.");
    EXPECT_EQ(getMask(withGaps, true), "..##..#.");
    EXPECT_EQ(getMask(IDOMImageBrush::create(factory, halfHidden, emptyRect, twoPixels), true), "...#....");
    // The viewport ends at 4.3, short of the center of pixel 4, so that pixel stays out of the
    // mask.
    EXPECT_EQ(getMask(IDOMImageBrush::create(factory, opaque, emptyRect, {2, 0, 2.3, 1}), true), "..##....");
    // An alpha of 60 already counts as painted in full; only the pixel with alpha 0 is left out.
    EXPECT_EQ(getMask(IDOMImageBrush::create(factory, translucent, emptyRect, twoPixels), false), "...#....");
}

TEST_F(RenderOperations, retainedSpotsMakeADeviceNImage) {
    const shared_ptr<IDOMFixedPage> page =
        openPDF({"/S cs 1 scn 0 0 36 72 re f"}, "/ColorSpace<</S[/Separation/Gold#2fleaf/DeviceCMYK<</FunctionType "
                                                "2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0 1 0]>>]>>")
            ->getPage(0)
            ->getContent();
    CRenderParameters parameters;
    parameters.colorSpace = cmyk;
    // In the PDF name, #2f is the escape for a slash, so the parameters have to give the name in
    // its decoded form.
    parameters.retainedSpots = {"Gold/leaf"};
    const shared_ptr<IDOMImage> image = renderer->render(page, parameters, 24);
    // The four process inks come first, so the first retained spot is channel 4.
    EXPECT_EQ(image->getColorSpace(factory)->getColorantName(4), "Gold/leaf");
    // At 24 dpi, pixel 3 covers points 9 to 12, well inside the rectangle. The ink is all in the
    // spot's channel; yellow, to which the tint transform leads, stays 0.
    EXPECT_EQ(read({image}).at(3, 3), (std::vector{0, 0, 0, 0, 255}));
}

// Content without a layer that was removed shows, and foreign layers stay as their own document has them.
TEST_F(RenderOperations, pagesMayNameLayersThatTheDocumentLacks) {
    // Both layers are off by default, so content shows only where its layer isn't found.
    const auto openWithLayers = [&](const std::string& content) {
        return openPDF({content}, "/Properties<</A 10 0 R/B 11 0 R>>", {"<</Type/OCG>>", "<</Type/OCG>>"}, "",
                       "/OCProperties<</OCGs[10 0 R 11 0 R]/D<</OFF[10 0 R 11 0 R]>>>>");
    };
    const shared_ptr<IDocument> document = openWithLayers("/OC/A BDC 0 0 24 72 re f EMC/OC/B BDC 24 0 24 72 re f EMC"),
                                other = openWithLayers("/OC/A BDC 48 0 24 72 re f EMC");
    const shared_ptr<IOptionalContent> layers = document->getOptionalContent();
    // This removes B, while the page still has content that names it.
    layers->removeGroup(layers->getGroups()[1]);
    const shared_ptr<IDOMFixedPage> page = document->getPage(0)->editContent();
    // The clone comes from another document, and its layer is none of those passed to the renderer
    // below.
    page->appendChild(other->getPage(0)->getContent()->getFirstChild()->cloneTree(factory));
    CRenderParameters parameters;
    parameters.optionalContent = layers;
    parameters.optionalContentEvent = eOptionalContentView;
    const CPicture picture = read({renderer->render(page, parameters, 3)});
    // At 3 dpi, there is a pixel for each band of 24 points. The first belongs to A, which is off;
    // the second to the removed B, so it is black; the third to the foreign layer, which is off in
    // its own document.
    EXPECT_EQ(picture.at(0, 1), std::vector(3, 255));
    EXPECT_EQ(picture.at(1, 1), std::vector(3, 0));
    EXPECT_EQ(picture.at(2, 1), std::vector(3, 255));
}

TEST_F(RenderOperations, everyHalftoneInksItsShare) {
    CSpotHalftone spot;
    spot.frequency = 30;
    CColorSpotHalftone spots;
    spots.frequency = 30;
    spots.angles = {15, 75, 0, 45};
    CThresholdArrayHalftone array;
    array.width = array.height = 8;
    // As 37 is odd, i * 37 % 64 takes each value from 0 to 63 once, so the thresholds are 2, 6, 10
    // up to 254 in mixed order. A gray of 0.3 is about 76 of 255, and 19 of the 64 thresholds are
    // no greater: 19 / 64 = 0.297.
    for (int i = 0; i < 64; ++i)
        array.thresholds.push_back(uint8_t(i * 37 % 64 * 4 + 2));
    CColorThresholdArrayHalftone arrays;
    arrays.width = arrays.height = 8;
    arrays.thresholds.assign(4, array.thresholds);
    CThresholdHalftone low, high;
    // The gray of about 76 lies between these two thresholds, so one page comes out all white and
    // the other all black.
    low.threshold = 40;
    high.threshold = 100;
    CEDSHalftone diffusion, drops;
    drops.dropSizes = 3;
    const struct {
        const IHalftone& halftone;
        bool inColor;
        double mean; // of light in gray, of ink in CMYK
    } cases[] = {{spot, false, 0.3}, {spots, true, 0.3}, {array, false, 0.3},     {arrays, true, 0.3},
                 {low, false, 1},    {high, false, 0},   {diffusion, false, 0.3}, {diffusion, true, 0.3}};
    for (const auto& c : cases) {
        const auto page =
            openPDF({c.inColor ? "0.3 0 0 0 k 0 0 72 72 re f" : "0.3 g 0 0 72 72 re f"})->getPage(0)->getContent();
        CRenderParameters parameters;
        parameters.colorSpace = c.inColor ? cmyk : nullptr;
        const CPicture picture = read(renderer->renderScreened(page, parameters, 320, c.halftone));
        EXPECT_NEAR(getMean(picture), c.mean, 0.03) << &c - cases;

        parameters.width = parameters.height = 320;
        // A row of 320 pixels with one bit each takes 40 bytes, so a plane has 320 * 40 bytes, and
        // the planes follow one another in one buffer.
        std::vector<uint8_t> bits(picture.components * 320 * 40);
        std::vector<CFrameBufferInfo> planes;
        for (uint32_t i = 0; i < picture.components; ++i)
            planes.push_back({bits.data(), i * 320 * 40, 40});
        renderer->renderScreenedToBuffers(page, parameters, planes, c.halftone);
        uint32_t differences = 0;
        // Rows of whole bytes have no padding, so bit i of the buffer is pixel i of the first
        // plane. Only that plane is compared.
        for (uint32_t i = 0; i < 320 * 320; ++i)
            differences += getByte(bits, i, 1) != picture.samples[i * picture.components];
        EXPECT_EQ(differences, 0u) << &c - cases;
    }
    const shared_ptr<IDOMFixedPage> page = openVariedPDF()->getPage(0)->getContent();
    // Drops of several sizes are tested by their mean against the plain gray picture.
    EXPECT_NEAR(getMean(read(renderer->renderScreened(page, {}, 96, drops))),
                getMean(render(page, 1, IDOMColorSpaceDeviceGray::create(factory))), 0.03);
    // An array of 8 by 8 with only 63 thresholds must be refused, and so must a halftone for color
    // inks when no color space is given.
    array.thresholds.pop_back();
    EXPECT_EQ(errorOf([&] { renderer->renderScreened(page, {}, 96, array); }), errGeneral);
    EXPECT_EQ(errorOf([&] { renderer->renderScreened(page, {}, 96, spots); }), errGeneral);
    // After these errors, the same renderer must still draw correctly.
    EXPECT_EQ(read({renderer->render(page, {}, 96)}).countDifferences(render(page)), 0u);
}

TEST_F(RenderOperations, theBoxOfAMissingGlyphCanBeLeftOut) {
    uint32_t face = 0;
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 20, 20);
    page->appendChild(IDOMGlyphs::create(factory, u"\u4e00", 20, {2, 16}, solid(0, 0, 0),
                                         findFontByName(factory, "DejaVuSans", face)));
    // DejaVu Sans has no glyph for this character, so what darkens the page is the font's box for
    // missing glyphs.
    EXPECT_LT(getMean(read({renderer->render(page, {}, 96)})), 0.95);
    renderer->setTrueTypeNotDef(false);
    EXPECT_EQ(getMean(read({renderer->render(page, {}, 96)})), 1);
}

TEST_F(RenderOperations, thePoolServesManyBorrowersAndSurvivesFailures) {
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 1, 1);
    page->appendChild(rectangle({0, 0, 1, 1}, solid(0, 0, 0)));
    std::atomic<unsigned> drawn = 0, failed = 0;
    const auto borrow = [&](bool fails) {
        CRenderParameters parameters;
        parameters.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
        parameters.width = parameters.height = 1;
        // The pixel starts with a value that is neither black nor white, so 0 proves that the page
        // was drawn.
        uint8_t pixel = 99;
        // A null buffer makes the job fail while it is borrowed.
        const CFrameBufferInfo buffer{fails ? nullptr : &pixel, 0, 1, 1};
        failed += 0 != errorOf([&] {
                      withRenderJob(*root, [&](CRenderJob& job) {
                          job.renderPageToBuffer(nullptr, page, buffer, false, parameters);
                      });
                  });
        drawn += pixel == 0;
    };
    // There are more borrowers of each sort than processors, and at least one of each if the count
    // is unknown and given as 0.
    const unsigned each = std::thread::hardware_concurrency() + 1;
    std::vector<std::jthread> threads;
    // Failing and working borrowers alternate, so jobs that failed may well be lent out again.
    for (unsigned i = 0; i < 2 * each; ++i)
        threads.emplace_back(borrow, i % 2 == 0);
    // Destroying the threads joins them, which has to happen before the counters are read.
    threads.clear();
    EXPECT_EQ(drawn, each);
    EXPECT_EQ(failed, each);
}

TEST_F(RenderOperations, anAbortStopsNoLaterBorrower) {
    struct CLateAbort : IAbort {
        bool aborted = false;
        bool isAborted() override { return aborted; }
    };
    const shared_ptr<CLateAbort> abort = new CRCObjectSingle<CLateAbort>;
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 1, 1);
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
    parameters.width = parameters.height = 1;
    uint8_t pixel = 0;
    const auto draw = [&](const shared_ptr<IProgressMonitor>& monitor) {
        withRenderJob(*root, [&](CRenderJob& job) {
            job.renderPageToBuffer(monitor, page, {&pixel, 0, 1, 1}, false, parameters);
        });
    };
    // The abort isn't set yet, so this draws normally and hands the job back after it has seen the
    // monitor.
    draw(IProgressMonitor::create(abort));
    abort->aborted = true;
    // A job that still held the earlier monitor would now be aborted, though this borrower passed
    // none.
    EXPECT_EQ(errorOf([&] { draw(nullptr); }), 0);
}

// To reach its own rows, a band at the bottom decodes all those above.
TEST_F(RenderOperations, anAbortDoesNotWaitForTheRowsAboveTheBand) {
    constexpr uint32_t rows = 10000;
    struct CLateAbort : IAbort {
        uint32_t questions = 0;
        // The abort comes with question 5001. If it were asked for only once per band, the count
        // would never get there and the render would end without an error.
        bool isAborted() override { return ++questions > rows / 2; }
    };
    IDOMTrivialImage::Data data;
    data.space = IDOMColorSpaceDeviceGray::create(factory);
    data.width = 1;
    data.height = rows;
    data.bitsPerComponent = 8;
    data.rowBytes = 1;
    data.samples.resize(rows);
    const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
    // The rows of a PNG can only be decoded in order, which is why the image takes this detour
    // through a file.
    writeImageFrameAsPNG(root,
                         createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data)->getImageFrame(factory),
                         file->createWriter());
    const auto image = IDOMPNGImage::create(factory, file->createReader(false));
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 1, rows);
    page->appendChild(rectangle({0, 0, 1, rows}, IDOMImageBrush::create(factory, image, emptyRect, {0, 0, 1, rows})));
    CRenderParameters parameters;
    parameters.width = 1;
    parameters.height = rows;
    // The band is just the last row, so 9999 rows have to be decoded before it.
    parameters.firstRow = rows - 1;
    parameters.bandRows = 1;
    uint8_t pixel[3] = {1, 1, 1};
    // Without an abort, the band must come out black like the zeroed samples. This shows that the
    // parameters are valid before the next call is expected to fail.
    renderer->renderToBuffer(page, parameters, pixel, 3);
    EXPECT_EQ(pixel[0], 0);
    const auto monitor = IProgressMonitor::create(shared_ptr<IAbort>(new CRCObjectSingle<CLateAbort>));
    EXPECT_EQ(errorOf([&] { IDrunRenderer::create(root, monitor)->renderToBuffer(page, parameters, pixel, 3); }),
              errAborted);
}

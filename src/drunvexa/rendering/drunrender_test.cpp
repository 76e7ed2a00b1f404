// Pages of the page model, drawn through the engine into memory.
#include "drunvexa/drunrender.h"

#include "common/libcmm/colormanager.h"
#include "common/libcmm/testprofiles.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "controller/testerrors.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/geometry/domgeometry.h"
#include "common/libpack/imagecodec.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "dom/domclassid.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "drunvexa/documentobjects.h"
#include "platform/testhost.h"

#include <array>
#include <gtest/gtest.h>

#include <malloc.h>

#include <algorithm>
#include <cmath>
#include <set>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Common ground of the tests: a page of 12 by 6 units to which they add marks, and helpers that
// draw it into one plane of bytes for each component. The renderer is made at the first drawing
// and then kept, so later drawings of a test also show whether it notices changes. A test that
// needs a fresh start sets or clears the renderer itself.
class Renderer : public testing::Test {
protected:
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(root.get(), 12, 6);

    // Marks are appended, so a later opaque one covers what lies below. Only the pointer to the
    // values is passed on, so there must be one for each component of the space.
    void fill(const Rect& rect, const shared_ptr<IDOMColorSpace>& space, std::vector<float> values, float alpha = 1) {
        const shared_ptr<IDOMBrush> brush =
            IDOMSolidColorBrush::createFromValues(root.get(), space, alpha, values.data());
        page->appendChild(IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), rect), brush));
    }
    // An image of one pixel.
    void fillWithImage(const Rect& rect, const shared_ptr<IDOMColorSpace>& space, const std::vector<uint8_t>& pixel) {
        // The image hands out its writer through this reference. The row has to be written and
        // flushed before the image is used.
        shared_ptr<IImageFrameWriter> writer;
        const shared_ptr<IDOMImage> image = IDOMRawImage::create(root.get(), writer, space, 1, 1, 8, 96, 96, eECNone);
        writer->writeScanLine(pixel.data(), pixel.size());
        writer->flush();
        page->appendChild(IDOMPathNode::createImageRectangle(root.get(), image, rect));
    }

    // A line of text for each row, a letter for each pixel: the plane's value in steps of 51 as 0 to 5, '?' between.
    static std::string picture(const uint8_t* plane, uint32_t width, uint32_t height) {
        std::string text;
        for (uint32_t y = 0; y < height; ++y) {
            // 102 gives '2', 255 gives '5' and 100 gives '?'. A digit therefore stands for exactly
            // one value, and a pixel that is off by one can't pass unseen.
            for (uint32_t x = 0; x < width; ++x)
                text += plane[y * width + x] % 51 ? '?' : char('0' + plane[y * width + x] / 51);
            text += '\n';
        }
        return text;
    }
    // One plane after another.
    std::vector<uint8_t> renderPixels(const shared_ptr<IDOMColorSpace>& space, const Rect& rect, uint32_t width,
                                      uint32_t height) {
        CRenderParameters parameters;
        parameters.colorSpace = space;
        parameters.rectangle = rect;
        parameters.width = width;
        parameters.height = height;
        parameters.antiAliasing = antiAliasing;
        // Planes lie end to end: the sample of plane k at column x and row y is at k * width *
        // height + y * width + x. In a picture of 2 by 1 pixels, plane 3 starts at 6. Many tests
        // below index the result in this way.
        std::vector<uint8_t> pixels(width * height * space->getNumComponents());
        std::vector<CFrameBufferInfo> planes(space->getNumComponents());
        for (size_t i = 0; i < planes.size(); ++i)
            planes[i] = {pixels.data() + i * width * height, 0, int32_t(width), 0};
        // Made once, so that a test can change the renderer's settings between two drawings, or
        // put in one of its own before the first.
        if (!renderer)
            renderer = IDrunRenderer::create(root);
        renderer->renderToFrameBuffers(page, parameters, planes);
        return pixels;
    }
    std::vector<std::string> render(const shared_ptr<IDOMColorSpace>& space, const Rect& rect, uint32_t width,
                                    uint32_t height) {
        const std::vector<uint8_t> pixels = renderPixels(space, rect, width, height);
        std::vector<std::string> pictures;
        // Steps from plane to plane: 12 by 6 pixels in RGB are 216 bytes, with planes at 0, 72 and
        // 144.
        for (size_t at = 0; at < pixels.size(); at += size_t(width) * height)
            pictures.push_back(picture(&pixels[at], width, height));
        return pictures;
    }

    shared_ptr<IDrunRenderer> renderer;
    uint8_t antiAliasing = 1;
};

} // namespace

TEST_F(Renderer, fillsEachPlane) {
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(root.get());
    // The mark covers columns 1 to 4 and rows 1 and 2. Its green of 0.2 is 51, drawn as '1'; the
    // bare page is white, '5' in all three planes. In the second drawing two pixels make a unit,
    // so the mark begins at pixel 2 and is 8 wide. As that area starts at y = 2, only the mark's
    // lower half shows, in two rows.
    fill({1, 1, 4, 2}, rgb, {1, 0.2f, 0});
    EXPECT_EQ(render(rgb, {0, 0, 12, 6}, 12, 6),
              (std::vector<std::string>{
                  "555555555555\n555555555555\n555555555555\n555555555555\n555555555555\n555555555555\n",
                  "555555555555\n511115555555\n511115555555\n555555555555\n555555555555\n555555555555\n",
                  "555555555555\n500005555555\n500005555555\n555555555555\n555555555555\n555555555555\n"}));
    // A part of the page, twice as large.
    EXPECT_EQ(render(rgb, {0, 2, 6, 2}, 12, 4)[2], "550000000055\n550000000055\n555555555555\n555555555555\n");
}

TEST_F(Renderer, inksStayInks) {
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(root.get());
    // For inks, 0 is bare paper and 255 full ink, the reverse of light. Magenta of 1 gives '5' and
    // black of 0.4 gives 102, '2'. The other two columns have no ink at all.
    fill({0, 0, 2, 6}, cmyk, {0, 1, 0, 0.4f});
    const std::vector<std::string> planes = render(cmyk, {0, 0, 4, 1}, 4, 1);
    EXPECT_EQ(planes, (std::vector<std::string>{"0000\n", "5500\n", "0000\n", "2200\n"}));
}

TEST_F(Renderer, coloursAreWhatTheProfilesSay) {
    IEDLClassFactory* const factory = root.get();
    const shared_ptr<IColorManager> manager = IColorManager::create(factory);
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory),
                                     rgb = IDOMColorSpaceDeviceRGB::create(factory),
                                     cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    // Three spaces that come with their own description, next to the device spaces: calibrated RGB
    // with a gamma of 1.8, scRGB and Lab. Lab values have other ranges than 0 to 1, which the
    // table below respects.
    const shared_ptr<IDOMColorSpace> calibrated = IDOMColorSpaceICCBased::create(
        factory, manager->createCalRGBProfile({0.9505, 1, 1.089}, {1.8, 1.8, 1.8}, {}, {}));
    const shared_ptr<IDOMColorSpace> scrgb = IDOMColorSpaceICCBased::create(factory, manager->getScRGBProfile());
    const shared_ptr<IDOMColorSpace> lab =
        IDOMColorSpaceLAB::create(factory, 0.9642f, 1, 0.8249f, 0, 0, 0, -100, 100, -100, 100);
    const struct {
        shared_ptr<IDOMColorSpace> space;
        std::vector<float> values;
    } colours[] = {
        {gray, {0}},
        {gray, {0.5f}},
        {gray, {1}},
        {rgb, {1, 0, 0}},
        {rgb, {0.2f, 0.6f, 0.8f}},
        {rgb, {1, 1, 1}},
        {cmyk, {0, 0, 0, 0}},
        {cmyk, {1, 0, 0, 0}},
        {cmyk, {0.1f, 0.5f, 0.9f, 0.2f}},
        {scrgb, {0.2f, 0.4f, 0.1f}},
        {calibrated, {0.3f, 0.5f, 0.7f}},
        {lab, {60, 30, -40}},
        {lab, {20, -10, 5}},
    };
    // Each of the 13 colours is drawn into each of the 3 targets and compared with what the colour
    // manager computes for the same pair of spaces.
    for (const auto& target : {gray, rgb, cmyk})
        for (size_t i = 0; i < std::size(colours); ++i) {
            const auto& colour = colours[i];
            // A new page for each colour keeps the page down to a single mark.
            page = IDOMFixedPage::create(root.get(), 12, 6);
            fill({0, 0, 12, 6}, colour.space, colour.values);
            std::vector<float> expected(target->getNumComponents());
            // The intent is that of the colour's own space, and black points are treated by
            // default, because the mark drawn above sets neither.
            manager->convertColors(1, false, colour.space, target, colour.space->getRenderingIntent(), eBPCDefault,
                                   colour.values.data(), expected.data());
            std::string told, seen;
            // Gathered over all components, so that a failure is reported once with the full
            // expected and drawn colours, not once for each component.
            bool near = true;
            const std::vector<uint8_t> pixels = renderPixels(target, {0, 0, 12, 6}, 2, 1);
            for (size_t k = 0; k < expected.size(); ++k) {
                // The picture is two pixels wide and one high, so 2 * k is the first pixel of
                // plane k. A difference of 1 in 255 is allowed for rounding.
                const int e = int(std::lround(expected[k] * 255)), p = pixels[2 * k];
                told += std::to_string(e) + " ";
                seen += std::to_string(p) + " ";
                near &= std::abs(e - p) <= 1;
            }
            EXPECT_TRUE(near) << "colour " << i << " in " << expected.size() << " components: " << told << "/ " << seen;
        }
}

// A printer with six inks that take lightness and the two colour axes apart.
static shared_ptr<IDOMICCProfile> createSixInkProfile(IEDLClassFactory* factory) {
    void* const profile = cmsCreateProfilePlaceholder(nullptr);
    cmsSetProfileVersion(profile, 2.1);
    cmsSetDeviceClass(profile, cmsSigOutputClass);
    cmsSetColorSpace(profile, cmsSig6colorData);
    cmsSetPCS(profile, cmsSigLabData);
    cmsSetHeaderRenderingIntent(profile, INTENT_RELATIVE_COLORIMETRIC);
    cmsWriteTag(profile, cmsSigMediaWhitePointTag, cmsD50_XYZ());
    // Samples a function into a lookup table and stores it as a tag. The stage belongs to the
    // pipeline once it is inserted, and the profile keeps its own copy of what is written, so
    // freeing the pipeline here is enough.
    const auto addTable = [profile](cmsTagSignature tag, uint32_t points, uint32_t inputs, uint32_t outputs,
                                    cmsSAMPLER16 sampler) {
        cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, inputs, outputs);
        cmsStage* const table = cmsStageAllocCLut16bit(nullptr, points, inputs, outputs, nullptr);
        cmsStageSampleCLut16bit(table, sampler, nullptr, 0);
        cmsPipelineInsertStage(pipeline, cmsAT_END, table);
        cmsWriteTag(profile, tag, pipeline);
        cmsPipelineFree(pipeline);
    };
    // From Lab to ink, in the 16-bit Lab encoding of version 2 profiles: 0xFF00 is full lightness
    // and 0x8000 a neutral axis. Each axis has two inks, one for each direction. An a of 0x9000
    // puts 0x2000 into the second ink and -0x2000, clamped to 0, into the third. The clamp is also
    // needed at a = 0, where -a * 2 is 0x10000 and would wrap to 0. The last ink is constant.
    addTable(cmsSigBToA0Tag, 17, 3, 6, [](const uint16_t* lab, uint16_t* ink, void*) {
        const int a = lab[1] - 0x8000, b = lab[2] - 0x8000;
        const int inks[] = {0xFF00 - lab[0], a * 2, -a * 2, b * 2, -b * 2, 0x4000};
        for (int i = 0; i < 6; ++i)
            ink[i] = uint16_t(std::clamp(inks[i], 0, 0xFFFF));
        return 1;
    });
    // The way back, which undoes the doubling: 0x2000 in the second ink gives 0x8000 + 0x1000 =
    // 0x9000. The result is linear in the inks but for the clamp at the dark end, so two points on
    // each axis do, which makes 64 nodes. The last ink has no influence on the colour.
    addTable(cmsSigAToB0Tag, 2, 6, 3, [](const uint16_t* ink, uint16_t* lab, void*) {
        lab[0] = uint16_t(0xFF00 - std::min<int>(ink[0], 0xFF00));
        lab[1] = uint16_t(0x8000 + ink[1] / 2 - ink[2] / 2);
        lab[2] = uint16_t(0x8000 + ink[3] / 2 - ink[4] / 2);
        return 1;
    });
    return takeProfile(factory, profile);
}

TEST_F(Renderer, sixInksAndSixteenBits) {
    IEDLClassFactory* const factory = root.get();
    const shared_ptr<IDOMColorSpace> target = IDOMColorSpaceICCBased::create(factory, createSixInkProfile(factory));
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    std::vector<float> colour = {0.9f, 0.3f, 0.1f}, expected(6);
    fill({0, 0, 12, 6}, rgb, colour);
    IColorManager::create(factory)->convertColors(1, false, rgb, target, eIntentRelativeColorimetric, eBPCDefault,
                                                  colour.data(), expected.data());
    // The same page is drawn with 8 and with 16 bits for each sample, and both must agree with the
    // manager's conversion.
    for (const uint8_t depth : {8, 16}) {
        CRenderParameters parameters;
        parameters.colorSpace = target;
        // One name for each of the six components of the target space.
        parameters.processColorants = {"Dark", "Pink", "Green", "Yellow", "Blue", "Varnish"};
        parameters.width = parameters.height = 1;
        parameters.depth = depth;
        // Each plane is a single pixel that lives in one of these numbers. They start at zero
        // because a drawing with 8 bits fills just the first byte; on a little-endian machine the
        // number then reads as that byte.
        uint16_t pixel[6] = {};
        std::vector<CFrameBufferInfo> planes;
        for (uint16_t& plane : pixel)
            planes.push_back({reinterpret_cast<uint8_t*>(&plane), 0, 2, 0});
        IDrunRenderer::create(root)->renderToFrameBuffers(page, parameters, planes);
        // 255 or 65535. The tolerance full / 255 is then 1 or 257, a single step of 8 bits in both
        // cases.
        const int full = (1 << depth) - 1;
        for (size_t i = 0; i < 6; ++i)
            EXPECT_NEAR(pixel[i], expected[i] * float(full), float(full) / 255)
                << "ink " << i << ", bits " << int(depth);
    }
}

TEST_F(Renderer, deviceLinksStandForTheirProfiles) {
    IEDLClassFactory* const factory = root.get();
    const shared_ptr<IColorManager> manager = IColorManager::create(factory);
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    const shared_ptr<IDOMColorSpace> printer = IDOMColorSpaceICCBased::create(
        factory, manager->createCalRGBProfile({0.9505, 1, 1.089}, {1.8, 1.8, 1.8}, {}, {}));
    const shared_ptr<IDOMICCProfile> link = createInvertingLink(factory);
    // The link is registered for the manager's default RGB space, which is what the device RGB
    // marks below are matched with.
    manager->addDeviceLink(manager->getDefaultRGBSpace(), printer, link);

    // Left a plain colour, right an image with the same values, as the two can take different ways
    // through the engine. The link inverts, so 0, 0.2 and 1 become 255, 204 and 0: '5', '4' and
    // '0' for both pixels.
    fill({0, 0, 6, 6}, rgb, {0, 0.2f, 1});
    fillWithImage({6, 0, 6, 6}, rgb, {0, 51, 255});
    EXPECT_EQ(render(printer, {0, 0, 12, 6}, 2, 1), (std::vector<std::string>{"55\n", "44\n", "00\n"}));
    // A link also serves colours that bring their own profile.
    const shared_ptr<IDOMColorSpace> camera = IDOMColorSpaceICCBased::create(
        factory, manager->createCalRGBProfile({0.9505, 1, 1.089}, {2.6, 2.6, 2.6}, {}, {}));
    // This covers both earlier marks. Inverted, 0.4, 1 and 0.8 are 0.6, 0 and 0.2, or 153, 0 and
    // 51. Before the link exists, the conversion through the profiles has to give something else,
    // or the check after it would prove nothing.
    fill({0, 0, 12, 6}, camera, {0.4f, 1, 0.8f});
    EXPECT_NE(renderPixels(printer, {0, 0, 12, 6}, 1, 1), (std::vector<uint8_t>{153, 0, 51}));
    manager->addDeviceLink(camera, printer, link);
    EXPECT_EQ(renderPixels(printer, {0, 0, 12, 6}, 1, 1), (std::vector<uint8_t>{153, 0, 51}));
    fill({0, 0, 12, 6}, rgb, {0, 0.2f, 1});

    // Without the link, a red of 0 stays dark and is no longer turned into 255. The renderer is
    // the same one throughout, so it has to notice links that come and go between two drawings.
    manager->removeDeviceLink(manager->getDefaultRGBSpace(), printer);
    EXPECT_LT(renderPixels(printer, {0, 0, 12, 6}, 2, 1)[0], 128);
}

TEST_F(Renderer, compensatesBlackPointsAsTheManagerSays) {
    const shared_ptr<IColorManager> manager = IColorManager::create(root.get());
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(root.get());
    // A heavy black of four inks. With compensation the darkest colour of the source is mapped to
    // the darkest of the target, so it ends near 0; without it a visible gray is left.
    fill({0, 0, 12, 6}, IDOMColorSpaceDeviceCMYK::create(root.get()), {0.7f, 0.6f, 0.6f, 1});
    manager->setDefaultBlackPointCompensation(eBPCOn);
    EXPECT_LT(renderPixels(rgb, {0, 0, 12, 6}, 1, 1)[0], 8);
    // The renderer is not replaced, so a new default has to count from the next drawing on.
    manager->setDefaultBlackPointCompensation(eBPCOff);
    EXPECT_GT(renderPixels(rgb, {0, 0, 12, 6}, 1, 1)[0], 16);
}

TEST_F(Renderer, aPatternKeepsItsBlackPointCompensationToItself) {
    IEDLClassFactory* const factory = root.get();
    // Adds a mark in the same heavy black, with its own setting for black point compensation. The
    // parent may be the page or the cell of a pattern.
    const auto blacken = [factory](IDOMNode& parent, const Rect& rect, eBlackPointCompensation mode) {
        const float values[] = {0.7F, 0.6F, 0.6F, 1};
        const shared_ptr<IDOMPathNode> path = IDOMPathNode::create(
            factory, IDOMPathGeometry::createFromRect(factory, rect),
            IDOMSolidColorBrush::createFromValues(factory, IDOMColorSpaceDeviceCMYK::create(factory), 1, values));
        path->setBlackPointCompensation(mode);
        parent.appendChild(path);
    };
    // The cell is two units wide: its left column is drawn without compensation, its right one
    // with it. Repeated over six units this gives three pairs, "-#-#-#". The mark beside the
    // pattern has compensation on and must be dark all over, whatever the last mark of a cell has
    // set.
    const shared_ptr<IDOMGroup> cell = IDOMGroup::create(factory);
    blacken(*cell, {0, 0, 1, 6}, eBPCOff);
    blacken(*cell, {1, 0, 1, 6}, eBPCOn);
    page->appendChild(IDOMPathNode::create(
        factory, IDOMPathGeometry::createFromRect(factory, {0, 0, 6, 6}),
        IDOMTilingPatternBrush::create(factory, cell, {0, 0, 2, 6}, IDOMTilingPatternBrush::eColored, nullptr, 2, 6,
                                       IDOMTilingPatternBrush::eNoDistortion, Matrix())));
    blacken(*page, {6, 0, 6, 6}, eBPCOn);
    // The marks with compensation are darker. The second area doesn't show the pattern.
    const auto draw = [this, factory](const Rect& area) {
        std::string text;
        // The loop runs over all three planes, but only the first area.width characters are
        // returned, which are those of the red plane. There is one pixel for each unit.
        for (const uint8_t red : renderPixels(IDOMColorSpaceDeviceRGB::create(factory), area, uint32_t(area.width), 1))
            text += red < 8 ? '#' : '-';
        return text.substr(0, size_t(area.width));
    };
    EXPECT_EQ(draw({0, 0, 12, 6}), "-#-#-#######");
    EXPECT_EQ(draw({6, 0, 6, 6}), "######");
}

TEST_F(Renderer, processInksByNameShowInGroupsOfOtherSpaces) {
    IEDLClassFactory* const factory = root.get();
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    page->setPageGroup(IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                     IDOMColorSpaceDeviceRGB::create(factory), true, false));
    // Half transparent white changes no colour, but it makes the page translucent, so that its
    // marks are blended in the group's RGB space.
    fill({0, 0, 12, 6}, cmyk, {0, 0, 0, 0}, 0.5f);
    // In such a group, a process ink that has a name is painted in its alternate colour, whatever that is.
    for (const std::array<float, 4>& alternate : {std::array<float, 4>{0, 0, 0, 1}, {0, 1, 0, 0}}) {
        CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> inks(1);
        inks[0].name = "Black";
        for (const float ink : alternate)
            inks[0].components.push_back(ink);
        fill({0, 0, 6, 6}, cmyk, {alternate[0], alternate[1], alternate[2], alternate[3]});
        // The left half has the alternate colour itself, the right half the ink by its name with a
        // tint of 1. Both have to look alike.
        fill({6, 0, 6, 6}, IDOMColorSpaceDeviceN::createFromColorantInfo(factory, inks, cmyk), {1});
        const std::vector<uint8_t> planes = renderPixels(cmyk, {0, 0, 12, 6}, 2, 1);
        // Four planes of two pixels: black starts at 6 and magenta at 2. The alternate is pure
        // black in the first round and pure magenta in the second, and the plate of that ink must
        // be well filled. Otherwise two empty halves would count as equal, too.
        EXPECT_GT(planes[alternate[3] > 0 ? 6 : 2], 200);
        for (size_t plane = 0; plane < planes.size(); plane += 2)
            EXPECT_EQ(planes[plane], planes[plane + 1]) << plane / 2;
    }
}

// The group has a channel for the ink, but it holds the alternate colour, too.
TEST_F(Renderer, processInksByNameAreNotMixedWithTheirAlternateColours) {
    IEDLClassFactory* const factory = root.get();
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    page->setPageGroup(
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, cmyk, true, false));
    CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> inks(1);
    inks[0].name = "Cyan";
    // The alternate of Cyan is red here, magenta and yellow. That makes it plain which of the two
    // has been drawn.
    for (const float ink : {0.0F, 1.0F, 1.0F, 0.0F})
        inks[0].components.push_back(ink);
    fill({0, 0, 12, 6}, cmyk, {0, 0, 0, 0}, 0.5F);
    fill({0, 0, 6, 6}, cmyk, {0, 1, 1, 0});
    fill({6, 0, 6, 6}, IDOMColorSpaceDeviceN::createFromColorantInfo(factory, inks, cmyk), {1});
    const std::vector<uint8_t> planes = renderPixels(IDOMColorSpaceDeviceRGB::create(factory), {0, 0, 12, 6}, 2, 1);
    // The red plane must stay bright. If cyan were put into its channel besides the alternate
    // colour, the red of the right half would fall and differ from that of the left, which the
    // loop compares in each plane.
    EXPECT_GT(planes[0], 200);
    for (size_t plane = 0; plane < planes.size(); plane += 2)
        EXPECT_EQ(planes[plane], planes[plane + 1]) << plane / 2;
}

// Nothing passes through the group's space there.
TEST_F(Renderer, processInksByNameKeepTheirPlatesOnOpaquePages) {
    IEDLClassFactory* const factory = root.get();
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    page->setPageGroup(IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                     IDOMColorSpaceDeviceRGB::create(factory), true, false));
    CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> inks(1);
    inks[0].name = "Black";
    for (const float ink : {0.0F, 1.0F, 0.0F, 0.0F})
        inks[0].components.push_back(ink);
    const auto black = IDOMColorSpaceDeviceN::createFromColorantInfo(factory, inks, cmyk);
    // Left a plain colour, right an image. All marks are opaque, in contrast to the tests before.
    fill({0, 0, 6, 6}, black, {1});
    fillWithImage({6, 0, 6, 6}, black, {255});
    // The last pair is the black plate, full in both halves. Magenta, at 2 and 3, is empty,
    // although the alternate colour is pure magenta: the ink is kept by its name and not
    // converted.
    EXPECT_EQ(renderPixels(cmyk, {0, 0, 12, 6}, 2, 1), (std::vector<uint8_t>{0, 0, 0, 0, 0, 0, 255, 255}));
}

// A scanner's profile leads out of its space, but no colour can be converted to it.
TEST_F(Renderer, groupsWithAOneWayProfileBlendInTheDeviceSpace) {
    IEDLClassFactory* const factory = root.get();
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    const shared_ptr<IDOMColorSpace> oneWay =
        IDOMColorSpaceICCBased::create(factory, createWhiteInkProfile(factory, cmsSigAToB0Tag));
    // The three places where a group with a blending space can stand: as the page's own, around a
    // mark, or as the source of a soft mask.
    enum ePlace { ofPage, ofMarks, ofMask };
    const auto draw = [&](ePlace place, const shared_ptr<IDOMColorSpace>& space) {
        page = IDOMFixedPage::create(factory, 12, 6);
        fill({0, 0, 12, 6}, IDOMColorSpaceDeviceRGB::create(factory), {0, 0.5F, 1}, 0.75F);
        const shared_ptr<IDOMNode> mark = page->getFirstChild();
        // Around a mark the group is translucent itself. In the other places it has full opacity,
        // and only the mark in it is translucent.
        const auto group = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, place == ofMarks ? 0.75F : 1,
                                                         nullptr, eBlendNormal, space, true, false);
        if (place == ofPage) {
            page->setPageGroup(group);
        } else if (place == ofMarks) {
            // The mark is taken out of the page and put into the group, and then the group takes
            // its place on the page.
            group->appendChild(page->extractChild(mark));
            page->appendChild(group);
        } else {
            // The group gets a copy, because the mark itself stays on the page and is what the
            // mask is applied to. With the mark itself in the group, the mask would contain the
            // thing it masks.
            group->appendChild(mark->cloneNode(factory));
            dynamicCast<IDOMPathNode>(mark)->setOpacityMask(
                IDOMSoftMaskBrush::create(factory, group, IDOMSoftMaskBrush::eLuminosity));
        }
        return renderPixels(IDOMColorSpaceDeviceRGB::create(factory), {0, 0, 12, 6}, 1, 1);
    };
    for (const ePlace place : {ofPage, ofMarks, ofMask}) {
        // A group in device CMYK is the reference, and the one with the one-way profile has to
        // give the same pixel. The bound of 240 makes sure that the reference is not just white
        // paper, which would match any drawing that lost its mark.
        const std::vector<uint8_t> expected = draw(place, cmyk);
        EXPECT_LT(expected[0], 240) << place;
        EXPECT_EQ(draw(place, oneWay), expected) << place;
    }
}

TEST_F(Renderer, threeInksOfAProfileAreNotTakenForLight) {
    const shared_ptr<IDOMColorSpace> inks =
        IDOMColorSpaceICCBased::create(root.get(), createThreeInkProfile(root.get()));
    fill({0, 0, 6, 6}, inks, {1, 0, 0});
    fillWithImage({6, 0, 6, 6}, inks, {255, 0, 0});
    // Two pixels in each of the planes red, green and blue. The plain colour on the left and the
    // image on the right both have to come out as pure red.
    EXPECT_EQ(renderPixels(IDOMColorSpaceDeviceRGB::create(root.get()), {0, 0, 12, 6}, 2, 1),
              (std::vector<uint8_t>{255, 255, 0, 0, 0, 0}));
}

TEST_F(Renderer, smallImagesOfFiveInksMatchPlainColours) {
    const shared_ptr<IDOMColorSpace> inks =
        IDOMColorSpaceICCBased::create(root.get(), createFiveInkProfile(root.get()));
    // The same amount of one ink as a number and as a byte: 3 / 255 on the left, 3 on the right.
    // New marks cover those of the round before.
    for (const uint8_t ink : {3, 8, 40}) {
        fill({0, 0, 6, 6}, inks, {ink / 255.0F, 0, 0, 0, 0});
        fillWithImage({6, 0, 6, 6}, inks, {ink, 0, 0, 0, 0});
        const auto pixels = renderPixels(IDOMColorSpaceDeviceRGB::create(root.get()), {0, 0, 12, 6}, 2, 1);
        // Even 3 of 255 must take the red below 240. The colour changes steeply there, so that a
        // coarse conversion of the image would miss the plain colour by more than the 1 allowed
        // below.
        EXPECT_LT(pixels[0], 240);
        EXPECT_NEAR(pixels[0], pixels[1], 1) << int(ink);
    }
}

// Absolute intents show the colour of the paper, which must not spread from one mark to the others.
TEST_F(Renderer, aGroupIsConvertedWithItsOwnIntent) {
    const shared_ptr<IDOMColorSpace> cmyk = IColorManager::create(root.get())->getDefaultCMYKSpace();
    // Draws two marks in unprinted white within a group and returns the red of the first pixel.
    // This lies in the first mark, while only the last one is given the other intent.
    const auto drawWhite = [&](eRenderingIntent ofGroup, eRenderingIntent ofLastMark) {
        page = IDOMFixedPage::create(root.get(), 12, 6);
        fill({0, 0, 4, 6}, cmyk, {0, 0, 0, 0});
        fill({8, 0, 4, 6}, cmyk, {0, 0, 0, 0});
        const auto last = dynamicCast<IDOMPathNode>(page->getLastChild());
        last->setRenderingIntent(ofLastMark);
        const shared_ptr<IDOMTransparencyGroup> group = IDOMTransparencyGroup::create(
            root.get(), Matrix(), nullptr, 0.9f, nullptr, eBlendNormal, cmyk, true, false);
        group->setRenderingIntent(ofGroup);
        // Each pass moves the first child into the group, so the marks keep their order and the
        // loop ends with an empty page. The group is appended only afterwards, or the loop would
        // find it as well.
        while (const shared_ptr<IDOMNode> mark = page->getFirstChild())
            group->appendChild(page->extractChild(mark));
        page->appendChild(group);
        return renderPixels(IDOMColorSpaceDeviceRGB::create(root.get()), {0, 0, 12, 6}, 12, 6)[0];
    };
    // A relative group stays pure white although its last mark is absolute. In the second case the
    // group is absolute, and its paper colour shows although the last mark is relative.
    EXPECT_EQ(drawWhite(eIntentRelativeColorimetric, eIntentAbsoluteColorimetric), 255);
    EXPECT_LT(drawWhite(eIntentAbsoluteColorimetric, eIntentRelativeColorimetric), 250);
}

TEST_F(Renderer, grayIsBlackInkWhenAskedFor) {
    const shared_ptr<IColorManager> manager = IColorManager::create(root.get());
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(root.get());
    // Gray counts light and black counts ink: 0.2 gray is 0.8 black, 204, drawn as '4'. The other
    // three plates stay empty.
    fill({0, 0, 12, 6}, IDOMColorSpaceDeviceGray::create(root.get()), {0.2f});
    manager->setConvertGrayToBlack(true);
    EXPECT_EQ(render(cmyk, {0, 0, 12, 6}, 1, 1), (std::vector<std::string>{"0\n", "0\n", "0\n", "4\n"}));
    // What is blended in gray is gray, too.
    fill({8, 0, 4, 6}, IDOMColorSpaceDeviceGray::create(root.get()), {0}, 0.5f);
    // The translucent mark added above lies right of x = 8, outside the area drawn next. It is
    // there to have the page blended in its gray group, and the result in the drawn part must not
    // change.
    page->setPageGroup(IDOMTransparencyGroup::create(root.get(), Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                     IDOMColorSpaceDeviceGray::create(root.get()), true, false));
    EXPECT_EQ(render(cmyk, {0, 0, 6, 6}, 1, 1), (std::vector<std::string>{"0\n", "0\n", "0\n", "4\n"}));
    manager->setConvertGrayToBlack(false);
    renderer = nullptr; // it asks when it starts
    // An ordinary conversion builds the gray from several inks, so there is a good deal of cyan.
    EXPECT_GT(renderPixels(cmyk, {0, 0, 12, 6}, 1, 1)[0], 100);
}

TEST_F(Renderer, aSingleNodeIsDrawnWithinItsBoundsOrARectangle) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    fill({8, 3, 2, 1}, gray, {0});
    CRenderParameters parameters;
    parameters.colorSpace = gray;
    parameters.width = 4;
    parameters.height = 1;
    // The mark reaches from x = 8 to 10. Without a rectangle its bounds fill all four pixels. With
    // one from 7 to 11 each pixel is a unit, of which the second and third are black. The sizes of
    // emptyRect are negative, and that is how the renderer knows that the bounds are meant.
    for (const auto& [rectangle, expected] : {std::pair{emptyRect, "0000\n"}, {Rect{7, 3, 4, 1}, "5005\n"}}) {
        uint8_t pixels[4];
        parameters.rectangle = rectangle;
        // The node is passed without its page, so the renderer draws a page made for a copy of it.
        // The 4 is the length of a row in bytes.
        IDrunRenderer::create(root)->renderToBuffer(page->getFirstChild(), parameters, pixels, 4);
        EXPECT_EQ(picture(pixels, 4, 1), expected);
    }
}

TEST_F(Renderer, blackAndProcessColoursAreKeptWhenAskedFor) {
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(root.get());
    fill({0, 0, 6, 6}, IDOMColorSpaceDeviceRGB::create(root.get()), {0, 0, 0});
    // By default, black in RGB is converted into a mixture, which has cyan in it.
    EXPECT_GT(renderPixels(cmyk, {0, 0, 6, 6}, 1, 1)[0], 100);
    // Text is left off and graphics are switched on, as the mark is a shape. The next drawing must
    // obey without a new renderer.
    renderer->setPreserveBlack(false, true);
    EXPECT_EQ(render(cmyk, {0, 0, 6, 6}, 1, 1), (std::vector<std::string>{"0\n", "0\n", "0\n", "5\n"}));
    // New renderers do as the colour manager says.
    for (const bool keeps : {true, false}) {
        IColorManager::create(root.get())->setPreserveBlack(false, keeps);
        // The constructor copies the manager's setting, so a renderer made earlier would not show
        // the change.
        renderer = IDrunRenderer::create(root);
        EXPECT_EQ(renderPixels(cmyk, {0, 0, 6, 6}, 1, 1)[0] == 0, keeps);
    }

    // Under this profile, device RGB is converted unless it is told to pass.
    const auto other = IDOMColorSpaceICCBased::create(
        root.get(), IColorManager::create(root.get())->getICCProfile(IDOMColorSpacescRGB::create(root.get())));
    fill({6, 0, 6, 6}, IDOMColorSpaceDeviceRGB::create(root.get()), {0.2f, 0.4f, 0.6f});
    // 0.2, 0.4 and 0.6 of 255. Unconverted values must come out exactly so. The area drawn is the
    // right half, away from the black mark.
    const std::vector<uint8_t> given{51, 102, 153};
    EXPECT_NE(renderPixels(other, {6, 0, 6, 6}, 1, 1), given);
    renderer->setProcessColorPassThrough(true);
    EXPECT_EQ(renderPixels(other, {6, 0, 6, 6}, 1, 1), given);
}

// The codes are the same for many faults.
TEST_F(Renderer, developersAreToldWhatWasRefused) {
    // Makes a call that has to throw and returns the text that was reported meanwhile. The size is
    // set to one pixel whatever the given parameters say.
    const auto refuse = [&](const CRenderParameters& given, bool screens = false) {
        CRenderParameters parameters = given;
        parameters.width = parameters.height = 1;
        std::vector<uint8_t> pixels(8);
        // All six planes point to the same few bytes. That does no harm, as each of these calls is
        // refused.
        const std::vector<CFrameBufferInfo> planes(6, {pixels.data(), 0, 1, 0});
        const CDebugTexts told;
        renderer = IDrunRenderer::create(root);
        if (screens)
            EXPECT_THROW(renderer->renderScreenedToBuffers(page, parameters, planes, CThresholdHalftone()), CEDLError);
        else
            EXPECT_THROW(renderer->renderToFrameBuffers(page, parameters, planes), CEDLError);
        return told.texts;
    };
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceCMYK::create(root.get());
    parameters.alpha = true;
    parameters.retainedSpots = {"VEXAAlphaAsSpot"};
    EXPECT_EQ(refuse(parameters), "The specified Spot colour name VEXAAlphaAsSpot is reserved.");
    // The reserved spot name from before is still in the parameters, yet the answer is about
    // anti-aliasing. So the range is checked before the names, and a change of that order would
    // show here.
    parameters.antiAliasing = 16;
    EXPECT_EQ(refuse(parameters), "Anti Aliased out of range (max 15)");
    // Back to defaults, so that neither of the two earlier faults can hide the one in the space.
    // The second call goes through the screened drawing, which has to refuse with the same words.
    parameters = {};
    parameters.colorSpace = IDOMColorSpacescRGB::create(root.get());
    EXPECT_EQ(refuse(parameters), "Unsupported space for rendering!");
    EXPECT_EQ(refuse(parameters, true), "Unsupported space for rendering!");
}

TEST_F(Renderer, translucentMarksLookTheSameOnPaperAndOnAWhiteShape) {
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(root.get()),
                                     rgb = IDOMColorSpaceDeviceRGB::create(root.get());
    page->setPageGroup(IDOMTransparencyGroup::create(root.get(), Matrix(), nullptr, 1, nullptr, eBlendNormal, cmyk,
                                                     /*isolated=*/true, /*knockout=*/false));
    // The white shape covers columns 2 and 3. The translucent mark of full inks covers columns 0
    // to 3, so half of it lies on bare paper and half on the shape. Columns 6 and 7 have the
    // expected mixture, 0.5 of each ink, as an opaque mark.
    fill({2, 0, 2, 6}, cmyk, {0, 0, 0, 0});
    fill({0, 0, 4, 6}, cmyk, {1, 1, 1, 1}, 0.5f);
    fill({6, 0, 2, 6}, cmyk, {0.5f, 0.5f, 0.5f, 0.5f});
    const std::vector<uint8_t> pixels = renderPixels(rgb, {0, 0, 12, 1}, 12, 1);
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint8_t* const row = &pixels[12 * plane];
        // Pixel 0 is on paper and pixel 2 on the white shape; they must be equal. Pixel 6 is the
        // opaque mixture, with 1 allowed for rounding. Pixel 5 has no mark and stays white.
        EXPECT_EQ(row[0], row[2]);
        EXPECT_NEAR(row[0], row[6], 1);
        EXPECT_EQ(row[5], 255);
    }
}

// A viewer draws what its window shows, and a printer's memory may hold a few rows.
TEST_F(Renderer, tilesHaveThePixelsOfTheWholePicture) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // Nine overlapping shapes in nine grays, each shifted a little. Their edges fall between
    // pixels, so an error in the place of a tile changes the edges.
    for (int i = 0; i < 9; ++i)
        fill({i * 1.3, i * 0.55, 3.37, 1.7}, gray, {float(i) / 10});
    fill({0, 0, 2, 2}, gray, {0}, 0.5f); // Only the first tiles have translucent marks.
    // Neither size is a multiple of the tile's, so the last tiles are smaller: columns start at 0,
    // 11, 22, 33 and 44, the last one 6 wide, and the rows end with a tile of height 1.
    constexpr uint32_t width = 50, height = 25, columns = 11, rows = 6;
    const CSpotHalftone screen;
    for (const bool screens : {false, true}) {
        const auto draw = [&](uint32_t x, uint32_t y, uint32_t wide, uint32_t high) {
            CRenderParameters parameters;
            parameters.colorSpace = gray;
            parameters.rectangle = {0, 0, 12, 6};
            parameters.width = width;
            parameters.height = height;
            parameters.antiAliasing = 2;
            // The whole picture is drawn without any of the band settings. A tile is always
            // narrower than it, even at the right edge, so this tells the two cases apart.
            if (wide < width) {
                parameters.firstColumn = x;
                parameters.bandColumns = wide;
                parameters.firstRow = y;
                parameters.bandRows = high;
            }
            std::vector<uint8_t> pixels(size_t(wide) * high), bits(size_t(wide) * high);
            renderer = IDrunRenderer::create(root);
            if (!screens) {
                renderer->renderToBuffer(page, parameters, pixels.data(), int32_t(wide));
                return pixels;
            }
            // Screened rows have one bit for each pixel and are filled up to whole bytes: 11
            // pixels take 2 bytes, 6 pixels take 1.
            const uint32_t stride = (wide + 7) / 8;
            renderer->renderScreenedToBuffers(page, parameters, {{bits.data(), 0, int32_t(stride), 0}}, screen);
            // Spreads the bits to a byte each, with the highest bit leftmost. In a tile 11 wide,
            // pixel 20 is column 9 of row 1: byte 1 * 2 + 1 = 3, shifted right by 7 - 1 = 6.
            for (uint32_t i = 0; i < pixels.size(); ++i)
                pixels[i] = bits[i / wide * stride + i % wide / 8] >> (7 - i % wide % 8) & 1;
            return pixels;
        };
        const std::vector<uint8_t> whole = draw(0, 0, width, height);
        std::vector<uint8_t> joined(whole.size());
        for (uint32_t y = 0; y < height; y += rows)
            for (uint32_t x = 0; x < width; x += columns) {
                const uint32_t wide = std::min(columns, width - x), high = std::min(rows, height - y);
                const std::vector<uint8_t> tile = draw(x, y, wide, high);
                // Puts the tile in its place. For the last one, at x = 44 and y = 24, pixel 3 goes
                // to 24 * 50 + 44 + 3 = 1247.
                for (uint32_t i = 0; i < tile.size(); ++i)
                    joined[(y + i / wide) * width + x + i % wide] = tile[i];
            }
        EXPECT_EQ(joined, whole) << screens;
        // Guards against a blank picture, which would match its tiles as well. Bits must show both
        // values, and grays more than nine.
        EXPECT_GT(std::set<uint8_t>(whole.begin(), whole.end()).size(), screens ? 1u : 9u);
    }
}

// A page that repeats its content must not take the time of its budget in each band.
TEST_F(Renderer, bandsSpendOneBudget) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // The same area is painted 2,000 times. All marks are translucent, so none hides those below
    // it.
    for (int i = 0; i < 2'000; ++i)
        fill({0, 0, 12, 6}, gray, {0.2f}, 0.5f);
    renderer = IDrunRenderer::create(root);
    // Starts the job while the budget is not set yet, so that the limit meets the drawing alone.
    renderer->prepare();
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "15000000");
    const auto drawBands = [&](bool together) {
        CRenderParameters parameters;
        parameters.colorSpace = gray;
        parameters.width = 12;
        parameters.height = 6;
        parameters.bandRows = 1;
        uint8_t pixels[12];
        // firstRow is both the setting and the counter: six bands of one row, all drawn into the
        // same 12 bytes.
        for (; parameters.firstRow < 6; ++parameters.firstRow) {
            // Drawn together, the bands share the facts made for the first one. Otherwise each
            // gets new ones, as if it were a page by itself.
            if (!together || !parameters.pageFacts)
                parameters.pageFacts = std::make_shared<CPageFacts>();
            renderer->renderToFrameBuffers(page, parameters, {{pixels, 0, 12, 0}});
        }
    };
    // Each band alone stays within the budget, but all six together exceed it. What has been spent
    // is thus carried from band to band in the shared facts. The failing case comes last, as an
    // error also costs the renderer its job.
    EXPECT_EQ(errorOf([&] { drawBands(false); }), 0);
    EXPECT_EQ(errorOf([&] { drawBands(true); }), errTooMuchWork);
}

// Each strip of a TIFF file is compressed by itself. Without the first one the others are sound, whatever band they
// lie in.
TEST_F(Renderer, picturesGoOnBehindALostStrip) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // One directory entry of 12 bytes in big-endian order: the tag, the type 3 for 16-bit numbers,
    // the count, and the value. Two such numbers fit into the value field, so the strip tables
    // need no place of their own.
    const auto entry = [](int tag, char count, int first, char second = 0) {
        return std::string{char(tag >> 8), char(tag), 0, 3, 0, 0, 0, count, char(first >> 8), char(first), 0, second};
    };
    // The first strip is said to start at 28672, far behind the end of the file. The second is at
    // 98: 8 bytes of header, 2 for the number of entries, 7 * 12 = 84 of entries and 4 for the
    // next directory. The last two of the six zeros at the end are its samples, both black.
    constexpr int beyondEnd = 0x7000, samples = 98;
    const std::string file = std::string("MM\0*\0\0\0\10\0\7", 10) + entry(256, 1, 1) + entry(257, 1, 4) +
                             entry(258, 1, 8) + entry(262, 1, 1) + entry(273, 2, beyondEnd, samples) +
                             entry(278, 1, 2) + entry(279, 2, 2, 2) + std::string(6, '\0');
    const auto image = IDOMTIFFImage::create(
        root.get(), IInputStream::createFromMemory(root.get(), file.data(), int64_t(file.size()), true, false));
    fill({0, 0, 12, 6}, gray, {0.6f});
    page->appendChild(IDOMPathNode::createImageRectangle(root.get(), image, {0, 0, 12, 4}));
    CLossReport losses;
    const CLossScope scope(&losses);
    // Four rows of image at one unit each, with two in a strip. The lost strip leaves white rows,
    // not the 0.6 gray (153, '3') that lies below the image. The second strip is black, and the
    // last two rows are beyond the image.
    EXPECT_EQ(render(gray, {0, 0, 2, 6}, 2, 6)[0], "55\n55\n00\n00\n33\n33\n");
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 image is damaged and was drawn in part"});
    // Bands that start within the lost strip and within the sound one. They must have the same
    // rows as the whole picture, here rows 1 and 2, then rows 3 and 4.
    EXPECT_EQ(render(gray, {0, 1, 2, 2}, 2, 2)[0], "55\n00\n");
    EXPECT_EQ(render(gray, {0, 3, 2, 2}, 2, 2)[0], "00\n33\n");
}

// Another band may lie above the missing rows, and draws the same edges.
TEST_F(Renderer, slantedPicturesKeepTheirEdgesWhereRowsAreMissing) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // Enough for 40 rows of 40 black samples. Given half of the bytes, the image lacks its lower
    // 20 rows.
    const std::string samples(40 * 40, '\0');
    // Draws the image slanted and returns the upper third of the picture. At 40 pixels for a unit
    // that is y up to 2, while the missing rows begin at about y = 3 or lower. All that is
    // compared thus belongs to rows that are there in both cases.
    const auto upperThird = [&](size_t bytes, double slant) {
        const auto data = IInputStream::createFromMemory(root.get(), samples.data(), int64_t(bytes), true, false);
        const auto image = IDOMPDFImage::create(root.get(), data, {}, {}, gray, 40, 40, 8);
        page = IDOMFixedPage::create(root.get(), 12, 6);
        page->appendChild(
            IDOMPathNode::createImageRectangle(root.get(), image, {2, 1, 6, 4}, Matrix(1, slant, -slant, 1, 1, 0)));
        std::vector<uint8_t> pixels = renderPixels(gray, {0, 0, 12, 6}, 480, 240);
        pixels.resize(pixels.size() / 3);
        return pixels;
    };
    for (const double slant : {0.01, 0.04, 0.07, 0.16}) // The edges go close by the centres of some pixels.
        EXPECT_EQ(upperThird(samples.size() / 2, slant), upperThird(samples.size(), slant)) << slant;
}

// Pictures of one pixel, each cut out of a white area that takes a while to decode, lie in different bands.
TEST_F(Renderer, bandsPayTogetherForPicturesCutOutOfLargeAreas) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // A segment of a JBIG2 stream: its header, with the kind and the length, followed by the data.
    // The length is written as a single byte, so the data must be short.
    const auto segment = [](char kind, std::string data) {
        const auto size = char(data.size());
        return std::string{0, 0, 0, 0, kind, 0, 1, 0, 0, 0, size} + data;
    };
    const std::string one{0, 0, 0, 1}, zero(4, 0);
    const std::string pageSegment = segment(48, one + one + zero + zero + std::string(3, 0));
    for (char i = 0; i < 6; ++i) {
        // The area is 2048 + i samples wide and 2048 high, while the page it is put on has a
        // single sample. The changing width makes the data of each picture different from those of
        // the others.
        const std::string size = std::string{0, 0, 8, i} + std::string{0, 0, 8, 0} + zero + zero + '\0';
        const std::string area = size + std::string("\0\3\xff\xfd\xff\2\xfe\xfe\xfe", 10) + std::string(20, 0);
        const std::string data = pageSegment + segment(38, area);
        const auto stream = IInputStream::createFromMemory(root.get(), data.data(), int64_t(data.size()), true, false);
        const auto image = IDOMPDFImage::create(root.get(), stream, {eImageJBIG2}, {}, gray, 1, 1, 1);
        // Picture i lies between i + 0.25 and i + 0.75. At 100 rows for a unit and 100 rows in a
        // band, these are rows 25 to 75 of band i, so that no picture reaches into two bands.
        page->appendChild(IDOMPathNode::createImageRectangle(root.get(), image, {0, i + 0.25, 12, 0.5}));
    }
    renderer = IDrunRenderer::create(root);
    // As above, the job is started before the budget is set.
    renderer->prepare();
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "60000000");
    for (const bool together : {false, true}) {
        const auto facts = std::make_shared<CPageFacts>();
        const auto drawBands = [&] {
            CRenderParameters parameters;
            parameters.colorSpace = gray;
            parameters.width = 12;
            parameters.height = 600;
            parameters.bandRows = 100;
            std::vector<uint8_t> pixels(size_t{12} * parameters.bandRows);
            for (; parameters.firstRow < parameters.height; parameters.firstRow += parameters.bandRows) {
                // Only shared facts add up the work of the bands. With new facts for each band, a
                // band pays for its own picture alone.
                parameters.pageFacts = together ? facts : std::make_shared<CPageFacts>();
                renderer->renderToFrameBuffers(page, parameters, {{pixels.data(), 0, 12, 0}});
            }
        };
        // One picture in a band fits into the budget, six together don't. The case that must
        // succeed is drawn first.
        EXPECT_EQ(errorOf(drawBands), together ? errTooMuchWork : 0);
    }
}

// A server renders for weeks.
TEST_F(Renderer, transparentPagesLeaveNoMemoryBehind) {
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(root.get());
    fillWithImage({0, 0, 12, 6}, rgb, {255, 128, 0});
    fill({0, 0, 6, 6}, rgb, {0, 0, 0}, 0.5f);
    const auto countUsedBytes = [] {
        // Bytes in use on the heap and in blocks mapped on their own, as large pictures may be.
        // Counting only the first would miss those.
        const struct mallinfo2 info = mallinfo2();
        return int64_t(info.uordblks + info.hblkhd);
    };
    int64_t before = 0;
    for (int round = 0; round < 12; ++round) {
        // The first four rounds may fill caches that are rightly kept. Rounds 4 to 11 are
        // measured: one picture of 600 * 300 * 3 = 540000 bytes lost in each would add over 4
        // million, far above the limit of 1 MiB.
        if (round == 4)
            before = countUsedBytes();
        renderPixels(rgb, {0, 0, 12, 6}, 600, 300);
    }
    EXPECT_LT(countUsedBytes() - before, 1 << 20);
}

TEST_F(Renderer, aFormWithinItselfIsLeftOut) {
    const shared_ptr<IDOMForm> form = IDOMForm::create(root.get(), Matrix(), {0, 0, 12, 6});
    const float black = 0;
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    form->appendChild(IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), {0, 0, 1, 1}),
                                           IDOMSolidColorBrush::createFromValues(root.get(), gray, 1, &black)));
    // The form contains an instance of itself, one unit to the right. Followed without a stop,
    // this would never end.
    form->appendChild(IDOMFormInstance::create(root.get(), form, {1, 0, 0, 1, 1, 0}));
    page->appendChild(IDOMFormInstance::create(root.get(), form));
    // A second instance, at 2. The form must be drawn again there: it is refused only within
    // itself, not after it has been drawn once. So columns 0 and 2 are black, and the inner
    // instances, which would fill 1 and 3, are missing.
    page->appendChild(IDOMFormInstance::create(root.get(), form, {1, 0, 0, 1, 2, 0}));
    CLossReport losses;
    {
        const CLossScope scope(&losses);
        EXPECT_EQ(render(gray, {0, 0, 4, 1}, 4, 1)[0], "0505\n");
    }
    EXPECT_FALSE(losses.isEmpty());
    form->extractChild(form->getLastChild()); // Otherwise they keep each other alive.
}

TEST_F(Renderer, aSoftMaskWithinItselfIsLeftOut) {
    const float black = 0;
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    const auto square = [&](double x) {
        return IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), {x, 0, 1, 1}),
                                    IDOMSolidColorBrush::createFromValues(root.get(), gray, 1, &black));
    };
    const auto group =
        IDOMTransparencyGroup::create(root.get(), Matrix(), nullptr, 1, nullptr, eBlendNormal, nullptr, true, false);
    // The mask takes the opacity of a group, whose only mark is in turn masked by the same mask.
    // That closes the circle.
    const auto mask = IDOMSoftMaskBrush::create(root.get(), group, IDOMSoftMaskBrush::eAlpha);
    const auto within = square(1);
    within->setOpacityMask(mask);
    group->appendChild(within);
    // Two masked squares, at 0 and at 1. In the mask, the inner use is left out and its square at
    // 1 counts in full. So the first square is hidden and the second shows, which gives "505".
    for (const double x : {0, 1}) {
        const auto masked = square(x);
        masked->setOpacityMask(mask);
        page->appendChild(masked);
    }
    CLossReport losses;
    {
        const CLossScope scope(&losses);
        EXPECT_EQ(render(gray, {0, 0, 3, 1}, 3, 1)[0], "505\n");
    }
    EXPECT_FALSE(losses.isEmpty());
    within->setOpacityMask(nullptr); // Otherwise they keep each other alive.
}

// Masks are forgotten behind the last mark that needs them, which may be a group with many other masks in it.
TEST_F(Renderer, aMaskLastsUntilItsGroupEnds) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    const shared_ptr<IDOMBrush> black = IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0));
    // A black bar of one unit in height, used both as a mark and as the shape of a mask.
    const auto bar = [&](double x, double width) {
        return IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), {x, 0, width, 1}), black);
    };
    const auto maskOf = [&](const shared_ptr<IDOMNode>& shape) {
        const auto group = IDOMTransparencyGroup::create(root.get(), Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                         nullptr, true, false);
        group->appendChild(shape);
        return IDOMSoftMaskBrush::create(root.get(), group, IDOMSoftMaskBrush::eAlpha);
    };
    // The outer group shows only columns 2 to 5. Its mask is needed until the group ends, after
    // all the inner ones.
    const auto outer = IDOMTransparencyGroup::create(root.get(), Matrix(), nullptr, 1, maskOf(bar(2, 4)), eBlendNormal,
                                                     nullptr, true, false);
    // Forty bars over the full width, each cut down by its own mask to one of the columns 0 to 3.
    // Together they would blacken these four; the outer mask leaves 2 and 3. If it were lost on
    // the way, columns 0 and 1 would be black as well.
    for (int i = 0; i < 40; ++i) {
        const auto inner = bar(0, 12);
        inner->setOpacityMask(maskOf(bar(i % 4, 1)));
        outer->appendChild(inner);
    }
    page->appendChild(outer);
    EXPECT_EQ(render(gray, {0, 0, 6, 1}, 6, 1)[0], "550055\n");
}

TEST_F(Renderer, aMaskKeepsItsRowsWhateverThePictureHas) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // An image of one column with a byte for each row. With 1 bit, the sample is the highest bit
    // of the byte, so 0x80 is 1.
    const auto column = [&](uint8_t bits, const std::vector<uint8_t>& rows) {
        shared_ptr<IImageFrameWriter> writer;
        const auto image =
            IDOMRawImage::create(root.get(), writer, gray, 1, uint32_t(rows.size()), bits, 96, 96, eECNone);
        for (const uint8_t& row : rows)
            writer->writeScanLine(&row, 1);
        writer->flush();
        return image;
    };
    // Both images are stretched over the same area of six pixels, whatever their numbers of rows
    // are. With 3 rows, each covers two pixels, with 2 rows, three.
    const auto place = [&](double x, const std::vector<uint8_t>& picture, const std::vector<uint8_t>& mask) {
        const Rect where{x, 0, 1, 6};
        const auto inner =
            IDOMImageBrush::create(root.get(), column(8, picture), Rect{0, 0, 1, double(picture.size())}, where);
        const auto brush =
            IDOMMaskedBrush::create(root.get(), column(1, mask), inner, Rect{0, 0, 1, double(mask.size())}, where);
        page->appendChild(IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), where), brush));
    };
    // A mask sample of 1 shows the picture. The first column shows its upper three pixels, 0, 0
    // and 1, the second its lower three, 1, 2 and 2. In the third, the middle of three mask rows
    // shows pixels 2 and 3, where the picture goes from 0 to 1. The expected text has these as its
    // columns.
    place(0, {0, 51, 102}, {0x80, 0});
    place(1, {0, 51, 102}, {0, 0x80});
    place(2, {0, 51}, {0, 0x80, 0});
    EXPECT_EQ(render(gray, {0, 0, 3, 6}, 3, 6)[0], "055\n055\n150\n511\n525\n525\n");
}

// Each pixel has five samples of the image, of which one, three, none and all show. The others have another colour.
TEST_F(Renderer, anAlphaFinerThanThePixelsIsAveraged) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    shared_ptr<IImageFrameWriter> writer;
    const auto image = IDOMRawImage::create(root.get(), writer, gray, 20, 1, 8, 96, 96, eECAlpha);
    std::vector<uint8_t> row;
    // Two bytes for each sample, first the gray and then the alpha. Hidden samples are white and
    // shown ones black.
    for (const char sample : std::string("....##.#.#.....#####"))
        row.insert(row.end(), {uint8_t(sample == '#' ? 0 : 255), uint8_t(sample == '#' ? 255 : 0)});
    writer->writeScanLine(row.data(), row.size());
    writer->flush();
    const Rect area{0, 0, 4, 1};
    const shared_ptr<IDOMBrush> picture = IDOMImageBrush::create(root.get(), image, emptyRect, area);
    const shared_ptr<IDOMBrush> black = IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0));
    // The image is used once as the brush itself and once as the opacity mask of a plain black
    // mark. The shown shares are 1/5, 3/5, 0 and 1 of a pixel, so the grays are 204, 102, 255 and
    // 0, or "4250", in both cases.
    for (const bool isMask : {false, true}) {
        page = IDOMFixedPage::create(root.get(), 12, 6);
        const auto mark = IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), area),
                                               isMask ? black : picture);
        if (isMask)
            mark->setOpacityMask(picture);
        page->appendChild(mark);
        EXPECT_EQ(render(gray, area, 4, 1)[0], "4250\n") << isMask;
    }
}

// Each pixel has a whole dot of the screen and a whole hole. What the image has beneath the holes must not show, nor
// what a palette has between the colours of a dot.
TEST_F(Renderer, aPictureWithAScreenAsHardMaskKeepsItsTone) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // Three grays: entries 0 and 2 are black, entry 1 is 100.
    const shared_ptr<IDOMColorSpace> indexed = IDOMColorSpaceIndexed::createFromTable(root.get(), gray, {0, 100, 0});
    // Each pixel covers 8 by 8 samples, a checkerboard of two shown and two hidden squares of 4 by
    // 4. The image has 160 samples on each side.
    constexpr uint32_t pixels = 20, dot = 4, samples = pixels * 2 * dot;
    for (const auto& [space, otherBlack] : {std::pair(gray, uint8_t(0)), std::pair(indexed, uint8_t(2))}) {
        shared_ptr<IImageFrameWriter> writer;
        const auto image = IDOMRawImage::create(root.get(), writer, space, samples, samples, 8, 96, 96, eECMask);
        for (uint32_t y = 0; y < samples; ++y) {
            std::vector<uint8_t> row;
            for (uint32_t x = 0; x < samples; ++x) {
                const bool shows = (x / dot + y / dot) % 2 != 0;
                // With the palette, the black samples alternate between entries 0 and 2. Averaging
                // the entries instead of their colours would give 1, the gray of 100. This is also
                // what the hidden samples have, and it would be drawn as '?'.
                const uint8_t black = x % 2 ? otherBlack : 0, hidden = space == gray ? 100 : 1;
                row.insert(row.end(), {shows ? black : hidden, uint8_t(shows ? 255 : 0)});
            }
            writer->writeScanLine(row.data(), row.size());
        }
        writer->flush();
        const Rect area{0, 0, pixels, pixels};
        page = IDOMFixedPage::create(root.get(), pixels, pixels);
        page->appendChild(IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), area),
                                               IDOMImageBrush::create(root.get(), image, emptyRect, area)));
        const std::string drawn = render(gray, area, pixels, pixels)[0];
        const auto black = std::ranges::count(drawn, '0');
        // Half of each pixel is shown, so half of the 400 pixels should be black, give or take 20.
        // All the others must be white: a hard mask has no pixel in between.
        EXPECT_NEAR(double(black) / (pixels * pixels), 0.5, 0.05) << drawn;
        EXPECT_EQ(std::ranges::count(drawn, '5') + black, pixels * pixels) << drawn;
    }
}

// Where edges are hard, a shape has the same pixels with any brush, and none is half covered.
TEST_F(Renderer, shapesOfAliasedCanvasesHaveHardEdgesWithAnyBrush) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    const shared_ptr<IDOMBrush> black = IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0));
    const shared_ptr<IDOMNode> square =
        IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), {0, 0, 12, 12}), black);
    // The gradient goes from black to black. All four brushes therefore paint plain black
    // everywhere, and their pictures can differ only at the edges of the shape.
    IDOMLinearGradientBrush::Data gradient;
    gradient.endPoint = {12, 0};
    for (const float offset : {0.0F, 1.0F})
        gradient.stops.push_back(IDOMGradientStop::create(root.get(), createDeviceGrayColor(root.get(), 0), offset));
    const auto visual = [&](const Rect& viewport, eTileMode mode) {
        return IDOMVisualBrush::create(root.get(), square, {0, 0, 12, 12}, viewport, Matrix(), 1, mode);
    };
    const shared_ptr<IDOMBrush> brushes[] = {
        black, visual({0, 0, 12, 12}, eTileNone), visual({0, 0, 3, 3}, eTileTile),
        createFromRecord<IDOMLinearGradientBrush>(root.get(), classid::CDOMLinearGradientBrush, gradient)};
    // Smooth edges are asked for, and the aliased canvas has to overrule that. Without this line
    // the test would say little.
    antiAliasing = 4;
    for (const bool stroked : {false, true}) {
        std::string expected;
        for (const shared_ptr<IDOMBrush>& brush : brushes) {
            page = IDOMFixedPage::create(root.get(), 12, 6);
            IDOMCanvas::Data aliased;
            aliased.edgeMode = eEdgeAliased;
            const auto canvas = createFromRecord<IDOMCanvas>(root.get(), classid::CDOMCanvas, aliased);
            const auto triangle =
                IDOMPathGeometry::createFromAbbreviatedString(root.get(), "M 1.3,0.8 L 10.6,1.7 4.2,5.2 Z");
            canvas->appendChild(stroked ? IDOMPathNode::createStroked(root.get(), triangle, brush)
                                        : IDOMPathNode::create(root.get(), triangle, brush));
            page->appendChild(canvas);
            const std::string drawn = render(gray, {0, 0, 12, 6}, 12, 6)[0];
            // The plain brush comes first, and its picture is what the other brushes are compared
            // with. Filled and stroked shapes each have their own.
            if (expected.empty())
                expected = drawn;
            EXPECT_EQ(drawn, expected) << stroked << brush->getBrushType();
            // A pixel that is partly covered would have another character than '0' or '5'.
            EXPECT_EQ(drawn.find_first_not_of("05\n"), drawn.npos) << drawn;
        }
    }
}

TEST_F(Renderer, onlyWhatIsDamagedIsLeftOut) {
    // Passes the image through until it is told to fail, then throws the chosen error when the
    // engine asks for the frame. This puts a fault into the middle of a drawing.
    struct CFailingFilter : IDOMImageFilter {
        const CClassID& getClassID() const override {
            static constexpr CClassID id{};
            return id;
        }
        shared_ptr<IImageFrame> createFilteredFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& frame) override {
            if (!fails)
                return frame;
            throwError(error);
        }
        // Differs with the error, so that the images of the three cases don't pass for the same
        // one.
        uint64_t getHash() override { return uint64_t(error); }
        int32_t error = 0;
        bool fails = false; // The page is built with a sound image.
    };
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    const auto drawWithFailure = [&](int32_t error) {
        const shared_ptr<CFailingFilter> filter(new CRCObjectSingle<CFailingFilter>);
        filter->error = error;
        shared_ptr<IImageFrameWriter> writer;
        const shared_ptr<IDOMImage> whole = IDOMRawImage::create(root.get(), writer, gray, 1, 1, 8, 96, 96, eECNone);
        writer->writeScanLine(std::array<uint8_t, 1>{}.data(), 1);
        writer->flush();
        page = IDOMFixedPage::create(root.get(), 12, 6);
        page->appendChild(IDOMPathNode::createImageRectangle(
            root.get(), IDOMFilteredImage::create(root.get(), whole, filter), {0, 0, 4, 1}));
        // Only now, with the page complete. What fails is thus the drawing and not the making of
        // the page.
        filter->fails = true;
        return errorOf([&] { render(gray, {0, 0, 4, 1}, 4, 1); });
    };
    // Lack of memory and an abort concern the whole drawing and must reach the caller. Damaged
    // image data concern one image, which is left out while the drawing succeeds.
    EXPECT_EQ(drawWithFailure(errOutOfMemory), errOutOfMemory);
    EXPECT_EQ(drawWithFailure(errAborted), errAborted);
    EXPECT_EQ(drawWithFailure(errImageDecode), 0);
}

TEST_F(Renderer, aRefusedCallLeavesItUsable) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // An empty area, a picture without columns, and a NaN. Neither 0 nor NaN is less than 0, so
    // the renderer doesn't replace these rectangles by the page's size, and the error comes from
    // the job. The job is then dropped, and the last call must start another in the same renderer.
    EXPECT_THROW(render(gray, {0, 0, 0, 0}, 4, 1), CEDLError);
    EXPECT_THROW(render(gray, {0, 0, 4, 1}, 0, 1), CEDLError);
    EXPECT_THROW(render(gray, {NAN, 0, 4, 1}, 4, 1), CEDLError);
    EXPECT_EQ(render(gray, {0, 0, 4, 1}, 4, 1)[0], "5555\n");
}

TEST_F(Renderer, aFullStoreCostsOneImageOnly) {
    page.reset();
    root.reset(); // There can be only one.
    // Small limits, 1 MiB in memory and 1 MiB on disk, so that a large picture can't be stored.
    root = IDrunVexa::create({}, {}, {.memoryBytes = 1 << 20, .diskBytes = 1 << 20});
    page = IDOMFixedPage::create(root.get(), 12, 6);
    renderer = IDrunRenderer::create(root);
    // The page is blank and would shrink to very little. Uncompressed, its bands take their full
    // size and fill the store.
    renderer->setCompressBandFiles(false);
    EXPECT_NE(errorOf([&] { renderer->render(page, {}, 20'000); }), 0);
    // The failed job has been dropped, and its share of the store must be free again for this
    // smaller picture.
    EXPECT_EQ(errorOf([&] { renderer->render(page, {}, 96); }), 0);
}

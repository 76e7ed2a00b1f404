// Pages of the page model, drawn through the engine into memory.
#include "drunvexa/drunrender.h"

#include "controller/edlerror.h"
#include "dom/dombrush.h"
#include "dom/domcolor.h"
#include "dom/domcolorspace.h"
#include "dom/domgeometry.h"
#include "dom/dompage.h"
#include "dom/dompath.h"
#include "drunvexa/documentobjects.h"

#include <gtest/gtest.h>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Each test gets a blank page of 12 by 6 units. The first render makes the renderer and later ones
// reuse it, so a test with several renders also checks that one job's leftovers don't disturb the
// next.
class Renderer : public testing::Test {
protected:
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(root.get(), 12, 6);

    void fill(const Rect& rect, const shared_ptr<IDOMColorSpace>& space, std::vector<float> values) {
        const shared_ptr<IDOMBrush> brush = IDOMSolidColorBrush::createFromValues(root.get(), space, 1, values.data());
        page->appendChild(IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), rect), brush));
    }

    // A line of text for each row, a letter for each pixel: the plane's value in steps of 51 as 0 to 5, '?' between.
    static std::string picture(const uint8_t* plane, uint32_t width, uint32_t height) {
        // Five steps of 51 make 255, so 255 gives '5', 51 gives '1' and 52 gives '?'. Rows must
        // follow each other without padding.
        std::string text;
        for (uint32_t y = 0; y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x)
                text += plane[y * width + x] % 51 ? '?' : char('0' + plane[y * width + x] / 51);
            text += '\n';
        }
        return text;
    }
    std::vector<std::string> render(const shared_ptr<IDOMColorSpace>& space, const Rect& rect, uint32_t width,
                                    uint32_t height) {
        CRenderParameters parameters;
        parameters.colorSpace = space;
        parameters.rectangle = rect;
        parameters.width = width;
        parameters.height = height;
        // One block holds the planes one after another: four components at 4 by 1 pixels take 16
        // bytes, with planes starting at 0, 4, 8 and 12.
        std::vector<uint8_t> pixels(width * height * space->getNumComponents());
        std::vector<CFrameBufferInfo> planes(space->getNumComponents());
        for (size_t i = 0; i < planes.size(); ++i)
            planes[i] = {pixels.data() + i * width * height, 0, int32_t(width), 0};
        if (!renderer)
            renderer = IDrunRenderer::create(root);
        renderer->renderToFrameBuffers(page, parameters, planes);
        std::vector<std::string> pictures;
        for (const CFrameBufferInfo& plane : planes)
            pictures.push_back(picture(plane.buffer, width, height));
        return pictures;
    }

    shared_ptr<IDrunRenderer> renderer;
};

} // namespace

TEST_F(Renderer, fillsEachPlane) {
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(root.get());
    // This covers columns 1 to 4 of rows 1 and 2. Red at 1 equals the white paper, so its plane
    // shows no mark; green at 0.2 gives 51, a '1'. In the enlarged part each unit takes two
    // pixels, so these columns become pixels 2 to 9, and page row 2 fills the first two lines.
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
    // Bare paper is 0 here, as it carries no ink. Full magenta gives '5' and black at 0.4 gives
    // 102, a '2'; cyan and yellow must stay 0.
    fill({0, 0, 2, 6}, cmyk, {0, 1, 0, 0.4f});
    const std::vector<std::string> planes = render(cmyk, {0, 0, 4, 1}, 4, 1);
    EXPECT_EQ(planes, (std::vector<std::string>{"0000\n", "5500\n", "0000\n", "2200\n"}));
}

TEST_F(Renderer, aRefusedCallLeavesItUsable) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
    // A rectangle of zero size isn't replaced by the whole page, as a negative one would be, so it
    // must be refused. The last render goes through the same renderer and finds white paper, 255
    // in gray.
    EXPECT_THROW(render(gray, {0, 0, 0, 0}, 4, 1), CEDLError);
    EXPECT_THROW(render(gray, {0, 0, 4, 1}, 0, 1), CEDLError);
    EXPECT_EQ(render(gray, {0, 0, 4, 1}, 4, 1)[0], "5555\n");
}

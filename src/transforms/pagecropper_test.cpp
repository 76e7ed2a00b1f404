/*
 * Checks that cropping resizes the page, moves content and annotations together and clears the
 * crop box, and that a box off the page changes no size.
 */
#include "transforms/pagecropper.h"
#include "transforms/transformtest.h"

#include "dom/nodes/dompage.h"
#include "drunvexa/annotation.h"

using namespace DIZ;
using namespace DrunVexa;

using PageCropper = TransformTest;

TEST_F(PageCropper, theBoxBecomesThePage) {
    // The page is 72 points or 96 units wide, so lengths grow by 4/3. The first crop box is 36
    // points or 48 units wide, and the square's corner comes to (27 - 18) * 4/3 = 12.
    const struct {
        const char* boxes;
        IPageCropperTransform::eBoxType type;
        double size, corner; // of the page and the red square afterwards
    } cases[] = {
        {"/CropBox[18 18 54 54]", IPageCropperTransform::eCropBox, 48, 12},
        {"/CropBox[18 18 54 54]", IPageCropperTransform::eTrimBox, 48, 12},
        {"/TrimBox[9 9 63 63]", IPageCropperTransform::eTrimBox, 72, 24},
        {"", IPageCropperTransform::eBleedBox, 96, 36},
    };
    for (const auto& c : cases) {
        // The link covers the red square, which lies 27 points from all four edges, so one
        // expected corner serves both x and y.
        const std::string link = "/Annots[<</Subtype/Link/Border[0 0 0]/Rect[27 27 45 45]>>]";
        const shared_ptr<IPage> page = openPDF({"1 0 0 rg 27 27 18 18 re f"}, "", {}, c.boxes + link)->getPage(0);
        const shared_ptr<IPageCropperTransform> cropper = IPageCropperTransform::create(root);
        cropper->setCropBoxType(c.type);
        cropper->transformPage(page);
        EXPECT_NEAR(page->getWidth(), c.size, 1e-3) << c.boxes;
        EXPECT_TRUE(page->getContent()->getCropBox().isEmpty());
        const CPicture picture = render(page->getContent());
        // For a corner at 12, pixel 13 must be red and pixel 10 white.
        const auto inside = uint32_t(c.corner + 1), outside = uint32_t(c.corner - 2);
        EXPECT_EQ(picture.at(inside, inside), (std::vector{255, 0, 0})) << c.boxes;
        EXPECT_EQ(picture.at(outside, outside), (std::vector{255, 255, 255})) << c.boxes;
        EXPECT_NEAR(page->getAnnotations().at(0)->getRect().x, c.corner, 1e-3) << c.boxes;
        EXPECT_NEAR(page->getAnnotations().at(0)->getRect().y, c.corner, 1e-3) << c.boxes;
    }
}

TEST_F(PageCropper, aBoxBesideThePageLeavesItWhole) {
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 10, 20);
    // Intersected with the 10 by 20 page, this box has no area left.
    page->setCropBox({50, 50, 5, 5});
    bool changed = false;
    IPageCropperTransform::create(root)->transform(page, changed);
    EXPECT_EQ(page->getHeight(), 20);
}

/*
 * Checks the soft mask converter on small PDFs whose masks have known sizes. Each test opens a
 * page, lets the converter rewrite it in place and then looks at the masks left in its content.
 * Where the look matters, the page is rendered before and after, and the first picture has to be
 * taken before the transform.
 */
#include "transforms/softmaskconverter.h"
#include "transforms/transformtest.h"

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/domsearch.h"

using namespace DIZ;
using namespace DrunVexa;

class SoftMaskConverter : public TransformTest {
protected:
    // Returns the width of the last mask that is an image, or 0 if there is none.
    uint32_t getWidthOfMask(IPage& page) const {
        uint32_t width = 0;
        // The callback never reports a match, so the search goes through the whole tree and a
        // later mask overwrites the width of an earlier one.
        containsNode(*page.getContent(), [&](IDOMNode& node) {
            if (const auto mask = dynamicCast<IDOMImageBrush>(getOpacityMaskOf(node)))
                width = mask->getImageSource()->getImageFrame(factory)->getWidth();
            return false;
        });
        return width;
    }
};

TEST_F(SoftMaskConverter, masksBecomeImagesThatLookTheSame) {
    // The form is 72 points wide, which is one inch, so its image has 150 pixels at the default
    // resolution. The second case gets its light from the backdrop, and the third maps alpha 0 to
    // 1, so both show where the form paints nothing.
    const struct {
        const char* content;
        const char* entries;
        uint32_t width; // of the image
    } cases[] = {
        {"0.5 g 9 9 36 36 re f 1 g 27 27 27 27 re f", "/S/Luminosity", 150},
        {"0 g 9 9 36 36 re f", "/S/Luminosity/BC[0.75]", 150},
        {"9 9 36 36 re f", "/S/Alpha/TR<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0.25]>>", 150},
    };
    for (const auto& c : cases) {
        // The flip comes before the mask is set and so applies to the mask too: a square from 9 to
        // 45 in the form lies from 27 to 63 on the page.
        const shared_ptr<IPage> page =
            openPDF({"0 1 0 rg 0 0 72 30 re f 1 0 0 -1 0 72 cm /M gs 1 0 0 rg 0 0 72 72 re f"},
                    std::string("/ExtGState<</M<</SMask<</G 10 0 R") + c.entries + ">>>>>>",
                    {stream("/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency/CS/DeviceGray>>", c.content)})
                ->getPage(0);
        const CPicture before = render(page->getContent());
        ISoftMaskConverterTransform::create(root)->transformPage(page);
        EXPECT_LT(render(page->getContent()).countDifferences(before, 2), 250u) << c.entries;
        EXPECT_EQ(getWidthOfMask(*page), c.width) << c.entries;
    }
}

TEST_F(SoftMaskConverter, aMaskThatIsOneImageKeepsItsPixels) {
    const shared_ptr<IPage> page =
        openPDF({"/M gs 0 0 72 72 re f"}, "/ExtGState<</M<</SMask<</G 10 0 R/S/Luminosity>>>>>>",
                {stream("/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency/CS/DeviceGray>>"
                        "/Resources<</XObject<</I 11 0 R>>>>",
                        "72 0 0 72 0 0 cm /I Do"),
                 stream("/Subtype/Image/Width 3/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray", " @~z0P")})
            ->getPage(0);
    const CPicture before = render(page->getContent());
    ISoftMaskConverterTransform::create(root)->transformPage(page);
    EXPECT_LT(render(page->getContent()).countDifferences(before, 2), 150u);
    // At the default resolution this mask would be 150 pixels wide, so 3 shows that its image
    // wasn't resampled.
    EXPECT_EQ(getWidthOfMask(*page), 3u);
}

// Maps and plots place such symbols by the thousand. A picture for each would take too long.
TEST_F(SoftMaskConverter, symbolsWithAMaskShareItsPicture) {
    const std::string box = "/Subtype/Form/BBox[0 0 20 20]";
    // The second symbol is only moved, so it can share the first one's picture. The third is twice
    // as large and needs its own.
    const shared_ptr<IPage> page =
        openPDF(
            {"/F Do 1 0 0 1 20.3 10.7 cm /F Do 2 0 0 2 0 0 cm /F Do"}, "/XObject<</F 10 0 R>>",
            {stream(box + "/Resources<</ExtGState<</M<</SMask<</G 11 0 R/S/Luminosity>>>>>>>>", "/M gs 1 1 9 9 re f"),
             stream(box + "/Group<</S/Transparency/CS/DeviceGray>>", "0.5 g 2 2 7 7 re f")})
            ->getPage(0);
    page->getContent();
    ISoftMaskConverterTransform::create(root)->transformPage(page);
    std::vector<IDOMImage*> pictures;
    const auto findMask = [&](IDOMNode& node) {
        if (const auto mask = dynamicCast<IDOMImageBrush>(getOpacityMaskOf(node)))
            pictures.push_back(mask->getImageSource().get());
        return false;
    };
    containsNode(*page->getContent(), findMask);
    ASSERT_EQ(pictures.size(), 3u);
    EXPECT_EQ(pictures[0], pictures[1]);
    EXPECT_NE(pictures[0], pictures[2]);
}

TEST_F(SoftMaskConverter, aMaskOfOneMarkIsAsLargeAsTheMark) {
    // One mark of 36 points makes 75 pixels, and 80 leaves a small margin around it. Two marks
    // from 9 to 63 would make about 113, but there the image covers the whole form.
    for (const auto& [marks, width] : {std::pair("9 9 36 36 re f", 80u), {"9 9 36 36 re f 54 9 9 9 re f", 150}}) {
        const shared_ptr<IPage> page =
            openPDF({std::string("/M gs 1 0 0 rg ") + marks}, "/ExtGState<</M<</SMask<</G 10 0 R/S/Luminosity>>>>>>",
                    {stream("/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency/CS/DeviceGray>>",
                            "0.5 g 0 0 27 72 re f 1 g 27 0 45 72 re f")})
                ->getPage(0);
        const CPicture before = render(page->getContent());
        ISoftMaskConverterTransform::create(root)->transformPage(page);
        EXPECT_LT(render(page->getContent()).countDifferences(before, 2), 250u) << marks;
        EXPECT_NEAR(getWidthOfMask(*page), width, 1) << marks;
    }
}

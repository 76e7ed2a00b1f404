// What transforms do to annotations.
#include "transforms/transformtest.h"

#include "transforms/framework/customtransform.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/renderer/renderertransform.h"

#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "drunvexa/annotation.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// A fixture for a page with one annotation. Sizes in the PDF are in points from the bottom, those
// of pictures in pixels from the top, and 72 points make 96 pixels. So (20, 20) shows only the
// yellow, (20, 70) the annotation over the yellow, and (70, 70) the annotation where the page is
// empty.
class AnnotationTransforms : public TransformTest {
protected:
    // The left half is yellow. The annotation covers the lower half with cyan; /G multiplies, and /D takes the
    // difference.
    shared_ptr<IPage> openPage(const std::string& entries, const std::string& drawing = "",
                               const std::string& more = "") {
        // The extra objects are numbered from 10: the annotation is 10 and its appearance 11. The
        // appearance is a unit square, which is stretched to the annotation's rectangle when it is
        // placed.
        return openPDF(
                   {"1 1 0 rg 0 0 36 72 re f" + more}, "/ExtGState<</H<</ca 0.5>>>>",
                   {"<</Subtype/Square/Rect[0 0 72 36]/AP<</N 11 0 R>>" + entries + ">>",
                    stream(
                        "/Subtype/Form/BBox[0 0 1 1]/Resources<</ExtGState<</G<</BM/Multiply>>/D<</BM/Difference>>>>>>",
                        drawing + " 0 1 1 rg 0 0 1 1 re f")},
                   "/Annots[10 0 R]")
            ->getPage(0);
    }
    // Puts the first appearance of each annotation on top of the content, in the page's order, so
    // later ones cover earlier ones. It works on a copy of the content, and so a test can render
    // the same page more than once. Each annotation must have an appearance by then.
    CPicture renderWithAnnotations(IPage& page) {
        const auto content = dynamicCast<IDOMFixedPage>(page.getContent()->cloneTree(factory));
        for (const shared_ptr<IAnnotation>& annotation : page.getAnnotations())
            content->appendChild(annotation->getAppearances().at(0)->createPlacedGroup(annotation->getRect()));
        return render(content);
    }
};

using Pixel = std::vector<int>;

} // namespace

TEST_F(AnnotationTransforms, appearancesPassThroughTheHooks) {
    struct CBlacken : ICustomTransform::IImplementation {
        shared_ptr<IDOMBrush> black;
        Brush transformSolidColorBrush(IImplementation*, Ref<IDOMSolidColorBrush>, const State&) override {
            return black;
        }
    } blacken;
    blacken.black = solid(0, 0, 0);
    // The clone is made before the transform runs. It must stay cyan, which shows that the
    // appearance was not changed in a place that both pages share.
    const shared_ptr<IPage> page = openPage(""), original = page->clone();
    ICustomTransform::create(root, &blacken)->transformPage(page, false, true);
    EXPECT_EQ(renderWithAnnotations(*page).at(70, 70), Pixel({0, 0, 0}));
    // The yellow would be black too if this call had also passed the page's content through the
    // hook.
    EXPECT_EQ(renderWithAnnotations(*page).at(20, 20), Pixel({255, 255, 0}));
    EXPECT_EQ(renderWithAnnotations(*original).at(70, 70), Pixel({0, 255, 255}));
}

TEST_F(AnnotationTransforms, flatteningBlendsAnAppearanceWithItsPage) {
    const auto renderer = IRendererTransform::create(root);
    renderer->setFlattenTransparency(true);
    renderer->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    // Flattening has to leave an opaque appearance and an opacity of 1. With less, whoever places
    // the appearance would apply the opacity to colours that contain it already.
    const auto flatten = [&](const shared_ptr<IPage>& page) {
        renderer->transformPage(page);
        const auto annotation = dynamicCast<IMarkupAnnotation>(page->getAnnotations().at(0));
        EXPECT_EQ(annotation->getOpacity(), 1);
        EXPECT_FALSE(renderer->checkForTransparency(annotation->getAppearances().at(0)->getForm()));
        return renderWithAnnotations(*page);
    };
    CPicture picture = flatten(openPage("", "/G gs"));
    // Cyan times yellow keeps only the green that both have. At (70, 70) there is nothing to
    // multiply with, and the cyan stays.
    EXPECT_EQ(picture.at(20, 70), Pixel({0, 255, 0}));
    EXPECT_EQ(picture.at(70, 70), Pixel({0, 255, 255}));
    // One that reaches far beyond the page gets a smaller picture.
    const shared_ptr<IPage> wide = openPage("", "/G gs");
    // The place is the lower half as before, but the rectangle is a thousand times as wide as the
    // page. What lies on the page must look the same.
    wide->getAnnotations().at(0)->setRect({0, 48, 96000, 48});
    picture = flatten(wide);
    EXPECT_EQ(picture.at(20, 70), Pixel({0, 255, 0}));
    EXPECT_EQ(picture.at(70, 70), Pixel({0, 255, 255}));
    EXPECT_LT(wide->getAnnotations().at(0)->getAppearances().at(0)->getForm()->getBounds(true, true).width, 20000);
    // The annotation's own opacity is in its appearance already.
    picture = flatten(openPage("/CA 0.2"));
    EXPECT_EQ(picture.at(20, 70), Pixel({0, 255, 255}));
    // Without an appearance, the transform has to make one from the annotation's entries, or
    // `flatten` would find none to look at.
    const auto noAppearance = [&](const shared_ptr<IPage>& page) {
        page->getAnnotations().at(0)->clearAppearances();
        return page;
    };
    picture = flatten(noAppearance(openPage("/CA 0.2/IC[0 1 1]/BS<</W 0>>")));
    // A fifth of cyan over yellow leaves 255 * 0.8 = 204 of the red and adds 255 * 0.2 = 51 of
    // blue. Over white only the red falls.
    EXPECT_EQ(picture.at(20, 70), Pixel({204, 255, 51}));
    EXPECT_EQ(picture.at(70, 70), Pixel({204, 255, 255}));
    // Where the page is empty there is nothing to blend with, also when other marks make a picture of its content.
    picture = flatten(openPage("", "/D gs", " /H gs 0 0 72 72 re 9 9 54 18 re f*"));
    // The even-odd fill leaves a hole from (9, 9) to (63, 27) in points, and this pixel lies in
    // it, at about (52, 19). A difference with white would turn the cyan into red.
    EXPECT_EQ(picture.at(70, 70), Pixel({0, 255, 255}));
}

// The second stamp multiplies magenta and overlaps the first, an opaque cyan one, between 18 and
// 36 points, which is from pixel 48 to 72.
TEST_F(AnnotationTransforms, flatteningShowsTheAnnotationsBeneath) {
    const shared_ptr<IPage> page =
        openPDF({"1 1 0 rg 0 0 36 72 re f"}, "",
                {"<</Subtype/Stamp/Rect[0 0 72 36]/AP<</N 12 0 R>>>>",
                 "<</Subtype/Stamp/Rect[0 18 72 72]/AP<</N 13 0 R>>>>",
                 stream("/Subtype/Form/BBox[0 0 1 1]", "0 1 1 rg 0 0 1 1 re f"),
                 stream("/Subtype/Form/BBox[0 0 1 1]/Resources<</ExtGState<</G<</BM/Multiply>>>>>>",
                        "/G gs 1 0 1 rg 0 0 1 1 re f")},
                "/Annots[10 0 R 11 0 R]")
            ->getPage(0);
    const auto renderer = IRendererTransform::create(root);
    renderer->setFlattenTransparency(true);
    renderer->transformPage(page);
    const CPicture picture = renderWithAnnotations(*page);
    EXPECT_EQ(picture.at(70, 20), Pixel({255, 0, 255}));
    // Magenta times cyan is blue. Had the second stamp been blended with the page's content alone,
    // the yellow would have made it red here.
    EXPECT_EQ(picture.at(20, 60), Pixel({0, 0, 255}));
    EXPECT_EQ(picture.at(20, 90), Pixel({0, 255, 255}));
}

// Objects 10, 11 and 15 are the layers, of which the last two are off. The square is on a visible
// layer, the text note on a hidden one, and the circle on the one that is removed. The popup names
// no layer itself and goes because its parent does.
TEST_F(AnnotationTransforms, thoseOfHiddenLayersGoWithTheirPopups) {
    const shared_ptr<IDocument> document = openPDF(
        {""}, "",
        {"<</Type/OCG/Name(on)>>", "<</Type/OCG/Name(off)>>", "<</Subtype/Square/Rect[0 0 9 9]/OC 10 0 R>>",
         "<</Subtype/Text/Rect[0 0 9 9]/OC 11 0 R/Popup 14 0 R>>", "<</Subtype/Popup/Rect[0 0 9 9]/Parent 13 0 R>>",
         "<</Type/OCG/Name(removed)>>", "<</Subtype/Circle/Rect[0 0 9 9]/OC 15 0 R>>"},
        "/Annots[12 0 R 13 0 R 14 0 R 16 0 R]",
        "/OCProperties<</OCGs[10 0 R 11 0 R 15 0 R]/D<</OFF[11 0 R 15 0 R]>>>>");
    const shared_ptr<IOptionalContent> layers = document->getOptionalContent();
    // This must come before the fixer runs: the circle's layer is off, but once the document no
    // longer has that layer, nothing hides the circle.
    layers->removeGroup(layers->getGroups().back());
    const auto fixer = IOptionalContentFixerTransform::create(root);
    fixer->setOptionalContent(layers);
    const shared_ptr<IPage> page = document->getPage(0);
    fixer->transformPage(page);
    ASSERT_EQ(page->getAnnotations().size(), 2u);
    EXPECT_EQ(page->getAnnotations()[0]->getSubtype(), "Square");
    EXPECT_EQ(page->getAnnotations()[1]->getSubtype(), "Circle");
    // The annotations that are left must not refer to a layer any more, neither to the visible one
    // nor to the removed one.
    for (const shared_ptr<IAnnotation>& annotation : page->getAnnotations())
        EXPECT_FALSE(annotation->getOptionalContentDetails(nullptr));
}

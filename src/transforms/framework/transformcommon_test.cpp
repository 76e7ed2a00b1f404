// The walk, seen through custom transforms and chains.
#include "transforms/framework/customtransform.h"
#include "transforms/framework/transformchain.h"
#include "transforms/transformtest.h"
#include "transforms/unicodestripper.h"

#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/domhooks.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

using Body = ICustomTransform::IImplementation;

struct CMakeGray : Body {
    explicit CMakeGray(IEDLClassFactory* factory) : gray(IDOMColorSpaceDeviceGray::create(factory)) {}
    shared_ptr<IDOMColorSpace> transformColorSpace(Body*, Ref<IDOMColorSpace>, const State&) override { return gray; }
    shared_ptr<IDOMColorSpace> gray;
};

class TransformWalk : public TransformTest {
protected:
    static uint32_t countColored(const CPicture& picture) {
        uint32_t count = 0;
        for (size_t i = 0; i < picture.samples.size(); i += 3)
            count += std::abs(picture.samples[i] - picture.samples[i + 1]) > 2 ||
                     std::abs(picture.samples[i] - picture.samples[i + 2]) > 2;
        return count;
    }

    Body identity;
    CMakeGray makeGray{factory};
};

} // namespace

TEST_F(TransformWalk, aChainThatChangesNothingLeavesThePageUneditedAndUnloaded) {
    const shared_ptr<IPage> page = openVariedPDF()->getPage(0);
    const auto chain = ITransformChain::create(root, nullptr, {ICustomTransform::create(root, &identity)});
    chain->append(ICustomTransform::create(root, &identity, nullptr, CTransformTracking::all()));
    chain->transformPage(page);
    EXPECT_FALSE(page->isEdited());
    EXPECT_FALSE(page->hasContent());
    EXPECT_EQ(errorOf([&] { chain->removeTransform(2); }), errBadArguments);
}

TEST_F(TransformWalk, reachesAllPaintAndSparesWhatOtherPagesShare) {
    const shared_ptr<IDocument> document = openVariedPDF();
    const shared_ptr<IDOMFixedPage> original = document->getPage(0)->getContent();
    const shared_ptr<IDOMFixedPage> other = document->getPage(1)->getContent();
    const uint64_t originalHash = hashOf(original), otherHash = hashOf(other);
    const CPicture before = render(other);
    ASSERT_GT(countColored(before), 2000u);

    ICustomTransform::create(root, &makeGray)->transformPage(document->getPage(0));
    EXPECT_TRUE(document->getPage(0)->isEdited());
    const CPicture after = render(document->getPage(0)->getContent());
    EXPECT_EQ(countColored(after), 0u);
    EXPECT_LT(after.countDifferences(before, 250), 200u); // nothing dark has gone
    EXPECT_EQ(hashOf(original), originalHash);
    EXPECT_EQ(hashOf(other), otherHash);
    EXPECT_EQ(render(other).countDifferences(before), 0u);
}

TEST_F(TransformWalk, aType3FontThatGainsGlyphsLosesNone) {
    const shared_ptr<IDocument> document = openPDF(
        {"BT /F 36 Tf (a) Tj ET", "BT /F 36 Tf (ab) Tj ET"}, "/Font<</F 10 0 R>>",
        {"<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 98/Widths[1 1]"
         "/Encoding<</Differences[97/a/b]>>/CharProcs<</a 11 0 R/b 12 0 R>>>>",
         stream("", "1 0 d0 1 0 0 rg 0 0 1 1 re f"), stream("", "1 0 d0 0 0 1 rg 0 0 1 1 re f")});
    const shared_ptr<ITransform> transform = ICustomTransform::create(root, &makeGray);
    transform->transformPage(document->getPage(0));
    transform->transformPage(document->getPage(1));
    const CPicture second = render(document->getPage(1)->getContent());
    EXPECT_EQ(countColored(second), 0u);
    EXPECT_LT(second.at(72, 72)[0], 128);
}

TEST_F(TransformWalk, tracksMatrixAndBoundsIntoForms) {
    struct CSpy : Body {
        Node transformPathNode(Body*, Ref<IDOMPathNode> path, bool&, const State& state) override {
            seen.push_back(state);
            return path;
        }
        std::vector<State> seen;
    } spy;
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, {2, 0, 0, 2, 0, 0}, {0, 0, 10, 10});
    form->appendChild(rectangle({0, 0, 1, 1}, solid(0, 0, 0)));
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 100);
    for (const double x : {90, 5, 90})
        page->appendChild(IDOMFormInstance::create(factory, form, {1, 0, 0, 1, x, 0}));
    bool changed = false;
    ICustomTransform::create(root, &spy, nullptr, CTransformTracking::all())->transform(page, changed);
    ASSERT_EQ(spy.seen.size(), 2u); // the third is known
    EXPECT_EQ(spy.seen[0].matrix, (Matrix{2, 0, 0, 2, 90, 0}));
    EXPECT_EQ(spy.seen[0].bounds, (Rect{90, 0, 10, 20}));
    EXPECT_EQ(spy.seen[1].bounds, (Rect{5, 0, 20, 20}));
}

TEST_F(TransformWalk, endlessNestingAndAbortsEndInErrors) {
    const shared_ptr<ITransform> transform = ICustomTransform::create(root, &identity);
    bool changed = false;
    shared_ptr<IDOMNode> nested = IDOMGroup::create(factory);
    for (int i = 0; i < 100'000; ++i) {
        const shared_ptr<IDOMNode> outer = IDOMGroup::create(factory);
        outer->appendChild(nested);
        nested = outer;
    }
    EXPECT_EQ(errorOf([&] { transform->transform(nested, changed); }), errNode);

    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 1, 1});
    form->appendChild(IDOMFormInstance::create(factory, form));
    EXPECT_EQ(errorOf([&] { transform->transform(IDOMFormInstance::create(factory, form), changed); }), errNode);
    form->extractChild(nullptr);

    struct CAborted : IAbort {
        bool isAborted() override { return true; }
    };
    const auto chain =
        ITransformChain::create(root, IProgressMonitor::create(new CRCObjectSingle<CAborted>), {transform});
    EXPECT_EQ(errorOf([&] { chain->transform(form, changed); }), errAborted);
}

TEST_F(TransformWalk, strippedTextLooksTheSame) {
    const shared_ptr<IPage> page = openVariedPDF()->getPage(0);
    const auto hasText = [](IDOMNode& node) {
        return node.getNodeType() == eNodeGlyphs && !static_cast<IDOMGlyphs&>(node).getUnicodeString().empty();
    };
    uint32_t face = 0;
    page->editContent()->appendChild(IDOMGlyphs::create(factory, u"by name", 12, {4, 50}, solid(0, 0, 0),
                                                        findFontByName(factory, "DejaVuSans", face)));
    const CPicture before = render(page->getContent());
    ICustomTransform::create(root, std::make_shared<CUnicodeStripperImplementation>(root))->transformPage(page);
    EXPECT_FALSE(containsNode(*page->getContent(), hasText));
    EXPECT_EQ(render(page->getContent()).countDifferences(before), 0u);
}

// Painted one by one, glyphs that overlap would show through each other.
TEST_F(TransformWalk, splitGlyphsWithASeeThroughPatternKnockEachOtherOut) {
    for (const bool seeThrough : {false, true}) {
        const std::string cell = "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9"
                                 "/Resources<</ExtGState<</Half<</ca 0.5>>>>>>";
        const auto document = openPDF({"/Pattern cs /P scn BT /F 40 Tf -20 Tc 6 6 Td (HH) Tj ET"},
                                      "/Pattern<</P 10 0 R>>/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>",
                                      {stream(cell, seeThrough ? "/Half gs 0 0 9 9 re f" : "0 0 9 9 re f")});
        shared_ptr<IDOMNode> parts;
        ASSERT_TRUE(containsNode(*document->getPage(0)->editContent(), [&](IDOMNode& node) {
            if (auto* run = dynamic_cast<IDOMGlyphs*>(&node))
                parts = run->split();
            return parts != nullptr;
        }));
        const auto group = dynamicCast<IDOMTransparencyGroup>(parts);
        EXPECT_EQ(group && group->getKnockout(), seeThrough);
    }
}

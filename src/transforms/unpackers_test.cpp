// Forms, Type 3 glyphs and uncoloured patterns, turned into plain content.
#include "transforms/formunpacker.h"
#include "transforms/transformtest.h"
#include "transforms/type3unpacker.h"

#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domtilingbrush.h"

using namespace DIZ;
using namespace DrunVexa;

using Unpackers = TransformTest;

TEST_F(Unpackers, keepTheLook) {
    const std::pair<shared_ptr<ITransform>, eDOMNodeType> cases[] = {
        {IFormUnpackerTransform::create(root), eNodeFormInstance}, {IType3UnpackerTransform::create(root), eNodeGlyph}};
    for (const auto& [transform, gone] : cases) {
        const shared_ptr<IPage> page = openVariedPDF()->getPage(0);
        const CPicture before = render(page->getContent(), 3);
        ASSERT_TRUE(contains(page->getContent(), gone));
        transform->transformPage(page);
        EXPECT_FALSE(contains(page->getContent(), gone));
        EXPECT_EQ(render(page->getContent(), 3).countDifferences(before, 2), 0u) << gone;
    }
}

TEST_F(Unpackers, anUncoloredPatternTakesItsColor) {
    const shared_ptr<IDOMFixedPage> page = openVariedPDF()->getPage(0)->editContent();
    const CPicture before = render(page, 3);
    const auto applyColor = [&](IDOMNode& node) {
        auto* path = dynamic_cast<IDOMPathNode*>(&node);
        const auto pattern = dynamicCast<IDOMTilingPatternBrush>(path ? path->getFill() : nullptr);
        if (!pattern || pattern->getPaintType() != IDOMTilingPatternBrush::eUncolored)
            return false;
        path->setFill(pattern->getColoredTilingBrush(factory));
        return true;
    };
    ASSERT_TRUE(containsNode(*page, applyColor));
    EXPECT_FALSE(containsNode(*page, applyColor));
    EXPECT_EQ(render(page, 3).countDifferences(before, 2), 0u);
}

TEST_F(Unpackers, translucentGlyphsShowThroughEachOtherAsTheirTextDid) {
    for (const char* content : {
             "/Half gs 0 0 1 rg BT /Drawn 60 Tf 6 6 Td (a) Tj ET",
             "/Half gs 0 0 1 rg BT /Drawn 30 Tf 6 6 Td (aaa) Tj ET",
             "/Each gs 0 0.4 1 rg BT /Drawn 30 Tf 6 6 Td (aaa) Tj ET",
         }) {
        SCOPED_TRACE(content);
        const shared_ptr<IPage> page =
            openPDF({content},
                    "/ExtGState<</Half<</ca 0.5>>/Each<</ca 0.5/TK false/BM/Multiply>>>>/Font<</Drawn 10 0 R>>",
                    {"<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97"
                     "/Widths[0.6]/Encoding<</Differences[97/a]>>/CharProcs<</a 11 0 R>>>>",
                     stream("", "0.6 0 0 0 1 1 d1 0 0 0.6 0.6 re f 0.3 0.3 0.6 0.6 re f")})
                ->getPage(0);
        const CPicture before = render(page->getContent());
        IType3UnpackerTransform::create(root)->transformPage(page);
        EXPECT_EQ(render(page->getContent()).countDifferences(before, 2), 0u);
    }
}

// Forms, Type 3 glyphs and uncoloured patterns, turned into plain content.
#include "transforms/formunpacker.h"
#include "transforms/transformtest.h"
#include "transforms/type3unpacker.h"

#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/resources/domfont.h"

using namespace DIZ;
using namespace DrunVexa;

using Unpackers = TransformTest;

// The page is opened anew for each transform, since transformPage changes it. The check that the
// node type is there at first gives its absence afterwards a meaning. At three pixels to a unit,
// samples may differ by 2.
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
    // Gives the path a coloured copy of its pattern and reports that it found one. The second
    // search therefore comes back empty only if no uncoloured fill is left.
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

// The glyph is two squares that overlap between 0.3 and 0.6, so at opacity 0.5 a wrong grouping
// darkens the overlap. At size 30, glyphs advance by 0.6 x 30 = 18 but reach 0.9 x 30 = 27, so
// neighbours overlap by 9 units as well. `/TK false` with Multiply asks for the opposite: there
// the glyphs must act on each other.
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

// The bitmap has contours within others, and dots that touch only at their corners.
TEST_F(Unpackers, textInBitmapFontsStaysText) {
    // The limit in `differences` is exclusive: 1 allows no pixel to differ, and 100 allows 99. In
    // the last case one glyph is a filled rectangle, and the whole run is drawn, including the
    // letter that has a bitmap.
    const struct {
        const char* content;
        bool isText;
        uint32_t differences;
    } cases[] = {
        {"1 0 0 rg BT /Drawn 3 Tf 6 6 Td (a a) Tj ET", true, 1},
        {"0.5 g BT /Drawn 2 Tf 0.9 0.3 -0.3 0.9 20 6 Tm [(a) -2000 (a)] TJ ET", true, 100}, // along the slanted edges
        {"BT /Drawn 3 Tf 6 6 Td (ab) Tj ET", false, 1}, // The second one is a drawing.
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.content);
        const shared_ptr<IPage> page =
            openPDF(
                {c.content}, "/Font<</Drawn 10 0 R>>",
                {"<</Type/Font/Subtype/Type3/FontBBox[0 0 8 8]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 98"
                 "/Widths[9 9]/Encoding<</Differences[97/a/b]>>/CharProcs<</a 11 0 R/b 12 0 R>>>>",
                 stream("", "9 0 0 0 8 8 d1 8 0 0 8 0 0 cm BI/IM true/W 8/H 8/D[1 0]/F/AHx ID 3c42a581a599423f> EI"),
                 stream("", "9 0 0 0 8 8 d1 0 0 4 8 re f")})
                ->getPage(0);
        const CPicture before = render(page->getContent());
        const auto unpacker = IType3UnpackerTransform::create(root);
        unpacker->setKeepsText(true);
        unpacker->transformPage(page);
        EXPECT_LT(render(page->getContent()).countDifferences(before, 2), c.differences);
        bool isText = false;
        // Looks for a visible run in an OpenType font. Invisible runs are passed over, because
        // they are also left behind for text that was turned into drawings.
        containsNode(*page->getContent(), [&isText](IDOMNode& node) {
            const auto* run = dynamic_cast<IDOMGlyphs*>(&node);
            isText = isText || (run && !run->isInvisible() && run->getFont()->getFontType() == eFontOpenType);
            return isText;
        });
        EXPECT_EQ(isText, c.isText);
    }
}

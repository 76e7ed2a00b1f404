/*
 * Checks the layer fixer on small trees built by hand, with one visible and one hidden layer in a
 * shared configuration. Results are compared as short strings that show nesting, layers and forms.
 * The tests cover removal on a page and in forms, very deep nesting, pattern cells and alternate
 * images, and also that shared forms and cells stay unchanged.
 */
#include "transforms/optionalcontentfixer.h"

#include "transforms/transformtest.h"

#include "drunvexa/optionalcontent.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domtilingbrush.h"

#include <map>

using namespace DIZ;
using namespace DrunVexa;

namespace {

class OptionalContentFixer : public TransformTest {
protected:
    // The members build on each other in the order they are declared: the content needs the
    // configuration, the layers need the content, and the constructor needs them all.
    shared_ptr<IOptionalContentConfiguration> configuration =
        IOptionalContentConfiguration::create(factory, nullptr, {});
    shared_ptr<IOptionalContent> content =
        IOptionalContent::create(factory, nullptr, {}, configuration, {configuration});
    shared_ptr<IOptionalContentGroup> on = content->createGroup("on", true), off = content->createGroup("off", false);
    shared_ptr<IOptionalContentFixerTransform> fixer = IOptionalContentFixerTransform::create(root);

    std::map<shared_ptr<IOptionalContentGroup>, shared_ptr<IOptionalContentDetails>> details;

    OptionalContentFixer() {
        fixer->setOptionalContent(content);
        for (const auto& layer : {on, off})
            details[layer] = IOptionalContentDetails::create({layer->getReference()});
    }

    shared_ptr<IDOMGroup> group(const shared_ptr<IOptionalContentGroup>& layer = nullptr) {
        const shared_ptr<IDOMGroup> result = IDOMGroup::create(factory);
        if (layer) // Content of the same layer shares what tells of it.
            result->setOptionalContentDetails(details[layer]);
        return result;
    }
    // "(a(b))" for nodes in nodes; * where one names a layer, F for a form instance.
    static CEDLString outline(const IDOMNode& node) {
        // A form's outline is put inside that of its instance, so an instance of a form with one
        // empty group reads "(F(()))". The function calls itself for each level, so it is no use
        // on very deep trees.
        const auto* group = dynamic_cast<const IDOMGroup*>(&node);
        CEDLString text = group && group->getOptionalContentDetails() ? "(*" : "(";
        if (const auto* instance = dynamic_cast<const IDOMFormInstance*>(&node))
            text += "F" + outline(*instance->getForm());
        for (const IDOMNode* child = node.firstChild(); child; child = child->nextSibling())
            text += outline(*child);
        return text + ")";
    }
};

} // namespace

TEST_F(OptionalContentFixer, hiddenLayersGoAndOthersAreJustContent) {
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), Rect{0, 0, 9, 9});
    form->appendChild(group(off));
    form->appendChild(group());
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 100);
    // Hidden groups stand first and between others, so the walk must carry on correctly after
    // taking a node out. Each outer group also holds a hidden and a visible one.
    for (const auto& layer : {off, on, off, shared_ptr<IOptionalContentGroup>()}) {
        const shared_ptr<IDOMGroup> outer = group(layer);
        outer->appendChild(group(off));
        outer->appendChild(group(on));
        page->appendChild(outer);
    }
    page->appendChild(IDOMFormInstance::create(factory, form));
    const CEDLString before = outline(*page);

    bool changed = false;
    const shared_ptr<IDOMNode> copy = fixer->transform(page->cloneTree(factory), changed);
    EXPECT_TRUE(changed);
    // Both hidden outer groups are gone. The visible one and the one without a layer each keep one
    // child, giving "(())" twice, and the form keeps its plain group.
    EXPECT_EQ(outline(*copy), "((())(())(F(())))");
    EXPECT_EQ(outline(*page), before);
    // Without a clone the page itself is edited and returned, while the form it draws is replaced
    // by a copy.
    EXPECT_EQ(fixer->transform(page, changed, true), page);
    EXPECT_EQ(outline(*page), outline(*copy));
    EXPECT_EQ(outline(*form), "((*)())"); // other pages may draw it right now
    // Nothing is left to settle, so the second run must report no change.
    EXPECT_EQ(fixer->transform(page, changed, true), page);
    EXPECT_FALSE(changed);
}

TEST_F(OptionalContentFixer, layersCanBeNestedWithoutLimit) {
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 100);
    shared_ptr<IDOMNode> innermost = page;
    // Recursion over this many levels would be likely to exhaust the stack.
    for (int level = 0; level < 100'000; ++level) {
        const shared_ptr<IDOMGroup> layer = group(on);
        innermost->appendChild(layer);
        innermost = layer;
    }
    // A hidden group at the very bottom shows that the walk gets that far.
    innermost->appendChild(group(off));
    innermost->appendChild(group());
    bool changed = false;
    EXPECT_EQ(fixer->transform(page, changed), page);
    EXPECT_TRUE(changed);
    // Only the innermost group is outlined, since outline itself recurses. The pointer is still
    // good because visible groups stay in the tree and lose only their layer.
    EXPECT_EQ(outline(*innermost), "(())");
}

TEST_F(OptionalContentFixer, layersAreFoundInPatternCells) {
    const shared_ptr<IDOMGroup> cell = group();
    cell->appendChild(group(off));
    const auto pattern =
        IDOMTilingPatternBrush::create(factory, cell, {0, 0, 1, 1}, IDOMTilingPatternBrush::eColored, nullptr, 1, 1,
                                       IDOMTilingPatternBrush::eConstantSpacing, Matrix());
    const shared_ptr<IDOMPathNode> path =
        IDOMPathNode::createStroked(factory, IDOMPathGeometry::createFromRect(factory, {0, 0, 9, 9}), pattern);
    bool changed = false;
    fixer->transform(path, changed);
    // The path now strokes with a new pattern whose cell has lost the hidden group, while the
    // original cell still has it.
    EXPECT_EQ(outline(*dynamicCast<IDOMTilingPatternBrush>(path->getStroke())->getVisual()), "()");
    EXPECT_EQ(outline(*cell), "((*))");
}

TEST_F(OptionalContentFixer, theFirstVisibleAlternateReplacesAHiddenImage) {
    shared_ptr<IDOMImage> image;
    // The search is used for its side effect: it keeps the image of a path's fill and stops as
    // soon as it has one.
    containsNode(*openVariedPDF()->getPage(0)->getContent(), [&](IDOMNode& node) {
        auto* path = dynamic_cast<IDOMPathNode*>(&node);
        if (const auto brush = dynamicCast<IDOMImageBrush>(path ? path->getFill() : nullptr))
            image = brush->getImageSource();
        return bool(image);
    });
    const auto layer = [](const auto& group) { return IOptionalContentDetails::create({group->getReference()}); };
    // The width of the viewbox serves as a label that tells the brushes apart in the result.
    const auto brushOfWidth = [&](double width) {
        return IDOMImageBrush::create(factory, image, {0, 0, width, 1}, {0, 0, 1, 1});
    };
    const shared_ptr<IDOMImageBrush> base = brushOfWidth(1);
    base->setOptionalContent(layer(off));
    // The first alternate is hidden and the second has no layer, so it is hidden with the base.
    // That leaves the third, of width 3.
    base->setAlternateImages({IDOMPDFAlternateImage::create(factory, brushOfWidth(2), false, layer(off)),
                              IDOMPDFAlternateImage::create(factory, brushOfWidth(4), true, nullptr),
                              IDOMPDFAlternateImage::create(factory, brushOfWidth(3), false, layer(on))});
    // While alternates aren't resolved, a hidden base simply vanishes. The same brush is then
    // passed again, so the new setting must take effect on a brush that was already handled.
    EXPECT_EQ(fixer->transformBrush(base), nullptr);
    fixer->setResolveAlternateImages(true);
    EXPECT_EQ(dynamicCast<IDOMImageBrush>(fixer->transformBrush(base))->getViewbox().width, 3);
}

/*
 * Checks groups through their public interfaces: which content details they accept, what a refused
 * value leaves behind, what a canvas takes, in which order a walk reports nodes, and what outlines
 * drawn letters give. The tests build nodes with the fixture's factory and compare the error of a
 * refused call with the expected code. Several read the state back from a clone, so that one
 * assertion covers both the setter and the copy.
 */
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/documents/domtarget.h"
#include "dom/resources/domfonttype3.h"
#include "dom/domtest.h"

#include "common/libfont/glyphname.h"
#include "dom/nodes/contentdetails.h"

namespace DIZ {
namespace {

class GroupTest : public DOMTest {
protected:
    template<class T> shared_ptr<T> make(const CClassID& id) { return createInstance<T>(factory, id); }
    // cloneNode returns a plain IDOMNode, so the result is cast back to T. The factory is a
    // parameter because a static function can't reach the fixture's own.
    template<class T> static shared_ptr<T> copyOf(const shared_ptr<T>& node, IEDLClassFactory* factory) {
        return dynamicCast<T>(node->cloneNode(factory));
    }
};

class Marks : public DrunVexa::IMarkedContentDetails {
public:
    std::string getTag() const override { return "P"; }
    shared_ptr<DrunVexa::IPDFObject> getProperties() const override { return nullptr; }
    bool isPoint() const override { return false; }
};

TEST_F(GroupTest, aGroupIsMarkedOrInALayerNotBoth) {
    shared_ptr<IDOMGroup> group = IDOMGroup::create(factory);
    shared_ptr<DrunVexa::IMarkedContentDetails> marks = new CRCObjectSingle<Marks>;
    shared_ptr<DrunVexa::IOptionalContentDetails> layers = DrunVexa::IOptionalContentDetails::create({});
    group->setOptionalContentDetails(layers);
    EXPECT_EQ(errorOf([&] { group->setMarkedContentDetails(marks); }), errUndefined);
    // Null is accepted while the other kind is set, and must not clear it: the next line still
    // finds the layers.
    group->setMarkedContentDetails(nullptr);
    EXPECT_EQ(copyOf(group, factory)->getOptionalContentDetails(), layers);
    // The layers have to go first, or setting the marks would throw.
    group->setOptionalContentDetails(nullptr);
    group->setMarkedContentDetails(marks);
    EXPECT_EQ(errorOf([&] { group->setOptionalContentDetails(layers); }), errUndefined);
    EXPECT_EQ(copyOf(group, factory)->getMarkedContentDetails(), marks);

    // These groups refuse even null, so the refusal doesn't depend on the value.
    for (const CClassID& id : {classid::CDOMTransparencyGroup, classid::CDOMCanvas, classid::CDOMCharPathGroup}) {
        shared_ptr<IDOMGroup> other = make<IDOMGroup>(id);
        EXPECT_EQ(errorOf([&] { other->setOptionalContentDetails(layers); }), errUnsupported);
        EXPECT_EQ(errorOf([&] { other->setMarkedContentDetails(nullptr); }), errUnsupported);
        EXPECT_EQ(other->getOptionalContentDetails(), nullptr);
    }
}

TEST_F(GroupTest, refusedValuesChangeNothing) {
    // Opacity, blend mode, both flags and the transform differ from the defaults, so a copy that
    // fell back to a fresh record would be noticed.
    shared_ptr<IDOMTransparencyGroup> group = IDOMTransparencyGroup::create(
        factory, Matrix{2, 0, 0, 2, 0, 0}, nullptr, 0.5f, nullptr, eBlendLuminosity, nullptr, true, true);
    shared_ptr<IDOMCanvas> canvas = make<IDOMCanvas>(classid::CDOMCanvas);
    canvas->setOpacity(0.5f);
    // NAN fails both range comparisons, and is caught because setOpacity negates the test for the
    // valid range; a test for < 0 or > 1 would let it through.
    for (const shared_ptr<IDOMTransparencyGroup>& node : {group, shared_ptr<IDOMTransparencyGroup>(canvas)})
        for (float bad : {1.5f, -0.1f, NAN})
            EXPECT_EQ(errorOf([&] { node->setOpacity(bad); }), errBadArguments) << bad;
    EXPECT_EQ(errorOf([&] { group->setBlendMode(eBlendMode(17)); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { group->setBlendMode(eBlendMode(-1)); }), errBadArguments);

    shared_ptr<IDOMTransparencyGroup> copy = copyOf(group, factory);
    EXPECT_EQ(copy->getOpacity(), 0.5f);
    EXPECT_EQ(copy->getBlendMode(), eBlendLuminosity);
    EXPECT_TRUE(copy->getIsolated());
    EXPECT_TRUE(copy->getKnockout());
    EXPECT_EQ(copy->getRenderTransform(), (Matrix{2, 0, 0, 2, 0, 0}));

    // init reports a bad record by returning false, and must leave the node as it was: the opacity
    // stays 0.5 and doesn't become 2.
    IDOMTransparencyGroup::Data data;
    data.opacity = 2;
    EXPECT_FALSE(copy->init(&data));
    EXPECT_EQ(copy->getOpacity(), 0.5f);
    IDOMGroup::Data foreign;
    EXPECT_FALSE(copy->init(&foreign));
    // The same bad opacity makes create throw, and with a general creation error rather than
    // errBadArguments.
    EXPECT_EQ(errorOf([&] {
                  IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 2, nullptr, eBlendNormal, nullptr, false,
                                                false);
              }),
              errCreateDOMObject);
    EXPECT_EQ(errorOf([&] { IDOMGroup::create(nullptr); }), errBadArguments);
}

TEST_F(GroupTest, aCanvasAcceptsWhatItIsAnyway) {
    shared_ptr<IDOMCanvas> canvas = make<IDOMCanvas>(classid::CDOMCanvas);
    // These four calls stand outside errorOf, so a setter that throws on the canvas's fixed value
    // fails the test.
    canvas->setBlendMode(eBlendNormal);
    canvas->setIsolated(true);
    canvas->setKnockout(false);
    canvas->setColorSpace(nullptr);
    EXPECT_EQ(errorOf([&] { canvas->setBlendMode(eBlendMultiply); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { canvas->setIsolated(false); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { canvas->setKnockout(true); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { canvas->setEdgeMode(eEdgeMode(2)); }), errBadArguments);
    canvas->setEdgeMode(eEdgeAliased);
    canvas->setLanguage(u"de");
    canvas->setAutomationHelpText(u"help");
    canvas->setRenderingIntent(eIntentSaturation);
    shared_ptr<IDOMCanvas> copy = copyOf(canvas, factory);
    EXPECT_EQ(copy->getEdgeMode(), eEdgeAliased);
    EXPECT_EQ(copy->getLanguage(), u"de");
    EXPECT_EQ(copy->getAutomationHelpText(), u"help");
    EXPECT_EQ(copy->getRenderingIntent(), eIntentSaturation);
    EXPECT_EQ(copy->getBlackPointCompensation(), eBPCNone);
}

TEST_F(GroupTest, aWalkSeesWhatACharPathGroupHolds) {
    shared_ptr<IDOMCharPathGroup> group = make<IDOMCharPathGroup>(classid::CDOMCharPathGroup);
    shared_ptr<IDOMNode> clipped = IDOMGroup::create(factory), child = IDOMGroup::create(factory);
    group->setKind(IDOMCharPathGroup::eClipping);
    EXPECT_EQ(errorOf([&] { group->setClippedContent(group); }), errNode) << "a walk would have no end";
    group->setClippedContent(clipped);
    group->appendChild(child);
    CEDLVector<shared_ptr<IDOMNode>> seen;
    auto see = [&](const shared_ptr<IDOMNode>& node) {
        seen.push_back(node);
        return true;
    };
    group->walkTree(see, false, false);
    // The clipped content is attached rather than a child, and comes after its group but before
    // the children.
    EXPECT_EQ(seen, (CEDLVector<shared_ptr<IDOMNode>>{group, clipped, child}));
    // Clones share the attached content: this is the same node, not a copy.
    EXPECT_EQ(copyOf(group, factory)->getClippedContent(), clipped);
}

TEST_F(GroupTest, drawnLettersHaveNoOutlines) {
    const auto font = createInstance<IDOMType3Font>(factory, classid::CDOMType3Font);
    font->addGlyph(IDOMGlyph::createFromValues(factory, false, 1, 0, 0, 0, U"a", 0, nullptr, {0, 0, 1, 1}, false, 1));
    const shared_ptr<IDOMBrush> black = IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0));
    const auto group = make<IDOMCharPathGroup>(classid::CDOMCharPathGroup);
    group->appendChild(IDOMGlyphs::create(factory, u"a", 9, {0, 0}, black, font));
    EXPECT_TRUE(getOutlines(factory, *group, Matrix())->getBounds(true).isEmpty());
}

} // namespace
} // namespace DIZ

/*
 * Exercises path nodes through their public interface: how far bounds and shapes reach, how much
 * heap a path costs, and whether copies and look-alikes stay independent. Except for the two
 * memory tests, the tests start from a filled rectangle without a stroke and change it step by
 * step, so the expectations within a test build on each other and their order matters. The memory
 * tests build 5000 objects and divide the growth of the heap by that number.
 */
#include "dom/nodes/dompath.h"

#include "dom/paint/dombrush.h"
#include "dom/domclassid.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domimagebrush.h"
#include "dom/geometry/domshape.h"
#include "dom/domtest.h"

#include <malloc.h>

namespace DIZ {

namespace {

// Any brush will do.
class TestBrush : public IDOMBrush {
public:
    const CClassID& getClassID() const override { return m_id; }
    eBrushType getBrushType() const override { return eNullBrush; }
    float getOpacity() const override { return 1; }
    void setOpacity(float) override {}

private:
    CClassID m_id;
};

class PathTest : public DOMTest {
protected:
    // The path has a fill but no stroke; a test that needs one sets m_stroke itself.
    shared_ptr<IDOMPathNode> makeRect(const Rect& rect) {
        return IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, rect), m_fill);
    }
    shared_ptr<IDOMBrush> m_fill = new CRCObjectSingle<TestBrush>, m_stroke = new CRCObjectSingle<TestBrush>;
};

} // namespace

TEST_F(PathTest, boundsReachAsFarAsTheStroke) {
    auto path = makeRect({10, 10, 20, 20});
    EXPECT_EQ(path->getBounds(true, true), (Rect{10, 10, 20, 20}));
    path->setStrokeThickness(2);
    // Without a stroke brush the thickness counts for nothing.
    EXPECT_EQ(path->getBounds(true, true), (Rect{10, 10, 20, 20}));
    path->setStroke(m_stroke);
    path->setStrokeLineJoin(eJoinRound);
    // Round joins add the full thickness on each side: 10 - 2 = 8 and 20 + 2 * 2 = 24.
    EXPECT_EQ(path->getBounds(true, true), (Rect{8, 8, 24, 24}));
    path->setStrokeLineJoin(eJoinMiter); // half the limit of 10 times the thickness
    EXPECT_EQ(path->getBounds(true, true), (Rect{0, 0, 40, 40}));
    path->setClip(IDOMPathGeometry::createFromRect(factory, {0, 0, 15, 100}));
    path->setRenderTransform({2, 0, 0, 2, 1, 0});
    // The clip is applied before the transform: {0, 0, 40, 40} cut to a width of 15 is {0, 0, 15,
    // 40}, and scaling by 2 and moving by 1 makes that {1, 0, 30, 80}. With false as the first
    // argument the transform is left out.
    EXPECT_EQ(path->getBounds(true, true), (Rect{1, 0, 30, 80}));
    EXPECT_EQ(path->getBounds(false, true), (Rect{0, 0, 15, 40}));

    // A group's clip counts for what it holds.
    auto group = IDOMGroup::create(factory, Matrix(), IDOMPathGeometry::createFromRect(factory, {0, 0, 12, 12}));
    // The child spans 10 to 30 and the clip ends at 12, which leaves 2 in each direction.
    group->appendChild(makeRect({10, 10, 20, 20}));
    EXPECT_EQ(group->getBounds(true, true), (Rect{10, 10, 2, 2}));
}

// A plot may have a million paths, and XPS gives each coordinate ten digits.
TEST_F(PathTest, outlinesFromTextsTakeLittleMemory) {
    // The list gets its full size before the first measurement, so that its own storage isn't
    // counted.
    CEDLVector<shared_ptr<IDOMPathGeometry>> outlines(5000);
    const size_t before = mallinfo2().uordblks;
    for (uint32_t i = 0; i < outlines.size(); ++i) {
        CDOMPointsListPathGeometryData data;
        data.factory = factory;
        // One start and 12 curve points. As pairs of doubles, 13 points take 13 * 16 = 208 bytes,
        // so the limit of 224 below leaves 16 for everything else.
        for (uint32_t j = 0; j < 13; ++j)
            data.elements.append(j ? eCurveTo : eMoveTo, true, {(2055024537. + 1234567. * j) / 1e9, (i + 7.) / 1e9});
        outlines[i] = createPointsListGeometry(data);
    }
    if (before) // The sanitizers bring their own memory.
        EXPECT_LT((mallinfo2().uordblks - before) / outlines.size(), 224u);
}

TEST_F(PathTest, similarPathsTakeLittleMemoryAndChangeAlone) {
    const auto space = IDOMColorSpaceDeviceRGB::create(factory);
    // Each line has its own colour and position, while the transforms, dashes and line style are
    // the same for all 5000. The limit of 280 bytes below covers path, geometry and brush
    // together.
    const auto makeLine = [&](uint32_t i) {
        const float colour[] = {0, 0.5f, float(i) / 5000};
        const auto brush = IDOMSolidColorBrush::createFromValues(factory, space, 1, colour);
        CDOMPointsListPathGeometryData data;
        data.factory = factory;
        data.transform = {0.24, 0, 0, 0.24, 7, 8};
        data.elements.reserve(3);
        data.elements.append(eMoveTo, true, {i + 0.5, 3});
        data.elements.append(eLineTo, true, {i + 9.25, 4});
        data.elements.append(eEndPath, true, {});
        auto geometry = createPointsListGeometry(data);
        auto path =
            IDOMPathNode::createStroked(factory, geometry, brush, {2, 0, 0, 2, 5, 6}, nullptr, 0.7, 4, eJoinRound,
                                        eCapRound, eCapRound, eCapRound, eMiterBeveled, 1, {3, 2}, true);
        path->setRenderingIntent(eIntentPerceptual);
        return path;
    };
    CEDLVector<shared_ptr<IDOMPathNode>> paths(5000);
    const size_t before = mallinfo2().uordblks;
    for (uint32_t i = 0; i < paths.size(); ++i)
        paths[i] = makeLine(i);
    if (before)
        EXPECT_LT((mallinfo2().uordblks - before) / paths.size(), 280u);

    // Two neighbours made with the same settings: whatever is changed on the first must leave the
    // second as makeLine built it.
    IDOMPathNode &changed = *paths[1], &other = *paths[2];
    changed.setStrokeThickness(9);
    changed.addStrokeDash(8);
    changed.setRenderTransform(Matrix());
    changed.getGeometry()->setTransform(Matrix());
    changed.setRenderingIntent(eIntentNone);
    // The 3 and 2 from makeLine, and the 8 added above.
    EXPECT_EQ(changed.getStrokeDashCount(), 3u);
    // The comparison is exact, so a thickness that went through a float would fail here.
    EXPECT_EQ(other.getStrokeThickness(), 0.7);
    EXPECT_EQ(other.getStrokeDashArray(), (CEDLVector<double>{3, 2}));
    EXPECT_EQ(other.getRenderTransform(), (Matrix{2, 0, 0, 2, 5, 6}));
    EXPECT_EQ(other.getGeometry()->getTransform(), (Matrix{0.24, 0, 0, 0.24, 7, 8}));
    EXPECT_EQ(other.getRenderingIntent(), eIntentPerceptual);
}

// Copies share what is rarely set, until one of them changes it.
TEST_F(PathTest, copiesGoTheirOwnWay) {
    auto path = makeRect({0, 0, 1, 1});
    path->setStrokeDashArray({1, 2});
    path->setOpacity(0.5f);
    path->setLanguage(u"de");
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(path->clone(copy, factory));
    auto other = dynamicCast<IDOMPathNode>(copy);
    // The copy now has the dashes 1, 2, 3, while the original must keep 1, 2.
    other->addStrokeDash(3);
    other->setOpacity(0.25f);
    EXPECT_EQ(path->getStrokeDashCount(), 2u);
    EXPECT_EQ(other->getStrokeDashCount(), 3u);
    EXPECT_EQ(path->getOpacity(), 0.5f);
    // Attributes that weren't touched must survive the change of others.
    EXPECT_EQ(other->getLanguage(), u"de");
    // The outline isn't cloned: both paths refer to one geometry object.
    EXPECT_EQ(other->getGeometry(), path->getGeometry());
    other->clearStrokeDashArray();
    EXPECT_EQ(other->getStrokeDashCount(), 0u);
    EXPECT_EQ(path->getStrokeDashCount(), 2u);
}

TEST_F(PathTest, refusedValuesChangeNothing) {
    auto path = makeRect({0, 0, 1, 1});
    EXPECT_EQ(errorOf([&] { path->setOpacity(1.5f); }), 16);
    // NAN compares false with everything, so a check such as value < 0 || value > 1 would let it
    // through.
    EXPECT_EQ(errorOf([&] { path->setOpacity(NAN); }), 16);
    EXPECT_EQ(errorOf([&] { path->setBlendMode(eBlendMode(99)); }), 16);
    EXPECT_EQ(errorOf([&] { path->setEdgeMode(eEdgeMode(2)); }), 16);
    EXPECT_EQ(path->getOpacity(), 1);
    EXPECT_EQ(path->getBlendMode(), eBlendNormal);
}

TEST_F(PathTest, fillAndStrokeComeApart) {
    auto path = makeRect({0, 0, 10, 10});
    // With no stroke there is nothing to separate, and the path itself comes back.
    EXPECT_EQ(path->splitFillAndStroke(factory), path);
    path->setStroke(m_stroke);
    path->setOpacity(0.5f);
    path->setRenderTransform({1, 0, 0, 1, 7, 0});
    auto container = path->splitFillAndStroke(factory);
    EXPECT_EQ(container->getNodeType(), eNodeCanvas); // it takes over the opacity
    auto fill = dynamicCast<IDOMPathNode>(container->getFirstChild());
    auto stroke = dynamicCast<IDOMPathNode>(container->getLastChild());
    ASSERT_TRUE(fill && stroke && fill != stroke);
    EXPECT_TRUE(fill->getFill() && !fill->getStroke() && !stroke->getFill() && stroke->getStroke());
    // The canvas carries the 0.5. Were it left on the parts as well, they would be painted at
    // 0.25.
    EXPECT_EQ(fill->getOpacity(), 1);
    // The shift by 7 must likewise act only once, be it on the container or on the parts.
    EXPECT_EQ(container->getBounds(true, false).x, path->getBounds(true, false).x);
}

TEST_F(PathTest, shapeIsWhatIsPainted) {
    auto path = makeRect({10, 10, 20, 20});
    // The shape is built anew with each call, so it shows the attributes set up to then. With
    // these arguments one path unit comes out as one device unit.
    auto device = [&] { return path->getShape(Matrix(), 96, factory)->getDeviceBounds(); };
    EXPECT_EQ(device().width, 20);
    path->setStroke(m_stroke);
    path->setStrokeThickness(4);
    // Unlike the bounds above, the shape reaches out by half the thickness: 10 - 4 / 2 = 8 and 20
    // + 4 = 24.
    EXPECT_EQ(device().x, 8);
    EXPECT_EQ(device().width, 24);
    path->setFill(nullptr); // a frame
    EXPECT_FALSE(path->getShape(Matrix(), 96, factory)->isRectangle());
    path->setClip(IDOMPathGeometry::createFromRect(factory, {0, 0, 10, 100}));
    // The frame starts at 8 and the clip ends at 10.
    EXPECT_EQ(device().width, 2);
    path->setStroke(nullptr);
    // Neither fill nor stroke is left, so nothing is painted even inside the clip.
    EXPECT_TRUE(path->getShape(Matrix(), 96, factory)->isEmpty());
}

} // namespace DIZ

/*
 * Checks how page rectangles become pixels, what the operations accept and return, and how a shape
 * turns into a geometry and an image. The fixture makes shapes from device rectangles, by default
 * at 96 pixels per inch, where one pixel is one page unit.
 */
#include "dom/geometry/domshape.h"

#include "common/support/drunshapes.h"
#include "dom/domclassid.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domimage.h"
#include "dom/domtest.h"

#include "common/libpack/imagecodec.h"
#include "controller/session.h"

namespace DIZ {

namespace {

class ShapeTest : public DOMTest {
protected:
    shared_ptr<IDOMShape> rect(int32_t x, int32_t y, int32_t width, int32_t height, float resolution = 96) {
        return IDOMShape::create(factory, CDOMIntRect{x, y, width, height}, resolution);
    }
};

} // namespace

// At 192 pixels per inch the second rectangle runs from 10 * 2 = 20 to 106 * 2 = 212, so it is 192
// wide. A width of 0 still covers a pixel, while a negative one gives an empty shape.
TEST_F(ShapeTest, rectanglesCoverThePixelsTheyTouch) {
    const struct {
        Rect rect;
        float resolution;
        CDOMIntRect device;
    } cases[] = {
        {{0, 0, 0.5, 0.5}, 96, {0, 0, 1, 1}},
        {{10, 10, 96, 48}, 192, {20, 20, 192, 96}},
        {{-0.5, 3, 0, 2}, 96, {-1, 3, 1, 2}},
        {{0, 0, -1, 5}, 96, {0, 0, -1, -1}},
    };
    for (const auto& c : cases) {
        CDOMIntRect device = IDOMShape::create(factory, c.rect, c.resolution)->getDeviceBounds();
        EXPECT_EQ(std::tie(device.x, device.y, device.width, device.height),
                  std::tie(c.device.x, c.device.y, c.device.width, c.device.height));
    }
}

TEST_F(ShapeTest, operationsCheckTheOtherShape) {
    auto a = rect(0, 0, 10, 10), coarse = rect(0, 0, 5, 5, 72);
    auto empty = createInstance<IDOMShape>(factory, classid::CDOMShape);
    EXPECT_TRUE(empty->isEmpty() && !empty->isRectangle());
    // Error 2 is errUndefined, for a shape that has no area itself, and 16 is errBadArguments, for
    // an unsuitable argument.
    EXPECT_EQ(errorOf([&] { empty->getBounds(); }), 2);
    EXPECT_EQ(errorOf([&] { empty->unionWith(a); }), 2);
    EXPECT_EQ(errorOf([&] { a->subtract(nullptr); }), 16);
    EXPECT_EQ(errorOf([&] { a->subtract(coarse); }), 16);
    EXPECT_EQ(errorOf([&] { a->subtract(empty); }), 16);
    EXPECT_FALSE(a->contains(coarse));
    EXPECT_TRUE(a->isRectangle());
    // The right edge would pass INT32_MAX. The failed move leaves the area alone, as the copy made
    // next shows when it is compared with the original square at the end.
    EXPECT_EQ(errorOf([&] { a->offset(INT32_MAX, 0); }), 2);

    // A copy keeps what it had.
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(a->clone(copy, factory));
    a->subtract(rect(2, 2, 3, 3));
    EXPECT_FALSE(a->isRectangle());
    EXPECT_TRUE(dynamicCast<IDOMShape>(copy)->isRectangle());
    EXPECT_TRUE(dynamicCast<IDOMShape>(copy)->contains(a));
    EXPECT_FALSE(a->equals(dynamicCast<IDOMShape>(copy)));
    // This is the same figure built at its destination: the hole at (2, 2) moves by (7, -1) to (9,
    // 1).
    const auto moved = rect(7, -1, 10, 10);
    moved->subtract(rect(9, 1, 3, 3));
    a->offset(7, -1);
    EXPECT_TRUE(a->equals(moved));
    EXPECT_TRUE(dynamicCast<IDOMShape>(copy)->equals(rect(0, 0, 10, 10)));
    // Here a shape is its own operand, which works only because no operation locks both sides at
    // once.
    a->unionWith(a);
    a->subtract(a);
    EXPECT_TRUE(a->isEmpty());
}

TEST_F(ShapeTest, becomesAGeometryInPageUnits) {
    auto geometry = rect(0, 0, 10, 1, 192)->getPathGeometry(factory);
    EXPECT_EQ(geometry->getBounds(true), (Rect{0, 0, 5, 0.5}));
    auto shape = rect(0, 0, 10, 10);
    // The hole splits the square into three bands, the middle one with two spans, so the geometry
    // has four rectangles that must give back the same pixels.
    shape->subtract(rect(4, 4, 2, 2));
    EXPECT_TRUE(shape->getPathGeometry(factory)->getShape(factory, Matrix(), 96)->equals(shape));
    shape->subtract(shape);
    EXPECT_EQ(shape->getPathGeometry(factory)->getNumFigures(), 0u);
}

// Black where covered, row by row.
TEST_F(ShapeTest, becomesAnImage) {
    shared_ptr<ISession> session = new CRCObjectSingle<CSession>;
    session->setFactory(factory);
    // Counted from the left edge at 10, the middle row is left covered from 0 to 3, 6 to 9 and 18
    // to 20.
    auto shape = rect(10, 10, 20, 3);
    shape->subtract(rect(13, 11, 3, 1));
    shape->subtract(rect(19, 11, 9, 1));
    auto frame = shape->createImage(session, false)->getImageFrame(factory);
    EXPECT_EQ(frame->getHeight(), 3u);
    std::vector<uint8_t> row(frame->getRowBytes());
    frame->readScanLine(row.data(), row.size());
    // Twenty pixels fill two and a half bytes, so the mask leaves out the four unused bits.
    EXPECT_EQ(row[0] | row[1] | (row[2] & 0xf0), 0);
    frame->readScanLine(row.data(), row.size());
    EXPECT_EQ(row[0], 0x1c);
    EXPECT_EQ(row[1], 0x7f);
    EXPECT_EQ(row[2] & 0xf0, 0xc0);
}

} // namespace DIZ

/*
 * Tests path geometries from the stored elements up to the figures, bounds, shapes and hashes
 * worked out from them. Outlines come in through parse, which runs the text parser, or through
 * fromElements, which puts raw elements straight into a geometry, so that lists no builder would
 * make can be tried too. Results are mostly compared as text: textOf shows the stored elements,
 * figuresOf the figures made from them. Errors are expected as bare numbers, such as 512 for a
 * path that can't be read, 2 for drawing without a current point and 513 for a change to something
 * immutable.
 */
#include "dom/geometry/domgeometry.h"

#include "dom/domclassid.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometrybuilder.h"
#include "dom/geometry/domshape.h"
#include "dom/domtest.h"
#include "dom/sharedvalue.h"

#include <random>

namespace DIZ {

namespace {

class GeometryTest : public DOMTest {
protected:
    shared_ptr<IDOMPathGeometry> parse(const char* text) {
        return IDOMPathGeometry::createFromAbbreviatedString(factory, text);
    }
    // Adds no end element and checks nothing, so a test gets the very list it wrote, even a
    // malformed one.
    shared_ptr<IDOMPathGeometry> fromElements(std::initializer_list<CDOMPointsListElement> elements,
                                              bool dropEmptyFigures = false) {
        CDOMPointsListPathGeometryData data;
        data.factory = factory;
        data.dropEmptyFigures = dropEmptyFigures;
        for (const CDOMPointsListElement& element : elements)
            data.elements.append(element);
        return createPointsListGeometry(data);
    }
};

// Elements as letters with their points: M L C Q A Z, small where they aren't stroked.
std::string textOf(const IDOMPathGeometry& geometry) {
    std::string text;
    const CDOMPointsList elements = getPointsList(geometry)->elements;
    for (uint32_t i = 0; i < elements.size(); ++i) {
        char part[64];
        const Point& p = elements.point(i);
        // The letters follow the values of the element kinds: 0 gives M, 5 gives A, 6 gives E.
        // Adding 32 turns an ASCII capital into its small letter, so an unstroked line shows as l.
        // On a close the flag says whether the figure is really closed, and z marks an open end.
        std::snprintf(part, sizeof part, "%c%g,%g ", "MZLCQAE"[elements.kind(i)] + (elements.flag(i) ? 0 : 32), p.x,
                      p.y);
        text += part;
    }
    return text;
}

// What the figures hold, in the same way.
std::string figuresOf(const IDOMPathGeometry& geometry) {
    std::string text;
    char part[64];
    auto add = [&](char kind, const Point& p) {
        std::snprintf(part, sizeof part, "%c%g,%g ", kind, p.x, p.y);
        text += part;
    };
    for (const shared_ptr<IDOMPathFigure>& figure : geometry.getFigures()) {
        add('M', figure->getStartPoint());
        for (const shared_ptr<IDOMPathSegment>& segment : figure->getSegments()) {
            char kind = "?ALCQ"[segment->getSegmentType()] + (segment->isStroked() ? 0 : 32);
            // Brackets show where segments part: two lines in one segment print as (L0,5 L10,5 ),
            // in two segments as (L0,5 )(L10,5 ).
            text += "(";
            // Segments caught by neither cast, such as arcs, show just their end point, so radii
            // and flags have to be checked apart.
            if (auto line = dynamicCast<IDOMPolyLineSegment>(segment))
                for (const Point& p : line->getPoints())
                    add(kind, p);
            else if (auto curve = dynamicCast<IDOMPolyBezierSegment>(segment))
                for (const Point& p : curve->getPoints())
                    add(kind, p);
            else
                add(kind, segment->getEndPoint());
            text += ")";
        }
        text += figure->isClosed() ? "Z " : "";
    }
    return text;
}

} // namespace

// Coordinates that fit into floats take half the room, until one comes that doesn't.
TEST(PointsList, keepsEachPointExactly) {
    const Point narrow{0.5, -0.0}, wide{0.1, 1e300};
    // firstWide is the index of the one point that needs doubles: 0.1 has no exact float and 1e300
    // is beyond the float range. With 9, past the last index, the list stays narrow throughout.
    for (uint32_t firstWide = 0; firstWide <= 9; ++firstWide) {
        CDOMPointsList list, half;
        const auto pointAt = [&](uint32_t i) { return i == firstWide ? wide : Point{narrow.x + i, narrow.y}; };
        for (uint32_t i = 0; i < 9; ++i) {
            list.append(i ? eLineTo : eMoveTo, i % 2, pointAt(i));
            if (i == 4)
                half = list;
        }
        // The copy was taken at five elements. If firstWide is above 4 it holds only narrow
        // points, so this call is what widens it. The loop below also finds out whether the change
        // leaked into list.
        half.setPoint(0, wide);
        EXPECT_EQ(half.size(), 5u);
        EXPECT_EQ(half.point(0), wide);
        for (uint32_t i = 0; i < list.size(); ++i) {
            EXPECT_EQ(list.point(i), pointAt(i)) << firstWide;
            EXPECT_EQ(list.kind(i), i ? eLineTo : eMoveTo);
            EXPECT_EQ(list.flag(i), i % 2 != 0);
            if (i > 0 && i < 5)
                EXPECT_EQ(half.point(i), pointAt(i)) << firstWide;
        }
        // -0.0 == 0.0 is true, so the comparisons above would miss a lost sign. Index 1 is looked
        // at unless it holds the wide point, and then index 2.
        EXPECT_TRUE(std::signbit(list.point(firstWide == 1 ? 2 : 1).y));
    }
}

// Short outlines that begin with a move are packed, and others aren't.
TEST_F(GeometryTest, elementsStayAsTheyAreInGeometriesOfAnyLength) {
    std::mt19937 random(1);
    // The values in floats survive a trip through float, while 0.1 or 2.055024537 don't. In the
    // other two sets -0.0 stands near the end, so it turns up only when all nine values are in
    // play.
    const double floats[] = {0, -0.0, 100, 100.25, 101.5, 4000.125f, -7, 1e30f, 1e-30f},
                 doubles[] = {0, 0.1, 100.25, 99.0123, -7.1, 900.3, 99.01234, -0.0, 1e30},
                 tenDigits[] = {0,           2.055024537, 0.05507878264, -1.980023641, 140.1234567,
                                9000.123456, 1. / 3,      2e4,           -0.0};
    for (const double* coordinates : {floats, doubles, tenDigits})
        for (const size_t differentOnes : {3, 5, 7, 9})
            for (uint32_t count = 1; count < 70; ++count) {
                CDOMPointsListPathGeometryData data;
                data.factory = factory;
                const auto coordinate = [&] { return coordinates[random() % differentOnes]; };
                // True seven times in eight. Otherwise the first element gets a random kind, which
                // may still turn out to be a move.
                const bool beginsWithMove = random() % 8;
                // The random kinds stop short of eArcTo and come without regard to how many points
                // a curve needs: the list must come back as given whether or not it makes sense as
                // a path.
                for (uint32_t i = 0; i < count; ++i)
                    if (i == 0 && beginsWithMove)
                        data.elements.append(eMoveTo, true, {coordinate(), coordinate()});
                    else
                        data.elements.append(eElementKind(random() % eArcTo), random() % 2,
                                             {coordinate(), coordinate()});
                const CDOMPointsList elements = getPointsList(*createPointsListGeometry(data))->elements;
                ASSERT_EQ(elements.size(), count);
                for (uint32_t i = 0; i < count; ++i) {
                    const CDOMPointsListElement found = elements[i], given = data.elements[i];
                    ASSERT_EQ(found.kind, given.kind);
                    ASSERT_EQ(found.flag, given.flag);
                    // By bits, as == would take -0.0 for 0.
                    ASSERT_TRUE(CEqualBits()(found.point, given.point)) << given.point.x << ", " << given.point.y;
                }
            }
}

TEST_F(GeometryTest, abbreviatedSyntax) {
    // An error of 0, the default, means that the text must parse and give these elements. The
    // codes tell failures apart: "m" lacks its point and can't be read, 512, while "m 1,1" reads
    // well but has no current point to count from, 2.
    const struct {
        const char *text, *elements;
        int32_t error = 0;
    } cases[] = {
        {"F1 M 0,0 L 10,0 10,10 0,10 Z", "M0,0 L10,0 L10,10 L0,10 Z0,0 E0,0 "},
        {"M 10,10 l 5,0 0,5 z", "M10,10 L15,10 L15,15 Z10,10 E0,0 "},
        {"m", "", 512},
        {"m 1,1", "", 2},
        {"L 1,1", "", 2},
        {"M 0,0 C 1,1 2,1 3,0 S 5,-1 6,0", "M0,0 C1,1 C2,1 C3,0 C4,-1 C5,-1 C6,0 E0,0 "},
        {"M 1,1 c 1,1 2,1 3,0 s 2,-1 3,0", "M1,1 C2,2 C3,2 C4,1 C5,0 C6,0 C7,1 E0,0 "},
        {"M 0,0 Q 1,1 2,0 S 3,1 4,0", "M0,0 Q1,1 Q2,0 C2,0 C3,1 C4,0 E0,0 "},
        {"M1,1a 10,5 0 1 0 20,0", "M1,1 A10,5 A0,2 A21,1 E0,0 "},
        {"M 1,2 3 ,4H7v-1.5e1", "M3,4 L7,4 L7,-11 E0,0 "},
        {"", "E0,0 "},
        {" \n", "E0,0 "},
        {"M 0,0 F 1", "", 512},
        {"10,10", "", 512},
        {"M 0,0 L 1;2", "", 512},
        {"M 0,0 L x,1", "", 512},
        {"M 0,0 A 1,1 0 2 0 5,5", "", 512},
        {"M 0,0 A 1,-1 0 1 0 5,5", "", 512},
        {"M 0,0 L 1,1 Z 5", "", 512},
        {"M 0,0 L 1,1 Z L 2,2", "M0,0 L1,1 Z0,0 L2,2 E0,0 "},
    };
    // In "M 1,1 c 1,1 2,1 3,0 s 2,-1 3,0" the first curve ends at 4,1 with its second control
    // point at 3,2, so s begins with the mirror image 5,0. After Q nothing is mirrored, and the
    // current point 2,0 serves instead. In "M 1,2 3 ,4" the second pair is a further move, which
    // replaces the first.
    for (const auto& c : cases) {
        if (c.error)
            EXPECT_EQ(errorOf([&] { parse(c.text); }), c.error) << c.text;
        else
            EXPECT_EQ(textOf(*parse(c.text)), c.elements) << c.text;
    }
    EXPECT_EQ(parse("F 1 M 0,0 L 1,1")->getFillRule(), eFillNonZero);
    EXPECT_EQ(parse("M 0,0 L 1,1")->getFillRule(), eFillEvenOdd);
}

TEST_F(GeometryTest, buildersGoOnAfterAGeometry) {
    auto builder = IDOMPathGeometryBuilder::create();
    // No move has come yet: closing reports that as 2, asking for the subpath's start as 512.
    EXPECT_EQ(errorOf([&] { builder->close(true); }), 2);
    EXPECT_EQ(errorOf([&] { builder->getLastSubpathStart(); }), 512);
    builder->moveTo({0, 0}, true);
    builder->moveTo({5, 5}, true); // replaces the move before it
    builder->lineTo({5, 5}, false, false);
    // This geometry must keep its elements while the builder goes on, so its text is compared only
    // after more has been drawn.
    auto first = builder->createGeometry(factory, eFillNonZero);
    // An open end, shown as z. It takes the current point back to 5,5, which is why the relative
    // arc below ends at 6,5.
    builder->close(false);
    builder->close(true); // closed already
    // One call leaves three elements: the radii, the rotation 30 with flags 3 for large and
    // clockwise, and the end.
    builder->arcTo({1, 2}, 30, true, eSweepClockwise, {1, 0}, false, true);
    EXPECT_EQ(textOf(*first), "M5,5 l10,10 E0,0 ");
    EXPECT_EQ(textOf(*builder->createGeometry(factory, eFillNonZero)), "M5,5 l10,10 z5,5 A1,2 A30,3 A6,5 E0,0 ");
}

TEST_F(GeometryTest, pointsListsMakeFiguresOnDemand) {
    // Figures stop at an end element: the arc case has a line to 8,8 behind it that must not show
    // up.
    constexpr CDOMPointsListElement end{eEndPath, true, {}};
    // A change of stroking starts a new segment, so the three lines of the first case make three
    // pairs of brackets. A move followed by another move gives a figure without segments, unless
    // dropEmpty is set.
    const struct {
        std::initializer_list<CDOMPointsListElement> elements;
        const char* figures;
        uint32_t count;
        bool dropEmpty = false;
    } cases[] = {
        {{{eMoveTo, true, {0, 0}},
          {eLineTo, true, {10, 0}},
          {eLineTo, false, {10, 10}},
          {eLineTo, true, {0, 10}},
          {eClosePath, true, {0, 0}},
          end},
         "M0,0 (L10,0 )(l10,10 )(L0,10 )Z ",
         1},
        // An open end goes back unseen, and what follows starts there.
        {{{eMoveTo, true, {1, 1}}, {eLineTo, true, {2, 2}}, {eClosePath, false, {1, 1}}, {eLineTo, true, {3, 3}}},
         "M1,1 (L2,2 )(l1,1 )M1,1 (L3,3 )",
         2},
        {{{eMoveTo, true, {0, 0}}, {eMoveTo, true, {5, 5}}, {eLineTo, true, {6, 6}}}, "M0,0 M5,5 (L6,6 )", 2},
        {{{eMoveTo, true, {0, 0}}, {eMoveTo, true, {5, 5}}, {eLineTo, true, {6, 6}}}, "M5,5 (L6,6 )", 1, true},
        {{{eMoveTo, true, {0, 0}},
          {eArcTo, true, {50, 25}},
          {eArcTo, true, {30, 3}},
          {eArcTo, true, {100, 0}},
          {eLineTo, true, {7, 7}},
          end,
          {eLineTo, true, {8, 8}}},
         "M0,0 (A100,0 )(L7,7 )",
         1},
        {{}, "", 0},
    };
    for (const auto& c : cases) {
        auto geometry = fromElements(c.elements, c.dropEmpty);
        EXPECT_EQ(figuresOf(*geometry), c.figures);
        EXPECT_EQ(geometry->getNumFigures(), c.count) << c.figures;
    }
    // Index 4 is the case with the arc, so a case put in before it has to change this number.
    auto arc = dynamicCast<IDOMArcSegment>(fromElements(cases[4].elements)->getFigures()[0]->getSegments()[0]);
    EXPECT_TRUE(arc->isLargeArc() && arc->getSweepDirection() == eSweepClockwise && arc->getRotationAngle() == 30);

    // Bad lists are accepted; who asks for their figures or shape is told.
    const std::initializer_list<CDOMPointsListElement> bad[] = {
        {{eLineTo, true, {1, 1}}},
        {{eMoveTo, true, {0, 0}}, {eCurveTo, true, {1, 1}}, {eCurveTo, true, {1, 1}}},
        {{eMoveTo, true, {0, 0}}, {eQuadTo, true, {1, 1}}, {eLineTo, true, {1, 1}}},
        {{eMoveTo, true, {0, 0}}, {eArcTo, true, {-1, 1}}, {eArcTo, true, {0, 0}}, {eArcTo, true, {1, 1}}},
    };
    // In turn: no move at the start, a curve with two of its three elements, a quadratic curve
    // with one of its two, and an arc with a negative radius. Asking for a shape fails with a
    // number of its own, 99, while getBounds still gives an area.
    for (const auto& elements : bad) {
        auto geometry = fromElements(elements);
        EXPECT_EQ(errorOf([&] { geometry->getFigures(); }), 512);
        EXPECT_EQ(errorOf([&] { geometry->getShape(factory, Matrix(), 96); }), 99);
        EXPECT_EQ(errorOf([&] { geometry->flatten(factory, Matrix(), 96); }), 512);
        EXPECT_FALSE(geometry->getBounds(true).isEmpty());
    }
}

// The compact geometry and its expanded form say the same.
TEST_F(GeometryTest, compactAndExpandedAgree) {
    // Rectangles drawn both ways round, the second led back to its start by a line in place of Z;
    // one that misses by a unit at 11,50; a mix of curves; and two figures.
    const char* paths[] = {
        "M 10,20 L 30,20 30,50 10,50 Z",       "M 10,20 L 10,50 30,50 30,20 10,20",
        "M 10,20 L 30,20 30,50 11,50 Z",       "M 0,0 C 10,10 20,10 30,0 Q 15,-20 0,0 A 40,20 30 1 1 50,50 Z",
        "M 0,0 L 5,5 Z M 20,20 L 30,30 20,30",
    };
    // The second swaps the axes and scales them, which keeps rectangles parallel to the axes. The
    // third turns by about 37 degrees, with 0.8 and 0.6 as cosine and sine, which doesn't.
    const Matrix transforms[] = {{}, {0, 2, 3, 0, 5, 6}, {0.8, 0.6, -0.6, 0.8, 1, 2}};
    // Sets the transform on the geometry it is given, so each call gets a new one. Expanding comes
    // afterwards and has to carry the transform along.
    auto check = [&](IDOMPathGeometry& compact, const Matrix& transform, const std::string& what) {
        compact.setTransform(transform);
        auto full = compact.getExpandedGeometry(factory);
        EXPECT_TRUE(compact.isCompact() && !full->isCompact());
        Rect a = compact.getBounds(true), b = full->getBounds(true);
        // The full geometry transforms its bounds, the list its points: they can only be tighter.
        EXPECT_TRUE(a.x >= b.x - 1e-9 && a.y >= b.y - 1e-9 && a.x + a.width <= b.x + b.width + 1e-9 &&
                    a.y + a.height <= b.y + b.height + 1e-9)
            << what;
        Point corners[4];
        bool horizontal[2], closed[2];
        // The compact answers come first in the arrays, the expanded ones behind them: corners 0
        // and 1 go against 2 and 3.
        bool isRect = compact.isRectangle(corners[0], corners[1], horizontal[0], closed[0]);
        EXPECT_EQ(full->isRectangle(corners[2], corners[3], horizontal[1], closed[1]), isRect) << what;
        if (isRect)
            EXPECT_TRUE(corners[0] == corners[2] && corners[1] == corners[3] && horizontal[0] == horizontal[1] &&
                        closed[0] == closed[1])
                << what;
        auto shape = compact.getShape(factory, Matrix(), 96);
        EXPECT_TRUE(shape->equals(full->getShape(factory, Matrix(), 96))) << what;
        // Within a pixel of the flattened one.
        auto flat = compact.flatten(factory, Matrix(), 96), fullFlat = full->flatten(factory, Matrix(), 96);
        EXPECT_TRUE(flat->getShape(factory, Matrix(), 96)->equals(fullFlat->getShape(factory, Matrix(), 96))) << what;
    };
    for (const char* path : paths)
        for (const Matrix& transform : transforms)
            check(*parse(path), transform, path);
    // Callers may leave out the point of a close: the next curve begins where the figure did all the same.
    for (const Matrix& transform : transforms)
        check(*fromElements({{eMoveTo, true, {20, 20}},
                             {eLineTo, true, {30, 20}},
                             {eClosePath, true, {}},
                             {eCurveTo, true, {20, 40}},
                             {eCurveTo, true, {40, 40}},
                             {eCurveTo, true, {40, 20}}}),
              transform, "a curve behind a close");
    for (bool closed : {false, true})
        for (const Matrix& transform : transforms)
            check(*IDOMPathGeometry::createFromRect(factory, {1, 2, 30, 40}, closed), transform, "rectangle");
}

TEST_F(GeometryTest, clonesOfFiguresCanBeEdited) {
    // Not closed, so the list itself leads back: the last line ends at 0,0 and no Z follows.
    auto rect = IDOMPathGeometry::createFromRect(factory, {0, 0, 10, 5}, false);
    EXPECT_EQ(figuresOf(*rect), "M0,0 (L0,5 L10,5 L10,0 L0,0 )");
    EXPECT_EQ(rect->getFillRule(), eFillNonZero);
    EXPECT_EQ(errorOf([&] { rect->addFigure(nullptr); }), 513);
    auto figure = rect->getFigures()[0];
    // Figures and segments taken from the compact geometry refuse changes; the expanded geometry
    // below accepts them.
    EXPECT_EQ(errorOf([&] { figure->setClosed(true); }), 513);
    EXPECT_EQ(errorOf([&] { dynamicCast<IDOMPolyLineSegment>(figure->getSegments()[0])->addPoint({1, 1}); }), 513);

    EXPECT_TRUE(figure->isImmutable() && figure->getSegments()[0]->isImmutable());

    auto full = rect->getExpandedGeometry(factory);
    EXPECT_EQ(full->getExpandedGeometry(factory), full);
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(full->clone(copy, factory));
    // The clone was made before this. If it shared figures or segments with full, the new point
    // would stretch its bounds as well, from 10 by 5 to 20 by 20.
    dynamicCast<IDOMPolyLineSegment>(full->getFigures()[0]->getSegments()[0])->addPoint({20, 20});
    EXPECT_EQ(full->getBounds(true), (Rect{0, 0, 20, 20}));
    EXPECT_EQ(dynamicCast<IDOMPathGeometry>(copy)->getBounds(true), (Rect{0, 0, 10, 5}));
    const auto line = dynamicCast<IDOMPolyLineSegment>(full->getFigures()[0]->getSegments()[0]);
    line->clearPoints();
    line->setStroked(false);
    line->addPoint({1, 1});
    EXPECT_EQ(figuresOf(*full), "M0,0 (l1,1 )");
    full->getFigures()[0]->clearSegments();
    EXPECT_EQ(figuresOf(*full), "M0,0 ");
    full->clearFigures();
    EXPECT_EQ(full->getNumFigures(), 0u);
}

TEST_F(GeometryTest, geometriesLoseTheirArcsOnRequest) {
    const auto list = parse("M 0,0 A 5,5 0 0 1 10,0 Q 15,5 20,0 Z");
    // Equal shapes show that the outline stayed the same when C took the place of A and Q.
    const auto simple = list->convertToSimpleSegments(factory, true, true);
    const std::string figures = figuresOf(*simple);
    EXPECT_EQ(figures.find_first_of("AQ"), figures.npos) << figures;
    EXPECT_NE(figures.find('C'), figures.npos) << figures;
    EXPECT_TRUE(simple->getShape(factory, Matrix(), 96)->equals(list->getShape(factory, Matrix(), 96)));
    const auto rect = IDOMPathGeometry::createFromRect(factory, {0, 0, 10, 5});
    // There are only lines here, so nothing needs converting and the same object comes back.
    EXPECT_EQ(rect->convertToSimpleSegments(factory, true, true), rect);
}

TEST_F(GeometryTest, segmentsCheckTheirPoints) {
    auto curve = IDOMPolyBezierSegment::create(factory, true, {{0, 10}, {10, 10}, {10, 0}});
    // The curve itself rises only to 7.5, at its middle: 10 * (3/8 + 3/8).
    EXPECT_EQ(curve->getBounds({0, 0}), (Rect{0, 0, 10, 10})); // with control points
    // Cubic curves take their points in threes. A fourth is accepted here, and the count is
    // checked when the points are read.
    curve->addPoint({1, 1});
    EXPECT_EQ(errorOf([&] { curve->getPoints(); }), 512);
    EXPECT_EQ(errorOf([&] { IDOMPolyQuadraticBezierSegment::create(factory, true, {{0, 0}}); }), 16);
    EXPECT_EQ(errorOf([&] { IDOMPolyLineSegment::create(factory, true)->getEndPoint(); }), 512);

    // The y radius of -5 is accepted by create; reading it is what fails.
    auto arc = IDOMArcSegment::create(factory, true, {10, 0}, 0, -5, 0, false, eSweepClockwise);
    EXPECT_EQ(errorOf([&] { arc->getYRadius(); }), 512);
    arc->setYRadius(5);
    // An x radius of 0 leaves a straight line from 0,0 to 10,0, so the bounds have no height and
    // the simple form is a line.
    EXPECT_EQ(arc->getBounds({0, 0}), (Rect{0, 0, 10, 0}));
    EXPECT_EQ(arc->convertToSimpleSegment(factory, {0, 0})->getSegmentType(), eSegmentPolyLine);
    arc->setImmutable();
    // The argument is checked before immutability: -1 gives 16 even though the segment can't be
    // changed.
    EXPECT_EQ(errorOf([&] { arc->setXRadius(-1); }), 16);
    EXPECT_EQ(errorOf([&] { arc->setXRadius(1); }), 513);
}

TEST_F(GeometryTest, threeElementsMakeAnArc) {
    CDOMPointsList elements;
    for (const Point& point : {Point{50, 25}, {30, 3}, {100, 0}})
        elements.append(eArcTo, true, point);
    elements.append(eLineTo, true, {0, 0});
    const auto arc = IDOMArcSegment::create(factory, true, {0, 0}, 0, 0, 0, false, eSweepCounterclockwise);
    // The last argument decides the stroking: the elements have their flags set, yet the arc
    // becomes unstroked. Flags 3 must also turn the small counterclockwise arc into a large
    // clockwise one.
    EXPECT_TRUE(CDOMPointsListPathGeometryData::initArcSegment(0, elements, *arc, false));
    EXPECT_TRUE(arc->isLargeArc() && !arc->isStroked() && arc->getSweepDirection() == eSweepClockwise);
    EXPECT_EQ(arc->getPoint(), (Point{100, 0}));
    EXPECT_EQ(arc->getYRadius(), 25);
    EXPECT_EQ(arc->getRotationAngle(), 30);
    const CDebugTexts told;
    // Counted from 1, the third element is a line; counted from 2, only two are left. The two
    // messages are gathered one right behind the other.
    EXPECT_FALSE(CDOMPointsListPathGeometryData::initArcSegment(1, elements, *arc, false));
    EXPECT_FALSE(CDOMPointsListPathGeometryData::initArcSegment(2, elements, *arc, false));
    EXPECT_EQ(told.texts, "Expected three arctos - didn't get them!Too few elements for an arc!");
}

TEST_F(GeometryTest, hashesFollowTheContent) {
    auto hashOf = [](const shared_ptr<IDOMPathGeometry>& geometry) { return geometry->hashOrThrow(); };
    // The first two are parsed apart, so equal hashes can't come from a shared object. The third
    // differs in one coordinate, 11 for 10.
    auto a = parse("M 0,0 L 10,0 10,10 Z"), b = parse("M 0,0 L 10,0 10,10 Z"), c = parse("M 0,0 L 10,0 10,11 Z");
    EXPECT_EQ(hashOf(a), hashOf(b));
    EXPECT_NE(hashOf(a), hashOf(c));
    EXPECT_EQ(hashOf(a->getExpandedGeometry(factory)), hashOf(b->getExpandedGeometry(factory)));
    EXPECT_NE(hashOf(a->getExpandedGeometry(factory)), hashOf(c->getExpandedGeometry(factory)));
    // The transform counts as content: a shift by 5 changes the hash though the elements stay the
    // same.
    b->setTransform({1, 0, 0, 1, 5, 0});
    EXPECT_NE(hashOf(a), hashOf(b));
}

} // namespace DIZ

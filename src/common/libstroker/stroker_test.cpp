/*
 * Strokes paths and probes the resulting outlines at points, since the coverage of a pixel matters
 * more than how the outline is built. A probe goes through windingAround, where a result other
 * than 0 means painted under the non-zero rule. The expected answer comes from plain geometry,
 * from hand-picked points, or from a second outline of the same path that must agree. Where
 * agreement in coverage is not enough, linesIn compares edges exactly, and element counts show
 * that hidden or fine detail was left out. The random tests use fixed seeds, so a failing round
 * comes back on the next run.
 */
#include "common/libstroker/stroker.h"

#include "common/support/curves.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometrybuilder.h"
#include "dom/domtest.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"

#include <random>

namespace DIZ {

namespace {

class StrokerTest : public DOMTest {
protected:
    // The transform affects how finely curves are flattened and how wide a hairline is. It does
    // not move the result, so tests probe the outline in the coordinates of the path string,
    // whatever transform they pass.
    shared_ptr<IDOMPathGeometry> outlineOf(const char* path, const CStrokeStyle& style,
                                           const Matrix& transform = Matrix()) {
        return strokeGeometry(factory, *IDOMPathGeometry::createFromAbbreviatedString(factory, path), transform, style);
    }
};

// How often the outline winds around the point.
int windingAround(const IDOMPathGeometry& geometry, const Point& p) {
    // The elements are mapped by the geometry's own transform below, so the point is given in the
    // coordinates outside of it. linesIn compares unmapped points instead.
    CDOMPointsList elements = getSimpleElements(geometry, true);
    Matrix m = geometry.getTransform();
    int winding = 0;
    Point start, current;
    auto line = [&](const Point& to) {
        // Counts the edges that cross the horizontal line through p to the left of it. The
        // comparison is half open: a vertex at exactly p's height belongs to one side, so two
        // edges that meet there aren't counted twice. It also skips horizontal edges, which keeps
        // the division from having a zero divisor. In a square from 0 to 10 with p at (5,5), the
        // edge at x = 0 counts and the one at x = 10 doesn't, giving 1 or -1 by direction.
        if ((current.y <= p.y) != (to.y <= p.y) &&
            current.x + (p.y - current.y) * (to.x - current.x) / (to.y - current.y) < p.x)
            winding += current.y < to.y ? 1 : -1;
        current = to;
    };
    for (uint32_t i = 0; i < elements.size(); ++i) {
        Point point = m.map(elements.point(i));
        switch (elements.kind(i)) {
        case eMoveTo:
            // A fill closes open figures, so the previous one gets its missing edge before the
            // start moves. After eClosePath, current already equals start and this adds nothing.
            line(start);
            start = current = point;
            break;
        case eLineTo:
            line(point);
            break;
        case eCurveTo: {
            // The curve must copy current before flattening, because the callback moves current
            // with each point it receives. A curve takes three elements, two control points and
            // the end, hence the extra step of 2.
            Point curve[4] = {current, point, m.map(elements.point(i + 1)), m.map(elements.point(i + 2))};
            flattenBezier(curve, 0.001, line);
            i += 2;
            break;
        }
        case eClosePath:
            line(start);
            break;
        default:
            break;
        }
    }
    // Closes the last figure, which no further eMoveTo does.
    line(start);
    return winding;
}

// The lines between neighbouring points of the outline that may cross the area.
std::vector<std::pair<Point, Point>> linesIn(const IDOMPathGeometry& geometry, const Rect& area) {
    // Curves aren't flattened here: their control points count as neighbours like any others. That
    // suits an exact comparison of two outlines, but not a measurement of what is covered.
    const CDOMPointsList elements = getSimpleElements(geometry, true);
    std::vector<std::pair<Point, Point>> lines;
    for (uint32_t i = 1; i < elements.size(); ++i) {
        const Point a = elements.point(i - 1), b = elements.point(i);
        // This compares the bounding box of the line with the area, borders included. A diagonal
        // that passes a corner of the area is therefore kept although it doesn't cross it.
        // Elements that draw nothing, eMoveTo and eEndPath, end no line.
        if (std::max(a.x, b.x) >= area.x && std::min(a.x, b.x) <= area.x + area.width && std::max(a.y, b.y) >= area.y &&
            std::min(a.y, b.y) <= area.y + area.height && elements.kind(i) != eMoveTo && elements.kind(i) != eEndPath)
            lines.emplace_back(a, b);
    }
    return lines;
}

// The distance from p to the segment between a and b. Clamping t makes the nearer end count beyond
// the segment: from (0,0) to (10,0) with p at (13,4), t falls from 1.3 to 1 and the distance is 5.
// If a and b coincide, t is 0 and the distance is that to a.
double distanceTo(const Point& a, const Point& b, const Point& p) {
    double dx = b.x - a.x, dy = b.y - a.y, square = dx * dx + dy * dy;
    double t = square > 0 ? std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / square, 0.0, 1.0) : 0;
    return std::hypot(a.x + t * dx - p.x, a.y + t * dy - p.y);
}

} // namespace

// A round pen covers what lies within half its width of the line: short lines, sharp turns and crossings included.
TEST_F(StrokerTest, RoundPenCoversItsReach) {
    std::mt19937 random(11);
    // Gives hundredths from 0 up to just below the range: value(12) lies between 0 and 11.99. The
    // modulo on a seeded mt19937 yields the same numbers in any standard library, which the
    // standard distributions don't promise.
    auto value = [&](int range) { return double(random() % uint32_t(range * 100)) / 100; };
    for (int round = 0; round < 100; ++round) {
        CStrokeStyle style;
        style.thickness = 1 + value(12);
        style.lineJoin = eJoinRound;
        style.startLineCap = style.endLineCap = eCapRound;
        bool closed = round % 2;
        std::vector<Point> line = {{20 + value(20), 20 + value(20)}};
        auto builder = IDOMPathGeometryBuilder::create();
        builder->moveTo(line[0], true);
        for (int i = 1 + int(random() % 7); i > 0; --i) {
            // About a third of the steps stay within one unit in each direction, often less than
            // the pen is wide. The inner edges of neighbouring segments then overlap, which is
            // where an outline most easily gets holes.
            int reach = random() % 3 ? 20 : 2;
            Point step{value(reach) - reach / 2.0, value(reach) - reach / 2.0};
            line.push_back({line.back().x + step.x, line.back().y + step.y});
            builder->lineTo(line.back(), true, true);
        }
        if (closed) {
            builder->close(true);
            // The closing segment has to be in the list as well, or the distances below would miss
            // the part of the stroke that close() adds.
            line.push_back(line[0]);
        }
        auto outline = strokeGeometry(factory, *builder->createGeometry(factory, eFillEvenOdd), Matrix(), style);
        for (int i = 0; i < 500; ++i) {
            Point p{value(80) - 10, value(80) - 10};
            double distance = 1e9;
            for (size_t j = 1; j < line.size(); ++j)
                distance = std::min(distance, distanceTo(line[j - 1], line[j], p));
            // Points within 0.02 of the edge are skipped, because round joins and caps are
            // approximated there. For the others, being nearer than half the thickness must mean
            // exactly the same as being covered.
            if (std::abs(distance - style.thickness / 2) > 0.02)
                ASSERT_EQ(windingAround(*outline, p) != 0, distance < style.thickness / 2)
                    << "round " << round << ": " << p.x << "," << p.y << " distance " << distance << " width "
                    << style.thickness;
        }
    }
}

// Points along wide curves lie as far out as the curve's own.
TEST_F(StrokerTest, WideCurvesAreRound) {
    CStrokeStyle style;
    style.thickness = 40;
    // The circle has a radius of 50 around (50,50), so a pen 40 wide paints the ring between
    // radius 30 and 70. The probes lie 0.3 to either side of both edges, one set per degree.
    auto circle = IDOMPathGeometry::createEllipse(factory, {0, 0, 100, 100});
    auto outline = strokeGeometry(factory, *circle, Matrix(), style);
    for (int i = 0; i < 360; ++i) {
        Point way{std::cos(i * 0.0174533), std::sin(i * 0.0174533)};
        auto at = [&](double radius) {
            return windingAround(*outline, {50 + radius * way.x, 50 + radius * way.y}) != 0;
        };
        EXPECT_TRUE(!at(29.7) && at(30.3) && at(69.7) && !at(70.3)) << i << " degrees";
    }
}

// A curve has no corners, however sharply it bends, so its edge has no miters.
TEST_F(StrokerTest, SharpBendsAreRound) {
    CStrokeStyle style;
    // Half the width is 11.5, and points farther than 12 from the curve must stay free, which
    // leaves half a unit for flattening. The style keeps its default miter join, so any bend that
    // was treated as a corner could throw a spike beyond that distance.
    style.thickness = 23;
    const Point curve[4] = {{100, 160}, {140, 20}, {60, 20}, {100, 40}};
    const auto outline = outlineOf("M100,160 C140,20 60,20 100,40", style, {4, 0, 0, 4, 0, 0});
    for (double x = 40; x < 160; x += 2) {
        for (double y = 0; y < 180; y += 2) {
            double distance = INFINITY;
            // flattenBezier hands over the points after the start, so the first segment needs
            // curve[0] as its other end.
            Point last = curve[0];
            flattenBezier(curve, 0.01, [&](const Point& point) {
                distance = std::min(distance, distanceTo(last, point, {x, y}));
                last = point;
            });
            if (distance > 12)
                EXPECT_EQ(windingAround(*outline, {x, y}), 0) << x << " " << y;
        }
    }
}

// The inner edge of a wide pen that follows a tight bend passes the bend's centre and sweeps over what lies behind it.
TEST_F(StrokerTest, TightBendsHaveNoGaps) {
    CStrokeStyle style;
    // With a radius of 1 and half a width of 10, the outer edge runs at 11 from the centre and the
    // inner one at 1 - 10 = -9, on the far side. So 10.5 and -8.5 are covered and -9.5 is free.
    // The loop leaves out 0 and 180 degrees, where the ends of the arc lie.
    style.thickness = 20;
    const auto outline = outlineOf("M1,0 A1,1 0 0 1 -1,0", style, {4, 0, 0, 4, 0, 0});
    for (int degrees = 1; degrees < 180; ++degrees) {
        const Point way{std::cos(degrees * 0.0174533), std::sin(degrees * 0.0174533)};
        EXPECT_NE(windingAround(*outline, {10.5 * way.x, 10.5 * way.y}), 0) << degrees;
        EXPECT_NE(windingAround(*outline, {-8.5 * way.x, -8.5 * way.y}), 0) << degrees;
        EXPECT_EQ(windingAround(*outline, {-9.5 * way.x, -9.5 * way.y}), 0) << degrees;
    }
}

TEST_F(StrokerTest, JoinsCapsAndDashes) {
    struct Case {
        const char* what;
        const char* path;
        CStrokeStyle style;
        // Points in `covered` need a winding other than 0, those in `free` need 0. Most lie about
        // 0.1 from an expected edge, so a small change in shape shows.
        std::vector<Point> covered, free;
    };
    auto style = [](auto change) {
        CStrokeStyle style;
        // Half the width is 1, so caps and joins can be read off directly. Dash lengths are
        // multiples of the thickness: a dash of 2 is 4 units long.
        style.thickness = 2;
        change(style);
        return style;
    };
    // The outer corner lies at (10,0). Its miter reaches (11,-1), a bevel cuts the diagonal at
    // (10.5,-0.5), and a round join reaches about (10.71,-0.71). The probes sit on both sides of
    // these limits.
    const char* corner = "M 0,0 L 10,0 L 10,10";
    // The two lines meet at an angle of about 0.1 radians, so the miter would end near (40,-1). A
    // limit of 4 clips it near x = 24, while a limit of 30 leaves it whole.
    const char* spike = "M 0,0 L 20,0 L 0,2";
    const Case cases[] = {
        {"miter", corner, style([](auto&) {}), {{10.9, -0.9}}, {{-0.1, 0}, {10, 10.1}}},
        {"bevel", corner, style([](auto& s) { s.lineJoin = eJoinBevel; }), {{10.4, -0.4}}, {{10.6, -0.6}}},
        {"round", corner, style([](auto& s) { s.lineJoin = eJoinRound; }), {{10.6, -0.6}}, {{10.8, -0.8}}},
        // The tip would lie 20 half widths out.
        {"clipped miter", spike, style([](auto& s) { s.miterLimit = 4; }), {{23.5, -0.3}}, {{24.5, -0.4}}},
        {"beveled miter",
         spike,
         style([](auto& s) {
             s.miterLimit = 4;
             // The same limit of 4 now removes the miter altogether, so (20.5,0) is free, whereas
             // the clipped one still covers (23.5,-0.3).
             s.miterStyle = eMiterBeveled;
         }),
         {{19.9, 0}},
         {{20.5, 0}}},
        {"whole miter", spike, style([](auto& s) { s.miterLimit = 30; }), {{36, -0.8}}, {{45, -1.2}}},
        {"boundless miter",
         "M 0,0 L 40,30 L 0,0",
         style([](auto& s) { s.miterLimit = 1e300; }),
         {{400, 300}},
         {{400, 310}, {400, 290}}},
        {"caps",
         "M 0,0 L 10,0",
         style([](auto& s) {
             s.startLineCap = eCapSquare;
             // The triangle ends in a tip at (11,0). At x = 10.9 it is only 0.1 high to either
             // side, which is why (10.9,0.2) is free.
             s.endLineCap = eCapTriangle;
         }),
         {{-0.9, 0.9}, {10.9, 0}},
         {{-1.1, 0}, {10.9, 0.2}}},
        {"a point with round caps",
         "M 5,5 L 5,5",
         style([](auto& s) { s.startLineCap = s.endLineCap = eCapRound; }),
         {{5.6, 5.6}, {4.4, 4.4}},
         {{5.8, 5.8}}},
        {"a point in a gap",
         "M 5,5 L 5,5",
         style([](auto& s) {
             s.startLineCap = s.endLineCap = eCapRound;
             s.dashes = {2, 1};
             // The offset skips the dash of 2 and starts in the gap. A point has no length to
             // reach the next dash, so not even its round caps show.
             s.dashOffset = 2;
         }),
         {},
         {{5, 5}}},
        {"a point with flat caps", "M 5,5 L 5,5", style([](auto&) {}), {}, {{5, 5}}},
        {"a closed point", "M 5,5 L 5,5 Z", style([](auto&) {}), {{5.6, 5.6}}, {{5.8, 5.8}}},
        {"only a start", "M 5,5 Z", style([](auto& s) { s.startLineCap = eCapRound; }), {}, {{5, 5}}},
        {"only a start in PDF",
         "M 5,5 Z",
         style([](auto& s) {
             s.startLineCap = eCapRound;
             // The miter style decides more than miters here: with eMiterBeveled a closed lone
             // start gets a dot, while the same path in the case above, with the default style,
             // paints nothing.
             s.miterStyle = eMiterBeveled;
         }),
         {{5.6, 5.6}},
         {{5.8, 5.8}}},
        // Lengths count in widths.
        {"dashes",
         "M 0,0 L 20,0",
         style([](auto& s) {
             // In units, the dashes run from 0 to 4, 6 to 10 and 12 to 16.
             s.dashes = {2, 1};
         }),
         {{1, 0}, {3.9, 0}, {6.1, 0}, {9, 0}},
         {{4.1, 0}, {5.9, 0}, {11, 0}}},
        {"dash offset back",
         "M 0,0 L 20,0",
         style([](auto& s) {
             s.dashes = {2, 1};
             // A negative offset of one width moves the pattern 2 units along the line, so it
             // begins in a gap and the first dash runs from 2 to 6.
             s.dashOffset = -1;
         }),
         {{2.1, 0}, {5.9, 0}},
         {{1.9, 0}, {6.1, 0}}},
        // A dash ends where the line starts, though the offset is a little short of that.
        {"dash offset with rounding errors",
         "M 0,0 L 20,0",
         style([](auto& s) {
             s.dashes = {0.8, 0.8};
             // The period is 1.6, so 2.4 is one period and a dash of 0.8, but the sum in doubles
             // comes out slightly above 2.4. The line must still start in the gap, without a dot
             // at 0. The first dash starts at 1.6 units, and its round cap reaches back to 0.6.
             s.dashOffset = 2.4;
             s.startLineCap = s.dashCap = eCapRound;
         }),
         {{0.8, 0}, {3, 0}},
         {{0, 0}, {0.5, 0}}},
        {"an odd number of dashes",
         "M 0,0 L 20,0",
         style([](auto& s) { s.dashes = {1}; }),
         {{1, 0}, {5, 0}},
         {{3, 0}, {7, 0}}},
        {"a dash ends at a corner",
         corner,
         style([](auto& s) {
             // The first dash is 10 units long and ends on the corner itself. It doesn't go around
             // it, so there is no join, and the gap takes the next 4 units.
             s.dashes = {5, 2};
         }),
         {{9.9, 0}, {10, 5}},
         {{10.9, -0.9}, {10, 2}}},
        {"a dash ends at a corner, but for rounding",
         "M 0,0 L 9.999,0 L 9.999,10",
         style([](auto& s) {
             // Here the dash is 0.001 longer than the first line. Such a remainder must not lead
             // around the corner, or it would bring a whole miter with it.
             s.dashes = {5, 2};
         }),
         {{9.9, 0}, {10, 5}},
         {{10.9, -0.9}, {10, 2}}},
        {"dots",
         "M 0,0 L 20,0",
         style([](auto& s) {
             // Dashes without length come every 4 units and show by their caps alone. The one at
             // 20 falls on the very end of the line and must still appear.
             s.dashes = {0, 2};
             s.dashCap = eCapRound;
         }),
         {{4, 0.9}, {8, -0.9}, {20, 0.9}},
         {{2, 0}, {6, 0}}},
        {"the last dot falls where the square closes",
         "M 0,0 L 10,0 L 10,10 L 0,10 Z",
         style([](auto& s) {
             s.dashes = {0, 6};
             // The dots are 12 units apart and the offset takes off 8, so they fall at 4, 16, 28
             // and 40. The perimeter is 40, which puts the last one on the start.
             s.dashOffset = 4;
             s.dashCap = eCapRound;
         }),
         {{4, 0.9}, {0, 0.9}, {-0.9, 0}},
         {{2, 0}, {0, 2}}},
        // The last dash goes on into the first, around the corner.
        {"a closed dashed square",
         "M 0,0 L 10,0 L 10,10 L 0,10 Z",
         style([](auto& s) {
             s.dashes = {2.5, 2.5};
             // Dashes and gaps are 5 units long and the line starts in the middle of a dash. The
             // last dash starts at 37.5 and runs on into the first, so the corner at the start
             // gets its miter.
             s.dashOffset = 1.25;
         }),
         {{-0.9, -0.9}, {1, 0}, {0, 1}},
         {{5, 0}, {0, 5}}},
        {"a dash ends where the square closes",
         "M 0,0 L 10,0 L 10,10 L 0,10 Z",
         style([](auto& s) {
             // With a period of 6 units, the seventh dash runs from 36 to 40 and ends where the
             // first one starts. They meet at the corner but stay separate dashes, so no miter
             // covers (-0.9,-0.9).
             s.dashes = {2, 1};
         }),
         {{1, 0.9}, {0.9, 1}},
         {{-0.9, -0.9}}},
        {"a dash as long as the path",
         "M 0,0 L 10,0 L 10,10 L 0,10 Z",
         style([](auto& s) {
             // One dash of 40 units covers the whole perimeter. It goes around the other corners
             // with joins, but its two ends meet without one.
             s.dashes = {20, 1};
         }),
         {{10.9, -0.9}},
         {{-0.9, -0.9}}},
        {"a dash longer than the path",
         "M 0,0 L 10,0 L 10,10 L 0,10 Z",
         style([](auto& s) {
             // A dash that is longer than the perimeter leaves no end anywhere, so the outline is
             // that of a solid closed line, with a join at the start too.
             s.dashes = {100, 1};
         }),
         {{-0.9, -0.9}, {5, 0}, {0, 5}},
         {{5, 5}}},
        {"nothing but gaps",
         "M 0,0 L 10,0",
         style([](auto& s) {
             // A period of 0 would make no progress along the line. Such a pattern counts as
             // solid.
             s.dashes = {0, 0};
         }),
         {{5, 0}},
         {}},
        {"dashes too fine to tell apart",
         "M 0,0 L 10,0",
         style([](auto& s) {
             s.dashes = {1e-12, 1e-12};
         }),
         {{5, 0}},
         {}},
    };
    for (const Case& c : cases) {
        auto outline = outlineOf(c.path, c.style);
        for (const Point& p : c.covered)
            EXPECT_NE(windingAround(*outline, p), 0) << c.what << ": " << p.x << "," << p.y;
        for (const Point& p : c.free)
            EXPECT_EQ(windingAround(*outline, p), 0) << c.what << ": " << p.x << "," << p.y;
    }
}

TEST_F(StrokerTest, APenAndWhatLiesBeyondItMakeTheStroke) {
    std::mt19937 random(7);
    const auto value = [&](int range) { return double(random() % uint32_t(range * 100)) / 100; };
    const auto point = [&] { return std::to_string(value(60)) + "," + std::to_string(value(60)) + " "; };
    int shown = 0, beyondPen = 0;
    for (int round = 0; round < 100; ++round) {
        CStrokeStyle style;
        style.thickness = 1 + value(12);
        style.miterLimit = 1 + value(3);
        style.lineJoin = eLineJoin(random() % 3);
        style.startLineCap = eLineCap(random() % 4);
        style.endLineCap = eLineCap(random() % 4);
        if (round % 3 == 0)
            style.dashes = {1 + value(3), 1 + value(2)};
        std::string path = "M " + point();
        for (int i = 0; i < 4; ++i)
            path += random() % 2 ? "C " + point() + point() + point() : "L " + point();
        if (round % 5 == 0)
            path += "Z";
        const std::optional<eLineCap> cap = findPenCap(style);
        ASSERT_TRUE(cap);
        // A plain pen as findPenCap describes it: one cap for all ends, and bevels beyond the
        // miter limit. Everything else stays as in the full style.
        CStrokeStyle pen = style;
        pen.startLineCap = pen.endLineCap = pen.dashCap = *cap;
        pen.miterStyle = eMiterBeveled;
        const Matrix toPixels{8, 0, 0, 8, 0, 0};
        const auto geometry = IDOMPathGeometry::createFromAbbreviatedString(factory, path.c_str());
        const auto whole = strokeGeometry(factory, *geometry, toPixels, style),
                   line = strokeGeometry(factory, *geometry, toPixels, pen),
                   rest = strokeBeyondPen(factory, *geometry, toPixels, style);
        for (int i = 0; i < 100; ++i) {
            const Point p{value(100) - 20, value(100) - 20};
            // The pen and the rest together must cover what the whole stroke covers and no more. A
            // point that the pen alone paints outside of the stroke fails the check as well.
            const bool isShown = windingAround(*whole, p) != 0, isDrawn = windingAround(*line, p) != 0;
            EXPECT_EQ(isDrawn || windingAround(*rest, p) != 0, isShown)
                << path << " at " << p.x << "," << p.y << " in round " << round;
            shown += isShown;
            beyondPen += isShown && !isDrawn;
        }
    }
    // More than one in fifty covered points must lie beyond the pen. Otherwise the rounds could
    // pass with hardly anything for strokeBeyondPen to do.
    EXPECT_GT(beyondPen, shown / 50);

    CStrokeStyle dashedRound;
    dashedRound.dashes = {2, 1};
    dashedRound.dashCap = eCapRound;
    EXPECT_FALSE(findPenCap(dashedRound)); // The line itself ends flat.
}

// A page can have a hundred thousand of them in one line.
TEST_F(StrokerTest, WhatLiesBeyondThePenLeavesCurvesOut) {
    CStrokeStyle style;
    // The two ends have different caps, so a plain pen can match just one of them. What is left
    // concerns an end of the line and needs few elements, however many the curve takes.
    style.endLineCap = eCapRound;
    const Matrix toPixels{8, 0, 0, 8, 0, 0};
    const auto curve = IDOMPathGeometry::createFromAbbreviatedString(factory, "M 0,0 C 900,0 900,900 0,900");
    EXPECT_GT(getSimpleElements(*strokeGeometry(factory, *curve, toPixels, style), true).size(), 100U);
    EXPECT_LT(getSimpleElements(*strokeBeyondPen(factory, *curve, toPixels, style), true).size(), 20U);
}

TEST_F(StrokerTest, UnstrokedLinesCutThePath) {
    CStrokeStyle style;
    style.thickness = 2;
    style.dashCap = eCapSquare; // at the cuts
    auto builder = IDOMPathGeometryBuilder::create();
    builder->moveTo({0, 0}, true);
    builder->lineTo({10, 0}, true, true);
    // The right side is part of the figure but has no stroke, so the line ends at (10,0) and goes
    // on from (10,10). Both cuts get the dash cap, which reaches x = 11, and not the flat start
    // and end caps.
    builder->lineTo({10, 10}, true, false);
    builder->lineTo({0, 10}, true, true);
    builder->close(true);
    auto geometry = builder->createGeometry(factory, eFillNonZero);
    EXPECT_TRUE(hasUnstrokedSegments(getSimpleElements(*geometry, false)));
    // The expanded geometry has to keep the marks for unstroked segments, too.
    EXPECT_TRUE(hasUnstrokedSegments(getSimpleElements(*geometry->getExpandedGeometry(factory), false)));
    auto outline = strokeGeometry(factory, *geometry, Matrix(), style);
    for (Point p : {Point{5, 0}, {10.9, 0}, {10.9, 10}, {-0.9, -0.9}, {-0.9, 10.9}})
        EXPECT_NE(windingAround(*outline, p), 0) << p.x << "," << p.y;
    EXPECT_EQ(windingAround(*outline, {10, 5}), 0);
    EXPECT_EQ(windingAround(*outline, {5, 5}), 0);
}

// Pens know no gaps, so each part of a line becomes a figure.
TEST_F(StrokerTest, PartsBetweenGapsLookLikeTheWholeLine) {
    std::mt19937 random(5);
    const auto value = [&](int count) { return int(random() % unsigned(count)); };
    int cut = 0;
    for (int round = 0; round < 300; ++round) {
        CStrokeStyle style;
        style.thickness = 6;
        // The caps are equal within a round, so a cut that turns the end of a part into the end of
        // a figure keeps its look.
        style.startLineCap = style.endLineCap = style.dashCap = eLineCap(value(4));
        style.lineJoin = eLineJoin(value(3));
        if (value(3) == 0)
            style.dashes = {2, 1};
        const auto builder = IDOMPathGeometryBuilder::create();
        const auto point = [&] { return Point{double(value(60)), double(value(60))}; };
        for (int figure = 0; figure < 2; ++figure) {
            builder->moveTo(point(), true);
            for (int i = 1 + value(5); i > 0; --i) {
                const bool isStroked = value(3) > 0;
                if (value(2))
                    builder->lineTo(point(), true, isStroked);
                else
                    builder->curveTo(point(), point(), point(), true, isStroked);
            }
            if (value(2))
                builder->close(value(3) > 0);
        }
        const auto line = builder->createGeometry(factory, eFillNonZero);
        const auto parts = cutAtGaps(factory, *line, style);
        // Null means that there was no gap or that the parts would look different. Both happen
        // with random figures, so the count after the loop makes sure that enough rounds were
        // really compared.
        if (!parts)
            continue;
        ++cut;
        EXPECT_FALSE(hasUnstrokedSegments(getSimpleElements(*parts, false)));
        const auto whole = strokeGeometry(factory, *line, Matrix(), style),
                   ofParts = strokeGeometry(factory, *parts, Matrix(), style);
        for (int i = 0; i < 100; ++i) {
            // Corners lie on whole numbers and the pen reaches 3 to each side, so the edges of
            // horizontal and vertical lines do as well. The odd shifts keep the probes off these
            // edges, where rounding would decide.
            const Point p{value(800) / 10.0 - 10 + 0.013, value(800) / 10.0 - 10 + 0.017};
            EXPECT_EQ(windingAround(*ofParts, p) != 0, windingAround(*whole, p) != 0)
                << "round " << round << " at " << p.x << "," << p.y;
        }
    }
    EXPECT_GT(cut, 100);
}

TEST_F(StrokerTest, AStrokedNodeBecomesAFilledOne) {
    const auto line = IDOMPathNode::createStroked(
        factory, IDOMPathGeometry::createFromAbbreviatedString(factory, "M0,0 L10,0"),
        IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0.5f)), Matrix{2, 0, 0, 1, 5, 5});
    line->setStrokeThickness(4);
    const shared_ptr<IDOMPathNode> filled = strokePathNode(factory, *line, Matrix(), 96);
    ASSERT_TRUE(filled);
    EXPECT_EQ(filled->getFill(), line->getStroke());
    EXPECT_FALSE(filled->getStroke());
    EXPECT_EQ(filled->getRenderTransform(), line->getRenderTransform());
    // The outline stays in the geometry's own coordinates: 10 long, 2 to each side, without the
    // scale and offset of the render transform, which the new node keeps.
    EXPECT_EQ(filled->getGeometry()->getBounds(true), (Rect{0, -2, 10, 4}));
    EXPECT_FALSE(strokePathNode(factory, *filled, Matrix(), 96));
}

// A whole period of dashes is no offset at any resolution, so the line begins with its own cap and not with a dash's.
TEST_F(StrokerTest, RoundingMovesNoDash) {
    CStrokeStyle style;
    style.thickness = 16;
    style.dashes = {0.75, 1.75};
    // One dash and one gap make 2.5, so this offset is a full period and leaves the pattern at its
    // start.
    style.dashOffset = 2.5;
    style.dashCap = eCapSquare;
    for (double scale = 1; scale < 8; scale += 0.125) {
        const auto outline = outlineOf("M 77.5,28.5 L 32.75,116.75", style, {scale * 0.75, 0, 0, scale * 1.25, 0, 0});
        // The first point lies about 4 units before the start of the line and the second about 4
        // behind it. A square cap would reach 8 units back and cover the first, so a dash cap in
        // place of the flat start cap shows up.
        EXPECT_EQ(windingAround(*outline, {79.3, 24.9}), 0) << scale;
        EXPECT_NE(windingAround(*outline, {75.7, 32.1}), 0) << scale;
    }
}

TEST_F(StrokerTest, AGapThatEndsWithTheLineIsFollowedByNoDot) {
    CStrokeStyle style;
    style.dashes = {3, 1};
    style.endLineCap = eCapRound;
    for (double scale = 1; scale < 8; scale += 0.125) {
        style.thickness = scale;
        // The line is 16 widths long, four periods of 4, and the last gap takes its final width.
        // Rounding to six decimals can make it a hair longer. A dash that began in that hair would
        // add a round cap beyond 16.7 widths, whereas the last real dash ends at 15.7.
        const std::string path = "M " + std::to_string(0.7 * scale) + ",0 L " + std::to_string(16.7 * scale) + ",0";
        const Rect bounds = outlineOf(path.c_str(), style)->getBounds(true);
        EXPECT_NEAR(bounds.x + bounds.width, 15.7 * scale, 0.001) << scale;
    }
}

// The dashes fit the outline exactly, but its corners are rounded. No dash leads around the first corner.
TEST_F(StrokerTest, AGapThatEndsWhereTheLineClosesStaysAGap) {
    CStrokeStyle style;
    style.thickness = 8;
    style.dashes = {0.625, 0.625};
    for (double error : {-3e-4, 0.0, 3e-4}) {
        // Dashes and gaps are 5 units long and the perimeter is 130, so the last gap ends on the
        // start. The error enters twice and changes the perimeter by up to 0.0006. A dash of that
        // length before the corner would join the first one, and its miter would cover (-2,-2).
        const std::string top = std::to_string(46 + error);
        const std::string path = "M 0,0 L 19,0 L 19," + top + " L 0," + top + " Z";
        EXPECT_EQ(windingAround(*outlineOf(path.c_str(), style), {-2, -2}), 0) << error;
    }
}

// The pen reaches far from its curve, and the miters of its corners reach farther.
TEST_F(StrokerTest, CurvesAreCoarseWhereTheyCannotBeSeen) {
    std::mt19937 random(3);
    const auto value = [&](int range) { return std::to_string(double(random() % uint32_t(range * 100)) / 100); };
    const Rect seen{100, 100, 50, 50};
    uint32_t all = 0, left = 0;
    for (int round = 0; round < 24; ++round) {
        CStrokeStyle style;
        style.thickness = round % 2 ? 3 : 80;
        std::string path = "M " + value(250) + "," + value(250);
        // Three curves lead far away, their first control points to the left of the page, before a
        // fourth comes back to end near the seen area. Most of the outline is therefore out of
        // sight.
        for (int i = 0; i < 9; ++i)
            path += (i % 3 ? " " : " C -") + value(9000) + "," + value(9000);
        for (int i = 0; i < 3; ++i)
            path += (i % 3 ? " " : " C ") + value(250) + "," + value(250);
        const auto geometry = IDOMPathGeometry::createFromAbbreviatedString(factory, path.c_str());
        const auto whole = strokeGeometry(factory, *geometry, Matrix(), style);
        const auto part = strokeGeometry(factory, *geometry, Matrix(), style, &seen);
        all += getSimpleElements(*whole, true).size();
        left += getSimpleElements(*part, true).size();
        // An edge that moves by a hair from one band of a page to the next paints other pixels.
        EXPECT_TRUE(linesIn(*part, seen) == linesIn(*whole, seen)) << path;
        for (int i = 0; i < 100; ++i) {
            const Point p{100 + double(random() % 5000) / 100, 100 + double(random() % 5000) / 100};
            EXPECT_EQ(windingAround(*part, p) != 0, windingAround(*whole, p) != 0)
                << path << " at " << p.x << "," << p.y;
        }
    }
    // The outlines with a seen area must need less than half of the elements in total, or nothing
    // was made coarser.
    EXPECT_LT(left, all / 2);
}

TEST_F(StrokerTest, TipsOfCurvesLieAlikeWhereTheirCornerCannotBeSeen) {
    CStrokeStyle style;
    style.miterLimit = 20;
    for (double thickness : {0.5, 1.5, 3.0, 6.0}) {
        style.thickness = thickness;
        for (const char* path : {"M 110,400 C 110,300 122,160 124,140 C 126,160 140,300 150,400",
                                 "M 124,140 C 125,170 140,300 150,400 L 90,400 C 100,300 123,170 124,140 Z"}) {
            const auto geometry = IDOMPathGeometry::createFromAbbreviatedString(factory, path);
            // The corner at (124,140) lies below this area and the miter points up into it. At a
            // thickness of 6 the area ends at y = 127. In the second path the corner is where the
            // figure closes, so its join comes from the last and first curves.
            const Rect tip{100, 0, 50, 139 - 2 * thickness};
            const auto whole = linesIn(*strokeGeometry(factory, *geometry, Matrix(), style), tip);
            // Two empty lists would be equal, so the tip has to reach the area for the comparison
            // to mean anything.
            EXPECT_FALSE(whole.empty()) << path << " of " << thickness;
            EXPECT_EQ(linesIn(*strokeGeometry(factory, *geometry, Matrix(), style, &tip), tip), whole)
                << path << " of " << thickness;
        }
    }
}

// What is left out must not move the other dashes, wherever the line turns.
TEST_F(StrokerTest, DashesOutsideOfWhatIsSeenAreLeftOut) {
    std::mt19937 random(5);
    const auto value = [&](int range) { return double(random() % uint32_t(range * 100)) / 100; };
    const Rect seen{100, 100, 50, 50};
    uint32_t all = 0, left = 0;
    for (int round = 0; round < 24; ++round) {
        CStrokeStyle style;
        style.thickness = 1 + value(5);
        // The first gap is at least half a width long, so the period can't be 0, though the dashes
        // themselves may be.
        style.dashes = {value(4), 0.5 + value(4), value(2), value(3)};
        style.dashOffset = value(9);
        style.lineJoin = eJoinRound;
        style.startLineCap = style.endLineCap = style.dashCap = eLineCap(round % 4);
        std::string path;
        const auto point = [&] { return std::to_string(value(2000) - 900) + "," + std::to_string(value(250)) + " "; };
        const bool isCurved = round % 3 == 0;
        for (int i = 0; i < 5; ++i)
            path += i == 0 ? "M " + point() : isCurved ? "C " + point() + point() + point() : "L " + point();
        if (round % 2)
            path += "Z";
        const auto geometry = IDOMPathGeometry::createFromAbbreviatedString(factory, path.c_str());
        const auto whole = strokeGeometry(factory, *geometry, {2, 0, 0, 2, 0, 0}, style);
        const auto part = strokeGeometry(factory, *geometry, {2, 0, 0, 2, 0, 0}, style, &seen);
        all += getSimpleElements(*whole, true).size();
        left += getSimpleElements(*part, true).size();
        for (int i = 0; i < 100; ++i) {
            const Point p{100 + value(50), 100 + value(50)};
            // The winding numbers must match exactly, so a missing dash is noticed even where
            // another one covers the same point.
            EXPECT_EQ(windingAround(*part, p), windingAround(*whole, p)) << path << " at " << p.x << "," << p.y;
        }
    }
    EXPECT_LT(left, all / 4);

    // Where numbers are too coarse to tell one dash from the next, the line is solid.
    CStrokeStyle dashed;
    dashed.dashes = {3, 2};
    // Near 1e18 neighbouring doubles are 128 apart, while a period is 5 units long.
    const auto endless = IDOMPathGeometry::createFromAbbreviatedString(factory, "M -1e18,120 L 1e18,120");
    EXPECT_LT(getSimpleElements(*strokeGeometry(factory, *endless, Matrix(), dashed, &seen), true).size(), 9U);
    // So it is where a pixel holds many dashes.
    dashed.dashes = {0.02, 0.02};
    // Here a period is 0.04 pixels long, so 25 of them fall into one pixel.
    const auto line = IDOMPathGeometry::createFromAbbreviatedString(factory, "M 0,120 L 900,120");
    EXPECT_LT(getSimpleElements(*strokeGeometry(factory, *line, Matrix(), dashed), true).size(), 9U);
}

TEST_F(StrokerTest, DashedCurvesTakeNoRoomWhereTheyCannotBeSeen) {
    CStrokeStyle style;
    style.dashes = {0.02, 0.02}; // They are too fine to be seen, so the outline has all points that the curve keeps.
    const Rect seen{0, 0, 100, 100};
    // The curve starts and ends in the seen area but swings out by hundreds of millions of units
    // in between. Fewer than 1000 elements are possible only if that part stays coarse.
    const auto curve = IDOMPathGeometry::createFromAbbreviatedString(factory, "M 0,0 C 9e8,1e8 9e8,9e8 0,1");
    EXPECT_LT(getSimpleElements(*strokeGeometry(factory, *curve, Matrix(), style, &seen), true).size(), 1000U);
}

// The transform only decides how fine things are: the outline stays around the geometry.
TEST_F(StrokerTest, HairlinesAreOnePixelWide) {
    CStrokeStyle style;
    style.thickness = 0;
    auto outline = outlineOf("M 0,0 L 10,0", style, {4, 0, 0, 4, 100, 100});
    Rect bounds = outline->getBounds(true);
    EXPECT_DOUBLE_EQ(bounds.width, 10);
    // One pixel at a scale of 4 is 0.25 units. The offset of 100 in the transform must not appear
    // in the bounds.
    EXPECT_DOUBLE_EQ(bounds.height, 0.25);

    style.dashes = {2, 8}; // They have no thickness to count in.
    // The dash of 2 keeps its length in the geometry's units, whatever the scale. Across the line
    // the width is one pixel in that direction: 1 / 4 = 0.25 or 1 / 0.5 = 2. The period of 10
    // equals the line's length, so the bounds are those of a single dash.
    const struct {
        const char* path;
        Matrix toPixels;
        double width, height;
    } dashes[] = {
        {"M 0,0 L 10,0", {4, 0, 0, 4, 0, 0}, 2, 0.25},
        {"M 0,0 L 10,0", {4, 0, 0, 0.5, 0, 0}, 2, 2},
        {"M 0,0 L 0,10", {4, 0, 0, 0.5, 0, 0}, 0.25, 2},
    };
    for (const auto& [path, toPixels, width, height] : dashes) {
        bounds = outlineOf(path, style, toPixels)->getBounds(true);
        EXPECT_DOUBLE_EQ(bounds.width, width) << path;
        EXPECT_DOUBLE_EQ(bounds.height, height) << path;
    }
}

TEST_F(StrokerTest, AFillStaysWholeBesideAnEvenedDashedHairline) {
    const auto path = IDOMPathNode::createStroked(
        factory, IDOMPathGeometry::createFromAbbreviatedString(factory, "M0,0 L10,0 10,8 0,8 Z"),
        IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0)), Matrix{4, 0, 0, 0.5, 1, 1});
    path->setStrokeThickness(0);
    path->setThinStroke(true);
    path->setStrokeDashArray({2, 8});
    path->setFill(path->getStroke());
    const shared_ptr<IDOMNode> parts = evenOutHairline(factory, *path, Matrix{2, 0, 0, 2, 0, 0}, nullptr);
    ASSERT_TRUE(parts);
    // The fill comes first and keeps the full rectangle. Only the stroke after it is divided into
    // dashes.
    EXPECT_EQ(parts->getFirstChild()->getBounds(true, true), (Rect{0, 0, 10, 8}));
    const auto stroke = dynamicCast<IDOMPathNode>(parts->getLastChild());
    ASSERT_TRUE(stroke);
    EXPECT_FALSE(stroke->isDashed());
    EXPECT_EQ(stroke->getStrokeThickness(), 1);
    // The dashes are now figures, with a period of 10 units: they start at 0, 10, 20 and 30.
    EXPECT_EQ(stroke->getGeometry()->getNumFigures(), 4u); // on a line of 36 units
    // The node's transform and the parent's scale of 2 combine to {8, 0, 0, 1, 2, 2}. The stroke's
    // transform undoes both, so its geometry and its thickness of 1 are in page units, and the
    // line is equally thick in both directions.
    EXPECT_EQ(concat(stroke->getRenderTransform(), Matrix{8, 0, 0, 1, 2, 2}), Matrix());

    path->setStrokeDashArray({0.01, 0.01}); // A page of such lines would hold millions of dashes.
    EXPECT_FALSE(evenOutHairline(factory, *path, Matrix{2, 0, 0, 2, 0, 0}, nullptr));
}

} // namespace DIZ

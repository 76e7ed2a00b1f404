/*
 * Checks the curve conversions by geometry rather than by fixed control points. Arcs are sampled
 * through bezierAt, mapped to a unit circle and measured from its centre; flattened curves are
 * compared with samples of the original. Further cases cover arcs that degenerate to a line and
 * coordinates of extreme size.
 */
#include "common/support/curves.h"

#include <gtest/gtest.h>

using namespace DIZ;

namespace {

// Evaluates the cubic directly from its four weights, which sum to 1, independently of the halving
// in flattenBezier.
Point bezierAt(const Point p[4], double t) {
    double s = 1 - t, a = s * s * s, b = 3 * s * s * t, c = 3 * s * t * t, d = t * t * t;
    return {a * p[0].x + b * p[1].x + c * p[2].x + d * p[3].x, a * p[0].y + b * p[1].y + c * p[2].y + d * p[3].y};
}

} // namespace

TEST(Curves, arcsStayOnTheirEllipse) {
    struct {
        Point end;
        double rx, ry, rotation;
        bool large, clockwise;
        size_t curves;
    } cases[] = {
        {{20, 0}, 10, 10, 0, false, true, 2},  // a half circle
        {{10, 10}, 10, 10, 0, false, true, 1}, // a quarter
        {{10, 10}, 10, 10, 0, true, false, 3}, // the other three
        {{12, 5}, 20, 7, 30, true, true, 4},   //
        {{50, 0}, 10, 5, 0, false, false, 2},  // radii too small: they grow to 25 and 12.5
    };
    for (const auto& c : cases) {
        CEDLVector<Point> points;
        ASSERT_TRUE(convertArcToBezierPoints({0, 0}, {c.end, c.rx, c.ry, c.rotation, c.large, c.clockwise}, points));
        EXPECT_EQ(points.size(), 3 * c.curves) << c.rx;
        EXPECT_EQ(points.back(), c.end);
        // Upright and with a radius of 1, every point has the same distance from the centre.
        double grow = c.rx == 10 && c.ry == 5 ? 2.5 : 1, angle = -c.rotation * M_PI / 180;
        // Turns the ellipse upright and divides by its radii, enlarged where the case requires it.
        // Nothing is moved, since the centre is computed from the samples below.
        Matrix upright{std::cos(angle) / c.rx / grow,
                       std::sin(angle) / c.ry / grow,
                       -std::sin(angle) / c.rx / grow,
                       std::cos(angle) / c.ry / grow,
                       0,
                       0};
        std::vector<Point> samples;
        Point start;
        // Three points make one curve, which begins at the end of the one before.
        for (uint32_t i = 0; i < points.size(); i += 3) {
            Point curve[4] = {start, points[i], points[i + 1], points[i + 2]};
            // The parameter 1 is left out because that point would appear again as the next
            // curve's start.
            for (double t : {0.0, 0.3, 0.5, 0.8})
                samples.push_back(upright.map(bezierAt(curve, t)));
            start = points[i + 2];
        }
        // The circle through three of them.
        Point a = samples[0], b = samples[samples.size() / 3], d = samples[samples.size() * 2 / 3];
        // With `a` as the origin, the centre is the point equally far from all three. They must
        // not lie on one line, or cross would be 0.
        double bx = b.x - a.x, by = b.y - a.y, ex = d.x - a.x, ey = d.y - a.y, cross = 2 * (bx * ey - by * ex);
        double bb = bx * bx + by * by, ee = ex * ex + ey * ey;
        Point centre{a.x + (ey * bb - by * ee) / cross, a.y + (bx * ee - ex * bb) / cross};
        for (const Point& p : samples)
            EXPECT_NEAR(std::hypot(p.x - centre.x, p.y - centre.y), 1, 5e-3) << c.rx;
        // On a page whose y runs down, clockwise arcs leave a line to the right on its upper side.
        EXPECT_EQ(points[0].y * c.end.x - points[0].x * c.end.y < 0, c.clockwise) << c.rx;
    }
}

TEST(Curves, flatArcsAreLines) {
    // The first arc has a radius of 0, and the second ends where it starts.
    for (const CEllipticalArc& arc : {CEllipticalArc{{5, 5}, 0, 10}, CEllipticalArc{{0, 0}, 10, 10}}) {
        CEDLVector<Point> points;
        EXPECT_FALSE(convertArcToBezierPoints({0, 0}, arc, points));
        EXPECT_EQ(points, (CEDLVector<Point>{arc.end}));
    }
}

TEST(Curves, farCurvesBecomeACountableNumberOfLines) {
    // The bend is about 4e60 here, so the limit becomes 4e40 instead of the 4 that a tolerance of
    // 0.5 gives. Each halving cuts the bend to roughly a sixteenth, so about 17 halvings are
    // enough, or some 131072 lines at most.
    const Point curve[4] = {{1e30, 9}, {50, 40}, {40, 5}, {20, 60}};
    int lines = 0;
    flattenBezier(curve, 0.5, [&lines](const Point&) { ++lines; });
    EXPECT_LT(lines, 1'000'000);
}

TEST(Curves, linesKeepCloseToTheCurve) {
    Point curve[4] = {{0, 0}, {100, 0}, {0, 100}, {100, 100}};
    // The distance to the nearest of 2001 points on the curve stands in for the true distance and
    // is never smaller than it.
    auto distance = [&](const Point& p) {
        double best = 1e9;
        for (int i = 0; i <= 2000; ++i) {
            Point q = bezierAt(curve, i / 2000.0);
            best = std::min(best, std::hypot(p.x - q.x, p.y - q.y));
        }
        return best;
    };
    // The callback receives only the end of each line, so the start has to be remembered.
    Point last = curve[0];
    int lines = 0;
    flattenBezier(curve, 0.5, [&](const Point& p) {
        // The middle of each line is tested, as its ends lie on the curve anyway.
        EXPECT_LT(distance({(p.x + last.x) / 2, (p.y + last.y) / 2}), 0.5);
        last = p;
        ++lines;
    });
    EXPECT_EQ(last, curve[3]);
    // The upper bound catches needless splitting, which the distance check alone would accept.
    EXPECT_LT(lines, 40);
}

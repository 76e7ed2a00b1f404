/*
 * Checks the shapes against slow but simple models and against cases with known results. Random
 * shapes and polygons on a small square are turned into bitmaps, where set operations and coverage
 * can be worked out pixel by pixel. The remaining tests look at the sweep itself: limited rows,
 * coordinates just off a pixel edge, and areas that are very thin, very far away or not finite.
 * The random generators have fixed seeds, so a failing round comes back in the next run.
 */
#include "common/support/drunshapes.h"

#include <gtest/gtest.h>

#include <random>

namespace DIZ {

namespace {

constexpr int size = 24;
using Bitmap = std::vector<bool>;

// Reads the bands directly, so it also checks their form: at() throws for a pixel whose index is
// outside the bitmap.
Bitmap toBitmap(const DrunShape& shape) {
    Bitmap bits(size * size);
    for (size_t band = 0; band + 1 < shape.bands.size(); ++band) {
        auto xs = shape.spans(band);
        for (size_t i = 0; i + 1 < xs.size(); i += 2)
            for (int y = shape.bands[band].y; y < shape.bands[band + 1].y; ++y)
                for (int x = xs[i]; x < xs[i + 1]; ++x)
                    bits.at(size_t(y * size + x)) = true;
    }
    return bits;
}

DrunShapePtr randomShape(std::mt19937& random) {
    DrunShapePtr shape = dizShapeEmpty();
    for (int i = random() % 5; i > 0; --i) {
        int x = int(random() % size), y = int(random() % size);
        // The far sides are exclusive and lie from one pixel beyond the near ones up to size. With
        // x = 20 the right side is between 21 and 24, so the rectangle is never empty and stays
        // within the bitmap.
        int right = x + 1 + int(random() % (size - x)), bottom = y + 1 + int(random() % (size - y));
        DrunShapePtr rect = dizShapeFromRect(x, y, right, bottom);
        // Two times in three the rectangle is added, otherwise it is cut out, which gives holes
        // and split rows.
        shape = random() % 3 ? dizShapeUnion(shape, rect) : dizShapeSubtract(shape, rect);
    }
    return shape;
}

} // namespace

TEST(DrunShapes, CombineLikeBitmaps) {
    std::mt19937 random(7);
    for (int round = 0; round < 2000; ++round) {
        DrunShapePtr a = randomShape(random), b = randomShape(random);
        Bitmap inA = toBitmap(*a), inB = toBitmap(*b), both, either, rest;
        for (size_t i = 0; i < inA.size(); ++i) {
            both.push_back(inA[i] && inB[i]);
            either.push_back(inA[i] || inB[i]);
            rest.push_back(inA[i] && !inB[i]);
        }
        ASSERT_EQ(toBitmap(*dizShapeIntersect(a, b)), both);
        ASSERT_EQ(toBitmap(*dizShapeUnion(a, b)), either);
        ASSERT_EQ(toBitmap(*dizShapeSubtract(a, b)), rest);
        // A new Bitmap is all false, so this asks whether the two share a pixel.
        ASSERT_EQ(dizShapeIntersects(*a, *b), both != Bitmap(size * size));
        // b lies inside a exactly when adding it to a changes nothing.
        ASSERT_EQ(dizShapeContains(*a, *b), either == inA);
        ASSERT_EQ(dizShapeEquals(*a, *b), inA == inB);
        // The same area in another way gives the same bands.
        ASSERT_TRUE(dizShapeEquals(*dizShapeUnion(dizShapeSubtract(a, b), dizShapeIntersect(a, b)), *a));
    }
}

// Whatever a shape is cut into, each pixel that the area reaches into is covered, and none beyond its edge.
TEST(DrunShapes, ScanConversionCoversWhatIsTouched) {
    std::mt19937 random(3);
    // The corners are multiples of 1/16 from 0 to 23.9375. The converter's grid of 1/4096 holds
    // these exactly, so rounding moves no corner and the samples below see the same polygon.
    auto value = [&] { return double(random() % (size * 16)) / 16; };
    for (int round = 0; round < 300; ++round) {
        std::vector<Point> polygon;
        for (int i = 3 + int(random() % 4); i > 0; --i)
            polygon.push_back({value(), value()});
        bool evenOdd = round % 2;
        DrunScanConverter scan;
        scan.moveTo(polygon[0]);
        for (size_t i = 1; i < polygon.size(); ++i)
            scan.lineTo(polygon[i]);
        Bitmap covered = toBitmap(*scan.makeShape(evenOdd));

        constexpr int steps = 8;
        Bitmap touched(size * size);
        for (int y = 0; y < size * steps; ++y) {
            for (int x = 0; x < size * steps; ++x) {
                // The samples are the centres of an 8 by 8 grid within each pixel. Their heights
                // are odd multiples of 1/16, so a sample may lie level with a corner.
                Point p{(x + 0.5) / steps, (y + 0.5) / steps};
                int winding = 0;
                for (size_t i = 0; i < polygon.size(); ++i) {
                    Point a = polygon[i], b = polygon[(i + 1) % polygon.size()];
                    // This counts the edges to the left of the sample. An edge includes its upper
                    // end but not its lower one, so a corner level with the sample isn't counted
                    // twice, and a horizontal edge is skipped before the division by zero.
                    if ((a.y <= p.y) != (b.y <= p.y) && a.x + (p.y - a.y) * (b.x - a.x) / (b.y - a.y) < p.x)
                        winding += a.y < b.y ? 1 : -1;
                }
                if (evenOdd ? winding & 1 : winding)
                    touched[size_t(y / steps * size + x / steps)] = true;
            }
        }
        for (int i = 0; i < size * size; ++i) {
            if (touched[size_t(i)])
                ASSERT_TRUE(covered[size_t(i)]) << "round " << round << " pixel " << i % size << "," << i / size;
        }
        // Between the middle of pixels and their edge a line may pass unseen by the samples, but not far from them.
        for (int y = 1; y + 1 < size; ++y) {
            for (int x = 1; x + 1 < size; ++x) {
                bool near = false;
                for (int j = -1; j <= 1; ++j)
                    for (int i = -1; i <= 1; ++i)
                        near |= touched[size_t((y + j) * size + x + i)];
                if (covered[size_t(y * size + x)] && !near) {
                    // Only an edge itself may run here.
                    double distance = 1e9;
                    for (size_t i = 0; i < polygon.size(); ++i) {
                        Point a = polygon[i], b = polygon[(i + 1) % polygon.size()], p{x + 0.5, y + 0.5};
                        double dx = b.x - a.x, dy = b.y - a.y, square = dx * dx + dy * dy;
                        // The pixel's centre is projected onto the edge and held between its ends.
                        // Two equal corners have no direction, so the distance to that point is
                        // taken.
                        double t =
                            square > 0 ? std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / square, 0.0, 1.0) : 0;
                        distance = std::min(distance, std::hypot(a.x + t * dx - p.x, a.y + t * dy - p.y));
                    }
                    // The centre of a pixel is about 0.707 from its corners, so an edge that
                    // passes through the pixel is nearer than 0.75.
                    ASSERT_LT(distance, 0.75) << "round " << round << " pixel " << x << "," << y;
                }
            }
        }
    }
}

TEST(DrunShapes, LimitedRowsAreThoseOfTheWholeShape) {
    const auto scanTriangle = [](int32_t firstRow, int32_t endRow) {
        DrunScanConverter scan;
        scan.limitRows(firstRow, endRow);
        scan.moveTo({3.5, -900});
        // This corner lies in row 20, inside the limits, so one side ends and another begins
        // within the limited rows.
        scan.lineTo({400, 20.25});
        scan.lineTo({-70, 1000});
        return scan.makeShape(false);
    };
    const DrunShapePtr whole = scanTriangle(-2000, 2000), window = dizShapeFromRect(-100, 10, 500, 30);
    // No side is vertical, so the sweep goes row by row and ends exactly at row 30. The result can
    // be compared without being cut first.
    EXPECT_TRUE(dizShapeEquals(*scanTriangle(10, 30), *dizShapeIntersect(whole, window)));
}

TEST(DrunShapes, RoundingErrorsTouchNoPixel) {
    constexpr double error = 1e-9;
    const auto shapeOf = [](double left, double right, double slant, ePixelCoverage coverage) {
        DrunScanConverter scan;
        scan.moveTo({left, 3 - error});
        scan.lineTo({right, 3 + error});
        scan.lineTo({right + slant, 6 + error});
        scan.lineTo({left + slant, 6 - error});
        return scan.makeShape(false, coverage);
    };
    // Without rounding, floor and ceil would give columns 1 to 6 instead of 2 to 5. With no slant
    // the four points form an upright rectangle, which makeShape handles without the sweep; the
    // slanted shape below goes through it.
    EXPECT_TRUE(dizShapeEquals(*shapeOf(2 - error, 5 + error, 0, eTouchedPixels), *dizShapeFromRect(2, 3, 5, 6)));
    EXPECT_TRUE(dizShapeEquals(*shapeOf(2 - error, 5 + error, 3, eTouchedPixels), *shapeOf(2, 5, 3, eTouchedPixels)));
    // Both neighbours agree on whose the centres between them are.
    const DrunShapePtr left = shapeOf(2, 4.5 - error, 0, ePixelCentres),
                       right = shapeOf(4.5 + error, 7, 0, ePixelCentres);
    // The shared side at 4.5 runs through the centres of pixel 4. Both sides round to it exactly:
    // the left shape ends before pixel 4 and the right one begins with it.
    EXPECT_FALSE(dizShapeIntersects(*left, *right));
    EXPECT_TRUE(dizShapeEquals(*dizShapeUnion(left, right), *dizShapeFromRect(2, 3, 7, 6)));
}

TEST(DrunShapes, ThinAndDistantAreas) {
    auto shapeOf = [](std::initializer_list<Point> points) {
        DrunScanConverter scan;
        scan.moveTo(*points.begin());
        // The first point is added twice, so a rectangle has five points here and the last differs
        // from the first. isRectangle refuses it, and the sweep has to find the pixels.
        for (const Point& point : points)
            scan.lineTo(point);
        return scan.makeShape(false);
    };
    // A rectangle covers exactly the pixels it touches, and one at least.
    EXPECT_TRUE(dizShapeEquals(*shapeOf({{2, 3}, {5, 3}, {5, 4}, {2, 4}}), *dizShapeFromRect(2, 3, 5, 4)));
    EXPECT_TRUE(dizShapeEquals(*shapeOf({{2.5, 3}, {2.5, 3}, {2.5, 6}, {2.5, 6}}), *dizShapeFromRect(2, 3, 3, 6)));
    // Too far away to be drawn, or nowhere at all.
    for (const double far : {6e5, -6e5, 1e300, -1e300}) {
        // Sideways, the lines are kept until makeShape finds them all beyond the limit of 500000.
        // In the next check they lie beyond it in height, and addLine drops them.
        EXPECT_TRUE(shapeOf({{far, 0}, {far * 1.5, 5}, {far, 9}})->isEmpty()) << far;
        EXPECT_TRUE(shapeOf({{0, far}, {5, far * 1.5}, {9, far}})->isEmpty()) << far;
    }
    EXPECT_TRUE(shapeOf({{0, 0}, {NAN, 5}, {4, 9}})->isEmpty());
    // A triangle that reaches far out stays cheap and covers what lies near.
    DrunShapePtr huge = shapeOf({{-1e12, -1e12}, {1e12, 0}, {-1e12, 1e12}});
    EXPECT_TRUE(dizShapeContains(*huge, *dizShapeFromRect(0, -10, 10, 10)));
}

} // namespace DIZ

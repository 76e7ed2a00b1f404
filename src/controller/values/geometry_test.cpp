/*
 * Checks the matrix and rectangle functions against results worked out by hand. The comparisons
 * are exact, which works because the inputs are small whole numbers or repeat the very calls that
 * the code makes.
 */
#include "controller/values/geometry.h"

#include <gtest/gtest.h>

using namespace DIZ;

TEST(Matrix, turnsByQuartersExactly) {
    constexpr double quarter = std::numbers::pi / 2;
    struct {
        double angle;
        Matrix expected;
    } cases[] = {
        {quarter, {0, 1, -1, 0, 3, 4}},
        {-quarter, {0, -1, 1, 0, 3, 4}},
        {4 * quarter, {1, 0, 0, 1, 3, 4}},
        {-6 * quarter, {-1, 0, 0, -1, 3, 4}},
        {0.5, {std::cos(0.5), std::sin(0.5), -std::sin(0.5), std::cos(0.5), 3, 4}},
    };
    for (auto c : cases) {
        Matrix m{1, 0, 0, 1, 3, 4};
        rotateMatrix(m, c.angle);
        // Without the rounding in rotateMatrix, the cosine of a quarter turn would be about 6e-17
        // and not 0.
        EXPECT_EQ(m, c.expected) << c.angle;
    }
}

TEST(Matrix, appliesTheNewOneFirst) {
    Matrix m{2, 0, 0, 2, 0, 0};
    multiplyMatrix(m, {1, 0, 0, 1, 5, 7});
    // The origin is first moved to (5, 7) and then doubled.
    EXPECT_EQ(m.map(0, 0), (Point{10, 14}));
    Matrix inverse;
    ASSERT_TRUE(invertMatrix(m, inverse));
    EXPECT_EQ(concat(m, inverse), Matrix());
    // The determinant is 1 * 4 - 2 * 2 = 0.
    EXPECT_FALSE(invertMatrix({1, 2, 2, 4, 0, 0}, inverse));
}

TEST(Rect, growsToTheBoxOfItsImage) {
    struct {
        Rect rect;
        bool ignoreTranslation;
        Rect expected;
    } cases[] = {
        {{0, 0, 10, 20}, false, {-15, 5, 20, 10}},
        {{0, 0, 10, 20}, true, {-20, 0, 20, 10}},
        {{1, 1, -1, 5}, false, {1, 1, -1, 5}},
    };
    for (auto c : cases) {
        // The matrix maps (x, y) to (5 - y, x + 5), so heights from 0 to 20 become x from -15 to
        // 5.
        transformRectBounds(Matrix{0, 1, -1, 0, 5, 5}, c.rect, c.ignoreTranslation);
        EXPECT_EQ(c.rect, c.expected);
    }
}

// Points, rectangles and affine matrices.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

namespace DIZ {

template<class T> struct PointTmpl {
    T x = 0, y = 0;
    bool operator==(const PointTmpl&) const = default;
};

// A rectangle is empty when its width or height is negative.
template<class T> struct RectTmpl {
    T x = 0, y = 0, width = 0, height = 0;
    bool isEmpty() const { return width < 0 || height < 0; }
    bool operator==(const RectTmpl&) const = default;
};

// A matrix maps (x, y) to (a x + c y + e, b x + d y + f), as in PDF.
template<class T> struct MatrixTmpl {
    T a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    T determinant() const { return a * d - b * c; }
    PointTmpl<T> map(T x, T y) const { return {a * x + c * y + e, b * x + d * y + f}; }
    PointTmpl<T> map(PointTmpl<T> p) const { return map(p.x, p.y); }
    bool operator==(const MatrixTmpl&) const = default;
};

using Point = PointTmpl<double>;
using Rect = RectTmpl<double>;
using Matrix = MatrixTmpl<double>;

// The result maps a point by `first` and then by `second`.
template<class T> MatrixTmpl<T> concat(const MatrixTmpl<T>& first, const MatrixTmpl<T>& second) {
    const MatrixTmpl<T>&o = first, &m = second;
    return {m.a * o.a + m.c * o.b, m.b * o.a + m.d * o.b,       m.a * o.c + m.c * o.d,
            m.b * o.c + m.d * o.d, m.a * o.e + m.c * o.f + m.e, m.b * o.e + m.d * o.f + m.f};
}

// Afterwards a point is mapped by o first, then by what m was.
template<class T> void multiplyMatrix(MatrixTmpl<T>& m, const MatrixTmpl<T>& o) { m = concat(o, m); }

// Returns false and leaves the inverse unchanged when the matrix is singular.
template<class T> bool invertMatrix(const MatrixTmpl<T>& m, MatrixTmpl<T>& inverse) {
    T det = m.determinant();
    if (det == 0 || !std::isfinite(1 / det))
        return false;
    inverse = {
        m.d / det, -m.b / det, -m.c / det, m.a / det, (m.c * m.f - m.d * m.e) / det, (m.b * m.e - m.a * m.f) / det};
    return true;
}

// Makes m rotate by an angle in radians before what it did so far. Quarter turns leave no rounding error.
template<class T> void rotateMatrix(MatrixTmpl<T>& m, T angle) {
    double sine = std::sin(double(angle)), cosine = std::cos(double(angle));
    if (std::abs(std::remainder(double(angle), std::numbers::pi / 2)) <= 1e-6) {
        sine = std::round(sine);
        cosine = std::round(cosine);
    }
    multiplyMatrix(m, MatrixTmpl<T>{T(cosine), T(sine), T(-sine), T(cosine), 0, 0});
}

// Replaces a rectangle by the axis-aligned box around its image. An empty rectangle stays as it is.
template<class T> void transformRectBounds(MatrixTmpl<T> m, RectTmpl<T>& rect, bool ignoreTranslation = false) {
    if (rect.isEmpty())
        return;
    if (ignoreTranslation)
        m.e = m.f = 0;
    PointTmpl<T> corners[] = {m.map(rect.x, rect.y), m.map(rect.x + rect.width, rect.y),
                              m.map(rect.x, rect.y + rect.height), m.map(rect.x + rect.width, rect.y + rect.height)};
    auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
    auto [low, high] = std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
    rect = {left, low, right - left, high - low};
}

} // namespace DIZ

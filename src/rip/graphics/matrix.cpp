// 2D affine matrices.
#include "rip/graphics/matrix.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Maps points and distances through a matrix or back through its inverse, and multiplies and
// inverts whole matrices. The forward mappings add a finiteness check to the inline ones of the
// header, and both backward mappings end in scaled_inverse. Determinants are taken in double
// precision, and only an exact 0 counts as singular. Results are complete before the first output
// is written, which is what lets an output share storage with an input.
double determinant(const rip_matrix& m) { return double(m.a) * m.d - double(m.b) * m.c; }

// Scales in double precision after the differences were taken in single: results match for equal inputs whichever
// of the callers computes them.
bool scaled_inverse(const rip_matrix& m, float dx, float dy, float& out_x, float& out_y) {
    const double det = determinant(m);
    if (det == 0)
        return false;
    const double r = 1 / det;
    const float x = float((m.d * dx - m.c * dy) * r);
    const float y = float((m.a * dy - m.b * dx) * r);
    out_x = x;
    out_y = y;
    // A determinant close to 0 passes the test above but can still make the quotient overflow, so
    // the outputs may hold infinities when this returns false.
    return std::isfinite(x) && std::isfinite(y);
}

} // namespace

bool mtx_transform(const rip_matrix& m, float x, float y, float& out_x, float& out_y) {
    const auto [u, v] = mtx_point(m, {x, y});
    out_x = u;
    out_y = v;
    return std::isfinite(u) && std::isfinite(v);
}

bool mtx_dtransform(const rip_matrix& m, float dx, float dy, float& out_x, float& out_y) {
    const auto [u, v] = mtx_distance(m, {dx, dy});
    out_x = u;
    out_y = v;
    return std::isfinite(u) && std::isfinite(v);
}

bool mtx_itransform(const rip_matrix& m, float x, float y, float& out_x, float& out_y) {
    // The translation is applied last on the way forward, so it comes off first on the way back.
    return scaled_inverse(m, x - m.tx, y - m.ty, out_x, out_y);
}

bool mtx_idtransform(const rip_matrix& m, float dx, float dy, float& out_x, float& out_y) {
    return scaled_inverse(m, dx, dy, out_x, out_y);
}

void mtx_concat(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2) {
    // The braces build a whole temporary before the assignment, so `out` may be m1 or m2. Order
    // matters: a shift by 10 and then a scale by 2 gives tx = 10 * 2 = 20, the other way round tx
    // = 10.
    out = {m1.a * m2.a + m1.b * m2.c, m1.a * m2.b + m1.b * m2.d,           m1.c * m2.a + m1.d * m2.c,
           m1.c * m2.b + m1.d * m2.d, m1.tx * m2.a + m1.ty * m2.c + m2.tx, m1.tx * m2.b + m1.ty * m2.d + m2.ty};
}

void mtx_concat_linear(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2) {
    out = {m1.a * m2.a + m1.b * m2.c, m1.a * m2.b + m1.b * m2.d,   m1.c * m2.a + m1.d * m2.c,
           m1.c * m2.b + m1.d * m2.d, m1.tx * m2.a + m1.ty * m2.c, m1.tx * m2.b + m1.ty * m2.d};
}

void mtx_invert(rip_matrix& out, const rip_matrix& m) {
    const double det = determinant(m);
    if (det == 0)
        return;
    const double r = 1 / det;
    out = {float(m.d * r),
           float(-m.b * r),
           float(-m.c * r),
           float(m.a * r),
           float(-(double(m.tx) * m.d - double(m.ty) * m.c) * r),
           float((double(m.tx) * m.b - double(m.ty) * m.a) * r)};
}

void mtx_concat_inverse(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2) {
    // Without this test mtx_invert would leave `inverse` at its default, the identity, and `out`
    // would become a plain copy of m2 instead of staying as it was.
    if (determinant(m1) == 0)
        return;
    rip_matrix inverse;
    mtx_invert(inverse, m1);
    mtx_concat(out, m2, inverse);
}

void mtx_concat_inverse_left(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2) {
    if (determinant(m1) == 0)
        return;
    rip_matrix inverse;
    mtx_invert(inverse, m1);
    mtx_concat(out, inverse, m2);
}

bool mtx_transform_rect(const rip_matrix& m, float& x0, float& y0, float& x1, float& y1) {
    const float xs[] = {x0, x0, x1, x1}, ys[] = {y0, y1, y0, y1};
    float u[4], v[4];
    // All four corners are mapped, since a rotation or shear can make any of them the extreme one.
    // The arguments are overwritten only after the last corner has passed.
    for (int i = 0; i < 4; ++i)
        if (!mtx_transform(m, xs[i], ys[i], u[i], v[i]))
            return false;
    const auto [left, right] = std::minmax_element(u, u + 4);
    const auto [bottom, top] = std::minmax_element(v, v + 4);
    x0 = *left;
    y0 = *bottom;
    x1 = *right;
    y1 = *top;
    return true;
}

bool mtx_is_usable(const rip_matrix& m) {
    const double determinant = double{m.a} * m.d - double{m.b} * m.c;
    // One infinity or NaN among the six numbers spreads through the sum, so a single check covers
    // them all. It also catches a NaN determinant, which passes `!= 0`.
    return determinant != 0 && std::isfinite(determinant + m.tx + m.ty);
}

} // namespace rip

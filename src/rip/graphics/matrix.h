// 2D affine matrices: the value type and the small routines that the whole engine calls.
#pragma once

#include <span>

namespace rip {

// A point (x, y) maps to (a*x + c*y + tx, b*x + d*y + ty).
struct rip_matrix {
    float a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

    bool operator==(const rip_matrix&) const = default;
};
static_assert(sizeof(rip_matrix) == 24);

struct device_point {
    float x = 0, y = 0;

    bool operator==(const device_point&) const = default;
};

inline constexpr rip_matrix identity_matrix;

// These map a point, and a distance, which the translation leaves out. Neither checks that the result is finite.
constexpr device_point mtx_point(const rip_matrix& m, device_point p) {
    return {m.a * p.x + m.c * p.y + m.tx, m.b * p.x + m.d * p.y + m.ty};
}
constexpr device_point mtx_distance(const rip_matrix& m, device_point d) {
    return {m.a * d.x + m.c * d.y, m.b * d.x + m.d * d.y};
}

// The transforms below return false when a result is not finite or the matrix can't be inverted; an output may then
// already be written. Outputs may be the same variables as the inputs.
[[nodiscard]] bool mtx_transform(const rip_matrix& m, float x, float y, float& out_x, float& out_y);
[[nodiscard]] bool mtx_dtransform(const rip_matrix& m, float dx, float dy, float& out_x, float& out_y);
[[nodiscard]] bool mtx_itransform(const rip_matrix& m, float x, float y, float& out_x, float& out_y);
[[nodiscard]] bool mtx_idtransform(const rip_matrix& m, float dx, float dy, float& out_x, float& out_y);

// Products read from left to right: m1, then m2. The output may be one of the inputs.
void mtx_concat(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2);
// Applies m1, and then m2 without its translation.
void mtx_concat_linear(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2);

// A singular matrix (determinant exactly 0) leaves the output as it was: callers test first where it matters.
void mtx_invert(rip_matrix& out, const rip_matrix& m);
void mtx_concat_inverse(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2);      // m2 x inverse(m1)
void mtx_concat_inverse_left(rip_matrix& out, const rip_matrix& m1, const rip_matrix& m2); // inverse(m1) x m2

inline bool mtx_is_identity(const rip_matrix& m) { return m == identity_matrix; }
inline void mtx_set(rip_matrix& out, float a, float b, float c, float d, float tx, float ty) {
    out = {a, b, c, d, tx, ty};
}

// Replaces the rectangle by the box of its mapped corners. When one of them is not finite, it writes nothing and
// returns false.
[[nodiscard]] bool mtx_transform_rect(const rip_matrix& m, float& x0, float& y0, float& x1, float& y1);

// True if the matrix can be inverted, and all its numbers are finite.
bool mtx_is_usable(const rip_matrix& m);
// A conformal matrix scales uniformly, and may rotate and mirror: circles stay circles.
inline bool mtx_is_conformal(const rip_matrix& m) { return (m.a == m.d && m.b == -m.c) || (m.a == -m.d && m.b == m.c); }

} // namespace rip

// Arithmetic with points that stand for vectors.
#pragma once

#include "controller/values/geometry.h"

#include <cmath>

namespace DIZ {

constexpr Point operator+(const Point& a, const Point& b) { return {a.x + b.x, a.y + b.y}; }
constexpr Point operator-(const Point& a, const Point& b) { return {a.x - b.x, a.y - b.y}; }
constexpr double dot(const Point& a, const Point& b) { return a.x * b.x + a.y * b.y; }
// The sign tells the side: (1, 0) and (0, 1) give 1, and in reverse order -1. Parallel vectors
// give 0.
constexpr double cross(const Point& a, const Point& b) { return a.x * b.y - a.y * b.x; }
// For example, (3, 4) has the length 5.
inline double length(const Point& a) { return std::sqrt(dot(a, a)); }

} // namespace DIZ

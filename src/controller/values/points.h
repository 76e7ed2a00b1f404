// Sums and differences of points, which stand for vectors then.
#pragma once

#include "controller/values/geometry.h"

namespace DIZ {

constexpr Point operator+(const Point& a, const Point& b) { return {a.x + b.x, a.y + b.y}; }
constexpr Point operator-(const Point& a, const Point& b) { return {a.x - b.x, a.y - b.y}; }

} // namespace DIZ

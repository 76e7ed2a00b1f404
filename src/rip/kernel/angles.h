// These functions take degrees, and are exact where PostScript programs expect it: `90 sin` is 1.
#pragma once

namespace rip {

float sin_deg(float x);
float cos_deg(float x);
float tan_deg(float x);
// Returns the angle of the vector (x, y), or 0 when both are 0. Below the axis the angle lies between 180 and 360 in
// the full circle, and is negative otherwise.
float atan2_deg(float y, float x, bool full_circle);

} // namespace rip

// Trigonometry in degrees, exact where PostScript programs expect it (90 sin is 1).
#pragma once

namespace rip {

float sin_deg(float x);
float cos_deg(float x);
float tan_deg(float x);
// The angle of the vector (x, y); 0 when both are 0. Below the axis from 180 to 360 in the full circle, else negative.
float atan2_deg(float y, float x, bool full_circle);

} // namespace rip

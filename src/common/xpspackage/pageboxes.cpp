#include "common/xpspackage/pageboxes.h"

namespace DIZ {

namespace {

// Writers round their boxes, and some compute them in single precision.
constexpr double boxTolerance = 1e-4;
bool exceeds(double a, double b) { return float(a) > float(b) && a - b > boxTolerance; }

} // namespace

bool isValidContentBox(const Rect& box, double width, double height) {
    return box.x >= 0 && box.y >= 0 && box.x < width - boxTolerance && box.y < height - boxTolerance &&
           !exceeds(box.width, width - box.x) && !exceeds(box.height, height - box.y);
}

bool isValidBleedBox(const Rect& box, double width, double height) {
    return box.x <= 0 && box.y <= 0 && !exceeds(width - box.x, box.width) && !exceeds(height - box.y, box.height);
}

} // namespace DIZ

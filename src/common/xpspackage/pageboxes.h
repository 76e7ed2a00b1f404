// What XPS demands of the boxes of a page.
#pragma once

#include "controller/values/geometry.h"

namespace DIZ {

// The content box lies within the page, and the page within the bleed box.
bool isValidContentBox(const Rect& box, double width, double height);
bool isValidBleedBox(const Rect& box, double width, double height);

} // namespace DIZ

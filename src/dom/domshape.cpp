#include "dom/domshape.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses shapeClasses() { return {}; }

} // namespace DIZ

#include "dom/dommatrix.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses matrixClasses() { return {}; }

} // namespace DIZ

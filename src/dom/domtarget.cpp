#include "dom/domtarget.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses targetClasses() { return {}; }

} // namespace DIZ

#include "dom/domcatalog.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses catalogClasses() { return {}; }

} // namespace DIZ

#include "dom/domresources.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses resourceClasses() { return {}; }

} // namespace DIZ

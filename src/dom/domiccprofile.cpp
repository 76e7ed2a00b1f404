#include "dom/domiccprofile.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses iccProfileClasses() { return {}; }

} // namespace DIZ

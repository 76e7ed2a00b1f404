#include "dom/domsecurity.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses securityClasses() { return {}; }

} // namespace DIZ

#include "dom/domsequence.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses sequenceClasses() { return {}; }

} // namespace DIZ

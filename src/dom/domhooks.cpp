#include "dom/domhooks.h"

namespace DIZ {

CDOMHooks domHooks;

} // namespace DIZ

#include "dom/domsfnt.h"

namespace DIZ {} // namespace DIZ

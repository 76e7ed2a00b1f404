#include "dom/domglyphsutil.h"

namespace DIZ {} // namespace DIZ

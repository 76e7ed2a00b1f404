#include "dom/domfont.h"

namespace DIZ {} // namespace DIZ

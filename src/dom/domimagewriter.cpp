#include "dom/domimagewriter.h"

namespace DIZ {} // namespace DIZ

#include "dom/dommetadata.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses metadataClasses() { return {}; }

} // namespace DIZ

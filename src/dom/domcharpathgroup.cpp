#include "dom/domcharpathgroup.h"

#include "dom/domgeometry.h"
#include "dom/domnode.h"
#include "dom/dompath.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMCharPathGroup::Data, Data);

CDOMClasses charPathGroupClasses() { return {}; }

} // namespace DIZ

#include "dom/domtile.h"

#include "dom/domnode.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMTile::Data, Data);
DOM_RECORD_BODY(IDOMFragment::Data, Data);

CDOMClasses tileClasses() { return {}; }

} // namespace DIZ

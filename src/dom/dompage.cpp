#include "dom/dompage.h"

#include "dom/domgroup.h"
#include "dom/domimage.h"
#include "dom/domjobtk.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMFixedPage::Data, Data);

CDOMClasses pageClasses() { return {}; }

} // namespace DIZ

/*
 * Expands the OpenType font's record body and returns a default-made CDOMClasses.
 */
#include "dom/domfontopentype.h"

#include "dom/domfontsource.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMFontOpenType::Data, Data);

CDOMClasses fontOpenTypeClasses() { return {}; }

} // namespace DIZ

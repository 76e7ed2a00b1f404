/*
 * Expands the record bodies of the two stream-based font sources and returns a default-made
 * CDOMClasses.
 */
#include "dom/domfontsource.h"

#include "dom/domregister.h"

#include "controller/edlstream.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMFontSourceStreamFilter::Data, Data);
DOM_RECORD_BODY(IDOMFontSourceFromStream::Data, Data);

CDOMClasses fontSourceClasses() { return {}; }

} // namespace DIZ

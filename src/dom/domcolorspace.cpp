/*
 * Expands the record bodies of the ICC-based and indexed colour spaces and returns a default-made
 * CDOMClasses.
 */
#include "dom/domcolorspace.h"

#include "dom/domfunction.h"
#include "dom/domiccprofile.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMColorSpaceICCBased::Data, Data);
DOM_RECORD_BODY(IDOMColorSpaceIndexed::Data, Data);

CDOMClasses colorSpaceClasses() { return {}; }

} // namespace DIZ

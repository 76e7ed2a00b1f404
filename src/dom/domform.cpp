/*
 * Expands the record bodies of forms and their instances and returns a default-made CDOMClasses.
 */
#include "dom/domform.h"

#include "dom/dombrush.h"
#include "dom/domregister.h"

#include "drunvexa/pdfobject.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMForm::Data, Data);
DOM_RECORD_BODY(IDOMFormInstance::Data, Data);

CDOMClasses formClasses() { return {}; }

} // namespace DIZ

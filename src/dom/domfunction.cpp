/*
 * Expands the record bodies of stitching, grouping and PostScript calculator functions and returns
 * a default-made CDOMClasses.
 */
#include "dom/domfunction.h"

#include "dom/domregister.h"

#include "drunvexa/pdfobject.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMStitchingFunction::Data, Data);
DOM_RECORD_BODY(IDOMGroupingFunction::Data, Data);
DOM_RECORD_BODY(IDOMPostScriptCalculatorFunction::Data, Data);

CDOMClasses functionClasses() { return {}; }

} // namespace DIZ

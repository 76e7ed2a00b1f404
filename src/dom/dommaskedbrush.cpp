#include "dom/dommaskedbrush.h"

#include "dom/dombrush.h"
#include "dom/domcolor.h"
#include "dom/domfunction.h"
#include "dom/domgroup.h"
#include "dom/domimage.h"
#include "dom/domregister.h"

#include "drunvexa/contentdetails.h"
#include "drunvexa/pdfobject.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMMaskedBrush::Data, Data);
DOM_RECORD_BODY(IDOMSoftMaskBrush::Data, Data);

CDOMClasses maskedBrushClasses() { return {}; }

} // namespace DIZ

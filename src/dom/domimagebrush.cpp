#include "dom/domimagebrush.h"

#include "dom/domiccprofile.h"
#include "dom/domimage.h"
#include "dom/domregister.h"

#include "drunvexa/contentdetails.h"
#include "drunvexa/pdfobject.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMImageBrush::Data, Data);

CDOMClasses imageBrushClasses() { return {}; }

} // namespace DIZ

#include "dom/domimagebrush.h"

#include "dom/domiccprofile.h"
#include "dom/domimage.h"
#include "dom/domregister.h"

#include "drunvexa/contentdetails.h"
#include "drunvexa/pdfobject.h"

#include "controller/edlerror.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMImageBrush::Data, Data);

// Not there yet.
shared_ptr<IDOMImageBrush> IDOMImageBrush::create(IEDLClassFactory*, const shared_ptr<IDOMImage>&, const Rect&,
                                                  const Rect&, const Matrix&, float, int32_t, const Alternates&,
                                                  const shared_ptr<DrunVexa::IOptionalContentDetails>&,
                                                  const shared_ptr<DrunVexa::IPDFObject>&) {
    throwError(errUnsupported);
}

CDOMClasses imageBrushClasses() { return {}; }

} // namespace DIZ

#include "dom/domimage.h"

#include "dom/domcolorspace.h"
#include "dom/domimagebrush.h"
#include "dom/domimagefilter.h"
#include "dom/domregister.h"

#include "drunvexa/contentdetails.h"

#include "controller/edlerror.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMRawImage::Data, Data);
DOM_RECORD_BODY(IDOMTrivialImage::Data, Data);
DOM_RECORD_BODY(IDOMCachedImage::Data, Data);
DOM_RECORD_BODY(IDOMFilteredImage::Data, Data);
DOM_RECORD_BODY(IDOMCompositeImage::Data, Data);
DOM_RECORD_BODY(IDOMRecombineImage::Data, Data);
DOM_RECORD_BODY(IDOMRecombineAlphaImage::Data, Data);
DOM_RECORD_BODY(IDOMPDFImage::Data, Data);
DOM_RECORD_BODY(IDOMPCLImage::Data, Data);
DOM_RECORD_BODY(IDOMPDFAlternateImage::Data, Data);

// Not there yet.
shared_ptr<IDOMRawImage> IDOMRawImage::create(IEDLClassFactory*, shared_ptr<IImageFrameWriter>&,
                                              const shared_ptr<IDOMColorSpace>&, uint32_t, uint32_t, uint8_t, double,
                                              double, int32_t, const shared_ptr<IInputStream>&,
                                              const shared_ptr<IOutputStream>&) {
    throwError(errUnsupported);
}

CDOMClasses imageClasses() { return {}; }

} // namespace DIZ

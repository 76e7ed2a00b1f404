#include "dom/domimagefilter.h"

#include "dom/domcolor.h"
#include "dom/domcolorspace.h"
#include "dom/domdevicen.h"
#include "dom/domimage.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMImageColorSpaceSubstitutionFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageMaskExpanderFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageColorConverterFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageSpotMergerFilter::CProcessConversion, CProcessConversion);
DOM_RECORD_BODY(IDOMImageSpotMergerFilter::Data, Data);
DOM_RECORD_BODY(IDOMImagePermuteFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageMatteRemoverFilter::Data, Data);

CDOMClasses imageFilterClasses() { return {}; }

} // namespace DIZ

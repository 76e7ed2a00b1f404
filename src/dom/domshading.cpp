#include "dom/domshading.h"

#include "dom/domcolor.h"
#include "dom/domcolorspace.h"
#include "dom/domfunction.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(CDOMShadingData, CDOMShadingData);
DOM_RECORD_BODY(IDOMShadingPatternType1Brush::Data, Data);
DOM_RECORD_BODY(IDOMShadingPatternType2Brush::Data, Data);
DOM_RECORD_BODY(IDOMShadingPatternType3Brush::Data, Data);

CDOMClasses shadingClasses() { return {}; }

} // namespace DIZ

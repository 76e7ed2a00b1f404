#include "dom/domtilingbrush.h"

#include "dom/domcolor.h"
#include "dom/domnode.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMTilingPatternBrush::Data, Data);

CDOMClasses tilingBrushClasses() { return {}; }

} // namespace DIZ

/*
 * Compiles the visual brush record's special members; its class list is empty.
 */
#include "dom/domvisualbrush.h"

#include "dom/domnode.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMVisualBrush::Data, Data);

CDOMClasses visualBrushClasses() { return {}; }

} // namespace DIZ

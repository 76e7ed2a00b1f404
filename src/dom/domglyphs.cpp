/*
 * Expands the record body of IDOMGlyphs, a run of text, and returns a default-made CDOMClasses.
 */
#include "dom/domglyphs.h"

#include "dom/dombrush.h"
#include "dom/domfont.h"
#include "dom/domgeometry.h"
#include "dom/domregister.h"
#include "dom/domtarget.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMGlyphs::Data, Data);

CDOMClasses glyphsClasses() { return {}; }

} // namespace DIZ

/*
 * Expands the glyph's record body and returns a default-made CDOMClasses.
 */
#include "dom/domglyph.h"

#include "dom/domregister.h"

#include "common/libfont/glyphname.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMGlyph::Data, Data);

CDOMClasses glyphClasses() { return {}; }

} // namespace DIZ

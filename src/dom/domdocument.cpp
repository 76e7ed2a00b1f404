/*
 * Expands the record bodies of the document sequence and the fixed document, and returns a
 * default-made CDOMClasses for them.
 */
#include "dom/domdocument.h"

#include "dom/domimage.h"
#include "dom/domjobtk.h"
#include "dom/dommetadata.h"
#include "dom/domoutline.h"
#include "dom/domregister.h"
#include "dom/domsecurity.h"
#include "dom/domtarget.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMDocumentSequence::Data, Data);
DOM_RECORD_BODY(IDOMFixedDocument::Data, Data);

CDOMClasses documentClasses() { return {}; }

} // namespace DIZ

// These functions bring what a document has besides the marks of its pages, such as its outline and annotations, from
// the storage into the distilled file.
#pragma once

#include "drun/distillerhost/host.h"

namespace DIZ {

// Call this before the first page. With a length, the file is an update behind that many bytes of the storage's own
// file.
void beginDistilledDocument(CDistillerHost& host, int64_t lengthOfUpdatedFile);
// Call this before the marks of the storage's current page.
void beginDistilledPage(CDistillerHost& host);
// Call this when its marks are written, and the appearances of its annotations. Most pages of long mailings are
// complete then, and need little memory until the end of the document.
void finishDistilledPage(CDistillerHost& host);
// An appearance has been captured as a form under this reference, unless it had nothing to show.
void bindDistilledAppearance(CDistillerHost& host, const DrunVexa::CPDFReference& reference);
// Call this after the last page, when the storage is complete.
void finishDistilledDocument(CDistillerHost& host);

} // namespace DIZ

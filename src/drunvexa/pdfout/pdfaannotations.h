// The annotations of a PDF/A page: each is printed, and has exactly one way to look.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

namespace DrunVexa {

// Those that are not seen leave the page. Those that the version forbids become part of its content. The form is the
// document's, or null.
void applyPDFAAnnotationRules(DIZ::IEDLClassFactory* factory, const CPDFOutputOptions& options,
                              const shared_ptr<IForm>& form, IPage& page);

} // namespace DrunVexa

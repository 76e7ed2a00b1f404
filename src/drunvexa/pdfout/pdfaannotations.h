// The annotations of a PDF/A page: each is printed, and has exactly one way to look.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

namespace DrunVexa {

class CAnnotationPrinter;

// Removes the annotations that are not seen, and makes those that the version forbids part of the page's content.
// `form` is the document's interactive form, or null.
void applyPDFAAnnotationRules(DIZ::IEDLClassFactory* factory, const CPDFOutputOptions& options,
                              const shared_ptr<IForm>& form, CAnnotationPrinter& printer, IPage& page);

} // namespace DrunVexa

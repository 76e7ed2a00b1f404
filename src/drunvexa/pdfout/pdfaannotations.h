// The annotations of a PDF/A page: each is printed, and has exactly one way to look.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

namespace DrunVexa {

class CAnnotationPrinter;
class IDocument;

struct CPDFAAnnotationContext {
    DIZ::IEDLClassFactory* factory;
    const CPDFOutputOptions& options;
    CAnnotationPrinter& printer;
    IDocument& document;
    shared_ptr<IForm> form; // It is null when the document has none.
};

// Removes the annotations that are not seen, and makes those that the version forbids part of the page's content.
void applyPDFAAnnotationRules(const CPDFAAnnotationContext& context, IPage& page);

} // namespace DrunVexa

// What becomes of digital signatures in a written PDF file.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include <vector>

namespace DIZ {
class CPDFDocumentStorage;
}

namespace DrunVexa {

// A signature vouches for the bytes of the file that it was made in, so it never holds in a new one. Its field stays,
// with the look that it has on the page, and can be signed again.
void leaveOutSignatures(DIZ::CPDFDocumentStorage& storage);
// An update keeps the signatures of its own file. These pages come from others.
void leaveOutSignaturesOn(DIZ::CPDFDocumentStorage& storage, const std::vector<CPDFReference>& pages);

} // namespace DrunVexa

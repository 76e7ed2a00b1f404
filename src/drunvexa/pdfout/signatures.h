#pragma once

namespace DIZ {
class CPDFDocumentStorage;
}

namespace DrunVexa {

// A signature vouches for the bytes of the file that it was made in, so it never holds in a new one. Its field stays,
// with the look that it has on the page, and can be signed again.
void leaveOutSignatures(DIZ::CPDFDocumentStorage& storage);

} // namespace DrunVexa

// This presents a document storage as an object source, for PDF objects that come from no PDF file.
#pragma once

#include "drunvexa/pdfdoc/pdfobjectsource.h"

namespace DIZ {
class CPDFDocumentStorage;
}

namespace DrunVexa {

// The source only reads the storage.
shared_ptr<IPdfObjectSource> createStoreObjectSource(const shared_ptr<DIZ::CPDFDocumentStorage>& storage);

} // namespace DrunVexa

// A storage as the source of objects, for documents that have PDF objects and no PDF file.
#pragma once

#include "drunvexa/pdfdoc/pdfobjectsource.h"

namespace DIZ {
class CPDFDocumentStorage;
}

namespace DrunVexa {

// The storage is only read.
shared_ptr<IPdfObjectSource> createStoreObjectSource(const shared_ptr<DIZ::CPDFDocumentStorage>& storage);

} // namespace DrunVexa

// File specifications of PDF as the SDK's own.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include "controller/values/filespec.h"

#include <functional>

namespace DrunVexa {

// Follows references into wherever the objects come from; null for what leads nowhere.
using PDFResolver = std::function<shared_ptr<IPDFObject>(const shared_ptr<IPDFObject>&)>;

// A URL, an embedded file or the name of a file. Null for what is no file specification.
shared_ptr<DIZ::IFileSpec> readFileSpec(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value,
                                        const PDFResolver& resolve);
// The dictionary itself when it has a file's name, else the first below it that has one under the keys for such names;
// or null.
shared_ptr<IPDFDictionary> findFileSpec(const shared_ptr<IPDFDictionary>& holder, const PDFResolver& resolve);
// Null when no file is embedded. Its name may be missing.
shared_ptr<DIZ::IFileSpecAsEmbeddedData>
readEmbeddedFile(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value, const PDFResolver& resolve);

// Empty for what is no string or no valid text.
CEDLString readText(const shared_ptr<IPDFObject>& string);

} // namespace DrunVexa

// These functions read PDF's file specifications into the SDK's own objects.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include "controller/values/filespec.h"

#include <functional>

namespace DrunVexa {

// A resolver follows a reference into wherever the objects come from, and returns null if it leads nowhere.
using PDFResolver = std::function<shared_ptr<IPDFObject>(const shared_ptr<IPDFObject>&)>;

// The keys of a file's name and of its embedded content, in the order of preference.
inline constexpr const char* fileNameKeys[] = {"UF", "F", "DOS", "Unix", "Mac"};

// Returns a URL, an embedded file or a file name, or null if the value is no file specification.
shared_ptr<DIZ::IFileSpec> readFileSpec(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value,
                                        const PDFResolver& resolve);
// Returns the holder itself if it names a file. Otherwise it searches the dictionaries under the keys for file names
// (/UF, /F and so on), and returns the first that names a file, or null.
shared_ptr<IPDFDictionary> findFileSpec(const shared_ptr<IPDFDictionary>& holder, const PDFResolver& resolve);
// Returns the name in UTF-8, or an empty text. The dictionary may also be an action that holds the names itself.
CEDLString readFileName(const IPDFDictionary& specification, const PDFResolver& resolve);
// Returns null if no file is embedded. The file's name may be empty. Its data are not unpacked before somebody reads
// them: many names may stand for one large file, and most callers only want the names.
shared_ptr<DIZ::IFileSpecAsEmbeddedData>
readEmbeddedFile(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value, const PDFResolver& resolve);

// Gives an embedded file the names, the type and the relationship that PDF/A-3 asks for, where they are missing.
// Returns whether anything was; a specification without an embedded file stays as it is.
bool completeFileSpecification(DIZ::IEDLClassFactory* factory, IPDFDictionary& specification,
                               const PDFResolver& resolve);

// Decodes a text string to UTF-8. The result is empty if the object is no string.
CEDLString readText(const shared_ptr<IPDFObject>& string);

} // namespace DrunVexa

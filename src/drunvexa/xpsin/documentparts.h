// The parts that describe a document without drawing anything: its outline and the package's core properties.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// Returns null if the document structure has no outline.
shared_ptr<IDOMOutline> readOutline(CXPSProcessor& processor, const CXPSInputPart& documentStructure);

// The properties are texts under the local names of their elements. The three dates become IEDLTime if they can be
// read.
shared_ptr<IDOMMetadata> readCoreProperties(IEDLClassFactory* factory, const CXPSInputPart& part);

} // namespace DIZ

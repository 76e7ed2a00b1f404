// The parts that describe a document without drawing anything: its outline and the package's core properties.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// Null when the document structure has no outline.
shared_ptr<IDOMOutline> readOutline(CXPSProcessor& processor, const CXPSInputPart& documentStructure);

// Texts by the local names of their elements; the three dates as IEDLTime where they can be read.
shared_ptr<IDOMMetadata> readCoreProperties(IEDLClassFactory* factory, const CXPSInputPart& part);

} // namespace DIZ

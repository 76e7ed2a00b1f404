// The parts that describe a job: core properties, outlines and print tickets.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {
class CXMLWriter;
class IDOMMetadata;
class IDOMOutline;
} // namespace DIZ

namespace DrunVexa {

class CXPSOutputLinks;

// Only the properties that the standard has. The time of modification is now; creator and time of creation are made up
// when they are missing.
void serializeCoreProperties(DIZ::CXMLWriter& xml, const DIZ::IDOMMetadata& metadata, DIZ::IEDLClassFactory* factory);

// An entry that leads nowhere leads where the first entry below it does; without one it is left out.
void serializeDocumentStructure(DIZ::CXMLWriter& xml, const DIZ::IDOMOutline& outline, std::string_view namespaceUri,
                                CXPSOutputLinks& links);

// Content that isn't valid is errGeneral.
void serializeJobTicket(DIZ::CXMLWriter& xml, DIZ::IDOMJobTkContent& content);

} // namespace DrunVexa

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

// Writes only the properties that the standard has. The time of modification is now; the creator and the time of
// creation are made up if they are missing.
void serializeCoreProperties(DIZ::CXMLWriter& xml, const DIZ::IDOMMetadata& metadata, DIZ::IEDLClassFactory* factory);

// An outline entry without a target gets that of the first entry below it. If there is none, it is left out.
void serializeDocumentStructure(DIZ::CXMLWriter& xml, const DIZ::IDOMOutline& outline, std::string_view namespaceUri,
                                CXPSOutputLinks& links);

// Throws errGeneral if the ticket's content isn't valid.
void serializeJobTicket(DIZ::CXMLWriter& xml, DIZ::IDOMJobTkContent& content);

} // namespace DrunVexa

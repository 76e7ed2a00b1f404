// Reads a print ticket in XML into the nodes of a job ticket. Elements outside the print schema are kept as they are.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

class IInputStream;

// Fills an empty content from a stream that isn't open yet; the name is used in error messages. Returns false if the
// document holds no PrintTicket. Errors are thrown, and leave in the content what was read so far.
bool readPrintTicket(IDOMJobTkContent& content, const shared_ptr<IInputStream>& stream, const CEDLString& name);

} // namespace DIZ

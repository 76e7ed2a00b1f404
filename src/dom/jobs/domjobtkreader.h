// Reads a print ticket in XML into the nodes of a job ticket. Elements outside the print schema are kept as they are.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

class IInputStream;

// Fills an empty content from a closed stream; the name is for messages. False when the document holds no PrintTicket.
// Errors are thrown, and leave what was read so far in the content.
bool readPrintTicket(IDOMJobTkContent& content, const shared_ptr<IInputStream>& stream, const CEDLString& name);

} // namespace DIZ

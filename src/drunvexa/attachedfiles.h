// Tells of attached files that an output can't hold.
#pragma once

#include "controller/losses.h"
#include "drunvexa/document.h"

namespace DrunVexa {

inline constexpr DIZ::CLossKind lossAttachedFile{"attached file was left out", "attached files were left out"};

void reportFilesOf(IDocument& document);    // All that the document itself lists.
void reportFileOf(IAnnotation& annotation); // The file attached to it, if any.

} // namespace DrunVexa

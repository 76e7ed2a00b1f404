// Tells of attached files that an output can't hold.
#pragma once

#include "controller/losses.h"
#include "drunvexa/document.h"

namespace DrunVexa {

inline constexpr DIZ::CLossKind lossAttachedFile{"attached file was left out", "attached files were left out"};
inline constexpr DIZ::CLossKind lossAttachedFileInPart{"attached file is damaged and was cut short",
                                                       "attached files are damaged and were cut short"};

void reportFilesOf(IDocument& document);    // All that the document itself lists.
void reportFileOf(IAnnotation& annotation); // The file attached to it, if any.

} // namespace DrunVexa

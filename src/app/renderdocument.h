// The run of the program: a document's pages become images.
#pragma once

#include "app/renderoptions.h"

// Returns the program's exit code. Pages that can't be drawn or written are told by their number, and the others go on;
// what stops the whole run throws.
int renderDocument(const CRenderOptions& options);

// This is one run of the program, in which the pages of a document become images.
#pragma once

#include "app/renderoptions.h"

// Returns the program's exit code. A page that can't be drawn or written is reported with its number, and the run goes
// on. An error that stops the whole run is thrown.
int renderDocument(const CRenderOptions& options);

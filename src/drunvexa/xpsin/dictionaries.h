// Resource dictionaries, within a page or in a part of their own.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// This is the start function of FixedPage.Resources and Canvas.Resources.
XPSContext startResources(CXPSProcessor& processor, CAttributeReader& attributes);

} // namespace DIZ

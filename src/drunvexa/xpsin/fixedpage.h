// The FixedPage element, root of a page's part.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// With `headerOnly` the page gets its size, boxes and name, and nothing more is read. Throws errPart if the part holds
// no page.
shared_ptr<IDOMFixedPage> readFixedPage(CXPSProcessor& processor, const CXPSInputPart& part, bool headerOnly);

} // namespace DIZ

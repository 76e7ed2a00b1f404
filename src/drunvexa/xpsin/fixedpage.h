// The FixedPage element, root of a page's part.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// headerOnly: the page gets its size, boxes and name, and nothing more is read. Throws errPart when the part holds no
// page.
shared_ptr<IDOMFixedPage> readFixedPage(CXPSProcessor& processor, const CXPSInputPart& part, bool headerOnly);

} // namespace DIZ

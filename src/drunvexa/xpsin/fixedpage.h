// The FixedPage element, root of a page's part.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// With `headerOnly` the page gets its size, boxes and name, and nothing more is read. Throws errPart if the part holds
// no page. Of a part whose data or XML is damaged, the page gets what stands before the damage, and that is told. If
// that is nothing, the error is thrown, except with `mayBeEmpty`.
shared_ptr<IDOMFixedPage> readFixedPage(CXPSProcessor& processor, const CXPSInputPart& part, bool headerOnly,
                                        bool mayBeEmpty = false);

} // namespace DIZ

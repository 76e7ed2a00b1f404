// The mask of a rendered image is drawn from a page of its own.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// A copy of the page that is black where the nodes with nodeFlagMasked show, or all nodes if none has that flag. Where
// that depends on transparency it is black, too: the rendered image holds what lies beneath.
shared_ptr<DIZ::IDOMFixedPage> makeMaskPage(const shared_ptr<IDrunVexa>& root, DIZ::IDOMFixedPage& page);

} // namespace DrunVexa

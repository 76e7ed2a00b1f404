// The mask of a rendered image is drawn from a page of its own.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Returns true if a node of the page, or of what it paints with, has nodeFlagMasked.
bool hasMaskedNode(DIZ::IDOMFixedPage& page);

// Returns a copy of the page that is black where the nodes with nodeFlagMasked show. Where that depends on transparency
// the copy is black, too, because the rendered image holds what lies beneath. With showsFineMarks, text and lines above
// the nodes don't end the black: the image is to show them, too. Seen through a gap of its pixels, they would break up.
shared_ptr<DIZ::IDOMFixedPage> makeMaskPage(const shared_ptr<IDrunVexa>& root, DIZ::IDOMFixedPage& page,
                                            bool showsFineMarks = false);

} // namespace DrunVexa

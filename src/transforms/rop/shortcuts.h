// Every raster image of PCL5 is a ROP group with a transparent source. Most need no pixels computed: they stay at their
// own resolution, and are masked.
#pragma once

#include "transforms/rop/ropgroup.h"

namespace DrunVexa {

// Returns plain content that looks like the group, or null if there is no short cut for it.
shared_ptr<DIZ::IDOMNode> findRopShortCut(DIZ::IEDLClassFactory* factory, const CRopGroup& group);

} // namespace DrunVexa

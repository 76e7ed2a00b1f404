// The inks that a page uses besides the process colours.
#pragma once

#include "dom/domdevicen.h"

#include <vector>

namespace DrunVexa {

// In the order in which the page uses them, with their colours in the target space.
std::vector<DIZ::IDOMColorSpaceDeviceN::CColorantInfo> findSpotInks(DIZ::IEDLClassFactory* factory,
                                                                    const DIZ::shared_ptr<DIZ::IDOMNode>& page,
                                                                    const DIZ::shared_ptr<DIZ::IDOMColorSpace>& target);

} // namespace DrunVexa

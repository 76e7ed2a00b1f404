// The inks that a page uses besides the process colours.
#pragma once

#include "dom/paint/domdevicen.h"

#include <vector>

namespace DrunVexa {

// Describes a colorant by the DeviceN space that tells best what it looks like. A higher kind tells it better.
struct CInkInfo {
    enum eKind : int32_t {
        eUndefined = 0, // The tint transform ignores one of the space's colorants, so it tells none of their colours.
        eAmongOthers,   // The space has other colorants too.
        eAlone,         // The space has no other colorant.
        eOwnDefinition, // The colorant has a tint transform of its own.
    };

    DIZ::CEDLString name;
    eKind kind;
    DIZ::shared_ptr<DIZ::IDOMColorSpaceDeviceN> space;
    uint8_t index; // This is the colorant's place in the space.
};
using CInks = std::vector<CInkInfo>;

// These return every colorant but "None" once, in the order of first use.
CInks collectColorSpaceInks(const DIZ::shared_ptr<DIZ::IDOMColorSpaceDeviceN>& space);
CInks findInks(DIZ::IEDLClassFactory* factory, const DIZ::shared_ptr<DIZ::IDOMNode>& node);
void removeUndefinedInks(CInks& inks);
// Gives each ink the colour of its full tint in the target space.
DIZ::CEDLVector<DIZ::IDOMColorSpaceDeviceN::CColorantInfo>
inksToColorants(DIZ::IEDLClassFactory* factory, const CInks& inks, const DIZ::shared_ptr<DIZ::IDOMColorSpace>& target);

// Returns the inks of a page that aren't named like process colorants.
std::vector<DIZ::IDOMColorSpaceDeviceN::CColorantInfo> findSpotInks(DIZ::IEDLClassFactory* factory,
                                                                    const DIZ::shared_ptr<DIZ::IDOMNode>& page,
                                                                    const DIZ::shared_ptr<DIZ::IDOMColorSpace>& target);

} // namespace DrunVexa

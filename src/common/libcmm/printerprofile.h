// Makes a printer's profile of a screen's. Some standards take no others, whatever the page was made for.
#pragma once

#include "dom/resources/domiccprofile.h"

namespace DIZ {

// Makes the profile of a printer that shows the same colours as the device of the given gray or RGB profile. Throws
// errUndefined for other profiles.
shared_ptr<IDOMICCProfile> createPrinterProfile(IEDLClassFactory* factory, const shared_ptr<IDOMICCProfile>& profile);

} // namespace DIZ

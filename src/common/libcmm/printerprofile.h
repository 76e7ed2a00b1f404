// Some standards take only printers' profiles, and a page may have been made for a screen.
#pragma once

#include "dom/resources/domiccprofile.h"

namespace DIZ {

// Makes the profile of a printer that shows the same colours as the device of the given gray or RGB profile. Throws
// errUndefined for other profiles.
shared_ptr<IDOMICCProfile> createPrinterProfile(IEDLClassFactory* factory, const shared_ptr<IDOMICCProfile>& profile);

} // namespace DIZ

// Turns the profile of a screen into one of a printer, for standards that accept no others as output intents.
#pragma once

#include "dom/resources/domiccprofile.h"

namespace DIZ {

// Makes the profile of a printer that shows the same colours as the device of the given gray or RGB profile. Throws
// errUndefined for other profiles.
shared_ptr<IDOMICCProfile> createPrinterProfile(IEDLClassFactory* factory, const shared_ptr<IDOMICCProfile>& profile);

} // namespace DIZ

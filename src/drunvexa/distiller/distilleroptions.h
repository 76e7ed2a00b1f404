// The distiller's options as text.
#pragma once

#include "drunvexa/distiller/distiller.h"

namespace DrunVexa {

// Calls the setter of a key in lower case. Throws errGeneralConfiguration when there is none, or the value is bad.
void setDistillerOption(IDistiller& distiller, DIZ::IEDLClassFactory* factory, const CEDLString& key,
                        const CEDLString& value);

} // namespace DrunVexa

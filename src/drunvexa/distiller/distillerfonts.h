// Font files that callers add to the distiller.
#pragma once

#include "drun/distillersettings.h"

namespace DrunVexa {

// Enters every face of the file under its PostScript name, and OpenType faces under their full name too.
void addFontFile(DIZ::IEDLClassFactory* factory, const CEDLString& path, CDistillerFontMap& map);
bool isBuiltInFont(const CEDLString& name);

} // namespace DrunVexa

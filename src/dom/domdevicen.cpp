/*
 * Expands the record bodies of the DeviceN colour space, its colorants and their information, and
 * returns a default-made CDOMClasses.
 */
#include "dom/domdevicen.h"

#include "dom/domcolorspace.h"
#include "dom/domfunction.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMDeviceNColorant::Data, Data);
DOM_RECORD_BODY(IDOMColorSpaceDeviceN::CColorantInfo, CColorantInfo);
DOM_RECORD_BODY(IDOMColorSpaceDeviceN::Data, Data);

CDOMClasses deviceNClasses() { return {}; }

} // namespace DIZ

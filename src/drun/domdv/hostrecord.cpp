#include "drun/domdv/hostrecord.h"

#include "controller/edlstream.h"
#include "dom/dompage.h"
#include "rip/graphics/page.h"

namespace DrunVexa {

CHostRecord::CHostRecord() = default;
CHostRecord::~CHostRecord() = default;

const rip::output_type domOutputTypes[] = {{}};

rip::rip_status registerDOMDevices(rip::rip_context*) { return rip::rip_status::ok; }
void unregisterDOMDevices(rip::rip_context*) {}

} // namespace DrunVexa

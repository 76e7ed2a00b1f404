#include "drun/domdv/hostrecord.h"

#include "controller/edlstream.h"
#include "dom/domfont.h"
#include "dom/dompage.h"

namespace DrunVexa {

CHostRecord::CHostRecord() = default;
CHostRecord::~CHostRecord() = default;

} // namespace DrunVexa

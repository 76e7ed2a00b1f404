#include "drun/domadapter/painterpart.h"

#include "controller/edlerror.h"
#include "controller/losses.h"

namespace DIZ::domadapter {

void CPainterPart::reportMissing(const char* kind) const {
    if (m_page.output)
        throwError(errGeneral, CEDLString("Something could not be written as it should be: ") + kind);
    reportLoss(lossOfLook, kind);
}

} // namespace DIZ::domadapter

/*
 * Keeps the devices in step with the surroundings that the painter's parts share. m_around holds
 * what should be in force and m_page what was last sent, so a value that hasn't changed costs no
 * call.
 */
#include "drun/domadapter/painterpart.h"

#include "controller/edlerror.h"
#include "controller/losses.h"

#include <utility>

namespace DIZ::domadapter {

void CPainterPart::reportMissing(const char* kind) const {
    if (m_page.output)
        throwError(errGeneral, CEDLString("Something could not be written as it should be: ") + kind);
    reportLoss(lossOfLook, kind);
}

void CPainterPart::sendTransparency(bool force) {
    if (m_page.writesPostScript())
        return;
    const tr_params& now = m_around.transparency;
    if (!force && now == m_page.sentTransparency)
        return;
    m_page.sentTransparency = now;
    if (dev_ask<control::transparency_params>(m_ctx, now) == rip_status::again)
        throw CEngineFailure{rip_status::undefinedresult};
}

void CPainterPart::restoreTransparency(const tr_params& before) {
    m_around.transparency = before;
    sendTransparency();
}

void CPainterPart::resetTransparency() {
    m_around.transparency = {};
    sendTransparency();
}

void CPainterPart::sendHardEdges() {
    // The exchange stores the new value and yields the old one, so a begin or an end goes out only
    // on a change, and the two take turns.
    if (std::exchange(m_page.sentHardEdges, m_around.hardEdges) != m_around.hardEdges)
        check(m_around.hardEdges ? dev_ask<control::aliased_begin>(m_ctx) : dev_ask<control::aliased_end>(m_ctx));
}

} // namespace DIZ::domadapter

// This is what each part of the painter has at hand.
#pragma once

#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/painttask.h"
#include "rip/graphics/gstate.h"

namespace DIZ::domadapter {

using namespace rip; // This folder speaks both the SDK's and the engine's language.

class CPainterPart {
protected:
    CPainterPart(rip_context* ctx, CPageContext& page) : m_ctx(ctx), m_page(page), m_around(page.around) {}
    CPainterPart(const CPainterPart&) = delete;
    CPainterPart& operator=(const CPainterPart&) = delete;

    gstate& state() const { return *m_ctx->gs; }
    // True if the parameters in force make a mark anything but opaque.
    bool isComposited() const {
        const tr_params& now = m_around.transparency;
        return m_page.pageHasTransparency && (now.fill_alpha < 1 || now.soft_mask || now.mode != blend_mode::normal);
    }

    // Counts the next node as work of the page, or ends the page when it takes too much.
    void countNode() {
        constexpr uint64_t marksPerNode = 3;
        // Most nodes lie outside the band, which takes less to find out. What the others draw is counted by itself.
        constexpr uint64_t toPass = 300;
        rip_status status = rip_spend(m_ctx, toPass);
        if (!failed(status))
            status = rip_spend_on_shared(m_ctx, marksPerNode * platform::work_budget::per_mark - toPass);
        if (failed(status))
            throw CEngineFailure{status};
    }

    // ----- what the devices know of the surroundings
    void sendTransparency(bool force = false);
    void restoreTransparency(const tr_params& before);
    void resetTransparency();
    void sendHardEdges();

    // Reports what can't be drawn. A job that writes fails instead.
    void reportMissing(const char* kind) const;

    rip_context* const m_ctx;
    CPageContext& m_page;
    CSurroundings& m_around;
};

} // namespace DIZ::domadapter

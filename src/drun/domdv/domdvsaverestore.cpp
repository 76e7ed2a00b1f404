// Keeps the instance's levels in step with the engine's stack of graphics states.
#include "drun/domdv/domdvinstance.h"

#include "controller/edlerror.h"
#include "dom/nodes/domcharpathgroup.h"
#include "rip/graphics/gstate.h"

#include <algorithm>

namespace DrunVexa {

using namespace DIZ;

CDomDvGState& CDomDvInstance::getTopGState() const {
    for (size_t i = m_states.size(); i-- > 0;)
        if (isGState(*m_states[i]))
            return static_cast<CDomDvGState&>(*m_states[i]);
    throwError(errUndefined);
}

// The engine tells of each gsave, so one state is missing as a rule. Of several, the oldest gets its level first.
void CDomDvInstance::gsave() {
    const rip::gstate& current = *m_context->gs;
    for (uint32_t known = getTopGState().identifier; known != current.save_counts; known = getTopGState().identifier) {
        const rip::gstate* next = &current;
        while (next->saved && next->saved->save_counts > known)
            next = next->saved;
        if (!next->saved || next->saved->save_counts != known)
            throwError(errUndefined);
        m_states.push_back(std::make_unique<CDomDvGState>(*this, *next));
    }
}

void CDomDvInstance::popState() {
    if (m_states.empty())
        throwError(errUndefined);
    if (m_states.back()->getStateKind() != eStateGState)
        flushText();
    m_states.back()->popState();
    m_states.pop_back();
}

void CDomDvInstance::grestore() {
    m_shadingOfStencil = nullptr;
    const rip::gstate& gs = *m_context->gs;
    size_t i = m_states.size();
    while (i > 0 &&
           !(isGState(*m_states[i - 1]) && static_cast<CDomDvGState&>(*m_states[i - 1]).identifier == gs.save_counts))
        --i;
    if (i == 0)
        throwError(errUndefined);
    --i;
    while (m_states[i]->getStateKind() != eStateGState &&
           !(m_states[i]->getStateKind() == eStateClip &&
             static_cast<CDomDvClipState&>(*m_states[i]).getEngineClip() == gs.clip))
        if (i-- == 0)
            throwError(errUndefined);
    // Brackets that were opened right at this level stay open.
    size_t first = i + 1;
    while (first < m_states.size() && !isGState(*m_states[first]))
        ++first;
    while (m_states.size() > first)
        popState();
}

void CDomDvInstance::clip() {
    if (!m_path.hasPath() || m_states.empty() || !m_context->gs->clip)
        throwError(errUndefined);
    const rip::gstate& gs = *m_context->gs;
    const shared_ptr<IDOMCharPathGroup> text = takeCharPathGroup(true);
    if (text) { // it is kept even when nothing is drawn inside it
        text->setClippedContent(IDOMGroup::create(m_factory));
        getTarget().appendChild(text);
    }
    m_states.push_back(std::make_unique<CDomDvClipState>(*this, gs, m_path.convert(m_factory, m_inverseDefaultMatrix),
                                                         text ? text->getClippedContent() : nullptr));
}

} // namespace DrunVexa

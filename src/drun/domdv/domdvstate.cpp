#include "drun/domdv/domdvstate.h"

#include "drun/domdv/domdvinstance.h"

#include "dom/resources/domfont.h"
#include "dom/nodes/domglyphs.h"
#include "rip/graphics/gstate.h"

namespace DrunVexa {

using namespace DIZ;

IDomDvState::IDomDvState(CDomDvInstance& instance, eDomDvState kind)
    : m_instance(instance), m_below(findBelow(instance)),
      m_level(instance.getTopState() ? instance.getTopState()->m_level + 1 : 0), m_kind(kind) {
    if (kind != eStateGState)
        instance.flushText();
}

IDomDvState::~IDomDvState() {
    m_instance.getMarks().leaveLevel(m_level, m_kind == eStateTransGroup || m_kind == eStateAnnotation);
}

// Some pages save thousands of graphics states and restore none. Those without marked content are passed over: they
// have no node, and marked content only begins on the top level.
IDomDvState* IDomDvState::findBelow(CDomDvInstance& instance) {
    IDomDvState* const top = instance.getTopState();
    const bool isPlain = top && top->m_kind == eStateGState && !instance.getMarks().areOpenOn(top->m_level);
    return isPlain ? top->m_below : top;
}

IDOMNode& IDomDvState::getMarkedTarget() { return m_instance.getMarks().enter(m_level, getTarget()); }
IDOMNode& IDomDvState::getTargetBelow() const { return m_below ? m_below->getMarkedTarget() : m_instance.getRoot(); }
IDOMNode& IDomDvState::getTarget() { return getTargetBelow(); }

CDomDvGState::CDomDvGState(CDomDvInstance& instance, const rip::gstate& gs, eDomDvState kind)
    : IDomDvState(instance, kind), identifier(gs.save_counts) {}

CDomDvClipState::CDomDvClipState(CDomDvInstance& instance, const rip::gstate& gs, CPath path,
                                 const shared_ptr<IDOMNode>& clipped)
    : CDomDvGState(instance, gs, eStateClip), m_path(std::move(path)), m_engineClip(gs.clip), m_target(clipped) {
    rip::ps_ref(m_engineClip);
}

CDomDvClipState::~CDomDvClipState() { rip::ps_unref(m_instance.getDevice()->getEngineContext(), m_engineClip); }

// Clips can be nested deeper than the stack has room for, so those around this one get their groups first, from the
// outermost inward.
void CDomDvClipState::makeGroupsAround() {
    std::vector<CDomDvClipState*> missing;
    for (IDomDvState* level = getBelow(); level && isGState(*level); level = level->getBelow()) {
        if (level->getStateKind() != eStateClip)
            continue;
        auto* clip = static_cast<CDomDvClipState*>(level);
        if (clip->m_target)
            break;
        missing.push_back(clip);
        if (clip->m_path.isEmpty)
            break;
    }
    for (size_t i = missing.size(); i-- > 0;)
        missing[i]->getTarget();
}

IDOMNode& CDomDvClipState::getTarget() {
    if (!m_target) {
        IEDLClassFactory* factory = m_instance.getDevice()->getClassFactory();
        m_target = IDOMGroup::create(factory, Matrix(), m_path.geometry);
        // What an empty clip hides isn't kept.
        if (!m_path.isEmpty) {
            makeGroupsAround();
            getTargetBelow().appendChild(m_target);
        }
    }
    return *m_target;
}

} // namespace DrunVexa

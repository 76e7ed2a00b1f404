#include "drun/domdv/domdvstate.h"

#include "drun/domdv/domdvinstance.h"

#include "dom/domfont.h"
#include "dom/domglyphs.h"
#include "rip/graphics/gstate.h"

namespace DrunVexa {

using namespace DIZ;

IDomDvState::IDomDvState(CDomDvInstance& instance, eDomDvState kind)
    : m_instance(instance), m_below(instance.getTopState()), m_kind(kind) {
    if (kind != eStateGState)
        instance.flushText();
}

IDOMNode& IDomDvState::getTargetBelow() const { return m_below ? m_below->getTarget() : m_instance.getRoot(); }
IDOMNode& IDomDvState::getTarget() { return getTargetBelow(); }

CDomDvGState::CDomDvGState(CDomDvInstance& instance, const rip::gstate& gs, eDomDvState kind)
    : IDomDvState(instance, kind), saveLevel(gs.serial), identifier(gs.save_counts) {}

CDomDvClipState::CDomDvClipState(CDomDvInstance& instance, const rip::gstate& gs, CPath path)
    : CDomDvGState(instance, gs, eStateClip), m_path(std::move(path)), m_engineClip(gs.clip) {
    rip::ps_ref(m_engineClip);
}

CDomDvClipState::CDomDvClipState(CDomDvInstance& instance, const rip::gstate& gs, const shared_ptr<IDOMNode>& clipped)
    : CDomDvClipState(instance, gs, CPath()) {
    m_target = clipped;
}

CDomDvClipState::~CDomDvClipState() { rip::ps_unref(m_instance.getDevice()->getEngineContext(), m_engineClip); }

IDOMNode& CDomDvClipState::getTarget() {
    if (!m_target) {
        IEDLClassFactory* factory = m_instance.getDevice()->getClassFactory();
        m_target = IDOMGroup::create(factory, Matrix(), m_path.geometry);
        // What an empty clip hides isn't kept.
        if (!m_path.isEmpty)
            getTargetBelow().appendChild(m_target);
    }
    return *m_target;
}

} // namespace DrunVexa

/*
 * Every level on the instance's stack finds or makes the node that new marks go into. getTarget
 * goes down from the level in use until one already has a node, or to the instance's root, then
 * comes back up so that each waiting level makes its node inside the one below. On each step the
 * instance's marks may put marked content of that level in between. A clip keeps its group for
 * later marks until interrupt drops it.
 */
#include "drun/domdv/domdvstate.h"

#include "drun/domdv/domdvinstance.h"

#include "dom/resources/domfont.h"
#include "dom/domproperties.h"
#include "dom/nodes/domglyphs.h"
#include "rip/graphics/gstate.h"

namespace DrunVexa {

using namespace DIZ;

// The base reads the instance's top state, so a level has to be constructed before it is pushed.
// On a stack whose top is level 2, the new one gets level 3.
IDomDvState::IDomDvState(CDomDvInstance& instance, eDomDvState kind)
    : m_instance(instance), m_below(findBelow(instance)),
      m_level(instance.getTopState() ? instance.getTopState()->m_level + 1 : 0), m_kind(kind),
      m_inText(kind == eStateText || (instance.getTopState() && instance.getTopState()->m_inText)) {
    // A plain graphics state has no node of its own, so it can begin without ending the text in
    // progress. CDomDvInstance::popState draws the same line when a level ends.
    if (kind != eStateGState)
        instance.flushText();
}

IDomDvState::~IDomDvState() {
    const bool isSealed = m_kind == eStateTransGroup || m_kind == eStateAnnotation;
    m_instance.getMarks().leaveLevel(m_level, isSealed                 ? CDomDvMarks::eSealed
                                              : m_kind == eStateGState ? CDomDvMarks::ePlain
                                                                       : CDomDvMarks::eWithNode);
}

// Some pages save thousands of graphics states and restore none. Those without marked content are passed over: they
// have no node, and marked content only begins on the top level.
IDomDvState* IDomDvState::findBelow(CDomDvInstance& instance) {
    // After one clip, a thousand plain gsaves all get that clip as m_below, so getTarget reaches
    // it in one step.
    IDomDvState* const top = instance.getTopState();
    const bool isPlain = top && top->m_kind == eStateGState && !instance.getMarks().areOpenOn(top->m_level);
    return isPlain ? top->m_below : top;
}

IDOMNode& IDomDvState::getTarget() {
    CDomDvMarks& marks = m_instance.getMarks();
    std::vector<IDomDvState*> waiting;
    IDOMNode* node = nullptr;
    for (IDomDvState* state = this; state && !node; state = state->m_below) {
        // Thousands of layers can be open, too, and each is the last child of the one around it.
        node = state->m_inText ? nullptr : marks.enterAgain(state->m_level);
        if (node)
            break;
        node = state->findNode();
        if (node)
            node = &marks.enter(state->m_level, *node);
        else
            waiting.push_back(state);
    }
    if (!node)
        node = &m_instance.getRoot();
    // The lowest level was pushed last and is served first, as its node is the parent for the
    // next. With clip B inside clip A and neither drawn in yet, A's group is made first and B's
    // goes into it.
    for (; !waiting.empty(); waiting.pop_back())
        node = &marks.enter(waiting.back()->m_level, waiting.back()->makeNode(*node));
    return *node;
}

IDOMNode& IDomDvState::getTargetBelow() const { return m_below ? m_below->getTarget() : m_instance.getRoot(); }

CDomDvGState::CDomDvGState(CDomDvInstance& instance, const rip::gstate& gs, eDomDvState kind)
    : IDomDvState(instance, kind), identifier(gs.save_counts) {}

CDomDvClipState::CDomDvClipState(CDomDvInstance& instance, const rip::gstate& gs, CPath path,
                                 const shared_ptr<IDOMNode>& clipped)
    : CDomDvGState(instance, gs, eStateClip), m_path(std::move(path)), m_flatness(gs.flatness), m_engineClip(gs.clip),
      m_target(clipped) {
    // While this reference is held the path can't be freed, so its address stays valid for the
    // comparison with gs.clip in grestore. The destructor gives it back.
    rip::ps_ref(m_engineClip);
}

CDomDvClipState::~CDomDvClipState() { rip::ps_unref(m_instance.getDevice()->getEngineContext(), m_engineClip); }

shared_ptr<IDOMGroup> CDomDvClipState::makeGroup() const {
    const shared_ptr<IDOMGroup> group =
        IDOMGroup::create(m_instance.getDevice()->getClassFactory(), Matrix(), m_path.geometry);
    // Flatness matters only for curves, so a rectangle never carries it, and the value 1 is
    // expressed by leaving the property out.
    if (m_flatness != 1 && !m_path.isRectangle)
        group->setProperty("Flatness", PValue(double(m_flatness)));
    return group;
}

// For an empty clip the group is made here and never appended to a parent. getTarget then stops at
// this level, and marks go into a group that isn't part of the page.
IDOMNode* CDomDvClipState::findNode() {
    // What an empty clip hides isn't kept.
    if (!m_target && m_path.isEmpty)
        m_target = makeGroup();
    return m_target.get();
}

IDOMNode& CDomDvClipState::makeNode(IDOMNode& below) {
    m_target = makeGroup();
    below.appendChild(m_target);
    return *m_target;
}

} // namespace DrunVexa

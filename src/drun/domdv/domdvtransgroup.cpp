/*
 * Collects what is drawn inside a transparency group and, when the group ends, hands it to the
 * page, the level below or the device's soft masks. Beginning a group pushes a state whose
 * constructor makes the node; later calls fill in its colour space, object number, transfer
 * function and backdrop; ending it stores the signature and then pops the state, which delivers
 * the node. The order of the stack matters: ending a group and setting its colour space need the
 * group on top, whereas the calls for object numbers and masks expect a saved graphics state above
 * it.
 */
#include "drun/domdv/domdvtransgroup.h"

#include "drun/domdv/domdvinstance.h"
#include "drun/domdv/domdvpath.h"

#include "controller/edlerror.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/domproperties.h"
#include "dom/nodes/dompage.h"
#include "rip/graphics/gstate.h"
#include "rip/pdf/exec_state.h"
#include "rip/functions/function.h"

namespace DrunVexa {

using namespace DIZ;

CDomDvTransGroupState::CDomDvTransGroupState(CDomDvInstance& instance, const rip::tr_group_params& params)
    : IDomDvState(instance, params.flags & rip::tr_group_of_page ? eStatePageGroup : eStateTransGroup),
      m_ofPage(params.flags & rip::tr_group_of_page), m_softMask(params.flags & rip::tr_group_softmask),
      // A mask by alpha says that it has no components.
      m_byLuminosity(m_softMask && params.space != 0) {
    // The destructor takes the count back, so it stays balanced even if an error ends the mask
    // before it is complete.
    if (m_softMask) {
        instance.countSoftMask(1);
        m_origin = instance.getDevice()->takeSoftMaskOrigin();
    }
    // Without a node, getColourSpace() gives null, setObject() and popState() do nothing, and
    // setColourSpace() throws. A mask has been counted by now all the same, as the destructor
    // expects.
    if (params.flags & rip::tr_group_undeclared)
        return;
    CDomDevice& device = *instance.getDevice();
    constexpr uint64_t bytesPerGroup = 450, bytesPerMask = 1600; // A mask has a brush and its place among the others.
    keepForPage(device.getEngineContext(), m_softMask ? bytesPerMask : bytesPerGroup);
    shared_ptr<IDOMColorSpace> space =
        device.getSpaceOfComponents(params.space > 0 ? params.space & rip::cspace_ncomps : 0);
    // The profile counts only if the device can blend in the resulting space; otherwise the plain
    // space of as many components stays.
    if (space && params.profile > 0)
        if (const auto profiled = device.applyICCProfile(space, params.profile); device.canBlendIn(profiled))
            space = profiled;
    m_group =
        IDOMTransparencyGroup::create(device.getClassFactory(), Matrix(), nullptr, 1, nullptr, eBlendNormal, space,
                                      params.flags & rip::tr_group_isolated, params.flags & rip::tr_group_knockout);
    // The alpha, blend mode and mask in force now apply to the group as a whole, so they are read
    // before its content can change them. Page groups and masks keep the opacity of 1 and the
    // normal blend mode given above.
    if (!m_ofPage && !m_softMask)
        instance.applyGroupTransparency(*m_group, true);
}

CDomDvTransGroupState::~CDomDvTransGroupState() {
    if (m_softMask)
        m_instance.countSoftMask(-1);
}

shared_ptr<IDOMColorSpace> CDomDvTransGroupState::getColourSpace() const {
    return m_group ? m_group->getColorSpace() : nullptr;
}

// A null space passes the test and clears the group's own, after which getBlendingSpace() looks
// further down the stack.
void CDomDvTransGroupState::setColourSpace(const shared_ptr<IDOMColorSpace>& space) {
    if (!m_group)
        throwError(errGeneral, "Internal Error: Were not expecting a calibrated colorspace for this group");
    // Otherwise the group keeps the device space with as many components.
    if (!space || m_instance.getDevice()->canBlendIn(space))
        m_group->setColorSpace(space);
}

void CDomDvTransGroupState::setObject(const shared_ptr<IPDFFarReference>& object) {
    if (m_group)
        m_group->setProperty(nodekey::objectRef, PValue(shared_ptr<IRCObject>(object)));
}

// A page is composited as an isolated group anyhow: its content needs no group of its own unless it knocks out.
IDOMNode* CDomDvTransGroupState::findNode() {
    // For a page group without knockout this is null, so its marks never become children of
    // m_group, and popState() uses the node only to tell the page about the group.
    return m_group && (!m_ofPage || m_group->getKnockout()) ? m_group.get() : nullptr;
}

void CDomDvTransGroupState::popState() {
    if (!m_group)
        return;
    // The signature is 0 until endTransparencyGroup() sets it, so a mask that is popped in another
    // way is dropped, not registered half drawn.
    if (m_softMask && !m_signature) // an error has ended it
        return;
    // The backdrop's space wins even over one that the mask's group declares. Without a backdrop
    // the declared space stays, and only a group with none takes the blending space around it. For
    // a mask by alpha the space is left alone.
    if (m_softMask) {
        // Luminosity is that of colours in some space: the backdrop's, or the one in which the mask is used.
        if (m_byLuminosity && m_backdrop)
            m_group->setColorSpace(m_backdrop->getColorSpace());
        else if (m_byLuminosity && !m_group->getColorSpace())
            m_group->setColorSpace(m_instance.getBlendingSpace());
        // What lies outside the mask's marks shows its backdrop.
        m_instance.getDevice()->addSoftMask(
            IDOMSoftMaskBrush::create(m_instance.getDevice()->getClassFactory(), m_group,
                                      m_byLuminosity ? IDOMSoftMaskBrush::eLuminosity : IDOMSoftMaskBrush::eAlpha,
                                      Matrix(), m_byLuminosity ? m_backdrop : nullptr, m_transfer),
            m_instance.getPageToDeviceMatrix(), m_signature, m_origin);
        // A mask is reached through the device alone and must not become a child of the level
        // below.
        return;
    }
    // A knockout group is also appended to the content below, so the page gets a clone and the two
    // don't share a node. Any other page group has no children and isn't appended, so the page can
    // hold the node itself.
    if (m_ofPage && m_instance.getPage()) {
        shared_ptr<IDOMTransparencyGroup> group = m_group;
        if (m_group->getKnockout())
            group = dynamicCast<IDOMTransparencyGroup>(m_group->cloneNode(m_instance.getDevice()->getClassFactory()));
        m_instance.getPage()->setPageGroup(group);
    }
    if (m_group->hasChildren())
        getTargetBelow().appendChild(m_group);
}

// ----- the instance's part

namespace {

CDomDvTransGroupState* asGroup(IDomDvState& state) {
    return state.getStateKind() == eStateTransGroup || state.getStateKind() == eStatePageGroup
               ? static_cast<CDomDvTransGroupState*>(&state)
               : nullptr;
}

} // namespace

// Walks from the top of the stack down, so the innermost group with a space decides and groups
// without one inherit. If no group has one, the device's space of three components serves.
shared_ptr<IDOMColorSpace> CDomDvInstance::getBlendingSpace() const {
    for (IDomDvState* state = getTopState(); state; state = state->getBelow())
        if (const CDomDvTransGroupState* group = asGroup(*state))
            if (shared_ptr<IDOMColorSpace> space = group->getColourSpace())
                return space;
    return m_device->getSpaceOfComponents(3);
}

void CDomDvInstance::beginTransparencyGroup(const rip::tr_group_params& params) {
    m_states.push_back(std::make_unique<CDomDvTransGroupState>(*this, params));
}

void CDomDvInstance::endTransparencyGroup(int32_t signature) {
    CDomDvTransGroupState* group = m_states.empty() ? nullptr : asGroup(*m_states.back());
    if (!group || signature < 0)
        throwError(errUndefined);
    group->setSignature(signature);
    // This is noted before the pop, after which the group can't be asked any more. Content that
    // takes its colour from outside goes back to ignoring colours only when no mask is left around
    // it: the end of a mask within another mask changes nothing.
    const bool endsMask = m_uncoloured && group->isSoftMask();
    popState();
    if (endsMask && !isInSoftMask())
        ignoreColours();
}

void CDomDvInstance::setGroupColourSpace(const shared_ptr<IDOMColorSpace>& space) {
    CDomDvTransGroupState* group = m_states.empty() ? nullptr : asGroup(*m_states.back());
    if (!group)
        throwError(errGeneral, "Internal Error: Expected a transparency group on the stack");
    group->setColourSpace(space);
}

// The engine saves its state right after it begins a group.
void CDomDvInstance::setGroupObjectNumber(const CPDFReference& object) {
    // If the levels don't match, the number is dropped without an error. A page group has another
    // kind of state, so it gets no number here.
    const size_t depth = m_states.size();
    if (depth >= 3 && m_states[depth - 1]->getStateKind() == eStateGState &&
        m_states[depth - 2]->getStateKind() == eStateTransGroup)
        static_cast<CDomDvTransGroupState&>(*m_states[depth - 2])
            .setObject(IPDFFarReference::create(m_device->getIdentity(object)));
}

// The engine saves its state right after it begins a mask.
CDomDvTransGroupState& CDomDvInstance::getSoftMaskGroup() const {
    CDomDvTransGroupState* group = nullptr;
    if (m_states.size() >= 2 && m_states.back()->getStateKind() == eStateGState)
        group = asGroup(*m_states[m_states.size() - 2]);
    if (!group || !group->isSoftMask())
        throwError(errUndefined);
    return *group;
}

bool CDomDvInstance::reuseSoftMask(rip::drawn_soft_mask& mask) {
    // A mask drawn earlier can stand in only under the same matrix and blending space, since
    // popState() may have given it that space. The id is written only if one is found.
    const auto* known = m_device->findSoftMask(mask, m_defaultMatrix, getBlendingSpace());
    if (known)
        mask.id = known->signature;
    return known;
}

void CDomDvInstance::setSoftMaskTransfer(const rip::function& function) {
    getSoftMaskGroup().setTransferFunction(m_device->sampleFunction(function));
}

void CDomDvInstance::setSoftMaskBackdrop() {
    // The backdrop is the engine's current colour at this moment, so that must have been set
    // before the call. Only masks by luminosity use it.
    getSoftMaskGroup().setBackdropColour(m_device->getBrush(m_context->gs->colour)->getColor());
}

// The soft mask is adjusted to the group's render transform, so a caller must set that transform
// first.
void CDomDvInstance::applyGroupTransparency(IDOMTransparencyGroup& group, bool fills) {
    const CDomDevice& device = *m_device;
    group.setOpacity(fills ? device.getFillAlpha() : device.getStrokeAlpha());
    group.setBlendMode(device.getBlendMode());
    if (device.getAlphaIsShape())
        group.setProperty("AlphaIsShape", PValue(true));
    group.setOpacityMask(getAdjustedSoftMask(group.getRenderTransform()));
}

} // namespace DrunVexa

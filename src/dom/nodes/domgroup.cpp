/*
 * Implements two kinds of group node: a plain group, which can carry optional or marked content
 * details, and a transparency group, which carries the settings for blending. Each static create
 * function fills a Data record and hands it to createFromRecord with a class ID, and a node takes
 * its values from such a record in init. The table at the end ties the same class IDs to the
 * functions that construct the nodes.
 */
#include "dom/nodes/domgroup.h"

#include "common/support/simplecolor.h"
#include "dom/domrecord.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domgroupimpl.h"
#include "dom/domregister.h"

#include "dom/nodes/contentdetails.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMGroup::Data, Data);
DOM_RECORD_BODY(IDOMTransparencyGroup::Data, Data);

shared_ptr<DrunVexa::IOptionalContentDetails> IDOMGroup::getOptionalContentDetails() const { return nullptr; }
// This throws even for null, so a class that doesn't override it can't be asked to clear its
// details either.
void IDOMGroup::setOptionalContentDetails(const shared_ptr<DrunVexa::IOptionalContentDetails>&) {
    throwError(errUnsupported);
}
shared_ptr<DrunVexa::IMarkedContentDetails> IDOMGroup::getMarkedContentDetails() const { return nullptr; }
void IDOMGroup::setMarkedContentDetails(const shared_ptr<DrunVexa::IMarkedContentDetails>&) {
    throwError(errUnsupported);
}

// At most one of the two kinds of details is set at a time. With CEDLNoLock as the lock type, the
// accessors here take no lock.
class CDOMGroup : public CDOMGroupImpl<IDOMGroup, CEDLNoLock> {
public:
    const CClassID& getClassID() const override { return classid::CDOMGroup; }
    eDOMNodeType getNodeType() const override { return eNodeGroup; }

    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        if (!copyTo<CDOMGroup>(copy, factory))
            return false;
        // The details are members outside m_data, so they are carried over separately. The cast
        // relies on copyTo having made a CDOMGroup. Both groups then share the same details
        // objects.
        auto& group = static_cast<CDOMGroup&>(*copy);
        group.m_optionalContent = m_optionalContent;
        group.m_markedContent = m_markedContent;
        return true;
    }

    shared_ptr<DrunVexa::IOptionalContentDetails> getOptionalContentDetails() const override {
        return m_optionalContent;
    }
    void setOptionalContentDetails(const shared_ptr<DrunVexa::IOptionalContentDetails>& details) override {
        // Null is accepted in either state. To switch from marked to optional content, first call
        // setMarkedContentDetails(nullptr), then set the new details here; the other order throws.
        if (details && m_markedContent)
            throwError(errUndefined);
        m_optionalContent = details;
    }
    shared_ptr<DrunVexa::IMarkedContentDetails> getMarkedContentDetails() const override { return m_markedContent; }
    void setMarkedContentDetails(const shared_ptr<DrunVexa::IMarkedContentDetails>& details) override {
        if (details && m_optionalContent)
            throwError(errUndefined);
        m_markedContent = details;
    }

private:
    shared_ptr<DrunVexa::IOptionalContentDetails> m_optionalContent;
    shared_ptr<DrunVexa::IMarkedContentDetails> m_markedContent;
};

shared_ptr<IDOMGroup> IDOMGroup::create(IEDLClassFactory* factory, const Matrix& renderTransform,
                                        const shared_ptr<IDOMPathGeometry>& clip) {
    if (!factory)
        throwError(errBadArguments);
    Data data;
    data.renderTransform = renderTransform;
    data.clip = clip;
    return createFromRecord<IDOMGroup>(factory, classid::CDOMGroup, data);
}

// Unlike CDOMGroup, the accessors here hold m_lock while they touch m_data. The color space is
// either null or one that canBlendIn accepts, which both init and the setter check.
class CDOMTransparencyGroup : public CDOMCompositedGroupImpl<IDOMTransparencyGroup> {
public:
    const CClassID& getClassID() const override { return classid::CDOMTransparencyGroup; }
    eDOMNodeType getNodeType() const override { return eNodeTransparencyGroup; }

    bool init(CClassParams* params) override {
        // The cast gives null for null parameters as well as for a record of another type.
        auto* record = dynamic_cast<Data*>(params);
        // The opacity test is written as a negated range so that NaN fails too: comparisons with
        // NaN are false, whereas "opacity < 0 || opacity > 1" would let it pass. Nothing is stored
        // until all checks have passed.
        if (!record || !canBlendIn(record->colorSpace) || !(record->opacity >= 0 && record->opacity <= 1))
            return false;
        m_data = *record;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return copyTo<CDOMTransparencyGroup>(copy, factory);
    }

    eBlendMode getBlendMode() const override {
        CEDLLock lock(m_lock);
        return m_data.blendMode;
    }
    void setBlendMode(eBlendMode mode) override {
        // The upper bound relies on eBlendLuminosity having the highest value of the enumeration.
        // A mode added after it would be refused here.
        if (mode < 0 || mode > eBlendLuminosity)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        m_data.blendMode = mode;
    }
    shared_ptr<IDOMColorSpace> getColorSpace() const override {
        CEDLLock lock(m_lock);
        // The returned pointer is copied before the lock is released, so the caller keeps its own
        // reference even if another thread then replaces the space.
        return m_data.colorSpace;
    }
    void setColorSpace(const shared_ptr<IDOMColorSpace>& space) override {
        if (!canBlendIn(space))
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        m_data.colorSpace = space;
    }
    bool getIsolated() const override {
        CEDLLock lock(m_lock);
        return m_data.isolated;
    }
    void setIsolated(bool isolated) override {
        CEDLLock lock(m_lock);
        m_data.isolated = isolated;
    }
    bool getKnockout() const override {
        CEDLLock lock(m_lock);
        return m_data.knockout;
    }
    void setKnockout(bool knockout) override {
        CEDLLock lock(m_lock);
        m_data.knockout = knockout;
    }

private:
    // Null is allowed and means that no color space is set. It must be tested first, because the
    // second test dereferences the pointer.
    static bool canBlendIn(const shared_ptr<IDOMColorSpace>& space) { return !space || isSimpleColorSpace(*space); }
};

shared_ptr<IDOMTransparencyGroup>
IDOMTransparencyGroup::create(IEDLClassFactory* factory, const Matrix& renderTransform,
                              const shared_ptr<IDOMPathGeometry>& clip, float opacity,
                              const shared_ptr<IDOMBrush>& opacityMask, eBlendMode blendMode,
                              const shared_ptr<IDOMColorSpace>& colorSpace, bool isolated, bool knockout) {
    if (!factory)
        throwError(errBadArguments);
    Data data;
    data.renderTransform = renderTransform;
    data.clip = clip;
    // The opacity isn't checked here but in init, which returns false for a value such as 1.5.
    data.opacity = opacity;
    data.opacityMask = opacityMask;
    data.blendMode = blendMode;
    data.colorSpace = colorSpace;
    data.isolated = isolated;
    data.knockout = knockout;
    return createFromRecord<IDOMTransparencyGroup>(factory, classid::CDOMTransparencyGroup, data);
}

CDOMClasses groupClasses() {
    // Being static, the rows outlive the call. Each ID must match the one that the class returns
    // from getClassID and that create passes on.
    static constexpr CClassRow rows[] = {
        {classid::CDOMGroup, createClass<CDOMNodeSingle<CDOMGroup>>},
        {classid::CDOMTransparencyGroup, createClass<CDOMNodeSingle<CDOMTransparencyGroup>>},
    };
    return rows;
}

} // namespace DIZ

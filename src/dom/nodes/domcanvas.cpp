#include "dom/nodes/domcanvas.h"

#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domgroupimpl.h"
#include "dom/domregister.h"
#include "dom/documents/domtarget.h"
#include "dom/domrecord.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMCanvas::Data, Data);

class CDOMCanvas : public CDOMCompositedGroupImpl<IDOMCanvas> {
public:
    const CClassID& getClassID() const override { return classid::CDOMCanvas; }
    eDOMNodeType getNodeType() const override { return eNodeCanvas; }

    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return copyTo<CDOMCanvas>(copy, factory);
    }

    // What XPS can't say has one value; setting it is allowed.
    eBlendMode getBlendMode() const override { return eBlendNormal; }
    void setBlendMode(eBlendMode mode) override { requireArgument(mode == eBlendNormal); }
    shared_ptr<IDOMColorSpace> getColorSpace() const override { return nullptr; }
    void setColorSpace(const shared_ptr<IDOMColorSpace>& space) override { requireArgument(!space); }
    bool getIsolated() const override { return true; }
    void setIsolated(bool isolated) override { requireArgument(isolated); }
    bool getKnockout() const override { return false; }
    void setKnockout(bool knockout) override { requireArgument(!knockout); }

    CEDLWString getLanguage() const override { return get(&Data::language); }
    void setLanguage(const CEDLWString& language) override { set(&Data::language, language); }
    CEDLWString getAutomationName() const override { return get(&Data::automationName); }
    void setAutomationName(const CEDLWString& name) override { set(&Data::automationName, name); }
    CEDLWString getAutomationHelpText() const override { return get(&Data::automationHelpText); }
    void setAutomationHelpText(const CEDLWString& text) override { set(&Data::automationHelpText, text); }
    eEdgeMode getEdgeMode() const override { return get(&Data::edgeMode); }
    void setEdgeMode(eEdgeMode mode) override {
        requireArgument(mode <= eEdgeAliased);
        set(&Data::edgeMode, mode);
    }
    shared_ptr<IDOMTarget> getTarget() const override { return get(&Data::target); }
    void setTarget(const shared_ptr<IDOMTarget>& target) override { set(&Data::target, target); }
    shared_ptr<IRCObject> getAuxiliaryObject() const override { return get(&Data::auxiliaryObject); }
    void setAuxiliaryObject(const shared_ptr<IRCObject>& object) override { set(&Data::auxiliaryObject, object); }

private:
    template<class V> V get(V Data::*field) const {
        CEDLLock lock(m_lock);
        return m_data.*field;
    }
    template<class V> void set(V Data::*field, const V& value) {
        CEDLLock lock(m_lock);
        m_data.*field = value;
    }
};

CDOMClasses canvasClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMCanvas, createClass<CDOMNodeSingle<CDOMCanvas>>}};
    return rows;
}

} // namespace DIZ

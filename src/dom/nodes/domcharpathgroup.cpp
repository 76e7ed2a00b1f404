#include "dom/nodes/domcharpathgroup.h"

#include "dom/domrecord.h"
#include "dom/nodes/domgroupimpl.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMCharPathGroup::Data, Data);

class CDOMCharPathGroup : public CDOMGroupImpl<IDOMCharPathGroup, CEDLNoLock> {
public:
    const CClassID& getClassID() const override { return classid::CDOMCharPathGroup; }
    eDOMNodeType getNodeType() const override { return eNodeCharPathGroup; }

    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return copyTo<CDOMCharPathGroup>(copy, factory);
    }

    eKind getKind() const override { return m_data.kind; }
    void setKind(eKind kind) override { m_data.kind = kind; }
    shared_ptr<IDOMPathNode> getStrokePath() const override { return m_data.strokePath; }
    void setStrokePath(const shared_ptr<IDOMPathNode>& path) override { m_data.strokePath = path; }
    shared_ptr<IDOMNode> getClippedContent() const override { return m_data.clippedContent; }
    void setClippedContent(const shared_ptr<IDOMNode>& content) override { m_data.clippedContent = content; }

protected:
    // The pen reaches beyond the letters.
    void finishBounds(Rect& bounds, bool applyTransform, bool applyClip) const override {
        if (m_data.kind == eStroked && m_data.strokePath && m_data.strokePath->getGeometry())
            uniteRect(bounds, m_data.strokePath->getBounds(true, true));
        CDOMGroupImpl::finishBounds(bounds, applyTransform, applyClip);
    }
};

CDOMClasses charPathGroupClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMCharPathGroup, createClass<CDOMNodeSingle<CDOMCharPathGroup>>}};
    return rows;
}

} // namespace DIZ

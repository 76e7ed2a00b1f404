/*
 * Implements the group that uses glyph runs as a path, and works out that path. The group keeps a
 * stroke path or clipped content beside its children, which are the runs. getOutlines turns the
 * runs into one geometry and maps it by a matrix. getStrokedOutlines decides whether the stroke
 * path can be used as it stands or must first be given those outlines, and then passes a matrix
 * that cancels the pen's own transform.
 */
#include "dom/nodes/domcharpathgroup.h"

#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/domrecord.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroupimpl.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/domregister.h"
#include "dom/resources/domfont.h"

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
    void setClippedContent(const shared_ptr<IDOMNode>& content) override {
        // As with children, a ring would have no end.
        if (content && (content.get() == this || content->isAncestorOf(this)))
            throwError(errNode, "Attempting to clip a node with itself");
        m_data.clippedContent = content;
    }

protected:
    // The pen reaches beyond the letters.
    void finishBounds(Rect& bounds, bool applyTransform, bool applyClip) const override {
        // A stroke path without geometry is just a pen and has no extent to add. The union is made
        // before the base class finishes the rectangle with the group's transform and clip.
        if (m_data.kind == eStroked && m_data.strokePath && m_data.strokePath->getGeometry())
            uniteRect(bounds, m_data.strokePath->getBounds(true, true));
        CDOMGroupImpl::finishBounds(bounds, applyTransform, applyClip);
    }
};

shared_ptr<IDOMPathGeometry> getOutlines(IEDLClassFactory* factory, const IDOMCharPathGroup& group,
                                         const Matrix& matrix) {
    CDOMPointsListPathGeometryData data;
    data.factory = factory;
    // With the non-zero rule, letters that overlap and run the same way stay filled where they
    // cross.
    data.fillRule = eFillNonZero;
    data.transform = matrix;
    for (IDOMNode* child = group.firstChild(); child; child = child->nextSibling()) {
        auto* const run = dynamic_cast<IDOMGlyphs*>(child);
        if (!run || run->getFont()->getFontType() == eFontType3) // Such a font has drawings instead of outlines.
            continue;
        // The path node brings a transform of its own, which must be applied to every point,
        // because runs with different transforms end up in one list.
        const shared_ptr<IDOMPathNode> path = run->toPathNode();
        const Matrix toGroup = path->getRenderTransform();
        const CDOMPointsList elements = getSimpleElements(*path->getGeometry(), false);
        for (uint32_t i = 0; i < elements.size() && elements.kind(i) != eEndPath; ++i)
            data.elements.append(elements.kind(i), true, toGroup.map(elements.point(i)));
    }
    // The loop stops at the end mark of a run, so the joined list gets a single one here, even if
    // there were no runs.
    data.elements.append(eEndPath, true, {});
    return createPointsListGeometry(data);
}

shared_ptr<IDOMPathNode> getStrokedOutlines(IEDLClassFactory* factory, const IDOMCharPathGroup& group) {
    const shared_ptr<IDOMPathNode> pen = group.getStrokePath();
    if (!pen)
        return nullptr;
    const shared_ptr<IDOMPathGeometry> geometry = pen->getGeometry();
    const CDOMPointsList elements = geometry ? getSimpleElements(*geometry, false) : CDOMPointsList();
    // The copy below keeps the pen's transform, so the outlines need its inverse. If the pen
    // scales by 2, a point at 10 is stored at 5 and drawn at 10 again. A transform without an
    // inverse leaves the pen's own geometry in use.
    Matrix toPen;
    const bool lacksOutlines =
        !elements.contains(eLineTo) && !elements.contains(eCurveTo) && invertMatrix(pen->getRenderTransform(), toPen);
    // This returns the group's own node and not a copy, so a caller that changes the result
    // changes the group.
    if (!lacksOutlines && !pen->getFill())
        return pen;
    const auto path = staticCast<IDOMPathNode>(pen->cloneNode(factory));
    path->setFill(nullptr);
    if (lacksOutlines)
        path->setGeometry(getOutlines(factory, group, toPen));
    return path;
}

CDOMClasses charPathGroupClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMCharPathGroup, createClass<CDOMNodeSingle<CDOMCharPathGroup>>}};
    return rows;
}

} // namespace DIZ

/*
 * Crops a fixed page to one of its boxes by editing the page node in place. Applied to a page, it
 * first shifts the annotations and then lets the base class handle the content, while transform
 * passes a fixed page on to crop. Both steps take their rectangle from getCropRectangle, so
 * annotations and content move by the same amount, provided that the boxes are still set when it
 * is called.
 */
#include "transforms/pagecropper.h"

#include "transforms/pageedit.h"
#include "transforms/framework/transformcommon.h"

#include "controller/edlerror.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "drunvexa/page.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPageCropperTransform : public CTransform<IPageCropperTransform> {
public:
    using CTransform::CTransform;

    void setCropBoxType(eBoxType type) override {
        if (type < eCropBox || type > eBleedBox)
            throwError(errUndefined);
        m_boxType = type;
    }
    void setClip(bool clip) override { m_clip = clip; }

    Node transform(Ref<IDOMNode> node, bool& changed, bool, const State&) override {
        checkAbort();
        if (!node)
            throwError(errBadArguments);
        // A page that keeps its size counts as changed too, because crop clears its boxes.
        changed = node->getNodeType() == eNodeFixedPage;
        if (changed)
            crop(static_cast<IDOMFixedPage&>(*node));
        return node;
    }

    void applyToPage(CPageEdit& edit, bool content, bool annotations) override {
        // The annotations go first: afterwards the page has no boxes.
        if (annotations) {
            const Rect box = getCropRectangle(*edit.getContent());
            if (box.x != 0 || box.y != 0)
                static_cast<CPage&>(edit.getPage()).moveAnnotations(-box.x, -box.y);
        }
        CTransform::applyToPage(edit, content, false);
    }

private:
    Rect getChosenBox(const IDOMFixedPage& page) const {
        switch (m_boxType) {
        case eContentBox:
            return page.getContentBox();
        case eTrimBox:
            return page.getTrimBox();
        case eBleedBox:
            return page.getBleedBox();
        default:
            return page.getCropBox();
        }
    }

    // A box that is missing, or has nothing in common with the page, stands for the whole page.
    Rect getCropRectangle(const IDOMFixedPage& page) const {
        const Rect whole{0, 0, page.getWidth(), page.getHeight()};
        Rect box = getChosenBox(page);
        // Only an empty box gives way to the crop box. One that lies off the page leads to the
        // whole page instead.
        if (box.isEmpty())
            box = page.getCropBox();
        // On a 96 by 96 page, {80, 80, 40, 40} shrinks to {80, 80, 16, 16}, so the new page never
        // reaches beyond the old one.
        intersectRect(box, whole);
        return box.width > 0 && box.height > 0 ? box : whole;
    }

    void crop(IDOMFixedPage& page) const {
        const Rect box = getCropRectangle(page);
        page.setCropBox(emptyRect);
        page.setBleedBox(emptyRect);
        page.setTrimBox(emptyRect);
        page.setContentBox(emptyRect);
        if (box == Rect{0, 0, page.getWidth(), page.getHeight()})
            return;
        page.setWidth(box.width);
        page.setHeight(box.height);
        // The clip is the unshifted box, as it applies to the group's content before the group's
        // matrix does. With the box {24, 24, 48, 48}, a mark at 36 lands at 12.
        const Node group = IDOMGroup::create(getFactory(), {1, 0, 0, 1, -box.x, -box.y},
                                             m_clip ? IDOMPathGeometry::createFromRect(getFactory(), box) : nullptr);
        // The group joins the page after this loop, which would otherwise extract it too.
        while (page.hasChildren())
            group->appendChild(page.extractChild(nullptr));
        page.insertChild(nullptr, group, false);
    }

    eBoxType m_boxType = eCropBox;
    bool m_clip = true;
};

} // namespace

shared_ptr<IPageCropperTransform> IPageCropperTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                const shared_ptr<IAbort>& abort) {
    if (!root)
        throwError(errUndefined);
    return new CRCObjectSingle<CPageCropperTransform>(root, abort);
}

} // namespace DrunVexa

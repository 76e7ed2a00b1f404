/*
 * Walks down from a node and copies what meets a rectangle, extending the matrix at each container
 * so that bounds are compared in the rectangle's space. Groups are rebuilt child by child, forms
 * only where the rectangle cuts them, and other marks are cloned whole even if they stick out.
 */
#include "transforms/renderer/parts.h"

#include "dom/domclone.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

struct CPartCopier {
    IEDLClassFactory* factory;
    const Rect& rect;
    int formsLeft = 1000; // Others are copied whole: forms may place each other again and again.

    void copy(IDOMNode& node, const Matrix& toPage, IDOMNode& target) {
        Rect bounds = node.getBounds(true, true);
        transformRectBounds(toPage, bounds);
        if (!overlap(bounds, rect))
            return;
        const eDOMNodeType type = node.getNodeType();
        if (type == eNodeGroup || type == eNodeTransparencyGroup) {
            const shared_ptr<IDOMNode> group = node.cloneNode(factory);
            target.appendChild(group);
            copyChildren(node, concat(static_cast<IDOMGroup&>(node).getRenderTransform(), toPage), *group);
            return;
        }
        Rect seen = bounds;
        intersectRect(seen, rect);
        // A form from 10 to 30 within a rectangle from 0 to 100 is unchanged by the intersection,
        // so nothing could be left out of it.
        if (type != eNodeFormInstance || seen == bounds || formsLeft == 0) {
            node.cloneTreeInto(factory, &target);
            return;
        }
        --formsLeft;
        const auto instance = staticCast<IDOMFormInstance>(node.cloneNode(factory));
        // The form gets its own clone for this instance, since other instances may still need the
        // marks dropped here.
        const shared_ptr<IDOMForm> form = instance->getForm(), part = staticCast<IDOMForm>(form->cloneNode(factory));
        instance->setForm(part);
        target.appendChild(instance);
        // The innermost transform comes first: form, then instance, then the way to the page.
        copyChildren(*form, concat(concat(form->getMatrix(), instance->getRenderTransform()), toPage), *part);
    }

    void copyChildren(const IDOMNode& from, const Matrix& toPage, IDOMNode& target) {
        for (IDOMNode* child = from.firstChild(); child; child = child->nextSibling())
            copy(*child, toPage, target);
    }
};

} // namespace

bool overlap(Rect a, const Rect& b) {
    intersectRect(a, b);
    return !a.isEmpty();
}

void copyParts(IEDLClassFactory* factory, IDOMNode& node, const Matrix& toPage, const Rect& rect, IDOMNode& target) {
    CPartCopier{factory, rect}.copy(node, toPage, target);
}

} // namespace DrunVexa

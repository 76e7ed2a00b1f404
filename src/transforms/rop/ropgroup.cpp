/*
 * Turns a marked group of the page model into a plain record of its operation code, flags and
 * operands, and gives the helpers that work on one operand at a time. The operands come from the
 * group's direct children, and either may be missing. The helpers keep no state between calls and
 * signal an operand they can't use by throwing. A source is never repainted in place: the result
 * is a new node.
 */
#include "transforms/rop/ropgroup.h"

#include "controller/edlerror.h"
#include "dom/domclone.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Only the presence of the key counts. A property whose value is false still makes this true.
bool hasProperty(const IDOMNode& node, std::string_view key) {
    PValue value;
    return node.hasProperties() && node.getProperty(key, value);
}

shared_ptr<IDOMNode> findMarkedChild(IDOMNode& group, std::string_view key) {
    IDOMNode* child = group.firstChild();
    while (child && !hasProperty(*child, key))
        child = child->nextSibling();
    return child;
}

} // namespace

std::optional<CRopGroup> CRopGroup::read(IDOMNode& node) {
    PValue code;
    if (node.getNodeType() != eNodeGroup || !node.hasProperties() || !node.getProperty(nodekey::ropGroup, code))
        return std::nullopt;
    // The cast keeps the low eight bits of the code, so 0x15A would be read as 0x5A.
    return CRopGroup{uint8_t(code.getInt()), hasProperty(node, nodekey::sourceTransparent),
                     hasProperty(node, nodekey::paintTransparent), findMarkedChild(node, nodekey::ropSource),
                     findMarkedChild(node, nodekey::ropPaint)};
}

shared_ptr<IDOMBrush> getOperandBrush(IDOMNode& operand) {
    shared_ptr<IDOMBrush> fill, stroke;
    if (operand.getNodeType() == eNodeGlyphs) {
        fill = static_cast<IDOMGlyphs&>(operand).getFill();
    } else if (operand.getNodeType() == eNodePath) {
        fill = static_cast<IDOMPathNode&>(operand).getFill();
        stroke = static_cast<IDOMPathNode&>(operand).getStroke();
    }
    // Equal means both or neither. A path with fill and stroke has no single brush, and a group
    // operand has none at all, so both cases throw.
    if (bool(fill) == bool(stroke))
        throwError(errUndefined);
    return fill ? fill : stroke;
}

Matrix getOperandTransform(IDOMNode& operand) {
    switch (operand.getNodeType()) {
    case eNodePath:
        return static_cast<IDOMPathNode&>(operand).getRenderTransform();
    case eNodeGlyphs:
        return static_cast<IDOMGlyphs&>(operand).getRenderTransform();
    case eNodeGroup:
        return static_cast<IDOMGroup&>(operand).getRenderTransform();
    default:
        throwError(errUnsupported);
    }
}

shared_ptr<IDOMNode> repaintSource(IEDLClassFactory* factory, IDOMNode& source, const shared_ptr<IDOMBrush>& brush) {
    shared_ptr<IDOMNode> result;
    if (source.getNodeType() == eNodeGroup) {
        const auto& group = static_cast<IDOMGroup&>(source);
        if (!group.getClip())
            throwError(errUndefined);
        // The clip is the group's whole shape here, and its children are ignored. The new path
        // takes over the group's transform, as the clip is given in the group's own space.
        result = IDOMPathNode::create(factory, group.getClip(), brush, group.getRenderTransform());
    } else {
        result = source.cloneNode(factory);
        // The clone carries the mark along, and findMarkedChild could then take the result for a
        // source.
        result->removeProperty(nodekey::ropSource);
        if (const auto run = dynamicCast<IDOMGlyphs>(result))
            run->setFill(brush);
        else if (const auto path = staticCast<IDOMPathNode>(result); path->getStroke())
            path->setStroke(brush);
        else
            path->setFill(brush);
    }
    result->setProperty("RopResult", PValue(true));
    return result;
}

DrunShapePtr getSourcePixels(const CRopGroup& group, const Matrix& toDevice) {
    if (!group.source)
        throwError(errUndefined);
    Rect bounds = group.source->getBounds(true, true);
    transformRectBounds(toDevice, bounds);
    // The thinnest lines are a pixel wide, whatever their bounds say.
    const auto* path = dynamic_cast<const IDOMPathNode*>(group.source.get());
    // A vertical line at x = 10.2 with a width of 0.3 becomes 9.2 with a width of 2.3.
    if (path && path->getStroke() && !bounds.isEmpty())
        bounds = {bounds.x - 1, bounds.y - 1, bounds.width + 2, bounds.height + 2};
    // The bounds are already in device space, hence the identity matrix.
    return bounds.width > 0 && bounds.height > 0 ? deviceBoundsOfRect(bounds, Matrix()) : dizShapeEmpty();
}

} // namespace DrunVexa

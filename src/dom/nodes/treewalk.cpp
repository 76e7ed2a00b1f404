/*
 * Walks a tree of nodes depth first with a stack of steps instead of recursion. addContents pushes
 * what a node is drawn with and then its children, and next pops steps until one yields a node. A
 * caller that wants a node's contents has to add them before it calls next again, or the walk goes
 * on to the sibling first. The set of visited objects lets a shared form or brush content come up
 * once per walk, which also ends cycles through them.
 */
#include "dom/nodes/treewalk.h"

#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"

#include <algorithm>
#include <utility>

namespace DIZ {

void CTreeWalk::addContents(const shared_ptr<IDOMNode>& node) {
    size_t first = m_steps.size();
    switch (node->getNodeType()) {
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(*node);
        if (m_brushes) {
            addBrush(path.getFill());
            addBrush(path.getStroke());
            addBrush(path.getOpacityMask());
        }
        break;
    }
    case eNodeGlyphs: {
        auto& glyphs = static_cast<IDOMGlyphs&>(*node);
        if (m_brushes) {
            addBrush(glyphs.getFill());
            addBrush(glyphs.getOpacityMask());
        }
        break;
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas:
        if (m_brushes)
            addBrush(static_cast<IDOMTransparencyGroup&>(*node).getOpacityMask());
        break;
    case eNodeFormInstance: {
        auto& instance = static_cast<IDOMFormInstance&>(*node);
        if (m_brushes)
            addBrush(instance.getOpacityMask());
        if (m_forms)
            addStep(form, instance.getForm());
        break;
    }
    case eNodeCharPathGroup: {
        auto& group = static_cast<IDOMCharPathGroup&>(*node);
        addStep(single, group.getStrokePath());
        addStep(single, group.getClippedContent());
        break;
    }
    default:
        break;
    }
    addStep(children, node);
    // The last step is taken first, so the new ones are turned round: a path's fill is walked
    // before its stroke, then the opacity mask, then the children. Steps from before this call
    // stay below them.
    std::reverse(m_steps.begin() + first, m_steps.end());
}

shared_ptr<IDOMNode> CTreeWalk::next() {
    while (!m_steps.empty()) {
        Step& step = m_steps.back();
        if (step.kind == siblings) {
            // The step stays on the stack and moves on to the next sibling, so whatever is added
            // for this node lands above it and is walked first.
            shared_ptr<IDOMNode> node = std::move(step.node);
            // Fetched now: the callback may take the node out of the tree.
            step.node = node->getNextSibling();
            if (!step.node)
                m_steps.pop_back();
            return node;
        }
        // Moved out before the pop, because addStep may reallocate the stack that the reference
        // points into.
        Step taken = std::move(step);
        m_steps.pop_back();
        switch (taken.kind) {
        case children:
            addStep(siblings, taken.node->getFirstChild());
            break;
        case single:
            return taken.node;
        case form:
            if (m_visited.insert(taken.node.get()).second)
                return taken.node;
            break;
        case brush:
            if (shared_ptr<IDOMNode> content = getContent(taken.brush))
                return content;
            break;
        case siblings:
            break;
        }
    }
    return nullptr;
}

void CTreeWalk::addStep(Kind kind, shared_ptr<IDOMNode> node) {
    // Null is dropped here, so next can use a step's node without a check.
    if (node)
        m_steps.push_back({kind, std::move(node), nullptr});
}

void CTreeWalk::addBrush(shared_ptr<IDOMBrush> paint) {
    if (!paint)
        return;
    eBrushType type = paint->getBrushType();
    if (type >= eMaskedBrush && type <= eTilingPatternBrush)
        m_steps.push_back({brush, nullptr, std::move(paint)});
}

shared_ptr<IDOMNode> CTreeWalk::getContent(shared_ptr<IDOMBrush> paint) {
    // A mask has no content of its own to walk; what counts is the brush at the end of the chain.
    while (paint->getBrushType() == eMaskedBrush)
        paint = static_cast<IDOMMaskedBrush&>(*paint).getSubBrush();
    eBrushType type = paint->getBrushType();
    if (type < eVisualBrush || type > eTilingPatternBrush || !m_visited.insert(paint.get()).second)
        return nullptr;
    if (type == eVisualBrush)
        return static_cast<IDOMVisualBrush&>(*paint).getVisual();
    if (type == eSoftMaskBrush)
        return static_cast<IDOMSoftMaskBrush&>(*paint).getTransparencyGroup();
    return static_cast<IDOMTilingPatternBrush&>(*paint).getVisual();
}

} // namespace DIZ

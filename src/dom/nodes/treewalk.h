// The order in which a tree is walked, with everything that its nodes are drawn with. See IDOMNode::walkTree.
#pragma once

#include "dom/domtypes.h"
#include "dom/nodes/domnode.h"
#include "dom/paint/dombrush.h"

#include <unordered_set>
#include <vector>

namespace DIZ {

// A walk visits a node, then what addContents was told of, then what next() gives after it. A node whose contents
// aren't added is passed over with all that lies below it.
class CTreeWalk {
public:
    CTreeWalk(bool descendIntoBrushes, bool descendIntoForms)
        : m_brushes(descendIntoBrushes), m_forms(descendIntoForms) {}

    void addContents(const shared_ptr<IDOMNode>& node);
    // Returns the node to visit next, or null at the end.
    shared_ptr<IDOMNode> next();

private:
    enum Kind { siblings, children, single, form, brush };
    struct Step {
        Kind kind;
        shared_ptr<IDOMNode> node;
        shared_ptr<IDOMBrush> brush;
    };

    void addStep(Kind kind, shared_ptr<IDOMNode> node);
    void addBrush(shared_ptr<IDOMBrush> paint);
    // Returns null when the brush has been visited before.
    shared_ptr<IDOMNode> getContent(shared_ptr<IDOMBrush> paint);

    bool m_brushes, m_forms;
    std::vector<Step> m_steps; // The next step is the last one.
    std::unordered_set<const IRCObject*> m_visited;
};

} // namespace DIZ

// The painter's parts that meet further nodes, such as those of a soft mask, have them painted through this interface.
#pragma once

#include "dom/domtypes.h"
#include "drun/domadapter/painttask.h"

namespace DIZ::domadapter {

class INodes {
public:
    // Paints the node and the siblings that follow it.
    virtual CPaintTask paintNodes(IDOMNode* first) = 0;
    virtual CPaintTask paintNode(IDOMNode& node) = 0;
    virtual CPaintTask paintGroup(IDOMGroup& group) = 0;
    virtual CPaintTask paintTransparencyGroup(IDOMTransparencyGroup& group) = 0;

protected:
    ~INodes() = default;
};

} // namespace DIZ::domadapter

// Rewrites a part of a page.
#pragma once

#include "controller/geometry.h"
#include "controller/ircobject.h"

namespace DIZ {
class IDOMNode;
class IDOMPathGeometry;
} // namespace DIZ

namespace DrunVexa {

using DIZ::shared_ptr;

// What surrounds the node that a transform is given. The default is a page's own.
struct CTransformState {
    DIZ::Matrix matrix; // to the page
    DIZ::Rect bounds{0, 0, -1, -1}; // within which marks count; a negative size: no limits
};

class ITransform : public DIZ::IRCObject {
public:
    // The node that stands in its place: the same when nothing changed, or when it may be edited itself. What other pages
    // share with it stays as it is in any case.
    virtual shared_ptr<DIZ::IDOMNode> transform(const shared_ptr<DIZ::IDOMNode>& node, bool& changed, bool editItself,
                                                const CTransformState& state = {}) = 0;
};

} // namespace DrunVexa

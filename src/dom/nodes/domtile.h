// Nodes for integer page areas: a tile gathers other nodes, a fragment carries spans.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

// A tile lists nodes and keeps the area that they cover. It has no lock: one thread fills it.
class IDOMTile : public IDOMNode {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CDOMIntRect area{0, 0, -1, -1};
        CEDLVector<shared_ptr<IDOMNode>> nodes;
    };

    // Adds the node, and grows the area by its bounds, truncated to integers. Returns false and adds nothing if the
    // node is null or its bounds can't be computed.
    virtual bool addNode(const shared_ptr<IDOMNode>& node) = 0;
    virtual const CEDLVector<shared_ptr<IDOMNode>>& getNodes() const = 0;
    virtual CDOMIntRect getArea() const = 0;
};

// A fragment stores spans and integers for an area. The SDK doesn't interpret them.
class IDOMFragment : public IDOMNode {
public:
    struct FragmentSpan {
        int32_t values[4] = {};
    };
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLVector<FragmentSpan> spans;
        CEDLVector<int32_t> integers;
        CDOMIntRect area{0, 0, -1, -1};
        shared_ptr<IRCObject> reference;
    };

    virtual const CEDLVector<FragmentSpan>& getSpans() const = 0;
    virtual const CEDLVector<int32_t>& getIntegers() const = 0;
    virtual shared_ptr<IRCObject> getReference() const = 0;
    virtual CDOMIntRect getArea() const = 0;
};

} // namespace DIZ

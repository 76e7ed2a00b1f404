// Trees as a sequence of events: one thread builds a tree while another reads it and lets go of what it has read.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

enum eSeqEvent : int32_t {
    eSeqStart = 0, // A node starts. Its children follow, and then its end.
    eSeqLeaf = 1,  // The node is complete and has no children.
    eSeqEnd = 2,   // The current node ends.
};
enum eSeqStatus : int32_t {
    eSeqFailed = -1,
    eSeqDone = 0,
    eSeqWait = 1,     // The current node isn't complete but has no further child yet. Try again later.
    eSeqFinished = 2, // A reader has nothing left, or a writer's current node is complete.
};

// Reads a tree as events. There is no lock, so nothing may be appended to the tree during a call.
class IDOMSeqReader : public IEDLObject {
public:
    virtual bool setRoot(const shared_ptr<IDOMNode>& root) = 0;
    virtual shared_ptr<IDOMNode> getRoot() const = 0;
    virtual void setOptions(uint8_t options) = 0; // The options are only stored, for the caller's own use.
    virtual uint8_t getOptions() const = 0;
    // Delivers the next event. The first is that of the root's first child, and the last is the root's end.
    virtual eSeqStatus readNext(shared_ptr<IDOMNode>& node, eSeqEvent& event) = 0;
    // Takes a node that has been read out of the tree: a child of the current node, that node itself or one above it,
    // and after the last event a child of the root. Returns false if the node isn't complete.
    virtual bool releaseNode(const shared_ptr<IDOMNode>& node) = 0;
};

// Builds a tree from events.
class IDOMSeqWriter : public IEDLObject {
public:
    virtual void setClassFactory(IEDLClassFactory* factory) = 0; // The factory is needed to copy nodes.
    virtual bool setRoot(const shared_ptr<IDOMNode>& root) = 0;
    virtual shared_ptr<IDOMNode> getRoot() const = 0;
    virtual eSeqStatus writeNode(const shared_ptr<IDOMNode>& node, eSeqEvent event, bool copy) = 0;
};

} // namespace DIZ

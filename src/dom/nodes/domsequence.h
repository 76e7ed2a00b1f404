// Trees as a sequence of events: one thread builds a tree while another reads it and lets go of what it has read.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

enum eSeqEvent : int32_t {
    eSeqStart = 0, // of a node; its children follow, then its end
    eSeqLeaf = 1,  // a complete node without children
    eSeqEnd = 2,   // of the current node
};
enum eSeqStatus : int32_t {
    eSeqFailed = -1,
    eSeqDone = 0,
    eSeqWait = 1,     // the current node isn't complete and has no further child yet: try again later
    eSeqFinished = 2, // read: nothing is left; write: the current node is complete
};

// No lock: the tree must not be appended to while a step runs.
class IDOMSeqReader : public IEDLObject {
public:
    virtual bool setRoot(const shared_ptr<IDOMNode>& root) = 0;
    virtual shared_ptr<IDOMNode> getRoot() const = 0;
    virtual void setOptions(uint8_t options) = 0; // kept for the caller
    virtual uint8_t getOptions() const = 0;
    // Starts with the root's first child; the root's end is the last event.
    virtual eSeqStatus readNext(shared_ptr<IDOMNode>& node, eSeqEvent& event) = 0;
    // Takes a complete node out of the tree. False when it isn't complete.
    virtual bool releaseNode(const shared_ptr<IDOMNode>& node) = 0;
};

class IDOMSeqWriter : public IEDLObject {
public:
    virtual void setClassFactory(IEDLClassFactory* factory) = 0; // for copies
    virtual bool setRoot(const shared_ptr<IDOMNode>& root) = 0;
    virtual shared_ptr<IDOMNode> getRoot() const = 0;
    virtual eSeqStatus writeNode(const shared_ptr<IDOMNode>& node, eSeqEvent event, bool copy) = 0;
};

} // namespace DIZ

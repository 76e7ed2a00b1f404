// The levels of a page that is being built: graphics states, clips, groups and other brackets, each inside the one
// before.
#pragma once

#include "drun/domdv/domdvpath.h"

#include "dom/nodes/domgroup.h"
#include "rip/graphics/path.h"

namespace rip {
struct gstate;
}

namespace DrunVexa {

class CDomDvInstance;

enum eDomDvState : int32_t {
    eStateGState = 0,
    eStateClip = 1,
    eStateTransGroup = 2,
    eStatePageGroup = 3,
    eStateText = 4,
    eStateType3Glyph = 5,
    eStateAnnotation = 6,
};

class IDomDvState {
public:
    IDomDvState(CDomDvInstance& instance, eDomDvState kind);
    virtual ~IDomDvState();
    IDomDvState(const IDomDvState&) = delete;
    IDomDvState& operator=(const IDomDvState&) = delete;

    eDomDvState getStateKind() const { return m_kind; }
    // Returns the next level below that may have a node, or null where the instance's root is what lies below.
    IDomDvState* getBelow() const { return m_below; }
    // Returns the node that marks are appended to, within the marked content that lies on this level.
    DIZ::IDOMNode& getTarget();
    // Marked content around this level has ended: what follows needs a node outside it.
    virtual void interrupt() {}
    // The level ends: its result goes to the level below.
    virtual void popState() {}

protected:
    // Levels can be nested deeper than the stack has room for. So getTarget goes down with findNode to the nearest
    // level that has a node already, and comes up again with makeNode.
    //
    // Returns the level's node, or null if that can't be told without the level below.
    virtual DIZ::IDOMNode* findNode() { return nullptr; }
    // Returns a new node in `below`, or `below` itself for a level that has none of its own.
    virtual DIZ::IDOMNode& makeNode(DIZ::IDOMNode& below) { return below; }
    DIZ::IDOMNode& getTargetBelow() const;

    CDomDvInstance& m_instance;

private:
    static IDomDvState* findBelow(CDomDvInstance& instance);

    IDomDvState* const m_below;
    const size_t m_level; // Levels are counted from the lowest.
    const eDomDvState m_kind;
    const bool m_inText; // A text object may begin another group for each mark.
};

inline bool isGState(const IDomDvState& state) {
    return state.getStateKind() == eStateGState || state.getStateKind() == eStateClip;
}

// A graphics state of the engine. What is drawn in it goes to the level below.
class CDomDvGState : public IDomDvState {
public:
    CDomDvGState(CDomDvInstance& instance, const rip::gstate& gs) : CDomDvGState(instance, gs, eStateGState) {}

    // The engine numbers its states in the order of their nesting.
    const uint32_t identifier;

protected:
    CDomDvGState(CDomDvInstance& instance, const rip::gstate& gs, eDomDvState kind);
};

// A clip, which lasts until the engine is back at the clip before. Its group is made when something is drawn in it.
class CDomDvClipState : public CDomDvGState {
public:
    // `clipped` is a group that is clipped already and in its place, or null.
    CDomDvClipState(CDomDvInstance& instance, const rip::gstate& gs, CPath path,
                    const shared_ptr<DIZ::IDOMNode>& clipped);
    ~CDomDvClipState() override;

    void interrupt() override { m_target.reset(); }
    // Returns the engine's clip path that this clip has led to.
    const rip::rip_path* getEngineClip() const { return m_engineClip; }

protected:
    DIZ::IDOMNode* findNode() override;
    DIZ::IDOMNode& makeNode(DIZ::IDOMNode& below) override;

private:
    shared_ptr<DIZ::IDOMGroup> makeGroup() const;

    CPath m_path;
    const float m_flatness;            // for the path's curves
    rip::rip_path* const m_engineClip; // The state holds a reference to it.
    shared_ptr<DIZ::IDOMNode> m_target;
};

} // namespace DrunVexa

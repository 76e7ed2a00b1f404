// The node: one element of a page, a document or a job ticket, with its place in the tree.
#pragma once

#include "dom/domtypes.h"

#include <memory>

namespace DIZ {

// 32 marks of a node. Bit 0: complete; bits 1 to 7 belong to the SDK; from bit 8 on they are free for callers.
// Atomic, since the renderer marks nodes that other threads read.
class CDOMNodeFlags {
public:
    static constexpr uint32_t completeBit = 0, firstCallerBit = 8;

// GCC 12 takes a node that could be null for an array without elements.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wstringop-overflow"
    bool getFlag(uint32_t bit) const { return m_word.load(std::memory_order_relaxed) >> bit % 32 & 1; }
    // For callers: the SDK's own bits stay as they are.
    void setFlag(uint32_t bit, bool on) {
        if (bit >= firstCallerBit && bit < 32)
            setSystemFlag(bit, on);
    }
    // For the SDK: any bit.
    void setSystemFlag(uint32_t bit, bool on) {
        if (on)
            m_word.fetch_or(1u << bit, std::memory_order_relaxed);
        else
            m_word.fetch_and(~(1u << bit), std::memory_order_relaxed);
    }
    uint32_t getWord() const { return m_word.load(std::memory_order_relaxed); }
    void setWord(uint32_t word) { m_word.store(word, std::memory_order_relaxed); }
#pragma GCC diagnostic pop

private:
    std::atomic<uint32_t> m_word{0};
};
using IDOMNodeFlags = CDOMNodeFlags;

// A parent keeps its first child and each child its next sibling; the other links keep nobody alive.
// One thread at a time edits a tree; any number may read one that nobody edits. Nothing here recurses by level:
// trees nest as deep as their makers like.
class IDOMNode : public IEDLObject {
public:
    // Called with the dying node and the context, while its links are intact. Must not throw.
    using DestroyCallback = void (*)(IDOMNode* node, void* context);

    IDOMNode(const IDOMNode&) = delete;
    IDOMNode& operator=(const IDOMNode&) = delete;

    virtual eDOMNodeType getNodeType() const = 0;

    // Any 64-bit value of the owner's: a DOMid, mostly. Copied with the node.
    uint64_t getUserData() const { return m_userData; }
    void setUserData(uint64_t value) { m_userData = value; }

    // Named values. An absent one gives false, and empties value when the node has others.
    bool getProperty(std::string_view key, PValue& value) const;
    void setProperty(std::string_view key, const PValue& value);
    void removeProperty(std::string_view key);
    bool hasProperties() const { return m_properties != nullptr; }
    // The keys in the order they were first set; null when there never was one. Only while the node lives unchanged.
    shared_ptr<IInputEnumRC<CEDLString>> getPropertyEnumerator() const;

    // Null at the ends.
    bool hasChildren() const { return bool(m_firstChild); }
    shared_ptr<IDOMNode> getParentNode() const { return m_parent; }
    shared_ptr<IDOMNode> getFirstChild() const { return m_firstChild; }
    shared_ptr<IDOMNode> getLastChild() const { return m_lastChild; }
    shared_ptr<IDOMNode> getPreviousSibling() const { return m_previousSibling; }
    shared_ptr<IDOMNode> getNextSibling() const { return m_nextSibling; }
    // From null: the first or last child.
    shared_ptr<IDOMNode> getNextChild(const shared_ptr<IDOMNode>& child) const;
    shared_ptr<IDOMNode> getPreviousChild(const shared_ptr<IDOMNode>& child) const;

    // The same links borrowed, without counting: for readers that keep the tree.
    IDOMNode* parentNode() const { return m_parent; }
    IDOMNode* firstChild() const { return m_firstChild.get(); }
    IDOMNode* lastChild() const { return m_lastChild; }
    IDOMNode* previousSibling() const { return m_previousSibling; }
    IDOMNode* nextSibling() const { return m_nextSibling.get(); }

    // Refused, with both trees unchanged: a child that has a parent or holds this node, a sibling of another parent,
    // and, when checkComplete, any child of a complete node. Null previous: as first child.
    void insertChild(const shared_ptr<IDOMNode>& previous, const shared_ptr<IDOMNode>& child, bool checkComplete);
    void appendChild(const shared_ptr<IDOMNode>& child);
    // Null child: the first one, or null when there is none.
    shared_ptr<IDOMNode> extractChild(const shared_ptr<IDOMNode>& child);
    void replaceChild(const shared_ptr<IDOMNode>& oldChild, const shared_ptr<IDOMNode>& newChild);
    // A node isn't its own ancestor.
    bool isAncestorOf(const IDOMNode* node) const;

    // Complete: nothing more will be appended. Setters don't look at it.
    bool isComplete() const { return m_flags.getFlag(CDOMNodeFlags::completeBit); }
    void markComplete() { m_flags.setSystemFlag(CDOMNodeFlags::completeBit, true); }
    void markTreeComplete() { markTree(true); }
    void markTreeIncomplete() { markTree(false); }
    CDOMNodeFlags* getFlags() { return &m_flags; }
    const CDOMNodeFlags* getFlags() const { return &m_flags; }

    // What the subtree covers: in the parent's space with the transform, else in the node's own. Empty: emptyRect.
    Rect getBounds(bool applyTransform, bool applyClip) const;

    // Takes over properties, flags and user data; the copy isn't complete.
    bool copyNodeData(const IDOMNode* source);

    // Copies share what the node refers to, and are detached and incomplete. The first copies no children.
    shared_ptr<IDOMNode> cloneNode(IEDLClassFactory* factory);
    shared_ptr<IDOMNode> cloneTree(IEDLClassFactory* factory);
    void cloneTreeInto(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& parent);

    // Appends the descendants of a type in document order. Those of a form come once for each of its instances.
    void findNodesOfType(eDOMNodeType type, CEDLVector<shared_ptr<IDOMNode>>& nodes, bool descendIntoForms);

    // Calls visit(const shared_ptr<IDOMNode>&) for the node and what is below, parents first, until it answers false.
    // A node's brush contents, form and attached nodes come before its children; each brush and form comes once.
    // The callback may take the node it is given out of the tree.
    template<class F> void walkTree(F&& visit, bool descendIntoBrushes, bool descendIntoForms) {
        using Visitor = std::remove_reference_t<F>;
        walk([](void* f, const shared_ptr<IDOMNode>& node) -> bool { return (*static_cast<Visitor*>(f))(node); },
             const_cast<void*>(static_cast<const void*>(&visit)), descendIntoBrushes, descendIntoForms);
    }

    // Callable from any thread, unlike the rest.
    void addDestroyCallback(DestroyCallback callback, void* context);
    void removeDestroyCallback(DestroyCallback callback, void* context);

protected:
    IDOMNode();
    ~IDOMNode() override;

    // For getBounds. A class that knows its bounds without its children gives them here, with what the flags ask
    // for, and answers true. The others get the union of their children's bounds to clip and transform.
    virtual bool getOwnBounds(Rect& /*bounds*/, bool /*applyTransform*/, bool /*applyClip*/) const { return false; }
    virtual void finishBounds(Rect& /*bounds*/, bool /*applyTransform*/, bool /*applyClip*/) const {}

    // The first thing that a node class does when it dies: runs the callbacks and lets the children go.
    void tearDown() noexcept;

    // Nodes that go while another one is going wait for their turn.
    void destroy() const override;

private:
    struct CDestroyCallbacks;
    using WalkFunction = bool (*)(void* context, const shared_ptr<IDOMNode>& node);

    void walk(WalkFunction visit, void* context, bool descendIntoBrushes, bool descendIntoForms);
    void markTree(bool complete);
    void link(IDOMNode* previous, const shared_ptr<IDOMNode>& child);
    shared_ptr<IDOMNode> unlink(IDOMNode* child);

    CDOMNodeFlags m_flags; // in the gap behind the reference count
    shared_ptr<IDOMNode> m_firstChild;
    shared_ptr<IDOMNode> m_nextSibling;
    IDOMNode* m_lastChild = nullptr;
    IDOMNode* m_previousSibling = nullptr;
    IDOMNode* m_parent = nullptr;
    uint64_t m_userData = 0;
    std::unique_ptr<CEDLNodeProperties> m_properties;     // made by the first setProperty
    std::atomic<CDestroyCallbacks*> m_callbacks{nullptr}; // made by the first callback
};

// What is created for a node class T: CRCObjectSingle<CDOMNodeSingle<T>>. It ends the node before T's own fields go.
template<class T> class CDOMNodeSingle : public T {
public:
    using T::T;
    ~CDOMNodeSingle() override { this->tearDown(); }
};

// Maps the space a node is placed in to its page's. The node's own transform has no part in it.
Matrix getNodeTransformToPage(const IDOMNode& node);

} // namespace DIZ

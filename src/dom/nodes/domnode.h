// The node: one element of a page, a document or a job ticket, with its place in the tree.
#pragma once

#include "dom/domtypes.h"

#include <memory>

namespace DIZ {

// The 32 flag bits of a node. Bit 0 marks it as complete, bits 1 to 7 belong to the SDK, and the rest are free for
// callers. The word is atomic because the renderer marks nodes that other threads are reading.
class CDOMNodeFlags {
public:
    static constexpr uint32_t completeBit = 0, firstCallerBit = 8;

// GCC 12 takes a node that could be null for an array without elements.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wstringop-overflow"
    bool getFlag(uint32_t bit) const { return m_word.load(std::memory_order_relaxed) >> bit % 32 & 1; }
    // This is the setter for callers: it ignores the SDK's own bits.
    void setFlag(uint32_t bit, bool on) {
        if (bit >= firstCallerBit && bit < 32)
            setSystemFlag(bit, on);
    }
    // This is the setter for the SDK: it changes any bit.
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

// A parent owns its first child, and each child owns its next sibling. The other links (parent, last child, previous
// sibling) aren't counted, so a tree has no reference cycles.
//
// One thread at a time may edit a tree, and any number may read a tree that nobody edits. No operation recurses by
// level, so trees may nest as deeply as their makers like.
class IDOMNode : public IEDLObject {
public:
    // A callback gets the dying node, whose links are still intact, and its context. It must not throw.
    using DestroyCallback = void (*)(IDOMNode* node, void* context);

    IDOMNode(const IDOMNode&) = delete;
    IDOMNode& operator=(const IDOMNode&) = delete;

    virtual eDOMNodeType getNodeType() const = 0;

    // The user data is any value that the node's owner likes, usually a DOMid. Clones inherit it.
    uint64_t getUserData() const;
    void setUserData(uint64_t value);

    // getProperty returns false for an absent key; if the node has other properties, it also empties the value.
    bool getProperty(std::string_view key, PValue& value) const;
    void setProperty(std::string_view key, const PValue& value);
    void removeProperty(std::string_view key);
    bool hasProperties() const;
    // Yields the keys in the order in which they were first set, or returns null if the node never had a property.
    shared_ptr<IInputEnumRC<CEDLString>> getPropertyEnumerator() const;

    // The link getters return null where there is no such node.
    bool hasChildren() const { return bool(m_firstChild); }
    shared_ptr<IDOMNode> getParentNode() const { return m_parent; }
    shared_ptr<IDOMNode> getFirstChild() const { return m_firstChild; }
    shared_ptr<IDOMNode> getLastChild() const { return lastChild(); }
    shared_ptr<IDOMNode> getPreviousSibling() const { return previousSibling(); }
    shared_ptr<IDOMNode> getNextSibling() const { return m_nextSibling; }
    // Given null, these return the first and the last child.
    shared_ptr<IDOMNode> getNextChild(const shared_ptr<IDOMNode>& child) const;
    shared_ptr<IDOMNode> getPreviousChild(const shared_ptr<IDOMNode>& child) const;

    // These return the same links without counting a reference, for readers that keep the tree alive anyway.
    IDOMNode* parentNode() const { return m_parent; }
    IDOMNode* firstChild() const { return m_firstChild.get(); }
    IDOMNode* lastChild() const { return m_firstChild ? m_firstChild->m_previous : nullptr; }
    IDOMNode* previousSibling() const { return m_parent && m_parent->firstChild() != this ? m_previous : nullptr; }
    IDOMNode* nextSibling() const { return m_nextSibling.get(); }

    // Inserts the child after `previous`, or as the first child if that is null. It throws, and leaves both trees
    // unchanged, if the child has a parent already or contains this node, if `previous` isn't a child of this node, or
    // if checkComplete is set and this node is complete. appendChild always makes that last check.
    void insertChild(const shared_ptr<IDOMNode>& previous, const shared_ptr<IDOMNode>& child, bool checkComplete);
    void appendChild(const shared_ptr<IDOMNode>& child);
    // Detaches the child and returns it. Given null, it takes the first child, and returns null if there is none.
    shared_ptr<IDOMNode> extractChild(const shared_ptr<IDOMNode>& child);
    void replaceChild(const shared_ptr<IDOMNode>& oldChild, const shared_ptr<IDOMNode>& newChild);
    // A node isn't its own ancestor.
    bool isAncestorOf(const IDOMNode* node) const;

    // A complete node takes no further children. The mark doesn't restrict any setter.
    bool isComplete() const { return m_flags.getFlag(CDOMNodeFlags::completeBit); }
    void markComplete() { m_flags.setSystemFlag(CDOMNodeFlags::completeBit, true); }
    void markTreeComplete() { markTree(true); }
    void markTreeIncomplete() { markTree(false); }
    CDOMNodeFlags* getFlags() { return &m_flags; }
    const CDOMNodeFlags* getFlags() const { return &m_flags; }

    // Returns the area that the subtree covers, or emptyRect. With applyTransform it is in the parent's space,
    // otherwise in the node's own.
    Rect getBounds(bool applyTransform, bool applyClip) const;

    // Copies the source's properties, flags and user data, except for the mark of completeness.
    bool copyNodeData(const IDOMNode* source);

    // Clones are detached and incomplete, and share the brushes, geometries and other objects that the original refers
    // to. cloneNode copies no children; the other two copy the whole subtree.
    shared_ptr<IDOMNode> cloneNode(IEDLClassFactory* factory);
    shared_ptr<IDOMNode> cloneTree(IEDLClassFactory* factory);
    void cloneTreeInto(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& parent);

    // Appends all descendants of the type to `nodes`, in document order. The nodes of a form appear once for each
    // instance.
    void findNodesOfType(eDOMNodeType type, CEDLVector<shared_ptr<IDOMNode>>& nodes, bool descendIntoForms);

    // Calls visit(const shared_ptr<IDOMNode>&) for this node and all below it, parents first, until it returns false.
    // The contents of a node's brushes, its form and its attached nodes come before its children. Each brush and each
    // form is visited only once. The visitor may take the node that it is given out of the tree.
    template<class F> void walkTree(F&& visit, bool descendIntoBrushes, bool descendIntoForms) {
        using Visitor = std::remove_reference_t<F>;
        walk([](void* f, const shared_ptr<IDOMNode>& node) -> bool { return (*static_cast<Visitor*>(f))(node); },
             const_cast<void*>(static_cast<const void*>(&visit)), descendIntoBrushes, descendIntoForms);
    }

    // Unlike the other operations, these two may be called from any thread.
    void addDestroyCallback(DestroyCallback callback, void* context);
    void removeDestroyCallback(DestroyCallback callback, void* context);

protected:
    IDOMNode();
    ~IDOMNode() override;

    // These two customise getBounds. A class that knows its bounds without asking its children overrides getOwnBounds,
    // honours the two flags there and returns true. Other classes get the union of their children's bounds in
    // finishBounds, to clip and transform it.
    virtual bool getOwnBounds(Rect& /*bounds*/, bool /*applyTransform*/, bool /*applyClip*/) const { return false; }
    virtual void finishBounds(Rect& /*bounds*/, bool /*applyTransform*/, bool /*applyClip*/) const {}

    // Runs the destroy callbacks and releases the children. It must be the first thing that a dying node does.
    void tearDown() noexcept;

    // A node that loses its last reference while this thread is destroying another one is queued, and destroyed
    // afterwards. That keeps the destruction of a deep tree from recursing.
    void destroy() const override;

private:
    using WalkFunction = bool (*)(void* context, const shared_ptr<IDOMNode>& node);

    void walk(WalkFunction visit, void* context, bool descendIntoBrushes, bool descendIntoForms);
    void markTree(bool complete);
    void link(IDOMNode* previous, const shared_ptr<IDOMNode>& child);
    shared_ptr<IDOMNode> unlink(IDOMNode* child);

    CDOMNodeFlags m_flags; // It comes first to fill the padding after the reference count.
    shared_ptr<IDOMNode> m_firstChild;
    shared_ptr<IDOMNode> m_nextSibling;
    IDOMNode* m_previous = nullptr; // The previous sibling, or the last one if this is the first.
    IDOMNode* m_parent = nullptr;
    shared_ptr<const CEDLNodeProperties> m_properties; // This is null until there are properties or user data.
};

// A node class T is instantiated as CRCObjectSingle<CDOMNodeSingle<T>>. This layer tears the node down while T's own
// fields are still intact.
template<class T> class CDOMNodeSingle : public T {
public:
    using T::T;
    ~CDOMNodeSingle() override { this->tearDown(); }
};

// Returns the matrix that maps the space in which the node is placed to its page's. It doesn't include the node's own
// transform.
Matrix getNodeTransformToPage(const IDOMNode& node);

} // namespace DIZ

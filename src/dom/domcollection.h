// Reference-counted lists, their enumerators, and the generic tree that outlines are made of.
#pragma once

#include "dom/domtypes.h"

#include <list>

namespace DIZ {

// An enumerator walks forward through a sequence.
template<class T> class IInputEnumRC : public IRCObject {
public:
    virtual uint32_t getCount() const = 0; // Counts the whole sequence, whatever the position.
    virtual void reset() = 0;
    // Moves past n items. Returns false if the sequence ends before that.
    virtual bool skip(uint32_t n) {
        while (n && getNext(nullptr))
            --n;
        return n == 0;
    }
    // Copies the next item, unless the pointer is null, and moves past it. Returns false at the end.
    virtual bool getNext(T* item) = 0;
};

// An ordered list that can be edited while it is enumerated.
template<class T> class IEDLCollection : public IRCObject {
public:
    virtual shared_ptr<IInputEnumRC<T>> createEnumerator() = 0;
    virtual uint32_t getCount() const = 0;
    virtual void clear() = 0;
    // Inserts the item right after the one that the enumerator returned last, or at the end if the position is null.
    // Returns false for an enumerator of another collection.
    virtual bool insertAt(const shared_ptr<IInputEnumRC<T>>& position, const T& item) = 0;
    virtual bool append(const T& item) = 0;
    // Removes the item that the enumerator returned last.
    virtual bool removeAt(const shared_ptr<IInputEnumRC<T>>& position) = 0;
};

// This implementation has no lock: an owner that shares it between threads must guard it.
template<class T> class CEDLCollectionSinge : public IEDLCollection<T> {
public:
    static shared_ptr<IEDLCollection<T>> create() { return new CRCObjectSingle<CEDLCollectionSinge>; }

    shared_ptr<IInputEnumRC<T>> createEnumerator() override { return new CRCObjectSingle<CEDLEnumerator>(this); }
    uint32_t getCount() const override { return uint32_t(m_items.size()); }
    void clear() override { m_items.clear(); }

    bool insertAt(const shared_ptr<IInputEnumRC<T>>& position, const T& item) override {
        if (!position)
            return append(item);
        CEDLEnumerator* at = ownEnumerator(position);
        if (!at)
            return false;
        m_items.insert(at->m_position, item);
        return true;
    }
    bool append(const T& item) override {
        m_items.push_back(item);
        return true;
    }
    bool removeAt(const shared_ptr<IInputEnumRC<T>>& position) override {
        CEDLEnumerator* at = ownEnumerator(position);
        if (!at || at->m_position == m_items.begin())
            return false;
        m_items.erase(std::prev(at->m_position));
        return true;
    }

private:
    class CEDLEnumerator : public IInputEnumRC<T> {
    public:
        explicit CEDLEnumerator(CEDLCollectionSinge* collection)
            : m_collection(collection), m_position(collection->m_items.begin()) {}

        uint32_t getCount() const override { return m_collection->getCount(); }
        void reset() override { m_position = m_collection->m_items.begin(); }
        bool getNext(T* item) override {
            if (m_position == m_collection->m_items.end())
                return false;
            if (item)
                *item = *m_position;
            ++m_position;
            return true;
        }

        shared_ptr<CEDLCollectionSinge> m_collection;
        typename std::list<T>::iterator m_position; // The item here is the one that getNext returns next.
    };

    CEDLEnumerator* ownEnumerator(const shared_ptr<IInputEnumRC<T>>& position) {
        auto* at = dynamic_cast<CEDLEnumerator*>(position.get());
        return at && at->m_collection.get() == this ? at : nullptr;
    }

    std::list<T> m_items;
};

// A tree node holds one value and owns its children. The link to its parent is not counted.
template<class T> class IEDLTreeNode : public IEDLObject {
public:
    virtual T getValue() const = 0;
    virtual void setValue(const T& value) = 0;
    virtual uint32_t getChildCount() const = 0;
    virtual shared_ptr<IEDLTreeNode> getChild(uint32_t index) const = 0; // Returns null for a bad index.
    virtual shared_ptr<IEDLTreeNode> getParent() const = 0;
    virtual bool insertChild(uint32_t index, const shared_ptr<IEDLTreeNode>& child) = 0;
    virtual bool appendChild(const shared_ptr<IEDLTreeNode>& child) = 0;
    virtual shared_ptr<IEDLTreeNode> extractChild(uint32_t index) = 0;
    virtual bool removeChild(uint32_t index) = 0;
    virtual void detach() = 0;
    virtual void setParent(IEDLTreeNode* parent) = 0;
};

template<class T> class IEDLTree : public IEDLObject {
public:
    virtual shared_ptr<IEDLTreeNode<T>> getRoot() const = 0;
};

// Implements a tree node. Base is the interface that the node offers.
template<class T, class Base = IEDLTreeNode<T>> class CEDLTreeNodeSingle : public Base {
public:
    using Node = IEDLTreeNode<T>;

    // Descendants that nobody else refers to are released in a loop, so that a deep tree can't exhaust the stack. The
    // loop finds its way back by the links to the parents, and so needs no memory.
    ~CEDLTreeNodeSingle() override {
        CEDLTreeNodeSingle* node = this;
        while (node != this || !m_children.empty()) {
            if (node->m_children.empty()) { // Its parent releases it next.
                node = dynamic_cast<CEDLTreeNodeSingle*>(node->m_parent);
                continue;
            }
            Node* const last = node->m_children.back().get();
            auto* own = dynamic_cast<CEDLTreeNodeSingle*>(last);
            if (own && own->getRefCount() == 1 && !own->m_children.empty()) {
                own->m_parent = node; // It may have been lent to another tree.
                node = own;
            } else {
                last->setParent(nullptr);
                node->m_children.pop_back();
            }
        }
    }

    T getValue() const override { return m_value; }
    void setValue(const T& value) override { m_value = value; }
    uint32_t getChildCount() const override { return m_children.size(); }
    shared_ptr<Node> getChild(uint32_t index) const override {
        return index < m_children.size() ? m_children[index] : nullptr;
    }
    shared_ptr<Node> getParent() const override { return m_parent; }

    bool insertChild(uint32_t index, const shared_ptr<Node>& child) override {
        if (!child || index > m_children.size())
            return false;
        m_children.insert(index, child);
        child->setParent(this);
        return true;
    }
    bool appendChild(const shared_ptr<Node>& child) override { return insertChild(m_children.size(), child); }
    shared_ptr<Node> extractChild(uint32_t index) override {
        shared_ptr<Node> child = getChild(index);
        return child && removeChild(index) ? child : nullptr;
    }
    bool removeChild(uint32_t index) override {
        if (index >= m_children.size())
            return false;
        m_children[index]->setParent(nullptr);
        m_children.erase(index);
        return true;
    }
    void detach() override {
        if (!m_parent)
            return;
        for (uint32_t i = 0; i < m_parent->getChildCount(); ++i) {
            if (m_parent->getChild(i).get() == this) {
                m_parent->removeChild(i);
                return;
            }
        }
    }
    void setParent(Node* parent) override { m_parent = parent; }

private:
    T m_value{};
    Node* m_parent = nullptr;
    CEDLVector<shared_ptr<Node>> m_children;
};

} // namespace DIZ

/*
 * Turns a tree into a series of events and such a series back into a tree. The reader keeps its
 * place as a current node and the child of it that was finished last; the writer needs only the
 * node that it is filling. Both need setRoot first. The two sides meet in the completeness of
 * nodes: the writer marks a node complete at its end, and the reader doesn't end a node before
 * that. For a complete root with a child A that holds a leaf B, the events are start A, leaf B,
 * end A and end of the root.
 */
#include "dom/nodes/domsequence.h"

#include "dom/domclassid.h"
#include "dom/domregister.h"

namespace DIZ {

class CDOMSeqReader : public IDOMSeqReader {
public:
    const CClassID& getClassID() const override { return classid::CDOMSeqReader; }

    bool setRoot(const shared_ptr<IDOMNode>& root) override {
        if (!root)
            return false;
        m_root = m_current = root;
        m_last.reset();
        return true;
    }
    shared_ptr<IDOMNode> getRoot() const override { return m_root; }
    void setOptions(uint8_t options) override { m_options = options; }
    uint8_t getOptions() const override { return m_options; }

    eSeqStatus readNext(shared_ptr<IDOMNode>& node, eSeqEvent& event) override {
        // The root's end leaves m_last at the root. The current node alone wouldn't tell, since a
        // root inside a larger tree has a parent to go up to.
        if (!m_current || m_last == m_root)
            return eSeqFinished;
        // Before the child is looked for: what is appended later belongs to an incomplete node.
        bool complete = m_current->isComplete();
        if (shared_ptr<IDOMNode> child = m_current->getNextChild(m_last)) {
            node = child;
            // A node without children that isn't complete yet may still get some, so it is
            // reported as a start.
            if (child->isComplete() && !child->hasChildren()) {
                event = eSeqLeaf;
                m_last = child;
            } else {
                event = eSeqStart;
                m_current = child;
                m_last.reset();
            }
            return eSeqDone;
        }
        // Nothing has been changed so far, so the same call can be repeated later.
        if (!complete)
            return eSeqWait;
        node = m_current;
        event = eSeqEnd;
        // The ended node becomes the last finished child of its parent, so the next call goes on
        // with its sibling.
        m_last = m_current;
        m_current = m_current->getParentNode();
        return eSeqDone;
    }

    bool releaseNode(const shared_ptr<IDOMNode>& node) override {
        if (!m_root || !node || !node->isComplete())
            return false;
        // After the end of the walk only what lies below the root is left to release.
        const bool walking = m_last != m_root && m_current;
        if (walking && node == m_last) {
            // The place has to move before the node is extracted, while its sibling links still
            // hold. If it was the first child, m_last becomes null and reading goes on with the
            // first child that remains.
            m_last = node->getPreviousSibling();
        } else if (walking && (node == m_current || node->isAncestorOf(m_current.get()))) {
            // Releasing the current node or one above it skips whatever is still unread in it.
            m_current = node->getParentNode();
            m_last = node->getPreviousSibling();
        }
        // The root is never extracted, yet its release counts as a success.
        if (node != m_root)
            (walking ? m_current : m_root)->extractChild(node);
        return true;
    }

private:
    shared_ptr<IDOMNode> m_root, m_current;
    shared_ptr<IDOMNode> m_last; // child of the current node that was finished last
    uint8_t m_options = 0;
};

class CDOMSeqWriter : public IDOMSeqWriter {
public:
    const CClassID& getClassID() const override { return classid::CDOMSeqWriter; }

    void setClassFactory(IEDLClassFactory* factory) override { m_factory = factory; }
    bool setRoot(const shared_ptr<IDOMNode>& root) override {
        if (!root)
            return false;
        m_root = m_current = root;
        return true;
    }
    shared_ptr<IDOMNode> getRoot() const override { return m_root; }

    eSeqStatus writeNode(const shared_ptr<IDOMNode>& node, eSeqEvent event, bool copy) override {
        if (!m_current)
            return eSeqFailed;
        if (m_current->isComplete())
            return eSeqFinished;
        // An end applies to the current node; the node passed in isn't looked at.
        if (event == eSeqEnd) {
            m_current->markComplete();
            // The root stays, so that later steps find it complete.
            if (m_current != m_root)
                m_current = m_current->getParentNode();
            return eSeqDone;
        }
        // Unknown events are ignored and count as done.
        if (event != eSeqStart && event != eSeqLeaf)
            return eSeqDone;
        if (!node)
            return eSeqFailed;
        // A starting node is copied even if it has no parent, as its own children would otherwise
        // come along and then be written again. A leaf without a parent can be appended as it is.
        shared_ptr<IDOMNode> written = copy && (event == eSeqStart || node->parentNode()) ? copyOf(*node) : node;
        if (!written)
            return eSeqFailed;
        // Marked before it is appended, so that a reader finds a finished leaf and not a start.
        if (event == eSeqLeaf)
            written->markComplete();
        m_current->appendChild(written);
        if (event == eSeqStart)
            m_current = written;
        return eSeqDone;
    }

private:
    // Copies the node without its children.
    shared_ptr<IDOMNode> copyOf(IDOMNode& node) const {
        shared_ptr<IEDLObject> copy;
        // A node that refuses to be cloned gives null, which writeNode reports as eSeqFailed.
        return node.clone(copy, m_factory) ? dynamicCast<IDOMNode>(copy) : nullptr;
    }

    shared_ptr<IDOMNode> m_root, m_current;
    IEDLClassFactory* m_factory = nullptr;
};

CDOMClasses sequenceClasses() {
    // These classes aren't nodes, so they are created without CDOMNodeSingle.
    static constexpr CClassRow rows[] = {
        {classid::CDOMSeqReader, createClass<CDOMSeqReader>},
        {classid::CDOMSeqWriter, createClass<CDOMSeqWriter>},
    };
    return rows;
}

} // namespace DIZ

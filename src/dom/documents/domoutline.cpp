/*
 * Keeps a document's outline as a tree of nodes, each holding an entry with title, target and
 * appearance. An outline owns a tree, the tree owns a root node without an entry, and both are
 * created through the class factory before use. Nodes guard the shape of the tree: they refuse
 * rings, and they refuse removal below a closed entry. Changes to titles, targets and structure
 * also raise one revision counter that all outlines share.
 */
#include "dom/documents/domoutline.h"

#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"
#include "dom/documents/domtarget.h"

#include <atomic>
#include <vector>

namespace DIZ {

DOM_RECORD_BODY(IDOMOutlineEntry::Data, Data);

// The counter covers all outlines together, so a new number doesn't tell which one changed. It can
// also rise without a change, since removeChild() counts refused attempts. Language, colour, style
// flags and the open state aren't counted.
static std::atomic<uint64_t> outlineRevision;
uint64_t getOutlineRevision() { return outlineRevision; }
void countOutlineChange() { ++outlineRevision; }

class CDOMOutlineEntry : public CDOMRecordObject<IDOMOutlineEntry> {
public:
    const CClassID& getClassID() const override { return classid::CDOMOutlineEntry; }
    CEDLWString getLanguage() const override { return m_data.language; }
    void setLanguage(const CEDLWString& language) override { m_data.language = language; }
    CEDLWString getTitle() const override { return m_data.title ? *m_data.title : CEDLWString(); }
    void setTitle(const CEDLWString& title) override {
        // Makes a new string instead of changing the old one, which is const and may be shared
        // with copies of the record.
        m_data.title = std::make_shared<const CEDLWString>(title);
        countOutlineChange();
    }
    shared_ptr<IDOMTarget> getTarget() const override { return m_data.target; }
    // Drops the source action, which belonged to the previous target. A caller that wants both has
    // to set the target first and the source action after it.
    void setTarget(const shared_ptr<IDOMTarget>& target) override {
        m_data.target = target;
        m_data.sourceAction = nullptr;
        countOutlineChange();
    }
    shared_ptr<DrunVexa::IPDFObjectStore> getSourceAction() const override { return m_data.sourceAction; }
    void setSourceAction(const shared_ptr<DrunVexa::IPDFObjectStore>& action) override { m_data.sourceAction = action; }
    shared_ptr<IDOMColor> getColor() const override { return m_data.color; }
    void setColor(const shared_ptr<IDOMColor>& color) override { m_data.color = color; }
    int32_t getStyleFlags() const override { return m_data.styleFlags; }
    void setStyleFlags(int32_t flags) override { m_data.styleFlags = flags; }
    bool isOpen() const override { return m_data.open; }
    void setOpen(bool open) override { m_data.open = open; }
    std::optional<DrunVexa::CPDFFarReference> getStructureElement() const override { return m_data.structureElement; }
    void setStructureElement(const std::optional<DrunVexa::CPDFFarReference>& element) override {
        m_data.structureElement = element;
    }
    shared_ptr<IRCObject> getExtra() const override { return m_data.extra; }
    void setExtra(const shared_ptr<IRCObject>& extra) override { m_data.extra = extra; }
};

using Node = IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>;

class CDOMOutlineTreeNode : public CEDLTreeNodeSingle<shared_ptr<IDOMOutlineEntry>, IDOMOutlineTreeNode> {
public:
    const CClassID& getClassID() const override { return classid::CDOMOutlineTreeNode; }

    // Tells whether children may be removed from this node. It walks up from the parent and
    // ignores the node's own state. With "1" closed and "1.1" below it, the answer is false for
    // "1.1" but true for "1". The walk ends at the first ancestor without an entry, normally the
    // root, and closed entries above that don't count.
    bool canEdit() const override {
        for (shared_ptr<Node> node = getParent(); node; node = node->getParent()) {
            shared_ptr<IDOMOutlineEntry> entry = node->getValue();
            if (!entry)
                return true;
            if (!entry->isOpen())
                return false;
        }
        return true;
    }
    void setValue(const shared_ptr<IDOMOutlineEntry>& entry) override {
        CEDLTreeNodeSingle::setValue(entry);
        countOutlineChange();
    }
    // A node that is placed below itself would make a tree without an end.
    bool insertChild(uint32_t index, const shared_ptr<Node>& child) override {
        if (child.get() == this)
            return false;
        // Only a node with children can be an ancestor of this one. Skipping the walk for
        // childless nodes keeps building a deep tree from the top down linear.
        if (child && child->getChildCount())
            for (shared_ptr<Node> node = getParent(); node; node = node->getParent())
                if (node == child)
                    return false;
        countOutlineChange();
        return CEDLTreeNodeSingle::insertChild(index, child);
    }
    bool removeChild(uint32_t index) override {
        countOutlineChange();
        // The index is checked first because getChild() is called with it next. A child without an
        // entry can't be removed this way.
        return index < getChildCount() && getChild(index)->getValue() && canEdit() &&
               CEDLTreeNodeSingle::removeChild(index);
    }
};

class CDOMOutlineTree : public IDOMOutlineTree {
public:
    const CClassID& getClassID() const override { return classid::CDOMOutlineTree; }
    // Creates the root, which is null until then. No entry is set on it, and canEdit() relies on
    // that to stop there.
    void setClassFactory(IEDLClassFactory* factory) {
        m_root = createInstance<Node>(factory, classid::CDOMOutlineTreeNode);
    }
    shared_ptr<Node> getRoot() const override { return m_root; }

private:
    shared_ptr<Node> m_root;
};

class CDOMOutline : public IDOMOutline {
public:
    const CClassID& getClassID() const override { return classid::CDOMOutline; }
    void setFactory(IEDLClassFactory* factory) {
        m_tree = createInstance<IDOMOutlineTree>(factory, classid::CDOMOutlineTree);
    }
    // The record doesn't include the tree, so an outline made from a record starts with the tree
    // that setFactory() gave it.
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override;

    CEDLWString getLanguage() const override { return m_data.language; }
    void setLanguage(const CEDLWString& language) override { m_data.language = language; }
    shared_ptr<IDOMOutlineTree> getTree() const override { return m_tree; }

private:
    Data m_data;
    shared_ptr<IDOMOutlineTree> m_tree;
};

// Entries are copied; what they refer to is shared.
bool CDOMOutline::clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) {
    copy = factory ? factory->createObject(getClassID()) : nullptr;
    auto outline = dynamicCast<IDOMOutline>(copy);
    if (!outline || !outline->init(&m_data) || !outline->getTree())
        return false;
    struct Pair {
        shared_ptr<Node> from, to;
    };
    // Pairs of an original node and its copy whose children are still to be copied. This stack
    // replaces recursion, so a very deep outline can't exhaust the call stack.
    std::vector<Pair> levels = {{m_tree->getRoot(), outline->getTree()->getRoot()}};
    while (!levels.empty()) {
        Pair level = levels.back();
        levels.pop_back();
        for (uint32_t i = 0; i < level.from->getChildCount(); ++i) {
            shared_ptr<Node> child = level.from->getChild(i);
            auto node = createInstance<Node>(factory, classid::CDOMOutlineTreeNode);
            shared_ptr<IDOMOutlineEntry> entry = child->getValue();
            shared_ptr<IEDLObject> entryCopy;
            // A node without an entry stands for a level that the outline skips.
            if (!node || (entry && !entry->clone(entryCopy, factory)))
                return false;
            // Without an entry in the original, entryCopy is still null and the new node gets none
            // either.
            node->setValue(dynamicCast<IDOMOutlineEntry>(entryCopy));
            // The node is attached before it gets children of its own, so insertChild() skips its
            // ring check. Siblings keep their order, although the subtree of the last one is
            // copied first.
            if (!level.to->appendChild(node))
                return false;
            levels.push_back({child, node});
        }
    }
    return true;
}

// The outline and its tree each need the factory to create what they own, so their rows use other
// creators than the entry and the node.
CDOMClasses outlineClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMOutline, createWithRecord<CDOMOutline>},
        {classid::CDOMOutlineEntry, createClass<CDOMOutlineEntry>},
        {classid::CDOMOutlineTree, createWithFactory<CDOMOutlineTree>},
        {classid::CDOMOutlineTreeNode, createClass<CDOMOutlineTreeNode>},
    };
    return rows;
}

} // namespace DIZ

/*
 * Links nodes into trees, and copies, measures, searches and destroys them. The public editing
 * methods check their arguments and leave the work to link and unlink, which keep the owning links
 * (first child, next sibling) in step with the uncounted ones (parent, previous). Work on whole
 * trees runs in loops that climb the parent links or keep their own stack, and destruction uses a
 * queue for each thread, so depth costs no call stack. Destroy callbacks live in one table for the
 * whole process instead of in the nodes.
 */
#include "dom/nodes/domnode.h"

#include "dom/domproperties.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/treewalk.h"

#include "controller/edlerror.h"
#include "platform/workbudget.h"

#include <atomic>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace DIZ {

namespace {

// The callbacks of all nodes. Few have any, and a page may have a million nodes.
class CDestroyCallbacks {
public:
    void add(const IDOMNode* node, IDOMNode::DestroyCallback callback, void* context) {
        const std::lock_guard lock(m_lock);
        m_entries[node].push_back({callback, context});
        m_nodes = m_entries.size();
    }
    // Removes every entry equal to the pair, so a pair that was added twice is gone after one
    // call. An unknown node or pair is ignored.
    void remove(const IDOMNode* node, IDOMNode::DestroyCallback callback, void* context) {
        const std::lock_guard lock(m_lock);
        if (const auto known = m_entries.find(node); known != m_entries.end()) {
            std::erase(known->second, Entry{callback, context});
            dropIfEmpty(known);
        }
    }
    // Each callback is taken out before its call, which may remove any of the others.
    void run(IDOMNode* node) {
        Entry entry;
        // The lock is free again when the callback runs, so a callback may add or remove entries
        // without a deadlock. One that it adds for this node still runs in this loop.
        while (m_nodes && takeFirst(node, entry))
            entry.callback(node, entry.context);
    }

private:
    struct Entry {
        IDOMNode::DestroyCallback callback;
        void* context;
        bool operator==(const Entry&) const = default;
    };
    using Entries = std::unordered_map<const IDOMNode*, std::vector<Entry>>;

    bool takeFirst(const IDOMNode* node, Entry& entry) {
        const std::lock_guard lock(m_lock);
        const auto known = m_entries.find(node);
        if (known == m_entries.end())
            return false;
        entry = known->second.front();
        known->second.erase(known->second.begin());
        dropIfEmpty(known);
        return true;
    }
    // The caller holds m_lock, and must not use the iterator afterwards. No node keeps an empty
    // list, so takeFirst may call front() unchecked and m_nodes falls back to 0.
    void dropIfEmpty(Entries::iterator known) {
        if (known->second.empty())
            m_entries.erase(known);
        m_nodes = m_entries.size();
    }

    std::mutex m_lock;
    Entries m_entries;
    std::atomic<size_t> m_nodes{0}; // While this is 0, the end of a node needs no lock.
};

// Nodes may outlive the static objects.
CDestroyCallbacks& getDestroyCallbacks() {
    // The table is never deleted, so nodes that die during static destruction can still use it.
    static auto* const callbacks = new CDestroyCallbacks;
    return *callbacks;
}

} // namespace

IDOMNode::IDOMNode() = default;
IDOMNode::~IDOMNode() = default;

// ---- Properties

bool IDOMNode::getProperty(std::string_view key, PValue& value) const {
    if (!m_properties)
        return false;
    const PValue* found = m_properties->find(key);
    value = found ? *found : PValue();
    return found;
}

// The table is const and may be shared with clones, so a change replaces this node's pointer and
// leaves the other holders alone.
void IDOMNode::setProperty(std::string_view key, const PValue& value) {
    m_properties = CEDLNodeProperties::with(m_properties, key, value);
}

void IDOMNode::removeProperty(std::string_view key) { m_properties = CEDLNodeProperties::without(m_properties, key); }

// A table may exist for the user data alone, so its presence isn't enough.
bool IDOMNode::hasProperties() const { return m_properties && !m_properties->isEmpty(); }

shared_ptr<IInputEnumRC<CEDLString>> IDOMNode::getPropertyEnumerator() const {
    return m_properties ? m_properties->createEnumerator() : nullptr;
}

uint64_t IDOMNode::getUserData() const { return m_properties ? m_properties->getUserData() : 0; }

void IDOMNode::setUserData(uint64_t value) {
    // The comparison keeps a node without a table from getting one just to store 0, which is what
    // it reports anyway.
    if (value != getUserData())
        m_properties = CEDLNodeProperties::withUserData(m_properties, value);
}

// ---- Links

shared_ptr<IDOMNode> IDOMNode::getNextChild(const shared_ptr<IDOMNode>& child) const {
    return child ? child->m_nextSibling : m_firstChild;
}

shared_ptr<IDOMNode> IDOMNode::getPreviousChild(const shared_ptr<IDOMNode>& child) const {
    return child ? child->previousSibling() : lastChild();
}

// Checks nothing: the child must be detached, and `previous` must be null or a child of this node.
// `place` is the owning pointer that will hold the child. To put X before A and B, place is
// m_firstChild, X takes B (the last child) as its m_previous and A as its next sibling, and A's
// m_previous becomes X.
void IDOMNode::link(IDOMNode* previous, const shared_ptr<IDOMNode>& child) {
    shared_ptr<IDOMNode>& place = previous ? previous->m_nextSibling : m_firstChild;
    child->m_parent = this;
    // lastChild() reads m_firstChild, so this has to happen before `place` is emptied.
    child->m_previous = previous ? previous : lastChild();
    child->m_nextSibling = std::move(place);
    place = child;
    // If nothing follows, the child is the new last one, and the first child's m_previous records
    // that. An only child points to itself.
    IDOMNode* const next = child->nextSibling();
    (next ? next : firstChild())->m_previous = child.get();
}

shared_ptr<IDOMNode> IDOMNode::unlink(IDOMNode* child) {
    IDOMNode* const previous = child->previousSibling();
    shared_ptr<IDOMNode>& place = previous ? previous->m_nextSibling : m_firstChild;
    // Holds the child while its links are read; overwriting `place` first could destroy it.
    shared_ptr<IDOMNode> result = std::move(place);
    place = std::move(child->m_nextSibling);
    // With children A, B and C, removing B makes C point back to A. Removing C leaves `place`
    // null, so A takes over C's m_previous, which is B, the new last child. Removing A hands its
    // pointer to C on to B.
    if (IDOMNode* const behind = place ? place.get() : firstChild())
        behind->m_previous = child->m_previous;
    child->m_previous = child->m_parent = nullptr;
    return result;
}

void IDOMNode::insertChild(const shared_ptr<IDOMNode>& previous, const shared_ptr<IDOMNode>& child,
                           bool checkComplete) {
    if (checkComplete && isComplete())
        throwError(errNode, "Attempt to add child node to completed node");
    if (!child)
        throwError(errBadArguments);
    if (child->m_parent)
        throwError(errNode, "Attempting to insert a child node that already has a parent");
    // A child that holds this node would make a ring that keeps itself alive.
    if (child.get() == this || (child->hasChildren() && child->isAncestorOf(this)))
        throwError(errNode, "Attempting to add a node to itself");
    if (previous && previous->m_parent != this)
        throwError(errNode, "Previous sibling's parent is not the target node");
    link(previous.get(), child);
}

// In a node without children lastChild() is null, which insertChild takes as the first position.
void IDOMNode::appendChild(const shared_ptr<IDOMNode>& child) { insertChild(lastChild(), child, true); }

shared_ptr<IDOMNode> IDOMNode::extractChild(const shared_ptr<IDOMNode>& child) {
    if (!child)
        return m_firstChild ? unlink(m_firstChild.get()) : nullptr;
    if (child->m_parent != this)
        throwError(errNode, "Attempted to extract a child from a node that is not its parent");
    return unlink(child.get());
}

void IDOMNode::replaceChild(const shared_ptr<IDOMNode>& oldChild, const shared_ptr<IDOMNode>& newChild) {
    if (!oldChild || !newChild)
        throwError(errBadArguments);
    if (oldChild->m_parent != this)
        throwError(errNode, "Attempted to extract a child from a node that is not its parent");
    // Without this exit, insertChild would refuse the node because it already has a parent.
    if (oldChild == newChild)
        return;
    // Inserting comes first because it may throw, and then the old child is still in place.
    // Passing false lets a complete node have a child replaced.
    insertChild(oldChild, newChild, false);
    unlink(oldChild.get());
}

bool IDOMNode::isAncestorOf(const IDOMNode* node) const {
    if (!node)
        throwError(errBadArguments);
    // Climbing from the node costs only its depth, however large this subtree is.
    for (node = node->m_parent; node; node = node->m_parent)
        if (node == this)
            return true;
    return false;
}

// The first node in which the order of children before parents begins.
static IDOMNode* deepestFirst(IDOMNode* node) {
    while (IDOMNode* child = node->firstChild())
        node = child;
    return node;
}

// Visits children before parents without a stack. If R holds A and B, and A holds C, the order is
// C, A, B, R.
void IDOMNode::markTree(bool complete) {
    IDOMNode* node = deepestFirst(this);
    for (;;) {
        node->m_flags.setSystemFlag(CDOMNodeFlags::completeBit, complete);
        // This test must come before the step to the next sibling, or the loop would run on into
        // the siblings of this node.
        if (node == this)
            return;
        node = node->nextSibling() ? deepestFirst(node->nextSibling()) : node->m_parent;
    }
}

// ---- The end

void IDOMNode::tearDown() noexcept {
    // The callbacks are promised intact links, so they run before the children are released.
    getDestroyCallbacks().run(this);
    while (shared_ptr<IDOMNode> child = std::move(m_firstChild)) {
        // The child gives up its next sibling before it is released, so the siblings don't die in
        // a chain. A child that someone else still holds lives on without a parent.
        m_firstChild = std::move(child->m_nextSibling);
        child->m_parent = child->m_previous = nullptr;
    }
}

namespace {
// Nodes whose last reference went while this thread was destroying another, in that order.
struct DyingNodes {
    IDOMNode* first = nullptr;
    IDOMNode* last = nullptr;
    bool active = false;
};
// Each thread has its own queue, so it needs no lock.
thread_local DyingNodes dyingNodes;
} // namespace

void IDOMNode::destroy() const {
    DyingNodes& dying = dyingNodes;
    auto* self = const_cast<IDOMNode*>(this);
    if (dying.active) {
        // Nobody refers to the node any more, so its links are free to hold the list.
        if (dying.last)
            dying.last->m_previous = self;
        else
            dying.first = self;
        dying.last = self;
        return;
    }
    dying.active = true;
    delete self;
    // Each deletion may queue more nodes: deleting a root queues its child, and deleting that one
    // queues the grandchild. The loop ends when nothing is left.
    while (IDOMNode* node = dying.first) {
        // The next entry must be read before the node is deleted. Clearing the borrowed link also
        // keeps the node's callbacks from seeing the queue through it.
        dying.first = std::exchange(node->m_previous, nullptr);
        // Otherwise the next node to be queued would be hung on one that is already deleted.
        if (!dying.first)
            dying.last = nullptr;
        delete node;
    }
    dying.active = false;
}

void IDOMNode::addDestroyCallback(DestroyCallback callback, void* context) {
    if (!callback)
        throwError(errBadArguments);
    getDestroyCallbacks().add(this, callback, context);
}

void IDOMNode::removeDestroyCallback(DestroyCallback callback, void* context) {
    if (!callback)
        throwError(errBadArguments);
    getDestroyCallbacks().remove(this, callback, context);
}

// ---- Copies

bool IDOMNode::copyNodeData(const IDOMNode* source) {
    if (!source)
        throwError(errBadArguments);
    if (source == this) {
        m_flags.setSystemFlag(CDOMNodeFlags::completeBit, false);
        return true;
    }
    // Without a table of its own, the node shares the source's. Otherwise the source's values win,
    // and keys that only this node has are kept.
    if (!m_properties)
        m_properties = source->m_properties;
    else if (source->m_properties)
        source->m_properties->forEach([this](std::string_view key, const PValue& value) { setProperty(key, value); });
    // Replaces all flags instead of merging them: a source word of 0x101 arrives as 0x100.
    m_flags.setWord(source->m_flags.getWord() & ~(1u << CDOMNodeFlags::completeBit));
    // Matters after a merge, since forEach hands over only keys and values. With a shared table it
    // changes nothing.
    setUserData(source->getUserData());
    return true;
}

shared_ptr<IDOMNode> IDOMNode::cloneNode(IEDLClassFactory* factory) {
    shared_ptr<IEDLObject> copy;
    shared_ptr<IDOMNode> node;
    if (clone(copy, factory))
        node = dynamicCast<IDOMNode>(copy);
    if (!node)
        throwError(errNode, "Failed to clone this node");
    return node;
}

shared_ptr<IDOMNode> IDOMNode::cloneTree(IEDLClassFactory* factory) {
    shared_ptr<IDOMNode> result = cloneNode(factory);
    IDOMNode* source = this;
    IDOMNode* parent = result.get(); // copy of source, which gets the copies of its children
    for (;;) {
        if (source->firstChild()) {
            source = source->firstChild();
        } else {
            // Climbs in both trees until a node has a next sibling, but never past this node,
            // whose own siblings aren't part of the copy.
            while (source != this && !source->nextSibling()) {
                source = source->m_parent;
                parent = parent->m_parent;
            }
            if (source == this)
                return result;
            source = source->nextSibling();
            // `parent` is still the copy of the node just finished, and the sibling's copy belongs
            // one level higher.
            parent = parent->m_parent;
        }
        shared_ptr<IDOMNode> copy = source->cloneNode(factory);
        // A fresh clone is detached and has no children, so the checks of insertChild aren't
        // needed. Once linked, it is kept alive by the result, and a plain pointer to it is
        // enough.
        parent->link(parent->lastChild(), copy);
        parent = copy.get();
    }
}

void IDOMNode::cloneTreeInto(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& parent) {
    if (!parent)
        throwError(errBadArguments);
    // The copy is finished before it is attached, so it can't include itself even if the parent
    // lies in this subtree.
    parent->appendChild(cloneTree(factory));
}

// ---- Bounds

Rect IDOMNode::getBounds(bool applyTransform, bool applyClip) const {
    Rect bounds = emptyRect;
    if (getOwnBounds(bounds, applyTransform, applyClip))
        return bounds;

    // One open node, with the union of the bounds of the children handled so far, in the node's
    // own space.
    struct Level {
        const IDOMNode* node;
        const IDOMNode* nextChild;
        Rect bounds;
    };
    std::vector<Level> levels{{this, firstChild(), emptyRect}};
    for (;;) {
        Level& level = levels.back();
        if (const IDOMNode* child = level.nextChild) {
            // Must come before the push_back below, which may move the vector and leave `level`
            // dangling.
            level.nextChild = child->nextSibling();
            Rect own = emptyRect;
            // Children are always measured with transform and clip, in their parent's space. The
            // caller's flags apply only to the node that was asked.
            if (child->getOwnBounds(own, true, true))
                uniteRect(level.bounds, own);
            else
                levels.push_back({child, child->firstChild(), emptyRect});
            continue;
        }
        bounds = level.bounds;
        const IDOMNode* node = level.node;
        levels.pop_back();
        if (levels.empty()) {
            node->finishBounds(bounds, applyTransform, applyClip);
            return bounds;
        }
        node->finishBounds(bounds, true, true);
        uniteRect(levels.back().bounds, bounds);
    }
}

// ---- Searches

void IDOMNode::findNodesOfType(eDOMNodeType type, CEDLVector<shared_ptr<IDOMNode>>& nodes, bool descendIntoForms) {
    struct Level {
        const IDOMNode* node; // whose children are searched
        IDOMNode* nextChild;
    };
    std::vector<Level> levels;
    // Opens a node's children for the search. For a form instance these are the children of its
    // form, and without descendIntoForms nothing is opened. The check covers only the levels now
    // open, so a form placed twice side by side is searched twice.
    auto enter = [&](IDOMNode* node) {
        if (node->getNodeType() == eNodeFormInstance) {
            shared_ptr<IDOMForm> form = descendIntoForms ? static_cast<IDOMFormInstance*>(node)->getForm() : nullptr;
            // A form that places itself is searched once.
            if (!form || std::any_of(levels.begin(), levels.end(), [&](Level& l) { return l.node == form.get(); }))
                return;
            node = form.get();
        }
        if (node->firstChild())
            levels.push_back({node, node->firstChild()});
    };
    enter(this);
    while (!levels.empty()) {
        IDOMNode* child = levels.back().nextChild;
        if (!child) {
            levels.pop_back();
            continue;
        }
        // Advances first, because enter may grow the vector and move this level.
        levels.back().nextChild = child->nextSibling();
        if (child->getNodeType() == type)
            nodes.push_back(child);
        enter(child);
    }
}

void IDOMNode::walk(WalkFunction visit, void* context, bool descendIntoBrushes, bool descendIntoForms) {
    CTreeWalk walk(descendIntoBrushes, descendIntoForms);
    uint64_t nodes = 0;
    for (shared_ptr<IDOMNode> node = this; node && visit(context, node); node = walk.next(), ++nodes)
        walk.addContents(node);
    // Thousands of annotations may show one large form, and each is searched for itself.
    constexpr uint64_t perNode = 120;
    // Reports work in proportion to the nodes that were visited: 1000 nodes count as 120000. A
    // node at which the visitor stops isn't included.
    platform::work_scope::count(nodes * perNode);
}

Matrix getNodeTransformToPage(const IDOMNode& node) {
    Matrix result;
    for (const IDOMNode* parent = node.parentNode(); parent; parent = parent->parentNode()) {
        eDOMNodeType type = parent->getNodeType();
        // The cast relies on the enum: each type from eNodeGroup to eNodeCanvas must be an
        // IDOMGroup. The nearest group's matrix is applied first, then those further out.
        if (type >= eNodeGroup && type <= eNodeCanvas)
            result = concat(result, static_cast<const IDOMGroup*>(parent)->getRenderTransform());
        else if (type == eNodeFixedPage)
            break;
    }
    return result;
}

} // namespace DIZ

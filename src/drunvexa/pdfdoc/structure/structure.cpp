// The root of the logical structure: its index of elements, the tagging of content, and how the tree is written.
#include "drunvexa/pdfdoc/structure/structureimpl.h"

#include "drunvexa/pdfdoc/structure/parenttree.h"

#include "controller/edlerror.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"

#include <algorithm>
#include <optional>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The element first, then all below it.
template<class F> void forEachElement(const shared_ptr<IStructureElement>& element, const F& visit) {
    visit(element);
    for (const shared_ptr<IStructureElementChild>& child : element->getChildren())
        if (const shared_ptr<IStructureElement> below = elementOf(child))
            forEachElement(below, visit);
}

const CPDFFarReference& identityOf(const shared_ptr<IStructureElement>& element) {
    return element->getReference()->getIdentity(); // the element keeps its reference
}

// Each element is written to a store of its own, and the stores are collected with children before
// their parents. All changes are made to copies, so the live tree stays as it is.
class CStructureWriter {
public:
    explicit CStructureWriter(IStructure::Stores& stores) : m_stores(stores) {}

    // Gives what stands for the element in its parent's /K.
    shared_ptr<IPDFObject> writeElement(const IStructureElement& element, const shared_ptr<IPDFFarReference>& parent) {
        const shared_ptr<IPDFObjectStore> store = element.getObjectStore()->clone();
        CEDLVector<shared_ptr<IPDFObject>> kids;
        for (const shared_ptr<IStructureElementChild>& child : element.getChildren()) {
            const shared_ptr<IStructureElement> below = elementOf(child);
            // A child element gets this store's root as its /P, and the reference it returns goes
            // into this element's /K. Content is copied into /K directly.
            kids.push_back(below ? writeElement(*below, store->getRootReference()) : writeContent(*child));
        }
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(store->getRoot());
        // /K may be absent, a single object or an array, so an array is only made for two or more
        // kids.
        if (kids.empty())
            dictionary->remove("K");
        else if (kids.size() == 1)
            dictionary->put("K", kids[0]);
        else
            dictionary->put("K", IPDFArray::create(kids));
        // The parent follows from the place in the tree, so a /P left from an earlier place is
        // replaced.
        dictionary->put("P", parent);
        store->markRootDirty();
        m_stores.push_back(store);
        return store->getRootReference();
    }

    // The key is the object's identity, so an object that several kids refer to is reported once.
    std::map<CPDFFarReference, shared_ptr<IPDFFarReference>> referencedObjects;

private:
    shared_ptr<IPDFObject> writeContent(const IStructureElementChild& child) {
        const auto* content = dynamic_cast<const IStructureContentChild*>(&child);
        if (!content)
            throwError(errUndefined);
        // Only a kid that is a dictionary can name a stream, the stream's owner or an object. A
        // bare MCID names none.
        if (const shared_ptr<IPDFDictionary> dictionary = asDictionary(content->getKidObject())) {
            for (const char* key : {"Stm", "StmOwn", "Obj"})
                if (const auto reference = dynamicCast<IPDFFarReference>(dictionary->get(key)))
                    referencedObjects[reference->getValue()] = reference;
        }
        // The copy keeps the written stores from sharing objects with the live tree.
        return content->getKidObject()->deepCopy();
    }

    IStructure::Stores& m_stores;
};

// The tree below m_children is what counts, and the index is derived from it. Helpers with names
// that end in Locked expect m_lock to be held. Public methods call each other with the lock held,
// as appendChild() does with insertChild() and that with registerElement(), so the lock must be
// recursive.
class CStructure : public IStructure, public CObjectStoreDictImplementation {
public:
    CStructure(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store) {
        setFactoryAndOptionalStore(factory, store);
        if (!store)
            setNameEntry("Type", "StructTreeRoot", {});
    }

    // The element stores are found by the reference of their root, and if two share one, the later
    // store is used. Kids of the root that yield no element are skipped. The index stays empty
    // here, since findLocked() fills it.
    void read(const Stores& elementStores) {
        IStructureElement::StoreMap stores;
        for (const shared_ptr<IPDFObjectStore>& store : elementStores)
            stores[store->getRootReference()->getValue()] = store;
        CStructureReader reader(getFactory(), stores);
        for (const shared_ptr<IPDFObject>& kid : getStructureKids(*getStore())) {
            if (const shared_ptr<IStructureElement> element = reader.readLinkedElement(kid, 0)) {
                m_children.push_back(element);
                // The MCIDs in use must be known before allocateMCID() is called, or it would hand
                // them out again.
                forEachElement(element, [this](const auto& each) { updateLastMCIDs(*each); });
            }
        }
    }

    shared_ptr<IStructure> clone() override {
        CEDLLock lock(m_lock);
        const shared_ptr<CStructure> copy = new CRCObjectSingle<CStructure>(getFactory(), copyStore());
        for (const shared_ptr<IStructureElement>& element : m_children)
            copy->m_children.push_back(element->clone());
        // The index and the parent tree are not copied, as they lead to the elements and the store
        // of the original. The copy builds its own when they are needed.
        copy->m_lastMCIDs = m_lastMCIDs;
        return copy;
    }

    shared_ptr<IDOMNode> tagNode(const shared_ptr<IStructureElement>& element, const shared_ptr<IPage>& page,
                                 const shared_ptr<IDOMNode>& node) override {
        // The element must already belong to this structure, so it has to be inserted or
        // registered before it can tag anything.
        if (!element || !page || !node || !findElement(element->getReference()))
            throwError(errBadArguments);
        // A form is tied to its element by an object reference and needs no marked content, so the
        // node comes back unchanged.
        if (const auto form = dynamicCast<IDOMForm>(node)) {
            element->appendObjectReference(page, form);
            form->setStructureElementReference(element->getReference());
            return node;
        }
        shared_ptr<IStructureMarkedContentReferenceChild> child;
        shared_ptr<IMarkedContentStructureDetails> details;
        element->createMarkedContent(this, page, node, child, details);
        // The details go to the group and the child to the element, which links the content from
        // both sides. The group may be new and stand in the node's place, so callers must go on
        // with the returned node.
        const shared_ptr<IDOMGroup> group = findOrCreateGroup(node);
        group->setMarkedContentDetails(details);
        element->appendChild(child);
        return group;
    }

    void appendChild(const shared_ptr<IStructureElement>& element) override {
        CEDLLock lock(m_lock);
        insertChild(element, uint32_t(m_children.size()));
    }
    void insertChild(const shared_ptr<IStructureElement>& element, uint32_t index) override {
        CEDLLock lock(m_lock);
        // An index equal to the size is allowed and appends.
        if (index > m_children.size())
            throwError(errIndex);
        // Registration comes first, because it throws for an element that is already known, and
        // the list is then unchanged. It may also fill an empty index from m_children, where the
        // new element would be found and refused if it had been inserted before.
        registerElement(element);
        m_children.insert(index, element);
    }
    void removeChild(uint32_t index) override {
        CEDLLock lock(m_lock);
        if (index >= m_children.size())
            throwError(errIndex);
        // The element must still be in the list here, since unregisterElement() may first have to
        // fill the index from it.
        unregisterElement(m_children[index]);
        m_children.erase(index);
    }
    const Elements& getChildren() const override { return m_children; }
    shared_ptr<IStructureElement> findElement(const shared_ptr<IStructureElementReference>& reference) override {
        if (!reference)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        return findLocked(reference->getIdentity());
    }

    void writeToObjectStores(shared_ptr<IPDFObjectStore>& store, Stores& elementStores,
                             CEDLVector<shared_ptr<IPDFFarReference>>& referencedObjects) override {
        CEDLLock lock(m_lock);
        // The root is written to a copy of its store. That copy includes parent tree entries added
        // so far, so these must be added before the structure is written.
        store = copyStore();
        CStructureWriter writer(elementStores);
        std::vector<shared_ptr<IPDFObject>> kids;
        for (const shared_ptr<IStructureElement>& element : m_children)
            kids.push_back(writer.writeElement(*element, store->getRootReference()));
        // An element that stood in the root as a direct object needs a number now, so /K is always written.
        setArray("K", kids, store, nullptr, true);
        for (const auto& [identity, reference] : writer.referencedObjects)
            referencedObjects.push_back(reference);
    }

    Elements getParentTreeElements(int32_t key) override {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFObject> value = parentTreeLocked().find(key);
        Elements elements;
        // The position in the array is the MCID, so a link that leads to no element stays in the
        // list as null. In [A null B], B must remain at index 2.
        if (const auto array = dynamicCast<IPDFArray>(value)) {
            for (uint32_t i = 0; i < array->getLength(); ++i)
                elements.push_back(findLinkedLocked(array->get(i)));
        } else if (const shared_ptr<IStructureElement> element = findLinkedLocked(value)) {
            elements.push_back(element);
        }
        return elements;
    }
    int32_t addPageParentTreeEntry(const References& references, int32_t currentKey) override {
        if (references.empty())
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // An entry that already says the same keeps its key, so repeated calls don't make the tree
        // grow. Otherwise the entry gets a new key, which the caller must store in place of the
        // old one.
        if (hasEntryLocked(currentKey, ePDFArray, references))
            return currentKey;
        const shared_ptr<IPDFArray> array = IPDFArray::create(0);
        // The references are in the order of their MCIDs, and a null object holds the place of an
        // MCID without an element.
        for (const shared_ptr<IStructureElementReference>& reference : references) {
            if (reference)
                array->append(IPDFFarReference::create(reference->getIdentity()));
            else
                array->append(IPDFNull::create());
        }
        return parentTreeLocked().add(array);
    }
    int32_t addObjectParentTreeEntry(const shared_ptr<IStructureElementReference>& reference,
                                     int32_t currentKey) override {
        if (!reference)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        if (hasEntryLocked(currentKey, ePDFFarReference, {reference}))
            return currentKey;
        return parentTreeLocked().add(IPDFFarReference::create(reference->getIdentity()));
    }

    void registerElement(const shared_ptr<IStructureElement>& element) override {
        if (!element)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // The whole subtree is checked before anything is added, so an identity that is already
        // taken leaves the index unchanged. The search also fills an empty index, which must
        // happen before the additions below, because findLocked() takes an index with entries for
        // complete.
        forEachElement(element, [this](const auto& each) {
            if (findLocked(identityOf(each)))
                throwError(errBadArguments);
        });
        forEachElement(element, [this](const auto& each) {
            m_index[identityOf(each)] = each;
            updateLastMCIDs(*each);
        });
    }
    void unregisterElement(const shared_ptr<IStructureElement>& element) override {
        CEDLLock lock(m_lock);
        if (!element || !findLocked(identityOf(element)))
            throwError(errBadArguments);
        // The last MCIDs stay as they are, so the numbers of removed content are not given out
        // again.
        forEachElement(element, [this](const auto& each) { m_index.erase(identityOf(each)); });
    }
    int32_t allocateMCID(const CPDFFarReference& content) override {
        CEDLLock lock(m_lock);
        // Content that is seen for the first time starts at -1, so its first MCID is 0. If the
        // highest in use is 6, the result is 7. The limit is checked before the increment, which
        // would overflow.
        int32_t& last = m_lastMCIDs.try_emplace(content, -1).first->second;
        if (last == INT32_MAX)
            throwError(errInvalidPDFObject, "The content has no MCID left");
        return ++last;
    }

private:
    shared_ptr<IStructureElement> findLocked(const CPDFFarReference& identity) {
        // An empty index means that it has not been filled yet. Once it has entries,
        // registerElement() and unregisterElement() must keep it in step with the tree.
        if (m_index.empty()) {
            for (const shared_ptr<IStructureElement>& element : m_children)
                forEachElement(element, [this](const auto& each) { m_index[identityOf(each)] = each; });
        }
        const auto found = m_index.find(identity);
        return found != m_index.end() ? found->second : nullptr;
    }
    shared_ptr<IStructureElement> findLinkedLocked(const shared_ptr<IPDFObject>& link) {
        const auto reference = dynamicCast<IPDFFarReference>(link);
        return reference ? findLocked(reference->getValue()) : nullptr;
    }

    CParentTree& parentTreeLocked() {
        if (!m_parentTree)
            m_parentTree.emplace(getFactory(), getStore());
        return *m_parentTree;
    }
    bool hasEntryLocked(int32_t key, ePDFObjectType type, const References& references) {
        // A negative key stands for no entry. The type is compared too, because an array with one
        // reference and a bare reference give the same list of elements.
        const shared_ptr<IPDFObject> value = key >= 0 ? parentTreeLocked().find(key) : nullptr;
        return value && value->getType() == type &&
               std::ranges::equal(getParentTreeElements(key), references, [](const auto& element, const auto& wanted) {
                   // A null matches only a null. A link to an element that has been removed counts
                   // as null, so such an entry is not reused for it.
                   return element ? element->getReference()->equals(wanted) : !wanted;
               });
    }

    // MCIDs are unique only within their content, so the highest is kept for each one. A page with
    // the MCIDs 3 and 0 gets 3, in whatever order the children come.
    void updateLastMCIDs(const IStructureElement& element) {
        const auto page = dynamicCast<IPDFFarReference>(asDictionary(element.getObjectStore()->getRoot())->get("Pg"));
        for (const shared_ptr<IStructureElementChild>& child : element.getChildren()) {
            const auto marked = dynamicCast<IStructureMarkedContentReferenceChild>(child);
            if (!marked)
                continue;
            // The first that is present owns the MCID: the child's stream, then the child's page,
            // then the element's own /Pg. The loop stops there, so that the number isn't counted
            // for the page as well when it belongs to a stream.
            for (const shared_ptr<IPDFFarReference>& content : {marked->getStream(), marked->getPage(), page}) {
                if (!content)
                    continue;
                int32_t& last = m_lastMCIDs.try_emplace(content->getValue(), -1).first->second;
                last = std::max(last, marked->getMCID());
                break;
            }
        }
    }

    // The node itself when it is a plain group without details, else a new group around it. The glyphs of a character
    // path group are one shape, so they are marked together.
    shared_ptr<IDOMGroup> findOrCreateGroup(shared_ptr<IDOMNode> node) const {
        while (node->parentNode() && node->parentNode()->getNodeType() == eNodeCharPathGroup)
            node = node->getParentNode();
        shared_ptr<IDOMGroup> group = node->getNodeType() == eNodeGroup ? dynamicCast<IDOMGroup>(node) : nullptr;
        // A group that already has marked or optional content details keeps them, and gets a new
        // group around it instead.
        if (group && !group->getMarkedContentDetails() && !group->getOptionalContentDetails())
            return group;
        group = IDOMGroup::create(getFactory());
        // The group takes the node's place before the node moves into it. Once the node was
        // appended, it would no longer be the parent's child, and there would be nothing to
        // replace. A node without a parent is just wrapped.
        if (const shared_ptr<IDOMNode> parent = node->getParentNode())
            parent->replaceChild(node, group);
        group->appendChild(node);
        return group;
    }

    Elements m_children;
    std::map<CPDFFarReference, shared_ptr<IStructureElement>> m_index; // filled by the first search
    std::map<CPDFFarReference, int32_t> m_lastMCIDs;                   // the highest in use, by page or form
    std::optional<CParentTree> m_parentTree;                           // read by the first request
};

} // namespace

shared_ptr<IStructure> IStructure::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                          const Stores& elementStores) {
    if (!factory)
        throwError(errUndefined);
    const shared_ptr<CStructure> structure = new CRCObjectSingle<CStructure>(factory, store);
    structure->read(elementStores);
    return structure;
}

} // namespace DrunVexa

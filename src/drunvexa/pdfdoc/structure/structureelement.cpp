// An element of the logical structure: its entries, its children, and how it is read out of its store.
#include "drunvexa/pdfdoc/structure/structureimpl.h"

#include "drunvexa/page.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "controller/uniqueid.h"
#include "dom/domproperties.h"
#include "dom/nodes/domform.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// A node that came from no document is given an identity of its own.
shared_ptr<IPDFFarReference> identify(IDOMNode& node) {
    PValue property;
    node.getProperty(nodekey::objectRef, property);
    if (const auto known = dynamicCast<IPDFFarReference>(property.getCounted()))
        return known;
    const auto id = int64_t(dizNewUniqueID());
    // The same new id fills the first two fields, so the reference differs from those made for
    // other nodes.
    const shared_ptr<IPDFFarReference> reference = IPDFFarReference::create({id, id, {1, 0}});
    // Storing the reference on the node makes later calls return the same identity. It also lets
    // refersTo recognize the node by the /Obj entry that insertObjectReference writes.
    node.setProperty(nodekey::objectRef, PValue(shared_ptr<IRCObject>(reference)));
    return reference;
}

// Returns the form that holds the node's content when it is written, or null if the page does. Transparency groups are
// written as forms, so one becomes a form here, which the structure can name.
shared_ptr<IDOMForm> findOrCreateForm(IEDLClassFactory* factory, const IDOMNode& node) {
    // The walk starts at the parent, so a node that is itself a group is not its own container.
    // The nearest form, or the nearest group that has a parent, decides the result, and other
    // ancestors are passed over.
    for (shared_ptr<IDOMNode> inner = node.getParentNode(); inner; inner = inner->getParentNode()) {
        if (inner->getNodeType() == eNodeForm)
            return dynamicCast<IDOMForm>(inner);
        const shared_ptr<IDOMNode> outer = inner->getParentNode();
        if (inner->getNodeType() != eNodeTransparencyGroup || !outer)
            continue;
        // A group that is the only child of its form already has a form to itself, so that one is
        // used and no second form is wrapped around it.
        if (outer->getNodeType() == eNodeForm && outer->getFirstChild() == outer->getLastChild())
            return dynamicCast<IDOMForm>(outer);
        const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), emptyRect);
        // The instance takes the group's place first, while the group is still a child of outer,
        // and only then does the group move into the form. For example, page > group > path
        // becomes page > instance, with form > group > path beside it. A later call for another
        // node in the group finds this form through the test above.
        outer->replaceChild(inner, IDOMFormInstance::create(factory, form));
        form->appendChild(inner);
        return form;
    }
    return nullptr;
}

// A structure calls its elements under its own lock, so an element holds none while it calls the structure or another
// element.
class CStructureElement : public IStructureElement, public CObjectStoreDictImplementation {
public:
    // The element's identity is the root reference of its store and stays fixed for its lifetime.
    // The store is used before the body runs, so it must not be null.
    CStructureElement(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store)
        : m_reference(IStructureElementReference::create(store->getRootReference()->getValue())) {
        setFactoryAndStore(factory, store);
    }

    // The copy gets a copied store and takes its reference from that store's root. The children
    // are cloned from a snapshot, so this element's lock is not held while other elements are
    // called.
    shared_ptr<IStructureElement> clone() override {
        const shared_ptr<IStructureElement> copy = new CRCObjectSingle<CStructureElement>(getFactory(), copyStore());
        for (const shared_ptr<IStructureElementChild>& child : copyChildren())
            copy->appendChild(child->clone());
        return copy;
    }

    CEDLString getStructureType() const override { return getNameEntry("S"); }
    // An empty type is refused because createMarkedContent uses the type as the tag of the content
    // and cannot work without one.
    void setStructureType(const CEDLString& type) override {
        if (type.empty())
            throwError(errBadArguments);
        setNameEntry("S", type, {});
    }
    CEDLString getTitle() const override { return getTextString("T"); }
    void setTitle(const CEDLString& title) override { setText("T", title); }
    CEDLString getLanguage() const override { return getTextString("Lang"); }
    void setLanguage(const CEDLString& language) override { setText("Lang", language); }
    CEDLString getAlternateDescription() const override { return getTextString("Alt"); }
    void setAlternateDescription(const CEDLString& description) override { setText("Alt", description); }
    CEDLString getActualText() const override { return getTextString("ActualText"); }
    void setActualText(const CEDLString& text) override { setText("ActualText", text); }
    shared_ptr<IPDFObject> getAttributes() const override {
        const shared_ptr<IPDFObject> attributes = getObject("A");
        // The caller gets a deep copy, so changes to it do not reach the element until they are
        // passed to setAttributes.
        return attributes ? attributes->deepCopy() : nullptr;
    }
    void setAttributes(const shared_ptr<IPDFObject>& attributes) override { setObject("A", attributes); }

    void appendChildElement(const shared_ptr<IStructure>& structure,
                            const shared_ptr<IStructureElement>& element) override {
        // No lock is held around the count, because insertChildElement goes on to call the
        // structure.
        insertChildElement(structure, element, countChildren());
    }
    void insertChildElement(const shared_ptr<IStructure>& structure, const shared_ptr<IStructureElement>& element,
                            uint32_t index) override {
        if (!structure || !element)
            throwError(errBadArguments);
        // The index and the membership are checked before registerElement, so a call that fails
        // either check leaves the structure unchanged. insertChild checks the index again under
        // the lock, since the list may have changed by then.
        checkInsertion(index);
        checkMembership(*structure);
        structure->registerElement(element);
        insertChild(IStructureElementReferenceChild::create(getFactory(), element), index);
    }
    void appendChild(const shared_ptr<IStructureElementChild>& child) override {
        // The lock spans the count and the insertion, so the child really goes last. countChildren
        // and insertChild take the same lock again, so m_lock has to be recursive.
        CEDLLock lock(m_lock);
        insertChild(child, countChildren());
    }
    // This changes the list only. An element that is added this way is not registered with a
    // structure; insertChildElement does that first.
    void insertChild(const shared_ptr<IStructureElementChild>& child, uint32_t index) override {
        CEDLLock lock(m_lock);
        checkInsertion(index);
        if (!child)
            throwError(errBadArguments);
        m_children.insert(index, child);
    }
    void appendObjectReference(const shared_ptr<IPage>& page, const shared_ptr<IDOMNode>& node) override {
        CEDLLock lock(m_lock);
        insertObjectReference(page, node, countChildren());
    }
    void insertObjectReference(const shared_ptr<IPage>& page, const shared_ptr<IDOMNode>& node,
                               uint32_t index) override {
        if (!page || !node)
            throwError(errUndefined);
        CEDLLock lock(m_lock);
        // A bad index has to fail before identify runs, which may set a new objectRef on the node.
        checkInsertion(index);
        const shared_ptr<IPDFDictionary> dictionary = createKid("OBJR", *page);
        dictionary->put("Obj", identify(*node));
        insertChild(IStructureObjectReferenceChild::create(getFactory(), dictionary), index);
    }
    void removeChild(const shared_ptr<IStructure>& structure, uint32_t index) override {
        const shared_ptr<IStructureElementChild> child = findChild(index);
        if (!structure || !child)
            throwError(errUndefined);
        // The structure is called before the lock is taken, in keeping with the locking rule of
        // this class.
        if (const shared_ptr<IStructureElement> element = elementOf(child))
            structure->unregisterElement(element);
        CEDLLock lock(m_lock);
        // Another thread may have moved the child meanwhile.
        const auto place = std::find(m_children.begin(), m_children.end(), child);
        // The given index is preferred because the same child can be in the list twice: in {a, b,
        // a}, index 2 removes the last a, though the search finds the first. If {a, b} has become
        // {x, a, b} since b was looked up at index 1, that index now holds a, so b is erased at
        // its found place 2. A child that is already gone is skipped.
        if (place != m_children.end())
            m_children.erase(findChild(index) == child ? index : uint32_t(place - m_children.begin()));
    }

    // The two results belong together but are only handed out: this method neither inserts the
    // child into the element nor sets the details on the node. That is left to the caller.
    void createMarkedContent(const shared_ptr<IStructure>& structure, const shared_ptr<IPage>& page,
                             const shared_ptr<IDOMNode>& node, shared_ptr<IStructureMarkedContentReferenceChild>& child,
                             shared_ptr<IMarkedContentStructureDetails>& details) override {
        const CEDLString tag = getStructureType();
        if (!structure || !page || !node || node->getNodeType() == eNodeForm || tag.empty())
            throwError(errBadArguments);
        // Membership is checked before the steps that leave traces, as findOrCreateForm may
        // rearrange the node tree and allocateMCID hands out an id.
        checkMembership(*structure);

        const shared_ptr<IPDFDictionary> dictionary = createKid("MCR", *page);
        // Ids are unique within one content stream, so they are allocated for the stream that will
        // hold the node. That is the page unless a form encloses the node, in which case /Stm has
        // to name the form.
        shared_ptr<IPDFFarReference> content = page->getObjectStore()->getRootReference();
        if (const shared_ptr<IDOMForm> form = findOrCreateForm(getFactory(), *node)) {
            content = identify(*form);
            dictionary->put("Stm", content);
        }
        const shared_ptr<IPDFInteger> id = IPDFInteger::create(structure->allocateMCID(content->getValue()));
        dictionary->put("MCID", id);
        const shared_ptr<IPDFDictionary> properties = IPDFDictionary::create(getFactory());
        // The same id goes into the kid and the properties, and the details carry this element's
        // reference. These are the two things that matches compares.
        properties->put("MCID", id);
        child = IStructureMarkedContentReferenceChild::create(getFactory(), dictionary);
        details = IMarkedContentStructureDetails::create(getFactory(), tag, properties, false, m_reference);
    }

    // This hands out the list itself, without a lock or a copy, so the caller sees later changes.
    // Methods of this class that call other elements go through copyChildren instead.
    const Children& getChildren() const override { return m_children; }
    shared_ptr<IStructureElementReference> getReference() const override { return m_reference; }
    // The search is depth first and tests each child before its descendants. The element itself is
    // not tested, so a caller that may be looking for it has to compare its reference separately.
    shared_ptr<IStructureElement> findDescendant(const shared_ptr<IStructureElementReference>& reference) override {
        for (const shared_ptr<IStructureElementChild>& child : copyChildren()) {
            const shared_ptr<IStructureElement> element = elementOf(child);
            if (!element)
                continue;
            if (element->getReference()->equals(reference))
                return element;
            if (const shared_ptr<IStructureElement> found = element->findDescendant(reference))
                return found;
        }
        return nullptr;
    }
    shared_ptr<IPDFObjectStore> getObjectStore() const override { return getStore(); }

private:
    uint32_t countChildren() const {
        CEDLLock lock(m_lock);
        return uint32_t(m_children.size());
    }
    Children copyChildren() const {
        CEDLLock lock(m_lock);
        return m_children;
    }
    shared_ptr<IStructureElementChild> findChild(uint32_t index) const {
        CEDLLock lock(m_lock);
        return index < m_children.size() ? m_children[index] : nullptr;
    }
    // An index equal to the count is allowed and means the end. With three children, 0 to 3 pass
    // and 4 throws.
    void checkInsertion(uint32_t index) const {
        if (index > countChildren())
            throwError(errIndex);
    }
    void checkMembership(IStructure& structure) const {
        // This calls the structure, so it must not run while m_lock is held.
        if (!structure.findElement(m_reference))
            throwError(errBadArguments);
    }
    void setText(const char* key, const CEDLString& text) {
        // Empty text removes the entry, so no empty string is stored under the key.
        if (text.empty())
            removeKey(key);
        else
            setTextString(key, text);
    }
    // The type written here is what readChild goes by when the kid is read back; a dictionary with
    // neither MCR nor OBJR as its type is dropped there.
    shared_ptr<IPDFDictionary> createKid(const char* type, IPage& page) const {
        const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(getFactory());
        dictionary->put("Type", IPDFName::create(getFactory(), type));
        dictionary->put("Pg", page.getObjectStore()->getRootReference());
        return dictionary;
    }

    const shared_ptr<IStructureElementReference> m_reference;
    // m_lock guards this list. It is kept apart from the /K entry in the store, which the methods
    // that insert and remove children leave alone.
    Children m_children;
};

} // namespace

std::vector<shared_ptr<IPDFObject>> getStructureKids(IPDFObjectStore& store) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(store.getRoot());
    if (!dictionary)
        throwError(errUndefined);
    const shared_ptr<IPDFObject> value = dictionary->get("K");
    std::vector<shared_ptr<IPDFObject>> kids;
    // The value is resolved only to find out whether it is an array. The kids are returned
    // unresolved, because readLinkedElement needs the far reference itself to find an element's
    // store. A /K of 5 gives one kid, [5 6] gives two and a missing /K gives none.
    if (const auto array = dynamicCast<IPDFArray>(resolveIn(store, value))) {
        for (uint32_t i = 0; i < array->getLength(); ++i)
            kids.push_back(array->get(i));
    } else if (value) {
        kids.push_back(value);
    }
    return kids;
}

shared_ptr<IStructureElement> CStructureReader::readElement(const shared_ptr<IPDFObjectStore>& store, int depth) {
    // The insertion into m_seen comes last, so an element that is refused for its depth is not
    // marked and can still be read through a shorter path. It also comes before the kids are read,
    // so a link back to an ancestor finds it marked and the loop ends. Depths 0 to 999 are read
    // and 1000 is refused.
    if (depth >= mostStructureLevels || !asDictionary(store->getRoot()) ||
        !m_seen.insert(store->getRootReference()->getValue()).second)
        return nullptr;
    const shared_ptr<IStructureElement> element = new CRCObjectSingle<CStructureElement>(m_factory, store);
    // Kids that give no child are left out, so positions in the element's list can differ from
    // those in /K.
    for (const shared_ptr<IPDFObject>& kid : getStructureKids(*store))
        if (const shared_ptr<IStructureElementChild> child = readChild(kid, store, depth + 1))
            element->appendChild(child);
    return element;
}

shared_ptr<IStructureElement> CStructureReader::readLinkedElement(const shared_ptr<IPDFObject>& link, int depth) {
    const auto reference = dynamicCast<IPDFFarReference>(link);
    const auto found = reference ? m_stores.find(reference->getValue()) : m_stores.end();
    // A store that is listed in the map as null counts as a link that leads nowhere.
    return found != m_stores.end() && found->second ? readElement(found->second, depth) : nullptr;
}

shared_ptr<IStructureElementChild> CStructureReader::readChild(const shared_ptr<IPDFObject>& kid,
                                                               const shared_ptr<IPDFObjectStore>& store, int depth) {
    // The link is tried first, on the unresolved kid. If it gives no element, the kid goes through
    // the tests below, where an element that was refused as a repeat or as too deep is dropped,
    // since its type is neither MCR nor OBJR.
    if (const shared_ptr<IStructureElement> element = readLinkedElement(kid, depth))
        return IStructureElementReferenceChild::create(m_factory, element);
    const shared_ptr<IPDFObject> object = resolveIn(*store, kid);
    if (object && object->getType() == ePDFInteger)
        return IStructureMarkedContentReferenceChild::create(m_factory, object);
    if (!object || object->getType() != ePDFDictionary)
        return nullptr;
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(object);
    // The type may itself be a reference, so it is resolved before it is compared.
    const auto type = dynamicCast<IPDFName>(resolveIn(*store, dictionary->get("Type")));
    // The store goes along because the /MCID in the dictionary may be a reference.
    if (type && type->getValue() == "MCR")
        return IStructureMarkedContentReferenceChild::create(m_factory, dictionary, store);
    if (type && type->getValue() == "OBJR")
        return IStructureObjectReferenceChild::create(m_factory, dictionary);
    return nullptr;
}

shared_ptr<IStructureElement> IStructureElement::create(IEDLClassFactory* factory, const CEDLString& structureType) {
    const shared_ptr<CStructureElement> element =
        new CRCObjectSingle<CStructureElement>(factory, IPDFObjectStore::createWithRoot(factory));
    element->setNameEntry("Type", "StructElem", {});
    // An empty structure type throws here, so no element without a type is returned.
    element->setStructureType(structureType);
    return element;
}

shared_ptr<IStructureElement>
IStructureElement::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store, const StoreMap& stores) {
    // Each call has its own reader, so repeats are tracked within one tree. The reader keeps only
    // a reference to the map, which the caller's argument keeps alive during the call. At depth 0
    // nothing has been seen yet, so with a factory and a store the result is null only if the
    // store's root is no dictionary.
    const shared_ptr<IStructureElement> element =
        factory && store ? CStructureReader(factory, stores).readElement(store, 0) : nullptr;
    if (!element)
        throwError(errUndefined);
    return element;
}

} // namespace DrunVexa

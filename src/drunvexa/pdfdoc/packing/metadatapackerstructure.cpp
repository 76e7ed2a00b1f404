// The packer's part in the logical structure.
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/packing/objectpacker.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/structure/structureimpl.h"

#include "controller/edlerror.h"

#include <algorithm>
#include <ranges>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The root of the store is an element, or the root of the structure.
template<class Condition> void removeKids(IPDFObjectStore& store, const Condition& condition) {
    // The condition is asked for every kid, even after a first match, since removeMissingContent
    // gathers its result in it. If no kid goes, the store is left untouched.
    std::vector<shared_ptr<IPDFObject>> kids = getStructureKids(store);
    if (std::erase_if(kids, condition) == 0)
        return;
    const shared_ptr<IPDFArray> remaining = IPDFArray::create(0);
    for (const shared_ptr<IPDFObject>& kid : kids)
        remaining->append(kid);
    // /K becomes an array whatever it was before, even for one kid or none: of [a b] without b,
    // [a] is left.
    asDictionary(store.getRoot())->put("K", remaining);
}

// Removes the element's links to others that are related to it.
template<class Condition> void removeRelated(IPDFObjectStore& element, const Condition& condition) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(element.getRoot());
    // Only a /Ref that resolves to an array is looked at; anything else stays as it is.
    const auto related = dynamicCast<IPDFArray>(resolveIn(element, dictionary->get("Ref")));
    if (!related)
        return;
    const shared_ptr<IPDFArray> remaining = IPDFArray::create(0);
    for (uint32_t i = 0; i < related->getLength(); ++i)
        if (!condition(related->get(i)))
            remaining->append(related->get(i));
    // An array that loses nothing is not put again, so one that is held by reference stays a
    // reference. Of three links with one gone, two are left and the new array is put; with all
    // gone, the key goes too.
    if (remaining->getLength() == 0)
        dictionary->remove("Ref");
    else if (remaining->getLength() < related->getLength())
        dictionary->put("Ref", remaining);
}

// Removes the names of elements from the tree that finds them by these.
template<class Condition>
void removeIds(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& root, const Condition& condition) {
    // The new tree is flat: a single node whose /Names has the pairs in the order of the walk, so
    // no /Kids or /Limits of the old nodes need to be mended.
    CObjectStoreDictImplementation structure;
    structure.setFactoryAndStore(factory, root);
    const shared_ptr<IPDFDictionary> tree = structure.getDictionaryEntry("IDTree");
    if (!tree)
        return;
    const shared_ptr<IPDFArray> names = IPDFArray::create(0);
    structure.walkNameTree(tree, [&](const CEDLString& id, const shared_ptr<IPDFObject>& element) {
        // An ID whose value is no far reference is dropped as well, whatever the condition says.
        if (element->getType() != ePDFFarReference || condition(element))
            return;
        names->append(IPDFString::create(id));
        names->append(element);
    });
    const shared_ptr<IPDFDictionary> remaining = IPDFDictionary::create(factory);
    remaining->put("Names", names);
    asDictionary(root->getRoot())->put("IDTree", remaining);
}

// Documents may call their cells what they like, and tell in the root's /RoleMap what they are.
bool isTableCell(IPDFObjectStore& root, const IPDFDictionary& element) {
    const shared_ptr<IPDFDictionary> roles =
        asDictionary(resolveIn(root, asDictionary(root.getRoot())->get("RoleMap")));
    auto type = dynamicCast<IPDFName>(element.get("S"));
    constexpr int longestChain = 10; // A damaged map may lead back to itself.
    // Each turn tests one name and then looks up what it stands for. With /S /Cell and a map from
    // Cell to TD, the first turn moves on to TD and the second returns true. Without a /RoleMap,
    // only the element's own type is tested.
    for (int i = 0; type && i < longestChain; ++i) {
        if (type->getValue() == "TD" || type->getValue() == "TH")
            return true;
        type = dynamicCast<IPDFName>(roles ? resolveIn(root, roles->get(type->getValue())) : nullptr);
    }
    return false;
}

// Elements without an /ID yield the default string, so a caller that collects the results may hold
// that one too.
CEDLString idOf(IPDFObjectStore& element) {
    const auto id = dynamicCast<IPDFString>(resolveIn(element, asDictionary(element.getRoot())->get("ID")));
    return id ? id->getValue() : CEDLString();
}

// An element or a class has one dictionary of attributes, or several with their revision numbers. Others may share
// them, so `change` returns a changed copy, or null for attributes that stay.
template<class Change>
void changeAttributes(const CPDFDocumentStorage& storage, IPDFDictionary& holder, const CEDLString& key,
                      const Change& change) {
    // Revision numbers are no dictionaries and pass through unchanged. A value that stays is
    // returned as it was given, so a reference remains one. A changed one is replaced by the copy
    // itself, which leaves the shared object to its other holders.
    const auto changed = [&](const shared_ptr<IPDFObject>& value) {
        const shared_ptr<IPDFObject> object = storage.resolve(value);
        const bool isDictionary = object && object->getType() == ePDFDictionary;
        const shared_ptr<IPDFObject> copy = isDictionary ? change(dynamicCast<IPDFDictionary>(object)) : nullptr;
        return copy ? copy : value;
    };
    const auto list = storage.get<IPDFArray>(holder, key);
    if (!list) {
        if (const shared_ptr<IPDFObject> value = holder.get(key))
            holder.put(key, changed(value));
        return;
    }
    // The list may be shared like its entries, so it is rebuilt rather than changed. Entries keep
    // their positions, which leaves each revision number behind its dictionary: [d1 0 d2 1] with
    // d1 changed becomes [copy 0 d2 1].
    const shared_ptr<IPDFArray> copies = IPDFArray::create(0);
    for (uint32_t i = 0; i < list->getLength(); ++i)
        copies->append(changed(list->get(i)));
    holder.put(key, copies);
}

} // namespace

// Sets or removes the page's key into the parent tree of the structure, and notes the page as
// written. pageIndex counts from 0 and getPageReference from 1, so index 0 asks for page 1.
void CMetadataPacker::setStructParents(uint32_t pageIndex, int32_t value) {
    requireDocument();
    const auto page = asDictionary(m_storage->lookupReference(m_storage->getPageReference(int32_t(pageIndex) + 1)));
    if (!page)
        throwError(errUndefined);
    // Calls that follow each other for the same page count once. removeMissingContent compares the
    // length of this list with the number of pages to learn whether all were written, and
    // nameRedrawnForms takes its pages from it.
    if (m_writtenPages.empty() || m_writtenPages.back() != pageIndex)
        m_writtenPages.push_back(pageIndex);
    // A negative value stands for no entry. The key is removed rather than left alone, since the
    // page may already have one.
    if (value < 0 || m_copiedPages.contains(pageIndex))
        page->remove("StructParents");
    else
        page->put("StructParents", IPDFInteger::create(value));
}

// Keeps both directions, from identity to number in the output and back. The first registration of
// an identity wins: try_emplace reports false for a repeated one, and the way back stays as it is.
// What is entered here counts as present when removeMissingContent runs later.
void CMetadataPacker::registerStructureReferences(const std::vector<CPDFFarReference>& references) {
    for (const CPDFFarReference& identity : references) {
        const CPDFReference reference = mapReference(identity);
        if (m_storage->structureReferences.try_emplace(identity, reference).second)
            m_storage->structureIdentities[reference] = identity;
    }
}

void CMetadataPacker::packPageStructureObjects(const shared_ptr<IPDFObjectStore>& pageStore,
                                               const std::vector<CPDFFarReference>& objects) {
    requireDocument();
    if (!pageStore)
        throwError(errBadArguments);
    for (const CPDFFarReference& identity : objects) {
        const shared_ptr<IPDFObject> reference = IPDFFarReference::create(identity);
        // What neither store has may be a page that follows: then its reference alone is kept.
        const bool isOfDocument = m_document->objectStore && !pageStore->hasObject(reference);
        // The page's store goes first, and the document's is used only for what that one lacks. An
        // identity that comes again replaces its former entry.
        m_storage->structureObjects[identity] =
            m_objects->packObject(reference, isOfDocument ? m_document->objectStore : pageStore);
    }
}

// An element must not claim what the output lacks: pages that were left out, annotations that were removed, forms that
// were flattened. Without its /Stm or /Pg, a reference would even name other content of the same MCID. Returns whether
// the element had content on a page that was left out.
bool CMetadataPacker::removeMissingContent(IPDFObjectStore& elementStore) const {
    const shared_ptr<IPDFDictionary> element = asDictionary(elementStore.getRoot());
    // Yields null for a missing dictionary, a missing key and a value that is no far reference, so
    // the callers need not tell these apart.
    const auto getLink = [](const shared_ptr<IPDFDictionary>& dictionary, const char* key) {
        return dynamicCast<IPDFFarReference>(dictionary ? dictionary->get(key) : nullptr);
    };
    // A kid's own /Pg goes before the element's. A bare MCID takes the element's page: 5 below an
    // element whose /Pg was not placed is missing. Without either /Pg, the kid does not count as
    // missing here.
    const auto isPageMissing = [&](const shared_ptr<IPDFObject>& kid) {
        const shared_ptr<IPDFDictionary> content = asDictionary(kid);
        const shared_ptr<IPDFFarReference> page = getLink(getLink(content, "Pg") ? content : element, "Pg");
        return page && !m_placed.contains(page->getValue());
    };
    // A kid that names an object is judged by it first: if that was placed or registered, the kid
    // stays whatever its page. If not, it is missing once all pages were written; with 3 of 5
    // written, only its page decides.
    const auto isMissing = [&](const shared_ptr<IPDFObject>& kid) {
        if (kid->getType() == ePDFFarReference) // an element
            return false;
        const shared_ptr<IPDFDictionary> content = asDictionary(kid);
        const shared_ptr<IPDFFarReference> object = getLink(content, content && content->get("Obj") ? "Obj" : "Stm");
        if (object &&
            (m_placed.contains(object->getValue()) || m_storage->structureReferences.contains(object->getValue())))
            return false;
        // The forms of pages that an update leaves as they are were never seen.
        return (object && m_writtenPages.size() == getPageCount()) || isPageMissing(kid);
    };
    bool hadMissingPage = false;
    // A kid whose annotation was removed from a page that is there goes without setting the flag,
    // so the element does not count as one of a missing page.
    removeKids(elementStore, [&](const shared_ptr<IPDFObject>& kid) {
        const bool isGone = isMissing(kid);
        hadMissingPage |= isGone && isPageMissing(kid);
        return isGone;
    });
    return hadMissingPage;
}

// An element goes with its page. Its title and its replacement texts would still tell what stood there, and screen
// readers would read them out.
std::set<CEDLString> CMetadataPacker::removeElementsOfMissingPages(const shared_ptr<IPDFObjectStore>& root,
                                                                   std::vector<shared_ptr<IPDFObjectStore>>& elements) {
    // Every element needs a /P that is a far reference, since parentOf uses the result of its cast
    // directly.
    const auto identityOf = [](IPDFObjectStore& store) { return store.getRootReference()->getValue(); };
    const auto parentOf = [](IPDFObjectStore& store) {
        return dynamicCast<IPDFFarReference>(asDictionary(store.getRoot())->get("P"))->getValue();
    };
    struct CExtent {
        bool hasContent = false, hadMissingPage = false; // These are true if they are so for any element below.
    };
    std::map<CPDFFarReference, CExtent> extents;
    for (const shared_ptr<IPDFObjectStore>& element : elements) { // Children stand before their parents.
        // The flags are joined with |= because the children have already left theirs here. The
        // reference stays valid when the parent's entry is inserted below, as a std::map does not
        // move its elements.
        CExtent& own = extents[identityOf(*element)];
        own.hadMissingPage |= removeMissingContent(*element);
        // This has to follow the removal, so that only content that is left is counted.
        own.hasContent |= std::ranges::any_of(getStructureKids(*element),
                                              [](const auto& kid) { return kid->getType() != ePDFFarReference; });
        CExtent& parent = extents[parentOf(*element)];
        parent.hadMissingPage |= own.hadMissingPage;
        parent.hasContent |= own.hasContent;
    }

    // Emptied elements lose all that is below them; removed ones go themselves, too. A table cell
    // can be emptied without being removed.
    std::set<CPDFFarReference> emptied, removed;
    std::set<CEDLString> ids;
    // Backwards, parents come before their children, so a child finds its parent's fate decided.
    for (const shared_ptr<IPDFObjectStore>& element : std::views::reverse(elements)) {
        const CPDFFarReference identity = identityOf(*element), parent = parentOf(*element);
        const CExtent& extent = extents[identity];
        const bool isParentEmptied = emptied.contains(parent);
        // An element without content that lost none to a missing page stays, such as one that was
        // empty from the start. A section with one paragraph on a kept page and one on a missing
        // page has both flags and stays, while the second paragraph goes.
        if (!isParentEmptied && (extent.hasContent || !extent.hadMissingPage))
            continue;
        emptied.insert(identity);
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(element->getRoot());
        // The other cells of a row must stay in their columns.
        if (!isParentEmptied && isTableCell(*root, *dictionary)) {
            // Being in emptied, the cell still takes its children along. When the whole row is
            // emptied, its cells have an emptied parent, do not get here and are removed with it.
            for (const char* key : {"T", "Alt", "ActualText", "E"})
                dictionary->remove(key);
            continue;
        }
        removed.insert(identity);
        ids.insert(idOf(*element));
        // From now on the packer puts null in place of references to this identity, which covers
        // links that the clean-up below does not reach.
        m_objects->removeObject(identity);
    }
    if (removed.empty())
        return ids;
    // The list must shrink too: packStructure packs what is left in it, and packRootAnew would
    // lift the removal.
    std::erase_if(elements, [&](const auto& element) { return removed.contains(identityOf(*element)); });
    const auto isRemoved = [&removed](const shared_ptr<IPDFObject>& kid) {
        const auto element = dynamicCast<IPDFFarReference>(kid);
        return element && removed.contains(element->getValue());
    };
    removeKids(*root, isRemoved);
    removeIds(m_factory, root, isRemoved);
    for (const shared_ptr<IPDFObjectStore>& element : elements) {
        removeKids(*element, isRemoved);
        removeRelated(*element, isRemoved);
        // An ID that a remaining element bears as well still leads somewhere, so attributes may go
        // on naming it.
        ids.erase(idOf(*element));
    }
    return ids;
}

// Table cells name their headings by ID, and lists the one that they go on from.
void CMetadataPacker::removeIdsFromAttributes(const std::vector<shared_ptr<IPDFReference>>& elements,
                                              const std::set<CEDLString>& ids) const {
    if (ids.empty())
        return;
    // The value may be a reference, so it is resolved in the storage. This needs the elements to
    // be packed already.
    const auto isGone = [&](const shared_ptr<IPDFObject>& value) {
        const auto id = dynamicCast<IPDFString>(m_storage->resolve(value));
        return id && ids.contains(id->getValue());
    };
    // The attributes are cloned only if something is lost, as null tells changeAttributes to keep
    // them.
    const auto remove = [&](const shared_ptr<IPDFDictionary>& attributes) -> shared_ptr<IPDFObject> {
        const auto headers = m_storage->get<IPDFArray>(*attributes, "Headers");
        const shared_ptr<IPDFArray> remaining = IPDFArray::create(0);
        for (uint32_t i = 0; headers && i < headers->getLength(); ++i)
            if (!isGone(headers->get(i)))
                remaining->append(headers->get(i));
        const bool losesHeaders = headers && remaining->getLength() < headers->getLength();
        const bool losesList = isGone(attributes->get("ContinuedFrom"));
        if (!losesHeaders && !losesList)
            return nullptr;
        const auto copy = dynamicCast<IPDFDictionary>(attributes->clone());
        // With one of two headings gone, the other is left in /Headers. With both gone, the key
        // goes rather than staying as an empty array.
        if (losesHeaders && remaining->getLength() > 0)
            copy->put("Headers", remaining);
        else if (losesHeaders)
            copy->remove("Headers");
        // Without the ID, the list would go on from the one before it.
        for (const char* key : {"ContinuedFrom", "ContinuedList"})
            if (losesList)
                copy->remove(key);
        return copy;
    };
    for (const shared_ptr<IPDFReference>& reference : elements)
        changeAttributes(*m_storage, *asDictionary(m_storage->lookupReference(reference)), "A", remove);

    // Classes hold attributes just as elements do. The root is read from the catalog, so its entry
    // must have been set before.
    const auto root = m_storage->get<IPDFDictionary>(*m_storage->getCatalog(), "StructTreeRoot");
    const auto given = m_storage->get<IPDFDictionary>(*root, "ClassMap");
    if (!given)
        return;
    // changeAttributes only puts keys that the map has, so the length holds still during the loop.
    // The clone replaces the map at the end even if no class was changed.
    const auto classes = dynamicCast<IPDFDictionary>(given->clone());
    for (uint32_t i = 0; i < classes->getLength(); ++i)
        if (const shared_ptr<IPDFName> name = classes->getKeyAt(i))
            changeAttributes(*m_storage, *classes, name->getValue(), remove);
    root->put("ClassMap", classes);
}

// On pages that are drawn anew, an element's content lies in the new forms.
void CMetadataPacker::nameRedrawnForms(const std::vector<shared_ptr<IPDFReference>>& elements) const {
    const std::map<CPDFReference, CPDFReference>& forms = m_storage->redrawnForms;
    if (forms.empty())
        return;
    std::set<CPDFReference> pages;
    // The kids name their pages by reference, so the noted indexes are turned into references
    // first.
    for (const uint32_t index : m_writtenPages)
        pages.insert(m_storage->getPageList()[index]);
    for (const shared_ptr<IPDFReference>& reference : elements) {
        const shared_ptr<IPDFDictionary> element = asDictionary(m_storage->lookupReference(reference));
        // As in removeMissingContent, a kid's own /Pg goes before the element's. Bare MCIDs name
        // no form and are passed over.
        const auto rename = [&](const shared_ptr<IPDFObject>& kid) {
            const shared_ptr<IPDFDictionary> content = asDictionary(kid);
            const auto page = content ? dynamicCast<IPDFReference>((content->get("Pg") ? content : element)->get("Pg"))
                                      : shared_ptr<IPDFReference>();
            // A form can be used on several pages, and kids on pages that were not written go on
            // naming the old one.
            if (!page || !pages.contains(page->getValue()))
                return;
            // With 12 mapped to 40, a /Stm or /Obj that refers to 12 then refers to 40. Objects
            // that are not in the map keep their reference.
            for (const char* key : {"Stm", "Obj"}) {
                const auto form = dynamicCast<IPDFReference>(content->get(key));
                const auto redrawn = form ? forms.find(form->getValue()) : forms.end();
                if (redrawn != forms.end())
                    content->put(key, IPDFReference::create(redrawn->second));
            }
        };
        const shared_ptr<IPDFObject> kids = element->get("K");
        const auto list = dynamicCast<IPDFArray>(kids);
        for (uint32_t i = 0; list && i < list->getLength(); ++i)
            rename(list->get(i));
        // A lone kid may lie in /K without an array, so /K itself is tried as well.
        rename(kids);
    }
}

// The boxes of figures and tables lie on a page that may have moved.
void CMetadataPacker::moveLayoutBoxes(const std::vector<shared_ptr<IPDFReference>>& elements) const {
    if (m_sourceSpaces.empty())
        return;
    // Often only the cells of a table name its page.
    const auto findPage = [this](shared_ptr<IPDFDictionary> element) {
        constexpr int deepest = 100; // A damaged tree may lead back to itself.
        auto page = dynamicCast<IPDFReference>(element->get("Pg"));
        // Each turn looks at the kids of one element for a /Pg, then goes down to the first that
        // is a dictionary. For a table, the first turn sees its rows and the second the cells of
        // the first row; the cells of other rows are not searched.
        for (int depth = 0; !page && element && depth < deepest; ++depth) {
            const shared_ptr<IPDFObject> kids = m_storage->get(*element, "K");
            const auto list = dynamicCast<IPDFArray>(kids);
            element = nullptr;
            // A /K that is no array is taken as a list of one.
            for (uint32_t i = 0; !page && i < (list ? list->getLength() : 1); ++i) {
                const shared_ptr<IPDFDictionary> kid = asDictionary(m_storage->resolve(list ? list->get(i) : kids));
                page = dynamicCast<IPDFReference>(kid ? kid->get("Pg") : nullptr);
                if (!element)
                    element = kid;
            }
        }
        return page;
    };
    for (const shared_ptr<IPDFReference>& reference : elements) {
        const shared_ptr<IPDFDictionary> element = asDictionary(m_storage->lookupReference(reference));
        // Finding the page can take a walk down the tree, so it is done only for elements that
        // have attributes.
        const shared_ptr<IPDFReference> page = element->get("A") ? findPage(element) : nullptr;
        const auto from = page ? m_sourceSpaces.find(page->getValue()) : m_sourceSpaces.end();
        if (from == m_sourceSpaces.end())
            continue;
        changeAttributes(*m_storage, *element, "A",
                         [&](const shared_ptr<IPDFDictionary>& attributes) -> shared_ptr<IPDFObject> {
                             if (!attributes->get("BBox"))
                                 return nullptr;
                             // Several elements may share one box. As each moves a copy, they all
                             // start from the same values, and no box is moved twice.
                             const auto copy = dynamicCast<IPDFDictionary>(attributes->clone());
                             moveRect(*copy, "BBox", from->second, m_storage->findPage(page->getValue())->getSpace());
                             return copy;
                         });
    }
}

// Prunes the structure, registers the objects it refers to, packs the root and the elements, and
// then mends the packed copies. A later run replaces what an earlier one has packed, since
// packRootAnew empties the place of each root first.
void CMetadataPacker::packStructure() {
    const shared_ptr<IStructure> structure = m_document->getStructure();
    if (!structure)
        return;
    shared_ptr<IPDFObjectStore> store;
    IStructure::Stores elementStores;
    CEDLVector<shared_ptr<IPDFFarReference>> referencedObjects;
    structure->writeToObjectStores(store, elementStores, referencedObjects);
    // This must come before the packing, since it shortens elementStores and changes the very
    // stores that are packed below.
    const std::set<CEDLString> lostIds = removeElementsOfMissingPages(store, elementStores);
    std::vector<CPDFFarReference> references;
    for (const shared_ptr<IPDFFarReference>& reference : referencedObjects) {
        // Only objects that keep the number of their source are registered.
        if (m_objects->keepsNumber(reference->getValue()))
            references.push_back(reference->getValue());
    }
    registerStructureReferences(references);
    m_storage->setCatalogEntry("StructTreeRoot", m_objects->packRootAnew(store));
    std::vector<shared_ptr<IPDFReference>> elements;
    for (const shared_ptr<IPDFObjectStore>& element : elementStores) {
        elements.push_back(m_objects->packRootAnew(element));
        m_packedElements.insert(element->getRootReference()->getValue());
    }
    // These steps work on the packed objects in the storage, not on the stores, and know pages and
    // forms by their numbers in the output. moveLayoutBoxes may leave changed copies in /A, and
    // removeIdsFromAttributes goes on from those.
    nameRedrawnForms(elements);
    moveLayoutBoxes(elements);
    removeIdsFromAttributes(elements, lostIds);
}

} // namespace DrunVexa

// The storage's tables of objects and pages, and the walks through its bookmarks and name trees.
#include "drunvexa/pdfdocumentstorage.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "dom/annotations/domannotation.h"
#include "dom/documents/domcatalog.h"
#include "dom/nodes/domform.h"

#include <cstdio>

using namespace DrunVexa;

namespace DIZ {

CPDFDocumentStorage::Data::Data() = default;
CPDFDocumentStorage::Data::~Data() = default;
CPDFDocumentStorage::PageRecord::PageRecord() = default;
CPDFDocumentStorage::PageRecord::PageRecord(const PageRecord&) = default;
CPDFDocumentStorage::PageRecord& CPDFDocumentStorage::PageRecord::operator=(const PageRecord&) = default;
CPDFDocumentStorage::PageRecord::~PageRecord() = default;

CPDFDocumentStorage::CPDFDocumentStorage() = default;
// An annotation manager may outlive the storage, so its pointer back is cleared. One that has
// since been given another store keeps that.
CPDFDocumentStorage::~CPDFDocumentStorage() {
    for (const auto& [reference, page] : m_pages) {
        if (page.annotationManager && page.annotationManager->getObjectStore() == this)
            page.annotationManager->setObjectStore(nullptr);
    }
}

// Refuses parameters of another type or without a factory or DOM catalogue. createObjectOfClass
// turns that into null and create into an exception. The storage begins with an empty catalogue
// and info dictionary, neither counted as changed.
bool CPDFDocumentStorage::init(CClassParams* params) {
    const auto* data = dynamic_cast<Data*>(params);
    if (!data || !data->factory || !data->domCatalog)
        return false;
    m_factory = data->factory;
    m_domCatalog = data->domCatalog;
    m_catalog = IPDFDictionary::create(m_factory);
    m_info = IPDFDictionary::create(m_factory);
    m_isCatalogChanged = m_isInfoChanged = false;
    return true;
}

// A null value removes the entry. Removing one that isn't there leaves the catalogue unchanged and
// unmarked.
void CPDFDocumentStorage::setCatalogEntry(const CEDLString& key, const Object& value) {
    if (!value && !m_catalog->get(key))
        return;
    if (value)
        m_catalog->put(key, value);
    else
        m_catalog->remove(key);
    m_isCatalogChanged = true;
}

// Here every call marks the dictionary as changed, even the removal of an absent key.
void CPDFDocumentStorage::setInfoEntry(const CEDLString& key, const Object& value) {
    if (value)
        m_info->put(key, value);
    else
        m_info->remove(key);
    m_isInfoChanged = true;
}

// ----- objects

void CPDFDocumentStorage::addFreeObjectNumbers(int32_t first, int32_t count) {
    // Drops a range that ends before 1, such as first 0 with count 1. A count of 0 or less means a
    // range without end, which is kept. The sum is done in 64 bits because 1 - first would
    // overflow for the lowest int32_t.
    if (first < 1 && count > 0 && count <= 1 - int64_t(first))
        return;
    if (first < 1) { // no object may have the number 0
        // Only the numbers from 1 on remain: first 0 with count 2 becomes first 1 with count 1. A
        // range without end stays so.
        count = count > 0 ? int32_t(count - (1 - int64_t(first))) : count;
        first = 1;
    }
    m_freeNumbers.push_back({first, count});
    m_startOfFreeNumbers = first;
}

CPDFDocumentStorage::Reference CPDFDocumentStorage::allocateReference() {
    // Ranges are used up in the order they were added. INT32_MAX is never handed out, since
    // stepping past it would overflow.
    if (m_freeNumbers.empty() || m_freeNumbers.front().first == INT32_MAX)
        return nullptr;
    CFreeNumbers& range = m_freeNumbers.front();
    const Reference reference = IPDFReference::create({uint32_t(range.first++), 0});
    // A counted range goes when its last number is taken: {9, 1} gives 9 and is removed. A range
    // without end fails the first test, so its count is never touched.
    if (range.count > 0 && --range.count == 0)
        m_freeNumbers.pop_front();
    return reference;
}

// A null object removes the entry, so a later lookup gives null.
void CPDFDocumentStorage::setObject(const CPDFReference& reference, const Object& object) {
    if (object)
        m_objects[reference] = object;
    else
        m_objects.erase(reference);
}

// For callers that can't go on without a number: it throws where createObject returns false. Both
// store the object and mark it as changed.
CPDFDocumentStorage::Reference CPDFDocumentStorage::addObject(const Object& object) {
    const Reference reference = allocateReference();
    if (!reference)
        throwError(errUndefined);
    setObject(reference->getValue(), object);
    markChanged(reference);
    return reference;
}

// On failure the reference is null and the dictionary is left as it was.
bool CPDFDocumentStorage::createObject(Dictionary& dictionary, Reference& reference) {
    reference = allocateReference();
    if (!reference)
        return false;
    dictionary = IPDFDictionary::create(m_factory);
    setObject(reference->getValue(), dictionary);
    markChanged(reference);
    return true;
}

CPDFDocumentStorage::Object CPDFDocumentStorage::lookupReference(const CPDFReference& reference) const {
    const auto found = m_objects.find(reference);
    return found == m_objects.end() ? nullptr : found->second;
}
CPDFDocumentStorage::Object CPDFDocumentStorage::lookupReference(const Reference& reference) const {
    return reference ? lookupReference(reference->getValue()) : nullptr;
}
// Follows one step only. A direct object or null comes back as it is, and a reference to an
// unknown object gives null.
CPDFDocumentStorage::Object CPDFDocumentStorage::resolve(const Object& object) const {
    if (!object || object->getType() != ePDFReference)
        return object;
    return lookupReference(static_cast<const IPDFReference&>(*object).getValue());
}

// Null and direct objects are ignored, so a dictionary's entry can be passed without checking its
// type.
void CPDFDocumentStorage::markChanged(const Object& reference) {
    if (reference && reference->getType() == ePDFReference)
        m_changedObjects.insert(static_cast<const IPDFReference&>(*reference).getValue());
}

bool CPDFDocumentStorage::registerObject(const shared_ptr<IDOMForm>& form, int32_t objectNumber, int32_t generation) {
    const CPDFReference reference{uint32_t(objectNumber), uint32_t(generation)};
    // The null test comes first, so a call without a form doesn't use up the reference. A second
    // form for the same reference is refused.
    if (!form || !m_newFormReferences.insert(reference).second)
        return false;
    m_newForms.push_back({form, reference});
    return true;
}

// ----- pages

void CPDFDocumentStorage::setPage(int32_t number, const PageRecord& record) {
    // Pages count from 1. The user unit is tested in this negated form so that NaN is refused too.
    if (number < 1 || !record.reference || !record.dictionary || !(record.userUnit > 0))
        throwError(errBadArguments);
    const CPDFReference reference = record.reference->getValue();
    // Pages may arrive in any order. Setting page 3 first makes the list three long, with default
    // references in the first two places until those pages are set.
    if (m_pageList.size() < size_t(number))
        m_pageList.resize(size_t(number));
    m_pageList[size_t(number) - 1] = reference;
    PageRecord& page = m_pages[reference];
    // The manager about to be replaced must let go of this storage here, since the destructor only
    // reaches managers still in m_pages.
    if (page.annotationManager && page.annotationManager != record.annotationManager)
        page.annotationManager->setObjectStore(nullptr);
    page = record;
    // An object already stored under this reference stays. The page's dictionary only fills a gap.
    m_objects.try_emplace(reference, record.dictionary);
}

const CPDFDocumentStorage::PageRecord* CPDFDocumentStorage::findPage(const CPDFReference& page) const {
    const auto found = m_pages.find(page);
    return found == m_pages.end() ? nullptr : &found->second;
}

void CPDFDocumentStorage::releasePageDictionary(const CPDFReference& page) {
    // All released pages share this one empty dictionary, which also serves as the mark by which
    // editPage knows them.
    if (!m_releasedPage)
        m_releasedPage = IPDFDictionary::create(m_factory);
    // The right side is evaluated first, so for an unknown page at() throws before m_objects gains
    // an entry.
    m_objects[page] = m_pages.at(page).dictionary = m_releasedPage;
}

IPDFDictionary& CPDFDocumentStorage::editPage(const CPDFReference& page) {
    Dictionary& dictionary = m_pages.at(page).dictionary;
    // Writing to the shared dictionary would alter every released page at once, so the page first
    // gets an empty one of its own, in both tables.
    if (dictionary == m_releasedPage)
        m_objects[page] = dictionary = IPDFDictionary::create(m_factory);
    return *dictionary;
}

const CPDFDocumentStorage::PageRecord* CPDFDocumentStorage::findPageByDOMId(DOMid id) const {
    Reference reference;
    return referenceFromDOMId(id, reference) ? findPage(reference->getValue()) : nullptr;
}

CPDFDocumentStorage::Reference CPDFDocumentStorage::getPageReference(int32_t number) const {
    const bool isListed = number >= 1 && size_t(number) <= m_pageList.size();
    const PageRecord* const page = isListed ? findPage(m_pageList[size_t(number) - 1]) : nullptr;
    return page ? page->reference : nullptr;
}

Rect CPDFDocumentStorage::getPageBox(const Reference& page) const {
    const PageRecord* const record = page ? findPage(page->getValue()) : nullptr;
    return record ? record->mediaBox : emptyRect;
}

bool CPDFDocumentStorage::referenceFromDOMId(DOMid id, Reference& reference) const {
    CEDLString uri;
    int number, generation;
    // Both numbers must be read: "EDLDOMid_12_0" gives 12 0 R, while "EDLDOMid_12" fails.
    if (!m_domCatalog->getURI(id, uri) || std::sscanf(uri.c_str(), "EDLDOMid_%d_%d", &number, &generation) != 2)
        return false;
    reference = IPDFReference::create({uint32_t(number), uint32_t(generation)});
    return true;
}

// ----- bookmarks

CPDFDocumentStorage::Reference CPDFDocumentStorage::nextOutlineItem(const Reference& current, int32_t& level) {
    // Goes through the bookmarks depth first, one step a call. The caller starts with null and
    // then passes back what it was given, along with the same level, which is adjusted in place.
    // The links must be references; a direct dictionary in their place counts as absent.
    const auto itemOf = [this](const Object& reference) { return dynamicCast<IPDFDictionary>(resolve(reference)); };
    const auto linkOf = [](const IPDFDictionary& item, const char* key) {
        return dynamicCast<IPDFReference>(item.get(key));
    };
    const Dictionary outlines = itemOf(linkOf(*m_catalog, "Outlines"));
    Dictionary item = current ? itemOf(current) : outlines;
    if (!outlines || !item)
        return nullptr;

    Reference next;
    if (!current) {
        // Starting anew forgets the earlier walk. The set belongs to the storage, so only one walk
        // can be under way at a time.
        m_walkedOutlineItems.clear();
        next = linkOf(*outlines, "First");
    } else if (const Reference first = linkOf(*item, "First")) {
        ++level;
        next = first;
    } else {
        // Without children or a next sibling, the way leads up until an ancestor has a next one.
        // From the last child of item 2 it climbs to 2, takes one from the level and goes on with
        // 2's Next. Reaching the root ends the walk, and the set stops a loop of Parent links.
        std::set<const IPDFDictionary*> climbed;
        for (next = linkOf(*item, "Next"); !next; next = linkOf(*item, "Next")) {
            item = itemOf(linkOf(*item, "Parent"));
            if (!item || item == outlines || !climbed.insert(item.get()).second)
                return nullptr;
            --level;
        }
    }
    // An item met before ends the walk, so a Next that points back can't make it endless. So does
    // a link that leads to no dictionary.
    return itemOf(next) && m_walkedOutlineItems.insert(next->getValue()).second ? next : nullptr;
}

// ----- name trees

CPDFDocumentStorage::Dictionary CPDFDocumentStorage::getNameTree(const CEDLString& key) const {
    const Dictionary names = get<IPDFDictionary>(*m_catalog, "Names");
    return names ? get<IPDFDictionary>(*names, key) : nullptr;
}

const CPDFDocumentStorage::CLeafIndex& CPDFDocumentStorage::indexLeaf(const Array& names) {
    // The index is kept under the array's address and built on first use. Holding the array in it
    // both marks it as built and keeps the address from being reused. Later changes to the array
    // don't reach the index.
    CLeafIndex& index = m_leafIndexes[names.get()];
    if (index.names)
        return index;
    index.names = names;
    // An odd key at the end has no value and is left out. Of equal keys the last one counts: (n) 2
    // (n) 3 gives 3.
    for (uint32_t i = 0; i + 1 < names->getLength(); i += 2) {
        if (const auto key = dynamicCast<IPDFString>(resolve(names->get(i))))
            index.values[key->getValue()] = names->get(i + 1);
    }
    return index;
}

CPDFDocumentStorage::Object CPDFDocumentStorage::lookupNameTree(const CEDLString& key, const Object& root) {
    // Missing or incomplete limits don't exclude anything, so such a node is searched. They are
    // only asked before descending to Kids; a node's own Names are looked up regardless.
    const auto isWithinLimits = [&](const IPDFDictionary& node) {
        const Array limits = get<IPDFArray>(node, "Limits");
        if (!limits || limits->getLength() < 2)
            return true;
        const auto least = dynamicCast<IPDFString>(resolve(limits->get(0)));
        const auto greatest = dynamicCast<IPDFString>(resolve(limits->get(1)));
        return !(least && key < least->getValue()) && !(greatest && greatest->getValue() < key);
    };
    std::set<const IPDFDictionary*> seen;
    std::vector<Object> nodes{root}; // the next is the last
    while (!nodes.empty()) {
        const Dictionary node = dynamicCast<IPDFDictionary>(resolve(nodes.back()));
        nodes.pop_back();
        // A node is visited once, so a tree that contains itself still comes to an end.
        if (!node || !seen.insert(node.get()).second)
            continue;
        if (const Array names = get<IPDFArray>(*node, "Names")) {
            const std::map<CEDLString, Object>& values = indexLeaf(names).values;
            if (const auto found = values.find(key); found != values.end())
                return found->second;
            continue;
        }
        const Array kids = isWithinLimits(*node) ? get<IPDFArray>(*node, "Kids") : nullptr;
        // Pushed from last to first so that the first kid is taken next. The test before the
        // decrement keeps the unsigned index from wrapping below 0.
        for (uint32_t i = kids ? kids->getLength() : 0; i-- > 0;)
            nodes.push_back(kids->get(i));
    }
    return nullptr;
}

CPDFDocumentStorage::Object CPDFDocumentStorage::lookupDestination(const Object& name) {
    const auto text = dynamicCast<IPDFString>(name);
    const auto symbol = dynamicCast<IPDFName>(name);
    if (!text && !symbol)
        return nullptr;
    const CEDLString key = text ? text->getValue() : symbol->getValue();
    const Dictionary all = get<IPDFDictionary>(*m_catalog, "Dests");
    const Object inCatalog = all ? all->get(key) : nullptr;
    // A name found in the catalogue's Dests needs no tree. A string asks the tree first and falls
    // back on the catalogue, and a name the catalogue lacks is tried in the tree.
    const Object inTree = symbol && inCatalog ? nullptr : lookupNameTree(key, getNameTree("Dests"));
    return inTree ? inTree : inCatalog;
}

// ----- creation

shared_ptr<IEDLObject> CPDFDocumentStorage::createObjectOfClass(CClassParams* params, IEDLClassFactory*) {
    const shared_ptr<IEDLObject> storage(new CRCObjectSingle<CPDFDocumentStorage>);
    return storage->init(params) ? storage : nullptr;
}

shared_ptr<CPDFDocumentStorage> CPDFDocumentStorage::create(IEDLClassFactory* factory,
                                                            const shared_ptr<IDOMCatalog>& domCatalog) {
    // May live on the stack, as init copies the factory and the catalogue out of it.
    Data data;
    data.factory = factory;
    data.domCatalog = domCatalog;
    const auto storage = dynamicCast<CPDFDocumentStorage>(createObjectOfClass(&data, factory));
    if (!storage)
        throwError(errBadArguments);
    return storage;
}

} // namespace DIZ

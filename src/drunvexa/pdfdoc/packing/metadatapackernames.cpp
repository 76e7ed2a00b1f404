// The catalogue's collections that are built anew: named destinations and associated files.
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/attempt.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using ValuesByName = std::map<CEDLString, shared_ptr<IPDFObject>>;

constexpr size_t widestNameTreeNode = 64; // pairs of a leaf, kids of another node

// Built from the leaves up. The root has nothing but kids.
shared_ptr<IPDFReference> writeNameTree(CPDFDocumentStorage& storage, const ValuesByName& values) {
    // A value in a leaf, or a node in its parent.
    struct Entry {
        // The keys span all the names below the entry and end up in the /Limits of the node above.
        // For a value in a leaf both are its own name.
        shared_ptr<IPDFObject> firstKey, lastKey, value;
    };
    std::vector<Entry> level;
    // The map yields the names in sorted order, which a name tree needs because readers search it
    // by comparing keys.
    for (const auto& [name, value] : values) {
        const shared_ptr<IPDFObject> key = IPDFString::create(name);
        level.push_back({key, key, value});
    }
    const auto createNode = [&](std::span<const Entry> entries, bool isLeaf) {
        const shared_ptr<IPDFArray> array = IPDFArray::create(0);
        for (const Entry& entry : entries) {
            if (isLeaf)
                array->append(entry.firstKey);
            array->append(entry.value);
        }
        const shared_ptr<IPDFDictionary> node = IPDFDictionary::create(storage.getFactory());
        node->put(isLeaf ? "Names" : "Kids", array);
        return node;
    };
    // The first pass makes the leaves, and further passes add levels until one node can hold the
    // rest. 5000 names give 79 leaves, these give 2 nodes, and the root gets 2 kids. Even a few
    // names get a leaf below the root.
    for (bool isLeaf = true; isLeaf || level.size() > widestNameTreeNode; isLeaf = false) {
        std::vector<Entry> above;
        for (size_t i = 0; i < level.size(); i += widestNameTreeNode) {
            const auto entries = std::span(level).subspan(i, std::min(widestNameTreeNode, level.size() - i));
            const shared_ptr<IPDFDictionary> node = createNode(entries, isLeaf);
            node->put("Limits", IPDFArray::create({entries.front().firstKey, entries.back().lastKey}));
            above.push_back({entries.front().firstKey, entries.back().lastKey, storage.addObject(node)});
        }
        level = std::move(above);
    }
    // The root is made apart from the others because it must not have /Limits.
    return storage.addObject(createNode(level, false));
}

// The destination as it was read, aimed at the output's page; at null when that page is left out.
shared_ptr<IPDFObject> packDestination(CPDFDocumentStorage& storage, CObjectPacker& objects,
                                       const INamedDestination& destination) {
    const shared_ptr<IPDFObjectStore> store = destination.getObjectStoreCopy();
    const shared_ptr<IDOMPageRectTarget> target = destination.getTarget();
    // Without a target there is no page to aim at, so the destination is packed just as it was
    // read.
    if (!target)
        return objects.packStore(store, false);
    shared_ptr<IPDFObject> aimed = storage.makePageRectDestination(*target);
    if (!aimed)
        aimed = IPDFNull::create();
    // A plain array is replaced completely. A dictionary may hold more than the place, so it is
    // packed and only its /D is exchanged.
    if (store->getRoot()->getType() == ePDFArray)
        return aimed;

    const shared_ptr<IPDFObject> value = objects.packStore(store, false);
    const auto dictionary = dynamicCast<IPDFDictionary>(storage.resolve(value));
    if (!dictionary)
        throwError(errUndefined);
    dictionary->put("D", aimed);
    return value;
}

// The values of a name tree as they stand in its leaves, level by level.
std::vector<shared_ptr<IPDFObject>> listNameTreeValues(IPDFObjectStore& store, const shared_ptr<IPDFDictionary>& root) {
    std::vector<shared_ptr<IPDFObject>> values;
    std::vector<shared_ptr<IPDFDictionary>> nodes{root};
    std::set<const IPDFDictionary*> seen{root.get()};
    // The list of nodes grows during the walk. A node that was seen before isn't added again, so a
    // damaged tree that leads back to itself comes to an end.
    for (size_t n = 0; n < nodes.size(); ++n) {
        const auto names = dynamicCast<IPDFArray>(resolveIn(store, nodes[n]->get("Names")));
        // Names and values alternate, so the values have odd indices. They aren't resolved, as
        // mergeAssociatedFiles() needs the references.
        for (uint32_t i = 1; names && i < names->getLength(); i += 2)
            values.push_back(names->get(i));
        const auto kids = dynamicCast<IPDFArray>(resolveIn(store, nodes[n]->get("Kids")));
        for (uint32_t i = 0; kids && i < kids->getLength(); ++i) {
            const shared_ptr<IPDFDictionary> kid = asDictionary(resolveIn(store, kids->get(i)));
            if (kid && seen.insert(kid.get()).second)
                nodes.push_back(kid);
        }
    }
    return values;
}

} // namespace

void CMetadataPacker::packNamedDestinations() {
    ValuesByName inTree, inDictionary;
    for (const shared_ptr<INamedDestination>& destination : m_document->namedDestinations) {
        attempt([&] {
            const shared_ptr<IPDFObject> value = packDestination(*m_storage, *m_objects, *destination);
            m_storage->markChanged(value);
            if (value)
                (destination->isNameText() ? inTree : inDictionary)[destination->getRawName()] = value;
        });
    }
    if (!inDictionary.empty()) {
        const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(m_factory, uint32_t(inDictionary.size()));
        for (const auto& [name, value] : inDictionary)
            dictionary->put(name, value);
        m_storage->setCatalogEntry("Dests", m_storage->addObject(dictionary));
    }
    if (!inTree.empty())
        getNamesForWriting()->put("Dests", writeNameTree(*m_storage, inTree));
}

void CMetadataPacker::mergeAssociatedFiles() {
    const shared_ptr<IPDFObjectStore> store =
        m_document->embeddedFiles ? m_document->embeddedFiles->getUpdatedObjectStore() : nullptr;
    const shared_ptr<IPDFDictionary> root = store ? asDictionary(store->getRoot()) : nullptr;
    // May be called only for a document with embedded files, since having none is an error here as
    // well.
    if (!root)
        throwError(errGeneral, "Failed to get EmbeddedFiles");

    const shared_ptr<IPDFObject> entry = m_storage->getCatalog()->get("AF");
    const auto listed = dynamicCast<IPDFArray>(m_storage->resolve(entry));
    // An existing list is extended in place. A new one reaches the catalogue only at the end, if
    // something was added.
    const shared_ptr<IPDFArray> files = listed ? listed : IPDFArray::create(0);
    std::set<CPDFReference> known;
    for (uint32_t i = 0; i < files->getLength(); ++i) {
        if (const auto reference = dynamicCast<IPDFReference>(files->get(i)))
            known.insert(reference->getValue());
    }
    const uint32_t countBefore = files->getLength();
    for (const shared_ptr<IPDFObject>& file : listNameTreeValues(*store, root)) {
        // An associated file is listed by reference, so a file specification that stands directly
        // in the tree is passed over.
        const bool isReference = file->getType() == ePDFReference || file->getType() == ePDFFarReference;
        if (!isReference || m_associatedFilesStore->hasObject(file))
            continue;
        // The source numbers its objects differently. The reference is mapped to the output before
        // the comparison, because that is the kind that known holds.
        const CPDFReference reference = m_objects->mapReference(identityIn(*store, file));
        if (known.insert(reference).second)
            files->append(IPDFReference::create(reference));
    }
    if (files->getLength() == countBefore)
        return;
    // A list with an object of its own is already tied to the catalogue and just has to be marked.
    // A direct or a new list is set in the catalogue itself.
    if (listed && entry->getType() == ePDFReference)
        m_storage->markChanged(entry);
    else
        m_storage->setCatalogEntry("AF", files);
}

} // namespace DrunVexa

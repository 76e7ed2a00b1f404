/*
 * Copies the tree under the catalog's "StructTreeRoot" in two passes over one list of nodes. The
 * first starts with the root and works as a queue: reading a node's kids appends the elements
 * found there, each with a store and a copy of its own. The second goes over the finished list and
 * fills each copy with its remaining entries. Parents hold far references to their child elements,
 * so the stores stay separate and are handed over side by side at the end.
 */
#include "drunvexa/pdfdoc/structure/structureunpacker.h"

#include "drunvexa/idrunvexa.h"
#include "drunvexa/pdfdoc/structure/structureimpl.h"

#include "controller/attempt.h"
#include "controller/hostservices.h"
#include "controller/losses.h"

using namespace DIZ;

namespace DrunVexa {

// All elements get their stores before any other entry is copied, since those may name any of them.
shared_ptr<IStructure> CStructureUnpacker::unpackLogicalStructure() {
    const shared_ptr<IPDFDictionary> catalog = m_source->getCatalogDictionary();
    const shared_ptr<IPDFObject> value = catalog ? catalog->get("StructTreeRoot") : nullptr;
    const shared_ptr<IPDFDictionary> root = m_source->resolveDictionary(value);
    if (value && !root)
        dizDebugMessage("DrunVexa::CDocumentObjectUnpacker::unpackLogicalStructure",
                        "StructTreeRoot entry not a reachable dictionary. Attempting to continue.");
    // A missing entry ends here in silence, while one that leads to no dictionary has been
    // reported above. Both give null.
    if (!root)
        return nullptr;
    addNode(value, root, 0);
    // unpackKids appends to the list while this loop runs, so the size is read anew each round,
    // and an index is used because appending to a deque invalidates its iterators. The loop ends
    // once the last node has added nothing.
    for (size_t i = 0; i < m_nodes.size(); ++i)
        unpackKids(m_nodes[i]);
    IStructure::Stores elementStores;
    for (const CNode& node : m_nodes) {
        unpackEntries(node);
        // Depth 0 is the root, whose store is passed on separately.
        if (node.depth > 0)
            elementStores.push_back(node.store);
    }
    return IStructure::create(m_root.get(), m_nodes.front().store, elementStores);
}

shared_ptr<IPDFFarReference> CStructureUnpacker::toFarReference(const IPDFReference& reference) const {
    return IPDFFarReference::create({m_documentIdentity, m_documentIdentity, reference.getValue()});
}

// Annotations belong to their pages. An element that the tree doesn't reach would bring along a tree of its own.
shared_ptr<IPDFObject> CStructureUnpacker::findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                                            const shared_ptr<IPDFObjectStore>& target) {
    if (const shared_ptr<IPDFObject> copy = CObjectStoreUnpackerCommon::findExistingCopy(reference, target))
        return copy;
    const shared_ptr<IPDFDictionary> dictionary = m_source->getDictionary(reference->getValue());
    // "S" and "P" together mark a structure element. A far reference in its place stops the
    // copying here, before it could follow "P" upwards and "K" down again.
    if (dictionary && ((dictionary->get("S") && dictionary->get("P")) || isAnnotation(*m_source, *dictionary)))
        return toFarReference(*reference);
    return nullptr;
}

shared_ptr<IPDFFarReference> CStructureUnpacker::addNode(const shared_ptr<IPDFObject>& value,
                                                         const shared_ptr<IPDFDictionary>& source, int depth) {
    const shared_ptr<IPDFObjectStore> store = createStore();
    // The new node's kids are not read here, but when the loop in unpackLogicalStructure comes to
    // it. That keeps the call stack flat however deep the tree is.
    m_nodes.push_back({source, createRoot(store, value), store, depth});
    return store->getRootReference();
}

void CStructureUnpacker::unpackKids(const CNode& node) {
    const shared_ptr<IPDFObject> value = node.source->get("K");
    if (!value)
        return;
    // An array of kids has one owner, or its direct elements could hold it again, without end.
    const auto array = dynamicCast<IPDFArray>(m_source->resolve(value));
    const auto reference = dynamicCast<IPDFReference>(value);
    // If elements 5 and 6 both have "K 9 0 R" and object 9 is an array, the element visited first
    // gets the kids, and the other gets no "K" entry.
    if (array && reference && !m_kidArrays.insert(reference->getValue()).second)
        return;
    const shared_ptr<IPDFArray> kids = IPDFArray::create(0);
    // A single kid counts as an array of one, so the copy's "K" is an array whatever the source
    // had. It may be empty if no kid could be used.
    for (uint32_t i = 0; i < (array ? array->getLength() : 1); ++i) {
        // This stands outside attempt, so that an abort ends the whole loop and doesn't pass for
        // one damaged kid.
        checkAbort();
        attempt([&] {
            if (const shared_ptr<IPDFObject> kid = unpackStructureKid(array ? array->get(i) : value, node))
                kids->append(kid);
        });
    }
    node.copy->put("K", kids);
}

shared_ptr<IPDFObject> CStructureUnpacker::unpackStructureKid(const shared_ptr<IPDFObject>& kid, const CNode& parent) {
    const auto reference = dynamicCast<IPDFReference>(kid);
    // This also breaks loops, such as a kid that refers back to one of its ancestors.
    if (reference && m_storeOfCopy.contains(keyOf(reference->getValue())))
        return nullptr; // an element has one place
    const shared_ptr<IPDFObject> object = m_source->resolve(kid);
    // A bare integer is the identifier of marked content on the element's page, and needs no
    // store.
    if (object && object->getType() == ePDFInteger)
        return object;
    const auto dictionary = dynamicCast<IPDFDictionary>(object);
    // A stream can pass the cast to a dictionary, so its type is checked as well.
    if (!dictionary || object->getType() == ePDFStream)
        return nullptr;

    // Without a "Type", the other entries decide. "S" makes it an element; failing that, "MCID"
    // comes before "Obj". So << /Pg 3 0 R /MCID 7 >> is read as "MCR".
    CEDLString type = "StructElem";
    if (const auto name = m_source->get<IPDFName>(*dictionary, "Type"))
        type = name->getValue();
    else if (!dictionary->get("S") && (dictionary->get("MCID") || dictionary->get("Obj")))
        type = dictionary->get("MCID") ? "MCR" : "OBJR";
    if (type == "MCR" || type == "OBJR")
        return unpackContentReference(*dictionary, type, parent.store);
    // Directly under the root an unknown type is still taken as an element; further down it is
    // left out.
    if (type != "StructElem" && parent.depth > 0)
        return nullptr;
    // The root has depth 0, so elements have depths from 1 to mostStructureLevels.
    if (parent.depth >= mostStructureLevels) {
        reportLoss({"Tags are nested too deeply; the innermost were left out", nullptr});
        return nullptr;
    }
    return addNode(kid, dictionary, parent.depth + 1);
}

// What it names belongs to a page, and stays there.
shared_ptr<IPDFObject> CStructureUnpacker::unpackContentReference(const IPDFDictionary& source, const CEDLString& type,
                                                                  const shared_ptr<IPDFObjectStore>& store) {
    const shared_ptr<IPDFDictionary> copy = createDictionary();
    // The type is written as it was decided by the caller, so the copy has one even if the source
    // didn't.
    copy->put("Type", IPDFName::create(m_root.get(), type));
    if (const auto id = m_source->get<IPDFInteger>(source, "MCID"))
        copy->put("MCID", id);
    // Under these names a reference becomes a far reference to the original, and a direct value is
    // dropped. Other entries are copied into the parent element's store.
    static constexpr std::string_view names[] = {"Pg", "Stm", "StmOwn", "Obj"};
    for (uint32_t i = 0; i < source.getLength(); ++i) {
        const shared_ptr<IPDFName> name = source.getKeyAt(i);
        if (!name || name->getValue() == "Type" || name->getValue() == "MCID")
            continue;
        const shared_ptr<IPDFObject> value = source.getValueAt(i);
        if (std::ranges::find(names, name->getValue()) == std::end(names))
            attempt([&] { copy->put(name, unpackObject(value, store, true, true)); });
        else if (const auto reference = dynamicCast<IPDFReference>(value))
            copy->put(name, toFarReference(*reference));
    }
    return copy;
}

void CStructureUnpacker::unpackEntries(const CNode& node) {
    static const CIndependentCopyDescriptor elementRules(
        "Type;S;ID;+A;  **;-A;+C;  **;-C;R;T;Lang;Alt;E;ActualText;+AF;  **;-AF;PhoneticAlphabet;Phoneme;");
    static const CNameNumberTreeCopyDescriptor treeRules;
    const bool isRoot = node.depth == 0;
    for (uint32_t i = 0; i < node.source->getLength(); ++i) {
        const shared_ptr<IPDFName> name = node.source->getKeyAt(i);
        // unpackKids has already filled "K"; copying it here would overwrite the far references to
        // the kids.
        if (!name || name->getValue() == "K" || name->getValue() == "P") // the parent is known from above
            continue;
        const CEDLString& key = name->getValue();
        // The root's entries are all copied independently, and only "ParentTree" has rules of its
        // own. For an element, the key decides both.
        const Descriptor* rules = isRoot ? nullptr : elementRules.getKeyDescriptor(key);
        if (isRoot && key == "ParentTree")
            rules = &treeRules;
        attempt([&] {
            node.copy->put(name, unpackObject(node.source->getValueAt(i), node.store, true,
                                              isRoot || elementRules.copiesIndependently(key), rules));
        });
    }
}

} // namespace DrunVexa

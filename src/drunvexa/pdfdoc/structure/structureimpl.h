// What the sources of the logical structure share.
#pragma once

#include "drunvexa/structure.h"

#include <set>

namespace DrunVexa {

// Whatever works on the tree recurses by level, so what is read from files ends here.
constexpr int mostStructureLevels = 500;

// A child that stands in its element's /K as it is.
class IStructureContentChild {
public:
    virtual ~IStructureContentChild() = default;
    virtual const shared_ptr<IPDFObject>& getKidObject() const = 0;
};

// Reads elements out of their stores, each once: a tree has no loops and no shared branches.
class CStructureReader {
public:
    CStructureReader(DIZ::IEDLClassFactory* factory, const IStructureElement::StoreMap& stores)
        : m_factory(factory), m_stores(stores) {}

    // Null when it was read before or lies too deep, and for a link that leads nowhere.
    shared_ptr<IStructureElement> readElement(const shared_ptr<IPDFObjectStore>& store, int depth);
    shared_ptr<IStructureElement> readLinkedElement(const shared_ptr<IPDFObject>& link, int depth);

private:
    shared_ptr<IStructureElementChild> readChild(const shared_ptr<IPDFObject>& kid,
                                                 const shared_ptr<IPDFObjectStore>& store, int depth);

    DIZ::IEDLClassFactory* const m_factory;
    const IStructureElement::StoreMap& m_stores;
    std::set<CPDFFarReference> m_seen;
};

// The entries of /K in the store's root, which is an array or a single one.
std::vector<shared_ptr<IPDFObject>> getStructureKids(IPDFObjectStore& store);

// Null for the other kinds of children.
shared_ptr<IStructureElement> elementOf(const shared_ptr<IStructureElementChild>& child);

} // namespace DrunVexa

// The files that implement the logical structure share these declarations.
#pragma once

#include "drunvexa/structure.h"

#include <set>

namespace DrunVexa {

// The operations on the tree recurse by level, so trees that are read from files are cut off at this depth. Browsers,
// whose pages nest deepest, end at 512.
constexpr int mostStructureLevels = 1000;

// This is a child that is no element. Its PDF object is written into its element's /K as it is.
class IStructureContentChild {
public:
    virtual ~IStructureContentChild() = default;
    virtual const shared_ptr<IPDFObject>& getKidObject() const = 0;
};

// The reader takes each element out of its store only once, because a tree has no loops and no shared branches.
class CStructureReader {
public:
    CStructureReader(DIZ::IEDLClassFactory* factory, const IStructureElement::StoreMap& stores)
        : m_factory(factory), m_stores(stores) {}

    // These return null if the element was read before or lies too deep, or if the link leads nowhere.
    shared_ptr<IStructureElement> readElement(const shared_ptr<IPDFObjectStore>& store, int depth);
    shared_ptr<IStructureElement> readLinkedElement(const shared_ptr<IPDFObject>& link, int depth);

private:
    shared_ptr<IStructureElementChild> readChild(const shared_ptr<IPDFObject>& kid,
                                                 const shared_ptr<IPDFObjectStore>& store, int depth);

    DIZ::IEDLClassFactory* const m_factory;
    const IStructureElement::StoreMap& m_stores;
    std::set<CPDFFarReference> m_seen;
};

// Returns the children under /K in the store's root, where PDF allows an array or a single child.
std::vector<shared_ptr<IPDFObject>> getStructureKids(IPDFObjectStore& store);

// Returns the child's element, or null if the child is marked content or an object.
shared_ptr<IStructureElement> elementOf(const shared_ptr<IStructureElementChild>& child);

} // namespace DrunVexa

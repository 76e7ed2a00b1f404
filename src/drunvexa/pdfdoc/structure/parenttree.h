// The /ParentTree of a structure tree is the number tree that leads from content to the elements that own it.
#pragma once

#include "drunvexa/pdfdoc/objectstoredict.h"

#include <map>

namespace DrunVexa {

// It works on the store of the structure tree's root. Nobody else may change the number tree while this lives.
class CParentTree : private CObjectStoreDictImplementation {
public:
    CParentTree(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);

    // Returns the entry, or null. Unless the document is damaged, an entry is an array indexed by MCID or a far
    // reference to one element.
    shared_ptr<IPDFObject> find(int32_t key) const;
    // Adds an entry, and returns its key.
    int32_t add(const shared_ptr<IPDFObject>& value);

private:
    void removeAbove(int32_t highestKey);
    void openLastLeaf(int32_t firstKey);

    std::map<int32_t, shared_ptr<IPDFObject>> m_entries;
    // These belong to the last leaf. New keys are greater than all others, so new entries are appended there. A leaf
    // that is also the root has no limits.
    shared_ptr<IPDFArray> m_lastPairs, m_lastLimits;
};

} // namespace DrunVexa

// The /ParentTree of a structure tree: the number tree that leads from content to the elements that own it.
#pragma once

#include "drunvexa/pdfdoc/objectstoredict.h"

#include <map>

namespace DrunVexa {

// Over the store of the structure tree's root. Nobody else changes the number tree while this lives.
class CParentTree : private CObjectStoreDictImplementation {
public:
    CParentTree(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);

    // An array by MCID or a far reference, unless the document is damaged; or null.
    shared_ptr<IPDFObject> find(int32_t key) const;
    // Gives the new entry's key.
    int32_t add(const shared_ptr<IPDFObject>& value);

private:
    void openLastLeaf(int32_t firstKey);

    std::map<int32_t, shared_ptr<IPDFObject>> m_entries;
    // Where new entries go. Their keys are above all others, so they are appended. A leaf at the top has no limits.
    shared_ptr<IPDFArray> m_lastPairs, m_lastLimits;
};

} // namespace DrunVexa

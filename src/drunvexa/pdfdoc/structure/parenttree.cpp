#include "drunvexa/pdfdoc/structure/parenttree.h"

#include "controller/edlerror.h"

using namespace DIZ;

namespace DrunVexa {

CParentTree::CParentTree(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store) {
    setFactoryAndStore(factory, store);
    if (const shared_ptr<IPDFDictionary> top = getDictionaryEntry("ParentTree"))
        walkNumberTree(top,
                       [this](int32_t key, const shared_ptr<IPDFObject>& value) { m_entries.emplace(key, value); });
}

shared_ptr<IPDFObject> CParentTree::find(int32_t key) const {
    const auto found = m_entries.find(key);
    return found != m_entries.end() ? found->second : nullptr;
}

void CParentTree::openLastLeaf(int32_t firstKey) {
    shared_ptr<IPDFDictionary> top = getDictionaryEntry("ParentTree");
    if (!top) {
        top = IPDFDictionary::create(getFactory());
        setObject("ParentTree", getStore()->addObject(top));
    }
    setObject("Limits", nullptr, top);
    shared_ptr<IPDFArray> kids = getArrayEntry("Kids", top);
    const shared_ptr<IPDFArray> pairs = getArrayEntry("Nums", top);
    if (pairs && !kids) {
        if (pairs->getLength() % 2)
            pairs->remove(pairs->getLength() - 1);
        getStore()->markDirty(pairs);
        m_lastPairs = pairs;
        return;
    }
    if (!kids) {
        kids = IPDFArray::create(0);
        setObject("Kids", kids, top);
    }
    m_lastPairs = IPDFArray::create(0);
    m_lastLimits = IPDFArray::create({IPDFInteger::create(firstKey), IPDFInteger::create(firstKey)});
    const shared_ptr<IPDFDictionary> leaf = IPDFDictionary::create(getFactory());
    leaf->put("Limits", m_lastLimits);
    leaf->put("Nums", m_lastPairs);
    kids->append(getStore()->addObject(leaf));
    getStore()->markDirty(kids);
}

int32_t CParentTree::add(const shared_ptr<IPDFObject>& value) {
    // Pages may bear keys that the tree has lost, so the document's own counter counts, unless it is absurd.
    constexpr int32_t highestCounter = INT32_MAX / 2;
    const int32_t counter = getInteger("ParentTreeNextKey", 0);
    int64_t next = counter > 0 && counter <= highestCounter ? counter : 0;
    if (!m_entries.empty())
        next = std::max(next, int64_t(m_entries.rbegin()->first) + 1);
    if (next >= INT32_MAX)
        throwError(errInvalidPDFObject, "The parent tree has no key left");
    const auto key = int32_t(next);

    if (!m_lastPairs)
        openLastLeaf(key);
    m_lastPairs->append(IPDFInteger::create(key));
    m_lastPairs->append(value);
    if (m_lastLimits)
        m_lastLimits->set(1, IPDFInteger::create(key));
    m_entries.emplace(key, value);
    setInteger("ParentTreeNextKey", key + 1, 0);
    return key;
}

} // namespace DrunVexa

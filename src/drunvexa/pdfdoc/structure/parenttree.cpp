/*
 * The number tree is read once into a map, which answers find(). Each add() puts the new entry
 * into the map and also into a leaf of the stored tree, which the first add() opens and later ones
 * extend. Keys only grow, so appending keeps the leaf sorted.
 */
#include "drunvexa/pdfdoc/structure/parenttree.h"

using namespace DIZ;

namespace DrunVexa {

CParentTree::CParentTree(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store) {
    setFactoryAndStore(factory, store);
    // If a damaged tree repeats a key, the first value wins, since emplace() doesn't overwrite.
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
    // The root node of a number tree bears no /Limits.
    setObject("Limits", nullptr, top);
    shared_ptr<IPDFArray> kids = getArrayEntry("Kids", top);
    const shared_ptr<IPDFArray> pairs = getArrayEntry("Nums", top);
    // A root that holds the pairs itself is extended in place. m_lastLimits stays null, so add()
    // has no limits to update.
    if (pairs && !kids) {
        // An odd length leaves a key without a value at the end. In [0 a 1], an appended key 2
        // would be read as the value of 1.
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
    // In a tree with /Kids, a new leaf follows the existing ones, which stay untouched. Both
    // limits begin at the first key, and add() raises the upper one.
    m_lastPairs = IPDFArray::create(0);
    m_lastLimits = IPDFArray::create({IPDFInteger::create(firstKey), IPDFInteger::create(firstKey)});
    const shared_ptr<IPDFDictionary> leaf = IPDFDictionary::create(getFactory());
    leaf->put("Limits", m_lastLimits);
    leaf->put("Nums", m_lastPairs);
    kids->append(getStore()->addObject(leaf));
    getStore()->markDirty(kids);
}

// The entries that remain, highestKey included, move to a new root with a flat /Nums, which
// openLastLeaf() then extends in place.
void CParentTree::removeAbove(int32_t highestKey) {
    m_entries.erase(m_entries.upper_bound(highestKey), m_entries.end());
    const shared_ptr<IPDFArray> pairs = IPDFArray::create(0);
    for (const auto& [key, value] : m_entries) {
        pairs->append(IPDFInteger::create(key));
        pairs->append(value);
    }
    const shared_ptr<IPDFDictionary> top = IPDFDictionary::create(getFactory());
    top->put("Nums", pairs);
    setObject("ParentTree", getStore()->addObject(top));
}

int32_t CParentTree::add(const shared_ptr<IPDFObject>& value) {
    // Absurd keys come from damage, and would leave none for new entries.
    constexpr int32_t highestKey = INT32_MAX / 2;
    if (!m_lastPairs && !m_entries.empty() && m_entries.rbegin()->first > highestKey)
        removeAbove(highestKey);
    // Pages may bear keys that the tree has lost, so the document's own counter counts, too.
    const int32_t counter = getInteger("ParentTreeNextKey", 0);
    // A counter out of range is ignored. With a highest key of 7, a counter of 5 gives key 8, and
    // a counter of 12 gives 12.
    int32_t key = counter > 0 && counter <= highestKey ? counter : 0;
    if (!m_entries.empty())
        key = std::max(key, m_entries.rbegin()->first + 1);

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

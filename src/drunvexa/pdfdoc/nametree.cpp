// Trees of names and numbers: leaves hold pairs, other nodes kids; each but the root tells its smallest and largest
// key.
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"

#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Visits each node's array of pairs, before those of its kids. A node that lies below itself is visited once.
template<class F>
bool walkPairs(IPDFObjectStore& store, const shared_ptr<IPDFDictionary>& root, const char* pairsKey, F&& visit) {
    if (!root)
        throwError(errBadArguments);
    // Becomes false when a kid doesn't resolve to a dictionary. The walk still goes on with the
    // other kids, and a node met a second time doesn't count as missing.
    bool isWhole = true;
    std::set<const IPDFObject*> seen;
    std::vector<shared_ptr<IPDFDictionary>> nodes{root}; // the next is the last
    while (!nodes.empty()) {
        const shared_ptr<IPDFDictionary> node = std::move(nodes.back());
        nodes.pop_back();
        if (!seen.insert(node.get()).second)
            continue;
        if (const auto pairs = dynamicCast<IPDFArray>(resolveIn(store, node->get(pairsKey))))
            visit(pairs);
        const auto kids = dynamicCast<IPDFArray>(resolveIn(store, node->get("Kids")));
        // Kids are pushed from last to first because the stack hands out the last one first: for
        // kids A, B, C it pushes C, B, A, then takes A and everything below A before B. This keeps
        // the pairs in key order.
        for (uint32_t i = kids ? kids->getLength() : 0; i-- > 0;) {
            if (const shared_ptr<IPDFDictionary> kid = asDictionary(resolveIn(store, kids->get(i))))
                nodes.push_back(kid);
            else
                isWhole = false;
        }
    }
    return isWhole;
}

// Hands each pair to the visitor with key and value resolved. A last element without a partner is
// ignored: with five elements, the pairs start at 0 and 2, and element 4 is left out. The key may
// be null or of any type, so the visitor has to check it.
template<class F>
void walkTree(IPDFObjectStore& store, const shared_ptr<IPDFDictionary>& root, const char* pairsKey, F&& visit) {
    walkPairs(store, root, pairsKey, [&](const shared_ptr<IPDFArray>& pairs) {
        for (uint32_t i = 0; i + 1 < pairs->getLength(); i += 2) {
            shared_ptr<IPDFObject> value = resolveIn(store, pairs->get(i + 1));
            // A far reference into another store can't be resolved here and is passed on as it is.
            // A plain reference that leads nowhere stays null, and its pair is skipped.
            if (!value && pairs->getType(i + 1) == ePDFFarReference)
                value = pairs->get(i + 1);
            if (value)
                visit(resolveIn(store, pairs->get(i)), value);
        }
    });
}

// Carries out a single insertion: it goes down from the root to one leaf and moves limits outward
// on the way where the key lies beyond them. Nodes are never split or rebalanced.
class CNameTreeInserter {
public:
    // A value that is already a reference is used as it is. Any other becomes an indirect object
    // here, before the descent, so the leaf only has to store its reference.
    CNameTreeInserter(IEDLClassFactory* factory, IPDFObjectStore& store, const CEDLString& key,
                      const shared_ptr<IPDFObject>& value)
        : m_factory(factory), m_store(store), m_key(key),
          m_value(value->getType() == ePDFReference ? value : store.addObject(value)) {}

    void insert(shared_ptr<IPDFDictionary> node) {
        std::set<const IPDFObject*> seen;
        while (seen.insert(node.get()).second) {
            const auto kids = dynamicCast<IPDFArray>(resolveIn(m_store, node->get("Kids")));
            if (!kids)
                return insertIntoLeaf(*node);
            // The last kid that begins at or before the key.
            shared_ptr<IPDFDictionary> next;
            // The search runs backwards, so the first hit is the right one as long as the kids are
            // in order. With kids that begin at "b", "f" and "m", the key "h" goes to the one at
            // "f", even if that one ended at "g" so far.
            for (uint32_t i = kids->getLength(); i-- > 0 && !next;) {
                const shared_ptr<IPDFDictionary> kid = asDictionary(resolveIn(m_store, kids->get(i)));
                if (!kid)
                    continue;
                const shared_ptr<IPDFArray> limits = getLimits(*kid);
                // Without limits there is no telling whether the key belongs in this kid.
                if (!limits)
                    throwError(errUndefined);
                if (limitOf(*limits, 0) <= m_key)
                    next = kid;
            }
            // If a kid begins at or before the key, only the upper limit can be too small. If none
            // does, the key comes before all the kids and the lower limit has to move. The root
            // has no limits, so widen does nothing there.
            widen(*node, next ? 1 : 0);
            if (!next) {
                // The key is smaller than every kid's lower limit, so a new leaf with just this
                // pair goes in front. For kids that begin at "b" and "f", the key "a" gives a
                // first leaf with the limits "a" and "a".
                kids->insert(0, m_store.addObject(createLeaf()));
                return m_store.markDirty(kids);
            }
            node = next;
        }
        // Reached only when the kids lead back to a node already passed, where the descent would
        // never end.
        throwError(errUndefined);
    }

private:
    shared_ptr<IPDFString> keyString() const { return IPDFString::create(m_key); }

    // Returns null for the root, which needs none.
    shared_ptr<IPDFArray> getLimits(const IPDFDictionary& node) const {
        const auto limits = dynamicCast<IPDFArray>(resolveIn(m_store, node.get("Limits")));
        if (limits && limits->getLength() < 2)
            throwError(errUndefined);
        return limits;
    }
    // Returns the raw value, not the decoded text, because the key is compared in raw form too.
    CEDLString limitOf(const IPDFArray& limits, uint32_t index) const {
        const auto limit = dynamicCast<IPDFString>(resolveIn(m_store, limits.get(index)));
        if (!limit)
            throwError(errUndefined);
        return limit->getValue();
    }
    // The index is 0 for the lower limit, and 1 for the upper one.
    void widen(const IPDFDictionary& node, uint32_t index) {
        const shared_ptr<IPDFArray> limits = getLimits(node);
        // Limits only move outward. With limits "c" and "k", index 1 and the key "m", the upper
        // limit becomes "m"; with the key "e" nothing is changed or marked.
        if (!limits || (index ? limitOf(*limits, 1) >= m_key : limitOf(*limits, 0) <= m_key))
            return;
        limits->set(index, keyString());
        m_store.markDirty(limits);
    }
    shared_ptr<IPDFDictionary> createLeaf() {
        const shared_ptr<IPDFDictionary> leaf = IPDFDictionary::create(m_factory);
        leaf->put("Limits", m_store.addObject(IPDFArray::create({keyString(), keyString()})));
        leaf->put("Names", m_store.addObject(IPDFArray::create({keyString(), m_value})));
        return leaf;
    }
    // Scans the pairs from the end. With the keys a, c, f at 0, 2, 4 and the new key d, it passes
    // f, stops at c with i = 4, and inserts the pair at 4, before f. An element without a partner
    // at the end is not looked at.
    void insertIntoLeaf(const IPDFDictionary& leaf) {
        const auto names = dynamicCast<IPDFArray>(resolveIn(m_store, leaf.get("Names")));
        if (!names)
            throwError(errUndefined);
        uint32_t index = 0; // behind the last smaller key
        for (uint32_t i = names->getLength() / 2 * 2; i > 0; i -= 2) {
            const auto key = dynamicCast<IPDFString>(resolveIn(m_store, names->get(i - 2)));
            if (!key)
                throwError(errUndefined);
            if (key->getValue() == m_key) {
                // An equal key keeps its place and only its value changes, so the limits need no
                // update.
                names->set(i - 1, m_value);
                return m_store.markDirty(names);
            }
            if (key->getValue() < m_key) {
                index = i;
                break;
            }
        }
        names->insert(index, keyString());
        names->insert(index + 1, m_value);
        m_store.markDirty(names);
        // A key with a smaller one before it can only lie beyond the upper limit.
        widen(leaf, index ? 1 : 0);
    }

    IEDLClassFactory* const m_factory;
    IPDFObjectStore& m_store;
    const CEDLString m_key;
    const shared_ptr<IPDFObject> m_value; // a reference
};

} // namespace

// The lock is held while the callback runs. Keys are passed as raw strings, and pairs whose key
// isn't a string are skipped.
void CObjectStoreDictImplementation::walkNameTree(const shared_ptr<IPDFDictionary>& node,
                                                  const NameCallback& callback) const {
    CEDLLock lock(m_lock);
    walkTree(*getStore(), node, "Names", [&](const shared_ptr<IPDFObject>& key, const shared_ptr<IPDFObject>& value) {
        if (const auto name = dynamicCast<IPDFString>(key))
            callback(name->getValue(), value);
    });
}

// Only integer keys count; a pair whose key is a real number is skipped.
void CObjectStoreDictImplementation::walkNumberTree(const shared_ptr<IPDFDictionary>& node,
                                                    const NumberCallback& callback) const {
    CEDLLock lock(m_lock);
    walkTree(*getStore(), node, "Nums", [&](const shared_ptr<IPDFObject>& key, const shared_ptr<IPDFObject>& value) {
        if (const auto number = dynamicCast<IPDFInteger>(key))
            callback(number->getValue(), value);
    });
}

void CObjectStoreDictImplementation::numberNameTreeValues(const shared_ptr<IPDFDictionary>& node) {
    CEDLLock lock(m_lock);
    IPDFObjectStore& store = *getStore();
    walkPairs(store, node, "Names", [&store](const shared_ptr<IPDFArray>& pairs) {
        for (uint32_t i = 1; i < pairs->getLength(); i += 2) {
            // The type is that of the element itself, not of what it refers to, so values that are
            // already references stay untouched and a second run changes nothing.
            if (pairs->getType(i) != ePDFDictionary)
                continue;
            pairs->set(i, store.addObject(pairs->get(i)));
            store.markDirty(pairs);
        }
    });
}

bool filterNameTree(IPDFObjectStore& store, const shared_ptr<IPDFDictionary>& root, const NameTreeFilter& isWanted) {
    return walkPairs(store, root, "Names", [&](const shared_ptr<IPDFArray>& pairs) {
        // Going backwards keeps the positions of the pairs still to be judged valid after a
        // removal.
        for (uint32_t i = pairs->getLength() / 2 * 2; i > 0; i -= 2) {
            // What lies in another store isn't judged.
            if (pairs->getType(i - 1) == ePDFFarReference ||
                isWanted(resolveIn(store, pairs->get(i - 2)), resolveIn(store, pairs->get(i - 1))))
                continue;
            // The value goes first, since removing the key would shift it down by one.
            pairs->remove(i - 1);
            pairs->remove(i - 2);
        }
    });
}

void CObjectStoreDictImplementation::insertNameTreeEntry(const shared_ptr<IPDFDictionary>& node, const CEDLString& key,
                                                         const shared_ptr<IPDFObject>& value) {
    // The inserter asks the value for its type at once, so null has to be stopped here.
    if (!node || !value)
        throwError(errBadArguments);
    // The lock covers the constructor as well, which may already add the value to the store.
    CEDLLock lock(m_lock);
    CNameTreeInserter(getFactory(), *getStore(), key, value).insert(node);
}

} // namespace DrunVexa

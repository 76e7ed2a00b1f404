// This is the base of every object that stands for one dictionary of a PDF document, such as a layer, a form field or
// an annotation.
#pragma once

#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/edllock.h"

#include <functional>
#include <vector>

namespace DIZ {
class IDOMColor;
class IEDLTime;
} // namespace DIZ

namespace DrunVexa {

// The object has a store of its own, whose root is its dictionary. Links between objects are far references into each
// other's stores. Every accessor holds the lock while it runs, and so do the operations of derived classes.
//
// Where a dictionary can be passed, null stands for the object's own. Any other dictionary must lie in the same store.
class CObjectStoreDictImplementation {
public:
    virtual ~CObjectStoreDictImplementation() = default;

    // One of these two is called once, before anything else. The first requires a store.
    void setFactoryAndStore(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);
    // If the store is null, this makes one whose root is an empty dictionary.
    void setFactoryAndOptionalStore(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);

    shared_ptr<IPDFDictionary> getDictionary() const;
    shared_ptr<IPDFFarReference> getRootReference() const;

    // The setters mark an object as changed, so that an incremental update writes it. Setting the value that is already
    // there marks nothing, except in setTextString.
    void removeKey(const CEDLString& key);
    // These three remove the entry when the value equals the default.
    void setNameEntry(const CEDLString& key, const CEDLString& value, const CEDLString& defaultValue,
                      const shared_ptr<IPDFDictionary>& dictionary = nullptr);
    void setBoolean(const CEDLString& key, bool value, bool defaultValue,
                    const shared_ptr<IPDFDictionary>& dictionary = nullptr);
    void setInteger(const CEDLString& key, int32_t value, int32_t defaultValue,
                    const shared_ptr<IPDFDictionary>& dictionary = nullptr);
    void setTextString(const CEDLString& key, const CEDLString& text,
                       const shared_ptr<IPDFDictionary>& dictionary = nullptr);
    void setObject(const CEDLString& key, const shared_ptr<IPDFObject>& object,
                   const shared_ptr<IPDFDictionary>& dictionary = nullptr);
    // If another store is given, the array is written into that store's root. With force it is written even if it
    // equals the stored one.
    void setArray(const CEDLString& key, const std::vector<shared_ptr<IPDFObject>>& elements,
                  const shared_ptr<IPDFObjectStore>& store = nullptr,
                  const shared_ptr<IPDFDictionary>& dictionary = nullptr, bool force = false);
    // Puts a far reference to the child store's root under the key. A null child removes the entry.
    void setChildReference(const CEDLString& key, const shared_ptr<IPDFObjectStore>& child,
                           const shared_ptr<IPDFObjectStore>& store = nullptr,
                           const shared_ptr<IPDFDictionary>& dictionary = nullptr);

    // The colour must be in a device space. A null colour removes the entry.
    void setColorEntry(const CEDLString& key, const shared_ptr<DIZ::IDOMColor>& color);
    void setDateEntry(const CEDLString& key, const shared_ptr<DIZ::IEDLTime>& time);
    // Stores the array as an indirect object; an array that is already there keeps its number. A null or empty array
    // removes the entry.
    void setNumberedArray(const CEDLString& key, const shared_ptr<IPDFArray>& array);

    // The getters follow references. An entry of the wrong type counts as absent, and gives the default, an empty text
    // or null.
    shared_ptr<IPDFObject> getObject(const CEDLString& key,
                                     const shared_ptr<IPDFDictionary>& dictionary = nullptr) const;
    CEDLString getTextString(const CEDLString& key, const shared_ptr<IPDFDictionary>& dictionary = nullptr) const;
    CEDLString getNameEntry(const CEDLString& key, const CEDLString& defaultValue = {},
                            const shared_ptr<IPDFDictionary>& dictionary = nullptr) const;
    bool getBoolean(const CEDLString& key, bool defaultValue,
                    const shared_ptr<IPDFDictionary>& dictionary = nullptr) const;
    int32_t getInteger(const CEDLString& key, int32_t defaultValue,
                       const shared_ptr<IPDFDictionary>& dictionary = nullptr) const;
    shared_ptr<IPDFDictionary> getDictionaryEntry(const CEDLString& key,
                                                  const shared_ptr<IPDFDictionary>& dictionary = nullptr) const;
    shared_ptr<IPDFArray> getArrayEntry(const CEDLString& key,
                                        const shared_ptr<IPDFDictionary>& dictionary = nullptr) const;
    shared_ptr<DIZ::IDOMColor> getColorEntry(const CEDLString& key) const;
    shared_ptr<DIZ::IEDLTime> getDateEntry(const CEDLString& key) const;

    // These walk a name tree or a number tree, and report every pair once, in order. Values are resolved, except for
    // links into other stores. Malformed entries are skipped.
    using NameCallback = std::function<void(const CEDLString& key, const shared_ptr<IPDFObject>& value)>;
    using NumberCallback = std::function<void(int32_t key, const shared_ptr<IPDFObject>& value)>;
    void walkNameTree(const shared_ptr<IPDFDictionary>& node, const NameCallback& callback) const;
    void walkNumberTree(const shared_ptr<IPDFDictionary>& node, const NumberCallback& callback) const;
    // Turns the dictionaries that stand in the tree itself into indirect objects, so that others can refer to them.
    void numberNameTreeValues(const shared_ptr<IPDFDictionary>& node);
    // Inserts the pair in key order, or replaces the value of an equal key. The value becomes an indirect object.
    void insertNameTreeEntry(const shared_ptr<IPDFDictionary>& node, const CEDLString& key,
                             const shared_ptr<IPDFObject>& value);

protected:
    // Returns null for a reference that leads nowhere.
    shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) const;
    std::function<shared_ptr<IPDFObject>(const shared_ptr<IPDFObject>&)> getResolver() const;
    void markDirty(const shared_ptr<IPDFDictionary>& dictionary);
    // It throws errUndefined before a store has been set.
    const shared_ptr<IPDFObjectStore>& getStore() const;
    shared_ptr<IPDFObjectStore> copyStore() const { return getStore()->clone(); }
    DIZ::IEDLClassFactory* getFactory() const { return m_factory; }

    mutable DIZ::CEDLCriticalSection m_lock;

private:
    shared_ptr<IPDFDictionary> dictionaryOr(const shared_ptr<IPDFDictionary>& dictionary) const {
        return dictionary ? dictionary : getDictionary();
    }
    void removeEntry(const CEDLString& key, const shared_ptr<IPDFDictionary>& dictionary);

    // The factory is not owned: the SDK's root object outlives its documents.
    DIZ::IEDLClassFactory* m_factory = nullptr;
    shared_ptr<IPDFObjectStore> m_store;
};

// Returns the object that a reference names, or null if the store doesn't hold it. Any other object is returned as it
// is.
shared_ptr<IPDFObject> resolveIn(IPDFObjectStore& store, const shared_ptr<IPDFObject>& object);
// Removes the pairs of a name tree that the filter doesn't want. It gets both objects resolved. Every node keeps its
// limits. Returns false if a node of the tree is missing.
using NameTreeFilter = std::function<bool(const shared_ptr<IPDFObject>& key, const shared_ptr<IPDFObject>& value)>;
bool filterNameTree(IPDFObjectStore& store, const shared_ptr<IPDFDictionary>& root, const NameTreeFilter& isWanted);
// Returns the object if it is a dictionary or a stream, and null otherwise.
shared_ptr<IPDFDictionary> asDictionary(const shared_ptr<IPDFObject>& object);

} // namespace DrunVexa

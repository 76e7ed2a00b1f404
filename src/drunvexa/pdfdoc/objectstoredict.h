// The base of everything that stands for one dictionary of a PDF document: layers, labels, form fields, annotations ...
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

// The object has a store of its own, whose root is the dictionary; links between objects are far references into each
// other's stores. What reads or writes takes the lock for its whole run; derived classes hold it for theirs.
//
// Where a dictionary can be passed, null stands for the object's own. Another one must lie in the same store.
class CObjectStoreDictImplementation {
public:
    virtual ~CObjectStoreDictImplementation() = default;

    // Once, before anything else. Both are required.
    void setFactoryAndStore(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);
    // With a new store, whose root is an empty dictionary, when there is none.
    void setFactoryAndOptionalStore(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);

    shared_ptr<IPDFDictionary> getDictionary() const;
    shared_ptr<IPDFFarReference> getRootReference() const;

    // Unchanged values leave the marks of what is to be written as they were, except for setTextString.
    void removeKey(const CEDLString& key);
    // The entry is taken away when the value is the default.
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
    // Into another store, when one is given: then with its root.
    void setArray(const CEDLString& key, const std::vector<shared_ptr<IPDFObject>>& elements,
                  const shared_ptr<IPDFObjectStore>& store = nullptr,
                  const shared_ptr<IPDFDictionary>& dictionary = nullptr, bool force = false);
    // The root of another object's store under the key; null takes the entry away.
    void setChildReference(const CEDLString& key, const shared_ptr<IPDFObjectStore>& child,
                           const shared_ptr<IPDFObjectStore>& store = nullptr,
                           const shared_ptr<IPDFDictionary>& dictionary = nullptr);

    // A device colour; null takes the entry away.
    void setColorEntry(const CEDLString& key, const shared_ptr<DIZ::IDOMColor>& color);
    void setDateEntry(const CEDLString& key, const shared_ptr<DIZ::IEDLTime>& time);
    // As an object of its own; the array that is there already keeps its number. Null or empty takes the entry away.
    void setNumberedArray(const CEDLString& key, const shared_ptr<IPDFArray>& array);

    // References are followed. What is of another kind counts as absent.
    shared_ptr<IPDFObject> getObject(const CEDLString& key,
                                     const shared_ptr<IPDFDictionary>& dictionary = nullptr) const; // or null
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

    // Trees of names and numbers below a node: every pair once, in order. Values are resolved, but for links into other
    // stores; what is malformed is passed over.
    using NameCallback = std::function<void(const CEDLString& key, const shared_ptr<IPDFObject>& value)>;
    using NumberCallback = std::function<void(int32_t key, const shared_ptr<IPDFObject>& value)>;
    void walkNameTree(const shared_ptr<IPDFDictionary>& node, const NameCallback& callback) const;
    void walkNumberTree(const shared_ptr<IPDFDictionary>& node, const NumberCallback& callback) const;
    // Replaces the value of an equal key. The value becomes a numbered object.
    void insertNameTreeEntry(const shared_ptr<IPDFDictionary>& node, const CEDLString& key,
                             const shared_ptr<IPDFObject>& value);

protected:
    // Null for a reference that leads nowhere.
    shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) const;
    std::function<shared_ptr<IPDFObject>(const shared_ptr<IPDFObject>&)> getResolver() const;
    void markDirty(const shared_ptr<IPDFDictionary>& dictionary); // null: the object's own
    const shared_ptr<IPDFObjectStore>& getStore() const;          // throws when there is none
    shared_ptr<IPDFObjectStore> copyStore() const { return getStore()->clone(); }
    DIZ::IEDLClassFactory* getFactory() const { return m_factory; }

    mutable DIZ::CEDLCriticalSection m_lock;

private:
    shared_ptr<IPDFDictionary> dictionaryOr(const shared_ptr<IPDFDictionary>& dictionary) const {
        return dictionary ? dictionary : getDictionary();
    }
    void removeEntry(const CEDLString& key, const shared_ptr<IPDFDictionary>& dictionary);

    DIZ::IEDLClassFactory* m_factory = nullptr; // not owned: the root outlives its documents
    shared_ptr<IPDFObjectStore> m_store;
};

// The object behind a reference when its store has it, else null; anything else as it is.
shared_ptr<IPDFObject> resolveIn(IPDFObjectStore& store, const shared_ptr<IPDFObject>& object);
// A dictionary, a stream's dictionary, or null.
shared_ptr<IPDFDictionary> asDictionary(const shared_ptr<IPDFObject>& object);

} // namespace DrunVexa

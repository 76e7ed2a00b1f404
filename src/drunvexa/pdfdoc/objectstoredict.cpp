/*
 * Reads and writes the entries of a dictionary in an object store, by default the root of the
 * object's own store. The typed getters go through getObject, which looks up the key and resolves
 * it, and then cast the result. The setters for names, booleans and integers pass their object to
 * setObject, which writes and marks only on a difference; arrays and links to other stores have
 * comparisons of their own. A store must be set first, as getStore throws without one. Methods
 * call each other with the lock held, so it has to let the same thread enter again.
 */
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "drunvexa/pdfdoc/annotations/annotationvalues.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edltime.h"
#include "controller/uniqueid.h"

using namespace DIZ;

namespace DrunVexa {

shared_ptr<IPDFDictionary> asDictionary(const shared_ptr<IPDFObject>& object) {
    return dynamicCast<IPDFDictionary>(object);
}

shared_ptr<IPDFObject> resolveIn(IPDFObjectStore& store, const shared_ptr<IPDFObject>& object) {
    if (!object || (object->getType() != ePDFReference && object->getType() != ePDFFarReference))
        return object;
    // A far reference into another store gives null as well, so code that needs the link itself
    // must read the entry unresolved.
    return store.hasObject(object) ? store.resolve(object) : shared_ptr<IPDFObject>();
}

// Entries go into the given dictionary, or else into the root of the store.
static shared_ptr<IPDFDictionary> holderIn(IPDFObjectStore& store, const shared_ptr<IPDFDictionary>& dictionary) {
    const shared_ptr<IPDFDictionary> holder = dictionary ? dictionary : asDictionary(store.getRoot());
    if (!holder)
        throwError(errUndefined);
    return holder;
}
// Takes the same argument as holderIn, not its result: null has to remain null here to mean the
// root.
static void markHolderDirty(IPDFObjectStore& store, const shared_ptr<IPDFDictionary>& dictionary) {
    if (dictionary)
        store.markDirty(dictionary);
    else
        store.markRootDirty();
}

void CObjectStoreDictImplementation::setFactoryAndStore(IEDLClassFactory* factory,
                                                        const shared_ptr<IPDFObjectStore>& store) {
    if (!factory || !store)
        throwError(errBadArguments);
    m_factory = factory;
    m_store = store;
}

void CObjectStoreDictImplementation::setFactoryAndOptionalStore(IEDLClassFactory* factory,
                                                                const shared_ptr<IPDFObjectStore>& store) {
    // Checked here already, because the factory may be needed to make the store before
    // setFactoryAndStore can test it.
    if (!factory)
        throwError(errBadArguments);
    setFactoryAndStore(factory, store ? store : IPDFObjectStore::createWithRoot(factory));
}

const shared_ptr<IPDFObjectStore>& CObjectStoreDictImplementation::getStore() const {
    if (!m_store)
        throwError(errUndefined);
    return m_store;
}

// Throws if the root is no dictionary, so callers can use the result without testing for null.
shared_ptr<IPDFDictionary> CObjectStoreDictImplementation::getDictionary() const {
    CEDLLock lock(m_lock);
    shared_ptr<IPDFDictionary> dictionary = asDictionary(getStore()->getRoot());
    if (!dictionary)
        throwError(errUndefined);
    return dictionary;
}

shared_ptr<IPDFFarReference> CObjectStoreDictImplementation::getRootReference() const {
    CEDLLock lock(m_lock);
    return getStore()->getRootReference();
}

shared_ptr<IPDFObject> CObjectStoreDictImplementation::resolve(const shared_ptr<IPDFObject>& object) const {
    return resolveIn(*getStore(), object);
}

// The function refers to this object, so it must not be kept longer than the object lives.
PDFResolver CObjectStoreDictImplementation::getResolver() const {
    return [this](const shared_ptr<IPDFObject>& object) { return resolve(object); };
}

void CObjectStoreDictImplementation::markDirty(const shared_ptr<IPDFDictionary>& dictionary) {
    markHolderDirty(*getStore(), dictionary);
}

// Takes no lock, as removeKey and setObject already hold it. The entry is tested unresolved, so a
// reference that leads nowhere is removed too.
void CObjectStoreDictImplementation::removeEntry(const CEDLString& key, const shared_ptr<IPDFDictionary>& dictionary) {
    const shared_ptr<IPDFDictionary> target = dictionaryOr(dictionary);
    if (!target->get(key))
        return;
    target->remove(key);
    // Passes the argument rather than the target, so that null still means the root.
    markDirty(dictionary);
}

void CObjectStoreDictImplementation::removeKey(const CEDLString& key) {
    CEDLLock lock(m_lock);
    removeEntry(key, nullptr);
}

void CObjectStoreDictImplementation::setNameEntry(const CEDLString& key, const CEDLString& value,
                                                  const CEDLString& defaultValue,
                                                  const shared_ptr<IPDFDictionary>& dictionary) {
    // A null object tells setObject to remove the entry.
    setObject(key, value == defaultValue ? nullptr : IPDFName::create(m_factory, value), dictionary);
}

void CObjectStoreDictImplementation::setBoolean(const CEDLString& key, bool value, bool defaultValue,
                                                const shared_ptr<IPDFDictionary>& dictionary) {
    setObject(key, value == defaultValue ? nullptr : IPDFBoolean::create(value), dictionary);
}

// Leaving out the default works only if the reader assumes the same one: setInteger with value 0
// and default 0 removes the entry, and getInteger then gives 0 only when its own default is 0.
void CObjectStoreDictImplementation::setInteger(const CEDLString& key, int32_t value, int32_t defaultValue,
                                                const shared_ptr<IPDFDictionary>& dictionary) {
    setObject(key, value == defaultValue ? nullptr : IPDFInteger::create(value), dictionary);
}

// An empty text is stored as an empty string; it doesn't remove the entry.
void CObjectStoreDictImplementation::setTextString(const CEDLString& key, const CEDLString& text,
                                                   const shared_ptr<IPDFDictionary>& dictionary) {
    CEDLLock lock(m_lock);
    const shared_ptr<IPDFString> string = IPDFString::createTextString(text);
    markDirty(dictionary);
    dictionaryOr(dictionary)->put(key, string);
}

void CObjectStoreDictImplementation::setObject(const CEDLString& key, const shared_ptr<IPDFObject>& object,
                                               const shared_ptr<IPDFDictionary>& dictionary) {
    CEDLLock lock(m_lock);
    if (!object)
        return removeEntry(key, dictionary);
    const shared_ptr<IPDFObject> stored = getObject(key, dictionary);
    // The stored object is compared after resolving, so a reference to an equal value is left in
    // place. An object that was changed in place and is passed again equals itself: nothing is
    // marked, and the caller has to mark it.
    if (stored && stored->getType() == object->getType() && stored->hash() == object->hash())
        return;
    // This replaces the entry alone. If it was a reference, the object it named stays unchanged
    // for others that refer to it.
    dictionaryOr(dictionary)->put(key, object);
    markDirty(dictionary);
}

// The elements must not be null, as their hashes are read. A given dictionary has to lie in the
// store that is written to, which is the object's own if none is passed.
void CObjectStoreDictImplementation::setArray(const CEDLString& key,
                                              const std::vector<shared_ptr<IPDFObject>>& elements,
                                              const shared_ptr<IPDFObjectStore>& store,
                                              const shared_ptr<IPDFDictionary>& dictionary, bool force) {
    if (key.empty())
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    IPDFObjectStore& target = store ? *store : *getStore();
    const shared_ptr<IPDFDictionary> holder = holderIn(target, dictionary);
    // References have their numbers in their hashes.
    const shared_ptr<IPDFArray> stored = dynamicCast<IPDFArray>(resolveIn(target, holder->get(key)));
    // The length is compared first, so the loop can't read past the end of the stored array.
    // Elements are compared unresolved and in order: the same references in another order count as
    // a change.
    bool changed = force || !stored || stored->getLength() != elements.size();
    for (uint32_t i = 0; !changed && i < elements.size(); ++i)
        changed = stored->get(i)->hash() != elements[i]->hash();
    if (!changed)
        return;
    // A new array is built instead of changing the stored one, which other entries may refer to.
    const shared_ptr<IPDFArray> array = IPDFArray::create(uint32_t(elements.size()));
    for (uint32_t i = 0; i < elements.size(); ++i)
        array->set(i, elements[i]);
    holder->put(key, array);
    markHolderDirty(target, dictionary);
}

void CObjectStoreDictImplementation::setChildReference(const CEDLString& key, const shared_ptr<IPDFObjectStore>& child,
                                                       const shared_ptr<IPDFObjectStore>& store,
                                                       const shared_ptr<IPDFDictionary>& dictionary) {
    if (key.empty())
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    IPDFObjectStore& target = store ? *store : *getStore();
    const shared_ptr<IPDFDictionary> holder = holderIn(target, dictionary);
    // Read unresolved, because resolving a far reference into the child's store would give null
    // and hide the link.
    const shared_ptr<IPDFObject> stored = holder->get(key);
    bool changed;
    if (child) {
        const shared_ptr<IPDFFarReference> root = child->getRootReference();
        const shared_ptr<IPDFFarReference> link = dynamicCast<IPDFFarReference>(stored);
        if (link && link->getValue() == root->getValue()) {
            // The link is already right, so the holder is marked only if the child's own root has
            // changed. A new or different link always marks it.
            changed = static_cast<CObjectStore&>(*child).isRootDirty();
        } else {
            holder->put(key, root);
            changed = true;
        }
    } else {
        // Without a child, the holder is marked only if there was an entry to remove.
        changed = bool(stored);
        if (changed)
            holder->remove(key);
    }
    if (!changed)
        return;
    markHolderDirty(target, dictionary);
}

void CObjectStoreDictImplementation::setColorEntry(const CEDLString& key, const shared_ptr<IDOMColor>& color) {
    setObject(key, color ? makeColorArray(*color) : nullptr);
}

void CObjectStoreDictImplementation::setDateEntry(const CEDLString& key, const shared_ptr<IEDLTime>& time) {
    if (!time)
        throwError(errBadArguments);
    const CEDLString text = time->toPDFString(true);
    // An empty text means the time couldn't be written as a date, and must not end up in the
    // document.
    if (text.empty())
        throwError(errUndefined);
    setTextString(key, text);
}

void CObjectStoreDictImplementation::setNumberedArray(const CEDLString& key, const shared_ptr<IPDFArray>& array) {
    CEDLLock lock(m_lock);
    if (!array || array->getLength() == 0)
        return removeKey(key);
    // This compares identity, not content. The array that is already stored, perhaps changed in
    // place by the caller, keeps its number and is marked itself. Any other array, even one with
    // equal content, is added as a new object.
    if (getArrayEntry(key) == array)
        m_store->markDirty(array);
    else
        getDictionary()->put(key, m_store->addObject(array));
    // The dictionary is marked in both cases, which also covers an array that stands directly in
    // it.
    markDirty(nullptr);
}

shared_ptr<IDOMColor> CObjectStoreDictImplementation::getColorEntry(const CEDLString& key) const {
    CEDLLock lock(m_lock);
    return readColor(m_factory, getObject(key), getResolver());
}

// Gives null if the text can't be read as a date. No lock is taken here, since getTextString has
// its own and the rest works on local objects.
shared_ptr<IEDLTime> CObjectStoreDictImplementation::getDateEntry(const CEDLString& key) const {
    const CEDLString text = getTextString(key);
    const auto time = createInstance<IEDLTime>(m_factory, IEDLTime::classID);
    if (!time)
        throwError(errOutOfMemory);
    return time->fromPDFFile(text) ? time : nullptr;
}

// The lock spans both lookup and resolving. A link to another object's store gives null here, just
// like a missing entry.
shared_ptr<IPDFObject> CObjectStoreDictImplementation::getObject(const CEDLString& key,
                                                                 const shared_ptr<IPDFDictionary>& dictionary) const {
    CEDLLock lock(m_lock);
    return resolve(dictionaryOr(dictionary)->get(key));
}

// An absent entry and an empty string can't be told apart by the result.
CEDLString CObjectStoreDictImplementation::getTextString(const CEDLString& key,
                                                         const shared_ptr<IPDFDictionary>& dictionary) const {
    const shared_ptr<IPDFString> string = dynamicCast<IPDFString>(getObject(key, dictionary));
    return string ? string->getTextString() : CEDLString();
}

CEDLString CObjectStoreDictImplementation::getNameEntry(const CEDLString& key, const CEDLString& defaultValue,
                                                        const shared_ptr<IPDFDictionary>& dictionary) const {
    const shared_ptr<IPDFName> name = dynamicCast<IPDFName>(getObject(key, dictionary));
    return name ? name->getValue() : defaultValue;
}

bool CObjectStoreDictImplementation::getBoolean(const CEDLString& key, bool defaultValue,
                                                const shared_ptr<IPDFDictionary>& dictionary) const {
    const shared_ptr<IPDFBoolean> value = dynamicCast<IPDFBoolean>(getObject(key, dictionary));
    return value ? value->getValue() : defaultValue;
}

int32_t CObjectStoreDictImplementation::getInteger(const CEDLString& key, int32_t defaultValue,
                                                   const shared_ptr<IPDFDictionary>& dictionary) const {
    const shared_ptr<IPDFObject> value = getObject(key, dictionary);
    int32_t integer; // some writers have only real numbers
    // The integer has no initial value, so it is read only after getInt has reported success.
    return value && value->getInt(integer) ? integer : defaultValue;
}

shared_ptr<IPDFDictionary>
CObjectStoreDictImplementation::getDictionaryEntry(const CEDLString& key,
                                                   const shared_ptr<IPDFDictionary>& dictionary) const {
    return asDictionary(getObject(key, dictionary));
}

// After changing the returned array in place, pass it to setNumberedArray, which recognises it by
// identity and marks it.
shared_ptr<IPDFArray>
CObjectStoreDictImplementation::getArrayEntry(const CEDLString& key,
                                              const shared_ptr<IPDFDictionary>& dictionary) const {
    return dynamicCast<IPDFArray>(getObject(key, dictionary));
}

} // namespace DrunVexa

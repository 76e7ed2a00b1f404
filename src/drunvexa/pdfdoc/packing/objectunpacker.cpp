/*
 * Copies parts of a PDF object graph into stores, and reads output intents straight into model
 * objects. A copy starts in unpackObject or unpackAsRoot and runs through the queue in copyTree,
 * where copyArray and copyDictionary handle one level each and unpackReference decides what stands
 * for a reference: the same number, a far reference, or a new copy. m_storeOfCopy is shared by all
 * of these and must name a store before the object's content is copied, or cycles would not end.
 * Objects that belong in another store wait in m_pendingRoots until the tree that led to them is
 * done.
 */
#include "drunvexa/pdfdoc/packing/objectunpacker.h"

#include "drunvexa/annotation.h"
#include "drunvexa/attachedfiles.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/outputintent.h"
#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/attempt.h"
#include "controller/hostservices.h"
#include "dom/resources/domiccprofile.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Simple objects never change, so the copy shares them.
bool isSimple(ePDFObjectType type) {
    // A reference is not simple, because what stands for it in the copy depends on the store that
    // receives it. Null counts as simple.
    return type != ePDFArray && type != ePDFDictionary && type != ePDFStream && type != ePDFReference;
}

// The cast is not checked, so each store that is passed in must really be a CObjectStore. The code
// needs it for addReference and for setRoot with a chosen number.
CObjectStore& own(const shared_ptr<IPDFObjectStore>& store) { return static_cast<CObjectStore&>(*store); }

} // namespace

bool isAnnotation(IPdfObjectSource& source, const IPDFDictionary& dictionary) {
    // Some writers call a field a widget, too, though its widgets are its kids.
    if (dictionary.get("Kids") && !dictionary.get("Rect"))
        return false;
    // A /Type name decides alone: a dictionary with another type is no annotation, even if its
    // /Subtype is that of one.
    if (const auto type = source.get<IPDFName>(dictionary, "Type"))
        return type->getValue() == "Annot";
    // Without a /Type, only a subtype that maps to a known kind of annotation counts, since other
    // dictionaries have a /Subtype too.
    const auto subtype = source.get<IPDFName>(dictionary, "Subtype");
    return subtype && annotationTypeFromSubtype(subtype->getValue()) != IAnnotation::eOther;
}

// An object that is waiting to be copied.
struct CObjectStoreUnpackerCommon::CItem {
    shared_ptr<IPDFObject> object;
    // This matters only if the object is itself a reference. For the values inside a container,
    // the container's descriptor decides anew.
    bool independent = false;
    // Null means that there are no rules, so the values inside are not copied independently.
    const Descriptor* descriptor = nullptr;
    // The copy goes into an array, into a dictionary, or under a reference in the store. The first item has no such
    // place: its copy is the result.
    shared_ptr<IPDFArray> array = {};
    uint32_t index = 0;
    shared_ptr<IPDFDictionary> dictionary = {};
    shared_ptr<IPDFName> key = {};
    // The store already has an object under this number, usually the null placeholder, and the
    // finished copy replaces it.
    shared_ptr<IPDFReference> reference = {};
};

CObjectStoreUnpackerCommon::CObjectStoreUnpackerCommon(const shared_ptr<IDrunVexa>& root,
                                                       const shared_ptr<IAbort>& abort,
                                                       const shared_ptr<IPdfObjectSource>& source,
                                                       int64_t documentIdentity)
    : m_root(root), m_abort(abort), m_source(source), m_documentIdentity(documentIdentity) {
    if (!root)
        throwError(errBadArguments);
}
CObjectStoreUnpackerCommon::~CObjectStoreUnpackerCommon() = default;

// This is called for each item and each reference, so a large copy stops soon. The exception
// passes through the copying code, and the store may then still hold placeholders.
void CObjectStoreUnpackerCommon::checkAbort() const {
    if (m_abort && m_abort->isAborted())
        throwError(errAborted);
}

shared_ptr<IPDFObjectStore> CObjectStoreUnpackerCommon::createStore() const {
    return IPDFObjectStore::create(m_root.get(), m_documentIdentity);
}
shared_ptr<IPDFDictionary> CObjectStoreUnpackerCommon::createDictionary() const {
    return IPDFDictionary::create(m_root.get());
}

// The copy keeps the document's number, so references inside the same store need no translation.
void CObjectStoreUnpackerCommon::enter(const shared_ptr<IPDFReference>& reference, const shared_ptr<IPDFObject>& object,
                                       const shared_ptr<IPDFObjectStore>& store) {
    shared_ptr<IPDFReference> number = reference;
    // The number is registered only once, but setObject replaces what stood there, such as the
    // empty dictionary of createRoot.
    if (!store->hasObject(reference))
        own(store).addReference(number);
    store->setObject(object, reference, false);
    // The last store that is entered wins: later references from other stores lead to this copy.
    m_storeOfCopy[keyOf(reference->getValue())] = store;
}

shared_ptr<IPDFDictionary> CObjectStoreUnpackerCommon::createRoot(const shared_ptr<IPDFObjectStore>& store,
                                                                  const shared_ptr<IPDFObject>& value) {
    const shared_ptr<IPDFDictionary> dictionary = createDictionary();
    const auto reference = dynamicCast<IPDFReference>(value);
    // The dictionary is stored under its number before it has content, so objects that refer back
    // to the root find it. A direct value has no number that anything could refer to, and gets a
    // new one below.
    if (reference)
        enter(reference, dictionary, store);
    own(store).setRoot(dictionary, reference ? reference : store->newReference());
    return dictionary;
}

// There are three results: null if nothing is noted, the plain reference if the target has the
// copy, and a far reference if another store has it.
shared_ptr<IPDFObject> CObjectStoreUnpackerCommon::findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                                                    const shared_ptr<IPDFObjectStore>& target) {
    const auto found = m_storeOfCopy.find(keyOf(reference->getValue()));
    if (found == m_storeOfCopy.end())
        return nullptr;
    if (found->second == target)
        return reference;
    return found->second->getFarReference(reference);
}

// Some writers number each choice of a list, and even its texts. Returns the array with such values in place of the
// references to them. Other references stay.
shared_ptr<IPDFArray> CObjectStoreUnpackerCommon::embedValues(IPDFArray& array, int levels) {
    // The changes go into a clone, so the array that the source handed out stays as it is.
    const auto list = dynamicCast<IPDFArray>(array.clone());
    for (uint32_t i = 0; i < list->getLength(); ++i) {
        const ePDFObjectType type = list->getType(i);
        // Simple elements stay, and so does an inner array without references, since there is
        // nothing to replace in it.
        if (type != ePDFReference && (type != ePDFArray || !list->get(i)->hasReferences()))
            continue;
        const shared_ptr<IPDFObject> element = m_source->resolve(list->get(i));
        const auto inner = dynamicCast<IPDFArray>(element);
        // For example, take [5 0 R] with two levels, where object 5 is [(a) 6 0 R] and object 6 is
        // (b). The inner call has one level left and gives [(a) (b)], which takes the place of 5 0
        // R. An array still deeper is not opened, so the recursion ends after two levels whatever
        // the file holds.
        const shared_ptr<IPDFArray> values = inner && levels > 1 ? embedValues(*inner, levels - 1) : nullptr;
        // An inner array that still has references after this is not used, and the element stays
        // as it was.
        if (values && !values->hasReferences())
            list->set(i, values);
        else if (element && isSimple(element->getType()))
            list->set(i, element);
    }
    return list;
}

// Returns null for what is no value, such as a dictionary.
shared_ptr<IPDFObject> CObjectStoreUnpackerCommon::readSharedValue(const CPDFReference& reference) {
    // The entry is made with null before the object is read. So the answer "no value" is
    // remembered too, and the object is not examined again for each reference to it.
    const auto [place, isNew] = m_sharedValues.try_emplace(keyOf(reference));
    if (!isNew)
        return place->second;
    const shared_ptr<IPDFObject> object = m_source->getObject(reference);
    const auto array = dynamicCast<IPDFArray>(object);
    if (!array) {
        if (object && isSimple(object->getType()))
            place->second = object;
        return place->second;
    }
    constexpr int levelsOfChoices = 2; // the list, and pairs of a value and its text
    const shared_ptr<IPDFArray> list = embedValues(*array, levelsOfChoices);
    // What still leads to as many objects is no list of values, and thousands of copies would fill the memory.
    constexpr uint32_t longestListOfObjects = 1000;
    // A list of 1000 elements is kept even if some still are references. One of 1001 is kept only
    // if none is left; otherwise the result is null, and the caller treats the object like any
    // other that is no value.
    if (list->getLength() <= longestListOfObjects || !list->hasReferences())
        place->second = list->deepCopy();
    return place->second;
}

// What stands in the copy in place of the reference.
shared_ptr<IPDFObject> CObjectStoreUnpackerCommon::unpackReference(const shared_ptr<IPDFReference>& reference,
                                                                   bool follow,
                                                                   const shared_ptr<IPDFObjectStore>& store,
                                                                   Queue& queue, bool independent,
                                                                   const Descriptor* descriptor) {
    checkAbort();
    shared_ptr<IPDFReference> number = reference;
    // Without follow, nothing is read from the source. The placeholder only makes the number known
    // to the store, and m_storeOfCopy is not told, so a later call with follow can still fill it.
    if (!follow) {
        if (!store->hasObject(reference)) {
            own(store).addReference(number);
            store->setObject(m_nullPlaceholder, reference, false);
        }
        return reference;
    }
    const CPDFReference& value = reference->getValue();
    // This comes before the search for copies, so a page is never copied from here. Otherwise a
    // single link could draw a page, and all that it leads to, into the store.
    if (m_source->isPage(value))
        return IPDFFarReference::create({m_documentIdentity, m_documentIdentity, value});
    const shared_ptr<IPDFObject> existing = findExistingCopy(reference, store);
    // What this store already holds is not copied again, even if an independent copy is wanted.
    // This is also where cycles end.
    if (existing && store->hasObject(existing))
        return existing;
    // Another store has the object. A plain value or a short list is copied here again; anything
    // else gets a far reference, unless the caller wants an independent copy.
    shared_ptr<IPDFObject> object = existing ? readSharedValue(value) : nullptr;
    if (existing && !independent && !object)
        return existing;
    if (!object)
        object = m_source->getObject(value);
    if (object && staysOutside(*object))
        return IPDFFarReference::create({m_documentIdentity, m_documentIdentity, value});
    // The object is null if the source has none under this number. The choice must then be the
    // given store, because a pending root needs an object to copy.
    const shared_ptr<IPDFObjectStore> chosen = selectTargetStore(object, store);
    // Noted before it is copied: what leads back here finds it.
    m_storeOfCopy[keyOf(value)] = chosen;
    // The new store gets an empty root now, so that the far reference has something to name. Its
    // content waits in m_pendingRoots, which also keeps one copyTree from running inside another.
    if (chosen != store) {
        createRoot(chosen, reference);
        m_pendingRoots.push_back({object, reference, chosen});
        return chosen->getFarReference(reference);
    }
    // The store can hold the number though the search above did not end there. A null was left by
    // a call without follow and is filled now; a real object was copied earlier, before another
    // store was noted for it, and stays.
    if (store->hasObject(reference)) {
        if (store->resolve(reference)->getType() != ePDFNull)
            return reference;
    } else {
        own(store).addReference(number);
        store->setObject(m_nullPlaceholder, reference, false);
    }
    // If the source has no such object, the placeholder stays. That fits PDF, where a reference to
    // an undefined object means null.
    if (object)
        queue.push_back(
            {.object = object, .independent = independent, .descriptor = descriptor, .reference = reference});
    return reference;
}

// Copies one level of an array. The containers in it are queued, and take their places when their turn comes.
shared_ptr<IPDFObject> CObjectStoreUnpackerCommon::copyArray(const CItem& item,
                                                             const shared_ptr<IPDFObjectStore>& store, bool follow,
                                                             Queue& queue) {
    const auto source = dynamicCast<IPDFArray>(item.object);
    constexpr uint64_t bytesPerElement = 64; // a reference into another store
    // An array of 1000 elements counts as 64000 bytes. The constant has 64 bits, so the product
    // can't overflow for any 32-bit length.
    m_source->keep(source->getLength() * bytesPerElement);
    // The copy has its full length from the start, so queued elements can be set by index later,
    // in whatever order they are finished.
    const shared_ptr<IPDFArray> copy = IPDFArray::create(source->getLength(), source->isExecutable());
    const bool independent = item.descriptor && item.descriptor->copiesElementsIndependently();
    const Descriptor* rules = item.descriptor ? item.descriptor->getElementDescriptor() : nullptr;
    for (uint32_t i = 0; i < source->getLength(); ++i) {
        if (isSimple(source->getType(i))) {
            copy->copyElement(i, source, i);
            continue;
        }
        const shared_ptr<IPDFObject> element = source->get(i);
        // References are translated at once, as that takes no recursion: only the object behind
        // one is queued.
        if (const auto reference = dynamicCast<IPDFReference>(element))
            copy->set(i, unpackReference(reference, follow, store, queue, independent, rules));
        else
            queue.push_back(
                {.object = element, .independent = independent, .descriptor = rules, .array = copy, .index = i});
    }
    return copy;
}

// Returns the file specification without the entries for embedded files that can't be read, and tells of what is lost.
// A file may have a password of its own.
shared_ptr<IPDFDictionary>
CObjectStoreUnpackerCommon::removeLostFiles(const shared_ptr<IPDFDictionary>& specification) {
    const shared_ptr<IPDFObject> files = m_source->get(*specification, "EF");
    // The value is null here if /EF leads to nothing. That case goes on with an empty dictionary
    // and ends as a lost file.
    if (files && files->getType() != ePDFDictionary) // Usage rights have an array under this key.
        return specification;
    const auto readable = files ? dynamicCast<IPDFDictionary>(files->clone()) : createDictionary();
    // If /F can be read and /UF can't, the file is there but the entry is not whole: nothing is
    // reported as lost, and the copy keeps /EF with /F alone. An empty /EF is whole, so it stays
    // and is not reported.
    bool isWhole = bool(files), isThere = false, isCutShort = false;
    for (const char* key : fileNameKeys) {
        // Only references are checked. Anything else under these keys stays and counts neither as
        // found nor as lost.
        const auto file = dynamicCast<IPDFReference>(readable->get(key));
        if (!file)
            continue;
        if (dynamicCast<IPDFStream>(m_source->resolve(file))) {
            isThere = true;
            isCutShort |= m_source->isCutShort(file->getValue());
        } else {
            readable->remove(key);
            isWhole = false;
        }
    }
    const bool isLost = !isWhole && !isThere;
    if (isLost || isCutShort)
        reportLoss(isLost ? lossAttachedFile : lossAttachedFileInPart,
                   readFileName(*specification, [this](const auto& object) { return m_source->resolve(object); }));
    // A file that is cut short is reported but keeps its entry, since part of its data can still
    // be used.
    if (isWhole)
        return specification;
    const auto remaining = dynamicCast<IPDFDictionary>(specification->clone());
    if (isLost)
        remaining->remove("EF");
    else
        remaining->put("EF", readable);
    return remaining;
}

// Copies one level of a dictionary or a stream. A stream's data is shared as it is encoded.
shared_ptr<IPDFObject> CObjectStoreUnpackerCommon::copyDictionary(const CItem& item,
                                                                  const shared_ptr<IPDFObjectStore>& store, bool follow,
                                                                  Queue& queue) {
    auto source = dynamicCast<IPDFDictionary>(item.object);
    // Without follow the files are not copied, so there is no point in testing whether they can be
    // read.
    const bool hasFiles = follow && source->get("EF");
    if (hasFiles)
        source = removeLostFiles(source);
    shared_ptr<IPDFDictionary> copy;
    // The data comes from the item and not from source, which may by now be a changed clone of the
    // dictionary.
    if (const auto stream = dynamicCast<IPDFStream>(item.object))
        copy = IPDFStream::create(m_root.get(), stream->getInputStream(), source->getLength());
    else
        copy = IPDFDictionary::create(m_root.get(), source->getLength());
    // Only a copy that had an /EF and lost it is noted, not one that never had any.
    if (hasFiles && !source->get("EF"))
        m_specificationsOfLostFiles.push_back(copy);
    for (uint32_t i = 0; i < source->getLength(); ++i) {
        const shared_ptr<IPDFName> key = source->getKeyAt(i);
        if (!key)
            continue;
        if (isSimple(source->getTypeAt(i))) {
            copy->copyEntry(source, i);
            continue;
        }
        // Rules are looked up by key, so one entry can be copied independently while its
        // neighbours share existing copies.
        const bool independent = item.descriptor && item.descriptor->copiesIndependently(key->getValue());
        const Descriptor* rules = item.descriptor ? item.descriptor->getKeyDescriptor(key->getValue()) : nullptr;
        const shared_ptr<IPDFObject> value = source->getValueAt(i);
        if (const auto reference = dynamicCast<IPDFReference>(value))
            copy->put(key, unpackReference(reference, follow, store, queue, independent, rules));
        else
            queue.push_back(
                {.object = value, .independent = independent, .descriptor = rules, .dictionary = copy, .key = key});
    }
    return copy;
}

// The copy proceeds breadth first over a queue, so a deep structure costs no stack. A reference gets a null object in
// the store as soon as it is met, which ends cycles; the finished copy replaces that placeholder later.
shared_ptr<IPDFObject> CObjectStoreUnpackerCommon::copyTree(const shared_ptr<IPDFObject>& object,
                                                            const shared_ptr<IPDFObjectStore>& store, bool follow,
                                                            bool independent, const Descriptor* descriptor) {
    Queue queue;
    queue.push_back({.object = object, .independent = independent, .descriptor = descriptor});
    shared_ptr<IPDFObject> result;
    while (!queue.empty()) {
        // The item is moved out before its slot is removed, because the copying below needs it and
        // adds new items to the same queue.
        const CItem item = std::move(queue.front());
        queue.pop_front();
        checkAbort();

        shared_ptr<IPDFObject> copy;
        const ePDFObjectType type = item.object->getType();
        if (isSimple(type))
            copy = item.object;
        else if (type == ePDFReference)
            copy = unpackReference(dynamicCast<IPDFReference>(item.object), follow, store, queue, item.independent,
                                   item.descriptor);
        else if (type == ePDFArray && !item.object->hasReferences())
            copy = item.object->deepCopy(); // which shares the elements of a long one
        else if (type == ePDFArray)
            copy = copyArray(item, store, follow, queue);
        else
            copy = copyDictionary(item, store, follow, queue);

        // The first copy is the result, though its containers may still be missing. They are set
        // into this same object later, so it is complete once the queue is empty. If the first
        // object is a reference, the result is what stands for it, and the object itself follows
        // in the queue.
        if (!result)
            result = copy;
        // With follow, take [5 0 R [6 0 R]], where both objects are new and belong in this store.
        // The outer array comes first and queues object 5 and the inner array. Object 5 then
        // replaces its placeholder, and the inner array is set at index 1 and queues object 6.
        if (item.array)
            item.array->set(item.index, copy);
        else if (item.dictionary)
            item.dictionary->put(item.key, copy);
        else if (item.reference)
            store->setObject(copy, item.reference, false);
    }
    return result;
}

shared_ptr<IPDFObject> CObjectStoreUnpackerCommon::unpackObject(const shared_ptr<IPDFObject>& object,
                                                                const shared_ptr<IPDFObjectStore>& store, bool follow,
                                                                bool independent, const Descriptor* descriptor) {
    // Null is an error here, so callers test for a missing value first, as unpackEntry does.
    if (!object || !store)
        throwError(errUndefined);
    if (isSimple(object->getType()))
        return object;
    const shared_ptr<IPDFObject> copy = copyTree(object, store, follow, independent, descriptor);
    // Only here is the list of pending roots worked off. If a copy throws, the roots behind it
    // stay in the list, and the next call that gets this far copies them.
    while (!m_pendingRoots.empty()) { // which may add further ones
        const CPendingRoot pending = std::move(m_pendingRoots.front());
        m_pendingRoots.pop_front();
        // The copy replaces the empty dictionary that createRoot put there, under the same number,
        // so far references made in the meantime stay valid.
        own(pending.store).setRoot(copyTree(pending.object, pending.store, true, true, nullptr), pending.reference);
    }
    return copy;
}

void CObjectStoreUnpackerCommon::unpackAsRoot(const shared_ptr<IPDFObject>& object,
                                              const shared_ptr<IPDFObjectStore>& store, const Descriptor* descriptor) {
    if (!object || !store)
        throwError(errUndefined);
    const auto reference = dynamicCast<IPDFReference>(object);
    shared_ptr<IPDFObject> source = object;
    if (reference) {
        checkAbort();
        // The object is read before the store is touched, so if it is missing, the store gets no
        // root.
        source = m_source->getObject(reference->getValue());
        if (!source)
            throwError(errPDFObjectNotFound, reference->getValue().objectNumber, reference->getValue().generation);
        // The root's number must be known before its content is copied. If root 7 has a kid with
        // /Parent 7 0 R, the kid's reference finds this store and stays as it is, instead of
        // starting a second copy.
        createRoot(store, reference);
    }
    const shared_ptr<IPDFObject> copy = unpackObject(source, store, true, true, descriptor);
    own(store).setRoot(copy, reference ? reference : store->newReference());
}

void CObjectStoreUnpackerCommon::unpackEntry(IPDFDictionary& target, const IPDFDictionary& source,
                                             const CEDLString& key, const shared_ptr<IPDFObjectStore>& store,
                                             bool follow) {
    // The value is passed on unresolved, so an object with a number keeps it in the store. The
    // entry is put only after its copy is done, so the target gets nothing if copying throws.
    if (const shared_ptr<IPDFObject> value = source.get(key))
        target.put(key, unpackObject(value, store, follow));
}

void CObjectStoreUnpackerCommon::unpackOtherEntries(IPDFDictionary& target, const IPDFDictionary& source,
                                                    const shared_ptr<IPDFObjectStore>& store,
                                                    std::initializer_list<std::string_view> exceptions) {
    for (uint32_t i = 0; i < source.getLength(); ++i) {
        const shared_ptr<IPDFName> key = source.getKeyAt(i);
        // Each entry has its own attempt, so a failure costs that entry and the loop goes on with
        // the next.
        if (key && std::find(exceptions.begin(), exceptions.end(), key->getValue()) == exceptions.end())
            attempt([&] { unpackEntry(target, source, key->getValue(), store); });
    }
}

void CObjectStoreUnpackerCommon::keepPoints(IPDFObjectStore& annotation) const {
    // The count is by number, not by point: a quadrilateral of /QuadPoints has eight, which makes
    // 320 bytes.
    constexpr uint64_t bytesPerNumber = 40; // It is read, placed, and copied for the output.
    const auto keepList = [&](const shared_ptr<IPDFObject>& value) {
        // The lists are looked up in the annotation's own store, as they have been copied by now.
        // A value that is no array counts nothing.
        const auto list = dynamicCast<IPDFArray>(resolveIn(annotation, value));
        if (list)
            m_source->keep(list->getLength() * bytesPerNumber);
        return list;
    };
    const shared_ptr<IPDFDictionary> entries = asDictionary(annotation.getRoot());
    if (!entries)
        return;
    keepList(entries->get("QuadPoints"));
    keepList(entries->get("Vertices"));
    // /InkList is a list of lists, so it is counted on both levels. Three strokes of 100 numbers
    // each give 3 + 300 elements, or 12120 bytes.
    const shared_ptr<IPDFArray> strokes = keepList(entries->get("InkList"));
    for (uint32_t i = 0; strokes && i < strokes->getLength(); ++i)
        keepList(strokes->get(i));
}

// ----- output intents

namespace {

CEDLString bytesOf(const shared_ptr<IPDFString>& string) { return string ? string->getValue() : CEDLString(); }

// This serves fields of a fixed size. A string of another length is treated like a missing one,
// not cut or padded.
CEDLString bytesOf(const shared_ptr<IPDFString>& string, size_t length) {
    return string && string->getValue().size() == length ? string->getValue() : CEDLString();
}

} // namespace

std::vector<shared_ptr<IOutputIntent>>
CObjectStoreUnpackerCommon::unpackOutputIntents(const shared_ptr<IPDFObject>& value) {
    std::vector<shared_ptr<IOutputIntent>> intents;
    const PDFResolver resolve = [this](const shared_ptr<IPDFObject>& object) { return m_source->resolve(object); };
    // A missing value gives an empty list without a message; only a value of the wrong kind is
    // reported.
    const auto array = dynamicCast<IPDFArray>(resolve(value));
    constexpr const char* function = "DrunVexa::CObjectStoreUnpackerCommon::unpackOutputIntents";
    if (value && !array)
        dizDebugMessage(function, "Output intents not an array! Ignoring.");
    for (uint32_t i = 0; array && i < array->getLength(); ++i) {
        const shared_ptr<IPDFDictionary> dictionary = m_source->resolveDictionary(array->get(i));
        if (!dictionary) {
            dizDebugMessage(function, "Output intent not a dictionary; skipping\n");
            continue;
        }
        IOutputIntent::Data data;
        // An entry that is missing or of another type leaves the field at its default, and the
        // intent is still created.
        if (const auto subtype = m_source->get<IPDFName>(*dictionary, "S"))
            data.subtype = subtype->getValue();
        data.outputCondition = bytesOf(m_source->get<IPDFString>(*dictionary, "OutputCondition"));
        data.outputConditionIdentifier = bytesOf(m_source->get<IPDFString>(*dictionary, "OutputConditionIdentifier"));
        data.registryName = bytesOf(m_source->get<IPDFString>(*dictionary, "RegistryName"));
        data.info = readText(m_source->get<IPDFString>(*dictionary, "Info"));
        if (const auto profile = m_source->get<IPDFStream>(*dictionary, "DestOutputProfile"))
            data.destOutputProfile = IDOMICCProfile::create(m_root.get(), profile->getInputStream());
        // Despite its name, this is a dictionary that describes a profile kept elsewhere, not a
        // PDF reference.
        if (const auto reference = m_source->get<IPDFDictionary>(*dictionary, "DestOutputProfileRef")) {
            data.checkSum = bytesOf(m_source->get<IPDFString>(*reference, "CheckSum"), 16);
            if (const auto colorants = m_source->get<IPDFArray>(*reference, "ColorantTable")) {
                // Elements that are not names are left out, so the table can be shorter than the
                // array.
                for (uint32_t k = 0; k < colorants->getLength(); ++k)
                    if (const auto name = dynamicCast<IPDFName>(m_source->resolve(colorants->get(k))))
                        data.colorantTable.push_back(name->getValue());
            }
            const CEDLString version = bytesOf(m_source->get<IPDFString>(*reference, "ICCVersion"), 4);
            // The first byte ends up highest: 02 40 00 00 gives 0x02400000. The cast to uint8_t
            // keeps a byte from 0x80 on from spreading its sign over the upper bits. If the string
            // is not four bytes long, the loop doesn't run and the default stays.
            for (const char byte : version)
                data.iccVersion = int32_t(uint32_t(data.iccVersion) << 8 | uint8_t(byte));
            data.profileCS = bytesOf(m_source->get<IPDFString>(*reference, "ProfileCS"), 4);
            data.profileName = readText(m_source->get<IPDFString>(*reference, "ProfileName"));
            const auto urls = m_source->get<IPDFArray>(*reference, "URLs");
            for (uint32_t k = 0; urls && k < urls->getLength(); ++k) {
                // A file specification that can't be read gives null and is left out, while the
                // other addresses are kept.
                if (const shared_ptr<IFileSpec> file = readFileSpec(m_root.get(), urls->get(k), resolve))
                    data.urls.push_back(file);
            }
        }
        intents.push_back(IOutputIntent::create(m_root, data));
    }
    return intents;
}

} // namespace DrunVexa

/*
 * Copies objects from object stores into the storage of the document, and gives each its number
 * there. The map from identities to numbers is the state that all share: mapReference fills it on
 * first request, and an object that the storage has under its number is not copied again.
 * packObject drives the copying with a list of containers that are still to be gone through.
 * packStore also notes what a store holds but its root did not lead to; writeDeferredObjects
 * writes those of them that were asked for, and so belongs after the packing.
 */
#include "drunvexa/pdfdoc/packing/objectpacker.h"

#include "common/pdfobjects/pdfobjectstore.h"
#include "common/pdfobjects/pdfobjecttraits.h"
#include "controller/edlerror.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The keys whose strings are text, in the order of their bytes.
constexpr std::string_view textKeys[] = {"3DA",
                                         "3DV",
                                         "A",
                                         "AC",
                                         "ActualText",
                                         "After",
                                         "AfterPermsReady",
                                         "Alt",
                                         "AppearanceFilter",
                                         "Attestation",
                                         "Author",
                                         "Before",
                                         "C",
                                         "CA",
                                         "Comments",
                                         "ContactInfo",
                                         "Contents",
                                         "Creator",
                                         "D",
                                         "DS",
                                         "DU",
                                         "DV",
                                         "Data",
                                         "Desc",
                                         "Doc",
                                         "E",
                                         "F",
                                         "Fields",
                                         "IN",
                                         "Info",
                                         "JS",
                                         "Keywords",
                                         "Lang",
                                         "LegalAttestation",
                                         "Location",
                                         "M",
                                         "MarkStyle",
                                         "Msg",
                                         "N",
                                         "N1",
                                         "N2",
                                         "NM",
                                         "NS",
                                         "Name",
                                         "Opt",
                                         "Order",
                                         "OutputCondition",
                                         "OutputConditionIdentifier",
                                         "OverlayText",
                                         "P",
                                         "PS",
                                         "Page",
                                         "Phoneme",
                                         "Producer",
                                         "ProfileName",
                                         "R",
                                         "RC",
                                         "RD",
                                         "RT",
                                         "RV",
                                         "Reason",
                                         "Reasons",
                                         "RegistryName",
                                         "Resources",
                                         "SS",
                                         "Script",
                                         "Short",
                                         "State",
                                         "StateModel",
                                         "Subj",
                                         "Subject",
                                         "T",
                                         "TM",
                                         "TRL",
                                         "TS",
                                         "TU",
                                         "TX",
                                         "TY",
                                         "Title",
                                         "TrapStyles",
                                         "U",
                                         "U3DPath",
                                         "UF",
                                         "UT",
                                         "UU",
                                         "V",
                                         "XN"};
// The binary search needs this order, and a key in the wrong place stops the build. Capitals sort
// before small letters, so AC stands before ActualText and CA before Comments.
static_assert(std::ranges::is_sorted(textKeys));

bool isTextKey(std::string_view key) { return std::ranges::binary_search(textKeys, key); }

bool isAnyReference(ePDFObjectType type) { return type == ePDFReference || type == ePDFFarReference; }
// Values of other types, such as numbers and names, stay in the cloned container as they are, and
// packObject need not even fetch them.
bool mayChangeInPacking(ePDFObjectType type) {
    return type == ePDFString || isAnyReference(type) || isPDFContainer(type);
}

} // namespace

// A missing store yields 0. The cast is unchecked, so every store given here must be a
// CObjectStore.
int64_t getSourceId(const shared_ptr<IPDFObjectStore>& store) {
    return store ? static_cast<CObjectStore&>(*store).getSourceId() : 0;
}

// A far reference is its own identity, whichever store it is in. Anything that is no reference at
// all throws.
CPDFFarReference identityIn(IPDFObjectStore& store, const shared_ptr<IPDFObject>& reference) {
    if (const auto far = dynamicCast<IPDFFarReference>(reference))
        return far->getValue();
    const auto near = dynamicCast<IPDFReference>(reference);
    if (!near)
        throwError(errUndefined);
    // A store may hold objects of several sources, so it is asked for the identity first. For what
    // it lacks, the reference is taken as one of its own source: number 7 in a store of source 3
    // gives {3, 3, 7}.
    if (store.hasObject(near))
        return store.getFarReference(near)->getValue();
    const int64_t sourceId = static_cast<CObjectStore&>(store).getSourceId();
    return {sourceId, sourceId, near->getValue()};
}

// Numbers from firstFreeNumber on are not taken over from the source, see mapReference. With
// utf8TextStrings, text in UTF-8 is kept as it is; without, copyValue creates it anew.
CObjectPacker::CObjectPacker(const shared_ptr<CPDFDocumentStorage>& storage, int64_t sourceId, uint32_t firstFreeNumber,
                             bool utf8TextStrings)
    : m_storage(storage), m_sourceId(sourceId), m_firstFreeNumber(firstFreeNumber), m_utf8TextStrings(utf8TextStrings) {
}
CObjectPacker::~CObjectPacker() = default;

// Throws when the storage has no number to give, so callers can use the result unchecked.
CPDFReference CObjectPacker::allocate() {
    const shared_ptr<IPDFReference> reference = m_storage->allocateReference();
    if (!reference)
        throwError(errUndefined);
    return reference->getValue();
}

// The same identity gets the same number on every call, unless a CRenumbering changes it for a
// while. Asking is enough to enter it in the map, which writeDeferredObjects takes as a sign that
// the object is needed.
CPDFReference CObjectPacker::mapReference(const CPDFFarReference& reference) {
    const auto place = m_referenceMap.lower_bound(reference);
    if (place != m_referenceMap.end() && place->first == reference)
        return place->second;
    // With a first free number of 100, object 42 stays 42 if keepsNumber agrees, while object 100
    // gets a newly allocated number.
    const bool isNumberOfSource = keepsNumber(reference) && reference.reference.objectNumber < m_firstFreeNumber;
    // The place from lower_bound serves as the hint, which spares a second search of the map.
    return m_referenceMap.emplace_hint(place, reference, isNumberOfSource ? reference.reference : allocate())->second;
}

// Gives the reference another number until this object is destroyed. The old number is noted
// before the new one is entered, and try_emplace keeps the first: if 42 becomes 101 and, added
// again, 102, the way back still leads to 42.
void CObjectPacker::CRenumbering::add(const CPDFFarReference& reference) {
    m_before.try_emplace(reference, m_packer.mapReference(reference));
    m_packer.m_referenceMap[reference] = m_packer.allocate();
}

// Only the map is put back. Objects that were packed in the meantime stay in the storage under
// their other numbers.
CObjectPacker::CRenumbering::~CRenumbering() {
    for (const auto& [reference, number] : m_before)
        m_packer.m_referenceMap[reference] = number;
}

// A container is cloned and queued, and the result is the same object as the one in the queue, so
// what packObject changes later shows in it. Until the queue has been worked off, the clone still
// has the references of its source.
shared_ptr<IPDFObject> CObjectPacker::copyValue(const shared_ptr<IPDFObject>& value, bool isText,
                                                Waiting& waiting) const {
    if (isPDFContainer(value->getType())) {
        waiting.push_back({value->clone(), isText});
        return waiting.back().container;
    }
    // Only text in UTF-8 is converted, and only if the output must not have it. Other strings are
    // returned as they are, since their bytes may have a meaning of their own.
    const auto string = isText && !m_utf8TextStrings ? dynamicCast<IPDFString>(value) : nullptr;
    if (string && string->isUTF8())
        return IPDFString::createTextString(string->getTextString(), string->isExecutable());
    return value;
}

shared_ptr<IPDFObject> CObjectPacker::copy(const shared_ptr<IPDFObject>& object, IPDFObjectStore& store, bool isText,
                                           Waiting& waiting) {
    if (!isAnyReference(object->getType()))
        return copyValue(object, isText, waiting);
    const CPDFFarReference identity = identityIn(store, object);
    // This comes before mapReference, so a removed object is not given a number here.
    if (m_removed.contains(identity))
        return IPDFNull::create();
    const CPDFReference number = mapReference(identity);
    const shared_ptr<IPDFReference> reference = IPDFReference::create(number);
    // The object is there already, so its reference is enough. This also ends loops, as an object
    // is set below before its values are looked at.
    if (m_storage->lookupReference(number))
        return reference;

    // A store has nulls in place of what was left in the file, and of forms that are yet to be drawn. They must not
    // take the number from the object itself.
    const shared_ptr<IPDFObject> held = store.hasObject(object) ? store.resolve(object) : nullptr;
    // The number is given even if nothing can be set under it yet, so the reference holds once the
    // object follows from another store.
    if (!held || held->getType() == ePDFNull || isAnyReference(held->getType())) {
        if (m_deferredObjects.contains(identity)) // writeDeferredObjects finds those that are deferred later.
            m_missing.push_back(identity);
        return reference;
    }
    m_storage->setObject(number, copyValue(held, isText, waiting));
    // An object needs no mark only if it keeps its source's number and was not edited. Unedited
    // object 42 that stays 42 is not marked, but it is if it becomes 101.
    if (!keepsNumber(identity) || number != identity.reference || static_cast<CObjectStore&>(store).isDirty(object))
        m_storage->markChanged(reference);
    return reference;
}

// A container is entered in the storage before its values are looked at, so a loop ends where it began, and nothing
// recurses however deep the objects lie.
shared_ptr<IPDFObject> CObjectPacker::packObject(const shared_ptr<IPDFObject>& object,
                                                 const shared_ptr<IPDFObjectStore>& store, const CEDLString& key) {
    if (!object || !store)
        throwError(errBadArguments);
    Waiting waiting;
    // The result may be a container that still waits in the list, so it is complete only after the
    // loop.
    const shared_ptr<IPDFObject> result = copy(object, *store, isTextKey(key), waiting);
    while (!waiting.empty()) {
        // The entry is moved out before its values are copied, because copy may append to the list
        // and move its elements in memory.
        const CWaiting next = std::move(waiting.back());
        waiting.pop_back();
        if (next.container->getType() == ePDFArray) {
            auto& array = static_cast<IPDFArray&>(*next.container);
            // Strings in an array are text if the array's key says so, and this passes on to
            // arrays inside it: in /Opt [[(a) (b)]] both strings are text.
            for (uint32_t i = 0; i < array.getLength(); ++i) {
                if (mayChangeInPacking(array.getType(i)))
                    array.set(i, copy(array.get(i), *store, next.holdsText, waiting));
            }
            continue;
        }
        // A dictionary does not look at holdsText, as each of its keys decides for its own value.
        auto& dictionary = static_cast<IPDFDictionary&>(*next.container);
        // A link names its destination in the very bytes that the name tree has.
        const auto action = dynamicCast<IPDFName>(dictionary.get("S"));
        // The prefix covers GoToR and GoToE as well. Their /D is then copied without conversion,
        // although D is among the text keys.
        const bool isLink = action && action->getValue().starts_with("GoTo");
        for (uint32_t i = 0; i < dictionary.getLength(); ++i) {
            const shared_ptr<IPDFName> name = dictionary.getKeyAt(i);
            // Only keys that the dictionary has are put, so its length holds still during the
            // loop.
            if (name && mayChangeInPacking(dictionary.getTypeAt(i)))
                dictionary.put(name,
                               copy(dictionary.getValueAt(i), *store,
                                    isTextKey(name->getValue()) && !(isLink && name->getValue() == "D"), waiting));
        }
    }
    return result;
}

// Returns null for a store without a root. A root without a number is returned as a direct object,
// unless forceIndirect asks for a reference.
shared_ptr<IPDFObject> CObjectPacker::packStore(const shared_ptr<IPDFObjectStore>& store, bool forceIndirect) {
    if (!store)
        throwError(errBadArguments);
    const auto& objects = static_cast<const CObjectStore&>(*store);
    if (!objects.hasRoot())
        return nullptr;
    const bool isDirect = objects.hasUnnumberedRoot() && !forceIndirect;
    const shared_ptr<IPDFObject> root = packObject(isDirect ? store->getRoot() : store->getRootReference(), store);
    // This has to follow the packing, since it takes note of what was not reached by it.
    noteImportedObjects(store);
    return root;
}

// Replaces only the root. Objects below it that the storage already has stay as they were packed.
shared_ptr<IPDFReference> CObjectPacker::packRootAnew(const shared_ptr<IPDFObjectStore>& store) {
    const CPDFFarReference identity = store->getRootReference()->getValue();
    m_removed.erase(identity); // A layer may come back while the document is being written.
    // Emptying the place makes copy enter the root again; otherwise it would find the former one
    // and return just its reference.
    m_storage->setObject(mapReference(identity), nullptr);
    return dynamicCast<IPDFReference>(packStore(store, true));
}

// References that are packed from now on become null. If the object keeps its source's number, a
// null is also written under that number, marked as changed, to take the place of the source's
// object.
void CObjectPacker::removeObject(const CPDFFarReference& identity) {
    m_removed.insert(identity);
    if (!keepsNumber(identity))
        return;
    m_storage->setObject(identity.reference, IPDFNull::create());
    m_storage->markChanged(IPDFReference::create(identity.reference));
}

void CObjectPacker::noteImportedObjects(const shared_ptr<IPDFObjectStore>& store) {
    // The callback takes a plain pointer and so cannot capture, which is why all it needs travels
    // in this struct.
    struct Context {
        CObjectPacker& packer;
        const shared_ptr<IPDFObjectStore>& store;
        CPDFFarReference root;
    } context{*this, store, store->getRootReference()->getValue()};
    static_cast<CObjectStore&>(*store).forEachObject(
        [](void* pointer, const CPDFFarReference& identity, const shared_ptr<IPDFObject>& object, bool isDirty) {
            const auto& [packer, store, root] = *static_cast<Context*>(pointer);
            // The map is searched directly, because mapReference would give a number to every
            // object that is merely looked at.
            const auto mapped = packer.m_referenceMap.find(identity);
            const bool isPacked =
                mapped != packer.m_referenceMap.end() && packer.m_storage->lookupReference(mapped->second);
            if (isPacked || identity == root || !object || object->getType() == ePDFNull)
                return;
            // An edited copy goes before one that is as the file has it.
            shared_ptr<IPDFObjectStore>& holder = packer.m_deferredObjects[identity];
            // If one store has the object unedited and a later one has it edited, the later one is
            // kept. A further unedited copy does not replace it, but a further edited one does.
            if (!holder || isDirty)
                holder = store;
        },
        &context, &m_notedSharedObjects);
}

void CObjectPacker::writeDeferredObjects() {
    // Names that were only asked for count, too: a page's content may refer to them.
    for (const auto& [identity, store] : m_deferredObjects) {
        // Deferred objects that nobody has asked for have no number and are not written.
        if (m_referenceMap.contains(identity))
            m_missing.push_back(identity);
    }
    // Packing one object may come upon references to others that are deferred, and copy then adds
    // these to the list, so the loop goes on until none is left.
    while (!m_missing.empty()) {
        const CPDFFarReference identity = m_missing.back();
        m_missing.pop_back();
        // Taking the entry out of the map lets an identity that is in the list twice be packed
        // once. The extracted node keeps the store alive while it is packed.
        if (const auto deferred = m_deferredObjects.extract(identity))
            packObject(IPDFFarReference::create(identity), deferred.mapped());
    }
}

} // namespace DrunVexa

/*
 * The catalogue's entries are copied from the source into object stores, in steps that build on
 * each other. The first step sets m_catalog and the root of m_catalogStore, which the later steps
 * read and fill. Entries with a structure of their own have their own methods, and
 * unpackOtherEntries() takes what remains, given the keys to leave out. m_storeOfCopy leads from
 * an indirect object to the store that has its copy, so the order of copying decides where shared
 * objects end up and what later references find.
 */
#include "drunvexa/pdfdoc/packing/documentunpacker.h"

#include "drunvexa/attachedfiles.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/targets.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/losses.h"
#include "dom/documents/domcatalog.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"

#include <algorithm>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The "**" makes each key independent, and the descriptor returns itself for the values below, so
// a copy made with it shares nothing at any depth.
const CIndependentCopyDescriptor everything("**;");

// Those of the catalogue's dictionary, then those of the name tree, by their keys. Of two with one key the later stays.
void sortNamedDestinations(std::vector<shared_ptr<INamedDestination>>& destinations) {
    // The flag is the first part of the key and false sorts before true, which separates the two
    // origins. It also keeps a name that occurs in both: "A" from the dictionary and "A" from the
    // tree are two entries.
    std::map<std::pair<bool, CEDLString>, shared_ptr<INamedDestination>> byKey;
    for (const shared_ptr<INamedDestination>& destination : destinations)
        byKey[{destination->isNameText(), destination->getRawName()}] = destination;
    destinations.clear();
    for (const auto& [key, destination] : byKey)
        destinations.push_back(destination);
}

} // namespace

// The base class is initialised before the members, so createStore() can be called in the
// initialiser list. The store thus exists even for a file without a catalogue, and
// unpackForPages() can hand it out in that case too.
CDocumentObjectUnpacker::CDocumentObjectUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                                 const shared_ptr<IDOMCatalog>& domCatalog, int64_t documentIdentity)
    : CObjectStoreUnpackerCommon(root, abort, nullptr, documentIdentity), m_domCatalog(domCatalog),
      m_catalogStore(createStore()) {
    if (!domCatalog)
        throwError(errBadArguments);
}
CDocumentObjectUnpacker::~CDocumentObjectUnpacker() = default;

shared_ptr<IPDFObjectStore> CDocumentObjectUnpacker::selectTargetStore(const shared_ptr<IPDFObject>& object,
                                                                       const shared_ptr<IPDFObjectStore>& target) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(object);
    // What is no annotation stays in the store that was asked for. New stores are collected in
    // m_annotationStores, which unpackRest() passes on in the end.
    if (!dictionary || !isAnnotation(*m_source, *dictionary))
        return target;
    m_annotationStores.push_back(createStore());
    return m_annotationStores.back();
}

void CDocumentObjectUnpacker::unpackForDrawing(CDocumentLevelMetadata& metadata,
                                               const shared_ptr<IPdfObjectSource>& source) {
    const CSourceInUse use(m_source, source);
    // The catalogue is kept beyond this step, because the later steps take their entries from it
    // and return early if it is null.
    m_catalog = m_source->getCatalogDictionary();
    const shared_ptr<IPDFDictionary> trailer = m_source->getTrailer();
    m_catalogCopy = createRoot(m_catalogStore, trailer ? trailer->get("Root") : nullptr);
    if (!m_catalog)
        return;
    attempt([&] { metadata.outputIntents = unpackOutputIntents(m_catalog->get("OutputIntents")); });
    attempt([&] { metadata.optionalContent = unpackOptionalContent(m_catalog->get("OCProperties")); });
    attempt([&] {
        const shared_ptr<IPDFDictionary> form = m_source->resolveCachedDictionary(m_catalog->get("AcroForm"));
        const auto need = form ? m_source->get<IPDFBoolean>(*form, "NeedAppearances") : nullptr;
        // The flag becomes false if the form or its entry is missing.
        metadata.formNeedsAppearances = need && need->getValue();
    });
}

void CDocumentObjectUnpacker::unpackForPages(CDocumentLevelMetadata& metadata,
                                             const shared_ptr<IPdfObjectSource>& source) {
    // The flag is set at the end of a run that had a catalogue. Without one it stays false, and a
    // repeated call merely hands out the same m_catalogStore again.
    if (m_isReadyForPages)
        return;
    const CSourceInUse use(m_source, source);
    metadata.objectStore = m_catalogStore;
    if (!m_catalog)
        return;
    // The form comes before the names, so objects that it shares with the attached files are
    // already in its stores when unpackEmbeddedFiles() runs. That method relies on independent
    // copies for this reason.
    attempt([&] { metadata.form = unpackForm(m_catalog->get("AcroForm")); });
    attempt([&] { unpackNames(m_catalog->get("Names"), metadata); });
    attempt([&] {
        const shared_ptr<IPDFObjectStore> store = createStore();
        if (const shared_ptr<IPDFObject> threads = m_catalog->get("Threads")) {
            unpackAsRoot(threads, store);
            metadata.threads = IThreads::create(store);
        }
    });
    attempt([&] {
        if (const shared_ptr<IPDFObject> labels = m_catalog->get("PageLabels")) {
            const shared_ptr<IPDFObjectStore> store = createStore();
            unpackAsRoot(labels, store);
            // The error ends this attempt before m_pageLabels is set, so labels that are no
            // dictionary count as no labels.
            if (!asDictionary(store->getRoot()))
                throwError(errUndefined);
            m_pageLabels = IPageLabels::create(m_root.get(), store);
        }
    });
    // Most of these keys have a reader of their own: OCProperties in the first step, Outlines and
    // Dests in the third, the others above. Pages and StructTreeRoot have none here and are just
    // left out of the catalogue's copy.
    unpackOtherEntries(
        *m_catalogCopy, *m_catalog, m_catalogStore,
        {"AcroForm", "Threads", "Pages", "OCProperties", "Outlines", "StructTreeRoot", "Names", "Dests", "PageLabels"});
    attempt([&] { unpackFileInformation(metadata); });
    m_isReadyForPages = true;
}

void CDocumentObjectUnpacker::unpackRest(CDocumentLevelMetadata& metadata, const shared_ptr<IPdfObjectSource>& source) {
    unpackForPages(metadata, source);
    if (!m_catalog)
        return;
    // The second step gave up the source when it returned, so it has to be taken again for the
    // rest of this one.
    const CSourceInUse use(m_source, source);
    // Bookmarks may lead to named destinations.
    CTargetReader targets(m_root.get(), m_domCatalog, m_source, m_documentIdentity);
    attempt([&] { unpackDests(metadata, targets); });
    attempt([&] { unpackDestsNameTree(metadata, targets); });
    // Both readers append to the same list, so it can be sorted only after the second of them.
    sortNamedDestinations(metadata.namedDestinations);
    const auto copyAction = [this](const shared_ptr<IPDFDictionary>& action) {
        const shared_ptr<IPDFObjectStore> store = createStore();
        // The last argument asks for an independent copy, so the store holds the action itself
        // even if another store already has one.
        static_cast<CObjectStore&>(*store).setRoot(unpackObject(action, store, true, true), nullptr);
        return store;
    };
    attempt([&] { metadata.outline = targets.unpackOutlines(m_catalog->get("Outlines"), copyAction); });
    // This comes last, because the copying in all three steps may add annotation stores.
    metadata.furtherObjectStores = m_annotationStores;
}

void CDocumentObjectUnpacker::unpackFileInformation(CDocumentLevelMetadata& metadata) {
    const shared_ptr<IPDFDictionary> trailer = m_source->getTrailer();
    if (!trailer)
        return;
    const shared_ptr<CPDFFileInformation> information = CPDFFileInformation::create();
    CPDFFileInformation::Fields& fields = information->fields;
    // Only an entry that is itself a reference is accepted. With anything else the field keeps its
    // initial value and the result is false.
    const auto takeReference = [](const IPDFDictionary& dictionary, const char* key, CPDFReference& reference) {
        const auto value = dynamicCast<IPDFReference>(dictionary.get(key));
        if (value)
            reference = value->getValue();
        return bool(value);
    };
    // A trailer without a reference to the catalogue ends the method here, before
    // metadata.fileInformation is assigned. The entries below are optional, so their results are
    // ignored.
    if (!takeReference(*trailer, "Root", fields.root))
        throwError(errUndefined);
    takeReference(*trailer, "Info", fields.info);
    takeReference(*trailer, "Encrypt", fields.encrypt);
    takeReference(*m_catalog, "Pages", fields.pages);
    if (const auto ids = m_source->get<IPDFArray>(*trailer, "ID")) {
        CEDLString* const texts[] = {&fields.firstId, &fields.secondId};
        // At most two identifiers are read. If the array has one element, the loop ends at i = 1
        // and secondId stays as it was.
        for (uint32_t i = 0; i < 2 && i < ids->getLength(); ++i)
            if (const auto id = dynamicCast<IPDFString>(m_source->resolve(ids->get(i))))
                *texts[i] = id->getValue();
    }
    const IPdfObjectSource::CXRefInfo table = m_source->getXRefInfo();
    fields.crossReferenceOffset = table.offset;
    fields.crossReferenceIsStream = table.isStream;
    // The size is one more than the highest object number: with objects 0 to 11 it is 12, and 12
    // is the first number not yet taken.
    fields.firstFreeObject = table.size;
    metadata.fileInformation = information;
}

// ----- the form

shared_ptr<IForm> CDocumentObjectUnpacker::unpackForm(const shared_ptr<IPDFObject>& value) {
    if (!value)
        return nullptr;
    const shared_ptr<IPDFDictionary> form = m_source->resolveDictionary(value);
    if (!form) {
        dizDebugMessage("DrunVexa::CDocumentObjectUnpacker::unpackAcroForm",
                        "AcroForm entry not a reachable dictionary. Attempting to continue.");
        return nullptr;
    }
    const shared_ptr<IPDFObjectStore> store = createStore();
    const shared_ptr<IPDFDictionary> copy = createRoot(store, value);
    CFormParts parts;
    unpackFields(copy, form, "Fields", store, parts, 0);
    // unpackFields() adds the entries of a dictionary before it goes down to the fields, so the
    // form's own entries run first. Objects that the form shares with its fields, such as fonts,
    // therefore get into the form's store. Each entry has its own attempt, so a failing one costs
    // neither the fields nor the other entries.
    for (const std::function<void()>& entries : parts.entries)
        attempt(entries);
    return IForm::create(m_root.get(), store, parts.fields);
}

void CDocumentObjectUnpacker::unpackFields(const shared_ptr<IPDFDictionary>& copy,
                                           const shared_ptr<IPDFDictionary>& source, const char* key,
                                           const shared_ptr<IPDFObjectStore>& store, CFormParts& parts, int depth) {
    constexpr int deepestField = 100;
    // This function runs after the call has returned, so it captures copies of the shared pointers
    // and not the references. The key is captured as a bare pointer, which stays valid because the
    // callers pass string literals.
    parts.entries.push_back([=, this] {
        unpackOtherEntries(*copy, *source, store, {key, "CO"});
        // The order of calculations names widgets. Their stores would take the fonts that they share with the form.
        attempt([&] { unpackEntry(*copy, *source, "CO", store); });
    });
    const shared_ptr<IPDFObject> value = source->get(key);
    const auto elements = dynamicCast<IPDFArray>(m_source->resolve(value));
    // The form has depth 0 and a field in its list depth 1. The Kids of a field at depth 100 are
    // still read, those of a field at depth 101 are not. This bounds the recursion.
    if (!elements || depth > deepestField)
        return;
    const shared_ptr<IPDFArray> list = IPDFArray::create(0);
    // A list that was an indirect object stays one: the new array is entered under the old
    // reference, so other places that name it find the same list. It is entered while still empty
    // and is filled below.
    if (const auto reference = dynamicCast<IPDFReference>(value)) {
        enter(reference, list, store);
        copy->put(key, reference);
    } else {
        copy->put(key, list);
    }
    for (uint32_t i = 0; i < elements->getLength(); ++i) {
        checkAbort();
        const shared_ptr<IPDFObject> element = elements->get(i);
        const shared_ptr<IPDFDictionary> field = m_source->resolveDictionary(element);
        if (!field)
            dizDebugMessage("DrunVexa::CDocumentObjectUnpacker::unpackFormField",
                            "Non Dict found where AcroForm field dictionary expected. Preserving.");
        if (!field || isAnnotation(*m_source, *field)) {
            // A null holds the place until all fields have their stores. The place is the length
            // of the new list and not i, because repeated fields are skipped: of the elements A, A
            // and a widget, the widget has i = 2 but gets place 1.
            const uint32_t place = list->getLength();
            list->append(IPDFNull::create());
            // What is no field must not become a reference to another store, which would stand for a widget.
            const bool independent = !field;
            parts.entries.push_back([=, this] { list->set(place, unpackObject(element, store, true, independent)); });
            continue;
        }
        const auto reference = dynamicCast<IPDFReference>(element);
        // This also ends a loop in which Kids lead back to a field further up. A field that is
        // written directly into the array has no reference and can't be recognised, so it gets a
        // new store each time.
        if (reference && m_storeOfCopy.contains(keyOf(reference->getValue())))
            continue; // a field has one place
        const shared_ptr<IPDFObjectStore> fieldStore = createStore();
        const shared_ptr<IPDFDictionary> fieldCopy = createRoot(fieldStore, element);
        // The store is listed before the recursion, which is what puts a parent ahead of the
        // fields below it.
        parts.fields.push_back(fieldStore);
        list->append(fieldStore->getRootReference());
        unpackFields(fieldCopy, field, "Kids", fieldStore, parts, depth + 1);
    }
}

// ----- names and what they stand for

void CDocumentObjectUnpacker::unpackNamedDestination(const CEDLString& key, const shared_ptr<IPDFObject>& value,
                                                     bool isName, bool isUTF8, CDocumentLevelMetadata& metadata,
                                                     CTargetReader& targets) {
    attempt([&] {
        const shared_ptr<IPDFObject> destination = m_source->resolve(value);
        if (!destination)
            return;
        m_source->keep(key.size() * IPdfObjectSource::bytesPerCharacter);
        const shared_ptr<IPDFObjectStore> store = createStore();
        // A destination from the dictionary is copied from the value as it stands there, one from
        // the name tree from what the value resolves to. Both copies are independent, so objects
        // that several destinations share are copied for each.
        unpackAsRoot(isName ? value : destination, store, &everything);
        // The target is also noted under its key for the bookmarks, which are read later. An
        // assignment replaces an earlier target with the same key, in agreement with
        // sortNamedDestinations().
        const shared_ptr<IDOMPageRectTarget> target = targets.unpackDestination(destination);
        (isName ? targets.catalogTargets : targets.namedTargets)[key] = target;
        metadata.namedDestinations.push_back(
            isName ? INamedDestination::createFromName(m_root.get(), key, store, target)
                   : INamedDestination::createFromText(m_root.get(), key, store, target, isUTF8));
    });
}

void CDocumentObjectUnpacker::unpackNames(const shared_ptr<IPDFObject>& value, CDocumentLevelMetadata& metadata) {
    if (!value)
        return;
    const shared_ptr<IPDFDictionary> names = m_source->resolveDictionary(value);
    if (!names) {
        dizDebugMessage("DrunVexa::CDocumentObjectUnpacker::unpackNames",
                        "Names not a reachable dictionary. Attempting to continue.");
        return;
    }
    const shared_ptr<IPDFDictionary> copy = createDictionary();
    if (const auto reference = dynamicCast<IPDFReference>(value)) {
        enter(reference, copy, m_catalogStore);
        m_catalogCopy->put("Names", reference);
    } else {
        m_catalogCopy->put("Names", copy);
    }
    // A missing entry counts as success. A failure costs only the attached files, and the other
    // names are still copied below.
    const bool filesAreRead = attempt([&] {
        if (const shared_ptr<IPDFObject> files = names->get("EmbeddedFiles"))
            metadata.embeddedFiles = IEmbeddedFiles::create(m_root.get(), unpackEmbeddedFiles(files));
    });
    if (!filesAreRead)
        reportLoss({"The attached files can't be read and were left out", nullptr});

    // The files have a store of their own by now, and the destinations follow in unpackRest().
    unpackOtherEntries(*copy, *names, m_catalogStore, {"EmbeddedFiles", "Dests"});
}

shared_ptr<IPDFObjectStore> CDocumentObjectUnpacker::unpackEmbeddedFiles(const shared_ptr<IPDFObject>& value) {
    const shared_ptr<IPDFObjectStore> store = createStore();
    // What the form shares with the files is copied, because these are listed and checked by themselves.
    unpackAsRoot(value, store, &everything);
    const shared_ptr<IPDFDictionary> tree = asDictionary(store->getRoot());
    const auto isThere = [this, &store](const shared_ptr<IPDFObject>& key, const shared_ptr<IPDFObject>& file) {
        if (const auto specification = dynamicCast<IPDFDictionary>(file)) {
            const PDFResolver resolve = [&store](const auto& object) { return resolveIn(*store, object); };
            const size_t characters =
                readFileName(*specification, resolve).size() + readText(resolve(specification->get("Desc"))).size();
            m_source->keep(characters * IPdfObjectSource::bytesPerCharacter);
        }
        // A file that is present is kept unless its specification is among those of the lost
        // files. A missing or null one is dropped and reported under its key, or under an empty
        // name if the key is no string.
        if (file && file->getType() != ePDFNull)
            return std::ranges::find(m_specificationsOfLostFiles, file) == m_specificationsOfLostFiles.end();
        const auto name = dynamicCast<IPDFString>(key);
        reportLoss(lossAttachedFile, name ? name->getTextString() : CEDLString());
        return false;
    };
    if (tree && !filterNameTree(*store, tree, isThere))
        reportLoss({"Some attached files can't be read and were left out", nullptr});
    return store;
}

void CDocumentObjectUnpacker::unpackDests(CDocumentLevelMetadata& metadata, CTargetReader& targets) {
    const shared_ptr<IPDFDictionary> destinations = m_source->resolveDictionary(m_catalog->get("Dests"));
    for (uint32_t i = 0; destinations && i < destinations->getLength(); ++i) {
        if (const shared_ptr<IPDFName> key = destinations->getKeyAt(i))
            unpackNamedDestination(key->getValue(), destinations->getValueAt(i), true, false, metadata, targets);
    }
}

// Of two destinations with the same name the later one counts; a node that lies below itself is read once.
void CDocumentObjectUnpacker::unpackDestsNameTree(CDocumentLevelMetadata& metadata, CTargetReader& targets) {
    const shared_ptr<IPDFDictionary> names = m_source->resolveDictionary(m_catalog->get("Names"));
    if (!names)
        return;
    std::set<CPDFReference> seen;
    // The vector serves as a stack, which avoids recursion however deep the tree is.
    std::vector<shared_ptr<IPDFObject>> nodes{names->get("Dests")}; // the next is the last
    while (!nodes.empty()) {
        checkAbort();
        const shared_ptr<IPDFObject> next = std::move(nodes.back());
        nodes.pop_back();
        const auto reference = dynamicCast<IPDFReference>(next);
        if (reference && !seen.insert(reference->getValue()).second)
            continue;
        const shared_ptr<IPDFDictionary> node = m_source->resolveDictionary(next);
        if (!node)
            continue;
        if (const auto kids = m_source->get<IPDFArray>(*node, "Kids")) {
            // The kids are pushed from last to first, so that they are popped in their order in
            // the file. For the kids A and B, B is pushed first, then A is popped and read with
            // all that lies below it before B. The rule that the later destination counts depends
            // on this order.
            for (uint32_t i = kids->getLength(); i-- > 0;)
                nodes.push_back(kids->get(i));
            continue;
        }
        const auto pairs = m_source->get<IPDFArray>(*node, "Names");
        // A key at the end without a value is passed over: with five elements, i takes the values
        // 0 and 2.
        for (uint32_t i = 0; pairs && i + 1 < pairs->getLength(); i += 2) {
            if (const auto key = dynamicCast<IPDFString>(m_source->resolve(pairs->get(i))))
                unpackNamedDestination(key->getValue(), pairs->get(i + 1), false, key->isUTF8(), metadata, targets);
        }
    }
}

// ----- layers: every dictionary gets a store of its own

void CDocumentObjectUnpacker::copyByRules(IPDFDictionary& target, const IPDFDictionary& source,
                                          const shared_ptr<IPDFObjectStore>& store, const Descriptor& rules,
                                          std::string_view exception) {
    for (uint32_t i = 0; i < source.getLength(); ++i) {
        const shared_ptr<IPDFName> key = source.getKeyAt(i);
        // The caller handles the excepted key itself. A key that the rules don't mention is copied
        // as well, because the rules only decide whether its value is copied independently.
        if (key && key->getValue() != exception)
            target.put(key, unpackObject(source.getValueAt(i), store, true, rules.copiesIndependently(key->getValue()),
                                         rules.getKeyDescriptor(key->getValue())));
    }
}

// Returns the root reference of the listed store that was made for this indirect object, or null.
shared_ptr<IPDFFarReference> CDocumentObjectUnpacker::findRootAmong(const shared_ptr<IPDFObject>& value,
                                                                    const CObjectStoreList& stores) const {
    const auto reference = dynamicCast<IPDFReference>(value);
    const auto found = reference ? m_storeOfCopy.find(keyOf(reference->getValue())) : m_storeOfCopy.end();
    // An object may have been copied into a store of another kind, which is of no use to the
    // caller, so the store must be in the given list.
    if (found == m_storeOfCopy.end() || std::find(stores.begin(), stores.end(), found->second) == stores.end())
        return nullptr;
    const shared_ptr<IPDFFarReference> root = found->second->getRootReference();
    // A store also holds objects below its root. One of these must not pass for the root, or the
    // caller would get a reference to the wrong dictionary.
    return root->getValue().reference == reference->getValue() ? root : nullptr;
}

// Places that name the same object share its store.
shared_ptr<IPDFFarReference> CDocumentObjectUnpacker::unpackOnce(const shared_ptr<IPDFObject>& value,
                                                                 CObjectStoreList& stores, const Descriptor& rules) {
    // A value that is no reference is never found, so a dictionary written in two places gets two
    // stores.
    if (const shared_ptr<IPDFFarReference> known = findRootAmong(value, stores))
        return known;
    const shared_ptr<IPDFObjectStore> store = createStore();
    unpackAsRoot(value, store, &rules);
    stores.push_back(store);
    return store->getRootReference();
}

shared_ptr<IPDFObjectStore> CDocumentObjectUnpacker::unpackGroup(const shared_ptr<IPDFReference>& reference,
                                                                 CObjectStoreList& usages) {
    static const CIndependentCopyDescriptor groupRules("Type;Name;Intent;");
    static const CIndependentCopyDescriptor usageRules(
        "+CreatorInfo;Creator;Subtype;-CreatorInfo;+Language;Lang;Preferred;-Language;+Export;ExportState;-Export;"
        "+Zoom;min;max;-Zoom;+Print;Subtype;PrintState;-Print;+View;ViewState;-View;+User;Type;Name;-User;"
        "+PageElement;Subtype;-PageElement;");
    const shared_ptr<IPDFDictionary> group = m_source->resolveDictionary(reference);
    if (!group)
        return nullptr;
    const shared_ptr<IPDFObjectStore> store = createStore();
    const shared_ptr<IPDFDictionary> copy = createRoot(store, reference);
    const shared_ptr<IPDFObject> usage = group->get("Usage");
    // A usage that is no dictionary is left out altogether, because copyByRules() skips the key in
    // either case.
    if (m_source->resolveDictionary(usage))
        copy->put("Usage", unpackOnce(usage, usages, usageRules));
    copyByRules(*copy, *group, store, groupRules, "Usage");
    return store;
}

shared_ptr<IPDFFarReference> CDocumentObjectUnpacker::unpackConfiguration(const shared_ptr<IPDFObject>& value,
                                                                          IOptionalContent::CStores& stores) {
    // Lists such as ON, OFF and Order are copied independently, but no rules apply to their
    // elements. The groups named there are thus not copied again, and the references lead to the
    // groups' stores. Only for Intent do the rules reach the elements.
    static const CIndependentCopyDescriptor rules(
        "Name;Creator;BaseState;ON;OFF;+Intent;@;-Intent;Order;ListMode;RBGroups;Locked;");
    static const CIndependentCopyDescriptor applicationRules("Event;OCGs;Category;");
    // The default configuration may be listed among the others too. If D and an element of Configs
    // name the same object, both get a reference to one store, and stores.configurations holds it
    // once.
    if (const shared_ptr<IPDFFarReference> known = findRootAmong(value, stores.configurations))
        return known;
    const shared_ptr<IPDFDictionary> configuration = m_source->resolveDictionary(value);
    if (!configuration)
        return nullptr;
    const shared_ptr<IPDFObjectStore> store = createStore();
    const shared_ptr<IPDFDictionary> copy = createRoot(store, value);
    if (const auto applications = m_source->get<IPDFArray>(*configuration, "AS")) {
        const shared_ptr<IPDFArray> array = IPDFArray::create(0);
        // Elements that are no dictionaries are dropped, so the new array may be shorter than the
        // old one.
        for (uint32_t i = 0; i < applications->getLength(); ++i)
            if (m_source->resolveDictionary(applications->get(i)))
                array->append(unpackOnce(applications->get(i), stores.usageApplications, applicationRules));
        copy->put("AS", array);
    }
    copyByRules(*copy, *configuration, store, rules, "AS");
    stores.configurations.push_back(store);
    return store->getRootReference();
}

shared_ptr<IOptionalContent> CDocumentObjectUnpacker::unpackOptionalContent(const shared_ptr<IPDFObject>& value) {
    if (!value)
        return nullptr;
    const shared_ptr<IPDFDictionary> properties = m_source->resolveDictionary(value);
    if (!properties) {
        dizDebugMessage("DrunVexa::CDocumentObjectUnpacker::unpackOptionalContent",
                        "OCProperties entry not a reachable dictionary. Attempting to continue.");
        return nullptr;
    }
    IOptionalContent::CStores stores;
    stores.properties = createStore();
    const shared_ptr<IPDFDictionary> copy = createRoot(stores.properties, value);
    // Groups first: what else names them finds their stores.
    const shared_ptr<IPDFArray> groups = IPDFArray::create(0);
    const auto listed = m_source->get<IPDFArray>(*properties, "OCGs");
    std::set<CPDFReference> seen;
    for (uint32_t i = 0; listed && i < listed->getLength(); ++i) {
        const auto reference = dynamicCast<IPDFReference>(listed->get(i));
        // A group is identified by its reference, so a direct element is skipped, and a group
        // listed twice gets one store and one place.
        if (!reference || !seen.insert(reference->getValue()).second)
            continue;
        if (const shared_ptr<IPDFObjectStore> store = unpackGroup(reference, stores.usages)) {
            stores.groups.push_back(store);
            groups->append(store->getRootReference());
        }
    }
    // The list is written even if it is empty, and it names the roots of the new stores instead of
    // the file's objects.
    copy->put("OCGs", groups);
    // Without a default configuration all groups are on.
    shared_ptr<IPDFObject> chosen = properties->get("D");
    // After this the value is a dictionary in any case, so unpackConfiguration() finds one and D
    // gets a reference, not null.
    if (!m_source->resolveDictionary(chosen))
        chosen = createDictionary();
    copy->put("D", unpackConfiguration(chosen, stores));
    if (const auto configurations = m_source->get<IPDFArray>(*properties, "Configs")) {
        const shared_ptr<IPDFArray> array = IPDFArray::create(0);
        for (uint32_t i = 0; i < configurations->getLength(); ++i)
            if (const shared_ptr<IPDFFarReference> configuration = unpackConfiguration(configurations->get(i), stores))
                array->append(configuration);
        copy->put("Configs", array);
    }
    // The three excluded keys have already been written or deliberately left out, and a plain copy
    // would undo that.
    unpackOtherEntries(*copy, *properties, stores.properties, {"OCGs", "D", "Configs"});
    return IOptionalContent::create(m_root.get(), stores);
}

} // namespace DrunVexa

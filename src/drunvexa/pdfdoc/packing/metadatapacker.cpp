// The packer's course through a document, and the parts of the catalogue that have stores of their own.
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/forms/formdefaults.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/pagelabels.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/streams/edlstream.h"
#include "controller/uniqueid.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"
#include "dom/nodes/dompage.h"
#include "dom/xmp/xmp.h"
#include "platform/random.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint32_t xmpPadding = 2048; // bytes, for an editor that changes the packet in place

// The number is read as signed, so 0xFFFFFFFF becomes -1 and gives null, while 12 gives a
// reference. Callers can then test the pointer to learn whether the file has such an object.
shared_ptr<IPDFReference> referenceIfNumbered(const CPDFReference& reference) {
    return int32_t(reference.objectNumber) >= 0 ? IPDFReference::create(reference) : nullptr;
}

// The cast is unchecked and relies on the store being a CObjectStore. A null store counts as one
// without a root.
bool hasRoot(const shared_ptr<IPDFObjectStore>& store) { return store && static_cast<CObjectStore&>(*store).hasRoot(); }

} // namespace

CMetadataPacker::CMetadataPacker() = default;
CMetadataPacker::~CMetadataPacker() = default;

// The object packer is made in beginDocument, so its absence means that no document has been
// begun. After endDocument the check still passes, since nothing here resets the packer.
void CMetadataPacker::requireDocument() const {
    if (!m_objects)
        throwError(errUndefined);
}

CPDFReference CMetadataPacker::mapReference(const CPDFFarReference& reference) {
    requireDocument();
    return m_objects->mapReference(reference);
}

void CMetadataPacker::setLinkInfo(ILinkScannerTransform::Links links, ILinkScannerTransform::Targets targets) {
    m_links = std::move(links);
    m_linkTargets = std::move(targets);
}

// Nothing is read from the store yet. endDocument merges it, and skips that step if the store is
// null.
void CMetadataPacker::setAssociatedFilesStore(const shared_ptr<IPDFObjectStore>& store) {
    m_associatedFilesStore = store;
}

// ----- the beginning

void CMetadataPacker::beginDocument(IEDLClassFactory* factory, const shared_ptr<CDocumentLevelMetadata>& metadata,
                                    const shared_ptr<IDOMMetadata>& information, IXmp* xmp, const COptions& options) {
    // Information and packet aren't checked here, because a null one merely skips its steps at the
    // end of this method.
    if (!factory || !metadata)
        throwError(errBadArguments);
    // The storage is set once and isn't reset here, so a packer can't be begun a second time, not
    // even after a first attempt that threw once the storage was there.
    if (m_storage)
        throwError(errUndefined);
    metadata->complete();
    m_factory = factory;
    m_options = options;
    m_document = metadata;
    m_storage = Storage::create(factory, createInstance<IDOMCatalog>(factory, classid::CDOMCatalog));

    // Without a file there are no numbers to keep, and no store has the id that is drawn here.
    const bool isFromFile = metadata->fileInformation && hasRoot(metadata->objectStore);
    const int64_t sourceId = isFromFile ? getSourceId(metadata->objectStore) : int64_t(dizNewUniqueID());
    // New objects must not take numbers that the file uses, so the packer is told where the free
    // ones begin. Without a file no number is taken, hence 0.
    const uint32_t firstFreeNumber = isFromFile ? uint32_t(metadata->fileInformation->fields.firstFreeObject) : 0;
    m_objects = std::make_unique<CObjectPacker>(m_storage, sourceId, firstFreeNumber, options.utf8TextStrings);
    // The trailer and the numbers of the file's catalogue and information have to be in place
    // before anything is packed. In a document without a file, numbering starts at 1, as PDF keeps
    // object 0 for the head of the free list.
    if (metadata->fileInformation)
        takeFileInformation();
    else
        m_storage->addFreeObjectNumbers(1, 0);

    // This copies the file's catalogue entries and has to come first. The steps below set
    // AcroForm, Threads and others from the metadata; if the copy came after them, it would put
    // the file's entries back over theirs.
    packCatalog();
    if (metadata->embeddedFiles) {
        // A store that packs to nothing adds no entry, and then no names dictionary is made for it
        // either.
        if (const auto files = m_objects->packStore(metadata->embeddedFiles->getUpdatedObjectStore(), false))
            getNamesForWriting()->put("EmbeddedFiles", files);
    }
    if (metadata->form)
        m_storage->setCatalogEntry("AcroForm", packForm(metadata->form));
    packOptionalContentGroups();
    if (metadata->threads)
        m_storage->setCatalogEntry("Threads", m_objects->packStore(metadata->threads->getObjectStore(), false));
    if (information) {
        packViewerSettings(*information);
        packDocumentInfo(*information);
    }
    if (xmp)
        packXmp(*xmp);
}

void CMetadataPacker::takeFileInformation() {
    const CPDFFileInformation::Fields& file = m_document->fileInformation->fields;
    Storage::CTrailer& trailer = m_storage->trailer;
    // The initializer goes by position, so its order must match that of the members of CTrailer.
    // Root, info and encryption are null where the file has no number for them.
    trailer = {referenceIfNumbered(file.root),
               referenceIfNumbered(file.info),
               referenceIfNumbered(file.encrypt),
               file.firstId,
               file.secondId,
               file.crossReferenceOffset,
               file.crossReferenceIsStream};
    // The output's own catalogue goes under the number that the file's had, so the root reference
    // in the trailer leads to the new one. The information dictionary is treated alike below.
    if (trailer.root)
        m_storage->setObject(file.root, m_storage->getCatalog());
    if (trailer.info)
        m_storage->setObject(file.info, m_storage->getInfo());
    m_storage->setCatalogEntry("Pages", referenceIfNumbered(file.pages));
    m_storage->addFreeObjectNumbers(file.firstFreeObject, 0);
}

// The labels are made from the output's pages, and the packet from the output's own.
void CMetadataPacker::packCatalog() {
    const shared_ptr<IPDFObjectStore>& store = m_document->objectStore;
    if (!hasRoot(store))
        return;
    // A root that isn't a dictionary is an error, whereas a store without a root just leaves the
    // catalogue as it is.
    const auto catalog = dynamicCast<IPDFDictionary>(store->getRoot());
    if (!catalog)
        throwError(errUndefined);
    for (uint32_t i = 0; i < catalog->getLength(); ++i) {
        const shared_ptr<IPDFName> key = catalog->getKeyAt(i);
        if (key && key->getValue() != "PageLabels" && key->getValue() != "Metadata")
            m_storage->setCatalogEntry(key->getValue(),
                                       m_objects->packObject(catalog->getValueAt(i), store, key->getValue()));
    }
    m_objects->noteImportedObjects(store);
}

shared_ptr<IPDFDictionary> CMetadataPacker::getNamesForWriting() {
    const shared_ptr<IPDFObject> entry = m_storage->getCatalog()->get("Names");
    // There are three cases. A dictionary behind a reference is marked as changed, since the
    // caller will add to it. One that stands in the catalogue itself is set there again. If there
    // is none, or the entry is something else, a new one is made and set.
    auto names = dynamicCast<IPDFDictionary>(m_storage->resolve(entry));
    if (names && entry->getType() == ePDFReference) {
        m_storage->markChanged(entry);
        return names;
    }
    if (!names)
        names = IPDFDictionary::create(m_factory);
    m_storage->setCatalogEntry("Names", names);
    return names;
}

shared_ptr<IPDFObject> CMetadataPacker::packForm(const shared_ptr<IForm>& form) {
    // addForm looks through this list to recognize a form that comes again. The list also keeps
    // the form alive, which m_fontNames needs, as its keys are plain pointers to forms.
    m_forms.push_back(form);
    CObjectStoreList fieldStores;
    // The call also fills fieldStores with the stores of the fields, which are packed one by one
    // after that of the form.
    const shared_ptr<IPDFObjectStore> store = form->prepareStoreForWriting(fieldStores);
    const shared_ptr<IPDFObject> packed = m_objects->packStore(store, false);
    for (const shared_ptr<IPDFObjectStore>& fieldStore : fieldStores)
        m_objects->packRootAnew(fieldStore);
    // Top fields are noted with both their identity in the source and their reference in the
    // output. keepFieldsApart needs the first to tell documents apart and the second to find the
    // dictionary that it may rename.
    for (const shared_ptr<IFormField>& field : form->getFields()) {
        const CPDFFarReference identity = field->getObjectStore()->getRootReference()->getValue();
        m_topFields.emplace_back(identity, m_objects->mapReference(identity));
    }

    // The whole tree of fields is walked with a list in place of recursion, so deep nesting
    // doesn't use up the call stack. A widget is mapped to the field that holds it directly, not
    // to the top one.
    for (IFieldHolder::Fields waiting = form->getFields(); !waiting.empty();) {
        const shared_ptr<IFormField> field = std::move(waiting.back());
        waiting.pop_back();
        for (const shared_ptr<IAnnotationReference>& widget : field->getWidgets())
            m_widgetParents[widget->getIdentity()] = field->getObjectStore()->getRootReference();
        const IFieldHolder::Fields kids = field->getFields();
        waiting.insert(waiting.end(), kids.begin(), kids.end());
    }
    return packed;
}

void CMetadataPacker::addForm(const shared_ptr<IForm>& form) {
    requireDocument();
    const auto identityOf = [](IForm& one) { return one.getObjectStore()->getRootReference()->getValue(); };
    // Forms are compared by the identity of their root object, not by pointer, so two form objects
    // read from the same file count as one. The null check below comes before the first use of
    // this.
    const auto isSame = [&](const shared_ptr<IForm>& known) { return identityOf(*known) == identityOf(*form); };
    if (!form || std::ranges::any_of(m_forms, isSame))
        return;
    // Packing also registers the form's top fields and widgets, so that has happened even if one
    // of the returns below ends the method early.
    const shared_ptr<IPDFObject> packed = packForm(form);
    const auto added = dynamicCast<IPDFDictionary>(m_storage->resolve(packed));
    if (!added)
        return;
    added->remove("XFA"); // It describes the other document's pages alone.
    const auto own = m_storage->get<IPDFDictionary>(*m_storage->getCatalog(), "AcroForm");
    // If the output has no form yet, the packed one becomes its form as a whole and there is
    // nothing to merge.
    if (!own)
        return m_storage->setCatalogEntry("AcroForm", packed);

    for (const char* key : {"Fields", "CO"}) {
        const auto list = m_storage->get<IPDFArray>(*own, key), more = m_storage->get<IPDFArray>(*added, key);
        // A list that the output lacks is taken over whole. It isn't entered in m_listedFields
        // here; that happens when a further form finds the list and has one to add.
        if (!list && more)
            own->put(key, more);
        if (!list || !more)
            continue;
        // Pages of this document may have been put into the first one, and their fields with them.
        const auto [listed, isFirstTime] = m_listedFields.try_emplace(key);
        // The test also enters the reference, so asking twice about one field gives true and then
        // false. Objects that aren't references can't be compared this way and count as new.
        const auto isNew = [&listed](const shared_ptr<IPDFObject>& field) {
            const auto reference = dynamicCast<IPDFReference>(field);
            return !reference || listed->second.insert(reference->getValue()).second;
        };
        // On the first merge for this key, the fields that are already listed are entered, and the
        // results are ignored. If the output lists objects 12 and 15 and the new form brings 15
        // and 20, the set starts as 12 and 15, so only 20 is appended.
        for (uint32_t i = 0; isFirstTime && i < list->getLength(); ++i)
            isNew(list->get(i));
        for (uint32_t i = 0; i < more->getLength(); ++i)
            if (const shared_ptr<IPDFObject> field = more->get(i); isNew(field))
                list->append(field);
    }
    // Only a true value is carried over, so a later form can switch this on but not off.
    if (const auto need = m_storage->get<IPDFBoolean>(*added, "NeedAppearances"); need && need->getValue())
        own->put("NeedAppearances", need);
    // Fields choose their fonts by the names of these resources.
    const auto resources = m_storage->get<IPDFDictionary>(*own, "DR"),
               more = m_storage->get<IPDFDictionary>(*added, "DR");
    if (!resources && more)
        own->put("DR", more);
    // This must run before the loop below, which leaves out names that are already known. A font
    // whose name clashes would be lost there, so it is first added under its new name.
    if (resources && more)
        addFieldFonts(*form, *resources, *more);
    // Resources are merged by kind, such as Font. A kind that the form lacks is copied whole;
    // otherwise just the names that it lacks are added, and its own entries stay as they are.
    for (uint32_t i = 0; resources && more && i < more->getLength(); ++i) {
        const shared_ptr<IPDFName> kind = more->getKeyAt(i);
        if (!kind)
            continue;
        const auto known = m_storage->get<IPDFDictionary>(*resources, kind->getValue());
        const auto further = m_storage->get<IPDFDictionary>(*more, kind->getValue());
        for (uint32_t k = 0; known && further && k < further->getLength(); ++k)
            if (const shared_ptr<IPDFName> name = further->getKeyAt(k); name && !known->get(name->getValue()))
                known->copyEntry(further, k);
        if (!known)
            resources->copyEntry(more, i);
    }
}

// Fonts whose names the form has for others get new ones, which completeWidget gives to the fields.
void CMetadataPacker::addFieldFonts(const IForm& form, const IPDFDictionary& resources, const IPDFDictionary& more) {
    const PDFResolver resolve = [this](const shared_ptr<IPDFObject>& object) { return m_storage->resolve(object); };
    const auto known = m_storage->get<IPDFDictionary>(resources, "Font"),
               further = m_storage->get<IPDFDictionary>(more, "Font");
    const std::map<CEDLString, CEDLString> names = renameClashingFonts({known, resolve}, {further, resolve});
    for (const auto& [name, newName] : names)
        if (!known->get(newName))
            known->put(newName, further->get(name));
    // Noted only if something was renamed, so a form that isn't in this map keeps its font names.
    if (!names.empty())
        m_fontNames[&form] = names;
}

// Hashes of type and value by that of the name below the top field. The names themselves repeat those of all fields
// above, which takes long where fields are nested deep.
using FieldValues = std::map<uint64_t, uint64_t>;

static FieldValues listFieldValues(const CPDFDocumentStorage& storage, const shared_ptr<IPDFDictionary>& top) {
    FieldValues values;
    // Damaged files may have kids that lead back to a field above them. Visiting a dictionary once
    // makes the walk end.
    std::set<const IPDFDictionary*> seen;
    for (std::vector waiting{std::pair(uint64_t(0), top)}; !waiting.empty();) {
        const auto [name, field] = std::move(waiting.back());
        waiting.pop_back();
        if (!seen.insert(field.get()).second)
            continue;
        uint64_t hash = 0;
        // The two hashes are joined in order: if the type gives 5 and the value 7, the result is 5
        // * 31 + 7 = 162. An object without readable text gives its own hash instead.
        for (const char* key : {"FT", "V"}) {
            const shared_ptr<IPDFObject> value = storage.get(*field, key);
            const CEDLString text = readText(value); // One program writes UTF-16 where another doesn't.
            hash = hash * 31 + (value && text.empty() ? value->hash() : std::hash<CEDLString>()(text));
        }
        values.try_emplace(name, hash); // Copies of a page bring a name again.
        const auto kids = storage.get<IPDFArray>(*field, "Kids");
        for (uint32_t i = 0; kids && i < kids->getLength(); ++i) {
            const auto kid = dynamicCast<IPDFDictionary>(storage.resolve(kids->get(i)));
            // Kids without a partial name aren't fields of their own, typically just widgets, and
            // are passed over.
            if (const auto partialName = kid ? storage.get<IPDFString>(*kid, "T") : nullptr) {
                // The kid starts with the hash of the field above it, and its own partial name is
                // then worked into that entry. Equal paths below the top field thus give equal
                // hashes in different documents.
                waiting.emplace_back(name, kid);
                hashText(partialName->getTextString(), waiting.back().first);
            }
        }
    }
    return values;
}

// Viewers take fields of one name for one field, and show one value in all of them. So where pages of several documents
// bring fields that share a name but not a value, only the first keeps the name; the document's own fields come first.
// Fields of one document that shared a name go on sharing one.
void CMetadataPacker::keepFieldsApart() {
    // Fields that keep their numbers are those of the document's own file. They move to the front
    // and so claim their names first; the order within both groups stays as it was.
    std::stable_partition(m_topFields.begin(), m_topFields.end(),
                          [this](const auto& field) { return m_objects->keepsNumber(field.first); });
    struct CNamed {
        int64_t sourceId;
        FieldValues values;
    };
    std::map<CEDLString, CNamed> named;
    for (const auto& [identity, reference] : m_topFields) {
        const auto field = dynamicCast<IPDFDictionary>(m_storage->lookupReference(reference));
        const CEDLString name = field ? readText(m_storage->get(*field, "T")) : CEDLString();
        if (name.empty())
            continue;
        const CNamed own{identity.sourceId, listFieldValues(*m_storage, field)};
        // If the name is new, the field is compared with its own entry, and the equal source makes
        // it pass below.
        CNamed& first = named.try_emplace(name, own).first->second;
        // Only names that both sides have can disagree. If the first has a = 1 and b = 2, then b =
        // 2 with c = 3 agrees, but b = 9 doesn't.
        const bool agrees = std::ranges::all_of(own.values, [&first](const auto& value) {
            const auto known = first.values.find(value.first);
            return known == first.values.end() || known->second == value.second;
        });
        if (first.sourceId == own.sourceId || agrees) {
            // What agreed is added, so the next field of this name is compared with the values of
            // those before it, too. Values that are already known stay.
            first.values.insert(own.values.begin(), own.values.end());
            continue;
        }
        // The new name belongs to the source and the old name together. Two fields of one document
        // that both have to give up a name therefore get the same new one.
        CEDLString& newName = m_newFieldNames[{identity.sourceId, name}];
        if (newName.empty())
            newName = platform::make_uuid_text();
        field->put("T", IPDFString::createTextString(newName));
        m_storage->markChanged(IPDFReference::create(reference));
    }
    // The names must be complete before the actions are changed, as renameFieldsInActions looks
    // them up by source and old name.
    noteNewFieldNames();
    for (const auto& [reference, sourceId] : m_foreignPages) {
        const IPDFDictionary& page = *m_storage->findPage(reference)->dictionary;
        renameFieldsInActions(page, sourceId);
        const auto annotations = m_storage->get<IPDFArray>(page, "Annots");
        for (uint32_t i = 0; annotations && i < annotations->getLength(); ++i)
            if (const auto annotation = dynamicCast<IPDFDictionary>(m_storage->resolve(annotations->get(i))))
                renameFieldsInActions(*annotation, sourceId);
    }
}

// Some fields have got new names before they came here.
void CMetadataPacker::noteNewFieldNames() {
    const std::map<CPDFFarReference, CPDFReference> topFields(m_topFields.begin(), m_topFields.end());
    for (const auto& [sourceId, source] : m_foreignSources) {
        for (const shared_ptr<IFormField>& field : source->form ? source->form->getFields() : IForm::Fields()) {
            const auto top = topFields.find(field->getObjectStore()->getRootReference()->getValue());
            // A field that isn't in the output gives null here and is skipped. For the others, the
            // name in their form is compared with the one that was written, and a difference is
            // noted as a renaming.
            const auto written =
                top != topFields.end() ? asDictionary(m_storage->lookupReference(top->second)) : nullptr;
            const CEDLString name = written ? readText(m_storage->get(*written, "T")) : CEDLString();
            if (!name.empty() && !field->getPartialName().empty() && name != field->getPartialName())
                m_newFieldNames[{sourceId, field->getPartialName()}] = name;
        }
    }
}

// Buttons, bookmarks and pages name the fields that they reset, send or hide. They go on meaning those of their own
// document.
void CMetadataPacker::renameFieldsInActions(const IPDFDictionary& holder, int64_t sourceId) const {
    if (m_newFieldNames.empty())
        return;
    // An action may refer to a field in place of naming it.
    const auto rename = [&](const shared_ptr<IPDFObject>& field) -> shared_ptr<IPDFObject> {
        // Only the part before the first dot is looked up, because only top fields are renamed. If
        // Address has become X, then Address.City becomes X.City; a name without a dot is looked
        // up whole.
        const CEDLString name = readText(m_storage->resolve(field)), top = name.substr(0, name.find('.'));
        const auto newName = m_newFieldNames.find({sourceId, top});
        if (newName == m_newFieldNames.end())
            return field;
        return IPDFString::createTextString(newName->second + name.substr(top.size()));
    };
    for (const CHeldAction& action : listActions(holder)) {
        const auto type = m_storage->get<IPDFName>(*action.dictionary, "S");
        const char* const key = type && type->getValue() == "Hide" ? "T" : "Fields"; // to reset or submit
        const shared_ptr<IPDFObject> fields = action.dictionary->get(key);
        // The entry may be a list or a single field. A list is changed in place, while a single
        // field is put back under its key.
        const auto list = dynamicCast<IPDFArray>(m_storage->resolve(fields));
        for (uint32_t i = 0; list && i < list->getLength(); ++i)
            list->set(i, rename(list->get(i)));
        if (fields && !list)
            action.dictionary->put(key, rename(fields));
    }
}

// Each layer is packed once, before the content that names it is written.
void CMetadataPacker::packOptionalContentGroups() {
    if (!m_document->optionalContent)
        return;
    // A removed layer that has been packed already stays in the output, since content written
    // earlier may name it.
    for (const CPDFFarReference& identity : m_document->optionalContent->getRemovedGroups()) {
        if (!m_storage->optionalContentGroups.contains(identity))
            m_objects->removeObject(identity);
    }
    for (const shared_ptr<IOptionalContentGroup>& group : m_document->optionalContent->getGroups()) {
        const CPDFFarReference identity = group->getReference()->getIdentity();
        // This method may run several times for one document. An identity that is already in the
        // table was packed before, so only layers that are new since then go on.
        if (!m_storage->optionalContentGroups.try_emplace(identity, m_objects->mapReference(identity)).second)
            continue;
        CObjectStoreList usages;
        m_objects->packRootAnew(group->prepareStoreForWriting(usages));
        for (const shared_ptr<IPDFObjectStore>& usage : usages)
            m_objects->packStore(usage, true);
    }
}

void CMetadataPacker::packXmp(IXmp& xmp) {
    const shared_ptr<IPDFStream> stream = IPDFStream::create(m_factory, xmp.serialize(xmpPadding));
    stream->put("Type", IPDFName::create(m_factory, "Metadata"));
    stream->put("Subtype", IPDFName::create(m_factory, "XML"));
    // A second packet takes over the object number of the first, so the catalogue's reference
    // stays right and no outdated packet is left behind.
    if (const auto former = dynamicCast<IPDFReference>(m_storage->getCatalog()->get("Metadata")))
        m_storage->setObject(former->getValue(), stream);
    else
        m_storage->setCatalogEntry("Metadata", m_storage->addObject(stream));
}

// ----- the end

void CMetadataPacker::endDocument() {
    requireDocument();
    listTopFields();
    keepFieldsApart();
    joinCopiedFields();
    packStructure();
    packOptionalContent();
    if (m_pageLabels)
        m_storage->setCatalogEntry("PageLabels", m_pageLabels->getPageLabelsDictionary());
    if (m_associatedFilesStore)
        mergeAssociatedFiles();
    checkOpenAction();
    // A link may lead to a page that was added after its own. Which destinations are lost can be
    // told only now, when no more pages come.
    findLostNames();
    packBeads();
    packScannedLinks();
    if (m_options.writeOutlines)
        m_storage->setCatalogEntry("Outlines", packOutlines());
    aimNamedLinks();
    dropLostLinks();
    moveDestinations();
    packNamedDestinations();
    for (const shared_ptr<IPDFObjectStore>& store : m_document->furtherObjectStores) {
        // These stores are required to have a root, unlike those of the foreign sources below,
        // which are skipped if they have none.
        if (!hasRoot(store))
            throwError(errUndefined);
        m_objects->packStore(store, true);
    }
    // Pages of other documents may share objects with the catalogues there. What they share with the forms is in this
    // one's form by now.
    for (const auto& [sourceId, source] : m_foreignSources)
        if (hasRoot(source->objectStore))
            m_objects->noteImportedObjects(source->objectStore);
    // This comes last because the steps above still pack objects and note which ones are imported.
    m_objects->writeDeferredObjects();
}

void CMetadataPacker::packOptionalContent() {
    if (!m_document->optionalContent)
        return;
    // Layers that were added after the last page still have to be packed before the properties
    // that list them.
    packOptionalContentGroups();
    CObjectStoreList stores;
    const shared_ptr<IPDFObjectStore> store = m_document->optionalContent->prepareStoreForWriting(stores);
    m_storage->setCatalogEntry("OCProperties", m_objects->packStore(store, false));
    for (const shared_ptr<IPDFObjectStore>& part : stores)
        m_objects->packStore(part, true);
}

} // namespace DrunVexa

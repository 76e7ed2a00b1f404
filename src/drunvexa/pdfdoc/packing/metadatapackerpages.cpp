// The output's pages: their dictionaries, boxes and annotations.
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdoc/forms/fieldtext.h"
#include "drunvexa/pdfdoc/forms/formdefaults.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/pagelabels.h"
#include "drunvexa/pdfmeta/annotationimport.h"

#include "controller/attempt.h"
#include "controller/edlclassfactory.h"
#include "dom/domproperties.h"
#include "dom/annotations/domannotation.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompage.h"

#include <algorithm>
#include <map>

using namespace DIZ;

namespace DrunVexa {

namespace {

using PageRecord = CPDFDocumentStorage::PageRecord;

// The dictionary may have come along from the source with its own entries, so each value here is
// either overwritten or removed. 1 is what PDF assumes for a missing UserUnit, so that case needs
// no entry. The caller must have made sure that the record has a dictionary.
void writeBoxes(const CPageBoxes& source, const PageRecord& record) {
    const CPDFPageSpace space = record.getSpace();
    IPDFDictionary& page = *record.dictionary;
    if (record.userUnit != 1)
        page.put("UserUnit", IPDFReal::create(double(record.userUnit)));
    else
        page.remove("UserUnit");
    // The media box is taken from the output's space and the other four are converted into it, so
    // that all five share one coordinate system.
    const std::pair<const char*, Rect> boxes[] = {
        {"MediaBox", space.mediaBox},
        {"CropBox", space.toPdfRect(source.cropBox)},
        {"BleedBox", space.toPdfRect(source.bleedBox)},
        {"TrimBox", space.toPdfRect(source.trimBox)},
        {"ArtBox", space.toPdfRect(source.artBox)},
    };
    // A box without an area goes away along with what the source had under its key. Readers then
    // use the default, which is the media box for CropBox and the crop box for the last three.
    for (const auto& [key, box] : boxes) {
        if (box.isEmpty())
            page.remove(key);
        else
            page.put(key, makeRectArray(box));
    }
    // A rotation of 0 is written too. Rotate can be inherited from the page tree, so a page
    // without the entry could be turned by a node above it, and an entry from the source has to be
    // replaced anyway.
    page.put("Rotate", IPDFInteger::create(record.rotate));
}

// The record has its media box in units of the page, so the size is multiplied by the user unit
// and then converted. A width of 300 with a user unit of 2 stands for 600 points. A negative size
// becomes 0.
shared_ptr<IDOMFixedPage> createDOMPage(IEDLClassFactory* factory, const PageRecord& record) {
    const auto page = createInstance<IDOMFixedPage>(factory, classid::CDOMFixedPage);
    const double unit = double(record.userUnit) * pointsToPageUnits;
    page->setWidth(std::max(record.mediaBox.width, 0.0) * unit);
    page->setHeight(std::max(record.mediaBox.height, 0.0) * unit);
    if (record.rotate != 0)
        page->setProperty(nodekey::rotate, PValue(record.rotate));
    return page;
}

} // namespace

// A label holds for the pages that follow, but not for those of another file. Without labels these are counted.
void CMetadataPacker::addPageLabel(const CPageLevelMetadata& page) {
    // A page without a source document takes over the source of the last label. So it doesn't
    // count as a change of file and gets no label of its own accord.
    const int64_t sourceId = page.sourceDocument ? getSourceId(page.objectStore) : m_sourceOfLabel;
    shared_ptr<IPageLabel> label = page.pageLabel;
    // This ends the labels of one file at the first page of the next. If 4 pages are packed and
    // the fifth comes from another file without a label, it gets a decimal label that starts at 5.
    // As long as the output has no labels at all, nothing is made up.
    if (!label && m_pageLabels && sourceId != m_sourceOfLabel) {
        label = IPageLabel::create();
        label->setStyle(ePageLabelDecimal);
        label->setStartValue(int32_t(getPageCount()) + 1);
    }
    if (!label)
        return;
    if (!m_pageLabels)
        m_pageLabels = IPageLabels::create(m_factory, nullptr);
    // The page count isn't raised yet, so it is the zero-based index of this page.
    m_pageLabels->setPageLabel(getPageCount(), label);
    // The source changes along with a label alone. The second unlabelled page of a file therefore
    // finds its own source here and goes on with the range that the first one began.
    m_sourceOfLabel = sourceId;
}

// Packs one page with its annotations and appends it. Up to the last line the page count is the
// index of this page: the label, the sets of copies and the page number all rely on it, and so
// does packAnnotations.
void CMetadataPacker::addPage(const CPageLevelMetadata& page, bool packOptionalContent,
                              const std::optional<CPDFPageSpace>& sourceSpace) {
    requireDocument();
    PageRecord record;
    // The box comes in points and is kept in units of the page, which is why the user unit is
    // needed here as well as in the record.
    record.mediaBox = CPDFPageSpace::ofBoxInPoints(page.boxes.mediaBox, double(page.boxes.userUnit)).mediaBox;
    record.userUnit = page.boxes.userUnit;
    record.rotate = page.boxes.rotate;
    record.shift = page.shift;
    if (packOptionalContent)
        packOptionalContentGroups();
    addPageLabel(page);

    // A page or an annotation that comes a second time is an object of its own. What names it from elsewhere goes on
    // leading to the first.
    const bool hasDictionary = page.objectStore && static_cast<CObjectStore&>(*page.objectStore).hasRoot();
    // A set, so an annotation that this page lists twice counts once here and isn't taken for a
    // copy of one on an earlier page. packAnnotations deals with repetitions within the page.
    std::set<CPDFFarReference> identities;
    if (hasDictionary)
        identities.insert(page.objectStore->getRootReference()->getValue());
    // A missing annotation ends the call before m_placed is touched, so no identity is marked as
    // placed for a page that can't be packed.
    for (const shared_ptr<IAnnotation>& annotation : page.annotations) {
        if (!annotation)
            throwError(errUndefined);
        identities.insert(annotation->getReference()->getIdentity());
    }
    // It lives until the method ends, so it covers the page's dictionary as well as the
    // annotations that are packed further down.
    CObjectPacker::CRenumbering renumbering(*m_objects);
    std::set<CPDFFarReference> copies;
    for (const CPDFFarReference& identity : identities) {
        // The first page with an identity puts it into m_placed and keeps the ordinary mapping.
        // When the same page is added again, the insertion fails, and its identity and those of
        // its annotations go into the renumbering and into the copies.
        if (m_placed.insert(identity).second)
            continue;
        renumbering.add(identity);
        copies.insert(identity);
    }

    if (hasDictionary) {
        record.reference = m_objects->packRootAnew(page.objectStore);
        record.dictionary = asDictionary(m_storage->lookupReference(record.reference));
        // Article threads stay in the document that the page comes from, and with them the beads on it.
        const shared_ptr<IThreads>& threads = m_document->threads;
        // The beads stay in two cases: if the page keeps its number, or if the threads of the
        // output's document come from the same source as the page.
        if (record.dictionary && !m_objects->keepsNumber(page.objectStore->getRootReference()->getValue()) &&
            !(threads && getSourceId(threads->getObjectStore()) == getSourceId(page.objectStore)))
            record.dictionary->remove("B");
    } else {
        // A page without a root of its own starts with a new object. The call fills in both the
        // dictionary and the reference.
        m_storage->createObject(record.dictionary, record.reference);
    }
    // The packed root need not be a dictionary, and everything below writes to it.
    if (!record.dictionary)
        throwError(errUndefined);
    // The structure's elements name the first of two equal pages, so they have none of the second one's content.
    if (hasDictionary && copies.contains(page.objectStore->getRootReference()->getValue())) {
        m_copiedPages.insert(getPageCount());
        // StructParents is the page's key in the parent tree of the structure. With the same key
        // on both pages, the second one's content would be taken for that of the first.
        record.dictionary->remove("StructParents");
    }
    const int64_t sourceId = getSourceId(page.objectStore);
    if (isForeign(page)) {
        // The key is the page's reference in the output, which getForeignPages hands out. The
        // source document is stored once for each source, however many of its pages come.
        m_foreignPages[record.reference->getValue()] = sourceId;
        m_foreignSources.try_emplace(sourceId, page.sourceDocument);
    }
    noteLinks(record.dictionary, sourceId);
    packAnnotations(page, record, copies);
    writeBoxes(page.boxes, record);
    // Page numbers start at 1, while the page count starts at 0. An id that several pages announce
    // stays with the first of them.
    const int32_t pageNumber = int32_t(getPageCount()) + 1;
    for (const DOMid id : page.domIds)
        m_announcedTargets.try_emplace(id, pageNumber);
    m_storage->setPage(pageNumber, record);
    if (sourceSpace) {
        m_sourceSpaces.emplace(record.reference->getValue(), *sourceSpace);
        moveMeasures(*record.dictionary, *sourceSpace, record.getSpace());
    }

    IDOMCatalog& catalog = *m_storage->getDOMCatalog();
    const auto [number, generation] = record.reference->getValue();
    // The DOM id is bound to the first page that has it. A second one with the same id is packed
    // all the same, but the id doesn't lead to it.
    if (page.domId && !m_storage->findPageByDOMId(page.domId))
        catalog.bindReference(page.domId, number, generation);
    // This has to come last, as all that is stored above under the page's index would otherwise
    // belong to the next page.
    ++m_pageCount;
}

// Builds a new page element from the stored record at each call. The index starts at 0, and one
// past the end is an error. The element is tied to the page's object through the catalogue before
// the helper adds the annotations to it.
shared_ptr<IDOMFixedPage> CMetadataPacker::getDOMPage(uint32_t index) {
    if (index >= getPageCount())
        throwError(errBadArguments);
    const PageRecord& record = *m_storage->findPage(m_storage->getPageList()[index]);
    const shared_ptr<IDOMCatalog>& catalog = m_storage->getDOMCatalog();
    const auto [number, generation] = record.reference->getValue();
    shared_ptr<IDOMFixedPage> page = createDOMPage(m_factory, record);
    page->setPDFReference(record.reference, catalog->registerReference(number, generation));
    CDOMMetadataHelper helper;
    helper.init(m_factory, m_storage, catalog);
    helper.addDOMPageAnnotations(page);
    return page;
}

// The references come in the order of the map, which need not be that of the pages.
std::vector<CPDFReference> CMetadataPacker::getForeignPages() const {
    std::vector<CPDFReference> pages;
    for (const auto& [page, source] : m_foreignPages)
        pages.push_back(page);
    return pages;
}

// ----- annotations

CPDFReference CMetadataPacker::mapAnnotation(uint32_t pageIndex, IAnnotation& annotation) {
    // Copies share their identity with the first annotation, so they are found by the page's index
    // and the address of the object. The caller has to pass the very object that was in the page's
    // list; a clone of it would lead to the first one.
    const auto copy = m_copiedAnnotations.find({pageIndex, &annotation});
    return copy != m_copiedAnnotations.end() ? copy->second : mapReference(annotation.getReference()->getIdentity());
}

// An entry that is missing, or is anything other than a far reference, gives null, so callers
// treat a malformed link like none.
static shared_ptr<IPDFFarReference> findReference(IAnnotation& annotation, const char* key) {
    return dynamicCast<IPDFFarReference>(asDictionary(annotation.getObjectStore()->getRoot())->get(key));
}

// Finds the annotations that the page had in its file and has lost since; its dictionary still lists them. A comment's
// pop-up goes with it, and so do the notes that tell its state, each of which may reply to the one before. Other
// replies stay, as comments of their own.
static std::set<CPDFFarReference>
findRemovedAnnotations(const CPageLevelMetadata& page,
                       const std::map<CPDFFarReference, shared_ptr<IPDFFarReference>>& popupParents) {
    // Starts from what the dictionary lists and takes away what the page still has. The rest is
    // then extended by the companions of each lost comment, over as many steps as it takes. A page
    // without a dictionary has lost nothing.
    std::set<CPDFFarReference> removed;
    const shared_ptr<IPDFObjectStore>& store = page.objectStore;
    const auto dictionary =
        store && static_cast<CObjectStore&>(*store).hasRoot() ? asDictionary(store->getRoot()) : nullptr;
    const auto list = dictionary ? dynamicCast<IPDFArray>(resolveIn(*store, dictionary->get("Annots"))) : nullptr;
    for (uint32_t i = 0; list && i < list->getLength(); ++i)
        if (const auto annotation = dynamicCast<IPDFFarReference>(list->get(i)))
            removed.insert(annotation->getValue());
    for (const shared_ptr<IAnnotation>& annotation : page.annotations)
        removed.erase(annotation->getReference()->getIdentity());
    if (removed.empty())
        return removed;

    // Leads from a comment to the annotations that go with it. For a pop-up the link found by
    // packAnnotations comes first, and its own Parent entry counts if there is none. Of the other
    // annotations, those with a StateModel are tied to what they reply to.
    std::multimap<CPDFFarReference, CPDFFarReference> companions;
    for (const shared_ptr<IAnnotation>& annotation : page.annotations) {
        const CPDFFarReference identity = annotation->getReference()->getIdentity();
        shared_ptr<IPDFFarReference> comment;
        if (annotation->getType() != IAnnotation::ePopup)
            comment = asDictionary(annotation->getObjectStore()->getRoot())->get("StateModel")
                          ? findReference(*annotation, "IRT")
                          : nullptr;
        else if (const auto parent = popupParents.find(identity); parent != popupParents.end())
            comment = parent->second;
        else
            comment = findReference(*annotation, "Parent");
        if (comment)
            companions.emplace(comment->getValue(), identity);
    }
    // The list holds comments whose companions haven't been looked at. If 10 is lost, 11 tells its
    // state and 12 replies to 11, then 10 brings in 11, and 11 brings in 12. An annotation is
    // added to the list once, when it enters the set, so links in a circle come to an end.
    std::vector<CPDFFarReference> open(removed.begin(), removed.end());
    while (!open.empty()) {
        const auto [first, last] = companions.equal_range(open.back());
        open.pop_back();
        for (const auto& [comment, companion] : std::ranges::subrange(first, last))
            if (removed.insert(companion).second)
                open.push_back(companion);
    }
    return removed;
}

void CMetadataPacker::packAnnotations(const CPageLevelMetadata& page, const PageRecord& record,
                                      const std::set<CPDFFarReference>& copies) {
    // Leads from a pop-up to its comment. The comment's own link is read first, and if two
    // comments claim one pop-up, the earlier one keeps it.
    std::map<CPDFFarReference, shared_ptr<IPDFFarReference>> popupParents;
    std::set<CPDFFarReference> markups;
    for (const shared_ptr<IAnnotation>& annotation : page.annotations) {
        const auto markup = dynamicCast<IMarkupAnnotation>(annotation);
        if (!markup)
            continue;
        const CPDFFarReference identity = markup->getReference()->getIdentity();
        markups.insert(identity);
        if (const shared_ptr<IAnnotationReference> popup = markup->getPopup())
            popupParents.try_emplace(popup->getIdentity(), IPDFFarReference::create(identity));
    }
    // Some files link the two from the pop-up alone.
    for (const shared_ptr<IAnnotation>& annotation : page.annotations) {
        if (annotation->getType() != IAnnotation::ePopup)
            continue;
        const shared_ptr<IPDFFarReference> parent = findReference(*annotation, "Parent");
        // The pop-up's word counts if it names a comment of this page, and doesn't replace a link
        // that was found from the comment's side.
        if (parent && markups.contains(parent->getValue()))
            popupParents.try_emplace(annotation->getReference()->getIdentity(), parent);
    }

    // Compares annotations by what would be written for them. The parent is left out for both
    // sides, so it can't make two equal ones differ.
    const auto hashOf = [&](IAnnotation& annotation) {
        return annotation.prepareStoreForWriting(nullptr, page.boxes.mediaBox, double(page.boxes.userUnit))
            ->getRoot()
            ->hash();
    };
    const std::set<CPDFFarReference> removed = findRemovedAnnotations(page, popupParents);
    // These are the fields that weren't found in the stores of one page. The next page has other
    // stores, so what was missing before may be there now.
    m_absentFields.clear();
    const shared_ptr<IPDFArray> list = IPDFArray::create(0);
    // A clone that was added beside its original has the same identity, but is another annotation once it was changed.
    // Damaged files list one annotation several times.
    struct CListed {
        // The first one is kept so that its hash can be computed later, when a second one turns
        // up. Most lists thus need no hashing.
        shared_ptr<IAnnotation> first;
        std::set<uint64_t> hashes; // It stays empty until there is a second one.
    };
    std::map<CPDFFarReference, CListed> listed;
    for (const shared_ptr<IAnnotation>& annotation : page.annotations) {
        const CPDFFarReference identity = annotation->getReference()->getIdentity();
        if (removed.contains(identity))
            continue;
        // Say an identity comes three times: the original, the same again, and a changed clone.
        // The second has the hash of the first and is skipped. The third has a new hash and is
        // packed as a copy with a number of its own.
        const auto [place, isFirst] = listed.try_emplace(identity, CListed{annotation, {}});
        if (!isFirst) {
            std::set<uint64_t>& hashes = place->second.hashes;
            if (hashes.empty())
                hashes.insert(hashOf(*place->second.first));
            if (!hashes.insert(hashOf(*annotation)).second)
                continue;
        }
        // It lasts for one round of the loop, so the number for this copy doesn't affect the
        // annotations after it.
        CObjectPacker::CRenumbering renumbering(*m_objects);
        if (!isFirst)
            renumbering.add(identity);
        const auto& parents = annotation->getType() == IAnnotation::ePopup ? popupParents : m_widgetParents;
        const auto found = parents.find(identity);
        const shared_ptr<IPDFFarReference> parent = found == parents.end() ? nullptr : found->second;
        // A return in here ends the work on this annotation, and the loop goes on with the next.
        attempt([&] {
            const shared_ptr<IPDFReference> reference = packAnnotation(*annotation, parent, page, record);
            list->append(reference);
            // This reply outlives its comment. IRT would lead to an annotation that the page no
            // longer lists, and RT says what kind of reply it is, which means nothing without the
            // other.
            if (const auto comment = findReference(*annotation, "IRT");
                comment && removed.contains(comment->getValue()))
                for (const char* key : {"IRT", "RT"})
                    asDictionary(m_storage->lookupReference(reference))->remove(key);
            // The rest is for copies: a later one on this page, or one whose identity was already
            // placed by an earlier page.
            if (isFirst && !copies.contains(identity))
                return;
            m_copiedAnnotations[{getPageCount(), annotation.get()}] = reference->getValue();
            asDictionary(m_storage->lookupReference(reference))->remove("StructParent"); // The element names the first.
            if (annotation->getType() != IAnnotation::eWidget)
                return;
            listCopiedWidget(*annotation, parent, reference);
            m_copiedWidgets.emplace_back(identity, reference->getValue());
        });
    }
    // This replaces the list from the source, which may still name lost annotations. It is written
    // even if it is empty.
    record.dictionary->put("Annots", list);
}

shared_ptr<IPDFReference> CMetadataPacker::packAnnotation(IAnnotation& annotation,
                                                          const shared_ptr<IPDFFarReference>& parent,
                                                          const CPageLevelMetadata& page, const PageRecord& record) {
    const shared_ptr<IPDFObjectStore> store =
        annotation.prepareStoreForWriting(parent, page.boxes.mediaBox, double(page.boxes.userUnit));
    // The appearances are looked up in the prepared store, the same one that is packed next, so
    // that their identities match.
    registerAppearances(annotation, *store);
    const shared_ptr<IPDFReference> reference = m_objects->packRootAnew(store);
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(m_storage->lookupReference(reference));
    if (!dictionary)
        throwError(errUndefined);
    // The entry from the source would name the page there, or the first of two equal pages.
    dictionary->put("P", record.reference);
    noteLinks(dictionary, getSourceId(page.objectStore));
    const shared_ptr<IWidgetAnnotation> widget(dynamic_cast<IWidgetAnnotation*>(&annotation));
    // An annotation that isn't a widget has no form to be completed from and counts as listed. For
    // a widget the answer is whether one of the forms has it.
    const bool isListed = !widget || completeWidget(widget, *dictionary, double(page.boxes.userUnit));
    // This has to come before completeUnlistedWidget, which looks for inherited entries along the
    // Parent links that are written here.
    if (!parent && widget)
        packUnlistedFields(annotation, reference, page);
    if (!isListed)
        completeUnlistedWidget(*widget, *dictionary, page);
    return reference;
}

// A copy joins the first widget in the list of its field, or in that of the form. The field may be null.
void CMetadataPacker::listCopiedWidget(IAnnotation& widget, const shared_ptr<IPDFFarReference>& field,
                                       const shared_ptr<IPDFReference>& copy) {
    const auto hasWidget = [&](const shared_ptr<IForm>& form) { return form->hasWidget(widget.getReference()); };
    // Without a field and a form there is no list to join. packUnlistedFields takes care of such a
    // widget.
    if (!field && std::ranges::none_of(m_forms, hasWidget))
        return;
    const shared_ptr<IPDFObject> holder = field ? IPDFReference::create(m_objects->mapReference(field->getValue()))
                                                : m_storage->getCatalog()->get("AcroForm");
    const char* const key = field ? "Kids" : "Fields";
    const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->resolve(holder));
    const auto list = dictionary ? m_storage->get<IPDFArray>(*dictionary, key) : nullptr;
    if (!list)
        return;
    // The list may be an object apart from its holder, so both are marked.
    list->append(copy);
    m_storage->markChanged(holder);
    m_storage->markChanged(dictionary->get(key));
}

// Some files have fields that their form doesn't list, or no form at all. Widgets still have a part of their names from
// them, and values. Each field gets only those kids that are written.
void CMetadataPacker::packUnlistedFields(IAnnotation& widget, const shared_ptr<IPDFReference>& packedWidget,
                                         const CPageLevelMetadata& page) {
    // Climbs from the widget along Parent and writes each field above it. For widget 30 below
    // field 20 below field 10, it writes 20 with 30 as its kid, then 10 with 20 as its kid, and
    // notes 10 as the top. A later widget below 20 just joins its kids, as 10 is there already. In
    // each round, top and packed stand for the object below, in the source and in the output.
    CPDFFarReference top = widget.getReference()->getIdentity();
    shared_ptr<IPDFReference> packed = packedWidget;
    shared_ptr<IPDFObjectStore> store = widget.getObjectStore();
    shared_ptr<IPDFDictionary> source = asDictionary(store->getRoot());
    std::set<CPDFFarReference> path; // ends loops
    while (const shared_ptr<IPDFObject> link = source->get("Parent")) {
        // A parent that is written in place has no identity, so neither the sets nor the output
        // could refer to it.
        if (link->getType() != ePDFReference && link->getType() != ePDFFarReference)
            break;
        const CPDFFarReference field = identityIn(*store, link);
        // The order of these tests matters. findUnlistedField moves store and source on to the
        // field it finds, so it must run last, and not for a field that is already written. An
        // identity in m_placed belongs to a page or an annotation, and its object must not be
        // replaced by a field.
        const bool isKnown = m_unlistedFields.contains(field) || isFormFieldWithout(field, top, page);
        if (m_placed.contains(field) || !path.insert(field).second ||
            (!isKnown && !findUnlistedField(field, page, store, source)))
            break;
        const shared_ptr<IPDFReference> number = IPDFReference::create(m_objects->mapReference(field));
        if (!isKnown) {
            m_unlistedFields.insert(field);
            // The clone keeps the source's dictionary as it was. Parent and Kids would lead to
            // objects that may not be written; both are built up again as the loop climbs.
            const auto entries = dynamicCast<IPDFDictionary>(source->clone());
            entries->remove("Parent");
            entries->remove("Kids");
            m_storage->setObject(number->getValue(), m_objects->packObject(entries, store));
            if (!m_objects->keepsNumber(field))
                m_storage->markChanged(number);
        }
        const shared_ptr<IPDFDictionary> written = asDictionary(m_storage->lookupReference(number));
        if (!m_storage->get<IPDFArray>(*written, "Kids"))
            written->put("Kids", IPDFArray::create(0));
        m_storage->get<IPDFArray>(*written, "Kids")->append(packed);
        if (packed->getValue() != top.reference) { // The file's list doesn't have this copy.
            m_storage->markChanged(number);
            m_storage->markChanged(written->get("Kids"));
        }
        // The kid gets its way up once the field has it as a kid, so the two directions agree.
        asDictionary(m_storage->lookupReference(packed))->put("Parent", number);
        // What lies above a known field was dealt with earlier, or came with the form.
        if (isKnown)
            return;
        top = field;
        packed = number;
    }
    // Reached when there is nothing further to climb to. A widget that had no field written above
    // it ends up here as well, under its own identity.
    m_topFields.emplace_back(top, packed->getValue());
}

// A form may list widgets, such as those of a page from another document, and not the fields that they have brought
// along. It has to list the topmost fields alone.
void CMetadataPacker::listTopFields() {
    // If no field was added, the form's list needs no correction.
    if (m_unlistedFields.empty())
        return;
    if (m_options.listsAllFields && !m_storage->get<IPDFDictionary>(*m_storage->getCatalog(), "AcroForm"))
        m_storage->setCatalogEntry("AcroForm", IPDFDictionary::create(m_factory));
    const shared_ptr<IPDFObject> holder = m_storage->getCatalog()->get("AcroForm");
    const auto form = dynamicCast<IPDFDictionary>(m_storage->resolve(holder));
    const auto fields = form ? m_storage->get<IPDFArray>(*form, "Fields") : nullptr;
    // After this the form is there: either its list was found, or the option is on and a missing
    // form has been created above.
    if (!fields && !m_options.listsAllFields)
        return;
    const shared_ptr<IPDFArray> topFields = IPDFArray::create(0);
    // Every reference met on the way up goes in here, so an entry that reaches one of them is
    // dropped. With 30 and 31 both below 20, and 20 below 10, the first entry puts 10 into the
    // list, and the second stops at 20. Parents that form a circle stop in the same way.
    std::set<CPDFReference> seen; // What lies above these is listed.
    for (uint32_t i = 0; fields && i < fields->getLength(); ++i) {
        shared_ptr<IPDFObject> top = fields->get(i);
        // It looks at the current value of top, which the loop changes. An object that isn't a
        // reference can't be recognised again and counts as new.
        const auto isNew = [&] {
            const auto reference = dynamicCast<IPDFReference>(top);
            return !reference || seen.insert(reference->getValue()).second;
        };
        bool isUnlisted = isNew();
        for (auto field = dynamicCast<IPDFDictionary>(m_storage->resolve(top));
             isUnlisted && field && field->get("Parent"); field = m_storage->get<IPDFDictionary>(*field, "Parent")) {
            top = field->get("Parent");
            isUnlisted = isNew();
        }
        if (isUnlisted)
            topFields->append(top);
    }
    // The test for the identity leaves out widgets that reached the top without a field. Those
    // fields that the form's entries led to are in the set already.
    for (const auto& [identity, reference] : m_topFields)
        if (m_options.listsAllFields && m_unlistedFields.contains(identity) && seen.insert(reference).second)
            topFields->append(IPDFReference::create(reference));
    form->put("Fields", topFields);
    m_storage->markChanged(holder);
}

// A widget that is a field itself has given its name to its copies, too, and a name belongs to one field. So the field
// gets an object of its own, which has all of them as its widgets. An edited copy may have become another field.
void CMetadataPacker::joinCopiedFields() {
    // These entries describe a field and not its look on the page. They decide whether a copy is
    // still the same field, and they are what moves from the widget to the new object.
    static const CEDLString fieldKeys[] = {"FT", "T",   "TU",     "TM", "Ff", "V",    "DV",
                                           "RV", "Opt", "MaxLen", "TI", "I",  "Lock", "SV"};
    // Keystroke, format, validation and calculation belong to the field. The other triggers in AA,
    // such as those for the mouse and the focus, stay with the widget.
    static const CEDLString fieldActions[] = {"K", "F", "V", "C"};
    // Takes the field's actions out of the widget's AA and returns them, or null if there are
    // none. It works on a clone, since several widgets may refer to one AA dictionary.
    const auto takeFieldActions = [&](IPDFDictionary& widget) -> shared_ptr<IPDFDictionary> {
        const auto actions = m_storage->get<IPDFDictionary>(widget, "AA");
        if (!actions)
            return nullptr;
        const auto ofWidget = dynamicCast<IPDFDictionary>(actions->clone());
        shared_ptr<IPDFDictionary> ofField;
        for (const CEDLString& key : fieldActions) {
            if (!actions->get(key))
                continue;
            if (!ofField)
                ofField = IPDFDictionary::create(m_factory);
            ofField->put(key, actions->get(key));
            ofWidget->remove(key);
        }
        if (ofWidget->getLength())
            widget.put("AA", ofWidget);
        else
            widget.remove("AA");
        return ofField;
    };

    std::map<CPDFReference, shared_ptr<IPDFObject>> places;     // What stands for each widget in the lists, or null.
    std::map<CPDFReference, shared_ptr<IPDFReference>> holders; // These have the lists, if it isn't the form.
    // Say widget 40 has the copies 51 and 52. The first round creates field 60, moves the entries
    // of 40 there and makes 40 and 51 its kids. The second compares 52 with 60, as 40 has lost its
    // entries by then, and adds it. The lists are corrected afterwards: 60 takes the place of 40,
    // and 51 and 52 disappear from them.
    for (const auto& [identity, copy] : m_copiedWidgets) {
        const auto reference = IPDFReference::create(m_objects->mapReference(identity));
        const shared_ptr<IPDFDictionary> first = asDictionary(m_storage->lookupReference(reference));
        const shared_ptr<IPDFDictionary> other = asDictionary(m_storage->lookupReference(copy));
        // A copy without a name of its own isn't a field but a kid of one, and listCopiedWidget
        // has already put it among the kids.
        if (!first || !other || first == other || !other->get("T"))
            continue;
        const auto known = places.find(reference->getValue());
        shared_ptr<IPDFDictionary> field =
            known == places.end() ? first : asDictionary(m_storage->resolve(known->second));
        // Both must lack an entry or have it with the same hash. If one differs, the copy stays a
        // field in its own right.
        const bool isSame = std::ranges::all_of(fieldKeys, [&](const CEDLString& key) {
            const shared_ptr<IPDFObject> one = field->get(key), two = other->get(key);
            return one ? two && one->hash() == two->hash() : !two;
        });
        if (!isSame)
            continue;
        // No field was made for this widget yet. createObject replaces the value of field, so from
        // there on first is the widget and field the new object.
        if (field == first) {
            shared_ptr<IPDFReference> number;
            if (!m_storage->createObject(field, number))
                throwError(errUndefined);
            for (const CEDLString& key : fieldKeys) {
                if (const shared_ptr<IPDFObject> value = first->get(key))
                    field->put(key, value);
                first->remove(key);
            }
            // The new object comes between the widget and the field above. That one's kids still
            // name the widget, so it is noted for the correction below.
            if (const auto above = dynamicCast<IPDFReference>(first->get("Parent"))) {
                field->put("Parent", above);
                holders[above->getValue()] = above;
            }
            if (const shared_ptr<IPDFDictionary> actions = takeFieldActions(*first))
                field->put("AA", actions);
            field->put("Kids", IPDFArray::create({reference}));
            first->put("Parent", number);
            m_storage->markChanged(reference);
            places[reference->getValue()] = number;
        }
        for (const CEDLString& key : fieldKeys)
            other->remove(key);
        // The result isn't used, as the joint field has the actions of the first widget.
        takeFieldActions(*other);
        other->put("Parent", first->get("Parent"));
        dynamicCast<IPDFArray>(field->get("Kids"))->append(IPDFReference::create(copy));
        places[copy] = nullptr;
    }

    // Builds a new list in which a widget gives way to its field and a copy is left out, while all
    // other entries keep their order. If the holder isn't a reference, the form is part of the
    // catalogue itself, and so the catalogue has changed.
    const auto correct = [&](const shared_ptr<IPDFObject>& holder, const char* key) {
        const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->resolve(holder));
        const auto list = dictionary ? m_storage->get<IPDFArray>(*dictionary, key) : nullptr;
        if (!list)
            return;
        const shared_ptr<IPDFArray> corrected = IPDFArray::create(0);
        for (uint32_t i = 0; i < list->getLength(); ++i) {
            const auto reference = dynamicCast<IPDFReference>(list->get(i));
            const auto place = reference ? places.find(reference->getValue()) : places.end();
            if (place == places.end())
                corrected->append(list->get(i));
            else if (place->second)
                corrected->append(place->second);
        }
        dictionary->put(key, corrected);
        if (holder->getType() == ePDFReference)
            m_storage->markChanged(holder);
        else
            m_storage->markCatalogChanged();
    };
    for (const auto& [number, holder] : holders)
        correct(holder, "Kids");
    // Both lists are gone through even if all the fields lie below others, since the order of
    // calculations names fields at any depth.
    if (!places.empty())
        for (const char* key : {"Fields", "CO"}) // The second is the order of calculations.
            correct(m_storage->getCatalog()->get("AcroForm"), key);
}

// Tells whether the form has a field that doesn't list this kid, and never did.
bool CMetadataPacker::isFormFieldWithout(const CPDFFarReference& field, const CPDFFarReference& kid,
                                         const CPageLevelMetadata& page) {
    const shared_ptr<IForm> form = page.sourceDocument ? page.sourceDocument->form : nullptr;
    const shared_ptr<IPDFObjectStore> store = form ? form->findStore(IPDFReference::create(field.reference)) : nullptr;
    if (!store || store == form->getObjectStore() || store->getRootReference()->getValue() != field)
        return false;
    // The kids are read from the file once and kept, so later calls judge by that first reading.
    // For a known field the array is null and the loop does nothing.
    const auto [known, isNew] = m_kidsInFile.try_emplace(field);
    const auto kids =
        isNew ? dynamicCast<IPDFArray>(resolveIn(*store, asDictionary(store->getRoot())->get("Kids"))) : nullptr;
    for (uint32_t i = 0; kids && i < kids->getLength(); ++i)
        if (kids->getType(i) == ePDFReference || kids->getType(i) == ePDFFarReference)
            known->second.insert(identityIn(*store, kids->get(i)));
    // The field did list this kid. packUnlistedFields then stops at it, because findUnlistedField
    // refuses the form's fields too.
    if (known->second.contains(kid))
        return false;
    // The field also has to have a dictionary in the output, as the caller adds to its kids.
    return bool(asDictionary(m_storage->lookupReference(m_objects->mapReference(field))));
}

// Finds the dictionary, and the store that has it: the given one, or another of the page. A field that the form lists
// isn't found, as it has lost its widget on purpose.
bool CMetadataPacker::findUnlistedField(const CPDFFarReference& field, const CPageLevelMetadata& page,
                                        shared_ptr<IPDFObjectStore>& store, shared_ptr<IPDFDictionary>& dictionary) {
    // Both output parameters change on success alone. On failure the caller can still rely on its
    // old store and dictionary.
    const auto reference = IPDFFarReference::create(field);
    const auto isIn = [&](const shared_ptr<IPDFObjectStore>& candidate) {
        const shared_ptr<IPDFDictionary> found =
            candidate && candidate->hasObject(reference) ? asDictionary(candidate->resolve(reference)) : nullptr;
        if (!found)
            return false;
        store = candidate;
        dictionary = found;
        return true;
    };
    const shared_ptr<IForm> form = page.sourceDocument ? page.sourceDocument->form : nullptr;
    const shared_ptr<IPDFObjectStore> ofForm = form ? form->findStore(IPDFReference::create(field.reference)) : nullptr;
    if (ofForm && ofForm->getRootReference()->getValue() == field)
        return false;
    // Saves going through all annotations of the page again for each widget with the same missing
    // field. packAnnotations empties the set for each page.
    if (m_absentFields.contains(field))
        return false;
    // The store that the climb has reached is tried first, then the form's, the page's, and last
    // those of the other annotations.
    if (isIn(store) || isIn(ofForm) || isIn(page.objectStore) ||
        std::ranges::any_of(page.annotations, [&](const auto& other) { return isIn(other->getObjectStore()); }))
        return true;
    m_absentFields.insert(field);
    return false;
}

// The fields above the widget, and the form, may align its text and give it a size. That size isn't right on pages with
// other units, and of a later document's form only the fields come along.
bool CMetadataPacker::completeWidget(const shared_ptr<IWidgetAnnotation>& widget, IPDFDictionary& dictionary,
                                     double userUnit) const {
    const auto hasWidget = [&](const shared_ptr<IForm>& form) { return form->hasWidget(widget); };
    const auto found = std::find_if(m_forms.rbegin(), m_forms.rend(), hasWidget); // The last one is the likeliest.
    // This answer makes packAnnotation turn to completeUnlistedWidget instead.
    if (found == m_forms.rend())
        return false;
    IForm& form = **found;
    const bool isOwn = *found == m_document->form;
    // The form of the output's own document still passes its alignment on to its widgets. For any
    // other form it has to be written into the widget. The clone takes the completion, so the
    // caller's widget stays as it is.
    if (!isOwn && !dictionary.get("Q")) {
        const auto copy = dynamicCast<IWidgetAnnotation>(widget->clone());
        completeQuadding(copy, form);
        if (const auto quadding = copy->getQuadding())
            dictionary.put("Q", IPDFInteger::create(*quadding));
    }
    const auto names = m_fontNames.find(&form);
    // Nothing needs to change if the widget has its own appearance string, or inherits one in the
    // right units. Even then, fonts that got new names have to be replaced in it.
    const bool isComplete = dictionary.get("DA") || (isOwn && widget->getUserUnit() == userUnit);
    if (isComplete && names == m_fontNames.end())
        return true;
    // The widget's own string is taken as it is; an inherited one is scaled. With a size of 12, a
    // widget unit of 1 and a page unit of 2, the factor is 0.5 and the size becomes 6, which is
    // again 12 points on that page.
    CEDLString appearance = dictionary.get("DA") ? readText(m_storage->get(dictionary, "DA"))
                                                 : scaleDefaultAppearanceFont(form.getDefaultAppearance(widget),
                                                                              widget->getUserUnit() / userUnit);
    if (names != m_fontNames.end())
        appearance = renameDefaultAppearanceFont(appearance, names->second);
    if (!appearance.empty())
        dictionary.put("DA", IPDFString::createTextString(appearance));
    return true;
}

// Does the same for a widget that no form lists. The form of its file may still say for all fields how they look.
void CMetadataPacker::completeUnlistedWidget(IWidgetAnnotation& widget, IPDFDictionary& dictionary,
                                             const CPageLevelMetadata& page) const {
    const double scale = widget.getUserUnit() / double(page.boxes.userUnit);
    const auto isOfPage = [&](const shared_ptr<IForm>& form) {
        return getSourceId(form->getObjectStore()) == getSourceId(page.objectStore);
    };
    const auto form = std::ranges::find_if(m_forms, isOfPage); // The file may have none.
    // With equal units, a page that isn't foreign or whose file has no form can go on inheriting
    // as before.
    if (scale == 1 && (form == m_forms.end() || !isForeign(page)))
        return;
    const PDFResolver resolve = [this](const shared_ptr<IPDFObject>& object) { return m_storage->resolve(object); };
    CInheritedFieldEntries entries(shared_ptr<IPDFDictionary>(&dictionary), resolve);
    // Looks at the widget and the fields above it in the output, then at the form of the page's
    // file. That form has its own store, so its value must be resolved there.
    const auto inherit = [&](const char* key) {
        const shared_ptr<IPDFObject> value = resolve(entries.find(key));
        if (value || form == m_forms.end())
            return value;
        const shared_ptr<IPDFObjectStore> store = (*form)->getObjectStore();
        return resolveIn(*store, asDictionary(store->getRoot())->get(key));
    };
    const shared_ptr<IPDFObject> quadding = inherit("Q");
    // Written even if it is the default of 0, so that the alignment of the output's form can't
    // take effect on this widget.
    dictionary.put("Q", quadding ? quadding : IPDFInteger::create(0));
    CEDLString appearance = readText(inherit("DA"));
    // A string in the widget itself isn't scaled, just as in completeWidget; what comes from above
    // still has the old units.
    if (!dictionary.get("DA"))
        appearance = scaleDefaultAppearanceFont(appearance, scale);
    const auto names = form == m_forms.end() ? m_fontNames.end() : m_fontNames.find(form->get());
    if (names != m_fontNames.end())
        appearance = renameDefaultAppearanceFont(appearance, names->second);
    if (!appearance.empty())
        dictionary.put("DA", IPDFString::createTextString(appearance));
}

// The catalogue gets the form of each appearance under its stream's reference in the output.
void CMetadataPacker::registerAppearances(IAnnotation& annotation, IPDFObjectStore& store) {
    const auto entryOf = [&](const shared_ptr<IPDFObject>& holder, const CEDLString& key) {
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(resolveIn(store, holder));
        return dictionary ? dictionary->get(key) : nullptr;
    };
    const shared_ptr<IPDFObject> appearances = entryOf(store.getRoot(), "AP");
    if (!appearances)
        return;
    IDOMCatalog& catalog = *m_storage->getDOMCatalog();
    for (const shared_ptr<IAnnotationAppearance>& appearance : annotation.getAppearances()) {
        // The appearance type is the index, so the order of the keys has to follow that of its
        // values.
        constexpr const char* keys[] = {"N", "R", "D"};
        shared_ptr<IPDFObject> entry = entryOf(appearances, keys[appearance->getAppearanceType()]);
        // With states, the entry is a dictionary that has a stream for each of them, so it takes
        // one more step to reach the stream.
        if (const CEDLString state = appearance->getStateName(); !state.empty())
            entry = entryOf(entry, state);
        // The catalogue goes by object numbers, so an entry that isn't a reference can't be
        // registered.
        if (!entry || (entry->getType() != ePDFReference && entry->getType() != ePDFFarReference))
            continue;

        const CPDFFarReference identity = identityIn(store, entry);
        const auto [number, generation] = m_objects->mapReference(identity);
        if (catalog.lookupReference(number, generation, false))
            continue; // many widgets share one
        const shared_ptr<IDOMForm> form = appearance->getFormToRead();
        catalog.setObject(catalog.registerReference(number, generation), form);
        if (!m_objects->keepsNumber(identity))
            m_storage->registerObject(form, int32_t(number), int32_t(generation));
    }
}

} // namespace DrunVexa

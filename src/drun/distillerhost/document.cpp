/*
 * Carries page entries, the catalog, the information dictionary and referred objects from the
 * storage into the distiller's objects. The document is begun, then its pages are begun and
 * finished one after another, and then the document is finished. The beginning decides whether
 * state.update is set, and later steps branch on it. A whole file merges dictionaries into objects
 * the distiller has made and then copies what they refer to. An update writes the page tree and
 * the changed objects under their old numbers. The references bound in the host tell both ways
 * which storage objects have a counterpart already.
 */
#include "drun/distillerhost/document.h"

#include "drun/domadapter/painttask.h"
#include "rip/distiller/device/forms.h"
#include "rip/distiller/writer/writer.h"

#include <algorithm>

namespace DIZ {

using namespace DrunVexa;
using domadapter::check;
using rip::dist_dict;
using rip::dist_object;
using rip::dist_value;

namespace {

using Keys = std::initializer_list<std::string_view>;

// The distiller makes these itself.
const Keys distilledPageKeys = {"Type", "Parent", "Contents", "Resources", "Rotate", "Group"};
const Keys distilledCatalogKeys = {"Pages"};

rip::dist_old_reference asOld(const CPDFReference& reference) {
    return {int32_t(reference.objectNumber), int32_t(reference.generation)};
}

// In an update, an object written under an old number takes the place of the old one, so
// references from parts of the file that aren't rewritten lead to the new content.
dist_object& numbered(dist_object& object, const CPDFReference& reference) {
    object.number = int32_t(reference.objectNumber);
    object.generation = int32_t(reference.generation);
    return object;
}

// Entries already in the target stay unless the source has a value for the same key that isn't
// null. A null doesn't erase what the distiller put there.
void mergeEntries(CDistillerHost& host, const IPDFDictionary& source, dist_dict& target, Keys leftOut = {}) {
    for (uint32_t i = 0; i < source.getLength(); ++i) {
        const shared_ptr<IPDFName> key = source.getKeyAt(i);
        if (!key || std::ranges::find(leftOut, key->getValue()) != leftOut.end())
            continue;
        if (dist_value value = host.convert(source.getValueAt(i), key->getValue()); !value.is_null())
            target[key->getValue()] = std::move(value);
    }
}

void checkBoxesForPDFA(rip::dist_state& state, const dist_dict& page) {
    for (const char* key : {"CropBox", "ArtBox", "BleedBox", "TrimBox"}) {
        const rip::dist_array* box = page.get(key).as<rip::dist_array>();
        if (!box || box->size() != 4)
            continue;
        // A box of [0 0 2 500] has a smaller side of 2 and fails, and [0 0 14401 500] breaks the
        // upper limit. A box with swapped corners gets a negative side and so counts as too small.
        const double width = (*box)[2].number() - (*box)[0].number(), height = (*box)[3].number() - (*box)[1].number();
        if (std::min(width, height) < 3)
            state.fail(rip::rip_status::limitcheck, "PDF/A: Page boundaries cannot be less than 3 units");
        else if (std::max(width, height) > 14400)
            state.fail(rip::rip_status::limitcheck, "PDF/A: Page boundaries cannot more than 14,400 units");
    }
    check(state.error);
}

void mergePage(CDistillerHost& host, const IPDFDictionary& source, dist_dict& page) {
    mergeEntries(host, source, page, distilledPageKeys);
    if (page.get("Annots") == dist_value(rip::dist_array()))
        page.erase("Annots");
    // A missing CropBox means the same as one equal to the MediaBox. It is erased before the check
    // for PDF/A, which then measures only the boxes that remain.
    if (page.get("CropBox") == page.get("MediaBox"))
        page.erase("CropBox");
    if (rip::dist_pdfa_part(host.getState()) == 2)
        checkBoxesForPDFA(host.getState(), page);
}

// Tells whether the page has nothing that the rest of the document can change: its boxes, and what the distiller makes.
bool isSettled(const IPDFDictionary& page) {
    constexpr std::string_view boxes[] = {"MediaBox", "CropBox", "BleedBox", "TrimBox", "ArtBox", "UserUnit"};
    for (uint32_t i = 0; i < page.getLength(); ++i) {
        const shared_ptr<IPDFName> key = page.getKeyAt(i);
        const CEDLString name = key ? key->getValue() : CEDLString();
        const auto list = name == "Annots" ? dynamicCast<IPDFArray>(page.getValueAt(i)) : nullptr;
        // An empty Annots array that stands in place doesn't hold the page back, but one with an
        // element does. A page with a MediaBox and Annots [] gives true; with StructParents added
        // it gives false and waits for finishWholeFile.
        if (key && !(list && list->getLength() == 0) && std::ranges::find(boxes, name) == std::end(boxes) &&
            std::ranges::find(distilledPageKeys, name) == distilledPageKeys.end())
            return false;
    }
    return true;
}

void mergeCatalog(CDistillerHost& host) {
    rip::dist_state& state = host.getState();
    dist_dict& catalog = rip::dist_catalog_obj(state).dict();
    mergeEntries(host, *host.getStorage().getCatalog(), catalog, distilledCatalogKeys);
    // The catalog of a linearised file comes before its first page, and these can be long.
    for (const char* key : {"PageLabels", "Names"}) {
        // Only a dictionary in place is moved into an object of its own. A value that is a
        // reference already is left as it is.
        if (dist_value* value = catalog.find(key); value && value->as<dist_dict>() && state.latched().optimize)
            *value = rip::dist_obj_new(state, std::move(*value));
    }
}

void finishWholeFile(CDistillerHost& host) {
    CPDFDocumentStorage& storage = host.getStorage();
    // There is no first page to show early, and nothing has been written yet.
    if (storage.getPageList().empty()) {
        host.getState().latched_params.reset();
        host.getState().params.file.optimize = false;
    }
    for (const CPDFReference& page : storage.getPageList()) {
        const IPDFDictionary& source = *storage.findPage(page)->dictionary;
        if (source.getLength() == 0)
            continue;
        // The page must have been bound by beginDistilledPage, or find would give null. Merging
        // and packing come before the release, since source refers to the storage's dictionary.
        mergePage(host, source, host.find(page)->dict());
        host.find(page)->pack();
        storage.releasePageDictionary(page); // Of hundreds of thousands of pages, memory has no room for both.
    }
    mergeCatalog(host);
    mergeEntries(host, *storage.getInfo(), rip::dist_info_obj(host.getState()).dict());
    // This comes last, because the merges above queue the objects they refer to.
    host.copyReferredObjects();
}

// Every page gets a new parent, so those that were not drawn anew are written too, with their old content.
void writePageTreeOfUpdate(CDistillerHost& host) {
    rip::dist_state& state = host.getState();
    const CPDFDocumentStorage& storage = host.getStorage();
    rip::dist_array pages;
    for (const CPDFReference& reference : storage.getPageList()) {
        const IPDFDictionary& source = *storage.findPage(reference)->dictionary;
        dist_object* page = host.find(reference);
        if (page) {
            mergePage(host, source, page->dict());
        } else {
            page = &numbered(rip::dist_obj_new(state), reference);
            // Nothing is left out here: this page has no new marks, so its Contents and Resources
            // must go on naming the old objects.
            mergeEntries(host, source, page->dict());
            // Once bound, the page is passed over by the loop over changed objects in
            // finishUpdate.
            host.bind(reference, *page);
        }
        pages.push_back(page);
    }
    const auto root = dynamicCast<IPDFReference>(storage.getCatalog()->get("Pages"));
    if (!root)
        check(rip::rip_status::undefined);
    // The new root takes the old root's number, so a catalog that isn't rewritten still leads to
    // it. That is why Pages has to be a reference.
    numbered(rip::dist_pages_obj(state), root->getValue());
    check(rip::dist_pagetree_write(state, pages));
}

void finishUpdate(CDistillerHost& host) {
    rip::dist_state& state = host.getState();
    CPDFDocumentStorage& storage = host.getStorage();
    writePageTreeOfUpdate(host);
    // The marks are set before getChangedObjects is read below, or a changed catalog could be
    // missing from the update.
    if (storage.isCatalogChanged())
        storage.markChanged(storage.trailer.root);
    if (storage.isInfoChanged())
        storage.markChanged(storage.trailer.info);
    // The loop compares sources with this by identity, so only the catalog's own metadata stream
    // is treated as metadata. Without one this is null, which no source that reaches the
    // comparison is.
    const CDistillerHost::Object metadata = storage.resolve(storage.getCatalog()->get("Metadata"));
    for (const CPDFReference& reference : storage.getChangedObjects()) {
        const CDistillerHost::Object source = storage.lookupReference(reference);
        if (!source || host.find(reference))
            continue;
        dist_object& object = numbered(rip::dist_obj_new(state), reference);
        host.fill(object, source, source == metadata);
        check(rip::dist_obj_write(state, object));
    }
}

} // namespace

void beginDistilledDocument(CDistillerHost& host, int64_t lengthOfUpdatedFile) {
    rip::dist_state& state = host.getState();
    const CPDFDocumentStorage& storage = host.getStorage();
    const CPDFDocumentStorage::CTrailer& trailer = storage.trailer;
    if (lengthOfUpdatedFile == 0) {
        // Binding these makes references to them lead to the distiller's own catalog and
        // information dictionary, instead of having the storage's copied as further objects.
        if (trailer.root)
            host.bind(trailer.root->getValue(), rip::dist_catalog_obj(state));
        if (trailer.info)
            host.bind(trailer.info->getValue(), rip::dist_info_obj(state));
        return;
    }
    rip::dist_update& update = state.update.emplace();
    update.length = lengthOfUpdatedFile;
    update.first_number = storage.getStartOfFreeNumbers();
    update.previous_xref = trailer.crossReferenceOffset;
    update.root = asOld(trailer.root->getValue());
    if (trailer.info)
        update.info = asOld(trailer.info->getValue());
    update.identifiers[0] = trailer.firstId;
    update.identifiers[1] = trailer.secondId;
}

void beginDistilledPage(CDistillerHost& host) {
    rip::dist_state& state = host.getState();
    const CPDFReference reference = host.getStorage().getPageList().back();
    host.bindPage(reference);
    if (state.update)
        numbered(*host.find(reference), reference);
}

void finishDistilledPage(CDistillerHost& host) {
    CPDFDocumentStorage& storage = host.getStorage();
    const CPDFReference reference = storage.getPageList().back();
    const IPDFDictionary& source = *storage.findPage(reference)->dictionary;
    // An update completes its pages in writePageTreeOfUpdate, and an unsettled page is left to
    // finishWholeFile.
    if (host.getState().update || !isSettled(source))
        return;
    dist_object& page = *host.find(reference);
    mergePage(host, source, page.dict());
    page.pack();
    storage.releasePageDictionary(reference);
}

// Once bound, the form stands in for the storage's object: in a whole file convertReference
// returns it, and in an update finishUpdate passes the reference over.
void bindDistilledAppearance(CDistillerHost& host, const CPDFReference& reference) {
    const auto [number, generation] = asOld(reference);
    if (dist_object* form = rip::dist_form_find_appearance(host.getState(), number, generation))
        host.bind(reference, *form);
}

void finishDistilledDocument(CDistillerHost& host) {
    host.endPages();
    if (std::optional<rip::dist_update>& update = host.getState().update) {
        finishUpdate(host);
        // The size is taken after finishUpdate, since writing objects can allocate further numbers
        // through new_object_number.
        update->size = host.getStorage().getNextFreeNumber();
    } else {
        finishWholeFile(host);
    }
    host.getState().host_finished = true;
}

} // namespace DIZ

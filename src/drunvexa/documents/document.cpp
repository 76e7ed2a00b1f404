/*
 * Holds a document as an ordered list of pages plus document-level metadata, and takes both from a
 * source, if there is one, as callers ask for them. Operations that edit or search the page list
 * first load it whole through completeLocked, so from then on m_pages alone tells which pages
 * exist. Metadata counts as the source's until a caller may change it; then
 * getEditableDocumentLevelMetadata makes one clone and keeps it. Methods ending in Locked expect
 * m_lock to be held. Locking methods call one another, so the lock has to be re-entrant. Inserting
 * a page also brings along bookmarks, optional content and form fields.
 */
#include "drunvexa/document.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/drunvexa.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/domoutline.h"

#include <algorithm>
#include <ranges>

using namespace DIZ;

namespace DrunVexa {

// Gives an empty document without a source. The root has to be a CDrunVexa, or errUndefined is
// thrown.
shared_ptr<IDocument> IDocument::create(const shared_ptr<IDrunVexa>& root,
                                        const shared_ptr<IProgressMonitor>& monitor) {
    const auto own = dynamicCast<CDrunVexa>(root);
    if (!own)
        throwError(errUndefined);
    const shared_ptr<CDocumentLevelMetadata> metadata = CDocumentLevelMetadata::create(root);
    metadata->objectStore = IPDFObjectStore::createWithRoot(own.get());
    shared_ptr<CDoc> document(new CRCObjectSingle<CDoc>);
    document->initFromPages(root, monitor, metadata, {});
    return document;
}

// Tells damage in one page, which callers may skip, from failed input or output and fatal errors,
// which concern the whole operation. errRead gives false, so isUnreadable passes it on instead of
// treating the page as broken.
bool isPageFault(const IEDLError& error) {
    switch (error.getErrorCode()) {
    case errRead:
    case errWrite:
    case errIO:
    case errOpenForRead:
    case errOpenForWrite:
        return false;
    default:
        return !isFatal(error);
    }
}

bool isUnreadable(IPage& page) {
    try {
        // The width is just a probe: the value is dropped, and what counts is whether reading it
        // throws.
        page.getWidth();
        return false;
    } catch (const IEDLError& error) {
        if (!isPageFault(error))
            throw;
        return true;
    }
}

CDoc::CDoc() = default;
CDoc::~CDoc() = default;

// Null metadata means that the source's is used, fetched by metadataLocked at first need. Metadata
// that is passed in belongs to this document and is changed without another clone.
void CDoc::initFromSource(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                          const shared_ptr<ISource>& source, uint32_t documentIndex,
                          const shared_ptr<CDocumentLevelMetadata>& metadata) {
    if (!root || !source)
        throwError(errUndefined);
    m_root = root;
    m_monitor = monitor;
    m_source = source;
    m_documentIndex = documentIndex;
    m_metadata = metadata;
    m_ownMetadata = bool(metadata);
    CEDLLock lock(m_lock);
    // Pages whose number is known are made when they are asked for: copies may run to billions.
    if (source->isComplete() && !source->getKnownPageCount(documentIndex))
        completeLocked();
}

void CDoc::initFromPages(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                         const shared_ptr<CDocumentLevelMetadata>& metadata, std::vector<shared_ptr<IPage>> pages) {
    if (!root || !metadata)
        throwError(errUndefined);
    m_root = root;
    m_monitor = monitor;
    m_metadata = metadata;
    m_pages = std::move(pages);
    // Without a source this flag has to be set: getNumPages, getPage, pageExists and
    // completeLocked use m_source while it is false.
    m_complete = true;
}

void CDoc::tick() {
    if (m_monitor && m_monitor->getProgressTick())
        m_monitor->getProgressTick()->tick();
}

shared_ptr<IPage> CDoc::makeSourcePageLocked(uint32_t index) {
    if (!m_source->pageExists(m_documentIndex, index))
        throwError(errPageNotFound);
    shared_ptr<CPage> page(new CRCObjectSingle<CPage>);
    page->initFromSource(m_root, m_source, m_documentIndex, index);
    tick();
    return page;
}

// Extends m_pages without gaps up to and including the index. Pages handed out early move over
// from m_pagesAhead, so callers keep sharing the same object. With 2 pages in the list and page 4
// ahead, a call with 4 makes pages 2 and 3 and moves page 4.
void CDoc::fetchPagesUpToLocked(uint32_t index) {
    for (uint32_t i = uint32_t(m_pages.size()); i <= index; ++i) {
        const auto ahead = m_pagesAhead.extract(i);
        m_pages.push_back(ahead ? ahead.mapped() : makeSourcePageLocked(i));
    }
}

void CDoc::completeLocked() {
    if (m_complete)
        return;
    m_source->complete();
    // The size is also the index of the next page, so each round adds one page, until the source
    // has none there.
    while (m_source->pageExists(m_documentIndex, uint32_t(m_pages.size())))
        fetchPagesUpToLocked(uint32_t(m_pages.size()));
    m_complete = true;
}

uint32_t CDoc::getNumPages() {
    CEDLLock lock(m_lock);
    // Once the list is complete the source's count no longer holds, as pages may have been
    // inserted or removed. A source of 10 pages with one removed gives 9, from m_pages.
    if (const std::optional<uint32_t> count = m_complete ? std::nullopt : m_source->getKnownPageCount(m_documentIndex))
        return *count;
    completeLocked();
    return uint32_t(m_pages.size());
}

shared_ptr<IPage> CDoc::getPage(uint32_t index) {
    CEDLLock lock(m_lock);
    if (index >= m_pages.size()) {
        if (m_complete)
            throwError(errPageNotFound);
        // With a known count, a page further on is made alone and parked by its index. If m_pages
        // holds 3 pages, index 1000 makes one page, while index 3 just extends the list. The
        // parked indices are positions in the source; they stay right because edits call
        // completeLocked first.
        if (index > m_pages.size() && m_source->getKnownPageCount(m_documentIndex)) {
            if (!m_pagesAhead.contains(index))
                m_pagesAhead.emplace(index, makeSourcePageLocked(index));
            return m_pagesAhead[index];
        }
        fetchPagesUpToLocked(index);
    }
    return m_pages[index];
}

bool CDoc::pageExists(uint32_t index) {
    CEDLLock lock(m_lock);
    // Asks without making a page. For a complete list the source is not consulted, since it knows
    // nothing of edits.
    return index < m_pages.size() || (!m_complete && m_source->pageExists(m_documentIndex, index));
}

// Falls back to this document's own lock if the source is null or of another class, so that
// callers can always pass two locks to std::scoped_lock. Then, as when the source is this
// document, the same lock is taken twice.
CEDLCriticalSection& CDoc::getLockOf(const shared_ptr<IDocument>& source) {
    auto* const document = dynamic_cast<CDoc*>(source.get());
    return document ? document->m_lock : m_lock;
}

void CDoc::insertPage(const shared_ptr<IPage>& page, uint32_t index, const shared_ptr<IDocument>& source) {
    if (!page)
        throwError(errBadArguments);
    // Both locks are taken together, since two threads that insert pages from each other's
    // documents could otherwise each hold one and wait for the other.
    const std::scoped_lock locks(m_lock, getLockOf(source));
    completeLocked();
    // An index equal to the number of pages is allowed and appends.
    if (index > m_pages.size())
        throwError(errIndex);
    m_pages.insert(m_pages.begin() + index, page);
    forgetPagesFromLocked(index);
    // Counts insertions that shift other pages, which tells the outline merger to drop its
    // remembered positions. With 5 pages, inserting at 5 gives 6 < 6 and adds nothing; inserting
    // at 2 gives 3 < 6 and adds one.
    m_pageMoves += index + 1 < m_pages.size();
    m_pagesEdited = true;
    tick();
    if (source && source.get() != this) {
        // Bookmarks are matched by the page's ids, which an unreadable page can't supply. Optional
        // content doesn't depend on the page and is merged all the same.
        if (!isUnreadable(*page))
            mergeOutlineLocked(index, source);
        mergeOptionalContentLocked(source);
    }
    // Runs without another source too: a page that was removed here and is put back regains its
    // fields from what detachWidgetsLocked has kept.
    attachWidgetsLocked(index, source);
}

void CDoc::appendPage(const shared_ptr<IPage>& page, const shared_ptr<IDocument>& sourceDocument) {
    // Held across both calls, so that the count is still the end of the list when insertPage uses
    // it. insertPage takes the same locks again.
    const std::scoped_lock locks(m_lock, getLockOf(sourceDocument));
    insertPage(page, getNumPages(), sourceDocument);
}

void CDoc::removePage(const shared_ptr<IPage>& page) {
    if (!page)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    completeLocked();
    // Removes all entries that are this very object, unlike removePageAt, which removes one. Their
    // positions aren't known afterwards, so the index of ids is forgotten from 0.
    if (!std::erase(m_pages, page))
        throwError(errPageNotFound);
    forgetPagesFromLocked(0);
    ++m_pageMoves;
    m_pagesEdited = true;
    // Comes after the removal, because it searches m_pages for another page with the same id, and
    // must not find this one.
    detachWidgetsLocked(page);
}

void CDoc::removePageAt(uint32_t index) {
    CEDLLock lock(m_lock);
    completeLocked();
    if (index >= m_pages.size())
        throwError(errIndex);
    // Keeps the page alive after it has left the list, as its widgets are still needed below.
    const shared_ptr<IPage> page = m_pages[index];
    m_pages.erase(m_pages.begin() + index);
    forgetPagesFromLocked(index);
    ++m_pageMoves;
    m_pagesEdited = true;
    detachWidgetsLocked(page);
}

// Finds a page by its own id, through a table that grows on demand: the first m_knownPages pages
// have been entered, and each call adds the rest. After 100 pages are known, appending one costs a
// single further look. Unreadable pages are passed over but still counted as known.
std::optional<uint32_t> CDoc::findPage(uint64_t id) {
    CEDLLock lock(m_lock);
    completeLocked();
    for (; m_knownPages < m_pages.size(); ++m_knownPages)
        if (IPage& page = *m_pages[m_knownPages]; !isUnreadable(page))
            m_pageIndices.emplace(page.getDOMid(), m_knownPages); // The first of equal ones stays.
    const auto found = m_pageIndices.find(id);
    return found != m_pageIndices.end() ? std::optional(found->second) : std::nullopt;
}

// Call this when the pages from this index on have changed.
void CDoc::forgetPagesFromLocked(uint32_t index) {
    // Pages from m_knownPages on aren't in the table, so an append leaves it valid. Any earlier
    // change may shift stored indices, and the table is then built anew.
    if (index >= m_knownPages)
        return;
    m_pageIndices.clear();
    m_knownPages = 0;
}

// Unlike findPage, this compares all ids that a page reports, goes through the pages one by one,
// and throws if none matches.
uint32_t CDoc::getPageIndexForDOMid(uint64_t id) {
    if (!id)
        throwError(errInvalidDOMid);
    CEDLLock lock(m_lock);
    completeLocked();
    for (uint32_t i = 0; i < m_pages.size(); ++i) {
        const auto page = dynamicCast<CPage>(m_pages[i]);
        if (!page)
            throwError(errUndefined);
        if (isUnreadable(*page))
            continue;
        const std::vector<uint64_t> ids = page->getDOMids();
        if (std::find(ids.begin(), ids.end(), id) != ids.end())
            return i;
    }
    throwError(errTargetNotFound);
}

// A page reports a missing annotation by throwing errAnnotationNotFound, which here means trying
// the next page; other errors go to the caller. The page index is written only on success and may
// be null.
shared_ptr<IAnnotation> CDoc::findAnnotation(const shared_ptr<IAnnotationReference>& reference, uint32_t* pageIndex) {
    if (!reference)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    completeLocked();
    for (uint32_t i = 0; i < m_pages.size(); ++i) {
        if (isUnreadable(*m_pages[i]))
            continue;
        try {
            shared_ptr<IAnnotation> annotation = m_pages[i]->findAnnotation(reference);
            if (pageIndex)
                *pageIndex = i;
            return annotation;
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errAnnotationNotFound)
                throw;
        }
    }
    throwError(errAnnotationNotFound);
}

// Fetches the source's metadata once. It may still be incomplete and must not be changed through
// this reference unless m_ownMetadata is set.
CDocumentLevelMetadata& CDoc::metadataLocked() {
    if (!m_metadata) {
        if (!m_source)
            throwError(errUndefined);
        m_metadata = m_source->getDocumentLevelMetadata(m_documentIndex);
    }
    return *m_metadata;
}

CDocumentLevelMetadata& CDoc::completeMetadataLocked() {
    metadataLocked().complete();
    return *m_metadata;
}

shared_ptr<CDocumentLevelMetadata> CDoc::getDocumentLevelMetadata() {
    CEDLLock lock(m_lock);
    // A separate copy of the optional content may hold changes that m_metadata lacks, so the two
    // are joined first.
    if (m_optionalContent)
        return getEditableDocumentLevelMetadata();
    completeMetadataLocked();
    return m_metadata;
}

shared_ptr<CDocumentLevelMetadata> CDoc::getEditableDocumentLevelMetadata() {
    CEDLLock lock(m_lock);
    if (!m_ownMetadata) {
        m_metadata = metadataLocked().clone();
        m_ownMetadata = true;
        // Moves the separately cloned optional content into the new metadata, so that changes made
        // through the pointer from getOptionalContent survive. Afterwards m_optionalContent stays
        // null, as it is filled only while the metadata isn't our own.
        if (m_optionalContent)
            m_metadata->optionalContent = std::exchange(m_optionalContent, nullptr);
    }
    return m_metadata;
}

shared_ptr<CDocumentLevelMetadata> CDoc::cloneDocumentLevelMetadata() {
    CEDLLock lock(m_lock);
    return getDocumentLevelMetadata()->clone();
}

bool CDoc::hasOwnMetadata() {
    CEDLLock lock(m_lock);
    return m_ownMetadata;
}

bool CDoc::isAsInSource() {
    CEDLLock lock(m_lock);
    const auto isAsInSource = [](const shared_ptr<IPage>& page) {
        // A count of 1 means that nobody outside holds the page and could still change it. The
        // cast relies on the tests of m_source and m_pagesEdited that come first: pages of an
        // unedited list were made from the source.
        return page->getRefCount() == 1 && !page->isEdited() && !static_cast<CPage&>(*page).hasOwnMetadata();
    };
    return m_source && !m_pagesEdited && !m_ownMetadata && !m_optionalContent &&
           std::ranges::all_of(m_pages, isAsInSource) &&
           std::ranges::all_of(m_pagesAhead | std::views::values, isAsInSource);
}

bool CDoc::formNeedsAppearances() {
    CEDLLock lock(m_lock);
    // The flag in the metadata answers without a clone. Once the metadata is our own, its form may
    // have been changed or replaced, so the form itself is asked.
    if (!m_ownMetadata)
        return metadataLocked().formNeedsAppearances;
    return m_metadata->form && m_metadata->form->getNeedAppearances();
}

// Parts that callers may change come from the document's own copy; the rest is only read.
shared_ptr<IDOMJobTk> CDoc::getJobTicket() {
    CEDLLock lock(m_lock);
    return getEditableDocumentLevelMetadata()->jobTicket;
}
void CDoc::setJobTicket(const shared_ptr<IDOMJobTk>& ticket) {
    CEDLLock lock(m_lock);
    getEditableDocumentLevelMetadata()->jobTicket = ticket;
}
std::vector<shared_ptr<IOutputIntent>> CDoc::getOutputIntents() {
    CEDLLock lock(m_lock);
    return metadataLocked().outputIntents;
}
// Every page that is drawn asks for them: a copy of everything else would take long.
shared_ptr<IOptionalContent> CDoc::getOptionalContent() {
    CEDLLock lock(m_lock);
    // The second test also loads m_metadata, so the dereference is valid on either path.
    if (m_ownMetadata || !metadataLocked().optionalContent)
        return m_metadata->optionalContent;
    // Clones this part alone and keeps it, so later calls return the same object.
    if (!m_optionalContent)
        m_optionalContent = m_metadata->optionalContent->clone();
    return m_optionalContent;
}
void CDoc::setOptionalContent(const shared_ptr<IOptionalContent>& content) {
    CEDLLock lock(m_lock);
    getEditableDocumentLevelMetadata()->optionalContent = content;
}
shared_ptr<IStructure> CDoc::getStructure() { return getEditableDocumentLevelMetadata()->getStructure(); }
void CDoc::setStructure(const shared_ptr<IStructure>& structure) {
    CEDLLock lock(m_lock);
    getEditableDocumentLevelMetadata()->setStructure(structure);
}
shared_ptr<IDOMOutline> CDoc::getOutline() {
    CEDLLock lock(m_lock);
    return getEditableDocumentLevelMetadata()->outline;
}
void CDoc::setOutline(const shared_ptr<IDOMOutline>& outline) {
    CEDLLock lock(m_lock);
    getEditableDocumentLevelMetadata()->outline = outline;
}
shared_ptr<IForm> CDoc::getForm() {
    CEDLLock lock(m_lock);
    return getEditableDocumentLevelMetadata()->form;
}
void CDoc::setForm(const shared_ptr<IForm>& form) {
    CEDLLock lock(m_lock);
    getEditableDocumentLevelMetadata()->form = form;
}
CEDLVector<shared_ptr<IFileSpecAsEmbeddedData>> CDoc::getEmbeddedFiles() {
    CEDLLock lock(m_lock);
    const shared_ptr<IEmbeddedFiles> files = completeMetadataLocked().embeddedFiles;
    return files ? files->getEmbeddedFiles() : CEDLVector<shared_ptr<IFileSpecAsEmbeddedData>>();
}
void CDoc::addEmbeddedFile(const shared_ptr<IFileSpecAsEmbeddedData>& file) {
    CEDLLock lock(m_lock);
    // A reference, so that a newly created list is stored in the metadata. It outlives the
    // returned pointer because m_metadata holds the same object.
    shared_ptr<IEmbeddedFiles>& files = getEditableDocumentLevelMetadata()->embeddedFiles;
    if (!files)
        files = IEmbeddedFiles::create(m_root.get());
    files->addEmbeddedFile(file);
}
std::vector<shared_ptr<INamedDestination>> CDoc::getNamedDestinations() {
    CEDLLock lock(m_lock);
    return completeMetadataLocked().namedDestinations;
}
void CDoc::addNamedDestination(const shared_ptr<INamedDestination>& destination) {
    if (!destination)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    auto& destinations = getEditableDocumentLevelMetadata()->namedDestinations;
    const auto namesake = std::find_if(destinations.begin(), destinations.end(),
                                       [&](const auto& other) { return other->getName() == destination->getName(); });
    // Names stay unique here, and a replacement keeps its position: adding a new A to A, B gives
    // the new A, then B.
    if (namesake != destinations.end())
        *namesake = destination;
    else
        destinations.push_back(destination);
}
void CDoc::setNamedDestinations(const std::vector<shared_ptr<INamedDestination>>& destinations) {
    CEDLLock lock(m_lock);
    getEditableDocumentLevelMetadata()->namedDestinations = destinations;
}
shared_ptr<IThreads> CDoc::getThreads() {
    CEDLLock lock(m_lock);
    return completeMetadataLocked().threads;
}

shared_ptr<IDocument> CDoc::clone() {
    CEDLLock lock(m_lock);
    completeLocked();
    shared_ptr<CDoc> copy(new CRCObjectSingle<CDoc>);
    // Makes the metadata our own, so that the copy below receives the changed optional content
    // instead of reading the source's.
    if (m_optionalContent) // it may have been changed
        getEditableDocumentLevelMetadata();
    const bool untouched =
        m_source && !m_pagesEdited &&
        std::none_of(m_pages.begin(), m_pages.end(), [](const auto& page) { return page->isEdited(); });
    if (untouched) {
        copy->initFromSource(m_root, m_monitor, m_source, m_documentIndex,
                             m_ownMetadata ? m_metadata->clone() : shared_ptr<CDocumentLevelMetadata>());
        // A new rotation, box or annotation leaves the content unedited, but the source knows nothing of it.
        for (uint32_t i = 0; i < m_pages.size(); ++i) {
            if (static_cast<CPage&>(*m_pages[i]).hasOwnMetadata()) {
                // The copy may have made no pages yet, so its list must reach this index before
                // the entry can be replaced. If only page 5 has its own metadata, pages 0 to 5 are
                // made and page 5 is then exchanged.
                copy->fetchPagesUpToLocked(i);
                copy->m_pages[i] = m_pages[i]->clone();
            }
        }
        return copy;
    }
    std::vector<shared_ptr<IPage>> pages;
    pages.reserve(m_pages.size());
    for (const shared_ptr<IPage>& page : m_pages)
        pages.push_back(page->clone());
    const shared_ptr<CDocumentLevelMetadata> metadata = cloneDocumentLevelMetadata();
    metadata->getStructure(); // now, since the copy may outlive the source
    copy->initFromPages(m_root, m_monitor, metadata, std::move(pages));
    return copy;
}

// Looks in the document's own store first, then in the pages in turn, and reports through the
// second parameter which store has the object. Gives null if none knows it.
shared_ptr<IPDFObject> CDoc::resolveObject(const shared_ptr<IPDFObject>& reference,
                                           shared_ptr<IPDFObjectStore>& store) {
    if (!reference)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    const shared_ptr<IPDFObjectStore> own = getObjectStore();
    if (own->hasObject(reference)) {
        store = own;
        return own->resolve(reference);
    }
    // Joins the listed pages with those handed out ahead of the list. Pages that haven't been made
    // yet are not asked and not loaded.
    std::vector<shared_ptr<IPage>> pages = m_pages;
    for (const auto& [index, page] : m_pagesAhead)
        pages.push_back(page);
    for (const shared_ptr<IPage>& page : pages) {
        if (shared_ptr<IPDFObject> object = page->resolveObject(reference, store, nullptr))
            return object;
    }
    return nullptr;
}

shared_ptr<IPDFObjectStore> CDoc::getObjectStore() {
    CEDLLock lock(m_lock);
    // Getting the store makes the metadata our own even if nothing is written, so isAsInSource is
    // false from then on.
    shared_ptr<IPDFObjectStore>& store = getEditableDocumentLevelMetadata()->objectStore;
    if (!store)
        store = IPDFObjectStore::createWithRoot(m_root.get());
    return store;
}

// Reads from the source alone, so objects in the document's own store aren't found here;
// resolveObject covers those. Without a source the result is null.
shared_ptr<IPDFObject> CDoc::getPDFObject(const shared_ptr<IPDFReference>& reference) {
    return m_source ? m_source->getPDFObject(reference) : shared_ptr<IPDFObject>();
}

shared_ptr<IPDFDictionary> CDoc::getTrailer() {
    return m_source ? m_source->getTrailer() : shared_ptr<IPDFDictionary>();
}

} // namespace DrunVexa

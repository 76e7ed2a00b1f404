/*
 * Answers questions about an input's documents and pages by posting a message on the session and
 * running the producer's job in small steps until that message is no longer pending. `start` has
 * to come first, because it builds the pipeline and the job on which requests depend. The public
 * methods take the lock where shared state is involved and leave the work to the `Locked` ones,
 * which remember documents, page ids and link targets but request page content anew each time.
 * Once the source is complete, the stored counts decide what exists. Page records of documents
 * without PDF objects are dropped again when many have gathered.
 */
#include "drunvexa/modules/pagemodesource.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/pdfdoc/packing/documentunpacker.h"
#include "drunvexa/pdfdoc/packing/pageunpacker.h"
#include "drunvexa/pdfdoc/storeobjectsource.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "controller/attempt.h"
#include "controller/values/pvalue.h"
#include "controller/uniqueid.h"
#include "dom/documents/domcatalog.h"
#include "dom/documents/domdocument.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/domroots.h"
#include "dom/jobs/genericfilter.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The last stage of the pipeline. It does nothing but learn where the producer writes.
class CDOMAccessFilter : public IFilterImplementation {
public:
    static constexpr CClassID classID{0x72908bb4, 0x9cbb4192, 0xb681c3b0, 0xf421c4e2};

    // `start` dereferences the root and keeps the catalog, so a link that lacks either of them is
    // turned down here.
    bool accept(IGenericFilter&, const CFilterLink& link) override {
        outputRoot = link.previousDOM ? link.previousDOM->getContentRoot() : nullptr;
        catalog = link.catalog;
        return outputRoot && catalog;
    }
    bool prepare() override { return true; }
    bool finish(int32_t) override { return true; }
    int32_t getErrorCode() override { return errUndefined; }
    CEDLWString getErrorMessage() override { return {}; }
    int32_t run() override { return 0; }
    const CClassID& getClassID() const override { return classID; }

    shared_ptr<IDOMContentRoot> outputRoot;
    shared_ptr<IDOMCatalog> catalog;
};

// Turns a null into a thrown error and otherwise hands the object on, so that a call can be
// checked and used in one expression.
template<class T> shared_ptr<T> required(shared_ptr<T> object) {
    if (!object)
        throwError(errUndefined);
    return object;
}

// The PDF objects that a document brings along, or null.
shared_ptr<CPDFDocumentStorage> findStorage(const IDOMFixedDocument& document) {
    return dynamicCast<CPDFDocumentStorage>(findPDFMetadataStorage(document));
}

CPageBoxes boxesOf(const IDOMFixedPage& page) {
    CPageBoxes boxes;
    // The box starts at the origin, and a page of 816 by 1056 gets one of 612 by 792.
    boxes.mediaBox = {0, 0, page.getWidth() * 72 / 96, page.getHeight() * 72 / 96};
    boxes.cropBox = page.getCropBox();
    boxes.bleedBox = page.getBleedBox();
    boxes.trimBox = page.getTrimBox();
    boxes.artBox = page.getContentBox();
    return boxes;
}

} // namespace

// Members are initialised in the order of their declaration, so `m_root` comes before `m_session`,
// and a null root throws before it is dereferenced for the session. Without a monitor `m_abort` is
// null, which is why the abort checks test the pointer first.
CPageModeSource::CPageModeSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
    : m_root(required(root)), m_abort(monitor ? monitor->getAbort() : nullptr), m_serial(dizNewUniqueID()),
      m_session(root->createSession()) {}

CPageModeSource::~CPageModeSource() = default;

// Works once per source: a second call finds the job and throws, as null parameters do. The access
// filter is added behind the producer so that its previous DOM is the one the producer writes. Its
// catalog is read right after the job's creation, so the link must have been offered to it by
// then.
void CPageModeSource::start(const CClassID& producer, const shared_ptr<IDOMJobTkContent>& parameters, bool pageMode) {
    CEDLLock lock(m_lock);
    if (m_job || !parameters)
        throwError(errUndefined);
    const auto access = std::make_shared<CDOMAccessFilter>();
    const shared_ptr<IGenericFilter> lastStage = IGenericFilter::create();
    lastStage->setImplementation(access);
    const auto pipeline = required(createInstance<CFilterPipeline>(m_root.get(), CFilterPipeline::classID));
    pipeline->setSession(m_session);
    pipeline->addFilter(required(createInstance<IFilter>(m_root.get(), producer)));
    pipeline->addFilter(lastStage);
    m_job = required(pipeline->createJob(parameters, nullptr));
    m_catalog = access->catalog;

    // The loop has no limit of its own. It ends with the first child of the root, or by the
    // exception that a step throws on an abort or a failed job.
    while (!access->outputRoot->hasChildren())
        stepJobLocked();
    m_sequence = required(dynamicCast<IDOMDocumentSequence>(access->outputRoot->getFirstChild()));
    // `complete` takes the lock that is already held here, so the lock must let the same thread
    // enter twice.
    if (!pageMode)
        complete();
}

// ---- Asking the producer

// The producer never ends by itself: its job is only ever run for a moment.
void CPageModeSource::stepJobLocked() {
    if ((m_abort && m_abort->isAborted()) || m_job->isAbortSignalSet())
        throwError(errAborted);
    if (m_job->run(1) != -1)
        return;
    // A stored exception tells more than a status, so it gets the first chance to be thrown. If
    // there is none, the status is thrown, or errUndefined where the status is 0.
    m_job->rethrowError();
    throwError(m_job->getStatus() ? m_job->getStatus() : errUndefined);
}

// The message is both question and answer: the producer changes its status while the job is
// stepped. A thing that isn't present gives null, whereas a failure throws, so callers can tell
// the end of a list from a fault.
shared_ptr<CTSCGetMessage> CPageModeSource::requestLocked(CTSCGetMessage::Kind kind, uint32_t document, uint32_t page,
                                                          bool headerOnly) {
    constexpr uint32_t getMessage = 1005;
    if (!m_job)
        throwError(errUndefined);
    // A message that is answered as soon as it is posted never enters the loop below, so the abort
    // is tested here as well as in each step.
    if (m_abort && m_abort->isAborted())
        throwError(errAborted);
    CTSCGetMessageClassParams params;
    params.kind = kind;
    params.documentIndex = int32_t(document);
    params.pageIndex = int32_t(page);
    params.headerOnly = headerOnly;
    const shared_ptr<CLiteMessageHandler> messages = m_session->getLiteMessageHandler();
    const auto message = required(dynamicCast<CTSCGetMessage>(messages->createMessage(getMessage, &params)));
    messages->postMessage(message);
    while (message->status == CTSCGetMessage::pending)
        stepJobLocked();

    // The producer's own exception is looked at before the status, which could only give the
    // general error.
    if (message->error)
        std::rethrow_exception(message->error);
    if (message->status != CTSCGetMessage::done && message->status != CTSCGetMessage::notPresent)
        throwError(errUndefined);
    return message->status == CTSCGetMessage::done ? message : nullptr;
}

// The serial matters only for PDF objects. The caller stores the same value with the document, and
// the page unpacker gets it from there, so both work under one serial.
shared_ptr<CDocumentLevelMetadata> CPageModeSource::makeDocumentMetadata(const IDOMFixedDocument& document,
                                                                         int64_t serial) {
    const shared_ptr<CDocumentLevelMetadata> metadata = CDocumentLevelMetadata::create(m_root);
    if (const shared_ptr<CPDFDocumentStorage> storage = findStorage(document)) {
        const shared_ptr<IPdfObjectSource> source = createStoreObjectSource(storage);
        CDocumentObjectUnpacker unpacker(m_root, m_abort, m_catalog, serial);
        unpacker.unpackForDrawing(*metadata, source);
        unpacker.unpackRest(*metadata, source);
    }
    // Ticket and outline are cloned with the root's factory, so the record doesn't share them with
    // the producer's document.
    metadata->jobTicket = cloneJobTicket(document.getJobTicket(), m_root.get());
    if (const shared_ptr<IDOMOutline> outline = document.getOutline()) {
        shared_ptr<IEDLObject> copy;
        outline->clone(copy, m_root.get());
        metadata->outline = required(dynamicCast<IDOMOutline>(copy));
    }
    return metadata;
}

// Documents are fetched strictly in order: asking for index 2 when only 0 is known fetches 1 and
// then 2. Null means that the producer has no more, or that the source is complete and the list is
// closed. Adding a document can move the others in the vector, so a returned pointer must not be
// used after a further one has been fetched.
CPageModeSource::CDocumentDetails* CPageModeSource::findDocumentLocked(uint32_t document) {
    while (document >= m_documents.size()) {
        const auto next = uint32_t(m_documents.size());
        const auto answer = m_complete ? nullptr : requestLocked(CTSCGetMessage::document, next, 0, false);
        if (!answer)
            return nullptr;
        const auto fixedDocument = required(dynamicCast<IDOMFixedDocument>(answer->result));
        const auto serial = int64_t(dizNewUniqueID());
        // Null metadata later serves as the mark of a document without PDF objects, whose records
        // can be made again at little cost.
        const bool bringsObjects = bool(findStorage(*fixedDocument));
        m_documents.push_back(
            {fixedDocument, bringsObjects ? makeDocumentMetadata(*fixedDocument, serial) : nullptr, {}, serial});
    }
    return &m_documents[document];
}

CPageModeSource::CDocumentDetails& CPageModeSource::getDocumentLocked(uint32_t document) {
    CDocumentDetails* details = findDocumentLocked(document);
    if (!details)
        throwError(errDocumentNotFound);
    return *details;
}

// Returns null when the document has no such page.
shared_ptr<CTSCGetMessage> CPageModeSource::askForPageLocked(uint32_t document, uint32_t page) {
    return requestLocked(CTSCGetMessage::pageInformation, document, page, false);
}

// Looks in the map first and asks the producer only for a page that isn't there. The entries live
// in a map, so a pointer to one stays valid while other pages are added.
CPageModeSource::CPageDetails* CPageModeSource::findPageLocked(uint32_t document, uint32_t page) {
    CDocumentDetails& owner = getDocumentLocked(document);
    if (const auto known = owner.pages.find(page); known != owner.pages.end())
        return &known->second;
    // Once the source is complete, the count has the last word: with a count of 3, index 3 is
    // refused without a request.
    const auto answer = m_complete && page >= owner.pageCount ? nullptr : askForPageLocked(document, page);
    if (!answer)
        return nullptr;
    CPageDetails& details = owner.pages[page];
    // An id of 0 means that the producer gave none. The new one is kept with the page, so later
    // questions get the same id.
    details.id = answer->pageID ? answer->pageID : dizNewUniqueID();
    details.linkTargets.assign(answer->values.begin(), answer->values.end());
    return &details;
}

bool CPageModeSource::pageExistsLocked(uint32_t document, uint32_t page) {
    // Before completion this may run the producer and leaves an entry for a page that is found.
    // Afterwards it is a mere comparison.
    return m_complete ? page < getDocumentLocked(document).pageCount : bool(findPageLocked(document, page));
}

CPageModeSource::CPageDetails& CPageModeSource::getPageLocked(uint32_t document, uint32_t page) {
    CPageDetails* details = findPageLocked(document, page);
    if (!details)
        throwError(errPageNotFound);
    return *details;
}

// The check comes first so that a missing page is reported as errPageNotFound, and not as the
// general error that `required` throws for a null answer.
shared_ptr<IDOMFixedPage> CPageModeSource::fetchPageLocked(uint32_t document, uint32_t page, bool headerOnly) {
    if (!pageExistsLocked(document, page))
        throwError(errPageNotFound);
    const auto answer = required(requestLocked(CTSCGetMessage::pageContent, document, page, headerOnly));
    return required(dynamicCast<IDOMFixedPage>(answer->result));
}

// ---- What there is

bool CPageModeSource::isComplete() {
    CEDLLock lock(m_lock);
    return m_complete;
}

// A package of some kilobytes can list millions of pages, so not each is asked for: the last one is found by bisection.
// Where the list can't be read on, it ends with an error, and what came before counts.
void CPageModeSource::countPagesLocked(uint32_t document) {
    std::exception_ptr fault;
    // The probes bypass `findPageLocked`, so counting leaves no entries in the page map. An error
    // that isn't fatal counts as a missing page and is remembered for the end.
    const auto exists = [&](uint32_t page) {
        try {
            return bool(askForPageLocked(document, page));
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            fault = std::current_exception();
            return false;
        }
    };
    uint32_t count = 0, missing = 0; // There are at least `count` pages, and none has the index `missing`.
    // The index doubles until a page is missing. With 5 pages, 0 and 2 exist and 6 doesn't, which
    // leaves count 3 and missing 6. The bisection then finds 4, so count is 5, and misses 5, so
    // both meet at 5. An empty document fails at index 0 and needs no bisection. This relies on
    // the pages having no gaps.
    while (exists(missing)) {
        count = missing + 1;
        missing = 2 * count;
    }
    while (count < missing) {
        const uint32_t middle = count + (missing - count) / 2;
        if (exists(middle))
            count = middle + 1;
        else
            missing = middle;
    }
    // The count is stored before the fault is thrown again, so in a later document the pages ahead
    // of the fault stay reachable. The producer's document is told its count only if there was no
    // fault.
    m_documents[document].pageCount = count;
    if (fault)
        std::rethrow_exception(fault);
    m_documents[document].fixedDocument->setPageCount(count);
}

void CPageModeSource::complete() {
    CEDLLock lock(m_lock);
    uint32_t document = 0;
    uint64_t pages = 0;
    try {
        // The limit is tested between documents, so the last one is still counted in full: with a
        // limit of 10 and documents of 6 pages, two are counted and the third isn't asked for. On
        // a source that is complete the loop does nothing, so a repeated call is harmless.
        for (; !m_complete && pages < m_lastPage && findDocumentLocked(document); ++document) {
            countPagesLocked(document);
            pages += m_documents[document].pageCount;
        }
    } catch (const IEDLError& error) {
        // An error in the first document, or a fatal one, goes to the caller and leaves the source
        // incomplete. A later one closes the input there and waits for `throwInputError`.
        if (document == 0 || isFatal(error))
            throw;
        m_inputError = std::current_exception();
    }
    m_complete = true;
}

// Before completion there is no value, even for a document that is already known. Afterwards an
// unknown document throws instead.
std::optional<uint32_t> CPageModeSource::getKnownPageCount(uint32_t document) {
    CEDLLock lock(m_lock);
    return m_complete ? std::optional(getDocumentLocked(document).pageCount) : std::nullopt;
}

// The error isn't cleared, so each call throws it again.
void CPageModeSource::throwInputError() {
    CEDLLock lock(m_lock);
    if (m_inputError)
        std::rethrow_exception(m_inputError);
}

bool CPageModeSource::documentExists(uint32_t document) {
    CEDLLock lock(m_lock);
    return findDocumentLocked(document);
}

bool CPageModeSource::pageExists(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    return pageExistsLocked(document, page);
}

// ---- Content and metadata

shared_ptr<IDOMFixedPage> CPageModeSource::getFixedPage(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    return fetchPageLocked(document, page, false);
}

uint64_t CPageModeSource::getPageId(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    return getPageLocked(document, page).id;
}

// Builds the page's whole record if there is none yet, and that call also does the locking.
CPageBoxes CPageModeSource::getPageBoxes(uint32_t document, uint32_t page) {
    return getPageLevelMetadata(document, page)->boxes;
}

shared_ptr<CPageLevelMetadata> CPageModeSource::getPageLevelMetadata(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    auto& pages = getDocumentLocked(document).pages;
    if (const auto known = pages.find(page); known != pages.end() && known->second.metadata)
        return known->second.metadata;
    const shared_ptr<IDOMFixedPage> header = fetchPageLocked(document, page, true);
    // The details of a page that can't be read aren't kept.
    CPageDetails& details = getPageLocked(document, page);
    const shared_ptr<CPageLevelMetadata> metadata = CPageLevelMetadata::create(m_root);
    metadata->domId = details.id;
    metadata->boxes = boxesOf(*header);
    // Thousands of pages may have one ticket. The record is only read, so they can share its content.
    metadata->jobTicket = copyJobTicket(header->getJobTicket(), m_root.get());
    metadata->domIds = details.linkTargets;
    unpackPageObjects(getDocumentLocked(document), page, *metadata);
    // The record is stored only after the unpacking has succeeded. If that throws, the next call
    // starts afresh instead of finding half a record.
    details.metadata = metadata;
    if (!getDocumentLocked(document).metadata) // Without PDF objects the same record can be made again.
        m_keptPages.emplace_back(document, page);
    // The local pointer still holds the new record, so this call can't drop it.
    forgetOldPagesLocked();
    return metadata;
}

// Looks at two for each one that comes, so that those which are let go late are found, too.
void CPageModeSource::forgetOldPagesLocked() {
    constexpr size_t sparePages = 64;
    // With 65 records, the oldest is looked at. If nobody else holds it, it goes and 64 are left,
    // which ends the loop. If it is in use, it moves to the back and the next one gets its turn.
    for (int i = 0; i < 2 && m_keptPages.size() > sparePages; ++i) {
        const auto place = m_keptPages.front();
        m_keptPages.pop_front();
        // This is never null: a page enters the queue when its record is stored, and leaves it
        // when the record is dropped.
        auto& metadata = m_documents[place.first].pages[place.second].metadata;
        // One reference is the page map's own, so a second one means that somebody still uses the
        // record.
        if (metadata->getRefCount() > 1)
            m_keptPages.push_back(place);
        else
            metadata.reset();
    }
}

// The storage numbers pages from 1, so index 0 asks for page 1. If there is no storage or no
// reference for the page, the record keeps just what came from the header and the page details.
void CPageModeSource::unpackPageObjects(const CDocumentDetails& document, uint32_t page, CPageLevelMetadata& metadata) {
    const shared_ptr<CPDFDocumentStorage> storage = findStorage(*document.fixedDocument);
    if (!storage || !storage->getPageReference(int32_t(page + 1)))
        return;
    // Carries forms from the storage's catalog to the given one under the same number and
    // generation, so references to them still match. A form that the storage doesn't have is
    // skipped.
    const auto loadForms = [&](const std::set<CPDFReference>& streams, IDOMCatalog& catalog) {
        IDOMCatalog& forms = *storage->getDOMCatalog();
        for (const auto [number, generation] : streams)
            if (shared_ptr<IEDLObject> form; forms.getObject(forms.lookupReference(number, generation, false), form))
                catalog.setObject(catalog.registerReference(number, generation), form);
    };
    // The document's metadata can't be null here, because it was made when the document was found
    // to have a storage.
    CPageObjectUnpacker(m_root, m_abort, createStoreObjectSource(storage), document.metadata, document.serial)
        .unpack(page, metadata, loadForms);
}

shared_ptr<CDocumentLevelMetadata> CPageModeSource::getDocumentLevelMetadata(uint32_t document) {
    CEDLLock lock(m_lock);
    const CDocumentDetails& details = getDocumentLocked(document);
    // For a document without PDF objects each call makes a new record, so callers don't share one.
    return details.metadata ? details.metadata : makeDocumentMetadata(*details.fixedDocument, details.serial);
}

// The pointer is set in the constructor and is const, so it needs no lock.
shared_ptr<ISession> CPageModeSource::getSession() { return m_session; }

// Throws until `start` has found the sequence.
shared_ptr<IDOMDocumentSequence> CPageModeSource::getDocumentSequence() {
    CEDLLock lock(m_lock);
    return required(m_sequence);
}

shared_ptr<IDOMCatalog> CPageModeSource::getCatalog() {
    CEDLLock lock(m_lock);
    return required(m_catalog);
}

} // namespace DrunVexa

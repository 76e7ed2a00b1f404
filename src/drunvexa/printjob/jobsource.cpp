/*
 * Reads a print stream on demand and presents its jobs as documents with pages. A request goes
 * through getDocumentLocked and documentHasPageLocked, which take jobs from findNextDocument and
 * pages from the last job until the request is met or the search has ended. m_reader has to stand
 * behind one job before the next is looked for, so a document is read to its end first. Functions
 * named Locked need m_lock held by their caller; some of them call public functions that take it
 * again, so the lock must allow that to the same thread.
 */
#include "drunvexa/printjob/jobsource.h"

#include "drunvexa/printjob/tickets.h"

#include "drunvexa/doclevelmetadata.h"

#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/uniqueid.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/nodes/dompage.h"

using namespace DIZ;

namespace DrunVexa {

CPrintJobSource::CPrintJobSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                 const shared_ptr<IInputStream>& stream, const CPrintJobSettings& settings)
    : m_root(root), m_monitor(monitor), m_settings(settings),
      m_data(settings.singleJob ? CJobData::borrow(root, stream) : CJobData::open(root, stream)), m_reader(m_data),
      m_stream(stream), m_serial(dizNewUniqueID()), m_pagesLeft(settings.lastPage) {
    // The copied settings still point to the caller's parser, and the headers read here would
    // change its state for later sources.
    m_settings.pjlParser = settings.pjlParser->copyState();
    m_settings.pjlParser->keepSettings();
    IDOMDocumentSequence::Data data;
    m_documentSequence =
        createFromRecord<IDOMDocumentSequence>(root.get(), classid::CDOMDocumentSequence, data, errUndefined);
    m_catalog = createInstance<IDOMCatalog>(root.get(), classid::CDOMCatalog);
    if (!m_catalog)
        throwError(errUndefined);
    // A constructor that throws runs no destructor, so the stream is registered last, when nothing
    // can fail any more.
    registerOpenSourceFile(m_stream);
}

CPrintJobSource::~CPrintJobSource() { unregisterOpenSourceFileQuietly(m_stream); }

bool CPrintJobSource::isComplete() {
    CEDLLock lock(m_lock);
    return m_complete;
}

// The list never reaches this index, so the loop in documentExists runs until m_complete is set.
void CPrintJobSource::complete() { documentExists(UINT32_MAX); }

void CPrintJobSource::throwInputError() {
    CEDLLock lock(m_lock);
    if (m_inputError)
        std::rethrow_exception(m_inputError);
}

std::exception_ptr CPrintJobSource::attempt(const std::function<void()>& read) {
    constexpr CLossKind furtherError{"further job has an error", "further jobs have errors"};
    try {
        read();
        return nullptr;
    } catch (const IEDLError& error) {
        // Jobs can repeat each other, too, so that none is read behind one that has taken too much.
        if (error.getErrorCode() == errTooMuchWork)
            m_complete = true;
        else if (isFatal(error))
            throw;
        // The first error is kept for throwInputError, and later ones are only reported as losses.
        // Either way the caller gets its own error back.
        if (m_inputError)
            reportLoss(furtherError);
        else
            m_inputError = std::current_exception();
        return std::current_exception();
    }
}

void CPrintJobSource::endSearchLocked() {
    m_complete = true;
    m_reader = CJobReader(m_data); // A print file can have thousands of sources like this one, so the buffer goes.
}

// The next job can only be known by the universal exit in front of it.
void CPrintJobSource::skipFailedJobLocked() {
    m_reader.findText(universalExit);
    if (!m_settings.singleJob)
        return;
    // The caller goes on with its borrowed stream behind this job, so it is put where the reader
    // stands.
    m_data->leaveStreamAt(m_reader.tell());
    endSearchLocked();
}

int64_t CPrintJobSource::findNextHeader() {
    // With a header found at 5000, a reader at 1200 or at 5000 gets the kept position, and one at
    // 5001 starts a new search. The initial -1 makes the first call search. A second reader does
    // this, as m_reader must stay at the job.
    if (m_nextHeader < m_reader.tell()) {
        CJobReader reader(m_data, m_reader.tell());
        reader.findText(CEDLString(universalExit) + "@PJL");
        m_nextHeader = reader.tell();
    }
    return m_nextHeader;
}

shared_ptr<CJobData> CPrintJobSource::getDataOfNextJob() {
    // canSeek must be asked before findNextHeader, whose search would read far ahead in a stream
    // that is read as it comes.
    if (m_settings.singleJob || !m_data->canSeek() || findNextHeader() == m_data->clampToEnd(INT64_MAX))
        return m_data;
    // The part begins at 0 and not at the reader, so a position in it means the same in m_data.
    return CJobData::open(m_root, shared_ptr<IInputStream>(m_data->createStream(0, m_nextHeader)));
}

void CPrintJobSource::findNextDocumentLocked() {
    const int64_t start = m_reader.tell();
    shared_ptr<IJobDocument> next;
    if (attempt([&] { next = findNextDocument(); })) {
        skipFailedJobLocked();
        if (m_reader.tell() == start) // The source can't be read any more, and each search would fail like this one.
            endSearchLocked();
    } else if (next) {
        m_documents.push_back({next});
    } else {
        endSearchLocked();
    }
}

// Asks the job for one page after another; pageCount is also the index of the next one. If page 2
// is wanted and one page is known, pages 1 and 2 are tried. If the job ends before page 2, the
// count stays at 2 and the answer is false.
bool CPrintJobSource::documentHasPageLocked(CDocumentRecord& document, uint32_t page) {
    while (page >= document.pageCount && !document.isComplete) {
        // The page limit counts over all jobs. With a limit of 3 and jobs of two pages, the second
        // document ends after its first page and no third is looked for.
        if (m_pagesLeft == 0) {
            document.isComplete = true;
            endSearchLocked();
            break;
        }
        document.error = attempt([&document] { document.isComplete = !document.job->pageExists(document.pageCount); });
        // A throw skips the assignment in the lambda, so the error must end the document here, or
        // the job would be called again.
        document.isComplete = document.isComplete || document.error;
        if (!document.isComplete) {
            ++document.pageCount;
            --m_pagesLeft;
            continue;
        }
        // An end that the job knows counts even after an error, since a search for the universal
        // exit could stop within binary data.
        if (const std::optional<int64_t> end = document.job->getEndPosition())
            m_reader.seek(*end);
        else if (document.error)
            skipFailedJobLocked();
    }
    return page < document.pageCount;
}

bool CPrintJobSource::documentExists(uint32_t document) {
    CEDLLock lock(m_lock);
    while (document >= m_documents.size() && !m_complete) {
        if (hasDocuments())
            documentHasPageLocked(m_documents.back(), UINT32_MAX);
        // Reading the last document to its end may itself have ended the search, by the page limit
        // or by too much work.
        if (!m_complete)
            findNextDocumentLocked();
    }
    return document < m_documents.size();
}

// The reference points into m_documents, so it must not be used after a further document was
// added.
CPrintJobSource::CDocumentRecord& CPrintJobSource::getDocumentLocked(uint32_t document) {
    if (!documentExists(document)) {
        // If the stream had an error, that explains the missing document better than
        // errDocumentNotFound. Without one this call returns.
        throwInputError();
        throwError(errDocumentNotFound);
    }
    return m_documents[document];
}

IJobDocument& CPrintJobSource::getDocumentOfPageLocked(uint32_t document, uint32_t page) {
    CDocumentRecord& record = getDocumentLocked(document);
    if (documentHasPageLocked(record, page))
        return *record.job;
    // This is the error of this document, which may differ from the stream's first one.
    if (record.error)
        std::rethrow_exception(record.error);
    throwError(errPageNotFound);
}

// A missing page gives false, but a missing document throws.
bool CPrintJobSource::pageExists(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    return documentHasPageLocked(getDocumentLocked(document), page);
}

shared_ptr<IDOMFixedPage> CPrintJobSource::getFixedPage(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    IJobDocument& job = getDocumentOfPageLocked(document, page);
    // A stream can have thousands of jobs, each with fonts of its own.
    if (m_lastFetched.get() != &job) {
        // This frees the fonts of the document that m_lastFetched still names, so it must come
        // before the assignment.
        releaseFonts();
        m_lastFetched = m_documents[document].job;
    }
    return job.getPage(page);
}

void CPrintJobSource::releaseFonts() {
    CEDLLock lock(m_lock);
    if (m_lastFetched)
        m_lastFetched->releaseFonts();
}

uint64_t CPrintJobSource::getPageId(uint32_t document, uint32_t page) {
    return getPageLevelMetadata(document, page)->domId;
}

CPageBoxes CPrintJobSource::getPageBoxes(uint32_t document, uint32_t page) {
    return getPageLevelMetadata(document, page)->boxes;
}

shared_ptr<CPageLevelMetadata> CPrintJobSource::getPageLevelMetadata(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    return getDocumentOfPageLocked(document, page).getPageMetadata(page);
}

shared_ptr<CDocumentLevelMetadata> CPrintJobSource::getDocumentLevelMetadata(uint32_t document) {
    CEDLLock lock(m_lock);
    return getDocumentLocked(document).job->getMetadata();
}

shared_ptr<ISession> CPrintJobSource::getSession() { return m_root; }
shared_ptr<IDOMDocumentSequence> CPrintJobSource::getDocumentSequence() { return m_documentSequence; }
shared_ptr<IDOMCatalog> CPrintJobSource::getCatalog() { return m_catalog; }

void CPrintJobSource::readPjlMetadata() {
    // The metadata are what the parser holds at this moment, so a header must have been read
    // before.
    if (!m_documentSequence->setMetadata(makeJobMetadata(m_root, *m_settings.pjlParser)))
        throwError(errUndefined);
}

} // namespace DrunVexa

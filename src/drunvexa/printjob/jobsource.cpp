#include "drunvexa/printjob/jobsource.h"

#include "drunvexa/printjob/tickets.h"

#include "drunvexa/doclevelmetadata.h"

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
    : m_root(root), m_monitor(monitor), m_settings(settings), m_stream(stream), m_serial(dizNewUniqueID()) {
    m_settings.pjlParser = settings.pjlParser->copy();
    m_data = settings.singleJob ? CJobData::borrow(root, stream) : CJobData::open(root, stream);
    IDOMDocumentSequence::Data data;
    m_documentSequence =
        createFromRecord<IDOMDocumentSequence>(root.get(), classid::CDOMDocumentSequence, data, errUndefined);
    m_catalog = createInstance<IDOMCatalog>(root.get(), classid::CDOMCatalog);
    if (!m_catalog)
        throwError(errUndefined);
    registerOpenSourceFile(m_stream);
}

CPrintJobSource::~CPrintJobSource() { unregisterOpenSourceFileQuietly(m_stream); }

bool CPrintJobSource::isComplete() {
    CEDLLock lock(m_lock);
    return m_complete;
}

void CPrintJobSource::complete() { documentExists(UINT32_MAX); }

void CPrintJobSource::throwInputError() {
    CEDLLock lock(m_lock);
    if (m_inputError)
        std::rethrow_exception(m_inputError);
}

// Returns false at the end of what `read` reads, and at an error.
template<class F> bool CPrintJobSource::readOnLocked(F&& read) {
    if (m_inputError)
        return false;
    try {
        return read();
    } catch (const IEDLError& error) {
        if (error.getErrorCode() == errPanic || error.getErrorCode() == errAborted)
            throw;
        m_inputError = std::current_exception();
        m_complete = true;
        return false;
    }
}

bool CPrintJobSource::lastDocumentHasPageLocked(uint32_t page) {
    while (page >= m_pagesOfLastDocument) {
        if (!readOnLocked([this] { return m_documents.back()->pageExists(m_pagesOfLastDocument); }))
            return false;
        ++m_pagesOfLastDocument;
    }
    return true;
}

bool CPrintJobSource::documentExists(uint32_t document) {
    CEDLLock lock(m_lock);
    while (document >= m_documents.size() && !m_complete) {
        if (!m_documents.empty())
            lastDocumentHasPageLocked(UINT32_MAX);
        m_complete = !readOnLocked([this] {
            const shared_ptr<IJobDocument> next = findNextDocument();
            if (!next)
                return false;
            m_documents.push_back(next);
            m_pagesOfLastDocument = 0;
            return true;
        });
    }
    return document < m_documents.size();
}

IJobDocument& CPrintJobSource::getDocumentLocked(uint32_t document) {
    if (!documentExists(document)) {
        throwInputError();
        throwError(errDocumentNotFound);
    }
    return *m_documents[document];
}

IJobDocument& CPrintJobSource::getDocumentOfPageLocked(uint32_t document, uint32_t page) {
    if (!pageExists(document, page)) {
        if (document + 1 == m_documents.size())
            throwInputError();
        throwError(errPageNotFound);
    }
    return *m_documents[document];
}

bool CPrintJobSource::pageExists(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    IJobDocument& job = getDocumentLocked(document);
    return document + 1 == m_documents.size() ? lastDocumentHasPageLocked(page) : job.pageExists(page);
}

shared_ptr<IDOMFixedPage> CPrintJobSource::getFixedPage(uint32_t document, uint32_t page) {
    CEDLLock lock(m_lock);
    return getDocumentOfPageLocked(document, page).getPage(page);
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
    return getDocumentLocked(document).getMetadata();
}

shared_ptr<ISession> CPrintJobSource::getSession() { return m_root; }
shared_ptr<IDOMDocumentSequence> CPrintJobSource::getDocumentSequence() { return m_documentSequence; }
shared_ptr<IDOMCatalog> CPrintJobSource::getCatalog() { return m_catalog; }

void CPrintJobSource::readPjlMetadata() {
    if (!m_documentSequence->setMetadata(makeJobMetadata(m_root, *m_settings.pjlParser)))
        throwError(errUndefined);
}

} // namespace DrunVexa

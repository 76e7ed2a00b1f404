/*
 * Builds the tree of documents and pages under the output root, one step at a time. The first step
 * writes the sequence; after that the page mode decides whether pages come in order, by page
 * events or as answers to messages. The handlers only note what is asked for, and the reading is
 * done in step. Documents are added strictly in order, so the size of m_documents is also the
 * index of the next one. In the first two modes step returns false once the tree is complete,
 * while for get messages it keeps returning true.
 */
#include "drunvexa/xpsin/domwriter.h"

#include "dom/documents/domdocument.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/domroots.h"

#include <algorithm>

namespace DIZ {

namespace {

constexpr uint32_t pageSizeMessage = 17, getPageEvent = 1001, getMessage = 1005;

} // namespace

CDOMWriter::CDOMWriter(const shared_ptr<ISession>& session, std::unique_ptr<CXPSReader> reader,
                       const shared_ptr<IDOMContentRoot>& output, const Options& options)
    : m_messages(session->getLiteMessageHandler()), m_reader(std::move(reader)), m_output(output), m_options(options) {
    if (options.pageMode == PageMode::pageRequests)
        m_messages->subscribe(getPageEvent, onGetPageEvent, this);
    if (options.pageMode == PageMode::getMessages)
        m_messages->subscribe(getMessage, onGetMessage, this);
}

// The handlers were given a bare pointer to this object, so they mustn't be called after it is
// gone.
CDOMWriter::~CDOMWriter() {
    m_messages->unsubscribe(getPageEvent, onGetPageEvent, this);
    m_messages->unsubscribe(getMessage, onGetMessage, this);
}

// True doesn't mean that something was written: a step that finds no request returns it too.
bool CDOMWriter::step() {
    if (!m_sequence) {
        writeSequence();
        return true;
    }
    switch (m_options.pageMode) {
    case PageMode::all:
        return run();
    case PageMode::pageRequests:
        return runPageRequests();
    case PageMode::getMessages:
        runGetMessages();
    }
    return true;
}

void CDOMWriter::writeSequence() {
    CXPSJobTree& tree = m_reader->getTree();
    // Looks for the first document that has a page and passes over empty ones. If the documents
    // run out first, it throws before anything has been added to the output.
    for (uint32_t document = 0; m_options.needsPages && !tree.getPage(document, 0); ++document)
        if (!tree.getDocumentName(document))
            throwError(errXPSProvider);
    m_sequence = m_reader->readSequence(m_options.pageMode == PageMode::pageRequests ? tree.countDocuments() : 0);
    m_output->appendChild(m_sequence);
}

// Returns false when there is none.
bool CDOMWriter::writeNextDocument() {
    const auto index = uint32_t(m_documents.size());
    CXPSJobTree& tree = m_reader->getTree();
    if (!tree.getDocumentName(index))
        return false;
    const shared_ptr<IDOMFixedDocument> document = m_reader->readDocument(index, m_options.pageMode == PageMode::all);
    // writeRequestedPage relies on this count to find the document of a page, so it has to be set
    // before any request is served.
    if (m_options.pageMode != PageMode::getMessages)
        document->setPageCount(tree.countPages(index));
    m_sequence->appendChild(document);
    m_documents.push_back(document);
    return true;
}

// Who asks for pages gets their annotations with the header, and their appearances with the content.
shared_ptr<IDOMFixedPage> CDOMWriter::readPage(uint32_t document, uint32_t page, bool headerOnly) {
    // In the mode for all pages each page is read just once, with headerOnly false, so that one
    // reading has to bring the annotations as well.
    const bool annotations = m_options.processAnnotations && (headerOnly || m_options.pageMode == PageMode::all);
    return m_reader->readPage(*m_documents[document], document, page, headerOnly, annotations);
}

// Goes from the documents up to the root. After run, each document has been marked before, so
// markComplete must bear a second call.
void CDOMWriter::completeTree() {
    for (const shared_ptr<IDOMFixedDocument>& document : m_documents)
        document->markComplete();
    m_sequence->markComplete();
    m_output->markComplete();
}

// ---- Everything in order

bool CDOMWriter::run() {
    // Each step adds one page or one document. With documents of two pages and one page, the steps
    // after the sequence are: document, page, page, document, page, and a last one that completes
    // the tree and returns false.
    if (!m_documents.empty()) {
        const auto document = uint32_t(m_documents.size() - 1);
        if (m_reader->getTree().getPage(document, m_nextPage)) {
            // The number is advanced before the page is read, so if reading throws, a later step
            // goes on with the page after it.
            m_documents.back()->appendChild(readPage(document, m_nextPage++, false));
            return true;
        }
        m_documents.back()->markComplete();
    }
    m_nextPage = 0;
    if (writeNextDocument())
        return true;
    completeTree();
    return false;
}

// ---- Page events

int32_t CDOMWriter::onGetPageEvent(CLiteMessage& message) {
    auto& requests = static_cast<CDOMWriter*>(message.getUserData())->m_pageRequests;
    const auto* event = dynamic_cast<CEDLXPSGetPageEvent*>(&message);
    const auto isSame = [&](const CEDLXPSGetPageEventParams& queued) {
        return queued.page == event->page && queued.headerOnly == event->headerOnly;
    };
    // A request is dropped only while the same one is still waiting. The header and the content of
    // a page count as different requests, and a page that was served can be asked for again.
    if (event && std::ranges::none_of(requests, isSame))
        requests.push_back(*event);
    return 0;
}

bool CDOMWriter::runPageRequests() {
    // All documents are written first, one in each step, because page numbers run through all of
    // them. Requests that arrive earlier wait in the queue.
    if (writeNextDocument() || m_pageRequests.empty())
        return true;
    const CEDLXPSGetPageEventParams request = m_pageRequests.front();
    m_pageRequests.pop_front();
    // Page -1 ends the job. Requests queued behind it are no longer served.
    if (request.page == -1) {
        completeTree();
        return false;
    }
    writeRequestedPage(uint32_t(request.page), request.headerOnly);
    return true;
}

// The number counts from 0 through all documents; one beyond the last page is ignored.
void CDOMWriter::writeRequestedPage(uint32_t number, bool headerOnly) {
    // With documents of 3 and 5 pages, number 4 becomes page 1 of document 1. Documents without
    // pages are passed over.
    uint32_t document = 0;
    for (; document < m_documents.size() && number >= m_documents[document]->getPageCount(); ++document)
        number -= m_documents[document]->getPageCount();
    if (document == m_documents.size())
        return;
    // The size is announced before the page is read. Nothing is posted for a header or for a size
    // of 0.
    if (const uint64_t size = headerOnly ? 0 : m_reader->getPageSize(document, number)) {
        CPageContentsSizeAvailableMessageClassParams params;
        params.pageNumber = int32_t(number + 1);
        params.firstSize = params.secondSize = int64_t(size);
        m_messages->postMessage(m_messages->createMessage(pageSizeMessage, &params));
    }
    m_documents[document]->appendChild(readPage(document, number, headerOnly));
}

// ---- Get messages

int32_t CDOMWriter::onGetMessage(CLiteMessage& message) {
    auto& self = *static_cast<CDOMWriter*>(message.getUserData());
    auto* request = dynamic_cast<CTSCGetMessage*>(&message);
    // There is room for one message only. Another that arrives before the next step has taken the
    // first is refused at once.
    if (request && self.m_pendingMessage)
        request->status = CTSCGetMessage::refused;
    else if (request)
        self.m_pendingMessage = request;
    return 0;
}

// An error travels in the message, so that it costs only what was asked for.
void CDOMWriter::runGetMessages() {
    // The place is emptied before the answer is worked out, so the next message is accepted even
    // if this one fails.
    const shared_ptr<CTSCGetMessage> message = std::move(m_pendingMessage);
    if (!message)
        return;
    try {
        message->status = answer(*message);
    } catch (const std::exception&) {
        message->error = std::current_exception();
        message->status = CTSCGetMessage::failed;
    }
}

// Documents must be asked for in their order, and before their pages.
CTSCGetMessage::Status CDOMWriter::answer(CTSCGetMessage& message) {
    const auto document = uint32_t(message.documentIndex), page = uint32_t(message.pageIndex);
    CXPSJobTree& tree = m_reader->getTree();
    if (message.kind == CTSCGetMessage::document) {
        // A document that doesn't exist is told apart from one asked for too early. With two
        // documents written, index 2 writes the third, index 3 is refused if it exists, and index
        // 0 gives the node that was made before.
        if (!tree.getDocumentName(document))
            return CTSCGetMessage::notPresent;
        if (document > m_documents.size())
            return CTSCGetMessage::refused;
        if (document == m_documents.size())
            writeNextDocument();
        message.result = m_documents[document];
        return CTSCGetMessage::done;
    }
    // The throw is caught in runGetMessages and reaches the sender as a failed message.
    if (message.kind != CTSCGetMessage::pageContent && message.kind != CTSCGetMessage::pageInformation)
        throwError(errUndefined);
    if (document >= m_documents.size())
        return CTSCGetMessage::refused;
    if (!tree.getPage(document, page))
        return CTSCGetMessage::notPresent;
    if (message.kind == CTSCGetMessage::pageInformation) {
        message.values = m_reader->getLinkTargets(document, page);
        message.pageID = m_reader->getPageID(document, page);
    } else {
        // The page goes to the sender in the message. Unlike in the other modes, it isn't appended
        // to its document here.
        message.result = readPage(document, page, message.headerOnly);
    }
    return CTSCGetMessage::done;
}

} // namespace DIZ

// CDOMWriter puts what the reader makes below the content root of a pipeline stage, a step at a time: everything, or
// the pages that messages ask for.
#pragma once

#include "drunvexa/xpsin/xpsreader.h"

#include "controller/messages/litemessage.h"

#include <deque>

namespace DIZ {

class CDOMWriter {
public:
    enum class PageMode {
        // Every page is written, in order.
        all,
        // All documents are written, then the pages that CEDLXPSGetPageEvent asks for, until it asks for page -1.
        pageRequests,
        // CTSCGetMessage asks for each object, and pages go to the asker instead of into the tree. This mode never
        // ends.
        getMessages,
    };
    struct Options {
        PageMode pageMode = PageMode::all;
        bool processAnnotations = false; // See xpsinfilter.h.
        bool needsPages = false;         // If true, a package without pages fails with errXPSProvider.
    };

    // Messages must be posted by the thread that takes the steps.
    CDOMWriter(const shared_ptr<ISession>& session, std::unique_ptr<CXPSReader> reader,
               const shared_ptr<IDOMContentRoot>& output, const Options& options);
    ~CDOMWriter();

    // Takes one step. Returns false when the job has ended.
    bool step();

private:
    static int32_t onGetPageEvent(CLiteMessage& message);
    static int32_t onGetMessage(CLiteMessage& message);

    void writeSequence();
    bool writeNextDocument();
    shared_ptr<IDOMFixedPage> readPage(uint32_t document, uint32_t page, bool headerOnly);
    void completeTree();

    bool run();
    bool runPageRequests();
    void writeRequestedPage(uint32_t number, bool headerOnly);
    void runGetMessages();
    CTSCGetMessage::Status answer(CTSCGetMessage& message);

    const shared_ptr<CLiteMessageHandler> m_messages;
    const std::unique_ptr<CXPSReader> m_reader;
    const shared_ptr<IDOMContentRoot> m_output;
    const Options m_options;

    shared_ptr<IDOMDocumentSequence> m_sequence;
    std::vector<shared_ptr<IDOMFixedDocument>> m_documents;
    uint32_t m_nextPage = 0; // In the mode `all`, this page of the last document comes next.
    std::deque<CEDLXPSGetPageEventParams> m_pageRequests;
    shared_ptr<CTSCGetMessage> m_pendingMessage;
};

} // namespace DIZ

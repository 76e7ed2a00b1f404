// The base of the sources for print streams: a list of documents that grows as far as somebody asks.
#pragma once

#include "drunvexa/printjob/jobreader.h"
#include "drunvexa/printjob/jobsettings.h"

#include "controller/edllock.h"

#include <functional>

namespace DrunVexa {

// This is one job of a stream. Its source's lock is held around every call, and the pages that are asked for exist.
class IJobDocument : public DIZ::IRCObject {
public:
    // Reads on as far as it must. Throws for an error in the job, and isn't called again after that.
    virtual bool pageExists(uint32_t page) = 0;
    virtual shared_ptr<DIZ::IDOMFixedPage> getPage(uint32_t page) = 0;
    virtual shared_ptr<CPageLevelMetadata> getPageMetadata(uint32_t page) = 0;
    virtual shared_ptr<CDocumentLevelMetadata> getMetadata() = 0;
    // Returns the position behind the job once it was read to its end, or nothing if the source keeps that itself.
    virtual std::optional<int64_t> getEndPosition() const { return std::nullopt; }
    // Lets go of the glyphs and fonts that were made for fetched pages. Those of a further page are made anew.
    virtual void releaseFonts() {}
};

// An error costs no more than the rest of its job. The pages before it stay, the jobs behind it are read, and
// throwInputError reports the stream's first error. But nothing is read behind a job without end.
class CPrintJobSource : public ISource {
public:
    // The constructor takes a copy of the settings' PJL parser, and reads nothing yet.
    CPrintJobSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                    const shared_ptr<DIZ::IInputStream>& stream, const CPrintJobSettings& settings);
    ~CPrintJobSource() override;

    bool isComplete() override;
    void complete() override;
    void throwInputError() override;
    shared_ptr<DIZ::IFileReadState> getReadState() override { return DIZ::getReadState(m_stream); }
    uint64_t getInputBytes() override { return m_data->countKnownBytes(); }
    bool documentExists(uint32_t document) override;
    bool pageExists(uint32_t document, uint32_t page) override;
    shared_ptr<DIZ::IDOMFixedPage> getFixedPage(uint32_t document, uint32_t page) override;
    uint64_t getPageId(uint32_t document, uint32_t page) override;
    CPageBoxes getPageBoxes(uint32_t document, uint32_t page) override;
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t document, uint32_t page) override;
    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t document) override;
    shared_ptr<DIZ::ISession> getSession() override;
    shared_ptr<DIZ::IDOMDocumentSequence> getDocumentSequence() override;
    shared_ptr<DIZ::IDOMCatalog> getCatalog() override;
    uint64_t getSerial() override { return m_serial; }
    void releaseFonts(); // Frees those of the document whose page was fetched last.

protected:
    // Returns the next document, or null when there is none. It reads on from m_reader, where it also leaves that, and
    // is called with the lock held.
    virtual shared_ptr<IJobDocument> findNextDocument() = 0;
    bool hasDocuments() const { return !m_documents.empty(); }
    uint32_t countPagesLeft() const { return m_pagesLeft; }
    // Keeps the error that `read` throws for throwInputError. Returns it, or null.
    std::exception_ptr attempt(const std::function<void()>& read);
    // Returns the position of the next header of a job, or the data's end. Binary data may hold the bytes of a
    // universal exit, so only the language's own parser can find the end of a job. But where the data were cut off, it
    // would take the next job for their rest, and no data hold a whole header.
    int64_t findNextHeader();
    // Returns the data up to there, or all of a stream that is read as it comes.
    shared_ptr<CJobData> getDataOfNextJob();
    // Gives the document sequence the title and author that the PJL parser has read.
    void readPjlMetadata();

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor; // It may be null.
    CPrintJobSettings m_settings;                 // Its parser is given every header of the stream.
    shared_ptr<CJobData> m_data;                  // A single job borrows it.
    CJobReader m_reader;                          // It stands where the search for the next job goes on.

private:
    struct CDocumentRecord {
        shared_ptr<IJobDocument> job;
        uint32_t pageCount = 0; // This counts the pages that are known so far.
        bool isComplete = false;
        std::exception_ptr error = {}; // This error has ended the document.
    };
    void endSearchLocked();
    void skipFailedJobLocked();
    void findNextDocumentLocked();
    bool documentHasPageLocked(CDocumentRecord& document, uint32_t page);
    CDocumentRecord& getDocumentLocked(uint32_t document);
    IJobDocument& getDocumentOfPageLocked(uint32_t document, uint32_t page);

    DIZ::CEDLCriticalSection m_lock;
    const shared_ptr<DIZ::IInputStream> m_stream;
    const uint64_t m_serial;
    shared_ptr<DIZ::IDOMCatalog> m_catalog;
    shared_ptr<DIZ::IDOMDocumentSequence> m_documentSequence;
    std::vector<CDocumentRecord> m_documents; // All but the last are complete.
    uint32_t m_pagesLeft;                     // Nobody asks for more than these.
    int64_t m_nextHeader = -1;                // It is looked for again when the reader has passed it.
    shared_ptr<IJobDocument> m_lastFetched;   // This document's page was fetched last.
    bool m_complete = false;
    std::exception_ptr m_inputError;
};

} // namespace DrunVexa

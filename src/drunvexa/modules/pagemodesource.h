// CPageModeSource is the source of an input that is read by a filter pipeline. For each question it posts a get message
// and steps the pipeline's job until the producing filter has answered. It keeps metadata, but never page content.
#pragma once

#include "drunvexa/source.h"

#include "controller/edllock.h"
#include "controller/messages/litemessage.h"
#include "controller/messages/progressmonitor.h"

#include <deque>
#include <exception>
#include <map>

namespace DIZ {
class CJob;
class IDOMContentRoot;
class IDOMFixedDocument;
class IDOMJobTkContent;
} // namespace DIZ

namespace DrunVexa {

class CDrunVexa;

// Every operation holds the source's lock, so the producer gets one request at a time.
class CPageModeSource : public ISource {
public:
    bool isComplete() override;
    // A document that can't be read ends the input, unless it is the first: see throwInputError.
    void complete() override;
    void throwInputError() override;
    bool documentExists(uint32_t document) override;
    bool pageExists(uint32_t document, uint32_t page) override;
    std::optional<uint32_t> getKnownPageCount(uint32_t document) override;

    shared_ptr<DIZ::IDOMFixedPage> getFixedPage(uint32_t document, uint32_t page) override;
    uint64_t getPageId(uint32_t document, uint32_t page) override;
    CPageBoxes getPageBoxes(uint32_t document, uint32_t page) override;
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t document, uint32_t page) override;
    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t document) override;

    // The source has a session of its own, on which the producer's messages travel.
    shared_ptr<DIZ::ISession> getSession() override;
    shared_ptr<DIZ::IDOMDocumentSequence> getDocumentSequence() override;
    shared_ptr<DIZ::IDOMCatalog> getCatalog() override;
    uint64_t getSerial() override { return m_serial; }

protected:
    CPageModeSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor);
    ~CPageModeSource() override;

    // Returns once the producer has written its document sequence; without page mode, once all pages are counted.
    void start(const DIZ::CClassID& producer, const shared_ptr<DIZ::IDOMJobTkContent>& parameters, bool pageMode);

    const shared_ptr<CDrunVexa> m_root;
    // Whoever sets this before `start` asks for no page behind it, counted through all documents.
    uint32_t m_lastPage = UINT32_MAX;

private:
    struct CPageDetails {
        uint64_t id = 0;
        std::vector<uint64_t> linkTargets;
        shared_ptr<CPageLevelMetadata> metadata; // It is null until it is asked for.
    };
    struct CDocumentDetails {
        shared_ptr<DIZ::IDOMFixedDocument> fixedDocument;
        shared_ptr<CDocumentLevelMetadata> metadata; // Without PDF objects it is null, and made for who asks.
        std::map<uint32_t, CPageDetails> pages;      // It holds the pages that somebody has asked for.
        int64_t serial = 0;
        uint32_t pageCount = 0; // It is set when the source becomes complete.
    };

    shared_ptr<CDocumentLevelMetadata> makeDocumentMetadata(const DIZ::IDOMFixedDocument& document, int64_t serial);
    void unpackPageObjects(const CDocumentDetails& document, uint32_t page, CPageLevelMetadata& metadata);
    void stepJobLocked();
    // Returns null when the producer has no such document or page.
    shared_ptr<DIZ::CTSCGetMessage> requestLocked(DIZ::CTSCGetMessageClassParams::Kind kind, uint32_t document,
                                                  uint32_t page, bool headerOnly);
    CDocumentDetails* findDocumentLocked(uint32_t document);
    CDocumentDetails& getDocumentLocked(uint32_t document);
    shared_ptr<DIZ::CTSCGetMessage> askForPageLocked(uint32_t document, uint32_t page);
    void countPagesLocked(uint32_t document);
    bool pageExistsLocked(uint32_t document, uint32_t page);
    CPageDetails* findPageLocked(uint32_t document, uint32_t page);
    CPageDetails& getPageLocked(uint32_t document, uint32_t page);
    void forgetOldPagesLocked();
    shared_ptr<DIZ::IDOMFixedPage> fetchPageLocked(uint32_t document, uint32_t page, bool headerOnly);

    const shared_ptr<IAbort> m_abort;
    const uint64_t m_serial;
    const shared_ptr<DIZ::ISession> m_session;

    DIZ::CEDLCriticalSection m_lock; // It guards the members below.
    shared_ptr<DIZ::IDOMCatalog> m_catalog;
    shared_ptr<DIZ::IDOMDocumentSequence> m_sequence;
    shared_ptr<DIZ::CJob> m_job;
    std::vector<CDocumentDetails> m_documents;
    std::deque<std::pair<uint32_t, uint32_t>> m_keptPages; // Their metadata can be forgotten once nobody holds them.
    bool m_complete = false;
    std::exception_ptr m_inputError;
};

} // namespace DrunVexa

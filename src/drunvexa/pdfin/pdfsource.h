// A PDF file behind the document model. Its pages are interpreted by an engine instance that keeps the file open.
#pragma once

#include "drunvexa/pdfin/pdfinput.h"
#include "drunvexa/source.h"

#include <deque>
#include <set>

namespace DIZ {
class CPDFInputJob;
}

namespace DrunVexa {

class CDocumentObjectUnpacker;
class IPageLabels;
class IPdfObjectSource;

// Mailers and scanners put text before the file. The offsets in it count from the header. -1: there is none.
int64_t findPDFHeader(DIZ::IRAInputStream& stream);
// The stream from there on.
shared_ptr<DIZ::IRAInputStream> cutToHeader(const shared_ptr<CDrunVexa>& root,
                                            const shared_ptr<DIZ::IRAInputStream>& stream, int64_t start);

class CPDFSource : public ISource {
public:
    CPDFSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
               const CPDFInputSettings& settings);
    ~CPDFSource() override;
    void open(const shared_ptr<DIZ::IInputStream>& stream);

    bool isComplete() override { return true; }
    void complete() override {}
    void throwInputError() override {
        if (m_settings.inputError)
            std::rethrow_exception(m_settings.inputError);
    }
    bool documentExists(uint32_t document) override { return document == 0; }
    bool pageExists(uint32_t document, uint32_t page) override;
    shared_ptr<DIZ::IDOMFixedPage> getFixedPage(uint32_t document, uint32_t page) override;
    uint64_t getPageId(uint32_t document, uint32_t page) override;
    CPageBoxes getPageBoxes(uint32_t document, uint32_t page) override;
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t document, uint32_t page) override;
    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t document) override;
    bool mayHaveAnnotations(uint32_t document, uint32_t page) override;
    std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations(uint32_t document, uint32_t page) override;
    shared_ptr<DIZ::ISession> getSession() override;
    shared_ptr<DIZ::IDOMDocumentSequence> getDocumentSequence() override;
    shared_ptr<DIZ::IDOMCatalog> getCatalog() override;
    uint64_t getSerial() override { return m_serial; }
    shared_ptr<DIZ::IInputStream> getInputStream() override;
    eFormat getFormat() override { return eFormatPDF; }
    shared_ptr<DIZ::IInputStream> getMetadataStream() override;
    shared_ptr<IPDFObject> getPDFObject(const shared_ptr<IPDFReference>& reference) override;
    shared_ptr<IPDFDictionary> getTrailer() override;

    std::vector<CPdfFontInfo> scanFonts(bool makeDOMFonts, IProgressMonitor* monitor);
    std::vector<CPdfScannedInk> scanInks(IProgressMonitor* monitor, uint32_t firstPage, uint32_t endPage);

private:
    void startEngineLocked();
    DIZ::CPDFInputJob& engineLocked();
    template<class F> auto withEngine(F&& call);
    void checkPage(uint32_t document, uint32_t page);
    void setUpDocument();
    void loadDocumentMetadata(CDocumentLevelMetadata& metadata);
    shared_ptr<IPDFArray> readAnnotationList(uint32_t page); // null when it has none
    void loadAppearanceForms(uint32_t page, const std::set<CPDFReference>& streams, DIZ::IDOMCatalog& catalog);
    void restartIfTooFull();
    void forgetOldPagesLocked();
    shared_ptr<IAbort> getAbort() const;
    static shared_ptr<IPdfObjectSource> getObjectSource(DIZ::CPDFInputJob& engine);

    // Set by open, then read-only.
    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const CPDFInputSettings m_settings;
    uint64_t m_serial = 0;
    shared_ptr<DIZ::IInputStream> m_inputStream;
    shared_ptr<DIZ::IRAInputStream> m_engineStream; // begins at the header
    bool m_registered = false;
    uint32_t m_pageCount = 0;
    shared_ptr<DIZ::IDOMCatalog> m_catalog;
    shared_ptr<DIZ::IDOMDocumentSequence> m_documentSequence;

    DIZ::CEDLCriticalSection m_stateLock; // guards what was built for callers; taken before the other one
    shared_ptr<CDocumentLevelMetadata> m_documentMetadata;
    std::vector<shared_ptr<CPageLevelMetadata>> m_pages; // null: not read yet, or forgotten
    std::deque<uint32_t> m_keptPages;                    // those that aren't null, the oldest first

    DIZ::CEDLCriticalSection m_engineLock;         // held around every call into the engine
    IOptionalContent* m_optionalContent = nullptr; // the document's, for the engine's pages
    shared_ptr<DIZ::CPDFInputJob> m_engine;        // null after a failure: the next call opens the file again
    shared_ptr<IPageLabels> m_pageLabels;
    std::unique_ptr<CDocumentObjectUnpacker> m_unpacker; // until the document's metadata is complete
};

} // namespace DrunVexa

// A PDF file behind the document model. Its pages are interpreted by an engine instance that keeps the file open.
#pragma once

#include "drunvexa/pdfin/pdfinput.h"
#include "drunvexa/source.h"

#include "common/pdfobjects/pdfobjectstore.h"

#include <deque>
#include <map>
#include <set>

namespace DIZ {
class CPDFInputJob;
}

namespace DrunVexa {

class CDocumentObjectUnpacker;
class IPageLabels;
class IPdfObjectSource;

// Returns the offset of "%PDF-", or -1 if there is none. Mailers and scanners put text before it, and the offsets in
// the file count from there.
int64_t findPDFHeader(DIZ::IRAInputStream& stream);
// Returns the part of the stream that begins at the header.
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
    shared_ptr<DIZ::IFileReadState> getReadState() override { return DIZ::getReadState(m_inputStream); }
    uint64_t getInputBytes() override {
        return m_settings.originalSize > 0 ? uint64_t(m_settings.originalSize) : m_fileLength;
    }
    bool documentExists(uint32_t document) override { return document == 0; }
    bool pageExists(uint32_t document, uint32_t page) override;
    shared_ptr<DIZ::IDOMFixedPage> getFixedPage(uint32_t document, uint32_t page) override;
    uint64_t getPageId(uint32_t document, uint32_t page) override;
    CPageBoxes getPageBoxes(uint32_t document, uint32_t page) override;
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t document, uint32_t page) override;
    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t document) override;
    bool mayHaveAnnotations(uint32_t document, uint32_t page) override;
    std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations(uint32_t document, uint32_t page,
                                                                CAnnotationCursor& cursor) override;
    shared_ptr<DIZ::ISession> getSession() override;
    shared_ptr<DIZ::IDOMDocumentSequence> getDocumentSequence() override;
    shared_ptr<DIZ::IDOMCatalog> getCatalog() override;
    uint64_t getSerial() override { return m_serial; }
    void releaseEngine() override;
    shared_ptr<DIZ::IInputStream> getInputStream() override;
    eFormat getFormat() override { return eFormatPDF; }
    shared_ptr<DIZ::IInputStream> getMetadataStream() override;
    shared_ptr<IPDFObject> getPDFObject(const shared_ptr<IPDFReference>& reference) override;
    shared_ptr<IPDFDictionary> getTrailer() override;
    shared_ptr<DIZ::IDOMFont> loadFont(const CPDFReference& font) override;

    std::vector<CPdfFontInfo> scanFonts(bool makeDOMFonts, IProgressMonitor* monitor);
    std::vector<CPdfScannedInk> scanInks(IProgressMonitor* monitor, uint32_t firstPage, uint32_t endPage);

private:
    void startEngineLocked();
    DIZ::CPDFInputJob& engineLocked();
    template<class F> auto withEngine(F&& call);
    void checkPage(uint32_t document, uint32_t page);
    void setUpDocument();
    void loadDocumentMetadata(CDocumentLevelMetadata& metadata);
    shared_ptr<IPDFArray> readAnnotationList(uint32_t page); // It returns null if the page has none.
    void loadAppearanceForms(uint32_t page, const std::set<CPDFReference>& streams, DIZ::IDOMCatalog& catalog);
    void restartIfTooFull();
    void forgetOldPagesLocked();
    shared_ptr<IAbort> getAbort() const;
    shared_ptr<IPdfObjectSource> getObjectSource(DIZ::CPDFInputJob& engine) const;

    // These members are set by `open`, and only read afterwards.
    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const CPDFInputSettings m_settings;
    uint64_t m_serial = 0;
    shared_ptr<DIZ::IInputStream> m_inputStream;
    shared_ptr<DIZ::IRAInputStream> m_engineStream; // It begins at the header.
    uint64_t m_fileLength = 0;
    bool m_registered = false;
    uint32_t m_pageCount = 0;
    shared_ptr<DIZ::IDOMCatalog> m_catalog;
    shared_ptr<DIZ::IDOMDocumentSequence> m_documentSequence;

    // This lock guards what was built for callers. It is taken before m_engineLock.
    DIZ::CEDLCriticalSection m_stateLock;
    shared_ptr<CDocumentLevelMetadata> m_documentMetadata;
    std::vector<shared_ptr<CPageLevelMetadata>> m_pages; // An entry is null until it is read, and once it is forgotten.
    std::map<CPDFReference, shared_ptr<DIZ::IDOMFont>> m_fonts; // Those of form fields; null for a damaged one.
    std::deque<uint32_t> m_keptPages;                           // These pages have an entry; the oldest comes first.

    // This lock is held around every call into the engine.
    DIZ::CEDLCriticalSection m_engineLock;
    // The engine's pages refer to the document's layers through this.
    IOptionalContent* m_optionalContent = nullptr;
    // The engine is null after a failure, and the next call opens the file again.
    shared_ptr<DIZ::CPDFInputJob> m_engine;
    shared_ptr<IPageLabels> m_pageLabels;
    std::deque<shared_ptr<const CSharedObjects>> m_sharedObjects; // The pages share these.
    // The unpacker lives until the document's metadata is complete.
    std::unique_ptr<CDocumentObjectUnpacker> m_unpacker;
};

} // namespace DrunVexa

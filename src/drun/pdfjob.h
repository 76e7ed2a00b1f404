// PDF input: the engine's PDF reader interprets pages into the DOM device, which leaves them as pages of the page
// model.
#pragma once

#include "drun/druninstance.h"
#include "drun/fontloaders.h"
#include "drun/pdfinventory.h"

#include "dom/domtypes.h"

#include <memory>
#include <optional>
#include <set>

namespace DrunVexa {
class CPdfObjectAccessor;
class IOptionalContent;
struct CPageBoxes;
struct CPDFReference;
struct CScannedFont;
} // namespace DrunVexa

namespace DIZ {

class IDOMFixedPage;
class IDOMForm;
class IDOMPDFSecurityInfo;

struct CPDFJobSettings {
    shared_ptr<IRAInputStream> stream;
    int64_t objectStoreId = 0; // of the document's objects; not 0
    CEDLString password;       // UTF-8
    shared_ptr<IInputStream> certificate;
    std::function<CEDLString()> getFontMapPath; // of the installed fonts; empty: none are used
    shared_ptr<CDrunBase35Fonts> base35Fonts;   // or null
    bool blockFontFallback = false;
    bool remapIdentityFonts = true;
    bool keepTags = true;
    eRenderingIntent renderingIntent = eIntentRelativeColorimetric;
};

class CPDFInputJob : public IRCObject {
public:
    // Opens the file. Throws errOpenPDF or errEncryptedPDF.
    static shared_ptr<CPDFInputJob> beginPDFInputJob(const shared_ptr<ISession>& session,
                                                     const shared_ptr<DrunVexa::IProgressMonitor>& monitor,
                                                     const CPDFJobSettings& settings);
    // Throws errRIP when anything failed during the job.
    void endJob();

    uint32_t getNumPages() const { return m_pageCount; }
    // Pages count from 0. Boxes in points, y up, user unit included.
    DrunVexa::CPageBoxes getPageInfo(uint32_t page);
    shared_ptr<IDOMFixedPage> getPage(uint32_t page);
    // The forms of those appearance streams of the page's annotations that are asked for. Each has its stream's numbers
    // as the properties "AnnotAPObject" and "AnnotAPGeneration".
    std::vector<shared_ptr<IDOMForm>> getPageAnnotationForms(uint32_t page,
                                                             const std::set<DrunVexa::CPDFReference>& streams);
    // The monitor may be null. An end page of 0, or beyond the last one, stands for the end of the document.
    std::vector<DrunVexa::CPdfFontInfo> scanFonts(bool makeDOMFonts, DrunVexa::IProgressMonitor* monitor);
    std::vector<DrunVexa::CPdfScannedInk> scanInks(DrunVexa::IProgressMonitor* monitor, uint32_t firstPage,
                                                   uint32_t endPage);
    // The job keeps what it has loaded. When that is too much, the file had better be opened afresh.
    bool hasExceededResourceLimit();
    // The objects of the file. Valid until the job ends.
    DrunVexa::CPdfObjectAccessor& getObjectAccessor();
    shared_ptr<IDOMPDFSecurityInfo> getSecurityInfo(); // null: the file isn't encrypted
    // For the pages that follow; the caller keeps it alive.
    void setOptionalContent(DrunVexa::IOptionalContent* content);

    explicit CPDFInputJob(const shared_ptr<ISession>& session);
    ~CPDFInputJob() override;

private:
    void open(const shared_ptr<DrunVexa::IProgressMonitor>& monitor, const CPDFJobSettings& settings);
    rip::pdf_document* getDocument() const;
    shared_ptr<IDOMFixedPage> runPage(uint32_t page, const CEDLString& procedure);
    shared_ptr<IDOMFont> makeDOMFont(const DrunVexa::CScannedFont& font);

    IEDLClassFactory* const m_factory;
    const std::unique_ptr<DrunVexa::CHostRecord> m_hostRecord; // kept until the engine has let go of its devices
    std::optional<CHostFonts> m_fonts;
    CDrunInstance m_engine;
    rip::rip_context* const m_context;
    shared_ptr<DrunVexa::CPdfObjectAccessor> m_objectAccessor;
    CEDLString m_password; // that the file was opened with
    uint32_t m_pageCount = 0;
    uint32_t m_resourceLimit = 0; // 0: none
};

// Where the older revisions of a PDF file end, the first one first.
std::vector<int64_t> getIncrementalOffsets(const shared_ptr<ISession>& session,
                                           const shared_ptr<IRAInputStream>& stream);

} // namespace DIZ

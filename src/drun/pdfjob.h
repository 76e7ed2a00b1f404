// In a PDF input job, the engine's PDF reader interprets pages into the DOM device, which builds them in the page
// model.
#pragma once

#include "drun/druninstance.h"
#include "drun/drunpool.h"
#include "drun/fontloaders.h"
#include "drun/pdfinventory.h"

#include "dom/domtypes.h"

#include <memory>
#include <optional>
#include <set>
#include <vector>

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
    int64_t objectStoreId = 0; // This is the source id of the document's object stores. It must not be 0.
    CEDLString password;       // It is in UTF-8.
    shared_ptr<IInputStream> certificate;
    // It finds the map of the installed fonts. When it is empty, no installed font is used.
    std::function<CEDLString()> getFontMapPath;
    shared_ptr<CDrunBase35Fonts> base35Fonts; // It may be null.
    bool blockFontFallback = false;
    bool remapIdentityFonts = true;
    bool onlyDraws = false;
    bool isDistilled = false;
    int64_t originalSize = 0; // The file was made from a job of so many bytes, if that is known.
    eRenderingIntent renderingIntent = eIntentRelativeColorimetric;
};

// A job reads one file after another. Drop it after an error.
class CPDFInputJob : public IRCObject {
public:
    explicit CPDFInputJob(const shared_ptr<ISession>& session);
    ~CPDFInputJob() override;

    // Throws errOpenPDF or errEncryptedPDF.
    void open(const shared_ptr<DrunVexa::IProgressMonitor>& monitor, const CPDFJobSettings& settings);
    // Throws errRIP when anything failed since the file was opened.
    void close();
    uint64_t getEngineMemory() const;

    uint32_t getNumPages() const { return m_pageCount; }
    // Pages count from 0. The boxes are in points with y upwards, and are already multiplied by the user unit.
    DrunVexa::CPageBoxes getPageInfo(uint32_t page);
    shared_ptr<IDOMFixedPage> getPage(uint32_t page);
    // Returns a form for each appearance stream of the page's annotations that is in the set. Each form has its
    // stream's numbers as the properties "AnnotAPObject" and "AnnotAPGeneration".
    std::vector<shared_ptr<IDOMForm>> getPageAnnotationForms(uint32_t page,
                                                             const std::set<DrunVexa::CPDFReference>& streams);
    // The monitor may be null. An end page of 0, or beyond the last one, stands for the end of the document.
    std::vector<DrunVexa::CPdfFontInfo> scanFonts(bool makeDOMFonts, DrunVexa::IProgressMonitor* monitor);
    // Returns the font that this object describes, as text of a page would get it. Throws when there is none.
    shared_ptr<IDOMFont> getFont(const DrunVexa::CPDFReference& reference);
    std::vector<DrunVexa::CPdfScannedInk> scanInks(DrunVexa::IProgressMonitor* monitor, uint32_t firstPage,
                                                   uint32_t endPage);
    // The job keeps all that it has loaded. When this returns true, the caller should open the file afresh to free it.
    bool hasExceededResourceLimit();
    // The accessor reads the objects of the file. It is valid until the file is closed.
    DrunVexa::CPdfObjectAccessor& getObjectAccessor();
    shared_ptr<IDOMPDFSecurityInfo> getSecurityInfo(); // It is null unless the file is encrypted.
    // Sets the layers for the pages that follow. The caller keeps the object alive.
    void setOptionalContent(DrunVexa::IOptionalContent* content);

private:
    rip::pdf_document* getDocument() const;
    shared_ptr<IDOMFixedPage> runPage(uint32_t page, const CEDLString& procedure);
    shared_ptr<IDOMFont> makeDOMFont(const DrunVexa::CScannedFont& font);

    IEDLClassFactory* const m_factory;
    const std::unique_ptr<DrunVexa::CHostRecord> m_hostRecord; // It must outlive the engine's devices.
    std::optional<CHostFonts> m_fonts;
    CDrunInstance m_engine;
    rip::rip_context* const m_context;
    shared_ptr<DrunVexa::CPdfObjectAccessor> m_objectAccessor;
    bool m_hasFontStubs = false; // They stay from file to file.
    CEDLString m_password;       // The file was opened with this password.
    uint32_t m_pageCount = 0;
    uint32_t m_resourceLimit = 0; // 0 means no limit.
};

// Jobs that have closed their files wait here for the next ones: starting an engine takes longer than reading a short
// file.
class CPDFInputJobs {
public:
    explicit CPDFInputJobs(const shared_ptr<ISession>& session) : m_session(session) {}

    // Opens the file, as CPDFInputJob does.
    shared_ptr<CPDFInputJob> begin(const shared_ptr<DrunVexa::IProgressMonitor>& monitor,
                                   const CPDFJobSettings& settings);
    // Closes the file. The job isn't used any more after an error, which nobody hears of: those of pages were thrown
    // when they came.
    void end(shared_ptr<CPDFInputJob> job);
    void clear() { m_idle.clear(); }

private:
    const shared_ptr<ISession> m_session;
    CIdleJobs<shared_ptr<CPDFInputJob>> m_idle;
};

// Returns the offsets at which the older revisions of a PDF file end, starting with the oldest.
std::vector<int64_t> getIncrementalOffsets(const shared_ptr<ISession>& session,
                                           const shared_ptr<IRAInputStream>& stream);

} // namespace DIZ

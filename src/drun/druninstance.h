// An engine instance as the SDK uses it: it starts the interpreter, sends it PostScript for each job, and turns the
// engine's errors into the SDK's.
#pragma once

#include "drun/edlfs.h"
#include "drun/renderparameters.h"
#include "rip/kernel/config.h"

#include <memory>

namespace DrunVexa {
class CPdfObjectAccessor;
class IOptionalContent;
class IProgressMonitor;
struct CHostRecord;
struct CPDFReference;
struct CPageBoxes;
} // namespace DrunVexa

namespace DIZ {

class IColorManager;
class IDOMPDFSecurityInfo;
struct CPageContext;

enum eDrunJob : int32_t {
    eDrunJobNone = 0,
    eDrunJobRender,
    eDrunJobPDFInput,
    eDrunJobDistiller,
    eDrunJobDecompression,
    eDrunJobPostScriptOutput,
    eDrunJobPDFOutput,
    eDrunJobDOMDevice,
};

struct CPDFJobSettings {
    shared_ptr<IRAInputStream> stream;
    int64_t objectStoreId = 0; // of the document's objects; not 0
    CEDLString password;       // UTF-8
    shared_ptr<IInputStream> certificate;
    bool blockFontFallback = false;
    bool remapIdentityFonts = true;
    int32_t renderingIntent = 1; // 0 perceptual, 1 relative, 2 saturation, 3 absolute
};

// Used by one thread at a time. After an error of the engine (errRIP, errAborted) drop the instance.
class CDrunInstance : public IRCObject {
public:
    static shared_ptr<CDrunInstance> create(const shared_ptr<ISession>& session);

    // idle -> rendering       beginRenderJob
    // idle -> decompression   beginDecompressionJob
    // any job -> idle         endJob; throws errRIP when anything failed during the job
    void beginRenderJob();
    void endJob();
    eDrunJob getJob() const { return m_job; }

    // Draws into the caller's planes, one for each colorant. The page is used up.
    void renderSeparatedPageToFrameBuffers(const shared_ptr<DrunVexa::IProgressMonitor>& monitor,
                                           const shared_ptr<IDOMFixedPage>& page,
                                           const std::vector<CFrameBufferInfo>& planes,
                                           const CRenderParameters& parameters);
    void setTrueTypeNotDef(bool show);

    // Opens the file and gives the number of its pages. Throws errOpenPDF or errEncryptedPDF.
    uint32_t beginPDFInputJob(const shared_ptr<DrunVexa::IProgressMonitor>& monitor, const CPDFJobSettings& settings);
    // Pages count from 0. Boxes in points, y up, user unit included.
    DrunVexa::CPageBoxes getPageInfo(uint32_t page);
    shared_ptr<IDOMFixedPage> getPage(uint32_t page);
    // The objects of the file. Valid until the job ends.
    DrunVexa::CPdfObjectAccessor& getObjectAccessor();
    shared_ptr<IDOMPDFSecurityInfo> getSecurityInfo(); // null: the file isn't encrypted
    // For the pages that follow; the caller keeps it alive.
    void setOptionalContent(DrunVexa::IOptionalContent* content);

    // A job of its own: where the older revisions of a PDF file end, the first one first.
    std::vector<int64_t> getIncrementalOffsets(const shared_ptr<IRAInputStream>& stream);

    // Streams through the engine's filters, the first one first. Names and parameters are PostScript.
    struct CFilterStage {
        CEDLString name;       // "/LZWDecode"
        CEDLString parameters; // "<< >>", or nothing
    };
    void beginDecompressionJob();
    // A file name by which the parameters of the next call can refer to the stream.
    CEDLString addDecompressionStream(const shared_ptr<IInputStream>& stream);
    // Errors in the data behind the expected length don't count.
    shared_ptr<IEDLTempStoreObject> decodeStream(const shared_ptr<IInputStream>& stream,
                                                 const std::vector<CFilterStage>& filters, int64_t expectedLength);
    struct CJPXInfo {
        shared_ptr<IDOMColorSpace> space;
        uint8_t bitsPerComponent;
    };
    // What a JPEG 2000 image behind these filters says of itself; its alpha goes to the mask, unless that is null.
    CJPXInfo analyseJPXStream(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters,
                              int32_t sMaskInData, const shared_ptr<IOutputStream>& mask);

    // End the text with white space, or its last word isn't read yet.
    void runPostScript(const CEDLString& text);
    void setProgressMonitor(const shared_ptr<DrunVexa::IProgressMonitor>& monitor);

    // The number of the last engine error that was reported; 0 for none.
    int32_t getLastError() const { return m_lastEngineError; }

    CDrunInstance(const shared_ptr<ISession>& session);
    ~CDrunInstance() override;

private:
    struct CProfileFile {
        CEDLString name;
        shared_ptr<IInputStream> stream;
    };

    void startDrun(eDrunJob job);
    void startDrun(eDrunJob job, std::unique_ptr<DrunVexa::CHostRecord> hostRecord);
    rip::pdf_document* getDocument() const;
    void claim();
    void openFilters(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters);
    void checkForErrors(bool strict);
    void onDrunMessage(std::string_view text);
    void pollInterrupt();
    static void configureDrun(rip::rip_config& config, void* instance);

    CProfileFile getProfileFile(const shared_ptr<IDOMICCProfile>& profile);
    CProfileFile getProfileFileForSpace(const shared_ptr<IDOMColorSpace>& space);
    void bind(const CProfileFile& profile) { m_files.setStreamForFile(profile.stream, profile.name); }
    CEDLString bindDeviceLinks();

    const shared_ptr<ISession> m_session;
    shared_ptr<IColorManager> m_colorManager;
    rip::rip_context* m_context = nullptr;
    CEDLFS m_files;     // of %diz% and %temp%
    CEDLFS m_fontFiles; // of %tscfont%
    std::vector<rip::fs_device> m_devices;
    eDrunJob m_job = eDrunJobNone;
    bool m_started = false;                      // the interpreter has run: the next job starts it afresh
    std::unique_ptr<CPageContext> m_pageContext; // of jobs that draw pages
    // Of jobs that make pages. Kept until the engine has let go of its devices.
    std::unique_ptr<DrunVexa::CHostRecord> m_hostRecord;
    shared_ptr<DrunVexa::CPdfObjectAccessor> m_objectAccessor; // of PDF input
    CEDLString m_password;                                     // that it was opened with
    uint32_t m_decompressionStreams = 0;
    shared_ptr<DrunVexa::IProgressMonitor> m_monitor;
    bool m_interrupted = false;

    // What the engine wrote since the job began or the last error was thrown.
    CEDLString m_messages;
    bool m_errorNameExpected = false;
    int32_t m_lastEngineError = 0;

    CProfileFile m_cmyk, m_rgb, m_gray, m_xyz; // what device spaces stand for, while rendering
};

// Passes any bytes inside PostScript: the digits between < and >.
CEDLString hexEncode(const CEDLString& bytes);

} // namespace DIZ

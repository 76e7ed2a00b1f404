// This job writes pages of the page model as one PDF file, through the engine's distiller.
#pragma once

#include "drun/druninstance.h"
#include "drunvexa/pdfdocumentstorage.h"
#include "drunvexa/pdfoutputsettings.h"

#include "controller/messages/progressmonitor.h"

#include <memory>
#include <set>

namespace DIZ {

class CDistillerHost;

// One thread at a time calls prepareMetadata, writePDFPage for each page that is drawn, emitForms and endJob. Drop the
// job after an error: what it has written is not a valid file.
class CPDFOutputJob {
public:
    struct CSetUp {
        shared_ptr<DrunVexa::IProgressMonitor> monitor;
        // Unless it is null, this space stands in for DeviceGray where a standard forbids that.
        shared_ptr<IDOMColorSpace> graySpace;
        // For an incremental update, the stream already holds this many bytes of the old file. With 0 a new file is
        // written.
        int64_t lengthOfUpdatedFile = 0;
    };

    // The stream is opened unless it is open, and left open.
    static std::unique_ptr<CPDFOutputJob> beginPDFOutputJob(const shared_ptr<ISession>& session,
                                                            const DrunVexa::CPDFOutputSettings& settings,
                                                            const CSetUp& setUp,
                                                            const shared_ptr<IOutputStream>& output);
    ~CPDFOutputJob();

    // The storage is read until the job ends, and may grow meanwhile.
    void prepareMetadata(const shared_ptr<CPDFDocumentStorage>& storage);
    // Writes the content of the storage's last page, and the appearances of that page's annotations.
    void writePDFPage(const shared_ptr<IDOMFixedPage>& page);
    // Writes the appearances that are still missing, and all else that the storage has.
    void emitForms(CJKLanguage preferredLanguage);
    void endJob();

private:
    explicit CPDFOutputJob(const shared_ptr<ISession>& session);

    void run(IRCObject* operand, std::string_view text);
    template<class F> void callDistiller(F&& action);
    void writeAppearance(const shared_ptr<IDOMForm>& form, const DrunVexa::CPDFReference& reference);
    void writeAppearancesIn(const shared_ptr<DrunVexa::IPDFObject>& entry, int depth);

    std::unique_ptr<CPageContext> m_pageContext;
    std::unique_ptr<CDistillerHost> m_host;
    std::set<DrunVexa::CPDFReference> m_writtenAppearances;
    int64_t m_lengthOfUpdatedFile = 0;
    CDrunInstance m_engine;
};

} // namespace DIZ

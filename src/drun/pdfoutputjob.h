// The job that writes pages of the page model as one PDF file, through the engine's distiller.
#pragma once

#include "drun/druninstance.h"
#include "drunvexa/pdfmetadatastorage.h"
#include "drunvexa/pdfoutputsettings.h"

#include "controller/messages/progressmonitor.h"

#include <memory>
#include <set>

namespace DIZ {

class CDistillerHost;

// Used by one thread at a time: prepareMetadata, writePDFPage for each page that is drawn, emitForms, endJob. After an
// error drop the job: what it has written is no file.
class CPDFOutputJob {
public:
    struct CSetUp {
        shared_ptr<DrunVexa::IProgressMonitor> monitor;
        shared_ptr<IDOMColorSpace> graySpace; // stands in for DeviceGray where a standard forbids that; or null
        int64_t lengthOfUpdatedFile = 0;      // the stream has a copy of it already; 0: a new file is written
    };

    // The stream is opened unless it is open, and left open.
    static std::unique_ptr<CPDFOutputJob> beginPDFOutputJob(const shared_ptr<ISession>& session,
                                                            const DrunVexa::CPDFOutputSettings& settings,
                                                            const CSetUp& setUp,
                                                            const shared_ptr<IOutputStream>& output);
    ~CPDFOutputJob();

    // The storage is read until the job ends, and may grow meanwhile.
    void prepareMetadata(const shared_ptr<CPDFDocumentStorage>& storage);
    // The content of the storage's last page. The appearances of that page's annotations are written, too.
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

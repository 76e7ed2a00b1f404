// The job that writes pages of the page model as one PDF file, through the engine's distiller.
#pragma once

#include "drun/druninstance.h"
#include "drunvexa/pdfoutputsettings.h"

#include "controller/progressmonitor.h"

#include <memory>

namespace DIZ {

class IDOMFixedPage;

// Used by one thread at a time. After an error drop the job: what it has written is no file.
class CPDFOutputJob {
public:
    // The pdfmark tells the document information. The stream is opened unless it is open, and left open.
    static std::unique_ptr<CPDFOutputJob> beginPDFOutputJob(const shared_ptr<ISession>& session,
                                                            const DrunVexa::CPDFOutputSettings& settings,
                                                            const CEDLString& docInfoPdfmark,
                                                            const shared_ptr<IOutputStream>& output,
                                                            const shared_ptr<DrunVexa::IProgressMonitor>& monitor);
    ~CPDFOutputJob();

    void writePDFPage(const shared_ptr<IDOMFixedPage>& page);
    void endJob();

private:
    explicit CPDFOutputJob(const shared_ptr<ISession>& session);

    std::unique_ptr<CPageContext> m_pageContext;
    CDrunInstance m_engine;
};

} // namespace DIZ

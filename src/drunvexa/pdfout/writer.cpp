#include "drunvexa/pdfout/writer.h"

#include "controller/edlerror.h"
#include "dom/dompage.h"
#include "drun/pdfoutputjob.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPDFOutputWriter : public IOutputWriter {
public:
    CPDFOutputWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                     const CPDFOutputOptions& options, const shared_ptr<IOutputStream>& stream)
        : m_root(root), m_stream(stream), m_job(CPDFOutputJob::beginPDFOutputJob(root, options, {}, stream, monitor)) {}

    void beginDocument(const shared_ptr<IDocument>&) override {}
    void endDocument() override {}
    void writePage(const shared_ptr<IPage>& page) override { m_job->writePDFPage(page->clone()->getContent()); }
    void finish() override {
        m_job->endJob();
        m_stream->close();
    }

private:
    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IOutputStream> m_stream;
    std::unique_ptr<CPDFOutputJob> m_job;
};

} // namespace

shared_ptr<IOutputWriter> openPDFWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                        const shared_ptr<IDocumentAssembly>& assembly, bool,
                                        const CPDFOutputOptions& options, const shared_ptr<IOutputStream>& stream) {
    if (!assembly || !stream)
        throwError(errBadArguments);
    checkOutputPermissions(assembly, options.allowedPermissions);
    if (isStandard(options.version))
        throwError(errUnsupported);
    return new CRCObjectSingle<CPDFOutputWriter>(root, monitor, options, stream);
}

} // namespace DrunVexa

/*
 * Joins the options that IPDFOutput keeps with the writers that produce the file. Both ways of
 * writing to a stream end in open, which hands the current options to openPDFWriter; the variants
 * that take a path put a file around this. writeAssembly runs the whole job, while openWriter
 * leaves the writer to the caller.
 */
#include "drunvexa/pdfout/pdfoutput.h"

#include "drunvexa/pdfout/writer.h"

#include "drunvexa/drunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPDFOutput : public IPDFOutput {
public:
    CPDFOutput(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : IPDFOutput(root), m_monitor(monitor) {}

    void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly,
                       const shared_ptr<IOutputStream>& stream) override {
        // The writer is opened by writeDocuments through this callback, not before the call.
        writeDocuments(assembly, m_monitor, [&] { return open(assembly, stream, true); });
    }
    void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly, const CEDLString& path) override {
        COutputFile file(m_root, path);
        writeAssembly(assembly, file.getStream());
        // Reached only if the writing threw nothing, so a file that failed halfway is not
        // committed.
        file.commit();
    }
    shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>& assembly,
                                         const shared_ptr<IOutputStream>& stream) override {
        return open(assembly, stream, false);
    }
    shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>& assembly,
                                         const CEDLString& path) override {
        return openFileWriter(m_root, assembly, path);
    }

private:
    shared_ptr<IOutputWriter> open(const shared_ptr<IDocumentAssembly>& assembly,
                                   const shared_ptr<IOutputStream>& stream, bool wholeAssembly) const {
        return openPDFWriter(m_root, m_monitor, assembly, wholeAssembly, getOptions(), stream);
    }

    // May be null, which is the default in create.
    const shared_ptr<IProgressMonitor> m_monitor;
};

} // namespace

shared_ptr<IPDFOutput> IPDFOutput::create(const shared_ptr<IDrunVexa>& root,
                                          const shared_ptr<IProgressMonitor>& monitor) {
    getRoot(root);
    return new CRCObjectSingle<CPDFOutput>(root, monitor);
}

} // namespace DrunVexa

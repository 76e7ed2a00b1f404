#include "drunvexa/psin/psinput.h"

#include "drunvexa/distiller/distiller.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/pdfin/pdfinput.h"

#include "controller/edlerror.h"
#include "controller/streams/tempstore.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

bool isEmpty(IEDLTempStoreObject& file) {
    const shared_ptr<IRAInputStream> reader = file.createReader(false);
    reader->open();
    return reader->getLength() == 0;
}

class CPSInput : public IPSInput {
public:
    CPSInput(const shared_ptr<CDrunVexa>& root, bool isEPS, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor), m_isEPS(isEPS) {}

    shared_ptr<IDocumentAssembly> open(const shared_ptr<IInputStream>& stream) override {
        if (!stream)
            throwError(errBadArguments);
        const shared_ptr<IEDLTempStoreObject> file = m_root->getTempStore()->createTempObject();
        const shared_ptr<IPDFInput> input = IPDFInput::create(m_root, nullptr);
        input->setOnlyDraws(m_onlyDraws);
        input->setIsDistilled(true);
        try {
            createDistiller()->distill(stream, file->createWriter(), m_monitor);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errRIP || isEmpty(*file))
                throw;
            input->setInputError(std::current_exception());
        }
        return input->open(shared_ptr<IInputStream>(file->createReader(false)));
    }
    shared_ptr<IDocumentAssembly> open(const CEDLString& path) override {
        return open(shared_ptr<IInputStream>(IInputStream::createFromFile(m_root.get(), path)));
    }

    void setUELHandling(bool on) override { m_stopsAtUEL = on; }
    void setPrologStream(const shared_ptr<IInputStream>& stream) override { m_prolog = stream; }
    void setEpilogStream(const shared_ptr<IInputStream>& stream) override { m_epilog = stream; }

private:
    void setOnlyDraws(bool onlyDraws) override { m_onlyDraws = onlyDraws; }

    // The file is only read back, so it keeps all that the job says and is quick to write. Its images may get into
    // other files as they are, unless the pages are only drawn.
    shared_ptr<IDistiller> createDistiller() const {
        const shared_ptr<IDistiller> distiller = IDistiller::create(m_root);
        distiller->setResolution(0);
        distiller->setTrimToBBox(m_isEPS);
        distiller->setPDFVersion(0x16);
        distiller->setTransferFunctionInfo(eTransfersPreserve);
        distiller->setPreserveUCRandBGInfo(true);
        distiller->setPreserveOverprintSettings(true);
        distiller->setCompressPages(false);
        distiller->setEngineOptimizations(false);
        distiller->setRunPrologueProcset(false);
        distiller->setEmitViewerPreferences(true);
        distiller->setKeepPDFTransparency(true);
        distiller->setForReading(true);
        distiller->setCompressesQuickly(m_onlyDraws);
        distiller->setMonoImageCompression(eCompressionFlate);
        distiller->setPrologue(m_prolog);
        distiller->setEpilogue(m_epilog);
        distiller->setStopAtUEL(m_stopsAtUEL);
        return distiller;
    }

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const bool m_isEPS;
    bool m_stopsAtUEL = false, m_onlyDraws = false;
    shared_ptr<IInputStream> m_prolog, m_epilog;
};

} // namespace

shared_ptr<IPSInput> IPSInput::create(const shared_ptr<CDrunVexa>& root, bool isEPS,
                                      const shared_ptr<IProgressMonitor>& monitor) {
    return new CRCObjectSingle<CPSInput>(root, isEPS, monitor);
}

} // namespace DrunVexa

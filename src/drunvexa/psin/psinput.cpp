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

// An EPS file may tell its bounding box in its last comments, which is too late for the page. Returns its PostScript
// with the box in front as well, or the file as it is.
shared_ptr<IInputStream> bringBoxForward(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream) {
    constexpr std::string_view comment = "%%BoundingBox:";
    constexpr int64_t searched = 1 << 14;
    if (!dynamicCast<IRAInputStream>(stream))
        return stream;
    const auto text = dynamicCast<IRAInputStream>(IInputStream::createEpsPreviewStream(factory, stream, true));
    const auto readFrom = [&text](int64_t position) {
        CEDLString part(size_t(searched), '\0');
        part.resize(text->seek(position) ? IInputStream::readFully(text, part.data(), uint32_t(part.size())) : 0);
        return part;
    };
    text->open();
    const CEDLString head = readFrom(0);
    const size_t first = head.find(comment);
    const size_t value = first == head.npos ? first : head.find_first_not_of(" \t", first + comment.size());
    const bool isLate = value != head.npos && head.compare(value, 7, "(atend)") == 0;
    const CEDLString tail = isLate ? readFrom(std::max<int64_t>(text->getLength() - searched, 0)) : CEDLString();
    text->close();
    const size_t last = tail.find(comment, std::min(tail.rfind("%%Trailer"), tail.size()));
    if (last == tail.npos)
        return stream;
    const CEDLString box =
        "%!PS-Adobe-3.0 EPSF-3.0\n" + tail.substr(last, tail.find_first_of("\r\n", last) - last) + "\n";
    return IInputStream::createComposite(
        factory, {IInputStream::createFromMemory(factory, box.data(), int64_t(box.size()), true, false), text});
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
        try {
            createDistiller()->distill(m_isEPS && !m_stopsAtUEL ? bringBoxForward(m_root.get(), stream) : stream,
                                       file->createWriter(), m_monitor);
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
    // The file is only read back, so it keeps all that the job says and is quick to write.
    shared_ptr<IDistiller> createDistiller() const {
        const shared_ptr<IDistiller> distiller = IDistiller::create(m_root);
        distiller->setResolution(0);
        distiller->setTrimToBBox(m_isEPS);
        distiller->setSkipEpsPreview(!m_isEPS);
        distiller->setPDFVersion(0x16);
        distiller->setTransferFunctionInfo(eTransfersPreserve);
        distiller->setPreserveUCRandBGInfo(true);
        distiller->setPreserveOverprintSettings(true);
        distiller->setCompressPages(false);
        distiller->setEngineOptimizations(false);
        distiller->setRunPrologueProcset(false);
        distiller->setEmitViewerPreferences(true);
        distiller->setKeepPDFTransparency(true);
        // A job that was made for a distiller may ask it for a small file with coarse pictures.
        distiller->setKeepParameters(true);
        distiller->setMonoImageCompression(eCompressionFlate);
        distiller->setPrologue(m_prolog);
        distiller->setEpilogue(m_epilog);
        distiller->setStopAtUEL(m_stopsAtUEL);
        return distiller;
    }

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const bool m_isEPS;
    bool m_stopsAtUEL = false;
    shared_ptr<IInputStream> m_prolog, m_epilog;
};

} // namespace

shared_ptr<IPSInput> IPSInput::create(const shared_ptr<CDrunVexa>& root, bool isEPS,
                                      const shared_ptr<IProgressMonitor>& monitor) {
    return new CRCObjectSingle<CPSInput>(root, isEPS, monitor);
}

} // namespace DrunVexa

/*
 * Opens XPS and OpenXPS packages by running the XPS input filter over their bytes and wrapping the
 * result as a document assembly. Each open call makes a new source, which keeps the input stream,
 * hands it to the filter as a pipeline parameter and starts the pipeline. The assembly is built
 * afterwards, so an open that fails throws before there is one. Whether the input is read as a
 * file or as a stream decides which provider the filter is given. The last page is copied into the
 * source when that is made, so it has to be set before opening.
 */
#include "drunvexa/xpsin/xpsinput.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/modules/pagemodesource.h"
#include "drunvexa/xpsin/makeobject.h"
#include "drunvexa/xpsin/xpsinfilter.h"
#include "drunvexa/xpsin/xpsprovider.h"

#include "controller/hostservices.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/opensourcefiles.h"
#include "dom/documents/domdocument.h"
#include "dom/jobs/filterparams.h"

using namespace DIZ;

void DIZ::registerXPSinClasses(IEDLClassFactory& factory) {
    registerXPSProviders(factory);
    registerXPSInFilter(factory);
}

namespace DrunVexa {

namespace {

class CXPSSource : public CPageModeSource {
public:
    CXPSSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor, eFormat format,
               uint32_t lastPage)
        : CPageModeSource(root, monitor), m_format(format) {
        m_lastPage = lastPage;
    }

    ~CXPSSource() override {
        // Only a stream that this source holds open is closed below. An exception must not leave a
        // destructor, so it ends as a debug message.
        if (m_stream)
            unregisterOpenSourceFileQuietly(m_stream);
        try {
            if (m_opened)
                m_stream->close();
            m_root->evictSourceImages(getSerial());
        } catch (const std::exception&) {
            dizDebugMessage("DrunVexa::CXPSSource::~CXPSSource", "Swallowed exception in XPS Source destructor");
        }
    }

    // Every part is read through a view of its own. A view that stays open saves opening the file for each of them.
    void openFile(shared_ptr<IRAInputStream> file) {
        // The read state is taken from the caller's stream, before the variable is replaced by the
        // shared wrapper.
        m_readState = DIZ::getReadState(file);
        const bool shared = dizGetEnv("VEXA_XPS_DONT_SHARE_STREAM").empty();
        if (shared)
            file = IInputStream::createShared(m_root.get(), file);
        // The filter gets the shared stream itself, while a clone of it is held open here. If
        // either variable has a value, nothing is held open, and the source then reports 0 input
        // bytes.
        if (shared && dizGetEnv("VEXA_XPS_DONT_HOLD_SHARED_STREAM_OPEN").empty()) {
            const shared_ptr<IRAInputStream> view = cloneRAInputStream(file, m_root.get());
            view->open();
            keep(view, true);
        } else {
            keep(file, false);
        }
        runPipeline("xpsfile", file, true);
    }

    void openStream(const shared_ptr<IInputStream>& stream, bool countAtOpen) {
        m_readState = DIZ::getReadState(stream);
        if (!stream->tryOpen())
            throwError(errIO);
        keep(stream, true);
        runPipeline("xpsstream", stream, countAtOpen);
    }

    // Only random access allows a clone to be handed out; for other streams the result is null.
    shared_ptr<IInputStream> getInputStream() override {
        return dynamicCast<IRAInputStream>(m_stream) ? cloneInputStream(m_stream, m_root.get()) : nullptr;
    }
    eFormat getFormat() override { return m_format; }
    shared_ptr<IFileReadState> getReadState() override { return m_readState; }
    uint64_t getInputBytes() override { return m_inputBytes; }

private:
    // With opened set, the caller must have opened the stream already, since its length is asked
    // for at once, and the destructor will close it.
    void keep(const shared_ptr<IInputStream>& stream, bool opened) {
        registerOpenSourceFile(stream);
        m_stream = stream;
        m_opened = opened;
        // A negative length becomes 0, as the cast would turn -1 into 2^64-1.
        if (const auto file = dynamicCast<IRAInputStream>(opened ? stream : nullptr))
            m_inputBytes = uint64_t(std::max<int64_t>(file->getLength(), 0));
    }

    void runPipeline(std::string_view provider, const shared_ptr<IInputStream>& input, bool countAtOpen) {
        const auto parameters = makeObject<IDOMJobTkContent>(m_root.get(), classid::CDOMJobTkContent);
        const auto ns = parameters->declareNamespace("diz-pipeline", CEDLString(pipelineNamespace));
        parameters->setParameterInit(ns, "xpsprovider", PValue(CEDLWString(provider.begin(), provider.end())));
        parameters->setParameterInit(ns, "xpsprovider_input", PValue(shared_ptr<IEDLObject>(input)));
        if (m_format == eFormatOpenXPS)
            parameters->setParameterInit(ns, "openxps", PValue(true));
        parameters->selectFeatureOption(ns, "tscin_pagemode", {ns, u"ON"});
        parameters->selectFeatureOption(ns, "processannotations", {ns, u"ON"});
        try {
            // The last argument is the reverse of countAtOpen: true puts the counting off.
            start(xpsInFilterClassID, parameters, !countAtOpen);
        } catch (const IEDLError&) {
            // A failed read can look like a broken package, so a read error goes before the error
            // of the filter.
            throwIfReadFailed(m_readState); // The package may be sound.
            throw;
        }
        PValue openXps;
        // From here on the format is what the package says, not what the caller expected: an
        // OpenXPS package opened as eFormatXPS ends as eFormatOpenXPS.
        getDocumentSequence()->getProperty(xpsIsOpenXpsKey, openXps);
        m_format = openXps.getBool() ? eFormatOpenXPS : eFormatXPS;
    }

    eFormat m_format; // the one that is expected, until the package is open
    shared_ptr<IFileReadState> m_readState;
    shared_ptr<IInputStream> m_stream;
    bool m_opened = false;
    uint64_t m_inputBytes = 0;
};

class CXPSInput : public IXPSInput {
public:
    CXPSInput(const shared_ptr<CDrunVexa>& root, eFormat format, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor), m_format(format) {}

    shared_ptr<IDocumentAssembly> open(const CEDLString& path) override {
        return openFile(IInputStream::createFromFile(m_root.get(), path));
    }
    shared_ptr<IDocumentAssembly> open(const shared_ptr<IInputStream>& stream) override {
        const auto file = dynamicCast<IRAInputStream>(stream);
        // A null stream fails the cast and so reaches openStream, which throws errUndefined.
        return file && !m_monitor ? openFile(file) : openStream(stream, !m_monitor);
    }
    shared_ptr<IDocumentAssembly> openSequential(const shared_ptr<IInputStream>& stream) override {
        return openStream(stream, false);
    }
    void setLastPage(uint32_t page) override { m_lastPage = page; }

private:
    shared_ptr<IDocumentAssembly> openFile(const shared_ptr<IRAInputStream>& file) const {
        const shared_ptr<CXPSSource> source = makeSource();
        source->openFile(file);
        return makeAssembly(source);
    }
    shared_ptr<IDocumentAssembly> openStream(const shared_ptr<IInputStream>& stream, bool countAtOpen) const {
        if (!stream)
            throwError(errUndefined);
        const shared_ptr<CXPSSource> source = makeSource();
        source->openStream(stream, countAtOpen);
        return makeAssembly(source);
    }
    shared_ptr<CXPSSource> makeSource() const {
        return new CRCObjectSingle<CXPSSource>(m_root, m_monitor, m_format, m_lastPage);
    }
    shared_ptr<IDocumentAssembly> makeAssembly(const shared_ptr<CXPSSource>& source) const {
        const shared_ptr<CDocAssembly> assembly(new CRCObjectSingle<CDocAssembly>);
        assembly->init(m_root, source, m_monitor);
        return assembly;
    }

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const eFormat m_format;
    uint32_t m_lastPage = UINT32_MAX;
};

} // namespace

shared_ptr<IXPSInput> IXPSInput::create(const shared_ptr<CDrunVexa>& root, eFormat format,
                                        const shared_ptr<IProgressMonitor>& monitor) {
    // A null monitor is allowed, and makes the open methods count at once; a null root or another
    // format is refused.
    if (!root || (format != eFormatXPS && format != eFormatOpenXPS))
        throwError(errBadArguments);
    return new CRCObjectSingle<CXPSInput>(root, format, monitor);
}

} // namespace DrunVexa

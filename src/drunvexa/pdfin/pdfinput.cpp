#include "drunvexa/pdfin/pdfinput.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/pdfin/pdfsource.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/filestream.h"
#include "controller/hostservices.h"
#include "drun/pdfjob.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPDFInput : public IPDFInput {
public:
    CPDFInput(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor) {}

    shared_ptr<IDocumentAssembly> open(const shared_ptr<IInputStream>& stream) override {
        const shared_ptr<CDocAssembly> assembly(new CRCObjectSingle<CDocAssembly>);
        assembly->init(m_root, openSource(stream), m_monitor);
        return assembly;
    }
    shared_ptr<IDocumentAssembly> open(const CEDLString& path) override { return open(openFile(path)); }

    std::vector<shared_ptr<IRAInputStream>> getRevisionStreams(const shared_ptr<IInputStream>& stream) override {
        if (!stream)
            throwError(errBadArguments);
        shared_ptr<IRAInputStream> whole = IInputStream::createRandomAccess(m_root.get(), stream);
        if (dizGetEnv("VEXA_PDF_DONT_SHARE_STREAM").empty())
            whole = IInputStream::createShared(m_root.get(), whole);
        const int64_t start = findPDFHeader(*whole);
        std::vector<shared_ptr<IRAInputStream>> revisions;
        if (start >= 0) {
            const shared_ptr<IRAInputStream> file = cutToHeader(m_root, whole, start);
            for (const int64_t end : getIncrementalOffsets(m_root, file))
                revisions.push_back(
                    dynamicCast<IRAInputStream>(IInputStream::createSubfile(m_root.get(), whole, 0, start + end)));
            revisions.push_back(whole);
        }
        throwIfReadFailed(getReadState(stream)); // The file may have more of them.
        return revisions;
    }
    shared_ptr<IDocumentAssembly> openRevision(const shared_ptr<IInputStream>& stream, uint32_t revision) override {
        const std::vector<shared_ptr<IRAInputStream>> revisions = getRevisionStreams(stream);
        if (revision >= revisions.size())
            throwError(errGeneral, "Failed to open PDF, invalid incremental index");
        return open(shared_ptr<IInputStream>(revisions[revision]));
    }

    std::vector<CPdfFontInfo> scanFonts(const shared_ptr<IInputStream>& stream,
                                        const shared_ptr<IProgressMonitor>& monitor, bool makeDOMFonts) override {
        return openSource(stream)->scanFonts(makeDOMFonts, monitor.get());
    }
    std::vector<CPdfScannedInk> scanInks(const shared_ptr<IInputStream>& stream,
                                         const shared_ptr<IProgressMonitor>& monitor, uint32_t firstPage,
                                         uint32_t endPage) override {
        return openSource(stream)->scanInks(monitor.get(), firstPage, endPage);
    }

    void setPassword(const CEDLString& password) override { m_settings.password = password; }
    void setCertificateStream(const shared_ptr<IInputStream>& stream) override { m_settings.certificate = stream; }
    void setBlockFontFallback(bool block) override { m_settings.blockFontFallback = block; }
    void setBase35FontReplacement(const CEDLString& baseName, const CEDLString& fontName) override {
        if (baseName.empty() || (fontName.empty() && !m_settings.base35Fonts))
            return;
        // Documents that are open keep the fonts that they were opened with.
        const shared_ptr<CDrunBase35Fonts> changed =
            m_settings.base35Fonts ? m_settings.base35Fonts->clone() : CDrunBase35Fonts::create(m_root);
        changed->setReplacement(baseName, fontName);
        m_settings.base35Fonts = changed;
    }
    void setRemapIdentityFonts(bool remap) override { m_settings.remapIdentityFonts = remap; }
    void setOnlyDraws(bool onlyDraws) override { m_settings.onlyDraws = onlyDraws; }
    void setRenderingIntent(eRenderingIntent intent) override { m_settings.renderingIntent = intent; }
    void setDistilledFrom(int64_t jobSize) override {
        m_settings.isDistilled = true;
        m_settings.originalSize = jobSize;
    }
    void setInputError(const std::exception_ptr& error) override { m_settings.inputError = error; }

private:
    shared_ptr<IInputStream> openFile(const CEDLString& path) override {
        return IInputStream::createFromFile(m_root.get(), path);
    }
    shared_ptr<CPDFSource> openSource(const shared_ptr<IInputStream>& stream) {
        const shared_ptr<CPDFSource> source(new CRCObjectSingle<CPDFSource>(m_root, m_monitor, m_settings));
        try {
            source->open(stream);
        } catch (const IEDLError&) {
            throwIfReadFailed(getReadState(stream)); // The document may be sound.
            throw;
        }
        return source;
    }

    shared_ptr<CDrunVexa> m_root;
    shared_ptr<IProgressMonitor> m_monitor;
    CPDFInputSettings m_settings;
};

} // namespace

shared_ptr<IPDFInput> IPDFInput::create(const shared_ptr<CDrunVexa>& root,
                                        const shared_ptr<IProgressMonitor>& monitor) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPDFInput>(root, monitor);
}

} // namespace DrunVexa

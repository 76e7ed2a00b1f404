#include "drunvexa/psin/psinput.h"

#include "drunvexa/distiller/distiller.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/pdfin/pdfinput.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/tempstore.h"

#include <algorithm>
#include <cstdlib>

using namespace DIZ;

namespace DrunVexa {

namespace {

int64_t getLength(IEDLTempStoreObject& file) {
    const shared_ptr<IRAInputStream> reader = file.createReader(false);
    reader->open();
    return reader->getLength();
}

constexpr CLossKind lossOfLastPages{"The file ends before the last page that it announces", nullptr};

std::string readPart(IRAInputStream& file, int64_t start, size_t length) {
    std::string text(length, '\0');
    file.seekOrThrow(start);
    text.resize(size_t(std::max(file.read(text.data(), int32_t(length)), 0)));
    return text;
}

// Returns how many pages the comments of a job announce that breaks off, or 0 for a job that is complete or says
// nothing. The number alone proves little: programs that put several pages on a sheet leave it as it was.
uint32_t countAnnouncedPages(IRAInputStream& file) {
    constexpr int64_t longestHeader = 1 << 16;
    const int64_t length = file.getLength();
    const std::string end = readPart(file, std::max<int64_t>(length - longestHeader, 0), longestHeader);
    if (end.find("%%EOF") != end.npos || end.find("%%Trailer") != end.npos)
        return 0;
    const std::string text = readPart(file, 0, longestHeader);
    const std::string_view comments = std::string_view(text).substr(0, text.find("%%EndComments"));
    constexpr std::string_view pages = "%%Pages:";
    const size_t found = comments.find(pages);
    if (found == comments.npos)
        return 0;
    if (const auto count = uint32_t(std::strtoul(&comments[found + pages.size()], nullptr, 10)))
        return count;
    // Where the number was to follow at the end, the last page that has begun tells its own, behind its label.
    const size_t page = end.rfind("%%Page:");
    if (page == end.npos)
        return 0;
    const std::string_view line = std::string_view(end).substr(page, end.find_first_of("\r\n", page) - page);
    return uint32_t(std::strtoul(&line[line.find_last_of(": ") + 1], nullptr, 10));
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
        const shared_ptr<IRAInputStream> job = openAgain(stream);
        input->setDistilledFrom(job ? job->getLength() : 0);
        try {
            createDistiller()->distill(stream, file->createWriter(), m_monitor);
        } catch (const IEDLError& error) {
            const int32_t code = error.getErrorCode();
            if ((code != errRIP && code != errTooMuchWork && code != errOutOfMemory) || getLength(*file) == 0)
                throw;
            input->setInputError(std::current_exception());
        }
        // Pages of a million marks need the memory themselves, and each page is read only once.
        constexpr int64_t largestInMemory = 32 << 20;
        if (getLength(*file) > largestInMemory)
            file->moveToDisk();
        const shared_ptr<IDocumentAssembly> assembly = input->open(shared_ptr<IInputStream>(file->createReader(false)));
        if (job && !m_stopsAtUEL && !m_prolog)
            tellOfMissingPages(*job, *assembly->getDocument(0));
        return assembly;
    }
    shared_ptr<IDocumentAssembly> open(const CEDLString& path) override {
        return open(shared_ptr<IInputStream>(IInputStream::createFromFile(m_root.get(), path)));
    }

    void setUELHandling(bool on) override { m_stopsAtUEL = on; }
    void setPrologStream(const shared_ptr<IInputStream>& stream) override { m_prolog = stream; }
    void setEpilogStream(const shared_ptr<IInputStream>& stream) override { m_epilog = stream; }

private:
    void setOnlyDraws(bool onlyDraws) override { m_onlyDraws = onlyDraws; }
    void setLastPage(uint32_t page) override { m_lastPage = page; }

    // Returns a reader of its own, or null for a job that can be read only once.
    shared_ptr<IRAInputStream> openAgain(const shared_ptr<IInputStream>& stream) const {
        const auto job = dynamicCast<IRAInputStream>(stream);
        const shared_ptr<IRAInputStream> file =
            job ? attempt([&] { return cloneRAInputStream(job, m_root.get()); }) : nullptr;
        return file && file->tryOpen() ? file : nullptr;
    }

    void tellOfMissingPages(IRAInputStream& job, IDocument& document) const {
        const uint32_t announced = std::min(countAnnouncedPages(job), m_lastPage);
        if (announced > 0 && !document.pageExists(announced - 1))
            reportLoss(lossOfLastPages);
    }

    // The file is only read back, so it keeps all that the job says and is quick to write. Its images may get into
    // other files as they are, unless the pages are only drawn.
    shared_ptr<IDistiller> createDistiller() const {
        const shared_ptr<IDistiller> distiller = IDistiller::create(m_root);
        // Programs round the widths of lines to whole pixels, which are to make no difference here.
        constexpr float finest = 2400;
        distiller->setResolution(finest);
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
        distiller->setPageFilterHigh(m_lastPage);
        return distiller;
    }

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const bool m_isEPS;
    bool m_stopsAtUEL = false, m_onlyDraws = false;
    uint32_t m_lastPage = UINT32_MAX;
    shared_ptr<IInputStream> m_prolog, m_epilog;
};

} // namespace

shared_ptr<IPSInput> IPSInput::create(const shared_ptr<CDrunVexa>& root, bool isEPS,
                                      const shared_ptr<IProgressMonitor>& monitor) {
    return new CRCObjectSingle<CPSInput>(root, isEPS, monitor);
}

} // namespace DrunVexa

/*
 * Splits a print file into its jobs and shows the documents of all of them as one sequence.
 * CPRNInput keeps the caller's settings and copies them into a new CPRNSource at each open. The
 * source gives one document at a time: when the current job has no more, it ends that job, moves
 * the shared reader behind it and lets the PJL parser tell the next language. PDF and PostScript
 * jobs get their bytes cut out beforehand, while a PCL job's own stream tells how far it has read.
 * Each document goes out in a wrapper that notes its use, so that idle jobs lose their engines.
 */
#include "drunvexa/prnin/prninput.h"

#include "drunvexa/configutils.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/page.h"
#include "drunvexa/pcl5in/pcl5input.h"
#include "drunvexa/printjob/jobsource.h"
#include "drunvexa/printjob/tickets.h"

#include "controller/hostservices.h"
#include "dom/documents/domdocument.h"
#include "dom/nodes/dompage.h"
#include "dom/documents/domsecurity.h"

#include <deque>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

struct CPRNSettings {
    bool discardFetchedPages = false;
    bool onlyDraws = false;
    // The default is no limit. The limit counts over the whole file, so each job's input gets only
    // what the jobs before it have left.
    uint32_t lastPage = UINT32_MAX;
    bool skipPrescribe = false;
    std::optional<bool> forcedTBCP; // unset: a PostScript job's first bytes tell
};

// Each PDF or PostScript job has an engine, and a file can have thousands of jobs. Those that were used last keep
// theirs.
class CRecentJobs {
public:
    // Calls for the same job mostly come in a row, so the newest source is tested first and costs
    // no search.
    void use(const shared_ptr<ISource>& source) {
        if (!m_sources.empty() && m_sources.back() == source)
            return;
        // A source must be in the list only once. Were its old entry to stay, it would reach the
        // front and take the engine from a job that is in use.
        std::erase(m_sources, source);
        m_sources.push_back(source);
        // The ninth source pushes out the one at the front. That is never the source just used,
        // which is at the end. A released source comes back into the list when its document is
        // used again.
        if (m_sources.size() > mostEngines) {
            m_sources.front()->releaseEngine();
            m_sources.pop_front();
        }
    }

private:
    static constexpr size_t mostEngines = 8;
    std::deque<shared_ptr<ISource>> m_sources; // The one that was used last is at the end.
};

// Wraps a document of the input that reads its job. It keeps no page's content.
class CPRNDocument : public IJobDocument {
public:
    CPRNDocument(CRecentJobs& recentJobs, const shared_ptr<IDocument>& document, bool discardFetchedPages)
        : m_recentJobs(recentJobs), m_document(dynamicCast<CDoc>(document)),
          m_discardFetchedPages(discardFetchedPages) {
        if (!m_document)
            throwError(errUndefined);
        // A new document counts as used at once, so its source is in the list before a page is
        // asked for.
        use();
    }

    bool pageExists(uint32_t page) override { return use().pageExists(page); }
    shared_ptr<IDOMFixedPage> getPage(uint32_t page) override {
        if (m_discarded.contains(page))
            throwError(errGeneral, "Attempted to request a page which has been discarded");
        // The local pointer keeps the content alive when the page lets go of it. The number is
        // noted only after the content has come, so a page whose fetch threw can be asked for
        // again.
        const shared_ptr<CPage> own = getOwnPage(page);
        const shared_ptr<IDOMFixedPage> content = own->getContent();
        own->releaseContent();
        if (m_discardFetchedPages)
            m_discarded.insert(page);
        return content;
    }
    // This doesn't look at m_discarded, so the metadata of a page can still be had after its
    // content is gone.
    shared_ptr<CPageLevelMetadata> getPageMetadata(uint32_t page) override {
        return getOwnPage(page)->getPageLevelMetadata();
    }
    shared_ptr<CDocumentLevelMetadata> getMetadata() override { return use().getDocumentLevelMetadata(); }
    // Goes past use(), so that releasing fonts doesn't make an old job count as recent. Sources
    // that are no CPrintJobSource are left alone.
    void releaseFonts() override {
        if (const auto source = dynamicCast<CPrintJobSource>(m_document->getSource()))
            source->releaseFonts();
    }

private:
    CDoc& use() {
        m_recentJobs.use(m_document->getSource());
        return *m_document;
    }
    shared_ptr<CPage> getOwnPage(uint32_t page) {
        const shared_ptr<CPage> own = dynamicCast<CPage>(use().getPage(page));
        if (!own)
            throwError(errUndefined);
        return own;
    }

    CRecentJobs& m_recentJobs; // of the source that owns this document
    const shared_ptr<CDoc> m_document;
    const bool m_discardFetchedPages;
    std::set<uint32_t> m_discarded;
};

// A '0' in the pattern stands for any digit, and other characters must match exactly.
// "%!PS-Adobe-3.0 EPSF-3.0" passes, but a plain "%!PS-Adobe-3.0" fails where " EPSF" should
// follow.
bool startsWithEPSComment(CJobReader reader) {
    for (const char expected : std::string_view("%!PS-Adobe-0.0 EPSF-0.0")) {
        const int byte = reader.get();
        if (expected == '0' ? byte < '0' || byte > '9' : byte != expected)
            return false;
    }
    return true;
}

// Returns the format of a file that starts with a document rather than with PJL.
std::optional<eFormat> recognisePlainFile(const shared_ptr<CJobData>& data) {
    CJobReader reader(data);
    if (reader.startsWith("%PDF"))
        return eFormatPDF;
    // This test must come before the one for PostScript, for an EPS comment starts with "%!" too.
    if (reader.startsWith("\xC5\xD0\xD3\xC6") || startsWithEPSComment(CJobReader(data)))
        return eFormatEPS;
    if (reader.startsWith("%!") || reader.startsWith("\x04%!"))
        return eFormatPostScript;
    return std::nullopt;
}

class CPRNSource : public CPrintJobSource {
public:
    CPRNSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
               const shared_ptr<IInputStream>& stream, const CPRNSettings& settings)
        : CPrintJobSource(root, monitor, stream, makeJobSettings(root, settings)), m_prn(settings) {
        const std::optional<eFormat> format = recognisePlainFile(m_data);
        // openPlainFile() moves the reader behind the job's bytes before it opens them. So after a
        // failure atEnd() tells whether the file held anything else.
        const std::exception_ptr failure = format ? attempt([&] { openPlainFile(*format); }) : nullptr;
        if (failure && m_reader.atEnd()) // Otherwise the jobs behind it still come.
            std::rethrow_exception(failure);
    }

    eFormat getFormat() override { return eFormatPRN; }

private:
    // Static and given the settings, because it runs for the base class's constructor, when m_prn
    // doesn't exist yet.
    static CPrintJobSettings makeJobSettings(const shared_ptr<CDrunVexa>& root, const CPRNSettings& prn) {
        CPrintJobSettings settings = makeDefaultJobSettings(root);
        settings.lastPage = prn.lastPage;
        return settings;
    }

    shared_ptr<IJobDocument> findNextDocument() override {
        // One call can pass several jobs: a job without pages leaves m_job null or has no
        // document, and the search goes on to the next header.
        while (!m_job || !m_job->documentExists(m_takenFromJob)) {
            finishJob();
            if (!openNextJob())
                return nullptr;
        }
        const shared_ptr<IDocument> document = m_job->getDocument(m_takenFromJob++);
        // The parser still holds the settings of this job's header, for the next header is parsed
        // only when all documents of this job are taken. A ticket that the document brings itself
        // wins.
        if (m_jobNeedsTicket && !document->getJobTicket()) {
            if (const shared_ptr<IDOMJobTk> ticket = makeDuplexTicket(m_root, *m_settings.pjlParser))
                document->setJobTicket(ticket);
        }
        return new CRCObjectSingle<CPRNDocument>(m_recentJobs, document, m_prn.discardFetchedPages);
    }

    void finishJob() {
        const shared_ptr<IDocumentAssembly> job = std::exchange(m_job, nullptr);
        m_takenFromJob = 0;
        // Takes the place that is further on. For a job that starts at 100, openPCLJob() leaves
        // the reader at 101: if the stream still stands at 100, the search goes on at 101, and if
        // it has come to 400, at 400.
        if (const shared_ptr<IRAInputStream> stream = std::exchange(m_pclStream, nullptr))
            m_reader.seek(std::max(stream->tell(), m_reader.tell()));
        // An error that the job met while its pages were read comes up here. attempt() keeps it
        // from ending the search for further jobs.
        if (job)
            attempt([&job] { job->throwInputError(); });
    }

    // Returns false only at the end of the data. A true result may still leave m_job null.
    bool openNextJob() {
        const ePjlLanguage language = m_settings.pjlParser->parse(m_reader);
        if (language == ePjlEndOfData)
            return false;
        if (!hasDocuments())
            readPjlMetadata();
        m_jobNeedsTicket = language == ePjlPDF || language == ePjlPostScript;
        // Whatever the parser returns besides PDF, PostScript and PCL XL goes to the PCL5 input.
        if (language == ePjlPDF)
            m_job = createInput(eFormatPDF)->open(takeBytesUpToUEL());
        else if (language == ePjlPostScript)
            openPostScriptJob();
        else
            openPCLJob(language == ePjlPCLXL ? eFormatPCLXL : eFormatPCL5);
        return true;
    }

    void openPlainFile(eFormat format) {
        m_job = openJob(format, takeBytesUpToUEL());
        if (!m_job)
            return;
        // A plain file has no PJL header to take a title or ticket from, so the sequence gets what
        // the job itself has.
        IDOMDocumentSequence::Data data;
        data.jobTicket = m_job->getJobTicket();
        data.metadata = m_job->getCoreProperties();
        data.thumbnail = m_job->getThumbnail();
        data.securityInfo = m_job->getSequenceObject();
        if (!getDocumentSequence()->init(&data))
            throwError(errUndefined);
    }

    // Returns null for a job without pages: some only set up the printer.
    shared_ptr<IDocumentAssembly> openJob(eFormat format, const shared_ptr<IInputStream>& bytes) {
        try {
            return createInput(format)->open(bytes);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errNoPages)
                throw;
            return nullptr;
        }
    }

    // The Tagged Binary Communications Protocol (TBCP) quotes control codes.
    void openPostScriptJob() {
        // This must look at the first bytes before takeBytesUpToUEL() moves the reader past them.
        // A forced value leaves them out of account.
        const bool isQuoted = m_prn.forcedTBCP.value_or(m_reader.startsWith("\x01M"));
        const shared_ptr<IInputStream> bytes = takeBytesUpToUEL();
        m_job =
            openJob(eFormatPostScript, isQuoted ? IInputStream::createTbcpDecoder(m_root.get(), bytes, true) : bytes);
    }

    void openPCLJob(eFormat format) {
        const shared_ptr<IPrintJobInput> input = dynamicCast<IPrintJobInput>(createInput(format));
        input->setSingleJob(true);
        // The job shares the parser, and so sees the settings of its header.
        input->setPjlParser(m_settings.pjlParser);
        if (const shared_ptr<IPCL5Input> pcl5 = dynamicCast<IPCL5Input>(input)) {
            pcl5->setSkipPrescribe(m_prn.skipPrescribe);
            pcl5->setPermanentResourceStore(m_permanentResources);
        }
        const int64_t end = findNextHeader();
        // The stream starts at 0 and not at the job, so that its tell() is a place in the file,
        // which finishJob() compares with the reader's. It ends at the next header, so a job that
        // is cut off can't read into the next one.
        m_pclStream = m_data->createStream(0, end);
        m_pclStream->seekOrThrow(m_reader.tell());
        if (m_reader.tell() < end)
            m_reader.get(); // Were a job to take no byte, it would be found again and again.
        m_job = input->open(shared_ptr<IInputStream>(m_pclStream));
    }

    // The search runs over the raw bytes, before any TBCP is decoded.
    shared_ptr<IInputStream> takeBytesUpToUEL() {
        const int64_t start = m_reader.tell();
        m_reader.findText(universalExit);
        return m_data->createStream(start, m_reader.tell());
    }

    // Pages are counted by our own assembly, so the job's input only learns of an abort.
    shared_ptr<IInput> createInput(eFormat format) {
        const auto monitor = m_monitor ? IProgressMonitor::create(m_monitor->getAbort()) : nullptr;
        const shared_ptr<IInput> input = IInput::create(m_root, format, monitor);
        input->setMode(m_prn.discardFetchedPages);
        input->setOnlyDraws(m_prn.onlyDraws);
        input->setLastPage(countPagesLeft());
        return input;
    }

    const CPRNSettings m_prn;
    // Each PCL5 job of the file gets this same member, so what one makes permanent can be used by
    // a later one, even with a PCL XL job between them.
    shared_ptr<IRCObject> m_permanentResources; // of PCL5 jobs
    CRecentJobs m_recentJobs;

    // The current job.
    shared_ptr<IDocumentAssembly> m_job;
    // Set only while a PCL job is current. For other jobs the reader is already behind their
    // bytes.
    shared_ptr<IRAInputStream> m_pclStream;
    bool m_jobNeedsTicket = false; // its input knows nothing of PJL
    uint32_t m_takenFromJob = 0;
};

class CPRNInput : public IPRNInput {
public:
    CPRNInput(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor) {
        // Read when the input is made, not when a file is opened. An empty variable counts as
        // unset, and a wrong value makes create() throw.
        if (const CEDLString forced = dizGetEnv("VEXA_PRNIN_FORCE_TBCP"); !forced.empty())
            m_settings.forcedTBCP = configStringToBool(forced);
    }

    shared_ptr<IDocumentAssembly> open(const shared_ptr<IInputStream>& stream) override {
        return makeJobAssembly(m_root, new CRCObjectSingle<CPRNSource>(m_root, m_monitor, stream, m_settings),
                               m_monitor);
    }
    shared_ptr<IDocumentAssembly> open(const CEDLString& path) override {
        return open(makeJobFileStream(m_root, path));
    }
    void setMode(bool discardFetchedPages) override { m_settings.discardFetchedPages = discardFetchedPages; }
    void setOnlyDraws(bool onlyDraws) override { m_settings.onlyDraws = onlyDraws; }
    void setLastPage(uint32_t page) override { m_settings.lastPage = page; }
    void setPCL5Option(bool skipPrescribe) override { m_settings.skipPrescribe = skipPrescribe; }

private:
    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    CPRNSettings m_settings;
};

} // namespace

shared_ptr<IPRNInput> IPRNInput::create(const shared_ptr<CDrunVexa>& root,
                                        const shared_ptr<IProgressMonitor>& monitor) {
    return new CRCObjectSingle<CPRNInput>(root, monitor);
}

} // namespace DrunVexa

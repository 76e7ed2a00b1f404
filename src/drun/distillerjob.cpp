#include "drun/distillerjob.h"

#include "drun/distilleroperators.h"
#include "drun/distillertext.h"
#include "drun/fontloaders.h"

#include "controller/edlerror.h"
#include "controller/values/edltime.h"
#include "rip/distiller/document/thumbnails.h"
#include "rip/fonts/installed.h"
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/traces.h"

namespace DIZ {

using DrunVexa::CDistillerFontMap;
using DrunVexa::DistillerSettings;

namespace {

constexpr int32_t stepSize = 4096; // The progress ticks once for this many bytes of input.
constexpr const char* outputName = "out.pdf";

CEDLString getPDFDate() {
    const shared_ptr<IEDLTime> now(new CRCObjectSingle<IEDLTime>);
    now->setToNow();
    now->toLocalTime();
    return now->toPDFString(true);
}

// Keeps a stream open, unless its owner does.
class COpenStream {
public:
    explicit COpenStream(IInputStream& stream) : m_stream(stream) { stream.open(); }
    ~COpenStream() {
        try {
            m_stream.close();
        } catch (const IEDLError&) { // All that was wanted of it has been read.
        }
    }
    COpenStream(const COpenStream&) = delete;
    COpenStream& operator=(const COpenStream&) = delete;

private:
    IInputStream& m_stream;
};

// A stream that can be read only once has no length beforehand.
int64_t getStreamLength(const shared_ptr<IInputStream>& stream) {
    auto* random = dynamic_cast<IRAStream*>(stream.get());
    if (!random)
        return 0;
    const COpenStream open(*stream);
    return random->getLength();
}

} // namespace

class CDistillerJob {
public:
    CDistillerJob(const shared_ptr<ISession>& session, const CEDLString& fontDirectory,
                  const CEDLString& resourceDirectory, const CDistillerServer& server = {})
        : m_server(server), m_start{.startFile = "%lib%distinit.ps",
                                    .job = &m_record,
                                    .fontDirectory = fontDirectory,
                                    .resourceDirectory = resourceDirectory},
          m_engine(session) {
        m_engine.startDrun(m_start);
        m_engine.runPostScript(server.definitions);
        if (failed(registerDistillerOperators(m_engine.getContext())))
            throwError(errUndefined);
        m_traces.emplace(m_engine.getContext());
    }

    void runAlone(const CEDLString& text) {
        m_engine.runPostScript(text);
        finish();
    }

    void convert(const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output,
                 const DistillerSettings& settings) {
        m_record = {settings.pageFilterLow, settings.pageFilterHigh, settings.commentHandler};
        m_engine.runPostScript(m_server.device);
        m_traces->begin_job();
        const CEDLString setUp = makeDistillerSetUp(settings, getPDFDate());
        // The engine wants to seek and to take a failed file back, which the caller's stream may not allow.
        const shared_ptr<IEDLTempStoreObject> file = m_engine.getSession()->getTempStore()->createTempObject();
        const shared_ptr<IRAOutputStream> writer = file->createWriter();
        m_engine.getFiles().setStreamForFile(writer, outputName);
        if (settings.panoseStream)
            m_engine.getFiles().setStreamForFile(settings.panoseStream, "panose.db");
        m_engine.setProgressMonitor(settings.progressMonitor);
        if (settings.fontDevice.empty() && settings.resourceDevice.empty())
            installFonts(settings.fontMap);

        std::exception_ptr failure;
        try {
            feedAll(setUp, input, settings);
        } catch (const IEDLError&) {
            failure = std::current_exception();
        }
        try {
            // A job that is cut off is not to show the page that it has begun.
            if (failure && !m_record.failure)
                rip::rip_interrupt(m_engine.getContext(), rip::rip_status::interrupt);
            finish();
        } catch (const IEDLError&) {
            failure = failure ? failure : std::current_exception();
        }

        // When an error has ended the job server too, the file has no end, and nobody could open it.
        const bool written = rip::rip_instance_alive(m_engine.getContext()) && writer->isOpen() &&
                             writer->getLength() > 0 && m_engine.getFiles().hasStreamForFile(outputName);
        if (written) {
            writer->close();
            output->openUnlessReady();
            IInputStream::copyToOpen(file->createReader(false), output);
            if (!output->flush())
                throwError(errWrite);
        }
        if (failure)
            std::rethrow_exception(failure);
        if (!written)
            throwError(errNoPages);
    }

    const CDistillerServer& getServer() const { return m_server; }
    uint64_t getEngineMemory() const { return rip::rip_instance_memory(m_engine.getContext()); }
    // Makes the engine ready for another conversion after one that has succeeded. Returns false when it can't be.
    bool startAgain() {
        if (m_record.pageRangeFinished || !m_traces->wipe())
            return false;
        m_engine.forgetJob();
        m_engine.setProgressMonitor(nullptr);
        rip::forget_job_fonts(m_engine.getContext());
        m_record = {};
        m_progress = nullptr;
        m_size = 0;
        m_engine.startDrun(m_start);
        return true;
    }

private:
    void installFonts(const CDistillerFontMap& fonts) {
        if (fonts.entries().empty())
            return;
        m_engine.runPostScript("<< /Password () /FontResourceDir (%tscfont%) >> setsystemparams\ncopyfontstubs\n");
        for (const auto& [name, font] : fonts.entries())
            installFontLoader(m_engine, name, font.path, font.faceIndex, font.fontKind == CDistillerFontMap::eType1);
    }

    void feedAll(const CEDLString& setUp, const shared_ptr<IInputStream>& input, const DistillerSettings& settings) {
        std::vector<shared_ptr<IInputStream>> parts{settings.prologue, input, settings.epilogue};
        std::erase_if(parts, [](const shared_ptr<IInputStream>& part) { return !part; });
        if (settings.progressMonitor)
            m_progress = settings.progressMonitor->getProgressTick();
        if (m_progress) {
            int64_t steps = 2;
            for (const shared_ptr<IInputStream>& part : parts)
                steps += (getStreamLength(part) + stepSize - 1) / stepSize;
            m_progress->setPageCount(uint32_t(steps));
        }
        send(setUp);
        if (rip::dist_state* state = rip::dist_state_of(m_engine.getContext())) {
            state->part<rip::dist_thumbnail_source>().draw = settings.thumbnailSource;
            state->first_wanted_page = settings.pageFilterLow;
            state->last_wanted_page = settings.pageFilterHigh;
        }
        tick();
        for (const shared_ptr<IInputStream>& part : parts) {
            if (part == input)
                keepSecurity();
            feed(*part, part == input ? settings.inputCopy : nullptr);
            send("\n"); // The last word or comment of one part must not run on into the next.
        }
        if (settings.commentHandler)
            send("VexaEndCommentDict\n");
        if (settings.opi)
            send("systemdict /distillerstuff get begin diststopOPI end\n");
        tick();
    }

    // A document from anywhere must not take the password away that the caller has asked for.
    void keepSecurity() {
        if (rip::dist_state* state = rip::dist_state_of(m_engine.getContext()))
            state->params.security_is_final = state->params.security.has_value();
    }

    // What follows the last page that is wanted is read and dropped where the stream may go on with another job, or
    // somebody counts the steps.
    void feed(IInputStream& stream, const shared_ptr<IOutputStream>& copy) {
        const COpenStream open(stream);
        if (copy)
            copy->open();
        const int32_t blockSize = m_progress ? stepSize : 16 * stepSize;
        const auto block = std::make_unique_for_overwrite<char[]>(size_t(blockSize));
        const bool isReadToItsEnd = m_progress || !dynamic_cast<IRAStream*>(&stream);
        while (isReadToItsEnd || !m_record.pageRangeFinished) {
            const int32_t count = stream.read(block.get(), blockSize);
            if (count < 0)
                throwError(errIO);
            if (count == 0)
                return;
            m_size += count;
            rip::rip_context* context = m_engine.getContext();
            context->work.add_input(uint64_t(count));
            rip::mem_begin_source(context, m_size);
            if (copy && !copy->completeWrite(block.get(), count))
                throwError(errWrite);
            // Behind a job that has failed others may follow, so that its stream is read to the end.
            sendUnchecked({block.get(), size_t(count)});
            throwIfDead();
            tick();
        }
    }

    // A job that has quit skips its input too, so the engine's state does not tell of a failure.
    void sendUnchecked(std::string_view text) {
        if (!m_record.pageRangeFinished)
            m_engine.send(text);
    }

    void send(std::string_view text) {
        sendUnchecked(text);
        throwFailure();
    }

    void finish() {
        m_engine.endInput();
        throwFailure();
    }

    // What ends the instance, or would go on without end, is thrown at once.
    void throwIfDead() {
        if (m_record.pageRangeFinished)
            return m_engine.throwIfAborted();
        m_engine.throwIfCutShort();
        if (!rip::rip_instance_alive(m_engine.getContext()))
            std::rethrow_exception(CDrunInstance::getFailure(m_engine.getContext()));
    }

    // An earlier job in the stream may have failed, and the last page that is wanted have come all the same.
    void throwFailure() {
        throwIfDead();
        if (m_record.failure)
            std::rethrow_exception(m_record.failure);
    }

    void tick() {
        if (m_progress)
            m_progress->tick();
    }

    const CDistillerServer m_server;
    CDistillerRecord m_record;
    const CDrunStart m_start;
    CDrunInstance m_engine;
    std::optional<rip::job_traces> m_traces;
    int64_t m_size = 0; // So many bytes of the job have been read.
    shared_ptr<DrunVexa::IProgressTick> m_progress;
};

CDistillerJobs::CDistillerJobs(const shared_ptr<ISession>& session) : m_session(session) {}
CDistillerJobs::~CDistillerJobs() = default;
void CDistillerJobs::clear() { m_idle.clear(); }

void CDistillerJobs::convert(const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output,
                             const DistillerSettings& settings) {
    if (!input || !output)
        throwError(errBadArguments);
    const CDistillerServer server = makeDistillerServer(settings);
    const bool hasOwnFonts =
        !settings.fontDevice.empty() || !settings.resourceDevice.empty() || !settings.fontMap.entries().empty();
    std::unique_ptr<CDistillerJob> job;
    if (!hasOwnFonts)
        job = m_idle.take([&](const auto& idle) { return idle->getServer() == server; });
    if (!job)
        job = std::make_unique<CDistillerJob>(m_session, settings.fontDevice, settings.resourceDevice, server);
    job->convert(input, output, settings);
    if (!hasOwnFonts && job->startAgain())
        m_idle.keep(std::move(job));
}

void writeDistillerStubs(const shared_ptr<ISession>& session, const CDistillerFontMap& fonts,
                         const CEDLString& fontDirectory, const CEDLString& resourceDirectory) {
    const auto word = [](bool value) { return CEDLString(value ? "true " : "false "); };
    CEDLString text;
    for (const auto& [name, font] : fonts.entries()) {
        if (isFontFileName(name))
            text += word(!fontDirectory.empty()) + word(!resourceDirectory.empty()) + std::to_string(font.faceIndex) +
                    " <" + hexEncode(name) + "> <" + hexEncode(font.path) + "> " +
                    word(font.fontKind == CDistillerFontMap::eType1) + "writedistillerstub\n";
    }
    if (!text.empty())
        CDistillerJob(session, fontDirectory, resourceDirectory).runAlone(text);
}

void removeDistillerFont(const shared_ptr<ISession>& session, const CEDLString& name, const CEDLString& fontDirectory,
                         const CEDLString& resourceDirectory) {
    if (name.empty())
        return;
    if (!isFontFileName(name))
        throwError(errBadArguments);
    const auto remove = [&name](const char* folder) {
        return "<" + hexEncode(folder + name) + "> dup status { pop pop pop pop deletefile } { pop } ifelse\n";
    };
    CDistillerJob(session, fontDirectory, resourceDirectory)
        .runAlone((fontDirectory.empty() ? "" : remove("%font%")) +
                  (resourceDirectory.empty() ? "" : remove("%resource%CIDFont/")));
}

} // namespace DIZ

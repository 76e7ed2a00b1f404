// The instance's life, and how text goes in and errors come out. Its jobs are in files of their own.
#include "drun/druninstance.h"

#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/domdv/hostrecord.h"
#include "drun/fontloaders.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/messages/abortscope.h"
#include "controller/messages/progressmonitor.h"
#include "platform/workbudget.h"
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/romfs.h"
#include "rip/pdf/security.h"
#include "controller/losses.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/shortage.h"
#include "platform/memory.h"

#include <mutex>
#include <algorithm>

namespace DIZ {

namespace {

constexpr std::string_view errorHead = "%%[ Error: ";

// These errors are numbered in their order, from firstNamedError on.
struct {
    std::string_view name;
    const char* text;
} const engineErrors[] = {
    {"undefined", "PS undefined error"},
    {"interrupt", "PS interrupt error"},
    {"invalidfont", "Font error"},
    {"limitcheck", "PS limitcheck error"},
    {"rangecheck", "PS rangecheck error"},
    {"typecheck", "PS typecheck error"},
    {"VMerror", "Out of Memory"},
    {"ioerror", "PS IO error"},
    {"undefinedfilename", "PS file open error"},
    {"undefinedresource", "PS undefined resource"},
};
constexpr int32_t unnamedError = 1, firstNamedError = 2, interruptError = 3;

constexpr int32_t largestHalftoneCell = 25000; // device pixels

// Returns in bytes what the variable gives in megabytes, or 0 if it gives nothing.
uint64_t getMegabytes(const char* variable) { return uint64_t{dizGetEnvCount(variable, 1, 0)} << 20; }

uint64_t getReserveSize() {
    const uint64_t size = getMegabytes("D3_RESERVESIZE_MB");
    if (size)
        return size;
    constexpr uint64_t usual = uint64_t(12) << 30, least = uint64_t(128) << 20, shares = 32;
    // A program that collects more than the machine has must end with a VMerror. Otherwise the system would kill the
    // process, and the finished pages would be lost.
    const uint64_t most = std::clamp(platform::physical_memory() / 2, least, usual);
    // Where a process has few addresses, they must do for an engine in each thread, and for the page images.
    return std::clamp(platform::address_space_limit() / shares, least, most);
}

uint64_t getRasterMemorySize(rip::rip_context*, uint64_t reserved) {
    constexpr uint64_t most = uint64_t(60) << 20;
    if (const uint64_t size = getMegabytes("D_RASTERMEMSIZE_MB"))
        return std::min(size, most);
    const uint64_t megabytes = reserved >> 20;
    if (megabytes > 2048)
        return most;
    if (megabytes > 1536)
        return uint64_t(40) << 20;
    return uint64_t(megabytes > 768 ? 20 : 10) << 20;
}

CDrunInstance& instanceOf(rip::rip_context* ctx) { return *static_cast<CDrunInstance*>(ctx->config->host); }

// One of the built-in devices, under a folder of the host if there is one. The text must outlive the instance.
rip::fs_device layOver(const CEDLString& folder, const char* name) {
    const rip::fs_device& builtIn = rip::rom_device(name);
    if (folder.empty())
        return builtIn;
    return {.name = name, .mount = rip::emulated_mount, .parameter = folder.c_str(), .data = &builtIn};
}

// Callers go by the SDK's error, and drop the engine: it can't be used any more.
template<class F> auto withMemory(F&& callEngine) {
    try {
        return callEngine();
    } catch (const std::bad_alloc&) {
        throwError(errOutOfMemory);
    }
}

// The engine starts with the first instance and ends with the process. It fails only if somebody has started it
// already.
void startEngine() {
    static std::once_flag once;
    std::call_once(once, [] { static_cast<void>(rip::rip_init()); });
}

} // namespace

CDrunInstance::CDrunInstance(const shared_ptr<ISession>& session)
    : m_session(session), m_files(session), m_fontFiles(session) {
    startEngine();
    m_context = rip::rip_instance_new(configureDrun, this);
    if (!m_context) // The engine can't reserve its memory.
        throwExplained(errOutOfMemory, "DIZ::DrunProcessTracker::createNewProcess", "Could not create child process!");
}

CDrunInstance::~CDrunInstance() {
    releaseFonts(m_context); // of a job that was never ended
    rip::rip_instance_destroy(&m_context);
}

void CDrunInstance::configureDrun(rip::rip_config& config, void* instance) {
    config.host = instance;
    config.restricted_paths = true;
    config.instance_name = "Vexa";
    config.max_screen_item = largestHalftoneCell;
    config.message = [](rip::rip_context* ctx, const char* text, size_t length) {
        instanceOf(ctx).onDrunMessage({text, length});
    };
    config.error_output = config.message;
    config.loss = [](rip::rip_context*, const rip::rip_loss& kind, const char* name, size_t length) {
        reportLoss({kind.one, kind.many}, {name, length});
    };
    config.poll = [](rip::rip_context* ctx) { instanceOf(ctx).pollInterrupt(); };
    config.long_poll = config.poll;
    config.start_file = [](rip::rip_context* ctx) { return instanceOf(ctx).m_start.startFile; };
    config.output_types = DrunVexa::domOutputTypes;
    config.buffers = &static_cast<CDrunInstance*>(instance)->m_buffers;
    rip::pdf_security_install(config);
    config.release_user_object[0] = releaseSDKObject;
    config.reserve_size = getReserveSize;
    config.raster_memory = getRasterMemorySize;
}

void CDrunInstance::send(std::string_view text) {
    const DrunVexa::CAbortScope scope(getAbort());
    withMemory([&] { rip::rip_feed(m_context, text.data(), text.size()); });
}

void CDrunInstance::endInput() {
    const DrunVexa::CAbortScope scope(getAbort());
    withMemory([&] { rip::rip_end_input(m_context); });
}

void* CDrunInstance::getJob(rip::rip_context* ctx) { return instanceOf(ctx).m_start.job; }

std::exception_ptr CDrunInstance::getFailure(rip::rip_context* ctx) {
    try {
        instanceOf(ctx).checkForErrors(true);
        throwError(errRIP, "General failure");
    } catch (const IEDLError&) {
        return std::current_exception();
    }
}

void CDrunInstance::startDrun(const CDrunStart& start) {
    if (m_running)
        throwError(errUndefined);
    m_messages.clear();
    m_lastEngineError = 0;
    m_interrupted = false;
    m_files.forgetFailures();
    m_start = start;
    m_context->dom = start.pageContext;
    m_context->capture = start.hostRecord;
    if (m_started) {
        m_context->work = platform::work_budget();
        rip::mem_end_source(m_context);
    } else {
        startInterpreter();
    }
    m_running = true;
}

void CDrunInstance::startInterpreter() {
    m_devices = {rip::rom_device("%lib%"),
                 layOver(m_start.fontDirectory, "%font%"),
                 layOver(m_start.resourceDirectory, "%resource%"),
                 rip::rom_device("%ttfont%"),
                 rip::rom_device("%tounicode%"),
                 m_files.getDevice("%temp%"),
                 m_files.getDevice("%diz%"),
                 m_fontFiles.getDevice("%tscfont%"),
                 {.name = "%ram%", .mount = rip::ram_mount},
                 {}};
    if (!m_start.fontDirectory.empty() || !m_start.resourceDirectory.empty())
        m_devices.insert(m_devices.end() - 1, getHostFontDevice());
    m_started = true;
    const bool starts = withMemory([&] { return rip::rip_start(m_context, m_devices.data()) == 0; });
    if (!starts || failed(registerDOMOperators(m_context)))
        throwExplained(errOutOfMemory, "DIZ::CDrunInstance::startDrun",
                       starts ? "Could not initialise DIZ operators!" : "Could not start drun!");
    runPostScript("");
    if (m_start.hostRecord && failed(DrunVexa::registerDOMDevices(m_context)))
        throwError(errUndefined);
}

void CDrunInstance::endJob() {
    if (!m_running)
        throwError(errUndefined);
    m_lastEngineError = 0;
    endInput();
    forgetJob();
    checkForErrors(true);
}

void CDrunInstance::forgetJob() {
    releaseFonts(m_context);
    m_context->dom = nullptr;
    m_files.removeAllFiles();
    m_running = false;
}

void CDrunInstance::beginWork() {
    const platform::work_budget* const around = platform::work_scope::budget();
    m_context->work = around ? *around : platform::work_budget();
}

void CDrunInstance::runPostScript(std::string_view text) {
    send(text);
    checkForErrors(false);
}

void CDrunInstance::setProgressMonitor(const shared_ptr<DrunVexa::IProgressMonitor>& monitor) { m_monitor = monitor; }

void CDrunInstance::setTrueTypeNotDef(bool show) {
    runPostScript(CEDLString("<< /TrueTypeNotDef ") + (show ? "true" : "false") + " >> setuserparams\n");
}

shared_ptr<DrunVexa::IAbort> CDrunInstance::getAbort() const { return m_monitor ? m_monitor->getAbort() : nullptr; }

void CDrunInstance::pollInterrupt() {
    platform::follow_heap_growth();
    // An instance without a monitor, such as those that decode images, works for whoever has called it.
    const shared_ptr<DrunVexa::IAbort> own = getAbort();
    if (m_interrupted || !(own ? own->isAborted() : DrunVexa::CAbortScope::isAborted()))
        return;
    m_interrupted = true;
    rip::rip_interrupt(m_context, rip::rip_status::interrupt);
}

// The engine writes an error's head, its name and the rest as three messages.
void CDrunInstance::onDrunMessage(std::string_view text) {
    if (text.empty())
        return;
    m_messages += text;
    // A job may print without end; only its last words can tell of an error.
    constexpr size_t mostKept = 4096;
    if (m_messages.size() > 2 * mostKept)
        m_messages.erase(0, m_messages.size() - mostKept);
    if (m_errorNameExpected) {
        m_errorNameExpected = false;
        m_lastEngineError = unnamedError;
        for (size_t i = 0; i < std::size(engineErrors); ++i) {
            if (engineErrors[i].name == text)
                m_lastEngineError = firstNamedError + int32_t(i);
        }
    } else {
        m_errorNameExpected = text == errorHead;
    }
}

void CDrunInstance::throwIfAborted() const {
    if (m_interrupted)
        throwError(errAborted, engineErrors[interruptError - firstNamedError].text);
}

void CDrunInstance::throwIfCutShort() const {
    throwIfAborted();
    if (rip::mem_was_excessive(m_context))
        throwError(errTooMuchWork, "a few bytes would fill the memory");
    if (rip::mem_was_short(m_context))
        throwError(errOutOfMemory);
    if (m_context->work.is_spent())
        throwError(errTooMuchWork, "a page or a program repeats without end");
}

void CDrunInstance::checkForErrors(bool strict) {
    throwIfCutShort();
    switch (m_context->job) {
    case rip::job_state::flushing:
    case rip::job_state::finished:
    case rip::job_state::expired:
        break;
    default:
        if (!strict || !m_lastEngineError)
            return;
    }
    // The SDK's own errors tell more than the engine's account of them.
    m_files.rethrowWriteFailure();
    if (m_start.hostRecord && m_start.hostRecord->failure)
        std::rethrow_exception(std::exchange(m_start.hostRecord->failure, nullptr));
    const char* note = m_start.pageContext ? std::exchange(m_start.pageContext->compliance_note, nullptr) : nullptr;
    const std::string_view objection = note ? note : "";
    if (objection.starts_with("PDF/A") || objection.starts_with("PDF/X"))
        throwError(objection.starts_with("PDF/A") ? errPDFA : errPDFX, objection);
    CEDLString text = m_lastEngineError >= firstNamedError ? engineErrors[m_lastEngineError - firstNamedError].text
                                                           : "General failure";
    if (!m_messages.empty())
        text += ":\n" + std::exchange(m_messages, {});
    if (note)
        text += "\n" + CEDLString(note);
    // The messages may quote bytes of the document, which are no text in any encoding.
    std::replace_if(
        text.begin(), text.end(), [](char c) { return (c < ' ' && c != '\n') || c > '~'; }, '?');
    throwError(m_lastEngineError == interruptError ? errAborted : errRIP, text);
}

CEDLString hexEncode(const CEDLString& bytes) {
    CEDLString text;
    text.reserve(bytes.size() * 2);
    for (const unsigned char byte : bytes) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

} // namespace DIZ

// CDrunInstance is an engine instance as the SDK uses it. It starts the interpreter, sends it PostScript, lends it
// files, and turns the engine's errors into the SDK's. What is sent is the business of the job that owns the instance.
#pragma once

#include "drun/edlfs.h"

#include "rip/kernel/config.h"

#include <exception>

namespace DrunVexa {
class IAbort;
class IProgressMonitor;
struct CHostRecord;
} // namespace DrunVexa

namespace DIZ {

struct CPageContext;

// A job starts the interpreter with these. The records belong to the job and must outlive the instance.
struct CDrunStart {
    const char* startFile = nullptr;             // Null chooses the usual start-up file.
    CPageContext* pageContext = nullptr;         // Jobs that draw pages of the page model set this.
    DrunVexa::CHostRecord* hostRecord = nullptr; // Jobs that build such pages set this.
    void* job = nullptr;                         // The job's own operators get this from getJob.
    // These folders of the host lie over %font% and %resource%.
    CEDLString fontDirectory{}, resourceDirectory{};
};

// One thread at a time uses an instance. Drop it after an error: an engine that was stopped only skips its input.
//
// idle -> running   startDrun
// running -> idle   endJob, forgetJob
//
// The interpreter starts with the first job only, and takes back at the end of each what it has done. So all jobs of an
// instance have the same start-up file and folders. Programs that come with documents can change the interpreter for
// good: whoever runs them asks rip::job_traces before the next job.
class CDrunInstance {
public:
    explicit CDrunInstance(const shared_ptr<ISession>& session);
    ~CDrunInstance();
    CDrunInstance(const CDrunInstance&) = delete;
    CDrunInstance& operator=(const CDrunInstance&) = delete;

    void startDrun(const CDrunStart& start = {});
    // Throws errRIP when anything failed during the job.
    void endJob();
    // Drops the files of a job that has ended with endInput.
    void forgetJob();

    // Begins work that has a budget of its own, such as a page that is written. If the caller has a work_scope, that is
    // what its budget has left.
    void beginWork();
    // Runs the text. It must end with white space, or the scanner still waits for the rest of its last token.
    void runPostScript(std::string_view text);
    // These two leave it to the caller to look for errors of the engine.
    void send(std::string_view text);
    void endInput();
    // Throws when the engine has given up the job. With strict, errors that the job itself dealt with count, too.
    void checkForErrors(bool strict);
    // Throws errAborted when the monitor has asked for it.
    void throwIfAborted() const;
    // Throws that, and errOutOfMemory when memory was short. The engine's state needn't tell of a lack: a program may
    // catch the error with "stopped", and go on without what it was doing.
    void throwIfCutShort() const;
    // Keeps what the engine has written so far out of the next error's text.
    void forgetMessages() { m_messages.clear(); }

    // OutputDevice names these buffers by their place. They are lent until the next call.
    void lendBuffers(std::vector<uint8_t*> buffers) { m_buffers = std::move(buffers); }
    void setProgressMonitor(const shared_ptr<DrunVexa::IProgressMonitor>& monitor);
    void setTrueTypeNotDef(bool show);

    static void* getJob(rip::rip_context* ctx);
    // Returns what checkForErrors would throw about the error that the engine has just written.
    static std::exception_ptr getFailure(rip::rip_context* ctx);
    CEDLFS& getFiles() { return m_files; }         // These are the files of %diz% and %temp%.
    CEDLFS& getFontFiles() { return m_fontFiles; } // These are the files of %tscfont%.
    rip::rip_context* getContext() const { return m_context; }
    const shared_ptr<ISession>& getSession() const { return m_session; }

private:
    void startInterpreter();
    void onDrunMessage(std::string_view text);
    shared_ptr<DrunVexa::IAbort> getAbort() const; // It may be null.
    void pollInterrupt();
    static void configureDrun(rip::rip_config& config, void* instance);

    const shared_ptr<ISession> m_session;
    rip::rip_context* m_context = nullptr;
    CEDLFS m_files;
    CEDLFS m_fontFiles;
    std::vector<rip::fs_device> m_devices;
    std::vector<uint8_t*> m_buffers;
    CDrunStart m_start;
    bool m_running = false;
    bool m_started = false; // The interpreter has been started, for this job or an earlier one.
    shared_ptr<DrunVexa::IProgressMonitor> m_monitor;
    bool m_interrupted = false;

    // This is what the engine has written since the job began or the last error was thrown.
    CEDLString m_messages;
    bool m_errorNameExpected = false;
    int32_t m_lastEngineError = 0;
};

// Returns the digits of a hexadecimal string, in which any bytes can safely be passed to PostScript.
CEDLString hexEncode(const CEDLString& bytes);

} // namespace DIZ

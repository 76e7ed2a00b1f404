// An engine instance as the SDK uses it: it starts the interpreter, sends it PostScript, lends it files, and turns the
// engine's errors into the SDK's. What is sent is the business of the job that owns the instance.
#pragma once

#include "drun/edlfs.h"

#include "rip/kernel/config.h"

namespace DrunVexa {
class IProgressMonitor;
struct CHostRecord;
} // namespace DrunVexa

namespace DIZ {

struct CPageContext;

// What a job starts the interpreter with. The records are the job's own and must outlive the instance.
struct CDrunStart {
    const char* startFile = nullptr;                 // null: the usual start-up
    CPageContext* pageContext = nullptr;             // of jobs that draw pages of the page model
    DrunVexa::CHostRecord* hostRecord = nullptr;     // of jobs that make such pages
    void* job = nullptr;                             // for the job's own operators, see getJob
    CEDLString fontDirectory{}, resourceDirectory{}; // folders of the host that lie over %font% and %resource%
};

// Used by one thread at a time. After an error of the engine (errRIP, errAborted) drop the instance.
//
// idle -> running   startDrun
// running -> idle   endJob
class CDrunInstance {
public:
    explicit CDrunInstance(const shared_ptr<ISession>& session);
    ~CDrunInstance();
    CDrunInstance(const CDrunInstance&) = delete;
    CDrunInstance& operator=(const CDrunInstance&) = delete;

    void startDrun(const CDrunStart& start = {});
    // Throws errRIP when anything failed during the job.
    void endJob();

    // End the text with white space, or its last word isn't read yet.
    void runPostScript(std::string_view text);
    // Throws when the engine has given up the job. With strict, errors that the job itself dealt with count, too.
    void checkForErrors(bool strict);
    // What the engine wrote so far won't be part of the next error's text.
    void forgetMessages() { m_messages.clear(); }
    // The number of the last engine error that was reported; 0 for none.
    int32_t getLastError() const { return m_lastEngineError; }

    void setProgressMonitor(const shared_ptr<DrunVexa::IProgressMonitor>& monitor);
    void setTrueTypeNotDef(bool show);

    static void* getJob(rip::rip_context* ctx);
    CEDLFS& getFiles() { return m_files; }         // of %diz% and %temp%
    CEDLFS& getFontFiles() { return m_fontFiles; } // of %tscfont%
    rip::rip_context* getContext() const { return m_context; }
    const shared_ptr<ISession>& getSession() const { return m_session; }

private:
    void onDrunMessage(std::string_view text);
    void pollInterrupt();
    static void configureDrun(rip::rip_config& config, void* instance);

    const shared_ptr<ISession> m_session;
    rip::rip_context* m_context = nullptr;
    CEDLFS m_files;
    CEDLFS m_fontFiles;
    std::vector<rip::fs_device> m_devices;
    CDrunStart m_start;
    bool m_running = false;
    bool m_started = false; // the interpreter has run: the next job starts it afresh
    shared_ptr<DrunVexa::IProgressMonitor> m_monitor;
    bool m_interrupted = false;

    // What the engine wrote since the job began or the last error was thrown.
    CEDLString m_messages;
    bool m_errorNameExpected = false;
    int32_t m_lastEngineError = 0;
};

// Passes any bytes inside PostScript: the digits between < and >.
CEDLString hexEncode(const CEDLString& bytes);

} // namespace DIZ

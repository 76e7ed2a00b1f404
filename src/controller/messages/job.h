// A job runs the contexts of its filters in turn, a step at a time, and delivers the session's messages between steps.
#pragma once

#include "controller/edlerror.h"
#include "controller/edlobject.h"
#include "platform/signal.h"

#include <atomic>
#include <exception>
#include <vector>

namespace DIZ {

class ISession;

class IRunnable : public virtual IEDLObject {
public:
    static constexpr int32_t stepFinished = 0, stepFailed = -1;

    // Takes one step. Any other result than these two means that there is more to do.
    virtual int32_t run() = 0;
};

// A context holds the work that one filter does for one job.
class IFilterContext : public virtual IEDLObject {
public:
    virtual shared_ptr<IRunnable> getRunnable() = 0;
    virtual bool prepare() { return true; }
    // The job passes the result of the run in which the context finished, or stepFailed when the job fails.
    virtual bool finish(int32_t result) = 0;
    // These tell why a step failed.
    virtual int32_t getErrorCode() = 0;
    virtual CEDLWString getErrorMessage() = 0;
    // Throws the error that the context keeps, if there is one.
    virtual void rethrowError() {}
};

// One thread at a time runs a job, and any thread may abort it. The job also stops when platform::abort_job_signal is
// set, if that signal existed when the job was created.
class CJob : public IRCObject {
public:
    explicit CJob(const shared_ptr<ISession>& session);
    ~CJob() override;

    // Contexts take their steps in the order in which they were added.
    void addContext(const CClassID& filterID, const shared_ptr<IFilterContext>& context);

    // Runs the job to its end. Returns false when it fails.
    bool execute() { return run(0) != IRunnable::stepFailed; }
    // Runs at most maxPasses + 1 passes, or to the end when maxPasses is 0. Returns the result of the last step, which
    // is stepFailed for a failure.
    int32_t run(uint32_t maxPasses);
    void abort() { m_abortRequested = true; }
    // Tells whether platform::abort_job_signal is set. A run then ends after one step without an error, so whoever runs
    // the job again and again has to ask.
    bool isAbortSignalSet() const { return m_abortSignal.is_set(); }

    // Returns an error code, or 0. filterID is set to the filter whose context ended the job.
    int32_t getStatus(CClassID* filterID = nullptr) const;
    CEDLWString getErrorMessage() const;
    void rethrowError() const;

private:
    struct Entry {
        CClassID filterID;
        shared_ptr<IFilterContext> context;
    };
    enum class Next { goOn, end };
    Next step(size_t& index, int32_t& result, std::vector<Entry>& finished);

    const shared_ptr<ISession> m_session;
    platform::named_signal m_abortSignal;
    std::atomic<bool> m_abortRequested{false};
    std::vector<Entry> m_active;

    // These members tell how the job ended.
    Entry m_last;
    int32_t m_status = 0;
    bool m_hasError = false; // When this is set, m_error counts instead of m_status.
    CEDLError m_error;
    std::exception_ptr m_foreignError; // A caller's stream may throw anything.
};

} // namespace DIZ

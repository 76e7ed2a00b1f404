// A job runs the contexts of its filters in turn, a step at a time, and delivers the session's messages between steps.
#pragma once

#include "controller/edlerror.h"
#include "controller/edlobject.h"
#include "platform/signal.h"

#include <atomic>
#include <vector>

namespace DIZ {

class ISession;

class IRunnable : public virtual IEDLObject {
public:
    static constexpr int32_t stepFinished = 0, stepFailed = -1;

    // Takes one step. Any other result than these two means that there is more to do.
    virtual int32_t run() = 0;
};

// What a filter does for one job.
class IFilterContext : public virtual IEDLObject {
public:
    virtual shared_ptr<IRunnable> getRunnable() = 0;
    virtual bool prepare() { return true; }
    // Told the result of the run in which the context finished, or -1 when the job fails.
    virtual bool finish(int32_t result) = 0;
    // Why a step failed.
    virtual int32_t getErrorCode() = 0;
    virtual CEDLWString getErrorMessage() = 0;
    // Throws the error that the context keeps, if there is one.
    virtual void rethrowError() {}
};

// Run by one thread at a time; any thread may abort it. It also stops when the signal platform::abort_job_signal,
// opened with the job, is set.
class CJob : public IRCObject {
public:
    explicit CJob(const shared_ptr<ISession>& session);
    ~CJob() override;

    // Contexts take their steps in this order.
    void addContext(const CClassID& filterID, const shared_ptr<IFilterContext>& context);

    // To the end; false when it fails.
    bool execute() { return run(0) != IRunnable::stepFailed; }
    // One pass more than maxPasses, or until all is done with 0. The result of the last step, -1 for a failure.
    int32_t run(uint32_t maxPasses);
    void abort() { m_abortRequested = true; }

    // An error's number, or 0. The filter is the one whose context ended the job.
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

    // How it ended.
    Entry m_last;
    int32_t m_status = 0;
    bool m_hasError = false; // m_error counts, not m_status
    CEDLError m_error;
};

} // namespace DIZ

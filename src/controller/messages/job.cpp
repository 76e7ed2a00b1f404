/*
 * Runs filter contexts in turn until all have finished, one fails or the job is stopped. run makes
 * passes over m_active; step runs the context at the index, then advances the index or moves the
 * entry to the finished list. What ended the job stays in the members from which getStatus,
 * getErrorMessage and rethrowError answer.
 */
#include "controller/messages/job.h"

#include "controller/isession.h"
#include "controller/messages/messagehandler.h"
#include "controller/streams/tempstore.h"

#include <new>

namespace DIZ {

CJob::CJob(const shared_ptr<ISession>& session) : m_session(session) {
    m_abortSignal.open(platform::abort_job_signal); // If there is none, the signal is never set.
}
CJob::~CJob() = default;

void CJob::addContext(const CClassID& filterID, const shared_ptr<IFilterContext>& context) {
    m_active.push_back({filterID, context});
}

int32_t CJob::run(uint32_t maxPasses) {
    // This stays in place when there are no contexts, so an empty job counts as failed.
    int32_t result = IRunnable::stepFailed;
    std::vector<Entry> finished;
    Next next = Next::goOn;
    // With maxPasses 1, passes 0 and 1 run and pass 2 doesn't; 0 lifts the limit.
    for (uint32_t pass = 0; next == Next::goOn && !m_active.empty() && !(maxPasses && pass > maxPasses); ++pass)
        for (size_t i = 0; i < m_active.size() && next == Next::goOn;)
            next = step(i, result, finished);

    // A context that finished early in this run still hears -1 if a later one fails.
    for (const Entry& entry : finished)
        entry.context->finish(result);
    if (result == IRunnable::stepFailed)
        for (const Entry& entry : m_active)
            entry.context->finish(result);
    return result;
}

// Advances the index, or moves the entry to those that have finished.
CJob::Next CJob::step(size_t& index, int32_t& result, std::vector<Entry>& finished) {
    Entry entry = m_active[index];
    result = IRunnable::stepFailed;
    shared_ptr<IRunnable> runnable = entry.context->getRunnable();
    if (!runnable)
        return Next::end;
    // The signal is read before the step but obeyed after it. One step is still taken, and a
    // result such as 7 leaves the job ready to run again.
    bool stopAfterwards = m_abortSignal.is_set();
    if (m_abortRequested) {
        m_status = errAborted;
        return Next::end;
    }

    int32_t stepResult;
    try {
        stepResult = runnable->run();
        // Delivery is inside the try, so an exception that leaves it ends the job like one from
        // the step.
        if (auto messages = m_session->getMessageHandler())
            messages->processMessages();
    } catch (const CEDLError& error) {
        m_hasError = true;
        m_error = error;
        m_last = entry;
        return Next::end;
    } catch (const std::bad_alloc&) {
        m_status = errOutOfMemory;
        m_hasError = true;
        m_error = CEDLError(errOutOfMemory, "controller/job", __LINE__);
        m_last = entry;
        return Next::end;
    } catch (...) {
        m_status = errUndefined;
        m_foreignError = std::current_exception();
        m_last = entry;
        return Next::end;
    }

    result = stepResult;
    if (stopAfterwards) {
        m_last = entry;
        return Next::end;
    }
    if (result == IRunnable::stepFailed) {
        m_last = entry;
        m_status = entry.context->getErrorCode();
        return Next::end;
    }
    if (result == IRunnable::stepFinished) {
        finished.push_back(entry);
        // The next context slides into this index, so the index must not advance.
        m_active.erase(m_active.begin() + ptrdiff_t(index));
    } else {
        ++index;
    }
    return Next::goOn;
}

int32_t CJob::getStatus(CClassID* filterID) const {
    if (filterID)
        *filterID = m_last.filterID;
    return m_hasError ? m_error.getErrorCode() : m_status;
}

// A foreign exception has no text here, so the message then comes from the context that was
// running.
CEDLWString CJob::getErrorMessage() const {
    if (m_hasError)
        return m_error.getFormattedMessage(getDIZErrorMessage(m_error.getErrorCode()));
    return m_last.context ? m_last.context->getErrorMessage() : u"No error";
}

void CJob::rethrowError() const {
    if (m_hasError)
        throw m_error;
    if (m_foreignError)
        std::rethrow_exception(m_foreignError);
    if (m_last.context)
        m_last.context->rethrowError();
}

} // namespace DIZ

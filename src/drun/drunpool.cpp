/*
 * Lends decompression jobs, at most one for each processor at a time, and starts a new one only
 * when none is idle. Each take needs one giveBack, or its place stays occupied.
 */
#include "drun/drunpool.h"

#include <algorithm>
#include <thread>

namespace DIZ {

shared_ptr<CDecompressionJob> CDrunPool::take(const shared_ptr<ISession>& session) {
    static const unsigned most = std::max(1u, std::thread::hardware_concurrency());
    std::unique_lock lock(m_lock);
    m_returned.wait(lock, [this] { return m_lent < most; });
    // The place is counted before the lock is released, so slow starts can't exceed the limit.
    ++m_lent;
    if (!m_idle.empty()) {
        shared_ptr<CDecompressionJob> instance = m_idle.back();
        m_idle.pop_back();
        return instance;
    }
    lock.unlock();
    try {
        return CDecompressionJob::beginDecompressionJob(session);
    } catch (...) {
        // Null frees the place without adding an idle job.
        giveBack(nullptr);
        throw;
    }
}

void CDrunPool::giveBack(const shared_ptr<CDecompressionJob>& instance) {
    {
        std::lock_guard lock(m_lock);
        --m_lent;
        if (instance)
            m_idle.push_back(instance);
    }
    m_returned.notify_one();
}

void CDrunPool::clear() {
    // Declared before the lock, so the jobs are released after it is unlocked.
    std::vector<shared_ptr<CDecompressionJob>> dead;
    std::lock_guard lock(m_lock);
    dead.swap(m_idle);
}

} // namespace DIZ

// A pool keeps jobs ready, because starting an engine instance takes longer than most of what it is asked to do.
#pragma once

#include "controller/isession.h"
#include "platform/memory.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace DIZ {

// A pool lends at most as many jobs as the machine has processors, or fewer where addresses are short; a further
// borrower waits. A borrower must therefore not borrow from the same pool again.
template<class Job> class CDrunPool {
public:
    using Begin = shared_ptr<Job> (*)(const shared_ptr<ISession>& session);
    CDrunPool(const shared_ptr<ISession>& session, Begin begin) : m_session(session), m_begin(begin) {}

    // Calls the function with a job that nobody else has meanwhile. When the function throws, the job isn't used again.
    template<class F> auto use(F&& function) {
        CLoan loan(*this);
        if (!loan.job)
            loan.job = m_begin(m_session);
        return function(*loan.job);
    }

    // Ends the jobs that aren't lent.
    void clear() {
        std::vector<shared_ptr<Job>> dead;
        std::lock_guard lock(m_lock);
        dead.swap(m_idle);
    }

private:
    struct CLoan {
        explicit CLoan(CDrunPool& pool) : pool(pool), job(pool.take()) {}
        ~CLoan() { pool.giveBack(std::uncaught_exceptions() == exceptions ? job : nullptr); }
        CDrunPool& pool;
        shared_ptr<Job> job;
        const int exceptions = std::uncaught_exceptions();
    };

    // Waits for a free place. The result is null when the borrower has to start the job for it.
    shared_ptr<Job> take() {
        static const unsigned most = std::clamp(std::thread::hardware_concurrency(), 1u, platform::threads_with_room());
        std::unique_lock lock(m_lock);
        m_returned.wait(lock, [this] { return m_lent < most; });
        ++m_lent;
        if (m_idle.empty())
            return nullptr;
        shared_ptr<Job> job = std::move(m_idle.back());
        m_idle.pop_back();
        return job;
    }

    void giveBack(const shared_ptr<Job>& job) {
        {
            std::lock_guard lock(m_lock);
            --m_lent;
            if (job)
                m_idle.push_back(job);
        }
        m_returned.notify_one();
    }

    const shared_ptr<ISession> m_session;
    const Begin m_begin;

    std::mutex m_lock; // It guards the members below.
    std::condition_variable m_returned;
    std::vector<shared_ptr<Job>> m_idle;
    unsigned m_lent = 0;
};

// Jobs that have finished with their documents wait here for the next ones.
template<class Job> class CIdleJobs {
public:
    // The result is null when none of them fits.
    template<class F> Job take(F&& fits) {
        const std::lock_guard lock(m_lock);
        const auto found = std::find_if(m_jobs.rbegin(), m_jobs.rend(), fits);
        if (found == m_jobs.rend())
            return nullptr;
        Job job = std::move(*found);
        m_jobs.erase(std::next(found).base());
        return job;
    }

    // A large document leaves an engine that isn't worth keeping.
    void keep(Job job) {
        constexpr uint64_t mostMemory = uint64_t(16) << 20;
        if (job->getEngineMemory() > mostMemory)
            return;
        const std::lock_guard lock(m_lock);
        if (m_jobs.size() < mostJobs())
            m_jobs.push_back(std::move(job));
    }

    void clear() {
        std::vector<Job> dead;
        const std::lock_guard lock(m_lock);
        dead.swap(m_jobs);
    }

private:
    // About so many short documents are read at the same time. Each waiting engine takes 4 to 5 MB, and reserves
    // addresses, which pages need where they are short.
    static size_t mostJobs() {
        static const unsigned most = std::clamp(std::thread::hardware_concurrency(), 4U, 16U);
        return platform::address_space_limit() == UINT64_MAX ? most : 1;
    }

    std::mutex m_lock; // It guards the jobs.
    std::vector<Job> m_jobs;
};

} // namespace DIZ

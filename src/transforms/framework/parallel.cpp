/*
 * Hands out piece numbers under a lock and runs the pieces outside it, so that threads hold each
 * other up only while they take or finish one. One shared work item is queued several times in the
 * pool, and the caller runs it too, then waits until no piece is running. Errors are kept in the
 * item and thrown again only in the caller's thread.
 */
#include "transforms/framework/parallel.h"

#include "controller/losses.h"
#include "controller/messages/threadpool.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Every thread that runs it takes pieces until none is left. One that starts after the caller has returned finds none.
class CSharedWork : public ITPWorkItem {
public:
    CSharedWork(size_t count, const std::function<void(size_t)>& work) : m_work(work), m_count(count) {}

    void run() override {
        const CLossScope scope(m_losses);
        std::unique_lock lock(m_lock);
        while (m_next < m_count && !m_error) {
            const size_t piece = m_next++;
            ++m_running;
            lock.unlock();
            const std::exception_ptr error = tryPiece(piece);
            lock.lock();
            // Pieces can fail out of order. If piece 5 fails first and piece 3, already running,
            // fails later, the error of piece 3 takes its place.
            if (error && (!m_error || piece < m_failedPiece)) {
                m_error = error;
                m_failedPiece = piece;
            }
            --m_running;
        }
        m_idle.notify_all();
    }

    void finish() {
        run();
        std::unique_lock lock(m_lock);
        m_idle.wait(lock, [this] { return m_running == 0; });
        if (m_error)
            std::rethrow_exception(m_error);
    }

private:
    std::exception_ptr tryPiece(size_t piece) const {
        try {
            m_work(piece);
            return nullptr;
        } catch (...) {
            return std::current_exception();
        }
    }

    const std::function<void(size_t)>& m_work;
    // This is read in the thread that creates the item, so the helpers' losses go to the caller's
    // report.
    CLossReport* const m_losses = CLossScope::getCurrent();
    const size_t m_count;

    std::mutex m_lock; // guards what follows
    std::condition_variable m_idle;
    size_t m_next = 0, m_running = 0, m_failedPiece = 0;
    std::exception_ptr m_error;
};

} // namespace

void runInParallel(size_t count, const std::function<void(size_t)>& work, bool useThreadPool) {
    const shared_ptr<CSharedWork> shared = new CRCObjectSingle<CSharedWork>(count, work);
    // The caller counts as one of the threads: 10 pieces and a limit of 4 make 3 helpers.
    if (const shared_ptr<IThreadPool> pool = useThreadPool && count > 1 ? CThreadPool::getInstance() : nullptr)
        for (size_t helpers = std::min(count, size_t(pool->getThreadLimit())); helpers > 1; --helpers)
            pool->addWorkItem(shared, true);
    shared->finish();
}

} // namespace DrunVexa

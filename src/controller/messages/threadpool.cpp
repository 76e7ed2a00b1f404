#include "controller/messages/threadpool.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "platform/memory.h"
#include "platform/thread.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <vector>

namespace DIZ {

namespace {

class CPool : public IThreadPool {
public:
    explicit CPool(int32_t limit) : m_threadLimit(limit) {
        if (limit <= 0)
            throwError(errPanic);
    }
    ~CPool() override {
        {
            std::lock_guard lock(m_lock);
            m_stop = true;
        }
        m_wake.notify_all();
        for (platform::thread& worker : m_workers)
            worker.join();
    }

    void addWorkItem(const shared_ptr<ITPWorkItem>& item, bool atFront) override {
        if (!item)
            throwError(errBadArguments);
        std::lock_guard lock(m_lock);
        if (atFront)
            m_queue.push_front(item);
        else
            m_queue.push_back(item);
        if (m_idle < m_queue.size() && m_workers.size() < size_t(m_threadLimit))
            startWorkerLocked();
        m_wake.notify_one();
    }
    int32_t getThreadCount() override {
        std::lock_guard lock(m_lock);
        return int32_t(m_workers.size());
    }
    int32_t getThreadLimit() override { return m_threadLimit; }

private:
    void startWorkerLocked() {
        platform::thread worker;
        if (worker.start([this] { work(); }, "vexa worker"))
            m_workers.push_back(std::move(worker));
        else if (m_workers.empty()) // Otherwise the others do the work.
            throwError(errUndefined);
    }

    // Each worker runs this. It returns when the pool ends and nothing is queued any more.
    void work() {
        platform::prefer_large_heap_pages(); // Most items read or change a document's pages.
        std::unique_lock lock(m_lock);
        for (;;) {
            ++m_idle;
            m_wake.wait(lock, [this] { return m_stop || !m_queue.empty(); });
            --m_idle;
            if (m_queue.empty())
                return;
            shared_ptr<ITPWorkItem> item = std::move(m_queue.front());
            m_queue.pop_front();
            lock.unlock();
            run(*item);
            item.reset();
            lock.lock();
        }
    }

    static void run(ITPWorkItem& item) {
        const char* function = "DIZ::CTPWorkerThread::threadLoop";
        try {
            item.run();
        } catch (const std::exception& error) {
            dizDebugMessagef(function, "Exception thrown by work item!: %s\n", error.what());
        } catch (...) {
            dizDebugMessage(function, "Unhandled exception thrown by work item!\n");
        }
    }

    const int32_t m_threadLimit;
    std::mutex m_lock; // It guards the members below.
    std::condition_variable m_wake;
    std::deque<shared_ptr<ITPWorkItem>> m_queue;
    std::vector<platform::thread> m_workers;
    size_t m_idle = 0; // This many workers wait for an item.
    bool m_stop = false;
};

std::mutex instanceLock;
shared_ptr<IThreadPool> instance;

int32_t defaultLimit() {
    int32_t limit = 0;
    if (!dizGetEnvInt("VEXA_THREADPOOL_NUM_THREADS", limit) || limit <= 0)
        return int32_t(std::min(uint32_t(dizGetProcessorCount()), platform::threads_with_room()));
    std::printf("Using %d threads in thread pool\n", limit);
    return limit;
}

} // namespace

shared_ptr<IThreadPool> CThreadPool::create(int32_t limit) {
    return new CRCObjectSingle<CPool>(limit ? limit : defaultLimit());
}

void CThreadPool::initInstance() {
    std::lock_guard lock(instanceLock);
    if (instance)
        throwError(errPanic);
    instance = create(0);
}

shared_ptr<IThreadPool> CThreadPool::getInstance() {
    std::lock_guard lock(instanceLock);
    if (!instance)
        throwError(errUndefined);
    return instance;
}

void CThreadPool::releaseInstance() {
    shared_ptr<IThreadPool> last; // Its destructor waits for work items, which may ask for the pool.
    std::lock_guard lock(instanceLock);
    last.swap(instance);
}

} // namespace DIZ

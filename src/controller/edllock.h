// Locks, and the guard that holds the first.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

namespace DIZ {

using CEDLCriticalSection = std::recursive_mutex;
using CEDLLock = std::lock_guard<CEDLCriticalSection>;

// For classes made with and without a lock.
struct CEDLNoLock {
    void lock() {}
    void unlock() {}
};

// Four bytes, for objects that exist by the million. Its owner must not take it again.
class CEDLSmallLock {
public:
    void lock() {
        uint32_t state = unheld;
        if (!m_state.compare_exchange_strong(state, held, std::memory_order_acquire, std::memory_order_relaxed))
            wait();
    }
    void unlock() {
        if (m_state.exchange(unheld, std::memory_order_release) == contended)
            m_state.notify_one();
    }

private:
    enum : uint32_t { unheld, held, contended };
    [[gnu::noinline, gnu::cold]] void wait() {
        while (m_state.exchange(contended, std::memory_order_acquire) != unheld)
            m_state.wait(contended, std::memory_order_relaxed);
    }

    std::atomic<uint32_t> m_state{unheld};
};

} // namespace DIZ

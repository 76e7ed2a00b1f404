// The SDK's locks, and the guard that holds a critical section.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

namespace DIZ {

using CEDLCriticalSection = std::recursive_mutex;
using CEDLLock = std::lock_guard<CEDLCriticalSection>;

// Templates that exist with and without locking take this as their lock in the second case.
struct CEDLNoLock {
    void lock() {}
    void unlock() {}
};

// This lock takes only four bytes, for objects that exist by the million. It isn't recursive.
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

// Threads with stacks of a chosen size.
#pragma once

#include <cstddef>
#include <functional>
#include <pthread.h>
#include <utility>

namespace platform {

// A thread with a stack of a chosen size. The destructor joins it.
class thread {
public:
    thread() = default;
    thread(thread&& other) noexcept : m_handle(other.m_handle), m_running(std::exchange(other.m_running, false)) {}
    ~thread() { join(); }

    // Returns false when the system can't start another thread. A stack_size of 0 means 8 MiB, used as needed. The
    // name, of at most 15 characters, shows in debuggers. An exception that leaves the routine ends the process.
    bool start(std::function<void()> routine, const char* name = nullptr, size_t stack_size = 0);
    void join();

private:
    pthread_t m_handle{};
    bool m_running = false;
};

// Returns how many processors this process may use, at least 1.
int processor_count();

} // namespace platform

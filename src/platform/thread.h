// Threads, and the pool that runs the engine's work items.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <pthread.h>
#include <utility>

namespace platform {

// Joined at the latest by the destructor.
class thread {
public:
    thread() = default;
    thread(thread&& other) noexcept : m_handle(other.m_handle), m_running(std::exchange(other.m_running, false)) {}
    thread& operator=(thread&& other) noexcept;
    ~thread() { join(); }

    // False when the system can't start one more. stack_size 0 takes the default (8 MiB, used as needed). The name, at
    // most 15 characters, shows in debuggers. An exception that leaves the routine ends the process.
    bool start(std::function<void()> routine, const char* name = nullptr, size_t stack_size = 0);
    void join();

private:
    pthread_t m_handle{};
    bool m_running = false;
};

// The system's number of the calling thread, never 0.
uint32_t current_thread_id();
// Processors that this process may use, at least 1.
int processor_count();

// Runs the routine soon on a thread of the pool. Items may run long and wait for each other: each that finds no idle
// thread gets a new one. False when the system refuses a thread; the item then doesn't run.
bool queue_work(void (*routine)(void*), void* argument);

} // namespace platform

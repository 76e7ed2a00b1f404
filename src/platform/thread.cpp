/*
 * Starts and joins POSIX threads, and counts the processors that are usable. The routine and its
 * name travel in a heap record, which belongs to the new thread once pthread_create has succeeded
 * and is freed there when the routine returns.
 */
#include "platform/thread.h"

#include <algorithm>
#include <memory>
#include <sched.h>
#include <unistd.h>

namespace platform {

namespace {

struct start_record {
    std::function<void()> routine;
    const char* name;
};

void* run_thread(void* argument) noexcept {
    std::unique_ptr<start_record> start(static_cast<start_record*>(argument));
    if (start->name)
        pthread_setname_np(pthread_self(), start->name);
    start->routine();
    return nullptr;
}

} // namespace

bool thread::start(std::function<void()> routine, const char* name, size_t stack_size) {
    // The object has room for one handle, so a thread that it still runs is waited for first.
    join();
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, stack_size ? stack_size : size_t{8} << 20);
    auto start = std::make_unique<start_record>(start_record{std::move(routine), name});
    m_running = pthread_create(&m_handle, &attributes, run_thread, start.get()) == 0;
    pthread_attr_destroy(&attributes);
    if (m_running)
        static_cast<void>(start.release()); // the thread's now
    return m_running;
}

void thread::join() {
    // The flag is cleared along with the test, so a second join, or the destructor's, does
    // nothing.
    if (std::exchange(m_running, false))
        pthread_join(m_handle, nullptr);
}

int processor_count() {
    cpu_set_t usable;
    if (sched_getaffinity(0, sizeof usable, &usable) == 0)
        return std::max(CPU_COUNT(&usable), 1);
    return std::max(static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)), 1);
}

} // namespace platform

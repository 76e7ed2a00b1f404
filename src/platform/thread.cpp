#include "platform/thread.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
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

bool start_thread(pthread_t& handle, std::function<void()> routine, const char* name, size_t stack_size,
                  bool detached) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, stack_size ? stack_size : size_t{8} << 20);
    if (detached)
        pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    auto start = std::make_unique<start_record>(start_record{std::move(routine), name});
    const bool started = pthread_create(&handle, &attributes, run_thread, start.get()) == 0;
    pthread_attr_destroy(&attributes);
    if (started)
        static_cast<void>(start.release()); // the thread's now
    return started;
}

struct work_item {
    void (*routine)(void*);
    void* argument;
};

// Never destroyed: its threads live until the process ends.
struct work_pool {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<work_item> items;
    size_t idle = 0; // threads in wait(), those already promised an item of the list included

    void run() {
        std::unique_lock lock(mutex);
        for (;;) {
            while (items.empty()) {
                ++idle;
                changed.wait(lock);
                --idle;
            }
            const work_item item = items.front();
            items.pop_front();
            lock.unlock();
            item.routine(item.argument);
            lock.lock();
        }
    }
};

work_pool& get_work_pool() {
    static work_pool& pool = *new work_pool;
    return pool;
}

} // namespace

bool thread::start(std::function<void()> routine, const char* name, size_t stack_size) {
    join();
    m_running = start_thread(m_handle, std::move(routine), name, stack_size, false);
    return m_running;
}

void thread::join() {
    if (std::exchange(m_running, false))
        pthread_join(m_handle, nullptr);
}

int processor_count() {
    cpu_set_t usable;
    if (sched_getaffinity(0, sizeof usable, &usable) == 0)
        return std::max(CPU_COUNT(&usable), 1);
    return std::max(static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)), 1);
}

bool queue_work(void (*routine)(void*), void* argument) {
    work_pool& pool = get_work_pool();
    std::lock_guard lock(pool.mutex);
    pool.items.push_back({routine, argument});
    if (pool.items.size() <= pool.idle) {
        pool.changed.notify_one();
        return true;
    }
    pthread_t handle;
    if (start_thread(
            handle, [&pool] { pool.run(); }, "vexa-work", 0, true))
        return true;
    pool.items.pop_back();
    return false;
}

} // namespace platform

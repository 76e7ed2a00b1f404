// What threads wait for: events, semaphores, messages. Waits count milliseconds; wait_forever sets no limit.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

namespace platform {

constexpr uint32_t wait_forever = 0xffffffff;

class event {
public:
    // Manual reset: stays set for everybody until reset(). Otherwise each set() lets one waiter through.
    explicit event(bool manual_reset, bool set = false) : m_set(set), m_manual_reset(manual_reset) {}
    event(const event&) = delete;
    event& operator=(const event&) = delete;

    void set();
    void reset();
    // False when the time is over.
    bool wait(uint32_t milliseconds = wait_forever);
    bool is_set() const;

private:
    friend void wait_all(event* const* events, int count);
    void mark_set();

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_set;
    const bool m_manual_reset;
};

// Waits for one of the events and returns its index, the lowest when several are set.
int wait_any(event* const* events, int count);
// Waits until all are set at once.
void wait_all(event* const* events, int count);

class semaphore {
public:
    explicit semaphore(uint32_t count = 0) : m_count(count) {}
    semaphore(const semaphore&) = delete;
    semaphore& operator=(const semaphore&) = delete;

    void release(uint32_t count = 1);
    bool wait(uint32_t milliseconds = wait_forever);

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    uint32_t m_count;
};

// Messages for one thread, in order.
class message_queue {
public:
    struct message {
        uint32_t word = 0;
        void* parameter = nullptr;
    };

    void post(uint32_t word, void* parameter);
    message get();

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<message> m_messages;
};

} // namespace platform

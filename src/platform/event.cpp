#include "platform/event.h"

#include <atomic>
#include <chrono>

namespace platform {

namespace {

// Threads that wait for several events sleep here; set() wakes them only when there are any.
struct {
    std::mutex mutex;
    std::condition_variable changed;
    std::atomic<int> waiting{0};
} crowd;

template<class Ready>
bool wait_until(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, uint32_t milliseconds,
                Ready ready) {
    if (milliseconds != wait_forever)
        return changed.wait_for(lock, std::chrono::milliseconds(milliseconds), ready);
    changed.wait(lock, ready);
    return true;
}

template<class Ready> void wait_in_crowd(Ready ready) {
    std::unique_lock lock(crowd.mutex);
    // Counted before the events are looked at, while set() changes its event before it looks at the count: whichever
    // comes second to the event's lock sees the other.
    ++crowd.waiting;
    crowd.changed.wait(lock, ready);
    --crowd.waiting;
}

} // namespace

void event::mark_set() {
    std::lock_guard lock(m_mutex);
    m_set = true;
    // Under the lock: a waiter may destroy the event as soon as it is through.
    if (m_manual_reset)
        m_changed.notify_all();
    else
        m_changed.notify_one();
}

void event::set() {
    mark_set();
    if (crowd.waiting > 0) {
        std::lock_guard lock(crowd.mutex);
        crowd.changed.notify_all();
    }
}

void event::reset() {
    std::lock_guard lock(m_mutex);
    m_set = false;
}

bool event::wait(uint32_t milliseconds) {
    std::unique_lock lock(m_mutex);
    if (!wait_until(m_changed, lock, milliseconds, [this] { return m_set; }))
        return false;
    m_set = m_manual_reset;
    return true;
}

bool event::is_set() const {
    std::lock_guard lock(m_mutex);
    return m_set;
}

int wait_any(event* const* events, int count) {
    int found = -1;
    wait_in_crowd([&] {
        for (int i = 0; i < count; ++i)
            if (events[i]->wait(0)) {
                found = i;
                return true;
            }
        return false;
    });
    return found;
}

void wait_all(event* const* events, int count) {
    wait_in_crowd([&] {
        for (int i = 0; i < count; ++i)
            if (!events[i]->is_set())
                return false;
        for (int i = 0; i < count; ++i)
            if (!events[i]->wait(0)) {
                // Another thread took it in between: give back what was taken so far. The crowd's lock is held here.
                while (i-- > 0)
                    events[i]->mark_set();
                crowd.changed.notify_all();
                return false;
            }
        return true;
    });
}

void semaphore::release(uint32_t count) {
    std::lock_guard lock(m_mutex);
    m_count += count;
    if (count == 1)
        m_changed.notify_one();
    else
        m_changed.notify_all();
}

bool semaphore::wait(uint32_t milliseconds) {
    std::unique_lock lock(m_mutex);
    if (!wait_until(m_changed, lock, milliseconds, [this] { return m_count > 0; }))
        return false;
    --m_count;
    return true;
}

void message_queue::post(uint32_t word, void* parameter) {
    std::lock_guard lock(m_mutex);
    m_messages.push_back({word, parameter});
    m_changed.notify_one();
}

message_queue::message message_queue::get() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return !m_messages.empty(); });
    const message next = m_messages.front();
    m_messages.pop_front();
    return next;
}

} // namespace platform

// Locks. They satisfy the standard's requirements: std::lock_guard, std::unique_lock and std::shared_lock take them.
#pragma once

#include <pthread.h>

namespace platform {

// The thread that holds it may enter again, and leaves as often.
class critical_section {
public:
    critical_section();
    ~critical_section() { pthread_mutex_destroy(&m_mutex); }
    critical_section(const critical_section&) = delete;
    critical_section& operator=(const critical_section&) = delete;

    void lock() { pthread_mutex_lock(&m_mutex); }
    bool try_lock() { return pthread_mutex_trylock(&m_mutex) == 0; }
    void unlock() { pthread_mutex_unlock(&m_mutex); }

private:
    pthread_mutex_t m_mutex;
};

// Many readers or one writer; a waiting writer holds back new readers. Not re-entrant in either role.
class reader_writer_lock {
public:
    reader_writer_lock();
    ~reader_writer_lock() { pthread_rwlock_destroy(&m_lock); }
    reader_writer_lock(const reader_writer_lock&) = delete;
    reader_writer_lock& operator=(const reader_writer_lock&) = delete;

    void lock() { pthread_rwlock_wrlock(&m_lock); }
    bool try_lock() { return pthread_rwlock_trywrlock(&m_lock) == 0; }
    void unlock() { pthread_rwlock_unlock(&m_lock); }
    void lock_shared() { pthread_rwlock_rdlock(&m_lock); }
    bool try_lock_shared() { return pthread_rwlock_tryrdlock(&m_lock) == 0; }
    void unlock_shared() { pthread_rwlock_unlock(&m_lock); }

private:
    pthread_rwlock_t m_lock;
};

} // namespace platform

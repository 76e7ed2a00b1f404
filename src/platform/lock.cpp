#include "platform/lock.h"

namespace platform {

critical_section::critical_section() {
    pthread_mutexattr_t kind;
    pthread_mutexattr_init(&kind);
    pthread_mutexattr_settype(&kind, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&m_mutex, &kind);
    pthread_mutexattr_destroy(&kind);
}

reader_writer_lock::reader_writer_lock() {
    pthread_rwlockattr_t kind;
    pthread_rwlockattr_init(&kind);
    // The default lets a stream of readers starve the writer.
    pthread_rwlockattr_setkind_np(&kind, PTHREAD_RWLOCK_PREFER_WRITER_NONRECURSIVE_NP);
    pthread_rwlock_init(&m_lock, &kind);
    pthread_rwlockattr_destroy(&kind);
}

} // namespace platform

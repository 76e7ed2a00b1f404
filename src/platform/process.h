// What concerns the process as a whole: its standard streams, and work in a copy of it, for libraries that damaged
// input can crash.
#pragma once

#include "platform/memory.h"

#include <cstdint>
#include <functional>
#include <utility>

namespace platform {

// Programs call this before they open anything. Daemons may start them without standard streams. The next files would
// then get the numbers of those, and the program's messages would be written into them.
void occupy_standard_streams();

// Zeroed memory that copies of the process share with it.
class shared_memory {
public:
    shared_memory() = default;
    // The memory is null when the system has no room for it.
    explicit shared_memory(size_t size);
    shared_memory(shared_memory&& other) noexcept
        : m_start(std::exchange(other.m_start, nullptr)), m_size(other.m_size) {}
    shared_memory& operator=(shared_memory&& other) noexcept {
        std::swap(m_start, other.m_start);
        std::swap(m_size, other.m_size);
        return *this;
    }
    ~shared_memory() {
        if (m_start)
            release_memory(m_start, m_size);
    }

    uint8_t* get() const { return m_start; }

private:
    uint8_t* m_start = nullptr;
    size_t m_size = 0;
};

// Runs the work in a copy of the process, waits for its end and returns its result. A crash of the copy counts as
// false. The copy sees all memory as it is now, but only what it writes to shared memory is seen here. It has no other
// threads, so the work must not wait for any, and it must not move the position of an open file, which both have in
// common. Where the system can't start another process, the work is done in this one.
//
// While it waits it asks `should_stop` several times a second, and ends the copy once that returns true. The result is
// then false, unless the work was just done.
bool run_apart(const std::function<bool()>& work, const std::function<bool()>& should_stop = nullptr);

} // namespace platform

// Identifiers that no two objects of a process share.
#pragma once

#include <atomic>
#include <cstdint>

namespace DIZ {

// Returns 1, 2, 3 and so on, across all threads. 0 stands for no object. Whoever needs many takes `count` at once, of
// which this is the first.
inline uint64_t dizNewUniqueID(uint64_t count = 1) {
    static constinit std::atomic<uint64_t> last{0};
    return last.fetch_add(count, std::memory_order_relaxed) + 1;
}

} // namespace DIZ

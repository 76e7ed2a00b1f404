// Tells whether Little CMS was refused memory. It fails in the same way with a damaged profile and when it lacks
// memory, or goes on without a table and gives other colours.
#pragma once

#include <cstdint>

namespace platform {

// Looks at the calls that its thread makes while it lives.
class lcms_memory_watch {
public:
    lcms_memory_watch();
    bool was_refused() const;
    // Throws std::bad_alloc if memory was refused, so that nobody remembers what the library made, or failed to make.
    void throw_if_refused() const;

private:
    uint32_t m_before;
};

} // namespace platform

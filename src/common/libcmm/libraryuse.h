// Making profiles with Little CMS.
#pragma once

#include "common/libcmm/lcmsprofile.h"
#include "controller/edlerror.h"
#include "platform/lcmsmemory.h"

namespace DIZ {

// Has the library to itself, and tells a lack of memory from other failures.
class CLibraryUse {
public:
    void checkMade(bool made) const {
        if (m_memory.was_refused())
            throwError(errOutOfMemory);
        if (!made)
            throwError(errUndefined);
    }

private:
    const CEDLLock m_lock{lcmsGlobalLock()};
    const platform::lcms_memory_watch m_memory;
};

} // namespace DIZ

// A lock that its owner may take again, and the guard that holds it.
#pragma once

#include <mutex>

namespace DIZ {

using CEDLCriticalSection = std::recursive_mutex;
using CEDLLock = std::lock_guard<CEDLCriticalSection>;

} // namespace DIZ

// Spreads pieces of work over the process's thread pool.
#pragma once

#include <cstddef>
#include <functional>

namespace DrunVexa {

// Calls work(0) to work(count - 1) and returns when all are done. The caller works, too, so it may itself be one of the
// pool's threads. After a failure no further piece is begun, and the error of the first that failed is thrown.
void runInParallel(size_t count, const std::function<void(size_t)>& work, bool useThreadPool = true);

} // namespace DrunVexa

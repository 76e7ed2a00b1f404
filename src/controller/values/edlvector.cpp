/*
 * Raises the vector's errors; a failed allocation counts as bad access unless the platform reports
 * a shortage.
 */
#include "controller/values/edlvector.h"

#include "controller/edlerror.h"
#include "platform/memory.h"

namespace DIZ {

void throwVectorAccessError() { throwError(errVectorAccess); }

void throwVectorMemoryError() {
    if (platform::refused_for_shortage())
        throw std::bad_alloc();
    throwVectorAccessError();
}

} // namespace DIZ

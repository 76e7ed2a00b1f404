#include "controller/values/edlvector.h"

#include "controller/edlerror.h"
#include "platform/memory.h"

#include <cerrno>

namespace DIZ {

void throwVectorAccessError() {
    // A vector that got no memory comes here, too, right after its allocation has failed and left this number. It must
    // not pass for a wrong index, which is a document's fault.
    if (std::exchange(errno, 0) == ENOMEM && platform::refused_for_shortage())
        throw std::bad_alloc();
    throwError(errVectorAccess);
}

} // namespace DIZ

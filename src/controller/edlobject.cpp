/*
 * Hashes an object's content from state 0 and throws when hash() fails.
 */
#include "controller/edlobject.h"

#include "controller/edlerror.h"

namespace DIZ {

uint64_t IDOMHashable::hashOrThrow() {
    uint64_t state = 0;
    if (!hash(state))
        throwError(errGeneral, "Hashing failure");
    return state;
}

} // namespace DIZ

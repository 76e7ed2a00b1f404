/*
 * Copies a process environment variable into a string that the caller owns.
 */
#include "platform/environment.h"

#include <cstdlib>

namespace platform {

std::optional<std::string> environment(const char* name) {
    const char* value = std::getenv(name);
    if (!value)
        return std::nullopt;
    return value;
}

} // namespace platform

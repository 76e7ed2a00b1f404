// Settings from the process environment.
#pragma once

#include <optional>
#include <string>

namespace platform {

// Returns the variable's text, or nothing when it is not set.
std::optional<std::string> environment(const char* name);

} // namespace platform

// Settings from the process environment.
#pragma once

#include <optional>
#include <string>

namespace platform {

// The variable's text; nothing when it is not set.
std::optional<std::string> environment(const char* name);

} // namespace platform

#include "drunvexa/pcl5in/basics.h"

#include "controller/hostservices.h"

#include <charconv>

namespace DrunVexa::pcl5 {

std::optional<int32_t> parseInteger(std::string_view text) {
    int32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return value;
}

uint32_t readEnvironmentCount(const char* name, uint32_t fallback) {
    const int32_t count = parseInteger(DIZ::dizGetEnv(name)).value_or(-1);
    return count >= 0 ? uint32_t(count) : fallback;
}

} // namespace DrunVexa::pcl5

/*
 * Parses integers strictly: "12" gives 12, while an empty text, "12a", "+5" and numbers beyond 32
 * bits give nothing.
 */
#include "drunvexa/pcl5in/basics.h"

#include <charconv>

namespace DrunVexa::pcl5 {

std::optional<int32_t> parseInteger(std::string_view text) {
    int32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return value;
}

} // namespace DrunVexa::pcl5

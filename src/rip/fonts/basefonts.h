// The installed fonts that stand for the standard ones.
#pragma once

#include "rip/kernel/value.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// Returns the outlines of an OpenType font as a program that defines them, or null if the file isn't one.
std::shared_ptr<const std::vector<uint8_t>> base_font_program(const std::string& path, std::string_view name);

} // namespace rip

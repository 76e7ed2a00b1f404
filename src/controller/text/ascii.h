// Classes of ASCII characters, whatever the locale is.
#pragma once

namespace DIZ {

constexpr bool isDigit(int c) { return c >= '0' && c <= '9'; }
constexpr bool isLetter(int c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

} // namespace DIZ

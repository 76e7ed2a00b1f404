// Strings: UTF-8, UTF-16 and UTF-32, and the hash that string tables use.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace DIZ {

template<class T> using CEDLStringAllocator = std::allocator<T>;

using CEDLString = std::string;
using CEDLWString = std::u16string;
using CEDLU32String = std::u32string;

uint32_t dizHashBytes(const void* bytes, size_t count);
inline uint32_t dizHashString(std::string_view text) { return dizHashBytes(text.data(), text.size()); }

} // namespace DIZ

// Random numbers from the system's cryptographic generator, and identifiers made of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace platform {

void random_bytes(void* data, size_t size);
uint32_t random_u32();

// 16 random bytes with the marks of a version 4 UUID.
void make_uuid(uint8_t uuid[16]);
// The same as text: "8-4-4-4-12" small hexadecimal digits.
std::string make_uuid_text();

} // namespace platform

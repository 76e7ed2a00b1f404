// Random numbers from the system's cryptographic generator, and identifiers made of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace platform {

void random_bytes(void* data, size_t size);
uint32_t random_u32();

// Makes a random UUID (version 4).
void make_uuid(uint8_t uuid[16]);
// Returns a random UUID as groups of 8-4-4-4-12 lower-case hexadecimal digits.
std::string make_uuid_text();

} // namespace platform

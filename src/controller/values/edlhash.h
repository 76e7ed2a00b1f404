// Content hashes by the published lookup3 algorithm, bit-exact, with a running 64-bit state.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace DIZ {

uint32_t hashlittle(const void* key, size_t length, uint32_t initial);
void hashlittle2(const void* key, size_t length, uint32_t& primary, uint32_t& secondary);

// Folds the bytes into the state and returns its low half. Hashing two pieces gives another state than hashing them
// joined.
uint32_t hashBytes(const void* bytes, uint32_t length, uint64_t& state);

inline uint32_t hashText(std::string_view text, uint64_t& state) {
    return hashBytes(text.data(), uint32_t(text.size()), state);
}

// Folds a number or a plain record without padding into the state.
template<class T> uint32_t hashValue(const T& value, uint64_t& state) {
    static_assert(__has_unique_object_representations(T) || __is_same(T, double) || __is_same(T, float));
    return hashBytes(&value, sizeof value, state);
}

} // namespace DIZ

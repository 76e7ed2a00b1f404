// Distinct colours, each with the number of its first appearance: the palette of an image.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <string>

namespace rip {

class colour_set {
public:
    static constexpr int32_t capacity = 256;
    static constexpr int32_t none = -1;

    // A colour is `bytes_per_colour` bytes.
    explicit colour_set(size_t bytes_per_colour) : width(bytes_per_colour) { slots.fill(none); }

    int32_t size() const { return count; }
    const std::string& palette() const { return colours; }
    const uint8_t* colour(int32_t index) const {
        return reinterpret_cast<const uint8_t*>(colours.data()) + static_cast<size_t>(index) * width;
    }
    int32_t find(const uint8_t* value) const { return slots[slot_of(value)]; }
    // Adds the colour if it is new, and returns its number. It returns `none` when the colour is new and the set is
    // full.
    int32_t add(const uint8_t* value) {
        int16_t& slot = slots[slot_of(value)];
        if (slot == none && count < capacity) {
            slot = static_cast<int16_t>(count++);
            colours.append(reinterpret_cast<const char*>(value), width);
        }
        return slot;
    }

private:
    static constexpr int slot_bits = 10; // At most a quarter of the slots is taken.

    size_t width;
    int32_t count = 0;
    std::string colours;
    std::array<int16_t, 1 << slot_bits> slots;

    // Returns the slot that holds the colour, or the free one where it belongs.
    size_t slot_of(const uint8_t* value) const {
        uint32_t hash = 0;
        for (size_t i = 0; i < width; ++i)
            hash = (hash + value[i]) * 0x9E3779B1U;
        size_t slot = hash >> (32 - slot_bits);
        while (slots[slot] != none && !std::equal(value, value + width, colour(slots[slot])))
            slot = (slot + 1) % slots.size();
        return slot;
    }
};

} // namespace rip

// Fields of any width, packed with the most significant bit first: hint tables, meshes, samples.
#pragma once

#include <cstdint>
#include <string>

namespace rip {

class dist_bit_writer {
public:
    // Appends the low `bits` bits of the value, which may be 0 to 32.
    void put(uint32_t value, int bits) {
        waiting = waiting << bits | (value & ((uint64_t{1} << bits) - 1));
        waiting_bits += bits;
        while (waiting_bits >= 8) {
            waiting_bits -= 8;
            bytes.push_back(static_cast<char>(waiting >> waiting_bits));
        }
    }
    // Fills the last byte with zeros.
    void align() { put(0, -waiting_bits & 7); }

    std::string bytes; // These are the complete bytes; the caller may take them away at any time.

private:
    uint64_t waiting = 0;
    int waiting_bits = 0;
};

} // namespace rip

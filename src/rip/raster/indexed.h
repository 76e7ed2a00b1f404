// Planes of 16 bits whose pixels are numbers of colours: a table gives every colour of the page the next number.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

// This hash table is the band_writer::shared_table of such a plane.
struct colour_index_table : ps_object {
    static constexpr int32_t size = 65536;

    int32_t count;
    int32_t when_full;      // This is the answer for a colour that finds no room: -1 (don't paint), 0 or 65535.
    uint32_t shift;         // This many low bits of each component are ignored.
    uint32_t colours[size]; // The colours stand by their numbers.
    int32_t first[size];    // This is the first colour of each bucket plus 1, or 0.
    int32_t next[size];     // This is the next colour of the same bucket plus 1, or 0.

    // Returns the number of a packed colour, which is added if it is new. A full table gives `when_full`.
    int32_t index_of(uint32_t colour);
};

} // namespace rip

// Planes of 16 bits whose pixels are numbers of colours: a table gives every colour of the page the next number.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

// band_writer::shared_table of such planes; writers of one page hand it on.
struct colour_index_table : ps_object {
    static constexpr int32_t size = 65536;

    int32_t count;
    int32_t when_full;      // the answer for a colour that finds no room: -1 (don't paint), 0 or 65535
    uint32_t shift;         // bits that don't count
    uint32_t colours[size]; // by number
    int32_t first[size];    // first colour of each bucket, plus 1; 0: none
    int32_t next[size];     // in its bucket, likewise

    // A packed colour's number, or -1.
    int32_t index_of(uint32_t colour);
};

} // namespace rip

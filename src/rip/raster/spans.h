// The inner loops of every writer: spans of a region become masked 64-bit words of the plane.
//
// A store says what becomes of the words:
//     void some(word* at, uint64_t mask)    a word of which only the mask's bits change
//     void all(word* at, int64_t count)     whole words
// A pixel of 2^log2_bpp bits lies at bit x << log2_bpp of its row, lowest bits first; solid colours come as words that
// repeat the pixel. The most usual store, byte_store, has a store_span of its own.
#pragma once

#include "rip/raster/band_writer.h"
#include "rip/raster/merge.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace rip {

// Planes are read and written as words of several sizes.
using word = uint64_t __attribute__((may_alias));

template<class Store> inline void store_span(uint8_t* row, int64_t bit, int64_t bits, const Store& store) {
    if (bits <= 0)
        return;
    word* at = reinterpret_cast<word*>(row) + (bit >> 6);
    word* last = reinterpret_cast<word*>(row) + ((bit + bits - 1) >> 6);
    const uint64_t start = ~uint64_t{0} << (bit & 63), end = ~uint64_t{0} >> (-(bit + bits) & 63);
    if (at == last) {
        store.some(at, start & end);
        return;
    }
    store.some(at++, start);
    if (at != last)
        store.all(at, last - at);
    store.some(last, end);
}

struct solid_store {
    uint64_t colour;

    void some(word* at, uint64_t mask) const { *at = (*at & ~mask) | (colour & mask); }
    void all(word* at, int64_t count) const { std::fill_n(at, count, colour); }
};

// One colour for planes of 8 bits, repeated in all bytes of its word. Thin lines have the shortest spans by the
// million: they are written without waiting for what lay there.
struct byte_store {
    uint64_t colour;
};

inline void store_span(uint8_t* row, int64_t bit, int64_t bits, const byte_store& store) {
    constexpr int64_t long_span = 64;
    const int64_t count = bits >> 3;
    uint8_t *at = row + (bit >> 3), *const end = at + count;
    if (count > long_span) {
        // The C library has the widest stores that the processor knows.
        std::memset(at, static_cast<uint8_t>(store.colour), static_cast<size_t>(count));
    } else if (count >= 8) {
        for (; end - at > 8; at += 8)
            std::memcpy(at, &store.colour, 8);
        std::memcpy(end - 8, &store.colour, 8);
    } else if (count >= 4) { // The two ends may overlap.
        std::memcpy(at, &store.colour, 4);
        std::memcpy(end - 4, &store.colour, 4);
    } else if (count > 0) {
        at[0] = at[count / 2] = end[-1] = static_cast<uint8_t>(store.colour);
    }
}

// The same for several planes of a band, which lie at these distances from the first one. To find out how long each of
// its short spans is takes longer than to write it, and is done once for all planes.
struct byte_planes_store {
    struct {
        ptrdiff_t distance;
        uint64_t colour;
    } planes[4];
    size_t count = 0;
};

inline void store_span(uint8_t* row, int64_t bit, int64_t bits, const byte_planes_store& store) {
    const int64_t count = bits >> 3;
    const auto each = [at = row + (bit >> 3), &store](auto&& put) {
        for (size_t i = 0; i < store.count; ++i)
            put(at + store.planes[i].distance, store.planes[i].colour);
    };
    if (count >= 8) {
        each([bits](uint8_t* at, uint64_t colour) { store_span(at, 0, bits, byte_store{colour}); });
    } else if (count >= 4) {
        each([count](uint8_t* at, uint64_t colour) {
            std::memcpy(at, &colour, 4);
            std::memcpy(at + count - 4, &colour, 4);
        });
    } else if (count > 0) {
        each([count](uint8_t* at, uint64_t colour) {
            at[0] = at[count / 2] = at[count - 1] = static_cast<uint8_t>(colour);
        });
    }
}

// Only the bits of `planes` change.
struct masked_store {
    uint64_t colour, planes;

    void some(word* at, uint64_t mask) const { *at = (*at & ~(mask & planes)) | (colour & mask & planes); }
    void all(word* at, int64_t count) const {
        const uint64_t fresh = colour & planes, kept = ~planes;
        for (int64_t i = 0; i < count; ++i)
            at[i] = fresh | (at[i] & kept);
    }
};

template<class Channel> struct merging_store {
    uint64_t colour, planes;
    merge_mode mode;

    void some(word* at, uint64_t mask) const { *at = merge_word<Channel>(mode, colour, *at, mask & planes); }
    void all(word* at, int64_t count) const {
        for (int64_t i = 0; i < count; ++i)
            some(at + i, ~uint64_t{0});
    }
};

// Calls store_of_row(y, line) for each row, from the top down (forward in memory), and gives the row's spans to the
// store that it returns.
// The region must lie inside the band.
template<class Row> inline void store_region(const band_writer& w, const region& r, Row&& store_of_row) {
    for (int32_t i = r.band_count(); i-- > 0;) {
        const std::span<const int32_t> xs = r.band(i);
        if (xs.empty())
            continue;
        uint8_t* line = w.row(r.rows[i + 1].y - 1);
        for (int32_t y = r.rows[i + 1].y - 1; y >= r.rows[i].y; --y, line += w.stride) {
            const auto& store = store_of_row(y, line);
            for (size_t k = 0; k < xs.size(); k += 2)
                store_span(line, (int64_t{xs[k]} + w.x_bias) << w.log2_bpp, (int64_t{xs[k + 1]} - xs[k]) << w.log2_bpp,
                           store);
        }
    }
}

} // namespace rip

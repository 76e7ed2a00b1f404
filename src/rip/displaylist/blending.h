// Follows, while a page is recorded, where its marks do more than cover what lies beneath them. Most bands of a page
// with transparency have only marks that do just that, and are painted without a compositor, see band_compositing.
#pragma once

#include "rip/graphics/pagerecord.h"
#include "rip/graphics/path.h"

#include <cstdint>
#include <vector>

namespace rip {

class page_blending {
public:
    void add(int32_t y0, int32_t y1); // A mark is blended somewhere in these rows.
    bool meets(int32_t y0, int32_t y1) const;

    // On a page whose group converts colours, an overprinting mark looks as if it were opaque over bare paper, and over
    // marks in its own colour. Returns false if it may meet others. The colour is any number that tells it from others.
    static constexpr uint64_t many_colours = ~uint64_t{0};
    bool covers(const pixel_box& page, const device_box& mark, uint64_t colour, bool overprints);

    void clear() { *this = {}; }

private:
    static size_t step_of(int32_t y);
    std::vector<bool> steps;
    int32_t last_y0 = 0, last_y1 = 0; // Many marks lie in the same rows.
    std::vector<uint64_t> colours;    // of squares, in rows; 0 stands for bare paper
};

} // namespace rip

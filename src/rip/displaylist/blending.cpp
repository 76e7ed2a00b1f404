/*
 * Keeps two coarse maps of a page: steps of 16 rows in which something is blended, which add fills
 * and meets reads, and squares of 32 by 32 pixels with the colour that covers has seen in each.
 */
#include "rip/displaylist/blending.h"

#include <algorithm>
#include <cmath>

namespace rip {

size_t page_blending::step_of(int32_t y) {
    constexpr int32_t rows = 16, most = 1 << 16;
    return static_cast<size_t>(std::clamp(y / rows, 0, most));
}

void page_blending::add(int32_t y0, int32_t y1) {
    // A shortcut for the latest range alone; rows noted earlier than that are simply set again.
    if (y0 >= last_y0 && y1 <= last_y1)
        return;
    last_y0 = y0;
    last_y1 = y1;
    // The step of y1 itself is included: rows 20 to 40 set steps 1 and 2.
    const size_t end = step_of(y1) + 1;
    if (steps.size() < end)
        steps.resize(end);
    std::fill(steps.begin() + static_cast<ptrdiff_t>(step_of(y0)), steps.begin() + static_cast<ptrdiff_t>(end), true);
}

bool page_blending::meets(int32_t y0, int32_t y1) const {
    for (size_t i = step_of(y0); i <= step_of(y1) && i < steps.size(); ++i)
        if (steps[i])
            return true;
    return false;
}

bool page_blending::covers(const pixel_box& page, const device_box& mark, uint64_t colour, bool overprints) {
    constexpr int32_t side = 32;
    const int32_t width = (page.x1 - page.x0) / side + 1, height = (page.y1 - page.y0) / side + 1;
    colours.resize(static_cast<size_t>(width) * static_cast<size_t>(height));
    const auto square = [](float v, int32_t origin, int32_t count) {
        const float at = std::floor((v - static_cast<float>(origin)) / side);
        // Marks beyond the page count in the squares at its edge, so the index stays inside the
        // grid.
        return static_cast<int32_t>(std::clamp(at, 0.0F, static_cast<float>(count - 1)));
    };
    const int32_t x0 = square(mark.x0 - 1, page.x0, width), x1 = square(mark.x1 + 1, page.x0, width);
    bool covers_alike = true;
    for (int32_t y = square(mark.y0 - 1, page.y0, height); y <= square(mark.y1 + 1, page.y0, height); ++y)
        for (int32_t x = x0; x <= x1; ++x) {
            uint64_t& known = colours[static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)];
            // No colour matches a square that has had several, so such a square stays mixed until
            // clear.
            const bool alike = known == 0 || (known == colour && colour != many_colours);
            covers_alike &= alike || !overprints;
            known = alike ? colour : many_colours;
        }
    return covers_alike;
}

} // namespace rip

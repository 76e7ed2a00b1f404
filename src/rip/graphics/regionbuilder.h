// Builds a region row by row in a set of scratch arrays. A row with the spans of the row before it joins that band.
#pragma once

#include "rip/graphics/region.h"

#include <algorithm>
#include <cstdint>

namespace rip {

class region_builder {
public:
    region_builder(rip_context* context, region_scratch& arrays) : ctx(context), scratch(arrays) {}

    // Makes room for this many further rows and x values. The result is false when memory is short.
    [[nodiscard]] bool reserve(uint32_t rows, uint32_t xs) {
        return region_scratch_grow_xs(ctx, &scratch, used + xs) &&
               region_scratch_grow_rows(ctx, &scratch, bands + rows + 1);
    }

    // The caller writes the x values of the next row here, and then passes their end to add_row.
    int32_t* next_xs() const { return scratch.xs + used; }

    void add_row(int32_t y, const int32_t* end) {
        const int32_t* xs = next_xs();
        const auto count = static_cast<uint32_t>(end - xs);
        // The values are compared one by one, as they were written a moment ago. The processor would wait to read
        // several of them at once.
        const auto same = [](int32_t a, int32_t b) { return a == b; };
        if (bands && count == used - last_first && std::equal(xs, end, scratch.xs + last_first, same))
            return;
        scratch.rows[bands++] = {y, used};
        last_first = used;
        used += count;
    }

    // The last band reaches up to `end_row`. The result is the caller's own, or null when memory is short.
    region* finish(int32_t end_row, fill_rule rule) {
        scratch.rows[bands] = {end_row, used};
        region* made = region_finish_scratch(ctx, &scratch, static_cast<int32_t>(bands), region_result::owned);
        if (made && !made->empty()) // the empty region is shared
            made->rule = rule;
        return made;
    }

private:
    rip_context* ctx;
    region_scratch& scratch;
    uint32_t bands = 0, used = 0;
    uint32_t last_first = 0; // where the x values of the last band begin
};

} // namespace rip

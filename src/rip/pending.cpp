// Plain stand-ins for functions that other folders are still to write: the linker prefers theirs. Each row goes when
// the real one has come.
#include "rip/displaylist/list.h"
#include "rip/fonts/font.h"
#include "rip/fonts/glyph.h"
#include "rip/graphics/gstate.h"
#include "rip/images/image.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>

namespace rip {

// ----- images, blends and fonts

[[gnu::weak]] rip_status image_merge_decide(rip_context*, image_record*, dev_node*) { return rip_status::ok; }

[[gnu::weak]] rip_status image_setup(rip_context* ctx, int, ps_value, colour_record*, bool) {
    constexpr std::string_view text = "%%[ Warning: an image is left out ]%%\n";
    rip_host_message(ctx, text.data(), text.size());
    return rip_status::ok;
}

// ----- fonts

[[gnu::weak]] region* glyphs_bbox_region(rip_context* ctx, glyph_run run) {
    region_scratch_sets& sets = ctx->graphics->regions;
    int32_t x0 = INT32_MAX, x1 = INT32_MIN, y0 = INT32_MAX, y1 = INT32_MIN;
    for (const placed_glyph& g : run)
        if (g.glyph && g.glyph->width && g.glyph->height) {
            x0 = std::min(x0, g.x);
            x1 = std::max(x1, g.x + g.glyph->width);
            y0 = std::min(y0, g.y - g.glyph->height);
            y1 = std::max(y1, g.y);
        }
    if (x0 >= x1)
        return sets.shared_empty;
    region& r = sets.glyph_rect;
    sets.glyph_rows[0] = {y0, 0};
    sets.glyph_rows[1] = {y1, 2};
    sets.glyph_xs[0] = x0;
    sets.glyph_xs[1] = x1;
    r.storage = region_borrowed;
    r.row_count = r.x_count = 2;
    r.rows = sets.glyph_rows;
    r.xs = sets.glyph_xs;
    region_update_bbox(&r);
    return &r;
}
[[gnu::weak]] void font_page_end(rip_context*) {}
[[gnu::weak]] region* glyph_to_region(rip_context* ctx, const glyph_entry* glyph, int32_t x, int32_t y) {
    return region_new_rect(ctx, x, y - glyph->height, x + glyph->width, y);
}

} // namespace rip

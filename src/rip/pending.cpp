// Plain stand-ins for functions that other folders are still to write: the linker prefers theirs. Each row goes when
// the real one has come.
#include "rip/colour/cms.h"
#include "rip/colour/halftone.h"
#include "rip/displaylist/list.h"
#include "rip/fonts/font.h"
#include "rip/fonts/glyph.h"
#include "rip/graphics/gstate.h"
#include "rip/images/image.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>

namespace rip {

// ----- colour: device spaces only

[[gnu::weak]] rip_status colour_copy_into(rip_context* ctx, colour_record& target, bool release_target,
                                          const colour_record& source) {
    if (release_target)
        colour_release(ctx, target);
    target = source;
    if (!(source.flags & cspace_devicen) || !source.dn_count)
        return rip_status::ok;
    const size_t n = source.dn_count;
    auto* block = static_cast<uint8_t*>(mem_alloc(ctx, n * 16));
    target.dn_names = nullptr;
    target.dn_borrowed = 0;
    if (!block)
        return rip_status::VMerror;
    target.dn_names = reinterpret_cast<ps_value*>(block);
    target.dn_tints = reinterpret_cast<float*>(block + n * 8);
    target.dn_levels = reinterpret_cast<uint16_t*>(block + n * 12);
    target.dn_levels_out = target.dn_levels + n;
    std::copy_n(source.dn_names, n, target.dn_names);
    std::copy_n(source.dn_tints, n, target.dn_tints);
    std::copy_n(source.dn_levels, n, target.dn_levels);
    std::copy_n(source.dn_levels_out, n, target.dn_levels_out);
    return rip_status::ok;
}

[[gnu::weak]] rip_status colour_copy(rip_context* ctx, colour_record& target, bool release_target,
                                     const colour_record& source) {
    const rip_status status = colour_copy_into(ctx, target, release_target, source);
    if (status == rip_status::ok)
        ps_ref(target.space);
    return status;
}

[[gnu::weak]] void colour_release(rip_context* ctx, colour_record& colour) {
    ps_unref(ctx, colour.space);
    colour.space = rip_status::ok;
    if (colour.flags & cspace_devicen && !colour.dn_borrowed)
        mem_free(ctx, colour.dn_names);
    colour.dn_names = nullptr;
}

[[gnu::weak]] rip_status colour_set_initial_gray(rip_context* ctx, colour_record& colour, bool, bool) {
    if (rip_status status = gs_set_colour_space(ctx, "DeviceGray"_n, cspace_gray); status != rip_status::ok)
        return status;
    colour.icc_index = -1;
    std::fill_n(colour.values, 4, 0.0F);
    std::fill_n(colour.levels, 4, level_no_light);
    std::fill_n(colour.derived, process_colorant_count, level_no_light);
    std::fill_n(colour.derived + colorant_cyan, 3, level_full_light);
    return dev_pagedevice_chain(ctx, reason_setup);
}

[[gnu::weak]] rip_status colour_chain_setup(rip_context* ctx) { return dev_fwd_slot3_current(ctx, reason_setup); }
[[gnu::weak]] bool colour_colorants_test(rip_context*, const colour_record&) { return false; }
[[gnu::weak]] bool colour_needs_separation(rip_context*, const image_record&) { return false; }
[[gnu::weak]] bool colour_colorant_renderable(rip_context*, ps_value, int) { return true; }

[[gnu::weak]] process_colorant colorant_process_index(ps_value name) {
    static constexpr ps_value names[] = {"Red"_n,  "Green"_n,   "Blue"_n,   "Gray"_n,
                                         "Cyan"_n, "Magenta"_n, "Yellow"_n, "Black"_n};
    for (int i = 0; i < process_colorant_count; ++i)
        if (names[i] == name)
            return static_cast<process_colorant>(i);
    return name == "All"_n ? colorant_all : colorant_other;
}

[[gnu::weak]] ps_value halftone_transfer_for_process(const gstate& gs, int process) { return gs.transfer[process & 3]; }
[[gnu::weak]] ps_value halftone_transfer_for_colorant(const gstate& gs, ps_value) { return gs.transfer[3]; }
[[gnu::weak]] rip_status halftone_refresh_device(rip_context* ctx, int reason, dev_node* node) {
    return dev_halftone_changed(ctx, reason, node);
}
[[gnu::weak]] void tile_cache_drop_gstates(rip_context*) {}

// ----- images, blends and fonts

[[gnu::weak]] rip_status image_merge_decide(rip_context*, image_record*, dev_node*) { return rip_status::ok; }
[[gnu::weak]] rip_status blend_render(rip_context*, const blend_params&, dev_node*) { return rip_status::ok; }
[[gnu::weak]] rip_status blend_render_shaped(rip_context*, const blend_params&, float, dev_node*) {
    return rip_status::ok;
}
[[gnu::weak]] rip_status cms_setup_from_request(rip_context*, ps_dict*, bool, int32_t& converts) {
    converts = -1;
    return rip_status::ok;
}

// ----- display lists: marks are painted as they come

[[gnu::weak]] rip_status dl_page_output_install(rip_context* ctx, const output_callbacks& callbacks, void* job,
                                                const dl_store_config&, const char* const* filters) {
    return pd_output_install(ctx, callbacks, job, filters);
}
[[gnu::weak]] rip_status dl_render_prepare(rip_context*, page_output*, int32_t, bool, int32_t, dl_band_callback*) {
    return rip_status::undefined;
}
[[gnu::weak]] rip_status dl_replay_begin(rip_context*) { return rip_status::undefined; }
[[gnu::weak]] rip_status dl_band_next(rip_context*, int32_t) { return rip_status::undefined; }
[[gnu::weak]] rip_status dl_band_end(rip_context*) { return rip_status::undefined; }
[[gnu::weak]] rip_status dl_page_discard(rip_context*, bool) { return rip_status::ok; }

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

// The marks of a page with transparency are composited in planes of 16 bits, a band at a time. "@page" puts the result
// into its own planes when the band's marks are complete. Pages without transparency have no compositor.
//
// Each open group has planes of its own, no larger than its clip. When the group ends, it is painted into the group
// around it. Soft masks are groups whose result is kept until the last mark that is seen through them, or until the
// band is done.
#pragma once

#include "rip/graphics/colour.h"
#include "rip/graphics/control.h"
#include "rip/graphics/displaylist.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/transparency.h"
#include "rip/raster/band_writer.h"
#include "rip/raster/marks.h"
#include "rip/raster/pageoutput.h"
#include "rip/transparency/blend.h"
#include "rip/transparency/layer.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace rip {

struct colorant_query;

// True if colours blend otherwise in the group's profile than in the output's, although both have as many components.
// The versions of sRGB differ by less than 8 bits can show, and don't count. A group of inks is better left as it is if
// it has colours in the output's own: on the way from one press to another, black text would take four inks.
bool tr_has_foreign_colours(rip_context* ctx, const tr_group_params& group);

// Follows the groups of a page, or those within a form or pattern cell. Where all open groups blend in the output's own
// kind of space, a process colorant that a document names is the output's ink. In other groups it is painted in its
// alternate colour, and so are spot colorants in soft masks, where only the luminosity counts.
class tr_open_spaces {
public:
    tr_open_spaces() = default;
    static tr_open_spaces within_page() { // There, no group is that of the page.
        tr_open_spaces spaces;
        spaces.page_group_seen = true;
        return spaces;
    }
    void follow(rip_context* ctx, const control_request& request);
    // `rangecheck` stands for the alternate colour.
    rip_status answer(rip_context* ctx, const colorant_query& query) const;

    struct group {
        bool is_composited;         // Its marks are composited, whatever their own opacity is.
        bool is_blended;            // They are so for another reason than the space of the page's group.
        bool had_translucent_marks; // What is_translucent was outside the group.
        bool is_page;               // It is the page's own group.
        bool has_own_space;         // It is composited in the space that it names, not in that of the group around it.
        bool differs;               // Its process colorants aren't the output's.
        bool is_in_mask;            // It is a soft mask, or a group in one.
    };
    const group& innermost() const { return groups.back(); }
    // True if the next mark makes the page composited. Requests alone don't, as the mark may lie outside the clip. Nor
    // does what a soft mask holds: the marks that it is for do.
    bool composites_marks() const {
        return !draws_mask() &&
               (is_translucent || has_masked_image || (!groups.empty() && groups.back().is_composited));
    }
    // True unless the space of the page's group is the only reason to composite the next mark.
    bool blends_marks() const {
        return !draws_mask() && (is_translucent || has_masked_image || (!groups.empty() && groups.back().is_blended));
    }
    // True while a group is open that composites the whole page, even bands in which nothing is translucent.
    bool composites_page() const { return !groups.empty() && groups.front().is_page && groups.front().is_composited; }
    // True if that is so, or has been.
    bool composited_page() const { return page_was_composited; }
    bool draws_mask() const { return !groups.empty() && groups.back().is_in_mask; }
    // True while a group is open that blends in colorants of another kind than the output's.
    bool in_foreign_space() const { return std::ranges::any_of(groups, &group::differs); }

private:
    std::vector<group> groups;     // These are open.
    bool is_translucent = false;   // The next mark isn't plain.
    bool has_masked_image = false; // An image with a soft mask of its own is being drawn.
    bool page_group_seen = false;
    bool page_was_composited = false;
};

// This record comes with control::light_inks. Less than `below` of the ink `full` prints finer as `strength` times as
// much of the ink `light`.
struct tr_light_inks {
    static constexpr uint32_t strength = 4;
    struct pair {
        ps_value full, light;
    };
    pair pairs[2];
    uint32_t below = 0; // It stays 0 when the output has no such inks.
};

class compositor {
public:
    compositor(rip_context* context, page_output& output);
    ~compositor();
    compositor(const compositor&) = delete;
    compositor& operator=(const compositor&) = delete;

    // Begins a band, or a page without bands. With `over_marks`, the marks that were painted before become the
    // backdrop. With `only_colours`, see band_compositing, marks of the page's own group don't wait for its end.
    void start(rip_context* ctx, bool over_marks, bool only_colours = false);
    bool active = false; // It is true from `start` to `finish`.
    rip_status control(rip_context* ctx, const control_request& request);
    tr_open_spaces open_spaces;
    // Puts the result into the page's planes.
    rip_status finish(rip_context* ctx);

    // ----- marks, whose regions lie inside the band

    void set_colour(rip_context* ctx, bool stroke); // The next marks take the graphics state's colour.
    // True if they can be painted straight into the page's planes, with this paint.
    bool paints_planes() const { return !plane_levels.empty(); }
    solid_paint paint_of(const band_writer& plane) const;
    // Returns how much work that was, in units of the page's budget.
    uint64_t fill(const region& shape);
    // Puts what a mark has left in the page's group into the planes, if the group doesn't wait for its end.
    rip_status end_mark(rip_context* ctx);

    // Tells whether the glyphs of a run are one mark, or are composited with each other.
    bool knocks_out_text() const { return params.text_knockout || tr_is_plain(params); }

    // Other marks are collected as pixels first, so that a mark that covers itself is painted only once.
    band_writer cover; // It has 8 bits for each pixel, and 255 where the mark is.
    // Glyphs and image masks that are wholly transparent don't even knock out what lies beneath, and neither do images.
    enum class cover_of : uint8_t { lines, stencil };
    void fill_cover(const region& within, cover_of kind);

    // The samples of an image go to one writer for each channel.
    std::vector<band_writer>& begin_image(const rip_context* ctx);
    void cover_image_row(const region& clip, const image_row_place& place, int32_t count);
    void fill_image(const region& within);

private:
    struct channels;
    struct layer;
    struct soft_mask;
    static std::vector<level_buffer>& kept_buffers();
    struct open_group {
        tr_params params; // The finished group is painted with these.
        bool has_layer;
        bool is_stroke = false; // See tr_group_stroke.
    };

    layer* top() { return layers.back().get(); }
    void take_painted_marks();
    void set_params(const tr_params& params);
    rip_status begin_group(rip_context* ctx, const tr_group_params& group, bool is_page, bool has_own_space);
    rip_status end_group(rip_context* ctx, int32_t mask);
    class cell_row;
    rip_status begin_cells();
    void end_cells(const tr_repeated_cells& cells);
    void use_area(const pixel_box& area);
    bool may_have_picture(const tr_cell_picture& wanted) const;
    rip_status begin_picture(rip_context* ctx, tr_cell_picture& wanted);
    void end_picture(rip_context* ctx);
    rip_status paint_picture(rip_context* ctx, const tr_placed_cell& place);
    rip_status masked_image(rip_context* ctx, tr_image_step step);
    void keep_mask(layer& group, int32_t id);
    void drop_mask(int32_t id);
    rip_status merge(rip_context* ctx, layer& group, bool is_stroke);
    struct conversion;
    static void lighten(const channels& to, size_t count, conversion& room);
    static rip_status convert_colours(rip_context* ctx, const layer& from, const layer& into, int32_t count,
                                      const uint16_t* colours, uint16_t* converted);
    static rip_status convert(rip_context* ctx, const layer& from, const layer& into, blend_source& source,
                              int32_t count, conversion& room);
    const channels& space_of(rip_context* ctx, int32_t family, int32_t profile, bool exact);
    rip_status use_space(rip_context* ctx);
    void push_layer(const pixel_box& box, bool isolated, bool knockout, const channels& space);
    std::unique_ptr<layer> pop_layer();
    // These are the transfer functions that await a run of pixels: each has a set, and the share of its colour that
    // goes through it. Null pointers stand for the whole colour and the set of the current mark.
    struct awaited_transfers {
        const uint16_t *sets, *shares;
    };
    // Tells whether one pixel can stand for an even tile and for a mark in one colour, see tiled_layer.
    bool may_paint_evenly(const layer& into, int32_t y, awaited_transfers awaited) const;
    // `is_even` tells that all pixels of the source are alike.
    void blend_run_at(layer& into, int32_t x, int32_t y, int32_t count, const blend_source& source,
                      awaited_transfers awaited = {}, bool is_even = false);
    void find_plane_levels(rip_context* ctx);
    bool is_own_family(const channels& space) const;
    void find_transfers(const rip_context* ctx);
    void apply_transfers(awaited_transfers awaited, int32_t count, conversion& room) const;
    const uint16_t* alphas(int32_t x, int32_t y, int32_t count, const uint16_t* own, uint16_t* out) const;
    void set_opacity(bool stroke); // of the next mark
    bool changes_pixels() const;
    void flat_run(int32_t x0, int32_t x1, int32_t y);
    void image_run(int32_t x, int32_t y, int32_t count);
    rip_status put_page(rip_context* ctx) const;
    rip_status put_tile(rip_context* ctx, band_writer& plane, const tiled_layer::tile& tile) const;

    page_output& page;
    pixel_box band;
    bool paints_at_once = false; // The page's group doesn't wait for its end.
    const region* clip_now() const { return page.page_clip; }

    std::vector<std::unique_ptr<channels>> spaces; // The first one has the page's own colorants.
    const channels* colours_come_in = nullptr;
    bool come_by_formula = false;               // See tr_blend_space.
    std::vector<std::unique_ptr<layer>> layers; // The first one is the page.
    std::vector<level_buffer> spare;            // These planes are left over from groups that have ended.
    std::vector<open_group> groups;
    // The transfer functions of the band's marks. A layer's pixels name a set by its place here, counted from 1.
    struct transfer_set;
    std::vector<transfer_set> transfer_sets;
    std::map<int32_t, std::shared_ptr<soft_mask>> masks;
    std::pair<int32_t, std::shared_ptr<soft_mask>> newest_mask; // This is the one with the highest id.
    size_t mask_bytes = 0;

    tr_params params;
    std::shared_ptr<soft_mask> mask;

    // The pictures of pattern cells that were drawn in this band.
    struct cell_picture {
        ps_owner<display_list*> cell;
        colour_record colour; // It was in force, and is only compared.
        bool is_in_mask, has_shape;
        std::shared_ptr<layer> pixels;
    };
    std::vector<cell_picture> pictures;
    std::shared_ptr<layer> shown_picture; // the one that was wanted last
    // While a picture is drawn, its box takes the place of the band, which is kept here.
    struct outer_area {
        cell_picture drawn;
        pixel_box cell;        // all its pixels, also those that the band doesn't show
        size_t layers, groups; // So many were open.
        pixel_box band;
        band_writer cover;
        std::vector<uint8_t> cover_pixels;
        ps_owner<region*> band_region;
        render_extent rows;
    };
    std::vector<outer_area> outer_areas;

    // These serve an image that has a soft mask of its own.
    tr_image_step image_step = tr_image_step::end;
    tr_params params_of_image;

    // These describe the next mark. Channels that it doesn't paint have no colour.
    std::vector<std::optional<uint16_t>> colour;
    bool paints_any = false, paints_all = false;
    uint16_t opacity = blend_one;
    bool is_clear = false;  // The opacity is less than half a step of 15 bits.
    uint16_t transfers = 0; // the mark's set, or 0 for none
    // So many pixels took the time of one. In even tiles that is a few, see tiled_layer.
    int64_t pixels_painted = 0;
    std::vector<uint16_t> plane_levels; // the colour in the output's channels, if the mark can go into the planes
    std::vector<uint8_t> cover_pixels;
    // The current colour and opacity, as a run of each channel and of alphas. This many pixels of each have been
    // filled.
    std::vector<uint16_t> flat_planes;
    int32_t flat_length = 0;
    std::vector<const uint16_t*> mark_planes; // It has a place for each channel of a mark.
    level_buffer image_pixels;
    std::vector<band_writer> image_writers;
};

} // namespace rip

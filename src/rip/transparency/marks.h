// The page as transparency keeps it: a map of regions, each with the stack of marks that lie on it, group in group.
//
// Alpha words have 15 fraction bits: 0x8000 is 1. Channels are additive, spots too: 0xFFFE is white, 0 full colorant,
// 0xFFFF "not painted". Colours of transparent results are multiplied by their alpha.
#pragma once

#include "rip/colour/colour.h"
#include "rip/fonts/glyph.h"
#include "rip/graphics/matrix.h"
#include "rip/images/image.h"
#include "rip/kernel/value.h"
#include "rip/raster/region.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace rip {

struct blend_space;
struct trans_level;

inline constexpr uint16_t alpha_one = 0x8000;
constexpr uint32_t alpha_times(uint32_t alpha, uint32_t value) { return alpha * value >> 15; }

enum class blend_mode : int32_t {
    normal,
    multiply,
    screen,
    difference,
    darken,
    lighten,
    color_dodge,
    color_burn,
    exclusion,
    hard_light,
    overlay,
    soft_light,
    luminosity,
    hue,
    saturation,
    color,
    source_over = 16, // within knockout groups
    group_close = 17,
    composite = 18, // as normal
};

// control::transparency_params.
struct tr_params {
    uint8_t alpha_is_shape = 0;
    uint8_t text_knockout = 1;
    uint8_t mark_flags = 0;
    uint8_t reserved = 0;
    rip::blend_mode mode = rip::blend_mode::normal;
    float fill_alpha = 1, stroke_alpha = 1;
    int32_t soft_mask = 0; // 0: none
};
static_assert(sizeof(tr_params) == 20, "it is sent as bytes");

// control::group_begin.
struct tr_group_params {
    int32_t space;   // component count of the blending space, -1: the parent's
    int32_t profile; // -1: none
    int32_t flags;   // 1 knockout, 2 isolated, 8 a soft mask
};
static_assert(sizeof(tr_group_params) == 12, "it is sent as bytes");

// Which channels a mark paints, when it leaves others alone.
struct tr_colorant_set {
    uint16_t flags;   // 1: only the listed channels; 4: composite with multiply
    uint32_t painted; // mask
    uint8_t count;
    std::array<uint8_t, 16> channels;
};

enum class mark_kind : uint32_t {
    flat = 0, // the region in the mark's colour
    glyphs = 1,
    image_mask = 2,
    image = 3,
    object = 4, // passed on whole, with a region of its own
    group_boundary = 5,
    soft_mask = 6,
};

enum mark_flags : uint32_t {
    mark_painted_through = 0x1, // when it arrived
    mark_direct = 0x2,          // may be painted without compositing
    mark_done = 0x4,
    mark_opens_group = 0x10,
    mark_closes_group = 0x20,
    mark_isolated = 0x40, // the group starts from an empty buffer
    mark_knockout_base = 0x80,
    mark_uses_knockout_base = 0x100,
    mark_space_differs = 0x200,
    mark_keeps_fresh = 0x400,
    mark_alpha_is_shape = 0x800,
    mark_pixel_alpha = 0x2000,
    mark_multiplies = 0x4000,
};

struct alpha_words {
    uint16_t opacity, shape, group_opacity, group_shape;
};

// An image, mask or run of glyphs that marks point to. One of the three below; owned by trans_state.
struct trans_object {
    region* visible = nullptr; // counted
    rip_matrix matrix;         // of the kept part
    virtual ~trans_object() = default;
};
struct trans_image : trans_object {
    bool pixel_alpha, soft_mask, group_alpha;
    int32_t bits; // 8 or 16
    uint32_t colour_word;
    std::vector<int32_t> channel_map; // per component, -1: none
    int32_t single_channel;           // of a Separation image, else -1
    int32_t width, height, one_row_width;
    int32_t profile; // -1: none
    colour_record* colour;
    tr_colorant_set overprint;
    int64_t row_bytes;
    std::vector<uint8_t> rows;
};
struct trans_image_mask : trans_object {
    int32_t width, height; // width: a multiple of 8
    int64_t row_bytes;
    std::vector<uint8_t> rows;
};
struct trans_glyphs : trans_object {
    rip_path* clip = nullptr;        // the glyphs are painted through it; counted
    std::vector<uint8_t> clip_block; // control::text_clip_set
    std::vector<placed_glyph> glyphs;
};

// One layer on a region; its channel values follow the record (mark_new makes room).
struct trans_mark {
    trans_mark *next, *prev; // toward the bottom and the top of the stack
    mark_kind kind;
    rip::blend_mode mode;
    uint32_t flags;       // mark_flags
    bool bracketed;       // its output is open
    uint32_t colour_word; // the model of its colour
    int32_t last_channel;
    tr_colorant_set overprint;
    void* object; // a trans_object, or what kind 4 passes on
    alpha_words alpha;

    uint16_t* channels() { return reinterpret_cast<uint16_t*>(this + 1); }
};

// A part of the page with the same marks on it everywhere.
struct trans_fragment {
    trans_fragment* next;
    uint32_t flags;
    region* shape; // counted
    trans_mark* top;
    trans_fragment* split_from;
    trans_level* level;
};

// The page, or an open group.
struct trans_level {
    trans_level* parent;
    trans_level* all_next; // every level
    trans_fragment *first, *last;
    tr_params pushed, params; // when it was opened, and now
    uint32_t flags;           // 2 isolated, 4 new fragments start with a group mark, 8 without group rasters
    blend_space* space;
    region_holder* clip;
    int32_t channels, process_channels, spot_channels;
    int32_t single_model, single_channel;
    ps_value single_name;
    struct group_raster* raster;
};

// A cell of the page's grid, with what marks it: cells are composited one by one or together.
struct trans_cell {
    int32_t objects, images, others, complex_marks;
    bool has_marks, done, needs_rasters, may_merge;
    int32_t x0, x1, y0, y1;
    uint32_t covered;
};

} // namespace rip

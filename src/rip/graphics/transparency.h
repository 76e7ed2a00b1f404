// These are the records of the control requests by which the engine's parts tell each other of transparency.
#pragma once

#include "rip/graphics/control.h"
#include "rip/graphics/pagerecord.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace rip {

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
};
// These are the modes' names in PDF, in the same order.
inline constexpr std::string_view blend_mode_names[] = {
    "Normal",    "Multiply",  "Screen",  "Difference", "Darken",     "Lighten", "ColorDodge", "ColorBurn",
    "Exclusion", "HardLight", "Overlay", "SoftLight",  "Luminosity", "Hue",     "Saturation", "Color"};

// This record comes with control::transparency_params.
struct tr_params {
    uint8_t alpha_is_shape = 0;
    uint8_t text_knockout = 1;
    uint8_t mark_flags = 0; // The PDF reader keeps its transparent_bits here.
    rip::blend_mode mode = rip::blend_mode::normal;
    float fill_alpha = 1, stroke_alpha = 1;
    int32_t soft_mask = 0; // This is the id of the soft mask in force, or 0 for none.

    bool operator==(const tr_params&) const = default;
};
static_assert(sizeof(tr_params) == 20, "it is sent as bytes");

// This comes with control::group_end where the group becomes no soft mask.
constexpr int32_t no_mask = 0;

// This record comes with control::group_begin.
struct tr_group_params {
    int32_t space = -1;   // The blending space has this many components. -1 keeps the parent's space.
    int32_t profile = -1; // This is the index of its profile, or -1 for none.
    int32_t flags = 0;    // These are the tr_group_ bits below.
};
static_assert(sizeof(tr_group_params) == 12, "it is sent as bytes");
inline constexpr int32_t tr_group_knockout = 1, tr_group_isolated = 2, tr_group_of_page = 4, tr_group_softmask = 8;
inline constexpr int32_t tr_group_undeclared = 0x80; // The document has no dictionary for the group.
inline constexpr int32_t tr_group_opaque = 0x100;    // Nothing in the group is transparent.
// Even opaque marks must be composited, so that they pass through the group's space.
inline constexpr int32_t tr_group_converts = 0x200;
// A group whose space has as many components as the output is usually composited in the output's space, but not with
// this flag.
inline constexpr int32_t tr_group_exact_space = 0x400;
// The group is a stroke that shows a pattern, so it has the opacity of strokes. Other groups have that of fills.
inline constexpr int32_t tr_group_stroke = 0x800;
// The marks are one object of the document: a path that is filled and stroked, or the strings of a text object. Devices
// that write documents are told so, and keep the object whole.
inline constexpr int32_t tr_group_of_object = 0x1000;
// The group is a single mark, such as a shading, and overprints the channels that none of its parts has painted.
inline constexpr int32_t tr_group_of_pattern = 0x2000;

// This value comes with control::softmasked_image. The soft mask is sent first, as a gray image, and then the image
// itself.
enum class tr_image_step : int32_t { end, mask, image };

// This record comes with control::cells_end. The marks since cells_begin are a column of a pattern's cells. The pixel x
// of the clip shows their pixel columns[x - x0].
struct tr_repeated_cells {
    bool is_stroke; // See tr_group_stroke.
    int32_t x0;
    std::span<const int32_t> columns;
};

// This record comes with control::cell_picture_query and cell_picture_begin. The marks that follow are those of a
// pattern's cell in the place where it was recorded, which may lie off the page.
struct tr_cell_picture {
    display_list* cell;
    pixel_box box;    // The pixels of the cell.
    pixel_box shown;  // Those of them that the band shows. cell_picture_begin tells here which ones are to be drawn.
    bool only_nested; // It is only wanted while another one is being drawn.
    bool is_known = false; // It was drawn before in this band.
};

// This record comes with control::cell_picture_paint.
struct tr_placed_cell {
    int32_t dx, dy;       // The last picture that was wanted is composited so far from where it was drawn.
    const region* within; // Only these of its pixels are, or all if this is null.
};

// This record comes with control::front_converter_on. Colours arrive in this space until front_converter_off.
struct tr_blend_space {
    int32_t family;  // The space has 1, 3 or 4 components.
    int32_t profile; // -1 stands for the output's own profile.
    // In soft masks, device colours are turned into each other by formula. Profiles aren't asked, and so a mask doesn't
    // depend on the output.
    bool by_formula = false;
};

// ----- questions about these requests

// True if marks that are painted with these parameters simply cover what lies beneath them.
bool tr_is_plain(const tr_params& params);
// Returns the parameters made plain. This is how a group's marks begin: what is in force where it begins applies to the
// group as a whole.
tr_params tr_made_plain(tr_params params);
// True if the control request means that the page needs a compositor.
bool tr_makes_transparent(const control_request& request);

// True if the request begins a soft mask.
bool tr_begins_mask(const control_request& request);
// True if the request begins a group whose marks must be kept apart from their backdrop, should one of them be
// transparent. A page without bands can't look ahead, so it needs its compositor from there on.
bool tr_begins_apart(const control_request& request);

} // namespace rip

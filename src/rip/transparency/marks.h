// Transparency as the engine's parts tell each other of it: the records of the control requests.
#pragma once

#include <cstdint>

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
    int32_t flags;   // tr_group_...
};
static_assert(sizeof(tr_group_params) == 12, "it is sent as bytes");
inline constexpr int32_t tr_group_knockout = 1, tr_group_isolated = 2, tr_group_of_page = 4, tr_group_softmask = 8;
inline constexpr int32_t tr_group_undeclared = 0x80; // the document has no dictionary for it
inline constexpr int32_t tr_group_opaque = 0x100;    // nothing in it is transparent
inline constexpr int32_t tr_group_converts = 0x200;  // even opaque marks must be composited, to pass through its space
// Groups whose space has as many components as the output are usually composited in the output's. Not this one.
inline constexpr int32_t tr_group_exact_space = 0x400;

// control::softmasked_image. The soft mask comes as a gray image; then, after control::image_matte, an image of the
// matte colour if there is one; then the image itself.
enum class tr_image_step : int32_t { end, mask, image };

// control::front_converter_on: colours arrive in this space until front_converter_off.
struct tr_blend_space {
    int32_t family;  // components: 1, 3 or 4
    int32_t profile; // -1: the output's own
};

} // namespace rip

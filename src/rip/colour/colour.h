// The record that holds a colour, wherever the engine keeps or passes one, and the codes of colour spaces.
//
// 16-bit levels everywhere: 0 is no light (full ink), 65534 full light (no ink), 65535 "this colorant is not painted".
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <span>

namespace rip {

struct pattern_record;

inline constexpr uint16_t level_no_light = 0;
inline constexpr uint16_t level_full_light = 65534;
inline constexpr uint16_t level_unpainted = 65535;

// A value of 0 to 1 as a level, halves away from zero.
constexpr uint16_t level_of(float value) {
    return value <= 0 ? 0 : value >= 1 ? 65534 : static_cast<uint16_t>(static_cast<double>(value) * 65534 + 0.5);
}

// colour_record::flags. The low 12 bits are the code of the colour space; its low byte is the code of the space whose
// components the colour finally yields.
enum colour_flags : uint32_t {
    cspace_ncomps = 0x1F, // 1, 3 or 4 components at the bottom
    cspace_cie_kind = 0x60,
    cspace_cie = 0x80,
    cspace_separation = 0x100,
    cspace_indexed = 0x200,
    cspace_devicen = 0x400,
    cspace_pattern = 0x800,
    cspace_code = 0xFFF,

    cspace_gray = 1,
    cspace_rgb = 3,
    cspace_cmyk = 4,
    cspace_cie_a = 0x81,
    cspace_cie_abc = 0xA3,
    cspace_cie_def = 0xC3,
    cspace_cie_defg = 0xE4,

    colour_composited = 0x1000,       // a value that transparency has composited
    colour_linear_tint = 0x2000,      // Separation over CMYK whose tint transform only multiplies
    colour_derive_only = 0x4000,      // levels are computed, no procedure runs and no device is told
    colour_hsb_or_overprint = 0x8000, // for the next values: HSB, or CMYK out of range stays unpainted
    colour_force_update = 0x20000,    // the next values reach the devices even when no level changed
    colour_announced = 0x40000,       // reported with control::colour_in_use
    colour_overprint_mask = 0x80000,  // the next five apply
    colour_cyan_untouched = 0x100000,
    colour_magenta_untouched = 0x200000,
    colour_yellow_untouched = 0x400000,
    colour_black_untouched = 0x800000,
    colour_has_spots = 0x1000000,
    colour_marked = 0x2000000,     // of marked PDF content
    colour_transient = 0xF0000000, // gone whenever the levels are derived again
};

// Places in colour_record::derived and `colorant_process_index`.
enum process_colorant : int8_t {
    colorant_all = -2,
    colorant_other = -1,
    colorant_red = 0,
    colorant_green,
    colorant_blue,
    colorant_gray,
    colorant_cyan,
    colorant_magenta,
    colorant_yellow,
    colorant_black,
    process_colorant_count,
};

// The process models of a page: which of the colorants above it has. Several may be set.
enum process_model : uint8_t {
    model_rgb = 0x1,
    model_gray = 0x2,
    model_cmyk = 0x4,
    model_rgb_as_cmyk = 0x8, // four CMYK plates for an RGB device
    model_devicen = 0x10,
    model_fixed = 0x20, // of page_params::model_override: keep it
};

// Copied as a block of bytes: colour_copy adds the references, colour_release drops them.
struct colour_record {
    uint32_t flags;
    uint32_t handled;                         // the same bits: aspects that a converter device has dealt with
    int32_t icc_index;                        // profile that the colour is expressed in, -1 for none
    uint16_t tint_level;                      // Separation: as sep_level
    uint16_t index;                           // Indexed
    ps_value space;                           // a system name or a colour-space array; counted
    ps_value colorant;                        // Separation: its name; else null. ps_no_value: the page is being erased
    pattern_record* pattern;                  // counted, see pattern_ref
    uint16_t derived[process_colorant_count]; // device levels
    uint16_t sep_level;                       // Separation: level of the tint
    uint16_t levels[4];                       // in the colour's own device space: gray; r g b; c m y k
    uint16_t dn_count;                        // DeviceN: colorants
    float values[4];                          // device and CIE-based spaces; Separation: values[0] is the tint
    uint8_t dn_not_rendered;                  // some colorant isn't painted as itself: the alternate space is used
    uint8_t dn_all_process;
    uint8_t dn_borrowed; // the block belongs to another record
    uint8_t reserved;
    // One block (it starts at dn_names), dn_count entries each.
    uint16_t* dn_levels_out; // after the colorants' transfer
    uint16_t* dn_levels;
    float* dn_tints;
    ps_value* dn_names;
    ps_value dn_attributes; // the DeviceN array's dictionary, or 0; not counted

    float& tint() { return values[0]; }
    float tint() const { return values[0]; }
    bool is_pattern() const { return flags & cspace_pattern; }
};
static_assert(sizeof(colour_record) == 128, "display lists and control requests carry it as bytes");

// The tables that a graphics state derives from its colour space and transfer functions (gstate::params).
enum gs_param : int {
    param_separation_tint = 0,
    param_indexed_lookup = 1,
    param_cie_a = 2,
    param_cie_first_stage = 3, // to 9
    param_cie_last_stage = 9,
    param_def_table = 10,
    param_devicen_tint = 11,
    param_transfer_red = 12, // then green, blue, gray, cyan, magenta, yellow, black: to 19
    param_transfer_black = 19,
    param_black_generation = 20,
    param_undercolor_removal = 21,
    param_other_colorant = 22, // transfer of the current Separation colorant
    param_first_devicen = 23,  // then one for each DeviceN colorant
    param_fixed_count = 23,
};

// Asked with control::colorant_query and control::colorant_painted.
struct colorant_query {
    int32_t request; // 256
    int32_t index;   // -1: is it a process colorant?
    ps_value name;
};

// The code of a colour space, or -1 when it is none.
int cspace_classify(rip_context* ctx, ps_value space);
rip_status cspace_validate(rip_context* ctx, ps_value space, int code);
// Components of the colour as it is set: 1 for Separation and Indexed.
int colour_ncomps(const colour_record& colour);

// copy_into takes no references to space and pattern: for records that live shorter than their source.
rip_status colour_copy_into(rip_context* ctx, colour_record& target, bool release_target, const colour_record& source);
rip_status colour_copy(rip_context* ctx, colour_record& target, bool release_target, const colour_record& source);
// With copies of its own of space and pattern.
rip_status colour_copy_deep(rip_context* ctx, colour_record& target, bool release_target, const colour_record& source);
void colour_release(rip_context* ctx, colour_record& colour);

// Fill in the parts that follow from `space`.
rip_status colour_separation_setup(rip_context* ctx, colour_record& colour);
rip_status colour_devicen_setup(rip_context* ctx, colour_record& colour);
rip_status colour_set_initial_gray(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode);

// What setcolor does, for any record: takes a pattern, an index or components from the stack.
rip_status colour_push_setcolor(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode);

// Setting values. `again` when a tint transform or transfer procedure has to run first.
rip_status colour_set_initial(rip_context* ctx, colour_record& colour, int code, bool overprint);
rip_status colour_set_values(rip_context* ctx, colour_record& colour, std::span<float> values, bool overprint,
                             bool overprint_mode);
rip_status colour_derive_levels(rip_context* ctx, colour_record& colour, uint32_t kind, bool overprint,
                                bool overprint_mode);
// The transfer functions, black generation or undercolour removal changed: rebuild what follows from them and set the
// colour again for the device chain.
rip_status colour_chain_setup(rip_context* ctx);

// The current colour, as setcolorspace, setcolor and (1, 3 or 4 values) setgray, setrgbcolor and setcmykcolor set it.
rip_status colour_set_space(rip_context* ctx, ps_value space);
rip_status colour_set_components(rip_context* ctx, std::span<const float> values);
rip_status colour_set_device(rip_context* ctx, std::span<float> values);

// Device colours stand for the spaces that the document or the ColorSpace resources name, when UseCIEColor asks for it.
void colour_reset_default_spaces(rip_context* ctx);

process_colorant colorant_process_index(ps_value name);
bool colour_colorant_renderable(rip_context* ctx, ps_value name, int code);
bool colour_colorant_is_process(rip_context* ctx, ps_value name, int code);

} // namespace rip

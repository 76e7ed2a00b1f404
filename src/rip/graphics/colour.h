// The record that holds a colour, wherever the engine keeps or passes one, and the codes of colour spaces.
//
// Colours are held as 16-bit levels of light: 0 is no light (full ink) and 65534 is full light (no ink). The level
// 65535 means that the colorant is not painted.
#pragma once

#include "rip/kernel/names.h"
#include "rip/kernel/value.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace rip {

struct pattern_record;

inline constexpr uint16_t level_no_light = 0;
inline constexpr uint16_t level_full_light = 65534;
inline constexpr uint16_t level_unpainted = 65535;

// Turns a value between 0 and 1 into the nearest level.
constexpr uint16_t level_of(float value) {
    if (value <= 0)
        return 0;
    return value >= 1 ? 65534 : static_cast<uint16_t>(static_cast<double>(value) * 65534 + 0.5);
}

// These are the bits of colour_record::flags. The low 12 bits are the code of the colour space, and its low byte is the
// code of the space whose components the colour finally yields.
enum colour_flags : uint32_t {
    cspace_ncomps = 0x1F, // The final space has 1, 3 or 4 components.
    cspace_cie_kind = 0x60,
    cspace_cie = 0x80,
    cspace_separation = 0x100,
    cspace_indexed = 0x200,
    cspace_devicen = 0x400,
    cspace_pattern = 0x800,
    cspace_code = 0xFFF,
    cspace_final = 0xFF, // the code of the final space

    cspace_gray = 1,
    cspace_rgb = 3,
    cspace_cmyk = 4,
    cspace_cie_a = 0x81,
    cspace_cie_abc = 0xA3,
    cspace_cie_def = 0xC3,
    cspace_cie_defg = 0xE4,

    colour_composited = 0x1000,       // Transparency has composited the colour.
    colour_linear_tint = 0x2000,      // The tint transform only multiplies a CMYK colour.
    colour_derive_only = 0x4000,      // Levels are computed, but no procedure runs and no device is told.
    colour_hsb_or_overprint = 0x8000, // The next values are HSB, or CMYK that is unpainted where out of range.
    colour_force_update = 0x20000,    // The next values reach the devices even when no level changes.
    colour_overprint_mask = 0x80000,  // The next five bits are valid.
    colour_cyan_untouched = 0x100000,
    colour_magenta_untouched = 0x200000,
    colour_yellow_untouched = 0x400000,
    colour_black_untouched = 0x800000,
    colour_has_spots = 0x1000000,
    colour_marked = 0x2000000,     // The colour belongs to marked PDF content.
    colour_transient = 0xF0000000, // These bits are cleared whenever the levels are derived.
};

// These are the places in colour_record::derived, and the results of colorant_process_index.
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

// The process models tell which of the colorants above a page has. Several bits may be set.
enum process_model : uint8_t {
    model_rgb = 0x1,
    model_gray = 0x2,
    model_cmyk = 0x4,
    model_rgb_as_cmyk = 0x8, // An RGB device gets its colours by way of CMYK.
    model_devicen = 0x10,
    model_fixed = 0x20, // In page_params::model_override, this keeps the model from changing.
};

// The record is copied as plain bytes. colour_copy also adds the references, and colour_release drops them.
struct colour_record {
    uint32_t flags;
    uint32_t handled;                         // those bits of `flags` that a converter has already dealt with
    int32_t icc_index;                        // the profile that the colour is expressed in, or -1
    uint16_t tint_level;                      // a Separation's level before its transfer function
    uint16_t index;                           // the index of an Indexed colour
    ps_value space;                           // a system name or a colour-space array; counted
    ps_value colorant;                        // a Separation's name, else null; ps_no_value while erasing the page
    pattern_record* pattern;                  // counted, see pattern_ref
    uint16_t derived[process_colorant_count]; // the level in each process colorant, after transfer functions
    uint16_t sep_level;                       // a Separation's level after its transfer function
    uint16_t levels[4];                       // the levels in the final space: gray, RGB or CMYK
    uint16_t dn_count;                        // the number of a DeviceN colour's colorants
    float values[4];                          // the components as they were set, or a Separation's tint
    uint8_t dn_not_rendered;                  // Some colorant has no plate, so the alternate space is used.
    uint8_t dn_borrowed;                      // The block below belongs to another record.
    uint8_t family;                           // cspace_gray, cspace_rgb or cspace_cmyk, as `levels` are
    uint8_t reserved;
    // These arrays have dn_count entries each. They lie in one block of memory, which starts at dn_names.
    uint16_t* dn_levels_out; // the levels after the colorants' transfer functions
    uint16_t* dn_levels;
    float* dn_tints;
    ps_value* dn_names;

    float& tint() { return values[0]; }
    float tint() const { return values[0]; }
    bool is_pattern() const { return flags & cspace_pattern; }
    bool paints_nothing() const; // All its colorants are None.
};
static_assert(sizeof(colour_record) == 120, "display lists and control requests carry it as bytes");

// These are the places in gstate::params, the tables that are derived from the colour space and the transfer functions.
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
    param_other_colorant = 22, // the transfer function of the current Separation's colorant
    param_first_devicen = 23,  // then one for each DeviceN colorant
    param_fixed_count = 23,
};

// Returns the bits that say in gstate::params which of these places hold valid tables.
constexpr uint32_t param_bits(gs_param first, gs_param last) { return (2U << last) - (1U << first); }
// These tables are sampled from the page's procedures, whatever the colour.
inline constexpr uint32_t sampled_param_bits = param_bits(param_transfer_red, param_undercolor_removal);
inline constexpr uint32_t transfer_tables = param_bits(param_transfer_red, param_black_generation);
// These tables follow from the colour space.
inline constexpr uint32_t cie_tables = param_bits(param_cie_a, param_cie_last_stage);
inline constexpr uint32_t colour_space_tables =
    param_bits(param_separation_tint, param_devicen_tint) | 1U << param_other_colorant;

// This is the argument of control::colorant_query and control::colorant_painted.
struct colorant_query {
    int32_t request; // always 256
    int32_t index;   // -1 asks whether it is a process colorant, 0 whether it is painted at all.
    ps_value name;
};

// The names stand in the order of process_colorant.
inline constexpr ps_value process_colorant_names[process_colorant_count] = {
    "Red"_n, "Green"_n, "Blue"_n, "Gray"_n, "Cyan"_n, "Magenta"_n, "Yellow"_n, "Black"_n};

// The first colorant of the gray, RGB or CMYK model, which is given by its number of components.
constexpr int first_colorant_of(int32_t family) {
    if (family == cspace_gray)
        return colorant_gray;
    return family == cspace_rgb ? colorant_red : colorant_cyan;
}

// Returns the byte nearest to a level, as image samples have it.
constexpr uint8_t byte_of_level(uint16_t level) {
    constexpr uint32_t full = level_full_light;
    return static_cast<uint8_t>((std::min<uint32_t>(level, full) * 255 + full / 2) / full);
}

process_colorant colorant_process_index(ps_value name);

// The number of components that setcolor takes, which is 1 for Separation and Indexed colours.
int colour_ncomps(const colour_record& colour);
// The number of components that the colour has after an Indexed space's lookup.
int colour_base_ncomps(const colour_record& colour);

// Lets the arrays of a DeviceN colour lie in this block, which has so many bytes for each of its colorants.
inline constexpr size_t devicen_colorant_bytes = sizeof(ps_value) + sizeof(float) + 2 * sizeof(uint16_t);
void colour_place_devicen(colour_record& colour, void* block);
// Copies the arrays. Both colours have the same number of colorants.
void colour_copy_devicen(colour_record& target, const colour_record& source);
// Gives a DeviceN colour arrays of its own for this many colorants, without releasing those that it has. Returns false
// when memory is short.
[[nodiscard]] bool colour_new_devicen(rip_context* ctx, colour_record& colour, size_t count);
// colour_copy_into takes no references to the space and the pattern, so its copy must not outlive the source.
rip_status colour_copy_into(rip_context* ctx, colour_record& target, bool release_target, const colour_record& source);
rip_status colour_copy(rip_context* ctx, colour_record& target, bool release_target, const colour_record& source);
void colour_release(rip_context* ctx, colour_record& colour);

} // namespace rip

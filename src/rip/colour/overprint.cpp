/*
 * Turns a colour and the overprint settings into the set of plates that stay as they are, and
 * decides from the same data whether a mark is dropped. `cmyk_of` reduces a colour to four light
 * levels and `flags_of` sorts these into plain and knockout cases, while the masks of Separation
 * and DeviceN colours come from their colorant names. A converted colour has lost these names, so
 * `sep_keep_spots` stores the mask in its flags, where `kept_mask` finds it again. That is the one
 * function here that changes a colour.
 */
#include "rip/colour/overprint.h"

#include "rip/colour/colourinternal.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"

#include <algorithm>
#include <array>

namespace rip {
namespace {

// In the order of the levels from `cmyk_of`, so that one index serves both.
constexpr uint32_t plate_bits[4] = {colour_cyan_untouched, colour_magenta_untouched, colour_yellow_untouched,
                                    colour_black_untouched};
// Cuts a mask out of a colour's flags, which also hold its colour space.
constexpr uint32_t all_mask_bits = colour_overprint_mask | colour_cyan_untouched | colour_magenta_untouched |
                                   colour_yellow_untouched | colour_black_untouched | colour_has_spots;
constexpr uint16_t some_ink = 0xFCFF; // a light ink or a spot stands for some of the plate's own

// Levels are amounts of light, so ink makes them lower. From 0xFD00 up a plate counts as blank,
// and `some_ink` is the highest level that still counts as inked.
constexpr bool has_ink(uint16_t level) { return level < 0xFD00; }

using cmyk_levels = std::array<uint16_t, 4>;

bool is_plain(const colour_record& c, uint32_t space) {
    return !(c.flags & (cspace_separation | cspace_devicen | cspace_cie)) && (c.flags & cspace_ncomps) == space;
}

cmyk_levels cmyk_of(const colour_record& c, bool painting, bool overprint, bool mode) {
    // A plate that the colour doesn't speak of is left alone under overprint mode 1; otherwise it
    // gets full light, which erases what is there.
    const uint16_t absent = overprint && mode ? level_unpainted : level_full_light;
    if (!painting)
        return {level_unpainted, level_unpainted, level_unpainted, level_unpainted};
    cmyk_levels levels{absent, absent, absent, absent};
    const auto plate_of = [](ps_value name) { return colorant_process_index(name) - colorant_cyan; };
    if (is_devicen(c)) {
        // Names are taken in order, so a spot covers the levels found before it, and a process ink
        // after it sets its own plate again.
        for (int i = 0; i < c.dn_count; ++i) {
            const uint16_t level = c.dn_levels_out[i];
            const int plate = plate_of(c.dn_names[i]);
            if (plate >= 0) {
                levels[static_cast<size_t>(plate)] = level;
            } else if (c.dn_names[i] == "LightCyan"_n || c.dn_names[i] == "LightMagenta"_n) {
                // Ink in either the full or the light colorant makes their shared plate inked. If
                // neither has ink, the plate keeps what it had, be it unpainted or blank.
                uint16_t& full = levels[c.dn_names[i] == "LightCyan"_n ? 0 : 1];
                if (has_ink(level) || has_ink(full))
                    full = some_ink;
            } else {
                levels.fill(some_ink);
            }
        }
        return levels;
    }
    // The separation of a process ink counts for its own plate, and a gray for black. For other
    // colours `only` stays negative and the four converted levels are taken.
    int only = is_separation(c) ? plate_of(c.colorant) : -1;
    if (is_plain(c, cspace_gray))
        only = colorant_black - colorant_cyan;
    for (int i = 0; i < 4; ++i)
        if (only < 0 || only == i)
            levels[static_cast<size_t>(i)] = c.derived[colorant_cyan + i];
    return levels;
}

struct plate_flags {
    bool plain, knockout;
};

plate_flags flags_of(rip_context* ctx, const colour_record& c, bool painting, bool overprint, bool mode) {
    const cmyk_levels v = cmyk_of(c, painting, overprint, mode);
    const auto [cyan, magenta, yellow, black] = v;
    const bool equal = cyan == magenta && magenta == yellow;
    const bool no_ink = std::none_of(v.begin(), v.end(), has_ink);
    plate_flags f;
    // The first case that fits decides. Four plates at full light must be caught before the third
    // case, which would take them for plain.
    if (!ctx->overprint_simulated) {
        if (equal && cyan == level_unpainted && black > 0xFF7A)
            f = {true, false};
        else if (equal && cyan == level_full_light && black == level_full_light)
            f = {false, true};
        else if (!has_ink(cyan) && equal && (black == cyan || black == level_full_light))
            f = {true, false};
        else
            f = {false, no_ink};
    } else if (!(c.flags & 1) && equal && cyan == level_unpainted && !has_ink(black)) {
        f = {true, true};
    } else {
        // Plain needs the three colours to agree: none of them is painted, or none is left alone.
        // With cyan alone unpainted, a CMYK colour without ink is a knockout instead.
        const auto unpainted = std::count(v.begin(), v.begin() + 3, level_unpainted);
        f = {no_ink && (unpainted == 3 || unpainted == 0),
             is_plain(c, cspace_cmyk) && unpainted > 0 && black >= level_full_light && no_ink};
    }
    // The names outrank the levels here: All is never a knockout and None is one at any tint,
    // which `sep_knockout_test` relies on.
    if (is_separation(c) && (c.colorant == "All"_n || c.colorant == "None"_n))
        f.knockout = c.colorant == "None"_n;
    return f;
}

uint32_t separation_mask(rip_context* ctx, const colour_record& c) {
    if (!c.colorant || c.colorant == "All"_n || c.colorant == "None"_n)
        return 0;
    if (const page_params* page = ctx->gs->page_device; page && !page->separation_names.empty())
        return 0;
    const int index = colorant_process_index(c.colorant);
    if (index >= colorant_cyan) {
        // Magenta, for example, leaves cyan, yellow and black untouched.
        const uint32_t others =
            colour_cyan_untouched | colour_magenta_untouched | colour_yellow_untouched | colour_black_untouched;
        return ctx->overprint_simulated ? colour_overprint_mask | (others & ~plate_bits[index - colorant_cyan]) : 0;
    }
    return index >= colorant_red && index <= colorant_blue ? 0 : colour_overprint_mask | colour_has_spots;
}

uint32_t devicen_mask(rip_context* ctx, const colour_record& c) {
    // Starts with the four plates untouched and clears the bit of each process ink that is named.
    // Cyan with a spot thus keeps the bits of magenta, yellow and black, and gets
    // `colour_has_spots` as well.
    uint32_t untouched = colour_overprint_mask;
    for (uint32_t bit : plate_bits)
        untouched |= bit;
    bool spots = false;
    for (int i = 0; i < c.dn_count; ++i) {
        const int index = colorant_process_index(c.dn_names[i]);
        if (index >= colorant_cyan)
            untouched &= ~plate_bits[index - colorant_cyan];
        else if (index == colorant_other && !(c.dn_names[i] == "None"_n))
            spots = true;
    }
    // Spots are reported even if the process plates are not being simulated.
    uint32_t mask = ctx->overprint_simulated ? untouched : 0;
    if (spots)
        mask |= colour_overprint_mask | colour_has_spots;
    return mask;
}

// The mask of a colour that was converted to process colorants has been kept in its flags.
uint32_t kept_mask(rip_context* ctx, const colour_record& c) {
    if (is_separation(c))
        return separation_mask(ctx, c);
    return is_devicen(c) ? devicen_mask(ctx, c) : c.flags & all_mask_bits;
}

} // namespace

uint32_t sep_overprint_mask(rip_context* ctx, const colour_record& c, bool painting, bool overprint, bool mode) {
    uint32_t mask = 0;
    if (painting && overprint && mode && ctx->overprint_simulated) {
        mask = colour_overprint_mask;
        const cmyk_levels levels = cmyk_of(c, painting, overprint, mode);
        for (size_t i = 0; i < 4; ++i)
            if (levels[i] == level_unpainted)
                mask |= plate_bits[i];
        if (is_plain(c, cspace_cmyk)) {
            const plate_flags f = flags_of(ctx, c, painting, overprint, mode);
            // A plain CMYK colour may stand for spots. The mask kept at its conversion then says
            // more than its levels do.
            if (f.plain && c.flags & colour_overprint_mask)
                return c.flags & all_mask_bits;
            if (f.plain || f.knockout)
                return mask;
        }
    }
    // A kept mask takes precedence; for Separation and DeviceN colours the names then replace what
    // was found from the levels.
    if (ctx->params.simulate_overprint && c.flags & all_mask_bits)
        return c.flags & all_mask_bits;
    if (is_separation(c))
        mask = separation_mask(ctx, c);
    else if (is_devicen(c))
        mask = devicen_mask(ctx, c);
    return mask;
}

uint32_t sep_current_overprint_mask(rip_context* ctx, const colour_record& colour, bool painting) {
    const gstate* gs = ctx->gs;
    return ctx->params.simulate_overprint && gs->overprint()
               ? sep_overprint_mask(ctx, colour, painting, true, gs->overprint_mode())
               : 0;
}

bool sep_is_process_black(const colour_record& c) {
    const uint16_t* inks = c.derived + colorant_cyan;
    return !c.is_pattern() && (is_plain(c, cspace_gray) || is_plain(c, cspace_cmyk)) &&
           std::all_of(inks, inks + 3, [](uint16_t level) { return level >= level_full_light; });
}

bool sep_merges_with_spots(rip_context* ctx, const colour_record& c, bool image) {
    if (!ctx->params.simulate_overprint || !ctx->gs->overprint() || c.is_pattern() || c.flags & colour_has_spots)
        return false;
    const bool coloured = is_plain(c, cspace_rgb) || is_plain(c, cspace_cmyk);
    // An image is judged by its space alone, since the levels of the record don't describe its
    // pixels.
    if (image)
        return coloured;
    const uint16_t* inks = c.derived + colorant_cyan;
    return (coloured || is_plain(c, cspace_gray)) &&
           std::all_of(inks, inks + 4, [](uint16_t level) { return level >= level_full_light; });
}

bool sep_has_spots(rip_context* ctx, const colour_record& c) {
    return !c.is_pattern() && kept_mask(ctx, c) & colour_has_spots;
}

void sep_keep_spots(rip_context* ctx, const colour_record& source, colour_record& converted) {
    if (!ctx->params.simulate_overprint || !sep_has_spots(ctx, source))
        return;
    // The flags make `sep_has_spots` and `sep_overprint_mask` treat the converted colour like its
    // source.
    converted.flags |= kept_mask(ctx, source);
    converted.space = source.space;
}

bool sep_knockout_test(rip_context* ctx, const colour_record& c) {
    if (!ctx->params.simulate_overprint)
        return false;
    const gstate* gs = ctx->gs;
    const bool overprint = gs->overprint(), mode = gs->overprint_mode();
    const plate_flags f = flags_of(ctx, c, true, overprint, mode);
    if (overprint) {
        const cmyk_levels v = cmyk_of(c, true, overprint, mode);
        const bool cmyk = is_plain(c, cspace_cmyk), gray = is_plain(c, cspace_gray);
        const bool colours_unpainted = v[0] == level_unpainted && v[1] == level_unpainted && v[2] == level_unpainted;
        // A CMYK colour with nothing to paint is dropped, while a gray in the same position is
        // still painted. The same choice is made for knockouts below.
        if (f.plain && colours_unpainted && (cmyk || gray))
            return cmyk;
        const bool simulated = ctx->overprint_simulated;
        const bool all_light = std::all_of(v.begin(), v.end(), [](uint16_t l) { return l == level_full_light; });
        if (mode && cmyk && !simulated && (f.plain || (f.knockout && all_light)))
            return false;
        if (f.knockout && mode && (cmyk || gray))
            return cmyk;
        if (f.plain && c.flags & colour_has_spots)
            return false;
    }
    // Without overprint this is the sole reason to drop a mark. Cyan at tint 0 has four levels of
    // full light, so `flags_of` calls it a knockout unless overprint is being simulated.
    return is_separation(c) && f.knockout;
}

} // namespace rip

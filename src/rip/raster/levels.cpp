// What the current colour means for a plane.
#include "rip/raster/levels.h"

#include "rip/colour/colour.h"
#include "rip/graphics/gstate.h"

#include <algorithm>

namespace rip {
namespace {

// Does the device give this colorant a plane of its own?
bool renderable(rip_context* ctx, ps_value name) { return colour_colorant_renderable(ctx, name); }

// An empty range counts as full, so a DeviceN colour with no colorants passes as white in
// is_white.
bool all_full(const uint16_t* levels, int n) {
    return std::all_of(levels, levels + n, [](uint16_t level) { return level >= level_full_light; });
}

bool paints_none(const gstate& gs) { return !gs.erasing() && gs.colour.paints_nothing(); }

// Levels measure light, so a colour is white when none of its levels falls below level_full_light.
// The space decides which levels count: the DeviceN colorants, the one separation level, or the
// plain components. The masked flag bits serve directly as the number of components, and the clamp
// keeps the range within 1 to 4 when they hold 0 or more than 4.
bool is_white(const colour_record& c) {
    if (c.flags & cspace_devicen)
        return all_full(c.dn_levels_out, c.dn_count);
    if (c.flags & cspace_separation)
        return c.sep_level >= level_full_light;
    return all_full(c.levels, std::clamp<int>(c.flags & cspace_ncomps, 1, 4));
}

// With WhiteKnockout, white objects knock out even when they overprint.
bool overprints(const rip_context* ctx) {
    return ctx->gs->overprint() && !(ctx->params.white_knockout && is_white(ctx->gs->colour));
}

// With BlackOverprint, pure black leaves cyan, magenta and yellow alone.
bool black_alone(const gstate& gs) {
    const uint16_t* d = gs.colour.derived;
    // Cyan, magenta and yellow stand side by side in `derived`, so one range of three covers them.
    // Full light means no ink, and black at 0 is solid.
    return (gs.paint_flags & paint_black_overprint) && all_full(d + colorant_cyan, 3) && d[colorant_black] == 0;
}

// The colorants are a whole process family that the device doesn't render one by one.
bool devicen_is_process_set(rip_context* ctx, const colour_record& c) {
    // A family counts only when each member is named by the colour and none has a plane of its
    // own. One missing or renderable member is enough to refuse it. Other colorants may be named
    // beside the family.
    const auto whole_family = [&](int first, int n) {
        for (int i = first; i < first + n; ++i)
            if (std::find(c.dn_names, c.dn_names + c.dn_count, process_colorant_names[i]) == c.dn_names + c.dn_count ||
                renderable(ctx, process_colorant_names[i]))
                return false;
        return true;
    };
    return whole_family(colorant_red, 3) || whole_family(colorant_cyan, 4);
}

} // namespace

uint16_t colorant_value_by_name(const rip_context* ctx, ps_value name) {
    const auto* table = static_cast<const colorant_levels*>(ctx->gs->transfer_samples);
    if (!table)
        return level_full_light;
    const int index = colorant_process_index(name);
    // Flipping the bit of value 4 leads to the partner four places away: place 1 gives 5, and 5
    // gives 1. A colorant outside the process set has no partner, so its own name is simply tried
    // again.
    const ps_value complement = index < 0 ? name : process_colorant_names[index ^ 4];
    // The names are the outer loop, so their order decides and not the order of the rows: a row
    // for the colorant itself beats one for "All" even if it stands later. Among rows of the same
    // name the first wins.
    for (ps_value wanted : {name, complement, "All"_n, "Default"_n})
        for (int32_t i = 0; i < table->count; ++i)
            if (table->rows[i].name == wanted)
                return table->rows[i].level;
    return level_full_light;
}

namespace {

// Paper is erased with white, a gray colour: the functions of cyan, magenta and yellow don't apply to it. They do on
// pages whose inks are all found by name, where `index` is -1.
uint16_t erased_value(const rip_context* ctx, int index, ps_value name) {
    // An index of -1 lies outside the range, so such inks are looked up even if they are called
    // cyan, magenta or yellow.
    const bool spared = index >= colorant_cyan && index <= colorant_yellow;
    return spared ? level_full_light : colorant_value_by_name(ctx, name);
}

} // namespace

uint16_t colorant_value(rip_context* ctx, int k, ps_value name) {
    const gstate& gs = *ctx->gs;
    const colour_record& c = gs.colour;
    // The order of the tests from here on matters, as each return hides the cases below it. While
    // erasing, paints_none is false, so an erase gets past this test even if the current colour
    // paints nothing.
    if (paints_none(gs))
        return level_unpainted;
    if (c.colorant == "All"_n)
        return c.sep_level;
    if (gs.erasing())
        return erased_value(ctx, k, name);

    const bool process_plane = k >= 0 && k < process_colorant_count;
    // This is used twice below: for the plain process colours, and at the end for separations and
    // DeviceN colours that don't name this plane.
    const bool spared_by_black = k >= colorant_cyan && k <= colorant_yellow && black_alone(gs);
    if (c.flags & cspace_separation) {
        // Where red is no ink of the device but one of its lights, red ink is a colour like others.
        const auto has_plate = [&] {
            const int own = colorant_process_index(c.colorant);
            const bool is_light = own >= colorant_red && own <= colorant_blue;
            return renderable(ctx, c.colorant) && (!is_light || colour_colorant_is_listed(ctx, c.colorant));
        };
        // A separation without a plate is painted through its process equivalent. One with a plate
        // goes on: its own plane takes sep_level, and other planes fall through to the last line.
        // For example, a rendered spot colour on the cyan plane either leaves it alone or knocks
        // it out.
        if (process_plane && !has_plate())
            return c.derived[k];
        if (c.colorant == name)
            return c.sep_level;
    } else if ((c.flags & cspace_devicen) && !c.dn_not_rendered) {
        // A plane that the colour names takes its level directly. The process equivalent serves
        // only if the plane isn't named and the colorants include a whole family without planes of
        // its own.
        for (int i = 0; i < c.dn_count; ++i)
            if (c.dn_names[i] == name)
                return c.dn_levels_out[i];
        if (process_plane && devicen_is_process_set(ctx, c))
            return c.derived[k];
    } else if (process_plane) {
        return spared_by_black ? level_unpainted : c.derived[k];
    }
    // The colour says nothing about this plane.
    return overprints(ctx) || spared_by_black ? level_unpainted : colorant_value_by_name(ctx, name);
}

namespace {

// The channels of a pixel in the order of their family: red, green, blue and opacity, or cyan, magenta, yellow and
// black.
template<class Channel> struct pixel_channels {
    // `full` is the largest value that unit() gives for 16-bit channels, and all ones for 8-bit
    // ones. Complements are taken from it.
    static constexpr bool wide = sizeof(Channel) == 2;
    static constexpr uint64_t full = wide ? level_full_light : 0xFF;

    // By default the whole pixel is replaced. The take_ methods change these arrays, and placed()
    // then turns them into bit masks.
    uint64_t values[4] = {};
    bool painted[4] = {true, true, true, true};
    bool merged[4] = {};

    // A 16-bit channel is capped at full light, so larger levels can't leave the range. An 8-bit
    // channel keeps the high byte: 0x8034 becomes 0x80.
    static uint64_t unit(uint16_t level) { return wide ? std::min(level, level_full_light) : level >> 8; }

    // Takes the colorants of a DeviceN colour that lie among the `count` process colorants from `first` on.
    void take_devicen(const gstate& gs, int first, int count, bool complemented) {
        const colour_record& c = gs.colour;
        bool named[4] = {};
        for (int i = 0; i < c.dn_count; ++i)
            if (const int k = colorant_process_index(c.dn_names[i]) - first; k >= 0 && k < count) {
                values[k] = complemented ? full - unit(c.dn_levels_out[i]) : unit(c.dn_levels_out[i]);
                // A colorant may be named and still be marked unpainted. It then counts as not
                // named, so overprinting leaves its channel alone.
                named[k] = c.dn_levels_out[i] != level_unpainted;
            }
        // Without overprint `painted` stays as it was, and channels that aren't named are written
        // with the values they already hold. With it only the named ones are written; a family of
        // three leaves the fourth channel out.
        if (gs.overprint())
            std::copy(named, named + 4, painted);
    }

    // These two return false when the current colour paints nothing.
    bool take_additive(rip_context* ctx) {
        const gstate& gs = *ctx->gs;
        const colour_record& c = gs.colour;
        const bool separation = c.flags & cspace_separation;
        values[3] = full;
        if (c.flags & cspace_devicen && !c.dn_not_rendered) {
            take_devicen(gs, colorant_red, 3, true);
            return true;
        }
        const int index = separation ? colorant_process_index(c.colorant) : -1;
        // A separation with a plate of its own adds no colour here. It clears the pixel to the
        // table's levels with opacity 0, just as an erase does, or leaves it alone when it
        // overprints.
        if (gs.erasing() || (separation && index < 0 && c.colorant != "All"_n && renderable(ctx, c.colorant))) {
            if (gs.overprint() && !gs.erasing())
                return false;
            for (int i = 0; i < 3; ++i)
                values[i] = unit(colorant_value_by_name(ctx, process_colorant_names[i]));
            values[3] = 0;
        } else if (separation && c.colorant == "All"_n) {
            std::fill_n(values, 4, unit(c.sep_level));
        } else {
            for (int i = 0; i < 3; ++i)
                values[i] = unit(c.derived[i]);
        }
        return true;
    }

    bool take_subtractive(rip_context* ctx) {
        const gstate& gs = *ctx->gs;
        const colour_record& c = gs.colour;
        const bool merging = gs.paint_flags & paint_merge;
        for (int i = 0; merging && i < 4; ++i)
            merged[i] = c.flags & colour_cyan_untouched << i;
        if (gs.erasing()) {
            for (int i = 0; i < 4; ++i)
                values[i] = unit(erased_value(ctx, colorant_cyan + i, process_colorant_names[colorant_cyan + i]));
            return true;
        }
        // These are the levels for inks that the colour doesn't name. They must be set first,
        // because the branches below overwrite only the inks that it does name.
        if (c.flags & (cspace_separation | cspace_devicen))
            for (int i = 0; i < 4; ++i)
                values[i] = unit(colorant_value_by_name(ctx, process_colorant_names[colorant_cyan + i]));
        if (c.flags & cspace_devicen && !c.dn_not_rendered) {
            take_devicen(gs, colorant_cyan, 4, false);
            return true;
        }
        if (c.flags & cspace_separation) {
            if (c.colorant == "All"_n) {
                std::fill_n(values, 4, unit(c.sep_level));
                return true;
            }
            // Lights and colorants outside the process set give a negative number here, and go on
            // to the test for a plate of their own.
            if (const int ink = colorant_process_index(c.colorant) - colorant_cyan; ink >= 0) {
                take_one_ink(gs, ink);
                return true;
            }
            // The ink goes to its own plate. In this pixel it only knocks out, with the table's
            // levels set above, or paints nothing when it overprints.
            if (renderable(ctx, c.colorant))
                return !gs.overprint();
        }
        const bool black_only = black_alone(gs);
        for (int i = 0; i < 4; ++i) {
            const uint16_t level = c.derived[colorant_cyan + i];
            values[i] = unit(level);
            // When merging, an unpainted level doesn't exclude its channel, since `merged` already
            // says how to treat it. Black that stands alone still restricts painting to the last
            // channel.
            painted[i] = (merging || level != level_unpainted) && (!black_only || i == 3);
        }
        return true;
    }

    void take_one_ink(const gstate& gs, int ink) {
        values[ink] = unit(gs.colour.sep_level);
        // One merged channel is enough to show that merging is on. The flags are then set anew, so
        // that all inks but this one are combined with what is there: for magenta, ink 1, they
        // become true, false, true, true. Without them overprint paints this ink alone.
        if (std::ranges::find(merged, true) != std::end(merged)) {
            for (int k = 0; k < 4; ++k)
                merged[k] = k != ink;
        } else if (gs.overprint()) {
            for (int k = 0; k < 4; ++k)
                painted[k] = k == ink;
        }
    }

    pixel_paint placed(const band_writer& writer) const {
        constexpr uint64_t ones = static_cast<Channel>(~0);
        pixel_paint paint{};
        for (int i = 0; i < 4; ++i) {
            // chan_pos counts channels from the low end of the word. Position 2 gives a shift of
            // 16 with 8-bit channels and 32 with 16-bit ones. Each value must fit its channel, or
            // it would spill into the next.
            const size_t shift = writer.chan_pos[i] * 8 * sizeof(Channel);
            paint.pixel |= values[i] << shift;
            // The value is put into the pixel even if its channel isn't painted, so the pixel
            // means nothing without its masks.
            if (painted[i])
                paint.painted |= ones << shift;
            if (merged[i])
                paint.merged |= ones << shift;
        }
        return paint;
    }
};

} // namespace

// `paint` is filled in only on success; after false it keeps what it held.
template<class Channel> bool pixel_word(rip_context* ctx, const band_writer* writer, pixel_paint& paint) {
    if (paints_none(*ctx->gs))
        return false;
    pixel_channels<Channel> channels;
    if (!(writer->format & bw_composite ? channels.take_additive(ctx) : channels.take_subtractive(ctx)))
        return false;
    paint = channels.placed(*writer);
    return true;
}

// The body of the template is visible only here, so these are the channel types that other sources
// can link with. They match the extern declarations in the header.
template bool pixel_word<uint8_t>(rip_context*, const band_writer*, pixel_paint&);
template bool pixel_word<uint16_t>(rip_context*, const band_writer*, pixel_paint&);

} // namespace rip

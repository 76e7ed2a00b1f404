// Components that programs give, as the levels of a colour record. Lookup procedures and tint transforms run on the
// way.
#include "rip/colour/cie.h"
#include "rip/colour/colourinternal.h"
#include "rip/colour/procedures.h"
#include "rip/functions/function.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

constexpr int full = level_full_light;
uint16_t level(float light) { return level_of(light); }
// Levels count light, so ink is turned round: the more ink, the lower the level.
uint16_t ink_level(float ink) { return static_cast<uint16_t>(full - level_of(ink)); }

// Reads the alternate space's components that a procedure has left, and sets them.
rip_status take_values(rip_context* ctx, colour_record& c, bool overprint, bool mode) {
    const auto n = static_cast<int>(c.flags & cspace_ncomps);
    if (!ps_has_operands(ctx, n))
        return rip_status::stackunderflow;
    float v[4] = {};
    // The first of n operands lies n - 1 below the top, at op - 2 for three components.
    if (rip_status status = ps_pop_floats(ctx, ctx->op - n + 1, v, n); status != rip_status::ok)
        return status;
    const rip_status status = colour_set_values(ctx, c, {v, static_cast<size_t>(n)}, overprint, mode);
    // Frames that were pushed don't touch these operands.
    if (!failed(status))
        ps_pop(ctx, n);
    return status;
}

// ----- procedures on the way

enum class map_kind : int32_t { indexed, separation, devicen };

// Calls a procedure with what lies on the stack and takes the components that it leaves.
struct colour_map_frame {
    // Held by pointer, so the record has to stay where it is until the procedure has run.
    colour_record* colour;
    ps_value procedure; // of the colour's space
    map_kind kind;
    bool overprint, overprint_mode;
    // Has to be 0 in a new frame, so that the procedure runs before its results are taken.
    int32_t stage;

    ps_value run(cont_frame& frame) {
        // The stage moves on before the work is done. If taking the components pushes another
        // frame, as for an indexed space over a separation, the next call here just ends this one.
        switch (stage++) {
        case 0:
            return procedure;
        case 1:
            // A lookup procedure leaves components of the base space, which may itself be a
            // separation or DeviceN. A tint transform leaves those of the alternate space, and
            // colour_set_components would take them for tints again, since the flags still name
            // the special space.
            return kind == map_kind::indexed ? colour_set_components(frame.ctx, *colour, overprint, overprint_mode)
                                             : take_values(frame.ctx, *colour, overprint, overprint_mode);
        default:
            return rip_status::ok;
        }
    }
};

// Only schedules the call: the result "again" means that the colour is set later, by the frame.
// What the procedure needs must already be on the stack, and the caller takes it off if this
// fails.
rip_status push_map(rip_context* ctx, map_kind kind, ps_value procedure, colour_record& c, bool overprint, bool mode) {
    // Indexed by map_kind, so both lists must keep the same order.
    static constexpr ps_value markers[] = {"@indexedmap"_n, "@tinttransform"_n, "@deviceNmap"_n};
    auto* frame = ps_push_frame<colour_map_frame>(ctx, 0, markers[static_cast<int>(kind)]);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->colour = &c;
    frame->procedure = procedure;
    frame->kind = kind;
    frame->overprint = overprint;
    frame->overprint_mode = mode;
    return rip_status::again;
}

// Most tint transforms only compute and need no interpreter. False: this one does. One that fails gives zeros in a
// document, as in other readers, and its page model tells of that once. A program gets the error from the interpreter.
bool transform(rip_context* ctx, colour_record& c, ps_value procedure, std::span<const float> tints, bool overprint,
               bool mode, rip_status& status) {
    const size_t n = c.flags & cspace_ncomps;
    // Each tint is an input from 0 to 1, and the function has to give as many outputs as the
    // alternate space has components.
    const auto f =
        procedure_function(ctx, {procedure, std::vector<float_range>(tints.size(), {0, 1}), static_cast<int32_t>(n)});
    float v[4];
    // True with a failed status: the caller returns it and doesn't try the interpreter, which
    // would do the same work again.
    if (f && failed(status = rip_spend(ctx, f->work()))) // It may be as long as the whole document.
        return true;
    // A function of another shape is left to the interpreter. The limit of 4 also guards the array
    // v.
    if (!f || f->domain.size() != tints.size() || static_cast<size_t>(f->outputs) != n || n > 4)
        return false;
    if (failed((*f)(tints.data(), v))) {
        if (!ctx->params.repair_broken_pdf || !(ctx->gs->state_flags & state_document_content))
            return false;
        // The zeros then take the same way as computed components.
        std::fill_n(v, n, 0.0F);
    }
    status = colour_set_values(ctx, c, {v, n}, overprint, mode);
    return true;
}

// ----- DeviceN

// The tints are stored. Those of colours that aren't painted as themselves go through the tint transform.
rip_status finish_devicen(rip_context* ctx, colour_record& c, bool overprint, bool mode, bool marked = false) {
    // Done for both kinds of colour, so the record has its own ink levels even when the alternate
    // space is painted.
    for (int i = 0; i < c.dn_count; ++i)
        c.dn_levels[i] = c.dn_levels_out[i] = ink_level(c.dn_tints[i]);
    if (!c.dn_not_rendered) {
        c.flags &= ~uint32_t{colour_transient};
        // Colours that are only being derived stop here, with their levels filled in.
        return c.flags & colour_derive_only ? rip_status::ok : colour_finish_devicen(ctx, c, overprint);
    }
    const ps_array* space = colour_special_space(c, cspace_devicen);
    if (!space)
        return rip_status::typecheck;
    const ps_value procedure = space->items[3];
    rip_status status;
    // A marked colour has one more operand under its tints, which the compiled function would not
    // get, so it goes to the interpreter.
    if (!marked && transform(ctx, c, procedure, {c.dn_tints, c.dn_count}, overprint, mode, status))
        return status;
    RETURN_IF_FAILED(ps_ostack_reserve(ctx, c.dn_count));
    // The first tint goes deepest, as the tint transform expects its operands.
    for (int i = 0; i < c.dn_count; ++i)
        *++ctx->op = ps_value::of_real(c.dn_tints[i]);
    status = push_map(ctx, map_kind::devicen, procedure, c, overprint, mode);
    // No frame will use them, so the tints come off again.
    if (failed(status))
        ps_pop(ctx, c.dn_count);
    return status;
}

// Unlike take_values, this pops before the colour is finished, because finish_devicen may push the
// tints again for the tint transform.
rip_status take_devicen(rip_context* ctx, colour_record& c, bool overprint, bool mode) {
    const int n = c.dn_count;
    if (!ps_has_operands(ctx, n))
        return rip_status::stackunderflow;
    const ps_value* first = ctx->op - n + 1;
    // All operands are checked before the first is stored, so a typecheck leaves the old tints
    // whole. It also lets the next loop drop the result of each conversion.
    for (int i = 0; i < n; ++i)
        if (!first[i].is_number())
            return rip_status::typecheck;
    for (int i = 0; i < n; ++i)
        static_cast<void>(ps_get_unit_float(first[i], &c.dn_tints[i]));
    ps_pop(ctx, n);
    return finish_devicen(ctx, c, overprint, mode);
}

// The colorants of an image program's duotones come with an extra operand.
bool wants_duotone_mark(rip_context* ctx, const colour_record& c) {
    // The second name is tried only when the first doesn't give an array.
    ps_value list = ps_load(ctx, "PSDuotoneList"_n);
    if (!ps_is_array(list))
        list = ps_load(ctx, "PhotoshopDuotoneList"_n);
    const ps_array* space = colour_special_space(c, cspace_devicen);
    const ps_value transform = space ? space->items[3] : ps_no_value;
    if (!ps_is_array(list) || !ps_is_array(transform))
        return false;
    const auto *names = list.as<ps_array>(), *steps = transform.as<ps_array>();
    // The transform has to begin with an integer one above the number of colorants: with two
    // colorants, it starts with 3.
    if (names->length != c.dn_count || steps->length == 0 || !steps->items[0].is_int() ||
        steps->items[0].integer() != c.dn_count + 1)
        return false;
    // The names must agree in order too, as each is compared with the colorant at the same place.
    for (uint32_t i = 0; i < names->length; ++i) {
        const ps_value name = ps_to_name(ctx, names->items[i]);
        if (!name.is_name() || !(name.literal() == c.dn_names[i]))
            return false;
    }
    return true;
}

// DeviceN starts with every tint at 1. The mark is looked for only if the tint transform is going
// to run, and it is pushed before finish_devicen pushes the tints, so it lies beneath them.
rip_status initial_devicen(rip_context* ctx, colour_record& c, bool overprint, bool mode) {
    std::fill_n(c.dn_tints, c.dn_count, 1.0F);
    const bool marked = c.dn_not_rendered && wants_duotone_mark(ctx, c);
    if (marked)
        if (rip_status status = ps_push(ctx, ps_true); failed(status))
            return status;
    return finish_devicen(ctx, c, overprint, mode, marked);
}

} // namespace

// Converts the first three in place and leaves v[3] alone. The hue wraps round: 1.25 counts as
// 0.25, which is sextant 1.5, so i = 1 and f = 0.5. With saturation and brightness 1 that gives p
// = 0 and q = 0.5, and row 1 yields 0.5, 1, 0.
void hsb_to_rgb(float (&v)[4]) {
    const float brightness = v[2], saturation = std::min(v[1], 1.0F);
    if (saturation <= 0) {
        // Without saturation the hue has no say; v[2] holds the brightness already.
        v[0] = v[1] = brightness;
        return;
    }
    const float sextant = (v[0] - std::floor(v[0])) * 6;
    const auto i = static_cast<int>(sextant);
    const float f = sextant - static_cast<float>(i);
    const float p = (1 - saturation) * brightness, q = (1 - f * saturation) * brightness,
                t = (1 - (1 - f) * saturation) * brightness, b = brightness;
    const float rgb[6][3] = {{b, t, p}, {q, b, p}, {p, b, t}, {p, q, b}, {t, p, b}, {b, p, q}};
    // A hue just below 0 can round up to sextant 6, so the index is held within the six rows.
    std::copy_n(rgb[std::clamp(i, 0, 5)], 3, v);
}

// ----- whole colours

rip_status colour_set_initial(rip_context* ctx, colour_record& c, int code, bool overprint) {
    gstate* gs = ctx->gs;
    if (code & cspace_pattern)
        return rip_status::ok;
    // Cleared before the branches, since colour_set_values treats an index of 0 or more as an ICC
    // profile.
    c.icc_index = -1;
    const bool mode = gs->overprint_mode();
    // Tested first, because an indexed colour also carries the flags of its base space. Index 0 is
    // looked up, and the base gets its components from there.
    if (code & cspace_indexed)
        return colour_set_indexed(ctx, c, 0, overprint, mode);
    if (code & cspace_devicen)
        return initial_devicen(ctx, c, overprint, mode);
    if (code & cspace_separation) {
        // For black over a gray family, colour_set_separation itself writes only levels[0], and
        // the other three keep this value.
        std::fill_n(c.levels, 4, level_unpainted);
        return colour_set_separation(ctx, c, 1, overprint, mode);
    }
    if (code & cspace_cie) {
        // The CIE tables have to be dropped before the colour is rendered, which happens here with
        // no components given.
        if (rip_status status = gs_params_invalidate(ctx, gs, cie_tables); status != rip_status::ok)
            return status;
        return cie_colour_render(ctx, c, {}, code & cspace_final, c.space, overprint, mode);
    }
    // The other device spaces start as black with all components 0. CMYK starts as 0, 0, 0, 1: the
    // first three levels have full light, as no ink lies there, and the fourth has none.
    const bool cmyk = code == cspace_cmyk;
    std::fill_n(c.values, 3, 0.0F);
    c.values[3] = 1;
    std::fill_n(c.levels, 3, cmyk ? level_full_light : level_no_light);
    c.levels[3] = level_no_light;
    return colour_derive_levels(ctx, c, c.flags, overprint, mode);
}

// Takes from the stack as many operands as the space wants: one for each colorant of DeviceN, a
// single tint for a separation, or else the plain components. The frame of an indexed lookup comes
// here too, with the flags of the base space.
rip_status colour_set_components(rip_context* ctx, colour_record& c, bool overprint, bool mode) {
    if (c.flags & cspace_devicen)
        return take_devicen(ctx, c, overprint, mode);
    if (!(c.flags & cspace_separation))
        return take_values(ctx, c, overprint, mode);
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    float tint;
    if (!ps_get_float(*ctx->op, &tint))
        return rip_status::typecheck;
    // Popped first, as colour_set_separation may push the tint again for its procedure.
    ps_pop(ctx);
    return colour_set_separation(ctx, c, tint, overprint, mode);
}

// Where components of device, ICC and alternate spaces become levels. CIE-based ones leave early
// for cie_colour_render; the others are clamped and compared with the old levels, and the derived
// levels are worked out only if something changed.
rip_status colour_set_values(rip_context* ctx, colour_record& c, std::span<float> given, bool overprint, bool mode) {
    // Kept because the flags are changed below, while later tests need them as they came.
    const uint32_t before = c.flags;
    const size_t n = before & cspace_ncomps;
    // Components that weren't given count as 0, and any beyond n are dropped.
    float v[4] = {};
    std::copy_n(given.begin(), std::min(given.size(), n), v);
    // One flag with two meanings: three components are HSB, and with four, inks outside 0 to 1 are
    // left unpainted.
    const bool special = before & colour_hsb_or_overprint, spares_inks = special || ctx->params.cmyk_plane_mask;
    if (special && n == 3)
        hsb_to_rgb(v);
    c.flags &= ~uint32_t{colour_hsb_or_overprint};

    // Device colours may stand for a CIE-based space of the page, but those of an ICC profile only come as such.
    const page_params* page = ctx->gs->page_device;
    int code = static_cast<int>(before & cspace_final);
    ps_value space = c.space;
    // The code equals n only when no other bit of the final space is set, which makes it a device
    // space. The page's default for that number of components then replaces both the code and the
    // space.
    if (code == static_cast<int>(n) && c.icc_index == -1 && page && page->default_codes[n] & cspace_cie) {
        code = static_cast<int>(page->default_codes[n]);
        space = page->default_spaces[n];
    }
    if (code & cspace_cie)
        return cie_colour_render(ctx, c, {v, n}, code & cspace_final, space, overprint, mode);

    // Colours of these spaces are derived even if their levels come out the same.
    bool changed = before & (cspace_separation | cspace_indexed | cspace_devicen | cspace_pattern);
    float low[3] = {0, 0, 0}, high[3] = {1, 1, 1};
    if (n == 3 && c.icc_index >= 0) {
        int32_t profile = c.icc_index;
        // The profile index goes in and the answer comes back in the same variable. A device that
        // doesn't handle the question leaves the ranges at 0 to 1.
        const rip_status status = dev_ask<control::lab_profile>(ctx, profile);
        if (status == rip_status::handled && profile) {
            low[1] = low[2] = -128;
            high[0] = 100;
            high[1] = high[2] = 127;
        } else if (failed(status)) {
            return status;
        }
    }
    for (size_t i = 0; i < n; ++i) {
        uint16_t l;
        if (n == 4) {
            // The range is tested before the clamp. An ink of -1 in an overprint colour gives
            // level_unpainted, while the component is kept as 0.
            l = ink_level(v[i]);
            if (spares_inks && (v[i] < 0 || v[i] > 1))
                l = level_unpainted;
            v[i] = std::clamp(v[i], 0.0F, 1.0F);
        } else if (n == 3) {
            v[i] = std::clamp(v[i], low[i], high[i]);
            // The range is scaled to 0 to 1 first: in Lab a lightness of 50 gives 0.5, and a
            // second component of 0 gives 128 / 255.
            l = level((v[i] - low[i]) / (high[i] - low[i]));
        } else {
            l = level(v[i]);
            v[i] = std::clamp(v[i], 0.0F, 1.0F);
        }
        changed |= c.levels[i] != l;
        c.levels[i] = l;
    }
    // For the special spaces these are components of the alternate or base space, not what the
    // program gave, so they aren't kept as the colour's values.
    if (!(before & (cspace_separation | cspace_indexed | cspace_devicen)))
        std::copy_n(v, n, c.values);
    // Works once: it forces the levels to be derived this time and is cleared.
    if (c.flags & colour_force_update) {
        c.flags &= ~uint32_t{colour_force_update};
        changed = true;
    }
    return changed ? colour_derive_levels(ctx, c, before & 0x7FFF, overprint, mode) : rip_status::ok;
}

rip_status colour_set_indexed(rip_context* ctx, colour_record& c, int64_t index, bool overprint, bool mode) {
    const ps_array* space = colour_special_space(c, cspace_indexed);
    if (!space)
        return rip_status::typecheck;
    const ps_value lookup = space->items[3];
    // The third item of the space is the highest index. If it is 15, then 20 becomes 15 and -3
    // becomes 0.
    index = std::clamp<int64_t>(index, 0, space->items[2].integer());
    c.index = static_cast<uint16_t>(index);
    // A lookup that isn't a string is run as a procedure, with the index as its operand. The frame
    // takes the components once it has finished.
    if (!ps_is_string(lookup)) {
        if (rip_status status = ps_push(ctx, ps_value::of_int(index)); failed(status))
            return status;
        const rip_status status = push_map(ctx, map_kind::indexed, lookup, c, overprint, mode);
        if (failed(status))
            ps_pop(ctx);
        return status;
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(lookup.as<ps_string>()->text().data());
    if (c.flags & cspace_devicen) {
        // The table holds one byte for each colorant, entry after entry. With two colorants, index
        // 3 reads bytes 6 and 7.
        for (int i = 0; i < c.dn_count; ++i)
            c.dn_tints[i] = static_cast<float>(bytes[index * c.dn_count + i]) / 255;
        return finish_devicen(ctx, c, overprint, mode);
    }
    if (c.flags & cspace_separation)
        return colour_set_separation(ctx, c, static_cast<float>(bytes[index]) / 255, overprint, mode);
    const size_t n = c.flags & cspace_ncomps;
    float v[4], ranges[8];
    colour_component_ranges(ctx, c, ranges);
    // Bytes run over the range of each component: 0 gives the lower end and 255 the upper. For a
    // range of -128 to 127, byte 128 gives 0.
    for (size_t i = 0; i < n; ++i)
        v[i] = ranges[2 * i] + static_cast<float>(bytes[static_cast<size_t>(index) * n + i]) *
                                   (ranges[2 * i + 1] - ranges[2 * i]) / 255;
    return colour_set_values(ctx, c, {v, n}, overprint, mode);
}

// Tries the cheapest way first: a linear tint, then a function, then the interpreter. Colorants
// that are process inks skip the last two and set their levels directly.
rip_status colour_set_separation(rip_context* ctx, colour_record& c, float tint, bool overprint, bool mode) {
    tint = std::clamp(tint, 0.0F, 1.0F);
    const uint16_t l = ink_level(tint);
    c.tint() = tint;
    c.sep_level = c.tint_level = l;
    const ps_array* space = colour_special_space(c, cspace_separation);
    if (!space)
        return rip_status::typecheck;
    const ps_value procedure = space->items[3];
    // The first four items of such a procedure are the components at full tint, so it needn't run.
    // Components 0, 0.5, 1, 0 at tint 0.5 become 0, 0.25, 0.5, 0.
    if (c.flags & colour_linear_tint && ps_is_array(procedure) && procedure.as<ps_array>()->length == 5) {
        float v[4];
        for (size_t i = 0; i < 4; ++i) {
            if (!ps_get_float(procedure.as<ps_array>()->items[i], &v[i]))
                return rip_status::typecheck;
            v[i] *= tint;
        }
        return colour_set_values(ctx, c, v, overprint, mode);
    }
    if (!colour_colorant_is_process(ctx, c.colorant)) {
        rip_status status;
        if (transform(ctx, c, procedure, {&tint, 1}, overprint, mode, status))
            return status;
        // The interpreter's way: the tint is the operand, and it is taken off again if the frame
        // can't be pushed.
        RETURN_IF_FAILED(ps_push(ctx, ps_value::of_real(tint)));
        status = push_map(ctx, map_kind::separation, procedure, c, overprint, mode);
        if (failed(status))
            ps_pop(ctx);
        return status;
    }

    // Process colorants need no tint transform.
    const uint32_t family = c.flags & cspace_ncomps;
    const int index = colorant_process_index(c.colorant);
    if (index == colorant_all) {
        // This colorant marks every plane alike, whatever the family.
        std::fill_n(c.levels, 4, l);
    } else if (family == cspace_gray) {
        // In gray, a coloured ink darkens by its weight: where the low bits of the index are 1, a
        // tint of 0.5 gives ink_level(0.2935). A negative index leaves the level as it was.
        static constexpr float weights[3] = {0.299F, 0.587F, 0.114F};
        if (index == colorant_gray || index == colorant_black)
            c.levels[0] = l;
        else if (index >= 0)
            c.levels[0] = ink_level(weights[index & 3] * tint);
    } else {
        // Starts with no ink on any plane, so only those the colorant touches get darker.
        std::fill_n(c.levels, 4, level_full_light);
        const bool rgb = family == cspace_rgb;
        for (int i = 0; i < 3; ++i)
            if (index == colorant_cyan + i || (index >= colorant_red && index <= colorant_blue && index != i) ||
                (rgb && (index == colorant_gray || index == colorant_black)))
                c.levels[i] = l;
        if (!rgb && (index == colorant_gray || index == colorant_black))
            c.levels[3] = l;
    }
    return colour_derive_levels(ctx, c, c.flags, overprint, mode);
}

} // namespace rip

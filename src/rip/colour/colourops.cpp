// setcolorspace, setcolor and their kin.
#include "rip/colour/cie.h"
#include "rip/colour/colour.h"
#include "rip/colour/colourinternal.h"
#include "rip/colour/operators.h"
#include "rip/fonts/font.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Turns the colour operators into changes of the graphics state's colour record, and reads that
// record back as operands. A space is classified, checked and installed first, and a colour is
// then taken from the operand stack by the record's flags: a pattern, an index or components.
// Operators for device colours install their space themselves and join the same path. Where
// `text_fixed_colour` gives a counter, the setting operators leave the colour alone and just keep
// the stack in step. Reading goes through one reduction to gray, RGB or CMYK, from which the other
// models are computed.
constexpr float full_level = level_full_light;

// ----- spaces

// How many operands setcolor takes in a space that is not going to be installed.
int operands_in_space(ps_value space, bool underlying = false) {
    // A name or a short array gives null here, so the tests below need no length checks of their
    // own.
    const auto element = [space](uint32_t i) {
        return ps_is_array(space) && i < space.as<ps_array>()->length ? space.as<ps_array>()->items[i] : ps_null;
    };
    const ps_value family = (space.is_name() ? space : element(0)).literal(), first = element(1);
    int32_t n = 1;
    // A family that none of these tests catches, such as Indexed or Separation, takes one operand.
    for (const ps_value known : {"DeviceRGB"_n, "CIEBasedABC"_n, "CIEBasedDEF"_n, "CalRGB"_n, "Lab"_n})
        if (family == known)
            return 3;
    if (family == "DeviceCMYK"_n || family == "CIEBasedDEFG"_n)
        return 4;
    if (family == "DeviceN"_n && ps_is_array(first))
        return static_cast<int>(first.as<ps_array>()->length);
    // The dictionary counts as one operand and the underlying space adds its own: [/Pattern
    // /DeviceRGB] gives 1 + 3 = 4. `underlying` ends the recursion after one level, so a Pattern
    // inside a Pattern counts as 1.
    if (family == "Pattern"_n && !first.is_null() && !underlying)
        return 1 + operands_in_space(first, true);
    if (family == "ICCBased"_n && ps_is_dict(first))
        static_cast<void>(ps_get_int(ps_dict_get(first.as<ps_dict>(), "N"_n), &n));
    // An ICCBased dictionary may hold an N of zero or less. One operand is then assumed.
    return std::max(n, 1);
}

rip_status op_setcolorspace(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // The space isn't installed here. Its operand count is stored instead, so that a later
    // setcolor knows how much to pop without knowing the space.
    if (int* operands = text_fixed_colour(ctx)) {
        *operands = operands_in_space(*ctx->op);
        ps_pop(ctx);
        return rip_status::ok;
    }
    // Tint transforms find their own operands only.
    const ps_value space = *ctx->op--;
    const rip_status status = colour_set_space(ctx, space);
    // The popped operand's reference stayed with `space`. A failure hands it back to the stack, so
    // the operator leaves its operand as it found it. Any other status, even one that isn't plain
    // ok, releases it.
    if (failed(status))
        *++ctx->op = space;
    else
        ps_unref(ctx, space);
    return status;
}

rip_status op_currentcolorspace(rip_context* ctx, ps_object*) {
    const ps_value space = ctx->gs->colour.space;
    if (space.is_object())
        return ps_push_ref(ctx, space);
    // A space kept as a bare name is returned as an array of one element, so a program gets an
    // array for /DeviceGray too.
    const ps_owner array(ctx, ps_array_new(ctx, 1, ctx->vm_mode));
    if (!array)
        return rip_status::VMerror;
    array->items[0] = space;
    return ps_push_ref(ctx, array.get());
}

// ----- colours

// Takes the pattern from the stack. handled: the colour is complete.
rip_status set_pattern(rip_context* ctx, colour_record& c) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    auto* dict = ctx->op->as<ps_dict>();
    if (!dict->represents || dict->represents->type != type_pattern)
        return rip_status::typecheck;
    auto* pattern = static_cast<pattern_record*>(dict->represents);
    // The record and the dictionary must point at each other. A dictionary that merely refers to
    // another one's pattern record is refused.
    if (pattern->dictionary != dict)
        return rip_status::typecheck;
    --ctx->op;
    ps_ref(pattern); // that to the dictionary is the stack's
    // The new pattern is referenced before the old one is released, so setting the same pattern
    // again can't free it in between.
    pattern_unref(ctx, std::exchange(c.pattern, pattern));
    // This keeps the lowest id among the patterns set, so it can only fall here: after ids 7 and 9
    // it is 7, after 4 it is 4.
    ctx->graphics->oldest_pattern_set = std::min(ctx->graphics->oldest_pattern_set, pattern->id);

    if (pattern->pattern_type == 2)
        if (rip_status status = gs_params_invalidate(ctx, ctx->gs, colour_space_tables); failed(status))
            return status;
    // An uncoloured tiling has no colours of its own. Its result is ok instead of handled, which
    // tells `colour_push_setcolor` to go on and take the underlying components, now on top of the
    // stack.
    const bool uncoloured = pattern->pattern_type == 1 && pattern->tiling->paint_type == 2;
    if (uncoloured)
        if (const ps_value profile = ps_dict_get(dict, "ICCBased"_n); profile.is_int())
            c.icc_index = static_cast<int32_t>(profile.integer());
    // The record may be another one than the graphics state's. The devices hear of the pattern
    // only when it becomes the current colour.
    if (&c == &ctx->gs->colour)
        if (rip_status status = send_pattern(ctx, reason_setup, pattern); failed(status))
            return status;
    // Last, as transfer functions may have to run for it.
    if (pattern->pattern_type == 2)
        if (rip_status status = image_colour_install(ctx, pattern->shading->colour); status != rip_status::ok)
            return status;
    return uncoloured ? rip_status::ok : rip_status::handled;
}

rip_status set_index(rip_context* ctx, colour_record& c, bool overprint, bool mode) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value operand = *ctx->op;
    // Programs that compute their indices give reals.
    float number;
    if (!ps_get_float(operand, &number))
        return rip_status::typecheck;
    // The clamp comes before the rounding so that a huge real can't overflow it. Values out of
    // range stay recognisable: -5 becomes -1 and 1e9 becomes 65536, while 2.6 becomes 3.
    const int64_t index = std::lround(std::clamp(number, -1.0F, 65536.0F));
    --ctx->op;
    // An unchanged index needs no work, except below a pattern, where the pattern itself may have
    // changed, or when an update is forced.
    const rip_status status = index == c.index && !(c.flags & (cspace_pattern | colour_force_update))
                                  ? rip_status::ok
                                  : colour_set_indexed(ctx, c, index, overprint, mode);
    // As in setcolorspace, the operand is off the stack while the colour is set and returns only
    // on failure.
    if (failed(status))
        *++ctx->op = operand;
    else
        ps_unref(ctx, operand);
    return status;
}

rip_status set_colour(rip_context* ctx) {
    const gstate* gs = ctx->gs;
    return colour_push_setcolor(ctx, ctx->gs->colour, gs->overprint(), gs->overprint_mode());
}

rip_status op_setcolor(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (const int* operands = text_fixed_colour(ctx)) {
        // The stored count may exceed what the program supplied, so the pop is limited to the
        // operands that exist.
        ps_pop(ctx, std::min(*operands, ps_operand_count(ctx)));
        return rip_status::ok;
    }
    if (ctx->gs->colour.is_pattern())
        if (const rip_status status = upcalls.renew_pattern(ctx, self); status != rip_status::ok)
            return status;
    // Only the top operand is looked at. Numbers, and the dictionary of a pattern, go the normal
    // way.
    if (!ps_is_array(*ctx->op))
        return set_colour(ctx);
    // An illustration program hands over arrays to a procedure of its own.
    const ps_value own = ps_load(ctx, "##_setcolor_##"_n);
    // Both names must be defined, otherwise an array is the wrong type. The array stays on the
    // stack as the procedure's operand.
    if (ps_load(ctx, "FreeHandDict"_n) == ps_no_value || own == ps_no_value)
        return rip_status::typecheck;
    return ps_exec(ctx, own);
}

rip_status use_device_space(rip_context* ctx, int n) {
    // The codes of the device spaces equal their component counts, 1, 3 and 4. The empty second
    // entry fills the gap at 2, so `n` must never be 2.
    static constexpr ps_value spaces[] = {"DeviceGray"_n, {}, "DeviceRGB"_n, "DeviceCMYK"_n};
    colour_record& c = ctx->gs->colour;
    // The flags must match exactly. After sethsbcolor the extra bit is still set, so the next
    // device colour installs its space again, which clears the way for a plain setrgbcolor.
    if (c.flags == static_cast<uint32_t>(n))
        return rip_status::ok;
    const rip_status status = gs_set_colour_space(ctx, spaces[n - 1], static_cast<uint32_t>(n));
    // Levels left from the former space mean nothing in this one, so they are marked as unpainted
    // until a colour is set.
    std::fill_n(c.levels, 4, level_unpainted);
    return status;
}

// The variant is the code of the device space, with colour_hsb_or_overprint for the operators that need it.
rip_status op_setdevicecolor(rip_context* ctx, ps_object* self) {
    const int variant = operator_variant(self), n = variant & 0xFF;
    float checked[4];
    if (!ps_has_operands(ctx, n))
        return rip_status::stackunderflow;
    // The numbers are checked before anything changes, so a bad operand leaves the space alone.
    // `ps_pop_floats` leaves the operands on the stack, from which `set_colour` takes them again.
    if (rip_status status = ps_pop_floats(ctx, ctx->op - n + 1, checked, n); status != rip_status::ok)
        return status;
    if (int* operands = text_fixed_colour(ctx)) {
        *operands = n;
        ps_pop(ctx, n);
        return rip_status::ok;
    }
    if (rip_status status = use_device_space(ctx, n); failed(status))
        return status;
    // The bit goes on after the space is installed and before the operands are taken. It stands
    // for HSB operands with the RGB code and for overprint with the CMYK code.
    ctx->gs->colour.flags |= static_cast<uint32_t>(variant) & colour_hsb_or_overprint;
    return set_colour(ctx);
}

// ----- reading colours

rip_status push_reals(rip_context* ctx, std::initializer_list<float> values) {
    // Room for the whole result is made first, so a full stack never receives part of it.
    if (rip_status status = ps_ostack_reserve(ctx, static_cast<int>(values.size())); failed(status))
        return status;
    for (float v : values)
        *++ctx->op = ps_value::of_real(v);
    return rip_status::ok;
}

rip_status op_currentcolor(rip_context* ctx, ps_object*) {
    const colour_record& c = ctx->gs->colour;
    const pattern_record* pattern = c.is_pattern() ? c.pattern : nullptr;
    // A coloured tiling or a shading has no components, so only its dictionary is returned.
    const bool has_components =
        !c.is_pattern() || !pattern || (pattern->pattern_type == 1 && pattern->tiling->paint_type == 2);
    const int n = has_components ? colour_ncomps(c) : 0;
    if (rip_status status = ps_ostack_reserve(ctx, n + 1); failed(status))
        return status;
    // The order mirrors setcolor. An uncoloured pattern over DeviceRGB gives red, green, blue and
    // then the dictionary on top. An indexed space returns the index, not the colour it selects.
    for (int i = 0; i < n; ++i) {
        if (c.flags & cspace_indexed)
            *++ctx->op = ps_value::of_int(c.index);
        else if (c.flags & cspace_devicen)
            *++ctx->op = ps_value::of_real(c.dn_tints[i]);
        else // A Separation has its tint there too.
            *++ctx->op = ps_value::of_real(c.values[i]);
    }
    if (c.is_pattern())
        *++ctx->op = pattern && pattern->dictionary ? ps_ref(ps_value(pattern->dictionary)) : ps_null;
    return rip_status::ok;
}

// The colour in the device space that it finally has. Inks and light both run from 0 to 1.
struct device_colour {
    uint32_t family; // 0: none
    float v[4];
};

// Reduces the current colour to a device family. A Separation or DeviceN bit that stays in the
// code matches none of the three families, so the result is none; clearing the bit exposes the
// device space beneath. With `ask` false, a Separation is always read through that space.
device_colour read_colour(rip_context* ctx, bool ask) {
    const colour_record& c = ctx->gs->colour;
    uint32_t code = c.flags & cspace_code & ~uint32_t{cspace_indexed};
    if (code & cspace_separation && (!ask || !colour_colorant_renderable(ctx, c.colorant)))
        code &= ~uint32_t{cspace_separation};
    if (code & cspace_devicen && c.dn_not_rendered)
        code &= ~uint32_t{cspace_devicen};
    device_colour result{code == cspace_gray || code == cspace_rgb || code == cspace_cmyk ? code : 0, {}};
    // In these spaces `values` doesn't hold device components, so they are recovered from the
    // levels.
    const bool from_levels = c.flags & (cspace_indexed | cspace_separation | cspace_devicen);
    for (uint32_t i = 0; i < result.family; ++i) {
        // Levels measure light, so CMYK inks are their complement: a quarter of full light gives
        // 0.25, or 0.75 of an ink. Levels above full count as full.
        const float light = std::min(static_cast<float>(c.levels[i]), full_level) / full_level;
        const float of_level = result.family == cspace_cmyk ? 1 - light : light;
        result.v[i] = from_levels ? of_level : c.values[i];
    }
    return result;
}

rip_status op_currentgray(rip_context* ctx, ps_object*) {
    const device_colour c = read_colour(ctx, false);
    // The weights add up to 1, so equal components keep their value. Applied to cyan, magenta and
    // yellow, they give the light these inks take away.
    const auto mix = [&c] { return 0.299F * c.v[0] + 0.587F * c.v[1] + 0.114F * c.v[2]; };
    float gray = 0;
    if (c.family == cspace_gray)
        gray = c.v[0];
    else if (c.family == cspace_rgb)
        gray = mix();
    else if (c.family == cspace_cmyk)
        gray = 1 - c.v[3] - mix();
    return push_reals(ctx, {std::clamp(gray, 0.0F, 1.0F)});
}

rip_status op_currentrgbcolor(rip_context* ctx, ps_object* self) {
    const device_colour c = read_colour(ctx, true);
    float rgb[3] = {};
    for (int i = 0; i < 3; ++i) {
        if (c.family == cspace_gray)
            rgb[i] = c.v[0];
        else if (c.family == cspace_rgb)
            rgb[i] = c.v[i];
        else if (c.family == cspace_cmyk)
            rgb[i] = std::clamp(1 - c.v[i] - c.v[3], 0.0F, 1.0F);
    }
    if (operator_variant(self) == 1)
        rgb_to_hsb(rgb);
    return push_reals(ctx, {rgb[0], rgb[1], rgb[2]});
}

rip_status op_currentcmykcolor(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    const device_colour c = read_colour(ctx, true);
    switch (c.family) {
    case cspace_gray:
        return push_reals(ctx, {0, 0, 0, 1 - c.v[0]});
    case cspace_rgb: {
        // Procedures of the program have to run for the separation, so the result can't be
        // computed here once either is set.
        if (ps_is_procedure(gs->black_generation) || ps_is_procedure(gs->undercolor_removal))
            return colour_push_separated(ctx, gs->colour);
        // Black is the smallest complement and is removed from the others in full, so none falls
        // below 0. RGB 0.2 0.5 0.8 gives black 0.2 and inks 0.6, 0.3 and 0.
        const float k = 1 - std::max({c.v[0], c.v[1], c.v[2]});
        return push_reals(ctx, {1 - c.v[0] - k, 1 - c.v[1] - k, 1 - c.v[2] - k, k});
    }
    case cspace_cmyk:
        return push_reals(ctx, {c.v[0], c.v[1], c.v[2], c.v[3]});
    default:
        return push_reals(ctx, {0, 0, 0, 1});
    }
}

// ----- colour rendering dictionaries

rip_status op_setcolorrendering(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    if (const rip_status status = cie_check_rendering(ctx, ctx->op->as<ps_dict>()); failed(status))
        return status;
    // The stack's reference moves into the graphics state, so no new one is taken; the former
    // dictionary's is released. The tables derived from it are then stale and must be invalidated.
    ps_unref(ctx, std::exchange(ctx->gs->colour_rendering, *ctx->op--));
    return gs_params_invalidate(ctx, ctx->gs, cie_tables);
}

rip_status op_currentcolorrendering(rip_context* ctx, ps_object*) {
    const ps_value dict = ctx->gs->colour_rendering;
    return ps_push_ref(ctx, ps_is_dict(dict) ? dict : ps_null);
}

// white black white black value index compandadjust value: brings a value between the points of a source to the same
// place between those of a destination, on a scale like lightness. The points are X Y Z P Q R, the index is 0 to 2.
rip_status op_compandadjust(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 6))
        return rip_status::stackunderflow;
    const ps_value* first = ctx->op - 5;
    float value, points[4][6];
    if (!first[5].is_int() || !ps_get_float(first[4], &value))
        return rip_status::typecheck;
    if (first[5].integer() < 0 || first[5].integer() > 2)
        return rip_status::rangecheck;
    for (int i = 0; i < 4; ++i)
        if (!ps_get_float_array(first[i], points[i], 6))
            return rip_status::typecheck;
    // P, Q and R follow X, Y and Z, so index 0 to 2 selects element 3 to 5.
    const auto at = static_cast<size_t>(3 + first[5].integer());
    const double source_white = points[0][at], source_black = points[1][at], white = points[2][at],
                 black = points[3][at];
    // Equal points leave no scale to work on, and for the source they would make the divisor below
    // zero.
    if (source_white == source_black || white == black)
        return rip_status::rangecheck;
    // With the same points on both sides the value passes untouched, without rounding errors from
    // the curve and back.
    if (source_white != white || source_black != black) {
        const auto compand = [](double t) { return t > 0.008856 ? 1.16 * std::cbrt(t) - 0.16 : 9.0329 * t; };
        // The place between the source points is carried over linearly on the companded scale.
        // With blacks of 0, a source white of 1 and a destination white of 0.125, the whites
        // compand to 1 and 0.42. A value of 0.125 then gives 0.42 * 0.42 = 0.1764, and the inverse
        // makes it 0.29 cubed, about 0.024.
        const double h = (compand(value) - compand(source_black)) * (compand(white) - compand(black)) /
                             (compand(source_white) - compand(source_black)) +
                         compand(black);
        value = static_cast<float>(h > 0.080263 ? std::pow((h + 0.16) / 1.16, 3) : h / 9.0329);
    }
    ps_pop(ctx, 6);
    return ps_push(ctx, ps_value::of_real(value));
}

// ----- tints and default spaces

rip_status op_stdtinttransform(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 5))
        return rip_status::stackunderflow;
    float v[5];
    if (rip_status status = ps_pop_floats(ctx, ctx->op - 4, v, 5); status != rip_status::ok)
        return status;
    ps_pop(ctx, 5);
    // The tint lies lowest, below the four amounts it scales: 0.5 over 0.2 1 0 0.4 gives 0.1 0.5 0
    // 0.2.
    return push_reals(ctx, {v[0] * v[1], v[0] * v[2], v[0] * v[3], v[0] * v[4]});
}

rip_status op_resetdefaultspaces(rip_context* ctx, ps_object*) {
    colour_reset_default_spaces(ctx);
    return rip_status::ok;
}

// An entry of a dictionary that lies in others.
ps_value find_below(const ps_dict* dict, std::initializer_list<ps_value> keys) {
    // Nothing is tested between the steps, so each lookup must accept whatever the one before it
    // returned.
    ps_value found = dict;
    for (const ps_value key : keys)
        found = ps_dict_get(found, key);
    return found;
}

} // namespace

void colour_reset_default_spaces(rip_context* ctx) {
    page_params* page = ctx->gs->page_device;
    if (!page)
        return;
    // Without PD_USE_CIE_COLOR nothing is found, which puts the plain device spaces back into the
    // slots.
    const auto find = [&](ps_value key) {
        if (!(page->pd_flags & PD_USE_CIE_COLOR))
            return ps_no_value;
        // The document's resources come first.
        const ps_value own =
            ctx->vm_mode ? ps_no_value : find_below(ctx->userdict, {"Resources"_n, "ColorSpace"_n, key});
        return own == ps_no_value ? find_below(ctx->systemdict, {"categorydict"_n, "ColorSpace"_n, "Instances"_n, key})
                                  : own;
    };
    static constexpr struct {
        ps_value key, space;
        uint32_t code;
    } slots[] = {{"DefaultGray"_n, "DeviceGray"_n, cspace_gray},
                 {"DefaultRGB"_n, "DeviceRGB"_n, cspace_rgb},
                 {"DefaultCMYK"_n, "DeviceCMYK"_n, cspace_cmyk}};
    for (const auto& slot : slots) {
        ps_value space = slot.space;
        uint32_t code = slot.code;
        ps_value found = find(slot.key);
        // A space starts with its family name, so an array that starts with an array must be a
        // wrapper around one.
        if (ps_is_array(found) && found.as<ps_array>()->length && ps_is_array(found.as<ps_array>()->items[0]))
            found = found.as<ps_array>()->items[0]; // as resources keep their instances
        if (found != ps_no_value) {
            const int given = cspace_classify(ctx, found);
            // A substitute has to be CIE-based, valid and of the same component count, as the
            // operands for the device space will be read in it. Anything else is passed over
            // without an error and the device space stays.
            if (given > 0 && given & cspace_cie && (static_cast<uint32_t>(given) & cspace_ncomps) == slot.code &&
                cspace_validate(ctx, found, given) == rip_status::ok) {
                space = ps_ref(found);
                code = static_cast<uint32_t>(given);
            }
        }
        // `slot.code` serves as component count and as index. The new space is stored before the
        // old one is released, and a reference was taken only for a space that was found.
        ps_unref(ctx, std::exchange(page->default_spaces[slot.code], space));
        page->default_codes[slot.code] = code;
    }
}

// The order matters: classification and validation come before the graphics state changes, and the
// Separation and DeviceN setups work on the colour record once the space is installed. Any status
// but ok ends the sequence and goes to the caller.
rip_status colour_set_space(rip_context* ctx, ps_value space) {
    const int code = cspace_classify(ctx, space);
    if (code < 0)
        return rip_status::typecheck;
    gstate* gs = ctx->gs;
    rip_status status = cspace_validate(ctx, space, code);
    if (status == rip_status::ok)
        status = gs_set_colour_space(ctx, space, static_cast<uint32_t>(code));
    if (status == rip_status::ok)
        status = colour_separation_setup(ctx, gs->colour);
    if (status == rip_status::ok)
        status = colour_devicen_setup(ctx, gs->colour);
    if (status != rip_status::ok)
        return status;
    gs_transfer_default_update(ctx, gs);
    status = colour_set_initial(ctx, gs->colour, code, gs->overprint());
    // Plain device spaces end here; the devices are told about the others only.
    if (failed(status) || code <= int{cspace_cmyk})
        return status;
    const rip_status told = dev_ask<control::colour_space_set>(ctx, space);
    // The devices' answer counts only if it is a failure or asks for another attempt. Otherwise
    // the status of the initial colour stands.
    return failed(told) || told == rip_status::again ? told : status;
}

// Feeds the values through the operand stack, so they take the same path as those of setcolor. A
// current pattern can't be served this way, since `set_pattern` wants a dictionary on top.
rip_status colour_set_components(rip_context* ctx, std::span<const float> values) {
    if (rip_status status = ps_ostack_reserve(ctx, static_cast<int>(values.size())); failed(status))
        return status;
    const bool indexed = ctx->gs->colour.flags & cspace_indexed;
    for (float v : values)
        *++ctx->op = indexed ? ps_value::of_int(std::lround(v)) : ps_value::of_real(v);
    return set_colour(ctx);
}

// Unlike the function above, this needs no operand stack. The span must hold 1, 3 or 4 values, as
// its size selects the space.
rip_status colour_set_device(rip_context* ctx, std::span<float> values) {
    const rip_status status = use_device_space(ctx, static_cast<int>(values.size()));
    gstate* gs = ctx->gs;
    return failed(status) ? status : colour_set_values(ctx, gs->colour, values, gs->overprint(), gs->overprint_mode());
}

rip_status colour_push_setcolor(rip_context* ctx, colour_record& c, bool overprint, bool overprint_mode) {
    if (c.is_pattern()) {
        const rip_status status = set_pattern(ctx, c);
        // Only an uncoloured pattern returns ok and falls through to its underlying colour. A
        // complete pattern or a failure ends here.
        if (status != rip_status::ok)
            return accepted(status);
    }
    return c.flags & cspace_indexed ? set_index(ctx, c, overprint, overprint_mode)
                                    : colour_set_components(ctx, c, overprint, overprint_mode);
}

void rgb_to_hsb(float (&v)[3]) {
    const float high = std::max({v[0], v[1], v[2]}), range = high - std::min({v[0], v[1], v[2]});
    float hue = 0;
    if (range > 0) {
        // These are the distances from the strongest component, scaled to 0 to 1. For RGB 0.2 0.5
        // 0.8 they are 1, 0.5 and 0, so the hue is (4 + 0.5 - 1) / 6, about 0.583, with saturation
        // 0.75 and brightness 0.8.
        const float r = (high - v[0]) / range, g = (high - v[1]) / range, b = (high - v[2]) / range;
        // Exact comparison works because `high` is a copy of one of the components.
        if (v[0] == high)
            hue = (b - g) / 6;
        else if (v[1] == high)
            hue = (2 + r - b) / 6;
        else
            hue = (4 + g - r) / 6;
        // Reds that lean to blue come out negative: RGB 1 0 0.5 gives -0.083, which wraps to
        // 0.917.
        if (hue < 0)
            hue += 1;
    }
    v[0] = hue;
    // Black has no range and no brightness, so the division is avoided and its saturation is 0.
    // Grays keep hue 0.
    v[1] = high > 0 ? range / high : 0;
    v[2] = high;
}

// The third column is what `operator_variant` returns. For `op_setdevicecolor` its low byte is the
// operand count and the space's code; for `op_currentrgbcolor`, 1 selects HSB. The empty row ends
// the table and must stay last.
const operator_row colour_operators[] = {
    {"setcolorspace", op_setcolorspace},
    {"setcolor", op_setcolor},
    {"setgray", op_setdevicecolor, cspace_gray},
    {"setrgbcolor", op_setdevicecolor, cspace_rgb},
    {"setcmykcolor", op_setdevicecolor, cspace_cmyk},
    {"sethsbcolor", op_setdevicecolor, cspace_rgb | colour_hsb_or_overprint},
    {"setcmykoverprint", op_setdevicecolor, cspace_cmyk | colour_hsb_or_overprint},
    {"currentcolorspace", op_currentcolorspace},
    {"currentcolor", op_currentcolor},
    {"currentgray", op_currentgray},
    {"currentrgbcolor", op_currentrgbcolor, 0},
    {"currenthsbcolor", op_currentrgbcolor, 1},
    {"currentcmykcolor", op_currentcmykcolor},
    {"setcolorrendering", op_setcolorrendering},
    {"compandadjust", op_compandadjust},
    {"currentcolorrendering", op_currentcolorrendering},
    {"stdtinttransform", op_stdtinttransform},
    {"resetdefaultspaces", op_resetdefaultspaces},
    {},
};

} // namespace rip

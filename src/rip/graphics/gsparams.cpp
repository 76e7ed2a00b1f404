// The tables derived from colour spaces and transfer functions, shared between saved states until one changes.
#include "rip/graphics/gstate.h"

#include "rip/graphics/halftone.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>

namespace rip {

// Manages the counted caches that hold these tables. A cache starts with one reference and a
// serial of its own, and gs_clone() makes another that shares the tables themselves.
// gs_params_set() stores a table in place and can pass it on to saved states that would make the
// same one, while gs_params_invalidate() first parts from a shared cache and then drops tables.
// The serials let gs_param_diff() tell two caches apart without looking at their tables.
param_cache* gs_alloc(rip_context* ctx, int32_t extra) {
    auto* params = static_cast<param_cache*>(
        mem_calloc(ctx, sizeof(param_cache) + static_cast<size_t>(extra) * sizeof(slot_table*)));
    if (params) {
        params->refs = 1;
        params->extra = extra;
        gs_params_new_serial(ctx, params);
    }
    return params;
}

// The tables aren't copied, they only get one more reference each. Extra entries of the source are
// left behind, and those of the new cache start out as gs_alloc() made them.
param_cache* gs_clone(rip_context* ctx, const param_cache* source, int32_t extra) {
    param_cache* params = gs_alloc(ctx, extra);
    if (!params)
        return nullptr;
    params->valid = source->valid;
    params->family = source->family;
    for (int i = 0; i < param_fixed_count; ++i) {
        params->entries[i] = source->entries[i];
        if (params->entries[i])
            ps_ref(params->entries[i]);
    }
    return params;
}

// Only the last holder frees the tables, the extra ones included, and then the cache.
void gs_free(rip_context* ctx, param_cache* params) {
    if (--params->refs > 0)
        return;
    for (int i = 0; i < param_fixed_count + params->extra; ++i)
        ps_unref(ctx, params->entries[i]);
    mem_free(ctx, params);
}

void gs_params_new_serial(rip_context* ctx, param_cache* params) {
    params->serial = ctx->graphics->next_params_serial++;
}

namespace {

// The cache takes over the caller's reference to the table. Null is a valid entry too: it records
// that there is no table.
void replace(rip_context* ctx, param_cache* params, int index, slot_table* table) {
    ps_unref(ctx, params->entries[index]);
    params->entries[index] = table;
    // Entries from 31 on share the last bit, so index 40 sets bit 31.
    params->valid |= 1U << std::min(index, 31);
}

// Do both states make the same table?
bool same_origin(const gstate& a, const gstate& b, int index) {
    // The tests rely on the order of the indices: tables made from the colour space come first,
    // and whatever is left at the end belongs to a process colorant.
    if (index <= param_devicen_tint)
        return a.colour.space == b.colour.space;
    if (index == param_undercolor_removal)
        return a.undercolor_removal == b.undercolor_removal;
    if (index == param_black_generation)
        return a.black_generation == b.black_generation;
    // Both the colorant and the transfer function that applies to it must agree.
    if (index == param_other_colorant)
        return a.colour.colorant == b.colour.colorant && halftone_transfer_for_colorant(a, a.colour.colorant) ==
                                                             halftone_transfer_for_colorant(b, b.colour.colorant);
    const int process = index - param_transfer_red;
    return halftone_transfer_for_process(a, process) == halftone_transfer_for_process(b, process);
}

} // namespace

// A size of 0 stores that there is no table. Otherwise only the size is filled in, and the bytes
// are up to the caller. Since saved states get the same table and not a copy, they see those bytes
// too.
bool gs_params_set(rip_context* ctx, int index, uint32_t size, bool propagate) {
    gstate* gs = ctx->gs;
    replace(ctx, gs->params, index, nullptr);
    slot_table* table = nullptr;
    if (size) {
        table = static_cast<slot_table*>(vm_alloc(ctx, type_slot_table, sizeof(slot_table) + size, 0));
        if (!table)
            return false;
        table->size = size;
        gs->params->entries[index] = table;
    }
    if (!propagate || index >= param_fixed_count)
        return true;
    for (gstate* state = gs->saved; state && state->kind != saved_kind::page_end; state = state->saved) {
        if (state->kind == saved_kind::clipsave)
            continue;
        // The walk ends at the first state that would make another table. Older ones behind it are
        // not looked at, even if they would match.
        if (!state->params || !same_origin(*gs, *state, index))
            break;
        // A state with the same cache has the table already.
        if (state->params == gs->params)
            continue;
        // replace() takes over one reference, so each further cache needs its own.
        if (table)
            ps_ref(table);
        replace(ctx, state->params, index, table);
    }
    return true;
}

rip_status gs_params_invalidate(rip_context* ctx, gstate* gs, uint32_t mask) {
    // Other states may still use the shared cache, so this one gets its own before anything is
    // dropped. If memory is short, nothing has changed yet.
    if (gs->params->refs > 1) {
        param_cache* own = gs_clone(ctx, gs->params, 0);
        if (!own)
            return rip_status::VMerror;
        gs_free(ctx, gs->params);
        gs->params = own;
        // The state keeps a copy of the serial, which gs_param_diff() compares. It must follow
        // whenever the cache is exchanged.
        gs->params_serial = own->serial;
    }
    gs->params->valid &= ~mask;
    for (int i = 0; i < param_fixed_count; ++i)
        if (mask & 1U << i) {
            ps_unref(ctx, gs->params->entries[i]);
            gs->params->entries[i] = nullptr;
        }
    // The functions behind the dropped tables may have changed, so the flag is worked out anew.
    gs_transfer_default_update(ctx, gs);
    return rip_status::ok;
}

// Tells whether a table changes nothing: byte i must be i. For undercolor removal it is 128 + i /
// 2, which runs from 128 at 0 to 255 at 255. A missing table, or one of less than 256 bytes, gives
// false.
bool gs_params_identity(rip_context* ctx, gstate* gs, int index, bool keep) {
    slot_table*& table = gs->params->entries[index];
    if (!table || table->size < 256)
        return false;
    for (int i = 0; i < 256; ++i)
        if (table->bytes()[i] != (index == param_undercolor_removal ? 128 + i / 2 : i))
            return false;
    // The table is a reference to the cache's entry, so setting it to null empties the entry
    // itself. Its valid bit goes as well.
    if (!keep) {
        ps_unref(ctx, table);
        table = nullptr;
        gs->params->valid &= ~(1U << index);
    }
    return true;
}

void gs_transfer_default_update(rip_context*, gstate* gs) {
    const auto is_set = [](ps_value v) { return ps_is_procedure(v); };
    // Black generation and undercolor removal must not be set at all, while a transfer function
    // counts only if it is a procedure.
    bool plain = gs->black_generation == ps_no_value && gs->undercolor_removal == ps_no_value &&
                 std::ranges::none_of(gs->transfer, is_set);
    // Shadings and patterns may have other colorants than the current colour.
    if (plain && gs->halftone)
        plain = std::ranges::none_of(gs->halftone->all(), is_set, &halftone_entry::transfer);
    gs->state_flags = plain ? gs->state_flags | state_default_transfer : gs->state_flags & ~state_default_transfer;
}

// ----- comparing line parameters

namespace {

// Entries may differ by less than one percent of b's. Against 2, 2.01 matches and 2.03 doesn't.
// Where b has 0, the difference itself must stay below 0.01.
bool size_matches(const rip_matrix& a, const rip_matrix& b) {
    const auto differs = [](float x, float reference) {
        const float d = std::fabs(reference - x);
        return (reference != 0 ? d / std::fabs(reference) : d) >= 0.01F;
    };
    return !differs(a.a, b.a) && !differs(a.b, b.b) && !differs(a.c, b.c) && !differs(a.d, b.d);
}

bool shape_matches(const line_state& a, const line_state& b) {
    const bool a_conformal = a.paint_flags & paint_ctm_conformal, b_conformal = b.paint_flags & paint_ctm_conformal;
    if (a_conformal != b_conformal)
        return false;
    if (!b_conformal)
        return a.ctm.a == b.ctm.a && a.ctm.b == b.ctm.b && a.ctm.c == b.ctm.c && a.ctm.d == b.ctm.d;
    // A conformal matrix turns circles into circles, so only its scale matters for the shape of a
    // line, not its rotation. The determinants may differ by less than a thousandth: 4.003 matches
    // 4, but 4.01 doesn't. Zero matches only zero.
    const float inv_a = std::fabs(a.ctm_inv_det), inv_b = std::fabs(b.ctm_inv_det);
    return inv_a == inv_b || (inv_a != 0 && inv_b != 0 && std::fabs(1 / inv_a - 1 / inv_b) < 0.001F / inv_b);
}

} // namespace

// The mask comes in with the parameters to compare and goes out with those that differ. Each test
// can only clear its bit, so a parameter that wasn't asked for is never reported.
uint32_t gs_param_diff(const line_state& a, const line_state& b, uint32_t mask) {
    const uint32_t flags = a.paint_flags ^ b.paint_flags;
    const auto equal = [&mask](uint32_t bit, bool same) {
        if (same)
            mask &= ~bit;
    };
    equal(diff_overprint, !(flags & paint_overprint));
    equal(diff_overprint_mode, !(flags & paint_overprint_mode));
    mask &= ~0x80U; // has no parameter
    equal(diff_flatness, a.flatness == b.flatness);
    equal(diff_smoothness, a.smoothness == b.smoothness);
    // If only the parameters tested so far were asked for, the rest can be spared.
    if (!(mask & ~uint32_t{diff_overprint | diff_flatness | diff_smoothness | diff_overprint_mode}))
        return mask;
    equal(diff_stroke_adjust, !(flags & paint_stroke_adjust));
    equal(diff_cap, !(flags & paint_line_cap));
    equal(diff_join, !(flags & paint_line_join));
    equal(diff_miter_limit, a.miter_limit == b.miter_limit);
    equal(diff_line_width, a.half_line_width == b.half_line_width);
    equal(diff_dash, a.dash_serial == b.dash_serial);
    // Different serials count as a difference even if the tables hold the same.
    equal(diff_params, a.params_serial == b.params_serial);
    equal(diff_scaled_font, a.scaled_font == b.scaled_font);
    // The matrices take more work to compare, so that is done only on request.
    if (mask & diff_ctm_size)
        equal(diff_ctm_size, size_matches(a.ctm, b.ctm));
    if (mask & diff_ctm_shape)
        equal(diff_ctm_shape, shape_matches(a, b));
    return mask;
}

} // namespace rip

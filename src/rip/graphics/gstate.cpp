// Saving, restoring and copying graphics states, and telling the device chain what changed.
#include "rip/graphics/gstate.h"

#include "rip/graphics/halftone.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/upathcache.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <limits>

namespace rip {
namespace {

// Adding this to save_counts counts one more gsave and leaves the low half, which counts
// clipsaves, alone: 0x00020000 becomes 0x00030000.
constexpr uint32_t one_gsave = 0x10000;

// The record of a font is unknown here, but is an object, too.
ps_object* object_of(font_instance* font) { return reinterpret_cast<ps_object*>(font); }

// Accepts null, so that callers can pass optional members without testing them.
void ref_object(void* object) {
    if (object)
        ++static_cast<ps_object*>(object)->refs;
}

// All but the colour: colour_copy takes its references.
void take_references(gstate& gs) {
    // The device chain, the dash and the parameter cache have counters of their own and are no
    // ps_objects, so they can't join the list below.
    if (gs.device_chain)
        ++gs.device_chain->refs;
    if (gs.dash)
        ++gs.dash->refs;
    if (gs.params)
        ++gs.params->refs;
    // `clip` and `gsave_clip` often point to the same path. It is then counted twice, once for
    // each member.
    for (ps_object* object :
         {object_of(gs.scaled_font), static_cast<ps_object*>(gs.path), static_cast<ps_object*>(gs.clip),
          static_cast<ps_object*>(gs.gsave_clip), static_cast<ps_object*>(gs.font),
          static_cast<ps_object*>(gs.halftone_dict), static_cast<ps_object*>(gs.halftone), gs.transfer_samples,
          static_cast<ps_object*>(gs.page_dict)})
        ref_object(object);
    for (ps_value v : gs.transfer)
        ps_ref(v);
    ps_ref(gs.black_generation);
    ps_ref(gs.undercolor_removal);
    ps_ref(gs.colour_rendering);
}

// Global objects may only hold global ones.
bool all_global(const gstate& gs) {
    const auto fits = [](const ps_object* o) { return !o || o->global(); };
    for (ps_value v : gs.transfer)
        if (!ps_is_global(v))
            return false;
    // The data of the chain's head is only treated as an object when dev_data_object is set. The
    // test fails if that object exists and is local.
    return fits(gs.font) && fits(gs.halftone_dict) && ps_is_global(gs.black_generation) &&
           ps_is_global(gs.undercolor_removal) && ps_is_global(gs.colour_rendering) && ps_is_global(gs.colour.space) &&
           (!gs.colour.pattern || fits(gs.colour.pattern->dictionary)) &&
           !(gs.device_flags & dev_data_object && gs.device_chain->data &&
             !static_cast<ps_object*>(gs.device_chain->data)->global());
}

// The order of the arguments matters for the process models: only a model that `to` has and `from`
// lacks counts. From 0b01 to 0b11 leaves 0b10, a difference; from 0b11 to 0b01 leaves 0.
bool transfer_differs(const gstate& to, const gstate& from) {
    return to.transfer != from.transfer || !(to.black_generation == from.black_generation) ||
           !(to.undercolor_removal == from.undercolor_removal) || (to.process_models & ~from.process_models) != 0;
}

// What the chain must hear of when `from` gives way to `to`.
struct changes {
    bool clip = false, font = false, halftone = false, transfer = false, colour = false, overprint = false;

    changes() = default;
    // A changed halftone suppresses the separate transfer flag. The initialiser of `transfer`
    // reads `halftone`, so `halftone` must stay declared before it. For overprint, the exclusive
    // or leaves the bits that differ: flags 0x5 and 0x4 give 0x1, which is paint_overprint.
    changes(const gstate& from, const gstate& to, uint32_t overprint_bits)
        : clip(from.clip != to.clip), font(from.font != to.font), halftone(from.halftone != to.halftone),
          transfer(!halftone && transfer_differs(to, from)), colour(gs_colour_differs(from, to)),
          overprint(((from.paint_flags ^ to.paint_flags) & overprint_bits) != 0) {}
};

// Calls one after the other: an error ends them, `again` (a frame was pushed) is kept for the end.
class sequence {
public:
    // Returns false to stop.
    bool operator()(rip_status answer) {
        // `again` doesn't stop the sequence, because the remaining calls must still be made. It is
        // reported by status() unless an error came as well, which takes precedence.
        if (answer == rip_status::again)
            result = answer;
        else if (failed(answer))
            error = answer;
        return error == rip_status::ok;
    }
    rip_status status() const { return error == rip_status::ok ? result : error; }

private:
    rip_status result = rip_status::ok, error = rip_status::ok;
};

// A save object whose graphics state is gone can't be restored any more.
void disown(gstate* record) {
    if (record->owner && record->owner->type == type_save) {
        auto* save = static_cast<ps_save*>(record->owner);
        save->attributes |= attr_restored;
        save->pushed = nullptr;
    }
    record->owner = nullptr;
}

// Drops the newest saved state without restoring anything from it and without telling the chain.
// There must be one. The owner is disowned first, since the record is gone after gs_free_saved.
void pop_saved(rip_context* ctx) {
    gstate* top = ctx->gs->saved;
    ctx->gs->saved = top->saved;
    disown(top);
    gs_free_saved(ctx, top);
}

// Makes the present clip the one that cliprestore falls back to when no clipsave is left.
// `gsave_clip` holds its own reference, so that `clip` can be replaced independently.
void set_gsave_clip(rip_context* ctx, gstate* gs) {
    if (gs->gsave_clip == gs->clip)
        return;
    ref_object(gs->clip);
    ps_unref(ctx, gs->gsave_clip);
    gs->gsave_clip = gs->clip;
}

} // namespace

// Serials run from 1 to 2147483647 and then start at 1 again, so that 0 and negative numbers are
// not given out.
int32_t gs_new_serial(rip_context* ctx) {
    int32_t& last = ctx->graphics->last_serial;
    last = last == std::numeric_limits<int32_t>::max() ? 1 : last + 1;
    return last;
}

// Compares the values of two colours but not their pattern pointers, so two states with different
// patterns can count as equal here. Callers check patterns separately.
bool gs_colour_differs(const gstate& a, const gstate& b) {
    const colour_record &x = a.colour, &y = b.colour;
    if (x.flags != y.flags || !(x.space == y.space) || !(x.colorant == y.colorant) || x.sep_level != y.sep_level ||
        !std::equal(x.derived, x.derived + process_colorant_count, y.derived) ||
        !std::equal(x.levels, x.levels + 4, y.levels))
        return true;
    // The flags are equal at this point, so testing those of `x` is enough. The counts are
    // compared first, because the comparison of the levels reads x.dn_count entries from both.
    return x.flags & cspace_devicen &&
           (x.dn_count != y.dn_count || !std::equal(x.dn_levels_out, x.dn_levels_out + x.dn_count, y.dn_levels_out));
}

// Gives back all references of a state but doesn't free the state itself, and apart from the chain
// it leaves the pointers as they were. The caller must overwrite or free the state afterwards. The
// result is that of releasing the devices, the only step whose status is kept.
rip_status gs_release_members(rip_context* ctx, gstate* gs) {
    // The state lets go of the chain before anything is released, and the chain itself is released
    // near the end.
    dev_node* chain = std::exchange(gs->device_chain, nullptr);
    if (gs->dash)
        gs_dash_release(ctx, gs->dash);
    for (ps_object* object :
         {object_of(gs->scaled_font), static_cast<ps_object*>(gs->path), static_cast<ps_object*>(gs->clip),
          static_cast<ps_object*>(gs->gsave_clip), static_cast<ps_object*>(gs->font),
          static_cast<ps_object*>(gs->halftone_dict), static_cast<ps_object*>(gs->halftone), gs->transfer_samples})
        ps_unref(ctx, object);
    for (ps_value v : gs->transfer)
        ps_unref(ctx, v);
    ps_unref(ctx, gs->black_generation);
    ps_unref(ctx, gs->undercolor_removal);
    ps_unref(ctx, gs->colour_rendering);
    colour_release(ctx, gs->colour);
    if (gs->params)
        gs_free(ctx, gs->params);
    const rip_status status = dev_release(ctx, chain);
    ps_unref(ctx, gs->page_dict); // closing devices may still look at the page
    return status;
}

void gs_free_saved(rip_context* ctx, gstate* record) {
    // A clipsave record owns a single reference, that to its clip; gs_clipsave_core fills in
    // nothing else that is counted.
    if (record->kind == saved_kind::clipsave)
        ps_unref(ctx, record->clip);
    else
        static_cast<void>(gs_release_members(ctx, record));
    mem_free(ctx, record);
}

// The record may be null when the gstate object never got a state.
bool gs_object_release(rip_context* ctx, ps_object* object) {
    if (gstate* record = static_cast<ps_gstate*>(object)->record)
        gs_free_saved(ctx, record);
    return true;
}

// ----- gsave

rip_status gs_copy(rip_context* ctx, const gstate* source, gstate* target, bool check_access, bool plain,
                   dev_reason reason, dev_node* node) {
    if (check_access && !all_global(*source))
        return rip_status::invalidaccess;
    // The new state is built aside, so that the target is still untouched if a step below fails.
    gstate fresh = *source;
    // This is the step that can fail, so it comes before take_references: on an error there are no
    // other references to give back.
    if (rip_status status = colour_copy(ctx, fresh.colour, false, source->colour); status != rip_status::ok)
        return status;
    take_references(fresh);
    // The target counts as raw memory here: nothing it held is released. The copy is not linked
    // into any stack and has no owner until the caller sets them.
    if (plain) {
        fresh.kind = saved_kind::gsave;
        fresh.saved = nullptr;
        fresh.owner = nullptr;
        *target = fresh;
        return rip_status::ok;
    }

    // If the target's chain is replaced by another one and was not neutralised, all flags stay
    // false. Only news about patterns is then still sent.
    changes changed;
    if (target->device_flags & dev_neutralised || target->device_chain == source->device_chain)
        changed = changes(*target, *source, paint_overprint | paint_overprint_mode | paint_merge);
    sequence tell;
    const bool had_pattern = target->colour.is_pattern(), has_pattern = source->colour.is_pattern();
    // True when the target leaves its pattern for something else. The pattern is then sent below
    // in place of the colour.
    const bool pattern = had_pattern && target->colour.pattern != source->colour.pattern;
    // The chain hears of the coming pattern colour while the target still has its old state. If
    // that fails, the references of the new state are given back and the target stays as it was.
    if (has_pattern && !had_pattern) {
        if (!tell(send_pattern(ctx, reason, nullptr, node ? node : target->device_chain))) {
            static_cast<void>(gs_release_members(ctx, &fresh));
            return tell.status();
        }
        changed.colour = true;
    }

    // These four members describe the target's place in the stack, not its look, so they survive
    // the copy. Callers that want other counts or another kind set them in the target beforehand,
    // as gs_restore_core does.
    fresh.save_counts = target->save_counts;
    fresh.saved = target->saved;
    fresh.kind = target->kind;
    fresh.owner = target->owner;
    fresh.serial = gs_new_serial(ctx);
    // The new state is in place before the old references go, so the target doesn't point to
    // released objects while devices are closing.
    gstate old = *target;
    *target = fresh;
    tell(gs_release_members(ctx, &old));

    // Without a given node the news starts at the head of the new chain, so this has to come after
    // the assignment.
    if (!node)
        node = target->device_chain;
    // From here on an error ends the messages but doesn't undo the copy: the target keeps the new
    // state.
    if (changed.clip && !tell(send_clip(ctx, reason, node)))
        return tell.status();
    if (changed.transfer && !tell(upcalls.transfer_changed(ctx)))
        return tell.status();
    if (pattern ? !tell(send_pattern(ctx, reason, target->colour.pattern, node))
                : changed.colour && !tell(send_colour(ctx, reason, node)))
        return tell.status();
    if (changed.overprint && !tell(send_overprint(ctx, reason, node)))
        return tell.status();
    if (changed.halftone && !tell(upcalls.halftone_changed(ctx, reason, node)))
        return tell.status();
    if (changed.font)
        tell(send_font(ctx, reason, node));
    return tell.status();
}

// The current state stays at its address and its copy goes onto the stack. The copy keeps the old
// serial and counts, so a later grestore brings back the identity that caches know.
rip_status gs_push(rip_context* ctx) {
    gstate* gs = ctx->gs;
    if (gs->save_counts >= UINT32_MAX - one_gsave) // The next level would have the number of the first.
        return rip_status::limitcheck;
    auto* record = mem_new<gstate>(ctx);
    if (!record)
        return rip_status::VMerror;
    // If the copy fails it holds no references yet, and freeing the bare memory is enough.
    if (rip_status status = gs_copy(ctx, gs, record, false, true, reason_setup, nullptr); status != rip_status::ok) {
        mem_free(ctx, record);
        return status;
    }
    record->saved = gs->saved;
    gs->saved = record;
    gs->serial = gs_new_serial(ctx);
    // One more gsave, and no clipsaves since: 0x00020003 becomes 0x00030000.
    gs->save_counts = (gs->save_counts & 0xFFFF0000U) + one_gsave;
    set_gsave_clip(ctx, gs);
    // The devices are asked last, when the new level is complete.
    const rip_status status = dev_ask<control::gsaved>(ctx);
    return accepted(status);
}

// ----- grestore

rip_status gs_pop(rip_context* ctx) {
    const rip_status status = gs_grestore(ctx, false);
    return accepted(status);
}

namespace {

// These levels end a grestoreall. The others, such as replay, pattern and page_end, are dropped on
// the way down.
bool stays(saved_kind kind) {
    return kind == saved_kind::bottom || kind == saved_kind::glyph || kind == saved_kind::save ||
           kind == saved_kind::recording;
}

// Continues a grestore after the page device has been left. gs_grestore has already dropped the
// levels above the target, so only the restore itself remains.
rip_status restore_resume(rip_context* ctx, ps_object*) { return gs_restore_core(ctx, nullptr, false); }

// When both records belong to one device, the page that is being made goes on.
void carry_page_on(const page_params* from, page_params* to) {
    if (!from || !to || from == to || from->serial != to->serial)
        return;
    to->page_count = from->page_count;
    to->signature_cell = from->signature_cell;
    to->pd_flags = (to->pd_flags & ~PD_FIRST_SIDE) | (from->pd_flags & PD_FIRST_SIDE);
}

// A state without page parameters on either side counts as having the same resolution.
bool resolutions_differ(const page_params* a, const page_params* b) {
    return a && b && !std::ranges::equal(a->resolution, b->resolution);
}

// A chain that comes back with the saved state has seen none of the changes, and needn't hear that they are undone.
bool chain_must_hear_all(const gstate& current, const gstate& saved) {
    // The second condition holds when the current chain has a transparency front that the saved
    // one lacks.
    if (current.device_flags & dev_neutralised || current.device_flags & ~saved.device_flags & dev_transparency_front)
        return true;
    if (current.device_chain == saved.device_chain)
        return saved.kind != saved_kind::page_end;
    // With different chains, only a device that asks for it by this flag hears of every
    // difference.
    return current.device_flags & dev_compares_all;
}

} // namespace

// Clipsaves above the last gsave are always dropped. With `all`, so is every level that doesn't
// stay. gs_init puts a bottom level on the stack, which ends the loop.
rip_status gs_grestore(rip_context* ctx, bool all) {
    gstate* gs = ctx->gs;
    while (gs->saved->kind == saved_kind::clipsave || (all && !stays(gs->saved->kind)))
        pop_saved(ctx);
    const gstate* target = gs->saved;
    // Another page dictionary means that the page device changes. Nothing is restored yet in that
    // case; restore_resume does it later.
    if (gs->device_flags & dev_has_page && target->page_dict != gs->page_dict)
        return upcalls.leave_page_device(ctx, restore_resume, nullptr, *target);
    return gs_restore_core(ctx, nullptr, false);
}

rip_status gs_restore_to(rip_context* ctx, dev_node* node, saved_kind kind) {
    gstate* gs = ctx->gs;
    // A program's `restore` may have taken the state away. Those that are left belong to others.
    for (const gstate* record = gs->saved; record->kind != kind; record = record->saved)
        if (record->kind == saved_kind::bottom)
            return rip_status::invalidrestore;
    // The search above has found the kind, so this loop ends before the stack is empty.
    while (gs->saved->kind != kind)
        pop_saved(ctx);
    // The kind decides what gs_restore_core does with the level. As a plain gsave the level is
    // used up, while other kinds stay and are copied. A page_end keeps its kind, because
    // chain_must_hear_all looks at it.
    if (kind == saved_kind::recording)
        pop_saved(ctx);
    else if (kind != saved_kind::page_end)
        gs->saved->kind = saved_kind::gsave;
    return gs_restore_core(ctx, node, true);
}

// The record must be in the current stack, since nothing else ends the loop. Saves whose levels
// are dropped on the way are disowned by pop_saved.
rip_status gs_restore_to_record(rip_context* ctx, gstate* record) {
    while (ctx->gs->saved != record)
        pop_saved(ctx);
    record->owner = nullptr;
    // Without this a level pushed by `save` would stay on the stack and only be copied.
    record->kind = saved_kind::gsave;
    return gs_restore_core(ctx, nullptr, false);
}

rip_status gs_restore_core(rip_context* ctx, dev_node* node, bool marked) {
    gstate* gs = ctx->gs;
    gstate* record = gs->saved;
    // This and the comparison of resolutions need the page parameters of both states, so they come
    // before either state is replaced.
    carry_page_on(gs->page_device, record->page_device);
    const bool resolution_differs = resolutions_differ(gs->page_device, record->page_device);
    changes changed;
    // Differences are collected now, while both states exist, and sent after the switch.
    if (chain_must_hear_all(*gs, *record)) {
        changed = changes(*gs, *record, paint_overprint);
    } else {
        // The level has served its purpose, so it is taken off the stack below like any gsave.
        if (record->kind == saved_kind::page_end)
            record->kind = saved_kind::gsave;
        // A change of resolution is left out here, because it is dealt with further down, where it
        // also sets the halftone flag.
        changed.halftone = gs->halftone != record->halftone && !resolution_differs;
    }

    sequence tell;
    const bool had_pattern = gs->colour.is_pattern(), has_pattern = record->colour.is_pattern();
    bool pattern = has_pattern;
    // The news starts behind the pattern device, at a node without that flag, so no pattern is
    // announced or withdrawn there.
    if (node && gs->device_flags & dev_pattern && !(node->flags & dev_pattern)) {
        pattern = false;
    } else if (had_pattern && !has_pattern) {
        // Withdraws the pattern from the chain while the old state is still current. Of the result
        // only `again` is kept: a failure here doesn't prevent the restore.
        if (send_pattern(ctx, reason_grestore, nullptr, node ? node : gs->device_chain) == rip_status::again)
            tell(rip_status::again);
        changed.colour = true;
    }
    if (!changed.halftone && resolution_differs) {
        upcalls.resolution_changed(ctx);
        changed.halftone = true;
    }

    int32_t level = marked;
    if (record->kind != saved_kind::gsave) {
        // A level that stays: a copy of it becomes current.
        gs->save_counts = record->save_counts + one_gsave;
        // gs_copy preserves the counts and the kind of its target, so both are set before it. It
        // also sends its own news to the chain.
        gs->kind = saved_kind::gsave;
        if (!tell(gs_copy(ctx, record, gs, false, false, reason_grestore, nullptr)))
            return tell.status();
        // The copy stands as if a gsave had just been done, so its present clip is the one that
        // cliprestore returns to.
        set_gsave_clip(ctx, gs);
        if (changed.halftone && !tell(upcalls.halftone_changed(ctx, reason_grestore, gs->device_chain)))
            return tell.status();
        tell(dev_ask<control::grestored>(ctx, level));
        return tell.status();
    }

    // The references move from the record to the current state along with the bytes. That is why
    // the record is freed with mem_free alone and nothing is counted. The assignment also takes
    // the record off the stack, as `saved` now names the next older one.
    gstate old = *gs;
    *gs = *record;
    gs->owner = nullptr;
    mem_free(ctx, record);
    tell(gs_release_members(ctx, &old));

    // This must follow the assignment: the default is the head of the restored chain.
    if (!node)
        node = gs->device_chain;
    // As in gs_copy, an error ends the messages, but the state has already been restored.
    if (changed.clip && !tell(send_clip(ctx, reason_grestore, node)))
        return tell.status();
    // A restored pattern is sent even if the colours compare equal, since gs_colour_differs
    // ignores patterns.
    if ((pattern || changed.colour) && !tell(send_colour(ctx, reason_grestore, node)))
        return tell.status();
    if (changed.overprint && !tell(send_overprint(ctx, reason_grestore, node)))
        return tell.status();
    if (changed.transfer && !tell(send_transfer(ctx, reason_grestore, node)))
        return tell.status();
    if (changed.halftone && !tell(upcalls.halftone_changed(ctx, reason_grestore, node)))
        return tell.status();
    if (changed.font && !tell(send_font(ctx, reason_grestore, node)))
        return tell.status();
    // The devices hear of the grestore itself after all the changes it brought.
    tell(dev_ask<control::grestored>(ctx, level, node));
    return tell.status();
}

// ----- clipsave and cliprestore

rip_status gs_clipsave_core(rip_context* ctx) {
    gstate* gs = ctx->gs;
    // The low half is full at 0xFFFF. One more clipsave would carry into the count of gsaves:
    // 0x0002FFFF would become 0x00030000.
    if ((gs->save_counts & (one_gsave - 1)) == one_gsave - 1)
        return rip_status::limitcheck;
    auto* record = mem_new<gstate>(ctx);
    if (!record)
        return rip_status::VMerror;
    // Only what gs_cliprestore_quiet reads back is filled in; the kind keeps gs_free_saved from
    // releasing anything but the clip.
    record->kind = saved_kind::clipsave;
    record->serial = gs->serial;
    record->saved = gs->saved;
    record->save_counts = gs->save_counts;
    record->state_flags = gs->state_flags;
    record->clip = gs->clip;
    ref_object(gs->clip);
    gs->saved = record;
    gs->serial = gs_new_serial(ctx);
    ++gs->save_counts;
    return rip_status::ok;
}

// With a clipsave on top, that record is taken off and its clip comes back. Otherwise the clip
// goes back to the one at the last gsave, and the stack stays as it is, so this can be repeated.
bool gs_cliprestore_quiet(rip_context* ctx) {
    gstate* gs = ctx->gs;
    gstate* top = gs->saved;
    rip_path* old = gs->clip;
    // Both ways need the newest record: a clipsave holds the rule of its clip, and a gsave record
    // holds that of gsave_clip.
    const uint32_t rule = top ? top->state_flags & state_clip_evenodd : 0; // It belongs to the clip.
    if (top && top->kind == saved_kind::clipsave) {
        gs->clip = top->clip; // with its reference
        gs->serial = top->serial;
        gs->save_counts = top->save_counts;
        gs->saved = top->saved;
        mem_free(ctx, top);
    } else {
        // The clip is already that of the last gsave, so there is nothing to undo.
        if (gs->gsave_clip == old)
            return false;
        gs->serial = gs_new_serial(ctx);
        gs->save_counts &= 0xFFFF0000U;
        // `gsave_clip` keeps its reference, so the clip needs one of its own. In the other branch
        // the record's reference was taken over instead.
        ref_object(gs->gsave_clip);
        gs->clip = gs->gsave_clip;
    }
    gs->state_flags = (gs->state_flags & ~uint32_t{state_clip_evenodd}) | rule;
    const bool changed = gs->clip != old;
    // The old clip is released last, after it has been compared with the new one.
    ps_unref(ctx, old);
    return changed;
}

rip_status gs_cliprestore_core(rip_context* ctx) {
    return gs_cliprestore_quiet(ctx) ? send_clip(ctx, reason_grestore) : rip_status::ok;
}

bool gs_clip_to_gsave(rip_context* ctx) {
    gstate* gs = ctx->gs;
    if (gs->gsave_clip == gs->clip)
        return false;
    // Takes off the clipsave records one by one. The call after the loop then finds none on top
    // and goes back to gsave_clip itself.
    while (gs->saved && gs->saved->kind == saved_kind::clipsave)
        gs_cliprestore_quiet(ctx);
    gs_cliprestore_quiet(ctx);
    return true;
}

// ----- the life of a context's states

graphics_globals::graphics_globals() = default;
graphics_globals::~graphics_globals() = default;

// Needs ctx->graphics, from which the serials are taken, so the module's create function must have
// run before. On a failure the unfinished state stays in ctx->gs, where gs_destroy can release it.
rip_status gs_init(rip_context* ctx) {
    ctx->gs = mem_new<gstate>(ctx);
    if (!ctx->gs)
        return rip_status::VMerror;
    gstate* gs = ctx->gs;
    gs->paint_flags = paint_stroke_adjust;
    gs->state_flags = state_default_transfer;
    gs->serial = gs_new_serial(ctx);
    // The count starts at one gsave, so the level above the bottom one has 0x00020000.
    gs->save_counts = one_gsave;
    gs->flatness = default_flatness;
    gs->smoothness = 0.01F;
    gs->half_line_width = 0.5F;
    gs->miter_limit = 10;
    gs->transfer.fill(ps_no_value);
    gs->black_generation = gs->undercolor_removal = ps_no_value;
    gs->colour.colorant = ps_null;
    gs->colour.icc_index = -1;
    gs->params = gs_alloc(ctx, 0);
    if (!gs->params)
        return rip_status::VMerror;
    gs->params_serial = gs->params->serial;

    rip_status status = dev_set_base(ctx, null_device);
    if (status == rip_status::ok)
        status = gs_newpath(ctx);
    if (status != rip_status::ok)
        return status;
    gs_set_ctm_of(ctx, gs, identity_matrix);
    status = gs_initclip(ctx);
    if (status == rip_status::ok)
        status = upcalls.set_initial_gray(ctx, gs->colour, gs->overprint(), gs->overprint_mode());
    if (status != rip_status::ok)
        return status;
    set_gsave_clip(ctx, gs);
    status = gs_push(ctx);
    if (status != rip_status::ok)
        return status;
    // The bottom level is never used up by a grestore: gs_restore_core copies it because it is no
    // plain gsave. Code that reads gs->saved->kind relies on it being there.
    gs->saved->kind = saved_kind::bottom;
    gs->mark_context = 1;
    return rip_status::ok;
}

void gs_destroy(rip_context* ctx) {
    gstate* gs = ctx->gs;
    if (!gs)
        return;
    // Dropping the levels through pop_saved also marks the save objects that own them as restored.
    while (gs->saved)
        pop_saved(ctx);
    // ctx->gs is still set while the devices close, and is cleared before the memory goes.
    static_cast<void>(gs_release_members(ctx, gs));
    ctx->gs = nullptr;
    mem_free(ctx, gs);
}

namespace {

rip_status create(rip_context* ctx) {
    ctx->graphics = new graphics_globals;
    return rip_status::ok;
}

// The states go first, because their devices use names that ctx->graphics owns. The dictionaries
// of the large functions are counted references, which deleting the vector wouldn't give back.
void destroy(rip_context* ctx) {
    gs_destroy(ctx);
    if (!ctx->graphics)
        return;
    upath_cache_clear(ctx);
    for (const auto& function : ctx->graphics->large_functions)
        ps_unref(ctx, function.dictionary);
    region_scratch_release(ctx);
    delete ctx->graphics;
    ctx->graphics = nullptr;
}

// ----- what `save` and `restore` ask of graphics

rip_status save_push(rip_context* ctx, ps_save* save) {
    if (!ctx->gs) // a context that only computes
        return rip_status::ok;
    const rip_status status = gs_push(ctx);
    if (failed(status))
        return status;
    gstate* record = ctx->gs->saved;
    // The kind keeps grestore from removing the level. Record and save object now point to each
    // other without counting, so whichever goes first must clear the other's pointer; see disown
    // and save_forget.
    record->kind = saved_kind::save;
    record->owner = save;
    save->pushed = record;
    return rip_status::ok;
}

// The save object goes without a restore. Its level becomes an ordinary gsave, which the next
// matching grestore takes off.
void save_forget(rip_context*, ps_save* save) {
    if (auto* record = save->pushed) {
        record->kind = saved_kind::gsave;
        record->owner = nullptr;
    }
    save->pushed = nullptr;
}

rip_status save_unwind(rip_context* ctx, ps_save* save) {
    // Images are flushed while the state is still the current one. If that fails, the save object
    // and its level remain linked as they were.
    if (const rip_status status = upcalls.flush_images(ctx); failed(status))
        return status;
    auto* record = save->pushed;
    // The link is cut before the restore, since gs_restore_core frees the record.
    save->pushed = nullptr;
    record->owner = nullptr; // also when the way back fails and the record stays
    const rip_status status = gs_restore_to_record(ctx, record);
    return accepted(status);
}

rip_status save_change_device(rip_context* ctx, ps_save* save) {
    const gstate* gs = ctx->gs;
    const auto* record = save->pushed;
    // There is work here only if the save has a level, the current device has a page, and the
    // restore would bring back another page dictionary.
    if (!record || !(gs->device_flags & dev_has_page) || record->page_dict == gs->page_dict)
        return rip_status::ok;
    // The callback gets the save object as its argument and pushes the restore of that same save
    // again.
    const auto resume = [](rip_context* context, ps_object* argument) {
        return vm_restore_push(context, static_cast<ps_save*>(argument));
    };
    return upcalls.leave_page_device(ctx, resume, save, *record);
}

rip_status save_forget_page(rip_context* ctx) { return dev_ask<control::forget_page>(ctx); }

} // namespace

const rip_module graphics_module = {"graphics", create, gs_init, destroy};
const save_graphics graphics_save_hooks = {.run_with_events = gs_run_with_events,
                                           .push = save_push,
                                           .forget = save_forget,
                                           .unwind = save_unwind,
                                           .change_device = save_change_device,
                                           .forget_page = save_forget_page};

} // namespace rip

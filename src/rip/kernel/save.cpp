// `save` and `restore`, and the mode in which new objects are made.
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {

// What an object held when the save was made; set aside before its first change.
struct save_entry {
    // Each list has its newest entry first.
    save_entry* next;
    ps_object* object; // counted
    uint32_t saved;    // the object's own field before
    // Only a dictionary gets its access bits back from here.
    uint32_t attributes;
    // The type of `object` tells which member is in use.
    union {
        ps_value* items;   // of an array: as many as it has
        ps_gstate* gstate; // an object that keeps the old record
        struct {
            uint32_t count, capacity, mask, taken, shift;
            dict_entry* entries;
            ps_object* represents;
        } dict;
    };
};

namespace {

constexpr int64_t shown_maximum = 10'000'000; // `vmstatus`

// For a global object this is the save that covers global VM, for a local one the newest save of
// all.
ps_save* save_of(rip_context* ctx, const ps_object* o) { return vm_of(ctx, o).newest_save; }

// The entry is neither linked nor counted yet, so a caller whose next allocation fails can simply
// free it.
save_entry* new_entry(rip_context* ctx, ps_object* o, uint32_t saved) {
    auto* entry = static_cast<save_entry*>(mem_alloc(ctx, sizeof(save_entry)));
    if (entry) {
        entry->object = o;
        entry->saved = saved;
        entry->attributes = o->attributes;
    }
    return entry;
}

// There must be a save in force for the object's VM, since the entry is linked into it. The
// reference keeps the object alive until end_entry, even if the program drops it before.
void add_entry(rip_context* ctx, save_entry* entry) {
    ps_save* save = save_of(ctx, entry->object);
    save_entry*& list = entry->object->global() ? save->global_entries : save->entries;
    entry->next = list;
    list = entry;
    ps_ref(entry->object);
}

// Works on a bare table, which no longer belongs to a dictionary. `slots` is the mask plus one,
// and unused slots hold nothing to release.
void release_entries(rip_context* ctx, dict_entry* entries, uint32_t slots) {
    for (uint32_t i = 0; i < slots; ++i)
        if (entries[i].used()) {
            ps_unref(ctx, entries[i].key);
            ps_unref(ctx, entries[i].value);
        }
}

// Puts the old content back, or throws it away.
void end_entry(rip_context* ctx, save_entry* entry, bool put_back) {
    ps_object* o = entry->object;
    if (put_back)
        o->attributes |= attr_restored;
    if (o->type == type_array) {
        auto* array = static_cast<ps_array*>(o);
        if (put_back) {
            // After the swap the entry holds the newer items. The loop below therefore releases
            // the unwanted content in both cases: the newer items after a restore, the old ones
            // otherwise.
            std::swap_ranges(entry->items, entry->items + array->length, array->items);
            array->saved = entry->saved;
        }
        for (uint32_t i = 0; i < array->length; ++i)
            ps_unref(ctx, entry->items[i]);
        mem_free(ctx, entry->items);
    } else if (o->type == type_dict) {
        auto* dict = static_cast<ps_dict*>(o);
        auto& old = entry->dict;
        if (put_back) {
            // The unsigned arithmetic wraps, so this also subtracts: an old mask of 7 against a
            // present one of 31 takes off the bytes of 24 slots.
            vm_of(ctx, dict).bytes += (uint64_t{old.mask} - dict->mask) * sizeof(dict_entry);
            std::swap(old.count, dict->count);
            std::swap(old.mask, dict->mask);
            std::swap(old.entries, dict->entries);
            std::swap(old.represents, dict->represents);
            // These three are copied, not swapped, because the table that is thrown away needs
            // only its entries and mask.
            dict->capacity = old.capacity;
            dict->taken = old.taken;
            dict->shift = old.shift;
            dict->saved = entry->saved;
            // Only the access bits return to their old state. The other bits keep their present
            // value, including the restored mark set above.
            dict->attributes = (dict->attributes & ~attr_access) | (entry->attributes & attr_access);
            // This gets the discarded table while its keys and values are still counted, so it
            // must come before release_entries.
            ps_dict_rebind(ctx, dict, old.entries, old.mask + 1);
        }
        release_entries(ctx, old.entries, old.mask + 1);
        ps_unref(ctx, old.represents);
        // A table that starts right behind the dictionary is part of the dictionary's own memory.
        // It can turn up here after a swap, because the copy from vm_dict_save then becomes the
        // table in use.
        if (old.entries != reinterpret_cast<dict_entry*>(dict + 1))
            mem_free(ctx, old.entries);
    } else {
        // The record moves between the state and its keeper. Releasing the keeper then lets go of
        // whichever record is not wanted.
        auto* state = static_cast<ps_gstate*>(o);
        if (put_back) {
            std::swap(state->record, entry->gstate->record);
            state->saved = entry->saved;
        }
        ps_unref(ctx, entry->gstate);
    }
    mem_free(ctx, entry);
    // This gives back the reference from add_entry. It comes last because the object may go with
    // it.
    ps_unref(ctx, o);
}

void end_entries(rip_context* ctx, save_entry*& list, bool put_back) {
    while (save_entry* entry = list) {
        // The entry leaves the list before it is ended, because the releases inside can reach
        // other objects, saves among them.
        list = entry->next;
        end_entry(ctx, entry, put_back);
    }
}

// Empties the containers made since the save, so that those in circles go. What somebody still refers to stays, empty.
void empty_newer(rip_context* ctx, vm_space& space, uint32_t clock) {
    // The list runs from the newest container to the oldest, so the first one born before `clock`
    // ends the walk. A clock of 0 empties them all.
    for (ps_container* c = space.newest; c && c->birth >= clock;) {
        // Without this reference, a container that refers to itself could disappear while it is
        // being emptied.
        ps_ref(c);
        // Each slot is set to null before its old value is released, so nothing that runs during
        // the release finds a dead value there.
        if (c->type == type_array)
            for (ps_value& item : *static_cast<ps_array*>(c))
                ps_unref(ctx, std::exchange(item, ps_null));
        else {
            ps_dict_clear(ctx, static_cast<ps_dict*>(c));
            ps_unref(ctx, std::exchange(static_cast<ps_dict*>(c)->represents, nullptr));
        }
        ps_container* older = c->older; // after the releases: some neighbours went with them
        ps_unref(ctx, c);
        c = older;
    }
}

void notify_restore(rip_context* ctx, bool global) {
    for (int i = 0; restore_notices[i]; ++i)
        restore_notices[i](ctx, global);
}

// Makes FontDirectory in systemdict match the VM mode, so it has to run after each change of
// `vm_mode`. Where there is no font directory yet, it does nothing.
rip_status bind_font_directory(rip_context* ctx) {
    ps_value fonts = ctx->vm_mode ? ps_dict_get(ctx->systemdict, "GlobalFontDirectory"_n) : ctx->font_directory;
    if (!fonts.is_object())
        return rip_status::ok;
    // The dictionary takes over the reference made here. If it cannot, the reference is given
    // back.
    rip_status error = ps_dict_put_raw(ctx, ctx->systemdict, "FontDirectory"_n, ps_ref(fonts));
    if (failed(error))
        ps_unref(ctx, fonts);
    return error;
}

void forget_gstate(rip_context* ctx, ps_save* save) {
    if (save->pushed)
        save_graphics_hooks->forget(ctx, save);
}

// Takes a save out of the chain, with all younger ones.
void roll_back(rip_context* ctx, ps_save* save) {
    vm_space &local = *ctx->lvm, &global = *ctx->gvm;
    // Programs keep save objects in what is undone here.
    ps_save* youngest = local.newest_save;
    // Every save from the youngest down to this one gets a reference and the restored mark.
    // Undoing content can drop the last other reference to a save, and its fields are still needed
    // below.
    for (ps_save* s = youngest;; s = s->previous) {
        ps_ref(s);
        s->attributes |= attr_restored;
        forget_gstate(ctx, s); // still there when graphics could not go back
        if (s == save)
            break;
    }
    // The chain is cut before any entry is undone. ps_save_release then no longer finds these
    // saves and leaves their lists alone.
    local.newest_save = save->previous;
    local.save = save->previous ? save->previous->clock : 0U;
    local.level = save->level;
    // The youngest goes first, so the oldest content is put back last. If an array held 1 at save
    // A, 2 at save B and 3 now, undoing B gives 2 and undoing A gives 1.
    for (ps_save* s = youngest; s != save;) {
        end_entries(ctx, s->entries, true);
        user_params_unref(ctx, s->params);
        ps_save* previous = s->previous;
        ps_unref(ctx, s);
        s = previous;
    }
    end_entries(ctx, save->entries, true);
    if (save->covers_global) {
        end_entries(ctx, save->global_entries, true);
        global.newest_save = nullptr;
        global.save = 0;
    }
    // The present parameters are released, and the save's own reference to its parameters moves to
    // the context without being counted again.
    user_params_unref(ctx, ctx->params);
    ctx->params = save->params;
    ctx->object_format = save->object_format;
    ctx->packing = save->packing;
    // While the notices run, vm_object_survives_restore must answer for this save.
    local.checked = save;
    notify_restore(ctx, false);
    // The old contents are back by now, so only what was made since the save is emptied.
    empty_newer(ctx, local, save->clock);
    if (save->covers_global) {
        notify_restore(ctx, true);
        empty_newer(ctx, global, save->clock);
        // Names created since the save are taken back only after both VMs have been emptied.
        ps_names_restore(ctx, save->name_count);
    }
    ctx->vm_mode = save->vm_mode;
    ps_unref(ctx, save);
}

// Tells whether a value would still be there after restoring `save`. A name is lost only when the
// save covers global VM and the name came later: with a name_count of 500, index 499 stays and
// index 500 goes.
bool survives(ps_save* save, ps_value v) {
    if (!v.is_object())
        return !(v.is_name() && save->covers_global && ps_name_index(v) >= save->name_count);
    const ps_object* o = v.object();
    if (o->global() && !save->covers_global)
        return true;
    switch (o->type) {
    case type_string: {
        // A substring shares the characters of its owner, so the owner's age counts. A new piece
        // of an old string survives. Arrays are judged in the same way by their original.
        const ps_string* owner = static_cast<const ps_string*>(o)->owner;
        return (owner ? owner : o)->birth < save->clock;
    }
    case type_array:
        return ps_array_original(static_cast<const ps_array*>(o))->birth < save->clock;
    case type_dict:
    case type_save:
    case type_pdf_file: // The objects of its file go with the VM.
        return o->birth < save->clock;
    default:
        return true;
    }
}

// An empty string or array has no content to lose. Plots leave some on the stack.
bool is_empty(ps_value v) {
    return ps_is_string(v) ? v.as<ps_string>()->length == 0 : v.is_object(type_array) && v.as<ps_array>()->length == 0;
}

// Carries a restore through the steps that may have to wait for other work. Stage 0 lets go of the
// page, stage 1 unwinds the graphics states, and stage 2 restores the VM.
struct restore_frame {
    ps_save* save; // counted
    int stage;
    rip_status result;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        const save_graphics* graphics = save_graphics_hooks;
        if (stage == 0 && save->covers_global)
            if (rip_status error = graphics->forget_page(ctx); failed(error))
                return error;
        // Marks the page as dealt with, so that a second entry does not repeat that step.
        stage = std::max(stage, 1);
        if (stage == 1 && save->pushed) {
            // A failure here does not stop the restore. It is remembered and reported once the VM
            // has been rolled back.
            rip_status status = graphics->unwind(ctx, save);
            if (failed(status))
                result = status;
            // Set before returning `again`, so that the next entry goes straight on to the VM.
            stage = 2;
            if (status == rip_status::again)
                return status;
        }
        // What ran during an `again` may have restored this save already, or an older one that
        // took it along.
        if (save->attributes & attr_restored)
            return rip_status::invalidrestore;
        rip_status error = vm_restore_now(ctx, save);
        return failed(error) ? error : result;
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) const {
        // While a restore is only being checked, the frame keeps its reference and raises no
        // objection.
        if (reason != cleanup_reason::restore)
            ps_unref(frame.ctx, save);
        return true;
    }
};

rip_status restore_to(rip_context* ctx, ps_save* save) {
    // Anything but ok goes back to the caller, even if it is no error, and then no restore frame
    // is pushed.
    if (rip_status status = save_graphics_hooks->change_device(ctx, save); status != rip_status::ok)
        return status;
    return vm_restore_push(ctx, save);
}

// ----- operators

rip_status save_step(rip_context* ctx, int32_t) {
    // Room for the result is made first. Otherwise a full stack would be noticed only after the
    // save had been made, with nowhere to put it.
    if (rip_status error = ps_ostack_reserve(ctx, 1); failed(error))
        return error;
    ps_value save = vm_save(ctx);
    if (save.is_error())
        return save.status();
    *++ctx->op = save;
    return rip_status::ok;
}

rip_status op_save(rip_context* ctx, ps_object*) {
    return save_graphics_hooks->run_with_events(ctx, event_save, "save"_n, save_step, 0);
}

rip_status restore_step(rip_context* ctx, int32_t) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_object(type_save))
        return rip_status::typecheck;
    auto* save = ctx->op->as<ps_save>();
    // Both tests come before anything is undone, so a refused restore leaves the VM and the
    // operand as they were.
    if (save->attributes & attr_restored || !vm_restore_check(ctx, save))
        return rip_status::invalidrestore;
    rip_status status = restore_to(ctx, save);
    // The pushed frame has its own reference, so the save object may leave the stack before the
    // restore has run.
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

rip_status op_restore(rip_context* ctx, ps_object*) {
    return save_graphics_hooks->run_with_events(ctx, event_restore, "restore"_n, restore_step, 0);
}

// Ends a job by restoring the outermost save, whatever was nested in it.
rip_status op_endjob(rip_context* ctx, ps_object*) {
    ps_save* save = ctx->lvm->newest_save;
    while (save && save->previous)
        save = save->previous;
    if (!save) {
        ctx->lvm->level = 0; // Saves that nobody holds any more still count there.
        ctx->vm_mode = attr_global;
        return rip_status::ok;
    }
    if (!vm_restore_check(ctx, save))
        return rip_status::invalidrestore;
    // roll_back takes the mode from the save, so the next job starts in global mode instead of the
    // mode in force when the save was made.
    save->vm_mode = attr_global;
    return restore_to(ctx, save);
}

// Pushes the save level, the bytes used in the VM of the current mode, and a fixed maximum.
rip_status op_vmstatus(rip_context* ctx, ps_object*) {
    if (rip_status error = ps_ostack_reserve(ctx, 3); failed(error))
        return error;
    *++ctx->op = ps_value::of_int(ctx->lvm->level);
    *++ctx->op = ps_value::of_int(static_cast<int64_t>((ctx->vm_mode ? ctx->gvm : ctx->lvm)->bytes));
    *++ctx->op = ps_value::of_int(shown_maximum);
    return rip_status::ok;
}

rip_status op_currentglobal(rip_context* ctx, ps_object*) { return ps_push(ctx, ps_value::of_bool(ctx->vm_mode != 0)); }

rip_status op_setglobal(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_bool())
        return rip_status::typecheck;
    rip_status status = ps_setglobal(ctx, ctx->op->is_true());
    if (!failed(status))
        --ctx->op;
    return status;
}

rip_status op_gcheck(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // The slot is overwritten without a release, so the reference that it held is given back by
    // hand after the test.
    ps_value v = *ctx->op;
    *ctx->op = ps_value::of_bool(ps_is_global(v));
    ps_unref(ctx, v);
    return rip_status::ok;
}

// The one integer operand, within its bounds.
rip_status setting(rip_context* ctx, int64_t least, int64_t most, int32_t* out) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_int())
        return rip_status::typecheck;
    int64_t value = ctx->op->integer();
    // The comparison is made in 64 bits, before the value is narrowed. On any error the operand
    // stays on the stack.
    if (value < least || value > most)
        return rip_status::rangecheck;
    *out = static_cast<int32_t>(value);
    --ctx->op;
    return rip_status::ok;
}

rip_status op_setvmthreshold(rip_context* ctx, ps_object*) {
    int32_t value;
    if (rip_status error = setting(ctx, -1, INT32_MAX, &value); failed(error))
        return error;
    // -1 is accepted and stored as 0.
    ctx->params.vm_threshold = std::max(value, 0);
    return rip_status::ok;
}

rip_status op_vmreclaim(rip_context* ctx, ps_object*) {
    int32_t value;
    if (rip_status error = setting(ctx, -2, 2, &value); failed(error))
        return error;
    if (value <= 0) // 1 and 2 ask for a collection at once; counted objects need none
        ctx->params.vm_reclaim = value;
    return rip_status::ok;
}

} // namespace

// ----- copy on the first write after a save

rip_status vm_array_save(rip_context* ctx, ps_array* array) {
    // Must run before the first write to the array after a save. It copies the items and leaves
    // the array itself as it is, and on failure nothing has changed.
    save_entry* entry = new_entry(ctx, array, array->saved);
    if (!entry)
        return rip_status::VMerror;
    entry->items = static_cast<ps_value*>(mem_dup(ctx, array->items, array->length * sizeof(ps_value)));
    if (!entry->items) {
        mem_free(ctx, entry);
        return rip_status::VMerror;
    }
    // The array and the copy now both refer to each item.
    for (ps_value item : *array)
        ps_ref(item);
    add_entry(ctx, entry);
    // Marks the content as set aside since the newest save, so further writes need no new copy
    // until the next save raises the clock.
    array->saved = ctx->lvm->clock;
    return rip_status::ok;
}

rip_status vm_dict_save(rip_context* ctx, ps_dict* dict) {
    save_entry* entry = new_entry(ctx, dict, dict->saved);
    if (!entry)
        return rip_status::VMerror;
    // The whole table is copied, with its empty slots, so that every key stays where its hash
    // leads.
    auto* entries =
        static_cast<dict_entry*>(mem_dup(ctx, dict->entries, (size_t{dict->mask} + 1) * sizeof(dict_entry)));
    if (!entries) {
        mem_free(ctx, entry);
        return rip_status::VMerror;
    }
    entry->dict = {dict->count, dict->capacity, dict->mask, dict->taken, dict->shift, entries, dict->represents};
    for (const dict_entry& e : *dict) {
        ps_ref(e.key);
        ps_ref(e.value);
    }
    if (dict->represents)
        ps_ref(dict->represents);
    add_entry(ctx, entry);
    dict->saved = ctx->lvm->clock;
    return rip_status::ok;
}

// Returns ok when there is nothing to set aside. With `handled` the old record has moved to the
// keeper and the state has none, so the caller must supply a new one before using it.
rip_status vm_gstate_prepare_write(rip_context* ctx, ps_gstate* state) {
    // If the newest save has clock 5, a state marked 5 has already been set aside for it, while
    // one marked 4 has not.
    if (state->saved >= vm_of(ctx, state).save)
        return rip_status::ok;
    auto* keeper = vm_new<ps_gstate>(ctx, type_gstate, state->attributes & attr_global);
    save_entry* entry = keeper ? new_entry(ctx, state, state->saved) : nullptr;
    if (!entry) {
        ps_unref(ctx, keeper);
        return rip_status::VMerror;
    }
    // The record is moved only after both allocations have succeeded, so a VMerror leaves the
    // state untouched.
    keeper->record = std::exchange(state->record, nullptr);
    entry->gstate = keeper;
    add_entry(ctx, entry);
    state->saved = ctx->lvm->clock;
    return rip_status::handled;
}

// ----- save

ps_value vm_save(rip_context* ctx) {
    vm_space &local = *ctx->lvm, &global = *ctx->gvm;
    bool outermost = local.level == 0;
    auto* save = vm_new<ps_save>(ctx, type_save, outermost ? uint32_t{attr_global} : 0U);
    if (!save)
        return rip_status::VMerror;
    save->attributes &= ~attr_access;
    save->level = local.level;
    // Only one save at a time covers global VM: an outermost one, made while no other does. Nested
    // saves leave global objects alone.
    save->covers_global = outermost && !global.newest_save;
    save->object_format = ctx->object_format;
    save->packing = ctx->packing;
    save->vm_mode = ctx->vm_mode;
    save->name_count = ctx->names.count;
    // The chain is still unchanged here. If this fails, releasing the new save finds it outside
    // the chain and has nothing to undo.
    if (rip_status error = save_graphics_hooks->push(ctx, save); failed(error)) {
        ps_unref(ctx, save);
        return error;
    }
    save->params = ctx->params;
    user_params_ref(save->params);
    // Containers born at this clock or later count as made after the save, those with a smaller
    // birth as older.
    save->clock = ++local.clock;
    save->previous = local.newest_save;
    local.newest_save = save;
    local.save = save->clock;
    ++local.level;
    if (save->covers_global) {
        global.newest_save = save;
        global.save = save->clock;
    }
    return save;
}

// The last reference goes. A save that was never restored leaves the chain; what it set aside may still be the old
// content for the save before it.
bool ps_save_release(rip_context* ctx, ps_object* object) {
    auto* save = static_cast<ps_save*>(object);
    vm_space &local = *ctx->lvm, &global = *ctx->gvm;
    ps_save** link = &local.newest_save;
    while (*link && *link != save)
        link = &(*link)->previous;
    // A save outside the chain has already been undone, or never became part of it.
    if (!*link) // restored
        return true;
    ps_save* previous = *link = save->previous;
    if (previous)
        ps_ref(previous); // what goes now may hold it
    while (save_entry* entry = save->entries) {
        save->entries = entry->next;
        // Say the previous save has clock 3. An object marked 2 was not set aside for it, so this
        // entry holds the content it needs and moves there. An object marked 3 has its own older
        // copy in that save, and this one can go.
        if (previous && entry->saved < previous->clock) {
            entry->next = previous->entries;
            previous->entries = entry;
        } else
            end_entry(ctx, entry, false);
    }
    // There is no older save that these could pass to, so they are thrown away.
    end_entries(ctx, save->global_entries, false);
    // The save that goes need not be the newest, so the clock is taken afresh from whichever is
    // newest now.
    local.save = local.newest_save ? local.newest_save->clock : 0;
    if (save->covers_global) {
        global.newest_save = nullptr;
        global.save = 0;
    }
    forget_gstate(ctx, save);
    user_params_unref(ctx, save->params);
    // This may be the last reference to the previous save, which then leaves the chain in the same
    // way.
    ps_unref(ctx, previous);
    return true;
}

// ----- restore

bool vm_object_survives_restore(rip_context* ctx, ps_value value) { return survives(ctx->lvm->checked, value); }

// Looks for anything on the three stacks that the restore would destroy, and changes nothing
// except `checked`, which vm_object_survives_restore reads for the frames asked below.
bool vm_restore_check(rip_context* ctx, ps_save* save) {
    ctx->lvm->checked = save;
    // `op` points at the topmost operand, so it is included. The save being restored may lie on
    // the stack itself.
    for (const ps_value* v = ctx->ostack; v <= ctx->op; ++v)
        if (*v != ps_value(save) && !is_empty(*v) && !survives(save, *v))
            return false;
    for (uint32_t i = 0; i < ctx->dstack.count; ++i)
        if (!survives(save, ctx->dstack.entries[i].dict))
            return false;
    // Frames answer through their cleanup function, which releases nothing for this reason. A
    // frame without one has no say.
    for (cont_frame* frame = ctx->exec_top; frame; frame = frame->next)
        if (frame->cleanup && !frame->cleanup(frame, cleanup_reason::restore))
            return false;
    return true;
}

rip_status vm_restore_push(rip_context* ctx, ps_save* save) {
    auto* frame = ps_push_frame<restore_frame>(ctx, 0, "restore"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    ps_ref(save);
    frame->save = save;
    frame->result = rip_status::ok;
    // The interpreter now runs the frame, which does the actual restore.
    return rip_status::again;
}

rip_status vm_restore_now(rip_context* ctx, ps_save* save) {
    roll_back(ctx, save);
    // The scanner keeps these settings itself, so it has to be told about the values that came
    // back.
    if (ctx->scanner)
        scanner_set_mode(ctx, ctx->params.ignore_dos_chars, ctx->object_format);
    // The restore may have changed the job name in statusdict, so the context's copy follows it.
    ps_value job = ctx->statusdict ? ps_dict_get(ctx->statusdict, "jobname"_n) : ps_no_value;
    if (ps_is_string(job) && job != ctx->job_name)
        if (rip_status error = ps_set_job_name(ctx, job); failed(error))
            return error;
    return bind_font_directory(ctx);
}

rip_status ps_setglobal(rip_context* ctx, bool global) {
    ctx->vm_mode = global ? uint32_t{attr_global} : 0U;
    return bind_font_directory(ctx);
}

// ----- an instance's VM

rip_status vm_init(rip_context* ctx) {
    ctx->lvm = mem_new<vm_space>(ctx);
    ctx->gvm = mem_new<vm_space>(ctx);
    return ctx->lvm && ctx->gvm ? rip_status::ok : rip_status::VMerror;
}

void vm_empty(rip_context* ctx) {
    // vm_init may have got only one of the two spaces.
    if (!ctx->lvm || !ctx->gvm)
        return;
    // The chain is detached first, so releasing a save does not start passing its entries on to
    // the one before it.
    ps_save* youngest = std::exchange(ctx->lvm->newest_save, nullptr);
    for (ps_save* save = youngest; save; save = save->previous)
        ps_ref(save);
    for (ps_save* save = youngest; save;) {
        // Nothing is put back, since all the content is about to go.
        end_entries(ctx, save->entries, false);
        end_entries(ctx, save->global_entries, false);
        user_params_unref(ctx, save->params);
        forget_gstate(ctx, save);
        // Read before the release, which may free the save.
        ps_save* previous = save->previous;
        ps_unref(ctx, save);
        save = previous;
    }
    // Clearing every container breaks the circles that reference counts alone would leave behind.
    empty_newer(ctx, *ctx->lvm, 0);
    empty_newer(ctx, *ctx->gvm, 0);
}

void vm_destroy(rip_context* ctx) {
    // The contents go first, because releasing objects still needs both spaces.
    vm_empty(ctx);
    mem_free(ctx, std::exchange(ctx->lvm, nullptr));
    mem_free(ctx, std::exchange(ctx->gvm, nullptr));
}

// The `shared` operators and `scheck` run the very same functions as their `global` counterparts.
const operator_row vm_operators[] = {
    {"save", op_save},
    {"restore", op_restore},
    {"endjob", op_endjob},
    {"vmstatus", op_vmstatus},
    {"currentglobal", op_currentglobal},
    {"currentshared", op_currentglobal},
    {"setglobal", op_setglobal},
    {"setshared", op_setglobal},
    {"gcheck", op_gcheck},
    {"scheck", op_gcheck},
    {"setvmthreshold", op_setvmthreshold},
    {"vmreclaim", op_vmreclaim},
    {},
};

} // namespace rip

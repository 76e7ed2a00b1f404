// This file has the dictionaries and the dictionary stack.
//
// Looking up a name is the interpreter's most frequent work, so each name caches where its value was last found. The
// cache is valid while the stack has the same epoch, a number that stands for the whole content of the stack. `begin`
// makes a new epoch and `end` returns to the former one.
#pragma once

#include "rip/kernel/names.h"

namespace rip {

struct dict_entry {
    ps_value key; // It is ps_no_value in a slot that was never used, and null after a removal.
    ps_value value;
    bool used() const { return key != ps_no_value && key != ps_null; }
};

// The entries form a hash table that always has a free slot. An integer and a real of equal value are one key. Every
// other key is compared by its word. The access bits belong to the dictionary itself, not to a reference.
struct ps_dict : ps_container {
    uint32_t count;    // This is the number of entries.
    uint32_t capacity; // `maxlength` returns this. The table grows when it is reached.
    uint32_t mask;     // This is the number of slots, less one.
    uint32_t taken;    // This many slots are in use or have been.
    uint32_t saved;    // This is the last save for which the entries were set aside.
    uint32_t shift;    // The hash of a key, shifted right by this, is its slot.
    dict_entry* entries;
    // A dictionary may stand for a compiled font, pattern, form or the like (counted). `type` then reports that
    // object's type. Plain dictionaries have null here.
    ps_object* represents;

    // These run over all slots. The caller skips those that are not used().
    dict_entry* begin() const { return entries; }
    dict_entry* end() const { return entries + mask + 1; }
};

// Makes an empty dictionary, or returns null when there is no memory. `global` is 0 or attr_global.
ps_dict* ps_dict_new(rip_context* ctx, uint32_t capacity, uint32_t global);

// Returns the place of the key's value, or null. The key must be literal and no string; see ps_to_name.
ps_value* ps_dict_find(const ps_dict* dict, ps_value key);
// Returns the borrowed value, or ps_no_value.
inline ps_value ps_dict_get(const ps_dict* dict, ps_value key) {
    const ps_value* value = ps_dict_find(dict, key);
    return value ? *value : ps_no_value;
}
// Returns ps_no_value also if the first value is no dictionary.
inline ps_value ps_dict_get(ps_value dict, ps_value key) {
    return ps_is_dict(dict) ? ps_dict_get(dict.as<ps_dict>(), key) : ps_no_value;
}

// Stores as `put` does: it converts the key, grows the table and sets the old content aside for `restore`. It takes
// over the caller's reference to the value, and adds one to a new key. After an error the caller keeps its reference.
rip_status ps_dict_put(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value);
// Stores a value that was just made, and passes it on if it is an error. Null counts as VMerror. The reference is taken
// over in every case.
rip_status ps_dict_give(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value);
// Stores without regard to `restore`. This is for new dictionaries, and for changes that shall not be undone.
rip_status ps_dict_put_raw(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value);

// A key that is absent is no error. The caller must have called vm_dict_prepare_write.
void ps_dict_remove(rip_context* ctx, ps_dict* dict, ps_value key);
void ps_dict_clear(rip_context* ctx, ps_dict* dict);
// Adds all entries of `source`, with references of their own.
rip_status ps_dict_copy_into(rip_context* ctx, const ps_dict* source, ps_dict* target);

// ----- the dictionary stack

struct dict_stack_entry {
    ps_dict* dict;
    uint64_t epoch; // It stands for the whole content of the stack up to this entry.
};

struct dict_stack {
    uint64_t epoch;         // This is the epoch of the top entry.
    name_binding* bindings; // They belong to the instance's name_table.
    dict_stack_entry* entries;
    uint32_t count; // The first three always stay: systemdict, globaldict and userdict.
    uint32_t capacity;
    uint64_t last_epoch;

    ps_dict* top() const { return entries[count - 1].dict; }
};

// These special epochs of a binding say more than where the name was once found.
inline constexpr uint64_t binding_nowhere = 0; // No dictionary has ever had the name as a key.
inline constexpr uint64_t binding_several = 1; // The stack must be searched.
// Only one dictionary has the name, and it never leaves the stack.
inline constexpr uint64_t binding_permanent = ~0ULL;

ps_value* ps_dstack_search(dict_stack& stack, ps_value name);
// Returns the place of the value that the dictionary stack gives to the name now, or null. The name may be literal or
// executable.
inline ps_value* ps_dstack_lookup(dict_stack& stack, ps_value name) {
    const name_binding& binding = stack.bindings[ps_name_index(name)];
    if (binding.epoch == binding_permanent || binding.epoch == stack.epoch)
        return binding.value;
    return ps_dstack_search(stack, name);
}
// Does the same for any key. `found_in` may be null.
ps_value* ps_dstack_find(dict_stack& stack, ps_value key, ps_dict** found_in);

// Returns the borrowed value that the name has now, or ps_no_value.
ps_value ps_load(rip_context* ctx, ps_value name);

// Takes over the caller's reference, unless it fails with dictstackoverflow or VMerror.
rip_status ps_dstack_push(rip_context* ctx, ps_dict* dict);
rip_status ps_dstack_pop(rip_context* ctx); // It does what `end` does.
void ps_dstack_clear(rip_context* ctx);     // It does what `cleardictstack` does.
void ps_dstack_free(rip_context* ctx);
// Binds the names of a dictionary to their new places, after `restore` has exchanged its entries.
void ps_dict_rebind(rip_context* ctx, ps_dict* dict, dict_entry* old_entries, uint32_t old_slots);

// Makes ctx->systemdict with its first entries, `globaldict` among them.
rip_status ps_systemdict_init(rip_context* ctx);

} // namespace rip

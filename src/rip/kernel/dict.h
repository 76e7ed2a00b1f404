// Dictionaries, and the stack of those in which names are looked up.
#pragma once

#include "rip/kernel/names.h"

namespace rip {

struct dict_entry {
    ps_value key; // ps_no_value: never used; null: removed
    ps_value value;
    bool used() const { return key != ps_no_value && key != ps_null; }
};

// Its entries are a hash table that always has a free slot. Integers and reals of one value are one key; every other
// key is compared by its word. The access bits are the object's own.
struct ps_dict : ps_container {
    uint32_t count;    // entries
    uint32_t capacity; // `maxlength`; the table grows when it is reached
    uint32_t mask;     // slots - 1
    uint32_t taken;    // slots that are or were used
    uint32_t saved;    // the last save for which its entries were set aside
    uint32_t shift;    // a key's slot is in the upper bits of its hash
    dict_entry* entries;
    // The font, pattern, form ... for which this dictionary stands (counted), or null. `type` reports the type of it.
    ps_object* represents;

    // All slots: skip those that are not used().
    dict_entry* begin() const { return entries; }
    dict_entry* end() const { return entries + mask + 1; }
};

// An empty dictionary; null when there is no memory. `global` is 0 or attr_global.
ps_dict* ps_dict_new(rip_context* ctx, uint32_t capacity, uint32_t global);

// Where the key's value lies, or null. The key is literal, and no string (see ps_to_name).
ps_value* ps_dict_find(const ps_dict* dict, ps_value key);
// The value without a reference, or ps_no_value.
inline ps_value ps_dict_get(const ps_dict* dict, ps_value key) {
    const ps_value* value = ps_dict_find(dict, key);
    return value ? *value : ps_no_value;
}

// The store of the operators: converts the key, grows, sets the old content aside for `restore`. Takes over the
// caller's reference to the value, adds one to a new key. On an error the caller keeps its reference.
rip_status ps_dict_put(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value);
// The same for a value that was just made, and may be an error. Its reference is taken over in every case.
rip_status ps_dict_give(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value);
// For dictionaries in the making, and what `restore` shall not undo.
rip_status ps_dict_put_raw(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value);

// No error when the key is absent. The dictionary must be prepared for writing.
void ps_dict_remove(rip_context* ctx, ps_dict* dict, ps_value key);
void ps_dict_clear(rip_context* ctx, ps_dict* dict);
// Adds all entries of `source`, with references of their own.
rip_status ps_dict_copy_into(rip_context* ctx, const ps_dict* source, ps_dict* target);

// ----- the dictionary stack

struct dict_stack_entry {
    ps_dict* dict;
    uint64_t epoch; // stands for the whole content of the stack up to this entry
};

struct dict_stack {
    uint64_t epoch;         // of the top entry
    name_binding* bindings; // those of the instance's name_table
    dict_stack_entry* entries;
    uint32_t count; // the first three stay: systemdict, globaldict, userdict
    uint32_t capacity;
    uint64_t last_epoch;

    ps_dict* top() const { return entries[count - 1].dict; }
};

// A binding's epoch when it tells more than where the name was found at one time.
inline constexpr uint64_t binding_nowhere = 0;       // no dictionary has held the name as a key
inline constexpr uint64_t binding_several = 1;       // search the stack
inline constexpr uint64_t binding_permanent = ~0ULL; // only one dictionary holds it, and that one stays on the stack

ps_value* ps_dstack_search(dict_stack& stack, ps_value name);
// Where the value of a name lies that the dictionary stack gives it now, or null. Executable or literal, but a name.
inline ps_value* ps_dstack_lookup(dict_stack& stack, ps_value name) {
    const name_binding& binding = stack.bindings[ps_name_index(name)];
    if (binding.epoch == binding_permanent || binding.epoch == stack.epoch)
        return binding.value;
    return ps_dstack_search(stack, name);
}
// The same for any key; `found_in` may be null.
ps_value* ps_dstack_find(dict_stack& stack, ps_value key, ps_dict** found_in);

// The value that a name has now, without a reference, or ps_no_value.
ps_value ps_load(rip_context* ctx, ps_value name);

// Takes over the caller's reference, unless it fails: dictstackoverflow, VMerror.
rip_status ps_dstack_push(rip_context* ctx, ps_dict* dict);
rip_status ps_dstack_pop(rip_context* ctx); // `end`: dictstackunderflow when only the three are left
void ps_dstack_clear(rip_context* ctx);     // `cleardictstack`
void ps_dstack_free(rip_context* ctx);
// The names that a dictionary's new entries hold are bound to where they lie now; `restore` calls it.
void ps_dict_rebind(rip_context* ctx, ps_dict* dict, dict_entry* old_entries, uint32_t old_slots);

// systemdict and its first entries, `globaldict` among them: ctx->systemdict.
rip_status ps_systemdict_init(rip_context* ctx);

} // namespace rip

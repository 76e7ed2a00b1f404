// Dictionaries as hash tables, the bindings of names, and the dictionary stack.
//
// A binding is where the dictionary stack gave a name its value. It stays good while the stack holds the same
// dictionaries (their epoch) and until the name becomes a key somewhere: each new key resets the name's own binding, so
// neither `begin` nor `end` has to look at the others. Names that only one of the three bottom dictionaries holds are
// bound for good.
#include "rip/kernel/dict.h"

#include "rip/kernel/context.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <bit>

namespace rip {

namespace {

constexpr uint32_t stack_step = 40;

uint32_t hash_key(ps_value key) { return static_cast<uint32_t>(key.bits >> 3 ^ key.bits >> 35) * 2654435769U; }

// A real near an integer is the same key as the integer.
ps_value plain_key(ps_value key) {
    int64_t i;
    if (key.is_real() && ps_get_int64_exact(key, &i))
        return ps_value::of_int(i);
    return key;
}

bool same_boxed_integer(ps_value a, ps_value b) {
    return a.is_object(type_number) && b.is_object(type_number) && a.as<ps_number>()->value == b.as<ps_number>()->value;
}

uint32_t hash_boxed(ps_value key) {
    auto value = static_cast<uint64_t>(key.as<ps_number>()->value);
    return static_cast<uint32_t>(value ^ value >> 32) * 2654435769U;
}

// The entry with the key, or null. A table has free slots always, so the search ends.
dict_entry* find_entry(const ps_dict* dict, ps_value key) {
    if (key.is_object(type_number)) {
        for (uint32_t at = hash_boxed(key) >> dict->shift;; at = (at + 1) & dict->mask) {
            dict_entry& entry = dict->entries[at];
            if (same_boxed_integer(entry.key, key))
                return &entry;
            if (entry.key == ps_no_value)
                return nullptr;
        }
    }
    for (uint32_t at = hash_key(key) >> dict->shift;; at = (at + 1) & dict->mask) {
        dict_entry& entry = dict->entries[at];
        if (entry.key == key)
            return &entry;
        if (entry.key == ps_no_value)
            return nullptr;
    }
}

// Where the search for a key begins.
uint32_t first_slot(const ps_dict* dict, ps_value key) {
    return (key.is_object(type_number) ? hash_boxed(key) : hash_key(key)) >> dict->shift;
}

// Where a key that is not there belongs.
dict_entry* free_entry(const ps_dict* dict, ps_value key) {
    uint32_t at = first_slot(dict, key);
    while (dict->entries[at].used())
        at = (at + 1) & dict->mask;
    return &dict->entries[at];
}

// A job may ask for millions of entries and use a few. Beyond this number the table grows with what is stored.
constexpr uint32_t most_entries_ahead = 65536;

// A new table has at least one free slot in five. Removed entries leave their slots used up, and when only one in eight
// is free, a new table follows. Between the two there has to be room: a full dictionary may lose and gain entries all
// the time.
uint32_t slots_for(uint32_t capacity, uint32_t count) {
    const uint32_t entries = std::min(capacity, std::max(2 * count, most_entries_ahead));
    return std::bit_ceil(entries + entries / 4 + 2);
}

void clear_slots(dict_entry* entries, uint32_t slots) {
    for (uint32_t i = 0; i < slots; ++i)
        entries[i] = {ps_no_value, ps_null};
}

// The first entries lie in the dictionary's own block.
dict_entry* own_entries(ps_dict* dict) { return reinterpret_cast<dict_entry*>(dict + 1); }

// Moves the entries into a table of another size; removed ones vanish. More entries may be about to follow.
rip_status resize(rip_context* ctx, ps_dict* dict, uint32_t capacity, uint32_t more = 0) {
    if (dict->count > UINT32_MAX / 8)
        return rip_status::limitcheck;
    uint32_t old_slots = dict->mask + 1, slots = slots_for(capacity, dict->count + more);
    auto* entries = mem_new_array<dict_entry>(ctx, slots);
    if (!entries)
        return rip_status::VMerror;
    clear_slots(entries, slots);
    dict_entry* old = dict->entries;
    vm_space& space = vm_of(ctx, dict);
    space.bytes += (uint64_t{slots} - old_slots) * sizeof(dict_entry);
    dict->entries = entries;
    dict->capacity = capacity;
    dict->mask = slots - 1;
    dict->shift = 32U - static_cast<uint32_t>(std::countr_zero(slots));
    dict->taken = dict->count;
    for (uint32_t i = 0; i < old_slots; ++i)
        if (old[i].used())
            *free_entry(dict, old[i].key) = old[i];
    ps_dict_rebind(ctx, dict, old, old_slots);
    if (old != own_entries(dict))
        mem_free(ctx, old);
    return rip_status::ok;
}

// Stores under a key that went through ps_to_name and plain_key.
rip_status store(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    if (dict_entry* entry = find_entry(dict, key)) {
        ps_value old = entry->value;
        entry->value = value;
        ps_unref(ctx, old);
        return rip_status::ok;
    }
    if (dict->count >= dict->capacity) {
        uint32_t capacity = dict->capacity;
        capacity = std::has_single_bit(capacity) ? capacity * 2 : std::bit_ceil(capacity + 1);
        if (rip_status error = resize(ctx, dict, capacity); failed(error))
            return error;
    } else if (dict->taken >= dict->mask - dict->mask / 8) {
        if (rip_status error = resize(ctx, dict, dict->capacity); failed(error))
            return error;
    }
    dict_entry* entry = free_entry(dict, key);
    // Keys that come in the order of another dictionary crowd in one place, and each passes all others.
    const auto passed = (static_cast<uint32_t>(entry - dict->entries) - first_slot(dict, key)) & dict->mask;
    static_cast<void>(rip_spend(ctx, passed));
    dict->taken += entry->key == ps_no_value;
    ++dict->count;
    *entry = {ps_ref(key), value};
    if (key.is_name()) {
        name_binding& binding = ctx->names.bindings[ps_name_index(key)];
        if (binding.epoch == binding_nowhere && dict->attributes & attr_bottom)
            binding = {&entry->value, binding_permanent};
        else
            binding = {nullptr, binding_several};
    }
    return rip_status::ok;
}

// A key as operators give it, or an error.
ps_value convert_key(rip_context* ctx, ps_value key) {
    key = plain_key(ps_to_name(ctx, key));
    return key.is_null() ? ps_value(rip_status::typecheck) : key;
}

} // namespace

ps_dict* ps_dict_new(rip_context* ctx, uint32_t capacity, uint32_t global) {
    const uint32_t slots = slots_for(capacity, 0);
    auto* dict = static_cast<ps_dict*>(mem_alloc(ctx, sizeof(ps_dict) + size_t{slots} * sizeof(dict_entry)));
    if (!dict)
        return nullptr;
    vm_init_container(ctx, dict, type_dict, global);
    vm_of(ctx, dict).bytes += sizeof(ps_dict) + size_t{slots} * sizeof(dict_entry);
    dict->count = dict->taken = 0;
    dict->capacity = capacity;
    dict->mask = slots - 1;
    dict->shift = 32U - static_cast<uint32_t>(std::countr_zero(slots));
    dict->saved = dict->birth;
    dict->represents = nullptr;
    dict->entries = own_entries(dict);
    clear_slots(dict->entries, slots);
    return dict;
}

ps_value* ps_dict_find(const ps_dict* dict, ps_value key) {
    dict_entry* entry = key.is_real() ? find_entry(dict, plain_key(key)) : find_entry(dict, key);
    return entry && entry->used() ? &entry->value : nullptr;
}

rip_status ps_dict_put(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    key = convert_key(ctx, key);
    if (key.is_error())
        return key.status();
    if (rip_status error = vm_dict_prepare_write(ctx, dict); failed(error))
        return error;
    return store(ctx, dict, key, value);
}

rip_status ps_dict_put_raw(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    return key.is_null() ? rip_status::typecheck : store(ctx, dict, plain_key(key), value);
}

void ps_dict_remove(rip_context* ctx, ps_dict* dict, ps_value key) {
    dict_entry* entry = find_entry(dict, plain_key(key));
    if (!entry || !entry->used())
        return;
    dict_entry old = *entry;
    *entry = {ps_null, ps_null};
    --dict->count;
    // Removed entries keep searches going; at the end of a run of slots they needn't.
    auto at = static_cast<uint32_t>(entry - dict->entries);
    if (dict->entries[(at + 1) & dict->mask].key == ps_no_value)
        for (; dict->entries[at].key == ps_null; at = (at - 1) & dict->mask) {
            dict->entries[at].key = ps_no_value;
            --dict->taken;
        }
    if (key.is_name())
        ctx->names.bindings[ps_name_index(key)] = {nullptr, binding_several};
    ps_unref(ctx, old.key);
    ps_unref(ctx, old.value);
}

void ps_dict_clear(rip_context* ctx, ps_dict* dict) {
    for (dict_entry& entry : *dict) {
        dict_entry old = entry;
        entry = {ps_no_value, ps_null};
        if (!old.used())
            continue;
        if (old.key.is_name())
            ctx->names.bindings[ps_name_index(old.key)] = {nullptr, binding_several};
        ps_unref(ctx, old.key);
        ps_unref(ctx, old.value);
    }
    dict->count = dict->taken = 0;
}

rip_status ps_dict_copy_into(rip_context* ctx, const ps_dict* source, ps_dict* target) {
    if (source == target)
        return rip_status::ok;
    RETURN_IF_FAILED(ps_spend_on_items(ctx, uint64_t{4} * source->capacity));
    // Entries come in the order of their hashes. In a table that grew with them they would all crowd at its beginning.
    const uint32_t capacity = source->count > target->capacity ? std::bit_ceil(source->count) : target->capacity;
    if (target->count == 0 && slots_for(capacity, source->count) > target->mask + 1) {
        RETURN_IF_FAILED(vm_dict_prepare_write(ctx, target));
        RETURN_IF_FAILED(resize(ctx, target, capacity, source->count));
    }
    for (const dict_entry& entry : *source)
        if (entry.used())
            if (rip_status error = ps_dict_put(ctx, target, entry.key, ps_ref(entry.value)); failed(error)) {
                ps_unref(ctx, entry.value);
                return error;
            }
    return rip_status::ok;
}

void ps_dict_rebind(rip_context* ctx, ps_dict* dict, dict_entry* old, uint32_t old_slots) {
    // Whatever is bound to the old table is not any more; what is still there is found again.
    for (uint32_t i = 0; i < old_slots; ++i)
        if (old[i].key.is_name()) {
            name_binding& binding = ctx->names.bindings[ps_name_index(old[i].key)];
            if (binding.value == &old[i].value)
                binding = {nullptr, binding.epoch == binding_permanent ? binding_nowhere : binding_several};
        }
    // A restore also brings back names that had been removed and were found in another dictionary since.
    for (dict_entry& entry : *dict)
        if (entry.key.is_name()) {
            name_binding& binding = ctx->names.bindings[ps_name_index(entry.key)];
            if (binding.epoch == binding_nowhere && dict->attributes & attr_bottom)
                binding = {&entry.value, binding_permanent};
            else if (binding.epoch != binding_permanent)
                binding = {nullptr, binding_several};
        }
}

// ----- the dictionary stack

ps_value* ps_dstack_search(dict_stack& stack, ps_value name) {
    name = name.literal();
    for (uint32_t i = stack.count; i-- > 0;)
        if (ps_value* value = ps_dict_find(stack.entries[i].dict, name)) {
            stack.bindings[ps_name_index(name)] = {value, stack.epoch};
            return value;
        }
    return nullptr;
}

ps_value* ps_dstack_find(dict_stack& stack, ps_value key, ps_dict** found_in) {
    for (uint32_t i = stack.count; i-- > 0;)
        if (ps_value* value = ps_dict_find(stack.entries[i].dict, key)) {
            if (found_in)
                *found_in = stack.entries[i].dict;
            return value;
        }
    return nullptr;
}

ps_value ps_load(rip_context* ctx, ps_value name) {
    const ps_value* value = ps_dstack_lookup(ctx->dstack, name);
    return value ? *value : ps_no_value;
}

rip_status ps_dstack_push(rip_context* ctx, ps_dict* dict) {
    dict_stack& stack = ctx->dstack;
    if (const auto limit = static_cast<uint32_t>(ctx->params.max_dict_stack); limit && stack.count >= limit)
        return rip_status::dictstackoverflow;
    if (stack.count == stack.capacity) {
        const uint32_t capacity = stack.capacity + stack_step;
        if (!mem_resize(ctx, stack.entries, capacity))
            return rip_status::VMerror;
        stack.capacity = capacity;
    }
    if (stack.last_epoch < binding_several)
        stack.last_epoch = binding_several;
    stack.epoch = ++stack.last_epoch;
    stack.entries[stack.count++] = {dict, stack.epoch};
    if (stack.count <= 3)
        dict->attributes |= attr_bottom;
    return rip_status::ok;
}

rip_status ps_dstack_pop(rip_context* ctx) {
    dict_stack& stack = ctx->dstack;
    if (stack.count <= 3)
        return rip_status::dictstackunderflow;
    ps_dict* dict = stack.entries[--stack.count].dict;
    stack.epoch = stack.entries[stack.count - 1].epoch;
    ps_unref(ctx, dict);
    return rip_status::ok;
}

void ps_dstack_clear(rip_context* ctx) {
    while (!failed(ps_dstack_pop(ctx))) {
    }
}

void ps_dstack_free(rip_context* ctx) {
    dict_stack& stack = ctx->dstack;
    while (stack.count)
        ps_unref(ctx, stack.entries[--stack.count].dict);
    mem_free(ctx, stack.entries);
    stack.entries = nullptr;
    stack.capacity = 0;
}

rip_status ps_systemdict_init(rip_context* ctx) {
    ps_dict* systemdict = ps_dict_new(ctx, 1024, attr_global);
    if (!systemdict)
        return rip_status::VMerror;
    ctx->systemdict = systemdict;
    // Bound from the first entry on: nothing is looked up before they lie on the stack.
    systemdict->attributes |= attr_bottom;
    ps_dict* globaldict = ps_dict_new(ctx, 64, attr_global);
    ps_dict* fonts = ps_dict_new(ctx, 32, attr_global);
    ps_dict* pdf = ps_dict_new(ctx, 96, attr_global);
    ps_string* version = ps_string_from(ctx, "4001", attr_global);
    ps_string* product = ps_string_from(ctx, ctx->config->instance_name, attr_global);
    if (globaldict)
        globaldict->attributes |= attr_bottom;
    if (fonts)
        fonts->attributes &= ~attr_write;
    for (ps_string* s : {version, product})
        if (s)
            s->attributes &= ~(attr_write | attr_exec);
    struct {
        ps_value name, value;
    } entries[] = {{"systemdict"_n, ps_ref(ps_value(systemdict))},
                   {"globaldict"_n, globaldict},
                   {"GlobalFontDirectory"_n, fonts},
                   {"PDFDict"_n, pdf},
                   {"languagelevel"_n, ps_value::of_int(3)},
                   {"version"_n, version},
                   {"product"_n, product},
                   {"revision"_n, ps_value::of_int(ctx->config->revision)},
                   {"true"_n, ps_true},
                   {"false"_n, ps_false},
                   {"null"_n, ps_null}};
    rip_status result = rip_status::ok;
    for (auto& [name, value] : entries) {
        rip_status error = value ? ps_dict_put_raw(ctx, systemdict, name, value) : rip_status::VMerror;
        if (failed(error)) {
            ps_unref(ctx, value);
            result = error;
        }
    }
    return result;
}

rip_status ps_dict_give(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    if (!value || value.is_error())
        return value ? value.status() : rip_status::VMerror;
    const rip_status status = ps_dict_put(ctx, dict, key, value);
    if (failed(status))
        ps_unref(ctx, value);
    return status;
}

} // namespace rip

// Operators on dictionaries and the dictionary stack.
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>

namespace rip {

namespace {

using enum rip_status;

// The nth operand from the top as a dictionary; null when it is something else.
ps_dict* dict_operand(const rip_context* ctx, int n) {
    // The top operand is n = 0. The caller must already have checked that the stack holds this
    // many operands.
    return ps_is_dict(ctx->op[-n]) ? ctx->op[-n].as<ps_dict>() : nullptr;
}

rip_status op_dict(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    int32_t capacity;
    if (!ps_get_index(*ctx->op, &capacity))
        return typecheck;
    if (capacity < 0)
        return rangecheck;
    // A request for 0 is passed on as 1. vm_mode serves directly as the `global` argument.
    ps_dict* dict = ps_dict_new(ctx, static_cast<uint32_t>(std::max(capacity, 1)), ctx->vm_mode);
    if (!dict)
        return VMerror;
    *ctx->op = dict;
    return ok;
}

rip_status op_maxlength(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    ps_dict* dict = dict_operand(ctx, 0);
    if (!dict)
        return typecheck;
    if (!dict->readable())
        return invalidaccess;
    *ctx->op = ps_value::of_int(dict->capacity);
    // The capacity must be read before this, since the operand's reference may have been the last
    // one.
    ps_unref(ctx, dict);
    return ok;
}

rip_status op_begin(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    ps_dict* dict = dict_operand(ctx, 0);
    if (!dict)
        return typecheck;
    // One of the two rights is enough, so only a dictionary with neither is refused.
    if (!(dict->attributes & (attr_read | attr_write)))
        return invalidaccess;
    rip_status status = ps_dstack_push(ctx, dict);
    // The push took over the operand's reference, so the slot is dropped without ps_unref. After a
    // failure the operand stays where it was and keeps its reference.
    if (!failed(status))
        --ctx->op;
    return status;
}

rip_status op_end(rip_context* ctx, ps_object*) { return ps_dstack_pop(ctx); }

rip_status op_cleardictstack(rip_context* ctx, ps_object*) {
    ps_dstack_clear(ctx);
    return ok;
}

rip_status op_countdictstack(rip_context* ctx, ps_object*) { return ps_push(ctx, ps_value::of_int(ctx->dstack.count)); }

rip_status op_currentdict(rip_context* ctx, ps_object*) { return ps_push_ref(ctx, ctx->dstack.top()); }

// Copies the dictionary stack, bottom first, to the start of the operand array, and leaves a
// subarray of just that length. With 4 dictionaries and an array of 10, items 0 to 3 are replaced
// and the result has length 4.
rip_status op_dictstack(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    if (!ps_is_array(*ctx->op))
        return typecheck;
    auto* array = ctx->op->as<ps_array>();
    // A global array is refused because the stack always includes userdict, which is local, and
    // global objects must not refer to local ones.
    if (!array->writable() || array->global())
        return invalidaccess;
    const dict_stack& stack = ctx->dstack;
    if (array->length < stack.count)
        return rangecheck;
    if (rip_status error = vm_array_prepare_write(ctx, array); failed(error))
        return error;
    // This is made before the first item changes, so a VMerror here leaves the items as they were.
    ps_array* part = ps_array_subrange(ctx, array, 0, stack.count);
    if (!part)
        return VMerror;
    for (uint32_t i = 0; i < stack.count; ++i) {
        // The new reference is in place before the old item is released, so the array never holds
        // a value that is already freed.
        ps_value old = array->items[i];
        array->items[i] = ps_ref(ps_value(stack.entries[i].dict));
        ps_unref(ctx, old);
    }
    *ctx->op = part;
    ps_unref(ctx, array);
    return ok;
}

// Stores the top operand under the one beneath it, and takes both away.
rip_status store_operands(rip_context* ctx, ps_dict* dict) {
    // Both are borrowed from the operand stack until the store has succeeded. After an error the
    // operands are still there and still own their references.
    ps_value key = ctx->op[-1], value = ctx->op[0];
    if (!dict->writable())
        return invalidaccess;
    // A local string is accepted as a key because ps_dict_put converts it, so the string itself is
    // not what gets stored.
    if (dict->global() && !(ps_is_global(value) && (ps_is_global(key) || ps_is_string(key))))
        return invalidaccess;
    // The job name is set first. If that fails, the dictionary still has its former value.
    if (dict == ctx->statusdict && ps_to_name(ctx, key) == "jobname"_n)
        if (rip_status error = ps_set_job_name(ctx, value); failed(error))
            return error;
    if (rip_status error = ps_dict_put(ctx, dict, key, value); failed(error))
        return error;
    ctx->op -= 2;
    // Only the key is released: ps_dict_put took over the reference to the value, but added one of
    // its own for a new key.
    ps_unref(ctx, key);
    return ok;
}

rip_status op_def(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return stackunderflow;
    ps_dict* dict = ctx->dstack.top();
    ps_value key = ctx->op[-1];
    // Mostly a name gets a new value where it was found last.
    if (key.is_name() && dict->writable() && !dict->global() && dict->saved >= ctx->lvm->save &&
        dict != ctx->statusdict) {
        const name_binding& binding = ctx->dstack.bindings[ps_name_index(key)];
        // A valid binding may point into a dictionary further down the stack. The address must
        // therefore lie within the slots of the top one; otherwise `def` has to make a new entry
        // there and takes the slow way.
        if ((binding.epoch == binding_permanent || binding.epoch == ctx->dstack.epoch) &&
            binding.value >= &dict->begin()->value && binding.value < &dict->end()->value) {
            ps_value old = *binding.value;
            *binding.value = *ctx->op;
            // The value's reference moved into the dictionary, and a name is no object, so neither
            // operand is released.
            ctx->op -= 2;
            ps_unref(ctx, old);
            return ok;
        }
    }
    return store_operands(ctx, dict);
}

rip_status op_store(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return stackunderflow;
    ps_value key = ps_to_name(ctx, ctx->op[-1]);
    if (key.is_error())
        return key.status();
    // The top dictionary is the default. ps_dstack_find replaces it when some dictionary on the
    // stack has the key; if none has, `store` acts like `def`.
    ps_dict* dict = ctx->dstack.top();
    (void)ps_dstack_find(ctx->dstack, key, &dict);
    return store_operands(ctx, dict);
}

// The top operand as a key.
rip_status key_operand(rip_context* ctx, int operands, ps_value* key) {
    // `operands` is the number that the whole operator needs, though only the top one is converted
    // here. The stack is left unchanged, so callers can still fail with their operands intact.
    if (!ps_has_operands(ctx, operands))
        return stackunderflow;
    *key = ps_to_name(ctx, *ctx->op);
    return key->is_error() ? key->status() : ok;
}

rip_status op_load(rip_context* ctx, ps_object*) {
    ps_value key;
    if (rip_status error = key_operand(ctx, 1, &key); failed(error))
        return error;
    // Only names have bindings. Other keys, such as integers, need the search through the stack.
    const ps_value* value =
        key.is_name() ? ps_dstack_lookup(ctx->dstack, key) : ps_dstack_find(ctx->dstack, key, nullptr);
    if (!value)
        return undefined;
    ps_value old = *ctx->op;
    *ctx->op = ps_ref(*value);
    ps_unref(ctx, old);
    return ok;
}

rip_status op_where(rip_context* ctx, ps_object*) {
    ps_value key;
    if (rip_status error = key_operand(ctx, 1, &key); failed(error))
        return error;
    ps_dict* dict = nullptr;
    if (ps_dstack_find(ctx->dstack, key, &dict)) {
        // One operand becomes two results. The room is secured before the key is replaced, so an
        // overflow leaves the key in place.
        if (rip_status error = ps_ostack_reserve(ctx, 1); failed(error))
            return error;
        // Releasing the key first can't free the dictionary, because the dictionary stack holds a
        // reference to it.
        ps_unref(ctx, *ctx->op);
        *ctx->op = ps_ref(ps_value(dict));
        *++ctx->op = ps_true;
    } else {
        ps_unref(ctx, *ctx->op);
        *ctx->op = ps_false;
    }
    return ok;
}

rip_status op_known(rip_context* ctx, ps_object*) {
    ps_value key;
    if (rip_status error = key_operand(ctx, 2, &key); failed(error))
        return error;
    ps_dict* dict = dict_operand(ctx, 1);
    if (!dict)
        return typecheck;
    if (!dict->readable())
        return invalidaccess;
    // Only the presence of the key counts, so an entry whose value is null is known too. The
    // answer is taken before ps_pop, which may free the dictionary.
    bool known = ps_dict_find(dict, key) != nullptr;
    ps_pop(ctx, 2);
    *++ctx->op = ps_value::of_bool(known);
    return ok;
}

rip_status op_undef(rip_context* ctx, ps_object*) {
    ps_value key;
    if (rip_status error = key_operand(ctx, 2, &key); failed(error))
        return error;
    ps_dict* dict = dict_operand(ctx, 1);
    // Null can't be a key here, since a null key marks a slot whose entry was removed.
    if (!dict || key.is_null())
        return typecheck;
    if (!dict->writable())
        return invalidaccess;
    if (dict == ctx->statusdict && key == "jobname"_n)
        if (rip_status error = ps_set_job_name(ctx, ps_no_value); failed(error))
            return error;
    // ps_dict_remove doesn't set the old content aside itself, so this must come first for
    // `restore` to bring the entry back.
    if (rip_status error = vm_dict_prepare_write(ctx, dict); failed(error))
        return error;
    ps_dict_remove(ctx, dict, key);
    ps_pop(ctx, 2);
    return ok;
}

rip_status op_close_dict(rip_context* ctx, ps_object*) {
    const int count = ps_count_to_mark(ctx);
    if (count < 0)
        return unmatchedmark;
    // For `<< /a 1 /b 2 >>` the count is 4, so the mark lies four slots below the top and the new
    // dictionary gets a capacity of 2.
    ps_value* mark = ctx->op - count;
    auto n = static_cast<uint32_t>(count);
    if (n % 2)
        return rangecheck;
    // Unlike `def`, this also demands that string keys be global.
    if (ctx->vm_mode && !std::all_of(mark + 1, ctx->op + 1, ps_is_global))
        return invalidaccess;
    // Nothing is taken off the stack until all pairs are stored, so each error leaves the operands
    // complete. In the loop, pair[0] is the key and pair[1] the value: `<< /a 1 /a 2 >>` stores 2
    // first and then 1, so /a is 1. With no pairs the loop doesn't run.
    ps_dict* dict = ps_dict_new(ctx, n / 2, ctx->vm_mode);
    if (!dict)
        return VMerror;
    // From the top down: of two values for one key the deeper one stays.
    for (const ps_value* pair = ctx->op - 1; pair > mark; pair -= 2)
        if (rip_status error = ps_dict_put(ctx, dict, pair[0], ps_ref(pair[1])); failed(error)) {
            // The failed store left the additional reference to the value with this function. It
            // is given back before the unfinished dictionary is released.
            ps_unref(ctx, pair[1]);
            ps_unref(ctx, dict);
            return error;
        }
    // This removes the pairs but not the mark, whose slot then takes the dictionary.
    ps_pop(ctx, static_cast<int>(n));
    *ctx->op = dict;
    return ok;
}

} // namespace

// New operators go above the empty row, which closes the table.
const operator_row dict_operators[] = {
    {"dict", op_dict},
    {"maxlength", op_maxlength},
    {"begin", op_begin},
    {"end", op_end},
    {"cleardictstack", op_cleardictstack},
    {"countdictstack", op_countdictstack},
    {"currentdict", op_currentdict},
    {"dictstack", op_dictstack},
    {"def", op_def},
    {"store", op_store},
    {"load", op_load},
    {"where", op_where},
    {"known", op_known},
    {"undef", op_undef},
    {">>", op_close_dict},
    {},
};

} // namespace rip

// Operators that make, read, write and convert strings and arrays, and the user objects.
#include "platform/memory.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

namespace rip {

namespace {

using enum rip_status;

// Takes n operands away; the deepest slot that is left free gets the result.
void replace_operands(rip_context* ctx, int n, ps_value result) {
    // Popping gives up the operands' references, so the result must already hold one of its own,
    // even when it is one of the operands. With n at least 1, the push lands in a slot that was
    // just freed and needs no reserve.
    ps_pop(ctx, n);
    *++ctx->op = result;
}

// May these values go into an object of the given VM?
bool may_hold(uint32_t global, const ps_value* values, size_t n) {
    // Only a global object is restricted: each value put into it must be global too. A local
    // object may hold anything, and an empty run of values passes.
    return !global || std::all_of(values, values + n, ps_is_global);
}

// ----- making

rip_status op_array(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    int32_t n;
    if (!ps_get_index(*ctx->op, &n))
        return typecheck;
    if (n < 0)
        return rangecheck;
    ps_value made;
    if (static_cast<ps_operator*>(self)->variant == 1) { // `string`
        ps_string* text = ps_string_new(ctx, static_cast<size_t>(n), ctx->vm_mode);
        // The bytes are cleared here so that a new string reads as zeros. A length of 0 is
        // allowed.
        if (text)
            platform::clear_committed_memory(text->bytes, text->length);
        made = text;
    } else
        made = ps_array_new(ctx, static_cast<size_t>(n), ctx->vm_mode);
    // The length is still on the stack at this point, so a failed allocation leaves the operand as
    // it was.
    if (!made)
        return VMerror;
    *ctx->op = made;
    return ok;
}

// The n operands beneath the top `above` ones become an array, which replaces all of them.
rip_status gather(rip_context* ctx, int n, int above, uint32_t packed) {
    // With `a b c 3 packedarray`, n is 3 and above is 1, so first is op - 3, the slot of a. For
    // `]` nothing lies above the items, and first is the slot after the mark.
    ps_value* first = ctx->op - above - n + 1;
    if (!may_hold(ctx->vm_mode, first, static_cast<size_t>(n)))
        return invalidaccess;
    ps_array* array = ps_array_new(ctx, static_cast<size_t>(n), ctx->vm_mode);
    if (!array)
        return VMerror;
    // The items are moved, not shared: the references that the stack held now belong to the array,
    // which is why the slots are dropped below without a release.
    std::copy_n(first, n, array->items);
    // Write access is taken away only after the items are in place.
    if (packed)
        array->attributes = (array->attributes & ~attr_write) | attr_packed;
    // The array goes into the slot of the first item, or into the slot after the old top when n
    // and above are both 0.
    ctx->op = first - 1;
    *++ctx->op = array;
    return ok;
}

rip_status op_packedarray(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    int32_t n;
    if (!ps_get_index(*ctx->op, &n))
        return typecheck;
    if (n < 0)
        return rangecheck;
    // The count itself is an operand but not an item, hence the 1 taken off.
    if (ps_operand_count(ctx) - 1 < n)
        return stackunderflow;
    return gather(ctx, n, 1, attr_packed);
}

rip_status op_close_bracket(rip_context* ctx, ps_object*) {
    // A negative count means that there is no mark on the stack; 0 is the empty array `[ ]`.
    const int count = ps_count_to_mark(ctx);
    if (count < 0)
        return unmatchedmark;
    ps_value* mark = ctx->op - count;
    rip_status status = gather(ctx, count, 0, 0);
    // gather leaves the array directly above the mark, so it is moved down one slot to take the
    // mark's place. When gather fails it has not touched the stack, and the mark and the items
    // stay.
    if (status == ok) {
        mark[0] = mark[1];
        ctx->op = mark;
    }
    return status;
}

// ----- moving whole arrays

rip_status op_aload(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    if (!ps_is_array(*ctx->op))
        return typecheck;
    auto* array = ctx->op->as<ps_array>();
    if (!array->readable())
        return invalidaccess;
    // The charge and the reserve both come before the first write, so a failure in either leaves
    // the array operand where it was.
    RETURN_IF_FAILED(ps_spend_on_items(ctx, array->length));
    // The items reuse the array's slot and the array goes back on top, so the stack grows by
    // exactly the length. The length is unsigned and is capped to fit the int parameter.
    if (rip_status error = ps_ostack_reserve(ctx, static_cast<int>(std::min<uint32_t>(array->length, INT32_MAX)));
        failed(error))
        return error;
    // The first item overwrites the array's own slot. For `[a b] aload` the slots become a, b,
    // array; for an empty array the array is simply written back. The array keeps the reference it
    // had on the stack, while each item gets a new one.
    ps_value* to = ctx->op;
    for (ps_value item : *array)
        *to++ = ps_ref(item);
    *to = array;
    ctx->op = to;
    return ok;
}

rip_status op_astore(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    if (!ps_is_array(*ctx->op))
        return typecheck;
    auto* array = ctx->op->as<ps_array>();
    if (!array->writable())
        return invalidaccess;
    // The array is one of the operands counted, so it is taken off. At least one operand is known
    // to be there, so the difference is not negative and the cast keeps its value.
    if (static_cast<uint32_t>(ps_operand_count(ctx) - 1) < array->length)
        return stackunderflow;
    const ps_value* first = ctx->op - array->length;
    // The VM rule is checked for all values before the first one is stored, so a refusal never
    // leaves the array half filled.
    if (!may_hold(array->attributes & attr_global, first, array->length))
        return invalidaccess;
    RETURN_IF_FAILED(ps_spend_on_items(ctx, array->length));
    // This must succeed before the items of an existing array are changed; the other operators
    // here that write into one keep the same order.
    if (rip_status error = vm_array_prepare_write(ctx, array); failed(error))
        return error;
    // This makes op point at the slot of the first value, where the array is put at the end. The
    // values above it are still read through first.
    ctx->op -= array->length;
    for (uint32_t i = 0; i < array->length; ++i) {
        ps_value value = first[i];
        // The reference that the stack held passes to the array, so no value is referenced again
        // or popped.
        ps_replace(ctx, array->items[i], value);
    }
    *ctx->op = array;
    return ok;
}

// A part as long as the source of `copy`, or the whole destination.
ps_value first_part(rip_context* ctx, ps_value whole, uint32_t length) {
    // When the lengths agree, the same object is returned with one more reference. Otherwise the
    // result is a new object over the start of the same storage, and a failed allocation shows as
    // an empty value that callers must test.
    if (ps_is_string(whole))
        return whole.as<ps_string>()->length == length
                   ? ps_ref(whole)
                   : ps_value(ps_string_subrange(ctx, whole.as<ps_string>(), 0, length));
    return whole.as<ps_array>()->length == length ? ps_ref(whole)
                                                  : ps_value(ps_array_subrange(ctx, whole.as<ps_array>(), 0, length));
}

// Copies items that may overlap with those they replace.
void move_items(rip_context* ctx, ps_value* to, const ps_value* from, uint32_t n) {
    if (from == to)
        return;
    // ps_replace takes over a reference, so each item needs a new one. All are taken before the
    // first replacement, so that letting go of an old item cannot free one that is still to be
    // moved.
    for (uint32_t i = 0; i < n; ++i)
        ps_ref(from[i]);
    // The direction matters when the ranges overlap. With to = from + 1 and three items, a forward
    // pass would overwrite from[1] with from[0] before from[1] was read; going from the end reads
    // each item first. When to lies below from, the forward pass is the right one.
    if (from < to)
        for (uint32_t i = n; i-- > 0;)
            ps_replace(ctx, to[i], from[i]);
    else
        for (uint32_t i = 0; i < n; ++i)
            ps_replace(ctx, to[i], from[i]);
}

// Copies entries for `copy` once access allows it. A global target is checked against all used
// entries first, keys as well as values, so one local entry refuses the whole copy before anything
// is written.
rip_status copy_dict(rip_context* ctx, const ps_dict* source, ps_dict* target) {
    if (!source->readable() || !target->writable())
        return invalidaccess;
    if (target->global())
        for (const dict_entry& entry : *source)
            if (entry.used() && !(ps_is_global(entry.key) && ps_is_global(entry.value)))
                return invalidaccess;
    return ps_dict_copy_into(ctx, source, target);
}

// The form of `copy` with two objects: the source lies beneath the destination, and both must be
// of one type. Every failure returns before the operands are replaced, so they stay on the stack;
// on success the filled destination, or its filled part, takes their place.
rip_status copy_composite(rip_context* ctx) {
    ps_value from = ctx->op[-1], to = ctx->op[0];
    if (from.object()->type != to.object()->type)
        return typecheck;
    ps_value result;
    switch (to.object()->type) {
    case type_dict:
        if (rip_status error = copy_dict(ctx, from.as<ps_dict>(), to.as<ps_dict>()); failed(error))
            return error;
        result = ps_ref(to);
        break;
    case type_gstate: {
        rip_status status = gstate_copier(ctx, from.as<ps_gstate>(), to.as<ps_gstate>());
        if (failed(status))
            return status;
        result = ps_ref(to);
        break;
    }
    case type_string: {
        auto *source = from.as<ps_string>(), *target = to.as<ps_string>();
        if (!source->readable() || !target->writable())
            return invalidaccess;
        // A shorter source is fine: 3 bytes copied into a string of 5 change the first 3, keep the
        // last 2, and give a result of length 3.
        if (source->length > target->length)
            return rangecheck;
        RETURN_IF_FAILED(ps_spend_on_items(ctx, source->length));
        // The result is made before the bytes are moved, so a VMerror leaves the destination
        // unchanged.
        result = first_part(ctx, to, source->length);
        if (!result)
            return VMerror;
        // Source and destination may be intervals of the same string, so the ranges can overlap,
        // which memcpy would not allow.
        memmove(target->bytes, source->bytes, source->length);
        break;
    }
    case type_array: {
        auto *source = from.as<ps_array>(), *target = to.as<ps_array>();
        if (!source->readable() || !target->writable())
            return invalidaccess;
        if (source->length > target->length)
            return rangecheck;
        if (!may_hold(target->attributes & attr_global, source->items, source->length))
            return invalidaccess;
        RETURN_IF_FAILED(ps_spend_on_items(ctx, source->length));
        if (rip_status error = vm_array_prepare_write(ctx, target); failed(error))
            return error;
        // As with strings, the result exists before any item is replaced. move_items then deals
        // with overlap and with the references.
        result = first_part(ctx, to, source->length);
        if (!result)
            return VMerror;
        move_items(ctx, target->items, source->items, source->length);
        break;
    }
    default:
        return typecheck;
    }
    replace_operands(ctx, 2, result);
    return ok;
}

// An integer on top asks for copies of the n operands beneath it; an object on top asks for its
// contents to be overwritten from the object beneath, which copy_composite does.
rip_status op_copy(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    int32_t n;
    if (ps_get_index(*ctx->op, &n)) {
        if (n < 0)
            return rangecheck;
        if (ps_operand_count(ctx) - 1 < n)
            return stackunderflow;
        RETURN_IF_FAILED(ps_spend_on_items(ctx, static_cast<uint64_t>(n)));
        if (rip_status error = ps_ostack_reserve(ctx, n); failed(error))
            return error;
        // The copies start in the slot of the count. For `a b 2 copy` the count's slot gets
        // to[-2], which is a, and the next gets b, giving a b a b. With n = 0 the loop does
        // nothing and op moves down by one, which removes the count.
        ps_value* to = ctx->op;
        for (int32_t i = 0; i < n; ++i, ++to)
            *to = ps_ref(to[-n]);
        ctx->op = to - 1;
        return ok;
    }
    if (!ctx->op->is_object())
        return typecheck;
    if (!ps_has_operands(ctx, 2))
        return stackunderflow;
    return ctx->op[-1].is_object() ? copy_composite(ctx) : typecheck;
}

// ----- single items

rip_status op_get(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return stackunderflow;
    ps_value container = ctx->op[-1], key = ctx->op[0];
    if (!container.is_object())
        return typecheck;
    ps_object* o = container.object();
    if (!o->readable())
        return invalidaccess;
    ps_value result;
    if (o->type == type_dict) {
        if (key.is_null())
            return typecheck;
        // Keys are looked up in their name form. A failed conversion comes back inside the value
        // itself and has to be tested before the lookup.
        ps_value name = ps_to_name(ctx, key);
        if (name.is_error())
            return name.status();
        result = ps_dict_get(static_cast<ps_dict*>(o), name);
        if (result == ps_no_value)
            return undefined;
        // The result needs its own reference before the container is released at the end, since
        // the container may hold the only other one.
        ps_ref(result);
        ps_unref(ctx, key);
    } else if (o->type == type_array || o->type == type_string) {
        int32_t index;
        if (!ps_get_index(key, &index))
            return typecheck;
        uint32_t length =
            o->type == type_array ? static_cast<ps_array*>(o)->length : static_cast<ps_string*>(o)->length;
        // The cast also catches negative indexes: -1 becomes 4294967295, which no length exceeds.
        if (static_cast<uint32_t>(index) >= length)
            return rangecheck;
        result = o->type == type_array ? ps_ref(static_cast<ps_array*>(o)->items[index])
                                       : ps_value::of_int(static_cast<ps_string*>(o)->bytes[index]);
    } else
        return typecheck;
    // The result overwrites the container's slot, so the container is released through the local
    // copy taken at the start.
    --ctx->op;
    *ctx->op = result;
    ps_unref(ctx, container);
    return ok;
}

// Stores an entry for `put` but leaves the operands alone: the caller pops them on success, and on
// failure they remain on the stack for the error.
rip_status put_in_dict(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    // A local key is refused in a global dictionary, except for a string, which PostScript turns
    // into a name when it is used as a key.
    if (!ps_is_global(key) && dict->global() && !ps_is_string(key))
        return invalidaccess;
    // The key is compared in its name form, so a string key with the same letters is caught too.
    // The job name is set first, and if that fails the dictionary is not changed.
    if (dict == ctx->statusdict && ps_to_name(ctx, key) == "jobname"_n)
        if (rip_status error = ps_set_job_name(ctx, value); failed(error))
            return error;
    // The dictionary takes over a reference of its own when the put succeeds. When it fails, that
    // extra reference is given back here.
    if (rip_status error = ps_dict_put(ctx, dict, key, ps_ref(value)); failed(error)) {
        ps_unref(ctx, value);
        return error;
    }
    // Only a CIE space or a function made from the dictionary is dropped when an entry changes; an
    // object of another type stays attached.
    if (!dict->represents || (dict->represents->type != type_cie_space && dict->represents->type != type_function))
        return ok;
    // What was compiled from the dictionary is out of date.
    ps_unref(ctx, std::exchange(dict->represents, nullptr));
    return ok;
}

rip_status op_put(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return stackunderflow;
    ps_value container = ctx->op[-2], key = ctx->op[-1], value = ctx->op[0];
    if (!container.is_object())
        return typecheck;
    ps_object* o = container.object();
    // The VM check comes before the type of the container is known, so it holds for dictionaries,
    // arrays and strings alike.
    if (!o->writable() || (o->global() && !ps_is_global(value)))
        return invalidaccess;
    if (o->type == type_dict) {
        if (rip_status error = put_in_dict(ctx, static_cast<ps_dict*>(o), key, value); failed(error))
            return error;
        // The dictionary has its own reference to the value, so all three operands can be popped
        // in the usual way. The array case below differs.
        ps_pop(ctx, 3);
        return ok;
    }
    if (o->type != type_array && o->type != type_string)
        return typecheck;
    int32_t index;
    if (!ps_get_index(key, &index))
        return typecheck;
    if (o->type == type_string) {
        auto* text = static_cast<ps_string*>(o);
        if (static_cast<uint32_t>(index) >= text->length)
            return rangecheck;
        if (!value.is_int())
            return typecheck;
        // A string item is one byte, so 255 is stored and 256 or -1 is a rangecheck; the value is
        // never cut down to fit.
        if (value.integer() < 0 || value.integer() > 255)
            return rangecheck;
        text->bytes[index] = static_cast<uint8_t>(value.integer());
    } else {
        auto* array = static_cast<ps_array*>(o);
        if (static_cast<uint32_t>(index) >= array->length)
            return rangecheck;
        if (rip_status error = vm_array_prepare_write(ctx, array); failed(error))
            return error;
        ps_replace(ctx, array->items[index], value);
    }
    // The slots are dropped without a release because the value's reference went into the array.
    // Using ps_pop here would release it a second time. Only the container still has a reference
    // to give back.
    ctx->op -= 3;
    ps_unref(ctx, container);
    return ok;
}

// ----- intervals

rip_status op_getinterval(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return stackunderflow;
    ps_value container = ctx->op[-2];
    int32_t index, count;
    if (!ps_get_index(ctx->op[-1], &index) || !ps_get_index(ctx->op[0], &count))
        return typecheck;
    bool is_array = ps_is_array(container);
    if (!is_array && !ps_is_string(container))
        return typecheck;
    if (!container.object()->readable())
        return invalidaccess;
    int64_t length = is_array ? container.as<ps_array>()->length : container.as<ps_string>()->length;
    // The sum is formed in 64 bits because two large int32 operands could overflow. An index equal
    // to the length is accepted with a count of 0 and gives an empty part.
    if (index < 0 || count < 0 || int64_t{index} + count > length)
        return rangecheck;
    auto offset = static_cast<size_t>(index), n = static_cast<size_t>(count);
    ps_value part = is_array ? ps_value(ps_array_subrange(ctx, container.as<ps_array>(), offset, n))
                             : ps_value(ps_string_subrange(ctx, container.as<ps_string>(), offset, n));
    if (!part)
        return VMerror;
    // The part takes the container's slot, and the container is released only after the part has
    // been made from it.
    ctx->op -= 2;
    *ctx->op = part;
    ps_unref(ctx, container);
    return ok;
}

rip_status op_putinterval(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return stackunderflow;
    ps_value to = ctx->op[-2], from = ctx->op[0];
    // The destination may be an array or a string, and the source must be of the same type.
    if ((!ps_is_array(to) && !ps_is_string(to)) || !from.is_object(to.object()->type))
        return typecheck;
    if (!to.object()->writable() || !from.object()->readable())
        return invalidaccess;
    int32_t index;
    if (!ps_get_index(ctx->op[-1], &index))
        return typecheck;
    if (ps_is_string(to)) {
        auto *target = to.as<ps_string>(), *source = from.as<ps_string>();
        // The whole source has to fit behind the index: 4 bytes at index 3 need a length of 7, so
        // a string of 6 is a rangecheck and nothing is written.
        if (index < 0 || int64_t{index} + source->length > target->length)
            return rangecheck;
        RETURN_IF_FAILED(ps_spend_on_items(ctx, source->length));
        // The source may be an interval of the destination, so the bytes can overlap. The array
        // case relies on move_items for the same reason.
        memmove(target->bytes + index, source->bytes, source->length);
    } else {
        auto *target = to.as<ps_array>(), *source = from.as<ps_array>();
        if (index < 0 || int64_t{index} + source->length > target->length)
            return rangecheck;
        if (!may_hold(target->attributes & attr_global, source->items, source->length))
            return invalidaccess;
        RETURN_IF_FAILED(ps_spend_on_items(ctx, source->length));
        if (rip_status error = vm_array_prepare_write(ctx, target); failed(error))
            return error;
        move_items(ctx, target->items + index, source->items, source->length);
    }
    // move_items took new references, so all three operands are released here, the source
    // included. `putinterval` leaves no result.
    ps_pop(ctx, 3);
    return ok;
}

// Gives the characters of a name, the entries in use of a dictionary, or the items of an array or
// string. An integer kept in a number object is refused like a plain integer, although it is an
// object.
rip_status op_length(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    ps_value v = *ctx->op;
    int64_t length;
    if (v.is_name())
        length = static_cast<int64_t>(ps_name_chars(ctx, v).size());
    else if (!v.is_object() || v.object()->type == type_number)
        return typecheck;
    else if (!v.object()->readable())
        return invalidaccess;
    else if (ps_is_dict(v))
        length = v.as<ps_dict>()->count;
    else if (ps_is_array(v))
        length = v.as<ps_array>()->length;
    else if (ps_is_string(v))
        length = v.as<ps_string>()->length;
    else
        return typecheck;
    *ctx->op = ps_value::of_int(length);
    ps_unref(ctx, v);
    return ok;
}

// ----- searching

// Both operands as strings; the seek is the top one.
rip_status search_operands(rip_context* ctx, ps_string** text, ps_string** seek) {
    if (!ps_has_operands(ctx, 2))
        return stackunderflow;
    if (!ps_is_string(ctx->op[-1]) || !ps_is_string(ctx->op[0]))
        return typecheck;
    *text = ctx->op[-1].as<ps_string>();
    *seek = ctx->op[0].as<ps_string>();
    return (*text)->readable() && (*seek)->readable() ? ok : invalidaccess;
}

// The common end of a failed search: false replaces the seek string, and the searched string stays
// beneath it untouched.
rip_status not_found(rip_context* ctx) {
    ps_unref(ctx, *ctx->op);
    *ctx->op = ps_false;
    return ok;
}

rip_status op_search(rip_context* ctx, ps_object*) {
    ps_string *text, *seek;
    if (rip_status error = search_operands(ctx, &text, &seek); failed(error))
        return error;
    // Both may repeat one letter, and then the seek is compared at each place nearly to its end.
    constexpr uint64_t compared_at_once = 32;
    // The charge is the text length times a factor that grows with the seek: 1000 bytes searched
    // for 64 cost 1000 * (1 + 2) = 3000, while a seek under 32 bytes costs just the text length.
    RETURN_IF_FAILED(ps_spend_on_items(ctx, uint64_t{text->length} * (1 + seek->length / compared_at_once)));
    size_t at = text->text().find(seek->text());
    if (at == std::string_view::npos)
        return not_found(ctx);
    // Two operands give way to four results, so two more slots are needed.
    if (rip_status error = ps_ostack_reserve(ctx, 2); failed(error))
        return error;
    size_t after = at + seek->length;
    // The parts stand in the order in which they are pushed: the rest, the match, then what comes
    // before it. For (abbc) and (bb), at is 1 and after is 3, giving (c), (bb), (a). An empty seek
    // matches at 0. If one part cannot be made, the owners release the others and the operands
    // stay.
    ps_owner<ps_string*> parts[3] = {{ctx, ps_string_subrange(ctx, text, after, text->length - after)},
                                     {ctx, ps_string_subrange(ctx, text, at, seek->length)},
                                     {ctx, ps_string_subrange(ctx, text, 0, at)}};
    if (!parts[0] || !parts[1] || !parts[2])
        return VMerror;
    ps_pop(ctx, 2);
    for (auto& part : parts)
        *++ctx->op = part.release();
    *++ctx->op = ps_true;
    return ok;
}

rip_status op_anchorsearch(rip_context* ctx, ps_object*) {
    ps_string *text, *seek;
    if (rip_status error = search_operands(ctx, &text, &seek); failed(error))
        return error;
    constexpr uint64_t compared_in_one_unit = 64;
    // Only one place is compared, so the charge depends on the seek alone: 100 bytes cost 1 unit,
    // and fewer than 64 cost none.
    RETURN_IF_FAILED(rip_spend(ctx, seek->length / compared_in_one_unit));
    if (!text->text().starts_with(seek->text()))
        return not_found(ctx);
    if (rip_status error = ps_ostack_reserve(ctx, 1); failed(error))
        return error;
    // Both parts are made while the operands still hold the strings; the pop comes only after both
    // have succeeded.
    ps_owner post(ctx, ps_string_subrange(ctx, text, seek->length, text->length - seek->length));
    ps_owner match(ctx, ps_string_subrange(ctx, text, 0, seek->length));
    if (!post || !match)
        return VMerror;
    ps_pop(ctx, 2);
    *++ctx->op = post.release();
    *++ctx->op = match.release();
    *++ctx->op = ps_true;
    return ok;
}

// ----- conversion to text

// A real in as many characters as there are, with fewer digits when need be.
rip_status real_text(float value, uint32_t room, char* buffer, size_t size) {
    double number = static_cast<double>(value);
    if (rip_status error = rip_snprintf(buffer, size, "%g", number); failed(error))
        return error;
    // The short form of %g is kept when it fits. Otherwise digits are given up below; text that
    // still cannot fit is returned as it is, and text_result then answers rangecheck.
    if (strlen(buffer) <= room)
        return ok;
    if (strchr(buffer, 'e')) {
        // The 6 are the leading digit, the point and an exponent such as e-05; a minus sign takes
        // one more. For -1.23457e-05 in 10 characters, 10 - 6 - 1 leaves 3 digits: -1.235e-05.
        int digits = static_cast<int>(room) - 6 - (value < 0);
        return digits > 0 ? rip_snprintf(buffer, size, "%.*e", digits, number) : ok;
    }
    const char* point = strchr(buffer, '.');
    // What stands before the point, sign included, and the point itself are taken off the room.
    // 3.14159 in 4 characters leaves 4 - 1 - 1 = 2 digits, so 3.14. Without a point there is
    // nothing to shorten, and -1 keeps the text.
    int digits = point ? static_cast<int>(room) - static_cast<int>(point - buffer) - 1 : -1;
    return digits >= 0 ? rip_snprintf(buffer, size, "%.*f", digits, number) : ok;
}

// Replaces the n operands by the part of the destination that holds the text.
rip_status text_result(rip_context* ctx, int n, ps_string* target, std::string_view text) {
    if (text.size() > target->length)
        return rangecheck;
    // Made before the bytes are written, so that a VMerror leaves the destination as it was.
    ps_string* part = ps_string_subrange(ctx, target, 0, text.size());
    if (!part)
        return VMerror;
    constexpr uint64_t copied_in_one_unit = 64;
    // The copy is charged, but the status is dropped on purpose: the conversion is completed
    // either way.
    static_cast<void>(rip_spend(ctx, text.size() / copied_in_one_unit));
    // The text may be the bytes of the destination itself, as when `cvs` gets the same string
    // twice, so the move must allow overlap.
    memmove(target->bytes, text.data(), text.size());
    replace_operands(ctx, n, part);
    return ok;
}

// Expects the value and the destination to be the top two operands, since text_result replaces
// exactly two. `cvs` calls it directly and `cvrs` does so for radix 10.
rip_status convert_to_text(rip_context* ctx, ps_value v, ps_value destination) {
    if (!ps_is_string(destination))
        return typecheck;
    auto* target = destination.as<ps_string>();
    if (!target->writable())
        return invalidaccess;
    char buffer[400];
    // The answer for values that none of the cases below turns into text, such as arrays and
    // dictionaries.
    std::string_view text = "--nostringval--";
    if (v.is_int() || v.is_object(type_number)) {
        int64_t value = v.is_int() ? v.integer() : v.as<ps_number>()->value;
        text = {buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr};
    } else if (v.is_real()) {
        // A real is the one kind of value whose text depends on the room: digits are dropped to
        // fit the destination, whereas other text that is too long is a rangecheck.
        if (rip_status error = real_text(v.real(), target->length, buffer, sizeof buffer); failed(error))
            return error;
        text = buffer;
    } else if (v.is_bool())
        text = v.is_true() ? "true" : "false";
    else if (v.is_name())
        text = ps_name_chars(ctx, v);
    else if (ps_is_string(v)) {
        if (!v.object()->readable())
            return invalidaccess;
        text = v.as<ps_string>()->text();
    } else if (ps_is_operator(v) && v.as<ps_operator>()->name.is_name()) {
        std::string_view name = ps_name_chars(ctx, v.as<ps_operator>()->name);
        if (name.size() + 4 > sizeof buffer)
            return rangecheck;
        int length = snprintf(buffer, sizeof buffer, "--%.*s--", static_cast<int>(name.size()), name.data());
        text = {buffer, static_cast<size_t>(length)};
    }
    return text_result(ctx, 2, target, text);
}

rip_status op_cvs(rip_context* ctx, ps_object*) {
    return ps_has_operands(ctx, 2) ? convert_to_text(ctx, ctx->op[-1], ctx->op[0]) : stackunderflow;
}

rip_status op_cvrs(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return stackunderflow;
    ps_value number = ctx->op[-2], radix_operand = ctx->op[-1], destination = ctx->op[0];
    int32_t radix;
    if (!radix_operand.is_number())
        return typecheck;
    if (!ps_get_int(radix_operand, &radix) || radix < 2 || radix > 36)
        return rangecheck;
    if (!number.is_number())
        return typecheck;
    // Radix 10 follows `cvs`, so a real keeps its fraction; in the other radices it is cut to an
    // integer.
    if (radix == 10) {
        ctx->op[-1] = destination; // `cvs` sees (number, string)
        --ctx->op;
        rip_status status = convert_to_text(ctx, number, destination);
        if (failed(status)) {
            // Puts the radix back beneath the destination, so that after an error the stack holds
            // the three operands that `cvrs` was given.
            ctx->op[0] = radix_operand;
            *++ctx->op = destination;
        }
        return status;
    }
    if (!ps_is_string(destination))
        return typecheck;
    auto* target = destination.as<ps_string>();
    if (!target->writable())
        return invalidaccess;
    int64_t value = 0;
    if (number.is_real()) {
        // Written as a negation so that NaN fails as well. Reals of 2^63 or more in size are
        // refused because the cast below would be undefined for them.
        if (!(std::fabs(number.real()) < 0x1p63F))
            return rangecheck;
        value = static_cast<int64_t>(number.real());
    } else if (!ps_get_int64(ctx, number, &value))
        return rangecheck;
    // Negative numbers are shown as unsigned bits. In radix 16, -1 gives sixteen F digits, or
    // eight when the compatibility parameter cuts the value to 32 bits.
    auto bits = static_cast<uint64_t>(value);
    if (ctx->params.psll3_integer_compatibility)
        bits = static_cast<uint32_t>(bits);
    // Enough for the longest case, 64 bits in radix 2. The digits are filled in from the end,
    // lowest first.
    char digits[64];
    char* first = digits + sizeof digits;
    // The test comes after the first digit, so 0 gives "0" and not an empty text.
    do {
        *--first = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[bits % static_cast<uint32_t>(radix)];
        bits /= static_cast<uint32_t>(radix);
    } while (bits);
    return text_result(ctx, 3, target, {first, digits + sizeof digits});
}

// ----- user objects

// They come after the start-up, when systemdict is read-only.
bool starting(const rip_context* ctx) { return ctx->systemdict->writable(); }

// Takes over the reference to the value unless it fails.
rip_status user_object_store(rip_context* ctx, ps_value index_operand, ps_value value, bool create) {
    if (starting(ctx))
        return undefined;
    int32_t index;
    if (!ps_get_index(index_operand, &index))
        return typecheck;
    if (index < 0)
        return rangecheck;
    ps_value found = ps_dict_get(ctx->userdict, "UserObjects"_n);
    ps_array* objects = ps_is_array(found) ? found.as<ps_array>() : nullptr;
    if (!objects || static_cast<uint32_t>(index) >= objects->length) {
        // Only `defineuserobject` may make or lengthen the array; `undefineuserobject` fails when
        // the index lies outside it.
        if (!create)
            return rangecheck;
        // The new array is made in local VM, so it may hold local and global objects alike.
        // Storing at index 9 when there are 4 items makes an array of 10 and carries the first 4
        // over.
        ps_owner longer(ctx, ps_array_new(ctx, static_cast<size_t>(index) + 1, 0));
        if (!longer)
            return VMerror;
        // The old array keeps its own references until it is let go, so the items carried over
        // need new ones.
        if (objects)
            for (uint32_t i = 0; i < objects->length; ++i)
                longer->items[i] = ps_ref(objects->items[i]);
        if (rip_status error = ps_dict_put(ctx, ctx->userdict, "UserObjects"_n, longer.get()); failed(error))
            return error;
        // The dictionary has taken over the reference, so the owner must not release it. The
        // pointer stays usable because userdict holds the array.
        objects = longer.release();
    } else if (rip_status error = vm_array_prepare_write(ctx, objects); failed(error))
        return error;
    ps_replace(ctx, objects->items[index], value);
    return ok;
}

rip_status op_defineuserobject(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return stackunderflow;
    if (rip_status error = user_object_store(ctx, ctx->op[-1], ctx->op[0], true); failed(error))
        return error;
    // The value's reference now belongs to the array, so its slot is dropped without a release;
    // only the index is popped normally.
    --ctx->op;
    ps_pop(ctx);
    return ok;
}

rip_status op_undefineuserobject(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    if (rip_status error = user_object_store(ctx, ctx->op[0], ps_null, false); failed(error))
        return error;
    ps_pop(ctx);
    return ok;
}

rip_status op_execuserobject(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return stackunderflow;
    if (starting(ctx))
        return undefined;
    int32_t index;
    if (!ps_get_index(*ctx->op, &index))
        return typecheck;
    ps_value objects = ps_dict_get(ctx->userdict, "UserObjects"_n);
    if (!ps_is_array(objects))
        return undefined;
    if (static_cast<uint32_t>(index) >= objects.as<ps_array>()->length)
        return rangecheck;
    // The object gets a reference of its own, so it lasts until ps_exec returns even if its entry
    // in the array is replaced meanwhile. The index is popped first so that the object does not
    // find it on the stack.
    ps_holder object(ctx, ps_ref(objects.as<ps_array>()->items[index]));
    ps_pop(ctx);
    return ps_exec(ctx, object.get());
}

} // namespace

// `array` and `string` share one function and differ by the variant in the third column. The empty
// row ends the table.
const operator_row composite_operators[] = {
    {"array", op_array},
    {"string", op_array, 1},
    {"packedarray", op_packedarray},
    {"]", op_close_bracket},
    {"aload", op_aload},
    {"astore", op_astore},
    {"copy", op_copy},
    {"get", op_get},
    {"put", op_put},
    {"getinterval", op_getinterval},
    {"putinterval", op_putinterval},
    {"length", op_length},
    {"search", op_search},
    {"anchorsearch", op_anchorsearch},
    {"cvs", op_cvs},
    {"cvrs", op_cvrs},
    {"defineuserobject", op_defineuserobject},
    {"undefineuserobject", op_undefineuserobject},
    {"execuserobject", op_execuserobject},
    {},
};

} // namespace rip

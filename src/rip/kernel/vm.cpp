// Making, releasing and copying objects.
#include "rip/kernel/vm.h"

#include "rip/kernel/numbers.h"
#include "rip/kernel/objects.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace rip {

namespace {

// Two of the 64 bits tell the kind of a value, which leaves 62 for a signed integer: from -2^61 to
// 2^61 - 1.
constexpr int64_t least_inline = -(int64_t{1} << 61), largest_inline = (int64_t{1} << 61) - 1;
// Releasing an array releases what it holds. Deeper ones wait, so that a program can't exhaust the machine's stack.
constexpr uint32_t deepest_release = 100;
// The copier recurses on the machine's stack and can't put work off as releasing does, so deeper
// nesting ends in a limitcheck.
constexpr int deepest_copy = 1000;

// The one reference belongs to whoever makes the object. The birth comes from the clock of local
// VM for global objects too.
void init_header(rip_context* ctx, ps_object* o, ps_type type, uint32_t global) {
    o->refs = 1;
    o->attributes = attr_write | attr_read | global;
    o->type = type;
    o->sub_flags = 0;
    o->reserved = 0;
    o->birth = ctx->lvm->clock;
}

// A container without a newer neighbour is the head of its VM's list. Don't call this for a
// subarray, whose field `older` is its original and no link.
void unlink(rip_context* ctx, ps_container* c) {
    if (c->newer)
        c->newer->older = c->older;
    else
        vm_of(ctx, c).newest = c->older;
    if (c->older)
        c->older->newer = c->newer;
}

// The same sum is added when an array is made and taken off when it is released. A dictionary has
// mask + 1 slots: a mask of 7 means 8 entries. The sum is widened first, so it can't wrap at 32
// bits.
uint64_t container_bytes(const ps_container* c) {
    if (c->type == type_array)
        return sizeof(ps_array) + uint64_t{static_cast<const ps_array*>(c)->length} * sizeof(ps_value);
    return sizeof(ps_dict) + (uint64_t{static_cast<const ps_dict*>(c)->mask} + 1) * sizeof(dict_entry);
}

// Frees an original array, or a dictionary that has left its list.
void release_container(rip_context* ctx, ps_container* c) {
    vm_of(ctx, c).bytes -= container_bytes(c);
    if (c->type == type_array) {
        for (ps_value item : *static_cast<ps_array*>(c))
            ps_unref(ctx, item);
    } else {
        auto* dict = static_cast<ps_dict*>(c);
        if (dict->count)
            for (dict_entry& entry : *dict)
                if (entry.used()) {
                    ps_unref(ctx, entry.key);
                    ps_unref(ctx, entry.value);
                }
        ps_unref(ctx, dict->represents);
        // The entries may lie in the same block as the header, right behind it. Only a table
        // elsewhere is a block of its own.
        if (dict->entries != reinterpret_cast<dict_entry*>(dict + 1))
            mem_free(ctx, dict->entries);
    }
    mem_free(ctx, c);
}

// Releases nested containers by recursion down to a fixed depth and queues deeper ones. Of 250
// arrays nested in one another, the first 100 go by recursion and number 101 is queued. Once the
// outermost call is back at depth 0, it takes number 101 from the queue, which releases up to
// number 200, and then number 201 for the rest. The depth and the queue in local VM serve both
// VMs.
void free_container(rip_context* ctx, ps_container* c) {
    // This must come first, because the queue uses the field `older` for its own links.
    unlink(ctx, c);
    vm_space& waiting = *ctx->lvm;
    if (waiting.depth == deepest_release) {
        c->older = waiting.doomed;
        waiting.doomed = c;
        return;
    }
    ++waiting.depth;
    release_container(ctx, c);
    if (--waiting.depth == 0)
        while (ps_container* next = waiting.doomed) {
            waiting.doomed = next->older;
            // With the depth at 1, the calls nested in this release never come back to 0, so this
            // loop alone empties the queue.
            ++waiting.depth;
            release_container(ctx, next);
            --waiting.depth;
        }
}

// ----- copying

bool has_function(const ps_dict* dict) { return dict->represents && dict->represents->type == type_function; }

// Copies a value with all that it holds. The links form a chain on the machine's stack from the
// current object up to the first, and serve to find circles. Since the chain knows just the
// ancestors, an array that is held in two places is copied twice. When a part fails, each level
// releases its unfinished copy and passes the error up.
struct copier {
    rip_context* ctx;
    bool to_global;
    struct link {
        const ps_object* object;
        const link* above;
    };

    // A procedure may position a file and then read it, so all its references lead to one copy.
    std::vector<std::pair<const ps_object*, ps_value>> files{};

    // Gives attr_global or 0: global for all when the copy is to be global, otherwise the VM of
    // the source.
    uint32_t vm_for(const ps_object* o) const { return to_global ? attr_global : o->attributes & attr_global; }
    // The copy isn't the dictionary at the bottom of the dictionary stack, so it mustn't inherit
    // attr_bottom.
    uint32_t attributes_for(const ps_object* o) const { return (o->attributes & 0xffff & ~attr_bottom) | vm_for(o); }

    ps_value copy(ps_value v, const link* above, int depth) {
        if (!v.is_object())
            return v;
        ps_object* o = v.object();
        for (const link* l = above; l; l = l->above)
            if (l->object == o)
                return ps_ref(v); // a circle ends at the source
        if (depth > deepest_copy)
            return rip_status::limitcheck;
        link here{o, above};
        switch (o->type) {
        case type_dict:
            return copy_dict(static_cast<ps_dict*>(o), &here, depth);
        case type_array:
            return copy_array(static_cast<ps_array*>(o), &here, depth);
        case type_number:
            return ps_make_int(ctx, static_cast<ps_number*>(o)->value);
        case type_operator:      // The exec loop relies on it that no operator is ever freed.
        case type_pdf_reference: // It stands for a part of a file.
            return ps_ref(v);
        case type_pdf_stream:
            return copy_stream(static_cast<pdf_stream*>(o), &here, depth);
        case type_string: {
            // A substring becomes a string with bytes of its own here, and no longer depends on
            // its original.
            ps_string* s = ps_string_from(ctx, static_cast<ps_string*>(o)->text(), vm_for(o));
            return s ? ps_value(s) : rip_status::VMerror;
        }
        case type_file:
            return copy_file(o);
        default:
            return rip_status::limitcheck;
        }
    }

    ps_value copy_file(ps_object* source) {
        // The list owns no references. The first copy belongs to the container that asked for it,
        // and each later use adds one.
        for (const auto& [original, copy] : files)
            if (original == source)
                return ps_ref(copy);
        const ps_value made = file_copier(ctx, source, vm_for(source));
        if (!made.is_error())
            files.emplace_back(source, made);
        return made;
    }

    // The copy of a function keeps it when a restore has emptied the dictionary of the original. Other streams are no
    // more than places in a file.
    ps_value copy_stream(pdf_stream* source, const link* here, int depth) {
        if (!has_function(source->dictionary))
            return ps_ref(ps_value(source));
        // The holder gives back this function's reference to the new dictionary on every way out,
        // also when no stream can be made.
        const ps_holder dictionary(ctx, copy_dict(source->dictionary, here, depth + 1));
        if (dictionary.get().is_error())
            return dictionary.get();
        pdf_stream* target = pdf_stream_new(ctx, dictionary.get().as<ps_dict>(), source->offset, source->length,
                                            source->number, source->generation);
        if (!target)
            return rip_status::VMerror;
        target->attributes = attributes_for(source);
        return target;
    }

    ps_value copy_array(ps_array* source, const link* here, int depth) {
        // The new array is full of nulls, so it can be released at any point of the loop. A
        // subarray is copied as an original with just its own items.
        ps_array* target = ps_array_new(ctx, source->length, vm_for(source));
        if (!target)
            return rip_status::VMerror;
        target->attributes = attributes_for(source) & ~attr_packed;
        for (uint32_t i = 0; i < source->length; ++i) {
            ps_value item = copy(source->items[i], here, depth + 1);
            if (item.is_error()) {
                ps_unref(ctx, target);
                return item;
            }
            target->items[i] = item;
        }
        return target;
    }

    ps_value copy_dict(ps_dict* source, const link* here, int depth) {
        ps_dict* target = ps_dict_new(ctx, source->count, vm_for(source));
        if (!target)
            return rip_status::VMerror;
        target->attributes = attributes_for(source);
        for (const dict_entry& entry : *source) {
            if (!entry.used())
                continue;
            ps_value key = copy(entry.key, here, depth + 1);
            // A failed key hands its error to the value, so that one test covers both. After that
            // the key is released in any case, but the value only on failure, because the
            // dictionary takes over the value's reference and not the key's.
            ps_value value = key.is_error() ? key : copy(entry.value, here, depth + 1);
            rip_status error = value.is_error() ? value.status() : ps_dict_put_raw(ctx, target, key, value);
            if (!key.is_error())
                ps_unref(ctx, key);
            if (failed(error)) {
                if (!value.is_error())
                    ps_unref(ctx, value);
                ps_unref(ctx, target);
                return error;
            }
        }
        // The function is shared and not copied. Whatever else a dictionary represents is left
        // out, and the copy is then a plain dictionary.
        if (has_function(source)) {
            ps_ref(source->represents);
            target->represents = source->represents;
        }
        return target;
    }
};

} // namespace

// Puts the new container at the head of its VM's list, which thus runs from the newest to the
// oldest. The header must be ready before, since vm_of tells the VM by the object.
void vm_init_container(rip_context* ctx, ps_container* c, ps_type type, uint32_t global) {
    init_header(ctx, c, type, global);
    vm_space& space = vm_of(ctx, c);
    c->newer = nullptr;
    c->older = space.newest;
    if (c->older)
        c->older->newer = c;
    space.newest = c;
}

// ----- strings

ps_string* ps_string_new(rip_context* ctx, size_t length, uint32_t global) {
    // The limit makes the length fit its field of 32 bits. The caller fills the bytes; just the
    // closing zero is written here.
    auto* s = length < UINT32_MAX ? static_cast<ps_string*>(mem_alloc(ctx, sizeof(ps_string) + length + 1)) : nullptr;
    if (!s)
        return nullptr;
    init_header(ctx, s, type_string, global);
    s->length = static_cast<uint32_t>(length);
    s->bytes = reinterpret_cast<uint8_t*>(s + 1);
    s->bytes[length] = 0;
    s->owner = nullptr;
    // The closing zero isn't counted. ps_object_free takes off the same sum.
    vm_of(ctx, s).bytes += sizeof(ps_string) + length;
    return s;
}

ps_string* ps_string_from(rip_context* ctx, std::string_view text, uint32_t global) {
    ps_string* s = ps_string_new(ctx, text.size(), global);
    // An empty view may have a null pointer, which memcpy doesn't allow even for no bytes.
    if (s && !text.empty())
        memcpy(s->bytes, text.data(), text.size());
    return s;
}

ps_string* ps_string_from_cstr(rip_context* ctx, const char* text) {
    return ps_string_from(ctx, text ? text : "", ctx->vm_mode);
}

// Makes a header over bytes of the source. The caller must see to it that offset and length lie
// within the source, for nothing is checked here.
ps_string* ps_string_subrange(rip_context* ctx, ps_string* source, size_t offset, size_t length) {
    auto* part = static_cast<ps_string*>(mem_alloc(ctx, sizeof(ps_string)));
    if (!part)
        return nullptr;
    init_header(ctx, part, type_string, 0);
    part->attributes = source->attributes;
    part->length = static_cast<uint32_t>(length);
    part->bytes = source->bytes + offset;
    // The owner is always an original. Offset 2 in a substring that begins at 3 points to byte 5
    // of the original, and the substring between may go.
    part->owner = source->owner ? source->owner : source;
    ps_ref(part->owner);
    return part;
}

// ----- arrays

ps_array* ps_array_new(rip_context* ctx, size_t length, uint32_t global) {
    // Dividing keeps the size of the items below 2^32 bytes, so the product can't overflow.
    auto* array = length < UINT32_MAX / sizeof(ps_value)
                      ? static_cast<ps_array*>(mem_alloc(ctx, sizeof(ps_array) + length * sizeof(ps_value)))
                      : nullptr;
    if (!array)
        return nullptr;
    vm_init_container(ctx, array, type_array, global);
    array->length = static_cast<uint32_t>(length);
    array->saved = array->birth;
    array->items = reinterpret_cast<ps_value*>(array + 1);
    std::fill_n(array->items, length, ps_null);
    // This comes after the length is set, because container_bytes reads it.
    vm_of(ctx, array).bytes += container_bytes(array);
    return array;
}

ps_array* ps_array_subrange(rip_context* ctx, ps_array* source, size_t offset, size_t length) {
    auto* part = static_cast<ps_array*>(mem_alloc(ctx, sizeof(ps_array)));
    if (!part)
        return nullptr;
    init_header(ctx, part, type_array, 0);
    part->attributes = source->attributes;
    part->sub_flags = array_is_part;
    part->length = static_cast<uint32_t>(length);
    part->saved = 0;
    part->items = source->items + offset;
    // A subarray is in no VM list, so the field is free to hold the original, with a reference.
    // ps_object_free checks array_is_part before it treats an array as a member of the list.
    part->older = ps_array_original(source);
    part->newer = nullptr;
    ps_ref(part->older);
    return part;
}

// ----- others

ps_value ps_make_wide_int(rip_context* ctx, int64_t value) {
    // In compatibility mode the value wraps to 32 bits: 2147483648 becomes -2147483648.
    return ps_make_exact_int(ctx, ctx->params.psll3_integer_compatibility ? static_cast<int32_t>(value) : value);
}

ps_value ps_make_exact_int(rip_context* ctx, int64_t value) {
    if (value >= least_inline && value <= largest_inline)
        return ps_value::of_int(value);
    // 2^61 is the first positive value that needs a box. The box is always global, so that an
    // integer of any size may be stored into global objects.
    auto* number = vm_new<ps_number>(ctx, type_number, attr_global);
    if (!number)
        return rip_status::VMerror;
    number->value = value;
    return number;
}

ps_object* vm_alloc(rip_context* ctx, ps_type type, size_t size, uint32_t global) {
    // The block is zeroed, so fields that a maker doesn't set are null. ps_operator_new relies on
    // it for data and next_spent.
    auto* o = static_cast<ps_object*>(mem_calloc(ctx, size));
    if (o)
        init_header(ctx, o, type, global);
    return o;
}

ps_operator* ps_operator_new(rip_context* ctx, ps_value name, rip_status (*run)(rip_context*, ps_object*),
                             int64_t variant) {
    auto* op = vm_new<ps_operator>(ctx, type_operator, attr_global);
    if (op) {
        op->refs = 2; // one is never given back
        op->attributes = attr_operator | attr_global | attr_read | attr_exec;
        op->run = run;
        op->name = name;
        op->variant = variant;
    }
    return op;
}

ps_operator* ps_operator_make(rip_context* ctx, ps_value name, rip_status (*run)(rip_context*, ps_object*),
                              int64_t variant, ps_value data) {
    ps_operator* op = ps_operator_new(ctx, name, run, variant);
    if (op) {
        // With the extra reference gone, the last ps_unref reaches ps_operator_release. The data
        // is taken over in either case, and released when there is no operator to hold it.
        op->refs = 1;
        op->sub_flags = operator_is_made;
        op->data = data;
    } else
        ps_unref(ctx, data);
    return op;
}

void ps_object_free(rip_context* ctx, ps_object* o) {
    switch (o->type) {
    case type_string: {
        auto* s = static_cast<ps_string*>(o);
        // The owner is read before the header goes. A substring has added nothing to the VM's
        // bytes, so it takes nothing off.
        ps_string* owner = s->owner;
        if (!owner)
            vm_of(ctx, s).bytes -= sizeof(ps_string) + s->length;
        mem_free(ctx, s);
        ps_unref(ctx, owner);
        return;
    }
    case type_array:
        if (o->sub_flags & array_is_part) {
            ps_container* original = static_cast<ps_array*>(o)->older;
            mem_free(ctx, o);
            ps_unref(ctx, original);
            return;
        }
        free_container(ctx, static_cast<ps_array*>(o));
        return;
    case type_dict:
        free_container(ctx, static_cast<ps_dict*>(o));
        return;
    default:
        // A release function that returns false keeps the object's memory, as ps_operator_release
        // does.
        if (object_releases[o->type] && !object_releases[o->type](ctx, o))
            return;
        mem_free(ctx, o);
    }
}

ps_value ps_object_copy_deep(rip_context* ctx, ps_value value) { return copier{ctx, true}.copy(value, nullptr, 0); }
ps_value ps_object_copy_deep_same_vm(rip_context* ctx, ps_value value) {
    return copier{ctx, false}.copy(value, nullptr, 0);
}

// An error may still push the operator that has just run, so it can even come back to life.
bool ps_operator_release(rip_context* ctx, ps_object* o) {
    if (!(o->sub_flags & operator_is_made))
        return true;
    // An operator that came back to life and lost its last reference again is still in the list.
    // Linking it twice would break the list.
    if (!(o->sub_flags & operator_is_spent)) {
        o->sub_flags |= operator_is_spent;
        static_cast<ps_operator*>(o)->next_spent = std::exchange(ctx->spent_operators, static_cast<ps_operator*>(o));
    }
    return false;
}

// Call this when no operator that a program has made is running. One that has references again
// merely leaves the list, and enters it anew when they go.
void ps_free_spent_operators(rip_context* ctx) {
    while (ps_operator* op = ctx->spent_operators) {
        ctx->spent_operators = op->next_spent;
        op->sub_flags &= ~operator_is_spent;
        if (op->refs)
            continue;
        // Releasing the data may put more operators into the list. The loop reads the head afresh
        // each time and so gets them too.
        ps_unref(ctx, op->data);
        mem_free(ctx, op);
    }
}

} // namespace rip

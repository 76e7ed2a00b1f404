#include "rip/kernel/bind.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

namespace rip {

// Set while an array waits in the list below, so that procedures in circles come to an end.
static constexpr uint32_t attr_listed = 0x80000000;

namespace {

struct array_list {
    rip_context* ctx;
    ps_array** items = nullptr;
    size_t count = 0, capacity = 0;

    bool add(ps_array* array) {
        if (array->attributes & attr_listed)
            return true;
        if (count == capacity) {
            if (!mem_resize(ctx, items, capacity * 2 + 16))
                return false;
            capacity = capacity * 2 + 16;
        }
        array->attributes |= attr_listed;
        items[count++] = array;
        return true;
    }
    ~array_list() {
        while (count)
            items[--count]->attributes &= ~attr_listed;
        mem_free(ctx, items);
    }
};

} // namespace

// ----- procedures of well-known prologs that the engine does itself
//
// The replacement is { {written} operator }: the operator does at once what the written procedure does step by step. It
// leaves everything out of the ordinary (errors, too) to the written one, so nobody can tell the two apart.

namespace {

struct idiom {
    const char* replacement;
    uint32_t length;
    bool anywhere; // also in other procedures; else only when it is bound by itself
    // The elements once they are bound: numbers, operators, /names, @names that are executed, {procedures}, * for any.
    std::string_view elements;
};

constexpr idiom idioms[] = {
    {"##_fmpattern_##", 48, true,
     "/y exch def /x exch def /xindex @x 1 add 2 div @bpside mul cvi def /yindex @y 1 add 2 div @bpside mul cvi def "
     "@bstring @yindex @bwidth mul @xindex 8 idiv add get 1 7 @xindex 8 mod sub bitshift and 0 ne "
     "{ /onbits @onbits 1 add def 1 } { /offbits @offbits 1 add def 0 } ifelse"},
    {"##_md70pattern_##", 19, true, "1 add 4 mul cvi * exch get exch 1 add 4 mul cvi 7 sub bitshift 1 and"},
    {"##_rr_##", 11, false, "1 index 0 rlineto 0 exch rlineto neg 0 rlineto closepath"},
    {"##_apply_##", 15, false,
     "dup length exch 0 0 { 3 copy exch pop get dup 64 lt { 32 sub 4 copy exch pop put pop 1 } "
     "{ 63 sub exch 1 add exch 4 copy 3 -1 roll pop getinterval 5 copy 3 1 roll pop pop putinterval pop } ifelse "
     "dup 4 -1 roll add 3 1 roll add dup 4 index ge { exit } if } loop 4 -1 roll pop pop 0 exch getinterval"},
};

// Takes the words up to the end of the procedure.
bool elements_match(const rip_context* ctx, const ps_array* procedure, std::string_view& words) {
    for (uint32_t i = 0;; ++i) {
        const std::string_view word = words.substr(0, words.find(' '));
        words.remove_prefix(std::min(words.size(), word.size() + 1));
        if (word.empty() || word == "}")
            return i == procedure->length;
        if (i == procedure->length)
            return false;
        const ps_value element = procedure->items[i];
        bool same;
        if (word == "*")
            same = true;
        else if (word == "{")
            same = ps_is_array(element) && element.object()->attributes & attr_procedure &&
                   elements_match(ctx, element.as<ps_array>(), words);
        else if (word[0] == '/' || word[0] == '@')
            same = element.is_name() && element.is_exec_name() == (word[0] == '@') &&
                   ps_name_chars(ctx, element) == word.substr(1);
        else if (int number; std::from_chars(word.data(), word.data() + word.size(), number).ec == std::errc{})
            same = element == ps_value::of_int(number);
        else
            same = ps_is_operator(element) && ps_name_chars(ctx, element.as<ps_operator>()->name) == word;
        if (!same)
            return false;
    }
}

// The bound procedure's replacement, ps_no_value, or VMerror.
ps_value idiom_replacement(rip_context* ctx, ps_array* procedure, bool anywhere) {
    if (!(procedure->attributes & attr_procedure))
        return ps_no_value;
    for (const idiom& known : idioms) {
        std::string_view words = known.elements;
        if (procedure->length != known.length || (anywhere && !known.anywhere) ||
            !elements_match(ctx, procedure, words))
            continue;
        const ps_value op = ps_dict_get(ctx->systemdict, ps_name_find(ctx, known.replacement));
        if (!ps_is_operator(op))
            return ps_no_value;
        ps_array* better = ps_array_new(ctx, 2, procedure->attributes & attr_global);
        if (!better)
            return rip_status::VMerror;
        better->attributes =
            (better->attributes & ~attr_access) | (procedure->attributes & (attr_access | attr_procedure));
        better->items[0] = ps_ref(ps_value(procedure));
        better->items[1] = ps_ref(op);
        return better;
    }
    return ps_no_value;
}

bool is_replacement(const rip_context* ctx, const ps_array* array) {
    return array->length == 2 && ps_is_array(array->items[0]) && ps_is_operator(array->items[1]) &&
           ps_name_chars(ctx, array->items[1].as<ps_operator>()->name).starts_with("##_");
}

// The written procedure on top of n operands, or null. Programs may have changed its elements since.
ps_array* written_procedure(const rip_context* ctx, int n, uint32_t length) {
    return ps_has_operands(ctx, n + 1) && ps_is_array(*ctx->op) && ctx->op->as<ps_array>()->length == length
               ? ctx->op->as<ps_array>()
               : nullptr;
}

// The cell of a pattern with that many on a side in which the coordinate (-1 to 1) lies, or -1.
int pattern_cell(ps_value coordinate, float half_side) {
    if (!coordinate.is_int() && !coordinate.is_real())
        return -1;
    const float at = (ps_number_to_float(coordinate) + 1) * half_side;
    return at >= 0 && at < 0x1p20F ? static_cast<int>(at) : -1;
}

// What the executed name or the element itself leaves, if it is a string to read; or null.
const ps_string* string_operand(rip_context* ctx, ps_value element) {
    if (element.is_exec_name())
        element = ps_load(ctx, element.literal());
    return ps_is_string(element) && element.object()->readable() && !element.object()->executable()
               ? element.as<ps_string>()
               : nullptr;
}

// x y written -> bit. A spot function: 8 x 8 bits in a string.
rip_status op_bit_pattern(rip_context* ctx, ps_object*) {
    const ps_array* written = written_procedure(ctx, 2, 19);
    if (!written)
        return psop_exec(ctx, nullptr);
    const ps_string* bits = string_operand(ctx, written->items[5]);
    const int column = pattern_cell(ctx->op[-2], 4), row = pattern_cell(ctx->op[-1], 4);
    if (!bits || column < 0 || column > 7 || row < 0 || static_cast<uint32_t>(row) >= bits->length)
        return psop_exec(ctx, nullptr);
    const int bit = bits->bytes[row] >> (7 - column) & 1;
    ps_pop(ctx, 3);
    *++ctx->op = ps_value::of_int(bit);
    return rip_status::ok;
}

// x y written -> bit. A spot function: a bitmap of any size, whose set and clear bits it counts.
rip_status op_counted_pattern(rip_context* ctx, ps_object*) {
    const ps_array* written = written_procedure(ctx, 2, 48);
    ps_dict* dict = ctx->dstack.top();
    if (!written || !dict->writable() || dict == ctx->statusdict || !ps_is_array(written->items[45]) ||
        !ps_is_array(written->items[46]))
        return psop_exec(ctx, nullptr);
    const ps_value* items = written->items;
    for (int name : {0, 3, 6, 12, 16, 28})
        if (!items[name].is_name())
            return psop_exec(ctx, nullptr);
    const ps_value x = ctx->op[-2], y = ctx->op[-1];
    const ps_string* bits = string_operand(ctx, items[26]);
    const ps_value side = ps_load(ctx, items[12].literal()), width = ps_load(ctx, items[28].literal());
    if (!bits || !side.is_int() || !width.is_int() || width.integer() < 0 || width.integer() > bits->length)
        return psop_exec(ctx, nullptr);
    // Halved before it is multiplied, as it is written: the rounding is the same, for halving is exact.
    const float half_side = static_cast<float>(side.integer()) / 2;
    const int column = pattern_cell(x, half_side), row = pattern_cell(y, half_side);
    const int64_t at = row * width.integer() + column / 8;
    if (column < 0 || row < 0 || at >= bits->length)
        return psop_exec(ctx, nullptr);
    const int bit = bits->bytes[at] >> (7 - column % 8) & 1;
    const ps_array* counting = items[bit ? 45 : 46].as<ps_array>();
    const ps_value counter = counting->length ? counting->items[0] : ps_null;
    const ps_value count = counter.is_name() ? ps_load(ctx, counter) : ps_null;
    if (!count.is_int() || count.integer() < INT32_MIN || count.integer() >= INT32_MAX)
        return psop_exec(ctx, nullptr);
    const std::pair<ps_value, ps_value> results[] = {{items[0], y},
                                                     {items[3], x},
                                                     {items[6], ps_value::of_int(column)},
                                                     {items[16], ps_value::of_int(row)},
                                                     {counter, ps_value::of_int(count.integer() + 1)}};
    for (const auto& [name, value] : results)
        if (rip_status error = ps_dict_put(ctx, dict, name, value); failed(error))
            return error;
    ps_pop(ctx, 3);
    *++ctx->op = ps_value::of_int(bit);
    return rip_status::ok;
}

// string written -> string. A byte below 64 stands for itself less 32; others begin a run of bytes that stay.
rip_status op_unpack_text(rip_context* ctx, ps_object*) {
    // The written one needs more room than this.
    if (!written_procedure(ctx, 1, 15) || !ps_is_string(ctx->op[-1]) || failed(ps_ostack_reserve(ctx, 11)))
        return psop_exec(ctx, nullptr);
    auto* text = ctx->op[-1].as<ps_string>();
    uint32_t in = 0, out = 0;
    while (in < text->length && text->bytes[in] >= 32)
        in += text->bytes[in] < 64 ? 1 : text->bytes[in] - 62;
    if (in != text->length || in == 0 || !text->readable() || !text->writable())
        return psop_exec(ctx, nullptr);
    for (in = 0; in < text->length;) {
        const uint8_t code = text->bytes[in++];
        if (code < 64) {
            text->bytes[out++] = static_cast<uint8_t>(code - 32);
            continue;
        }
        const uint32_t run = code - 63U;
        memmove(text->bytes + out, text->bytes + in, run);
        in += run;
        out += run;
    }
    ps_string* result = ps_string_subrange(ctx, text, 0, out);
    if (!result)
        return rip_status::VMerror;
    ps_pop(ctx, 2);
    *++ctx->op = result;
    return rip_status::ok;
}

} // namespace

// ----- binding

// Read-only procedures stay as they are, unless they are only so because they are packed.
static bool may_bind(const ps_array* array) { return array->writable() || ps_array_is_packed(array); }

rip_status ps_bind_procedure(rip_context* ctx, ps_array* procedure) {
    array_list list{ctx};
    if (may_bind(procedure) && !list.add(procedure))
        return rip_status::VMerror;
    for (size_t i = 0; i < list.count; ++i) {
        ps_array* array = list.items[i];
        bool prepared = false;
        for (uint32_t k = 0; k < array->length; ++k) {
            ps_value element = array->items[k];
            if (element.is_exec_name()) {
                const ps_value* value = ps_dstack_lookup(ctx->dstack, element);
                if (!value || !ps_is_operator(*value) || !(value->object()->attributes & attr_operator))
                    continue;
                if (!std::exchange(prepared, true))
                    if (rip_status error = vm_array_prepare_write(ctx, array); failed(error))
                        return error;
                array->items[k] = ps_ref(*value);
            } else if (ps_is_array(element) && element.object()->attributes & attr_procedure &&
                       may_bind(element.as<ps_array>()) && !list.add(element.as<ps_array>()))
                return rip_status::VMerror;
        }
    }
    for (size_t i = 0; i < list.count; ++i) {
        ps_array* array = list.items[i];
        for (uint32_t k = 0; k < array->length && !is_replacement(ctx, array); ++k) {
            if (!ps_is_array(array->items[k]))
                continue;
            ps_value better = idiom_replacement(ctx, array->items[k].as<ps_array>(), true);
            if (better == ps_no_value)
                continue;
            if (better.is_error())
                return better.status();
            if (rip_status error = vm_array_prepare_write(ctx, array); failed(error)) {
                ps_unref(ctx, better);
                return error;
            }
            ps_unref(ctx, std::exchange(array->items[k], better)); // the replacement holds the old one
        }
    }
    return rip_status::ok;
}

// ----- IdiomSet resources: procedures that programs may have, and better ones for them

static bool deeply_equal(const rip_context* ctx, ps_value a, ps_value b, int depth) {
    if (ps_objects_equal(ctx, a, b))
        return true;
    if (ps_is_operator(a) && ps_is_operator(b)) {
        auto *x = a.as<ps_operator>(), *y = b.as<ps_operator>();
        return x->run == y->run && x->name == y->name && x->variant == y->variant;
    }
    if (depth == 0 || !ps_is_array(a) || !ps_is_array(b) || a.as<ps_array>()->length != b.as<ps_array>()->length)
        return false;
    for (uint32_t i = 0; i < a.as<ps_array>()->length; ++i)
        if (!deeply_equal(ctx, a.as<ps_array>()->items[i], b.as<ps_array>()->items[i], depth - 1))
            return false;
    return true;
}

// The replacement, borrowed, or ps_no_value.
static ps_value idiom_find(const rip_context* ctx, ps_value procedure, ps_value instances) {
    if (!ps_is_dict(instances))
        return ps_no_value;
    for (const dict_entry& instance : *instances.as<ps_dict>()) {
        if (!instance.used() || !ps_is_dict(instance.value))
            continue;
        for (const dict_entry& idiom : *instance.value.as<ps_dict>())
            if (idiom.used() && ps_is_array(idiom.value) && idiom.value.as<ps_array>()->length == 2 &&
                deeply_equal(ctx, procedure, idiom.value.as<ps_array>()->items[0], 10))
                return idiom.value.as<ps_array>()->items[1];
    }
    return ps_no_value;
}

static ps_value entry(ps_value dict, ps_value key) {
    return ps_is_dict(dict) ? ps_dict_get(dict.as<ps_dict>(), key) : ps_no_value;
}

static rip_status op_bind(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    if (ps_is_operator(v))
        return rip_status::ok;
    if (!ps_is_array(v))
        return rip_status::typecheck;
    if (rip_status error = ps_bind_procedure(ctx, v.as<ps_array>()); failed(error))
        return error;
    ps_value better = idiom_replacement(ctx, v.as<ps_array>(), false);
    if (better.is_error())
        return better.status();
    if (better != ps_no_value) {
        *ctx->op = better;
        ps_unref(ctx, v);
        return rip_status::ok;
    }
    if (!ctx->params.idiom_recognition)
        return rip_status::ok;
    if (!ctx->vm_mode && !v.object()->global())
        better = idiom_find(ctx, v, entry(entry(ctx->userdict, "Resources"_n), "IdiomSet"_n));
    if (better == ps_no_value)
        better =
            idiom_find(ctx, v, entry(entry(entry(ctx->systemdict, "categorydict"_n), "IdiomSet"_n), "Instances"_n));
    if (better != ps_no_value) {
        *ctx->op = ps_ref(better);
        ps_unref(ctx, v);
    }
    return rip_status::ok;
}

const operator_row bind_operators[] = {
    {"bind", op_bind},
    {"##_apply_##", op_unpack_text},
    {"##_fmpattern_##", op_counted_pattern},
    {"##_md70pattern_##", op_bit_pattern},
    {},
};

} // namespace rip

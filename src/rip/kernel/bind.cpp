#include "rip/kernel/bind.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/fileglobals.h"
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
    // $0 to $4 are names of the program's own choice, each another one.
    std::string_view elements;
};

constexpr idiom run_lengths = {
    "##_unpack_##", 9, false,
    "/$1 0 def /$2 0 def { $1 $0 length ge { exit } if $3 /$2 exch def $2 127 le "
    "{ /$2 $2 1 add def $1 1 $1 $2 add 1 sub { $0 exch $3 put } for } "
    "{ /$2 $2 255 xor 2 add def $3 /$4 exch def $1 1 $1 $2 add 1 sub { $0 exch $4 put } for } ifelse "
    "/$1 $1 $2 add def } loop $0"};

constexpr idiom idioms[] = {
    run_lengths,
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
    {"##_rdstr_##", 8, false,
     "0 1 3 -1 roll { /$0 @X $1 1 $0 48 add put dup $1 cvn exch string def $2 1 $0 64 add put "
     "dup dup 1 add 2 idiv add $2 cvn exch string def "
     "[ $1 cvn load $2 cvn load /readsbline load aload pop ] cvx exch } for pop"},
};

// The names that stand for $0 to $4, literal; none yet: 0.
struct own_names {
    ps_value at[5] = {rip_status::ok, rip_status::ok, rip_status::ok, rip_status::ok, rip_status::ok};

    bool match(int number, ps_value name) {
        if (!at[number] && std::find(std::begin(at), std::end(at), name) == std::end(at))
            at[number] = name;
        return at[number] == name;
    }
};

// Takes the words up to the end of the procedure.
bool elements_match(const rip_context* ctx, const ps_array* procedure, std::string_view& words, own_names& names) {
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
                   elements_match(ctx, element.as<ps_array>(), words, names);
        else if (word[0] == '$' || word.starts_with("/$"))
            same = element.is_name() && element.is_exec_name() == (word[0] == '$') &&
                   names.match(word.back() - '0', element.literal());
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
        own_names names;
        if (procedure->length != known.length || (anywhere && !known.anywhere) ||
            !elements_match(ctx, procedure, words, names))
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

// The written procedure, if `bind` replaced it by this operator; else null.
const ps_array* replaced_by(const rip_context* ctx, ps_value procedure, std::string_view operator_name) {
    if (!ps_is_array(procedure) || !is_replacement(ctx, procedure.as<ps_array>()))
        return nullptr;
    const ps_value* items = procedure.as<ps_array>()->items;
    return ps_name_chars(ctx, items[1].as<ps_operator>()->name) == operator_name ? items[0].as<ps_array>() : nullptr;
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

constexpr size_t bit_pattern_string = 5; // the place of the string, or of its name, in the written procedure

// x y written -> bit. A spot function: 8 x 8 bits in a string.
rip_status op_bit_pattern(rip_context* ctx, ps_object*) {
    const ps_array* written = written_procedure(ctx, 2, 19);
    if (!written)
        return psop_exec(ctx, nullptr);
    const ps_string* bits = string_operand(ctx, written->items[bit_pattern_string]);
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
    uint32_t in = 0;
    while (in < text->length && text->bytes[in] >= 32)
        in += text->bytes[in] < 64 ? 1 : text->bytes[in] - 62;
    if (in != text->length || in == 0 || !text->readable() || !text->writable())
        return psop_exec(ctx, nullptr);
    ps_string* result = ps_string_subrange(ctx, text, 0, ps_unpack_line(text->bytes, text->length));
    if (!result)
        return rip_status::VMerror;
    ps_pop(ctx, 2);
    *++ctx->op = result;
    return rip_status::ok;
}

// width count written -> operators, count + 1 of them. Each reads a line of a packed bitmap.
rip_status op_line_readers(rip_context* ctx, ps_object*) {
    constexpr int64_t most_readers = 15; // The written procedure names them by the letters from '0' and '@' on.
    if (!written_procedure(ctx, 2, 8) || !ctx->op[-1].is_int() || !ctx->op[-2].is_int())
        return psop_exec(ctx, nullptr);
    const int64_t count = ctx->op[-1].integer(), width = ctx->op[-2].integer();
    if (count < 0 || count > most_readers || width < 0 || width > UINT16_MAX ||
        !ps_is_array(ps_load(ctx, ps_name_intern(ctx, "readsbline"))))
        return psop_exec(ctx, nullptr);
    if (rip_status error = ps_ostack_reserve(ctx, static_cast<int>(count) + 1); failed(error))
        return error;
    ps_value readers[most_readers + 1];
    for (int64_t i = 0; i <= count; ++i) {
        readers[i] = ps_packed_line_reader(ctx, static_cast<uint32_t>(width));
        if (readers[i].is_error()) {
            while (i-- > 0)
                ps_unref(ctx, readers[i]);
            return rip_status::VMerror;
        }
    }
    ps_pop(ctx, 3);
    for (int64_t i = 0; i <= count; ++i)
        *++ctx->op = readers[i];
    return rip_status::ok;
}

// Fills a string with run-length coded data that the program reads as hexadecimal digits, byte by byte. What lies in
// the file's buffer is taken from there; for the rest the program's own procedure is called, which may wait or fail.
struct unpack_frame {
    ps_string *target, *read; // counted; the second one holds the byte read last
    own_names names;
    int64_t at, end; // in the target; the end of the record
    enum { at_record, at_code, at_value, at_literal, at_store } step;

    // The next byte, or -1: not there, call the procedure.
    int next_byte(rip_context* ctx) const {
        const ps_value file = ps_current_file(ctx);
        if (!ps_is_file(file) || !file.object()->readable())
            return -1;
        file_body* f = ps_as_file(file)->body;
        if (f->error || f->closed)
            return -1;
        int first = -1;
        for (int64_t i = 0; i < f->avail; ++i) {
            const int digit = hex_digit(f->ptr[i]);
            if (digit >= 0 && first >= 0) {
                f->take(i + 1);
                return read->bytes[0] = static_cast<uint8_t>(first << 4 | digit);
            }
            first = std::max(first, digit);
        }
        return -1;
    }

    // Leaves the next byte on the stack; or the procedure that does it is to be executed.
    ps_value fetch(rip_context* ctx) const {
        const int byte = next_byte(ctx);
        return byte < 0 ? names.at[3].executable() : ps_value(ps_push(ctx, ps_value::of_int(byte)));
    }

    static rip_status take_byte(rip_context* ctx, int64_t& byte) {
        if (!ps_has_operands(ctx, 1))
            return rip_status::stackunderflow;
        if (!ctx->op->is_int() || ctx->op->integer() < 0 || ctx->op->integer() > 255)
            return rip_status::typecheck;
        byte = ctx->op--->integer();
        return rip_status::ok;
    }

    rip_status define(rip_context* ctx, int name, int64_t value) const {
        return ps_dict_put(ctx, ctx->dstack.top(), names.at[name], ps_value::of_int(value));
    }

    // The operands of `put`, but for the byte.
    rip_status push_place(rip_context* ctx) const {
        if (rip_status error = ps_ostack_reserve(ctx, 3); failed(error))
            return error;
        *++ctx->op = ps_ref(ps_value(target));
        *++ctx->op = ps_value::of_int(at);
        return rip_status::ok;
    }

    // ok: go on; else what the frame answers.
    ps_value advance(rip_context* ctx) {
        int64_t byte;
        switch (step) {
        case at_record:
            step = at_code;
            return fetch(ctx);
        case at_code: {
            if (rip_status error = take_byte(ctx, byte); failed(error))
                return error;
            const int64_t count = byte < 128 ? byte + 1 : 257 - byte;
            end = at + count;
            step = byte < 128 ? at_literal : at_value;
            if (rip_status error = define(ctx, 2, count); failed(error))
                return error;
            return step == at_value ? fetch(ctx) : rip_status::ok;
        }
        case at_value: {
            if (rip_status error = take_byte(ctx, byte); failed(error))
                return error;
            if (rip_status error = define(ctx, 4, byte); failed(error))
                return error;
            const int64_t stop = std::min<int64_t>(end, target->length);
            memset(target->bytes + at, static_cast<int>(byte), static_cast<size_t>(stop - at));
            at = stop;
            step = at_literal;
            if (at == end)
                return rip_status::ok;
            if (rip_status error = push_place(ctx); failed(error)) // too long: `put` reports it
                return error;
            *++ctx->op = ps_value::of_int(byte);
            return ps_dict_get(ctx->systemdict, "put"_n);
        }
        case at_literal:
            if (at == end) {
                step = at_record;
                return define(ctx, 1, at);
            }
            if (at < target->length)
                if (const int next = next_byte(ctx); next >= 0) {
                    target->bytes[at++] = static_cast<uint8_t>(next);
                    return rip_status::ok;
                }
            step = at_store;
            if (rip_status error = push_place(ctx); failed(error))
                return error;
            return names.at[3].executable();
        case at_store:
            ++at;
            step = at_literal;
            return ps_dict_get(ctx->systemdict, "put"_n);
        }
        return rip_status::ok;
    }

    ps_value run(cont_frame& frame) {
        while (step != at_record || at < target->length)
            if (ps_value answer = advance(frame.ctx); answer != rip_status::ok)
                return answer;
        return ps_push_ref(frame.ctx, target);
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) const {
        if (reason == cleanup_reason::restore)
            return vm_object_survives_restore(frame.ctx, target) && vm_object_survives_restore(frame.ctx, read);
        ps_unref(frame.ctx, target);
        ps_unref(frame.ctx, read);
        return true;
    }
};

// written -> string
rip_status op_unpack_runs(rip_context* ctx, ps_object*) {
    const ps_array* written = written_procedure(ctx, 0, run_lengths.length);
    std::string_view words = run_lengths.elements, reading = "currentfile * readhexstring pop 0 get";
    own_names names, none;
    const ps_dict* dict = ctx->dstack.top();
    if (!written || !elements_match(ctx, written, words, names) || !dict->writable() || dict == ctx->statusdict)
        return psop_exec(ctx, nullptr);
    const ps_value reader = ps_load(ctx, names.at[3]);
    const ps_string* target = string_operand(ctx, names.at[0].executable());
    if (!target || !target->writable() || !ps_is_array(reader) || !(reader.object()->attributes & attr_procedure) ||
        !elements_match(ctx, reader.as<ps_array>(), reading, none))
        return psop_exec(ctx, nullptr);
    const ps_value holder = reader.as<ps_array>()->items[1];
    const ps_string* read = string_operand(ctx, holder);
    if (!read || !read->writable() || read->length != 1 ||
        (holder.is_name() &&
         std::find(std::begin(names.at), std::end(names.at), holder.literal()) != std::end(names.at)))
        return psop_exec(ctx, nullptr);
    auto* frame = ps_push_frame<unpack_frame>(ctx, 0, "@unpack"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->target = ps_ref(ps_value(target)).as<ps_string>();
    frame->read = ps_ref(ps_value(read)).as<ps_string>();
    frame->names = names;
    ps_pop(ctx);
    for (int counter : {1, 2})
        if (rip_status error = frame->define(ctx, counter, 0); failed(error))
            return error;
    return rip_status::again;
}

} // namespace

// ----- binding

// Read-only procedures stay as they are, unless they are only so because they are packed.
static bool may_bind(const ps_array* array) { return array->writable() || ps_array_is_packed(array); }

// Nested procedures become read-only when they are bound, so that no later `bind` changes them again.
static rip_status seal_nested(rip_context* ctx, ps_array* array) {
    for (uint32_t k = 0; k < array->length; ++k) {
        const ps_value element = array->items[k];
        if (!ps_is_array(element) || !(element.object()->attributes & attr_procedure) || !element.object()->writable())
            continue;
        if (rip_status error = vm_array_prepare_write(ctx, array); failed(error))
            return error;
        const ps_value sealed = ps_object_set_attrs(ctx, element, 0, attr_write | attr_listed);
        if (sealed.is_error())
            return sealed.status();
        array->items[k] = sealed;
    }
    return rip_status::ok;
}

// Pushes what systemdict has under the operator's name.
static rip_status push_system_entry(rip_context* ctx, ps_object* self) {
    return ps_push_ref(ctx, ps_dict_get(ctx->systemdict, static_cast<ps_operator*>(self)->name));
}

// True while a file of the library is read. Its idiom sets are left out, since they are compared with what jobs bind.
static bool in_library_file(rip_context* ctx) {
    const ps_value file = ps_current_file(ctx);
    if (!ps_is_file(file))
        return false;
    const std::string_view name = ps_as_file(file)->body->file_name;
    return name.starts_with("%lib%") || name.starts_with("%resource%Category") || name.starts_with("%resource%ProcSet");
}

// Returns what takes the place of a name in a procedure (the caller's reference), or ps_no_value if the name stays.
// These names stand for no operators, but jobs may use them for something else, and the library must not notice.
static ps_value bound_name(rip_context* ctx, ps_value name, bool in_library) {
    const ps_value* value = ps_dstack_lookup(ctx->dstack, name);
    if (value && ps_is_operator(*value) && value->object()->attributes & attr_operator)
        return ps_ref(*value);
    if (!in_library)
        return ps_no_value;
    const ps_value key = name.literal();
    if (key == "true"_n || key == "false"_n || key == "null"_n)
        return ps_dict_get(ctx->systemdict, key);
    for (const ps_value dictionary :
         {"systemdict"_n, "userdict"_n, "globaldict"_n, "$error"_n, "errordict"_n, "statusdict"_n, "FontDirectory"_n})
        if (key == dictionary) { // The context and the VM mode decide which one it is.
            ps_operator* made = ps_operator_make(ctx, key, push_system_entry, -1, rip_status::ok);
            return made ? ps_value(made) : ps_value(rip_status::VMerror);
        }
    return ps_no_value;
}

rip_status ps_bind_procedure(rip_context* ctx, ps_array* procedure) {
    const bool in_library = in_library_file(ctx);
    array_list list{ctx};
    if (may_bind(procedure) && !list.add(procedure))
        return rip_status::VMerror;
    for (size_t i = 0; i < list.count; ++i) {
        ps_array* array = list.items[i];
        static_cast<void>(rip_spend(ctx, array->length)); // A loop may bind it again and again.
        bool prepared = false;
        for (uint32_t k = 0; k < array->length; ++k) {
            ps_value element = array->items[k];
            if (element.is_exec_name()) {
                const ps_value bound = bound_name(ctx, element, in_library);
                if (bound == ps_no_value)
                    continue;
                if (bound.is_error())
                    return bound.status();
                if (!std::exchange(prepared, true))
                    if (rip_status error = vm_array_prepare_write(ctx, array); failed(error)) {
                        ps_unref(ctx, bound);
                        return error;
                    }
                array->items[k] = bound;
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
    // Inner procedures come last in the list, and are done first: sealing may put a copy in a procedure's place.
    for (size_t i = list.count; i-- > 0;)
        if (rip_status error = seal_nested(ctx, list.items[i]); failed(error))
            return error;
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
        better = idiom_find(ctx, v, ps_dict_get(ps_dict_get(ctx->userdict, "Resources"_n), "IdiomSet"_n));
    if (better == ps_no_value)
        better = idiom_find(
            ctx, v,
            ps_dict_get(ps_dict_get(ps_dict_get(ctx->systemdict, "categorydict"_n), "IdiomSet"_n), "Instances"_n));
    if (better != ps_no_value) {
        *ctx->op = ps_ref(better);
        ps_unref(ctx, v);
    }
    return rip_status::ok;
}

bool ps_is_bitmap_spot(const rip_context* ctx, ps_value procedure) {
    return replaced_by(ctx, procedure, "##_fmpattern_##") || replaced_by(ctx, procedure, "##_md70pattern_##");
}

ps_string* ps_bit_pattern_of(rip_context* ctx, ps_value procedure) {
    const ps_array* written = replaced_by(ctx, procedure, "##_md70pattern_##");
    if (!written || written->length <= bit_pattern_string)
        return nullptr;
    ps_value bits = written->items[bit_pattern_string];
    if (bits.is_exec_name())
        bits = ps_load(ctx, bits.literal());
    return ps_is_string(bits) && bits.as<ps_string>()->length == 8 ? bits.as<ps_string>() : nullptr;
}

const operator_row bind_operators[] = {
    {"bind", op_bind},
    {"##_apply_##", op_unpack_text},
    {"##_fmpattern_##", op_counted_pattern},
    {"##_md70pattern_##", op_bit_pattern},
    {"##_rdstr_##", op_line_readers},
    {"##_unpack_##", op_unpack_runs},
    {},
};

} // namespace rip

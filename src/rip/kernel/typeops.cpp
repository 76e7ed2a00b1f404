// Operators that look at an object's type and attributes, change them, and convert between numbers, strings and names.
#include "rip/kernel/stackops.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"

#include <cmath>
#include <string>

namespace rip {

// Returns v with the bits of `set` added and those of `clear` removed; a bit in both ends up
// removed. On success the result takes over the caller's reference to v, whether or not it is the
// same object. On an error that reference stays with the caller.
ps_value ps_object_set_attrs(rip_context* ctx, ps_value v, uint32_t set, uint32_t clear) {
    if (!v.is_object()) {
        if (!v.is_immediate())
            return v;
        if (set & attr_exec)
            return v.executable();
        return clear & attr_exec ? v.literal() : v;
    }
    ps_object* object = v.object();
    if (object->type == type_number)
        return v;
    // An executable array carries two bits. A plain array with attributes 0x6 becomes 0x47 through
    // `cvx`, and `cvlit` clears both again.
    if (set & attr_exec && object->type == type_array)
        set |= attr_procedure;
    if (set & attr_exec && object->type == type_operator)
        set |= attr_operator;
    uint32_t attributes = (object->attributes | set) & ~clear;
    if (attributes == object->attributes)
        return v;
    // The access of a dictionary belongs to its value, so `restore` takes a change back.
    if (object->type == type_dict && (attributes ^ object->attributes) & attr_access)
        RETURN_IF_FAILED(vm_dict_prepare_write(ctx, static_cast<ps_dict*>(object)));
    // Nobody else can see an object with one reference, so it is changed in place. Operators are
    // excepted and get a new object below.
    if (object->refs == 1 && object->type != type_operator) {
        object->attributes = attributes;
        return v;
    }
    ps_object* changed = object;
    // Other holders of a shared object must not notice the change. Strings and arrays therefore
    // get a second header over the same bytes or items: when a string has two references and one
    // goes through `cvx`, the other stays literal, yet a byte written through either shows in
    // both.
    switch (object->type) {
    case type_string: {
        auto* string = static_cast<ps_string*>(object);
        changed = ps_string_subrange(ctx, string, 0, string->length);
        break;
    }
    case type_array: {
        auto* array = static_cast<ps_array*>(object);
        changed = ps_array_subrange(ctx, array, 0, array->length);
        break;
    }
    case type_file: {
        ps_value alias = ps_file_alias(ctx, static_cast<ps_file*>(object), attributes);
        if (alias.is_error())
            return alias;
        changed = alias.object();
        break;
    }
    case type_operator: {
        auto* original = static_cast<ps_operator*>(object);
        // The new operator owns a reference to the data of its own. ps_operator_make gives it back
        // if it fails, so nothing is left to undo here.
        changed = ps_operator_make(ctx, original->name, original->run, original->variant, ps_ref(original->data));
        break;
    }
    default:
        break; // everybody sees the change
    }
    if (!changed)
        return rip_status::VMerror;
    changed->attributes = attributes;
    // The caller's reference has moved to the new object. A subrange holds its original by a
    // reference of its own, so the bytes or items outlive this.
    if (changed != object)
        ps_unref(ctx, object);
    return changed;
}

// Passes the stack's reference through ps_object_set_attrs. After an error the operand lies on the
// stack as before.
static rip_status set_attributes(rip_context* ctx, uint32_t set, uint32_t clear) {
    ps_value changed = ps_object_set_attrs(ctx, *ctx->op, set, clear);
    if (changed.is_error())
        return changed.status();
    *ctx->op = changed;
    return rip_status::ok;
}

// ----- type

ps_value ps_type_of(ps_value v) {
    if (is_integer(v))
        return "integertype"_n;
    if (v.is_real())
        return "realtype"_n;
    if (v.is_name())
        return "nametype"_n;
    if (v.is_null())
        return "nulltype"_n;
    if (v.is_mark())
        return "marktype"_n;
    // Names, null and marks are gone by now, so what remains is true or false. This holds as long
    // as nobody passes a status or ps_no_value.
    if (!v.is_object())
        return "booleantype"_n;
    if (ps_is_array(v) && ps_array_is_packed(v.as<ps_array>()))
        return "packedarraytype"_n;
    // A dictionary that stands for some other object goes by that object's type. Those that stand
    // for a font id or a cmap remain plain dictionaries.
    if (ps_is_dict(v))
        if (ps_object* represented = v.as<ps_dict>()->represents;
            represented && represented->type != type_font_id && represented->type != type_cmap)
            return ps_type_name(represented->type);
    return ps_type_name(v.object()->type);
}

static rip_status op_type(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // The type must be read before the operand is released, which may free it. The name is an
    // immediate and needs no reference.
    ps_value name = ps_type_of(*ctx->op);
    ps_unref(ctx, *ctx->op);
    *ctx->op = name.executable();
    return rip_status::ok;
}

// ----- attributes

static rip_status op_xcheck(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    bool executable = ps_is_executable(*ctx->op);
    ps_unref(ctx, *ctx->op);
    *ctx->op = ps_value::of_bool(executable);
    return rip_status::ok;
}

// Serves `rcheck` and `wcheck`: the operator's variant is the attribute bit to test. For a string
// with attributes 0x6, both 0x4 and 0x2 give true; after `readonly` the attributes are 0x4, and
// `wcheck` gives false.
static rip_status op_access_check(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    if (!ps_is_dict(v) && !ps_is_string(v) && !ps_is_array(v) && !ps_is_file(v) && !v.is_object(type_gstate))
        return rip_status::typecheck;
    *ctx->op = ps_value::of_bool(v.object()->attributes & static_cast<ps_operator*>(self)->variant);
    ps_unref(ctx, v);
    return rip_status::ok;
}

static rip_status op_cvlit(rip_context* ctx, ps_object*) {
    return ps_has_operands(ctx, 1) ? set_attributes(ctx, 0, attr_exec | attr_procedure | attr_operator)
                                   : rip_status::stackunderflow;
}

static rip_status op_cvx(rip_context* ctx, ps_object*) {
    return ps_has_operands(ctx, 1) ? set_attributes(ctx, attr_exec, 0) : rip_status::stackunderflow;
}

static rip_status op_readonly(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // A boxed integer is an object too, so is_object alone would let large integers through.
    if (!ctx->op->is_object() || ctx->op->is_number())
        return rip_status::typecheck;
    return ctx->op->object()->readable() ? set_attributes(ctx, 0, attr_write) : rip_status::invalidaccess;
}

static rip_status op_executeonly(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    if (!v.is_object() || v.is_number() || ps_is_dict(v))
        return rip_status::typecheck;
    if (v.object()->type == type_save)
        return rip_status::invalidaccess;
    if (!v.object()->writable() && !(ps_is_array(v) && ps_array_is_packed(v.as<ps_array>())))
        return rip_status::invalidaccess;
    return set_attributes(ctx, 0, attr_read | attr_write);
}

static rip_status op_noaccess(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    if (!v.is_object() || v.is_number())
        return rip_status::typecheck;
    // Words are compared, so this finds systemdict by its address. No program may lock it, as name
    // lookup depends on it.
    if (v.object()->type == type_save || v == ps_value(ctx->systemdict))
        return rip_status::invalidaccess;
    if (ps_is_dict(v) && v.as<ps_dict>()->represents && v.as<ps_dict>()->represents->type == type_font_id)
        return rip_status::invalidaccess;
    // This clears attr_procedure but leaves attr_exec, so an executable array still counts as
    // executable.
    return set_attributes(ctx, 0, attr_read | attr_write | attr_procedure);
}

// ----- conversions

static rip_status op_cvn(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value v = *ctx->op;
    if (!ps_is_string(v))
        return rip_status::typecheck;
    if (!v.object()->readable())
        return rip_status::invalidaccess;
    // The text is a view into the string, so the string is released only after the name exists.
    // The name inherits the executable bit: `(abc) cvx cvn` gives an executable name.
    ps_value name = ps_name_intern(ctx, v.as<ps_string>()->text());
    if (name.is_error())
        return name.status();
    *ctx->op = v.object()->attributes & attr_exec ? name.executable() : name;
    ps_unref(ctx, v);
    return rip_status::ok;
}

// The number in a string: without its blanks when there are few of them, else its first token.
static ps_value number_in_string(rip_context* ctx, ps_value v, bool only_spaces) {
    auto* string = v.as<ps_string>();
    if (!string->readable())
        return rip_status::invalidaccess;
    if (string->length > 255)
        return rip_status::syntaxerror;
    std::string text;
    int switches = 0;
    bool blank = false;
    for (char c : string->text()) {
        bool now = only_spaces ? c == ' ' : ctx->scanner->classes[static_cast<uint8_t>(c)] >= char_class::space;
        // Counts the changes between blank and other characters, starting from "not blank". Two
        // spaces, 12 and a space make three changes, which is still allowed, and leave the text
        // 12. The string `1 2 3` makes four and fails.
        switches += now != blank;
        blank = now;
        if (!now)
            text += c;
    }
    if (switches > 3)
        return rip_status::syntaxerror;
    // When the joined text is no number, the scanner gets the original string. `12 foo` joins to
    // `12foo`, which doesn't parse, but its first token is 12.
    ps_value number = ps_parse_number(ctx, text);
    if (number.is_error() || number.is_number())
        return number;

    ps_value file = file_from_data_source(ctx, ps_ref(v), false);
    if (file.is_error()) {
        // The reference was added for the file. Without a file it must be given back here.
        ps_unref(ctx, v);
        return file;
    }
    ps_holder held(ctx, file);
    ps_value token = ps_scan_token(ctx, ps_as_file(file), scan_mode::postscript);
    // A zero word means that there was no token. It counts neither as an error nor as a number,
    // and without this test it would end as a typecheck.
    if (!token)
        return rip_status::syntaxerror;
    if (token.is_error() || token.is_number())
        return token;
    ps_unref(ctx, token);
    return rip_status::typecheck;
}

// The number to convert, with a reference; an error for anything else.
static ps_value number_operand(rip_context* ctx, bool only_spaces) {
    // The operand stays on the stack, so an error leaves it there for the handler. On success the
    // caller has two references to deal with, that of the result and that of the stack.
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (ctx->op->is_number())
        return ps_ref(*ctx->op);
    return ps_is_string(*ctx->op) ? number_in_string(ctx, *ctx->op, only_spaces) : ps_value(rip_status::typecheck);
}

static rip_status op_cvi(rip_context* ctx, ps_object*) {
    ps_value number = number_operand(ctx, false);
    if (number.is_error())
        return number.status();
    if (number.is_real()) {
        double x = number.real();
        double limit = ctx->params.psll3_integer_compatibility ? 0x1p31 : 0x1p63;
        // The upper limit is excluded because 2^31 or 2^63 itself doesn't fit, while the lower one
        // does. The negated form also rejects a NaN, for which both comparisons are false.
        if (!(x >= -limit && x < limit))
            return rip_status::rangecheck;
        // The cast cuts towards zero, so -47.8 becomes -47. The real was an immediate, and
        // overwriting it loses no reference. An integer skips this block and keeps its own.
        number = ps_make_int(ctx, static_cast<int64_t>(x));
        if (number.is_error())
            return number.status();
    }
    ps_unref(ctx, *ctx->op);
    *ctx->op = number;
    return rip_status::ok;
}

static rip_status op_cvr(rip_context* ctx, ps_object*) {
    ps_value number = number_operand(ctx, true);
    if (number.is_error())
        return number.status();
    // A boxed integer is read here before its reference goes. After that the operand can go too.
    float x = ps_number_to_float(number);
    ps_unref(ctx, number);
    ps_unref(ctx, *ctx->op);
    *ctx->op = ps_value::of_real(x);
    return rip_status::ok;
}

// The third column is the variant, which op_access_check takes as its mask.
const operator_row type_operators[] = {
    {"type", op_type},
    {"xcheck", op_xcheck},
    {"rcheck", op_access_check, attr_read},
    {"wcheck", op_access_check, attr_write},
    {"cvlit", op_cvlit},
    {"cvx", op_cvx},
    {"readonly", op_readonly},
    {"executeonly", op_executeonly},
    {"noaccess", op_noaccess},
    {"cvn", op_cvn},
    {"cvi", op_cvi},
    {"cvr", op_cvr},
    {},
};

} // namespace rip

// Operators that move, compare and combine operands.
#include "rip/kernel/stackops.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cstring>

namespace rip {

// ----- moving

static rip_status op_pop(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_unref(ctx, *ctx->op--);
    return rip_status::ok;
}

static rip_status op_exch(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    // Both references stay on the stack and merely change places, so no count changes.
    std::swap(ctx->op[0], ctx->op[-1]);
    return rip_status::ok;
}

static rip_status op_dup(rip_context* ctx, ps_object*) {
    return ps_has_operands(ctx, 1) ? ps_push_ref(ctx, *ctx->op) : rip_status::stackunderflow;
}

static rip_status op_index(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    int32_t n;
    if (!ps_get_index(*ctx->op, &n))
        return rip_status::typecheck;
    if (n < 0)
        return rip_status::rangecheck;
    // The index itself is among the operands, hence the 1. With a, b and the index 1 there are 3
    // operands, 2 are more than 1, and the slot of the index receives a.
    if (ps_operand_count(ctx) - 1 <= n)
        return rip_status::stackunderflow;
    *ctx->op = ps_ref(ctx->op[-1 - n]);
    return rip_status::ok;
}

static rip_status op_roll(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    int32_t n, j;
    if (!ps_get_index(ctx->op[-1], &n) || !ps_get_index(*ctx->op, &j))
        return rip_status::typecheck;
    if (n < 0)
        return rip_status::rangecheck;
    // With j at 0 nothing moves, so a group larger than the stack is accepted then.
    if (j && ps_operand_count(ctx) - 2 < n)
        return rip_status::stackunderflow;
    ctx->op -= 2;
    if (n < 2 || j == 0)
        return rip_status::ok;
    RETURN_IF_FAILED(ps_spend_on_items(ctx, static_cast<uint64_t>(n)));
    // Brings j into the range from 0 to n - 1, where a downward roll becomes an upward one: for n
    // = 3, j = -1 becomes 2. A multiple of n becomes 0, and the rotation below then changes
    // nothing.
    j %= n;
    if (j < 0)
        j += n;
    ps_value* top = ctx->op;
    ps_value* first = top - n + 1;
    // Rolls by one place in either direction are done with a single block move. For a b c, j = 1
    // gives c a b, and j = 2, which is n - 1, gives b c a. Values only change places, so the
    // counts of references stay right.
    if (j == 1) {
        ps_value v = *top;
        memmove(first + 1, first, static_cast<size_t>(n - 1) * sizeof v);
        *first = v;
    } else if (j == n - 1) {
        ps_value v = *first;
        memmove(first, first + 1, static_cast<size_t>(n - 1) * sizeof v);
        *top = v;
    } else
        std::rotate(first, top + 1 - j, top + 1);
    return rip_status::ok;
}

static rip_status op_clear(rip_context* ctx, ps_object*) {
    ps_pop(ctx, ps_operand_count(ctx));
    return rip_status::ok;
}

static rip_status op_count(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_int(ps_operand_count(ctx)));
}

// Returns how many operands lie above the topmost mark, or -1 when there is no mark. A mark on top
// gives 0.
int ps_count_to_mark(const rip_context* ctx) {
    const ps_value* p = ctx->op;
    while (p >= ctx->ostack && !p->is_mark())
        --p;
    return p < ctx->ostack ? -1 : static_cast<int>(ctx->op - p);
}

static rip_status op_counttomark(rip_context* ctx, ps_object*) {
    int n = ps_count_to_mark(ctx);
    constexpr int passed_in_one_unit = 3;
    // The search takes time in proportion to the operands it passes, so it is charged: 10 operands
    // cost 3 units, and fewer than 3 cost none. The outcome of the charge is set aside and doesn't
    // alter the result.
    static_cast<void>(rip_spend(ctx, static_cast<uint64_t>(std::max(n, 0) / passed_in_one_unit)));
    return n < 0 ? rip_status::unmatchedmark : ps_push(ctx, ps_value::of_int(n));
}

rip_status psop_cleartomark(rip_context* ctx, ps_object*) {
    int n = ps_count_to_mark(ctx);
    if (n < 0)
        return rip_status::unmatchedmark;
    // The additional one is the mark itself.
    ps_pop(ctx, n + 1);
    return rip_status::ok;
}

rip_status psop_mark(rip_context* ctx, ps_object*) { return ps_push(ctx, ps_mark); }

// ----- comparing

bool ps_name_equals_string(const rip_context* ctx, ps_value name, ps_value string) {
    return ps_is_string(string) && string.as<ps_string>()->text() == ps_name_chars(ctx, name);
}

// Numbers are compared by value, strings by their bytes, and a name with a string by its
// characters. Arrays are equal only when they share the same items and length, so two that were
// built separately differ even with equal elements.
bool ps_objects_equal(const rip_context* ctx, ps_value a, ps_value b) {
    // Two integers are compared as integers, which is exact. As soon as one is a real, both are
    // converted, so 1 equals 1.0.
    if (a.is_number() && b.is_number())
        return is_integer(a) && is_integer(b) ? integer_of(a) == integer_of(b)
                                              : ps_number_to_float(a) == ps_number_to_float(b);
    if (a == b)
        return true;
    if (a.is_immediate() && b.is_immediate())
        return a.literal() == b.literal();
    if (a.is_name())
        return ps_name_equals_string(ctx, a, b);
    if (b.is_name())
        return ps_name_equals_string(ctx, b, a);
    // Past this point only two objects of one type can still be equal. For types without a case
    // below, the identity test above has already decided.
    if (!a.is_object() || !b.is_object() || a.object()->type != b.object()->type)
        return false;
    switch (a.object()->type) {
    case type_string:
        return a.as<ps_string>()->text() == b.as<ps_string>()->text();
    case type_array:
        return a.as<ps_array>()->items == b.as<ps_array>()->items &&
               a.as<ps_array>()->length == b.as<ps_array>()->length;
    case type_file:
        return a.as<ps_file>()->body == b.as<ps_file>()->body;
    default:
        return false;
    }
}

static rip_status op_equal(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    ps_value a = ctx->op[-1], b = *ctx->op;
    // Comparing strings takes time in proportion to their length. The charge comes before the
    // operands are popped, so they are still there if it fails.
    if (ps_is_string(a))
        RETURN_IF_FAILED(ps_spend_on_items(ctx, a.as<ps_string>()->length));
    // The result is needed before the pop, which may free the strings. Variant 1 is ne and turns
    // it round: for equal operands, true != true gives false.
    bool equal = a.is_int() && b.is_int() ? a == b : ps_objects_equal(ctx, a, b);
    ps_pop(ctx, 2);
    *++ctx->op = ps_value::of_bool(equal != (static_cast<ps_operator*>(self)->variant == 1));
    return rip_status::ok;
}

// The view points at the characters without copying them, so it may be used only while the operand
// is on the stack.
static bool text_of(const rip_context* ctx, ps_value v, std::string_view* text) {
    if (v.is_name())
        *text = ps_name_chars(ctx, v);
    else if (ps_is_string(v))
        *text = v.as<ps_string>()->text();
    else
        return false;
    return true;
}

enum order_test { order_lt, order_le, order_ge, order_gt };

// Texts are ordered by their bytes as unsigned values, and a text comes before any longer one that
// begins with it.
template<class T> static bool ordered(order_test how, T a, T b) {
    switch (how) {
    case order_lt:
        return a < b;
    case order_le:
        return a <= b;
    case order_ge:
        return a >= b;
    default:
        return a > b;
    }
}

static rip_status op_order(rip_context* ctx, ps_object* self) {
    const auto how = static_cast<order_test>(static_cast<ps_operator*>(self)->variant);
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    ps_value a = ctx->op[-1], b = *ctx->op;
    bool result;
    // Such integers are held in the value itself, so the slots can be overwritten without
    // releasing anything.
    if (a.is_int() && b.is_int()) {
        *--ctx->op = ps_value::of_bool(ordered(how, a.integer(), b.integer()));
        return rip_status::ok;
    }
    std::string_view s, t;
    if (a.is_number() && b.is_number())
        result = is_integer(a) && is_integer(b) ? ordered(how, integer_of(a), integer_of(b))
                                                : ordered(how, ps_number_to_float(a), ps_number_to_float(b));
    else if (text_of(ctx, a, &s) && text_of(ctx, b, &t)) {
        constexpr size_t compared_in_one_unit = 64;
        // The comparison goes no further than the end of the shorter text. For 1000 and 130 bytes
        // the charge is 130 / 64 = 2 units.
        static_cast<void>(rip_spend(ctx, std::min(s.size(), t.size()) / compared_in_one_unit));
        result = ordered(how, s, t);
    } else
        return rip_status::typecheck;
    ps_pop(ctx, 2);
    *++ctx->op = ps_value::of_bool(result);
    return rip_status::ok;
}

// ----- combining

enum bit_operation { bit_and, bit_or, bit_xor };

static int64_t combined_bits(bit_operation how, int64_t x, int64_t y) {
    if (how == bit_and)
        return x & y;
    return how == bit_or ? x | y : x ^ y;
}

static rip_status op_bits(rip_context* ctx, ps_object* self) {
    const auto how = static_cast<bit_operation>(static_cast<ps_operator*>(self)->variant);
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    ps_value a = ctx->op[-1], b = *ctx->op;
    ps_value result;
    // The top operand decides between logic and arithmetic, and the other must match it. A boolean
    // beside a number is a typecheck in either order.
    if (b.is_bool()) {
        if (!a.is_bool())
            return rip_status::typecheck;
        // Booleans go through the same function as 1 and 0, so true xor true gives 1 ^ 1 = 0,
        // which is false.
        result = ps_value::of_bool(combined_bits(how, a.is_true(), b.is_true()) != 0);
    } else {
        if (!a.is_number() || !b.is_number())
            return rip_status::typecheck;
        int64_t x, y;
        if (!ps_get_int64(ctx, a, &x) || !ps_get_int64(ctx, b, &y))
            return rip_status::rangecheck;
        // Making the integer can fail, so it is done while both operands are still on the stack
        // for the error's handler.
        result = ps_make_int(ctx, combined_bits(how, x, y));
        if (result.is_error())
            return result.status();
    }
    ps_pop(ctx, 2);
    *++ctx->op = result;
    return rip_status::ok;
}

static rip_status op_not(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value a = *ctx->op;
    if (a.is_bool()) {
        *ctx->op = ps_value::of_bool(!a.is_true());
        return rip_status::ok;
    }
    if (!is_integer(a))
        return rip_status::typecheck;
    // All bits are inverted, so 5 becomes -6. The old operand is released only after the new
    // integer has been made.
    ps_value result = ps_make_int(ctx, ~integer_of(a));
    if (result.is_error())
        return result.status();
    ps_unref(ctx, a);
    *ctx->op = result;
    return rip_status::ok;
}

// The third column becomes the operator's variant, by which one function serves several names. The
// three names for a mark push the same object, so the stack doesn't tell which of them was used.
// The empty row ends the table.
const operator_row stack_operators[] = {
    {"pop", op_pop},
    {"exch", op_exch},
    {"dup", op_dup},
    {"index", op_index},
    {"roll", op_roll},
    {"clear", op_clear},
    {"count", op_count},
    {"counttomark", op_counttomark},
    {"cleartomark", psop_cleartomark},
    {"mark", psop_mark},
    {"[", psop_mark},
    {"<<", psop_mark},
    {"eq", op_equal, 0},
    {"ne", op_equal, 1},
    {"lt", op_order, order_lt},
    {"le", op_order, order_le},
    {"ge", op_order, order_ge},
    {"gt", op_order, order_gt},
    {"and", op_bits, bit_and},
    {"or", op_bits, bit_or},
    {"xor", op_bits, bit_xor},
    {"not", op_not},
    {},
};

} // namespace rip

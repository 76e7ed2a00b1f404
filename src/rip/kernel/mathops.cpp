// Arithmetic operators. Integers have 64 bits, or 32 while psll3_integer_compatibility asks for it; what goes beyond
// becomes a real.
#include "rip/kernel/exec.h"

#include "rip/kernel/angles.h"
#include "rip/kernel/numbers.h"

#include <cmath>

namespace rip {

// Implements the PostScript arithmetic operators directly on the operand stack, and lists them by
// name in the table at the end. An operator first checks its operands, computes, and then passes
// the result to replace, which swaps it in; addition and subtraction of plain integers take a
// shorter path. Failures return a status before the stack is changed, so the operands are still
// there for the error. Where 32-bit integers are asked for, a result that changes when cast to 32
// bits counts as not fitting, and several operators then answer with a real.
static bool fits(const rip_context* ctx, int64_t value) {
    return !ctx->params.psll3_integer_compatibility || value == static_cast<int32_t>(value);
}

// Puts the result in the place of n operands, which are numbers.
static rip_status replace(rip_context* ctx, int n, ps_value result) {
    // Making an integer can fail, and that has to be known before any operand is popped.
    if (result.is_error())
        return result.status();
    ps_pop(ctx, n - 1);
    // The last operand's slot is used again for the result, so its reference must be dropped by
    // hand before it is overwritten.
    ps_unref(ctx, *ctx->op);
    *ctx->op = result;
    return rip_status::ok;
}
static rip_status replace(rip_context* ctx, int n, float result) { return replace(ctx, n, ps_value::of_real(result)); }

// Single precision overflows easily: 1e30 times 1e30 is infinite as a float. That gives
// rangecheck, with the operands left in place.
static rip_status replace_finite(rip_context* ctx, int n, float result) {
    return std::isfinite(result) ? replace(ctx, n, result) : rip_status::rangecheck;
}

// Two numbers on top, else an error.
static rip_status two_numbers(rip_context* ctx) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    return ctx->op[0].is_number() && ctx->op[-1].is_number() ? rip_status::ok : rip_status::typecheck;
}

template<bool subtract> static rip_status op_add(rip_context* ctx, ps_object*) {
    // The value beneath the stack is no integer, so too few operands fall through.
    ps_value a = ctx->op[-1], b = ctx->op[0];
    if (a.is_int() && b.is_int()) [[likely]] {
        int64_t sum = subtract ? a.integer() - b.integer() : a.integer() + b.integer();
        if (fits(ctx, sum)) [[likely]] {
            ps_value result = ps_make_int(ctx, sum);
            // The stack pointer moves only after this check, so that a failure leaves both
            // operands where they were.
            if (result.is_error())
                return result.status();
            *--ctx->op = result;
            return rip_status::ok;
        }
    }
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    // This also takes integers that the short path refuses. They may lie near the ends of the
    // 64-bit range, so the sum is computed with an overflow check.
    if (is_integer(a) && is_integer(b)) {
        int64_t result;
        bool overflow = subtract ? __builtin_sub_overflow(integer_of(a), integer_of(b), &result)
                                 : __builtin_add_overflow(integer_of(a), integer_of(b), &result);
        if (!overflow && fits(ctx, result))
            return replace(ctx, 2, ps_make_int(ctx, result));
    }
    // Reached with a real operand or when the integer result is too large. With 32-bit integers,
    // 2147483647 1 add gives 2147483648, which doesn't fit and is computed again as a real.
    float x = ps_number_to_float(a), y = ps_number_to_float(b);
    return replace(ctx, 2, subtract ? x - y : x + y);
}

static rip_status op_mul(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    ps_value a = ctx->op[-1], b = ctx->op[0];
    int64_t result;
    // The order matters: the product is looked at only after the multiplication is known not to
    // have overflowed. With 32-bit integers, 65536 65536 mul gives 4294967296 and goes on to the
    // real product below.
    if (a.is_int() && b.is_int() && !__builtin_mul_overflow(a.integer(), b.integer(), &result) && fits(ctx, result))
        return replace(ctx, 2, ps_make_int(ctx, result));
    return replace_finite(ctx, 2, ps_number_to_float(a) * ps_number_to_float(b));
}

static rip_status op_div(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    float divisor = ps_number_to_float(*ctx->op);
    // Tested first, because an infinite quotient would otherwise be reported as rangecheck instead
    // of undefinedresult.
    if (divisor == 0)
        return rip_status::undefinedresult;
    // The quotient is a real even for two integers: 6 3 div leaves 2.0.
    return replace_finite(ctx, 2, ps_number_to_float(ctx->op[-1]) / divisor);
}

static rip_status op_idiv(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    int64_t a, b;
    if (!ps_get_int64(ctx, ctx->op[-1], &a) || !ps_get_int64(ctx, *ctx->op, &b))
        return rip_status::rangecheck;
    // Dividing the lowest integer by -1 has no result in its own range. INT64_MIN is tested before
    // -a is formed, since negating it would overflow. With 32-bit integers, -2147483648 -1 idiv is
    // refused in the same way.
    if (b == 0 || (b == -1 && (a == INT64_MIN || !fits(ctx, -a))))
        return rip_status::undefinedresult;
    return replace(ctx, 2, ps_make_int(ctx, a / b));
}

static rip_status op_mod(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    ps_value a = ctx->op[-1], b = ctx->op[0];
    if (is_integer(a) && is_integer(b)) {
        if (integer_of(b) == 0)
            return rip_status::undefinedresult;
        // A remainder by -1 is 0, and is not computed because INT64_MIN % -1 overflows in C++.
        // Otherwise the result takes the sign of the dividend: -5 3 mod gives -2.
        return replace(ctx, 2, ps_make_int(ctx, integer_of(b) == -1 ? 0 : integer_of(a) % integer_of(b)));
    }
    if (ps_number_to_float(b) == 0)
        return rip_status::undefinedresult;
    return replace(ctx, 2, std::fmod(ps_number_to_float(a), ps_number_to_float(b)));
}

static rip_status op_neg(rip_context* ctx, ps_object* self) {
    // One function serves both operators, and the variant from the table tells abs from neg.
    bool absolute = static_cast<ps_operator*>(self)->variant == 1;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value a = *ctx->op;
    if (a.is_real())
        return replace(ctx, 1, absolute ? std::fabs(a.real()) : -a.real());
    if (!a.is_number())
        return rip_status::typecheck;
    int64_t value = integer_of(a);
    // The operand is already the answer and keeps its slot and reference.
    if (absolute && value >= 0)
        return rip_status::ok;
    // The lowest integer has no positive counterpart, so the result becomes a real. The first test
    // also keeps -value from overflowing in the second.
    if (value == INT64_MIN || !fits(ctx, -value))
        return replace(ctx, 1, -static_cast<float>(value));
    return replace(ctx, 1, ps_make_int(ctx, -value));
}

// These values reach op_round as the variant of its rows in the table.
enum rounding_way { to_ceiling, to_truncated, to_floor, to_nearest };

static rip_status op_round(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // Integers are already whole and stay integers.
    if (!ctx->op->is_real())
        return ctx->op->is_number() ? rip_status::ok : rip_status::typecheck;
    double x = ctx->op->real();
    switch (static_cast<ps_operator*>(self)->variant) {
    case to_ceiling:
        x = std::ceil(x);
        break;
    case to_truncated:
        x = std::trunc(x);
        break;
    case to_floor:
        x = std::floor(x);
        break;
    default:
        // Halves go up: 2.5 becomes 3 and -2.5 becomes -2. The sum is formed in double, because in
        // float 0.49999997 + 0.5 would round to 1.
        x = std::floor(x + 0.5);
    }
    *ctx->op = ps_value::of_real(static_cast<float>(x));
    return rip_status::ok;
}

enum real_function { fn_log, fn_ln, fn_sqrt, fn_sin, fn_cos };

static rip_status op_function(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_number())
        return rip_status::typecheck;
    float x = ps_number_to_float(*ctx->op);
    switch (static_cast<ps_operator*>(self)->variant) {
    case fn_sin:
        return replace(ctx, 1, sin_deg(x));
    case fn_cos:
        return replace(ctx, 1, cos_deg(x));
    case fn_sqrt:
        // Zero is allowed here, but not for the logarithms below, which have no value there.
        return x < 0 ? rip_status::rangecheck : replace(ctx, 1, std::sqrt(x));
    case fn_ln:
        return x <= 0 ? rip_status::rangecheck : replace(ctx, 1, static_cast<float>(std::log(double{x})));
    default:
        return x <= 0 ? rip_status::rangecheck : replace(ctx, 1, static_cast<float>(std::log10(double{x})));
    }
}

static rip_status op_exp(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    float base = ps_number_to_float(ctx->op[-1]);
    if (ctx->op->is_int()) {
        int64_t n = ctx->op->integer();
        float power = 1, square = base;
        // Squares the base once for each bit of the exponent and multiplies in those whose bit is
        // set. For 2 5 exp, the bits 101 pick 2 and 16, which gives 32. The magnitude is taken in
        // unsigned arithmetic, where negating INT64_MIN is well defined.
        for (uint64_t left = n < 0 ? uint64_t{0} - static_cast<uint64_t>(n) : static_cast<uint64_t>(n); left;
             left >>= 1) {
            if (left & 1)
                power *= square;
            square *= square;
        }
        // A negative exponent gives the reciprocal: 2 -2 exp computes 4 and returns 0.25.
        return replace(ctx, 2, n < 0 ? 1 / power : power);
    }
    const float exponent = ps_number_to_float(*ctx->op);
    if (base < 0) // Only whole powers exist, such as 2.0.
        return exponent == std::trunc(exponent)
                   ? replace(ctx, 2, static_cast<float>(std::pow(double{base}, double{exponent})))
                   : rip_status::undefinedresult;
    // Handled apart, since the formula below would take the logarithm of zero.
    if (base == 0)
        return replace(ctx, 2, ps_value::of_int(0));
    return replace(ctx, 2, static_cast<float>(std::exp(std::log(double{base}) * exponent)));
}

// The c-th root.
static rip_status op_gamma(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    double base = ps_number_to_float(ctx->op[-1]), root = ps_number_to_float(*ctx->op);
    if (root == 0)
        return rip_status::undefinedresult;
    if (base == 0)
        return replace(ctx, 2, ps_value::of_int(0));
    // The root is taken of the magnitude, because a negative number has no real logarithm, and the
    // sign is put back afterwards: -8 3 gamma gives about -2.
    double value = std::exp(std::log(std::fabs(base)) / root);
    return replace(ctx, 2, static_cast<float>(base < 0 ? -value : value));
}

static rip_status op_atan(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    float num = ps_number_to_float(ctx->op[-1]), den = ps_number_to_float(*ctx->op);
    // The point at the origin has no direction, hence no angle.
    if (num == 0 && den == 0)
        return rip_status::undefinedresult;
    return replace(ctx, 2, atan2_deg(num, den, true));
}

static rip_status op_bitshift(rip_context* ctx, ps_object*) {
    if (rip_status error = two_numbers(ctx); failed(error))
        return error;
    int64_t value;
    // Both operands are known to be numbers here, but the shift must be an integer itself, while
    // the value only has to convert to one.
    if (!ctx->op->is_int())
        return rip_status::typecheck;
    if (!ps_get_int64(ctx, ctx->op[-1], &value))
        return rip_status::rangecheck;
    int64_t shift = ctx->op->integer();
    bool narrow = ctx->params.psll3_integer_compatibility;
    int64_t width = narrow ? 32 : 64;
    // The bits are held unsigned so that a right shift brings in zeros, not copies of the sign.
    // With 32-bit integers, -1 -1 bitshift gives 2147483647.
    uint64_t bits = narrow ? static_cast<uint32_t>(value) : static_cast<uint64_t>(value);
    // C++ leaves shifts by the full width or more undefined, so they are answered here with 0.
    if (shift >= width || shift <= -width)
        bits = 0;
    else
        bits = shift >= 0 ? bits << shift : bits >> -shift;
    // The top bit becomes the sign again: with 32-bit integers, 1 31 bitshift gives -2147483648.
    return replace(ctx, 2, ps_make_int(ctx, narrow ? static_cast<int32_t>(bits) : static_cast<int64_t>(bits)));
}

// The third column is the variant by which operators that share a function are told apart. It must
// agree with the enum or number which that function tests.
const operator_row math_operators[] = {
    {"add", op_add<false>},
    {"sub", op_add<true>},
    {"mul", op_mul},
    {"div", op_div},
    {"idiv", op_idiv},
    {"mod", op_mod},
    {"neg", op_neg, 0},
    {"abs", op_neg, 1},
    {"ceiling", op_round, to_ceiling},
    {"truncate", op_round, to_truncated},
    {"floor", op_round, to_floor},
    {"round", op_round, to_nearest},
    {"log", op_function, fn_log},
    {"ln", op_function, fn_ln},
    {"sqrt", op_function, fn_sqrt},
    {"sin", op_function, fn_sin},
    {"cos", op_function, fn_cos},
    {"exp", op_exp},
    {"gamma", op_gamma},
    {"atan", op_atan},
    {"bitshift", op_bitshift},
    {},
};

} // namespace rip

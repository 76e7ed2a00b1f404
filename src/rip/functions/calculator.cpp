/*
 * Compiles calculator functions of documents, and procedures of PostScript programs, into flat
 * lists of instructions that run on a stack of doubles. The compiler turns names into operation
 * codes, and `if` and `ifelse` into jumps that only lead forwards, so every run ends. Functions of
 * documents know just the operators, while procedures also have their names looked up in the
 * interpreter, may use arrays, and are tried once before they are handed out. An error such as an
 * unknown name becomes an instruction that fails when a run reaches it. The number of results can
 * be found from the same instructions without running them.
 */
#include "rip/functions/calculator.h"

#include "rip/kernel/angles.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// In the order of `rows`, then what the compiler adds.
enum class operation : uint32_t {
    abs,
    add,
    and_,
    atan,
    bitshift,
    ceiling,
    copy,
    cos,
    cvi,
    cvr,
    div,
    dup,
    eq,
    exch,
    exp,
    false_,
    floor,
    ge,
    gt,
    idiv,
    index,
    le,
    ln,
    log,
    lt,
    mod,
    mul,
    ne,
    neg,
    not_,
    or_,
    pop,
    roll,
    round,
    sin,
    sqrt,
    sub,
    true_,
    truncate,
    xor_,
    // The compiler and calculator_knows take this value as the end of what documents may use, so
    // an operator for documents has to go before it, here and in `rows`.
    aload, // these three: programs only
    get,
    length,
    push,   // value
    branch, // when false, to `target`
    jump,   // to `target`
    refuse, // with the error
};

// `operands` is the least height of the stack that evaluate() asks for before it calls run(). For
// `copy`, `index` and `roll` that covers only the counts on top; rearrange() checks the values
// beneath them.
struct operation_row {
    ps_value name;
    int8_t operands;
};
// clang-format off: in the order of the names
constexpr operation_row rows[] = {
    {"abs"_n, 1},    {"add"_n, 2},  {"and"_n, 2},      {"atan"_n, 2},  {"bitshift"_n, 2}, {"ceiling"_n, 1},
    {"copy"_n, 1},   {"cos"_n, 1},  {"cvi"_n, 1},      {"cvr"_n, 1},   {"div"_n, 2},      {"dup"_n, 1},
    {"eq"_n, 2},     {"exch"_n, 2}, {"exp"_n, 2},      {"false"_n, 0}, {"floor"_n, 1},    {"ge"_n, 2},
    {"gt"_n, 2},     {"idiv"_n, 2}, {"index"_n, 1},    {"le"_n, 2},    {"ln"_n, 1},       {"log"_n, 1},
    {"lt"_n, 2},     {"mod"_n, 2},  {"mul"_n, 2},      {"ne"_n, 2},    {"neg"_n, 1},      {"not"_n, 1},
    {"or"_n, 2},     {"pop"_n, 1},  {"roll"_n, 2},     {"round"_n, 1}, {"sin"_n, 1},      {"sqrt"_n, 1},
    {"sub"_n, 2},    {"true"_n, 0}, {"truncate"_n, 1}, {"xor"_n, 2},   {"aload"_n, 1},    {"get"_n, 2},
    {"length"_n, 1},
};
// clang-format on
static_assert(std::size(rows) == static_cast<size_t>(operation::push));

// Digests take instructions as bytes, so there must be no padding.
struct instruction {
    // The fields take 4, 4 and 8 bytes. Those that an operation doesn't use stay 0, so that equal
    // programs have equal bytes.
    operation code;
    uint32_t target = 0; // or the error
    double value = 0;
};
static_assert(sizeof(instruction) == sizeof(operation) + sizeof(uint32_t) + sizeof(double));

// Booleans are -1 and 0, so that `and`, `or`, `xor` and `not` need no types.
constexpr double as_bool(bool b) { return b ? -1 : 0; }
int64_t as_int(double v) {
    // Converting a double that int64_t can't hold is undefined, and the limit lies a little below
    // 2^63, which is about 9.22e18. Anything outside gives 0; fractions are cut off towards zero.
    constexpr double most = 9e18;
    return v > -most && v < most ? static_cast<int64_t>(v) : 0; // NaN: 0
}
// Infinity equals its own floor, so it has to be ruled out by itself.
bool is_whole(double v) { return std::isfinite(v) && v == std::floor(v); }

// The operator works on integers of 32 bits.
double shift_bits(double value, double places) {
    // Shifting 32 bits by 32 or more places is undefined. The comparison is negated so that NaN
    // ends here, too.
    if (!(std::abs(places) < 32))
        return 0;
    // The shift is done without a sign, so zeros come in from the left: -8 shifted by -1 gives
    // 2147483644. The result is then read as signed, and 1 shifted by 31 gives -2147483648.
    const auto bits = static_cast<uint32_t>(as_int(value));
    return static_cast<int32_t>(places >= 0 ? bits << as_int(places) : bits >> as_int(-places));
}

// Arrays are numbers, too: NaNs of a kind that no operation gives.
constexpr uint64_t array_tag = 0x7FFC'0000'0000'0000;
// The tag fills the upper 14 bits and the index goes below it: array 3 is 0x7FFC000000000003. The
// usual quiet NaN, 0x7FF8000000000000, lacks the last bit of the tag.
double array_value(size_t index) { return std::bit_cast<double>(array_tag | index); }
bool is_array_value(double v) { return std::bit_cast<uint64_t>(v) >> 50 == array_tag >> 50; }

class calculator_function final : public function {
public:
    static constexpr size_t room = 100;
    std::vector<instruction> code;
    // A value made by array_value is an index into this list, so its order must not change once
    // code refers to it.
    std::vector<std::vector<double>> arrays;
    // A program may leave more than it is asked for, and then its results are the topmost values. Those of a document's
    // function are the lowest ones.
    bool results_on_top = false;

    // The code doesn't hold the arrays, and functions with the same program must be the same.
    std::span<const std::byte> program() const override {
        return arrays.empty() ? std::as_bytes(std::span(code)) : std::span<const std::byte>();
    }

protected:
    // The inputs become the lowest values of the stack. Their number isn't checked here: both
    // functions that compile refuse a domain larger than `room`.
    rip_status evaluate(const float* in, float* out) const override {
        std::array<double, room> stack;
        std::copy_n(in, domain.size(), stack.begin());
        size_t n = domain.size();
        for (size_t at = 0; at < code.size(); ++at) {
            const instruction& i = code[at];
            switch (i.code) {
            case operation::push:
                if (n == room)
                    return rip_status::stackoverflow;
                stack[n++] = i.value;
                break;
            case operation::jump:
                at = i.target - 1;
                // The loop adds 1 before the next round, hence the target less 1. A target may be
                // the size of the code, which ends the run.
                break;
            case operation::refuse:
                return static_cast<rip_status>(i.target);
            case operation::branch:
                if (n == 0)
                    return rip_status::stackunderflow;
                --n;
                // A condition has to be one of the two values of as_bool, so a 1 that arithmetic
                // left gives a typecheck.
                if (stack[n] != 0 && stack[n] != -1)
                    return rip_status::typecheck;
                // On true the run just goes on, since the instructions of the first procedure come
                // right behind the branch.
                if (stack[n] == 0)
                    at = i.target - 1;
                break;
            case operation::aload:
            case operation::get:
            case operation::length:
                if (const rip_status status = read_array(i.code, stack.data(), n); failed(status))
                    return status;
                break;
            default:
                // run() and rearrange() rely on this check and take their operands without another
                // one.
                if (n < static_cast<size_t>(rows[static_cast<size_t>(i.code)].operands))
                    return rip_status::stackunderflow;
                if (rip_status status = run(i.code, stack.data(), n); failed(status))
                    return status;
            }
        }
        if (n < static_cast<size_t>(outputs))
            return rip_status::stackunderflow;
        const auto results = static_cast<size_t>(outputs);
        // With 5 values left and 2 outputs, these are the values 3 and 4 when the results are on
        // top, and otherwise 0 and 1.
        std::copy_n(&stack[results_on_top ? n - results : 0], results, out);
        return rip_status::ok;
    }

private:
    static rip_status run(operation code, double* stack, size_t& n);
    static rip_status rearrange(operation code, double* stack, size_t& n);
    rip_status read_array(operation code, double* stack, size_t& n) const;
};

rip_status calculator_function::read_array(operation code, double* stack, size_t& n) const {
    const size_t operands = code == operation::get ? 2 : 1;
    if (n < operands)
        return rip_status::stackunderflow;
    // This is the place of the array itself, below the index in the case of `get`. The result is
    // written over it.
    double& at = stack[n - operands];
    if (!is_array_value(at))
        return rip_status::typecheck;
    const std::vector<double>& array = arrays[std::bit_cast<uint64_t>(at) & 0xFFFFFFFF];
    if (code == operation::length) {
        at = static_cast<double>(array.size());
    } else if (code == operation::get) {
        const double index = stack[--n];
        // Negated, so that NaN is refused as well. A fraction is cut off below: index 1.5 reads
        // item 1.
        if (!(index >= 0 && index < static_cast<double>(array.size())))
            return rip_status::rangecheck;
        at = array[static_cast<size_t>(index)];
    } else {
        // The first item overwrites the array's place, but `aload` must leave the array on top, so
        // it is kept aside. With 5 values and an array of 3 items on top, the items go to places 4
        // to 6, the array to 7, and `n` becomes 8.
        const double self = at;
        if (n + array.size() > room)
            return rip_status::stackoverflow;
        std::copy(array.begin(), array.end(), &at);
        n += array.size();
        stack[n - 1] = self;
    }
    return rip_status::ok;
}

// Computes in place: `b` is the topmost value and `a` the one below, so that `sub` gives a - b.
// Operations with one operand overwrite the top and leave `n` alone, those with two go through
// `result`, and what isn't arithmetic falls to rearrange().
rip_status calculator_function::run(operation code, double* stack, size_t& n) {
    double* top = stack + n - 1; // the operand
    const double b = n > 0 ? *top : 0;
    double* const left = n > 1 ? top - 1 : top;
    const double a = *left;
    // One result in place of two operands.
    const auto result = [&](double v) {
        *left = v;
        --n;
        return rip_status::ok;
    };
    switch (code) {
    case operation::abs:
        *top = std::abs(b);
        break;
    case operation::add:
        return result(a + b);
    case operation::sub:
        return result(a - b);
    case operation::mul:
        return result(a * b);
    case operation::div:
        return b == 0 ? rip_status::undefinedresult : result(a / b);
    case operation::idiv:
        return b == 0 ? rip_status::undefinedresult : result(std::trunc(a / b));
    case operation::mod:
        if (!is_whole(a) || !is_whole(b))
            return rip_status::typecheck;
        // The remainder has the sign of the dividend: -5 and 3 give -2.
        return b == 0 ? rip_status::undefinedresult : result(std::fmod(a, b));
    case operation::neg:
        *top = -b;
        break;
    case operation::ceiling:
        *top = std::ceil(b);
        break;
    case operation::floor:
        *top = std::floor(b);
        break;
    // Halves go up, also below zero: 2.5 gives 3 and -2.5 gives -2. std::round would give -3.
    case operation::round:
        *top = std::floor(b + 0.5);
        break;
    case operation::truncate:
    case operation::cvi:
        *top = std::trunc(b);
        break;
    // All numbers are doubles already, so nothing is left to convert.
    case operation::cvr:
        break;
    case operation::sqrt:
        if (b < 0)
            return rip_status::rangecheck;
        *top = std::sqrt(b);
        break;
    case operation::ln:
    case operation::log:
        if (b <= 0)
            return rip_status::rangecheck;
        *top = code == operation::ln ? std::log(b) : std::log10(b);
        break;
    case operation::exp:
        // A power of a negative base has a real value only for whole exponents; std::pow would
        // give NaN for the others.
        return a < 0 && !is_whole(b) ? rip_status::undefinedresult : result(std::pow(a, b));
    case operation::sin:
        *top = sin_deg(static_cast<float>(b));
        break;
    case operation::cos:
        *top = cos_deg(static_cast<float>(b));
        break;
    case operation::atan:
        return result(atan2_deg(static_cast<float>(a), static_cast<float>(b), true));
    case operation::and_:
        return result(static_cast<double>(as_int(a) & as_int(b)));
    case operation::or_:
        return result(static_cast<double>(as_int(a) | as_int(b)));
    case operation::xor_:
        return result(static_cast<double>(as_int(a) ^ as_int(b)));
    case operation::not_:
        *top = static_cast<double>(~as_int(b));
        break;
    case operation::bitshift:
        return result(shift_bits(a, b));
    case operation::eq:
        return result(as_bool(a == b));
    case operation::ne:
        return result(as_bool(a != b));
    case operation::gt:
        return result(as_bool(a > b));
    case operation::ge:
        return result(as_bool(a >= b));
    case operation::lt:
        return result(as_bool(a < b));
    case operation::le:
        return result(as_bool(a <= b));
    default:
        return rearrange(code, stack, n);
    }
    return rip_status::ok;
}

// These are the operations that compute nothing.
rip_status calculator_function::rearrange(operation code, double* stack, size_t& n) {
    // `true` and `false` take no operands and may find the stack empty, so the values are read
    // only where they exist.
    const double b = n > 0 ? stack[n - 1] : 0;
    const double a = n > 1 ? stack[n - 2] : 0;
    switch (code) {
    case operation::true_:
    case operation::false_:
        if (n == room)
            return rip_status::stackoverflow;
        stack[n++] = as_bool(code == operation::true_);
        break;
    case operation::dup:
        if (n == room)
            return rip_status::stackoverflow;
        stack[n++] = b;
        break;
    case operation::exch:
        std::swap(stack[n - 2], stack[n - 1]);
        break;
    case operation::pop:
        --n;
        break;
    case operation::copy:
    case operation::index: {
        if (!is_whole(b))
            return rip_status::typecheck;
        if (b < 0)
            return rip_status::rangecheck;
        // This counts the values beneath the operand. With 3 of them, `3 copy` may take all, but
        // `3 index` is one too far, as index 0 is already the topmost.
        const size_t below = n - 1;
        if (b > static_cast<double>(below) || (code == operation::index && b == static_cast<double>(below)))
            return rip_status::stackunderflow;
        const auto count = static_cast<size_t>(b);
        if (code == operation::index) {
            stack[below] = stack[below - 1 - count];
            break;
        }
        if (below + count > room)
            return rip_status::stackoverflow;
        // The copies start at the place of the count and so overwrite it: a b 2 becomes a b a b,
        // and `n` goes from 3 to 4.
        std::copy_n(stack + below - count, count, stack + below);
        n = below + count;
        break;
    }
    case operation::roll: {
        if (!is_whole(a) || !is_whole(b))
            return rip_status::typecheck;
        if (a < 0)
            return rip_status::rangecheck;
        if (a > static_cast<double>(n - 2))
            return rip_status::stackunderflow;
        n -= 2;
        // A count of 0 leaves nothing to turn, and std::fmod by 0 would give NaN.
        if (const auto count = static_cast<size_t>(a); count > 0) {
            double up = std::fmod(b, a); // by how many places
            // std::fmod keeps the sign, so a turn downwards is made into one upwards. For a b c
            // with `3 -1 roll`, -1 becomes 2, the rotation starts at b, and the result is b c a.
            if (up < 0)
                up += a;
            std::rotate(stack + n - count, stack + n - static_cast<size_t>(up), stack + n);
        }
        break;
    }
    default:
        break;
    }
    return rip_status::ok;
}

// ----- compiling

constexpr size_t most_elements_read = 1 << 20;

// Appends instructions to the caller's list, going down into procedures by recursion. Without a
// context it compiles a document's function; with one, `arrays` must be set too.
struct compiler {
    std::vector<instruction>& code;
    // Only programs have these four: the functions of documents know nothing but their operators.
    rip_context* ctx = nullptr;
    std::vector<std::vector<double>>* arrays = nullptr;
    // `lasting` turns false once a name was looked up, as its meaning can change later. `computes`
    // turns false when something can't be expressed, and the code is then of no use to
    // procedure_compile.
    bool lasting = true, computes = true;
    // Procedures and arrays may hold each other many times over, so what is read is counted, not what is made.
    size_t elements_read = 0;

    // Returns false when the program is too large. Procedures wait in two slots for the `if`, `ifelse` or `exec` that
    // runs them.
    bool add(const ps_array& program, int depth) {
        // This also ends procedures that contain or call themselves.
        if (depth > deepest_procedure)
            return false;
        const ps_array* waiting[2] = {};
        for (ps_value v : program) {
            if (++elements_read > most_elements_read)
                return false;
            // `bind` puts operators in the place of their names. They are turned back into names,
            // so that one lookup in `rows` serves both.
            if (ctx && ps_is_operator(v))
                v = v.as<ps_operator>()->name.executable();
            if (ps_is_array(v) && v.object()->executable()) {
                waiting[waiting[0] ? 1 : 0] = v.as<ps_array>();
            } else if (v.is_name()) {
                const ps_value name = v.literal();
                if (name == "if"_n || name == "ifelse"_n) {
                    if (!branch(waiting[0], waiting[1], name == "ifelse"_n, depth))
                        return false;
                    waiting[0] = waiting[1] = nullptr;
                    continue;
                }
                // The procedure is compiled in place, as if its contents stood here. The slot is
                // emptied first, so that a later `if` doesn't take it again.
                if (ctx && name == "exec"_n && waiting[0] && !waiting[1]) {
                    if (!add(*std::exchange(waiting[0], nullptr), depth + 1))
                        return false;
                    continue;
                }
                const auto* row = std::ranges::find(rows, name, &operation_row::name);
                if (!ctx && row != std::end(rows) && row - rows >= static_cast<std::ptrdiff_t>(operation::aload))
                    row = std::end(rows);
                if (ctx && v.is_exec_name() && row == std::end(rows)) {
                    if (!add_meaning(name, depth))
                        return false;
                } else if (row == std::end(rows) || (ctx && !v.is_exec_name()))
                    refuse(rip_status::undefined);
                else
                    code.push_back({static_cast<operation>(row - rows)});
            } else if (v.is_bool()) {
                code.push_back({operation::push, 0, as_bool(v.is_true())});
            } else if (float number; ps_get_float(v, &number)) {
                // Integers don't go through the float, which holds all whole numbers only up to
                // 16777216.
                code.push_back({operation::push, 0, v.is_int() ? static_cast<double>(v.integer()) : number});
            } else if (ctx && ps_is_array(v)) {
                code.push_back({operation::push, 0, add_array(*v.as<ps_array>(), depth)});
            } else {
                refuse(rip_status::typecheck);
            }
        }
        return true;
    }

    // What a name stands for, in its place.
    bool add_meaning(ps_value name, int depth) {
        const ps_value meaning = ps_load(ctx, name);
        float number;
        lasting = false;
        // A procedure behind a name is compiled in place each time the name comes up, one level
        // deeper.
        if (ps_is_array(meaning) && meaning.object()->executable())
            return add(*meaning.as<ps_array>(), depth + 1);
        if (ps_is_array(meaning))
            code.push_back({operation::push, 0, add_array(*meaning.as<ps_array>(), depth)});
        else if (ps_get_float(meaning, &number))
            code.push_back({operation::push, 0, number});
        else
            refuse(rip_status::undefined);
        return true;
    }

    // Returns the value that stands for the array. Inner arrays are added before the one that
    // holds them: [1 [2 3]] puts {2, 3} at index 0 and {1, array 0} at index 1. The items are
    // gathered in a local vector because the recursion can make `arrays` move its contents.
    double add_array(const ps_array& array, int depth) {
        std::vector<double> items;
        for (const ps_value item : array) {
            float number = 0;
            if (++elements_read > most_elements_read) {
                computes = false;
                break;
            }
            if (ps_is_array(item) && !item.object()->executable() && depth < deepest_procedure)
                items.push_back(add_array(*item.as<ps_array>(), depth + 1));
            else if (ps_get_float(item, &number))
                items.push_back(number);
            else
                computes = false;
        }
        arrays->push_back(std::move(items));
        return array_value(arrays->size() - 1);
    }

    // The error comes up only when a run gets here, so in a document's function a bad operator in
    // a procedure that isn't chosen does no harm.
    void refuse(rip_status error) {
        computes = false;
        code.push_back({operation::refuse, static_cast<uint32_t>(error)});
    }
    uint32_t here() const { return static_cast<uint32_t>(code.size()); }

    // Compiles `if` or `ifelse`; the condition is on the stack by then. For `{1} {2} ifelse` at
    // the start of the code, 0 is the branch to 3, 1 pushes 1, 2 jumps to 4, and 3 pushes 2.
    bool branch(const ps_array* yes, const ps_array* no, bool has_else, int depth) {
        if (!yes || (has_else && !no)) {
            refuse(rip_status::stackunderflow);
            return true;
        }
        // Kept as an index, since a reference wouldn't outlast the growth of `code`.
        const size_t condition = code.size();
        code.push_back({operation::branch});
        if (!add(*yes, depth + 1))
            return false;
        if (has_else) {
            const size_t skip = code.size();
            code.push_back({operation::jump});
            code[condition].target = here();
            if (!add(*no, depth + 1))
                return false;
            code[skip].target = here();
        } else {
            code[condition].target = here();
        }
        return true;
    }
};

// What is known of the stack, whatever the inputs are, before an instruction runs.
struct stack_height {
    int64_t values = -1;           // Negative values stand for a place that is not reached, or an error.
    double top = NAN, below = NAN; // These are the two topmost values, where they are known.

    // Returns false when two paths meet with different heights.
    bool join(const stack_height& other) {
        // The first path to arrive brings its whole state along. The comparisons below then change
        // nothing, except that NaN, which differs from itself, is set to NaN again.
        if (values < 0)
            *this = other;
        if (top != other.top)
            top = NAN;
        if (below != other.below)
            below = NAN;
        return values == other.values;
    }

    // Gives the state behind one instruction. An empty result means failure, and results that
    // leave out the two values make them unknown.
    stack_height after(const instruction& i) const {
        switch (i.code) {
        case operation::push:
            // The old top is remembered as `below` because `roll` needs it: its count lies under
            // the number of places.
            return {values + 1, i.value, top};
        case operation::jump:
            return *this;
        case operation::branch:
            // With nothing on the stack this gives -1, which counts as an error like any other
            // negative height.
            return {values - 1};
        case operation::aload:
        case operation::get:
        case operation::length:
        case operation::refuse:
            return {};
        default:
            break;
        }
        const int operands = rows[static_cast<size_t>(i.code)].operands;
        if (values < operands)
            return {};
        switch (i.code) {
        case operation::dup:
            return {values + 1};
        case operation::exch:
            return {values};
        case operation::copy:
            // The new height depends on the count, so the count has to be known; NaN fails
            // is_whole. With 4 values and a 2 on top it is 4 - 1 + 2 = 5.
            return is_whole(top) && top >= 0 && top < values ? stack_height{values - 1 + as_int(top)} : stack_height{};
        case operation::index:
            // An unknown count passes, here and for `roll`, because comparisons with NaN are false
            // and the height doesn't depend on it. Only a count known to be wrong is an error.
            return top < 0 || top >= static_cast<double>(values - 1) ? stack_height{} : stack_height{values};
        case operation::roll:
            return below < 0 || below > static_cast<double>(values - 2) ? stack_height{} : stack_height{values - 2};
        case operation::pop:
            return {values - 1};
        default:
            return {values - operands + 1};
        }
    }
};

} // namespace

// Returns nothing if the program is too large, if two paths meet with different heights, or if a
// path fails, even one that no input would take. An empty program returns `inputs`.
std::optional<int64_t> calculator_result_count(const ps_array& program, int32_t inputs) {
    std::vector<instruction> code;
    if (!compiler{code}.add(program, 0))
        return std::nullopt;
    // Jumps only lead forwards, so one pass finds the height of the stack before each instruction, and behind the last.
    std::vector<stack_height> heights(code.size() + 1);
    heights[0].values = inputs;
    for (size_t at = 0; at < code.size(); ++at) {
        const instruction& i = code[at];
        if (heights[at].values < 0)
            continue; // No path leads here.
        const stack_height after = heights[at].after(i);
        // A jump leads only to its target, a branch to its target and to the next instruction, and
        // the rest only to the next one.
        if (after.values < 0 || (i.code != operation::jump && !heights[at + 1].join(after)) ||
            ((i.code == operation::jump || i.code == operation::branch) && !heights[i.target].join(after)))
            return std::nullopt;
    }
    return heights.back().values;
}

// `if` and `ifelse` are asked for by name because the compiler turns them into branches and they
// have no row.
bool calculator_knows(ps_value name) {
    const auto* end = rows + static_cast<size_t>(operation::aload);
    return name == "if"_n || name == "ifelse"_n || std::ranges::find(rows, end, name, &operation_row::name) != end;
}

rip_status calculator_compile(const ps_array& program, std::vector<float_range> domain, std::vector<float_range> range,
                              std::shared_ptr<const function>& result) {
    auto f = std::make_shared<calculator_function>();
    f->domain = std::move(domain);
    f->range = std::move(range);
    f->outputs = static_cast<int32_t>(f->range.size());
    // evaluate() copies the inputs to a stack of this size, so the check has to come before the
    // function is handed out. Unknown operators don't fail here but when the function runs.
    if (std::max(f->domain.size(), f->range.size()) > calculator_function::room || !compiler{f->code}.add(program, 0))
        return rip_status::limitcheck;
    result = std::move(f);
    return rip_status::ok;
}

// Returns null when the procedure is better run by the interpreter. The operands must be arrays,
// and the program finds them below its inputs. `lasting` is set only once compiling has succeeded.
std::shared_ptr<const function> procedure_compile(rip_context* ctx, const ps_array& program,
                                                  std::vector<float_range> domain, int32_t outputs,
                                                  std::span<const ps_value> operands, bool& lasting) {
    auto f = std::make_shared<calculator_function>();
    f->domain = std::move(domain);
    f->outputs = outputs;
    f->results_on_top = true;
    const size_t inputs = f->domain.size();
    if (inputs + operands.size() > calculator_function::room / 2)
        return nullptr;
    compiler compile{f->code, ctx, &f->arrays};
    if (!operands.empty()) {
        for (const ps_value operand : operands)
            f->code.push_back({operation::push, 0, compile.add_array(*operand.as<ps_array>(), 0)});
        // The inputs are on the stack first, so the arrays are pushed above them and then rolled
        // beneath. With an input x and arrays A and B, `3 2 roll` turns x A B into A B x.
        f->code.push_back({operation::push, 0, static_cast<double>(inputs + operands.size())});
        f->code.push_back({operation::push, 0, static_cast<double>(operands.size())});
        f->code.push_back({operation::roll});
    }
    if (!compile.add(program, 0) || !compile.computes)
        return nullptr;
    lasting = compile.lasting;
    // Programs that fail somewhere in the middle of what they are made for are left to the interpreter.
    std::vector<float> in, out(static_cast<size_t>(outputs));
    // The trial runs on the middle of each input's domain: 0.5 for a domain from 0 to 1.
    for (const float_range& r : f->domain)
        in.push_back((r.lo + r.hi) / 2);
    return failed((*f)(in.data(), out.data())) ? nullptr : f;
}

} // namespace rip

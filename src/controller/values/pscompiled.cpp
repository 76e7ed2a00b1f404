/*
 * Translates a stack program once into a flat list of register instructions, which then run for a
 * whole block of samples at a time. CPSCompiler walks through the program with a stack that holds
 * places of values instead of numbers, so pushing, exchanging and rolling cost nothing at run
 * time. Both sides of a branch are computed, masks tell which samples they count for, and select
 * picks the results. finish must follow the translation: it settles the outputs and packs the
 * registers. What the translation can't reproduce is refused, and compile returns null. run lays
 * the samples out in lanes, executes the list and reports failures for each sample.
 */
#include "controller/values/pscompiled.h"

#include "controller/values/psarithmetic.h"
#include "platform/vectorclones.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>

namespace DIZ {

// The first are the program's operators, with the numbers that they have there.
enum class CPSCompiledProgram::Op : uint8_t {
    load, // a constant
    add,  // This and the next two leave the sum or product as it is.
    sub,
    mul,
    div, // This and the next two fail where they divide by zero.
    idiv,
    mod,
    neg,
    abs,
    ceiling,
    floor,
    round,
    truncate,
    sqrt,
    sin,
    cos,
    atan, // fails for two zeros
    exp,
    ln,
    log,
    cvi,
    cvr,
    eq,
    ne,
    gt,
    ge,
    lt,
    le,
    and_,
    or_,
    xor_,
    not_, // of an integer
    bitshift,
    addReal, // This and the next two round to single precision.
    subReal,
    mulReal,
    mulWide, // of integers whose product a double can't hold
    both,    // of two booleans
    butNot,  // the first and not the second
    select,  // a or b, by the mask
    wrap,    // to 32 bits
    whole,   // fails for what isn't an integer
    isFalse, // a boolean
    skip,    // to instruction `out` when the mask is false for all samples
};

namespace {

using Op = CPSCompiledProgram::Op;
using Instruction = CPSCompiledProgram::Instruction;

// Operators are turned into instructions by a cast, which needs equal numbers in both lists. load
// takes the 0, so that add can be 1. An instruction without an operator of its own belongs behind
// bitshift.
static_assert(int(Op::add) == int(PSOperator::add) && int(Op::bitshift) == int(PSOperator::bitshift));

// 2^31 is the magnitude of the smallest 32-bit integer. It is the bound for integers of which
// nothing more is known.
constexpr double mostInteger = 2147483648.0;
// Integers up to here are the same in single precision.
constexpr double mostExact = 1 << 24;

// Samples for which an instruction doesn't count may hold anything.
int64_t toWide(double value) { return value > -9e18 && value < 9e18 ? int64_t(value) : 0; }

// Register r of sample k is registers[r * lanes + k], so the values that one instruction needs lie
// side by side. An operand below 0 is a constant, stored at its complement: -1 is constants[0], -2
// is constants[1].
template<uint32_t lanes> struct CBlock {
    double* registers;
    const double* constants;
    double* failed; // not 0 for samples whose program has failed

    double* at(int32_t index) const { return registers + size_t(index) * lanes; }

    template<class Function> [[gnu::always_inline]] void unary(const Instruction& i, Function function) const {
        double* out = at(i.out);
        const double* a = at(i.a);
#pragma GCC ivdep
        // out may be the same register as a, because assignRegisters gives away a register with
        // its last use. That does no harm, as each lane reads its operand before it writes.
        for (uint32_t k = 0; k < lanes; ++k)
            out[k] = function(a[k]);
    }
    template<class Function> [[gnu::always_inline]] void binary(const Instruction& i, Function function) const {
        double* out = at(i.out);
        // At most one operand may be a constant here, and CPSCompiler::binary sees to that. If
        // both were negative, at would be asked for a negative register.
        if (i.b < 0) {
            const double *a = at(i.a), b = constants[~i.b];
#pragma GCC ivdep
            for (uint32_t k = 0; k < lanes; ++k)
                out[k] = function(a[k], b);
        } else if (i.a < 0) {
            const double *b = at(i.b), a = constants[~i.a];
#pragma GCC ivdep
            for (uint32_t k = 0; k < lanes; ++k)
                out[k] = function(a, b[k]);
        } else {
            const double *a = at(i.a), *b = at(i.b);
#pragma GCC ivdep
            for (uint32_t k = 0; k < lanes; ++k)
                out[k] = function(a[k], b[k]);
        }
    }
    // The samples for which the instruction counts, and for which the condition holds, have failed.
    template<class Condition> [[gnu::always_inline]] void fail(const Instruction& i, Condition condition) const {
        // All lanes are computed, also those of samples that went elsewhere, so the mask decides
        // whose failure counts. In "dup 0 eq { pop 0 } { 1 exch div } ifelse" the sample 0 may
        // divide by zero together with its neighbours, but its mask is 0 there and it doesn't
        // fail. Unlike in binary, both operands may be constants.
        const double *a = i.a < 0 ? nullptr : at(i.a), *b = i.b < 0 ? nullptr : at(i.b),
                     *mask = i.mask < 0 ? nullptr : at(i.mask);
        for (uint32_t k = 0; k < lanes; ++k)
            if (condition(a ? a[k] : constants[~i.a], b ? b[k] : constants[~i.b]) && (!mask || mask[k] != 0))
                failed[k] = 1;
    }
    // Samples that have failed may have any number in a mask.
    bool isNone(int32_t mask) const {
        // Without the absolute values, a 1 of one sample and a leftover -1 of a failed one would
        // add up to 0, and the branch would be skipped for both. A NaN makes the sum unequal to 0,
        // so the branch just runs.
        const double* values = at(mask);
        double any = 0;
        for (uint32_t k = 0; k < lanes; ++k)
            any += std::fabs(values[k]);
        return any == 0;
    }
};

template<uint32_t lanes>
[[gnu::always_inline]] inline void runBlock(const CBlock<lanes>& block, std::span<const Instruction> code) {
    // next already points behind the instruction while it runs, so skip only has to overwrite it.
    // Targets lie ahead of their skip, so the loop ends.
    for (size_t next = 0; next < code.size();) {
        const Instruction& i = code[next++];
        switch (i.op) {
        case Op::load:
            std::fill_n(block.at(i.out), lanes, block.constants[~i.a]);
            break;
        case Op::add:
            block.binary(i, [](double a, double b) { return a + b; });
            break;
        case Op::sub:
            block.binary(i, [](double a, double b) { return a - b; });
            break;
        case Op::mul:
            // 0 times -5 is -0.0 in floating point, and adding 0.0 makes it 0.
            block.binary(i, [](double a, double b) { return a * b + 0.0; }); // An integer 0 has no sign.
            break;
        case Op::addReal:
            block.binary(i, [](double a, double b) { return double(float(a + b)); });
            break;
        case Op::subReal:
            block.binary(i, [](double a, double b) { return double(float(a - b)); });
            break;
        case Op::mulReal:
            block.binary(i, [](double a, double b) { return double(float(a * b)); });
            break;
        case Op::mulWide:
            // Two 32-bit factors can give up to 2^62, but a double is exact only up to 2^53.
            // Unsigned factors keep the overflow defined for lanes that hold anything. Example:
            // 65536 times 65537 is 4295032832, which wraps to 65536.
            block.binary(i, [](double a, double b) {
                return psarithmetic::wrap(int64_t(uint64_t(toWide(a)) * uint64_t(toWide(b))));
            });
            break;
        case Op::wrap:
            block.unary(i, [](double a) { return psarithmetic::wrap(toWide(a)); });
            break;
        case Op::div:
            // A constant divisor needs no check, since compileArithmetic has turned away those
            // that are 0. The test is made in single precision, like the division: 1e-50 isn't 0
            // as a double, but it is as a float.
            if (i.b >= 0)
                block.fail(i, [](double, double b) { return float(b) == 0; });
            block.binary(i, [](double a, double b) { return double(float(a) / float(b)); });
            break;
        case Op::idiv:
            // The check must come before the result is written, because the result may go to the
            // register of an operand or of the mask. The same holds for the other instructions
            // that can fail.
            block.fail(i, [](double, double b) { return b == 0; });
            block.binary(i, [](double a, double b) {
                // An integer division by zero could stop the process, unlike one of floating-point
                // numbers. So lanes that have failed or don't count get 0.
                const int64_t by = toWide(b);
                return psarithmetic::wrap(by ? toWide(a) / by : 0);
            });
            break;
        case Op::mod:
            block.fail(i, [](double, double b) { return b == 0; });
            block.binary(i, [](double a, double b) {
                const int64_t by = toWide(b);
                return psarithmetic::wrap(by ? toWide(a) % by : 0);
            });
            break;
        case Op::neg:
            block.unary(i, [](double a) { return -a; });
            break;
        case Op::abs:
            block.unary(i, [](double a) { return std::fabs(a); });
            break;
        case Op::ceiling:
            block.unary(i, [](double a) { return double(std::ceil(float(a))); });
            break;
        case Op::floor:
            block.unary(i, [](double a) { return double(std::floor(float(a))); });
            break;
        case Op::round:
            block.unary(i, [](double a) { return double(std::round(float(a))); });
            break;
        case Op::truncate:
            block.unary(i, [](double a) { return double(std::trunc(float(a))); });
            break;
        case Op::sqrt:
            block.unary(i, [](double a) { return double(std::sqrt(float(a))); });
            break;
        case Op::sin:
            block.unary(i, [](double a) { return double(std::sin(psarithmetic::angle(a))); });
            break;
        case Op::cos:
            block.unary(i, [](double a) { return double(std::cos(psarithmetic::angle(a))); });
            break;
        case Op::atan:
            block.fail(i, [](double a, double b) { return float(a) == 0 && float(b) == 0; });
            block.binary(i, [](double a, double b) { return double(psarithmetic::arcTangent(float(a), float(b))); });
            break;
        case Op::exp:
            block.binary(i, [](double a, double b) { return double(std::pow(float(a), float(b))); });
            break;
        case Op::ln:
            block.unary(i, [](double a) { return double(psarithmetic::naturalLogarithm(float(a))); });
            break;
        case Op::log:
            block.unary(i, [](double a) { return double(psarithmetic::commonLogarithm(float(a))); });
            break;
        case Op::cvi:
            block.unary(i, [](double a) { return double(psarithmetic::clampToInteger(a)); });
            break;
        case Op::whole:
            // popInteger puts this before integer operators: 7.0 passes as 7, and 7.5 fails.
            // Failed lanes get 0, so that later instructions find an ordinary integer, and -0.0
            // loses its sign.
            block.fail(i, [](double a, double) { return !psarithmetic::isWhole(a); });
            block.unary(i, [](double a) { return psarithmetic::isWhole(a) ? a + 0.0 : 0; });
            break;
        case Op::cvr:
            block.unary(i, [](double a) { return double(float(a)); });
            break;
        case Op::eq:
            // Comparisons give 1 or 0, which serve as booleans, as masks and as bits alike.
            block.binary(i, [](double a, double b) { return a == b ? 1.0 : 0.0; });
            break;
        case Op::ne:
            block.binary(i, [](double a, double b) { return a == b ? 0.0 : 1.0; });
            break;
        case Op::gt:
            block.binary(i, [](double a, double b) { return a > b ? 1.0 : 0.0; });
            break;
        case Op::ge:
            block.binary(i, [](double a, double b) { return a >= b ? 1.0 : 0.0; });
            break;
        case Op::lt:
            block.binary(i, [](double a, double b) { return a < b ? 1.0 : 0.0; });
            break;
        case Op::le:
            block.binary(i, [](double a, double b) { return a <= b ? 1.0 : 0.0; });
            break;
        case Op::and_:
            // Booleans come here too: for 1 and 0 the bit operations give the logical results.
            block.binary(i, [](double a, double b) { return double(toWide(a) & toWide(b)); });
            break;
        case Op::or_:
            block.binary(i, [](double a, double b) { return double(toWide(a) | toWide(b)); });
            break;
        case Op::xor_:
            block.binary(i, [](double a, double b) { return double(toWide(a) ^ toWide(b)); });
            break;
        case Op::not_:
            block.unary(i, [](double a) { return double(~toWide(a)); });
            break;
        case Op::bitshift:
            block.binary(i, [](double a, double b) {
                return double(psarithmetic::shift(int32_t(toWide(a)), int32_t(toWide(b))));
            });
            break;
        case Op::both:
            block.binary(i, [](double a, double b) { return a != 0 && b != 0 ? 1.0 : 0.0; });
            break;
        case Op::butNot:
            block.binary(i, [](double a, double b) { return a != 0 && b == 0 ? 1.0 : 0.0; });
            break;
        case Op::isFalse:
            block.unary(i, [](double a) { return 1 - a; });
            break;
        case Op::select: {
            // Both values must be in registers here, since select has no form for constants. As
            // elsewhere, out may be one of the registers that are read.
            const double* mask = block.at(i.mask);
            double* out = block.at(i.out);
            const double *a = block.at(i.a), *b = block.at(i.b);
#pragma GCC ivdep
            for (uint32_t k = 0; k < lanes; ++k)
                out[k] = mask[k] != 0 ? a[k] : b[k];
            break;
        }
        case Op::skip:
            // Here out is an index into the code. If only one sample needs the branch, it runs for
            // all.
            if (block.isNone(i.mask))
                next = size_t(i.out);
            break;
        }
    }
}

void runOne(const CBlock<1>& block, std::span<const Instruction> code) { runBlock(block, code); }
// runBlock is always inlined, so its loops become part of this function and are compiled under the
// attributes that stand here.
VEXA_VECTOR_CLONES void runMany(const CBlock<CPSCompiledProgram::blockSize>& block, std::span<const Instruction> code) {
    runBlock(block, code);
}

} // namespace

// Runs the program once with places of values instead of numbers, and writes down the instructions
// that would compute them. The constructor translates, and finish has to be called once after it.
// If either throws, the result is half filled and must be thrown away.
class CPSCompiler {
public:
    // Throws CRefusal for what must be interpreted.
    struct CRefusal {};
    // What comes next always fails. If it stands in one branch, just the samples that go there have failed.
    struct CFailure : CRefusal {};

    CPSCompiler(const CPSProgram& program, uint32_t inputs, CPSCompiledProgram& result)
        : m_result(result), m_left(psarithmetic::mostRunsOfElement * size_t(program.end() - program.begin())) {
        // The inputs take the first registers in order, the last one on top of the stack. runLanes
        // writes the samples there, and assignRegisters leaves them in place.
        for (uint32_t i = 0; i < inputs; ++i)
            m_stack.push_back({Kind::real, int32_t(m_registers++)});
        m_result.m_inputs = inputs;
        m_ends = compile(program.begin(), program.end());
    }

    void finish(uint32_t outputs) {
        m_stack.clear();
        // The first variant with enough results gives the base, and each later one replaces the
        // values for the samples of its mask. Only the topmost values count, so with two outputs
        // the stacks x 0.3 0.4 and 0 1 fit together.
        for (const Variant& variant : m_ends) {
            const std::vector<Value>& stack = variant.stack;
            m_mask = variant.mask;
            if (stack.size() < outputs) {
                // If there is just one variant, too few results mean that all samples fail, and
                // such a program is left to the interpreter.
                require(m_ends.size() > 1);
                failSamples();
                continue;
            }
            const std::vector<Value> results(stack.end() - outputs, stack.end());
            for (uint32_t i = 0; i < outputs; ++i) {
                require(results[i].kind != Kind::procedure);
                if (m_stack.size() < outputs)
                    m_stack.push_back({results[i].kind, inRegister(results[i])});
                else
                    m_stack[i].place = select(variant.mask, results[i], m_stack[i]);
            }
        }
        // This refuses the program if no variant had enough results, or if all samples failed on
        // the way.
        require(m_stack.size() == outputs);
        for (const Value& value : m_stack)
            m_result.m_results.push_back(value.place);
        assignRegisters();
    }

private:
    // `number` is an integer for some samples, and a real for others.
    enum class Kind : uint8_t { integer, real, number, boolean, procedure };
    // What is known of a stack element during translation. Its register is written by one
    // instruction only, so dup and exch can share the place instead of copying a number.
    struct Value {
        Kind kind;
        int32_t place = 0; // a register, or a constant if it is negative
        double most = 0;   // No integer has a larger magnitude.
        const CPSValue* body = nullptr;
        const CPSValue* end = nullptr;

        // This relies on the order of Kind: integer, real and number come before the others.
        bool isNumber() const { return kind <= Kind::number; }
        bool mayBeInteger() const { return kind == Kind::integer || kind == Kind::number; }
    };
    // Samples that part at a branch usually come together at its end. Where they leave stacks of different heights, the
    // rest is compiled for each, and counts for the samples of its mask. No sample belongs to two variants.
    struct Variant {
        std::vector<Value> stack;
        // A register that isn't 0 for the samples that count, or -1 if all do. It can't be
        // mistaken for a constant, because known conditions make no masks.
        int32_t mask;
    };
    using Variants = std::vector<Variant>;

    static void require(bool condition) {
        if (!condition)
            throw CRefusal();
    }

    void push(const Value& value) {
        require(m_stack.size() < psarithmetic::largestStack);
        m_stack.push_back(value);
    }
    // Too few operands are a sure failure, not a refusal: in a branch only the samples that go
    // there fail, and the rest of the program can still be compiled.
    void needOperands(size_t count) const {
        if (m_stack.size() < count)
            throw CFailure();
    }
    Value pop() {
        needOperands(1);
        const Value value = m_stack.back();
        m_stack.pop_back();
        return value;
    }
    Value popNumber() {
        const Value value = pop();
        require(value.isNumber());
        return value;
    }
    // The element must stand in the program as a number.
    int32_t popConstant() {
        // Counts of copy, index and roll rearrange the stack during translation, so they can't
        // depend on a sample.
        const Value value = popNumber();
        require(value.place < 0);
        const double number = valueOf(value);
        require(psarithmetic::isWhole(number));
        return int32_t(number);
    }
    Value popInteger() {
        // Whether a real is whole is known only for each sample at run time, so an instruction
        // checks it.
        Value value = popNumber();
        if (value.kind != Kind::integer)
            value.place = emit(Op::whole, inRegister(value));
        return {Kind::integer, value.place, mostInteger};
    }

    // The complement of the index is negative even for index 0, which tells constants from
    // registers.
    int32_t constant(double value) {
        m_result.m_constants.push_back(value);
        return ~int32_t(m_result.m_constants.size() - 1);
    }
    // Each instruction gets a new register, and assignRegisters makes them few later. The current
    // mask is noted so that failures count for the right samples.
    int32_t emit(Op op, int32_t a, int32_t b = 0) {
        m_result.m_code.push_back({op, m_registers, a, b, m_mask});
        return m_registers++;
    }
    int32_t inRegister(const Value& value) { return value.place < 0 ? emit(Op::load, value.place) : value.place; }
    // Instructions take one constant at most, so "1 4 div" loads the 1 into a register and divides
    // that by the constant 4.
    int32_t binary(Op op, const Value& a, const Value& b) {
        return emit(op, a.place < 0 && b.place < 0 ? inRegister(a) : a.place, b.place);
    }

    Variants compile(const CPSValue* next, const CPSValue* end) {
        while (next != end) {
            // Every element that is translated uses up some of the allowance, also when a
            // procedure is met again. So a procedure that calls itself ends in a refusal.
            require(m_left-- != 0);
            const CPSValue& element = *next++;
            switch (element.kind) {
            case CPSValue::op:
                if (const auto op = PSOperator(int(element.number));
                    op != PSOperator::if_ && op != PSOperator::ifelse) {
                    compile(op);
                } else {
                    // For ifelse the second procedure lies on top and must be popped first. Unless
                    // exactly one variant comes back, the rest of the program is translated in
                    // compileRest, for each of them or, if all samples have failed, for none.
                    Variants parts = compileBranches(op == PSOperator::ifelse ? std::optional(pop()) : std::nullopt);
                    if (parts.size() != 1)
                        return next == end ? std::move(parts) : compileRest(parts, next, end);
                    m_stack = std::move(parts[0].stack);
                    m_mask = parts[0].mask;
                }
                break;
            case CPSValue::integer:
                push({Kind::integer, constant(element.number), std::fabs(element.number)});
                break;
            case CPSValue::real:
                push({Kind::real, constant(element.number)});
                break;
            case CPSValue::boolean:
                push({Kind::boolean, constant(element.number)});
                break;
            case CPSValue::procedure:
                // Only the borders of the body are noted, and its elements are stepped over. They
                // are translated when if or ifelse takes the procedure.
                push({Kind::procedure, 0, 0, next, next + element.length});
                next += element.length;
                break;
            default:
                throw CRefusal();
            }
        }
        return {{std::move(m_stack), m_mask}};
    }
    Variants compileRest(Variants& parts, const CPSValue* next, const CPSValue* end) {
        Variants all;
        // The allowance is for the whole program. Five branches in a row that each part in two
        // need 2 + 4 + 8 + 16 + 32 = 62 of the 64, and a sixth is refused.
        require(m_restsLeft >= parts.size()); // Each part may part again.
        m_restsLeft -= parts.size();
        for (Variant& part : parts) {
            m_stack = std::move(part.stack);
            m_mask = part.mask;
            for (Variant& variant : compilePart(next, end))
                add(all, variant);
        }
        return all;
    }
    // Compiles what is only for the samples of the mask. There is no variant if all of them fail.
    Variants compilePart(const CPSValue* next, const CPSValue* end) {
        // The failure may come from deep inside, where m_mask was already narrowed, so the mask is
        // restored before the samples are marked. Just CFailure is caught: any other refusal ends
        // the translation. m_stack isn't restored, since callers set it anew.
        const int32_t mask = m_mask;
        try {
            return compile(next, end);
        } catch (const CFailure&) {
            m_mask = mask;
            failSamples();
            return {};
        }
    }
    // 1 idiv 0 marks exactly the samples of m_mask, with no need for an instruction of its own.
    void failSamples() { emit(Op::idiv, inRegister({Kind::integer, constant(1)}), constant(0)); }
    void add(Variants& all, Variant& variant) {
        // Variants of equal height become one again, which keeps their number and the code small.
        const auto same =
            std::ranges::find_if(all, [&](const Variant& other) { return other.stack.size() == variant.stack.size(); });
        if (same == all.end()) {
            all.push_back(std::move(variant));
            return;
        }
        // Samples of the new variant take its values, and the others keep theirs.
        for (size_t i = 0; i < same->stack.size(); ++i)
            same->stack[i] = join(variant.mask, variant.stack[i], same->stack[i]);
        // No sample is in both masks, so their sum is again 1 or 0.
        same->mask = emit(Op::add, same->mask, variant.mask);
    }

    // The operators are sorted into groups by their order in PSOperator. if and ifelse don't get
    // here, as they are handled where the elements are read.
    void compile(PSOperator op) {
        if (op < PSOperator::sqrt)
            compileArithmetic(op);
        else if (op < PSOperator::eq)
            compileRealFunction(op);
        else if (op < PSOperator::pop)
            compileLogic(op);
        else
            compileStackOperator(op);
    }

    void compileArithmetic(PSOperator op) {
        require(op >= PSOperator::add); // Callers can make operators of any number.
        if (op <= PSOperator::mul)
            return compileSum(op);
        if (op == PSOperator::div) {
            // The top of the stack is the second operand, so b must be popped before a.
            const Value b = popNumber(), a = popNumber();
            if (b.place < 0 && float(valueOf(b)) == 0)
                throw CFailure();
            return push({Kind::real, binary(Op::div, a, b)});
        }
        if (op <= PSOperator::mod) {
            const Value b = popInteger(), a = popInteger();
            return push({Kind::integer, binary(Op(op), a, b), mostInteger});
        }
        const Value a = popNumber();
        if (a.kind == Kind::integer && op >= PSOperator::ceiling)
            return push(a);
        // The functions below work in single precision. A value that is an integer for some
        // samples passes them unchanged only up to 2^24.
        require(a.kind != Kind::number || a.most <= mostExact);
        // Negating -2147483648 gives 2147483648, which wrap turns back into -2147483648. A real is
        // rounded to single precision after neg and abs, while the others round on their own.
        int32_t place = emit(Op(op), inRegister(a));
        if (a.kind == Kind::integer)
            place = emit(Op::wrap, place);
        else if (op < PSOperator::ceiling)
            place = emit(Op::cvr, place);
        push({a.kind, place, a.most});
    }

    void compileSum(PSOperator op) {
        const Value b = popNumber(), a = popNumber();
        const bool isProduct = op == PSOperator::mul;
        if (!a.mayBeInteger() || !b.mayBeInteger())
            return push({Kind::real, binary(realOf(op), a, b)});
        // This bound decides how much care an integer result needs. Constants 1000 and 2000 give
        // at most 2000000, so a plain mul is enough. Two unknown integers may add up to 2^32,
        // which a double still holds exactly, so wrapping afterwards is enough. Only products need
        // mulWide.
        const double most = isProduct ? a.most * b.most : a.most + b.most;
        if (a.kind == Kind::number || b.kind == Kind::number) {
            // Integers of this size come out the same if they are taken for reals.
            require(most <= mostExact);
            return push({Kind::number, binary(realOf(op), a, b), most});
        }
        if (most < mostInteger)
            return push({Kind::integer, binary(Op(op), a, b), most});
        if (isProduct)
            return push({Kind::integer, binary(Op::mulWide, a, b), mostInteger});
        push({Kind::integer, emit(Op::wrap, binary(Op(op), a, b)), mostInteger});
    }
    // addReal, subReal and mulReal must stand in the order of add, sub and mul.
    static Op realOf(PSOperator op) { return Op(int(Op::addReal) + int(op) - int(PSOperator::add)); }

    void compileRealFunction(PSOperator op) {
        if (op == PSOperator::atan || op == PSOperator::exp) {
            const Value b = popNumber(), a = popNumber();
            return push({Kind::real, binary(Op(op), a, b)});
        }
        const int32_t result = emit(Op(op), inRegister(popNumber()));
        push(op == PSOperator::cvi ? Value{Kind::integer, result, mostInteger} : Value{Kind::real, result});
    }

    void compileLogic(PSOperator op) {
        switch (op) {
        case PSOperator::eq:
        case PSOperator::ne: {
            const Value b = pop(), a = pop();
            require(a.isNumber() ? b.isNumber() : a.kind == Kind::boolean && b.kind == Kind::boolean);
            return push(compared(op, a, b));
        }
        case PSOperator::gt:
        case PSOperator::ge:
        case PSOperator::lt:
        case PSOperator::le: {
            const Value b = popNumber(), a = popNumber();
            return push(compared(op, a, b));
        }
        case PSOperator::and_:
        case PSOperator::or_:
        case PSOperator::xor_: {
            const Value b = pop(), a = pop();
            require(a.kind == b.kind && (a.kind == Kind::integer || a.kind == Kind::boolean));
            // Folding known booleans keeps a later condition known, so that just one branch has to
            // be translated.
            if (a.kind == Kind::boolean && a.place < 0 && b.place < 0) {
                const bool x = valueOf(a) != 0, y = valueOf(b) != 0;
                const bool either = op == PSOperator::or_ ? x || y : x != y;
                return push({Kind::boolean, constant(op == PSOperator::and_ ? x && y : either)});
            }
            return push({a.kind, binary(Op(op), a, b), mostInteger});
        }
        case PSOperator::not_: {
            const Value a = pop();
            require(a.kind == Kind::integer || a.kind == Kind::boolean);
            return push({a.kind, emit(a.kind == Kind::boolean ? Op::isFalse : Op::not_, inRegister(a)), mostInteger});
        }
        case PSOperator::bitshift: {
            const Value places = popInteger(), value = popInteger();
            return push({Kind::integer, binary(Op::bitshift, value, places), mostInteger});
        }
        case PSOperator::true_:
        case PSOperator::false_:
            return push({Kind::boolean, constant(op == PSOperator::true_)});
        default:
            throw CRefusal();
        }
    }

    // What is known beforehand decides which branches are compiled.
    double valueOf(const Value& value) const { return m_result.m_constants[size_t(~value.place)]; }
    // Two constants are compared right away, and the result is a constant again.
    Value compared(PSOperator op, const Value& a, const Value& b) {
        if (a.place >= 0 || b.place >= 0)
            return {Kind::boolean, binary(Op(op), a, b)};
        const double x = valueOf(a), y = valueOf(b);
        // The entries follow the operators from eq to le: for le the index is 5, which is x <= y.
        const bool results[] = {x == y, x != y, x > y, x >= y, x < y, x <= y};
        return {Kind::boolean, constant(results[int(op) - int(PSOperator::eq)])};
    }

    // Translates if, or ifelse when otherwise has a value, and returns the stacks that can be left
    // behind. Usually that is one stack with selected values.
    Variants compileBranches(const std::optional<Value>& otherwise) {
        const Value procedure = pop(), condition = pop();
        require(condition.kind == Kind::boolean && procedure.kind == Kind::procedure &&
                (!otherwise || otherwise->kind == Kind::procedure));
        // With a known condition the other branch isn't even looked at, so what it contains can't
        // cause a refusal. No skip or mask is needed.
        if (condition.place < 0) {
            if (valueOf(condition) != 0)
                return compile(procedure.body, procedure.end);
            return otherwise ? compile(otherwise->body, otherwise->end) : Variants{{std::move(m_stack), m_mask}};
        }
        const int32_t truth = condition.place, outer = m_mask;
        // Inside another branch, truth may be anything for samples that aren't there, so the outer
        // mask must be taken into account. At the top level, inverting is enough.
        const auto makeFalseMask = [&] {
            m_mask = outer < 0 ? emit(Op::isFalse, truth) : emit(Op::butNot, outer, truth);
        };
        // Both branches start from the same stack, and the first one uses m_stack up.
        std::vector<Value> before = m_stack;
        m_mask = outer < 0 ? truth : emit(Op::both, truth, outer);
        Variants first = compileBranch(procedure), second;
        m_stack = std::move(before);
        m_mask = outer;
        if (otherwise) {
            makeFalseMask();
            second = compileBranch(*otherwise);
        } else {
            // Without an else, the other samples keep the stack as it is. They need a mask of
            // their own only if the heights differ; otherwise truth is enough to join the two.
            if (first.size() > 1 || (first.size() == 1 && first[0].stack.size() != m_stack.size()))
                makeFalseMask();
            second.push_back({std::move(m_stack), m_mask});
        }
        m_mask = outer;
        if (first.empty() || second.empty()) { // The other samples have failed, and nothing counts for them.
            Variants& rest = first.empty() ? second : first;
            if (rest.size() == 1)
                rest[0].mask = outer;
            return std::move(rest);
        }
        std::vector<Value>&a = first[0].stack, &b = second[0].stack;
        // A deep stack that many branches turn around would make more code than it is worth.
        require(b.size() <= m_joinsLeft);
        m_joinsLeft -= b.size();
        if (first.size() == 1 && second.size() == 1 && a.size() == b.size()) {
            // The usual case: both sides have one stack of equal height, and after the join all
            // samples of the outer mask go on together.
            for (size_t i = 0; i < b.size(); ++i)
                b[i] = join(truth, a[i], b[i]);
            return {{std::move(b), outer}};
        }
        // The heights differ, so variants are joined only where another has the same height.
        for (Variant& variant : second)
            add(first, variant);
        return first;
    }
    // Instructions are skipped that count for none of the samples. But the masks of variants count outside the branch,
    // too, so those that it makes must be right.
    Variants compileBranch(const Value& procedure) {
        const size_t start = m_result.m_code.size();
        const int32_t mask = m_mask;
        // The target isn't known until the branch is translated, so it is filled in below.
        m_result.m_code.push_back({Op::skip, 0, 0, 0, mask});
        Variants parts = compilePart(procedure.body, procedure.end);
        // If the branch were skipped, masks made in it would keep what their registers held
        // before, and later code would trust that. The target start + 1 lets the skip do nothing.
        const bool hasMasks = parts.size() > 1 || (parts.size() == 1 && parts[0].mask != mask);
        m_result.m_code[start].out = int32_t(hasMasks ? start + 1 : m_result.m_code.size());
        return parts;
    }
    Value join(int32_t truth, const Value& a, const Value& b) {
        // Which procedure runs must be known now, so both sides must have left the same one.
        if (a.kind == Kind::procedure || b.kind == Kind::procedure) {
            require(a.kind == b.kind && a.body == b.body);
            return a;
        }
        // Neither side changed this element, so it needs no instruction.
        if (a.place == b.place && a.kind == b.kind)
            return a;
        require(a.kind == b.kind || (a.isNumber() && b.isNumber()));
        // Equal constants stay a constant, which can still serve as a count or a condition.
        if (a.kind == b.kind && a.place < 0 && b.place < 0 && valueOf(a) == valueOf(b))
            return a;
        // If one side leaves the integer 1 and the other a real, the kind is number. The larger
        // bound holds for both, as reals have 0.
        return {a.kind == b.kind ? a.kind : Kind::number, select(truth, a, b), std::max(a.most, b.most)};
    }
    // The mask is the one that picks, not m_mask as in emit. Constants are loaded first.
    int32_t select(int32_t mask, const Value& a, const Value& b) {
        const int32_t first = inRegister(a), second = inRegister(b);
        m_result.m_code.push_back({Op::select, m_registers, first, second, mask});
        return m_registers++;
    }

    // These operators make no instructions: they just rearrange the places on the stack.
    void compileStackOperator(PSOperator op) {
        switch (op) {
        case PSOperator::pop:
            pop();
            return;
        case PSOperator::exch:
            needOperands(2);
            std::swap(m_stack.back(), m_stack[m_stack.size() - 2]);
            return;
        case PSOperator::dup:
            needOperands(1);
            return push(Value(m_stack.back()));
        case PSOperator::copy: {
            require(!m_stack.empty() && m_stack.back().kind == Kind::integer);
            const int32_t count = popConstant();
            require(count >= 0);
            needOperands(size_t(count));
            // The stack grows with each push, so the same expression moves on by one. With 1 2 and
            // count 2 it takes index 0, then index 3 - 2 = 1, and leaves 1 2 1 2.
            for (int32_t i = 0; i < count; ++i)
                push(Value(m_stack[m_stack.size() - size_t(count)]));
            return;
        }
        case PSOperator::index: {
            const int32_t depth = popConstant();
            require(depth >= 0);
            needOperands(size_t(depth) + 1);
            return push(Value(m_stack[m_stack.size() - 1 - size_t(depth)]));
        }
        case PSOperator::roll: {
            int64_t places = popConstant();
            const int32_t count = popConstant();
            require(count >= 0);
            needOperands(size_t(count));
            // Without this return, the remainder below would divide by zero.
            if (count == 0)
                return;
            // The result is between 0 and count - 1, also for negative places. For "1 2 3 3 -1
            // roll" it is (-1 + 3) % 3 = 2, and rotating by the upper two gives 2 3 1.
            places = (places % count + count) % count;
            std::rotate(m_stack.end() - count, m_stack.end() - places, m_stack.end());
            return;
        }
        default:
            throw CRefusal();
        }
    }

    // So far each instruction has a register of its own. Few are in use at a time, and those should stay in the
    // processor's cache.
    void assignRegisters() {
        // A first pass finds the last use of each register, and a second one hands out registers
        // again as soon as they are free. This works in one sweep because each register is written
        // once and skips only go forward.
        std::vector<Instruction>& code = m_result.m_code;
        std::vector<size_t> lastUse(size_t(m_registers), 0);
        // Hands each register that an instruction reads to use, by reference, so that the second
        // pass can rename it. b is left at 0 in instructions with one operand and must not count
        // as register 0.
        const auto forOperands = [](Instruction& i, auto&& use) {
            if (i.mask >= 0)
                use(i.mask);
            if (i.op == Op::skip || i.op == Op::load)
                return;
            if (i.a >= 0)
                use(i.a);
            if (i.b >= 0 && isBinary(i.op))
                use(i.b);
        };
        for (size_t at = 0; at < code.size(); ++at)
            forOperands(code[at], [&](int32_t& place) { lastUse[size_t(place)] = at; });
        // Results are read after the last instruction, so their registers must not be given away.
        for (const int32_t place : m_result.m_results)
            lastUse[size_t(place)] = code.size();
        std::vector<int32_t> assigned(size_t(m_registers), -1), free;
        int32_t count = int32_t(m_result.m_inputs);
        for (int32_t i = 0; i < count; ++i)
            assigned[size_t(i)] = i;
        for (size_t at = 0; at < code.size(); ++at) {
            Instruction& i = code[at];
            forOperands(i, [&](int32_t& place) {
                const auto old = size_t(place);
                place = assigned[old];
                if (lastUse[old] == at) {
                    // In "dup mul" both operands are the same register. Freeing it twice would
                    // give it to two values at once.
                    lastUse[old] = SIZE_MAX; // It may be the other operand, too.
                    free.push_back(place);
                }
            });
            // The out of a skip is an index into the code. It stays right, since no instruction is
            // added or removed here.
            if (i.op == Op::skip)
                continue;
            const auto old = size_t(i.out);
            // A new register is made only if none is free. The operands were released above, so
            // the result often takes the place of one of them, and the one freed last is taken
            // first.
            if (free.empty())
                free.push_back(count++);
            i.out = assigned[old] = free.back();
            free.pop_back();
            // A result can be read at instruction 1 at the earliest, so 0 means that it isn't read
            // at all.
            if (lastUse[old] == 0) // Nobody uses the result.
                free.push_back(i.out);
        }
        for (int32_t& place : m_result.m_results)
            place = assigned[size_t(place)];
        m_result.m_registers = uint32_t(count);
    }
    // This depends on the order of Op: an instruction added between eq and select counts as having
    // two operands.
    static bool isBinary(Op op) {
        return (op >= Op::add && op <= Op::mod) || op == Op::atan || op == Op::exp ||
               (op >= Op::eq && op <= Op::select && op != Op::not_);
    }

    CPSCompiledProgram& m_result;
    size_t m_left; // This many elements may still run.
    // Allowances for the whole program, against code that grows without measure: 262144 stack
    // elements to be joined, and 64 variants to be continued.
    size_t m_joinsLeft = 1 << 18, m_restsLeft = 64;
    std::vector<Value> m_stack;
    int32_t m_registers = 0;
    // -1 stands for all samples, which is the case outside of branches.
    int32_t m_mask = -1;
    Variants m_ends;
};

// Returns null if the program must be interpreted. That includes programs that fail for all
// samples, since CFailure is a CRefusal, too.
std::unique_ptr<const CPSCompiledProgram> CPSCompiledProgram::compile(const CPSProgram& program, uint32_t inputs,
                                                                      uint32_t outputs) {
    auto result = std::make_unique<CPSCompiledProgram>();
    try {
        CPSCompiler(program, inputs, *result).finish(outputs);
        const auto count = [&](Op op) { return uint64_t(std::ranges::count(result->m_code, op, &Instruction::op)); };
        constexpr uint64_t workOfSine = 11, workOfArc = 4; // Processors have no vectors of these.
        // A rough measure of the work for a sample. A program of 20 elements with one sine has 10
        // + 11 = 21. The counts come from the finished code, so they include both sides of
        // branches.
        result->m_work =
            program.size() / 2 + workOfSine * (count(Op::sin) + count(Op::cos)) + workOfArc * count(Op::atan);
        return result;
    } catch (const CPSCompiler::CRefusal&) {
        return nullptr;
    }
}

template<uint32_t lanes, class Run>
static void runLanes(uint32_t count, uint32_t inputs, std::span<const int32_t> results, double* registers,
                     const double* constants, const float* in, float* out, bool* failed, Run run) {
    // Expects 1 to lanes samples. Their failures are collected as doubles, like the masks, and
    // turned into flags at the end.
    double failures[lanes] = {};
    for (uint32_t k = 0; k < lanes; ++k) {
        // Lanes without a sample repeat the last one: with 5 samples, lanes 5 and up hold sample
        // 4. So they can't keep a branch from being skipped that no real sample needs.
        const float* sample = in + size_t(std::min(k, count - 1)) * inputs;
        for (uint32_t i = 0; i < inputs; ++i)
            registers[i * lanes + k] = sample[i];
    }
    run(CBlock<lanes>{registers, constants, failures});
    // Only lanes with a sample of their own are written out. Failed samples get outputs, too, so
    // callers must look at failed.
    for (uint32_t k = 0; k < count; ++k) {
        for (const int32_t place : results)
            *out++ = float(registers[size_t(place) * lanes + k]);
        failed[k] = failures[k] != 0;
    }
}

void CPSCompiledProgram::run(uint32_t count, const float* inputs, float* outputs, bool* failed) const {
    // Up to three samples run one by one with registers on the stack, which saves the allocation
    // and the work for a whole block. Programs with more than 256 registers take the other path.
    constexpr uint32_t few = 3, room = 256;
    if (count <= few && m_registers <= room) {
        std::array<double, room> registers;
        // A skipped branch doesn't write its registers, though later instructions may read them,
        // so they start with a number.
        std::fill_n(registers.begin(), m_registers, 0.0);
        for (uint32_t i = 0; i < count; ++i, inputs += m_inputs, outputs += m_results.size())
            runLanes<1>(1, m_inputs, m_results, registers.data(), m_constants.data(), inputs, outputs, failed + i,
                        [this](const CBlock<1>& block) { runOne(block, m_code); });
        return;
    }
    // This path runs a single block, so count must not exceed blockSize. The vector sets all
    // registers to 0.
    std::vector<double> registers(size_t(m_registers) * blockSize);
    runLanes<blockSize>(count, m_inputs, m_results, registers.data(), m_constants.data(), inputs, outputs, failed,
                        [this](const CBlock<blockSize>& block) { runMany(block, m_code); });
}

} // namespace DIZ

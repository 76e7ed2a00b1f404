/*
 * Interprets calculator programs on a stack of operands. A program is one flat array, in which the
 * body of a procedure follows its element and is skipped by its length. The main loop takes
 * elements from the innermost frame, pushes operands and hands operators to one of four groups; a
 * conditional adds a frame that the loop then works off. Procedures on the stack point into the
 * program, so its elements must stay in place while it runs. Wrong operands end the run by an
 * error.
 */
#include "controller/values/pscalculator.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "controller/values/psarithmetic.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace DIZ {

namespace {

// The index is the number of the operator, so the order must match PSOperator. Entry 0 stands for
// no operator.
constexpr const char* operatorNames[psOperatorCount + 1] = {
    "",      "add",      "sub",  "mul",    "div", "idiv", "mod", "neg",  "abs",   "ceiling", "floor",
    "round", "truncate", "sqrt", "sin",    "cos", "atan", "exp", "ln",   "log",   "cvi",     "cvr",
    "eq",    "ne",       "gt",   "ge",     "lt",  "le",   "and", "or",   "xor",   "not",     "bitshift",
    "true",  "false",    "if",   "ifelse", "pop", "exch", "dup", "copy", "index", "roll"};

[[noreturn, gnu::cold]] void throwOperatorError(PSOperator op) {
    throwError(errGeneral, "Error <" + CEDLString(getPSOperatorName(op)) + ">");
}

[[noreturn, gnu::cold]] void throwAccessError() {
    throwError(errGeneral, "Accessing element that is not in the stack");
}

// Results have single precision, like the numbers of the files that functions were written for.
CPSValue toReal(float value) { return double(value); }
// Integers wrap around at 32 bits: 2147483647 + 1 gives -2147483648.
CPSValue toInteger(int64_t value) { return psarithmetic::wrap(value); }

double readNumber(const CPSValue& value) {
    if (!value.isNumber())
        throwError(errPDFObjectType);
    return value.number;
}

// Two integers give an integer. One real operand is enough to make the result real.
CPSValue calculate(PSOperator op, const CPSValue& a, const CPSValue& b) {
    const double x = readNumber(a), y = readNumber(b);
    const bool integers = a.kind == CPSValue::integer && b.kind == CPSValue::integer;
    // Integers are multiplied in 64 bits, because a product can have up to 62 bits and a double
    // holds just 53 exactly. A sum of two 32-bit integers fits a double, so the lines below need
    // no such care.
    if (op == PSOperator::mul)
        return integers ? toInteger(int64_t(x) * int64_t(y)) : toReal(float(x * y));
    const double sum = op == PSOperator::add ? x + y : x - y;
    return integers ? toInteger(int64_t(sum)) : toReal(float(sum));
}

// This serves the operators that leave integers alone.
template<class Function> CPSValue roundReal(const CPSValue& value, Function round) {
    if (value.kind == CPSValue::integer)
        return value;
    if (value.kind != CPSValue::real)
        throwError(errGeneral, "Operand is not a number");
    // The operand is narrowed before it is rounded, so the rounding sees single precision as well.
    return toReal(round(float(value.number)));
}

// Integers and reals compare by value, so 1 equals 1.0. Operands of different sorts, such as a
// number and a boolean, are an error and not just unequal.
bool areEqual(PSOperator op, const CPSValue& a, const CPSValue& b) {
    if (a.isNumber())
        return a.number == readNumber(b);
    if (a.kind == CPSValue::boolean && b.kind == CPSValue::boolean)
        return a.number == b.number;
    if (a.kind == CPSValue::string && b.kind == CPSValue::string)
        return *a.text == *b.text;
    throwError(errGeneral,
               op == PSOperator::eq ? "Operand types are not compatible" : "Operand types are incompatible");
}

bool compare(PSOperator op, const CPSValue& a, const CPSValue& b) {
    double x = 0, y = 0;
    if (a.isNumber()) {
        x = a.number;
        y = readNumber(b);
    } else if (a.kind == CPSValue::string && b.kind == CPSValue::string) {
        // Only the sign counts here: y stays 0, so "x > y" means that the first string comes later
        // in byte order.
        x = std::strcmp(a.text->c_str(), b.text->c_str());
    } else if (op == PSOperator::gt) {
        throwError(errGeneral, "Incompatible operand types");
    } else {
        throwOperatorError(op);
    }
    switch (op) {
    case PSOperator::gt:
        return x > y;
    case PSOperator::ge:
        return x >= y;
    case PSOperator::lt:
        return x < y;
    default:
        return x <= y;
    }
}

// Both operands must be of the same kind. Integers are combined bit by bit, so 6 and 3 give 2 for
// "and" and 5 for "xor". Booleans go the same way as 0 and 1.
CPSValue combine(PSOperator op, const CPSValue& a, const CPSValue& b) {
    if (a.kind != b.kind || (a.kind != CPSValue::integer && a.kind != CPSValue::boolean))
        throwOperatorError(op);
    const auto x = int32_t(a.number), y = int32_t(b.number);
    int32_t result = x ^ y;
    if (op == PSOperator::and_)
        result = x & y;
    else if (op == PSOperator::or_)
        result = x | y;
    return a.kind == CPSValue::boolean ? CPSValue(result != 0) : CPSValue(result);
}

// Reads the number in a string operand, which is 0 when there is none.
double numberOf(const CPSValue& value, const char* message) {
    if (value.kind == CPSValue::string)
        return dizStrtod(value.text->c_str(), nullptr);
    if (!value.isNumber())
        throwError(errGeneral, message);
    return value.number;
}

} // namespace

const char* getPSOperatorName(PSOperator op) { return operatorNames[int(op)]; }

// For an unknown name op is still set, to a number past the last operator, so callers must look at
// the result first. The search skips entry 0, so an empty name isn't found.
bool findPSOperator(std::string_view name, PSOperator& op) {
    const auto* at = std::find(operatorNames + 1, std::end(operatorNames), name);
    op = PSOperator(at - operatorNames);
    return at != std::end(operatorNames);
}

void CPSProgram::addString(const CEDLString& text) {
    CPSValue value;
    value.kind = CPSValue::string;
    // The element keeps a pointer to the text, so m_strings must not move its strings when it
    // grows.
    value.text = &m_strings.emplace_back(text);
    m_elements.push_back(value);
}

void CPSProgram::beginProcedure() {
    // An index is kept and not a pointer, as the array may move while the body is added.
    m_open.push_back(m_elements.size());
    m_elements.emplace_back().kind = CPSValue::procedure;
}

// Each call needs an earlier beginProcedure that is still open. The length counts nested elements
// too: "{ 1 { 2 } }" is stored as four elements, with length 3 for the outer procedure and 1 for
// the inner one.
void CPSProgram::endProcedure() {
    m_elements[m_open.back()].length = uint32_t(m_elements.size() - m_open.back() - 1);
    m_open.pop_back();
}

// Depth 0 is the top. The reference must not be used after the stack has changed.
CPSValue& CPSExecStack::at(int64_t depth) {
    if (m_values.empty())
        throwError(errGeneral, "Stack is empty");
    if (depth < 0 || depth >= int64_t(m_values.size()))
        throwAccessError();
    return m_values[m_values.size() - 1 - size_t(depth)];
}

void CPSExecStack::push(const CPSValue& value) {
    if (m_values.size() >= psarithmetic::largestStack)
        throwError(errGeneral, "Stack is full");
    m_values.push_back(value);
}

CPSValue CPSExecStack::pop() {
    const CPSValue value = top();
    m_values.pop_back();
    return value;
}

void CPSExecStack::copy(int64_t count) {
    // This is checked first, so that too large a count fails before anything is pushed.
    if (count > int64_t(m_values.size()))
        throwError(errGeneral, "Stack is empty");
    // The depth stays the same because each push moves the operands down by one: with count 2, "a
    // b" becomes "a b a" and then "a b a b". A copy is passed, so push doesn't get a reference
    // into the storage that it may move.
    for (int64_t i = 0; i < count; ++i)
        push(CPSValue(at(count - 1)));
}

void CPSExecStack::roll(int64_t count, int64_t places) {
    if (count < 0 || count > int64_t(m_values.size()))
        throwAccessError();
    if (count == 0)
        return;
    // A count of 0 has to be gone by now, as it can't be a divisor. The remainder may be negative
    // and is then made positive: for count 3, places -1 becomes 2.
    places %= count;
    if (places < 0)
        places += count;
    // The last operands come to the front of the group: "a b c" rolled by 1 gives "c a b", and by
    // -1 "b c a".
    std::rotate(m_values.end() - count, m_values.end() - places, m_values.end());
}

// The body of a procedure lies behind the element.
static CEDLString textOf(const CPSValue& element) {
    switch (element.kind) {
    case CPSValue::op:
        return CEDLString(getPSOperatorName(PSOperator(int(element.number)))) + ' ';
    case CPSValue::boolean:
        return element.number != 0 ? "true " : "false ";
    case CPSValue::string:
        return '(' + *element.text + ") ";
    case CPSValue::procedure: {
        CEDLString text = "{ ";
        // The recursive call writes nested bodies, so the step passes over them. The element must
        // be the one in the program: behind a copy on the stack there is no body.
        for (const CPSValue* item = &element + 1; item <= &element + element.length; item += 1 + item->length)
            text += textOf(*item);
        return text + "} ";
    }
    case CPSValue::null:
        return "null ";
    default:
        char digits[32];
        return CEDLString(digits, std::to_chars(digits, std::end(digits), element.number).ptr) + ' ';
    }
}

// The stack isn't cleared here, so what the caller has pushed serves as input, and the results are
// left on it.
void CPSObjectExec::run(const CPSProgram& program) {
    m_frames.assign(1, {program.begin(), program.end()});
    // The budget is for the whole run and not for each element: a program of 20 elements may take
    // 200 steps, and step 201 fails.
    size_t left = psarithmetic::mostRunsOfElement * size_t(program.end() - program.begin());
    while (!m_frames.empty()) {
        Frame& frame = m_frames.back();
        if (frame.next == frame.end) {
            m_frames.pop_back();
            continue;
        }
        if (left-- == 0)
            throwError(errGeneral, "The program doesn't end");
        // The frame moves on before the element is executed, because an operator may add a frame
        // and thereby move the others. After execOperator the reference is not used again.
        const CPSValue& element = *frame.next++;
        if (m_trace)
            m_trace(textOf(element));
        if (element.kind == CPSValue::op) {
            execOperator(PSOperator(int(element.number)));
            continue;
        }
        m_stack.push(element);
        // Meeting a procedure doesn't run it. The copy on the stack learns where its body lies,
        // and the frame skips the body, nested procedures included.
        if (element.kind == CPSValue::procedure) {
            m_stack.top().body = frame.next;
            frame.next += element.length;
        }
    }
}

// This just adds a frame. The loop in run works it off next and then goes on behind the operator
// that called, so nested conditionals don't deepen the C++ call stack.
void CPSObjectExec::callProcedure(const CPSValue& procedure) {
    if (procedure.kind != CPSValue::procedure)
        throwError(errBadArguments);
    m_frames.push_back({procedure.body, procedure.body + procedure.length});
}

double CPSObjectExec::popNumber() { return readNumber(m_stack.pop()); }

// Whole reals, as floor and its like leave them, count as integers: so other readers of PDF files have it.
int32_t CPSObjectExec::popInteger() {
    const CPSValue value = m_stack.pop();
    // So 7.0 is accepted and 7.5 is not. isWhole also limits the size, so the conversion below
    // stays in range.
    if (value.kind != CPSValue::integer && (value.kind != CPSValue::real || !psarithmetic::isWhole(value.number)))
        throwError(errPDFObjectType);
    return int32_t(value.number);
}

bool CPSObjectExec::popBoolean() {
    const CPSValue value = m_stack.pop();
    if (value.kind != CPSValue::boolean)
        throwError(errPDFObjectType);
    return value.number != 0;
}

// The operators are numbered by their groups.
void CPSObjectExec::execOperator(PSOperator op) {
    // These tests rely on the order of the enumerators. A new operator has to be placed within its
    // group, and at the same position in operatorNames.
    if (op < PSOperator::sqrt)
        execArithmetic(op);
    else if (op < PSOperator::eq)
        execRealFunction(op);
    else if (op < PSOperator::pop)
        execLogic(op);
    else
        execStackOperator(op);
}

void CPSObjectExec::execArithmetic(PSOperator op) {
    switch (op) {
    case PSOperator::add:
    case PSOperator::sub:
    case PSOperator::mul: {
        // The second operand is on top and is popped first. The result then replaces the first
        // one: "5 3 sub" leaves 2.
        const CPSValue b = m_stack.pop();
        m_stack.top() = calculate(op, m_stack.top(), b);
        return;
    }
    case PSOperator::div: {
        // The declarations run from left to right, so the divisor comes off the stack first. The
        // result is real even for integers: "7 2 div" gives 3.5.
        const auto b = float(popNumber()), a = float(popNumber());
        if (b == 0)
            throwOperatorError(op);
        return m_stack.push(toReal(a / b));
    }
    case PSOperator::idiv: {
        // With 64 bits, -2147483648 divided by -1 wraps back to -2147483648; in 32 bits the
        // division would overflow. Quotients are cut towards zero: "-7 2 idiv" gives -3.
        const int64_t b = popInteger(), a = popInteger();
        if (b == 0)
            throwOperatorError(op);
        return m_stack.push(toInteger(a / b));
    }
    case PSOperator::mod: {
        const int64_t b = popInteger(), a = popInteger();
        if (b == 0)
            throwError(errGeneral, "Mod by 0 is not allowed");
        // The remainder has the sign of the dividend: "-5 3 mod" gives -2.
        return m_stack.push(toInteger(a % b));
    }
    case PSOperator::neg:
    case PSOperator::abs: {
        CPSValue& a = m_stack.top();
        // Negation is done in 64 bits as well, since -2147483648 has no positive counterpart in
        // 32. It wraps to itself. roundReal rejects operands that aren't numbers.
        if (a.kind == CPSValue::integer)
            a = toInteger(op == PSOperator::neg ? -int64_t(a.number) : std::abs(int64_t(a.number)));
        else
            a = roundReal(a, [op](float x) { return op == PSOperator::neg ? -x : std::fabs(x); });
        return;
    }
    case PSOperator::ceiling:
        m_stack.top() = roundReal(m_stack.top(), [](float x) { return std::ceil(x); });
        return;
    case PSOperator::floor:
        m_stack.top() = roundReal(m_stack.top(), [](float x) { return std::floor(x); });
        return;
    case PSOperator::round: // Halves are rounded away from zero.
        m_stack.top() = roundReal(m_stack.top(), [](float x) { return std::round(x); });
        return;
    case PSOperator::truncate:
        m_stack.top() = roundReal(m_stack.top(), [](float x) { return std::trunc(x); });
        return;
    default:
        throwError(errGeneral, "Unsupported operator");
    }
}

void CPSObjectExec::execRealFunction(PSOperator op) {
    switch (op) {
    case PSOperator::sqrt:
        return m_stack.push(toReal(std::sqrt(float(popNumber()))));
    case PSOperator::sin:
        return m_stack.push(toReal(std::sin(psarithmetic::angle(popNumber()))));
    case PSOperator::cos:
        return m_stack.push(toReal(std::cos(psarithmetic::angle(popNumber()))));
    case PSOperator::atan: {
        // The denominator is on top. The result is in degrees and not negative: "-1 0 atan" gives
        // about 270 and not -90.
        const auto den = float(popNumber()), num = float(popNumber());
        if (num == 0 && den == 0)
            throwOperatorError(op);
        return m_stack.push(toReal(psarithmetic::arcTangent(num, den)));
    }
    case PSOperator::exp: {
        // The exponent is on top: "2 10 exp" gives 1024.
        const auto exponent = float(popNumber()), base = float(popNumber());
        return m_stack.push(toReal(std::pow(base, exponent)));
    }
    case PSOperator::ln:
        return m_stack.push(toReal(psarithmetic::naturalLogarithm(float(popNumber()))));
    case PSOperator::log:
        return m_stack.push(toReal(psarithmetic::commonLogarithm(float(popNumber()))));
    case PSOperator::cvi:
        // Fractions are cut off and large values limited: -3.7 gives -3, and 3e9 gives 2147483647.
        // NaN becomes 0.
        return m_stack.push(psarithmetic::clampToInteger(numberOf(m_stack.pop(), "Operand is not a number or string")));
    case PSOperator::cvr:
        return m_stack.push(toReal(float(numberOf(m_stack.pop(), "Operand is neither a number or string"))));
    default:
        throwError(errGeneral, "Unsupported operator");
    }
}

void CPSObjectExec::execLogic(PSOperator op) {
    switch (op) {
    case PSOperator::eq:
    case PSOperator::ne: {
        const CPSValue b = m_stack.pop(), a = m_stack.pop();
        // For ne the right side is false, which inverts the answer.
        return m_stack.push(areEqual(op, a, b) == (op == PSOperator::eq));
    }
    case PSOperator::gt:
    case PSOperator::ge:
    case PSOperator::lt:
    case PSOperator::le: {
        const CPSValue b = m_stack.pop(), a = m_stack.pop();
        return m_stack.push(compare(op, a, b));
    }
    case PSOperator::and_:
    case PSOperator::or_:
    case PSOperator::xor_: {
        const CPSValue b = m_stack.pop(), a = m_stack.pop();
        return m_stack.push(combine(op, a, b));
    }
    case PSOperator::not_: {
        const CPSValue a = m_stack.pop();
        if (a.kind == CPSValue::boolean)
            return m_stack.push(a.number == 0);
        if (a.kind != CPSValue::integer)
            throwOperatorError(op);
        // Integers have all their bits inverted: 5 gives -6.
        return m_stack.push(~int32_t(a.number));
    }
    case PSOperator::bitshift: {
        // The number of places is on top. Positive ones shift left, so "1 3 bitshift" gives 8.
        // Negative ones shift right and fill with zeros, even for a negative value: "-1 -28
        // bitshift" gives 15.
        const int32_t places = popInteger(), value = popInteger();
        return m_stack.push(psarithmetic::shift(value, places));
    }
    case PSOperator::true_:
        return m_stack.push(true);
    case PSOperator::false_:
        return m_stack.push(false);
    case PSOperator::if_: {
        // The procedure lies above the condition, so it has to be popped first.
        const CPSValue procedure = m_stack.pop();
        if (popBoolean())
            callProcedure(procedure);
        return;
    }
    case PSOperator::ifelse: {
        // The procedure for false was pushed last and so comes off first.
        const CPSValue otherwise = m_stack.pop(), procedure = m_stack.pop();
        return callProcedure(popBoolean() ? procedure : otherwise);
    }
    default:
        throwError(errGeneral, "Unsupported operator");
    }
}

void CPSObjectExec::execStackOperator(PSOperator op) {
    switch (op) {
    case PSOperator::pop:
        m_stack.pop();
        return;
    case PSOperator::exch:
        // With a single operand, at throws before anything is swapped.
        std::swap(m_stack.top(), m_stack.at(1));
        return;
    case PSOperator::dup:
        return m_stack.push(CPSValue(m_stack.top()));
    case PSOperator::copy: {
        const CPSValue count = m_stack.pop();
        // The count must be an integer by kind. Unlike popInteger, this doesn't take a whole real
        // such as 2.0.
        if (count.kind != CPSValue::integer)
            throwError(errGeneral, "Unsupported operand type");
        if (count.number < 0)
            throwOperatorError(op);
        return m_stack.copy(int64_t(count.number));
    }
    case PSOperator::index: {
        const int64_t depth = popInteger();
        // The depth is already popped, so it counts from the operand beneath it: "a b c 2 index"
        // pushes a.
        return m_stack.push(CPSValue(m_stack.at(depth)));
    }
    case PSOperator::roll: {
        // The places lie above the count, as in "a b c 3 1 roll".
        const int32_t places = popInteger(), count = popInteger();
        return m_stack.roll(count, places);
    }
    default:
        throwError(errGeneral, "Unsupported operator");
    }
}

} // namespace DIZ

// Calculator functions of PDF: small PostScript programs that turn numbers into numbers, such as inks into colours.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <vector>

namespace DIZ {

// The operators stand in the order of the PDF standard's list. getPSOperatorName gives their names.
// clang-format off
enum class PSOperator : uint8_t {
    add = 1, sub, mul, div, idiv, mod, neg, abs, ceiling, floor, round, truncate, sqrt, sin, cos, atan, exp, ln, log,
    cvi, cvr, eq, ne, gt, ge, lt, le, and_, or_, xor_, not_, bitshift, true_, false_, if_, ifelse, pop, exch, dup, copy,
    index, roll
};
// clang-format on
constexpr int psOperatorCount = 42;

const char* getPSOperatorName(PSOperator op);
// Returns false for a name that is no operator.
bool findPSOperator(std::string_view name, PSOperator& op);

// A value is a constant of a program or an operand. Strings and procedures are stored in the program.
struct CPSValue {
    enum Kind : uint8_t { null, integer, real, boolean, string, procedure, op };

    CPSValue() = default;
    CPSValue(int32_t value) : kind(integer), number(value) {}
    CPSValue(double value) : kind(real), number(value) {}
    CPSValue(bool value) : kind(boolean), number(value) {}
    CPSValue(PSOperator value) : kind(op), number(int(value)) {}

    bool isNumber() const { return kind == integer || kind == real; }

    Kind kind = null;
    // For a procedure, this many of the elements that follow it form its body.
    uint32_t length = 0;
    union {
        double number = 0; // It also holds integers, booleans and operator codes.
        const CEDLString* text;
        const CPSValue* body;
    };
};

class CPSProgram {
public:
    CPSProgram() = default;
    CPSProgram(const CPSProgram&) = delete;
    CPSProgram& operator=(const CPSProgram&) = delete;

    // Elements are added in the program's order. add takes any value but strings and procedures.
    void add(const CPSValue& element) { m_elements.push_back(element); }
    void addString(const CEDLString& text);
    void beginProcedure();
    void endProcedure();

    const CPSValue* begin() const { return m_elements.data(); }
    const CPSValue* end() const { return m_elements.data() + m_elements.size(); }
    size_t size() const { return m_elements.size(); }

private:
    std::vector<CPSValue> m_elements;
    std::vector<size_t> m_open; // These are the procedures that aren't closed yet.
    std::deque<CEDLString> m_strings;
};

class CPSExecStack {
public:
    CPSExecStack() { m_values.reserve(100); }

    // These throw errGeneral when the stack underflows or overflows.
    CPSValue& top() { return at(0); }
    CPSValue& at(int64_t depth);
    void push(const CPSValue& value);
    CPSValue pop();
    void copy(int64_t count);
    void roll(int64_t count, int64_t places);

    size_t size() const { return m_values.size(); }
    void clear() { m_values.clear(); }

private:
    std::vector<CPSValue> m_values;
};

// This class runs programs on its stack: callers clear the stack, push the inputs and read the outputs. Only one thread
// at a time may use it.
class CPSObjectExec {
public:
    CPSExecStack& stack() { return m_stack; }

    // Throws for what the PDF standard doesn't allow. The stack's content is then undefined.
    void run(const CPSProgram& program);
    // For debugging, the function receives each operator and each pushed value as PostScript. An empty function
    // switches this off.
    void setTrace(std::function<void(const CEDLString&)> trace) { m_trace = std::move(trace); }

private:
    struct Frame {
        const CPSValue *next, *end;
    };

    void execOperator(PSOperator op);
    void execArithmetic(PSOperator op);
    void execRealFunction(PSOperator op);
    void execLogic(PSOperator op);
    void execStackOperator(PSOperator op);
    void callProcedure(const CPSValue& procedure);
    double popNumber();
    int32_t popInteger();
    bool popBoolean();

    CPSExecStack m_stack;
    std::function<void(const CEDLString&)> m_trace;
    std::vector<Frame> m_frames; // These are the running procedures, the innermost last.
};

} // namespace DIZ

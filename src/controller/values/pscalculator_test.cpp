/*
 * Checks the calculator in two ways: CPSObjectExec must give the results written down here, and
 * CPSCompiledProgram must then agree with CPSObjectExec. assemble turns text into a CPSProgram,
 * and run turns the stack that is left, or the error, back into text, so a case is just a pair of
 * strings. The comparison takes fixed programs whose compilation is known to work or not, and
 * random ones from a fixed seed. It wants equal numbers from both, and failures for the same
 * samples. The last test mixes failing and sound samples in one block.
 */
#include "controller/values/pscalculator.h"
#include "controller/values/pscompiled.h"

#include "controller/edlerror.h"

#include <gtest/gtest.h>
#include <cmath>
#include <random>
#include <sstream>

using namespace DIZ;

namespace {

// Programs as people write them, with blanks between all elements; (text) is a string.
void assemble(const CEDLString& text, CPSProgram& program) {
    // The text is split at blanks, so a string can't contain any: (ab) is one word, but (a b)
    // would be two.
    std::istringstream words(text);
    for (CEDLString word; words >> word;) {
        // The order of the tests counts. Names of operators are looked up before numbers, and what
        // is left must be a number, or std::stod and std::stoll throw. A point makes a real, so
        // 3.0 and 3 become values of different kinds.
        PSOperator op;
        if (word == "{")
            program.beginProcedure();
        else if (word == "}")
            program.endProcedure();
        else if (word[0] == '(')
            program.addString(word.substr(1, word.size() - 2));
        else if (findPSOperator(word, op))
            program.add(op);
        else if (word.find('.') != word.npos)
            program.add(std::stod(word));
        else
            program.add(int32_t(std::stoll(word)));
    }
}

// What is left on the stack, bottom first, or the error's number and text.
CEDLString run(const CEDLString& text) {
    CPSProgram program;
    assemble(text, program);
    CPSObjectExec exec;
    try {
        exec.run(program);
    } catch (const CEDLError& error) {
        // Only the text after the first ']' is kept, so the expected results don't depend on what
        // stands before it. An error without a text of its own leaves its number and a blank, as
        // in "129 ".
        const CEDLWString message = error.getFormattedMessage(u"%1");
        return std::to_string(error.getErrorCode()) +
               CEDLString(message.begin() + long(message.find(u']')) + 1, message.end());
    }
    std::ostringstream result;
    // By default a stream writes six digits, and 2147483647 would come out as 2.14748e+09. Ten
    // digits show every 32-bit integer in full.
    result.precision(10);
    // at counts from the top, so the loop starts at the greatest depth. The signed type lets i
    // become -1, which also ends the loop for an empty stack.
    for (int64_t i = int64_t(exec.stack().size()) - 1; i >= 0; --i) {
        // The r tells the real 7r from the integer 7. Of a procedure only the length is shown: { 1
        // 2 } becomes {2}.
        const CPSValue& value = exec.stack().at(i);
        if (value.kind == CPSValue::boolean)
            result << (value.number != 0 ? "true" : "false");
        else if (value.kind == CPSValue::procedure)
            result << "{" << value.length << "}";
        else
            result << value.number << (value.kind == CPSValue::real ? "r" : "");
        result << (i ? " " : "");
    }
    return result.str();
}

// A program for two inputs. Most of its words have the operands that they need.
CEDLString randomProgram(std::mt19937& random, int words) {
    static constexpr const char* parts[] = {
        "add",     "sub", "mul", "div",  "exch",  "dup",    "dup",    "pop",        "neg",     "abs",      "floor",
        "round",   "cvi", "cvr", "sin",  "atan",  "2 idiv", "3 mod",  "2 copy",     "1 index", "2 1 roll", "3 -1 roll",
        "0.3 0.7", "1 2", "0",   "-4.5", "65536", "2 exp",  "0.4 gt", "1 bitshift", "not"};
    // Each takes one value and leaves one.
    static constexpr const char* branches[] = {"neg", "pop 1", "0.1 exch div", "1 exch sub", "dup 0.2 lt { pop 0 } if",
                                               "dup"};
    // The branch dup leaves one value more than the others, so programs also part into stacks of
    // different heights.
    CEDLString program;
    // About one word in four becomes a whole if or ifelse. Its dup keeps the tested value for the
    // branch. Remainders of random() give the same programs everywhere, while the distributions of
    // the standard library may differ between implementations.
    while (words-- > 0) {
        const CEDLString branch = CEDLString("{ ") + branches[random() % std::size(branches)] + " } ";
        const CEDLString other = CEDLString("{ ") + branches[random() % std::size(branches)] + " } ";
        if (random() % 4)
            program += CEDLString(parts[random() % std::size(parts)]) + " ";
        else
            program += "dup 0.5 gt " + branch + (random() % 2 ? "if " : other + "ifelse ");
    }
    return program;
}

} // namespace

// Many cases stand for an edge: integers wrap at 32 bits, idiv and mod cut toward zero, bitshift
// to the right fills up with zeros (-1 by -28 places leaves 15), and roll takes its places modulo
// the count, so 3 4 roll does the same as 3 1 roll. The last program hands a procedure to itself
// and ends only through the executor's limit.
TEST(PSCalculator, operators) {
    const struct {
        const char *program, *result;
    } cases[] = {
        {"3 4 add", "7"},
        {"3 4.5 add", "7.5r"},
        {"2147483647 1 add", "-2147483648"},
        {"65536 65537 mul", "65536"},
        {"-2147483648 neg -2147483648 abs", "-2147483648 -2147483648"},
        {"7 2 idiv -7 2 idiv -7 2 mod 16777217 1 idiv", "3 -3 -1 16777217"},
        {"-2147483648 -1 idiv -2147483648 -1 mod", "-2147483648 0"},
        {"1 4 div", "0.25r"},
        {"2.5 round -2.5 round 3 round -3.7 truncate 3.2 ceiling -3.2 floor", "3r -3r 3 -3r 4r -4r"},
        {"0 1 atan 1 0 atan -1 0 atan 0 -1 atan", "0r 90r 270r 180r"},
        {"30 sin 0 cos 16 sqrt 2 10 exp 100 log", "0.5r 1r 4r 1024r 2r"},
        {"12.7 cvi (12.7) cvi (abc) cvi 3 cvr 9999999999.0 cvi", "12 12 0 3r 2147483647"},
        {"1 1.0 eq true true eq (ab) (ab) ne (a) (b) lt 2 1 ge", "true true false true true"},
        {"6 3 and 6 3 or 6 3 xor 6 not true false or true not", "2 7 5 -7 true false"},
        {"1 4 bitshift -1 -28 bitshift 1 32 bitshift", "16 15 0"},
        {"1 2 2 copy 0 copy", "1 2 1 2"},
        {"1 2 3 3 1 roll", "3 1 2"},
        {"1 2 3 3 -1 roll", "2 3 1"},
        {"1 2 3 3 4 roll 0 5 roll", "3 1 2"},
        {"5 6 1 index exch", "5 5 6"},
        {"{ 1 2 } 3", "{2} 3"},
        {"1 2 lt { 3 { 4 } pop } { 5 } ifelse false { 6 } if true { } if 7", "3 7"},
        {"1 0 div", "99 Error <div>"},
        {"7 0 mod", "99 Mod by 0 is not allowed"},
        {"0 0 atan", "99 Error <atan>"},
        {"pop", "99 Stack is empty"},
        {"1 exch", "99 Accessing element that is not in the stack"},
        {"1 2 -1 1 roll", "99 Accessing element that is not in the stack"},
        {"1 2 3 roll", "99 Accessing element that is not in the stack"},
        {"true 1 add", "129 "},
        {"1 { } if", "129 "},
        {"true 1 if", "16 "},
        {"1 2 copy", "99 Stack is empty"},
        {"1 (a) eq", "129 "},
        {"true true ne true 1 ne", "99 Operand types are incompatible"},
        {"{ dup true exch if } dup true exch if", "99 The program doesn't end"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(run(c.program), c.result) << c.program;
}

TEST(PSCalculator, traceTellsWhatRan) {
    CPSProgram program;
    assemble("1.5 true { 2 add } if", program);
    CPSObjectExec executor;
    CEDLString trace;
    // The procedure is reported whole when it is pushed, and its elements again when if runs them.
    // That is why 2 add stands in the trace twice.
    executor.setTrace([&](const CEDLString& text) { trace += text; });
    executor.run(program);
    EXPECT_EQ(trace, "1.5 true { 2 add } if 2 add ");
}

// Forty words that would fill any memory.
TEST(PSCalculator, copiesOfCopiesEnd) {
    // Each copy doubles the stack: from one value to 2, 4, 8 and on to 2^31 if nothing stopped it.
    // count has 64 bits because the doubling of 2^30 doesn't fit into int32_t.
    CEDLString program = "0";
    for (int64_t count = 1; count < INT32_MAX; count *= 2)
        program += " " + std::to_string(count) + " copy";
    EXPECT_EQ(run(program), "99 Stack is full");
}

TEST(PSCalculator, compiledProgramsComputeTheSame) {
    std::string manyBranches = "0.3 0.4"; // They leave their input below the results, unlike the others.
    // The loop builds from the inside out: the innermost test is for 0.9, the outermost for 0.01.
    // std::to_string writes a decimal point, so assemble takes each bound for a real.
    for (int i = 90; i > 0; --i)
        manyBranches = "dup " + std::to_string(i / 100.0) + " le { pop 0 1 } { " + manyBranches + " } ifelse";
    const struct {
        std::string program;
        bool compiles;
    } cases[] = {
        {"2 copy mul 3 1 roll add 2 div exch", true},
        {"dup 0.5 gt { pop 1 } { 2 mul } ifelse 1 exch sub", true}, // an integer for some samples only
        {"2 copy lt { exch 0.2 div } if 1 index 0 eq { 1 } { 1 2 index div } ifelse", true},
        {"0.5 gt { 1 exch div } { sqrt } ifelse dup 100 mul cvi 7 mod", true},
        // Browsers write gradients that repeat in this way: the branches leave stacks of different heights.
        {"pop dup truncate sub dup 0.2 le { pop 0.8 0.1 0 } if dup dup 0 gt exch 0.7 le and "
         "{ dup 0.5 le { 0.2 sub 0.4 } { pop 1 0.5 } ifelse 0 } if 0 gt { 1 0.9 } if",
         true},
        {"2 copy gt { exch pop true } { pop dup 0.3 le { pop false } { true } ifelse } ifelse "
         "{ dup 0.5 lt { 1 0 } if 0 gt { 0.2 } if 0.1 } { 0.3 0.7 } ifelse",
         true},
        {"dup 0.5 lt { pop } if dup 0.25 gt { 3 } if", true}, // Some samples have too few results.
        {"0.5 lt { pop } if dup 0.1 gt { exch } if 2", true}, // Some find too few operands.
        {manyBranches, true},
        {"cvi index 0", false},
        {"{ 1 add } pop true not 3 bitshift", false},
    };
    std::mt19937 random(3);
    constexpr int rounds = 3000;
    int compiled = 0;
    // Negative rounds take the fixed cases, and round -1 is case 0. The rounds from 0 on are
    // random.
    for (int round = -int(std::size(cases)); round < rounds; ++round) {
        const CEDLString text = round < 0 ? cases[-round - 1].program : randomProgram(random, 12);
        CPSProgram program;
        assemble(text, program);
        constexpr uint32_t most = CPSCompiledProgram::blockSize;
        const auto fast = CPSCompiledProgram::compile(program, 2, 2);
        if (round < 0)
            EXPECT_EQ(fast != nullptr, cases[-round - 1].compiles) << text;
        if (!fast)
            continue;
        ++compiled;
        float in[2 * most], out[2 * most];
        // Multiples of 1/8 from 0 to 1 are exact in single and double precision, and they often
        // hit bounds such as 0 and 0.5 exactly.
        for (float& value : in)
            value = float(random() % 9) / 8;
        bool failed[most];
        // Odd rounds fill a whole block. Even ones have one sample, which can take the path for
        // few samples in CPSCompiledProgram::run.
        const uint32_t count = round % 2 ? most : 1;
        fast->run(count, in, out, failed);
        for (uint32_t i = 0; i < count; ++i) {
            CPSObjectExec slow;
            slow.stack().push(double(in[2 * i]));
            slow.stack().push(double(in[2 * i + 1]));
            try {
                slow.run(program);
                slow.stack().at(1); // throws if there are too few results
                ASSERT_FALSE(failed[i]) << text;
                for (uint32_t k = 0; k < 2; ++k) {
                    // The last output is the top of the stack, at depth 0. The interpreter's
                    // number is rounded to float because the compiled program writes floats.
                    const auto expected = float(slow.stack().at(1 - k).number);
                    ASSERT_TRUE(out[2 * i + k] == expected || (std::isnan(expected) && std::isnan(out[2 * i + k])))
                        << text << "\n"
                        << in[2 * i] << " " << in[2 * i + 1] << " " << out[2 * i + k] << " " << expected;
                }
            } catch (const IEDLError&) {
                // Whatever error the interpreter throws, the compiled program must have marked
                // this sample as failed.
                ASSERT_TRUE(failed[i]) << text;
            }
        }
    }
    // Programs that don't compile were skipped above. This makes sure that more than 300 were
    // really compared.
    EXPECT_GT(compiled, rounds / 10);
}

// The first half leaves numbers behind that would cancel out what the sound samples want.
TEST(PSCalculator, samplesThatFailLeaveTheOthersAlone) {
    // An input of 1 enters { 0 div } and fails. An input of 0.25 is below 0.7, so the inner branch
    // tests 0.25 < 0.3, which is true, and 3 mul gives 0.75. If leftovers of the failed samples
    // cancelled out the mask of the others, a branch that these need would be skipped.
    CPSProgram program;
    assemble("dup neg dup 1 mul dup 1 mul dup 1 mul dup 1 mul add add add add pop dup 0.5 gt { 0 div } "
             "{ dup 0.7 ge { dup neg 0.1 lt } { dup neg pop dup 0.3 lt } ifelse } ifelse { 3 mul } { 5 mul } ifelse",
             program);
    constexpr uint32_t count = CPSCompiledProgram::blockSize;
    float in[count], out[count];
    bool failed[count];
    for (uint32_t i = 0; i < count; ++i)
        in[i] = i % 2 ? 0.25F : 1;
    const auto fast = CPSCompiledProgram::compile(program, 1, 1);
    ASSERT_TRUE(fast);
    fast->run(count, in, out, failed);
    // For a failed sample only the flag is checked, since its output means nothing. 0.75 is exact
    // in binary, so == is enough.
    for (uint32_t i = 0; i < count; ++i) {
        EXPECT_EQ(failed[i], i % 2 == 0);
        EXPECT_TRUE(failed[i] || out[i] == 0.75F) << out[i];
    }
}

// Calculator programs compiled for many samples at once, such as the pixels of a shading.
#pragma once

#include "controller/values/pscalculator.h"

#include <memory>

namespace DIZ {

// The compiler follows the program with a stack of descriptions: where a value lies, and whether it is an integer. What
// only moves values on the stack then costs nothing, and each other operator is one loop over a block of samples. Where
// samples part at an `ifelse`, both branches run, and each sample takes the results of its own.
class CPSCompiledProgram {
public:
    static constexpr uint32_t blockSize = 32;

    // Returns null for a program that only the interpreter can run. It may compute where it takes values from the
    // stack, for instance, or always fail.
    static std::unique_ptr<const CPSCompiledProgram> compile(const CPSProgram& program, uint32_t inputs,
                                                             uint32_t outputs);

    // Gives what CPSObjectExec leaves on its stack. There are up to blockSize samples, whose values follow one another.
    // `failed` tells for which of them the program fails: their outputs are undefined.
    void run(uint32_t count, const float* inputs, float* outputs, bool* failed) const;

    uint64_t getWork() const { return m_work; } // about the nanoseconds that a sample takes

    enum class Op : uint8_t;
    // Operands are the numbers of registers, which hold a value for each sample of the block. Negative ones are
    // constants.
    struct Instruction {
        Op op;
        int32_t out = 0, a = 0, b = 0;
        int32_t mask = -1; // This register tells for which samples the instruction counts; -1: for all.
    };

private:
    friend class CPSCompiler;

    uint32_t m_inputs = 0, m_registers = 0;
    uint64_t m_work = 0;
    std::vector<Instruction> m_code;
    std::vector<double> m_constants;
    std::vector<int32_t> m_results;
};

} // namespace DIZ

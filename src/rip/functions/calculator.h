// Calculator functions (FunctionType 4) are written in a small part of PostScript. They are compiled into instructions
// for a stack machine of their own, which needs no interpreter.
#pragma once

#include "rip/functions/function.h"

#include <optional>

namespace rip {

// Procedures may lie this deep within each other. A gradient that turns around a point needs a level for each colour,
// as it looks for the next one in the else branch of the one before.
inline constexpr int deepest_procedure = 100;

// An unknown name is an error only when it is evaluated, because the branch that holds it may never run.
rip_status calculator_compile(const ps_array& program, std::vector<float_range> domain, std::vector<float_range> range,
                              std::shared_ptr<const function>& result);

// Returns how many values a program leaves on the stack. There is no answer when that depends on the inputs, or when an
// operator finds too few operands.
std::optional<int64_t> calculator_result_count(const ps_array& program, int32_t inputs);

// Returns true for the names of the calculator's operators.
bool calculator_knows(ps_value name);

// Compiles a program's procedure, such as a tint transform, into a function. Names keep the meaning that they have now,
// and arrays may be read. `operands` are arrays of numbers that lie beneath the inputs. `lasting` is set when the
// procedure uses no name that may come to mean something else. The result is null when the procedure does more than
// compute.
std::shared_ptr<const function> procedure_compile(struct rip_context* ctx, const ps_array& program,
                                                  std::vector<float_range> domain, int32_t outputs,
                                                  std::span<const ps_value> operands, bool& lasting);

} // namespace rip

// Functions written in a small part of PostScript.
#pragma once

#include "rip/shading/function.h"

namespace rip {

// Unknown names and the like are errors of evaluation, as the branch that holds them may never run.
rip_status calculator_compile(const struct ps_array& program, std::vector<float_range> domain,
                              std::vector<float_range> range, std::shared_ptr<const function>& result);

// The name is that of an operator of this language.
bool calculator_knows(ps_value name);

// A procedure of a program as a function: names mean what they mean now, and arrays may be read. `operands`: arrays of
// numbers that lie beneath the inputs. `lasting`: it used no names that may come to mean something else. Null: it does
// more than compute.
std::shared_ptr<const function> procedure_compile(struct rip_context* ctx, const ps_array& program,
                                                  std::vector<float_range> domain, int32_t outputs,
                                                  std::span<const ps_value> operands, bool& lasting);

} // namespace rip

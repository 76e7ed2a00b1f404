// A procedure that only the interpreter can run, as a function: it is run for chosen inputs, and what lies between them
// is worked out.
#pragma once

#include "rip/functions/function.h"

#include <memory>
#include <vector>

namespace rip {

struct colour_procedure;

class sampled_procedure : public function {
public:
    size_t calls = 0;           // This many times the procedure is run.
    std::vector<float> results; // The outputs of each call follow one another.

    // Gives the inputs of a call.
    virtual void choose(size_t call, float* in) const = 0;
    // All results are there. The function doesn't change any more.
    virtual void complete() {}
};

// This serves tint transforms that have too many inks for a grid.
std::shared_ptr<sampled_procedure> sampled_ink_mixture(const colour_procedure& wanted);

} // namespace rip

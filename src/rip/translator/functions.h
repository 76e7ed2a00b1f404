// Functions and procedures of the job in the output. What the output can't take as it stands is sampled.
#pragma once

#include "rip/functions/function.h"
#include "rip/translator/resources.h"

namespace rip {

struct xlat_job;

// A function of numbers that can be sampled.
struct xlat_mapping {
    std::vector<float_range> domain;
    std::vector<float_range> range; // Where an output's range is empty, it is found from the samples.
    // Evaluates `count` points, whose values follow one another. It fails if one of them does.
    std::function<rip_status(size_t count, const float* in, float* out)> evaluate;
};

// Writes a procedure that only computes, and needs nothing that it doesn't hold. Returns false, and writes nothing, for
// any other.
bool xlat_put_plain_procedure(xlat_job& job, ps_value procedure, xlat_text& out);

// These write an expression that leaves a procedure on the stack. `meaning` is the function that the engine has made of
// the job's procedure.
void xlat_put_procedure(xlat_job& job, ps_value procedure, const function& meaning, xlat_text& out, xlat_uses& uses);
void xlat_put_sampled_procedure(xlat_job& job, const xlat_mapping& mapping, xlat_text& out, xlat_uses& uses);

// What a shading shows of its functions.
struct xlat_shown_inputs {
    std::vector<float_range> ranges;
    std::vector<size_t> points; // No more can be told apart along each input. It may be empty.
};

// Defines a shading's function as a resource. `dictionary` is the job's function dictionary. If the output can't take
// that, `meaning` is sampled where the shading shows it.
rip_status xlat_function_resource(xlat_job& job, ps_value dictionary, const function& meaning,
                                  const xlat_shown_inputs& shown, const xlat_resource*& resource);

void xlat_put_ranges(xlat_text& out, std::span<const float_range> ranges);

} // namespace rip

// Functions and procedures of the job in the output. What the output can't take as it stands is sampled.
#pragma once

#include "rip/shading/function.h"
#include "rip/translator/resources.h"

namespace rip {

struct xlat_job;

struct xlat_mapping {
    std::vector<float_range> domain;
    std::vector<float_range> range; // an empty one for an output: it is found from the samples
    std::function<rip_status(const float* in, float* out)> evaluate;
};

// Writes a procedure that only computes, and needs nothing that it doesn't hold. False, with nothing written: it is
// not of that kind.
bool xlat_put_plain_procedure(xlat_job& job, ps_value procedure, xlat_text& out);

// An expression that leaves a procedure on the stack. `meaning` is what the engine has made of the job's own.
void xlat_put_procedure(xlat_job& job, ps_value procedure, const function& meaning, xlat_text& out, xlat_uses& uses);
void xlat_put_sampled_procedure(xlat_job& job, const xlat_mapping& mapping, xlat_text& out, xlat_uses& uses);

// The resource of a shading's function. `dictionary` is the job's own, or anything else when there is none.
rip_status xlat_function_resource(xlat_job& job, ps_value dictionary, const function& meaning,
                                  const xlat_resource*& resource);

void xlat_put_ranges(xlat_text& out, std::span<const float_range> ranges);

} // namespace rip

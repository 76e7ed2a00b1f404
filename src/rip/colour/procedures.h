// Procedures of colour spaces and rendering dictionaries (decoding, lookups, tint transforms) as functions, so that
// images and colours need no interpreter for them.
#pragma once

#include "rip/kernel/value.h"
#include "rip/shading/function.h"

#include <memory>
#include <span>
#include <vector>

namespace rip {

struct colour_procedure {
    ps_value procedure; // the caller's reference
    std::vector<float_range> domain;
    int32_t outputs = 1;
    int32_t points = 0;               // one input: how many values it can have, evenly spread. 0: any
    std::vector<ps_value> operands{}; // arrays of numbers that lie on the stack beneath the inputs

    bool operator==(const colour_procedure&) const;
};

// Null: it does more than compute, so it has to run in the interpreter: procedure_sample.
std::shared_ptr<const function> procedure_function(rip_context* ctx, const colour_procedure& wanted);
// Runs the procedure at the points of a grid. `again`: procedure_function answers what came out, once, when the frame
// that was pushed has ended.
rip_status procedure_sample(rip_context* ctx, const colour_procedure& wanted);

struct procedure_cache {
    struct entry {
        colour_procedure key; // with references of its own
        std::shared_ptr<const function> result;
        bool once; // sampled: the procedure may give something else next time
    };
    std::vector<entry> entries; // most recently used last

    void store(rip_context* ctx, const colour_procedure& key, std::shared_ptr<const function> result, bool once);
    void clear(rip_context* ctx);
};

} // namespace rip

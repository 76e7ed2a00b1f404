// Procedures of colour spaces and rendering dictionaries (decoding, lookups, tint transforms) as functions, so that
// images and colours need no interpreter for them.
#pragma once

#include "rip/functions/function.h"
#include "rip/kernel/value.h"

#include <memory>
#include <span>
#include <vector>

namespace rip {

struct colour_procedure {
    ps_value procedure; // The reference stays the caller's.
    std::vector<float_range> domain;
    int32_t outputs = 1;
    int32_t points = 0;               // A single input has this many evenly spread values; 0 means any value.
    std::vector<ps_value> operands{}; // arrays of numbers that lie on the stack beneath the inputs

    bool operator==(const colour_procedure&) const;
};

// Returns null when the procedure does more than compute. It must then run in the interpreter, by
// procedure_sample.
std::shared_ptr<const function> procedure_function(rip_context* ctx, const colour_procedure& wanted);
// Pushes a frame that runs the procedure for chosen inputs, and returns `again`. When the frame has ended, the next
// call of procedure_function returns a function that works out the rest from the results.
rip_status procedure_sample(rip_context* ctx, const colour_procedure& wanted);

struct procedure_cache {
    struct entry {
        colour_procedure key; // It holds references of its own.
        std::shared_ptr<const function> result;
        bool once; // A sampled procedure may give other results next time, so it is handed out once.
    };
    std::vector<entry> entries; // The most recently used one comes last.

    void store(rip_context* ctx, const colour_procedure& key, std::shared_ptr<const function> result, bool once);
    void clear(rip_context* ctx);
};

} // namespace rip

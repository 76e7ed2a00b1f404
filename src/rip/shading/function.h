// Functions from m to n numbers: PostScript's and PDF's function dictionaries, compiled.
#pragma once

#include "rip/kernel/value.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace rip {

struct operator_row;

struct float_range {
    float lo, hi;

    bool operator==(const float_range&) const = default;
    // Where a value lies: 0 at the lower end, 1 at the upper one, and never beyond them.
    float share_of(float value) const {
        const float share = (value - lo) / (hi - lo);
        return share > 0 ? std::min(share, 1.0F) : 0; // NaN: 0
    }
};
struct float_scale {
    float offset, scale;
    float operator()(float x) const { return offset + scale * x; }
};

// Never changes: any thread may evaluate it, and it may be kept beyond the engine that made it.
class function {
public:
    std::vector<float_range> domain; // one for each input
    std::vector<float_range> range;  // one for each output; empty: outputs are not clipped
    int32_t outputs = 0;

    function() = default;
    function(const function&) = delete;
    function& operator=(const function&) = delete;
    virtual ~function() = default;

    int32_t inputs() const { return static_cast<int32_t>(domain.size()); }
    // Clips inputs and outputs. What the outputs are is not defined after an error.
    rip_status operator()(const float* in, float* out) const;
    // What digests take besides the dictionary: the program of a calculator, which may have come from a file.
    virtual std::span<const std::byte> program() const { return {}; }

protected:
    virtual rip_status evaluate(const float* in, float* out) const = 0; // inputs lie in the domain
};

// The object that stands behind a function's dictionary (ps_dict::represents).
struct function_record : ps_object { // type_function
    std::shared_ptr<const function> body;
};
function_record* function_record_new(rip_context* ctx, std::shared_ptr<const function> body); // null: no memory
bool function_release(rip_context* ctx, ps_object* object);

// The function of a dictionary or PDF stream. The dictionary keeps it. Programs may change a dictionary between two
// uses, so it is compiled anew each time, except in PDF and DOM jobs.
rip_status function_create(rip_context* ctx, ps_value dictionary, std::shared_ptr<const function>& result);
// Of a procedure that only evaluates one: { dictionary execfunction }. Null for others.
std::shared_ptr<const function> function_of_procedure(rip_context* ctx, ps_value procedure);

extern const operator_row function_operators[]; // execfunction

} // namespace rip

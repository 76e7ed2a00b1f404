// Functions of PostScript and PDF, compiled from their dictionaries. Tint transforms are kept in the same record.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace rip {

struct function_record;
using function_evaluate = rip_status(rip_context*, const function_record*, const float* inputs, float* outputs);

struct float_range {
    float lo, hi;
};
struct float_scale {
    float offset, scale;
};

enum class function_kind : int32_t {
    sampled = 0,
    exponential = 2,
    stitching = 3,
    calculator = 4,
    permutation = 99,  // tint transforms that only reorder components
    process_map = 101, // ... that map process colorants
};

// One block: the record, then all its arrays. Several renderers may evaluate it at once.
struct function_record : ps_object { // type_function
    int32_t serial;
    function_kind kind;
    int32_t inputs, outputs;
    uint32_t size; // bytes of the block
    const float_range* domain;
    const float_range* range; // null: outputs are not clipped
    function_evaluate* evaluate;

    // sampled
    int32_t order;        // 1 or 3
    int32_t sample_bytes; // 1 to 4
    int64_t table_bytes;
    const int32_t* sizes; // of each input; the first varies fastest
    const float_scale *encode, *decode;
    const uint8_t* samples;

    // exponential
    bool linear, integer_exponent;
    float exponent;
    const float *c0, *difference; // C0, C1 - C0

    // stitching
    int32_t part_count;
    const float* breakpoints; // part_count + 1; `encode` as above
    function_record** parts;  // counted

    ps_value program;   // calculator: a procedure; counted
    const int32_t* map; // permutation and process map

    std::span<const float_range> domains() const { return {domain, static_cast<size_t>(inputs)}; }
};

// Compiles the dictionary's (or PDF stream's) function and leaves it in ps_dict::represents.
rip_status function_create(rip_context* ctx, ps_value dictionary);
// Clips inputs and outputs.
rip_status function_eval(rip_context* ctx, const function_record* function, const float* inputs, float* outputs);
bool function_output_is_zero(const function_record* function, int32_t output);

} // namespace rip

// Functions and procedures as PDF functions. Equal ones are written once.
#pragma once

#include "rip/colour/procedures.h"
#include "rip/distiller/state.h"
#include "rip/distiller/writer/objects.h"

#include <functional>

namespace rip {

// Returns the digest of what has been added so far.
dist_digest dist_digest_end(md5_ctx md5);

// Turns a procedure into a function that can be evaluated at any time. It may return `again`: see prepare.h.
rip_status dist_procedure_function(dist_state& state, const colour_procedure& wanted,
                                   std::shared_ptr<const function>& result);

// Writes a function dictionary of PostScript. It returns `undefined` when a required entry is missing.
rip_status dist_function_capture_dict(dist_state& state, ps_value dictionary, dist_value& result);

// A table of samples; the first input varies fastest.
struct dist_sampled_function {
    std::vector<float_range> domain, range;
    int32_t points = 256; // There are this many samples along each input.
    int32_t bits = 8;     // A sample has 8 or 16 bits.
    std::string samples{};

    dist_dict entries() const;
    // Makes the samples. `evaluate` takes the inputs and gives the outputs, and takes `work` units of the job's budget.
    rip_status sample(rip_context* ctx, uint64_t work,
                      const std::function<rip_status(const float* in, float* out)>& evaluate);
};
rip_status dist_function_capture_sampled(dist_state& state, const dist_sampled_function& table, dist_value& result);

rip_status dist_function_capture_calculator(dist_state& state, std::span<const float_range> domain,
                                            std::span<const float_range> range, std::string_view program,
                                            dist_value& result);
// Writes the procedure in the language of calculator functions, or returns false if it uses more than that language
// has.
bool dist_calculator_text(dist_state& state, ps_value procedure, std::string& text);

// Writes the function that leads in a straight line from one colour, at 0, to another, at 1.
rip_status dist_function_capture_line(dist_state& state, std::span<const float> from, std::span<const float> to,
                                      dist_value& result);

// A job may say which function stands for a procedure, or for the tint transform of a colour space.
void dist_function_cache_add(dist_state& state, ps_value source, const dist_value& function);
const dist_value* dist_function_cache_find(dist_state& state, ps_value source);

// Gives the bytes of a string, or those of a file from its start.
rip_status dist_copy_data_source(rip_context* ctx, ps_value source, std::string& bytes);
dist_array dist_ranges_array(std::span<const float_range> ranges);

} // namespace rip

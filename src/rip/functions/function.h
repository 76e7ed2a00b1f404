// The function dictionaries of PostScript and PDF are compiled into functions from m numbers to n numbers.
#pragma once

#include "rip/kernel/numbers.h"
#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace rip {

struct operator_row;

// A stitching function of PostScript has at most this many parts.
inline constexpr uint32_t most_function_parts = 2000;

// A function never changes. Any thread may evaluate it, and it may outlive the engine that made it.
class function {
public:
    std::vector<float_range> domain; // There is one range for each input.
    std::vector<float_range> range;  // There is one for each output, or none when the outputs are not clipped.
    int32_t outputs = 0;

    function() = default;
    function(const function&) = delete;
    function& operator=(const function&) = delete;
    virtual ~function() = default;

    int32_t inputs() const { return static_cast<int32_t>(domain.size()); }
    // Evaluates the function, and clips its inputs and outputs. The outputs are undefined after an error.
    rip_status operator()(const float* in, float* out) const;
    // Does the same for `count` points, whose values follow one another.
    rip_status evaluate_all(size_t count, const float* in, float* out) const;
    // A digest takes these bytes besides the dictionary. They are a calculator's program, which may have come from a
    // file.
    virtual std::span<const std::byte> program() const { return {}; }
    // About how many units of a page's budget a point may take. Whoever evaluates many points spends them.
    virtual uint64_t work() const { return 20 + 2 * program().size(); }

protected:
    virtual rip_status evaluate(const float* in, float* out) const = 0; // The inputs lie in the domain.
    virtual rip_status evaluate_points(size_t count, const float* in, float* out) const;
};

// This object of type_function stands behind a function's dictionary; see ps_dict::represents.
struct function_record : ps_object {
    std::shared_ptr<const function> body;
    int32_t last_page; // what graphics_globals::pages_output was when function_create last answered with it
};
// Returns null when there is no memory.
function_record* function_record_new(rip_context* ctx, std::shared_ptr<const function> body);
bool function_release(rip_context* ctx, ps_object* object);

// Compiles the function of a dictionary or PDF stream, and leaves it with the dictionary. Programs may change a
// dictionary between two uses, so it is compiled anew each time, except in PDF and DOM jobs.
rip_status function_create(rip_context* ctx, ps_value dictionary, std::shared_ptr<const function>& result);
// Returns the function of a procedure of the form { dictionary execfunction }, and null for every other procedure.
std::shared_ptr<const function> function_of_procedure(rip_context* ctx, ps_value procedure);

extern const operator_row function_operators[]; // The table has `execfunction`.

} // namespace rip

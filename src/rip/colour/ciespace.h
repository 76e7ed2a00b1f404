// A CIE-based colour space as its dictionary describes it: the way from a colour's components to XYZ.
#pragma once

#include "rip/functions/function.h"
#include "rip/kernel/value.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace rip {

using cie_triple = std::array<float, 3>;
using cie_matrix = std::array<float, 9>; // Each row tells what one input adds to the outputs.
inline constexpr cie_matrix cie_identity = {1, 0, 0, 0, 1, 0, 0, 0, 1};
inline constexpr cie_triple cie_d50 = {0.9642F, 1, 0.8249F};

inline cie_triple cie_through(const cie_triple& v, const cie_matrix& m) {
    return {v[0] * m[0] + v[1] * m[3] + v[2] * m[6], v[0] * m[1] + v[1] * m[4] + v[2] * m[7],
            v[0] * m[2] + v[1] * m[5] + v[2] * m[8]};
}
// The matrix adapts XYZ values from the given white point to D50, by Bradford's method.
cie_matrix cie_adaptation_from(const cie_triple& white);

// One stage of decoding or encoding. It clips each of up to four components to a range and applies a procedure to it.
struct cie_stage {
    std::array<float_range, 4> range = {{{0, 1}, {0, 1}, {0, 1}, {0, 1}}};
    std::array<ps_value, 4> procedures = {ps_no_value, ps_no_value, ps_no_value, ps_no_value}; // counted
    std::array<std::shared_ptr<const function>, 4> functions;                                  // Null means identity.

    float operator()(size_t i, float v) const;
    void run(float* v, size_t n) const;
    // Makes the functions. It returns `again` when procedures have to run first.
    rip_status prepare(rip_context* ctx, std::span<const ps_value> operands = {});
    void release(rip_context* ctx);
};

// A lookup table holds colours at the points of a grid of up to four dimensions.
struct cie_table {
    std::array<int32_t, 4> size{};
    size_t dimensions = 0, outputs = 0;
    std::vector<uint8_t> entries; // The last dimension varies fastest.

    // Interpolates between the points. Inputs and outputs run from 0 to 1.
    void operator()(const float* in, float* out) const;
};

struct cie_space_data {
    size_t inputs = 3;
    cie_stage def, abc, lmn;
    std::array<float_range, 4> hij = {{{0, 1}, {0, 1}, {0, 1}, {0, 1}}};
    cie_table table; // Only CIEBasedDEF and CIEBasedDEFG have one; otherwise it has no dimensions.
    cie_matrix abc_matrix = cie_identity, lmn_matrix = cie_identity;
    cie_triple white{}, black{};

    const cie_stage& first() const { return table.dimensions ? def : abc; }
    cie_triple to_xyz(const float* values) const;
};

// Gives the data of a space with all its functions made. It returns `again` when procedures have to run first, and is
// then called once more.
rip_status cie_prepare_space(rip_context* ctx, ps_value space, int code, std::shared_ptr<const cie_space_data>& data);

} // namespace rip

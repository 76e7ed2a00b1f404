// The design space of a multiple-master font: from the coordinates that a user gives to the weights of the masters, and
// back.
#pragma once

#include <span>
#include <vector>

namespace rip {

struct cff_index;
struct cff_record;

struct design_vectors {
    std::vector<float> weights;    // Each master has a weight, and their sum is 1.
    std::vector<float> normalised; // Each axis has a coordinate from 0 to 1.
    std::vector<float> user;       // Each axis has a coordinate in the user's terms.
};

// `map` holds pairs of a user coordinate and a normalised one; those of each axis end with the normalised 1. An axis
// without pairs runs from 0 to 100.
std::vector<float> design_normalised(std::span<const float> user, std::span<const float> map);
// Takes the pairs of the next axis from such a map.
std::span<const float> design_next_axis(std::span<const float>& map);
// Each master lies in a corner of the design space; its weight falls along every axis.
std::vector<float> design_weights(std::span<const float> normalised, size_t masters);
// Returns the user coordinates that give these weights.
std::vector<float> design_of_weights(std::span<const float> weights, size_t axes, std::span<const float> map);

// These take the same steps for a CFF font, by its own subroutines where it has them. They return false if such a
// subroutine is damaged.
bool design_normalise(const cff_record& font, const cff_index& global_subrs, design_vectors& vectors);
bool design_convert(const cff_record& font, const cff_index& global_subrs, design_vectors& vectors);

} // namespace rip

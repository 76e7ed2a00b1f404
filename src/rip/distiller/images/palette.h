// The rows of an image that has shown few colours so far. They are kept as indices, from which the shortest form is
// written in the end: an Indexed image, or samples of fewer bits.
#pragma once

#include "rip/distiller/colour/colourset.h"
#include "rip/distiller/colour/spaces.h"
#include "rip/images/resampler.h"

namespace rip {

// Packs samples of 8 bits, whose values fit, into `bits` each.
void dist_pack_samples(const uint8_t* samples, size_t count, int32_t bits, uint8_t* packed);
// Returns the fewest bits, of 1, 4 and 8, that can hold this many different values.
int32_t dist_bits_for(size_t values);

// What each colour of a palette is written as.
struct dist_palette_form {
    const dist_space* space;
    sample_grid grid;
    std::string samples; // There are grid.ncomps samples for each colour.
};

class dist_palette_rows {
public:
    // `bilevel` is true when the rows are known to have two values at most.
    dist_palette_rows(dist_state& owner, const dist_space& colour_space, const sample_grid& rows, bool bilevel);

    // Keeps a row. It returns false, and doesn't keep the row, when that brings too many colours.
    bool add(const uint8_t* row);

    dist_palette_form unchanged_form() const { return {&space, grid, colours.palette()}; }
    // Returns the form that takes the fewest bytes. It has an Indexed space only if `may_index` is true.
    dist_palette_form shortest_form(bool may_index) const;
    // Hands over the rows that were kept.
    rip_status read(const dist_palette_form& form, const std::function<rip_status(const uint8_t*)>& take);

private:
    dist_state& state;
    const dist_space& space;
    const sample_grid grid, kept_grid;
    colour_set colours;
    dist_spool kept;
    std::vector<uint8_t> indices, packed;

    bool find_indices(const uint8_t* row);
    void find_bilevel_indices(const uint8_t* row);
    dist_palette_form reduced_form() const;
};

} // namespace rip

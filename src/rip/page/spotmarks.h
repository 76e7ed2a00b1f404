// Overprinting spot colours that have no plate of their own.
//
// The process plates stand in for such a colour, so it is mixed with what they hold. But a second mark in the same spot
// colours takes the place of the first one's ink, as it would on a press. So the pixels from before the first mark are
// kept, and the second mark is painted on those.
#pragma once

#include "rip/graphics/colour.h"
#include "rip/raster/band_writer.h"

#include <cstdint>
#include <vector>

namespace rip {

class spot_marks {
public:
    // A part of a mark, and whether it is mixed with what lies beneath.
    struct part {
        ps_owner<region*> area;
        bool merges;
    };

    // Call this before a mark is painted. It restores the pixels beneath older marks that this one replaces, and
    // divides the mark into parts, which the caller paints.
    rip_status begin_mark(rip_context* ctx, const std::vector<band_writer*>& writers, region* shape,
                          const colour_record& colour, bool merges, std::vector<part>& parts);
    // Something else covers this area: what was kept for it no longer holds.
    rip_status forget(rip_context* ctx, region* shape);
    // Call this before each band.
    void clear() { layers.clear(); }

private:
    struct layer {
        ps_owner<region*> area; // The areas of all layers are apart.
        std::vector<ps_value> inks;
        bool merges;
    };

    std::vector<layer> layers;
    std::vector<std::vector<uint64_t>> beneath; // the pixels of each writer
};

} // namespace rip

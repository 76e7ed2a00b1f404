// An image whose data are complete, as a call of the prolog's image procedures.
#pragma once

#include "rip/translator/resources.h"
#include "rip/translator/samples.h"

#include <optional>
#include <string>

namespace rip {

class xlat_writer;

struct xlat_image_call {
    xlat_samples* samples = nullptr;
    xlat_samples* mask = nullptr; // Only a mask of another size than the image has data of its own.
    bool is_stencil = false, interpolate = false, mask_interpolate = false;
    std::vector<float> decode;       // If it is empty, every component runs from 0 to 1.
    std::optional<std::string> spot; // The samples are tints of this colour, which the procedure selects.
    bool is_hifi = false;            // That colour is a high-fidelity colour instead of a spot colour.
};

// Writes the call and its data. The colour or the colour space must be in force, and the matrix must map the unit
// square onto the image.
void xlat_put_image(xlat_writer& writer, const xlat_image_call& call);

// Puts the data into Transimages, and appends the call that draws them to `operands`, and what it needs to `uses`.
void xlat_keep_image(xlat_job& job, const xlat_image_call& call, xlat_text& operands, xlat_uses& uses);

} // namespace rip

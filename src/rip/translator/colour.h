// The colour of a mark: as the output can have it, and what it comes to on each plate.
#pragma once

#include "rip/translator/spaces.h"

namespace rip {

class xlat_canvas;
struct pattern_record;

// A colour as it is written.
struct xlat_colour {
    enum class notation : uint8_t { none, device, registration, spot, space };

    notation form = notation::none;          // none: a coloured pattern, or the caller's colour
    const xlat_resource* resource = nullptr; // of a spot or a space
    size_t count = 0;
    xlat_components values{};
    const xlat_resource* pattern = nullptr;
    rip_matrix pattern_matrix;

    bool operator==(const xlat_colour&) const = default;
    static xlat_colour gray(float light) { return {notation::device, nullptr, 1, {light}, nullptr, {}}; }
};

struct xlat_overprint {
    bool on = false;
    bool spares_zeros = false; // overprint mode 1
};

// The current colour, for all writers of a canvas.
struct xlat_paint {
    bool paints = true;
    xlat_colour colour;
    std::shared_ptr<const xlat_space> given; // keeps `space` alive
    const xlat_space* space = nullptr;       // of the colour's values
    xlat_overprint overprint;
    pattern_record* drawn_shading = nullptr; // The output can't hold it.
    bool only_fills = false;                 // Strokes, text and masks have to become areas first.
};

rip_status xlat_current_paint(xlat_canvas& canvas, xlat_paint& paint);

// `plate`: null for composite output. Nothing: the mark leaves the plate as it is.
std::optional<xlat_colour> xlat_colour_on(const xlat_paint& paint, const xlat_plate* plate);

// Whether colours of the space can put ink on the plate, and how much this one does.
bool xlat_space_has_plate(const xlat_space& space, const xlat_plate& plate);
float xlat_ink_on(const xlat_plate& plate, const xlat_space& space, const xlat_components& values);
// Whether a mark in the space that has no ink for the plate leaves it alone instead of clearing it.
bool xlat_spares_plate(const xlat_space& space, const xlat_plate& plate, bool overprint);

// The operators that lead from one colour to the other. `from`: null when it is not known.
void xlat_put_colour(const xlat_job& job, const xlat_colour* from, const xlat_colour& to, const xlat_plate* plate,
                     xlat_text& out, xlat_uses& uses);

} // namespace rip

// The colour of a mark: as the output can have it, and what it comes to on each plate.
#pragma once

#include "rip/graphics/path.h"
#include "rip/translator/spaces.h"

#include <cmath>

namespace rip {

class xlat_canvas;
struct pattern_record;

inline constexpr device_box xlat_everywhere{-INFINITY, INFINITY, -INFINITY, INFINITY};

// A colour in the form in which it is written.
struct xlat_colour {
    enum class notation : uint8_t { none, device, registration, spot, hifi, space };

    notation form = notation::none;          // It is `none` for a coloured pattern and for the caller's colour.
    const xlat_resource* resource = nullptr; // This defines the spot colour or the colour space.
    size_t count = 0;                        // This many of `values` are in use.
    xlat_components values{};
    const xlat_resource* pattern = nullptr;
    rip_matrix pattern_matrix;

    bool operator==(const xlat_colour&) const = default;
    static xlat_colour gray(float light) { return {notation::device, nullptr, 1, {light}, nullptr, {}}; }
};

struct xlat_overprint {
    bool on = false;
    bool spares_zeros = false; // In overprint mode 1 a CMYK component of 0 leaves its plate alone.
};

// The current colour, as all writers of a canvas need it.
struct xlat_paint {
    bool paints = true; // It is false for the colorant None and for a null pattern.
    xlat_colour colour;
    std::shared_ptr<const xlat_space> given; // This is the job's space, which keeps `space` alive.
    const xlat_space* space = nullptr;       // The colour's values are in this space.
    xlat_overprint overprint;
    pattern_record* drawn_shading = nullptr; // The output can't hold this shading, so the engine paints it.
    bool only_fills = false;                 // Strokes, text and masks have to become areas first.
};

// `mark` is a box around what will be painted.
rip_status xlat_current_paint(xlat_canvas& canvas, xlat_paint& paint, const device_box& mark = xlat_everywhere);

// Returns the colour to write on a plate; `plate` is null for composite output. Returns nothing if the mark leaves the
// plate as it is.
std::optional<xlat_colour> xlat_colour_on(const xlat_paint& paint, const xlat_plate* plate);

// True if colours of the space can put ink on the plate.
bool xlat_space_has_plate(const xlat_space& space, const xlat_plate& plate);
// Returns how much ink the colour puts on the plate, from 0 to 1.
float xlat_ink_on(const xlat_plate& plate, const xlat_space& space, const xlat_components& values);
// True if a mark in this space leaves the plate alone, instead of knocking it out, when it has no ink for it.
bool xlat_spares_plate(const xlat_space& space, const xlat_plate& plate, bool overprint);

// Writes the operators that lead from one colour to the other. `from` is null when the colour in force is not known.
void xlat_put_colour(const xlat_job& job, const xlat_colour* from, const xlat_colour& to, const xlat_plate* plate,
                     xlat_text& out, xlat_uses& uses);

} // namespace rip

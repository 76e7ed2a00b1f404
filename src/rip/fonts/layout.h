// Where a glyph of a font program stands and how far it advances: the program's metrics, changed by the font's Metrics,
// Metrics2 and CDevProc.
#pragma once

#include "rip/fonts/textrun.h"

#include <unordered_map>

namespace rip {

inline device_point operator+(device_point a, device_point b) { return {a.x + b.x, a.y + b.y}; }
inline device_point operator-(device_point a, device_point b) { return {a.x - b.x, a.y - b.y}; }

// Returns the advance in the character's writing mode, in device space.
inline device_point device_advance(const text_code& c, const glyph_widths& widths) {
    return mtx_distance(c.matrix, c.vertical ? widths.vertical_advance : widths.width);
}

// A glyph's final metrics, in glyph space.
struct glyph_layout : glyph_widths {
    device_point shift; // This moves the outline to the side bearing that Metrics asks for.
    glyph_box box;      // This is the box of the shifted outline.
    bool is_damaged = false;

    // Returns the distance from the current point to the outline's origin.
    device_point device_offset(const text_code& c) const {
        return mtx_distance(c.matrix, c.vertical ? shift - vertical_origin : shift);
    }
};

// What a font's CDevProc has answered, by selector.
struct glyph_layouts : std::unordered_map<uint64_t, glyph_layout> {};

// Returns the glyph's layout. A CDevProc counts only once it has been asked about this glyph.
glyph_layout layout_of(rip_context* ctx, const text_code& c);

// True when the font's CDevProc has to run first. The caller runs it between layout_push_question and
// layout_take_answer.
bool layout_needs_cdevproc(const text_code& c);
rip_status layout_push_question(rip_context* ctx, const text_code& c);
rip_status layout_take_answer(rip_context* ctx, const text_code& c);

} // namespace rip

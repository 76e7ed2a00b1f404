// Text: glyphs at their final places become strings, with the cheapest operator that puts them there.
#pragma once

#include "rip/graphics/device.h"
#include "rip/translator/fonttable.h"

namespace rip {

class xlat_canvas;
class xlat_writer;
struct text_code;

// Glyphs that wait to be written. The font, the matrix and the colour that they need are in force.
struct xlat_run {
    struct glyph {
        const xlat_glyph* shown;
        double x, y;   // its origin
        double dx, dy; // the advance that the output's font gives it
    };
    std::vector<glyph> glyphs;
    bool is_level = true; // All have one baseline.

    // For the matrix that was met last: the space in which it leads along the x axis, and the font's matrix there.
    rip_matrix em_to_device{0, 0, 0, 0, 0, 0};
    rip_matrix space, font_matrix, device_to_space;
};

// The device's `text` operation. `ok`: the engine has to draw the glyphs.
rip_status xlat_show(xlat_canvas& canvas, const text_frame& text);
// Writes the run, which is not empty.
void xlat_flush_text(xlat_writer& writer);

// Writes a path that consists of whole glyphs with charpath. False, with nothing written: it is not of that kind.
bool xlat_put_glyph_path(xlat_canvas& canvas, const rip_path* path, xlat_text& out, xlat_uses& uses);

// Whether a glyph that a procedure draws can be shown here as one of a Type 3 font.
bool xlat_takes_drawn_glyph(xlat_canvas& canvas, const text_code& shown);
xlat_glyph_source xlat_source_of(rip_context* ctx, const text_code& shown);

} // namespace rip

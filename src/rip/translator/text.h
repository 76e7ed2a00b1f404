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
        double x, y;   // The glyph is shown at this point.
        double dx, dy; // The output's font gives it this advance.
    };
    std::vector<glyph> glyphs;
    bool is_level = true; // All glyphs stand on one baseline.

    // The last glyph had the matrix `em_to_device`. `space` is the rotation in which its baseline runs along the x
    // axis, and `font_matrix` is what remains of the matrix there.
    rip_matrix em_to_device{0, 0, 0, 0, 0, 0};
    rip_matrix space, font_matrix, device_to_space;
};

// This is the device's `text` operation. After the answer `ok` the engine has to draw the glyphs.
rip_status xlat_show(xlat_canvas& canvas, const text_frame& text);
// Shows a Type 3 glyph. The matrix leads from its glyph space to the device.
rip_status xlat_show_type3_glyph(xlat_canvas& canvas, const xlat_glyph& glyph, const rip_matrix& m);
// Writes the writer's run, which must not be empty.
void xlat_flush_text(xlat_writer& writer);

// Writes a path that consists of whole glyphs by charpath. Returns false, and writes nothing, for any other path.
bool xlat_put_glyph_path(xlat_canvas& canvas, const rip_path* path, xlat_text& out, xlat_uses& uses);

// True if a glyph that a procedure draws can be shown on this canvas as a glyph of a font.
bool xlat_takes_drawn_glyph(xlat_canvas& canvas, const text_code& shown);
xlat_glyph_source xlat_source_of(rip_context* ctx, const text_code& shown);

} // namespace rip

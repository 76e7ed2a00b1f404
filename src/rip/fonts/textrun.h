// PostScript's text as devices that keep text see it, and as C++ callers show it.
//
// A device with a `text` operation is offered every run before any mask is made: text_frame::run points to a text_run.
// `handled` means that the device has shown it; after `ok` the engine draws it. The engine moves the current point in
// both cases. Nothing in a run outlives the call unless the device takes references of its own.
//
// A glyph that a procedure draws (Type 3) is a run of its own, whose metrics are not known yet:
//
//     text                  handled: the device holds the glyph, has shown it and has set *kept_width. Otherwise:
//     gsave                 the procedure starts, with the CTM leading from glyph space to the glyph's place
//     control::glyph_begin  {glyph_bracket} from setcachedevice or setcharwidth; a device may push another one now
//     ...                   the glyph's marks
//     control::glyph_end    {glyph_bracket} handled: the marks were kept instead of being painted
//     grestore
//     text                  only after that `handled`: the same offer once more, for the device to show what it kept
//
// Every glyph_begin is followed by its glyph_end, also when the procedure fails (see glyph_bracket::failed).
#pragma once

#include "rip/fonts/font.h"
#include "rip/fonts/program.h"

#include <span>

namespace rip {

struct path_glyph;

// One character of a string, and the glyph that its font chooses for it.
struct text_code {
    ps_dict* font; // This font has the glyph. It is the current font, or a descendant that the current font holds.
    // The matrix leads from glyph space to device space. Its translation leads from the current point to the origin.
    rip_matrix matrix;
    // The selector is the glyph's name or CID, or the character code in fonts that have only BuildChar.
    ps_value selector;
    ps_value procedure; // This procedure draws the glyph. It is 0 if the font's program does.
    uint32_t glyph;     // This is the glyph's number in the font's program.
    // In a base font this indexes Encoding; otherwise it is the code that the CMap read. It is -1 from glyphshow.
    int32_t code;
    int32_t root_code; // This code includes the choice of the descendant. widthshow compares it.
    uint8_t nbytes;    // The code took this many bytes of the string, without escapes. It is 0 from glyphshow.
    bool vertical;     // True in writing mode 1.
    bool notdef;       // True for .notdef and CID 0, also when they stand in for a glyph that the font lacks.

    font_record* record() const { return font_of_dict(font)->record; }
};

// A glyph's metrics in glyph space, after Metrics, Metrics2 and CDevProc have had their say.
struct glyph_widths {
    device_point width;            // This is the advance of horizontal writing.
    device_point vertical_advance; // This is the advance of vertical writing.
    device_point vertical_origin;  // The current point of vertical writing lies here.
};

// A glyph at its final place. The points are in device space.
struct text_glyph : text_code, glyph_widths {
    device_point pen;     // This is the current point before the glyph.
    device_point origin;  // The program's outline has its origin here, after side bearings and vertical origins.
    device_point advance; // This leads from `pen` to the next glyph's, and includes spacing and displacements.

    // Returns the matrix from the em square of the program's description to device space, at `origin`. The font must
    // have a program.
    rip_matrix em_to_device() const;
    // Finds the box of the program's outline in device space. Returns false if the glyph is blank.
    bool device_bounds(rip_context* ctx, glyph_box& box) const;
};

// What ashow and widthshow add to the advances, in device space.
struct text_spacing {
    device_point every, chosen;
    int32_t chosen_code = -1; // The glyphs with this `root_code` get the chosen spacing.
};

struct text_run {
    ps_dict* font; // This is the current font, so of a composite font it is the root.
    std::span<const text_glyph> glyphs;
    text_spacing spacing;
    bool positioned; // True when xshow, yshow, xyshow or a C++ caller gave each glyph its place.
    // For a glyph that a procedure draws, the device puts the width here, in glyph space. Otherwise it is null.
    device_point* kept_width;
    bool invisible = false; // A PDF page has text that is only there to be found, as on scanned pages.
};

// What a glyph's procedure has told of it.
struct glyph_bracket {
    ps_dict* font; // This is the font that was current when the show began.
    const text_code* code;
    glyph_widths widths;
    glyph_box box;    // The box counts in the CTM at glyph_begin. It is all 0 after setcharwidth.
    bool cacheable;   // True after setcachedevice: the marks have no colour of their own and are the same each time.
    bool failed;      // True at glyph_end when an error cut the procedure short, and the marks are to be dropped.
    rip_matrix start; // The procedure began with this CTM.
    // The marks may have colours of their own, but can be kept for text of this colour. PostScript's glyphs can't.
    bool keeps_colours = false;
    bool invisible = false; // True when the text isn't to be seen.
};

// ----- showing text from C++, in the current font. These return `again` when procedures have to run first: a frame was
// pushed then, and the caller goes back to the interpreter.

enum class show_purpose : uint8_t {
    paint,
    measure,        // As by stringwidth, the advance is left on the operand stack.
    outline,        // This is what `false charpath` does.
    stroke_outline, // This is what `true charpath` does.
};

// Shows a string from the current point on. `displacements` is empty, or has a device-space advance for each character.
rip_status text_show(rip_context* ctx, std::span<const uint8_t> text, show_purpose purpose = show_purpose::paint,
                     std::span<const device_point> displacements = {});

struct chosen_glyph {
    ps_value selector; // The selector is a name, or a CID in CIDFonts. In base fonts an integer is a character code.
    device_point pen;  // The pen is in device space.
};
// Shows glyphs of a base font or CIDFont as one run, each at its own place. No current point is needed.
rip_status text_show_glyphs(rip_context* ctx, std::span<const chosen_glyph> glyphs,
                            show_purpose purpose = show_purpose::paint);

// ----- glyphs in paths. While a device takes text, charpath puts a path_op::glyph marker in front of each outline of a
// font program, at its origin, and a closing marker after it, at the next current point.

// Finds the glyph of an opening marker that lies at `origin`. Returns false for a closing marker.
bool text_glyph_of_marker(rip_context* ctx, const path_glyph& marker, device_point origin, text_glyph& glyph);

} // namespace rip

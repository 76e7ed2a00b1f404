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
    ps_dict* font;      // that has the glyph: the current font or a descendant, which the current font holds
    rip_matrix matrix;  // from glyph space to device space; its translation leads from the current point to the origin
    ps_value selector;  // the glyph's name or CID; the character code in fonts that have only BuildChar
    ps_value procedure; // that draws the glyph, or 0
    uint32_t glyph;     // the glyph's number in the font's program
    int32_t code;       // in a base font the index into Encoding, else the code that the CMap read; -1 from glyphshow
    int32_t root_code;  // the code with the choice of the descendant in it, as widthshow compares it
    uint8_t nbytes;     // that the code took of the string, without escapes; 0 from glyphshow
    bool vertical;      // writing mode 1
    bool notdef;        // the glyph is .notdef or CID 0, be it that the font lacks the selected one

    font_record* record() const { return font_of_dict(font)->record; }
};

// A glyph's metrics in glyph space, after Metrics, Metrics2 and CDevProc have had their say.
struct glyph_widths {
    device_point width;            // the advance of horizontal writing
    device_point vertical_advance; // the advance of vertical writing
    device_point vertical_origin;  // where the current point of vertical writing lies
};

// A glyph at its final place.
struct text_glyph : text_code, glyph_widths {
    device_point pen;     // the current point before the glyph, in device space
    device_point origin;  // of the program's outline, in device space: side bearings and vertical origins are in it
    device_point advance; // from `pen` to the next glyph's, in device space: spacing and displacements are in it

    // From the em square of the program's description to device space, at `origin`. The font must have a program.
    rip_matrix em_to_device() const;
    // The box of the program's outline in device space. False: the glyph is blank.
    bool device_bounds(rip_context* ctx, glyph_box& box) const;
};

// What ashow and widthshow add to the advances, in device space.
struct text_spacing {
    device_point every, chosen;
    int32_t chosen_code = -1; // a `root_code`
};

struct text_run {
    ps_dict* font; // the current font, which is the root of a composite font
    std::span<const text_glyph> glyphs;
    text_spacing spacing;
    bool positioned;          // xshow, yshow, xyshow or a C++ caller gave each glyph its place
    device_point* kept_width; // null unless a procedure draws the glyph: the device's answer, in glyph space
};

// What a glyph's procedure has told of it.
struct glyph_bracket {
    ps_dict* font; // the current font of the show
    const text_code* code;
    glyph_widths widths;
    glyph_box box;    // in glyph space; all 0 after setcharwidth
    bool cacheable;   // setcachedevice: the marks have no colour of their own and are the same each time
    bool failed;      // at glyph_end: an error cut the procedure short, and the marks are to be dropped
    rip_matrix start; // the CTM that the procedure began with
};

// ----- showing text from C++, in the current font. These answer `again` when procedures have to run first: a frame was
// pushed then, and the caller goes back to the interpreter.

enum class show_purpose : uint8_t {
    paint,
    measure,        // stringwidth: the advance is left on the operand stack
    outline,        // false charpath
    stroke_outline, // true charpath
};

// Shows a string from the current point on. `displacements` is empty, or has a device-space advance for each character.
rip_status text_show(rip_context* ctx, std::span<const uint8_t> text, show_purpose purpose = show_purpose::paint,
                     std::span<const device_point> displacements = {});

struct chosen_glyph {
    ps_value selector; // a name; a CID in CIDFonts; in base fonts an integer is a character code
    device_point pen;  // in device space
};
// Shows glyphs of a base font or CIDFont as one run, each at its own place. No current point is needed.
rip_status text_show_glyphs(rip_context* ctx, std::span<const chosen_glyph> glyphs,
                            show_purpose purpose = show_purpose::paint);

// ----- glyphs in paths. While a device takes text, charpath puts a path_op::glyph marker in front of each outline of a
// font program, at its origin, and a closing marker behind it, at the next current point.

// The glyph of an opening marker that lies at `origin`. False: the marker is a closing one.
bool text_glyph_of_marker(rip_context* ctx, const path_glyph& marker, device_point origin, text_glyph& glyph);

} // namespace rip

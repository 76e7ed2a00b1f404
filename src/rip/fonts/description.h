// What a font program tells of itself, for devices that write fonts into their output.
#pragma once

#include "rip/fonts/cff/writer.h"

#include <functional>
#include <map>

namespace rip {

class glyph_program;
class sfnt_file;
class tt_font;
struct font_record;
struct rip_context;

struct program_description {
    // This holds everything but the glyphs and the encoding: add exported glyphs to a copy, and cff_assemble makes the
    // font. Matrices lead from charstring units to the em square; a CID-keyed font has them in `dicts` alone. The box
    // and the underline are in the program's units. A TrueType program sets only the names, box, angle, pitch and
    // underline.
    cff_build font;

    // These are estimates for font descriptors, in thousandths of the em. They are 0 where the program gives no clue.
    float ascent = 0, descent = 0, cap_height = 0, x_height = 0, stem_h = 0, stem_v = 0;
    bool bold = false;
    bool straight_letters = false; // The letter l has no curves, so the face is taken to have no serifs.
};

struct exported_glyph {
    // The data is a Type 2 charstring without subroutines or accents, whose width is written for the Private DICT of
    // `dict`. In a TrueType font it is the glyph's `glyf` entry, which is empty for a blank glyph.
    byte_buffer data;
    uint8_t dict = 0;         // This one of the description's `dicts` draws the glyph; it is 0 if there are none.
    float advance = 0;        // The advance is in the units of `data`.
    int32_t left_bearing = 0; // Only TrueType glyphs have a left bearing here.
    int32_t origin = 0;       // In a TrueType glyph this is the x of its origin, which can be that of one of its parts.
    std::vector<uint32_t> components; // A composite TrueType glyph refers to these, which may be composite too.
};

// True when the name begins with six capitals and a plus sign.
bool font_name_has_subset_tag(std::string_view name);
inline constexpr size_t subset_tag_length = 7;

// Gives the file the encoding of a font that PostScript has defined.
void copy_encoding(rip_context* ctx, const font_record& font, cff_build& to);

// Copies a glyph and its components into `kept`, under their numbers. Returns false if the glyph is damaged.
bool export_with_components(rip_context* ctx, glyph_program& program, uint32_t glyph,
                            std::map<uint32_t, exported_glyph>& kept);

// ----- for the programs

void describe_tables(const sfnt_file& file, program_description& to);
// Estimates heights and stems from the Private DICT that `to` already holds.
void estimate_from_zones(program_description& to);
// Measures letters for the values that the zones left open. `glyph_of` finds the glyph of a Latin letter, or returns 0.
void estimate_from_letters(rip_context* ctx, glyph_program& program, const std::function<uint32_t(char)>& glyph_of,
                           program_description& to);
bool export_truetype(const tt_font& font, uint32_t glyph, exported_glyph& out);

} // namespace rip

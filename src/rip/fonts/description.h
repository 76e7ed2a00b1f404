// What a font program tells of itself, for devices that write fonts into their output.
#pragma once

#include "rip/fonts/cff/writer.h"

#include <functional>
#include <map>

namespace rip {

class glyph_program;
class sfnt_file;
class tt_font;
struct rip_context;

struct program_description {
    // Everything but the glyphs and the encoding: add exported glyphs to a copy, and cff_assemble makes the font.
    // Matrices lead from charstring units to the em square; a CID-keyed font has them in `dicts` alone. The box and the
    // underline are in the program's units. Of a TrueType program the names, box, angle, pitch and underline are set.
    cff_build font;

    // Estimates for font descriptors, in thousandths of the em; 0 where the program gives no hint.
    float ascent = 0, descent = 0, cap_height = 0, x_height = 0, stem_h = 0, stem_v = 0;
    bool bold = false;
    bool straight_letters = false; // the letter l has no curves, so the face is taken to have no serifs
};

struct exported_glyph {
    // A Type 2 charstring without subroutines or accents, with its width written for the Private DICT of `dict`; or the
    // glyph's `glyf` data, which is empty for a blank glyph.
    byte_buffer data;
    uint8_t dict = 0;                 // which of the description's `dicts` draws it; 0 where there are none
    float advance = 0;                // in the units of `data`
    int32_t left_bearing = 0;         // TrueType
    std::vector<uint32_t> components; // TrueType: the glyphs that `data` refers to, which may have components again
};

// Whether the name begins with six capitals and a plus sign.
bool font_name_has_subset_tag(std::string_view name);

// Copies a glyph and the glyphs that it is made of into `kept`, by their numbers. False: it is damaged.
bool export_with_components(rip_context* ctx, glyph_program& program, uint32_t glyph,
                            std::map<uint32_t, exported_glyph>& kept);

// ----- for the programs

void describe_tables(const sfnt_file& file, program_description& to);
// Heights and stems from the Private DICT that `to` already holds.
void estimate_from_zones(program_description& to);
// What the zones left open. `glyph_of` finds the glyph of a Latin letter, or answers 0.
void estimate_from_letters(rip_context* ctx, glyph_program& program, const std::function<uint32_t(char)>& glyph_of,
                           program_description& to);
bool export_truetype(const tt_font& font, uint32_t glyph, exported_glyph& out);

} // namespace rip

// Writes TrueType fonts that hold some of another font's glyphs.
#pragma once

#include "rip/fonts/description.h"

#include <map>

namespace rip {

// A font to be written. Glyphs go by their numbers in the source; the new font numbers them in that order.
struct tt_build {
    std::string name;
    std::map<uint32_t, byte_buffer> tables;    // by tag; see tt_copy_tables
    std::map<uint32_t, exported_glyph> glyphs; // with glyph 0 and all components
    std::vector<uint32_t> codes;               // the glyphs of up to 256 codes; empty: no character map is written
    bool has_symbol_map = true;                // for Windows, beside the Macintosh one
    bool keeps_style = true;                   // else it is regular, so that nobody makes it bolder still
};

// Takes the tables that don't depend on the choice of glyphs. False: one that every font needs is missing.
bool tt_copy_tables(const sfnt_file& source, tt_build& font);
// The new number of each glyph, by its number in the source.
std::map<uint32_t, uint16_t> tt_new_numbers(const tt_build& font);
// Empty: there are too many glyphs.
byte_buffer tt_assemble(const tt_build& font);

// The same without the glyphs' data, for a PostScript font that has them in its GlyphDirectory. A font that brings its
// own `hmtx` keeps the source's numbers; the glyphs of any other go through tt_renumbered.
byte_buffer tt_assemble_for_directory(const tt_build& font);
byte_buffer tt_renumbered(const exported_glyph& glyph, const std::map<uint32_t, uint16_t>& numbers);

} // namespace rip

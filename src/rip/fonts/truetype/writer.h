// Writes TrueType fonts that hold some of another font's glyphs.
#pragma once

#include "rip/fonts/description.h"

#include <map>

namespace rip {

// A font to be written. Glyphs go by their numbers in the source; the new font numbers them in that order.
struct tt_build {
    std::string name;
    std::map<uint32_t, byte_buffer> tables;    // tt_copy_tables fills these in, by tag.
    std::map<uint32_t, exported_glyph> glyphs; // These must include glyph 0 and all components.
    std::vector<uint32_t> codes; // These are the glyphs of up to 256 codes. Without any, no character map is written.
    bool has_symbol_map = true;  // A symbol map for Windows is written beside the Macintosh one.
    bool keeps_style = true;     // Otherwise the font says that it is regular, so that no reader makes it bolder still.
};

// Copies the tables that don't depend on the choice of glyphs. Returns false if one that every font needs is missing.
bool tt_copy_tables(const sfnt_file& source, tt_build& font);
// Returns the new number of each glyph, by its number in the source.
std::map<uint32_t, uint16_t> tt_new_numbers(const tt_build& font);
// The result is empty if there are too many glyphs.
byte_buffer tt_assemble(const tt_build& font);

// Assembles the font without the glyphs' data, for a PostScript font that has them in its GlyphDirectory. A font that
// brings its own `hmtx` keeps the source's numbers; the glyphs of any other go through tt_renumbered.
byte_buffer tt_assemble_for_directory(const tt_build& font);
byte_buffer tt_renumbered(const exported_glyph& glyph, const std::map<uint32_t, uint16_t>& numbers);

} // namespace rip

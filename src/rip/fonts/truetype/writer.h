// Writes TrueType fonts that hold some of another font's glyphs.
#pragma once

#include "rip/fonts/description.h"

#include <array>
#include <map>
#include <optional>
#include <string>

namespace rip {

// What a simple font has beside its glyphs, so that readers of all kinds find them by the codes of its text.
struct tt_codes {
    std::array<uint32_t, 256> glyphs{};      // This is the glyph of each code, or 0 when the code has none.
    std::map<uint32_t, std::string> names{}; // These are the names of the glyphs.
    // The character map for Windows: characters of Unicode, or else codes of a symbol font. It may be empty, and is
    // left out then.
    std::map<uint16_t, uint32_t> characters{};
    bool is_symbolic = true;
    bool bold = false;
    float ascent = 0, descent = 0; // These are in thousandths of the em.
};

// A font to be written. Glyphs go by their numbers in the source; the new font numbers them in that order.
struct tt_build {
    std::string name;
    std::map<uint32_t, byte_buffer> tables;    // tt_copy_tables fills these in, by tag.
    std::map<uint32_t, exported_glyph> glyphs; // These must include glyph 0 and all components.
    std::optional<tt_codes> codes;             // A CIDFont has no codes of its own.
    bool keeps_style = true; // Otherwise the font says that it is regular, so that no reader makes it bolder still.
};

// Copies the tables that don't depend on the choice of glyphs. Returns false if one that every font needs is missing.
bool tt_copy_tables(const sfnt_file& source, tt_build& font);
// Writes the glyphs' advances and left bearings into `hmtx`, which is empty before, and their count into `hhea`.
void tt_put_metrics(const std::map<uint32_t, exported_glyph>& glyphs, std::map<uint32_t, byte_buffer>& tables);
// Returns the new number of each glyph, by its number in the source.
std::map<uint32_t, uint16_t> tt_new_numbers(const tt_build& font);
// The result is empty if there are too many glyphs.
byte_buffer tt_assemble(const tt_build& font);

// Assembles the font without the glyphs' data, for a PostScript font that has them in its GlyphDirectory. A font that
// brings its own `hmtx` keeps the source's numbers; the glyphs of any other go through tt_renumbered.
byte_buffer tt_assemble_for_directory(const tt_build& font);
byte_buffer tt_renumbered(const exported_glyph& glyph, const std::map<uint32_t, uint16_t>& numbers);
// Returns the glyph's data with its advance and left bearing in front, as a font with MetricsCount 2 has them.
byte_buffer tt_with_metrics(const exported_glyph& glyph);

} // namespace rip

// Text in a CMap of the job's own keeps its codes: the CMap is written, and a Type 0 font joins it to the CIDFont.
#pragma once

#include "rip/translator/fonttable.h"

namespace rip {

struct text_code;

// Null: text in this font is shown by its CIDs. `root` is the current font of the show.
std::shared_ptr<const code_map> xlat_own_cmap(const xlat_job& job, const ps_dict* root);

// The same glyph in the Type 0 font that has the root's CMap; itself, if that CMap would not lead to it.
const xlat_glyph* xlat_glyph_by_code(xlat_job& job, const xlat_glyph& glyph, const ps_dict* root,
                                     const text_code& shown);

// Writes the font, behind those of its CMaps that the document doesn't have yet.
void xlat_write_type0_font(const xlat_options& options, const xlat_font& font, xlat_written_fonts& written,
                           xlat_text& out);

} // namespace rip

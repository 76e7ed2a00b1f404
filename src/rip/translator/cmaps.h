// Text in a CMap of the job's own keeps its codes: the CMap is written, and a Type 0 font joins it to the CIDFont.
#pragma once

#include "rip/translator/fonttable.h"

namespace rip {

// The CMap of a composite font, if the output is to have it too. Without one, text is shown by its CIDs.
struct xlat_job_cmap {
    std::shared_ptr<const code_map> codes;
    std::string_view name;

    explicit operator bool() const { return codes != nullptr; }
};
// `root` is the current font of a PostScript text operator.
xlat_job_cmap xlat_own_cmap(const xlat_job& job, const ps_dict* root);
xlat_job_cmap xlat_own_cmap(const xlat_job& job, const pdf_font_data& font);

// Returns the same glyph in the Type 0 font that has this CMap, where a code of `length` bytes selects it. Returns
// `glyph` itself if there is no CMap, or if the code would lead to another glyph.
const xlat_glyph* xlat_glyph_by_code(xlat_job& job, const xlat_glyph& glyph, const xlat_job_cmap& cmap, uint32_t code,
                                     size_t length);

// Writes the font, after those of its CMaps that the document doesn't have yet.
void xlat_write_type0_font(const xlat_options& options, const xlat_font& font, xlat_written_fonts& written,
                           xlat_text& out);

} // namespace rip

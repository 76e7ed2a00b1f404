// The glyphs that a font wants in place of others in vertical text: by the features `vert` and `vrt2` of GSUB, or else
// by the noncontextual substitutions of `morx` or `mort`. The tables are read in place; damage costs substitutions.
#pragma once

#include "rip/fonts/truetype/sfnt.h"

#include <vector>

namespace rip {

class vertical_substitution {
public:
    // `script` and `language` are tags of GSUB, or 0 for the default.
    vertical_substitution(const sfnt_file& file, uint32_t script, uint32_t language);

    uint32_t apply(uint32_t glyph) const;

private:
    void read_gsub(font_bytes table, uint32_t script, uint32_t language);
    void read_gsub_lookup(font_bytes lookup);
    void read_chains(font_bytes table, bool extended, uint32_t feature_type);

    std::vector<std::vector<font_bytes>> gsub_lookups; // Each lookup is a list of single-substitution subtables.
    std::vector<font_bytes> aat_lookups;
};

} // namespace rip

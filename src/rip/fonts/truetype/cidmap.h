// Compressed CIDMaps: for each CID a character code, from which the font's own map tells the glyph.
#pragma once

#include "rip/fonts/truetype/sfnt.h"

#include <functional>

namespace rip {

struct cid_map_font {
    font_bytes glyphs; // by character code, `width` bytes each, up to the map's largest code
    int width = 2;
    std::map<uint32_t, font_bytes> variations;             // as sfnt_variations gives them
    std::function<uint32_t(uint32_t glyph)> vertical = {}; // the form for vertical lines; may be null
};

// The largest code of a compressed map; -1: it is none.
int64_t cid_map_last_code(font_bytes map);
// Glyphs by CID, two bytes each, or four where codes need more. Empty: the map is damaged.
std::vector<uint8_t> cid_map_expand(font_bytes map, const cid_map_font& font);

} // namespace rip

// Compressed CIDMaps: for each CID a character code, from which the font's own map tells the glyph.
#pragma once

#include "rip/fonts/truetype/sfnt.h"

#include <functional>

namespace rip {

struct cid_map_font {
    font_bytes glyphs; // This holds the glyph of each code up to the map's largest, in `width` bytes.
    int width = 2;
    // These are the font's variation sequences, as sfnt_variations gives them.
    std::map<uint32_t, font_bytes> variations;
    std::function<uint32_t(uint32_t glyph)> vertical = {}; // This finds a glyph's vertical form. It may be empty.
};

// Returns the largest code of a compressed map, or -1 if the data is no such map.
int64_t cid_map_last_code(font_bytes map);
// Returns the glyph of each CID, in two bytes, or in four where codes need more. The result is empty if the map is
// damaged.
std::vector<uint8_t> cid_map_expand(font_bytes map, const cid_map_font& font);

} // namespace rip

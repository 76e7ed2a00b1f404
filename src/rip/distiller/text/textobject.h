// The text operators of a content stream.
#pragma once

#include "rip/distiller/text/fonts.h"

#include <functional>

namespace rip {

// Shows a glyph with its origin where `text_to_device` has its own; the clip and the colours must be in force. Glyphs
// that follow each other on a line are held back, and become one string or one TJ array.
void dist_text_show(dist_content& content, dist_coded_glyph glyph, const rip_matrix& text_to_device);

struct dist_placed_glyph {
    dist_coded_glyph coded;
    rip_matrix text_to_device;
};
// Tells whether exactly these glyphs are held back.
bool dist_text_is_held(dist_content& content, std::span<const dist_placed_glyph> glyphs);
// What `change` writes comes before the glyphs that are held back, so it applies to them too.
void dist_text_change_state(dist_content& content, const std::function<void()>& change);

} // namespace rip

// The text operators of a content stream.
#pragma once

#include "rip/distiller/text/fonts.h"

#include <functional>

namespace rip {

// How the glyphs of a show are painted: the operand of `Tr`.
enum class dist_text_mode : int8_t { fill, stroke, fill_and_stroke, invisible, clip = 7 };

// Shows a glyph with its origin where `text_to_device` has its own; the clip and the colours must be in force. Glyphs
// that follow each other on a line are held back, and become one string or one TJ array.
void dist_text_show(dist_content& content, dist_coded_glyph glyph, const rip_matrix& text_to_device,
                    dist_text_mode mode);

// The glyphs so far may still be stroked, but those that follow must not knock them out.
void dist_text_complete(dist_content& content);

struct dist_placed_glyph {
    dist_coded_glyph coded;
    rip_matrix text_to_device;
};
// Tells whether the last glyphs that are held back are exactly these, and are to be filled.
bool dist_text_is_held(dist_content& content, std::span<const dist_placed_glyph> glyphs);
// Tells whether the stream has this glyph already, painted or invisible, among the last that it got.
bool dist_text_was_shown(dist_content& content, const dist_placed_glyph& glyph);
// The last glyphs that a stream has got, with their places in its own coordinates.
struct dist_shown_glyph {
    const dist_font* font;
    uint16_t code;
    double x, y;
};
std::span<const dist_shown_glyph> dist_text_shown(const dist_content& content);
// The stream has painted a form with these glyphs.
void dist_text_shown_by_form(dist_content& content, std::span<const dist_shown_glyph> glyphs,
                             const rip_matrix& form_to_stream);
// The last `count` glyphs that are held back are stroked too. What `change` writes comes before them.
void dist_text_stroke_held(dist_content& content, size_t count, const std::function<void()>& change);

} // namespace rip

/*
 * Stores Type 3 glyphs as traced outlines in ems, which draw replays.
 */
#include "rip/pdf/bitmapglyphs.h"

#include "rip/fonts/glyphdevices.h"

namespace rip {

bool pdf_bitmap_glyphs::draw(rip_context*, uint32_t code, outline_builder& out, device_point&) {
    const auto found = glyphs.find(code);
    if (found == glyphs.end() || !found->second)
        return false;
    found->second->draw(out);
    return true;
}

bool pdf_bitmap_glyphs::has(uint32_t code) const {
    const auto found = glyphs.find(code);
    return found != glyphs.end() && found->second;
}

void pdf_bitmap_glyphs::add(uint32_t code, const dots_capture& drawn) {
    rip_matrix to_ems;
    // At 4096 pixels to the em, a mark 2048 pixels wide comes out as 0.5 em.
    mtx_concat(to_ems, drawn.to_device, {1 / capture_size, 0, 0, 1 / capture_size, 0, 0});
    // Other drawings get an empty entry, so knows() holds while has() doesn't.
    glyphs[code] = drawn.is_bitmap() ? dot_outline::trace(drawn.rows, drawn.width, drawn.height, to_ems) : std::nullopt;
}

} // namespace rip

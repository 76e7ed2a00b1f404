/*
 * Marks glyphs within a path and later turns the markers back into text. An opening marker packs
 * the code's length, the writing direction and, for a font that is only described, the glyph's
 * number into one word. Reading it back selects the glyph again in a defined font and computes the
 * layout afresh. The records of the markers lie apart from the path's segments, so both have to be
 * walked in step.
 */
#include "rip/fonts/glyphmarkers.h"

#include "rip/fonts/layout.h"
#include "rip/fonts/operators.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/dict.h"

namespace rip {

constexpr uint32_t marker_is_vertical = 0x100; // beside the length of the code
constexpr int marker_glyph_shift = 16;         // The glyph's number lies above both.

// PDF's fonts have dictionaries that only describe them, so a selector doesn't lead to its glyph there.
static bool is_defined(const ps_dict* font) { return ps_dict_get(font, "FontType"_n) != ps_no_value; }

// An opening marker holds the font at its size, the font's dictionary and the selector.
rip_status path_append_glyph_marker(rip_context* ctx, rip_path* path, device_point at, font_instance* sized,
                                    const text_glyph* g) {
    path_slot* slot = path_seg_append_to(ctx, path, path_op::glyph);
    if (!slot)
        return rip_status::VMerror;
    *slot = {at.x, at.y, at.x, at.y};
    // The path gets references of its own to both fonts. For a vertical code of 2 bytes and glyph
    // 5 of a font that is only described, the last word is 2 | 0x100 | 5 << 16 = 0x50102.
    if (g)
        path->glyphs[path->glyph_count - 1] = {ps_ref(ps_value(sized)), ps_ref(ps_value(g->font)), g->selector,
                                               static_cast<uint32_t>(g->code),
                                               g->nbytes | (g->vertical ? marker_is_vertical : 0) |
                                                   (is_defined(g->font) ? 0 : g->glyph << marker_glyph_shift)};
    return rip_status::ok;
}

bool text_glyph_of_marker(rip_context* ctx, const path_glyph& marker, device_point origin, text_glyph& glyph) {
    std::vector<text_code> codes;
    // A record that doesn't hold both fonts gives no glyph, and the caller passes over it.
    if (!marker.sized_font.is_object(type_font_id) || !ps_is_dict(marker.font) ||
        !font_of_dict(marker.font.as<ps_dict>()))
        return false;
    auto* font = marker.font.as<ps_dict>();
    if (!is_defined(font)) {
        codes.emplace_back();
        codes[0].font = font;
        codes[0].selector = marker.selector;
        codes[0].glyph = marker.details >> marker_glyph_shift;
    } else if (failed(text_select(ctx, font, marker.selector, codes)) || codes[0].procedure) {
        return false;
    }
    text_code& c = codes[0];
    c.matrix = marker.sized_font.as<font_instance>()->matrix;
    c.code = c.root_code = static_cast<int32_t>(marker.code);
    // The cast keeps the low 8 bits, the length: 0x50102 gives 2.
    c.nbytes = static_cast<uint8_t>(marker.details);
    c.vertical = marker.details & marker_is_vertical;
    const glyph_layout layout = layout_of(ctx, c);
    glyph = {c, layout, origin - layout.device_offset(c), origin, device_advance(c, layout)};
    return true;
}

rip_status dev_text_runs(rip_context* ctx, const rip_path* path, dev_node* node) {
    std::vector<text_glyph> glyphs;
    // The index moves on at each glyph segment, also where no text comes of it; otherwise later
    // segments would get the wrong records.
    for (uint32_t i = 0, marker = 0; i < path->count; ++i)
        if (text_glyph g; path->ops[i] == path_op::glyph &&
                          text_glyph_of_marker(ctx, path->glyphs[marker++], {path->slots[i].x0, path->slots[i].y0}, g))
            glyphs.push_back(g);
    for (size_t first = 0, end = 0; first < glyphs.size(); first = end) {
        // Only neighbours share a run, so glyphs of the fonts A, A, B, A make three.
        while (end < glyphs.size() && glyphs[end].font == glyphs[first].font)
            ++end;
        const text_run run{glyphs[first].font, std::span(glyphs).subspan(first, end - first), {}, true, nullptr};
        text_frame frame{};
        frame.run = &run;
        if (const rip_status status = send_text(ctx, frame, node);
            status != rip_status::ok && status != rip_status::handled)
            return status;
    }
    return rip_status::ok;
}

} // namespace rip

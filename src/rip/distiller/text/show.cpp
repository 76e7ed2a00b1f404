// Takes the runs of text that the engine offers.
#include "rip/distiller/text/text.h"

#include "rip/distiller/areas.h"
#include "rip/distiller/text/textobject.h"
#include "rip/graphics/gstate.h"

#include <cmath>

namespace rip {
namespace {

enum render_mode : int8_t { mode_fill, mode_stroke, mode_fill_and_stroke, mode_invisible };

bool is_usable(const rip_matrix& m) {
    const double determinant = double{m.a} * m.d - double{m.b} * m.c;
    return determinant != 0 && std::isfinite(determinant + m.tx + m.ty);
}

// `strokes`: the glyphs' own procedures do.
rip_status begin_text_mark(dist_content& content, bool strokes) {
    // The modes that also clip have the same two low bits; the clip itself comes as a path.
    const auto mode = static_cast<int8_t>(content.text_render_mode & mode_invisible);
    RETURN_IF_FAILED(dist_text_mark_begin(content));
    if (mode == mode_fill || mode == mode_fill_and_stroke)
        RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::fill));
    if (mode == mode_stroke || mode == mode_fill_and_stroke) {
        const rip_matrix m = dist_to_stream(content, content.ctx->gs->ctm);
        dist_line_style_sync(content, std::sqrt(std::fabs(m.a * m.d - m.b * m.c)));
        strokes = true;
    }
    if (strokes)
        RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::stroke));
    if (std::exchange(content.emitted.text.render_mode, mode) != mode)
        dist_emit(content, std::to_string(mode) + " Tr\n");
    return rip_status::ok;
}

void count_direction(dist_state& state, const rip_matrix& m, device_point advance) {
    const float x = advance.x * m.a + advance.y * m.c, y = advance.x * m.b + advance.y * m.d;
    if (y == 0 && x != 0)
        ++state.text_directions[x > 0 ? 0 : 2];
    else if (x == 0 && y != 0)
        ++state.text_directions[y > 0 ? 1 : 3];
}

rip_status finish(const dist_content& content) {
    return failed(content.state.error) ? content.state.error : rip_status::handled;
}

// Null where the job's standard allows the missing glyph to be shown.
const char* notdef_objection(dist_state& state) {
    if (dist_pdfx_part(state) == 4)
        return "PDF/X: Regular text references marking notdef glyph - blocking";
    return dist_pdfa_part(state) == 2 ? "PDF/A: Regular text references marking notdef glyph - blocking" : nullptr;
}

rip_status show_program_glyphs(dist_content& content, std::span<const text_glyph> run) {
    dist_state& state = content.state;
    std::vector<const text_glyph*> shown;
    bool visible = false;
    for (const text_glyph& g : run) {
        if (!is_usable(g.em_to_device()) || g.record()->paint_type == 2)
            return rip_status::ok;
        glyph_box box;
        const bool marks =
            g.device_bounds(content.ctx, box) && !dist_clipped_away(content, {box.x0, box.x1, box.y0, box.y1});
        if (g.notdef && marks && notdef_objection(state)) {
            state.fail(rip_status::invalidfont, notdef_objection(state));
            return state.error;
        }
        visible |= marks;
        if (marks || !g.notdef)
            shown.push_back(&g);
    }
    if (!visible)
        return rip_status::handled;

    std::vector<dist_coded_glyph> coded;
    for (const text_glyph* g : shown)
        if (!coded.emplace_back(dist_glyph_capture(state, *g)).font)
            return rip_status::ok;
    RETURN_IF_FAILED(begin_text_mark(content, false));
    for (size_t i = 0; i < shown.size(); ++i) {
        dist_text_show(content, coded[i], shown[i]->em_to_device());
        count_direction(state, content.from_device, shown[i]->advance);
    }
    return finish(content);
}

// Readers disagree about Type 3 glyphs that are painted with a pattern, so those are drawn where they stand.
bool takes_procedures(dist_content& content, const text_code& shown) {
    if (content.kind == dist_content_kind::glyph || !is_usable(shown.matrix))
        return false;
    dist_colour colour;
    return !content.colour_allowed || (!failed(dist_current_colour(content, colour)) && !colour.pattern);
}

rip_status show_kept_procedure(dist_content& content, const text_glyph& shown, device_point& kept_width) {
    const dist_glyph* glyph = dist_type3_glyph(content.state, shown);
    if (!glyph || !takes_procedures(content, shown))
        return rip_status::ok;
    kept_width = glyph->advance;
    const rip_matrix& m = shown.matrix;
    glyph_box box = glyph->box;
    // Fonts that don't know their boxes give empty ones.
    if (!box.empty() &&
        mtx_transform_rect({m.a, m.b, m.c, m.d, shown.origin.x, shown.origin.y}, box.x0, box.y0, box.x1, box.y1) &&
        dist_clipped_away(content, {box.x0, box.x1, box.y0, box.y1}))
        return rip_status::handled;
    RETURN_IF_FAILED(begin_text_mark(content, glyph->strokes));
    const auto scale = static_cast<float>(1 / glyph->font->face.unit);
    dist_text_show(content, {glyph->font, glyph},
                   {m.a * scale, m.b * scale, m.c * scale, m.d * scale, shown.origin.x, shown.origin.y});
    count_direction(content.state, dist_to_stream(content, m), glyph->advance);
    return finish(content);
}

rip_status take_text(rip_context*, const text_frame& frame, dev_node* node) {
    dist_content& content = dist_content_of(node);
    // Text within a glyph would be found twice by a search, and a font that shows itself upsets readers.
    if (!frame.run || content.kind == dist_content_kind::glyph)
        return rip_status::ok;
    const text_run& run = *frame.run;
    return run.kept_width ? show_kept_procedure(content, run.glyphs[0], *run.kept_width)
                          : show_program_glyphs(content, run.glyphs);
}

std::optional<rip_status> text_control(dist_content& content, control code, void* data, int64_t) {
    const auto* bracket = static_cast<const glyph_bracket*>(data);
    if (code == control::glyph_begin)
        return bracket->cacheable && takes_procedures(content, *bracket->code)
                   ? dist_type3_glyph_begin(content, *bracket)
                   : rip_status::ok;
    if (code == control::glyph_end)
        return dist_type3_glyph_end(content, *bracket);
    return std::nullopt;
}

} // namespace

rip_status dist_emit_glyph_path_as_text(dist_content& content, const rip_path* path) {
    // Where glyphs overlap, a path paints once and text paints twice.
    const tr_params& t = content.transparency;
    if (path->glyph_count == 0 || content.kind == dist_content_kind::glyph || content.text_render_mode != mode_fill ||
        t.fill_alpha != 1 || t.mode != blend_mode::normal || t.soft_mask)
        return rip_status::ok;
    std::vector<text_glyph> glyphs;
    bool within_glyph = false;
    for (uint32_t i = 0, marker = 0; i < path->count; ++i) {
        if (path->ops[i] == path_op::glyph) {
            const device_point origin{path->slots[i].x0, path->slots[i].y0};
            text_glyph glyph;
            within_glyph = text_glyph_of_marker(content.ctx, path->glyphs[marker++], origin, glyph);
            if (within_glyph)
                glyphs.push_back(glyph);
        } else if (!within_glyph && path->ops[i] != path_op::move) {
            return rip_status::ok;
        }
    }
    return glyphs.empty() || within_glyph ? rip_status::ok : show_program_glyphs(content, glyphs);
}

const dist_area dist_text_area = {
    .fill_slots = [](dev_class& device) { device.text = take_text; },
    .requests = dist_font_requests,
    .control = text_control,
    .job_end = dist_fonts_emit,
};

} // namespace rip

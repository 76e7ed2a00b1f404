// Takes the runs of text that the engine offers.
#include "rip/distiller/text/text.h"

#include "rip/distiller/areas.h"
#include "rip/distiller/device/device.h"
#include "rip/distiller/text/textobject.h"
#include "rip/fonts/glyphsinplace.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/domjob.h"
#include "rip/pdf/devicetext.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Returns the mode that the page model asks for. Those that also clip have the same two low bits; the clip comes as a
// path.
dist_text_mode wanted_mode(const dist_content& content) {
    return static_cast<dist_text_mode>(content.text_render_mode & static_cast<int32_t>(dist_text_mode::invisible));
}

// The text of PDF pages brings its own mode, which may differ from the one in force.
class mode_override {
public:
    mode_override(dist_content& owner, dist_text_mode mode) : content(owner), before(owner.text_render_mode) {
        content.text_render_mode = static_cast<int32_t>(mode);
    }
    ~mode_override() { content.text_render_mode = before; }
    mode_override(const mode_override&) = delete;
    mode_override& operator=(const mode_override&) = delete;

private:
    dist_content& content;
    const int32_t before;
};

// `drawn` is the glyph if its procedure draws it, and null for the glyphs of font programs.
rip_status begin_text_mark(dist_content& content, const dist_glyph* drawn) {
    const dist_text_mode mode = wanted_mode(content);
    const bool only_fills = mode == dist_text_mode::fill && !drawn;
    RETURN_IF_FAILED(dist_text_mark_begin(content, only_fills ? dist_paint::fill : dist_paint::both));
    if (mode == dist_text_mode::fill || mode == dist_text_mode::fill_and_stroke)
        RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::fill));
    const bool strokes = mode == dist_text_mode::stroke || mode == dist_text_mode::fill_and_stroke;
    if (strokes)
        dist_line_style_sync(content, dist_pen(content).scale);
    if (strokes || (drawn && drawn->strokes))
        RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::stroke));
    return rip_status::ok;
}

void count_direction(dist_state& state, const rip_matrix& m, device_point advance) {
    const auto [x, y] = mtx_distance(m, advance);
    if (y == 0 && x != 0)
        ++state.text_directions[x > 0 ? 0 : 2];
    else if (x == 0 && y != 0)
        ++state.text_directions[y > 0 ? 1 : 3];
}

rip_status finish(const dist_content& content) {
    return failed(content.state.error) ? content.state.error : rip_status::handled;
}

// Returns null where the job's standard allows the missing glyph to be shown.
const char* notdef_objection(dist_state& state) {
    if (dist_pdfx_part(state) == 4)
        return "PDF/X: Regular text references marking notdef glyph - blocking";
    if (dist_pdfa_part(state) >= 2)
        return "PDF/A: Regular text references marking notdef glyph - blocking";
    const dom_globals* dom = state.ctx->dom;
    return dom && dom->job_flags & dom_blocks_notdef ? "Regular text references marking notdef glyph - blocking"
                                                     : nullptr;
}

// A driver may part its words by runs of blanks alone, which leave no mark.
bool is_blank_text(dist_state& state, std::span<const text_glyph> run) {
    glyph_box box;
    return state.params.off_drun_optimizations & font_keeps_blank_text &&
           std::ranges::any_of(run, [](const text_glyph& g) { return !g.notdef; }) &&
           std::ranges::none_of(run, [&](const text_glyph& g) { return g.device_bounds(state.ctx, box); });
}

struct coded_run {
    std::vector<const text_glyph*> glyphs; // There are none when nothing of the run would be seen.
    std::vector<dist_coded_glyph> codes;

    std::vector<dist_placed_glyph> placed() const {
        std::vector<dist_placed_glyph> result;
        for (size_t i = 0; i < glyphs.size(); ++i)
            result.push_back({codes[i], glyphs[i]->em_to_device()});
        return result;
    }

    // Leaves out the glyphs that the stream has shown already. Returns true if there were any.
    bool drop_shown(dist_content& content) {
        size_t kept = 0;
        for (size_t i = 0; i < glyphs.size(); ++i) {
            if (dist_text_was_shown(content, {codes[i], glyphs[i]->em_to_device()}))
                continue;
            glyphs[kept] = glyphs[i];
            codes[kept++] = codes[i];
        }
        const bool drops = kept < glyphs.size();
        glyphs.resize(kept);
        codes.resize(kept);
        return drops;
    }

    void show(dist_content& content, dist_text_mode mode) const {
        content.state.part<glyphs_in_place>().count_text(glyphs.size());
        for (size_t i = 0; i < glyphs.size(); ++i) {
            dist_text_show(content, codes[i], glyphs[i]->em_to_device(), mode);
            count_direction(content.state, content.from_device, glyphs[i]->advance);
        }
    }
};

// Returns `handled` when PDF fonts can show the glyphs. With `culls`, a run that leaves no mark inside the clip comes
// out empty.
rip_status code_glyphs(dist_content& content, std::span<const text_glyph> run, bool culls, coded_run& coded) {
    dist_state& state = content.state;
    bool visible = !culls;
    for (const text_glyph& g : run) {
        if (!mtx_is_usable(g.em_to_device()))
            return rip_status::ok;
        glyph_box box;
        bool marks = g.device_bounds(content.ctx, box);
        if (const device_box place{box.x0, box.x1, box.y0, box.y1}; marks && g.notdef)
            marks = !dist_outside_clip(content, place);
        else if (marks && culls)
            marks = !dist_clipped_away(content, place);
        if (g.notdef && marks && notdef_objection(state)) {
            state.fail(rip_status::invalidfont, notdef_objection(state));
            return state.error;
        }
        visible |= marks;
        if (marks || !g.notdef)
            coded.glyphs.push_back(&g);
    }
    if (!visible && !is_blank_text(state, run))
        coded.glyphs.clear();
    dist_glyph_run_begin(state);
    for (const text_glyph* g : coded.glyphs)
        if (!coded.codes.emplace_back(dist_glyph_capture(state, *g)).font)
            return rip_status::ok;
    return rip_status::handled;
}

// After an error this is false too; whoever then draws the text meets that error again.
bool paints_without_pattern(dist_content& content) {
    dist_colour colour;
    return !failed(dist_current_colour(content, colour)) && !colour.pattern;
}

// pdftoppm 22.12 draws the outlines of text black where their colour is a pattern, and Ghostscript 10.0 forgets their
// dashes. The text of a page model has always been shown that way.
bool readers_agree_on_outlines(dist_content& content) {
    return content.ctx->dom || (!content.ctx->gs->dash && paints_without_pattern(content));
}

// The glyphs of a font with PaintType 2 are stroked with the font's own line width.
rip_status show_stroked_font(dist_content& content, std::span<const text_glyph> run) {
    const dist_pen pen(content), pen_of_font(content, run[0].matrix);
    const auto same_width = [&](const text_glyph& g) {
        return g.record() == run[0].record() && g.matrix == run[0].matrix;
    };
    if (!mtx_is_identity(pen.shape) || !mtx_is_identity(pen_of_font.shape) ||
        wanted_mode(content) != dist_text_mode::fill || !std::ranges::all_of(run, same_width) ||
        !readers_agree_on_outlines(content))
        return rip_status::ok;
    coded_run coded;
    if (const rip_status status = code_glyphs(content, run, false, coded);
        status != rip_status::handled || coded.glyphs.empty())
        return status;
    RETURN_IF_FAILED(dist_text_mark_begin(content));
    RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::stroke));
    dist_line_style_sync(content, pen.scale, run[0].record()->stroke_width * pen_of_font.scale);
    coded.show(content, dist_text_mode::stroke);
    return finish(content);
}

rip_status show_program_glyphs(dist_content& content, std::span<const text_glyph> run) {
    // The page model leaves out itself what isn't wanted; its blanks part words.
    const bool culls = !content.ctx->dom && wanted_mode(content) != dist_text_mode::invisible;
    coded_run coded;
    if (const rip_status status = code_glyphs(content, run, culls, coded);
        status != rip_status::handled || coded.glyphs.empty())
        return status;
    RETURN_IF_FAILED(begin_text_mark(content, nullptr));
    coded.show(content, wanted_mode(content));
    return finish(content);
}

// Where Type 3 glyphs are painted with a pattern, pdftoppm 22.12 covers the page with it, so those are drawn where they
// stand.
bool takes_procedures(dist_content& content, const text_code& shown) {
    return content.kind != dist_content_kind::glyph && mtx_is_usable(shown.matrix) &&
           (wanted_mode(content) == dist_text_mode::invisible || paints_without_pattern(content));
}

void show_drawn(dist_content& content, const dist_glyph& glyph, const rip_matrix& m) {
    const auto scale = static_cast<float>(1 / glyph.font->face.unit);
    content.state.part<glyphs_in_place>().count_text(1);
    content.seen |= glyph.seen;
    dist_text_show(content, {glyph.font, &glyph}, {m.a * scale, m.b * scale, m.c * scale, m.d * scale, m.tx, m.ty},
                   wanted_mode(content));
    count_direction(content.state, dist_to_stream(content, {m.a, m.b, m.c, m.d, 0, 0}), glyph.advance);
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
    RETURN_IF_FAILED(begin_text_mark(content, glyph));
    show_drawn(content, *glyph, {m.a, m.b, m.c, m.d, shown.origin.x, shown.origin.y});
    return finish(content);
}

// A search finds what was drawn where it stands, unless it was text in itself.
rip_status leave_glyph_in_place(dist_content& content, const glyph_bracket& bracket) {
    if (!content.state.part<glyphs_in_place>().end_without_text(bracket))
        return rip_status::ok;
    const dist_glyph& blank = dist_type3_blank(content.state, bracket);
    const auto em = static_cast<float>(1 / blank.font->face.unit);
    device_box place{std::min(blank.advance.x, 0.0F), std::max(blank.advance.x, 0.0F), 0, em};
    if (!mtx_transform_rect(bracket.start, place.x0, place.y0, place.x1, place.y1) || dist_clipped_away(content, place))
        return rip_status::ok;
    const mode_override mode(content, dist_text_mode::invisible);
    RETURN_IF_FAILED(begin_text_mark(content, nullptr));
    show_drawn(content, blank, bracket.start);
    return content.state.error;
}

rip_status show_pdf_run(dist_content& content, const pdf_text_run& run) {
    std::vector<text_glyph> glyphs;
    RETURN_IF_FAILED(pdf_describe_glyphs(content.ctx, run, glyphs));
    if (glyphs.empty())
        return rip_status::ok;
    const mode_override mode(content, run.invisible ? dist_text_mode::invisible : dist_text_mode::fill);
    return show_program_glyphs(content, glyphs);
}

rip_status take_text(rip_context*, const text_frame& frame, dev_node* node) {
    dist_content& content = dist_content_of(node);
    // Text within a glyph would be found twice by a search, and a font that shows itself upsets readers. So it becomes
    // outlines, unless nobody sees it.
    if (content.kind == dist_content_kind::glyph)
        return wanted_mode(content) == dist_text_mode::invisible ? rip_status::handled : rip_status::ok;
    if (!frame.run)
        return frame.pdf_run ? show_pdf_run(content, *frame.pdf_run) : rip_status::ok;
    const text_run& run = *frame.run;
    if (run.kept_width) {
        const mode_override mode(content, run.invisible ? dist_text_mode::invisible : wanted_mode(content));
        return show_kept_procedure(content, run.glyphs[0], *run.kept_width);
    }
    if (const std::vector<text_glyph> others = dist_alias_run(content.ctx, run.glyphs); !others.empty())
        if (const rip_status status = show_program_glyphs(content, others); status != rip_status::ok)
            return status;
    return run.glyphs[0].record()->paint_type == 2 ? show_stroked_font(content, run.glyphs)
                                                   : show_program_glyphs(content, run.glyphs);
}

// The glyphs of such a font are drawn by showing text in the Type 42 font that it brings along.
bool wraps_truetype(rip_context* ctx, const ps_dict* font) {
    return dist_ps_get(ctx, font, "T42Name") != ps_no_value && dist_ps_get(ctx, font, "T42Font") != ps_no_value;
}

rip_status begin_drawn_glyph(dist_content& content, const glyph_bracket& bracket) {
    rip_context* ctx = content.ctx;
    const mode_override mode(content, bracket.invisible ? dist_text_mode::invisible : wanted_mode(content));
    if (wraps_truetype(ctx, bracket.code->font))
        return rip_status::ok;
    if (text_glyph other; content.kind != dist_content_kind::glyph &&
                          dist_alias_glyph(ctx, *bracket.code, dist_type3_em_to_device(bracket), other))
        if (const rip_status status = show_program_glyphs(content, {&other, 1}); status != rip_status::ok)
            return failed(status) ? status : dev_push(ctx, null_device); // which takes the picture of the glyph
    if ((bracket.cacheable || bracket.keeps_colours) && takes_procedures(content, *bracket.code))
        return dist_type3_glyph_begin(content, bracket);
    // The page model brings its own invisible text.
    if (!ctx->dom && content.kind != dist_content_kind::glyph && !bracket.code->vertical &&
        mtx_is_usable(bracket.code->matrix))
        content.state.part<glyphs_in_place>().begin(bracket);
    return rip_status::ok;
}

std::optional<rip_status> text_control(dist_content& content, const control_request& request) {
    if (const auto* bracket = request.as<control::glyph_begin>())
        return begin_drawn_glyph(content, *bracket);
    if (const auto* bracket = request.as<control::glyph_end>()) {
        const rip_status status = leave_glyph_in_place(content, *bracket);
        return failed(status) ? status : dist_type3_glyph_end(content, *bracket);
    }
    if (request.code == control::adapter_text_end) {
        dist_text_complete(content);
        return rip_status::ok;
    }
    return std::nullopt;
}

// Returns the glyphs of the path if it consists of whole glyphs and nothing else.
std::vector<text_glyph> glyphs_of_path(const dist_content& content, const rip_path* path) {
    if (path->glyph_count == 0 || content.kind == dist_content_kind::glyph ||
        wanted_mode(content) != dist_text_mode::fill)
        return {};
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
            return {};
        }
    }
    return within_glyph ? std::vector<text_glyph>() : glyphs;
}

// Readers fill and stroke one glyph after the other, so a glyph's fill would cover the stroke of its neighbour.
bool strokes_touch(const dist_content& content, std::span<const text_glyph> glyphs) {
    // Sharp corners reach further than half the line's width.
    const gstate& gs = *content.ctx->gs;
    const float reach = 2 * gs.half_line_width * std::sqrt(std::fabs(gs.ctm.a * gs.ctm.d - gs.ctm.b * gs.ctm.c));
    std::optional<glyph_box> last;
    for (const text_glyph& glyph : glyphs) {
        glyph_box box;
        if (!glyph.device_bounds(content.ctx, box))
            continue;
        box = {box.x0 - reach, box.y0 - reach, box.x1 + reach, box.y1 + reach};
        if (last && box.x0 < last->x1 && last->x0 < box.x1 && box.y0 < last->y1 && last->y0 < box.y1)
            return true;
        last = box;
    }
    return false;
}

// Where glyphs overlap, a path paints once, and text paints twice in MuPDF 1.21, pdftoppm 22.12 and Ghostscript 10.0.
bool is_opaque(const tr_params& t, float alpha) { return alpha == 1 && t.mode == blend_mode::normal && !t.soft_mask; }

rip_status show_glyph_path(dist_content& content, const rip_path* path, dist_text_mode mode) {
    const std::vector<text_glyph> glyphs = glyphs_of_path(content, path);
    coded_run coded;
    const rip_status status = code_glyphs(content, glyphs, false, coded);
    if (status != rip_status::handled || coded.glyphs.empty())
        return failed(status) ? status : rip_status::ok;
    // A search would find text twice that is painted and also clips. So a path clips in its place, and what else
    // belongs to the clip is there as invisible text.
    const bool is_known = mode == dist_text_mode::clip && coded.drop_shown(content);
    coded.show(content, is_known ? dist_text_mode::invisible : mode);
    dist_flush_marks(content);
    return is_known ? content.state.error : finish(content);
}

// Text that clips is written at once, so that a search finds it even if nothing is painted inside it.
rip_status take_clip(rip_context* ctx, dev_reason reason, dev_node* node) {
    const rip_path* clip = ctx->gs->clip;
    // The device hears of the clip in force before it has its data.
    if (!node->data || reason != reason_setup || !clip || !clip->clip_shape ||
        clip->clip_shape_rule == fill_rule::evenodd)
        return rip_status::ok;
    dist_content& content = dist_content_of(node);
    const std::vector<text_glyph> glyphs = glyphs_of_path(content, clip->clip_shape);
    coded_run coded;
    const rip_status status = code_glyphs(content, glyphs, false, coded);
    if (failed(status))
        return status;
    if (status == rip_status::handled) {
        coded.drop_shown(content);
        if (!coded.glyphs.empty())
            dist_clip_sync(content);
    }
    return content.state.error;
}

} // namespace

bool dist_outlines_character(const dist_content& content, const rip_path* path, int32_t code) {
    const std::vector<text_glyph> glyphs = glyphs_of_path(content, path);
    return glyphs.size() == 1 && glyphs[0].code == code;
}

rip_status dist_fill_glyph_path(dist_content& content, const rip_path* path) {
    if (!is_opaque(content.transparency, content.transparency.fill_alpha))
        return rip_status::ok;
    const std::vector<text_glyph> glyphs = glyphs_of_path(content, path);
    return glyphs.empty() ? rip_status::ok : show_program_glyphs(content, glyphs);
}

rip_status dist_stroke_glyph_path(dist_content& content, const rip_path* path) {
    const bool was_text = content.ctx->dom;
    return was_text || (is_opaque(content.transparency, content.transparency.stroke_alpha) &&
                        readers_agree_on_outlines(content))
               ? show_glyph_path(content, path, dist_text_mode::stroke)
               : rip_status::ok;
}

rip_status dist_stroke_waiting_text(dist_content& content, const rip_path* path) {
    if (!content.text_waits)
        return rip_status::ok;
    const dist_pen pen(content);
    if (!mtx_is_identity(pen.shape) || !dist_stroke_joins_fill(content) || !readers_agree_on_outlines(content))
        return rip_status::ok;
    const std::vector<text_glyph> glyphs = glyphs_of_path(content, path);
    coded_run coded;
    const rip_status status = code_glyphs(content, glyphs, false, coded);
    if (status != rip_status::handled)
        return status;
    const std::vector<dist_placed_glyph> placed = coded.placed();
    dist_colour colour;
    RETURN_IF_FAILED(dist_current_colour(content, colour));
    if (!dist_text_is_held(content, placed) || (colour != content.emitted.fill && strokes_touch(content, glyphs)))
        return rip_status::ok;

    rip_status painted = rip_status::ok;
    dist_text_stroke_held(content, placed.size(), [&] {
        painted = dist_text_mark_begin(content, dist_paint::stroke);
        if (!failed(painted))
            painted = dist_paint_colour_sync(content, dist_side::stroke);
        dist_line_style_sync(content, pen.scale);
    });
    return failed(painted) ? painted : finish(content);
}

rip_status dist_clip_glyph_path(dist_content& content, const rip_path* path) {
    return show_glyph_path(content, path, dist_text_mode::clip);
}

const dist_area dist_text_area = {
    .fill_slots =
        [](dev_class& device) {
            device.text = take_text;
            device.clip = take_clip;
        },
    .requests = dist_font_requests,
    .control = text_control,
    .job_end = dist_fonts_emit,
};

} // namespace rip

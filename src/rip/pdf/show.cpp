// Tf, and the operators that show text: Tj, TJ, ' and ".
//
// A string is laid out as a whole, then filled, stroked and kept for the clip as the rendering mode tells.
#include "rip/fonts/glyphdevices.h"
#include "rip/fonts/glyphmarkers.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/textrun.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/bitmapglyphs.h"
#include "rip/pdf/devicetext.h"
#include "rip/pdf/fonts.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>
#include <utility>

namespace rip {
namespace {

constexpr rip_loss loss_damaged_font{"font is damaged; another one was used", "fonts are damaged; others were used"};
constexpr rip_loss loss_unknown_font{"font is used but not defined; another one was used",
                                     "fonts are used but not defined; others were used"};
constexpr rip_loss loss_no_font{"font is not embedded and no other is installed; its text was left out",
                                "fonts are not embedded and no others are installed; their text was left out"};
constexpr rip_loss loss_characters{"font is not embedded, and some of its characters could not be drawn",
                                   "fonts are not embedded, and some of their characters could not be drawn"};
constexpr rip_loss loss_guessed{"font is not embedded, and its characters were guessed",
                                "fonts are not embedded, and their characters were guessed"};
constexpr rip_loss loss_replaced{"font is not embedded; another one was used",
                                 "fonts are not embedded; others were used"};

// A glyph that a device keeps is captured at this size, in pixels to the em. Most fonts have 1000 units to the em,
// whose coordinates then stay whole numbers.
constexpr float device_capture_size = 1000;

// True if the procedure of a glyph has led to this content.
bool is_within_glyph(const pdf_exec_state* state) {
    for (state = state ? state->parent : nullptr; state; state = state->parent)
        for (const ps_value shows : {"Tj"_xn, "TJ"_xn, "'"_xn, "\""_xn})
            if (state->running_operator == shows)
                return true;
    return false;
}

struct placed_procedure {
    uint32_t code;
    device_point at;
};

// A string or array on its way to the page.
struct text_job {
    rip_context* ctx;
    pdf_exec_state& state;
    ps_value font;                   // counted
    std::vector<shown_glyph> glyphs; // their fonts are counted
    std::vector<placed_procedure> procedures;
    struct run {
        std::span<const uint8_t> text;
        device_point at;
        size_t begin, end; // in `glyphs`, or in `procedures`
    };
    std::vector<run> runs;       // one for each string, or for each glyph
    bool glyph_by_glyph = false; // each is filled and stroked before the next, which may cover it or show it through
    ps_value text;               // counted
    rip_matrix matrix;           // from text space, with the horizontal scaling, to device space
    device_point end;            // where the next glyph goes, in device space

    // While a Type 3 glyph is drawn to see if it is a bitmap, the content's own state waits here.
    std::optional<pdf_gstate> of_text;
    std::shared_ptr<dots_capture> dots;
    pdf_kept_glyph kept;   // It is the glyph that is being drawn, if the device may keep it.
    bool in_group = false; // True while a glyph is drawn in a group of its own.

    text_job(rip_context* c, pdf_exec_state& s, ps_value t)
        : ctx(c), state(s), font(ps_ref(s.gs->text.font)), text(ps_ref(t)) {}
    ~text_job() {
        for (const shown_glyph& g : glyphs)
            ps_unref(ctx, g.font);
        ps_unref(ctx, font);
        ps_unref(ctx, text);
    }
    text_job(const text_job&) = delete;
    text_job& operator=(const text_job&) = delete;

    const pdf_font_data& data() const { return *font.as<pdf_font>()->data; }

    struct painting {
        bool fills, strokes, clips;
    };
    painting how_to_paint() const {
        painting how = painting_of_mode();
        if (pdf_is_clear(state, pdf_paints_of(how.fills, how.strokes)))
            how.fills = how.strokes = false;
        return how;
    }
    painting painting_of_mode() const {
        const int32_t mode = state.gs->text.render_mode, paint = mode & 3;
        if (glyphs_draw_themselves())
            return {!hides_drawn_glyphs(), false, false};
        return {paint == 0 || paint == 2, paint == 1 || paint == 2, mode > 3};
    }
    // Glyphs of Type 3 fonts draw themselves, however text is to be painted. Only since PDF 2.0 does text that merely
    // clips leave them out.
    bool hides_drawn_glyphs() const {
        const int32_t mode = state.gs->text.render_mode;
        return mode == 3 || (mode == 7 && state.document->version >= 2);
    }

    rip_status lay_out() {
        font_make_room(ctx);
        const pdf_text_state& own = state.gs->text;
        const tr_params& transparency = state.gs->transparency;
        const bool composited = !transparency.text_knockout && !tr_is_plain(transparency);
        const painting how = how_to_paint();
        glyph_by_glyph =
            how.strokes &&
            (composited || (how.fills && pdf_colours_differ(state.gs->fill.colour, state.gs->stroke.colour)));
        mtx_concat(line, state.text_object.line_matrix, ctx->gs->ctm);
        mtx_concat(matrix, {own.scale * 0.01F, 0, 0, 1, 0, 0}, line);
        advance({});
        if (ps_is_string(text))
            return add(text.as<ps_string>());
        if (!ps_is_array(text))
            return rip_status::typecheck;
        for (ps_value item : *text.as<ps_array>()) {
            rip_status status = rip_status::ok;
            if (float by; ps_get_float(item, &by)) {
                by *= -0.001F * own.size;
                advance(data().codes && data().codes->vertical ? device_point{0, by} : device_point{by, 0});
            } else if (ps_is_string(item)) {
                status = add(item.as<ps_string>());
            } else if (!ctx->params.repair_broken_pdf) {
                status = rip_status::typecheck;
            }
            if (failed(status))
                return status;
        }
        return rip_status::ok;
    }

private:
    rip_matrix line; // from the start of the line to device space

    // Before PDF 2.0, a substitute that a job has made is painted like the font that it stands for.
    bool glyphs_draw_themselves() const {
        const ps_value substitute = data().shown_by;
        if (!ps_is_dict(substitute))
            return data().type3;
        const ps_dict* dict = substitute.as<ps_dict>();
        return ps_dict_get(dict, "FontType"_n) == ps_value::of_int(3) &&
               (state.document->version >= 2 || ps_dict_get(dict, "DrunFauxFont"_n) == ps_no_value);
    }

    void advance(device_point by) {
        const pdf_text_state& own = state.gs->text;
        device_point& position = state.text_object.position;
        position.x += by.x * own.scale * 0.01F;
        position.y += by.y;
        end = mtx_point(line, {position.x, position.y + own.rise});
    }

    void tell_losses(bool lacks_glyphs) const {
        const pdf_font_data& shown = data();
        const bool is_whole = shown.embedded ? !lacks_glyphs : bool(shown.shown_by);
        if (state.gs->text.render_mode == 3 || (is_whole && !shown.damaged))
            return;
        const std::string_view name = shown.shown_name();
        if (shown.embedded)
            rip_report_loss(ctx, loss_damaged_glyphs, name);
        else if (!shown.record->program && !is_whole)
            rip_report_loss(ctx, loss_no_font, name);
        else if (shown.damaged)
            rip_report_loss(ctx, loss_damaged_font, name);
        else if (lacks_glyphs)
            rip_report_loss(ctx, loss_characters, name);
        else if (shown.guessed)
            rip_report_loss(ctx, loss_guessed, name);
        else if (shown.replaced)
            rip_report_loss(ctx, loss_replaced, name);
    }

    rip_status add(const ps_string* string) {
        const pdf_text_state& own = state.gs->text;
        const rip_matrix& m = matrix;
        const float size = own.size;
        const pdf_font_data& font_data = data();
        const bool vertical = font_data.codes && font_data.codes->vertical;
        font_instance* sized = nullptr;
        float stretch = 1;
        bool from_fallback = false, lacks_glyphs = false, has_replaced = false;
        std::span<const uint8_t> rest(string->bytes, string->length);
        const auto place_of = [&](const pdf_font_data::character& c) -> device_point {
            const device_point back = mtx_distance(m, {c.origin.x * size, c.origin.y * size});
            return {end.x - back.x, end.y - back.y};
        };
        const auto placed = [&] { return procedures.empty() ? glyphs.size() : procedures.size(); };
        if (!glyph_by_glyph)
            runs.push_back({rest, end, placed(), placed()});
        while (!rest.empty()) {
            const pdf_font_data::character c = font_data.next(rest);
            if (glyph_by_glyph)
                runs.push_back({rest.first(c.nbytes), end, placed(), placed()});
            rest = rest.subspan(c.nbytes);
            if (font_data.type3) {
                procedures.push_back({c.glyph.glyph, end});
            } else if (font_data.shown_by) {
                procedures.push_back({c.cid, place_of(c)});
            } else {
                has_replaced |= font_data.embedded && c.glyph.from_fallback;
                lacks_glyphs |= c.glyph.missing || (!c.glyph.from_fallback && font_data.is_damaged(c.glyph.glyph));
                if (!sized || stretch != c.glyph.stretch || from_fallback != c.glyph.from_fallback) {
                    stretch = c.glyph.stretch;
                    from_fallback = c.glyph.from_fallback;
                    const float wide = size * stretch;
                    sized = font_scaled(ctx, from_fallback ? font_data.fallback : font_data.record,
                                        {m.a * wide, m.b * wide, m.c * size, m.d * size, 0, 0});
                    if (!sized)
                        return rip_status::VMerror;
                }
                ps_ref(sized);
                glyphs.push_back({sized, c.glyph.glyph, place_of(c)});
            }
            runs.back().end = placed();
            float extra = own.character_spacing;
            if (c.nbytes == 1 && c.code == 32)
                extra += own.word_spacing;
            advance(vertical ? device_point{0, c.advance.y * size + extra}
                             : device_point{c.advance.x * size + extra, 0});
        }
        if (has_replaced && own.render_mode != 3)
            rip_report_loss(ctx, loss_damaged_font, font_data.shown_name());
        tell_losses(lacks_glyphs);
        return rip_status::ok;
    }
};

struct show_op_frame {
    enum step : uint8_t {
        begin,
        bitmaps, // Type 3
        bitmap_end,
        group,
        fill_colour,
        fill,
        stroke_colour,
        stroke,
        group_end,
        clip,
        drawn_fill, // A font that only PostScript can draw has left a graphics state behind.
        drawn_stroke,
        drawn_clip,
        drawn_run, // Type 3
        capture_end,
        procedure,
        procedure_end,
        end
    };
    text_job* job;        // owned
    size_t index;         // of the next procedure
    size_t run_index;     // of the next run, where they are painted one by one
    size_t piece_end;     // The procedures up to this one are all shown as text, or all drawn where they stand.
    uint32_t looked_at;   // the code of the glyph that may be a bitmap
    uint64_t lent_before; // by the resources around that glyph
    step next;
    bool saved, capturing, bracketed;
    tr_params of_text; // is put aside while a glyph is captured

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        for (;;) {
            const ps_value result = advance(ctx);
            if (result == rip_status::finished)
                return rip_status::ok;
            if (result.is_error()) {
                break_off(ctx);
                if (std::exchange(saved, false))
                    static_cast<void>(gs_pop(ctx));
                static_cast<void>(end_bracket(ctx));
            }
            if (result != rip_status::ok)
                return result;
        }
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason != cleanup_reason::restore) {
            if (job)
                break_off(frame.ctx);
            delete std::exchange(job, nullptr);
        }
        return true;
    }

private:
    using run_list = std::span<const text_job::run>;

    // Ends what is still open when the text isn't shown to its end. Half a glyph is no bitmap.
    void break_off(rip_context* ctx) {
        end_capture(ctx);
        if (job->dots)
            job->dots->has_more = true;
        static_cast<void>(end_bitmap(ctx));
        static_cast<void>(end_kept(ctx, true));
        static_cast<void>(pdf_end_mark_group(ctx, job->state, job->in_group));
        job->state.glyph_group = nullptr; // A glyph without d0 or d1 has left it.
    }

    // A captured glyph serves every run, so it is drawn without the transparency of this one.
    rip_status begin_capture(rip_context* ctx, pdf_drawn_glyph& glyph) {
        capturing = true;
        of_text = job->state.gs->transparency;
        RETURN_IF_FAILED(accepted(dev_ask<control::type3_capture>(ctx, glyph)));
        job->state.gs->transparency = tr_made_plain(of_text);
        return pdf_transparency_state_flush(ctx, job->state, pdf_paints::both);
    }

    void end_capture(rip_context* ctx) {
        if (!std::exchange(capturing, false))
            return;
        job->state.gs->transparency = of_text;
        static_cast<void>(pdf_transparency_state_flush(ctx, job->state, pdf_paints::both));
        static_cast<void>(dev_ask<control::type3_capture_end>(ctx));
    }

    // Draws a glyph that isn't known yet, apart from the page.
    ps_value look_for_bitmap(rip_context* ctx, uint32_t code) {
        const pdf_font_data& font = job->data();
        if (!font.bitmaps) {
            font.bitmaps = font_record_new(ctx, font_type::type3);
            if (!font.bitmaps)
                return rip_status::VMerror;
            font.bitmaps->program = new pdf_bitmap_glyphs;
        }
        if (bitmaps_of(font).knows(code))
            return rip_status::ok;
        pdf_gstate& gs = *job->state.gs;
        pdf_gstate own;
        RETURN_IF_FAILED(pdf_gstate_copy(ctx, gs, own));
        own.saved = gs.saved;
        job->of_text = own;
        job->dots = std::make_shared<dots_capture>();
        looked_at = code;
        lent_before = pdf_resources_lent(job->state.resources);
        job->state.sent_any = false; // Else the device isn't told of a transparency that was in force before.
        const ps_value result = begin_procedure(ctx, {code, {}}, bitmap_end, nullptr);
        if (result != rip_status::ok)
            return result;
        job->dots->has_colour_of_text = true; // A missing glyph is blank.
        return end_bitmap(ctx);
    }

    static pdf_bitmap_glyphs& bitmaps_of(const pdf_font_data& font) {
        return *static_cast<pdf_bitmap_glyphs*>(font.bitmaps->program);
    }

    rip_status end_bitmap(rip_context* ctx) {
        if (!job->of_text)
            return rip_status::ok;
        pdf_gstate_release(ctx, *job->state.gs);
        *job->state.gs = *std::exchange(job->of_text, std::nullopt);
        // A glyph that uses the resources around it may be another bitmap elsewhere.
        job->dots->has_more |= pdf_resources_lent(job->state.resources) != lent_before;
        bitmaps_of(job->data()).add(looked_at, *std::exchange(job->dots, nullptr));
        return pdf_transparency_state_flush(ctx, job->state, pdf_paints::fill);
    }

    // Where all glyphs are bitmaps, they are filled like those of other fonts.
    rip_status show_bitmaps(rip_context* ctx) {
        if (job->procedures.empty())
            return rip_status::ok;
        const pdf_font_data& font = job->data();
        for (const placed_procedure& p : job->procedures)
            if (!bitmaps_of(font).has(p.code))
                return rip_status::ok;
        const rip_matrix& m = job->matrix;
        const float size = job->state.gs->text.size;
        font_instance* sized = font_scaled(ctx, font.bitmaps, {m.a * size, m.b * size, m.c * size, m.d * size, 0, 0});
        if (!sized)
            return rip_status::VMerror;
        for (const placed_procedure& p : job->procedures) {
            ps_ref(sized);
            job->glyphs.push_back({sized, p.code, p.at});
        }
        next = group;
        return rip_status::ok;
    }

    // The strings of a text object are one mark, unless its state says otherwise.
    rip_status join_text_group(rip_context* ctx, pdf_paints paints) const {
        pdf_exec_state& state = job->state;
        if (state.flags & exec_text_group || !state.in_text() || !state.gs->transparency.text_knockout)
            return rip_status::ok;
        bool grouped = false;
        state.flags |= exec_text_group; // The first mark's parameters depend on it.
        const rip_status status = pdf_begin_mark_group(ctx, state, grouped, paints);
        if (!grouped)
            state.flags &= ~uint32_t{exec_text_group};
        return status;
    }

    rip_status end_bracket(rip_context* ctx) {
        return std::exchange(bracketed, false) ? accepted(dev_ask<control::type3_procedure_end>(ctx)) : rip_status::ok;
    }

    ps_value advance(rip_context* ctx) {
        pdf_exec_state& state = job->state;
        const auto [fills, strokes, clips] = job->how_to_paint();
        const pdf_paints paints = pdf_paints_of(fills, strokes);
        const bool by_postscript = ps_is_dict(job->data().shown_by);
        const bool invisible = state.gs->text.render_mode == 3 && !by_postscript;
        const bool has_glyphs = !job->glyphs.empty() || (by_postscript && !job->procedures.empty());
        switch (next) {
        case begin:
            if (rip_status status = pdf_transparency_state_flush(ctx, state, paints); status != rip_status::ok)
                return status;
            if (paints != pdf_paints::nothing)
                RETURN_IF_FAILED(join_text_group(ctx, paints));
            next = job->data().type3 ? drawn_run : group;
            if (job->data().type3 && fills && !dev_text_possible(ctx) && text_takes_masks(ctx))
                next = bitmaps;
            return job->data().type3 && dev_text_possible(ctx) ? pdf_mark_colour(ctx, state, pdf_side::fill)
                                                               : rip_status::ok;
        case bitmaps:
            while (index < job->procedures.size())
                if (const ps_value result = look_for_bitmap(ctx, job->procedures[index++].code);
                    result != rip_status::ok)
                    return result;
            index = 0;
            next = drawn_run;
            return show_bitmaps(ctx);
        case bitmap_end:
            next = bitmaps;
            saved = false;
            RETURN_IF_FAILED(gs_pop(ctx));
            return end_bitmap(ctx);
        case group: // The fill and the stroke of a glyph are one mark.
            next = fill_colour;
            return fills && strokes && !(state.flags & exec_text_group)
                       ? pdf_begin_mark_group(ctx, state, job->in_group, paints)
                       : rip_status::ok;
        case fill_colour:
            next = fill;
            return (fills || (!strokes && dev_text_possible(ctx))) && has_glyphs
                       ? pdf_mark_colour(ctx, state, pdf_side::fill)
                       : rip_status::ok;
        case fill:
            next = stroke_colour;
            if (fills && by_postscript)
                return show_through_postscript(ctx, runs_to_paint(), show_purpose::paint, drawn_fill);
            return fills || invisible ? fill_runs(ctx, invisible) : rip_status::ok;
        case drawn_fill:
            next = stroke_colour;
            saved = false;
            return gs_pop(ctx);
        case stroke_colour:
            next = stroke;
            return strokes && has_glyphs ? pdf_mark_colour(ctx, state, pdf_side::stroke) : rip_status::ok;
        case stroke:
            next = group_end;
            if (strokes && by_postscript)
                return show_through_postscript(ctx, runs_to_paint(), show_purpose::outline, drawn_stroke);
            return strokes ? stroke_text(ctx) : rip_status::ok;
        case drawn_stroke: {
            next = group_end;
            rip_path* path = nullptr;
            RETURN_IF_FAILED(take_outlines(ctx, path));
            const ps_holder held(ctx, path);
            return path->empty() ? rip_status::ok : accepted(send_stroked_path(ctx, path, fill_rule::stroke));
        }
        case group_end:
            next = job->glyph_by_glyph && ++run_index < job->runs.size() ? group : clip;
            return pdf_end_mark_group(ctx, state, job->in_group);
        case clip:
            next = end;
            if (!clips)
                return rip_status::ok;
            if (!state.text_object.clip)
                state.text_object.clip = path_new(ctx, 64);
            if (!state.text_object.clip)
                return rip_status::VMerror;
            if (by_postscript)
                return show_through_postscript(ctx, job->runs, show_purpose::outline, drawn_clip);
            return outlines(ctx, job->runs, state.text_object.clip, true);
        case drawn_clip: {
            next = end;
            rip_path* path = nullptr;
            RETURN_IF_FAILED(take_outlines(ctx, path));
            const ps_holder held(ctx, path);
            return append_subpaths(ctx, state.text_object.clip, path);
        }
        case drawn_run:
            if ((job->hides_drawn_glyphs() && !dev_text_possible(ctx)) || run_index == job->runs.size()) {
                next = end;
                return rip_status::ok;
            }
            return show_drawn_run(ctx, job->hides_drawn_glyphs());
        case capture_end:
            next = drawn_run;
            end_capture(ctx);
            saved = false;
            return gs_pop(ctx);
        case procedure:
            while (index < piece_end) {
                const placed_procedure& glyph = job->procedures[index++];
                if (pdf_text_is_kept(ctx)) {
                    const rip_status offered = offer_glyph(ctx, glyph);
                    if (offered == rip_status::handled)
                        continue;
                    if (offered != rip_status::ok)
                        return offered;
                }
                if (const ps_value result = begin_procedure(ctx, glyph, procedure_end, nullptr);
                    result != rip_status::ok)
                    return result;
            }
            run_index += index == job->runs[run_index].end;
            next = drawn_run;
            return rip_status::ok;
        case procedure_end: {
            next = procedure;
            const rip_status kept = end_kept(ctx, false);
            saved = false;
            RETURN_IF_FAILED(gs_pop(ctx));
            RETURN_IF_FAILED(kept);
            RETURN_IF_FAILED(pdf_end_mark_group(ctx, state, job->in_group));
            RETURN_IF_FAILED(end_bracket(ctx));
            return kept == rip_status::handled ? accepted(job->kept.offer(ctx)) : rip_status::ok;
        }
        case end:
            break;
        }
        return rip_status::finished;
    }

    // The glyphs of the runs are drawn, or their outlines become the current path. `after` follows, which has
    // to leave the graphics state.
    rip_status show_through_postscript(rip_context* ctx, run_list runs, show_purpose purpose, step after) {
        if (runs.empty() || runs.front().begin == runs.back().end)
            return rip_status::ok;
        const pdf_font_data& font = job->data();
        const rip_matrix& m = job->matrix;
        const float size = job->state.gs->text.size;
        next = after;
        RETURN_IF_FAILED(gs_push(ctx));
        saved = true;
        RETURN_IF_FAILED(gs_newpath(ctx));
        gs_set_ctm(ctx, {m.a * size, m.b * size, m.c * size, m.d * size, m.tx, m.ty});
        RETURN_IF_FAILED(font_set_current(ctx, font.shown_by.as<ps_dict>()));
        std::vector<chosen_glyph> glyphs;
        for (size_t i = runs.front().begin; i < runs.back().end; ++i)
            glyphs.push_back({ps_value::of_int(job->procedures[i].code), job->procedures[i].at});
        return text_show_glyphs(ctx, glyphs, purpose);
    }

    // Leaves the graphics state of such glyphs with their outlines, as a new reference.
    rip_status take_outlines(rip_context* ctx, rip_path*& path) {
        path = ctx->gs->path;
        ps_ref(path);
        saved = false;
        const rip_status status = gs_pop(ctx);
        if (failed(status))
            ps_unref(ctx, std::exchange(path, nullptr));
        return status;
    }

    pdf_text_run told_run(const text_job::run& r, std::span<const shown_glyph> glyphs) const {
        const pdf_text_state& own = job->state.gs->text;
        const rip_matrix& m = job->matrix;
        const float size = own.size, spacing = size != 0 ? 1 / size : 0;
        return {.font = &job->data(),
                .text = r.text,
                .matrix = {m.a * size, m.b * size, m.c * size, m.d * size, r.at.x, r.at.y},
                .character_spacing = own.character_spacing * spacing,
                .word_spacing = own.word_spacing * spacing,
                .invisible = false,
                .glyphs = glyphs,
                .document = job->state.document};
    }

    // Offers the text to the devices, some of which take text as such. With `ok` it still has to be drawn.
    rip_status send_run(rip_context* ctx, const text_job::run& r, bool invisible,
                        std::span<const shown_glyph> glyphs = {}, rip_path* path = nullptr, bool clips = false) const {
        if (r.text.empty())
            return rip_status::handled;
        pdf_text_run run = told_run(r, glyphs);
        run.invisible = invisible;
        run.outlines = path;
        run.clips = clips;
        const text_job::painting how = job->how_to_paint();
        run.also_painted = clips && (how.fills || how.strokes);
        text_frame frame{};
        frame.pdf_run = &run;
        return send_text(ctx, frame);
    }

    run_list runs_to_paint() const {
        const run_list all = job->runs;
        return job->glyph_by_glyph && !all.empty() ? all.subspan(run_index, 1) : all;
    }

    std::span<const shown_glyph> glyphs_of(run_list runs) const {
        if (runs.empty())
            return {};
        return std::span(job->glyphs).subspan(runs.front().begin, runs.back().end - runs.front().begin);
    }

    rip_status fill_runs(rip_context* ctx, bool invisible) const {
        const bool apart = !job->state.gs->transparency.text_knockout;
        if (!dev_text_possible(ctx))
            return invisible ? rip_status::ok : accepted(text_fill(ctx, glyphs_of(runs_to_paint()), apart));
        rip_status result = rip_status::ok; // It is `again` if a device has something to run first, as for a shading.
        for (const text_job::run& r : runs_to_paint()) {
            const std::span<const shown_glyph> own = glyphs_of({&r, 1});
            rip_status status = send_run(ctx, r, invisible, own);
            if (status == rip_status::ok && !invisible)
                status = text_fill(ctx, own, apart);
            if (failed(status))
                return status;
            if (status == rip_status::again)
                result = status;
        }
        return result;
    }

    // Devices that write fonts find the glyphs in a path by markers.
    rip_status marked_outlines(rip_context* ctx, const text_job::run& r, rip_path* path) const {
        const std::span<const shown_glyph> glyphs = glyphs_of({&r, 1});
        std::vector<text_glyph> described;
        RETURN_IF_FAILED(pdf_describe_glyphs(ctx, told_run(r, glyphs), described));
        glyph_box box;
        if (std::ranges::none_of(described, [&](const text_glyph& g) { return g.device_bounds(ctx, box); }))
            return rip_status::ok; // Blanks alone don't clip.
        for (size_t i = 0; i < described.size(); ++i) {
            const text_glyph& g = described[i];
            const device_point end{g.pen.x + g.advance.x, g.pen.y + g.advance.y};
            RETURN_IF_FAILED(path_append_glyph_marker(ctx, path, g.origin, glyphs[i].font, &g));
            RETURN_IF_FAILED(text_outline(ctx, glyphs[i], path));
            RETURN_IF_FAILED(path_append_glyph_marker(ctx, path, end, nullptr, nullptr));
        }
        return rip_status::ok;
    }

    rip_status outlines(rip_context* ctx, run_list runs, rip_path* path, bool clips) const {
        if (pdf_text_is_kept(ctx)) {
            for (const text_job::run& r : runs)
                RETURN_IF_FAILED(marked_outlines(ctx, r, path));
            return rip_status::ok;
        }
        for (const shown_glyph& g : glyphs_of(runs))
            RETURN_IF_FAILED(text_outline(ctx, g, path));
        if (!dev_text_possible(ctx))
            return rip_status::ok;
        for (const text_job::run& r : runs)
            RETURN_IF_FAILED(accepted(send_run(ctx, r, false, {}, path, clips)));
        return rip_status::ok;
    }

    rip_status stroke_text(rip_context* ctx) const {
        rip_path* path = path_new(ctx, 64);
        if (!path)
            return rip_status::VMerror;
        const ps_holder held(ctx, path);
        if (rip_status status = outlines(ctx, runs_to_paint(), path, false); failed(status) || path->empty())
            return status;
        return accepted(send_stroked_path(ctx, path, fill_rule::stroke));
    }

    // Type 3: each glyph is content of its own. Devices may keep it, and take text as such once they have its glyphs.
    ps_value show_drawn_run(rip_context* ctx, bool invisible) {
        const text_job::run& r = job->runs[run_index];
        next = procedure;
        piece_end = r.end;
        if (!dev_text_possible(ctx))
            return rip_status::ok;
        // The glyphs of the last run may have set a transparency of their own.
        RETURN_IF_FAILED(pdf_transparency_state_flush(ctx, job->state, pdf_paints::both));
        bool in_place = false;
        for (size_t i = index; i < piece_end; ++i) {
            pdf_drawn_glyph glyph{&job->data(), job->procedures[i].code};
            if (const rip_status status = dev_ask<control::type3_font>(ctx, glyph); failed(status))
                return status;
            else if (status == rip_status::handled)
                if (const ps_value result = begin_procedure(ctx, job->procedures[i], capture_end, &glyph);
                    result != rip_status::ok)
                    return result;
            // Letters that the device has drawn where they stand leave those around them text.
            if (i == index)
                in_place = glyph.is_drawn_in_place;
            else if (in_place != glyph.is_drawn_in_place)
                piece_end = i;
        }
        const text_job::run piece{r.text.subspan(index - r.begin, piece_end - index),
                                  index == r.begin ? r.at : job->procedures[index].at, index, piece_end};
        const rip_status status = send_run(ctx, piece, invisible);
        const bool is_done = invisible && !pdf_text_is_kept(ctx);
        if (status != rip_status::handled && !(status == rip_status::ok && is_done))
            return status;
        index = piece_end;
        next = drawn_run;
        run_index += index == r.end;
        return rip_status::ok;
    }

    rip_matrix glyph_to_device(const placed_procedure& glyph) const {
        const float size = job->state.gs->text.size;
        rip_matrix m = job->matrix;
        m = {m.a * size, m.b * size, m.c * size, m.d * size, glyph.at.x, glyph.at.y};
        mtx_concat(m, job->data().matrix, m);
        return m;
    }

    // Returns `handled` when the device has shown the glyph.
    rip_status offer_glyph(rip_context* ctx, const placed_procedure& glyph) {
        const rip_matrix m = glyph_to_device(glyph);
        if (m.a * m.d == m.b * m.c || !job->data().names[glyph.code].is_name())
            return rip_status::ok;
        RETURN_IF_FAILED(job->kept.choose(ctx, job->state, job->data(), glyph.code, m, job->hides_drawn_glyphs()));
        const rip_status status = job->kept.offer(ctx);
        if (status == rip_status::ok)
            job->state.kept_glyph = &job->kept;
        return status;
    }

    rip_status end_kept(rip_context* ctx, bool has_failed) {
        return std::exchange(job->state.kept_glyph, nullptr) ? job->kept.end(ctx, has_failed) : rip_status::ok;
    }

    // Returns `ok` when there is nothing to draw.
    ps_value begin_procedure(rip_context* ctx, const placed_procedure& glyph, step after, pdf_drawn_glyph* captured) {
        const pdf_font_data& font = job->data();
        pdf_document* doc = job->state.document;
        const ps_value name = font.names[glyph.code];
        if (!name.is_name())
            return rip_status::ok;
        auto* procedures = font.char_procs.as<ps_dict>();
        const ps_value found = pdf_dict_resolve_in_place(ctx, doc, procedures, name.literal());
        if (!pdf_is_stream(found)) {
            if (ps_dict_get(procedures, name.literal()) != ps_no_value)
                rip_report_loss(ctx, loss_damaged_glyphs, font.shown_name());
            return rip_status::ok;
        }
        if (pdf_runs_itself(ctx, job->state, *found.as<pdf_stream>()))
            return rip_status::ok;
        rip_matrix m = glyph_to_device(glyph);
        if (job->dots)
            mtx_concat(m, font.matrix, {pdf_bitmap_glyphs::capture_size, 0, 0, pdf_bitmap_glyphs::capture_size, 0, 0});
        else if (captured) // The numbers of a glyph that is minute here would have no room for its shape.
            mtx_concat(m, font.matrix, {device_capture_size, 0, 0, device_capture_size, 0, 0});
        if (m.a * m.d == m.b * m.c)
            return rip_status::ok;
        auto* stream = found.as<pdf_stream>();
        const ps_value resources = ps_is_dict(font.resources)
                                       ? font.resources
                                       : pdf_dict_resolve_in_place(ctx, doc, stream->dictionary, "Resources"_n);
        const ps_value paint = pdf_form_paintproc_new(ctx, doc, stream, resources, ps_null, false);
        if (paint.is_error())
            return paint;
        const ps_holder held(ctx, paint);
        if (!captured && dev_text_possible(ctx)) {
            RETURN_IF_FAILED(accepted(dev_ask<control::type3_procedure_begin>(ctx)));
            bracketed = true;
        }
        const bool is_composited =
            !captured && !job->dots && job->state.document->composited && !job->hides_drawn_glyphs();
        job->state.glyph_group = is_composited ? &job->in_group : nullptr;
        RETURN_IF_FAILED(gs_push(ctx));
        saved = true;
        RETURN_IF_FAILED(gs_newpath(ctx));
        gs_set_ctm(ctx, m);
        if (captured)
            RETURN_IF_FAILED(begin_capture(ctx, *captured));
        if (job->dots) {
            RETURN_IF_FAILED(push_dots_device(ctx, job->dots));
            RETURN_IF_FAILED(pdf_gstate_reset(ctx, *job->state.gs));
        }
        // The device may still keep the marks of text that isn't to be seen.
        if (!captured && !job->dots && job->hides_drawn_glyphs())
            RETURN_IF_FAILED(dev_push(ctx, null_device));
        job->state.flags &= ~uint32_t{exec_bitmap_letter};
        if (!job->dots && font.bitmaps && font.bitmaps->program && bitmaps_of(font).has(glyph.code))
            job->state.flags |= exec_bitmap_letter;
        next = after;
        return ps_exec(ctx, paint);
    }
};

// A field's new value takes the place of the text in its appearance: it keeps that text's start, middle or end.
rip_status align_replacement(rip_context* ctx, pdf_exec_state& state, ps_value text) {
    device_point& position = state.text_object.position;
    const device_point start = position;
    RETURN_IF_FAILED(text_job(ctx, state, text).lay_out());
    const float old_end = std::exchange(position, start).x;
    RETURN_IF_FAILED(text_job(ctx, state, state.replacement_text).lay_out());
    position = {start.x + (old_end - position.x) * static_cast<float>(std::clamp(state.quadding, 0, 2)) / 2, start.y};
    return rip_status::ok;
}

rip_status show(rip_context* ctx, pdf_exec_state& state, ps_value text) {
    if (!state.gs->text.font.is_object(type_pdf_font))
        return rip_status::invalidfont;
    if (!state.in_text() && !ctx->params.repair_broken_pdf)
        return rip_status::nocurrentpoint;
    if (ps_is_string(state.replacement_text)) {
        RETURN_IF_FAILED(align_replacement(ctx, state, text));
        text = state.replacement_text;
    }
    auto job = std::make_unique<text_job>(ctx, state, text);
    RETURN_IF_FAILED(job->lay_out());
    auto* frame = ps_push_frame<show_op_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->job = job.release();
    return rip_status::again;
}

// For a font that the resources don't have, or that makes no sense.
rip_status choose_stand_in(rip_context* ctx, pdf_exec_state& state, ps_value name, float size) {
    const ps_holder font(ctx, pdf_font_stand_in(ctx, state.document, name));
    return font.get().is_error() ? font.get().status() : pdf_font_choose(ctx, state, font.get(), size);
}

// The appearances of fields often leave their fonts to the form's default resources. The caller's reference, or
// ps_no_value.
ps_value form_default_font(rip_context* ctx, pdf_document* doc, ps_value name) {
    ps_value found = ps_ref(doc->trailer);
    for (const ps_value key : {"Root"_n, "AcroForm"_n, "DR"_n, "Font"_n}) {
        const ps_holder above(ctx, found);
        if (!ps_is_dict(found))
            return ps_no_value;
        found = pdf_dict_get_resolved(ctx, doc, found.as<ps_dict>(), key);
    }
    const ps_holder fonts(ctx, found);
    return ps_ref(ps_dict_get(found, name));
}

rip_status op_font(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    float size;
    if (!ctx->op[-1].is_name() || !ps_get_float(ctx->op[0], &size))
        return rip_status::typecheck;
    const ps_value name = ctx->op[-1].literal();
    const ps_value named = pdf_resource_lookup(state->resources, resource_category::font, name);
    if (named != ps_no_value)
        if (const rip_status asked =
                pdf_font_ask(ctx, state->document, named, [](rip_context* c) { return op_font(c, nullptr); });
            asked == rip_status::again)
            return asked;
    rip_status status = named == ps_no_value ? rip_status::undefined : pdf_font_choose(ctx, *state, named, size);
    if (named == ps_no_value && ctx->params.repair_broken_pdf) {
        if (const ps_holder font(ctx, form_default_font(ctx, state->document, name)); font.get() != ps_no_value)
            status = pdf_font_choose(ctx, *state, font.get(), size);
    }
    if (named == ps_no_value && failed(status) && std::getenv("D_ATTEMPT_TF_WITH_MISSING_FONT_RESOURCE"))
        status = choose_stand_in(ctx, *state, name, size);
    if (failed(status) && status != rip_status::VMerror && ctx->params.repair_broken_pdf) {
        if (ctx->params.block_font_fallback)
            return rip_status::invalidfont;
        rip_report_loss(ctx, loss_unknown_font, "/" + std::string(ps_name_chars(ctx, name)));
        status = choose_stand_in(ctx, *state, "Helvetica"_n, size);
    }
    if (!failed(status))
        ps_pop(ctx, 2);
    return status;
}

enum show_variant { string_alone, with_adjustments, next_line, next_line_spaced };

rip_status op_show(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    const int variant = operator_variant(self), operands = variant == next_line_spaced ? 3 : 1;
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    const ps_value text = *ctx->op;
    if (!(variant == with_adjustments ? ps_is_array(text) : ps_is_string(text)))
        return rip_status::typecheck;
    if (variant == next_line_spaced) {
        float word, character;
        if (!ps_get_float(ctx->op[-2], &word) || !ps_get_float(ctx->op[-1], &character))
            return rip_status::typecheck;
        state->gs->text.word_spacing = word;
        state->gs->text.character_spacing = character;
    }
    if (variant >= next_line)
        pdf_text_next_line(*state);
    const rip_status status = show(ctx, *state, text);
    if (!failed(status))
        ps_pop(ctx, operands);
    return status;
}

// d0 wx wy, d1 wx wy llx lly urx ury: what a glyph of a Type 3 font begins with. After d1 it has the colour of
// the text and no other.
rip_status op_glyph_metrics(rip_context* ctx, ps_object* self) {
    const int operands = operator_variant(self);
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    float metrics[6];
    for (int i = 0; i < operands; ++i)
        if (!ps_get_float(ctx->op[i + 1 - operands], &metrics[i]))
            return rip_status::typecheck;
    ps_pop(ctx, operands);
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!is_within_glyph(state))
        return ctx->params.repair_broken_pdf ? rip_status::ok : rip_status::undefined;
    // The mode is that of the text around. A glyph may be kept, and so looks the same in every mode.
    state->gs->text.render_mode = 0;
    RETURN_IF_FAILED(accepted(dev_ask<control::type3_capture_glyph>(ctx, {metrics, static_cast<size_t>(operands)})));
    if (pdf_kept_glyph* kept = state->parent->kept_glyph) {
        const dev_node* before = ctx->gs->device_chain;
        RETURN_IF_FAILED(kept->begin(ctx, {metrics, static_cast<size_t>(operands)}));
        // What a device keeps serves every text, so it is drawn without the transparency of this one.
        if (ctx->gs->device_chain != before)
            state->gs->transparency = tr_made_plain(state->gs->transparency);
    }
    // After d1 the marks of a glyph are parts of one shape, which is painted once. Others don't knock out each other,
    // as glyphs do.
    if (bool* in_group = std::exchange(state->parent->glyph_group, nullptr);
        in_group && (operands == 6 || state->parent->flags & exec_text_group))
        RETURN_IF_FAILED(pdf_begin_mark_group(ctx, *state, *in_group, pdf_paints::nothing, operands == 6));
    if (operands != 6)
        return rip_status::ok;
    state->flags |= exec_captures_glyph;
    state->gs->stroke.overprint = state->gs->fill.overprint;
    state->gs->transparency.stroke_alpha = state->gs->transparency.fill_alpha;
    if (!dev_text_possible(ctx) && !(ctx->gs->device_flags & dev_glyph_cache) &&
        !(state->parent->flags & exec_bitmap_letter)) { // Bitmaps keep their place.
        const rip_matrix& m = ctx->gs->ctm;
        const device_point pixel = text_pixel({m.tx, m.ty}); // At whole pixels, equal letters look alike.
        gs_set_ctm(ctx, {m.a, m.b, m.c, m.d, pixel.x, pixel.y});
        ctx->gs->flatness = glyph_flatness;
        RETURN_IF_FAILED(begin_letter(ctx));
    }
    return colour_copy(ctx, state->gs->stroke.colour, true, state->gs->fill.colour);
}

} // namespace

rip_status pdf_font_choose(rip_context* ctx, pdf_exec_state& state, ps_value font, float size) {
    const ps_value loaded = pdf_font_load(ctx, state.document, font);
    if (loaded.is_error())
        return loaded.status();
    ps_replace(ctx, state.gs->text.font, loaded);
    state.gs->text.size = size;
    return rip_status::ok;
}

const operator_row pdf_show_operators[] = {
    {"Tf", op_font},
    {"Tj", op_show, string_alone},
    {"TJ", op_show, with_adjustments},
    {"'", op_show, next_line},
    {"\"", op_show, next_line_spaced},
    {"d0", op_glyph_metrics, 2},
    {"d1", op_glyph_metrics, 6},
    {},
};

} // namespace rip

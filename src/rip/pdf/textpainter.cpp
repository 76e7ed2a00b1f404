// Fills and strokes text, and keeps it for the clip, as the rendering mode tells. Glyphs of Type 3 fonts draw
// themselves.
#include "rip/fonts/glyphdevices.h"
#include "rip/fonts/glyphmarkers.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/task.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/bitmapglyphs.h"
#include "rip/pdf/devicetext.h"
#include "rip/pdf/operators.h"
#include "rip/pdf/textlayout.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

namespace rip {
namespace {

// A glyph that a device keeps is captured at this size, in pixels to the em. Most fonts have 1000 units to the em,
// whose coordinates then stay whole numbers.
constexpr float device_capture_size = 1000;

// Draws the glyph of a Type 3 font that isn't known yet apart from the page, to see if it is a bitmap. Meanwhile the
// content's own state waits here.
class bitmap_search {
public:
    const std::shared_ptr<dots_capture> dots = std::make_shared<dots_capture>();

    bitmap_search(rip_context* c, pdf_exec_state& s, pdf_bitmap_glyphs& known, uint32_t glyph)
        : ctx(c), state(s), glyphs(known), code(glyph), lent_before(pdf_resources_lent(s.resources)) {}
    // Half a glyph is no bitmap.
    ~bitmap_search() {
        dots->has_more = true;
        static_cast<void>(end());
    }
    bitmap_search(const bitmap_search&) = delete;
    bitmap_search& operator=(const bitmap_search&) = delete;

    rip_status begin() {
        pdf_gstate own;
        RETURN_IF_FAILED(pdf_gstate_copy(ctx, *state.gs, own));
        own.saved = state.gs->saved;
        of_text = own;
        state.sent_any = false; // Else the device isn't told of a transparency that was in force before.
        return rip_status::ok;
    }
    rip_status end() {
        if (!of_text)
            return rip_status::ok;
        pdf_gstate_release(ctx, *state.gs);
        *state.gs = *std::exchange(of_text, std::nullopt);
        // A glyph that uses the resources around it may be another bitmap elsewhere.
        dots->has_more |= pdf_resources_lent(state.resources) != lent_before;
        glyphs.add(code, *dots);
        return pdf_transparency_state_flush(ctx, state, pdf_paints::fill);
    }

private:
    rip_context* ctx;
    pdf_exec_state& state;
    pdf_bitmap_glyphs& glyphs;
    const uint32_t code;
    const uint64_t lent_before; // by the resources around the glyph
    std::optional<pdf_gstate> of_text;
};

// A device takes the marks of a Type 3 glyph. They serve every run, so they are drawn without the transparency of this
// one.
class glyph_capture {
public:
    glyph_capture(rip_context* c, pdf_exec_state& s) : ctx(c), state(s), of_text(s.gs->transparency) {}
    ~glyph_capture() {
        if (!began)
            return;
        state.gs->transparency = of_text;
        static_cast<void>(pdf_transparency_state_flush(ctx, state, pdf_paints::both));
        static_cast<void>(dev_ask<control::type3_capture_end>(ctx));
    }
    glyph_capture(const glyph_capture&) = delete;
    glyph_capture& operator=(const glyph_capture&) = delete;

    rip_status begin(pdf_drawn_glyph& glyph) {
        began = true;
        RETURN_IF_FAILED(accepted(dev_ask<control::type3_capture>(ctx, glyph)));
        state.gs->transparency = tr_made_plain(of_text);
        return pdf_transparency_state_flush(ctx, state, pdf_paints::both);
    }

private:
    rip_context* ctx;
    pdf_exec_state& state;
    const tr_params of_text;
    bool began = false;
};

// Shows a text that has been laid out.
class text_painter {
public:
    text_painter(rip_context* c, pdf_exec_state& s, ps_value shown) : ctx(c), state(s), text(c, s, shown) {}
    // Ends what is still open when the text isn't shown to its end.
    ~text_painter() {
        static_cast<void>(end_kept(true));
        static_cast<void>(end_glyph());
    }
    text_painter(const text_painter&) = delete;
    text_painter& operator=(const text_painter&) = delete;

    rip_status lay_out() { return text.lay_out(); }

    ps_task paint() {
        const pdf_text_layout::painting how = text.how_to_paint();
        const pdf_paints paints = pdf_paints_of(how.fills, how.strokes);
        co_await pdf_transparency_state_flush(ctx, state, paints);
        if (paints != pdf_paints::nothing)
            co_await join_text_group(paints);
        if (text.data().type3) {
            if (dev_text_possible(ctx))
                co_await pdf_mark_colour(ctx, state, pdf_side::fill);
            else if (how.fills && text_takes_masks(ctx))
                co_await use_bitmaps();
            if (text.glyphs.empty()) {
                co_await draw_runs();
                co_return;
            }
        }
        const bool by_postscript = is_drawn_by_postscript();
        const bool invisible = state.gs->text.render_mode == 3 && !by_postscript;
        const bool has_glyphs = !text.glyphs.empty() || (by_postscript && !text.procedures.empty());
        const size_t at_once = text.glyph_by_glyph ? 1 : text.runs.size();
        for (size_t first = 0; first < text.runs.size(); first += at_once) {
            const run_list runs = run_list(text.runs).subspan(first, at_once);
            if (how.fills && how.strokes && !(state.flags & exec_text_group)) // Both are one mark.
                co_await pdf_begin_mark_group(ctx, state, in_group, paints);
            if ((how.fills || (!how.strokes && dev_text_possible(ctx))) && has_glyphs)
                co_await pdf_mark_colour(ctx, state, pdf_side::fill);
            if (how.fills && by_postscript)
                co_await fill_by_postscript(runs);
            else if (how.fills || invisible)
                co_await fill_runs(runs, invisible);
            if (how.strokes) {
                if (has_glyphs)
                    co_await pdf_mark_colour(ctx, state, pdf_side::stroke);
                co_await stroke_runs(runs);
            }
            co_await pdf_end_mark_group(ctx, state, in_group);
        }
        if (how.clips)
            co_await add_to_clip();
    }

private:
    using run_list = std::span<const pdf_text_layout::run>;

    static bool is_blank(run_list runs) { return runs.empty() || runs.front().begin == runs.back().end; }
    bool is_drawn_by_postscript() const { return ps_is_dict(text.data().shown_by); }

    // The strings of a text object are one mark, unless its state says otherwise.
    rip_status join_text_group(pdf_paints paints) {
        if (state.flags & exec_text_group || !state.in_text() || !state.gs->transparency.text_knockout)
            return rip_status::ok;
        bool grouped = false;
        state.flags |= exec_text_group; // The first mark's parameters depend on it.
        const rip_status status = pdf_begin_mark_group(ctx, state, grouped, paints);
        if (!grouped)
            state.flags &= ~uint32_t{exec_text_group};
        return status;
    }

    // ----- fonts with outlines

    pdf_text_run told_run(const pdf_text_layout::run& r, std::span<const shown_glyph> glyphs) const {
        const pdf_text_state& own = state.gs->text;
        const rip_matrix& m = text.matrix;
        const float size = own.size, spacing = size != 0 ? 1 / size : 0;
        return {.font = &text.data(),
                .text = r.text,
                .matrix = {m.a * size, m.b * size, m.c * size, m.d * size, r.at.x, r.at.y},
                .character_spacing = own.character_spacing * spacing,
                .word_spacing = own.word_spacing * spacing,
                .invisible = false,
                .glyphs = glyphs,
                .document = state.document};
    }

    // Offers the text to the devices, some of which take text as such. With `ok` it still has to be drawn.
    rip_status send_run(const pdf_text_layout::run& r, bool invisible, std::span<const shown_glyph> glyphs = {},
                        rip_path* path = nullptr, bool clips = false) const {
        if (r.text.empty())
            return rip_status::handled;
        pdf_text_run run = told_run(r, glyphs);
        run.invisible = invisible;
        run.outlines = path;
        run.clips = clips;
        const pdf_text_layout::painting how = text.how_to_paint();
        run.also_painted = clips && (how.fills || how.strokes);
        text_frame frame{};
        frame.pdf_run = &run;
        return send_text(ctx, frame);
    }

    std::span<const shown_glyph> glyphs_of(run_list runs) const {
        if (runs.empty())
            return {};
        return std::span(text.glyphs).subspan(runs.front().begin, runs.back().end - runs.front().begin);
    }

    rip_status fill_runs(run_list runs, bool invisible) const {
        const bool apart = !state.gs->transparency.text_knockout;
        if (!dev_text_possible(ctx))
            return invisible ? rip_status::ok : accepted(text_fill(ctx, glyphs_of(runs), apart));
        rip_status result = rip_status::ok; // It is `again` if a device has something to run first, as for a shading.
        for (const pdf_text_layout::run& r : runs) {
            const std::span<const shown_glyph> own = glyphs_of({&r, 1});
            rip_status status = send_run(r, invisible, own);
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
    rip_status marked_outlines(const pdf_text_layout::run& r, rip_path* path) const {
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

    rip_status outlines(run_list runs, rip_path* path, bool clips) const {
        if (pdf_text_is_kept(ctx)) {
            for (const pdf_text_layout::run& r : runs)
                RETURN_IF_FAILED(marked_outlines(r, path));
            return rip_status::ok;
        }
        for (const shown_glyph& g : glyphs_of(runs))
            RETURN_IF_FAILED(text_outline(ctx, g, path));
        if (!dev_text_possible(ctx))
            return rip_status::ok;
        for (const pdf_text_layout::run& r : runs)
            RETURN_IF_FAILED(accepted(send_run(r, false, {}, path, clips)));
        return rip_status::ok;
    }

    // Appends the outlines to the path.
    ps_task add_outlines(run_list runs, rip_path* path, bool clips) {
        if (!is_drawn_by_postscript()) {
            co_await outlines(runs, path, clips);
        } else if (!is_blank(runs)) {
            co_await show_by_postscript(runs, show_purpose::outline);
            const ps_owner traced = ps_share(ctx, ctx->gs->path);
            co_await gs_pop(ctx);
            co_await append_subpaths(ctx, path, traced);
        }
    }

    ps_task stroke_runs(run_list runs) {
        const ps_owner path = path_new(ctx, 64);
        if (!path)
            throw ps_failure{rip_status::VMerror};
        co_await add_outlines(runs, path, false);
        if (!path->empty())
            co_await accepted(send_stroked_path(ctx, path, fill_rule::stroke));
    }

    ps_task add_to_clip() {
        ps_owner<rip_path*>& clip = state.text_object.clip;
        if (!clip)
            clip = path_new(ctx, 64);
        if (!clip)
            throw ps_failure{rip_status::VMerror};
        co_await add_outlines(text.runs, clip, true);
    }

    // ----- fonts that only PostScript can draw

    ps_task fill_by_postscript(run_list runs) {
        if (is_blank(runs))
            co_return;
        co_await show_by_postscript(runs, show_purpose::paint);
        co_await gs_pop(ctx);
    }

    // The glyphs are drawn, or their outlines become the current path. The caller has to leave the graphics state.
    rip_status show_by_postscript(run_list runs, show_purpose purpose) {
        const rip_matrix& m = text.matrix;
        const float size = state.gs->text.size;
        return run_apart({m.a * size, m.b * size, m.c * size, m.d * size, m.tx, m.ty}, [&] {
            RETURN_IF_FAILED(font_set_current(ctx, text.data().shown_by.get().as<ps_dict>()));
            std::vector<chosen_glyph> glyphs;
            for (size_t i = runs.front().begin; i < runs.back().end; ++i)
                glyphs.push_back({ps_value::of_int(text.procedures[i].code), text.procedures[i].at});
            return text_show_glyphs(ctx, glyphs, purpose);
        });
    }

    // What `start` begins has a graphics state of its own, which the caller has to leave unless this fails.
    template<class F> rip_status run_apart(const rip_matrix& m, F start) {
        RETURN_IF_FAILED(gs_push(ctx));
        rip_status status = gs_newpath(ctx);
        if (!failed(status)) {
            gs_set_ctm(ctx, m);
            status = start();
        }
        if (failed(status))
            static_cast<void>(gs_pop(ctx));
        return status;
    }

    // ----- Type 3: each glyph is content of its own

    static pdf_bitmap_glyphs& bitmaps_of(const pdf_font_data& font) {
        return *static_cast<pdf_bitmap_glyphs*>(font.bitmaps->program);
    }

    rip_matrix glyph_to_device(const pdf_placed_procedure& glyph) const {
        const float size = state.gs->text.size;
        rip_matrix m = text.matrix;
        m = {m.a * size, m.b * size, m.c * size, m.d * size, glyph.at.x, glyph.at.y};
        mtx_concat(m, text.data().matrix, m);
        return m;
    }

    // The matrix of a glyph that is drawn apart, with so many pixels to the em.
    rip_matrix glyph_to_em(float pixels) const {
        rip_matrix m;
        mtx_concat(m, text.data().matrix, {pixels, 0, 0, pixels, 0, 0});
        return m;
    }

    // Gives the procedure that draws the glyph, if there is anything to draw.
    rip_status find_procedure(uint32_t code, const rip_matrix& m, ps_holder& procedure) {
        const pdf_font_data& font = text.data();
        pdf_document* doc = state.document;
        const ps_value name = font.names[code];
        if (!name.is_name())
            return rip_status::ok;
        auto* procedures = font.char_procs.get().as<ps_dict>();
        const ps_value found = pdf_dict_resolve_in_place(ctx, doc, procedures, name.literal());
        if (!pdf_is_stream(found)) {
            if (ps_dict_get(procedures, name.literal()) != ps_no_value)
                rip_report_loss(ctx, loss_damaged_glyphs, font.shown_name());
            return rip_status::ok;
        }
        auto* stream = found.as<pdf_stream>();
        if (pdf_runs_itself(ctx, state, *stream) || m.a * m.d == m.b * m.c)
            return rip_status::ok;
        const ps_value resources = ps_is_dict(font.resources)
                                       ? font.resources
                                       : pdf_dict_resolve_in_place(ctx, doc, stream->dictionary, "Resources"_n);
        const ps_value made = pdf_form_paintproc_new(ctx, doc, stream, resources, ps_null, false);
        if (made.is_error())
            return made.status();
        procedure = {ctx, made};
        return rip_status::ok;
    }

    // Where all glyphs are bitmaps, they are filled like those of other fonts.
    ps_task use_bitmaps() {
        const pdf_font_data& font = text.data();
        if (!font.bitmaps) {
            font.bitmaps = {ctx, font_record_new(ctx, font_type::type3)};
            if (!font.bitmaps)
                throw ps_failure{rip_status::VMerror};
            font.bitmaps->program = new pdf_bitmap_glyphs;
        }
        for (const pdf_placed_procedure& p : text.procedures)
            if (!bitmaps_of(font).knows(p.code))
                co_await look_for_bitmap(p.code);
        for (const pdf_placed_procedure& p : text.procedures)
            if (!bitmaps_of(font).has(p.code))
                co_return;
        const rip_matrix& m = text.matrix;
        const float size = state.gs->text.size;
        font_instance* sized = font_scaled(ctx, font.bitmaps, {m.a * size, m.b * size, m.c * size, m.d * size, 0, 0});
        if (!sized)
            throw ps_failure{rip_status::VMerror};
        text.sizes.push_back(ps_share(ctx, sized));
        for (const pdf_placed_procedure& p : text.procedures)
            text.glyphs.push_back({sized, p.code, p.at});
    }

    ps_task look_for_bitmap(uint32_t code) {
        bitmap_search search(ctx, state, bitmaps_of(text.data()), code);
        co_await search.begin();
        const rip_matrix m = glyph_to_em(pdf_bitmap_glyphs::capture_size);
        ps_holder procedure;
        co_await find_procedure(code, m, procedure);
        if (procedure) {
            co_await run_apart(m, [&] {
                RETURN_IF_FAILED(push_dots_device(ctx, search.dots));
                RETURN_IF_FAILED(pdf_gstate_reset(ctx, *state.gs));
                return ps_exec(ctx, procedure);
            });
            co_await gs_pop(ctx);
        } else {
            search.dots->has_colour_of_text = true; // A missing glyph is blank.
        }
        co_await search.end();
    }

    // Devices may keep the glyphs, and take text as such once they have them.
    ps_task draw_runs() {
        const bool is_hidden = text.hides_drawn_glyphs();
        if (is_hidden && !dev_text_possible(ctx))
            co_return;
        for (const pdf_text_layout::run& run : text.runs)
            for (size_t next = run.begin; next < run.end;) {
                size_t end = run.end; // The glyphs up to this one are all shown as text, or all drawn where they stand.
                if (dev_text_possible(ctx)) {
                    co_await give_glyphs(next, end);
                    const pdf_text_layout::run piece{run.text.subspan(next - run.begin, end - next),
                                                     next == run.begin ? run.at : text.procedures[next].at, next, end};
                    const rip_status status = co_await send_run(piece, is_hidden);
                    const bool is_done = is_hidden && !pdf_text_is_kept(ctx);
                    if (status == rip_status::handled || (status == rip_status::ok && is_done))
                        next = end;
                }
                for (; next < end; ++next)
                    co_await draw_glyph(text.procedures[next], is_hidden);
            }
    }

    // Lets the device keep glyphs that it doesn't know yet. Letters that it has drawn where they stand leave those
    // around them text: `end` becomes the first that isn't like the one at `begin`.
    ps_task give_glyphs(size_t begin, size_t& end) {
        // The glyphs of the last run may have set a transparency of their own.
        co_await pdf_transparency_state_flush(ctx, state, pdf_paints::both);
        bool in_place = false;
        for (size_t i = begin; i < end; ++i) {
            pdf_drawn_glyph glyph{&text.data(), text.procedures[i].code};
            const rip_status wanted = co_await dev_ask<control::type3_font>(ctx, glyph);
            if (wanted == rip_status::handled) {
                co_await capture_glyph(glyph);
                co_await dev_ask<control::type3_font>(ctx, glyph);
            }
            if (i == begin)
                in_place = glyph.is_drawn_in_place;
            else if (in_place != glyph.is_drawn_in_place)
                end = i;
        }
    }

    ps_task capture_glyph(pdf_drawn_glyph& glyph) {
        // The numbers of a glyph that is minute here would have no room for its shape.
        const rip_matrix m = glyph_to_em(device_capture_size);
        ps_holder procedure;
        co_await find_procedure(glyph.code, m, procedure);
        if (!procedure)
            co_return;
        {
            glyph_capture capture(ctx, state);
            co_await run_apart(m, [&] {
                RETURN_IF_FAILED(capture.begin(glyph));
                return ps_exec(ctx, procedure);
            });
        }
        co_await gs_pop(ctx);
    }

    ps_task draw_glyph(const pdf_placed_procedure& glyph, bool is_hidden) {
        const pdf_font_data& font = text.data();
        const rip_matrix m = glyph_to_device(glyph);
        if (pdf_text_is_kept(ctx)) {
            const rip_status offered = co_await offer_glyph(glyph.code, m, is_hidden);
            if (offered != rip_status::ok)
                co_return;
        }
        ps_holder procedure;
        co_await find_procedure(glyph.code, m, procedure);
        if (!procedure)
            co_return;
        if (dev_text_possible(ctx)) {
            co_await accepted(dev_ask<control::type3_procedure_begin>(ctx));
            is_announced = true;
        }
        state.glyph_group = state.document->composited && !is_hidden ? &in_group : nullptr;
        state.flags &= ~uint32_t{exec_bitmap_letter};
        if (font.bitmaps && font.bitmaps->program && bitmaps_of(font).has(glyph.code))
            state.flags |= exec_bitmap_letter;
        co_await run_apart(m, [&] {
            if (is_hidden) // The device may still keep the marks of text that isn't to be seen.
                RETURN_IF_FAILED(dev_push(ctx, null_device));
            return ps_exec(ctx, procedure);
        });
        const rip_status taken = end_kept(false);
        co_await gs_pop(ctx);
        co_await taken;
        co_await end_glyph();
        if (taken == rip_status::handled)
            co_await accepted(kept.offer(ctx));
    }

    // Returns `handled` when the device has shown the glyph.
    rip_status offer_glyph(uint32_t code, const rip_matrix& m, bool is_hidden) {
        const pdf_font_data& font = text.data();
        if (m.a * m.d == m.b * m.c || !font.names[code].is_name())
            return rip_status::ok;
        RETURN_IF_FAILED(kept.choose(ctx, state, font, code, m, is_hidden));
        const rip_status status = kept.offer(ctx);
        if (status == rip_status::ok)
            state.kept_glyph = &kept;
        return status;
    }

    rip_status end_kept(bool has_failed) {
        return std::exchange(state.kept_glyph, nullptr) ? kept.end(ctx, has_failed) : rip_status::ok;
    }

    rip_status end_glyph() {
        state.glyph_group = nullptr; // A glyph without d0 or d1 has left it.
        state.flags &= ~uint32_t{exec_bitmap_letter};
        const rip_status status = pdf_end_mark_group(ctx, state, in_group);
        if (failed(status) || !std::exchange(is_announced, false))
            return status;
        return accepted(dev_ask<control::type3_procedure_end>(ctx));
    }

    rip_context* ctx;
    pdf_exec_state& state;
    pdf_text_layout text;
    bool in_group = false; // A mark, or a drawn glyph, is in a group of its own.

    pdf_kept_glyph kept;       // the glyph that is being drawn, if the device may keep it
    bool is_announced = false; // The devices were told that the marks of a glyph follow.
};

// A field's new value takes the place of the text in its appearance: it keeps that text's start, middle or end.
rip_status align_replacement(rip_context* ctx, pdf_exec_state& state, ps_value text) {
    device_point& position = state.text_object.position;
    const device_point start = position;
    RETURN_IF_FAILED(pdf_text_layout(ctx, state, text).lay_out());
    const float old_end = std::exchange(position, start).x;
    RETURN_IF_FAILED(pdf_text_layout(ctx, state, state.replacement_text).lay_out());
    position = {start.x + (old_end - position.x) * static_cast<float>(std::clamp(state.quadding, 0, 2)) / 2, start.y};
    return rip_status::ok;
}

} // namespace

rip_status pdf_text_show(rip_context* ctx, pdf_exec_state& state, ps_value text) {
    if (!state.gs->text.font.is_object(type_pdf_font))
        return rip_status::invalidfont;
    if (!state.in_text() && !ctx->params.repair_broken_pdf)
        return rip_status::nocurrentpoint;
    if (ps_is_string(state.replacement_text)) {
        RETURN_IF_FAILED(align_replacement(ctx, state, text));
        text = state.replacement_text;
    }
    auto painter = std::make_unique<text_painter>(ctx, state, text);
    RETURN_IF_FAILED(painter->lay_out());
    return ps_push_task(ctx, "@PDFopexec"_n, std::move(painter), &text_painter::paint);
}

} // namespace rip

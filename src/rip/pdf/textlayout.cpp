/*
 * Turns the operand of a text operator, a string or an array of strings and numbers, into glyphs
 * with their places on the device. lay_out() prepares the matrices and then passes each string to
 * add(), which fills the lists of runs, glyphs, procedures and scaled fonts. advance() moves the
 * pen after each glyph and number. The pen is kept in the text object of the execution state, so
 * the next operator continues where this one ended. Nothing is painted here, but fonts and
 * characters that had to be replaced or left out are reported on the way.
 */
#include "rip/pdf/textlayout.h"

#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

namespace rip {
namespace {

constexpr rip_loss loss_damaged_font{"font is damaged; another one was used", "fonts are damaged; others were used"};
constexpr rip_loss loss_no_font{"font is not embedded and no other is installed; its text was left out",
                                "fonts are not embedded and no others are installed; their text was left out"};
constexpr rip_loss loss_characters{"font is not embedded, and some of its characters could not be drawn",
                                   "fonts are not embedded, and some of their characters could not be drawn"};
constexpr rip_loss loss_guessed{"font is not embedded, and its characters were guessed",
                                "fonts are not embedded, and their characters were guessed"};
constexpr rip_loss loss_replaced{"font is not embedded; another one was used",
                                 "fonts are not embedded; others were used"};

} // namespace

// The low two bits choose fill, stroke, both or neither, and modes from 4 on also add to the clip.
// Mode 6 has paint 2, so it fills, strokes and clips; mode 3 does none of these. Glyphs that are
// drawn by procedures bring their own painting, so the bits don't apply to them.
pdf_text_layout::painting pdf_text_layout::painting_of_mode() const {
    const int32_t mode = state.gs->text.render_mode, paint = mode & 3;
    if (glyphs_draw_themselves())
        return {!hides_drawn_glyphs(), false, false};
    return {paint == 0 || paint == 2, paint == 1 || paint == 2, mode > 3};
}

rip_status pdf_text_layout::lay_out() {
    font_make_room(ctx);
    const pdf_text_state& own = state.gs->text;
    const tr_params& transparency = state.gs->transparency;
    const bool composited = !transparency.text_knockout && !tr_is_plain(transparency);
    const painting how = how_to_paint();
    // Where neighbouring glyphs overlap, the fill of one can cover the stroke of the one before.
    // That shows if the two colours differ or if marks are composited singly, and then add() makes
    // a run for each glyph instead of one for the string.
    glyph_by_glyph = how.strokes &&
                     (composited || (how.fills && pdf_colours_differ(state.gs->fill.colour, state.gs->stroke.colour)));
    // `line` leaves out the horizontal scale because advance() applies that to the position
    // itself. `matrix`, which shapes the glyphs, includes it: a scale of 50 halves their x axis.
    mtx_concat(line, state.text_object.line_matrix, ctx->gs->ctm);
    mtx_concat(matrix, {own.scale * 0.01F, 0, 0, 1, 0, 0}, line);
    // A move by nothing, which computes `end` for the first glyph.
    advance({});
    if (ps_is_string(text))
        return add(text.get().as<ps_string>());
    if (!ps_is_array(text))
        return rip_status::typecheck;
    for (ps_value item : *text.get().as<ps_array>()) {
        rip_status status = rip_status::ok;
        // Numbers are thousandths of the font size and count backwards: -250 at size 12 moves the
        // pen 3 units on, 250 moves it 3 back. In vertical writing they act along y.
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

// A substitute dictionary overrules the font's own type. It must have FontType 3, and in documents
// of a version below 2 it must also lack the key DrunFauxFont.
bool pdf_text_layout::glyphs_draw_themselves() const {
    const ps_value substitute = data().shown_by;
    if (!ps_is_dict(substitute))
        return data().type3;
    const ps_dict* dict = substitute.as<ps_dict>();
    return ps_dict_get(dict, "FontType"_n) == ps_value::of_int(3) &&
           (state.document->version >= 2 || ps_dict_get(dict, "DrunFauxFont"_n) == ps_no_value);
}

// The scale acts on x alone: at 50, a move of 10 becomes 5. The rise goes into `end` but not into
// the position, or it would add up from glyph to glyph.
void pdf_text_layout::advance(device_point by) {
    const pdf_text_state& own = state.gs->text;
    device_point& position = state.text_object.position;
    position.x += by.x * own.scale * 0.01F;
    position.y += by.y;
    end = mtx_point(line, {position.x, position.y + own.rise});
}

// Reports at most one loss for a string, and the order of the tests decides which. Text in mode 3
// is invisible, so nothing is missed there. A font that isn't embedded counts as whole only if
// shown_by is set; otherwise it goes on to the tests below.
void pdf_text_layout::tell_losses(bool lacks_glyphs) const {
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

rip_status pdf_text_layout::add(const ps_string* string) {
    constexpr uint64_t bytes_per_glyph = 100; // here and in the devices
    // Reckons with one glyph for each byte, the most that a string can give; two-byte codes need
    // half of that.
    if (!mem_may_take(ctx, (glyphs.size() + string->length) * bytes_per_glyph))
        return rip_status::VMerror;
    RETURN_IF_FAILED(rip_spend(ctx, string->length * platform::work_budget::per_mark)); // whether they show or not
    const pdf_text_state& own = state.gs->text;
    const rip_matrix& m = matrix;
    const float size = own.size;
    const pdf_font_data& font_data = data();
    const bool vertical = font_data.codes && font_data.codes->vertical;
    font_instance* sized = nullptr;
    float stretch = 1;
    bool from_fallback = false, lacks_glyphs = false, has_replaced = false;
    std::span<const uint8_t> rest(string->bytes, string->length);
    // `end` is where the pen stands on the device. The origin of the glyph is scaled by the font
    // size and taken off as a distance, without the translation of the matrix.
    const auto place_of = [&](const pdf_font_data::character& c) -> device_point {
        const device_point back = mtx_distance(m, {c.origin.x * size, c.origin.y * size});
        return {end.x - back.x, end.y - back.y};
    };
    const auto placed = [&] { return procedures.empty() ? glyphs.size() : procedures.size(); };
    // A run begins empty, and its end is moved up after each glyph. Its indices refer to
    // `procedures` if that has entries, and otherwise to `glyphs`.
    if (!glyph_by_glyph)
        runs.push_back({rest, end, placed(), placed()});
    while (!rest.empty()) {
        // The loop relies on next() taking at least one byte and no more than are left.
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
            // Glyphs in a row with the same stretch and the same source share one scaled font. The
            // stretch widens x alone: size 10 with stretch 0.8 gives 8 across and 10 in height.
            if (!sized || stretch != c.glyph.stretch || from_fallback != c.glyph.from_fallback) {
                stretch = c.glyph.stretch;
                from_fallback = c.glyph.from_fallback;
                const float wide = size * stretch;
                sized = font_scaled(ctx, from_fallback ? font_data.fallback : font_data.record,
                                    {m.a * wide, m.b * wide, m.c * size, m.d * size, 0, 0});
                if (!sized)
                    return rip_status::VMerror;
                // This share keeps the scaled font alive for the glyphs that point to it.
                sizes.push_back(ps_share(ctx, sized));
            }
            glyphs.push_back({sized, c.glyph.glyph, place_of(c)});
        }
        runs.back().end = placed();
        // Word spacing belongs to the one-byte code 32, whatever glyph it shows. A two-byte code
        // with the value 32 doesn't get it.
        float extra = own.character_spacing;
        if (c.nbytes == 1 && c.code == 32)
            extra += own.word_spacing;
        // The width is multiplied by the size but the spacing isn't: a width of 0.5 at size 12
        // with a spacing of 1 moves the pen by 7.
        advance(vertical ? device_point{0, c.advance.y * size + extra} : device_point{c.advance.x * size + extra, 0});
    }
    if (has_replaced && own.render_mode != 3)
        rip_report_loss(ctx, loss_damaged_font, font_data.shown_name());
    tell_losses(lacks_glyphs);
    return rip_status::ok;
}

} // namespace rip

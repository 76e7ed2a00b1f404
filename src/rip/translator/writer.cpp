/*
 * Turns the graphics state and the marks of the engine into compact PostScript text. `mirror`
 * holds what the output's interpreter has in force, so that parameters are written just when they
 * differ, and `saved` keeps its copies for the open levels. A mark first follows clip and
 * screening, then sets matrix and colour, and then formats its path. Fills and clips wait in
 * `waiting`, so that the next mark with the same path can be joined with them. Therefore flush()
 * has to come before text that would change or overtake what waits.
 */
#include "rip/translator/writer.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/names.h"
#include "rip/translator/canvas.h"
#include "rip/translator/captures.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace rip {
namespace {

// The pen in the canvas's coordinates: a size, and a shape that changes no area.
struct stroke_pen {
    // The square root of the area factor: a matrix of 4 0 0 1 gives scale 2 and the shape 2 0 0
    // 0.5, while 2 0 0 2 gives scale 2 and the identity.
    float scale = 0;
    rip_matrix shape; // the identity for a round one; else just as it is written

    explicit stroke_pen(const rip_matrix& m) {
        scale = static_cast<float>(std::sqrt(std::fabs(double{m.a} * m.d - double{m.b} * m.c)));
        const auto alike = [this](float x, float y) { return std::fabs(x - y) <= 1e-4F * scale; };
        const auto written = [this](float x) { return static_cast<float>(xlat_matrix_element(x / scale)); };
        // The pen is round if the matrix only turns and scales evenly, with or without a
        // reflection; the two halves test these cases, within a tolerance relative to the scale.
        const bool round = (alike(m.a, m.d) && alike(m.b, -m.c)) || (alike(m.a, -m.d) && alike(m.b, m.c));
        // A scale of 0 keeps the initial shape, which also avoids a division by zero in `written`.
        if (!round && scale > 0)
            shape = {written(m.a), written(m.b), written(m.c), written(m.d), 0, 0};
    }
};

// A dash array of nothing but zeros counts as a solid line.
bool is_dashed(const gstate& gs) {
    return gs.dash && std::ranges::any_of(gs.dash->all(), [](float length) { return length > 0; });
}

std::string_view by_rule(fill_rule rule, std::string_view nonzero, std::string_view evenodd) {
    return rule == fill_rule::evenodd ? evenodd : nonzero;
}

} // namespace

// For a page `mirror` starts from the state a page begins with. For other canvases most parameters
// stay unknown, and an unknown value differs from any other, so its first use writes it.
xlat_writer::xlat_writer(xlat_canvas& owner, const xlat_plate* ink) : canvas(owner), plate(ink), out(owner.job.spool) {
    const gstate& gs = *canvas.ctx->gs;
    const bool is_page = canvas.kind == xlat_canvas_kind::page;
    // A canvas other than a page starts from the clip in force now, so only later changes count
    // against it.
    clips.emplace_back(canvas.ctx, is_page ? nullptr : gs.clip);
    mirror.flatness = gs.flatness;
    if (is_page) {
        mirror.overprint = false;
        // The device may have another default, which suits it unless the source's lines are to keep their full width.
        mirror.stroke_adjust = true;
        mirror.cap = mirror.join = 0;
        mirror.width = 1;
        mirror.miter_limit = 10;
        // The same pair that put_line_state uses for a solid line.
        mirror.dash = {0, 0};
    }
    if (is_page && plate)
        out << xlat_string{plate->name} << (plate->process ? static_cast<int>(*plate->process) + 1 : -1) << " ink\n";
    if (canvas.kind == xlat_canvas_kind::form) // Its caller has selected them.
        out.fail(xlat_current_screening(canvas.job, mirror.screening));
}

// ----- what waits

// Interpreters limit the length of a procedure, so a long one becomes a row of procedures.
void xlat_writer::allow_break() {
    constexpr int64_t longest_part = 30000;
    // Text that is no procedure needs no breaks.
    const bool is_file =
        !canvas.is_captured() || (canvas.kind == xlat_canvas_kind::form && canvas.job.options.level == 3);
    if (is_file || out.size() - last_break < longest_part)
        return;
    out << "}+{\n";
    // Being nonzero from now on, this also tells move_into to add the outer braces.
    last_break = out.size();
}

void xlat_writer::move_into(xlat_text& procedure) {
    // This must come first: closing writes the text that still waits, and may itself cause the
    // first break.
    close_levels();
    procedure << (last_break ? "{" : "");
    procedure.splice(out);
    procedure << (last_break ? "}+\n" : "");
}

void xlat_writer::put_path(std::string_view text, bool closes_itself) {
    constexpr size_t piece = 8000;
    // Filling and clipping close open subpaths by themselves, so a final C is dropped, but not its
    // line's predecessor's newline. A stroke needs it, since closing makes a join instead of two
    // caps.
    if (closes_itself && text.ends_with("\nC\n"))
        text.remove_suffix(2);
    while (!text.empty()) {
        // A piece ends at the first newline from byte 8000 on, or at the end of the text, so a
        // break never splits a line.
        const size_t length = std::min(text.find('\n', piece), text.size() - 1) + 1;
        allow_break();
        out << text.substr(0, length);
        text.remove_prefix(length);
    }
}

void xlat_writer::flush() {
    if (!run.glyphs.empty()) {
        allow_break();
        xlat_flush_text(*this);
    }
    if (!waiting.fills && !waiting.clips)
        return;
    put_path(waiting.text.view(), true);
    // One operator serves each case: `f` only fills, `W` only clips, and `F` does both with a
    // single path. The star stands for the even-odd rule.
    if (!waiting.clips)
        out << by_rule(waiting.rule, "f\n", "f*\n");
    else
        out << (waiting.fills ? by_rule(waiting.rule, "F\n", "F*\n") : by_rule(waiting.rule, "W\n", "W*\n"));
    waiting.fills = waiting.clips = false;
}

// The text goes to `formatted` and not to `out`, so that fill() and stroke() can compare it with
// the path that waits. Failures are kept in `out` and come back through its status.
void xlat_writer::format_path(const rip_path* path, const rip_matrix& space, path_use use) {
    formatted.clear();
    xlat_put_path(canvas, path, space, use, formatted, uses);
    out.fail(formatted.status());
    constexpr uint64_t per_byte = 2 * platform::work_budget::per_byte;
    out.fail(rip_spend(canvas.ctx, formatted.view().size() * per_byte));
}

void xlat_writer::wait_with_path(fill_rule rule) {
    // Swapping saves a copy, but leaves the old text in `formatted`, which is of no use until
    // format_path fills it again.
    std::swap(waiting.text, formatted);
    waiting.rule = rule;
}

// ----- levels

void xlat_writer::open_level() {
    // What waits belongs to the outer level, so it has to be written before the `q`.
    flush();
    out << "q\n";
    saved.push_back(mirror);
}

void xlat_writer::close_level() {
    // A fill that waits with the same path is still painted, as a plain `f`.
    waiting.clips = false; // Nothing is left for it to clip.
    flush();
    out << "Q\n";
    // `Q` brings back the state at the matching `q`, and the mirror has to do the same.
    mirror = std::move(saved.back());
    saved.pop_back();
}

// The clip isn't written yet: if a fill with the same path and rule comes next, flush() writes
// both with one operator.
void xlat_writer::clip(const rip_path* shape, fill_rule rule) {
    flush();
    set_matrix(identity_matrix);
    format_path(shape, identity_matrix, path_use::fill);
    wait_with_path(rule);
    waiting.clips = true;
}

void xlat_writer::open_enclosure() {
    open_level();
    // Clips within the enclosure are counted from the present one, apart from those outside.
    clips.emplace_back(canvas.ctx, canvas.ctx->gs->clip);
}

void xlat_writer::close_enclosure(std::string_view last_line) {
    // Clips made inside have to go before the level that encloses them. `last_line` is written
    // while that level is still open.
    clips.back().close_all(*this);
    clips.pop_back();
    flush();
    out << last_line;
    close_level();
}

void xlat_writer::close_levels() {
    // The first entry belongs to the canvas itself and stays in the list; only its clips are
    // closed.
    while (clips.size() > 1)
        close_enclosure("");
    clips.back().close_all(*this);
    flush();
}

rip_status xlat_writer::follow_state(const xlat_colour* colour) {
    // This may open or close levels and so change `mirror`, which is why the screening is read
    // from it afterwards.
    clips.back().follow(canvas.ctx->gs->clip, *this);
    xlat_screening wanted = mirror.screening;
    // A cell only notes the transfer functions at its first mark, and a glyph notes nothing. For
    // both `wanted` stays equal to the mirror, so no screening is written.
    if (canvas.kind == xlat_canvas_kind::cell && !canvas.cell_transfer) {
        xlat_screening current;
        RETURN_IF_FAILED(xlat_current_screening(canvas.job, current));
        canvas.cell_transfer = current.transfer;
    } else if (canvas.kind != xlat_canvas_kind::cell && canvas.kind != xlat_canvas_kind::glyph) {
        RETURN_IF_FAILED(xlat_current_screening(canvas.job, wanted));
        // A coloured cell is painted with the functions that are in force when its pattern is made.
        const pattern_record* pattern = colour && colour->pattern ? canvas.ctx->gs->colour.pattern : nullptr;
        if (pattern && pattern->tiling && pattern->tiling->paint_type == 1)
            wanted.transfer = xlat_cell_transfer(canvas.job, *pattern);
    }
    if (wanted != mirror.screening) {
        flush();
        if (wanted.transfer != mirror.screening.transfer && mirror.colour && mirror.colour->pattern)
            mirror.colour.reset(); // Its cell has the functions before, so the pattern has to be made anew.
        xlat_select_screening(std::exchange(mirror.screening, wanted), wanted, out, uses);
    }
    return out.status();
}

// For marks that can't be joined with a waiting path.
rip_status xlat_writer::begin_mark(const xlat_colour* colour) {
    RETURN_IF_FAILED(follow_state(colour));
    flush();
    allow_break();
    return out.status();
}

// ----- parameters

void xlat_writer::set_matrix(const rip_matrix& m) {
    if (m == mirror.matrix)
        return;
    // What waits was formatted for the old matrix.
    flush();
    mirror.matrix = m;
    const bool moves = m.tx != 0 || m.ty != 0, turns = m.b != 0 || m.c != 0;
    // A pure rotation is written as an angle from 0 to 360: 0 1 -1 0 becomes 90, and 0 -1 1 0
    // becomes 270.
    if (!moves && turns && m.a == m.d && m.b == -m.c && std::fabs(m.a * m.d - m.b * m.c - 1) < 1e-6F) {
        const double degrees = std::atan2(m.b, m.a) * 180 / std::numbers::pi;
        out << xlat_number{degrees < 0 ? degrees + 360 : degrees} << "rr\n";
    } else if (moves || turns) {
        out << m << "rm\n";
    } else if (mtx_is_identity(m)) {
        out << "ri\n";
    } else if (m.a == m.d) {
        out << xlat_number{m.a, xlat_matrix_decimals(m.a)} << "_ rs\n";
    } else {
        out << xlat_number{m.a, xlat_matrix_decimals(m.a)} << xlat_number{m.d, xlat_matrix_decimals(m.d)} << "rs\n";
    }
}

// On a plate, what overprints is left out instead.
bool xlat_writer::has_overprint() const {
    const gstate& gs = *canvas.ctx->gs;
    // The mode matters only while overprint is on, so a difference in it is ignored otherwise and
    // is made good once overprint is switched on.
    return !canvas.takes_colour || plate ||
           (mirror.overprint == gs.overprint() && (!gs.overprint() || mirror.overprint_mode == gs.overprint_mode()));
}

// Doesn't flush, unlike set_overprint, because stroke() also calls it through put_colour in the
// middle of a mark.
void xlat_writer::put_overprint() {
    const gstate& gs = *canvas.ctx->gs;
    if (has_overprint())
        return;
    if (std::exchange(mirror.overprint, gs.overprint()) != gs.overprint())
        out << (gs.overprint() ? "O " : "o ");
    if (gs.overprint() && std::exchange(mirror.overprint_mode, gs.overprint_mode()) != gs.overprint_mode())
        out << (gs.overprint_mode() ? "om1 " : "om0 ");
}

void xlat_writer::set_overprint() {
    if (has_overprint())
        return;
    flush();
    put_overprint();
}

void xlat_writer::set_intent(ps_value intent) {
    if (canvas.job.options.level < 3 || !intent.is_name() || mirror.intent == ps_name_chars(canvas.ctx, intent))
        return;
    flush();
    mirror.intent = ps_name_chars(canvas.ctx, intent);
    out << xlat_name{mirror.intent} << " fscr\n";
}

bool xlat_writer::has_colour(const xlat_colour& colour) const {
    return !canvas.takes_colour || mirror.colour == colour;
}

void xlat_writer::put_colour(const xlat_colour& colour) {
    put_overprint();
    if (has_colour(colour))
        return;
    // The former colour is passed along, or null if it isn't known.
    xlat_put_colour(canvas.job, mirror.colour ? &*mirror.colour : nullptr, colour, plate, out, uses);
    mirror.colour = colour;
}

void xlat_writer::set_colour(const xlat_colour& colour) {
    if (colour.resource && colour.resource->is_cie)
        set_intent(canvas.ctx->gs->rendering_intent);
    if (has_colour(colour) && has_overprint())
        return;
    // A clip that waits doesn't mind the colour, and may yet be filled.
    if (waiting.fills || !waiting.clips)
        flush();
    put_colour(colour);
    out << '\n';
}

// Called after the path has been written, which works because none of these operators touches the
// current path.
void xlat_writer::put_line_state(float scale) {
    const gstate& gs = *canvas.ctx->gs;
    // Stores the new value and tells whether it differs from the known one; an empty one always
    // differs.
    const auto changes = [](auto& known, auto value) { return std::exchange(known, value) != value; };
    if (canvas.job.options.level > 1 && changes(mirror.stroke_adjust, gs.stroke_adjust()))
        out << (gs.stroke_adjust() ? "l2{true setstrokeadjust}if " : "l2{false setstrokeadjust}if ");
    if (changes(mirror.cap, static_cast<int>(gs.cap())))
        out << *mirror.cap << " J ";
    if (changes(mirror.join, static_cast<int>(gs.join())))
        out << *mirror.join << " j ";
    if (changes(mirror.flatness, gs.flatness))
        out << xlat_real{gs.flatness} << " i ";
    if (changes(mirror.miter_limit, gs.miter_limit))
        out << xlat_real{gs.miter_limit} << " M ";
    // The serial number stands for the dash array, so the lengths needn't be compared. The scale
    // belongs to the key because the lengths are written multiplied by it.
    if (changes(mirror.dash, is_dashed(gs) ? std::pair(gs.dash_serial, scale) : std::pair(0, 0.0F))) {
        out << '[';
        for (const float length : is_dashed(gs) ? gs.dash->all() : std::span<const float>())
            out << xlat_real{length * scale} << ' ';
        out << ']' << xlat_number{is_dashed(gs) ? gs.dash->offset * scale : 0, canvas.digits} << "d ";
    }
    // The pen's scale is worked into the width: half a width of 0.5 at scale 2 gives 2.
    // Differences of rounding size are not worth an operator.
    const float width = 2 * std::fabs(gs.half_line_width) * scale;
    if (!mirror.width || std::fabs(width - *mirror.width) > 1e-5F * width) {
        out << xlat_real{width} << " w ";
        mirror.width = width;
    }
}

// ----- marks

// Level 1 has no patterns. Of the prolog's operators only the plain ones emulate them, so the path can't be joined with
// another mark, and no other colour may follow in the same level.
void xlat_writer::tile(const rip_path* path, fill_rule rule, const xlat_colour& colour) {
    set_matrix(identity_matrix);
    open_level();
    // The colour goes around `mirror`, which stays right because close_level takes the colour back
    // along with the level.
    xlat_put_colour(canvas.job, nullptr, colour, plate, out, uses);
    out << '\n';
    format_path(path, identity_matrix, path_use::fill);
    put_path(formatted.view(), true);
    out << by_rule(rule, "f\n", "f*\n");
    close_level();
}

rip_status xlat_writer::fill(const rip_path* path, fill_rule rule, const xlat_colour& colour) {
    RETURN_IF_FAILED(follow_state(&colour));
    if (colour.pattern && canvas.job.options.level == 1) {
        tile(path, rule, colour);
        return out.status();
    }
    set_matrix(identity_matrix);
    set_colour(colour);
    format_path(path, identity_matrix, path_use::fill);
    // Joins only with a clip that waits unfilled and has the same rule and the same text; else
    // this path becomes the one that waits.
    if (waiting.fills || waiting.rule != rule || !waiting.clips || waiting.text.view() != formatted.view()) {
        flush();
        wait_with_path(rule);
    }
    waiting.fills = true;
    return out.status();
}

rip_status xlat_writer::stroke(const rip_path* path, const xlat_colour& colour) {
    const gstate& gs = *canvas.ctx->gs;
    const stroke_pen pen(canvas.from_engine(gs.ctm));
    RETURN_IF_FAILED(follow_state(&colour));
    // Fills wait under the identity, so for a pen that isn't round this writes them out, and only
    // round pens can join a fill.
    set_matrix(pen.shape);
    if (colour.resource && colour.resource->is_cie)
        set_intent(gs.rendering_intent);
    format_path(path, pen.shape, is_dashed(gs) ? path_use::dashed_stroke : path_use::solid_stroke);

    const bool also_fills = waiting.fills && !waiting.clips && waiting.text.view() == formatted.view();
    // The fill's path is the one written below, so it must not be written again by a later flush.
    // `waiting.rule` stays valid for the operator.
    waiting.fills &= !also_fills;
    if (!also_fills) {
        flush();
        set_colour(colour);
    }
    put_path(formatted.view(), false);
    put_line_state(pen.scale);
    if (!also_fills) {
        out << "s\n";
    } else if (has_colour(colour) && has_overprint()) {
        out << by_rule(waiting.rule, "=b\n", "=b*\n");
    } else {
        // The stroke's colour must not take effect before the fill, so it is handed to the
        // operator as a procedure.
        out << '{';
        put_colour(colour);
        out << by_rule(waiting.rule, "}b\n", "}b*\n");
    }
    return out.status();
}

} // namespace rip

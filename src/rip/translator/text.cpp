/*
 * Turns the glyphs that the engine shows into PostScript text in fonts of the job. The entry
 * points bring PostScript runs, PDF runs and drawn Type 3 glyphs into one form, a glyph with a
 * matrix from its em to the device, and pass them to each writer that takes the colour. There they
 * gather in the writer's run, measured in a space turned along the baseline, until a glyph doesn't
 * fit or the font changes; then run_writer picks an operator for them. The writer's mirror tells
 * which font is selected in the output, so pending glyphs must be written before it changes.
 * Functions that return rip_status::ok have left the text to be drawn in another way, while
 * rip_status::handled means that nothing remains to be done.
 */
#include "rip/translator/text.h"

#include "rip/fonts/entries.h"
#include "rip/fonts/textrun.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/names.h"
#include "rip/pdf/fonts.h"
#include "rip/translator/canvas.h"
#include "rip/translator/cmaps.h"
#include "rip/translator/job.h"
#include "rip/translator/type3.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace rip {
namespace {

struct placed_text {
    const xlat_glyph* glyph;
    rip_matrix em_to_device;
};

// How far a glyph may lie from its place.
double tolerance_of(const xlat_canvas& canvas) { return 10 * std::pow(0.1, canvas.digits); }

// ----- fonts and strings

void need_font(const xlat_font& font, xlat_uses& uses) {
    uses.add(font.uses); // They grow with a Type 3 font's glyphs.
    if (font.descendant)
        need_font(*font.descendant, uses);
    // What follows is needed once for each font. The lines above have to run every time, for the
    // descendant as well, because the uses of a Type 3 font may have grown since.
    if (!uses.fonts.insert(font.number).second)
        return;
    uses.need(xlat_part::text);
    if (font.kind == xlat_font_kind::type3)
        uses.need(xlat_part::type3_fonts);
    // Type 42 fonts are counted as level 2 and CID fonts as level 3, whatever else the page needs.
    if (font.kind == xlat_font_kind::type42) {
        uses.need(xlat_part::type42_fonts);
        uses.need_level(2);
    }
    if (font.collection) {
        uses.need(xlat_part::cid_fonts);
        uses.need_level(3);
    }
}

// As it will be written, without what the way through device space has added.
rip_matrix written_font_matrix(const rip_matrix& m) {
    // Anything below a ten-thousandth of the largest element counts as noise. From {12, 0.0008, 0,
    // 12.0005} the limit is 0.0012, so b becomes 0 and d becomes exactly a, which lets put_font
    // write the single number 12 and lets equal fonts compare equal.
    const float noise = 1e-4F * std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)});
    const auto written = [noise](float element) {
        return std::fabs(element) < noise ? 0 : static_cast<float>(xlat_matrix_element(element));
    };
    return {written(m.a), written(m.b), written(m.c), written(std::fabs(m.d - m.a) < noise ? m.a : m.d), 0, 0};
}

// Ghostscript 10.00 ends the job when text is shown in a singular matrix, which that of very narrow text becomes as it
// is written.
bool suits_fonts(const xlat_canvas& canvas, const rip_matrix& em_to_device) {
    if (!mtx_is_usable(em_to_device))
        return false;
    const rip_matrix m = canvas.from_engine(em_to_device);
    const float largest = std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)});
    // The determinant is compared with the square of the largest element, so the size of the text
    // doesn't matter, only its proportions. Type 12 units high and 0.01 wide has 0.12 against
    // 0.144 and is refused; with a width of 0.02 it has 0.24 and passes.
    return std::fabs(m.a * m.d - m.b * m.c) > 1e-3F * largest * largest;
}

// A matrix that only scales evenly is written as one number. The exact comparisons work because
// written_font_matrix has removed small differences.
void put_font(const xlat_font& font, const rip_matrix& m, xlat_text& out) {
    if (m.a == m.d && m.b == 0 && m.c == 0)
        out << xlat_number{m.a, xlat_matrix_decimals(m.a), false};
    else
        out << m;
    out << "/F" << font.number << " Tf\n";
}

void put_codes(const xlat_options& options, const xlat_font& font, std::span<const xlat_run::glyph> glyphs,
               xlat_text& out) {
    std::string bytes;
    for (const xlat_run::glyph& glyph : glyphs) {
        // Glyphs of a Type 0 font bring the bytes to write. Fonts with a collection take two bytes
        // with the high one first, so code 258 becomes 1 and 2, and all others take one.
        const uint16_t code = glyph.shown->code;
        if (font.kind == xlat_font_kind::type0)
            bytes += glyph.shown->bytes;
        else if (font.collection)
            bytes += {static_cast<char>(code >> 8), static_cast<char>(code)};
        else
            bytes += static_cast<char>(code);
    }
    if (font.collection && !options.binary)
        out << '<' << xlat_hex{bytes} << '>';
    else
        out << xlat_string{bytes, options.binary};
}

// ----- writing a run

class run_writer {
public:
    // The font is the one that the mirror has selected, so a run must be written before the mirror
    // moves on to another. With two digits the tolerance is 10 * 0.01 = 0.1.
    explicit run_writer(xlat_writer& writer)
        : options(writer.canvas.job.options), font(*writer.mirror.font), glyphs(writer.run.glyphs), out(writer.out),
          digits(writer.canvas.digits), tolerance(tolerance_of(writer.canvas)) {}

    // Prefers the plainest form that puts each glyph within the tolerance. A level run may be
    // shown whole, perhaps with even spacing, or with adjustments at a few glyphs, or with a
    // position for each one. A run that isn't level is shown whole or with positions in both
    // directions.
    void write(bool is_level) {
        out << number(glyphs[0].x) << number(glyphs[0].y) << "m\n";
        if (!is_level)
            return follows_advances() ? write_whole({}) : write_positions(true);
        spacing added;
        size_t jumps = count_jumps(added);
        // Even spacing costs extra operands, so it is tried only if the plain advances fail
        // somewhere, and kept only if it leaves fewer jumps.
        if (const spacing even = guess_spacing(); jumps > 0 && count_jumps(even) < jumps) {
            added = even;
            jumps = count_jumps(even);
        }
        // Adjustments pay off while fewer than a quarter of the glyphs need one: of 20 glyphs, 4
        // jumps are written as adjustments, but 5 lead to a list of positions.
        if (jumps == 0)
            write_whole(added);
        else if (4 * jumps >= glyphs.size() || font.collection || digits > 3)
            write_positions(false);
        else
            write_adjusted(added);
    }

private:
    static constexpr uint16_t space_code = 32;
    static constexpr size_t longest_line = 72;

    // What is added to the advance of every glyph, and of spaces besides.
    struct spacing {
        double every = 0, spaces = 0;
    };

    xlat_number number(double value) const { return {value, digits}; }
    // Rounds to a tenth of the tolerance, which is one unit of the last digit that is written:
    // 0.01 for two digits.
    double rounded(double value) const { return std::round(value * 10 / tolerance) * tolerance / 10; }
    // The extra for spaces applies to the single-byte code 32, so fonts with a collection, whose
    // codes have two bytes, never count one as a space.
    bool is_space(size_t i) const { return glyphs[i].shown->code == space_code && !font.collection; }
    double advance(size_t i, const spacing& added) const {
        return glyphs[i].dx + added.every + (is_space(i) ? added.spaces : 0);
    }

    // True if the font's own advances lead to every glyph, as they do in plain vertical text.
    bool follows_advances() const {
        // The pen adds up the advances alone and is never corrected by the real positions, just as
        // the interpreter will move, so small differences that accumulate are noticed.
        double x = glyphs[0].x, y = glyphs[0].y;
        for (const xlat_run::glyph& glyph : glyphs) {
            if (std::hypot(glyph.x - x, glyph.y - y) > tolerance)
                return false;
            x += glyph.dx;
            y += glyph.dy;
        }
        return true;
    }

    spacing guess_spacing() const {
        std::vector<double> every, at_spaces;
        // The last glyph is left out, since no glyph follows that would show its extra. Spaces are
        // kept apart because justified text widens them more than letters.
        for (size_t i = 0; i + 1 < glyphs.size(); ++i)
            (is_space(i) ? at_spaces : every).push_back(glyphs[i + 1].x - glyphs[i].x - glyphs[i].dx);
        // The median ignores a few kerned pairs, which a mean would not. It needs at least one
        // value, so the callers check for empty lists.
        const auto median = [](std::vector<double>& extras) {
            const auto middle = extras.begin() + std::ssize(extras) / 2;
            std::ranges::nth_element(extras, middle);
            return *middle;
        };
        const double common = every.empty() ? 0 : rounded(median(every));
        // A space gets both amounts, so only the difference is its own. Extras of 0.1 after
        // letters and 0.6 after spaces give 0.1 for every glyph and 0.5 more for spaces.
        return {common, at_spaces.empty() ? 0 : rounded(median(at_spaces) - common)};
    }

    // Calls `jump` with each glyph that the ones before it don't lead to, and the thousandths that are missing.
    template<class Jump> void for_each_jump(const spacing& added, Jump jump) const {
        double pen = glyphs[0].x;
        for (size_t i = 1; i < glyphs.size(); ++i) {
            pen += advance(i - 1, added);
            if (std::fabs(glyphs[i].x - pen) <= tolerance)
                continue;
            // The thousandths are of a unit in the run's space, not of the em. They are whole
            // numbers unless more than three digits are asked for.
            const double by = digits > 3 ? (glyphs[i].x - pen) * 1000 : std::round((glyphs[i].x - pen) * 1000);
            jump(i, by);
            // The pen moves by the amount as written, not by the real one. A gap of 0.1234 is
            // written as 123, and the 0.0004 that is left counts towards the next glyph instead of
            // being lost.
            pen += by / 1000;
        }
    }

    // Takes the same walk as write_adjusted, so the count that decides on the form is the number
    // of adjustments that would be written.
    size_t count_jumps(const spacing& added) const {
        size_t count = 0;
        for_each_jump(added, [&count](size_t, double) { ++count; });
        return count;
    }

    // Tx takes the extra for spaces, the code it applies to, the extra for every glyph and the
    // string. Tj takes only the extra for every glyph, and T none. With Tx the general extra is
    // written even if it is 0, as the operator expects it.
    void write_whole(const spacing& added) {
        if (added.spaces != 0)
            out << number(added.spaces) << space_code << ' ';
        if (added.spaces != 0 || added.every != 0)
            out << number(added.every);
        put_codes(options, font, glyphs, out);
        if (added.spaces != 0)
            out << "Tx\n";
        else
            out << (added.every != 0 ? "Tj\n" : "T\n");
    }

    void write_adjusted(const spacing& added) {
        const bool is_spaced = added.every != 0 || added.spaces != 0;
        if (is_spaced)
            out << number(added.spaces) << space_code << ' ' << number(added.every);
        out << '[';
        // Start of the piece that hasn't been written yet. Each jump closes the piece before it,
        // and the last piece follows after the loop. Jumps begin at glyph 1, so no piece is empty.
        size_t first = 0;
        for_each_jump(added, [&](size_t next, double thousandths) {
            put_codes(options, font, glyphs.subspan(first, next - first), out);
            (out << xlat_number{thousandths, 0, false}).wrap(longest_line);
            first = next;
        });
        put_codes(options, font, glyphs.subspan(first), out);
        out << (is_spaced ? "]TK\n" : "]TJ\n");
    }

    void write_positions(bool with_y) {
        out << '[';
        for (size_t i = 0; i < glyphs.size(); ++i) {
            // The last glyph is its own successor, which gives it a displacement of 0 and keeps
            // one entry for each glyph.
            const xlat_run::glyph& next = glyphs[std::min(i + 1, glyphs.size() - 1)];
            // Positions are rounded before they are subtracted, so that errors don't add up. At
            // two digits, 0, 3.333, 6.666 and 9.999 give 3.33, 3.34 and 3.33, which end at 10.00;
            // rounded differences would end at 9.99.
            out << number(rounded(next.x) - rounded(glyphs[i].x));
            if (with_y)
                out << number(rounded(next.y) - rounded(glyphs[i].y));
            out.wrap(longest_line);
        }
        put_codes(options, font, glyphs, out << "] ");
        out << (with_y ? "$ xyshow\n" : "$ xshow\n");
    }

    const xlat_options& options;
    const xlat_font& font;
    // A view of the run's own glyphs, which therefore must not be cleared before writing is over.
    const std::span<const xlat_run::glyph> glyphs;
    xlat_text& out;
    const int digits;
    const double tolerance;
};

// ----- collecting a run

void choose_space(const xlat_canvas& canvas, const rip_matrix& em_to_device, xlat_run& run) {
    // Turns the space so that the baseline lies along its x axis, where a run needs only x
    // positions. The place of the glyph is left out, so text that merely moves on keeps its space
    // and font matrix.
    const rip_matrix linear{em_to_device.a, em_to_device.b, em_to_device.c, em_to_device.d, 0, 0};
    if (std::exchange(run.em_to_device, linear) == linear)
        return;
    const rip_matrix m = canvas.from_engine(linear);
    // Rounded to a thousandth of a degree, so that matrices which differ by noise give the same
    // space, and nearly horizontal text gets the identity.
    const double degrees = std::round(std::atan2(m.b, m.a) * 180 / std::numbers::pi * 1000) / 1000;
    const auto sine = static_cast<float>(std::sin(degrees * std::numbers::pi / 180));
    const auto cosine = static_cast<float>(std::cos(degrees * std::numbers::pi / 180));
    run.space = degrees == 0 ? identity_matrix : rip_matrix{cosine, sine, -sine, cosine, 0, 0};
    // The inverse of a rotation is its transpose. For text turned by 90 degrees with the matrix
    // {0, 12, -12, 0} the space takes up the turn, and the font matrix becomes an even 12.
    const rip_matrix back{run.space.a, run.space.c, run.space.b, run.space.d, 0, 0};
    mtx_concat(run.device_to_space, canvas.from_device, back);
    mtx_concat(run.font_matrix, m, back);
    run.font_matrix = written_font_matrix(run.font_matrix);
}

// A glyph off the baseline begins a new run, unless the run has no baseline: vertical text has none.
bool continues(xlat_run& run, const xlat_run::glyph& next, double tolerance) {
    constexpr size_t longest = 200;
    constexpr double ems_apart = 2, most_ems_apart = 1000; // Ghostscript 10.00 refuses a million.
    const xlat_run::glyph& last = run.glyphs.back();
    // Distances are measured against the height of the em in the run's space, so the limits hold
    // for any size of type.
    const double distance = std::hypot(next.x - last.x, next.y - last.y), em = std::fabs(run.font_matrix.d);
    if (run.glyphs.size() >= longest || distance > most_ems_apart * em)
        return false;
    // The baseline is that of the first glyph, not of the last one, so a slow drift can't carry
    // the run away from it.
    if (run.is_level && last.dy == 0 && std::fabs(next.y - run.glyphs.front().y) <= tolerance)
        return true;
    const bool is_near = distance < ems_apart * em;
    // Only a run of a single glyph can still give up its baseline, since a longer level one has
    // glyphs placed along it. After that, nearness alone decides, until xlat_flush_text makes the
    // run level again.
    if (!is_near || (run.is_level && run.glyphs.size() > 1))
        return false;
    run.is_level = false;
    return true;
}

// Brings the writer's matrix and font up to date before the glyph joins the run, since its
// position and advance are measured in the space chosen here.
void add_to_run(xlat_writer& writer, const placed_text& placed, double tolerance) {
    const xlat_canvas& canvas = writer.canvas;
    const xlat_font& font = *placed.glyph->font;
    xlat_run& run = writer.run;
    choose_space(canvas, placed.em_to_device, run);
    writer.set_matrix(run.space);
    const rip_matrix& m = run.font_matrix;
    // The glyphs collected so far belong to the font in the mirror. They are written before the
    // new font is, and before the mirror changes.
    if (writer.mirror.font != &font || writer.mirror.font_matrix != m) {
        writer.flush();
        need_font(font, writer.uses);
        put_font(font, m, writer.out);
        writer.mirror.font = &font;
        writer.mirror.font_matrix = m;
    }

    const rip_matrix& to_space = run.device_to_space;
    // The canvas's own offset is subtracted first, so the linear part of `to_space` is enough
    // below. Doubles keep the small differences between large device coordinates.
    const double x = double{placed.em_to_device.tx} - canvas.to_device.tx;
    const double y = double{placed.em_to_device.ty} - canvas.to_device.ty;
    // The unit brings the advance to ems, and the font matrix below brings it to the run's space,
    // where it can be compared with the distances between glyphs.
    const double wx = double{placed.glyph->advance.x} * font.unit, wy = double{placed.glyph->advance.y} * font.unit;
    const xlat_run::glyph glyph{placed.glyph, x * to_space.a + y * to_space.c, x * to_space.b + y * to_space.d,
                                wx * m.a + wy * m.c, wx * m.b + wy * m.d};
    if (run.glyphs.empty() || !continues(run, glyph, tolerance))
        writer.flush();
    run.glyphs.push_back(glyph);
}

// Text that is only there to be found lies within an empty clip, so that its colour doesn't matter. A pattern could be
// one that text can't be shown in.
rip_status paint_of_text(xlat_canvas& canvas, bool invisible, xlat_paint& paint) {
    if (!invisible)
        return xlat_current_paint(canvas, paint);
    // Whether such text is kept at all is an option. Gray is set only on a canvas that takes
    // colours.
    paint.paints = canvas.job.options.invisible_text;
    if (canvas.takes_colour)
        paint.colour = xlat_colour::gray(0);
    return rip_status::ok;
}

// Passes the glyphs to each writer in turn, as each keeps its own run, font and uses. There must
// be at least one glyph, since the first one tells the font.
rip_status show_placed(xlat_canvas& canvas, const xlat_paint& paint, std::span<const placed_text> glyphs,
                       bool invisible) {
    const double tolerance = tolerance_of(canvas);
    canvas.job.fonts.in_place.count_text(glyphs.size());
    for (xlat_writer& writer : canvas.writers) {
        const std::optional<xlat_colour> colour = invisible ? paint.colour : xlat_colour_on(paint, writer.plate);
        // A paint without a colour for this writer's plate leaves nothing to show there.
        if (!colour)
            continue;
        // The state has to be settled before the text's own clip and colour are written on top of
        // it.
        RETURN_IF_FAILED(writer.follow_state(&*colour));
        if (invisible) {
            // The empty clip must not outlast the text, so it gets a level of its own, which is
            // closed after the glyphs.
            writer.open_level();
            writer.out << "0 0 0 0 rea W\n";
        }
        writer.set_colour(*colour);
        for (const placed_text& glyph : glyphs)
            add_to_run(writer, glyph, tolerance);
        // add_to_run notes a font only when it changes, which would miss glyphs that were added to
        // a Type 3 font while it stayed selected.
        const xlat_font& font = *glyphs[0].glyph->font;
        if ((font.descendant ? font.descendant->kind : font.kind) == xlat_font_kind::type3)
            need_font(font, writer.uses); // A new glyph may have added to what the font uses.
        if (invisible)
            writer.close_level();
    }
    RETURN_IF_FAILED(canvas.status());
    return rip_status::handled;
}

// ----- the engine's runs

struct offered_glyph {
    xlat_glyph_source source;
    rip_matrix em_to_device;
    uint32_t code = 0; // that the font's CMap has read
    size_t code_length = 0;
};

// Adds the glyph's box to what the canvas has marked and tells whether there was anything to mark.
// The record must have a program, which the caller has checked by then.
bool mark_glyph(xlat_canvas& canvas, const offered_glyph& offered) {
    glyph_program& program = *offered.source.record->program;
    const glyph_box box = program.metrics(canvas.ctx, offered.source.number).box;
    const float em = program.units_per_em();
    const font_record& record = *offered.source.record;
    // Fonts of paint type 2 are stroked, so their ink reaches beyond the outline's box. The stroke
    // width is brought to the program's units, like the box itself, before both are divided by the
    // em.
    const float pen = record.paint_type == 2 ? record.stroke_width / record.unit : 0;
    device_box marked{(box.x0 - pen) / em, (box.x1 + pen) / em, (box.y0 - pen) / em, (box.y1 + pen) / em};
    return !box.empty() && mtx_transform_rect(offered.em_to_device, marked.x0, marked.y0, marked.x1, marked.y1) &&
           canvas.mark(marked);
}

// Takes a run as a whole or leaves it as a whole. Every reason to return rip_status::ok comes up
// before show_placed, so no writer has received part of the text by then.
rip_status show_program_glyphs(xlat_canvas& canvas, std::span<const offered_glyph> run, const xlat_job_cmap& cmap,
                               bool invisible) {
    xlat_paint paint;
    RETURN_IF_FAILED(paint_of_text(canvas, invisible, paint));
    if (!paint.paints)
        return rip_status::handled;
    const auto is_shown_as_text = [&canvas](const offered_glyph& glyph) {
        return glyph.source.record->program && suits_fonts(canvas, glyph.em_to_device);
    };
    if (paint.only_fills || !std::ranges::all_of(run, is_shown_as_text))
        return rip_status::ok;

    // Blanks between words are kept, where they follow text that can be seen.
    bool visible = invisible || !canvas.writers.front().run.glyphs.empty();
    // The assignment doesn't stop at the first visible glyph, as each one has to be marked.
    for (const offered_glyph& glyph : run)
        visible |= mark_glyph(canvas, glyph);
    if (!visible || run.empty())
        return rip_status::handled;
    std::vector<placed_text> placed;
    placed.reserve(run.size());
    for (const offered_glyph& glyph : run) {
        // A glyph that can't be captured is skipped if its box is empty, since nothing would be
        // seen of it. One with a shape makes the whole run go another way.
        if (const xlat_glyph* captured = xlat_capture_glyph(canvas.job, glyph.source))
            placed.push_back(
                {xlat_glyph_by_code(canvas.job, *captured, cmap, glyph.code, glyph.code_length), glyph.em_to_device});
        else if (!glyph.source.record->program->metrics(canvas.ctx, glyph.source.number).box.empty())
            return rip_status::ok;
    }
    // The check for an empty list matters, because show_placed reads the first glyph.
    return placed.empty() ? rip_status::handled : show_placed(canvas, paint, placed, invisible);
}

rip_status show_drawn_glyph(xlat_canvas& canvas, const text_run& run) {
    const text_glyph& shown = run.glyphs[0];
    const xlat_glyph* glyph = xlat_type3_glyph(canvas.job, run.font, shown);
    // Both tests come before the width is handed back through `kept_width`, so a glyph that is
    // left to others leaves it untouched.
    if (!glyph || !xlat_takes_drawn_glyph(canvas, shown))
        return rip_status::ok;
    *run.kept_width = glyph->advance;
    const rip_matrix& m = shown.matrix;
    device_box box{glyph->box.x0, glyph->box.x1, glyph->box.y0, glyph->box.y1};
    xlat_paint paint;
    RETURN_IF_FAILED(paint_of_text(canvas, run.invisible, paint));
    if (!paint.paints ||
        !mtx_transform_rect({m.a, m.b, m.c, m.d, shown.origin.x, shown.origin.y}, box.x0, box.y0, box.x1, box.y1) ||
        !canvas.mark(box))
        return rip_status::handled;
    // The matrix works on the glyph's own units, while placed_text wants ems. A unit of 0.001
    // gives 1000, so an element of 0.012 becomes 12.
    const float em = 1 / glyph->font->unit;
    glyph = xlat_glyph_by_code(canvas.job, *glyph, xlat_own_cmap(canvas.job, run.font),
                               static_cast<uint32_t>(shown.code), shown.nbytes);
    const placed_text placed{glyph, {m.a * em, m.b * em, m.c * em, m.d * em, shown.origin.x, shown.origin.y}};
    return show_placed(canvas, paint, {&placed, 1}, run.invisible);
}

// PDF's fonts have no dictionaries, so the glyphs of simple fonts have the names that their programs give them.
xlat_glyph_source pdf_source_of(rip_context* ctx, const pdf_font_data& font, const shown_glyph& shown,
                                const pdf_font_data::character& character) {
    xlat_glyph_source source;
    source.record = shown.font->record;
    source.number = shown.glyph;
    source.pdf_font = &font;
    source.font_name = font.name;
    // Only a simple font that isn't embedded and has one of the 35 standard names counts as
    // present in the printer.
    source.embedded = font.embedded || font.codes || !font_is_base35(font.name);
    // Composite fonts select glyphs by CID and have an advance for their direction of writing
    // only. They return before the code and the glyph name, which belong to simple fonts.
    if (font.codes) {
        source.selector = ps_value::of_int(character.cid);
        if (font.codes->vertical)
            source.vertical_advance = character.advance;
        else
            source.width = character.advance.x;
        return source;
    }
    source.width = character.advance.x;
    source.code = static_cast<int32_t>(character.code);
    // A missing program gives null here, as does one of another kind, and the glyph then keeps no
    // name.
    auto* face = dynamic_cast<face_program*>(source.record->program);
    if (face && !face->glyph_name(shown.glyph).empty())
        source.selector = ps_name_intern(ctx, face->glyph_name(shown.glyph));
    return source;
}

rip_status show_pdf_run(xlat_canvas& canvas, const pdf_text_run& run) {
    const xlat_job_cmap cmap = xlat_own_cmap(canvas.job, *run.font);
    std::vector<offered_glyph> glyphs;
    glyphs.reserve(run.glyphs.size());
    // Characters and glyphs are paired in order, so the loop ends with whichever runs out first.
    // The bytes of a character are taken from `rest` before it moves on, as their number is known
    // only once next() has read them.
    for (std::span<const uint8_t> rest = run.text; !rest.empty() && glyphs.size() < run.glyphs.size();) {
        const shown_glyph& shown = run.glyphs[glyphs.size()];
        const pdf_font_data::character character = run.font->next(rest);
        xlat_glyph_source source = pdf_source_of(canvas.ctx, *run.font, shown, character);
        source.keeps_cid = static_cast<bool>(cmap);
        source.document = run.document;
        source.pdf_code = rest.first(character.nbytes);
        rest = rest.subspan(character.nbytes);

        const font_record& record = *source.record;
        // Without a program the 1 merely avoids a null pointer, since show_program_glyphs declines
        // such a run anyway.
        const float em = record.program ? record.program->units_per_em() * record.unit : 1;
        const rip_matrix& m = shown.font->matrix;
        glyphs.push_back({source,
                          {m.a * em, m.b * em, m.c * em, m.d * em, shown.at.x, shown.at.y},
                          character.code,
                          character.nbytes});
    }
    return show_program_glyphs(canvas, glyphs, cmap, run.invisible);
}

// Only CID fonts that are set vertically and have a program give an advance, which is divided by
// the size of the em so that it doesn't depend on the size of the type.
std::optional<device_point> vertical_advance_of(const text_glyph& glyph) {
    const font_record& record = *glyph.record();
    if (!glyph.vertical || !record.by_cid() || !record.program)
        return std::nullopt;
    const float em = record.program->units_per_em() * record.unit;
    return device_point{glyph.vertical_advance.x / em, glyph.vertical_advance.y / em};
}

// PostScript's Metrics differ from size to size. Those of the page model are the source document's widths.
std::optional<float> document_width_of(rip_context* ctx, const text_glyph& glyph) {
    const font_record& record = *glyph.record();
    if (!ctx->dom || glyph.vertical || !record.program)
        return std::nullopt;
    return glyph.width.x / (record.program->units_per_em() * record.unit);
}

rip_status show_postscript_run(xlat_canvas& canvas, const text_run& run) {
    const xlat_job_cmap cmap = xlat_own_cmap(canvas.job, run.font);
    std::vector<offered_glyph> glyphs;
    glyphs.reserve(run.glyphs.size());
    for (const text_glyph& glyph : run.glyphs) {
        // What depends on the font alone is looked up once.
        const bool same_font = !glyphs.empty() && glyphs.back().source.font == glyph.font;
        // The copy carries over everything from the glyph before, so each field that depends on
        // the glyph itself has to be set again below.
        xlat_glyph_source source = same_font ? glyphs.back().source : xlat_source_of(canvas.ctx, glyph);
        source.number = glyph.glyph;
        source.selector = glyph.selector;
        source.code = glyph.code;
        source.keeps_cid = cmap && glyph.record()->by_cid();
        source.vertical_advance = vertical_advance_of(glyph);
        source.width = document_width_of(canvas.ctx, glyph);
        glyphs.push_back({source, glyph.em_to_device(), static_cast<uint32_t>(glyph.code), glyph.nbytes});
    }
    return show_program_glyphs(canvas, glyphs, cmap, false);
}

} // namespace

xlat_glyph_source xlat_source_of(rip_context* ctx, const text_code& shown) {
    xlat_glyph_source source;
    source.record = shown.record();
    source.number = shown.glyph;
    source.font = shown.font;
    source.selector = shown.selector;
    source.code = shown.code;
    source.embedded = font_is_embedded(shown.font);
    // The printer has a font that isn't embedded under the name that the job first asked for. A copy with a name of its
    // own, which jobs make for another encoding, still knows that one.
    if (!source.embedded)
        for (const ps_value key : {"NewSubstFontName"_n, "SubstFontName"_n})
            if (source.font_name.empty())
                source.font_name = font_text_entry(ctx, shown.font, key);
    // Reached by embedded fonts and by others that know no earlier name. CID fonts keep their name
    // under a different key.
    if (source.font_name.empty())
        source.font_name = font_text_entry(ctx, shown.font, source.record->by_cid() ? "CIDFontName"_n : "FontName"_n);
    return source;
}

bool xlat_takes_drawn_glyph(xlat_canvas& canvas, const text_code& shown) {
    return canvas.kind != xlat_canvas_kind::glyph && suits_fonts(canvas, shown.matrix);
}

rip_status xlat_show(xlat_canvas& canvas, const text_frame& text) {
    // Text within a glyph would be found twice by a search.
    if (canvas.kind == xlat_canvas_kind::glyph)
        return rip_status::ok;
    // Only runs of a drawn glyph have a place for its width, which tells the two kinds apart.
    if (text.run)
        return text.run->kept_width ? show_drawn_glyph(canvas, *text.run) : show_postscript_run(canvas, *text.run);
    return text.pdf_run && !text.pdf_run->glyphs.empty() ? show_pdf_run(canvas, *text.pdf_run) : rip_status::ok;
}

// Shows a Type 3 glyph that the caller already has, in the current paint. The em is brought in as
// in show_drawn_glyph, and a paint that can only fill is declined.
rip_status xlat_show_type3_glyph(xlat_canvas& canvas, const xlat_glyph& glyph, const rip_matrix& m) {
    xlat_paint paint;
    RETURN_IF_FAILED(xlat_current_paint(canvas, paint));
    const float em = 1 / glyph.font->unit;
    const placed_text placed{&glyph, {m.a * em, m.b * em, m.c * em, m.d * em, m.tx, m.ty}};
    return paint.paints && !paint.only_fills ? show_placed(canvas, paint, {&placed, 1}, false) : rip_status::ok;
}

// The run must hold at least one glyph, as its first gives the starting point. Setting `is_level`
// back to true gives the next run a baseline again.
void xlat_flush_text(xlat_writer& writer) {
    run_writer(writer).write(std::exchange(writer.run.is_level, true));
    writer.run.glyphs.clear();
}

// Writes a path made up of nothing but glyphs as their character paths. It returns false for any
// other path, and `out` is still untouched then, because writing starts only after the whole path
// has been examined.
bool xlat_put_glyph_path(xlat_canvas& canvas, const rip_path* path, xlat_text& out, xlat_uses& uses) {
    std::vector<placed_text> glyphs;
    bool within_glyph = false;
    // Markers are counted separately, since `path->glyphs` has one entry for each marker and not
    // for each operation.
    for (uint32_t i = 0, marker = 0; i < path->count; ++i) {
        if (path->ops[i] != path_op::glyph) {
            // Between a marker that opens a glyph and the next one lie the operations of its
            // outline, which the font replaces. Outside of glyphs only a move is tolerated, as it
            // draws nothing.
            if (!within_glyph && path->ops[i] != path_op::move)
                return false;
            continue;
        }
        text_glyph shown;
        within_glyph =
            text_glyph_of_marker(canvas.ctx, path->glyphs[marker++], {path->slots[i].x0, path->slots[i].y0}, shown);
        if (!within_glyph)
            continue;
        // A font of paint type 2 is refused along with the matrices that fonts can't have and
        // paths within a glyph.
        const bool suits = canvas.kind != xlat_canvas_kind::glyph && suits_fonts(canvas, shown.em_to_device()) &&
                           shown.record()->paint_type != 2;
        const xlat_glyph* glyph = suits ? xlat_capture_glyph(canvas.job, xlat_source_of(canvas.ctx, shown)) : nullptr;
        if (!glyph)
            return false;
        glyphs.push_back({glyph, shown.em_to_device()});
    }
    // The last marker must have closed its glyph, or the path ends in the middle of one.
    if (glyphs.empty() || within_glyph)
        return false;

    // The font in force is put back afterwards, so that the mirror stays true wherever the path is written.
    std::pair<const xlat_font*, rip_matrix> selected;
    out << "currentfont\n";
    for (const auto& [glyph, em_to_device] : glyphs) {
        const rip_matrix m = canvas.from_engine(em_to_device);
        const std::pair<const xlat_font*, rip_matrix> wanted{glyph->font, written_font_matrix(m)};
        // The pair starts with a null font, so the first glyph selects its font without a test of
        // its own.
        if (std::exchange(selected, wanted) != wanted) {
            need_font(*glyph->font, uses);
            put_font(*glyph->font, wanted.second, out);
        }
        // The positions stay 0 because put_codes reads only the glyph. Its place goes into the
        // move that is written before the string.
        const xlat_run::glyph code{glyph, 0, 0, 0, 0};
        put_codes(canvas.job.options, *glyph->font, {&code, 1},
                  out << xlat_number{m.tx, canvas.digits} << xlat_number{m.ty, canvas.digits} << "m ");
        out << "chp\n";
    }
    out << "setfont\n";
    return true;
}

} // namespace rip

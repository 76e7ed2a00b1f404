/*
 * Shows text glyph by glyph: as marks, as outlines added to the current path, or as a measured
 * width. A job is made from a string or from chosen glyphs, and start either finishes it at once
 * or, when PostScript procedures must run, hands it to a frame on the execution stack, whose
 * resume moves from stage to stage. Glyphs that are ready gather in a run, which flush sends out;
 * a glyph with a procedure is drawn between begin_procedure and end_procedure, unless its mask is
 * cached or the device shows it. Pen and index move together, in step, so a glyph's position must
 * be read before that call.
 */
#include "rip/fonts/showjob.h"

#include "rip/fonts/glyphmarkers.h"
#include "rip/fonts/layout.h"
#include "rip/fonts/operators.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

namespace {

bool makes_outlines(show_purpose purpose) {
    return purpose == show_purpose::outline || purpose == show_purpose::stroke_outline;
}

// The number under which the mask of a procedure's glyph is cached: its code, CID or name, and its writing mode.
uint32_t mask_number(const text_code& c) {
    // The upper three bits are flags and the remainder keeps the number itself within the lower
    // 29. Number 5 in vertical writing gives 0xA0000005, a name with index 5 in horizontal writing
    // 0xC0000005.
    constexpr uint32_t drawn_bit = 1U << 31, name_bit = 1U << 30, vertical_bit = 1U << 29;
    const uint32_t own = c.selector.is_name() ? ps_name_index(c.selector) : static_cast<uint32_t>(c.selector.integer());
    return drawn_bit | (c.selector.is_name() ? name_bit : 0) | (c.vertical ? vertical_bit : 0) | own % vertical_bit;
}

// The missing glyph of a TrueType font is left out, unless it is asked for by its number or by TrueTypeNotDef.
bool is_hidden_notdef(const rip_context* ctx, const text_code& c) {
    // The program is followed without a test, so this is for glyphs that a font program draws.
    const font_record& record = *c.record();
    if (c.glyph != 0 || ctx->params.truetype_notdef || record.program->kind() != program_kind::truetype)
        return false;
    // A CID font's glyph was asked for by number if its selector is 0; elsewhere the character
    // code decides. Code 65 that ends at glyph 0 is hidden, code 0 is not.
    return record.by_cid() ? c.selector != ps_value::of_int(0) : c.code != 0;
}

// True while a call of the glyph's program waits for an answer or its layout still needs a
// CDevProc. It is asked again after each answer, so one glyph may go to the interpreter several
// times before it is ready.
bool needs_preparation(const text_code& c) {
    glyph_program* program = c.record()->program;
    return (program->calls_postscript && program->open_call(c.glyph)) || layout_needs_cdevproc(c);
}

// Inside the procedure of cshow, or of a composite font's descendant, a string of one byte stands for the glyph at
// hand.
const text_code* inherited_glyph(const rip_context* ctx, std::span<const uint8_t> text) {
    if (text.size() != 1)
        return nullptr;
    // of_string has made sure by now that the current font has a record.
    const font_record* record = font_of_dict(ctx->gs->font)->record;
    // Just the low byte is compared: code 0x1234 is matched by the string <34>. The font must be
    // the glyph's own, or one selected by CID.
    if (const told_glyph* told = ctx->fonts->telling;
        told && text[0] == static_cast<uint8_t>(told->code.code) && (record == told->code.record() || record->by_cid()))
        return &told->code;
    if (const show_job* job = ctx->fonts->showing; job && record->by_cid() && ctx->params.composite_font_bug)
        if (const text_code& c = job->current(); text[0] == static_cast<uint8_t>(c.code) && c.selector.is_int())
            return &c;
    return nullptr;
}

void tell_stand_in(rip_context* ctx, const text_code& c) {
    constexpr rip_loss missing_font{"font is missing; another one was used", "fonts are missing; others were used"};
    // Cleared on the record, so that a font is told once however many of its glyphs are shown.
    c.record()->untold_stand_in = false;
    rip_report_loss(ctx, missing_font, font_text_entry(ctx, c.font, "NewSubstFontName"_n));
}

void tell_damage(rip_context* ctx, const text_code& c) {
    // A font without a name is reported the first time only, which the flag on its record
    // remembers; one with a name is passed on each time.
    const std::string_view name = font_text_entry(ctx, c.font, c.record()->by_cid() ? "CIDFontName"_n : "FontName"_n);
    // Losses with a name are counted once by themselves.
    if (const bool is_told = std::exchange(c.record()->damage_told, true); !is_told || !name.empty())
        rip_report_loss(ctx, loss_damaged_glyphs, name);
}

// Owns the job while the interpreter runs its procedures. Each return to the frame calls resume,
// and leave closes a glyph that is still being drawn.
struct job_frame {
    std::unique_ptr<show_job> job;

    ps_value run(cont_frame&) const { return job->resume(); }
    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, job->font.get()); }
    void leave(rip_context*) const { job->abandon(); }
};

} // namespace

// A measuring job starts at 0,0, so that its last pen position is the width. keeps_masks reads
// device_takes_text, so that member must be declared before it. As masks are kept only where the
// device takes no text, a glyph shown from a mask never needs an entry in `offered`.
show_job::show_job(rip_context* c, show_purpose p)
    : ctx(c), font(ps_share(c, c->gs->font)), purpose(p), device_takes_text(dev_text_possible(c)),
      keeps_masks(!device_takes_text && !makes_outlines(p) && text_takes_masks(c) && c->params.max_font_item > 0),
      pen(p == show_purpose::measure ? device_point{} : c->gs->current_point) {}

// ctx->fonts->showing points at the job without owning it, so a job that dies while its procedure
// runs must take itself out. The graphics state is left to abandon.
show_job::~show_job() {
    if (drawn.running)
        ctx->fonts->showing = outer;
}

// An ok with `job` still null means there is nothing to show. An empty string ends that way before
// the current point and the font are looked at.
rip_status show_job::of_string(rip_context* ctx, std::span<const uint8_t> text, show_purpose purpose,
                               std::unique_ptr<show_job>& job) {
    if (text.empty())
        return rip_status::ok;
    ps_dict* font = ctx->gs->font;
    if (purpose != show_purpose::measure)
        if (rip_status status = path_need_point(ctx); failed(status))
            return status;
    if (!font_of_dict(font))
        return rip_status::invalidfont;
    job = std::make_unique<show_job>(ctx, purpose);
    const text_code* known = inherited_glyph(ctx, text);
    // While a glyph is being told to a procedure, a CID font accepts nothing but that glyph, since
    // a string can't be decoded by a CID font alone.
    if (!known)
        return ctx->fonts->telling && font_of_dict(font)->record->by_cid() ? rip_status::rangecheck
                                                                           : text_decode(ctx, font, text, job->codes);
    if (rip_status status = text_select(ctx, font, known->selector, job->codes); failed(status))
        return status;
    // The glyph was selected by its selector alone, so its codes, length and writing mode are
    // carried over. step compares root_code with the code that gets extra space, and
    // begin_procedure may pass `code` to the procedure.
    text_code& c = job->codes.back();
    c.code = known->code;
    c.root_code = known->root_code;
    c.nbytes = known->nbytes;
    c.vertical = known->vertical;
    return rip_status::ok;
}

// Takes the job over. Either it is finished here and dies on return, or the pushed frame owns it
// and `again` is returned.
rip_status show_job::start(std::unique_ptr<show_job> job) {
    rip_context* ctx = job->ctx;
    RETURN_IF_FAILED(rip_spend(ctx, job->codes.size() * platform::work_budget::per_mark)); // whether they show or not
    font_make_room(ctx);
    if (!job->needs_interpreter()) {
        // A run whose colour is a shading is painted after this operator. The runs behind it needn't wait for that.
        rip_status status = rip_status::ok, next = rip_status::again;
        while (next == rip_status::again && !job->is_shown()) {
            // `status` keeps the last answer that wasn't ok: answers of again and then ok leave
            // `again` for the caller, though every glyph is out. A failure ends the loop.
            next = job->show_ready_glyphs();
            if (next != rip_status::ok)
                status = next;
        }
        if (failed(status))
            return status;
        // This must run after `again` too, as it sets the current point. Its own failure outranks
        // `again`.
        const rip_status end = job->finish();
        return failed(end) ? end : status;
    }
    auto* frame = ps_push_frame<job_frame>(ctx, 0, "@show"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->job = std::move(job);
    return rip_status::again;
}

// Returns a procedure for the interpreter to run, or a status. Whoever returns a procedure has set
// `next` before, so that the following call takes up the results at the right stage.
ps_value show_job::resume() {
    for (;;) {
        rip_status status = rip_status::ok;
        // The stage falls back to glyphs unless the case sets another one. After procedure_ran,
        // for instance, the loop goes on with the next glyphs without being told to.
        switch (std::exchange(next, stage::glyphs)) {
        case stage::glyphs:
            status = show_ready_glyphs();
            // Neither outcome loses a place: `handled` loops back to this stage, while `again`
            // leaves resume, and the next call goes on from `index`.
            if (status != rip_status::ok)
                break;
            // After an ok the index stands at the end or at a glyph that needs the interpreter.
            // One without a procedure needs preparation; one with a procedure has no cached mask
            // and is first offered to the device.
            if (index == codes.size()) {
                next = stage::finish;
            } else if (!current().procedure) {
                return prepare_program_glyph();
            } else if (status = offer_drawn_glyph(); status == rip_status::ok) {
                return begin_procedure();
            }
            break;
        case stage::call_ran:
            status = take_call_results();
            break;
        case stage::cdevproc_ran:
            status = layout_take_answer(ctx, current());
            break;
        case stage::procedure_ran:
            status = end_procedure();
            break;
        case stage::finish:
            // Set before the call, so that finish runs once whatever it returns.
            next = stage::done;
            status = finish();
            break;
        case stage::done:
            return rip_status::ok;
        }
        if (status != rip_status::ok && status != rip_status::handled)
            return status;
    }
}

// ----- procedures that a glyph of a program needs first

// Procedures within a font's program find systemdict and their font on the dictionary stack.
rip_status show_job::begin_font_dictionaries() {
    // The font is pushed last and so is searched first. A reference is counted only once its push
    // has succeeded.
    for (ps_dict* dict : {ctx->systemdict, current().font}) {
        if (rip_status status = ps_dstack_push(ctx, dict); failed(status))
            return status;
        ps_ref(dict);
    }
    return rip_status::ok;
}

// A waiting call of the glyph's program comes first; CDevProc is asked when none is open.
ps_value show_job::prepare_program_glyph() {
    const text_code& c = current();
    const std::optional<charstring_call> call = c.record()->program->open_call(c.glyph);
    if (!call) {
        next = stage::cdevproc_ran;
        const rip_status status = layout_push_question(ctx, c);
        return failed(status) ? ps_value(status) : c.record()->cdevproc;
    }
    next = stage::call_ran;
    // Counted before the arguments go on, so that whatever lies above this mark afterwards is
    // taken as a result, arguments left behind included.
    operands_before_call = ps_operand_count(ctx);
    rip_status status = begin_font_dictionaries();
    // Pushed from last to first, which leaves the first argument on top: for 3 and 7, the 7 goes
    // on before the 3.
    for (auto v = call->arguments.rbegin(); v != call->arguments.rend() && !failed(status); ++v)
        status = ps_push(ctx, ps_value::of_real(static_cast<float>(*v)));
    return failed(status) ? ps_value(status) : call->procedure;
}

rip_status show_job::take_call_results() {
    // These are the two dictionaries that begin_font_dictionaries pushed.
    for (int i = 0; i < 2; ++i)
        static_cast<void>(ps_dstack_pop(ctx));
    std::vector<double> results;
    // The results are gathered from the top down: where the procedure leaves 1 2, the program gets
    // 2, then 1. If nothing lies above the mark, the answer is empty.
    for (; ps_operand_count(ctx) > operands_before_call; ps_pop(ctx)) {
        float v;
        if (!ps_get_float(*ctx->op, &v))
            return rip_status::typecheck;
        results.push_back(v);
    }
    current().record()->program->answer_call(current().glyph, std::move(results));
    return rip_status::ok;
}

// ----- glyphs that need no interpreter

bool show_job::needs_interpreter() {
    return std::ranges::any_of(
        codes, [this](const text_code& c) { return c.procedure ? !cached_mask(c) : needs_preparation(c); });
}

// Borrowed until the next call; null: out of memory.
font_instance* show_job::sized_font(const text_code& c) {
    // The offset is dropped, so that glyphs of one font and size share an instance wherever their
    // matrices place them.
    const rip_matrix linear{c.matrix.a, c.matrix.b, c.matrix.c, c.matrix.d, 0, 0};
    // Just the latest instance is compared, which is enough for neighbours of the same font and
    // size.
    if (!sizes.empty() && sizes.back()->record->serial == c.record()->serial && sizes.back()->matrix == linear)
        return sizes.back();
    font_instance* sized = font_scaled(ctx, c.record(), linear);
    // This reference keeps the instance alive for the plain pointers in `run`, until flush has
    // sent them.
    if (sized)
        sizes.push_back(ps_share(ctx, sized));
    return sized;
}

// Fonts over one program share their masks but not their procedures, so only those without a program keep any.
const glyph_entry* show_job::cached_mask(const text_code& c) {
    // A failure to get the instance looks like a missing mask, so the glyph's procedure is run
    // instead.
    const font_instance* sized = keeps_masks && !c.record()->program ? sized_font(c) : nullptr;
    if (!sized)
        return nullptr;
    const auto found = sized->glyphs->find(mask_number(c));
    return found == sized->glyphs->end() ? nullptr : found->second;
}

// Goes on to the next glyph, and returns how far the pen has moved.
device_point show_job::step(device_point own) {
    const device_point from = pen_of_glyph();
    // With a width of 6, spacing of 1 for every glyph and 3 more for code 32, a space moves the
    // pen by 10 and other glyphs by 7. A negative chosen_code matches nothing.
    device_point by = own + spacing.every;
    if (spacing.chosen_code >= 0 && current().root_code == spacing.chosen_code)
        by = by + spacing.chosen;
    // Displacements replace both width and spacing, and so does the distance to the next place:
    // with places at x 10 and 25 the first glyph moves by 15. The last place has no successor, so
    // its glyph keeps its own advance.
    if (!displacements.empty())
        by = displacements[index];
    else if (index + 1 < places.size())
        by = places[index + 1] - from;
    pen = from + by;
    ++index;
    return by;
}

// Shows the glyphs up to the next one that needs the interpreter, or to the end.
rip_status show_job::show_ready_glyphs() {
    // A run may also end within the loop, with `again`. The glyph that ended it is then already in
    // the new run, which the next call fills further and flushes.
    rip_status status = rip_status::ok;
    run.reserve(purpose == show_purpose::measure ? 0 : codes.size() - index);
    while (index < codes.size() && status == rip_status::ok) {
        const text_code& c = current();
        if (!c.procedure) {
            if (needs_preparation(c))
                break;
            status = add_program_glyph(c);
        } else if (const glyph_entry* mask = cached_mask(c)) {
            // The mask is placed from the pen before step moves it. Its advance was stored by
            // end_procedure, in device space.
            status = add_to_run(c, mask_number(c), pen_of_glyph() + device_point{c.matrix.tx, c.matrix.ty});
            step({mask->advance_x, mask->advance_y});
        } else {
            break;
        }
    }
    return status == rip_status::ok ? flush() : status;
}

rip_status show_job::add_to_run(const text_code& c, uint32_t glyph, device_point at) {
    // Measuring collects no glyphs, so flush has nothing to do, but the callers still move the
    // pen.
    if (purpose == show_purpose::measure)
        return rip_status::ok;
    font_instance* sized = sized_font(c);
    if (!sized)
        return rip_status::VMerror;
    run.push_back({sized, glyph, at});
    return rip_status::ok;
}

// Adds a glyph of a font program that needs no more answers, moves the pen past it and may flush
// the run before it.
rip_status show_job::add_program_glyph(const text_code& c) {
    if (c.record()->untold_stand_in && purpose != show_purpose::measure)
        tell_stand_in(ctx, c);
    const glyph_layout layout = layout_of(ctx, c);
    if (layout.is_damaged && c.glyph != 0 && purpose != show_purpose::measure)
        tell_damage(ctx, c);
    // Pen and origin are taken before step, which makes the next glyph the current one; `c` still
    // refers to this one.
    const device_point from = pen_of_glyph();
    const device_point origin = from + device_point{c.matrix.tx, c.matrix.ty} + layout.device_offset(c);
    const device_point by = step(device_advance(c, layout));
    // A glyph that is left out still moves the pen. It also ends the run, so no run spans one.
    if (is_hidden_notdef(ctx, c))
        return flush();
    // Glyphs that are filled and glyphs that are stroked go into separate runs.
    const bool other_paint = !run.empty() && run.back().font->record->paint_type != c.record()->paint_type;
    const rip_status flushed = other_paint ? flush() : rip_status::ok;
    // `again` isn't a failure and must not return here: step has already passed this glyph, which
    // would then be lost. It is added first, and `again` is returned after that.
    if (failed(flushed))
        return flushed;
    if (device_takes_text && purpose != show_purpose::measure)
        offered.push_back({c, layout, from, origin, by});
    const rip_status status = add_to_run(c, c.glyph, origin);
    return failed(status) ? status : flushed;
}

namespace {

// Keeps the dashes of the job's own lines away from those of a stroked font, as long as it lives.
class dash_suspension {
public:
    // The dash is moved out of the graphics state and back rather than copied, so the same state
    // must be current at both ends. A state without a dash is left alone.
    dash_suspension(rip_context* c, bool suspends) : ctx(c), active(suspends && c->gs->dash) {
        if (active) {
            dash = std::exchange(ctx->gs->dash, nullptr);
            serial = std::exchange(ctx->gs->dash_serial, 0);
        }
    }
    ~dash_suspension() {
        if (active) {
            ctx->gs->dash = dash;
            ctx->gs->dash_serial = serial;
        }
    }
    // A copy would put the dash back a second time.
    dash_suspension(const dash_suspension&) = delete;
    dash_suspension& operator=(const dash_suspension&) = delete;

private:
    rip_context* ctx;
    const bool active;
    dash_record* dash = nullptr;
    int32_t serial = 0;
};

} // namespace

// Sends the run to the path, the device or the page, and empties it whatever the outcome, so a
// failed run isn't tried again.
rip_status show_job::flush() {
    if (run.empty())
        return rip_status::ok;
    // The first glyph speaks for the run, because add_program_glyph never mixes paint types in
    // one.
    const dash_suspension solid(ctx, run[0].font->record->paint_type == 2);
    rip_status status = rip_status::ok;
    if (makes_outlines(purpose)) {
        status = append_outlines();
    } else {
        if (device_takes_text) {
            // The fourth value tells the device that positions were given, so that it can't derive
            // them from widths and spacing alone.
            const text_run text{font, offered, spacing, !displacements.empty() || !places.empty(), nullptr};
            text_frame frame{};
            frame.run = &text;
            status = send_text(ctx, frame);
        }
        // Painted here only if the device hasn't taken the run or failed.
        if (status == rip_status::ok)
            status = text_fill(ctx, run);
    }
    run.clear();
    // `run` borrows these instances, so they go after it is cleared. The last stays, for the
    // glyphs that follow in the same size.
    if (!sizes.empty())
        sizes.erase(sizes.begin(), sizes.end() - 1);
    offered.clear();
    return accepted(status);
}

// ----- outlines

namespace {

// Text in a path is filled by the rule for paths, not by that for glyphs.
rip_status append_to_current_path(rip_context* ctx, rip_path* outlines) {
    if (rip_status status = path_from_region(ctx); failed(status))
        return status;
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    // The region describes the path as it was before the text, so it can't stay once subpaths are
    // added.
    ps_unref(ctx, std::exchange(path->region, nullptr));
    outlines->flags &= static_cast<uint16_t>(~path_glyph_outline);
    return append_subpaths(ctx, path, outlines);
}

} // namespace

rip_status show_job::append_outlines() {
    // The outlines gather in a path of their own, so a failure halfway through the run leaves the
    // current path as it was.
    const ps_owner path = path_new(ctx, 64);
    rip_status status = path ? rip_status::ok : rip_status::VMerror;
    for (size_t i = 0; i < run.size() && !failed(status); ++i) {
        const shown_glyph& g = run[i];
        // A stroked font gives the outline of its strokes here, and no markers go around it.
        if (purpose == show_purpose::stroke_outline && g.font->record->paint_type == 2) {
            const ps_owner outline = text_stroked_outline(ctx, g);
            status = outline ? append_subpaths(ctx, path, outline) : rip_status::VMerror;
            continue;
        }
        // Each glyph stands between two markers: one with its font and description, and one
        // without, at the point where the pen goes on.
        if (device_takes_text)
            status = path_append_glyph_marker(ctx, path, g.at, g.font, &offered[i]);
        if (!failed(status))
            status = text_outline(ctx, g, path);
        if (device_takes_text && !failed(status))
            status = path_append_glyph_marker(ctx, path, offered[i].pen + offered[i].advance, nullptr, nullptr);
    }
    return failed(status) ? status : append_to_current_path(ctx, path);
}

rip_status show_job::finish() {
    if (!std::isfinite(pen.x) || !std::isfinite(pen.y)) // A path that begins there could never be painted.
        return rip_status::rangecheck;
    // The next show continues from here.
    if (purpose != show_purpose::measure)
        return path_moveto_dev(ctx, pen.x, pen.y);
    float x, y;
    // The pen started at 0,0, so it is the width in device space. Under a scale of 2, a pen at
    // 24,0 gives 12 0. A matrix without an inverse has no answer.
    if (!mtx_idtransform(ctx->gs->ctm, pen.x, pen.y, x, y))
        return rip_status::undefinedresult;
    // Room for both numbers is made first, so that x is never left without y.
    if (rip_status status = ps_ostack_reserve(ctx, 2); failed(status))
        return status;
    // Adding 0 turns the negative zero of a flipped axis into a plain one.
    *++ctx->op = ps_value::of_real(x + 0.0F);
    *++ctx->op = ps_value::of_real(y + 0.0F);
    return rip_status::ok;
}

// ----- glyphs that procedures draw

// Anything but ok: the device holds the glyph and has shown it.
rip_status show_job::offer_drawn_glyph() {
    // Only painting is offered. Otherwise the procedure runs, on the null device or one that
    // collects a path.
    if (!device_takes_text || purpose != show_purpose::paint)
        return rip_status::ok;
    const text_code& c = current();
    const device_point from = pen_of_glyph();
    const text_glyph glyph{c, {}, from, from + device_point{c.matrix.tx, c.matrix.ty}, {}};
    device_point width;
    // A run of this single glyph; the device writes the glyph's width through the pointer.
    const text_run text{font, {&glyph, 1}, spacing, !displacements.empty() || !places.empty(), &width};
    text_frame frame{};
    frame.run = &text;
    const rip_status status = send_text(ctx, frame);
    // The width is in the glyph's space, so its matrix turns it into a device distance. After ok
    // or a failure the index stays at this glyph.
    if (status != rip_status::ok && !failed(status))
        step(mtx_distance(c.matrix, width));
    return status;
}

// The procedure runs in a graphics state of its own, and under `stopped`, because its errors are the font's.
ps_value show_job::begin_procedure() {
    // Where each glyph shows another one twice, every level doubles the work, unless a cache keeps the glyphs.
    RETURN_IF_FAILED(rip_spend(ctx, 10 * platform::work_budget::per_mark));
    const text_code& c = current();
    if (rip_status status = gs_push(ctx); failed(status))
        return status;
    // Nothing of the glyph before may remain, such as its capture or its device chain.
    drawn = {};
    drawn.bracket = {font, &c, {}, {}, false, false, {}};
    drawn.saved = ctx->gs->saved;
    // The mark by which leave_glyph_state recognises this state again.
    ctx->gs->saved->kind = saved_kind::glyph;
    drawn.running = true;
    // The procedure may show text itself, so running jobs form a chain through `outer`. From here
    // on, abandon can close the glyph.
    outer = std::exchange(ctx->fonts->showing, this);

    rip_status status = rip_status::ok;
    if (purpose == show_purpose::measure) {
        status = dev_push(ctx, null_device);
    } else if (makes_outlines(purpose)) {
        drawn.outline = path_new(ctx, 32);
        status = drawn.outline ? push_charpath_device(ctx, drawn.outline, purpose == show_purpose::stroke_outline)
                               : rip_status::VMerror;
    }
    device_point origin = pen_of_glyph() + device_point{c.matrix.tx, c.matrix.ty};
    // begin_mask works out the same pixel, so that the mask's coordinates count from where the
    // glyph is really drawn.
    if (keeps_masks) // Masks are placed at whole pixels.
        origin = text_pixel(origin);
    gs_set_ctm(ctx, {c.matrix.a, c.matrix.b, c.matrix.c, c.matrix.d, origin.x, origin.y});
    // take_metrics compares the matrix at that time with this one.
    drawn.bracket.start = ctx->gs->ctm;
    drawn.origin = origin;
    if (!failed(status))
        status = gs_newpath(ctx);
    // In a composite font this is the descendant that holds the glyph, not the font of the job.
    if (!failed(status))
        status = font_set_current(ctx, c.font);
    if (!failed(status))
        status = ps_ostack_reserve(ctx, 3);
    if (failed(status))
        return status;

    if (c.record()->by_procedure()) {
        *++ctx->op = ps_ref(ps_value(c.font));
        *++ctx->op = c.selector;
    } else { // The procedure stands in CharStrings.
        if (status = begin_font_dictionaries(); failed(status))
            return status;
        // Set after both pushes, because leave_glyph_state then pops two dictionaries.
        drawn.has_dictionaries = true;
        *++ctx->op = c.code < 0 ? c.selector : ps_value::of_int(c.code);
    }
    *++ctx->op = ps_ref(c.procedure);
    next = stage::procedure_ran;
    // `stopped` takes the procedure from the operand stack and leaves a boolean there, which
    // end_procedure reads.
    return ps_dict_get(ctx->systemdict, "stopped"_n);
}

// A procedure may have scaled its coordinates before it tells its metrics in them.
static glyph_widths in_space_of(const rip_matrix& start, const rip_matrix& now, glyph_widths widths) {
    // Widths are distances, so a moved origin doesn't matter. If the matrix went from a scale of
    // 10 to one of 20, a width of 5 is 100 in device space and becomes 10 in the space the glyph
    // began with.
    if (now.a == start.a && now.b == start.b && now.c == start.c && now.d == start.d)
        return widths;
    for (device_point* vector : {&widths.width, &widths.vertical_advance, &widths.vertical_origin}) {
        const device_point by = mtx_distance(now, *vector);
        static_cast<void>(mtx_idtransform(start, by.x, by.y, vector->x, vector->y)); // A font of size 0 has no inverse.
    }
    return widths;
}

// Takes what the running procedure tells about its glyph. A box makes the glyph cacheable and
// fixes its colour; a null box gives the widths alone.
rip_status show_job::take_metrics(glyph_widths widths, const glyph_box* box) {
    const text_code& c = current();
    const rip_matrix before = ctx->gs->ctm;
    drawn.measured = true;
    drawn.bracket.widths = in_space_of(drawn.bracket.start, before, widths);
    drawn.bracket.box = box ? *box : glyph_box{};
    drawn.bracket.cacheable = box != nullptr;
    if (c.vertical) { // The glyph hangs from its other origin.
        // The origin is still in the procedure's present coordinates, hence the matrix of now. If
        // it lies 5,80 away in device space, a glyph at 100,200 is drawn from 95,120.
        const device_point by = mtx_distance(before, widths.vertical_origin);
        gs_set_ctm(ctx, {before.a, before.b, before.c, before.d, before.tx - by.x, before.ty - by.y});
        drawn.origin = {drawn.origin.x - by.x, drawn.origin.y - by.y};
    }
    rip_status status = rip_status::ok;
    if (device_takes_text && purpose == show_purpose::paint) {
        // Set before the question, so that glyph_end follows even where glyph_begin fails.
        drawn.bracketed = true;
        status = dev_ask<control::glyph_begin>(ctx, drawn.bracket);
    } else if (box && keeps_masks) {
        status = begin_mask(*box);
    }
    if (box) {
        if (!device_takes_text && !failed(status))
            status = begin_letter(ctx);
        // Read after begin_mask, which may have pushed a device: fixed_colour must compare with
        // the chain that receives the marks.
        drawn.fixed_chain = ctx->gs->device_chain;
        drawn.colour_operands = colour_ncomps(ctx->gs->colour);
    }
    return accepted(status);
}

// Sends the marks into a mask for the cache. Where the cache has no room they go to the page, cut to the glyph's box.
rip_status show_job::begin_mask(const glyph_box& box) {
    if (box.x0 == box.x1 || box.y0 == box.y1) // Fonts that don't know their boxes say so with empty ones.
        return rip_status::ok;
    const text_code& c = current();
    const rip_matrix& ctm = ctx->gs->ctm;
    // Min and max allow for swapped corners, and a unit is added around the rounded box: 0.2 to
    // 9.5 becomes -1 to 11.
    const glyph_box wide{std::floor(std::min(box.x0, box.x1)) - 1, std::floor(std::min(box.y0, box.y1)) - 1,
                         std::ceil(std::max(box.x0, box.x1)) + 1, std::ceil(std::max(box.y0, box.y1)) + 1};
    glyph_box pixels = wide;
    if (!mtx_transform_rect(ctm, pixels.x0, pixels.y0, pixels.x1, pixels.y1))
        return rip_status::rangecheck;
    constexpr float farthest = 1 << 22; // beyond it a float no longer holds a fraction of a pixel
    // A glyph that reaches so far out is drawn directly, neither cached nor cut.
    if (std::max({-pixels.x0, -pixels.y0, pixels.x1, pixels.y1}) > farthest)
        return rip_status::ok;
    // drawn.origin won't do, as take_metrics has shifted it for vertical writing.
    // show_ready_glyphs also places the mask by pen and matrix.
    const device_point origin = text_pixel(pen_of_glyph() + device_point{c.matrix.tx, c.matrix.ty});
    // Converting a float beyond the range of int32_t is undefined, so it is clamped first.
    const auto whole = [](float v) { return static_cast<int32_t>(std::clamp(v, -2 * farthest, 2 * farthest)); };
    const int32_t x = whole(origin.x), y = whole(origin.y);
    if (!c.record()->program)
        if (glyph_entry* entry =
                glyph_entry_new(ctx, whole(std::floor(pixels.x0)) - x, whole(std::floor(pixels.y0)) - y,
                                whole(std::ceil(pixels.x1)) - x, whole(std::ceil(pixels.y1)) - y)) {
            drawn.capture = std::make_shared<mask_capture>(ctx, entry, x, y);
            return push_cache_device(ctx, drawn.capture);
        }
    // Reached for fonts with a program, and where no entry could be had.
    const ps_owner clip = path_seg_alloc(ctx, pixels.x0, pixels.y0, pixels.x1, pixels.y1);
    const rip_status status = clip ? gs_clip_with_path(ctx, clip, fill_rule::nonzero) : rip_status::VMerror;
    return status == rip_status::ok ? send_clip_path(ctx, clip, fill_rule::nonzero) : status;
}

int* show_job::fixed_colour() {
    // A pattern's cell is drawn on a chain of its own, and in its own colours.
    return drawn.running && drawn.fixed_chain == ctx->gs->device_chain ? &drawn.colour_operands : nullptr;
}

// Finds the innermost job whose glyph has a fixed colour on the present device chain. A glyph
// shown within another one's procedure may have none itself, while the outer one's still holds.
static show_job* job_with_fixed_colour(const rip_context* ctx) {
    show_job* job = ctx->fonts->showing;
    while (job && !job->fixed_colour())
        job = job->outer;
    return job;
}

int* text_fixed_colour(rip_context* ctx) {
    show_job* job = job_with_fixed_colour(ctx);
    return job ? job->fixed_colour() : nullptr;
}

bool text_refuses_images(rip_context* ctx) {
    const show_job* job = job_with_fixed_colour(ctx);
    return job && !job->collects_outlines();
}

const device_point* text_glyph_origin(const rip_context* ctx) {
    return ctx->fonts->showing ? ctx->fonts->showing->glyph_origin() : nullptr;
}

// `handled`: the device has kept the marks instead of painting them.
rip_status show_job::leave_glyph_state(bool failure) {
    // Unlinked first, so that neither abandon nor the destructor repeats this if a later step
    // fails.
    drawn.running = false;
    ctx->fonts->showing = outer;
    for (int i = 0; drawn.has_dictionaries && i < 2; ++i)
        static_cast<void>(ps_dstack_pop(ctx));
    drawn.bracket.failed = failure;
    // The device is told while the glyph's graphics state is still in place.
    const rip_status kept = drawn.bracketed ? dev_ask<control::glyph_end>(ctx, drawn.bracket) : rip_status::ok;
    // The procedure may have left states on the stack, or taken ours away with a restore.
    gstate* saved = ctx->gs->saved;
    while (saved && saved != drawn.saved)
        saved = saved->saved;
    // If the state is gone from the stack there is nothing to restore. The kind is checked as well
    // as the address.
    if (saved && saved->kind == saved_kind::glyph)
        if (const rip_status status = gs_restore_to_record(ctx, saved); failed(status))
            return status;
    return kept;
}

void show_job::abandon() {
    if (drawn.running)
        static_cast<void>(leave_glyph_state(true));
}

rip_status show_job::end_procedure() {
    // This is the boolean that `stopped` left; anything else on top is a typecheck.
    const bool stopped = ctx->op->is_true();
    if (!ctx->op->is_bool())
        return rip_status::typecheck;
    ps_pop(ctx);
    rip_status status = leave_glyph_state(stopped);
    // An error inside the procedure is reported as invalidfont, after the glyph's state has been
    // left.
    if (stopped || failed(status))
        return stopped ? rip_status::invalidfont : status;
    // The device has the glyph now, so it is offered once more, this time to be shown. The
    // device's answer then moves the pen, unless it is ok, which leads on to the step below.
    if (status == rip_status::handled)
        if (status = offer_drawn_glyph(); status != rip_status::ok)
            return status;

    const text_code& c = current();
    const device_point own = device_advance(c, drawn.bracket.widths);
    if (drawn.outline) {
        // The glyph's state has been left, so the current path is again the one the text belongs
        // to.
        status = append_to_current_path(ctx, drawn.outline);
    } else if (drawn.capture) {
        font_instance* sized = sized_font(c);
        if (!sized)
            return rip_status::VMerror;
        // The entry is taken out of the capture as well as the capture out of `drawn`, so that the
        // entry can go to the cache.
        glyph_entry* entry = std::exchange(std::exchange(drawn.capture, nullptr)->entry, nullptr);
        // Both advances are filled in before the cache gets the entry, because show_ready_glyphs
        // moves the pen by them.
        entry->advance_x = own.x;
        entry->advance_y = own.y;
        font_keep_glyph(ctx, sized, mask_number(c), entry);
        return rip_status::ok; // It is shown from the cache next, as the first of a run.
    }
    step(own);
    return status;
}

// ----- for C++ callers

rip_status text_show(rip_context* ctx, std::span<const uint8_t> text, show_purpose purpose,
                     std::span<const device_point> displacements) {
    std::unique_ptr<show_job> job;
    if (rip_status status = show_job::of_string(ctx, text, purpose, job); failed(status) || !job)
        return status;
    // step looks up one displacement for each code, not for each byte. More than needed do no
    // harm; none at all means that widths and spacing decide.
    if (!displacements.empty() && displacements.size() < job->codes.size())
        return rip_status::rangecheck;
    job->displacements.assign(displacements.begin(), displacements.end());
    return show_job::start(std::move(job));
}

rip_status text_show_glyphs(rip_context* ctx, std::span<const chosen_glyph> glyphs, show_purpose purpose) {
    if (!font_of_dict(ctx->gs->font))
        return rip_status::invalidfont;
    if (glyphs.empty())
        return rip_status::ok;
    // The current font has been checked above, because the job takes it over as its own.
    auto job = std::make_unique<show_job>(ctx, purpose);
    for (const chosen_glyph& g : glyphs) {
        if (rip_status status = text_select(ctx, job->font, g.selector, job->codes); failed(status))
            return status;
        // One place for each selected glyph, so that both lists share the index.
        job->places.push_back(g.pen);
    }
    return show_job::start(std::move(job));
}

} // namespace rip

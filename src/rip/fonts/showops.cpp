// The operators that show text, and those that a glyph's procedure calls.
#include "rip/fonts/operators.h"
#include "rip/fonts/showjob.h"
#include "rip/graphics/gstate.h"

#include <memory>
#include <utility>

namespace rip {

namespace {

// The type is tested first because only an object can be asked whether it is readable. So a number
// gives typecheck, and an unreadable string gives invalidaccess.
rip_status check_string(ps_value text) {
    if (!ps_is_string(text))
        return rip_status::typecheck;
    return text.object()->readable() ? rip_status::ok : rip_status::invalidaccess;
}

// The job of the string operand; none for an empty one.
rip_status take_string(rip_context* ctx, ps_value text, show_purpose purpose, std::unique_ptr<show_job>& job) {
    const rip_status status = check_string(text);
    return failed(status) ? status : show_job::of_string(ctx, string_bytes(text), purpose, job);
}

// Runs the job and drops the operands, unless it fails at once.
rip_status run_job(rip_context* ctx, std::unique_ptr<show_job> job, int operands) {
    // A null job stands for an empty string. The operands are then dropped without a show, and
    // kshow and cshow pass nullptr to get just this.
    if (!job) {
        ps_pop(ctx, operands);
        return rip_status::ok;
    }
    // The operands go first: the job may push others.
    ps_value kept[6];
    // kept[0] takes the former top of the stack. The six places are enough for awidthshow, which
    // has the most operands of the callers here: 1 + 2 + 3.
    for (int i = 0; i < operands; ++i)
        kept[i] = *ctx->op--;
    const rip_status status = show_job::start(std::move(job));
    // The loop counts down so that the deepest operand goes back first and the string ends on top
    // again. Otherwise the references have to be dropped here, since lowering `op` took the values
    // off the stack without releasing them.
    for (int i = operands - 1; i >= 0; --i)
        if (failed(status))
            *++ctx->op = kept[i];
        else
            ps_unref(ctx, kept[i]);
    return status;
}

// Transforms a distance by the CTM. `status` is set ahead of each test, so that a false return
// finds the matching error in it: typecheck for an operand that isn't a number, rangecheck when
// the transform fails. After true it still holds rangecheck, so callers may read it only after
// false.
bool to_device(const rip_context* ctx, ps_value x, ps_value y, device_point& by, rip_status& status) {
    float dx, dy;
    status = rip_status::typecheck;
    if (!ps_get_float(x, &dx) || !ps_get_float(y, &dy))
        return false;
    status = rip_status::rangecheck;
    return mtx_dtransform(ctx->gs->ctm, dx, dy, by.x, by.y);
}

// These are bits: awidthshow has both, and op_show tests them one by one.
enum show_variant { plain = 0, each = 1, one = 2 };

// show, ashow, widthshow, awidthshow
rip_status op_show(rip_context* ctx, ps_object* self) {
    const int variant = operator_variant(self);
    // This gives 1 for show, 3 for ashow, 4 for widthshow and 6 for awidthshow.
    const int operands = 1 + (variant & each ? 2 : 0) + (variant & one ? 3 : 0);
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    const ps_value* p = ctx->op;
    device_point every, chosen;
    int32_t code = -1;
    rip_status status;
    if (!ps_is_string(*p))
        return rip_status::typecheck;
    if (variant & each && !to_device(ctx, p[-2], p[-1], every, status))
        return status;
    if (variant & one) {
        // `q` points to the character code, with its two distances below it. In awidthshow the
        // string is p[0] and the common spacing p[-2] and p[-1], so the code is p[-3] and its
        // spacing p[-5] and p[-4]. In widthshow the code lies right below the string.
        const ps_value* q = variant & each ? p - 3 : p - 1;
        if (!q->is_int())
            return rip_status::typecheck;
        code = static_cast<int32_t>(q->integer());
        if (!to_device(ctx, q[-2], q[-1], chosen, status))
            return status;
    }
    std::unique_ptr<show_job> job;
    if (status = take_string(ctx, *p, show_purpose::paint, job); failed(status))
        return status;
    // The spacing has to be in place before run_job takes the job. An empty string has no job, but
    // its other operands have been checked all the same.
    if (job)
        job->spacing = {every, chosen, code};
    return run_job(ctx, std::move(job), operands);
}

// xshow 1, yshow 2, xyshow 3
rip_status op_displaced_show(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    // Bit 1 asks for x and bit 2 for y, so xyshow has 3.
    const int axes = operator_variant(self);
    if (!ps_is_string(ctx->op[-1]) || !ctx->op->is_object())
        return rip_status::typecheck;
    if (!ctx->op->object()->readable())
        return rip_status::invalidaccess;
    std::unique_ptr<show_job> job;
    if (rip_status status = take_string(ctx, ctx->op[-1], show_purpose::paint, job); failed(status))
        return status;
    std::vector<float> numbers;
    // The numbers are read even if there is no job, so a bad number operand is an error with an
    // empty string too.
    if (rip_status status = upath_numbers(*ctx->op, numbers); failed(status))
        return status;
    if (job) {
        const size_t each_one = axes == 3 ? 2 : 1;
        // The count goes by character codes, not bytes: four bytes that decode to two codes need
        // two numbers for xshow and four for xyshow. Surplus numbers are ignored.
        if (numbers.size() < job->codes.size() * each_one)
            return rip_status::rangecheck;
        for (size_t i = 0; i < job->codes.size(); ++i) {
            // For the second glyph (i = 1) xyshow takes numbers[2] and numbers[3], while yshow,
            // with one number for a glyph, takes numbers[1] as y and 0 as x.
            const float x = axes & 1 ? numbers[i * each_one] : 0,
                        y = axes & 2 ? numbers[i * each_one + each_one - 1] : 0;
            device_point by;
            if (!mtx_dtransform(ctx->gs->ctm, x, y, by.x, by.y))
                return rip_status::rangecheck;
            job->displacements.push_back(by);
        }
    }
    return run_job(ctx, std::move(job), 2);
}

rip_status op_stringwidth(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // A device-space advance can't be led back to user space through a singular matrix.
    if (ctx->gs->ctm_inv_det == 0)
        return rip_status::undefinedresult;
    std::unique_ptr<show_job> job;
    if (rip_status status = take_string(ctx, *ctx->op, show_purpose::measure, job); failed(status))
        return status;
    if (job)
        return run_job(ctx, std::move(job), 1);
    // One operand makes way for two results, so the stack grows by one. Room is reserved before
    // the pop, so that a failure leaves the string in place.
    if (rip_status status = ps_ostack_reserve(ctx, 1); failed(status))
        return status;
    ps_pop(ctx);
    *++ctx->op = ps_value::of_int(0);
    *++ctx->op = ps_value::of_int(0);
    return rip_status::ok;
}

rip_status op_charpath(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ctx->op->is_bool())
        return rip_status::typecheck;
    // The string is checked here as well as in take_string, so that a bad one is reported before a
    // missing current point or font. Those two are in turn errors for an empty string too.
    if (rip_status status = check_string(ctx->op[-1]); failed(status))
        return status;
    if (rip_status status = path_need_point(ctx); failed(status))
        return status;
    if (!font_of_dict(ctx->gs->font))
        return rip_status::invalidfont;
    std::unique_ptr<show_job> job;
    const show_purpose purpose = ctx->op->is_true() ? show_purpose::stroke_outline : show_purpose::outline;
    if (rip_status status = take_string(ctx, ctx->op[-1], purpose, job); failed(status))
        return status;
    // The subpath is ended only when glyphs follow; an empty string leaves the path alone.
    if (job)
        if (rip_status status = path_end_subpath(ctx); failed(status))
            return status;
    return run_job(ctx, std::move(job), 2);
}

rip_status op_glyphshow(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const gstate* gs = ctx->gs;
    if (rip_status status = path_need_point(ctx); failed(status))
        return status;
    // This test must precede the making of the job, whose constructor requires a valid current
    // font.
    if (!font_of_dict(gs->font))
        return rip_status::invalidfont;
    const font_record* record = font_of_dict(gs->font)->record;
    // An integer selects a CID. In a base font text selection would take it for a character code,
    // which glyphshow doesn't accept.
    if (ctx->op->is_int() && !record->by_cid() && !record->composite)
        return rip_status::typecheck;
    auto job = std::make_unique<show_job>(ctx, show_purpose::paint);
    if (rip_status status = text_select(ctx, gs->font, *ctx->op, job->codes); failed(status))
        return status;
    return run_job(ctx, std::move(job), 1);
}

// ----- kshow and cshow. The font that was current at their start is current again at their end.

struct kshow_frame {
    // Steps through the string by bytes, alternating between a show and the procedure. For "abc"
    // it shows a, runs the procedure with 97 98, shows b, runs it with 98 99, shows c and ends.
    ps_holder text, procedure;
    ps_owner<ps_dict*> font;
    uint32_t position; // of the next character
    bool shown;        // the procedure is next

    // Each character is a show of its own, with the point, font and matrix that the procedure has left.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        const font_bytes bytes = string_bytes(text);
        // Both `shown` and `position` move on before the result of text_show is looked at. If that
        // is `again`, the next call of run() goes on behind this character instead of showing it
        // twice.
        if (!std::exchange(shown, true))
            if (const rip_status status = text_show(ctx, bytes.subspan(position++, 1)); status != rip_status::ok)
                return status;
        if (position == bytes.size())
            return rip_status::ok;
        shown = false;
        if (rip_status status = ps_ostack_reserve(ctx, 2); failed(status))
            return status;
        *++ctx->op = ps_value::of_int(bytes[position - 1]);
        *++ctx->op = ps_value::of_int(bytes[position]);
        return procedure;
    }
    bool survives_restore(rip_context* ctx) const {
        return vm_object_survives_restore(ctx, font.get()) && vm_object_survives_restore(ctx, procedure);
    }
    // A failure to set the font can't be reported from here, so its status is dropped.
    void leave(rip_context* ctx) const { static_cast<void>(font_set_current(ctx, font)); }
};

rip_status op_kshow(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    const ps_value text = *ctx->op, procedure = ctx->op[-1];
    if (rip_status status = check_string(text); failed(status))
        return status;
    if (!ps_is_executable(procedure))
        return rip_status::typecheck;
    const font_instance* font = font_of_dict(ctx->gs->font);
    // A composite font is refused unless a cshow procedure is running.
    if (!font || (font->record->composite && !ctx->fonts->telling))
        return rip_status::invalidfont;
    if (rip_status status = path_need_point(ctx); failed(status))
        return status;
    // The frame shows a character before it compares the position with the length, so it needs at
    // least one byte.
    if (string_bytes(text).empty())
        return run_job(ctx, nullptr, 2);
    auto* frame = ps_push_frame<kshow_frame>(ctx, frame_loop, "@show"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    *frame = {{ctx, text}, {ctx, procedure}, ps_share(ctx, ctx->gs->font), 0, false};
    // The frame's holders have taken over the references of the two operands, so the pointer is
    // lowered without releasing them. The font had to be shared, since the graphics state keeps
    // its own reference.
    ctx->op -= 2;
    return rip_status::again;
}

// While the procedure runs, the current font is the one that has the glyph, and a string of the code shows that glyph.
struct cshow_frame {
    // A code goes through these in order: `measure` pushes the procedure's operands, `tell` starts
    // the procedure, and `told` means that it has run or is running.
    enum class stage : uint8_t { measure, tell, told };
    std::unique_ptr<show_job> job; // It only holds the font and the codes.
    ps_holder procedure;
    rip_matrix ctm; // that the codes were decoded under, without its translation
    // While the procedure runs, `telling` points into this frame, so the frame must stay where it
    // is until stop_telling has unlinked it.
    told_glyph glyph;
    size_t index;
    stage next;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (next == stage::told) {
            stop_telling(ctx);
            if (++index == job->codes.size())
                return rip_status::ok;
        }
        if (next == stage::measure) {
            // The stage changes before the operands are pushed, because measuring may return
            // `again`. The next call then goes straight to the procedure and doesn't push the code
            // a second time.
            next = stage::tell;
            if (const rip_status status = push_operands(ctx); status != rip_status::ok)
                return status;
        }
        next = stage::told;
        // The former value of `telling` is kept as `outer`, so that a cshow inside another's
        // procedure can put it back.
        glyph = {job->codes[index], job->font, std::exchange(ctx->fonts->telling, &glyph)};
        return procedure;
    }
    bool survives_restore(rip_context* ctx) const {
        return vm_object_survives_restore(ctx, job->font.get()) && vm_object_survives_restore(ctx, procedure);
    }
    void leave(rip_context* ctx) { stop_telling(ctx); }

private:
    void stop_telling(rip_context* ctx) {
        // This runs after a procedure and again from leave(). Resetting the stage makes sure that
        // one link is undone once, and that nothing is unlinked if the procedure hadn't started.
        if (std::exchange(next, stage::measure) == stage::told)
            ctx->fonts->telling = glyph.outer;
        static_cast<void>(font_set_current(ctx, job->font));
    }

    // The descendant that has the glyph, at the size that it has within the composite font.
    rip_status choose_font(rip_context* ctx, const text_code& c) const {
        if (c.font == job->font)
            return rip_status::ok;
        rip_matrix m;
        // Taking the CTM out of the code's matrix leaves glyph space to user space; taking out the
        // font's own matrix leaves the scaling to apply to that font. With scales of 0.024 for the
        // code, 2 for the CTM and 0.001 for the font, 0.024 / 2 / 0.001 makes the font 12 times as
        // large.
        mtx_concat_inverse(m, ctm, c.matrix);
        mtx_concat_inverse_left(m, font_of_dict(c.font)->matrix, m);
        const ps_holder scaled(ctx, font_transformed(ctx, c.font, m));
        return scaled.get().is_error() ? scaled.get().status() : font_set_current(ctx, scaled.get().as<ps_dict>());
    }

    // code wx wy; of a code of several bytes the last, which the procedure can put into a string.
    rip_status push_operands(rip_context* ctx) const {
        const text_code& c = job->codes[index];
        if (rip_status status = choose_font(ctx, c); failed(status))
            return status;
        // A code of 0x0141 is pushed as 0x41, which is 65.
        if (rip_status status = ps_push(ctx, ps_value::of_int(c.code & 0xff)); failed(status))
            return status;
        // The job is made after choose_font, as it has to measure in the font that was just set.
        // It leaves wx and wy above the code.
        auto measure = std::make_unique<show_job>(ctx, show_purpose::measure);
        if (rip_status status = text_select(ctx, measure->font, c.selector, measure->codes); failed(status))
            return status;
        // The glyph is selected by name or CID from the descendant, so the writing mode that the
        // composite font gave it has to be carried over.
        measure->codes[0].vertical = c.vertical;
        return show_job::start(std::move(measure));
    }
};

rip_status op_cshow(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    // choose_font inverts this matrix.
    if (ctx->gs->ctm_inv_det == 0)
        return rip_status::undefinedresult;
    ps_value text = *ctx->op, procedure = ctx->op[-1];
    // The operands may come in either order. If neither is a string, take_string or the test for a
    // procedure gives typecheck.
    if (!ps_is_string(text))
        std::swap(text, procedure);
    if (!ps_is_executable(procedure))
        return rip_status::typecheck;
    std::unique_ptr<show_job> job;
    if (rip_status status = take_string(ctx, text, show_purpose::measure, job); failed(status))
        return status;
    if (!job || job->codes.empty())
        return run_job(ctx, nullptr, 2);
    auto* frame = ps_push_frame<cshow_frame>(ctx, frame_loop, "@show"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->job = std::move(job);
    // The procedure is shared before the pop, which may drop the stack's last reference to it.
    frame->procedure = ps_share(ctx, procedure);
    frame->ctm = ctx->gs->ctm;
    // The translation of a code's matrix counts from the current point, so that of the CTM must
    // not be taken out of it.
    frame->ctm.tx = frame->ctm.ty = 0;
    ps_pop(ctx, 2);
    return rip_status::again;
}

// ----- within a glyph's procedure

// setcharwidth, setcachedevice, setcachedevice2; the variant is the number of operands.
rip_status op_glyph_metrics(rip_context* ctx, ps_object* self) {
    const int operands = operator_variant(self);
    show_job* job = ctx->fonts->showing;
    // A glyph can give its metrics once: a second call in the same procedure is undefined, like a
    // call outside one.
    if (!job || !job->awaits_metrics())
        return rip_status::undefined;
    float v[10] = {};
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    if (rip_status status = ps_pop_floats(ctx, ctx->op - operands + 1, v, operands); failed(status))
        return status;
    // Without setcachedevice2 the vertical advance equals the horizontal one and the vertical
    // origin is 0. With it, v[6] and v[7] are the vertical advance, and v[8] and v[9] the origin.
    glyph_widths widths{{v[0], v[1]}, {v[0], v[1]}, {}};
    if (operands == 10)
        widths = {{v[0], v[1]}, {v[6], v[7]}, {v[8], v[9]}};
    glyph_box box{v[2], v[3], v[4], v[5]};
    // Old pattern fills show one tile as a glyph, whose box they give in the wrong units.
    if (job->current().selector == "thetile"_n && v[1] == 0 && box == glyph_box{0, 0, v[0], v[0]})
        box = {0, 0, 1, 1};
    const rip_status status = job->take_metrics(widths, operands > 2 ? &box : nullptr);
    // The operands stay on the stack until the job has accepted the metrics, so an error leaves
    // them there.
    if (!failed(status))
        ps_pop(ctx, operands);
    return status;
}

rip_status op_rootfont(rip_context* ctx, ps_object*) {
    const ps_dict* font = ctx->gs->font;
    // The loop goes outwards through nested glyph procedures, so the outermost job's font is the
    // one that remains.
    for (const show_job* job = ctx->fonts->showing; job; job = job->outer)
        font = job->font;
    // A running cshow overrides this, since its procedure sees a descendant as the current font
    // while `root` is the font that cshow started with.
    for (const told_glyph* told = ctx->fonts->telling; told; told = told->outer)
        font = told->root;
    return ps_push_ref(ctx, font ? ps_value(font) : ps_null);
}

} // namespace

// The third column is what operator_variant returns, and its meaning depends on the function: bits
// of show_variant, axes, or the number of operands. The empty row ends the table.
const operator_row show_operators[] = {
    {"show", op_show, plain},
    {"ashow", op_show, each},
    {"widthshow", op_show, one},
    {"awidthshow", op_show, each | one},
    {"xshow", op_displaced_show, 1},
    {"yshow", op_displaced_show, 2},
    {"xyshow", op_displaced_show, 3},
    {"stringwidth", op_stringwidth},
    {"charpath", op_charpath},
    {"glyphshow", op_glyphshow},
    {"kshow", op_kshow},
    {"cshow", op_cshow},
    {"setcharwidth", op_glyph_metrics, 2},
    {"setcachedevice", op_glyph_metrics, 6},
    {"setcachedevice2", op_glyph_metrics, 10},
    {"rootfont", op_rootfont},
    {},
};

} // namespace rip

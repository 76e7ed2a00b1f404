// The operators that show text.
//
// A string becomes a list of glyphs. Those of font programs are collected and drawn in runs; glyphs that procedures
// draw (Type 3), kshow and cshow need the interpreter between glyphs, so those strings run in a frame.
#include "rip/fonts/operators.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <cmath>
#include <memory>
#include <utility>

namespace rip {

enum class show_purpose : uint8_t { paint, measure, outline };

class show_job {
public:
    show_job(rip_context* c, show_purpose p) : ctx(c), purpose(p), font(c->gs->font), pen(c->gs->current_point) {
        ps_ref(font);
    }
    ~show_job() {
        drop_run();
        stop_telling();
        ps_unref(ctx, procedure);
        ps_unref(ctx, font);
        if (running)
            ctx->fonts->showing = outer;
    }
    show_job(const show_job&) = delete;
    show_job& operator=(const show_job&) = delete;

    // True when the interpreter is needed between glyphs.
    bool interrupted() const {
        if (procedure)
            return true;
        for (const text_code& c : codes)
            if (c.procedure)
                return true;
        return false;
    }

    // Glyphs up to the next one that a procedure draws, or to the end.
    rip_status show_programs(size_t most = SIZE_MAX) {
        for (; index < codes.size() && !codes[index].procedure && most; ++index, --most)
            if (rip_status status = show_program(codes[index]); failed(status))
                return status;
        return flush();
    }

    void advance(device_point by) {
        const text_code& c = codes[index];
        pen.x += by.x + every.x;
        pen.y += by.y + every.y;
        if (c.code == chosen_code) {
            pen.x += chosen.x;
            pen.y += chosen.y;
        }
    }
    // xshow and its like tell each advance.
    void step(device_point own) {
        if (displacements.empty())
            advance(own);
        else
            pen = {pen.x + displacements[index].x, pen.y + displacements[index].y};
    }

    // While cshow's procedure runs, the current font is the one that has the glyph, and a string of its code shows it.
    rip_status start_telling() {
        const text_code& c = codes[index];
        is_telling = true;
        outer_telling = std::exchange(ctx->fonts->telling, this);
        if (c.font == font)
            return rip_status::ok;
        rip_matrix m = ctx->gs->ctm;
        if (ctx->gs->ctm_inv_det == 0)
            return rip_status::undefinedresult;
        m.tx = m.ty = 0;
        mtx_concat_inverse(m, m, c.matrix); // the glyph's size in user space
        mtx_concat_inverse_left(m, font_of_dict(c.font)->matrix, m);
        const ps_value scaled = font_transformed(ctx, c.font, m);
        if (scaled.is_error())
            return scaled.status();
        const ps_holder held(ctx, scaled);
        return font_set_current(ctx, scaled.as<ps_dict>());
    }
    void stop_telling() {
        if (!std::exchange(is_telling, false))
            return;
        ctx->fonts->telling = outer_telling;
        static_cast<void>(font_set_current(ctx, font));
    }

    rip_status finish() const {
        gstate* gs = ctx->gs;
        if (purpose != show_purpose::measure)
            return path_moveto_dev(ctx, pen.x, pen.y);
        float x, y;
        if (!mtx_idtransform(gs->ctm, pen.x - gs->current_point.x, pen.y - gs->current_point.y, x, y))
            return rip_status::undefinedresult;
        if (rip_status status = ps_ostack_reserve(ctx, 2); failed(status))
            return status;
        *++ctx->op = ps_value::of_real(x);
        *++ctx->op = ps_value::of_real(y);
        return rip_status::ok;
    }

    rip_context* ctx;
    show_purpose purpose;
    ps_dict* font; // of the whole text; counted
    std::vector<text_code> codes;
    size_t index = 0;
    device_point pen;
    device_point every, chosen; // extra advance of each glyph, and of `chosen_code`
    int32_t chosen_code = -1;
    std::vector<device_point> displacements;
    ps_value procedure{rip_status::ok}; // of kshow and cshow; counted
    bool tells_codes = false;           // cshow: the procedure draws
    bool is_telling = false;
    show_job* outer_telling = nullptr;

    // While a glyph's procedure runs
    bool running = false;
    show_job* outer = nullptr;
    device_point width; // that it told, in device space
    bool width_known = false;

private:
    rip_status show_program(const text_code& c) {
        const font_record* record = font_of_dict(c.font)->record;
        font_instance* sized = font_scaled(ctx, const_cast<font_record*>(record), c.matrix);
        const glyph_entry* glyph = sized ? font_glyph(ctx, sized, c.glyph) : nullptr;
        if (!glyph)
            return rip_status::VMerror;
        device_point by{glyph->advance_x, glyph->advance_y}, at = pen;
        const auto through = [&](float x, float y) {
            return device_point{c.matrix.a * x + c.matrix.c * y, c.matrix.b * x + c.matrix.d * y};
        };
        float v[4];
        if (const ps_value own = record->metrics ? ps_dict_get(record->metrics.as<ps_dict>(), c.selector) : ps_no_value;
            ps_get_float(own, v) || ps_get_float_array(own, v, 1))
            by = through(v[0], 0);
        else if (ps_get_float_array(own, v, 2))
            by = through(v[1], 0);
        else if (ps_get_float_array(own, v, 4))
            by = through(v[2], v[3]);
        if (c.vertical) {
            const ps_value given =
                record->metrics2 ? ps_dict_get(record->metrics2.as<ps_dict>(), c.selector) : ps_no_value;
            if (ps_get_float_array(given, v, 4)) {
                by = through(v[0], v[1]);
                const device_point origin = through(v[2], v[3]);
                at = {at.x - origin.x, at.y - origin.y};
            } else { // one em down, from above the middle
                const float em = record->unit == 1 ? 1000.0F : 1.0F;
                const device_point top = through(0, 0.88F * em);
                at = {at.x - by.x / 2 - top.x, at.y - by.y / 2 - top.y};
                by = through(0, -em);
            }
        }
        if (purpose != show_purpose::measure) {
            ps_ref(sized);
            run.push_back({sized, c.glyph, at});
        }
        step(by);
        return rip_status::ok;
    }

    rip_status flush() {
        rip_status status = rip_status::ok;
        if (purpose == show_purpose::paint) {
            status = text_fill(ctx, run);
        } else if (!run.empty()) {
            rip_path* path = path_current_writable(ctx);
            if (!path)
                status = rip_status::VMerror;
            for (size_t i = 0; i < run.size() && status == rip_status::ok; ++i)
                status = text_outline(ctx, run[i], path);
        }
        drop_run();
        return status == rip_status::handled ? rip_status::ok : status;
    }
    void drop_run() {
        for (const shown_glyph& g : run)
            ps_unref(ctx, g.font);
        run.clear();
    }

    std::vector<shown_glyph> run;
};

namespace {

struct job_frame {
    enum step_t : uint8_t { glyph, glyph_drawn, between, told, end };
    show_job* job; // owned
    step_t next;
    bool saved;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        for (;;) {
            const ps_value result = advance(ctx);
            if (result == rip_status::finished)
                return rip_status::ok;
            if (result != rip_status::ok)
                return result;
        }
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        if (reason == cleanup_reason::popped && std::exchange(saved, false))
            static_cast<void>(gs_pop(frame.ctx));
        delete std::exchange(job, nullptr);
        return true;
    }

private:
    ps_value advance(rip_context* ctx) {
        show_job& j = *job;
        switch (next) {
        case glyph: {
            if (j.index == j.codes.size()) {
                next = end;
                return rip_status::ok;
            }
            const text_code& c = j.codes[j.index];
            if (j.tells_codes && !c.procedure)
                return tell_code(ctx);
            if (!c.procedure) {
                if (j.procedure)
                    next = between;
                return j.show_programs(j.procedure ? 1 : SIZE_MAX);
            }
            return draw(ctx, c);
        }
        case glyph_drawn: {
            next = j.procedure && !j.tells_codes ? between : glyph;
            saved = false;
            j.running = false;
            ctx->fonts->showing = j.outer;
            const rip_status status = gs_pop(ctx);
            if (j.tells_codes)
                return status == rip_status::ok ? tell_code(ctx) : ps_value(status);
            j.step(j.width);
            ++j.index;
            return status;
        }
        case between: { // kshow
            next = glyph;
            if (j.index == j.codes.size())
                return rip_status::ok;
            if (rip_status status = path_moveto_dev(ctx, j.pen.x, j.pen.y); failed(status))
                return status;
            return call(ctx, {ps_value::of_int(j.codes[j.index - 1].code), ps_value::of_int(j.codes[j.index].code)});
        }
        case told:
            next = glyph;
            j.stop_telling();
            ++j.index;
            return rip_status::ok;
        case end:
            break;
        }
        if (j.tells_codes)
            return rip_status::finished;
        const rip_status status = j.finish();
        return status == rip_status::ok ? rip_status::finished : status;
    }

    ps_value call(rip_context* ctx, std::initializer_list<ps_value> operands) const {
        for (ps_value v : operands)
            if (rip_status status = ps_push(ctx, v); failed(status))
                return status;
        return ps_ref(job->procedure);
    }

    // A glyph that its font's procedure draws, in a graphics state of its own.
    ps_value draw(rip_context* ctx, const text_code& c) {
        show_job& j = *job;
        if (rip_status status = gs_push(ctx); failed(status))
            return status;
        saved = true;
        next = glyph_drawn;
        if (j.purpose != show_purpose::paint)
            if (rip_status status = dev_push(ctx, null_device); failed(status))
                return status;
        gs_set_ctm(ctx, {c.matrix.a, c.matrix.b, c.matrix.c, c.matrix.d, j.pen.x, j.pen.y});
        if (rip_status status = gs_newpath(ctx); failed(status))
            return status;
        if (rip_status status = font_set_current(ctx, c.font); failed(status))
            return status;
        j.running = true;
        j.outer = std::exchange(ctx->fonts->showing, &j);
        j.width = {};
        j.width_known = false;
        if (rip_status status = ps_push_ref(ctx, c.font); failed(status))
            return status;
        if (rip_status status = ps_push_ref(ctx, c.selector); failed(status))
            return status;
        return ps_ref(c.procedure);
    }

    // cshow: code wx wy
    ps_value tell_code(rip_context* ctx) {
        show_job& j = *job;
        const text_code& c = j.codes[j.index];
        device_point by = j.width;
        if (!c.procedure) {
            show_job measure(ctx, show_purpose::measure);
            measure.codes.push_back(c);
            const device_point before = measure.pen;
            if (rip_status status = measure.show_programs(); failed(status))
                return status;
            by = {measure.pen.x - before.x, measure.pen.y - before.y};
        }
        float x = 0, y = 0;
        if (!mtx_idtransform(ctx->gs->ctm, by.x, by.y, x, y))
            return rip_status::undefinedresult;
        next = told;
        if (rip_status status = j.start_telling(); failed(status))
            return status;
        return call(ctx, {ps_value::of_int(c.code), ps_value::of_real(x), ps_value::of_real(y)});
    }
};

rip_status start(std::unique_ptr<show_job> job) {
    rip_context* ctx = job->ctx;
    if (!job->interrupted()) {
        const rip_status status = job->show_programs();
        if (status != rip_status::ok && status != rip_status::again)
            return status;
        const rip_status end = job->finish();
        return failed(end) ? end : status;
    }
    auto* frame = ps_push_frame<job_frame>(ctx, frame_show, "@show"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->job = job.release();
    return rip_status::again;
}

// The string operand, decoded; an empty one leaves no codes.
rip_status take_string(rip_context* ctx, ps_value text, show_purpose purpose, std::unique_ptr<show_job>& job) {
    if (!ps_is_string(text))
        return rip_status::typecheck;
    const auto* string = text.as<ps_string>();
    if (!string->readable())
        return rip_status::invalidaccess;
    if (string->length == 0)
        return rip_status::ok;
    const gstate* gs = ctx->gs;
    if (!gs->has_current_point() && purpose != show_purpose::measure)
        return rip_status::nocurrentpoint;
    if (!font_of_dict(gs->font))
        return rip_status::invalidfont;
    font_make_room(ctx);
    job = std::make_unique<show_job>(ctx, purpose);
    if (const show_job* telling = ctx->fonts->telling; telling && string->length == 1)
        if (const text_code& told = telling->codes[telling->index];
            string->bytes[0] == static_cast<uint8_t>(told.code) &&
            font_of_dict(gs->font)->record == font_of_dict(told.font)->record) {
            job->codes.push_back(told);
            return rip_status::ok;
        }
    return text_decode(ctx, gs->font, {string->bytes, string->length}, job->codes);
}

// Runs the job and drops the operands, unless it fails at once.
rip_status run_job(rip_context* ctx, std::unique_ptr<show_job> job, int operands) {
    if (!job) {
        ps_pop(ctx, operands);
        return rip_status::ok;
    }
    // The operands go first: the job may push others.
    ps_value kept[6];
    for (int i = 0; i < operands; ++i)
        kept[i] = *ctx->op--;
    const rip_status status = start(std::move(job));
    for (int i = operands - 1; i >= 0; --i)
        if (failed(status))
            *++ctx->op = kept[i];
        else
            ps_unref(ctx, kept[i]);
    return status;
}

bool to_device(const rip_context* ctx, ps_value x, ps_value y, device_point& by, rip_status& status) {
    float dx, dy;
    status = rip_status::typecheck;
    if (!ps_get_float(x, &dx) || !ps_get_float(y, &dy))
        return false;
    status = rip_status::rangecheck;
    return mtx_dtransform(ctx->gs->ctm, dx, dy, by.x, by.y);
}

enum show_variant { plain = 0, each = 1, one = 2 };

// show, ashow, widthshow, awidthshow
rip_status op_show(rip_context* ctx, ps_object* self) {
    const int variant = operator_variant(self);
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
    if (job) {
        job->every = every;
        job->chosen = chosen;
        job->chosen_code = code;
    }
    return run_job(ctx, std::move(job), operands);
}

// xshow 1, yshow 2, xyshow 3
rip_status op_displaced_show(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    const int axes = operator_variant(self);
    std::unique_ptr<show_job> job;
    if (rip_status status = take_string(ctx, ctx->op[-1], show_purpose::paint, job); failed(status))
        return status;
    std::vector<float> numbers;
    if (rip_status status = upath_numbers(*ctx->op, numbers); failed(status))
        return status;
    if (job) {
        const size_t each_one = axes == 3 ? 2 : 1;
        if (numbers.size() < job->codes.size() * each_one)
            return rip_status::rangecheck;
        for (size_t i = 0; i < job->codes.size(); ++i) {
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
    if (ctx->gs->ctm_inv_det == 0)
        return rip_status::undefinedresult;
    std::unique_ptr<show_job> job;
    if (rip_status status = take_string(ctx, *ctx->op, show_purpose::measure, job); failed(status))
        return status;
    if (job)
        return run_job(ctx, std::move(job), 1);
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
    std::unique_ptr<show_job> job;
    if (rip_status status = take_string(ctx, ctx->op[-1], show_purpose::outline, job); failed(status))
        return status;
    if (job)
        if (rip_status status = path_end_subpath(ctx); failed(status))
            return status;
    return run_job(ctx, std::move(job), 2);
}

rip_status op_glyphshow(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const gstate* gs = ctx->gs;
    if (!gs->has_current_point())
        return rip_status::nocurrentpoint;
    if (!font_of_dict(gs->font))
        return rip_status::invalidfont;
    font_make_room(ctx);
    auto job = std::make_unique<show_job>(ctx, show_purpose::paint);
    if (rip_status status = text_select(ctx, gs->font, *ctx->op, job->codes); failed(status))
        return status;
    return run_job(ctx, std::move(job), 1);
}

// kshow 0, cshow 1
rip_status op_procedure_show(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    const bool tells_codes = operator_variant(self) == 1;
    ps_value text = *ctx->op, procedure = ctx->op[-1];
    if (tells_codes && !ps_is_string(text))
        std::swap(text, procedure);
    if (!ps_is_string(text) || !ps_is_procedure(procedure))
        return rip_status::typecheck;
    std::unique_ptr<show_job> job;
    if (rip_status status = take_string(ctx, text, tells_codes ? show_purpose::measure : show_purpose::paint, job);
        failed(status))
        return status;
    if (job) {
        if (!tells_codes && font_of_dict(ctx->gs->font)->record->type == font_type::composite)
            return rip_status::invalidfont;
        job->procedure = ps_ref(procedure);
        job->tells_codes = tells_codes;
    }
    return run_job(ctx, std::move(job), 2);
}

// setcharwidth, setcachedevice, setcachedevice2: a procedure tells the width of its glyph.
rip_status op_glyph_width(rip_context* ctx, ps_object* self) {
    const int operands = operator_variant(self);
    show_job* job = ctx->fonts->showing;
    if (!job || job->width_known)
        return rip_status::undefined;
    float v[10];
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    if (rip_status status = ps_pop_floats(ctx, ctx->op - operands + 1, v, operands); failed(status))
        return status;
    const bool vertical = operands == 10 && job->codes[job->index].vertical;
    const rip_matrix& m = ctx->gs->ctm;
    if (!mtx_dtransform(m, v[vertical ? 6 : 0], v[vertical ? 7 : 1], job->width.x, job->width.y))
        return rip_status::rangecheck;
    job->width_known = true;
    if (vertical) { // the glyph hangs from its other origin
        float x, y;
        if (!mtx_dtransform(m, v[8], v[9], x, y))
            return rip_status::rangecheck;
        gs_set_ctm(ctx, {m.a, m.b, m.c, m.d, m.tx - x, m.ty - y});
    }
    ps_pop(ctx, operands);
    return rip_status::ok;
}

rip_status op_rootfont(rip_context* ctx, ps_object*) {
    const show_job* job = ctx->fonts->showing;
    while (job && job->outer)
        job = job->outer;
    const ps_dict* font = job ? job->font : ctx->gs->font;
    return ps_push_ref(ctx, font ? ps_value(font) : ps_null);
}

} // namespace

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
    {"kshow", op_procedure_show, 0},
    {"cshow", op_procedure_show, 1},
    {"setcharwidth", op_glyph_width, 2},
    {"setcachedevice", op_glyph_width, 6},
    {"setcachedevice2", op_glyph_width, 10},
    {"rootfont", op_rootfont},
    {},
};

} // namespace rip

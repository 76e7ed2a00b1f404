/*
 * Runs the parts of loading a set of fonts that may have to stop and be taken up again: gathering
 * a file's bytes, and passing a font through an optional Filter before it is defined. Each part is
 * a job owned by a frame on the execution stack; start pushes the frame, whose run enters the
 * job's resume. As resume can be entered more than once, a job keeps its progress in members,
 * while the name and font being defined travel on the operand stack.
 */
#include "rip/fonts/fontsets.h"

#include "rip/kernel/file.h"

#include <algorithm>

namespace rip {

namespace {

struct font_set_frame {
    font_set_job* job; // owned

    ps_value run(cont_frame&) { return job->resume(); }
    // A restore leaves the job in place and only asks whether it can survive; any other reason
    // ends it. Clearing the pointer as it is deleted makes a repeated cleanup harmless.
    bool cleanup(cont_frame&, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return job->survives_restore();
        delete std::exchange(job, nullptr);
        return true;
    }
};

// Finds a name and a font on the stack, and leaves the name and the defined font or null.
class definition final : public font_set_job {
public:
    definition(rip_context* c, ps_value given, bool cid) : font_set_job(c, given), is_cid_font(cid) {}

    ps_value resume() override {
        if (defined)
            return rip_status::ok;
        // The flag is set before the Filter is returned, so the Filter runs once and the next
        // entry goes on with what it left on the stack.
        if (!std::exchange(filtered, true) && option("Filter"_n) != ps_no_value)
            return option("Filter"_n);
        if (!ps_has_operands(ctx, 2))
            return rip_status::stackunderflow;
        const ps_value name = ctx->op[-1], font = *ctx->op;
        if (!name.is_name() || !(font.is_null() || ps_is_dict(font)))
            return rip_status::typecheck;
        // A null font is not defined; the name and the null stay as the result.
        if (font.is_null())
            return rip_status::ok;
        if (rip_status status = copy_options(font.as<ps_dict>()); failed(status))
            return status;
        if (!is_cid_font)
            return font_define(ctx, name.literal(), font.as<ps_dict>());
        // Set before the call, because resume is entered again after defineresource and must then
        // just finish.
        defined = true;
        // Only the font is popped, and held keeps it referenced while it is off the stack. From
        // "name font" the stack becomes "name name font /CIDFont"; defineresource takes the top
        // three and leaves its instance, giving "name instance".
        const ps_holder held(ctx, take_result());
        return call({name, font, "CIDFont"_n}, "defineresource"_xn);
    }

private:
    // Each font gets copies of its own, since callers fill them in afterwards.
    ps_value copy_for(const ps_dict* dict, ps_value value) const {
        return dict->global() ? ps_object_copy_deep(ctx, value) : ps_object_copy_deep_same_vm(ctx, value);
    }

    rip_status copy_options(ps_dict* dict) const {
        if (font_of_dict(dict)) // The filter has answered a font that is complete already.
            return rip_status::ok;
        rip_status status = rip_status::ok;
        // Both writers share status, so a failure in either one reaches the return value.
        entry_writer font(ctx, dict, status);
        for (ps_value key :
             {"CDevProc"_n, "XUID"_n, "Embedded"_n, "NewSubstFontName"_n, "Flags"_n, "Style"_n, "RestrictedFont"_n})
            if (const ps_value value = option(key); value != ps_no_value)
                font.put(key, copy_for(dict, value));
        const ps_dict* given = font_dict_entry(options, "FontInfo"_n);
        if (!given)
            return status;
        ps_dict* own = font_dict_entry(dict, "FontInfo"_n);
        own = own ? own : font.dictionary("FontInfo"_n, 10);
        entry_writer info(ctx, own, status);
        for (const dict_entry& entry : *given)
            if (entry.used() && !entry.value.is_null() && !failed(status))
                info.put(entry.key, copy_for(own, entry.value));
        return status;
    }

    const bool is_cid_font;
    bool filtered = false, defined = false;
};

class font_data_reader final : public font_set_job {
public:
    font_data_reader(rip_context* c, ps_value given, ps_file* f, font_data_use u)
        : font_set_job(c, given), file(c, ps_ref(ps_value(f))), use(std::move(u)) {}

    ps_value resume() override {
        if (!use)
            return rip_status::ok;
        // Remembered to tell the two kinds of wait apart: if the top has moved, gathering has
        // pushed something that must run first.
        const cont_frame* own = ctx->exec_top;
        const file_step step = ps_file_gather(ctx, ps_as_file(file.get()), data);
        if (step == file_step::wait) // It waits for a procedure that has been called, or for the job's input.
            return ctx->exec_top != own ? rip_status::again : rip_status::input_wait;
        if (step != file_step::end)
            return rip_status::ioerror;
        if (!ps_has_operands(ctx, 1)) // The procedure has taken the operator's own.
            return rip_status::stackunderflow;
        // Emptied before the call, so if the callback schedules more work, the next entry sees no
        // use and ends.
        return std::exchange(use, nullptr)(std::move(data));
    }

private:
    const ps_holder file; // The operand may lose it while a procedure runs.
    font_data_use use;    // This is empty once the data has been handed over.
    std::vector<uint8_t> data;
};

} // namespace

rip_status use_font_data(rip_context* ctx, ps_value operand, ps_file* file, ps_value marker, font_data_use use) {
    return font_set_job::start(std::make_unique<font_data_reader>(ctx, operand, file, std::move(use)), marker);
}

rip_status font_set_job::start(std::unique_ptr<font_set_job> job, ps_value marker) {
    // The frame is pushed before the job is released, so on overflow the unique_ptr still frees
    // the job.
    auto* frame = ps_push_frame<font_set_frame>(job->ctx, 0, marker);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->job = job.release();
    return rip_status::again;
}

// Without a FontName every font is selected. With [/A /B], /B is selected and /C is not; an empty
// array selects none.
bool font_set_job::is_selected(ps_value name) const {
    const ps_value wanted = option("FontName"_n);
    const auto matches = [name](ps_value v) { return v.is_name() && v.literal() == name; };
    return wanted == ps_no_value || matches(wanted) ||
           (ps_is_array(wanted) && std::ranges::any_of(*wanted.as<ps_array>(), matches));
}

// Pushes in order, so the last operand ends on top. If a push fails, those before it stay on the
// stack.
ps_value font_set_job::call(std::initializer_list<ps_value> operands, ps_value then) const {
    for (ps_value v : operands)
        if (rip_status status = ps_push_ref(ctx, v); failed(status))
            return status;
    return then;
}

ps_value font_set_job::take_result() const { return ps_has_operands(ctx, 1) ? *ctx->op-- : ps_null; }

// The operands are pushed first because the new job, and any Filter it runs, looks for them on the
// stack.
rip_status font_set_job::define(ps_value name, ps_dict* font, bool is_cid_font) const {
    if (const ps_value pushed = call({name, font}, rip_status::ok); pushed.is_error())
        return pushed.status();
    return start(std::make_unique<definition>(ctx, held_operand.get(), is_cid_font), "@defineresource"_n);
}

// An empty array passes too.
bool is_name_or_names(ps_value v) {
    return v.is_name() || (ps_is_array(v) && std::ranges::all_of(*v.as<ps_array>(), &ps_value::is_name));
}

// Both entries may be absent. A literal name is refused as Filter, since definition returns the
// value to be executed.
rip_status check_set_options(const ps_dict* options) {
    const ps_value filter = font_entry(options, "Filter"_n), names = font_entry(options, "FontName"_n);
    const bool fine = (filter == ps_no_value || filter.is_exec_name() || ps_is_procedure(filter)) &&
                      (names == ps_no_value || is_name_or_names(names));
    return fine ? rip_status::ok : rip_status::typecheck;
}

} // namespace rip

// The names through which the start-up files talk to the distiller: finding who answers one, and those about the job.
#include "rip/distiller/job/job.h"

#include "rip/distiller/writer/serialise.h"
#include "rip/distiller/writer/writer.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"
#include "rip/kernel/traces.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {
namespace {

// Checks that the operand `depth` below the top is there and has the right type.
rip_status check_operand(rip_context* ctx, int depth, bool (*fits)(ps_value)) {
    if (!ps_has_operands(ctx, depth + 1))
        return rip_status::stackunderflow;
    return fits(ctx->op[-depth]) ? rip_status::ok : rip_status::typecheck;
}

bool is_bool(ps_value v) { return v.is_bool(); }
bool is_name(ps_value v) { return v.is_name(); }
bool is_int(ps_value v) { return v.is_int(); }
bool is_number(ps_value v) { return v.is_number(); }

// The result takes the place of the top operands.
rip_status replace_operands(rip_context* ctx, int count, ps_object* result) {
    if (!result)
        return rip_status::VMerror;
    ps_pop(ctx, count);
    return ps_push(ctx, result);
}

// ----- queries

int32_t font_type_of(const gstate& gs) {
    int32_t type = -1;
    return gs.font && ps_get_int(ps_dict_get(gs.font, "FontType"_n), &type) ? type : -1;
}

// Answers false while only Type 3 fonts are current, here and in the saved states.
bool other_font_than_type3(const gstate* gs) {
    if (font_type_of(*gs) != 3)
        return true;
    bool showing = false, other = false;
    for (; gs; gs = gs->saved) {
        showing |= gs->kind == saved_kind::glyph;
        other |= showing && gs->kind == saved_kind::glyph && gs->font && font_type_of(*gs) != 3;
    }
    return other;
}

// number string /realcvs dist_request substring
rip_status real_to_string(dist_state& state) {
    rip_context* ctx = state.ctx;
    RETURN_IF_FAILED(check_operand(ctx, 2, is_number));
    RETURN_IF_FAILED(check_operand(ctx, 1, ps_is_string));
    std::string text;
    dist_format_number(state, text, ps_number_to_float(ctx->op[-2]));
    auto* target = ctx->op[-1].as<ps_string>();
    if (!target->writable())
        return rip_status::invalidaccess;
    if (text.size() > target->length)
        return rip_status::rangecheck;
    std::ranges::copy(text, target->bytes);
    return replace_operands(ctx, 3, ps_string_subrange(ctx, target, 0, text.size()));
}

rip_status dist_request_query(rip_context* ctx, ps_object*) {
    RETURN_IF_FAILED(check_operand(ctx, 0, is_name));
    const std::string_view query = ps_name_chars(ctx, ctx->op->literal());
    if (query == "sfp_fonttype")
        *ctx->op = ps_value::of_int(font_type_of(*ctx->gs));
    else if (query == "sfp_t3showcid_or_non_t3")
        *ctx->op = ps_value::of_bool(other_font_than_type3(ctx->gs));
    else
        return query == "realcvs" && ctx->distiller ? real_to_string(*dist_state_of(ctx)) : rip_status::undefined;
    return rip_status::ok;
}

// ----- the job

rip_status start_job(dist_content& content) {
    dist_state& state = content.state;
    rip_context* ctx = state.ctx;
    ps_dict* stuff = dist_system_dict(ctx, "distillerstuff");
    if (!stuff)
        return rip_status::configurationerror;
    if (dist_ps_get(ctx, stuff, "dist_request") == ps_no_value)
        RETURN_IF_FAILED(ps_def_op_in(ctx, "dist_request", dist_request_query, -1, stuff));
    if (const ps_value pdfmark = dist_ps_get(ctx, ctx->systemdict, "pdfmark"); ps_is_operator(pdfmark))
        RETURN_IF_FAILED(ps_dict_put(ctx, stuff, pdfmark.as<ps_operator>()->name, ps_ref(pdfmark)));

    state.params = {}; // An earlier job may have set its own.
    RETURN_IF_FAILED(dist_set_params(state, dist_default_params()));
    state.params.ignored_orientation_comments = comment_page_orientation | comment_orientation;
    state.params.rotate_landscape_to_portrait = state.params.rotate_portrait_to_landscape = 90;
    dist_dsc_reset(state);
    for (const dist_area* area : dist_areas())
        if (area->job_start)
            RETURN_IF_FAILED(area->job_start(state));
    return rip_status::ok;
}

// Behind a program that has ended, another one adds its pages to the file. What the first has said of its pages
// holds no longer.
rip_status next_program(dist_content& content) {
    dist_state& state = content.state;
    state.pages_before_program = state.pages_shown;
    state.crop_box = state.next_crop_box = {};
    dist_dsc_reset(state);
    return rip_status::ok;
}

rip_status set_file_name(dist_content& content) {
    RETURN_IF_FAILED(check_operand(content.ctx, 0, ps_is_string));
    // The name of an open file is still needed: it may have to be deleted.
    if (content.state.writer->file)
        return rip_status::invalidaccess;
    note_trace(content.ctx);
    content.state.file_name = content.ctx->op->as<ps_string>()->text();
    ps_pop(content.ctx);
    return rip_status::ok;
}

// string bool dist_get_temp_filename string
rip_status dist_temp_filename(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(check_operand(ctx, 1, ps_is_string));
    RETURN_IF_FAILED(check_operand(ctx, 0, is_bool));
    const std::string name = dist_temp_name(content.state, ctx->op[-1].as<ps_string>()->text());
    return replace_operands(ctx, 2, ps_string_from(ctx, name, ctx->vm_mode));
}

// mark ... kind distmark -
rip_status take_mark(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(check_operand(ctx, 0, is_name));
    if (ps_name_chars(ctx, ctx->op->literal()) == "DSC" && content.state.params.parse_dsc_comments) {
        RETURN_IF_FAILED(check_operand(ctx, 1, ps_is_string));
        dist_dsc_comment(content.state, ctx->op[-1].as<ps_string>()->text());
    }
    return psop_cleartomark(ctx, nullptr);
}

// Answers true while a new page device would lose nothing, and the comments are the document's own.
rip_status at_document_start(dist_content& content) {
    dist_state& state = content.state;
    const bool has_page =
        state.pages_shown > state.pages_before_program || state.page->holds_pages || state.page->marked;
    return ps_push(content.ctx, ps_value::of_bool(!has_page && !dist_dsc_in_embedded_document(state)));
}

// Takes whether the job has failed, and answers whether the sheet holds finished pages that would be lost. The end of a
// sound job outputs the sheet by itself if another page has been begun on it.
rip_status holds_pages(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(check_operand(ctx, 0, is_bool));
    const dist_content& page = *content.state.page;
    *ctx->op = ps_value::of_bool(page.holds_pages && (ctx->op->is_true() || !page.marked));
    return rip_status::ok;
}

// An encapsulated file has drawn nothing. One that is whole has mostly a comment at its end.
rip_status tell_of_empty_page(dist_content& content) {
    if (!dist_dsc_has_end(content.state))
        rip_report_loss(content.ctx, {"The file ends before anything is drawn", nullptr});
    return rip_status::ok;
}

// Answers true when the page has marks that BeginPage hasn't drawn.
rip_status has_marks(dist_content& content) {
    dist_flush_marks(*content.state.page);
    return ps_push(content.ctx, ps_value::of_bool(content.state.page->marked));
}

// BeginPage has run. What it has drawn makes no page by itself.
rip_status page_begun(dist_content& content) {
    dist_content& page = *content.state.page;
    dist_flush_marks(page);
    page.marked = false;
    return content.state.error;
}

// ----- the graphics state

rip_status set_overprint_mode(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(check_operand(ctx, 0, is_bool));
    content.state.params.overprint_mode_set = true;
    ctx->gs->paint_flags &= ~uint32_t{paint_overprint_mode};
    if (ctx->op->is_true())
        ctx->gs->paint_flags |= paint_overprint_mode;
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status set_text_render_mode(dist_content& content) {
    RETURN_IF_FAILED(check_operand(content.ctx, 0, is_int));
    const int64_t mode = content.ctx->op->integer();
    if (mode < 0 || mode > 7)
        return rip_status::rangecheck;
    content.text_render_mode = static_cast<int32_t>(mode);
    ps_pop(content.ctx);
    return rip_status::ok;
}

// ----- procedures as operators, so that `bind` takes them in

ps_operator* dist_op_from_proc(rip_context* ctx, ps_value procedure, ps_value name) {
    const auto run = [](rip_context* context, ps_object* self) {
        return ps_exec(context, static_cast<ps_operator*>(self)->data);
    };
    ps_operator* made = ps_operator_new(ctx, name, run, -1);
    if (!made)
        return nullptr;
    made->data = ps_ref(procedure);
    made->attributes = (made->attributes & ~attr_global) | (procedure.object()->attributes & attr_global);
    return made;
}

// procedure [name] dist_makeoperator operator
rip_status make_operator(dist_content& content) {
    rip_context* ctx = content.ctx;
    const int named = ps_has_operands(ctx, 1) && ctx->op->is_name();
    RETURN_IF_FAILED(check_operand(ctx, named, ps_is_procedure));
    if (ps_is_operator(ctx->op[-named])) {
        ps_pop(ctx, named);
        return rip_status::ok;
    }
    const ps_value name = named ? ctx->op->literal() : ps_name_intern(ctx, "_op_from_procedure");
    if (name.is_error())
        return name.status();
    return replace_operands(ctx, named + 1, dist_op_from_proc(ctx, ctx->op[-named], name));
}

rip_status dist_procs_to_ops(dist_content& content) {
    rip_context* ctx = content.ctx;
    const ps_value names = dist_ps_get(ctx, dist_system_dict(ctx, "distillerstuff"), "MakeProceduresIntoOperators");
    if (!ps_is_dict(names))
        return rip_status::ok;
    for (const dict_entry& entry : *names.as<ps_dict>()) {
        if (!entry.used() || !entry.key.is_name() || !entry.value.is_true())
            continue;
        const ps_value procedure = ps_dict_get(ctx->systemdict, entry.key);
        if (!ps_is_procedure(procedure) || ps_is_operator(procedure))
            continue;
        ps_operator* made = dist_op_from_proc(ctx, procedure, entry.key);
        RETURN_IF_FAILED(made ? ps_dict_put(ctx, ctx->systemdict, entry.key, made) : rip_status::VMerror);
    }
    return rip_status::ok;
}

const dist_request_row job_requests[] = {
    {"currentdistillerparams", dist_op_currentdistillerparams},
    {"currentoverprintmode",
     [](dist_content& c) { return ps_push(c.ctx, ps_value::of_bool(c.ctx->gs->overprint_mode())); }},
    {"dist_active",
     [](dist_content& c) { return ps_push(c.ctx, ps_value::of_bool(!(c.ctx->gs->device_flags & dev_null))); }},
    {"dist_at_document_start", at_document_start},
    {"dist_currenttextrendermode",
     [](dist_content& c) { return ps_push(c.ctx, ps_value::of_int(c.text_render_mode)); }},
    {"dist_get_temp_filename", dist_temp_filename},
    {"dist_get_userunit", [](dist_content& c) { return ps_push(c.ctx, ps_value::of_int(c.state.user_unit)); }},
    {"dist_has_marks", has_marks},
    {"dist_holds_pages", holds_pages},
    {"dist_make_procedures_into_operators", dist_procs_to_ops},
    {"dist_makeoperator", make_operator},
    {"dist_page_begun", page_begun},
    {"dist_settextrendermode", set_text_render_mode},
    {"dist_tell_of_empty_page", tell_of_empty_page},
    {"distendjob", dist_end_job},
    {"distflagerror",
     [](dist_content& c) {
         c.state.error_flagged = true;
         return rip_status::ok;
     }},
    {"distlastpage", dist_end_last_page},
    {"distmark", take_mark},
    {"distnextprogram", next_program},
    {"distrefreshparams", [](dist_content& c) { return dist_set_params(c.state, dist_dict(c.state.params.stored)); }},
    {"distreset",
     [](dist_content& c) {
         dist_close_levels(c);
         return rip_status::ok;
     }},
    {"distsetfilename", set_file_name},
    {"diststartjob", start_job},
    {"setdistillerparams", dist_op_setdistillerparams},
    {"setoverprintmode", set_overprint_mode},
    {"", [](dist_content&) { return rip_status::ok; }},
    {},
};

} // namespace

const dist_area dist_job_area = {.requests = job_requests};

rip_status dist_request_dispatch(dist_content& content, ps_value name) {
    const std::string_view text = ps_name_chars(content.ctx, name);
    for (const dist_area* area : dist_areas())
        for (const dist_request_row* row = area->requests; row && row->name; ++row)
            if (text == row->name) {
                const rip_status status = row->run(content);
                return status == rip_status::ok ? rip_status::handled : status;
            }
    return rip_status::ok;
}

} // namespace rip

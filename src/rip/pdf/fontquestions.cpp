// Asks PostScript for fonts that a PDF file only names and that the engine doesn't know itself. The categories Font and
// CIDFont may have them, and a job may bring procedure sets that choose or make others.
#include "rip/kernel/vm.h"
#include "rip/pdf/fonts.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <utility>

namespace rip {

namespace {

constexpr std::string_view program_text = "/PDFFonts /ProcSet findresource begin .find end";

bool is_same_font(ps_value a, ps_value b) {
    return pdf_is_ref(a) && pdf_is_ref(b) ? pdf_ref_number(a) == pdf_ref_number(b) : a == b;
}

struct font_question_frame {
    ps_owner<pdf_document*> document;
    ps_holder font, question;
    ps_holder program; // The interpreter runs it.
    rip_status (*then)(rip_context*);
    enum step : uint8_t { ask, take_answer, done } next;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        switch (next) {
        case ask:
            next = take_answer;
            RETURN_IF_FAILED(ps_push(ctx, question.release()));
            return program;
        case take_answer: {
            next = done;
            if (!ps_has_operands(ctx, 1))
                return rip_status::stackunderflow;
            document->font_answers.push_back({font, {ctx, *ctx->op--}});
            return then(ctx);
        }
        case done:
            break;
        }
        return rip_status::ok;
    }
    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, font); }
};

} // namespace

rip_status pdf_font_ask(rip_context* ctx, pdf_document* doc, ps_value font, rip_status (*then)(rip_context*)) {
    // Jobs of the host bring no PostScript of their own, and switch these fonts off.
    if ((ctx->capture && !ctx->params.use_faux_fonts) ||
        std::ranges::any_of(doc->font_answers, [&](const auto& known) { return is_same_font(known.font, font); }))
        return rip_status::ok;
    ps_holder question(ctx, pdf_font_question(ctx, doc, font));
    if (question.get() == ps_no_value)
        return rip_status::ok;
    if (question.get().is_error())
        return question.get().status();
    ps_string* program = ps_string_from(ctx, program_text, 0);
    if (!program)
        return rip_status::VMerror;
    program->attributes |= attr_exec;
    ps_holder held(ctx, program);
    auto* frame = ps_push_frame<font_question_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->document = ps_share(ctx, doc);
    frame->font = ps_share(ctx, font);
    frame->question = std::move(question);
    frame->program = std::move(held);
    frame->then = then;
    return rip_status::again;
}

const ps_dict* pdf_font_answer(const pdf_document& doc, ps_value font) {
    for (const auto& known : doc.font_answers)
        if (is_same_font(known.font, font) && ps_is_dict(known.answer) &&
            font_of_dict(known.answer.get().as<ps_dict>()))
            return known.answer.get().as<ps_dict>();
    return nullptr;
}

} // namespace rip

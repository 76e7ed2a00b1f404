// The operators behind the procedures that draw pages, and the frame that painting runs in.
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domnode.h"
#include "dom/nodes/dompage.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/domtilingbrush.h"
#include "drun/domadapter/glyphoperators.h"
#include "drun/domadapter/outputpainter.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/sdkobject.h"
#include "drunvexa/renderparameters.h"
#include "rip/page/page.h"

#include <memory>
#include <utility>

namespace DIZ {

CPageContext::CPageContext() = default;
CPageContext::~CPageContext() = default;

// PDF/A forbids images that ask for interpolation, so the brush's wish is passed over in such
// jobs.
bool CPageContext::interpolates(const IDOMImageBrush& brush) const {
    return brush.getInterpolate() && !(job_flags & rip::dom_pdf_a);
}

namespace domadapter {
namespace {

// Painting in progress.
struct CPaintJob {
    rip_context* ctx;
    shared_ptr<IRCObject> subject; // page or node
    std::unique_ptr<CPainter> painter;
    // Members are destroyed in reverse order: the loop with its suspended tasks first, then the
    // painter they run in, and last the page or node they refer to. Keep this order.
    std::unique_ptr<CPaintLoop> loop;
};

struct paint_frame {
    CPaintJob* job;
    bool is_page;

    // SDK errors end here, as an engine status. The panic goes on: nobody can go on after it.
    ps_value run(cont_frame& frame) {
        try {
            return job->loop->run();
        } catch (const CEngineFailure& failure) {
            return failure.status;
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            const std::string text = std::string(error.what()) + "\n";
            rip_host_message(frame.ctx, text.data(), text.size());
            return rip_status::undefined;
        }
    }
    // A restore leaves the job as it is. For other reasons the job ends here, because the frame
    // holds only a bare pointer. The exchange empties that pointer, so a second cleanup would
    // delete nothing.
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        delete std::exchange(job, nullptr);
        // Nodes and cells skip this, as they may be painted in the middle of a page that still
        // uses these caches.
        if (CPageContext* page = getPageContext(frame.ctx); page && is_page) {
            constexpr size_t mostSpacesKept = 256;
            // With an output, colour spaces are kept from page to page while there are at most
            // 256. Without one they go after each page.
            if (!page->output || page->colorSpaces.size() > mostSpacesKept)
                releaseColorSpaces(frame.ctx);
            releasePatterns(frame.ctx);
            // The map is emptied before its references are given up, so it never holds a released
            // procedure.
            for (const auto& [function, procedure] : std::exchange(page->procedures, {}))
                ps_unref(frame.ctx, procedure.second);
            page->findings = {};
            if (page->output)
                page->output->softMasks.clear();
        }
        return true;
    }
};

// Takes the object from the stack. `start` gives the first task.
template<class T, class F> rip_status paint(rip_context* ctx, bool isPage, F&& start) {
    if (!ctx->dom)
        return rip_status::configurationerror;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    IRCObject* object = getSDKObject(*ctx->op);
    T* subject = dynamic_cast<T*>(object);
    if (!subject)
        return rip_status::typecheck;
    auto* frame = ps_push_frame<paint_frame>(ctx, 0, "VexaDOMPage"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->is_page = isPage;
    frame->job = new CPaintJob{ctx, object, CPainter::create(ctx), nullptr};
    frame->job->loop = std::make_unique<CPaintLoop>(start(*frame->job->painter, *subject));
    // The job holds the object by now, so the stack may let go of it. If a check above fails, the
    // operand stays where it was.
    ps_pop(ctx);
    return rip_status::again;
}

rip_status op_page(rip_context* ctx, ps_object*) {
    const CPageContext* context = getPageContext(ctx);
    // Only pages without an output announce their work here. If its size isn't known, the pixel
    // count is 0.
    if (!context || !context->output) {
        const std::shared_ptr<CPageWork> work = context && context->facts ? context->facts->work : nullptr;
        pd_begin_work(ctx, 0, work ? work->pixels.load() : 0);
        if (work)
            ctx->work.share({work, &work->done}, work->inputBytes);
    }
    return paint<IDOMFixedPage>(ctx, true,
                                [](CPainter& painter, IDOMFixedPage& page) { return painter.paintPage(page); });
}

rip_status op_paint_node(rip_context* ctx, ps_object*) {
    return paint<IDOMNode>(ctx, false, [](CPainter& painter, IDOMNode& node) { return painter.paintNodes(&node); });
}

// form number generation VexaDOMPresentAppearance -. The distiller knows the written form by these numbers.
rip_status domPresentAnnotationAppearance(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return rip_status::stackunderflow;
    if (!ctx->op[-1].is_int() || !ctx->op->is_int())
        return rip_status::typecheck;
    // When no PDF is being written, the operator takes its operands and succeeds, so that callers
    // needn't ask first.
    if (const CPageContext* page = getPageContext(ctx); !page || !page->writesPDF()) {
        ps_pop(ctx, 3);
        return rip_status::ok;
    }
    const auto number = static_cast<int32_t>(ctx->op[-1].integer());
    const auto generation = static_cast<int32_t>(ctx->op->integer());
    // From `form 12 0` this leaves the form on top, where `paint` looks for it. The appearance
    // counts as a page, so its patterns and soft masks are dropped afterwards.
    ps_pop(ctx, 2);
    return paint<IDOMForm>(ctx, true, [=](CPainter& painter, IDOMForm& form) {
        // The check of `writesPDF` above is what this cast relies on.
        return static_cast<CPDFPainter&>(painter).writeAppearance(form, number, generation);
    });
}

rip_status op_paint_cell(rip_context* ctx, ps_object*) {
    return paint<IDOMNode>(ctx, false, [](CPainter& painter, IDOMNode& node) { return painter.paintCell(node); });
}

rip_status op_page_size(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const auto* page = dynamic_cast<const IDOMFixedPage*>(getSDKObject(*ctx->op));
    if (!page)
        return rip_status::typecheck;
    // Lengths come in units of 1/96 inch: 816 becomes 612 points.
    const auto points = [](double length) { return ps_value::of_real(static_cast<float>(length * 72 / 96)); };
    const CPageContext* context = getPageContext(ctx);
    const CPageView* view = context && context->view ? &*context->view : nullptr;
    // Both sizes are computed before the pop, as the stack's reference may be what keeps the page
    // alive. The width is pushed first, so the height ends on top.
    const ps_value width = points(view ? view->width : page->getWidth());
    const ps_value height = points(view ? view->height : page->getHeight());
    ps_pop(ctx);
    const rip_status status = ps_push(ctx, width);
    return failed(status) ? status : ps_push(ctx, height);
}

} // namespace
} // namespace domadapter

// Colour spaces that the cleanup kept between pages are released here, along with the fonts and
// then the output itself.
void releaseOutputState(rip::rip_context* ctx) {
    CPageContext* page = getPageContext(ctx);
    if (!page)
        return;
    domadapter::releaseColorSpaces(ctx);
    releaseFonts(ctx);
    page->output.reset();
}

rip::rip_status registerDOMOperators(rip::rip_context* ctx) {
    static constexpr struct {
        const char* name;
        rip::operator_fn* run;
    } operators[] = {
        {"VexaDOMPage", domadapter::op_page},
        {"VexaDOMPaintNode", domadapter::op_paint_node},
        {"VexaDOMPaintCell", domadapter::op_paint_cell},
        {"VexaDOMPresentAppearance", domadapter::domPresentAnnotationAppearance},
        {"VexaDOMGetPageSize", domadapter::op_page_size},
    };
    // Stops at the first operator that can't be defined and returns its status. Those defined
    // before it aren't taken back.
    for (const auto& op : operators)
        if (const rip::rip_status status = ps_def_internal_op(ctx, op.name, op.run, -1); failed(status))
            return status;
    return domadapter::registerGlyphOperators(ctx);
}

} // namespace DIZ

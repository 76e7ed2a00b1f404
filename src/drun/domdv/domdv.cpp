// The DOM device's classes as the engine sees them: every call goes on to the instance that builds the page or captures
// the object, and SDK exceptions end here.
#include "drun/domdv/controlrequests.h"
#include "drun/domdv/domdvform.h"
#include "drun/domdv/domdvpattern.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/kernel/shortage.h"
#include "rip/page/page.h"
#include "rip/pdf/fonts.h"
#include "controller/losses.h"

#include <new>

namespace DrunVexa {

using namespace DIZ;
using rip::control;
using rip::dev_class;
using rip::dev_node;
using rip::rip_context;
using rip::rip_status;

namespace {

// The caller must know that the node is open, since data is null before opening and after closing.
CDomDvNode& nodeOf(const dev_node* node) { return *static_cast<CDomDvNode*>(node->data); }

// Runs what may throw. The bridge throws the kept error again when the engine has given up.
template<class F> rip_status guarded(rip_context* ctx, F&& run) {
    // Only the first failure is kept. This must run inside a catch block, where there is a current
    // exception to take.
    const auto keep = [ctx] {
        if (CHostRecord* host = getHostRecord(ctx); host && !host->failure)
            host->failure = std::current_exception();
    };
    try {
        // Calls without a result count as successful once they return; the others give their own
        // status.
        if constexpr (std::is_void_v<decltype(run())>) {
            run();
            return rip_status::ok;
        } else {
            return run();
        }
    } catch (const IEDLError& error) {
        keep();
        switch (error.getErrorCode()) {
        case errAborted:
            return rip_status::interrupt;
        // Shortage and excess both end as VMerror; the note made beforehand tells them apart.
        case errOutOfMemory:
            rip::mem_note_shortage(ctx);
            return rip_status::VMerror;
        case errTooMuchWork:
            rip::mem_note_excess(ctx);
            return rip_status::VMerror;
        case errIO:
            return rip_status::ioerror;
        default:
            return rip_status::undefined;
        }
    } catch (const std::bad_alloc&) {
        // This handler has to stand before the one for std::exception, the base class of
        // bad_alloc. The shortage is noted, but no exception is kept for the host.
        rip::mem_note_shortage(ctx);
        return rip_status::VMerror;
    } catch (const std::exception&) {
        keep();
        return rip_status::undefined;
    }
}

// Calls the node's instance; without one, the call is lost in silence.
template<class F> rip_status withInstance(rip_context* ctx, const dev_node* node, F&& run) {
    // The copied pointer keeps the instance alive until the call returns, even if the node's own
    // pointer is replaced meanwhile.
    const shared_ptr<CDomDvInstance> instance = node->data ? nodeOf(node).instance : nullptr;
    return instance ? guarded(ctx, [&] { return run(*instance); }) : rip_status::ok;
}

// Sets a paint. What can't be made of the document's colours paints nothing.
template<class F> void setPaint(CDomDvInstance& instance, F&& set) {
    try {
        set();
    } catch (const IEDLError& error) {
        // Fatal and I/O errors go on to guarded, which turns them into a status. Other SDK errors
        // end here, so one bad colour doesn't stop the page.
        if (isFatal(error) || error.getErrorCode() == errIO)
            throw;
        reportLoss({"Colours or patterns are damaged; what is painted in them was left out", nullptr});
        // Without this, later marks would be painted in the colour or pattern that was set before
        // the damaged one.
        instance.setPattern(nullptr);
    }
}

// ----- marks

rip_status takeColour(rip_context* ctx, rip::dev_reason, dev_node* node) {
    // The colour used for erasing isn't the document's and must not reach the instance.
    if (ctx->gs->erasing() || !node->data || nodeOf(node).suppressMarks)
        return rip_status::ok;
    return withInstance(ctx, node, [ctx](CDomDvInstance& instance) {
        setPaint(instance, [&] { instance.setColour(ctx->gs->colour); });
    });
}

rip_status takePattern(rip_context* ctx, rip::dev_reason, rip::pattern_record* pattern, dev_node* node) {
    return withInstance(
        ctx, node, [pattern](CDomDvInstance& instance) { setPaint(instance, [&] { instance.setPattern(pattern); }); });
}

// The change is accepted without effect, so that the engine goes on.
rip_status ignoreChange(rip_context*, rip::dev_reason, dev_node*) { return rip_status::ok; }
rip_status ignoreRegion(rip_context*, rip::region*, dev_node*) { return rip_status::ok; }

rip_status takePath(rip_context* ctx, rip::rip_path* path, rip::fill_rule rule, dev_node* node) {
    return withInstance(ctx, node, [&](CDomDvInstance& instance) { instance.setPath(path, rule); });
}

rip_status fill(rip_context* ctx, dev_node* node) {
    // Erasing the page is a fill to the engine. It is dropped here, so an erased page gets no node
    // for its background.
    if (ctx->gs->erasing() || (node->data && nodeOf(node).suppressMarks))
        return rip_status::ok;
    return withInstance(ctx, node, [](CDomDvInstance& instance) { instance.fillPath(); });
}

rip_status stroke(rip_context* ctx, dev_node* node) {
    if (node->data && nodeOf(node).suppressMarks)
        return rip_status::ok;
    return withInstance(ctx, node, [](CDomDvInstance& instance) { instance.paintPath(); });
}

// Only a new clip and a grestore matter to the instance; any other reason is answered with ok and
// changes nothing.
rip_status changeClip(rip_context* ctx, rip::dev_reason reason, dev_node* node) {
    return withInstance(ctx, node, [reason](CDomDvInstance& instance) {
        if (reason == rip::reason_setup)
            instance.clip();
        else if (reason == rip::reason_grestore)
            instance.grestore();
    });
}

// The answer is handled only if the instance took the run. Text without a PDF run, or a run that
// the instance declines, is answered with ok.
rip_status showText(rip_context* ctx, const rip::text_frame& text, dev_node* node) {
    // A glyph that is being captured gets the shapes of the Type 3 glyphs that it shows. Were these shared, glyphs that
    // each show the next one twice could unfold without end when the page is drawn.
    if (!text.pdf_run || (text.pdf_run->font->type3 && node->data && nodeOf(node).around))
        return rip_status::ok;
    return withInstance(ctx, node, [&](CDomDvInstance& instance) {
        return instance.showText(*text.pdf_run) ? rip_status::handled : rip_status::ok;
    });
}

// The image's rows follow through takeImageRow, and endImage completes it on the same instance.
rip_status beginImage(rip_context* ctx, rip::image_record* image, dev_node* node) {
    return withInstance(ctx, node, [image](CDomDvInstance& instance) { instance.beginImage(*image); });
}

rip_status takeImageRow(rip_context* ctx, rip::image_record* image, dev_node* node) {
    return withInstance(ctx, node, [image](CDomDvInstance& instance) { instance.addImageRow(*image); });
}

rip_status endImage(rip_context* ctx, dev_node* node) {
    return withInstance(ctx, node, [](CDomDvInstance& instance) { instance.endImage(); });
}

// ----- the nodes' lives

// On an error nothing is left for the engine to free.
template<class F> rip_status openNode(rip_context* ctx, dev_node* node, F&& make) {
    return guarded(ctx, [&] {
        // The record belongs to this scope until make has succeeded. If make throws, the record is
        // freed and node->data stays as it was.
        auto record = std::make_unique<CDomDvNode>();
        make(*record);
        node->data = record.release();
    });
}

// The pointer is cleared before the record is deleted, so closing a second time deletes null,
// which does nothing.
void closeNode(dev_node* node) { delete static_cast<CDomDvNode*>(std::exchange(node->data, nullptr)); }

// This makes the device but no instance. Marks that arrive before beginPage are therefore lost in
// withInstance.
rip_status openPage(rip_context* ctx, dev_node* node) {
    return openNode(ctx, node, [ctx](CDomDvNode& record) { record.device = CDomDevice::create(ctx); });
}

rip_status beginPage(rip_context* ctx, dev_node* node) {
    return guarded(ctx, [&] {
        CDomDvNode& record = nodeOf(node);
        record.instance = CDomDvInstance::createPageInstance(record.device);
        // Colours set while there was no instance didn't arrive, so the current one is handed over
        // here. Patterns and the colour used for erasing are left out.
        if (!ctx->gs->colour.is_pattern() && !ctx->gs->erasing())
            record.instance->setColour(ctx->gs->colour);
    });
}

rip_status closePage(rip_context*, dev_node* node) {
    closeNode(node);
    return rip_status::ok;
}

// The nearest DOM device below.
CDomDvNode* findEnclosing(const dev_node* node);

// The form shares the device of the DOM node below it and also gets that node's instance, which is
// null when no page has begun.
rip_status openForm(rip_context* ctx, dev_node* node) {
    return openNode(ctx, node, [&](CDomDvNode& record) {
        const CDomDvNode* enclosing = findEnclosing(node->next);
        // The exception is caught by guarded and becomes the status undefined; the record is freed
        // on the way.
        if (!enclosing)
            throwError(errUndefined);
        record.device = enclosing->device;
        record.instance = CDomFormDvInstance::create(record.device, enclosing->instance.get());
    });
}

// Unlike a form, the pattern's instance is created from the device alone and learns nothing of the
// enclosing instance.
rip_status openPattern(rip_context* ctx, dev_node* node) {
    return openNode(ctx, node, [&](CDomDvNode& record) {
        const CDomDvNode* enclosing = findEnclosing(node->next);
        if (!enclosing)
            throwError(errUndefined);
        record.device = enclosing->device;
        record.instance = CDomPatternDvInstance::create(record.device);
    });
}

rip_status closeCapture(rip_context* ctx, dev_node* node) {
    // The states must be closed while the instance still exists. The node is then freed even if
    // that failed, and the failure is what the engine gets.
    const rip_status status = withInstance(ctx, node, [](CDomDvInstance& instance) { instance.closeAllStates(); });
    closeNode(node);
    return status;
}

// ----- control requests

rip_status takeControl(rip_context* ctx, const rip::control_request& request, dev_node* node) {
    // A node that isn't open has no record to answer from, so the request goes to the next device.
    if (!node->data)
        return rip::send_control(ctx, request, node->next);
    return guarded(ctx, [&] {
        const std::optional<rip_status> answer = answerRequest(ctx, nodeOf(node), request);
        // An empty answer means that the request is meant for the devices behind this one.
        return answer ? *answer : rip::send_control(ctx, request, node->next);
    });
}

// ----- the classes

constexpr dev_class makeClass(const char* name) {
    // These are the functions that pages, forms and patterns have in common. Opening and closing
    // are added by the two functions below. The control function also serves findEnclosing as the
    // mark by which it knows a DOM device.
    return {
        .name = name,
        .flags = rip::dev_has_page | rip::dev_base | rip::dev_interprets,
        .state = 0,
        .colour = takeColour,
        .overprint = ignoreChange,
        .set_path = takePath,
        .set_region = ignoreRegion,
        .fill = fill,
        .stroke = stroke,
        .clip = changeClip,
        .image_begin = beginImage,
        .image_end = endImage,
        .image_data = takeImageRow,
        .text = showText,
        .pattern = takePattern,
        .control = takeControl,
    };
}

// Only this class has render_page, which creates the instance; captures create theirs when they
// are opened.
constexpr dev_class makePageClass() {
    dev_class result = makeClass("domdvclass");
    result.open = openPage;
    result.close = closePage;
    result.render_page = beginPage;
    return result;
}

constexpr dev_class makeCaptureClass(const char* name, rip_status (*open)(rip_context*, dev_node*)) {
    dev_class result = makeClass(name);
    result.open = open;
    result.close = closeCapture;
    return result;
}

const dev_class pageClass = makePageClass();
const dev_class formClass = makeCaptureClass("domformdvclass", openForm);
const dev_class patternClass = makeCaptureClass("dompatdvclass", openPattern);
// It sets no functions of its own, so findEnclosing walks past it.
const dev_class passThroughClass = {.name = "@domdvpassthrough", .flags = 0, .state = 0};

CDomDvNode* findEnclosing(const dev_node* node) {
    // The search ends at the first DOM device even if that one isn't open; the result is then
    // null, and nodes further down aren't tried.
    while (node && node->dev.control != takeControl)
        node = node->next;
    return node && node->data ? &nodeOf(node) : nullptr;
}

// Names that the engine looks up when it would convert, composite or record marks.
const struct {
    // Only the form and pattern names lead to devices that capture; the other names get the class
    // without functions.
    const char* name;
    const dev_class& device;
} registrations[] = {
    {"@transparencyfront", passThroughClass},
    {"@transparencyfront2", passThroughClass},
    {"@transparency", passThroughClass},
    {"@formdisplaylist", formClass},
    {"@patterndisplaylist", patternClass},
    {"@frontcie2base", passThroughClass},
    {"@cie2base", passThroughClass},
    {"@csd2base", passThroughClass},
    {"@ind2base", passThroughClass},
    {"@samples", passThroughClass},
    {"@pdf_optional_content", passThroughClass},
};

} // namespace

// Registration stops at the first failure, and the names registered before it are not taken back.
rip_status registerDOMDevices(rip_context* ctx) {
    for (const auto& row : registrations)
        if (const rip_status status = rip::dev_register(ctx, row.name, row.device); rip::failed(status))
            return status;
    return rip_status::ok;
}

// An empty entry ends the list. Choosing domdv makes the page class the base of the device chain.
const rip::output_type domOutputTypes[] = {
    {"domdv", [](rip_context* ctx, const char*) { return rip::dev_set_base(ctx, pageClass); }},
    {},
};

} // namespace DrunVexa

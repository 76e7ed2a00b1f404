// The DOM device's classes as the engine sees them: every call goes on to the instance that builds the page or captures
// the object, and SDK exceptions end here.
#include "drun/domdv/domdvform.h"
#include "drun/domdv/domdvpattern.h"
#include "drun/domdv/domdvtype3.h"

#include "controller/edlerror.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompage.h"
#include "drunvexa/drunvexa.h"
#include "rip/colour/cms.h"
#include "rip/displaylist/pattern.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/page.h"
#include "rip/images/image.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/fonts.h"
#include "rip/pdf/objects.h"
#include "rip/shading/function.h"
#include "controller/losses.h"

#include <new>

namespace DrunVexa {

using namespace DIZ;
using rip::control;
using rip::dev_class;
using rip::dev_node;
using rip::rip_context;
using rip::rip_status;
using rip::operator""_n;

namespace {

// What a node of the chain holds.
struct CDomDvNode {
    shared_ptr<CDomDevice> device;
    shared_ptr<CDomDvInstance> instance; // null before the first page and after the last
    shared_ptr<CDomDvInstance> around;   // while `instance` captures a glyph
    bool suppressMarks = false;          // the chain erases the page
};

CDomDvNode& nodeOf(const dev_node* node) { return *static_cast<CDomDvNode*>(node->data); }

// Runs what may throw. The bridge throws the kept error again when the engine has given up.
template<class F> rip_status guarded(rip_context* ctx, F&& run) {
    const auto keep = [ctx] {
        if (CHostRecord* host = getHostRecord(ctx); host && !host->failure)
            host->failure = std::current_exception();
    };
    try {
        if constexpr (std::is_void_v<decltype(run())>) {
            run();
            return rip_status::ok;
        } else {
            return run();
        }
    } catch (const IEDLError& error) {
        keep();
        return error.getErrorCode() == errAborted ? rip_status::interrupt
               : error.getErrorCode() == errIO    ? rip_status::ioerror
                                                  : rip_status::undefined;
    } catch (const std::bad_alloc&) {
        return rip_status::VMerror;
    } catch (const std::exception&) {
        keep();
        return rip_status::undefined;
    }
}

// Calls the node's instance; without one, the call is lost in silence.
template<class F> rip_status withInstance(rip_context* ctx, const dev_node* node, F&& run) {
    const shared_ptr<CDomDvInstance> instance = node->data ? nodeOf(node).instance : nullptr;
    return instance ? guarded(ctx, [&] { return run(*instance); }) : rip_status::ok;
}

// Sets a paint. What can't be made of the document's colours paints nothing.
template<class F> void setPaint(CDomDvInstance& instance, F&& set) {
    try {
        set();
    } catch (const IEDLError& error) {
        if (error.getErrorCode() == errAborted || error.getErrorCode() == errIO)
            throw;
        reportLoss({"Colours or patterns are damaged; what is painted in them was left out", nullptr});
        instance.setPattern(nullptr);
    }
}

// ----- marks

rip_status takeColour(rip_context* ctx, int32_t, dev_node* node) {
    if (ctx->gs->erasing() || !node->data || nodeOf(node).suppressMarks)
        return rip_status::ok;
    return withInstance(ctx, node, [ctx](CDomDvInstance& instance) {
        setPaint(instance, [&] { instance.setColour(ctx->gs->colour); });
    });
}

rip_status takePattern(rip_context* ctx, int32_t, rip::pattern_record* pattern, dev_node* node) {
    return withInstance(
        ctx, node, [pattern](CDomDvInstance& instance) { setPaint(instance, [&] { instance.setPattern(pattern); }); });
}

rip_status ignoreChange(rip_context*, int32_t, dev_node*) { return rip_status::ok; }
rip_status ignoreRegion(rip_context*, rip::region*, dev_node*) { return rip_status::ok; }

rip_status takePath(rip_context* ctx, rip::rip_path* path, rip::fill_rule rule, dev_node* node) {
    return withInstance(ctx, node, [&](CDomDvInstance& instance) { instance.setPath(path, rule); });
}

rip_status fill(rip_context* ctx, dev_node* node) {
    if (ctx->gs->erasing() || (node->data && nodeOf(node).suppressMarks))
        return rip_status::ok;
    return withInstance(ctx, node, [](CDomDvInstance& instance) { instance.fillPath(); });
}

rip_status stroke(rip_context* ctx, dev_node* node) {
    if (node->data && nodeOf(node).suppressMarks)
        return rip_status::ok;
    return withInstance(ctx, node, [](CDomDvInstance& instance) { instance.paintPath(); });
}

rip_status changeClip(rip_context* ctx, int32_t reason, dev_node* node) {
    return withInstance(ctx, node, [reason](CDomDvInstance& instance) {
        if (reason == 0)
            instance.clip();
        else if (reason == rip::reason_grestore)
            instance.grestore(false);
    });
}

rip_status showText(rip_context* ctx, const rip::text_frame& text, dev_node* node) {
    if (!text.argument)
        return rip_status::ok;
    return withInstance(ctx, node, [&](CDomDvInstance& instance) {
        const auto& run = *reinterpret_cast<const rip::pdf_text_run*>(text.argument);
        return instance.showText(run) ? rip_status::handled : rip_status::ok;
    });
}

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
    const rip_status status = guarded(ctx, [&] {
        auto record = std::make_unique<CDomDvNode>();
        make(*record);
        node->data = record.release();
    });
    return status;
}

void closeNode(dev_node* node) { delete static_cast<CDomDvNode*>(std::exchange(node->data, nullptr)); }

rip_status openPage(rip_context* ctx, dev_node* node) {
    return openNode(ctx, node, [ctx](CDomDvNode& record) { record.device = CDomDevice::create(ctx); });
}

rip_status beginPage(rip_context* ctx, dev_node* node) {
    return guarded(ctx, [&] {
        CDomDvNode& record = nodeOf(node);
        record.instance = CDomDvInstance::createPageInstance(record.device);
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

rip_status openForm(rip_context* ctx, dev_node* node) {
    return openNode(ctx, node, [&](CDomDvNode& record) {
        const CDomDvNode* enclosing = findEnclosing(node->next);
        if (!enclosing)
            throwError(errUndefined);
        record.device = enclosing->device;
        record.instance = CDomFormDvInstance::create(record.device, enclosing->instance.get());
    });
}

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
    const rip_status status = withInstance(ctx, node, [](CDomDvInstance& instance) { instance.finish(); });
    closeNode(node);
    return status;
}

// ----- control requests

// Any page size is taken as it is, like paper from a roll.
rip::ps_dict* makePageParams(rip_context* ctx) {
    rip::ps_dict* dict = rip::page_dict_new(ctx, 16);
    if (!dict)
        return nullptr;
    rip::page_params& page = *rip::page_params_of(dict);
    rip::media_source source;
    source.size[0] = source.size[1] = 1e6F;
    page.sources.push_back(source);
    page.resolution[0] = page.resolution[1] = 600;
    page.pd_flags |= rip::PD_OWN_SOURCES | rip::PD_ROLL_FED | rip::PD_MEDIA_AT_LEAST | rip::PD_OUTPUT_PAGE;
    page.composite_models = page.process_models = rip::model_rgb;
    return dict;
}

rip_status outputPage(rip_context* ctx, CDomDvNode& record) {
    if (!record.instance)
        return rip_status::ok;
    const shared_ptr<CDomDvInstance> instance = std::exchange(record.instance, nullptr);
    CHostRecord* host = getHostRecord(ctx);
    if (!instance->getPage() || !host)
        return rip_status::undefined;
    instance->finish();
    host->page = instance->getPage();
    host->failure = nullptr; // the engine has gone on without what failed
    return rip_status::ok;
}

rip_status eraseForPage(rip_context* ctx, CDomDvNode& record) {
    record.suppressMarks = true;
    const rip_status status = rip::dev_open_chain(ctx);
    record.suppressMarks = false;
    return status;
}

// What control::content_operator tells.
struct COperatorReport {
    int32_t name, stream, count;
    rip::ps_value value;
};

rip_status takeXObject(CDomDvInstance& instance, const rip::pdf_stream& stream) {
    if (instance.passthroughImage(stream))
        return rip_status::handled;
    instance.beginFormContent(stream, false);
    return rip_status::ok;
}

void takeMarkedContent(CDomDvInstance& instance, const rip::marked_content& event) {
    const auto is = [&event](rip::ps_value name) { return event.name == int32_t(rip::ps_name_index(name)); };
    if (is("BMC"_n) || is("BDC"_n))
        instance.beginMarkedContent(event.tag, event.properties);
    else if (is("EMC"_n))
        instance.endMarkedContent();
    else if (is("Do"_n))
        instance.endFormContent(*event.properties.as<rip::pdf_stream>());
    else
        instance.addMarkedPoint(event.tag, event.properties);
}

rip_status answer(rip_context* ctx, control code, void* data, int64_t argument, dev_node* node) {
    CDomDvNode& record = nodeOf(node);
    CDomDvInstance* instance = record.instance.get();
    const auto form = [instance]() -> CDomFormDvInstance* {
        return instance && instance->getInstanceKind() == CDomDvInstance::eForm
                   ? static_cast<CDomFormDvInstance*>(instance)
                   : nullptr;
    };
    switch (code) {
    // the page
    case control::page_output:
        return outputPage(ctx, record);
    case control::page_start:
        return eraseForPage(ctx, record);
    case control::make_page_params:
        *static_cast<rip::ps_dict**>(data) = makePageParams(ctx);
        return *static_cast<rip::ps_dict**>(data) ? rip_status::ok : rip_status::VMerror;
    case control::device_keys:
    case control::marks_end:
    case control::output_over:
    case control::marked_colour:
        return rip_status::ok;

    // the state stack
    case control::gsaved:
        if (instance)
            instance->gsave();
        return rip_status::ok;
    case control::grestored:
        if (instance)
            instance->grestore(*static_cast<const int32_t*>(data) != 0);
        return rip_status::ok;

    // the document
    case control::encryption:
        if (CHostRecord* host = getHostRecord(ctx)) {
            host->security = *static_cast<const rip::pdf_encryption_details*>(data);
            host->encrypted = true;
            return rip_status::ok;
        }
        return rip_status::undefined;
    case control::access_refused:
        if (CHostRecord* host = getHostRecord(ctx)) {
            host->openFailedForSecurity = true;
            return rip_status::ok;
        }
        return rip_status::undefined;

    // what the device takes
    case control::colour_capability:
    case control::icc_for_cie:
        *static_cast<int32_t*>(data) = 1;
        return rip_status::ok;
    case control::black_point_mode:
        record.device->setBlackPointCompensation(*static_cast<const rip::ps_value*>(data));
        return rip_status::ok;

    case control::icc_register: {
        auto& request = *static_cast<rip::icc_registration*>(data);
        request.index = record.device->registerICCProfile(request.bytes, request.length);
        return rip_status::ok;
    }
    case control::lab_profile: { // does the profile's space have ranges of its own?
        auto& word = *static_cast<int32_t*>(data);
        const shared_ptr<IDOMColorSpace> space = record.device->getICCBasedSpaceForProfile(word);
        if (!space)
            return rip_status::ok;
        float min = 0, max = 1;
        word = space->getNumComponents() == 3 && space->getComponentRange(0, min, max) && (min != 0 || max != 1);
        return rip_status::handled;
    }

    // transparency
    case control::transparency_params:
        if (instance)
            instance->flushText();
        record.device->setTransparencyState(*static_cast<const rip::tr_params*>(data));
        return rip_status::ok;

    case control::group_begin:
        if (instance)
            instance->beginTransparencyGroup(*static_cast<const rip::tr_group_params*>(data));
        return rip_status::ok;
    case control::group_end:
        if (instance)
            instance->endTransparencyGroup(*static_cast<const int32_t*>(data));
        return rip_status::ok;
    case control::group_colour:
        if (instance)
            instance->setGroupColourSpace(
                record.device->getColourSpaceForColour(*static_cast<const rip::colour_record*>(data)));
        return rip_status::ok;
    case control::softmask_transfer_function:
        if (instance)
            instance->setSoftMaskTransfer(*static_cast<const rip::function_record*>(data)->body);
        return rip_status::ok;
    case control::group_backdrop_done:
        if (instance)
            instance->setSoftMaskBackdrop();
        return rip_status::handled;

    // PDF content
    case control::content_reports: {
        auto* words = static_cast<int32_t*>(data);
        words[0] |= 1;
        words[2] |= 2 | 4; // BT and ET, Do
        return rip_status::ok;
    }
    case control::content_operator: {
        const auto& report = *static_cast<const COperatorReport*>(data);
        if (!instance)
            return rip_status::ok;
        if (report.name == int32_t(rip::ps_name_index("BT"_n)))
            instance->beginText();
        else if (report.name == int32_t(rip::ps_name_index("ET"_n)))
            instance->endText();
        else if (report.name == int32_t(rip::ps_name_index("Do"_n)) && report.value.is_object(rip::type_pdf_stream))
            return takeXObject(*instance, *report.value.as<rip::pdf_stream>());
        return rip_status::ok;
    }

    case control::content_marked:
        if (instance)
            takeMarkedContent(*instance, *static_cast<const rip::marked_content*>(data));
        return rip_status::ok;

    case control::annotation_begin:
        return instance && instance->beginAnnotation(*static_cast<rip::appearance_request*>(data))
                   ? rip_status::ok
                   : rip_status::handled;
    case control::annotation_end:
        if (instance)
            instance->endAnnotation();
        return rip_status::ok;

    // glyphs of Type 3 fonts
    case control::type3_font: {
        const auto& glyph = *static_cast<const rip::pdf_drawn_glyph*>(data);
        if (!instance || record.around || ctx->gs->ctm_inv_det == 0)
            return rip_status::ok;
        return record.device->getFont(*glyph.font, glyph.font_dict)->needsGlyph(glyph.code) ? rip_status::handled
                                                                                            : rip_status::ok;
    }
    case control::type3_capture: {
        const auto& glyph = *static_cast<const rip::pdf_drawn_glyph*>(data);
        const shared_ptr<CDomDvInstance> capture = CDomType3GlyphDvInstance::create(
            record.device, record.device->getFont(*glyph.font, glyph.font_dict), glyph.code);
        record.around = std::exchange(record.instance, capture);
        record.device->suspendTransparency();
        return rip_status::ok;
    }
    case control::type3_capture_glyph:
        if (record.around)
            static_cast<CDomType3GlyphDvInstance*>(instance)->setMetrics(
                {static_cast<const float*>(data), size_t(argument)});
        return rip_status::ok;
    case control::type3_capture_end:
        if (record.around) {
            const shared_ptr<CDomDvInstance> capture = std::exchange(record.instance, record.around);
            record.around = nullptr;
            record.device->resumeTransparency();
            capture->finish();
        }
        return rip_status::ok;
    case control::type3_procedure_begin:
        if (instance)
            instance->beginType3Glyph();
        return rip_status::ok;
    case control::type3_procedure_end:
        if (instance)
            instance->endType3Glyph();
        return rip_status::ok;

    // forms
    case control::form_cached:
        return instance && instance->reuseCachedForm(*static_cast<const rip::form_record*>(data)) ? rip_status::handled
                                                                                                  : rip_status::ok;
    case control::form_list_begin:
        if (form())
            form()->setFormDetails(*static_cast<const rip::form_record*>(data));
        return rip_status::ok;
    case control::pattern_list_begin:
        if (instance && instance->getInstanceKind() == CDomDvInstance::ePattern)
            static_cast<CDomPatternDvInstance*>(instance)->beginCell(*static_cast<const rip::pattern_record*>(data));
        return rip_status::ok;
    case control::form_list_end:
    case control::pattern_list_end:
        return instance ? instance->takeRecording(*static_cast<rip::display_list**>(data)) : rip_status::undefined;
    case control::list_identity:
    case control::list_clip:
    case control::list_is_pattern:
        return rip_status::ok;
    case control::dom_form: {
        const auto captured =
            dynamicCast<IDOMForm>(CDomDvInstance::getCaptured(*static_cast<const rip::display_list*>(data)));
        if (instance && captured)
            instance->placeForm(captured);
        return rip_status::handled;
    }
    default:
        return rip::dev_control_next(ctx, code, data, argument, node->next);
    }
}

rip_status takeControl(rip_context* ctx, control code, void* data, int64_t argument, dev_node* node) {
    if (!node->data)
        return rip::dev_control_next(ctx, code, data, argument, node->next);
    return guarded(ctx, [&] { return answer(ctx, code, data, argument, node); });
}

// ----- the classes

constexpr dev_class makeClass(const char* name) {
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
const dev_class passThroughClass = {.name = "@domdvpassthrough", .flags = 0, .state = 0};

CDomDvNode* findEnclosing(const dev_node* node) {
    while (node && node->dev.control != takeControl)
        node = node->next;
    return node && node->data ? &nodeOf(node) : nullptr;
}

// Names that the engine looks up when it would convert, composite or record marks.
const struct {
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

rip_status registerDOMDevices(rip_context* ctx) {
    for (const auto& row : registrations)
        if (const rip_status status = rip::dev_register(ctx, row.name, row.device); rip::failed(status))
            return status;
    return rip_status::ok;
}

void unregisterDOMDevices(rip_context* ctx) {
    for (const auto& row : registrations)
        rip::dev_unregister(ctx, row.name);
}

const rip::output_type domOutputTypes[] = {
    {"domdv", [](rip_context* ctx, const char*) { return rip::dev_set_base(ctx, pageClass); }},
    {},
};

} // namespace DrunVexa

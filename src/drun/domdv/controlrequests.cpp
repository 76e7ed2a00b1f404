/*
 * Answers the control requests that the engine sends to the DOM device, by passing them on to the
 * device, its host record or the instance that captures the current page, glyph, form or pattern.
 * answerRequest asks one group of functions after another until one of them knows the code;
 * nullopt means that it doesn't. Some answers go back through the request's own record, beside the
 * status. The groups share the node: its instance receives what is drawn, and during the capture
 * of a Type 3 glyph the instance from before waits in node.around.
 */
#include "drun/domdv/controlrequests.h"

#include "drun/domdv/domdvform.h"
#include "drun/domdv/domdvpattern.h"
#include "drun/domdv/domdvtype3.h"

#include "dom/nodes/domform.h"
#include "dom/nodes/dompage.h"
#include "rip/colour/cms.h"
#include "rip/functions/function.h"
#include "rip/graphics/displaylist.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/objects.h"
#include "rip/page/page.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/fonts.h"

namespace DrunVexa {

using namespace DIZ;
using rip::control;
using rip::rip_context;
using rip::rip_status;
using rip::operator""_n;

namespace {

// Bundles a request with its context and node, so that all groups can have the same signature. The
// request itself is copied, but get leads to the engine's record, so a value assigned through it
// reaches the engine.
struct CRequest : rip::control_request {
    rip_context* ctx;
    CDomDvNode& node;

    // Returns the record of this request, which always comes with one.
    template<control... expected> auto& get() const { return *as<expected...>(); }

    // Outside a page, and in a capture of another kind, the request is lost in silence.
    template<class Instance, class... Parameters, class... Arguments>
    rip_status tell(void (Instance::*method)(Parameters...), Arguments&&... arguments) const {
        // The class in the method's type decides who may take the request: gsave suits any
        // instance, setFormDetails only that of a form. Without an instance the cast gives null,
        // too.
        if (auto* instance = dynamic_cast<Instance*>(node.instance.get()))
            (instance->*method)(std::forward<Arguments>(arguments)...);
        return rip_status::ok;
    }
};

using Answer = std::optional<rip_status>;

rip_status handledIf(bool handled) { return handled ? rip_status::handled : rip_status::ok; }

// ----- pages and documents

// Any page size is taken as it is, like paper from a roll.
rip::ps_owner<rip::ps_dict*> makePageParams(rip_context* ctx) {
    rip::ps_owner dict = rip::page_dict_new(ctx, 16);
    if (!dict)
        return {};
    rip::page_params& page = *rip::page_params_of(dict);
    rip::media_source source;
    // One source, far larger than usual pages, stands for the roll.
    source.size[0] = source.size[1] = 1e6F;
    page.sources.push_back(source);
    page.resolution[0] = page.resolution[1] = 600;
    page.pd_flags |= rip::PD_OWN_SOURCES | rip::PD_ROLL_FED | rip::PD_MEDIA_AT_LEAST | rip::PD_OUTPUT_PAGE;
    page.composite_models = page.process_models = rip::model_rgb;
    return dict;
}

rip_status outputPage(rip_context* ctx, CDomDvNode& node) {
    if (!node.instance)
        return rip_status::ok;
    // The node lets go of the instance first, so that nothing more can reach a page that is
    // ending. The local pointer keeps it alive until its page has been handed over. It is gone
    // from the node even if the request then fails.
    const shared_ptr<CDomDvInstance> instance = std::exchange(node.instance, nullptr);
    CHostRecord* host = getHostRecord(ctx);
    // An instance without a page is a capture of something else, which can't be output.
    if (!instance->getPage() || !host)
        return rip_status::undefined;
    instance->finish();
    host->page = instance->getPage();
    host->failure = nullptr; // the engine has gone on without what failed
    return rip_status::ok;
}

rip_status eraseForPage(rip_context* ctx, CDomDvNode& node) {
    // What the engine marks while it opens its devices is no content of the page. Errors come back
    // as a status, so the flag is cleared after a failure as well.
    node.suppressMarks = true;
    const rip_status status = rip::dev_open_chain(ctx);
    node.suppressMarks = false;
    return status;
}

Answer answerAboutPage(const CRequest& request) {
    switch (request.code) {
    case control::page_output:
        return outputPage(request.ctx, request.node);
    case control::page_start:
        return eraseForPage(request.ctx, request.node);
    case control::make_page_params:
        request.get<control::make_page_params>() = makePageParams(request.ctx);
        return request.get<control::make_page_params>() ? rip_status::ok : rip_status::VMerror;
    // Nothing has to be done for these, but they need an answer: with nullopt they would count as
    // unknown.
    case control::device_keys:
    case control::marks_end:
    case control::output_over:
        return rip_status::ok;
    case control::encryption: {
        CHostRecord& host = request.node.device->getHost();
        host.security = request.get<control::encryption>();
        host.encrypted = true;
        return rip_status::ok;
    }
    case control::access_refused:
        request.node.device->getHost().openFailedForSecurity = true;
        return rip_status::ok;
    default:
        return std::nullopt;
    }
}

// ----- the graphics state

// The word names a profile, and comes back telling whether its space has ranges of its own.
rip_status tellWhetherLab(const CDomDevice& device, int32_t& word) {
    const shared_ptr<IDOMColorSpace> space = device.getICCBasedSpaceForProfile(word);
    if (!space)
        return rip_status::ok;
    float min = 0, max = 1;
    // The range of the first component is enough to tell. With 0 to 100, as for the lightness of
    // Lab, max isn't 1 and the word becomes 1; with 0 to 1 it becomes 0, as it does for any other
    // number of components than three.
    word = space->getNumComponents() == 3 && space->getComponentRange(0, min, max) && (min != 0 || max != 1);
    return rip_status::handled;
}

Answer answerAboutColour(const CRequest& request) {
    CDomDevice& device = *request.node.device;
    switch (request.code) {
    case control::colour_capability:
    case control::icc_for_cie:
        request.get<control::colour_capability, control::icc_for_cie>() = 1;
        return rip_status::ok;
    case control::black_point_mode:
        device.setBlackPointCompensation(request.get<control::black_point_mode>());
        return request.tell(&CDomDvInstance::flushText);
    case control::icc_register: {
        auto& profile = request.get<control::icc_register>();
        profile.index = device.registerICCProfile(profile.bytes, profile.length);
        return rip_status::ok;
    }
    case control::lab_profile:
        return tellWhetherLab(device, request.get<control::lab_profile>());
    default:
        return std::nullopt;
    }
}

Answer answerAboutState(const CRequest& request) {
    CDomDevice& device = *request.node.device;
    switch (request.code) {
    case control::gsaved:
        return request.tell(&CDomDvInstance::gsave);
    case control::grestored:
        return request.tell(&CDomDvInstance::grestore);
    case control::transparency_params: {
        // Where a run goes depends on the transparency that it was shown with.
        const rip_status status = request.tell(&CDomDvInstance::flushText);
        device.setTransparencyState(request.get<control::transparency_params>());
        return status;
    }
    case control::group_begin:
        return request.tell(&CDomDvInstance::beginTransparencyGroup, request.get<control::group_begin>());
    case control::group_end:
        return request.tell(&CDomDvInstance::endTransparencyGroup, request.get<control::group_end>());
    case control::group_colour:
        return request.tell(&CDomDvInstance::setGroupColourSpace,
                            device.getColourSpaceForColour(request.get<control::group_colour>()));
    case control::group_object: {
        const auto& object = request.get<control::group_object>();
        return request.tell(&CDomDvInstance::setGroupObjectNumber,
                            CPDFReference{uint32_t(object[0]), uint32_t(object[1])});
    }
    case control::soft_mask_drawn:
        return handledIf(request.node.instance &&
                         request.node.instance->reuseSoftMask(request.get<control::soft_mask_drawn>()));
    case control::softmask_transfer_function:
        return request.tell(&CDomDvInstance::setSoftMaskTransfer,
                            *request.get<control::softmask_transfer_function>().body);
    case control::group_backdrop_done:
        // The answer is the same whether or not an instance took the backdrop, so the status of
        // tell is dropped.
        static_cast<void>(request.tell(&CDomDvInstance::setSoftMaskBackdrop));
        return rip_status::handled;
    default:
        return std::nullopt;
    }
}

// ----- the content of PDF pages

rip_status takeOperator(CDomDvInstance& instance, const rip::content_operator& report) {
    if (report.name == "BT"_n) {
        instance.beginText();
    } else if (report.name == "ET"_n) {
        instance.endText();
    } else {
        // Every name but BT and ET is taken for the drawing of an XObject, whose operand must be a
        // stream. A new kind of report needs a branch of its own before this one. What
        // passthroughImage declines goes to beginFormContent, and takeMarkedContent gets the
        // matching end as an event named Do.
        const auto& stream = *report.operand.as<rip::pdf_stream>();
        if (instance.passthroughImage(stream))
            return rip_status::handled;
        instance.beginFormContent(stream, false);
    }
    return rip_status::ok;
}

rip_status takeMarkedContent(const CRequest& request) {
    const auto& event = request.get<control::content_marked>();
    switch (event.name) {
    case "BMC"_n:
    case "BDC"_n:
        return request.tell(&CDomDvInstance::beginMarkedContent, event.tag, event.properties);
    case "EMC"_n:
        return request.tell(&CDomDvInstance::endMarkedContent);
    case "Do"_n:
        return request.tell(&CDomDvInstance::endFormContent, *event.properties.as<rip::pdf_stream>());
    default:
        return request.tell(&CDomDvInstance::addMarkedPoint, event.tag, event.properties);
    }
}

Answer answerAboutContent(const CRequest& request) {
    CDomDvInstance* instance = request.node.instance.get();
    switch (request.code) {
    case control::content_reports:
        // These flags ask for what takeOperator and takeMarkedContent deal with. A flag for
        // anything else would need code there.
        request.get<control::content_reports>() = {.marked_content = true, .text_objects = true, .xobjects = true};
        return rip_status::ok;
    case control::content_operator:
        return instance ? takeOperator(*instance, request.get<control::content_operator>()) : rip_status::ok;
    case control::content_marked:
        return takeMarkedContent(request);
    case control::annotation_begin:
        // Mind the negation: ok means that beginAnnotation has accepted the annotation. If it
        // declines, or if there is no instance, the answer is handled.
        return handledIf(!instance || !instance->beginAnnotation(request.get<control::annotation_begin>()));
    case control::annotation_end:
        return request.tell(&CDomDvInstance::endAnnotation);
    default:
        return std::nullopt;
    }
}

// ----- captures

Answer answerAboutDrawnGlyph(const CRequest& request) {
    CDomDvNode& node = request.node;
    switch (request.code) {
    case control::type3_font: {
        auto& glyph = request.get<control::type3_font>();
        const shared_ptr<CDomDvFont> font = node.device->getFont(*glyph.font);
        glyph.is_drawn_in_place = font->isDrawnInPlace(uint8_t(glyph.code));
        // node.around has room for one instance, so a glyph within a captured glyph gets no
        // capture of its own: it would push out the one that waits there. A matrix without an
        // inverse rules out a capture, too. The font is asked last, when all else agrees.
        // is_drawn_in_place is filled in whatever the status will be.
        return handledIf(node.instance && !node.around && request.ctx->gs->ctm_inv_det != 0 &&
                         font->needsGlyph(glyph.code));
    }
    case control::type3_capture: {
        const shared_ptr<CDomDvInstance> capture =
            CDomType3GlyphDvInstance::create(node.device, request.get<control::type3_capture>());
        // The capture exists before the node changes, so if its creation throws, the node still
        // has its old instance.
        node.around = std::exchange(node.instance, capture);
        return rip_status::ok;
    }
    case control::type3_capture_glyph:
        return request.tell(&CDomDvInstance::setGlyphMetrics, request.get<control::type3_capture_glyph>());
    case control::type3_capture_end:
        // The inner exchange empties node.around, and the outer one puts that instance back and
        // returns the capture. So finish runs when the node is already as it was before
        // type3_capture. Without a capture, the node is left alone.
        if (node.around)
            std::exchange(node.instance, std::exchange(node.around, nullptr))->finish();
        return rip_status::ok;
    case control::type3_procedure_begin:
        return request.tell(&CDomDvInstance::beginType3Glyph);
    case control::type3_procedure_end:
        return request.tell(&CDomDvInstance::endType3Glyph);
    default:
        return std::nullopt;
    }
}

Answer answerAboutRecording(const CRequest& request) {
    CDomDvInstance* instance = request.node.instance.get();
    switch (request.code) {
    case control::form_cached:
        return handledIf(instance && instance->reuseCachedForm(request.get<control::form_cached>()));
    case control::form_list_begin:
        return request.tell(&CDomFormDvInstance::setFormDetails, request.get<control::form_list_begin>());
    case control::pattern_list_begin:
        return request.tell(&CDomPatternDvInstance::beginCell, request.get<control::pattern_list_begin>());
    case control::form_list_end:
    case control::pattern_list_end:
        // Other than with tell, a missing instance is an error here, because there is no recording
        // to take.
        return instance ? instance->takeRecording(request.get<control::form_list_end, control::pattern_list_end>())
                        : rip_status::undefined;
    case control::list_identity:
    case control::list_clip:
    case control::list_is_pattern:
        return rip_status::ok;
    // Something captured that isn't a form places nothing, and neither does a request without an
    // instance. Both still count as handled.
    case control::dom_form:
        if (const auto form = dynamicCast<IDOMForm>(CDomDvInstance::getCaptured(request.get<control::dom_form>()));
            form && instance)
            instance->placeForm(form);
        return rip_status::handled;
    default:
        return std::nullopt;
    }
}

} // namespace

Answer answerRequest(rip_context* ctx, CDomDvNode& node, const rip::control_request& asked) {
    const CRequest request{asked, ctx, node};
    // No code occurs in two groups, so their order doesn't change the answer, and a new code
    // should go into just one. The condition asks whether there is an answer, not whether it is
    // good: an error status ends the search as ok does.
    for (const auto subject : {answerAboutState, answerAboutContent, answerAboutColour, answerAboutDrawnGlyph,
                               answerAboutRecording, answerAboutPage})
        if (const Answer answer = subject(request))
            return answer;
    return std::nullopt;
}

} // namespace DrunVexa

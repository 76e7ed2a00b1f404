/*
 * Turns a form into an IDOMForm that is held once and can be placed many times. reuseCachedForm
 * places a known form straight away; otherwise a CDomFormDvInstance collects the content, and
 * takeRecording wraps it in a display list that has the form placed when it is played. The cache
 * key is made of the form's stream, a hash of the graphics state and, where needed, a hash of the
 * resources around. Lookup and capture have to agree on it, so reuseCachedForm leaves its state
 * hash in the enclosing instance, where create picks it up.
 */
#include "drun/domdv/domdvform.h"

#include "drun/domdv/formattachments.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/domform.h"
#include "common/pdfobjects/pdfobject.h"
#include "rip/graphics/pattern.h"
#include "rip/displaylist/store.h"
#include "rip/graphics/gstate.h"
#include "rip/pdf/exec_state.h"
#include "rip/kernel/objects.h"
#include "rip/pdf/resources.h"
#include "controller/losses.h"

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

namespace {

// The stream that a form of a PDF document was made from: the third element of its procedure. Null: another program's.
const rip::pdf_stream* getFormStream(const rip::form_record& form) {
    const rip::ps_value procedure = rip::ps_dict_get(form.dictionary, "PaintProc"_n);
    if (!rip::ps_is_array(procedure) || procedure.as<rip::ps_array>()->length < 3)
        return nullptr;
    const rip::ps_value stream = procedure.as<rip::ps_array>()->items[2];
    return stream.is_object(rip::type_pdf_stream) ? stream.as<rip::pdf_stream>() : nullptr;
}

// Returns the resources of the content around a form, or null. A form that has none of its own uses them, and looks
// different where others are in force.
const rip::pdf_resources* getResourcesAround(rip::rip_context* ctx) {
    const rip::pdf_exec_state* content = rip::pdf_current_exec(ctx);
    return content ? content->resources : nullptr;
}

// Tells apart what forms can use from around them. It is never 0.
uint64_t hashResourcesAround(const CDomDevice& device) {
    // The walk follows the whole chain of resources, so a change at any level of it counts. The
    // cache keeps 0 for forms that took nothing from around them, which is why a sum of 0 becomes
    // 1.
    rip::rip_context* const ctx = device.getEngineContext();
    uint64_t state = 0;
    for (const rip::pdf_resources* around = getResourcesAround(ctx); around; around = around->next)
        hashValue(rip::pdf_resources_hash(ctx, *around), state);
    return state ? state : 1;
}

} // namespace

// ----- placing

bool CDomDvInstance::reuseCachedForm(const rip::form_record& form) {
    const rip::pdf_stream* stream = getFormStream(form);
    if (!stream || stream->number < 0)
        return false;
    // Both values are set before the lookup and stay behind when it fails: create takes them from
    // the enclosing instance, so that the new form is stored under the key that was tried here.
    m_nextFormDependsOnPlace = m_device->dependsOnPlace(form);
    m_stateOfNextForm = m_device->hashGStateForForm(m_nextFormDependsOnPlace);
    // The first lookup finds forms that used nothing from around them, stored with 0. The second
    // finds those that did, and only where the same resources are in force again.
    shared_ptr<IDOMForm> known = m_device->getCachedForm(stream->number, stream->generation, m_stateOfNextForm, 0);
    if (!known) {
        known = m_device->getCachedForm(stream->number, stream->generation, m_stateOfNextForm,
                                        hashResourcesAround(*m_device));
        // A form that is being captured around this one depends on the same resources.
        for (const rip::pdf_resources* around = getResourcesAround(m_context); known && around; around = around->next)
            ++around->lent;
    }
    if (known)
        placeForm(known);
    return bool(known);
}

void CDomDvInstance::placeForm(const shared_ptr<IDOMForm>& form) {
    if (m_states.empty())
        throwError(errUndefined);
    constexpr uint64_t bytesPerForm = 200; // its node and matrix
    keepForPage(m_context, bytesPerForm);
    m_marks.leaveOutFormNode();
    getTarget().appendChild(IDOMFormInstance::create(m_factory, form, getCurrentMatrix()));
}

// ----- capturing

rip::rip_status CDomDvInstance::makeRecording(const shared_ptr<IEDLObject>& captured,
                                              decltype(rip::display_list::play) play, rip::display_list*& list) const {
    rip::rip_status status = rip::rip_status::ok;
    list = rip::dl_host_list_new(m_context, &status);
    if (!list)
        return status;
    // The list takes a reference of its own to the clip, since the graphics state may have moved
    // on to another one before the list is played.
    list->clip = m_context->gs->clip;
    rip::ps_ref(list->clip);
    list->marks_inside_clip = true;
    list->play = play;
    // The list can hold only a bare pointer, so a shared_ptr on the heap keeps the capture alive
    // until host_release deletes it. getCaptured hands out a copy and leaves that one in place.
    list->host = new shared_ptr<IEDLObject>(captured);
    list->host_release = [](void* host) { delete static_cast<shared_ptr<IEDLObject>*>(host); };
    return status;
}

shared_ptr<IEDLObject> CDomDvInstance::getCaptured(const rip::display_list& list) {
    return list.host ? *static_cast<shared_ptr<IEDLObject>*>(list.host) : nullptr;
}

shared_ptr<CDomFormDvInstance> CDomFormDvInstance::create(const shared_ptr<CDomDevice>& device,
                                                          CDomDvInstance* enclosing) {
    shared_ptr<CDomFormDvInstance> instance = new CRCObjectSingle<CDomFormDvInstance>(device);
    const rip::gstate& gs = *device->getEngineContext()->gs;
    if (gs.ctm_inv_det != 0)
        instance->setDefaultMatrix(gs.ctm);
    instance->m_form = IDOMForm::create(instance->m_factory, Matrix(), emptyRect);
    instance->m_root = instance->m_form;
    instance->m_states.push_back(std::make_unique<CDomDvGState>(*instance, gs));
    // Without an enclosing instance the hash is 0, and takeRecording then doesn't cache the form.
    instance->m_hash = enclosing ? enclosing->getStateOfNextForm() : 0;
    instance->m_shareable = enclosing && !enclosing->nextFormDependsOnPlace();
    // Both counts are taken before the first colour is set, so that a loss or a loan in the set-up
    // below is put down to this form.
    instance->m_lossesBefore = countReportedLosses();
    instance->m_lentBefore = device->countLentResources();
    // The engine won't tell of a colour that is the current one already.
    instance->setBlack();
    const bool isSound = attempt([&] {
        if (gs.colour.is_pattern())
            instance->setPattern(gs.colour.pattern);
        else
            instance->setColour(gs.colour);
    });
    if (!isSound) // it was told as a loss when it was set
        instance->setPattern(nullptr);
    return instance;
}

void CDomFormDvInstance::setFormDetails(const rip::form_record& form) {
    m_form->setMatrix(toMatrix(form.matrix));
    const float(&box)[4] = form.bbox;
    // The engine gives two corners, the page model takes a corner and a size: 10 20 110 70 becomes
    // 10, 20, 100, 50.
    m_form->setBoundingBox({box[0], box[1], double(box[2]) - box[0], double(box[3]) - box[1]});
    if (const rip::pdf_stream* stream = getFormStream(form)) {
        m_object = stream->number;
        m_generation = stream->generation;
        m_hasGroup = rip::ps_dict_get(stream->dictionary, "Group"_n) != rip::ps_no_value;
        attachToForm(*m_device, *m_form, *stream);
        beginFormContent(*stream, true);
    }
}

namespace {

rip::rip_status placeRecordedForm(rip::rip_context* ctx, rip::display_list* list, const rip::line_state*,
                                  rip::line_state*, decltype(rip::dev_class::paint_object), rip::dev_node*) {
    return rip::dev_ask<rip::control::dom_form>(ctx, *list);
}

} // namespace

rip::rip_status CDomFormDvInstance::takeRecording(rip::display_list*& list) {
    flushText();
    if (IDOMNode* only = m_form->firstChild();
        m_hasGroup && only && !only->nextSibling() && only->getNodeType() == eNodeTransparencyGroup)
        only->setProperty("VexaReusedGroup", PValue(true));
    // A form that has lost something is read again, so that every page tells of it.
    const bool isCached = m_object >= 0 && m_hash && countReportedLosses() == m_lossesBefore;
    if (!isCached)
        return makeRecording(m_form, placeRecordedForm, list);
    // A loan since the capture began means that the form used resources from around it, so it is
    // stored under their hash. Otherwise 0 lets reuseCachedForm find it whatever the surroundings
    // are. The recording holds what addCachedForm returns, which need not be m_form.
    const bool dependsOnPage = m_device->countLentResources() != m_lentBefore;
    return makeRecording(m_device->addCachedForm(m_object, m_generation, m_hash,
                                                 dependsOnPage ? hashResourcesAround(*m_device) : 0, m_form,
                                                 m_shareable),
                         placeRecordedForm, list);
}

} // namespace DrunVexa

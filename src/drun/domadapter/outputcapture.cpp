// Marks that go into a form XObject of their own: the one way in which PDF has groups, soft masks and forms.
//
// Groups and masks are captured in the coordinates of the stream around them, not in those of their nodes: a node's
// space may be so small that its numbers would lose their digits, and this way nothing has to place them.
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/dommaskedbrush.h"
#include "drun/domadapter/cachekey.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/functions.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/compositing.h"
#include "rip/graphics/pattern.h"
#include "rip/distiller/device/forms.h"

#include <algorithm>
#include <cmath>

namespace DIZ::domadapter {
namespace {

// Returns the matrix that leads from the coordinates of the stream being written to device space.
rip_matrix streamMatrix(rip_context* ctx) {
    rip_matrix toDevice;
    if (dev_control(ctx, control::adapter_matrix, &toDevice) != rip_status::handled)
        throw CEngineFailure{rip_status::configurationerror};
    return toDevice;
}

Rect mapped(Rect area, const Matrix& matrix) {
    transformRectBounds(matrix, area);
    return area;
}

// Returns the box that holds an area of device space, in the stream's coordinates and within what every reader takes.
Rect streamBox(const Rect& area, const rip_matrix& streamToDevice) {
    Matrix fromDevice;
    Rect box{0, 0, 0, 0};
    if (!area.isEmpty() && invertMatrix(toMatrix(streamToDevice), fromDevice))
        box = mapped(area, fromDevice);
    constexpr double largest = 32767;
    if (streamToDevice.a * streamToDevice.d - streamToDevice.b * streamToDevice.c >= 1)
        intersectRect(box, {-largest, -largest, 2 * largest, 2 * largest});
    return box;
}

} // namespace

// ----- captures

void CCompositing::beginCapture(ps_dict* entries, const Rect& box, const Matrix& formMatrix,
                                const rip_matrix& toDevice) {
    constexpr double least = 0.001, farthest = 1 << 23;
    const Rect given = box.isEmpty() ? Rect{0, 0, least, least} : box;
    form_record form{};
    form.matrix = engineMatrix(formMatrix);
    form.dictionary = entries;
    std::ranges::transform(std::array{given.x, given.y, given.x + given.width, given.y + given.height}, form.bbox,
                           [](double v) { return static_cast<float>(v); });

    // The reader clips to the box; this clip only tells which marks can't be seen.
    const Rect seen = mapped(given, toMatrix(toDevice));
    const auto edge = [&](double v) { return static_cast<float>(std::clamp(v, -farthest, farthest)); };
    rip_path* clip =
        path_seg_alloc(m_ctx, edge(seen.x), edge(seen.y), edge(seen.x + seen.width), edge(seen.y + seen.height));
    if (!clip)
        throw CEngineFailure{rip_status::VMerror};
    check(dev_push_display_list(m_ctx, "@formdisplaylist", clip, false, toDevice));
    check(dev_control(m_ctx, control::form_list_begin, &form));
    COutputState::CCapture capture{nullptr, toDevice};
    if (dev_control(m_ctx, control::adapter_form, &capture.form) != rip_status::handled)
        throw CEngineFailure{rip_status::configurationerror};
    m_page.output->captures.push_back(capture);
    state().paint_flags &= ~uint32_t{paint_stroke_adjust};
    m_around.transparency = {};
    sendTransparency(true);
}

CPaintTask CCompositing::endCapture(bool place) {
    const COutputState::CCapture capture = m_page.output->captures.back();
    m_page.output->captures.pop_back();
    display_list* list = nullptr;
    check(dev_control(m_ctx, control::form_list_end, &list));
    ps_unref(m_ctx, list);
    co_await engine(gs_restore_to(m_ctx, nullptr, saved_kind::recording));
    // The stream around the form has kept its own.
    m_page.sentTransparency.reserved = 0xFF;
    m_page.blackPointCompensation = eBPCNone;
    if (place)
        co_await placeCapture(capture.form, capture.toDevice);
}

CPaintTask CCompositing::placeCapture(dist_form* form, const rip_matrix& toDevice) {
    // A form's stream counts on finding these as a page has them.
    co_await m_colors.setOverprint(false, false);
    state().paint_flags &= ~uint32_t{paint_stroke_adjust};
    dist_form_placement placement{form, toDevice};
    const rip_status status = dev_control(m_ctx, control::adapter_form_place, &placement);
    if (status != rip_status::handled)
        throw CEngineFailure{failed(status) ? status : rip_status::configurationerror};
}

void CCompositing::beginCaptureInPlace(ps_dict* entries, const Rect& deviceArea) {
    const rip_matrix stream = streamMatrix(m_ctx), user = state().ctm;
    beginCapture(entries, streamBox(deviceArea, stream), Matrix(), stream);
    gs_set_ctm(m_ctx, user);
}

// ----- groups

ps_value CCompositing::makeGroupAttributes(bool inCurrentSpace, bool isolated, bool knockout) const {
    CDictBuilder attributes(m_ctx, 0);
    if (inCurrentSpace)
        attributes.put("CS"_n, ps_ref(state().colour.space));
    if (isolated)
        attributes.put("I"_n, ps_true);
    if (knockout)
        attributes.put("K"_n, ps_true);
    return attributes.release();
}

void CCompositing::beginWrittenGroup(const tr_group_params& params, const Rect& bounds) {

    CDictBuilder entries(m_ctx, 0);
    entries.put("Group"_n, makeGroupAttributes(params.space > 0, params.flags & tr_group_isolated,
                                               params.flags & tr_group_knockout));
    sendTransparency();
    beginCaptureInPlace(entries.dict, m_space.visibleArea(bounds));
}

// ----- soft masks

CPaintTask CCompositing::writeSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area) {
    const shared_ptr<IDOMTransparencyGroup> group = mask->getTransparencyGroup();
    const shared_ptr<IDOMFunction> transfer = mask->getTransferFunction();
    const shared_ptr<IDOMColor> backdrop = mask->getBackdropColor();
    const Matrix toDevice = concat(mask->getTransform(), toMatrix(state().ctm));
    Rect covered = group->getBounds(true, true);
    if (!covered.isEmpty())
        covered = withMargin(mapped(covered, toDevice));

    // One mask often lies over many marks.
    CCacheKey key;
    key.add(group.get());
    key.add(transfer.get());
    key.add(backdrop.get());
    key.add(mask->getMaskType());
    key.addPlace(toDevice);
    // Readers disagree about what such a mask is outside its box.
    if (transfer || backdrop) {
        uniteRect(covered, m_space.visibleArea(area));
        key.add(covered);
    }
    auto& masks = m_page.output->softMasks;
    if (!masks.contains(key.bytes)) {
        const int32_t id = ++m_page.lastSoftMask;
        co_await captureSoftMask(*mask, covered, id);
        masks[key.bytes] = {id, mask};
    }
    m_around.transparency.soft_mask = masks[key.bytes].id;
    m_around.transparency.fill_alpha *= mask->getOpacity();
    m_around.transparency.stroke_alpha *= mask->getOpacity();
    sendTransparency(true);
}

CPaintTask CCompositing::captureSoftMask(IDOMSoftMaskBrush& mask, Rect deviceArea, int32_t id) {
    constexpr int32_t byLuminosity = 1, byAlpha = 2;
    const shared_ptr<IDOMTransparencyGroup> group = mask.getTransparencyGroup();
    const shared_ptr<IDOMColorSpace> space = m_colors.getBlendingSpace(*group);
    const CSurroundingsGuard around(m_around);
    check(gs_push(m_ctx));
    co_await m_colors.dropDeviceFunctions();
    // Without a space of its own the mask must still not inherit the pattern of an earlier mark.
    const shared_ptr<IDOMColorSpace> initial = space ? space : IDOMColorSpaceDeviceGray::create(m_page.factory);
    co_await m_colors.setColorSpace(initial);

    CDictBuilder entries(m_ctx, 0);
    entries.put("Group"_n, makeGroupAttributes(space != nullptr, group->getIsolated(), group->getKnockout()));
    entries.put("ID"_n, ps_value::of_int(id));
    entries.put("SMask"_n, ps_value::of_int(mask.getMaskType() == IDOMSoftMaskBrush::eAlpha ? byAlpha : byLuminosity));
    if (const shared_ptr<IDOMColor> backdrop = mask.getBackdropColor(); backdrop && space)
        entries.put("BC"_n, numberArray(m_ctx, m_colors.componentsOf(*backdrop, *space)));
    if (const shared_ptr<IDOMFunction> transfer = mask.getTransferFunction();
        transfer && transfer->getNumInputs() == 1 && transfer->getNumOutputs() == 1)
        entries.put("TR"_n, functionDictionary(m_ctx, transfer));
    m_colors.setRenderingIntent({}, nullptr);
    beginCaptureInPlace(entries.dict, deviceArea);

    {
        const CSurroundingsGuard inMask(m_around);
        m_around.knockout = group->getKnockout();
        m_around.keepsColor = false;
        ++m_around.softMaskDepth;
        m_space.concatTransform(mask.getTransform());
        if (group->getOpacity() == 1)
            co_await m_nodes.paintGroup(*group);
        else
            co_await m_nodes.paintTransparencyGroup(*group);
    }
    co_await endCapture(true); // placing such a form paints nothing: it defines the mask
    co_await engine(gs_pop(m_ctx));
}

} // namespace DIZ::domadapter

/*
 * Marks are diverted from the page into a display list, from which the output device makes a form;
 * afterwards the form can be placed in the stream around it. Open captures sit on a stack in the
 * page's output: beginCapture pushes, endCapture pops the innermost, so the calls must pair up.
 * Both ends also reset what the page and the graphics state remember, because a form's stream has
 * settings of its own. A form that isn't placed when its capture ends is left to the caller, who
 * paints it through placeCapture.
 */
#include "drun/domadapter/captures.h"

#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/outputstate.h"
#include "drun/engineterms.h"
#include "rip/displaylist/list.h"
#include "rip/distiller/device/forms.h"
#include "rip/graphics/displaylist.h"
#include "rip/graphics/pattern.h"

#include <algorithm>

namespace DIZ::domadapter {
namespace {

// Returns the matrix that leads from the coordinates of the stream being written to device space.
rip_matrix streamMatrix(rip_context* ctx) {
    rip_matrix toDevice;
    if (dev_ask<control::adapter_matrix>(ctx, toDevice) != rip_status::handled)
        throw CEngineFailure{rip_status::configurationerror};
    return toDevice;
}

Rect mapped(Rect area, const Matrix& matrix) {
    transformRectBounds(matrix, area);
    return area;
}

// Returns the box that holds an area of device space, in the stream's coordinates and within what every reader takes.
Rect streamBox(const Rect& area, const rip_matrix& streamToDevice) {
    // An empty area, or a matrix that can't be inverted, gives an empty box, which beginCapture
    // replaces with a tiny one.
    Matrix fromDevice;
    Rect box{0, 0, 0, 0};
    if (!area.isEmpty() && invertMatrix(toMatrix(streamToDevice), fromDevice))
        box = mapped(area, fromDevice);
    constexpr double largest = 32767;
    // At smaller scales the limit could cut off visible marks: at 0.1 pixels per unit, an area
    // 5000 pixels wide is 50000 units wide.
    if (streamToDevice.a * streamToDevice.d - streamToDevice.b * streamToDevice.c >= 1)
        intersectRect(box, {-largest, -largest, 2 * largest, 2 * largest});
    return box;
}

} // namespace

dist_form* CCaptures::beginCapture(ps_dict* entries, const Rect& box, const Matrix& formMatrix,
                                   const rip_matrix& toDevice) {
    constexpr double least = 0.001, farthest = 1 << 23;
    const Rect given = box.isEmpty() ? Rect{0, 0, least, least} : box;
    form_record form{};
    form.matrix = engineMatrix(formMatrix);
    form.dictionary = entries;
    // The form's box has two corners, not a corner and a size: x 10 with width 5 becomes 10 and
    // 15.
    std::ranges::transform(std::array{given.x, given.y, given.x + given.width, given.y + given.height}, form.bbox,
                           [](double v) { return static_cast<float>(v); });

    // The reader clips to the box; this clip only tells which marks can't be seen.
    const Rect seen = mapped(given, toMatrix(toDevice));
    // Up to 2^23, a float still tells neighbouring whole pixels apart.
    const auto edge = [&](double v) { return static_cast<float>(std::clamp(v, -farthest, farthest)); };
    ps_owner clip =
        path_seg_alloc(m_ctx, edge(seen.x), edge(seen.y), edge(seen.x + seen.width), edge(seen.y + seen.height));
    if (!clip)
        throw CEngineFailure{rip_status::VMerror};
    check(dev_push_display_list(m_ctx, "@formdisplaylist", std::move(clip), false, toDevice));
    check(dev_ask<control::form_list_begin>(m_ctx, form));
    COutputState::CCapture capture{nullptr, toDevice};
    if (dev_ask<control::adapter_form>(m_ctx, capture.form) != rip_status::handled)
        throw CEngineFailure{rip_status::configurationerror};
    // The matrix is kept because endCapture must place the form through the one its marks were
    // captured with.
    m_page.output->captures.push_back(capture);
    state().paint_flags &= ~uint32_t{paint_stroke_adjust};
    m_around.transparency = {};
    sendTransparency(true);
    return capture.form;
}

void CCaptures::beginCaptureInPlace() {
    beginCaptureInPlace(CDictBuilder(m_ctx, 0).dict, m_space.visibleArea(emptyRect));
}

CPaintTask CCaptures::endCapture(bool place) {
    // There must be an open capture here, since the stack isn't checked.
    const COutputState::CCapture capture = m_page.output->captures.back();
    m_page.output->captures.pop_back();
    display_list* list = nullptr;
    check(dev_ask<control::form_list_end>(m_ctx, list));
    ps_unref(m_ctx, list);
    co_await engine(gs_restore_to(m_ctx, nullptr, saved_kind::recording));
    // The stream around the form has kept its own.
    m_page.sentTransparency.reset();
    // No mode that setRenderingIntent asks for equals this value, so its next call sends the mode
    // again.
    m_page.blackPointCompensation = eBPCNone;
    if (place)
        co_await placeCapture(capture.form, capture.toDevice, true);
}

CPaintTask CCaptures::placeCapture(dist_form* form, const rip_matrix& toDevice, bool isLast) {
    // A form's stream counts on finding these as a page has them.
    co_await m_colors.setOverprint(false, false);
    state().paint_flags &= ~uint32_t{paint_stroke_adjust};
    dist_form_placement placement{form, toDevice, isLast};
    const rip_status status = dev_ask<control::adapter_form_place>(m_ctx, placement);
    // A real failure keeps its own status; a request that no device took becomes a configuration
    // error.
    if (status != rip_status::handled)
        throw CEngineFailure{failed(status) ? status : rip_status::configurationerror};
}

void CCaptures::beginCaptureInPlace(ps_dict* entries, const Rect& deviceArea) {
    // The user matrix is read first, because beginCapture replaces it with the form's own.
    const rip_matrix stream = streamMatrix(m_ctx), user = state().ctm;
    beginCapture(entries, streamBox(deviceArea, stream), Matrix(), stream);
    gs_set_ctm(m_ctx, user);
}

ps_value CCaptures::makeGroupAttributes(bool inCurrentSpace, bool isolated, bool knockout) const {
    CDictBuilder attributes(m_ctx, 0);
    // The group gets whatever space is current, so the caller has to set that beforehand. Keys
    // left out count as false in PDF, or as no space of its own.
    if (inCurrentSpace)
        attributes.put("CS"_n, ps_ref(state().colour.space));
    if (isolated)
        attributes.put("I"_n, ps_true);
    if (knockout)
        attributes.put("K"_n, ps_true);
    return attributes.release();
}

} // namespace DIZ::domadapter

// Opacity masks: groups that the engine draws aside, and whose luminosity or alpha then masks what is painted. Brushes
// with transparent parts become masks of themselves.
#include "drun/domadapter/compositing.h"

#include "dom/domclone.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommaskedbrush.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/cachekey.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/functions.h"
#include "drun/domadapter/outputstate.h"
#include "drun/engineterms.h"
#include "rip/colour/colour.h"
#include "rip/graphics/transparency.h"

#include <algorithm>
#include <cmath>

namespace DIZ::domadapter {
namespace {

bool encloses(const Rect& outer, const Rect& inner) {
    return inner.x >= outer.x && inner.y >= outer.y && inner.x + inner.width <= outer.x + outer.width &&
           inner.y + inner.height <= outer.y + outer.height;
}

} // namespace

// Names the mask in the transparency parameters, which the caller puts back.
CPaintTask CCompositing::setOpacityMask(shared_ptr<IDOMBrush> brush, Rect area) {
    shared_ptr<IDOMSoftMaskBrush> mask = dynamicCast<IDOMSoftMaskBrush>(brush);
    if (!mask) {
        // MuPDF 1.21 applies an opacity twice where a soft mask is in force, too.
        if (m_page.writesPDF() && m_around.transparency.fill_alpha != 1) {
            // The page model's brush may serve other marks, so a copy takes up the opacity. With a
            // brush of 0.5 and a fill alpha of 0.4 the copy gets 0.2, and both alphas become 1 so
            // that the opacity counts once.
            brush = cloneObject(*brush, m_page.factory);
            brush->setOpacity(brush->getOpacity() * m_around.transparency.fill_alpha);
            m_around.transparency.fill_alpha = m_around.transparency.stroke_alpha = 1;
        }
        mask = softMaskOf(m_page.factory, brush, area, m_page.output ? m_page.output->graySpace : nullptr,
                          m_page.writesPDF(), m_page.findings.lastGradient);
    }
    const shared_ptr<IDOMTransparencyGroup> group = mask->getTransparencyGroup();
    // This guard lives in the coroutine's frame until the awaited drawing below has ended. That
    // way a mark inside the group that asks for the same group as its mask is noticed, and goes on
    // without it instead of recursing for ever.
    const COpenContent open(m_page.openContents, *group);
    if (open.isWithinItself()) {
        reportMissing("a soft mask that masks itself");
        sendTransparency();
        co_return;
    }
    if (m_page.output)
        co_await writeSoftMask(mask, area);
    else
        co_await drawSoftMask(mask, area);
}

bool CCompositing::CDrawnMask::isSame(const CDrawnMask& other) const {
    // Marks reach the mask's place through matrices of their own, each with its own rounding errors.
    constexpr double tolerated = 1e-3, farthest = 1e5; // These are pixels.
    const Matrix &a = toDevice, &b = other.toDevice;
    const double turned =
                     std::max({std::abs(a.a - b.a), std::abs(a.b - b.b), std::abs(a.c - b.c), std::abs(a.d - b.d)}),
                 moved = std::max(std::abs(a.e - b.e), std::abs(a.f - b.f));
    // A difference in the four scaling entries grows with the distance from the origin, so it is
    // weighed at the farthest pixel: 5e-9 gives 5e-4 and passes, 2e-8 gives 2e-3 and does not. The
    // offsets are in pixels already.
    return group == other.group && transfer == other.transfer && backdrop == other.backdrop && type == other.type &&
           turned * farthest <= tolerated && moved <= tolerated && blendingSpace == other.blendingSpace &&
           hardEdges == other.hardEdges && isInTranslucentGroup == other.isInTranslucentGroup;
}

// Uses the mask drawn last again if it is the same and covers what this mark needs. Otherwise
// draws it and remembers the area for which it holds. Only one mask is remembered, so two that
// take turns are drawn each time.
CPaintTask CCompositing::drawSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area) {
    CDrawnMask wanted{mask->getTransparencyGroup(),
                      mask->getTransferFunction(),
                      mask->getBackdropColor(),
                      mask->getMaskType(),
                      concat(mask->getTransform(), toMatrix(state().ctm)),
                      m_around.blendingSpace,
                      m_around.hardEdges,
                      m_around.isInTranslucentGroup};
    const rip_path* const clip = state().clip;
    // Stays empty without a clip whose box is known. Then coverage can't be compared, and the mask
    // is drawn anew for each mark.
    std::optional<Rect> needed;
    if (clip && clip->flags & path_box_valid) {
        const device_box& box = clip->box;
        needed = Rect{box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0};
    }
    const bool isSame = m_drawnMask.id == m_page.lastSoftMask && m_drawnMask.isSame(wanted);
    // A mask that many marks need, each in another place, is drawn for all of them.
    constexpr int mostDrawnInParts = 8;
    // Eight draws raise the count from 0 to 8. The next mark that isn't covered finds 8 and has
    // the mask drawn for the whole box of the clip.
    const int timesDrawn = isSame ? m_drawnMask.timesDrawn : 0;
    const bool isForAll = needed && timesDrawn >= mostDrawnInParts;
    // Within another clip than a rectangle, the mask would have holes that the next mark may need.
    const bool hasHoles = needed && !(clip->region ? clip->region->single_rect : path_is_rect(clip));
    if (isForAll)
        area = emptyRect;
    if (needed && !area.isEmpty())
        intersectRect(*needed, m_space.areaAround(area));
    if (isSame && needed && m_drawnMask.area && encloses(*m_drawnMask.area, *needed)) {
        m_around.transparency.soft_mask = m_drawnMask.id;
    } else {
        // The clip's shape would be cut into a mask that is meant for many marks, so its bounding
        // box takes its place while the mask is drawn. The pop brings the shape back, which the
        // mark itself still needs.
        const bool fillsHoles = isForAll && hasHoles;
        if (fillsHoles) {
            check(gs_push(m_ctx));
            check(gs_initclip(m_ctx));
            m_space.clipTo(*needed);
        }
        co_await drawMaskGroup(*mask, area);
        if (fillsHoles)
            co_await engine(gs_pop(m_ctx));
        wanted.id = m_around.transparency.soft_mask = m_page.lastSoftMask;
        // A mask with holes is remembered without an area, so that the next mark can't reuse it,
        // though the count of draws goes on.
        if (!hasHoles || fillsHoles)
            wanted.area = needed;
        wanted.timesDrawn = isForAll ? 0 : timesDrawn + 1; // Marks may change between two large clips.
        m_drawnMask = wanted;
    }
    // The mask's own opacity isn't drawn into it but goes into the alphas of the mark, on reuse as
    // well. This is why `isSame` needn't compare it.
    m_around.transparency.fill_alpha *= mask->getOpacity();
    m_around.transparency.stroke_alpha *= mask->getOpacity();
    sendTransparency();
}

// The caller finds the finished mask's number in `m_page.lastSoftMask`. The guard gives back
// `m_around`, and the pop the graphics state, so that the group's alphas, blend mode and colour
// space don't reach the mark that is being masked.
CPaintTask CCompositing::drawMaskGroup(IDOMSoftMaskBrush& mask, Rect area) {
    const shared_ptr<IDOMTransparencyGroup> group = mask.getTransparencyGroup();
    const bool luminosity = mask.getMaskType() == IDOMSoftMaskBrush::eLuminosity;
    const CSurroundingsGuard around(m_around);
    m_around.knockout = group->getKnockout();
    const rip_matrix before = state().user_ctm;
    check(gs_push(m_ctx));
    m_space.clipAround(area);
    co_await m_colors.dropDeviceFunctions();

    const int32_t knockout = group->getKnockout() ? tr_group_knockout : 0;
    const shared_ptr<IDOMColorSpace> space = m_colors.getBlendingSpace(*group);
    const bool ownSpace = luminosity && space && group->getIsolated();
    // The engine composites the finished group with black. Another backdrop is painted beneath a group of its own, as
    // blend modes don't see it.
    const shared_ptr<IDOMColor> backdrop = ownSpace ? mask.getBackdropColor() : nullptr;
    // With a backdrop, knockout moves to the inner group that is begun further down. Here it would
    // make the group's marks knock out the backdrop too.
    tr_group_params params{.flags = tr_group_softmask | (group->getIsolated() ? tr_group_isolated : 0) |
                                    (backdrop ? 0 : knockout)};
    if (ownSpace) {
        // The colour space has to be set first, since the group's space and profile are read from
        // the current colour.
        co_await m_colors.setColorSpace(space);
        params.space = static_cast<int32_t>(state().colour.flags & cspace_final);
        params.profile = state().colour.icc_index;
    } else if (!luminosity) {
        // Null brushes paint with the current colour, which must not be the pattern of an earlier mark.
        co_await m_colors.setColorSpace(IDOMColorSpaceDeviceGray::create(m_page.factory));
        params.space = 0;
    }
    m_around.transparency = {};
    m_around.transparency.mode = engineBlendMode(group->getBlendMode());
    m_around.transparency.fill_alpha = m_around.transparency.stroke_alpha = group->getOpacity();
    sendTransparency(true);
    ++m_around.softMaskDepth;
    beginGroup(params);
    if (const shared_ptr<IDOMFunction> transfer = mask.getTransferFunction();
        transfer && transfer->getNumInputs() == 1 && transfer->getNumOutputs() == 1) {
        // Samples the function at 257 points, both ends included, with 32768 standing for 1. Entry
        // 128 belongs to the input 0.5; if the function gives 0.25 there, the entry is 8192.
        // Results outside 0 to 1 are clamped.
        uint16_t table[257];
        for (int i = 0; i < 257; ++i) {
            const float in = static_cast<float>(i) / 256;
            float out = 0;
            transfer->evaluate(&in, &out);
            table[i] = static_cast<uint16_t>(std::clamp(out, 0.0f, 1.0f) * 32768);
        }
        check(dev_ask<control::softmask_transfer>(m_ctx, table));
    }
    if (backdrop) {
        co_await engine(colour_set_components(m_ctx, m_colors.componentsOf(*backdrop, *space)));
        co_await engine(send_filled_path(m_ctx, state().clip, fill_rule::nonzero));
        params.flags = tr_group_isolated | knockout;
        beginGroup(params);
    }
    m_space.concatTransform(mask.getTransform());
    m_around.keepsColor = false;
    co_await m_nodes.paintGroup(*group);
    if (backdrop)
        co_await endGroup();
    co_await endGroup(true);
    m_space.setTransform(before);
    co_await engine(gs_pop(m_ctx));
}

// ----- written PDF files

CPaintTask CCompositing::writeSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area) {
    const shared_ptr<IDOMTransparencyGroup> group = mask->getTransparencyGroup();
    const shared_ptr<IDOMFunction> transfer = mask->getTransferFunction();
    const shared_ptr<IDOMColor> backdrop = mask->getBackdropColor();
    const Matrix toDevice = concat(mask->getTransform(), toMatrix(state().ctm));
    Rect covered = group->getBounds(true, true);
    if (!covered.isEmpty()) {
        transformRectBounds(toDevice, covered);
        covered = withMargin(covered);
    }

    // One mask often lies over many marks.
    CCacheKey key;
    // The mask's opacity isn't part of the key, as it goes into the alphas below. Marks of
    // different opacity can thus share one written mask.
    key.add(group.get());
    key.add(transfer.get());
    key.add(backdrop.get());
    key.add(mask->getMaskType());
    key.addPlace(toDevice);
    // In pdftoppm 22.12 such a mask hides all that lies outside its box.
    if (transfer || backdrop) {
        // The box now depends on the mark, so it has to join the key: a mark with another visible
        // area may need a larger box.
        uniteRect(covered, m_space.visibleArea(area));
        key.add(covered);
    }
    auto& masks = m_page.output->softMasks;
    if (!masks.contains(key.bytes)) {
        // The number is taken before the capture, which writes it into the form. A mask nested in
        // this one takes the next: with 5 outside and 6 inside, `lastSoftMask` is 6 afterwards,
        // and only `id` still names this mask.
        const int32_t id = ++m_page.lastSoftMask;
        co_await captureSoftMask(*mask, covered, id);
        masks[key.bytes] = {id, mask};
    }
    m_around.transparency.soft_mask = masks[key.bytes].id;
    m_around.transparency.fill_alpha *= mask->getOpacity();
    m_around.transparency.stroke_alpha *= mask->getOpacity();
    sendTransparency(true);
}

// Builds the form's dictionary first, then paints the group between the begin and the end of a
// capture. Beginning a capture resets the transparency in `m_around`; the outer guard gives the
// caller its own back.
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
    // The group's space is taken from the current colour, so this must follow `setColorSpace`. If
    // the group has no space, the entry is left out, although gray is current.
    entries.put("Group"_n,
                m_captures.makeGroupAttributes(space != nullptr, group->getIsolated(), group->getKnockout()));
    entries.put("ID"_n, ps_value::of_int(id));
    entries.put("SMask"_n, ps_value::of_int(mask.getMaskType() == IDOMSoftMaskBrush::eAlpha ? byAlpha : byLuminosity));
    if (const shared_ptr<IDOMColor> backdrop = mask.getBackdropColor(); backdrop && space)
        entries.put("BC"_n, numberArray(m_ctx, m_colors.componentsOf(*backdrop, *space)));
    if (const shared_ptr<IDOMFunction> transfer = mask.getTransferFunction();
        transfer && transfer->getNumInputs() == 1 && transfer->getNumOutputs() == 1)
        entries.put("TR"_n, functionDictionary(m_ctx, transfer));
    m_colors.setRenderingIntent({}, nullptr);
    m_captures.beginCaptureInPlace(entries.dict, deviceArea);

    {
        const CSurroundingsGuard inMask(m_around);
        m_around.knockout = group->getKnockout();
        m_around.keepsColor = false;
        ++m_around.softMaskDepth;
        m_space.concatTransform(mask.getTransform());
        // Full opacity needs no further group inside the form. Any other is applied by painting
        // the contents as a transparency group.
        if (group->getOpacity() == 1)
            co_await m_nodes.paintGroup(*group);
        else
            co_await m_nodes.paintTransparencyGroup(*group);
    }
    co_await m_captures.endCapture(true); // placing such a form paints nothing: it defines the mask
    co_await engine(gs_pop(m_ctx));
}

} // namespace DIZ::domadapter

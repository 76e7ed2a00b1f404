// Opacity masks: groups that the engine draws aside, and whose luminosity or alpha then masks what is painted. Brushes
// with transparent parts become masks of themselves.
#include "dom/paint/dommaskedbrush.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/domgradient.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "dom/nodes/dompath.h"
#include "drun/domadapter/functions.h"
#include "drun/domadapter/imagearea.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/painter.h"
#include "drun/domadapter/transparencycheck.h"
#include "drun/engineterms.h"
#include "dom/nodes/contentdetails.h"
#include "common/pdfobjects/pdfobject.h"
#include "rip/colour/colour.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace DIZ::domadapter {
namespace {

shared_ptr<IDOMGradientBrush> withStops(IEDLClassFactory* factory, const IDOMGradientBrush& brush,
                                        const std::function<shared_ptr<IDOMColor>(const IDOMColor&)>& colorOf) {
    const shared_ptr<IDOMGradientBrush> copy = cloneObject(const_cast<IDOMGradientBrush&>(brush), factory);
    IDOMGradientBrush::Stops stops;
    for (const shared_ptr<IDOMGradientStop>& stop : brush.getStops())
        stops.push_back(IDOMGradientStop::create(factory, colorOf(*stop->getColor()), stop->getOffset()));
    copy->setStops(stops);
    copy->setOpacity(1);
    return copy;
}

// Returns a brush whose gray values are this one's alpha, or null for a kind whose alpha has to be drawn.
shared_ptr<IDOMBrush> alphaAsGray(IEDLClassFactory* factory, IDOMBrush& brush, const shared_ptr<IDOMColorSpace>& gray) {
    const auto grayColor = [&](float value) { return IDOMColor::createFromArray(factory, gray, 1, &value); };
    const float opacity = brush.getOpacity();
    switch (brush.getBrushType()) {
    case eSolidColorBrush: {
        const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(brush).getColor();
        return IDOMSolidColorBrush::create(factory, grayColor(color ? color->getAlpha() * opacity : opacity));
    }
    case eLinearGradientBrush:
    case eRadialGradientBrush: {
        const shared_ptr<IDOMGradientBrush> alpha =
            withStops(factory, static_cast<IDOMGradientBrush&>(brush),
                      [&](const IDOMColor& color) { return grayColor(color.getAlpha() * opacity); });
        // However the colours are interpolated, the alpha goes evenly from stop to stop.
        alpha->setColorInterpolationMode(IDOMGradientBrush::eSRgbLinear);
        return alpha;
    }
    case eImageBrush: {
        const auto& image = static_cast<IDOMImageBrush&>(brush);
        const shared_ptr<IDOMImage> source = image.getImageSource();
        if (!source->getImageFrame(factory)->hasExtraChannel())
            return nullptr;
        const auto alpha =
            IDOMImageChannelSelectorFilter::create(factory, IDOMImageChannelSelectorFilter::eExtraChannel, 0);
        IDOMFilteredImage::Filters filters{alpha};
        if (gray->getColorSpaceType() != eColorSpaceDeviceGray)
            filters.push_back(IDOMImageColorSpaceSubstitutionFilter::create(factory, gray));
        return withImage(factory, image, IDOMFilteredImage::createWithFilters(factory, source, filters));
    }
    case eMaskedBrush: {
        const auto& image = static_cast<IDOMImageBrush&>(brush);
        IDOMFilteredImage::Filters filters;
        const shared_ptr<IDOMColorSpace> space = image.getImageSource()->getColorSpace(factory);
        if (colorSpacesEqual(space, gray))
            return withImage(factory, image, image.getImageSource());
        if (space->getColorSpaceType() == eColorSpaceIndexed)
            filters.push_back(IDOMImageDeindexerFilter::create(factory));
        filters.push_back(IDOMImageColorSpaceSubstitutionFilter::create(factory, gray));
        return withImage(factory, image,
                         IDOMFilteredImage::createWithFilters(factory, image.getImageSource(), filters));
    }
    default:
        return nullptr;
    }
}

// An image that can't be read hides everything.
shared_ptr<IDOMBrush> readableAlphaAsGray(IEDLClassFactory* factory, IDOMBrush& brush,
                                          const shared_ptr<IDOMColorSpace>& gray) {
    try {
        return alphaAsGray(factory, brush, gray);
    } catch (const IEDLError& error) {
        const auto* image = dynamic_cast<const IDOMImageBrush*>(&brush);
        if (!image || isFatal(error))
            throw;
        reportLossOf(lossImageLeftOut, originOf(image->getImageSource()));
        const float black = 0;
        return IDOMSolidColorBrush::create(factory, IDOMColor::createFromArray(factory, gray, 1, &black));
    }
}

// What shows through the mask may have an alpha, too.
bool paintNeedsMask(IEDLClassFactory* factory, const IDOMMaskedBrush& brush) {
    const shared_ptr<IDOMBrush> paint = brush.getSubBrush();
    return paint && brushNeedsMask(factory, *paint);
}

// Makes any brush a mask over the area, which is as dark as its marks are to be, or else leaves an image's opacity to
// them.
shared_ptr<IDOMSoftMaskBrush> softMaskOf(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush,
                                         const Rect& area, shared_ptr<IDOMColorSpace> graySpace, bool includesOpacity) {
    if (!graySpace)
        graySpace = IDOMColorSpaceDeviceGray::create(factory);
    const shared_ptr<IDOMBrush> gray = readableAlphaAsGray(factory, *brush, graySpace);
    const shared_ptr<IDOMTransparencyGroup> group =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, graySpace, true, false);
    const shared_ptr<IDOMPathNode> content =
        IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, area), gray ? gray : brush);
    if (const auto* masked = dynamic_cast<IDOMMaskedBrush*>(brush.get()); masked && paintNeedsMask(factory, *masked))
        content->setOpacityMask(masked->getSubBrush());
    group->appendChild(content);
    const shared_ptr<IDOMSoftMaskBrush> mask =
        IDOMSoftMaskBrush::create(factory, group, gray ? IDOMSoftMaskBrush::eLuminosity : IDOMSoftMaskBrush::eAlpha);
    const eBrushType type = brush->getBrushType();
    if (gray && (type == eImageBrush || type == eMaskedBrush)) { // the other kinds have it in their gray values
        if (includesOpacity)
            content->setOpacity(brush->getOpacity());
        else
            mask->setOpacity(brush->getOpacity());
    }
    return mask;
}

enum class eMaskKind { soft, any };

// An image that can't be opened has none: its painter tells of the damage, and the page goes on.
bool imageHasMask(IEDLClassFactory* factory, IDOMBrush& brush, eMaskKind kind) {
    return attempt([&] {
        if (brush.getBrushType() == eMaskedBrush) {
            auto& masked = static_cast<IDOMMaskedBrush&>(brush);
            return (kind == eMaskKind::any && dynamicCast<IDOMImageBrush>(masked.getSubBrush())) ||
                   masked.isSoftMask(factory);
        }
        const auto frame = static_cast<IDOMImageBrush&>(brush).getImageSource()->getImageFrame(factory);
        return kind == eMaskKind::any ? frame->hasExtraChannel() : frame->hasAlpha();
    });
}

bool encloses(const Rect& outer, const Rect& inner) {
    return inner.x >= outer.x && inner.y >= outer.y && inner.x + inner.width <= outer.x + outer.width &&
           inner.y + inner.height <= outer.y + outer.height;
}

} // namespace

bool brushNeedsMask(IEDLClassFactory* factory, IDOMBrush& brush) {
    switch (brush.getBrushType()) {
    case eLinearGradientBrush:
    case eRadialGradientBrush:
        return hasTransparentStops(static_cast<IDOMGradientBrush&>(brush));
    case eImageBrush:
        return imageHasMask(factory, brush, eMaskKind::soft);
    case eMaskedBrush:
        return imageHasMask(factory, brush, eMaskKind::soft) ||
               paintNeedsMask(factory, static_cast<IDOMMaskedBrush&>(brush));
    default:
        return false;
    }
}

bool isMaskedImage(IEDLClassFactory* factory, IDOMBrush& brush) {
    const eBrushType type = brush.getBrushType();
    return (type == eImageBrush || type == eMaskedBrush) && imageHasMask(factory, brush, eMaskKind::any);
}

shared_ptr<IDOMBrush> makeOpaque(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) {
    switch (brush->getBrushType()) {
    case eLinearGradientBrush:
    case eRadialGradientBrush:
        return withStops(factory, static_cast<IDOMGradientBrush&>(*brush), [factory](const IDOMColor& color) {
            const shared_ptr<IDOMColor> copy = cloneObject(const_cast<IDOMColor&>(color), factory);
            copy->setAlpha(1);
            return copy;
        });
    case eImageBrush: {
        const auto& image = static_cast<IDOMImageBrush&>(*brush);
        const shared_ptr<IDOMImage> source = image.getImageSource();
        IDOMFilteredImage::Filters filters;
        if (source->getImageFrame(factory)->getExtraChannelType() == eECPremultipliedAlpha)
            filters.push_back(IDOMDePremultiplierFilter::create(factory));
        filters.push_back(
            IDOMImageChannelSelectorFilter::create(factory, IDOMImageChannelSelectorFilter::eColorChannels, 0));
        const shared_ptr<IDOMImageBrush> opaque =
            withImage(factory, image, IDOMFilteredImage::createWithFilters(factory, source, filters));
        opaque->setColorProfile(image.getColorProfile());
        return opaque;
    }
    case eMaskedBrush: {
        const auto& masked = static_cast<IDOMMaskedBrush&>(*brush);
        const shared_ptr<IDOMBrush> paint = masked.getSubBrush();
        return paintNeedsMask(factory, masked) ? makeOpaque(factory, paint) : paint;
    }
    default:
        return brush;
    }
}

// Names the mask in the transparency parameters, which the caller puts back.
CPaintTask CPainter::setOpacityMask(shared_ptr<IDOMBrush> brush, Rect area) {
    shared_ptr<IDOMSoftMaskBrush> mask = dynamicCast<IDOMSoftMaskBrush>(brush);
    const bool isMade = !mask;
    if (isMade) {
        // Some readers apply an opacity twice where a soft mask is in force, too.
        if (m_page.writesPDF() && m_page.transparency.fill_alpha != 1) {
            brush = cloneObject(*brush, m_page.factory);
            brush->setOpacity(brush->getOpacity() * m_page.transparency.fill_alpha);
            m_page.transparency.fill_alpha = m_page.transparency.stroke_alpha = 1;
        }
        mask = softMaskOf(m_page.factory, brush, area, m_page.output ? m_page.output->graySpace : nullptr,
                          m_page.writesPDF());
    }
    const shared_ptr<IDOMTransparencyGroup> group = mask->getTransparencyGroup();
    const COpenContent open(m_page.openContents, *group);
    if (open.isWithinItself()) {
        reportMissing("a soft mask that masks itself");
        sendTransparency();
        co_return;
    }
    if (m_page.output)
        co_await writeSoftMask(mask, area);
    else
        co_await drawSoftMask(mask, area, isMade);
}

bool CPainter::CDrawnMask::isSame(const CDrawnMask& other) const {
    // Marks reach the mask's place through matrices of their own, each with its own rounding errors.
    constexpr double tolerated = 1e-3, farthest = 1e5; // These are pixels.
    const Matrix &a = toDevice, &b = other.toDevice;
    const double turned =
                     std::max({std::abs(a.a - b.a), std::abs(a.b - b.b), std::abs(a.c - b.c), std::abs(a.d - b.d)}),
                 moved = std::max(std::abs(a.e - b.e), std::abs(a.f - b.f));
    return group == other.group && transfer == other.transfer && backdrop == other.backdrop && type == other.type &&
           turned * farthest <= tolerated && moved <= tolerated && blendingSpace == other.blendingSpace &&
           hardEdges == other.hardEdges && isInTranslucentGroup == other.isInTranslucentGroup;
}

CPaintTask CPainter::drawSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area, bool isMade) {
    CDrawnMask wanted{mask->getTransparencyGroup(),
                      mask->getTransferFunction(),
                      mask->getBackdropColor(),
                      mask->getMaskType(),
                      concat(mask->getTransform(), toMatrix(state().ctm)),
                      m_page.blendingSpace,
                      m_page.hardEdges,
                      m_isInTranslucentGroup};
    const rip_path* const clip = state().clip;
    std::optional<Rect> needed;
    if (clip && clip->flags & path_box_valid) {
        const device_box& box = clip->box;
        needed = Rect{box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0};
    }
    const bool isSame = m_drawnMask.id == m_page.lastSoftMask && m_drawnMask.isSame(wanted);
    // A mask that many marks need, each in another place, is drawn for all of them.
    constexpr int mostDrawnInParts = 8;
    const int timesDrawn = isSame ? m_drawnMask.timesDrawn : 0;
    const bool isForAll = needed && timesDrawn >= mostDrawnInParts;
    // Within another clip than a rectangle, the mask would have holes that the next mark may need.
    const bool hasHoles = needed && !(clip->region ? clip->region->single_rect : path_is_rect(clip));
    if (isForAll)
        area = emptyRect;
    if (needed && !area.isEmpty())
        intersectRect(*needed, areaAround(area));
    if (isSame && needed && m_drawnMask.area && encloses(*m_drawnMask.area, *needed)) {
        m_page.transparency.soft_mask = m_drawnMask.id;
    } else {
        const bool fillsHoles = isForAll && hasHoles;
        if (fillsHoles) {
            check(gs_push(m_ctx));
            check(gs_initclip(m_ctx));
            clipTo(*needed);
        }
        co_await drawMaskGroup(*mask, area, isMade);
        if (fillsHoles)
            co_await engine(gs_pop(m_ctx));
        wanted.id = m_page.transparency.soft_mask;
        if (!hasHoles || fillsHoles)
            wanted.area = needed;
        wanted.timesDrawn = isForAll ? 0 : timesDrawn + 1; // Marks may change between two large clips.
        m_drawnMask = wanted;
    }
    m_page.transparency.fill_alpha *= mask->getOpacity();
    m_page.transparency.stroke_alpha *= mask->getOpacity();
    sendTransparency();
}

CPaintTask CPainter::drawMaskGroup(IDOMSoftMaskBrush& mask, Rect area, bool isMade) {
    const shared_ptr<IDOMTransparencyGroup> group = mask.getTransparencyGroup();
    const CShownContent shown(m_page, isMade ? nullptr : group.get());
    countPixels(area, true);
    const bool luminosity = mask.getMaskType() == IDOMSoftMaskBrush::eLuminosity;
    const tr_params outside = m_page.transparency;
    const bool outerKnockout = std::exchange(m_page.knockout, group->getKnockout());
    const bool preservesText = std::exchange(m_page.preserveBlackText, false),
               preservesGraphics = std::exchange(m_page.preserveBlackGraphics, false);
    const rip_matrix before = state().user_ctm;
    check(gs_push(m_ctx));
    clipAround(area);
    co_await dropDeviceFunctions();

    // The group is drawn aside...
    tr_group_params params{-1, -1,
                           tr_group_softmask | (group->getIsolated() ? tr_group_isolated : 0) |
                               (group->getKnockout() ? tr_group_knockout : 0)};
    const shared_ptr<IDOMColorSpace> space = getBlendingSpace(*group);
    const bool ownSpace = luminosity && space && group->getIsolated();
    if (ownSpace) {
        co_await setColorSpace(space);
        params.space = static_cast<int32_t>(state().colour.flags & 0xFF);
        params.profile = state().colour.icc_index;
    } else if (!luminosity) {
        // Null brushes paint with the current colour, which must not be the pattern of an earlier mark.
        co_await setColorSpace(IDOMColorSpaceDeviceGray::create(m_page.factory));
        params.space = 0;
    }
    m_page.transparency = {};
    m_page.transparency.mode = engineBlendMode(group->getBlendMode());
    m_page.transparency.fill_alpha = m_page.transparency.stroke_alpha = group->getOpacity();
    sendTransparency(true);
    ++m_page.softMaskDepth;
    beginGroup(params);
    if (const shared_ptr<IDOMFunction> transfer = mask.getTransferFunction();
        transfer && transfer->getNumInputs() == 1 && transfer->getNumOutputs() == 1) {
        uint16_t table[257];
        for (int i = 0; i < 257; ++i) {
            const float in = static_cast<float>(i) / 256;
            float out = 0;
            transfer->evaluate(&in, &out);
            table[i] = static_cast<uint16_t>(std::clamp(out, 0.0f, 1.0f) * 32768);
        }
        check(dev_control(m_ctx, control::softmask_transfer, table, sizeof table));
    }
    // The engine composites the finished group with black, so only another backdrop is painted.
    if (const shared_ptr<IDOMColor> backdrop = mask.getBackdropColor(); backdrop && ownSpace) {
        co_await engine(colour_set_components(m_ctx, componentsOf(*backdrop, *space)));
        co_await engine(dev_fill_current(m_ctx, state().clip, fill_rule::nonzero));
    }
    concatTransform(mask.getTransform());
    const bool keepsColor = std::exchange(m_keepsColor, false);
    co_await paintGroup(*group);
    m_keepsColor = keepsColor;
    co_await endGroup(true);
    --m_page.softMaskDepth;
    setTransform(before);
    co_await engine(gs_pop(m_ctx));

    // ... and masks what comes.
    m_page.preserveBlackText = preservesText;
    m_page.preserveBlackGraphics = preservesGraphics;
    m_page.knockout = outerKnockout;
    m_page.transparency = outside;
    m_page.transparency.soft_mask = ++m_page.lastSoftMask;
}

} // namespace DIZ::domadapter

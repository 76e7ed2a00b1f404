/*
 * Splits a brush that has alpha into an opaque brush for its colours and a soft mask for its
 * alpha. brushNeedsMask tells whether that is necessary, makeOpaque returns the first part and
 * softMaskOf the second. For gradients both parts are kept in the CSplitGradient that the caller
 * passes along, so marks in a row with one gradient share them. The last functions find out
 * whether an image and its mask fit together as one picture, and whether a brush can keep its
 * alpha.
 */
#include "drun/domadapter/brushmasks.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/domclone.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "drun/domadapter/imagearea.h"
#include "drun/domadapter/transparencycheck.h"

#include <functional>

namespace DIZ::domadapter {
namespace {

// The copy has the same offsets, and `colorOf` supplies the new colour of each stop. Its opacity
// becomes 1, because alphaAsGray puts the opacity into the gray values, and in the opaque part it
// would count a second time.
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

// Forgets what stands for another gradient.
CSplitGradient& splitOf(const shared_ptr<IDOMBrush>& gradient, CSplitGradient& last) {
    // Gradients are compared by pointer, and one is remembered at a time. A gradient that is
    // changed in place would still get its old parts.
    if (last.gradient != gradient)
        last = {gradient, nullptr, nullptr, nullptr};
    return last;
}

// Returns a brush whose gray values are this one's alpha, or null for a kind whose alpha has to be drawn.
shared_ptr<IDOMBrush> alphaAsGray(IEDLClassFactory* factory, IDOMBrush& brush, const shared_ptr<IDOMColorSpace>& gray) {
    const auto grayColor = [&](float value) { return IDOMColor::createFromArray(factory, gray, 1, &value); };
    const float opacity = brush.getOpacity();
    switch (brush.getBrushType()) {
    case eSolidColorBrush: {
        const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(brush).getColor();
        // A brush without a colour counts as having an alpha of 1. An alpha of 0.5 with an opacity
        // of 0.5 becomes the gray value 0.25.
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
        // Without an extra channel there is no alpha to select. The null makes softMaskOf draw the
        // image itself and use the alpha of the result.
        if (!source->getImageFrame(factory)->hasExtraChannel())
            return nullptr;
        const auto alpha =
            IDOMImageChannelSelectorFilter::create(factory, IDOMImageChannelSelectorFilter::eExtraChannel, 0);
        IDOMFilteredImage::Filters filters{alpha};
        if (gray->getColorSpaceType() != eColorSpaceDeviceGray)
            filters.push_back(IDOMImageColorSpaceSubstitutionFilter::create(factory, gray));
        // The brush's opacity isn't in these gray values, unlike those of colours and gradients.
        // softMaskOf adds it later.
        return withImage(factory, image, IDOMFilteredImage::createWithFilters(factory, source, filters));
    }
    case eMaskedBrush: {
        const auto& image = static_cast<IDOMImageBrush&>(brush);
        IDOMFilteredImage::Filters filters;
        const shared_ptr<IDOMColorSpace> space = image.getImageSource()->getColorSpace(factory);
        // The image of a masked brush is the mask itself, so if its colour space is the wanted one
        // it can serve without a filter.
        if (colorSpacesEqual(space, gray))
            return withImage(factory, image, image.getImageSource());
        // Indexed samples are positions in a palette. They have to be turned into colours first,
        // or the next filter would take the positions for gray values.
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
        // Masked brushes pass this cast too, as they are image brushes. Fatal errors and errors of
        // other kinds of brush go on to the caller.
        const auto* image = dynamic_cast<const IDOMImageBrush*>(&brush);
        if (!image || isFatal(error))
            throw;
        reportLossOf(lossImageLeftOut, originOf(image->getImageSource()));
        // In a mask that works by luminosity, black lets nothing through.
        const float black = 0;
        return IDOMSolidColorBrush::create(factory, IDOMColor::createFromArray(factory, gray, 1, &black));
    }
}

// What shows through the mask may have an alpha, too.
bool paintNeedsMask(IEDLClassFactory* factory, const IDOMMaskedBrush& brush) {
    // This and brushNeedsMask call each other, so a mask whose paint is again a masked brush is
    // followed down to the innermost paint. Without a paint the answer is false.
    const shared_ptr<IDOMBrush> paint = brush.getSubBrush();
    return paint && brushNeedsMask(factory, *paint);
}

// `soft` asks for real alpha, whereas `any` also accepts other extra channels and a mask that lies
// over an image.
enum class eMaskKind { soft, any };

// An image that can't be opened has none: its painter tells of the damage, and the page goes on.
bool imageHasMask(IEDLClassFactory* factory, IDOMBrush& brush, eMaskKind kind) {
    return attempt([&] {
        if (brush.getBrushType() == eMaskedBrush) {
            auto& masked = static_cast<IDOMMaskedBrush&>(brush);
            // With `any`, an image as the paint settles the answer, and the mask needn't be
            // examined.
            return (kind == eMaskKind::any && dynamicCast<IDOMImageBrush>(masked.getSubBrush())) ||
                   masked.isSoftMask(factory);
        }
        const auto frame = static_cast<IDOMImageBrush&>(brush).getImageSource()->getImageFrame(factory);
        return kind == eMaskKind::any ? frame->hasExtraChannel() : frame->hasAlpha();
    });
}

} // namespace

// A solid colour needs no mask even if it is translucent, since one alpha holds for the whole mark
// and CBrushes::setBrush puts it into the transparency.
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
    // The type is tested first, because imageHasMask casts every brush that isn't masked to an
    // image brush.
    return (type == eImageBrush || type == eMaskedBrush) && imageHasMask(factory, brush, eMaskKind::any);
}

shared_ptr<IDOMBrush> makeOpaque(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush, CSplitGradient& last) {
    switch (brush->getBrushType()) {
    case eLinearGradientBrush:
    case eRadialGradientBrush: {
        // This is a reference into `last`, so the assignment below also stores the copy for the
        // next mark.
        shared_ptr<IDOMBrush>& opaque = splitOf(brush, last).opaque;
        if (!opaque)
            opaque = withStops(factory, static_cast<IDOMGradientBrush&>(*brush), [factory](const IDOMColor& color) {
                // The colour is cloned before its alpha changes, as the original gradient still
                // needs that alpha for its mask.
                const shared_ptr<IDOMColor> copy = cloneObject(const_cast<IDOMColor&>(color), factory);
                copy->setAlpha(1);
                return copy;
            });
        return opaque;
    }
    case eImageBrush: {
        const auto& image = static_cast<IDOMImageBrush&>(*brush);
        const shared_ptr<IDOMImage> source = image.getImageSource();
        IDOMFilteredImage::Filters filters;
        // Premultiplied colours are stored already multiplied by their alpha: 0.8 at an alpha of
        // 0.5 is stored as 0.4. Without this step the mask would apply the alpha again and darken
        // the picture. It must precede the selector, which drops the alpha that the division
        // needs.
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
        // The mask's image gives no colour, so the paint below it stands for the whole brush. If
        // the paint has alpha of its own, it is made opaque in turn, and `last` then holds the
        // paint's gradient. The result is null if there is no paint.
        return paintNeedsMask(factory, masked) ? makeOpaque(factory, paint, last) : paint;
    }
    default:
        // This is the caller's own brush and not a copy, so the result must not be changed.
        return brush;
    }
}

shared_ptr<IDOMSoftMaskBrush> softMaskOf(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush,
                                         const Rect& area, shared_ptr<IDOMColorSpace> graySpace, bool includesOpacity,
                                         CSplitGradient& last) {
    // Callers may leave the gray space null and then get DeviceGray.
    if (!graySpace)
        graySpace = IDOMColorSpaceDeviceGray::create(factory);
    const eBrushType type = brush->getBrushType();
    shared_ptr<IDOMBrush> gray;
    if (type == eLinearGradientBrush || type == eRadialGradientBrush) {
        CSplitGradient& split = splitOf(brush, last);
        // The stored alpha is tied to a gray space and is made anew when another one is asked for.
        // The opaque part doesn't depend on it and stays.
        if (!split.alpha || !colorSpacesEqual(split.graySpace, graySpace)) {
            split.alpha = alphaAsGray(factory, *brush, graySpace);
            split.graySpace = graySpace;
        }
        gray = split.alpha;
    } else {
        gray = readableAlphaAsGray(factory, *brush, graySpace);
    }
    const shared_ptr<IDOMTransparencyGroup> group =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, graySpace, true, false);
    // The mask is a rectangle over the area, filled with the gray values. If there are none, the
    // brush itself is drawn, and the mask goes by alpha instead of luminosity.
    const shared_ptr<IDOMPathNode> content =
        IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, area), gray ? gray : brush);
    // The paint's alpha has to weaken the mask as well: where the mask lets 0.5 through and the
    // paint has an alpha of 0.5, 0.25 remains.
    if (const auto* masked = dynamic_cast<IDOMMaskedBrush*>(brush.get()); masked && paintNeedsMask(factory, *masked))
        content->setOpacityMask(masked->getSubBrush());
    group->appendChild(content);
    const shared_ptr<IDOMSoftMaskBrush> mask =
        IDOMSoftMaskBrush::create(factory, group, gray ? IDOMSoftMaskBrush::eLuminosity : IDOMSoftMaskBrush::eAlpha);
    if (gray && (type == eImageBrush || type == eMaskedBrush)) { // the other kinds have it in their gray values
        // The opacity is either drawn into the mask's content or left as a property of the mask
        // brush, but not both, since it would then count twice.
        if (includesOpacity)
            content->setOpacity(brush->getOpacity());
        else
            mask->setOpacity(brush->getOpacity());
    }
    return mask;
}

eExtraChannelType extraChannelOf(IEDLClassFactory* factory, IDOMImage& image) {
    const auto* pdf = dynamic_cast<const IDOMPDFImage*>(&image);
    // A PDF image with no mask in its data and no colour keys has no extra channel, and this can
    // be told without opening its frame.
    if (pdf && pdf->getSMaskInData() == 0 && pdf->getColorKeys().empty())
        return eECNone;
    return image.getImageFrame(factory)->getExtraChannelType();
}

shared_ptr<IDOMImageBrush> findMaskedPicture(IEDLClassFactory* factory, const IDOMMaskedBrush& mask) {
    const auto picture = dynamicCast<IDOMImageBrush>(mask.getSubBrush());
    // The picture and its mask can be one only if the picture doesn't repeat, both show their
    // whole image on the same area, and the picture has no extra channel. The test that may open
    // the picture's frame stands last. A missing paint or one that isn't an image gives null.
    const bool fits = picture && picture->getBrushType() == eImageBrush && picture->getTileMode() == eTileNone &&
                      landsOnSameArea(mask, *picture) && showsWholeImage(factory, mask) &&
                      showsWholeImage(factory, *picture) &&
                      extraChannelOf(factory, *picture->getImageSource()) == eECNone;
    return fits ? picture : nullptr;
}

bool keepsItsAlpha(IEDLClassFactory* factory, IDOMBrush& brush) {
    // An image brush keeps its alpha without further tests, and kinds other than image and masked
    // brushes don't.
    if (brush.getBrushType() != eMaskedBrush)
        return brush.getBrushType() == eImageBrush;
    auto& mask = static_cast<IDOMMaskedBrush&>(brush);
    try {
        if (!findMaskedPicture(factory, mask))
            return false;
        const shared_ptr<IImageFrame> frame = mask.getImageSource()->getImageFrame(factory);
        // The mask must have one channel with more than one bit: 8-bit gray passes, while a 1-bit
        // mask, which just shows or hides, doesn't.
        return frame->getBitsPerComponent() > 1 && frame->getNumChannels() == 1;
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        return true; // Whoever paints the image tells of the damage.
    }
}

} // namespace DIZ::domadapter

// What the walk does with each kind of brush, and with images, unless a transform overrides it.
#include "transforms/framework/transformcommon.h"

#include "controller/attempt.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/domgradient.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/nodes/contentdetails.h"
#include "common/pdfobjects/pdfobject.h"

using namespace DIZ;

namespace DrunVexa {

using Brush = CTransformCommon::Brush;

// ----- colours

Brush CTransformCommon::transformSolidColorBrush(Ref<IDOMSolidColorBrush> brush, const State& state) {
    // A solid brush depends on its colour alone, so the colour hook decides what becomes of it:
    // the same colour keeps the brush, another one yields a new brush, and null removes the brush.
    const shared_ptr<IDOMColor> color = brush->getColor();
    const shared_ptr<IDOMColor> newColor = transformColor(color, state);
    // Identity of the objects means no change, not equality of their values: a hook that returns
    // an equal but new colour causes a new brush. As this test comes before the one for null, a
    // brush that had no colour and got none is kept.
    if (newColor == color)
        return brush;
    return newColor ? IDOMSolidColorBrush::create(m_factory, newColor, brush->getOpacity()) : nullptr;
}

// Null drops just this stop. A new stop keeps the offset, so a change of colour never moves it
// along the gradient.
shared_ptr<IDOMGradientStop> CTransformCommon::transformGradientStop(Ref<IDOMGradientStop> stop, const State& state) {
    const shared_ptr<IDOMColor> color = stop->getColor();
    const shared_ptr<IDOMColor> newColor = transformColor(color, state);
    if (newColor == color)
        return stop;
    return newColor ? IDOMGradientStop::create(m_factory, newColor, stop->getOffset()) : nullptr;
}

// Does the work for linear and radial gradients alike, since both differ only in parts that the
// clone carries over. Of three stops whose second is dropped, the copy gets the first and the
// third; only when all are dropped does the brush go.
Brush CTransformCommon::transformGradientBrush(Ref<IDOMGradientBrush> brush, const State& state) {
    IDOMGradientBrush::Stops stops;
    bool changed = false;
    for (const shared_ptr<IDOMGradientStop>& stop : brush->getStops()) {
        const shared_ptr<IDOMGradientStop> newStop = transformGradientStop(stop, state);
        // A dropped stop counts as a change too, because null differs from the old stop.
        changed = changed || newStop != stop;
        if (newStop)
            stops.push_back(newStop);
    }
    // Has to come before the test for an empty list, so that a gradient which had no stops from
    // the start is kept and not removed.
    if (!changed)
        return brush;
    if (stops.empty())
        return nullptr;
    const shared_ptr<IDOMGradientBrush> copy = cloneObject(*brush, m_factory);
    copy->setStops(stops);
    return copy;
}

Brush CTransformCommon::transformLinearGradientBrush(Ref<IDOMLinearGradientBrush> brush, const State& state) {
    return transformGradientBrush(brush, state);
}

Brush CTransformCommon::transformRadialGradientBrush(Ref<IDOMRadialGradientBrush> brush, const State& state) {
    return transformGradientBrush(brush, state);
}

Brush CTransformCommon::transformShadingPatternBrush(Ref<IDOMShadingPatternBrush> brush, const State& state) {
    // Without the colour option the colour space isn't even looked at.
    if (!m_options.colors)
        return brush;
    const shared_ptr<IDOMColorSpace> space = brush->getColorSpace();
    const shared_ptr<IDOMColorSpace> newSpace = transformColorSpace(space, state);
    if (!newSpace)
        return nullptr;
    if (newSpace == space)
        return brush;
    const shared_ptr<IDOMShadingPatternBrush> copy = cloneObject(*brush, m_factory);
    // With equal counts the numbers in the shading still fit, and only their space is exchanged.
    // From three components to four, as from RGB to CMYK, they don't fit any more, so the copy is
    // converted as a whole, with the intent that the state gives for the old space.
    if (newSpace->getNumComponents() != space->getNumComponents()) {
        copy->convertToColorSpace(m_factory, newSpace, state.getRenderingIntent(*space), state.blackPointCompensation);
        return copy;
    }
    copy->setColorSpace(newSpace);
    // The background is a colour object of its own, so it goes through the colour hook separately.
    if (const shared_ptr<IDOMColor> background = brush->getBackground())
        copy->setBackground(transformColor(background, state));
    return copy;
}

Brush CTransformCommon::transformNullBrush(Ref<IDOMNullBrush> brush, const State&) { return brush; }

// ----- images

shared_ptr<IDOMImage> CTransformCommon::transformImage(Ref<IDOMImage> image, const State& state) {
    // Both pointers are null if colours aren't wanted or no space was found, and the comparison
    // below then returns the image as it is.
    const shared_ptr<IDOMColorSpace> space = m_options.colors ? findColorSpace(*image) : nullptr;
    const shared_ptr<IDOMColorSpace> newSpace = space ? transformColorSpace(space, state) : nullptr;
    if (newSpace == space)
        return image;
    if (!newSpace)
        return nullptr;
    // The same choice as for shadings: with equal counts the samples are kept and read in the new
    // space. Otherwise, say from one component to four, the image is wrapped in a filter that
    // converts its samples.
    if (newSpace->getNumComponents() == space->getNumComponents())
        return image->substituteColorSpace(m_factory, newSpace);
    return IDOMFilteredImage::create(m_factory, image,
                                     IDOMImageColorConverterFilter::create(m_factory, newSpace,
                                                                           state.getRenderingIntent(*space),
                                                                           state.blackPointCompensation));
}

// The caller takes null to mean that there is nothing to transform, so an image without a known
// colour space is kept and not removed.
shared_ptr<IDOMColorSpace> CTransformCommon::findColorSpace(IDOMImage& image) const {
    return attempt([&] { return image.getColorSpace(m_factory); });
}

Brush CTransformCommon::transformImageBrush(Ref<IDOMImageBrush> brush, const State& state) {
    const shared_ptr<IDOMImage> image = brush->getImageSource();
    // Losing the main image removes the brush, whatever its alternates are.
    const shared_ptr<IDOMImage> newImage = transform(image, state);
    if (!newImage)
        return nullptr;

    IDOMImageBrush::Alternates alternates;
    bool alternatesChanged = false;
    for (const shared_ptr<IDOMPDFAlternateImage>& alternate : brush->getAlternateImages()) {
        const Brush old = alternate->getBrush();
        const Brush result = transformBrush(old, state.brushUse, state);
        alternatesChanged = alternatesChanged || result != old;
        // An alternate must be an image brush, so one that became null or another kind of brush is
        // left out. The comparison above has by then noted the change, as the result differs from
        // the old brush.
        if (const auto imageBrush = dynamicCast<IDOMImageBrush>(result))
            alternates.push_back(IDOMPDFAlternateImage::create(m_factory, imageBrush, alternate->isDefaultForPrinting(),
                                                               alternate->getOptionalContent()));
    }
    if (newImage == image && !alternatesChanged)
        return brush;
    // The brush may also be a masked one, as transformMaskedBrush passes its own brush here and
    // looks at the type of the result.
    const shared_ptr<IDOMImageBrush> copy = cloneObject(*brush, m_factory);
    copy->setImageSource(newImage);
    if (alternatesChanged)
        copy->setAlternateImages(alternates);
    return copy;
}

// The second half of the work on a masked brush: what is painted through the mask. Without it
// there is nothing to paint, so null removes the whole brush.
Brush CTransformCommon::transformSubBrush(Ref<IDOMMaskedBrush> brush, const State& state) {
    const Brush subBrush = brush->getSubBrush();
    const Brush newSubBrush = transformBrush(subBrush, state.brushUse, state);
    if (newSubBrush == subBrush)
        return brush;
    if (!newSubBrush)
        return nullptr;
    const shared_ptr<IDOMMaskedBrush> copy = cloneObject(*brush, m_factory);
    copy->setSubBrush(newSubBrush);
    return copy;
}

Brush CTransformCommon::transformMaskedBrush(Ref<IDOMMaskedBrush> brush, const State& state) {
    Brush result = brush;
    // First the brush is treated as the image brush that it also is. The brush's transform is
    // multiplied into a copy of the state, because it places the mask's image only; the sub-brush
    // below gets the state as it came.
    if (isDispatched(eImageBrush)) {
        State ofMask = state;
        multiplyMatrix(ofMask.matrix, brush->getTransform());
        result = transformImageBrush(brush, ofMask);
    }
    // The image hook may have removed the brush or replaced it by another kind, and then there is
    // no sub-brush left to transform. The check also makes the cast below valid.
    if (!result || result->getBrushType() != eMaskedBrush)
        return result;
    return transformSubBrush(staticCast<IDOMMaskedBrush>(result), state);
}

// ----- brushes with content

Brush CTransformCommon::transformVisualBrush(Ref<IDOMVisualBrush> brush, const State& state) {
    const Node visual = brush->getVisual();
    // A brush without a visual gets null on both sides and is kept, whereas a visual that turns
    // into null removes the brush.
    const Node newVisual = visual ? transformShared(visual, state) : nullptr;
    if (newVisual == visual)
        return brush;
    if (!newVisual)
        return nullptr;
    const shared_ptr<IDOMVisualBrush> copy = cloneObject(*brush, m_factory);
    copy->setVisual(newVisual);
    return copy;
}

Brush CTransformCommon::transformTilingPatternBrush(Ref<IDOMTilingPatternBrush> brush, const State& state) {
    const Node visual = brush->getVisual();
    const Node newVisual = visual ? transformShared(visual, state) : nullptr;
    const shared_ptr<IDOMColor> color = m_options.colors ? brush->getPatternColor() : nullptr;
    State ofColor = state;
    // The pattern's own colour is a real colour even if the state is that of an uncoloured
    // pattern, so the flag is cleared for it. The visual above is walked with the state as it
    // came.
    ofColor.uncoloredPattern = false;
    const shared_ptr<IDOMColor> newColor = color ? transformColor(color, ofColor) : nullptr;
    if (newVisual == visual && newColor == color)
        return brush;
    if (!newVisual || (color && !newColor))
        return nullptr;
    const shared_ptr<IDOMTilingPatternBrush> copy = cloneObject(*brush, m_factory);
    copy->setVisual(newVisual);
    if (newColor)
        copy->setPatternColor(newColor);
    return copy;
}

Brush CTransformCommon::transformSoftMaskBrush(Ref<IDOMSoftMaskBrush> brush, const State& state) {
    const shared_ptr<IDOMTransparencyGroup> group = brush->getTransparencyGroup();
    const Node result = transformShared(group, state);
    // The two pointers are of different types, hence the comparison of the raw addresses.
    if (result.get() == group.get())
        return brush;
    shared_ptr<IDOMTransparencyGroup> newGroup = dynamicCast<IDOMTransparencyGroup>(result);
    if (!newGroup) {
        // Even without content a soft mask has its backdrop.
        newGroup = IDOMTransparencyGroup::create(m_factory, Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                 group->getColorSpace(), group->getIsolated(), false);
        // A result that isn't a transparency group, such as a plain group, becomes a child of the
        // new one, since the mask needs a transparency group at its top. The new group takes over
        // the colour space and isolation of the old one.
        if (result)
            result->cloneTreeInto(m_factory, newGroup);
    }
    shared_ptr<IDOMColor> backdrop = brush->getBackdropColor();
    // The backdrop's components are given in the group's colour space, so they need a
    // transformation only if that space was exchanged. With the substitute group from above it is
    // the same space, and the backdrop stays.
    if (backdrop && newGroup->getColorSpace() != group->getColorSpace())
        backdrop = transformColor(backdrop, state);
    const Brush copy = IDOMSoftMaskBrush::create(m_factory, newGroup, brush->getMaskType(), brush->getTransform(),
                                                 backdrop, brush->getTransferFunction());
    // The opacity isn't among the arguments of create, so it would be lost without this line.
    copy->setOpacity(brush->getOpacity());
    return copy;
}

} // namespace DrunVexa
